/*
 * Takes the ECM peer's answers to an edit and brings the edit to its end: it goes on with the next
 * object, is undone, is answered, or is committed. Decompose judges a final answer and tells
 * whether somebody else continues the edit. If nobody does, the session is set to READY, and Exit
 * settles session and locks before it chooses between answering and committing. The wait context
 * carries the request and the edit through all these steps; once it is deleted from its queue,
 * nothing may read it. An edit whose peer stays silent comes in through the timeout handler, which
 * starts a rollback or puts the session to rest itself.
 */
#include "commit/edit/edit_end.h"

#include <algorithm>
#include <utility>

#include "checkpoint/control_block.h"
#include "commit/commit_request.h"
#include "commit/commit_timeout.h"
#include "commit/edit/command_object.h"
#include "commit/edit/edit_flow.h"
#include "commit/edit/edit_limit.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_rollback.h"
#include "commit/edit/template_edit.h"
#include "debug/trace/inner_config_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/config_policy.h"
#include "frame/state/perf_trace.h"
#include "platform/log/mass_log.h"
#include "platform/log/trace_record.h"
#include "platform/model/owner.h"
#include "session/candidate.h"
#include "session/delete_session.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t ERR_COMMIT_IN_LOAD = 0x00801FC2; // a command that commits at once, in a load that may be undone
constexpr uint32_t DATA_MISSING = 16;               // kind of an error
constexpr uint32_t COMMIT_MSG_TYPE = 17;

// During a start the command line's edits go into the running database at once; applications read
// it when they come.
bool IsStarting(const CFG_LOCAL_DATA *pstLocal)
{
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT:
    case CFG_COMP_STATE_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_DEVICE_RESTORE:
    case CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT:
        return true;
    // Every other state takes the ordinary commit path, even when the edit has just been found fit
    // to commit at once.
    default:
        return false;
    }
}

// Class and operation of a request's first command, for logs; zeros when it has none.
DEP_OBJ_BLOCK FirstCommand(const DMS_MSG *pstMsg)
{
    DEP_OBJ_BLOCK stCmd{};
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // The copy is limited both by the local struct and by the block's head plus usLen, so a short
    // block leaves the remaining fields zero and a long one is cut off.
    if (CFG_GetBlockHeader(pstMsg, 0, &pstBlock) == CFG_OK && pstBlock)
        memcpy(&stCmd, pstBlock, std::min<size_t>(sizeof(stCmd), sizeof(*pstBlock) + pstBlock->usLen));
    return stCmd;
}

// One node with a return code other than zero is enough; an empty list means no failure.
// CommitWhileStarting uses it to choose the detailed answer instead of a plain OK.
bool HasFailure(const CFG_EDIT_CONTEXT &stEdit)
{
    for (const CFG_INFO_CODE_NODE &stNode : ListOf<CFG_INFO_CODE_NODE>(stEdit.stInfoCodeList))
        if (stNode.pstInfo->stResult.uiRetCode)
            return true;
    return false;
}

// An edit that ends, with all that the steps of its end need.
struct Exit {
    // CFG_OK, CFG_INFO_EDIT_DISCARDED or an error. Failure() treats a discard as success, whereas
    // CommitsAtOnce() accepts CFG_OK alone.
    uint32_t uiResult;
    uint16_t usEffectMode, usQueueId;
    CFG_LOCAL_DATA *pstLocal;
    CFG_WAIT_MSG_BUF *pstContext;
    DMS_MSG **ppstRsp;
    // The ids stay at these values until Settle has read them from the request, so Settle has to
    // run before anything that uses them.
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiInvalid = 1; // the edit has left nothing
    // Set near the end of Settle. Answer, Commit and CommitsAtOnce dereference it without a check,
    // so they may run only after Settle has returned null.
    CFG_SESSION_CB *pstSession = nullptr;

