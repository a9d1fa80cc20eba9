// An operator works at random on two boards, which change places, die and start alone; a plain map says
// what the active one must run. PAIR_STEPS sets the length of the run, PAIR_SEED its course.
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <utility>

#include "board/console/start.h"
#include "ports.h"
#include "tests/fixture/pair.h"

namespace
{

constexpr uint32_t ENOUGH_MS = 60000, TRIAL_SECONDS = 3600, SETTLE_MS = 2000;
constexpr uint8_t ABORT = 2, TRIAL = 3;
constexpr size_t MOST_LABELS = 15;
const std::string FILES[] = {board::USUAL_STARTUP_FILE, "other.dat", "text.cfg", "packed.zip"};

class Pair : public BoardPair
{
protected:
    void SetUp() override
    {
        BoardPair::SetUp();
        LogIn();
    }
    void LogIn()
    {
        user = std::make_unique<User>(*this);
        if (board::LacksStartupDatabase()) {
            EXPECT_EQ(Wait(board::MakeStartupDatabase(Session()), ENOUGH_MS), 0u);
        }
    }
    board::Session &Session() { return user->Session(); }
    void Do(board::Asker::Question &&question) { EXPECT_EQ(Ask(std::move(question), ENOUGH_MS).result, 0u); }
    static Ports RunningPorts() { return PortsOf(Running()); }

    std::unique_ptr<User> user;
};

// ---- A trial at a power cut

struct Trial {
    const char *name;
    bool standbyComesLate, isSaved, isConfirmed;
};
class TrialOnPair : public Pair, public testing::WithParamInterface<Trial>
{
};

TEST_P(TrialOnPair, StaysOnEitherBoardOnlyIfItWasConfirmed)
{
    if (!GetParam().standbyComesLate)
        Fill();
    EXPECT_EQ(user->Edit("port x1 mtu 2001") | user->Commit(), 0u);
    for (const char *line : {"port x1 mtu 2002", "port x2 mtu 2003"})
        EXPECT_EQ(user->Edit(line) | user->Commit({.kind = TRIAL, .trialSeconds = TRIAL_SECONDS}), 0u);
    if (GetParam().standbyComesLate)
        Fill();
    if (GetParam().isSaved)
        Do(Session().Save(board::USUAL_STARTUP_FILE));
    if (GetParam().isConfirmed)
        Do(Session().Commit());
    const Ports expected = GetParam().isConfirmed ? RunningPorts() : Ports{{"x1", 2001}};
    for (const char *board : {"the standby", "the active one"}) {
        StartOtherAlone();
        EXPECT_EQ(RunningPorts(), expected) << board;
    }
}

INSTANTIATE_TEST_SUITE_P(PowerCut, TrialOnPair,
                         testing::Values(Trial{"Open", false, false, false}, Trial{"Saved", false, true, false},
                                         Trial{"Confirmed", false, false, true}, Trial{"Late", true, false, false},
                                         Trial{"LateAndConfirmed", true, false, true}),
                         [](const auto &test) { return test.param.name; });

// ---- The random run

class RandomPair : public Pair
{
protected:
    unsigned Below(size_t limit) { return static_cast<unsigned>(random() % limit); }
    auto OneOf(const std::map<std::string, Ports> &known) { return *std::next(known.begin(), Below(known.size())); }
    void Tell(const std::string &step) { story += " " + step; }

    // A line that changes what runs; the model has it at once.
    std::string Change()
    {
        const std::string name = "x" + std::to_string(Below(6));
        if (running.contains(name) && Below(3) == 0) {
            running.erase(name);
            return "undo port " + name;
        }
        return "port " + name + " mtu " + std::to_string(running[name] = 2000 + ++serial % 10000);
    }

    // A change that counts may set off an automatic save, though not into a text.
    void Changed()
    {
        beforeTrial.reset();
        if (const std::string next = board::NextStartupFile(); !IsText(next)) {
            files.erase(next);
            chosen.reset();
        }
    }

    void Commit(const std::string &label = "")
    {
        Tell("commit:" + label);
        if (!beforeTrial)
            beforeCommit = running;
        EXPECT_EQ(user->Edit(Change()), 0u);
        Do(Session().Commit({.label = label}));
        if (!label.empty())
            labels[label] = running;
        Changed();
    }

    void Try()
    {
        Tell("trial");
        beforeTrial = beforeTrial.value_or(running);
        EXPECT_EQ(user->Edit(Change()), 0u);
        Do(Session().Commit({.kind = TRIAL, .trialSeconds = TRIAL_SECONDS}));
    }

