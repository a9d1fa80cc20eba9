#include "backup/event/checkpoint_event.h"

#include "backup/batch/batch_item.h"
#include "backup/event/commit_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/management_file.h"
#include "checkpoint/user_label.h"
#include "commit/commit_response.h"
#include "commit/commit_stage.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

uint32_t AppendManagementFiles(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp, CFG_LOCAL_DATA *pstLocal)
{
    if (stCkp.enUpdateCkpMng & CFG_CKPMNG_COMMIT)
        if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_CKP_MNG_FILE, stCkp.uiVrID, pstLocal))
            return Fail(uiRet, "BakCkpMngFile");
    if (stCkp.enUpdateCkpMng & CFG_CKPMNG_LABEL)
        if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_CKP_LABEL_MNG_FILE, stCkp.uiVrID, pstLocal))
            return Fail(uiRet, "LableMngFile");
    return CFG_OK;
}

uint32_t AppendFile(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp, CheckpointFile file,
                    CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    switch (file) {
    case CheckpointFile::Base:
        if (stCkp.enUpdateCkpMng & CFG_CKPMNG_BASE)
            uiRet = CFG_BakBaseCkpFile(pstTrans, stCkp.uiNewBaseCommitId, stCkp.uiVrID, pstLocal);
        return uiRet ? Fail(uiRet, "BakBaseCkpFile") : CFG_OK;
    case CheckpointFile::New:
        uiRet = CFG_BakOneCkpFile(pstTrans, stCkp.uiCrtCommitId, stCkp.uiVrID, pstLocal);
        return uiRet ? Fail(uiRet, "BakOneCkpFile") : CFG_OK;
    case CheckpointFile::Management:
        return AppendManagementFiles(pstTrans, stCkp, pstLocal);
    }
    return CFG_OK;
}

// The trial that a commit asks for, in one of its states; or null.
CFG_TESTRUN_HANDLE *FindTrial(uint32_t uiVrID, const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiState,
                              CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    bool bTrial =
        pstCommit && pstCommit->pstInfo && (pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) == CFG_COMMIT_TRIAL;
    return bTrial && pstTestrun && pstTestrun->enTestrunState == uiState ? pstTestrun : nullptr;
}

// A commit without changes has its labelled checkpoint: its agent is answered.
void EndLabelledCommit(const CFG_COMMIT_CDB_BAK_CB &stHandle, uint32_t uiSlaveRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(stHandle.stRequest, pstLocal);
    if (!pstContext || !pstContext->pMsg) {
        Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
        return;
    }
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    Report(DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal), "GetDomainID");
    if (CFG_SendSaveTestRunCkpOnCommitLabelNotify(uiVrID, pstContext, pstLocal))
        return; // the answer to that carries the commit on

    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "SessionState");
    uint32_t uiInfoCode = CFG_INFO_PLAIN_COMMIT;
    CFG_BeginTestrunOnCommitLabelNotify(uiVrID, pstContext, &uiInfoCode, pstLocal);
    uint32_t uiResult = CFG_GetCommitRetcodeFromMasterAndSlave(stHandle.uiCommitRet, uiSlaveRet);
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, &pstRsp), "CreateCommitRsp");
    if (pstRsp) {
        CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
        Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal), "MsgSend");
    }
    Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "DeleteMsg");
}

} // namespace

uint32_t AppendCheckpoint(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp,
                          std::initializer_list<CheckpointFile> files, CFG_LOCAL_DATA *pstLocal)
{
    if (!stCkp.bSaveCkp)
        return CFG_OK;
    if (uint32_t uiRet =
            CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CKP, &stCkp, sizeof(stCkp), pstLocal))
        return Fail(uiRet, "BakTransCKP");
    for (CheckpointFile file : files)
        if (uint32_t uiRet = AppendFile(pstTrans, stCkp, file, pstLocal))
            return uiRet;
    return CFG_OK;
}

// ---- A commit whose effect was undone

uint32_t CFG_Bakevt_RollbackCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_Bakevt_CommitCDBCompose(pstTrans, pvHandle, pstLocal);
}

