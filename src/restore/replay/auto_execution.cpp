/*
 * Has the start's scripts executed by another component, one stage for each request, and turns the
 * answers into events of the component's state machine. A request is put into the SmtQID queue and
 * then sent; its answer is matched to it by session and transaction number. The component's state,
 * and after it the startup policy, decide which event an answer becomes, and the action behind
 * that event takes the request out of the queue again. A request that waits too long is reported
 * as a failure of the partner. The pre-work request stands outside this scheme, as it is never
 * queued.
 */
#include "restore/replay/auto_execution.h"

#include <cstdio>

#include "checkpoint/file_name.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/role/self_failure.h"
#include "platform/log/box.h"
#include "restore/source/chain.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint16_t SESSION = 1; // a reserved one that is never lent
// 1800000 ms are 30 minutes, the time a stage's scripts have before the request times out.
constexpr uint32_t ANSWER_MS = 1800000;
constexpr uint32_t PERF_BEFORE_BUILDRUN = 5, PERF_DEVICE_FILE = 6, PERF_AUTOEXEC = 10;
// Marks a stage that begins no performance node; it cannot be confused with the node numbers
// above.
constexpr uint32_t NOTHING = UINT32_MAX;

// What each stage's request leaves behind when it has been sent.
constexpr struct {
    uint16_t usStage;
    uint32_t uiEvent, uiPerfNode;
} STAGES[] = {
    {CFG_AUTOEXEC_BEFORE_BUILDRUN, CFG_LIFE_SCRIPT_BEFORE_BUILDRUN, PERF_BEFORE_BUILDRUN},
    {CFG_AUTOEXEC_RESTORED, CFG_LIFE_SCRIPT_RESTORED, PERF_AUTOEXEC},
    {CFG_AUTOEXEC_FIRST_BUILDRUN, CFG_LIFE_SCRIPT_FIRST_BUILDRUN, NOTHING},
    {CFG_AUTOEXEC_SWITCH_READY, CFG_LIFE_SCRIPT_SWITCH, NOTHING},
    {CFG_AUTOEXEC_SWITCH_CONNECTED, CFG_LIFE_SCRIPT_SWITCH, NOTHING},
    {CFG_AUTOEXEC_ISSU, CFG_LIFE_SCRIPT_ISSU, NOTHING},
};

uint32_t MakeRequest(uint16_t usSessionId, uint16_t usStage, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // pstMsg owns the message until release hands it to the caller, who has to send it or dispose
    // of it.
    Msg pstMsg(NewOwnRequest(CFG_CFGI_AUTO_EXEC, usSessionId, 1, sizeof(CFG_AUTOEXEC_BLOCK), pstLocal));
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    OwnBlocks(pstMsg.get())
        .Add(usStage, sizeof(CFG_AUTOEXEC_BLOCK::szScript), CFG_AUTOEXEC_SCRIPT, sizeof(CFG_AUTOEXEC_SCRIPT));
    *ppstMsg = pstMsg.release();
    return CFG_OK;
}

// A request that could not be sent is still there when the start tries again; it would keep the
// end of the start waiting, and time out.
void DropOldRequests(CFG_LOCAL_DATA *pstLocal)
{
    // An id that is not below QueueNum would index past the end of pstWaitQueue, and without
    // queues there is nothing to drop.
    if (pstLocal->SmtQID >= pstLocal->QueueNum || !pstLocal->pstWaitQueue)
        return;
    // Entries are deleted while the loop stands on them, so this relies on ListOf having fetched
    // the successor before the body runs.
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[pstLocal->SmtQID].stMsgList))
        if (stContext.usMsgType == CFG_CFGI_AUTO_EXEC)
            CFG_DeleteMsgFromQueueByContext(pstLocal->SmtQID, &stContext, pstLocal);
}

} // namespace

