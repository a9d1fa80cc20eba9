/*
 * Gives platform messages and local copies of them one set of accessors, and creates, copies,
 * compares, numbers and sends them. A local copy has its own header in front of the body; the
 * accessors look for that header first and ask the platform when there is none, so callers need
 * not know which kind they hold. Sending starts in CFG_MsgSend, which marks responses and then
 * takes one of two paths: over a connection node, where a message may have to queue behind older
 * ones, or straight through the platform. Both paths set the receiver and log first, and convert
 * the body to network order just before it goes out, so whatever reads host-order fields has to
 * run earlier.
 */
#include "frame/message/message.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "commit/local.h"
#include "debug/display/message_print.h"
#include "debug/system_box.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace/template_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/peer/connection.h"
#include "frame/queue/resend_queue.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/open_request.h"
#include "platform/log/track.h"

const char *const g_apszCfgMsgTransNameTbl[4] = {"CFG_MSGTRANS_TYPE_ORG_REQ", "CFG_MSGTRANS_TYPE_MID_REQ",
                                                 "CFG_MSGTRANS_TYPE_MID_RSP", "CFG_MSGTRANS_TYPE_TER_RSP"};

namespace
{

constexpr uint32_t MIN_BODY = 8; // length, flags, type and transaction number
constexpr uint8_t SUBINTF_RPM = 0x21;
constexpr uint8_t APP_TYPE_MONITOR = 121;

// The header in front of a local copy; null for a platform message. Whatever reaches the
// accessors has at least 20 readable bytes in front of its body.
template <class Header, class Message> Header *LocalHead(Message *pstMsg)
{
    // The header ends where the body begins, so one step back finds it. Both magics must match,
    // because in front of a platform message these bytes belong to something else.
    auto *pstHead = reinterpret_cast<Header *>(pstMsg) - 1;
    return pstHead->uiMagic == CFG_LOCAL_MSG_MAGIC && pstHead->usMagic == CFG_LOCAL_MSG_MAGIC16 ? pstHead : nullptr;
}
const CFG_LOCAL_MSG_HDR *Local(const DMS_MSG *pstMsg)
{
    return LocalHead<const CFG_LOCAL_MSG_HDR>(pstMsg);
}
CFG_LOCAL_MSG_HDR *Local(DMS_MSG *pstMsg)
{
    return LocalHead<CFG_LOCAL_MSG_HDR>(pstMsg);
}

uint16_t LengthField(const DMS_MSG *pstMsg)
{
    // This is the length written in the body, big-endian and 16 bits wide. It can differ from
    // CFG_CommMsgLenGet, which tells how long the message really is.
    return __builtin_bswap16(pstMsg->usLenBe);
}

uint16_t ReadU16(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    uint16_t usValue;
    // Copied bytewise, so the offset need not be aligned. The value comes back as it is stored,
    // without a byte swap.
    memcpy(&usValue, reinterpret_cast<const uint8_t *>(pstMsg) + uiOffset, sizeof(usValue));
    return usValue;
}

uint8_t ReadU8(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    return reinterpret_cast<const uint8_t *>(pstMsg)[uiOffset];
}

bool Is(const DMS_MSG *pstMsg, uint8_t ucIntf, uint8_t ucSubIntf)
{
    return CFG_CommMsgIntfGet(pstMsg) == ucIntf && CFG_CommMsgSubIntfGet(pstMsg) == ucSubIntf;
}

DMS_MSG *ReportNoMemory(uint32_t uiOwner, uint32_t uiSize)
{
    // Returns null on every path, so that a caller can log and leave in one statement.
    Fail(CFG_ERR_MALLOC_FAILED, "CrtMsgErrSize");
    ++g_uiMsgAllocFailCount;
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", CFG_ERR_MALLOC_FAILED, CFG_BOX_MODULE, 2);
    CFG_DEBUG("MSG_ALLOC_FAILED \r\n      (PID: 0x%08x, SIZE: %u)", uiOwner, uiSize);
    return nullptr;
}

// A local copy with room for the whole message and its first uiBytes filled.
DMS_MSG *CopyLocal(const DMS_MSG *pstMsg, uint32_t uiBytes, const CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg) {
        Fail(CFG_ERR_PARA_NULLPTR, "CopyCommMsg");
        return nullptr;
    }
    uint32_t uiLen = LengthField(pstMsg);
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // A body too short for its fixed fields is refused before anything is allocated.
    if (uiLen < MIN_BODY) {
        Fail(uiLen, "CopyMsgInvalid");
        CMF_Diag(pstLocal ? pstLocal->ThisCid : 0, CFG_ERR_COPY_MSG_FAILED,
                 "Cfg copy comm msg failed(orlength = %u, sendcid=%x)", uiLen, uiSender);
        return nullptr;
    }
    // Never more than there is: the length field is the sender's word.
    uint32_t uiCopied = std::min({uiBytes, uiLen, CFG_CommMsgLenGet(pstMsg)});
    // The size comes from the length field and not from uiCopied: with a length field of 100 and
    // 60 bytes present, the block has room for 100 and 60 are filled. A header-only copy gets the
    // full room, too.
    auto *pstHead =
        reinterpret_cast<CFG_LOCAL_MSG_HDR *>(NewBlock<uint8_t>(pstLocal, uiLen + sizeof(CFG_LOCAL_MSG_HDR)));
    if (!pstHead) {
        Fail(CFG_ERR_MALLOC_FAILED, "GetMsgLen");
        return nullptr;
    }
    *pstHead = {.uiMagic = CFG_LOCAL_MSG_MAGIC,
                .uiLen = uiLen,
                .uiSendCid = uiSender,
                .uiRecvCid = CFG_CommMsgRecvIdGet(pstMsg),
                .ucIntf = CFG_CommMsgIntfGet(pstMsg),
                .ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg),
                .usMagic = CFG_LOCAL_MSG_MAGIC16};
    auto *pstCopy = reinterpret_cast<DMS_MSG *>(pstHead + 1);
    memcpy(pstCopy, pstMsg, uiCopied);
    // Set on its own, so that the length is right even when too few bytes were copied to include
    // it.
    pstCopy->usLenBe = pstMsg->usLenBe;
    return pstCopy;
}

