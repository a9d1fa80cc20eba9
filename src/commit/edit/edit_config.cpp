/*
 * Takes an agent's edit request from the session state machine to the point where its commands
 * run. In the ready state the request passes through settling, admission, preparation and running,
 * which share one Edit record; a stage that stops it leaves the handler's result behind. In other
 * states the request is queued, or answered with a code for that state. An accepted edit sits in a
 * wait queue with its context attached to the message context, so removing the queue entry also
 * ends the edit. The session's COMMITTING flag spans that lifetime and sends further ordinary
 * edits to the pipeline queue.
 */
#include "commit/edit/edit_config.h"

#include <utility>

#include "commit/edit/command_object.h"
#include "commit/edit/edit_admission.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_flow.h"
#include "commit/edit/edit_limit.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_rollback.h"
#include "commit/edit/edit_trace.h"
#include "commit/edit/template_edit.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/trace/inner_config_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/state/config_policy.h"
#include "frame/state/perf_trace.h"
#include "platform/log/track.h"
#include "session/candidate.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

constexpr uint32_t EDITS_BY_YANG = 2;

// The answer of an edit that is refused at once.
uint32_t Refuse(uint32_t uiResult, const char *szItem, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The code travels to the agent inside the response. What the caller gets back is the result
    // of building that response, so a refused edit can still return CFG_OK.
    Fail(uiResult, szItem);
    return CFG_CreateEditConfigRspOnReady(pstMsg, uiResult, pstLocal, ppstRsp);
}

// Null when the request holds no block: the search result is not looked at, so the caller has to
// test the pointer.
CFG_CFGI_BLOCK *FirstBlock(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    CFG_GetNextBlock(pstMsg, &pstBlock);
    return pstBlock;
}

// An accepted edit on its way; what it has is given back step by step.
struct Edit {
    DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
    DMS_MSG **ppstRsp;
    CFG_SESSION_CB *pstSession;
    uint16_t usEffectMode = 0;
    // Set by the admission, and cleared again in IsAdmitted when the conflict is with another
    // virtual system.
    uint8_t ucConflict = 0;
    // The flags as the admission reported them, not the session's live ones. They go into the
    // context, and into the answer when the environment cannot be made.
    uint32_t uiSsnFlags = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // Null until CFG_CreateCfgEditEnv has succeeded; Abandon and End rely on it and must not be
    // used earlier.
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_EDIT_CONTEXT *pstEdit = nullptr;

    // It has its context, and ends before its first object.
    uint32_t Abandon(uint32_t uiResult, const char *szItem)
    {
        // What the admission took is given back first. Removing the queue entry then ends the edit
        // context, whose destructor restarts the user lock timer and clears COMMITTING.
        CFG_ProcessEditAbnormal(usEffectMode, pstLocal, pstMsg);
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return Refuse(uiResult, szItem, pstMsg, pstLocal, ppstRsp);
    }
    uint32_t End(uint32_t uiResult)
    {
        // The span lives until the return expression has been evaluated, so the whole exit is
        // measured.
        PerfSpan span(pstLocal, CFG_PERF_EDIT_EXIT);
        return CFG_EditConfigOnReadyExit(uiResult, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);
    }
};

// Checks that need nothing but the request and its session. True: the request is answered, parked
// or refused, and *puiRet is the handler's result.
bool IsSettled(Edit &edit, uint32_t *puiRet)
{
    DMS_MSG *pstMsg = edit.pstMsg;
    CFG_LOCAL_DATA *pstLocal = edit.pstLocal;
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    edit.pstSession = DEP_GetSessionCB(stHead.usSessionId);
    // The session must be tested before its flags are read below; the later stages rely on this
    // pointer without testing it again.
    if (!edit.pstSession) {
        *puiRet = Refuse(CFG_INFO_NO_SESSION, "EditError", pstMsg, pstLocal, edit.ppstRsp);
        return true;
    }
    if (CFG_IsFlowIdMatch(pstMsg, edit.ppstRsp, pstLocal) == 0) {
        *puiRet = CFG_ERR_FLOW_ID_DIFFERS;
        // The response was already built by the flow check, so no second one is made here.
        return true;
    }
    // A session does one thing after the other.
    if ((edit.pstSession->uiSsnFlags & CFG_SSNFLAG_COMMITTING) && !CFG_IsSysResvSession(edit.pstSession) &&
        !IsTemplateEdit(pstMsg)) {
        *puiRet = CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, edit.ppstRsp);
        // Parked, not refused. An accepted edit sets COMMITTING itself, so a second edit of the
        // same session ends up here until the first one's context is destroyed. Reserved sessions
        // and template edits pass by this.
        return true;
    }
    // Starts after the exits above, so a parked request does not open a measurement.
    PerfBegin(pstLocal, CFG_PERF_EDIT);
    if (uint32_t uiRet = CFG_EditConfigOnLockSystem(pstMsg, pstLocal)) {
        *puiRet = Refuse(uiRet, "EditError", pstMsg, pstLocal, edit.ppstRsp);
        return true;
    }
    return false;
}

