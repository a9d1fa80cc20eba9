/*
 * Carries jobs made of several steps from their start to their end. Events of a job enter at
 * CFG_AppTransSchduler, which finds the context by session and transaction number and picks the
 * handler for the event; the handler then branches on the job's type. A step reports to
 * CFG_SubTransSchduler: a sign of life restarts its timer, an end destroys it, and both are passed
 * on to the job. An expired timer first cancels the step and leaves it a short time to answer.
 * Handlers may destroy the job's context, so callers keep copied numbers or look the job up again
 * afterwards.
 */
#include "session/app_trans.h"

#include "checkpoint/clear/clear_pass.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "debug/registration.h"
#include "file/operation/operation_run.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "query/dispatch.h"
#include "restore/delete_data.h"
#include "session/config_init.h"
#include "session/config_init_all.h"
#include "vs/reset.h"

namespace
{

// 1800000 ms are 30 minutes, counted anew from each sign of life and not from the start of the
// job.
constexpr uint32_t AGENT_WAIT_MS = 1800000;
constexpr uint32_t LAST_WORD_MS = 10000;

// The agent's request waits in a queue of its own: it lives on as long as the job gives signs.
uint32_t KeepAgentWaiting(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiTransNo, const char *szKind, CFG_LOCAL_DATA *pstLocal)
{
    // The job's own timer is restarted before the request is looked for, so the job gets its time
    // even when the request is gone and the call fails.
    CFG_ResetAppTransTimer(pstCtx, pstLocal);
    CFG_WAIT_MSG_BUF *pstAgent = CFG_GetAppMsgContext(pstCtx->usAppSessionId, uiTransNo, pstLocal);
    if (!pstAgent)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsgContext");
    CFG_DEBUG("CFG_ParseAppTransContinue(%s) will restart a timer", szKind);
    return Report(CFG_AdjustMsgTimeout(pstAgent, AGENT_WAIT_MS, pstLocal), "AdjustMsgTimeout");
}

// The step that runs now; null without one.
CFG_SUB_TRANS_CTX *StepOf(const CFG_APP_TRANS_CTX &stJob, CFG_LOCAL_DATA *pstLocal)
{
    // The return code of the lookup is not looked at: the pointer starts as null and decides
    // alone.
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    CFG_GetSubTransMsgContextByTransId(stJob.uiSubTransId, &pstStep, pstLocal);
    // A step counts only if it names this job as its owner. A number that belongs to another job's
    // step gives null, so that nobody cancels a stranger's work.
    return pstStep && pstStep->uiAppTransId == stJob.uiAppTransId ? pstStep : nullptr;
}

// Who works on the step is told that nobody waits any more, and has the last word: it may be done, and only the answer
// lost. Unless it is, the step ends with this result. False: he has been told before.
bool GiveUp(CFG_SUB_TRANS_CTX &stStep, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // uiGivenUp is both the mark that the step has been told and the result it is to end with, so
    // uiResult must not be 0.
    if (stStep.uiGivenUp)
        return false;
    // The mark is set before the cancel is sent and stays when the sending fails. The caller then
    // gets false and ends the matter at once, without a last word.
    stStep.uiGivenUp = uiResult;
    if (Report(CFG_MakeAndSendInnerCancelMsg(stStep.uiSubTransNo, pstLocal), "MakeAndSend"))
        return false;
    // The step's period itself is shortened to 10 seconds before the restart. If the timer cannot
    // be restarted the answer is false as well, since nothing would end the wait.
    stStep.pstTimer->uiPeriod = LAST_WORD_MS;
    return CFG_ResetSubTransTimer(&stStep, pstLocal) == CFG_OK;
}

// For this type ullUserData holds the address of a record and not a transaction number, so the
// number of the waiting request is read from the record. Without a record no timer is restarted.
uint32_t ContinueDeleteData(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = reinterpret_cast<const CFG_DELETE_CFG_DATA_REC *>(pstCtx->ullUserData);
    return pstRec ? KeepAgentWaiting(pstCtx, pstRec->uiTransNo, "DELCONFIGDATA", pstLocal)
                  : Fail(CFG_ERR_PARA_NULLPTR, "DeleteConfigData");
}

} // namespace

