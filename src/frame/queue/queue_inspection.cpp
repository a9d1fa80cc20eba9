/*
 * Searches the queues of waiting requests and leaves them unchanged. It tells whether a message is
 * a second copy of a waiting one, whether a request's transaction number is already taken, and
 * whether a waiting action keeps a session from being deleted; it also registers waiting
 * transactions with the peer selection. The searches by session go from the session to its domain,
 * from there to queue numbers, and through Queue to the list. NamedData takes the fingerprint of a
 * request that still carries names, and the resend check compares it with the one kept in each
 * context.
 */
#include "frame/queue/queue_inspection.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"
#include "platform/message/object_tree.h"
#include "query/action.h"

namespace
{

constexpr uint8_t APP_INNER_CONFIG = 1;
// Tells the caller that there is no tree to work with. It is not reported through Fail, but being
// non-zero it stops callers that test for CFG_OK.
constexpr uint32_t NOT_LAST_FRAGMENT = 1;
constexpr uint16_t RECORDS = PLT_MO_RECORDS;
// Actions during which a session must not go.
constexpr uint32_t CLASS_KEEPS_SESSION = 0x0D334122;

// Has to hold before CfgiHead is used on a message, because only configuration-interface messages
// are read through that header here.
bool IsCfgi(const DMS_MSG *pstMsg)
{
    return CFG_CommMsgIntfGet(pstMsg) == CFG_INTF_SMP && CFG_CommMsgSubIntfGet(pstMsg) == CFG_SUBINTF_CFG;
}

// CFG_CheckValidQueue returns 0 for a good number, so a non-zero result gives null. The table is
// indexed only after that check.
const CFG_MSG_QUEUE *Queue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CheckValidQueue(usQueueId, pstLocal) ? nullptr : &pstLocal->pstWaitQueue[usQueueId];
}

// The same request with names, while the queue has it with indexes.
bool IsSameByName(const DMS_MSG *pstMsg, const CFG_NAMED_DATA &stNamed, const CFG_WAIT_MSG_BUF &stContext,
                  bool bIgnoreSession)
{
    const DMS_MSG *pstOther = stContext.pMsg;
    // The order of the tests matters. A length other than 0 shows that pstMsg is a
    // configuration-interface message, as NamedData gives 0 for others, and IsCfgi checks the
    // queued one; only then are both headers read. Equal length and CRC do not prove equal data,
    // so sender, receiver, transaction, type, phase and block number must agree too.
    return stNamed.uiLen != 0 && stNamed.uiLen == stContext.stNamed.uiLen && stNamed.uiCrc == stContext.stNamed.uiCrc &&
           IsCfgi(pstOther) && CFG_CommMsgSendIdGet(pstMsg) == stContext.uiSendId &&
           CFG_CommMsgRecvIdGet(pstMsg) == CFG_CommMsgRecvIdGet(pstOther) &&
           MsgTransNo(pstMsg) == stContext.uiTransNo && pstMsg->ucMsgType == pstOther->ucMsgType &&
           CfgiPhase(pstMsg) == CfgiPhase(pstOther) && CfgiHead(pstMsg)->ucBlockSeq == CfgiHead(pstOther)->ucBlockSeq &&
           (bIgnoreSession || CfgiHead(pstMsg)->usSessionId == stContext.usSessionId);
}

// Agents count the requests of a session together. Applications share sessions, and each counts for itself.
bool MayBeMixedUp(const CFG_WAIT_MSG_BUF &stContext, const DMS_MSG *pstReq, const CFG_LOCAL_DATA *pstLocal)
{
    // For a configuration request, a waiting request from any sender other than the component
    // itself counts, even from another agent. For other requests only the same sender counts: two
    // applications that both use number 7 in one session do not clash.
    return IsCfgi(pstReq) ? !IsOwnId(stContext.uiSendId, pstLocal) : stContext.uiSendId == CFG_CommMsgSendIdGet(pstReq);
}

