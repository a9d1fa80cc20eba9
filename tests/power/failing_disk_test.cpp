// One call on the road of a request or of a start fails, or all from it on: no answer is false, what was answered
// outlasts the next start, and nobody waits for ever. A few calls, spread over each road; DISK_FAULTS sets how many.
#include <filesystem>
#include <optional>
#include <ostream>

#include "board/console/reason.h"
#include "checkpoint/control_block.h"
#include "commit/commit_response.h"
#include "failing_disk.h"
#include "frame/list.h"
#include "ports.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "saved_board.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/server.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

constexpr uint8_t ABORT = 2, TRIAL = 3;

class FaultyDisk : public SavedBoard
{
public:
    // The reply is kept, so IsToldOf speaks of the latest question that went through here.
    uint32_t Answer(board::Asker::Question &&question)
    {
        reply = Ask(std::move(question), ENOUGH_MS);
        return reply.result;
    }
    uint32_t CommitNew(User &user, const board::Session::CommitWish &wish)
    {
        // If the edit is refused there is no commit, and the reply is still that of an earlier
        // question.
        const uint32_t result = user.Edit("port new");
        return result ? result : Answer(user.Session().Commit(wish));
    }
    bool IsToldOf(uint32_t word) const { return board::Tells(reply, word); }

protected:
    void SetUp() override
    {
        if (!FailingDisk::Watch()) // before the board starts its threads
            GTEST_SKIP() << "this machine does not let a program look at its own calls";
        SavedBoard::SetUp();
        Settle("old.cfg");
        Settle("main.dat", "2");
        ShutDown();
        // This copy is what the rounds begin from. Tests that prepare more of their own write it
        // anew.
        CopyDisk(folder, folder + ".whole");
    }
    void TearDown() override
    {
        std::filesystem::remove_all(folder + ".whole");
        SavedBoard::TearDown();
    }
    void PutWholeDisk()
    {
        // A copy of the copy is put back, so that the whole disk is still there for the next
        // round.
        CopyDisk(folder + ".whole", folder + ".next");
        PutDiskBack(folder + ".next", folder);
    }
    // Behind the plan by which none failed: calls that may fail by each fault.
    static void AddPlans(std::vector<DiskPlan> &plans, const FailingDisk &counted,
                         std::initializer_list<DiskPlan> faults)
    {
        for (DiskPlan plan : faults) {
            const unsigned count = counted.Count(plan.fault), lives = std::min(Setting("DISK_FAULTS", 1), count);
            const auto first = static_cast<unsigned>(plans.size()) * 7;
            for (unsigned life = 0; life < lives; ++life) {
                plan.number = 1 + (life * count / lives + first) % count;
                plans.push_back(plan);
            }
        }
    }
    // The board obeys, and keeps what it is told.
    void GoesOn()
    {
        Commit("port again");
        // The restart makes the check look at what reached the disk, not only at what runs.
        Restart();
        EXPECT_THAT(Running(), HasSubstr("port again"));
    }

    board::Reply reply;
};

TEST_F(FaultyDisk, CostsAStartNothing)
{
    std::string whole;
    // The one plan at the start has number 0, so nothing fails in the first round and the calls
    // can be counted. The list grows during that round, which is why the loops go by index.
    std::vector<DiskPlan> plans(1);
    for (size_t i = 0; i < plans.size() && !HasFatalFailure(); ++i) {
        PutWholeDisk();
        // Optional, so that the fault can end in the middle of a round: the start meets it, and
        // the checks below do not.
        std::optional<FailingDisk> failing(std::in_place, folder, plans[i]);
        Start();
        SCOPED_TRACE(failing->Failed());
        if (i == 0) {
            whole = Running();
            AddPlans(plans, *failing,
                     {{DiskFault::BAD_BLOCK}, {DiskFault::FULL, true}, {DiskFault::NO_FILES}, {DiskFault::UNREADABLE}});
        }
        failing.reset();
        EXPECT_EQ(Running(), whole);
        GoesOn();
        SwitchOff();
    }
}

// A start could not read the databases, and has taken that of the startup file. Who chooses that file gives up what waits
// for the next start, but not before the choice counts.
TEST_F(FaultyDisk, ARefusedChoiceGivesUpNothingThatWaits)
{
    // Leaves a board that runs old.cfg with a commit on top, while main.dat is chosen for the next
    // start.
    Start();
    EXPECT_EQ(Choose("old.cfg"), 0u);
    Restart();
    EXPECT_EQ(Choose("main.dat"), 0u);
    Commit("port waits");
    const std::string whole = Running();
    ShutDown();
    std::vector<std::string> paths;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
        if (const std::string name = entry.path().filename(); name == "config.dat" || name == "running.dat")
            paths.push_back(entry.path());
    // Stands before the copy is made, so each round begins with databases that are already
    // unreadable.
    const UnreadableFiles databases(paths);
    CopyDisk(folder, folder + ".whole");
    std::vector<DiskPlan> plans(1);
    for (size_t i = 0; i < plans.size() && !HasFatalFailure(); ++i) {
        PutWholeDisk();
        Start();
        EXPECT_THAT(Running(), Not(HasSubstr("port waits")));
        std::optional<FailingDisk> failing(std::in_place, folder, plans[i]);
        const uint32_t result = Choose("main.dat");
        // Every fourth call that needs room becomes the start of a lasting shortage: 10 calls give
        // the numbers 1, 5 and 9.
        for (unsigned number = 1; i == 0 && number <= failing->Count(DiskFault::FULL); number += 4)
            plans.push_back({DiskFault::FULL, true, number});
        SCOPED_TRACE(failing->Failed());
        failing.reset();
        SwitchOff();
        databases.Mend();
        Start();
        // Only a refusal promises something here: with the databases mended, the next start must
        // run all that waited. An accepted choice may give it up, so nothing is asked then.
        if (result) {
            EXPECT_EQ(Running(), whole);
        }
        SwitchOff();
    }
}

