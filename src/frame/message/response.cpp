#include "frame/message/response.h"

#include <algorithm>

#include "checkpoint/control_block.h"
#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/result.h"

namespace
{

constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);
constexpr uint16_t LOADS_CONFIG = 0x0010; // usFlag: belongs to the loading of a configuration
constexpr uint32_t LOADING_COMP_TYPE = 0x0CA;
constexpr uint32_t ONE_PHASE_RESULT = 68; // where the one-stage commit's answer has the file's result

#pragma pack(push, 1)
// The response most refusals are: a result and one information code without parameters.
struct ResultBlock {
    CFG_CFGI_BLOCK stBlock;
    CFG_CFGI_RESULT stResult;
    CFGI_INFOCODE_ITEM stItem;
};
struct CreateSessionDomain {
    uint32_t uiLrID, uiVrID;
};
#pragma pack(pop)
static_assert(sizeof(ResultBlock) == 24);
constexpr uint32_t RESULT_ONLY = BLOCK_HEAD + sizeof(CFG_CFGI_RESULT);

uint8_t *Data(DMS_MSG *pstMsg)
{
    return reinterpret_cast<uint8_t *>(pstMsg) + HEAD;
}
template <class T> T Read(const void *pvFrom)
{
    T value;
    memcpy(&value, pvFrom, sizeof(value));
    return value;
}

void WriteResult(DMS_MSG *pstRsp, uint32_t uiResult, uint32_t uiInfoCode)
{
    bool bItem = uiInfoCode != CFG_INFOCODE_NONE;
    ResultBlock stBlock{};
    stBlock.stBlock.usType = CFG_BLOCK_RESULT;
    stBlock.stBlock.usLen = static_cast<uint16_t>((bItem ? sizeof(stBlock) : RESULT_ONLY) - BLOCK_HEAD);
    stBlock.stResult.uiRetCode = uiResult;
    stBlock.stResult.ucInfoCodeNum = bItem;
    if (bItem)
        stBlock.stItem.uiInfoCode = uiInfoCode;
    memcpy(Data(pstRsp), &stBlock, bItem ? sizeof(stBlock) : RESULT_ONLY);
}

uint32_t CreateWithCode(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiInfoCode, const char *szItem,
                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, szItem);
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
    *ppstRsp = CFG_CreateRspMsg(&uiOwnId, pstReq, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(ResultBlock), pstLocal);
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, szItem);
    WriteResult(*ppstRsp, uiResult, uiInfoCode);
    CfgiHead(*ppstRsp)->uiSenderId = CFG_CommMsgSendIdGet(pstReq);
    return CFG_OK;
}

// The response that explains uiReason and says uiResult.
uint32_t CreateWithReason(const DMS_MSG *pstReq, uint32_t uiReason, uint32_t uiResult, const char *szItem,
                          CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, szItem);
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiReason, pstLocal);
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, szItem);
    // An answer to a reference request has the head of its object tree there instead.
    uint8_t ucMsgType = (*ppstRsp)->ucMsgType;
    if (ucMsgType != CFG_CFGI_REF_ACTION && ucMsgType != CFG_CFGI_REF_QUERY)
        memcpy(Data(*ppstRsp) + BLOCK_HEAD, &uiResult, sizeof(uiResult));
    return CFG_OK;
}

// The value of the first block of a type when it has at least uiMin bytes; else null.
const CFG_CFGI_BLOCK *FindBlock(const DMS_MSG *pstMsg, uint16_t usType, uint32_t uiMin)
{
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (CFG_GetNextBlock(pstMsg, &pstBlock) == CFG_OK && pstBlock)
        if (pstBlock->usType == usType)
            return pstBlock->usLen >= uiMin ? pstBlock : nullptr;
    return nullptr;
}

// What is wrong with a message's lengths, in the log.
uint32_t ReportBlocks(uint32_t uiRet, const DMS_MSG *pstMsg, uint32_t uiSum, uint16_t usBlockType)
{
    CMF_Diag(CFG_CommMsgRecvIdGet(pstMsg), uiRet,
             "RECEIVE INVALID MESSAGE FROM APP 0x%08x, message blocktotalsize is %u, datasize in cfghead is "
             "%u,message type is %u, oper type is %u, kalvo message size is %u",
             CFG_CommMsgSendIdGet(pstMsg), uiSum, CfgiHead(pstMsg)->usDataLen, pstMsg->ucMsgType, usBlockType,
             uiSum + HEAD);
    return uiRet;
}

