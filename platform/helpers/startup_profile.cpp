/*
 * Keeps the startup settings in data/qebfile.ini, with sections for virtual systems, and moves the
 * folders of virtual systems along with their sections. The section of number 0 also holds the
 * startup mode and the policy. A virtual system that has to make room is set aside: its section
 * and folders get its number plus a multiple of PLT_VS_ASIDE, from which the old number can be
 * computed. Section and folders cannot change in one step, so CFG_EndMovesOfVs uses the profile to
 * settle moves that were cut off.
 */
#include "platform/helpers/startup_profile.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <span>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/helpers/list.h"
#include "platform/log/log.h"
#include "platform/system/internal.h"

namespace
{

constexpr char PROFILE[] = "data/qebfile.ini", VS_PREFIX[] = "VS_";
constexpr char KEY_NOW[] = "now startup mode", KEY_POLICY[] = "startup policy", KEY_VS_NAME[] = "vs name",
               KEY_ASIDE[] = "aside since", KEY_CRC[] = "startup file crc";
constexpr char DEFAULT_NAME[] = "qebcfg.zip";
constexpr uint32_t DETACHED = 1;
constexpr uint32_t CURRENT_FILE = 0x80000005; // of the product's items

// How the configuration was restored. The numbers, and the place of the one that stands in the
// restore's context, belong to the component.
constexpr size_t FINAL_TYPE_OFFSET = 1464;
constexpr uint32_t FROM_DATABASE_FILES = 4, FROM_DEVICE_DATABASE = 7; // 1 to 4, and 7, load a database

// The whole rest has to be a decimal number: "VS_12" gives 12, while "VS_", "VS_12x" and a number
// beyond 32 bits give nothing. That keeps other sections out of the loops over the profile.
std::optional<uint32_t> VsOf(std::string_view section)
{
    uint32_t vs = 0;
    if (!section.starts_with(VS_PREFIX))
        return std::nullopt;
    section.remove_prefix(strlen(VS_PREFIX));
    auto [end, error] = std::from_chars(section.data(), section.data() + section.size(), vs);
    return error == std::errc() && end == section.data() + section.size() ? std::optional(vs) : std::nullopt;
}

// Empty when it was never set.
std::string Read(uint32_t vs, const char *key)
{
    char value[plt::NAME_ROOM];
    return CFG_GetValueFromProfile(PROFILE, plt::VsSection(vs).c_str(), key, value, sizeof value) ? "" : value;
}

uint32_t Write(uint32_t vs, const char *key, const std::string &value)
{
    // Read has NAME_ROOM bytes for a value with its closing zero, so a longer one could not be
    // read back whole.
    if (value.size() >= plt::NAME_ROOM)
        return PLT_ERR_ARGUMENT;
    return CFG_WriteProfileString(PROFILE, plt::VsSection(vs).c_str(), key, ('"' + value + '"').c_str());
}

// Where the folders of virtual systems lie: those of their files and those of labelled checkpoints, in both areas.
std::vector<std::string> PlacesOfVsFolders()
{
    std::vector<std::string> places;
    for (auto *below : {CFG_MakeQebcfgAllPath, CFG_MakeBakQebcfgAllPath})
        for (const char *place : {"home/", "data/lr/checkpoint/"})
            if (char path[plt::PATH_ROOM]; below(place, path, nullptr) == PLT_OK)
                places.emplace_back(path);
    return places;
}

uint32_t MoveFolders(const std::string &from, const std::string &to)
{
    // Stops at the first failure, with the earlier places already moved; SetAside answers that by
    // moving in the other direction.
    for (const std::string &place : PlacesOfVsFolders())
        if (uint32_t ret = plt::MoveFolder(place + from, place + to))
            return ret;
    return PLT_OK;
}

uint32_t DeleteFolders(const std::string &name)
{
    for (const std::string &place : PlacesOfVsFolders())
        if (const std::string folder = place + name; plt::IsFolder(folder))
            if (uint32_t ret = CMF_DeleteDir(folder.c_str()))
                return ret;
    return PLT_OK;
}

uint32_t SetAside(uint32_t vs, const std::string &name)
{
    plt::IniFile profile;
    if (uint32_t ret = profile.Load(plt::RealPath(PROFILE)))
        return ret;
    // Adding whole multiples keeps the old number as the remainder: 3 becomes PLT_VS_ASIDE + 3, or
    // 2 * PLT_VS_ASIDE + 3 when that section exists. So several former holders of one number can
    // wait side by side.
    uint32_t aside = vs + PLT_VS_ASIDE;
    while (profile.Has(plt::VsSection(aside)))
        aside += PLT_VS_ASIDE;
    const std::string from = plt::VsFolder(vs, name), to = plt::VsFolder(aside, name);
    // The folders go first and the section last. Until the section has its new name the profile
    // still gives the old number, and CFG_EndMovesOfVs can bring the folders back after an
    // interruption. The time is noted before the rename, which takes the key along.
    uint32_t ret = MoveFolders(from, to);
    if (!ret)
        ret = Write(vs, KEY_ASIDE, std::to_string(PLT_WallMs()));
    if (!ret)
        ret = plt::IniRename(plt::RealPath(PROFILE), plt::VsSection(vs), plt::VsSection(aside));
    if (ret) // the disk may be full
        MoveFolders(to, from);
    return ret;
}

uint32_t TakeBack(uint32_t aside, const std::string &name)
{
    const uint32_t vs = aside % PLT_VS_ASIDE;
    // Here the section goes first: if the folders do not follow, CFG_EndMovesOfVs finds them
    // without a section of their number and finishes the move.
    if (uint32_t ret = plt::IniRename(plt::RealPath(PROFILE), plt::VsSection(aside), plt::VsSection(vs)))
        return ret;
    return MoveFolders(plt::VsFolder(aside, name), plt::VsFolder(vs, name));
}

bool LoadsDatabase(uint32_t finalType)
{
    return (finalType >= 1 && finalType <= FROM_DATABASE_FILES) || finalType == FROM_DEVICE_DATABASE;
}

} // namespace

