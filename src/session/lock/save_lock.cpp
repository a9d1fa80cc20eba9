/*
 * Keeps the saves of a domain out by a list of locks in the session state and one hold for each
 * domain at the platform. A new lock asks for the hold and then joins the list; the hold is let go
 * when the last lock of that domain leaves the list. Unlocking, the timer, the end of the asking
 * session and the end of the component meet in End, which stops the timer, unlinks the block and
 * frees it.
 */
#include "session/lock/save_lock.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/time/timer.h"
#include "ha/upgrade/script_lock.h"
#include "platform/depository/save_hold.h"

namespace
{

struct SaveLock {
    DLL_NODE stNode;
    DomainId stDomain;
    uint16_t usAsker;
    CFG_BASE_TIMER stTimer; // without one the lock ends with the asker's session

    bool IsOf(uint32_t uiLrID, uint32_t uiVrID) const { return stDomain.uiLrID == uiLrID && stDomain.uiVrID == uiVrID; }
};

DLL_LIST &Locks(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stSession.stSaveLocks;
}

// Saves may run again when nobody else keeps them out.
uint32_t End(SaveLock &stLock, const char *szFormat, CFG_LOCAL_DATA *pstLocal)
{
    // Copied because the block is freed before the list is searched for other locks of the same
    // domain.
    const DomainId stDomain = stLock.stDomain;
    CFG_StopTimer(&stLock.stTimer, pstLocal);
    PLT_ListRemove(&Locks(pstLocal), &stLock.stNode);
    FreeBlock(&stLock);
    // If sessions 5 and 7 both lock domain 0/1, ending the lock of 5 finds that of 7 here and
    // leaves the hold; ending the lock of 7 then lets it go.
    for (const SaveLock &stOther : ListOf<SaveLock>(Locks(pstLocal)))
        if (stOther.IsOf(stDomain.uiLrID, stDomain.uiVrID))
            return CFG_OK;
    const uint32_t uiRet = PLT_HoldSaves(stDomain.uiLrID, stDomain.uiVrID, false);
    CMF_Diag(pstLocal->ThisCid, uiRet, szFormat, uiRet);
    return uiRet;
}

template <class Condition> bool EndAll(Condition isMeant, const char *szFormat, CFG_LOCAL_DATA *pstLocal)
{
    bool bFound = false;
    for (SaveLock &stLock : ListOf<SaveLock>(Locks(pstLocal)))
        if (isMeant(stLock)) {
            // End frees the element the loop stands on, so ListOf must know its successor before
            // the body runs.
            End(stLock, szFormat, pstLocal);
            bFound = true;
        }
    return bFound;
}

} // namespace

uint32_t CFG_LockForSaveExclusive(uint32_t uiLrID, uint32_t uiVrID, const CFG_SCRIPT_LOCK_PARA *pstPara,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // Taken before the hold, so that a lack of memory leaves nothing to undo.
    Block<SaveLock> pstNew(NewBlock<SaveLock>(pstLocal));
    if (!pstNew)
        return CFG_ERR_MALLOC_FAILED;
    const uint32_t uiRet = PLT_HoldSaves(uiLrID, uiVrID, true);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[SaveExclusive]:Lock, SetDoingSaveOpFlag TRUE, uiRet:0x%x", uiRet);
    if (uiRet)
        return uiRet;
    // From here the list owns the block and End frees it.
    SaveLock &stLock = *pstNew.release();
    stLock.stDomain = {uiLrID, uiVrID};
    stLock.usAsker = pstPara->usSsnId;
    PLT_ListAddTail(&Locks(pstLocal), &stLock.stNode);
    // Flag 1 with a time of 0 gets no timer either: such a lock lasts until it is unlocked or its
    // session ends.
    if (pstPara->ucFlag != 1 || !pstPara->uiMs)
        return CFG_OK;
    stLock.stTimer.stPara = {.uiEvt = CFG_TIMER_LOCK_SAVE, .ullOwner = TimerOwnerOf(&stLock)};
    stLock.stTimer.uiPeriod = pstPara->uiMs;
    stLock.stTimer.uiLoop = CFG_TIMER_ONCE;
    const uint32_t uiStarted = CFG_StartTimer(&stLock.stTimer, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiStarted,
             "[SaveExclusive]:Lock, Start CFG_TIMEOUT_EVT_LOCK_SAVE_EXCLUSIVE, LockTime:%u, uiRet:0x%x", pstPara->uiMs,
             uiStarted);
    return uiStarted;
}

uint32_t CFG_UnLockForSaveExclusive(uint32_t uiLrID, uint32_t uiVrID, const CFG_SCRIPT_LOCK_PARA *pstPara,
                                    CFG_LOCAL_DATA *pstLocal)
{
    constexpr char TEXT[] = "[SaveExclusive]:Unlock, SetDoingSaveOpFlag FALSE, uiRet:0x%x";
    const auto isHere = [=](const SaveLock &stLock) { return stLock.IsOf(uiLrID, uiVrID); };
    const auto isOwn = [=](const SaveLock &stLock) { return isHere(stLock) && stLock.usAsker == pstPara->usSsnId; };
    // With locks of sessions 5 and 7, an unlock by 5 ends its own; one by 9, which has none here,
    // ends both.
    if (!EndAll(isOwn, TEXT, pstLocal)) // somebody else may unlock for it
        EndAll(isHere, TEXT, pstLocal);
    return CFG_OK;
}

void EndSaveLocksOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // A lock whose timer was started has a handle and outlasts its session.
    EndAll([=](const SaveLock &stLock) { return stLock.usAsker == usSessionId && !stLock.stTimer.hTimer; },
           "[SaveExclusive]:Session ends, SetDoingSaveOpFlag FALSE, uiRet:0x%x", pstLocal);
}

uint32_t CFG_LockSaveExclusiveTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstLock = pstPara ? TimerOwner<SaveLock>(pstPara) : nullptr;
    if (!pstLock || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    return End(*pstLock, "[SaveExclusive]:Timout, SetDoingSaveOpFlag FALSE, uiRet:0x%x", pstLocal);
}

void EndSaveLocks(CFG_LOCAL_DATA *pstLocal)
{
    EndAll([](const SaveLock &) { return true; }, "[SaveExclusive]:End, SetDoingSaveOpFlag FALSE, uiRet:0x%x",
           pstLocal);
}
