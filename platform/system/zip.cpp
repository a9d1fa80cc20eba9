// Archives: packing, unpacking and reading text out of them. They come from outside, so member
// names, sizes and comments are checked here and a damaged archive is a result code like any other.
#include <dirent.h>
#include <endian.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>
#include <tuple>

#include "platform/log/health.h"
#include "platform/log/log.h"
#include "platform/system/internal.h"
#include "platform/system/startup_package.h"

namespace fs = std::filesystem;

namespace
{

constexpr char TEXT_MEMBER[] = "qebcfg.cfg"; // configuration text of a startup file
// The format keeps the length of the comment in 16 bits.
constexpr uint32_t MAX_COMMENT = UINT16_MAX;

// What an archive may hold, wherever it comes from: a few kilobytes can unpack to more than the disk takes,
// or to more folders than the board makes in a minute. A startup file has few members, none of them deep.
constexpr uint64_t MOST_BYTES = 301 << 20; // one startup file of the largest size, with what lies beside it
constexpr int64_t MOST_MEMBERS = 1000;
constexpr std::ptrdiff_t MOST_PARTS = 16;     // of a member's name
constexpr uint32_t MOST_LIST_BYTES = 1 << 20; // of the list of members

using Archive = std::unique_ptr<zip_t, decltype([](zip_t *pZip) { zip_discard(pZip); })>;
using Member = std::unique_ptr<zip_file_t, decltype([](zip_file_t *pFile) { zip_fclose(pFile); })>;

// Turns the library's error into a result code. A system error of 0 means that none is known and
// gives PLT_ERR_SYSTEM.
uint32_t ZipCode(int iZip, int iSystem)
{
    if (iZip == ZIP_ER_NOENT)
        return plt::CodeOf(ENOENT);
    if (iZip == ZIP_ER_MEMORY)
        return plt::CodeOf(ENOMEM);
    return iSystem ? plt::CodeOf(iSystem) : PLT_ERR_SYSTEM;
}

// The name's bytes as they stand in the archive, without conversion. A name that the library
// cannot give becomes empty, which IsSafe refuses.
std::string NameOf(zip_t *pZip, uint64_t ullIndex)
{
    const char *szName = zip_get_name(pZip, ullIndex, ZIP_FL_ENC_RAW);
    return szName ? szName : "";
}

// Only names that stay below the folder, and no links.
bool IsSafe(zip_t *pZip, uint64_t ullIndex)
{
    std::string name = NameOf(pZip, ullIndex);
    // 15 slashes make 16 parts, the most that a file's name may have.
    if (name.empty() || name[0] == '/' || std::count(name.begin(), name.end(), '/') >= MOST_PARTS)
        return false;
    // Compared part by part, so "a..b" is a fair name while "a/../b" is refused.
    for (const fs::path &part : fs::path(name))
        if (part == "..")
            return false;
    if (name.ends_with("/.") || name == ".")
        return false; // a file cannot have this name
    uint8_t ucSystem = 0;
    uint32_t uiAttributes = 0;
    zip_file_get_external_attributes(pZip, ullIndex, 0, &ucSystem, &uiAttributes);
    // The upper 16 bits are the Unix mode: attributes of 0xA1FF0000 give mode 0120777, a link.
    // Without attributes both values stay 0 and the member counts as no link.
    return !S_ISLNK(uiAttributes >> 16);
}

// By the list of members alone, so nothing is unpacked for it. Of two members with one name a reader would
// take the first and the folder would keep the last.
uint32_t CheckMembers(zip_t *pZip)
{
    const int64_t llNum = zip_get_num_entries(pZip, 0);
    if (llNum > MOST_MEMBERS)
        return PLT_ERR_UNPACKED_TOO_LARGE;
    uint64_t ullBytes = 0;
    std::set<fs::path> names;
    for (uint64_t i = 0; i < static_cast<uint64_t>(std::max<int64_t>(llNum, 0)); i++) {
        zip_stat_t info;
        if (zip_stat_index(pZip, i, 0, &info) != 0 || !(info.valid & ZIP_STAT_SIZE))
            return PLT_ERR_SYSTEM;
        // The single size is checked before it is added, so the sum stays below twice MOST_BYTES
        // and cannot overflow.
        if (info.size > MOST_BYTES || (ullBytes += info.size) > MOST_BYTES)
            return PLT_ERR_UNPACKED_TOO_LARGE;
        // Names are compared in normal form, so "a/b" and "a/./b" count as one name and the
        // archive is refused. "a" and "a/" stay different here; that clash shows only when Unpack
        // makes them.
        if (!IsSafe(pZip, i) || !names.insert(fs::path(NameOf(pZip, i)).lexically_normal()).second)
            return PLT_ERR_ARGUMENT;
    }
    return PLT_OK;
}

// The library reads the whole list before it tells how long it is, which takes seconds for a million members.
// The list's length stands in the record at the archive's end, before a comment of any text.
bool HasShortList(const std::string &path)
{
    // The record has 22 bytes without its comment, and the length of the list stands 12 bytes
    // behind its start.
    constexpr size_t RECORD = 22, LENGTH_AT = 12;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    // A file that cannot be opened gives -1 here, thus an empty text and the answer true; zip_open
    // then reports the failure.
    const std::streamoff llRead = std::min<std::streamoff>(file.tellg(), RECORD + MAX_COMMENT);
    std::string end(static_cast<size_t>(std::max<std::streamoff>(llRead, 0)), '\0');
    file.seekg(-llRead, std::ios::end).read(end.data(), llRead);
    // The comment may itself contain the mark, so every place with it is checked and one length
    // that is too large is enough to refuse. A mark with less than a whole record behind it is
    // passed over.
    for (size_t ulAt = 0; (ulAt = end.find("PK\5\6", ulAt)) != end.npos && ulAt + RECORD <= end.size(); ulAt++) {
        uint32_t uiLength;
        // Copied, because the place need not be aligned, and turned from the little-endian order
        // of the format.
        memcpy(&uiLength, &end[ulAt + LENGTH_AT], sizeof(uiLength));
        if (le32toh(uiLength) > MOST_LIST_BYTES)
            return false;
    }
    return true;
}

// Whoever reads an archive opens it here.
uint32_t OpenReal(const std::string &path, Archive &archive)
{
    // This must come before zip_open, which would already read the whole list.
    if (!HasShortList(path))
        return PLT_ERR_UNPACKED_TOO_LARGE;
    int iError = 0;
    // Cleared, so that an older error of this thread cannot be taken for the cause. It is used
    // only for the three failures in which a call to the system failed.
    errno = 0;
    archive.reset(zip_open(path.c_str(), ZIP_RDONLY, &iError));
    bool bSystem = iError == ZIP_ER_OPEN || iError == ZIP_ER_READ || iError == ZIP_ER_SEEK;
    if (!archive) // the library also calls some damage inside the file "missing"
        return iError == ZIP_ER_NOENT ? PLT_ERR_SYSTEM : ZipCode(iError, bSystem ? errno : 0);
    const uint32_t uiRet = CheckMembers(archive.get());
    // After a failure the caller holds no archive, so nobody can go on with one that was refused.
    if (uiRet)
        archive.reset();
    return uiRet;
}

uint32_t Open(const char *szZip, Archive &archive)
{
    if (!szZip)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szZip);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    // Something that exists but is no file, such as a folder, gives EIO, and so does a failure
    // forced by PLT_MustFail on an existing file. If nothing is there, it is ENOENT.
    if (!plt::IsFile(path) || PLT_MustFail(PLT_FAIL_ZIP))
        return plt::CodeOf(plt::IsFile(path) || plt::IsFolder(path) ? EIO : ENOENT);
    return OpenReal(path, archive);
}

