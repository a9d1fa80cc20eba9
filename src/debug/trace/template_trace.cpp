#include "debug/trace/template_trace.h"

#include "debug/display/message_print.h"
#include "debug/trace/operation_store.h"
#include "debug/trace_record.h"
#include "frame/message/message.h"

namespace
{

// Names have a common beginning, which columns leave out.
const char *Shown(const char *szName, size_t ulPrefix)
{
    return strlen(szName) > ulPrefix ? szName + ulPrefix : szName;
}

} // namespace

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
    constexpr size_t STATE_PREFIX = 18, TYPE_PREFIX = 9;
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
                            uint32_t{stRec.uiTransNo}, Shown(CFG_DBG_GetSessionStateDes(stRec.usState), STATE_PREFIX),
                            Shown(CMF_GetMsgTypeName(stRec.ucMsgType), TYPE_PREFIX),
                            Shown(CMF_GetMsgOpTypeName(stRec.usOper), TYPE_PREFIX), uint32_t{stRec.CFGRst},
                            uint32_t{stRec.MsgRst}, uint32_t{stRec.uiInfo});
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
