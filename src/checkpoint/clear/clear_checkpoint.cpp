// The checkpoints before and after a clear of interface configuration: the DBMS component's answer,
// the standby's copy, and how the clear goes on.
#include "backup/tell_standby.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/clear/clear_pass.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/restore_checkpoint.h"
#include "file/extra_info.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "session/session.h"

namespace
{

// The request, the clear's handle and the checkpoint block that one answer concerns.
// CFG_SaveClearCfgCkpTerRspOnCheck looks them up and they are only borrowed here; all three must
// be set before the helpers below use them.
struct Clear {
    CFG_WAIT_MSG_BUF *pstContext;
    CFG_CLEAR_PART_CB *pstHandle;
    CFG_VS_CKP_CB *pstCkpCb;
    bool IsBefore() const { return pstHandle->usSubFsmState == CFG_CLEAR_FIRST; }
};

// Does nothing for the checkpoint before the clear. A failure is reported but does not hold up the
// clear.
void NoteCommit(const Clear &stClear, CFG_LOCAL_DATA *pstLocal)
{
    if (stClear.IsBefore())
        return;
    Report(CFG_SetCommitExtraInfo2Rdb(stClear.pstContext->usSessionId, pstLocal), "SetCommitExtra");
}

// True: the standby is being told, and the event's notify goes on with the clear.
bool RecordAndBackUp(const Clear &stClear, uint32_t uiTransNo, const CFG_CKP_SAVE_RESULT &stSaved,
                     CFG_LOCAL_DATA *pstLocal)
{
    const bool bBefore = stClear.IsBefore();
    // Owned here until the function returns. CFG_ClearCfgSavCkpFinishBackup copies the content
    // into a block of its own, so this one may go after that call.
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstUpdate");
        return false;
    }
    const CFG_CKP_UPDATE_REQ stReq{.uiCommitId = stClear.pstCkpCb->PreCommitId, .uiKind = CFG_CKP_KIND_COMMIT};
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(stClear.pstContext->usSessionId, uiTransNo, &stReq, &stSaved,
                                                   update.get(), 0, pstLocal)) {
        Fail(uiRet, "UpdateCkpInfo");
        return false;
    }
    NoteCommit(stClear, pstLocal);
    const uint32_t uiRet = CFG_ClearCfgSavCkpFinishBackup(stClear.pstContext, update.get(), CFG_OK, pstLocal);
    CFG_DEBUG("Backup ckp bIsOnePhaseCkpSav = %u, uiRet = 0x%08x", bBefore, uiRet);
    // On false the caller must go on with the clear itself. On true it must not, or the clear
    // would go on twice.
    return uiRet == CFG_OK;
}

} // namespace

uint32_t CFG_SaveClearCfgCkpTerRspOnCheck(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_CKP_SAVE_RESULT stSaved{};
    if (!ReadSavedCheckpoint(pstRsp, stSaved))
        return Fail(CFG_ERR_PARA_INVALID, "pstBlockHeader");
    // Session and transaction number together find the request. If none matches, the answer ends
    // in an error before the timer or the handle is touched.
    Clear stClear{.pstContext = CFG_GetAppMsgContext(CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp), pstLocal)};
    if (!stClear.pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    const uint32_t uiVrID = stClear.pstContext->uiVrId;
    stClear.pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    stClear.pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!stClear.pstHandle || !stClear.pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    CFG_TIMER &stTimer = stClear.pstHandle->stCkpTimer;
    // Must stop before anything goes on, otherwise CFG_ClearPartCfgSubTranTimeOut could still fire
    // and take the same step a second time.
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    CFG_DEBUG("[CLEARCFG]CFG_UpdateCkpInfoOnCommit result is %d", static_cast<uint32_t>(stSaved.uiResult));
    if (stSaved.uiResult) { // the clear does without
        Fail(stSaved.uiResult, "GenCkpFail");
        LogMissingCheckpoint(stSaved.uiResult, uiVrID, pstLocal);
        NoteCommit(stClear, pstLocal);
    } else if (RecordAndBackUp(stClear, MsgTransNo(pstRsp), stSaved, pstLocal)) {
        return CFG_OK;
    }
    return GoOnWithClear(stClear.pstContext, CFG_OK, pstLocal);
}

uint32_t CFG_ClearCfgSavCkpFinishBackup(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_UPDATE_REC *pstUpdate,
                                        uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CLEAR_PART_CB *pstHandle = pstContext ? CFG_GetCurClearPartHandle(pstContext->uiVrId, pstLocal) : nullptr;
    if (!pstHandle || !pstUpdate)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    auto *pstSaved = NewBlock<CFG_CLEAR_SAVED_BAK>(pstLocal);
    if (!pstSaved)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstSaved");
    *pstSaved = {uiRet, RequestKey(*pstContext), *pstHandle, *pstUpdate};
    // The block holds copies of the handle and the update, so later changes to either do not reach
    // it. Block<void> takes it over here; an early return added between the allocation and this
    // call would leak it.
    return AskStandby(CFG_BAKEVT_CLEAR_SAVED_CKP, Block<void>(pstSaved), *pstContext, pstLocal);
}

// In CFG_CLEAR_FIRST the outcome of telling the command line replaces uiResult, so a missing
// checkpoint does not stop the clear: CFG_ERR_ROLLBACK_TIMEOUT passed in still gives CFG_OK if the
// transaction starts. In another sub-state the same timeout reaches EndClear as the result.
uint32_t GoOnWithClear(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    const uint32_t uiVrID = pstContext->uiVrId;
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    if (pstHandle->usSubFsmState == CFG_CLEAR_FIRST) {
        Note("PreSavCkpBakEnd", usSessionId);
        // Takes back CFG_SESSION_STATE_CLEARCFG_SAVECKP, which CFG_ClearPartCfgSaveCkpProc set for
        // the wait.
        Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "SetSessStateErr");
        uiResult = CFG_ClearPartCfgNotifyCli(pstContext, pstLocal);
        Note("SavCkpEndNotCli", uiResult);
        if (uiResult == CFG_OK) {
            CFG_DEBUG("clear cfg begin notify cli(%u).", usSessionId);
            return CFG_OK;
        }
        Fail(uiResult, "ClrCfgNotCliErr");
    }
    if (DEP_IsStubCfgDbgTest(1))
        uiResult = CFG_ERR_MSG_PROC_TIME_OUT;
    return EndClear(pstContext, uiVrID, uiResult, pstLocal);
}