// The parts of a message that a resend repeats, by the interface's layout.
struct Layout {
    // Byte offsets from the start of the message; uiHead is also where the data begins. In
    // CFGI_LAYOUT the data starts at 40 and its length stands in the two bytes before, at 38.
    uint32_t uiHead, uiCount, uiPhase, uiDataLen;
};
constexpr Layout CFGI_LAYOUT = {40, 28, 30, 38};
constexpr Layout APP_LAYOUT = {CFG_APP_HEAD_LEN, 24, 26, 28};
constexpr uint32_t SESSION_OFFSET = 22;

bool SameContent(const DMS_MSG *pstA, const DMS_MSG *pstB, const Layout &stLayout, bool bIgnoreSession)
{
    // Measures only the first message; CFG_MsgCmp has made sure that both have the same length.
    // This check also keeps the subtraction of uiHead below from wrapping.
    uint32_t uiLen = CFG_CommMsgLenGet(pstA);
    if (uiLen < stLayout.uiHead)
        return false;
    // The data length must fit behind the head before memcmp may run. In a CFGI message of 60
    // bytes, 20 bytes of data are compared, while a stated 21 makes the messages differ.
    uint16_t usDataLen = ReadU16(pstA, stLayout.uiDataLen);
    auto Phase = [&](const DMS_MSG *pstMsg) { return ReadU8(pstMsg, stLayout.uiPhase) & CFG_MSGTRANS_MASK; };
    return (bIgnoreSession || ReadU16(pstA, SESSION_OFFSET) == ReadU16(pstB, SESSION_OFFSET)) &&
           ReadU16(pstA, stLayout.uiCount) == ReadU16(pstB, stLayout.uiCount) && Phase(pstA) == Phase(pstB) &&
           usDataLen == ReadU16(pstB, stLayout.uiDataLen) && usDataLen <= uiLen - stLayout.uiHead &&
           memcmp(reinterpret_cast<const uint8_t *>(pstA) + stLayout.uiHead,
                  reinterpret_cast<const uint8_t *>(pstB) + stLayout.uiHead, usDataLen) == 0;
}

