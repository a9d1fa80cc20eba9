/*
 * Records configuration locks from taking to release and prints those records along with the locks
 * held now. A record enters the debug list marked as held; at release the newest held record of
 * that session gets its unlock mode and time, and a lock held too long is also reported to the
 * diagnostic log. Both steps offer the record to the mass log. The displays draw on two sources,
 * the recorded history and the live lock blocks of the virtual systems; the latter can also go to
 * the file log.
 */
#include "session/lock/lock_trace.h"

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/log/mass_log.h"
#include "session/lock/lock.h"

namespace
{

// The limit is inclusive: a lock held for 11 seconds is reported, one held for 10 is not.
constexpr uint32_t LONG_HELD_SECONDS = 11;
constexpr uint32_t LONG_HELD_TEXT = 512;
// Here the limit is only printed beside a node's CheckNum, so that a reader sees how near the
// release is.
constexpr uint32_t MAX_CHECK_NUM = 7200; // long-time ticks after which a lock is released
constexpr uint32_t PHASE_HEAD = 0, PHASE_FOOT = 2;

// The newest record of the session that is still open.
CFG_LOCK_TRACE_REC *FindOpen(uint32_t uiType, uint16_t usSessionId)
{
    void *pvCursor = nullptr;
    // Walks from the newest record back, so when a session has several open records, an unlock
    // closes the one taken last.
    for (void *pvRec = CMF_DebugInfoLast(uiType, &pvCursor); pvRec; pvRec = CMF_DebugInfoPre(uiType, &pvCursor)) {
        auto *pstRec = static_cast<CFG_LOCK_TRACE_REC *>(pvRec);
        if (pstRec->SsnID == usSessionId && pstRec->UnLockMode == CFG_LOCK_REC_HELD)
            return pstRec;
    }
    return nullptr;
}

// Expects a record that is already closed, since it prints the unlock mode and time too. The text
// holds at most 511 characters; snprintf cuts a longer one.
void ReportLongHeld(uint32_t uiType, const CFG_LOCK_TRACE_REC &stRec, const CFG_LOCAL_DATA *pstLocal)
{
    char szText[LONG_HELD_TEXT];
    const QEB_SYSTIME &stLock = stRec.LockTime, &stUnLock = stRec.UnLockTime;
    snprintf(szText, sizeof(szText),
             "CFG Lock Trace: SsnID=0x%08x, VsId=0x%08x, LockType=0x%08x, UnLockMode=0x%08x, LockEvt=0x%08x, "
             "IsLockWait=0x%08x, IsRelock=0x%08x, WaitShareNum=0x%08x, ExclusiveNum=0x%08x, IsExclusiveWait=0x%08x, "
             "LockTime=%02u-%02u,%02u:%02u:%02u:%03u, UnLockTime=%02u-%02u,%02u:%02u:%02u:%03u",
             stRec.SsnID, stRec.VsId, stRec.LockType, stRec.UnLockMode, stRec.LockEvt, stRec.IsLockWait, stRec.IsRelock,
             stRec.WaitShareNum, stRec.ExclusiveNum, stRec.IsExclusiveWait, stLock.ucMonth, stLock.ucDay, stLock.ucHour,
             stLock.ucMinute, stLock.ucSecond, stLock.uiMillSec, stUnLock.ucMonth, stUnLock.ucDay, stUnLock.ucHour,
             stUnLock.ucMinute, stUnLock.ucSecond, stUnLock.uiMillSec);
    // The finished text goes through "%s", so that nothing in it is read as a format again.
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiType, "%s", szText);
}

void FormatRecord(const CFG_LOCK_TRACE_REC &stRec, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    char szLock[64] = "", szUnLock[64] = "";
    // The record is packed, so the times are copied into ordinary locals before their addresses
    // are handed on.
    const QEB_SYSTIME stLock = stRec.LockTime, stUnLock = stRec.UnLockTime;
    CFG_FormatSystime(&stLock, szLock, g_pstCfgThis);
    CFG_FormatSystime(&stUnLock, szUnLock, g_pstCfgThis);
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput,
             "0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x    0x%08x    0x%08x        %-35s%s\r\n",
             stRec.SsnID, stRec.VsId, stRec.LockType, stRec.UnLockMode, stRec.LockEvt, stRec.IsLockWait, stRec.IsRelock,
             stRec.WaitShareNum, stRec.ExclusiveNum, stRec.IsExclusiveWait, szLock, szUnLock);
}