// False means that *puiRet holds the handler's result, whether the request was refused or parked.
// True leaves the effect mode, the conflict mark and the reported flags in the Edit for the next
// stage.
bool IsAdmitted(Edit &edit, uint32_t *puiRet)
{
    uint16_t usSessionId = edit.pstSession->usSsnId;
    edit.pstSession->uiSsnFlags |= CFG_SSNFLAG_CHECK_CONFIG_ID;
    uint32_t uiRet = CFG_EffectModeProc(edit.pstMsg, edit.pstLocal, &edit.usEffectMode, &edit.ucConflict,
                                        &edit.uiSsnFlags, edit.ppstRsp);
    // With the mark cleared, CreateCandidate does not keep the old configuration identifier, and a
    // failure answer carries no conflict flag.
    if (CFG_VsCfgIsConflict2OtherVs(usSessionId, edit.pstLocal))
        edit.ucConflict = 0;
    // A trial does not hold back the built-in sessions. The exchange hands the old code to Fail
    // for the record and leaves CFG_OK in uiRet, so the test below admits them.
    if (uiRet == CFG_ERR_IS_TESTRUN && usSessionId <= CFG_SSN_LAST_BUILT_IN)
        Fail(std::exchange(uiRet, CFG_OK), "testrun");
    if (uiRet == CFG_OK)
        return true;
    *puiRet = CFG_EffectModeProcFail(edit.pstMsg, edit.pstLocal, edit.usEffectMode, uiRet, nullptr, edit.ppstRsp);
    return false;
}

// The session's candidate, the queued request and its context, and the root of its objects.
bool IsPrepared(Edit &edit, uint32_t *puiRet)
{
    CFG_LOCAL_DATA *pstLocal = edit.pstLocal;
    uint16_t usSessionId = edit.pstSession->usSsnId;
    // On failure the context pointers in the Edit are still null, so Abandon cannot be used; the
    // admission is given back by hand and the answer comes from CFG_CreateCfgEditEnvFail.
    if (uint32_t uiRet = CFG_CreateCfgEditEnv(edit.ucConflict, edit.pstMsg, pstLocal, &edit.pstContext, &edit.pstEdit,
                                              &edit.usQueueId)) {
        Fail(uiRet, "CreateCfgEdit");
        CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, edit.pstMsg, uiRet, 0);
        CFG_ProcessEditAbnormal(edit.usEffectMode, pstLocal, edit.pstMsg);
        *puiRet = CFG_CreateCfgEditEnvFail(edit.pstMsg, pstLocal, edit.ucConflict, edit.pstSession, edit.uiSsnFlags,
                                           uiRet, edit.ppstRsp);
        return false;
    }
    // A reference to the live flags in the session, not to the copy in the Edit that has the same
    // name.
    uint32_t &uiSsnFlags = edit.pstSession->uiSsnFlags;
    // Drops what an earlier edit left in ONEPHASE and NOT_EMPTY and marks the session busy. This
    // has to come after the environment is made, because its failure answer still reads the live
    // ONEPHASE flag.
    uiSsnFlags = (uiSsnFlags & ~(CFG_SSNFLAG_ONEPHASE | CFG_SSNFLAG_NOT_EMPTY)) | CFG_SSNFLAG_COMMITTING;
    uint32_t uiNull = 0;
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiNull)) {
        *puiRet = edit.Abandon(uiRet, "IsNullDeposit");
        return false;
    }
    // Records whether the session already held changes before this request's commands run.
    if (!uiNull)
        uiSsnFlags |= CFG_SSNFLAG_NOT_EMPTY;
    // The lock must not time out under a running edit; the context's destructor starts the timer
    // again, also on the way through Abandon.
    CFG_StopUserLockTimer(usSessionId, pstLocal);
    edit.pstEdit->uiSavedSsnFlags = edit.uiSsnFlags;
    // Names the step that is being tried, so that both steps can share one failure exit.
    const char *szItem = "CheckOverLimit";
    uint32_t uiRet = CFG_EditConfig_CheckOverLimit(edit.pstMsg, edit.pstContext, edit.pstEdit, edit.usEffectMode,
                                                   edit.ppstRsp, pstLocal);
    if (uiRet == CFG_OK) {
        szItem = "InitRootObj";
        uiRet = CFG_EditConfig_InitRootObj(edit.pstMsg, edit.pstEdit, edit.usEffectMode, edit.ppstRsp, pstLocal);
    }
    if (uiRet) {
        *puiRet = edit.Abandon(uiRet, szItem);
        return false;
    }
    return true;
}

