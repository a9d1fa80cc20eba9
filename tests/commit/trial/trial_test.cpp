// Trials on a whole board: a commit that is undone again unless somebody confirms it in time.
#include <filesystem>
#include <fstream>

#include "tests/fixture/board.h"

#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/commit_response.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "frame/message/application_message.h"
#include "query/action.h"
#include "query/test_run_abort.h"
#include "session/session.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Starts trials on a whole board, ends them in one way or another, and checks what is left. A test
// edits and commits with a time limit, then confirms, aborts, leaves, restarts, or moves the
// board's clock past the limit. It compares the running configuration with the text that the
// fixture took beforehand, and the trial handle with the idle state. Rounds of a loop share the
// board, so what one leaves running is where the next begins. The last tests make one allocation
// fail, a later one in each round, until it is no longer reached.
constexpr uint8_t CONFIRMS = 1, ABORT = 2, TRIAL = 3;
constexpr uint32_t MINUTE = 60000;

class TrialScenario : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        // The board starts with port0 at mtu 1500 and port1 at mtu 9000, so tests that try 9100
        // look for 9000 as the sign of the way back.
        before = Running();
    }
    const CFG_TESTRUN_HANDLE &Trial() const { return *CFG_GetVsTestrunHandle(0, Local()); }
    uint32_t Begin(User &user, const std::string &line, uint32_t seconds = 60)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        return user.Commit({.kind = TRIAL, .trialSeconds = seconds});
    }
    std::string CheckpointPath() const
    {
        char path[256];
        EXPECT_EQ(CFG_GetMngCkpFileRelPath(0, CFG_TESTRUN_CKP_FILE, path, Local()), 0u);
        return path;
    }
    static size_t Sessions()
    {
        size_t count = 0;
        // Slots without a session give null. A session that a trial kept alive after its owner
        // left would be counted as well.
        for (uint16_t session = 0; session < CFG_SESSION_NONE; ++session)
            count += DEP_GetSessionCB(session) != nullptr;
        return count;
    }
    // One that is answered later.
    static board::Task<board::Reply> Commit(User &user, board::Session::CommitWish wish)
    {
        co_return co_await user.Session().Commit(wish);
    }
    // The number with which an answer tells about the trial.
    static std::string WordOf(const board::Reply &reply)
    {
        const CFGI_INFOCODE_ITEM *item = reply.message ? CMF_GetInfoCodeHandle(reply.message.get(), 0) : nullptr;
        return item ? std::to_string(CMF_GetInfoCodeID(item)) : "";
    }
    // What terminals are told while a trial runs.
    static std::vector<std::string> SecondsLeft()
    {
        std::vector<std::string> seconds;
        for (const auto &file : std::filesystem::directory_iterator(board::LogFolder())) {
            std::ifstream log(file.path());
            // The number stands after the last space of a notice, and two characters of it are
            // kept: 50 seconds gives 50. That suits trials of less than 100 seconds.
            for (std::string line; std::getline(log, line);)
                if (line.find("sink=notify id=0x0815111c") != line.npos)
                    seconds.push_back(line.substr(line.rfind(' ') + 1, 2));
        }
        return seconds;
    }
    std::string before;
};

// Ways in which a trial ends unconfirmed, each with and without checkpoints of commits.
enum Way { TIME_IS_UP, OWNER_ABORTS, MANAGER_ABORTS, OWNER_LEAVES };
class UnconfirmedTrial : public TrialScenario, public testing::WithParamInterface<std::tuple<Way, bool>>
{
protected:
    static board::Task<board::Reply> End(Way way, User &owner, User &other)
    {
        const CFG_ABORT_TRIAL_REC record{.usTargetSession = owner.Id(), .ucAbortType = CFG_ABORT_BY_ACTION};
        const board::Session::CommitWish abort{.kind = ABORT};
        switch (way) {
        // There is nothing to ask for; the caller moves the clock, and the empty reply counts as
        // success there.
        case TIME_IS_UP:
            break;
        case OWNER_ABORTS:
            co_return co_await owner.Session().Commit(abort);
        case MANAGER_ABORTS:
            co_return co_await other.Session().Act(CFG_ACTION_ABORT_TRIAL, board::BytesOf(record), 3);
        case OWNER_LEAVES:
            co_return board::Reply{co_await owner.Session().End()};
        }
        co_return board::Reply{};
    }
};

