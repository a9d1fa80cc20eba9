/*
 * Routes application messages by class: an update or action is walked atom by atom, a query goes
 * as a whole, and the handler is looked up in a static table first and in a hook second. Handlers
 * work on one answer in *ppstRsp, and an action handler that empties it takes over the answering
 * of the whole message. Work that outlasts the call is kept in pstLocal, as a context in a wait
 * queue or in the list of application transactions. Later answers, cancels and timeouts find it
 * there by session and transaction number. A cancel that finds nothing leaves a mark in that list,
 * which RunAction consults before each atom it runs.
 */
#include "query/dispatch.h"

#include <algorithm>

#include "backup/tell_standby.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/user_label.h"
#include "debug/alarm/alarm_action.h"
#include "debug/query/relayed_answer.h"
#include "file/save/save_completion.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/verification/verification.h"
#include "platform/depository/session.h"
#include "platform/log/debug_query.h"
#include "platform/message/query.h"
#include "query/action.h"
#include "query/answer.h"
#include "query/application/application_file_query.h"
#include "query/application/special_name.h"
#include "query/condition.h"
#include "query/display/state_query.h"
#include "query/own_class.h"
#include "restore/dcn.h"
#include "restore/delete_data.h"
#include "restore/replay/device_restore.h"
#include "session/app_trans.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "vs/right.h"
#include "vs/shared_setting.h"

namespace
{

// One hour in milliseconds. CFG_ActionMidRspProc grants it anew with each interim answer, so it
// limits the silence between two steps of an abort and not the whole abort.
constexpr uint32_t ABORT_STEP_MS = 3600000;
// Start value only: CFG_UpdateMsgProc reads the atom's own number over it, and leaves if that read
// fails.
constexpr uint16_t NO_SEQ = 255;

// The answer to an application, addressed back to it.
uint32_t NewAnswer(DMS_MSG *pstReq, DMS_MSG **ppstRsp)
{
    *ppstRsp = nullptr;
    uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), CFG_MSGTRANS_TYPE_TER_RSP, ppstRsp);
    // Creation may report success and still give no message; that too must become a failure,
    // because the lines below write into the answer.
    if (uiRet || !*ppstRsp)
        return Fail(uiRet ? uiRet : CFG_ERR_CREATE_RSP_FAILED, "CreateOneMsg");
    CFG_CommMsgRecvIIDSet(*ppstRsp, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    // The ends are swapped: the request's sender becomes the receiver. SendAnswer and the
    // dispatcher of messages depend on the address in the answer itself.
    CFG_CommMsgRecvIdSet(*ppstRsp, CFG_CommMsgSendIdGet(pstReq));
    CFG_CommMsgSendIdSet(*ppstRsp, CFG_CommMsgRecvIdGet(pstReq));
    return CFG_OK;
}

// Who asked for an update must not take a refused atom for a done one: its area carries the code.
void TellFailure(DMS_MSG *pstRsp, const CMF_ATOM *pstAtom, uint16_t usSeq, uint32_t uiOldLen, uint32_t uiResult)
{
    constexpr size_t RESULT = offsetof(CFG_APPCFGI_RESULT, uiRetCode);
    // uiOldLen is the answer's length just before the atom's handler ran. Growth by at least one
    // result area means that the handler has added its own, so the code is written into that one
    // and the atom does not get two. With an old length of 100, the code lands at byte 100 +
    // RESULT of the answer.
    if (CFG_CommMsgLenGet(pstRsp) >= uiOldLen + sizeof(CFG_APPCFGI_RESULT)) {
        memcpy(reinterpret_cast<uint8_t *>(pstRsp) + uiOldLen + RESULT, &uiResult, sizeof(uiResult));
        return;
    }
    // The handler failed before it added an area, so one is added here. The operation code stays 0
    // if the atom does not give it.
    uint16_t usOpCode = 0;
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usSeq);
}