    // Each caller makes this its last use of pstContext, since the answer and the lock steps still
    // read the request in it.
    uint32_t Delete() { return CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal); }
    // Ends the edit with an error. The client learns uiRet from the answer; the return value tells
    // only whether that answer could be built, so it can be CFG_OK for a refused edit.
    uint32_t Refuse(uint32_t uiRet, const char *szItem)
    {
        Fail(uiRet, szItem);
        uint32_t uiAnswer = CFG_CreateEditConfigRspOnReady(pstContext->pMsg, uiRet, pstLocal, ppstRsp);
        Delete();
        return uiAnswer;
    }

    // Brings session and locks back to rest, and removes an edit of which nothing is left. Null, or
    // what failed.
    const char *Settle(uint32_t *puiRet)
    {
        CFG_EDIT_CONTEXT &stEdit = *EditOf(pstContext);
        // Everything below depends on these ids. When they cannot be read, Settle stops before it
        // has touched session, locks or edit data.
        if ((*puiRet = CFG_GetMsgSysEnv(pstContext->pMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal)))
            return "GetMsgSysEnv";
        DEP_SessionClearRollBackAtomDep(usSessionId);
        *puiRet = DEP_SessionUpdateActiveVrToDomainVr(usSessionId, pstLocal);
        // The lock is released before the result of the update above is looked at; otherwise a
        // failed update would leave it held. When both fail, the update's error is the one
        // reported.
        uint32_t uiUnlock = CFG_EditconfigUnLock(pstContext, usEffectMode, uiLrID, uiVrID, pstLocal);
        if (*puiRet)
            return "DepUpdateActive";
        if ((*puiRet = uiUnlock))
            return "Editconfig";
        if ((*puiRet = CFG_ObjCBIsInvalidRoot(usSessionId, stEdit.uiRootObjId, &uiInvalid, pstLocal)))
            return "ObjCBIsInvalid";
        // A successful edit whose last command object is a dependent one keeps its tree even if
        // nothing valid is in it. After a failure or a discard the exception does not apply.
        bool bCursor =
            uiResult == CFG_OK && DEP_ObjCBIsDependentObj(usSessionId, DEP_GetSessionLastCmdObjId(usSessionId));
        if (uiInvalid && !bCursor) {
            // Only the tree under this edit's root goes; what other edits have put into the
            // session stays.
            if ((*puiRet = CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_ROOT, stEdit.uiRootObjId, nullptr, pstLocal)))
                return "DepDeleteTree";
            DEP_SetLastEditNullFlagForSession(usSessionId);
        }
        pstSession = DEP_GetSessionCB(usSessionId);
        if (!pstSession) {
            *puiRet = CFG_ERR_PARA_NULLPTR;
            return "GetSessionCB";
        }
        if (pstSession->uiSsnFlags & CFG_SSNFLAG_ONEPHASE)
            Note("IsCmmImm");
        CMF_IndexReleaseForCfg(usSessionId, pstLocal);
        return nullptr;
    }

    // A template edit never commits here, nor does one that failed or was discarded. Otherwise
    // either reason will do: with an effect mode other than CFG_EFFECT_1STAGE, a session flagged
    // CFG_SSNFLAG_ONEPHASE still commits.
    bool CommitsAtOnce() const
    {
        return uiResult == CFG_OK && !IsTemplateEdit(pstContext->pMsg) &&
               (usEffectMode == CFG_EFFECT_1STAGE || (pstSession->uiSsnFlags & CFG_SSNFLAG_ONEPHASE));
    }

    // A discard has done what it should. Edits before it are still there, with their lock.
    uint32_t Failure() const { return uiResult == CFG_INFO_EDIT_DISCARDED ? CFG_OK : uiResult; }

    // Ends an edit that does not commit now. If the answer cannot be built, flags, lock, candidate
    // and context are still cleaned up, and the error is returned at the very end.
    uint32_t Answer()
    {
        CMF_ClearVrForCreateAndDelete(usSessionId, pstLocal);
        uint32_t uiRet = CFG_CreateEditConfigRsp(pstContext, pstLocal, ppstRsp);
        if (uiRet)
            Fail(uiRet, "CreateEdit");
        // These flags belong to one edit. If CFG_SSNFLAG_ONEPHASE stayed set, the session's next
        // successful edit would pass CommitsAtOnce as well.
        pstSession->uiSsnFlags &= ~(CFG_SSNFLAG_QUIET_CONFLICT | CFG_SSNFLAG_NOT_EMPTY | CFG_SSNFLAG_ONEPHASE);
        if (!IsTemplateEdit(pstContext->pMsg)) // whose outer edit still needs the lock
            CFG_LockPolicyEdit_EditerExit(Failure(), pstContext, pstLocal);
        // Has to come before Delete, because it still looks at the request to recognise a template
        // edit.
        GiveBackEmptyCandidate();
        Delete();
        return uiRet;
    }

    // It would tie the session to today's configuration, and make a conflict of every later commit.
    void GiveBackEmptyCandidate()
    {
        // Empty means neither an object control block nor an atom: one of either keeps the
        // candidate. A failure to delete it is only reported and does not change the edit's
        // result.
        if (CFG_IsUserSession(pstSession) && !IsTemplateEdit(pstContext->pMsg) &&
            !DEP_ObjDepGetMinObjCBByCond(usSessionId, 0) && !DEP_SessionGetAtomNum(usSessionId) &&
            !DEP_SessionIsPatchMim(usSessionId))
            Report(CFG_DeleteCDBFromSession(usSessionId, pstLocal), "DeleteCDB");
    }

    // Commits in place through CFG_AutoCommit instead of going through the commit worker, then
    // builds the answer itself. It runs only for an edit that has left something, so uiInvalid is
    // 0 here.
    uint32_t CommitWhileStarting()
    {
        CFG_DEBUG("When startup, auto-commit to rdb, not effect app, compstate=%u", pstLocal->CompState);
        CFG_EDIT_CONTEXT &stEdit = *EditOf(pstContext);
        DEP_OBJ_BLOCK stCmd = FirstCommand(pstContext->pMsg);
        // A session without atoms changes nothing, so the verification codes stay as they are. In
        // CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT they are left alone in either case.
        if (pstLocal->CompState != CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT && DEP_SessionGetAtomNum(usSessionId)) {
            CMF_UpdateAllLocCfgVeriCodeRec(uiLrID, uiVrID, pstLocal);
            CMF_FileLog(pstLocal->uiFileLogId, "[locverify]config change on restore, cid 0x%x opType %u",
                        stCmd.uiClassId, stCmd.usOptType);
        }
        if (CFG_IsRestoredFromDbByLr(pstLocal, uiVrID))
            CMF_Diag(pstLocal->ThisCid, CFG_OK,
                     "Cfgchange on AUTOEXEC cid 0x%x opType %u tno %u ssi %u state %u admState %u isnull %u.",
                     stCmd.uiClassId, stCmd.usOptType, pstContext->uiTransNo, usSessionId, pstLocal->CompState,
                     pstLocal->AdmState, uiInvalid);
        // Refuse answers and removes the context, so none of the steps below may follow a failed
        // commit.
        if (uint32_t uiRet = CFG_AutoCommit(usSessionId, uiLrID, uiVrID, pstLocal))
            return Refuse(uiRet, "AutoCommit");
        uint32_t uiRet;
        // The order sets the rank of the three answers. An edit with both a failed command and a
        // partial code is answered from its info codes; plain OK is sent only when neither is
        // there.
        if (HasFailure(stEdit)) // a command failed, and the others went on
            uiRet = CFG_CreateEditConfigRsp(pstContext, pstLocal, ppstRsp);
        else if (stEdit.uiPartialCode)
            uiRet = CFG_CreateEditPartOKRsp(pstContext->pMsg, stEdit.uiPartialCode, pstLocal, ppstRsp);
        else
            uiRet = CFG_CreateEditConfigRspOnReady(pstContext->pMsg, CFG_OK, pstLocal, ppstRsp);
        // The commit has been done by now, so a missing answer is logged and the cleanup goes on.
        if (uiRet)
            Fail(uiRet, "CreateEdit");
        if (DEP_IsOperateVR(usSessionId))
            DEP_ClearOperateVrList(usSessionId);
        return Delete();
    }

    // Leaves the commit to CFG_OnePhaseCommitProc. During a start, an edit that has left nothing
    // comes this way too.
    uint32_t Commit()
    {
        // Only leaves a trace: the commit goes on although the data are not ready yet.
        if (pstLocal->AdmState != CFG_PARTNER_DATA_READY) {
            DEP_OBJ_BLOCK stCmd = FirstCommand(pstContext->pMsg);
            CMF_Diag(pstLocal->ThisCid, CFG_ERR_IS_COMMIT,
                     "classID 0x%x opCode %u transID %u sessID %u cfgState %u admState %u isNull %u commit when ADM "
                     "not ready.",
                     stCmd.uiClassId, stCmd.usOptType, pstContext->uiTransNo, usSessionId, pstLocal->CompState,
                     pstLocal->AdmState, uiInvalid);
        }
        pstSession->uiSsnFlags &= ~CFG_SSNFLAG_QUIET_CONFLICT;
        // Owned here and lent to CFG_OnePhaseCommitProc, which takes sender and receiver of the
        // commit message from it and builds its own error answer on it.
        Msg copy(CFG_CopyRelMsg(pstContext->pMsg));
        if (!copy)
            return Refuse(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
        CFG_DEBUG("CFG_OnePhaseCommitProc, compstate=%u  isnull=%u", pstLocal->CompState, uiInvalid);
        // No Delete follows, because the callee decides what becomes of the context: a commit that
        // waits for a lock must find it still in the queue.
        uint32_t uiRet = CFG_OnePhaseCommitProc(usQueueId, pstContext, copy.get(), pstLocal, ppstRsp);
        if (uiRet)
            Fail(uiRet, "OnePhaseCommit");
        return uiRet;
    }
};

