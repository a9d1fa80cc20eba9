// What the next start gives after saves, choices and trials.

#include <optional>

#include "board/partner/upgrade_service.h"
#include "cut.h"
#include "file/startup/startup_mode.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "held_back.h"
#include "platform/system/archive.h"
#include "restore/database/adaptation_file.h"
#include "restore/source/chain.h"
#include "saved_board.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/model.h"
#include "tests/fixture/server.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace
{

// Checks what a board runs after a restart: the last commit, or the chosen startup file if nothing
// was committed after the choice. A test usually settles the board on a file, disturbs it with
// saves, choices, trials or damage, and then lets ExpectAfterRestart compare the result. SaveBy,
// CommitBy, RollBackBy and EditBy are coroutines that leave the waiting to the caller, so that a
// test can hold messages back or let two users overlap. EachKind repeats its tests for four file
// extensions.
class StartupFile : public SavedBoard
{
protected:
    static constexpr uint32_t ACTION_RESET = 0x08156176;

    // The name is taken by value because the coroutine's frame has to keep it past the suspension;
    // a reference to a temporary made from "a.dat" would dangle. The line in EditBy is taken by
    // value for the same reason.
    static board::Task<uint32_t> SaveBy(User &user, std::string name)
    {
        board::Reply reply = co_await user.Session().Save(name);
        co_return reply.result;
    }
    static board::Task<uint32_t> CommitBy(User &user)
    {
        board::Reply reply = co_await user.Session().Commit();
        co_return reply.result;
    }
    static board::Task<uint32_t> RollBackBy(User &user)
    {
        const board::Session::Earlier one{.commits = 1};
        board::Reply reply = co_await user.Session().Rollback(one);
        co_return reply.result;
    }
    static board::Task<uint32_t> EditBy(User &user, std::string line) // at once in force
    {
        board::Reply reply = co_await user.Session().Edit(line);
        co_return reply.result;
    }
    // Calls the query's handler directly, so no session takes part. The mode is read from the
    // start of the record area; if several areas hold records the last one counts, and if none
    // does the result stays CFG_MASTER_MODE_UNKNOWN.
    uint32_t Mode(uint32_t which)
    {
        DMS_MSG *request = nullptr, *answer = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_QUERY, Agent().Id(), &request);
        Msg owner(request);
        PLT_AddQuery(request, PLT_QUERY_EXACT, CFG_CLASS_STARTUP_MODE);
        PLT_AddCond(request, 0, 4, sizeof which, &which);
        PLT_AddCond(request, 1, 3, 1, "");
        EXPECT_EQ(CFG_QueryStartupMode(request, Local(), &answer), 0u);
        Msg answerOwner(answer);
        uint32_t mode = CFG_MASTER_MODE_UNKNOWN;
        PLT_REC_AREA area;
        for (void *place = nullptr; PLT_GetRecArea(answer, &place, &area) == 0;)
            if (area.usRecNum)
                memcpy(&mode, area.pucRecs, sizeof mode);
        return mode;
    }
    // Also: nothing is amiss, and the board had foretold how it would start.
    void ExpectAfterRestart(const std::string &configuration)
    {
        // Has to be asked before the restart: afterwards "next" would mean the start after this
        // one.
        const uint32_t foretold = Mode(CFG_MODE_QUERY_NEXT);
        Restart();
        EXPECT_EQ(Running(), configuration);
        EXPECT_TRUE(board::ReportOfStart().isClean) << board::ReportOfStart().text;
        EXPECT_EQ(Mode(CFG_MODE_QUERY_LAST), foretold);
    }
};

class EachKind : public StartupFile, public testing::WithParamInterface<std::string>
{
protected:
    // Both names get the extension under test, as in "mine.zip" and "older.zip", so a test that
    // changes between them stays within one kind.
    const std::string mine = "mine." + GetParam(), older = "older." + GetParam();
};
INSTANTIATE_TEST_SUITE_P(Files, EachKind, testing::Values("dat", "cfg", "zip", "db"));

TEST_P(EachKind, CommitsOutlastSavesUnderOtherNames)
{
    Settle(mine);
    EXPECT_EQ(Save("other.cfg"), 0u);
    EXPECT_EQ(Save("other.dat"), 0u);
    // The two latest saves went to other files, but mine is still the startup file, and this
    // commit has to be found again on top of it.
    Commit("port later");
    ExpectAfterRestart(Running());
}

