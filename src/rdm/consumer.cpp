/*
 * Handles the requests by which a consumer subscribes, unsubscribes and asks for its first
 * records. RequestOf proves that a request is all there, then Status reads the consumer's node
 * from the registry, and one of three tables turns the two status values into a handler. The
 * handlers work on that same registry: the status node decides which handler a later request gets,
 * the data nodes say which classes the consumer has. A consumer has to subscribe before a first
 * get brings it anything, and only after that get does a further subscription push its new classes
 * at once.
 */
#include "rdm/consumer.h"

#include <vector>

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/role/take_over_lock.h"
#include "rdm/distribution.h"

namespace
{

constexpr uint32_t CLASS_OF_STUB = 5; // there is no such class: whoever names it only wants to know us

// The status that chooses the handler.
struct Status {
    // A consumer without a node keeps these two values, and they lead to the last row of each
    // table. So an unknown consumer needs no case of its own.
    uint32_t uiHa = RDM_COMP_NOK, uiGet = RDM_GET_NO_NODE;
    Status(const char *szWho, uint32_t uiConsumer, CFG_LOCAL_DATA *pstLocal)
    {
        const RDM_CUM_STATUS *pstNode = RDM_FindCumStatusNode(uiConsumer, pstLocal);
        if (!pstNode)
            return;
        uiHa = pstNode->CompStatus;
        uiGet = pstNode->FirGetStatus;
        RDM_Printf("==%s, CompId= 0x%x, CompStatus = %u, FirGetStatus = %u.\r\n", szWho, uiConsumer, uiHa, uiGet);
    }
};

// The request in a message; null when it is not all there.
const RDM_CUM_REQUEST *RequestOf(const DMS_MSG *pstMsg)
{
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstMsg, &pstAtom)) {
        Fail(uiRet, "GetNextAtom");
        return nullptr;
    }
    const auto *pstRequest = reinterpret_cast<const RDM_CUM_REQUEST *>(pstAtom);
    // The request is read in place, so it has to lie within the message and is valid no longer
    // than the message is.
    const auto *pucBegin = reinterpret_cast<const uint8_t *>(pstMsg), *pucEnd = pucBegin + CFG_CommMsgLenGet(pstMsg);
    const auto *pucRequest = reinterpret_cast<const uint8_t *>(pstRequest);
    // The fixed part is checked first because classNum lies in it. With classNum 3 another 12
    // bytes have to follow. A number larger than the message has room for is refused here, so the
    // loops over auiClassId can rely on classNum.
    if (pucRequest + sizeof(*pstRequest) <= pucEnd &&
        pucRequest + sizeof(*pstRequest) + pstRequest->classNum * sizeof(uint32_t) <= pucEnd)
        return pstRequest;
    Fail(RDM_ERR_PARA_INVALID, "CumRequest");
    return nullptr;
}

// A message that cannot be sent changes nothing: the consumer is registered.
uint32_t Welcome(const RDM_CUM_REQUEST *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    Report(RDM_SendSubscribeRspMsg(pstAtom->hCompId, pstAtom->opCode, CFG_OK, pstLocal), "SendSubscribe");
    return CFG_OK;
}

// The classes of the request that the consumer has not subscribed to yet.
std::vector<uint32_t> NewClasses(const RDM_CUM_REQUEST *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    // Must run before RDM_AddBatchSubscribeInfo2List, which registers the classes; after it
    // nothing would be new.
    std::vector<uint32_t> classes;
    for (uint32_t n = 0; n < pstAtom->classNum; ++n) {
        const RDM_CUM_DATA stNode{.CompId = pstAtom->hCompId, .ClassId = pstAtom->auiClassId[n]};
        if (!RDM_FindCumDataNode(&stNode, pstLocal))
            classes.push_back(stNode.ClassId);
    }
    return classes;
}

#pragma pack(push, 1)
// Packed, so that the block follows the header without a gap.
struct StubAnswer {
    CFG_APPCFGI_MSG_HDR stHead;
    uint16_t usBlock, usLen, usValue, usReserved;
};
#pragma pack(pop)
// The four fields take 8 bytes, so this also holds the header to 44.
static_assert(sizeof(StubAnswer) == 52);

