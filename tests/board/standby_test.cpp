// Whatever is done on the active board, the standby holds the same; and one that could not follow
// is filled anew.
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "backup/execute.h"
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/user_label.h"
#include "debug/alarm/backup_alarm.h"
#include "frame/list.h"
#include "frame/peer/cpu_limit.h"
#include "frame/select.h"
#include "ha/smoothing/full_sync.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/model/checkpoint.h"
#include "query/action.h"
#include "tests/fixture/pair.h"

namespace
{

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// Runs the active board through commits, saves, rollbacks, checkpoints and batches, and expects
// the standby to hold the same files and either board to start alone with the same configuration.
// One user's session serves a whole test, and its helpers return result codes, with zero for
// success, which the tests join with a bitwise or. Later tests take away what the standby needs:
// its voice, its memory disk or its disk space. They expect the active board to work on, and the
// standby to be filled anew once it can follow again.
constexpr uint32_t MINUTE_MS = 60000, HOUR_MS = 60 * MINUTE_MS;
// The tests treat this as the limit: after seven minutes a silent standby still counts as one,
// after eight it has been given up.
constexpr uint32_t PATIENCE_MS = 8 * MINUTE_MS; // with a standby that hangs

class Standby : public BoardPair
{
protected:
    void SetUp() override
    {
        BoardPair::SetUp();
        // The session is opened only when the base fixture has set up the board it belongs to.
        user = std::make_unique<User>(*this);
    }
    board::Session &Session() { return user->Session(); }
    uint32_t Do(board::Asker::Question &&question) { return Ask(std::move(question), MINUTE_MS).result; }
    // A refused edit is reported here, but the commit is sent all the same, and its result is the
    // one returned. The steps that expect a refusal rely on this.
    uint32_t Commit(const std::string &line, const board::Session::CommitWish &wish = {})
    {
        EXPECT_EQ(user->Edit(line), 0u);
        return Do(Session().Commit(wish));
    }
    // Each call sets a value not used before, 1801 at first, so the commit is never empty. Going
    // back one such commit therefore gives mtu - 1.
    uint32_t Change(const board::Session::CommitWish &wish = {})
    {
        return Commit("port port1 mtu " + std::to_string(++mtu), wish);
    }
    // The or makes the result zero only if both the save and the choice succeed.
    uint32_t SaveForStart(const std::string &name) { return Do(Session().Save(name)) | Do(Session().SetStartup(name)); }
    // Hands back the question without waiting for it, so that the caller can put it normally with
    // Do or to a silent standby with BesideSilence.
    board::Asker::Question Delete(uint32_t number)
    {
        return Session().Act(CFG_ACTION_DEL_CKP, board::BytesOf(number), 1);
    }
    // A checkpoint under a label of its own.
    board::Asker::Question Take(const std::string &label, bool deletes = false)
    {
        CFG_USER_LABEL_CKP_REC record{.szDescription = "by hand", .uiOper = deletes};
        // One byte less than the field is copied into a zeroed record, so a label that is too long
        // is cut and still ends with a zero.
        label.copy(record.szLabel, sizeof record.szLabel - 1);
        return Session().Act(CFG_ACTION_USER_LABEL_CKP, board::BytesOf(record), 3);
    }
    uint32_t LabelNewest(const std::string &label)
    {
        CFG_TAG_CKP_REC record{};
        // The number of the newest checkpoint is read from this board's control block and travels
        // as decimal text, so this works only while this board is the active one.
        std::to_string(CFG_GetVsCkpCb(0, Local())->PreCommitId).copy(record.szCommitId, sizeof record.szCommitId - 1);
        label.copy(record.szLabel, sizeof record.szLabel - 1);
        return Do(Session().Act(CFG_ACTION_TAG_CKP, board::BytesOf(record), 2));
    }
    uint32_t Clear(const std::string &port)
    {
        // The record carries the interface's name and the command that removes it, for port3 the
        // line "undo port port3".
        CFG_CLEAR_IF_CFG_ACTION record{};
        ("undo port " + port + "\n").copy(reinterpret_cast<char *>(record.aucData80), sizeof record.aucData80 - 1);
        port.copy(record.szIfName, sizeof record.szIfName - 1);
        return Do(Session().Act(CFG_ACTION_CLEAR_PART, board::BytesOf(record), 8));
    }
    uint32_t DeleteFile(const std::string &name)
    {
        board::Writer request(Agent().Id(), CFG_CFGI_DELETE_STARTUP, user->Id(), Agent().NextTransNo());
        // The name goes out by its length, without a closing zero.
        request.Add(0, board::Bytes(reinterpret_cast<const uint8_t *>(name.data()), name.size()));
        return Do(Agent().Ask(request.Take()));
    }
    board::Asker::Question SetStartupMode(uint32_t mode)
    {
        constexpr uint32_t CLASS_STARTUP_MODE = 0x0815618C;
        const CFG_STARTUP_MODE_REC record{mode};
        return Session().Act(CLASS_STARTUP_MODE, board::BytesOf(record), 1);
    }
    uint32_t After(uint32_t result, uint32_t ms)
    {
        // The argument has been evaluated before this body runs, so the time passes after the step
        // whose result is handed on.
        Pass(ms);
        return result;
    }
    // The answer to a question that is asked while the standby says nothing. It is given up meanwhile.
    uint32_t BesideSilence(board::Asker::Question &&question)
    {
        // The coroutine refers to the question, which is the caller's and outlives it. Wrapping it
        // allows the test to let time pass and look whether the answer has come.
        auto task = [](board::Asker::Question &asked) -> board::Task<board::Reply> {
            co_return co_await asked;
        }(question);
        EXPECT_TRUE(PassBesideSilence(PATIENCE_MS, [&] { return task.Done(); }));
        // The value exists only when the task is done; otherwise an error code stands for it, so
        // the caller's comparison with zero fails too.
        return task.Done() ? task.Value().result : CFG_ERR_BUTT;
    }
    // The standby cannot collect the files that come.
    void BreakItsMemoryDisk(bool broken)
    {
        const std::string disk = other.Folder() + Real("/mnt/tmpfs").substr(folder.size());
        // The link has to go first, since a directory cannot be renamed onto something that is not
        // one. Removing a link leaves its target alone.
        if (!broken)
            fs::remove(disk);
        fs::rename(broken ? disk : disk + ".away", broken ? disk + ".away" : disk);
        if (broken)
            fs::create_symlink("/dev/null", disk);
    }

