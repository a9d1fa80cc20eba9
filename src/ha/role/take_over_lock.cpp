/*
 * Holds locks over a take-over and goes on with commits and rollbacks that were cut short.
 * CFG_ExecLockOnPromptPrimary locks for each interrupted session, or for one temporary session if
 * no such lock is had, and notes which in PromtPrimaryLockEvt. It must run before
 * CFG_StartTimerForPromptPrimaryLock, whose loop timer carries the entries to
 * CFG_PromptPrimaryLockTimeout. Each tick there does nothing until the partners are ready, then
 * resumes the sessions or drops the temporary lock, and stops the timer. The uiLocked flag of an
 * entry tells whether the entry still has to release its lock.
 */
#include "ha/role/take_over_lock.h"

#include <utility>

#include "backup/standby/rebuild.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback_end.h"
#include "commit/commit_context.h"
#include "commit/commit_effect.h"
#include "commit/commit_end.h"
#include "commit/commit_response.h"
#include "commit/edit/edit_response.h"
#include "commit/pre_commit.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/queue/queue_schedule.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "ha/role/interrupted_session.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/helpers/application.h"
#include "platform/model/result_table.h"
#include "session/config_init_all.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

// 3600000 ms are 3600 s, so a commit that is sent again may wait in the queue for one hour.
constexpr uint32_t COMMIT_WAIT_MS = 3600000;
constexpr uint16_t COMMIT_LEN = 16;
// Two bits, 0x400 and 0x004, that are set together. They are added with OR, so flags already there
// stay: 0x001 becomes 0x405.
constexpr uint32_t RESENT_COMMIT = 0x404; // flags of the session

using Entry = CFG_PROMPT_PRIMARY_REC;

// Where the component itself is at home.
std::pair<uint32_t, uint32_t> OwnDomain()
{
    const uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    return {uiLrID, uiVrID};
}

// A null vector counts as empty and empty slots are skipped, so the callers need no checks of
// their own. The step may free its entry, since the slot is not read again after the call.
template <class Step> void EachEntry(const VEC_VECTOR *pstEntries, Step step)
{
    for (uint32_t uiAt = 0; pstEntries && uiAt < pstEntries->uiActive; ++uiAt)
        if (auto *pstEntry = static_cast<Entry *>(pstEntries->ppvIndex[uiAt]))
            step(*pstEntry);
}

// The flag is cleared before the call, so a second Unlock of the same entry does nothing, even if
// the first one failed. Several paths may therefore call it for one entry.
void Unlock(Entry &stEntry, CFG_LOCAL_DATA *pstLocal)
{
    if (!std::exchange(stEntry.uiLocked, 0))
        return;
    Report(CFG_UnLock(stEntry.uiLrID, stEntry.uiVrID, stEntry.usSessionId, CFG_UNLOCK_END, pstLocal), "unLockErrSsn");
}

// ---- Taking the locks

uint32_t TakeLock(uint16_t usSessionId, uint8_t ucType, uint32_t uiEvt, uint32_t uiLrID, uint32_t uiVrID,
                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, ucType, uiEvt, &stReq, pstLocal))
        return uiRet;
    // Set after CFG_SetLockEvent, so that they hold whatever that call has put into the request.
    // The take-over runs in one call and cannot stand still for a lock.
    stReq.IsReLock = 0;
    stReq.IsWait = 0;
    CFG_DEBUG("There is a prompt primary session %u for lock, LockEvt 0x%x, VRID %u ... \r\n", usSessionId, uiEvt,
              uiVrID);
    return CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal);
}

// Nothing was in flight: one session keeps changes away until the partners are there.
uint32_t LockForAll(DMS_MSG *pstHaMsg, CFG_LOCAL_DATA *pstLocal)
{
    const auto [uiLrID, uiVrID] = OwnDomain();
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstHaMsg), pstLocal, uiLrID, uiVrID, &usSessionId))
        return Fail(uiRet, "CrtSsn4Vr");
    // A refused lock is only reported. The session is recorded all the same, so that UnlockForAll
    // finds and deletes it later.
    Report(TakeLock(usSessionId, CFG_LOCK_SHARED, CFG_ERR_PRO_PRI_LOCK, uiLrID, uiVrID, pstLocal), "SetLockErrSsn");
    pstLocal->stBackupCb.PromtPrimarySession = usSessionId;
    pstLocal->stBackupCb.PromtPrimaryLockEvt = CFG_PROMPT_LOCK_TEMP;
    return CFG_OK;
}

