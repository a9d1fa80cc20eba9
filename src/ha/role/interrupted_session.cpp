#include "ha/role/interrupted_session.h"

#include "checkpoint/rollback/rollback_end.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/local_data.h"
#include "frame/state/vs_handle.h"
#include "ha/role/take_over_lock.h"
#include "restore/replay/auto_execution.h"
#include "session/candidate.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t CONFIGURATION_LOST = 341; // information code

void ShowLockFailure(const char *szWhat, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s\r\n(HA-ROLE: %u, SESSION-ID: %u, PRI-LOCK-EVT: %u)", szWhat, pstLocal->stBackupCb.HaRole,
              pstLocal->stBackupCb.PromtPrimarySession, pstLocal->stBackupCb.PromtPrimaryLockEvt);
}

void UnlockTemporarySession(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stBackupCb.PromtPrimarySession == CFG_SESSION_NONE)
        return;
    const uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    Report(CFG_UnLock(uiLrID, uiVrID, pstLocal->stBackupCb.PromtPrimarySession, CFG_UNLOCK_END, pstLocal),
           "CFG_UnLock");
}

uint32_t Remember(VEC_VECTOR *pstEntries, const CFG_SESSION_CB *pstSession, bool bCommit, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ERR_MALLOC_FAILED;
    if (Block<CFG_PROMPT_PRIMARY_REC> pstEntry{NewBlock<CFG_PROMPT_PRIMARY_REC>(pstLocal)}) {
        pstEntry->uiNeedCommit = bCommit;
        pstEntry->uiNeedRollback = !bCommit;
        pstEntry->uiLrID = pstSession->uiLrId;
        pstEntry->uiVrID = pstSession->uiVrId;
        pstEntry->usSessionId = pstSession->usSsnId;
        if (VEC_VectorSetNoDel(pstEntries, pstEntry.get()) != UINT32_MAX) {
            pstEntry.release();
            return CFG_OK;
        }
        uiRet = CFG_ERR_BASE;
    }
    CFG_DEBUG("CONFIG_LOCK_ERR_ON_PROMPT_PRIMARY\r\n(HA-ROLE: %u, SESSION-ID: %u, VRID %u %s)",
              pstLocal->stBackupCb.HaRole, pstSession->usSsnId, pstSession->uiVrId,
              bCommit ? "NEED-COMMIT" : "NEED-ROLLBACK");
    return uiRet;
}

// A commit that had not begun to take effect is given up; the session rests again.
void GiveUpPreCommit(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstSession->usSsnId;
    CFG_PrecommitAfterPromptPrimary(pstSession, pstLocal);
    CFG_UpdateSessionState(
        usSessionId, CFG_IsSysResvSession(pstSession) ? CFG_SESSION_STATE_READY : CFG_SESSION_STATE_IDLE, pstLocal);
    CFG_UpdateSessionTransFlag(usSessionId, 0, pstLocal);
    CFG_ResetSessionInfo(usSessionId, pstLocal);
}

void SweepSession(VEC_VECTOR *pstEntries, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal);
    if (!pstRollback)
        Note("PromRoll", pstSession->uiVrId);
    // What the rollback's helper was doing, the rollback does again.
    const bool bHelper = pstRollback && pstRollback->TempSessionForCli == pstSession->usSsnId;
    switch (pstSession->usState) {
    case CFG_SESSION_STATE_PRE_COMMIT:
        Note("PromPreCommit", pstSession->usSsnId);
        if (!bHelper)
            GiveUpPreCommit(pstSession, pstLocal);
        break;
    case CFG_SESSION_STATE_COMMIT_EFFECT:
    case CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES:
    case CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI:
        Note("PromCommitEff", pstSession->usSsnId);
        if (!bHelper)
            Report(CFG_CommitAfterPromptPrimary(pstEntries, pstSession, pstLocal), "NeedCommit");
        break;
    case CFG_SESSION_STATE_ROLLBACK_FIR:
    case CFG_SESSION_STATE_ROLLBACK_SEC:
        if (!pstRollback || pstRollback->Worksession != pstSession->usSsnId) {
            CFG_UpdateSessionState(pstSession->usSsnId, CFG_SESSION_STATE_IDLE, pstLocal);
            break;
        }
        Note("PromRollback", pstSession->usSsnId);
        Report(CFG_RollbackAfterPromptPrimary(pstEntries, pstSession, pstLocal), "NeedRollback");
        break;
    }
}

void EndUserCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DropCandidate(usSessionId, pstLocal);
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_IDLE, pstLocal), "UpdateSession");
    CFG_DEBUG("Switchover commit end(sessionID = %u).\r\n", usSessionId);
}

