// The applications' databases on their way to the standby: from this board's ADM to the other's.
#pragma once
#include <map>
#include <string>

#include "board/partner/asker.h"

namespace board
{

class DatabaseCopier
{
public:
    explicit DatabaseCopier(Asker &adm) : adm(adm) {}
    // The order to copy; it is answered when the other board has all.
    void Start(const DMS_MSG &message);
    // On the standby: one message of the other ADM, of type CFG_CFGI_SAVE. Gives what to answer.
    uint32_t Receive(const DMS_MSG &message);

private:
    using Files = std::map<std::string, std::string>;
    enum Block : uint16_t { BEGIN = 1, NAME, PIECE, END };

    Task<uint32_t> Obey();
    Task<uint32_t> SendAll();
    Asker::Question Tell(Block what, std::string_view name = {}, std::string_view piece = {});
    static uint32_t Keep(const Files &files);

    Asker &adm;
    Files received;
    Message order;
    Task<uint32_t> copying;
};

} // namespace board