    // Held by pointer so that a test can end the session before its board is switched off or
    // becomes the standby, and open a new one later.
    std::unique_ptr<User> user;
    uint32_t mtu = 1800;
};

class EveryStep : public Standby, public testing::WithParamInterface<std::string>
{
};

TEST_P(EveryStep, LeavesBothBoardsAlikeAndEitherStartsAlone)
{
    enum : uint8_t { ABORT = 2, TRIAL = 3 };
    const std::string ending = GetParam().substr(0, 3);
    // Turns the meaning round: a step that ought to fail gives zero when it did fail, and one when
    // it was accepted.
    const auto refused = [](uint32_t result) -> uint32_t { return result == 0; };
    // The order is part of the test: a confirmation or an abort needs the trial before it, the
    // rollback to aside.cfg the save before it, and the deletions by number the checkpoints made
    // so far.
    const std::pair<const char *, std::function<uint32_t()>> steps[] = {
        {"the batch", [&] { return 0u; }},
        {"a commit", [&] { return Change(); }},
        {"the first save", [&] { return SaveForStart("first." + ending); }},
        {"a labelled commit", [&] { return Change({.label = "kept"}); }},
        {"a refused commit", [&] { return refused(Commit("port port2 speed 4000000")) | user->Discard(); }},
        {"edits in one stage",
         [&] {
             // A user whose edits take effect at once. The refused command stands between two good
             // ones, so it must disturb neither.
             User quick(*this, true);
             return quick.Edit("port port3 mtu 1300") | refused(quick.Edit("port port4 speed 4000000")) |
                    quick.Edit("port port5 mtu 1500") | quick.End();
         }},
        {"a trial", [&] { return Change({.kind = TRIAL, .trialSeconds = 60}); }},
        {"its confirmation", [&] { return Do(Session().Commit()); }},
        {"another trial", [&] { return Change({.kind = TRIAL, .trialSeconds = 60}); }},
        {"its abort", [&] { return Do(Session().Commit({.kind = ABORT})); }},
        {"a trial that runs out", [&] { return After(Change({.kind = TRIAL, .trialSeconds = 60}), 2 * MINUTE_MS); }},
        {"a rollback", [&] { return Change() | Do(Session().Rollback({.commits = 1})); }},
        {"a cleared interface", [&] { return After(Clear("port3"), MINUTE_MS); }},
        {"a label", [&] { return LabelNewest("newest"); }},
        {"a checkpoint by hand", [&] { return Do(Take("mine")); }},
        {"its deletion", [&] { return Do(Take("mine", true)); }},
        {"a deletion of a labelled one", [&] { return Do(Delete(3)); }},
        {"a deletion of the oldest", [&] { return Do(Delete(2)); }},
        {"a save under another name", [&] { return Do(Session().Save("aside.cfg")); }},
        {"a rollback to it", [&] { return Change() | Do(Session().Rollback({.file = "aside.cfg"})); }},
        {"the deletion of that file", [&] { return DeleteFile("aside.cfg"); }},
        {"another startup mode", [&] { return Do(SetStartupMode(1)); }},
        {"the usual one", [&] { return Do(SetStartupMode(0)); }},
        {"a save into the startup file", [&] { return Change() | Do(Session().Save("first." + ending)); }},
        {"a deletion of all", [&] { return Do(Delete(CFG_DEL_CKP_ALL)); }},
        {"another startup file", [&] { return Change() | SaveForStart("second." + ending); }},
        {"a commit behind it", [&] { return Change({.label = "last"}); }},
        {"the session's end", [&] { return user->End(); }},
    };
    Fill();
    for (const auto &[name, step] : steps) {
        ASSERT_EQ(step(), 0u) << name;
        // A difference ends the test here, since each step builds on the ones before and later
        // failures would say nothing new.
        ASSERT_TRUE(Alike()) << "after " << name;
        ASSERT_TRUE(HasStandby()) << "after " << name;
    }
    EXPECT_THAT(other.Shown(), Not(HasSubstr("synchronize failed")));

    const std::string running = Running();
    for (bool itself : {false, true}) {
        StartOtherAlone(); // the second time, that is the first board
        EXPECT_EQ(Running(), running) << itself;
        User again(*this);
        // The last two commits of the steps differ by one in their mtu, so going back once must
        // give mtu - 1. The rollback of the first round does not touch the second board, which is
        // off at that time.
        EXPECT_EQ(Do(again.Session().Rollback({.commits = 1})), 0u) << itself;
        EXPECT_THAT(Running(), HasSubstr("port port1 mtu " + std::to_string(mtu - 1))) << itself;
    }
}

INSTANTIATE_TEST_SUITE_P(StartupFiles, EveryStep, testing::Values("dat", "cfg", "zip"));

TEST_F(Standby, AnOlderFileThatIsChosenIsWhatEitherBoardStartsFrom)
{
    Fill();
    EXPECT_EQ(Change() | Do(Session().Save("old.dat")), 0u);
    // Taken right after the save, so it lacks the two changes that follow. The start must give
    // this state although newer ones exist on the disk.
    const std::string old = Running();
    EXPECT_EQ(Change() | SaveForStart("new.dat") | Change() | Do(Session().SetStartup("old.dat")), 0u);
    EXPECT_TRUE(Alike());
    StartOtherAlone();
    EXPECT_EQ(Running(), old);
}

TEST_F(Standby, WithoutAStartupFileEitherBoardStartsEmpty)
{
    // Taken before the first change. After the reset neither the saved file nor the later commit
    // may come back.
    const std::string factory = Running();
    Fill();
    EXPECT_EQ(Change() | SaveForStart("kept.dat") | Change() |
                  Do(Session().Act(CFG_ACTION_RESET_STARTUP, board::BytesOf(uint16_t{0}), 2)),
              0u);
    EXPECT_TRUE(Alike());
    StartOtherAlone();
    EXPECT_EQ(Running(), factory);
}

TEST_F(Standby, OneThatComesLateStartsAloneWithWhatWasNeverSaved)
{
    // The last change is in no startup file, and the standby joins only afterwards. It must
    // therefore get this change with the batch, and the commit behind it in the usual way.
    EXPECT_EQ(SaveForStart("kept.dat") | Change() | Do(Session().Save("kept.dat")) | Change(), 0u);
    Fill();
    EXPECT_EQ(Commit("port port2 mtu 1222"), 0u);
    EXPECT_TRUE(Alike());
    const std::string running = Running();
    StartOtherAlone();
    EXPECT_EQ(Running(), running);
}

TEST_F(Standby, ABoardThatHasTakenOverStartsWithEverything)
{
    Fill();
    EXPECT_EQ(Change() | SaveForStart("kept.dat") | Change(), 0u);
    SwitchOver();
    // A save lies between the two commits, so this board has to record both what the file covers
    // and the change that came after it.
    AskOther("port port2 mtu 1222\ncommit\nsave other.dat\nport port3 mtu 1333\ncommit");
    EXPECT_TRUE(Alike());
    TakeOver();
    const std::string running = Running();
    EXPECT_THAT(running, HasSubstr("port port3 mtu 1333"));
    // The restart reads this board's own disk, so it proves that what was received as standby was
    // also written.
    Restart();
    EXPECT_EQ(Running(), running);
}

TEST_F(Standby, CheckpointsDeletedInItsAbsenceStayDeleted)
{
    Fill();
    EXPECT_EQ(Change({.label = "gone"}) | Change(), 0u);
    KillStandby();
    // The standby is away and still has the labelled checkpoint on its disk. Filling it must
    // remove what the active board no longer has, not just add what is new.
    EXPECT_EQ(Change() | Do(Delete(CFG_DEL_CKP_ALL)), 0u);
    Fill();
    EXPECT_TRUE(Alike());
    SwitchOver();
    EXPECT_THAT(AskOther("display checkpoints"), Not(HasSubstr("gone")));
}

TEST_F(Standby, LocalBackupsAndDailyCheckpointsFollowDayByDay)
{
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    EXPECT_EQ(user->Edit("autocheckpoint 0 hour 2 minute 30"), 0u);
    EXPECT_EQ(
        Commit("localbackup 0 interval 1 hour 3 minute 30 enabled 1 cpu 90 files 2 space 0 postfix zip changed 1"), 0u);
    EXPECT_EQ(user->End(), 0u);
    Fill();
    for (int day = 1; day <= 4; ++day) {
        user = std::make_unique<User>(*this);
        EXPECT_EQ(Change(), 0u);
        if (day == 4) { // the backup of this day is the same as the last one
            // The commits give 1801, 1802 and 1803 on the first three days. The fourth sets 1804
            // and goes back to 1803, so its backup would equal that of day three.
            EXPECT_EQ(Commit("port port1 mtu " + std::to_string(mtu - 1)), 0u);
        }
        EXPECT_EQ(user->End(), 0u);
        PassDays(1);
        EXPECT_TRUE(Alike()) << "day " << day;
    }
    const auto files = DurableFiles(other.Folder());
    const auto count = [&](const char *part) {
        return std::ranges::count_if(files,
                                     [&](const auto &file) { return file.first.find(part) != std::string::npos; });
    };
    // Four days have passed, but the configuration allows two files, and an older backup has to
    // make room on the standby as well.
    EXPECT_EQ(count("$_autobackup/"), 3); // two, and their list
    EXPECT_GE(count("SYSTEM_"), 3);
}

TEST_F(Standby, GetsADailyCheckpointThatIsDueWhileItIsFilled)
{
    constexpr QEB_SYSTIME DUE_SOON{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 27};
    PLT_SetWallClock(&DUE_SOON);
    EXPECT_EQ(Commit("autocheckpoint 0 hour 2 minute 30") | Change() | user->End(), 0u);
    Pass(170000);
    other.Start(folder);
    StepUntil([&] { return IsBatchRunning(Local()->stBackupCb); });
    // After 170 seconds it is nearly 02:30. The batch is then under way, and moving the clock on
    // by 20 seconds makes the checkpoint due in the middle of it.
    PLT_ClockMove(20000);
    Pass(15 * MINUTE_MS); // a refused one is tried again
    EXPECT_EQ(CFG_CycleCkp_GetCtrlCb(0, Local())->stDailyList.uiCount, 1u);
    EXPECT_TRUE(Alike());
}

class StandbyOfSystems : public Standby
{
protected:
    // The models are replaced in the constructor, before SetUp runs and builds the boards from
    // them.
    StandbyOfSystems() { models = board::VirtualProduct(); }
};

TEST_F(StandbyOfSystems, GetsTheSavedFilesOfEach)
{
    constexpr uint32_t RED = 3;
    EXPECT_EQ(SaveForStart("all.dat"), 0u);
    EXPECT_EQ(Commit("vscontainer 3 mode 1 name red state 1"), 0u);
    Pass(MINUTE_MS);
    Fill();
    User red(*this, false, {.vs = RED});
    EXPECT_EQ(red.Edit("vlan 3 7") | Do(red.Session().Commit()), 0u);
    EXPECT_EQ(Do(red.Session().Save("red.cfg")) | Do(red.Session().SetStartup("red.cfg")), 0u);
    EXPECT_TRUE(Alike());
    // The change is made in the system red but saved by the first user's session, which saves for
    // all systems at once.
    EXPECT_EQ(red.Edit("vlan 3 8") | Do(red.Session().Commit()) | Do(Session().SaveAll("all.dat")), 0u);
    EXPECT_TRUE(Alike());
    StartOtherAlone();
    EXPECT_TRUE(Run([&] { return Running(RED).find("vlan 3 8") != std::string::npos; }, MINUTE_MS)) << Running();
}

// These are seen when they have come back: by a batch to the other board, and by one from there.
TEST_F(StandbyOfSystems, GetsTheRowsThatNoFileKeeps)
{
    constexpr uint32_t LEASE = 0x07F01F13;
    const auto leases = [&] {
        struct Lease {
            uint32_t id, seconds;
        };
        uint32_t db = CFG_DB_NONE;
        CFG_GetRDBID(0, 0, &db, Local());
        std::vector<Lease> rows;
        // The rows are read straight from the running database and put into a map by their number,
        // so that two readings can be compared whatever the order of the rows.
        Select(db, CMF_GetTabIdByClassId(LEASE)).All<1, 2>(rows);
        std::map<uint32_t, uint32_t> found;
        for (const Lease &row : rows)
            found[row.id] = row.seconds;
        return found;
    };
    for (int id = 1; id <= 120; ++id) // more than one chunk
        EXPECT_EQ(user->Edit("lease " + std::to_string(id) + " seconds 5"), 0u);
    EXPECT_EQ(Do(Session().Commit()), 0u);
    Fill();
    EXPECT_EQ(user->Edit("undo lease 8"), 0u);
    EXPECT_EQ(Commit("lease 7 seconds 77"), 0u);
    const auto before = leases();
    // Of 120 leases one was removed and one only changed, which leaves 119.
    ASSERT_EQ(before.size(), 119u);
    SwitchOver();
    EXPECT_EQ(leases(), before);
}

TEST_F(Standby, GetsTheChangesThatASynchronisationWillAskFor)
{
    const auto changes = [&] {
        uint32_t db = CFG_DB_NONE;
        uint16_t table = 0;
        CMF_DB_TBLINFO info{};
        CFG_GetDepositoryDBID(&db, Local());
        // The block starts zeroed, so the count is zero when the table cannot be found.
        if (MIM_LIB_RealGetCkpinfoTblId(0, db, &table, Local()) == 0)
            CMF_TPC_GetTblInfo(CFG_DB_NONE, db, table, &info);
        return info.uiActRec;
    };
    // A synchronisation is begun and ended before the first change, so the changes counted below
    // all come after it.
    for (uint16_t step : {CFG_BLOCK_FULLSYNC_BEGIN, CFG_BLOCK_FULLSYNC_END})
        EXPECT_EQ(
            Do(Agent().Ask(
                board::Writer(Agent().Id(), CFG_CFGI_FULL_SYNC, user->Id(), Agent().NextTransNo()).Add(step).Take())),
            0u);
    EXPECT_EQ(Change(), 0u);
    Fill();
    EXPECT_EQ(Commit("port port2 mtu 1222"), 0u);
    const uint32_t before = changes();
    // One change came with the batch and one after it. At least two records make sure that both
    // ways are covered by the comparison.
    ASSERT_GE(before, 2u);
    SwitchOver();
    EXPECT_EQ(changes(), before);
}

TEST_F(Standby, NoSaveIsMadeUnderOverload)
{
    enum : uint32_t { BEGINS = 1, ENDS = 2 };
    const auto overload = [&](uint32_t state) {
        const uint32_t notice[] = {1, state};
        PLT_PostHa(PLT_HA_OVERLOAD, notice, sizeof notice);
        // No time passes, but the board gets a turn in which it can take up the notice.
        Pass(0);
    };
    overload(BEGINS);
    EXPECT_NE(Do(Session().Save("busy.dat")), 0u);
    overload(ENDS);
    // The same save succeeds now, so the refusal above was due to the overload and not to the
    // file.
    EXPECT_EQ(Do(Session().Save("busy.dat")), 0u);
}

// A silent standby stands for one that loses its power before it has read what was sent.
TEST_F(Standby, WhatTheNextStartGivesIsAnsweredOnlyWhenTheStandbyHasIt)
{
    enum : uint8_t { TRIAL = 3 };
    // The order matters: the first request confirms the trial started below, and the third chooses
    // the file that the second has saved.
    const std::pair<const char *, std::function<board::Asker::Question()>> requests[] = {
        {"a confirmation", [&] { return Session().Commit(); }},
        {"a save", [&] { return Session().Save("new.cfg"); }},
        {"a choice", [&] { return Session().SetStartup("new.cfg"); }},
        {"a reset", [&] { return Session().Act(CFG_ACTION_RESET_STARTUP, board::BytesOf(uint16_t{0}), 2); }},
    };
    Fill();
    EXPECT_EQ(SaveForStart("kept.dat") | Change({.kind = TRIAL, .trialSeconds = 3600}), 0u);
    for (const auto &[name, request] : requests) {
        other.Silence(true);
        auto answer = [](auto &ask) -> board::Task<board::Reply> { co_return co_await ask(); }(request);
        // Five seconds would be plenty with a standby that speaks, so an answer within them would
        // mean that the board had not waited for it.
        EXPECT_FALSE(PassBesideSilence(5000, [&] { return answer.Done(); })) << name;
        other.Silence(false);
        EXPECT_EQ(Wait(std::move(answer), MINUTE_MS).result, 0u) << name;
    }
}

TEST_F(Standby, AConfirmationAndAStartupModeThatComeDuringItsBatchReachIt)
{
    enum : uint8_t { TRIAL = 3 };
    Fill(); // so that both have the same files
    EXPECT_EQ(SaveForStart("kept.dat") | Change({.kind = TRIAL, .trialSeconds = 3600}), 0u);
    KillStandby();
    other.Start(folder);
    // The batch has just begun when the standby falls silent, so both requests arrive while it is
    // open and cannot be finished.
    StepUntil([&] { return Local()->stBackupCb.BatchState == CFG_BATCH_START; });
    other.Silence(true);
    const auto send = [](board::Asker::Question &question) -> board::Task<board::Reply> {
        co_return co_await question;
    };
    // The questions have names because the coroutines only refer to them, and they must live until
    // both answers are there.
    auto confirmation = Session().Commit(), mode = SetStartupMode(1);
    auto confirmed = send(confirmation), set = send(mode);
    PassBesideSilence(1000, [] { return false; });
    other.Silence(false);
    EXPECT_EQ(Wait(std::move(confirmed), MINUTE_MS).result | Wait(std::move(set), MINUTE_MS).result, 0u);
    EXPECT_TRUE(Alike());
    // The usual mode is restored before the start, so that the comparison is about the confirmed
    // configuration.
    EXPECT_EQ(Do(SetStartupMode(0)), 0u);
    const std::string running = Running();
    StartOtherAlone();
    EXPECT_EQ(Running(), running);
}

// The first file needs several turns to get out, and the second one none.
TEST_F(Standby, ALongFileIsNotOvertakenByTheNextChoice)
{
    std::ofstream text(Real("home/long.cfg"));
    // Each line has 45 bytes, which makes about 2.7 million bytes of comment in front of the one
    // command that counts.
    for (int line = 0; line < 60000; ++line)
        text << "# so that it takes more than thirty messages\n";
    // The stream stays open until the test ends, so without the flush the last lines might be
    // missing from the file that is read.
    text << "port port7 mtu 1777\n" << std::flush;
    Fill();
    EXPECT_EQ(Change() | Do(Session().Save("short.dat")), 0u);
    User second(*this);
    const auto choose = [](board::Session &session, const char *name) -> board::Task<board::Reply> {
        co_return co_await session.SetStartup(name);
    };
    // The silence lets both choices pile up before anything is taken in, so the short one has its
    // chance to get ahead.
    other.Silence(true);
    auto longOne = choose(Session(), "long.cfg"), shortOne = choose(second.Session(), "short.dat");
    PassBesideSilence(1000, [] { return false; });
    other.Silence(false);
    Wait(std::move(longOne), MINUTE_MS); // with a warning: it is not signed
    EXPECT_EQ(Wait(std::move(shortOne), MINUTE_MS).result, 0u);
    EXPECT_EQ(Change(), 0u);
    EXPECT_TRUE(Alike());
    const std::string running = Running();
    StartOtherAlone();
    // short.dat was chosen last. Had the long file arrived after it, the standby would start from
    // the wrong one.
    EXPECT_EQ(Running(), running);
}

// ---- A batch that cannot begin, or end

TEST_F(Standby, ABatchWaitsForALockHoweverLongItIsHeld)
{
    CFG_SCRIPT_LOCK_PARA lock{};
    lock.ucType = CFG_SCRIPT_LOCK_EXCLUSIVE;
    EXPECT_EQ(Do(Session().LockForScript(lock)), 0u);
    other.Start(folder);
    // The batch is wanted but has not begun: the exclusive lock is held by a session of the active
    // board.
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.BatchState == CFG_BATCH_TODO; }, MINUTE_MS));
    PassDays(1); // its wait ends after eleven hours
    EXPECT_FALSE(HasStandby());
    // Only the release may start it, so the standby must be there soon afterwards without any
    // further request.
    EXPECT_EQ(Do(Session().LockForScript(lock, CFG_BLOCK_SCRIPT_UNLOCK)), 0u);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_TRUE(Alike());
}

