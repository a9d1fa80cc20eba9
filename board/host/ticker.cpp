/*
 * Lets tasks sleep until a one-shot timer's message arrives: the first to wait starts the timer,
 * and Handle resumes all that wait.
 */
#include "board/host/ticker.h"

#include "frame/time/timer.h"

namespace board
{
namespace
{

constexpr uint32_t OF_A_TICKER = 0x800; // beside the owner's type

} // namespace

Ticker::Ticker(const Partner &owner, uint32_t ms)
    : Partner(OF_A_TICKER | PLT_TypeOf(owner.Id()), owner.Id() & 0xFFFF), ms(ms)
{
}

Ticker::~Ticker()
{
    QEB_ReltmrStop(timer);
}

void Ticker::Tick::await_suspend(std::coroutine_handle<> next)
{
    if (ticker.waiting.empty())
        QEB_ReltmrMsgStart(&ticker.timer, ticker.Id(), ticker.ms, 0, 0, nullptr, CFG_TIMER_ONCE);
    ticker.waiting.push_back(next);
}

Task<uint32_t> Ticker::Until(const std::function<bool()> &isSo, uint32_t longestMs)
{
    for (uint32_t passed = 0; !isSo(); passed += ms) {
        if (passed >= longestMs)
            co_return CFG_ERR_MSG_PROC_TIME_OUT;
        co_await Next();
    }
    co_return CFG_OK;
}

void Ticker::Handle(const DMS_MSG &)
{
    // The list is emptied before anybody is resumed: a task that waits again gets into a new list
    // and starts the timer anew.
    for (std::coroutine_handle<> task : std::exchange(waiting, {}))
        task.resume();
}

} // namespace board