void UnlockForAll(CFG_LOCAL_DATA *pstLocal)
{
    const auto [uiLrID, uiVrID] = OwnDomain();
    // Taking the number out of the field makes a second call harmless. The lock is released before
    // its session is deleted, as the release still names that session.
    const uint16_t usSessionId = std::exchange(pstLocal->stBackupCb.PromtPrimarySession, CFG_SESSION_NONE);
    if (usSessionId == CFG_SESSION_NONE)
        return;
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    Report(CFG_DeleteSessionByID(usSessionId, pstLocal), "DeleteSession");
}

// ADM must have its data in every case. DBMS may lag behind if the policy lets commits go before
// it: with ADM ready and DBMS at 0, the result is CommitsGoBeforeBuildrun.
bool ArePartnersReady(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->AdmState == CFG_PARTNER_DATA_READY &&
           (pstLocal->DbmsState == CFG_PARTNER_DATA_READY || CommitsGoBeforeBuildrun(pstLocal->stPolicy));
}

// ---- Going on with what the old master had begun

void ResumeCommit(Entry &stEntry, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DBG_Report(0, stEntry.uiVrID, 0, 0, "CfgContCommit", __FILE__, __LINE__, __func__);
    CFG_DEBUG("[ROLLBACK]continue commit after prompt primary...");
    // Cleared before the attempt, so a later tick that comes back for another entry does not send
    // this commit twice.
    stEntry.uiNeedCommit = 0;
    if (uint32_t uiRet = CFG_ReSendCommitMsgForPromptPrimary(stEntry.usSessionId, pstLocal)) {
        CFG_DEBUG("Resend of the commit of session %u failed, 0x%x\r\n", stEntry.usSessionId, uiRet);
        return Unlock(stEntry, pstLocal);
    }
    // Otherwise CFG_FreePromptPrimaryVec would release the lock while the commit is still running.
    stEntry.uiLocked = 0; // the commit has the lock now
    CFG_CfgInitSetCommitFlagAfterPromptPrimary(stEntry.usSessionId, pstLocal);
}

// Three things must hold: the process is known, it has a partner node, and its state is at least
// connected. CliState is set to 0 in the take-over, so only a new notice can satisfy the last one.
bool IsCliReady(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCli = CFG_GetPartnerCompCliPid(pstLocal);
    return uiCli && CFG_SearchPartnerNode(uiCli, nullptr, pstLocal) && pstLocal->CliState >= CFG_PARTNER_CONNECTED;
}

void ResumeRollback(Entry &stEntry, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    stEntry.uiNeedRollback = 0;
    // Without a rollback handle for this virtual system there is nothing to go on with, so only
    // the lock is given back.
    if (!CFG_GetCurRollbackHandle(stEntry.uiVrID, pstLocal)) {
        CFG_DEBUG("CFG NULL PTR");
        return Unlock(stEntry, pstLocal);
    }
    const uint32_t uiRet = CFG_ActionRollbackAfterPromptPrimary(pstSession, pstLocal);
    if (!uiRet) {
        // The rollback that has started keeps the lock, as with a resumed commit, and the entry
        // must not release it any more.
        stEntry.uiLocked = 0;
        return;
    }
    DMS_MSG *pstRsp = nullptr;
    // Closes the rollback with the error that kept it from starting. No request is passed, as none
    // exists on this board, and the answer it makes is discarded.
    CFG_RollbackEnd(nullptr, stEntry.uiVrID, uiRet, pstLocal, &pstRsp);
    Msg owned(pstRsp); // who asked for the rollback went with the old master
    Fail(uiRet, "Rollback");
    Unlock(stEntry, pstLocal);
}

// What an edit that commits at once is answered with at its end.
uint32_t KeepEditAnswer(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    const uint32_t uiRet = CFG_CreateEditConfigRspOnReady(pstReq, CFG_OK, pstLocal, &pstRsp);
    Msg owned(pstRsp);
    return uiRet ? uiRet : CFG_SetEditInfoMsg2CommitContext(pstContext, pstRsp, pstLocal);
}

} // namespace

// ---- The lock of a switch-over

