#include "query/temporary_database.h"

#include "file/configuration_file.h"
#include "file/temporary_folder.h"
#include "frame/entry/operation_log.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include "query/buildrun.h"
#include "query/difference_sync.h"
#include "restore/database/description_upgrade.h"
#include <string>
#include <utility>

namespace
{

// The slots of the difference cache that hold the database forget it, and it is gone.
bool DropOutOfCache(uint32_t uiTdbId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    bool bFound = false;
    for (MIM_DIFFDB_CACHE *&pstCache : pstLocal->stQuery.apstSynDiffCache) {
        if (!pstCache || pstCache->uiTdbId != uiTdbId)
            continue;
        if (!bFound) {
            const CMF_DB_REF stRef = {CFG_DB_NONE, uiTdbId, 1};
            Report(CMF_DBInfo_DropDB(&stRef, PLT_DROP_WITH_FILES), "DropCached");
        }
        bFound = true;
        pstCache->iUseCount = 0;
        CMF_DiffDBCache_Init(&pstCache);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Drop tdb dbid %d, dbName %s.", uiTdbId, szName);
    }
    return bFound;
}

// What a query's context holds.
struct Holding {
    uint32_t uiTdbId;
    uint16_t usSessionId;
    bool bSynchronises; // the session's mark, with the two compared databases, is this query's too
};

void Release(Holding &stHolding, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiTdbId = std::exchange(stHolding.uiTdbId, CFG_DB_NONE);
    if (uiTdbId == CFG_DB_NONE)
        return;
    CFG_DEBUG("TropTdb dbid %d", uiTdbId);
    if (IsInWorkersHands(uiTdbId, pstLocal)) { // all three go when it has finished
        if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stHolding.usSessionId))
            pstSession->uiSyncResDB = pstSession->uiSyncTgtDB = CFG_DB_NONE;
        return;
    }
    if (stHolding.bSynchronises)
        DEP_SessionClearIncrSyncTrans(stHolding.usSessionId);
    CFG_SynCfgDiff_CacheDropTDB(uiTdbId, pstLocal);
}

void FreeHolding(void *pvHolding, CFG_LOCAL_DATA *pstLocal)
{
    const Block<Holding> holding(static_cast<Holding *>(pvHolding));
    Release(*holding, pstLocal);
}

Holding *HoldingOf(const CFG_WAIT_MSG_BUF &stQuery)
{
    return DataOf<Holding>(&stQuery, FreeHolding);
}

// Makes room for the session's next database. One that a worker still writes keeps its name, and
// the next one gets another.
void FreeName(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DropTempDB(uiLrID, uiVrID, usSessionId, CFG_TRANS_NONE, pstLocal);
    const size_t ulLen = strlen(szName);
    uint32_t uiTdbId = CFG_DB_NONE;
    for (uint8_t ucOther = 1; CMF_TPC_GetDBId(szName, &uiTdbId) == CFG_OK; ++ucOther) {
        if (IsInWorkersHands(uiTdbId, pstLocal)) {
            snprintf_truncated_s(szName + ulLen, CFG_TDB_NAME_LEN - ulLen, "_%u", ucOther);
            continue;
        }
        if (!DropOutOfCache(uiTdbId, szName, pstLocal)) {
            CMF_TPC_CloseDB(uiTdbId);
            CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES);
            CMF_Diag(pstLocal->ThisCid, CFG_OK, "no exist in cache, Drop Tdbid %d, name %s.", uiTdbId, szName);
        }
        return;
    }
}

uint32_t RestoreArchive(const char *szPath, const char *szName, uint32_t uiVrID, uint32_t *puiTdbId,
                        CFG_LOCAL_DATA *pstLocal)
{
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirErr");
    if (uint32_t uiRet = KEL_Unzip(InnerStartupFile(szPath).Path(), folder.Dir(), 0))
        return Fail(uiRet, "UnzipErr");
    return CFG_RetoreValidDB(folder.Path(CFG_FILE_DATABASE).c_str(), szName, uiVrID, puiTdbId, pstLocal);
}

} // namespace

uint32_t TdbOfQuery(const CFG_WAIT_MSG_BUF &stQuery)
{
    const Holding *pstHolding = HoldingOf(stQuery);
    return pstHolding ? pstHolding->uiTdbId : CFG_DB_NONE;
}

