/*
 * Grants, queues and releases the shared and exclusive locks on the configuration of a logical
 * system and its virtual systems. CFG_Lock first asks the user lock, the script lock, the
 * session's own lock and a running patch, and then the rules of allocation for virtual system 0 or
 * for another one. CFG_LockRDB and CFG_LockRDBByApp put the message into a queue when the refusal
 * may pass with time. A domain's state is its CFG_LOCK_CB: a list of nodes and two counters that
 * must change together with it. After a change the state of the whole system is worked out again
 * from these counters.
 */
#include "session/lock/lock.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/queue/queue_schedule.h"
#include "frame/queue/session_hold.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/vs_handle.h"
#include "ha/role/take_over_lock.h"
#include "ha/upgrade/script_lock.h"
#include "platform/log/trace_record.h"
#include "session/lock/lock_trace.h"
#include "session/lock/lock_wait.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reach.h"

namespace
{

constexpr uint16_t SCRIPT_BLOCKS_UP_TO = 3; // sessions that even then respect a script's user lock
constexpr uint32_t SYSTEM_STATE_FREE = 1, SYSTEM_STATE_LOCKED = 2;

bool IsExclusive(const CFG_LOCK_REQ *pstReq)
{
    return pstReq->Type == CFG_LOCK_EXCLUSIVE;
}

// Reserved sessions that are lent to inner work, as opposed to the first two and to all others.
bool IsLentSession(uint16_t usSessionId)
{
    // The upper bound is exclusive. Reserved numbers below CFG_SYSRESV_LENT_FIRST are not lent and
    // so are treated like users' sessions where user locks are respected.
    return usSessionId >= CFG_SYSRESV_LENT_FIRST && usSessionId < CFG_SSN_RESERVED_LIMIT;
}

// The session's lock; where it has two (IsWorkOnOwnLock), that of its work, or the first one.
CFG_LOCK_NODE *FindNode(const CFG_LOCK_CB *pstLockCB, uint16_t usSessionId, bool bFirst = false)
{
    CFG_LOCK_NODE *pstFound = nullptr;
    // Nodes are added at the tail, so the last match is the newest lock. With a session's commit
    // first and its rollback second, the plain search gives the rollback and bFirst gives the
    // commit.
    for (CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCB->stLockList))
        if (stNode.SessionID == usSessionId && !(bFirst && pstFound))
            pstFound = &stNode;
    return pstFound;
}

// Rollbacks and clears commit through a session of the command line, which passes only a lock with their event.
bool IsWork(uint32_t uiEvt)
{
    return uiEvt == CFG_ERR_IS_ROLLBACK || uiEvt == CFG_ERR_IS_TESTRUN_ABORT || uiEvt == CFG_ERR_IS_CLEARPARTCFG;
}

// One by a session that has the configuration to itself already gets a second lock. The first stays when it ends.
bool IsWorkOnOwnLock(const CFG_LOCK_NODE &stOwn, const CFG_LOCK_REQ &stReq)
{
    // The last condition stops a third lock: once the newest lock is itself one for such work, a
    // repeated request finds it and adds nothing.
    return stReq.Type == CFG_LOCK_EXCLUSIVE && IsWork(stReq.Evt) && !IsWork(stOwn.LockEvt);
}

// A user lock alone does not count as held, because it lives in usLockRDBSsnID and not in the
// counters.
bool IsHeld(const CFG_LOCK_CB &stLock)
{
    return stLock.usShareNum != 0 || stLock.usExclusiveNum != 0;
}

void PrintState(const char *szWhen, const CFG_LOCK_CB *pstLockCB, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("=LOCK=       %s, there are %u lock, Scheduler Mode: %u, Shared Number: %u, Exclusive Number: %u, Is "
              "Exclusive Wait: %u \r\n",
              szWhen, pstLockCB->stLockList.uiCount, pstLocal->enSchMode, pstLockCB->usShareNum,
              pstLockCB->usExclusiveNum, pstLockCB->uiExclusiveWait);
}

void NoteGranted(const CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, uint32_t uiVrID)
{
    CMF_InsertDebugInfo(CFG_DBGTYPE_LOCK, pstReq, reinterpret_cast<uintptr_t>(pstLockCB), uiVrID);
    CFG_DEBUG("=LOCK=       Lock successfully for configuration, sessionID = 0x%x, LockType = %u \r\n", pstReq->SsnID,
              pstReq->Type);
}

// A script that loads or fetches files keeps others out.
bool IsScriptLocked(const CFG_LOCK_REQ *pstReq, const CFG_SCRIPT_LOCK &stScript)
{
    // No script lock, or one of the requester's own session, stops nobody here.
    if (stScript.usSsnId == CFG_SESSION_NONE || stScript.usSsnId == pstReq->SsnID)
        return false;
    // The exclusive kind refuses shared requests too, while the save kind lets readers go on.
    return stScript.ucScriptLockType == CFG_SCRIPT_LOCK_EXCLUSIVE ||
           (stScript.ucScriptLockType == CFG_SCRIPT_LOCK_SAVE && IsExclusive(pstReq));
}

void ResetScriptLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SCRIPT_LOCK &stScript = pstLocal->stScriptLock;
    // The first test keeps a release without a session from matching a script lock that is not
    // set, whose session is CFG_SESSION_NONE as well.
    if (usSessionId == CFG_SESSION_NONE || stScript.usSsnId != usSessionId)
        return;
    stScript = CFG_NO_SCRIPT_LOCK;
    CFG_DEBUG("=LOCK=       Reset script lock information when unlock, sessionID = 0x%x \r\n", usSessionId);
}

bool IsBlockedByPatch(const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // While the patch runs, exclusive requests are refused only for sessions numbered from
    // MaxDefSsnNum up that are not for inner configuration; shared requests go on.
    return DEP_GetDoingBuildrunPatchFlag() && IsExclusive(pstReq) && pstReq->SsnID >= pstLocal->MaxDefSsnNum &&
           !CFG_IsInnerConfigSessionTypeByID(pstReq->SsnID, pstLocal);
}

