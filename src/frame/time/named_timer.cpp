/*
 * Starts and stops the component's named timers and handles many of their expiries. Each start
 * goes with an event, which selects the handler, and an owner, which tells the handler whom it is
 * about. Most timers lie inside longer-lived structures, but two are allocated at their start and
 * freed at their stop. The largest group leads the DBMS to the first build-run: its timer is
 * restarted under different events as the state changes, and its handlers ask again until an
 * answer comes. The rest look after database checks, alarms, caches and logs.
 */
#include "frame/time/named_timer.h"

#include <utility>

#include "backup/tell_standby.h"
#include "checkpoint/control_block.h"
#include "debug/alarm/active_alarm.h"
#include "debug/trace/inner_config_brief.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/queue/resend_queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "ha/data_ready.h"
#include "ha/partner.h"
#include "ha/role/take_over_lock.h"
#include "platform/log/mass_log.h"
#include "restore/database/device_database.h"
#include "restore/replay/second_restore.h"
#include "session/lock/lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t HOUR_MS = 60 * CFG_MINUTE_MS;
constexpr uint32_t TRAP_MS = 3000;
constexpr uint32_t FIRST_BUILDRUN_MS = 30000; // unless the policy says otherwise
constexpr uint32_t FIRST_BUILDRUN_DEVICE_MS = 10000;
constexpr uint32_t FIRST_BUILDRUN_FACTORY_MS = 1000;
constexpr uint16_t DATA_READY_TO_DBMS = 2; // kind of the request
constexpr uint32_t DBMS_STATE_ASKED = 1;
constexpr uint32_t CHASSIS = 0, BOARD = 0;
constexpr uint32_t DATABASE_DAMAGED = 3; // kind of the alarm

// Event and owner are filled in before the timer is started with their address, so the first
// expiry can't meet old values. A failure is reported here, and callers need not do so again.
uint32_t Start(CFG_TIMER &stTimer, uint32_t uiEvt, uint64_t ullOwner, uint32_t uiMs, uint32_t uiMode,
               CFG_LOCAL_DATA *pstLocal)
{
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.stPara.ullOwner = ullOwner;
    uint32_t uiRet =
        CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, uiMode, pstLocal);
    return uiRet ? Fail(uiRet, "RelTimerStart") : CFG_OK;
}

uint32_t Stop(CFG_TIMER &stTimer, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

// A timer on the heap that runs; null, and why in uiRet, when it cannot.
CFG_TIMER *NewTimer(uint32_t uiEvt, uint32_t uiMs, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal, const char *szItem,
                    uint32_t &uiRet)
{
    // The block owns the timer until it runs, so a failed start frees it again. On success
    // ownership goes to the caller, who must stop the timer before freeing it.
    Block<CFG_TIMER> pstTimer(NewBlock<CFG_TIMER>(pstLocal));
    uiRet = pstTimer ? Start(*pstTimer, uiEvt, 0, uiMs, uiMode, pstLocal) : Fail(CFG_ERR_MALLOC_FAILED, szItem);
    return uiRet ? nullptr : pstTimer.release();
}

// The session under which the DBMS is asked; made when there is none.
uint32_t DataReadySession(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->usDataReadySsnId != CFG_SESSION_NONE)
        return CFG_OK;
    // The id is stored only after success. A failed attempt therefore leaves no session behind in
    // the state, and the next call tries again.
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &usSessionId);
    if (uiRet == CFG_OK)
        pstLocal->usDataReadySsnId = usSessionId;
    return uiRet;
}

// The session must exist by now, since the shared lock is taken in its name. When interrupted
// sessions are waiting, CFG_OK comes back without a lock having been taken.
uint32_t LockForDataReady(CFG_LOCAL_DATA *pstLocal)
{
    if (InterruptedSessionsWait(pstLocal)) // for this very answer, and their locks keep changes out
        return CFG_OK;
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet =
            CFG_SetLockEvent(pstLocal->usDataReadySsnId, CFG_LOCK_SHARED, CFG_ERR_RESERVEDD, &stReq, pstLocal))
        return uiRet;
    return CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal);
}