// What every send does first.
void BeforeSend(uint32_t uiReceiver, DMS_MSG *pstMsg)
{
    // Set before the log and the monitor, so that both see the real receiver.
    CFG_CommMsgRecvIdSet(pstMsg, uiReceiver);
    CFG_MsgDebug(CFG_CommMsgSendIdGet(pstMsg), uiReceiver, "Send a package of message ----> ---->", pstMsg);
    if (g_stCmfMonitor.bMsgMonitor != 1)
        return;
    uint8_t ucIntf = CFG_CommMsgIntfGet(pstMsg), ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    // The interface goes into the high byte: interface 1 with sub-interface 6 gives 0x0106. Each
    // length check below guards the header fields read in its branch.
    uint16_t usKind = ucIntf << 8 | ucSubIntf;
    uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    if (usKind == 0x0106 && uiLen >= sizeof(CFG_CFGI_MSG_HDR)) {
        if (pstMsg->ucMsgType != CFG_CFGI_NOTIFY_INFO)
            CMF_MonitorMsg("SndMsg", pstMsg, CfgiHead(pstMsg)->usSessionId, sizeof(CFG_CFGI_MSG_HDR), CfgiPhase(pstMsg),
                           CFG_GetCfgiMsgRst(pstMsg));
    } else if (usKind == 0x0100 && uiLen >= CFG_APP_HEAD_LEN) {
        if (pstMsg->ucMsgType != APP_TYPE_MONITOR)
            CMF_MonitorMsg("SndMsg", pstMsg, CMF_GetSessionID(pstMsg), CFG_APP_HEAD_LEN, CMF_GetTransType(pstMsg),
                           CMF_GetMsgResult(pstMsg));
    } else if (usKind == 0x0109 && uiLen >= 24) {
        // The four bytes at offset 20 are the reason for the minimum of 24.
        uint32_t uiResult;
        memcpy(&uiResult, reinterpret_cast<const uint8_t *>(pstMsg) + 20, sizeof(uiResult));
        CMF_MonitorMsg("SndMsg", pstMsg, ReadU16(pstMsg, 8), 28, pstMsg->ucFlag >> 7, uiResult);
    } else {
        CMF_MonitorMsg("SndMsg", pstMsg, 0, 0, 0, usKind == SUBINTF_RPM ? RPM_GetRetCode(pstMsg) : 0);
    }
}

uint32_t SendFailed(uint32_t uiRet, uint8_t ucMsgType, const CFG_LOCAL_DATA *pstLocal)
{
    // The type arrives as a value that the callers read before sending, so the message itself is
    // not touched after the attempt. Type 5 gives "CfgSnd5Msg2".
    char szItem[17];
    snprintf(szItem, sizeof(szItem), "CfgSnd%uMsg2", ucMsgType);
    if (pstLocal->pstPerfTrace)
        ++pstLocal->pstPerfTrace[CFG_PERF_SEND_FAILURE].uiCount;
    return Fail(uiRet, szItem);
}

bool NeedsOrder(const DMS_MSG *pstMsg)
{
    return CMF_IsCfgiNeedTranslate(CFG_CommMsgIntfGet(pstMsg), CFG_CommMsgSubIntfGet(pstMsg), pstMsg->ucMsgType);
}

