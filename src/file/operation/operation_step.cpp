#include "file/operation/operation_step.h"

#include <filesystem>
#include <string_view>

#include "file/configuration_file.h"
#include "file/operation/fetched_file.h"
#include "file/operation/operation_file.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_run.h"
#include "file/server/backup_server.h"
#include "file/startup/startup_table.h"
#include "file/startup/vs_startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/depository/system_state.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/archive.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"
#include "restore/board_state.h"
#include "session/lock/startup_lock.h"

namespace
{

constexpr uint8_t POLICY_KEEPS_STARTUP_FILE = 1; // a fetched file does not take the place of the startup file
constexpr size_t KEPT_NAME_MOST = 64;

// What the state machine hands to a step.
struct Step {
    CFG_QVCM_CB &stQvcm;
    CFG_APP_TRANS_CTX *pstContext;
    CFG_LOCAL_DATA *pstLocal;

    Step(void *pvQvcm, void *pvContext, void *pvLocal)
        : stQvcm(*static_cast<CFG_QVCM_CB *>(pvQvcm)), pstContext(static_cast<CFG_APP_TRANS_CTX *>(pvContext)),
          pstLocal(static_cast<CFG_LOCAL_DATA *>(pvLocal))
    {
    }
    const CFG_QVCM_OPT_ENTRY &Row() const { return stQvcm.stEntry; }
    bool IsByStation() const { return Row().Protocol == CFG_TRANSFER_ZFTP; }
    uint32_t Continue(uint16_t usStep) const { return CFG_UpdateOptSubStatus(&stQvcm, usStep, pstLocal); }
    uint32_t StartupPath(const char *szName, char *szPath) const
    {
        return CFG_MakeStartupFullPath(stQvcm.uiLrID, stQvcm.uiVrID, szName, szPath, pstLocal);
    }
};

uint32_t StartTransfer(const Step &step, uint32_t uiDirection, const char *szLocalName, const char *szRemoteName)
{
    const TransferRecord transfer(step.pstLocal);
    if (!transfer.pst)
        return Fail(CFG_ERR_MALLOC_FAILED, "TransferRecord");
    CFG_QVOPT_InitTransfileRec(transfer.pst, &step.Row(), uiDirection, szLocalName, szRemoteName);
    CFG_QVCM_UpdateCurTransFileRec(&step.stQvcm, transfer.pst, step.pstLocal);
    if (uint32_t uiRet = CFG_StartTransFileMtnTrans(step.pstContext, transfer.pst, step.pstLocal))
        return Fail(uiRet, "StartTransFile");
    return step.Continue(CFG_QVCM_STEP_TRANSFER);
}

// The file that is saved: the one that was asked for, else the next startup file.
uint32_t ChooseTarget(const Step &step, CFG_SAVE_REC &stRec)
{
    stRec.ucSaveType = CFG_SAVE_NAMED_FILE;
    if (*step.Row().FileName) {
        if (!CFG_ValidateFileName(step.Row().FileName, step.pstLocal))
            return Fail(CFG_ERR_FILENAME_INVALID, "ValidateFileName");
        return CopyField(stRec.szFileName, step.Row().FileName);
    }
    if (uint32_t uiRet =
            CFG_GetNextStartupFile(step.stQvcm.uiLrID, step.stQvcm.uiVrID, stRec.szFileName, step.pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (*stRec.szFileName)
        return CFG_OK;
    stRec.ucSaveType = CFG_SAVE_DEFAULT_FILE;
    return CopyText(stRec.szFileName, CFG_DefStartupNameGet(step.stQvcm.uiVrID, step.pstLocal));
}

// Where a station puts its file or finds ours. All domains have that folder in common, and none may get what is meant for
// another one.
uint32_t StationPath(const Step &step, char *szPath)
{
    const auto PlaceOf = [](const CFG_QVCM_OPT_ENTRY &stRow) {
        return std::filesystem::path(std::string(CFG_ZFTP_DIR) + stRow.FileName).lexically_normal();
    };
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(step.pstLocal->stVrList))
        if (stVrCb.stQvcm.usOptSubStatus == CFG_QVCM_STEP_ZFTP_WAIT &&
            PlaceOf(stVrCb.stQvcm.stEntry) == PlaceOf(step.Row()))
            return Fail(CFG_ERR_SYSTEM_LOCKED, "StationPath");
    return MakeStationPath(step.Row().FileName, szPath);
}

// The station takes the saved file from its folder.
uint32_t OfferToStation(const Step &step)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_CreatTmpZftpDir(step.pstLocal))
        return uiRet;
    if (uint32_t uiRet = StationPath(step, szPath))
        return uiRet;
    if (uint32_t uiRet = CFG_MoveFile(step.stQvcm.szTmpPath, szPath, 1, step.pstLocal))
        return Fail(uiRet, "CFG_MoveFile");
    const uint32_t uiRet = CFG_QVOPT_WaitZftpTrans(&step.stQvcm, szPath, step.pstContext, step.pstLocal);
    if (uiRet)
        PLT_RemoveFile(szPath);
    return uiRet;
}

