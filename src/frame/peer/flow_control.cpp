/*
 * Parks senders whose peer refuses traffic, and wakes them when it accepts messages again or the
 * wait grows too long. Each parked sender is a task in a list of the local data, with a timer of
 * its own; the type of the task picks a handler from the table, which receives the event and the
 * owner. A handler that is refused again may create a new task while the release is still being
 * handled. A separate list remembers throttled components, so that all of them can be released
 * together.
 */
#include "frame/peer/flow_control.h"

#include "backup/execute.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/packet_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

// Rows are found by position, so they must stand in the order of CFG_CTRLFLOW_TYPE.
const CFG_CTRLFLOW_ROW g_astCfgCtrlFlowTaskFuncTbl[2] = {
    {CFG_CTRLFLOW_BACKUP, CFG_BackupCtrlFlowProc, nullptr},
    {CFG_CTRLFLOW_PKTTRC, CFG_PkgTrcCtrlFlowProc, nullptr},
};

namespace
{

// The format gets the Cid, the type and the time in whole seconds, in this order, so 60000 ms
// shows as 60. Text beyond the buffer is cut.
void Log(const char *szFormat, const CFG_CTRLFLOW_TASK *pstTask, uint32_t uiRet, const CFG_LOCAL_DATA *pstLocal)
{
    char szText[128];
    snprintf_truncated_s(szText, sizeof(szText), szFormat, pstTask->uiCid, pstTask->uiType,
                         pstTask->uiTimeoutLen / 1000);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szText);
}

void StopTimer(CFG_CTRLFLOW_TASK *pstTask, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTask->pstTimer)
        return;
    CFG_StopTimer(pstTask->pstTimer, pstLocal);
    FreeBlock(pstTask->pstTimer);
    // Null marks the timer as gone: a second call does nothing, and CFG_DestroyCtrlFlowTask skips
    // its log line.
    pstTask->pstTimer = nullptr;
}

} // namespace

DMS_MSG *CFG_MsgFlowCtrlAlloc(uint32_t uiSender, uint32_t uiReceiver, uint32_t uiLen)
{
    return QEB_MsgFlowCtrlAlloc_F(uiSender, uiReceiver, uiLen, __FILE__, __LINE__);
}

CFG_CTRLFLOW_TASK *CFG_CreateFlowCtrlTask(uint32_t uiType, uint32_t uiCid, void *pvOwner, uint32_t uiMs,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return nullptr;
    Block<CFG_CTRLFLOW_TASK> task(NewBlock<CFG_CTRLFLOW_TASK>(pstLocal));
    if (!task)
        return nullptr;
    task->uiCid = uiCid;
    task->uiType = uiType;
    task->pvOwner = pvOwner;
    task->uiTimeoutLen = uiMs;
    // The timer carries the task as its owner, and CFG_ProcCtrlFlowTimeout gets it back from
    // there. Without a timer the task is never listed, and the caller gets null.
    task->pstTimer = CFG_CreateNStartTimer(CFG_TIMER_FLOWCTRL, uiMs, task.get(), pstLocal);
    if (!task->pstTimer)
        return nullptr;
    CFG_CTRLFLOW_CB &stCb = pstLocal->stCtrlFlow;
    PLT_ListAddTail(&stCb.stTaskList, &task->stNode);
    // Tells a running CFG_ProcCtrlFlowReleaseEvt that its handler was refused by the same peer
    // once more.
    if (uiCid == stCb.uiReleasedCid)
        stCb.uiCreated = 1;
    Log("Cfg flowCtrl: create a flowctrl task.(Cid = 0x%x TaskType = %u TimeoutLen = %d seconds).", task.get(), 0,
        pstLocal);
    CFG_DEBUG("FlowCtrl: create a flowctrl task");
    return task.release();
}

void CFG_DestroyCtrlFlowTask(CFG_CTRLFLOW_TASK *pstTask, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTask) {
        CFG_DEBUG("FlowCtrl: no task to destroy");
        return;
    }
    if (pstTask->pstTimer) {
        Log("Cfg destroy a flowctrl task.(Cid = 0x%x TaskType = %u TimeoutLen = %d seconds).", pstTask, 0, pstLocal);
        StopTimer(pstTask, pstLocal);
    }
    PLT_ListRemove(&pstLocal->stCtrlFlow.stTaskList, &pstTask->stNode);
    FreeBlock(pstTask);
    CFG_DEBUG("FlowCtrl: destroy a flowctrl task");
}

// New tasks go to the tail, so this finds the one that was parked first.
CFG_CTRLFLOW_TASK *CFG_GetFlowCtrlTaskByCid(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_CTRLFLOW_TASK &stTask : ListOf<CFG_CTRLFLOW_TASK>(pstLocal->stCtrlFlow.stTaskList))
        if (stTask.uiCid == uiCid)
            return &stTask;
    return nullptr;
}

const CFG_CTRLFLOW_ROW *CFG_GetFlowCtrlFuncTblByType(uint32_t uiType, CFG_LOCAL_DATA *)
{
    return uiType < std::size(g_astCfgCtrlFlowTaskFuncTbl) ? &g_astCfgCtrlFlowTaskFuncTbl[uiType] : nullptr;
}