// The first member that is no folder; negative when there is none.
int64_t FirstFile(zip_t *pZip)
{
    for (int64_t i = 0, llNum = zip_get_num_entries(pZip, 0); i < llNum; i++)
        if (std::string name = NameOf(pZip, static_cast<uint64_t>(i)); !name.empty() && name.back() != '/')
            return i;
    return -1;
}

// Prefers the member with the fixed name, wherever it stands, and falls back to the first file for
// archives whose text has another name. Negative when there is neither.
int64_t TextMember(zip_t *pZip)
{
    int64_t llIndex = zip_name_locate(pZip, TEXT_MEMBER, ZIP_FL_ENC_RAW);
    return llIndex >= 0 ? llIndex : FirstFile(pZip);
}

// Hands a member to the sink piece by piece. The library compares the checksum only at the end, so
// the sink has had all the data before damage is known; whoever stores it must wait for PLT_OK.
uint32_t ReadMember(zip_t *pZip, int64_t llIndex, const plt::Sink &sink)
{
    Member member(llIndex < 0 ? nullptr : zip_fopen_index(pZip, static_cast<uint64_t>(llIndex), 0));
    if (!member)
        return PLT_ERR_SYSTEM;
    char acBuf[16384];
    int64_t llLen;
    uint64_t ullBytes = 0; // the size that the archive states need not be true
    while ((llLen = zip_fread(member.get(), acBuf, sizeof(acBuf))) > 0) {
        if ((ullBytes += static_cast<uint64_t>(llLen)) > MOST_BYTES)
            return PLT_ERR_UNPACKED_TOO_LARGE;
        // Any result but 0 from the sink ends the reading and is passed on unchanged. Limits of
        // the caller work this way.
        if (uint32_t uiRet = sink(acBuf, static_cast<size_t>(llLen)))
            return uiRet;
    }
    return llLen == 0 ? PLT_OK : PLT_ERR_SYSTEM; // also when the checksum does not hold
}