bool IsInnerConfig(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Lent sessions count by their number alone. For the other reserved ones the answer is no
    // without asking for their type.
    return IsLentSession(usSessionId) ||
           (usSessionId >= CFG_SSN_RESERVED_LIMIT && CFG_IsInnerConfigSessionTypeByID(usSessionId, pstLocal));
}

// Whether an exclusive request may go on although another session holds the user lock.
bool PassesUserLock(uint32_t uiVrID, const CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstReq->SsnID;
    // Both must hold: a script set the user lock and the session's number is 0 to 3. Session 4 is
    // treated as if a user had set the lock.
    const bool bScript = (pstLockCB->ucUserLockMeans & CFG_USERLOCK_BY_SCRIPT) && usSessionId <= SCRIPT_BLOCKS_UP_TO;
    // This flag settles the question alone. Session 2 with it is refused against a script's user
    // lock even for a commit, since the test for commits further down is not reached.
    if (DEP_IsSessionBitFlagValid(usSessionId, CFG_SSNFLAG_FORCE_LOCK))
        return !bScript;
    // Inner configuration that was started for another user does not pass here, but it can still
    // pass as a commit or as the rollback's work session.
    if (!bScript && IsInnerConfig(usSessionId, pstLocal) && !DEP_SessionIsOtherUserInnerCfg(usSessionId))
        return true;
    if (pstReq->Evt == CFG_ERR_IS_COMMIT)
        return true;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetVsRollbackHandle(uiVrID, pstLocal);
    // The session that carries out this virtual system's rollback passes, as long as the lowest
    // flag bit of the handle is set.
    return pstRollback && (pstRollback->usFlags & 1) && pstRollback->Worksession == usSessionId;
}

// A trial of a virtual system that does not share the logical system's handle.
const CFG_TESTRUN_HANDLE *OwnTestrun(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetVsTestrunHandle(uiVrID, pstLocal);
    bool bRuns = pstTestrun && pstTestrun->enTestrunState != CFG_TESTRUN_IDLE;
    // Virtual systems that share the handle of system 0 would show its trial as their own, and
    // system 0 would then be refused because of itself.
    return bRuns && pstTestrun != CFG_GetVsTestrunHandle(0, pstLocal) ? pstTestrun : nullptr;
}

uint32_t CheckVrForExclusiveLR(const CFG_VR_CTRL_CB &stVrCb, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB &stLock = stVrCb.stCfgLock;
    // The error code matters to the callers: CFG_ERR_SYSTEM_LOCKED lets CFG_LockRDB queue the
    // message, while the CFG_ERR_SYSTEM_BUSY of a user lock is handed back without waiting.
    if (IsHeld(stLock)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR0 conflict with VR%u lock, Exclusive Number: %u, Shared "
                  "Number: %u.\r\n",
                  stVrCb.uiVrID, stLock.usExclusiveNum, stLock.usShareNum);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    // Lent sessions ignore the user lock of a virtual system, but not its held locks or its trial.
    if (stLock.usLockRDBSsnID != CFG_SESSION_NONE && !IsLentSession(pstReq->SsnID)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR0 conflict with VR%u userlock, LockRDBSsnID: %u.\r\n",
                  stVrCb.uiVrID, stLock.usLockRDBSsnID);
        return CFG_ERR_SYSTEM_BUSY;
    }
    if (const CFG_TESTRUN_HANDLE *pstTestrun = OwnTestrun(stVrCb.uiVrID, pstLocal)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR0 conflict with VR%u testrun, enTestrunState: %u, "
                  "usSessionId: %u.\r\n",
                  stVrCb.uiVrID, pstTestrun->enTestrunState, pstTestrun->usSessionId);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    return CFG_OK;
}

// Only users' sessions, and the two reserved ones that are never lent, respect a user lock of
// another domain.
bool RespectsUserLock(uint16_t usSessionId)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // A session that can't be found does not respect the lock either, so the caller goes on as for
    // a temporary system session.
    return pstSession && !CFG_IsSysTempSession(pstSession) && !IsLentSession(usSessionId);
}

uint32_t GetLockQueue(uint32_t uiLrID, uint32_t uiVrID, bool bExclusive, uint16_t *pusQueueId, CFG_LOCAL_DATA *pstLocal)
{
    return bExclusive ? CFG_GetExcludeQueueID(uiLrID, uiVrID, pstLocal, pusQueueId)
                      : CFG_GetShareQueueID(uiLrID, uiVrID, pstLocal, pusQueueId);
}

// Takes one node out and lowers the counter of its type, which keeps the list and the counters in
// step. The node is freed here, so the caller must not use it afterwards.
void Release(CFG_LOCK_CB *pstLockCB, CFG_LOCK_NODE *pstNode, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstNode->SessionID;
    uint16_t &usNum = pstNode->LockType == CFG_LOCK_EXCLUSIVE ? pstLockCB->usExclusiveNum : pstLockCB->usShareNum;
    // A counter that is already 0 stays there; lowering it would wrap to 65535 and the domain
    // would look held for good.
    if (usNum)
        --usNum;
    PLT_ListRemove(&pstLockCB->stLockList, &pstNode->stNode);
    CFG_DEBUG("=LOCK=       Unlock successfully for configuration, sessionID = 0x%x, LockType = %u \r\n", usSessionId,
              pstNode->LockType);
    CMF_UpdateDebugInfo(CFG_DBGTYPE_LOCK, nullptr, usSessionId, uiMode);
    FreeBlock(pstNode);
    // Other domains, or a second lock of this session, may still be held, so the state is counted
    // anew instead of simply being set to free.
    CFG_UpdateSysStateOnLock(pstLocal);
}

