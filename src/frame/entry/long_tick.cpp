#include "frame/entry/long_tick.h"

#include <vector>

#include "backup/exception_policy.h"
#include "backup/standby/no_room.h"
#include "debug/alarm/active_alarm.h"
#include "debug/registration.h"
#include "debug/system_box.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/inner_transaction.h"
#include "file/save/own_save.h"
#include "file/save/save_admission.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/area_check.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/upgrade/upgrade.h"
#include "restore/replay/device_restore.h"
#include "session/lock/lock.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t UNLOCK_BY_AGE = 3;
constexpr uint32_t KEY_CHECK_TICKS = 180; // 15 minutes
constexpr uint32_t READY_TICKS = 180;
constexpr uint32_t DAY_TICKS = 17280;
constexpr uint32_t TEST_DAY_TICKS = 12;
constexpr uint32_t TEST_SHORT_DAYS = 127; // test scene
constexpr uint32_t UNSAVED_DAYS = 7;

using GetQueue = uint32_t (*)(uint32_t, uint32_t, CFG_LOCAL_DATA *, uint16_t *);

void TickQueue(GetQueue pfnGet, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (pfnGet(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK && usQueueId != CFG_QUEUE_NONE)
        CFG_MsgLongTimeProcForQueue(usQueueId, pstLocal);
}

// The locks of each domain, and the requests that wait for them.
void TickDomains(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (CFG_GetVrCtrlCBByMode(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal) != &stVrCb)
            continue; // shares them
        CFG_LongTimeLockProc(stVrCb.uiLrID, stVrCb.uiVrID, &stVrCb.stCfgLock, pstLocal);
        TickQueue(CFG_GetExcludeQueueID, stVrCb.uiLrID, stVrCb.uiVrID, pstLocal);
        TickQueue(CFG_GetShareQueueID, stVrCb.uiLrID, stVrCb.uiVrID, pstLocal);
    }
}

void TraceRestore(uint32_t uiReason, uint32_t uiRet)
{
    CFG_SAVE_RESTORE_TRACE stTrace = {.uiSaveType = CFG_SAVE_AUTO, .uiReason = uiReason, .uiRet = uiRet};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SAVE, &stTrace, 0, 0);
}

// One more day for a virtual system whose changes nobody has saved.
void CountUnsavedDay(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
    if (!pstVs || pstVs->uiVsState != CFG_VS_RUNNING || ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) != stVrCb.uiVrID ||
        !pstVs->isUnsaved || CFG_IsUnsavedAlarmExist(stVrCb.uiVrID, pstLocal))
        return;
    if (++pstVs->unsavedDayCount == UNSAVED_DAYS) {
        CFG_unsavedVsCountMinusOne(pstLocal);
        CFG_ReportUnsavedAlarm(stVrCb.uiVrID, pstLocal);
        pstVs->unsavedDayCount = 0;
    }
    CFG_UNSAVED_REC stRec = {
        0, pstLocal->stFile.uiUnsavedVsNum, stVrCb.uiLrID, stVrCb.uiVrID, pstVs->isUnsaved, pstVs->unsavedDayCount};
    CFG_BackupUnsaved(&stRec, pstLocal);
}

} // namespace

uint32_t CFG_InitLongTimeProcTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stLongTimeTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_LONGTIME, .ullOwner = TimerOwnerOf(pstLocal)};
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_LONGTICK_MS, &stTimer.stPara, 0, 0,
                             CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_StopLongTimeProcTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stLongTimeTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    stTimer = {};
    return CFG_OK;
}