TEST_F(Standby, OneThatFallsSilentInItsBatchIsGivenUpAndFilledLater)
{
    // A reference, so each look below shows the state of the moment.
    const uint8_t &state = Local()->stBackupCb.BatchState;
    User leaver(*this);
    EXPECT_EQ(leaver.Edit("port port1 mtu 1111") | user->EndTransaction(), 0u);
    // The transaction is begun anew with a wait of ten seconds. The batch lasts far longer, and
    // the commit must still succeed: waiting for a batch is not charged to that limit.
    EXPECT_EQ(Ask(Session().Begin(false, 10)).result, 0u); // so long for another user, as at the console
    EXPECT_EQ(user->Edit("port port2 mtu 1222"), 0u);
    other.Start(folder);
    StepUntil([&] { return state == CFG_BATCH_START || state == CFG_BATCH_VERIFY; });
    other.Silence(true);
    const auto commit = [](board::Session &session) -> board::Task<board::Reply> {
        co_return co_await session.Commit();
    };
    auto forgotten = commit(leaver.Session()), patient = commit(Session()); // they wait for the end of the batch
    // The leaver ends the session while its commit is still waiting. Both must get an answer, and
    // the commit an error, without its change ever coming into force.
    auto goodbye = leaver.Session().End();
    // Ten seconds beyond the patience with a silent standby, so that the batch is given up first
    // and the commit has time to follow.
    ASSERT_TRUE(PassBesideSilence(PATIENCE_MS + 10000, [&] { return patient.Done(); }));
    EXPECT_EQ(patient.Value().result, 0u);
    EXPECT_EQ(state, CFG_BATCH_END);
    EXPECT_FALSE(HasStandby());
    EXPECT_TRUE(goodbye.Done() && forgotten.Done() && forgotten.Value().result);
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port2 mtu 1222"), Not(HasSubstr("1111"))));
    other.Silence(false);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(Change(), 0u);
    EXPECT_TRUE(Alike());
}

