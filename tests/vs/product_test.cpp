// The product with virtual systems, on one board.
#include <dlfcn.h>
#include <fstream>
#include <numeric>

#include "board/language/configuration_file.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/rollback/rollback.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/integrity.h"
#include "file/startup/point_base.h"
#include "file/startup/restore_startup.h"
#include "file/startup/startup_table.h"
#include "frame/state/configuration_id.h"
#include "ha/smoothing/smoothing_action.h"
#include "platform/depository/system_state.h"
#include "platform/log/alarm.h"
#include "platform/model/point.h"
#include "query/action.h"
#include "query/long_action.h"
#include "restore/source/chain.h"
#include "session/config_init_all.h"
#include "session/lock/lock_config.h"
#include "session/lock/startup_lock.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/virtual_systems.h"

// Tries the product with virtual systems on one simulated board: separation of their sessions and
// files, saves, starts, rollbacks, resets and deletion. Most tests make red as number 3 and blue
// as number 4, commit something behind a save, note Running() and compare it after a restart.
// Restart keeps the databases and RestartFromText goes by the startup files, so the order of
// saves, commits and starts decides which source has to win. Commits that meet are driven as tasks
// side by side. This variable moves the clock for each line that CMF_GetLine reads, which makes a
// slow disk.
static thread_local uint32_t msForALine;

// This program's own stands in front of the platform's.
uint32_t CMF_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd)
{
    // RTLD_NEXT finds the definition that comes behind this program's own in the search order. A
    // plain call by name would end up here again.
    static const auto read = reinterpret_cast<decltype(&CMF_GetLine)>(dlsym(RTLD_NEXT, "CMF_GetLine"));
    if (msForALine)
        PLT_ClockMove(msForALine);
    return read(pFile, szLine, uiSize, puiEnd);
}

namespace
{

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

std::string Text(const std::string &path)
{
    // A read that fails marks the test as failed but does not end it, so the caller's own
    // expectation is evaluated as well.
    std::string text;
    EXPECT_EQ(board::ReadTextFile(path, text), 0u) << path;
    return text;
}

TEST_F(VirtualSystems, ComplexCommandsAndTemporaryTablesAreCommitted)
{
    // The trunk command creates ports, of which t-2 is looked for. The lease is told to the
    // application but belongs to a temporary table, so it must not appear in the running
    // configuration.
    EXPECT_EQ(Configure(0, {"trunk t count 2", "lease 1 seconds 5", "account 0 ann password hush"}), 0u);
    EXPECT_THAT(Running(), AllOf(HasSubstr("port t-2"), HasSubstr("password hush"), Not(HasSubstr("lease"))));
    EXPECT_THAT(Host().App().Told(), testing::Contains("create lease 1 5"));
}

TEST_F(VirtualSystems, EachHasItsOwnTextFileAndNotices)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Create(BLUE, "blue"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 20"}), 0u);
    EXPECT_THAT(Host().App().Told(), testing::Contains(testing::StartsWith("create vlan 4 20")));
    // The refused commit must leave nothing behind: the display of red below still has vlan 3 10
    // without a speed.
    EXPECT_NE(Configure(RED, {"vlan 3 10 speed 999999"}), 0u); // which the application refuses
    EXPECT_EQ(User(*this, false, {.vs = RED}).Display(), "vlan 3 10\r\n");
    EXPECT_THAT(User(*this).Display(), AllOf(HasSubstr("vscontainer 4"), Not(HasSubstr("vlan"))));
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    // The file of blue holds lines of blue alone, neither red's nor the board's ports.
    EXPECT_THAT(Text("home/VS_blue/blue.cfg"),
                AllOf(HasSubstr("vlan 4 20"), Not(HasSubstr("vlan 3")), Not(HasSubstr("port"))));
}

TEST_F(VirtualSystems, ASessionChangesNothingOfAnother)
{
    CreateRedAndBlue();
    const std::string before = Running();
    // The first seven try from red to change blue, the board or another's settings; the last two
    // try from the board to change what is red's. Each must fail at the edit itself.
    const struct {
        uint32_t vs;
        const char *line;
    } CASES[] = {{RED, "vlan 4 1 descr mine"},
                 {RED, "vlan 4 9"},
                 {RED, "undo vlan 4 1"},
                 {RED, "vlan 0 9"},
                 {RED, "port port1 mtu 99"},
                 {RED, "undo vscontainer 4"},
                 {RED, "sysname 0 name mine"},
                 {0, "undo vlan 3 1"},
                 {0, "vlan 3 9"}};
    for (const auto &[vs, line] : CASES) {
        User user(*this, true, {.vs = vs});
        EXPECT_NE(user.Edit(line), 0u) << line;
        user.End();
    }
    EXPECT_EQ(Running(), before);
    // The second argument is the place from which the reset is asked for. To a session of red,
    // blue does not exist.
    EXPECT_EQ(Reset(BLUE, RED), CFG_ERR_LRVR_NOT_EXSIT);

    User red(*this, false, {.vs = RED});
    // The session belongs to red but the record names blue and asks for the whole configuration.
    // Whether the save is refused is left open; no file may appear at blue's, and one at red's may
    // hold nothing of blue.
    CFG_SAVE_REC save{.szFileName = "stolen.cfg", .ucSaveStartup = 1, .ucWholeConfig = 1, .uiVrId = BLUE};
    Ask(red.Session().Act(CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM), MINUTE_MS);
    EXPECT_FALSE(HasFileWith(folder, "VS_blue/stolen"));
    std::string text;
    board::ReadTextFile("home/VS_red/stolen.cfg", text);
    EXPECT_THAT(text, Not(HasSubstr("vlan 4")));
}

TEST_F(VirtualSystems, CommitsTrialsAndRollbacksGoSideBySide)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    User red(*this, false, {.vs = RED}), blue(*this, false, {.vs = BLUE});
    ASSERT_EQ(blue.Edit("vlan 4 3"), 0u);
    ASSERT_EQ(red.Edit("vlan 3 3"), 0u);
    // Kind 3 is a trial commit, which is taken back by itself when the 60 seconds are over unless
    // it is confirmed.
    ASSERT_EQ(red.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    // The edit of blue is still uncommitted, so blue equals its startup file until the commit
    // below. The trial of red must not count as a change of blue.
    EXPECT_TRUE(CFG_VsConfigIsSame2NextStartup(0, BLUE, Local()));
    EXPECT_EQ(blue.Commit(), 0u);
    EXPECT_FALSE(CFG_VsConfigIsSame2NextStartup(0, BLUE, Local()));
    EXPECT_NE(Configure(0, {"undo vscontainer 3"}), 0u); // not in the middle of its trial
    EXPECT_TRUE(Run([] { return Running(RED) == "vlan 3 1\nvlan 3 2 descr red\n"; }, 2 * MINUTE_MS));
    // The three steps are the end of the trial, the trial, and the commit of vlan 3 2, which
    // leaves vlan 3 1.
    EXPECT_EQ(RollBack(RED, 3), 0u); // the trial and its end count, too
    EXPECT_EQ(Running(RED), "vlan 3 1\n");
    EXPECT_EQ(Running(BLUE), "vlan 4 1\nvlan 4 2 descr blue\nvlan 4 3\n");

    std::vector<std::string> pages;
    ASSERT_EQ(Wait(blue.Session().Query(pages, CFG_CLASS_CFG_DIFF, {})), 0u);
    // The pages are joined before the search, so that it does not matter where one ends.
    const std::string history = std::accumulate(pages.begin(), pages.end(), std::string());
    EXPECT_THAT(history, AllOf(HasSubstr("vlan 4 3"), Not(HasSubstr("vlan 3 "))));
}

// Those without files of their own share the board's checkpoints, and so the edits that have none yet.
TEST_F(VirtualSystems, ARollbackKeepsWhatWasEditedInAnotherOne)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    // Neither has mode 1, so both share the board's checkpoints, unlike red.
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1", "vscontainer 6 name six state 1"}), 0u);
    // Three meetings of an edit and a rollback: the edit in five and the rollback of the board,
    // the other way round, and two that share the board's files.
    for (const auto &[edited, rolledBack, line] :
         {std::tuple(5u, 0u, "vlan 5 1"), {0u, 5u, "port later"}, {5u, 6u, "vlan 5 2"}}) {
        ASSERT_EQ(Configure(0, {"port port1 mtu " + std::to_string(2000 + edited + rolledBack)}), 0u);
        User atOnce(*this, true, {.vs = edited, .user = "snmp"});
        ASSERT_EQ(atOnce.Edit(line), 0u);
        const std::string before = Running();
        // The first rollback takes the edit away, the second undoes the first. The edit must have
        // been given a checkpoint in between, or the text before could not come back.
        EXPECT_EQ(RollBack(rolledBack, 1), 0u);
        EXPECT_THAT(Running(), Not(HasSubstr(line)));
        EXPECT_EQ(RollBack(rolledBack, 1), 0u);
        EXPECT_EQ(Running(), before) << line;
    }
}

