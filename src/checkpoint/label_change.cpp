// Sets and clears labels of checkpoints that are there.
#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_exchange.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/user_label.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/shown_text.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"

namespace
{

// Changes a label in memory and on disk, or in neither.
uint32_t StoreLabel(CFG_CKP_INFO &stCkp, const char *szLabel, CFG_CKP_UPDATE_REC &stUpdate, CFG_VS_CKP_CB *pstCkpCb,
                    CFG_LOCAL_DATA *pstLocal)
{
    // The save below writes the records as they stand in the list, so the label has to change in
    // memory first. The old text is kept here to be put back if that save fails.
    char szOld[CFG_CKP_LABEL_LEN];
    memcpy(szOld, stCkp.stRec.UserLabel, sizeof(szOld));
    if (uint32_t uiRet = CopyText(stCkp.stRec.UserLabel, szLabel))
        return Fail(uiRet, "szLabel");
    uint32_t uiRet = CFG_SaveNomalCkpMngInfo(stUpdate.uiVrID, pstCkpCb, pstLocal);
    if (uiRet) {
        memcpy(stCkp.stRec.UserLabel, szOld, sizeof(szOld));
        return Fail(uiRet, "SaveCkpMng");
    }
    stUpdate.enUpdateCkpMng |= CFG_CKPMNG_COMMIT;
    return CFG_OK;
}

// Whether a rollback of the virtual system that runs just now goes to the file with this label.
bool IsRollbackTarget(uint32_t uiVrID, uint32_t uiCommitId, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsRollbacking(uiVrID, pstLocal))
        return false;
    CFG_DEBUG("CFG_ActionTagCleaLabelInLableList clear label %s.\n", szLabel);
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstRollback || pstRollback->uiRollbackType != CFG_ROLLBACK_CKP_FILE)
        return false;
    CFG_DEBUG("CFG_ActionTagCleaLabelInLableList rollback to label.\n");
    // The file name decides, not the label: commit 17 gives "17.chk", which is compared with the
    // name that the running rollback holds. szLabel serves the trace alone.
    const CkpFileName name(uiCommitId);
    CFG_DEBUG("CFG_ActionTagCleaLabelInLableList clear file name %s, rollback file name %s.\n", name.sz,
              pstRollback->aucFileName);
    return strcmp(pstRollback->aucFileName, name) == 0;
}

// For failures after QueueCkpAction: takes the request out of its queue, so that it does not wait
// for a deletion that was not sent. Hands uiRet through, so that a caller can return it at once.
uint32_t Drop(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

} // namespace

// Two ways end here. A label in the normal list is saved at once, then handed to the standby and
// answered. Where the checkpoint goes with its label, the methods below send off the deletion and
// set CFG_CKPMNG_LABEL, and this one returns without an answer or a hand-over.
uint32_t CFG_ActionTagUserLabel(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "TagUserLabel");
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstUpdate");
    // Kept apart from the block because the call that needs it also moves update away.
    const uint16_t usSessionId = update->usSessionID = CMF_GetSessionID(pstReq);
    uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &update->uiLrID, &update->uiVrID, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_ActionTagUserLabelProc(pstReq, pstAtom, update.get(), pstLocal);
    if (uiRet)
        return Fail(uiRet, "ActionTag");
    // Must come after the test of uiRet: the flag is set before the deletion is sent, so it can be
    // set on a failure, too.
    if (update->enUpdateCkpMng & CFG_CKPMNG_LABEL) {
        *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp); // the answer comes when the file is gone
        return CFG_OK;
    }
    uiRet = HandToStandby(CFG_BAKEVT_UPDATE_CKP, std::move(update), pstLocal, usSessionId);
    return uiRet ? Fail(uiRet, "ActionTag") : CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, ppstRsp);
}

