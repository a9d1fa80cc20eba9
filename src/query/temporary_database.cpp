#include "query/temporary_database.h"

#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/local_data.h"
#include "frame/operation_log.h"
#include "frame/response.h"
#include "query/difference_sync.h"
#include "restore/description_upgrade.h"

namespace
{

constexpr char DATABASE_MEMBER[] = "config.dat"; // of a data file, which is an archive
constexpr uint32_t DROP_MODE = 1;

// The slots of the difference cache that hold the database forget it, and it is gone.
bool DropOutOfCache(uint32_t uiTdbId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    bool bFound = false;
    for (MIM_DIFFDB_CACHE *&pstCache : pstLocal->stQuery.apstSynDiffCache) {
        if (!pstCache || pstCache->uiTdbId != uiTdbId)
            continue;
        if (!bFound) {
            const CMF_DB_REF stRef = {CFG_DB_NONE, uiTdbId, 1};
            if (uint32_t uiRet = CMF_DBInfo_DropDB(&stRef, DROP_MODE))
                Fail(uiRet, "DropCached");
        }
        bFound = true;
        pstCache->iUseCount = 0;
        CMF_DiffDBCache_Init(&pstCache);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Drop tdb dbid %d, dbName %s.", uiTdbId, szName);
    }
    return bFound;
}

// The session's last query may have left one.
void DropOld(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTdbId = CFG_DB_NONE;
    if (CMF_TPC_GetDBId(szName, &uiTdbId) || DropOutOfCache(uiTdbId, szName, pstLocal))
        return;
    CMF_TPC_CloseDB(uiTdbId);
    CMF_TPC_DropDB(szName, DROP_MODE);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "no exist in cache, Drop Tdbid %d, name %s.", uiTdbId, szName);
}

uint32_t RestoreArchive(const char *szPath, const char *szName, uint32_t uiVrID, uint32_t *puiTdbId,
                        CFG_LOCAL_DATA *pstLocal)
{
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirErr");
    if (uint32_t uiRet = KEL_Unzip(szPath, folder.Dir(), 0))
        return Fail(uiRet, "UnzipErr");
    return CFG_RetoreValidDB(folder.Path(DATABASE_MEMBER).c_str(), szName, uiVrID, puiTdbId, pstLocal);
}

} // namespace

uint32_t CFG_MakeNameForTDB(uint32_t, uint32_t, uint16_t usSessionId, uint32_t, CFG_LOCAL_DATA *pstLocal, char *szName)
{
    if (!pstLocal || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeNameForTDB");
    snprintf_truncated_s(szName, CFG_TDB_NAME_LEN, "%s_%x", "TDATA", usSessionId);
    return CFG_OK;
}

uint32_t CFG_CreateTdb(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, char *szName, uint16_t *pusSessionId,
                       uint32_t *puiTdbId)
{
    if (!pstReq || !pstLocal || !szName || !pusSessionId || !puiTdbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateTdb");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, pusSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (uint32_t uiRet = CFG_MakeNameForTDB(uiLrID, uiVrID, *pusSessionId, MsgTransNo(pstReq), pstLocal, szName))
        return Fail(uiRet, "MakeName");
    DropOld(szName, pstLocal);
    constexpr CMF_DB_DEF SIZES = {{0x100000, 0x100000, 0x200000, 0, 256, 0}};
    if (uint32_t uiRet = CMF_TPC_CreateDB(szName, nullptr, &SIZES, pstLocal))
        return Fail(uiRet, "CREATE_DB");
    uint32_t uiRet = CMF_TPC_OpenDB(nullptr, szName, puiTdbId);
    if (uiRet) {
        CMF_TPC_DropDB(szName, DROP_MODE);
        return Fail(uiRet, "OPEN_DB");
    }
    return CFG_OK;
}

uint32_t CFG_RestoreTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                           const char *szFile, CFG_LOCAL_DATA *pstLocal, uint32_t *puiTdbId)
{
    if (!szFile || !pstLocal || !puiTdbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreTempDB");
    char szPath[256] = "", szName[CFG_TDB_NAME_LEN] = "";
    uint32_t uiRet =
        *szFile == '/' ? CopyText(szPath, szFile) : CFG_MakeStartupFullPath(uiLrID, uiVrID, szFile, szPath, pstLocal);
    if (uiRet)
        return Fail(uiRet, "MakePath");
    CFG_MakeNameForTDB(uiLrID, uiVrID, usSessionId, uiTransNo, pstLocal, szName);
    DropOld(szName, pstLocal);
    uiRet = CMF_IsZipFile(szPath) ? RestoreArchive(szPath, szName, uiVrID, puiTdbId, pstLocal)
                                  : CFG_RetoreValidDB(szPath, szName, uiVrID, puiTdbId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "CFG_RetoreTempDBFromFile");
    if ((uiRet = CFG_AdjustRDBDes(szName, pstLocal))) {
        CMF_TPC_CloseDB(*puiTdbId);
        CMF_TPC_DropDB(szName, DROP_MODE);
        *puiTdbId = CFG_DB_NONE;
        return Fail(uiRet, "AdjustRDBDes");
    }
    return CFG_OK;
}

uint32_t CFG_RetoreValidDB(const char *szPath, const char *szTdbName, uint32_t uiVrID, uint32_t *puiTdbId,
                           CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !szTdbName || !puiTdbId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RetoreValidDB");
    // The check looks into an archive by itself, as the restore does.
    if (uint32_t uiRet = CMF_VerifyMimVersion(szTdbName, szPath, nullptr, pstLocal->ThisCid))
        return Fail(uiRet, "CFG_RetoreValidDB");
    return CFG_RetoreTempDBFromFile(szPath, szTdbName, uiVrID, puiTdbId, pstLocal);
}

uint32_t CFG_RetoreTempDBFromFile(const char *szPath, const char *szTdbName, uint32_t uiVrID, uint32_t *puiTdbId,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_TPC_Restore(szPath, szTdbName, nullptr, 1, &uiVrID, 0, 0)) {
        CFG_UserLog_RestoreDbFailed(szPath, uiRet, pstLocal);
        return Fail(uiRet, "CFG_RESTORE");
    }
    if (uint32_t uiRet = CMF_TPC_OpenDB(nullptr, szTdbName, puiTdbId)) {
        CMF_TPC_DropDB(szTdbName, DROP_MODE);
        return Fail(uiRet, "CFG_OPEN_DB");
    }
    return CFG_OK;
}

uint32_t CFG_DropTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                        CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_TDB_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_MakeNameForTDB(uiLrID, uiVrID, usSessionId, uiTransNo, pstLocal, szName))
        return uiRet;
    uint32_t uiTdbId = CFG_DB_NONE;
    uint32_t uiRet = CMF_TPC_GetDBId(szName, &uiTdbId);
    if (uiRet == PLT_DB_NO_NAME) {
        CFG_DEBUG("TropTdb dbnot found %s", szName);
        return CFG_OK;
    }
    if (uiRet)
        return Fail(uiRet, "DropTempDB");
    CFG_DEBUG("TropTdb dbid %d", uiTdbId);
    return CFG_SynCfgDiff_CacheDropTDB(uiTdbId, pstLocal);
}