// Runs the commands until the edit ends, or has to wait for somebody.
uint32_t Run(Edit &edit)
{
    CFG_LOCAL_DATA *pstLocal = edit.pstLocal;
    uint32_t uiFinished = 0;
    CMF_SetWhiteInnerConfigPerfTraceBegin(edit.pstContext);
    if (uint32_t uiRet = CFG_CycleProcessObjs(edit.pstMsg, edit.pstContext, edit.pstEdit->uiRootObjId, edit.pstEdit,
                                              pstLocal, &uiFinished))
        return edit.End(uiRet);
    // Success without an end means that the edit waits for somebody. The context stays queued and
    // no answer is given yet.
    if (!uiFinished)
        return CFG_OK;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, edit.pstMsg, CFG_INNER_STEP_EDIT_END, 0);
    uint32_t uiStarted = 0;
    uint32_t uiRet = CFG_StartTmpltProcess(edit.pstContext, &uiStarted, pstLocal);
    // A template that cannot start undoes the whole request, whatever mode the agent asked for.
    // The mode is therefore written before the rollback begins.
    if (uiRet) {
        CFG_SetInfoCode2MsgContext(edit.pstContext, edit.pstEdit, uiRet, pstLocal);
        SetEditMode(edit.pstContext, CFG_EDIT_MODE_ALL);
        uiRet = CFG_StartEditConfigRollBack(edit.pstContext, edit.pstEdit, uiRet, pstLocal);
        // A rollback that returned CFG_OK counts as work under way, so the edit is not ended
        // below. If it failed, End gets the rollback's code, not the template's.
        uiStarted = uiRet == CFG_OK;
    }
    return uiStarted ? CFG_OK : edit.End(uiRet);
}

// The candidate for a session that has none yet. In a conflict it starts from today's running
// configuration, but the session's identifier may have to tell of the old one.
uint32_t CreateCandidate(CFG_SESSION_CB *pstSession, bool bConflict, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstSession->usSsnId;
    // Decided, and the identifier read, before the new candidate is made; afterwards the old value
    // is written back over the session's.
    bool bKeep = bConflict && CFG_IsNeedCacheOldSessionConfigID(usSessionId, pstSession, pstLocal);
    uint32_t uiConfigId = pstSession->uiConfigID;
    CFG_DEBUG("Edit config: Create CDB For EditConfig Org Requst!\r\n");
    uint32_t uiRet = CFG_CreateCDB2Session(usSessionId, pstLocal);
    // Too many databases is reported as too many configuration users; other codes pass unchanged.
    if (uiRet)
        return Fail(uiRet == PLT_DB_TOO_MANY ? CFG_ERR_TOO_MANY_CONFIG_USERS : uiRet, "CreateCDB");
    if (bKeep)
        pstSession->uiConfigID = uiConfigId;
    return CFG_OK;
}