// ---- Packing ----------------------------------------------------------------------------

struct Entry {
    // The name is that in the archive, the path that on the disk. An empty path means an empty
    // folder, whose name ends with a slash.
    std::string name, path;
};

// Not by the iterators of std::filesystem: they end the process when they find no memory. False: the folder could not be
// read to its end.
bool AddFolder(const std::string &folder, const std::string &name, const std::string &target,
               std::vector<Entry> &entries)
{
    const std::unique_ptr<DIR, decltype([](DIR *pDir) { closedir(pDir); })> dir(opendir(folder.c_str()));
    if (!dir)
        return false;
    bool bEmpty = true;
    // readdir gives null both at the end and at a failure, and only errno tells them apart. It is
    // cleared before every call because the body changes it too.
    for (const dirent *pstEntry; errno = 0, pstEntry = readdir(dir.get());) {
        const std::string_view own = pstEntry->d_name;
        if (own == "." || own == "..")
            continue;
        // Set before anything is skipped: a folder that holds only skipped entries is not recorded
        // as an empty one.
        bEmpty = false;
        const std::string path = folder + "/" + pstEntry->d_name;
        struct stat info;
        // The archive may be written into the folder that it packs, so the target and the
        // unfinished files of Replace are left out. With lstat a link is seen as a link and fits
        // neither case below, so it is not packed or followed.
        if (path == target || own.ends_with(".cpnew") || lstat(path.c_str(), &info) != 0)
            continue;
        if (S_ISREG(info.st_mode))
            entries.push_back({name + pstEntry->d_name, path});
        else if (S_ISDIR(info.st_mode) && !AddFolder(path, name + pstEntry->d_name + "/", target, entries))
            return false;
    }
    if (errno)
        return false;
    // The name is empty only for the source folder itself. If that is empty there are no entries
    // at all, and Pack answers ENOENT.
    if (bEmpty && !name.empty())
        entries.push_back({name, ""});
    return true;
}

std::vector<Entry> EntriesOf(const std::string &src, const std::string &target)
{
    std::vector<Entry> entries;
    if (plt::IsFile(src))
        entries.push_back({src.substr(src.rfind('/') + 1), src});
    else if (!AddFolder(src, "", target, entries))
        entries.clear(); // half a folder must not pass for the whole
    // Readers of a startup file take the first member, so the text comes before the databases,
    // and before those of the virtual systems.
    auto Key = [](const Entry &entry) {
        // False sorts before true, so qebcfg.cfg comes first, then other names with ".cfg", then
        // the rest, each group by name. "appconf.zip", "vs1/qebcfg.cfg", "qebcfg.cfg" are packed
        // in exactly the reverse order.
        return std::tuple(entry.name != TEXT_MEMBER, !entry.name.ends_with(".cfg"), entry.name);
    };
    std::sort(entries.begin(), entries.end(), [&](const Entry &a, const Entry &b) { return Key(a) < Key(b); });
    return entries;
}

// A file's content as a new member, or in the place of one. Negative: the archive says why.
int64_t PutFile(zip_t *pZip, const std::string &path, const std::string &name, int64_t llIndex = -1)
{
    // This only notes the path. The content is read in zip_close, so the file must stay in place
    // until Finish is done.
    zip_source_t *pSource = zip_source_file(pZip, path.c_str(), 0, -1);
    if (!pSource)
        return -1;
    if (llIndex < 0)
        llIndex = zip_file_add(pZip, name.c_str(), pSource, ZIP_FL_ENC_GUESS);
    else if (zip_file_replace(pZip, static_cast<uint64_t>(llIndex), pSource, 0) != 0)
        llIndex = -1;
    // Once added, the source belongs to the archive; after a failure it is still ours and must be
    // freed here.
    if (llIndex < 0)
        zip_source_free(pSource);
    else // the highest level, which the library would take, needs five times as long for 1%
        zip_set_file_compression(pZip, static_cast<uint64_t>(llIndex), ZIP_CM_DEFLATE, 6);
    return llIndex;
}

// Writes the archive to the disk. A null comment leaves the one that the archive has, an empty one
// removes it.
uint32_t Finish(Archive &archive, const char *pcComment, size_t ulLen)
{
    bool bDone = !pcComment || zip_set_archive_comment(archive.get(), pcComment, static_cast<uint16_t>(ulLen)) == 0;
    // After a failed zip_close the archive still exists, so its error can be read here and the
    // owner discards it later.
    if (!bDone || zip_close(archive.get()) != 0) {
        zip_error_t *pError = zip_get_error(archive.get());
        return ZipCode(zip_error_code_zip(pError), zip_error_code_system(pError));
    }
    // zip_close has freed the archive; without the release the owner would free it a second time.
    archive.release(); // closed
    // A disk without room is a failure even when the library reported none.
    return plt::HasRoom(0) ? PLT_OK : plt::CodeOf(ENOSPC);
}