// ---- Modes and policy -------------------------------------------------------------------

uint32_t CFG_UpdateStartupMode(const CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx)
        return PLT_ERR_NULL;
    uint32_t finalType;
    memcpy(&finalType, reinterpret_cast<const uint8_t *>(pstCtx) + FINAL_TYPE_OFFSET, sizeof finalType);
    char next[plt::NAME_ROOM];
    uint32_t ret = CFG_GetNextStartupMode(next, pstLocal);
    if (!ret)
        ret = CFG_SetCurrStartupMode(next, pstLocal);
    if (ret)
        return ret;
    bool mini = CFG_IsNextStartupMiniSystemMode(pstLocal);
    // The mode that was due has become the current one; noted here is how the start came out. A
    // mini system keeps its mode's name, types 1 to 4 and 7 give "data", and others, such as 5,
    // give "cfg".
    return Write(0, KEY_NOW, mini ? next : LoadsDatabase(finalType) ? "data" : "cfg");
}

uint32_t CFG_RefreshStartupModeInfo(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SynQebcfg2PeerHome(1, pstLocal);
}

uint32_t CFG_GetCfgStartupPolicy(char *szPolicy, CFG_LOCAL_DATA *)
{
    std::string policy = Read(0, KEY_POLICY);
    return szPolicy ? plt::Give(policy.empty() ? "normal" : policy, szPolicy, plt::NAME_ROOM) : PLT_ERR_NULL;
}

uint32_t CFG_SetCfgStartupPolicy(const char *szPolicy, CFG_LOCAL_DATA *)
{
    if (!szPolicy)
        return PLT_ERR_NULL;
    std::string policy = szPolicy;
    return policy == "normal" || policy == "rollback" ? Write(0, KEY_POLICY, policy) : PLT_ERR_ARGUMENT;
}

// ---- Startup files ----------------------------------------------------------------------

