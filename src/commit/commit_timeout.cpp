/*
 * Settles commits that cannot simply run through: one whose wait has run out, one that meets a
 * locked system, and one that a session makes directly. CFG_SystemBusyProc copies a commit that
 * meets the system's own lock into a timer context, and CFG_SystemBusyTimeOut then checks the lock
 * tick by tick until it runs the commit again or refuses it. The timer in pstLocal->stCommit is
 * the one slot for this, so a second commit is refused meanwhile. Stopping the timer frees the
 * context too, so anything still needed must be copied out first. CFG_AutoCommit takes the direct
 * way, through CFG_CommitSession.
 */
#include "commit/commit_timeout.h"

#include <utility>

#include "backup/execute.h"
#include "commit/commit_effect.h"
#include "commit/commit_end.h"
#include "commit/commit_request.h"
#include "commit/commit_response.h"
#include "commit/pre_commit.h"
#include "commit/trial/testrun.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// With ticks of 500 ms this falls on every tenth tick.
constexpr uint32_t MIDDLE_ANSWER_MS = 5000;

// Stages in which the standby has a copy of the candidate.
constexpr uint32_t STATES_WITH_COPY =
    1u << CFG_SESSION_STATE_COMMIT_EFFECT | 1u << CFG_SESSION_STATE_COMMIT_PERSISTENT |
    1u << CFG_SESSION_STATE_COMMIT_ROLLBACK | 1u << CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES |
    1u << CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI;

// Nobody waits for the event any more. True: the standby was just being given a copy of the candidate.
bool AbandonBackup(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The id is cleared in the context before the lookup, so nothing can reach the transaction
    // through it once it is destroyed below.
    const uint32_t uiTransId = std::exchange(pstContext->uiBakTransId, CFG_TRANS_NONE);
    const CFG_BAK_TRANS *pstTrans =
        uiTransId == CFG_TRANS_NONE ? nullptr : CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans)
        return false;
    // Read before the destroy call, because pstTrans points at the transaction that goes away
    // there.
    const bool bCopy = pstTrans->usEventType == CFG_BAKEVT_CREATE_DEP;
    CFG_PrimaryDestroyBackupTrans(uiTransId, pstLocal);
    return bCopy;
}

// ---- A commit that waits for a busy system ---------------------------------------------------------

CFG_SYSTEM_BUSY_CTX *BusyContext(const CFG_LOCAL_DATA *pstLocal)
{
    // The context is reached through the timer's own parameter, so this works only while the timer
    // is still in its slot.
    const CFG_BASE_TIMER *pstTimer = pstLocal->stCommit.pstSystemBusyTimer;
    return pstTimer ? TimerOwner<CFG_SYSTEM_BUSY_CTX>(&pstTimer->stPara) : nullptr;
}

// Either copy may be null: CFG_StartSystemBusyTimer also comes here when copying a message failed.
void FreeBusyContext(CFG_SYSTEM_BUSY_CTX *pstBusy, CFG_LOCAL_DATA *pstLocal)
{
    for (DMS_MSG *pstCopy : {pstBusy->pstMsg, pstBusy->pstEditRsp})
        if (pstCopy)
            CFG_FreeCommMsg(pstCopy, pstLocal);
    FreeBlock(pstBusy);
}

// The session may have ended while its commit waited; then there is no flag to change.
void SetCommitting(uint16_t usSessionId, bool bOn)
{
    if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId))
        pstSession->uiSsnFlags =
            bOn ? pstSession->uiSsnFlags | CFG_SSNFLAG_COMMITTING : pstSession->uiSsnFlags & ~CFG_SSNFLAG_COMMITTING;
}

