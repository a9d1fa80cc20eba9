/*
 * Gives a session the exclusive configuration lock for a limited time, and gives it back when the
 * session stops the hold or the timer runs out. Both ways in lead to Hold, which takes the lock,
 * starts a timer kept in a list in the local data, and notes the kind of hold in the session's
 * record. Both stops and both expiries end in Release, which undoes this in the order timer,
 * record, lock. A hold knows its session only by id, so the record is looked up afresh each time.
 */
#include "frame/queue/session_hold.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "session/create_session.h"
#include "session/lock/lock.h"

namespace
{

constexpr uint16_t UPDATE_HOLD_SECONDS = 60;

CFG_SESSION_HOLD *Find(uint16_t usSessionId, const CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_SESSION_HOLD &stHold : ListOf<CFG_SESSION_HOLD>(pstLocal->stSessionHoldList))
        if (stHold.usSessionId == usSessionId)
            return &stHold;
    return nullptr;
}

// The timer is stopped and the node unlinked before the block that contains both is freed. The
// session's lock is not touched here.
void Drop(CFG_SESSION_HOLD *pstHold, CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopTimer(&pstHold->stTimer, pstLocal);
    PLT_ListRemove(&pstLocal->stSessionHoldList, &pstHold->stNode);
    FreeBlock(pstHold);
}

// A hold that the session already has is replaced, so Find meets at most one per session. Until
// the new record is in the list, an early return frees it; from then on the list owns it.
uint32_t StartTimer(uint16_t usSessionId, uint32_t uiEvt, uint16_t usSeconds, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_SESSION_HOLD *pstOld = Find(usSessionId, pstLocal))
        Drop(pstOld, pstLocal);
    Block<CFG_SESSION_HOLD> pstHold(NewBlock<CFG_SESSION_HOLD>(pstLocal));
    if (!pstHold)
        return CFG_ERR_MALLOC_FAILED;
    pstHold->usSessionId = usSessionId;
    pstHold->stTimer.stPara.uiEvt = uiEvt;
    // Expiry gets only the timer's parameters and finds the session id through this owner.
    pstHold->stTimer.stPara.ullOwner = TimerOwnerOf(pstHold.get());
    // Unsigned 32-bit arithmetic has room for the longest time: 60 gives 60000, and 65535 gives
    // 65535000.
    pstHold->stTimer.uiPeriod = usSeconds * 1000u;
    if (uint32_t uiRet = CFG_StartTimer(&pstHold->stTimer, pstLocal))
        return uiRet;
    PLT_ListAddTail(&pstLocal->stSessionHoldList, &pstHold.release()->stNode);
    return CFG_OK;
}

uint32_t Hold(CFG_SESSION_CB *pstSession, uint32_t uiLockEvt, uint32_t uiTimerEvt, uint16_t usSeconds,
              CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstSession->usSsnId;
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, uiLockEvt, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    if (uint32_t uiRet = CFG_Lock(pstSession->uiLrId, pstSession->uiVrId, &stReq, pstLocal))
        return Fail(uiRet, "CFG_Lock");
    // Without a timer nothing would end the hold by itself, so the lock is given back at once. The
    // record is marked only after both steps succeeded.
    if (uint32_t uiRet = StartTimer(usSessionId, uiTimerEvt, usSeconds, pstLocal)) {
        CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
        return Fail(uiRet, "StartTimer");
    }
    pstSession->stWaitEvt.uiEvt = uiTimerEvt;
    return CFG_OK;
}

// Without the session's record there is no lock to give back: it went with the session.
uint32_t Release(uint16_t usSessionId, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal)
{
    // The hold goes first, even if the session is already gone, or its timer would still fire
    // later.
    if (CFG_SESSION_HOLD *pstHold = Find(usSessionId, pstLocal))
        Drop(pstHold, pstLocal);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    pstSession->stWaitEvt.uiEvt = 0;
    return CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, enMode, pstLocal);
}

void ClearUpdateHold(uint16_t usSessionId)
{
    if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId))
        pstSession->ucUpdateHold = 0;
}

} // namespace

// Missing parameters or a time of 0 mean that no hold is wanted. That counts as success, so CFG_OK
// alone does not prove that the lock is held.
uint32_t CFG_LockForConfigConflict(uint16_t usSessionId, const CFG_SSN_WAIT_PARA *pstWait, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_LockForConfigConflict: usSessionId=%u.\r\n", usSessionId);
    if (!pstWait || pstWait->usConflictTime == 0)
        return CFG_OK;
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    return Hold(pstSession, CFG_ERR_CONFIG_CONFLICT, CFG_TIMER_CONFLICT_PROTECT, pstWait->usConflictTime, pstLocal);
}

uint32_t CFG_StopConflictProtectTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return Release(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
}

uint32_t CFG_LockForUpdateHold(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_LockForUpdateHold: usSessionId=%u.\r\n", usSessionId);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    uint32_t uiHoldAlways = 0;
    CFG_GetCfgPolicyByType(&uiHoldAlways, CFG_POLICY_SPARING, pstLocal);
    // The policy overwrites the time in the session's record, so even a session with 0 gets 60
    // seconds.
    if (uiHoldAlways == 1)
        pstSession->usUpdateTime = UPDATE_HOLD_SECONDS;
    if (pstSession->usUpdateTime == 0)
        return CFG_OK;
    uint32_t uiRet = Hold(pstSession, CFG_ERR_IS_UPDATE, CFG_TIMER_UPDATE_HOLD, pstSession->usUpdateTime, pstLocal);
    if (uiRet == CFG_OK)
        pstSession->ucUpdateHold = 1;
    return uiRet;
}

uint32_t CFG_StopUpateHoldTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    ClearUpdateHold(usSessionId);
    return Release(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
}

// The id is copied out first, because Release frees the hold that it is read from.
uint32_t CFG_ConflictProtectTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = TimerOwner<CFG_SESSION_HOLD>(pstPara)->usSessionId;
    CFG_DEBUG("CFG_ConflictProtectTimeOut: usSessionId=%u.\r\n", usSessionId);
    return Release(usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal);
}

uint32_t CFG_UpdateHoldTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = TimerOwner<CFG_SESSION_HOLD>(pstPara)->usSessionId;
    CFG_DEBUG("CFG_UpdateHoldTimeOut: usSessionId=%u.\r\n", usSessionId);
    ClearUpdateHold(usSessionId);
    return Release(usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal);
}

// Each Drop takes away the head, so the loop ends with an empty list. Locks and session records
// stay as they are.
void FreeSessionHolds(CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstHold = ListHead<CFG_SESSION_HOLD>(pstLocal->stSessionHoldList))
        Drop(pstHold, pstLocal);
}