bool IsAction(const CFG_WAIT_MSG_BUF &stContext)
{
    return stContext.usMsgType == CFG_CFGI_ACTION || stContext.usMsgType == CFG_CFGI_REF_ACTION;
}

} // namespace

CFG_NAMED_DATA NamedData(const DMS_MSG *pstMsg)
{
    const uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    // The length is checked before the flag is read, so the header is known to be complete. It
    // also keeps the subtraction below from wrapping: a message that is just a header has no data
    // and yields length 0, which matches nothing.
    if (!IsCfgi(pstMsg) || uiLen <= sizeof(CFG_CFGI_MSG_HDR) || !(CfgiHead(pstMsg)->usCmdFlag & CFG_CMD_FLAG_BY_NAME))
        return {};
    // The CRC covers only what follows the header, while the stored length counts the header as
    // well. With 40 bytes of data, the CRC runs over 40 and uiLen is the header size plus 40.
    return {uiLen, KEL_MakeCrc32bit(CfgiHead(pstMsg) + 1, uiLen - sizeof(CFG_CFGI_MSG_HDR), 0)};
}

// --- Resends --------------------------------------------------------------------------------------

bool CFG_IsResendMsg(const DMS_MSG *pstMsg, uint16_t usQueueId, uint32_t uiIgnoreSession, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "IsResendMsg");
        return false;
    }
    const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue || pstQueue->stMsgList.uiCount == 0)
        return false;
    // Computed once for the whole walk, since it depends only on the new message.
    const CFG_NAMED_DATA stNamed = NamedData(pstMsg);
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList)) {
        // CFG_MsgCmp returns 0 for equal messages. If it finds a difference, the queued copy may
        // merely have had its names replaced by indexes, so the fingerprints get the second word.
        if (CFG_MsgCmp(pstMsg, stContext.pMsg, uiIgnoreSession, pstLocal) != 0 &&
            !IsSameByName(pstMsg, stNamed, stContext, uiIgnoreSession))
            continue;
        CFG_DEBUG("Component have received a resend message form queue %u ! (SendId = 0x%08x, SsnID = %4u, TransID = "
                  "0x%08x, MsgType = %3u, IF = %u, SubIF = %u,) \r\n",
                  usQueueId, CFG_CommMsgSendIdGet(pstMsg), stContext.usSessionId, stContext.uiTransNo,
                  stContext.usMsgType, stContext.ucIntf, stContext.ucSubIntf);
        return true;
    }
    return false;
}