// CFG_OK means that the request was found and closed, not that its scripts succeeded. A bad result
// is reported with the event and logged, but only a failed lookup is returned, so callers go on
// after a script that failed.
uint32_t EndAutoExecRequest(DMS_MSG *pstRsp, const AutoExecEnd &stEnd, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContext(pstLocal->SmtQID, CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp),
                                           pstLocal, &pstContext)) {
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
        CFG_DEBUG("AutoExecContexNotExist");
        return Fail(uiRet, "GetMsgContext");
    }
    const uint32_t uiResult = CFG_GetMessageResult(pstRsp);
    CMF_ReportEvent(pstLocal->ThisCid, stEnd.uiEvent, uiResult);
    if (uiResult) {
        CFG_DEBUG("%s", stEnd.szFailure);
        LogTrouble(uiResult, stEnd.szRecord, pstLocal);
        Fail(uiResult, "GetMsgResult");
    }
    // Removed whatever the result was; left in the queue, an answered request would still run into
    // its timeout.
    CFG_DeleteMsgFromQueueByContext(pstLocal->SmtQID, pstContext, pstLocal);
    return CFG_OK;
}

uint32_t CFG_AutoExec(uint16_t usStage, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiEcmPid = CFG_ECMSLT_Select(SESSION, CFG_CFGI_AUTO_EXEC, pstLocal);
    const uint32_t uiRet = CFG_SendAutoExecReq2Ecm(pstLocal, SESSION, uiEcmPid, usStage);
    if (uiRet) {
        Fail(uiRet, "SendAutoExec");
        CMF_SystemBoxSyncEnable();
        LogTrouble(uiRet, "CFG_START_AUTOEXEC_WRONG", pstLocal);
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
        CFG_DEBUG("CFG_START_AUTOEXEC_FAIL");
    }
    // The event carries uiRet, so a request that could not be sent is reported as well, and its
    // performance node is begun all the same. A stage that is not listed leaves neither.
    for (const auto &stStage : STAGES)
        if (stStage.usStage == usStage) {
            CMF_ReportEvent(pstLocal->ThisCid, stStage.uiEvent, uiRet);
            if (stStage.uiPerfNode != NOTHING)
                MIM_BeginStartupPerfNode(stStage.uiPerfNode);
        }
    return uiRet;
}

uint32_t CFG_SendAutoExecReq2Ecm(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiEcmPid, uint16_t usStage)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecReq");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = MakeRequest(usSessionId, usStage, &pstNew, pstLocal))
        return uiRet;
    Msg pstMsg(pstNew);
    // Must come before the insertion below: entries are picked by message type alone, so the new
    // request would be deleted along with the old ones.
    DropOldRequests(pstLocal);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Queued before it is sent, so that even a quick answer finds its entry. If this fails, pstMsg
    // still owns the message.
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg.get(), pstLocal, pstLocal->SmtQID, ANSWER_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    return CFG_MsgSend(uiEcmPid, pstMsg.release(), pstLocal);
}

uint32_t CFG_SendAutoExecPreWork(CFG_LOCAL_DATA *pstLocal)
{
    // Without local data, or on a normal start of the small system, nothing is sent, and that
    // counts as success.
    if (!pstLocal || pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_NORMAL)
        return CFG_OK;
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = MakeRequest(SESSION, CFG_AUTOEXEC_PREWORK, &pstMsg, pstLocal))
        return uiRet;
    // There is no queue entry for this request, hence no timeout, and EndAutoExecRequest would
    // find no context for an answer to it.
    return CFG_MsgSend(CFG_ECMSLT_Select(SESSION, CFG_CFGI_AUTO_EXEC, pstLocal), pstMsg, pstLocal);
}

uint32_t CFG_AutoExecTerRspOnNomal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint16_t usState = pstLocal->CompState;
    uint32_t uiEvent;
    // The state is asked before the policy. In CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT with the policy
    // CFG_STARTUP_SMALLSYS_NORMAL, for instance, the event is the normal one; the default branch
    // would have chosen that of the small system.
    switch (usState) {
    case CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT: // the policy is still that of the standby's own start
    case CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT:
        uiEvent = CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL;
        break;
    case CFG_COMP_STATE_AUTOEXEC_BEFORE:
        uiEvent = CFG_COMP_EVENT_AUTOEXEC_BEFORE_OVER;
        break;
    case CFG_COMP_STATE_2ND_AUTOEXEC_WAIT:
        uiEvent = CFG_COMP_EVENT_2ND_AUTOEXEC_OVER;
        break;
    default:
        uiEvent = CFG_AutoExecGetSmallSysEvent(pstLocal);
    }
    // Closes the node that CFG_AutoExec began for CFG_AUTOEXEC_RESTORED.
    if (usState == CFG_COMP_STATE_AUTOEXEC_WAIT) {
        MIM_EndStartupPerfNode(PERF_AUTOEXEC);
        MIM_BeginStartupPerfNode(CFG_STARTUP_NODE_RESTORED);
    }
    return CFG_RunCompFsm(usState, uiEvent, pstMsg, pstLocal);
}

