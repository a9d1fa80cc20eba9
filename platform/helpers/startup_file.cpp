/*
 * Reads and writes what a startup file tells about itself: how an archive is to be restored, its
 * verification numbers, the software and model that saved it, and who changed and saved it last.
 * An archive is unpacked into a folder for a restore, or read in place for a single answer. A
 * change record is parsed from a head line, or made from the running database's description;
 * CFG_SetCfgExtraInfo2RDBDes puts such a record back into that description.
 */
#include "platform/helpers/startup_file.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/helpers/description.h"
#include "platform/log/log.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"

using helpers::Description;

namespace
{

constexpr char TEXT_MEMBER[] = "qebcfg.cfg", DATABASE_MEMBER[] = "config.dat", MIXED_DATABASE_MEMBER[] = "qebcfg.db";
constexpr char INI_MEMBER[] = "qebrestore.ini", INI_SECTION[] = "retore type information", INI_KEY[] = "restore_type";

// ---- Archives ---------------------------------------------------------------------------

uint32_t IniType(const plt::IniFile &ini)
{
    static constexpr struct {
        const char *text;
        uint32_t type;
    } TYPES[] = {{"MIX", PLT_INI_MIX}, {"MIXINI", PLT_INI_MIXINI}, {"CFG", PLT_INI_TEXT}, {"DB", PLT_INI_DB}};
    // The value has to match a row exactly, including case. An unknown word gives PLT_INI_NONE,
    // the same as a missing key, so Unpack then looks for config.dat.
    if (const std::string *value = ini.Get(INI_SECTION, INI_KEY))
        for (const auto &row : TYPES)
            if (*value == row.text)
                return row.type;
    return PLT_INI_NONE;
}

// Unpacks an archive into the empty folder and finds text and database in it.
uint32_t Unpack(const char *dat, const std::string &folder, std::string &text, std::string &database, uint32_t &type)
{
    // A full disk keeps its own code, since it says nothing about the archive; a file that is no
    // zip, or that fails to unpack for another reason, is reported as unusable.
    uint32_t ret = CMF_IsZipFile(dat) ? KEL_Unzip(dat, folder.c_str(), 0) : PLT_ERR_FILE_UNUSABLE;
    if (ret)
        return ret == PLT_ERR_DISK_FULL ? ret : PLT_ERR_FILE_UNUSABLE;
    plt::IniFile ini;
    ini.Load(plt::RealPath((folder + INI_MEMBER).c_str())); // without one it says nothing
    type = IniType(ini);
    bool mixed = type == PLT_INI_MIX || type == PLT_INI_MIXINI;
    database = folder + (mixed ? MIXED_DATABASE_MEMBER : DATABASE_MEMBER);
    text = folder + TEXT_MEMBER;
    // An archive may lack one of the two. An empty text path says that there is no text, while the
    // database path is given without a promise that the file exists; an archive with neither is
    // refused.
    if (!KEL_VFS_IsFileExist(text.c_str()))
        text.clear();
    return text.empty() && !KEL_VFS_IsFileExist(database.c_str()) ? PLT_ERR_FILE_UNUSABLE : PLT_OK;
}

// ---- Numbers and versions ---------------------------------------------------------------

std::optional<uint32_t> HexBehind(const std::string &text, const char *key)
{
    size_t at = text.find(key);
    if (at == text.npos)
        return std::nullopt;
    const char *value = text.c_str() + at + strlen(key);
    char *end = nullptr;
    // The conversion stops at the first character that is no hex digit, so the comma behind a
    // number ends it: "BasePoint:0000002a, " gives 42. A key without digits behind it gives
    // nothing, which differs from a written 0.
    auto number = static_cast<uint32_t>(strtoul(value, &end, 16));
    return end == value ? std::nullopt : std::optional(number);
}

std::string CommentOf(const char *path)
{
    std::string comment(UINT16_MAX + 1, '\0');
    auto length = static_cast<uint32_t>(comment.size());
    if (!CMF_IsZipFile(path) || KEL_ZipGetComment(path, comment.data(), &length))
        return "";
    comment.resize(length - 1);
    return comment;
}

// The value of a line in the head of a text, or of the text in an archive.
std::optional<std::string> HeadValue(const char *path, std::string_view key)
{
    constexpr size_t LONGEST_HEAD = 8192;
    std::string text;
    auto take = [&](const char *data, size_t length) -> uint32_t {
        text.append(data, std::min(length, LONGEST_HEAD - text.size()));
        // Non-zero stops the reader once 8,192 bytes are collected. The results of both readers
        // are dropped because a stop on purpose must not count as a failure; what was collected is
        // searched in either case.
        return text.size() == LONGEST_HEAD; // ends the reading
    };
    if (!path)
        return std::nullopt;
    if (CMF_IsZipFile(path))
        plt::ReadZipText(path, nullptr, take);
    else
        plt::ReadPieces(plt::RealPath(path), take);
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find('\n', at), text.size());
        std::string_view line = std::string_view(text).substr(at, end - at);
        at = end + 1;
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        // The value is the rest of the line as it stands: "!Version = V1.0" with the key "!Version
        // = " gives "V1.0".
        if (line.starts_with(key))
            return std::string(line.substr(key.size()));
        // A lone "#" ends the head, and so does a line that starts with neither mark, an empty one
        // included. A similar line deeper in the configuration is therefore not taken for a head
        // line.
        if (line == "#" || (!line.starts_with('!') && !line.starts_with('#')))
            break;
    }
    return std::nullopt;
}

