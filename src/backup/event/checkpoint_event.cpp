/*
 * Each event here has a compose function that turns its handle into objects of a backup
 * transaction, and most have a notify function that gets the same handle when the transaction is
 * over. Composing only reads the handle; the notify takes it over, then unlocks, answers the
 * waiting request or goes on with the interrupted work. The checkpoint events share
 * AppendCheckpoint and AppendFiles, which send the change record and the files that its flags
 * select. After CFG_BAK_NOTIFY_FAILED a notify does no more than release the handle, since that
 * outcome is left to whoever started the event.
 */
#include "backup/event/checkpoint_event.h"

#include "backup/batch/batch_item.h"
#include "backup/tell_standby.h"
#include "backup/type/checkpoint_type.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/control_block.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"

namespace
{

constexpr uint32_t SCENE_CLEAR_IF = 114; // testers see how a failure is answered

// The flags are independent bits, so both files may go: a value of 3 sends the commit file and
// then the label file, while 4 sends neither, as it concerns only the base checkpoint.
uint32_t AppendManagementFiles(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp, CFG_LOCAL_DATA *pstLocal)
{
    if (stCkp.enUpdateCkpMng & CFG_CKPMNG_COMMIT)
        if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_CKP_MNG_FILE, stCkp.uiVrID, pstLocal))
            return Fail(uiRet, "BakCkpMngFile");
    if (stCkp.enUpdateCkpMng & CFG_CKPMNG_LABEL)
        if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_CKP_LABEL_MNG_FILE, stCkp.uiVrID, pstLocal))
            return Fail(uiRet, "LableMngFile");
    return CFG_OK;
}

// The base file depends on its flag, but the new checkpoint's file is sent without any test.
// CheckpointFile::New may therefore be listed only where uiCrtCommitId names a saved checkpoint,
// which AppendCheckpoint ensures through bSaveCkp.
uint32_t AppendFile(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp, CheckpointFile file,
                    CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    switch (file) {
    case CheckpointFile::Base:
        if (stCkp.enUpdateCkpMng & CFG_CKPMNG_BASE)
            uiRet = CFG_BakBaseCkpFile(pstTrans, stCkp.uiNewBaseCommitId, stCkp.uiVrID, pstLocal);
        return uiRet ? Fail(uiRet, "BakBaseCkpFile") : CFG_OK;
    case CheckpointFile::New:
        uiRet = CFG_BakOneCkpFile(pstTrans, stCkp.uiCrtCommitId, stCkp.uiVrID, pstLocal);
        return uiRet ? Fail(uiRet, "BakOneCkpFile") : CFG_OK;
    case CheckpointFile::Management:
        return AppendManagementFiles(pstTrans, stCkp, pstLocal);
    }
    return CFG_OK;
}

// Files are appended in the order of the list. The first failure ends the walk, and what was
// appended before it is not taken back here.
uint32_t AppendFiles(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp,
                     std::initializer_list<CheckpointFile> files, CFG_LOCAL_DATA *pstLocal)
{
    for (CheckpointFile file : files)
        if (uint32_t uiRet = AppendFile(pstTrans, stCkp, file, pstLocal))
            return uiRet;
    return CFG_OK;
}

} // namespace

uint32_t AppendCheckpoint(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp,
                          std::initializer_list<CheckpointFile> files, CFG_LOCAL_DATA *pstLocal)
{
    // Without a saved checkpoint this is a success that appends nothing, not even the record. An
    // event that must send the record regardless has to do so itself, as the clear of interface
    // configuration does.
    if (!stCkp.bSaveCkp)
        return CFG_OK;
    // The record goes in front of its files.
    if (uint32_t uiRet =
            CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CKP, &stCkp, sizeof(stCkp), pstLocal))
        return Fail(uiRet, "BakTransCKP");
    return AppendFiles(pstTrans, stCkp, files, pstLocal);
}

// ---- A checkpoint that was saved for a restored virtual system

