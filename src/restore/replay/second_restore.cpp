/*
 * Replays the startup text a second time, step by step, driven by the component's state machine
 * and two timers. The start step looks at the configuration lock of virtual system 0: while it is
 * held, the step timer is set again, and otherwise the request goes to CliPid. When the replay is
 * over, the automatic execution begins, and when that has ended, CFG_End2ndRestoreStateProc marks
 * the second restore as finished and sets up the wait for the first build-run. Both timers raise
 * the same begin event, but the long one passes a value that makes the locks not count.
 */
#include "restore/replay/second_restore.h"

#include "debug/log_id.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "platform/log/mass_log.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/first_buildrun.h"
#include "restore/start_log.h"

namespace
{

// Five minutes, given to CFG_Insert2Queue with the request as the time for its answer.
constexpr uint32_t ANSWER_MS = 300000;
// If this file exists, the long wait shrinks from 54000000 ms (15 hours) to 600000 ms (10
// minutes).
constexpr char TEST_FILE[] = "/mnt/tmpfs/sqeb_common_cfgrsttest";
constexpr uint32_t START_IN_SPITE_OF_LOCKS = 0;

} // namespace

// While a lock holds the start back, *puiSwitch stays untouched, so the caller sees no change of
// state and the step timer brings the event again.
uint32_t CFG_Comp_2ndBuildrunStartOnDataReady(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(0, 0, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetVrCtrlCB");
    // A null pvArg means "not forced"; it is tested first because the value is read through it.
    const bool bForced = pvArg && *static_cast<const uint32_t *>(pvArg) == START_IN_SPITE_OF_LOCKS;
    // One holder of either kind is enough: usShareNum 1 with usExclusiveNum 0 still delays the
    // start.
    const bool bLocked = pstVrCb->stCfgLock.usShareNum || pstVrCb->stCfgLock.usExclusiveNum;
    // Stopped in either case: a delayed start sets the timer anew, and a real start must not be
    // followed by another begin event.
    CFG_Timer2ndRestoreStep_Stop(pstLocal);
    if (bLocked && !bForced)
        return CFG_Timer2ndRestoreStep_Start(pstLocal);
    // Must not run on once the replay starts, or it would later force the begin event again.
    CFG_Timer2ndRestoreLong_Stop(pstLocal);
    *puiSwitch = 1;
    return CFG_Snd2ndBuildRestoreReqMsg(pstVrCb, pstLocal);
}

// The path is copied before the message is allocated, so a path that does not fit leaves nothing
// to free. *ppstMsg is written on success alone, and the message then belongs to the caller.
uint32_t CFG_Make2ndBuildRestoreReqMsg(uint32_t, CFG_VR_CTRL_CB *pstVrCb, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BUILDRUN_DOMAIN_DATA stDomain{};
    if (uint32_t uiRet = CopyText(stDomain.szPath, pstVrCb->LsStartupFile))
        return Fail(uiRet, "StartupPath");
    DMS_MSG *pstMsg =
        NewOwnRequest(CFG_CFGI_BUILDRUN_RESTORE, 0, 1, sizeof(CFG_CFGI_BLOCK) + sizeof(stDomain), pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    CfgiHead(pstMsg)->uiSenderId = pstLocal->ThisPid;
    OwnBlocks(pstMsg).Add(CFG_BLOCK_BUILDRUN_2ND, sizeof(stDomain), &stDomain, sizeof(stDomain));
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Vsid=%u, Start to 2nd buildrun restore form file <%s>.", 0,
             FileNameOf(stDomain.szPath));
    *ppstMsg = pstMsg;
    return CFG_OK;
}

// pstMsg owns the message until release() hands it to CFG_MsgSend, so a failure to queue it does
// not leak it.
uint32_t CFG_Snd2ndBuildRestoreReqMsg(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CFG_Make2ndBuildRestoreReqMsg(pstLocal->CliPid, pstVrCb, &pstNew, pstLocal))
        return uiRet;
    Msg pstMsg(pstNew);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Queued before it is sent, so that the entry is there when the answer comes.
    if (uint32_t uiRet = CFG_Insert2Queue(pstNew, pstLocal, pstLocal->SmtQID, ANSWER_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    const uint32_t uiRet = CFG_MsgSend(pstLocal->CliPid, pstMsg.release(), pstLocal);
    CFG_DEBUG("CFG 0x%x send msg ret 0x%x", pstLocal->ThisPid, uiRet);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_ASKED, uiRet);
    return uiRet;
}

// The switch is set after the automatic execution has been started; if that fails, it keeps its
// value and the error goes up.
uint32_t CFG_Comp_2ndBuildrunOverOn2ndBuildrunRestoreWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoExec(CFG_AUTOEXEC_2ND_BUILDRUN, pstLocal))
        return Fail(uiRet, "2ndAutoExec");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_2ndAutoExecOverOn2ndAutoExecWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoExecOverOnBuildrunAutoExecEnd(static_cast<DMS_MSG *>(pvArg), pstLocal))
        return Fail(uiRet, "2ndAutoExecEnd");
    *puiSwitch = 1;
    CMF_FileLog_Flush();
    return CFG_End2ndRestoreStateProc(pstLocal);
}

