// Virtual systems without files of their own: locks, trials, checkpoints and startup files are those of the board.
#include <fstream>

#include "board/language/configuration_file.h"
#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/control_block.h"
#include "commit/trial/testrun.h"
#include "session/lock/lock.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Drives the board through the sessions of its operators, who edit, commit and roll back, and
// compares the text of the running configuration before and after. Systems 5 and 6 come from
// vscontainer lines, red from Create, and some tests repeat the same steps in 0, red and 5 to show
// that they behave alike. Commit lets a test keep one commit going beside another, and Vlan gives
// it a line to change. The rounds of a test share one board, so sessions are ended and line
// numbers varied between them.
class SharedSystems : public VirtualSystems
{
protected:
    static constexpr uint32_t FIVE = 5, SIX = 6;
    void SetUp() override
    {
        VirtualSystems::SetUp();
        ASSERT_EQ(Create(RED, "red"), 0u);
        ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1", "vscontainer 6 name six state 1"}), 0u);
    }
    // Lets a commit go on as a task while the test does something else. The session is held by
    // reference, so its user must outlive the task.
    static board::Task<uint32_t> Commit(board::Session &session)
    {
        auto question = session.Commit();
        const board::Reply reply = co_await question;
        co_return reply.result;
    }
    static std::string Vlan(uint32_t vs, uint32_t number)
    {
        return "vlan " + std::to_string(vs) + " " + std::to_string(number);
    }
};

// What is configured for the files, servers, checkpoints and locks of such a system would take the place of the board's.
// Lines of earlier software stay without effect, and hold up neither a start nor the way back to them.
TEST_F(SharedSystems, TheBoardsSchedulesAndServersStayItsOwn)
{
    // Looks up the control blocks on each call, so it also works after Restart(). Of the timer it
    // takes only whether there is one, not the handle, which may differ from start to start.
    const auto settings = [&] {
        const CFG_VR_CTRL_CB &board = *CFG_GetRealVrCtrlCB(0, 0, Local());
        const CFG_AUTOSAVE_CB &saves = board.stAutoSave;
        const CFG_CYCLE_CKP_CB &checkpoints = *CFG_CycleCkp_GetCtrlCb(0, Local());
        return std::vector<uint32_t>{saves.ucDailySw,
                                     saves.aucDailyTime[0],
                                     saves.stLocalBackup.IsEnable,
                                     saves.stLocalBackup.ucHour,
                                     saves.astServer[0].uiVsId,
                                     checkpoints.aucCfgTime[0],
                                     checkpoints.stSaveTimer.hTimer != 0,
                                     CFG_GetVsSaveCkpSw(0, Local()),
                                     board.stCfgLock.usUserLockTimeCount};
    };
    // The values differ from those tried for system 5 below, hour 2 against 22 and idle 90 against
    // 7, so one that gets through shows in settings().
    ASSERT_EQ(Configure(0, {"autosave 0 daily 1 hour 2", "localbackup 0 enabled 1 interval 1 hour 3",
                            "autocheckpoint 0 hour 4", "cfgstart 0 idle 90",
                            "saveserver 0 0 address 192.0.2.9 user me password secret"}),
              0u);
    ASSERT_EQ(SaveForNextStart(0, "board.cfg"), 0u);
    const std::vector<uint32_t> own = settings();
    std::string old;
    for (const std::string line :
         {"autosave 5 daily 1 hour 22", "localbackup 5 enabled 1 interval 1 hour 23", "autocheckpoint 5 hour 21",
          "cfgstart 5 idle 7", "ckpswitch 5 switch 0", "savecycle 5 kind 1 day 1 hour 5",
          "saveserver 0 5 address 192.0.2.5 user me password secret"}) {
        EXPECT_NE(Configure(0, {line}), 0u) << line;
        EXPECT_NE(Configure(FIVE, {line}), 0u) << line;
        old += line + "\n";
    }
    EXPECT_EQ(settings(), own);

    // Configure refuses the old lines, so they are brought in by a file. It is written without a
    // signature, hence the result of Choose. The stream is a temporary and closes at the end of
    // the statement, before the file is read.
    std::ofstream(Real("home/old.cfg")) << board::VersionLines() << Running() << old;
    ASSERT_EQ(Choose("old.cfg"), DEP_HMAC_NONE);
    for (int start = 0; start < 2; ++start) {
        Restart();
        EXPECT_EQ(settings(), own);
        ASSERT_THAT(Running(), HasSubstr("autosave 5"));
    }
    const std::string before = Running();
    // Removes the old lines together with an ordinary change and checks the settings while they
    // are gone. A trial is then aborted by the same session, before it ends.
    const auto undo = [&](const board::Session::CommitWish &wish) {
        User user(*this);
        for (const char *line : {"undo autosave 5", "undo localbackup 5", "undo autocheckpoint 5", "undo cfgstart 5",
                                 "undo ckpswitch 5", "undo savecycle 5", "undo saveserver 0 5", "port port0 mtu 1400"})
            EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(Ask(user.Session().Commit(wish), MINUTE_MS).result, 0u);
        EXPECT_EQ(settings(), own);
        if (wish.trialSeconds) {
            EXPECT_EQ(Ask(user.Session().Commit({.kind = 2}), MINUTE_MS).result, 0u);
        }
        user.End();
    };
    // The trial goes first because its end puts the old lines back for the plain commit to remove.
    // The rollback after that has to restore lines which Configure refuses.
    undo({.kind = 3, .trialSeconds = 600});
    EXPECT_EQ(Running(), before);
    undo({});
    EXPECT_EQ(RollBack(0, 1), 0u);
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(settings(), own);
    EXPECT_EQ(Configure(0, {"undo vscontainer 5"}), 0u);
    EXPECT_EQ(settings(), own);
}

