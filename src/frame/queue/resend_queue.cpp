/*
 * Recognizes requests that an agent of type CFG_AGENT_MML sends again, and keeps the work from
 * being done twice. Each covered message type has a queue, whose nodes hold a copy of a request
 * and, once there is one, a copy of its answer. An incoming request is compared with the nodes: a
 * new one is filed, a repeated one gets an interim answer or the kept one. The outgoing answer
 * finds its node by session or receiver and by transaction number. Nodes leave through a periodic
 * timer, through a full queue, or at once if the answer invites another try. The queues have to be
 * set up first, which also starts the timer.
 */
#include "frame/queue/resend_queue.h"

#include <cstring>

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// The place in this table is the number of the queue: CFG_InitReliabilityQueueList gives queue n
// the type at n. A message whose type has no queue is left out of the whole procedure.
constexpr uint8_t MSG_TYPES[CFG_REL_QUEUE_NUM] = {CFG_CFGI_CREATE_SESSION, CFG_CFGI_CREATE_TRANS, CFG_CFGI_EDIT_CONFIG,
                                                  CFG_CFGI_COMMIT, CFG_CFGI_GENERATE_DATA};
// A node goes from IN_WORK to ANSWERED when its answer has been copied, and does not go back.
constexpr uint8_t IN_WORK = 0, ANSWERED = 1;
constexpr uint8_t RESENDS_UNTIL_RETRY = 51;
// Timer runs in a day, 86,400,000 ms divided by the period: a period of 60,000 ms would give
// 1,440. The result must fit into 16 bits, which it does not for a period below 1,319 ms.
constexpr uint16_t DAY_CYCLES = 24 * 60 * 60 * 1000 / CFG_REL_AGING_MS;
constexpr uint32_t NO_INFO_CODE = 0xFFFFFFFF;

// Null if no queue has this type and also while the queues do not exist, since the loop condition
// tests the array too.
CFG_REL_QUEUE *QueueOf(const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t n = 0; pstLocal->pstRelQueue && n < pstLocal->uiRelQueueNum; ++n)
        if (pstLocal->pstRelQueue[n].MsgType == pstMsg->ucMsgType)
            return &pstLocal->pstRelQueue[n];
    return nullptr;
}

// Answers after which a resend is worth another try.
bool InvitesRetry(uint32_t uiResult)
{
    // Such a refusal holds for the moment only. CFG_MsgReliabilityProcTerRsp therefore removes the
    // node instead of keeping the answer, and the next resend counts as a new request.
    switch (uiResult) {
    case CFG_ERR_SYSTEM_BUSY:
    case CFG_ERR_SYSTEM_LOCKED:
    case CFG_ERR_IS_INNER_CONFIG:
    case CFG_ERR_OTHER_USER_LOCK:
    case CFG_ERR_FIRST_BUILDRUN_LOCK:
    case CFG_LOCKEVT_PROTOCOL:
        return true;
    default:
        return false;
    }
}

uint32_t AgentType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucPhase = CfgiPhase(pstMsg);
    // Any other message names a session that can be asked for its agent; the type stays 0 unless
    // the lookup fills it in.
    if (pstMsg->ucMsgType != CFG_CFGI_CREATE_SESSION) {
        uint16_t usType = 0;
        CFG_GetAgentTypeBySessionID(CfgiHead(pstMsg)->usSessionId, &usType, pstLocal);
        return usType;
    }
    // The session does not exist yet: ask for the tool at the other end, in the domain that the
    // request names.
    uint32_t auiDomain[2] = {0, 0}, uiType = 0;
    // The agent is the sender of a request but the receiver of an answer.
    uint32_t uiPeer =
        ucPhase == CFG_MSGTRANS_TYPE_ORG_REQ ? CFG_CommMsgSendIdGet(pstMsg) : CFG_CommMsgRecvIdGet(pstMsg);
    if (ucPhase == CFG_MSGTRANS_TYPE_ORG_REQ) {
        // The two 32-bit domain numbers take up bytes 44 to 51, so the message needs at least 52
        // bytes. A shorter one gives type 0 and is not read past its end. For an answer both
        // numbers stay 0.
        constexpr uint32_t DOMAIN_OFFSET = 44;
        if (CFG_CommMsgLenGet(pstMsg) < DOMAIN_OFFSET + sizeof(auiDomain))
            return 0;
        memcpy(auiDomain, reinterpret_cast<const uint8_t *>(pstMsg) + DOMAIN_OFFSET, sizeof(auiDomain));
    }
    CFG_GetToolAgentTypeByPid(auiDomain[0], auiDomain[1], uiPeer, pstLocal, &uiType);
    return uiType;
}