const char *CFG_DefStartupNameGet(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    // The text in the extended policy, and a zero behind it.
    constexpr size_t POLICY = 132, TEXT_AT = 9, TEXT = 64;
    // The result may point to this buffer: it holds until the next call in the same thread, and
    // the caller must not free it. The extra byte stays 0 and ends a name that fills all 64 bytes.
    static thread_local char name[TEXT + 1];
    char policy[POLICY] = {};
    CFG_ConfigPolicyGet(policy, pstLocal); // a failure leaves it empty
    memcpy(name, policy + TEXT_AT, TEXT);
    // A virtual system of its own can start from text only.
    bool textOnly = uiVsId && DEP_VsModeGet(OwnLogicalSystem(), uiVsId) == DETACHED;
    bool database = CFG_IsDatFile(name, pstLocal) || CFG_IsDbFile(name, pstLocal);
    return !*name || (textOnly && database) ? DEFAULT_NAME : name;
}

uint32_t CFG_GetNextStartupFileInner(uint32_t, uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetNextStartupFile(uiLsId, uiVsId, szName, pstLocal);
}

uint32_t CFG_NextStartupFileIsDat(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiIsDat, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiIsDat)
        return PLT_ERR_NULL;
    char name[plt::NAME_ROOM];
    uint32_t ret = CFG_GetNextStartupFile(uiLsId, uiVsId, name, pstLocal);
    if (ret || !*name)
        return ret ? ret : PLT_ERR_FILE_MISSING;
    *puiIsDat = CFG_IsDatFile(name, pstLocal);
    return PLT_OK;
}

bool CFG_IsBuildrunType_NextStartupFile(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    char path[plt::PATH_ROOM];
    if (CFG_NextStartUpFile_GetFullPath(uiLsId, uiVsId, path, pstLocal) || !*path)
        return false;
    return CFG_IsCfgFile(path, pstLocal) ||
           (CFG_IsZipFile(path, pstLocal) && !CFG_IsDatStartupFileValid(path, pstLocal));
}

uint32_t CFG_SetCurrStartupToQebfileIni(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SetCurrStartupFile(uiLsId, uiVsId, szName, pstLocal);
}

uint32_t CFG_SetCurrentStartupEnv(uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    char name[plt::NAME_ROOM];
    uint32_t ret = CFG_GetCurrStartupFile(OwnLogicalSystem(), 0, name, pstLocal);
    return ret ? ret : CFG_SetStartupToProduct(name, CURRENT_FILE, pstLocal);
}

uint32_t CFG_GetStartupFileFromIssuBakAnchor(uint32_t uiKind, char *szName, CFG_LOCAL_DATA *)
{
    if (!szName)
        return PLT_ERR_NULL;
    std::string name = plt::Setting("rpm", ("anchor" + std::to_string(uiKind)).c_str(), "");
    uint32_t ret = plt::Give(name, szName, plt::NAME_ROOM);
    return ret || !name.empty() ? ret : PLT_ERR_FILE_MISSING;
}

void CFG_IsStartupDefCfgExist(uint32_t *puiMain, uint32_t *puiBackup, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t area = 0;
    for (uint32_t *exists : {puiMain, puiBackup}) {
        char path[plt::PATH_ROOM];
        if (exists)
            *exists = !CFG_GetStartupDefaultCfgPath(path, sizeof path, area, pstLocal) && KEL_VFS_IsFileExist(path);
        // Counts on even when an output is null, so that the backup is looked up in area 1 and not
        // in area 0.
        ++area;
    }
}

uint32_t CFG_GetFileBack(const char *szPath, uint32_t, CFG_LOCAL_DATA *)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string kept = std::string(szPath) + ".cpbak";
    // An existing file is not replaced by its kept copy, and a missing copy is no error; the
    // rename takes place just when the copy alone is left.
    if (KEL_VFS_IsFileExist(szPath) || !KEL_VFS_IsFileExist(kept.c_str()))
        return PLT_OK;
    return KEL_Rename(kept.c_str(), szPath);
}

uint32_t CFG_CheckStartupNameCrcProc(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    std::string wanted = Read(uiVsId, KEY_CRC);
    uint32_t crc = 0;
    if (!szPath || wanted.empty())
        return PLT_OK;
    uint32_t ret = CFG_CalculateFileCRC(szPath, &crc, pstLocal);
    // A difference is only logged: the result is PLT_OK on each path. The CRC is compared as
    // decimal text, the form in which the profile keeps it.
    if (ret || wanted != std::to_string(crc))
        CMF_Diag(0, ret, "startup file %s of %u/%u has CRC %u, not %s", szPath, uiLsId, uiVsId, crc, wanted.c_str());
    return PLT_OK;
}

