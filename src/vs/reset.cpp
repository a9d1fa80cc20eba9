/*
 * Resets a detached virtual system to its startup configuration, in a transaction that outlives
 * the request. CFG_OnActionReloadVs checks the request, ends the sessions and calls CFG_DoVsReset,
 * which gets a session, a queued copy and a transaction, or gives them back. The transaction sends
 * one inner request, follows its interim events and finishes by the mode, rollback or replacement.
 * Its steps share a CFG_VS_RELOAD_INFO, held in the transaction's user data. The mode also goes to
 * the standby, so that after a switch-over CFG_VsReloadOnPromptPrimary and GoOnWithVsRestores can
 * tell what was under way.
 */
#include "vs/reset.h"

#include "backup/tell_standby.h"
#include "backup/type/vs_type.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/trial/testrun.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "file/inner_transaction.h"
#include "file/leftover.h"
#include "file/operation/operation_file.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification_file.h"
#include "platform/model/point.h"
#include "query/action.h"
#include "restore/source/chain.h"
#include "session/app_trans.h"
#include "session/cli_gone.h"
#include "session/end_session.h"
#include "session/system_session.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs/startup_source.h"

namespace
{

// In milliseconds: ten hours for the queued request, six hours for the inner step, and one minute
// for the last answer once the end of the reset has been told.
constexpr uint32_t REQUEST_MS = 36000000, STEP_MS = 21600000, ANSWER_MS = 60000;
constexpr uint16_t SUB_TRANS_RESET = 27;
constexpr uint32_t RESET_FIELDS = 3, RELOAD_FIELDS = 2;

CFG_VS_RELOAD_INFO *InfoOf(const CFG_APP_TRANS_CTX *pstContext)
{
    return pstContext ? reinterpret_cast<CFG_VS_RELOAD_INFO *>(pstContext->ullUserData) : nullptr;
}

// What a reset holds from its start to its end.
struct Run {
    // The session and the queued message keep these values until their step has succeeded;
    // CFG_DoVsReset gives back just what differs from them.
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiTransNo = 0;
    CFG_WAIT_MSG_BUF *pstQueued = nullptr;
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
};

// Queues a copy of the request under the reset's own session and number. The request itself keeps
// those by which its sender knows the answer.
uint32_t Queue(DMS_MSG *pstReq, uint32_t uiVrID, Run &run, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(pstLocal->uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &run.uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    const uint16_t usSender = CMF_GetSessionID(pstReq);
    const uint32_t uiSenderTransBe = pstReq->uiTransNoBe;
    // The message carries the number with its bytes swapped: 0x00000102 is stored as 0x02010000.
    CMF_SetSessionID(pstReq, run.usSessionId);
    pstReq->uiTransNoBe = __builtin_bswap32(run.uiTransNo);
    // The result is held back until the sender's session and number are in the request again. A
    // return on failure at this point would leave the reset's own in it, and the answer would no
    // longer fit the sender's request.
    const uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, REQUEST_MS, 0, &run.pstQueued);
    CMF_SetSessionID(pstReq, usSender);
    pstReq->uiTransNoBe = uiSenderTransBe;
    return uiRet ? Fail(uiRet, "InsertAppMsg") : CFG_OK;
}

// Gets the session, the queued copy, the transaction and its info, in this order, and then sends
// the start event. It undoes nothing itself: after an early return, run holds what has been got so
// far, for CFG_DoVsReset to give back.
uint32_t Start(DMS_MSG *pstReq, uint32_t uiVrID, Run &run, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    if (uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, uiLrID, uiVrID, &run.usSessionId)) {
        // Whatever the failed call has written, CFG_DoVsReset must not find a session to delete
        // here.
        run.usSessionId = CFG_SESSION_NONE;
        return Fail(uiRet, "CreateSysTemp");
    }
    if (uint32_t uiRet = Queue(pstReq, uiVrID, run, pstLocal))
        return uiRet;
    // Made from the queued copy, which bears the reset's session and number. In pstReq, Queue has
    // already put back those of the sender.
    if (uint32_t uiRet = CFG_CreateAppTransMsgContext(run.pstQueued->pMsg, run.usSessionId, run.uiTransNo,
                                                      CFG_APP_TRANS_VSRELOAD, &run.pstTrans, pstLocal))
        return Fail(uiRet, "CreateAppTrans");
    CFG_VS_RELOAD_INFO *pstInfo = CFG_VsCreateReloadInfo(uiLrID, uiVrID, pstLocal);
    if (!pstInfo)
        return Fail(CFG_ERR_MALLOC_FAILED, "ReloadInfo");
    // The info is set before the destroy function, because AbandonReset knows a reset by that
    // function and then reads the info without a check for null.
    run.pstTrans->ullUserData = reinterpret_cast<uint64_t>(pstInfo);
    run.pstTrans->pfnDestroy = CFG_VsDestoryReloadInfo;
    return Report(CFG_AppTransSchduler(run.usSessionId, run.uiTransNo, CFG_APP_EVT_START, CFG_OK, nullptr, pstLocal),
                  "AppTransSchduler");
}

