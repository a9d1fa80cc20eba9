/*
 * Starts, tracks and ends smoothings, which the ADM component is asked to carry out. CFG_Smooth
 * checks the system, takes a record, opens a temporary session and sends the first event;
 * CFG_SmoothFsmRun then moves the record through g_astSmoothFsm from idle to running and back.
 * Full smoothing and the automatic or offline checks use two fixed records in stHa, while
 * application data gets records in stSmoothList that are freed at their end. The requester hears
 * the result through pfnResult. The last part tells the standby the state and turns its answers
 * into events.
 */
#include "ha/smoothing/smoothing.h"

#include <string>
#include <utility>

#include "backup/payload.h"
#include "backup/tell_standby.h"
#include "backup/transaction.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/smoothing/smoothing_log.h"
#include "ha/smoothing/smoothing_timer.h"
#include "session/lock/lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t LOCK_EVENT = 0x00801F21;
constexpr uint32_t LOG_PROGRESS = 0x095B1000;

// Synchronisations and checks of application data may run side by side; the others have one record.
bool IsInList(uint32_t uiType)
{
    return uiType == CFG_SMOOTH_SYNC_APPDATA || uiType == CFG_SMOOTH_CHECK_APPDATA;
}
bool OnlyChecks(uint32_t uiType)
{
    // Decides both whether Start goes without a lock and which types share stSmoothCheck.
    // CFG_SMOOTH_CHECK_APPDATA is not among them: it takes the shared lock and lives in the list.
    return uiType == CFG_SMOOTH_AUTO_CHECK || uiType == CFG_SMOOTH_OFFLINE_CHECK;
}

void Fill(CFG_SMOOTH_TRANS &stTrans, const CFG_SMOOTH_REQ &stReq)
{
    stTrans.uiType = stReq.uiType;
    stTrans.uiLocId = stReq.uiLocId;
    stTrans.uiOneLocation = stReq.uiOneLocation;
    stTrans.uiTransNo = stReq.uiTransNo;
    stTrans.uiReportProgress = stReq.uiReportProgress;
    stTrans.pfnResult = stReq.pfnResult;
    stTrans.ullContextA = stReq.ullContextA;
    stTrans.ullContextB = stReq.ullContextB;
    stTrans.uiRet = CFG_OK;
    memcpy(stTrans.szName, stReq.szName, sizeof(stTrans.szName));
    // The copy takes the whole array, so a name that fills it would have no end; the last byte
    // becomes the terminator and cuts such a name by one character.
    stTrans.szName[sizeof(stTrans.szName) - 1] = '\0';
}

uint32_t LockFor(const CFG_SMOOTH_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stLock{};
    if (uint32_t uiRet = CFG_SetLockEvent(stTrans.usSessionId, CFG_LOCK_SHARED, LOCK_EVENT, &stLock, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    stLock.IsReLock = 1;
    return CFG_Lock(pstLocal->uiLrID, 0, &stLock, pstLocal);
}

void EndSession(CFG_SMOOTH_TRANS &stTrans, bool bLocked, CFG_LOCAL_DATA *pstLocal)
{
    if (stTrans.usSessionId == CFG_SESSION_NONE)
        return;
    if (bLocked)
        Report(CFG_UnLock(pstLocal->uiLrID, 0, stTrans.usSessionId, CFG_UNLOCK_END, pstLocal), "CFG_UnLock");
    Report(CFG_DeleteSysTempSession(stTrans.usSessionId, pstLocal), "DeleteSysTemp");
}

uint32_t Start(CFG_SMOOTH_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    stTrans.usSessionId = CFG_SESSION_NONE;
    // Tells EndSession whether there is a lock to give back: a failure of the session or of the
    // lock leaves it false, a failure of the machine after locking finds it true.
    bool bLocked = false;
    uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &stTrans.usSessionId);
    if (uiRet) {
        // The failed call may have written a number, and EndSession would then delete a session
        // that was never made.
        stTrans.usSessionId = CFG_SESSION_NONE;
        Fail(uiRet, "CreateSysTemp");
    } else if (!OnlyChecks(stTrans.uiType)) {
        uiRet = LockFor(stTrans, pstLocal);
        bLocked = !uiRet;
    }
    if (!uiRet)
        uiRet = CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_START, &stTrans, nullptr);
    if (!uiRet) {
        CFG_SmoothRetryTimerStop(pstLocal, &stTrans);
        LogSmooth(pstLocal, CFG_OK, "smooth start success" + DescribeSmooth(stTrans));
        return CFG_OK;
    }
    EndSession(stTrans, bLocked, pstLocal);
    stTrans.uiState = CFG_SMOOTH_IDLE;
    // The text needs 35 characters and the terminator, which fits in 40. The record is described
    // before CFG_SmoothFreeTrans, which releases a list record; nothing may use stTrans after
    // that. The requester is told by CFG_Smooth, from the returned code.
    char szRet[40];
    snprintf(szRet, sizeof(szRet), "smooth start fail(uiRet:0x%08x)", uiRet);
    NoteSmooth(szRet + DescribeSmooth(stTrans));
    CFG_SmoothFreeTrans(&stTrans, pstLocal);
    return uiRet;
}

} // namespace

