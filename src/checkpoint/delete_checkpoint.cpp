#include "checkpoint/delete_checkpoint.h"

#include <string>

#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_exchange.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "commit/trial/testrun.h"
#include "debug/trace/save_trace.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/log/trace_record.h"
#include "platform/system/protected_file.h"

namespace
{

uint32_t ClearAll(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ClearAllCheckPointMngInfo(uiVrID, pstLocal);
    if (uiRet)
        Fail(uiRet, "ClearAll");
    CFG_DelCkpFromBak("*.chk", CFG_CKP_DIR, uiVrID);
    return uiRet;
}

// Labelled checkpoints alone: their files stay, and the standby hears of it at once. The event
// answers the action.
uint32_t ForgetAtOnce(CFG_WAIT_MSG_BUF &stContext, const uint32_t *puiCommitId, uint32_t uiNum,
                      CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBackupCkp");
    update->usSessionID = stContext.usSessionId;
    update->uiTransID = stContext.uiTransNo;
    update->uiLrID = stContext.uiLrId;
    update->uiVrID = stContext.uiVrId;
    if (uint32_t uiRet = CFG_DelNomalCkpInfoProc(uiNum, puiCommitId, update.get(), 0, pstLocal))
        return Fail(uiRet, "DelNomalCkp");
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_DELETE, reinterpret_cast<uintptr_t>(update.get()));
    return AskStandby(CFG_BAKEVT_DELETE_CKP, std::move(update), stContext, pstLocal);
}

// The oldest commit that is left stands for all history before it.
uint32_t ReplaceBase(CFG_VS_CKP_CB &stCkpCb, CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DelBaseCkp(stUpdate.uiVrID, pstLocal);
    CFG_CKP_INFO *pstFirst = CFG_GetFirstCkp(&stCkpCb.stNormalList, pstLocal);
    if (!pstFirst)
        return CFG_OK;
    CFG_UnlockCkp(pstFirst, CFG_CKP_LOCK_ALL, pstLocal);
    if (uint32_t uiRet = CFG_UpdateBaseCkp(stUpdate.uiVrID, pstFirst, &stCkpCb, pstLocal))
        return Fail(uiRet, "pstCkpInfo"); // the next deletion tries again, as there is no base
    stUpdate.enUpdateCkpMng |= CFG_CKPMNG_BASE | (pstFirst->stRec.UserLabel[0] ? CFG_CKPMNG_LABEL : 0);
    stUpdate.uiNewBaseCommitId = pstFirst->stRec.uiCommitId;
    return CFG_OK;
}

// The labelled list first: a checkpoint in both lists does no harm after a power cut.
uint32_t SaveLists(CFG_VS_CKP_CB &stCkpCb, const CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiResult = CFG_OK;
    if (stUpdate.enUpdateCkpMng & CFG_CKPMNG_LABEL)
        if ((uiResult = CFG_SaveLabeledCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal)))
            Fail(uiResult, "SaveLabelCkpMng");
    if (stUpdate.enUpdateCkpMng & CFG_CKPMNG_COMMIT)
        if (uint32_t uiRet = CFG_SaveNomalCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal))
            uiResult = Fail(uiRet, "SaveCkpMng");
    return uiResult;
}

void NoteDeleted(CFG_CKP_UPDATE_REC &stUpdate, uint32_t uiCommitId)
{
    if (stUpdate.uiDelCkpNum < CFG_CKP_DEL_NUM)
        stUpdate.auiDelCommitId[stUpdate.uiDelCkpNum++] = uiCommitId;
}

// Somebody else's, chosen by their places in the same lists. They go when the DBMS has answered.
bool IsDeletionAtWork(const CFG_WAIT_MSG_BUF &stOwn, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_WAIT_MSG_BUF &stOther :
         ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[stOwn.stWaitPara.usQueueID].stMsgList)) {
        const CFG_COMMIT_ID_LIST *pstList = CommitIdsOf(&stOther);
        if (&stOther != &stOwn && pstList && pstList->uiNum && pstList->uiKind != CFG_DEL_CKP_AUTO &&
            pstList->uiVsId == stOwn.uiVrId)
            return true;
    }
    return false;
}

