#include "board/partner/message.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <string_view>

#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "platform/model/command_block.h"

namespace board
{
namespace
{

constexpr uint16_t CONFIGURATION = CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG;

// The last answers to actions. They outlive the platform that messages belong to.
struct GivenAnswer {
    uint32_t partner, receiver, transNo;
    uint16_t session;
    std::vector<uint8_t> bytes; // none: the request was cancelled before it came
};
std::deque<GivenAnswer> givenAnswers;
constexpr size_t MOST_GIVEN_ANSWERS = 100;

void Remember(GivenAnswer answer)
{
    givenAnswers.push_back(std::move(answer));
    if (givenAnswers.size() > MOST_GIVEN_ANSWERS)
        givenAnswers.pop_front();
}

// What the partner has answered to this request, or to the one that it cancels.
auto GivenTo(const DMS_MSG &request, uint32_t partner)
{
    return std::ranges::find_if(givenAnswers, [&](const GivenAnswer &one) {
        return one.partner == partner && one.receiver == DMS_MsgSendCidGet(&request) &&
               one.transNo == TransNo(request) && one.session == CMF_GetSessionID(&request);
    });
}

Information ItemOf(const CFG_INFOCODE_PARAS &parameters)
{
    Information item(CMF_InfoCodeParas_GetItemLength(&parameters));
    CMF_InfoCodeParas_WriteItem(&parameters, item.data(), static_cast<uint32_t>(item.size()), nullptr);
    return item;
}

} // namespace

Message Copy(const DMS_MSG &message)
{
    return Message(CFG_CopyMsg(&message));
}

Bytes FindBlock(const DMS_MSG &message, uint16_t type)
{
    message::View view(&message);
    for (message::Walk walk(view); walk; ++walk)
        if (walk.Head().type == type)
            return {walk.Value(), walk.Head().length};
    return {};
}

std::string_view TextOf(Bytes value, size_t offset, size_t room)
{
    if (offset >= value.size())
        return {};
    auto *text = reinterpret_cast<const char *>(&value[offset]);
    return {text, strnlen(text, std::min(room, value.size() - offset))};
}

std::string TextField(const void *block, uint16_t fid)
{
    model::CommandField field{};
    auto *value = reinterpret_cast<const char *>(model::FindInCommand(block, fid, field));
    return value ? std::string(value, strnlen(value, field.length)) : "";
}

uint32_t NumberField(const void *block, uint16_t fid)
{
    model::CommandField field{};
    const uint8_t *value = model::FindInCommand(block, fid, field);
    return value ? model::LoadNumber(value, field.length) : 0;
}

Information InformationOf(uint32_t code, const char *text)
{
    CFG_INFOCODE_PARAS parameters{.uiInfoCode = code};
    if (text)
        parameters = {code, 0, 1, {CFG_INFOPARA_TEXT}, {static_cast<uint32_t>(strlen(text) + 1)}, {text}};
    return ItemOf(parameters);
}

Information InformationOf(uint32_t code, std::initializer_list<uint32_t> numbers)
{
    CFG_INFOCODE_PARAS parameters{.uiInfoCode = code};
    for (const uint32_t &number : numbers) {
        const uint32_t at = parameters.uiParaNum++;
        parameters.auiType[at] = CFG_INFOPARA_NUMBER;
        parameters.auiLen[at] = sizeof number;
        parameters.apvValue[at] = &number;
    }
    return ItemOf(parameters);
}

std::vector<Information> InformationIn(const DMS_MSG &answer)
{
    std::vector<Information> items;
    for (uint32_t i = 0; const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(&answer, i); ++i) {
        auto *bytes = reinterpret_cast<const uint8_t *>(item);
        items.emplace_back(bytes, bytes + sizeof *item + item->usParaLen);
    }
    return items;
}

Writer::Writer(uint32_t sender, uint8_t type, uint16_t session, uint32_t transNo)
    : message(CFG_MsgAlloc(&sender, transNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, 0))
{
    if (!message)
        return;
    message->ucMsgType = type;
    CfgiHead(message.get())->usSessionId = session;
    CfgiHead(message.get())->uiSenderId = sender;
}

Writer::Writer(uint32_t sender, const DMS_MSG &request, uint8_t phase)
    : Writer(sender, request.ucMsgType, CMF_GetSessionID(&request), TransNo(request))
{
    message::View from(&request);
    if (!message)
        return;
    CFG_CFGI_MSG_HDR &head = *CfgiHead(message.get());
    head.ucFlag = CFG_MSG_FLAG_RSP;
    head.usTransType = phase | (from.Get<uint8_t>(offsetof(CFG_CFGI_MSG_HDR, usTransType)) & 0xF0);
    head.ucBlockSeq = from.Get<uint8_t>(offsetof(CFG_CFGI_MSG_HDR, ucBlockSeq));
    head.uiFlowId = from.Get<uint32_t>(offsetof(CFG_CFGI_MSG_HDR, uiFlowId));
    head.usCmdFlag = from.Get<uint16_t>(offsetof(CFG_CFGI_MSG_HDR, usCmdFlag));
    DMS_MsgRecvCidSet(message.get(), DMS_MsgSendCidGet(&request));
}

Writer &Writer::Add(uint16_t type, Bytes value)
{
    if (message && CFG_AddBlock(message.get(), type, static_cast<uint16_t>(value.size()), value.data()))
        message.reset(); // half a message is worse than none
    return *this;
}

Writer &Writer::Result(uint32_t code, std::span<const Information> items)
{
    const CFG_CFGI_RESULT head{.uiRetCode = code, .ucInfoCodeNum = static_cast<uint8_t>(items.size())};
    std::vector<uint8_t> value(BytesOf(head).begin(), BytesOf(head).end());
    for (const Information &item : items)
        value.insert(value.end(), item.begin(), item.end());
    return Add(CFG_BLOCK_RESULT, value);
}

Writer &Writer::AddWhole(Bytes blocks, uint16_t count)
{
    if (!message)
        return *this;
    message::Room room = message::Append(message.get(), static_cast<uint32_t>(blocks.size()), count);
    if (room.place)
        memcpy(room.place, blocks.data(), blocks.size());
    else
        message.reset();
    return *this;
}

uint32_t Writer::Send()
{
    if (!message)
        return CFG_ERR_MALLOC_FAILED;
    if (message->ucMsgType == CFG_CFGI_ACTION && CMF_GetTransType(message.get()) == CFG_MSGTRANS_TYPE_TER_RSP) {
        const auto *bytes = reinterpret_cast<const uint8_t *>(message.get());
        Remember({DMS_MsgSendCidGet(message.get()),
                  DMS_MsgRecvCidGet(message.get()),
                  TransNo(*message),
                  CMF_GetSessionID(message.get()),
                  {bytes, bytes + DMS_MsgLenGet(message.get())}});
    }
    return SendTo(DMS_MsgRecvCidGet(message.get()));
}

uint32_t Writer::SendTo(uint32_t receiver)
{
    if (!message)
        return CFG_ERR_MALLOC_FAILED;
    uint32_t length = DMS_MsgLenGet(message.get());
    return QEB_SEND_MSG(receiver, QEB_MSG_QUE_ID_APP_1ST, CONFIGURATION, message.release(), length);
}

bool RepeatAnswer(uint32_t partner, const DMS_MSG &message)
{
    const auto given = GivenTo(message, partner);
    if (given == givenAnswers.end() || given->bytes.empty())
        return false;
    const auto length = static_cast<uint32_t>(given->bytes.size());
    DMS_MSG *again = QEB_MsgAlloc_F(partner, length, __FILE__, __LINE__);
    if (!again)
        return false;
    memcpy(again, given->bytes.data(), length);
    return QEB_SEND_MSG(given->receiver, QEB_MSG_QUE_ID_APP_1ST, CONFIGURATION, again, length) == CFG_OK;
}

void ExpectCancelled(uint32_t partner, const DMS_MSG &cancel)
{
    Remember({partner, DMS_MsgSendCidGet(&cancel), TransNo(cancel), CMF_GetSessionID(&cancel), {}});
}

bool IsCancelled(uint32_t partner, const DMS_MSG &order)
{
    const auto given = GivenTo(order, partner);
    return given != givenAnswers.end() && given->bytes.empty();
}

void ForgetAnswers(uint32_t partner)
{
    std::erase_if(givenAnswers, [&](const GivenAnswer &one) { return !partner || one.partner == partner; });
}

size_t Writer::Room() const
{
    constexpr size_t HEAD = 4;
    size_t used = message ? DMS_MsgLenGet(message.get()) + HEAD : PLT_MSG_MAX;
    return used < PLT_MSG_MAX ? PLT_MSG_MAX - used : 0;
}

} // namespace board
