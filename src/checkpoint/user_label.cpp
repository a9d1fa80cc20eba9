#include "checkpoint/user_label.h"

#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_exchange.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/restore_checkpoint.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/shown_text.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "restore/board_state.h"
#include "restore/dcn.h"
#include "session/lock/lock.h"

namespace
{

constexpr uint32_t WAIT_MS = 120000;

uint32_t ReadTexts(const CMF_ATOM *pstAtom, CFG_USER_LABEL_CKP_REC &stRec)
{
    uint32_t uiRet = ReadRecord(pstAtom, stRec);
    stRec.szLabel[sizeof(stRec.szLabel) - 1] = '\0';
    stRec.szDescription[sizeof(stRec.szDescription) - 1] = '\0';
    MakeShowable(stRec.szLabel);
    MakeShowable(stRec.szDescription);
    return uiRet;
}

uint32_t CheckLabel(uint32_t uiVrID, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = RefuseLabelledCheckpoint(uiVrID, szLabel, pstLocal))
        return Fail(uiRet, "UserLabel");
    if (!*szLabel || IsNoUserLabel(szLabel))
        return Fail(CFG_INFO_LABEL_INVALID, "IsDigit");
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (pstTrial && pstTrial->enTestrunState == CFG_TESTRUN_RUNNING)
        return Fail(CFG_ERR_IS_TESTRUN, "Testrun");
    return CFG_IsDeleteConfigDataState(pstLocal) ? Fail(CFG_INFO_DELETING_DATA, "IsDeleteConfig") : CFG_OK;
}

uint32_t Lock(const CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    uint32_t uiRet = CFG_SetLockEvent(stContext.usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal);
    if (uiRet)
        return Fail(uiRet, "SetLockEvent");
    uiRet = CFG_Lock(stContext.uiLrId, stContext.uiVrId, &stReq, pstLocal);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED)
        CFG_AddSysLockInfoCodeParas(stContext.uiLrId, stContext.uiVrId, pstLocal);
    return uiRet ? Fail(uiRet, "CFG_Lock") : CFG_OK;
}

void Unlock(const CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UnLock(stContext.uiLrId, stContext.uiVrId, stContext.usSessionId, CFG_UNLOCK_END, pstLocal);
}

// Has the DBMS component save the configuration. Its answer finds the list on the request.
uint32_t AskForCheckpoint(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_AllocNewCommitId(pstContext->uiVrId, &uiCommitId, pstLocal))
        return Fail(uiRet, "AllocNewCommit");
    const CkpFileName name(uiCommitId);
    const uint32_t uiNoBase = CFG_IsBaseCkpExist(pstContext->uiVrId, pstLocal) ? 0 : CFG_DEL_CKP_NO_BASE;
    if (uint32_t uiRet = AttachCommitIds(pstContext, CFG_DEL_CKP_NORMAL | uiNoBase, 0, nullptr, 0, pstLocal))
        return uiRet;
    return CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, name, pstLocal);
}

// Puts the saved checkpoint into the list, with a base below it when there was none.
uint32_t Record(const CFG_WAIT_MSG_BUF &stContext, const CFG_CKP_SAVE_RESULT &stSaved, CFG_CKP_UPDATE_REC &stUpdate,
                CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_ID_LIST *pstList = CommitIdsOf(&stContext);
    if (!pstList)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitIdList");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stContext.uiVrId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    const uint32_t uiCommitId = pstCkpCb->PreCommitId;
    if (pstList->uiKind & CFG_DEL_CKP_NO_BASE) {
        if (uint32_t uiRet =
                CFG_SaveBaseCkpRspProc(stContext.uiVrId, pstCkpCb, &stSaved, &stUpdate.uiNewBaseCommitId, pstLocal))
            return uiRet;
        stUpdate.enUpdateCkpMng |= CFG_CKPMNG_BASE;
    }
    char szDescription[CFG_CKP_DESC_LEN], szLabel[CFG_CKP_LABEL_LEN];
    Msg request(CFG_CopyRelMsg(stContext.pMsg));
    if (!request)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    if (uint32_t uiRet = CFG_GetCkpDescriptionFromActionReq(request.get(), szDescription, szLabel,
                                                            sizeof(szDescription), sizeof(szLabel), pstLocal))
        return uiRet;
    const CFG_CKP_UPDATE_REQ stReq{szDescription, szLabel, uiCommitId, CFG_CKP_KIND_COMMIT};
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(stContext.usSessionId, stContext.uiTransNo, &stReq, &stSaved,
                                                   &stUpdate, 0, pstLocal))
        return Fail(uiRet, "UpdateCkpInfo");
    return stUpdate.bSaveCkp ? CFG_OK : Fail(CFG_ERR_FILE_NOT_EXIST, "bSaveCkp"); // the label names nothing
}

} // namespace