// How long the DBMS may wait for the first build-run to be asked for.
uint32_t FirstBuildrunWait(CFG_LOCAL_DATA *pstLocal)
{
    // The order decides: factory test mode wins over everything with 1 s. The 10 s for devices
    // apply once the command line has given notice or its timer has run out. Otherwise the policy
    // is asked.
    if (DEP_IsFactoryTestStartupMode()) {
        CFG_DEBUG("DftStartupMode\r\n");
        return FIRST_BUILDRUN_FACTORY_MS;
    }
    if (CFG_IsSupportDeviceDat(pstLocal) && pstLocal->uiCliNotifiedFirstBuildrun)
        return FIRST_BUILDRUN_DEVICE_MS;
    // The default is set first because the result of the query is not looked at. If the query
    // writes nothing, 30 s remain.
    uint32_t uiMs = FIRST_BUILDRUN_MS;
    CFG_GetCfgPolicyByType(&uiMs, CFG_POLICY_FIRST_BUILDRUN_MS, pstLocal);
    return uiMs;
}

// UNKNOWN is kept apart from SOUND so that a check that could not be carried out neither raises
// the alarm nor ends it.
enum CheckResult { SOUND, DAMAGED, UNKNOWN };

CheckResult CheckDatabase(uint32_t uiDbId, const char *szFailed, CFG_LOCAL_DATA *pstLocal)
{
    // This must start as 1, since CFG_VerifyDBProc only ever writes a 0 to it.
    uint32_t uiOk = 1;
    uint32_t uiRet = CFG_VerifyDBProc(uiDbId, &uiOk, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "%s", szFailed);
    if (!uiOk)
        return DAMAGED;
    return uiRet ? UNKNOWN : SOUND;
}

} // namespace

// The flag is set before the standby is told, and it stays set when telling fails. The handlers
// below ignore the result, so a standby that can't be reached doesn't hold up the DBMS.
uint32_t BackupBuildrunStart(CFG_LOCAL_DATA *pstLocal)
{
    DEP_SetBakRdbReady(1);
    uint32_t uiRet = TellStandby(CFG_BAKEVT_BUILDRUN_START, nullptr, pstLocal);
    if (uiRet)
        return uiRet == CFG_ERR_IS_ON_BATCH_BACKUP ? CFG_OK : uiRet; // the batch tells it, too
    CFG_DEBUG("Bak buildrun start flag. \r\n");
    return CFG_OK;
}

// Session, message and lock are obtained in this order, so the lock is not taken when the message
// can't be built. *ppstReq is written only on success and then belongs to the caller. After a
// failure the session remains for the next attempt, and the caller releases the lock with
// UnlockDataReady.
uint32_t PrepareDataReadyRequest(DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = DataReadySession(pstLocal);
    if (uiRet)
        return uiRet;
    DMS_MSG *pstNew = nullptr;
    uiRet =
        CFG_MakeDataReadyReqMsg(pstLocal->uiDbmsCid, pstLocal->usDataReadySsnId, DATA_READY_TO_DBMS, &pstNew, pstLocal);
    // The message gets its owner before the result is looked at, so it is freed on each path that
    // doesn't hand it out.
    Msg pstReq(pstNew);
    if (uiRet == CFG_OK)
        uiRet = LockForDataReady(pstLocal);
    if (uiRet == CFG_OK)
        *ppstReq = pstReq.release();
    return uiRet;
}

// Only the lock goes. The session keeps its id in the state and serves the next request. Without a
// session there is nothing to do.
void UnlockDataReady(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->usDataReadySsnId != CFG_SESSION_NONE)
        CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
}

// On a board that is not active, CFG_OK is returned although no timer runs.
uint32_t CFG_StartConfigChgTrapTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ConfigChgTrap");
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    // A timer that still runs has to go first: its only pointer is overwritten below, and it could
    // never be stopped or freed afterwards.
    CFG_StopConfigChgTrapTimer(pstLocal);
    CFG_DEBUG("Start config change trap timer. \r\n");
    uint32_t uiRet = CFG_OK;
    pstLocal->pstCfgChgTrapTimer =
        NewTimer(CFG_TIMER_CFGCHG_TRAP, TRAP_MS, CFG_TIMER_LOOP, pstLocal, "pstCfgChgTrapTimer", uiRet);
    return uiRet;
}

