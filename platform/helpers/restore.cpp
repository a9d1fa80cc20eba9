#include "platform/helpers/restore.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/database/database.h"
#include "platform/database/file.h"
#include "platform/depository/system_state.h"
#include "platform/helpers/description.h"
#include "platform/log/log.h"
#include "platform/model/version.h"
#include "platform/result.h"
#include "platform/system/archive.h"
#include "platform/system/internal.h"
#include "platform/system/startup.h"

using helpers::Description;

namespace
{

constexpr char TEXT_MEMBER[] = "qebcfg.cfg", DATABASE_MEMBER[] = "config.dat";
constexpr uint32_t NO_MARK = 0xFFFFFFFF;

uint32_t ReadDescription(const char *path, Description &description)
{
    uint32_t length = Description::SIZE;
    description = {};
    return PLT_ReadDesc(path, reinterpret_cast<uint8_t *>(&description), &length);
}

// The CRC that a database has noted for the logical system; 0 for none.
uint32_t NotedCrc(const Description &description)
{
    for (const auto &entry : description.codes)
        if (entry.vs == 0)
            return entry.crc;
    return 0;
}

// Whether the database is one of this software, made from a text with that CRC.
bool HasNoted(const char *szDb, uint32_t crc)
{
    Description description;
    return crc && szDb && !ReadDescription(szDb, description) && !CMF_VerifyMimVersion(nullptr, szDb, nullptr, 0) &&
           NotedCrc(description) == crc;
}

// What a translation holds of a virtual system comes from the startup file that it had then.
bool HasFilesOfVs(const char *szDb)
{
    Description description;
    return !ReadDescription(szDb, description) && std::ranges::all_of(description.codes, [](const auto &entry) {
        char file[plt::NAME_ROOM], path[plt::PATH_ROOM];
        uint32_t crc = 0;
        return entry.vs == 0 || entry.vs == helpers::FREE_ENTRY || entry.crc == 0 ||
               (!CFG_GetVsNextStartupFile(entry.vs, file, nullptr) && *file &&
                !CFG_MakeStartupFullPath(OwnLogicalSystem(), entry.vs, file, path, nullptr) &&
                !CFG_CalculateFileCRCCode(path, &crc, nullptr) && crc == entry.crc);
    });
}

// ---- Marks in memory --------------------------------------------------------------------

struct Marks {
    std::mutex mutex;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> dcn, degraded; // by domain
    uint32_t upTime = NO_MARK;
} &g_marks = *new Marks; // outlives every thread

template <class Value> auto Locked(Value value)
{
    std::lock_guard guard(g_marks.mutex);
    return value();
}

// ---- Databases of applications ----------------------------------------------------------

struct Copy {
    std::string path;
    uint64_t size, time;
};

std::vector<Copy> CopiesByAge()
{
    std::vector<Copy> copies;
    KEL_VFS_FIND find;
    const std::string folder = "data/app/";
    if (KEL_VFS_FindFirst((folder + "appconf_*").c_str(), &find))
        return copies;
    do {
        if (find.uiIsDir)
            continue;
        Copy &copy = copies.emplace_back(Copy{folder + find.szName, find.ullSize, 0});
        KEL_SystimeMsSince1970(&find.stGmt, &copy.time);
    } while (!KEL_VFS_FindNext(&find));
    KEL_VFS_FindClose(&find);
    std::ranges::stable_sort(copies, {}, &Copy::time);
    return copies;
}

} // namespace

// ---- Databases --------------------------------------------------------------------------

uint32_t PLT_StartupCrc(const char *szPath)
{
    uint32_t crc = 0;
    if (CFG_IsDatFile(szPath, nullptr) || CFG_IsDatStartupFileValid(szPath, nullptr)) {
        auto sum = [&](const char *data, size_t length) {
            crc = KEL_MakeCrc32bit(data, static_cast<uint32_t>(length), crc);
            return PLT_OK;
        };
        return plt::ReadZipText(szPath, TEXT_MEMBER, sum) ? 0 : crc;
    }
    bool isText = CFG_IsCfgFile(szPath, nullptr) || CFG_IsConfFile(szPath, nullptr) || CFG_IsZipFile(szPath, nullptr);
    return !isText || CFG_CalculateFileCRC(szPath, &crc, nullptr) ? 0 : crc;
}

