// One object is edited and committed on a whole board: what that costs must not depend on how
// many objects are configured.
#include <benchmark/benchmark.h>

#include "board/configuration_file.h"
#include "tests/fixture/board.h"

namespace
{

class ConfiguredBoard : public BoardScenario
{
public:
    explicit ConfiguredBoard(int64_t ports)
    {
        SetUp();
        std::string text;
        for (int64_t port = 0; port < ports; ++port)
            text += "port more" + std::to_string(port) + " mtu 1500\n";
        board::TextLoader(board::Running().db).Load(text);
    }
    ~ConfiguredBoard() override { TearDown(); }
    void TestBody() override {}
};

void CommitOneObject(benchmark::State &state)
{
    ConfiguredBoard board(state.range(0));
    User user(board, state.range(1));
    uint32_t result = 0, mtu = 2000;
    for (auto _ : state) {
        result |= user.Edit("port port1 mtu " + std::to_string(mtu++));
        if (!state.range(1))
            result |= user.Commit();
    }
    if (result)
        state.SkipWithError("a commit was refused");
}
BENCHMARK(CommitOneObject)
    ->ArgNames({"ports", "at once"})
    ->ArgsProduct({{0, 1000, 10000, 50000}, {0, 1}})
    ->Iterations(200)
    ->Unit(benchmark::kMicrosecond);

} // namespace