TEST_P(UnconfirmedTrial, GoesBackToTheConfigurationBefore)
{
    const auto [way, hasCheckpoints] = GetParam();
    CFG_SetVsSaveCkpSw(0, hasCheckpoints, Local());
    User owner(*this), manager(*this, false, {.userGroup = 1});
    const size_t sessions = Sessions();
    EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));

    board::Task<board::Reply> answer = End(way, owner, manager);
    // Only the first way needs the whole minute. The others get 10 ms, so it cannot be the time
    // limit that ended their trial.
    PLT_Advance(way == TIME_IS_UP ? MINUTE : 10);
    EXPECT_EQ(Wait(std::move(answer)).result, 0u);
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
    EXPECT_FALSE(std::filesystem::exists(Real(CheckpointPath())));
    EXPECT_EQ(Sessions(), sessions - (way == OWNER_LEAVES));
    EXPECT_EQ(manager.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(manager.Commit(), 0u);
}

INSTANTIATE_TEST_SUITE_P(Ways, UnconfirmedTrial,
                         testing::Combine(testing::Values(TIME_IS_UP, OWNER_ABORTS, MANAGER_ABORTS, OWNER_LEAVES),
                                          testing::Bool()));

TEST_F(TrialScenario, AConfirmedTrialStays)
{
    User user(*this), other(*this);
    EXPECT_EQ(Begin(user, "port port1 mtu 9100"), 0u);
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_RUNNING);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
    EXPECT_EQ(other.Edit("port port2 mtu 1600"), 0u);
    EXPECT_EQ(other.Commit(), 0u);
    // Twice the limit, so a timer that the confirmation had left running would have undone the
    // trial by now.
    PLT_Advance(2 * MINUTE);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));

    // The commit that confirms may bring more.
    EXPECT_EQ(Begin(user, "port port1 mtu 9200"), 0u);
    EXPECT_EQ(user.Edit("port port2 mtu 1700"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    PLT_Advance(2 * MINUTE);
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9200\nport port2 mtu 1700\n");
}

// Something is changed and changed back, or a station sends what it has sent before.
TEST_F(TrialScenario, ACommitWithoutADifferenceIsAsGoodAsAnEmptyOne)
{
    // The first case sends the value already under trial, the other two add something and take it
    // away again; none leaves a difference to commit.
    const std::vector<std::string> cases[] = {
        {"port port1 mtu 9100"}, {"port port1 descr x", "undo port port1 descr"}, {"port new", "undo port new"}};
    uint32_t number = 0;
    for (const bool isAtCommandLine : {false, true})
        for (const std::vector<std::string> &lines : cases)
            for (const bool hasLabel : {false, true}) {
                // Labels number on over the rounds, label1 to label6, because a rollback must find
                // just the commit of its own round.
                const std::string label = hasLabel ? "label" + std::to_string(++number) : "";
                SCOPED_TRACE(lines[0] + (isAtCommandLine ? " at the command line " : " ") + label);
                User owner(*this, isAtCommandLine ? Host().Line() : Agent());
                EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
                for (const std::string &line : lines)
                    EXPECT_EQ(owner.Edit(line), 0u);
                EXPECT_EQ(owner.Commit({.label = label}), 0u);
                EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
                PLT_Advance(MINUTE);
                EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
                // Port1 goes back to 9000 so that the rollback to the label has something to undo.
                // The rollback then leaves 9100 running, and the trial of the following round
                // starts with a value that is already there.
                EXPECT_EQ(Begin(owner, "port port1 mtu 9000"), 0u);
                EXPECT_EQ(owner.Commit(), 0u);
                if (hasLabel) {
                    EXPECT_EQ(Ask(owner.Session().Rollback({.label = label}), MINUTE).result, 0u);
                    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
                }
            }
}

TEST_F(TrialScenario, WhileItRunsNobodyElseChangesTheConfiguration)
{
    User owner(*this), other(*this), atOnce(*this, true);
    EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
    const std::string tried = Running();
    EXPECT_EQ(other.Edit("port port2 mtu 1600"), 0u);
    // A plain commit, a trial, an abort and an edit committed at once are all refused, the abort
    // with a code of its own because the trial belongs to another session.
    EXPECT_EQ(other.Commit(), CFG_ERR_IS_TESTRUN);
    EXPECT_EQ(other.Commit({.kind = TRIAL, .trialSeconds = 60}), CFG_ERR_IS_TESTRUN);
    EXPECT_EQ(other.Commit({.kind = ABORT}), CFG_ERR_TESTRUN_NOT_THIS_SESSION);
    EXPECT_EQ(atOnce.Edit("port port2 mtu 1600"), CFG_ERR_IS_TESTRUN);
    EXPECT_EQ(Running(), tried);
    EXPECT_EQ(owner.Commit(), 0u);
    EXPECT_EQ(other.Commit(), 0u); // his edits have waited
    EXPECT_THAT(Running(), HasSubstr("port port2 mtu 1600"));
}

// The owner commits again before the time is up: when does the trial end then?
TEST_F(TrialScenario, ItEndsInTimeWhateverElseTheOwnerCommits)
{
    const struct {
        const char *line;
        // secondsLeft counts from the owner's second commit, which comes 30 seconds into the
        // trial: 60 means that the limit began anew, 30 that a refused commit has left the first
        // one alone.
        uint32_t answer, secondsLeft;
        uint8_t kind = TRIAL;
    } cases[] = {
        {"", 0, 60},                                               // more time
        {"port port1 mtu 9100", 0, 60},                            // the same once more
        {"port port2 mtu 1600", 0, 60},                            // more to try
        {"portaddr #99 10.0.0.1", CFG_ERR_RECORD_NOT_EXIST, 30},   // the database refuses
        {"port port1 speed 400001", CFG_ERR_ROLLBACK_SUCCESS, 30}, // an application does
        {"portaddr #99 10.0.0.1", CFG_ERR_RECORD_NOT_EXIST, 30, CONFIRMS},
        {"port port1 speed 400001", CFG_ERR_ROLLBACK_SUCCESS, 30, CONFIRMS},
    };
    for (const auto &[line, answer, secondsLeft, kind] : cases) {
        SCOPED_TRACE(line);
        User owner(*this), other(*this);
        EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
        PLT_Advance(MINUTE / 2);
        EXPECT_EQ(*line ? owner.Edit(line) : 0, 0u);
        EXPECT_EQ(owner.Commit({.kind = kind, .trialSeconds = 60}), answer);
        EXPECT_EQ(other.Edit("port port2 mtu 1601"), 0u);
        EXPECT_EQ(other.Commit(), CFG_ERR_IS_TESTRUN);
        // The test looks once a second before the end and once a second after it: with 30 left
        // that is 59 and 61 seconds after the trial began, with 60 left 89 and 91.
        PLT_Advance((secondsLeft - 1) * 1000);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_RUNNING);
        PLT_Advance(2000);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
        EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9000"));
        EXPECT_EQ(owner.End(), 0u);
        EXPECT_EQ(other.End(), 0u);
    }
}

