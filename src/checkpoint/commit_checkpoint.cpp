#include "checkpoint/commit_checkpoint.h"

#include <utility>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/management_file.h"
#include "commit/commit_effect.h"
#include "debug/trace/save_trace.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

constexpr uint16_t LAST_KNOWN_AGENT = 9;
constexpr char NOBODY[] = "-";

template <size_t N> void CutText(char (&szField)[N], const char *szText)
{
    if (szText)
        strncpy_s(szField, N, szText, N - 1);
}

// ---- Folding a checkpoint into the base ------------------------------------------------------------

// All that may fail: the base's file lies in the management directory, and a labelled checkpoint
// lives on in the labelled list.
uint32_t PrepareBase(uint32_t uiVsId, const CFG_CKP_INFO &stCkp, Block<CFG_CKP_INFO> &labelled,
                     CFG_LOCAL_DATA *pstLocal)
{
    const CkpFileName name(stCkp.stRec.uiCommitId);
    const bool bLabelled = stCkp.stRec.UserLabel[0] != '\0';
    if (bLabelled) {
        labelled.reset(NewBlock<CFG_CKP_INFO>(pstLocal));
        if (!labelled)
            return Fail(CFG_ERR_MALLOC_FAILED, "pstLabelCkp");
        *labelled = stCkp;
    }
    uint32_t uiRet =
        bLabelled ? CFG_CopyCkpFile2Mng(uiVsId, name, name, pstLocal) : CFG_MoveCkpFile2Mng(uiVsId, name, pstLocal);
    if (uiRet == CFG_ERR_FILE_IS_NOT_EXIST) {
        Fail(uiRet, "CkpNotExists");
        return CFG_OK;
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, uiRet, "Update base ckp not ok,basecommitid=%u", stCkp.stRec.uiCommitId);
    return Fail(uiRet, "MoveBaseFail");
}

void MakeBase(CFG_VS_CKP_CB &stCkpCb, CFG_CKP_INFO *pstCkp, Block<CFG_CKP_INFO> &labelled)
{
    PLT_ListRemove(&stCkpCb.stNormalList, &pstCkp->stNode);
    if (labelled)
        PLT_ListAddTail(&stCkpCb.stLabelList, &labelled.release()->stNode);
    FreeBlock(std::exchange(stCkpCb.pstBase, pstCkp));
}

