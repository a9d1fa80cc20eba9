// The startup profile (data/qebfile.ini): which file each virtual system was started from and
// starts from next, and in which mode. And the calls on ini files in general.
#include <algorithm>
#include <cctype>
#include <cstring>

#include "platform/system/internal.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr char PROFILE[] = "data/qebfile.ini";
// Names are handed out with MAX_NAME + 1 as the size, so every buffer for a name or mode needs 128
// bytes.
constexpr size_t MAX_NAME = 127; // startup files and modes

// The order must match ITEM and the item numbers that callers pass, as both index this array.
constexpr const char *ITEM_KEYS[] = {"current startup file", "next startup file", "current adaptation file",
                                     "next adaptation file"};
enum ITEM : uint32_t { CURRENT_FILE, NEXT_FILE, CURRENT_ADAPTATION, NEXT_ADAPTATION };
// Modes belong to the whole board: they are read and written in the section of virtual system 0.
constexpr char CURRENT_MODE[] = "current startup mode", NEXT_MODE[] = "next startup mode",
               NOW_MODE[] = "now startup mode";

// Loads the file anew on each call, so a change made by another process is seen. On
// PLT_ERR_NOT_FOUND the value is empty.
uint32_t Read(const char *szPath, const char *szSection, const char *szKey, std::string &value)
{
    if (!szPath || !szSection || !szKey)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    plt::IniFile file;
    if (uint32_t uiRet = file.Load(path))
        return uiRet;
    const std::string *pText = file.Get(szSection, szKey);
    value = pText ? *pText : "";
    return pText ? PLT_OK : PLT_ERR_NOT_FOUND;
}

// An empty value is accepted and stored; only a null one is refused.
uint32_t Write(const char *szPath, const char *szSection, const char *szKey, const char *szValue)
{
    if (!szPath || !szSection || !szKey || !szValue)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    return path.empty() ? PLT_ERR_ARGUMENT : plt::IniWrite(path, szSection, szKey, szValue);
}

// A missing profile, section or key is an empty name: the system was never told one.
uint32_t GetName(uint32_t uiVsId, const char *szKey, char *szName)
{
    if (!szName)
        return PLT_ERR_NULL;
    // Cleared before the read, so each early return below leaves an empty name and not old bytes.
    szName[0] = '\0';
    std::string value;
    uint32_t uiRet = Read(PROFILE, plt::VsSection(uiVsId).c_str(), szKey, value);
    if (uiRet == PLT_ERR_NOT_FOUND || uiRet == PLT_ERR_NO_FILE)
        return PLT_OK;
    if (uiRet == PLT_OK && !value.empty() && !PLT_IsOnePart(value))
        return PLT_ERR_ARGUMENT; // the name becomes a path, and the profile can be edited
    return uiRet ? uiRet : plt::Give(value, szName, MAX_NAME + 1);
}

uint32_t SetName(uint32_t uiVsId, const char *szKey, const char *szName)
{
    if (!szName)
        return PLT_ERR_NULL;
    // strnlen stops after 128 characters, so 127 pass and 128 are refused. A quote inside would
    // break the quoting below. An empty name is allowed and clears the entry.
    if (strnlen(szName, MAX_NAME + 1) > MAX_NAME || strchr(szName, '"') || (*szName && !PLT_IsOnePart(szName)))
        return PLT_ERR_ARGUMENT;
    return Write(PROFILE, plt::VsSection(uiVsId).c_str(), szKey, ('"' + std::string(szName) + '"').c_str());
}

// The result is tested before szMode is looked at, since GetName refuses a null buffer.
uint32_t GetMode(const char *szKey, char *szMode)
{
    uint32_t uiRet = GetName(0, szKey, szMode);
    return uiRet == PLT_OK && !*szMode ? plt::Give("data", szMode, MAX_NAME + 1) : uiRet;
}

uint32_t SetMode(const char *szKey, const char *szMode)
{
    // A null mode is passed on as it is, so that SetName answers PLT_ERR_NULL; only an empty one
    // becomes "data".
    return SetName(0, szKey, szMode && !*szMode ? "data" : szMode);
}