// Other components need not say that it is the startup file, and may ask for the inner data only.
TEST_P(EachKind, CommitsOutlastEachKindOfSaveIntoIt)
{
    Settle(mine);
    for (const CFG_SAVE_TYPE type : {CFG_SAVE_NAMED_FILE, CFG_SAVE_INNER_ONLY}) {
        SCOPED_TRACE(+type);
        EXPECT_EQ(SaveAs(type, mine), 0u);
        // The type is part of the name so that the second round commits something new and not a
        // line that is there already.
        Commit("port later" + std::to_string(type));
        ExpectAfterRestart(Running());
    }
}

TEST_P(EachKind, TheFirstCommitIsKeptUntilTheFileIsChosenAgain)
{
    const std::string fresh = Running();
    EXPECT_EQ(Save(mine), 0u);
    EXPECT_EQ(Choose(mine), 0u);
    Commit("port first");
    ExpectAfterRestart(Running());
    // The file was saved before "port first". Choosing it again therefore drops that commit,
    // although the name of the startup file does not change.
    EXPECT_EQ(Choose(mine), 0u);
    ExpectAfterRestart(fresh);
}

TEST_P(EachKind, AnOlderFileGivesItsOwnConfiguration)
{
    Settle(mine);
    EXPECT_EQ(Save(older), 0u);
    const std::string then = Running();
    Commit("port mistake");
    EXPECT_EQ(Choose(older), 0u);
    ExpectAfterRestart(then);

    // The other file's flow identifier comes again, in another line of commits.
    EXPECT_EQ(Save(older), 0u);
    Commit("port another");
    // Settle wrote mine for the last time before "port unsaved", and "port another" was committed
    // behind older. So only "port saved" may come back.
    EXPECT_EQ(Choose(mine), 0u);
    Restart();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port saved"), Not(HasSubstr("unsaved")), Not(HasSubstr("another"))));
}

// The file stays as it is, and who chooses it again gets that.
TEST_P(EachKind, ACommitAfterTheChoiceOfAnOlderFileIsTheLastWord)
{
    Settle(mine);
    EXPECT_EQ(Save(older), 0u);
    const std::string then = Running();
    Commit("port more");
    // In the second round "port later" is running when older is chosen again. The file has neither
    // line, so after "port last" the restart has to bring back both.
    for (const char *line : {"port later", "port last"}) {
        EXPECT_EQ(Choose(older), 0u);
        Commit(line);
        ExpectAfterRestart(Running());
    }
    // This time no commit follows the choice, so the file's own content counts and both later
    // lines are gone.
    EXPECT_EQ(Choose(older), 0u);
    Restart();
    EXPECT_EQ(Running(), then);
}

// Whoever has chosen an older file keeps what he changes afterwards, and waits for no save.
TEST_P(EachKind, TheFirstChangeAfterAChoiceCountsWhenItIsAnswered)
{
    const uint8_t flags[2]{};
    Settle(mine);
    EXPECT_EQ(Save(older), 0u);
    for (const std::string change : {"commit", "edit", "rollback", "commit behind a reset"}) {
        SCOPED_TRACE(change);
        // The length makes a new name in each round (6, 4, 8 and 21), so that there is always a
        // change which the choice has to leave behind.
        Commit("port before" + std::to_string(change.size()));
        // In the last round the reset stands in for the choice: the board then has no startup file
        // at all when the commit comes.
        EXPECT_EQ(!change.ends_with("reset") ? Choose(older) : Once([&](board::Session &session) {
            return session.Act(ACTION_RESET, flags, 2);
        }),
                  0u);
        User user(*this, change == "edit");
        if (change.starts_with("commit")) {
            // Takes the last word. For "commit" find_last_of gives npos, and npos + 1 is 0, so the
            // whole word is used: "port commit". "commit behind a reset" gives "port reset".
            EXPECT_EQ(user.Edit("port " + change.substr(change.find_last_of(' ') + 1)), 0u);
        }
        // Saves are held back from before the order until its answer has come, so the answer
        // cannot depend on one. It is optional because a rollback has to go without.
        std::optional<HeldBack> saves;
        if (change != "rollback") // which saves a file of its own
            saves.emplace(CFG_CFGI_SAVE);
        board::Task<uint32_t> answer;
        if (change == "edit")
            answer = EditBy(user, "port edited");
        else
            answer = change == "rollback" ? RollBackBy(user) : CommitBy(user);
        EXPECT_EQ(Wait(std::move(answer), ENOUGH_MS), 0u);
        saves.reset();
        ExpectAfterRestart(Running());
    }
}