uint32_t CFG_Bakevt_VsRestoreCkpCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCkp = static_cast<const CFG_CKP_UPDATE_REC *>(pvHandle);
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
    return AppendCheckpoint(pstTrans, *pstCkp, {CheckpointFile::Base, CheckpointFile::New, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_VsRestoreCkpNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> pstCkp(static_cast<CFG_CKP_UPDATE_REC *>(pvHandle));
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
    // The lock is released after a timeout or the loss of the standby too, not only after a full
    // success. A failed unlock is reported but does not change the result.
    if (uiStatus != CFG_BAK_NOTIFY_FAILED)
        Report(CFG_UnLock(pstCkp->uiLrID, pstCkp->uiVrID, pstCkp->usSessionID, CFG_UNLOCK_PLAIN, pstLocal),
               "CFG_UnLock");
    return CFG_OK;
}

// ---- A finished rollback

uint32_t CFG_Bakevt_RollbackFinishCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstEnd = static_cast<const CFG_ROLLBACK_FINISH_BAK *>(pvHandle);
    // The handle is a copy made when the event was started. The rollback itself must still exist,
    // because its type and its Vsid are read from the live object below.
    const CFG_ROLLBACK_HANDLE *pstLive = pstEnd ? CFG_GetCurRollbackHandle(pstEnd->stCkp.uiVrID, pstLocal) : nullptr;
    if (!pstLive)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstRollback");
    const CFG_CKP_UPDATE_REC &stCkp = pstEnd->stCkp;
    // These are the two types for which the commit event sends a replace file to the standby, so
    // only they need the object that deletes it.
    if (pstLive->uiRollbackType == CFG_ROLLBACK_CFG_FILE || pstLive->uiRollbackType == CFG_ROLLBACK_RESET_FILE)
        if (uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_REPLACE_FILE,
                                                             &pstLive->Vsid, sizeof(pstLive->Vsid), pstLocal))
            return Fail(uiRet, "DelReplaceFile");
    // A missing result file does not stop the event: the failure is reported and the rollback's
    // state still travels. The objects after it are required.
    Report(CFG_BakCkpMngFile(pstTrans, CFG_ROLLBACK_RESULT_FILE, stCkp.uiVrID, pstLocal), "BakCkpMng");
    // The copy in the event is sent, not pstLive, which still shows the rollback as it is on this
    // board.
    if (uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_ROLLBACK, &pstEnd->stHandle,
                                                         sizeof(pstEnd->stHandle), pstLocal))
        return Fail(uiRet, "RollbackHandle");
    CFG_DEBUG("CFG_Bakevt_RollbackFinishCompose, Append bak obj(CFG_BACKUP_TYPE_DELETE_CKP), Vs = %u, CreateCkpId = "
              "%d, bDelBase = %d, baseCommitId = %d, DelCkpNum = %d",
              stCkp.uiVrID, stCkp.uiCrtCommitId, stCkp.bDelFirCkp, stCkp.baseCommitId, stCkp.uiDelCkpNum);
    return AppendCheckpoint(pstTrans, stCkp, {CheckpointFile::Base, CheckpointFile::New, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_RollbackFinishNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_ROLLBACK_FINISH_BAK> pstEnd(static_cast<CFG_ROLLBACK_FINISH_BAK *>(pvHandle));
    if (!pstEnd || uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK; // the caller of the event releases the rollback
    const uint32_t uiVsId = pstEnd->stHandle.Vsid;
    const CFG_ROLLBACK_HANDLE *pstLive = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    // By the time of the notify the rollback may be over, and another may have begun in the same
    // virtual system. Comparing WorkTrans with the copy in the event keeps this notify from
    // releasing that later one.
    if (!pstLive || pstLive->Worksession == CFG_SESSION_NONE || pstLive->WorkTrans != pstEnd->stHandle.WorkTrans)
        return CFG_OK; // somebody has released it meanwhile
    DMS_MSG *pstRsp = nullptr;
    // The release hands back a response only where there is one to send. Whether sending it
    // succeeds is reported but does not alter the returned result.
    uint32_t uiRet = CFG_RollbackReleaseRes(FindWaitingRequest(pstEnd->stRequest, pstLocal), uiVsId, pstEnd->uiResult,
                                            pstLocal, &pstRsp);
    if (pstRsp)
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
    return uiRet;
}

// ---- Deleted checkpoints

uint32_t CFG_Bakevt_DeleteCkpInfoCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCkp = static_cast<const CFG_CKP_UPDATE_REC *>(pvHandle);
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
    // Here the files go before the record, the reverse of AppendCheckpoint, and bSaveCkp is not
    // looked at: a deletion is sent even though no checkpoint was saved.
    if (uint32_t uiRet = AppendFiles(pstTrans, *pstCkp, {CheckpointFile::Management, CheckpointFile::Base}, pstLocal))
        return uiRet;
    uint32_t uiRet =
        CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CKP, pstCkp, sizeof(*pstCkp), pstLocal);
    return uiRet ? Fail(uiRet, "BakTransCKP") : CFG_OK;
}