TEST_F(VirtualSystems, WhoSharesTheBoardsFilesGoesBackToThem)
{
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1"}), 0u);
    const std::string before = Running();
    ASSERT_EQ(SaveForNextStart(0, "before.cfg"), 0u);
    ASSERT_EQ(Configure(5, {"vlan 5 8"}), 0u);
    User five(*this, false, {.vs = 5});
    // Five has no files of its own, so the name leads to the board's before.cfg. Going back to it
    // removes vlan 5 8.
    EXPECT_EQ(Ask(five.Session().Rollback({.file = "before.cfg"}), MINUTE_MS).result, 0u);
    EXPECT_EQ(Running(), before);
}

// The board's own commit waits for both, and those that come behind it wait for the board's.
TEST_F(VirtualSystems, CommitsThatMeetWaitForTheirTurn)
{
    CreateRedAndBlue();
    // The application refuses the first three in the end, so that nobody comes into conflict.
    const std::pair<uint32_t, const char *> EDITS[] = {{RED, "vlan 3 5 speed 999999"},
                                                       {BLUE, "vlan 4 5 speed 999999"},
                                                       {0, "vlan 0 5 speed 999999"},
                                                       {RED, "vlan 3 6"},
                                                       {BLUE, "vlan 4 6"}};
    // A list leaves its elements where they are when it grows. The tasks below go on working with
    // these sessions while others are added.
    std::list<User> users;
    std::vector<board::Task<board::Reply>> answers;
    for (const auto &[vs, line] : EDITS) {
        User &user = users.emplace_back(*this, true, board::Session::Description{.vs = vs});
        ASSERT_EQ(user.EndTransaction(), 0u);
        ASSERT_EQ(Ask(user.Session().Begin(true, 60)).result, 0u);
    }
    // The number of answers so far is the index of the edit, so each user gets the line of the
    // virtual system it was opened for. No answer is awaited until all five are on their way.
    for (User &user : users)
        answers.push_back(user.Session().Edit(EDITS[answers.size()].second));
    // The first three end in a successful rollback after the application's refusal, and the last
    // two go through, though they had to wait behind them.
    for (size_t i = 0; i < answers.size(); ++i)
        EXPECT_EQ(Wait(std::move(answers[i]), MINUTE_MS).result, i < 3 ? CFG_ERR_ROLLBACK_SUCCESS : CFG_OK)
            << EDITS[i].second;
    EXPECT_THAT(Running(), AllOf(HasSubstr("vlan 3 6"), HasSubstr("vlan 4 6"), Not(HasSubstr("speed"))));
}

// One of them would wait for the other's end, and go on when its user has given it up.
TEST_F(VirtualSystems, AnInitialisationAndATrialThatMeetAreNotBothBegun)
{
    const auto initialise = [](User &user) -> board::Task<uint32_t> {
        const CFG_INITALL_ACTION undo{0, 0, CFG_INITALL_ROLLBACK};
        const board::Reply reply = co_await user.Session().Act(CFG_ACTION_INIT_ALL, board::BytesOf(undo), 3);
        co_return reply.result;
    };
    const auto tryIt = [](User &user) -> board::Task<uint32_t> {
        const board::Session::CommitWish wish{.kind = 3, .trialSeconds = 600};
        const board::Reply reply = co_await user.Session().Commit(wish);
        co_return reply.result;
    };
    ASSERT_EQ(Create(RED, "red"), 0u);
    for (const bool isTrialFirst : {true, false})
        for (unsigned messages = 0; messages < 25 && !HasFailure(); ++messages) {
            SCOPED_TRACE(std::to_string(messages) + (isTrialFirst ? ", a trial first" : ""));
            // Gives red something to lose again, since an initialisation that succeeded in the
            // round before has emptied it.
            ASSERT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
            User careful(*this), other(*this, false, {.vs = RED});
            ASSERT_EQ(careful.Edit("port port1 mtu " + std::to_string(1600 + messages)), 0u);
            board::Task<uint32_t> first = isTrialFirst ? tryIt(careful) : initialise(other);
            for (unsigned taken = 0; taken < messages; ++taken)
                PLT_Step();
            board::Task<uint32_t> second = isTrialFirst ? initialise(other) : tryIt(careful);
            const uint32_t results[] = {Wait(std::move(first), MINUTE_MS), Wait(std::move(second), MINUTE_MS)};
            // One of the two must succeed; that both refuse each other would be a failure too.
            EXPECT_TRUE(!results[0] || !results[1]);
            // The result of the trial is at index 0 if it came first, otherwise at 1, which is the
            // value of !isTrialFirst. A trial that has begun is confirmed here, or it would still
            // run in the next round.
            if (!results[!isTrialFirst]) {
                EXPECT_EQ(careful.Commit({.kind = 2}), 0u);
            }
            // The other index belongs to the initialisation. Red is empty exactly when that one
            // succeeded.
            EXPECT_EQ(Running(RED).empty(), !results[isTrialFirst]);
            EXPECT_EQ(other.End() | careful.End(), 0u);
        }
}