// Takes the checkpoints out of the lists. *pbAnswered: the event that tells the standby answers.
uint32_t Forget(CFG_WAIT_MSG_BUF &stContext, bool *pbAnswered, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_ID_LIST *pstList = CommitIdsOf(&stContext);
    if (!pstList)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitIdList");
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBackupCkp");
    update->usSessionID = stContext.usSessionId;
    update->uiTransID = stContext.uiTransNo;
    update->uiLrID = stContext.uiLrId;
    update->uiVrID = stContext.uiVrId;
    if (pstList->uiKind == CFG_DEL_CKP_AUTO) { // mirrors itself, and takes the record for that
        const uint32_t uiRet = CFG_DelCkpInfoProc(pstList, update.release(), pstLocal);
        *pbAnswered = uiRet == CFG_OK;
        return uiRet ? Fail(uiRet, "DelCkpInfo") : CFG_OK;
    }
    if (uint32_t uiRet = CFG_DelCkpInfoProc(pstList, update.get(), pstLocal))
        return Fail(uiRet, "DelCkpInfo");
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_DELETE, reinterpret_cast<uintptr_t>(update.get()));
    // They are deleted, whether the standby can be told or not.
    *pbAnswered = AskStandby(CFG_BAKEVT_DELETE_CKP, std::move(update), stContext, pstLocal) == CFG_OK;
    return CFG_OK;
}

uint32_t EndDeletion(CFG_WAIT_MSG_BUF &stContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stContext.usSessionId;
    const uint32_t uiTransNo = stContext.uiTransNo;
    bool bAnswered = false;
    if (uiResult == CFG_OK)
        uiResult = Forget(stContext, &bAnswered, pstLocal);
    if (bAnswered)
        return CFG_OK;
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, uiTransNo, pstLocal); // a failed event may end it
    return pstContext ? AnswerQueuedAction(pstContext, uiResult, pstLocal) : uiResult;
}

} // namespace

// ---- What actions on checkpoints have in common ----------------------------------------------------

uint32_t RefuseCkpActionWhileBusy(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsRollbacking(uiVrID, pstLocal)) {
        CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
        return Fail(CFG_ERR_SYSTEM_BUSY, "IsRollbacking");
    }
    if (IsBatchRunning(pstLocal->stBackupCb)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
        return Fail(CFG_ERR_SYSTEM_BUSY, "BatchState");
    }
    return CFG_OK;
}

uint32_t QueueCkpAction(DMS_MSG *pstReq, uint32_t uiMs, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiTransNo = CFG_TRANS_NONE;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, uiMs, 0, ppstContext))
        return Fail(uiRet, "InsertAppMsg");
    (*ppstContext)->uiTransNo = uiTransNo;
    return CFG_OK;
}

uint32_t AttachCommitIds(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiKind, uint32_t uiFlag, const uint32_t *puiCommitId,
                         uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_ID_LIST> list(NewBlock<CFG_COMMIT_ID_LIST>(pstLocal));
    Block<uint32_t> ids(uiNum ? NewBlock<uint32_t>(pstLocal, uiNum) : nullptr);
    if (!list || (uiNum && !ids))
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCommitIdList");
    if (uiNum)
        memcpy(ids.get(), puiCommitId, uiNum * sizeof(*puiCommitId));
    *list = {uiKind, uiNum, ids.release(), uiFlag, pstContext->uiVrId};
    pstContext->pUserData = list.release();
    pstContext->pfnDestroy = CFG_FreeCommitIdList;
    return CFG_OK;
}

const CFG_COMMIT_ID_LIST *CommitIdsOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    return DataOf<const CFG_COMMIT_ID_LIST>(pstContext, CFG_FreeCommitIdList);
}

