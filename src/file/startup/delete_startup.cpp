/*
 * Answers a request to delete the startup files in two halves. The action forbids automatic
 * saving, queues the request with a repeating timer that sends interim answers, and starts an
 * inner request that does the clearing. When that ends, CFG_DeleteStartupSubTransFree answers the
 * queued request if it is still there, raises the alarm on success and hands the result on to the
 * auto-save prohibition. The queue entry's context ties the halves together, and it may be gone
 * before the second one runs.
 */
#include "file/startup/delete_startup.h"

#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/save/save_prohibition.h"
#include "file/startup/startup_action.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "platform/log/alarm.h"
#include "platform/system/startup.h"

namespace
{

// One hour in milliseconds, the time the request may wait in the queue.
constexpr uint32_t WAIT_MS = 3600000;

// A running deletion of the startup files. The queued request may go before it ends.
struct ClearJob {
    // Kept as copies because the end of the job needs them even when pstContext is no longer
    // valid.
    uint32_t uiLrID, uiVrID;
    CFG_WAIT_MSG_BUF *pstContext;
};

// The timer comes first because it hangs itself on the context. If the inner request then fails,
// QueueDeletion removes the context, and the timer has its destroy function there.
uint32_t StartDeletion(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CreateDelStartupMidTmr(pstContext, pstLocal))
        return Fail(uiRet, "CreateDelStartup");
    return Report(CFG_DeleteStartupSubTransStart(pstContext, uiVrID, pstLocal), "DeleteStartup");
}

// Queues the request, which is answered when the files are gone.
uint32_t QueueDeletion(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    const uint32_t uiRet = StartDeletion(pstContext, uiVrID, pstLocal);
    // The caller reports this error itself, so the entry must not stay behind and wait for an
    // inner request that never started.
    if (uiRet)
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

} // namespace

// ---- The action ----------------------------------------------------------------------------------

uint32_t CFG_OnActionDeleteStartupFilesProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal,
                                            DMS_MSG **ppstRsp)
{
    CFG_DEBUG("CFG receive Delete startup msg!!!");
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteStartup");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    // Both control blocks are looked up before anything is changed, so an unknown system leaves no
    // prohibition and no queue entry.
    if (!CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal) || !CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    // Forbidden before the request is queued, so that no automatic save writes a startup file
    // while the files are being cleared. After a successful start the prohibition outlasts this
    // function, and CFG_DeleteStartupSubTransFree deals with it at the end.
    if (uint32_t uiRet = CFG_AutoSaveForbidPrepare(uiLrID, uiVrID, CFG_QVCM_DELETE_STARTUP, pstLocal))
        return uiRet;
    if (uint32_t uiRet = QueueDeletion(pstReq, uiLrID, uiVrID, pstLocal)) {
        // No inner request is under way now, so its end function won't come to do this.
        CFG_AutoSaveForbidCancle(uiLrID, uiVrID, CFG_QVCM_DELETE_STARTUP, pstLocal);
        return uiRet;
    }
    // There is no answer yet. Clearing the pointer keeps the caller from using the freed message;
    // CFG_DeleteStartupSubTransEnd builds the real answer later.
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;
    return CFG_OK;
}

uint32_t CFG_CreateDelStartupMidTmr(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The block belongs to this function until release() below, so a timer that doesn't start is
    // freed on return.
    Block<CFG_DEL_STARTUP_TIMER> timer(NewBlock<CFG_DEL_STARTUP_TIMER>(pstLocal));
    if (!timer)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    timer->pstContext = pstContext;
    // The timer repeats every 5000 ms: a deletion that takes 12 seconds gives two interim answers.
    // The record itself is the owner, which is how the timeout function finds its way back to the
    // context.
    if (uint32_t uiRet = StartTimer(timer->stTimer, CFG_TIMER_DELSTARTUP_MIDRSP, TimerOwnerOf(timer.get()),
                                    CFG_DEL_STARTUP_MID_RSP_MS, CFG_TIMER_LOOP, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    // From here the context owns the record, and pfnDestroy is what stops the timer and frees it.
    pstContext->pUserData = timer.release();
    pstContext->pfnDestroy = CFG_StopDelStartMidRspTmr;
    return CFG_OK;
}

void CFG_StopDelStartMidRspTmr(void *pvTimer, CFG_LOCAL_DATA *pstLocal)
{
    // Takes the record back from the context. It is freed on return, after StopTimer, because the
    // timer's data lies inside it.
    const Block<CFG_DEL_STARTUP_TIMER> timer(static_cast<CFG_DEL_STARTUP_TIMER *>(pvTimer));
    if (!timer)
        return;
    CFG_DEBUG("CFG_StopDelStartMidRspTmr will stop a timer");
    StopTimer(timer->stTimer, pstLocal);
    CFG_DEBUG("Stop save mid rsp timer.");
}

uint32_t CFG_DelStartupTimeoutMidRsp(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_WAIT_MSG_BUF *pstContext =
        pstPara && pstPara->ullOwner ? TimerOwner<CFG_DEL_STARTUP_TIMER>(pstPara)->pstContext : nullptr;
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelStartupMidRsp");
    // Works on a copy that ends with this function. The queued original is still needed for the
    // next interim answer and for the final one.
    const Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    if (!request)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateOneMsgEx");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(request.get(), &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionMidRspMsg(request.get(), pstAtom, CFG_OK, pstLocal, &pstRsp)) {
        // A failed call may have left a message behind, so it is released here.
        DMS_MsgFree(pstRsp);
        return Fail(uiRet, "CreateOneMsgEx");
    }
    const uint32_t uiRet =
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(request.get()), pstRsp, pstLocal), "SendAppcfgi");
    CFG_DEBUG("\r\n CFG_DelStartupTimeoutMidRsp retCode %#x ", uiRet);
    // A failed sending is only reported. The timer goes on, and the next period tries again.
    return CFG_OK;
}