// ---- The state machine

const CFG_FSM_TRIGGER_ROW<CFG_SMOOTH_FSM_FN> g_astSmoothFsm[10] = {
    {CFG_SMOOTH_IDLE, CFG_SMOOTH_EVT_START_MIRRORED, nullptr, CFG_SMOOTH_STARTED,
     CFG_SmoothFsmTrigger_ExecStartStatusBackup},
    {CFG_SMOOTH_IDLE, CFG_SMOOTH_EVT_START, CFG_SmoothFsmEvtProc_StartSmooth, CFG_SMOOTH_RUNNING, nullptr},
    {CFG_SMOOTH_STARTED, CFG_SMOOTH_EVT_MIRRORED, CFG_SmoothFsmEvtProc_StartSmooth, CFG_SMOOTH_RUNNING, nullptr},
    {CFG_SMOOTH_STARTED, CFG_SMOOTH_EVT_STOP, CFG_SmoothFsmEvtProc_StopMidRspTimer, CFG_SMOOTH_ENDING,
     CFG_SmoothFsmTrigger_ExecEndStatusBackup},
    {CFG_SMOOTH_STARTED, CFG_SMOOTH_EVT_END, CFG_SmoothFsmEvtProc_EndSmooth, CFG_SMOOTH_IDLE, nullptr},
    {CFG_SMOOTH_RUNNING, CFG_SMOOTH_EVT_STOP, CFG_SmoothFsmEvtProc_StopMidRspTimer, CFG_SMOOTH_ENDING,
     CFG_SmoothFsmTrigger_ExecEndStatusBackup},
    {CFG_SMOOTH_RUNNING, CFG_SMOOTH_EVT_END, CFG_SmoothFsmEvtProc_EndSmooth, CFG_SMOOTH_IDLE, nullptr},
    {CFG_SMOOTH_RUNNING, CFG_SMOOTH_EVT_ADM_READY, CFG_SmoothFsmEvtProc_ReadaySmooth, CFG_SMOOTH_RUNNING, nullptr},
    {CFG_SMOOTH_ENDING, CFG_SMOOTH_EVT_MIRRORED, CFG_SmoothFsmEvtProc_EndSmooth, CFG_SMOOTH_IDLE, nullptr},
    {CFG_SMOOTH_ENDING, CFG_SMOOTH_EVT_END, CFG_SmoothFsmEvtProc_EndSmooth, CFG_SMOOTH_IDLE, nullptr},
};