void CFG_FreeCommitIdList(void *pvList, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstList = static_cast<CFG_COMMIT_ID_LIST *>(pvList);
    if (!pstList)
        return;
    // What is still there was not deleted, and may be read again.
    const CFG_VS_CKP_CB *pstCkpCb =
        pstList->uiKind == CFG_DEL_CKP_AUTO ? nullptr : CFG_GetVsCkpCb(pstList->uiVsId, pstLocal);
    for (uint32_t i = 0; pstCkpCb && i < pstList->uiNum; ++i)
        for (const DLL_LIST *pstCkps : {&pstCkpCb->stNormalList, &pstCkpCb->stLabelList})
            if (CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(pstList->puiCommitId[i], pstCkps, pstLocal))
                CFG_UnlockCkp(pstCkp, CFG_CKP_LOCK_EXCLUSIVE, pstLocal);
    FreeBlock(pstList->puiCommitId);
    FreeBlock(pstList);
}

// ---- The action ------------------------------------------------------------------------------------

uint32_t CFG_ActionDelCkp(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionDelCkp");
    uint32_t uiNum = 0, uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiNum))
        return uiRet;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = RefuseCkpActionWhileBusy(uiVrID, pstLocal))
        return uiRet;
    if (uiNum == CFG_DEL_CKP_ALL)
        return ClearAll(uiVrID, pstLocal);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = QueueCkpAction(pstReq, CFG_DEL_CKP_WAIT_MS, &pstContext, pstLocal))
        return uiRet;
    const uint16_t usQueueId = pstContext->stWaitPara.usQueueID, usSessionId = pstContext->usSessionId;
    const uint32_t uiTransNo = pstContext->uiTransNo;
    if (uint32_t uiRet = CFG_ActionDelCkpProc(pstContext, pstAtom, pstLocal)) {
        CFG_DeleteMsgFromQueue(usQueueId, usSessionId, uiTransNo, pstLocal);
        return Fail(uiRet, "ActionDelCkpProc");
    }
    *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp); // the answer comes later
    return CFG_OK;
}

uint32_t CFG_ActionDelCkpProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiNum))
        return uiRet;
    const uint32_t uiVrID = pstContext->uiVrId;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return Fail(uiRet, "ReadCkpCb");
    if (IsDeletionAtWork(*pstContext, pstLocal)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_CKP_LOCKED);
        return Fail(CFG_ERR_SYSTEM_BUSY, "DeletionAtWork");
    }
    if (uiNum == 0 || pstCkpCb->stNormalList.uiCount < uiNum)
        return Fail(CFG_ERR_RESERVEDF, "uiCommitNum");

    uint32_t uiTotal = 0, uiDelNum = 0, *puiAll = nullptr, *puiDel = nullptr;
    if (uint32_t uiRet = CFG_GetClearCommitId(uiVrID, pstCkpCb, uiNum, &uiTotal, &puiAll, &uiDelNum, &puiDel, pstLocal))
        return Fail(uiRet, "GetClearCommit");
    Block<uint32_t> all(puiAll), del(puiDel);
    CFG_DEBUG("CFG_ActionDelCkpProc ActDelCkpNum %u, InputDelckpNum %u", uiDelNum, uiTotal);
    if (uiDelNum == 0)
        return ForgetAtOnce(*pstContext, puiAll, uiTotal, pstLocal);
    if (uint32_t uiRet = AttachCommitIds(pstContext, CFG_DEL_CKP_NORMAL, 0, puiAll, uiTotal, pstLocal))
        return uiRet;
    CFG_DEBUG("Delete ckp req, uiDelCkpNum = %u", uiNum);
    if (uint32_t uiRet = CFG_SendDelCkpMsg2Dbms(pstLocal->uiDbmsCid, pstContext->usSessionId, pstContext->uiTransNo,
                                                puiDel, uiDelNum, 0, uiVrID, pstLocal))
        return Fail(uiRet, "SendDelCkp");
    for (uint32_t i = 0; i < uiTotal; ++i)
        if (!pstCkpCb->pstBase || puiAll[i] != pstCkpCb->pstBase->stRec.uiCommitId)
            Report(CFG_LockCkp(uiVrID, puiAll[i], CFG_CKP_LOCK_EXCLUSIVE, pstLocal), "uiCkpNum");
    return CFG_OK;
}