TEST_P(EachKind, WithoutAStartupFileNothingComesBack)
{
    const std::string fresh = Running();
    Settle(mine);
    const uint8_t flags[2]{};
    EXPECT_EQ(Once([&](board::Session &session) { return session.Act(ACTION_RESET, flags, 2); }), 0u);
    ExpectAfterRestart(fresh);
    // The reset takes away the choice, not the file, which can still be chosen later.
    EXPECT_TRUE(fs::exists(Real("home/" + mine)));
}

TEST_P(EachKind, APowerCutEndsATrial)
{
    Settle(mine);
    enum { NOTHING, SAVE, CONFIRM };
    // CONFIRM has to be the last round: it leaves "port trial" in and "port saved" out, so neither
    // line of the trial would change anything in a round after it.
    for (int meanwhile : {NOTHING, SAVE, CONFIRM}) {
        SCOPED_TRACE(meanwhile);
        const std::string before = Running();
        User user(*this);
        // Two commits on trial, the second within the 60 seconds of the first. The restart has to
        // take back both, not just the later one.
        for (const char *line : {"port trial", "undo port saved"}) {
            EXPECT_EQ(user.Edit(line), 0u);
            EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), 0u);
        }
        if (meanwhile == SAVE) {
            // A save into the startup file while the trial runs must not make the trial permanent.
            EXPECT_EQ(Save(mine), 0u);
        }
        if (meanwhile == CONFIRM) {
            EXPECT_EQ(user.Commit(), 0u);
        }
        const std::string after = meanwhile == CONFIRM ? Running() : before;
        ExpectAfterRestart(after);
        // The second restart shows that the first one has settled the matter on the disk, and not
        // only in what it ran.
        ExpectAfterRestart(after);
    }
}

TEST_P(EachKind, AnOrderToKeepWhatRunsLeavesTheStartupFile)
{
    Settle(mine);
    // This kind of save takes no file name: with one it fails, without one it succeeds, and in
    // neither case may the startup file change.
    EXPECT_EQ(SaveAs(CFG_SAVE_DATABASE_ONLY, "named.cfg"), CFG_ERR_SAVE_FAILED);
    EXPECT_EQ(SaveAs(CFG_SAVE_DATABASE_ONLY), 0u);
    Commit("port later");
    ExpectAfterRestart(Running());
    EXPECT_EQ(Local()->uiFinalRestoreType, CFG_RESTORE_FROM_RELDB);
}

// The board keeps the text up to date then. Behind somebody's choice it may not, and the store counts.
TEST_P(EachKind, AStartByTheTextAloneHasWhatWasCommitted)
{
    Settle(mine);
    EXPECT_EQ(Save(older), 0u);
    EXPECT_EQ(Once([&](board::Session &session) {
                  return session.Perform(CFG_ACTION_STARTUP_MODE, board::BytesOf(CFG_STARTUP_MODE_REC{1}));
              }),
              0u);
    for (const char *line : {"port later", "port last"}) {
        Commit(line);
        // Two minutes without a commit give the board time to bring the text up to date before the
        // restart relies on it.
        Pass(2 * 60 * 1000);
        ExpectAfterRestart(Running());
    }
    EXPECT_EQ(Choose(older), 0u);
    // No time passes between commit and restart here, unlike above, so these commits have to come
    // back without an updated text.
    for (const char *line : {"port behind", "port it"}) {
        Commit(line);
        ExpectAfterRestart(Running());
    }
    EXPECT_EQ(Save(older), 0u);
    ExpectAfterRestart(Running());
}

// The trial's commit asks for the automatic save, which has to wait until it is confirmed.
TEST_F(StartupFile, AConfirmedTrialCountsAfterTheChoiceOfAnOlderFile)
{
    Settle("mine.dat");
    EXPECT_EQ(Choose("mine.dat"), 0u);
    User user(*this);
    EXPECT_EQ(user.Edit("port trial"), 0u);
    EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    // A plain commit confirms the trial. From then on it has to count like any first commit after
    // a choice, though no save into the chosen file is ordered.
    EXPECT_EQ(user.Commit(), 0u);
    ExpectAfterRestart(Running());
}