// The agent sends an answered request again: the kept answer goes out once more.
uint32_t AnswerAgain(const DMS_MSG *pstMsg, CFG_REL_MSG_NODE &stNode, CFG_LOCAL_DATA *pstLocal)
{
    // The agent still asks for this answer, so its ageing starts again, even if the sending below
    // fails.
    stNode.CycNum = 0;
    // The kept answer goes to nobody but the sender of the first request.
    if (!stNode.pstRsp || stNode.SendID != CFG_CommMsgSendIdGet(pstMsg))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetCrediRspFail");
    // Sends a copy, so that the node keeps its answer for the next resend.
    DMS_MSG *pstRsp = CFG_CopyRelMsg(stNode.pstRsp);
    if (!pstRsp)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "pCopyMsg");
    return CFG_MsgSend(stNode.SendID, pstRsp, pstLocal);
}

// Requests that ended without an answer would otherwise stay for ever.
bool IsForgotten(const CFG_REL_MSG_NODE &stNode)
{
    // Asked for nodes without an answer. They go after a day of timer runs, or earlier if their
    // session no longer exists; any other failure of the lookup leaves them in place. A creation
    // is exempt from the session test, because its session is yet to be made, and for it the day
    // alone counts.
    CFG_SESSION_CB *pstSession = nullptr;
    return stNode.CycNum >= DAY_CYCLES ||
           (stNode.SsnId != CFG_SESSION_NONE && stNode.pstReq->ucMsgType != CFG_CFGI_CREATE_SESSION &&
            DEP_GetSession(stNode.SsnId, &pstSession) == CFG_ERR_SESSION_IS_NOT_EXIST);
}

// The agent has begun anew since, and counts from the start again.
bool HasMadeGoneSession(const CFG_REL_MSG_NODE &stNode)
{
    // The session is read from the answer, as the request could not name it yet. Without this test
    // a new creation that equals the old one would be answered with a session that is gone.
    return stNode.pstReq->ucMsgType == CFG_CFGI_CREATE_SESSION && stNode.pstRsp &&
           !DEP_GetSessionCB(CfgiHead(stNode.pstRsp)->usSessionId);
}

} // namespace

// The array goes into pstLocal as the last step. Until then the local block owns it, so that a
// failed timer start frees it and leaves pstRelQueue null, which the other functions take for no
// queues. With a count of 0 that state is the result, and no timer runs.
uint32_t CFG_InitReliabilityQueueList(CFG_LOCAL_DATA *pstLocal, uint32_t uiNum)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitReliability");
    pstLocal->pstRelQueue = nullptr;
    if (uiNum == 0)
        return CFG_OK;
    Block<CFG_REL_QUEUE> queues(NewBlock<CFG_REL_QUEUE>(pstLocal, uiNum));
    if (!queues)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstMsgQueue");
    if (uint32_t uiRet = CFG_InitReliabilityQueueAgingTimer(pstLocal))
        return uiRet;
    for (uint32_t n = 0; n < uiNum; ++n) {
        CFG_REL_QUEUE &stQueue = queues.get()[n];
        stQueue.If = CFG_INTF_SMP;
        stQueue.SubIf = CFG_SUBINTF_CFG;
        // Queues beyond the table get type 0 instead of a read past its end.
        stQueue.MsgType = n < CFG_REL_QUEUE_NUM ? MSG_TYPES[n] : 0;
        PLT_ListInit(&stQueue.stMsgList);
    }
    pstLocal->pstRelQueue = queues.release();
    pstLocal->uiRelQueueNum = uiNum;
    return CFG_OK;
}

