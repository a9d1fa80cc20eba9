/*
 * Carries an edit through the templates as a chain of messages held together by the session state.
 * CFG_StartTmpltProcess asks the DBMS for a buildrun, the answer makes CFG_EditConfigNotify start
 * a replay at a partner, and the end of the replay sends the DBMS a second request before the edit
 * is closed. During the replay the outer edit's context waits in the template queue, while the
 * replay's own edits run through the ordinary handlers and the session state is mapped back
 * afterwards. A failed answer or a time-out normally leads to undoing the whole outer edit.
 */
#include "commit/edit/template_edit.h"

#include <utility>

#include "commit/edit/edit_end.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_rollback.h"
#include "debug/trace/operation_trace.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "platform/log/trace_record.h"
#include "session/create_session.h"
#include "session/session.h"

namespace
{

// Type of the block in the notify message that carries both uiLrId and uiVrId.
constexpr uint16_t BLOCK_DOMAIN = 125;
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);

// The replay's edits are handled like any other; afterwards the session is back among the states
// that belong to the outer edit.
struct StateMap {
    uint16_t usFrom, usTo;
};
// The ordinary handlers leave a plain state behind, and each is paired here with its replay
// counterpart: EDITCONFIG_DECOMPOSE, for example, becomes EDIT_CONFIG_NOTIFY_DECOMPOSE. The rows
// that map a state to itself accept a session that is already in place. A state without a row
// counts as a foul-up.
constexpr StateMap REPLAY_STATES[] = {
    {CFG_SESSION_STATE_READY, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY},
    {CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY},
    {CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE},
    {CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE},
    {CFG_SESSION_STATE_EDITCONFIG_ROLLBACK, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK},
    {CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK},
};

// Looks up the current state in REPLAY_STATES and updates the session only when the target
// differs. szFormat must take two numbers, the session id and then the state.
uint32_t BackToReplay(uint16_t usSessionId, const char *szFormat, CFG_LOCAL_DATA *pstLocal)
{
    // FAILOVER has no row in the table, so if the state cannot be read the call ends in the error
    // below.
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(usSessionId, &usState, pstLocal);
    for (const StateMap &stMap : REPLAY_STATES)
        if (stMap.usFrom == usState)
            return stMap.usTo == usState ? CFG_OK : CFG_UpdateSessionState(usSessionId, stMap.usTo, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_SSN_FSM_FOULUP, szFormat, usSessionId, usState);
    return Fail(CFG_ERR_SSN_FSM_FOULUP, "InvalidSsnState");
}

// A request for the edit to a partner, with its blocks.
uint32_t Send(const CFG_WAIT_MSG_BUF *pstContext, uint8_t ucMsgType, uint16_t usBlockNum, const void *pvBlocks,
              uint32_t uiLen, uint32_t uiReceiver, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = ucMsgType;
    stHead.usSessionId = pstContext->usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = usBlockNum;
    stHead.usTransType = CFG_EDIT_MODE_ALL;
    stHead.usDataLen = static_cast<uint16_t>(uiLen);
    // The blocks lie directly behind the header. uiLen counts their bytes without the header and
    // must fit the 16 bits of usDataLen.
    memcpy(&stHead + 1, pvBlocks, uiLen);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstMsg, 0, 0);
    return CFG_MsgSend(uiReceiver, pstMsg, pstLocal);
}

// The length covers what follows the block head, not the head itself: 4 for one number, 8 for the
// two numbers of the domain block.
CFG_CFGI_BLOCK Head(uint16_t usType, uint32_t uiLen)
{
    CFG_CFGI_BLOCK stHead;
    stHead.usType = usType;
    stHead.usLen = static_cast<uint16_t>(uiLen);
    return stHead;
}