// During a recovery nobody else can lock the file. A station keeps nobody from it: its server may hang.
uint32_t LockStartupFile(const Step &step)
{
    const CFG_QVCM_CB &stQvcm = step.stQvcm;
    if (uint32_t uiRet =
            step.Row().DestroyType == CFG_QVCM_DESTROYED_BY_COMPONENT
                ? CFG_SetStartupLockStatus(stQvcm.uiLrID, stQvcm.uiVrID, stQvcm.usAppSessionId,
                                           CFG_STARTUP_OPER_NET2STARTUP, step.pstLocal)
                : CFG_JudgeStartupLockState(stQvcm.uiLrID, stQvcm.uiVrID, stQvcm.usAppSessionId, step.pstLocal)) {
        CMF_Diag(step.pstLocal->ThisCid, uiRet,
                 "The current session %u is unable to operate net2startup, because another session is locking startup "
                 "file.",
                 stQvcm.usAppSessionId);
        return Fail(uiRet, "net2startupLock");
    }
    CMF_Debugging(3, 2, "info", "LrID=0x%x VrID=0x%x SsnId=0x%x OperType=0x%x Operation=%s.", stQvcm.uiLrID,
                  stQvcm.uiVrID, stQvcm.usAppSessionId, CFG_STARTUP_OPER_NET2STARTUP, "Operation Net2Startup");
    return CFG_OK;
}

} // namespace

// ---- Running to startup --------------------------------------------------------------------------

uint32_t CFG_QVOPT_Run2StartExecStart(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    CFG_SAVE_REC stRec{};
    if (uint32_t uiRet = ChooseTarget(step, stRec))
        return uiRet;
    CFG_INNER_SESSION_BLOCK stRequester{};
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = FindRequester(step.stQvcm, stRequester, &usSessionId))
        return uiRet;
    if (uint32_t uiRet = CFG_SetStartupLockStatus(step.stQvcm.uiLrID, step.stQvcm.uiVrID, usSessionId,
                                                  CFG_STARTUP_OPER_RUN2STARTUP, step.pstLocal))
        return Fail(uiRet, "Run2startup");
    if (uint32_t uiRet = CFG_StartSaveInnerMtnTransExtend(step.pstContext, &stRec, &stRequester, step.pstLocal))
        return Fail(uiRet, "StartSaveInner");
    return step.Continue(CFG_QVCM_STEP_SAVE);
}

// ---- Running to network --------------------------------------------------------------------------

uint32_t CFG_MakeRun2NetLocalNamePath(const char *szFileName, char *szPath, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const bool bIsText = !IsDatabaseName(szFileName, pstLocal) && !CFG_IsZipFile(szFileName, pstLocal);
    char szName[64];
    snprintf(szName, sizeof(szName), "%s%u_qvRun2Net%s", "data/", uiVrID,
             bIsText ? ".cfg" : SuffixOf(szFileName).data());
    return CFG_GetAbsolutPathName(szName, szPath, pstLocal);
}