// Takes the record out of the message and goes on by the label's text: an empty one means clear,
// anything else means set. pstUpdate must already name the virtual system.
uint32_t CFG_ActionTagUserLabelProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_CKP_UPDATE_REC *pstUpdate,
                                    CFG_LOCAL_DATA *pstLocal)
{
    CFG_TAG_CKP_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    // Fields from a message may be full to the last byte; the string functions below need an end.
    stRec.szCommitId[sizeof(stRec.szCommitId) - 1] = '\0';
    stRec.szLabel[sizeof(stRec.szLabel) - 1] = '\0';
    MakeShowable(stRec.szLabel);
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = SMP_StrToUint32(stRec.szCommitId, &uiCommitId))
        return Fail(uiRet, "StrToUint32");
    if (uiCommitId < CFG_CYCLE_CKP_BASE_NUM && IsNoUserLabel(stRec.szLabel))
        return Fail(CFG_INFO_LABEL_INVALID, "SMP_IsDigit");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstUpdate->uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    // After a failed read the lists are empty and saves are refused, so the number would not be
    // found and no label could be stored. The request therefore tries the read once more.
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return Fail(uiRet, "ReadCkpCb");
    return stRec.szLabel[0]
               ? CFG_ActionTagSetUserLabelProc(CMF_GetSessionID(pstReq), &stRec, uiCommitId, pstUpdate, pstCkpCb,
                                               pstLocal)
               : CFG_ActionTagClearUserLabelProc(pstReq, &stRec, uiCommitId, pstUpdate, pstCkpCb, pstLocal);
}

// Labels a checkpoint of the normal list. The checks run before anything changes, so a refusal
// leaves the record, the file and pstUpdate as they were.
uint32_t CFG_ActionTagSetUserLabelProc(uint16_t, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                       CFG_CKP_UPDATE_REC *pstUpdate, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    auto busy = [&](uint32_t uiReason, const char *szItem) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, uiReason);
        return Fail(CFG_ERR_SYSTEM_BUSY, szItem);
    };
    const uint32_t uiVrID = pstUpdate->uiVrID;
    if (CFG_IsUserCommitExclusiveLock(pstUpdate->uiLrID, uiVrID, pstLocal))
        return busy(CFG_BUSY_COMMIT, "IsUserCommit");
    // One that is found in the labelled list instead has its label already; a number in neither
    // list is an error.
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
    if (!pstCkp)
        return CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stLabelList, pstLocal) ? CFG_INFO_LABEL_HAS_ONE
                                                                              : Fail(CFG_ERR_RESERVEDF, "pstCurCkp");
    if (pstCkp->stRec.UserLabel[0])
        return CFG_INFO_LABEL_HAS_ONE;
    // With uiMaxLabelNum at 10, another label passes while 9 are counted and is refused once 10
    // are.
    if (CFG_GetLabeledCkpNum(uiVrID, pstLocal) >= pstLocal->stCheckpoint.uiMaxLabelNum)
        return CFG_INFO_LABEL_TOO_MANY;
    if (pstCkp->usExcluNum)
        return busy(CFG_BUSY_CKP_LOCKED, "IS_CKP_LOCK");
    if (CFG_CheckIsLabelExist(uiVrID, pstRec->szLabel, CFG_CKP_LABEL_LEN, pstLocal))
        return CFG_INFO_LABEL_EXISTS;
    return StoreLabel(*pstCkp, pstRec->szLabel, *pstUpdate, pstCkpCb, pstLocal);
}

// In the normal list the checkpoint stays and loses just the text. From CFG_CYCLE_CKP_BASE_NUM on,
// and in the labelled list, it is deleted together with its label and the answer has to wait. The
// normal list is asked before the labelled one, so a number in both keeps its checkpoint.
uint32_t CFG_ActionTagClearUserLabelProc(DMS_MSG *pstReq, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                         CFG_CKP_UPDATE_REC *pstUpdate, CFG_VS_CKP_CB *pstCkpCb,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (uiCommitId >= CFG_CYCLE_CKP_BASE_NUM) {
        pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_LABEL;
        return CFG_CycleCkp_ClearLabelProc(pstReq, uiCommitId, pstLocal);
    }
    if (CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal))
        return pstCkp->stRec.UserLabel[0] ? StoreLabel(*pstCkp, "", *pstUpdate, pstCkpCb, pstLocal)
                                          : uint32_t{CFG_INFO_LABEL_HAS_NONE};
    const CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stLabelList, pstLocal);
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "pstCurCkp");
    // A missing label is noted, and the deletion goes on.
    if (!pstCkp->stRec.UserLabel[0])
        Note("NoLabelOnClear", CFG_INFO_LABEL_HAS_NONE);
    pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_LABEL;
    return CFG_ActionTagCleaLabelInLableList(pstReq, pstRec, uiCommitId, pstLocal);
}

