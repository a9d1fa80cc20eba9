/*
 * Grants, refuses, times and releases two kinds of user lock on a configuration domain, both kept
 * in its CFG_LOCK_CB. The plain one belongs to a session, named in usLockRDBSsnID with its idle
 * timer in the session's record; the action lock belongs to a user name and keeps its timer in
 * stActionUserLockInfo. A request passes through CFG_ExecUserLock, which settles repeated
 * requests, asks the judges in turn, then starts the timer and enters the holder. Activity
 * restarts the timers; a release or CFG_UserLockTimeout takes the lock back and frees them.
 * ucUserLockMeans records on whose behalf a session holds, and the holder goes only when its last
 * bit does.
 */
#include "session/lock/user_lock.h"

#include "debug/address_text.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/log/trace_record.h"
#include "session/lock/lock.h"
#include "session/lock/lock_trace.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t INFO_NO_USER_NAME = 4771;
// The release of an operation ends both bits together, whichever of the two kinds took the lock.
constexpr uint8_t BY_ANY_OPERATION = CFG_USERLOCK_BY_OPERATION | CFG_USERLOCK_BY_SCRIPT;
// A released lock holds 0xFF, not 0, so the state has to be compared with ACTION_LOCKED; a test
// for nonzero would take a released lock for a held one.
constexpr uint8_t ACTION_LOCKED = 1, ACTION_RELEASED = 0xFF;
// Stands in the place of the unlocking user's name when the idle time ended an action lock.
constexpr char AUTO_UNLOCK[] = "AUTO-UNLOCK";

using UserName = char[255];

// Finds the lock record of a domain for the functions that change it. A virtual id other than 0 is
// refused unless uiVsMode is set; id 0 passes in either mode.
uint32_t FindLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB **ppstLockCB, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserLock");
    if (uiVrID != 0 && !pstLocal->uiVsMode)
        return Fail(CFG_ERR_PARA_INVALID, "GET_VS_MODE");
    return CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, ppstLockCB);
}

// The domain is the one the session itself belongs to; an unknown session gives null.
CFG_LOCK_CB *LockOfSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession ? LockOf(pstSession->uiLrId, pstSession->uiVrId, pstLocal) : nullptr;
}

bool HasActionLock(const CFG_LOCK_CB &stLock)
{
    return stLock.stActionUserLockInfo.ucLocked == ACTION_LOCKED;
}

// --- Idle timers ---------------------------------------------------------------------------------

CFG_BASE_TIMER *SessionTimer(const CFG_SESSION_CB *pstSession)
{
    // The session keeps the pointer as an integer, so 0 comes back as null and means that no timer
    // runs.
    return pstSession ? reinterpret_cast<CFG_BASE_TIMER *>(pstSession->ullTimerID) : nullptr;
}

// Stops the timer before freeing it, and frees the owner block first because it is reached through
// the timer. The caller has to clear its own pointer afterwards. Null is accepted, for locks
// without an idle limit.
void EndTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer)
        return;
    CFG_StopTimer(pstTimer, pstLocal);
    FreeBlock(TimerOwner<CFG_USERLOCK_TIMER_OWNER>(&pstTimer->stPara));
    FreeBlock(pstTimer);
}

// Builds a timer with its own copy of stOwner, which CFG_UserLockTimeout reads back when the time
// is up. On success the caller owns *ppstTimer and gives it back through EndTimer; on failure
// *ppstTimer is left as it was.
uint32_t StartTimer(const CFG_USERLOCK_TIMER_OWNER &stOwner, uint16_t usSeconds, CFG_BASE_TIMER **ppstTimer,
                    CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_USERLOCK_TIMER_OWNER> pstOwner(NewBlock<CFG_USERLOCK_TIMER_OWNER>(pstLocal));
    Block<CFG_BASE_TIMER> pstTimer(NewBlock<CFG_BASE_TIMER>(pstLocal));
    if (!pstOwner || !pstTimer)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    *pstOwner = stOwner;
    pstTimer->stPara.uiEvt = CFG_TIMER_USER_LOCK;
    pstTimer->stPara.ullOwner = TimerOwnerOf(pstOwner.get());
    // The period is in milliseconds: 300 seconds become 300000, and the largest 16-bit value,
    // 65535, becomes 65535000, which still fits into 32 bits.
    pstTimer->uiPeriod = usSeconds * 1000u;
    if (uint32_t uiRet = CFG_StartTimer(pstTimer.get(), pstLocal))
        return Fail(uiRet, "RelTimerStart");
    // Both blocks are let go only once the timer runs; until then a failed return frees them.
    pstOwner.release();
    *ppstTimer = pstTimer.release();
    return CFG_OK;
}