// The startup file has the usual name, so it goes before the rest is done.
TEST_F(FaultyDisk, ARefusedDeletionDeletesNothing)
{
    Start();
    Settle(CFG_DefStartupNameGet(0, Local()), "3");
    const std::string whole = Running();
    ShutDown();
    CopyDisk(folder, folder + ".whole");
    std::vector<DiskPlan> plans(1);
    for (size_t i = 0; i < plans.size() && !HasFatalFailure(); ++i) {
        PutWholeDisk();
        Start();
        const CFG_DELETE_DATA_REQ all{1, CFG_DELDATA_DELETE, CFG_BOARD_MASTER, 0};
        std::optional<FailingDisk> failing(std::in_place, folder, plans[i]);
        const uint32_t result = Once([&](board::Session &session) {
            return session.Act(CFG_ACTION_DELETE_CONFIG_DATA, board::BytesOf(all), 4);
        });
        for (unsigned number = 1; i == 0 && number <= failing->Count(DiskFault::FULL); number += 4)
            plans.push_back({DiskFault::FULL, true, number});
        SCOPED_TRACE(failing->Failed());
        failing.reset();
        SwitchOff();
        Start();
        // Holds in both directions: a refusal must leave the configuration as it was, and an
        // accepted deletion must change it.
        EXPECT_EQ(Running() == whole, result != 0);
        SwitchOff();
    }
}

// What cannot be read until a start is over is there at the next one, unless somebody has gone on without it.
TEST_F(FaultyDisk, CostsTheNextStartNothing)
{
    Start();
    const std::string whole = Running();
    SwitchOff();
    std::vector<DiskPlan> plans(1);
    for (size_t i = 0; i < plans.size() && !HasFatalFailure(); ++i) {
        PutWholeDisk();
        bool isChanged = false;
        std::optional<FailingDisk> failing(std::in_place, folder, plans[i]);
        {
            // The host is made here and not by Start, because under a lasting fault it may fail or
            // never become ready, and neither is an error in this test.
            board::Host host(folder, configuration);
            if (!host.Result()) {
                PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
                Run([&] { return host.IsReady(); }, ENOUGH_MS);
            }
            if (i == 0)
                AddPlans(plans, *failing,
                         {{DiskFault::BAD_BLOCK, true}, {DiskFault::NO_FILES, true}, {DiskFault::UNREADABLE, true}});
            SCOPED_TRACE(failing->Failed());
            // The fault ends while the host still runs, so a user may go on with a board that has
            // missed something.
            failing.reset();
            // Only in odd rounds, and only if both the edit and the commit are accepted. The first
            // round therefore stays without a change.
            if (i % 2 && host.IsReady()) {
                User user(*this, host.Line());
                isChanged = !user.Edit("port late") && !user.Commit();
            }
            // Taken while the host is alive, so what it still writes as it ends does not reach the
            // next start.
            CopyDisk(folder, folder + ".next");
        }
        PutDiskBack(folder + ".next", folder);
        Start();
        SCOPED_TRACE(std::to_string(plans[i].number));
        if (isChanged) {
            EXPECT_THAT(Running(), HasSubstr("port late"));
        } else {
            EXPECT_EQ(Running(), whole);
        }
        GoesOn();
        SwitchOff();
    }
}

// What the answers say of the port that the work is about. Nothing: a refused request may have come so far or not.
struct Told {
    bool runs;
    std::optional<bool> atNextStart;
    bool hasLabel = false;
};

struct Work {
    const char *name, *port;
    Told (*run)(FaultyDisk &);
    // The name becomes part of the test's name through PrintToStringParamName, so it may hold only
    // letters, digits and underscores.
    friend void PrintTo(const Work &work, std::ostream *out) { *out << work.name; }
};

class FaultyRequest : public FaultyDisk, public testing::WithParamInterface<Work>
{
protected:
    static bool Runs()
    {
        // Looks for the whole end of the line, so "port unsaved" is not found in "port unsaved2".
        // The added line end lets the last line match too.
        return (Running() + "\n").find(std::string("port ") + GetParam().port + "\n") != std::string::npos;
    }
    bool HasLabel() const
    {
        for (const CFG_CKP_INFO &one : ListOf<CFG_CKP_INFO>(CFG_GetCurVsCkpCb(0, Local())->stNormalList))
            if (std::string(one.stRec.UserLabel) == "gold")
                return true;
        return false;
    }
};