// Stops an action that runs, or marks one that has not come yet. A cancel puts nothing in an
// answer itself; a running transaction gets the cancel event through the scheduler.
uint32_t CancelAction(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MsVerify(pstLocal, MS_VERIFY_EVT_INTERUPT, pstMsg);
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_GetAppTransMsgByOrgTransId(usSessionId, MsgTransNo(pstMsg), &pstTrans, pstLocal)) {
        CFG_DEBUG("CFG Drop A Cancel Msg, SessionId: %d, TransId:0x%x.", usSessionId, MsgTransNo(pstMsg));
        // Nothing to cancel: the cancel may have overtaken its action. The mark is stored under
        // the same session and transaction number, where IsCancelled finds it, unless a context
        // with these numbers exists already. The failed lookup is still the result.
        if (!CFG_GetAppMsgContext(usSessionId, MsgTransNo(pstMsg), pstLocal))
            CFG_CreateAppTransMsgContext(pstMsg, usSessionId, MsgTransNo(pstMsg), CFG_APP_TRANS_CANCELLED, &pstTrans,
                                         pstLocal);
        return uiRet;
    }
    return CFG_AppTransSchduler(pstTrans->usAppSessionId, pstTrans->uiAppTransId, CFG_APP_EVT_CANCEL, CFG_OK, nullptr,
                                pstLocal);
}

// Whoever asked for it has given up: nobody wants it any more when it comes.
bool IsCancelled(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    // Finding a transaction is not enough, since one that runs normally has the same key; only the
    // type tells a mark from it.
    return CFG_GetAppTransMsgByOrgTransId(CMF_GetSessionID(pstReq), MsgTransNo(pstReq), &pstTrans, pstLocal) ==
               CFG_OK &&
           pstTrans->usAppTransType == CFG_APP_TRANS_CANCELLED;
}

// The rest of a message that will be answered by others.
uint32_t RunUnanswered(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    // uiNum counts the atoms still to run, and pstAtom is the last one already done, so reading
    // goes on behind it. With five atoms, if the second action empties the answer, RunAction comes
    // here with i = 2 and three are left.
    for (; uiNum; --uiNum) {
        DMS_MSG *pstRsp = nullptr;
        uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom);
        if (!uiRet)
            uiRet = NewAnswer(pstReq, &pstRsp);
        if (!uiRet)
            uiRet = CFG_DispatchActionAtom(pstReq, pstAtom, pstLocal, &pstRsp);
        // Handlers expect an answer to write into, so each atom gets one of its own, which is
        // dropped whatever the handler put there. Sending it would give the asker a second answer.
        DMS_MsgFree(pstRsp);
        if (uiRet)
            return Fail(uiRet, "DispatchAction");
    }
    return CFG_OK;
}

// Runs the atoms in order and stops at the first that fails; those before it are not undone here.
// An action's failure goes into the answer, while the return value says whether that answer could
// be made.
uint32_t RunAction(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usAtomNum = CMF_GetBlockNum(pstReq);
    if (uint32_t uiRet = NewAnswer(pstReq, ppstRsp))
        return uiRet;
    CMF_ATOM *pstAtom = nullptr;
    for (uint16_t i = 0; i < usAtomNum; ++i) {
        if (!*ppstRsp) // an action before this one answers for the whole message when it is done
            return RunUnanswered(pstReq, pstAtom, usAtomNum - i, pstLocal);
        if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom)) {
            // The answer must go and the pointer be cleared, because whatever stands in *ppstRsp
            // is sent even after a failure.
            DMS_MsgFree(*ppstRsp);
            *ppstRsp = nullptr;
            return Fail(uiRet, "CMF_GetNextAtom");
        }
        // Asked before each atom. A cancelled action is not dispatched, but its sender still gets
        // an answer with the code for it.
        if (uint32_t uiRet = IsCancelled(pstReq, pstLocal)
                                 ? CFG_ERR_OPERATION_CANCELED
                                 : CFG_DispatchActionAtom(pstReq, pstAtom, pstLocal, ppstRsp)) {
            Fail(uiRet, "DispatchAction");
            return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
        }
    }
    return CFG_OK;
}