uint32_t CFG_QVOPT_Run2NetExecStart(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    if (CFG_IsDeleteConfigDataState(step.pstLocal)) {
        CMF_Diag(step.pstLocal->ThisCid, CFG_INFO_DELETING_DATA, "System is delete config data state");
        return CFG_INFO_DELETING_DATA;
    }
    if (uint32_t uiRet =
            CFG_MakeRun2NetLocalNamePath(step.Row().FileName, step.stQvcm.szTmpPath, step.stQvcm.uiVrID, step.pstLocal))
        return Fail(uiRet, "MakeRun2Net");
    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_TO_NETWORK;
    if (uint32_t uiRet = CopyField(stRec.szFileName, step.stQvcm.szTmpPath))
        return Fail(uiRet, "MakeRun2Net");
    if (uint32_t uiRet = CFG_StartSaveInnerMtnTrans(step.pstContext, &stRec, step.pstLocal))
        return Fail(uiRet, "StartSaveInner");
    return step.Continue(CFG_QVCM_STEP_SAVE);
}

uint32_t CFG_QVOPT_Run2NetSaveOver(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    const char *szSaved = step.stQvcm.szTmpPath;
    uint32_t uiExist = 0;
    if (uint32_t uiRet = CFG_IsFileExist(szSaved, &uiExist, step.pstLocal))
        return Fail(uiRet, "IsFileExist");
    if (!uiExist)
        return Fail(CFG_ERR_BASE, "IsFileExist");
    if (step.IsByStation())
        return OfferToStation(step);
    const char *szLocalName = IsDatabaseName(szSaved, step.pstLocal) ? CFG_FILE_RUN2NET_DAT : CFG_FILE_RUN2NET_TEXT;
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = step.StartupPath(szLocalName, szPath))
        return Fail(uiRet, "MakeStartup");
    if (uint32_t uiRet = CFG_MoveFile(szSaved, szPath, 1, step.pstLocal))
        return Fail(uiRet, "CFG_MoveFile");
    return StartTransfer(step, CFG_TRANS_SEND, szLocalName, step.Row().FileName);
}

// ---- Network to running --------------------------------------------------------------------------

uint32_t CFG_QVOPT_Net2RunExecStart(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    return StartTransfer(step, CFG_TRANS_FETCH, CFG_FILE_NET2RUN, step.Row().FileName);
}

uint32_t CFG_QVOPT_Net2RunTransOver(void *, void *pvArg, void *pvLocal)
{
    return CFG_ContinueCreateQvcmSession(static_cast<CFG_APP_TRANS_CTX *>(pvArg),
                                         static_cast<CFG_LOCAL_DATA *>(pvLocal));
}