// However it ends, the board's operator can commit afterwards.
TEST_F(SharedSystems, ATrialEndsAsAnywhere)
{
    enum End { ABORT, CONFIRM, TIME, LEAVE, MANAGER_ABORTS };
    uint32_t number = 0;
    for (const End end : {ABORT, CONFIRM, TIME, LEAVE, MANAGER_ABORTS})
        for (const uint32_t vs : {0u, RED, FIVE}) {
            SCOPED_TRACE(testing::Message() << "end " << end << " in " << vs);
            const std::string before = Running();
            // The name lets the manager's session refer to a trial that the user began. In that
            // case the first pass below begins the trial without an id, and the second goes on
            // with it under its name.
            const std::string name = end == MANAGER_ABORTS ? "name" : "";
            User user(*this, false, {.vs = vs}), manager(*this, false, {.vs = vs, .userGroup = 1});
            for (const std::string &known : {std::string(), name}) { // the second one has more to try
                ASSERT_EQ(user.Edit(Vlan(vs, ++number)), 0u);
                const board::Session::CommitWish trial{
                    .kind = 3, .trialSeconds = 60, .persist = name, .persistId = known};
                ASSERT_EQ(Ask(user.Session().Commit(trial), MINUTE_MS).result, 0u);
            }
            EXPECT_NE(Running(), before);
            uint32_t result = 0;
            // TIME asks for nothing: the result stays 0, and the wait below, two minutes against a
            // trial of 60 seconds, lets it run out.
            if (end == LEAVE)
                result = Wait(user.Session().End(), MINUTE_MS);
            else if (end == MANAGER_ABORTS)
                result = Ask(manager.Session().Commit({.kind = 2, .persistId = name}), MINUTE_MS).result;
            else if (end != TIME)
                result = Ask(user.Session().Commit({.kind = end == ABORT ? uint8_t{2} : uint8_t{1}}), MINUTE_MS).result;
            EXPECT_EQ(result, 0u);
            EXPECT_TRUE(Run([=, this] { return TrialStateOf(vs, Local()) == CFG_TESTRUN_IDLE; }, 2 * MINUTE_MS));
            // After a confirmation the configuration has to differ from before, after the four
            // other ends it has to be the same.
            EXPECT_EQ(Running() == before, end != CONFIRM);
            EXPECT_EQ(Configure(0, {"port p" + std::to_string(number)}), 0u);
            if (end != LEAVE)
                user.End();
            manager.End();
        }
}

