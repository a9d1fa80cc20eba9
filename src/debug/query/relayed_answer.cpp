#include "debug/query/relayed_answer.h"

#include "debug/query/tool_answer.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "query/query_data.h"
#include <string>

namespace
{

constexpr uint32_t NEXT_PART_MS = 120000;

// What an application's answer has, by its place behind the message's beginning.
constexpr uint32_t APP_RESULT = 48, APP_REC_LEN = 52, APP_REC_NUM = 58, APP_FIELD_NUM = 66, APP_FIELDS = 68;
constexpr uint32_t APP_TEXT_LEN = 70, APP_TEXT = 72;
constexpr uint32_t MAX_TEXT = 5120;

// The conditions of the tool's request.
constexpr uint32_t COND_NUM = 217, CONDS = 224, COND_HEAD = 8, COND_LEN = 6;

constexpr uint16_t AREA_RECORDS = 8;

constexpr uint32_t MONITOR_TEXT = 48; // offset in an application's report

#pragma pack(push, 1)
struct ResultBlock {
    CFG_CFGI_BLOCK stBlock;
    CFG_CFGI_RESULT stResult;
};
// A result whose information code carries a text, which follows.
struct TextBlock {
    ResultBlock stHead;
    CFGI_INFOCODE_ITEM stItem;
    uint16_t usType, usLen;
};
#pragma pack(pop)
static_assert(sizeof(PLT_REC_FIELD) == 4 && sizeof(ResultBlock) == 12 && sizeof(TextBlock) == 28);

uint8_t *BlocksOf(DMS_MSG *pstMsg)
{
    return reinterpret_cast<uint8_t *>(pstMsg) + sizeof(CFG_CFGI_MSG_HDR);
}
const uint8_t *BytesOf(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    return reinterpret_cast<const uint8_t *>(pstMsg) + uiOffset;
}

// An answer to the tool with room for so many bytes; null when it cannot be made.
DMS_MSG *MakeAnswer(const DMS_MSG *pstReq, uint8_t ucPhase, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiOwner = CFG_CommMsgRecvIdGet(pstReq);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstReq, ucPhase, uiLen, pstLocal);
    if (!pstRsp)
        return nullptr;
    CFG_CommMsgSendIdSet(pstRsp, uiOwner);
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    if (ucPhase == CFG_MSGTRANS_TYPE_MID_RSP)
        pstRsp->ucMsgType = CFG_CFGI_PROCESS_MIDRSP;
    return pstRsp;
}

uint32_t SendToTool(const DMS_MSG *pstReq, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal), "MsgSend");
}

uint8_t PhaseLike(const DMS_MSG *pstAppRsp)
{
    return CMF_IsMidRsp(pstAppRsp) ? CFG_MSGTRANS_TYPE_MID_RSP : CFG_MSGTRANS_TYPE_TER_RSP;
}

uint32_t AnswerTool(DMS_MSG *pstReq, DMS_MSG *pstAppRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsQueryDebugInfo(pstReq, pstLocal)) {
        return Report(CFG_CreateQueryDebugInfoRsp(pstReq, pstAppRsp, pstLocal), "QueryDebugRsp");
    }
    return Report(CFG_DBG_CreateQueryAppdbRsp(pstReq, pstAppRsp, pstLocal), "CreateQueryApp");
}

// Results of an application's database that a person is told in words.
struct FailureText {
    uint32_t uiAppRet, uiInfoCode, uiRet;
    const char *szPara;
};
constexpr FailureText FAILURE_TEXTS[] = {
    {0x202A0066, 2865, 0x202A0066, nullptr},
    {PLT_ERR_NOT_FOUND, 508, CFG_OK, nullptr},
    {PLT_DB_NO_TABLE, 430, CFG_OK, "table"},
};

} // namespace

uint32_t CFG_DBG_MsgQueryAppdbRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryAppdbRsp");
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_GetMsgContext(usQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    if (uint32_t uiRet = AnswerTool(pstContext->pMsg, pstMsg, pstLocal)) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    if (CMF_IsMidRsp(pstMsg)) {
        Report(CFG_AdjustMsgTimeout(pstContext, NEXT_PART_MS, pstLocal), "AdjustMsgTimeout");
        return CFG_OK;
    }
    return Report(CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal), "DeleteMsg");
}

