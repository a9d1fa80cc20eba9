// What is not simply passed on: inner actions, answers and cancels that the component decides
// itself, and waits that run out.
#include <cstring>

#include "commit/commit_context.h"
#include "commit/commit_response.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/state/local_data.h"
#include "query/inner/inner_answer.h"
#include "query/inner/inner_config.h"
#include "query/inner/inner_maintenance.h"
#include "session/candidate.h"
#include "session/config_init_all.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reset.h"

const CFG_WAIT_TIMER_CLASS g_astCmfWaitTimerClass[3] = {{0, 24}, {0x0D5A416E, 24}, {CFG_CLASS_VS_RESET, 6}};

namespace
{

// The first block of a message, as far as the message holds it.
struct FirstBlock {
    CFG_CFGI_BLOCK stHead = {0xFFFF, 0};
    uint32_t uiValue = 0;

    explicit FirstBlock(const DMS_MSG *pstMsg)
    {
        const auto *pucBlock = reinterpret_cast<const uint8_t *>(CfgiHead(pstMsg) + 1);
        uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
        if (uiLen >= sizeof(CFG_CFGI_MSG_HDR) + sizeof(stHead))
            memcpy(&stHead, pucBlock, sizeof(stHead));
        if (uiLen >= sizeof(CFG_CFGI_MSG_HDR) + sizeof(stHead) + sizeof(uiValue))
            memcpy(&uiValue, pucBlock + sizeof(stHead), sizeof(uiValue));
    }
    bool IsAnswer() const { return stHead.usType == CFG_BLOCK_DECISION && stHead.usLen == sizeof(uiValue); }
};

// An inner action in work, or a question of the component's own.
bool IsOwn(const CFG_WAIT_MSG_BUF *pstContext)
{
    if (!pstContext->pUserData)
        return false;
    return pstContext->usMsgType == CFG_CFGI_MID_ALTER || pstContext->pfnDestroy == CFG_DeleteAppMtnContext;
}

// The question whether a commit ends a trial waits as a middle alteration with this context.
DMS_MSG *EditResponseOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    const auto *pstCtx = DataOf<const CFG_TESTRUN_ALTER_CTX>(pstContext, CFG_DeleteTestrunAlterContext);
    return pstCtx ? pstCtx->pstEditRsp : nullptr;
}

bool IsCommitOrEdit(uint8_t ucMsgType)
{
    return ucMsgType == CFG_CFGI_COMMIT || ucMsgType == CFG_CFGI_EDIT_CONFIG;
}

uint16_t StateOf(uint16_t usSessionId)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession ? pstSession->usState : uint16_t{CFG_SESSION_STATE_FAILOVER};
}

// The agent does not want its commit any more, instead of answering the question about it.
uint32_t CancelQuestion(uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
                        uint32_t *puiHandled, DMS_MSG **ppstRsp)
{
    DMS_MSG *pstReq = pstContext->pMsg;
    uint16_t usSessionId = pstContext->usSessionId;
    if (!IsCommitOrEdit(pstReq->ucMsgType))
        return CFG_OK;
    if (pstReq->ucMsgType == CFG_CFGI_EDIT_CONFIG)
        DropCandidate(usSessionId, pstLocal);
    if (FirstBlock(pstReq).stHead.usType != CFG_BLOCK_COMMIT || StateOf(usSessionId) != CFG_SESSION_STATE_READY)
        return CFG_OK;
    *puiHandled = 1;
    if (!pstContext->pUserData)
        return CFG_OK;
    uint32_t uiResult = pstReq->ucMsgType == CFG_CFGI_COMMIT ? CFG_ERR_RESERVEDC : CFG_ERR_CONFIG_CANCEL;
    Report(CFG_CreateCommitRspOnReady(pstReq, uiResult, EditResponseOf(pstContext), pstLocal, ppstRsp), "CreateCommit");
    Report(CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal), "DeleteMsg");
    return CFG_OK;
}

} // namespace