TEST_F(StartupFile, ASaveBesideItDoesNotCostTheFirstCommitAfterAChoice)
{
    Settle("mine.dat");
    // The number of steps moves the moment at which the other user's save meets the commit: with 0
    // it comes at once, with 11 after up to eleven steps of the commit. The choice is made anew
    // each time, so each commit is the first one after it.
    for (int steps = 0; steps < 12; ++steps) {
        SCOPED_TRACE(steps);
        EXPECT_EQ(Save("other.cfg"), 0u);
        EXPECT_EQ(Choose("mine.dat"), 0u);
        {
            User anna(*this), bert(*this);
            EXPECT_EQ(anna.Edit("port p" + std::to_string(steps)), 0u);
            auto commit = CommitBy(anna);
            for (int left = steps; left > 0 && PLT_Step();)
                --left;
            // A single | evaluates both sides, so both tasks are waited for; the result is 0 only
            // if both succeeded.
            EXPECT_EQ(Wait(SaveBy(bert, "other.cfg"), ENOUGH_MS) | Wait(std::move(commit), ENOUGH_MS), 0u);
        }
        ExpectAfterRestart(Running());
    }
}

// Whoever has written it can mend it. Commits are kept beside it.
TEST_F(StartupFile, AChosenTextThatCannotBeReplayedInFullIsNotWrittenOver)
{
    constexpr uint32_t HOUR_MS = 3600000;
    Settle("mine.cfg");
    EXPECT_EQ(Save("hand.cfg"), 0u); // what is said of that file no longer holds
    // Takes the place of the text that the board saved. "port kept" can be replayed, "prot
    // mistyped" cannot.
    std::ofstream(Real("home/hand.cfg")) << "#\nport kept\nprot mistyped\n#\n";
    // The answer is not 0, yet the test goes on with this file: the restart below finds the line
    // that it cannot replay.
    EXPECT_EQ(Choose("hand.cfg"), DEP_HMAC_NONE);
    const std::string text = ContentOf(Real("home/hand.cfg"));
    Restart();
    EXPECT_FALSE(board::ReportOfStart().isClean);
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    // Turns on cyclic saves, so that the hour that follows gives the board an occasion to write
    // its own text over the file. It has to leave it alone.
    Commit("autosave 0 cyclic 1 interval 10 cpu 100");
    PLT_Advance(HOUR_MS);
    Commit("port later");
    EXPECT_EQ(ContentOf(Real("home/hand.cfg")), text);
    const std::string before = Running();
    Restart();
    EXPECT_EQ(Running(), before);
}

// The board starts empty, and has nothing to put a database beside.
TEST_P(EachKind, CommitsAfterAStartWithoutADamagedFileAreKept)
{
    Settle(mine);
    ShutDown();
    // Both areas are damaged, or the start could take the good copy from the backup.
    for (const std::string place : {"/qebv8/os/run/home/", "/qebv8/os/runbak/home/"}) {
        const std::string file = folder + place + mine;
        // Makes sure that the path is right: writing to a wrong one would just create a new file,
        // and the test would damage nothing.
        EXPECT_FALSE(ContentOf(file).empty());
        std::ofstream(file) << std::string(300, '\0');
    }
    Start();
    EXPECT_FALSE(board::ReportOfStart().isClean);
    Commit("port later");
    const std::string before = Running();
    Restart();
    EXPECT_EQ(Running(), before);
}

