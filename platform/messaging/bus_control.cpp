#include "platform/messaging/bus_control.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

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
    uint64_t sent = 0, received = 0;
} question;

// How much had been sent when everybody was last found idle.
std::optional<uint64_t> sentAtRest;

// Of a process that another one drives: time that it has still to pass, and who asks meanwhile.
struct {
    uint64_t ms = 0;
    std::optional<std::pair<uint32_t, uint32_t>> question; // node and number
} behind;

uint64_t TimeToDeadline()
{
    uint64_t now = PLT_NowMs(), next = NextDeadline();
    return next == UINT64_MAX ? next : next - std::min(next, now);
}

bool IsIdle()
{
    return process.busyWorkers == 0 && NothingWaits() && TimeToDeadline() > 0;
}

void AnswerQuestion(uint32_t node, uint32_t number)
{
    Traffic traffic = TrafficOfBus();
    ControlBody body = NewControl(Control::IdleAnswer);
    body.value = number;
    body.flag = IsIdle();
    body.sent = traffic.sent;
    body.received = traffic.received;
    Answer(node, body);
}

// Asks everybody, this process included. Who comes meanwhile has to be asked, too: nobody counts as idle then. False
// when the time is over before all have answered.
bool AskAll(Clock::time_point end)
{
    Traffic own = TrafficOfBus();
    question = {question.number + 1, 0, IsIdle(), own.sent, own.received};
    ControlBody body = NewControl(Control::IdleQuery);
    body.value = question.number;
    Tell(body);
    while (question.answers < TrafficOfBus().nodes) {
        if (Clock::now() >= end)
            return false;
        LookAround();
        question.idle = !HandleOne() && question.idle;
        if (TrafficOfBus().newest != own.newest) {
            question.idle = false;
            return true;
        }
        if (question.answers < TrafficOfBus().nodes && NothingWaits())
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
    case Control::Missed:
        IsMissed(node, body.id);
        break;
    case Control::Taken:
        HasTaken(body.id, body.queue, body.value);
        break;
    case Control::Hold:
        HoldsBack(body.id, body.value, body.flag != 0);
        break;
    case Control::IdleQuery:
        if (behind.ms && body.value)
            behind.question = {node, uint32_t{body.value}};
        else
            AnswerQuestion(node, body.value);
        break;
    case Control::IdleAnswer:
        if (!body.value)
            OtherAnswers();
        if (!body.value || body.value != question.number)
            break;
        question.answers++;
        question.idle = question.idle && body.flag;
        question.sent += body.sent;
        question.received += body.received;
        break;
    case Control::ClockMove:
        if (process.cfg.bManualClock && process.running && !body.flag)
            behind.ms += body.deadline;
        else if (process.cfg.bManualClock)
            PLT_ClockMove(body.deadline);
        break;
    default:
        HandleHaControl(body);
        break;
    }
}

bool CatchUp()
{
    if (!behind.ms) {
        if (const auto asked = std::exchange(behind.question, std::nullopt))
            AnswerQuestion(asked->first, asked->second);
        return false;
    }
    if (process.busyWorkers) {
        Sleep(1);
    } else if (NothingWaits()) {
        const uint64_t step = std::min(TimeToDeadline(), behind.ms);
        PLT_ClockMove(step);
        behind.ms -= step;
    }
    return true;
}

// Each process passes a stretch of time by itself, from timer to timer; asking all of them at every
// timer would make a day take minutes. The stretch ends as soon as this process has something to say.
void AdvanceAll(uint32_t ms)
{
    constexpr uint32_t patience = 60000;
    constexpr uint64_t longestStretch = 60000; // shorter than any board waits for the other
    for (uint64_t left = ms; PLT_RunUntilAllIdle(patience) == PLT_OK && left;) {
        const uint64_t sent = TrafficOfBus().sent, most = std::min(left, longestStretch);
        uint64_t stretch = 0;
        while (stretch < most && TrafficOfBus().sent == sent) {
            const uint64_t step = std::clamp<uint64_t>(TimeToDeadline(), 1, most - stretch);
            PLT_ClockMove(step);
            stretch += step;
            PLT_RunUntilIdle(patience);
        }
        ControlBody body = NewControl(Control::ClockMove);
        body.deadline = stretch;
        Tell(body);
        left -= stretch;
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
    // Twice the same, with nothing under way: then nobody has anything to do. The first time may
    // have been in an earlier call: where no message has crossed since, one round is enough.
    for (;;) {
        if (uint32_t result = PLT_RunUntilIdle(left()))
            return result;
        if (!HasBus() || TrafficOfBus().nodes == 0)
            return PLT_OK;
        if (!AskAll(end))
            return PLT_ERR_TIMEOUT;
        bool quiet = question.idle && question.sent == question.received;
        if (quiet && sentAtRest == question.sent)
            return PLT_OK;
        sentAtRest = quiet ? std::optional(question.sent) : std::nullopt;
    }
}