// Sets the fields whose empty value is not zero, the list and the tree. The rest stay as NewBlock
// delivered them.
void InitContext(CFG_EDIT_CONTEXT &stEdit, uint16_t usSessionId)
{
    stEdit.stClassRelMap = {SMP_CompareUint32, CFG_EDIT_CLASS_REL_PARA, nullptr};
    PLT_ListInit(&stEdit.stInfoCodeList);
    stEdit.usEcmBlockType = CFG_EDIT_ECM_BLOCK;
    stEdit.uiCurVrId = CFG_EDIT_NO_VR;
    stEdit.uiLastRollbackAtom = CFG_EDIT_NO_ATOM;
    stEdit.usFailCmdNum = CFG_EDIT_NO_CMD;
    stEdit.usSessionId = usSessionId;
    stEdit.uiAutoId = CFG_EDIT_NO_AUTO_ID;
}

} // namespace

void SetEditMode(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_MODE enMode)
{
    // The mode shares its byte with the phase in the queued message's header, so the low six bits
    // have to survive. Example: 0x41 with CFG_EDIT_MODE_STOP becomes 0x01 after masking, then
    // 0xC1.
    uint8_t &ucTransType = CfgiHead(pstContext->pMsg)->usTransType;
    ucTransType = (ucTransType & ~CFG_EDIT_MODE_MASK) | enMode;
}

// ---- The session state machine's handlers

uint32_t CFG_EditConfigOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Without these pointers no response can be built, so the code alone is returned.
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditOnReady");
    // A commit block in first place hands the whole request to the commit path before any edit
    // state is touched.
    const CFG_CFGI_BLOCK *pstFirst = FirstBlock(pstMsg);
    if (pstFirst && pstFirst->usType == CFG_BLOCK_EDIT_COMMIT)
        return CFG_DoCommitOnEditConfig(pstMsg, pstLocal, ppstRsp);
    if (IsLateReplay(pstMsg, pstLocal))
        return CFG_EditConfigReqMsgOnInvalid(pstMsg, pstLocal, ppstRsp);
    if (IsModelTraced())
        MIMLIB_VTRACE_OutCmfTransBeginFmt("ConfigEdit", pstMsg, pstLocal);
    // The members that are not listed keep their defaults; IsSettled fills in the session.
    Edit edit{pstMsg, pstLocal, ppstRsp, nullptr};
    uint32_t uiRet = CFG_OK;
    // The order matters: IsAdmitted uses the session that IsSettled found. The two answer in
    // opposite senses, true from the first and false from the second ending the handler.
    if (IsSettled(edit, &uiRet) || !IsAdmitted(edit, &uiRet))
        return uiRet;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstMsg, CFG_INNER_STEP_EDIT_BEGIN, 0);
    return IsPrepared(edit, &uiRet) ? Run(edit) : uiRet;
}

// Waits in the pipeline queue, as the commit handler below does; the states after them answer at
// once instead.
uint32_t CFG_EditConfigOrgReqOnDecompose(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, ppstRsp);
}
uint32_t CFG_EditConfigOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, ppstRsp);
}
uint32_t CFG_EditConfigOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_EDITCONFIG_REQ_ON_FAILOVER, pstLocal, ppstRsp);
}
uint32_t CFG_EditConfigOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_EDITCONFIG_REQ_ON_IDLE, pstLocal, ppstRsp);
}
uint32_t CFG_EditConfigOrgReqOnDeleting(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_SESSION_DELETING, pstLocal, ppstRsp);
}
uint32_t CFG_EditConfigOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_TRANS_DELETING, pstLocal, ppstRsp);
}
// This is an answer arriving, not a request, so it is the waiting request that gets the error.
uint32_t CFG_EditConfigTerRspOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_EditConfigTerRspOnInvalidState(pstMsg, pstLocal, ppstRsp, CFG_ERR_EDITCONFIG_ON_FAILOVER);
}
uint32_t CFG_EditConfigTerRspOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_EditConfigTerRspOnInvalidState(pstMsg, pstLocal, ppstRsp, CFG_ERR_EDITCONFIG_ON_IDLE);
}

// Two different refusals: if the domain's trial is being aborted, the agent gets the cancel error
// together with an information code; otherwise it gets the general rollback error.
uint32_t CFG_EditConfigOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CfgiHead(pstMsg)->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return CFG_CreateCommRspMsg(pstMsg, Fail(uiRet, "GetDomainID"), pstLocal, ppstRsp);
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (pstHandle && pstHandle->enTestrunState == CFG_TESTRUN_ABORTING)
        return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_TESTRUN_CANCEL,
                                              CFG_INFO_TESTRUN_CANCELING, pstLocal, ppstRsp);
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_ROLLBACKING, pstLocal, ppstRsp);
}