// Checks each block as far as the message really goes. Requests must end there with their last
// block; answers may have more to say than their block count and lengths tell.
uint32_t CheckBlocks(const DMS_MSG *pstMsg, uint32_t uiRealLen, bool bRequest, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    bool bReported = false;
    uint32_t uiSum = 0;
    for (uint32_t n = 0; n < stHead.usBlockNum; ++n) {
        auto *pstBlock =
            reinterpret_cast<const CFG_CFGI_BLOCK *>(reinterpret_cast<const uint8_t *>(pstMsg) + HEAD + uiSum);
        bool bHead = HEAD + uiSum + BLOCK_HEAD <= uiRealLen;
        uint16_t usType = bHead ? pstBlock->usType : 0;
        uint32_t uiNext = uiSum + BLOCK_HEAD + (bHead ? pstBlock->usLen : 0);
        if (HEAD + uiNext > uiRealLen)
            return bRequest ? ReportBlocks(Fail(CFG_ERR_COMPMSG_INVALID, "BlocksSize"), pstMsg, uiNext, usType)
                            : CFG_OK;
        if (uiNext > stHead.usDataLen && !bReported) {
            bReported = true;
            ReportBlocks(Fail(CFG_ERR_COMPMSG_INVALID, "BlocksSize"), pstMsg, uiNext, usType);
        }
        uint32_t uiRet =
            bRequest ? CFG_CheckCfgBlock(stHead.ucMsgType, pstBlock, CFG_CommMsgSendIdGet(pstMsg), pstLocal) : CFG_OK;
        if (uiRet) {
            CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
            return ReportBlocks(uiRet, pstMsg, uiNext, usType);
        }
        uiSum = uiNext;
    }
    return CFG_OK;
}

} // namespace

DMS_MSG *CFG_CreateRspMsg(const uint32_t *puiOwner, const DMS_MSG *pstReq, uint8_t ucPhase, uint32_t uiDataLen,
                          CFG_LOCAL_DATA *)
{
    if (!puiOwner || !pstReq) {
        Fail(CFG_ERR_PARA_NULLPTR, "RspMsgNullPtr");
        return nullptr;
    }
    DMS_MSG *pstRsp = HEAD + uiDataLen <= PLT_MSG_MAX ? CFG_MsgCreate(*puiOwner, HEAD + uiDataLen) : nullptr;
    if (!pstRsp) {
        Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
        return nullptr;
    }
    CFG_CommMsgRecvIIDSet(pstRsp, CFG_CommMsgIntfGet(pstReq), CFG_CommMsgSubIntfGet(pstReq));
    const CFG_CFGI_MSG_HDR &stReq = *CfgiHead(pstReq);
    CFG_CFGI_MSG_HDR &stRsp = *CfgiHead(pstRsp);
    stRsp.ucFlag = stReq.ucFlag | CFG_MSG_FLAG_RSP;
    stRsp.ucMsgType = stReq.ucMsgType;
    stRsp.uiTransNo = stReq.uiTransNo;
    stRsp.uiSenderId = *puiOwner;
    stRsp.usSessionId = stReq.usSessionId;
    stRsp.usBlockNum = 1;
    stRsp.usTransType = (stReq.usTransType & ~CFG_MSGTRANS_MASK) | (ucPhase & CFG_MSGTRANS_MASK);
    stRsp.ucBlockSeq = stReq.ucBlockSeq;
    stRsp.usDataLen = static_cast<uint16_t>(uiDataLen);
    stRsp.usCmdFlag |= stReq.usCmdFlag;
    stRsp.uiFlowId = stReq.uiFlowId;
    if (stReq.usFlag & CFG_CFGI_FLAG_FIXED_FLOWID)
        stRsp.usFlag |= CFG_CFGI_FLAG_FIXED_FLOWID;
    else
        CFG_SetConfigChgFlowIdBySession(stReq.usSessionId, pstRsp);
    return pstRsp;
}