// Hands the edit over to the commit worker. A commit that only waits for a lock leaves the edit as
// it was; otherwise the edit is gone afterwards.
uint32_t CommitEdit(uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstCommit, uint32_t *puiNoAnswer,
                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_EDIT_CONTEXT &stEdit = *EditOf(pstContext);
    // What the edit has made is told once; the answer may have to be built again.
    struct {
        uint32_t uiId;
        char szStr[sizeof(stEdit.szAutoStr)];
    } stAuto;
    stAuto.uiId = stEdit.uiAutoId;
    memcpy(stAuto.szStr, stEdit.szAutoStr, sizeof(stAuto.szStr));

    DMS_MSG *pstEditRsp = nullptr;
    // The edit's answer is built before the commit, while the edit still exists, and goes along
    // with the commit request. If it cannot be built, no commit is tried: the client gets a plain
    // error and the edit is removed.
    if (uint32_t uiRet = CFG_CreateEditConfigRsp(pstContext, pstLocal, &pstEditRsp)) {
        Fail(uiRet, "CreateEdit");
        CFG_CreateEditConfigRspOnReady(pstContext->pMsg, CFG_ERR_CREATE_RSP_FAILED, pstLocal, ppstRsp);
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    // From here on editRsp owns the answer and frees it on every way out; the commit only borrows
    // it.
    Msg editRsp(pstEditRsp);
    *puiNoAnswer = 0;
    uint32_t uiRet = CFG_DoCommitOrgReqOnReady(0, 0, pstCommit, editRsp.get(), puiNoAnswer, pstLocal, ppstRsp);
    // CFG_OK alone does not mean that the commit is done. With *puiNoAnswer set it is still
    // waiting, and the context has to stay in the queue.
    if (uiRet == CFG_OK && *puiNoAnswer) {
        // A temporary Msg takes over whatever answer was made and frees it at once, leaving
        // *ppstRsp null, so nothing goes out while the commit waits.
        Msg(std::exchange(*ppstRsp, nullptr));
        // The answer built above is thrown away, so the saved values are put back. The next
        // CommitEdit for this context can then tell the client the same things.
        stEdit.uiAutoId = stAuto.uiId;
        memcpy(stEdit.szAutoStr, stAuto.szStr, sizeof(stAuto.szStr));
        return CFG_OK;
    }
    // Starts with a state other than PRE_COMMIT, so that a state which cannot be read is not
    // mistaken for a commit that has taken over.
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(pstContext->usSessionId, &usState, pstLocal);
    // The flag sits in the edit context, so it has to be cleared before that context is removed. A
    // commit in PRE_COMMIT, or one that waits, still needs the candidate.
    if (usState == CFG_SESSION_STATE_PRE_COMMIT || uiRet == CFG_ERR_WAITCOMMIT)
        stEdit.usDeleteCdb = 0; // the commit has it now
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

// What an answer of the ECM peer leads to.
struct Decompose {
    DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
    CFG_WAIT_MSG_BUF *pstContext;
    CFG_EDIT_CONTEXT *pstEdit;
    bool bWaits = false; // somebody else continues the edit later

    // CFG_OK means that the rollback is under way and will end the edit later, so bWaits is set.
    // An error means that it could not start, and the caller has to end the edit itself.
    uint32_t Undo(uint32_t uiResult)
    {
        uint32_t uiRet = CFG_StartEditConfigRollBack(pstContext, pstEdit, uiResult, pstLocal);
        bWaits = uiRet == CFG_OK;
        return uiRet;
    }
    // Info code and mode are set before the rollback starts, so that it finds them. With mode ALL
    // the whole request is undone, not just the command that failed.
    uint32_t UndoAll(uint32_t uiResult)
    {
        CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiResult, pstLocal);
        SetEditMode(pstContext, CFG_EDIT_MODE_ALL);
        return Undo(uiResult);
    }

    // Handles one final answer of the peer. The caller must look at bWaits first: CFG_OK is
    // returned both for an edit that is complete and for one that somebody else continues.
    uint32_t GoOn()
    {
        uint16_t usSessionId = pstContext->usSessionId;
        uint32_t uiMissing = 0, uiResult = CFG_OK;
        if (uint32_t uiRet =
                CFG_DecomposeAnalysis(pstMsg, pstContext, pstEdit, usSessionId, &uiMissing, &uiResult, pstLocal))
            return uiRet;
        // Missing data take the same way as a failure, but without an error: uiMissing is then set
        // and uiResult is 0, so the rollback is started with CFG_OK.
        if (uiMissing || uiResult) {
            CfgSOPObjEditConfigCancel(pstContext, pstEdit, pstLocal);
            return Undo(uiResult);
        }
        DEP_OBJ_ITER *pstIter = DEP_ObjCBGetThisObjIG(usSessionId, pstEdit->uiRootObjId, pstLocal);
        if (!pstIter)
            return Fail(CFG_ERR_IG_NOT_EXIST, "GetThisObjIG");
        // The lock covers only the reading of the current object's id. It is released before the
        // iterator is handed on below.
        DEP_ObjIterLock(pstIter);
        uint32_t uiObjId = DEP_ObjIterSelectThis(pstIter), uiFinished = 0, uiRet;
        DEP_ObjIterUnLock(pstIter);
        {
            // The inner block ends the measurement before the handling of a failure begins, so
            // rollback time is not counted as object time.
            PerfSpan span(pstLocal, CFG_PERF_EDIT_OBJ);
            uiRet = CfgSOPObjEditConfigRcv(pstContext, pstEdit, uiObjId, pstIter, &uiFinished, pstLocal);
        }
        // Called whatever the result was; it acts only on CFG_ERR_MEMORY_HIGH.
        CFG_RollbackMemOverFlowOnDecompose(usSessionId, pstContext, uiRet, pstLocal);
        if (uiRet) {
            CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiRet, pstLocal);
            return Undo(uiRet);
        }
        // With objects left, a later step carries the edit on and it must not be ended now. With
        // none left, Finish sets bWaits anew if templates start.
        bWaits = !uiFinished;
        return uiFinished ? Finish() : CFG_OK;
    }

    // All objects are done; templates may have more to do.
    uint32_t Finish()
    {
        // Such a command is about to be refused, so no templates are started for it. bWaits is
        // still false, and CFG_EditConfigTerRspOnDecompose undoes the whole request right
        // afterwards.
        if (CFG_IsOnePhaseCmdExecInRollbackEditMode(pstContext->usSessionId))
            return CFG_OK;
        uint32_t uiStarted = 0;
        if (uint32_t uiRet = CFG_StartTmpltProcess(pstContext, &uiStarted, pstLocal))
            return UndoAll(uiRet);
        // Templates that have started carry the edit on. If there were none, the edit is complete
        // and the caller ends it.
        bWaits = uiStarted;
        return CFG_OK;
    }
};