// Also reached from the ready state, for a late replay. The agent gets the same code as in the
// idle state, and the log tells of the foul-up.
uint32_t CFG_EditConfigReqMsgOnInvalid(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_SSN_FSM_FOULUP,
             "[ConfigTemplate]:Recevice Config Template original request message in invalid session state, ssnid = %u.",
             CfgiHead(pstMsg)->usSessionId);
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_EDITCONFIG_REQ_ON_IDLE, pstLocal, ppstRsp);
}

uint32_t CFG_EditConfigTerRspOnInvalidState(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                                            uint32_t uiResult)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // If the queue or the waiting request is not found, there is nobody to answer: the code is
    // returned and no response is made.
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_GetMsgContext(usQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    // Built from the waiting request, not from the message that came in, and therefore before that
    // request is removed from its queue.
    uint32_t uiRet = CFG_CreateCommRspMsg(pstContext->pMsg, uiResult, pstLocal, ppstRsp);
    uint32_t uiDeleted = CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    // A failure to build the response outranks a failure to remove the request.
    return uiRet ? uiRet : uiDeleted;
}

uint32_t CFG_EditConfigOrgReqInsertQueue(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Turns a failure into an answer. Once the response exists the result is CFG_OK, since the
    // refusal is in the response; an error is returned when even that cannot be built.
    auto Answer = [&](uint32_t uiResult) {
        *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
        return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgTakeInfo");
    };
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    CFG_SESSION_CB *pstSession = nullptr;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = DEP_GetSession(stHead.usSessionId, &pstSession))
        return Answer(Fail(uiRet, "GetSession"));
    // The queue is chosen by the session's LR and VR, not by the session itself.
    if (uint32_t uiRet = CFG_GetEditPipeQueueID(pstSession->uiLrId, pstSession->uiVrId, pstLocal, &usQueueId))
        return Answer(Fail(uiRet, "EditPipeQueue"));
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (stHead.usFlag & CFG_EDITFLAG_REPLAYED) {
        // The pipeline runs its head in place. Requests from other queues have left theirs.
        CFG_GetFirstMsgContextFromQueue(usQueueId, pstLocal, &pstContext);
        // Session and transaction number must both match the head; then the request is this very
        // entry and is marked to stay. Inserting it again would queue it twice.
        if (pstContext && pstContext->usSessionId == stHead.usSessionId &&
            pstContext->uiTransNo == MsgTransNo(pstMsg)) {
            pstContext->uiKeepInQueue = 1;
            return CFG_OK;
        }
    }
    // A parked request gets 3600000 ms, one hour; an edit that is under way gets 1800000 ms, half
    // of that.
    uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, CFG_EDIT_PARK_MS, &pstContext);
    return uiRet ? Answer(Fail(uiRet, "Insert2Queue")) : CFG_OK;
}

// ---- The edit's environment