TEST_F(TrialScenario, WhoKnowsItsNameMayEndIt)
{
    constexpr uint32_t WRONG_NAME = 0x00801FB0, NO_TRIAL = 0x00801FB2;
    // Counted before anybody has opened a session, so the same number at the end of a round means
    // that the trial keeps no session of an owner who left.
    const size_t sessions = Sessions();
    for (const std::string way : {"confirms", "aborts", "takes it over"}) {
        SCOPED_TRACE(way);
        User owner(*this), other(*this, false, {.userGroup = 1});
        EXPECT_EQ(other.Commit({.persistId = "work"}), NO_TRIAL);
        ASSERT_EQ(owner.Edit("port port1 mtu 9100"), 0u);
        EXPECT_EQ(owner.Commit({.kind = TRIAL, .trialSeconds = 60, .persist = "work"}), 0u);
        EXPECT_EQ(owner.End(), 0u); // it goes on without him
        PLT_Advance(1000);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_RUNNING);
        ASSERT_EQ(other.Edit("port port2 mtu 1600"), 0u);
        EXPECT_EQ(other.Commit({.persistId = "holiday"}), WRONG_NAME);
        EXPECT_EQ(other.Commit(), CFG_ERR_IS_TESTRUN);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_RUNNING);
        if (way == "takes it over") {
            // persistId shows that the caller knows the running trial, and persist names it for
            // the time that follows, so the next session can take it over with the same wish.
            const board::Session::CommitWish moreTime{
                .kind = TRIAL, .trialSeconds = 60, .persist = "work", .persistId = "work"};
            EXPECT_EQ(other.Commit(moreTime), 0u);
            EXPECT_EQ(other.End(), 0u);
            User third(*this, false, {.userGroup = 1});
            EXPECT_EQ(third.Commit(moreTime), 0u);
            PLT_Advance(1000);
            EXPECT_EQ(Sessions(), sessions + 1) << "only its owner is there";
            EXPECT_EQ(third.Commit({.kind = ABORT, .persistId = "work"}), 0u);
            EXPECT_EQ(third.End(), 0u);
            continue;
        }
        if (way == "confirms") {
            EXPECT_EQ(other.Commit({.persistId = "work"}), 0u);
            EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9100\nport port2 mtu 1600\n");
            // Port1 is set back so that trying 9100 is a change again in the next round.
            ASSERT_EQ(other.Edit("port port1 mtu 9000"), 0u);
            EXPECT_EQ(other.Commit(), 0u);
        } else {
            EXPECT_EQ(other.Commit({.kind = ABORT, .persistId = "work"}), 0u);
            EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9000"));
        }
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
        EXPECT_EQ(other.End(), 0u);
        EXPECT_EQ(Sessions(), sessions);
    }
}