// The answer goes to the sender of the message, not to hCompId, and takes over the transaction
// number and sender id of the request unchanged.
uint32_t SendStubAnswer(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = RDM_MsgAlloc(pstLocal->ThisPid, sizeof(StubAnswer));
    if (!pstMsg)
        return Fail(RDM_ERR_MSG_ALLOC_FAILED, "MsgAlloc");
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    auto *pstAnswer = reinterpret_cast<StubAnswer *>(pstMsg);
    pstAnswer->stHead.ucMsgType = CFG_APPCFGI_DISTRIBUTE;
    pstAnswer->stHead.uiTransNo = pstReq->uiTransNoBe;
    pstAnswer->stHead.uiSenderId = AppcfgiHead(pstReq)->uiSenderId;
    pstAnswer->stHead.usBlockNum = 1;
    // 52 less the header's 44: the 8 bytes of the block.
    pstAnswer->stHead.usDataLen = sizeof(StubAnswer) - sizeof(CFG_APPCFGI_MSG_HDR);
    pstAnswer->usBlock = RDM_BLOCK_TREE;
    // usValue and usReserved, 2 bytes each; the block's own type and length do not count.
    pstAnswer->usLen = 4;
    pstAnswer->usValue = 1;
    return Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstReq), pstMsg, pstLocal), "StubSend");
}

} // namespace

// Four rows for a consumer with a node, present or not and with its first get done or not, and a
// last one for a consumer without a node.
const RDM_CONSUMER_ROW g_astRdmCumSubscribeTbl[5] = {
    {RDM_COMP_OK, RDM_GET_OK, RDM_CumSubscribeOnHaOk},
    {RDM_COMP_OK, RDM_GET_NOK, RDM_CumSubscribeOnHaOk},
    {RDM_COMP_NOK, RDM_GET_OK, RDM_CumSubscribeOnHaNokGetOk},
    {RDM_COMP_NOK, RDM_GET_NOK, RDM_CumSubscribeOnHaNokGetNok},
    {RDM_COMP_NOK, RDM_GET_NO_NODE, RDM_CumSubscribeOnNoSubscribed},
};
// For a consumer with a node the status makes no difference: the four rows lead to the same
// deletion.
const RDM_CONSUMER_ROW g_astRdmCumUnSubscribeTbl[5] = {
    {RDM_COMP_OK, RDM_GET_OK, RDM_CumUnSubscribeOnSubscribed},
    {RDM_COMP_OK, RDM_GET_NOK, RDM_CumUnSubscribeOnSubscribed},
    {RDM_COMP_NOK, RDM_GET_OK, RDM_CumUnSubscribeOnSubscribed},
    {RDM_COMP_NOK, RDM_GET_NOK, RDM_CumUnSubscribeOnSubscribed},
    {RDM_COMP_NOK, RDM_GET_NO_NODE, RDM_CumUnSubscribeOnNoSubscribed},
};
// Only RDM_COMP_OK with RDM_GET_NOK sends records. A repeated get is just acknowledged, and one
// from a consumer that is not present gets no answer.
const RDM_CONSUMER_ROW g_astRdmCumRequestTbl[5] = {
    {RDM_COMP_OK, RDM_GET_OK, RDM_CumRequestOnAck},       {RDM_COMP_OK, RDM_GET_NOK, RDM_CumRequestOnOk},
    {RDM_COMP_NOK, RDM_GET_OK, RDM_CumRequestOnNok},      {RDM_COMP_NOK, RDM_GET_NOK, RDM_CumRequestOnNok},
    {RDM_COMP_NOK, RDM_GET_NO_NODE, RDM_CumRequestOnNok},
};

// ---- Messages --------------------------------------------------------------------------------

uint32_t RDM_SubscribeProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const RDM_CUM_REQUEST *pstAtom = RequestOf(pstMsg);
    if (!pstAtom)
        return RDM_ERR_PARA_INVALID;
    RDM_Printf("==RDM_SubscribeProc, opCode = 0x%x, hCompId =0x%x, classNum = %u.\r\n", pstAtom->opCode,
               pstAtom->hCompId, pstAtom->classNum);
    if (pstAtom->opCode == RDM_CUM_UNSUBSCRIBE)
        return RDM_ProcUnSubscribeReq(pstAtom, pstMsg, pstLocal);
    // Any other operation is ignored and still counts as success: 28, the first get, does nothing
    // here.
    return pstAtom->opCode == RDM_CUM_SUBSCRIBE ? RDM_ProcSubscribeReq(pstAtom, pstMsg, pstLocal) : CFG_OK;
}

uint32_t RDM_QueryFullProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const RDM_CUM_REQUEST *pstAtom = RequestOf(pstMsg);
    if (!pstAtom)
        return RDM_ERR_PARA_INVALID;
    RDM_Printf("==RDM_QueryFullProc, opCode = 0x%x.\r\n", pstAtom->opCode);
    if (pstAtom->opCode != RDM_CUM_FIRST_GET)
        return CFG_OK;
    return Report(RDM_ProcFirstGetReq(pstAtom, pstMsg, pstLocal), "FirstGet");
}

