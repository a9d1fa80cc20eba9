// Answers of the DBMS component that end a deletion of checkpoints, or let a clear of interface
// configuration go on.
#include "backup/tell_standby.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/clear/clear_pass.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/restore_checkpoint.h"
#include "commit/commit_effect.h"
#include "debug/trace/save_trace.h"
#include "file/extra_info.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

// Looks the waiting request up by the answer's session and transaction number. Nothing is kept
// from an earlier lookup, so a second call shows whether the request is still there; null means it
// is not.
CFG_WAIT_MSG_BUF *RequestOf(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetAppMsgContext(CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp), pstLocal);
}

// ---- Deleting ----------------------------------------------------------------------------------------

// Takes the checkpoints out of the lists. *pbAnswered: the event that tells the standby answers.
uint32_t Forget(CFG_WAIT_MSG_BUF &stContext, bool *pbAnswered, CFG_LOCAL_DATA *pstLocal)
{
    // pUserData is an untyped pointer. The destroy function stored beside it tells what it points
    // to, so the list may be read only after both checks below have passed.
    const auto *pstList = static_cast<const CFG_COMMIT_ID_LIST *>(stContext.pUserData);
    if (!pstList || stContext.pfnDestroy != CFG_FreeCommitIdList)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitIdList");
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBackupCkp");
    update->usSessionID = stContext.usSessionId;
    update->uiTransID = stContext.uiTransNo;
    update->uiLrID = stContext.uiLrId;
    update->uiVrID = stContext.uiVrId;
    // Here the record's ownership goes to CFG_DelCkpInfoProc with release(), so update is empty
    // afterwards and must not be used. If that call fails, *pbAnswered stays false and
    // CFG_MsgDelCkpProc answers with the error.
    if (pstList->uiKind == CFG_DEL_CKP_AUTO) { // mirrors itself, and takes the record for that
        const uint32_t uiRet = CFG_DelCkpInfoProc(pstList, update.release(), pstLocal);
        *pbAnswered = uiRet == CFG_OK;
        return uiRet ? Fail(uiRet, "DelCkpInfo") : CFG_OK;
    }
    // The record is only lent this time, because the standby event below still needs it.
    if (uint32_t uiRet = CFG_DelCkpInfoProc(pstList, update.get(), pstLocal))
        return Fail(uiRet, "DelCkpInfo");
    // Has to come before the move into AskStandby, after which update no longer holds the record.
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_DELETE, reinterpret_cast<uintptr_t>(update.get()));
    // They are deleted, whether the standby can be told or not.
    *pbAnswered = AskStandby(CFG_BAKEVT_DELETE_CKP, std::move(update), stContext, pstLocal) == CFG_OK;
    // Also returned when the standby could not be asked. *pbAnswered is false then, and
    // CFG_MsgDelCkpProc answers the request itself with this success.
    return CFG_OK;
}

// ---- The checkpoint of a clear -------------------------------------------------------------------------

struct Clear {
    // What the steps after a saved checkpoint share. The pointers are borrowed, and
    // CFG_SaveClearCfgCkpTerRspOnCheck checks all three before it hands the struct on, so the
    // helpers don't test them again.
    CFG_WAIT_MSG_BUF *pstContext;
    CFG_CLEAR_PART_CB *pstHandle;
    CFG_VS_CKP_CB *pstCkpCb;
    // The same sub-state makes GoOnWithClear notify the client instead of ending the clear.
    bool IsBefore() const { return pstHandle->usSubFsmState == CFG_CLEAR_FIRST; }
};

// Does nothing while the clear is in CFG_CLEAR_FIRST. A failure is only logged, since the clear
// goes on in either case.
void NoteCommit(const Clear &stClear, CFG_LOCAL_DATA *pstLocal)
{
    if (stClear.IsBefore())
        return;
    if (uint32_t uiRet = CFG_SetCommitExtraInfo2Rdb(stClear.pstContext->usSessionId, pstLocal))
        Fail(uiRet, "SetCommitExtra");
}

// True: the standby is being told, and the event's notify goes on with the clear.
bool RecordAndBackUp(const Clear &stClear, uint32_t uiTransNo, const CFG_CKP_SAVE_RESULT &stSaved,
                     CFG_LOCAL_DATA *pstLocal)
{
    const bool bBefore = stClear.IsBefore();
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstUpdate");
        return false;
    }
    // The checkpoint is entered under the control block's PreCommitId, not under a number taken
    // from the answer.
    const CFG_CKP_UPDATE_REQ stReq{.uiCommitId = stClear.pstCkpCb->PreCommitId, .uiKind = CFG_CKP_KIND_COMMIT};
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(stClear.pstContext->usSessionId, uiTransNo, &stReq, &stSaved,
                                                   update.get(), 0, pstLocal)) {
        Fail(uiRet, "UpdateCkpInfo");
        return false;
    }
    NoteCommit(stClear, pstLocal);
    // The update record is lent. CFG_ClearCfgSavCkpFinishBackup copies its content into the
    // event's own block, so it may be freed when this function returns.
    const uint32_t uiRet = CFG_ClearCfgSavCkpFinishBackup(stClear.pstContext, update.get(), CFG_OK, pstLocal);
    CFG_DEBUG("Backup ckp bIsOnePhaseCkpSav = %u, uiRet = 0x%08x", bBefore, uiRet);
    return uiRet == CFG_OK;
}

} // namespace

