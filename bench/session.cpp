// An agent opens a session, begins and ends a transaction and closes the session, all by message,
// while others have theirs: what one costs must not depend on their number.
#include <benchmark/benchmark.h>

#include "tests/fixture/agents.h"

namespace
{

class Sessions1000 : public SessionTest
{
public:
    Sessions1000()
    {
        SetUp();
        pstLocal->MaxUserSsnNum = 60000;
        agent.emplace(202);
    }
    ~Sessions1000() override
    {
        agent.reset();
        TearDown();
    }
    void TestBody() override {}

    bool OpenOthers(int64_t num)
    {
        for (int64_t n = 0; n < num; ++n)
            if (board::Session session(*agent); Open(session) != CFG_OK)
                return false;
        return true;
    }
    bool OpenAndClose()
    {
        board::Session session(*agent);
        return Open(session) == CFG_OK && Wait(ResultOf([&] { return session.Begin(); })) == CFG_OK &&
               Wait(ResultOf([&] { return session.EndTransaction(); })) == CFG_OK && Wait(session.End()) == CFG_OK;
    }

private:
    std::optional<board::Agent> agent;
};

void OpenAndClose(benchmark::State &state)
{
    Sessions1000 board;
    bool done = board.OpenOthers(state.range(0));
    for (auto _ : state)
        done = done && board.OpenAndClose();
    if (!done)
        state.SkipWithError("an answer is missing");
}
BENCHMARK(OpenAndClose)->Arg(0)->Arg(100)->Arg(1000)->Iterations(1000)->Unit(benchmark::kMicrosecond);

} // namespace
