// Files, paths and settings as the platform's own sources use them; nobody else includes it.
#pragma once
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/system/system.h"

namespace plt
{

inline constexpr int32_t DISK_FULL_SIGNED = -1048578; // from functions that return a length

// Copies a text to a caller's buffer. One that does not fit is refused with the given
// code and leaves an empty text.
uint32_t Give(std::string_view text, char *szOut, size_t ulSize, uint32_t uiTooLong = PLT_ERR_ARGUMENT);

// What callers' buffers have for a path and for the name of a startup file, with the zero.
inline constexpr size_t PATH_ROOM = 256, NAME_ROOM = 128;

// The board's folder without a "/" at the end. Opens the default one when none is open.
std::string BoardFolder();
std::string RunFolder();

// Where a path of the component lies on this machine; empty for null, "" and what is too long.
std::string RealPath(const char *szPath);

// A value of board.ini; the default when it is not set.
std::string Setting(const char *szSection, const char *szKey, const char *szDefault);
uint32_t SettingNumber(const char *szSection, const char *szKey, uint32_t uiDefault);

bool ClockIsManual();

// The code for an errno value, which KEL_ErrorNoGet then gives to this thread.
uint32_t CodeOf(int iErrno);

// ---- Files, by real paths ---------------------------------------------------------------

inline constexpr uint32_t FILE_MODE = 0640;
inline constexpr uint32_t FOLDER_MODE = 0755;
inline constexpr char SIGNATURE_END[] = ".sig"; // of the name of a file's detached signature

bool IsFile(const std::string &path);
bool IsFolder(const std::string &path);
bool IsProtected(const std::string &path);
// The marker that protects a file, or the start of those below a folder (path with "/" at
// the end); empty outside the board.
std::string MarkerOf(const std::string &path);
std::string FolderOf(const std::string &path); // with its "/"
uint32_t MakeFolders(const std::string &path, uint32_t uiMode);

uint32_t CopyFile(const std::string &src, const std::string &dst, bool bFlush);
uint32_t MoveFile(const std::string &src, const std::string &dst);
uint32_t RemoveFile(const std::string &path);
// The names in that path's folder are as they are now after a power cut, too.
uint32_t FlushFolder(const std::string &path);
// Makes the target's folder, which may exist in one area only; the target is protected when either was.
uint32_t CopyBetweenAreas(const char *szSrc, const char *szDst, bool bFlush = true);

// Puts a folder and all below it, protected or not, in the place of another. Without one there is nothing to do.
uint32_t MoveFolder(const std::string &from, const std::string &to);

// Names in the pattern's folder that match its last part, sorted; "*" and "?" are special.
std::vector<std::string> Matches(const std::string &pattern);
bool IsMatch(const char *szPattern, const char *szName);

// Whether the disk takes so many bytes more, as far as a test limits it.
bool HasRoom(uint64_t ullBytes);

// Whether a call that has failed with that errno value may succeed later: the disk has failed just then, or there were
// no files left to open.
bool MayPass(int iErrno);

// Makes a call, and again where that may help: callers take what cannot be read for damaged, or for missing. A failure
// is negative, with errno set. Not for what flushes a file: after a failure that may succeed without having written.
template <class Call> auto TryAgain(Call &&call)
{
    auto result = call();
    for (int iMore = 2; result < 0 && iMore > 0 && MayPass(errno); --iMore)
        result = call();
    return result;
}

// Asks for a file's state like stat(2).
int Stat(const std::string &path, struct stat &info);

// Opens like open(2); a file that this creates gets exactly the given mode. Refuses to write
// to a protected file. Negative on failure, with errno set.
int Open(const std::string &path, int iFlags, uint32_t uiMode);

// Writes all bytes or none: what a failure left behind is taken back.
uint32_t WriteAll(int iFd, const void *pvBuf, size_t ulLen);

// Hands a file to a function piece by piece, until that returns a failure.
using Sink = std::function<uint32_t(const char *, size_t)>;
uint32_t ReadPieces(const std::string &path, const Sink &sink);

// Whole file as text; false with errno set when it cannot be read.
bool ReadAll(const std::string &path, std::string &content);

// A file that is written beside its target and takes its place when it is complete. So a
// reader, and a board that lost its power, sees the old file or the new one, never half of it.
class Replacement
{
public:
    explicit Replacement(std::string target, uint32_t uiMode = FILE_MODE);
    ~Replacement();
    Replacement(const Replacement &) = delete;
    Replacement &operator=(const Replacement &) = delete;

    uint32_t Write(const void *pvBuf, size_t ulLen);
    uint32_t Commit(bool bFlush);
    uint32_t Result() const { return m_uiRet; } // of the opening and of all writes so far

private:
    std::string m_target, m_new;
    int m_iFd = -1;
    uint32_t m_uiRet = PLT_OK;
};

// Puts a finished file in the place of another, on disk before it takes the name.
uint32_t FlushAndMove(const std::string &from, const std::string &to);

// Content of a named member, of the configuration text (null), of the first member.
uint32_t ReadZipText(const char *szZip, const char *szMember, const Sink &sink);
// Leaves a health record, and gives the code back.
uint32_t RecordUnzipFailure(const char *szZip, uint32_t uiRet);
uint32_t ReadZipFirst(const char *szZip, const Sink &sink);

// ---- Ini files --------------------------------------------------------------------------

// Lines "[section]" and "key =value". Blanks inside a key don't count: operators' requests
// come without them. What is not changed stays as it stands in the file.
class IniFile
{
public:
    uint32_t Load(const std::string &path);
    void Parse(std::string_view content);
    uint32_t Save(const std::string &path) const;
    // The value without the quotes around it; null pointer when the key is missing.
    const std::string *Get(std::string_view section, std::string_view key) const;
    bool Set(std::string_view section, std::string_view key, std::string_view value); // false: nothing changed
    bool Remove(std::string_view section);
    bool Rename(std::string_view section, std::string_view name); // in the place of one that has the name
    bool Has(std::string_view section) const;
    std::vector<std::string> Sections() const;
    // Every line of the section that holds a value, as it stands.
    std::vector<std::string> Lines(std::string_view section) const;

private:
    struct Line {
        std::string text, section, key, value; // key: empty for other lines
    };
    std::vector<Line> m_lines;
};

// Changes one value in a file, guarded against other threads and processes of the board.
uint32_t IniWrite(const std::string &path, std::string_view section, std::string_view key, std::string_view value);
uint32_t IniRemove(const std::string &path, std::string_view section);
uint32_t IniRename(const std::string &path, std::string_view section, std::string_view name);

// ---- Virtual systems --------------------------------------------------------------------

// Its section of the startup profile, and the name of its folders.
std::string VsSection(uint32_t vs);
std::string VsFolder(uint32_t vs, std::string_view name);

} // namespace plt