// Older messages for the same receiver and session that still wait: nothing may overtake them.
bool HasWaiting(const CFG_MSG_POOL &stPool, uint32_t uiReceiver, uint16_t usSessionId)
{
    for (const CFG_CO_MSG_QUEUE &stQueue : ListOf<const CFG_CO_MSG_QUEUE>(stPool.stQueues))
        if (stQueue.uiPeerCid == uiReceiver && stQueue.usSessionId == usSessionId && !CFG_MsgQueue_IsNull(&stQueue))
            return true;
    return false;
}

// A response tells its agent whether the session has something to commit, and ends the trace
// record of the operation that it answers.
void MarkResponse(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    pstHead->ucFlag |= CFG_MSG_FLAG_RSP;
    // Starts as "nothing to commit", and a failed lookup counts the same. The flag is then cleared
    // explicitly, since the message may already carry it.
    uint32_t uiIsNull = 1;
    if (DEP_SessionIsNullDepository(pstHead->usSessionId, &uiIsNull) == CFG_OK && !uiIsNull)
        pstHead->usFlag |= CFG_CFGI_FLAG_HAS_DATA;
    else
        pstHead->usFlag &= ~CFG_CFGI_FLAG_HAS_DATA;

    // Earlier responses of an operation get the flags, too, but leave its trace record open.
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_TER_RSP)
        return;
    if (CFG_IsUserOperation(pstMsg, pstLocal)) {
        PerfSpan span(pstLocal, CFG_PERF_USER_OPER_CLOSE);
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_USER_OPERATION, pstMsg, 1, 0);
    } else if (CFG_IsCfgTmpltOperation(pstMsg, pstLocal)) {
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstMsg, 1, 0);
    }
}

} // namespace

DMS_MSG *CFG_MsgCreate(uint32_t uiPid, uint32_t uiSize)
{
    DMS_MSG *pstMsg = QEB_MsgMgntAlloc_F(uiPid, uiSize, __FILE__, __LINE__);
    if (!pstMsg)
        return ReportNoMemory(uiPid, uiSize);
    // The field has 16 bits, so it can express sizes up to 65535.
    pstMsg->usLenBe = __builtin_bswap16(static_cast<uint16_t>(uiSize));
    return pstMsg;
}

DMS_MSG *CFG_CopyCommMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    return CopyLocal(pstMsg, UINT32_MAX, pstLocal);
}

DMS_MSG *CFG_CopyCommMsgHeader(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The accessors still report the full length for such a copy, so bytes behind the header must
    // not be read as the message's data.
    return CopyLocal(pstMsg, sizeof(CFG_CFGI_MSG_HDR), pstLocal);
}

uint32_t CFG_FreeCommMsg(DMS_MSG *pstCopy, CFG_LOCAL_DATA *)
{
    if (!pstCopy)
        return Fail(CFG_ERR_PARA_NULLPTR, "FreeCommMsg");
    // The block begins at the header, not at the body. Only what CopyLocal made may come here; a
    // platform message has no such block.
    FreeBlock(reinterpret_cast<CFG_LOCAL_MSG_HDR *>(pstCopy) - 1);
    return CFG_OK;
}

DMS_MSG *CFG_CopyRelMsg(const DMS_MSG *pstMsg)
{
    if (!pstMsg) {
        Fail(CFG_ERR_PARA_NULLPTR, "CopyRelMsg");
        return nullptr;
    }
    uint32_t uiLen = CFG_CommMsgLenGet(pstMsg), uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // The result is a platform message, whichever kind the source is.
    DMS_MSG *pstCopy = QEB_MsgMgntAlloc_F(uiSender, uiLen, __FILE__, __LINE__);
    if (!pstCopy) {
        Fail(CFG_ERR_MALLOC_FAILED, "pCopyMsg");
        return ReportNoMemory(uiSender, uiLen);
    }
    memcpy(pstCopy, pstMsg, uiLen);
    // Read through the accessors, because a local source keeps these in its own header, which
    // memcpy does not take along.
    DMS_MsgRecvCidSet(pstCopy, CFG_CommMsgRecvIdGet(pstMsg));
    DMS_QEB_MSG_SET_INTF(pstCopy, CFG_CommMsgIntfGet(pstMsg));
    DMS_QEB_MSG_SET_SUB_INTF(pstCopy, CFG_CommMsgSubIntfGet(pstMsg));
    return pstCopy;
}