uint32_t CFG_VsStartupFileUndoProtect(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t ls = OwnLogicalSystem(), result = PLT_OK;
    for (auto *get : {CFG_GetCurrStartupFile, CFG_GetNextStartupFile}) {
        char name[plt::NAME_ROOM], path[plt::PATH_ROOM];
        uint32_t ret = get(ls, uiVsId, name, pstLocal);
        if (!ret && *name)
            ret = CFG_MakeStartupFullPath(ls, uiVsId, name, path, pstLocal);
        if (!ret && *name)
            ret = CFG_UndoProtectFile(path, pstLocal);
        // Keeps the first error but goes on, so that a problem with the current file does not
        // leave the next one protected.
        result = result ? result : ret;
    }
    return result;
}

// ---- Virtual systems in the profile -----------------------------------------------------

uint32_t CFG_NewVsStartupKey(uint32_t uiVsId, const char *szVsName, CFG_LOCAL_DATA *)
{
    if (!szVsName)
        return PLT_ERR_NULL;
    return Write(uiVsId, KEY_VS_NAME, szVsName);
}

uint32_t CFG_GetVsStartupName(uint32_t uiVsId, char *szVsName, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (!szVsName)
        return PLT_ERR_NULL;
    const std::string name = uiVsId ? Read(uiVsId, KEY_VS_NAME) : "";
    return name.empty() ? PLT_ERR_NOT_FOUND : plt::Give(name, szVsName, uiSize);
}

uint32_t CFG_GetNextVsStartupKey(uint32_t uiVsId, uint32_t *puiNextVsId, CFG_LOCAL_DATA *)
{
    if (!puiNextVsId)
        return PLT_ERR_NULL;
    plt::IniFile profile;
    profile.Load(plt::RealPath(PROFILE)); // without one there is no section
    std::optional<uint32_t> next;
    // An empty optional is less than any number, so sections with other names drop out. The
    // smallest number above the given one wins, whatever the order in the file: with VS_10 and
    // VS_2, 0 gives 2, 2 gives 10, and 10 gives PLT_ERR_NOT_FOUND.
    for (const std::string &section : profile.Sections())
        if (std::optional<uint32_t> vs = VsOf(section); vs > uiVsId && (!next || vs < next))
            next = vs;
    if (!next)
        return PLT_ERR_NOT_FOUND;
    *puiNextVsId = *next;
    return PLT_OK;
}

uint32_t CFG_MakeRoomForVs(uint32_t uiVsId, const char *szVsName, uint32_t uiWaits, CFG_LOCAL_DATA *)
{
    if (!szVsName)
        return PLT_ERR_NULL;
    plt::IniFile profile;
    profile.Load(plt::RealPath(PROFILE)); // without one nobody waits
    const std::string *own = profile.Get(plt::VsSection(uiVsId), KEY_VS_NAME);
    if (uiWaits == uiVsId && own && *own == szVsName)
        return PLT_OK;
    // Walks over the copy loaded above, while SetAside loads and changes the profile itself. Two
    // may have to go: for number 3 with the name "blue", both "red" under 3 and "blue" under 5.
    // Number 0, those already aside and sections without a name are passed over.
    for (const std::string &section : profile.Sections()) {
        const std::string *name = profile.Get(section, KEY_VS_NAME);
        const uint32_t vs = VsOf(section).value_or(0);
        if (vs && vs < PLT_VS_ASIDE && name && !name->empty() && (vs == uiVsId || *name == szVsName))
            if (uint32_t ret = SetAside(vs, *name))
                return ret;
    }
    // TakeBack computes the number from uiWaits alone, so uiWaits has to be uiVsId plus a multiple
    // of PLT_VS_ASIDE. It runs after the loop, because number and name must be free by then.
    if (uiWaits)
        return uiWaits == uiVsId ? PLT_OK : TakeBack(uiWaits, szVsName);
    return *szVsName ? DeleteFolders(plt::VsFolder(uiVsId, szVsName)) : PLT_OK; // of one whose deletion was cut off
}

