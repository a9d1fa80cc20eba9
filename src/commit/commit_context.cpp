#include "commit/commit_context.h"

#include <algorithm>

#include "backup/event/checkpoint_event.h"
#include "checkpoint/change_log.h"
#include "checkpoint/file_name.h"
#include "commit/commit_request.h"
#include "commit/commit_time.h"
#include "commit/trial/testrun.h"
#include "file/save/own_save.h"
#include "file/save/save.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "platform/model/checkpoint.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

constexpr uint16_t PUBCONFIG_LEN = 8;

CFG_CFGI_BLOCK BlockHead(uint16_t usType, uint16_t usLen)
{
    CFG_CFGI_BLOCK stBlock{};
    stBlock.usType = usType;
    stBlock.usLen = usLen;
    return stBlock;
}

// A request of this commit with room for its blocks; null when memory is short.
DMS_MSG *CreateReq(const CFG_WAIT_MSG_BUF *pstContext, uint8_t ucMsgType, uint32_t uiDataLen, uint16_t usBlockNum,
                   const CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiDataLen);
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = ucMsgType;
    stHead.usSessionId = pstContext->usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = usBlockNum;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST | CFG_MSGTRANS_TYPE_ORG_REQ;
    stHead.usDataLen = static_cast<uint16_t>(uiDataLen);
    CFG_SetConfigChgFlowIdBySession(pstContext->usSessionId, pstMsg);
    return pstMsg;
}

uint8_t *DataOf(DMS_MSG *pstMsg)
{
    return reinterpret_cast<uint8_t *>(pstMsg) + sizeof(CFG_CFGI_MSG_HDR);
}

uint32_t Send(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_MsgSend(uiReceiver, pstMsg, pstLocal), "MsgSend");
}

// A request of one block to the ADM component.
uint32_t SendToAdm(const CFG_WAIT_MSG_BUF *pstContext, uint8_t ucMsgType, uint16_t usBlockType, const void *pvValue,
                   uint16_t usLen, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CreateReq(pstContext, ucMsgType, sizeof(CFG_CFGI_BLOCK) + usLen, 1, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    CFG_CFGI_BLOCK stHead = BlockHead(usBlockType, usLen);
    memcpy(DataOf(pstMsg), &stHead, sizeof(stHead));
    if (usLen)
        memcpy(DataOf(pstMsg) + sizeof(stHead), pvValue, usLen);
    return Send(CFG_GetAdmCid(pstLocal), pstMsg, pstLocal);
}

// The first block of the type that is long enough, or null.
const uint8_t *FindValue(const DMS_MSG *pstMsg, uint16_t usType, uint16_t usMinLen)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (!CFG_GetNextBlock(pstMsg, &pstBlock) && pstBlock)
        if (pstBlock->usType == usType && pstBlock->usLen >= usMinLen)
            return reinterpret_cast<const uint8_t *>(pstBlock + 1);
    return nullptr;
}

// A change that never came must not stand in the log: the next commit takes the same number.
void ForgetChange(uint16_t usSessionId, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    Report(PLT_CkpForget(uiFlowId), "ForgetCkp");
    uint32_t uiLrID = 0, uiVrID = 0, uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    if (CFG_GetConfigChangeLogTblId(uiLrID, uiVrID, &uiDbId, &usTblId, pstLocal))
        return;
    CMF_DB_CONDS stConds{}; // the first field is the number
    stConds.usNum = 1;
    memcpy(stConds.astCond[0].aucValue, &uiFlowId, sizeof(uiFlowId));
    Report(CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, usTblId, &stConds, nullptr), "DeleteChgLog");
}

} // namespace

uint32_t CFG_GetAdmCid(CFG_LOCAL_DATA *)
{
    return CFG_GetComponetIDByLoc(PLT_TYPE_ADM, 0);
}

CFG_COMMIT_CONTEXT *CommitContext(const CFG_WAIT_MSG_BUF *pstContext)
{
    return DataOf<CFG_COMMIT_CONTEXT>(pstContext, CFG_DeleteCommitContext);
}

uint32_t CFG_InitCommitContext(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    uint16_t usEffectMode = CFG_EFFECT_NONE;
    if (uint32_t uiRet = DEP_SessionGetEffectModeBySessId(pstContext->usSessionId, &usEffectMode))
        return Fail(uiRet, "GetEffectMode");
    auto *pstCommit = NewBlock<CFG_COMMIT_CONTEXT>(pstLocal);
    if (!pstCommit)
        return Fail(CFG_ERR_MALLOC_FAILED, "CommitContext");
    pstCommit->pstInfo = CFG_GetCommitInfo(pstContext->pMsg);
    pstCommit->usEffectMode = usEffectMode;
    pstCommit->usSessionId = pstContext->usSessionId;
    CFG_InitCommitTime(pstCommit, pstLocal);
    pstContext->pUserData = pstCommit;
    pstContext->pfnDestroy = CFG_DeleteCommitContext;
    return CFG_OK;
}