uint32_t CFG_MsgCmp(const DMS_MSG *pstA, const DMS_MSG *pstB, uint32_t uiIgnoreSession, CFG_LOCAL_DATA *)
{
    // Works like memcmp: 0 means the same message and 1 a different one. A missing message equals
    // nothing.
    if (!pstA || !pstB) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, CFG_ERR_PARA_NULLPTR);
        return 1;
    }
    // Cheap fields come first. Numbers and length fields are compared as stored, as byte order
    // does not matter for equality.
    bool bSame = CFG_CommMsgSendIdGet(pstA) == CFG_CommMsgSendIdGet(pstB) &&
                 CFG_CommMsgRecvIdGet(pstA) == CFG_CommMsgRecvIdGet(pstB) &&
                 CFG_CommMsgLenGet(pstA) == CFG_CommMsgLenGet(pstB) && CFG_CommMsgLenGet(pstA) >= MIN_BODY &&
                 CFG_CommMsgIntfGet(pstA) == CFG_CommMsgIntfGet(pstB) &&
                 CFG_CommMsgSubIntfGet(pstA) == CFG_CommMsgSubIntfGet(pstB) && pstA->uiTransNoBe == pstB->uiTransNoBe &&
                 pstA->usLenBe == pstB->usLenBe && pstA->ucMsgType == pstB->ucMsgType;
    if (!bSame)
        return 1;
    // SameContent goes first because it turns away messages shorter than their head before the
    // block number is read. Blocks that are otherwise alike but have different numbers are not the
    // same message.
    if (Is(pstA, CFG_INTF_SMP, CFG_SUBINTF_CFG))
        return !SameContent(pstA, pstB, CFGI_LAYOUT, uiIgnoreSession) ||
               CfgiHead(pstA)->ucBlockSeq != CfgiHead(pstB)->ucBlockSeq;
    if (Is(pstA, CFG_INTF_SMP, CFG_SUBINTF_APPCFG))
        return !SameContent(pstA, pstB, APP_LAYOUT, uiIgnoreSession);
    // Messages of other interfaces count as different even when their bytes are equal, as their
    // layout is not known here.
    return 1;
}

uint32_t CFG_CommMsgSendIdGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    return pstHead ? pstHead->uiSendCid : DMS_MsgSendCidGet(pstMsg);
}

void CFG_CommMsgSendIdSet(DMS_MSG *pstMsg, uint32_t uiCid)
{
    if (CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg))
        pstHead->uiSendCid = uiCid;
    else
        DMS_MsgSendCidSet(pstMsg, uiCid);
}

uint32_t CFG_CommMsgRecvIdGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    return pstHead ? pstHead->uiRecvCid : DMS_MsgRecvCidGet(pstMsg);
}

void CFG_CommMsgRecvIdSet(DMS_MSG *pstMsg, uint32_t uiCid)
{
    if (CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg))
        pstHead->uiRecvCid = uiCid;
    else
        DMS_MsgRecvCidSet(pstMsg, uiCid);
}

uint32_t CFG_CommMsgLenGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    return pstHead ? pstHead->uiLen : DMS_MsgLenGet(pstMsg);
}

void CFG_CommMsgLenSet(DMS_MSG *pstMsg, uint32_t uiLen)
{
    // For a local copy only the header changes; the length field in the body stays as it was.
    if (CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg))
        pstHead->uiLen = uiLen;
    else
        DMS_MsgLenSet(pstMsg, uiLen);
}

uint8_t CFG_CommMsgIntfGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    return pstHead ? pstHead->ucIntf : DMS_QEB_MSG_GET_INTF(pstMsg);
}

void CFG_CommMsgIntfSet(DMS_MSG *pstMsg, uint8_t ucIntf)
{
    if (CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg))
        pstHead->ucIntf = ucIntf;
    else
        DMS_QEB_MSG_SET_INTF(pstMsg, ucIntf);
}

