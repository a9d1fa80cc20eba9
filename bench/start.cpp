// A start and a save with so many objects: what is read and written again and again shows here first.
#include <benchmark/benchmark.h>

#include "bench/configured_board.h"

namespace
{

class SavedBoard : public ConfiguredBoard
{
public:
    explicit SavedBoard(int64_t ports) : ConfiguredBoard(ports, false)
    {
        User user(*this);
        isSaved =
            !Ask(user.Session().Save("startup.dat")).result && !Ask(user.Session().SetStartup("startup.dat")).result;
        PLT_RunUntilIdle(60000);
    }
    using BoardScenario::Restart;
    bool isSaved;
};

void Start(benchmark::State &state)
{
    SavedBoard board(state.range(0));
    board.Restart(); // the first one logs all ports as new
    sleep(3);        // files that have just been written are read more often
    for (auto _ : state)
        board.Restart();
    if (!board.isSaved)
        state.SkipWithError("refused");
}
BENCHMARK(Start)->Arg(1000)->Arg(100000)->Iterations(3)->Unit(benchmark::kMillisecond);

// It writes the whole configuration as a checkpoint; later ones only what has changed.
void FirstCommit(benchmark::State &state)
{
    SavedBoard board(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        board.Restart();
        User user(board);
        board.isSaved &= !user.Edit("port port1 mtu " + std::to_string(2000 + state.iterations()));
        state.ResumeTiming();
        board.isSaved &= !user.Commit();
    }
    if (!board.isSaved)
        state.SkipWithError("refused");
}
BENCHMARK(FirstCommit)->Arg(1000)->Arg(100000)->Iterations(3)->Unit(benchmark::kMillisecond);

void Save(benchmark::State &state)
{
    SavedBoard board(state.range(0));
    User user(board);
    for (auto _ : state)
        board.isSaved &= !board.Ask(user.Session().Save("startup.dat")).result;
    if (!board.isSaved)
        state.SkipWithError("refused");
}
BENCHMARK(Save)->Arg(1000)->Arg(100000)->Iterations(3)->Unit(benchmark::kMillisecond);

} // namespace
