#include "frame/entry/operation_log.h"

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t LOG_OPERATION_DONE = 0x08150013;
constexpr uint32_t TRAP_OPERATION_DONE = 0x08150014;
constexpr uint32_t TEST_WAIT_MS = 3600000;

// The test request that a response belongs to.
struct Waiting {
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
};

uint32_t Find(const DMS_MSG *pstMsg, Waiting &stOut, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet =
        CFG_GetMsgContextAll(pstMsg, pstLocal, &stOut.usQueueId, &stOut.uiLrID, &stOut.uiVrID, &stOut.pstContext);
    return uiRet ? Fail(uiRet, "GetMsgContext") : CFG_OK;
}

// Answers the agent and ends its request.
uint32_t Refuse(const Waiting &stWaiting, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = CFG_CreateCommRspMsg(stWaiting.pstContext->pMsg, uiResult, pstLocal, ppstRsp))
        Fail(uiRet, "CreateQuery");
    if (uint32_t uiRet = CFG_DeleteMsgFromQueueByContext(stWaiting.usQueueId, stWaiting.pstContext, pstLocal))
        return Fail(uiRet, "DeleteMsg");
    return CFG_OK;
}

} // namespace

uint32_t CFG_UserLog_RestoreDbFailed(const char *szPath, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DbFailedEventLog");
    const char *szFile = CMF_GetFileNameFromPath(szPath);
    if (uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", szFile, uiResult, 0u))
        return Fail(uiRet, "DbFailedEventLog");
    return CFG_OK;
}

uint32_t CFG_UserLog_QvCfgOptCompletion(uint32_t uiVrID, uint32_t uiType, uint32_t uiElapsed, uint32_t uiState,
                                        uint32_t uiEndTime, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, LOG_OPERATION_DONE, "%d%u%d%u%_VSID", uiType, uiElapsed, uiState,
                                  uiEndTime, uiVrID);
    return uiRet ? Fail(uiRet, "CfgOptCompletion") : CFG_OK;
}

uint32_t CFG_QvCfgOptCompletion_Trap(uint32_t uiVrID, const CFG_QVCFG_OPT_RESULT *pstResult, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, TRAP_OPERATION_DONE, "%d%d%d%u%d%u%_VSID", pstResult->uiRowIndex,
                                  pstResult->uiType, pstResult->uiResultIndex, pstResult->uiElapsed, pstResult->uiState,
                                  pstResult->uiEndTime, uiVrID);
    return uiRet ? Fail(uiRet, "OptCompletionTrap") : CFG_OK;
}

uint32_t CFG_TestOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "TestOrgReq");
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Waiting stWaiting;
    uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &stWaiting.usQueueId);
    const char *szItem = "GetWaitQueue";
    if (uiRet == CFG_OK) {
        uiRet = CFG_Insert2Queue(pstMsg, pstLocal, stWaiting.usQueueId, TEST_WAIT_MS, &stWaiting.pstContext);
        szItem = "Insert2Queue";
    }
    if (uiRet) {
        CFG_CreateCommRspMsg(pstMsg, uiRet, pstLocal, ppstRsp);
        return Fail(uiRet, szItem);
    }
    uint32_t uiPeer = CFG_ECMSLT_Select(usSessionId, CFG_CFGI_QUERY_DATA, pstLocal);
    if (uint32_t uiSendRet = CFG_MsgTransfer(pstLocal->ThisCid, uiPeer, pstMsg, pstLocal)) {
        Refuse(stWaiting, uiSendRet, pstLocal, ppstRsp);
        return Fail(uiSendRet, "MsgTransfer");
    }
    return CFG_OK;
}

uint32_t CFG_TestTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Waiting stWaiting;
    if (uint32_t uiRet = Find(pstMsg, stWaiting, pstLocal))
        return uiRet;
    const DMS_MSG *pstReq = stWaiting.pstContext->pMsg;
    if (uint32_t uiRet =
            CFG_MsgTransfer(CFG_CommMsgRecvIdGet(pstReq), CfgiHead(pstReq)->uiSenderId, pstMsg, pstLocal)) {
        Refuse(stWaiting, uiRet, pstLocal, ppstRsp);
        return Fail(uiRet, "MsgTransfer");
    }
    if (uint32_t uiRet = CFG_DeleteMsgFromQueueByContext(stWaiting.usQueueId, stWaiting.pstContext, pstLocal))
        return Fail(uiRet, "DeleteMsgF");
    return CFG_OK;
}

uint32_t CFG_TestOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_SESSION_STATE_INVALID, pstLocal, ppstRsp);
}

uint32_t CFG_TestTerRspOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Waiting stWaiting;
    if (uint32_t uiRet = Find(pstMsg, stWaiting, pstLocal))
        return uiRet;
    return Refuse(stWaiting, CFG_ERR_SESSION_STATE_INVALID, pstLocal, ppstRsp);
}