uint32_t CFG_StopConfigChgTrapTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ConfigChgTrap");
    if (!pstLocal->pstCfgChgTrapTimer)
        return CFG_OK;
    // The pointer is taken out of the state before the timer is stopped. The block is thus freed
    // even when stopping fails, and a second call finds nothing to do.
    Block<CFG_TIMER> pstTimer(std::exchange(pstLocal->pstCfgChgTrapTimer, nullptr));
    CFG_DEBUG("Stop config change trap timer. \r\n");
    return Stop(*pstTimer, pstLocal);
}

// A second start replaces the running timer, so the hour begins anew. If the new one can't be
// started, the pointer is null and no timer is left.
uint32_t CFG_StartBatchBakTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstBatchBakTimer");
    if (pstLocal->stBackupCb.pvBatchTimer) {
        CFG_DEBUG("[CFG HA] Start batchbak timer: there is already a batchbak timer.\r\n");
        CFG_StopBatchBakTimer(pstLocal);
    }
    uint32_t uiRet = CFG_OK;
    pstLocal->stBackupCb.pvBatchTimer =
        NewTimer(CFG_TIMER_BATCH_BACKUP, HOUR_MS, CFG_TIMER_ONCE, pstLocal, "pstBatchBakTimer", uiRet);
    CFG_DEBUG("[CFG HA] Start batchbak timer.\r\n");
    return uiRet;
}

// The state keeps this timer as an untyped pointer, hence the cast. It is taken out before the
// stop, as with the trap timer, and freed on return whatever the stop gives.
uint32_t CFG_StopBatchBakTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstBatchBakTimer");
    Block<CFG_TIMER> pstTimer(static_cast<CFG_TIMER *>(std::exchange(pstLocal->stBackupCb.pvBatchTimer, nullptr)));
    if (!pstTimer) {
        CFG_DEBUG("[CFG HA] Stop batchbak timer: there is not a batchbak timer.\r\n");
        return CFG_OK;
    }
    uint32_t uiRet = Stop(*pstTimer, pstLocal);
    CFG_DEBUG(uiRet ? "[CFG HA] Stop batchbak timer failed.\r\n" : "[CFG HA] Stop batchbak timer.\r\n");
    return uiRet;
}

// Runs every 30 minutes until it is stopped. The timer is part of the local data, so nothing is
// allocated, and pstLocal must not be null.
uint32_t CFG_StartDelCrapCkpTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Start(pstLocal->stDelCrapCkpTimer, CFG_TIMER_DEL_STALE_CKP, 0, 30 * CFG_MINUTE_MS, CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_StopDelCrapCkpTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Stop(pstLocal->stDelCrapCkpTimer, pstLocal);
}

uint32_t CFG_StartVerifyDBTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Start(pstLocal->stVerifyDbTimer, CFG_TIMER_VERIFY_DB, TimerOwnerOf(pstLocal), 24 * HOUR_MS, CFG_TIMER_LOOP,
                 pstLocal);
}

uint32_t CFG_StopVerifyDBTimer(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = Stop(pstLocal->stVerifyDbTimer, pstLocal);
    // Reset only after the stop, which still needs the handle. It happens even when stopping
    // failed, so the old handle can't be used again.
    pstLocal->stVerifyDbTimer = {0, {CFG_TIMER_END, 0, 0, 0}};
    return uiRet;
}

// It repeats on purpose: CFG_BuildrunDelayTimeOut lets it run on while files are still being
// fetched, and looks again five minutes later.
uint32_t CFG_StartBuildrunDelayTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Start(pstLocal->stBuildrunDelayTimer, CFG_TIMER_BUILDRUN_DELAY, 0, 5 * CFG_MINUTE_MS, CFG_TIMER_LOOP,
                 pstLocal);
}

uint32_t CFG_StopBuildrunDelayTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Stop(pstLocal->stBuildrunDelayTimer, pstLocal);
}