// The commit has waited in vain.
uint32_t RefuseBusy(const CFG_SYSTEM_BUSY_CTX &stBusy, CFG_LOCAL_DATA *pstLocal)
{
    // stBusy lies in the context that CFG_StopSystemBusyTimer frees. The session id is therefore
    // copied, and the answer built and sent, before the timer is stopped.
    const uint16_t usSessionId = CfgiHead(stBusy.pstMsg)->usSessionId;
    SetCommitting(usSessionId, false);
    CFG_AddSysLockInfoCodeParas(stBusy.uiLrID, stBusy.uiVrID, pstLocal);
    DMS_MSG *pstRsp =
        CFG_CreateRspMsgTakeInfoCode(stBusy.pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_SYSTEM_BUSY, pstLocal);
    CFG_ClearCDBInfo(usSessionId, pstLocal); // or its next edit would take the refused change along
    if (pstRsp)
        SendCommitRsp(CFG_CommMsgSendIdGet(stBusy.pstMsg), pstLocal->ThisCid, pstRsp, pstLocal);
    else
        Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    // From here on stBusy is gone; only the copied values and pstLocal may be used.
    CFG_StopSystemBusyTimer(pstLocal);
    GoOnWithTrials(pstLocal);
    return CFG_ERR_SYSTEM_BUSY;
}

// Takes its own copies of the request, the edit answer and the sender, empties the slot and then
// runs the commit with those copies. As in RefuseBusy, stBusy must not be touched after the timer
// has been stopped.
uint32_t CommitAgain(const CFG_SYSTEM_BUSY_CTX &stBusy, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(stBusy.pstMsg)->usSessionId;
    SetCommitting(usSessionId, false);
    // The slot is free again before the commit runs: it may have to wait once more.
    Msg request(CFG_CopyRelMsg(stBusy.pstMsg));
    // The waiting request is still in the slot at this point, so RefuseBusy can answer it.
    if (!request)
        return RefuseBusy(stBusy, pstLocal);
    const uint32_t uiAgent = CFG_CommMsgSendIdGet(stBusy.pstMsg);
    DMS_MSG *pstEditRsp = stBusy.pstEditRsp ? CFG_CopyCommMsg(stBusy.pstEditRsp, pstLocal) : nullptr;
    CFG_StopSystemBusyTimer(pstLocal);

    // The commit leaves one of three results: an answer in pstRsp, a mark in uiNoAnswer that none
    // is due from here, or just an error code. For a bare error code a common answer is built from
    // the request. CFG_ERR_WAITCOMMIT is no such error: the commit has gone back to waiting and is
    // answered later.
    uint32_t uiNoAnswer = 0;
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_DoCommitOrgReqOnReady(1, 0, request.get(), pstEditRsp, &uiNoAnswer, pstLocal, &pstRsp);
    if (uiRet && uiRet != CFG_ERR_WAITCOMMIT)
        Fail(uiRet, "DoCommitOrg");
    if (uiNoAnswer)
        Note("CommitOnwait", usSessionId);
    else if (!pstRsp && uiRet && uiRet != CFG_ERR_WAITCOMMIT)
        CFG_CreateCommRspMsg(request.get(), uiRet, pstLocal, &pstRsp);
    if (pstRsp)
        SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    if (pstEditRsp)
        CFG_FreeCommMsg(pstEditRsp, pstLocal);
    // Waiting once more is a normal outcome for the timer, so it is not passed on as a failure.
    return uiRet == CFG_ERR_WAITCOMMIT ? CFG_OK : uiRet;
}

// ---- Commits without a road ------------------------------------------------------------------------

uint32_t CountCommit(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Configuration ids are counted on the active board alone; elsewhere this succeeds without
    // doing anything.
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_UpdateConfigID(uiLrID, uiVrID, 1, pstLocal))
        return Fail(uiRet, "UpdateConfigID");
    CFG_COMMIT_VS_LIST stVsList{};
    // Hands on pstLocal->uiConfigID as it stands after CFG_UpdateConfigID, so the two calls must
    // keep their order. The list filled here is used again for the extra information below.
    CFG_UpdateVsConfigID(usSessionId, pstLocal->uiConfigID, stVsList.auiVsId, &stVsList.uiNum, 0, pstLocal);
    uint32_t uiIsRollback = 0;
    if (uint32_t uiRet = CFG_GetSessionRollback(usSessionId, &uiIsRollback, pstLocal))
        return Fail(uiRet, "GetSessionRollback");
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    // The extra information is left out in one case: the session is rolling back and the current
    // rollback handle of this virtual system belongs to it. A handle held by another session does
    // not count.
    if (!uiIsRollback || !pstRollback || pstRollback->Worksession != usSessionId)
        CFG_UpdateVsConfigExtraInfoAfterCommit(usSessionId, &stVsList, pstLocal);
    return CFG_OK;
}