// A take-over has locked for the commits and rollbacks that it must finish, in whichever virtual system.
bool HoldsInterruptedWork(CFG_LOCAL_DATA *pstLocal)
{
    // Only a prompt of the kind CFG_PROMPT_LOCK_SESSIONS needs the search; one exclusive lock in
    // any virtual system of the list is enough.
    if (pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS)
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            if (stVrCb.stCfgLock.usExclusiveNum)
                return true;
    return false;
}

} // namespace

// Maps the kind of transaction to the function that adjusts the request. A kind that is missing
// here goes to CFG_SetCfgTypeDefault, so a new kind needs its own row.
const CFG_KEY_ROW<CFG_LOCK_EVENT_FN *> g_astSetLockEventTbl[5] = {
    {0x00, CFG_SetCfgTypeNomal}, {0x04, CFG_SetCfgTypePrtolrOrInner}, {0x01, CFG_SetCfgTypePrtolrOrInner},
    {0x02, CFG_SetCfgTypeSync},  {0x10, CFG_SetCfgTypeIssu},
};

CFG_LOCK_EVENT_FN *CFG_GetLockEventFunByCfgType(uint32_t uiTransKind, const CFG_KEY_ROW<CFG_LOCK_EVENT_FN *> *pstTable)
{
    // The bound comes from the table above and not from the argument, so a table that is passed in
    // must have at least as many rows. A null table leads to the default.
    for (size_t n = 0; pstTable && n < std::size(g_astSetLockEventTbl); ++n)
        if (pstTable[n].uiKey == uiTransKind)
            return pstTable[n].pfn;
    return CFG_SetCfgTypeDefault;
}

void CFG_SetCfgTypeNomal(CFG_LOCK_REQ *pstReq)
{
    pstReq->IsReLock = 0;
}

void CFG_SetCfgTypePrtolrOrInner(CFG_LOCK_REQ *pstReq)
{
    // An edit becomes inner configuration, which CFG_CanBeLocked4VR later checks against the whole
    // list of virtual systems. Other events become protocol work, which skips the check against
    // the logical system.
    pstReq->Evt = pstReq->Evt == CFG_LOCKEVT_EDIT_CONFIG ? CFG_ERR_IS_INNER_CONFIG : CFG_LOCKEVT_PROTOCOL;
    pstReq->IsReLock = 0;
}

void CFG_SetCfgTypeSync(CFG_LOCK_REQ *pstReq)
{
    pstReq->Evt = CFG_ERR_IS_SYN_CONFIG;
    // With IsReLock set the request passes another session's user lock and is granted beside an
    // exclusive lock that is already held. Shared locks still refuse it when it is exclusive.
    pstReq->IsReLock = 1;
}

void CFG_SetCfgTypeIssu(CFG_LOCK_REQ *pstReq)
{
    pstReq->Evt = CFG_ERR_IS_ISSU;
    // This marks the request as a relock too, with the same rights as a synchronisation, but under
    // its own event.
    pstReq->IsReLock = 1;
}

// The request keeps its session: a lock without an owner could never be released.
void CFG_SetCfgTypeDefault(CFG_LOCK_REQ *pstReq)
{
    // Only an edit's event is changed, to that of a commit; other events stay as the caller gave
    // them.
    if (pstReq->Evt == CFG_LOCKEVT_EDIT_CONFIG)
        pstReq->Evt = CFG_ERR_IS_COMMIT;
    Fail(CFG_ERR_PARA_INVALID, "SetLockEvent");
}

// Fills the request for CFG_Lock from the session, the type and the event, and then lets the
// session's kind of transaction adjust it. Level and IsWait are not set here and stay the
// caller's.
uint32_t CFG_SetLockEvent(uint16_t usSessionId, uint8_t ucType, uint32_t uiEvt, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *)
{
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetLockEvent");
    pstReq->SsnID = usSessionId;
    pstReq->Type = ucType;
    pstReq->Evt = uiEvt;
    // Plain values come first, because the functions in the table change only what differs for
    // their kind.
    pstReq->IsReLock = 0;
    pstReq->IsTransLock = 0;
    uint8_t ucFlag = 0;
    if (uint32_t uiRet = DEP_SessionGetTransFlag(DEP_GetSessionCB(usSessionId), &ucFlag))
        return Fail(uiRet, "GetTransFlag");
    // The mask leaves only the bits for the kind of transaction; other bits in the flag would make
    // the search in the table fail.
    CFG_GetLockEventFunByCfgType(ucFlag & CFG_LOCK_TRANS_KIND_MASK, g_astSetLockEventTbl)(pstReq);
    return CFG_OK;
}

// --- Asking -----------------------------------------------------------------------------------

uint32_t CFG_WhoLockRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, CFG_LOCK_CB **ppstLockCB)
{
    if (!ppstLockCB)
        return Fail(CFG_ERR_PARA_NULLPTR, "WhoLockRDB");
    // The result points into the domain's own control block. It is not a copy, so changes made
    // through it take effect at once, and the caller must not free it.
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    *ppstLockCB = pstVrCb ? &pstVrCb->stCfgLock : nullptr;
    return pstVrCb ? CFG_OK : Fail(CFG_ERR_LRVR_NOT_EXSIT, "WhoLockRDB");
}

uint32_t CFG_GetLockEventByLrVr(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiLockEvt, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (!puiLockEvt || CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLockEvent");
    // If there is an exclusive lock, its event is the one that counts; shared ones are looked at
    // only without it. With no lock at all the search finds nothing and gives event 0 with
    // CFG_ERR_INVALID_LOCK_TYPE.
    const uint8_t ucType = pstLockCB->usExclusiveNum ? CFG_LOCK_EXCLUSIVE : CFG_LOCK_SHARED;
    const CFG_LOCK_NODE *pstLast = nullptr;
    for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCB->stLockList))
        if (stNode.LockType == ucType)
            pstLast = &stNode;
    *puiLockEvt = pstLast ? pstLast->LockEvt : 0;
    return pstLast ? CFG_OK : CFG_ERR_INVALID_LOCK_TYPE;
}