uint32_t StartAppTransaction(const CFG_WAIT_MSG_BUF *pstContext, uint16_t usType, CFG_LOCAL_DATA *pstLocal)
{
    // Both numbers are copied because the request may be gone once the scheduler has run;
    // pstContext is not touched after the job has been created.
    const uint16_t usSessionId = pstContext->usSessionId;
    const uint32_t uiTransNo = pstContext->uiTransNo;
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet =
            CFG_CreateAppTransMsgContext(pstContext->pMsg, usSessionId, uiTransNo, usType, &pstTrans, pstLocal))
        return Fail(uiRet, "CreateAppTrans");
    // The job runs under the request's own number. CFG_ParseAppTransContinue reads it from here to
    // find the waiting request again.
    pstTrans->ullUserData = uiTransNo;
    const uint32_t uiRet = CFG_AppTransSchduler(usSessionId, uiTransNo, CFG_APP_EVT_START, CFG_OK, nullptr, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // The job is looked up again because its start may have destroyed it already. When the virtual
    // system of a station's operation is gone, CFG_QvCfgOperExecFsmHandle answers, destroys the
    // context and returns an error: the lookup then finds nothing, and a second destruction is
    // avoided.
    if (CFG_GetAppTransMsgContext(usSessionId, uiTransNo, &pstTrans, pstLocal) == CFG_OK)
        CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
    return Fail(uiRet, "AppTrans");
}

uint32_t CFG_AppTransSchduler(uint16_t usAppSessionId, uint32_t uiAppTransId, uint16_t usEvent, uint32_t uiRetCode,
                              DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_AppTransSchduler usAppSessionId 0x%x, uiAppTransId 0x%x, usEvent %u, uiRetCode 0x%x.",
              usAppSessionId, uiAppTransId, usEvent, uiRetCode);
    CFG_APP_TRANS_CTX *pstCtx = nullptr;
    // An event for a job that is no longer there is no error: a step may report after its job has
    // ended, and its answer then goes nowhere.
    if (CFG_GetAppTransMsgContext(usAppSessionId, uiAppTransId, &pstCtx, pstLocal) != CFG_OK) {
        CFG_DEBUG("Cannot Get AppTrans By AppSessionId: %d, AppTransId:0x%x", usAppSessionId, uiAppTransId);
        return CFG_OK;
    }
    uint32_t uiRet = CFG_OK;
    switch (usEvent) {
    case CFG_APP_EVT_START:
        CFG_DEBUG("AppTrans Event: Start");
        uiRet = CFG_ParseAppTransStart(pstCtx, pstLocal);
        break;
    case CFG_APP_EVT_SUB_MIDRSP:
        CFG_DEBUG("AppTrans Event: SubTrans MidRsp");
        uiRet = CFG_ParseAppTransContinue(pstCtx, ppstRsp, pstLocal);
        break;
    case CFG_APP_EVT_SUB_FINISH:
        CFG_DEBUG("AppTrans Event: SubTrans Finish, uiRetCode:0x%x", uiRetCode);
        uiRet = CFG_ParseAppTransFinish(pstCtx, uiRetCode, ppstRsp, pstLocal);
        break;
    case CFG_APP_EVT_CANCEL:
        CFG_DEBUG("AppTrans Event: Cancel");
        uiRet = CFG_ParseAppTransCancel(pstCtx, pstLocal);
        break;
    default:
        CFG_DEBUG("AppTrans Event: Invalid %d", usEvent);
        break;
    }
    // The handler may have destroyed the context, so from here on only the result is used.
    return Report(uiRet, "TransSchduler");
}