// A profile that can't be read matches no mode, not even the default "data".
bool IsMode(const char *szKey, const char *szWant)
{
    char szMode[MAX_NAME + 1];
    return GetMode(szKey, szMode) == PLT_OK && strcmp(szMode, szWant) == 0;
}

// Copies the characters that pass, or refuses the text.
template <class Passes> uint32_t Filter(const char *szIn, char *szOut, uint32_t uiSize, Passes &&passes)
{
    if (!szIn || !szOut)
        return PLT_ERR_NULL;
    // The work is done on a copy of the text, so szIn and szOut may be the same buffer.
    std::string text = szIn;
    std::erase_if(text, [&](char cChar) { return !passes(cChar); });
    return plt::Give(text, szOut, uiSize);
}

// The next startup file of the logical system, when it is in one of the two areas.
bool IsStartupFileThere(const plt::IniFile &profile)
{
    // The name must be one part before a path is built from it. The backup area is asked only if
    // the main one doesn't have the file.
    const std::string *pName = profile.Get(PLT_STARTUP_SECTION, ITEM_KEYS[NEXT_FILE]);
    char szMain[256] = "", szCopy[256] = "";
    return pName && PLT_IsOnePart(*pName) &&
           ((CFG_MakeStartupFullPath(0, 0, pName->c_str(), szMain, nullptr) == PLT_OK && KEL_VFS_IsFileExist(szMain)) ||
            (CFG_MakeBakStartupFullPath(0, 0, pName->c_str(), szCopy, nullptr) == PLT_OK &&
             KEL_VFS_IsFileExist(szCopy)));
}

// A name with a wrong character is no file's.
bool HasLostStartupFile(const plt::IniFile &main, const plt::IniFile &copy)
{
    // An empty name is a valid state and not a loss. The name counts as lost only if the copy can
    // offer one whose file exists; otherwise replacing it would gain nothing.
    const std::string *pName = main.Get(PLT_STARTUP_SECTION, ITEM_KEYS[NEXT_FILE]);
    return pName && !pName->empty() && !IsStartupFileThere(main) && IsStartupFileThere(copy);
}

} // namespace

// ---- Ini files --------------------------------------------------------------------------

uint32_t CFG_GetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut,
                                 uint32_t uiSize)
{
    if (!szOut)
        return PLT_ERR_NULL;
    // Emptied before the read, so a failure leaves an empty text in the caller's buffer.
    plt::Give("", szOut, uiSize);
    std::string value;
    uint32_t uiRet = Read(szPath, szSection, szKey, value);
    return uiRet ? uiRet : plt::Give(value, szOut, uiSize);
}

uint32_t CFG_DoGetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut,
                                   uint32_t uiSize)
{
    return CFG_GetValueFromProfile(szPath, szSection, szKey, szOut, uiSize);
}

uint32_t CFG_GetAllValueFromProfile(const char *szPath, const char *szSection, char *szOut)
{
    if (!szPath || !szSection || !szOut)
        return PLT_ERR_NULL;
    szOut[0] = '\0';
    plt::IniFile file;
    if (uint32_t uiRet = file.Load(plt::RealPath(szPath)))
        return uiRet;
    // Tells a missing section from an empty one, which gives an empty text and success.
    if (!file.Has(szSection))
        return PLT_ERR_NOT_FOUND;
    std::string text;
    // Each line gets its own line end, the last one too: two lines of three characters make ten.
    for (const std::string &line : file.Lines(szSection))
        text += line + "\r\n";
    return plt::Give(text, szOut, 1024);
}

uint32_t CFG_WriteProfileString(const char *szPath, const char *szSection, const char *szKey, const char *szValue)
{
    return Write(szPath, szSection, szKey, szValue);
}

// Does the same as CFG_WriteProfileString and doesn't check whether the key is there already.
uint32_t CFG_NewProfileKey(const char *szPath, const char *szSection, const char *szKey, const char *szValue)
{
    return Write(szPath, szSection, szKey, szValue);
}

uint32_t CFG_DeleteProfileKey(const char *szPath, const char *szSection)
{
    if (!szPath || !szSection)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    return path.empty() ? PLT_ERR_ARGUMENT : plt::IniRemove(path, szSection);
}