// A detached virtual system is reset by its own users or by those of virtual system 0, and only once at a time.
uint32_t MayReset(const DMS_MSG &stReq, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A request without a session passes, and so does one from virtual system 0. A user of 3 who
    // asks for 5 gets the same error as for a virtual system that is not detached.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CMF_GetSessionID(&stReq));
    if (DEP_VsModeGet(pstLocal->uiLrID, uiVrID) != CFG_VS_MODE_DETACHED ||
        (pstSession && pstSession->uiVrId && pstSession->uiVrId != uiVrID))
        return CFG_ERR_LRVR_NOT_EXSIT;
    const uint32_t uiState = DEP_VsStateGet(pstLocal->uiLrID, uiVrID);
    if (uiState == CFG_VS_RESTORING || uiState == CFG_VS_RESETTING)
        return CFG_ERR_VS_ON_RESTORE;
    if (IsHeldByUpgrade(CMF_GetSessionID(&stReq), pstLocal)) // its end may take the reset back
        return CFG_ERR_SYSTEM_ON_ISSU;
    if (!IsTrialElsewhere(uiVrID, pstLocal))
        return CFG_OK;
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_TESTRUN); // it would begin at the trial's end, or too late
    return CFG_ERR_SYSTEM_BUSY;
}

// Who asked for the reset has his answer since it began, so only the log tells him that it has failed.
void EndReset(uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet) {
        char szFile[CFG_FILE_NAME_LEN] = "";
        CFG_GetVsNextStartupFile(uiVrID, szFile, pstLocal);
        SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", szFile, uiRet, uiVrID);
    }
    DEP_VsResetStateSet(pstLocal->uiLrID, uiVrID, CFG_VS_RESET_STATE_OVER);
    // This goes through CFG_VsSetResetMode because the standby must forget the mode, too. With a
    // mode left there, a switch-over would take the finished reset for one still under way, and a
    // rollback would begin again.
    CFG_VsSetResetMode(pstLocal->uiLrID, uiVrID, CFG_VS_RESET_NONE, pstLocal);
    TraceReset(uiVrID, CFG_VS_RESET_STEP_RESULT, uiRet);
}

void EndTransaction(CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // What is needed of the context and its info is copied before the first deletion, so the later
    // steps do not depend on either of them. The context itself goes last.
    const CFG_VS_RELOAD_INFO stInfo = *InfoOf(pstContext);
    const uint16_t usSessionId = pstContext->usAppSessionId;
    const uint32_t uiTransNo = pstContext->uiAppTransId;
    // The copy is found by the session and number that Queue gave it; null means that there is
    // nothing to take out of the queue.
    if (CFG_WAIT_MSG_BUF *pstQueued = CFG_GetAppMsgContext(usSessionId, uiTransNo, pstLocal)) {
        CFG_DEBUG("reset-vs finish delete msg from queue");
        CFG_DeleteMsgFromAppQueue(stInfo.uiLrID, stInfo.uiVrID, pstLocal, pstQueued);
    }
    if (usSessionId != CFG_SESSION_NONE) {
        CFG_DEBUG("reset-vs finish delete tempsession");
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    }
    CFG_DEBUG("delete app trans ctxt sess %d trans %d", usSessionId, uiTransNo);
    CMF_Diag(pstLocal->ThisCid, uiRet, "reset vs %d finish, resetmode %d", stInfo.uiVrID, stInfo.uiResetMode);
    CFG_DestoryAppTransMsgContext(pstContext, uiRet, pstLocal);
}