TEST_F(Standby, WhoHasWaitedForABatchSoonHearsOfATrialBehindIt)
{
    enum : uint8_t { TRIAL = 3 };
    constexpr uint32_t WAIT_SECONDS = 10; // for another user, as at the console
    User rival(*this);
    EXPECT_EQ(rival.EndTransaction() | Ask(rival.Session().Begin(false, WAIT_SECONDS)).result, 0u);
    EXPECT_EQ(rival.Edit("port port1 mtu 1111") | user->Edit("port port2 mtu 1222"), 0u);
    other.Start(folder);
    StepUntil([&] { return Local()->stBackupCb.BatchState == CFG_BATCH_START; });
    const auto send = [](board::Asker::Question &question) -> board::Task<board::Reply> {
        co_return co_await question;
    };
    auto trial = Session().Commit({.kind = TRIAL, .trialSeconds = 7200}), commit = rival.Session().Commit();
    auto begun = send(trial), refused = send(commit);
    EXPECT_EQ(Wait(std::move(begun), MINUTE_MS).result, 0u);
    // The trial would hold the configuration for 7200 seconds. The rival must hear of it within
    // 15, its own wait of ten and five to spare.
    EXPECT_NE(Wait(std::move(refused), (WAIT_SECONDS + 5) * 1000).result, 0u);
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port2 mtu 1222"), Not(HasSubstr("1111"))));
}