// ---- Changes and saves ------------------------------------------------------------------

// "2026-01-02 03:04:05.678 admin", and nothing that only looks like it.
bool ParseStamp(std::string_view text, QEB_SYSTIME &time, std::string_view &user)
{
    constexpr size_t LENGTH = 23;
    std::string stamp(text.substr(0, LENGTH));
    unsigned year, month, day, hour, minute, second, ms;
    if (sscanf(stamp.c_str(), "%u-%u-%u %u:%u:%u.%u", &year, &month, &day, &hour, &minute, &second, &ms) != 7)
        return false;
    char again[64];
    snprintf(again, sizeof again, "%04u-%02u-%02u %02u:%02u:%02u.%03u", year, month, day, hour, minute, second, ms);
    // sscanf would also take "2026-1-2" or numbers with signs. Printing the numbers back with
    // fixed widths and comparing refuses whatever is not written in the one accepted form.
    if (stamp != again || (text.size() > LENGTH && text[LENGTH] != ' '))
        return false;
    time = {static_cast<uint16_t>(year),
            static_cast<uint8_t>(month),
            static_cast<uint8_t>(day),
            static_cast<uint8_t>(hour),
            static_cast<uint8_t>(minute),
            static_cast<uint8_t>(second),
            0,
            ms};
    uint64_t since = 0;
    // The milliseconds are not used: the conversion serves as a check of the stamp. The time is
    // already filled by then, so a caller must not use it after a failure.
    if (KEL_SystimeMsSince1970(&time, &since))
        return false;
    std::chrono::sys_days date =
        std::chrono::year(static_cast<int>(year)) / std::chrono::month(month) / std::chrono::day(day);
    // The text names no weekday, so it is computed from the date, with Sunday as 0: 2026-01-02 is
    // a Friday and gives 5.
    time.ucWeek = static_cast<uint8_t>(std::chrono::weekday(date).c_encoding());
    user = text.size() > LENGTH ? text.substr(LENGTH + 1) : "";
    return true;
}

uint32_t ReadRunning(uint32_t ls, uint32_t vs, char (&name)[16], Description &description)
{
    uint32_t length = Description::SIZE;
    if (uint32_t ret = CFG_MakeNameForRDB(ls, vs, name))
        return ret;
    return CMF_TPC_GetRDBDesc(name, &length, reinterpret_cast<uint8_t *>(&description));
}