bool IsTdbOfSession(uint32_t uiDbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return false;
    if (const CFG_SPECIFIC_SYNC &stSync = pstLocal->stHa.stSpecificSync; stSync.uiTdbId == uiDbId)
        return stSync.usTarget == usSessionId;
    char szName[CFG_DB_NAME_LEN] = "", szOwn[CFG_TDB_NAME_LEN] = "";
    if (CMF_TPC_GetDBName(uiDbId, szName) || CFG_MakeNameForTDB(0, 0, usSessionId, CFG_TRANS_NONE, pstLocal, szOwn))
        return false;
    return (std::string(szName) + "_").starts_with(std::string(szOwn) + "_"); // a second one has a number behind
}

uint32_t GiveTdbToQuery(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstQuery = nullptr;
    Block<Holding> holding(NewBlock<Holding>(pstLocal));
    uint32_t uiRet = holding ? CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId) : CFG_ERR_MALLOC_FAILED;
    if (uiRet == CFG_OK)
        uiRet = CFG_GetMsgContext(usQueueId, usSessionId, uiTransNo, pstLocal, &pstQuery);
    if (uiRet == CFG_OK && pstQuery->pUserData) // another request with the same numbers
        uiRet = CFG_ERR_COMPMSG_INVALID;
    if (uiRet) {
        CFG_SynCfgDiff_CacheDropTDB(uiTdbId, pstLocal);
        return Fail(uiRet, "GetMsgContext");
    }
    *holding = {uiTdbId, usSessionId, BuildrunTypeOf(pstQuery->pMsg) == CFG_BUILDRUN_INCR_SYNC};
    pstQuery->pUserData = holding.release();
    pstQuery->pfnDestroy = FreeHolding;
    return CFG_OK;
}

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
    FreeName(uiLrID, uiVrID, *pusSessionId, szName, pstLocal);
    constexpr CMF_DB_DEF SIZES = {{0x100000, 0x100000, 0x200000, 0, 256, 0}};
    if (uint32_t uiRet = CMF_TPC_CreateDB(szName, nullptr, &SIZES, pstLocal))
        return Fail(uiRet, "CREATE_DB");
    uint32_t uiRet = CMF_TPC_OpenDB(nullptr, szName, puiTdbId);
    if (uiRet) {
        CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES);
        return Fail(uiRet, "OPEN_DB");
    }
    return GiveTdbToQuery(*pusSessionId, MsgTransNo(pstReq), *puiTdbId, pstLocal);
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
    FreeName(uiLrID, uiVrID, usSessionId, szName, pstLocal);
    uiRet = CMF_IsZipFile(szPath) ? RestoreArchive(szPath, szName, uiVrID, puiTdbId, pstLocal)
                                  : CFG_RetoreValidDB(szPath, szName, uiVrID, puiTdbId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "CFG_RetoreTempDBFromFile");
    if ((uiRet = CFG_AdjustRDBDes(szName, pstLocal))) {
        CMF_TPC_CloseDB(*puiTdbId);
        CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES);
        *puiTdbId = CFG_DB_NONE;
        return Fail(uiRet, "AdjustRDBDes");
    }
    return GiveTdbToQuery(usSessionId, uiTransNo, *puiTdbId, pstLocal);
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
        CMF_TPC_DropDB(szTdbName, PLT_DROP_WITH_FILES);
        return Fail(uiRet, "CFG_OPEN_DB");
    }
    return CFG_OK;
}

uint32_t CFG_DropTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "DropTempDB");
    if (uint32_t uiRet = CFG_CheckValidQueue(usQueueId, pstLocal))
        return uiRet;
    bool bAny = false;
    for (const CFG_WAIT_MSG_BUF &stQuery : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (Holding *pstHolding = HoldingOf(stQuery); pstHolding && pstHolding->usSessionId == usSessionId) {
            Release(*pstHolding, pstLocal);
            bAny = true;
        }
    if (char szName[CFG_TDB_NAME_LEN];
        !bAny && CMF_LOG_ON(8) && !CFG_MakeNameForTDB(uiLrID, uiVrID, usSessionId, CFG_TRANS_NONE, pstLocal, szName))
        CFG_DEBUG("TropTdb dbnot found %s", szName);
    return CFG_OK;
}