// A copy of the reader's answer for the one who asked.
uint32_t Relay(const DMS_MSG *pstMsg, const DMS_MSG *pstReq, DMS_MSG **ppstRsp)
{
    // The received message stays the caller's; only the copy is readdressed.
    DMS_MSG *pstCopy = CFG_CopyRelMsg(pstMsg);
    if (!pstCopy)
        return Fail(CFG_ERR_MALLOC_FAILED, "CopyRelMsg");
    CFG_CommMsgSendIdSet(pstCopy, CFG_CommMsgRecvIdGet(pstReq));
    CFG_CommMsgRecvIdSet(pstCopy, CFG_CommMsgSendIdGet(pstReq));
    // The asker knows its query by its own transaction number, so the copy takes it from the
    // waiting request, in the byte order in which it is stored.
    pstCopy->uiTransNoBe = pstReq->uiTransNoBe;
    CMF_SetSessionID(pstCopy, CMF_GetSessionID(pstReq)); // the query may have named another one
    *ppstRsp = pstCopy;
    return CFG_OK;
}

uint32_t SendAnswer(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    // The receiver is read from the answer, which must be addressed before it comes here.
    return CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal);
}

// A save ends by its own rules; everybody else hears that it took too long.
void EndByTimeout(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiClassId,
                  CFG_LOCAL_DATA *pstLocal)
{
    // Taken before anything else runs: the save's handling may remove the context. After that
    // pstContext is no more than a value to look for in the queue and must not be read.
    const uint16_t usQueueId = pstContext->stWaitPara.usQueueID;
    if (uiClassId == CFG_ACTION_SAVE) {
        // Filled by the save but not used; whether the context still stands in the queue decides
        // below.
        uint32_t uiHandled = 0;
        CFG_SaveMsgTimeoutProc(pstContext, &uiHandled, pstLocal);
    } else {
        DMS_MSG *pstRsp = nullptr;
        if (!CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal, &pstRsp) && pstRsp)
            CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal);
    }
    // Not by its numbers: another application's request may have the same.
    if (CFG_IsMsgContextInQueue(&pstLocal->pstWaitQueue[usQueueId], pstContext, pstLocal))
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
}

} // namespace

// --- Updates --------------------------------------------------------------------------------------

uint32_t CFG_VerifyAppcfgiMsg(void)
{
    // No condition is tested, so the check in CFG_UpdateMsgProc passes each time.
    CFG_DEBUG("CMF ORG returnOK()");
    return CFG_OK;
}

// Builds one answer for all atoms and stops at the first failure, without undoing the atoms before
// it. If the second of three fails, the answer holds what the first handler added and an area with
// the second's code, and nothing for the third. The answer stays in *ppstRsp on failure, so that
// the sender learns which atom was refused.
uint32_t CFG_UpdateMsgProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateMsg");
    if (uint32_t uiRet = CFG_VerifyAppcfgiMsg())
        return uiRet;
    if (uint32_t uiRet = NewAnswer(pstReq, ppstRsp))
        return uiRet;
    CMF_ATOM *pstAtom = nullptr;
    for (uint16_t i = 0, usNum = CMF_GetBlockNum(pstReq); i < usNum; ++i) {
        uint16_t usSeq = NO_SEQ;
        if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
            return Fail(uiRet, "GetNextAtom");
        if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq))
            return Fail(uiRet, "GetAtomSeq");
        // Must be measured before the handler runs: TellFailure compares against it to see whether
        // this atom already has its area.
        const uint32_t uiOldLen = CFG_CommMsgLenGet(*ppstRsp);
        if (uint32_t uiRet = CFG_DispatchAtom(pstReq, pstAtom, pstLocal, *ppstRsp, usSeq)) {
            TellFailure(*ppstRsp, pstAtom, usSeq, uiOldLen, uiRet);
            return Fail(uiRet, "DispatchAtom");
        }
    }
    return CFG_OK;
}

// The table ends with a row without a handler, and a table without that row would be read past its
// end. The first row with the class wins; a null table gives no handler.
CFG_ATOM_HANDLER CFG_GetDamDataHandlerByCid(uint32_t uiClassId, const CFG_ATOM_HANDLER_ROW *pstTbl)
{
    for (; pstTbl && pstTbl->pfn; ++pstTbl)
        if (pstTbl->uiKey == uiClassId)
            return pstTbl->pfn;
    return nullptr;
}