// ---- A standby that cannot follow

TEST_F(Standby, OneThatMissedACommitIsFilledAnew)
{
    Fill();
    EXPECT_EQ(Change(), 0u);
    BreakItsMemoryDisk(true);
    // The commit is in force on the active board, and the code says only that something went wrong
    // beside it.
    EXPECT_EQ(Commit("port port2 mtu 1222"), CFG_ERR_EFFECT_WITH_ERR);
    ASSERT_THAT(Running(), HasSubstr("port port2 mtu 1222"));

    // Its batches fail, too; the active board works on between them.
    Pass(3 * MINUTE_MS);
    EXPECT_FALSE(HasStandby());
    EXPECT_EQ(Change(), 0u);
    BreakItsMemoryDisk(false);
    // Nothing tells the active board that the disk works again, so the test allows an hour for a
    // later attempt.
    ASSERT_TRUE(Run([&] { return HasStandby(); }, HOUR_MS));
    EXPECT_TRUE(Alike());
    SwitchOver();
    EXPECT_THAT(AskOther("display current"), HasSubstr("port port2 mtu 1222"));
}

// To the active board a change that was taken back is none, whatever somebody else has made of that name meanwhile.
TEST_F(Standby, HearsNothingOfWhatWasTakenBack)
{
    Fill();
    User anna(*this, Host().Line());
    for (const char *then : {"port port8", "port port9 mtu 1601", "undo port port9"}) {
        // Anna's port9 exists only in her candidate, while the other user commits one of the same
        // name. Her undo takes back her own edit and must not be sent as a change to the committed
        // port.
        EXPECT_EQ(anna.Edit("port port9 mtu 1602") | Commit("port port9 descr other"), 0u);
        EXPECT_EQ(anna.Edit("undo port port9") | anna.Edit(then) | anna.Commit(), 0u);
        EXPECT_TRUE(Alike()) << then;
        // Its result is not checked, since in the third round the port may be gone already.
        user->Edit("undo port port9");
        EXPECT_EQ(user->Commit(), 0u);
    }
    std::ostringstream log; // where it cannot follow it says so, and is filled anew
    log << std::ifstream(other.Folder() + "/qebv8/os/run/var/log/cfg_R1L2.log").rdbuf();
    EXPECT_THAT(log.str(), AllOf(HasSubstr("CFG"), Not(HasSubstr("peer data synchronize failed"))));
}