uint32_t CFG_GetClearCommitId(uint32_t, CFG_VS_CKP_CB *pstCkpCb, uint32_t uiNum, uint32_t *puiTotal,
                              uint32_t **ppuiCommitId, uint32_t *puiDelNum, uint32_t **ppuiDelCommitId,
                              CFG_LOCAL_DATA *pstLocal)
{
    *puiTotal = *puiDelNum = 0;
    *ppuiCommitId = *ppuiDelCommitId = nullptr;
    Block<uint32_t> all(NewBlock<uint32_t>(pstLocal, uiNum)), del(NewBlock<uint32_t>(pstLocal, uiNum));
    if (!all || !del)
        return Fail(CFG_ERR_MALLOC_FAILED, "puiDelCommitId");
    uint32_t uiTotal = 0, uiDelNum = 0;
    for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(pstCkpCb->stNormalList)) {
        if (uiTotal + 1 >= uiNum)
            break;
        all.get()[uiTotal++] = stCkp.stRec.uiCommitId;
        if (!stCkp.stRec.UserLabel[0])
            del.get()[uiDelNum++] = stCkp.stRec.uiCommitId;
    }
    if (uiTotal + 1 < uiNum)
        return Fail(CFG_ERR_RESERVEDF, "uiIndex");
    if (pstCkpCb->pstBase)
        all.get()[uiTotal++] = del.get()[uiDelNum++] = pstCkpCb->pstBase->stRec.uiCommitId;
    *puiTotal = uiTotal;
    *puiDelNum = uiDelNum;
    *ppuiCommitId = uiTotal ? all.release() : nullptr;
    *ppuiDelCommitId = uiDelNum ? del.release() : nullptr;
    return CFG_OK;
}

// ---- The lists after the answer --------------------------------------------------------------------

uint32_t CFG_DelCkpInfoProc(const CFG_COMMIT_ID_LIST *pstList, CFG_CKP_UPDATE_REC *pstUpdate, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstList || !pstUpdate)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelCkpInfo");
    if (pstList->uiKind == CFG_DEL_CKP_AUTO)
        return CFG_CycleCkp_DelCkpProc(pstList->uiNum, pstList->puiCommitId, pstUpdate, pstLocal);
    if (pstList->uiNum == 0 || !pstList->puiCommitId)
        return CFG_OK;
    uint32_t uiRet =
        pstList->uiKind == CFG_DEL_CKP_LABEL
            ? CFG_DelLabelCkpInfoProc(pstList->uiNum, pstList->puiCommitId, pstUpdate, pstLocal)
            : CFG_DelNomalCkpInfoProc(pstList->uiNum, pstList->puiCommitId, pstUpdate, pstList->uiFlag, pstLocal);
    return uiRet ? Fail(uiRet, "DelCkpInfo") : CFG_OK;
}

uint32_t CFG_DelNomalCkpInfoProc(uint32_t uiNum, const uint32_t *puiCommitId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstUpdate || uiNum > CFG_CKP_DEL_NUM || (uiNum && !puiCommitId))
        return Fail(CFG_ERR_PARA_INVALID, "uiDelCkpNum");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstUpdate->uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    for (uint32_t i = 0; i < uiNum; ++i) {
        const uint32_t uiCommitId = puiCommitId[i];
        if (pstCkpCb->pstBase && pstCkpCb->pstBase->stRec.uiCommitId == uiCommitId) {
            pstUpdate->bDelFirCkp = 1;
            pstUpdate->baseCommitId = uiCommitId;
            continue;
        }
        CFG_CKP_INFO *pstCkp = CFG_RemoveCkp(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
        if (pstCkp && pstCkp->stRec.UserLabel[0] && uiFlag == 0) { // lives on for its label
            CFG_UnlockCkp(pstCkp, CFG_CKP_LOCK_ALL, pstLocal);
            CFG_InsertCkp(pstCkp, &pstCkpCb->stLabelList, pstLocal);
            pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_LABEL;
            continue;
        }
        FreeBlock(pstCkp);
        NoteDeleted(*pstUpdate, uiCommitId);
    }
    // The files are gone already, so the lists are saved whatever becomes of the base.
    uint32_t uiBaseRet = CFG_OK;
    if (pstUpdate->bDelFirCkp || !pstCkpCb->pstBase)
        uiBaseRet = ReplaceBase(*pstCkpCb, *pstUpdate, pstLocal);
    pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_COMMIT;
    uint32_t uiRet = SaveLists(*pstCkpCb, *pstUpdate, pstLocal);
    return uiBaseRet ? uiBaseRet : uiRet;
}

