#include "rdm/partner.h"

#include "frame/failure.h"
#include "frame/message/message.h"
#include "rdm/consumer.h"
#include "rdm/distribution.h"
#include "rdm/environment.h"
#include "rdm/generator.h"

namespace
{

constexpr uint32_t SEND_FAILED = 1;

bool IsUp(const HAF_PARTNER_INFO *pstInfo)
{
    return pstInfo->uiStatus == RDM_COMP_OK;
}
bool IsRemoved(const HAF_PARTNER_INFO *pstInfo)
{
    return pstInfo->uiCause == RDM_CAUSE_REMOVED;
}

// The node's own status, of one byte: whatever is not "there" is "not there".
uint8_t StatusOf(const HAF_PARTNER_INFO *pstInfo)
{
    return IsUp(pstInfo) ? RDM_COMP_OK : RDM_COMP_NOK;
}

template <class Row, size_t N> auto HandlerOf(const Row (&astRow)[N], uint8_t ucComp, uint8_t ucStatus)
{
    for (const Row &stRow : astRow)
        if (stRow.CompStatus == ucComp && stRow.ucStatus == ucStatus)
            return stRow.pfn;
    return decltype(astRow[0].pfn){};
}

// Nobody needs the node any more, or it keeps the new status.
uint32_t ForgetOrKeep(const HAF_PARTNER_INFO *pstInfo, RDM_CUM_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (IsRemoved(pstInfo))
        return RDM_DeleteCumStatusNode(pstInfo->hSlaveId, pstLocal);
    pstNode->CompStatus = StatusOf(pstInfo);
    return CFG_OK;
}

bool HasSubscribed(uint32_t uiConsumer, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usNum = 0;
    uint32_t *puiFound = nullptr;
    const uint32_t uiRet = RDM_FindAllClassByCum(uiConsumer, &usNum, &puiFound, pstLocal);
    const Block<uint32_t> classes(puiFound);
    return uiRet == CFG_OK && usNum != 0;
}

uint32_t Log(const char *szWho, const DMS_MSG *pstMsg)
{
    RDM_Printf("%s send 0x%x, receive 0x%x.", szWho, CFG_CommMsgSendIdGet(pstMsg), CFG_CommMsgRecvIdGet(pstMsg));
    return CFG_OK;
}

} // namespace

const RDM_GEN_PARTNER_ROW g_astRdmGenPartnerStatus[6] = {
    {RDM_COMP_OK, RDM_HELLO_NOK, {}, RDM_GenPartnerStatusOnHaOkHelloNok},
    {RDM_COMP_OK, RDM_HELLO_OK, {}, RDM_GenPartnerStatusOnHaOkHelloOk},
    {RDM_COMP_OK, RDM_HELLO_DELETING, {}, RDM_GenPartnerStatusOnHaOkDeleteing},
    {RDM_COMP_NOK, RDM_HELLO_NOK, {}, RDM_GenPartnerStatusOnHaNokHelloNok},
    {RDM_COMP_NOK, RDM_HELLO_OK, {}, RDM_GenPartnerStatusOnHaNokHelloOk},
    {RDM_COMP_NOK, RDM_HELLO_DELETING, {}, RDM_GenPartnerStatusOnHaNokDeleteing},
};
const RDM_CUM_PARTNER_ROW g_astRdmCumPartnerStatus[4] = {
    {RDM_COMP_OK, RDM_GET_NOK, {}, RDM_CumPartnerStatusProcOnHaOkGetNok},
    {RDM_COMP_OK, RDM_GET_OK, {}, RDM_CumPartnerStatusProcOnHaOkGetOk},
    {RDM_COMP_NOK, RDM_GET_NOK, {}, RDM_CumPartnerStatusProcOnHaNokGetNok},
    {RDM_COMP_NOK, RDM_GET_OK, {}, RDM_CumPartnerStatusProcOnHaNokGetOk},
};
const RDM_REL_ACTION_ROW g_astRdmRelActionTbl[3] = {
    {17, CFG_MSGTRANS_TYPE_ORG_REQ, SEND_FAILED, RDM_REL_UpdateDynReqSendFail},
    {15, CFG_MSGTRANS_TYPE_TER_RSP, SEND_FAILED, RDM_REL_SubscribeRspSendFail},
    {16, CFG_MSGTRANS_TYPE_TER_RSP, SEND_FAILED, RDM_REL_QueryfullRspSendFail},
};