uint32_t CFG_AutoExecGetSmallSysEvent(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_NORMAL)
        return CFG_COMP_EVENT_AUTOEXEC_OVER_SMALLSYS_NORMAL;
    // Only a small system with a build-run whose device configuration is still to come goes on to
    // the question of device.sys. Once ucDevCfgStageOver is set, the same policy yields the normal
    // event.
    if (pstLocal->CurrStartupPolicy != CFG_STARTUP_SMALLSYS_BUILDRUN || pstLocal->stRestore.ucDevCfgStageOver)
        return CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL;
    // The flag from the restore context is tested first, so the file system is asked only when the
    // start had a device.sys. Both must agree, as the file may be gone by now.
    const bool bDeviceFile = pstLocal->stRestore.ucDeviceFile && CFG_IsDevicesysExist(pstLocal);
    if (bDeviceFile) {
        MIM_BeginStartupPerfNode(PERF_DEVICE_FILE);
        MIM_UpdateStartupPerfNode(PERF_DEVICE_FILE, 0, 0);
    }
    // Ends the node begun with the stage before the build-run, with or without a device.sys. The
    // two returns above leave it alone.
    MIM_EndStartupPerfNode(PERF_BEFORE_BUILDRUN);
    return bDeviceFile ? CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_DEVICESYS
                       : CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_NO_DEVICESYS;
}

bool CFG_IsDevicesysExist(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb)
        return false;
    char szPath[256] = "";
    // Both functions have the same signature, so the call below serves either place. The startup
    // file recorded for the domain takes part in the choice.
    auto *pfnPath = CFG_IsVsBakHomeFullPathByMode(uiLrID, 0, pstVrCb->LsStartupFile, pstLocal)
                        ? CFG_GetBakInnerCfgFileNamePath
                        : CFG_GetInnerCfgFileNamePath;
    if (pfnPath(uiLrID, 0, szPath, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szPath))
        return true;
    // A path that could not be built ends here too and is logged as a missing file.
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "device.sys not exist.");
    return false;
}

uint32_t CFG_AutoExecOverOnBuildrunAutoExecEnd(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecEnd");
    // The session id is read from the answer's head, hence the null test before it.
    ReturnReservedSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    return EndAutoExecRequest(
        pstRsp, {CFG_LIFE_SCRIPT_ANSWERED, "BuildrunReady-AutoExecFail", "BuildrunReady-AutoExecWrong"}, pstLocal);
}

uint32_t CFG_AutoExecMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    // The original request is needed as well, because the stage that timed out is read from it
    // below.
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecTimeout");
    CFG_DEBUG("Reliability ,ReportSelfFailure auto exec fail.\r\n");
    char szText[128];
    snprintf(szText, sizeof(szText), "AUTOEXE_TIMEOUT (SessionId: 0x%x, MsgType: 0x%x, TransId: 0x%x)",
             pstContext->usSessionId, pstContext->usMsgType, pstContext->uiTransNo);
    LogTrouble(0, szText, pstLocal);
    constexpr uint32_t TRACES[] = {0, 1, 2, 4, 8, 11, 13, 19, 20, 47, 56, 18, 86, 69};
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_MSG_PROC_TIME_OUT, "%s", szText);
    CMF_WriteDebugInfoToBox(CFG_ERR_MSG_PROC_TIME_OUT, std::size(TRACES), TRACES);
    // Adding 1 steps over one whole head to the block that MakeRequest placed behind it.
    const auto *pstBlock = reinterpret_cast<const CFG_AUTOEXEC_BLOCK *>(CfgiHead(pstContext->pMsg) + 1);
    WarnOnConsole(pstLocal, "autoexec timeout optype=%s", CMF_GetMsgOpTypeName(pstBlock->usType));
    // The timeout is more than a log entry: it is handed on as a failure of the partner, and the
    // code of that report is the result.
    return ReportSelfFailure(CFG_SELF_FAILURE_PARTNER, 0, szText, pstLocal);
}
