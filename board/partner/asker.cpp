#include "board/partner/asker.h"

#include <algorithm>

#include "frame/entry/timer_dispatch.h"
#include "frame/state/local_data.h"

namespace board
{

constexpr uint32_t PATIENCE_MS = 60000;

bool Reply::HasChanges() const
{
    return message &&
           message::View(message.get()).Get<uint16_t>(offsetof(CFG_CFGI_MSG_HDR, usFlag)) & CFG_CFGI_FLAG_HAS_DATA;
}

// Different for each partner, too: sessions that do not exist yet cannot tell their requests apart.
uint32_t Asker::NextTransNo()
{
    return PLT_TypeOf(Id()) << 20 | (Id() & 0xF) << 16 | ++lastTrans;
}

Asker::Question::~Question()
{
    if (timer)
        QEB_ReltmrStop(timer);
    if (transNo) // given up: its answer may still come
        std::ranges::replace(asker.questions[transNo], this, nullptr);
}

bool Asker::Question::await_suspend(std::coroutine_handle<> waiting)
{
    if (!request) {
        reply.result = CFG_ERR_MALLOC_FAILED;
        return false;
    }
    next = waiting;
    transNo = TransNo(*request);
    asker.questions[transNo].push_back(this);
    uint16_t interface = DMS_MsgRecvIidGet(request.get());
    uint32_t length = DMS_MsgLenGet(request.get());
    reply.result = QEB_SEND_MSG(receiver, QEB_MSG_QUE_ID_APP_1ST, interface, request.release(), length);
    if (reply.result == CFG_OK) {
        if (again)
            QEB_ReltmrMsgStart(&timer, asker.Id(), PATIENCE_MS, transNo, 0, nullptr, CFG_TIMER_ONCE);
        return true;
    }
    asker.ForgetLast(asker.questions.find(transNo));
    transNo = 0;
    return false;
}

void Asker::ForgetLast(Questions::iterator number)
{
    number->second.pop_back();
    if (number->second.empty())
        questions.erase(number);
}

bool Asker::EndQuestionsTo(uint32_t receiver)
{
    std::vector<std::pair<uint32_t, Question *>> open;
    for (const auto &[number, asked] : questions)
        for (Question *question : asked)
            if (question && question->receiver == receiver)
                open.emplace_back(number, question);
    for (const auto &[number, question] : open) {
        const auto found = questions.find(number); // what goes on may have given others up
        if (found == questions.end() || !std::erase(found->second, question))
            continue;
        if (found->second.empty())
            questions.erase(found);
        question->transNo = 0;
        question->reply.result = PLT_ERR_NO_RECEIVER;
        question->next.resume();
    }
    return !open.empty();
}

// Behind a switch-over the other board's component has the work, and goes on in its own way.
bool Asker::AskAgain(const DMS_MSG &timer)
{
    const auto found = questions.find(reinterpret_cast<const CFG_TIMER_MSG &>(timer).astRec[0].uiTimerName);
    if (found == questions.end())
        return false;
    for (Question *question : found->second)
        if (question && question->again && g_pstCfgThis && IsActiveBoard(g_pstCfgThis))
            CMF_SndMsg(question->receiver, question->again.release());
    return true;
}

void Asker::Handle(const DMS_MSG &message)
{
    if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_TIMER && AskAgain(message))
        return;
    auto found = questions.find(TransNo(message));
    uint8_t phase = CMF_GetTransType(&message);
    bool isAnswer = DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_SMP && phase >= CFG_MSGTRANS_TYPE_MID_RSP;
    // To a question of the one who had this place before. Answering it would go on for ever.
    if (found == questions.end() && isAnswer && phase <= CFG_MSGTRANS_TYPE_TER_RSP &&
        DMS_QEB_MSG_GET_SUB_INTF(&message) == CFG_SUBINTF_CFG)
        return HandleUnawaited(message);
    if (found == questions.end() || !isAnswer)
        return HandleRequest(message);
    if (!found->second.back()) { // it must not be taken for a request
        if (phase != CFG_MSGTRANS_TYPE_MID_RSP)
            ForgetLast(found);
        return;
    }
    Question &question = *found->second.back();
    bool isPage = question.pages && CMF_GetBlockNum(&message) > 0;
    if (phase == CFG_MSGTRANS_TYPE_MID_RSP && !isPage) {
        if (question.progress)
            question.progress();
        return;
    }
    ForgetLast(found);
    question.transNo = 0;
    bool isApplication = DMS_QEB_MSG_GET_SUB_INTF(&message) == CFG_SUBINTF_APPCFG;
    question.reply.result = isApplication ? CMF_GetMsgResult(&message) : CFG_GetMessageResult(&message);
    question.reply.message = Copy(message);
    question.next.resume(); // the question may be gone afterwards
}

} // namespace board
