// Virtual systems beside a standby.
#include <fstream>
#include <string>
#include <unistd.h>

#include "board/host/holdings.h"
#include "board/partner/upgrade_service.h"
#include "session/session.h"
#include "tests/fixture/model.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/reset.h"

namespace
{

using testing::HasSubstr;

// Runs virtual systems on a pair of boards and checks that the standby holds the same
// configuration, files and checkpoints, and can go on with them. Fill brings the standby up to
// date, SwitchOver lets the other board serve while the test's board follows, and TakeOver gives
// the work back to the test's board. A test that commits between these calls decides by their
// order whether a change travels in the batch or one by one. Alike compares the two boards, while
// Running shows the configuration of the test's board.
class VirtualPair : public WithVirtualSystems<BoardPair>
{
protected:
    void SetUp() override
    {
        BoardPair::SetUp();
        // Number 0 is the board itself. It has a startup file from the beginning, while a virtual
        // system has none until a test saves one.
        ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    }
    // The test's board becomes the standby.
    void Serve(const std::string &commands) { EXPECT_EQ(AskOther(commands), "") << commands; }
};

TEST_F(VirtualPair, TheyAreMadeAndLivedInOnBothBoards)
{
    Fill();
    CreateRedAndBlue();
    EXPECT_TRUE(Alike());
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // Committed behind the save, so red.cfg lacks vlan 3 3. The other board must come up with it
    // all the same.
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    ASSERT_EQ(RollBack(BLUE, 1), 0u);
    EXPECT_TRUE(Alike());
    const std::string before = Running();

    StartOtherAlone();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
    EXPECT_TRUE(HasFileWith(folder, "home/VS_red/red.cfg"));
    User red(*this, false, {.vs = RED});
    // Checkpoint 0 is the state behind red's first commit, which held vlan 3 1 alone. Reaching it
    // shows that the checkpoints came over too, and not just what runs.
    EXPECT_EQ(Ask(red.Session().Rollback({.id = "0"}), MINUTE_MS).result, 0u);
    EXPECT_EQ(Running(RED), "vlan 3 1\n");
}

// Unlike in the test above, both systems exist before Fill, so the standby gets them in the batch.
// The other board then commits and rolls back, and the test's board has to carry on from there.
TEST_F(VirtualPair, TheyComeWithTheBatchAndGoOnAfterASwitchOver)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    Fill();
    SwitchOver();
    EXPECT_EQ(AskOther("enter red\ndisplay"), "vlan 3 1\nvlan 3 2 descr red\nvlan 3 3\n");
    Serve("vlan 3 4\ncommit\nenter blue\nrollback last 1\nenter root");
    EXPECT_TRUE(Alike());
    TakeOver();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(BLUE), "vlan 4 1\n");
    // The two steps undo vlan 3 4, committed on the other board, and vlan 3 3, committed on this
    // one before the switch. The history therefore has to run on across the change of boards.
    EXPECT_EQ(RollBack(RED, 2), 0u);
    EXPECT_EQ(Running(RED), "vlan 3 1\nvlan 3 2 descr red\n");
}

// The parameter says whether the board is alone. Alone, it starts the upgrade and restarts; with a
// standby, the upgrade is confirmed and followed by a take-over.
class UpgradedPair : public VirtualPair, public testing::WithParamInterface<bool>
{
};

TEST_P(UpgradedPair, KeepsThemAndAllThatTheyHaveCommitted)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    // By now red runs vlan 3 3, which its startup file lacks. A start behind the upgrade that
    // replayed red.cfg would differ from this text.
    const std::string before = Running();
    const std::vector<std::string> product = NextProduct(models);
    const bool isAlone = GetParam();
    if (!isAlone)
        Fill();
    ASSERT_EQ(Ask(OrderUpgrade(Agent(), board::UpgradeOrder::START, product), 10 * MINUTE_MS).result, 0u);
    if (isAlone) {
        Restart();
    } else {
        ASSERT_EQ(Ask(OrderUpgrade(Agent(), board::UpgradeOrder::CONFIRM), 10 * MINUTE_MS).result, 0u);
        TakeOver();
    }
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
    // Joining the results with | lets one assertion cover both commits, as it is 0 only if both
    // are. They are made behind the upgrade and have to outlast one more restart.
    ASSERT_EQ(Configure(0, {"mirror port0 to port1"}) | Configure(RED, {"vlan 3 4"}), 0u);
    const std::string after = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), after);
}

