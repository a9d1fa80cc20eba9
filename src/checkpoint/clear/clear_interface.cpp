/*
 * Starts a clear of interface configuration, keeps a second one out of the same virtual system,
 * and handles its timeouts. A request is checked, then either handed on as an inner request or
 * queued, locked and begun here. The virtual system's CFG_CLEAR_PART_CB carries the state from one
 * message to the next: a usWorksession other than CFG_SESSION_NONE means that a clear is running,
 * so it is set under the lock and reset when the start fails. If a checkpoint is saved first, the
 * start stops there, and the answer or the checkpoint timer continues through GoOnWithClear.
 */
#include "checkpoint/clear/clear_interface.h"

#include "checkpoint/clear/clear_pass.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "session/app_trans.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t BUSY_CLEAR = 6;

struct Requester {
    uint32_t uiLrID, uiVrID;
    uint16_t usSessionId;
};

// What a clear holds of its virtual system.
void ReturnHandle(CFG_CLEAR_PART_CB &stHandle)
{
    // The handle owns the command block. Clearing the pointer keeps the next ReturnHandle from
    // freeing it again, and CFG_SESSION_NONE is what lets CFG_IsDoingClearPartCfg answer false.
    FreeBlock(stHandle.pucCliCmdInfo);
    stHandle.pucCliCmdInfo = nullptr;
    stHandle.usWorksession = CFG_SESSION_NONE;
}

// The lock is held by somebody else: once the request may wait for it.
uint32_t WaitForLock(DMS_MSG *pstReq, const Requester &stRequester, const CFG_CLEAR_IF_CFG_ACTION &stAction,
                     uint32_t uiLockRet, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // A request waits at most once. On its second try the flag is already set, so it skips the
    // queue and gets the refusal below.
    const bool bWaited = AppcfgiHead(pstReq)->usFlag & CFG_APPCFGI_FLAG_QUEUED;
    if (!bWaited && CFG_GetExcludeQueueID(stRequester.uiLrID, stRequester.uiVrID, pstLocal, &usQueueId) == CFG_OK) {
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        if (uint32_t uiRet =
                CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, CFG_CLEAR_LOCK_WAIT_MS, 0, &pstContext))
            return Fail(uiRet, "InsertAppMsg");
        // The mark goes on the message that the queue holds, because
        // CFG_ProcActionClearPartTimeOut copies that one for the second try. Without it the
        // request could wait again and again.
        AppcfgiHead(pstContext->pMsg)->usFlag |= CFG_APPCFGI_FLAG_QUEUED;
        Note("addexqueue", stRequester.usSessionId);
        return CFG_OK;
    }
    CFG_ClearPartCfgLockResult(uiLockRet, stRequester.uiLrID, stRequester.uiVrID, stRequester.usSessionId, &stAction,
                               pstLocal);
    // Only CFG_ERR_SYSTEM_LOCKED is turned into CFG_ERR_SYSTEM_BUSY, with parameters about the
    // lock added. Another lock error goes back as it is.
    if (uiLockRet != CFG_ERR_SYSTEM_LOCKED)
        return uiLockRet;
    CFG_AddSysLockInfoCodeParas(stRequester.uiLrID, stRequester.uiVrID, pstLocal);
    return CFG_ERR_SYSTEM_BUSY;
}

// Changes of a commit in one stage have no checkpoint yet.
bool SaveCheckpointFirst(CFG_WAIT_MSG_BUF *pstContext, const Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    // All three must hold: a commit in one stage exists, there is a base checkpoint, and
    // checkpoints are not off. Otherwise the clear starts without saving one.
    if (!CFG_IsExistOnePhaseCommit(stRequester.uiLrID, stRequester.uiVrID, pstLocal) ||
        !CFG_IsBaseCkpExist(stRequester.uiVrID, pstLocal) || AreCheckpointsOff(pstLocal))
        return false;
    const uint32_t uiRet = CFG_ClearPartCfgSaveCkpProc(pstContext, stRequester.usSessionId, pstLocal);
    Note("SavCkpPreClrCfg", uiRet);
    if (uiRet == CFG_OK)
        return true;
    // The save can fail after its timer has started, for instance when the session state cannot be
    // set. Start then tells the command line at once, and a timer left running would go on with
    // the same clear again.
    if (CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(stRequester.uiVrID, pstLocal))
        CFG_RelTimerStop(&pstHandle->stCkpTimer.hTimer, &pstHandle->stCkpTimer.stPara, pstLocal);
    return false;
}