bool IsNoUserLabel(const char *szLabel)
{
    return SMP_IsDigit(szLabel[0]) || strcmp(szLabel, "-") == 0;
}

uint32_t RefuseLabelledCheckpoint(uint32_t uiVrID, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    if (RunsProtected(pstLocal))
        return CFG_INFO_DCN_PROTECTED;
    if (strcmp(szLabel, "-") == 0) // stands for none
        return CFG_INFO_LABEL_INVALID;
    if (CFG_GetLabeledCkpNum(uiVrID, pstLocal) >= pstLocal->stCheckpoint.uiMaxLabelNum)
        return CFG_INFO_LABEL_TOO_MANY;
    return CFG_CheckIsLabelExist(uiVrID, szLabel, CFG_CKP_LABEL_LEN, pstLocal) ? uint32_t{CFG_INFO_LABEL_EXISTS}
                                                                               : CFG_OK;
}

uint32_t CFG_GetUserLabelCkpMaxNum(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SPEC_LABELS = 0x081500B6;
    uint32_t uiMax = 0;
    if (DEP_GetPaf(SPEC_LABELS, &uiMax) != CFG_OK || uiMax == 0)
        uiMax = CFG_USER_LABEL_DEFAULT_NUM;
    pstLocal->stCheckpoint.uiMaxLabelNum = uiMax;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[commitlabel]commit label max num:%u.", uiMax);
    return CFG_OK;
}

// ---- The action ------------------------------------------------------------------------------------

uint32_t CFG_ActionUserLabelCkpAct(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserLabelCkp");
    CFG_USER_LABEL_CKP_REC stRec;
    if (uint32_t uiRet = ReadTexts(pstAtom, stRec))
        return uiRet;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = RefuseCkpActionWhileBusy(uiVrID, pstLocal))
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = QueueCkpAction(pstReq, WAIT_MS, &pstContext, pstLocal))
        return uiRet;
    auto *pfnAct = stRec.uiOper == 0 ? CFG_ActionUserLabelCkpCreate : CFG_ActionUserLabelCkpDelete;
    if (uint32_t uiRet = pfnAct(pstContext, &stRec, stRec.szLabel, pstLocal)) {
        CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
        return uiRet;
    }
    *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp); // the answer comes later
    return CFG_OK;
}

uint32_t CFG_ActionUserLabelCkpCreate(CFG_WAIT_MSG_BUF *pstContext, const CFG_USER_LABEL_CKP_REC *, const char *szLabel,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckLabel(pstContext->uiVrId, szLabel, pstLocal))
        return uiRet;
    if (uint32_t uiRet = Lock(*pstContext, pstLocal))
        return uiRet;
    uint32_t uiRet = AskForCheckpoint(pstContext, pstLocal);
    if (uiRet)
        Unlock(*pstContext, pstLocal);
    return uiRet;
}

uint32_t CFG_ActionUserLabelCkpDelete(CFG_WAIT_MSG_BUF *pstContext, const CFG_USER_LABEL_CKP_REC *, const char *szLabel,
                                      CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstContext->uiVrId;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    if (!*szLabel) // that of every checkpoint without one
        return Fail(CFG_ERR_RESERVEDF, "szLabel");
    const CFG_CKP_INFO *pstNormal =
        CFG_GetCurCkpByLabelExt(szLabel, CFG_CKP_LABEL_LEN, &pstCkpCb->stNormalList, pstLocal);
    const CFG_CKP_INFO *pstCkp =
        pstNormal ? pstNormal : CFG_GetCurCkpByLabelExt(szLabel, CFG_CKP_LABEL_LEN, &pstCkpCb->stLabelList, pstLocal);
    if (!pstCkp)
        return CFG_CycleCkp_NotifyDbmsDeleteCkp_ByLabel(pstContext, pstCkpCb, szLabel, pstLocal);
    const uint32_t uiCommitId = pstCkp->stRec.uiCommitId;
    if (uint32_t uiRet = AttachCommitIds(pstContext, pstNormal ? CFG_DEL_CKP_NORMAL : CFG_DEL_CKP_LABEL,
                                         CFG_DEL_CKP_LABELLED_TOO, &uiCommitId, 1, pstLocal))
        return uiRet;
    // Before the request: a file that somebody reads must not go.
    if (uint32_t uiRet = CFG_LockCkp(uiVrID, uiCommitId, CFG_CKP_LOCK_EXCLUSIVE, pstLocal))
        return Fail(uiRet, "LockCkp");
    return Report(CFG_SendDelCkpMsg2Dbms(pstLocal->uiDbmsCid, pstContext->usSessionId, pstContext->uiTransNo,
                                         &uiCommitId, 1, pstNormal ? 0 : 1, uiVrID, pstLocal),
                  "SendDelCkp");
}