// This timer is of the other type, which carries its period and repetition itself. It is started
// and stopped with CFG_StartTimer and CFG_StopTimer, not with the two helpers above.
uint32_t CFG_StartEcmDataReadyTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BASE_TIMER &stTimer = pstLocal->stEcmDataReadyTimer;
    stTimer.stPara.uiEvt = CFG_TIMER_ECM_DATAREADY;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstLocal);
    stTimer.uiPeriod = uiMs;
    stTimer.uiLoop = CFG_TIMER_LOOP;
    return CFG_StartTimer(&stTimer, pstLocal);
}

// The owner is the session's number, from which the expiry knows whose trial run is over. The
// period is computed in 32 bits, so uiSeconds may be at most 4294967, about 49 days.
uint32_t CFG_TimerTestrun_Start(CFG_TESTRUN_HANDLE *pstHandle, uint16_t usSessionId, uint32_t uiSeconds,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "TimerTestrun");
    return Start(pstHandle->stTimer, CFG_TIMER_TESTRUN, usSessionId, uiSeconds * 1000, CFG_TIMER_ONCE, pstLocal);
}

// Without a handle there is no timer, and stopping it counts as done, whereas starting one is an
// error.
uint32_t CFG_TimerTestrun_Stop(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return CFG_OK;
    // The owner is cleared first, so the parameters no longer name the session even if stopping
    // fails.
    pstHandle->stTimer.stPara.ullOwner = CFG_SESSION_NONE;
    return Stop(pstHandle->stTimer, pstLocal);
}

// Here the owner is the handle itself and not a session number. The handle must therefore not be
// freed while this timer runs. Stopping sets the owner to 0 instead of CFG_SESSION_NONE.
uint32_t CFG_TimerTestrunBroadCast_Start(CFG_TESTRUN_HANDLE *pstHandle, uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "TestrunBroadCast");
    return Start(pstHandle->stBroadcastTimer, CFG_TIMER_TESTRUN_BROADCAST, TimerOwnerOf(pstHandle), uiSeconds * 1000,
                 CFG_TIMER_ONCE, pstLocal);
}

uint32_t CFG_TimerTestrunBroadCast_Stop(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return CFG_OK;
    pstHandle->stBroadcastTimer.stPara.ullOwner = 0;
    return Stop(pstHandle->stBroadcastTimer, pstLocal);
}

// The timer lies in the checkpoint control block of the given system, so each block has its own.
// Without such a block both this and the stop fail, unlike the trial-run timers, where a missing
// handle is accepted by the stop.
uint32_t CFG_TimerSaveRestoreCkp_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiMs, uint32_t uiVsId)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
    return Start(pstCkpCb->stRestoreTimer, CFG_TIMER_SAVE_RESTORE_CKP, usSessionId, uiMs, CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_TimerSaveRestoreCkp_Stop(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
    pstCkpCb->stRestoreTimer.stPara.ullOwner = CFG_SESSION_NONE;
    return Stop(pstCkpCb->stRestoreTimer, pstLocal);
}

// Repeats every five minutes for the given session until it is stopped. The stop also removes the
// session from the parameters.
uint32_t CFG_TimerBuildrunCli_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    return Start(pstLocal->stBuildrunCliTimer, CFG_TIMER_BUILDRUN_CLI, usSessionId, 5 * CFG_MINUTE_MS, CFG_TIMER_LOOP,
                 pstLocal);
}

uint32_t CFG_TimerBuildrunCli_Stop(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stBuildrunCliTimer.stPara.ullOwner = CFG_SESSION_NONE;
    return Stop(pstLocal->stBuildrunCliTimer, pstLocal);
}