uint32_t CFG_CreateCommRspMsg(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CreateWithReason(pstReq, uiResult, uiResult, "CommRspMsg", pstLocal, ppstRsp);
}

uint32_t CFG_CreateSystemBusyDesRsp(const DMS_MSG *pstReq, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    return CreateWithReason(pstReq, uiReason, CFG_ERR_SYSTEM_BUSY, "BusyDesRsp", pstLocal, ppstRsp);
}

uint32_t CFG_CreateMsgTimeOutRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CreateWithCode(pstReq, uiResult, CFG_INFOCODE_TIMEOUT, "TimeOutRspMsg", pstLocal, ppstRsp);
}

uint32_t CFG_CreateRspWithInfoCode(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiInfoCode,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CreateWithCode(pstReq, uiResult, uiInfoCode, "InfoRspNull", pstLocal, ppstRsp);
}

uint32_t CFG_CreateEditPartOKRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CreateWithCode(pstReq, uiResult, CFG_INFOCODE_BUSY, "PartOKRspNull", pstLocal, ppstRsp);
}

uint32_t CFG_SendLongtimeMidRsp(const DMS_MSG *pstReq, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pRspMsgNull");
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
    uint32_t uiDataLen = uiInfoCode == CFG_INFOCODE_NONE ? RESULT_ONLY : sizeof(ResultBlock);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwnId, pstReq, CFG_MSGTRANS_TYPE_MID_RSP, uiDataLen, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "pRspMsgNull");
    pstRsp->ucMsgType = CFG_CFGI_PROCESS_MIDRSP;
    WriteResult(pstRsp, CFG_OK, uiInfoCode);
    return CFG_MsgSend(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal);
}

uint32_t CFG_MsgTransfer(uint32_t uiOwner, uint32_t uiReceiver, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "TransferNull");
    const CFG_CFGI_MSG_HDR &stOrg = *CfgiHead(pstMsg);
    // Never more than there is, whatever the message says of itself.
    uint32_t uiLen = std::min<uint32_t>(HEAD + stOrg.usDataLen, CFG_CommMsgLenGet(pstMsg));
    if (uiLen < HEAD)
        return Fail(CFG_ERR_COMPMSG_INVALID, "TransferLen");
    DMS_MSG *pstCopy = CFG_MsgCreate(uiOwner, uiLen);
    if (!pstCopy)
        return Fail(CFG_ERR_MALLOC_FAILED, "pCopyMsgNull");
    uint16_t usLenBe = pstCopy->usLenBe;
    memcpy(pstCopy, pstMsg, uiLen);
    pstCopy->usLenBe = usLenBe;
    CFG_CommMsgRecvIIDSet(pstCopy, CFG_CommMsgIntfGet(pstMsg), CFG_CommMsgSubIntfGet(pstMsg));
    CFG_CFGI_MSG_HDR &stCopy = *CfgiHead(pstCopy);
    stCopy.usDataLen = static_cast<uint16_t>(uiLen - HEAD);
    stCopy.uiSenderId = uiOwner;
    if (!(stCopy.usFlag & CFG_CFGI_FLAG_FIXED_FLOWID))
        CFG_SetConfigChgFlowIdBySession(stCopy.usSessionId, pstCopy);
    CFG_SetLoadConfigBitFlag(pstMsg, pstCopy, pstLocal);
    return CFG_MsgSend(uiReceiver, pstCopy, pstLocal);
}

