// Edits by message: what one costs must not depend on how much is configured or still uncommitted,
// and a command must cost the same in a short request and in a long one.
#include <benchmark/benchmark.h>

#include "tests/commit/edit_fixture.h"

namespace
{

class Editor : public EditTest
{
public:
    Editor() { SetUp(); }
    ~Editor() override { TearDown(); }
    void TestBody() override {}

    // Loads the ports as one text straight into the candidate's database, whereas EditMuch brings
    // them in as edits.
    void Configure(int64_t num)
    {
        board::TextLoader loader(Candidate().db);
        std::string text;
        for (int64_t n = 0; n < num; ++n)
            text += "port q" + std::to_string(n) + "\n";
        loader.Load(text);
    }
    void EditMuch(int64_t num)
    {
        // No request carries more than 1000 commands: 2500 ports become requests of 1000, 1000 and
        // 500. Each has the number of ports done so far in its names, u0-, u1000- and u2000-, so
        // no port comes twice.
        constexpr int64_t MOST = 1000;
        for (int64_t done = 0; done < num; done += MOST)
            Edit(Ports("u" + std::to_string(done), std::min(MOST, num - done)));
    }
    static std::vector<Line> Ports(const std::string &name, int64_t num)
    {
        std::vector<Line> lines;
        for (int64_t n = 0; n < num; ++n)
            lines.emplace_back("port " + name + "-" + std::to_string(n));
        return lines;
    }
    // Sends the request and lets the board work until it is idle. Without an answer by then a
    // measured time would mean nothing, so the program ends.
    void Run(board::Message request)
    {
        board::Task<board::Reply> task = Send(std::move(request));
        PLT_RunUntilIdle(60000);
        if (!task.Done())
            abort();
    }
    void Discard()
    {
        Wait(ResultOf([this] { return session->Discard(); }));
    }
    using EditTest::Request;
};

// Prepares the board once and then times one command per round. With `fails` each request names
// port e0 again, otherwise e0, e1, e2 and so on. The number of rounds is fixed where the
// benchmarks are registered, so the measuring itself adds at most 1000 ports.
template <class Prepare> void OneEdit(benchmark::State &state, Prepare prepare, bool fails)
{
    Editor editor;
    prepare(editor, state.range(0));
    int n = 0;
    for (auto _ : state) {
        state.PauseTiming();
        // Built while the clock stands still: only sending and handling count.
        board::Message request = editor.Request({Line("port e" + std::to_string(fails ? 0 : n++)).Operation(0)});
        state.ResumeTiming();
        editor.Run(std::move(request));
    }
}
void AmongConfigured(benchmark::State &state)
{
    OneEdit(
        state, [](Editor &editor, int64_t num) { editor.Configure(num); }, false);
}
void AmongUncommitted(benchmark::State &state)
{
    OneEdit(
        state, [](Editor &editor, int64_t num) { editor.EditMuch(num); }, false);
}
void FailedAmongUncommitted(benchmark::State &state)
{
    OneEdit(
        state, [](Editor &editor, int64_t num) { editor.EditMuch(num); }, true);
}
BENCHMARK(AmongConfigured)->Arg(0)->Arg(1000)->Arg(100000)->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(AmongUncommitted)->Arg(0)->Arg(1000)->Arg(40000)->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(FailedAmongUncommitted)->Arg(0)->Arg(1000)->Arg(40000)->Iterations(1000)->Unit(benchmark::kMicrosecond);

// The time is that of one command. Every uiFail-th command fails; the others name it as father.
void LongRequest(benchmark::State &state)
{
    Editor editor;
    std::vector<Line> lines = Editor::Ports("r", state.range(0));
    for (size_t n = 0; state.range(1) && n + 1 < lines.size(); n += state.range(1)) {
        lines[n] = Line("port port0").Operation(0);
        lines[n + 1].Father(static_cast<uint16_t>(n + 1));
    }
    for (auto _ : state) {
        state.PauseTiming();
        board::Message request = editor.Request(lines);
        state.ResumeTiming();
        editor.Run(std::move(request));
        state.PauseTiming();
        // Takes the edits back, so that the next round sends the same lines to the same state.
        editor.Discard();
        state.ResumeTiming();
    }
    // Rate and inversion together give seconds per command: 20 rounds of 200 commands are 4000,
    // and 0.4 s for them would show as 100 microseconds.
    state.counters["command"] = benchmark::Counter(static_cast<double>(state.range(0) * state.iterations()),
                                                   benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(LongRequest)->Args({20, 0})->Args({200, 0})->Args({1700, 0})->Args({200, 4})->Args({1700, 4})->Iterations(20);

} // namespace
