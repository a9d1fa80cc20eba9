/*
 * Drives one clear of interface configuration from its first command to the agent's answer. The
 * state machine sends the command in a sub-transaction; when its answer comes,
 * CFG_ClearPartCfgFinish has to run before the finished event, because it sets the state from
 * which that event starts a second pass or closes the transaction. After the last pass a
 * checkpoint may be saved, then CFG_ClearPartCfgEnd releases the session and frees the work. The
 * steps share the virtual system's handle: uiWorkTrans ties it to one transaction, and
 * CFG_SESSION_NONE in usWorksession tells late callers that the clear has ended.
 */
#include "checkpoint/clear/clear_pass.h"

#include <algorithm>

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/clear/clear_record.h"
#include "checkpoint/control_block.h"
#include "checkpoint/rollback/rollback.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "query/dispatch.h"
#include "session/cli_gone.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t INFO_PROGRESS[] = {4297, 4298}; // how far the command line has come, with three values
constexpr uint32_t INFO_DONE = 18;

// A clear that ended early leaves its transaction behind; the handle may serve another one by now.
bool IsOf(const CFG_CLEAR_PART_CB &stHandle, const CFG_APP_TRANS_CTX &stTrans)
{
    return stHandle.uiWorkTrans == static_cast<uint32_t>(stTrans.ullUserData);
}

// Looks the request up by session and by ullUserData cut to 32 bits, the same number that IsOf
// compares with uiWorkTrans. The result can be null, and each caller has to cope with that.
CFG_WAIT_MSG_BUF *RequestOf(const CFG_APP_TRANS_CTX &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetAppMsgContext(stTrans.usAppSessionId, static_cast<uint32_t>(stTrans.ullUserData), pstLocal);
}

// ---- What the command line reports -------------------------------------------------------------------------

const CFGI_INFOCODE_ITEM *FindProgress(const DMS_MSG *pstRsp)
{
    constexpr uint8_t VALUES = 3;
    const uint32_t uiNum = pstRsp ? CMF_GetInfoCodeNum(pstRsp) : 0;
    for (uint32_t n = 0; n < uiNum; ++n) {
        const CFGI_INFOCODE_ITEM *pstItem = CMF_GetInfoCodeHandle(pstRsp, n);
        if (!pstItem) {
            // One unreadable item ends the search, even if a progress code follows it.
            // CFG_IsContinueClearPartCfg then finds no progress and asks for no further pass.
            CFG_DEBUG("Info code %u of %u cannot be read.", n, uiNum);
            return nullptr;
        }
        const uint32_t uiCode = CMF_GetInfoCodeID(pstItem);
        // The code alone is not enough: an item with another number of values is passed over,
        // because the caller reads fields 0 and 2.
        if ((uiCode == INFO_PROGRESS[0] || uiCode == INFO_PROGRESS[1]) && pstItem->ucParaNum == VALUES)
            return pstItem;
    }
    return nullptr;
}

// Leaves uiValue as it was when it returns false, so the caller has to test the result before
// using the number.
bool ReadNumber(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiIndex, uint32_t &uiValue)
{
    uint16_t usType = 0, usLen = 0;
    const void *pvValue = nullptr;
    uint32_t uiRet = CMF_GetInfoCodeField(pstItem, uiIndex, &usType, &usLen, &pvValue);
    // The copy below takes exactly four bytes, so a field of another length is refused first.
    if (uiRet == CFG_OK && usLen != sizeof(uiValue))
        uiRet = CFG_ERR_PARA_INVALID;
    if (uiRet) {
        Fail(uiRet, "GetInfoCodeField");
        return false;
    }
    // Copied instead of read through a cast pointer, since nothing here promises that the field is
    // aligned for a uint32_t.
    memcpy(&uiValue, pvValue, sizeof(uiValue));
    return true;
}

// ---- A pass ------------------------------------------------------------------------------------------------

uint32_t StartKeepAlive(CFG_CLEAR_PART_CB &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = stHandle.stActionTimer;
    // The owner is the handle, not the request: CFG_ClearPartCfgTimeOut gets the handle back from
    // it and looks the request up anew at each tick.
    stTimer.stPara = {.uiEvt = CFG_TIMER_CLEARPART_ACTION, .ullOwner = TimerOwnerOf(&stHandle)};
    return Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_CLEAR_KEEP_ALIVE_MS, &stTimer.stPara, 0,
                                    0, CFG_TIMER_LOOP, pstLocal),
                  "RelTimer");
}

