// Sending, and flow control: who is refused a message, and who hears when he may go on.
#include "platform/messaging/send.h"

#include <algorithm>

#include "platform/messaging/bus.h"
#include "platform/messaging/connection_frame.h"
#include "platform/messaging/loop.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
namespace
{

// Null when the receiver is not known here.
Backlog *BacklogOf(uint32_t receiver)
{
    // The pointer leads into the endpoint or remote itself, so callers take the process lock first
    // and use it only while they hold it. An endpoint in this process wins over a remote entry.
    if (Endpoint *endpoint = FindEndpoint(receiver))
        return &endpoint->backlog;
    Remote *remote = FindRemote(receiver);
    return remote ? &BacklogOf(*remote) : nullptr;
}

// Total equal to the limit already refuses: with a limit of 200 and 200 waiting, the next request
// is turned down. A limit of 0 refuses everybody.
bool IsRefused(const Backlog &backlog, uint32_t sender)
{
    return backlog.total >= backlog.limit ||
           std::find(backlog.heldBack.begin(), backlog.heldBack.end(), sender) != backlog.heldBack.end();
}

// Remembers once that this sender waits.
void Remember(Backlog &backlog, uint32_t sender, uint32_t receiver)
{
    // Sender and receiver are compared together. A sender that asks ten times for the same
    // receiver leaves one entry, and so is not listed twice for release.
    auto same = [&](const Backlog::Refused &refused) {
        return refused.sender == sender && refused.receiver == receiver;
    };
    if (std::none_of(backlog.refused.begin(), backlog.refused.end(), same))
        backlog.refused.push_back({sender, receiver});
}

} // namespace

// Takes over the message whatever happens: it ends in one of the two lists or is freed here.
// Callers must not touch head afterwards.
uint32_t Deliver(uint32_t receiver, MsgHead *head)
{
    {
        std::lock_guard guard(lock);
        if (Endpoint *to = FindEndpoint(receiver)) {
            // The receiver may have been found by another identifier than its component's, such as
            // the process's, so the component's own is written before the message is queued.
            head->receiver = to->cid;
            Append(*to, head);
            return PLT_OK;
        }
        if (Remote *to = FindRemote(receiver)) {
            Append(*to, head);
            return PLT_OK;
        }
    }
    // Only an unknown receiver leads here, after the inner block has given the lock back. The
    // sender no longer owns the message, so it is freed although an error is returned.
    DMS_MsgFree(BodyOf(head));
    return PLT_ERR_NO_RECEIVER;
}

} // namespace messaging

using namespace messaging;

uint32_t QEB_SEND_MSG(uint32_t uiReceiver, uint32_t uiQueue, uint16_t usRecvIid, DMS_MSG *pstMsg, uint32_t uiLen)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    // From here on each failure frees the message. A length of exactly PLT_MSG_MAX is still
    // accepted.
    if (uiLen == 0 || uiLen > PLT_MSG_MAX) {
        DMS_MsgFree(pstMsg);
        return PLT_ERR_ARGUMENT;
    }
    if (PLT_MustFail(PLT_FAIL_SEND)) {
        DMS_MsgFree(pstMsg);
        return PLT_ERR_NO_RECEIVER;
    }
    MsgHead *head = HeadOf(pstMsg);
    SetLength(head, uiLen);
    head->queue = uiQueue;
    // A timer message names its interface in the lower half (DMS_MsgRecvIidGet).
    head->intf = usRecvIid == IntfTimer ? IntfTimer : usRecvIid >> 8;
    // 0x0205 is split into interface 2 and sub-interface 5. The timer's identifier has its number
    // in the low byte, so the same split would give interface 0 and the timer's number as
    // sub-interface.
    head->subIntf = usRecvIid == IntfTimer ? 0 : usRecvIid & 0xFF;
    head->mark = MarkPlain;
    // Timer handles start at 1, so 0 marks a message that no timer has sent.
    head->timer = 0;
    TakeConnection(uiReceiver, *head);
    return Deliver(uiReceiver, head);
}

uint32_t CMF_SndMsg(uint32_t uiReceiver, DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    pstMsg->ucFlag |= 0x04; // in the receiver's byte order already
    // The length comes from the message itself and is checked by QEB_SEND_MSG, which also frees
    // the message if it is 0 or too large.
    return QEB_SEND_MSG(uiReceiver, 0, DMS_MsgRecvIidGet(pstMsg), pstMsg, DMS_MsgLenGet(pstMsg));
}

uint32_t QEB_GetCompQueMsgNum(uint32_t uiCid, uint32_t uiQueue, uint32_t *puiNum)
{
    if (!puiNum)
        return PLT_ERR_NULL;
    std::lock_guard guard(lock);
    // An unknown component yields the error and a count of 0, so the caller's variable is set in
    // both cases.
    const Backlog *backlog = BacklogOf(uiCid);
    *puiNum = backlog ? backlog->waiting[Backlog::Slot(uiQueue)] : 0;
    return backlog ? PLT_OK : PLT_ERR_NO_RECEIVER;
}

DMS_MSG *QEB_MsgFlowCtrlAlloc_F(uint32_t uiSender, uint32_t uiReceiver, uint32_t uiLen, const char *pszFile,
                                uint32_t uiLine)
{
    {
        // The lock covers the check alone and is free again during the allocation. Passing the
        // check reserves no place in the backlog, and Deliver does not look at the limit.
        std::lock_guard guard(lock);
        Backlog *backlog = BacklogOf(uiReceiver);
        if (backlog && IsRefused(*backlog, uiSender)) {
            Remember(*backlog, uiSender, uiReceiver);
            return nullptr;
        }
    }
    DMS_MSG *msg = QEB_MsgAlloc_F(uiSender, uiLen, pszFile, uiLine);
    // A message longer than PLT_MSG_MAX could not be had later either, so no release is promised
    // for it.
    if (!msg && uiLen <= PLT_MSG_MAX) {
        // Nobody's backlog will shrink because of this refusal: let the sender try again soon.
        std::lock_guard guard(lock);
        PromiseRelease({uiSender, uiReceiver});
    }
    return msg;
}

uint32_t DMS_MsgFlowCtrlAdjust(uint32_t uiSenderCid, uint32_t uiOwnPid, uint32_t uiType)
{
    if (uiType != 1 && uiType != 3)
        return PLT_ERR_ARGUMENT;
    // Who sends from another process is held back there.
    ControlBody body = NewControl(Control::Hold);
    body.id = uiOwnPid;
    body.value = uiSenderCid;
    body.flag = uiType == 1;
    Tell(body);
    std::lock_guard guard(lock);
    Endpoint *own = FindEndpoint(uiOwnPid);
    if (!own)
        return PLT_ERR_NO_RECEIVER;
    auto &held = own->backlog.heldBack;
    // Removing first keeps a sender in the list at most once, however often it is held back, and
    // makes letting go of one that was not held harmless.
    std::erase(held, uiSenderCid);
    if (uiType == 1)
        held.push_back(uiSenderCid);
    else if (own->backlog.total <= own->backlog.limit / 2)
        ReleaseRefused(own->backlog);
    return PLT_OK;
}

void PLT_FlowLimit(uint32_t uiCid, uint32_t uiNum)
{
    std::lock_guard guard(lock);
    // The new limit counts from the next check on. Set below the present total, it refuses new
    // requests at once but drops nothing that waits. An unknown identifier is ignored.
    if (Backlog *backlog = BacklogOf(uiCid))
        backlog->limit = uiNum;
}