bool CFG_IsThisSsnLocked(const CFG_LOCK_CB *pstLockCB, uint16_t usSessionId)
{
    return pstLockCB && FindNode(pstLockCB, usSessionId);
}

CFG_LOCK_NODE *CFG_GetSessionLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("=LOCK= <- Receive an unlock event, SsnID = 0x%x \r\n", usSessionId);
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return nullptr;
    // Where the session has two locks this is the newer one. Null can mean either an unknown
    // domain or no lock.
    CFG_LOCK_NODE *pstNode = FindNode(pstLockCB, usSessionId);
    if (pstNode)
        CFG_DEBUG("Session(id=%u) has a lock.", usSessionId);
    else
        CFG_DEBUG("Session(id=%u) doesn't have any lock.", usSessionId);
    return pstNode;
}

bool CFG_IsSameLockExist(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCK_REQ *pstReq, uint32_t *puiSameSession,
                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (!pstReq || CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return false;
    for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCB->stLockList)) {
        // Event and type must both agree. The session need not, and the first match in the order
        // of the list decides what puiSameSession says.
        if (stNode.LockEvt != pstReq->Evt || stNode.LockType != pstReq->Type)
            continue;
        // The output is written only on a match, so the caller has to preset it.
        if (puiSameSession)
            *puiSameSession = stNode.SessionID == pstReq->SsnID;
        return true;
    }
    return false;
}

bool CFG_IsLockedBySysSsn(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return false;
    // One system session is enough, whatever the type of its lock.
    for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCB->stLockList))
        if (CFG_IsSysSessionByID(stNode.SessionID, pstLocal))
            return true;
    return false;
}

bool CFG_IsUserCommitExclusiveLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    // A commit can't hold an exclusive lock when the counter is 0, so the list isn't walked.
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB) || pstLockCB->usExclusiveNum == 0)
        return false;
    for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCB->stLockList)) {
        // The session is looked up only for commits; a commit whose session is gone does not count
        // as a user's.
        const CFG_SESSION_CB *pstSession =
            stNode.LockEvt == CFG_ERR_IS_COMMIT ? DEP_GetSessionCB(stNode.SessionID) : nullptr;
        if (pstSession && CFG_IsUserSession(pstSession))
            return true;
    }
    return false;
}

bool CFG_IsOnePhaseCommitSession(const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *)
{
    if (!pstReq || pstReq->Evt != CFG_ERR_IS_COMMIT)
        return false;
    // Preset to two stages, so a lookup that writes nothing does not turn the session into a
    // one-phase one.
    uint16_t usMode = CFG_EFFECT_2STAGE;
    DEP_SessionGetEffectModeBySessId(pstReq->SsnID, &usMode);
    return usMode == CFG_EFFECT_1STAGE || DEP_IsSessionBitFlagValid(pstReq->SsnID, CFG_SSNFLAG_ONEPHASE);
}

// Tells the rest of the system whether any domain is held. It counts from scratch and can be
// called after a refusal as well as after a change. A domain under nothing but a user lock is
// reported as free.
void CFG_UpdateSysStateOnLock(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiState = SYSTEM_STATE_FREE;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (IsHeld(stVrCb.stCfgLock))
            uiState = SYSTEM_STATE_LOCKED;
    DEP_SetSystemState(uiState);
}

// --- The checks that come before the rules of allocation ---------------------------------------

uint32_t CFG_CheckAbortTrialLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                 uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal)
{
    *puiDone = 0;
    // Requests with other events take the normal path, and so does an abort when no foreign user
    // lock stands in its way.
    if (pstReq->Evt != CFG_ERR_IS_TESTRUN_ABORT)
        return CFG_OK;
    // From here on the request is either left to the normal checks with *puiDone 0, or settled by
    // this function with *puiDone 1, whether it is granted or refused.
    const uint16_t usHolder = pstLockCB->usLockRDBSsnID;
    // A trial's commit has passed the user lock, whoever holds it; so must its way back.
    if (usHolder == CFG_SESSION_NONE || usHolder == pstReq->SsnID || pstReq->IsReLock || !IsExclusive(pstReq))
        return CFG_OK;
    *puiDone = 1;
    // Goes straight to the rules of allocation, so the script lock, the session's own lock and the
    // patch are not asked. Held locks can still refuse it.
    uint32_t uiRet = CFG_AllockLock4LRVR(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    CFG_UpdateSysStateOnLock(pstLocal);
    if (uiRet)
        return Fail(uiRet, "AbortTrial");
    NoteGranted(pstLockCB, pstReq, uiVrID);
    return CFG_OK;
}

uint32_t CFG_CheckUserLock(uint32_t, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                           CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usHolder = pstLockCB->usLockRDBSsnID;
    // Shared requests and relocks are not stopped by a user lock, nor is the holder itself.
    if (usHolder == CFG_SESSION_NONE || usHolder == pstReq->SsnID || pstReq->IsReLock || !IsExclusive(pstReq) ||
        PassesUserLock(uiVrID, pstLockCB, pstReq, pstLocal))
        return CFG_OK;
    CFG_UpdateSysStateOnLock(pstLocal);
    // CFG_LockRDB does not queue on this code, so the requester learns at once that another user
    // has the lock.
    return Fail(CFG_ERR_OTHER_USER_LOCK, "UserLock");
}

// Answers a session that already holds a lock in this domain. Repeated requests are not counted: a
// session that asks twice for the same plain lock has one node, and one unlock ends it. Only work
// on top of the session's own exclusive lock adds a node.
uint32_t CFG_CheckSessionLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_NODE *pstNode = FindNode(pstLockCB, pstReq->SsnID);
    *puiDone = pstNode != nullptr;
    if (!pstNode)
        return CFG_OK;
    CFG_UpdateSysStateOnLock(pstLocal);
    // A lock can't be turned into the other type. A session with a shared lock that asks for an
    // exclusive one is refused, as is the reverse.
    if (pstNode->LockType != pstReq->Type)
        return Fail(CFG_ERR_SYSTEM_LOCKED, "SessionLock");
    // A new request shows that the transaction is still alive, so its check count starts again.
    if (pstNode->IsTransLock)
        pstNode->CheckNum = 0;
    if (IsWorkOnOwnLock(*pstNode, *pstReq)) {
        if (uint32_t uiRet = CFG_AllocLockNode(pstLockCB, pstReq, pstLocal))
            return uiRet;
        // The counter must follow the second node: 1 becomes 2 here, and releasing the rollback
        // brings it back to 1 with the first lock still in place.
        ++pstLockCB->usExclusiveNum;
    }
    CFG_DEBUG("=LOCK=       Lock successfully because this session has locked, sessionID = 0x%x, LockType = %u, "
              "TimeCounter = %u\r\n",
              pstReq->SsnID, pstReq->Type, pstNode->CheckNum);
    return CFG_OK;
}