// A reader of the whole board waits for the commit of any of them, and starves nobody.
TEST_F(VirtualSystems, AnApplicationThatFetchesItsObjectsWaitsForACommitOfOne)
{
    CreateRedAndBlue();
    User red(*this, true, {.vs = RED}), blue(*this, true, {.vs = BLUE});
    ASSERT_EQ(blue.EndTransaction(), 0u);
    ASSERT_EQ(Ask(blue.Session().Begin(true, 60)).result, 0u);
    board::Task<board::Reply> slow = red.Session().Edit("tunnel 3 1 delay 10");
    // The commit of red has to be under way still when the objects are asked for, or the test
    // would prove nothing about waiting.
    ASSERT_FALSE(Run([&] { return slow.Done(); }, 1000));
    board::Task<uint32_t> objects = Host().App().FetchObjects();
    EXPECT_FALSE(Run([&] { return objects.Done(); }, 5000));
    // Blue comes last, behind a reader that is itself waiting. It must get its turn as well, and
    // the reader must not be overtaken for ever.
    board::Task<board::Reply> late = blue.Session().Edit("vlan 4 7");
    EXPECT_EQ(Wait(std::move(slow), MINUTE_MS).result, 0u);
    EXPECT_EQ(Wait(std::move(objects), MINUTE_MS), 0u);
    EXPECT_EQ(Wait(std::move(late), MINUTE_MS).result, 0u);
}

TEST_F(VirtualSystems, ASaveOfAllNamesTheSessionThatHasLockedTheFileOfOne)
{
    CreateRedAndBlue();
    constexpr uint16_t KIND_OF_LOCK = 17;
    User blue(*this, false, {.vs = BLUE}), user(*this);
    // The lock message is put together by hand for the session of blue, as a lock on its startup
    // file.
    board::Writer lock(Agent().Id(), CFG_CFGI_LOCK_CONFIG, blue.Id(), Agent().NextTransNo());
    ASSERT_EQ(Ask(Agent().Ask(lock.Add(KIND_OF_LOCK, board::BytesOf(CFG_LOCK_KIND_STARTUP)).Take())).result, 0u);
    const board::Reply refusal = Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS);
    EXPECT_EQ(refusal.result, CFG_INFO_STARTUP_LOCKED);
    const std::vector<board::Information> told = board::InformationIn(*refusal.message);
    ASSERT_EQ(told.size(), 1u);
    // The number of the session stands behind the item and the block header, hence the offset of
    // both sizes. The refusal thereby names blue's session and not the one that saves.
    EXPECT_EQ(board::Number<uint16_t>(told[0], sizeof(CFGI_INFOCODE_ITEM) + sizeof(CFG_CFGI_BLOCK)), blue.Id());
    // The end of the session releases its lock, and the same save then succeeds.
    ASSERT_EQ(blue.End(), 0u);
    EXPECT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
}

class ManyVirtualSystems : public VirtualSystems
{
    // The test makes twenty virtual systems beside red, so the model is given a row with 32.
    std::string MoreModel() const override { return "row specvalue 1=0x08148002 2=32"; }
};

// The list of those that a commit has changed has an end.
TEST_F(ManyVirtualSystems, ACommitThatChangesTwentyCountsForAll)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    User user(*this);
    // Makes one edit for each number from 10 on, commits them together and returns by how much
    // red's configuration number has moved, although red is in none of the edits.
    const auto commitFor = [&](uint32_t count, const std::string &before, const std::string &behind) {
        for (uint32_t vs = 10; vs < 10 + count; ++vs)
            EXPECT_EQ(user.Edit(before + std::to_string(vs) + behind), 0u);
        const uint32_t id = DEP_VsConfigIDGet(0, RED);
        EXPECT_EQ(Ask(user.Session().Commit(), MINUTE_MS).result, 0u);
        return DEP_VsConfigIDGet(0, RED) - id;
    };
    commitFor(20, "vscontainer ", " state 1");
    // Ten changed systems fit into the list, so red's number stays. With twenty the list is too
    // short to name them, and the commit counts for red as well.
    EXPECT_EQ(commitFor(10, "vlan ", " 1"), 0u);
    EXPECT_EQ(commitFor(20, "vlan ", " 2"), 1u);
}

TEST_F(VirtualSystems, ANameThatCannotBeAFolderOfItsOwnIsRefused)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    User user(*this);
    // In turn: no name at all, a path separator, the parent folder, a wildcard, the name of an
    // existing one, and root.
    for (const char *name : {"", " name a/b", " name ..", " name r*", " name red", " name root"})
        EXPECT_NE(user.Edit(std::string("vscontainer 4 mode 1 state 1") + name), 0u) << name;
    // Both edits are accepted, as late is still free. Only the commit can notice that somebody
    // else has taken the name meanwhile, and then two must not remain either.
    for (const char *line : {"vscontainer 2 mode 1 name two state 1", "vscontainer 4 mode 1 name late state 1"})
        ASSERT_EQ(user.Edit(line), 0u) << line;
    ASSERT_EQ(Create(5, "late"), 0u); // by somebody else
    EXPECT_NE(user.Commit(), 0u);
    EXPECT_EQ(CFG_GetRealVrCtrlCB(0, 4, Local()), nullptr);
    EXPECT_FALSE(HasFileWith(folder, "VS_two"));
    // Cleaning up after the refused commit must spare the folder of the other late, which has the
    // very name that the commit wanted.
    for (const char *own : {"home/VS_red", "home/VS_late", "home/$_checkpoint/0.chk"})
        EXPECT_TRUE(HasFileWith(folder, own)) << own;
}

// It makes them by their numbers, and waits for those that have files of their own.
TEST_F(VirtualSystems, WhatNoStartCouldBringBackIsRefused)
{
    ASSERT_EQ(Create(BLUE, "blue"), 0u);
    User user(*this);
    // Number 3 comes before number 4, which already has this name, and has no mode 1. The name
    // must be refused without it too.
    EXPECT_NE(user.Edit("vscontainer 3 name blue state 1"), 0u);
    EXPECT_NE(user.Edit("vscontainer 0 mode 1"), 0u) << "the board would wait for itself";
    EXPECT_NE(user.Edit("vscontainer 0 name blue"), 0u);
    EXPECT_NE(user.Edit("vssystem 4 ls 1"), 0u) << "a start looks for it there";
}