// One timer serves several steps of the talk with the DBMS, and uiEvt selects the handler. Stop it
// before starting it for another step, as the callers below do, because its event and handle are
// overwritten here.
uint32_t CFG_TimerDbmsDataready_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiEvt, uint32_t uiMs)
{
    return Start(pstLocal->stDbmsDatareadyTimer, uiEvt, usSessionId, uiMs, CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_TimerDbmsDataready_Stop(CFG_LOCAL_DATA *pstLocal)
{
    return Stop(pstLocal->stDbmsDatareadyTimer, pstLocal);
}

// The owner is the address of the timer's own parameters. The timer is set to repeat, but its
// handler stops it at the first expiry, so it works as a single hour.
uint32_t CFG_TimerFirstBuildrunLong_Start(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stFirstBuildrunLongTimer;
    return Start(stTimer, CFG_TIMER_FIRST_BUILDRUN_LONG, TimerOwnerOf(&stTimer.stPara), HOUR_MS, CFG_TIMER_LOOP,
                 pstLocal);
}

uint32_t CFG_TimerFirstBuildrunDelay_Start(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stFirstBuildrunDelayTimer;
    return Start(stTimer, CFG_TIMER_FIRST_BUILDRUN_DELAY, TimerOwnerOf(&stTimer.stPara), 10 * CFG_MINUTE_MS,
                 CFG_TIMER_LOOP, pstLocal);
}

// After a minute without notice from the command line, the handler sets the flag as if notice had
// come. From then on FirstBuildrunWait may choose the shorter wait for devices. Where device data
// is not supported, CFG_OK is returned without a timer.
uint32_t CFG_WaitCliNotifyFirstBuildrunTimer_Start(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsSupportDeviceDat(pstLocal))
        return CFG_OK;
    return Start(pstLocal->stCliNotifyTimer, CFG_TIMER_CLI_FIRST_BUILDRUN, 0, CFG_MINUTE_MS, CFG_TIMER_LOOP, pstLocal);
}

// Chooses the wait anew after something it depends on has changed. It acts only while the DBMS
// waits for the first build-run, that wait has not expired, the component isn't in its own waiting
// state and no second restore runs. The timer is restarted with the full new wait; time already
// spent is not deducted.
void CFG_AdjustWaitFirstBuildrunState(CFG_LOCAL_DATA *pstLocal)
{
    const bool bSecondRuns = SecondRestoreRuns(pstLocal);
    if (pstLocal->uiFirstBuildrunExpired == 1 || pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT ||
        bSecondRuns || pstLocal->DbmsState != CFG_DBMS_WAIT_FIRST_BUILDRUN)
        return;
    CFG_DEBUG("CFG_AdjustWaitFirstBuildrunState On Dbms state %u\r\n", pstLocal->DbmsState);
    CFG_TimerDbmsDataready_Stop(pstLocal);
    CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_FIRST_BUILDRUN, FirstBuildrunWait(pstLocal));
}

// Called again and again until the DBMS state shows that it has been asked. The first expiry
// without a session creates the request and its session, and later ones send it again under the
// same session.
uint32_t CFG_TimerDbmsDataready_Proc(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->DbmsState == DBMS_STATE_ASKED)
        return CFG_OK;
    uint16_t usSessionId = static_cast<uint16_t>(pstPara->ullOwner);
    if (usSessionId == CFG_SESSION_NONE) {
        if (uint32_t uiRet = CFG_NotifyDbmsDataReady(pstLocal, &usSessionId))
            return Fail(uiRet, "NotifyDbms");
        // Remembering the session here makes the next expiry take the branch that only repeats the
        // request.
        pstPara->ullOwner = usSessionId;
    } else if (uint32_t uiRet = CFG_SendDataReadyReq(pstLocal->uiDbmsCid, usSessionId, DATA_READY_TO_DBMS, pstLocal)) {
        return uiRet;
    }
    // The standby is told only in the states that wait for this build-run, and only after the
    // request went out without an error.
    if (pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT ||
        pstLocal->CompState == CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT ||
        pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU)
        BackupBuildrunStart(pstLocal);
    return CFG_OK;
}

// Stops the shared timer, then either tries the same step again in a minute or goes on to the next
// one, in which CFG_TimerDbmsDataready_Proc repeats the request.
uint32_t CFG_TimerDbmsSwitchDataready_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_TimerDbmsSwitchDataready_Proc 0x%x\r\n", pstLocal->ThisCid);
    CFG_TimerDbmsDataready_Stop(pstLocal);
    DMS_MSG *pstReq = nullptr;
    if (uint32_t uiRet = PrepareDataReadyRequest(&pstReq, pstLocal)) {
        CFG_DEBUG("restart DbmsWaitFirstBuildrun timer \r\n");
        // Preparation may have failed after the lock was asked for. It must not stay locked for
        // the minute until the next attempt.
        UnlockDataReady(pstLocal);
        CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_SWITCH_DATAREADY, CFG_MINUTE_MS);
        return uiRet;
    }
    BackupBuildrunStart(pstLocal);
    // The timer starts before the request is sent. If sending fails or no answer comes, the next
    // expiry finds the session as its owner and sends the request again.
    CFG_TimerDbmsDataready_Start(pstLocal, pstLocal->usDataReadySsnId, CFG_TIMER_DBMS_DATAREADY, CFG_MINUTE_MS);
    return CFG_MsgSend(pstLocal->uiDbmsCid, pstReq, pstLocal);
}

