/*
 * Takes back the changes of an edit, newest first, and then either lets the edit go on with its
 * next command or ends it. The start notes the failure code, resets the cursor and posts a
 * rollback message to the own component; each such message undoes one slice of atoms and posts the
 * next until none is left. Then the DBMS is told if undone atoms were kept for it, otherwise the
 * edit continues at once. What must last from message to message is in the edit context:
 * uiLastRollbackAtom is the cursor, uiFailCode decides what is undone and whether the edit may go
 * on, and usFailCmdNum names the undone command whose dependants are skipped.
 */
#include "commit/edit/edit_rollback.h"

#include "commit/edit/command_object.h"
#include "commit/edit/edit_config.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_flow.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_trace.h"
#include "commit/edit/template_edit.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "frame/failure.h"
#include "session/lock/edit_lock.h"
#include "session/session.h"

namespace
{

uint8_t ModeOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    // The mode shares its field with other bits of the request's header, so it must be masked
    // before it is compared.
    return CfgiHead(pstContext->pMsg)->usTransType & CFG_EDIT_MODE_MASK;
}

// Ends an edit whose undoing cannot go on: its session must not stay in a state that nobody leaves.
uint32_t Stop(uint32_t uiRet, const char *szItem, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
              uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Fail(uiRet, szItem);
    // The failure goes into the list before the exit, so that the response made there can carry
    // it.
    CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiRet, pstLocal);
    // The two-stage mode holds if the session cannot tell its own.
    uint16_t usEffectMode = CFG_EFFECT_2STAGE;
    DEP_SessionGetEffectModeBySessId(pstContext->usSessionId, &usEffectMode);
    return CFG_EditConfigOnDecomposeExit(uiRet, usEffectMode, usQueueId, pstLocal, pstContext, ppstRsp);
}

// Undone changes are kept for the DBMS when it may have generated something from them.
bool KeepsAtoms(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The start value counts if the state cannot be read: it differs from the notify state, so the
    // decision is then left to CFG_IsNeedGenCdbBdr. In the notify rollback state nothing is kept.
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(pstContext->usSessionId, &usState, pstLocal);
    return usState != CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK && CFG_IsNeedGenCdbBdr(pstContext, pstLocal);
}

// Writes one change back.
uint32_t UndoAtom(uint16_t usSessionId, uint32_t uiAtomId, bool bKeep, uint32_t uiMasterDbId, uint32_t uiCdbId,
                  uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    DEP_ATOM_CB *pstAtom = nullptr;
    if (uint32_t uiRet = DEP_AtomDepGetAtomCB(usSessionId, uiAtomId, &pstAtom))
        return Fail(uiRet, "GetAtomCB");
    // The session has to be switched to the atom's virtual system before the write, since the
    // atoms of one edit may belong to different ones.
    if (uint32_t uiRet = DEP_SessionSetActiveVrIdBySessId(usSessionId, pstAtom->uiVrId, pstLocal))
        return Fail(uiRet, "DepUpdateSession");
    // Atoms moved here are what the request handler asks for at the end: if the session has some,
    // the DBMS is told before the edit goes on.
    if (bKeep)
        DEP_MoveAtomCBToRollbackAtomDep(usSessionId, uiAtomId);
    return Report(CMF_WriteCDBByAtom(uiCdbId, uiDbId, uiMasterDbId, pstAtom, pstLocal), "WriteCDB");
}

// What is undone leaves the depository, too.
void Remove(uint32_t uiKind, uint32_t uiObjId, const DEP_AGGRE_GROUP *pstGroup, CFG_WAIT_MSG_BUF *pstContext,
            CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiOver = 0;
    switch (uiKind) {
    case CFG_ROLLBACK_COND_ROOT:
        CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_ROOT, uiObjId, nullptr, pstLocal);
        return;
    case CFG_ROLLBACK_COND_GROUP:
        CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_GROUP, uiObjId, pstGroup, pstLocal);
        return;
    case CFG_ROLLBACK_COND_WELLKNOWN:
        CFG_DeleteWellKnownObj(pstContext, pstEdit, uiObjId, pstLocal);
        return;
    default:
        // In command mode the deletion also notes the number of the undone command, which MayRun
        // needs to skip the commands that depend on it. The other modes only delete the object.
        if (ModeOf(pstContext) == CFG_EDIT_MODE_COMMAND)
            CFG_DeleteAtomTblCmdObj(pstContext, pstEdit, uiObjId, &uiOver, pstLocal);
        else
            CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_CMD, uiObjId, nullptr, pstLocal);
    }
}