// The startup file of the board, as text or as a database, and whether the board's databases are
// still there at the start.
struct StartFrom {
    const char *file;
    bool withDatabase;
};
class VirtualSystemsAgain : public VirtualSystems, public testing::WithParamInterface<StartFrom>
{
};

// "red_" has a name with which the files of an archive can be mistaken.
TEST_P(VirtualSystemsAgain, AreBackWithTheirCheckpoints)
{
    CreateRedAndBlue();
    ASSERT_EQ(Create(5, "red_"), 0u);
    ASSERT_EQ(Configure(5, {"vlan 5 5", "sysname 5 name fifth"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // Red and five save plain text and blue an archive, so both forms have to come back in the
    // same start.
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.zip"), 0u);
    ASSERT_EQ(SaveForNextStart(5, "a.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, GetParam().file), 0u);
    const std::string before = Running();
    // The second start goes by what the first one has left on the disk, so a restore that ran
    // correctly but stored something wrong shows up.
    for (int start = 0; start < 2; ++start) {
        GetParam().withDatabase ? Restart() : RestartFromText();
        ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE) && ComesToRun(5));
        EXPECT_EQ(Running(), before);
    }
    EXPECT_STREQ(CFG_VsHostNameGet(0, 5, Local()), "fifth");
    EXPECT_THAT(Text("home/VS_red/red.cfg"), HasSubstr("vlan 3 2"));
    EXPECT_THAT(Text("home/VS_red_/a.cfg"), HasSubstr("vlan 5 5"));
    // This is where a.cfg of red_ would land if its path were cut behind the shorter name red.
    EXPECT_FALSE(HasFileWith(folder, "VS_red/_a.cfg"));
    User blue(*this, false, {.vs = BLUE});
    EXPECT_EQ(Ask(blue.Session().Rollback({.id = "0"}), MINUTE_MS).result, 0u);
    EXPECT_EQ(Running(BLUE), "vlan 4 1\n");
}

INSTANTIATE_TEST_SUITE_P(, VirtualSystemsAgain,
                         testing::Values(StartFrom{"all.cfg", false}, StartFrom{"all.cfg", true},
                                         StartFrom{"all.dat", true}, StartFrom{"all.dat", false}));

TEST_F(VirtualSystems, WhatWasCommittedOrSavedLastSurvivesAPowerCut)
{
    // Red and blue are made behind this save and have no startup files yet, so the first restart
    // can bring them back only from what their commits have left.
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    CreateRedAndBlue();
    std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);

    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // Now red has a startup file that is older than its last commit, and blue still has none. Both
    // commits must survive, and red.cfg must not bring vlan 3 1 back.
    ASSERT_EQ(Configure(RED, {"undo vlan 3 1"}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 7"}), 0u);
    before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);

    ASSERT_EQ(Configure(RED, {"vlan 3 8"}), 0u);
    User user(*this);
    ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
    // SaveAll writes into the startup file that red already has; blue had none and gets one with
    // this name.
    EXPECT_THAT(Text("home/VS_blue/qebcfg.zip"), HasSubstr("vlan 4 7"));
    before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
    EXPECT_THAT(Text("home/VS_red/red.cfg"), HasSubstr("vlan 3 8"));
}

TEST_F(VirtualSystems, ComeWithATranslatedDatabase)
{
    SaveAll("all.cfg");
    const std::string before = Running();
    RestartFromText();
    // The variable is set for this one save and removed right after it, so that the later start
    // does not see it.
    setenv("PLT_CFG_TRANS", "1", 1);
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Save("cfgTransTarget.dat"), MINUTE_MS).result, 0u);
    unsetenv("PLT_CFG_TRANS");
    std::filesystem::copy(Real("home/cfgTransTarget.dat"), Real("data/app/cfgTransTarget.dat"));
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "all.cfg", Local()), 0u);
    RestartFromText();
    // Tells that the start really used the translated database. With the text alone the
    // configuration would be the same, and the comparison below would not notice.
    EXPECT_EQ(CFG_GetLrCtrlCB(0, 0, Local())->uiRestoreType, CFG_RESTORE_FROM_CFG2DB);
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

TEST_F(VirtualSystems, AnotherFileThatIsChosenTakesThePlaceOfWhatThereIs)
{
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    {
        User user(*this, false, {.vs = RED}); // another file is copied over the one that has what runs
        ASSERT_EQ(Ask(user.Session().Save("other.cfg"), MINUTE_MS).result, 0u);
    }
    // The file also holds lines of blue and of the board. Red's start may take vlan 3 77 from it
    // and nothing else.
    std::ofstream(Real("home/VS_red/other.cfg")) << "vlan 3 77\nvlan 4 77\nport port1 mtu 77\n";
    DEP_HMAC_RES check{};
    // The text was written by hand, so it needs a new check value before it can be chosen as a
    // startup file.
    ASSERT_EQ(DEP_AddHmac2CfgFile(Real("home/VS_red/other.cfg").c_str(), 0, &check), 0u);
    DEP_ClearHmacRecalRes(&check);
    User red(*this, false, {.vs = RED});
    ASSERT_EQ(Ask(red.Session().SetStartup("other.cfg"), MINUTE_MS).result, 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), "vlan 3 77\n");
    EXPECT_THAT(Running(), AllOf(Not(HasSubstr("4 77")), Not(HasSubstr("mtu 77"))));
    // The file was replayed once because it had been chosen. The next start must keep this commit
    // instead of replaying it again, and red then differs from its file.
    ASSERT_EQ(Configure(RED, {"vlan 3 78"}), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), "vlan 3 77\nvlan 3 78\n");
    EXPECT_FALSE(CFG_VsConfigIsSame2NextStartup(0, RED, Local()));

    // The reset has let the numbers begin anew, and those of older files tell nothing any more.
    ASSERT_EQ(Reset(RED), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    {
        User user(*this, false, {.vs = RED});
        ASSERT_EQ(Ask(user.Session().SetStartup("red.cfg"), MINUTE_MS).result, 0u);
    }
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), "vlan 3 1\nvlan 3 2 descr red\n");
}

// The board's database still names the file before it.
TEST_F(VirtualSystems, AFileThatIsChosenBehindItsSaveIsNotReplayedOverLaterCommits)
{
    // The condition is never met, so this just lets 1500 milliseconds go by.
    auto pass = [&] { Run([] { return false; }, 1500); };
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    pass();
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    ASSERT_EQ(SaveForNextStart(RED, "new.cfg"), 0u);
    pass();
    // Red is stopped while the board saves and starts, and resumed behind the start. Its own start
    // thus comes later than the board's and has to recognise new.cfg as already contained in what
    // it has.
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 2"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    pass();
    Restart();
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 1"}), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    ASSERT_EQ(Configure(RED, {"vlan 3 7"}), 0u);
    const std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(), before);
    User user(*this, false, {.vs = RED}); // the file is shown, too, though it lacks what was committed since
    std::string text;
    EXPECT_EQ(Wait(user.Session().Display(text, CFG_BUILDRUN_NEXT_STARTUP), MINUTE_MS), 0u);
    EXPECT_THAT(text, AllOf(HasSubstr("vlan 3 3"), Not(HasSubstr("vlan 3 7"))));
}