uint32_t CommitPatch(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The changes in the master atom are taken over before the session itself is committed. A
    // session without one goes straight to the commit.
    if (auto *pstAtom = static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId))) {
        MIM_MasterAtom_UpdateMim(pstAtom, pstLocal);
        MIM_UpdateGlobalMasterAtom(pstAtom, pstLocal);
        NoteUnsaved(pstLocal);
    }
    uint32_t uiRet = CFG_CommitSession(usSessionId, pstLocal);
    if (!uiRet)
        CFG_UpdateMasterCacheFromDimWhiteList(usSessionId, pstLocal); // says itself what fails
    return uiRet;
}

} // namespace

// The stage reached decides the outcome. A commit that is already stored can no longer be undone,
// so it is carried to its end and *puiHandled is set. Any other commit gives up its locks, its
// backup transaction and the standby's copy.
uint32_t CFG_CommitMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return CFG_ERR_PARA_NULLPTR;
    const uint16_t usSessionId = pstContext->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetDomainID");
    const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    uint16_t usExcludeQueue = CFG_QUEUE_NONE;
    CFG_GetExcludeQueueID(uiLrID, uiVrID, pstLocal, &usExcludeQueue);
    // An SNMP session whose message waits in the excluded queue is left as it is: no lock is
    // released and *puiHandled stays untouched.
    if (pstSession->usAgentType == CFG_AGENT_SNMP && pstContext->stWaitPara.usQueueID == usExcludeQueue)
        return CFG_OK;
    if (!CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "LrID");

    // Copied before ReleaseCommit runs, so that the test for the standby's copy further down uses
    // the stage in which the time ran out.
    const uint16_t usState = pstSession->usState;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext); // one that waits for its lock has not begun
    if (usState == CFG_SESSION_STATE_COMMIT_PERSISTENT && pstCommit && pstCommit->uiStored) {
        *puiHandled = 1; // it is in force, and says so when its last step is over
        return pstCommit->pstCommitAfter ? EndWithoutCommitAfter(pstContext, pstLocal) : CFG_OK;
    }
    if (pstCommit && IsStoredWithoutAnswer(*pstContext)) {
        *puiHandled = 1;
        return GoOnWithoutAnswer(pstContext, pstLocal);
    }
    // Reached only when neither of the two cases above has taken over the commit.
    ReleaseCommit(usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal);
    // AbandonBackup must stay on the left of the ||. On the right it would be skipped whenever the
    // state alone gives the answer, and the backup transaction would live on.
    const bool bCopied = AbandonBackup(pstContext, pstLocal) || CFG_SsnStateIsOneOf(usState, STATES_WITH_COPY);
    if (pstCommit) {
        // The reason tells the two cases apart: a time-out if the standby had a copy or was being
        // given one, a missing record if it had none.
        CFG_EndStandbyDepository(pstContext, bCopied ? CFG_ERR_MSG_PROC_TIME_OUT : CFG_ERR_RECORD_NOT_EXIST, pstLocal);
        PerfEndCommit(pstLocal);
    }
    GoOnWithTrials(pstLocal);
    return CFG_OK;
}

uint32_t CFG_SystemBusyProc(uint16_t usSessionId, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Waiting is worth it only for the system's own lock. If somebody else holds it, the commit is
    // refused at once, and CFG_SystemBusyTimeOut does the same if that happens later.
    if (!CFG_IsLockedBySysSsn(uiLrID, uiVrID, pstLocal)) {
        CFG_DEBUG("[Commit] System busy due to other user lock.");
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        return CFG_ERR_SYSTEM_BUSY;
    }
    if (uint32_t uiRet = CFG_StartSystemBusyTimer(CFG_SYSTEM_BUSY_PERIOD, uiLrID, uiVrID, pstMsg, pstEditRsp, pstLocal))
        return Fail(uiRet, "StartSystem");
    // Sent only once the timer runs, so a commit that could not be put in the slot gets no notice
    // of waiting.
    CFG_SendLongtimeMidRsp(pstMsg, CFG_INFOCODE_NONE, pstLocal);
    return CFG_ERR_WAITCOMMIT;
}