// All is done, and only the answer still to come.
void ExpectAnswer(const CFG_APP_TRANS_CTX &stContext, CFG_LOCAL_DATA *pstLocal)
{
    // Shortens the wait of the inner step from STEP_MS to ANSWER_MS and starts its timer again, so
    // a lost answer shows after a minute and not after hours. If the step is not found, nothing
    // changes.
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (CFG_GetSubTransMsgContextByTransId(stContext.uiSubTransId, &pstStep, pstLocal))
        return;
    pstStep->pstTimer->uiPeriod = ANSWER_MS;
    CFG_ResetSubTransTimer(pstStep, pstLocal);
}

// Who leads the reset has gone with it, or a commit of his was not answered. Unless the virtual system has begun anew all
// the same, he begins again; but nobody's virtual system is reset hours later.
bool TriesAgain(CFG_APP_TRANS_CTX *pstContext, uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_RELOAD_INFO &stInfo = *InfoOf(pstContext);
    // Any result but a time-out is final and stays as it is.
    if (uiRet != CFG_ERR_MSG_PROC_TIME_OUT)
        return false;
    const uint32_t uiState = DEP_VsStateGet(stInfo.uiLrID, stInfo.uiVrID);
    // Here the time-out hides a success. Example: the end event has set uiEnded, the virtual
    // system is RUNNING again, but the answer is lost; a minute later the time-out arrives and is
    // turned into CFG_OK, so that no failure is logged.
    if (uiState == CFG_VS_RESTORING || (stInfo.uiEnded && uiState == CFG_VS_RUNNING)) {
        uiRet = CFG_OK;
        return false;
    }
    // The age is tested first, so nothing is sent once CFG_APP_TRANS_MS has passed since ullBegun.
    // That time is not renewed by a retry, so all attempts share one limit. If the limit is
    // reached or the sending fails, uiRet stays a time-out and the reset ends as failed.
    if (PLT_NowMs() - stInfo.ullBegun >= CFG_APP_TRANS_MS || CFG_VsReloadInnerStart(pstContext, pstLocal))
        return false;
    // Set afresh, whatever state the lost attempt has left, so that MayReset goes on refusing a
    // second reset.
    DEP_VsStateSet(stInfo.uiLrID, stInfo.uiVrID, CFG_VS_RESETTING);
    return true;
}

// Takes a field of exactly four bytes, whatever its type; with another length it fails and leaves
// *puiValue untouched. The bytes are copied, as nothing here promises that the field is aligned.
bool ReadWord(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiIndex, uint32_t *puiValue)
{
    uint16_t usType = 0, usLen = 0;
    const void *pvValue = nullptr;
    if (CMF_GetInfoCodeField(pstItem, uiIndex, &usType, &usLen, &pvValue) || usLen != sizeof(*puiValue))
        return false;
    memcpy(puiValue, pvValue, sizeof(*puiValue));
    return true;
}

// The new active board restores again what was being restored when the other one went.
uint32_t RestartRestore(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    CFG_DEBUG("reset on prompt primary for restore state");
    // RESTORING has to go before the start is tried: the check after it takes this state as the
    // sign that a restore has really begun. If none has, nobody else would report its end, so that
    // is done here.
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RUNNING);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "VrCtrlCB");
    const uint32_t uiRet = CFG_VsStartOnMainBorad(pstVrCb, CFG_VS_EVT_CONFIG, pstLocal);
    if (DEP_VsStateGet(uiLrID, uiVrID) != CFG_VS_RESTORING)
        Report(CFG_VsConfigRestoreOverNotify(uiLrID, uiVrID, CFG_DB_NONE, pstLocal), "restorefailed");
    CFG_DEBUG("reset on prompt primary for restore ret %d", uiRet);
    return uiRet;
}

} // namespace

void TraceReset(uint32_t uiVrID, uint32_t uiStep, uint32_t uiValue)
{
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, uiStep, uiValue);
}

// The mode is written when it differs, which spares the standby a repeated message. EndReplacement
// is the counterpart and need not know whether a replay was begun here, since it goes by what
// PLT_DmEndReplay returns.
void BeginReplacement(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (DEP_VsResetModeGet(pstLocal->uiLrID, uiVrID) != CFG_VS_RESET_REPLACE)
        CFG_VsSetResetMode(pstLocal->uiLrID, uiVrID, CFG_VS_RESET_REPLACE, pstLocal);
    // The start waits for each line, which is a commit.
    if (pstLocal->CompState == CFG_COMP_STATE_ADM_DATA_READY_WAIT && DoesNextStartContinue(pstLocal))
        PLT_DmBeginReplay(uiVrID);
}