ListOf<CFG_LOCK_NODE> Nodes(const CFG_LOCK_CB &stLock)
{
    return ListOf<CFG_LOCK_NODE>(stLock.stLockList);
}

} // namespace

// Takes a snapshot: the share and exclusive counts are those of the lock block at the time of the
// call and aren't updated at unlock.
uint32_t CFG_DBG_InsertLockRec(uint32_t uiType, void *pvReq, uintptr_t uLockCB, uintptr_t uVrID)
{
    const auto *pstReq = static_cast<const CFG_LOCK_REQ *>(pvReq);
    const auto *pstLockCB = reinterpret_cast<const CFG_LOCK_CB *>(uLockCB);
    if (!pstReq || !pstLockCB)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertLockRec");
    // Zeroing the whole record leaves UnLockTime at zero, which marks a lock that is still held.
    CFG_LOCK_TRACE_REC stRec{};
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    stNow.ucWeek = 0;
    stRec.SsnID = pstReq->SsnID;
    stRec.LockType = pstReq->Type;
    // FindOpen looks for this value; without it the unlock would not find the record.
    stRec.UnLockMode = CFG_LOCK_REC_HELD;
    stRec.LockEvt = pstReq->Evt;
    stRec.IsRelock = pstReq->IsReLock;
    stRec.IsLockWait = pstReq->IsWait;
    stRec.WaitShareNum = pstLockCB->usShareNum;
    stRec.ExclusiveNum = pstLockCB->usExclusiveNum;
    stRec.IsExclusiveWait = pstLockCB->uiExclusiveWait;
    stRec.LockTime = stNow;
    stRec.VsId = static_cast<uint32_t>(uVrID);
    // The mass log gets its copy before the insertion, so it is offered the record even when the
    // debug list fails to take it.
    CFG_DBG_MassLog_CacheLockRec(g_pstCfgThis, &stRec);
    return CMF_InsertOneDebugInfoNode(uiType, &stRec, sizeof(stRec));
}

// Closes at most one record per call. A session without an open record is no error: nothing is
// written and the answer is still CFG_OK.
uint32_t CFG_DBG_UpdateLockRec(uint32_t uiType, void *, uintptr_t uSessionId, uintptr_t uUnlockMode)
{
    CFG_LOCK_TRACE_REC *pstRec = FindOpen(uiType, static_cast<uint16_t>(uSessionId));
    if (!pstRec)
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    stNow.ucWeek = 0;
    // Overwriting the held mark is what closes the record. It has to come before the mass log
    // call, so that the log's second entry for this lock shows the release.
    pstRec->UnLockMode = static_cast<uint8_t>(uUnlockMode);
    pstRec->UnLockTime = stNow;
    CFG_DBG_MassLog_CacheLockRec(g_pstCfgThis, pstRec);
    uint32_t uiSeconds = 0;
    const QEB_SYSTIME stLockTime = pstRec->LockTime;
    // The answer is yes when the second time is the later one.
    if (CFG_SysTimeCalSec(&stLockTime, &stNow, &uiSeconds) && uiSeconds >= LONG_HELD_SECONDS && g_pstCfgThis)
        ReportLongHeld(uiType, *pstRec, g_pstCfgThis);
    return CFG_OK;
}

void CFG_DBG_MassLog_CacheLockRec(CFG_LOCAL_DATA *pstLocal, const CFG_LOCK_TRACE_REC *pstRec)
{
    // Both callers pass g_pstCfgThis without testing it, so the null test here is what lets them
    // run before the local data exists.
    if (pstLocal && pstRec && pstLocal->hMassLog)
        CMF_MassLog_Mng_CacheOneLog(pstLocal->hMassLog, CFG_LOG_LOCK_TRACE, pstRec, sizeof(*pstRec));
}

