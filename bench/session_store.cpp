// One session more: created, found by identifier and by channel, deleted. It must cost the same
// with a thousand others as with one.
#include <benchmark/benchmark.h>

#include "platform/depository/depository.h"

static void OneSessionMore(benchmark::State &state)
{
    DEP_Init(nullptr);
    CFG_SESSION_CB block{};
    for (int64_t id = 0; id < state.range(0); ++id) {
        block.usSsnId = static_cast<uint16_t>(id);
        block.uiChannelID = static_cast<uint32_t>(id) << 5;
        DEP_InsertSession(&block);
    }
    block.usSsnId = 40000;
    block.uiChannelID = 0xFFFF00;
    for (auto _ : state) {
        CFG_SESSION_CB *found;
        DEP_InsertSession(&block);
        benchmark::DoNotOptimize(DEP_GetSession(block.usSsnId, &found));
        benchmark::DoNotOptimize(DEP_GetSessionByLrVrChannelID(0, 0, block.uiChannelID, &found));
        benchmark::DoNotOptimize(DEP_GetMinSessionByCond(39000));
        DEP_DeleteSession(block.usSsnId);
    }
    DEP_Destroy();
}
BENCHMARK(OneSessionMore)->Arg(1)->Arg(1000)->Arg(30000);