// Its way back would find too little, and what was to be tried would stay.
TEST_F(TrialScenario, ItIsRefusedWithoutRoomForItsWayBack)
{
    constexpr uint32_t LITTLE_KB = 30;
    User owner(*this);
    PLT_SetDiskFree(LITTLE_KB);
    EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE);
    EXPECT_EQ(Running(), before);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(Begin(owner, "port port1 mtu 9200"), 0u);
    // A disk that fills up during the trial must not matter: the room for the way back was checked
    // when the trial began.
    PLT_SetDiskFree(0);
    PLT_Advance(MINUTE);
    EXPECT_EQ(Running(), before);
    PLT_SetDiskFree(UINT32_MAX);
}

TEST_F(TrialScenario, ARollbackThatCannotStartIsTriedAgain)
{
    constexpr uint32_t RETRY_MS = 10000;
    char result[256];
    ASSERT_EQ(CFG_ClearCkpMngFile(CFG_ROLLBACK_RESULT_FILE, 0, Local()), 0u);
    ASSERT_EQ(CFG_GetTargetCkpMngFileFullPath(result, CFG_ROLLBACK_RESULT_FILE, 0), 0u);
    for (uint32_t failures : {2u, 8u}) {
        SCOPED_TRACE(failures);
        User owner(*this), other(*this);
        EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
        ASSERT_EQ(other.Edit("port port2 mtu 1600"), 0u);
        ASSERT_EQ(CMF_ProtectFile(result), 0u); // a rollback begins by emptying it
        // The first try comes after a minute and another every 10 seconds. With 2 failures this
        // waits 70 seconds and passes two tries, with 8 it waits 130 and passes eight; the one
        // after that finds the file writable.
        PLT_Advance(MINUTE + (failures - 1) * RETRY_MS);
        EXPECT_EQ(other.Commit(), CFG_ERR_IS_TESTRUN);
        EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
        ASSERT_EQ(CMF_UndoProtectFile(result), 0u);
        PLT_Advance(RETRY_MS);
        EXPECT_EQ(Running(), before);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
    }
}

// The DBMS is silent until the rollback is given up, and the owner has left. The next try needs his session.
TEST_F(TrialScenario, EndsAlsoWhenItsOwnerLeavesWhileItIsTakenBack)
{
    User owner(*this), other(*this);
    EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), false);
    PLT_Advance(MINUTE);
    // The time is up and the rollback hangs on the missing partner, which is the state in which
    // the owner has to leave for this test.
    ASSERT_EQ(Trial().enTestrunState, CFG_TESTRUN_ABORTING);
    EXPECT_EQ(owner.End(), 0u);
    Host().RestartPartner(PLT_TYPE_DBMS);
    // An hour is what waiting for a lost answer can take; the rest leaves time for another try.
    PLT_Advance(62 * MINUTE);
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(other.Edit("port port2 mtu 1600"), 0u);
    EXPECT_EQ(other.Commit(), 0u);
}

