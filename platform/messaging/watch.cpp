/*
 * Samples the message in hand from a thread of its own and reports one whose handling outlasts its
 * limit. In each round Run compares the counter in underway with the one it saw last: the same odd
 * value means that the same message is still being handled, and one round is added to its time.
 * When that time reaches what LimitOf gives for the kind, a diagnostic is written and
 * PLT_FireDeadloop is called.
 */
#include "platform/messaging/watch.h"

#include "platform/log/log.h"
#include "platform/system/board_service.h"
#include "platform/system/system.h"

namespace messaging
{

Underway underway;

namespace
{

// The component names its slow messages (SSP_DBG_DeadloopCreateFilterMsg).
std::chrono::milliseconds LimitOf(uint32_t kind)
{
    constexpr uint32_t USUAL_MS = 60000;
    // The kind carries three bytes: 0x020501 asks for interface 2, sub-interface 5 and type 1.
    const SSP_DEADLOOP_FILTER *filter = PLT_DeadloopFilter(static_cast<uint8_t>(kind >> 16),
                                                           static_cast<uint8_t>(kind >> 8), static_cast<uint8_t>(kind));
    return std::chrono::milliseconds(filter ? filter->auiLimitMs[0] : USUAL_MS);
}

} // namespace

// The thread is the last member, so the mutex, the condition and the end flag exist before Run
// uses them.
LoopWatch::LoopWatch(std::chrono::milliseconds round) : round(round), thread([this] { Run(); }) {}

LoopWatch::~LoopWatch()
{
    {
        std::lock_guard guard(mutex);
        // Set under the mutex, so that Run cannot miss the change between testing the flag and
        // falling asleep.
        end = true;
    }
    wake.notify_all();
    thread.join();
}

// Rounds are counted, not the time: while the process or the machine is suspended there are none.
void LoopWatch::Run()
{
    uint64_t seen = 0;
    std::chrono::milliseconds passed{0};
    std::unique_lock guard(mutex);
    while (!wake.wait_for(guard, round, [this] { return end; })) {
        const uint64_t count = underway.count;
        const uint32_t kind = underway.kind;
        const auto before = passed;
        passed = count == seen && count % 2 ? passed + round : std::chrono::milliseconds(0);
        seen = count;
        // Reports only in the round that crosses the limit. With 60 s and rounds of 5 s that is
        // when passed goes from 55 to 60; at 65 before is already 60, and the message is not
        // reported again.
        if (const auto limit = LimitOf(kind); passed < limit || before >= limit)
            continue;
        CMF_Diag(0, 0, "a message of kind 0x%06x is being handled for %u seconds", kind,
                 static_cast<uint32_t>(passed / std::chrono::seconds(1)));
        PLT_FireDeadloop();
    }
}

} // namespace messaging