uint32_t CFG_DispatchAtom(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                          uint16_t usAtomSeq)
{
    uint32_t uiClassId = 0;
    if (uint32_t uiRet = CMF_GetClassId(pstAtom, &uiClassId, pstLocal))
        return Fail(uiRet, "GetClassId");
    CFG_ATOM_HANDLER pfn = CFG_GetDamDataHandlerByCid(uiClassId, g_astCfgDamDataProcTbl);
    // Classes outside the table go to the hook at once, so the test for sharing virtual systems
    // below does not cover them.
    if (!pfn) {
        CFG_DEBUG("[CFG_DispatchAtom]DAM uiClassId = 0x%x.\r\n", uiClassId);
        return CFG_DispatchAtom_HOOK(pstReq, pstAtom, pstLocal, pstRsp, usAtomSeq);
    }
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    // A record that cannot be read skips this test and the handler gets the atom. A null record
    // counts as an empty one, whatever length was reported.
    if (CMF_GetRecData(pstAtom, &pvRec, &uiLen) == CFG_OK &&
        IsForSharingVs(uiClassId, {static_cast<const uint8_t *>(pvRec), pvRec ? uiLen : 0}, pstLocal)) {
        uint16_t usOpCode = 0;
        CMF_GetAtomOpCode(pstAtom, &usOpCode);
        // The code for the sharing system goes into the area, while the result is only that of
        // adding it. CFG_UpdateMsgProc therefore goes on with the next atom whatever that code is.
        return CMF_AddOpInfoArea(pstRsp, usOpCode, ResultForSharingVs(CMF_GetSessionID(pstReq), usOpCode), usAtomSeq);
    }
    return Report(pfn(pstReq, pstAtom, pstLocal, pstRsp, usAtomSeq), "pfnDamDataProcFunc");
}

// --- Actions --------------------------------------------------------------------------------------

void ForgetCancelsOf(uint32_t uiSender, CFG_LOCAL_DATA *pstLocal)
{
    // Only marks left by cancels are removed; the sender's running transactions stay. The element
    // in hand is destroyed inside the loop, so ListOf must be able to go on after that.
    for (CFG_APP_TRANS_CTX &stTrans : ListOf<CFG_APP_TRANS_CTX>(pstLocal->stAppTransList))
        if (stTrans.usAppTransType == CFG_APP_TRANS_CANCELLED && CFG_CommMsgSendIdGet(stTrans.pstReq) == uiSender)
            CFG_DestoryAppTransMsgContext(&stTrans, CFG_OK, pstLocal);
}

uint32_t CFG_ActionMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionMsg");
    // Only a new action gets an answer in *ppstRsp: a cancel does not receive the pointer, and the
    // two procedures for answers ignore it. A type not named here is taken for a new action.
    switch (CMF_GetTransType(pstMsg)) {
    case CFG_MSGTRANS_TYPE_CANCEL:
        return CancelAction(pstMsg, pstLocal);
    case CFG_MSGTRANS_TYPE_TER_RSP:
        return CFG_ActionRspProc(pstMsg, pstLocal, ppstRsp);
    case CFG_MSGTRANS_TYPE_MID_RSP:
        return CFG_ActionMidRspProc(pstMsg, pstLocal, ppstRsp);
    default:
        return RunAction(pstMsg, pstLocal, ppstRsp);
    }
}

uint32_t CFG_DispatchActionAtom(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiClassId = 0;
    if (uint32_t uiRet = CMF_GetClassId(pstAtom, &uiClassId, pstLocal)) {
        CFG_DEBUG("[CFG_DispatchActionAtom]GetClassId ret = 0x%x.\r\n", uiRet);
        return uiRet;
    }
    // Most actions work on the virtual system that the message names, which need not be that of its session.
    if (!MayOrder(CMF_GetSessionID(pstReq), uiClassId, CMF_GetVRID(pstReq), pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "ActionVs");
    // The component's own table comes before the hook, so the hook cannot replace an action that
    // the table already has.
    CFG_ACTION_HANDLER pfn = CFG_GetMsgHandlerByClassId(uiClassId, g_astAppCfgiActionTbl, pstLocal);
    if (!pfn)
        pfn = CFG_GetMsgActionHandlerByClassId_HOOK(uiClassId, pstLocal);
    if (!pfn)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionHandler");
    // The handler gets the pointer to the answer and not just the answer, since it may replace it
    // or empty it to answer later.
    return Report(pfn(pstReq, pstAtom, pstLocal, ppstRsp), "pfnIntfProcFunc");
}

// The final answer to an action ends the user session it ran under. The result that the answer
// carries is not looked at.
uint32_t CFG_ActionRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // Only answers sent under ThisPid count, and not if that is the same as ThisCid. Others need
    // nothing here and are no error.
    if (uiSender != pstLocal->ThisPid || uiSender == pstLocal->ThisCid)
        return CFG_OK;
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    // Sessions below the first user session are not the users' and must not be deleted by an
    // answer that names them.
    if (usSessionId < CFG_FIRST_USER_SESSION)
        return CFG_ERR_BASE;
    uint32_t uiRet = CFG_DeleteUserSession(usSessionId, pstLocal);
    if (uiRet)
        Fail(uiRet, "DeleteUser");
    CFG_DEBUG("Switchover rollback end(sessionID = %u).\r\n", usSessionId);
    return uiRet;
}