// An object runs unless the command that it depends on was undone or left out.
bool MayRun(const DEP_OBJ_CB &stObj, const CFG_EDIT_CONTEXT &stEdit)
{
    // Block numbers are one higher than usCmdObjSeq. An object with sequence 4 is block 5, so a
    // father of 5 is the object itself, and like 0 it means that it depends on no other.
    uint16_t usFather = stObj.usFatherBlockNo;
    if (usFather == 0 || usFather == stObj.usCmdObjSeq + 1) {
        CFG_DEBUG("continue process obj id=%d", stObj.uiThisObjId);
        return true;
    }
    // usFailCmdNum is kept as a block number, too: after sequence 2 was undone it is 3, and an
    // object with father 3 is left out.
    if (usFather == stEdit.usFailCmdNum) {
        CFG_DEBUG("skip obj id=%d", stObj.uiThisObjId);
        return false;
    }
    // A father that is gone from the depository counts as undone. One that was skipped passes this
    // on, so a whole chain of dependants is left out link by link, provided that fathers are
    // visited before their children.
    DEP_OBJ_CB *pstFather = nullptr;
    if (DEP_ObjDepGetSrcObjByObjSeq(stEdit.usSessionId, stObj.uiRootObjId, usFather, &pstFather))
        CFG_DEBUG("as father not found, skip obj id=%d", stObj.uiThisObjId);
    else if (pstFather->uiSkipped)
        CFG_DEBUG("as father is skiped, so skip obj id=%d", stObj.uiThisObjId);
    else
        return true;
    return false;
}

} // namespace

uint32_t CFG_StartEditConfigRollBack(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiFailCode,
                                     CFG_LOCAL_DATA *pstLocal)
{
    // All three fields must be set before the first message is handled: the code selects what to
    // undo, and the cursor without an atom makes the search begin at the newest one. CFG_OK is a
    // valid code here and means undoing without a failure.
    pstEdit->uiFailCode = uiFailCode;
    pstEdit->uiLastRollbackAtom = CFG_EDIT_NO_ATOM;
    pstEdit->usFailCmdNum = CFG_EDIT_NO_CMD;
    DEP_ResetSessionCursorDepend(pstContext->usSessionId);
    // The state changes only after the message is out, so a failed send leaves the session in the
    // state that it had.
    if (uint32_t uiRet = CFG_MakeAndSendEditConfigRollBackMsg(pstContext, pstLocal))
        return Fail(uiRet, "MakeAndSend");
    return Report(CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_EDITCONFIG_ROLLBACK, pstLocal),
                  "UpdateSession");
}