// The test's board is the standby: only its disk can be made full.
class FullDisk : public Standby
{
protected:
    void SetUp() override
    {
        Standby::SetUp();
        EXPECT_EQ(SaveForStart("kept.dat") | Change(), 0u);
        Fill();
        // The session belongs to this board as the active one, so it ends before the roles change.
        user.reset();
        SwitchOver();
        // From here on this board, now the standby, cannot write. The commits on the other board
        // must succeed with a notice, and the missing first letter in the unwanted text covers
        // both spellings of the word.
        PLT_SetDiskFree(0);
        EXPECT_THAT(
            AskOther("port port2 mtu 1222\ncommit\nport port3 mtu 1333\ncommit label full\nsave kept.dat"),
            AllOf(HasSubstr("in force here, but not on the standby yet, whose disk is full"), Not(HasSubstr("rror"))));
    }
    void TearDown() override
    {
        // The free space is set in the platform and not in the fixture, so it is restored here
        // even if a test has ended early.
        PLT_SetDiskFree(UINT32_MAX);
        Standby::TearDown();
    }
};

TEST_F(FullDisk, CostsTheActiveBoardNothingAndIsMadeUpForWhenThereIsRoom)
{
    Pass(MINUTE_MS);
    // The configuration in memory follows even though nothing could be written, and the alarm
    // tells of the difference.
    EXPECT_THAT(Running(), HasSubstr("port port3 mtu 1333"));
    EXPECT_TRUE(CFG_IsBackupFailAlarmExist(CFG_BAKFAIL_NO_SPACE, Local()));
    PLT_SetDiskFree(UINT32_MAX);
    Pass(MINUTE_MS);
    EXPECT_TRUE(Alike());
    EXPECT_FALSE(CFG_IsBackupFailAlarmExist(CFG_BAKFAIL_NO_SPACE, Local()));
    const std::string running = Running();
    // The start uses this board's disk alone, so the two commits that found no room must have been
    // written since.
    StartThisAlone();
    EXPECT_EQ(Running(), running);
}