class ProductsChoice : public VirtualSystems
{
    std::string MoreModel() const override { return "row extpolicy 19=1"; }
};

TEST_F(ProductsChoice, NamesTheFileOfEach)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    const std::string file = Real("home/VS_red/given.cfg");
    std::ofstream(file) << "vlan 3 77\n";
    // The entries are separated by semicolons and counted from 0: the first is the board's file,
    // two are empty, and behind the third semicolon stands the one for number 3, which is red.
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, (Real("home/all.cfg") + ";;;" + file).c_str()), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    // Red has never saved a startup file, so this line can come only from the one that the product
    // has named.
    EXPECT_EQ(Running(RED), "vlan 3 77\n");
}

TEST_F(VirtualSystems, AStoppedOneTakesNoSessionsUntilItIsResumed)
{
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"autosave 3 interval 30 cyclic 1 cpu 100", "vlan 3 9"}), 0u);
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 2"}), 0u);
    // The refusal is checked once as it was stopped and once behind a restart, since the state has
    // to outlast that too.
    for (int start = 0; start < 2; ++start) {
        board::Session session(Agent());
        EXPECT_EQ(Wait(session.Open({.vs = RED})), CFG_ERR_SYSTEM_NOT_READY);
        if (!start)
            Restart();
    }
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 1"}), 0u);
    EXPECT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
    // The interval is 30 minutes. The timer must run again after the resumption and write the new
    // line into red.cfg within 32.
    EXPECT_TRUE(Run([] { return Text("home/VS_red/red.cfg").find("vlan 3 10") != std::string::npos; }, 32 * MINUTE_MS));
}

// The board's older database has more of red than its file had then, under that file's check sum.
TEST_F(VirtualSystems, AnOlderFileOfTheBoardGivesEachItsOwnStartupFile)
{
    CreateRedAndBlue();
    ASSERT_EQ(Configure(RED, {"vlan 3 11", "vlan 3 12", "vlan 3 13", "vlan 3 14", "vlan 3 15", "vlan 3 16"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    const std::string saved = Running(RED);
    // The database old.dat gets vlan 3 99, and red.cfg is then saved without it. The text of
    // red.cfg is the same as at its first save, so its check sum cannot tell that the database has
    // more.
    ASSERT_EQ(Configure(RED, {"vlan 3 99"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "old.dat"), 0u);
    ASSERT_EQ(Configure(RED, {"undo vlan 3 99"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(Configure(0, {"port new"}), 0u);
    ASSERT_EQ(Choose("old.dat"), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), saved);
    // Its text is kept as a whole, and not line by line.
    uint32_t uiBase = 0, uiLast = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, Local());
    // Six lines were added to red at once. Kept line by line they would make at least six entries,
    // so fewer than 6 means one text as a whole.
    EXPECT_LT(uiLast - uiBase, 6u);
    EXPECT_TRUE(DoesNextStartContinue(Local()));
    Restart();
    EXPECT_EQ(Running(RED), saved);
}

TEST_F(VirtualSystems, ASaveOfAllKeepsThemForAnyFileThatTheBoardStartsFrom)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "old.cfg"), 0u);
    // old.cfg still has blue running. Behind a start from it blue comes to run again, but with the
    // configuration that SaveAll has put into its own file.
    ASSERT_EQ(Configure(0, {"vscontainer 4 state 2"}), 0u);
    const std::string red = Running(RED), blue = Running(BLUE);
    User user(*this);
    ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Choose("old.cfg"), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(RED), red);
    EXPECT_EQ(Running(BLUE), blue);
}

// It has older configurations of them, under check sums of older files.
TEST_F(VirtualSystems, WhatRunsBehindAStartThatHasLostTheStoreIsKept)
{
    SaveAll("startup.dat");
    for (const bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        // The numbers are 10 and 11. Each round commits vlan 3 10 or 11 before the save of red,
        // 310 or 311 behind it, and 210 or 211 after the start with the damaged store.
        const std::string number = std::to_string(10 + isSaved);
        ASSERT_EQ(Configure(RED, {"vlan 3 " + number}), 0u);
        ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        ASSERT_EQ(Configure(RED, {"vlan 3 3" + number}), 0u);
        ASSERT_EQ(Choose("startup.dat"), 0u);
        ASSERT_EQ(Configure(0, {"port new" + number}), 0u); // which writes the store
        SwitchOff();
        std::ofstream(Real("data/box/running.dat")) << "damaged";
        Start();
        ASSERT_TRUE(ComesToRun(RED));
        ASSERT_THAT(Running(RED), Not(HasSubstr("vlan 3 " + number)));
        // Saves the board in the second round only. In the first one startup.dat still has the old
        // state of red at the last restart, and the new commit must be kept even so.
        ASSERT_TRUE(!isSaved || SaveForNextStart(0, "startup.dat") == 0u);
        ASSERT_EQ(Configure(RED, {"vlan 3 2" + number}), 0u);
        const std::string before = Running();
        Restart();
        ASSERT_TRUE(ComesToRun(RED));
        EXPECT_EQ(Running(), before);
    }
}

// A start cannot read the store, and takes an older text with red's file. The next one can.
TEST_F(VirtualSystems, WhatWaitsForTheNextStartIsGivenUpByItsUsersOnly)
{
    // The order counts: from SAVE on, red's users do something of their own between the two
    // starts, which the comparison with SAVE below relies on.
    enum { POWER_CUT, NOTHING, SAVE, COMMIT, MISSED_COMMIT };
    SaveAll("main.cfg");
    ASSERT_EQ(Configure(0, {"port more"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "startup.dat"), 0u);
    ASSERT_EQ(Choose("main.cfg"), 0u);
    Restart();
    for (int meanwhile : {POWER_CUT, NOTHING, SAVE, COMMIT, MISSED_COMMIT}) {
        SCOPED_TRACE(meanwhile);
        ASSERT_TRUE(ComesToRun(RED));
        const std::string number = std::to_string(meanwhile);
        ASSERT_EQ(Configure(RED, {"vlan 3 10" + number}), 0u);
        std::string expected = Running(RED);
        SwitchOff();
        // The store and both copies of the database cannot be read until Mend is called, so the
        // start in between has to fall back on the text.
        const UnreadableFiles databases(
            {Real("data/box/running.dat"), Real("data/app/config.dat"), Real("../runbak/data/app/config.dat")});
        if (meanwhile == POWER_CUT) {
            {
                board::Host host(folder, configuration);
                PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
                // Lets the board work up to the moment when red is being restored. When there is
                // no message to handle, the clock is moved by 10 milliseconds so that timers come
                // due.
                while (StateOf(RED) != CFG_VS_RESTORING)
                    if (!PLT_Step())
                        PLT_Advance(10);
                // The disk is kept as it is in the midst of the restore and put back once the host
                // is gone, as if the power had failed at this point.
                CopyDisk(folder, folder + ".cut");
                PLT_Advance(MINUTE_MS); // an end in the midst of all that would lose memory
            }
            PutDiskBack(folder + ".cut", folder);
        } else {
            Start();
            ASSERT_TRUE(ComesToRun(RED));
            ASSERT_THAT(Running(RED), Not(HasSubstr("vlan 3 10" + number)));
        }
        // With a save or a commit red's users have accepted what runs now, and this is expected
        // from the next start. After a power cut or without any action it is the state before,
        // with vlan 3 10 and the number of the round.
        if (meanwhile >= SAVE) {
            ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
            // For MISSED_COMMIT the disk has no room while the commit is made, so that it cannot
            // be written down then. It must count nevertheless.
            PLT_SetDiskFree(meanwhile == MISSED_COMMIT ? 0 : UINT32_MAX);
            ASSERT_TRUE(meanwhile == SAVE || Configure(RED, {"vlan 3 20" + number}) == 0u);
            PLT_SetDiskFree(UINT32_MAX);
            PLT_Advance(MINUTE_MS);
            expected = Running(RED);
        }
        SwitchOff();
        databases.Mend();
        Start();
        ASSERT_TRUE(ComesToRun(RED));
        EXPECT_EQ(Running(RED), expected);
    }
}

// What red's users can read holds nothing of the board.
TEST_F(VirtualSystems, TheApplicationsDatabasesGoIntoTheBoardsFile)
{
    const auto size = [](const char *file) { return std::filesystem::file_size(Real(file)); };
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.zip"), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.zip"), 0u);
    const size_t all = size("home/all.zip"), red = size("home/VS_red/red.zip");
    const CFG_SAVE_REC databases{.ucSaveType = CFG_SAVE_APPDB, .ucAppdb = 1};
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Perform(CFG_ACTION_SAVE, board::BytesOf(databases)), MINUTE_MS).result, 0u);
    // The databases are still being fetched when the save has answered, so their sizes are
    // compared only when this has ended.
    ASSERT_TRUE(Run([&] { return !Local()->stQuery.ucPersisting; }, MINUTE_MS));
    EXPECT_GT(size("home/all.zip"), all);
    EXPECT_EQ(size("home/VS_red/red.zip"), red);
}