uint32_t CFG_EditConfigReqMsgOnRollBack(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint16_t usQueueId = CFG_QUEUE_NONE, usSessionId = CfgiHead(pstMsg)->usSessionId;
    // A message without a waiting context does not continue a rollback. It is a new request and is
    // queued instead of being handled now.
    if (CFG_GetRspMsgEnv(pstMsg, pstLocal, &pstContext, &usQueueId)) {
        Note("GetRspMsgEnv"); // an agent's next request
        return CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, ppstRsp);
    }
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // The messages that drive a rollback are posted by this component itself. One from elsewhere
    // is refused with a response, and the running rollback is not touched.
    if (!IsOwnId(uiSender, pstLocal)) {
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_EDIT_ERROR,
                    "Receive edit RollBack msg SendIdNotSame transid=0x%x, Ssn=0x%x, sendid=%d thisPid=%d",
                    MsgTransNo(pstMsg), usSessionId, uiSender, pstLocal->ThisPid);
        CFG_CreateCommRspMsg(pstMsg, CFG_ERR_EDITCONFIG_REQ_ON_ROLLBACK, pstLocal, ppstRsp);
        return Fail(CFG_ERR_EDITCONFIG_REQ_ON_ROLLBACK, "SendIdNotSame");
    }
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstEdit)
        return Fail(CFG_ERR_PARA_INVALID, "pUserData");
    // The map is released before it is set up anew, since overwriting it first would lose its
    // entries. It must be usable and empty again for the commands that follow.
    Uint32KeyPtrValue_UnInit(&pstEdit->stClassRelMap);
    pstEdit->stClassRelMap = {SMP_CompareUint32, CFG_EDIT_CLASS_REL_PARA, nullptr};

    // From here on a failure has to go through End, which records it and leaves the edit properly;
    // a plain return would leave the session in its rollback state.
    auto End = [&](uint32_t uiRet, const char *szItem) {
        return Stop(uiRet, szItem, pstContext, pstEdit, usQueueId, pstLocal, ppstRsp);
    };
    uint32_t uiCdbId = CFG_DB_NONE, uiDbId = CFG_DB_NONE, uiMasterDbId = CFG_DB_NONE, uiOver = 0;
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiDbId))
        return End(uiRet, "GetDBID");
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        return End(uiRet, "GetMasterDBID");
    CFG_AdjustEditMsgTimeout(pstContext, pstLocal);
    if (uint32_t uiRet = CFG_ExecEditRollback(pstContext, pstEdit, uiMasterDbId, uiCdbId, uiDbId, &uiOver, pstLocal))
        return End(uiRet, "ExecRollback");
    // With atoms left, another message is posted instead of looping here, so that other messages
    // get their turn between slices. No response is made yet.
    if (!uiOver) {
        uint32_t uiRet = CFG_MakeAndSendEditConfigRollBackMsg(pstContext, pstLocal);
        return uiRet ? End(uiRet, "bIsRollBackOver") : CFG_OK;
    }
    if (!DEP_SessionExistRollBackAtomDep(usSessionId))
        return CFG_ContinueEditOnRollback(pstContext, pstEdit, usQueueId, ppstRsp, pstLocal);
    // The edit pauses here without a response. uiUndoTold is set only if the message really went
    // out; if it did not, the edit ends with the error.
    uint32_t uiRet = CFG_MakeAndSendGenCDBBuildrunMsg(pstContext, CFG_GEN_CDB_UNDO, pstLocal);
    pstEdit->uiUndoTold = uiRet == CFG_OK;
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet,
                             "Send Dbms rollback cdb buildrun not ok(ssid:0x%x, transid:0x%x).", usSessionId,
                             pstContext->uiTransNo);
    return End(uiRet, "SendDbmsRollback");
}

