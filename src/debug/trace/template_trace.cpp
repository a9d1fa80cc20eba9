#include "debug/trace/template_trace.h"

#include "debug/name_table.h"
#include "debug/trace/operation_store.h"
#include "debug/trace_record.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"

namespace
{

// The request that a template's response answers waits in a queue of its own.
bool AnswersTemplate(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) != CFG_OK)
        return false;
    if (uint32_t uiRet = CFG_GetEditTmpltQueueID(uiLrID, uiVrID, pstLocal, &usQueueId)) {
        Fail(uiRet, "GetTmpltQ");
        return false;
    }
    return CFG_GetMsgContext(usQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext) == CFG_OK;
}

} // namespace

bool CFG_IsCfgTmpltOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucType = pstMsg->ucMsgType;
    bool bKind = ucType == CFG_CFGI_EDIT_CONFIG || ucType == CFG_CFGI_SET_CLI_VIEW || ucType == CFG_CFGI_QUERY_DATA;
    if (!bKind || (IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal) && IsOwnId(CFG_CommMsgRecvIdGet(pstMsg), pstLocal)))
        return false;
    switch (CfgiPhase(pstMsg)) {
    case CFG_MSGTRANS_TYPE_TER_RSP:
        return AnswersTemplate(pstMsg, pstLocal);
    case CFG_MSGTRANS_TYPE_ORG_REQ:
        return CfgiHead(pstMsg)->usCmdFlag & CFG_CMD_FLAG_TEMPLATE;
    default:
        return true;
    }
}

uint32_t CFG_DBG_InsertCfgTmpltOperateRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "TmpltOperate");
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_ORG_REQ)
        return CFG_OK;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetBlockHeader(pstMsg, 0, &pstBlock) || !pstBlock)
        return Fail(CFG_ERR_PARA_NULLPTR, "TmpltOperate");
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    uint32_t uiInfo = 0;
    CFG_DBG_GetKeyInfo(pstMsg, &uiInfo);
    CFG_TMPLT_OPER_REC stRec{};
    stRec.uiTransNo = MsgTransNo(pstMsg);
    stRec.usSessionId = usSessionId;
    stRec.usState = pstSession ? pstSession->usState : 0;
    stRec.ucMsgType = pstMsg->ucMsgType;
    stRec.usOper = pstBlock->usType;
    stRec.CFGRst = stRec.MsgRst = CFG_DBG_NO_RESULT;
    stRec.uiInfo = uiInfo;
    stRec.StartTime = Now();
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_UpdateCfgTmpltOperateRec(uint32_t uiType, void *pvData, uintptr_t uKind, uintptr_t uValue)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "TmpltOperate");
    auto *pstRec = FindNewest<CFG_TMPLT_OPER_REC>(uiType, [&](const CFG_TMPLT_OPER_REC &stRec) {
        return stRec.uiTransNo == MsgTransNo(pstMsg) && stRec.usSessionId == CfgiHead(pstMsg)->usSessionId &&
               stRec.ucMsgType == pstMsg->ucMsgType;
    });
    if (pstRec && uKind == CFG_OPER_UPDATE_RSP) {
        pstRec->MsgRst = CFG_GetCfgiMsgRst(pstMsg);
        pstRec->ResponseTime = Now();
    } else if (pstRec && uKind == CFG_OPER_UPDATE_RESULT) {
        pstRec->CFGRst = static_cast<uint32_t>(uValue);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAllCfgTmpltOperateRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                             const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The trace of config template operation from cfg: \r\n",
        "StartTime                            ResponseTime                        Ssn     TranNo     State             "
        "        Act                     Op                          CFGRst     MsgRst     Info      \r\n",
        [&] {
            OldestFirst<const CFG_TMPLT_OPER_REC>(uiType, [&](const CFG_TMPLT_OPER_REC &stRec) {
                const QEB_SYSTIME stStart = stRec.StartTime, stResponse = stRec.ResponseTime;
                output.Line("%s  %s 0x%04x  0x%08x %-25s %-23s %-26s  0x%08x 0x%08x 0x%08x\r\n",
                            TimeColumn(stStart).szText, TimeColumn(stResponse).szText, uint32_t{stRec.usSessionId},
                            uint32_t{stRec.uiTransNo}, ShortStateName(stRec.usState), ShortMsgTypeName(stRec.ucMsgType),
                            ShortOperName(stRec.usOper), uint32_t{stRec.CFGRst}, uint32_t{stRec.MsgRst},
                            uint32_t{stRec.uiInfo});
            });
        });
}

// Records own nothing.
uint32_t CFG_DBG_FreeOneCfgTmpltOperateRec(uint32_t, void *)
{
    return CFG_OK;
}

uint32_t CFG_DBG_DeleteOneCfgTmpltOperateRec(uint32_t, void *, uintptr_t, uintptr_t)
{
    return CFG_OK;
}

uint32_t CFG_DBG_CompareCfgTmpltOperateRec(const void *, const void *)
{
    return 0;
}