uint32_t WriteArchive(const std::string &path, const std::vector<Entry> &entries, std::string_view comment)
{
    int iError = 0;
    Archive archive(zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, &iError));
    if (!archive)
        return ZipCode(iError, errno);
    // Each early return discards the archive, and since nothing is written before zip_close, no
    // half archive comes of it.
    for (const Entry &entry : entries) {
        const int64_t llIndex = entry.path.empty() ? zip_dir_add(archive.get(), entry.name.c_str(), ZIP_FL_ENC_GUESS)
                                                   : PutFile(archive.get(), entry.path, entry.name);
        if (llIndex < 0)
            return ZipCode(zip_error_code_zip(zip_get_error(archive.get())), 0);
    }
    return Finish(archive, comment.data(), comment.size());
}

uint32_t WriteChanged(const std::string &path, const std::string &folder, const std::vector<std::string> &changed,
                      const char *szComment)
{
    int iError = 0;
    Archive archive(zip_open(path.c_str(), 0, &iError));
    if (!archive)
        return ZipCode(iError, errno);
    // A member is replaced at its own index, which keeps the order. A name that the archive lacks
    // is a failure and is not added as a new member.
    for (const std::string &name : changed) {
        const int64_t llIndex = zip_name_locate(archive.get(), name.c_str(), ZIP_FL_ENC_RAW);
        if (llIndex < 0)
            return PLT_ERR_NOT_FOUND;
        if (PutFile(archive.get(), folder + "/" + name, name, llIndex) < 0)
            return ZipCode(zip_error_code_zip(zip_get_error(archive.get())), 0);
    }
    return Finish(archive, szComment, szComment ? strlen(szComment) : 0);
}

// Writes an archive beside its target and puts it there when it is complete.
template <class Write> uint32_t Replace(const std::string &target, Write &&write)
{
    if (plt::IsProtected(target))
        return plt::CodeOf(EPERM);
    if (PLT_MustFail(PLT_FAIL_ZIP))
        return plt::CodeOf(EIO);
    static std::atomic<uint32_t> uiCounter;
    // The process number and the counter keep writers in other processes and threads apart. The
    // ending is the one that AddFolder skips.
    std::string own = target + "." + std::to_string(getpid()) + "_" + std::to_string(++uiCounter) + ".cpnew";
    uint32_t uiRet = write(own);
    // Opening it again runs all the checks that a reader would meet. The archive lives only for
    // this statement, so it is closed before the file is moved.
    if (Archive written; uiRet == PLT_OK)
        uiRet = OpenReal(own, written); // what nobody may read later is not written either
    // The mode is set before the move, so the target never appears with other rights.
    if (uiRet == PLT_OK && chmod(own.c_str(), plt::FILE_MODE) != 0)
        uiRet = plt::CodeOf(errno);
    if (uiRet == PLT_OK)
        uiRet = plt::FlushAndMove(own, target);
    // Whichever step failed, the unfinished file goes, and a target that was there before has not
    // been written to by the steps ahead of the move.
    if (uiRet)
        unlink(own.c_str());
    return uiRet;
}

uint32_t Pack(const char *szSrc, const char *szZip, std::string_view comment)
{
    if (!szSrc || !szZip)
        return PLT_ERR_NULL;
    std::string src = plt::RealPath(szSrc), target = plt::RealPath(szZip);
    // With a slash at the end, the paths that AddFolder builds would have two and never equal the
    // target. The root "/" is kept.
    while (src.size() > 1 && src.back() == '/')
        src.pop_back();
    if (src.empty() || target.empty() || comment.size() > MAX_COMMENT)
        return PLT_ERR_ARGUMENT;
    // "backup" becomes "backup.zip". This must precede EntriesOf, which needs the final name to
    // leave the target out.
    if (!target.ends_with(".zip"))
        target += ".zip";
    std::vector<Entry> entries = EntriesOf(src, target);
    if (entries.empty())
        return plt::CodeOf(ENOENT);
    return Replace(target, [&](const std::string &path) { return WriteArchive(path, entries, comment); });
}

// ---- Unpacking --------------------------------------------------------------------------

uint32_t UnpackMember(zip_t *pZip, uint64_t ullIndex, const std::string &folder, uint64_t &ullLeft)
{
    std::string name = NameOf(pZip, ullIndex), path = folder + "/" + name;
    // The name is not empty, as OpenReal has refused such members. A slash at its end marks a
    // folder, which has no content to read.
    if (name.back() == '/')
        return plt::MakeFolders(path, plt::FOLDER_MODE);
    // An archive need not list the folders of its files, or may list them later, so they are made
    // here.
    if (uint32_t uiRet = plt::MakeFolders(path.substr(0, path.rfind('/')), plt::FOLDER_MODE))
        return uiRet;
    plt::Replacement file(path);
    uint32_t uiRet =
        ReadMember(pZip, static_cast<int64_t>(ullIndex), [&](const char *pcData, size_t ulLen) -> uint32_t {
            // ullLeft is shared by all members of one call and counts what really comes out, not
            // what the list states. With 100 bytes allowed, a member of 60 leaves 40, and one of
            // 50 then fails.
            if (ulLen > ullLeft)
                return PLT_ERR_UNPACKED_TOO_LARGE;
            ullLeft -= ulLen;
            return file.Write(pcData, ulLen);
        });
    // Committed only after the whole member was read and its checksum held.
    return uiRet ? uiRet : file.Commit(false);
}