// The idle timer of the user lock that the session holds on its domain, or null.
CFG_BASE_TIMER *HeldTimer(const CFG_LOCK_CB *pstLockCB, uint16_t usSessionId)
{
    return pstLockCB->usLockRDBSsnID == usSessionId ? SessionTimer(DEP_GetSessionCB(usSessionId)) : nullptr;
}

// The action's idle timer when its lock belongs to the session's user.
CFG_BASE_TIMER *ActionTimer(const CFG_LOCK_CB *pstLockCB, uint16_t usSessionId)
{
    // The match is by user name and not by lockSsnID, so a second session of the same user reaches
    // the timer too and its activity keeps the lock alive.
    UserName szName{};
    DEP_SessionGetUserName(DEP_GetSessionCB(usSessionId), szName, sizeof(szName));
    const CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    bool bOwn = HasActionLock(*pstLockCB) && strcmp(stAction.szUserName, szName) == 0;
    return bOwn ? static_cast<CFG_BASE_TIMER *>(stAction.pvTimer) : nullptr;
}

// --- The holder ----------------------------------------------------------------------------------

// The session asks again for what it holds. A lock taken by an operation may be taken once more by
// the same kind of operation, and by another kind only beside the session's own lock.
uint32_t LockAgain(uint32_t uiOpType, CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // With only the session's own bit set, a script request adds the script bit and succeeds. An
    // operation that follows is then refused, while another script request passes. A repeated
    // explicit lock is refused whatever bits are set.
    CFG_UpdateSysStateOnLock(pstLocal);
    uint8_t &ucMeans = pstLockCB->ucUserLockMeans;
    if (pstReq->Evt == CFG_LOCKEVT_SCRIPT_USER) {
        if (ucMeans & CFG_USERLOCK_BY_OPERATION)
            return Fail(CFG_ERR_IS_USER_LOCK, "LockAgain");
        // This is a bit and not a count: a lock taken twice by scripts is given back by one
        // release.
        ucMeans |= CFG_USERLOCK_BY_SCRIPT;
        return CFG_OK;
    }
    // CFG_ERR_IS_USER_LOCK is compared here as a kind of request, the same value that
    // CFG_SetConfigLockByUser hands to CFG_SetLockEvent, and not as a result.
    if (uiOpType == CFG_USERLOCK_BY_LOCK || pstReq->Evt != CFG_ERR_IS_USER_LOCK || (ucMeans & CFG_USERLOCK_BY_SCRIPT))
        return Fail(CFG_ERR_IS_USER_LOCK, "LockAgain");
    ucMeans |= CFG_USERLOCK_BY_OPERATION;
    return CFG_OK;
}

// Enters the session and its user name as holder of the action lock. The timer has been started
// before, so the caller must delete it when this fails.
uint32_t HoldByAction(CFG_LOCK_CB *pstLockCB, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    CMF_DATETIME stNow{};
    char szTime[64] = "";
    CMF_GetCurrentTime(&stNow);
    // Whatever can fail comes before the first write to stAction, so a failure leaves the previous
    // holder's entry as it was.
    if (uint32_t uiRet = CFG_GetTimeStr(&stNow, szTime, pstLocal))
        return Fail(uiRet, "GetTimeStr");
    stAction.lockSsnID = usSessionId;
    stAction.ucLocked = ACTION_LOCKED;
    stAction.stLockTime = stAction.stLastActive = stNow;
    // The unlock time and name still describe the previous hold and would otherwise seem to belong
    // to the new one.
    stAction.stUnlockTime = {};
    stAction.szUnlockUserName[0] = '\0';
    DEP_SessionGetUserName(pstSession, stAction.szUserName, sizeof(stAction.szUserName));
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Action user lock. SsnId:%u, Time:%s UserName:%s,", usSessionId, szTime,
             stAction.szUserName);
    return CFG_OK;
}

void ClearHolder(CFG_LOCK_CB *pstLockCB, uint16_t usSessionId)
{
    pstLockCB->usLockRDBSsnID = CFG_SESSION_NONE;
    CMF_UpdateDebugInfo(CFG_DBGTYPE_LOCK, nullptr, usSessionId, CFG_UNLOCK_PLAIN);
}

// Counts shared, exclusive and session locks. An action lock does not count, so it does not keep
// the logical system and the virtual ones apart.
bool IsLockedAtAll(const CFG_LOCK_CB &stLock)
{
    return stLock.usShareNum || stLock.usExclusiveNum || stLock.usLockRDBSsnID != CFG_SESSION_NONE;
}