uint32_t CFG_DeleteSectionFrame(const char *szIn, char *szOut, uint32_t uiSize)
{
    // Brackets go wherever they stand, not just at the ends: "[a[1]]" becomes "a1".
    return Filter(szIn, szOut, uiSize, [](char cChar) { return cChar != '[' && cChar != ']'; });
}

uint32_t CFG_FilterSpace(const char *szIn, char *szOut, uint32_t uiSize)
{
    // The cast matters because isspace is undefined for negative values, which a plain char may
    // have. Blanks inside the text go too: "a b" becomes "ab".
    return Filter(szIn, szOut, uiSize, [](char cChar) { return !isspace(static_cast<unsigned char>(cChar)); });
}

uint32_t CFG_AddQuotes(const char *szIn, char *szOut, uint32_t uiSize)
{
    // Quotes within the text are not escaped. The output needs three bytes more than the text has
    // characters, so "abc" takes six.
    return szIn ? plt::Give('"' + std::string(szIn) + '"', szOut, uiSize) : PLT_ERR_NULL;
}

bool CFG_IsDigitString(const char *szText)
{
    // strspn gives the length of the leading digits, so the character there must be the
    // terminator: "12" passes, "12a" stops at "a". Signs and an empty text are refused.
    return szText && *szText && szText[strspn(szText, "0123456789")] == '\0';
}

// ---- Startup files ----------------------------------------------------------------------

bool PLT_MendProfile(void)
{
    char szCopy[256] = "";
    std::string text;
    plt::IniFile main, copy;
    // Without a readable copy there is nothing to mend from, and the profile stays untouched.
    if (CFG_MakeBakQebcfgAllPath(PROFILE, szCopy, nullptr) || copy.Load(plt::RealPath(szCopy)))
        return false;
    // The result is not needed: a missing profile leaves the text empty, and then every key that
    // the copy has counts as lost.
    plt::ReadAll(plt::RealPath(PROFILE), text);
    // Without any line break find_last_of gives npos, and adding 1 wraps to 0, so the whole text
    // goes. "a=1\nb=" keeps "a=1\n".
    text.erase(text.find_last_of('\n') + 1); // a line that was cut off
    main.Parse(text);
    // Either file may be the damaged one: what the profile still has counts.
    bool isDamaged = HasLostStartupFile(main, copy);
    // Set here because the loop at the end only adds missing keys and would keep the wrong name.
    // HasLostStartupFile has made sure that the copy has this key, so the pointer is not null.
    if (isDamaged)
        main.Set(PLT_STARTUP_SECTION, ITEM_KEYS[NEXT_FILE],
                 '"' + *copy.Get(PLT_STARTUP_SECTION, ITEM_KEYS[NEXT_FILE]) + '"');
    // Only these seven keys decide whether the profile is damaged. One that the copy lacks as well
    // doesn't count.
    for (const char *szKey : {ITEM_KEYS[CURRENT_FILE], ITEM_KEYS[NEXT_FILE], ITEM_KEYS[CURRENT_ADAPTATION],
                              ITEM_KEYS[NEXT_ADAPTATION], CURRENT_MODE, NEXT_MODE, NOW_MODE})
        isDamaged |= copy.Get(PLT_STARTUP_SECTION, szKey) && !main.Get(PLT_STARTUP_SECTION, szKey);
    if (!isDamaged)
        return false;
    // Once damage is found, every section is filled up, those of other virtual systems included.
    // Keys that the profile still has keep their values, and the text after the first "=" is taken
    // over with its quotes.
    for (const std::string &section : copy.Sections())
        for (const std::string &line : copy.Lines(section))
            if (const size_t ulEqual = line.find('='); !main.Get(section, line.substr(0, ulEqual)))
                main.Set(section, line.substr(0, ulEqual), line.substr(ulEqual + 1));
    // A profile that couldn't be saved gives false as well, so false doesn't prove that it was
    // whole.
    return main.Save(plt::RealPath(PROFILE)) == PLT_OK;
}