TEST_F(FullDisk, LeavesNoGapInWhatTheBoardStartsFromAfterItsTakeOver)
{
    TakeOver();
    PLT_SetDiskFree(UINT32_MAX);
    user = std::make_unique<User>(*this);
    // The new commit is the first that finds room. The two before it were never written, so
    // storing this one by itself would leave a gap that the restart below would show.
    EXPECT_EQ(After(Change(), 2000), 0u);
    const std::string running = Running();
    EXPECT_THAT(running, HasSubstr("port port3 mtu 1333"));
    Restart();
    EXPECT_EQ(Running(), running);
}

// Until all has come, it keeps what it would start with by itself.
TEST_F(Standby, WithoutRoomForItsOwnNextStartIsFilledWhenThereIsSome)
{
    constexpr int PORTS = 2000, FREE_KB = 200; // enough for what the other one has
    Fill();
    KillStandby();
    const std::string running = Running();
    std::ofstream text(Real("home/many.cfg"));
    for (int port = 0; port < PORTS; ++port)
        text << "port one-of-many-" << port << '\n';
    text.close();
    // This board now has 2000 ports of its own in its startup file, which the other board knows
    // nothing of.
    EXPECT_EQ(Do(Session().Rollback({.file = "many.cfg"})) | SaveForStart("own.cfg"), 0u);
    user.reset();
    SwitchOff();
    other.Start(folder, true);
    PLT_SetDiskFree(FREE_KB);
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    // The space would do for the other board's files but not for keeping its own startup beside
    // them, so the filling has to wait.
    EXPECT_FALSE(Run([&] { return IsFilled(); }, MINUTE_MS));
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_TRUE(Run([&] { return IsFilled(); }, MINUTE_MS));
    // The ports of its own are gone: it has what the other board had when this one went its own
    // way.
    EXPECT_EQ(Running(), running);
}

