// What a commit of one object costs on a real disk, with its checkpoint and everything flushed, beside
// the least that a durable change can cost: one small file written, flushed, renamed, its folder flushed.
//
// The time is the median round's, since others use the disk too. BOARD_PLACE names a folder on the
// disk to be measured; the default is /var/tmp.
#include <benchmark/benchmark.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>

#include "bench/configured_board.h"
#include "checkpoint/commit_checkpoint.h"

namespace
{

constexpr int ROUNDS = 60; // so that a list which is not full stays so
std::atomic<uint32_t> g_flushes;

template <class Round> void Measure(benchmark::State &state, Round &&round)
{
    std::vector<double> seconds;
    const uint32_t flushes = g_flushes;
    const std::clock_t processor = std::clock();
    for (auto _ : state) {
        for (int i = 0; i < ROUNDS; ++i) {
            const auto begin = std::chrono::steady_clock::now();
            if (round())
                return state.SkipWithError("refused");
            seconds.push_back(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
        }
        std::ranges::sort(seconds);
        state.SetIterationTime(seconds[ROUNDS / 2]);
    }
    state.counters["flushes"] = static_cast<double>(g_flushes - flushes) / ROUNDS;
    state.counters["cpu_us"] = 1e6 * static_cast<double>(std::clock() - processor) / CLOCKS_PER_SEC / ROUNDS;
    state.counters["best_us"] = 1e6 * seconds.front();
}

void WriteSmallFile(benchmark::State &state)
{
    setenv("BOARD_PLACE", "/var/tmp", 0);
    ConfiguredBoard board(0, false);
    const std::string content(100, 'x');
    Measure(state, [&] { return PLT_ReplaceFile("data/small", content.data(), 100); });
}
BENCHMARK(WriteSmallFile)->Iterations(1)->UseManualTime()->Unit(benchmark::kMicrosecond);

// With a full list each commit also makes the oldest checkpoint the base.
void CommitWithCheckpoint(benchmark::State &state)
{
    setenv("BOARD_PLACE", "/var/tmp", 0);
    ConfiguredBoard board(state.range(0), true);
    User user(board);
    uint32_t mtu = 2000;
    auto commit = [&] { return user.Edit("port port1 mtu " + std::to_string(mtu++)) | user.Commit(); };
    for (uint32_t i = state.range(1) ? CFG_CKP_MAX_NUM + 2 : 2; i > 0; --i)
        commit();
    Measure(state, commit);
}
BENCHMARK(CommitWithCheckpoint)
    ->ArgNames({"ports", "full"})
    ->ArgsProduct({{1000, 100000}, {0, 1}})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

} // namespace

// Counted on their way to the kernel. The log of the points is written synchronously besides.
extern "C" int fsync(int file)
{
    ++g_flushes;
    return static_cast<int>(syscall(SYS_fsync, file));
}

extern "C" int fdatasync(int file)
{
    ++g_flushes;
    return static_cast<int>(syscall(SYS_fdatasync, file));
}