// Whether every item of the answer says that data are missing; there must be one.
bool IsAllMissing(const CFG_INFO_BLOCK &stInfo, DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId,
                  CFG_LOCAL_DATA *pstLocal)
{
    auto *pucItem = reinterpret_cast<const uint8_t *>(&stInfo + 1);
    // usLen counts the result and the items, but not the block's head. For a single item with 4
    // bytes of parameters, uiLeft starts at sizeof(stItem) + 4 and is 0 after it.
    uint32_t uiLeft = stInfo.stHead.usLen - sizeof(CFG_CFGI_RESULT);
    for (uint32_t n = 0; n < stInfo.stResult.ucInfoCodeNum; ++n) {
        CFGI_INFOCODE_ITEM stItem;
        if (uiLeft < sizeof(stItem))
            return false;
        // Copied rather than read in place: after a parameter of odd length the next item is not
        // aligned.
        memcpy(&stItem, pucItem, sizeof(stItem));
        // The size includes the parameters and is compared with uiLeft before the code is looked
        // up. An item that would reach past the end makes the whole answer count as not missing.
        uint32_t uiSize = sizeof(stItem) + stItem.usParaLen, uiKind = 0;
        uint32_t uiRet =
            uiSize > uiLeft ? CFG_ERR_COMPMSG_INVALID : CFG_GetNcfErrInfo(stItem.uiInfoCode, &uiKind, pstLocal);
        if (uiRet || uiKind != DATA_MISSING) {
            CFG_DEBUG("not data missing infocode infoid %d, ret 0x%x", uint32_t(stItem.uiInfoCode), uiRet);
            return false;
        }
        // Collected for CFG_DataMissingPostCheck, which runs after this and works out the return
        // code of the group.
        if (pstGroup)
            DEP_AggreBlockInsertRetCode(pstGroup, uiCmdObjId, DATA_MISSING);
        pucItem += uiSize;
        uiLeft -= uiSize;
    }
    return stInfo.stResult.ucInfoCodeNum != 0;
}