uint32_t CFG_DelLabelCkpInfoProc(uint32_t uiNum, const uint32_t *puiCommitId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstUpdate || !puiCommitId || uiNum > pstLocal->stCheckpoint.uiMaxLabelNum || uiNum > CFG_CKP_DEL_NUM)
        return Fail(CFG_ERR_PARA_INVALID, "uiDelCkpNum");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstUpdate->uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    for (uint32_t i = 0; i < uiNum; ++i) {
        CFG_DeleteCkp(puiCommitId[i], &pstCkpCb->stLabelList, pstLocal);
        NoteDeleted(*pstUpdate, puiCommitId[i]);
    }
    pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_LABEL;
    return SaveLists(*pstCkpCb, *pstUpdate, pstLocal);
}

uint32_t CFG_CycleCkp_DelCkpProc(uint32_t uiNum, const uint32_t *puiId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> update(pstUpdate);
    if (!pstUpdate || uiNum != 1 || !puiId)
        return Fail(CFG_ERR_PARA_INVALID, "uiDelCkpNum");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstUpdate->uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    CFG_CYCLE_CKP_CB &stCycle = pstCkpCb->stCycle;
    const uint32_t uiId = puiId[0]; // the event's end frees the list
    NoteDeleted(*pstUpdate, uiId);
    if (const CFG_CKP_INFO *pstCkp = CFG_CycleCkp_GetNodeByCommitId(pstUpdate->uiVrID, uiId, pstLocal))
        CFG_CycleCkp_GetCkpFileNameByLabel(pstCkp->stRec.UserLabel, pstUpdate->szFileName, pstLocal);
    CFG_WAIT_MSG_BUF *pstRequest = CFG_GetAppMsgContext(pstUpdate->usSessionID, pstUpdate->uiTransID, pstLocal);
    if (uint32_t uiRet = pstRequest ? AskStandby(CFG_BAKEVT_DELETE_CYCLE_CKP, std::move(update), *pstRequest, pstLocal)
                                    : HandToStandby(CFG_BAKEVT_DELETE_CYCLE_CKP, std::move(update), pstLocal))
        return uiRet;
    CFG_CycleCkp_DeleteNodeByCommitId(&stCycle, uiId, pstLocal);
    if (uint32_t uiRet = CFG_CycleCkp_UpdateMngFile(&stCycle, pstLocal))
        return Fail(uiRet, "UpdateMngFile");
    return Report(CFG_CycleCkp_BackMngFile(&stCycle, pstLocal), "BackMngFile");
}

// ---- Everything ------------------------------------------------------------------------------------

void DeleteCheckpointFiles(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    char szPattern[CFG_PATH_LEN];
    if (Report(CFG_GetTargetCkpFileFullPath(szPattern, "*.chk", uiVsId), "GetTarget") == CFG_OK)
        CFG_DeleteCheckPointFile(szPattern, sizeof(szPattern), pstLocal); // there may be none
}