// Otherwise it would take over, and one day start with what it had before.
TEST_F(Standby, ThatCannotWriteWhatItsNextStartGivesIsNotFilledYet)
{
    EXPECT_EQ(SaveForStart("kept.dat") | Change(), 0u);
    Fill();
    KillStandby();
    EXPECT_EQ(Commit("port own"), 0u);
    user.reset();
    SwitchOff();
    other.Start(folder, true);
    const std::string obstacle = Real("data/box/running.new");
    // A directory under the name of the file that is to be written makes the writing fail,
    // although there is room enough.
    fs::create_directory(obstacle);
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    Pass(MINUTE_MS);
    EXPECT_FALSE(IsFilled());
    fs::remove(obstacle);
    ASSERT_TRUE(Run([&] { return IsFilled(); }, 10 * MINUTE_MS));
    TakeOver();
    user = std::make_unique<User>(*this);
    EXPECT_EQ(Change(), 0u);
    const std::string running = Running();
    EXPECT_THAT(running, Not(HasSubstr("port own")));
    configuration.uiRole = CFG_HA_ROLE_MASTER;
    // The port that was committed alone must not come back from the disk, neither at the take-over
    // nor at this restart as master.
    Restart();
    EXPECT_EQ(Running(), running);
}

// It falls silent before the step, and speaks again when it has long been given up.
class Silence : public Standby, public testing::WithParamInterface<std::string>
{
};

TEST_P(Silence, CostsTheActiveBoardNothingButTime)
{
    Fill();
    EXPECT_EQ(Change() | Change() | Change() | user->Edit("port port2 mtu 1222"), 0u);
    const std::string &step = GetParam();
    const bool isHeldBack = step == "commit_behind_much"; // which the standby has not taken yet
    // For the steps that are not commits themselves, port2 is committed while the standby still
    // listens, so that only the step falls into the silence.
    if (step != "commit" && step != "label" && !isHeldBack) {
        EXPECT_EQ(Do(Session().Commit()), 0u);
    }
    const CFG_CPULIMIT_CFG limit{80, 100, 0, 0};
    other.Silence(true);
    if (isHeldBack)
        PLT_FlowLimit(Local()->PeerCid, 0);
    EXPECT_EQ(BesideSilence(isHeldBack || step == "commit" ? Session().Commit()
                            : step == "label"              ? Session().Commit({.label = "quiet"})
                            : step == "checkpoint"         ? Take("quiet")
                            : step == "deletion"           ? Delete(2)
                            : step == "rollback"           ? Session().Rollback({.commits = 2})
                            : step == "limit"              ? Session().Act(0x09BF6172, board::BytesOf(limit), 4)
                                                           : Session().Save("quiet.dat")),
              0u);
    // Going back two commits removes port2 and the last of the three changes. After any other step
    // the port must be there.
    EXPECT_EQ(Running().find("port port2 mtu 1222") == std::string::npos, step == "rollback");
    // Ten minutes are longer than the patience of eight, so the standby has been given up in any
    // case before it speaks again.
    PassBesideSilence(10 * MINUTE_MS, [] { return false; });
    other.Silence(false);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(Change(), 0u);
    EXPECT_TRUE(Alike());
}

// The parameters also serve as the names of the tests, so they may contain only letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(Steps, Silence,
                         testing::Values("commit", "commit_behind_much", "label", "checkpoint", "deletion", "rollback",
                                         "limit", "save"),
                         [](const auto &test) { return test.param; });

// It falls silent when one of a commit's events is on its way. After seven minutes it is only slow.
class SilenceInACommit : public Standby, public testing::WithParamInterface<std::tuple<CFG_BAK_EVT, uint32_t>>
{
};

TEST_P(SilenceInACommit, LeavesItInForce)
{
    const auto [event, ms] = GetParam();
    Fill();
    EXPECT_EQ(user->Edit("port port2 mtu 1222"), 0u);
    auto commit = [](board::Session &session) -> board::Task<board::Reply> {
        co_return co_await session.Commit();
    }(Session());
    const auto isOnItsWay = [&, event = event] {
        const auto *first = ListHead<CFG_BAK_TRANS>(Local()->stBackupCb.stTransList);
        // Looks at the first transaction on the active board's list for the standby; an empty list
        // means that none is on its way.
        return first && first->usEventType == event;
    };
    StepUntil(isOnItsWay);
    other.Silence(true);
    PassBesideSilence(ms, [] { return false; });
    EXPECT_EQ(HasStandby(), ms < PATIENCE_MS);
    // Once the standby has been given up, the commit may not wait any longer and must have its
    // answer already.
    EXPECT_TRUE(ms < PATIENCE_MS || commit.Done());
    other.Silence(false);
    // Only a standby that is given up during the last of the three events has missed a commit
    // already in force, which the user is told. With the earlier events the commit simply goes on
    // without it.
    const bool isMissed = event == CFG_BAKEVT_COMMIT_CDB && ms == PATIENCE_MS;
    EXPECT_EQ(Wait(std::move(commit), MINUTE_MS).result, isMissed ? CFG_ERR_EFFECT_WITH_ERR : 0u);
    EXPECT_THAT(Running(), HasSubstr("port port2 mtu 1222"));
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(Change(), 0u);
    EXPECT_TRUE(Alike());
}

// Three events with two lengths of silence make six tests, one length on either side of the moment
// at which the standby is given up.
INSTANTIATE_TEST_SUITE_P(Events, SilenceInACommit,
                         testing::Combine(testing::Values(CFG_BAKEVT_PRE_COMMIT, CFG_BAKEVT_CREATE_DEP,
                                                          CFG_BAKEVT_COMMIT_CDB),
                                          testing::Values(7 * MINUTE_MS, PATIENCE_MS)));

} // namespace