// A command whose peer never answered is half done. It is undone, or its whole request; nothing follows it.
bool UndoTimedOutEdit(const CFG_SESSION_CB &stSession, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Waiting for templates has an undo of its own and is asked about first. True means throughout
    // that the edit lives on until it has been undone.
    if (WaitsForTemplates(stSession, pstContext))
        return TemplatesTimedOut(stSession, pstContext, pstLocal) == CFG_OK;
    bool bNotify = stSession.usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE;
    // Only in these two states is a command with the peer. In any other there is nothing to undo,
    // and the caller puts the session to rest.
    if (stSession.usState != CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE && !bNotify)
        return false;
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    CFG_SetInfoCode2MsgContext(pstContext, pstEdit, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    // Only the mode bits of usTransType are compared. Mode ALL stays, so the whole request is
    // undone; any other becomes STOP, so no command runs after the one that timed out.
    if ((CfgiHead(pstContext->pMsg)->usTransType & CFG_EDIT_MODE_MASK) != CFG_EDIT_MODE_ALL)
        SetEditMode(pstContext, CFG_EDIT_MODE_STOP);
    if (CFG_StartEditConfigRollBack(pstContext, pstEdit, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal))
        return false;
    // Set only once the rollback has started. If it fails to start, the state is left for the
    // caller, which then sets READY.
    if (bNotify)
        CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK, pstLocal);
    return true;
}

} // namespace

// ---- Answers of the ECM peer

uint32_t CFG_EditConfigTerRspOnDecompose(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "TerRspOnDecompose");
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstMsg, CFG_INNER_STEP_ECM_END, 0);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint16_t usQueueId = CFG_QUEUE_NONE, usEffectMode = 0, usSessionId = CfgiHead(pstMsg)->usSessionId;
    // Without a context or an edit there is no request to answer, so these checks only return
    // their error.
    if (uint32_t uiRet = CFG_GetRspMsgEnv(pstMsg, pstLocal, &pstContext, &usQueueId))
        return Fail(uiRet, "GetRspMsgEnv");
    if (!EditOf(pstContext))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "EditContext");
    if (uint32_t uiRet = DEP_SessionGetEffectModeBySessId(usSessionId, &usEffectMode)) {
        CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstContext->pMsg, uiRet,
                            reinterpret_cast<uintptr_t>(pstContext->pUserData));
        return Fail(uiRet, "GetEffectMode");
    }
    // The peer has answered, so the edit gets its full waiting time again. A failure to restart
    // the timer is no reason to give up the edit and is only reported.
    Report(CFG_AdjustEditMsgTimeout(pstContext, pstLocal), "AdjustMsg");
    // Asked before the answer is judged, so that no further object is begun for a session that is
    // about to go.
    if (CFG_IsSessionDeleteOnDecompose(usSessionId, pstLocal))
        return CFG_SessionDeleteOnDecompose(pstMsg, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);

    Decompose step{pstMsg, pstLocal, pstContext, EditOf(pstContext)};
    uint32_t uiRet = step.GoOn();
    // The edit now belongs to the rollback, to the templates or to a later answer. Going on to the
    // exit would remove the context they still need.
    if (step.bWaits)
        return CFG_OK;
    if (CFG_IsOnePhaseCmdExecInRollbackEditMode(usSessionId)) {
        CMF_DiagLogReportFailure(
            pstLocal->ThisCid, ERR_COMMIT_IN_LOAD,
            "Edit need commit immedidatly, cannot exec in edit load rollback mode(ssid:%u, transid:%u)", usSessionId,
            pstContext->uiTransNo);
        // Replaces whatever GoOn returned. If even this rollback cannot start, uiRet holds the
        // reason and the edit ends below as a failure.
        uiRet = step.UndoAll(ERR_COMMIT_IN_LOAD);
        if (step.bWaits)
            return CFG_OK;
    }
    if (uiRet) {
        Fail(uiRet, "decomposeResult");
        NoteRequestFailure(pstContext, uiRet, pstLocal);
    }
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstMsg, CFG_INNER_STEP_EDIT_END, uiRet);
    return CFG_EditConfigOnDecomposeExit(uiRet, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);
}

// An interim answer proves only that the peer is still at work. It restarts the wait and leaves
// the session's state, the edit and *ppstRsp alone.
uint32_t CFG_EditConfigMidRspOnDecompose(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "MidRspOnDecompose");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext)) {
        Note("SsnIdOfMsgContex", CfgiHead(pstMsg)->usSessionId);
        Note("TransIdOfMsgContex", MsgTransNo(pstMsg));
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MsgContext]SsnId: 0x%x, TransNO: 0x%x", CfgiHead(pstMsg)->usSessionId,
                 MsgTransNo(pstMsg));
        return uiRet;
    }
    CFG_DEBUG("CFG_EditConfigMidRspOnDecompose will restart a timer");
    return Report(CFG_AdjustMsgTimeout(pstContext, CFG_EDIT_WAIT_MS, pstLocal), "AdjustTmr4Edit");
}