uint32_t CFG_GetStartupFileFromProfile(char *szName, uint32_t uiItem, CFG_LOCAL_DATA *)
{
    // Items 0 to 3 index the keys, and anything above is refused before the array is touched.
    return uiItem < std::size(ITEM_KEYS) ? GetName(0, ITEM_KEYS[uiItem], szName) : PLT_ERR_ARGUMENT;
}

uint32_t CFG_SetStartupFileToProfile(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *)
{
    return uiItem < std::size(ITEM_KEYS) ? SetName(0, ITEM_KEYS[uiItem], szName) : PLT_ERR_ARGUMENT;
}

uint32_t CFG_GetNextStartupFile(uint32_t, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *)
{
    // The first parameter is ignored: the virtual system alone selects the section.
    return GetName(uiVsId, ITEM_KEYS[NEXT_FILE], szName);
}

uint32_t CFG_GetVsNextStartupFile(uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *)
{
    return GetName(uiVsId, ITEM_KEYS[NEXT_FILE], szName);
}

uint32_t CFG_GetCurrStartupFile(uint32_t, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *)
{
    return GetName(uiVsId, ITEM_KEYS[CURRENT_FILE], szName);
}

uint32_t CFG_SetNextStartupFile(uint32_t, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *)
{
    return SetName(uiVsId, ITEM_KEYS[NEXT_FILE], szName);
}

uint32_t CFG_SetCurrStartupFile(uint32_t, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *)
{
    return SetName(uiVsId, ITEM_KEYS[CURRENT_FILE], szName);
}

uint32_t CFG_NextStartUpFile_GetFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath)
        return PLT_ERR_NULL;
    char szName[MAX_NAME + 1];
    szPath[0] = '\0';
    uint32_t uiRet = GetName(uiVsId, ITEM_KEYS[NEXT_FILE], szName);
    // No name set returns PLT_OK with an empty path, so callers have to check the path as well as
    // the result. Building a path from an empty name would give the startup folder instead.
    if (uiRet || !*szName)
        return uiRet;
    return CFG_MakeStartupFullPath(uiLsId, uiVsId, szName, szPath, pstLocal);
}

uint32_t CFG_SetStartupFileCrcToProfile(uint32_t uiVsId, const char *szCrc, CFG_LOCAL_DATA *)
{
    // Goes through SetName, so the checksum text follows the rules for names: one part, no quotes,
    // at most 127 characters.
    return SetName(uiVsId, "startup file crc", szCrc);
}

uint32_t CFG_SetStartupToProduct(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *)
{
    // The arguments change places here; the profile itself is not written.
    return QEB_SetInfoToPdt(uiItem, szName);
}

// ---- Startup modes ----------------------------------------------------------------------

uint32_t CFG_GetCurrStartupMode(char *szMode, CFG_LOCAL_DATA *)
{
    // A mode that was never set comes back as "data", so szMode is empty only after a failure.
    return GetMode(CURRENT_MODE, szMode);
}

uint32_t CFG_GetNextStartupMode(char *szMode, CFG_LOCAL_DATA *)
{
    return GetMode(NEXT_MODE, szMode);
}

uint32_t CFG_GetNowStartupMode(char *szMode, CFG_LOCAL_DATA *)
{
    return GetMode(NOW_MODE, szMode);
}

uint32_t CFG_SetCurrStartupMode(const char *szMode, CFG_LOCAL_DATA *)
{
    return SetMode(CURRENT_MODE, szMode);
}

uint32_t CFG_SetNextStartupMode(const char *szMode, CFG_LOCAL_DATA *)
{
    return SetMode(NEXT_MODE, szMode);
}

bool CFG_IsNextStartupMiniSystemMode(CFG_LOCAL_DATA *)
{
    // False also when the profile can't be read, so such a board is not taken to be in this mode.
    return IsMode(NEXT_MODE, "mini-system");
}

bool CFG_IsNextStartupCfgMode(CFG_LOCAL_DATA *)
{
    return IsMode(NEXT_MODE, "cfg");
}

bool CFG_IsCurrStartupCfgMode(CFG_LOCAL_DATA *)
{
    // Asks for the mode of this start; CFG_IsNextStartupCfgMode reads a separate key, and the two
    // may differ.
    return IsMode(CURRENT_MODE, "cfg");
}