INSTANTIATE_TEST_SUITE_P(AloneOrNot, UpgradedPair, testing::Bool());

// With more of them than the model allows, nobody else would find a place for a session.
TEST_F(VirtualPair, NoUpgradeTakesTheirPlacesAway)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    EXPECT_EQ(Ask(OrderUpgrade(Agent(), board::UpgradeOrder::START, NextProduct()), MINUTE_MS).result,
              CFG_ERR_MIM_INVALIDATA);
}

// The other board serves here, so what is checked on the test's board is what a standby makes of
// the commands it is told of. State 2 stops a virtual system and state 1 lets it run.
TEST_F(VirtualPair, TheStandbyFollowsStopResumeAndDelete)
{
    CreateRedAndBlue();
    Fill();
    SwitchOver();
    Serve("vscontainer 3 state 2\nvscontainer 4 state 2\ncommit");
    EXPECT_EQ(StateOf(RED), CFG_VS_STOPPED);
    Serve("vscontainer 3 state 1\ncommit");
    EXPECT_EQ(StateOf(RED), CFG_VS_RUNNING);
    Serve("undo vscontainer 3\ncommit");
    EXPECT_EQ(CFG_GetRealVrCtrlCB(0, RED, Local()), nullptr);
    EXPECT_FALSE(HasFileWith(folder, "VS_red"));
    // The number is used again under another name. The folder of red must be gone by then, and
    // pink starts with one of its own.
    Serve("vscontainer 3 mode 1 name pink state 1\ncommit");
    EXPECT_TRUE(Alike());

    TakeOver();
    board::Session session(Agent());
    // Blue was stopped on the other board and not resumed, so it refuses sessions on this one too
    // after the take-over.
    EXPECT_EQ(Wait(session.Open({.vs = BLUE})), CFG_ERR_SYSTEM_NOT_READY);
    EXPECT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    EXPECT_EQ(Running(RED), "vlan 3 9\n");
    // The checkpoints of pink begin at 0 again in its own folder, although red had some under the
    // same number.
    EXPECT_TRUE(HasFileWith(folder, "home/VS_pink/$_checkpoint/0.chk"));
}

// It comes back with the files of one that has gone meanwhile, and of another one under the same number.
TEST_F(VirtualPair, AStandbyThatWasAwayKeepsNothingStale)
{
    CreateRedAndBlue();
    Fill();
    KillStandby();
    ASSERT_EQ(Configure(0, {"undo vscontainer 3", "undo vscontainer 4"}), 0u);
    // Number 4 is now pink instead of blue, and number 3 is nobody's. The standby thus comes back
    // with one folder whose number is free and one whose number belongs to another name.
    ASSERT_EQ(Create(BLUE, "pink"), 0u);
    Fill();
    Pass(2000);
    EXPECT_TRUE(Alike());
    EXPECT_FALSE(HasFileWith(other.Folder(), "VS_red") || HasFileWith(other.Folder(), "VS_blue"));
}

// Its name comes back under another number.
TEST_F(VirtualPair, AFileOfADeletedOneIsNotThatOfItsNamesake)
{
    // The namesake will live in the same folder, home/VS_red, so its name alone cannot tell the
    // standby that the red.cfg lying there belonged to number 3. The new red has number 5 and no
    // startup file.
    CreateRedAndBlue();
    Fill();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    KillStandby();
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    ASSERT_EQ(Create(5, "red"), 0u);
    Fill();
    EXPECT_TRUE(Alike());
    EXPECT_FALSE(HasFileWith(other.Folder(), "red.cfg"));
}

