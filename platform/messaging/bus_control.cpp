#include "platform/messaging/bus_control.h"

#include <algorithm>
#include <chrono>
#include <optional>

#include "platform/messaging/ha_agent.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
namespace
{

using Clock = std::chrono::steady_clock;

// One question to all processes, and what they have answered so far.
struct {
    uint32_t number = 0, answers = 0;
    bool idle = true;
    uint64_t sent = 0, received = 0, deadline = UINT64_MAX;
} question;

bool IsIdle()
{
    return process.busyWorkers == 0 && NothingWaits();
}

uint64_t TimeToDeadline()
{
    uint64_t now = PLT_NowMs(), next = NextDeadline();
    return next == UINT64_MAX ? next : next - std::min(next, now);
}

void AnswerQuestion(uint32_t node, uint32_t number)
{
    Traffic traffic = TrafficOfBus();
    ControlBody body = NewControl(Control::IdleAnswer);
    body.value = number;
    body.flag = IsIdle();
    body.sent = traffic.sent;
    body.received = traffic.received;
    body.deadline = TimeToDeadline();
    Answer(node, body);
}

// Asks everybody, this process included. False when the time is over before all have answered.
bool AskAll(Clock::time_point end)
{
    Traffic own = TrafficOfBus();
    question = {question.number + 1, 0, IsIdle(), own.sent, own.received, TimeToDeadline()};
    ControlBody body = NewControl(Control::IdleQuery);
    body.value = question.number;
    Tell(body);
    while (question.answers < TrafficOfBus().nodes) {
        if (Clock::now() >= end)
            return false;
        LookAround();
        question.idle = !HandleOne() && question.idle;
        if (NothingWaits())
            Sleep(10);
    }
    return true;
}

} // namespace

void HandleControl(uint32_t node, const ControlBody &body)
{
    switch (static_cast<Control>(body.head.ucMsgType)) {
    case Control::Leaving:
        HasLeft(node, body.id, body.flag != 0);
        break;
    case Control::Taken:
        HasTaken(body.id, body.queue, body.value);
        break;
    case Control::Hold:
        HoldsBack(body.id, body.value, body.flag != 0);
        break;
    case Control::IdleQuery:
        AnswerQuestion(node, body.value);
        break;
    case Control::IdleAnswer:
        if (body.value != question.number)
            break;
        question.answers++;
        question.idle = question.idle && body.flag;
        question.sent += body.sent;
        question.received += body.received;
        question.deadline = std::min(question.deadline, body.deadline);
        break;
    case Control::ClockMove:
        if (process.cfg.bManualClock)
            PLT_ClockMove(body.deadline);
        break;
    default:
        HandleHaControl(body);
        break;
    }
}

void AdvanceAll(uint32_t ms)
{
    constexpr uint32_t patience = 60000;
    for (uint64_t left = ms;;) {
        if (PLT_RunUntilAllIdle(patience) != PLT_OK || left == 0)
            return;
        ControlBody body = NewControl(Control::ClockMove);
        body.deadline = std::clamp<uint64_t>(question.deadline, 1, left);
        Tell(body);
        PLT_ClockMove(body.deadline);
        left -= body.deadline;
    }
}

} // namespace messaging

using namespace messaging;

uint32_t PLT_RunUntilAllIdle(uint32_t uiMaxMs)
{
    auto end = Clock::now() + std::chrono::milliseconds(uiMaxMs);
    auto left = [&] {
        auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        return static_cast<uint32_t>(std::max<int64_t>(ms, 0));
    };
    // Twice the same, with nothing under way: then nobody has anything to do.
    std::optional<uint64_t> before;
    for (;;) {
        if (uint32_t result = PLT_RunUntilIdle(left()))
            return result;
        if (!HasBus() || TrafficOfBus().nodes == 0)
            return PLT_OK;
        if (!AskAll(end))
            return PLT_ERR_TIMEOUT;
        bool quiet = question.idle && question.sent == question.received;
        if (quiet && before == question.sent)
            return PLT_OK;
        before = quiet ? std::optional(question.sent) : std::nullopt;
    }
}