// An interim answer shows that an abort of a trial is still going on, so the request waiting for
// it gets more time. Without this it would be timed out during a long abort.
uint32_t CFG_ActionMidRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTrial)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurTestrun");
    // The trial is found by virtual system, so it may belong to another session or be in another
    // state; then the answer has no bearing on the wait.
    if (pstTrial->usCancelSessionId != usSessionId || pstTrial->enTestrunState != CFG_TESTRUN_ABORTING)
        return CFG_OK;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_GetMsgContext(usQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext);
    // A bad queue number is a real failure. Any other miss below means that the request is no
    // longer waiting, which is normal for a late answer.
    if (uiRet == CFG_ERR_INVALID_QUEUE_ID)
        return Fail(uiRet, "usQueueID");
    if (uiRet || !pstContext || (!IsOwnId(pstContext->uiSendId, pstLocal)))
        return CFG_OK;
    CFG_DEBUG("CFG_ActionMidRspProc will restart a timer");
    return CFG_AdjustMsgTimeout(pstContext, ABORT_STEP_MS, pstLocal);
}

uint32_t CFG_CreateAndSendActionMidRspMsg(const CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // A missing context, a missing request and a failed copy all end in the same refusal. The
    // holder frees the copy on each way out.
    Msg req(pstContext && pstContext->pstReq ? CFG_CopyRelMsg(pstContext->pstReq) : nullptr);
    if (!req)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionMidRsp");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(req.get(), &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_CreateActionMidRspMsg(req.get(), pstAtom, CFG_OK, pstLocal, &pstRsp);
    if (!pstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    uiRet = CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(req.get()), pstRsp, pstLocal);
    // A progress report that cannot be sent is only logged, so that the action itself goes on. The
    // final answer below returns the result of sending instead.
    if (uiRet)
        Fail(uiRet, "SendAppcfg");
    CFG_DEBUG("\r\n CFG_CreateAndSendActionMidRspMsg retCode %#x ", uiRet);
    return CFG_OK;
}

uint32_t CFG_CreateAndSendActionFinalRspMsg(const CFG_APP_TRANS_CTX *pstContext, uint32_t uiRetCode,
                                            CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_CreateAndSendActionFinalRspMsg, uiRetCode: 0x%x", uiRetCode);
    Msg req(pstContext && pstContext->pstReq ? CFG_CopyRelMsg(pstContext->pstReq) : nullptr);
    if (!req)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionFinalRsp");
    // Starting from null gives the first atom, and the answer is built for that one alone, however
    // many the request has.
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(req.get(), &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionRspMsg(req.get(), pstAtom, uiRetCode, pstLocal, &pstRsp))
        return Fail(uiRet, "CreateAction");
    return CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(req.get()), pstRsp, pstLocal);
}

// --- Queries --------------------------------------------------------------------------------------