void CFG_DeleteCommitContext(void *pvCommit, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_CONTEXT> pstCommit(static_cast<CFG_COMMIT_CONTEXT *>(pvCommit));
    if (!pstCommit)
        return;
    const uint16_t usSessionId = pstCommit->usSessionId;
    CFG_ReStartUserLockTimer(usSessionId, pstLocal);
    CFG_ClearCDBInfo(usSessionId, pstLocal);
    if (pstCommit->uiFlowId && !pstCommit->uiStored)
        ForgetChange(usSessionId, pstCommit->uiFlowId, pstLocal);
    if (pstCommit->uiTold && !pstCommit->uiStored) {
        CFG_WAIT_MSG_BUF stEnded{};
        stEnded.usSessionId = usSessionId;
        Report(CFG_SendStopCommitReq2ADM(&stEnded, pstLocal), "StopCommit");
    }

    FreeBlock(pstCommit->pucInfoBlock);
    if (pstCommit->pstEditRsp)
        CFG_FreeCommMsg(pstCommit->pstEditRsp, pstLocal);
    if (pstCommit->uiAutoSave)
        SaveCommits(pstLocal);
    FreeBlock(pstCommit->pstCommitAfter);
    CFG_LogCommitTime(pstCommit.get(), pstLocal);
    CFG_DestoryCommitTime(pstCommit.get(), pstLocal);
    if (CFG_SESSION_CB *pstNow = DEP_GetSessionCB(usSessionId))
        pstNow->uiSsnFlags &= ~CFG_SSNFLAG_COMMITTING;
    GoOnWithTrials(pstLocal);
}

uint32_t CFG_VerifyCommitInfo(const CFG_COMMIT_INFO *pstInfo)
{
    if (!pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitInfo");
    uint8_t ucKind = pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK, ucMode = pstInfo->ucKindMode & 0x0F;
    if (ucKind < CFG_COMMIT_PLAIN || ucKind > CFG_COMMIT_NO_PROMPT)
        return Fail(CFG_ERR_PARA_INVALID, "CommitTime");
    if (ucMode < 1 || ucMode > 3)
        return Fail(CFG_ERR_PARA_INVALID, "CommitMode");
    if (ucKind == CFG_COMMIT_TRIAL &&
        (pstInfo->uiTimeoutLen < CFG_TRIAL_MIN_SECONDS || pstInfo->uiTimeoutLen > CFG_TRIAL_MAX_SECONDS))
        return Fail(CFG_ERR_PARA_INVALID, "uiTimeoutLen");
    return CFG_OK;
}

const CFG_COMMIT_INFO *CFG_GetCommitInfo(const DMS_MSG *pstMsg)
{
    return reinterpret_cast<const CFG_COMMIT_INFO *>(FindValue(pstMsg, CFG_BLOCK_COMMIT, sizeof(CFG_COMMIT_INFO)));
}

uint32_t CFG_FindCommit(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext,
                        CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, puiLrID, puiVrID, ppstContext);
    if (!uiRet && *ppstContext && (*ppstContext)->pMsg)
        return CFG_OK;
    uiRet = uiRet ? uiRet : CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Note("SsnIdOfMsgContex", usSessionId);
    Note("TransIdOfMsgContex", MsgTransNo(pstMsg));
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "[MsgContext]SsnId: 0x%x, TransNO: 0x%x", usSessionId,
                             MsgTransNo(pstMsg));
    return uiRet;
}

uint32_t CFG_KeepInfoBlocks(CFG_COMMIT_CONTEXT *pstCommit, const CFG_INFO_BLOCK *pstFirst, const DMS_MSG *pstMsg,
                            CFG_LOCAL_DATA *pstLocal)
{
    FreeBlock(pstCommit->pucInfoBlock);
    pstCommit->pucInfoBlock = nullptr;
    pstCommit->usInfoBlockNum = pstCommit->usInfoBlockLen = 0;

    const uint8_t *pucData = reinterpret_cast<const uint8_t *>(pstMsg) + sizeof(CFG_CFGI_MSG_HDR);
    uint32_t uiFirst = pstFirst ? sizeof(*pstFirst) : 0, uiLen = 0;
    uint16_t usNum = 0;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (!CFG_GetNextBlock(pstMsg, &pstBlock) && pstBlock) {
        ++usNum;
        uiLen = static_cast<uint32_t>(reinterpret_cast<const uint8_t *>(pstBlock + 1) - pucData) + pstBlock->usLen;
    }
    if (!usNum || uiFirst + uiLen > UINT16_MAX)
        return CFG_OK;
    pstCommit->pucInfoBlock = NewBlock<uint8_t>(pstLocal, uiFirst + uiLen);
    if (!pstCommit->pucInfoBlock)
        return Fail(CFG_ERR_MALLOC_FAILED, "pInfoCodeBuf");
    if (pstFirst)
        memcpy(pstCommit->pucInfoBlock, pstFirst, uiFirst);
    memcpy(pstCommit->pucInfoBlock + uiFirst, pucData, uiLen);
    pstCommit->usInfoBlockNum = static_cast<uint16_t>(usNum + (pstFirst ? 1 : 0));
    pstCommit->usInfoBlockLen = static_cast<uint16_t>(uiFirst + uiLen);
    return CFG_OK;
}

