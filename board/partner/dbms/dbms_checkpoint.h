// The checkpoint files of the database partner. Each holds the whole configuration of one virtual
// system, and one is written with every commit. So the last one's text is kept, packed, beside a
// snapshot of the database that it was made of; only what differs from that is written anew. Earlier
// snapshots stay for a while: a rollback compares with them instead of reading files.
#pragma once
#include <deque>
#include <map>
#include <memory>

#include "board/language/command_text.h"
#include "checkpoint/commit_checkpoint.h"

namespace board
{

// The database as it was; it costs what has changed since.
class Snapshot
{
public:
    explicit Snapshot(uint32_t of);
    ~Snapshot();
    Snapshot(const Snapshot &) = delete;
    Snapshot &operator=(const Snapshot &) = delete;
    uint32_t Result() const { return result; }
    uint32_t Db() const { return db; }

private:
    const std::string name;
    uint32_t db = PLT_DB_NONE, result;
};

// A text, the configuration that it tells, and an index that no object there has, nor any with a higher one.
struct Told {
    std::string text = {};
    std::shared_ptr<const Snapshot> content = {};
    uint32_t nextIndex = 0;
};

class CheckpointWriter
{
public:
    CheckpointWriter();
    ~CheckpointWriter();
    // The name is one without a folder. After result 0 the file is on disk. Equal configurations have
    // equal checksums, however they came about, and also when there was no room for the file.
    CFG_CKP_SAVE_RESULT Write(const Configuration &running, const std::string &name);
    // What a checkpoint was written from; null when its file has to be read, or is gone.
    std::shared_ptr<const Snapshot> Find(uint32_t vs, const std::string &path, uint32_t checksum) const;
    // The same for the copies of the running configuration by which its changes are logged. They may have any path.
    uint32_t WriteCopy(const Configuration &running, const std::string &path);
    std::shared_ptr<const Snapshot> FindCopy(const std::string &path) const;
    // The running configuration as its next checkpoint would tell it; without a content after a failure.
    Told Tell(const Configuration &running);

private:
    class Text;
    // The text of the configuration as it is now; null after a failure, with its result.
    Text *Follow(const Configuration &running, uint32_t &result);
    struct Written {
        uint32_t vs;
        std::string name;
        uint32_t checksum;
        std::shared_ptr<const Snapshot> snapshot;
    };
    std::map<uint32_t, std::unique_ptr<Text>> texts;            // by virtual system
    std::deque<Written> written;                                // the oldest first
    std::map<uint32_t, std::shared_ptr<const Snapshot>> copies; // by checksum: the last one, and the one before
    uint32_t lastCopy = 0;
    std::string version; // of the model that all of them have
};

} // namespace board