TEST_F(VirtualPair, AStandbyHasBothCopiesOfAFileThatWaits)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // A configuration written by hand that does not mention red. Once the board starts from it,
    // red.cfg is a file without its owner, which still has to reach the standby in both areas.
    std::ofstream(Real("home/foreign.cfg")) << "#\nport foreign\n#\n";
    {
        User user(*this);
        Ask(user.Session().SetStartup("foreign.cfg"), MINUTE_MS);
    }
    Restart();
    Fill();
    for (const char *area : {"run", "runbak"})
        EXPECT_TRUE(std::filesystem::exists(other.Folder() + "/qebv8/os/" + area + "/home/VS_red/red.cfg")) << area;

    // Also while one without files of its own has the number.
    KillStandby();
    // The disk of the standby is emptied, so whatever it has afterwards came with the new fill.
    std::filesystem::remove_all(other.Folder());
    // Without mode 1, green has no files of its own. It takes red's number but must not cause
    // red.cfg to be left out.
    ASSERT_EQ(Configure(0, {"vscontainer 3 name green state 1"}), 0u);
    Fill();
    EXPECT_TRUE(HasFileWith(other.Folder(), "red.cfg"));
}

TEST_F(VirtualPair, AMergedSectionIsInTheStandbysFileToo)
{
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1", "vlan 5 1"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    Fill();
    // This is committed behind the save, so all.cfg can hold vlan 5 2 only through SaveSection,
    // which renews the section of number 5 in the existing file.
    ASSERT_EQ(Configure(0, {"vlan 5 2"}), 0u);
    {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().SaveSection("all.cfg", 5), MINUTE_MS).result, 0u);
    }
    EXPECT_TRUE(Alike());
    StartOtherAlone();
    // Starting from the text shows what the file on the other board's disk really holds, as the
    // standby's copy of the running configuration would hide a section that was not merged.
    RestartFromText();
    EXPECT_THAT(Running(), HasSubstr("vlan 5 2"));
}

// The pair holds the commands that are typed and what red must run afterwards, beyond vlan 3 1 and
// vlan 3 2.
class VirtualPairAtWork : public VirtualPair, public testing::WithParamInterface<std::pair<const char *, const char *>>
{
};

// Meanwhile locks come and go in the first virtual system, which is no part of that work.
TEST_P(VirtualPairAtWork, TheBoardThatTakesOverFinishesIt)
{
    const auto [work, result] = GetParam();
    CreateRedAndBlue();
    Fill();
    SwitchOver();
    Serve("enter red\nvlan 3 3\ncommit");
    // Type does not wait for the answer as Serve does. The steps below can therefore stop in the
    // middle of the work, as soon as a session is in the state COMMIT_EFFECT.
    other.Type(work);
    StepUntil([] {
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.usState == CFG_SESSION_STATE_COMMIT_EFFECT)
                return true;
        return false;
    });
    TakeOver();
    // The counter reaches 0 when the session that was taken over has ended. The commit at the end
    // then shows that it has left no lock behind.
    EXPECT_TRUE(Run([&] { return Local()->UserSsnCounter == 0; }, MINUTE_MS)) << board::Holdings();
    EXPECT_EQ(Running(RED), std::string("vlan 3 1\nvlan 3 2 descr red\n") + result);
    EXPECT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
}