// The command block stays with the handle after sending, so a second pass sends the same one
// again; FreeWork releases it when the clear ends.
uint32_t SendCommand(CFG_CLEAR_PART_CB &stHandle, uint32_t uiTransNo, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!stHandle.pucCliCmdInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "pucCliCmdInfo");
    uint32_t uiRet =
        CFG_MakeAndSendInnerConfigMsg(uiTransNo, CFG_ATOM_ACTION, CFG_CLASS_CLEAR_CLI, sizeof(CFG_CLI_CLEAR_CMD_INFO),
                                      stHandle.pucCliCmdInfo, CFG_CLEAR_CLI_FIELD_NUM, uiVrID, pstLocal);
    return uiRet ? Fail(uiRet, "MakeAndSend") : CFG_OK;
}

// ---- Behind the last pass ------------------------------------------------------------------------------------

// The clear has changed something, and there is a history that has to know.
bool IsCheckpointDue(const CFG_WAIT_MSG_BUF &stContext, const CFG_CLEAR_PART_CB &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiNum = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(stContext.usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return false;
    }
    if (uint32_t uiRet = CFG_GetCkpNum(uiVrID, &uiNum, pstLocal)) {
        Fail(uiRet, "GetCkpNum");
        return false;
    }
    // A changed user configuration ID since the start is what shows that something was cleared.
    // The result of the clear plays no part, so a failed clear that changed something still gets
    // its checkpoint. The lookups above answer false on failure, and the clear then ends without
    // one.
    return (uiNum > 0 || CFG_IsBaseCkpExist(uiVrID, pstLocal)) && !AreCheckpointsOff(pstLocal) &&
           DEP_VsUserConfigIDGetByVsMode(uiLrID, uiVrID) != stHandle.uiStartUserCfgId;
}

void ReleaseSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    // The lock can only be released once the domain is known, but the session goes back to ready
    // either way.
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK)
        Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "UpdateSession");
}

// The result, with the first thing that the command line had to say.
uint32_t MakeAnswer(const CFG_WAIT_MSG_BUF &stContext, const CFG_CLEAR_PART_CB &stHandle, uint32_t uiRet,
                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Works on a copy of the request, which is freed on return, so the message in the queue
    // context stays as it is.
    const Msg request(CFG_CopyRelMsg(stContext.pMsg));
    if (!request)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    CMF_ATOM *pstAtom = nullptr;
    const bool bHasAtom = CMF_GetNextAtom(request.get(), &pstAtom) == CFG_OK;
    const CFGI_INFOCODE_ITEM *pstItem = nullptr;
    // pstCliRspMsg holds the last answer that was kept, so after two passes the info code normally
    // comes from the second. Without a request atom or a block in the answer there is none, and
    // the agent gets the bare result.
    if (bHasAtom && stHandle.pstCliRspMsg && CMF_GetBlockNum(stHandle.pstCliRspMsg))
        pstItem = CMF_GetInfoCodeHandle(stHandle.pstCliRspMsg, 0);
    const bool bDone = pstItem && CMF_GetInfoCodeID(pstItem) == INFO_DONE;
    const bool bForwarded =
        pstItem && CFG_PutInfoCodeHandle2Manager(pstItem, stHandle.uiMaxClearNum, pstLocal) == CFG_OK;
    // With INFO_DONE the answer is built as a success and gets the real result through
    // CMF_SetRetCode below.
    const uint32_t uiAnswer = CFG_CreateActionRspMsg(request.get(), pstAtom, bDone ? CFG_OK : uiRet, pstLocal, ppstRsp);
    if (uiAnswer) {
        DMS_MsgFree(*ppstRsp);
        *ppstRsp = nullptr;
    } else if (bForwarded || bDone) {
        CMF_SetRetCode(*ppstRsp, 0, uiRet);
    }
    // The manager hangs on the local data, which outlives this answer; it is destroyed whether or
    // not the answer could be made, so that the info code does not stay behind.
    if (CMF_INFOCODE_MANAGER *pstManager = CMF_LOCATION_GetInfoCodeManager(pstLocal))
        CMF_InfoCodeManager_Destruct(pstManager);
    return uiAnswer;
}