// Unpacks the members in their order and stops at the first failure. What was unpacked before
// stays in the folder, so removing it is up to the caller.
uint32_t Unpack(const char *szZip, const char *szDir, uint64_t ullMaxBytes = MOST_BYTES)
{
    Archive archive;
    if (!szDir)
        return PLT_ERR_NULL;
    std::string folder = plt::RealPath(szDir);
    if (folder.empty())
        return PLT_ERR_ARGUMENT;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    if (uint32_t uiRet = plt::MakeFolders(folder, plt::FOLDER_MODE))
        return uiRet;
    // A caller can lower the limit but not raise it above MOST_BYTES.
    uint64_t ullLeft = std::min(ullMaxBytes, MOST_BYTES);
    for (int64_t i = 0, llNum = zip_get_num_entries(archive.get(), 0); i < llNum; i++)
        if (uint32_t uiRet = UnpackMember(archive.get(), static_cast<uint64_t>(i), folder, ullLeft))
            return uiRet == PLT_ERR_NO_FILE ? PLT_ERR_SYSTEM : uiRet; // a name that is file and folder at once
    return PLT_OK;
}

// What the handle of the KEL_ZipInterrupt functions points to. It has its own copies of the paths
// and no open archive, so the caller's texts may go after the start.
struct LimitedUnpack {
    std::string zip, folder;
    uint32_t uiMaxBytes;
};

// ---- Text, character by character -------------------------------------------------------

struct TextReader {
    zip_t *pZip;
    zip_file_t *pFile;
    // acBuf holds uiLen bytes, and uiNext is the first that was not handed out yet. When both are
    // equal, the next piece is due.
    uint32_t uiNext, uiLen;
    uint64_t ullRead;
    bool bDamaged; // outlives the end
    char acBuf[4096];
};

// The length of the next piece; negative at damage, also when the checksum does not hold.
int64_t ReadPiece(TextReader &reader)
{
    const int64_t llLen =
        PLT_MustFail(PLT_FAIL_READ) ? -1 : zip_fread(reader.pFile, reader.acBuf, sizeof(reader.acBuf));
    // Counts the unpacked bytes over all pieces; a text that goes beyond MOST_BYTES is treated as
    // damaged.
    reader.ullRead += static_cast<uint64_t>(std::max<int64_t>(llLen, 0));
    return reader.ullRead > MOST_BYTES ? -1 : llLen;
}

template <class Find> uint32_t StartText(void *pvCb, const char *szZip, Find &&find)
{
    if (!pvCb || !szZip)
        return PLT_ERR_NULL;
    // Ends an earlier text and zeroes the block, so all counters start at 0. After a failure below
    // the block stays empty, and SMP_GetCharFromZip gives 0 at once.
    SMP_UnZipEnd(pvCb);
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    int64_t llIndex = find(archive.get());
    zip_file_t *pFile = llIndex < 0 ? nullptr : zip_fopen_index(archive.get(), static_cast<uint64_t>(llIndex), 0);
    if (!pFile)
        return llIndex < 0 ? PLT_ERR_NOT_FOUND : PLT_ERR_SYSTEM;
    auto *pstReader = static_cast<TextReader *>(pvCb);
    // The block takes over the archive only when nothing can fail any more; until then the local
    // owner discards it on every return.
    pstReader->pZip = archive.release();
    pstReader->pFile = pFile;
    pstReader->bDamaged = false;
    return PLT_OK;
}

} // namespace

uint32_t KEL_Zip(const char *szSrc, const char *szZip, uint32_t, uint32_t)
{
    return Pack(szSrc, szZip, "");
}
uint32_t KEL_VFS_Zip(const char *szSrc, const char *szZip)
{
    return Pack(szSrc, szZip, "");
}
uint32_t CMF_Zip(const char *szSrc, const char *szZip)
{
    return Pack(szSrc, szZip, "");
}

uint32_t KEL_ZipSetComment(const char *szSrc, const char *szZip, uint32_t, uint32_t, uint32_t uiCommentLen,
                           const char *szComment)
{
    if (!szComment)
        return PLT_ERR_NULL;
    // The length counts the terminating zero, which must not stand in the archive.
    return Pack(szSrc, szZip, std::string_view(szComment, strnlen(szComment, uiCommentLen)));
}