// Somebody may mend that, or make room. A start gives nothing up by itself.
TEST_P(EachKind, WhatAStartCannotReadWaitsUntilSomethingElseIsInItsPlace)
{
    Settle(mine);
    for (const std::string meanwhile : {"nothing", "a save that fails", "an upgrade", "a commit"}) {
        SCOPED_TRACE(meanwhile);
        Commit("port before" + std::to_string(meanwhile.size()));
        std::string due = Running();
        ShutDown();
        std::vector<std::string> paths;
        // Three files in each of two areas, six paths in all, so that no readable copy of the
        // configuration is left among them.
        for (const std::string area : {"/qebv8/os/run/", "/qebv8/os/runbak/"})
            for (const std::string &name :
                 {"home/" + mine, std::string("data/app/config.dat"), std::string("data/box/running.dat")})
                paths.push_back(folder + area + name);
        const UnreadableFiles saved(paths);
        Start();
        EXPECT_THAT(board::ReportOfStart().text, HasSubstr("start again before you commit"));
        Pass(2 * 3600 * 1000); // nor does the board save by itself
        if (meanwhile == "a save that fails") {
            // With so little room the save has to fail, and a failed save must not count as
            // something in place of the unreadable files.
            PLT_SetDiskFree(16);
            EXPECT_NE(Save(mine), 0u);
            PLT_SetDiskFree(UINT32_MAX);
        } else if (meanwhile == "an upgrade") {
            EXPECT_EQ(Ask(board::OrderUpgrade(Agent(), board::UpgradeOrder::START, NextProduct()), ENOUGH_MS).result,
                      CFG_ERR_OP_TYPE_INVALID);
        } else if (meanwhile == "a commit") {
            Commit("port instead");
            // Only a commit replaces what could not be read. In the other rounds the configuration
            // from before the damage has to return once the files are mended.
            due = Running();
        }
        SwitchOff();
        saved.Mend();
        Start();
        EXPECT_EQ(Running(), due);
    }
}

// The policy says whether a save has a text at all.
TEST_F(StartupFile, WhatIsSavedInEachObjectModeStays)
{
    // mine.cfg and mine.dat come up in both modes, so that files written in mode 1 are saved again
    // in mode 2; bare.dat is written in mode 2 alone.
    for (auto [mode, name] :
         {std::pair{"1", "mine.cfg"}, {"1", "mine.dat"}, {"2", "mine.dat"}, {"2", "bare.dat"}, {"2", "mine.cfg"}}) {
        SCOPED_TRACE(std::string(mode) + " " + name);
        const std::string port = std::string("port p") + mode + name;
        Commit(std::string("extpolicy 0 b86 ") + mode);
        EXPECT_EQ(Save(name), 0u);
        EXPECT_EQ(Choose(name), 0u);
        Commit(port);
        EXPECT_EQ(Save(name), 0u);
        // Comes after the save, so the file lacks it, and the restart has to add it in both modes.
        Commit(port + " mtu 2000");
        ExpectAfterRestart(Running());
        if (*mode == '1') {
            EXPECT_THAT(TextOf(std::string("home/") + name), HasSubstr(port));
        }
    }
}

// The first one's save becomes the startup file, and may lack the second.
TEST_F(StartupFile, TheFirstTwoCommitsOfABoardMayMeet)
{
    for (int steps : {9, 12, 15, 18}) {
        SCOPED_TRACE(steps);
        const uint8_t flags[2]{};
        // Takes the startup file away, so that each round begins like a new board.
        Once([&](board::Session &session) { return session.Act(ACTION_RESET, flags, 2); });
        {
            User anna(*this, true), bert(*this, true);
            auto first = EditBy(anna, "port a" + std::to_string(steps));
            for (int left = steps; left > 0 && PLT_Step();)
                --left;
            auto second = EditBy(bert, "port b" + std::to_string(steps));
            EXPECT_EQ(Wait(std::move(first), ENOUGH_MS), 0u);
            Wait(std::move(second), ENOUGH_MS); // too early it is refused
            // Leaves a second for the save that the first commit sets off. Whether the second edit
            // was taken or refused, what runs now is what the restart is measured by.
            Pass(1000);
        }
        ExpectAfterRestart(Running());
    }
}

TEST_F(StartupFile, TwoSavesAtOnceBothGiveAWholeFile)
{
    Settle("mine.dat");
    const std::string both = Running();
    {
        User anna(*this), bert(*this);
        // Both saves are begun before either is waited for, so that they overlap.
        board::Task<uint32_t> first = SaveBy(anna, "a.dat"), second = SaveBy(bert, "b.dat");
        EXPECT_EQ(Wait(std::move(first), ENOUGH_MS) | Wait(std::move(second), ENOUGH_MS), 0u);
    }
    EXPECT_EQ(Save("other.cfg"), 0u); // so that each has to bring its own database
    for (const char *name : {"a.dat", "b.dat"}) {
        EXPECT_EQ(Choose(name), 0u);
        ExpectAfterRestart(both);
    }
}