TEST_F(TrialScenario, WhoAbortsItLearnsThatTheRollbackHasFailed)
{
    User owner(*this);
    EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
    // With only 10 bytes left of the checkpoint, the rollback has nothing to return to. The tried
    // value stays, the trial still ends, and the owner sets 9000 by hand.
    std::filesystem::resize_file(Real(CheckpointPath()), 10);
    EXPECT_NE(owner.Commit({.kind = ABORT}), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
    EXPECT_EQ(owner.Edit("port port1 mtu 9000"), 0u);
    EXPECT_EQ(owner.Commit(), 0u);
    EXPECT_EQ(Running(), before);
}

TEST_F(TrialScenario, ARestartEndsIt)
{
    {
        User owner(*this);
        EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
    }
    Restart();
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
}

// A user at a command line may have forgotten that his commit makes the trial last.
TEST_F(TrialScenario, TheCommandLineAsksBeforeItIsConfirmed)
{
    board::Session session(Host().Line()); // it answers yes
    ASSERT_EQ(Wait(session.Open({})), 0u);
    ASSERT_EQ(Ask(session.Begin()).result, 0u);
    ASSERT_EQ(Wait(session.Edit("port port1 mtu 9100")).result, 0u);
    const board::Session::CommitWish trial{.kind = TRIAL, .trialSeconds = 60};
    EXPECT_EQ(Ask(session.Commit(trial)).result, 0u);
    EXPECT_EQ(Ask(session.Commit()).result, 0u);
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
}

// He reads the question for too long: the configuration is the old one again.
TEST_F(TrialScenario, AYesAfterItsEndIsNoSuccess)
{
    struct Slow : board::Agent {
        Slow() : Agent(PLT_TYPE_NETCONF, 2) {}
        // The question is only kept; SayYes hands the copy to the ordinary agent later, which then
        // answers it as if it had just come.
        void HandleRequest(const DMS_MSG &message) override { question = board::Copy(message); }
        void SayYes() { Agent::HandleRequest(*question); }
        board::Message question;
    } slow;
    User user(*this, Host().Line());
    ASSERT_EQ(Begin(user, "port tried"), 0u);
    ASSERT_EQ(user.Edit("port later"), 0u);
    // The slow agent stands in for the command line just while the question goes out and again
    // while the answer comes in. In between the board has the real one.
    const uint32_t line = std::exchange(Local()->uiCliCid, slow.Id());
    board::Task<board::Reply> commit = Commit(user, {});
    PLT_Advance(1000);
    Local()->uiCliCid = line;
    ASSERT_TRUE(slow.question);
    PLT_Advance(MINUTE);
    ASSERT_EQ(Running(), before);
    Local()->uiCliCid = slow.Id();
    slow.SayYes();
    // The late yes confirms nothing, and port later is not committed by it; it stays pending and
    // goes through with the next commit.
    EXPECT_EQ(Wait(std::move(commit)).result, CFG_INFO_NO_TRIAL);
    Local()->uiCliCid = line;
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Running(), "port later\n" + before);
}

TEST_F(TrialScenario, AYesBesideADiscardIsAnswered)
{
    User user(*this, Host().Line());
    ASSERT_EQ(Begin(user, "port tried"), 0u);
    board::Task<board::Reply> commit = Commit(user, {});
    // The discard reaches the session while its commit waits for the yes. The commit must then be
    // answered with an error, not left open, and the trial goes on, so the next commit can confirm
    // it.
    EXPECT_EQ(user.Discard(), 0u);
    EXPECT_EQ(Wait(std::move(commit), MINUTE).result, CFG_ERR_SSN_FSM_FOULUP);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Running(), before + "port tried\n");
}

