/*
 * Makes the running database at start from the best source there is. CFG_RestoreVRDB leads through
 * the phases: preparation, Begin, which builds the context and chooses the startup file, Exec,
 * which tries the sources, and End, which applies the policies, merges later commits and frees the
 * context. Exec tries an upgrade's database and the store of what ran before it walks the table of
 * sources from a first row on until one succeeds. The context carries paths, the chosen type and a
 * pointer to the recovery record, whose ucResult decides in End whether commits may be merged.
 */
#include "restore/source/chain.h"

#include <algorithm>
#include <iterator>

#include "checkpoint/configuration_point.h"
#include "debug/log_id.h"
#include "file/local_backup/local_backup_file.h"
#include "file/startup/choice.h"
#include "file/startup/own_start.h"
#include "file/startup/point_base.h"
#include "file/startup/restore_startup.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_mode.h"
#include "frame/entry/construct.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/state/product_hook.h"
#include "platform/model/point.h"
#include "platform/system/board_service.h"
#include "restore/database/device_database.h"
#include "restore/dcn.h"
#include "restore/early_policy.h"
#include "restore/source/database_source.h"
#include "restore/source/text_source.h"
#include "restore/start_log.h"
#include "restore/translation/translation_restore.h"
#include "vs/waiting_files.h"

// The order of the rows is the order of the attempts, and a priority is a row's index, not its
// type. Moving a row changes what a start falls back to; CFG_PreProcRestorePolicy also gives its
// first row as such an index.
const CFG_RESTORE_EXEC_ENTRY g_astMasterCfgRestoreVrDBExecTbl[9] = {
    {CFG_RESTORE_FROM_RELDB, CFG_RESTORE_FROM_RELDB, CFG_RestoreVRDBFromRelDB},
    {CFG_RESTORE_FROM_DB, CFG_RESTORE_FROM_DB, CFG_RestoreVRDBFromDB},
    {CFG_RESTORE_FROM_DATDB, CFG_RESTORE_FROM_DATDB, CFG_RestoreVRDBFromDatDB},
    {CFG_RESTORE_FROM_CFG2DB, CFG_RESTORE_FROM_CFG2DB, CFG_RestoreVRDBFromCFG2DB},
    {CFG_RESTORE_FROM_DATTEXT, CFG_RESTORE_FROM_DATTEXT, CFG_RestoreVRDBFromDatText},
    {CFG_RESTORE_FROM_TEXT, CFG_RESTORE_FROM_TEXT, CFG_RestoreVRDBFromText},
    {CFG_RESTORE_FROM_DEVICEDB, CFG_RESTORE_FROM_DEVICEDB, CFG_RestoreVRDBFromDeviceDat},
    {CFG_RESTORE_FROM_DEF_TEXT, CFG_RESTORE_FROM_DEF_TEXT, CFG_RestoreVRDBFromDefText},
    {CFG_RESTORE_FROM_NULL, CFG_RESTORE_FROM_NULL, CFG_RestoreVRDBFromNull},
};

// One entry more than the table of sources: the invalid type has a text but nothing that could be
// run.
const CFG_VALUE_TEXT g_astCfgRestoreTypeDescrMap[10] = {
    {CFG_RESTORE_FROM_INVALID, "RESTORE_FROM_INVALID"},   {CFG_RESTORE_FROM_CFG2DB, "RESTORE_FROM_CFG2DB"},
    {CFG_RESTORE_FROM_RELDB, "RESTORE_FROM_RELDB"},       {CFG_RESTORE_FROM_DB, "RESTORE_FROM_DB"},
    {CFG_RESTORE_FROM_DATDB, "RESTORE_FROM_DATDB"},       {CFG_RESTORE_FROM_DATTEXT, "RESTORE_FROM_DATTEXT"},
    {CFG_RESTORE_FROM_TEXT, "RESTORE_FROM_TEXT"},         {CFG_RESTORE_FROM_DEVICEDB, "RESTORE_FROM_DEVICEDB"},
    {CFG_RESTORE_FROM_DEF_TEXT, "RESTORE_FROM_DEF_TEXT"}, {CFG_RESTORE_FROM_NULL, "RESTORE_FROM_NULL"},
};