uint32_t CFG_SmoothFsmRun(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, CFG_SMOOTH_TRANS *pstTrans, void *pvArg)
{
    if (!pstTrans)
        return Fail(CFG_ERR_PARA_NULLPTR, "SmoothFsm");
    CFG_DEBUG("[SMOOTH]fsm run curr-state:%d event:%d , transid:%u,transssnid:%u", pstTrans->uiState, uiEvent,
              pstTrans->uiTransNo, pstTrans->usSessionId);
    const auto *pstRow = FindTransition(g_astSmoothFsm, pstTrans->uiState, uiEvent);
    // An event without a row for the present state is noted and counts as success: a stop for an
    // idle record, for example, changes nothing and returns CFG_OK.
    if (!pstRow) {
        Note("[SMOOTH]FsmNoFound", uiEvent);
        return CFG_OK;
    }
    // Worked out before the action, because CFG_SmoothFsmEvtProc_EndSmooth frees a list record and
    // its type cannot be read afterwards. Such a record must not have its state written either; a
    // fixed record goes on and becomes idle.
    const bool bFreed = uiEvent == CFG_SMOOTH_EVT_END && IsInList(pstTrans->uiType);
    if (pstRow->pfn) {
        const uint32_t uiRet = pstRow->pfn(pstLocal, pstTrans, pvArg);
        CFG_DEBUG("[SMOOTH]fsm ret:0x%08x\n", uiRet);
        if (uiRet)
            return Fail(uiRet, "SmoothFsmAct");
    }
    if (bFreed)
        return CFG_OK;
    // The state must be in place before the trigger, which may run the machine again from it. If
    // the standby cannot be told of a start, the trigger sends a stop and the record goes from
    // started to ending; if telling the end fails too, the end event makes it idle, all within
    // this call. The record may be freed by then, so nothing reads it after the trigger.
    pstTrans->uiState = pstRow->uiNewState;
    CFG_DEBUG("[SMOOTH]move to state:%d\n", pstRow->uiNewState);
    if (pstRow->pfnTrigger)
        pstRow->pfnTrigger(pstLocal, pstTrans, pvArg);
    return CFG_OK;
}

uint32_t CFG_SmoothFsmEvtProc_StartSmooth(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *)
{
    NoteSmooth("start  smooth " + NameSmooth(*pstTrans));
    // The wait for the answer is timed only once the request has gone out. An error from either
    // step keeps the old state, since CFG_SmoothFsmRun writes the new one only after the action
    // succeeded.
    if (uint32_t uiRet = CFG_SendSmoothReqToADM(pstLocal, pstTrans, 0))
        return Fail(uiRet, "SendSmoothReq");
    return Report(CFG_SmoothAdmMidRspWaitTimerStart(pstLocal, pstTrans), "AdmWaitTimer");
}

uint32_t CFG_SmoothFsmEvtProc_StopMidRspTimer(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *)
{
    CFG_DEBUG("CFG_SmoothFsmEvtProc_StopMidRspTimer will stop a timer");
    return CFG_SmoothAdmMidRspWaitTimerStop(pstLocal, pstTrans);
}

uint32_t CFG_SmoothFsmEvtProc_ReadaySmooth(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *)
{
    LogSmooth(pstLocal, pstTrans->uiRet, "ready  smooth " + DescribeSmooth(*pstTrans));
    // Without progress reports the requester waits for the end. With them it gets its result now
    // and the reports go on by timer; a second ready event finds hTimer set and starts no other.
    if (!pstTrans->uiReportProgress)
        return CFG_OK;
    CFG_SmoothFinalRsp(pstLocal, pstTrans);
    return pstTrans->stReportTimer.hTimer ? CFG_OK : CFG_SmoothReportProgressTimerStart(pstLocal, pstTrans);
}

uint32_t CFG_SmoothFsmEvtProc_EndSmooth(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *)
{
    LogSmooth(pstLocal, pstTrans->uiRet, "Cfg End smooth " + DescribeSmooth(*pstTrans));
    // The result and the last report read the record, so both come before CFG_SmoothClearRes,
    // which resets or frees it. If the ready event has answered already, CFG_SmoothFinalRsp does
    // nothing here.
    CFG_SmoothFinalRsp(pstLocal, pstTrans);
    if (pstTrans->uiReportProgress)
        CFG_SmoothReportProgress(pstLocal, pstTrans, 1);
    return CFG_SmoothClearRes(pstLocal, pstTrans);
}

// ---- One smoothing