bool PLT_DbFits(const char *szStartup, const char *szDb)
{
    return szStartup && HasNoted(szDb, PLT_StartupCrc(szStartup));
}

bool PLT_IsDbSavedAlone(const char *szDb)
{
    Description description;
    return szDb && !ReadDescription(szDb, description) && description.fileCrc == 0;
}

bool CFG_CanUsedbStartup(uint32_t, uint32_t, const char *szStartup, const char *szDb, uint32_t, uint32_t,
                         uint32_t uiTrans, CFG_LOCAL_DATA *)
{
    if (uiTrans && !HasFilesOfVs(szDb))
        return false;
    if (PLT_DbFits(szStartup, szDb))
        return true;
    // A translator has seen only the text of an archive.
    uint32_t crc = 0;
    return uiTrans && szStartup && CFG_IsZipFile(szStartup, nullptr) && !CMF_GetZipCfgFileCRC(szStartup, &crc) &&
           HasNoted(szDb, crc);
}

bool CFG_CanUseRelDbStarup(uint32_t, uint32_t, const char *szStartup, char *szRelDb, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return szRelDb && !CFG_GetRelDBFileFullPathName(szRelDb, pstLocal) && PLT_DbFits(szStartup, szRelDb);
}

bool CFG_CanUseDatDbStarup(uint32_t, uint32_t, const char *szDatDb, CFG_LOCAL_DATA *pstLocal)
{
    char folder[plt::PATH_ROOM];
    if (!szDatDb || CFG_IsNextStartupCfgMode(pstLocal) || CMF_GetDirPathFromFullPath(szDatDb, folder))
        return false;
    return PLT_DbFits((std::string(folder) + TEXT_MEMBER).c_str(), szDatDb);
}

uint32_t CFG_GetDBPrivInfoOfRelDB(const char *szPath, const char *szDbName, uint8_t *pucDesc)
{
    if (!szPath || !pucDesc)
        return PLT_ERR_NULL;
    constexpr uint32_t SCENE_UNZIP_FAILS = 116;
    if (szDbName && DEP_IsStubTestScene(SCENE_UNZIP_FAILS))
        return plt::RecordUnzipFailure(szPath, PLT_ERR_DAMAGED);
    Description description{};
    uint32_t ret;
    if (szDbName && strcmp(szDbName, DATABASE_MEMBER) && CMF_IsZipFile(szPath)) {
        std::string file;
        std::vector<uint8_t> bytes;
        ret = plt::ReadZipText(szPath, szDbName, [&](const char *data, size_t length) {
            file.append(data, length);
            return PLT_OK;
        });
        if (!ret)
            ret = database::ParseDescription({reinterpret_cast<const uint8_t *>(file.data()), file.size()}, bytes);
        if (!ret)
            memcpy(&description, bytes.data(), std::min(bytes.size(), sizeof description));
    } else {
        ret = ReadDescription(szPath, description);
    }
    if (!ret)
        memcpy(pucDesc, &description, sizeof description);
    return ret;
}

uint32_t CFG_GetDBDesFromDBFilePath(const char *szPath, void **ppvDesc, CFG_LOCAL_DATA *)
{
    if (!szPath || !ppvDesc)
        return PLT_ERR_NULL;
    *ppvDesc = nullptr;
    void *block = CMF_MallocInit(nullptr, Description::SIZE, __FILE__, __LINE__);
    if (!block)
        return PLT_ERR_MEMORY;
    uint32_t ret = CFG_GetDBPrivInfoOfRelDB(szPath, nullptr, static_cast<uint8_t *>(block));
    if (ret)
        QEB_Free_F(block, __FILE__, __LINE__);
    else
        *ppvDesc = block;
    return ret;
}

// ---- The chain --------------------------------------------------------------------------