// Red has no configuration until the commit that is interrupted, so there is no earlier state of
// its own beyond an empty one to return to.
TEST_F(VirtualPair, TheFirstCommitOfOneCanBeTakenBackByTheBoardThatFinishesIt)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    Fill();
    SwitchOver();
    other.Type("enter red\nvlan 3 1\ncommit");
    StepUntil([] {
        // The session must belong to red, since a commit of another virtual system in the same
        // state would end the stepping too early.
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.uiVrId == RED && session.usState == CFG_SESSION_STATE_COMMIT_EFFECT)
                return true;
        return false;
    });
    TakeOver();
    // Both conditions are needed: without a session the counter is 0 as well, and the text tells
    // that the commit has really been finished.
    ASSERT_TRUE(Run([&] { return Local()->UserSsnCounter == 0 && Running(RED) != ""; }, MINUTE_MS));
    ASSERT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
    // The two steps are vlan 3 2 and the commit that the board finished after the take-over. If
    // that one had no checkpoint, vlan 3 1 could not be taken back.
    EXPECT_EQ(RollBack(RED, 2), 0u);
    EXPECT_EQ(Running(RED), "");
}

// Red has vlan 3 3 when the work begins. The commit adds vlan 3 4, so both lines follow; the
// rollback undoes vlan 3 3, so nothing does.
INSTANTIATE_TEST_SUITE_P(, VirtualPairAtWork,
                         testing::Values(std::pair("vlan 3 4\ncommit", "vlan 3 3\nvlan 3 4\n"),
                                         std::pair("rollback last 1", "")));

// The parameter says whether the pair is upgraded before the other board starts on its own.
class LateStandby : public VirtualPair, public testing::WithParamInterface<bool>
{
};

// Also when an upgrade has let the numbers of the configuration begin anew.
TEST_P(LateStandby, ReplaysNoFileOverLaterCommits)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u); // notes another checksum for red than that of its file
    Fill();
    const std::string before = Running();
    if (GetParam()) {
        for (const board::UpgradeOrder order : {board::UpgradeOrder::START, board::UpgradeOrder::CONFIRM})
            ASSERT_EQ(Ask(OrderUpgrade(Agent(), order), 10 * MINUTE_MS).result, 0u);
    }
    // red.cfg ends at vlan 3 2. If the late board replayed it, vlan 3 3 would be lost and the text
    // would differ.
    StartOtherAlone();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

INSTANTIATE_TEST_SUITE_P(UpgradedOrNot, LateStandby, testing::Bool());

// Both startup files are saved before the upgrade and vlan 3 3 is committed after it. The restart
// must prefer the commit to red.cfg, although the commit comes from a board that has just taken
// over.
TEST_F(VirtualPair, CommitsBehindAnUpgradeOutlastTheNextStart)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    Fill();
    for (const board::UpgradeOrder order : {board::UpgradeOrder::START, board::UpgradeOrder::CONFIRM})
        ASSERT_EQ(Ask(OrderUpgrade(Agent(), order), 10 * MINUTE_MS).result, 0u);
    TakeOver();
    ASSERT_TRUE(ComesToRun(RED));
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    const std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(), before);
}

TEST_F(VirtualPair, ASaveOfAllBringsTheFileOfEachToTheStandby)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u); // blue has no startup file
    Fill();
    User user(*this);
    // SaveAll gives a file to blue as well, which had none. The standby needs that new file
    // besides the renewed red.cfg for both to be alike.
    ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
    EXPECT_TRUE(Alike());
}

// Edits of one stage have no checkpoint yet, and only the board that is gone knew of them.
TEST_F(VirtualPair, ARollbackAfterATakeOverTakesNothingAwayForGood)
{
    CreateRedAndBlue();
    Fill();
    for (const auto &[vs, line] : {std::pair(0u, "port port1 descr late"), std::pair(RED, "vlan 3 1 descr late")}) {
        // A user of one stage has each edit take effect without a commit, which is why the loop
        // never calls Commit.
        User atOnce(*this, true, {.vs = vs});
        EXPECT_EQ(atOnce.Edit(line), 0u);
    }
    SwitchOver();
    TakeOver();
    for (uint32_t vs : {0u, RED}) {
        const std::string before = Running(vs);
        EXPECT_THAT(before, HasSubstr("late"));
        // The first rollback removes the late edit and the second one undoes that rollback. This
        // works only if the edit was given a checkpoint before it was taken away.
        EXPECT_EQ(RollBack(vs, 1), 0u);
        EXPECT_THAT(Running(vs), testing::Not(HasSubstr("late")));
        EXPECT_EQ(RollBack(vs, 1), 0u);
        EXPECT_EQ(Running(vs), before);
    }
}