// ---- Checkpoints that end with their label ---------------------------------------------------------

uint32_t CFG_ActionTagCleaLabelInLableList(DMS_MSG *pstReq, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                           CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LABELLED = 1;
    // Both refusals come before the request is queued, so there is nothing to take back. A
    // rollback to another file does not hinder the deletion.
    if (IsBatchRunning(pstLocal->stBackupCb)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
        return Fail(CFG_ERR_SYSTEM_BUSY, "BatchState");
    }
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (IsRollbackTarget(uiVrID, uiCommitId, pstRec->szLabel, pstLocal)) {
        CFG_DEBUG("CFG_ActionTagCleaLabelInLableList system busy.\n");
        CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
        return Fail(CFG_ERR_SYSTEM_BUSY, "IsRollbacking");
    }
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The request must be queued before the message goes out, since the message carries the
    // session and transaction number of its context. CFG_OK at the end means sent, not deleted.
    if (uint32_t uiRet = QueueCkpAction(pstReq, CFG_DEL_CKP_WAIT_MS, &pstContext, pstLocal))
        return uiRet;
    if (uint32_t uiRet = AttachCommitIds(pstContext, CFG_DEL_CKP_LABEL, 0, &uiCommitId, 1, pstLocal))
        return Drop(pstContext, uiRet, pstLocal);
    CFG_DEBUG("CleaLabelInLableList:uiDelCkpNum = %u, uiCommitId = %u.", 1u, uiCommitId);
    uint32_t uiRet = CFG_SendDelCkpMsg2Dbms(pstLocal->uiDbmsCid, pstContext->usSessionId, pstContext->uiTransNo,
                                            &uiCommitId, 1, LABELLED, uiVrID, pstLocal);
    return uiRet ? Drop(pstContext, Fail(uiRet, "SendDelCkp"), pstLocal) : CFG_OK;
}

uint32_t CFG_CycleCkp_ClearLabelProc(DMS_MSG *pstReq, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    // The lower bound guards the unsigned subtraction below, which would wrap.
    // CFG_CYCLE_CKP_BASE_NUM + 3 gives uiId 3, the number by which the file name and the node are
    // looked up.
    if (!pstReq || uiCommitId < CFG_CYCLE_CKP_BASE_NUM)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearLabel");
    const uint32_t uiId = uiCommitId - CFG_CYCLE_CKP_BASE_NUM;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    if (CFG_CycleCkp_GetFileNameByCommitId(uiVrID, uiId, szName, pstLocal))
        return Fail(CFG_ERR_RESERVEDF, "GetFileName");
    // Whatever is not CFG_ERR_ROLLBACKING is told to the user as a batch backup.
    if (uint32_t uiRet = CFG_CycleCkp_DeleteCkp_Precheck(szName, uiVrID, pstLocal)) {
        if (uiRet == CFG_ERR_ROLLBACKING)
            CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
        else
            CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
        return Fail(uiRet, "DeletePrecheck");
    }
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetCurVs");
    const CFG_CKP_INFO *pstCkp = CFG_CycleCkp_GetNodeByCommitId(uiVrID, uiId, pstLocal);
    if (!pstCkp)
        return Fail(CFG_ERR_RESERVEDF, "GetNode");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = QueueCkpAction(pstReq, CFG_DEL_CKP_WAIT_MS, &pstContext, pstLocal))
        return uiRet;
    // The deletion goes by the label's text, taken from the node. That node is looked up before
    // the request is queued, so an unknown number needs no Drop.
    uint32_t uiRet = CFG_CycleCkp_NotifyDbmsDeleteCkp_ByLabel(pstContext, pstCkpCb, pstCkp->stRec.UserLabel, pstLocal);
    return uiRet ? Drop(pstContext, Fail(uiRet, "DeleteByLabel"), pstLocal) : CFG_OK;
}