// Into a new state with a request to the DBMS; without the request the old state stays.
uint32_t Generate(CFG_WAIT_MSG_BUF *pstContext, uint16_t usState, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId, usOld = CFG_SESSION_STATE_READY;
    CFG_GetSessionState(usSessionId, &usOld, pstLocal);
    // The state changes before the request goes out, because CFG_GenCDBBdrRspProc refuses an
    // answer that finds the session in a state it does not expect.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, usState, pstLocal))
        return Fail(uiRet, "UpdateSession");
    uint32_t uiRet = CFG_MakeAndSendGenCDBBuildrunMsg(pstContext, uiKind, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // The result of stepping back is ignored so that the caller gets the reason why the request
    // failed.
    CFG_UpdateSessionState(usSessionId, usOld, pstLocal);
    return Fail(uiRet, "GenCdbBuildrun");
}

// The edit as a whole has failed: undo it, or end it when that is not possible.
uint32_t UndoAll(uint32_t uiRet, uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
                 DMS_MSG **ppstRsp)
{
    SetEditMode(pstContext, CFG_EDIT_MODE_ALL);
    // CFG_OK means that the undoing is under way and the request is answered later. Otherwise the
    // edit ends here with the first failure, uiRet, and not with uiStart.
    uint32_t uiStart = CFG_StartEditConfigRollBack(pstContext, EditOf(pstContext), uiRet, pstLocal);
    if (uiStart == CFG_OK)
        return CFG_OK;
    uint16_t usEffectMode = CFG_EFFECT_2STAGE;
    DEP_SessionGetEffectModeBySessId(pstContext->usSessionId, &usEffectMode);
    return CFG_EditConfigOnDecomposeExit(uiRet, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);
}

// Closes the edit through the exit that ordinary decomposing uses. It serves the successful end
// and also contexts without an edit, where there is nothing to undo.
uint32_t End(uint32_t uiRet, uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
             DMS_MSG **ppstRsp)
{
    // Two-stage is the value that stands if the session's mode cannot be read.
    uint16_t usEffectMode = CFG_EFFECT_2STAGE;
    DEP_SessionGetEffectModeBySessId(pstContext->usSessionId, &usEffectMode);
    return CFG_EditConfigOnDecomposeExit(uiRet, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);
}

// The outer edit's context moves to usTemplate when the replay starts and to usWait when it is
// over, so a handler has to search the queue that fits the phase.
struct Queues {
    uint16_t usWait = CFG_QUEUE_NONE, usTemplate = CFG_QUEUE_NONE;
};
// Both queues are found through the domain of the session. On failure usWait may already be
// filled, so the contents count only after CFG_OK.
uint32_t GetQueues(uint16_t usSessionId, Queues *pstQueues, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &pstQueues->usWait))
        return Fail(uiRet, "GetWaitQ");
    return Report(CFG_GetEditTmpltQueueID(uiLrID, uiVrID, pstLocal, &pstQueues->usTemplate), "GetTmpltQ");
}

// The edit waits among the others again, with the wish to commit at once that it had.
uint32_t EndReplay(uint16_t usSessionId, uint32_t uiTransNo, Queues *pstQueues, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = GetQueues(usSessionId, pstQueues, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_MoveMsgContext(usSessionId, uiTransNo, CFG_EDIT_WAIT_MS, pstQueues->usTemplate,
                                            pstQueues->usWait, pstLocal))
        return Fail(uiRet, "MoveContext");
    // The reverse of the call in CFG_GenCDBBdrRspProc, with the two flags swapped. It comes after
    // the move, so a failed move leaves the flags as they were during the replay.
    DEP_SessionBitReserve(usSessionId, CFG_SSNFLAG_SAVED_ONEPHASE, CFG_SSNFLAG_ONEPHASE);
    return CFG_OK;
}

} // namespace

// ---- Whether and how it begins

bool CFG_IsNeedGenCdbBdr(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Excluding template edits keeps the replay from starting a replay of its own for every edit
    // it sends. Sessions numbered below MaxDefSsnNum do not take part either.
    return pstContext->usSessionId >= pstLocal->MaxDefSsnNum && pstLocal->DbmsState == CFG_PARTNER_DATA_READY &&
           !IsTemplateEdit(pstContext->pMsg) && DEP_IsVsSupportTmplt(pstContext->uiLrId, pstContext->uiVrId) &&
           !CFG_IsBuildrunRestoreSessionOnLsStart(pstContext->usSessionId, pstLocal);
}

// CFG_OK alone does not mean that anything was started. With *puiStarted 0 there is nothing for
// the templates to do and the caller goes on itself; with 1 the edit now waits for the DBMS. An
// error leaves *puiStarted at 0.
uint32_t CFG_StartTmpltProcess(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiStarted, CFG_LOCAL_DATA *pstLocal)
{
    *puiStarted = 0;
    const CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    // The null test has to come first because the last condition reads the root object. An edit
    // with no atoms below its root skips the templates.
    if (!pstEdit || !CFG_IsNeedGenCdbBdr(pstContext, pstLocal) ||
        !DEP_AtomDepIsAtomExistByRootObj(pstContext->usSessionId, pstEdit->uiRootObjId))
        return CFG_OK;
    uint32_t uiRet = Generate(pstContext, CFG_SESSION_STATE_GEN_CDB_BUILDRUN, CFG_GEN_CDB_EDIT, pstLocal);
    *puiStarted = uiRet == CFG_OK;
    return uiRet;
}