uint32_t CFG_CreateCfgEditEnv(uint8_t ucConflict, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                              CFG_WAIT_MSG_BUF **ppstContext, CFG_EDIT_CONTEXT **ppstEdit, uint16_t *pusQueueID)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "DepGetSession");
    if (uint32_t uiRet = CfgWFlowCreate(pstLocal, pstSession->apWorkFlow, CFG_WFLOW_TYPE_EDIT, usSessionId))
        return Fail(uiRet, "WFlowCreate");
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, pusQueueID))
        return Fail(uiRet, "GetWaitQueue");
    // Remembered so that a failure below takes back a candidate made here, but leaves one that
    // already held earlier edits.
    bool bNewCdb = pstSession->uiCandidateConfigDataID == CFG_DB_NONE;
    if (uint32_t uiRet = bNewCdb ? CreateCandidate(pstSession, ucConflict == 1, pstLocal) : CFG_OK)
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, *pusQueueID, CFG_EDIT_WAIT_MS, &pstContext);
    auto *pstEdit = uiRet ? nullptr : NewBlock<CFG_EDIT_CONTEXT>(pstLocal);
    // Reached when either the queueing or the allocation failed. The destructor is not attached
    // yet, so a new candidate must be dropped by hand; the queue entry exists only in the
    // allocation case.
    if (!pstEdit) {
        if (bNewCdb)
            CFG_DeleteCDBFromSession(usSessionId, pstLocal);
        if (uiRet)
            return Fail(uiRet, "Insert2Queue");
        CFG_DeleteMsgFromQueueByContext(*pusQueueID, pstContext, pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCfgEditContext");
    }
    InitContext(*pstEdit, usSessionId);
    // In one-stage mode a candidate made for this request goes when the context does. In other
    // modes the mark is not set, and the candidate outlives the edit.
    if (pstSession->usEMode == CFG_EFFECT_1STAGE) {
        CFG_DEBUG("Set DelCDBWithContext to edit context\r\n");
        pstEdit->usDeleteCdb = bNewCdb;
    }
    // Data and destructor belong together: EditOf uses this function to recognise an edit's data,
    // and from here on the message context releases it.
    pstContext->pUserData = pstEdit;
    pstContext->pfnDestroy = CFG_DeleteCfgEditContext;
    if (g_stCmfMonitor.bTrackOn)
        TRACK_InsertTransNode(usSessionId, pstContext->uiTransNo);
    // The result is not used: a failure is logged inside, and the edit goes on without it.
    if (pstMsg->ucMsgType != CFG_CFGI_DISCARD_EDIT)
        CFG_BeginCdbForEditDB(pstContext->uiTransNo, pstSession, pstLocal);
    *ppstContext = pstContext;
    *ppstEdit = pstEdit;
    return CFG_OK;
}

bool CFG_IsNeedCacheOldSessionConfigID(uint16_t usSessionId, const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    // Starts at a value that matches neither policy tested below.
    uint32_t uiPolicy = UINT32_MAX;
    if (pstSession->usAgentType != CFG_AGENT_CLI || CFG_IsEditConfigLock(usSessionId, pstLocal) ||
        CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_KEEP_CONFIG_ID, pstLocal))
        return false;
    // Policy 0 keeps the identifier in every mode, policy 1 except in one-stage mode, other values
    // not at all. Example: policy 1 with CFG_EFFECT_1STAGE gives false.
    return uiPolicy == 0 || (uiPolicy == 1 && pstSession->usEMode != CFG_EFFECT_1STAGE);
}

uint32_t CFG_BeginCdbForEditDB(uint32_t uiTransNo, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstSession->usSsnId;
    // Other sessions have no edit database to begin, which counts as success.
    if (pstSession->uiAgentCompType != PLT_TYPE_NETCONF || pstSession->uiExtendValue != EDITS_BY_YANG) {
        CFG_DEBUG("Ssnid(%u) is not ncf yang session,edittransid = 0x%x.", usSessionId, uiTransNo);
        return CFG_OK;
    }
    // A further message of the same transaction goes on with the database that it has. Both tests
    // are needed, as the number may match while no database exists.
    if (pstSession->uiLastTransID == uiTransNo && pstSession->uiEditDBID != CFG_DB_NONE)
        return CFG_OK;
    uint32_t uiRet = DEP_EDITDB_BeginNewCDBForSession(usSessionId, pstLocal);
    CFG_DEBUG("CFG_TryBeginCdbForEditDB for session(%u), ret = 0x%x", usSessionId, uiRet);
    // The transaction number is stored on success alone, so after a failure the next call with the
    // same number tries again.
    if (uiRet)
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet,
                                 "Failed to begin cdb for edit db,with session(%u) edittransid(0x%x)", usSessionId,
                                 uiTransNo);
    else
        pstSession->uiLastTransID = uiTransNo;
    return uiRet;
}

uint32_t CFG_CreateCfgEditEnvFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint8_t ucConflict,
                                  CFG_SESSION_CB *pstSession, uint32_t uiSsnFlags, uint32_t uiResult, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = CFG_CreateEditConfigRspOnReady(pstMsg, uiResult, pstLocal, ppstRsp))
        return Fail(uiRet, "CreateEditRsp");
    // Besides a conflict, the failure must be this one code before the answer is marked; other
    // failures go out plain.
    if (!ucConflict || uiResult != CFG_ERR_NAME2INDEXFAILED)
        return CFG_OK;
    uint16_t &usFlag = CfgiHead(*ppstRsp)->usFlag;
    // Who caused the conflict is read from the flags that the admission reported, whereas ONEPHASE
    // below comes from the live session.
    usFlag |= uiSsnFlags & CFG_SSNFLAG_CHANGED_BY_USER ? CFG_RSPFLAG_CONFLICT_USER : CFG_RSPFLAG_CONFLICT;
    if (pstSession->uiSsnFlags & CFG_SSNFLAG_ONEPHASE)
        usFlag |= CFG_RSPFLAG_COMMIT_NOW;
    return CFG_OK;
}