// --- The rules of allocation -------------------------------------------------------------------

uint32_t CFG_AllocLockNode(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Only makes and links the node. The caller raises the matching counter after success, and a
    // failure leaves list and counters as they were.
    CFG_LOCK_NODE *pstNode = NewBlock<CFG_LOCK_NODE>(pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstNewLockNode");
    pstNode->SessionID = pstReq->SsnID;
    pstNode->LockType = pstReq->Type;
    pstNode->IsReLock = pstReq->IsReLock;
    // A trial's abort is stored as a rollback, so later questions about the event see a rollback
    // and IsWork recognises the lock.
    pstNode->LockEvt = pstReq->Evt == CFG_ERR_IS_TESTRUN_ABORT ? uint32_t{CFG_ERR_IS_ROLLBACK} : pstReq->Evt;
    pstNode->LockLevel = pstReq->Level;
    pstNode->IsTransLock = pstReq->IsTransLock;
    // The order of the list is the order of age, on which FindNode and CFG_GetLockEventByLrVr
    // rely.
    PLT_ListAddTail(&pstLockCB->stLockList, &pstNode->stNode);
    return CFG_OK;
}

uint32_t CFG_AllocSharedLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Besides an exclusive lock, a waiting exclusive request turns new readers away unless they
    // are relocks. With CFG_SCH_WRITE_FIRST only one shared lock exists at a time: with usShareNum
    // 1 a second request is refused, where other modes would raise it to 2.
    if (pstLockCB->usExclusiveNum || (pstLockCB->uiExclusiveWait && !pstReq->IsReLock) ||
        (pstLocal->enSchMode == CFG_SCH_WRITE_FIRST && pstLockCB->usShareNum))
        return CFG_ERR_SYSTEM_LOCKED;
    if (uint32_t uiRet = CFG_AllocLockNode(pstLockCB, pstReq, pstLocal))
        return uiRet;
    ++pstLockCB->usShareNum;
    return CFG_OK;
}

uint32_t CFG_AllocExclusiveLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Shared locks refuse even a relock, for a writer can't work beside readers.
    if (pstLockCB->usShareNum) {
        // Marks that a writer waits, so that AllocSharedLock lets no new readers in and the
        // present ones run out. The mark is left off when the request won't wait, since it would
        // block readers for nobody, and when readers come first.
        if (!pstLockCB->usExclusiveNum && pstReq->IsWait == 1 && pstLocal->enSchMode != CFG_SCH_READ_FIRST)
            pstLockCB->uiExclusiveWait = 1;
        return CFG_ERR_SYSTEM_LOCKED;
    }
    // A relock is granted beside the existing lock and raises the counter to 2, so code that reads
    // usExclusiveNum must not take it for a yes or no.
    if (pstLockCB->usExclusiveNum && !pstReq->IsReLock)
        return CFG_ERR_SYSTEM_LOCKED;
    if (uint32_t uiRet = CFG_AllocLockNode(pstLockCB, pstReq, pstLocal))
        return uiRet;
    // The mark is cleared only once the node exists; if memory fails, the writer is still waiting
    // and readers stay out.
    pstLockCB->uiExclusiveWait = 0;
    ++pstLockCB->usExclusiveNum;
    return CFG_OK;
}

// The logical system's exclusive lock covers its virtual systems, so with virtual systems in use
// none of them may be held, under a user lock or in a trial of its own. The first conflict found
// decides the error code.
uint32_t CFG_AllocExclusiveLock4LR(uint32_t, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->uiVsMode)
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            if (stVrCb.uiVrID != 0)
                if (uint32_t uiRet = CheckVrForExclusiveLR(stVrCb, pstReq, pstLocal))
                    return uiRet;
    return CFG_AllocExclusiveLock(pstLockCB, pstReq, pstLocal);
}

uint32_t CFG_AllocSharedLock4LR(uint32_t, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Readers of the logical system conflict only with writers in a virtual system; shared locks,
    // user locks and trials there do not matter.
    if (pstLocal->uiVsMode)
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
            if (stVrCb.uiVrID == 0 || stVrCb.stCfgLock.usExclusiveNum == 0)
                continue;
            CFG_DEBUG("=LOCK=       When alloc shared lock, VR0 conflict with VR%u lock, Exclusive Number: %u.\r\n",
                      stVrCb.uiVrID, stVrCb.stCfgLock.usExclusiveNum);
            return CFG_ERR_SYSTEM_LOCKED;
        }
    return CFG_AllocSharedLock(pstLockCB, pstReq, pstLocal);
}