// A station waits for the commit of somebody beside it.
TEST_F(SharedSystems, WhoMustWaitForALockWaits)
{
    for (const uint32_t vs : {0u, RED, FIVE}) {
        board::Agent snmp(PLT_TYPE_SNMP, 1);
        User station(*this, snmp, false, {.vs = vs}), other(*this, false, {.vs = vs});
        ASSERT_EQ(station.Edit(Vlan(vs, 8)), 0u);
        // The delay keeps this commit busy: after 5000 ms it is still not done, so the station's
        // request meets it under way.
        ASSERT_EQ(other.Edit("tunnel " + std::to_string(vs) + " 1 delay 20"), 0u);
        board::Task<uint32_t> slow = Commit(other.Session());
        ASSERT_FALSE(Run([&] { return slow.Done(); }, 5000));
        EXPECT_EQ(Wait(Commit(station.Session()), MINUTE_MS), 0u) << vs;
        EXPECT_EQ(Wait(std::move(slow), MINUTE_MS), 0u) << vs;
        station.End();
        other.End();
    }
}

// Each rollback leads to a configuration that ran, whoever has committed side by side, or in one stage.
TEST_F(SharedSystems, ARollbackTakesNothingAlongForGood)
{
    for (const int apart : {0, 1, 3}) {
        SCOPED_TRACE(apart);
        User five(*this, false, {.vs = FIVE}), six(*this, false, {.vs = SIX});
        ASSERT_EQ(five.Edit(Vlan(FIVE, 10 + apart)), 0u);
        ASSERT_EQ(six.Edit(Vlan(SIX, 10 + apart)), 0u);
        board::Task<uint32_t> first = Commit(five.Session());
        // The first commit gets this many steps before the second is asked for. The vlan numbers
        // follow it as well, 10, 11 and 13, so each round has something new to commit.
        for (int step = 0; step < apart; ++step)
            PLT_Step();
        const uint32_t second = Wait(Commit(six.Session()), MINUTE_MS);
        EXPECT_EQ(Wait(std::move(first), MINUTE_MS), 0u);
        five.End();
        six.End();
        // Being told that the system is busy is allowed. The checks below hold then too, with one
        // system changed instead of two.
        EXPECT_TRUE(second == 0 || second == CFG_ERR_SYSTEM_BUSY) << std::hex << second;
        const std::string both = Running();
        EXPECT_EQ(RollBack(0, 1), 0u);
        EXPECT_NE(Running(), both);
        // A rollback counts as a commit itself, so going back by one again undoes it.
        EXPECT_EQ(RollBack(0, 1), 0u);
        EXPECT_EQ(Running(), both);
    }
    for (const uint32_t by : {0u, SIX}) {
        // This user never calls Commit: the edit takes effect by itself, and a rollback has to
        // find it all the same. The lines are vlan 5 20 and vlan 5 26.
        User station(*this, true, {.vs = FIVE});
        ASSERT_EQ(station.Edit(Vlan(FIVE, 20 + by)), 0u);
        station.End();
        const std::string before = Running();
        EXPECT_EQ(RollBack(by, 1), 0u);
        EXPECT_NE(Running(), before);
        EXPECT_EQ(RollBack(by, 1), 0u);
        EXPECT_EQ(Running(), before);
    }
}