// Needs no request message, only the consumer and the operation, so it can also be used when the
// request is gone.
uint32_t RDM_SendSubscribeRspMsg(uint32_t uiConsumer, uint32_t uiOperation, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==SendSubscribeRspMsg, uiRetCode= 0x%x.\r\n", uiResult);
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_SUBSCRIBE, pstLocal->ThisPid, &pstNew))
        return Fail(uiRet, "CreateInitMsg");
    // Frees the message when a step below fails; release then hands it over to CFG_MsgSend.
    Msg pstRsp(pstNew);
    AppcfgiHead(pstNew)->usTransType = CFG_MSGTRANS_TYPE_TER_RSP;
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstNew, static_cast<uint16_t>(uiOperation), uiResult, 0))
        return Fail(uiRet, "AddOpInfoArea");
    return CFG_MsgSend(uiConsumer, pstRsp.release(), pstLocal);
}

// Unlike the answer to a subscription, this one is made from the request message, which must
// therefore still exist.
uint32_t RDM_SendRequestRspMsg(const RDM_CUM_REQUEST *pstAtom, const DMS_MSG *pstReq, uint32_t uiResult,
                               CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateMsg(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, &pstNew))
        return Fail(uiRet, "CreateMsg");
    Msg pstRsp(pstNew);
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstNew, static_cast<uint16_t>(pstAtom->opCode), uiResult, 0))
        return Fail(uiRet, "AddOpInfoArea");
    CFG_CommMsgRecvIIDSet(pstNew, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    return CFG_MsgSend(pstAtom->hCompId, pstRsp.release(), pstLocal);
}

// ---- Subscribe -------------------------------------------------------------------------------

uint32_t RDM_ProcSubscribeReq(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Any result but 0 ends the request here, without RDM_SendSubscribeRspMsg and without
    // registering the consumer. That includes the stub's success, since its answer is already out.
    if (uint32_t uiRet = RDM_CumSubscribeOnStub(pstAtom, pstReq, pstLocal))
        return Fail(uiRet, "SubscribeStub");
    const Status status("ProcSubscribeReq", pstAtom->hCompId, pstLocal);
    RDM_CONSUMER_FN *pfn = RDM_GetCumSubscribeFunc(g_astRdmCumSubscribeTbl, std::size(g_astRdmCumSubscribeTbl),
                                                   status.uiHa, status.uiGet, pstLocal);
    const uint32_t uiRet = pfn ? pfn(pstAtom, pstReq, pstLocal) : uint32_t{RDM_ERR_NO_HANDLER};
    // A handler that succeeds has seen to the answer itself or left it out, so only a failure is
    // answered here.
    return uiRet ? RDM_SendSubscribeRspMsg(pstAtom->hCompId, pstAtom->opCode, uiRet, pstLocal) : CFG_OK;
}

// 0 means that the normal subscription goes on. A request is the stub's when it names no class or
// when its first class is 5: {5, 9} is, {9, 5} is not.
uint32_t RDM_CumSubscribeOnStub(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (pstAtom->classNum && pstAtom->auiClassId[0] != CLASS_OF_STUB)
        return CFG_OK;
    Note("cfgsubstubbeg");
    // A board that is not active lets the request through, and there it is treated as a normal
    // subscription, with or without classes.
    if (!IsActiveBoard(pstLocal)) {
        Note("cfgsubstubNP");
        return CFG_OK;
    }
    // While this lock is held the request ends, and no answer is sent from here.
    if (pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS) {
        Note("commitNotFin");
        return RDM_ERR_PARA_INVALID;
    }
    if (uint32_t uiRet = SendStubAnswer(pstReq, pstLocal))
        return uiRet;
    Note("cfgsubstubend");
    // Not a failure: the value only tells RDM_ProcSubscribeReq to stop.
    return RDM_ERR_PARA_INVALID;
}

uint32_t RDM_CumSubscribeOnHaOk(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    // Taken before the batch is added. A consumer that has class 7 and asks for 7 and 9 gets only
    // the records of 9.
    const std::vector<uint32_t> added = NewClasses(pstAtom, pstLocal);
    if (uint32_t uiRet = RDM_AddBatchSubscribeInfo2List(pstAtom, pstLocal))
        return uiRet;
    Welcome(pstAtom, pstLocal);
    // This handler stands in both rows with RDM_COMP_OK, so it has to look for itself whether the
    // first get has been made.
    const RDM_CUM_STATUS *pstNode = RDM_FindCumStatusNode(pstAtom->hCompId, pstLocal);
    if (!pstNode || pstNode->FirGetStatus != RDM_GET_OK)
        return CFG_OK; // its first get brings what is stored
    // A push that fails is reported and does not stop the others; the subscription stands either
    // way.
    for (uint32_t uiClassId : added)
        Report(RDM_PushDynDataTblByComp(uiClassId, pstAtom->hCompId, pstLocal), "PushNewClass");
    return CFG_OK;
}

