/*
 * Arbitrates between sessions that lock the startup file, operations that work on it, and saves.
 * For each domain one CFG_STARTUP_LOCK names two sessions: the one that holds the lock and the one
 * whose operation is running. Taking the lock looks at the operation, and beginning an operation
 * looks at the lock, so either can refuse the other. Saves first go through CFG_MutexForSave,
 * which takes nothing, and then take a shared lock of the configuration. Reading the application
 * databases takes a shared lock too, under a temporary session made for it.
 */
#include "session/lock/startup_lock.h"

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/flow_log.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

// With which code an operation on the startup file refuses a lock; 0 it does not.
constexpr uint32_t OPERATION_REFUSES[] = {
    CFG_ERR_IS_SAVE, CFG_ERR_IS_SAVE, 0x801FC0, 0x801FBC, 0x801FBE, 0x801FBF, 0x801FBD, 0x801FBC, 0, 0x801FBC,
};

// Where no virtual system has a startup file of its own, only the logical system's is locked.
uint32_t FindLock(uint32_t uiLrID, uint32_t uiVrID, CFG_STARTUP_LOCK **ppstLock, CFG_LOCAL_DATA *pstLocal)
{
    // Tested here for the callers that pass pstLocal on unchecked, because the mode is read from
    // it next.
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartupLock");
    if (uiVrID != 0 && !pstLocal->uiVsMode)
        return Fail(CFG_ERR_PARA_INVALID, "GET_VS_MODE");
    return Report(CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, ppstLock), "GetStartupVrCtrl");
}

void FlowLog(const CFG_LOCAL_DATA *pstLocal, const char *szFormat, uint32_t uiValue)
{
    if (FlowLog_LevelCheck(&pstLocal->stFlowLog, CFG_FLOWLOG_LEVEL))
        PLT_FlowLogPrint(&pstLocal->stFlowLog, 0, szFormat, uiValue);
}

// Why no save may run in the domain; CFG_BUSY_NONE when nothing is against it.
uint32_t FindBusyEvent(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiLockEvt, const CFG_LOCK_REQ &stDelete,
                       CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSaving = 0, uiSameSession = 0;
    DEP_GetDoingSaveOpFlag(uiLrID, uiVrID, &uiSaving);
    // A request whose own event is CFG_ERR_IS_SAVE passes, so that two saves may overlap; one with
    // another event is refused while the flag is set.
    if (uiSaving && uiLockEvt != CFG_ERR_IS_SAVE) {
        CFG_DEBUG("\r\nSystem is on saving, return system busy, bSameSession = %u\r\n", 0);
        FlowLog(pstLocal, "busy : another user(session = %u) is saving", 0);
        return CFG_BUSY_SAVE;
    }
    // Whether the lock belongs to the same session matters only for the messages: the save is
    // refused in both cases.
    if (CFG_IsSameLockExist(uiLrID, uiVrID, &stDelete, &uiSameSession, pstLocal)) {
        CFG_DEBUG("\r\nSystem is on delete config data, return system busy, bSameSession = %u\r\n", uiSameSession);
        FlowLog(pstLocal, "busy : another user(session = %u) is deleting config data", uiSameSession);
        return CFG_BUSY_DEL_CONFIG_DATA;
    }
    // The holder is not compared with the asking session, so a script lock of this type stops the
    // saves of its own session too.
    const CFG_SCRIPT_LOCK &stScript = pstLocal->stScriptLock;
    if (stScript.usSsnId != CFG_SESSION_NONE && stScript.ucScriptLockType == CFG_SCRIPT_LOCK_SAVE) {
        CFG_DEBUG("\r\nScript save lock, bSession = %u\r\n", stScript.usSsnId);
        return CFG_BUSY_SCRIPT_LOCK;
    }
    return CFG_BUSY_NONE;
}

} // namespace

uint32_t CFG_WhoLockStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, CFG_STARTUP_LOCK **ppstLock)
{
    if (!ppstLock)
        return Fail(CFG_ERR_PARA_NULLPTR, "WhoLockStartup");
    // The caller gets the record inside the control block, not a copy: what it writes there is the
    // state of the domain. On failure the pointer is null.
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    *ppstLock = pstVrCb ? &pstVrCb->stStartupLock : nullptr;
    return pstVrCb ? CFG_OK : Fail(CFG_ERR_LRVR_NOT_EXSIT, "WhoLockStartup");
}