uint32_t CFG_ExecLockOnPromptPrimary(DMS_MSG *pstHaMsg, VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal)
{
    // Forgets any number from an earlier take-over, so that UnlockForAll cannot release a session
    // that does not belong to this one.
    pstLocal->stBackupCb.PromtPrimarySession = CFG_SESSION_NONE;
    bool bLocked = false;
    EachEntry(pstEntries, [&](Entry &stEntry) {
        // An entry that needs no commit is taken for a rollback.
        const uint32_t uiEvt = stEntry.uiNeedCommit ? CFG_ERR_IS_COMMIT : CFG_ERR_IS_ROLLBACK;
        if (uint32_t uiRet =
                TakeLock(stEntry.usSessionId, CFG_LOCK_EXCLUSIVE, uiEvt, stEntry.uiLrID, stEntry.uiVrID, pstLocal)) {
            // One refused lock does not stop the others; this entry just keeps uiLocked as it was.
            Fail(uiRet, "SetLockErrSsn");
            return;
        }
        Note("PromLock", uiEvt);
        stEntry.uiLocked = 1;
        bLocked = true;
    });
    // One granted lock is enough to do without the temporary session: with two entries, one
    // refused and one granted, the mode is CFG_PROMPT_LOCK_SESSIONS. With none granted, or no
    // entries at all, LockForAll steps in.
    if (!bLocked)
        return LockForAll(pstHaMsg, pstLocal);
    pstLocal->stBackupCb.PromtPrimaryLockEvt = CFG_PROMPT_LOCK_SESSIONS;
    return CFG_OK;
}

// The lock event must already be set, because it is copied into the timer here. If the timer
// cannot be created, pvPromptLockTimer is left as it was and the error goes to the caller.
uint32_t CFG_StartTimerForPromptPrimaryLock(VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PromptLock");
    CFG_BASE_TIMER *pstTimer =
        CFG_CreateNStartLoopTimer(CFG_TIMER_PROMPT_PRIMARY_LOCK, CFG_PROMPT_LOCK_MS, pstEntries, pstLocal);
    if (!pstTimer)
        return Fail(CFG_ERR_START_TIMER_FAILED, "pstTimer");
    pstTimer->uiSpare = pstLocal->stBackupCb.PromtPrimaryLockEvt;
    CFG_DEBUG("CFG start prompt primary lock timer, SessionID: %u, PriEvt: %u",
              pstLocal->stBackupCb.PromtPrimarySession, pstTimer->uiSpare);
    pstLocal->stBackupCb.pvPromptLockTimer = pstTimer;
    return CFG_OK;
}

uint32_t CFG_PromptPrimaryLockTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PromptLock");
    // Returning without touching the timer is the way to wait: it is a loop timer and comes again.
    if (!ArePartnersReady(pstLocal)) {
        CFG_DEBUG("master-slave swtich: partner comps are not all data-ready, wait next lock timer....");
        return CFG_OK;
    }
    auto *pstEntries = TimerOwner<VEC_VECTOR>(pstPara);
    if (!pstEntries)
        return Fail(CFG_ERR_PARA_NULLPTR, "PromptEntries");
    const uint16_t usEvt = pstLocal->stBackupCb.PromtPrimaryLockEvt;
    CFG_DEBUG("CFG received prompt primary lock timeout message PriEvt: %u", usEvt);
    pstLocal->enSchMode = SchedulingMode();
    const uint32_t uiBoard = EnvValue(PLT_ENV_SLOT);
    // Only a help for diagnosis: its result is dropped, so a failed lookup does not keep the
    // interrupted sessions waiting.
    CFG_LogUnavailableAppByNode(uiBoard, pstLocal);

    uint32_t uiRet = CFG_OK;
    if (usEvt == CFG_PROMPT_LOCK_SESSIONS) {
        uint32_t uiWaitForCli = 0;
        uiRet = CFG_PromptPrimaryCommitLockProc(pstEntries, &uiWaitForCli, pstLocal);
        // The timer stays alive for the rollbacks that need the CLI. Entries already resumed have
        // their need flags cleared, so the next tick passes over them.
        if (uiWaitForCli) {
            CFG_DEBUG("[ROLLBACK]CFG_PromptPrimaryLockTimeout wait cli ok after prompt primary...");
            return CFG_OK;
        }
        if (uiRet)
            CFG_DEBUG("CONFIG_LOCK_ERR_ON_PROMPT_PRIMARY\r\n(HA-ROLE: %u, PriEvt: %u)", pstLocal->stBackupCb.HaRole,
                      usEvt);
    } else if (usEvt == CFG_PROMPT_LOCK_TEMP) {
        UnlockForAll(pstLocal);
    }
    CFG_DEBUG("CFG_PromptPrimaryLockTimeout will stop a timer");
    // The field is emptied before the timer is destroyed, so InterruptedSessionsWait and
    // DropPromptLock no longer see a timer that is going away.
    Block<CFG_BASE_TIMER> pstTimer(
        static_cast<CFG_BASE_TIMER *>(std::exchange(pstLocal->stBackupCb.pvPromptLockTimer, nullptr)));
    if (pstTimer)
        CFG_DestroyTimer(pstTimer.get(), pstLocal);
    return uiRet;
}