uint32_t CFG_PreProcRestorePolicy(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIRST_ROW = 0, FIRST_TEXT_ROW = 4, REPLAY = 2;
    char name[plt::PATH_ROOM];
    // From the text rows on, a plain database would end with the default configuration.
    if (!CFG_GetNextStartupFile(OwnLogicalSystem(), uiVsId, name, pstLocal) && CFG_IsDbFile(name, pstLocal))
        return FIRST_ROW;
    auto *head = reinterpret_cast<const PLT_LOCAL_HEAD *>(pstLocal);
    bool replay = CFG_IsNextStartupCfgMode(pstLocal) || CFG_IsNextStartupMiniSystemMode(pstLocal) ||
                  (head && head->uiPdtRestorePolicy == REPLAY);
    return replay ? FIRST_TEXT_ROW : FIRST_ROW;
}

const char *CFG_GetRestoreTypeStrByPriority(uint32_t uiType)
{
    static constexpr const char *NAMES[] = {"RESTORE_FROM_INVALID", "RESTORE_FROM_CFG2DB",   "RESTORE_FROM_RELDB",
                                            "RESTORE_FROM_DB",      "RESTORE_FROM_DATDB",    "RESTORE_FROM_DATTEXT",
                                            "RESTORE_FROM_TEXT",    "RESTORE_FROM_DEVICEDB", "RESTORE_FROM_DEF_TEXT",
                                            "RESTORE_FROM_NULL"};
    return NAMES[uiType < std::size(NAMES) ? uiType : 0];
}

uint32_t CFG_SetStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiDcn)
{
    Locked([&] { return g_marks.dcn[{uiLsId, uiVsId}] = uiDcn; });
    return PLT_OK;
}

bool CFG_IsStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t, CFG_LOCAL_DATA *)
{
    return Locked([&] { return g_marks.dcn[{uiLsId, uiVsId}] != 0; });
}

uint32_t CFG_SetDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag)
{
    Locked([&] { return g_marks.degraded[{uiLsId, uiVsId}] = uiFlag; });
    return PLT_OK;
}

bool CFG_IsDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId)
{
    return Locked([&] { return g_marks.degraded[{uiLsId, uiVsId}] != 0; });
}

// ---- Databases of applications ----------------------------------------------------------

uint32_t CFG_DoAppdbAging(uint64_t ullBytes, CFG_LOCAL_DATA *)
{
    uint64_t freed = 0;
    for (const Copy &copy : CopiesByAge()) {
        if (freed >= ullBytes)
            break;
        if (!CMF_VFS_DeleteFile(copy.path.c_str()))
            freed += copy.size;
    }
    return freed >= ullBytes ? PLT_OK : PLT_ERR_DISK_FULL;
}

uint32_t CFG_DoAppdbAgingAll(CFG_LOCAL_DATA *)
{
    return CMF_DeleteFile("data/app/appconf_*");
}

// ---- For displays -----------------------------------------------------------------------

void CFG_SetSystemUpTime(uint32_t uiSeconds)
{
    Locked([&] { return g_marks.upTime = uiSeconds; });
}

uint32_t CFG_GetSavedRelativeTime(void)
{
    uint32_t seconds = Locked([] { return g_marks.upTime; });
    if (seconds == NO_MARK)
        QEB_GetUptimeSec(&seconds, nullptr);
    return seconds;
}

void CFG_ResetBoardInWarmRebootNotUseRelDB(uint32_t uiFinalType, CFG_LOCAL_DATA *)
{
    CMF_Debug("restored: %s", CFG_GetRestoreTypeStrByPriority(uiFinalType));
}

void CFG_DiagStartupFileInfo(uint32_t uiLsId, uint32_t uiVsId, const char *szNext, const char *szRelDb,
                             CFG_LOCAL_DATA *)
{
    auto text = [](const char *path) { return path && *path ? path : "-"; };
    CMF_Diag(0, 0, "startup of %u/%u: file %s, %d bytes, release database %s, %d bytes", uiLsId, uiVsId, text(szNext),
             KEL_VFS_FileLength(text(szNext)), text(szRelDb), KEL_VFS_FileLength(text(szRelDb)));
}