// Ends the request that waits for a deletion. The lists are changed only if the DBMS component
// reports success; after that either the standby event answers or this function does, never both.
uint32_t CFG_MsgDelCkpProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstRsp || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    // Nobody waits for the deletion of a base that a commit has replaced.
    if (CMF_GetTransType(pstRsp) != CFG_MSGTRANS_TYPE_TER_RSP || MsgTransNo(pstRsp) == CFG_TRANS_NONE)
        return CFG_OK;
    CFG_WAIT_MSG_BUF *pstContext = RequestOf(pstRsp, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetMsgContext");
    // A failure reported here skips Forget, so the checkpoints stay in the lists and the requester
    // gets this code.
    uint32_t uiResult = CFG_GetCfgiMsgRst(pstRsp);
    bool bAnswered = false;
    if (uiResult == CFG_OK)
        uiResult = Forget(*pstContext, &bAnswered, pstLocal);
    if (bAnswered)
        return CFG_OK;
    pstContext = RequestOf(pstRsp, pstLocal); // a failed event may have ended it
    // With the request gone nobody is left to answer, so the result goes back to the caller only.
    return pstContext ? AnswerQueuedAction(pstContext, uiResult, pstLocal) : uiResult;
}

// Goes on with a clear once its checkpoint is saved or has failed. Only when the standby is being
// told does it stop here; in the other cases after the checks it calls GoOnWithClear.
uint32_t CFG_SaveClearCfgCkpTerRspOnCheck(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_CKP_SAVE_RESULT stSaved{};
    if (!ReadSavedCheckpoint(pstRsp, stSaved))
        return Fail(CFG_ERR_PARA_INVALID, "pstBlockHeader");
    Clear stClear{.pstContext = RequestOf(pstRsp, pstLocal)};
    if (!stClear.pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    const uint32_t uiVrID = stClear.pstContext->uiVrId;
    stClear.pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    stClear.pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!stClear.pstHandle || !stClear.pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // Stopped before the result is looked at, because the answer has come whether the save worked
    // or not.
    CFG_TIMER &stTimer = stClear.pstHandle->stCkpTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    CFG_DEBUG("[CLEARCFG]CFG_UpdateCkpInfoOnCommit result is %d", static_cast<uint32_t>(stSaved.uiResult));
    if (stSaved.uiResult) { // the clear does without
        Fail(stSaved.uiResult, "GenCkpFail");
        LogMissingCheckpoint(stSaved.uiResult, uiVrID, pstLocal);
        NoteCommit(stClear, pstLocal);
    } else if (RecordAndBackUp(stClear, MsgTransNo(pstRsp), stSaved, pstLocal)) {
        // The event's notify carries on from here. Calling GoOnWithClear as well would move the
        // same clear forward twice.
        return CFG_OK;
    }
    // CFG_OK although there may be no checkpoint: its failure is logged, but is not a failure of
    // the clear.
    return GoOnWithClear(stClear.pstContext, CFG_OK, pstLocal);
}

uint32_t CFG_ClearCfgSavCkpFinishBackup(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_UPDATE_REC *pstUpdate,
                                        uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // A null pstContext gives a null handle, so the one check below covers both.
    const CFG_CLEAR_PART_CB *pstHandle = pstContext ? CFG_GetCurClearPartHandle(pstContext->uiVrId, pstLocal) : nullptr;
    if (!pstHandle || !pstUpdate)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // The block holds copies of the clear's state and of the update record, and a key instead of
    // the request's pointer, so it doesn't depend on them while the standby is asked.
    auto *pstSaved = NewBlock<CFG_CLEAR_SAVED_BAK>(pstLocal);
    if (!pstSaved)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstSaved");
    *pstSaved = {uiRet, RequestKey(*pstContext), *pstHandle, *pstUpdate};
    return AskStandby(CFG_BAKEVT_CLEAR_SAVED_CKP, Block<void>(pstSaved), *pstContext, pstLocal);
}

uint32_t GoOnWithClear(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // Both are read first, since they are still used after pstContext has been given to
    // CFG_ClearPartCfgNotifyCli.
    const uint16_t usSessionId = pstContext->usSessionId;
    const uint32_t uiVrID = pstContext->uiVrId;
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // In the first sub-state the clear is not over. The session is made ready, then the client is
    // notified, and if that works the function returns without EndClear. If it fails, its error
    // replaces uiResult and ends the clear below.
    if (pstHandle->usSubFsmState == CFG_CLEAR_FIRST) {
        if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal))
            Fail(uiRet, "SetSessStateErr");
        uiResult = CFG_ClearPartCfgNotifyCli(pstContext, pstLocal);
        Note("SavCkpEndNotCli", uiResult);
        if (uiResult == CFG_OK) {
            CFG_DEBUG("clear cfg begin notify cli(%u).", usSessionId);
            return CFG_OK;
        }
    }
    // A debugging switch: when it is on, the clear ends as timed out whatever its result was.
    if (DEP_IsStubCfgDbgTest(1))
        uiResult = CFG_ERR_MSG_PROC_TIME_OUT;
    return EndClear(pstContext, uiVrID, uiResult, pstLocal);
}