// Failures of single entries are dealt with inside the loop, so the result is CFG_OK even then.
// puiWaitForCli is only ever set to 1 here; the caller has to start it at 0.
uint32_t CFG_PromptPrimaryCommitLockProc(VEC_VECTOR *pstEntries, uint32_t *puiWaitForCli, CFG_LOCAL_DATA *pstLocal)
{
    EachEntry(pstEntries, [&](Entry &stEntry) {
        CFG_SESSION_CB *pstSession = nullptr;
        if (uint32_t uiRet = DEP_GetSession(stEntry.usSessionId, &pstSession)) {
            CFG_DEBUG("Session %u is gone, 0x%x\r\n", stEntry.usSessionId, uiRet);
            // With the session gone neither need can be met. The need flags stay, but a later tick
            // ends here again, where Unlock does nothing the second time.
            Unlock(stEntry, pstLocal);
        } else if (stEntry.uiNeedCommit) {
            ResumeCommit(stEntry, pstLocal);
        } else if (stEntry.uiNeedRollback) {
            CMF_DBG_Report(0, stEntry.uiVrID, 0, 0, "CfgContRollback", __FILE__, __LINE__, __func__);
            CFG_DEBUG("[ROLLBACK]continue rollback after prompt primary...");
            // Only rollbacks wait for the CLI; a commit in the same list is resumed in the same
            // pass without it.
            if (IsCliReady(pstLocal))
                return ResumeRollback(stEntry, pstSession, pstLocal);
            CFG_DEBUG("[ROLLBACK]wait cli ok after prompt primary...");
            *puiWaitForCli = 1;
        }
    });
    return CFG_OK;
}

void CFG_FreePromptPrimaryVec(void *pvEntries, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstEntries = static_cast<VEC_VECTOR *>(pvEntries);
    if (!pstEntries) {
        CFG_DEBUG("CFG_FreePromptPrimaryVec: no entries\r\n");
        return;
    }
    EachEntry(pstEntries, [&](Entry &stEntry) {
        // Unlock reads the entry, so it comes before the free. It matters only for entries whose
        // lock has not passed to a commit or rollback.
        Unlock(stEntry, pstLocal);
        FreeBlock(&stEntry);
    });
    // The slots point to freed entries by now, so nothing may walk the vector between the loop and
    // this call.
    VEC_VectorFree_F(pstEntries, __FILE__, __LINE__);
}

// The timer pointer is needed as well as the mode, because PromtPrimaryLockEvt keeps its value
// after the timer has stopped.
bool InterruptedSessionsWait(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.pvPromptLockTimer &&
           pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS;
}

void DropPromptLock(CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_BASE_TIMER> pstTimer(
        static_cast<CFG_BASE_TIMER *>(std::exchange(pstLocal->stBackupCb.pvPromptLockTimer, nullptr)));
    if (!pstTimer)
        return;
    // The flags are cleared while the timer still leads to its entries. An Unlock of them during
    // or after the destruction then returns at once and releases no lock.
    EachEntry(TimerOwner<VEC_VECTOR>(&pstTimer->stPara), [](Entry &stEntry) { stEntry.uiLocked = 0; });
    CFG_DestroyTimer(pstTimer.get(), pstLocal);
}

// ---- A commit runs again

DMS_MSG *CFG_SimulateCommitOrgReq(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t)
{
    // Room for one block header and 16 bytes of content. The caller owns the message, and gets
    // null if it cannot be made.
    DMS_MSG *pstReq = NewOwnRequest(CFG_CFGI_COMMIT, usSessionId, 1, sizeof(CFG_CFGI_BLOCK) + COMMIT_LEN, pstLocal);
    if (!pstReq) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "pCommitReqMsg");
        return nullptr;
    }
    CFG_CommMsgRecvIdSet(pstReq, pstLocal->ThisCid);
    constexpr uint8_t TYPE = CFG_CFGI_COMMIT;
    OwnBlocks(pstReq).Add(CFG_BLOCK_COMMIT, COMMIT_LEN, &TYPE, sizeof(TYPE));
    return pstReq;
}