// Sorts an answer into missing (*puiMissing set, *puiResult CFG_OK), failed (*puiResult set) or
// good (both zero). The return value tells only whether the analysis itself worked.
uint32_t CFG_DecomposeAnalysis(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                               uint16_t usSessionId, uint32_t *puiMissing, uint32_t *puiResult,
                               CFG_LOCAL_DATA *pstLocal)
{
    *puiResult = CFG_OK;
    *puiMissing = CFG_IsDataRemoveMissing(pstMsg, pstContext, pstLocal);
    // Comes first because an answer about missing data has a return code other than zero too, and
    // must not be handled as an ordinary failure.
    if (*puiMissing)
        return CFG_OK;
    if (uint32_t uiRet = CFG_ParseDecomposeResult(pstMsg, pstContext, puiResult, pstLocal))
        return uiRet;
    // The only result that may be softened. In a build-run session it moves to uiPartialCode and
    // *puiResult becomes CFG_OK, so the edit goes on and CommitWhileStarting can answer it as
    // partly done. In other sessions it stays an error.
    if (*puiResult != CFG_ERR_RESERVEDE)
        return CFG_OK;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // A replay goes on with what it can get.
    if (SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN)
        pstEdit->uiPartialCode = std::exchange(*puiResult, CFG_OK);
    return CFG_OK;
}

bool CFG_IsDataRemoveMissing(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_INFO_BLOCK *pstInfo = FindInfoBlock(pstMsg);
    if (!pstInfo || pstInfo->stResult.uiRetCode == 0)
        return false;
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiCmdObjId = DEP_GetCmdObjIDByObjID(usSessionId, EditOf(pstContext)->uiCurObjId);
    uint32_t uiRemove = DEP_CfgObjChkAttribute(pstLocal, usSessionId, uiCmdObjId, CFG_OBJ_ATTR_OPER);
    DEP_AGGRE_GROUP *pstGroup = DEP_AggreBlockSearchCmdIdGroup(usSessionId, uiCmdObjId);
    // The order counts. The first check keeps other commands' codes out of the group, the second
    // puts the codes in, and the third reads what has been collected.
    return CFG_DataMissingPreCheck(usSessionId, uiCmdObjId, uiRemove, pstGroup, pstLocal) &&
           IsAllMissing(*pstInfo, pstGroup, uiCmdObjId, pstLocal) &&
           CFG_DataMissingPostCheck(usSessionId, uiCmdObjId, uiRemove, pstGroup);
}

// Lets through an object for which the attribute check gave uiRemove, or a delete that belongs to
// a group. A delete with uiRemove 0 and no group is turned away, so its error stands.
bool CFG_DataMissingPreCheck(uint16_t usSessionId, uint32_t uiCmdObjId, uint32_t uiRemove,
                             const DEP_AGGRE_GROUP *pstGroup, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t DELETE_BATCH = 6;
    uint16_t usOptType = DEP_CfgObjGetOptType(pstLocal, usSessionId, uiCmdObjId);
    return uiRemove || (pstGroup && (usOptType == CFG_ATOM_DELETE || usOptType == DELETE_BATCH));
}

// In a group of three, the first two commands pass; the third passes only if it is a dependent
// object or the group's code is 0. pstGroup may be null only with uiRemove set, which the check
// before ensures and which ends the test early.
bool CFG_DataMissingPostCheck(uint16_t usSessionId, uint32_t uiCmdObjId, uint32_t uiRemove,
                              const DEP_AGGRE_GROUP *pstGroup)
{
    // The last command of a group answers for all of them.
    return uiRemove || !DEP_IsLastAggreBlock(pstGroup, uiCmdObjId) ||
           DEP_ObjCBIsDependentObj(usSessionId, uiCmdObjId) || DEP_CalcAggreBlockRetCode(pstGroup) == 0;
}

// Either property alone is fine. Together they would commit a part of a load that may still have
// to be undone as a whole.
bool CFG_IsOnePhaseCmdExecInRollbackEditMode(uint16_t usSessionId)
{
    return DEP_IsSessionBitFlagValid(usSessionId, CFG_SSNFLAG_ONEPHASE) && DEP_SessionIsEditRollback(usSessionId);
}

// Goes from the session to its domain, from there to the exclusive queue, and looks for a delete
// request in it. A lookup that fails counts as no, and the edit goes on.
bool CFG_IsSessionDeleteOnDecompose(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    return DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK &&
           CFG_GetExcludeQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK &&
           CFG_IsDelSsnMsgInQueue(usSessionId, usQueueId, pstLocal);
}

uint32_t CFG_SessionDeleteOnDecompose(DMS_MSG *pstMsg, uint16_t usEffectMode, uint16_t usQueueID,
                                      CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp)
{
    if (!pstContext->pUserData)
        return Fail(CFG_ERR_PARA_NULLPTR, "pUserData");
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstContext->pMsg, CFG_ERR_SESSION_DELETING,
                        reinterpret_cast<uintptr_t>(pstContext->pUserData));
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_SESSION_DELETING,
                             "Session %u is deleted on edit config decompose.", usSessionId);
    CFG_DEBUG("Session %u is deleted proc on edit config decompose.", usSessionId);
    // Takes the ordinary exit with an error, so that state, locks and context are given back as
    // for any failed edit.
    return CFG_EditConfigOnDecomposeExit(CFG_ERR_SESSION_DELETING, usEffectMode, usQueueID, pstLocal, pstContext,
                                         ppstRsp);
}

// Leaves the shortage of memory in the handle of the running rollback, if there is one. It returns
// CFG_OK in every case, because the caller deals with uiResult itself.
uint32_t CFG_RollbackMemOverFlowOnDecompose(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                            CFG_LOCAL_DATA *pstLocal)
{
    if (uiResult != CFG_ERR_MEMORY_HIGH || !DEP_SessionIsRollback(usSessionId))
        return CFG_OK;
    if (CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal))
        pstHandle->uiCliInfoCode = uiResult;
    return CFG_OK;
}

// ---- The end