// A parameter with text is the command that stops or deletes red. Otherwise the alarm has to end
// through a save of all.
class AlarmOfOne : public VirtualSystems, public testing::WithParamInterface<const char *>
{
};

// It ends with the system, or nobody could end it any more, and with each save.
TEST_P(AlarmOfOne, GoesWithIt)
{
    const auto alarmOf = [](uint32_t vs) {
        PLT_ALARM alarm{};
        // The alarms are numbered from 0 without a gap, and the first number that yields none ends
        // the search.
        for (uint32_t n = 0; PLT_AlarmGet(n, &alarm); ++n)
            if (alarm.uiAlarmId == CFG_ALARM_UNSAVED && alarm.uiVsId == vs)
                return true;
        return false;
    };
    DEP_SetStubTestScene(127); // a day has a minute
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
    ASSERT_TRUE(Run([&] { return alarmOf(RED); }, 10 * MINUTE_MS));
    ASSERT_EQ(Configure(BLUE, {"vlan 4 5"}), 0u);
    if (*GetParam()) {
        ASSERT_EQ(Configure(0, {GetParam()}), 0u);
    } else {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
        // The save has ended the alarm of blue as well, so blue needs a new commit before its
        // alarm can be raised again.
        ASSERT_EQ(Configure(BLUE, {"vlan 4 6"}), 0u);
    }
    EXPECT_FALSE(alarmOf(RED));
    EXPECT_TRUE(Run([&] { return alarmOf(BLUE); }, 10 * MINUTE_MS));
    DEP_SetStubTestScene(0);
}

INSTANTIATE_TEST_SUITE_P(StopDeleteOrSaveAll, AlarmOfOne,
                         testing::Values("vscontainer 3 state 2", "undo vscontainer 3", ""));

// Save writes old.dat and Replace puts it in the place of what runs, through a smoothing action
// that may take up to 40 minutes of the board's time.
class ReplacedDatabase : public VirtualSystems
{
protected:
    uint32_t Save()
    {
        User user(*this);
        return Ask(user.Session().Save("old.dat"), MINUTE_MS).result;
    }
    uint32_t Replace()
    {
        constexpr uint32_t FIELDS = 4;
        const CFG_SMOOTH_ACTION_REC record{.szFile = "old.dat"};
        User user(*this);
        return Ask(user.Session().Act(CFG_ACTION_SMOOTH, board::BytesOf(record), FIELDS), 40 * MINUTE_MS).result;
    }
};

TEST_F(ReplacedDatabase, TakesNoLaterEditWithIt)
{
    // Nothing changes between the save and the replacement, so red must be as before and take a
    // further commit on top.
    CreateRedAndBlue();
    ASSERT_EQ(Save(), 0u);
    ASSERT_EQ(Replace(), 0u);
    EXPECT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    EXPECT_EQ(Running(RED), "vlan 3 1\nvlan 3 2 descr red\nvlan 3 3\n");
}