uint32_t CFG_SmoothEnvReadyPreCheck(uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stQuery.AppdataProcNum)
        return CFG_ERR_SYSTEM_BUSY;
    switch (uiType) {
    case CFG_SMOOTH_FULL:
    case CFG_SMOOTH_AUTO_CHECK:
    case CFG_SMOOTH_OFFLINE_CHECK:
        if (!DEP_IsSystemReady())
            return CFG_ERR_SYSTEM_NOT_READY;
        // The types with fixed records exclude one another: an offline check is refused while a
        // full smoothing is out of idle, and the other way round. The application data types below
        // skip this test, so several of them can run together.
        return CFG_AutoSmoothDoing(pstLocal) || CFG_AutoSmoothCheckDoing(pstLocal) ? CFG_ERR_SYSTEM_BUSY : CFG_OK;
    case CFG_SMOOTH_SYNC_APPDATA:
    case CFG_SMOOTH_CHECK_APPDATA:
        return pstLocal->CompState == CFG_COMP_STATE_DATA_READY ? CFG_OK : CFG_ERR_SYSTEM_NOT_READY;
    default:
        QEB_Assert("smooth type", __FILE__, __LINE__);
        return CFG_ERR_BASE;
    }
}

uint32_t CFG_Smooth(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_REQ *pstReq)
{
    uint32_t uiRet = CFG_SmoothEnvReadyPreCheck(pstReq->uiType, pstLocal);
    if (!uiRet) {
        if (CFG_SMOOTH_TRANS *pstTrans = CFG_SmoothNewTrans(pstReq->uiType, pstLocal)) {
            Fill(*pstTrans, *pstReq);
            uiRet = Start(*pstTrans, pstLocal);
        } else {
            uiRet = CFG_ERR_MALLOC_FAILED;
        }
    }
    if (!uiRet)
        return CFG_OK;
    // Built from the request, as the record has been freed or was never made. What pfnResult
    // returns replaces the error code for the caller; without such a function the code itself is
    // returned.
    const CFG_SMOOTH_RESULT stResult{uiRet,          0, pstReq->uiTransNo, pstReq->ullContextA, pstReq->ullContextB,
                                     pstReq->uiLocId};
    return pstReq->pfnResult ? pstReq->pfnResult(pstLocal, &stResult) : uiRet;
}

uint32_t CFG_SendSmoothReqToADM(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, uint32_t uiCancel)
{
    const uint32_t uiAdmCid = CFG_GetComponetIDByLoc(PLT_TYPE_ADM, 1);
    const uint32_t auiLocation[2] = {pstTrans->uiOneLocation == 1, pstTrans->uiLocId};
    const uint16_t usLocationLen = auiLocation[0] ? sizeof(auiLocation) : sizeof(auiLocation[0]);
    // For a single location both words are sent, 8 bytes, otherwise only the leading 0, 4 bytes.
    // With the 12 fixed bytes that makes 20 or 16, and a cancel adds 4 for a block without
    // content, so a cancel for one location takes 24. The sum must follow the blocks added below.
    const uint32_t uiLen = 3 * sizeof(uint32_t) + usLocationLen + (uiCancel ? sizeof(uint32_t) : 0);
    Msg msg(CFG_MsgAlloc_Ext(&pstLocal->ThisCid, pstTrans->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen));
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(msg.get());
    stHead.ucMsgType = CFG_CFGI_SMOOTH;
    stHead.usSessionId = pstTrans->usSessionId;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    uint32_t uiRet = CFG_AddBlock(msg.get(), CFG_BLOCK_SMOOTH_TYPE, sizeof(uint32_t), &pstTrans->uiType);
    if (!uiRet)
        uiRet = CFG_AddBlock(msg.get(), CFG_BLOCK_SMOOTH_LOCATION, usLocationLen, auiLocation);
    if (!uiRet && uiCancel)
        uiRet = CFG_AddBlock(msg.get(), CFG_BLOCK_CANCEL, 0, nullptr);
    return uiRet ? Fail(uiRet, "AddBlock") : CFG_MsgSend(uiAdmCid, msg.release(), pstLocal);
}

void CFG_SmoothFinalRsp(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    if (pstTrans->uiAnswered)
        return;
    // Set before the call, so that a requester whose pfnResult leads back into this code is not
    // answered twice.
    pstTrans->uiAnswered = 1;
    const CFG_SMOOTH_RESULT stResult{pstTrans->uiRet,       pstTrans->uiInfoCode,  pstTrans->uiTransNo,
                                     pstTrans->ullContextA, pstTrans->ullContextB, pstTrans->uiLocId};
    if (pstTrans->pfnResult)
        pstTrans->pfnResult(pstLocal, &stResult);
}