// Keeps a virtual system from overtaking the logical system. Here pstVrCB is the block of system
// 0, whose queues are looked at, while uiVrID is the requester and serves only the log.
uint32_t CFG_CheckLrIsWaitLock4VR(uint32_t uiVrID, CFG_VR_CTRL_CB *pstVrCB, const CFG_LOCK_REQ *pstReq,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // Whoever waits for the end of a trial can't have the lock before the trial's way back had it.
    const bool bPasses = pstReq->Evt == CFG_ERR_IS_TESTRUN_ABORT || CFG_IsOnePhaseCommitSession(pstReq, pstLocal);
    // Without this the virtual systems could keep taking locks in turn, and the message waiting in
    // system 0 might not find them all free.
    if (!bPasses && !CFG_IsNullQueue(pstVrCB->MsgExQID, pstLocal)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock for VR%u, LR has exclude msg to wait.\r\n", uiVrID);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    if (!bPasses && !CFG_IsNullQueue(pstVrCB->MsgShQID, pstLocal)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock for VR%u, LR has shared msg to wait.\r\n", uiVrID);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    // A trial in system 0 refuses the request even when it may pass the queues.
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetVsTestrunHandle(0, pstLocal);
    if (pstTestrun && pstTestrun->enTestrunState != CFG_TESTRUN_IDLE) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR%u conflict with VR0 testrun, enTestrunState: %u, "
                  "usSessionId: %u.\r\n",
                  uiVrID, pstTestrun->enTestrunState, pstTestrun->usSessionId);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    return CFG_OK;
}

uint32_t CFG_CheckIsLocked4VR(uint32_t uiVrID, CFG_VR_CTRL_CB *pstVrCB, const CFG_LOCK_REQ *pstReq,
                              CFG_LOCAL_DATA *pstLocal)
{
    // While the component is in the data-ready state, restoring a virtual system passes the queues
    // and the trial of system 0. A held lock still stops it.
    const bool bRestore = pstLocal->CompState == CFG_COMP_STATE_DATA_READY && pstReq->Evt == CFG_ERR_IS_VS_RESTORE;
    // Waiting messages and the trial matter only for system 0; when the whole list is checked for
    // inner configuration, the other entries skip this step.
    if (pstVrCB->uiVrID == 0 && !bRestore)
        if (uint32_t uiRet = CFG_CheckLrIsWaitLock4VR(uiVrID, pstVrCB, pstReq, pstLocal))
            return uiRet;
    const CFG_LOCK_CB &stLock = pstVrCB->stCfgLock;
    // An exclusive lock in a virtual system conflicts with readers of the logical system as well
    // as with its writers.
    if (IsHeld(stLock)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR%u conflict with VR0 lock, Exclusive Number: %u, Shared "
                  "Number: %u.\r\n",
                  uiVrID, stLock.usExclusiveNum, stLock.usShareNum);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    // Gives CFG_ERR_SYSTEM_BUSY, so the request is refused without waiting; a user lock may last
    // far longer than a commit.
    if (stLock.usLockRDBSsnID != CFG_SESSION_NONE && RespectsUserLock(pstReq->SsnID)) {
        CFG_DEBUG("=LOCK=       When alloc exclusive lock, VR%u conflict with VR0 userlock, LockRDBSsnID: %u.\r\n",
                  uiVrID, stLock.usLockRDBSsnID);
        return CFG_ERR_SYSTEM_BUSY;
    }
    return CFG_OK;
}

