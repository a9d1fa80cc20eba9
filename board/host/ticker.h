// Time for tasks that wait for something that no message tells them (task.h). Its timer runs only
// while somebody waits; the tasks must not end before the ticker does.
#pragma once
#include <functional>
#include <vector>

#include "board/partner/partner.h"
#include "board/partner/task.h"

namespace board
{

class Ticker : public Partner
{
public:
    Ticker(const Partner &owner, uint32_t ms);
    ~Ticker() override;

    struct Tick {
        Ticker &ticker;
        bool await_ready() const { return false; }
        void await_suspend(std::coroutine_handle<> next);
        void await_resume() {}
    };
    Tick Next() { return {*this}; }
    // 0 as soon as it is so; CFG_ERR_MSG_PROC_TIME_OUT when that time has passed.
    Task<uint32_t> Until(const std::function<bool()> &isSo, uint32_t longestMs);

private:
    void Handle(const DMS_MSG &message) override;

    uint32_t ms;
    uint64_t timer = 0;
    std::vector<std::coroutine_handle<>> waiting;
};

} // namespace board