// Used twice for one edit: with CFG_GEN_CDB_EDIT before the replay and with CFG_GEN_CDB_TEMPLATE
// after it. Both answers arrive in CFG_GenCDBBdrRspProc, which tells them apart by the session
// state.
uint32_t CFG_MakeAndSendGenCDBBuildrunMsg(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal)
{
    CFG_GEN_CDB_BLOCK stBlock = {Head(CFG_BLOCK_GEN_CDB, sizeof(uiKind)), uiKind};
    return Send(pstContext, CFG_CFGI_BUILDRUN, 1, &stBlock, sizeof(stBlock), pstLocal->uiDbmsCid, pstLocal);
}

uint32_t CFG_MakeAndSendEditConfigNotifyMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(pstContext->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    constexpr uint32_t NUMBER = sizeof(uint32_t);
    // Three blocks lie one behind the other: user level, user group, and the domain with its two
    // ids. The block count given to Send below has to match this layout.
    CFG_EDIT_NOTIFY_BODY stBody = {Head(CFG_SSN_BLOCK_USER_LEVEL, NUMBER),
                                   pstSession->uiUserLevel,
                                   Head(CFG_SSN_BLOCK_USER_GROUP, NUMBER),
                                   pstSession->uiUserGroupId,
                                   Head(BLOCK_DOMAIN, 2 * NUMBER),
                                   pstSession->uiLrId,
                                   pstSession->uiVrId};
    return Send(pstContext, CFG_CFGI_EDIT_NOTIFY, 3, &stBody, sizeof(stBody), CFG_GetPartnerCompCliPid(pstLocal),
                pstLocal);
}

// ---- Answers of the DBMS

uint32_t CFG_GenCDBBdrRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Only the final answer moves the edit on; anything earlier is accepted and dropped.
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_TER_RSP)
        return CFG_OK;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(usSessionId, &usState, pstLocal);
    // One handler serves three waits: for the first buildrun, for the buildrun after the replay,
    // and for the DBMS to undo its part.
    if (usState != CFG_SESSION_STATE_GEN_CDB_BUILDRUN && usState != CFG_SESSION_STATE_EDITCONFIG_ROLLBACK &&
        usState != CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN)
        return Fail(CFG_ERR_SSN_FSM_FOULUP, "InvalidSsnState");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "GetMsgContex");
    if (!EditOf(pstContext))
        return End(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, usQueueId, pstContext, pstLocal, ppstRsp);
    // This comes before the result is looked at, since a failure reported by the DBMS must not
    // stop an undoing that is already running.
    if (usState == CFG_SESSION_STATE_EDITCONFIG_ROLLBACK)
        return CFG_EditConfigProcCdbBdrRollbackRsp(pstMsg, pstContext, usQueueId, ppstRsp, pstLocal);

    uint32_t uiRet = CFG_GetMessageResult(pstMsg);
    // The buildrun after the replay was the last step, so success here ends the edit.
    if (uiRet == CFG_OK && usState == CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN)
        return End(CFG_OK, usQueueId, pstContext, pstLocal, ppstRsp);
    // What remains is success in GEN_CDB_BUILDRUN, from which the replay starts.
    if (uiRet == CFG_OK) {
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstMsg, 1, 0);
        // The replayed edits must not commit; the outer one may.
        DEP_SessionBitReserve(usSessionId, CFG_SSNFLAG_ONEPHASE, CFG_SSNFLAG_SAVED_ONEPHASE);
        uiRet = CFG_EditConfigNotify(pstMsg, pstLocal, ppstRsp);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Failures of the DBMS and of starting the replay meet here. The code is noted in the context
    // before the undoing begins.
    CFG_SetInfoCode2MsgContext(pstContext, EditOf(pstContext), uiRet, pstLocal);
    return UndoAll(uiRet, usQueueId, pstContext, pstLocal, ppstRsp);
}

uint32_t CFG_EditConfigProcCdbBdrRollbackRsp(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueID,
                                             DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstEdit)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "pUserData");
    // Reads the mark and clears it in one step, so one request lets one answer through: the first
    // finds it set, a second finds 0 and is refused.
    if (!std::exchange(pstEdit->uiUndoTold, 0)) // late, to the request whose time-out began the undoing
        return Fail(CFG_ERR_SSN_FSM_FOULUP, "InvalidSsnState");
    uint16_t usSessionId = pstContext->usSessionId;
    // A failure is logged and then passed over, because the undoing on this side has to finish
    // regardless of what the DBMS managed.
    if (uint32_t uiRet = CFG_GetMessageResult(pstMsg)) {
        Fail(uiRet, "CdbBdrRobackRsp");
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet,
                                 "Dbms rollback cdb buildrun rsp with err(ssid:0x%x, transid:0x%x).", usSessionId,
                                 pstContext->uiTransNo);
    }
    DEP_SessionClearRollBackAtomDep(usSessionId);
    return CFG_ContinueEditOnRollback(pstContext, pstEdit, usQueueID, ppstRsp, pstLocal);
}