uint64_t CFG_VsAsideSince(uint32_t uiVsId)
{
    return uiVsId < PLT_VS_ASIDE ? 0 : strtoull(Read(uiVsId, KEY_ASIDE).c_str(), nullptr, 10);
}

uint32_t CFG_EndMovesOfVs(CFG_LOCAL_DATA *)
{
    plt::IniFile profile;
    profile.Load(plt::RealPath(PROFILE));
    for (const std::string &place : PlacesOfVsFolders())
        for (const std::string &folder : plt::Matches(place + VS_PREFIX + "*")) {
            const size_t dot = folder.rfind('.');
            // VsOf wants its prefix in front of the number behind the last dot. "VS_red.x" gives 0
            // and is passed over, as is a folder without a dot.
            const uint32_t aside = dot == folder.npos ? 0 : VsOf(VS_PREFIX + folder.substr(dot + 1)).value_or(0);
            // With a section of its number the folder was set aside completely and stays. Without
            // one a move was cut off, in either direction, and the folder belongs back under its
            // plain name.
            if (aside < PLT_VS_ASIDE || profile.Has(plt::VsSection(aside)))
                continue;
            const std::string own = folder.substr(0, dot);
            const std::string *name = profile.Get(plt::VsSection(aside % PLT_VS_ASIDE), KEY_VS_NAME);
            // Moves only when the profile gives this name to the old number and the place is
            // empty, so an existing folder is not mixed with another. A profile that could not be
            // loaded has no names, and nothing moves.
            if (name && VS_PREFIX + *name == own && !plt::IsFolder(place + own))
                if (uint32_t ret = plt::MoveFolder(place + folder, place + own))
                    return ret;
        }
    return PLT_OK;
}

uint32_t CFG_DeleteVsStartupKey(uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    // Section 0 is refused, because the startup mode and policy are kept there.
    return uiVsId ? CFG_DeleteProfileKey(PROFILE, plt::VsSection(uiVsId).c_str()) : PLT_ERR_ARGUMENT;
}

uint32_t CFG_FilterVsFromQebfile(const uint32_t *puiVsId, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiVsId && uiNum)
        return PLT_ERR_NULL;
    plt::IniFile profile;
    if (uint32_t ret = profile.Load(plt::RealPath(PROFILE)))
        return ret == PLT_ERR_NO_FILE ? PLT_OK : ret;
    for (const std::string &section : profile.Sections()) {
        std::optional<uint32_t> vs = VsOf(section);
        // An empty list removes the section of each virtual system but 0. Those set aside are
        // treated like the others and stay just when the list has their number.
        if (vs.value_or(0) && std::find(puiVsId, puiVsId + uiNum, *vs) == puiVsId + uiNum)
            if (uint32_t ret = CFG_DeleteVsStartupKey(*vs, pstLocal))
                return ret;
    }
    return PLT_OK;
}

uint32_t CFG_GetAllVrRecByModeFromMirrorTbl(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum,
                                            CFG_VR_MIRROR_REC **ppstRec, CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppstRec)
        return PLT_ERR_NULL;
    *puiNum = 0;
    *ppstRec = nullptr;
    CMF_VS_CONTAINER *all = nullptr;
    uint32_t number = 0;
    if (uint32_t ret = CMF_GetVsContainerListFromDB(uiCdbId, uiRdbId, &number, &all))
        return ret;
    std::vector<CFG_VR_MIRROR_REC> found;
    for (const CMF_VS_CONTAINER &vs : std::span(all, number)) {
        if (vs.uiMode != uiVsMode)
            continue;
        CFG_VR_MIRROR_REC record{vs.uiVsId, {}, vs.uiMode, vs.uiLsId, vs.uiStatus};
        memcpy(record.acName, vs.acName, sizeof record.acName);
        found.push_back(record);
    }
    // The block from the query is no longer needed once the matching records are copied. When none
    // matches, the outputs keep the 0 and null set at the start.
    QEB_Free_F(all, __FILE__, __LINE__);
    return found.empty() ? PLT_ERR_NOT_FOUND : helpers::GiveList(found, puiNum, ppstRec);
}