uint32_t CFG_ExecEditRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiMasterDbId,
                              uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiOver, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiObjId = 0, uiKind = CFG_ROLLBACK_COND_CMD, uiFailed = CFG_OK, uiNum = 0;
    DEP_AGGRE_GROUP *pstGroup = nullptr;
    *puiOver = 0;
    // The condition is worked out anew for each slice from the edit context, which is why the
    // object and its group must stay in the depository until the last slice.
    if (uint32_t uiRet =
            CFG_GetEditRollbackCond(pstContext, pstEdit, ModeOf(pstContext), &uiObjId, &uiKind, &pstGroup, pstLocal))
        return uiRet;
    bool bKeep = KeepsAtoms(pstContext, pstLocal);
    // Goes backwards from the cursor. With atoms 7, 8 and 9 it undoes 9, 8 and 7, finds no further
    // one and sets *puiOver. If the slice is used up exactly with the last atom, *puiOver stays 0,
    // and the next message finds nothing and finishes.
    for (; uiNum < CFG_EDIT_ROLLBACK_SLICE; ++uiNum) {
        uint32_t uiAtomId = CFG_EDIT_NO_ATOM;
        if (DEP_AtomDepGetPrevDimAtomByKey(usSessionId, pstEdit->uiLastRollbackAtom, uiKind, uiObjId, pstGroup,
                                           &uiAtomId) ||
            uiAtomId == CFG_EDIT_NO_ATOM) {
            *puiOver = 1;
            break;
        }
        // The cursor moves before the atom is undone, so an atom that fails is not tried again in
        // the next slice.
        pstEdit->uiLastRollbackAtom = uiAtomId;
        uint32_t uiRet = UndoAtom(usSessionId, uiAtomId, bKeep, uiMasterDbId, uiCdbId, uiDbId, pstLocal);
        // The first failure of the slice is the one that is kept.
        uiFailed = uiFailed ? uiFailed : uiRet;
    }
    if (uiFailed) // the rest is undone all the same, but the agent hears of it
        CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiFailed, pstLocal);
    CFG_DEBUG("%s RollBack Over, Current Cycle Atom Num: %d\r\n", *puiOver ? "All Atom" : "Not All Atom", uiNum);
    // Only now may the object go, because its id and group were the key by which the atoms were
    // found.
    if (*puiOver)
        Remove(uiKind, uiObjId, pstGroup, pstContext, pstEdit, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetEditRollbackCond(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint8_t ucMode,
                                 uint32_t *puiCondObjId, uint32_t *puiKind, DEP_AGGRE_GROUP **ppstGroup,
                                 CFG_LOCAL_DATA *)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiWellKnown = pstEdit->stCurObj.uiWellKnownObjId;
    bool bFailed = pstEdit->uiFailCode != CFG_OK;
    *ppstGroup = nullptr;
    // After a failure in this mode the whole request is taken back, whatever object is current.
    if (bFailed && ucMode == CFG_EDIT_MODE_ALL) {
        *puiKind = CFG_ROLLBACK_COND_ROOT;
        *puiCondObjId = pstEdit->uiRootObjId;
        return CFG_OK;
    }
    // A well-known object is undone by itself when nothing failed or when commands stand alone.
    // After a failure in another mode the command below is undone instead.
    if (uiWellKnown && (!bFailed || ucMode == CFG_EDIT_MODE_COMMAND)) {
        *puiKind = CFG_ROLLBACK_COND_WELLKNOWN;
        *puiCondObjId = uiWellKnown;
        return CFG_OK;
    }
    *puiCondObjId = DEP_GetCmdObjIDByObjID(usSessionId, pstEdit->uiCurObjId);
    // A group is looked up only after a failure. If the command belongs to one, the atoms of the
    // group are undone together; otherwise just the command's.
    if (bFailed)
        *ppstGroup = DEP_AggreBlockSearchCmdIdGroup(usSessionId, *puiCondObjId);
    *puiKind = *ppstGroup ? CFG_ROLLBACK_COND_GROUP : CFG_ROLLBACK_COND_CMD;
    return CFG_OK;
}

uint32_t CFG_DeleteWellKnownObj(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *, uint32_t uiObjId,
                                CFG_LOCAL_DATA *pstLocal)
{
    return CFG_DeleteDepData(pstContext->usSessionId, CFG_DEL_DEP_WELLKNOWN, uiObjId, nullptr, pstLocal);
}

uint32_t CFG_DeleteAtomTblCmdObj(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                 uint32_t *puiOver, CFG_LOCAL_DATA *pstLocal)
{
    DEP_OBJ_CB *pstObj = nullptr;
    if (uint32_t uiRet = DEP_ObjDepGetObjCB(pstContext->usSessionId, uiObjId, &pstObj)) {
        *puiOver = 1;
        return uiRet;
    }
    // The number must be read before the deletion, which removes the object that holds it. Adding
    // 1 gives the block number that dependants name as their father.
    pstEdit->usFailCmdNum = static_cast<uint16_t>(pstObj->usCmdObjSeq + 1);
    return CFG_DeleteDepData(pstContext->usSessionId, CFG_DEL_DEP_CMD, uiObjId, nullptr, pstLocal);
}

// ---- Going on