TEST_F(StartupFile, AnOlderSaveDoesNotReplaceANewerOne)
{
    Settle("mine.dat");
    {
        const SlowWorkers slow;
        User anna(*this), bert(*this);
        EXPECT_EQ(bert.Edit("port between"), 0u);
        auto first = SaveBy(anna, "mine.dat");
        // Goes on until no step is left. The first save is then with the slow worker, and the
        // newer commit and save can overtake it.
        while (PLT_Step()) // until the thread has it
            ;
        // The user is a parameter and not a capture: the lambda object is gone at the end of this
        // statement, while the coroutine still needs its user.
        auto second = [](User &user) -> board::Task<uint32_t> {
            const uint32_t result = co_await CommitBy(user);
            EXPECT_EQ(result, 0u);
            co_return co_await SaveBy(user, "mine.dat");
        }(bert);
        EXPECT_EQ(Wait(std::move(first), ENOUGH_MS) | Wait(std::move(second), ENOUGH_MS), 0u);
    }
    EXPECT_THAT(TextOf("home/mine.dat"), HasSubstr("port between"));
    ExpectAfterRestart(Running());
}

// The copy in the backup area has a database, but it is not what was saved last.
TEST_F(StartupFile, AnOlderCopyDoesNotReplaceAWholeText)
{
    Settle("mine.dat");
    const std::string file = Real("home/mine.dat"), copy = Real("../runbak/home/mine.dat"), unpacked = folder + "/u";
    // Puts aside the backup copy as Settle left it, without "port unsaved". The next save renews
    // both copies, and the old one is then put back in the backup area.
    fs::copy(copy, folder + "/old");
    EXPECT_EQ(Save("mine.dat"), 0u);
    SwitchOff();
    fs::rename(folder + "/old", copy);
    ASSERT_EQ(KEL_Unzip(file.c_str(), unpacked.c_str(), 0), 0u);
    // Takes the database out of the unpacked startup file and out of both data areas. What remains
    // is a newer file with only its text and an older copy that is complete; the text has to win.
    for (const std::string &path : {unpacked, Real("data/app"), Real("../runbak/data/app")})
        fs::remove(path + "/config.dat");
    ASSERT_EQ(KEL_Zip(unpacked.c_str(), (unpacked + ".zip").c_str(), 1, 1), 0u);
    fs::rename(unpacked + ".zip", file);
    Start();
    EXPECT_THAT(Running(), HasSubstr("port unsaved"));
}

TEST_F(StartupFile, CommitsBeforeAStartWithoutItsFileDoNotComeBackLater)
{
    Settle("mine.dat");
    Commit("port more");
    ShutDown();
    fs::remove(Real("home/mine.dat"));
    fs::remove(Real("../runbak/home/mine.dat"));
    Start();
    EXPECT_THAT(board::ReportOfStart().text, AllOf(HasSubstr("the startup file is missing"), HasSubstr("Alarm")));
    // The new file has the old name. "port more" was kept for the lost one and must not be applied
    // to this one.
    EXPECT_EQ(Save("mine.dat"), 0u);
    ExpectAfterRestart(Running());
}

TEST_F(StartupFile, AnAdaptationFileOutlivesItsDamage)
{
    fs::copy(Real("data/paf.dat"), Real("home/p.bin"));
    fs::copy(Real("data/paf.dat.sig"), Real("home/p.bin.sig"));
    EXPECT_EQ(CFG_SetNextStartupPaf("p.bin", Local()), 0u); // as a standby stores the active board's
    Restart();
    EXPECT_STREQ(Local()->stRestore.szSpecDbFile, "p.bin");
    SwitchOff();
    // The rights have to be widened first, or the file might not let itself be cut to 10 bytes.
    fs::permissions(Real("home/p.bin"), fs::perms::owner_all);
    fs::resize_file(Real("home/p.bin"), 10);
    Start();
    EXPECT_STREQ(Local()->stRestore.szSpecDbFile, "p.bin");
}

TEST_F(StartupFile, TheDailyCheckMendsATextThatWasCutOff)
{
    Commit("cfgpolicy 92 value 1");
    Settle("mine.cfg");
    const std::string path = Real("home/mine.cfg"), whole = TextOf(path);
    fs::permissions(path, fs::perms::owner_all);
    // Only the file in the running area is cut. Within a simulated hour its full text has to be
    // back, and the copy in the backup area has to be whole as well.
    fs::resize_file(path, whole.size() / 2);
    EXPECT_TRUE(Run([&] { return TextOf(path) == whole; }, 3600 * 1000));
    EXPECT_EQ(TextOf("../runbak/home/mine.cfg"), whole);
}

} // namespace