const CFG_VALUE_TEXT g_astCfgRestoreResultDescrMap[9] = {
    {CFG_RECOVER_OK, "RECOVER_RESULT_OK"},
    {CFG_RECOVER_WARNING, "RECOVER_RESULT_WARNING"},
    {CFG_RECOVER_OPEN_FAILED, "RECOVER_RESULT_OPENNING_FAILED"},
    {CFG_RECOVER_FILE_NOT_EXIST, "RECOVER_RESULT_FILE_NOT_EXIST"},
    {CFG_RECOVER_VERIFY_FAILED, "RECOVER_RESULT_VERIFYING_FAILED"},
    {CFG_RECOVER_UNKNOWN, "ECOVER_RESULT_UNKNOWN"}, // displays show it so
    {CFG_RECOVER_DAT_DB, "RECOVER_RESULT_DAT_DB"},
    {CFG_RECOVER_CLI_UNAVAIL, "CFG_RECOVER_RESULT_CLI_UNAVAIL"},
    {CFG_RECOVER_NONE, "RECOVER_RESULT_BUTT"},
};

// Indexed directly with CurrStartupPolicy, so the order must follow the values of the policies,
// and a value above 5 would read past the end.
const char *const g_apszCfgStartupPolicyName[6] = {"Normal_DB",       "Normal_BuildRun",   "Inner_BuildRun",
                                                   "SmallSys_Normal", "SmallSys_BuildRun", "Invalid"};

