// Which database, table and field a query of a database means, and the copies that some need.
#include "debug/query/query_page.h"
#include "debug/query/table_listing.h"
#include "file/save/save_bookkeeping.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

namespace
{

// The copy has one fixed name, so there can be only one at a time; CFG_CheckDbType sees to that.
constexpr char BASE_COPY_NAME[] = "base_config.dat";
constexpr char APP_MASTER_FILE[] = "appmdb";
constexpr uint32_t BASE_RESTORE_MODE = 7;
constexpr uint32_t ERR_NO_APP_MASTER = 0x00801324;

bool IsIndexTable(const char *szTblName)
{
    for (const char *szOwn : {"sysindexmng", "sysindexbook", "indexsection"})
        if (strcmp(szTblName, szOwn) == 0)
            return true;
    return false;
}

// Where the application runs, as far as that can be found out.
struct AppMaster {
    // Stays zeroed if the instance is not found, and the file name is then built with instance 0.
    CFG_LOC_INSTANCE_REC stLocation{};
    char szPath[CFG_PATH_LEN] = "";

    // Each step only reports its failure and the next goes on with the defaults. A wrong result
    // shows when the file is restored.
    AppMaster(const CFG_DBG_QUERY_DB_INFO &stQuery, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal)
    {
        uint32_t uiDepDbId = CFG_DB_NONE, uiLsId = 0, uiVsId = 0;
        Report(CFG_GetDepositoryDBID(&uiDepDbId, pstLocal), "GetDepositoryDBID");
        Report(DEP_SessionGetDomainIDBySessId(stQuery.usSessionId, &uiLsId, &uiVsId, pstLocal), "GetDomainID");
        Report(CFG_GetLocInstanceRecByLocId(uiRdbId, uiDepDbId, stQuery.uiLocId, uiLsId, &stLocation, pstLocal),
               "ByRecLocId");
        Report(CMF_GetMainAppdbFullPath(szPath), "AppdbFullPath");
    }
};

} // namespace

// ---- The database

// One copy of the base database at a time; that of a session that has gone makes way.
uint32_t CFG_CheckDbType(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (pstQuery->uiDbKind != CFG_DB_BASE_RDB)
        return CFG_OK;
    // Looks for a query of the base database by another session; one of the same session does not
    // stand in the way.
    for (CFG_DBG_QUERY_DB_INFO &stOther : ListOf<CFG_DBG_QUERY_DB_INFO>(pstLocal->stDebug.stQueryDbList)) {
        if (stOther.uiDbKind != CFG_DB_BASE_RDB || stOther.usSessionId == pstQuery->usSessionId)
            continue;
        CFG_SESSION_CB *pstSession = nullptr;
        // Only the answer that the session does not exist frees the copy. Success, and any other
        // error too, counts as busy.
        if (DEP_GetSession(stOther.usSessionId, &pstSession) != CFG_ERR_SESSION_IS_NOT_EXIST)
            return Fail(CFG_ERR_SYSTEM_BUSY, "BaseRdbQuery");
        CFG_DBG_DestoryQueryDbHandle(&stOther, pstLocal);
        // The loop must not go on from an element that has just been destroyed.
        break;
    }
    return CFG_OK;
}