uint32_t CFG_MsgLongTimeProcTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TimerCleanGarbage_Proc(pstPara, pstLocal);
    CFG_MsgLongTimeProcTimeout_HOOK(pstPara, pstLocal);
    CFG_GetCmfLogTimerProc(pstPara, pstLocal);
    CMF_SAVE_DETECTION_Proc(pstLocal);
    CFG_DetectMasterAndBackupFileVerify(pstLocal);
    // The standby keeps what the active board counts, and goes on from there when it takes over.
    bool bActive = pstLocal->stBackupCb.HaRole == 0;
    if (bActive) {
        CFG_CommitInterruptedSaveRestoreProc(pstLocal);
        CFG_UnsavedProc(pstLocal);
        KeepMissedCommits(pstLocal);
        RepeatDueNotice(pstLocal);
    } else {
        RefillWhenThereIsRoom(pstLocal);
    }
    TickDomains(pstLocal);

    const uint32_t uiLrID = OwnLogicalSystem();
    if (!CFG_GetLrCtrlCB(uiLrID, 0, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    TickQueue(CFG_GetWaitQueueID, uiLrID, 0, pstLocal);
    TickQueue(CFG_GetEditTmpltQueueID, uiLrID, 0, pstLocal);
    if (bActive)
        CFG_CleanPktTrcSession(pstLocal);
    CFG_BackupDebugInfo(pstLocal);
    CFG_VsStartupKeyCheakProc(pstLocal);
    CFG_ActiveAlarmTimeroutProc(CFG_LONGTICK_MS, 0, pstLocal);
    CFG_DetectFsmStateTimeOut(pstLocal);
    return CFG_OK;
}

bool CFG_IsLongTimeMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    return CFG_CommMsgIntfGet(pstMsg) == CFG_INTF_SMP && CFG_CommMsgSubIntfGet(pstMsg) == CFG_SUBINTF_CFG &&
           CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ && uiSender != pstLocal->ThisPid &&
           uiSender != pstLocal->ThisCid;
}

uint32_t CFG_MsgLongTimeProcForQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstWaitQueue || usQueueId >= pstLocal->QueueNum ||
        pstLocal->pstWaitQueue[usQueueId].usQueueID != usQueueId)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        if (!CFG_IsLongTimeMsg(stContext.pMsg, pstLocal))
            continue;
        CFG_DEBUG("Send MID-RSP for long time processing command, (QID = %2u, SendId = 0x%08x, SsnID = %4u,TransID = "
                  "0x%08x,MsgType = %3u, IF = %u, SubIF = %u) \r\n",
                  usQueueId, stContext.uiSendId, stContext.usSessionId, stContext.uiTransNo, stContext.usMsgType,
                  stContext.ucIntf, stContext.ucSubIntf);
        CFG_SendLongtimeMidRsp(stContext.pMsg, CFG_INFOCODE_NONE, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_LongTimeLockProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCb, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<uint16_t> overdue; // an unlock may remove more than one node
    for (CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCb->stLockList)) {
        // A trial holds its transaction lock for as long as it runs.
        if (stNode.LockEvt == CFG_INFO_LOCK_KEPT || stNode.IsTransLock)
            continue;
        uint32_t uiMax = stNode.LockEvt == CFG_ERR_IS_ROLLBACK ? CFG_LONGLOCK_ROLLBACK_TICKS : CFG_LONGLOCK_TICKS;
        if (++stNode.CheckNum <= uiMax)
            continue;
        Fail(stNode.LockEvt, "LockTimeOut");
        CFG_DEBUG("CONFIG_LOCK_TIME_OUT\r\n      (SESSION-ID: %u, TYPE: %u, EVT: 0x%08x, IS-RELOCK: %u, CHECK-NUM: "
                  "%u, MAX-CHECK-NUM: %u)\r\n      (LOCK-NUM: %u, RD-NUM: %u, WT-NUM: %u, USER-LOCK: %u, IS-WT-WAIT: "
                  "%u)",
                  stNode.SessionID, stNode.LockType, stNode.LockEvt, stNode.IsReLock, stNode.CheckNum, uiMax,
                  pstLockCb->stLockList.uiCount, pstLockCb->usShareNum, pstLockCb->usExclusiveNum,
                  pstLockCb->usLockRDBSsnID, pstLockCb->uiExclusiveWait);
        overdue.push_back(stNode.SessionID);
    }
    for (uint16_t usSessionId : overdue)
        CFG_UnLock(uiLrID, uiVrID, usSessionId, UNLOCK_BY_AGE, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VsStartupKeyCheakProc(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (pstVs && pstVs->uiVsMode == CFG_VS_MODE_DETACHED && stVrCb.VsKeyCheckCounter % KEY_CHECK_TICKS == 0) {
            if (uint32_t uiNew = CFG_NewVsStartupKey(stVrCb.uiVrID, pstVs->acVsName, pstLocal))
                uiRet = Fail(uiNew, "NewVsStartupKey");
            TellAgainThatVsRuns(stVrCb, pstLocal);
        }
        ++stVrCb.VsKeyCheckCounter;
    }
    return uiRet;
}