namespace
{

constexpr uint32_t LOG_BACKUP_START = 0x08151043;
constexpr uint32_t REBOOT_ROLLBACK = 0x06010017;

// ---- Begin ---------------------------------------------------------------------------------

void ChooseStartupFile(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Both functions take the same arguments and fill the same context, so everything after the
    // choice is common to them.
    const bool bProduct = ProductChoosesStartup(pstLocal->stPolicy);
    if (bProduct)
        CFG_DEBUG("get the next startfile from pdt\r\n");
    auto *pfnChoose = bProduct ? CFG_GetVRStartupNamePathFromPdt : CFG_GetVRStartupNamePath;
    uint32_t uiRet = pfnChoose(stCtx.uiLrID, stCtx.uiVrID, &stCtx, pstLocal);
    // Copied before uiRet is looked at: the recovery record gets the name in the context even if
    // the choice has failed.
    CopyText(stCtx.pstRecover->szFile, stCtx.szStartupFile);
    uint32_t uiDeviceFile = 0;
    CFG_CheckInnerFileExist(&uiDeviceFile,
                            CFG_IsVsBakHomeFullPath(stCtx.uiLrID, stCtx.uiVrID, stCtx.szNextPath, pstLocal), pstLocal);
    pstLocal->stRestore.ucDeviceFile = uiDeviceFile != 0;
    // A failed choice does not stop the start. It goes on without a startup type, and the recovery
    // record tells an invalid name (open failed) from all other reasons (file does not exist).
    if (uiRet) {
        Fail(uiRet, "GetVRStartupName");
        stCtx.usStartupType = CFG_STARTUP_TYPE_NULL;
        stCtx.pstRecover->ucResult =
            uiRet == CFG_ERR_FILENAME_INVALID ? CFG_RECOVER_OPEN_FAILED : CFG_RECOVER_FILE_NOT_EXIST;
    }
    // Noted already here for a text; BringUpToDate replaces it if a database turns out to be the
    // source.
    if (IsTextStartup(stCtx))
        stCtx.pstRecover->ucType = CFG_RECOVER_STATE_FILE;
}

// Finds the domain's block and the databases that the sources need.
uint32_t FillContext(CFG_RESTORE_CTX &stCtx, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    stCtx.uiLrID = uiLrID;
    stCtx.uiVrID = uiVrID;
    stCtx.pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    stCtx.pstRecover = CFG_GetVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    // Checked once for the whole restore: the later phases use pstRecover without asking again.
    if (!stCtx.pstVrCb || !stCtx.pstRecover)
        return CFG_ERR_LRVR_NOT_EXSIT;
    if (uint32_t uiRet = CFG_GetMasterDBID(&stCtx.uiMasterDbId, pstLocal))
        return uiRet;
    return CFG_MakeNameForRDB(uiLrID, uiVrID, stCtx.szRdbName);
}

// ---- Execution -----------------------------------------------------------------------------

void TellExecution(const CFG_RESTORE_CTX &stCtx, uint32_t uiType, uint32_t uiRet, const CFG_LOCAL_DATA *pstLocal)
{
    LogStep(uiRet,
            "[Restore execute, priority=%u,rslt=0x%08x,LSid=%u,VSid=%u,Vssta=%u,Stratuptype=%u,Fintype=%u,RDB name=%s,"
            "Nxt startup path=%s,Next bak startup path=%s,Rel-db startup path=%s,Dat-db startup path=%s,Dat-text "
            "startup path=%s,Config restore result=%u,CFG Startup Policy=%u]",
            uiType, uiRet, stCtx.uiLrID, stCtx.uiVrID, stCtx.usVrState, stCtx.usStartupType, stCtx.uiFinalType,
            stCtx.szRdbName, stCtx.szNextPath, stCtx.szNextBakPath, stCtx.szRelDbPath, stCtx.szDatDbPath,
            stCtx.szDatTextPath, stCtx.pstRecover->ucResult, pstLocal->CurrStartupPolicy);
}

void TellRestored(CFG_RESTORE_CTX &stCtx, uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    // Preset to empty because the results of the two version calls are not looked at; an unknown
    // version is then logged as an empty text.
    char szLast[CFG_PATH_LEN] = "", szCurrent[CFG_PATH_LEN] = "";
    CFG_DiagStartupFileInfo(stCtx.uiLrID, stCtx.uiVrID, stCtx.szNextPath, stCtx.szRelDbPath, pstLocal);
    RPM_GetLastRpgVersion(szLast, sizeof(szLast));
    RPM_GetCurVersionStr(sizeof(szCurrent), szCurrent);
    LogStep(CFG_OK,
            "[Restore info]LastPkgVersion=%s, CurrPkgVersion=%s, Priority=%u,Current startup path=%s, Current startup "
            "mode=%s.",
            szLast, szCurrent, uiType, stCtx.szNextPath, CFG_GetRestoreTypeStrByPriority(uiType));
}

// A type that is in no row gives 9, the number of rows, for which CFG_RestoreVRDBExecFuncGetNext
// has no source, so the chain ends.
uint32_t RowOf(uint32_t uiType)
{
    const auto &astRows = g_astMasterCfgRestoreVrDBExecTbl;
    return static_cast<uint32_t>(std::ranges::find(astRows, uiType, &CFG_RESTORE_EXEC_ENTRY::uiType) - astRows);
}

// Tries the sources from that row on until one of them has made the running database.
uint32_t RunChain(CFG_RESTORE_CTX &stCtx, uint32_t uiPriority, uint32_t uiNoSource, CFG_LOCAL_DATA *pstLocal)
{
    // If there is no row left to try at all, the caller's value is the result; otherwise it is
    // that of the last source tried.
    uint32_t uiRet = uiNoSource;
    while (CFG_RESTORE_SOURCE pfnSource = CFG_RestoreVRDBExecFuncGetNext(&uiPriority, pstLocal)) {
        // The call in the loop's head has already moved uiPriority on: from 0 it returns row 0 and
        // leaves 1, so the row in use is one less.
        const uint32_t uiType = g_astMasterCfgRestoreVrDBExecTbl[uiPriority - 1].uiType;
        // Cleared for each source, so that a wish left by an earlier one does not send the chain
        // somewhere again.
        stCtx.uiRetryType = 0;
        uiRet = pfnSource(&stCtx, pstLocal);
        TellExecution(stCtx, uiType, uiRet, pstLocal);
        if (uiRet == CFG_OK) {
            TellRestored(stCtx, uiType, pstLocal);
            return CFG_OK;
        }
        Fail(uiRet, "RestoreFail");
        // A failed source may name the one to try next. If row 2 (DATDB) asks for
        // CFG_RESTORE_FROM_DATTEXT, uiPriority becomes 4 and row 3 is passed over; without a wish
        // row 3 would follow. The target may also lie further up, so a source must not keep asking
        // for a row at or before its own, or the loop does not end.
        if (stCtx.uiRetryType != 0) {
            uiPriority = RowOf(stCtx.uiRetryType);
            Note("RetryRestore", stCtx.uiRetryType);
            LogStep(uiRet, "Retry restore, retry_restoretype=%u", stCtx.uiRetryType);
        }
    }
    return uiRet;
}

// ---- End -----------------------------------------------------------------------------------

void TellStartup(const CFG_RESTORE_CTX &stCtx, const CFG_LOCAL_DATA *pstLocal)
{
    // No path gives size 0 without a complaint. A negative size means that the file can't be
    // measured: that is logged, and 0 is shown.
    const int32_t iSize = *stCtx.szNextPath ? CMF_FSize(stCtx.szNextPath) : 0;
    if (iSize < 0)
        Fail(CFG_ERR_FILE_IS_NOT_EXIST, "GetFileSizeErr");
    CFG_DEBUG("CFG CURR STARTUP POLICY =%u. \r\n", pstLocal->CurrStartupPolicy);
    LogFact("CFG Startup Info", CFG_OK, "CFG Startup Policy:%s, Startup File:%s, Startup File Size:%u, Stratup type:%u",
            g_apszCfgStartupPolicyName[pstLocal->CurrStartupPolicy], stCtx.szStartupFile, iSize < 0 ? 0 : iSize,
            stCtx.uiFinalType);
}

void WarnOfDifferences(const CFG_RESTORE_CTX &stCtx, uint32_t uiRet, const char *szItem, const char *szEvent,
                       const CFG_LOCAL_DATA *pstLocal)
{
    // More than a message: lowering ucResult to a warning changes what follows. ApplyPolicies then
    // counts the start as another configuration, and BringUpToDate merges no commits, if the
    // warning comes before they read it.
    Fail(uiRet, szItem);
    SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", szEvent, uiRet, stCtx.uiVrID);
    stCtx.pstRecover->ucResult = CFG_RECOVER_WARNING;
}

void PrepareDifferences(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Where commits are not saved, a failure here does not matter, because all differences are
    // deleted next. Where they are, it becomes a warning, which keeps BringUpToDate from merging.
    uint32_t uiRet = CMF_DBDiff_Init(stCtx.uiVrID, pstLocal->stPolicy.ucDiffDbParameter, pstLocal);
    if (!SavesEachCommit(pstLocal->stPolicy)) {
        CFG_DEBUG("CMF_DBDiff_DeleteAll at CFG_RestoreVRDBEnd\r\n");
        CMF_DBDiff_DeleteAll(stCtx.uiVrID, "not support save on commit", pstLocal);
    } else if (uiRet) {
        WarnOfDifferences(stCtx, uiRet, "DiffInitErr", "DiffInitErrInRestore", pstLocal);
    }
}

// A text has lost the database on which later commits build.
bool HasLostCommits(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Preset to 0, so that a failed query reads as "nothing lost". Base 7 and last 9 mean that
    // commits 8 and 9 have no base any more; with last equal to base nothing is missing.
    uint32_t uiBase = 0, uiLast = 0;
    if (!IsTextType(stCtx.uiFinalType))
        return false;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return uiBase != 0 && uiLast > uiBase;
}

// A start that can't take the store lacks what is in it, and the points, since they build on it. An upgrade brings a
// database of its own, which has all of it; and a standby with other software can't take what it keeps.
void TellOfUnusedStore(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    char szStore[CFG_PATH_LEN] = "";
    // Nothing to tell during an upgrade, on a standby that keeps its own start, without a store,
    // or when the store is the very file the start has used.
    if (RPM_IsOnIssuStat() || IsOwnStartKept() || !FindStore(szStore, pstLocal) ||
        strcmp(szStore, stCtx.szRelDbPath) == 0)
        return;
    if (IsTextToCount(pstLocal)) // the startup file was to count, and has been kept up to date
        Report(CMF_DBDiff_UpdateBaseID(0, 0, "store unused", pstLocal), "UpdateBaseID");
    else
        WarnOfDifferences(stCtx, CFG_ERR_FILE_INVALIDATA, "StoreUnused", "StartupDatabaseLost", pstLocal);
}

// What was committed after the last save comes on top of a database. Any other start leaves the
// applications with the databases of some other configuration.
void BringUpToDate(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Both conditions are needed: a database that came up with a warning is treated like a text,
    // since commits may not be put on top of it.
    if (!IsDatabaseType(stCtx.uiFinalType) || stCtx.pstRecover->ucResult != CFG_RECOVER_OK) {
        CFG_DoAppdbAgingAll(pstLocal);
        if (HasLostCommits(stCtx, pstLocal))
            WarnOfDifferences(stCtx, CFG_ERR_FILE_IS_NOT_EXIST, "NoDatabase", "StartupDatabaseLost", pstLocal);
        // A replay numbers on from them, and does this at its end. What a standby keeps builds on them.
        if (stCtx.usVrState != CFG_LS_BUILDRUN && !IsOwnStartKept())
            LeaveToNextStart("no database", pstLocal);
        return;
    }
    stCtx.pstRecover->ucType = CFG_RECOVER_STATE_DB;
    // The result is not needed here, because the merge itself turns a failure into a warning and
    // an event. Unused points are deleted after it.
    CFG_MergeConfigPoint2RDBproc(&stCtx, stCtx.uiLrID, stCtx.uiVrID, pstLocal);
    CMF_DBDiff_DeleteUnusedPoint(stCtx.uiVrID, pstLocal);
    DEP_SetCanSaveConfigPointFlag(1, pstLocal);
    Report(CFG_UpdateLrConfigBaselineTimeFromDB(stCtx.uiLrID, stCtx.uiVrID, pstLocal), "ErrBasTimFrDB");
}

void ApplyPolicies(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Without the policies nothing below can be decided, so all of it is left out; the restore
    // itself still counts as done.
    if (uint32_t uiRet = CFG_ConfigPolicyGet(&pstLocal->stPolicy, pstLocal)) {
        Fail(uiRet, "ConfigPolicyGet");
        return;
    }
    ShareConfigPolicy(pstLocal);
    TellOfUnusedStore(stCtx, pstLocal);
    // Worked out after TellOfUnusedStore, which may have lowered ucResult. It is false only for a
    // database that came up without a warning and whose points are not void.
    const bool bOther =
        !IsDatabaseType(stCtx.uiFinalType) || stCtx.pstRecover->ucResult != CFG_RECOVER_OK || PLT_DmArePointsVoid();
    pstLocal->stRestore.ucOther = bOther;
    NoteWaitingFilesAtStartBegin(bOther, pstLocal);
    PrepareDifferences(stCtx, pstLocal);
    BringUpToDate(stCtx, pstLocal);
    // Comes after the merge, so that it also removes what the merged commits have brought in.
    if (HasOnlyManagementNetwork(pstLocal))
        CFG_DeleteNonDcnTableProc(stCtx.uiLrID, stCtx.uiVrID, pstLocal);
    // Reads ucType last, when it says "database" if BringUpToDate got that far, and otherwise what
    // the choice of the startup file or a source left there.
    Dep_SetRecoverType(stCtx.pstRecover->ucType);
    Dep_SetLuaAgingPolicy(pstLocal->stPolicy.uiScriptAging, 255, 255);
}

// ---- After the restore ---------------------------------------------------------------------

// The marker of an upgrade, with the version before it.
uint32_t WriteMarker(const char *szPath, const char *szLastVersion)
{
    // The file is created and closed first, then opened again by CFG_WriteSecUpgradeFile for the
    // version. If the last version is unknown, it stays empty: its mere existence is the marker.
    int32_t iFile = CMF_FOpen(szPath, 28, nullptr, 0640);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "CreateSecUpgrade");
    CMF_FClose(iFile);
    KEL_VFS_SetFileModeEx(szPath, 0640);
    // Writes the whole buffer and not just the text, so szLastVersion must point to at least
    // CFG_PATH_LEN bytes.
    return *szLastVersion ? CFG_WriteSecUpgradeFile(szPath, szLastVersion, CFG_PATH_LEN) : CFG_OK;
}

} // namespace