uint32_t CFG_ContinueCreateQvcmSession(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(pstContext->uiLrId, pstContext->uiVrId, pstLocal);
    if (!pstQvcm)
        return Fail(CFG_ERR_TRANSACTION_NOT_EXIST, "CreateQvcm");
    const Step step(pstQvcm, pstContext, pstLocal);
    char szPath[CFG_PATH_LEN] = "";
    uint32_t uiRet = step.StartupPath(CFG_FILE_NET2RUN, pstQvcm->szTmpPath);
    if (uiRet == CFG_OK)
        uiRet = CFG_MakeSendCliExecFileName(pstQvcm->uiLrID, pstQvcm->uiVrID, pstQvcm->szBatchFile, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = step.StartupPath(pstQvcm->szBatchFile, szPath);
    if (uiRet == CFG_OK)
        uiRet = CFG_MoveFile(pstQvcm->szTmpPath, szPath, 1, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_Net2RunSendCliCmd(pstQvcm, pstContext, pstQvcm->szBatchFile, pstLocal);
    return uiRet ? Fail(uiRet, "CreateQvcm") : step.Continue(CFG_QVCM_STEP_CLI_BATCH);
}

uint32_t CFG_Net2RunSendCliCmd(CFG_QVCM_CB *pstQvcm, CFG_APP_TRANS_CTX *pstContext, const char *szBatchFile,
                               CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FLAGS = 4;
    const Block<CFG_CLI_BATCH_REC> rec(NewBlock<CFG_CLI_BATCH_REC>(pstLocal));
    if (!rec)
        return Fail(CFG_ERR_MALLOC_FAILED, "CliBatchRec");
    if (uint32_t uiRet = CopyField(rec->szUserName, pstQvcm->stEntry.szSsnUserName))
        return Fail(uiRet, "SsnUserName");
    rec->uiVrId = pstQvcm->uiVrID;
    snprintf(rec->szCommand, sizeof(rec->szCommand), "%s \r\n execute %s\r\n",
             DEP_IsTwoPhase() ? "system-view immediately" : "system-view", szBatchFile);
    rec->uiOperOnError = pstQvcm->stEntry.OperOnError;
    rec->uiFlags = FLAGS;
    CopyText(rec->szLabel, "Restore");
    CFG_InitCliExecCmdForQvcm(rec.get(), pstQvcm);
    return CFG_StartCliBatchInnerMtnTrans(pstContext, rec.get(), pstLocal);
}

void CFG_InitCliExecCmdForQvcm(CFG_CLI_BATCH_REC *pstRec, const CFG_QVCM_CB *pstQvcm)
{
    static_assert(sizeof(pstRec->stClient) == sizeof(pstQvcm->stEntry.aucClientAddr));
    memcpy(&pstRec->stClient, pstQvcm->stEntry.aucClientAddr, sizeof(pstRec->stClient));
    pstRec->uiChannelId = pstQvcm->stEntry.uiChannelId;
    memset(pstRec->aucReserved, 0, sizeof(pstRec->aucReserved));
}

// ---- Network to startup --------------------------------------------------------------------------

uint32_t CFG_QVOPT_Net2StartExecStart(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    const char *szRemote = step.Row().FileName;
    if (step.pstLocal->stPolicy.ucMode == POLICY_KEEPS_STARTUP_FILE && strlen(szRemote) > KEPT_NAME_MOST)
        return Fail(CFG_ERR_OVER_MAX_FILENAME_LENGTH, "FileNameLen");
    if (uint32_t uiRet = NameFetchedFile(&step.stQvcm, step.pstLocal))
        return uiRet;
    if (step.IsByStation()) {
        char szPath[CFG_PATH_LEN] = "";
        if (uint32_t uiRet = CFG_CreatTmpZftpDir(step.pstLocal))
            return uiRet;
        if (uint32_t uiRet = CFG_CreateZftpDirForTmpFile(step.pstLocal))
            return uiRet;
        if (uint32_t uiRet = StationPath(step, szPath))
            return uiRet;
        return CFG_QVOPT_WaitZftpTrans(&step.stQvcm, szPath, step.pstContext, step.pstLocal);
    }
    if (uint32_t uiRet = LockStartupFile(step))
        return uiRet;
    return StartTransfer(step, CFG_TRANS_FETCH, NameWhileFetched(step.stQvcm, step.pstLocal), szRemote);
}

uint32_t CFG_QVOPT_Net2StartTransOver(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    // The choice would be refused, and the standby that is being filled would keep the refused file.
    if (IsBatchRunning(step.pstLocal->stBackupCb))
        return Fail(CFG_ERR_SYSTEM_LOCKED, "BatchBackup");
    CFG_SET_STARTUP_REC stRec{};
    stRec.ucByOperation = CFG_STARTUP_BY_OPERATION;
    if (uint32_t uiRet = PlaceFetchedFile(&step.stQvcm, stRec.szFileName, step.pstLocal))
        return uiRet;
    step.Continue(CFG_QVCM_STEP_SET_STARTUP); // from here on a failure takes the file away again
    if (uint32_t uiRet = CFG_StartSetStartupMtnTrans(step.pstContext, &stRec, step.pstLocal))
        return Fail(uiRet, "StartSet");
    return CFG_OK;
}

uint32_t CFG_QVOPT_Net2StartSetStartupOver(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    Report(
        CFG_ResetStartupLockStatus(step.stQvcm.uiLrID, step.stQvcm.uiVrID, step.stQvcm.usAppSessionId, step.pstLocal),
        "ResetStartupLock");
    KeepFetchedFile(&step.stQvcm, step.pstLocal);
    return step.Continue(CFG_QVCM_STEP_FINISHED);
}

// ---- Startup to network --------------------------------------------------------------------------

uint32_t CFG_QVOPT_Start2NetExecStart(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Step step(pvQvcm, pvArg, pvLocal);
    const CFG_QVCM_CB &stQvcm = step.stQvcm;
    if (CFG_IsNextStartupMiniSystemMode(step.pstLocal))
        return Fail(CFG_INFO_NOT_SENT_IN_MINI_SYSTEM, "MiniSystemMode");
    char szNext[CFG_FILE_NAME_LEN] = "", szTmpName[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(stQvcm.uiLrID, stQvcm.uiVrID, szNext, step.pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (!*szNext)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "GetNextStartup");
    const char *szRemote = step.Row().FileName;
    if (!*szRemote)
        return StartTransfer(step, CFG_TRANS_SEND, szNext, szNext);
    if (uint32_t uiRet = CFG_QVOPT_GetStart2NetTempFile(szNext, szTmpName, sizeof(szTmpName), step.pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_Start2NetDupFile(stQvcm.uiLrID, stQvcm.uiVrID, szNext, szRemote, szTmpName, step.pstLocal))
        return Fail(uiRet, "Start2NetDupFile");
    return StartTransfer(step, CFG_TRANS_SEND, szTmpName, szRemote);
}

uint32_t CFG_QVOPT_GetStart2NetTempFile(const char *szNextStartup, char *szName, uint32_t uiSize,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const std::string_view name =
        IsDatabaseName(szNextStartup, pstLocal) ? CFG_FILE_START2NET_DAT : CFG_FILE_START2NET_TEXT;
    if (name.size() >= uiSize)
        return Fail(CFG_ERR_PARA_INVALID, "Start2NetTemp");
    memcpy(szName, name.data(), name.size() + 1);
    return CFG_OK;
}

uint32_t CFG_Start2NetDupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szSource, const char *szRemote,
                              const char *szTmpName, CFG_LOCAL_DATA *pstLocal)
{
    if ((IsDatabaseName(szSource, pstLocal) || IsDatabaseName(szRemote, pstLocal)) &&
        SuffixOf(szSource) != SuffixOf(szRemote))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "DatFile");
    char szFrom[CFG_PATH_LEN] = "", szTo[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szSource, szFrom, pstLocal))
        return Fail(uiRet, "MakeStartup");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szTmpName, szTo, pstLocal))
        return Fail(uiRet, "MakeStartup");
    const bool bIsZip = CFG_IsZipFile(szSource, pstLocal), bWantsZip = CFG_IsZipFile(szRemote, pstLocal);
    if (bIsZip && !bWantsZip)
        return CFG_UnzipStartupFile(szFrom, szTo, pstLocal);
    if (bWantsZip && !bIsZip)
        return CFG_ZipStartupFile(szFrom, szTo, pstLocal);
    if (uint32_t uiRet = CFG_CopyFile(szFrom, szTo, 1, pstLocal)) {
        Fail(uiRet, "CopyFile");
        return CFG_ERR_FILE_COPY_FAIL;
    }
    return CFG_OK;
}