uint32_t CFG_MsgQueryCfgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryMsg");
    const uint8_t ucPhase = CMF_GetTransType(pstMsg);
    const bool bAnswer = ucPhase == CFG_MSGTRANS_TYPE_MID_RSP || ucPhase == CFG_MSGTRANS_TYPE_TER_RSP;
    const uint32_t uiClassId = QueriedClass(pstMsg);
    // Rights are asked for queries and cancels; an answer is no request of its session. A refused
    // query gets the default answer, a refused cancel none.
    if (!bAnswer && !MayQuery(CMF_GetSessionID(pstMsg), uiClassId, CMF_GetVRID(pstMsg), pstLocal)) {
        Fail(CFG_INFO_NOT_ALLOWED, "QueryRight");
        return ucPhase == CFG_MSGTRANS_TYPE_CANCEL ? CFG_OK : CFG_QueryDefaultProc(pstMsg, pstLocal, ppstRsp);
    }
    // Comes before the split into answers and queries, so debug messages of either kind are taken
    // here and do not reach the handlers below.
    if (GENDBG_IsGendbgQueryMsg(pstMsg)) {
        uint32_t uiRet = GENDBG_ProcessQueryMsg(CFG_CommMsgSendIdGet(pstMsg), pstMsg, pstLocal->stDebug.hGendbg);
        if (!uiRet)
            return CFG_OK;
        CFG_DEBUG("ERROR: Process DBG query msg failed! retcode = %d", uiRet);
        return UINT32_MAX;
    }
    // The first procedure fails for an answer that is not its own, and the debug one then tries
    // it. Its other failures lead there too, and the second result is the one returned.
    if (bAnswer)
        return CFG_MsgAppcfgiQueryRspProc(pstMsg, pstLocal, ppstRsp)
                   ? CFG_DBG_MsgQueryAppdbRspProc(pstMsg, pstLocal, ppstRsp)
                   : CFG_OK;
    CFG_MSG_HANDLER pfn = CFG_GetMsgQueryHandlerByClassId(uiClassId, g_astAppCfgiQueryTbl, pstLocal);
    if (!pfn)
        pfn = CFG_GetMsgQueryHandlerByClassId_HOOK(uiClassId, pstLocal);
    if (!pfn) {
        Fail(CFG_ERR_PARA_NULLPTR, "QueryHandler");
        pfn = CFG_QueryDefaultProc; // nobody waits for an answer that never comes
    }
    const uint32_t uiRet = pfn(pstMsg, pstLocal, ppstRsp);
    // A failed query still has to be answered, except a cancel. Success with an empty answer means
    // that it comes later, so nothing is added then. *ppstRsp is not cleared here, so the caller
    // must pass it empty for this test to work.
    if (uiRet && !*ppstRsp && ucPhase != CFG_MSGTRANS_TYPE_CANCEL)
        CFG_QueryDefaultProc(pstMsg, pstLocal, ppstRsp);
    return uiRet ? Fail(uiRet, "QueryFail") : CFG_OK;
}

uint32_t CFG_MsgAppcfgiQueryRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The length of the option tells these answers from others. It also guards the copy below:
    // CFG_QUERY_OPTION_LEN must not be smaller than CFG_BUILDRUN_OPTION.
    if (CMF_GetOptionSize(pstMsg) != CFG_QUERY_OPTION_LEN)
        return CFG_ERR_COMPMSG_UNKNOWN;
    void *pvOption = nullptr;
    uint32_t uiRet = CMF_GetOptionData(pstMsg, &pvOption);
    if (uiRet || !pvOption)
        return Fail(uiRet ? uiRet : CFG_ERR_COMPMSG_UNKNOWN, "GetOptionData");
    CFG_BUILDRUN_OPTION stOption;
    memcpy(&stOption, pvOption, sizeof(stOption));
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if ((uiRet = CFG_GetAppQueueID(stOption.uiLrID, stOption.uiVrID, pstLocal, &usQueueId)))
        return Fail(uiRet, "GetAppQueueID");
    // The option brings back the domain and transaction number of the request that waits. The
    // result is not tested yet, because a cancel's answer is passed on even when the query has
    // already gone.
    uiRet = CFG_GetMsgContext(usQueueId, usSessionId, stOption.uiTransNo, pstLocal, &pstContext);
    const bool bWaits = CFG_IsBuildrunQueryContext(pstContext);
    auto End = [&] { CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal); };
    if (stOption.uiCancel) {
        if (bWaits) // or its last answer has crossed the cancel
            End();
        return CFG_BuildrunQueryCancelRsp(stOption.uiCancelTransNo, usSessionId, usQueueId, pstLocal, ppstRsp);
    }
    // Either no request waits under these numbers, or one does that is not such a query; the two
    // get different codes.
    if (!bWaits)
        return uiRet ? Fail(uiRet, "GetMsgContext") : Fail(CFG_ERR_COMPMSG_UNKNOWN, "uiClassId");
    // Must come before End, which removes the context whose request Relay reads. If the copy
    // fails, the context stays queued and can still be ended by its timeout.
    if ((uiRet = Relay(pstMsg, pstContext->pMsg, ppstRsp)))
        return uiRet;
    // Any status but "more" marks the last part. The wait also ends when the session is gone, even
    // if more parts were announced.
    if (CMF_GetMsgResult(pstMsg) != PLT_QUERY_MORE || !DEP_GetSessionCB(usSessionId)) {
        End();
        return CFG_OK;
    }
    CFG_DEBUG("CFG_MsgAppcfgiQueryRspProc will restart a timer");
    // The time runs anew for each part. A failure is only noted, since the part already in
    // *ppstRsp has to go out.
    if ((uiRet = CFG_AdjustMsgTimeout(pstContext, CFG_BUILDRUN_QUERY_WAIT_MS, pstLocal)))
        Note("AdjustMsg", uiRet);
    return CFG_OK;
}