uint32_t CFG_ActionTerRspDispense(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext,
                                  uint32_t *puiHandled)
{
    *puiHandled = 0;
    if (!pstContext->pUserData)
        return CFG_OK;
    uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    if (!IsOwn(pstContext))
        return CFG_OK;
    *puiHandled = 1;
    Report(CFG_CfgActionMsgRsp(pstRsp, pstLocal, pstContext), "CfgAction");
    uint32_t uiRet = CFG_DeleteWaitQueueCount(pstContext->pMsg, usSessionId, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "DeleteWaitQueueCount");
    CFG_DeleteBackupSysTempSession(usSessionId, pstLocal);
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

uint32_t CFG_CfgActionMsgRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext)
{
    const DMS_MSG *pstReq = pstContext ? pstContext->pMsg : nullptr;
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgActionMsgRsp");
    uint32_t uiOriginator = CFG_CommMsgSendIdGet(pstReq);
    uint8_t ucSubIntf = CFG_CommMsgSubIntfGet(pstReq);
    if (ucSubIntf == CFG_SUBINTF_CFG) {
        // The originator knows its own request's numbers, not those of the temporary session.
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstRsp), stKept = *pstHead;
        if (pstHead->ucMsgType != CFG_CFGI_PROCESS_MIDRSP)
            pstHead->ucMsgType = pstReq->ucMsgType;
        if (CFG_CommMsgLenGet(pstRsp) >= sizeof(*pstHead) + sizeof(CFG_CFGI_BLOCK))
            reinterpret_cast<CFG_CFGI_BLOCK *>(pstHead + 1)->usType = CFG_BLOCK_RESULT;
        pstHead->uiTransNo = pstReq->uiTransNoBe;
        pstHead->usSessionId = CfgiHead(pstReq)->usSessionId;
        uint32_t uiRet = CFG_MsgTransfer(CFG_CommMsgRecvIdGet(pstReq), uiOriginator, pstRsp, pstLocal);
        pstHead->uiTransNo = stKept.uiTransNo;
        pstHead->usSessionId = stKept.usSessionId;
        return uiRet ? Fail(uiRet, "MsgTransfer") : CFG_OK;
    }
    if (ucSubIntf != CFG_SUBINTF_APPCFG)
        return CFG_OK;
    DMS_MSG *pstAppRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateInnerCfgRspWithInfoCode(pstReq, pstRsp, pstLocal, &pstAppRsp))
        return Fail(uiRet, "CreateInner");
    if (uint32_t uiRet = CFG_SendAppcfgiMsg(uiOriginator, pstAppRsp, pstLocal))
        return Fail(uiRet, "SendAppcfgi");
    return CFG_OK;
}

uint32_t CFG_MidAlterTerMsgDispense(uint16_t usQueueId, DMS_MSG *pstAnswer, CFG_LOCAL_DATA *pstLocal,
                                    CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, uint32_t *puiHandled)
{
    *puiHandled = 0;
    DMS_MSG *pstReq = pstContext->pMsg;
    uint16_t usType = pstContext->usMsgType == CFG_CFGI_MID_ALTER ? pstReq->ucMsgType : pstContext->usMsgType;
    if (usType == CFG_CFGI_ACTION) {
        uint32_t uiRet = CFG_ProcessMidAlterRspOnAction(pstAnswer, pstReq, pstLocal, puiHandled, ppstRsp);
        // The agent has its final answer: whatever the peer still sends finds nothing.
        if (*puiHandled && *ppstRsp)
            CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    if (!IsOwn(pstContext))
        return CFG_OK;
    if (pstContext->usMsgType != CFG_CFGI_MID_ALTER) {
        *puiHandled = 1;
        return CFG_OK;
    }
    if (!IsCommitOrEdit(pstReq->ucMsgType))
        return CFG_OK;
    *puiHandled = 1;
    FirstBlock stAnswer(pstAnswer);
    if (!stAnswer.IsAnswer() || FirstBlock(pstReq).stHead.usType != CFG_BLOCK_COMMIT)
        return CFG_OK;
    return CFG_ProcessMidAlterRspOnCommit(usQueueId, stAnswer.uiValue, pstContext, EditResponseOf(pstContext), pstLocal,
                                          ppstRsp);
}

uint32_t CFG_ProcessMidAlterRspOnAction(DMS_MSG *pstAnswer, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                        uint32_t *puiHandled, DMS_MSG **ppstRsp)
{
    FirstBlock stAnswer(pstAnswer);
    if (stAnswer.IsAnswer() && stAnswer.uiValue == CFG_DECISION_NO)
        return CFG_OK; // the peer ends the action
    uint32_t uiRefusal = CFG_CheckActionRight(pstReq, pstLocal);
    if (uiRefusal == CFG_OK)
        return CFG_OK;
    *puiHandled = 1; // whatever happens now, a refused action must not run
    uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    uint32_t uiTransNo = MsgTransNo(pstReq);
    DMS_MSG *pstCancel = nullptr;
    uint32_t uiRet = CFG_CreateInnerCancelMsg(uiTransNo, pstLocal, usSessionId, &pstCancel);
    if (uiRet == CFG_OK)
        uiRet = CFG_MsgSend(CFG_ECMSLT_SelectByTrans(usSessionId, uiTransNo, CFG_CFGI_ACTION, pstLocal), pstCancel,
                            pstLocal);
    if (uiRet)
        Fail(uiRet, "InnerCancel");
    // Without an answer the request stays, and its time-out answers.
    if (uint32_t uiRspRet = CFG_CreateMtnRsp(pstReq, uiRefusal, pstLocal, ppstRsp))
        return Fail(uiRspRet, "CreateMtnRsp");
    return uiRet;
}

uint32_t CFG_CancelReqDispense(uint16_t usQueueId, DMS_MSG *, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext,
                               uint32_t *puiHandled, DMS_MSG **ppstRsp)
{
    *puiHandled = 0;
    switch (pstContext->usMsgType) {
    case CFG_CFGI_MID_ALTER:
        return CancelQuestion(usQueueId, pstContext, pstLocal, puiHandled, ppstRsp);
    case CFG_CFGI_EDIT_CONFIG:
        if (FirstBlock(pstContext->pMsg).stHead.usType == CFG_BLOCK_COMMIT &&
            StateOf(pstContext->usSessionId) == CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES) {
            *puiHandled = 1;
            Fail(CFG_OK, "CommitNoCancel");
        }
        return CFG_OK;
    case CFG_CFGI_COMMIT:
    case CFG_CFGI_SAVE:
        *puiHandled = 1;
        return CFG_OK; // these run to their end
    default:
        return CFG_OK;
    }
}

uint32_t CFG_ActionMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionTimeout");
    if (!pstContext->pUserData)
        return CFG_ExecCfgiActMsgWaitTimeOutProc(pstContext, puiHandled, pstLocal);
    return IsOwn(pstContext) ? CFG_DeleteSysTempSession(pstContext->usSessionId, pstLocal) : CFG_OK;
}