// The lock is held.
uint32_t Start(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_WAIT_MSG_BUF *pstContext, const Requester &stRequester,
               CFG_LOCAL_DATA *pstLocal)
{
    CFG_CLI_CLEAR_CMD_INFO *pstCmd = nullptr;
    if (uint32_t uiRet = CFG_MakeSendCliClearCmdInfo(pstReq, pstAtom, stRequester.usSessionId, &pstCmd, pstLocal))
        return Fail(uiRet, "MakeSend");
    if (uint32_t uiRet = CFG_ClearPartCfgInitHandle(stRequester.uiLrID, stRequester.uiVrID, stRequester.usSessionId,
                                                    pstContext->uiTransNo, pstCmd, pstLocal)) {
        // CFG_ClearPartCfgInitHandle takes the command block over only when it succeeds, so on
        // failure it is still ours to free. After success ReturnHandle frees it.
        FreeBlock(pstCmd);
        return Fail(uiRet, "InitHandle");
    }
    if (SaveCheckpointFirst(pstContext, stRequester, pstLocal))
        return CFG_OK; // the command line is told behind it
    return Report(CFG_ClearPartCfgNotifyCli(pstContext, pstLocal), "NotifyCli");
}

// Queues the request and begins; what fails leaves nothing behind.
uint32_t Begin(DMS_MSG *pstReq, CMF_ATOM *pstAtom, const CFG_CLEAR_IF_CFG_ACTION &stAction,
               const Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiTransNo = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(stRequester.uiLrID, stRequester.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, CFG_CLEAR_WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    // The save request carries this number to the DBMS component, and
    // CFG_SaveClearCfgCkpTerRspOnCheck finds the context again by the number in the answer. It
    // must be set before Start.
    pstContext->uiTransNo = uiTransNo;
    const auto Forget = [&] { CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal); };
    if (uint32_t uiRet = CFG_ClearPartCfgInitResult(stRequester.uiLrID, stRequester.uiVrID, stRequester.usSessionId,
                                                    stAction.szIfName, pstLocal)) {
        Forget();
        return Fail(uiRet, "ClearIfCfgInit");
    }
    if (uint32_t uiRet = CFG_ClearPartCfgProLock(pstContext, stRequester.uiLrID, stRequester.uiVrID, pstLocal)) {
        Fail(uiRet, "ProcClear");
        // The request leaves this queue before WaitForLock may put it into the one for waiting, so
        // that it does not stand in both.
        Forget();
        return WaitForLock(pstReq, stRequester, stAction, uiRet, pstLocal);
    }
    const uint32_t uiRet = Start(pstReq, pstAtom, pstContext, stRequester, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Undone in reverse: handle, lock, queue entry. If usWorksession stayed set,
    // CFG_ClearPartCfgCheck would refuse later clears of this virtual system as busy.
    if (CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(stRequester.uiVrID, pstLocal))
        ReturnHandle(*pstHandle);
    CFG_UnLock(stRequester.uiLrID, stRequester.uiVrID, stRequester.usSessionId, CFG_UNLOCK_END, pstLocal);
    Forget();
    return uiRet;
}

} // namespace

uint32_t CFG_ActionClearPartCfgProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstAtom || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    Requester stRequester{.usSessionId = CMF_GetSessionID(pstReq)};
    if (uint32_t uiRet =
            DEP_SessionGetDomainIDBySessId(stRequester.usSessionId, &stRequester.uiLrID, &stRequester.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Comes before the choice below, so a clear that is handed on has to pass the same checks as
    // one begun here.
    if (uint32_t uiRet = CFG_ClearPartCfgCheck(stRequester.uiVrID, stRequester.usSessionId, pstLocal))
        return Fail(uiRet, "ClearPartCfgCheck");
    const CFG_CLEAR_IF_CFG_ACTION *pstAction = ClearActionOf(pstAtom);
    if (!pstAction)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetRecData");
    // On the first path no queue entry, lock or handle is taken here; the second takes all three
    // through Begin.
    return IsClearHandedOn(stRequester.usSessionId, pstLocal)
               ? CFG_SendClearIfCfgInnerConfig(stRequester.uiVrID, stRequester.usSessionId, pstAction, pstLocal)
               : Begin(pstReq, pstAtom, *pstAction, stRequester, pstLocal);
}

// ---- May it begin? -----------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgCheck(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The first check that fails decides the error. During a rollback that overlaps a running
    // clear, for example, the requester is told of the rollback. Without a trial handle the clear
    // is refused outright.
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVsId, pstLocal);
    if (!pstTrial)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrun");
    if (IsHeldByUpgrade(usSessionId, pstLocal))
        return Fail(CFG_ERR_SYSTEM_ON_ISSU, "OnIssu");
    if (CFG_IsDoingTestRun(uiVsId, usSessionId, pstLocal)) {
        CFG_DEBUG("Warning, Session %u is testrun !\r\n", pstTrial->usSessionId);
        return Fail(CFG_ERR_IS_TESTRUN, "Testrun");
    }
    if (CFG_IsRollbacking(uiVsId, pstLocal)) {
        CFG_DEBUG("Warning, Rollbacking!\r\n");
        CFG_AddRollbackInfoCodeParas(uiVsId, pstLocal);
        return Fail(CFG_ERR_SYSTEM_BUSY, "Rollback");
    }
    if (uint32_t uiRet = RefuseWhileClearing(uiVsId, pstLocal))
        return uiRet;
    return RefuseWhileAtWork(usSessionId, pstLocal);
}