// Both pointers are cleared after freeing because the handle lives on: SendCommand tests the
// command for null, and CFG_ClearPartCfgFinish frees the old answer again.
void FreeWork(CFG_CLEAR_PART_CB &stHandle)
{
    DMS_MsgFree(stHandle.pstCliRspMsg);
    stHandle.pstCliRspMsg = nullptr;
    FreeBlock(stHandle.pucCliCmdInfo);
    stHandle.pucCliCmdInfo = nullptr;
}

} // namespace

// One pass takes rows 1 and 3, two passes take all three. CFG_ExecClearPartCfg does not change the
// state; between the events CFG_ClearPartCfgFinish moves it from 1 to 2 for another pass, or on to
// 3 through CFG_ClearPartCfgFinishProc.
const CFG_FSM_ROW g_astClearPartCfgSubFsm[4] = {
    {CFG_CLEAR_FIRST, CFG_CLEAR_EVT_STARTED, CFG_ExecClearPartCfg},
    {CFG_CLEAR_SECOND, CFG_CLEAR_EVT_FINISHED, CFG_ExecClearPartCfg},
    {CFG_CLEAR_FINISHING, CFG_CLEAR_EVT_FINISHED, CFG_ExecClearPartCfgOver},
    {CFG_FSM_END, 0, nullptr},
};

CFG_WAIT_MSG_BUF *RequestOfClear(const CFG_CLEAR_PART_CB &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    return stHandle.usWorksession == CFG_SESSION_NONE
               ? nullptr
               : CFG_GetAppMsgContext(stHandle.usWorksession, stHandle.uiWorkTrans, pstLocal);
}

// Feeds one event to the machine and disposes of the transaction once the state is CFG_CLEAR_OVER.
// A failed step is dealt with here, so the caller still gets CFG_OK.
uint32_t CFG_ClearPartCfgFsmHandle(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, uint16_t usEvent,
                                   CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstTrans->uiVrId;
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle) {
        Report(CFG_CreateAndSendActionFinalRspMsg(pstTrans, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal), "CreateAndSend");
        CFG_DestoryAppTransMsgContext(pstTrans, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal);
        return CFG_ERR_TRANSACTION_NOT_EXIST;
    }
    if (!IsOf(*pstHandle, *pstTrans)) {
        // Only the stale transaction goes; the handle must stay untouched, since its state, timers
        // and session may belong to a newer clear.
        CFG_DestoryAppTransMsgContext(pstTrans, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal);
        return CFG_OK;
    }
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        CFG_DEBUG("CFG_ClearPartCfgFsmHandle: usAppSessionId 0x%x, uiAppTransId 0x%x.", pstTrans->usAppSessionId,
                  pstTrans->uiAppTransId);
        pstHandle->usSubFsmState = CFG_CLEAR_OVER;
        CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
        return CFG_OK;
    }
    const uint32_t uiStep =
        CFG_FSM_Process(g_astClearPartCfgSubFsm, pstHandle, pstHandle->usSubFsmState, usEvent, pstTrans, pstLocal);
    if (uiStep) {
        // If CFG_ClearPartCfgEnd has already run, the session is CFG_SESSION_NONE and a second end
        // is skipped.
        if (pstHandle->usWorksession != CFG_SESSION_NONE) // no answer will come that could end it
            EndClear(RequestOf(*pstTrans, pstLocal), uiVrID, uiStep, pstLocal);
        // Has to come after EndClear, which leaves CFG_CLEAR_FINISHING behind; otherwise the
        // transaction would not be destroyed below.
        pstHandle->usSubFsmState = CFG_CLEAR_OVER;
    }
    if (pstHandle->usSubFsmState == CFG_CLEAR_OVER)
        CFG_DestoryAppTransMsgContext(pstTrans, uiStep, pstLocal);
    else if (uint32_t uiSent = CFG_CreateAndSendActionMidRspMsg(pstTrans, pstLocal))
        Fail(uiSent, "CreateAndSend");
    return CFG_OK;
}