uint32_t CFG_ParseAppTransStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    switch (pstCtx->usAppTransType) {
    case CFG_APP_TRANS_QVOPTEXEC:
        return Report(CFG_QvCfgOperExecFsmHandle(pstCtx, CFG_QVCM_EVT_START, pstLocal), "CfgAPPOperExec");
    case CFG_APP_TRANS_ROLLBACK:
        return Report(CFG_CliRollbackStart(pstCtx, pstLocal), "CliRollback");
    case CFG_APP_TRANS_CLEARPART:
        return Report(CFG_ClearPartCfgFsmHandle(pstCtx, CFG_OK, CFG_CLEAR_EVT_STARTED, pstLocal), "CliClearPart");
    case CFG_APP_TRANS_DELCONFIGDATA:
        return Report(CFG_DeleteConfigDataStart(pstCtx, pstLocal), "DeleteConfig");
    case CFG_APP_TRANS_CONFIGINIT:
        return Report(CFG_QebConfigInitStart(pstCtx, pstLocal), "QebConfig");
    case CFG_APP_TRANS_CONFIGINITALL:
        return Report(CFG_ConfigInitAllStart(pstCtx, pstLocal), "ConfigInit");
    case CFG_APP_TRANS_VSRELOAD:
        return CFG_VsReloadInnerStart(pstCtx, pstLocal);
    // A type without a start, such as CFG_APP_TRANS_CANCELLED, starts nothing and counts as
    // success; the context stays as it is.
    default:
        return CFG_OK;
    }
}

uint32_t CFG_ParseAppTransContinue(CFG_APP_TRANS_CTX *pstCtx, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_APP_TRANS, pstCtx, CFG_OK, 0); // its end so far
    // Cut to 32 bits this is the request's number. For CFG_APP_TRANS_DELCONFIGDATA it would be a
    // piece of an address, so that case passes the context on instead.
    const auto uiTransNo = static_cast<uint32_t>(pstCtx->ullUserData);
    switch (pstCtx->usAppTransType) {
    case CFG_APP_TRANS_QVOPTEXEC:
        // The station is kept waiting by an intermediate reply, where the other kinds extend the
        // timeout of a queued request.
        CFG_ResetAppTransTimer(pstCtx, pstLocal);
        return Report(CFG_CreateAndSendActionMidRspMsg(pstCtx, pstLocal), "CreateAndSend");
    case CFG_APP_TRANS_ROLLBACK:
    case CFG_APP_TRANS_CONFIGINIT:
    case CFG_APP_TRANS_CONFIGINITALL:
        return KeepAgentWaiting(pstCtx, uiTransNo, "ROLLBACK or CONFIGINIT", pstLocal);
    case CFG_APP_TRANS_CLEARPART:
        return KeepAgentWaiting(pstCtx, uiTransNo, "CLEARPARTCFG", pstLocal);
    case CFG_APP_TRANS_DELCONFIGDATA:
        return ContinueDeleteData(pstCtx, pstLocal);
    case CFG_APP_TRANS_VSRELOAD:
        // This is the one kind whose handler gets the step's answer already while the step goes
        // on.
        CFG_ResetAppTransTimer(pstCtx, pstLocal);
        return Report(CFG_VsReloadInnerContinue(pstCtx, ppstRsp, pstLocal), "VsReload");
    default:
        return CFG_OK;
    }
}

