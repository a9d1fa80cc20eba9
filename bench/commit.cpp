// One object is edited and committed on a whole board: what that costs must not depend on how
// many objects are configured.
#include <benchmark/benchmark.h>

#include "bench/configured_board.h"

namespace
{

enum Way { TWO_STAGES, AT_ONCE, WITH_CHECKPOINT };

// The board lies in memory: this is the work of the processor. durable_commit.cpp has the disk's.
void CommitOneObject(benchmark::State &state)
{
    const auto way = static_cast<Way>(state.range(1));
    ConfiguredBoard board(state.range(0), way == WITH_CHECKPOINT);
    User user(board, way == AT_ONCE);
    uint32_t result = 0, mtu = 2000;
    auto commit = [&] {
        result |= user.Edit("port port1 mtu " + std::to_string(mtu++));
        if (way != AT_ONCE)
            result |= user.Commit();
    };
    commit(); // the first one sets off a whole save
    for (auto _ : state)
        commit();
    if (result)
        state.SkipWithError("a commit was refused");
}
BENCHMARK(CommitOneObject)
    ->ArgNames({"ports", "way"})
    ->ArgsProduct({{0, 1000, 10000, 50000}, {TWO_STAGES, AT_ONCE, WITH_CHECKPOINT}})
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);

} // namespace