uint32_t CFG_TimerFirstBuildrunLong_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    // When the policy lets commits go before the build-run, the flag stays 0 even after the hour,
    // and CFG_AdjustWaitFirstBuildrunState can still change the wait.
    pstLocal->uiFirstBuildrunExpired = !(CommitsGoBeforeBuildrun(pstLocal->stPolicy));
    CFG_DEBUG("CFG_TimerFirstBuildrunLong_Proc will stop a timer\r\n");
    return Stop(pstLocal->stFirstBuildrunLongTimer, pstLocal);
}

// Sets its flag and stops the repeating timer, so this happens once for each start.
uint32_t CFG_TimerFirstBuildrunDelay_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiFirstBuildrunDelayExpired = 1;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CFG_TimerFirstBuildrunDelay_Proc will stop a timer.");
    return Stop(pstLocal->stFirstBuildrunDelayTimer, pstLocal);
}

uint32_t CFG_CliNotifyFirstBuildrunTimer_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiCliNotifiedFirstBuildrun = 1;
    CFG_DEBUG("CFG_TimerFirstBuildrunLong_Proc will stop a timer\r\n");
    return Stop(pstLocal->stCliNotifyTimer, pstLocal);
}

// Outside the waiting state the timer has no purpose and is just stopped. Inside it, the build-run
// is delayed by another period for as long as file requests are counted.
uint32_t CFG_BuildrunDelayTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    const bool bWaits = pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU;
    if (bWaits && pstLocal->stQuery.uiCfgFileReqNum) // applications are still fetching their files
        return CFG_OK;
    // Stopped before the state machine runs, so that a delay timer started by the transition would
    // not be stopped right afterwards.
    CFG_StopBuildrunDelayTimer(pstLocal);
    if (!bWaits)
        return CFG_OK;
    return CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_ISSU_BUILDRUN_DELAY_TIMEOUT, nullptr, pstLocal);
}

// Notifies again at each expiry until it is no longer needed, and then the timer ends itself.
uint32_t CFG_EcmDataReadyTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsNoNeedSendEcmDataReady(pstLocal))
        return CFG_StopTimer(&pstLocal->stEcmDataReadyTimer, pstLocal);
    return CFG_NotifyEcmDataReady(pstLocal);
}

// Both databases are checked before anything is decided, so a problem in the first doesn't hide
// one in the second. The comparison of their tables has no influence on the alarm.
uint32_t CFG_VerifyDBTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiMasterDbId = CFG_DB_NONE;
    CFG_GetRDBID(0, 0, &uiRdbId, pstLocal);
    CFG_GetMasterDBID(&uiMasterDbId, pstLocal);
    const CheckResult enRunning = CheckDatabase(uiRdbId, "verify RDB unsuccessful", pstLocal);
    const CheckResult enMaster = CheckDatabase(uiMasterDbId, "verify MasterDB unsuccessful", pstLocal);
    MIMLIB_CompareTable(uiMasterDbId, uiRdbId, pstLocal);

    QEB_HARD_INFO stHard{};
    QEB_SYSTIME stNow{};
    QEB_GetHard_Info(&stHard);
    QEB_SystimeGet(&stNow);
    // One damaged database is enough to raise the alarm, but both must be sound to end it. If one
    // is sound and the other could not be checked, the alarm stays as it was.
    if (enRunning == DAMAGED || enMaster == DAMAGED)
        CFG_ActiveAlarmReportDbmsError(&stNow, DATABASE_DAMAGED, stHard.usChassisId, stHard.usBoardId, 0, pstLocal);
    else if (enRunning == SOUND && enMaster == SOUND)
        CFG_ActiveAlarmReportDbmsErrorEnd(&stNow, DATABASE_DAMAGED, stHard.usChassisId, stHard.usBoardId, 0, pstLocal);
    return CFG_OK;
}