// The timer stops before the nodes are freed, so that no ageing run is started on queues that are
// being taken down. The null pointer is what marks them as gone afterwards; uiRelQueueNum keeps
// its value.
uint32_t CFG_DestoryReliabilityQueueList(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestoryReliability");
    CFG_StopReliabilityQueueAgingTimer(pstLocal);
    for (uint32_t n = 0; pstLocal->pstRelQueue && n < pstLocal->uiRelQueueNum; ++n)
        CFG_DestoryReliabilityQueue(&pstLocal->pstRelQueue[n], pstLocal);
    FreeBlock(pstLocal->pstRelQueue);
    pstLocal->pstRelQueue = nullptr;
    return CFG_OK;
}

uint32_t CFG_DestoryReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal)
{
    // The node is freed inside the loop, so ListOf must have the next one in hand before the body
    // runs. The same holds for the ageing loops below.
    for (CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(pstQueue->stMsgList))
        CFG_DeleteMsgFromReliabilityQueue(pstQueue, &stNode, pstLocal);
    return CFG_OK;
}

// The order of the tests matters: the length is checked before the phase and the session are read
// from the header, and the agent lookup comes last. Just requests of phase ORG_REQ and answers of
// phase TER_RSP pass.
bool CFG_MsgIsNeedReliabilityProc(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The receiver id holds the interface above the low eight bits and the sub-interface in them:
    // 2 and 3 would give 0x0203.
    if (CFG_CommMsgRecvIIDGet(pstMsg) != (CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG) || !QueueOf(pstMsg, pstLocal) ||
        CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR))
        return false;
    uint8_t ucPhase = CfgiPhase(pstMsg);
    if (ucPhase != CFG_MSGTRANS_TYPE_ORG_REQ && ucPhase != CFG_MSGTRANS_TYPE_TER_RSP)
        return false;
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // Requests that this component sends itself are not followed.
    if (ucPhase == CFG_MSGTRANS_TYPE_ORG_REQ && IsOwnId(uiSender, pstLocal))
        return false;
    return AgentType(pstMsg, pstLocal) == CFG_AGENT_MML;
}

// A 1 in *pucDuplicate tells the caller that the request was dealt with here and must not be
// worked at. For a new request nothing is written, so the caller has to set it to 0 beforehand.
uint32_t CFG_MsgReliabilityProcOrgReq(DMS_MSG *pstMsg, uint8_t *pucDuplicate, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReliabilityOrgReq");
    if (!CFG_MsgIsNeedReliabilityProc(pstMsg, pstLocal) || CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_ORG_REQ)
        return CFG_OK;
    CFG_DEBUG(
        "MsgReliabilityProcOrgReq get one Msg. (SendId = 0x%08x, SsnID = %4u,  TransID = 0x%08x, MsgType = %3u, IF = "
        "%u, SubIF = %u) \r\n",
        CFG_CommMsgSendIdGet(pstMsg), CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), pstMsg->ucMsgType,
        CFG_INTF_SMP, CFG_SUBINTF_CFG);
    CFG_REL_QUEUE *pstQueue = QueueOf(pstMsg, pstLocal);
    CFG_REL_MSG_NODE *pstNode = nullptr;
    // CFG_MsgCmp gives 0 for the same request. The walk goes on to the end, but the first match
    // stays.
    for (CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(pstQueue->stMsgList))
        if (!pstNode && CFG_MsgCmp(pstMsg, stNode.pstReq, 0, pstLocal) == 0)
            pstNode = &stNode;
    // With the old node gone the request counts as new: it is filed below, and the caller works at
    // it.
    if (pstNode && HasMadeGoneSession(*pstNode)) {
        CFG_DeleteMsgFromReliabilityQueue(pstQueue, pstNode, pstLocal);
        pstNode = nullptr;
    }
    if (!pstNode) {
        return Report(CFG_InsertReqMsg2ReliabilityQueue(pstMsg, pstQueue, pstLocal), "InCrediQueueErr");
    }

    *pucDuplicate = 1;
    // Counted before the comparison: from 0 on, fifty resends are answered from the queue, and the
    // 51st sets the count back to 0. If it is a creation still in work it is passed on, and fifty
    // more follow before the next try.
    if (++pstNode->AcceptNum == RESENDS_UNTIL_RETRY) {
        pstNode->AcceptNum = 0;
        // Nobody may ever answer this one: what only creates something is tried anew.
        bool bCreates = pstMsg->ucMsgType == CFG_CFGI_CREATE_SESSION || pstMsg->ucMsgType == CFG_CFGI_GENERATE_DATA ||
                        pstMsg->ucMsgType == CFG_CFGI_CREATE_TRANS;
        // An answered creation is not run again, because its kept answer can go out below. Edits
        // and commits get no second run here, however often they are sent.
        if (bCreates && pstNode->MsgProState == IN_WORK) {
            Fail(pstNode->SsnId, "ReProc4Rel");
            *pucDuplicate = 0;
            // The node stays, still in work, so that the answer to this new try finds it.
            return CFG_OK;
        }
    }
    CFG_DEBUG("MsgReliabilityProcOrgReq get one resend Msg form queue! ");
    Fail(pstNode->TransId, "RecResendMsg");
    // There is no result to repeat yet, so the agent gets an interim answer.
    if (pstNode->MsgProState == IN_WORK)
        return CFG_SendLongtimeMidRsp(pstMsg, NO_INFO_CODE, pstLocal);
    return AnswerAgain(pstMsg, *pstNode, pstLocal);
}

