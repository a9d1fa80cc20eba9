/*
 * Makes a database file the running database of a domain and fits it to the board it now runs on.
 * CFG_RestoreVRDBInModeBin goes down through CFG_RestoreVRDBFromDBFile to CFG_RestroeVRDBFromFile,
 * which restores the file, opens it and has MakeUsable prepare it; on the way back
 * TakeSpecification brings in today's limits. A step that fails once the database has been
 * restored drops it again, so that the next source does not meet a half-made one.
 * CFG_CfgFileCrcMatch stands apart: it judges a startup file and loads nothing.
 */
#include "restore/source/database_file.h"

#include "frame/entry/operation_log.h"
#include "frame/failure.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "restore/database/adaptation_file.h"
#include "restore/database/database_load.h"
#include "restore/database/description_upgrade.h"
#include "restore/source/chain.h"

namespace
{

// The database keeps the limits of the specification that it was made with: brings today's in.
uint32_t TakeSpecification(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSame = 0;
    if (uint32_t uiRet = CFG_VerifySpecDB(uiRdbId, &uiSame, pstLocal))
        return Fail(uiRet, "VerifySpec");
    CFG_DEBUG("[VerifySpecDB][InModeBin] Verify result=%u, SpecdbFileName=%s.", uiSame,
              pstLocal->stRestore.szSpecDbFile);
    Note("bSpecSame", uiSame);
    // With equal specifications there is nothing to merge, and the code saved in the database
    // still holds.
    if (uiSame)
        return CFG_OK;
    if (uint32_t uiRet = MIM_LCS_MergeSpecDB2RDB(uiRdbId, uiLrID, uiVrID, 0, pstLocal))
        return Fail(uiRet, "MergeSpecDB");
    uint32_t uiRet = CMF_UpdateAllLocCfgVeriCodeRec(uiLrID, uiVrID, pstLocal);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "[LocCfgVer]refresh locVer for paf change.");
    if (uiRet)
        return Fail(uiRet, "UpdateAllLoc");
    // Comes last: a merge or refresh that fails returns before it, so the new specification's code
    // is not recorded for limits that were not brought in.
    if ((uiRet = CFG_SaveSpecDBCrc(uiRdbId, pstLocal)))
        return Fail(uiRet, "SaveSpec");
    return CFG_OK;
}

// A saved database may come from another board or version, and has neither indexes nor temporary tables.
uint32_t MakeUsable(const char *szName, const char *szDir, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiDbId,
                    CFG_LOCAL_DATA *pstLocal)
{
    // The byte order goes first, because the steps below already work with the contents of the
    // database.
    if (uint32_t uiRet = MIM_ByteOrder_ReverseRdbData(szName, szDir, uiDbId, pstLocal))
        return Fail(uiRet, "ByteOrder");
    if (uint32_t uiRet = CFG_AdjustRDBDes(szName, pstLocal))
        return Fail(uiRet, "AdjustRDBDes");
    if (uint32_t uiRet = MIM_LIB_IdxRestoreFromDB(uiDbId, pstLocal))
        return Fail(uiRet, "IdxRestoreFromDB");
    if (uint32_t uiRet = CMF_CreateDBTmpTableAll(uiDbId, uiLrID, uiVrID, 0))
        return Fail(uiRet, "CreateDB");
    return CFG_OK;
}

void TellTime(const char *szWhen)
{
    // Split for the log: 12345 ms is told as sec 12, msec 345.
    const uint64_t ullNow = PLT_NowMs();
    CFG_DEBUG("\r\n CMF_CfgFileCrcMatch %s sec: %d, msec: %d \r\n", szWhen, static_cast<int>(ullNow / 1000),
              static_cast<int>(ullNow % 1000));
}

} // namespace