// Starts a pass, the first or the second alike. An error returned from here makes
// CFG_ClearPartCfgFsmHandle end the whole clear.
uint32_t CFG_ExecClearPartCfg(void *pvHandle, void *pvTrans, void *pvLocal)
{
    constexpr uint16_t STEP_TYPE = 11;
    constexpr uint32_t STEP_MS = 240000;
    auto *pstHandle = static_cast<CFG_CLEAR_PART_CB *>(pvHandle);
    auto *pstTrans = static_cast<CFG_APP_TRANS_CTX *>(pvTrans);
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(pvLocal);
    const uint32_t uiVrID = pstTrans->uiVrId;
    if (!RequestOf(*pstTrans, pstLocal))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsg");
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    // The step is registered under uiTransNo before the command goes out with that number, so that
    // the answer finds it. Its 240000 ms cover eight keep-alive periods of 30000 ms.
    if (uint32_t uiRet = CFG_CreateSubTransMsgContext(pstTrans, STEP_TYPE, uiTransNo, STEP_MS, &pstStep, pstLocal))
        return Fail(uiRet, "CreateSub");
    uint32_t uiRet = SendCommand(*pstHandle, uiTransNo, uiVrID, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = StartKeepAlive(*pstHandle, pstLocal);
    if (uiRet) {
        CFG_DestroySubTransMsgContext(pstStep, uiRet, pstLocal);
        return uiRet;
    }
    CFG_ClearPartCfgUpdateRsltRec(uiVrID, pstHandle->acIfName, CFG_CLEAR_RUNNING_TEXT, pstLocal);
    LogClearProgress(uiVrID, pstHandle->usWorksession, CFG_CLEAR_RUNNING_TEXT, "Clear interface configuration");
    return CFG_OK;
}

uint32_t CFG_ExecClearPartCfgOver(void *pvHandle, void *, void *)
{
    CFG_DEBUG("SubTrans ClearPartCfg, SubTrans Over");
    static_cast<CFG_CLEAR_PART_CB *>(pvHandle)->usSubFsmState = CFG_CLEAR_OVER;
    return CFG_OK;
}

// Decides after each pass whether another follows. It sends nothing itself: it leaves the state
// from which the next finished event goes on.
uint32_t CFG_ClearPartCfgFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp,
                                CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SCENE_TIMEOUT = 1;
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(pstTrans->uiVrId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    if (!IsOf(*pstHandle, *pstTrans) || pstHandle->usWorksession == CFG_SESSION_NONE)
        return CFG_OK; // it has ended meanwhile
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        CFG_DEBUG("[ClearPartCfg]finish on cli unavailable usAppSessionId 0x%x, uiAppTransId 0x%x, vrid %u...",
                  pstTrans->usAppSessionId, pstTrans->uiAppTransId, pstTrans->uiVrId);
        return Report(CFG_ClearPartCfgFinishProc(pstTrans, uiRet, pstHandle, pstLocal), "clearcfgproc");
    }
    if (ppstRsp && *ppstRsp) {
        // The answer of a second pass replaces that of the first; if none came, the earlier copy
        // stays.
        DMS_MsgFree(pstHandle->pstCliRspMsg);
        pstHandle->pstCliRspMsg = CFG_CopyRelMsg(*ppstRsp);
    }
    // A debug scene that turns the result into a timeout, which also rules out a second pass.
    if (DEP_IsStubCfgDbgTest(SCENE_TIMEOUT))
        uiRet = CFG_ERR_MSG_PROC_TIME_OUT;
    // The order of the tests matters: CFG_IsContinueClearPartCfg also updates uiMaxClearNum, so it
    // has to run after the second pass too, although uiPassNum is then 2 and no third pass can
    // start.
    if (uiRet == CFG_OK && CFG_IsContinueClearPartCfg(pstHandle, pstLocal) && pstHandle->uiPassNum == 1) {
        CFG_DEBUG("CFG_ClearPartCfgFinish will stop ClearPartCfg timer.");
        // The next pass starts its own timer in the same stActionTimer, so the running one has to
        // stop first.
        StopTimer(pstHandle->stActionTimer, pstLocal);
        pstHandle->usSubFsmState = CFG_CLEAR_SECOND;
        pstHandle->uiPassNum = 2;
        return CFG_OK;
    }
    return Report(CFG_ClearPartCfgFinishProc(pstTrans, uiRet, pstHandle, pstLocal), "clearcfgproc");
}