// Where edits are committed at once, the trial begins before them.
TEST_F(TrialScenario, AOneStageSessionTriesWhatFollows)
{
    User owner(*this, true);
    // Nothing is pending, so this commit only starts the clock; the two edits after it take effect
    // at once and fall under the same trial.
    EXPECT_EQ(owner.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    EXPECT_EQ(WordOf(owner.Reply()), "3454");
    EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_RUNNING);
    EXPECT_EQ(owner.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(owner.Edit("port port2 mtu 1600"), 0u);
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9100\nport port2 mtu 1600\n");
    PLT_Advance(MINUTE);
    // A notice comes every ten seconds of the 60, with none at the start or the end.
    EXPECT_THAT(SecondsLeft(), testing::ElementsAre("50", "40", "30", "20", "10"));
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9000"));
}

// Whatever fails, its owner hears what has become of his commit.
TEST_F(TrialScenario, TellsTheTruthWhenMemoryIsShort)
{
    // In each round a later allocation fails. left stays 0 while the order was met, so the loop
    // ends with the first nth that is never reached.
    for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
        SCOPED_TRACE(nth);
        // The value differs in each round, 2001 and then 2002, so the running text changes
        // whenever the commit takes effect.
        const std::string line = "port port1 mtu " + std::to_string(2000 + nth), old = Running();
        User owner(*this);
        ASSERT_EQ(owner.Edit(line), 0u);
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        board::Task<board::Reply> commit = Commit(owner, {.kind = TRIAL, .trialSeconds = 60});
        PLT_RunUntilIdle(5000);
        // Each call of PLT_MustFail counts as one allocation, so nth calls are enough to find an
        // order not yet met and to clear it. With nth 5 and 3 allocations made, the second call
        // finds it.
        for (uint32_t n = 0; n < nth; ++n) // an order that nobody has met is still there
            left += PLT_MustFail(PLT_FAIL_ALLOC);
        Run([&] { return commit.Done(); }, 60 * MINUTE); // whose answer was lost has to wait
        const bool isTried = Trial().enTestrunState == CFG_TESTRUN_RUNNING;
        // In force or not, it says. Only a time-out leaves that open: the database's own answer was lost.
        if (commit.Done() && commit.Value().result != CFG_ERR_EFFECT_WITH_ERR &&
            commit.Value().result != CFG_ERR_MSG_PROC_TIME_OUT) {
            const std::string word = WordOf(commit.Value());
            // A commit may succeed while its trial is refused, which word 3452 tells. So result 0
            // with another word demands a running trial, 0 with 3452 a change without one, and an
            // error demands neither trial nor change.
            const bool isCommitted = commit.Value().result == 0, isRefusedTrial = word == "3452";
            EXPECT_EQ(isTried, isCommitted && !isRefusedTrial) << word;
            EXPECT_EQ(Running() != old, isCommitted) << word;
        }
        // Once its time is up the board is as before, or it has never been a trial.
        const std::string now = Running();
        PLT_Advance(MINUTE);
        EXPECT_EQ(Running(), isTried ? old : now);
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
        EXPECT_EQ(owner.End(), 0u);
        if (HasFailure())
            break;
    }
}

// Also by a commit that ends without a difference.
TEST_F(TrialScenario, IsConfirmedOnlyAsAnsweredWhenMemoryIsShort)
{
    for (const char *more : {"", "port port2 mtu 1601"})
        for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
            SCOPED_TRACE(more + std::to_string(nth));
            const std::string line = "port port1 mtu " + std::to_string(2000 + nth);
            User owner(*this);
            ASSERT_EQ(Begin(owner, line), 0u);
            ASSERT_EQ(*more ? owner.Edit(more) : 0, 0u);
            PLT_FailNext(PLT_FAIL_ALLOC, nth);
            board::Task<board::Reply> commit = Commit(owner, {});
            PLT_RunUntilIdle(5000);
            for (uint32_t n = 0; n < nth; ++n)
                left += PLT_MustFail(PLT_FAIL_ALLOC);
            PLT_Advance(61 * MINUTE); // an answer that a partner could not make
            ASSERT_TRUE(commit.Done());
            // By now an unconfirmed trial has long been taken back, so the tried line may run just
            // when the commit answered 0. An error with the line still there fails the test, and
            // so does a success without it.
            EXPECT_EQ(Running().find(line) != std::string::npos, commit.Value().result == 0);
            EXPECT_EQ(owner.End(), 0u);
        }
}

TEST_F(TrialScenario, IsTakenBackAlsoWhenMemoryIsShort)
{
    // nth grows in widening steps: by one up to 8, then 10, 12, 14, 16, 19. Some allocations are
    // thus passed over, in exchange for fewer rounds.
    for (uint32_t nth = 1, left = 0; left == 0; nth += 1 + nth / 8) {
        SCOPED_TRACE(nth);
        User owner(*this);
        EXPECT_EQ(Begin(owner, "port port1 mtu 9100"), 0u);
        // The order is placed one second before the limit, so it meets the undoing and not the
        // commit that began the trial.
        PLT_Advance(MINUTE - 1000);
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        PLT_Advance(30000);
        for (uint32_t n = 0; n < nth; ++n)
            left += PLT_MustFail(PLT_FAIL_ALLOC);
        PLT_Advance(75 * MINUTE); // an answer that nobody could make costs an hour, and the next try its time
        EXPECT_EQ(Trial().enTestrunState, CFG_TESTRUN_IDLE);
        EXPECT_EQ(Running(), before);
        EXPECT_EQ(owner.Edit("port port1 mtu 9000"), 0u);
        EXPECT_EQ(owner.Commit(), 0u);
        EXPECT_EQ(owner.End(), 0u);
        if (HasFailure())
            break;
    }
}

} // namespace