// CFG_OK means that the check was carried out, not that the database is sound; damage shows only
// in *puiOk. That is set to 0 on damage and otherwise left alone, so the caller has to set it to 1
// beforehand. A database without tables passes.
uint32_t CFG_VerifyDBProc(uint32_t uiDbId, uint32_t *puiOk, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_TPC_GetTblCount(uiDbId, &uiNum))
        return Fail(uiRet, "GetTblCount");
    if (uiNum == 0)
        return CFG_OK;
    // One entry for each table, so the list has room even if all are damaged.
    Block<uint16_t> pusTblId(NewBlock<uint16_t>(pstLocal, uiNum));
    if (!pusTblId)
        return Fail(CFG_ERR_PARA_NULLPTR, "pusTblId");
    // uiNum goes in as the size of the list and comes back as the number of damaged tables. With
    // 200 tables and two of them damaged, the loop below runs twice.
    if (uint32_t uiRet = DB_CheckDBAllRelDes(uiDbId, pusTblId.get(), &uiNum)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Check DB %u Rel Des Unsuccessful", uiDbId);
        return uiRet;
    }
    for (uint32_t uiIndex = 0; uiIndex < uiNum; ++uiIndex) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "There are some err in system DB %u: chassisID: %u, boardID: %u, relID: %u",
                 uiDbId, CHASSIS, BOARD, pusTblId.get()[uiIndex]);
        *puiOk = 0;
    }
    return CFG_OK;
}

uint32_t CFG_MassLogSuppressTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CMF_MassLog_Mng_SuppressTimeOutProc(pstLocal->hMassLog, CFG_TIMER_MASSLOG);
    return CFG_OK;
}

uint32_t CFG_CmfFileLogSuppressTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *)
{
    CMF_FileLog_SuppressTimeOut();
    return CFG_OK;
}

// Only this handler advances the tick, which the log handler below reads as well. The caches are
// aged at each twelfth tick, so one tick stands for five seconds.
uint32_t CFG_TimerCleanGarbage_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t TICKS_A_MINUTE = 12;
    if (++pstLocal->uiLongTick % TICKS_A_MINUTE)
        return CFG_OK;
    // The loop variable is a reference, so the aging gets the address of the slot itself and not
    // that of a copy.
    for (MIM_DIFFDB_CACHE *&pstCache : pstLocal->stQuery.apstSynDiffCache)
        CMF_DiffDBCache_Aging(&pstCache, pstLocal);
    MIM_MasterCache_Aging(pstLocal);
    return CFG_OK;
}

// Works at ticks 3, 27, 51 and so on. None of them is a multiple of 12, so it doesn't fall on a
// tick at which the caches are aged. It doesn't advance the tick itself and depends on
// CFG_TimerCleanGarbage_Proc for that.
uint32_t CFG_GetCmfLogTimerProc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t TICKS = 24, TURN = 3; // every two minutes, beside the work of other ticks
    if (pstLocal->uiLongTick % TICKS != TURN)
        return CFG_OK;
    // The brief is set up anew only when this call does not succeed.
    if (CMF_DBG_IC_Brief_BurnAfterReading() == CFG_OK)
        return CFG_OK;
    if (uint32_t uiRet = CMF_DBG_IC_Brief_Init())
        return Fail(uiRet, "IC_Brief_Init");
    return CFG_OK;
}

// This handler and the five callbacks after it change nothing and report success, so an expiry or
// a job that ends up here has no effect.
uint32_t CFG_PatchReservedTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

uint32_t CFG_PatchReservedTimerCallback1(void)
{
    return CFG_OK;
}

uint32_t CFG_PatchReservedTimerCallback2(void)
{
    return CFG_OK;
}

uint32_t CFG_PatchReservedTimerCallback3(void)
{
    return CFG_OK;
}

uint32_t CFG_PatchReservedJobCallback1(void)
{
    return CFG_OK;
}

uint32_t CFG_PatchReservedJobCallback2(void)
{
    return CFG_OK;
}
