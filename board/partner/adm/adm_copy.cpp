/*
 * On the active board, an order is copied and a coroutine reads all application databases into
 * memory, then sends them in pieces, each sent only after the last was answered without error. On
 * the standby, Receive gathers the pieces by file name, and the end message makes Keep write them
 * out. The first error stops the sending and becomes the answer to the order.
 */
#include "board/partner/adm/adm_copy.h"

#include "platform/depository/files.h"
#include "platform/system/place.h"
#include "query/application/application_database.h"

namespace board
{
namespace
{

Bytes BytesIn(std::string_view text)
{
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}

} // namespace

// ---- The active board

void DatabaseCopier::Start(const DMS_MSG &message)
{
    Message request = Copy(message);
    if (!request)
        return void(Writer(adm.Id(), message).Result(CFG_ERR_MALLOC_FAILED).Send());
    if (!copying.Done()) // what it has read is out of date
        Writer(adm.Id(), *order).Result(CFG_ERR_CONFIG_CANCEL).Send();
    // Obey answers through this member, so it must hold the new order before the coroutine starts.
    order = std::move(request);
    copying = Obey();
}

Task<uint32_t> DatabaseCopier::Obey()
{
    const uint32_t result = co_await SendAll();
    Writer(adm.Id(), *order).Result(result).Send();
    co_return result;
}

Task<uint32_t> DatabaseCopier::SendAll()
{
    constexpr size_t MOST = 32000;
    Files files;
    // A file that cannot be read ends the copy before the standby has been told anything.
    for (const auto &[path, name] : AppDatabases())
        if (uint32_t result = dep::ReadFile(path.c_str(), files[name]))
            co_return result;
    Reply reply = co_await Tell(BEGIN);
    // 70000 bytes go as 32000, 32000 and 6000. An empty file still sends one empty piece, or Keep
    // would not find its name and would delete it.
    for (const auto &[name, content] : files)
        for (size_t at = 0; !reply.result && (at == 0 || at < content.size()); at += MOST)
            reply = co_await Tell(PIECE, name, std::string_view(content).substr(at, MOST));
    if (!reply.result)
        reply = co_await Tell(END);
    co_return reply.result;
}

Asker::Question DatabaseCopier::Tell(Block what, std::string_view name, std::string_view piece)
{
    const uint32_t otherBoard = LOC_GetLocationID() == 1 ? 2 : 1;
    Writer request(adm.Id(), CFG_CFGI_SAVE, 0, adm.NextTransNo());
    // Receive takes the message's kind from the first block, so this order matters.
    request.Add(what, BytesIn(piece)).Add(NAME, BytesIn(name));
    return adm.Ask(PLT_MakeCid(PLT_TYPE_ADM, otherBoard, 1), request.Take());
}

// ---- The standby. Its own files stay until all new ones are there.

uint32_t DatabaseCopier::Receive(const DMS_MSG &message)
{
    const auto what = message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR));
    if (what != PIECE) {
        // BEGIN thus also drops what an unfinished copy has left.
        const Files files = std::exchange(received, {});
        return what == END ? Keep(files) : what == BEGIN ? CFG_OK : CFG_ERR_COMPMSG_UNKNOWN;
    }
    const Bytes piece = FindBlock(message, PIECE), named = FindBlock(message, NAME);
    const std::string name(named.begin(), named.end());
    // Keep appends the name to a folder's path.
    if (!name.starts_with(CFG_APPDB_FILE_PREFIX) || !PLT_IsOnePart(name))
        return CFG_ERR_FILENAME_INVALID;
    received[name].append(piece.begin(), piece.end());
    return CFG_OK;
}

uint32_t DatabaseCopier::Keep(const Files &files)
{
    for (const auto &[name, content] : files)
        if (uint32_t result = dep::ReplaceFile((AppDatabaseFolder() + name).c_str(), content))
            return result;
    // Databases that the active board did not send go last, after every replacement has succeeded.
    for (const auto &[path, name] : AppDatabases())
        if (!files.contains(name))
            CMF_VFS_DeleteFile(path.c_str());
    return CFG_OK;
}

} // namespace board
