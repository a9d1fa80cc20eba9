/*
 * Creates application messages and reads and sets single fields in the head of a message. New
 * messages come from NewAppMessage, which makes a bare head; a request then gets its sender, while
 * an answer copies from the request what it has to repeat. The field functions reach the message
 * through a View, by offset. Setters report a null message and a field that does not fit as
 * different errors. No state is kept between calls.
 */
#include "platform/message/head.h"

#include <arpa/inet.h>

#include "platform/message/view.h"
#include "platform/messaging/message_head.h"
#include "platform/result.h"

using namespace message;

namespace
{

// Offsets in an application message. Its head ends at 44, so FirstResult lies four bytes into the
// first block.
enum AppOffset : uint32_t { FlagWord = 20, LogicalSystem = 32, VirtualSystem = 36, Sender = 40, FirstResult = 48 };

template <class T> uint32_t SetField(DMS_MSG *msg, uint32_t offset, T value)
{
    if (!msg)
        return PLT_ERR_NULL;
    return View(msg).Set(offset, value) ? PLT_OK : PLT_ERR_DAMAGED;
}

template <class T> T GetField(const DMS_MSG *msg, uint32_t offset)
{
    return View(msg).Get<T>(offset);
}

// The owner is entered as sender in the messaging head only; the Sender field in the body is left
// to the callers.
DMS_MSG *NewAppMessage(uint8_t type, uint32_t owner)
{
    messaging::MsgHead *head = messaging::NewMsg(App.head);
    if (!head)
        return nullptr;
    head->sender = owner;
    head->intf = messaging::IntfApp;
    DMS_MSG *msg = messaging::BodyOf(head);
    msg->usLenBe = htons(App.head);
    msg->ucMsgType = type;
    return msg;
}

} // namespace

uint32_t CMF_CreateInitMsg(uint8_t ucMsgType, uint32_t uiOwnId, DMS_MSG **ppstMsg)
{
    if (!ppstMsg)
        return PLT_ERR_NULL;
    DMS_MSG *msg = NewAppMessage(ucMsgType, uiOwnId);
    if (!msg)
        return PLT_ERR_MEMORY;
    SetField(msg, Sender, uiOwnId);
    *ppstMsg = msg;
    return PLT_OK;
}

uint32_t CMF_CreateOneMsgEx(const DMS_MSG *pstReq, uint32_t uiOwnId, uint8_t ucTransType, DMS_MSG **ppstRsp)
{
    if (!pstReq || !ppstRsp)
        return PLT_ERR_NULL;
    View request(pstReq);
    DMS_MSG *msg = NewAppMessage(request.Type(), uiOwnId);
    if (!msg)
        return PLT_ERR_MEMORY;
    DMS_MsgRecvCidSet(msg, messaging::RouteOf(pstReq).sender);
    View answer(msg);
    // The second argument serves only to give the type, and with it the number of bytes to copy.
    auto copy = [&]<class T>(uint32_t offset, T) { answer.Set(offset, request.Get<T>(offset)); };
    copy(OffsetTransNo, uint32_t{});
    copy(FlagWord, uint16_t{});
    copy(OffsetSession, uint16_t{});
    copy(App.blockSeq, uint8_t{});
    copy(LogicalSystem, uint32_t{});
    copy(VirtualSystem, uint32_t{});
    // This field keeps the id from the request, also in the answer; who answers stands in the
    // messaging head.
    copy(Sender, uint32_t{});
    answer.Set<uint8_t>(App.phase, ucTransType & 0x0F);
    *ppstRsp = msg;
    return PLT_OK;
}

uint32_t CMF_CreateMsg(const DMS_MSG *pstReq, uint8_t ucTransType, DMS_MSG **ppstRsp)
{
    return pstReq ? CMF_CreateOneMsgEx(pstReq, messaging::RouteOf(pstReq).receiver, ucTransType, ppstRsp)
                  : PLT_ERR_NULL;
}