uint32_t CFG_RestoreVRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVRDB");
    // The whole chain runs for virtual system 0; for any other one this is a success with nothing
    // done.
    if (uiVrID != 0)
        return CFG_OK;
    if (uint32_t uiRet = CFG_RestoreVRDBPreProc(uiLrID, uiVrID, pstLocal))
        return Fail(uiRet, "RestoreVRDBPreProc");
    CFG_RESTORE_CTX *pstNew = nullptr;
    if (uint32_t uiRet = CFG_RestoreVRDBBegin(uiLrID, uiVrID, &pstNew, pstLocal))
        return Fail(uiRet, "RestoreVRDBBegin");
    // Owns the context through Exec and End. End frees it only when it succeeds, so on a failure
    // there this block still does.
    Block<CFG_RESTORE_CTX> pstCtx(pstNew);
    if (uint32_t uiRet = CFG_RestoreVRDBExec(pstCtx.get(), pstLocal))
        return Fail(uiRet, "RestoreVRDBExec");
    // Saved before End, after which the context is gone.
    pstLocal->uiFinalRestoreType = pstCtx->uiFinalType;
    CFG_ResetBoardInWarmRebootNotUseRelDB(pstCtx->uiFinalType, pstLocal);
    if (uint32_t uiRet = CFG_RestoreVRDBEnd(pstCtx.get(), pstLocal))
        return Fail(uiRet, "RestoreVRDBEnd");
    pstCtx.release(); // the end has freed it
    Report(CFG_CreateSecUpgradeFileWhenUpgrade(pstLocal), "CreateSecUp");
    // The marker's failure is only logged, whereas the result of this last step becomes that of
    // the restore.
    return CFG_RollbackWhenCfgStartup(pstLocal);
}