// Releases the action lock at a user's request and puts the outcome into the reply as an
// information code.
uint32_t UnlockByAction(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLockCB, pstLocal))
        return uiRet;
    if (!HasActionLock(*pstLockCB)) {
        CFG_UpdateSysStateOnLock(pstLocal);
        return Fail(CFG_ERR_IS_USER_UNLOCKED, "noLock");
    }
    CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    // The name has to be in place before the release, because CFG_UndoUserLockByAction writes it
    // to the log.
    DEP_SessionGetUserName(DEP_GetSessionCB(usSessionId), stAction.szUnlockUserName, sizeof(stAction.szUnlockUserName));
    if (uint32_t uiRet = CFG_UndoUserLockByAction(uiLrID, uiVrID, usSessionId, 1, pstLocal))
        return Fail(uiRet, "undoUserLoc");
    return AddTextInfoCode(CFG_INFO_USER_LOCK_DONE, "unlocked", pstLocal);
}

// The action lock is recognised by user name alone. A session without one is therefore turned away
// with INFO_NO_USER_NAME; its empty name would match that of any other nameless session.
uint32_t LockByAction(const DMS_MSG *pstReq, uint16_t usTimeLen, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    UserName szName{};
    DEP_SessionGetUserName(DEP_GetSessionCB(usSessionId), szName, sizeof(szName));
    if (szName[0] == '\0')
        return AddTextInfoCode(INFO_NO_USER_NAME, "name", pstLocal);
    return Report(CFG_SetConfigLockByUser(pstReq, usTimeLen, 1, pstLocal), "SetConfigLock");
}

} // namespace

// --- Taking the lock ------------------------------------------------------------------------------

uint32_t CFG_JudegLockByOtherSession(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Each kind of request looks only at its own kind of lock, so a session lock and an action
    // lock do not refuse each other here. For a session lock any holder is a refusal, since
    // CFG_ExecUserLock has already dealt with the requester's own lock.
    uint32_t uiRet = CFG_OK;
    if (!pstReq->ucByAction) {
        if (pstLockCB->usLockRDBSsnID != CFG_SESSION_NONE)
            uiRet = CFG_ERR_OTHER_USER_LOCK;
    } else if (HasActionLock(*pstLockCB)) {
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstReq->SsnID);
        UserName szName{};
        DEP_SessionGetUserName(pstSession, szName, sizeof(szName));
        // Both outcomes of the comparison refuse the request; the code tells the caller whether
        // its own user name or another one holds the lock.
        if (!pstSession)
            uiRet = CFG_ERR_SESSION_IS_NOT_EXIST;
        else if (strcmp(szName, pstLockCB->stActionUserLockInfo.szUserName) == 0)
            uiRet = CFG_ERR_IS_USER_LOCK;
        else
            uiRet = CFG_INFO_USER_LOCKED_BY_NAME;
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_UpdateSysStateOnLock(pstLocal);
    return Fail(uiRet, "SLock");
}

uint32_t CFG_JudgeSystemLock(uint32_t uiVrID, const CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                             CFG_LOCAL_DATA *pstLocal)
{
    // In a virtual system that waits in the first build run, policy may let a request of this kind
    // pass despite shared or exclusive locks.
    if (uiVrID != 0 && pstReq->Evt == CFG_ERR_IS_USER_LOCK &&
        pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT) {
        // Starts at 0, so unless the policy call sets it the lock counts below decide.
        uint32_t uiMayLock = 0;
        CFG_GetCfgPolicyByType(&uiMayLock, CFG_POLICY_BUILDRUN_ON_UPGRADE, pstLocal);
        if (uiMayLock)
            return CFG_OK;
    }
    // One shared lock is enough to refuse a user lock, just as an exclusive one is.
    if (pstLockCB->usShareNum == 0 && pstLockCB->usExclusiveNum == 0)
        return CFG_OK;
    CFG_UpdateSysStateOnLock(pstLocal);
    return Fail(CFG_ERR_SYSTEM_LOCKED, "usShareNum");
}

uint32_t CFG_JudgeLRVRLock(uint32_t, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->uiVsMode)
        return CFG_OK;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // The logical system and a virtual one exclude each other; virtual ones do not meet.
        if ((stVrCb.uiVrID == 0) == (uiVrID == 0) || !IsLockedAtAll(stVrCb.stCfgLock))
            continue;
        // The first locked entry on the other side decides. If system 0 asks while virtual system
        // 3 has a shared lock, the answer is CFG_INFO_LR_LOCKED_BY_VS; the other way round it is
        // CFG_INFO_VS_LOCKED_BY_LR. A request of system 3 skips system 5, as neither id is 0. A
        // session's lock is reported as another user's, before the counts are considered.
        if (stVrCb.stCfgLock.usLockRDBSsnID != CFG_SESSION_NONE)
            return Fail(CFG_ERR_OTHER_USER_LOCK, "JudgeVRLock");
        return Fail(uiVrID == 0 ? CFG_INFO_LR_LOCKED_BY_VS : CFG_INFO_VS_LOCKED_BY_LR, "JudgeVRLock");
    }
    return CFG_OK;
}