uint32_t RDM_CumSubscribeOnHaNokGetOk(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *)
{
    // auiClassId[0] may be read only when classNum is not 0, so an empty request prints 0 in its
    // place.
    RDM_Printf("==[RDM]RDM_CumSubscribeOnHaNokGetOk, CompId = 0x%x, uiClassNum = %u, uiClassId = 0x%x.\r\n",
               pstAtom->hCompId, pstAtom->classNum, pstAtom->classNum ? pstAtom->auiClassId[0] : 0);
    return CFG_OK;
}

// The consumer has a node but is not present, so its classes are registered and no answer is sent
// yet. WatchPartner is called only for a partner that is not known.
uint32_t RDM_CumSubscribeOnHaNokGetNok(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = RDM_AddBatchSubscribeInfo2List(pstAtom, pstLocal))
        return Fail(uiRet, "AddBatch");
    return IsKnownPartner(pstAtom->hCompId, pstLocal) ? CFG_OK : WatchPartner(pstAtom->hCompId, pstLocal);
}

uint32_t RDM_CumSubscribeOnNoSubscribed(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    // Asked once, because the watch, the status in the new node and the answer all depend on it
    // and have to agree.
    const bool bThere = IsKnownPartner(pstAtom->hCompId, pstLocal);
    if (!bThere)
        if (uint32_t uiRet = WatchPartner(pstAtom->hCompId, pstLocal))
            return uiRet;
    // With RDM_GET_NOK the first get finds the row of RDM_CumRequestOnOk as soon as CompStatus is
    // RDM_COMP_OK.
    const RDM_CUM_STATUS stNode{
        .CompId = pstAtom->hCompId, .CompStatus = bThere ? RDM_COMP_OK : RDM_COMP_NOK, .FirGetStatus = RDM_GET_NOK};
    if (uint32_t uiRet = RDM_InsertCumStatusNode(&stNode, pstLocal))
        return Fail(uiRet, "InsertCumStatus");
    if (uint32_t uiRet = RDM_AddBatchSubscribeInfo2List(pstAtom, pstLocal))
        return Fail(uiRet, "AddBatch");
    // Otherwise when it comes; then only those are answered that have classes.
    return bThere || !pstAtom->classNum ? Welcome(pstAtom, pstLocal) : CFG_OK;
}

// A class that is registered already is passed over, so a repeated request succeeds and inserts no
// second node.
uint32_t RDM_AddBatchSubscribeInfo2List(const RDM_CUM_REQUEST *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t n = 0; n < pstAtom->classNum; ++n) {
        const RDM_CUM_DATA stNode{.CompId = pstAtom->hCompId, .ClassId = pstAtom->auiClassId[n]};
        if (RDM_FindCumDataNode(&stNode, pstLocal))
            continue;
        if (uint32_t uiRet = RDM_InsertCumDataNode(&stNode, pstLocal)) {
            // Entry n did not go in, so n is just the count to take back: when the third entry
            // fails, n is 2 and the loop there covers entries 0 and 1.
            RDM_DelBatchSubscribeInfoFromList(pstAtom, n, pstLocal);
            return Fail(uiRet, "InsertCumData");
        }
    }
    return CFG_OK;
}

// uiNum is a count from the start of the request. One larger than classNum is cut to it, so no
// entry past the end is read.
uint32_t RDM_DelBatchSubscribeInfoFromList(const RDM_CUM_REQUEST *pstAtom, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t n = 0; n < uiNum && n < pstAtom->classNum; ++n) {
        const RDM_CUM_DATA stNode{.CompId = pstAtom->hCompId, .ClassId = pstAtom->auiClassId[n]};
        RDM_DeleteCumDataNode(&stNode, pstLocal);
    }
    return CFG_OK;
}

// ---- Unsubscribe -----------------------------------------------------------------------------