// The trial would last 600 seconds and is still running when its board goes. Neither red, whose
// trial it was, nor blue may be kept from committing, and the save of all must go through as well.
TEST_F(VirtualPair, ATakeOverDuringATrialLeavesEachFreeToCommitAndSave)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    Fill();
    SwitchOver();
    AskOther("enter red\nvlan 3 3\ncommit trial 600");
    ASSERT_THAT(Running(RED), HasSubstr("vlan 3 3"));
    TakeOver();
    Pass(5000);
    EXPECT_EQ(Configure(BLUE, {"vlan 4 4"}), 0u);
    EXPECT_EQ(Configure(RED, {"vlan 3 4"}), 0u);
    {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
    }
    const std::string before = Running();
    RestartFromText();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

// The standby notes it as one whose start is still to come, and while it has such a note it refuses saves.
TEST_F(VirtualPair, OneThatIsMadeStoppedIsSoOnBothBoardsAndHoldsNoSaveUpAfterATakeOver)
{
    Fill();
    SwitchOver();
    // Number 5 has mode 1 and number 6 has not, so a stopped system with files of its own and one
    // that shares the board's are both covered.
    AskOther("vscontainer 5 mode 1 name green state 2\nvscontainer 6 name shared state 2\ncommit");
    ASSERT_TRUE(Run(DEP_IsBuildrunHaVRExist, MINUTE_MS));
    EXPECT_TRUE(Run([] { return StateOf(6) == CFG_VS_STOPPED; }, MINUTE_MS));
    TakeOver();
    EXPECT_EQ(Configure(0, {"vscontainer 7 name other state 2"}), 0u);
    EXPECT_EQ(StateOf(7), CFG_VS_STOPPED);
    EXPECT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
}

// The parameter names what befalls red while the standby is away: it is resumed, reset, or deleted
// and made again under the same number and name but with another startup file.
class VirtualPairInAFill : public VirtualPair, public testing::WithParamInterface<const char *>
{
protected:
    void Change()
    {
        const std::string how = GetParam();
        if (how == "Resumed") {
            ASSERT_EQ(Configure(0, {"vscontainer 3 state 1"}), 0u);
        } else if (how == "Reset") {
            ASSERT_EQ(Reset(RED), 0u);
        } else {
            ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
            ASSERT_EQ(Create(RED, "red"), 0u);
            ASSERT_EQ(SaveForNextStart(RED, "again.cfg"), 0u);
        }
        ASSERT_TRUE(ComesToRun(RED));
    }
};

// The standby learns of it with its copy. Whatever it took for a start of its own would be made up for, from the
// startup file, when it takes over much later.
TEST_P(VirtualPairInAFill, WhatHappensCostsNoLaterCommit)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    // Red can be resumed only if it was stopped before, and this has to be part of what the
    // standby was first filled with.
    if (GetParam() == std::string("Resumed")) {
        ASSERT_EQ(Configure(0, {"vscontainer 3 state 2"}), 0u);
    }
    Fill();
    PLT_HaRenewStandby();
    // Waits until the standby counts as absent, so that the change falls into the time before its
    // new copy is complete.
    StepUntil([&] { return !HasStandby(); });
    Change();
    ASSERT_TRUE(Run([&] { return HasStandby(); }, 30 * MINUTE_MS));
    Pass(10000);
    // red.cfg and again.cfg both lack vlan 3 7. If either board made up for a start it thinks it
    // has missed, the line would vanish behind the switch.
    ASSERT_EQ(Configure(RED, {"vlan 3 7"}), 0u);
    const std::string before = Running(RED);
    SwitchOver();
    Pass(10000);
    EXPECT_EQ(AskOther("enter red\ndisplay"), before);
    EXPECT_EQ(Running(RED), before);
}