    void EndTrial(bool confirms)
    {
        Tell(confirms ? "confirm" : "abort");
        Do(confirms ? Session().Commit() : Session().Commit({.kind = ABORT}));
        if (!confirms)
            running = *beforeTrial;
        Changed();
    }

    void Rollback(const board::Session::Earlier &earlier, const Ports &there)
    {
        if (there == running)
            return;
        Tell("rollback:" + earlier.label + earlier.file);
        Do(Session().Rollback(earlier));
        running = there;
        Changed();
    }

    void Save(const std::string &file)
    {
        Tell("save:" + file);
        Do(Session().Save(file));
        files[file] = running;
        if (file == board::NextStartupFile())
            chosen.reset();
    }

    void Choose(const std::string &file, bool wasJustSaved)
    {
        Tell("choose:" + file);
        Do(Session().SetStartup(file));
        chosen = wasJustSaved ? std::nullopt : std::optional(files[file]);
    }

    // The other board works for a while; then it dies, or hands back.
    void ChangePlaces()
    {
        Tell("switch-over");
        user.reset();
        SwitchOver();
        if (beforeTrial) // a take-over completes it
            Changed();
        for (unsigned steps = Below(3); steps > 0; --steps) {
            Tell("other:commit");
            story += AskOther(Change() + "\ncommit").find("rror") == std::string::npos ? "" : "(refused)";
            Pass(SETTLE_MS);
            Changed();
        }
        if (Below(3) == 0) {
            Tell("other:trial");
            AskOther(Change() + "\ncommit trial " + std::to_string(TRIAL_SECONDS));
            Changed();
        }
        Tell("take-over");
        TakeOver();
        LogIn();
    }

    void PowerCut(bool otherStarts)
    {
        Tell(otherStarts ? "other-starts" : "this-starts");
        user.reset();
        otherStarts ? StartOtherAlone() : StartThisAlone();
        const Ports committed = std::exchange(beforeTrial, std::nullopt).value_or(running);
        running = std::exchange(chosen, std::nullopt).value_or(committed);
        EXPECT_TRUE(board::ReportOfStart().isClean) << board::ReportOfStart().text;
        LogIn();
    }

    void Act()
    {
        const unsigned what = Below(24);
        const std::optional<Ports> beforeLast = std::exchange(beforeCommit, std::nullopt);
        if (!HasStandby() && Below(3) != 0) {
            Tell("fill");
            Fill();
            files.clear(); // a batch brings only the startup files
        } else if (what < 3) {
            PowerCut(HasStandby() && what > 0);
        } else if (what < 5 && HasStandby()) {
            ChangePlaces();
        } else if (what == 5 && HasStandby()) {
            Tell("standby-dies");
            KillStandby();
        } else if (what < 9 && !chosen) {
            Try();
        } else if (beforeTrial) {
            what < 12 ? Commit() : EndTrial(what % 2);
        } else if (what < 13) {
            const std::string &file = FILES[Below(std::size(FILES))];
            Save(file);
            if (Below(2))
                Choose(file, true);
        } else if (what < 15 && !files.empty()) {
            if (const auto [file, ports] = OneOf(files); ports != running && file != board::NextStartupFile())
                Choose(file, false);
        } else if (what < 17 && !labels.empty()) {
            const auto [label, ports] = OneOf(labels);
            Rollback({.label = label}, ports);
        } else if (what < 19 && beforeLast) {
            Rollback({.commits = 1}, *beforeLast);
        } else if (what == 19 && files.contains("text.cfg")) {
            Rollback({.file = "text.cfg"}, Ports(files["text.cfg"]));
        } else {
            Commit(what > 21 && labels.size() < MOST_LABELS ? "l" + std::to_string(serial) : "");
        }
        Run([] { return false; }, SETTLE_MS);
        EXPECT_EQ(RunningPorts(), running);
    }

    std::mt19937 random{Setting("PAIR_SEED", 1)};
    Ports running;
    std::optional<Ports> beforeTrial, beforeCommit;
    std::optional<Ports> chosen; // a file with another configuration, which later commits don't build on
    std::map<std::string, Ports> files, labels;
    std::string story;
    unsigned serial = 0;
};

TEST_F(RandomPair, TheActiveBoardRunsWhatWasAnswered)
{
    for (unsigned steps = Setting("PAIR_STEPS", 60); steps > 0 && !HasFailure(); --steps)
        Act();
    EXPECT_FALSE(HasFailure()) << story;
}

} // namespace