uint32_t CFG_SmoothReportProgress(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, uint32_t uiFinal)
{
    // The info code changes the wording only in the last report; until then it says doing,
    // whatever the code. The location is filled in for an error alone.
    const bool bError = uiFinal && pstTrans->uiInfoCode;
    const std::string location = bError ? std::to_string(pstTrans->uiLocId) : "";
    SSP_EventLog(pstLocal->ThisCid, LOG_PROGRESS, "%s%s%u%u%s%s%_VSID", pstTrans->szName,
                 !uiFinal ? "doing"
                 : bError ? "error"
                          : "end",
                 pstTrans->uiProgress, pstTrans->uiInfoCode, location.c_str(), "", 0);
    NoteSmooth("Smooth report progress " + DescribeSmooth(*pstTrans));
    return CFG_OK;
}

uint32_t CFG_SmoothClearRes(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    if (pstTrans->uiState == CFG_SMOOTH_IDLE) {
        NoteSmooth("[SMOOTH]error : clear res when init");
        return CFG_ERR_BASE;
    }
    NoteSmooth("smooth clear res " + NameSmooth(*pstTrans));
    EndSession(*pstTrans, true, pstLocal);
    CFG_SmoothFreeTrans(pstTrans, pstLocal);
    return CFG_OK;
}

bool CFG_AutoSmoothDoing(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stHa.stSmooth.uiState != CFG_SMOOTH_IDLE;
}

bool CFG_AutoSmoothCheckDoing(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stHa.stSmoothCheck.uiState != CFG_SMOOTH_IDLE;
}

// ---- Records

void InitSmoothLocalState(CFG_LOCAL_DATA *pstLocal)
{
    CFG_HA_LOCAL &stHa = pstLocal->stHa;
    stHa.stSmooth = {.uiState = CFG_SMOOTH_IDLE, .uiType = CFG_SMOOTH_FULL, .uiProgress = CFG_SMOOTH_NO_PROGRESS};
    stHa.stSmoothCheck = {
        .uiState = CFG_SMOOTH_IDLE, .uiType = CFG_SMOOTH_AUTO_CHECK, .uiProgress = CFG_SMOOTH_NO_PROGRESS};
    PLT_ListInit(&stHa.stSmoothList);
}

CFG_SMOOTH_TRANS *CFG_SmoothNewTrans(uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    // A fixed record is handed out without asking whether it is in use: CFG_SmoothEnvReadyPreCheck
    // must have found it idle, or a running smoothing would be overwritten. A list type gets a new
    // block that stays in stSmoothList until CFG_SmoothFreeTrans. Null means that there is no
    // memory or that the type is unknown.
    CFG_SMOOTH_TRANS *pstTrans = CFG_SmoothGetLocalAutoSmthTrans(uiType, pstLocal);
    if (!pstTrans && IsInList(uiType) && (pstTrans = NewBlock<CFG_SMOOTH_TRANS>(pstLocal)))
        PLT_ListAddTail(&pstLocal->stHa.stSmoothList, &pstTrans->stNode);
    if (pstTrans)
        pstTrans->uiProgress = CFG_SMOOTH_NO_PROGRESS;
    return pstTrans;
}

void CFG_SmoothFreeTrans(CFG_SMOOTH_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SmoothAdmMidRspWaitTimerStop(pstLocal, pstTrans);
    CFG_SmoothReportProgressTimerStop(pstLocal, pstTrans);
    if (IsInList(pstTrans->uiType)) {
        CFG_SmoothRetryTimerStop(pstLocal, pstTrans);
        PLT_ListRemove(&pstLocal->stHa.stSmoothList, &pstTrans->stNode);
        FreeBlock(pstTrans);
        return;
    }
    const uint32_t uiType = pstTrans->uiType;
    const CFG_TIMER stRetry = pstTrans->stRetryTimer; // who heard the result may have begun to wait
    // Clears what is declared before uiDetected, so the order of the fields in CFG_SMOOTH_TRANS
    // decides what outlives a run. The retry timer, the type and the progress mark are put back by
    // hand.
    memset(static_cast<void *>(pstTrans), 0, offsetof(CFG_SMOOTH_TRANS, uiDetected));
    pstTrans->stRetryTimer = stRetry;
    pstTrans->uiType = uiType;
    pstTrans->uiProgress = CFG_SMOOTH_NO_PROGRESS;
}