uint32_t CFG_RestoreVRDBPreProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PrintEnvForIniFile(pstLocal);
    // A failing hook is logged and does not hold up the start; the result of the phase is that of
    // the DCN preparation.
    Report(CFG_RestoreVRDBPreProc_HOOK(uiLrID, uiVrID, pstLocal), "prepaCfgFileFail");
    return CFG_PrepareDcnStartup(uiLrID, uiVrID, pstLocal);
}

// *ppstCtx is set on success alone. On the way there the block owns the context, so each early
// return frees it.
uint32_t CFG_RestoreVRDBBegin(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX **ppstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVRDBBegin");
    Block<CFG_RESTORE_CTX> pstCtx(NewBlock<CFG_RESTORE_CTX>(pstLocal));
    if (!pstCtx)
        return Fail(CFG_ERR_MALLOC_FAILED, "RestoreVRDBBegin");
    if (uint32_t uiRet = FillContext(*pstCtx, uiLrID, uiVrID, pstLocal))
        return Fail(uiRet, "RestoreVRDBBegin");
    if (SavesEachCommit(pstLocal->stPolicy))
        PrepareStore(pstLocal);
    // Emptied before the choice, so that names from earlier on do not survive if no file is found.
    pstCtx->pstVrCb->LsStartupFile[0] = pstCtx->pstVrCb->VsMMBFirstStartupFile[0] = '\0';
    // Has to come before ChooseStartupFile, which writes the file name, type and result into this
    // same record.
    CFG_InitVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    // A starting value for the sources to work from; End turns the two SMALLSYS policies into the
    // normal ones if g_bIgnoreCollect is set.
    pstLocal->CurrStartupPolicy = CFG_STARTUP_SMALLSYS_NORMAL;
    ChooseStartupFile(*pstCtx, pstLocal);
    if (uint32_t uiRet = CFG_RestoreVRDBBegin_HOOK(uiLrID, uiVrID, pstCtx.get(), pstLocal)) {
        LogStep(uiRet, "Exec retore vrdb begin hook does not success");
        return Fail(uiRet, "rstbeghookFail");
    }
    CFG_PrintRestoreStartupInfo(pstCtx.get());
    *ppstCtx = pstCtx.release();
    return CFG_OK;
}