uint32_t CFG_CanBeLocked4VR(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Ordinary requests are compared only with the logical system above them. If that has no
    // control block, nothing stands in the way.
    if (pstReq->Evt != CFG_ERR_IS_INNER_CONFIG) {
        CFG_VR_CTRL_CB *pstLrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
        return pstLrCb ? CFG_CheckIsLocked4VR(uiVrID, pstLrCb, pstReq, pstLocal) : CFG_OK;
    }
    // Inner configuration must find the whole list free, with the requester's own system not left
    // out.
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiRet = CFG_CheckIsLocked4VR(uiVrID, &stVrCb, pstReq, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_AllocExclusiveLock4VR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                   CFG_LOCAL_DATA *pstLocal)
{
    // Protocol work goes on beside a lock of the logical system; only the locks of its own virtual
    // system can refuse it.
    if (pstLocal->uiVsMode && pstReq->Evt != CFG_LOCKEVT_PROTOCOL)
        if (uint32_t uiRet = CFG_CanBeLocked4VR(uiLrID, uiVrID, pstReq, pstLocal))
            return uiRet;
    return CFG_AllocExclusiveLock(pstLockCB, pstReq, pstLocal);
}

uint32_t CFG_AllocSharedLock4VR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                CFG_LOCAL_DATA *pstLocal)
{
    // Without virtual systems the pointer stays null, which skips both checks below and leaves
    // only the domain's own lock.
    const CFG_VR_CTRL_CB *pstLrCb = pstLocal->uiVsMode ? CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal) : nullptr;
    // Only writers that wait in system 0 hold readers back; waiting readers there are no conflict.
    if (pstLrCb && !CFG_IsNullQueue(pstLrCb->MsgExQID, pstLocal)) {
        CFG_DEBUG("=LOCK=       When alloc shared lock for VR%u, LR has exclude msg to wait.\r\n", uiVrID);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    if (pstLrCb && pstLrCb->stCfgLock.usExclusiveNum) {
        CFG_DEBUG("=LOCK=       When alloc shared lock, VR%u conflict with VR0 lock, Exclusive Number: %u.\r\n", uiVrID,
                  pstLrCb->stCfgLock.usExclusiveNum);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    return CFG_AllocSharedLock(pstLockCB, pstReq, pstLocal);
}

uint32_t CFG_AllockLock4LRVR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                             CFG_LOCAL_DATA *pstLocal)
{
    // The system that serves the request can differ from the one named, and its number chooses
    // between the rules for system 0 and those for a virtual system.
    uiVrID = ServingVs(uiLrID, uiVrID);
    switch (pstReq->Type) {
    case CFG_LOCK_EXCLUSIVE:
        return uiVrID == 0 ? CFG_AllocExclusiveLock4LR(uiLrID, pstLockCB, pstReq, pstLocal)
                           : CFG_AllocExclusiveLock4VR(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    case CFG_LOCK_SHARED:
        return uiVrID == 0 ? CFG_AllocSharedLock4LR(uiLrID, pstLockCB, pstReq, pstLocal)
                           : CFG_AllocSharedLock4VR(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    default:
        CFG_DEBUG("=LOCK=LockType %u, uiVrID %u.\r\n", pstReq->Type, uiVrID);
        return CFG_OK;
    }
}

// --- Locking -----------------------------------------------------------------------------------

uint32_t CFG_Lock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CFG_Lock");
    CFG_DEBUG("=LOCK= -> Receive a lock event, SsnID = 0x%x, IsReLock = %u, Type = %u, Evt = 0x%08x, Level = %u, "
              "IsWait = %u, VsID = %u, VsMode = %u.\r\n",
              pstReq->SsnID, pstReq->IsReLock, pstReq->Type, pstReq->Evt, pstReq->Level, pstReq->IsWait, uiVrID,
              pstLocal->uiVsMode);
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return Fail(CFG_ERR_PARA_NULLPTR, "getLockRDB");
    PrintState("Before lock", pstLockCB, pstLocal);

    // The order matters: the way back of a trial must come before the user lock that it may pass,
    // and the session's own lock before the patch, so that a session that already holds its lock
    // is not refused in the middle of its work.
    uint32_t uiDone = 0;
    uint32_t uiRet = CFG_CheckAbortTrialLock(uiLrID, uiVrID, pstLockCB, pstReq, &uiDone, pstLocal);
    if (uiRet || uiDone)
        return uiRet;
    // Stands before the check of the session's own lock, so even a session that has an exclusive
    // lock is refused when another one holds the user lock.
    uiRet = CFG_CheckUserLock(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    if (uiRet)
        return uiRet;
    // CFG_ERR_IS_LOCK_CONFIG is one of the two codes on which CFG_LockRDB lets the message wait,
    // while CFG_LockRDBByApp hands it back at once.
    if (IsScriptLocked(pstReq, pstLocal->stScriptLock)) {
        CFG_UpdateSysStateOnLock(pstLocal);
        return Fail(CFG_ERR_IS_LOCK_CONFIG, "ScriptLock");
    }
    // With uiDone set there is nothing left to allocate; going on would be refused by the
    // session's own lock or add a second node for it.
    uiRet = CFG_CheckSessionLock(pstLockCB, pstReq, &uiDone, pstLocal);
    if (uiRet || uiDone)
        return uiRet;
    if (IsBlockedByPatch(pstReq, pstLocal)) {
        CFG_DEBUG("=LOCK=       Can not lock on doing buildrun patch, LockEvt %u, uiVrID %u.\r\n", pstReq->Evt, uiVrID);
        return Fail(CFG_INFO_BUILDRUN_PATCH, "ExLockFail");
    }

    uiRet = CFG_AllockLock4LRVR(uiLrID, uiVrID, pstLockCB, pstReq, pstLocal);
    // Done before the result is looked at, so the state is right after a refusal too.
    CFG_UpdateSysStateOnLock(pstLocal);
    CFG_DEBUG("=LOCK=       After  lock, there are %u lock, Scheduler Mode: %u, Shared Number: %u, Exclusive Number: "
              "%u, Is Exclusive Wait: %u, uiRet = 0x%x \r\n",
              pstLockCB->stLockList.uiCount, pstLocal->enSchMode, pstLockCB->usShareNum, pstLockCB->usExclusiveNum,
              pstLockCB->uiExclusiveWait, uiRet);
    if (uiRet)
        return Fail(uiRet, "AddLockFail");
    NoteGranted(pstLockCB, pstReq, uiVrID);
    return CFG_OK;
}

uint32_t CFG_LockRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockRDB");
    const CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    const uint16_t usSessionId = pstHead->usSessionId;
    // The session is at work again, so the timer of its hold must not run out during the request.
    if (DEP_IsSessionInWaitMode(usSessionId))
        CFG_StopUpateHoldTimer(usSessionId, pstLocal);
    // With ConfigSchMode 0 an ordinary session's request does not reserve the next turn:
    // AllocExclusiveLock then leaves uiExclusiveWait as it is, and new readers may still come in.
    if (!CFG_IsSysSessionByID(usSessionId, pstLocal) && pstLocal->ConfigSchMode == 0)
        pstReq->IsWait = 0;

    uint32_t uiRet = CFG_Lock(uiLrID, uiVrID, pstReq, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Only a held lock or a script's lock is waited for. User locks, a running patch and failures
    // go back to the caller.
    if (uiRet != CFG_ERR_SYSTEM_LOCKED && uiRet != CFG_ERR_IS_LOCK_CONFIG)
        return Fail(uiRet, "SYSTEM_LOCKED");

    uint32_t uiWaitMs = 0;
    // How long the message may wait depends on the request and the message; an error here ends the
    // request without queueing it.
    uiRet = GetLockWait(*pstReq, *pstMsg, uiWaitMs, pstLocal);
    if (uiRet)
        return uiRet;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uiRet = GetLockQueue(uiLrID, uiVrID, IsExclusive(pstReq), &usQueueId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "GetQueueID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, uiWaitMs, &pstContext);
    if (uiRet)
        return Fail(uiRet, "Insert2Queue");
    CFG_DEBUG("Insert one message to lock exclude queue, queue ID is 0x%x, session id is 0x%x, trans no is 0x%x\r\n",
              usQueueId, usSessionId, MsgTransNo(pstMsg));
    // Once the message is queued the answer is always CFG_ERR_SYSTEM_LOCKED, even if a script's
    // lock was the cause.
    return CFG_ERR_SYSTEM_LOCKED;
}

uint32_t CFG_LockRDBByApp(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, DMS_MSG *pstAppMsg,
                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAppMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockRDB");
    uint32_t uiRet = CFG_Lock(uiLrID, uiVrID, pstReq, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // A null request also ends here with its own error, so pstReq can be used below.
    if (uiRet != CFG_ERR_SYSTEM_LOCKED)
        return Fail(uiRet, "LockRDB");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // Any type other than shared goes to the exclusive queue. In CFG_LockRDB it is the other way
    // round: any type other than exclusive goes to the shared one.
    uiRet = GetLockQueue(uiLrID, uiVrID, pstReq->Type != CFG_LOCK_SHARED, &usQueueId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "GetQueueID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The time to wait is fixed here and not taken from the request or the message.
    uiRet = CFG_InsertAppMsg2Queue(pstAppMsg, pstLocal, usQueueId, CFG_LOCK_WAIT_LONG_MS, 0, &pstContext);
    return uiRet ? Fail(uiRet, "Insert2Queue") : CFG_ERR_SYSTEM_LOCKED;
}

// --- Unlocking ---------------------------------------------------------------------------------

uint32_t CFG_UnLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CFG_UnLock");
    CFG_DEBUG("=LOCK= <- Receive an unlock event, SsnID = 0x%x, VsID = %u, VsMode = %u.\r\n", usSessionId, uiVrID,
              pstLocal->uiVsMode);
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLockCB))
        return Fail(CFG_ERR_PARA_NULLPTR, "getLockRDB");
    PrintState("Before unlock", pstLockCB, pstLocal);

    // Taken before the release, because the step for the script lock needs to know whether anybody
    // held the domain at the start.
    const bool bHeld = IsHeld(*pstLockCB);
    // A time that is over was the session's own; its work goes on.
    CFG_LOCK_NODE *pstNode = FindNode(pstLockCB, usSessionId, uiMode == CFG_UNLOCK_TIMEOUT);
    // A transaction's lock ends only with CFG_UNLOCK_TRANS. Other modes get CFG_OK and leave it in
    // place, so CFG_OK does not prove that the lock is gone.
    if (pstNode && pstNode->IsTransLock && uiMode != CFG_UNLOCK_TRANS) {
        CFG_DEBUG("=LOCK=       Unlock successfully for trans without endding, sessionID = 0x%x, LockType = %u \r\n",
                  usSessionId, pstNode->LockType);
        return CFG_OK;
    }
    // Normally one call ends one lock, so a rollback on top of a commit leaves the commit's lock.
    // These two modes end the session's second lock too.
    const bool bAll = uiMode == CFG_UNLOCK_TRANS || uiMode == CFG_UNLOCK_TOO_LONG;
    if (pstNode) {
        Release(pstLockCB, pstNode, uiMode, pstLocal);
        // Each round searches anew, because Release has freed the node found before.
        while (CFG_LOCK_NODE *pstOther = bAll ? FindNode(pstLockCB, usSessionId) : nullptr)
            Release(pstLockCB, pstOther, uiMode, pstLocal);
    } else {
        CFG_DEBUG("=LOCK=       Unlock successfully without lock, sessionID = 0x%x \r\n", usSessionId);
        CFG_UpdateSysStateOnLock(pstLocal);
    }
    // The script lock goes once the session has no lock left here, or when the domain was free
    // from the start. It stays if the session still has its first lock, or if it had none while
    // others held the domain.
    if ((pstNode || !bHeld) && !FindNode(pstLockCB, usSessionId))
        ResetScriptLock(usSessionId, pstLocal);
    // The prompt is cleared only when the last exclusive lock here is gone and no virtual system
    // still holds one for work that a take-over must finish.
    if (pstLockCB->usExclusiveNum == 0 && !HoldsInterruptedWork(pstLocal))
        pstLocal->stBackupCb.PromtPrimaryLockEvt = CFG_PROMPT_LOCK_NONE;
    return CFG_OK;
}

uint32_t CFG_UnLockSsn(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSessionId, uint32_t uiMode,
                       CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = static_cast<uint16_t>(uiSessionId);
    // Only the low 16 bits count as the session. CFG_SESSION_NONE is a request with nothing to
    // release and succeeds without touching the domain.
    return usSessionId == CFG_SESSION_NONE ? CFG_OK : CFG_UnLock(uiLrID, uiVrID, usSessionId, uiMode, pstLocal);
}

uint32_t CFG_UnLockAll(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_LOCK_CB &stLock = stVrCb.stCfgLock;
        // The user lock is kept apart from the list of nodes, so it needs a release of its own.
        if (stLock.usLockRDBSsnID != CFG_SESSION_NONE)
            CFG_UndoUserLock(stVrCb.uiLrID, stVrCb.uiVrID, stLock.usLockRDBSsnID, 1, 0, pstLocal);
        // The plain mode is used, so a lock that belongs to a transaction is left in place.
        for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(stLock.stLockList))
            CFG_UnLock(stVrCb.uiLrID, stVrCb.uiVrID, stNode.SessionID, CFG_UNLOCK_PLAIN, pstLocal);
    }
    return CFG_OK;
}

