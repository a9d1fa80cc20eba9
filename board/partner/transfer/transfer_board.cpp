// Files for the other board. Its transfer service gets them in pieces and puts them in the same place of
// its own startup folder, unless that board is the active one.
#include "board/partner/transfer/transfer.h"
#include "file/configuration_file.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/folder.h"
#include "platform/system/archive.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace board
{
namespace
{

// A file goes out in pieces of at most this many bytes, each in a message of its own together with
// a PieceHead.
constexpr size_t PIECE_BYTES = 32000;

// The blocks of a piece. An answer has the third when the file is there now, or has been before.
enum : uint16_t { BLOCK_HEAD = 1, BLOCK_BYTES = 2, BLOCK_WHOLE = 3 };
// Travels as raw bytes in front of each piece, so both boards must agree on its layout. The
// numbers are big-endian, and size and checksum describe the whole file, not the piece.
struct PieceHead {
    char path[256];
    uint32_t sizeBe, checksumBe, offsetBe;
};

uint32_t ChecksumOf(const std::string &content)
{
    return KEL_MakeCrc32bit(content.data(), static_cast<uint32_t>(content.size()), 0);
}

bool IsDescribed(const std::string &content, const PieceHead &head)
{
    return content.size() == be32toh(head.sizeBe) && ChecksumOf(content) == be32toh(head.checksumBe);
}

// The backups before their list, which must never name one that is missing.
std::vector<std::string> LocalBackupFiles()
{
    std::vector<std::string> paths;
    const std::string folder = CFG_AUTOBAK_DIR;
    for (const std::string &pattern : {folder + CFG_AUTOBAK_FILE_PREFIX + "*", folder + CFG_AUTOBAK_MNG_FILE})
        for (const FolderEntry &file : FilesLike(pattern))
            paths.push_back(file.path);
    return paths;
}

} // namespace

Task<uint32_t> TransferService::StartupFileToNode(Order &order)
{
    uint32_t node = 0, ls = 0, vs = 0;
    ReadRecord(*ObjectOf(*order.request), node);
    char name[256] = "";
    uint32_t result = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(order.request.get()), &ls, &vs, nullptr);
    if (!result)
        result = CFG_GetNextStartupFile(ls, 0, name, nullptr);
    // Without a name for the next start nothing is sent, and the order is answered with success.
    if (!result && *name) {
        const std::string path = std::string(CFG_DIR_HOME) + name;
        result = co_await CopyTo(node, path);
    }
    co_return Answer(*order.request, result).Send();
}

Task<uint32_t> TransferService::BackupsToOtherBoard(Order &order)
{
    const uint32_t other = LOC_GetLocationID() == 1 ? 2 : 1;
    const std::vector<std::string> paths = LocalBackupFiles();
    uint32_t result = CFG_OK;
    // The first failure ends the loop. As the list comes last, it stays behind when a backup
    // before it could not be sent.
    for (size_t at = 0; at < paths.size() && !result; ++at)
        result = co_await CopyTo(other, paths[at]);
    // A missing receiver is no failure here, whereas StartupFileToNode reports it.
    co_return Answer(*order.request, result == PLT_ERR_NO_RECEIVER ? CFG_OK : result).Send();
}

Task<uint32_t> TransferService::CopyTo(uint32_t board, std::string path)
{
    PieceHead head{};
    path.copy(head.path, sizeof head.path - 1);
    // A file that is saved anew meanwhile is sent again: the old one must not have the last word.
    for (bool isSent = false;; isSent = true) {
        std::string content;
        if (!ReadWholeFile(path, content))
            co_return CFG_ERR_FILE_NOT_EXIST;
        // From the second round on, head still describes what was sent last. If the file on disk
        // still fits it, the copy is up to date; otherwise the new content goes out from offset 0.
        if (isSent && IsDescribed(content, head))
            co_return CFG_OK;
        head.sizeBe = htobe32(static_cast<uint32_t>(content.size()));
        head.checksumBe = htobe32(ChecksumOf(content));
        // 70000 bytes go out at offsets 0, 32000 and 64000, the last piece with 6000 bytes. An
        // empty file still takes one empty piece. The loop ends when the answer carries
        // BLOCK_WHOLE, which may be after the first piece if the receiver has the same file
        // already.
        for (size_t at = 0;; at += PIECE_BYTES) {
            if (at > content.size())
                co_return CFG_ERR_TRANSFILE_FAILED;
            head.offsetBe = htobe32(static_cast<uint32_t>(at));
            const Bytes bytes(reinterpret_cast<const uint8_t *>(content.data()) + at,
                              std::min(PIECE_BYTES, content.size() - at));
            Writer piece(Id(), PIECE_OF_FILE, CFG_SESSION_NONE, NextTransNo());
            Question question = Ask(IdOn(board), piece.Add(BLOCK_HEAD, BytesOf(head)).Add(BLOCK_BYTES, bytes).Take());
            const Reply reply = co_await question;
            if (reply.result)
                co_return reply.result;
            if (!FindBlock(*reply.message, BLOCK_WHOLE).empty())
                break;
        }
    }
}

void TransferService::TakePiece(const DMS_MSG &message)
{
    const auto head = Number<PieceHead>(FindBlock(message, BLOCK_HEAD));
    const Bytes bytes = FindBlock(message, BLOCK_BYTES);
    const std::string path(::TextOf(head.path));
    const size_t offset = be32toh(head.offsetBe), size = be32toh(head.sizeBe);
    // Ends the transfer of this path, whether it went well or not: what was collected is dropped,
    // so the next attempt must begin at offset 0. It destroys the string that content refers to
    // below, so nothing may use content afterwards.
    auto end = [&](uint32_t result) {
        arriving.erase(path);
        Answer(message, result).Add(BLOCK_WHOLE, BytesOf(uint32_t{result == CFG_OK})).Send();
    };
    if (IsOnActiveBoard() || !PLT_PathIn(path, {CFG_DIR_HOME}) || size > MOST_FILE_BYTES)
        return end(CFG_ERR_PARA_INVALID);
    std::string &content = arriving[path];
    // Offset 0 begins anew, even over the remains of a transfer that was broken off. A file that
    // is the same already is not written again.
    if (offset == 0) {
        if (ReadWholeFile(path, content) && IsDescribed(content, head))
            return end(CFG_OK);
        content.clear();
    }
    // Pieces must come without a gap and in order. One at 32000 with nothing collected before it
    // fails, as 0 is not 32000, and so does one that comes twice.
    if (offset != content.size())
        return end(CFG_ERR_TRANSFILE_FAILED);
    content.append(bytes.begin(), bytes.end());
    if (content.size() < size)
        return Agree(message);
    // Too many bytes fail here as well, since the size must match exactly.
    if (!IsDescribed(content, head))
        return end(CFG_ERR_TRANSFILE_FAILED);
    KEL_CreateDir(path.substr(0, path.rfind('/')).c_str());
    // The argument is worked out before end runs, so the content is written before it is erased.
    end(PLT_WriteOver(content, path.c_str(), PLT_FILE_WITH_COPY));
}

} // namespace board