// ---- The answer ------------------------------------------------------------------------------------

uint32_t CFG_SaveUserLabelCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp), pstLocal);
    if (!CommitIdsOf(pstContext))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsgContext");
    CFG_CKP_SAVE_RESULT stSaved{};
    Block<CFG_COMMIT_CDB_BAK_CB> handle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    uint32_t uiRet = ReadSavedCheckpoint(pstRsp, stSaved) ? uint32_t{stSaved.uiResult} : CFG_ERR_PARA_INVALID;
    if (uiRet)
        Fail(uiRet, "GenUsrCkpFail");
    else if (!handle)
        uiRet = Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
    else
        uiRet = Record(*pstContext, stSaved, handle->stCkp, pstLocal);
    if (uiRet == CFG_OK) {
        handle->usSessionId = pstContext->usSessionId;
        handle->stRequest = RequestKey(*pstContext);
        handle->ucUserLabelAct = 1;
        uiRet = AskStandby(CFG_BAKEVT_COMMIT_LABEL, std::move(handle), *pstContext, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK; // its end answers
    }
    Unlock(*pstContext, pstLocal);
    CFG_UserLabelCkpActEndProc(pstContext, uiRet, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_SaveBaseCkpRspProc(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, const CFG_CKP_SAVE_RESULT *pstResult,
                                uint32_t *puiBaseId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkpCb || !pstResult || !puiBaseId)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveBaseCkp");
    const uint32_t uiBaseId = CommitIdForBase(pstCkpCb, pstCkpCb->PreCommitId);
    const CkpFileName saved(pstCkpCb->PreCommitId), base(uiBaseId);
    if (uint32_t uiRet = CFG_CopyCkpFile2Mng(uiVsId, saved, base, pstLocal))
        return Fail(uiRet, "CopyCkpFile");
    if (uint32_t uiRet = CFG_ResetBaseCkp(uiVsId, pstResult->uiCrc, uiBaseId, pstLocal))
        return Fail(uiRet, "ResetBaseCkp");
    *puiBaseId = uiBaseId;
    return CFG_OK;
}

uint32_t CFG_GetCkpDescriptionFromActionReq(DMS_MSG *pstReq, char *szDescription, char *szLabel, uint32_t uiDescSize,
                                            uint32_t uiLabelSize, CFG_LOCAL_DATA *)
{
    CMF_ATOM *pstAtom = nullptr;
    CFG_USER_LABEL_CKP_REC stRec;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    if (uint32_t uiRet = ReadTexts(pstAtom, stRec))
        return uiRet;
    if (strncpy_s(szDescription, uiDescSize, stRec.szDescription, uiDescSize - 1) ||
        strncpy_s(szLabel, uiLabelSize, stRec.szLabel, uiLabelSize - 1))
        return Fail(CFG_ERR_PARA_INVALID, "strncpy_s");
    return CFG_OK;
}

uint32_t CFG_UserLabelCkpActEndProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstContext->pMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserLabelEnd");
    *ppstRsp = nullptr;
    Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    CMF_ATOM *pstAtom = nullptr;
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = request ? CMF_GetNextAtom(request.get(), &pstAtom) : CFG_ERR_COPY_MSG_FAILED;
    if (uiRet == CFG_OK)
        uiRet = CFG_CreateActionRspMsg(request.get(), pstAtom, uiResult, pstLocal, &pstRsp);
    if (uiRet == CFG_OK && (uiRet = CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal)))
        Fail(uiRet, "SendAppcfg");
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}