uint32_t CFG_EditConfig_InitRootObj(DMS_MSG *pstMsg, CFG_EDIT_CONTEXT *pstEdit, uint16_t, DMS_MSG **,
                                    CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstEdit->usSessionId;
    uint32_t uiTransNo = MsgTransNo(pstMsg), uiRootObjId = 0;
    if (uint32_t uiRet = DEP_ObjDepGetFatherIdByTransNum(usSessionId, uiTransNo, &uiRootObjId, pstLocal)) {
        CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstMsg, uiRet, reinterpret_cast<uintptr_t>(pstEdit));
        return Fail(uiRet, "DepGetFather");
    }
    // A nonzero father means that an earlier message of this transaction made the root already. It
    // is used again, so that all the commands end up under one father.
    if (uiRootObjId) { // the request goes on with more commands
        DEP_OBJ_ITER *pstIter = DEP_ObjCBGetThisObjIG(usSessionId, uiRootObjId, pstLocal);
        if (!pstIter)
            return Fail(CFG_ERR_IG_NOT_EXIST, "GetThisObjIG");
        DEP_ObjIterSetPriType(pstIter, 1);
    } else {
        // Masks out the single option bit: a header flag of 0x404 gives 4, and 0x400 gives 0.
        uint32_t uiIterFlag = CfgiHead(pstMsg)->usFlag & CFG_EDITFLAG_ITER;
        if (uint32_t uiRet = CFG_AllocFatherObj(usSessionId, uiTransNo, uiIterFlag, &uiRootObjId, pstLocal))
            return Fail(uiRet, "AllocFather");
        // These belong to the request before this one. They are cleared for a new root, but a
        // request that goes on keeps them.
        DEP_AggreBlockCmdIdInfoDestroy(usSessionId);
        DEP_SetSessionLastCmdObjId(usSessionId, 0);
    }
    pstEdit->uiRootObjId = uiRootObjId;
    return CFG_OK;
}

void CFG_DeleteCfgEditContext(void *pvEdit, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstEdit = static_cast<CFG_EDIT_CONTEXT *>(pvEdit);
    if (!pstEdit) {
        Fail(CFG_ERR_PARA_NULLPTR, "pstEdit");
        return;
    }
    uint16_t usSessionId = pstEdit->usSessionId;
    Uint32KeyPtrValue_UnInit(&pstEdit->stClassRelMap);
    // The counterpart of the stop in IsPrepared.
    CFG_ReStartUserLockTimer(usSessionId, pstLocal);
    DLL_FreeAll(&pstEdit->stInfoCodeList, nullptr);
    FreeBlock(pstEdit->pstVrArray);
    // The session may be gone before its last context, so it is looked up before the candidate is
    // dropped and again before its flags are touched.
    if (pstEdit->usDeleteCdb && DEP_GetSessionCB(usSessionId)) {
        CFG_DEBUG("\r\nOnePhase: Delete CDB For EditConfig Org Requst!\r\n");
        DropCandidate(usSessionId, pstLocal);
    }
    // Lets the session's next edit through; until then IsSettled parks it.
    if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId))
        pstSession->uiSsnFlags &= ~CFG_SSNFLAG_COMMITTING;
    FreeBlock(pstEdit);
}

uint32_t CFG_GetRspMsgEnv(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext,
                          uint16_t *pusQueueID)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, pusQueueID))
        return uiRet;
    // The message type has to match as well as session and transaction number, which is stricter
    // than the lookup in CFG_EditConfigTerRspOnInvalidState.
    return CFG_GetMsgContextByType(*pusQueueID, usSessionId, MsgTransNo(pstMsg), pstMsg->ucMsgType, pstLocal,
                                   ppstContext);
}