TEST_F(SharedSystems, AChosenStartupFileIsTheBoards)
{
    ASSERT_EQ(SaveForNextStart(0, "old.cfg"), 0u);
    // Tells the two files apart, as it is in new.cfg but not in old.cfg. If system 5 chose only
    // for itself, the board would start from new.cfg and show this port.
    ASSERT_EQ(Configure(0, {"port later"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "new.cfg"), 0u);
    User five(*this, false, {.vs = FIVE});
    EXPECT_EQ(Ask(five.Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
    Restart();
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("vscontainer 5"), Not(HasSubstr("port later"))));
}

// Its users go on until the commit. Nothing that they add meanwhile stays behind.
TEST_F(SharedSystems, ADeletionIsBegunAnewWhenTheSystemHasGrown)
{
    for (const uint32_t vs : {RED, FIVE}) {
        const std::string deletion = "undo vscontainer " + std::to_string(vs);
        User root(*this, Host().Line());
        ASSERT_EQ(Configure(vs, {Vlan(vs, 1)}), 0u);
        ASSERT_EQ(root.Edit(deletion), 0u);
        // The deletion was edited when only the first vlan was there. This one makes it outdated,
        // and its commit has to fail as a whole, without removing the first.
        ASSERT_EQ(Configure(vs, {Vlan(vs, 2)}), 0u);
        EXPECT_NE(root.Commit(), 0u);
        EXPECT_THAT(Running(), testing::AllOf(HasSubstr(Vlan(vs, 1)), HasSubstr(Vlan(vs, 2))));
        ASSERT_EQ(root.Discard(), 0u);
        ASSERT_EQ(root.Edit(deletion), 0u);
        EXPECT_EQ(root.Commit(), 0u);
        EXPECT_THAT(Running(), Not(HasSubstr("vlan " + std::to_string(vs))));
        root.End();
    }
}

// A commit, a rollback and the end of a trial may take away the system in which somebody has asked for them. He is
// answered, and nobody is held up.
TEST_F(SharedSystems, OneCanBeDeletedFromWithin)
{
    enum Way { DELETE, ROLL_BACK, ABORT };
    for (const Way way : {DELETE, ROLL_BACK, ABORT}) {
        SCOPED_TRACE(way);
        User root(*this);
        ASSERT_EQ(root.Edit("vscontainer 7 name seven state 1"), 0u);
        // The trial is named so that a session other than root's can abort it. System 7 exists
        // only through this commit, so taking the commit back removes the system just as a
        // deletion does.
        const board::Session::CommitWish plain, trial{.kind = 3, .trialSeconds = 60, .persist = "t"},
            abort{.kind = 2, .persistId = "t"};
        ASSERT_EQ(Ask(root.Session().Commit(way == ABORT ? trial : plain), MINUTE_MS).result, 0u);
        User seven(*this, false, {.vs = 7, .userGroup = 1}), neighbour(*this, false, {.vs = 7});
        ASSERT_EQ(way == DELETE ? seven.Edit("undo vscontainer 7") : 0, 0u);
        const board::Session::Earlier earlier{.commits = 1};
        const board::Reply reply = Ask(way == ROLL_BACK ? seven.Session().Rollback(earlier)
                                                        : seven.Session().Commit(way == ABORT ? abort : plain),
                                       MINUTE_MS);
        EXPECT_EQ(reply.result, 0u);
        EXPECT_THAT(Running(), Not(HasSubstr("vscontainer 7")));
        // The session that asked is still there to be ended, while that of the neighbour, who only
        // sat in the system, went with it.
        EXPECT_EQ(seven.End(), 0u);
        EXPECT_FALSE(DEP_GetSessionCB(neighbour.Id()));
        root.End();
        // A lock left behind would make these commits fail. Their numbers follow way, so each
        // round changes something.
        EXPECT_EQ(Configure(0, {"port after" + std::to_string(way)}), 0u);
        EXPECT_EQ(Configure(SIX, {Vlan(SIX, 30 + way)}), 0u);
    }
}

} // namespace