// Its files lie under its name.
TEST_F(ReplacedDatabase, BringsADeletedOneBackWhoseNumberAnotherOneHas)
{
    CreateRedAndBlue();
    ASSERT_EQ(Save(), 0u);
    ASSERT_EQ(Configure(0, {"undo vscontainer 4"}), 0u);
    // Number 4 is grey when the database comes back, in which it is blue. The files written from
    // then on have to go to VS_blue.
    ASSERT_EQ(Create(BLUE, "grey"), 0u);
    ASSERT_EQ(Replace(), 0u);
    ASSERT_TRUE(ComesToRun(BLUE));
    ASSERT_EQ(Configure(BLUE, {"vlan 4 8"}), 0u);
    ASSERT_EQ(SaveForNextStart(BLUE, "own.cfg"), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 9"}), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(BLUE));
    EXPECT_THAT(Text("home/VS_blue/own.cfg"), HasSubstr("vlan 4 8"));
    // The step undoes vlan 4 9, which was committed behind the save of own.cfg. The checkpoints
    // must therefore have been written and found again under the name that came back.
    EXPECT_EQ(RollBack(BLUE, 1), 0u);
    EXPECT_EQ(Running(BLUE), "vlan 4 1\nvlan 4 2 descr blue\nvlan 4 8\n");
}

// Deletes a virtual system that has files, timers, an open session and checkpoints. First come the
// attempts that must fail and cost it nothing, then the deletion, and then rollbacks and a
// successor under the same number that must not get hold of its remains.
TEST_F(VirtualSystems, ADeletedOneLeavesNothing)
{
    const std::string empty = Running();
    CreateRedAndBlue();
    ASSERT_EQ(Configure(RED, {"autosave 3 interval 30 cyclic 1", "account 3 ann"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    EXPECT_THAT(Host().App().Told(), testing::Contains(testing::ContainsRegex("set vsmirror 3 red \"\" 1 ")));
    User red(*this, false, {.vs = RED});
    ASSERT_EQ(red.Edit("vlan 3 7"), 0u);
    // Neither a refused commit nor a new name may cost it its files.
    EXPECT_NE(Configure(0, {"undo vscontainer 3", "port port1 speed 999999"}), 0u);
    EXPECT_NE(User(*this).Edit("vscontainer 3 name pink"), 0u);
    EXPECT_THAT(Text("home/VS_red/red.cfg"), HasSubstr("vlan 3 2"));

    // Nor does a refusal by the component itself, which comes last, or a trial. Who takes its place comes later.
    ASSERT_EQ(Configure(RED, {"vlan 3 4"}), 0u);
    const std::string before = Running();
    // Each line makes the commit fail at another place, the last two because the name or number
    // that the deletion frees cannot be used again in the same commit.
    for (const char *line : {"vssystem 1 name x", "vscontainer 3 mode 1 name pink", "vscontainer 7 mode 1 name red"})
        EXPECT_NE(Configure(0, {"undo vscontainer 3", line}), 0u);
    {
        User user(*this);
        ASSERT_EQ(user.Edit("undo vscontainer 3"), 0u);
        EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), CFG_ERR_TESTRUN_START_FAILED);
        user.End();
    }
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(StateOf(RED), CFG_VS_RUNNING);
    // Takes back vlan 3 4, which shows that red's checkpoints have survived the refused deletions.
    EXPECT_EQ(RollBack(RED, 1), 0u);

    // Nor does it leave a record behind that came between the edit and its commit.
    User late(*this);
    ASSERT_EQ(late.Edit("undo vscontainer 3"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 8"}), 0u);
    // The deletion was edited before vlan 3 8 existed and does not cover it. Carrying it out would
    // leave that record without its owner, so it ends in a conflict.
    EXPECT_EQ(late.Commit(), CFG_ERR_CONFIG_CONFLICT);
    late.End();

    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    // The deletion ends the open session of red together with the edit it had pending, and its
    // commit finds nothing to work on.
    EXPECT_EQ(DEP_GetSessionCB(red.Id()), nullptr);
    EXPECT_NE(red.Commit(), 0u);
    // No line may have the number 3 behind a word, whichever table it belongs to.
    EXPECT_THAT(Running(), Not(testing::ContainsRegex("[a-z] 3")));
    EXPECT_THAT(Host().App().Told(), testing::Contains(testing::StartsWith("delete vlan 3 2")));
    EXPECT_FALSE(HasFileWith(folder, "VS_red"));
    EXPECT_EQ(Local()->stRollback.stList.uiCount + Local()->stTestrun.stList.uiCount, 2u); // those of the other
    Run([] { return false; }, 31 * MINUTE_MS);                                             // its timers

    // It comes back without all that, and the rollback says so.
    const auto outcome = [this] { return CFG_GetCurRollbackHandle(0, Local())->uiLastResult; };
    // One step back undoes the deletion. The container returns, but its configuration and
    // checkpoints went with its folder, so red is empty and has nothing to roll back to.
    EXPECT_EQ(RollBack(0, 1), 0u);
    EXPECT_EQ(outcome(), CFG_ROLLBACK_OK_WARNING);
    EXPECT_EQ(Running(RED), "");
    EXPECT_NE(RollBack(RED, 1), 0u);

    // Nor does another one of its number take a part of it.
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    ASSERT_EQ(Create(RED, "pink"), 0u);
    EXPECT_NE(User(*this).Edit("vssystem 3 name x"), 0u);
    // Two steps back red would have number 3 again, which is now pink's. The rollback leaves that
    // difference and reports it, instead of mixing the two.
    EXPECT_EQ(RollBack(0, 2), 0u);
    EXPECT_EQ(outcome(), CFG_ROLLBACK_DIFF_LEFT_WARNING);
    EXPECT_THAT(Running(), AllOf(HasSubstr("vssystem 3 name pink"), Not(HasSubstr("name red"))));
    EXPECT_EQ(RollBack(0, 6), 0u); // the board's own way back
    EXPECT_EQ(outcome(), CFG_ROLLBACK_OK);
    EXPECT_EQ(Running(), empty);
    EXPECT_FALSE(HasFileWith(folder, "VS_"));

    // Nor does one that shares the board's configuration let anybody in afterwards.
    ASSERT_EQ(Configure(0, {"vscontainer 5 state 1"}), 0u);
    ASSERT_NE(FindVs(0, 5, Local()).pstCb, nullptr);
    ASSERT_EQ(Configure(0, {"undo vscontainer 5"}), 0u);
    EXPECT_EQ(FindVs(0, 5, Local()).pstCb, nullptr);
}

TEST_F(VirtualSystems, TheListOfOperatedOnesFollowsTheEdits)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    User user(*this);
    // Writes the session's list as text, with + for one that is made and - for one that is
    // deleted, so that order and flags can be compared at once.
    auto operated = [&] {
        std::string text;
        for (const DEP_OPER_VR *node = DEP_GetSessionCB(user.Id())->pstOperVr; node; node = node->pstNext)
            text += (node->usFlag ? "-" : "+") + std::to_string(node->uiVsId);
        return text;
    };
    // An edit of something else leaves the list alone. Deleting 4, which the same transaction has
    // made, takes its entry out again rather than adding a -4, while red existed before and stays
    // as -3.
    const std::pair<const char *, const char *> STEPS[] = {{"vscontainer 4 mode 1 name blue state 1", "+4"},
                                                           {"undo port nowhere", "+4"},
                                                           {"undo vscontainer 3", "+4-3"},
                                                           {"undo vscontainer 4", "-3"}};
    for (const auto &[line, list] : STEPS) {
        user.Edit(line);
        EXPECT_EQ(operated(), list) << line;
    }
    EXPECT_EQ(user.Discard(), 0u);
    EXPECT_EQ(operated(), "");
    // Six numbers from 11 to 16 are accepted, and the next one passes the limit at the edit,
    // before any commit.
    for (uint32_t vs = 11; vs < 17; ++vs)
        ASSERT_EQ(user.Edit("vscontainer " + std::to_string(vs)), 0u);
    EXPECT_EQ(user.Edit("vscontainer 17"), CFG_ERR_OVER_VR_LIMIT);
}

// The mode goes into the model's policy for resets. Without a startup file the reset has to leave
// red empty.
struct ResetCase {
    uint32_t mode;
    bool hasFile;
};
class VirtualSystemReset : public VirtualSystems, public testing::WithParamInterface<ResetCase>
{
    std::string MoreModel() const override { return "row cfgpolicy 1=45 2=" + std::to_string(GetParam().mode); }
};

TEST_P(VirtualSystemReset, BringsItsStartupFileBack)
{
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u); // or each commit would be saved
    CreateRedAndBlue();
    const std::string saved = GetParam().hasFile ? Running(RED) : "", blue = Running(BLUE);
    ASSERT_EQ(GetParam().hasFile ? SaveForNextStart(RED, "red.cfg") : 0, 0u);
    // The second round shows that a reset leaves red fit to be changed and reset again.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(Configure(RED, {"vlan 3 1 descr new", "vlan 3 9", "sysname 3 name new"}), 0u);
        User red(*this, false, {.vs = RED});
        // This edit is still uncommitted when the reset comes. It must disappear with its session
        // and not turn up in what runs.
        ASSERT_EQ(red.Edit("vlan 3 7"), 0u);
        ASSERT_EQ(Reset(RED), 0u);
        ASSERT_TRUE(ComesToRun(RED));
        EXPECT_EQ(Running(RED), saved);
        EXPECT_EQ(DEP_GetSessionCB(red.Id()), nullptr);
        // The mode is back at 0 and no transaction is left, so the reset is really finished and
        // not just far enough for red to run.
        EXPECT_EQ(DEP_VsResetModeGet(0, RED), 0u);
        EXPECT_EQ(DEP_VsResetStateGet(0, RED), 1u);
        EXPECT_EQ(Local()->stAppTransList.uiCount, 0u);
    }
    EXPECT_EQ(Running(BLUE), blue);
    EXPECT_EQ(Reset(0), CFG_ERR_LRVR_NOT_EXSIT);
}

INSTANTIATE_TEST_SUITE_P(, VirtualSystemReset,
                         testing::Values(ResetCase{1, true}, ResetCase{1, false}, ResetCase{2, true},
                                         ResetCase{2, false}));

TEST_F(VirtualSystems, ARestoreEndsWhenTheCommandLineIsLost)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    User user(*this);
    board::Task<uint32_t> reset = [](board::Session &session) -> board::Task<uint32_t> {
        board::Reply reply = co_await session.Reset(RED);
        co_return reply.result;
    }(user.Session());
    // Steps until red's old lines begin to go, so that the command line is lost in the middle of
    // the restore. Should the messages run out first, the assertion ends the loop.
    while (Running(RED).starts_with("vlan 3 1\nvlan 3 2"))
        ASSERT_TRUE(PLT_Step());
    PLT_RemovePeer(Host().Line().Id(), false);
    ASSERT_TRUE(ComesToRun(RED));
    // Red comes to run although its lines could not be replayed, and the reason is noted. The
    // board must then accept a commit, which a restore that never ended would block.
    EXPECT_EQ(CFG_GetRealVrCtrlCB(0, RED, Local())->stRecover.ucResult, CFG_RECOVER_CLI_UNAVAIL);
    EXPECT_EQ(Configure(0, {"port port1 mtu 1234"}), 0u);
}