uint32_t CFG_ParseAppTransFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx->pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppTransReq");
    // All owners but two destroy the context themselves: it must not be touched after these calls.
    switch (pstCtx->usAppTransType) {
    // A failed step ends the whole operation. A successful one only moves the step table on, which
    // may start the next step and leave the job alive.
    case CFG_APP_TRANS_QVOPTEXEC:
        if (uiRetCode)
            CFG_QVCM_QvCfgOperateExecOver(pstCtx, uiRetCode, ppstRsp, pstLocal);
        else
            Report(CFG_QvCfgOperExecFsmHandle(pstCtx, CFG_QVCM_EVT_STEP_OVER, pstLocal), "CfgOperTRANSExec");
        break;
    case CFG_APP_TRANS_ROLLBACK:
        Report(CFG_CliRollbackFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "CliRollback");
        // The context is destroyed after the handler, which still reads it, and whatever the
        // handler returned.
        CFG_DestoryAppTransMsgContext(pstCtx, uiRetCode, pstLocal);
        break;
    case CFG_APP_TRANS_CLEARPART:
        // The step's result and answer are dealt with first, then the state machine moves on with
        // the same code. The first call must therefore leave the context alive.
        Report(CFG_ClearPartCfgFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "ClearPartCfg");
        Report(CFG_ClearPartCfgFsmHandle(pstCtx, uiRetCode, CFG_CLEAR_EVT_FINISHED, pstLocal), "ClearPartCfgExec");
        break;
    case CFG_APP_TRANS_DELCONFIGDATA:
        Report(CFG_DeleteConfigDataFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "DeleteConfig");
        break;
    case CFG_APP_TRANS_CONFIGINIT:
        Report(CFG_QebConfigInitFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "QebConfigInit");
        break;
    case CFG_APP_TRANS_CONFIGINITALL:
        Report(CFG_ConfigInitAllFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "ConfigInit");
        break;
    case CFG_APP_TRANS_VSRELOAD:
        Report(CFG_VsReloadInnerFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "reloadvs");
        break;
    default:
        CFG_DEBUG("Unknown usAppTransType: %d", pstCtx->usAppTransType);
        CFG_DestoryAppTransMsgContext(pstCtx, uiRetCode, pstLocal);
        break;
    }
    // What the handlers return goes to Report and no further: the job's outcome was theirs to
    // deliver, and the caller has nothing left to undo.
    return CFG_OK;
}

uint32_t CFG_ParseAppTransCancel(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    // These two run on to their end, and the canceller hears CFG_OK all the same.
    if (pstCtx->usAppTransType == CFG_APP_TRANS_ROLLBACK || pstCtx->usAppTransType == CFG_APP_TRANS_CLEARPART) {
        CFG_DEBUG("Cannot cancel for AppTransType=%u.", pstCtx->usAppTransType);
        return CFG_OK;
    }
    // A station's operation in its last step is not torn down at once: the step is told, or has
    // been told before, and the job stays until the step answers or its last 10 seconds expire. If
    // the cancel cannot be sent, GiveUp returns false and the job is ended below like any other.
    CFG_SUB_TRANS_CTX *pstStep = StepOf(*pstCtx, pstLocal);
    // A station reads what has become of its operation: it may be done.
    if (pstCtx->usAppTransType == CFG_APP_TRANS_QVOPTEXEC && pstStep && IsAtLastStep(*pstCtx, pstLocal) &&
        (pstStep->uiGivenUp || GiveUp(*pstStep, CFG_ERR_OPERATION_CANCELED, pstLocal)))
        return CFG_OK;
    // The step goes first, because finishing may destroy the context from which its number is
    // read. A job without a running step only makes this call fail, which does not matter here.
    CFG_TerminateSubTrans(pstCtx->uiSubTransId, CFG_ERR_OPERATION_CANCELED, pstLocal);
    Report(CFG_ParseAppTransFinish(pstCtx, CFG_ERR_OPERATION_CANCELED, nullptr, pstLocal), "ParseAppTrans");
    return CFG_OK;
}