// --- Displays ---------------------------------------------------------------------------------

uint32_t CFG_DBG_FormatLockRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    if (!pvOutput || !pfnPrint) {
        CFG_DEBUG("The output of the lock trace is null.\r\n");
        return CFG_ERR_BASE;
    }
    pfnPrint(PHASE_HEAD, pvOutput,
             "\r\n*************************************BEGIN*************************************\r\n");
    pfnPrint(PHASE_HEAD, pvOutput, "The lock trace from cfg: \r\n");
    pfnPrint(PHASE_HEAD, pvOutput,
             "SsnID       VsId        LockType    UnLockMode  LockEvt     IsLockWait  IsRelock    WaitShareNum  "
             "ExclusiveNum  IsExclusiveWait   LockTime                           UnLockTime\r\n");
    // Oldest first, the opposite direction to the search for an open record, so the table reads in
    // order of insertion.
    void *pvCursor = nullptr;
    for (void *pvRec = CMF_DebugInfoFirst(uiType, &pvCursor); pvRec; pvRec = CMF_DebugInfoNext(uiType, &pvCursor))
        FormatRecord(*static_cast<const CFG_LOCK_TRACE_REC *>(pvRec), pvOutput, pfnPrint);
    // The history needs no local data, but the live locks do; without it the display ends after
    // the table.
    if (g_pstCfgThis) {
        const uint32_t uiLrID = OwnLogicalSystem();
        // The result of each call is ignored, so a virtual system whose lock block can't be found
        // doesn't keep the others from being shown.
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList))
            CFG_DBG_FormatVrLock(uiType, pvOutput, pfnPrint, uiLrID, stVrCb.uiVrID);
        CFG_CmfLockDebugFormat(pvOutput, pfnPrint);
    }
    pfnPrint(PHASE_FOOT, pvOutput,
             "\r\n*************************************END***************************************\r\n");
    return CFG_OK;
}

// Prints the lock block as it is now, not the recorded history. It reads the scheduler mode
// through g_pstCfgThis, so the local data must exist.
uint32_t CFG_DBG_FormatVrLock(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID, uint32_t uiVrID)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = CFG_WhoLockRDB(uiLrID, uiVrID, g_pstCfgThis, &pstLockCB))
        return Fail(uiRet, "WhoLockRDB");
    const CFG_LOCK_CB &stLock = *pstLockCB;
    // Fixes the phase and the output for the lines below. Their texts begin with the line break,
    // so a new line should do the same.
    auto Print = [&](const char *szFormat, auto... value) {
        pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, szFormat, value...);
    };
    Print("\r\n------------------------------------------------------------------------------");
    Print("\r\nVs%u System Lock Information is as follows:", uiVrID);
    Print("\r\n   User-Lock Session ID is %u", stLock.usLockRDBSsnID);
    for (const CFG_LOCK_NODE &stNode : Nodes(stLock))
        Print("\r\n   SessionID = %u, VrID = %u, IsReLock = %u, IsTransLock = %u, LockType = %u, LockEvt = 0x%08x, "
              "LockLevel = %u, CheckNum = %u, MaxCheckNum = %u",
              stNode.SessionID, uiVrID, stNode.IsReLock, stNode.IsTransLock, stNode.LockType, stNode.LockEvt,
              stNode.LockLevel, stNode.CheckNum, MAX_CHECK_NUM);
    // A second walk puts the user's lock after the complete node list instead of between its
    // entries.
    for (const CFG_LOCK_NODE &stNode : Nodes(stLock))
        if (stNode.LockEvt == CFG_ERR_IS_USER_LOCK)
            Print("\r\n   System is locked by user, session ID is %u", stNode.SessionID);
    Print(
        "\r\n   There are %u lock, scheduler Mode: %u, Shared Number: %u, Exclusive Number: %u, Is Exclusive Wait: %u",
        stLock.stLockList.uiCount, g_pstCfgThis->enSchMode, stLock.usShareNum, stLock.usExclusiveNum,
        stLock.uiExclusiveWait);
    // With no lock node the display stops here, so the username lock is left out even if its
    // isLock is set.
    if (stLock.stLockList.uiCount == 0)
        return CFG_OK;
    const CFG_USERNAME_LOCK &stName = stLock.stUserNameLock;
    const CMF_DATETIME &stTime = stName.stLockTime;
    Print("\r\n");
    Print("\r\n   username-lock info: isLock %u identifier %u user %s, locktime %04u-%02u-%02u %02u:%02u:%02u\r\n",
          stName.isLock, stName.uiId, stName.szUserName, stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour,
          stTime.ucMinute, stTime.ucSecond);
    return CFG_OK;
}

