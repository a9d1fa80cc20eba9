/*
 * Copies the files of the application databases from the active board to the standby. An order
 * makes the active side read all files and then send BEGIN, the files in pieces and END, each
 * message only after the one before it was answered without error. The standby gathers the pieces
 * in memory and touches its folder only at END. Both roles are in one class, and the kind of
 * request decides which of them acts. Whoever gave the order is answered when the copying has
 * ended.
 */
#include "board/adm_copy.h"

#include <map>

#include "board/asker.h"
#include "platform/depository/files.h"
#include "platform/system/place.h"
#include "query/application_database.h"

namespace board
{
namespace
{

constexpr uint32_t TYPE = 990;
// Types of the blocks in a message; the type of the first block also says what the message is for.
enum Block : uint16_t { BEGIN = 1, NAME, PIECE, END };

// Board 2 gives 0x201: the board in the upper part, instance 1 in the lowest byte.
uint32_t InstanceOn(uint32_t board)
{
    return board << 8 | 1;
}

// Bare file names without the folder, directories left out. If the search finds nothing, the list
// is empty.
std::vector<std::string> DatabaseNames()
{
    std::vector<std::string> names;
    KEL_VFS_FIND found;
    if (KEL_VFS_FindFirst((AppDatabaseFolder() + CFG_APPDB_FILE_PREFIX + "*").c_str(), &found))
        return names;
    do
        if (!found.uiIsDir)
            names.push_back(found.szName);
    while (KEL_VFS_FindNext(&found) == CFG_OK);
    KEL_VFS_FindClose(&found);
    return names;
}

class Copier : public Asker
{
public:
    Copier() : Asker(TYPE, InstanceOn(LOC_GetLocationID())) {}

private:
    void HandleRequest(const DMS_MSG &message) override
    {
        constexpr Row<Copier> TABLE[] = {{CFG_CFGI_ACTION, &Copier::Start}, {CFG_CFGI_SAVE_APPDB, &Copier::Receive}};
        Serve(TABLE, message);
    }

    // ---- The active board

    void Start(const DMS_MSG &message)
    {
        // A copy, because Obey answers the order long after this handler has returned.
        Message request = Copy(message);
        if (!request)
            return void(Answer(message, CFG_ERR_MALLOC_FAILED).Send());
        // The earlier order is answered before the next line overwrites it; the new task then
        // takes the place of the old one.
        if (!copying.Done()) // what it has read is out of date
            Answer(*order, CFG_ERR_CONFIG_CANCEL).Send();
        order = std::move(request);
        copying = Obey();
    }

    Task<uint32_t> Obey()
    {
        const uint32_t result = co_await SendAll();
        Answer(*order, result).Send();
        co_return result;
    }

    Task<uint32_t> SendAll()
    {
        constexpr size_t MOST = 32000;
        std::map<std::string, std::string> files;
        // Everything is read before the first message goes out, so a file that cannot be read
        // leaves the standby untouched.
        for (const std::string &name : DatabaseNames())
            if (uint32_t result = dep::ReadFile((AppDatabaseFolder() + name).c_str(), files[name]))
                co_return result;
        Reply reply = co_await Tell(BEGIN);
        // A file of 70000 bytes goes out as pieces of 32000, 32000 and 6000. The test for 0 sends
        // one empty piece for an empty file, without which the standby would not learn of it.
        // After the first error nothing more is sent, not even END.
        for (const auto &[name, content] : files)
            for (size_t at = 0; !reply.result && (at == 0 || at < content.size()); at += MOST)
                reply = co_await Tell(PIECE, name, std::string_view(content).substr(at, MOST));
        if (!reply.result)
            reply = co_await Tell(END);
        co_return reply.result;
    }

    Question Tell(Block what, std::string_view name = {}, std::string_view piece = {})
    {
        auto bytes = [](std::string_view text) {
            return Bytes(reinterpret_cast<const uint8_t *>(text.data()), text.size());
        };
        Writer request(Id(), CFG_CFGI_SAVE_APPDB, 0, NextTransNo());
        // The block of type `what` must come first, since Receive reads the type right behind the
        // header.
        request.Add(what, bytes(piece)).Add(NAME, bytes(name));
        // 3 minus the own number is the other board: 1 asks 2, and 2 asks 1.
        return Ask(PLT_MakeCid(TYPE, 3 - LOC_GetLocationID(), 1), request.Take());
    }

    // ---- The standby. Its own files stay until all new ones are there.

    void Receive(const DMS_MSG &message)
    {
        const auto what = message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR));
        const Bytes piece = FindBlock(message, PIECE), named = FindBlock(message, NAME);
        const std::string name(named.begin(), named.end());
        uint32_t result = CFG_OK;
        // BEGIN throws away what a broken-off copy has left, and END hands over the files and
        // leaves the map empty. In between, pieces are appended as they arrive, so the sender must
        // keep their order. A name needs the prefix and must be a single part of a path, so that
        // it stays within the folder.
        if (what == BEGIN)
            received.clear();
        else if (what == END)
            result = Keep(std::exchange(received, {}));
        else if (name.starts_with(CFG_APPDB_FILE_PREFIX) && PLT_IsOnePart(name))
            received[name].append(piece.begin(), piece.end());
        else
            result = CFG_ERR_FILENAME_INVALID;
        Answer(message, result).Send();
    }

    static uint32_t Keep(const std::map<std::string, std::string> &files)
    {
        // Replaces first and deletes afterwards. If a file cannot be written, nothing is deleted,
        // though files replaced before it stay new. An END without any files removes all databases
        // here.
        for (const auto &[name, content] : files)
            if (uint32_t result = dep::ReplaceFile((AppDatabaseFolder() + name).c_str(), content))
                return result;
        for (const std::string &name : DatabaseNames())
            if (!files.contains(name))
                CMF_VFS_DeleteFile((AppDatabaseFolder() + name).c_str());
        return CFG_OK;
    }

    // Used by the standby only; the two members below belong to the active side.
    std::map<std::string, std::string> received;
    Message order;
    Task<uint32_t> copying;
};

} // namespace

std::unique_ptr<Partner> MakeDatabaseCopier()
{
    return std::make_unique<Copier>();
}

uint32_t DatabaseCopier()
{
    return PLT_MakeCid(TYPE, LOC_GetLocationID(), 1);
}

} // namespace board