void FreeSmoothing(CFG_LOCAL_DATA *pstLocal)
{
    auto GiveUp = [&](CFG_SMOOTH_TRANS &stTrans) {
        // A requester still waiting is not called through pfnResult; only the timer behind its
        // ullContextB is ended.
        if (!stTrans.uiAnswered)
            EndKeepingTimer(stTrans.ullContextB, pstLocal);
        CFG_SmoothFreeTrans(&stTrans, pstLocal);
    };
    for (CFG_SMOOTH_TRANS &stTrans : ListOf<CFG_SMOOTH_TRANS>(pstLocal->stHa.stSmoothList))
        GiveUp(stTrans);
    for (CFG_SMOOTH_TRANS *pstTrans : {&pstLocal->stHa.stSmooth, &pstLocal->stHa.stSmoothCheck}) {
        GiveUp(*pstTrans);
        // CFG_SmoothFreeTrans does not stop these two timers on a fixed record, so without these
        // calls they could still fire for a record that was given up.
        CFG_SmoothRetryTimerStop(pstLocal, pstTrans);
        CFG_SmoothTimerStop(pstLocal, pstTrans, &pstTrans->stDetectTimer);
    }
}

CFG_SMOOTH_TRANS *CFG_GetLocalSmthTrans(uint32_t uiType, uint16_t usSessionId, uint32_t uiTransNo,
                                        CFG_LOCAL_DATA *pstLocal)
{
    auto Is = [&](const CFG_SMOOTH_TRANS &stTrans) {
        // An answer with another session or transaction number finds nothing. The type matters for
        // a fixed record too: automatic and offline checks share stSmoothCheck, and a search for
        // one must not find the other.
        return stTrans.uiType == uiType && stTrans.usSessionId == usSessionId && stTrans.uiTransNo == uiTransNo;
    };
    if (CFG_SMOOTH_TRANS *pstTrans = CFG_SmoothGetLocalAutoSmthTrans(uiType, pstLocal))
        return Is(*pstTrans) ? pstTrans : nullptr;
    for (CFG_SMOOTH_TRANS &stTrans : ListOf<CFG_SMOOTH_TRANS>(pstLocal->stHa.stSmoothList))
        if (Is(stTrans))
            return &stTrans;
    return nullptr;
}

CFG_SMOOTH_TRANS *CFG_SmoothGetLocalAutoSmthTrans(uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    if (uiType == CFG_SMOOTH_FULL)
        return &pstLocal->stHa.stSmooth;
    return OnlyChecks(uiType) ? &pstLocal->stHa.stSmoothCheck : nullptr;
}

// ---- What the standby knows

uint32_t CFG_SmoothFsmTrigger_ExecStartStatusBackup(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *pvArg)
{
    // The standby hears of running before the work begins: CFG_SmoothFsmEvtProc_StartSmooth
    // follows only when its answer arrives as CFG_SMOOTH_EVT_MIRRORED.
    uint32_t uiRet = CFG_SmoothRealtimeBackup(pstLocal, pstTrans->uiTransNo, 0, CFG_SMOOTH_RUNNING);
    return uiRet ? CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_STOP, pstTrans, pvArg) : CFG_OK;
}

uint32_t CFG_SmoothFsmTrigger_ExecEndStatusBackup(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *pvArg)
{
    uint32_t uiRet = CFG_SmoothRealtimeBackup(pstLocal, pstTrans->uiTransNo, 1, CFG_SMOOTH_IDLE);
    return uiRet ? CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_END, pstTrans, pvArg) : CFG_OK;
}

uint32_t CFG_SmoothRealtimeBackup(CFG_LOCAL_DATA *pstLocal, uint32_t uiTransNo, uint32_t uiEnd, uint32_t uiStatus)
{
    Block<CFG_SMOOTH_BAK> pstHandle(NewBlock<CFG_SMOOTH_BAK>(pstLocal));
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "MallocErr");
    *pstHandle = {uiTransNo, uiEnd, uiStatus};
    // The handle goes along and comes back in CFG_Bakevt_SmoothNotify, which needs its transaction
    // number to match the run and uiEnd to choose the way out after a failure.
    return HandToStandby(CFG_BAKEVT_SMOOTH, std::move(pstHandle), pstLocal);
}