bool CFG_IsQueryDebugInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "IsQueryDebugInfo");
        return false;
    }
    const uint32_t uiLen = CFG_CommMsgLenGet(pstReq);
    uint32_t uiPlace = CONDS;
    for (uint8_t ucLeft = MsgField<uint8_t>(pstReq, COND_NUM); ucLeft && uiPlace + COND_HEAD <= uiLen; --ucLeft) {
        if (MsgField<uint8_t>(pstReq, uiPlace) == CFG_DBG_COND_TYPE)
            return true;
        uiPlace += COND_HEAD + MsgField<uint16_t>(pstReq, uiPlace + COND_LEN);
    }
    return false;
}

// ---- Records

uint32_t CFG_DBG_QueryRecTransfer(DMS_MSG *pstAppRsp, CFG_DBG_REC_AREA **ppstArea, uint32_t *puiLen,
                                  uint32_t *puiAppRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAppRsp || !ppstArea || !puiLen || !puiAppRet)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryRecTransfer");
    *ppstArea = nullptr;
    *puiLen = 0;
    *puiAppRet = MsgField<uint32_t>(pstAppRsp, APP_RESULT);
    if (*puiAppRet)
        return CFG_OK;
    const auto usRecLen = MsgField<uint16_t>(pstAppRsp, APP_REC_LEN),
               usRecNum = MsgField<uint16_t>(pstAppRsp, APP_REC_NUM);
    const auto ucFieldNum = static_cast<uint8_t>(MsgField<uint16_t>(pstAppRsp, APP_FIELD_NUM));
    const uint32_t uiRecs = APP_FIELDS + ucFieldNum * sizeof(PLT_REC_FIELD), uiBytes = uint32_t{usRecLen} * usRecNum;
    const uint32_t uiAppLen = CFG_CommMsgLenGet(pstAppRsp);
    if (uiRecs > uiAppLen || uiBytes > uiAppLen - uiRecs)
        return Fail(CFG_ERR_COMPMSG_INVALID, "QueryRecLen");

    const uint32_t uiFields = ucFieldNum * sizeof(CFG_DBG_REC_FIELD);
    const uint32_t uiLen = sizeof(CFG_DBG_REC_AREA) + uiFields + uiBytes;
    auto *pucArea = NewBlock<uint8_t>(pstLocal, uiLen);
    if (!pucArea)
        return Fail(CFG_ERR_MALLOC_FAILED, "pQueryDataNull");
    auto *pstArea = reinterpret_cast<CFG_DBG_REC_AREA *>(pucArea);
    pstArea->usKind = AREA_RECORDS;
    pstArea->usLen = static_cast<uint16_t>(uiLen - 4);
    pstArea->ucFieldNum = ucFieldNum;
    pstArea->usRecLen = usRecLen;
    pstArea->usRecNum = usRecNum;
    for (uint32_t n = 0; n < ucFieldNum; ++n) {
        const auto stFrom = MsgField<PLT_REC_FIELD>(pstAppRsp, APP_FIELDS + n * sizeof(PLT_REC_FIELD));
        const CFG_DBG_REC_FIELD stTo{stFrom.ucFieldId, stFrom.ucDataType, stFrom.usLen};
        memcpy(pucArea + sizeof(*pstArea) + n * sizeof(stTo), &stTo, sizeof(stTo));
    }
    memcpy(pucArea + sizeof(*pstArea) + uiFields, BytesOf(pstAppRsp, uiRecs), uiBytes);
    *ppstArea = pstArea;
    *puiLen = uiLen;
    return CFG_OK;
}

uint32_t CFG_DBG_CreateQueryAppdbRsp(DMS_MSG *pstReq, DMS_MSG *pstAppRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DBG_REC_AREA *pstMade = nullptr;
    uint32_t uiLen = 0, uiAppRet = CFG_OK;
    if (uint32_t uiRet = CFG_DBG_QueryRecTransfer(pstAppRsp, &pstMade, &uiLen, &uiAppRet, pstLocal))
        return Fail(uiRet, "QueryRec");
    Block<CFG_DBG_REC_AREA> pstArea(pstMade);
    if (uiAppRet)
        return CFG_SendQueryDBFailedRsp(pstReq, uiAppRet, pstLocal);
    DMS_MSG *pstRsp = MakeAnswer(pstReq, PhaseLike(pstAppRsp), sizeof(ResultBlock) + uiLen, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "QueryAppdbNull");
    ResultBlock stResult{};
    stResult.stBlock.usType = CFG_BLOCK_RESULT;
    stResult.stBlock.usLen = sizeof(CFG_CFGI_RESULT);
    memcpy(BlocksOf(pstRsp), &stResult, sizeof(stResult));
    memcpy(BlocksOf(pstRsp) + sizeof(stResult), pstArea.get(), uiLen);
    CfgiHead(pstRsp)->usBlockNum = 2;
    return SendToTool(pstReq, pstRsp, pstLocal);
}