bool CFG_IsCFGIMsgResend(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (!pstMsg || !pstLocal || !IsCfgi(pstMsg) ||
        DEP_SessionGetDomainIDBySessId(CfgiHead(pstMsg)->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return false;
    // Only these three queues are searched, and sessions must match, as 0 is passed for
    // uiIgnoreSession. A queue number that cannot be found ends the search with false, even if
    // later queues were not looked at.
    for (auto pfnQueue : {CFG_GetExcludeQueueID, CFG_GetShareQueueID, CFG_GetWaitQueueID}) {
        uint16_t usQueueId = CFG_QUEUE_NONE;
        if (pfnQueue(uiLrID, uiVrID, pstLocal, &usQueueId))
            return false;
        if (CFG_IsResendMsg(pstMsg, usQueueId, 0, pstLocal))
            return true;
    }
    return false;
}

// The context returned still belongs to its queue, so the pointer is good only until that context
// is deleted. Unlike the resend check, a queue that cannot be found is skipped and the search goes
// on.
const CFG_WAIT_MSG_BUF *WaitsWithNumberOf(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return nullptr;
    // A request run from the pipeline is still in that queue, so without the exception below it
    // would find its own context and seem to clash with itself.
    const bool bReplayed = IsCfgi(pstReq) && CfgiHead(pstReq)->usFlag & CFG_CFGI_FLAG_QUEUED;
    for (auto *pfnQueue : {CFG_GetExcludeQueueID, CFG_GetShareQueueID, CFG_GetWaitQueueID, CFG_GetEditPipeQueueID,
                           CFG_GetAppQueueID, CFG_GetSsnExcludeQueueID}) {
        if (bReplayed && pfnQueue == CFG_GetEditPipeQueueID) // the pipeline runs its head in place
            continue;
        uint16_t usQueueId = CFG_QUEUE_NONE;
        const CFG_MSG_QUEUE *pstQueue =
            pfnQueue(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK ? Queue(usQueueId, pstLocal) : nullptr;
        if (!pstQueue)
            continue;
        // Both transaction numbers are in network order and are only compared for equality, so
        // neither is converted.
        for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList))
            if (stContext.pMsg && MayBeMixedUp(stContext, pstReq, pstLocal) &&
                stContext.pMsg->uiTransNoBe == pstReq->uiTransNoBe && CMF_GetSessionID(stContext.pMsg) == usSessionId &&
                stContext.ucSubIntf == CFG_CommMsgSubIntfGet(pstReq))
                return &stContext;
    }
    return nullptr;
}

// --- What peers hold ------------------------------------------------------------------------------

bool CFG_IsMidReqSupport(const DMS_MSG *pstMsg, uint8_t *pucMsgType, CFG_LOCAL_DATA *pstLocal)
{
    // *pucMsgType is written only when the answer is true. Types that the switch does not list
    // fall through to the debug line and false.
    const uint8_t ucIntf = CFG_CommMsgIntfGet(pstMsg), ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    if (IsCfgi(pstMsg)) {
        switch (pstMsg->ucMsgType) {
        case CFG_CFGI_MID_ALTER:
        case CFG_CFGI_QUERY_DATA:
        case CFG_CFGI_ACTION:
        case CFG_CFGI_BUILDRUN:
        case CFG_CFGI_QUERY_STARTUP:
        case CFG_CFGI_QUERY_DATA_EX:
            *pucMsgType = pstMsg->ucMsgType;
            return true;
        }
    } else if (ucIntf == CFG_INTF_SMP && ucSubIntf == CFG_SUBINTF_APPCFG && pstMsg->ucMsgType == APP_INNER_CONFIG) {
        // An application's request that carries an action is given the type CFG_CFGI_ACTION, so
        // that a peer is selected for it as for an agent's action.
        const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
        if (pstAtom && pstAtom->usOpCode == CFG_ATOM_ACTION) {
            *pucMsgType = CFG_CFGI_ACTION;
            return true;
        }
    }
    CFG_DEBUG("msgnot cached intf %d subIntf %d type %d", ucIntf, ucSubIntf, pstMsg->ucMsgType);
    return false;
}

// Selects a peer for each supported request in the queues in use and records the pair. A failure
// to record one is reported and the walk continues, so the result is CFG_OK in any case.
uint32_t CFG_InsertTransAll(CFG_LOCAL_DATA *pstLocal)
{
    for (uint16_t usId = 0; pstLocal->pstWaitQueue && usId < pstLocal->QueueNum; ++usId) {
        const CFG_MSG_QUEUE &stQueue = pstLocal->pstWaitQueue[usId];
        if (stQueue.usIsFree)
            continue;
        for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(stQueue.stMsgList)) {
            uint8_t ucMsgType = 0;
            if (!CFG_IsMidReqSupport(stContext.pMsg, &ucMsgType, pstLocal))
                continue;
            CFG_DEBUG("add msg to cache sess %d trans %d", stContext.usSessionId, stContext.uiTransNo);
            const uint32_t uiPeer =
                CFG_ECMSLT_SelectByTrans(stContext.usSessionId, stContext.uiTransNo, ucMsgType, pstLocal);
            Report(CFG_ECMSLT_AddTrans(stContext.usSessionId, stContext.uiTransNo, uiPeer, pstLocal), "AddTrans");
        }
    }
    return CFG_OK;
}

// --- The class of an action -----------------------------------------------------------------------