// The same live state for the file log, one log call per line and without line breaks in the
// texts. There is no result to return, so a failed lookup is only passed to Fail.
void CFG_DBG_FileLogVsLock(uint32_t uiLrID, uint32_t uiVrID)
{
    CFG_LOCK_CB *pstLockCB = nullptr;
    if (uint32_t uiRet = CFG_WhoLockRDB(uiLrID, uiVrID, g_pstCfgThis, &pstLockCB)) {
        Fail(uiRet, "WhoLockRDB");
        return;
    }
    const CFG_LOCK_CB &stLock = *pstLockCB;
    const bool bNodes = stLock.stLockList.uiCount != 0;
    auto Print = [](const char *szFormat, auto... value) {
        CMF_FileLog(g_pstCfgThis->uiFileLogId, szFormat, value...);
    };
    Print("------------------------------------------------------------------------------");
    Print("Vs%u lock as follows:", uiVrID);
    if (stLock.usLockRDBSsnID != CFG_SESSION_NONE)
        Print("User-Lock Ssn:%u", stLock.usLockRDBSsnID);
    for (const CFG_LOCK_NODE &stNode : Nodes(stLock))
        Print("SsnID=%u,VrID=%u,IsReLock=%u,IsTransLock=%u,LockType=%u,LockEvt=0x%08x,LockLevel=%u,CheckNum=%u,"
              "MaxCheckNum=%u",
              stNode.SessionID, uiVrID, stNode.IsReLock, stNode.IsTransLock, stNode.LockType, stNode.LockEvt,
              stNode.LockLevel, stNode.CheckNum, MAX_CHECK_NUM);
    for (const CFG_LOCK_NODE &stNode : Nodes(stLock))
        if (stNode.LockEvt == CFG_ERR_IS_USER_LOCK)
            Print("locked by user,ssnID:%u", stNode.SessionID);
    // The two texts differ in wording only. They share one argument list, so both must keep the
    // same five placeholders in the same order.
    Print(bNodes ? "There are %u lock,scheduler Mode:%u,Shared Number:%u,Exclusive Number:%u,Exclusive Wait: %u"
                 : "There are %u lock,scheduler mode:%u,shared number:%u,exclusive number:%u,exclusive wait:%u",
          stLock.stLockList.uiCount, g_pstCfgThis->enSchMode, stLock.usShareNum, stLock.usExclusiveNum,
          stLock.uiExclusiveWait);
    const CFG_USERNAME_LOCK &stName = stLock.stUserNameLock;
    const CMF_DATETIME &stTime = stName.stLockTime;
    // Stricter than the display, which prints the username lock whenever there are nodes, even
    // with isLock at 0.
    if (bNodes && stName.isLock)
        Print("username-lock info:isLock %u identifier %u user %s, locktime %04u-%02u-%02u %02u:%02u:%02u",
              stName.isLock, stName.uiId, stName.szUserName, stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour,
              stTime.ucMinute, stTime.ucSecond);
}

void CFG_DBG_FileLogCurLock(uint32_t uiLrID, uint32_t uiVrID)
{
    // Domain 0 is logged first and then the requested one; the test keeps domain 0 from being
    // logged twice when it is the one requested.
    if (uiVrID != 0)
        CFG_DBG_FileLogVsLock(uiLrID, 0);
    CFG_DBG_FileLogVsLock(uiLrID, uiVrID);
}