// Turns the kind of database into an identifier. The kinds CFG_DB_BASE_RDB and CFG_DB_APP_MASTER
// restore a temporary copy first, which has to be dropped by the matching function below.
uint32_t CFG_GetQueryDbId(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    // Looked up for every kind, so a query whose session has gone fails even where the session is
    // not needed.
    if (uint32_t uiRet = DEP_GetSession(pstQuery->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    switch (pstQuery->uiDbKind) {
    case CFG_DB_MASTER:
        return Report(CFG_GetMasterDBID(puiDbId, pstLocal), "GetMasterDBIDs");
    case CFG_DB_CANDIDATE:
        *puiDbId = pstSession->uiCandidateConfigDataID;
        return CFG_OK;
    case CFG_CONFIG_DATA_RUNNING:
        *puiDbId = pstSession->uiRunningConfigDataID;
        return CFG_OK;
    case CFG_DB_DEPOSITORY:
        return Report(CFG_GetDepositoryDBID(puiDbId, pstLocal), "GetDepositoryDBID");
    case CFG_DB_CONFIG:
        return Report(CFG_GetCfgDBID(pstLocal->uiLrID, puiDbId, pstLocal), "GetCfgDBID");
    case CFG_DB_SPEC:
        return Report(CFG_GetSpecDBId(puiDbId, pstLocal), "GetSpecDBId");
    case CFG_DB_BASE_RDB:
        return Report(CFG_RestoreTempBaseRDB(puiDbId, pstLocal), "RestoreTempBaseRDB");
    case CFG_DB_DYN:
        *puiDbId = pstLocal->stRdm.uiDbId;
        return CFG_OK;
    case CFG_DB_TDB:
        return Report(CFG_GetTDBID(pstQuery->uiTdbIndex, puiDbId, pstLocal), "GetTDBID");
    case CFG_DB_APP_MASTER:
        return Report(CFG_RestoreAppMasterDB(pstQuery, puiDbId, pstLocal), "RestoreAppMasterDB");
    default:
        return Fail(CFG_ERR_PARA_INVALID, "pstDBQueryInfo");
    }
}

// For a candidate, stRef names two databases: the candidate in uiCdbId and the running one it
// belongs to in uiDbId. With candidate 7 and running 3 that is uiCdbId 7 and uiDbId 3; for any
// other kind uiCdbId is CFG_DB_NONE.
uint32_t CFG_DBG_SetQueryDbId(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    pstQuery->stRef.uiCdbId = CFG_DB_NONE;
    pstQuery->stRef.uiDbId = uiDbId;
    if (pstQuery->uiDbKind != CFG_DB_CANDIDATE)
        return CFG_OK;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(pstQuery->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    pstQuery->stRef.uiCdbId = uiDbId;
    pstQuery->stRef.uiDbId = pstSession->uiRunningConfigDataID;
    return CFG_OK;
}

uint32_t CFG_GetTDBID(uint32_t uiIndex, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NONE = 1;
    // Checked before the array is touched, as the index comes with the query.
    if (uiIndex >= CFG_SYNDIFF_CACHE_NUM) {
        *puiDbId = CFG_DB_NONE;
        return Fail(NONE, "ErrorIndex");
    }
    const MIM_DIFFDB_CACHE *pstCache = pstLocal->stQuery.apstSynDiffCache[uiIndex];
    // An empty place in the cache gives the same result as a bad index, but leaves *puiDbId
    // unchanged.
    if (!pstCache || pstCache->uiTdbId == CFG_DB_NONE)
        return NONE;
    *puiDbId = pstCache->uiTdbId;
    return CFG_OK;
}

// ---- Table, field and class

uint32_t CFG_DBG_IsTheFieldExistence(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DB_TBLINFO stTable{};
    Block<CMF_DB_FIELD> pstFields;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = ReadFields(pstQuery->stRef, pstQuery->usTblId, stTable, pstFields, uiNum, pstLocal))
        return uiRet;
    // A width of 0 stands for a field that is not in the table.
    return CFG_DBG_GetOneFieldRecordWidth(pstFields.get(), uiNum, pstQuery->szField) ? CFG_OK
                                                                                     : uint32_t{PLT_DB_NO_FIELD};
}

// The class tells which fields are secrets. Copies of a running database hold the same secrets; they
// may have tables besides, which no class describes.
uint32_t CFG_DBG_GetClassIdbyClassName(CFG_DBG_QUERY_DB_INFO *pstQuery, const char *szTblName, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiKind = pstQuery->uiDbKind;
    const bool bRunning = uiKind == CFG_DB_CANDIDATE || uiKind == CFG_CONFIG_DATA_RUNNING;
    const bool bCopy = uiKind == CFG_DB_BASE_RDB || uiKind == CFG_DB_TDB;
    // Cleared first, so that no class of an earlier table stays behind when the function returns
    // early.
    pstQuery->uiClassId = 0;
    // Other kinds of database, an empty name and the index tables get no class, and that is no
    // failure.
    if ((!bRunning && !bCopy) || !*szTblName || IsIndexTable(szTblName))
        return CFG_OK;
    const uint32_t uiRet = MIM_LIB_GetClassIdbyClassName(szTblName, &pstQuery->uiClassId, pstLocal);
    // A table without a class is an error in the running and candidate databases, but allowed in
    // the copies.
    return uiRet && bRunning ? Fail(uiRet, "GetClassId") : CFG_OK;
}

// Table numbers are looked up in the master database, whichever database is being queried. If it
// or the class cannot be found, the answer is false.
bool CFG_DBG_IsDevelopTable(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMasterDbId = CFG_DB_NONE, uiClassId = 0;
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal)) {
        Fail(uiRet, "GetMasterDBID");
        return false;
    }
    return MIM_LIB_GetDimCidByDBTblId(uiMasterDbId, usTblId, &uiClassId) == CFG_OK &&
           CMF_IsDevelopClass(uiClassId, pstLocal);
}