// Stores a copy of the answer with its request. An answer whose request is not in the queue gives
// CFG_ERR_MSG_CONTEXT_NOT_EXSIT without a report.
uint32_t CFG_MsgReliabilityProcTerRsp(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReliabilityTerRsp");
    if (!CFG_MsgIsNeedReliabilityProc(pstRsp, pstLocal) || CfgiPhase(pstRsp) != CFG_MSGTRANS_TYPE_TER_RSP)
        return CFG_OK;
    CFG_REL_QUEUE *pstQueue = QueueOf(pstRsp, pstLocal);
    uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    CFG_REL_MSG_NODE *pstNode = nullptr;
    for (CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(pstQueue->stMsgList)) {
        // The answer to a creation carries the new session, so its receiver tells whose it is.
        bool bSameAgent = pstRsp->ucMsgType == CFG_CFGI_CREATE_SESSION ? stNode.SendID == CFG_CommMsgRecvIdGet(pstRsp)
                                                                       : stNode.SsnId == usSessionId;
        if (!pstNode && bSameAgent && stNode.TransId == MsgTransNo(pstRsp))
            pstNode = &stNode;
    }
    if (!pstNode)
        return CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
    CFG_DEBUG("Get one message from Reliability queue, session id is 0x%x, trans no is 0x%x\r\n", pstNode->SsnId,
              pstNode->TransId);
    // The first answer stays: a second one would overwrite the pointer to a copy that the node
    // owns.
    if (pstNode->MsgProState == ANSWERED)
        return CFG_OK;
    uint32_t uiResult = CFG_GetMessageResult(pstRsp);
    if (InvitesRetry(uiResult)) {
        CFG_DEBUG(
            "Delete one message from Reliability queue, sessionid is 0x%x, transis 0x%x, because of pRspMsg uiRetCode "
            "is 0x%x.",
            pstNode->SsnId, pstNode->TransId, uiResult);
        return CFG_DeleteMsgFromReliabilityQueue(pstQueue, pstNode, pstLocal);
    }
    // If the copy fails the node stays in work, and resends go on getting the interim answer.
    pstNode->pstRsp = CFG_CopyCommMsg(pstRsp, pstLocal);
    if (!pstNode->pstRsp)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    pstNode->MsgProState = ANSWERED;
    // The timer runs counted during the work must not shorten the time for which the answer is
    // kept.
    pstNode->CycNum = 0;
    return CFG_OK;
}