uint32_t CFG_GetMoTreeFromUnfragMsg(const DMS_MSG *pstMsg, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal)
{
    *ppstTree = nullptr;
    CMF_MO_MSG_INFO stInfo{};
    if (uint32_t uiRet = CMF_MOMsgInfo_ParseCfgBlock(pstMsg, &stInfo)) {
        CFG_DEBUG("File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, uiRet);
        return uiRet;
    }
    // Only the last fragment is parsed. A tree that cannot be read returns the same code further
    // down, so callers cannot tell the two cases apart. On CFG_OK the tree passes to the caller.
    if (!stInfo.bLastFrag) {
        CFG_DEBUG("not last frag");
        return NOT_LAST_FRAGMENT;
    }
    CFG_DEBUG("it's last frag.");
    *ppstTree = CMF_MOTree_Read(pstLocal->stHead.pvMem, stInfo.pvData, stInfo.uiLen);
    if (*ppstTree)
        return CFG_OK;
    CFG_DEBUG("CFG_GetMoTreeFromMsg tree=null.\n");
    return NOT_LAST_FRAGMENT;
}

uint32_t CFG_GetClassIdFromRefAction(const DMS_MSG *pstMsg, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_GetClassIdFromRefAction proc begin.\n");
    CMF_MOTREE *pstRead = nullptr;
    if (uint32_t uiRet = CFG_GetMoTreeFromUnfragMsg(pstMsg, &pstRead, pstLocal))
        return uiRet;
    // Holds the tree until the function returns, so neither pstRead nor a node in it may be handed
    // out; only the class number is copied.
    const MoTree pstTree(pstRead);
    if (CMF_LOG_ON(8))
        CMF_DBG_DumpObjTree(pstRead);
    const CMF_MONODE *pstRecord = CMF_MOTree_GetFirstClass(pstRead, nullptr, RECORDS);
    if (!pstRecord)
        return Fail(CFG_ERR_PARA_INVALID, "GetFirstClass");
    *puiClassId = CMF_MOTree_GetClassId(pstRecord);
    CFG_DEBUG("CFG_GetClassIdFromRefAction classid = %u.\n", *puiClassId);
    return CFG_OK;
}

uint32_t CFG_GetClassIdFromAction(const DMS_MSG *pstMsg, uint32_t *puiClassId)
{
    // The class number stands directly behind the message header and the block header. The length
    // must reach past its 4 bytes, or the message is refused before anything is read.
    constexpr uint32_t CLASS_OFFSET = sizeof(CFG_CFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK);
    if (CFG_CommMsgLenGet(pstMsg) < CLASS_OFFSET + sizeof(*puiClassId))
        return Fail(CFG_ERR_COMPMSG_INVALID, "ActionLen");
    // Copied bytewise because the number need not be aligned in the message.
    memcpy(puiClassId, reinterpret_cast<const uint8_t *>(pstMsg) + CLASS_OFFSET, sizeof(*puiClassId));
    return CFG_OK;
}

uint32_t CFG_GetActBlockClassId(const CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal)
{
    // The context must hold an action: whatever is not CFG_CFGI_REF_ACTION is read at the fixed
    // offset of a plain action.
    const bool bRef = pstContext->usMsgType == CFG_CFGI_REF_ACTION;
    return Report(bRef ? CFG_GetClassIdFromRefAction(pstContext->pMsg, puiClassId, pstLocal)
                       : CFG_GetClassIdFromAction(pstContext->pMsg, puiClassId),
                  bRef ? "GetRetActCidFail" : "GetActCidFail");
}

bool CFG_IsActBlockDelSessionInWaitQue4Session(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId)) {
        Fail(uiRet, "GetWaitQueue");
        return false;
    }
    const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return false;
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList)) {
        uint32_t uiClassId = 0;
        // The cheap tests come first, so that messages are parsed only for actions of this
        // session. uiClassId is compared only after it was read successfully; an action whose
        // class cannot be determined does not hold the session back.
        if (stContext.usSessionId != usSessionId || !IsAction(stContext) ||
            CFG_GetActBlockClassId(&stContext, &uiClassId, pstLocal) ||
            (uiClassId != CFG_ACTION_SAVE && uiClassId != CLASS_KEEPS_SESSION))
            continue;
        Note("BlockDelSession", uiClassId);
        return true;
    }
    return false;
}