// The sources are asked in a fixed order: the upgrade's database, the store with what ran last,
// then the table. A start from a backup file only copies that file first and then takes the same
// way.
uint32_t CFG_RestoreVRDBExec(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVRDBExec");
    pstLocal->isCfg2dbRestore = 0;
    if (CFG_IsSystemRestoreFromBackupFile(pstCtx, pstLocal)) {
        SSP_EventLog(pstLocal->ThisCid, LOG_BACKUP_START, "%_VSID", pstCtx->uiVrID);
        // A failed copy is noted, and the restore goes on with the sources as they are.
        if (uint32_t uiRet = CFG_SynStartup2PeerHome(pstCtx->uiLrID, pstCtx->uiVrID, pstCtx->szNextBakPath,
                                                     pstCtx->szNextPath, pstLocal))
            CFG_DEBUG("SYN_STARTUP_2_PERR_HOME_FAILED 0x%x\r\n", uiRet);
        Note("FromBakFile");
    }
    uint32_t uiRet = CFG_OK;
    // Every result but CFG_ERR_INVLID_MIM_VER is final here, errors included. That one code lets
    // the start go on to the other sources, and is handed to RunChain as the result if no row is
    // left to try.
    if (CFG_IsSingleMMBISSUStart(pstCtx, pstLocal)) {
        uiRet = CFG_RestoreVRDBFromISSUDB(pstCtx, pstLocal);
        LogStep(CFG_OK, "[CMF]Single mmb issu start 0x%x\r\n", uiRet);
        if (uiRet != CFG_ERR_INVLID_MIM_VER) // the upgrade's database is for other software
            return uiRet;
    }
    const uint32_t uiFirst = CFG_PreProcRestorePolicy(0, pstLocal);
    // The store is tried if the chain would begin at row 0 anyway, or if the next startup is in
    // configuration mode and its text is not to count. If it can't be restored, the chain begins
    // at uiFirst as if it had not been tried.
    const bool bStore = uiFirst == 0 || (CFG_IsNextStartupCfgMode(pstLocal) && !IsTextToCount(pstLocal));
    if (bStore && RestoreWhatRan(*pstCtx, pstLocal) == CFG_OK)
        return CFG_OK;
    return RunChain(*pstCtx, uiFirst, uiRet, pstLocal);
}

// Returns the row at *puiPriority and moves the index on by one: 8 gives the last row and leaves
// 9, and 9 gives null and stays. A null result ends the loop in RunChain.
CFG_RESTORE_SOURCE CFG_RestoreVRDBExecFuncGetNext(uint32_t *puiPriority, CFG_LOCAL_DATA *)
{
    if (!puiPriority || *puiPriority >= std::size(g_astMasterCfgRestoreVrDBExecTbl))
        return nullptr;
    return g_astMasterCfgRestoreVrDBExecTbl[(*puiPriority)++].pfn;
}