uint32_t KEL_ZipGetComment(const char *szZip, char *szComment, uint32_t *puiLen)
{
    if (!szComment || !puiLen)
        return PLT_ERR_NULL;
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    int iLen = 0;
    const char *pcText = zip_get_archive_comment(archive.get(), &iLen, ZIP_FL_ENC_RAW);
    // The library gives a length and no promise of a terminating zero, so both bound the text. It
    // is cut at the first zero inside it.
    std::string_view text(pcText ? pcText : "", pcText ? strnlen(pcText, static_cast<size_t>(std::max(iLen, 0))) : 0);
    // *puiLen is the size of the buffer on entry and the length with the terminating zero on
    // return: "abc" gives 4. When the text does not fit, it stays as it was.
    if (uint32_t uiRet = plt::Give(text, szComment, *puiLen))
        return uiRet;
    *puiLen = static_cast<uint32_t>(text.size() + 1);
    return PLT_OK;
}

// Gives the code back unchanged, so that a caller can record and return it in one expression.
uint32_t plt::RecordUnzipFailure(const char *szZip, uint32_t uiRet)
{
    constexpr uint32_t HEALTH_UNZIP = 6;
    CMF_InsertPadsInfo(HEALTH_UNZIP, const_cast<char *>(szZip), uiRet, 0, nullptr);
    return uiRet;
}

uint32_t KEL_Unzip(const char *szZip, const char *szDir, uint32_t)
{
    const uint32_t uiRet = Unpack(szZip, szDir);
    // Only a file that begins like an archive is recorded; a missing file or one of another kind
    // just gives its code.
    return uiRet && szZip && CMF_IsZipFile(szZip) ? plt::RecordUnzipFailure(szZip, uiRet) : uiRet;
}
uint32_t KEL_VFS_Unzip(const char *szZip, const char *szDir)
{
    return Unpack(szZip, szDir);
}

// Opens the archive only to check it and closes it again; KEL_ZipInterruptUncompress opens it
// anew. On success the handle belongs to the caller until KEL_ZipInterruptUncompressDestroy, and
// after a failed check it is null.
uint32_t KEL_ZipInterruptUncompressInitEx(const char *szZip, const char *szDir, uint32_t uiMaxBytes, void **ppvHandle,
                                          uint32_t *puiCode)
{
    if (!szZip || !szDir || !ppvHandle)
        return PLT_ERR_NULL;
    *ppvHandle = nullptr;
    Archive archive;
    uint32_t uiRet = Open(szZip, archive);
    if (uiRet == PLT_OK)
        *ppvHandle = new LimitedUnpack{szZip, szDir, uiMaxBytes};
    if (puiCode)
        *puiCode = uiRet;
    return uiRet;
}

// Unpacks everything in this one call. The handle is not changed by it and still has to be
// destroyed.
uint32_t KEL_ZipInterruptUncompress(void *pvHandle, uint32_t *puiCode)
{
    auto *pWork = static_cast<LimitedUnpack *>(pvHandle);
    uint32_t uiRet = pWork ? Unpack(pWork->zip.c_str(), pWork->folder.c_str(), pWork->uiMaxBytes) : PLT_ERR_NULL;
    if (puiCode)
        *puiCode = uiRet;
    return uiRet;
}

uint32_t KEL_ZipInterruptUncompressDestroy(void *pvHandle, uint32_t *puiCode)
{
    delete static_cast<LimitedUnpack *>(pvHandle);
    if (puiCode)
        *puiCode = PLT_OK;
    return pvHandle ? PLT_OK : PLT_ERR_NULL;
}

uint32_t CMF_GetZipFileNameInZip(const char *szZip, char *szName, uint32_t uiSize)
{
    if (!szName)
        return PLT_ERR_NULL;
    // Emptied first, so that every failure below leaves a terminated text.
    plt::Give("", szName, uiSize);
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    int64_t llIndex = FirstFile(archive.get());
    if (llIndex < 0)
        return PLT_ERR_NOT_FOUND;
    return plt::Give(NameOf(archive.get(), static_cast<uint64_t>(llIndex)), szName, uiSize);
}

uint32_t ZIP_GetUncompressSize(const char *szZip, uint64_t *pullSize)
{
    if (!pullSize)
        return PLT_ERR_NULL;
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    // Adds the sizes that the list states and unpacks nothing. The sum cannot overflow, as Open
    // has refused archives above MOST_BYTES. The caller's value is written only when all members
    // could be asked.
    uint64_t ullSum = 0;
    for (int64_t i = 0, llNum = zip_get_num_entries(archive.get(), 0); i < llNum; i++) {
        zip_stat_t info;
        if (zip_stat_index(archive.get(), static_cast<uint64_t>(i), 0, &info) != 0)
            return PLT_ERR_SYSTEM;
        ullSum += info.size;
    }
    *pullSize = ullSum;
    return PLT_OK;
}