uint32_t CFG_ClearPartCfgFinishProc(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, CFG_CLEAR_PART_CB *pstHandle,
                                    CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstTrans->uiVrId;
    // Set before anything else, so that the finished event that follows closes the transaction
    // even while a checkpoint is still being saved.
    pstHandle->usSubFsmState = CFG_CLEAR_FINISHING;
    CFG_WAIT_MSG_BUF *pstContext = RequestOf(*pstTrans, pstLocal);
    if (!pstContext) {
        // With no request left there is nobody to answer and no checkpoint to wait for, but the
        // session, the lock and the handle's work still have to be released.
        EndClear(nullptr, uiVrID, uiRet, pstLocal);
        return CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
    }
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        Fail(uiRet, "CliUnavail");
        CFG_DEBUG("[ClearPartCfg]finish on cli unavailable...");
    } else if (IsCheckpointDue(*pstContext, *pstHandle, pstLocal) &&
               CFG_ClearPartCfgSaveCkpProc(pstContext, pstContext->usSessionId, pstLocal) == CFG_OK) {
        // Example: the clear failed and the checkpoint succeeds. CFG_ClearPartCfgEnd is then
        // called with CFG_OK and takes the failure from here.
        pstContext->stWaitPara.ullPara = uiRet; // how the clear ends, whatever becomes of the checkpoint
        return CFG_OK;
    }
    return EndClear(pstContext, uiVrID, uiRet, pstLocal);
}

bool CFG_IsContinueClearPartCfg(CFG_CLEAR_PART_CB *pstHandle, CFG_LOCAL_DATA *)
{
    constexpr uint32_t FIELD_COUNT = 0, FIELD_MORE = 2;
    const CFGI_INFOCODE_ITEM *pstItem = FindProgress(pstHandle->pstCliRspMsg);
    if (!pstItem)
        return false;
    uint32_t uiCount = 0, uiMore = 0;
    if (!ReadNumber(pstItem, FIELD_COUNT, uiCount))
        return true; // rather once too often
    // The larger count of the passes is kept, and MakeAnswer reports it: with 120 after the first
    // pass and 5 after the second, the agent reads 120.
    pstHandle->uiMaxClearNum = std::max(pstHandle->uiMaxClearNum, uiCount);
    // A value that cannot be read counts as something left; only a readable 0 ends the clear here.
    return !ReadNumber(pstItem, FIELD_MORE, uiMore) || uiMore != 0;
}

// ---- The end -----------------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp)
{
    *ppstRsp = nullptr;
    CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVsId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    CFG_DEBUG("CFG_ClearPartCfgEnd will stop two timers");
    // Both timers sit in the handle and go first, so that neither fires for a clear that is being
    // taken down.
    StopTimer(pstHandle->stActionTimer, pstLocal);
    StopTimer(pstHandle->stCkpTimer, pstLocal);
    if (uiRet == CFG_OK && pstContext) // a good checkpoint does not make a failed clear a good one
        uiRet = static_cast<uint32_t>(pstContext->stWaitPara.ullPara);
    Report(CFG_ClearPartCfgSetRslt(uiRet, pstHandle, uiVsId, pstLocal), "SetClearCfg");
    if (pstContext)
        Report(CFG_ClearPartCfgRsltBackup(pstContext, uiVsId, pstHandle, pstLocal), "ClearIfCfgRsltBackup");
    CFG_DEBUG("CFG_ClearPartCfgEnd usWorksession 0x%x, usCliSession 0x%x", pstHandle->usWorksession,
              pstHandle->usCliSession);
    // Has to precede the reset below, which loses the session number needed for unlocking.
    if (pstHandle->usWorksession != CFG_SESSION_NONE)
        ReleaseSession(pstHandle->usWorksession, pstLocal);
    pstHandle->usWorksession = pstHandle->usCliSession = CFG_SESSION_NONE;
    pstHandle->usSubFsmState = CFG_CLEAR_FINISHING; // a pass that is still to come back starts nothing
    uint32_t uiAnswer = CFG_OK;
    if (pstContext && pstContext->pMsg) {
        // The answer is built from the request and from the handle's copy of the command line's
        // answer, so it comes before the context leaves the queue and before FreeWork.
        uiAnswer = MakeAnswer(*pstContext, *pstHandle, uiRet, pstLocal, ppstRsp);
        CFG_DeleteMsgFromAppQueue(pstContext->uiLrId, pstContext->uiVrId, pstLocal, pstContext);
    }
    FreeWork(*pstHandle);
    Note("CfgFinClearPartCfg", uiRet);
    CFG_DEBUG("[ClearPartCfg]finish ClearPartCfg.");
    return uiAnswer;
}