uint32_t CFG_RestoreVRDBInModeBin(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t uiMasterDbId,
                                  const char *szRdbName, uint16_t usStartupType, CFG_LOCAL_DATA *pstLocal)
{
    MIM_UpdateStartupPerfNode(0, 6, 0);
    if (uint32_t uiRet =
            CFG_RestoreVRDBFromDBFile(uiLrID, uiVrID, szPath, uiMasterDbId, szRdbName, usStartupType, pstLocal))
        return Fail(uiRet, "RestoreVRDB");
    uint32_t uiRdbId = CFG_DB_NONE;
    // CFG_RestoreVRDBFromDBFile keeps the id to itself, so it is looked up again by domain.
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal)) {
        // Without an id there is nothing to close; the database can be dropped by its name alone.
        CMF_TPC_DropDB(szRdbName, 1);
        return Fail(uiRet, "GetRDBID");
    }
    if (uint32_t uiRet = TakeSpecification(uiLrID, uiVrID, uiRdbId, pstLocal)) {
        CloseAndDrop(uiRdbId, szRdbName);
        return uiRet;
    }
    MIM_UpdateStartupPerfNode(0, 7, 0);
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromDBFile(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t,
                                   const char *szRdbName, uint16_t usStartupType, CFG_LOCAL_DATA *pstLocal)
{
    PerfSpan span(pstLocal, CFG_PERF_RESTORE_RDB);
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet =
            CFG_RestroeVRDBFromFile(uiLrID, uiVrID, usStartupType, szPath, szRdbName, "", &uiRdbId, pstLocal))
        return Fail(uiRet, "RestroeVRDB");
    // Reached after a good load only: what the cache holds may still come from the database that
    // was there before.
    MIM_ResetMasterCache(pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestroeVRDBFromFile(uint32_t uiLrID, uint32_t uiVrID, uint16_t usStartupType, const char *szPath,
                                 const char *szDbName, const char *szDir, uint32_t *puiRdbId, CFG_LOCAL_DATA *pstLocal)
{
    // szDir may be empty, as CFG_RestoreVRDBFromDBFile passes it, but not null. *puiRdbId is
    // written on success only; after a failure the caller's value stands.
    if (!szPath || !szDbName || !szDir || !puiRdbId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestroeVRDB");
    CFG_DEBUG("pucStartupPath = %s,pucDBName = %s, pucDir = %s\r\n", szPath, szDbName, szDir);
    uint32_t uiMasterDbId = CFG_DB_NONE, uiOpenFailed = 0;
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        return Fail(uiRet, "GetMasterDBID");
    // Refused before anything is restored, so there is nothing to drop. A caller with a database
    // taken out of a text or .dat startup file has to clear the flag first, as Load in
    // database_source.cpp does.
    if (usStartupType & CFG_STARTUP_TYPE_CFG)
        return Fail(CFG_ERR_FILE_INVALIDATA, "STARTUP_MODE");
    if (uint32_t uiRet =
            CMF_TPC_RestoreWithMimCheck(szPath, szDbName, szDir, 1, nullptr, 0, pstLocal->ThisCid, &uiOpenFailed)) {
        // A file that could not be opened is told to the user and in the domain's recover result;
        // other failures go back as a code alone.
        if (uiOpenFailed) {
            CFG_SetVsRecoverRst(uiLrID, uiVrID, CFG_RECOVER_OPEN_FAILED, pstLocal);
            CFG_UserLog_RestoreDbFailed(szPath, uiRet, pstLocal);
        }
        return Fail(uiRet, "TPC_Restore");
    }
    uint32_t uiDbId = CFG_DB_NONE;
    // From here on the restored database exists and each failure has to remove it: by name while
    // it is not open, closed first once it is.
    if (uint32_t uiRet = CMF_TPC_OpenDB(szDir, szDbName, &uiDbId)) {
        DEP_ClearUninstall();
        CMF_TPC_DropDB(szDbName, 1);
        return Fail(uiRet, "OPEN_DB");
    }
    CFG_DEBUG("Finish to restore the running database from file <%s> for lr%d-vr%d... \r\n", szPath, uiLrID, uiVrID);
    if (uint32_t uiRet = MakeUsable(szDbName, szDir, uiLrID, uiVrID, uiDbId, pstLocal)) {
        DEP_ClearUninstall();
        CloseAndDrop(uiDbId, szDbName);
        return uiRet;
    }
    CFG_DEBUG("Finish to create the temp table to running database for lr%d-vr%d... \r\n", uiLrID, uiVrID);
    CMF_IndexCorrect(uiDbId, pstLocal);
    *puiRdbId = uiDbId;
    return CFG_OK;
}

// True when the file's own code fits and, but for a small system's build-run, that of the inner
// file too. What cannot be judged counts as no match.
bool CFG_CfgFileCrcMatch(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t OWN_INNER_FILE = 1;
    auto Unknown = [](uint32_t uiRet, const char *szFile) {
        CFG_DEBUG("CMF_CfgFileCrcMatch Failed, RetCode:0x%x, FilePath: %s\r\n", uiRet, szFile);
        return false;
    };
    TellTime("begin");
    uint32_t uiMatch = 0, uiNoCode = 0;
    uint32_t uiRet = CFG_IsZipFile(szPath, pstLocal) ? CMF_JudgeZipCRCMatch(szPath, &uiMatch)
                                                     : CMF_JudgeCfgFileCRCMatch(0, szPath, &uiMatch, &uiNoCode);
    // A file that carries no code is no match either, although the call itself succeeded; the log
    // then shows RetCode 0x0.
    if (uiRet || uiNoCode == 1)
        return Unknown(uiRet, szPath);
    // The inner file is taken from the same area as szPath, main or backup, so that copies of
    // different areas are not mixed.
    if (uiMatch && pstLocal->CurrStartupPolicy != CFG_STARTUP_SMALLSYS_BUILDRUN) {
        char szInner[256];
        auto *pfnPath = CFG_IsVsBakHomeFullPath(uiLrID, uiVrID, szPath, pstLocal) ? CFG_GetBakInnerCfgFileNamePath
                                                                                  : CFG_GetInnerCfgFileNamePath;
        if ((uiRet = pfnPath(uiLrID, uiVrID, szInner, pstLocal)))
            return Unknown(uiRet, szPath);
        // Overwrites uiMatch, which was true up to here: the inner file now decides the result.
        if ((uiRet = CMF_JudgeCfgFileCRCMatch(OWN_INNER_FILE, szInner, &uiMatch, &uiNoCode)))
            return Unknown(uiRet, szInner);
    }
    TellTime("end");
    return uiMatch != 0;
}

bool CFG_IsValidDbgDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szPath, pstLocal) && !CMF_IsZipFile(szPath);
}