TEST_P(FaultyRequest, IsNotAnsweredFalsely)
{
    std::vector<DiskPlan> plans(1);
    for (size_t i = 0; i < plans.size() && !HasFatalFailure(); ++i) {
        PutWholeDisk();
        Start();
        std::optional<FailingDisk> failing(std::in_place, folder, plans[i]);
        const Told told = GetParam().run(*this);
        // The fault is still on, so work that the board does behind its answer meets it as well.
        Pass(1000);
        SCOPED_TRACE(failing->Failed() + (plans[i].lasts ? " and all behind it" : ""));
        if (i == 0)
            AddPlans(plans, *failing,
                     {{DiskFault::BAD_BLOCK},
                      {DiskFault::BAD_BLOCK, true},
                      {DiskFault::FULL, true},
                      {DiskFault::NO_FILES},
                      {DiskFault::NO_FILES, true},
                      {DiskFault::UNREADABLE}});
        failing.reset();
        EXPECT_EQ(Runs(), told.runs);
        EXPECT_EQ(HasLabel(), told.hasLabel);
        Restart();
        // Without a promise Runs is compared with itself, which holds in any case.
        EXPECT_EQ(Runs(), told.atNextStart.value_or(Runs()));
        // Before the restart the label had to match exactly. Now only a promised one is asked for.
        EXPECT_TRUE(HasLabel() || !told.hasLabel);
        GoesOn();
        SwitchOff();
    }
}

const Work WORKS[] = {
    {"Commit", "new",
     [](FaultyDisk &board) -> Told {
         User user(board);
         const bool isDone = !board.CommitNew(user, {.label = "gold"});
         // A commit can succeed without its checkpoint. The answer then carries that word, and no
         // label is expected.
         return {isDone, isDone, isDone && !board.IsToldOf(CFG_INFO_NO_CHECKPOINT_BUT_OK)};
     }},
    {"ConfirmedTrial", "new",
     [](FaultyDisk &board) -> Told {
         User user(board);
         if (board.CommitNew(user, {.kind = TRIAL, .trialSeconds = 3600}))
             return {false, false};
         // The trial runs either way. If its confirmation is refused, the next start may have it
         // or not.
         return {true, board.Answer(user.Session().Commit()) ? std::nullopt : std::optional(true)};
     }},
    {"AbortedTrial", "new",
     [](FaultyDisk &board) -> Told {
         User user(board);
         if (board.CommitNew(user, {.kind = TRIAL, .trialSeconds = 3600}))
             return {false, false};
         const uint32_t result = board.Answer(user.Session().Commit({.kind = ABORT}));
         // A refused abort leaves the trial running, except with this one result, which counts as
         // rolled back. The next start must not have the port in either case.
         return {result && result != CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, false};
     }},
    {"Rollback", "unsaved2",
     [](FaultyDisk &board) -> Told {
         User user(board);
         const bool isRefused = board.Answer(user.Session().Rollback({.commits = 1}));
         // This port is there before the work begins, so it stays exactly when the rollback is
         // refused.
         return {isRefused, isRefused};
     }},
    {"CommitBehindAChoice", "new",
     [](FaultyDisk &board) -> Told {
         User user(board);
         if (board.Answer(user.Session().SetStartup("old.cfg")))
             return {false, false};
         if (board.CommitNew(user, {}))
             return {false, false};
         // If another startup file is still set after the commit, nothing is promised for the next
         // start.
         return {true, board::OtherStartupFile().empty() ? std::optional(true) : std::nullopt};
     }},
    {"SaveAndChoice", "new",
     [](FaultyDisk &board) -> Told {
         User user(board);
         if (board.CommitNew(user, {}))
             return {false, false};
         if (!board.Answer(user.Session().Save("late.cfg")))
             board.Answer(user.Session().SetStartup("late.cfg"));
         // The answers to save and choice do not matter here: once the commit was accepted, the
         // port must run and outlast the start.
         return {true, true};
     }},
    {"CommitBetweenSaveAndChoiceInLittleRoom", "new",
     [](FaultyDisk &board) -> Told {
         constexpr uint32_t FOR_NO_DATABASE_KB = 20;
         User user(board);
         // Saved before the commit, so late.cfg does not hold the new port. Choosing it afterwards
         // must not cost the commit.
         const bool isSaved = !board.Answer(user.Session().Save("late.cfg"));
         if (board.CommitNew(user, {}))
             return {false, false};
         PLT_SetDiskFree(FOR_NO_DATABASE_KB);
         if (isSaved)
             board.Answer(user.Session().SetStartup("late.cfg", true));
         // Set back before the work returns, since the checks that follow commit and restart on
         // the same board.
         PLT_SetDiskFree(UINT32_MAX);
         return {true, true};
     }},
};
INSTANTIATE_TEST_SUITE_P(Works, FaultyRequest, testing::ValuesIn(WORKS), testing::PrintToStringParamName());

} // namespace
