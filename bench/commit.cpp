// One object is edited and committed on a whole board: what that costs must not depend on how
// many objects are configured.
#include <benchmark/benchmark.h>

#include "board/configuration_file.h"
#include "frame/vs_handle.h"
#include "tests/fixture/board.h"

namespace
{

class ConfiguredBoard : public BoardScenario
{
public:
    ConfiguredBoard(int64_t ports, bool keepsCheckpoints)
    {
        SetUp();
        CFG_SetVsSaveCkpSw(0, keepsCheckpoints, Local());
        std::string text;
        for (int64_t port = 0; port < ports; ++port)
            text += "port more" + std::to_string(port) + " mtu 1500\n";
        board::TextLoader(board::Running().db).Load(text);
    }
    ~ConfiguredBoard() override { TearDown(); }
    void TestBody() override {}
};

enum Way { TWO_STAGES, AT_ONCE, WITH_CHECKPOINT };

// With checkpoints the database component writes the whole configuration to a file each time:
// only that way gets dearer with the configuration.
void CommitOneObject(benchmark::State &state)
{
    const auto way = static_cast<Way>(state.range(1));
    ConfiguredBoard board(state.range(0), way == WITH_CHECKPOINT);
    User user(board, way == AT_ONCE);
    uint32_t result = 0, mtu = 2000;
    for (auto _ : state) {
        result |= user.Edit("port port1 mtu " + std::to_string(mtu++));
        if (way != AT_ONCE)
            result |= user.Commit();
    }
    if (result)
        state.SkipWithError("a commit was refused");
}
BENCHMARK(CommitOneObject)
    ->ArgNames({"ports", "way"})
    ->ArgsProduct({{0, 1000, 10000, 50000}, {TWO_STAGES, AT_ONCE, WITH_CHECKPOINT}})
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);

} // namespace