uint32_t CFG_ContinueEditOnRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint16_t usQueueID,
                                    DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // The ways out share the session's effect mode, read through pstSession, so the session must
    // have been found before this is used.
    auto End = [&](uint32_t uiResult) {
        return CFG_EditConfigOnDecomposeExit(uiResult, pstSession->usEMode, usQueueID, pstLocal, pstContext, ppstRsp);
    };
    auto EndFailed = [&](uint32_t uiRet) {
        CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstContext->pMsg, uiRet, reinterpret_cast<uintptr_t>(pstEdit));
        return End(Fail(uiRet, "EditOnRollback"));
    };
    // When the edit may not go on, it ends with the code that started the rollback.
    if (!CFG_IsContinueEditOnRollbackOk(pstContext, pstEdit))
        return End(pstEdit->uiFailCode);
    // Remembered before the state changes, because it picks the matching decompose state now and
    // the matching rollback state if the next command fails.
    bool bNotify = pstSession->usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK;
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId,
                                                bNotify ? CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE
                                                        : CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE,
                                                pstLocal))
        return EndFailed(uiRet);
    DEP_OBJ_ITER *pstIter = DEP_ObjCBGetThisObjIG(usSessionId, pstEdit->uiRootObjId, pstLocal);
    if (!pstIter)
        return EndFailed(CFG_ERR_IG_NOT_EXIST);
    uint32_t uiFound = 0, uiObjId = 0, uiFinished = 0;
    pstEdit->uiUndone = 1;
    CFG_SkipSubAsFartherFailed(pstIter, pstContext, pstEdit, &uiFound, &uiObjId, pstLocal);
    // Reset only after the skipping, which compares fathers with this number.
    pstEdit->usFailCmdNum = CFG_EDIT_NO_CMD;
    // With no command left to run, the edit itself is complete. Failures of single commands are
    // already in the information list.
    if (!uiFound)
        return End(CFG_OK);
    if (uint32_t uiRet = CFG_SetCfgEditContext(pstSession, uiObjId, pstEdit, pstLocal))
        return EndFailed(uiRet);
    uint32_t uiRet = CfgSOPObjEditConfigInit(pstContext, pstEdit, uiObjId, pstIter, &uiFinished, pstLocal);
    // An unfinished edit returns without a response, and later messages carry it on.
    if (uiRet == CFG_OK)
        return uiFinished ? End(CFG_OK) : CFG_OK;
    // A failure of the next command starts the same cycle again: it is listed, and a new rollback
    // takes that command back. Only if this rollback cannot be started does the edit end here.
    CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiRet, pstLocal);
    if ((uiRet = CFG_StartEditConfigRollBack(pstContext, pstEdit, uiRet, pstLocal)))
        return EndFailed(uiRet);
    // Starting the rollback has set the plain rollback state, so the notify state must be put in
    // afterwards.
    if (bNotify)
        CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK, pstLocal);
    return CFG_OK;
}

bool CFG_IsContinueEditOnRollbackOk(const CFG_WAIT_MSG_BUF *pstContext, const CFG_EDIT_CONTEXT *pstEdit)
{
    uint8_t ucMode = ModeOf(pstContext);
    // An undoing without a failure can always go on. After a failure only the modes that treat
    // commands one by one continue; in the others the edit ends.
    return pstEdit->uiFailCode == CFG_OK || ucMode == CFG_EDIT_MODE_CONTINUE || ucMode == CFG_EDIT_MODE_COMMAND;
}

uint32_t CFG_SkipSubAsFartherFailed(DEP_OBJ_ITER *pstIter, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                                    uint32_t *puiFound, uint32_t *puiObjId, CFG_LOCAL_DATA *pstLocal)
{
    *puiFound = 0;
    // Id 0 ends the iteration. *puiFound stays 0 both then and when an object cannot be read, and
    // *puiObjId is written only together with *puiFound.
    while (uint32_t uiObjId = DEP_ObjIterSelectNext(pstIter)) {
        if (IsModelTraced())
            MIMLIB_VTRACE_OutProcObjFmt(pstContext->usSessionId, uiObjId, pstLocal);
        DEP_OBJ_CB *pstObj = nullptr;
        if (uint32_t uiRet = DEP_ObjDepGetObjCB(pstContext->usSessionId, uiObjId, &pstObj))
            return Fail(uiRet, "ObjCBGet");
        if (MayRun(*pstObj, *pstEdit)) {
            *puiFound = 1;
            *puiObjId = uiObjId;
            return CFG_OK;
        }
        // The mark is what MayRun finds when a later object names this one as its father.
        pstObj->uiSkipped = 1;
    }
    return CFG_OK;
}