// ---- The inner request ---------------------------------------------------------------------------

uint32_t CFG_DeleteStartupSubTransStart(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const InnerRequest stRequest{CFG_SUB_TRANS_DELETE_STARTUP,
                                 CFG_SUB_SET_STARTUP_MS,
                                 CFG_CLASS_CLEAR_STARTUP,
                                 4,
                                 "DELETESTARTUP",
                                 "CLEARSTARTUP",
                                 nullptr,
                                 CMF_GetSessionID(pstContext->pMsg)};
    // Allocated before the inner request starts, so that nothing can fail between its start and
    // the handing over of the job.
    Block<ClearJob> job(NewBlock<ClearJob>(pstLocal));
    if (!job)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    *job = {pstContext->uiLrId, uiVrID, pstContext};
    CFG_CLEAR_STARTUP_REC stRec{};
    stRec.uiClear = 1;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    // On failure the job is still owned here and is freed on return; no end function has been set.
    if (uint32_t uiRet = StartInner(stRequest, nullptr, &stRec, sizeof(stRec), uiVrID, &pstSub, pstLocal))
        return uiRet;
    // The inner request now carries the job, and CFG_DeleteStartupSubTransFree takes it over at
    // the end.
    pstSub->pvPrivate = job.release();
    pstSub->pfnEnd = CFG_DeleteStartupSubTransFree;
    CFG_DEBUG("SubTrans Create: deletestartup file, vsid  %d", uiVrID);
    return CFG_OK;
}

// Runs at the end of the inner request, whether it succeeded or not. It takes over the job and
// frees it on return.
void CFG_DeleteStartupSubTransFree(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Block<ClearJob> job(static_cast<ClearJob *>(pvPrivate));
    if (!job)
        return;
    const auto [uiLrID, uiVrID, pstContext] = *job;
    if (uiRet)
        Fail(uiRet, "DeleteStartup");
    CFG_DEBUG("SubTrans Finish: deletestartup file finish, vsid  %d", uiVrID);
    // The requester's entry may have left the queue in the meantime, so pstContext must not be
    // followed before this test.
    if (IsStillQueued(pstContext, pstLocal))
        CFG_DeleteStartupSubTransEnd(uiLrID, uiVrID, pstContext, ppstRsp, uiRet, pstLocal);
    // Depends on the deletion alone: the files are gone even if nobody waits for the answer any
    // more.
    if (uiRet == CFG_OK)
        RaiseDeletedAlarm(uiVrID, pstLocal);
    // Called after failures too, with the result, so the prohibition set by the action is followed
    // up in both cases.
    CFG_AutoSaveForbidTimerStartForDeleteStartup(uiLrID, uiVrID, uiRet, pstLocal);
}

uint32_t CFG_DeleteStartupSubTransEnd(uint32_t uiLrID, uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp,
                                      uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("SubTrans Finish: deletestartup file end, vsid  %d", uiVrID);
    // If the inner request brought an answer, its details go into the reply; otherwise the reply
    // has just the result code.
    DMS_MSG *pstRsp = ppstRsp && *ppstRsp
                          ? CFG_CreateAppcfgiActionRspMsgWithInfoCode(pstContext->pMsg, ppstRsp, uiRet, pstLocal)
                          : CFG_CreateAppcfgiActionRspMsg(pstContext->pMsg, uiRet, pstLocal);
    uint32_t uiSent = CFG_OK;
    if (!pstRsp)
        uiSent = Fail(CFG_ERR_CREATE_RSP_FAILED, "ActionRspMsg");
    else if ((uiSent = CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal)))
        Fail(uiSent, "SendAppcfgi");
    // Comes last because the reply is built from the message in this context. The entry goes even
    // if no reply could be made or sent, as nothing else would answer it later.
    CFG_DeleteMsgFromAppQueue(uiLrID, uiVrID, pstLocal, pstContext);
    return uiSent;
}

// ---- The alarm -----------------------------------------------------------------------------------

void RaiseDeletedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // One time serves both the alarm and its entry in the active list, so the two agree.
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    Report(SSP_EventLog(pstLocal->ThisCid, CFG_LOG_CONFIG_DELETED, "%_VSID", uiVrID), "SSP_EventLog");
    Report(SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, 1, &stNow, CFG_ALARM_DBMS_DELETE, 0, 0, "%_VSID", uiVrID),
           "SSP_Alarm");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, uiVrID, 0, 0, 0, CFG_ALARM_DBMS_DELETE, 1);
    // EndDeletedAlarm looks for this entry. Without it the alarm would never be cleared.
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

void EndDeletedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // With no entry there is nothing to clear, so it can be called whenever a startup file
    // appears.
    if (!CFG_ActiveAlarmGet(uiVrID, CFG_ALARM_DBMS_DELETE, 0, 0, 0, pstLocal))
        return;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    // The alarm number and the system's parameter are the same as when it was raised, so that the
    // two can be matched.
    SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, 1, &stNow, CFG_ALARM_DBMS_DELETE, 0, 0, "%_VSID", uiVrID);
    CFG_ActiveAlarmDelete(uiVrID, CFG_ALARM_DBMS_DELETE, 0, pstLocal);
}