uint32_t CFG_EditConfigOnDecomposeExit(uint32_t uiResult, uint16_t usEffectMode, uint16_t usQueueID,
                                       CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp)
{
    if (!pstLocal || !pstContext || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DecomposeExit");
    // The exit below expects a session that is READY. If the state cannot be changed, the edit is
    // still answered and removed, so that the client is not left waiting, and the error is
    // returned.
    if (uint32_t uiRet = CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_READY, pstLocal)) {
        Fail(uiRet, "UpdateSession");
        CFG_CreateEditConfigRsp(pstContext, pstLocal, ppstRsp);
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
        return uiRet;
    }
    PerfSpan span(pstLocal, CFG_PERF_EDIT_EXIT);
    return CFG_EditConfigOnReadyExit(uiResult, usEffectMode, usQueueID, pstLocal, pstContext, ppstRsp);
}

// The last stage of every edit that ends here, good or bad. Settle has to come first, because all
// later steps use the ids, the session and uiInvalid that it fills in.
uint32_t CFG_EditConfigOnReadyExit(uint32_t uiResult, uint16_t usEffectMode, uint16_t usQueueID,
                                   CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp)
{
    if (!pstLocal || !ppstRsp || !EditOf(pstContext))
        return Fail(CFG_ERR_PARA_NULLPTR, "ReadyExit");
    // The answer tells it when nobody has given a reason.
    if (uint32_t &uiFailCode = EditOf(pstContext)->uiFailCode; uiFailCode == 0)
        uiFailCode = uiResult;
    Exit exit{uiResult, usEffectMode, usQueueID, pstLocal, pstContext, ppstRsp};
    uint32_t uiRet = CFG_OK;
    if (const char *szItem = exit.Settle(&uiRet))
        return exit.Refuse(uiRet, szItem);
    if (DEP_IsOperateVR(exit.usSessionId))
        PLT_SettleOperatedVs(exit.usSessionId);
    // Settle has released the lock only in one-stage mode; a failed edit in another mode gives it
    // up here. A discard does not count as a failure, and a template edit leaves the lock to its
    // outer edit.
    if (exit.Failure() && !IsTemplateEdit(pstContext->pMsg))
        CFG_UnLock(exit.uiLrID, exit.uiVrID, exit.usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    // A failed or discarded edit always ends here, so the commit paths below see only CFG_OK.
    if (!exit.CommitsAtOnce())
        return exit.Answer();
    // The traces are closed before the commit, because pstContext may be gone afterwards.
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstContext->pMsg, CFG_INNER_STEP_EDIT_ATOMS, 0);
    CMF_SetWhiteInnerConfigPerfTraceEnd(pstContext, exit.usSessionId);
    return IsStarting(pstLocal) && !exit.uiInvalid ? exit.CommitWhileStarting() : exit.Commit();
}

uint32_t CFG_EditconfigUnLock(CFG_WAIT_MSG_BUF *pstContext, uint16_t usEffectMode, uint32_t uiLrID, uint32_t uiVrID,
                              CFG_LOCAL_DATA *pstLocal)
{
    // In other modes the lock outlives the single edit. Having nothing to release counts as
    // CFG_OK, so Settle does not take it for an error.
    if (usEffectMode != CFG_EFFECT_1STAGE || IsTemplateEdit(pstContext->pMsg))
        return CFG_OK;
    return CFG_UnLock(uiLrID, uiVrID, pstContext->usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
}

// Sets *puiInvalid to 1 when nothing is left under the root. Root 5 with an atom gives 0 at once.
// Root 1 of a command line session with two atoms stays at 1 if neither is valid, and becomes 0 as
// soon as one is.
uint32_t CFG_ObjCBIsInvalidRoot(uint16_t usSessionId, uint32_t uiRootObjId, uint32_t *puiInvalid, CFG_LOCAL_DATA *)
{
    if (!puiInvalid)
        return Fail(CFG_ERR_PARA_NULLPTR, "ObjCBIsInvalid");
    *puiInvalid = 1;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return uiRet;
    bool bMustStand =
        uiRootObjId == 1 && (pstSession->usAgentType == CFG_AGENT_CLI || CFG_IsSysResvSession(pstSession));
    if (!DEP_AtomDepIsAtomExistByRootObj(usSessionId, uiRootObjId))
        return CFG_OK;
    *puiInvalid = bMustStand;
    // The first edit counts only when one of its changes still stands.
    DEP_ATOM_DEP stDep{};
    // The list is fetched only for the strict case. Otherwise stDep stays zero and the loop below
    // does not run.
    if (bMustStand && DEP_SessionGetAtomDep(usSessionId, &stDep))
        return CFG_ERR_NULL_DEPOSITORY;
    // Goes from the newest index down and stops at the first atom that stands. With uiAtomNum 3, n
    // is 2, 1 and 0 in the body, and an empty list leaves the value at 1.
    for (uint32_t n = stDep.uiAtomNum; *puiInvalid && n-- > 0;) {
        const DEP_ATOM_CB *pstAtom = stDep.ppstAtom[n];
        *puiInvalid = !pstAtom || pstAtom->uiRootObjId != uiRootObjId || !MIM_LIB_AtomIsValid(usSessionId, pstAtom);
    }
    return CFG_OK;
}

// ---- The commit at the end of an edit

uint32_t CFG_OnePhaseCommitProc(uint16_t usQueueID, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstMsgCopy,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstMsgCopy || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "OnePhaseCommit");
    constexpr uint32_t LENGTH = sizeof(CFG_EDIT_COMMIT_BLOCK);
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstMsgCopy);
    uint16_t usSessionId = pstContext->usSessionId;
    // Carries the edit's transaction number and, further down, the client's sender and receiver
    // ids, so that the commit runs as a request of the same client.
    Msg commit(CFG_MsgAlloc(&uiAgent, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, LENGTH));
    if (!commit) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
        // CommitEdit, which otherwise answers and removes the edit, is not reached, so both are
        // done here.
        CFG_CreateEditConfigRspOnReady(pstMsgCopy, CFG_ERR_CREATE_RSP_FAILED, pstLocal, ppstRsp);
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
        return CFG_ERR_CREATE_RSP_FAILED;
    }
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(commit.get());
    stHead.ucMsgType = CFG_CFGI_EDIT_CONFIG;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = CfgiHead(pstMsgCopy)->uiSenderId;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_EDIT_MODE_STOP;
    stHead.usDataLen = LENGTH;
    CFG_EDIT_COMMIT_BLOCK stBlock{.uiMsgType = COMMIT_MSG_TYPE};
    stBlock.stHead.usType = CFG_BLOCK_EDIT_COMMIT;
    // The block's length leaves out its own head, whereas usDataLen above counts it. If the head
    // took 4 of 12 bytes, usDataLen would be 12 and usLen 8.
    stBlock.stHead.usLen = LENGTH - sizeof(CFG_CFGI_BLOCK);
    memcpy(&stHead + 1, &stBlock, LENGTH);
    CFG_CommMsgRecvIdSet(commit.get(), CFG_CommMsgRecvIdGet(pstMsgCopy));

    uint32_t uiNoAnswer = 0;
    // pstContext may be deleted when this returns, so only the session id copied earlier is used
    // from here on.
    uint32_t uiRet = CommitEdit(usQueueID, pstContext, commit.get(), &uiNoAnswer, pstLocal, ppstRsp);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // In both cases the commit is not over yet, and the session is marked until it is. The session
    // is looked up anew and may be gone by now.
    if (pstSession && (uiRet == CFG_ERR_WAITCOMMIT || uiNoAnswer))
        pstSession->uiSsnFlags |= CFG_SSNFLAG_COMMITTING;
    return uiRet;
}