// The queue is touched only when both the copy and the node exist; if the node cannot be had the
// copy is freed, so a failure leaves nothing behind. The caller keeps its message.
uint32_t CFG_InsertReqMsg2ReliabilityQueue(const DMS_MSG *pstMsg, CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstCopy = CFG_CopyCommMsg(pstMsg, pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    auto *pstNode = NewBlock<CFG_REL_MSG_NODE>(pstLocal);
    if (!pstNode) {
        CFG_FreeCommMsg(pstCopy, pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCredMsgBuf");
    }
    // Makes room before the new node joins, so the new one cannot be among those that go.
    CFG_AgingMsgFromReliabilityQueue(pstQueue, pstLocal);
    pstNode->SsnId = CfgiHead(pstMsg)->usSessionId;
    pstNode->SendID = CFG_CommMsgSendIdGet(pstMsg);
    pstNode->TransId = MsgTransNo(pstMsg);
    pstNode->pstReq = pstCopy;
    PLT_ListAddTail(&pstQueue->stMsgList, &pstNode->stNode);
    CFG_DEBUG("Insert one message to queue, session id is 0x%x, trans no is 0x%x\r\n", pstNode->SsnId,
              pstNode->TransId);
    return CFG_OK;
}

// The node owns both messages, and they go with it; the answer may still be null. The caller's
// pointer to the node is dead afterwards.
uint32_t CFG_DeleteMsgFromReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_REL_MSG_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQueue || !pstNode || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteReliability");
    CFG_DEBUG("Delete one message from Reliability queue, session id is 0x%x, trans no is 0x%x\r\n", pstNode->SsnId,
              pstNode->TransId);
    PLT_ListRemove(&pstQueue->stMsgList, &pstNode->stNode);
    CFG_FreeCommMsg(pstNode->pstReq, pstLocal);
    if (pstNode->pstRsp)
        CFG_FreeCommMsg(pstNode->pstRsp, pstLocal);
    pstNode->SsnId = CFG_SESSION_NONE;
    pstNode->TransId = CFG_TRANS_NONE;
    FreeBlock(pstNode);
    return CFG_OK;
}

// New nodes join at the tail, so this begins with the oldest and removes answered ones until the
// count is below the limit. With a limit of 100 and 100 nodes, one answered node goes and the new
// one makes it 100 again. Requests in work are passed over: if there is nothing else, the queue
// grows beyond its limit.
uint32_t CFG_AgingMsgFromReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(pstQueue->stMsgList)) {
        if (pstQueue->stMsgList.uiCount < CFG_REL_QUEUE_MAX)
            break;
        if (stNode.MsgProState != ANSWERED)
            continue;
        Fail(stNode.SsnId, "AgingMsg4Rel");
        CFG_DeleteMsgFromReliabilityQueue(pstQueue, &stNode, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_ReliabilityQueueAgingTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstRelQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "pstQueue");
    for (uint32_t n = 0; n < pstLocal->uiRelQueueNum; ++n) {
        CFG_REL_QUEUE &stQueue = pstLocal->pstRelQueue[n];
        for (CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(stQueue.stMsgList)) {
            // Counted before the test: with a limit of 3, an answered node goes at the third run
            // after its count was last set to 0, by the answer or by a resend.
            ++stNode.CycNum;
            if (stNode.MsgProState == ANSWERED ? stNode.CycNum >= CFG_REL_AGING_CYCLES : IsForgotten(stNode))
                CFG_DeleteMsgFromReliabilityQueue(&stQueue, &stNode, pstLocal);
        }
    }
    return CFG_OK;
}

// The timer gets the address of its parameters, so they live in pstLocal and not on the stack.
// They are filled in before the start, which also receives the place for the handle.
uint32_t CFG_InitReliabilityQueueAgingTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stRelAgingTimer;
    stTimer = {.hTimer = 0, .stPara = {.uiEvt = CFG_TIMER_RELIABILITY_AGING, .ullOwner = TimerOwnerOf(pstLocal)}};
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_REL_AGING_MS, &stTimer.stPara, 0, 0,
                             CFG_TIMER_LOOP, pstLocal);
}

// The stop still needs the parameters, so they are overwritten only after it. That happens whether
// or not it succeeded; the caller gets its result.
uint32_t CFG_StopReliabilityQueueAgingTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stRelAgingTimer;
    uint32_t uiRet = CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    stTimer.stPara.ullOwner = 0;
    stTimer.stPara.uiEvt = CFG_TIMER_END;
    return uiRet;
}