// ---- Temporary copies

uint32_t CFG_RestoreTempBaseRDB(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeBaseDBFullPath(szPath, sizeof(szPath), pstLocal))
        return Fail(uiRet, "MakeBaseDBFullPath");
    if (uint32_t uiRet = MIM_DRM_RestoreWholeDb(szPath, BASE_COPY_NAME, CFG_PATH_LEN, puiDbId, BASE_RESTORE_MODE))
        return Fail(uiRet, "TmpBaseRdb");
    CFG_DEBUG("Finish to restore the baserdb from file <%s>... \r\n", szPath);
    return CFG_OK;
}

uint32_t CFG_DropTempBaseRDB(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    // Closed before it is dropped. A failed close is only reported, the drop is tried all the
    // same, and its result is the one returned.
    Report(CMF_TPC_CloseDB(uiDbId), "CloseBaseDb");
    return Report(CMF_TPC_DropDB(BASE_COPY_NAME, 0), "DropDb");
}

uint32_t CFG_RestoreAppMasterDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(pstQuery->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    const AppMaster app(*pstQuery, pstSession->uiRunningConfigDataID, pstLocal);
    char szFile[CFG_PATH_LEN + 32], szName[CFG_DB_NAME_LEN];
    // For instance 0x1f the file is appmdb_1f and the copy qryappmdb1f. Nothing is put between
    // path and name, so the path has to end with its separator.
    snprintf(szFile, sizeof(szFile), "%s%s_%x", app.szPath, APP_MASTER_FILE, app.stLocation.uiOsInstance);
    snprintf(szName, sizeof(szName), "qry%s%x", APP_MASTER_FILE, app.stLocation.uiOsInstance);
    if (uint32_t uiRet = CMF_DBRestoreDB(szFile, szName)) {
        Fail(uiRet, "appmdb");
        // A missing file gets a code of its own, so that the caller can tell it from a failed
        // restore.
        return uiRet == PLT_DB_NO_APPLICATION_FILE ? ERR_NO_APP_MASTER : uiRet;
    }
    if (uint32_t uiRet = CMF_DBOpenDB("", szName, puiDbId)) {
        // The restored copy would otherwise stay behind, with no identifier through which it could
        // be dropped later.
        Report(CMF_DBDropDB(szName, 0), "DropAppMDB");
        return Fail(uiRet, "CmfOpenDb");
    }
    CFG_DEBUG("Finish to restore the app masterdb from file <%s>... \r\n", szFile);
    return CFG_OK;
}

uint32_t CFG_DropTempAppMasterDB(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    char szName[CFG_DB_NAME_LEN] = "";
    // The name has to be fetched while the database is still open, because the drop goes by name
    // and the identifier is given up by the close.
    if (uint32_t uiRet = DB_GetDBName(uiDbId, szName))
        return Fail(uiRet, "GetAppMDBNameERR");
    Report(CMF_DBCloseDB(uiDbId), "CloseAppMDBERR");
    return Report(CMF_DBDropDB(szName, 0), "DropAppMDB");
}