CFG_EXTRA_INFO *FindEntry(Description &description, uint32_t vs)
{
    for (CFG_EXTRA_INFO &entry : description.changes)
        if (entry.uiVsId == vs)
            return &entry;
    return nullptr;
}

// Those that share the logical system's configuration share its entry.
uint32_t OwnerOf(uint32_t ls, uint32_t vs)
{
    return DEP_VsModeGet(ls, vs) == 0 ? 0 : vs;
}

} // namespace

// ---- Archives ---------------------------------------------------------------------------

uint32_t CFG_PrepareDatFileRestore(const char *szDat, char *szTextPath, char *szDbPath, uint32_t *puiIniType,
                                   CFG_LOCAL_DATA *)
{
    if (!szDat || !szTextPath || !szDbPath)
        return PLT_ERR_NULL;
    szTextPath[0] = szDbPath[0] = '\0';
    uint32_t type = PLT_INI_NONE;
    char folder[plt::PATH_ROOM];
    uint32_t ret = CMF_GetTimestampDir(folder, sizeof folder);
    if (ret)
        return ret;
    std::string text, database;
    ret = Unpack(szDat, folder, text, database, type);
    if (!ret)
        ret = plt::Give(text, szTextPath, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
    if (!ret)
        ret = plt::Give(database, szDbPath, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
    // The database path is given last, so only the text path may have been filled already. The
    // folder goes too, because the caller gets no path by which to find and delete it.
    if (ret) {
        szTextPath[0] = '\0';
        CMF_DeleteDir(folder);
    }
    if (puiIniType)
        *puiIniType = type;
    return ret;
}

uint32_t CFG_GetIniFromConfigDatFile(const char *szPath, uint32_t *puiIniType)
{
    if (!szPath || !puiIniType)
        return PLT_ERR_NULL;
    *puiIniType = PLT_INI_NONE;
    if (!KEL_VFS_IsFileExist(szPath))
        return PLT_ERR_FILE_MISSING;
    std::string text;
    auto take = [&](const char *data, size_t length) {
        text.append(data, length);
        return PLT_OK;
    };
    if (!CMF_IsZipFile(szPath) || plt::ReadZipText(szPath, INI_MEMBER, take))
        return PLT_OK;
    plt::IniFile ini;
    ini.Parse(text);
    *puiIniType = IniType(ini);
    return PLT_OK;
}

uint32_t CFG_GetRestoreTypeFromIniOfDatFile(const char *szPath, uint32_t *puiIniType, CFG_LOCAL_DATA *)
{
    return CFG_GetIniFromConfigDatFile(szPath, puiIniType);
}

uint32_t PLT_MakeDat(const char *szDir, const char *szDat, uint32_t uiBasePoint, uint32_t uiVerifyCode)
{
    if (!szDir || !szDat)
        return PLT_ERR_NULL;
    uint32_t crc = 0;
    std::string text = std::string(szDir) + "/" + TEXT_MEMBER, archive = std::string(szDat) + ".zip";
    if (uint32_t ret = CFG_CalculateFileCRCCode(text.c_str(), &crc, nullptr); ret && ret != PLT_ERR_FILE_MISSING)
        return ret;
    char comment[89];
    // The labels are the ones that CFG_GetVerifyInfoFromFile searches for, and have to stay the
    // same on both sides. The numbers have eight hex digits: base point 42 is written as 0000002a.
    snprintf(comment, sizeof comment, "#DatFileCrc:%08x, BasePoint:%08x, VerifyCode:%08x", crc, uiBasePoint,
             uiVerifyCode);
    uint32_t ret = KEL_ZipSetComment(szDir, archive.c_str(), 1, 1, sizeof comment, comment);
    // The archive is built under a name of its own and renamed when it is complete, so szDat does
    // not appear half written. If the rename fails, the built archive is removed.
    if (!ret && (ret = KEL_Rename(archive.c_str(), szDat)))
        CMF_VFS_DeleteFile(archive.c_str());
    return ret;
}

// ---- Numbers and versions ---------------------------------------------------------------

uint32_t CFG_GetVerifyInfoFromFile(const char *szPath, uint32_t *puiBasePoint, uint32_t *puiVerifyCode,
                                   CFG_LOCAL_DATA *)
{
    if (!szPath || !puiBasePoint || !puiVerifyCode)
        return PLT_ERR_NULL;
    *puiBasePoint = *puiVerifyCode = 0;
    if (!KEL_VFS_IsFileExist(szPath))
        return PLT_ERR_FILE_MISSING;
    std::string comment = CommentOf(szPath);
    auto base = HexBehind(comment, "BasePoint:"), code = HexBehind(comment, "VerifyCode:");
    // Both numbers have to come from one source. When the comment lacks either, or the file is no
    // archive, they are read from the description of a database; a file without one is unusable.
    if (!base || !code) {
        Description description{};
        uint32_t length = Description::SIZE;
        if (PLT_ReadDesc(szPath, reinterpret_cast<uint8_t *>(&description), &length))
            return PLT_ERR_FILE_UNUSABLE;
        base = description.flowId;
        code = description.magicId;
    }
    *puiBasePoint = *base;
    *puiVerifyCode = *code;
    return PLT_OK;
}

uint32_t CFG_NextStartUpFile_GetVerifyInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiBasePoint,
                                           uint32_t *puiVerifyCode, CFG_LOCAL_DATA *pstLocal)
{
    char path[plt::PATH_ROOM];
    if (!puiBasePoint || !puiVerifyCode)
        return PLT_ERR_NULL;
    *puiBasePoint = *puiVerifyCode = 0;
    uint32_t ret = CFG_NextStartUpFile_GetFullPath(uiLsId, uiVsId, path, pstLocal);
    return ret ? ret : CFG_GetVerifyInfoFromFile(path, puiBasePoint, puiVerifyCode, pstLocal);
}

uint32_t CFG_GetCfgFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CalculateFileCRCCode(szPath, puiCrc, pstLocal);
}