// The list is full: its oldest checkpoint takes the place of the base.
uint32_t MakeRoom(CFG_VS_CKP_CB &stCkpCb, uint16_t usSessionId, CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstFirst = CFG_GetFirstCkp(&stCkpCb.stNormalList, pstLocal);
    Block<CFG_CKP_INFO> labelled;
    if (uint32_t uiRet = PrepareBase(stUpdate.uiVrID, *pstFirst, labelled, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end update base ckp failed.");
        return Fail(uiRet, "UpdateBase");
    }
    if (stCkpCb.pstBase) { // its file is found as long as it is the base
        CFG_DEBUG("\nCFG_UpdateCkpInfoOnCommit delete ckp\n");
        const uint32_t uiBaseId = stCkpCb.pstBase->stRec.uiCommitId;
        if (uint32_t uiRet = CFG_SendDelCkpMsg2Dbms(pstLocal->uiDbmsCid, usSessionId, CFG_TRANS_NONE, &uiBaseId, 1, 0,
                                                    stUpdate.uiVrID, pstLocal))
            Fail(uiRet, "SendDelCkp"); // the file is found as rubbish later
        stUpdate.baseCommitId = uiBaseId;
        stUpdate.bDelFirCkp = 1;
        stUpdate.uiDelCkpNum = 0;
    }
    stUpdate.enUpdateCkpMng |= CFG_CKPMNG_BASE | (labelled ? CFG_CKPMNG_LABEL : 0);
    stUpdate.uiNewBaseCommitId = pstFirst->stRec.uiCommitId;
    MakeBase(stCkpCb, pstFirst, labelled);
    return CFG_OK;
}

// ---- The record ------------------------------------------------------------------------------------

void DescribeCommit(CFG_CKP_REC &stRec, const CFG_CKP_UPDATE_REQ &stReq, CFG_SESSION_CB &stSession)
{
    constexpr uint32_t BACK_GROUND = CFG_SSN_KIND_NET2RUN; // no line belongs to it
    const uint16_t usAgentType = stSession.usCurAgentType;
    stRec.Client = usAgentType > LAST_KNOWN_AGENT ? CFG_CKP_CLIENT_OTHER : usAgentType;
    if ((stSession.uiType & CFG_SSN_TYPE_KIND_MASK) == BACK_GROUND)
        CutText(stRec.szLine, NOBODY);
    if (CFG_IsSysSession(&stSession) && CFG_IsSysUserName(stSession.aucCurUserName)) {
        stRec.Client = CFG_CKP_CLIENT_OTHER;
        for (char *szText : {stRec.UserName, stRec.szLine, stSession.aucCurUserName})
            memcpy(szText, NOBODY, sizeof(NOBODY));
    }
    CutText(stRec.Descrip, stReq.szDescription);
    CutText(stRec.UserLabel, stReq.szLabel);
}

void Describe(CFG_CKP_INFO &stCkp, const CFG_CKP_UPDATE_REQ &stReq, uint32_t uiOnePhase, CFG_SESSION_CB &stSession,
              CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_REC &stRec = stCkp.stRec;
    if (uint32_t uiRet = CFG_SetCkpUserAndTime(&stCkp, uiOnePhase, &stSession, pstLocal))
        Fail(uiRet, "SetCkpUserAndTime");
    CFG_SESSION_GetCurrentLineDesc(stSession.uiCurChannelID, stSession.uiLrId, stSession.uiVrId, stSession.usSsnId,
                                   stRec.szLine, pstLocal);
    switch (stReq.uiKind) {
    case CFG_CKP_KIND_RESTORE:
        stRec.Client = CFG_CKP_CLIENT_RESTORE;
        CutText(stRec.UserName, NOBODY);
        CutText(stRec.szLine, NOBODY);
        break;
    case CFG_CKP_KIND_ROLLBACK:
        stRec.Client = CFG_CKP_CLIENT_ROLLBACK;
        if (stSession.uiType >> 24 == CFG_SSN_TYPE_TEMPORARY >> 24)
            CutText(stRec.UserName, NOBODY);
        break;
    default:
        DescribeCommit(stRec, stReq, stSession);
    }
}

// The labelled list first: a checkpoint in both lists does no harm after a power cut, one in none does.
void SaveLists(CFG_VS_CKP_CB &stCkpCb, const CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    if (stUpdate.enUpdateCkpMng & CFG_CKPMNG_LABEL)
        if (uint32_t uiRet = CFG_SaveLabeledCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end save label ckp info failed.");
            Fail(uiRet, "SaveLabelCkpMngFail");
        }
    if (uint32_t uiRet = CFG_SaveNomalCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end save normal ckp info failed.");
        Fail(uiRet, "SaveCkpMngFail");
    }
}

// The block of the session's virtual system; the record learns the domain.
uint32_t FindBlock(uint16_t usSessionId, CFG_CKP_UPDATE_REC &stUpdate, CFG_VS_CKP_CB **ppstCkpCb,
                   CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &stUpdate.uiLrID, &stUpdate.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    *ppstCkpCb = CFG_GetCurVsCkpCb(stUpdate.uiVrID, pstLocal);
    return *ppstCkpCb ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
}

} // namespace