// The busy parameters and the error report are both done here, which is why CFG_ClearPartCfgCheck
// passes the result on without another Fail.
uint32_t RefuseWhileClearing(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDoingClearPartCfg(uiVsId, pstLocal))
        return CFG_OK;
    CFG_DEBUG("Warning, ClearPartCfgDoing!\r\n");
    CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_CLEAR);
    return Fail(CFG_ERR_SYSTEM_BUSY, "IsClearPart");
}

// CFG_ClearPartCfgInitHandle sets usWorksession and ReturnHandle resets it. A virtual system
// without a handle counts as not clearing.
bool CFG_IsDoingClearPartCfg(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal);
    return pstHandle && pstHandle->usWorksession != CFG_SESSION_NONE;
}

// True only for a NETCONF session that holds neither the user lock nor a session lock. If session
// 12 asks while session 30 has the user lock and 12 has no lock node, the clear is handed on; if
// 12 holds either lock, it begins here. An unknown session gives false.
bool IsClearHandedOn(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession && pstSession->usAgentType == CFG_AGENT_NETCONF &&
           CFG_GetUserLockSession(pstSession->uiLrId, pstSession->uiVrId, pstLocal) != usSessionId &&
           !CFG_GetSessionLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, pstLocal);
}

// Compares with the session that asked for the clear, not with usCliSession, which carries out its
// commits.
bool IsClearingFor(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_CLEAR_PART_CB *pstHandle = pstSession ? CFG_GetCurClearPartHandle(pstSession->uiVrId, pstLocal) : nullptr;
    return pstHandle && pstHandle->usWorksession == usSessionId;
}

// A running trial counts only for a session whose kind bits are all zero. If the session type
// cannot be read, the answer is false, as if no trial were running.
bool CFG_IsDoingTestRun(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVsId, pstLocal);
    uint32_t uiType = 0;
    return pstTrial && pstTrial->enTestrunState == CFG_TESTRUN_RUNNING &&
           DEP_SessionGetSsnTypeBySessId(usSessionId, &uiType) == CFG_OK && (uiType & CFG_SSN_TYPE_KIND_MASK) == 0;
}

// The lock is exclusive and gives CFG_ERR_IS_CLEARPARTCFG as its reason.
// CFG_CheckCommitLockForClearPartCfg looks for that same value in LockEvt, so the two must change
// together.
uint32_t CFG_ClearPartCfgProLock(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLrID, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet =
            CFG_SetLockEvent(pstContext->usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_CLEARPARTCFG, &stReq, pstLocal))
        return Fail(uiRet, "SetLock");
    stReq.IsReLock = 0;
    return Report(CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal), "CFG_Lock");
}

// Two sessions take part: the commit has to come from usCliSession, while the lock is looked up
// under usWorksession. If session 12 asked for the clear and session 40 is its command line, a
// commit from 40 passes when 12 holds the lock, and a commit from 12 itself is refused.
uint32_t CFG_CheckCommitLockForClearPartCfg(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                            CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    if (usSessionId != pstHandle->usCliSession) {
        CFG_DEBUG("CFG_CheckCommitLockForClearPartCfg error usSsnId 0x%x", usSessionId);
        return Fail(CFG_ERR_COMMIT_FAILED, "usCliSession");
    }
    const CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(uiLrID, uiVrID, pstHandle->usWorksession, pstLocal);
    if (!pstLock)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSession");
    // Holding some lock is not enough; it must have been taken for a clear.
    if (pstLock->LockEvt != CFG_ERR_IS_CLEARPARTCFG)
        return Fail(CFG_ERR_COMMIT_FAILED, "uiLockEvt");
    CFG_DEBUG("CFG_CheckCommitLockForClearPartCfg usSessionId 0x%x", usSessionId);
    return CFG_OK;
}