uint32_t CFG_ClearAllCheckPointMngInfo(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_DestroyCheckPointMngInfo(uiVsId, pstLocal), "DelCkpRet");
    DeleteCheckpointFiles(uiVsId, pstLocal);
    Report(TellStandby(CFG_BAKEVT_CLEAR_ALL_CKP, CFG_BakHandle(uiVsId), pstLocal), "BackupId");
    return CFG_OK;
}

uint32_t CFG_DestroyCheckPointMngInfo(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    // The lists go first, and for good, or a power cut would bring all of it back.
    char szPath[CFG_PATH_LEN];
    for (const char *szList : {CFG_CKP_MNG_FILE, CFG_CKP_LABEL_MNG_FILE, CFG_CYCLE_CKP_MNG_FILE})
        if (CFG_GetTargetCkpMngFileFullPath(szPath, szList, uiVsId) == CFG_OK)
            Report(PLT_RemoveFile(szPath, PLT_FILE_WITH_COPY | PLT_FILE_GONE_FOR_GOOD), "DelMngFile");
    auto deleteFiles = [&](const char *szItem) {
        uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, "*.chk", uiVsId);
        if (uiRet == CFG_OK)
            uiRet = CFG_DeleteCheckPointFile(szPath, sizeof(szPath), pstLocal);
        if (uiRet)
            Fail(uiRet, szItem);
    };
    if (!IsActiveBoard(pstLocal))
        deleteFiles("DelMngFile");
    CFG_DelCkpFromBak("*", CFG_CKP_MNG_DIR, uiVsId);
    pstCkpCb->ucNotRead = 0; // there is nothing left to read
    CFG_CYCLE_CKP_CB &stCycle = pstCkpCb->stCycle;
    if (CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal); pstNewest && pstCkpCb->pstBase) {
        deleteFiles("DelChkFile");
        CFG_DelBaseCkp(uiVsId, pstLocal);
        pstCkpCb->NextCommitId = pstNewest->stRec.uiCommitId + 1;
        Report(CFG_UpdateBaseCkp(uiVsId, pstNewest, pstCkpCb, pstLocal), "UpdateBase");
    }
    CFG_ClearCkpListExt(&pstCkpCb->stNormalList, pstLocal);
    CFG_ClearCkpListExt(&pstCkpCb->stLabelList, pstLocal);
    CFG_CycleCkp_ClearList(&stCycle, pstLocal);
    stCycle.uiVsId = uiVsId;
    CFG_CycleCkp_ClearGarbageFile(&stCycle, pstLocal); // without their list no start would look for them
    return CFG_OK;
}

uint32_t CFG_DeleteCheckPointFile(char *szPattern, uint32_t, CFG_LOCAL_DATA *)
{
    if (!szPattern)
        return CFG_ERR_PARA_NULLPTR;
    if (!*szPattern)
        return CFG_OK;
    const std::vector<FolderEntry> files = FilesLike(szPattern);
    for (const auto &[path, name] : files)
        if (name != CFG_TESTRUN_CKP_FILE)
            Report(PLT_RemoveFile(path.c_str()), "DelFileErr");
    return files.empty() ? PLT_ERR_NO_FILE : CFG_OK;
}

uint32_t CFG_MsgDelCkpProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstRsp || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    // Nobody waits for the deletion of a base that a commit has replaced.
    if (CMF_GetTransType(pstRsp) != CFG_MSGTRANS_TYPE_TER_RSP || MsgTransNo(pstRsp) == CFG_TRANS_NONE)
        return CFG_OK;
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp), pstLocal);
    if (!CommitIdsOf(pstContext))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    return EndDeletion(*pstContext, CFG_GetCfgiMsgRst(pstRsp), pstLocal);
}

bool DeleteWithoutDbms(CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_ID_LIST *pstList = CommitIdsOf(&stContext);
    if (!pstList || pstList->uiNum == 0)
        return false;
    Report(CFG_AdjustMsgTimeout(&stContext, CFG_DEL_CKP_WAIT_MS, pstLocal), "AdjustMsgTimeout"); // for the standby
    EndDeletion(stContext, CFG_OK, pstLocal);
    return true;
}