// A null pstRsp, because nobody waits or the answer could not be made, sends nothing. A failure to
// send is only reported, while one from CFG_ClearPartCfgEnd is returned.
uint32_t EndClear(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiEnd = CFG_ClearPartCfgEnd(pstContext, uiVsId, uiRet, pstLocal, &pstRsp);
    if (pstRsp)
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
    return uiEnd ? Fail(uiEnd, "ClearPartCfgEnd") : CFG_OK;
}

// Copies an info code of the command line into the manager, with uiValue0 in place of its first
// value if that is four bytes long. MakeAnswer passes uiMaxClearNum, so the agent sees the count
// over both passes.
uint32_t CFG_PutInfoCodeHandle2Manager(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiValue0, CFG_LOCAL_DATA *pstLocal)
{
    CFG_INFOCODE_PARAS stParas{.uiInfoCode = CMF_GetInfoCodeID(pstItem), .uiParaNum = CMF_GetInfoCodeFieldNum(pstItem)};
    // Checked before the loop, which would otherwise write past the fixed arrays.
    if (stParas.uiParaNum > std::size(stParas.apvValue))
        return Fail(CFG_ERR_OVER_MAX_OBJ, "MoreThen8Flds");
    CFG_DEBUG("[CFG_PutInfoCodeHandle2Manager]InfoCodeId = %d, FieldNum = %d. \r\n", stParas.uiInfoCode,
              stParas.uiParaNum);
    for (uint32_t n = 0; n < stParas.uiParaNum; ++n) {
        uint16_t usType = 0, usLen = 0;
        if (uint32_t uiRet = CMF_GetInfoCodeField(pstItem, n, &usType, &usLen, &stParas.apvValue[n]))
            return Fail(uiRet, "GetInfoCodeField");
        stParas.auiType[n] = usType;
        stParas.auiLen[n] = usLen;
    }
    if (stParas.uiParaNum && stParas.auiLen[0] == sizeof(uiValue0)) // a text there stays
        stParas.apvValue[0] = &uiValue0;
    // apvValue[0] may point to the parameter uiValue0, which is gone on return, so the info code
    // has to be built here.
    return Report(CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal), "INFOCODMANAFAIL");
}

// ---- Signs of life -----------------------------------------------------------------------------------------

uint32_t CFG_ClearPartCfgTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstPara->ullOwner)
        return Fail(CFG_ERR_PARA_INVALID, "ullOwner");
    // The request is looked up by the handle's current session and transaction, so a tick after
    // the clear has ended finds null and sends nothing.
    CFG_WAIT_MSG_BUF *pstContext = RequestOfClear(*TimerOwner<CFG_CLEAR_PART_CB>(pstPara), pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsg");
    Report(CFG_SendActMidRspForClearCfg(pstContext->pMsg, pstLocal), "SendActMidRsp");
    Note("ActClearCfgTimeout", pstContext->usSessionId);
    return CFG_OK;
}

uint32_t CFG_SendActMidRspForClearCfg(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    // The reply takes the request's way back: its receiver is the own ID, its sender the
    // destination.
    const uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq), uiAgent = CFG_CommMsgSendIdGet(pstReq);
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, uiOwnId, CFG_MSGTRANS_TYPE_MID_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsg");
    return Report(CFG_SendAppcfgiMsg(uiAgent, pstRsp, pstLocal), "SendAppcfg");
}