void CFG_GetRealUserLockTimeOutLen(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq)
{
    // Settles the idle time and stores it with the lock the request is for. If the request asks
    // for the configured time and usUserLockTimeCount is 300, the result is 300; if that count is
    // 0, it is CFG_USERLOCK_DEFAULT_SECONDS. Other values are taken as they come. The request
    // itself keeps its original value.
    uint16_t usSeconds = pstReq->usUserLockTime;
    if (usSeconds == CFG_USERLOCK_TIME_CONFIGURED)
        usSeconds = pstLockCB->usUserLockTimeCount ? pstLockCB->usUserLockTimeCount : CFG_USERLOCK_DEFAULT_SECONDS;
    (pstReq->ucByAction ? pstLockCB->stActionUserLockInfo.usTimeLen : pstLockCB->usUserLockTimeLen) = usSeconds;
}

uint32_t CFG_CreatLockTimerBySession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB,
                                     const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (pstReq->SsnID == CFG_SESSION_NONE)
        return Fail(CFG_ERR_PARA_INVALID, "SsnID");
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstReq->SsnID);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSessionCB");
    // The session has room for one timer; a second would overwrite the pointer to the running one,
    // which could then no longer be found and freed.
    if (SessionTimer(pstSession))
        return Fail(CFG_ERR_IS_USER_LOCK, "TimerID");
    // The test looks at the time in the request, not at the settled length. NETCONF sessions and
    // requests with time 0 get the lock without an idle limit.
    if (pstSession->usAgentType != CFG_AGENT_NETCONF && pstReq->usUserLockTime != 0) {
        CFG_DEBUG("[User lock] Create user lock timer\r\n");
        CFG_BASE_TIMER *pstTimer = nullptr;
        if (uint32_t uiRet =
                StartTimer({uiLrID, uiVrID, pstReq->SsnID, 0}, pstLockCB->usUserLockTimeLen, &pstTimer, pstLocal))
            return uiRet;
        pstLockCB->usRunTimeCount = pstLockCB->usUserLockTimeLen;
        pstSession->ullTimerID = TimerOwnerOf(pstTimer);
    }
    // The times are stamped with or without a timer. stLockTime then stays, while stLastConfigTime
    // moves on with each restart of the timer.
    CMF_GetCurrentTime(&pstSession->stLockTime);
    pstSession->stLastConfigTime = pstSession->stLockTime;
    return CFG_OK;
}

uint32_t CFG_CreatLockTimerByUser(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    // Length 0 means no timer: the lock stays until it is released by request.
    if (stAction.usTimeLen == 0)
        return CFG_OK;
    CFG_DEBUG("[action user lock] Create user lock timer. timeLenth: %u\r\n", stAction.usTimeLen);
    CFG_BASE_TIMER *pstTimer = nullptr;
    if (uint32_t uiRet = StartTimer({uiLrID, uiVrID, pstReq->SsnID, 1}, stAction.usTimeLen, &pstTimer, pstLocal))
        return Fail(uiRet, "TimerStart");
    // On the way through CFG_ExecUserLock no running timer is overwritten: a held action lock has
    // been refused before, and a release sets pvTimer to null.
    stAction.pvTimer = pstTimer;
    return CFG_OK;
}