uint32_t CFG_RestoreVRDBEnd(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVRDBEnd");
    CFG_PrintRestoreStartupInfo(pstCtx);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstCtx->uiLrID, pstCtx->uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "RestoreVRDBEnd");
    // Kept in the local data, as the context is freed at the end of this function.
    pstLocal->stRestore.usStartupType = pstCtx->usStartupType;
    CFG_UpdateStartupMode(pstCtx, pstLocal);
    pstVrCb->LsState = pstCtx->usVrState;
    // The current startup file is emptied if the start was not made from a database.
    if (!IsDatabaseStartup(*pstCtx))
        CFG_UpdateCurrStartupFile(pstCtx->uiLrID, pstCtx->uiVrID, "", pstLocal);
    // Done before TellStartup and ApplyPolicies, so that the log and the later steps see the final
    // policy. Other values than the two SMALLSYS ones stay.
    if (g_bIgnoreCollect) {
        if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_NORMAL)
            pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_DB;
        else if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN)
            pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_BUILDRUN;
    }
    TellStartup(*pstCtx, pstLocal);
    ApplyPolicies(*pstCtx, pstLocal);
    // Has to be read out before the next line frees the context. The free must stay last, since
    // ApplyPolicies works on it too.
    pstVrCb->uiRestoreType = pstCtx->uiFinalType;
    FreeBlock(pstCtx);
    return CFG_OK;
}

// Only a start from DATDB leaves something to undo; the context is not touched for other types.
uint32_t CFG_RestoreVRDBRollBack(uint32_t uiRestoreType, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *)
{
    return uiRestoreType == CFG_RESTORE_FROM_DATDB ? QEB_HandleDBStartFailed(pstCtx->szDatDbPath) : CFG_OK;
}

uint32_t CFG_MergeConfigPoint2RDBproc(CFG_RESTORE_CTX *pstCtx, uint32_t uiLrID, uint32_t uiVrID,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // Three outcomes: commits that are not saved leave nothing to merge, a restore from points
    // merges them, and any other restore throws them away. The last one reports success even if
    // the flow identifier can't be read.
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    if (CFG_IsRestoreFromConfigPoint_HOOK(pstLocal)) {
        const uint32_t uiRet = CFG_ConfigPointMerge2RDB(uiLrID, uiVrID, pstLocal);
        if (uiRet)
            WarnOfDifferences(*pstCtx, uiRet, "DiffMergeErr", "ConfigPointMergeFailed", pstLocal);
        return uiRet;
    }
    Note("VnfRestore");
    // The points do not belong to what was restored here, so they go first; their base is then set
    // to the flow identifier of the database, if it has one.
    CFG_ConfigPointDeleteAll(0, uiVrID, "VNF Restore", pstLocal);
    uint32_t uiFlowId = 0;
    if (CFG_GetDBPrivInfo(uiLrID, uiVrID, &uiFlowId, nullptr, pstLocal) == CFG_OK)
        UpdatePointBaseOnStart(uiFlowId, pstLocal);
    return CFG_OK;
}

// Acts for the flags 1 and 2 alone. If the flag can't be read, the start is treated as one without
// an upgrade, and the result is CFG_OK.
uint32_t CFG_CreateSecUpgradeFileWhenUpgrade(CFG_LOCAL_DATA *pstLocal)
{
    char szLast[CFG_PATH_LEN] = "", szMain[CFG_PATH_LEN], szBackup[CFG_PATH_LEN];
    if (uint32_t uiRet = RPM_GetLastRpgVersion(szLast, sizeof(szLast))) {
        LogStep(uiRet, "[CMF]RPM get LastVersion 0x%x\r\n", uiRet);
        LogStep(uiRet, "LastVersion = %u\r\n", uiRet);
        // Emptied in case the failed call has left something in it; WriteMarker then makes the
        // file without a version.
        szLast[0] = '\0';
    }
    uint32_t uiFlag = 0;
    if (uint32_t uiRet = RPM_GetUpgradeFlag(&uiFlag)) {
        LogStep(uiRet, "[CMF]RPM get SecUpgrade 0x%x\r\n", uiRet);
        LogStep(uiRet, "SecUpgrade = %u\r\n", uiRet);
        return CFG_OK;
    }
    LogStep(CFG_OK, "[CMF]RPM get UpgradeFlag 0x%x\r\n", uiFlag);
    LogStep(CFG_OK, "UpgradeFlag=%u, LastPkgVersion=%s\r\n", uiFlag, szLast);
    if (uiFlag != 1 && uiFlag != 2)
        return CFG_OK;
    if (uint32_t uiRet = CFG_MakeQebcfgAllPath(CFG_SEC_UPGRADE_FILE, szMain, pstLocal))
        return Fail(uiRet, "MakeQebcfgAll");
    // A marker that exists is not written again, so it keeps the version from its first writing.
    // The copy to the backup area is still made, which brings one that is missing there up to
    // date.
    if (!KEL_VFS_IsFileExist(szMain))
        if (uint32_t uiRet = WriteMarker(szMain, szLast))
            return uiRet;
    uint32_t uiRet = CFG_MakeBakQebcfgAllPath(CFG_SEC_UPGRADE_FILE, szBackup, pstLocal);
    // A board without a backup area is no error; the marker in the main area is enough.
    if (uiRet == CFG_INFO_NO_BACKUP_AREA)
        return CFG_OK;
    return uiRet ? Fail(uiRet, "MakeBakQebcfg") : CMF_CopyFileWithFSync(szMain, szBackup);
}