uint32_t CFG_StartFileVersionIsMatch(const char *szPath, CFG_LOCAL_DATA *, uint32_t *puiMatch)
{
    if (!szPath || !puiMatch)
        return PLT_ERR_NULL;
    std::optional<std::string> version = HeadValue(szPath, "!Version = ");
    *puiMatch = version && *version == RPM_GetQebVersion();
    return version ? PLT_OK : PLT_ERR_FILE_UNUSABLE;
}

bool CFG_StartFileVersionIsMatchDRM(const char *szPath)
{
    constexpr size_t VERSION = 240;
    char loaded[VERSION + 1] = "";
    uint32_t master = PLT_DB_NONE;
    std::optional<std::string> version = HeadValue(szPath, "!Model = ");
    // The order counts: the master's identifier is needed to ask for its version, which fills the
    // buffer that is compared last. A failure at any step answers no.
    return version && !CFG_GetMasterDBID(&master, nullptr) && !CMF_GetMasterDbVersionByDBId(master, loaded) &&
           *version == loaded;
}

// ---- Changes and saves ------------------------------------------------------------------

uint32_t CFG_ParseExtraInfo(const char *szLine, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    constexpr std::string_view CHANGED = "!Changed = ", SAVED = "!Saved = ";
    if (!szLine || !pstInfo)
        return PLT_ERR_NULL;
    std::string_view line = szLine;
    line = line.substr(0, line.find_first_of("\r\n"));
    bool changed = line.starts_with(CHANGED);
    if (!changed && !line.starts_with(SAVED))
        return PLT_OK;
    QEB_SYSTIME time;
    std::string_view user;
    auto &name = changed ? pstInfo->acChangeUser : pstInfo->acSaveUser;
    // Stamp and name are checked before the record is touched. A name may have at most 255
    // characters, which leaves a closing zero in the field of 256.
    if (!ParseStamp(line.substr(changed ? CHANGED.size() : SAVED.size()), time, user) || user.size() >= sizeof name)
        return PLT_ERR_FILE_UNUSABLE;
    if (changed)
        pstInfo->stChange = time;
    else
        pstInfo->stSave = time;
    memset(name, 0, sizeof name);
    memcpy(name, user.data(), user.size());
    return PLT_OK;
}