void EndReplacement(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The mode of a rollback is left alone: that reset ends by EndReset.
    if (DEP_VsResetModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_RESET_REPLACE)
        CFG_VsSetResetMode(pstLocal->uiLrID, uiVrID, CFG_VS_RESET_NONE, pstLocal);
    // Without a replay that ends here, there is nothing to write. Otherwise the store is written,
    // and the standby is told even if the writing has failed.
    if (!PLT_DmEndReplay(uiVrID))
        return;
    if (WriteStore(pstLocal))
        PLT_DmMissCommit(); // it is tried again
    TellStandbyOfStore(pstLocal);
}

void AbandonReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    EndReplacement(uiVrID, pstLocal);
    // The destroy function is tested first, because the user data of other transactions is no
    // reload info. The loop must be left at the first match: EndTransaction destroys the very
    // context on which the walk stands. One match is enough, as MayReset refuses a second reset
    // while one runs.
    for (CFG_APP_TRANS_CTX &stContext : ListOf<CFG_APP_TRANS_CTX>(pstLocal->stAppTransList))
        if (stContext.pfnDestroy == CFG_VsDestoryReloadInfo && InfoOf(&stContext)->uiVrID == uiVrID)
            return EndTransaction(&stContext, CFG_ERR_LRVR_NOT_EXSIT, pstLocal);
}

// ---- The action ------------------------------------------------------------------------------