// Judges by the first four bytes, not by the name. Type 2 is an archive and 1 any other file,
// including an empty one or one with fewer than four bytes.
uint32_t KEL_ZIP_GetFileType(const char *szPath, uint32_t *puiType)
{
    if (!szPath || !puiType)
        return PLT_ERR_NULL;
    int32_t iFd = KEL_VFS_Open(szPath, 1, 0);
    char acHead[4] = {};
    // A failed open passes its negative value on, so one test below covers both open and read.
    int32_t iLen = iFd < 0 ? iFd : KEL_VFS_Read(iFd, acHead, sizeof(acHead));
    if (iFd >= 0)
        close(iFd);
    if (iLen < 0)
        return plt::CodeOf(static_cast<int>(KEL_ErrorNoGet()));
    // The second mark is that of an archive without members.
    bool bZip = iLen == 4 && (memcmp(acHead, "PK\3\4", 4) == 0 || memcmp(acHead, "PK\5\6", 4) == 0);
    *puiType = bZip ? 2 : 1;
    return PLT_OK;
}

bool CMF_IsZipFile(const char *szPath)
{
    // Null, a missing file and one that cannot be read all count as no archive.
    uint32_t uiType = 1;
    return KEL_ZIP_GetFileType(szPath, &uiType) == PLT_OK && uiType == 2;
}

uint32_t SMP_GetZipCbSize(void)
{
    return sizeof(TextReader);
}

uint32_t SMP_UnZipStart(void *pvCb, const char *szZip)
{
    return StartText(pvCb, szZip, FirstFile);
}

uint32_t KEL_UnzipFileOpen(void *pvCb, const char *szZip, const char *szMember)
{
    if (!szMember)
        return PLT_ERR_NULL;
    return StartText(pvCb, szZip, [&](zip_t *pZip) { return zip_name_locate(pZip, szMember, ZIP_FL_ENC_RAW); });
}

// Gives the next character, or 0 at the end, at damage and when no text is open. After a 0,
// PLT_IsZipDamaged tells whether the text was whole.
uint8_t SMP_GetCharFromZip(void *pvCb)
{
    auto *pstReader = static_cast<TextReader *>(pvCb);
    if (!pstReader || !pstReader->pFile)
        return 0;
    // Everything in the buffer was handed out, so the next piece is fetched. At the end and at
    // damage uiLen becomes 0, which gives the 0 below.
    if (pstReader->uiNext == pstReader->uiLen) {
        const int64_t llLen = ReadPiece(*pstReader);
        pstReader->bDamaged = llLen < 0;
        pstReader->uiNext = 0;
        pstReader->uiLen = llLen > 0 ? static_cast<uint32_t>(llLen) : 0;
    }
    uint8_t ucChar = pstReader->uiLen ? static_cast<uint8_t>(pstReader->acBuf[pstReader->uiNext++]) : 0;
    if (ucChar)
        return ucChar;
    // Only the checksum behind the rest tells whether a zero in the text was written so.
    int64_t llRest = pstReader->uiLen;
    // After a zero inside the text uiLen is above 0, so the rest is read and dropped until the
    // library has compared the checksum. At the real end it is 0 and nothing is read.
    while (llRest > 0)
        llRest = ReadPiece(*pstReader);
    const bool bDamaged = pstReader->bDamaged || llRest < 0;
    // This zeroes the whole block, the flag included, so the flag can only be set after it.
    SMP_UnZipEnd(pvCb); // the end, and so it stays
    pstReader->bDamaged = bDamaged;
    return 0;
}

// Stays valid until the block is started or ended again, which clears it.
bool PLT_IsZipDamaged(const void *pvCb)
{
    return pvCb && static_cast<const TextReader *>(pvCb)->bDamaged;
}

void SMP_UnZipEnd(void *pvCb)
{
    auto *pstReader = static_cast<TextReader *>(pvCb);
    if (!pstReader)
        return;
    // The member is closed before the archive that it belongs to. The block is zeroed afterwards,
    // so a second call finds nothing to close.
    if (pstReader->pFile)
        zip_fclose(pstReader->pFile);
    if (pstReader->pZip)
        zip_discard(pstReader->pZip);
    *pstReader = {};
}

bool CFG_IsDatStartupFileValid(const char *szPath, CFG_LOCAL_DATA *)
{
    Archive archive;
    // Valid means only that a member with the fixed name exists; its content is not read.
    return CMF_IsZipFile(szPath) && Open(szPath, archive) == PLT_OK &&
           zip_name_locate(archive.get(), TEXT_MEMBER, ZIP_FL_ENC_RAW) >= 0;
}