uint32_t CFG_SendPreCommitReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiReceiver, uint16_t usBlockType,
                              CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    const uint8_t *pucMark = FindValue(pstContext->pMsg, CFG_BLOCK_PUBCONFIG, PUBCONFIG_LEN);
    CFG_CFGI_BLOCK astHead[2] = {BlockHead(usBlockType, 0), BlockHead(CFG_BLOCK_PUBCONFIG, PUBCONFIG_LEN)};
    uint32_t uiLen = pucMark ? sizeof(astHead) + PUBCONFIG_LEN : sizeof(astHead[0]);
    DMS_MSG *pstMsg = CreateReq(pstContext, CFG_CFGI_PRE_COMMIT, uiLen, pucMark ? 2 : 1, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    memcpy(DataOf(pstMsg), astHead, pucMark ? sizeof(astHead) : sizeof(astHead[0]));
    if (pucMark) {
        uint32_t uiSerial;
        memcpy(&uiSerial, pucMark, sizeof(uiSerial));
        memcpy(DataOf(pstMsg) + sizeof(astHead), pucMark, PUBCONFIG_LEN);
        CFG_DEBUG("[NETCONFIG]get pubconfig in CFG_SendPreCommitReq, remote sno is %u\r\n", uiSerial);
        CFG_DEBUG("[NETCONFIG]send pubconfig, sno is %u\r\n", uiSerial);
    }
    return Send(uiReceiver, pstMsg, pstLocal);
}

uint32_t CFG_SendEffectReq2ADM(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit || !pstCommit->pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitInfo");
    CFG_InitBeginAdmEffectTime(pstCommit, pstLocal);
    pstCommit->uiTold = 1;
    uint8_t aucValue[4] = {pstCommit->pstInfo->ucKindMode};
    return SendToAdm(pstContext, CFG_CFGI_COMMIT, CFG_BLOCK_COMMIT, aucValue, sizeof(aucValue), pstLocal);
}

uint32_t CFG_SendStopCommitReq2ADM(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    return SendToAdm(pstContext, CFG_CFGI_STOP_COMMIT, CFG_BLOCK_STOP_COMMIT, nullptr, 0, pstLocal);
}

uint32_t CFG_SendCommitReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLastName, const char *szNames, uint16_t usNameLen,
                           uint32_t uiReceiver, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    uint32_t uiLen = sizeof(CFG_CFGI_BLOCK);
    if (usNameLen)
        uiLen += (usNameLen + sizeof(CFG_CFGI_BLOCK)) * (uiLastName + 1);
    DMS_MSG *pstMsg = CreateReq(pstContext, CFG_CFGI_COMMIT, uiLen, 1, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    uint16_t usBlockNum = 1;
    if (uint32_t uiRet = CFG_SetCfgMsgBody(usNameLen, uiLastName, szNames, 0, &usBlockNum, pstMsg)) {
        DMS_MsgFree(pstMsg);
        return Fail(uiRet, "MsgBody");
    }
    CfgiHead(pstMsg)->usBlockNum = usBlockNum;
    return Send(uiReceiver, pstMsg, pstLocal);
}

uint32_t CFG_SetCfgMsgBody(uint16_t usNameLen, uint32_t uiLastName, const char *szNames, uint32_t,
                           uint16_t *pusBlockNum, DMS_MSG *pstMsg)
{
    if (!pstMsg || !pusBlockNum || (usNameLen && !szNames))
        return CFG_ERR_PARA_NULLPTR;
    uint8_t *pucNext = DataOf(pstMsg);
    auto Put = [&](const void *pvData, uint32_t uiLen) {
        memcpy(pucNext, pvData, uiLen);
        pucNext += uiLen;
    };
    CFG_CFGI_BLOCK stCommit = BlockHead(CFG_BLOCK_COMMIT, 0), stName = BlockHead(CFG_BLOCK_CKP_NAME, usNameLen);
    Put(&stCommit, sizeof(stCommit));
    *pusBlockNum = 1;
    for (uint32_t uiName = 0; usNameLen && uiName <= uiLastName; ++uiName) {
        Put(&stName, sizeof(stName));
        Put(szNames + uiName * usNameLen, usNameLen);
        ++*pusBlockNum;
    }
    return CFG_OK;
}

uint32_t CFG_DeleteResForPrepareCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || !(pstSession->uiSsnFlags & CFG_SSNFLAG_ONEPHASE))
        return CFG_OK;
    CFG_DEBUG("OnePhase: Delete CDB For commit immediate!\r\n");
    return DropCandidate(usSessionId, pstLocal);
}