uint32_t CFG_AppTransTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCtx = TimerOwner<CFG_APP_TRANS_CTX>(pstPara);
    CFG_DEBUG("AppTransSchduler: AppSessionId:%d, AppTransId:0x%x, Event: TIME_OUT", pstCtx->usAppSessionId,
              pstCtx->uiAppTransId);
    CFG_SUB_TRANS_CTX *pstStep = StepOf(*pstCtx, pstLocal);
    // The first expiry tells the step and gives the job another period. At the next one uiGivenUp
    // is set, GiveUp returns false, and the job ends with a timeout. The same holds at once if the
    // step's own timer had told it before.
    if (pstStep && GiveUp(*pstStep, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal))
        return CFG_ResetAppTransTimer(pstCtx, pstLocal);
    return Report(CFG_AppTransSchduler(pstCtx->usAppSessionId, pstCtx->uiAppTransId, CFG_APP_EVT_SUB_FINISH,
                                       CFG_ERR_MSG_PROC_TIME_OUT, nullptr, pstLocal),
                  "AppTransTimeOut");
}

uint32_t CFG_SubTransSchduler(CFG_SUB_TRANS_CTX *pstCtx, uint16_t usEvent, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                              CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx)
        return Fail(CFG_ERR_PARA_NULLPTR, "SubTrans");
    CFG_DEBUG("CFG_SubTransSchduler usEvent %u, uiRetCode 0x%x.", usEvent, uiRetCode);
    if (usEvent == CFG_SUB_EVT_CONTINUE)
        return Report(CFG_ParseSubTransContinue(pstCtx, ppstRsp, pstLocal), "TransContinue");
    if (usEvent == CFG_SUB_EVT_FINISH)
        return Report(CFG_ParseSubTransFinish(pstCtx, uiRetCode, ppstRsp, pstLocal), "TransFinish");
    Fail(CFG_ERR_PARA_INVALID, "TransSchduler");
    // An unknown event is noted but not handed back as a failure; step and job stay as they are.
    return CFG_OK;
}

uint32_t CFG_ParseSubTransContinue(CFG_SUB_TRANS_CTX *pstCtx, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SUB_TRANS, pstCtx, 0, 0);
    // The step's timer is restarted before the job hears of it, since the job's handler works on
    // the job and not on this context.
    CFG_ResetSubTransTimer(pstCtx, pstLocal);
    return Report(CFG_AppTransSchduler(pstCtx->usAppSessionId, pstCtx->uiAppTransId, CFG_APP_EVT_SUB_MIDRSP, CFG_OK,
                                       ppstRsp, pstLocal),
                  "ParseSubTrans");
}

uint32_t CFG_ParseSubTransFinish(CFG_SUB_TRANS_CTX *pstCtx, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_ParseSubTransFinish uiRetCode 0x%x.", uiRetCode);
    // A success in the last word stands, with its answer. A failure of a step that was given up
    // takes the reason for giving up: cancelled by the station and then failing with some other
    // code, it ends as CFG_ERR_OPERATION_CANCELED. A timeout stays a timeout.
    if (uiRetCode && pstCtx->uiGivenUp) {
        if (uiRetCode != CFG_ERR_MSG_PROC_TIME_OUT) // then nobody knows what has become of it
            uiRetCode = pstCtx->uiGivenUp;
        // The answer belongs to the replaced code, so it is dropped from the parameter and from
        // the context alike.
        ppstRsp = pstCtx->ppstRsp = nullptr;
    }
    // The destruction below takes the context away, so the job's two numbers are copied first.
    const uint16_t usAppSessionId = pstCtx->usAppSessionId;
    const uint32_t uiAppTransId = pstCtx->uiAppTransId;
    CFG_DestroySubTransMsgContext(pstCtx, uiRetCode, pstLocal);
    return Report(
        CFG_AppTransSchduler(usAppSessionId, uiAppTransId, CFG_APP_EVT_SUB_FINISH, uiRetCode, ppstRsp, pstLocal),
        "ParseSubTrans");
}