uint32_t CFG_QueryDefaultProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_FAILED, QueriedClass(pstReq), 0, 0, nullptr, pstLocal, ppstRsp);
}

// --- Requests that have waited too long -----------------------------------------------------------

uint32_t CFG_AppcfgiActionMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Either of these may deal with the timeout in its own way; then no timeout answer is made
    // here.
    if (pstContext && (GoOnWithoutStandby(*pstContext, pstLocal) || DeleteWithoutDbms(*pstContext, pstLocal)))
        return CFG_OK;
    // The branches below may remove the context together with its request, while EndByTimeout
    // still needs the request for its answer. Hence the copy.
    Msg req(pstContext && pstContext->pMsg ? CFG_CopyRelMsg(pstContext->pMsg) : nullptr);
    if (!req)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionTimeout");
    CMF_ATOM *pstAtom = nullptr;
    uint32_t uiClassId = 0;
    uint32_t uiRet = CMF_GetNextAtom(req.get(), &pstAtom);
    if (!uiRet)
        uiRet = CMF_GetClassId(pstAtom, &uiClassId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "TimeoutAtom");
    const uint32_t uiLrID = pstContext->uiLrId, uiVrID = pstContext->uiVrId;
    DMS_MSG *pstRsp = nullptr;
    switch (uiClassId) {
    case CFG_ACTION_ROLLBACK:
    case CFG_ACTION_ABORT_TRIAL:
        GiveUpRollback(pstContext, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
        break;
    case CFG_ACTION_CLEAR_PART:
        CFG_ProcActionClearPartTimeOut(pstContext, pstLocal);
        break;
    case CFG_ACTION_USER_LABEL_CKP:
        // The lock is released first, while the context is certain to be there to give the
        // session. The procedure after it ends the request and may hand back an answer.
        CFG_UnLock(uiLrID, uiVrID, pstContext->usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal);
        CFG_UserLabelCkpActEndProc(pstContext, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal, &pstRsp);
        break;
    default:
        EndByTimeout(pstContext, req.get(), pstAtom, uiClassId, pstLocal);
    }
    // Only the label branch fills pstRsp; EndByTimeout sends its own answer. A failure to send
    // does not change the result.
    if (pstRsp && (uiRet = SendAnswer(pstRsp, pstLocal)))
        Fail(uiRet, "SendAppcfgi");
    return CFG_OK;
}

uint32_t CFG_AppcfgiQueryMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryTimeout");
    DMS_MSG *pstRsp = nullptr;
    // The asker hears that the query failed and does not wait on. The answer is built from the
    // stored request, so this must come before the context is deleted.
    if (pstContext->pMsg && !CFG_QueryDefaultProc(pstContext->pMsg, pstLocal, &pstRsp) && pstRsp)
        Report(SendAnswer(pstRsp, pstLocal), "QueryTimeout");
    // Done even if no answer could be made or sent; otherwise the expired query would stay in the
    // queue.
    CFG_DeleteMsgFromAppQueue(pstContext->uiLrId, pstContext->uiVrId, pstLocal, pstContext);
    return CFG_OK;
}