// pvData must have uiLen readable bytes. A caller may reckon with success only if all of them were
// written.
uint32_t CFG_WriteSecUpgradeFile(const char *szPath, const void *pvData, uint32_t uiLen)
{
    int32_t iFile = CMF_FOpen(szPath, 28, nullptr, 0640);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "OpenSec");
    const int32_t iWritten = CMF_FWriteBuf(iFile, pvData, uiLen);
    CMF_FClose(iFile);
    // A short write is a failure as well: 100 bytes out of 128 give CFG_ERR_FILE_WRITE_FAIL. The
    // sign is tested before the cast, which would make a large number of a negative result.
    if (iWritten < 0 || static_cast<uint32_t>(iWritten) != uiLen)
        return Fail(CFG_ERR_FILE_WRITE_FAIL, "WriteSec");
    return CFG_OK;
}

uint32_t CFG_RollbackWhenCfgStartup(CFG_LOCAL_DATA *pstLocal)
{
    char szPolicy[128] = "";
    Report(CFG_GetCfgStartupPolicy(szPolicy, pstLocal), "GetStartupPolicy");
    LogStep(CFG_OK, "[CMF]CfgStartupPolicy %s\r\n", szPolicy);
    // "rollback" counts for one start, whatever comes of it.
    Report(CFG_SetCfgStartupPolicy("normal", pstLocal), "SetStartupPolicy");
    // Comes after the policy has been set back, so that the peer gets "normal" too, and before the
    // board may be reset.
    LogStep(CFG_OK, "[CMF]Cfg syn peer 0x%x\r\n", CFG_SynQebcfg2PeerHome(1, pstLocal));
    // All three must hold: a device run by machines, a start that replayed a text, and a policy
    // that read exactly "rollback" before it was set back.
    if (IsRunByMachines(pstLocal->stPolicy) && IsBuildrunPolicy(pstLocal->CurrStartupPolicy) &&
        strcmp(szPolicy, "rollback") == 0) {
        // The flag has to be set before the reset, for the next start to find it.
        LogStep(CFG_OK, "[CMF]Cfg set 0x6010017 rollback 0x%x\r\n", CFG_SetRollBackFlag(pstLocal));
        SSP_ResetBoard(REBOOT_ROLLBACK);
    }
    return CFG_OK;
}

bool CFG_IsSystemRestoreFromBackupFile(const CFG_RESTORE_CTX *, CFG_LOCAL_DATA *)
{
    // The function's address is tested first because it may be absent; then, as for any answer but
    // 1, this is not a start from a backup file.
    return QEB_IsSystemRestoreFromBackupFile && QEB_IsSystemRestoreFromBackupFile() == 1;
}

// Called at the end of Begin and at the start of End, so the two outputs show what the execution
// has changed. pstRecover must not be null.
void CFG_PrintRestoreStartupInfo(const CFG_RESTORE_CTX *pstCtx)
{
    CFG_DEBUG("Restore: LS %u VS %u state %u startup type 0x%x final type %u rdb %s\r\n next %s\r\n rel-db %s\r\n "
              "dat-db %s\r\n dat-text %s\r\n result %u\r\n",
              pstCtx->uiLrID, pstCtx->uiVrID, pstCtx->usVrState, pstCtx->usStartupType, pstCtx->uiFinalType,
              pstCtx->szRdbName, pstCtx->szNextPath, pstCtx->szRelDbPath, pstCtx->szDatDbPath, pstCtx->szDatTextPath,
              pstCtx->pstRecover->ucResult);
}

void CFG_PrintEnvForIniFile(CFG_LOCAL_DATA *)
{
    constexpr struct {
        uint32_t uiItem;
        const char *szWhat;
    } ITEMS[] = {{0x80000005, "CurrStart Cfgfile"},
                 {0x80000006, "NextStart Cfgfile"},
                 {0x80000009, "CurrStart Paffile"},
                 {0x8000000A, "NextStart Paffile"}};
    for (const auto &stItem : ITEMS) {
        // Declared inside the loop, so that each item starts with an empty text and a failed query
        // does not show the value of the one before.
        char szValue[CFG_PATH_LEN] = "";
        uint32_t uiRet = QEB_GetInfoFromPdt(stItem.uiItem, szValue, sizeof(szValue));
        LogStep(uiRet, "[InitDB]%s Env Value : %s.", stItem.szWhat, szValue);
    }
}