// Fills the single slot. The messages are copied because they must outlast this call by many
// ticks. CFG_SystemBusyTimeOut reckons with CFG_SYSTEM_BUSY_PERIOD and not with uiPeriod, so
// another period would shift its limits.
uint32_t CFG_StartSystemBusyTimer(uint32_t uiPeriod, uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstMsg,
                                  DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stCommit.pstSystemBusyTimer) {
        CFG_DEBUG("[Commit] System has already a system busy task to be done.");
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        return CFG_ERR_SYSTEM_BUSY;
    }
    auto *pstBusy = NewBlock<CFG_SYSTEM_BUSY_CTX>(pstLocal);
    if (!pstBusy)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstSysBusyContext");
    *pstBusy = {uiLrID, uiVrID, 0, CFG_CopyCommMsg(pstMsg, pstLocal),
                pstEditRsp ? CFG_CopyCommMsg(pstEditRsp, pstLocal) : nullptr};
    uint32_t uiRet = CFG_OK;
    // A missing edit answer is a failure only if the caller gave one to copy.
    if (!pstBusy->pstMsg || (pstEditRsp && !pstBusy->pstEditRsp))
        uiRet = Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    else if (!(pstLocal->stCommit.pstSystemBusyTimer =
                   CFG_CreateNStartLoopTimer(CFG_TIMER_SYSTEM_BUSY, uiPeriod, pstBusy, pstLocal)))
        uiRet = Fail(CFG_ERR_START_TIMER_FAILED, "SysBusyTimer");
    if (uiRet) {
        // No timer runs on any path to here and the slot is still null, so the context can be
        // freed directly.
        FreeBusyContext(pstBusy, pstLocal);
        return uiRet;
    }
    CFG_DEBUG("[Commit] Start system busy timer.");
    return CFG_OK;
}

uint32_t CFG_StopSystemBusyTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    // The context must be fetched before the slot is emptied, since BusyContext finds it through
    // the timer there.
    CFG_SYSTEM_BUSY_CTX *pstBusy = BusyContext(pstLocal);
    CFG_BASE_TIMER *pstTimer = std::exchange(pstLocal->stCommit.pstSystemBusyTimer, nullptr);
    if (!pstTimer) {
        CFG_DEBUG("[Commit] Stop system busy timer: there is not a timer");
        return CFG_OK;
    }
    CFG_DEBUG("CFG_StopSystemBusyTimer will stop a timer");
    // The timer is stopped before its block is freed, and the context goes last.
    CFG_StopTimer(pstTimer, pstLocal);
    FreeBlock(pstTimer);
    if (pstBusy)
        FreeBusyContext(pstBusy, pstLocal);
    CFG_DEBUG("[Commit] Stop system busy timer.\r\n");
    return CFG_OK;
}

// One tick of the wait. RefuseBusy and CommitAgain free the timer and its context, so each call to
// them is also the return from here.
uint32_t CFG_SystemBusyTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[Commit] System busy timeout process start...");
    if (!pstLocal->stCommit.pstSystemBusyTimer) {
        CFG_DEBUG("[Commit] Stop system busy timer, but there is not a timer.");
        return CFG_OK;
    }
    CFG_SYSTEM_BUSY_CTX *pstBusy = BusyContext(pstLocal);
    if (!pstBusy || !pstBusy->pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    // The limit is tested before the lock. Ticks come every 500 ms, so the lock is last looked at
    // on tick 19, after 9.5 s, and tick 20 refuses the commit at 10 s even if the lock has just
    // become free.
    if (++pstBusy->uiTick >= CFG_SYSTEM_BUSY_TICKS) {
        CFG_DEBUG("[Commit] System busy 10s timeout, and still busy.");
        return RefuseBusy(*pstBusy, pstLocal);
    }
    // Tick 10 gives 10 * 500 = 5000, which divides evenly, so a notice goes out after 5 s. Tick 20
    // would be the next, but it has been refused above.
    if (pstBusy->uiTick * CFG_SYSTEM_BUSY_PERIOD % MIDDLE_ANSWER_MS == 0)
        CFG_SendLongtimeMidRsp(pstBusy->pstMsg, CFG_INFOCODE_NONE, pstLocal);
    CFG_LOCK_CB *pstLock = nullptr;
    // After a failed lookup the timer is left running, and the next tick tries again until the
    // limit is reached.
    if (uint32_t uiRet = CFG_WhoLockRDB(pstBusy->uiLrID, pstBusy->uiVrID, pstLocal, &pstLock))
        return Fail(uiRet, "WhoLockRDB");
    // The lock is free when it has neither shared nor exclusive holders.
    if (pstLock->usShareNum == 0 && pstLock->usExclusiveNum == 0)
        return CommitAgain(*pstBusy, pstLocal);
    if (CFG_IsLockedBySysSsn(pstBusy->uiLrID, pstBusy->uiVrID, pstLocal)) {
        CFG_DEBUG("[Commit] System is still busy, and wait next timeout.");
        return CFG_OK;
    }
    CFG_DEBUG("[Commit] System is still busy due to other user lock.");
    return RefuseBusy(*pstBusy, pstLocal);
}