uint32_t CFG_Bakevt_DeleteCkpInfoNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> pstCkp(static_cast<CFG_CKP_UPDATE_REC *>(pvHandle));
    if (!pstCkp || uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK;
    // This event has no CFG_REQUEST_KEY; the session and the transaction in the record identify
    // the request that waits.
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(pstCkp->usSessionID, pstCkp->uiTransID, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetAppMsgContext");
    // The request is answered with CFG_OK also after a timeout or without a standby, because the
    // deletion on this board does not depend on either.
    return AnswerQueuedAction(pstContext, CFG_OK, pstLocal);
}

// ---- Changed records, and a virtual system whose checkpoints are all gone

uint32_t CFG_Bakevt_UpdateCkpInfoCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCkp = static_cast<const CFG_CKP_UPDATE_REC *>(pvHandle);
    // Only files travel, without a CFG_BACKUP_TYPE_DELETE_CKP record. The base file is among them
    // only when CFG_CKPMNG_BASE is set.
    return pstCkp ? AppendFiles(pstTrans, *pstCkp, {CheckpointFile::Management, CheckpointFile::Base}, pstLocal)
                  : Fail(CFG_ERR_PARA_NULLPTR, "pstCkp");
}

// No request waits for this event, so the status is of no interest and only the handle is
// released.
uint32_t CFG_Bakevt_UpdateCkpInfoNotify(uint32_t, uint32_t, void *pvHandle, CFG_LOCAL_DATA *)
{
    FreeBlock(pvHandle);
    return CFG_OK;
}

uint32_t CFG_Bakevt_ClearCkpAllCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The number itself is stored in the pointer, so there is nothing to free. Virtual system 0
    // arrives as a null pointer, which is why null is not refused here.
    const auto uiVsId = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvHandle));
    if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CLEAR_ALL_CKP, uiVsId, pstLocal))
        return Fail(uiRet, "ClrBakCkp");
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClrBakCkpNULL");
    // The file belongs to the last number before NextCommitId: with NextCommitId at 1005 it is
    // that of 1004. A failure is only reported, so the order to clear still reaches the standby.
    Report(CFG_BakBaseCkpFile(pstTrans, pstCkpCb->NextCommitId - 1, uiVsId, pstLocal), "ClrBakCkpFile");
    return CFG_OK;
}

// ---- The checkpoint of a clear

uint32_t CFG_Bakevt_ClearCfgSavCkpFinishCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstSaved = static_cast<const CFG_CLEAR_SAVED_BAK *>(pvHandle);
    if (!pstSaved)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstSaved");
    CFG_CKP_UPDATE_REC stCkp = pstSaved->stCkp;
    CFG_DEBUG("CFG_Bakevt_ClearCfgSavCkpFinishCompose, Append bak obj(CFG_BACKUP_TYPE_DELETE_CKP), Vs = %u, "
              "CreateCkpId = %d, bDelBase = %d, baseCommitId = %d, DelCkpNum = %d",
              stCkp.uiVrID, stCkp.uiCrtCommitId, stCkp.bDelFirCkp, stCkp.baseCommitId, stCkp.uiDelCkpNum);
    // This case has to be handled before AppendCheckpoint, which would append nothing at all for
    // it.
    if (!stCkp.bSaveCkp) { // nothing was saved: the standby still gets the record
        uint32_t uiRet =
            CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CKP, &stCkp, sizeof(stCkp), pstLocal);
        return uiRet ? Fail(uiRet, "BakTransCKP") : CFG_OK;
    }
    return AppendCheckpoint(pstTrans, stCkp, {CheckpointFile::Base, CheckpointFile::New, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_ClearCfgSavCkpFinishNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CLEAR_SAVED_BAK> pstSaved(static_cast<CFG_CLEAR_SAVED_BAK *>(pvHandle));
    if (!pstSaved || uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK; // the caller of the event goes on with the clear
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstSaved->stRequest, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsgContext");
    // The clear goes on with the result that was noted when the checkpoint was saved. Neither a
    // timeout nor a lost standby turns it into a failure.
    return GoOnWithClear(pstContext, pstSaved->uiResult, pstLocal);
}

// ---- How clearing an interface went

uint32_t CFG_Bakevt_ClearIfCfgRsltCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle is itself the payload, so it must point to a complete CFG_BAK_CLEARIF_RSLT.
    if (uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_CLEAR_IF_RSLT, pvHandle,
                                                         sizeof(CFG_BAK_CLEARIF_RSLT), pstLocal))
        return Fail(uiRet, "ClearCfgBackup");
    // In the test scene the compose fails although its object has been appended, which exercises
    // the failure path of the event.
    return DEP_IsStubTestScene(SCENE_CLEAR_IF) ? CFG_ERR_BASE : CFG_OK;
}