uint32_t CFG_ExecCfgiActMsgWaitTimeOutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    // The initialisation of all configuration takes as long as it takes.
    *puiHandled = 0;
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    if (stInit.uiState != CFG_INITALL_RUNNING || stInit.usCfgInitAllSsnId != pstContext->usSessionId)
        return CFG_OK;
    CFG_DEBUG("CFG_ExecCfgiActMsgWaitTimeOutProc will restart a timer");
    *puiHandled = CFG_AdjustMsgTimeout(pstContext, CFG_ACTION_WAIT_MS, pstLocal) == CFG_OK;
    return CFG_OK;
}

uint32_t CMF_GetWaitTimerClass(uint32_t uiClassId, uint8_t *pucResetNum)
{
    for (const CFG_WAIT_TIMER_CLASS &stRow : g_astCmfWaitTimerClass) {
        if (stRow.uiClassId != uiClassId)
            continue;
        Fail(uiClassId, "issuUploadClass");
        *pucResetNum = stRow.uiResetNum;
        return CFG_OK;
    }
    return CFG_ERR_RECORD_NOT_EXIST;
}

uint32_t CMF_GetTimerResetTimeFromAppcfgMsg(const CFG_WAIT_MSG_BUF *pstContext, uint8_t *pucResetNum,
                                            CFG_LOCAL_DATA *pstLocal)
{
    const DMS_MSG *pstReq = pstContext->pMsg;
    uint16_t usIndex = 0;
    for (CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstReq, &usIndex, pstLocal); pstAtom;) {
        CFG_DEBUG("CMF_GetTimerResetTimeFromAppcfgMsg classID = %u", pstAtom->uiClassId);
        if (CMF_GetWaitTimerClass(pstAtom->uiClassId, pucResetNum) == CFG_OK)
            return CFG_OK;
        if (CMF_GetNextBlock(pstReq, &pstAtom) != CFG_OK)
            break;
    }
    return CFG_ERR_RECORD_NOT_EXIST;
}

bool CFG_ifWaitTimeLongEnough(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucResetNum = 0;
    if (CMF_GetTimerResetTimeFromAppcfgMsg(pstContext, &ucResetNum, pstLocal) != CFG_OK)
        return true;
    CFG_DEBUG("CMF_GetTimerResetTimeFromAppcfgMsg ucTimerResetTime = %u ucMsgResetTime = %u", ucResetNum,
              pstContext->ucMsgResetTime);
    if (ucResetNum <= pstContext->ucMsgResetTime)
        return true;
    ++pstContext->ucMsgResetTime;
    return false;
}