uint32_t RDM_ProcUnSubscribeReq(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // Unlike a subscription, a request to leave is answered here in success and failure alike; its
    // handlers send nothing.
    const Status status("ProcUnSubscribeReq", pstAtom->hCompId, pstLocal);
    RDM_CONSUMER_FN *pfn = RDM_GetCumSubscribeFunc(g_astRdmCumUnSubscribeTbl, std::size(g_astRdmCumUnSubscribeTbl),
                                                   status.uiHa, status.uiGet, pstLocal);
    const uint32_t uiRet = pfn ? pfn(pstAtom, pstReq, pstLocal) : uint32_t{RDM_ERR_NO_HANDLER};
    if (uiRet)
        Fail(uiRet, "UnSubscribe");
    return RDM_SendSubscribeRspMsg(pstAtom->hCompId, pstAtom->opCode, uiRet, pstLocal);
}

uint32_t RDM_CumUnSubscribeOnSubscribed(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    // Without this node the consumer falls into the last row of each table, so its next
    // subscription starts afresh.
    RDM_DeleteCumStatusNode(pstAtom->hCompId, pstLocal);
    return RDM_DeleteCumDataNodeByComp(pstAtom->hCompId, pstLocal);
}

// Leaving without a subscription is no error: the consumer is answered with result 0.
uint32_t RDM_CumUnSubscribeOnNoSubscribed(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *)
{
    RDM_Printf("==RDM_CumUnSubscribeOnNoSubscribed, CompId = 0x%x.\r\n", pstAtom->hCompId);
    return CFG_OK;
}

// ---- First get -------------------------------------------------------------------------------

uint32_t RDM_ProcFirstGetReq(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const Status status("RDM_ProcFirstGetReq", pstAtom->hCompId, pstLocal);
    RDM_CONSUMER_FN *pfn = RDM_GetCumRequestFunc(g_astRdmCumRequestTbl, std::size(g_astRdmCumRequestTbl), status.uiHa,
                                                 status.uiGet, pstLocal);
    if (!pfn)
        return RDM_SendRequestRspMsg(pstAtom, pstReq, RDM_ERR_NO_HANDLER, pstLocal);
    // After a failure the consumer gets the error as an answer and the caller gets it as the
    // result. After a success any answer has come from the handler.
    const uint32_t uiRet = pfn(pstAtom, pstReq, pstLocal);
    if (uiRet)
        RDM_SendRequestRspMsg(pstAtom, pstReq, uiRet, pstLocal);
    return uiRet;
}

// An answer that cannot be sent is only reported. Returning its error would make
// RDM_ProcFirstGetReq send a second answer to the same request.
uint32_t RDM_CumRequestOnAck(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    Report(RDM_SendRequestRspMsg(pstAtom, pstReq, CFG_OK, pstLocal), "SendRequestRsp");
    return CFG_OK;
}

uint32_t RDM_CumRequestOnOk(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiConsumer = pstAtom->hCompId;
    RDM_CUM_STATUS *pstNode = RDM_FindCumStatusNode(uiConsumer, pstLocal);
    if (!pstNode)
        return Fail(RDM_ERR_NULL_PTR, "FindCumStatus");
    // Set before the answer and the pushes. From here on a repeated get goes to
    // RDM_CumRequestOnAck, and a class subscribed later is pushed at once.
    pstNode->FirGetStatus = RDM_GET_OK;
    RDM_CumRequestOnAck(pstAtom, pstReq, pstLocal);
    uint16_t usNum = 0;
    uint32_t *puiFound = nullptr;
    if (uint32_t uiRet = RDM_FindAllClassByCum(uiConsumer, &usNum, &puiFound, pstLocal))
        return Fail(uiRet, "FindAllClass");
    // Owns the array that the search returned and frees it on every way out; puiFound stays as the
    // plain pointer to read from.
    const Block<uint32_t> puiClassId(puiFound);
    if (!usNum)
        RDM_Printf("No class update to the consumer 0x%x.", uiConsumer);
    // The first class that fails ends the loop, unlike in RDM_CumSubscribeOnHaOk, which goes on
    // with the rest.
    for (uint16_t n = 0; n < usNum; ++n)
        if (uint32_t uiRet = RDM_PushDynDataTblByComp(puiFound[n], uiConsumer, pstLocal)) {
            RDM_Printf("push of class 0x%x to consumer 0x%x failed: 0x%x", puiFound[n], uiConsumer, uiRet);
            return uiRet;
        }
    return CFG_OK;
}

// Changes no state, so the consumer can repeat its get once it is present.
uint32_t RDM_CumRequestOnNok(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *, CFG_LOCAL_DATA *)
{
    RDM_Printf("==RDM_CumRequestOnNok, CompId = 0x%x.\r\n", pstAtom->hCompId);
    return CFG_OK;
}