// Setting the finish flag comes before the timers of the first build-run, so whoever asks
// SecondRestoreRuns from then on gets false.
uint32_t CFG_End2ndRestoreStateProc(CFG_LOCAL_DATA *pstLocal)
{
    if (MIM_WHITE_LIST *pstList = MIM_ClassWhiteList_Ready())
        MIM_ClassWhiteList_SetEnableState(pstList, 0);
    pstLocal->ucRestoreFlags |= CFG_2ND_RESTORE_FINISH;
    // Preset because the result of the policy call is not looked at: without a policy value the
    // wait stays at 30000 ms.
    uint32_t uiMs = CFG_FIRST_BUILDRUN_STEP_MS;
    CFG_GetCfgPolicyByType(&uiMs, CFG_POLICY_FIRST_BUILDRUN_MS, pstLocal);
    CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_FIRST_BUILDRUN, uiMs);
    CFG_TimerFirstBuildrunLong_Start(pstLocal);
    return CFG_OK;
}

uint32_t CFG_Timer2ndRestoreStep_Start(CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(pstLocal->stRestore.st2ndStepTimer, CFG_TIMER_2ND_RESTORE_STEP, 0, CFG_2ND_RESTORE_STEP_MS,
                             CFG_TIMER_LOOP, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_Timer2ndRestoreStep_Stop(CFG_LOCAL_DATA *pstLocal)
{
    return StopTimer(pstLocal->stRestore.st2ndStepTimer, pstLocal);
}

// Passes no argument, so the locks are looked at again each time.
uint32_t CFG_Timer2ndRestoreStep_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN, nullptr, pstLocal);
}

uint32_t CFG_Timer2ndRestoreLongGetLen(CFG_LOCAL_DATA *)
{
    if (!KEL_VFS_IsFileExist(TEST_FILE))
        return CFG_2ND_RESTORE_LONG_MS;
    Note("Adjust2ndLen", CFG_2ND_RESTORE_TEST_MS);
    return CFG_2ND_RESTORE_TEST_MS;
}

uint32_t CFG_Timer2ndRestoreLong_Start(CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(pstLocal->stRestore.st2ndLongTimer, CFG_TIMER_2ND_RESTORE_LONG, 0,
                             CFG_Timer2ndRestoreLongGetLen(pstLocal), CFG_TIMER_LOOP, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_Timer2ndRestoreLong_Stop(CFG_LOCAL_DATA *pstLocal)
{
    return StopTimer(pstLocal->stRestore.st2ndLongTimer, pstLocal);
}

// The timer loops, so it is stopped here before the event is raised. uiForce lives on this stack:
// its address holds good during the call and no longer.
uint32_t CFG_Timer2ndRestoreLong_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_Timer2ndRestoreLong_Stop(pstLocal);
    Note("ForceChgState", pstLocal->CompState);
    uint32_t uiForce = START_IN_SPITE_OF_LOCKS;
    return CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN, &uiForce, pstLocal);
}

// True for flags 0x01 alone. Once the end has added 0x02, the masked value is 0x03 and no longer
// equals CFG_2ND_RESTORE.
bool SecondRestoreRuns(const CFG_LOCAL_DATA *pstLocal)
{
    return (pstLocal->ucRestoreFlags & (CFG_2ND_RESTORE | CFG_2ND_RESTORE_FINISH)) == CFG_2ND_RESTORE;
}