uint32_t CFG_SendQueryDBFailedRsp(DMS_MSG *pstReq, uint32_t uiAppRet, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = uiAppRet;
    for (const FailureText &stText : FAILURE_TEXTS) {
        if (stText.uiAppRet != uiAppRet)
            continue;
        uiRet = stText.uiRet;
        CFG_INFOCODE_PARAS stParas{};
        stParas.uiInfoCode = stText.uiInfoCode;
        if (stText.szPara) {
            stParas.uiParaNum = 1;
            stParas.auiType[0] = CFG_INFOPARA_TEXT;
            stParas.auiLen[0] = static_cast<uint32_t>(strlen(stText.szPara) + 1);
            stParas.apvValue[0] = stText.szPara;
        }
        Report(CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal), "BuildInfoCode");
    }
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiMade = CFG_CreateQueryDataRsp(pstReq, uiRet, pstLocal, &pstRsp))
        return Fail(uiMade, "CreateQueryData");
    return SendToTool(pstReq, pstRsp, pstLocal);
}

// ---- Texts

uint32_t CFG_CreateQueryDebugInfoRsp(DMS_MSG *pstReq, DMS_MSG *pstAppRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiAppRet = MsgField<uint32_t>(pstAppRsp, APP_RESULT))
        return CFG_SendRspWithInfo(pstReq, uiAppRet, CFG_MSGTRANS_TYPE_TER_RSP, nullptr, pstLocal);
    const auto usLen = MsgField<uint16_t>(pstAppRsp, APP_TEXT_LEN);
    if (usLen == 0 || usLen > MAX_TEXT || APP_TEXT + usLen > CFG_CommMsgLenGet(pstAppRsp))
        return Fail(CFG_ERR_COMPMSG_INVALID, "DebugInfoLen");
    char szText[MAX_TEXT];
    memcpy(szText, BytesOf(pstAppRsp, APP_TEXT), usLen);
    szText[usLen - 1] = '\0';
    return CFG_SendRspWithInfo(pstReq, CFG_OK, PhaseLike(pstAppRsp), szText, pstLocal);
}

uint32_t CFG_SendRspWithInfo(DMS_MSG *pstReq, uint32_t uiRet, uint8_t ucPhase, const char *szText,
                             CFG_LOCAL_DATA *pstLocal)
{
    const auto uiText = static_cast<uint32_t>(szText ? strlen(szText) + 1 : 0);
    DMS_MSG *pstRsp = MakeAnswer(pstReq, ucPhase, sizeof(TextBlock) + uiText, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "RspMsgInfo");
    TextBlock stBlock{};
    stBlock.stHead.stBlock.usType = CFG_BLOCK_RESULT;
    stBlock.stHead.stBlock.usLen = static_cast<uint16_t>(sizeof(stBlock) - sizeof(CFG_CFGI_BLOCK) + uiText);
    stBlock.stHead.stResult.uiRetCode = uiRet;
    stBlock.stHead.stResult.ucInfoCodeNum = szText != nullptr;
    stBlock.stItem.uiInfoCode = CFG_INFO_TEXT;
    stBlock.stItem.usParaLen = static_cast<uint16_t>(uiText + 4);
    stBlock.stItem.ucParaNum = szText != nullptr;
    stBlock.usType = CFG_INFOPARA_TEXT;
    stBlock.usLen = static_cast<uint16_t>(uiText);
    memcpy(BlocksOf(pstRsp), &stBlock, sizeof(stBlock));
    if (szText)
        memcpy(BlocksOf(pstRsp) + sizeof(stBlock), szText, uiText);
    return SendToTool(pstReq, pstRsp, pstLocal);
}

// ---- Reports that nobody has asked for

uint32_t CFG_MonitorReportMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    if (uiLen <= MONITOR_TEXT)
        return Fail(CFG_ERR_COMPMSG_INVALID, "MonitorReport");
    const char *pcText = reinterpret_cast<const char *>(pstMsg) + MONITOR_TEXT;
    const std::string text(pcText, strnlen(pcText, uiLen - MONITOR_TEXT));
    return CFG_NotifyInfoMsg2AgentByPID(CMF_GetAppPID(pstMsg), CMF_GetSessionID(pstMsg), CFG_INFO_TEXT, text.c_str(),
                                        pstLocal);
}