uint32_t CFG_CreatUserLockTimer(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (pstReq->ucByAction)
        return CFG_CreatLockTimerByUser(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    uint32_t uiRet = CFG_CreatLockTimerBySession(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    // The bit is set only after the timer step has succeeded, so a failed attempt leaves nothing
    // to take back. Action locks do not use ucUserLockMeans at all.
    if (uiRet == CFG_OK)
        pstLockCB->ucUserLockMeans |= CFG_USERLOCK_BY_SESSION;
    return uiRet;
}

uint32_t CFG_ExecUserLockByOpType(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOpType, CFG_LOCK_CB *pstLockCB,
                                  CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (uiOpType == CFG_USERLOCK_BY_LOCK) {
        // The length must be settled first, because the timer is created from the stored value and
        // not from the request.
        CFG_GetRealUserLockTimeOutLen(pstLockCB, pstReq);
        if (uint32_t uiRet = CFG_CreatUserLockTimer(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal)) {
            (pstReq->ucByAction ? pstLockCB->stActionUserLockInfo.usTimeLen : pstLockCB->usUserLockTimeLen) =
                CFG_USERLOCK_TIME_NONE;
            return Fail(uiRet, "CreatUserLock");
        }
    } else {
        // A lock taken for an operation or a script gets no idle timer; it ends with the release
        // for operations or with a release of everything.
        pstLockCB->ucUserLockMeans |=
            pstReq->Evt == CFG_LOCKEVT_SCRIPT_USER ? CFG_USERLOCK_BY_SCRIPT : CFG_USERLOCK_BY_OPERATION;
    }
    if (!pstReq->ucByAction) {
        // The holder is entered after the timer step, so a request that fails there leaves the
        // domain without a holder.
        pstLockCB->usLockRDBSsnID = pstReq->SsnID;
    } else if (uint32_t uiRet = HoldByAction(pstLockCB, pstReq->SsnID, pstLocal)) {
        // The timer already runs at this point; left alone it would later fire for a lock that
        // this request never obtained.
        CFG_DeleteActionLockTimer(pstLockCB, pstLocal);
        return uiRet;
    }
    CFG_UpdateSysStateOnLock(pstLocal);
    CMF_InsertDebugInfo(CFG_DBGTYPE_LOCK, pstReq, reinterpret_cast<uintptr_t>(pstLockCB), uiVrID);
    return CFG_OK;
}

uint32_t CFG_ExecUserLock(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOpType, CFG_LOCK_REQ *pstReq,
                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "ExecUserLock");
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLockCB, pstLocal))
        return uiRet;
    // This has to come before CFG_JudegLockByOtherSession, which would refuse the session because
    // of its own lock. The test for CFG_SESSION_NONE is needed because a free lock carries that
    // value too: a request without a session would otherwise pass for the holder.
    if (!pstReq->ucByAction && pstReq->SsnID != CFG_SESSION_NONE && pstLockCB->usLockRDBSsnID == pstReq->SsnID)
        return LockAgain(uiOpType, pstLockCB, pstReq, pstLocal);
    // The two later judges need the system that serves the domain, while the lock and its timer
    // keep the pair of ids from the request, so that a timeout finds the same record again.
    const uint32_t uiDomain = ServingVs(uiLrID, uiVrID);
    // The order decides which refusal the caller sees: first another holder, then the lock counts
    // of this domain, then the other systems.
    if (uint32_t uiRet = CFG_JudegLockByOtherSession(pstLockCB, pstReq, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_JudgeSystemLock(uiDomain, pstLockCB, pstReq, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_JudgeLRVRLock(uiLrID, uiDomain, pstLocal))
        return uiRet;
    return CFG_ExecUserLockByOpType(uiLrID, uiVrID, uiOpType, pstLockCB, pstReq, pstLocal);
}

// --- Giving it back -------------------------------------------------------------------------------

uint32_t CFG_UndoUserLockByOpType(CFG_LOCK_CB *pstLockCB, uint16_t usSessionId, uint32_t uiAll, uint32_t uiByOper,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // The idle time belongs to the session's own share, so the end of an operation leaves the
    // timer running.
    if (uiAll || !uiByOper) {
        DropUserLockTimer(usSessionId, pstLocal);
        pstLockCB->usUserLockTimeLen = CFG_USERLOCK_TIME_NONE;
    }
    // Take a lock held by session and script. With uiByOper the script bit goes, and the session
    // keeps lock and timer. Without it the session bit and the timer go, but the session remains
    // holder until the script's share ends. With uiAll nothing remains, and uiByOper has no
    // effect.
    const uint8_t ucEnds = uiAll ? 0xFF : uiByOper ? BY_ANY_OPERATION : CFG_USERLOCK_BY_SESSION;
    pstLockCB->ucUserLockMeans &= static_cast<uint8_t>(~ucEnds);
    // Only the last share to go frees the domain for others.
    if (pstLockCB->ucUserLockMeans == 0)
        ClearHolder(pstLockCB, usSessionId);
    return CFG_OK;
}

uint32_t CFG_UndoUserLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiAll, uint32_t uiByOper,
                          CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLockCB, pstLocal))
        return uiRet;
    CFG_UpdateSysStateOnLock(pstLocal);
    // Tested before the comparison with the session; a free lock would otherwise be reported as
    // held by another user.
    if (pstLockCB->usLockRDBSsnID == CFG_SESSION_NONE)
        return CFG_ERR_IS_USER_UNLOCKED;
    if (pstLockCB->usLockRDBSsnID != usSessionId)
        return Fail(CFG_ERR_OTHER_USER_LOCK, "usLockRDBSsnID");
    return CFG_UndoUserLockByOpType(pstLockCB, usSessionId, uiAll, uiByOper, pstLocal);
}

