// What takes something back costs what it changes, however much is configured: a rollback of one object,
// and deletions beside the edits that made the objects.
#include <benchmark/benchmark.h>

#include "bench/configured_board.h"

namespace
{

void RollbackOfOneObject(benchmark::State &state)
{
    ConfiguredBoard board(state.range(0), true);
    User user(board);
    uint32_t mtu = 2000, result = 0;
    auto commit = [&] { return user.Edit("port port1 mtu " + std::to_string(mtu++)) | user.Commit(); };
    result |= commit(); // the first one saves the state before it
    for (auto _ : state) {
        state.PauseTiming();
        result |= commit();
        state.ResumeTiming();
        result |= board.Ask(user.Session().Rollback({.commits = 1})).result;
    }
    if (result)
        state.SkipWithError("refused");
}
BENCHMARK(RollbackOfOneObject)->Arg(1000)->Arg(100000)->Iterations(10)->Unit(benchmark::kMillisecond);

void EditMany(benchmark::State &state)
{
    const std::string command = state.range(1) ? "undo port many" : "port many";
    for (auto _ : state) {
        state.PauseTiming();
        ConfiguredBoard board(0, false);
        User user(board);
        uint32_t result = 0;
        auto edit = [&](const std::string &what) {
            for (int64_t n = 0; n < state.range(0); ++n)
                result |= user.Edit(what + std::to_string(n));
        };
        if (state.range(1)) {
            edit("port many");
            result |= user.Commit();
        }
        state.ResumeTiming();
        edit(command);
        result |= user.Commit();
        if (result)
            state.SkipWithError("refused");
    }
}
BENCHMARK(EditMany)
    ->ArgNames({"objects", "undo"})
    ->ArgsProduct({{1000, 10000}, {0, 1}})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

} // namespace