uint8_t CMF_GetMsgType(const DMS_MSG *pstMsg)
{
    return View(pstMsg).Type();
}

uint16_t CMF_GetSessionID(const DMS_MSG *pstMsg)
{
    View view(pstMsg);
    // The length is tested here because the 0 that a View gives for a field beyond the message
    // would look like session 0.
    return view.Length() >= OffsetSession + sizeof(uint16_t) ? view.Get<uint16_t>(OffsetSession) : UINT16_MAX;
}

uint32_t CMF_SetSessionID(DMS_MSG *pstMsg, uint16_t usSessionId)
{
    return SetField(pstMsg, OffsetSession, usSessionId);
}

uint16_t CMF_GetBlockNum(const DMS_MSG *pstMsg)
{
    return View(pstMsg).BlockNum();
}

uint8_t CMF_GetTransType(const DMS_MSG *pstMsg)
{
    return View(pstMsg).PhaseOf();
}

uint32_t CMF_SetTransType(DMS_MSG *pstMsg, uint8_t ucTransType)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    View view(pstMsg);
    // The phase is the low half of the byte and the flags are the high half: 0xA3 set to phase 6
    // becomes 0xA6.
    uint8_t flags = view.Get<uint8_t>(view.At().phase) & 0xF0;
    return view.Set<uint8_t>(view.At().phase, flags | (ucTransType & 0x0F)) ? PLT_OK : PLT_ERR_DAMAGED;
}

uint32_t CMF_SetInitReq(DMS_MSG *pstMsg)
{
    return CMF_SetTransType(pstMsg, PLT_PHASE_REQUEST);
}

uint32_t CMF_SetMidRsp(DMS_MSG *pstMsg)
{
    return CMF_SetTransType(pstMsg, PLT_PHASE_MID_ANSWER);
}

bool CMF_IsMidRsp(const DMS_MSG *pstMsg)
{
    return CMF_GetTransType(pstMsg) == PLT_PHASE_MID_ANSWER;
}

bool CMF_IsCancelReq(const DMS_MSG *pstMsg)
{
    return CMF_GetTransType(pstMsg) == PLT_PHASE_CANCEL;
}

uint32_t CMF_GetLRID(const DMS_MSG *pstMsg)
{
    return GetField<uint32_t>(pstMsg, LogicalSystem);
}
uint32_t CMF_SetLRID(DMS_MSG *pstMsg, uint32_t uiLsId)
{
    return SetField(pstMsg, LogicalSystem, uiLsId);
}
uint32_t CMF_GetVRID(const DMS_MSG *pstMsg)
{
    return GetField<uint32_t>(pstMsg, VirtualSystem);
}
uint32_t CMF_SetVRID(DMS_MSG *pstMsg, uint32_t uiVsId)
{
    return SetField(pstMsg, VirtualSystem, uiVsId);
}

uint32_t CMF_GetMsgResult(const DMS_MSG *pstMsg)
{
    View view(pstMsg);
    // Other phases carry no result, so their bytes at these offsets must not be taken for one.
    bool answer = view.PhaseOf() == MiddleAnswer || view.PhaseOf() == Answer;
    constexpr uint8_t INNER_REQUEST = 1;
    if (!answer)
        return 0;
    if (view.BlockNum())
        return view.Get<uint32_t>(FirstResult);
    // The answer to an inner request that waited in vain has the bare code, and no block.
    bool bare =
        !view.IsCfgi() && view.Type() == INNER_REQUEST && view.Get<uint16_t>(App.dataLength) == sizeof(uint32_t);
    // The bare code lies where the first block would otherwise begin, directly behind the head.
    return bare ? view.Get<uint32_t>(App.head) : 0;
}

uint32_t CMF_GetRetCode(const DMS_MSG *pstMsg)
{
    return CMF_GetMsgResult(pstMsg);
}
