// The checkpoint files of the database partner. Each holds the whole configuration of one virtual
// system, and one is written with every commit. So the last one's text is kept, packed, beside a
// snapshot of the database that it was made of; only what differs from that is written anew.
#pragma once
#include <map>
#include <memory>

#include "board/language/command_text.h"
#include "commit/commit_effect.h"

namespace board
{

class CheckpointWriter
{
public:
    CheckpointWriter();
    ~CheckpointWriter();
    // The name is one without a folder. After result 0 the file is on disk. Equal configurations have
    // equal checksums, however they came about.
    CFG_CKP_SAVE_RESULT Write(const Configuration &running, const std::string &name);

private:
    class Text;
    std::map<uint32_t, std::unique_ptr<Text>> texts; // by virtual system
};

} // namespace board