std::string PLT_PackedStartupName(const char *szPath)
{
    Archive archive;
    // Exactly two members are expected: the databases and the startup file. Every failure gives an
    // empty name, so a damaged package looks like an ordinary file here.
    if (!CMF_IsZipFile(szPath) || Open(szPath, archive) != PLT_OK || zip_get_num_entries(archive.get(), 0) != 2)
        return "";
    const int64_t llDatabases = zip_name_locate(archive.get(), CFG_APPDB_ARCHIVE, ZIP_FL_ENC_RAW);
    // Picks the other one of the two: index 1 when the databases are at 0, otherwise index 0.
    const char *szName = llDatabases < 0 ? nullptr : zip_get_name(archive.get(), llDatabases == 0, ZIP_FL_ENC_RAW);
    // With qebcfg.cfg beside the databases the archive is itself the startup file and not a
    // package. The name is copied into the result before the archive that owns it is closed.
    return szName && strcmp(szName, TEXT_MEMBER) != 0 && !strchr(szName, '/') ? szName : "";
}

uint32_t PLT_TakeOut(const char *szZip, const char *szMember, const char *szDir)
{
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    const int64_t llIndex = zip_name_locate(archive.get(), szMember, ZIP_FL_ENC_RAW);
    // A limit for this one member, whatever else the archive holds.
    uint64_t ullLeft = PLT_MOST_STARTUP_BYTES;
    return llIndex < 0 ? PLT_ERR_NOT_FOUND
                       : UnpackMember(archive.get(), static_cast<uint64_t>(llIndex), plt::RealPath(szDir), ullLeft);
}

uint32_t PLT_ReadPackedText(const char *szZip, std::string &text)
{
    text.clear();
    const uint32_t uiRet = plt::ReadZipFirst(szZip, [&](const char *pcData, size_t ulLen) {
        text.append(pcData, ulLen);
        return PLT_OK;
    });
    // Without a zero, find gives the largest size_t, and the minimum leaves the text as it is.
    text.resize(std::min(text.find('\0'), text.size()));
    return uiRet;
}

uint32_t PLT_ZipAgain(const char *szZip, const char *szNew, const char *szDir, const std::vector<std::string> &changed,
                      const char *szComment)
{
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    return Replace(plt::RealPath(szNew), [&](const std::string &path) {
        // The changes are made in a copy, which Replace then checks and moves to its place, so a
        // failure on the way leaves the old archive as it was.
        const uint32_t uiRet = plt::CopyFile(plt::RealPath(szZip), path, false);
        return uiRet ? uiRet : WriteChanged(path, plt::RealPath(szDir), changed, szComment);
    });
}

// Both outputs need 256 bytes. On success the unpacked file lies in a new folder, which the caller
// has to delete; after a failure to unpack, or with a path that is too long, it is deleted here.
uint32_t CFG_GetCfgFileFromZipFile(const char *szZip, char *szDir, char *szFile, CFG_LOCAL_DATA *)
{
    if (!szDir || !szFile)
        return PLT_ERR_NULL;
    szDir[0] = szFile[0] = '\0';
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    int64_t llIndex = TextMember(archive.get());
    if (llIndex < 0)
        return PLT_ERR_NOT_FOUND;
    char szOwn[256];
    if (uint32_t uiRet = CMF_GetTimestampDir(szOwn, sizeof(szOwn)))
        return uiRet;
    const std::string name = NameOf(archive.get(), static_cast<uint64_t>(llIndex));
    // Opens the archive again and finds the member by name. Names are unique in every archive that
    // Open accepts, so it is the same member.
    uint32_t uiRet = PLT_TakeOut(szZip, name.c_str(), szOwn);
    // Puts the two together without a slash, so it relies on the folder's name ending with one.
    if (uiRet == PLT_OK)
        uiRet = plt::Give(szOwn + name, szFile, 256, PLT_ERR_PATH_TOO_LONG);
    if (uiRet) {
        CMF_DeleteDir(szOwn);
        return uiRet;
    }
    return plt::Give(szOwn, szDir, 256);
}

// ---- For the checksums of startup files -------------------------------------------------

uint32_t plt::ReadZipText(const char *szZip, const char *szMember, const Sink &sink)
{
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    // A null member asks for the configuration text, by its fixed name or else the first file.
    int64_t llIndex = szMember ? zip_name_locate(archive.get(), szMember, ZIP_FL_ENC_RAW) : TextMember(archive.get());
    return llIndex < 0 ? PLT_ERR_NOT_FOUND : ReadMember(archive.get(), llIndex, sink);
}

uint32_t plt::ReadZipFirst(const char *szZip, const Sink &sink)
{
    Archive archive;
    if (uint32_t uiRet = Open(szZip, archive))
        return uiRet;
    // Unlike ReadZipText it takes the first file even if a member with the fixed name stands
    // further behind.
    int64_t llIndex = FirstFile(archive.get());
    return llIndex < 0 ? PLT_ERR_NOT_FOUND : ReadMember(archive.get(), llIndex, sink);
}