uint32_t CFG_Bakevt_RollbackNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(static_cast<CFG_COMMIT_CDB_BAK_CB *>(pvHandle));
    if (uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK; // the caller of the event goes on itself
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstHandle->stRequest, pstLocal);
    return pstContext ? CFG_ContinueRollback(pstContext, pstHandle->uiCommitRet, pstLocal)
                      : Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
}

// ---- A checkpoint that was saved for a label, or for earlier commits in one stage

uint32_t CFG_BakEvt_CommitLabelCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHandle = static_cast<const CFG_COMMIT_CDB_BAK_CB *>(pvHandle);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitCDB");
    const CFG_CKP_UPDATE_REC &stCkp = pstHandle->stCkp;
    CFG_DEBUG("CFG_BakEvt_CommitLabelCompose, Append bak obj(CFG_BACKUP_TYPE_DELETE_CKP), Vs = %u, CreateCkpId = %d, "
              "bDelBase = %d, baseCommitId = %d, DelCkpNum = %d\r\n",
              stCkp.uiVrID, stCkp.uiCrtCommitId, stCkp.bDelFirCkp, stCkp.baseCommitId, stCkp.uiDelCkpNum);
    return AppendCheckpoint(pstTrans, stCkp, {CheckpointFile::New, CheckpointFile::Base, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_CommitLabelNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(static_cast<CFG_COMMIT_CDB_BAK_CB *>(pvHandle));
    if (uiStatus == CFG_BAK_NOTIFY_FAILED || pstHandle->uiOnePhaseCkp)
        return CFG_OK;
    if (!pstHandle->ucUserLabelAct) {
        EndLabelledCommit(*pstHandle, VerdictOfStandby(uiStatus, uiResult), pstLocal);
        return CFG_OK;
    }
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstHandle->stRequest, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    uint32_t uiMode = uiStatus == CFG_BAK_NOTIFY_TIMEOUT ? CFG_UNLOCK_TIMEOUT : CFG_UNLOCK_PLAIN;
    Report(CFG_UnLock(pstContext->uiLrId, pstContext->uiVrId, pstContext->usSessionId, uiMode, pstLocal), "CFG_UnLock");
    DMS_MSG *pstRsp = nullptr; // it is sent there
    CFG_UserLabelCkpActEndProc(pstContext, pstHandle->uiCommitRet, pstLocal, &pstRsp);
    return CFG_OK;
}

// ---- A checkpoint that was saved for a restored virtual system

uint32_t CFG_Bakevt_VsRestoreCkpCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCkp = static_cast<const CFG_CKP_UPDATE_REC *>(pvHandle);
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
    return AppendCheckpoint(pstTrans, *pstCkp, {CheckpointFile::Base, CheckpointFile::New, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_VsRestoreCkpNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> pstCkp(static_cast<CFG_CKP_UPDATE_REC *>(pvHandle));
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
    if (uiStatus != CFG_BAK_NOTIFY_FAILED)
        Report(CFG_UnLock(pstCkp->uiLrID, pstCkp->uiVrID, pstCkp->usSessionID, CFG_UNLOCK_PLAIN, pstLocal),
               "CFG_UnLock");
    return CFG_OK;
}

bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!FindTrial(uiVrID, pstContext, CFG_TESTRUN_IDLE, pstLocal))
        return false;
    CommitContext(pstContext)->uiCkpFlags = CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN;
    uint32_t uiRet = CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid,
                                        CFG_TESTRUN_CKP_FILE, pstLocal);
    Report(uiRet, "SendSaveCkp");
    return !uiRet; // no answer would ever come
}

void CFG_BeginTestrunOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstTestrun = FindTrial(uiVrID, pstContext, CFG_TESTRUN_RUNNING, pstLocal);
    if (!pstTestrun)
        return;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    uint32_t uiSeconds = pstCommit->pstInfo->uiTimeoutLen;
    if (uint32_t uiRet = CFG_TestRun_BeginProc(pstContext->usSessionId, uiSeconds, 0, pstLocal)) {
        *puiInfoCode = CFG_INFO_TESTRUN_NOT_STARTED;
        Fail(uiRet, "TestRun");
        return;
    }
    *puiInfoCode = CFG_INFO_TESTRUN_STARTED;
    if (pstCommit->usEffectMode == CFG_EFFECT_1STAGE)
        CFG_TestRun_StartBroadCast(uiSeconds, pstTestrun, pstLocal);
}