uint32_t CFG_BackupDebugInfo(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (pstLocal->uiReadyTick > READY_TICKS || ++pstLocal->uiReadyTick != READY_TICKS)
        return CFG_OK;
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", CFG_ERR_SYSTEM_NOT_READY, CFG_BOX_MODULE, 9);
    CFG_DEBUG("CHECK_SYSTEM_WHETHER_IS_READY\r\n            (SYSTEM_RUN_TIME: %u ms)", READY_TICKS * CFG_LONGTICK_MS);
    return CFG_OK;
}

bool isIsCanDoSaveRestore(CFG_LOCAL_DATA *pstLocal)
{
    auto Delay = [&](const char *szWhy) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szWhy);
        return false;
    };
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(0, pstLocal);
    if (pstTestrun && pstTestrun->enTestrunState != CFG_TESTRUN_IDLE)
        return Delay("[SaveRestore] delayed save, is (cancel) test run!");
    CFG_SAVE_REC stRec{};
    uint32_t uiReason = CFG_OK;
    if (!CFG_CheckCanDoSave(&stRec, nullptr, &uiReason, pstLocal) ||
        !CFG_CheckBuildrunForSave(&uiReason, &stRec, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiReason, "[SaveRestore] delayed save reason %x!", uiReason);
        return false;
    }
    if (pstLocal->bOverLoad == 1)
        return Delay("[SaveRestore] delayed save now cfg is over load!");
    if (IsInUpgrade(pstLocal))
        return Delay("[SaveRestore] delayed save it is on issu state!");
    return true;
}

uint32_t CFG_CommitInterruptedSaveRestoreProc(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_RESTORE_STATE &stState = pstLocal->stFile.stSaveRestore;
    if (stState.uiTicks == 0 || ++stState.uiTicks < CFG_SAVE_RESTORE_TICKS)
        return CFG_OK;
    stState.uiTicks = 0;
    if (!isIsCanDoSaveRestore(pstLocal)) {
        stState.uiTicks = 1;
        CFG_BackupSaveRestoreAdd(pstLocal);
        TraceRestore(CFG_SAVE_RESTORE_POSTPONED, CFG_OK);
        return CFG_OK;
    }
    uint32_t uiRet = CFG_StartSaveMtnTrans(&CFG_SAVE_SCHEDULED, pstLocal);
    if (uiRet) {
        stState.uiPending = 0;
        CFG_BackupSaveRestoreAdd(pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "save restore send msg unsuccessful.");
    } else {
        CMF_Diag(pstLocal->ThisCid, uiRet, "save restore begin.");
    }
    TraceRestore(uiRet ? CFG_SAVE_RESTORE_NOT_STARTED : CFG_SAVE_RESTORE_STARTED, uiRet);
    return uiRet;
}

uint32_t CFG_UnsavedProc(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (!pstLocal->stFile.uiUnsavedVsNum)
        return CFG_OK;
    uint32_t uiDay = DEP_IsStubTestScene(TEST_SHORT_DAYS) ? TEST_DAY_TICKS : DAY_TICKS;
    if (++pstLocal->stFile.uiUnsavedTick < uiDay)
        return CFG_OK;
    pstLocal->stFile.uiUnsavedTick = 0;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        CountUnsavedDay(stVrCb, pstLocal);
    return CFG_OK;
}