uint32_t CFG_MakeCfgExtraInfo(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId, uint32_t, CFG_EXTRA_INFO *pstInfo,
                              CFG_LOCAL_DATA *)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    CFG_SESSION_CB *session = nullptr;
    if (uint32_t ret = DEP_GetSession(usSessionId, &session))
        return ret;
    char name[16];
    Description description{};
    if (uint32_t ret = ReadRunning(uiLsId, uiVsId, name, description))
        return ret;
    // Starting from the stored entry keeps the last save; without an entry, zeros say that nobody
    // has saved. The number is then set to the one asked for, because the entry may be the shared
    // one with number 0.
    CFG_EXTRA_INFO info{};
    if (const CFG_EXTRA_INFO *entry = FindEntry(description, OwnerOf(uiLsId, uiVsId)))
        info = *entry;
    info.uiVsId = uiVsId;
    QEB_SYSTIME now;
    QEB_GMT_SystimeGet(&now);
    info.stChange = now;
    memset(info.acChangeUser, 0, sizeof info.acChangeUser);
    memcpy(info.acChangeUser, session->aucCurUserName,
           strnlen(session->aucCurUserName, sizeof session->aucCurUserName));
    *pstInfo = info;
    return PLT_OK;
}

uint32_t CFG_SetCfgExtraInfo2RDBDes(uint32_t uiLsId, uint32_t uiVsId, const CFG_EXTRA_INFO *pstInfo, uint32_t uiSource,
                                    CFG_LOCAL_DATA *)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    uint32_t owner = OwnerOf(uiLsId, uiVsId);
    CMF_Debug("change and save of %u/%u from source %u", uiLsId, uiVsId, uiSource);
    char name[16];
    Description description{};
    model::StoreLock lock; // nobody else changes the description meanwhile
    if (uint32_t ret = ReadRunning(uiLsId, uiVsId, name, description))
        return ret;
    // An entry that exists is used again before a free one is taken, so that an owner does not get
    // a second one.
    CFG_EXTRA_INFO *entry = FindEntry(description, owner);
    if (!entry)
        entry = FindEntry(description, helpers::FREE_ENTRY);
    if (!entry)
        return PLT_ERR_ARGUMENT;
    *entry = *pstInfo;
    // Has to follow the copy, which brings the record's own number: for a virtual system 3 that
    // shares the configuration the entry must say 0, or FindEntry would miss it the next time.
    entry->uiVsId = owner;
    return CMF_TPC_SetDBDesc(name, reinterpret_cast<const uint8_t *>(&description), Description::SIZE);
}

// ---- Labels -----------------------------------------------------------------------------

uint32_t DIFF_GetDiffLabelInfoEx(const char *szText, uint32_t *puiLabel, uint32_t *puiName, uint32_t *puiBlanks)
{
    if (!szText || !puiLabel || !puiName || !puiBlanks)
        return PLT_ERR_NULL;
    *puiLabel = *puiName = *puiBlanks = 0;
    size_t end = strcspn(szText, ">\r\n"); // a label never reaches into the next line
    // For "<ab>  x" the search stops at index 3, which gives label 4, name 2 and blanks 2. "<>"
    // stops at 1 and is refused, as it has no name; a first line without ">" is refused, too.
    if (szText[0] != '<' || szText[end] != '>' || end < 2)
        return PLT_OK;
    *puiLabel = static_cast<uint32_t>(end + 1);
    *puiName = static_cast<uint32_t>(end - 1);
    *puiBlanks = static_cast<uint32_t>(strspn(szText + end + 1, " "));
    return PLT_OK;
}