// The command line replays what the templates make of the edit.
uint32_t CFG_EditConfigNotify(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "GetMsgContex");
    Queues queues;
    // The queues are looked up before the state changes, so a failure here leaves the session as
    // it was.
    if (uint32_t uiRet = GetQueues(usSessionId, &queues, pstLocal))
        return uiRet;
    // The session must already be in the replay state when the partner sends its first edit, hence
    // the update before the message.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY, pstLocal))
        return Fail(uiRet, "UpdateSession");
    if (uint32_t uiRet = CFG_MakeAndSendEditConfigNotifyMsg(pstContext, pstLocal))
        return Fail(uiRet, "SendNotify");
    // From here on the context is in the template queue with a fresh waiting time.
    // CFG_EditConfigNotifyMidRspOnNotify and EndReplay look for it there.
    return Report(CFG_MoveMsgContext(usSessionId, pstContext->uiTransNo, CFG_EDIT_WAIT_MS, usQueueId, queues.usTemplate,
                                     pstLocal),
                  "MoveContext");
}

// ---- The replay's own edits

uint32_t CFG_EditConfigOrgReqOnNotify(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Edits from outside the replay are queued, so that they do not mix with the one in progress.
    if (!IsTemplateEdit(pstMsg))
        return CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, ppstRsp);
    // Taken out before the ordinary handler runs; the message is not read again after that call.
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiRet = CFG_EditConfigOrgReqOnReady(pstMsg, pstLocal, ppstRsp);
    uint32_t uiBack = BackToReplay(usSessionId,
                                   "[ConfigTemplate]: Config Template original request messagegoto a invalid session "
                                   "state, ssnid = %u, state = %u.",
                                   pstLocal);
    // A session in an unexpected state outweighs the edit's own result, which is returned only
    // when mapping back succeeded.
    return uiBack ? uiBack : uiRet;
}

// If the ordinary handler has finished the replayed edit and left the session READY, mapping back
// makes it EDIT_CONFIG_NOTIFY, ready for the replay's next edit. If decomposing still runs, the
// session stays in the replay's decompose state.
uint32_t CFG_EditConfigTerRspOnNotifyDecompose(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiRet = CFG_EditConfigTerRspOnDecompose(pstMsg, pstLocal, ppstRsp);
    uint32_t uiBack = BackToReplay(usSessionId,
                                   "[ConfigTemplate]: Config Template terminal response messagegoto a invalid session "
                                   "state, ssnid = %u, state = %u.",
                                   pstLocal);
    return uiBack ? uiBack : uiRet;
}

uint32_t CFG_EditConfigMidRspOnNotifyDecompose(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The state is not mapped back here, so this relies on the ordinary handler leaving it alone.
    return CFG_EditConfigMidRspOnDecompose(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_EditConfigReqMsgOnNotifyRollBack(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usQueueId = CFG_QUEUE_NONE;
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    bool bOwn = IsOwnId(uiSender, pstLocal);
    // A message from ourselves is the next slice of the undoing and must pass. A new replay edit
    // from the partner has no place while an earlier one is being undone, so it is answered with
    // an error instead of being parked.
    if (!bOwn && IsTemplateEdit(pstMsg)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_SSN_FSM_FOULUP,
                 "[ConfigTemplate]:Recevice Config Template original request messagein invalid session state, ssnid = "
                 "%u, state = %u.",
                 usSessionId, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK);
        return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_SSN_FSM_FOULUP, pstLocal, ppstRsp);
    }
    // Failing to find the context is no error here, it just leaves the mode unchanged. For a
    // replayed edit the mode becomes COMMAND, in contrast to the ALL that UndoAll sets for the
    // outer edit.
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (CFG_GetRspMsgEnv(pstMsg, pstLocal, &pstContext, &usQueueId) == CFG_OK && IsTemplateEdit(pstContext->pMsg))
        SetEditMode(pstContext, CFG_EDIT_MODE_COMMAND);
    uint32_t uiRet = CFG_EditConfigReqMsgOnRollBack(pstMsg, pstLocal, ppstRsp);
    // A foul-up is only logged here; the caller gets the result of the undoing.
    BackToReplay(usSessionId,
                 "[ConfigTemplate]:EditConfigReqMsgOnNotifyRollBack invalid session state, ssnid = %u, state = %u.",
                 pstLocal);
    return uiRet;
}

