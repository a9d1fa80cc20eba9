// A request that needs no partner, from the component's entry to the answer in the agent's hands.
#include <benchmark/benchmark.h>

#include <optional>

#include "frame/peer/connection.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

namespace
{

constexpr uint16_t SESSION = 40;

class Entry : public ComponentTest
{
public:
    Entry()
    {
        SetUp();
        CFG_CoInit(PID, CID, pstLocal);
        agent.emplace();
        // A board in use: others have sessions, too.
        for (uint16_t n = 0; n < 32; ++n)
            AddSession(SESSION + n);
    }
    ~Entry() override
    {
        agent.reset();
        CFG_CoUnInit(pstLocal);
        TearDown();
    }
    void TestBody() override {}

    std::optional<TestAgent> agent;
};

void SessionExists(benchmark::State &state)
{
    Entry entry;
    uint64_t ullAnswers = 0;
    for (auto _ : state) {
        // One session, behind the head of the block.
        entry.agent->Send(entry.agent->Make(CFG_CFGI_QUERY_SSN_EXIST, SESSION, 0, {0, 0, 2, 0, SESSION, 0}, 1));
        while (PLT_Step())
            ;
        ullAnswers += entry.agent->answers.size();
        entry.agent->answers.clear();
    }
    if (ullAnswers != static_cast<uint64_t>(state.iterations()))
        state.SkipWithError("an answer is missing");
}
BENCHMARK(SessionExists);

} // namespace