// The values serve as the names of the tests too, so a new one may hold letters and digits only.
INSTANTIATE_TEST_SUITE_P(, VirtualPairInAFill, testing::Values("Resumed", "Reset", "MadeAgain"),
                         [](const auto &info) { return info.param; });

// Red is reset while it has no startup file; red.cfg comes later. The standby must not take the
// reset for one still to be done and replay red.cfg, which would cost vlan 3 2.
TEST_F(VirtualPair, AResetBeforeTheFirstSaveCostsNoLaterCommit)
{
    Fill();
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Reset(RED), 0u);
    Pass(MINUTE_MS);
    ASSERT_TRUE(ComesToRun(RED));
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
    SwitchOver();
    Pass(10000);
    EXPECT_EQ(AskOther("enter red\ndisplay"), "vlan 3 2\n");
}

class VirtualPairReset : public VirtualPair, public testing::WithParamInterface<uint32_t>
{
    // The parameter goes into the model, which decides whether a reset replaces the configuration
    // or rolls it back.
    std::string MoreModel() const override { return "row cfgpolicy 1=45 2=" + std::to_string(GetParam()); }

protected:
    void SetUp() override
    {
        VirtualPair::SetUp();
        CreateRedAndBlue();
        ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        saved = Running(RED);
        // One record is changed and one is added behind the save, so a reset has both to restore
        // and to delete.
        ASSERT_EQ(Configure(RED, {"vlan 3 1 descr new", "vlan 3 9"}), 0u);
        Fill();
    }
    std::string saved;
};

TEST_P(VirtualPairReset, ReachesTheStandby)
{
    User red(*this, false, {.vs = RED});
    ASSERT_EQ(Reset(RED), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), saved);
    EXPECT_TRUE(Alike());
    SwitchOver();
    Serve("enter red\nvlan 3 5\ncommit\nrollback last 1");
    EXPECT_EQ(Running(RED), saved);
}

// The active board dies as soon as the standby knows what is left to do.
TEST_P(VirtualPairReset, IsFinishedByTheBoardThatTakesOver)
{
    SwitchOver();
    board::Session session(Agent()); // it reaches the active board
    ASSERT_EQ(Wait(session.Open({}), MINUTE_MS), 0u);
    // The lambda has no captures, so the coroutine depends on nothing but the session it is given,
    // which lives to the end of the test. The task is kept and not waited for, as the board that
    // should answer dies.
    const board::Task<uint32_t> reset = [](board::Session &session) -> board::Task<uint32_t> {
        board::Reply reply = co_await session.Reset(RED);
        co_return reply.result;
    }(session);
    // The two ways of reset show themselves differently on the standby: the rollback by the reset
    // mode it has been told, the replacement by the state RESTORING.
    const auto isKnown = [] {
        return GetParam() == CFG_VS_RESET_ROLLBACK ? DEP_VsResetModeGet(0, RED) == CFG_VS_RESET_ROLLBACK
                                                   : StateOf(RED) == CFG_VS_RESTORING;
    };
    // At most 20000 rounds, with a sleep of a millisecond when there was nothing to step, so a
    // reset that never becomes known fails the test instead of hanging it.
    for (int patience = 20000; !isKnown();) {
        ASSERT_GT(--patience, 0);
        if (!PLT_Step())
            usleep(1000);
    }
    TakeOver();
    // The text alone would not do: the mode falls back to 0 when the reset is over, and a commit
    // before that could meet it halfway.
    EXPECT_TRUE(Run([&] { return Running(RED) == saved && !DEP_VsResetModeGet(0, RED); }, MINUTE_MS)) << Running(RED);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
    EXPECT_EQ(Running(RED), saved + "vlan 3 5\n");
}

INSTANTIATE_TEST_SUITE_P(, VirtualPairReset, testing::Values(CFG_VS_RESET_REPLACE, CFG_VS_RESET_ROLLBACK));

} // namespace