uint32_t RDM_OnMsgHaMsgTypeIsSubscribe(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==rdm receive HA Partner Status message.\r\n");
    HAF_PARTNER_INFO stInfo{};
    if (uint32_t uiRet = HAF_GetPartnerInfo(pstMsg, &stInfo))
        return Fail(uiRet, "GetPartnerInfo");
    Report(RDM_PartnerStatusOfGenProc(&stInfo, pstLocal), "PartnerOfGen");
    return Report(RDM_PartnerStatusOfCumProc(&stInfo, pstLocal), "PartnerOfCum");
}

// ---- Generators ------------------------------------------------------------------------------

uint32_t RDM_PartnerStatusOfGenProc(const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    RDM_GEN_STATUS *pstNode = RDM_FindGenStatusNode(pstInfo->hSlaveId, pstLocal);
    if (!pstNode)
        return CFG_OK;
    RDM_Printf("The generator 0x%x current status HA %u and Hello %u, HA status update to %u and cause %u",
               pstInfo->hSlaveId, pstNode->CompStatus, pstNode->HelloStatus, pstInfo->uiStatus, pstInfo->uiCause);
    RDM_GEN_PARTNER_FN *pfn = HandlerOf(g_astRdmGenPartnerStatus, pstNode->CompStatus, pstNode->HelloStatus);
    return pfn ? pfn(pstInfo, pstNode, pstLocal) : CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaOkHelloNok(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode,
                                            CFG_LOCAL_DATA *pstLocal)
{
    if (IsUp(pstInfo))
        return CFG_OK;
    if (IsRemoved(pstInfo))
        return RDM_DeleteGenStatusNode(pstInfo->hSlaveId, pstLocal);
    pstNode->CompStatus = StatusOf(pstInfo);
    return CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaOkHelloOk(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode,
                                           CFG_LOCAL_DATA *pstLocal)
{
    if (IsUp(pstInfo))
        return CFG_OK;
    const uint32_t uiGenerator = pstInfo->hSlaveId;
    pstNode->CompStatus = StatusOf(pstInfo);
    pstNode->HelloStatus = RDM_HELLO_DELETING;
    if (IsRemoved(pstInfo))
        pstNode->DelStatus = 1;
    Report(RDM_DeleteDynDataByGen(uiGenerator, pstLocal), "DelDataByGen");
    RDM_DeleteGenDataNodeByComp(uiGenerator, pstLocal);
    pstNode->HelloStatus = RDM_HELLO_NOK;
    return IsRemoved(pstInfo) ? RDM_DeleteGenStatusNode(uiGenerator, pstLocal) : CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaOkDeleteing(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode, CFG_LOCAL_DATA *)
{
    if (IsUp(pstInfo))
        return CFG_OK;
    pstNode->CompStatus = StatusOf(pstInfo);
    if (IsRemoved(pstInfo))
        pstNode->DelStatus = 1;
    return CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaNokHelloNok(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode,
                                             CFG_LOCAL_DATA *pstLocal)
{
    if (IsUp(pstInfo))
        pstNode->CompStatus = RDM_COMP_OK;
    else if (IsRemoved(pstInfo))
        return RDM_DeleteGenStatusNode(pstInfo->hSlaveId, pstLocal);
    return CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaNokHelloOk(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode,
                                            CFG_LOCAL_DATA *pstLocal)
{
    pstNode->CompStatus = StatusOf(pstInfo);
    if (IsUp(pstInfo)) { // it has waited for this since its hello
        return Report(RDM_SendHelloRsp(pstInfo->hSlaveId, pstLocal), "SendHelloRsp");
    }
    pstNode->HelloStatus = RDM_HELLO_NOK;
    return IsRemoved(pstInfo) ? RDM_DeleteGenStatusNode(pstInfo->hSlaveId, pstLocal) : CFG_OK;
}

uint32_t RDM_GenPartnerStatusOnHaNokDeleteing(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode,
                                              CFG_LOCAL_DATA *)
{
    if (IsUp(pstInfo))
        pstNode->CompStatus = RDM_COMP_OK;
    else if (IsRemoved(pstInfo))
        pstNode->DelStatus = 1;
    return CFG_OK;
}

// ---- Consumers -------------------------------------------------------------------------------

uint32_t RDM_PartnerStatusOfCumProc(const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    RDM_CUM_STATUS *pstNode = RDM_FindCumStatusNode(pstInfo->hSlaveId, pstLocal);
    if (!pstNode)
        return CFG_OK;
    RDM_Printf("The consumer 0x%x current status HA %u and GET %u, HA status update to %u and cause %u",
               pstInfo->hSlaveId, pstNode->CompStatus, pstNode->FirGetStatus, pstInfo->uiStatus, pstInfo->uiCause);
    RDM_CUM_PARTNER_FN *pfn = HandlerOf(g_astRdmCumPartnerStatus, pstNode->CompStatus, pstNode->FirGetStatus);
    return pfn ? pfn(pstInfo, pstNode, pstLocal) : CFG_OK;
}

uint32_t RDM_CumPartnerStatusProcOnHaOkGetNok(const HAF_PARTNER_INFO *pstInfo, RDM_CUM_STATUS *pstNode,
                                              CFG_LOCAL_DATA *pstLocal)
{
    if (!IsUp(pstInfo))
        RDM_DeleteCumDataNodeByComp(pstInfo->hSlaveId, pstLocal);
    return ForgetOrKeep(pstInfo, pstNode, pstLocal);
}

uint32_t RDM_CumPartnerStatusProcOnHaOkGetOk(const HAF_PARTNER_INFO *pstInfo, RDM_CUM_STATUS *pstNode,
                                             CFG_LOCAL_DATA *pstLocal)
{
    if (!IsUp(pstInfo))
        pstNode->FirGetStatus = RDM_GET_NOK;
    return RDM_CumPartnerStatusProcOnHaOkGetNok(pstInfo, pstNode, pstLocal);
}

uint32_t RDM_CumPartnerStatusProcOnHaNokGetNok(const HAF_PARTNER_INFO *pstInfo, RDM_CUM_STATUS *pstNode,
                                               CFG_LOCAL_DATA *pstLocal)
{
    if (IsUp(pstInfo) && HasSubscribed(pstInfo->hSlaveId, pstLocal)) // it has waited for this since
        Report(RDM_SendSubscribeRspMsg(pstInfo->hSlaveId, RDM_CUM_SUBSCRIBE, CFG_OK, pstLocal), "SendSubscribe");
    if (IsRemoved(pstInfo))
        RDM_DeleteCumDataNodeByComp(pstInfo->hSlaveId, pstLocal);
    return ForgetOrKeep(pstInfo, pstNode, pstLocal);
}

uint32_t RDM_CumPartnerStatusProcOnHaNokGetOk(const HAF_PARTNER_INFO *, RDM_CUM_STATUS *, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

// ---- Messages that were not delivered --------------------------------------------------------

uint32_t RDM_REL_AppcfgiMsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    const uint8_t ucTransType = CMF_GetTransType(pstMsg);
    for (const RDM_REL_ACTION_ROW &stRow : g_astRdmRelActionTbl) {
        if (stRow.usMsgType != pstMsg->ucMsgType || stRow.usTransType != ucTransType || stRow.uiEvent != uiEvent)
            continue;
        DMS_MSG *pstReply = nullptr;
        uint32_t uiRet = stRow.pfn(pstMsg, pstLocal, &pstReply);
        if (pstReply && (uiRet = CFG_MsgSend(CFG_CommMsgRecvIdGet(pstReply), pstReply, pstLocal)))
            Fail(uiRet, "SendReply");
        return uiRet;
    }
    RDM_Printf("There is no handle func for msg msgtype %u transtype %u transnumber %u evt %u.", pstMsg->ucMsgType,
               ucTransType, MsgTransNo(pstMsg), uiEvent);
    return CFG_OK;
}

uint32_t RDM_REL_UpdateDynReqSendFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *, DMS_MSG **)
{
    return Log("RDM_REL_UpdateDynReqSendFail", pstMsg);
}

uint32_t RDM_REL_SubscribeRspSendFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *, DMS_MSG **)
{
    return Log("RDM_REL_SubscribeRspSendFail", pstMsg);
}

uint32_t RDM_REL_QueryfullRspSendFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *, DMS_MSG **)
{
    return Log("RDM_REL_QueryfullRspSendFail", pstMsg);
}