uint32_t CFG_OnActionReloadVs(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "reload-vs");
    CFG_RELOAD_VS_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return Fail(uiRet, "reload-vs");
    uint32_t uiVrID = stRec.uiVrID;
    const uint32_t uiLrID = pstLocal->uiLrID;
    if (uint32_t uiRet = MayReset(*pstReq, uiVrID, pstLocal))
        return Fail(uiRet, "reload-vs");
    // This must come before CFG_DoVsReset, which opens a session of the reset's own on the same
    // virtual system; the other way round, that one would be deleted, too.
    uint32_t uiRet = CFG_DeleteAllSsnByVsId(uiVrID, pstLocal);
    if (uiRet == CFG_OK) {
        CFG_DEBUG("delete all ssn on vs %d", uiVrID);
        CMF_InsertDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, 0, 0);
        uiRet = CFG_DoVsReset(pstReq, uiVrID, pstLocal);
    }
    // The sessions are gone by now, but the state of the virtual system has not been touched, so
    // after a failed start it goes on as it was.
    if (uiRet) {
        DEP_VsResetStateSet(uiLrID, uiVrID, CFG_VS_RESET_STATE_OVER);
        TraceReset(uiVrID, CFG_VS_RESET_STEP_RESULT, uiRet);
        return Fail(uiRet, "reload-vs");
    }
    CFG_DEBUG("start vs %d and set to shutting", uiVrID);
    CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, 0, pstLocal);
    // Set after the start has succeeded, for the reason above; from here on MayReset answers
    // CFG_ERR_VS_ON_RESTORE.
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RESETTING);
    uint16_t usSeq = 0, usOpCode = 0;
    CMF_GetAtomSeq(pstAtom, &usSeq);
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    // CFG_OK means that the reset has begun, not that it is done. A failure to add it is just
    // reported, since the reset can no longer be refused.
    Report(CMF_AddOpInfoArea(*ppstRsp, usOpCode, CFG_OK, usSeq), "AddOpInfoArea");
    CFG_DealWithVsFileVerifyAlarm(uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DoVsReset(DMS_MSG *pstReq, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DoVsReset");
    Run run;
    const uint32_t uiRet = Start(pstReq, uiVrID, run, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("failed start");
    CMF_Diag(pstLocal->ThisCid, uiRet, "reset vs %d start wrong", uiVrID);
    // Given back against the order in which Start got them: the transaction, then the queued
    // message from which it was made, then the session under which both ran.
    CFG_DestoryAppTransMsgContext(run.pstTrans, uiRet, pstLocal);
    if (run.pstQueued)
        CFG_DeleteMsgFromAppQueue(pstLocal->uiLrID, uiVrID, pstLocal, run.pstQueued);
    if (run.usSessionId != CFG_SESSION_NONE)
        CFG_DeleteSysTempSession(run.usSessionId, pstLocal);
    return uiRet;
}

CFG_VS_RELOAD_INFO *CFG_VsCreateReloadInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstInfo = NewBlock<CFG_VS_RELOAD_INFO>(pstLocal);
    if (!pstInfo) {
        CFG_DEBUG("no memory for the reset of vs %u", uiVrID);
        return nullptr;
    }
    // A replacement is the default. It is assigned again after a failed query, because that call
    // may have written to uiMode.
    uint32_t uiMode = CFG_VS_RESET_REPLACE;
    if (CFG_GetCfgPolicyByType(&uiMode, CFG_POLICY_RESET_MODE, pstLocal))
        uiMode = CFG_VS_RESET_REPLACE;
    *pstInfo = {uiLrID, uiVrID, uiMode, 0, PLT_NowMs()};
    // The info is made once for a transaction, so its time stays that of the first attempt;
    // TriesAgain counts from it.
    return pstInfo;
}

// Besides freeing the info, this function's address marks a transaction as a reset, which
// AbandonReset relies on.
void CFG_VsDestoryReloadInfo(void *pvInfo, CFG_LOCAL_DATA *)
{
    FreeBlock(pvInfo);
}

// ---- Its transaction -------------------------------------------------------------------------

uint32_t CFG_VsReloadInnerStart(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Sends one inner request with the mode held in the info. TriesAgain calls this, too, and then
    // the mode may be another than at first, since a mode event changes it there.
    const CFG_VS_RELOAD_INFO *pstInfo = InfoOf(pstContext);
    if (!pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReloadInfo");
    constexpr InnerRequest REQUEST{SUB_TRANS_RESET, STEP_MS,          CFG_CLASS_VS_RESET,
                                   RESET_FIELDS,    "CreateSubTrans", "SendReset"};
    const CFG_VS_RESET_REC stRec{pstInfo->uiVrID, pstInfo->uiResetMode, 0};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    const uint32_t uiRet = StartInner(REQUEST, pstContext, &stRec, sizeof(stRec), pstInfo->uiVrID, &pstSub, pstLocal);
    if (uiRet)
        CFG_DEBUG("send inner config failed fo reloadvsinner");
    return uiRet;
}

uint32_t CFG_VsParseResetMidRsp(DMS_MSG *pstRsp, uint32_t *puiVrID, uint32_t *puiEvt, uint32_t *puiValue,
                                CFG_LOCAL_DATA *)
{
    if (!pstRsp || !puiVrID || !puiEvt || !puiValue)
        return Fail(CFG_ERR_PARA_NULLPTR, "ResetMidRsp");
    *puiEvt = CFG_VS_RESET_EVT_NONE;
    *puiVrID = *puiValue = 0;
    // An answer without an information code is no error: the event stays NONE, and
    // CFG_VsReloadInnerContinue has nothing to do.
    const CFGI_INFOCODE_ITEM *pstItem = CMF_GetInfoCodeHandle(pstRsp, 0);
    if (!pstItem)
        return CFG_OK;
    uint32_t uiVrID = 0, uiEvt = 0, uiValue = 0;
    // All three words are read before any output is written, so a malformed message leaves the
    // event at NONE and both numbers at 0. Example: the fields 3, CFG_VS_RESET_EVT_MODE and
    // CFG_VS_RESET_ROLLBACK say that virtual system 3 is reset by a rollback.
    if (CMF_GetInfoCodeID(pstItem) != CFG_VS_RESET_INFO_CODE || CMF_GetInfoCodeFieldNum(pstItem) != 3 ||
        !ReadWord(pstItem, 0, &uiVrID) || !ReadWord(pstItem, 1, &uiEvt) || !ReadWord(pstItem, 2, &uiValue))
        return CFG_ERR_PARA_INVALID;
    *puiVrID = uiVrID;
    *puiEvt = uiEvt;
    *puiValue = uiValue;
    return CFG_OK;
}

uint32_t CFG_VsReloadInnerContinue(CFG_APP_TRANS_CTX *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReloadContinue");
    uint32_t uiVrID = 0, uiEvt = 0, uiValue = 0;
    if (uint32_t uiRet = CFG_VsParseResetMidRsp(*ppstRsp, &uiVrID, &uiEvt, &uiValue, pstLocal))
        return Fail(uiRet, "ParseResetMid");
    if (uiEvt == CFG_VS_RESET_EVT_NONE)
        return CFG_OK;
    CFG_DEBUG("receive reset mid rsp event %d value %d", uiEvt, uiValue);
    Note("mid-reset", uiEvt);
    CFG_VS_RELOAD_INFO *pstInfo = InfoOf(pstContext);
    if (!pstInfo || !CFG_GetRealVrCtrlCB(pstInfo->uiLrID, pstInfo->uiVrID, pstLocal))
        return Fail(CFG_ERR_PARA_NULLPTR, "ReloadInfo");
    if (uiEvt == CFG_VS_RESET_EVT_MODE) {
        // The mode is kept in two places: in the info, by which CFG_VsReloadInnerFinish chooses
        // how to end, and in the domain data and on the standby, for a switch-over.
        pstInfo->uiResetMode = uiValue;
        CFG_VsSetResetMode(pstInfo->uiLrID, pstInfo->uiVrID, uiValue, pstLocal);
    }
    TraceReset(uiVrID, uiEvt, uiValue);
    // This comes after the mode has been taken over, and the two rollback events count in this
    // mode alone. If their handling fails, that is noted and the reset goes on.
    if (pstInfo->uiResetMode == CFG_VS_RESET_ROLLBACK) {
        uint32_t uiRet = CFG_OK;
        if (uiEvt == CFG_VS_RESET_EVT_ROLLBACK_BEGIN)
            uiRet = CFG_VsRollbackBegin(uiVrID, pstLocal);
        else if (uiEvt == CFG_VS_RESET_EVT_ROLLBACK_OVER)
            uiRet = CFG_VsRollbackOver(uiVrID, uiValue, pstLocal);
        if (uiRet)
            Fail(uiRet, "updateinfo");
    }
    if (uiEvt == CFG_VS_RESET_EVT_END) {
        CFG_UpdateVsRunningTimeAtResetEnd(pstInfo->uiVrID, pstLocal);
        // From now on a time-out with the virtual system RUNNING counts as success, as TriesAgain
        // tells. The reset itself is not ended here, but when the answer or its time-out comes.
        pstInfo->uiEnded = 1;
        ExpectAnswer(*pstContext, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_VsReloadInnerFinish(CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet, DMS_MSG **, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_RELOAD_INFO *pstInfo = InfoOf(pstContext);
    if (!pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReloadInfo");
    // If it tries again, the context and its info must live on, so nothing may be cleaned up here.
    // If not, uiRet may have been changed from a time-out to CFG_OK, and all that follows uses the
    // new value.
    if (TriesAgain(pstContext, uiRet, pstLocal))
        return CFG_OK;
    const CFG_VS_RELOAD_INFO stInfo = *pstInfo;
    // What either call returns is not looked at: the startup folder is cleared and the transaction
    // ended in each case.
    if (stInfo.uiResetMode == CFG_VS_RESET_ROLLBACK)
        CFG_VsReloadFinishForRollback(stInfo.uiVrID, uiRet, pstLocal);
    else
        CFG_VsReloadFinishForReplace(stInfo.uiVrID, uiRet, pstLocal);
    CFG_ClearStartupFileDir(stInfo.uiLrID, stInfo.uiVrID, pstLocal);
    EndTransaction(pstContext, uiRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VsReloadFinishForRollback(uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("reload finish for rollback vs %d ret %d", uiVrID, uiRet);
    // Comes before the block is looked up, so the marks of the reset go even if the virtual system
    // has lost its block.
    EndReset(uiVrID, uiRet, pstLocal);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_INVALID, "VrCtrlCB");
    // The restore ends with the result kept in the block, which CFG_VsRollbackOver has set from
    // the rollback; uiRet serves the log and the trace.
    CFG_VsConfigRestoreOver(pstLocal->uiLrID, uiVrID, pstVrCb->stRecover.ucResult, pstLocal);
    CMF_SetQuickRestore(0);
    return CFG_VsSaveRestoreCkp(pstVrCb, pstLocal);
}

uint32_t CFG_VsReloadFinishForReplace(uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("reload finish for replace vs %d ret %d", uiVrID, uiRet);
    if (uiRet == CFG_OK)
        return CFG_OK; // the restore that follows ends the reset
    EndReset(uiVrID, uiRet, pstLocal);
    // Another state, such as STOPPED, is left as it is.
    if (DEP_VsStateGet(pstLocal->uiLrID, uiVrID) == CFG_VS_RESETTING)
        DEP_VsStateSet(pstLocal->uiLrID, uiVrID, CFG_VS_RUNNING); // nobody else would let users in again
    return CFG_OK;
}

// ---- The steps that it hears of --------------------------------------------------------------

void CFG_VsSetResetMode(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    // The standby gets the same value, as CFG_VsReloadOnPromptPrimary decides by it when that
    // board becomes the active one.
    DEP_VsResetModeSet(uiLrID, uiVrID, uiMode);
    CFG_BAK_VS_WORD stWord{uiLrID, uiVrID, uiMode};
    TellStandby(CFG_BAKEVT_VS_RESET, &stWord, pstLocal);
}

uint32_t CFG_VsRollbackBegin(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("rollback begin for reset vs");
    // Looked up before anything is changed, as the choice of the startup file needs both blocks.
    const VsBlocks stVs = FindVs(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!stVs.IsThere())
        return Fail(CFG_ERR_PARA_INVALID, "VsCB");
    const uint32_t uiLrID = pstLocal->uiLrID;
    uint32_t uiSame = 0;
    char szFile[CFG_FILE_NAME_LEN];
    // The event is that of a virtual system brought back with its files, not of a new one.
    // Failures here are reported and do not stop the steps below.
    Report(ChooseStartup(*stVs.pstCb, *stVs.pstComm, CFG_VS_EVT_RESTORE, uiSame, szFile, pstLocal), "getstartup");
    Report(CFG_UpdateCurrStartupFile(uiLrID, uiVrID, szFile, pstLocal), "UpdateCurr");
    CFG_ClearVsCfgFileRecord(uiLrID, uiVrID, pstLocal);
    SYSDT_ReSetHavePlainTextFlag();
    CFG_QVCM_DelTempFile(uiLrID, uiVrID, pstLocal);
    CFG_Restore_DelLoadConfigFile(uiLrID, uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VsRollbackOver(uint32_t uiVrID, uint32_t uiRollbackRet, CFG_LOCAL_DATA *pstLocal)
{
    // The mapping below does not know this information code and would turn it into
    // CFG_RECOVER_NONE. Translated first, it comes out as CFG_RECOVER_CLI_UNAVAIL.
    if (uiRollbackRet == CFG_INFO_CLI_UNAVAILABLE) {
        Fail(uiRollbackRet, "CliUnavail");
        CFG_DEBUG("[VsRollbackOver]finish on cli unavailable...");
        uiRollbackRet = CFG_ROLLBACK_CLI_UNAVAIL;
    }
    uint32_t uiRet =
        CFG_SetVsRecoverRst(pstLocal->uiLrID, uiVrID, CFG_VsGetRecoverRetFromRollbackRet(uiRollbackRet), pstLocal);
    return uiRet ? Fail(CFG_ERR_PARA_INVALID, "VrCtrlCB") : CFG_OK;
}

// Sorts the results of a rollback into those of a restore. To have found no difference is an error
// code for a rollback, but a success here; differences left over, and conflicts, give a warning.
uint32_t CFG_VsGetRecoverRetFromRollbackRet(uint32_t uiRollbackRet)
{
    switch (uiRollbackRet) {
    case CFG_ROLLBACK_NEVER:
    case CFG_ROLLBACK_OK:
    case CFG_ROLLBACK_OK_WARNING:
    case CFG_ERR_ROLLBACK_NO_DIFF:
        return CFG_RECOVER_OK;
    case CFG_ROLLBACK_DIFF_LEFT:
    case CFG_ROLLBACK_DIFF_LEFT_WARNING:
    case CFG_ROLLBACK_CONFLICT:
        return CFG_RECOVER_WARNING;
    case CFG_ROLLBACK_CLI_UNAVAIL:
        return CFG_RECOVER_CLI_UNAVAIL;
    // Any other code, new ones included, ends here until it gets a case of its own.
    default:
        return CFG_RECOVER_NONE;
    }
}

uint32_t CFG_UpdateVsRunningTimeAtResetEnd(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const VsBlocks stVs = FindVs(pstLocal->uiLrID, uiVrID, pstLocal);
    // The start time is renewed if the last start is not older than the last stop. Started at 9
    // and stopped at 10, a virtual system keeps its times, as it has not been started since.
    if (stVs.IsThere() && CMF_TimeStampCompare(&stVs.pstComm->stStart, &stVs.pstComm->stStop) >= 0)
        CMF_TimeStampSet(&stVs.pstComm->stStart);
    return CFG_OK;
}

// ---- After a switch-over ---------------------------------------------------------------------

uint32_t CFG_VsCreateReloadVsReq(uint32_t uiVrID, DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReloadVsReq");
    *ppstReq = nullptr;
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_ACTION, pstLocal->ThisPid, &pstNew)) {
        CFG_DEBUG("no request for the reset of vs %u: 0x%x", uiVrID, uiRet);
        return uiRet;
    }
    // Owns the message until it is complete, so a failure to add the atom frees it and leaves
    // *ppstReq null. After the release it belongs to the caller.
    Msg pstReq(pstNew);
    const CFG_RELOAD_VS_REC stRec{.uiVrID = uiVrID};
    if (uint32_t uiRet =
            CMF_AddAtom(pstNew, CFG_ATOM_ACTION, CFG_ACTION_RELOAD_VS, sizeof(stRec), &stRec, RELOAD_FIELDS)) {
        CFG_DEBUG("CFG VsCreateReloadVsReq AddAtom failed uiRet:%d \r\n", uiRet);
        return uiRet;
    }
    *ppstReq = pstReq.release();
    return CFG_OK;
}

uint32_t CFG_VsReloadOnPromptPrimary(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Read once, since EndReset clears the mode in the domain data while the checks below still
    // need the old one.
    const uint32_t uiLrID = pstLocal->uiLrID, uiMode = DEP_VsResetModeGet(uiLrID, uiVrID);
    if (uiMode != CFG_VS_RESET_NONE)
        CMF_InsertDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, 0, 0);
    // A replacement that had not reached its restore cannot be continued here and is closed as
    // failed; one that is RESTORING is kept for GoOnWithVsRestores.
    if (uiMode == CFG_VS_RESET_REPLACE && DEP_VsStateGet(uiLrID, uiVrID) != CFG_VS_RESTORING)
        EndReset(uiVrID, CFG_ERR_SYSTEM_NOT_READY, pstLocal); // it has not come as far as the new start
    if (uiMode != CFG_VS_RESET_ROLLBACK)
        return CFG_OK; // a restore waits for GoOnWithVsRestores
    CFG_DEBUG("reset on prompt primary for rollback");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CFG_VsCreateReloadVsReq(uiVrID, &pstNew, pstLocal)) {
        CFG_DEBUG("reset of vs %u is not restarted: 0x%x", uiVrID, uiRet);
        return uiRet;
    }
    const Msg pstReq(pstNew);
    // Called directly and not by way of the action, because MayReset would refuse a virtual system
    // whose state is still RESETTING. The request can be freed on return, as the reset works on a
    // queued copy.
    const uint32_t uiRet = CFG_DoVsReset(pstNew, uiVrID, pstLocal);
    CFG_DEBUG("reset on prompt primary for rollback finish ret %d", uiRet);
    return uiRet;
}

void GoOnWithVsRestores(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
        const uint32_t uiMode = DEP_VsResetModeGet(uiLrID, uiVrID);
        // Passes over those whose rollback CFG_VsReloadOnPromptPrimary begins anew, those that
        // already have a pstRestoreEnv, and those that are not detached or not RESTORING.
        if (uiMode == CFG_VS_RESET_ROLLBACK || stVrCb.pstRestoreEnv ||
            DEP_VsModeGet(uiLrID, uiVrID) != CFG_VS_MODE_DETACHED || DEP_VsStateGet(uiLrID, uiVrID) != CFG_VS_RESTORING)
            continue;
        // A standby hears of the mode alone, and a restore ends only a reset that is marked as running.
        if (uiMode == CFG_VS_RESET_REPLACE)
            DEP_VsResetStateSet(uiLrID, uiVrID, CFG_VS_RESET_STATE_RUNNING);
        // A failure is reported, and the next virtual system still gets its turn.
        Report(RestartRestore(uiVrID, pstLocal), "RestartRestore");
    }
}