uint32_t CFG_SmoothBatchBackup(CFG_LOCAL_DATA *pstLocal, CFG_BAK_TRANS *pstTrans)
{
    const uint32_t uiState = pstLocal->stHa.stSmooth.uiState;
    if (uiState > CFG_SMOOTH_ENDING)
        return CFG_ERR_BASE;
    // The batch knows only running or idle, so started and ending both go out as idle.
    const uint32_t uiStatus = uiState == CFG_SMOOTH_RUNNING ? CFG_SMOOTH_RUNNING : CFG_SMOOTH_IDLE;
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_SMOOTH_STATUS, uiStatus, pstLocal);
}

uint32_t CFG_Bakevt_SmoothCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHandle = static_cast<const CFG_SMOOTH_BAK *>(pvHandle);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "SmoothCompose");
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_SMOOTH_STATUS, pstHandle->uiStatus, pstLocal);
}

uint32_t CFG_Bakevt_SmoothNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Takes the handle over, so that each return below frees it.
    Block<CFG_SMOOTH_BAK> pstHandle(static_cast<CFG_SMOOTH_BAK *>(pvHandle));
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "SmoothNotify");
    CFG_SMOOTH_TRANS &stTrans = pstLocal->stHa.stSmooth;
    CFG_DEBUG("[SMOOTH]backup notify curr-state:%d bakEvt:%d bakRet:0x%08x\n", stTrans.uiState, uiStatus, uiResult);
    // An answer that belongs to another run is dropped, as its event would move the present one.
    if (pstHandle->uiTransNo != stTrans.uiTransNo) {
        CFG_DEBUG("[SMOOTH]backup notify TransID warning %d %d\n", pstHandle->uiTransNo, stTrans.uiTransNo);
        Note("SmthTransID", pstHandle->uiTransNo);
        return CFG_OK;
    }
    // A standby that is gone counts like a good answer; other outcomes keep this error. If the
    // notice of a start fails, uiEnd is 0 and the stop event takes the record from started to
    // ending, which sends the notice of the end. If that fails as well, uiEnd is 1 and the end
    // event closes the run without the standby.
    uint32_t uiRet = CFG_ERR_BASE;
    if (uiStatus == CFG_BAK_NOTIFY_STANDBY_GONE || (uiStatus == CFG_BAK_NOTIFY_FINISHED && !uiResult))
        uiRet = CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_MIRRORED, &stTrans, nullptr);
    else if (uiStatus == CFG_BAK_NOTIFY_FINISHED)
        CFG_DEBUG("[SMOOTH]backup slave error %d state = %d\n", uiResult, stTrans.uiState);
    if (!uiRet)
        return CFG_OK;
    CFG_DEBUG("[SMOOTH]backup failed %d state = %d over-event = %d\n", uiRet, stTrans.uiState, pstHandle->uiEnd);
    if (pstHandle->uiEnd != 1 && CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_STOP, &stTrans, nullptr) == CFG_OK)
        return CFG_OK;
    return CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_END, &stTrans, nullptr);
}

// The handle is the status itself: nothing frees one of this type.
uint32_t CFG_Baktype_SmoothStatusExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                             CFG_LOCAL_DATA *)
{
    return PutRecord(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvData)), pusLen, pvOut, pucIsEnd,
                     "SmoothStatus");
}

uint32_t CFG_Baktype_SmoothStatusRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiStatus = 0;
    if (!pvData || uiLen < sizeof(uiStatus))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "SmoothStatus");
    memcpy(&uiStatus, pvData, sizeof(uiStatus));
    if (uiStatus > CFG_SMOOTH_ENDING)
        return Fail(CFG_ERR_PARA_INVALID, "SmoothStatus");
    // Only the state is written, without running the machine, so no session, lock or timer comes
    // with it. The bound above keeps out values that the table does not know.
    pstLocal->stHa.stSmooth.uiState = uiStatus;
    return CFG_OK;
}