uint32_t CFG_UndoUserLockByAction(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLockCB, pstLocal))
        return uiRet;
    // Releases whatever action lock the domain has; usSessionId serves only the log. Callers fill
    // in szUnlockUserName beforehand, as it is logged below.
    CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    CFG_DEBUG("[User lock] CFG_UserLockTimeout stCfgLock->stActionUserLockInfo.lockSsnID = %u; sessionID = %u ",
              stAction.lockSsnID, usSessionId);
    CFG_UpdateSysStateOnLock(pstLocal);
    if (!HasActionLock(*pstLockCB))
        return Fail(CFG_ERR_IS_USER_UNLOCKED, "SsnIDInvalid");
    CFG_DeleteActionLockTimer(pstLockCB, pstLocal);
    stAction.lockSsnID = CFG_SESSION_NONE;
    stAction.usTimeLen = CFG_USERLOCK_TIME_NONE;
    // The holder's name and lock time are left in place, so the last hold can still be read
    // together with its unlock time.
    stAction.ucLocked = ACTION_RELEASED;
    CMF_GetCurrentTime(&stAction.stUnlockTime);
    char szTime[64] = "";
    // A failure here does not stop the release, unlike in HoldByAction; szTime starts empty, so
    // the log still gets a valid string.
    CFG_GetTimeStr(&stAction.stUnlockTime, szTime, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Action user unlock. SsnId:%u, Time:%s, UserName:%s.", usSessionId, szTime,
             stAction.szUnlockUserName);
    return CFG_OK;
}

// --- The idle time ----------------------------------------------------------------------------------

void DropUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // Covers an unknown session as well, since SessionTimer gives null for it.
    if (!SessionTimer(pstSession))
        return;
    EndTimer(SessionTimer(pstSession), pstLocal);
    // Without this the session would keep a pointer to freed memory, and its next lock request
    // would be refused as if a timer were running.
    pstSession->ullTimerID = 0;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Delete user lock. SsnId:%u", usSessionId);
}

uint32_t CFG_DeleteUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Removes only the idle limit; the lock itself stays with the session. A session that is
    // unknown or does not hold its domain's lock is no error.
    const CFG_LOCK_CB *pstLockCB = usSessionId == CFG_SESSION_NONE ? nullptr : LockOfSession(usSessionId, pstLocal);
    if (!pstLockCB || pstLockCB->usLockRDBSsnID != usSessionId)
        return CFG_OK;
    if (!HeldTimer(pstLockCB, usSessionId))
        CFG_DEBUG("[User lock] Delete user lock timer: there is not a timer.");
    DropUserLockTimer(usSessionId, pstLocal);
    return CFG_OK;
}

void CFG_DeleteActionLockTimer(CFG_LOCK_CB *pstLockCB, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[ action lock timer] Delete user lock timer.\r\n");
    EndTimer(static_cast<CFG_BASE_TIMER *>(pstLockCB->stActionUserLockInfo.pvTimer), pstLocal);
    // CFG_UserLockTimeout compares this pointer with the timer that fired, so it must not outlive
    // the timer.
    pstLockCB->stActionUserLockInfo.pvTimer = nullptr;
}

uint32_t CFG_StopUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB *pstLockCB = LockOfSession(usSessionId, pstLocal);
    if (!pstLockCB)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetDomainID");
    // The session's user may hold an action lock beside the session's own lock, so both timers are
    // stopped. Only the result for the session's own lock is returned.
    CFG_StopTimer(ActionTimer(pstLockCB, usSessionId), pstLocal);
    CFG_BASE_TIMER *pstTimer = HeldTimer(pstLockCB, usSessionId);
    if (pstTimer)
        CFG_DEBUG("[User lock] Stop user lock timer\r\n");
    else
        CFG_DEBUG("[User lock] Stop user lock timer: there is not a timer");
    return CFG_StopTimer(pstTimer, pstLocal);
}

uint32_t CFG_ReStartUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = LockOfSession(usSessionId, pstLocal);
    if (!pstLockCB)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetDomainID");
    // One activity can count for both locks; the action lock's timer runs on with the period it
    // was started with.
    if (CFG_BASE_TIMER *pstAction = ActionTimer(pstLockCB, usSessionId)) {
        CMF_GetCurrentTime(&pstLockCB->stActionUserLockInfo.stLastActive);
        CFG_ReStartTimer(pstAction, pstLocal);
    }
    CFG_BASE_TIMER *pstTimer = HeldTimer(pstLockCB, usSessionId);
    if (!pstTimer) {
        CFG_DEBUG("[User lock] Restart user lock. There is not a timer");
        return CFG_OK;
    }
    CFG_DEBUG("[User lock] Restart user lock timer\r\n");
    // HeldTimer found a timer, so the session is known to exist here.
    CMF_GetCurrentTime(&DEP_GetSessionCB(usSessionId)->stLastConfigTime);
    // The period is worked out afresh from the stored length, 300 giving 300000 milliseconds, so a
    // length changed since the start takes effect now.
    pstTimer->uiPeriod = pstLockCB->usUserLockTimeLen * 1000u;
    return CFG_ReStartTimer(pstTimer, pstLocal);
}

