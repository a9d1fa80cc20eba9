// A startup file that was saved with the applications' databases is a package: an archive with
// that file, under its own name, and an archive of the databases. Whoever reads a startup file
// opens it through this first.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline constexpr char CFG_APPDB_ARCHIVE[] = "appconf.zip"; // beside the startup file
inline constexpr int CFG_MOST_PACKAGES = 2;                // one in the other
// A startup file comes from outside, and whoever checks it keeps everybody else waiting; so does the start that plays
// each line of it.
inline constexpr uint32_t PLT_MOST_TEXT_BYTES = 300 << 20;
inline constexpr uint32_t PLT_MOST_STARTUP_BYTES = 300 << 20;

// By the archive's list of members: the name of the startup file in it, or nothing for any other file.
std::string PLT_PackedStartupName(const char *szPath);

// Unpacks one member into the folder. Above PLT_MOST_STARTUP_BYTES: PLT_ERR_UNPACKED_TOO_LARGE.
uint32_t PLT_TakeOut(const char *szZip, const char *szMember, const char *szDir);
// Makes an archive of another one, with new versions of some members, which lie in the folder. The others stay as they
// are, in their order. Without a comment, null, it has that of the old one.
uint32_t PLT_ZipAgain(const char *szZip, const char *szNew, const char *szDir, const std::vector<std::string> &changed,
                      const char *szComment = nullptr);

// Whether a text file, or the configuration text of an archive, is a text: not empty, without zero bytes, with
// lines that end as they should, and no page that a server has sent in its place ("<"). Above
// PLT_MOST_TEXT_BYTES: PLT_ERR_UNPACKED_TOO_LARGE.
uint32_t PLT_CheckText(const char *szFile);

// The first member of an archive, up to its first zero byte. After a failure the text may lack its end.
uint32_t PLT_ReadPackedText(const char *szZip, std::string &text);

// Whether the texts in two archives differ at most in lines that begin with "!" or "#".
bool PLT_HoldSameCommands(const char *szZip, const char *szOther);

// The startup file inside a file: the file itself, unless it is a package. What had to be unpacked
// goes with this object. After a failure Path() is that of the package.
class InnerStartupFile
{
public:
    explicit InnerStartupFile(const char *szPath);
    ~InnerStartupFile();
    InnerStartupFile(const InnerStartupFile &) = delete;
    InnerStartupFile &operator=(const InnerStartupFile &) = delete;

    uint32_t Result() const { return uiResult; }
    const char *Path() const { return path.c_str(); }
    bool WasPacked() const { return !folder.empty() && !uiResult; }

private:
    std::string folder, path;
    uint32_t uiResult = 0;
};