// The parameter is the startup file of the board, as plain text, as an archive and as a database.
class SectionSave : public VirtualSystems, public testing::WithParamInterface<const char *>
{
};

TEST_P(SectionSave, RenewsOneSectionOfTheStartupFile)
{
    const std::string file = GetParam();
    ASSERT_EQ(
        Configure(0, {"vscontainer 5 name five state 1", "vscontainer 6 name six state 1", "vlan 5 1", "vlan 6 1"}),
        0u);
    ASSERT_EQ(SaveForNextStart(0, file), 0u);
    Restart(); // which makes the copy in the backup area
    // Both systems change, but only five's section is saved. The file must then have vlan 5 2
    // instead of vlan 5 1, and still vlan 6 1 without vlan 6 2.
    ASSERT_EQ(Configure(0, {"undo vlan 5 1", "vlan 5 2", "vlan 6 2"}), 0u);
    User user(*this);
    ASSERT_EQ(Ask(user.Session().SaveSection(file, 5), MINUTE_MS).result, 0u);
    // There is no virtual system 7, so there is no section to renew.
    EXPECT_NE(Ask(user.Session().SaveSection(file, 7), MINUTE_MS).result, 0u);
    for (int start = 0; start < 2; ++start) {
        EXPECT_THAT(Text("home/" + file),
                    HasSubstr("switch vsys five\nvlan 5 2\nreturn\nswitch vsys six\nvlan 6 1\nreturn\n"));
        // A merged file needs a new check value, or it would not match any more. It is checked
        // behind the restart too.
        EXPECT_EQ(CFG_ChkStartupFileHmacByFileName(file.c_str(), ("home/" + file).c_str(), Local()), CFG_OK);
        if (!start)
            Restart();
    }
    // What the file does not hold was committed all the same.
    EXPECT_THAT(Running(), AllOf(HasSubstr("vlan 5 2"), Not(HasSubstr("vlan 5 1")), HasSubstr("vlan 6 2")));
}

TEST_P(SectionSave, FromASlowDiskLetsOthersWorkMeanwhile)
{
    const std::string file = GetParam();
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1", "vlan 5 1"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, file), 0u);
    ASSERT_EQ(Configure(0, {"undo vlan 5 1", "vlan 5 2"}), 0u);
    User user(*this);
    // Every line that is read now costs a second of the board's clock, so the merge cannot be done
    // in one go.
    msForALine = 1000;
    const uint32_t result = Ask(user.Session().SaveSection(file, 5), MINUTE_MS).result;
    // Set back before the assertion, as a failure there leaves the test at once and the slow disk
    // would stay for the following ones.
    msForALine = 0;
    ASSERT_EQ(result, 0u);
    // More than one report means that the job gave up its turn and went on later, which lets
    // others work in between.
    EXPECT_GT(PLT_LogCount(PLT_SINK_REPORT, 0, "VsysJob"), 1u);
    EXPECT_THAT(Text("home/" + file),
                AllOf(HasSubstr("switch vsys five\nvlan 5 2\nreturn\n"), HasSubstr("port port1")));
}

INSTANTIATE_TEST_SUITE_P(, SectionSave, testing::Values("all.cfg", "all.zip", "all.dat"));

} // namespace