// Takes up an edit whose context is still in the queue, such as one that CommitEdit left waiting
// for a lock. pstMsg is the commit request here. A commit that has to wait again returns CFG_OK
// with *ppstRsp null.
uint32_t CFG_DoCommitOnEditConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0, uiNoAnswer = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    if (!EditOf(pstContext))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "EditContext");
    return CommitEdit(usQueueId, pstContext, pstMsg, &uiNoAnswer, pstLocal, ppstRsp);
}

uint32_t CFG_SetOnePhaseCommitSign(uint16_t usSessionId, uint16_t usEffectMode, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_LOCAL_DATA *pstLocal)
{
    // Only user sessions in one-stage mode get the sign; for the others there is nothing to do,
    // which counts as success.
    if (usEffectMode != CFG_EFFECT_1STAGE || !CFG_IsUserSession(DEP_GetSessionCB(usSessionId)))
        return CFG_OK;
    // The sign asks for a checkpoint before the next commit; this edit gets one of its own.
    if (pstLocal->stPolicy.ucCkpSavePolicy == CFG_CKP_POLICY_ALL && CFG_GetVsSaveCkpSw(uiVrID, pstLocal))
        return CFG_OK;
    return CFG_SetOnePhaseConfigInfo(1, usSessionId, uiLrID, uiVrID, pstLocal);
}

// ---- Waiting

uint32_t CFG_AdjustEditMsgTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AdjustMsgTimeout(pstContext, CFG_EDIT_WAIT_MS, pstLocal);
}

// *puiHandled becomes 1 only when a rollback of the edit is under way. On the edit's other paths
// it is left as it was.
uint32_t CFG_EditConfigMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    if (CommitContext(pstContext)) // its session has begun anew meanwhile
        return CFG_CommitMsgTimeoutProc(pstContext, puiHandled, pstLocal);
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstLocal || !pstEdit)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditTimeout");
    uint16_t usSessionId = pstContext->usSessionId, usQueueId = CFG_QUEUE_NONE;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    CFG_DEBUG("CFG process editconfig timeout, sessionId=%u, transId=%u", usSessionId, pstContext->uiTransNo);
    uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    // An SNMP edit that waits in the exclusive queue is left alone: neither lock, state nor data
    // are touched.
    if (pstSession->usAgentType == CFG_AGENT_SNMP &&
        CFG_GetExcludeQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK &&
        pstContext->stWaitPara.usQueueID == usQueueId)
        return CFG_OK;
    if (!WaitsForTemplates(*pstSession, pstContext)) // else the flow is that of the replay's edits
        Report(CfgSOPObjEditConfigCancel(pstContext, pstEdit, pstLocal), "ConfigCancel");
    // Without puiHandled the caller could not be told that the edit lives on, so no rollback is
    // started in that case.
    if (puiHandled && UndoTimedOutEdit(*pstSession, pstContext, pstLocal)) {
        *puiHandled = 1; // the edit ends, and is answered, when it is undone
        return CFG_OK;
    }
    // Nothing is left to wait for, so the session is put to rest here. Each failure is only
    // reported, so that one error does not keep the remaining steps from being done.
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal), "UnLock");
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "UpdateSession");
    uint32_t uiInvalid = 0;
    // The value is used only when the check succeeded: it is set to 1 before the check's own
    // lookups can fail, and would otherwise delete a tree that may still hold changes.
    if (CFG_ObjCBIsInvalidRoot(usSessionId, pstEdit->uiRootObjId, &uiInvalid, pstLocal) == CFG_OK && uiInvalid)
        CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_ROOT, pstEdit->uiRootObjId, nullptr, pstLocal);
    DEP_SessionClearRollBackAtomDep(usSessionId);
    CFG_ClearCDBInfo(usSessionId, pstLocal);
    return DEP_SessionUpdateActiveVrToDomainVr(usSessionId, pstLocal);
}