uint32_t CFG_GetMsgSysEnv(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusSessionId,
                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !puiLrID || !puiVrID || !pusSessionId || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    uint8_t ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    if (ucSubIntf != CFG_SUBINTF_APPCFG && ucSubIntf != CFG_SUBINTF_CFG)
        return CFG_ERR_PARA_INVALID;
    uint8_t ucMsgType = pstMsg->ucMsgType;
    if (ucSubIntf == CFG_SUBINTF_CFG && (ucMsgType == CFG_CFGI_CREATE_SESSION || ucMsgType == CFG_CFGI_GET_SYSENV)) {
        // There is no session yet: the first block begins with the domain.
        constexpr uint32_t DOMAIN = HEAD + BLOCK_HEAD;
        if (CFG_CommMsgLenGet(pstMsg) < DOMAIN + sizeof(CreateSessionDomain))
            return CFG_ERR_COMPMSG_INVALID;
        auto stDomain = Read<CreateSessionDomain>(reinterpret_cast<const uint8_t *>(pstMsg) + DOMAIN);
        *puiLrID = stDomain.uiLrID;
        *puiVrID = stDomain.uiVrID;
        return CFG_OK;
    }
    if (ucSubIntf == CFG_SUBINTF_CFG && CFG_CommMsgLenGet(pstMsg) < HEAD)
        return CFG_ERR_COMPMSG_INVALID;
    *pusSessionId = ucSubIntf == CFG_SUBINTF_CFG ? CfgiHead(pstMsg)->usSessionId : CMF_GetSessionID(pstMsg);
    return DEP_SessionGetDomainIDBySessId(*pusSessionId, puiLrID, puiVrID, pstLocal);
}

uint32_t CFG_GetConfigChgFlowIdBySession(uint16_t usSessionId, uint32_t *puiFlowId)
{
    if (!puiFlowId)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiVrID = 0;
    uint32_t uiRet = usSessionId == CFG_SESSION_NONE
                         ? CFG_ERR_PARA_INVALID
                         : DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, g_pstCfgThis);
    if (uiRet) {
        CFG_DEBUG("Can't get the domain id by session (%u), it's maybe that the ssn was not exist ! \r\n", usSessionId);
        return uiRet;
    }
    *puiFlowId = DEP_VsUserConfigIDGetByVsMode(uiLrID, uiVrID);
    return CFG_OK;
}

uint32_t CFG_SetConfigChgFlowIdBySession(uint16_t usSessionId, DMS_MSG *pstMsg)
{
    uint32_t uiFlowId = 0;
    uint32_t uiRet = CFG_GetConfigChgFlowIdBySession(usSessionId, &uiFlowId);
    if (uiRet)
        CFG_DEBUG("Can't get the config change flow id by session (%u), it's maybe that the ssn was not exist ! \r\n",
                  usSessionId);
    else
        CfgiHead(pstMsg)->uiFlowId = uiFlowId;
    return uiRet;
}

void CFG_SetLoadConfigBitFlag(const DMS_MSG *pstOrg, DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstOrg);
    CFG_DEBUG("CFG set load configuration sendid 0x%x, msgtype %u.\r\n", uiSender, pstOrg->ucMsgType);
    if ((uiSender >> 16 & 0xFFF) != LOADING_COMP_TYPE)
        return;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    if (!pstSession || pstSession->uiLoadConfigState != 1)
        return;
    CfgiHead(pstMsg)->usFlag |= LOADS_CONFIG;
    CFG_DEBUG("CFG set load configuration flag transid 0x%x.\r\n", MsgTransNo(pstMsg));
}

uint32_t CFG_CheckCfgMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiRealLen = CFG_CommMsgLenGet(pstMsg);
    if (uiRealLen < HEAD)
        return Fail(CFG_ERR_COMPMSG_INVALID, "TotalSize");
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    if (stHead.ucMsgType == CFG_CFGI_QUERY_SSN_EXIST) // its block count counts sessions
        return CFG_OK;
    bool bRequest = (stHead.usTransType & 3) == CFG_MSGTRANS_TYPE_ORG_REQ;
    if (HEAD + stHead.usDataLen > uiRealLen) {
        Fail(CFG_ERR_COMPMSG_INVALID, "TotalSize");
        CMF_Diag(CFG_CommMsgRecvIdGet(pstMsg), CFG_ERR_COMPMSG_INVALID,
                 "RECEIVE INVALID MESSAGE FROM APP 0x%08x, message totalsize is %u, datasize in kalvohead is %u",
                 CFG_CommMsgSendIdGet(pstMsg), HEAD + stHead.usDataLen, uiRealLen);
        if (bRequest)
            return CFG_ERR_COMPMSG_INVALID;
    }
    return CheckBlocks(pstMsg, uiRealLen, bRequest, pstLocal);
}