// The commit was the rollback's own: the rollback goes on with its check.
uint32_t CheckRollback(const CFG_ROLLBACK_HANDLE &stRollback, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstWork = nullptr;
    if (uint32_t uiRet = DEP_GetSession(stRollback.Worksession, &pstWork))
        return Fail(uiRet, "GetSession");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(pstWork->uiLrId, pstWork->uiVrId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet =
            CFG_GetMsgContext(usQueueId, stRollback.Worksession, stRollback.WorkTrans, pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    return Report(CFG_RollbackCheckAfterPromptPrimary(pstContext, pstWork, pstLocal), "RollbackCheck");
}

} // namespace

uint32_t CFG_LockAfterPromptPrimary(DMS_MSG *pstHaMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    auto Free = [pstLocal](VEC_VECTOR *pstEntries) { CFG_FreePromptPrimaryVec(pstEntries, pstLocal); };
    std::unique_ptr<VEC_VECTOR, decltype(Free)> pstEntries(
        VEC_VectorInit_F(CFG_PROMPT_PRIMARY_VEC_SIZE, __FILE__, __LINE__), Free);
    if (!pstEntries)
        return Fail(CFG_ERR_MALLOC_FAILED, "VectorInit");
    if (uint32_t uiRet = CFG_GetSessionStateInfo4PromptPrimary(pstEntries.get(), pstLocal))
        return Fail(uiRet, "GetSession");
    if (uint32_t uiRet = CFG_ExecLockOnPromptPrimary(pstHaMsg, pstEntries.get(), pstLocal)) {
        ShowLockFailure("CONFIG_LOCK_ERR_ON_PROMPT_PRIMARY", pstLocal);
        return Fail(uiRet, "ExecLockOn");
    }
    if (uint32_t uiRet = CFG_StartTimerForPromptPrimaryLock(pstEntries.get(), pstLocal)) {
        pstEntries.reset();
        UnlockTemporarySession(pstLocal);
        ShowLockFailure("START_TIMER_ERR_ON_PROMPT_PRIMARY", pstLocal);
        return uiRet;
    }
    pstEntries.release(); // the timer has it
    pstLocal->enSchMode = CFG_SCH_READ_FIRST;
    return CFG_OK;
}

uint32_t CFG_GetSessionStateInfo4PromptPrimary(VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = DEP_GetMinSessionByCond(0);
    while (pstSession) {
        const uint16_t usSessionId = pstSession->usSsnId;
        CFG_DEBUG("[CFG_GetSessionStateInfo4PromptPrimary] Session id %d, State %d, VRID %u\r\n", usSessionId,
                  pstSession->usState, pstSession->uiVrId);
        SweepSession(pstEntries, pstSession, pstLocal);
        pstSession = usSessionId + 1 < CFG_SESSION_NONE ? DEP_GetMinSessionByCond(usSessionId + 1) : nullptr;
    }
    return CFG_OK;
}

void CFG_PrecommitAfterPromptPrimary(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEmpty = 0;
    if (DEP_SessionIsNullDepository(CFG_SESSION_NONE, &uiEmpty) == CFG_OK && !uiEmpty)
        return;
    const uint32_t uiAgent = pstSession->uiAgentId;
    if (!IsOwnId(uiAgent, pstLocal))
        CFG_NotifyInfoMsg2AgentByPID(uiAgent, CFG_SESSION_NONE, CONFIGURATION_LOST, nullptr, pstLocal);
    CFG_DEBUG("The %s's configuration have lost ! Agent = 0x%08x, SessionID = %u", pstSession->aucUserName, uiAgent,
              CFG_SESSION_NONE);
    Note("LostCfg4Ssn", uiAgent);
}

uint32_t CFG_CommitAfterPromptPrimary(VEC_VECTOR *pstEntries, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    return Remember(pstEntries, pstSession, true, pstLocal);
}

uint32_t CFG_RollbackAfterPromptPrimary(VEC_VECTOR *pstEntries, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    return Remember(pstEntries, pstSession, false, pstLocal);
}

uint32_t CFG_CommitTerRspOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    if (!IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal))
        return CFG_OK;
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    if (usSessionId < CFG_FIRST_USER_SESSION)
        ReturnReservedSession(usSessionId, pstLocal);
    else
        EndUserCommit(usSessionId, pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstRollback || pstRollback->TempSessionForCli != usSessionId)
        return CFG_OK;
    const uint32_t uiRet = CheckRollback(*pstRollback, pstLocal);
    // Its command line went with the old master.
    if (DEP_GetSessionCB(usSessionId) &&
        Report(CFG_DeleteSessionByID(usSessionId, pstLocal), "DeleteSession") == CFG_OK)
        CFG_BackupSessionDeletion(usSessionId, "MasterBakDelSession.", pstLocal);
    return uiRet;
}

uint32_t CFG_CommitTerRspOnFailover(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return pstMsg && pstLocal && ppstRsp ? CFG_OK : CFG_ERR_PARA_NULLPTR;
}