// ---- The end of the replay

uint32_t CFG_EditConfigNotifyTerRspOnNotify(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Queues queues;
    // The replay is over whether it succeeded or not, so the context goes back and the commit flag
    // is restored before the result is examined.
    if (uint32_t uiRet = EndReplay(usSessionId, MsgTransNo(pstMsg), &queues, pstLocal))
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // EndReplay has just moved the context, so it has to be looked up in the wait queue and no
    // longer in the template queue.
    if (uint32_t uiRet = CFG_GetMsgContext(queues.usWait, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContex");
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstMsg, 1, 0);

    // uiRet first holds the partner's result and, if that is good, the result of the second
    // request to the DBMS. Both kinds of failure share the path below.
    uint32_t uiRet = CFG_GetMessageResult(pstMsg);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet,
                 "[ConfigTemplate]:Config Template notify terminal response message return not OKssnid = %u.",
                 usSessionId);
    else
        uiRet = Generate(pstContext, CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN, CFG_GEN_CDB_TEMPLATE, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    if (!EditOf(pstContext))
        return End(uiRet, queues.usWait, pstContext, pstLocal, ppstRsp);
    // A reason supplied by the partner is preferred. Without a block, or when its code is 0, as
    // can happen when only the request to the DBMS failed, uiRet is noted instead.
    const CFG_INFO_BLOCK *pstInfo = FindInfoBlock(pstMsg);
    if (pstInfo && pstInfo->stResult.uiRetCode)
        CFG_InsertInfoCode2List(pstInfo, pstContext, pstLocal);
    else
        NoteRequestFailure(pstContext, uiRet, pstLocal);
    return UndoAll(uiRet, queues.usWait, pstContext, pstLocal, ppstRsp);
}

uint32_t CFG_EditConfigNotifyMidRspOnNotify(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Queues queues;
    if (uint32_t uiRet = GetQueues(usSessionId, &queues, pstLocal))
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The replay is still running, so the context is in the template queue. Each such sign of life
    // restarts its waiting time with CFG_EDIT_WAIT_MS.
    if (uint32_t uiRet = CFG_GetMsgContext(queues.usTemplate, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    CFG_DEBUG("CFG_EditConfigNotifyTerRspOnNotify will restart a timer");
    return Report(CFG_AdjustMsgTimeout(pstContext, CFG_EDIT_WAIT_MS, pstLocal), "AdjustTmr4Edit");
}

// ---- Silence

bool WaitsForTemplates(const CFG_SESSION_CB &stSession, const CFG_WAIT_MSG_BUF *pstContext)
{
    // This is a range test, so it depends on the numeric order of the states: a new one placed
    // between these two is covered as well. The replay's own edits are left out because they have
    // contexts of their own.
    return stSession.usState >= CFG_SESSION_STATE_GEN_CDB_BUILDRUN &&
           stSession.usState <= CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN && !IsTemplateEdit(pstContext->pMsg);
}

uint32_t TemplatesTimedOut(const CFG_SESSION_CB &stSession, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stSession.usSsnId;
    if (stSession.usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE ||
        stSession.usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK)
        return CFG_AdjustEditMsgTimeout(pstContext, pstLocal); // an edit of the replay has to end first
    // In this state the context is in the template queue and the commit flag is set aside. Both
    // are put back before the undoing starts.
    if (stSession.usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY) {
        Queues queues;
        if (uint32_t uiRet = EndReplay(usSessionId, pstContext->uiTransNo, &queues, pstLocal))
            return uiRet;
    }
    NoteRequestFailure(pstContext, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    SetEditMode(pstContext, CFG_EDIT_MODE_ALL);
    // Unlike in UndoAll there is no response to fill in, so a failure to start is handed to the
    // caller.
    return CFG_StartEditConfigRollBack(pstContext, EditOf(pstContext), CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
}

bool IsLateReplay(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiRootObjId = 0;
    // All conditions must hold: a replay edit whose transaction is the session's last, and a
    // lookup that succeeds yet yields root object 0. A failed lookup therefore gives false.
    return IsTemplateEdit(pstMsg) && DEP_ObjDepIsLastTransNum(usSessionId, MsgTransNo(pstMsg)) &&
           !DEP_ObjDepGetFatherIdByTransNum(usSessionId, MsgTransNo(pstMsg), &uiRootObjId, pstLocal) && !uiRootObjId;
}