uint32_t CFG_UpdateCkpInfoOnCommit(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                   const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                   uint32_t uiOnePhase, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstResult || !pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;

    uint32_t uiExists = 0;
    const CkpFileName name(pstReq->uiCommitId);
    if (uint32_t uiRet = CFG_IsCkpFileExist(pstUpdate->uiVrID, name, &uiExists, pstLocal))
        return uiRet;
    if (!uiExists) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "Commit end ckp file not exist(%s)", name.sz);
        Fail(CFG_ERR_FILE_NOT_EXIST, "CkpNotExists");
        return CFG_OK;
    }
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return uiRet;

    Block<CFG_CKP_INFO> ckp(NewBlock<CFG_CKP_INFO>(pstLocal));
    if (!ckp)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCkpInfo");
    Describe(*ckp, *pstReq, uiOnePhase, *pstSession, pstLocal);
    ckp->stRec.uiCkpCrc = pstResult->uiCrc;
    ckp->stRec.uiCommitId = pstReq->uiCommitId;
    ckp->stRec.uiSize = CFG_GetCkpFileSize(pstUpdate->uiVrID, pstReq->uiCommitId, pstLocal);
    while (pstCkpCb->stNormalList.uiCount >= CFG_CKP_MAX_NUM)
        if (uint32_t uiRet = MakeRoom(*pstCkpCb, usSessionId, *pstUpdate, pstLocal))
            return uiRet;
    if (uint32_t uiRet = CFG_InsertCkp2Normal(pstUpdate->uiVrID, ckp.get(), pstLocal))
        return Fail(uiRet, "InsertCkp");
    ckp.release();

    pstUpdate->uiCrtCommitId = pstReq->uiCommitId;
    pstUpdate->usSessionID = usSessionId;
    pstUpdate->uiTransID = uiTransNo;
    pstUpdate->bSaveCkp = 1;
    pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_COMMIT;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_COMMIT, reinterpret_cast<uintptr_t>(pstUpdate));
    SaveLists(*pstCkpCb, *pstUpdate, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SetCkpUserAndTime(CFG_CKP_INFO *pstCkp, uint32_t uiOnePhase, const CFG_SESSION_CB *pstSession,
                               CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp || !pstSession)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CKP_REC &stRec = pstCkp->stRec;
    CMF_DATETIME stTime{};
    const char *szUser = pstSession->aucCurUserName;
    if (uiOnePhase) {
        const CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
        if (!pstInfo)
            return Fail(CFG_ERR_PARA_NULLPTR, "getPhase");
        stTime = pstInfo->stTime;
        szUser = pstInfo->szUserName;
    } else {
        CMF_GetCurrentTime(&stTime);
    }
    memcpy(&stRec.stTime, &stTime, sizeof(stRec.stTime));
    CutText(stRec.UserName, *szUser ? szUser : NOBODY);
    return CFG_OK;
}

uint32_t CFG_UpdateBaseCkp(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp || !pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    Block<CFG_CKP_INFO> labelled;
    if (uint32_t uiRet = PrepareBase(uiVsId, *pstCkp, labelled, pstLocal))
        return uiRet;
    MakeBase(*pstCkpCb, pstCkp, labelled);
    return CFG_OK;
}

uint32_t CFG_ResetBaseCkp(uint32_t uiVsId, uint32_t uiCrc, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    auto *pstBase = NewBlock<CFG_CKP_INFO>(pstLocal);
    if (!pstBase)
        return Fail(CFG_ERR_MALLOC_FAILED, "FirBaseCkpFail");
    pstBase->stRec.uiCommitId = uiCommitId;
    pstBase->stRec.uiCkpCrc = uiCrc;
    FreeBlock(std::exchange(pstCkpCb->pstBase, pstBase));
    return CFG_OK;
}

uint32_t CFG_UpdateCkpInfoOnRollback(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                     const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstResult || !pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;
    if (!pstCkpCb->pstBase && pstCkpCb->stNormalList.uiCount == 0) {
        // The state that was rolled back to is all the history there is.
        const uint32_t uiBaseId = CommitIdForBase(pstCkpCb, pstCkpCb->PreCommitId);
        const CkpFileName saved(pstCkpCb->PreCommitId), base(uiBaseId);
        if (uint32_t uiRet = CFG_CopyCkpFile2Mng(pstUpdate->uiVrID, saved, base, pstLocal))
            return Fail(uiRet, "CopyCkpFile");
        if (uint32_t uiRet = CFG_ResetBaseCkp(pstUpdate->uiVrID, pstResult->uiCrc, uiBaseId, pstLocal))
            return Fail(uiRet, "ResetBaseCkp");
        pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_BASE;
        pstUpdate->uiNewBaseCommitId = uiBaseId;
    }
    return CFG_UpdateCkpInfoOnCommit(usSessionId, uiTransNo, pstReq, pstResult, pstUpdate, 0, pstLocal);
}

uint32_t CFG_DeleteCkpInfoOnRollback(uint16_t usSessionId, uint32_t, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;
    pstUpdate->bSaveCkp = 0;
    const CkpFileName name(pstCkpCb->PreCommitId);
    CFG_DeleteCkpFile(pstUpdate->uiVrID, name, pstLocal);
    CFG_DEBUG("CFG_UpdateCkpInfoOnRollback auto save ckp in vs %u is disable.", pstUpdate->uiVrID);
    return CFG_OK;
}