// ---- Waiting for a station -----------------------------------------------------------------------

uint32_t CFG_QVOPT_WaitZftpTrans(CFG_QVCM_CB *pstQvcm, const char *szFileName, CFG_APP_TRANS_CTX *pstContext,
                                 CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t KIND = 4;
    auto *pstResult = reinterpret_cast<CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&pstQvcm->stResultList));
    if (!pstResult)
        return Fail(CFG_ERR_PARA_NULLPTR, "WaitZftpTrans");
    CFG_ZFTP_STATUS_REC stRec{};
    if (uint32_t uiRet = CopyText(stRec.szFileName, szFileName))
        return Fail(uiRet, "ZftpFileName");
    stRec.uiKind = KIND;
    stRec.uiIndex = pstQvcm->stEntry.Index;
    stRec.uiPut = pstQvcm->stEntry.Type == CFG_QVCM_RUN2NET;
    if (uint32_t uiRet = CFG_StartGetZftpTransStatus(pstContext, &stRec, pstLocal))
        return Fail(uiRet, "GetZftpTransStatus");
    CFG_UpdateOptSubStatus(pstQvcm, CFG_QVCM_STEP_ZFTP_WAIT, pstLocal);
    CFG_QVCM_RSLT_REC &stRslt = pstResult->stRslt;
    stRslt.stResult.uiState = CFG_QVCM_STATE_ZFTP_WAIT;
    CopyText(stRslt.szFileName, szFileName);
    return CFG_QVCM_GetRstOperErrDescByOpState(CFG_QVCM_STATE_ZFTP_WAIT, stRslt.szDescr, sizeof(stRslt.szDescr),
                                               pstLocal);
}