// ---- The command line is told --------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgInitHandle(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                                    CFG_CLI_CLEAR_CMD_INFO *pstCmd, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    // Frees a command block left from an earlier clear before the pointer is overwritten below.
    ReturnHandle(*pstHandle);
    pstHandle->usWorksession = usSessionId;
    pstHandle->uiStartUserCfgId = DEP_VsUserConfigIDGetByVsMode(uiLrID, uiVrID);
    pstHandle->uiWorkTrans = uiTransNo;
    // From here on the handle owns the command block and the caller must not free it.
    pstHandle->pucCliCmdInfo = reinterpret_cast<uint8_t *>(pstCmd);
    pstHandle->uiPassNum = 1;
    // GoOnWithClear and the handling of the checkpoint answer read this value to tell the
    // checkpoint before the clear from the one after.
    pstHandle->usSubFsmState = CFG_CLEAR_FIRST;
    pstHandle->uiMaxClearNum = 0;
    return CFG_OK;
}

// Reached straight from Start, or from GoOnWithClear once the first checkpoint is dealt with.
// CFG_OK means that the transaction has started, not that the clear is done.
uint32_t CFG_ClearPartCfgNotifyCli(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return StartAppTransaction(pstContext, CFG_APP_TRANS_CLEARPART, pstLocal);
}

// ---- Checkpoints -------------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgSaveCkpProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstContext->uiVrId;
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_AllocNewCommitId(uiVrID, &uiCommitId, pstLocal))
        return Fail(uiRet, "AllocNewCommitId");
    const CkpFileName name(uiCommitId);
    CFG_DEBUG("[CLEARCFG]notify dbms save checkpoint %s", name.sz);
    if (uint32_t uiRet =
            CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, name, pstLocal))
        return Fail(uiRet, "SendSaveCkp");
    CFG_TIMER &stTimer = pstHandle->stCkpTimer;
    // The handle travels as the timer's owner, which is how CFG_ClearPartCfgSubTranTimeOut gets
    // back to it. The parameter lives in the handle, so it outlasts this call.
    stTimer.stPara = {.uiEvt = CFG_TIMER_CLEARPART_CKP, .ullOwner = TimerOwnerOf(pstHandle)};
    if (uint32_t uiRet = CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_CLEAR_CKP_MS, &stTimer.stPara, 0,
                                           0, CFG_TIMER_ONCE, pstLocal))
        return Fail(uiRet, "RelTimer");
    // Last step, after the timer has started: if it fails, the caller has to stop the timer, as
    // SaveCheckpointFirst does.
    return CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_CLEARCFG_SAVECKP, pstLocal);
}

uint32_t CFG_ClearPartCfgSubTranTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstPara->ullOwner)
        return Fail(CFG_ERR_PARA_INVALID, "ullOwner");
    const auto &stHandle = *TimerOwner<CFG_CLEAR_PART_CB>(pstPara);
    Note("SavCkpTimeOut", stHandle.usSubFsmState);
    // The request may be gone by now. EndClear is then called without a context, using the virtual
    // system noted in the handle, so that the clear still ends.
    CFG_WAIT_MSG_BUF *pstContext = RequestOfClear(stHandle, pstLocal);
    const uint32_t uiRet = pstContext ? GoOnWithClear(pstContext, CFG_ERR_ROLLBACK_TIMEOUT, pstLocal)
                                      : EndClear(nullptr, stHandle.uiVsId, CFG_ERR_ROLLBACK_TIMEOUT, pstLocal);
    Note("ClearCfgSubTimeout", uiRet);
    return uiRet;
}

// ---- The request has waited too long -----------------------------------------------------------------------

uint32_t CFG_ProcActionClearPartTimeOut(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(pstContext->uiVrId, pstLocal);
    if (!pstHandle) {
        CFG_DEBUG("VS %u has no handle for clearing interfaces.", pstContext->uiVrId);
        return CFG_OK;
    }
    // Two kinds of request time out here. The one that the running clear belongs to ends that
    // clear; another one was only waiting and must leave the running clear alone.
    if (RequestOfClear(*pstHandle, pstLocal) == pstContext)
        return EndClear(pstContext, pstContext->uiVrId, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    // It waited for the lock, perhaps while another clear held it. Tried once more it gets its answer.
    Note("busysTerrsp", pstContext->usSessionId);
    // Copied before the context is deleted, because the message is reached through that context.
    // The copy keeps CFG_APPCFGI_FLAG_QUEUED.
    const Msg copy(CFG_CopyRelMsg(pstContext->pMsg));
    Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal),
           "delete from exqueue");
    if (!copy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    // Sent through the component's normal receive path, so all checks run again. If the lock is
    // free by now the clear begins; if not, the flag makes WaitForLock refuse instead of queueing
    // once more.
    return Report(pstLocal->CompRecv(copy.get(), pstLocal), "timeoutSche");
}