uint32_t CFG_ProcCtrlFlowReleaseEvt(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("FlowCtrl: Component Release, Cid:0x%x", uiCid);
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CtrlFlowRelease");
    CFG_CTRLFLOW_CB &stCb = pstLocal->stCtrlFlow;
    stCb.uiReleasedCid = uiCid;
    stCb.uiCreated = 0;
    // The search starts at the head each time, since the handler has removed its task by then; one
    // that stayed listed would be found again without end.
    while (CFG_CTRLFLOW_TASK *pstTask = CFG_GetFlowCtrlTaskByCid(uiCid, pstLocal)) {
        StopTimer(pstTask, pstLocal);
        const CFG_CTRLFLOW_ROW *pstRow = CFG_GetFlowCtrlFuncTblByType(pstTask->uiType, pstLocal);
        const uint32_t uiRet = pstRow->pfn(CFG_CTRLFLOW_RELEASED, pstTask->pvOwner, pstLocal);
        if (uiRet && uiRet != CFG_ERR_MSG_CTRLFLOW_SAME) // a long transfer is parked many times
            Fail(uiRet, "pfnCtrlFlowProc");
        // Say tasks 1, 2 and 3 wait and the handler of 1 parks itself anew: the list then holds 2,
        // 3 and the new one, and going on would only have them refused in turn.
        if (stCb.uiCreated) // refused again: the others wait for the next release, too
            return CFG_OK;
    }
    stCb.uiReleasedCid = 0;
    return CFG_OK;
}

uint32_t CFG_ProcCtrlFlowTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstTask = TimerOwner<CFG_CTRLFLOW_TASK>(pstPara);
    CFG_DEBUG("FlowCtrl: Warning FlowCtrl Timeout, CompCid:0x%x, TimeoutLen: %d min.", pstTask->uiCid,
              pstTask->uiTimeoutLen / 60000);
    // Logged before the handler runs, as the task may be gone afterwards.
    Log("Cfg couldn't send flowctrl message to 0x%x for %u over %d seconds).", pstTask, CFG_ERR_MSG_FLOWCTRL_TIMEOUT,
        pstLocal);
    const CFG_CTRLFLOW_ROW *pstRow = CFG_GetFlowCtrlFuncTblByType(pstTask->uiType, pstLocal);
    if (!pstRow) {
        CFG_DestroyCtrlFlowTask(pstTask, pstLocal);
        return CFG_OK;
    }
    StopTimer(pstTask, pstLocal);
    pstRow->pfn(CFG_CTRLFLOW_TIMEOUT, pstTask->pvOwner, pstLocal);
    return CFG_OK;
}

// No handler is called here, unlike on a release or a timeout, so the owners get no event.
void CFG_ProcCtrlFlowCompgoneEvt(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    while (CFG_CTRLFLOW_TASK *pstTask = CFG_GetFlowCtrlTaskByCid(uiCid, pstLocal))
        CFG_DestroyCtrlFlowTask(pstTask, pstLocal);
}

uint32_t CFG_MsgFlowCtrlAdjust(uint32_t uiCid, uint32_t uiOwnPid, uint32_t uiAdjustType)
{
    CFG_DEBUG("FlowCtrl: adjust comp 0x%x, adjust type is %u.", uiCid, uiAdjustType);
    if (uint32_t uiRet = DMS_MsgFlowCtrlAdjust(uiCid, uiOwnPid, uiAdjustType))
        return Fail(uiRet, "hSendCid");
    return CFG_OK;
}

uint32_t CFG_AdjustFlowCtrlComp(uint32_t uiCid, uint32_t uiAdjustType, DLL_LIST *pstAdjustList,
                                CFG_LOCAL_DATA *pstLocal)
{
    // Remembered first: a component that nobody remembers would stay throttled.
    Block<CFG_CTRLFLOW_ADJUST_NODE> node(NewBlock<CFG_CTRLFLOW_ADJUST_NODE>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "AdjustNode");
    // A component that is already known is adjusted again, too, so a different type is passed on.
    // It keeps its one node, and the new block is dropped on return.
    if (uint32_t uiRet = CFG_MsgFlowCtrlAdjust(uiCid, pstLocal->ThisPid, uiAdjustType))
        return Fail(uiRet, "MsgFlowCtrl");
    for (const CFG_CTRLFLOW_ADJUST_NODE &stKnown : ListOf<CFG_CTRLFLOW_ADJUST_NODE>(*pstAdjustList)) {
        if (stKnown.uiCid == uiCid) {
            CFG_DEBUG("FlowCtrl: comp 0x%x have already been adjust.", uiCid);
            return CFG_OK;
        }
    }
    node->uiCid = uiCid;
    node->uiAdjustType = uiAdjustType;
    PLT_ListAddTail(pstAdjustList, &node.release()->stNode);
    return CFG_OK;
}

void CFG_ResumeFlowCtrlAdjustComp(DLL_LIST *pstAdjustList, CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstNode = ListHead<CFG_CTRLFLOW_ADJUST_NODE>(*pstAdjustList)) {
        // Each node is unlinked and freed whatever the lift returns, so the loop ends with an
        // empty list.
        PLT_ListRemove(pstAdjustList, &pstNode->stNode);
        CFG_MsgFlowCtrlAdjust(pstNode->uiCid, pstLocal->ThisPid, CFG_FLOWADJUST_LIFT);
        FreeBlock(pstNode);
    }
}
