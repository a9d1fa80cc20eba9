/*
 * Puts its own CFG_MsgSend and QEB_SEND_MSG in front of the real ones, which dlsym finds behind
 * them, so that a test can keep chosen messages and deliver them later or lose them. The objects
 * of a test enter themselves in the file-wide pointers below, and both functions look there before
 * they pass a message on. There is one slot for each kind of object, so one of each can be in
 * effect at a time. A sender whose message is kept is told CFG_OK.
 */
#include "held_back.h"

#include <dlfcn.h>

#include "frame/state/local_data.h"

namespace
{

HeldBack *holder;
HeldAnswer *answerHolder;
std::function<void()> beforeEach;

} // namespace

uint32_t CFG_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    static const auto send = reinterpret_cast<decltype(&CFG_MsgSend)>(dlsym(RTLD_NEXT, "CFG_MsgSend"));
    if (beforeEach)
        beforeEach();
    const bool isRequest = holder && pstMsg && DMS_QEB_MSG_GET_INTF(pstMsg) == CFG_INTF_SMP &&
                           DMS_QEB_MSG_GET_SUB_INTF(pstMsg) == CFG_SUBINTF_CFG &&
                           (CMF_GetTransType(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ ||
                            CMF_GetTransType(pstMsg) == CFG_MSGTRANS_TYPE_MID_REQ);
    // The choice is asked about requests alone, so one that counts its calls counts requests.
    if (!isRequest || !holder->choice(uiReceiver, *pstMsg))
        return send(uiReceiver, pstMsg, pstLocal);
    holder->waiting.emplace_back(uiReceiver, Msg(pstMsg));
    return CFG_OK;
}

HeldBack::HeldBack(std::function<bool(uint32_t receiver, const DMS_MSG &)> choice) : choice(std::move(choice))
{
    holder = this;
}

HeldBack::HeldBack(Choice choice, uint32_t phase)
    : HeldBack([choice = std::move(choice), phase](uint32_t, const DMS_MSG &message) {
          return CMF_GetTransType(&message) == phase && choice(message);
      })
{
}

HeldBack::HeldBack(uint8_t type, uint32_t phase)
    : HeldBack([type](const DMS_MSG &message) { return message.ucMsgType == type; }, phase)
{
}

HeldBack::~HeldBack()
{
    holder = nullptr;
}

void HeldBack::Release()
{
    holder = nullptr;
    // With holder already null, the messages go through the function above to the real one and are
    // not held again.
    for (auto &[receiver, message] : std::exchange(waiting, {}))
        CFG_MsgSend(receiver, message.release(), g_pstCfgThis);
}

// Partners send from the loop's thread, others from their own.
uint32_t QEB_SEND_MSG(uint32_t receiver, uint32_t queue, uint16_t interface, DMS_MSG *message, uint32_t length)
{
    static const auto send = reinterpret_cast<decltype(&QEB_SEND_MSG)>(dlsym(RTLD_NEXT, "QEB_SEND_MSG"));
    if (answerHolder && message && answerHolder->Takes(receiver, queue, interface, *message, length))
        return CFG_OK;
    return send(receiver, queue, interface, message, length);
}

HeldAnswer::HeldAnswer(unsigned number, uint32_t phase) : left(number), phase(phase)
{
    answerHolder = this;
}

HeldAnswer::~HeldAnswer()
{
    answerHolder = nullptr;
}

bool HeldAnswer::Takes(uint32_t receiver, uint32_t queue, uint16_t interface, DMS_MSG &answer, uint32_t length)
{
    const uint32_t sender = PLT_TypeOf(DMS_MsgSendCidGet(&answer));
    const bool isPartners =
        sender == PLT_TYPE_DBMS || sender == PLT_TYPE_ECM || sender == PLT_TYPE_ADM || sender == PLT_TYPE_APPCFG;
    // The countdown comes last, so that just matching answers count. With left at 1, the first
    // match passes and leaves 0, the second is kept. From then on HasCome() stops the test before
    // left is touched again.
    if (HasCome() || !isPartners || CMF_GetTransType(&answer) != phase || left--)
        return false;
    partner = sender;
    name = "answer of " + std::to_string(sender) + " to type " + std::to_string(answer.ucMsgType);
    message.reset(&answer);
    // The message is given up when this is called, not here. It passes through Takes() again,
    // which declines because the name is set.
    send = [=, this] { QEB_SEND_MSG(receiver, queue, interface, message.release(), length); };
    return true;
}

void HeldAnswer::Release()
{
    if (const auto late = std::exchange(send, nullptr))
        late();
}

BeforeEachMessage::BeforeEachMessage(std::function<void()> call)
{
    beforeEach = std::move(call);
}

BeforeEachMessage::~BeforeEachMessage()
{
    beforeEach = nullptr;
}