uint8_t CFG_CommMsgSubIntfGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    return pstHead ? pstHead->ucSubIntf : DMS_QEB_MSG_GET_SUB_INTF(pstMsg);
}

void CFG_CommMsgSubIntfSet(DMS_MSG *pstMsg, uint8_t ucSubIntf)
{
    if (CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg))
        pstHead->ucSubIntf = ucSubIntf;
    else
        DMS_QEB_MSG_SET_SUB_INTF(pstMsg, ucSubIntf);
}

uint16_t CFG_CommMsgRecvIIDGet(const DMS_MSG *pstMsg)
{
    const CFG_LOCAL_MSG_HDR *pstHead = Local(pstMsg);
    // Same order as in BeforeSend: interface 1 and sub-interface 6 give 0x0106.
    return pstHead ? pstHead->ucIntf << 8 | pstHead->ucSubIntf : DMS_MsgRecvIidGet(pstMsg);
}

void CFG_CommMsgRecvIIDSet(DMS_MSG *pstMsg, uint8_t ucIntf, uint8_t ucSubIntf)
{
    CFG_CommMsgIntfSet(pstMsg, ucIntf);
    CFG_CommMsgSubIntfSet(pstMsg, ucSubIntf);
}

uint32_t CFG_AllocMsgTransID(CFG_LOCAL_DATA *pstLocal, uint32_t *puiTransNo)
{
    if (!pstLocal || !puiTransNo)
        return Fail(CFG_ERR_PARA_NULLPTR, "AllocMsgTransID");
    const std::atomic_ref uiLast(pstLocal->MsgTrsID); // the task that waits for a translation takes numbers, too
    uint32_t uiOld = uiLast.load();
    // When another task took a number in between, the exchange fails and puts the current value
    // into uiOld, and the next number is worked out anew. So no two tasks get a number from the
    // same predecessor.
    do {
        *puiTransNo = uiOld + 1 == CFG_TRANS_NONE ? 0 : uiOld + 1;
        // After 65534 comes 65536.
        if (*puiTransNo == UINT16_MAX) // a station's operation has none then
            ++*puiTransNo;
    } while (!uiLast.compare_exchange_weak(uiOld, *puiTransNo));
    return CFG_OK;
}

uint32_t CFG_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgSend");
    uint8_t ucIntf = CFG_CommMsgIntfGet(pstMsg), ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    // Stays null when the message needs no connection and also when none is found; both cases take
    // the direct path below.
    CFG_COCKET_NODE *pstNode = nullptr;
    if (CFG_IsNeedCocket(pstMsg)) {
        CFG_COCKET_ADDR stPeer = CocketAddr(ucSubIntf, uiReceiver);
        pstNode = CFG_GetCfgiCocketNode(&stPeer, nullptr, pstLocal);
    }
    // The mask drops the lowest bit, so a type that differs from MID_RSP only there passes as
    // well; MarkResponse tells them apart by the phase. This must happen before either path
    // converts the header.
    if (Is(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_CFG) &&
        (CfgiHead(pstMsg)->usTransType & 0x0E) == CFG_MSGTRANS_TYPE_MID_RSP)
        MarkResponse(pstMsg, pstLocal);
    if (pstNode) {
        // Over a connection this component is the sender, whatever the message said before. The
        // direct path leaves the sender alone.
        CFG_CommMsgSendIdSet(pstMsg, pstLocal->ThisCid);
        return CFG_REL_MsgSend(uiReceiver, pstMsg, pstNode, pstLocal);
    }
    CFG_DEBUG("There is no cocket for intf %u, subintf %u, msgtype %u, recv 0x%x.", ucIntf, ucSubIntf,
              pstMsg->ucMsgType, uiReceiver);
    // CFG_NOR_MsgSend sets the receiver again, but the reliability step before it already gets the
    // message with the right one.
    CFG_CommMsgRecvIdSet(pstMsg, uiReceiver);
    CFG_MsgReliabilityProcTerRsp(pstMsg, pstLocal);
    return CFG_NOR_MsgSend(uiReceiver, pstMsg, pstLocal);
}

