/*
 * Decides whether a session keeps its configuration lock once an edit is over, and ends that lock
 * together with the timer that waits for its commit. The end of an edit either gives both back
 * through CFG_LockPolicyEdit_ReleaseRes or keeps the lock and starts the timer, while a discard
 * gives both back. A session without an edit lock passes through the discard and the edit's end
 * untouched, with CFG_OK.
 */
#include "session/lock/edit_lock.h"

#include "commit/edit/edit_end.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

constexpr uint8_t PHASE_ROLLBACK = 0x40; // original request, with the mark that it goes on undoing
constexpr uint32_t ROLLBACK_DATA_LEN = 4;

bool IsFromOurselves(const CFG_WAIT_MSG_BUF *pstContext, const CFG_LOCAL_DATA *pstLocal)
{
    return IsOwnId(pstContext->uiSendId, pstLocal);
}

} // namespace

uint16_t CFG_GetWaitCommitTimerSessionID(CFG_LOCAL_DATA *)
{
    // The timer leads to its session through its owner, so no timer, or one without an owner,
    // gives CFG_SESSION_NONE.
    const auto *pstPara = static_cast<const CFG_TIMER_PARA *>(DEP_WaitCommitTimerGet());
    const auto *pstSession = pstPara ? TimerOwner<CFG_SESSION_CB>(pstPara) : nullptr;
    return pstSession ? pstSession->usSsnId : CFG_SESSION_NONE;
}

uint32_t CFG_LockPolicyEdit_ReleaseRes(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    // Without the domain the lock can't be found, so a failed lookup returns before either the
    // lock or the timer is touched.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // A failed unlock is only reported; the timer has to stop in either case.
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    CFG_StopWaitCommitTimer(usSessionId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_LockPolicyEdit_Discard(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockPolicyEdit");
    const uint16_t usSessionId = pstContext->usSessionId;
    if (!CFG_IsEditConfigLock(usSessionId, pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_LockPolicyEdit_ReleaseRes(usSessionId, pstLocal))
        return Fail(uiRet, "ReleaseRes");
    // Only a request that the component sent to itself also puts the session back to READY here.
    if (!IsFromOurselves(pstContext, pstLocal))
        return CFG_OK;
    return Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "UpdateSession");
}

uint32_t CFG_LockPolicyEdit_EditerExit(uint32_t uiEditResult, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockPolicyEdit");
    const uint16_t usSessionId = pstContext->usSessionId;
    if (!CFG_IsEditConfigLock(usSessionId, pstLocal))
        return CFG_OK;
    uint32_t uiEmpty = 0;
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiEmpty))
        return Fail(uiRet, "IsNullDepository");
    // A failed edit, or one that leaves the session with nothing to commit, has no reason to keep
    // others out.
    if (uiEditResult || uiEmpty) {
        CFG_LockPolicyEdit_ReleaseRes(usSessionId, pstLocal);
        return CFG_OK;
    }
    // The session keeps its lock here, but no timer limits the wait for its commit.
    if (DEP_SessionIsConfigInit(usSessionId))
        return CFG_OK;
    return Report(CFG_StartWaitCommitTimer(usSessionId, pstLocal), "StartWait");
}

uint32_t CFG_MakeAndSendEditConfigRollBackMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditRollBack");
    // Sender and receiver are both this component, and the request's transaction number is kept,
    // so the rollback goes on as part of the same transaction.
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, ROLLBACK_DATA_LEN);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    pstHead->ucMsgType = static_cast<uint8_t>(pstContext->usMsgType);
    pstHead->usSessionId = pstContext->usSessionId;
    pstHead->uiSenderId = pstLocal->ThisCid;
    pstHead->usTransType = PHASE_ROLLBACK;
    pstHead->usDataLen = ROLLBACK_DATA_LEN;
    return Report(CFG_MsgSend(pstLocal->ThisCid, pstMsg, pstLocal), "CFG_MsgSend");
}