uint32_t CFG_UserLockTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !TimerOwner<CFG_USERLOCK_TIMER_OWNER>(pstPara))
        return Fail(CFG_ERR_PARA_NULLPTR, "TimerOwner");
    // The release frees the timer, so it works with a copy; and a timer whose lock has gone
    // another way is freed here.
    static_assert(offsetof(CFG_BASE_TIMER, stPara) == 0);
    // The timer passes on its parameter block, which is its first member, so both have the same
    // address.
    auto *pstTimer = reinterpret_cast<CFG_BASE_TIMER *>(pstPara);
    const CFG_USERLOCK_TIMER_OWNER stOwner = *TimerOwner<CFG_USERLOCK_TIMER_OWNER>(pstPara);
    const auto [uiLrID, uiVrID, usSessionId, ucByAction] = stOwner;
    uint32_t uiRet = CFG_OK;
    if (ucByAction) {
        CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
        // The lock has since been released or has a newer timer. Only the timer that fired is
        // freed; the present lock is not touched.
        if (!pstLockCB || pstLockCB->stActionUserLockInfo.pvTimer != pstTimer) {
            EndTimer(pstTimer, pstLocal);
            return CFG_OK;
        }
        // Written before the release, which logs this name as the one who unlocked.
        CopyText(pstLockCB->stActionUserLockInfo.szUnlockUserName, AUTO_UNLOCK);
        uiRet = CFG_UndoUserLockByAction(uiLrID, uiVrID, usSessionId, 1, pstLocal);
    } else {
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
        // Three cases follow. If the timer is the session's own, the lock is released and the
        // timer goes with it. If the session exists but has another timer or none, the old timer
        // is freed and nothing is released. If the session is gone, the timer is freed and the
        // lock still standing under its id is released.
        const bool bKnown = SessionTimer(pstSession) == pstTimer;
        if (!bKnown)
            EndTimer(pstTimer, pstLocal);
        if (pstSession && !bKnown)
            return CFG_OK;
        // Ends only the session's own share; an operation or script of the same session that is
        // still under way keeps the domain locked.
        uiRet = CFG_UndoUserLock(uiLrID, uiVrID, usSessionId, 0, 0, pstLocal);
        DropUserLockTimer(usSessionId, pstLocal); // still there when the session held no lock
    }
    if (uiRet)
        return Fail(uiRet, "UndoUserLock");
    CFG_ReportAutoUnLockEventLog(usSessionId, uiVrID, pstLocal);
    return CFG_OK;
}

// --- By message -------------------------------------------------------------------------------------

uint32_t CFG_SetConfigLockByUser(const DMS_MSG *pstMsg, uint16_t usTimeLen, uint8_t ucByAction,
                                 CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE, usRealTime = CFG_USERLOCK_TIME_NONE;
    CFG_LOCK_CB *pstLockCB = nullptr;
    CFG_LOCK_REQ stReq{};
    // Names the step about to be tried, so that the single log entry at the end tells where a
    // request failed. After success it is emptied.
    const char *szReason = "Get msg sys env.";
    uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal);
    if (uiRet == CFG_OK) {
        szReason = "Get vr lock.";
        uiRet = CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB);
    }
    if (uiRet == CFG_OK) {
        szReason = "Set lock event.";
        uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_USER_LOCK, &stReq, pstLocal);
    }
    if (uiRet == CFG_OK) {
        szReason = "Execute user lock.";
        stReq.usUserLockTime = usTimeLen;
        stReq.ucByAction = ucByAction;
        uiRet = CFG_ExecUserLock(uiLrID, uiVrID, CFG_USERLOCK_BY_LOCK, &stReq, pstLocal);
    }
    if (uiRet == CFG_OK) {
        szReason = "";
        // The length in force may differ from the one in the message: a request for the configured
        // time, with 300 configured, is logged with RealTimeLen 300.
        usRealTime = ucByAction ? pstLockCB->stActionUserLockInfo.usTimeLen : pstLockCB->usUserLockTimeLen;
        AddTextInfoCode(CFG_INFO_USER_LOCK_DONE, "locked", pstLocal);
    }
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "Component 0x%x execute Config-Lock by user. SsnId:%u, MsgTimeLen:%u, VrId:%u, RealTimeLen:%u, Reason:%s",
             CFG_CommMsgSendIdGet(pstMsg), usSessionId, usTimeLen, uiVrID, usRealTime, szReason);
    return uiRet;
}