uint32_t CFG_SubTransTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCtx = TimerOwner<CFG_SUB_TRANS_CTX>(pstPara);
    // True means that the step has 10 more seconds and the timer will come back. At the second
    // expiry, or when the cancel could not be sent, the step is finished below.
    if (GiveUp(*pstCtx, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal))
        return CFG_OK;
    pstCtx->ppstRsp = nullptr; // there is no answer
    return Report(CFG_SubTransSchduler(pstCtx, CFG_SUB_EVT_FINISH, CFG_ERR_MSG_PROC_TIME_OUT, nullptr, pstLocal),
                  "SubTransSchduler");
}

uint32_t CFG_TerminateSubTrans(uint32_t uiSubTransNo, uint32_t uiRetCode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SUB_TRANS_CTX *pstCtx = nullptr;
    if (uint32_t uiRet = CFG_GetSubTransMsgContextByTransId(uiSubTransNo, &pstCtx, pstLocal))
        return Fail(uiRet, "GetSubTrans");
    // The cancel goes out while the context still exists, and its failure does not keep the
    // context alive. The job is not told of the end: that is left to the caller, as in
    // CFG_ParseAppTransCancel.
    Report(CFG_MakeAndSendInnerCancelMsg(uiSubTransNo, pstLocal), "MakeAndSend");
    return CFG_DestroySubTransMsgContext(pstCtx, uiRetCode, pstLocal);
}

uint32_t CFG_QvCfgOperExecFsmHandle(CFG_APP_TRANS_CTX *pstCtx, uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_ParseAppTransFinish usAppSessionId 0x%x, uiAppTransId 0x%x, usQvCfgOperExecEvent %u.",
              pstCtx->usAppSessionId, pstCtx->uiAppTransId, usEvent);
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(pstCtx->uiLrId, pstCtx->uiVrId, pstLocal);
    // The start ties the virtual system's control block to this job. Later events must find the
    // same number there.
    if (pstQvcm && usEvent == CFG_QVCM_EVT_START) {
        pstQvcm->usAppSessionId = pstCtx->usAppSessionId;
        pstQvcm->uiAppTransId = pstCtx->uiAppTransId;
    }
    if (!pstQvcm || pstQvcm->uiAppTransId != pstCtx->uiAppTransId) { // the virtual system has been deleted
        Report(CFG_CreateAndSendActionFinalRspMsg(pstCtx, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal), "CreateAndSend");
        CFG_DestoryAppTransMsgContext(pstCtx, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal);
        return CFG_ERR_TRANSACTION_NOT_EXIST;
    }
    // The kind of operation chooses the table of steps. Without a table the operation ends below
    // as CFG_ERR_PARA_INVALID, so the station still gets a final reply.
    const CFG_FSM_ROW *pstSteps = CFG_GetQvCfgOptSubFsm(pstQvcm->stEntry.Type, pstLocal);
    uint32_t uiRet = pstSteps ? CFG_FSM_Process(pstSteps, pstQvcm, pstQvcm->usOptSubStatus, usEvent, pstCtx, pstLocal)
                              : CFG_ERR_PARA_INVALID;
    if (uiRet)
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
    // The step table changes usOptSubStatus as it runs. Success short of CFG_QVCM_STEP_FINISHED
    // means that a step is under way, and its end comes back as CFG_QVCM_EVT_STEP_OVER.
    if (uiRet == CFG_OK && pstQvcm->usOptSubStatus != CFG_QVCM_STEP_FINISHED) {
        Report(CFG_CreateAndSendActionMidRspMsg(pstCtx, pstLocal), "CreateAndSend");
        return CFG_OK;
    }
    // Reached after the last step and after a failure. The control block is closed first, then the
    // station gets its reply, and the context goes last because the reply is made from it. CFG_OK
    // is returned even for a failure, as the station has been told.
    CFG_QVCM_QvOptExecEnd(pstQvcm, uiRet, nullptr, pstLocal);
    Report(CFG_CreateAndSendActionFinalRspMsg(pstCtx, uiRet, pstLocal), "CreateAnd");
    CFG_DestoryAppTransMsgContext(pstCtx, uiRet, pstLocal);
    return CFG_OK;
}