uint32_t CFG_CheckCfgBlock(uint8_t ucMsgType, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiCid, CFG_LOCAL_DATA *)
{
    bool bNamesClass = ucMsgType == CFG_CFGI_EDIT_CONFIG && pstBlock->usType != CFG_BLOCK_OTHER_CLASS &&
                       pstBlock->usType != CFG_BLOCK_FLOWID && pstBlock->usType != CFG_BLOCK_RAW;
    if (bNamesClass)
        if (uint32_t uiRet = CFG_CheckCfgBlockClass(pstBlock))
            return uiRet;
    return CMF_CheckCfgBlock(ucMsgType, pstBlock, uiCid);
}

uint32_t CFG_CheckCfgBlockClass(const CFG_CFGI_BLOCK *pstBlock)
{
    if (pstBlock->usLen < sizeof(uint32_t))
        return CFG_ERR_COMPMSG_INVALID;
    auto uiClassId = Read<uint32_t>(pstBlock + 1);
    if (MIM_LIB_IsClassExistByCid(uiClassId, g_pstCfgThis) != PLT_ERR_NOT_FOUND)
        return CFG_OK;
    CMF_Diag(0, CFG_ERR_COMPMSG_INVALID, "The classid not exist. classid=%u", uiClassId);
    return CFG_INFO_CLASS_UNKNOWN;
}

uint32_t CFG_GetDatSavePathFromDbmsDataRdyMsg(const DMS_MSG *pstRsp, char *szPath, CFG_LOCAL_DATA *)
{
    if (!pstRsp || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "getBlockErr");
    CFG_DEBUG("CFG_GetDatSavePathFromDbmsDataRdyMsg: Parse dataready msg, uiBlockNum = %u.", CFG_GetBlockNum(pstRsp));
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    do {
        if (uint32_t uiRet = CFG_GetNextBlock(pstRsp, &pstBlock))
            return Fail(uiRet, "getBlockErr");
    } while (pstBlock && pstBlock->usType != CFG_BLOCK_SAVE_PATH);
    if (!pstBlock)
        return CFG_OK;
    uint32_t uiLen = std::min<uint32_t>(pstBlock->usLen, CFG_PATH_LEN - 1);
    memcpy(szPath, pstBlock + 1, uiLen);
    szPath[uiLen] = '\0';
    CFG_DEBUG("Get path from dataready msg ,path = %s.", szPath);
    return CFG_OK;
}

uint32_t CFG_GetGenCkpResult(const DMS_MSG *pstRsp)
{
    const CFG_CFGI_BLOCK *pstBlock = FindBlock(pstRsp, CFG_BLOCK_FILE_RESULT, sizeof(uint32_t));
    return Report(pstBlock ? Read<uint32_t>(pstBlock + 1) : CFG_OK, "GenCkpFail");
}

void *CFG_GetCommitFileResult(const DMS_MSG *pstRsp)
{
    const CFG_CFGI_BLOCK *pstBlock = FindBlock(pstRsp, CFG_BLOCK_FILE_RESULT, sizeof(uint32_t));
    return pstBlock ? const_cast<CFG_CFGI_BLOCK *>(pstBlock + 1) : nullptr;
}

void *CFG_GetCommitFileResultAfterOnePhaseCommit(const DMS_MSG *pstRsp)
{
    if (!pstRsp || CFG_CommMsgLenGet(pstRsp) < ONE_PHASE_RESULT + sizeof(uint32_t))
        return nullptr;
    return reinterpret_cast<uint8_t *>(const_cast<DMS_MSG *>(pstRsp)) + ONE_PHASE_RESULT;
}

bool CFG_IsCommitHasCkpLabel(const DMS_MSG *pstReq)
{
    return FindBlock(pstReq, CFG_BLOCK_CKP_LABEL, 0) != nullptr;
}

bool CFG_CheckIsLabelExist(uint32_t uiVrID, const char *szLabel, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    return szLabel && szLabel[0] && uiLen <= CFG_CKP_LABEL_SIZE &&
           CFG_GetCurCkpByLabel(uiVrID, szLabel, uiLen, pstLocal) != nullptr;
}

bool CFG_CheckIsLabelValid(const char *szLabel)
{
    return szLabel && szLabel[0] && strcmp(szLabel, "-") != 0 && szLabel[CFG_CKP_LABEL_SIZE - 1] == '\0';
}