uint32_t CFG_REL_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_COCKET_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstNode || !pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "REL_MsgSend");
    BeforeSend(uiReceiver, pstMsg);
    // Messages without a CFGI header have no session and share one queue per receiver. The session
    // is read while the header is still in host order.
    uint16_t usSessionId = Is(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_CFG) ? CfgiHead(pstMsg)->usSessionId : CFG_SESSION_NONE;
    if (pstNode->uiState < CFG_COCKET_CONNECTED) {
        CFG_DEBUG("The COCKET 0x%x is connecting, the CFGI msg send to 0x%x insert into msg queue.", uiReceiver,
                  uiReceiver);
    } else if (!HasWaiting(pstLocal->stMsgPool, uiReceiver, usSessionId)) {
        PerfSpan span(pstLocal, CFG_PERF_SEND);
        // This and the need for conversion are settled before the send, so that the message need
        // not be read for them afterwards.
        uint8_t ucMsgType = pstMsg->ucMsgType;
        bool bOrder = NeedsOrder(pstMsg);
        // Noted before the conversion, while the fields are in host order, and before the send; a
        // send that fails or has to wait takes the note back below.
        OpenRequest *pstOpen = NoteRequest(uiReceiver, pstMsg, pstLocal);
        if (bOrder)
            CMF_CFGI_ConvertMsgHTON(pstMsg);
        // Four outcomes: success ends here; an absent partner counts as success if the request was
        // noted, otherwise as a failure; busy leads to the queue; any other code is reported as a
        // failure.
        uint32_t uiRet = CO_KalvoMsgSend(pstLocal->pvCoInst, pstNode->pvCocket, pstMsg, nullptr);
        // A partner who is away for the moment begins anew, like one that has got the request.
        if (uiRet == CFG_OK || (uiRet == PLT_CO_PEER_DOWN && pstOpen))
            return CFG_OK;
        ForgetRequest(pstOpen, pstLocal);
        if (uiRet != PLT_CO_BUSY)
            return SendFailed(uiRet, ucMsgType, pstLocal);
        // Back to host order, the form in which messages are queued while the connection is being
        // set up. Otherwise the queue would hold both forms.
        if (bOrder)
            CMF_CFGI_ConvertMsgNTOH(pstMsg);
        CFG_DEBUG("The CFGI msg send to 0x%x block,insert into msg queue.", uiReceiver);
    }
    // Reached when the connection is not ready, when older messages wait or when the partner is
    // busy. Receiver and session are the same pair that HasWaiting looks for, so later messages
    // line up behind this one.
    return CFG_MsgPool_PushMsg(&pstLocal->stMsgPool, uiReceiver, usSessionId, pstMsg, pstLocal);
}

uint32_t CFG_NOR_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "NOR_MsgSend");
    BeforeSend(uiReceiver, pstMsg);
    uint8_t ucMsgType = pstMsg->ucMsgType;
    pstMsg->ucFlag |= CFG_MSG_FLAG_HOST_ORDER;
    if (NeedsOrder(pstMsg))
        CMF_CFGI_ConvertMsgHTON(pstMsg);
    PerfSpan span(pstLocal, CFG_PERF_SEND);
    // The receiving interface is read with the platform's own call, not through the accessors, so
    // this path is for platform messages. The length can be read after the conversion because its
    // field is big-endian from creation on.
    uint32_t uiRet = QEB_SEND_MSG(uiReceiver, 0, DMS_MsgRecvIidGet(pstMsg), pstMsg, LengthField(pstMsg));
    // Nothing is queued on this path: a failure, busy included, goes to the caller.
    return uiRet ? SendFailed(uiRet, ucMsgType, pstLocal) : CFG_OK;
}