uint32_t CFG_ParseLockStartupResult(uint32_t uiOperation)
{
    // Operation 3 gives 0x801FBC. Operation 8 gives 0 from the table, and CFG_STARTUP_OPER_NONE,
    // which is 10, lies behind its ten entries and gives 0 as well: neither stands in the way of a
    // lock.
    return uiOperation < std::size(OPERATION_REFUSES) ? OPERATION_REFUSES[uiOperation] : 0;
}

uint32_t CFG_ExecStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // A null pstLocal passes this test and is refused by FindLock.
    if (pstLocal && IsUpgrading(pstLocal))
        return Fail(CFG_ERR_IS_ISSU, "LockStartupISSU");
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLock, pstLocal))
        return uiRet;
    Report(CFG_CheckStartupModeForSaveModeOnCommit(uiVrID, pstLocal), "CheckStartupMode"); // it is locked all the same
    // The lock is not counted: the holder who asks again is refused too, with a code of its own,
    // so one unlock is enough.
    if (pstLock->usLockStartSsnID != CFG_SESSION_NONE)
        return pstLock->usLockStartSsnID == usSessionId ? Fail(CFG_LOCKEVT_STARTUP, "StartupExclusive")
                                                        : Fail(CFG_INFO_STARTUP_LOCKED, "otherlockstartup");
    // The operation number counts only while a session is named with it, because EndStartupLock
    // clears the session and leaves the number. The asking session is not excepted: its own
    // running operation refuses it as well.
    const uint32_t uiRefusal =
        pstLock->usOperSsnID == CFG_SESSION_NONE ? 0 : CFG_ParseLockStartupResult(pstLock->uiOperation);
    if (uiRefusal) {
        CMF_Diag(pstLocal->ThisCid, uiRefusal,
                 "As the session %u is oper startup file(opertype %u), so the other session %u should not to lock "
                 "startup.",
                 pstLock->usOperSsnID, pstLock->uiOperation, usSessionId);
        return Fail(uiRefusal, "LockStartupSsnID");
    }
    // Looked up before the record is written, so that an unknown session leaves the lock free.
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    CMF_GetCurrentTime(&pstLock->stLockTime);
    pstSession->stLockTime = pstLock->stLockTime;
    // The holder and uiLocked must change together: CFG_SetStartupLockStatus asks uiLocked first,
    // while the other functions go by the holder.
    pstLock->usLockStartSsnID = usSessionId;
    pstLock->uiLocked = 1;
    return CFG_OK;
}

uint32_t EndStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = FindLock(uiLrID, uiVrID, &pstLock, pstLocal))
        return uiRet;
    if (pstLock->usLockStartSsnID == CFG_SESSION_NONE)
        return Fail(CFG_INFO_STARTUP_NOT_LOCKED, "unLockStartup");
    // Only the holder's own number opens the lock. Whoever clears up for a session that is gone
    // has to pass the number of that session.
    if (pstLock->usLockStartSsnID != usSessionId)
        return Fail(CFG_INFO_STARTUP_LOCKED, "usLockStartSsnID");
    // An operation of the same session ends with its lock; one of another session stays recorded.
    if (pstLock->usOperSsnID == usSessionId)
        pstLock->usOperSsnID = CFG_SESSION_NONE;
    pstLock->usLockStartSsnID = CFG_SESSION_NONE;
    pstLock->uiLocked = 0;
    return CFG_OK;
}

uint32_t CFG_UndoStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal && IsUpgrading(pstLocal))
        return Fail(CFG_ERR_IS_ISSU, "UnLockStartupISSU");
    return EndStartupLock(uiLrID, uiVrID, usSessionId, pstLocal);
}

uint32_t CFG_JudgeStartupLockState(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock))
        return uiRet;
    // A free file is open to everybody. The holder is compared with ActingSession of the caller,
    // whereas taking and giving back the lock use the number as it comes.
    const uint16_t usHolder = pstLock->usLockStartSsnID;
    return usHolder == CFG_SESSION_NONE || usHolder == ActingSession(usSessionId) ? CFG_OK : CFG_INFO_STARTUP_LOCKED;
}

uint32_t CFG_SetStartupLockStatus(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiOperation,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock)) {
        CFG_DEBUG("Vs %u get startup lock fail", uiVrID);
        return uiRet;
    }
    // With the lock at session 5, an operation for which ActingSession gives 5 goes on, and one
    // for which it gives 7 is refused without changing the record.
    if (pstLock->uiLocked == 1 && pstLock->usLockStartSsnID != ActingSession(usSessionId)) {
        CFG_DEBUG("As the session %u is lock startup, so the other session %u should not to operate startup.",
                  pstLock->usLockStartSsnID, usSessionId);
        return CFG_INFO_STARTUP_LOCKED;
    }
    // The record has room for one operation, so a later one replaces it. The number is stored as
    // it came, and CFG_ResetStartupLockStatus must get the same one to clear the operation too.
    pstLock->usOperSsnID = usSessionId;
    pstLock->uiOperation = uiOperation;
    return CFG_OK;
}