// Empties a domain's lock without the steps of a normal release: neither the state of the system
// nor the script lock is brought up to date here.
void CFG_DestroyLock(CFG_VR_CTRL_CB *pstVrCB, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCB) {
        Fail(CFG_ERR_PARA_NULLPTR, "DestroyLock");
        return;
    }
    CFG_LOCK_CB &stLock = pstVrCB->stCfgLock;
    // Takes the head again in each round, so no freed node is used to find the next one.
    while (CFG_LOCK_NODE *pstNode = ListHead<CFG_LOCK_NODE>(stLock.stLockList)) {
        PLT_ListRemove(&stLock.stLockList, &pstNode->stNode);
        FreeBlock(pstNode);
    }
    // The timer is found by the holder's session, so it must go before the holder is forgotten
    // below.
    if (stLock.usLockRDBSsnID != CFG_SESSION_NONE)
        DropUserLockTimer(stLock.usLockRDBSsnID, pstLocal);
    stLock.usLockRDBSsnID = CFG_SESSION_NONE;
    stLock.ucUserLockMeans = 0;
    // The nodes were removed without lowering the counters, so these are set to match the empty
    // list.
    stLock.usShareNum = stLock.usExclusiveNum = 0;
    stLock.uiExclusiveWait = 0;
    stLock.usUserLockTimeLen = CFG_USERLOCK_TIME_NONE;
}