// A failure before the request is in the queue returns at once and leaves the session in place.
// After that point a failure takes back the queue entry and deletes the session too, so the caller
// must not use the session after an error.
uint32_t CFG_ReSendCommitMsgForPromptPrimary(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReSendCommit");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    Msg request(CFG_SimulateCommitOrgReq(pstLocal, usSessionId, 0));
    if (!request)
        return Fail(CFG_ERR_MALLOC_FAILED, "CommitOrg");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(pstSession->uiLrId, pstSession->uiVrId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_Insert2Queue(request.get(), pstLocal, usQueueId, COMMIT_WAIT_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");

    // Read before the commit context is set up, so that the commit is sent by the state in which
    // the session was found.
    const uint16_t usState = pstSession->usState;
    uint32_t uiRet = CFG_InitCommitContext(pstContext, pstLocal);
    if (uiRet)
        Fail(uiRet, "InitCommit");
    else if (pstSession->usEMode == CFG_EFFECT_1STAGE && (uiRet = KeepEditAnswer(pstContext, request.get(), pstLocal)))
        Fail(uiRet, "EditInfoMsg");
    if (!uiRet) {
        pstSession->uiSsnFlags |= RESENT_COMMIT;
        uiRet = CFG_SendCommitReqBySessionState(pstContext, usState, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "Resend commit msg when cfg prompt primary(ssid:0x%x,state:%u).",
                 usSessionId, usState);
    }
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "ReSendcommit");
    // The context belongs to the queue entry removed here and must not be used after this call.
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    CMF_ClearCfgRsltSeqTab(usSessionId, pstLocal);
    Report(CFG_DeleteUserSession(usSessionId, pstLocal), "DeleteUser");
    return uiRet;
}

// Does nothing unless an initialisation of all configuration is running for this very session; a
// commit of another session leaves it alone.
void CFG_CfgInitSetCommitFlagAfterPromptPrimary(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    if (stInit.uiState == CFG_INITALL_RUNNING && stInit.usCfgInitSsnId == usSessionId)
        CFG_CfgInitAllSetCommitFlagAfterPromptPrimary(pstLocal);
}

// ---- Who is missing on the new master

uint32_t CFG_LogUnavailableAppByNode(uint32_t uiNode, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDepDbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE, uiNum = 0;
    uint16_t usTblId = 0;
    const auto [uiLrID, uiVrID] = OwnDomain();
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CMF_TPC_GetTblId(uiDepDbId, "AppStatusTBL", &usTblId))
        return uiRet;
    if (uint32_t uiRet = CMF_TPC_GetRecordNum(uiDepDbId, usTblId, &uiNum))
        return uiRet;
    // An empty table is a normal case and ends here, before a buffer of zero records would be
    // asked for.
    if (!uiNum)
        return CFG_OK;
    constexpr uint32_t REC = sizeof(CFG_APP_STATUS_REC);
    Block<CFG_APP_STATUS_REC> pstRec(NewBlock<CFG_APP_STATUS_REC>(pstLocal, uiNum));
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "AppStatus");
    CMF_DB_RECBUF stBuf{REC, static_cast<uint16_t>(uiNum), uiNum * REC, REC, reinterpret_cast<uint8_t *>(pstRec.get())};
    if (uint32_t uiRet = CMF_TPC_SelectAllRec(CFG_DB_NONE, uiDepDbId, usTblId, nullptr, nullptr, &stBuf))
        return uiRet;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal))
        return uiRet;
    // Runs to the count that stands in the buffer after the read, not to the number asked for
    // earlier, as the table may have changed in between.
    for (uint32_t uiNo = 0; uiNo < stBuf.usRecNum; ++uiNo) {
        const CFG_APP_STATUS_REC &stApp = pstRec.get()[uiNo];
        uint32_t uiAppNode = 0;
        // An application whose place cannot be resolved is skipped like one on another board, so
        // one bad record does not end the search.
        if (CFG_GetOsNodeByLoc(CFG_DB_NONE, uiRdbId, stApp.uiLocId, &uiAppNode, pstLocal) || uiAppNode != uiNode)
            continue;
        // The two states are checked separately, so one application can be reported twice: with 1
        // for its own state and with 2 for uiCompRelStatus. Zero in both means that nothing is
        // reported.
        if (stApp.uiCompStatus)
            CMF_DBG_Report(1, stApp.hCid, 0, 0, "PP2MinLNokAPP", __FILE__, __LINE__, __func__);
        if (stApp.uiCompRelStatus)
            CMF_DBG_Report(2, stApp.hCid, 0, 0, "PP2MinRNokAPP", __FILE__, __LINE__, __func__);
    }
    return CFG_OK;
}