uint32_t CFG_ResetStartupLockStatus(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock))
        return Fail(uiRet, "GetlockstartupFail");
    if (pstLock->usOperSsnID == usSessionId)
        pstLock->uiOperation = CFG_STARTUP_OPER_NONE;
    // This is what ends the operation for CFG_ExecStartupLock, which ignores uiOperation when no
    // session is named.
    pstLock->usOperSsnID = CFG_SESSION_NONE;
    return CFG_OK;
}

uint32_t CFG_CheckStartupModeForSaveModeOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A missing file matters only under a policy that saves at each commit.
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    // Starts empty, so that a lookup that writes no name counts as no file.
    char szFile[256] = "";
    CFG_GetVsNextStartupFile(uiVrID, szFile, pstLocal);
    return szFile[0] ? CFG_OK : CFG_INFO_STARTUP_NO_FILE;
}

// --- Saves ------------------------------------------------------------------------------------

uint32_t CFG_MutexForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t *puiBusyEvt,
                          uint32_t uiLockEvt, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiBusyEvt || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MutexForSave");
    *puiBusyEvt = CFG_BUSY_NONE;
    // Only describes a lock to search for; this function takes none.
    CFG_LOCK_REQ stDelete{};
    if (CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_LOCKEVT_DEL_CONFIG_DATA, &stDelete, pstLocal))
        return Fail(CFG_ERR_SYSTEM_BUSY, "SetLockEvent");
    stDelete.Evt = CFG_LOCKEVT_DEL_CONFIG_DATA; // also when the purpose of the session asks for another one
    const uint32_t uiEvent = FindBusyEvent(uiLrID, uiVrID, uiLockEvt, stDelete, pstLocal);
    if (uiEvent == CFG_BUSY_NONE)
        return CFG_OK;
    CFG_AddSysBusyInfoCodeParas(pstLocal, uiEvent);
    *puiBusyEvt = uiEvent;
    return CFG_ERR_SYSTEM_BUSY;
}

uint32_t CFG_LockForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiLockEvt,
                         uint32_t *puiBusyEvt, CFG_LOCAL_DATA *pstLocal)
{
    // Also refuses a null puiBusyEvt, which is written without a test further down.
    if (uint32_t uiRet = CFG_MutexForSave(uiLrID, uiVrID, usSessionId, puiBusyEvt, uiLockEvt, pstLocal))
        return uiRet;
    CFG_LOCK_REQ stReq{};
    if (CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, uiLockEvt, &stReq, pstLocal))
        return Fail(CFG_ERR_SYSTEM_BUSY, "SetLockEvent");
    stReq.IsReLock = 1;
    // The test above covers saving, deleting and script locks; other locks that conflict show up
    // only here.
    uint32_t uiRet = CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // The caller learns CFG_ERR_SYSTEM_BUSY and the event of the lock in the way; the code of
    // CFG_Lock itself goes to the flow log.
    CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
    *puiBusyEvt = CFG_GetSysLockBusyEvt(uiLrID, uiVrID, pstLocal);
    FlowLog(pstLocal, "busy : lock failed, ret = %d", uiRet);
    return Fail(CFG_ERR_SYSTEM_BUSY, "CFG_Lock");
}

uint32_t CFG_LockForGetAppdb(DMS_MSG *pstAppMsg, uint32_t uiLrID, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAppMsg || !pusSessionId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockForGetAppdb");
    *pusSessionId = CFG_SESSION_NONE;
    // Kept apart from the caller's variable, which names a session only when the lock is held. On
    // every error it stays CFG_SESSION_NONE, and there is nothing for the caller to delete.
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstAppMsg), pstLocal, uiLrID, 0, &usSessionId))
        return Fail(uiRet, "CreateSysTemp");
    CFG_LOCK_REQ stReq{};
    uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_GET_APPCONFIGDATA, &stReq, pstLocal);
    if (uiRet == CFG_OK) {
        stReq.IsReLock = 1;
        stReq.IsWait = 1;
        uiRet = CFG_LockRDBByApp(uiLrID, 0, &stReq, pstAppMsg, pstLocal);
    }
    // A request that waits gets a new session when it runs again.
    if (uiRet)
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    else
        *pusSessionId = usSessionId;
    return uiRet;
}