uint32_t CFG_ActionLockByUser(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiLen = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    void *pvRec = nullptr;
    uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen);
    // A longer record is accepted and its tail ignored; a shorter one would be read past its end.
    if (uiRet == CFG_OK && (!pvRec || uiLen < sizeof(CFG_ACTION_LOCK_REC)))
        uiRet = CFG_ERR_PARA_INVALID;
    if (uiRet)
        return Fail(uiRet, "GetRecData");
    uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "GetMsgSysEnv");
    CFG_ACTION_LOCK_REC stRec;
    // Copying the bytes makes no demand on the alignment of the data in the message.
    memcpy(&stRec, pvRec, sizeof(stRec));
    // Every operation value other than CFG_ACTION_LOCK_UNLOCK is carried out as a lock request.
    uiRet = stRec.uiOperation == CFG_ACTION_LOCK_UNLOCK ? UnlockByAction(uiLrID, uiVrID, usSessionId, pstLocal)
                                                        : LockByAction(pstReq, stRec.usTimeLen, usSessionId, pstLocal);
    // A response is built only after success; otherwise the code is returned and *ppstRsp stays as
    // it was.
    return uiRet ? uiRet : CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, ppstRsp);
}

// --- Asking -----------------------------------------------------------------------------------------

uint16_t CFG_GetUserLockSession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    return pstLockCB ? pstLockCB->usLockRDBSsnID : CFG_SESSION_NONE;
}

uint16_t UserLockHolder(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The domain's own lock comes first, then those that would exclude it. If virtual system 3 is
    // free and system 0 is held by session 12, the answer for 3 is 12, while a holder in system 5
    // does not matter. Asked for system 0, the first holder found in any system counts.
    // CFG_SESSION_NONE means that nobody was found.
    uint16_t usHolder = CFG_GetUserLockSession(uiLrID, uiVrID, pstLocal);
    const bool bOfAll = ServingVs(uiLrID, uiVrID) == 0;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (usHolder == CFG_SESSION_NONE && (bOfAll || stVrCb.uiVrID == 0))
            usHolder = stVrCb.stCfgLock.usLockRDBSsnID;
    return usHolder;
}

CFG_ACTION_USER_LOCK *CFG_GetActionUserLockCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    return pstLockCB ? &pstLockCB->stActionUserLockInfo : nullptr;
}

uint32_t CFG_SetUserLockTimeCount(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSeconds, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    if (!pstLockCB)
        return CFG_ERR_LRVR_NOT_EXSIT;
    // Applies to later requests for the configured time; a lock already held keeps its length.
    pstLockCB->usUserLockTimeCount = usSeconds;
    return CFG_OK;
}

uint16_t CFG_GetUserLockTimeCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    // Gives the length stored for the session lock, not the configured usUserLockTimeCount.
    // CFG_USERLOCK_TIME_NONE stands both for an unknown domain and for a lock whose session share
    // was released.
    return pstLockCB ? pstLockCB->usUserLockTimeLen : CFG_USERLOCK_TIME_NONE;
}

uint32_t CFG_SetSystemRunningTimeCount(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSeconds, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    if (!pstLockCB)
        return CFG_ERR_LRVR_NOT_EXSIT;
    pstLockCB->usRunTimeCount = usSeconds;
    return CFG_OK;
}

uint16_t CFG_GetSystemRuningTimeCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    // An unknown domain and a count of 0 both give the default, so the caller cannot tell them
    // apart.
    return pstLockCB && pstLockCB->usRunTimeCount ? pstLockCB->usRunTimeCount : CFG_USERLOCK_DEFAULT_SECONDS;
}

uint16_t CFG_GetActionUserLockTimeLength(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    return pstLockCB ? pstLockCB->stActionUserLockInfo.usTimeLen : CFG_USERLOCK_TIME_NONE;
}

uint32_t CFG_GetUserLockTimer(uint16_t usSessionId, void **ppvTimer, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // Success does not mean that a timer exists: for a session without one, *ppvTimer is set to
    // null.
    if (!ppvTimer || !pstSession)
        return Fail(ppvTimer ? CFG_ERR_SESSION_IS_NOT_EXIST : CFG_ERR_PARA_NULLPTR, "GetUserLockTimer");
    *ppvTimer = SessionTimer(pstSession);
    return CFG_OK;
}