// Steps after the commit run even when it failed, except for the counting. The caller gets the
// result of the commit alone; a later failure shows up only in the diagnosis.
uint32_t CFG_AutoCommit(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiRet = DEP_SessionIsPatchMim(usSessionId) ? CommitPatch(usSessionId, pstLocal)
                                                        : CFG_CommitSession(usSessionId, pstLocal);
    if (uiRet)
        DropCandidate(usSessionId, pstLocal); // the next command must not take the failed one along
    uint32_t uiLater = uiRet ? CFG_OK : CountCommit(usSessionId, uiLrID, uiVrID, pstLocal);
    // A new candidate is made after success and failure alike. If CountCommit has already failed,
    // its code is the one kept for the diagnosis.
    if (uint32_t uiCdbRet = CFG_CreateCDB2Session(usSessionId, pstLocal))
        uiLater = uiLater ? uiLater : Fail(uiCdbRet, "CreateCDB2Session");
    ForgetCommittedEdits(usSessionId, pstLocal);
    if (uiRet || uiLater)
        CMF_Diag(pstLocal->ThisCid, uiRet ? uiRet : uiLater, "Ssn %u auto commit finished", usSessionId);
    return uiRet;
}

// The order is configuration point, database, index. The point is made while candidate and running
// data still differ, and it is taken back if the database commit fails; the index follows only
// after the database.
uint32_t CFG_CommitSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiRdbId))
        return Fail(uiRet, "GetDBIDBy");
    const bool bReplay = pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT;
    bool bPoint = false;
    if (uiCdbId != CFG_DB_NONE && IsActiveBoard(pstLocal)) {
        if (pstLocal->CompState != CFG_COMP_STATE_DATA_READY) {
            const CFG_SAVE_DETECTION &stDetection = pstLocal->stFile.stDetection;
            CFG_DEBUG("CFG_CommitSession: needSave:%u, retreatType:%u, agingCycle:%u.\r\n", stDetection.usNeedSave,
                      stDetection.usRetreatType, stDetection.usAgingCycle);
            NoteUnsaved(pstLocal);
        }
        if (SessionKind(*pstSession) != CFG_SSN_KIND_BUILDRUN && !bReplay) {
            TellPointsOfTrial(pstSession->uiVrId, false, pstLocal);
            // CMF_CreateConfigPoint can succeed without making a point. Comparing the last point
            // before and after shows whether there is one to delete later; without that check a
            // failed commit would delete an older point.
            const uint32_t uiLast = CMF_DBDiff_GetLastPoint(0, pstLocal); // points may be forbidden
            Report(CMF_CreateConfigPoint(uiCdbId, uiRdbId, usSessionId, pstLocal), "CrtPoint4Ssn");
            bPoint = CMF_DBDiff_GetLastPoint(0, pstLocal) != uiLast;
        }
    }
    if (uint32_t uiRet = CMF_TPC_CommitCDB(usSessionId, 1, pstLocal->uiVsMode)) {
        // After a failed commit the index changes prepared for this session are dropped, so they
        // do not outlive it.
        CMF_IndexDrop(usSessionId, uiRdbId, uiCdbId, pstLocal);
        if (bPoint)
            CFG_DeleteLastConfigPoint(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
        return Fail(uiRet, "CommitCDB");
    }
    return Report(CMF_IndexCommit(usSessionId, uiRdbId, uiCdbId, bReplay, pstLocal), "IndexCommit");
}
