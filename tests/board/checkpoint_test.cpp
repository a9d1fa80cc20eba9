// What a user can do with the checkpoints that his commits have left: delete and label them.
#include <filesystem>
#include <fstream>

#include "checkpoint/checkpoint_folder.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback_query.h"
#include "checkpoint/rubbish_scan.h"
#include "checkpoint/user_label.h"
#include "frame/list.h"
#include "query/action.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

constexpr uint32_t CLASS_LABELLED_CKP = 0x08156203, MINUTE_MS = 60000;

// Tests drive the board through one user and then compare the lists, the files and the wait queue.
// Where they start on a fresh board with Commit(), the first one sets mtu 9001 and leaves
// checkpoint 0, the second sets 9002 and leaves 1, so the mtu in the running configuration tells
// which checkpoint a rollback has reached.
class CheckpointScenario : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        user = std::make_unique<User>(*this);
    }
    void TearDown() override
    {
        // The user holds a session on the board and has to go before the board does. Tests that
        // restart reset it for the same reason and make a new one afterwards.
        user.reset();
        BoardScenario::TearDown();
    }

    void Commit(const std::string &label = "")
    {
        // A new value each time, so that there is a change to commit, also after a rollback has
        // brought an older mtu back.
        EXPECT_EQ(user->Edit("port port1 mtu " + std::to_string(++mtu)), 0u);
        EXPECT_EQ(user->Commit({.label = label}), 0u);
    }
    uint32_t Delete(uint32_t number)
    {
        // The number is a count, not an id: so many checkpoints leave the front of the normal
        // list, and the last of them becomes the base. With 0 to 3 listed, 3 takes off 0, 1 and 2,
        // makes 2 the base and leaves 3. A count of 0, or one above the length of the list, is
        // refused.
        return Ask(user->Session().Act(CFG_ACTION_DEL_CKP, board::BytesOf(number), 1), MINUTE_MS).result;
    }
    // Takes a checkpoint under a label, or deletes it.
    uint32_t Take(const std::string &label, bool deletes = false)
    {
        CFG_USER_LABEL_CKP_REC record{.szDescription = "by hand", .uiOper = deletes};
        // copy() writes no terminator. The record starts out zeroed and its last byte is left
        // alone, so a label that is too long is cut and still ends in a zero.
        label.copy(record.szLabel, sizeof record.szLabel - 1);
        return Ask(user->Session().Act(CLASS_LABELLED_CKP, board::BytesOf(record), 3), 60 * MINUTE_MS).result;
    }
    // Labels a checkpoint; an empty label takes the old one away.
    uint32_t Label(uint32_t id, const std::string &label)
    {
        CFG_TAG_CKP_REC record{};
        // The id travels as text here, unlike the binary number that Delete() sends.
        std::to_string(id).copy(record.szCommitId, sizeof record.szCommitId - 1);
        label.copy(record.szLabel, sizeof record.szLabel - 1);
        return Ask(user->Session().Act(CFG_ACTION_TAG_CKP, board::BytesOf(record), 2), MINUTE_MS).result;
    }

    CFG_VS_CKP_CB &Block() const { return *CFG_GetCurVsCkpCb(0, Local()); }
    static std::vector<std::string> ListOf(const DLL_LIST &list)
    {
        std::vector<std::string> found;
        // The leading colons are needed because this method hides the fixture's template of the
        // same name. Number and label are joined without a gap: checkpoint 1 labelled "kept" reads
        // "1kept", and without a label just "1".
        for (const CFG_CKP_INFO &one : ::ListOf<CFG_CKP_INFO>(list))
            found.push_back(std::to_string(one.stRec.uiCommitId) + one.stRec.UserLabel);
        return found;
    }
    // A labelled checkpoint stays in this list, with its label, as long as it belongs to the
    // history. It moves to the labelled list when a delete takes it off the front.
    std::vector<std::string> Normal() const { return ListOf(Block().stNormalList); }
    std::vector<std::string> Labelled() const { return ListOf(Block().stLabelList); }
    std::string Base() const { return Block().pstBase ? std::to_string(Block().pstBase->stRec.uiCommitId) : "none"; }
    // Checkpoint files, wherever they lie.
    static std::vector<std::string> Files()
    {
        std::vector<std::string> names;
        for (const char *folder : {"home/$_checkpoint", "data/lr/checkpoint"})
            for (const auto &entry : std::filesystem::directory_iterator(Real(folder)))
                if (isdigit(entry.path().filename().string()[0]))
                    names.push_back(entry.path().stem());
        // The folders are read in no fixed order. Names are sorted as text, which puts "10" before
        // "2" and the first base, 4294967295, behind 0 to 3.
        std::sort(names.begin(), names.end());
        return names;
    }
    size_t Waiting() const
    {
        uint16_t queue = CFG_QUEUE_NONE;
        CFG_GetAppQueueID(Local()->uiLrID, 0, Local(), &queue);
        // Work that has been answered must not stay in the queue, so tests expect 0 here after
        // deletes and after refusals alike.
        return Local()->pstWaitQueue[queue].stMsgList.uiCount;
    }

    std::unique_ptr<User> user;
    uint32_t mtu = 9000;
};

TEST_F(CheckpointScenario, TheOldestCheckpointsAreDeletedAndTheNextOneBecomesTheBase)
{
    for (const char *label : {"", "kept", "", ""})
        Commit(label);
    EXPECT_THAT(Normal(), ElementsAre("0", "1kept", "2", "3"));
    EXPECT_EQ(Delete(5), CFG_ERR_RESERVEDF);
    EXPECT_EQ(Delete(0), CFG_ERR_RESERVEDF);
    EXPECT_EQ(Delete(3), 0u); // the base, 0 and 1
    EXPECT_EQ(Base(), "2");
    EXPECT_THAT(Normal(), ElementsAre("3"));
    EXPECT_THAT(Labelled(), ElementsAre("1kept"));
    // 1 keeps its file for its label, 2 as the base and 3 as the history; 0 and the old base have
    // lost theirs.
    EXPECT_THAT(Files(), ElementsAre("1", "2", "3"));
    EXPECT_EQ(Waiting(), 0u);

    user.reset();
    Restart(); // to the state of the newest checkpoint, so that no other one is needed
    EXPECT_EQ(Base(), "2");
    EXPECT_THAT(Normal(), ElementsAre("3"));
    EXPECT_THAT(Labelled(), ElementsAre("1kept"));
}

// Without a base, and with labels on all that goes, no file is deleted.
TEST_F(CheckpointScenario, LabelledCheckpointsOutliveTheHistory)
{
    for (const char *label : {"one", "two", ""})
        Commit(label);
    CFG_DelBaseCkp(0, Local());
    EXPECT_EQ(Delete(2), 0u);
    EXPECT_THAT(Labelled(), ElementsAre("0one", "1two")); // the second one as the base, too
    EXPECT_EQ(Base(), "1");
    EXPECT_THAT(Normal(), ElementsAre("2"));
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(CheckpointScenario, AllAreDeletedButTheLastState)
{
    for (const char *label : {"", "kept", ""})
        Commit(label);
    EXPECT_EQ(Delete(CFG_DEL_CKP_ALL), 0u);
    EXPECT_THAT(Normal(), IsEmpty());
    EXPECT_THAT(Labelled(), IsEmpty());
    // The newest state survives as the base, although the normal list is empty. Numbering goes on
    // from there: the next commit gets 3, not 0.
    EXPECT_EQ(Base(), "2");
    Commit();
    EXPECT_THAT(Normal(), ElementsAre("3"));
}

TEST_F(CheckpointScenario, TheBackupAreaKeepsOneBase)
{
    const std::string copies = Real("../runbak/data/lr/checkpoint/");
    auto bases = [&] {
        std::vector<std::string> names;
        for (const auto &entry : std::filesystem::directory_iterator(copies))
            if (isdigit(entry.path().filename().string()[0]))
                names.push_back(entry.path().stem());
        return names;
    };
    for (uint32_t i = 0; i < CFG_CKP_MAX_NUM + 3; ++i)
        Commit();
    // The commits are numbered from 0 to CFG_CKP_MAX_NUM + 2, and the list holds the newest
    // CFG_CKP_MAX_NUM of them, from 3 on. So 2 is the base, and deleting two more takes off 3 and
    // 4 and makes 4 the base.
    EXPECT_THAT(bases(), ElementsAre("2"));
    EXPECT_EQ(Delete(2), 0u);
    EXPECT_THAT(bases(), ElementsAre("4"));
    std::filesystem::copy_file(copies + "4.chk", copies + "1.chk"); // as a power cut may leave it
    // No call removes the stray copy; the board has to find it by its own timed work within these
    // 31 minutes.
    Run([] { return false; }, 31 * 60000);
    EXPECT_THAT(bases(), ElementsAre("4"));
}

// A commit into a full list writes several files. Each step fails once, and the power goes behind it.
TEST_F(CheckpointScenario, AFullListStaysUsableWhicheverWriteFails)
{
    // One commit more than the list can hold, so 0 has become the base and each further commit has
    // to push one out.
    for (uint32_t i = 0; i <= CFG_CKP_MAX_NUM; ++i)
        Commit();
    // Even rounds let a write fail and odd ones a rename: round 0 the second write, round 1 the
    // first rename, up to the seventh write and the sixth rename. A failed round ends the loop,
    // since the next would build on its state.
    for (uint32_t round = 0; round < 12 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        const PLT_FAIL what = round % 2 ? PLT_FAIL_RENAME : PLT_FAIL_WRITE;
        const std::string before = Running();
        EXPECT_EQ(user->Edit("port port1 mtu " + std::to_string(++mtu)), 0u);
        PLT_FailNext(what, round / 2 + (what == PLT_FAIL_WRITE ? 2 : 1)); // without its point there is no commit
        EXPECT_EQ(user->Commit(), 0u);
        // A commit may take fewer steps than the number asked for. The failure is called off so
        // that it does not hit the restart instead.
        PLT_FailNext(what, 0);
        user.reset();
        Restart();
        user = std::make_unique<User>(*this);
        EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu " + std::to_string(mtu)));
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_EQ(Running(), before);
        const auto all = static_cast<uint32_t>(Normal().size());
        EXPECT_EQ(all, CFG_CKP_MAX_NUM);
        // The last entry is the present state, so going back by the length of the list leads past
        // the oldest entry to the base. This shows that the base, too, can still be read.
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = all}), 60000).result, 0u);
    }
}

// The base and the lists have copies in the backup area.
TEST_F(CheckpointScenario, ADamagedFileGivesWayToItsCopy)
{
    for (const char *label : {"old", "", "new"})
        Commit(label);
    // Leaves 0 for its label, 1 as the base and 2 in the normal list; the commit behind it adds 3.
    // Each of the three files damaged below thus has something to lose.
    EXPECT_EQ(Delete(2), 0u);
    Commit();
    user.reset();
    for (const char *name : {"1.chk", CFG_CKP_MNG_FILE, CFG_CKP_LABEL_MNG_FILE}) {
        const std::string path = Real("data/lr/checkpoint/") + name;
        const auto size = static_cast<int64_t>(std::filesystem::file_size(path));
        // The file is removed, emptied, halved, or shortened by the size of one record. -1 stands
        // for the removal, as 0 is a length of its own.
        for (int64_t left : {int64_t{-1}, int64_t{0}, size / 2, size - int64_t{sizeof(CFG_CKP_REC)}}) {
            SCOPED_TRACE(path + " cut to " + std::to_string(left));
            SwitchOff();
            left < 0 ? void(std::filesystem::remove(path)) : std::filesystem::resize_file(path, left);
            Start();
            EXPECT_EQ(Base(), "1");
            EXPECT_THAT(Normal(), ElementsAre("2new", "3")) << "and a start adds none for the same configuration";
            EXPECT_THAT(Labelled(), ElementsAre("0old"));
            // Reading the copy is not enough: the damaged file must be back at its full length, or
            // the next round would start from a broken one.
            EXPECT_EQ(std::filesystem::file_size(path), size);
        }
    }
    user = std::make_unique<User>(*this);
    EXPECT_EQ(Ask(user->Session().Rollback({.commits = 2}), 60000).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 9002"));
}

TEST_F(CheckpointScenario, ALabelledCheckpointOutlivesABaseThatIsLostForGood)
{
    Commit("kept");
    user.reset();
    SwitchOff();
    // The base from before the first commit is removed in both areas, so there is no copy to
    // restore it from. Were one removal to fail, the test would show nothing, hence the ASSERT.
    for (const char *area : {"run", "runbak"})
        ASSERT_TRUE(std::filesystem::remove(folder + "/qebv8/os/" + area + "/data/lr/checkpoint/4294967295.chk"));
    Start();
    // The second start reads what the first one has left behind, so the labelled checkpoint has to
    // survive that as well.
    Restart();
    user = std::make_unique<User>(*this);
    Commit();
    EXPECT_EQ(Ask(user->Session().Rollback({.label = "kept"}), 60000).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 9001"));
}

// The base may be of the same checkpoint, and goes some day.
TEST_F(CheckpointScenario, ALabelDoesNotDependOnTheBase)
{
    for (const char *label : {"", "kept", "", ""})
        Commit(label);
    EXPECT_EQ(Delete(2), 0u);
    ASSERT_EQ(Base(), "1");
    user.reset();
    SwitchOff();
    // Checkpoint 1 is both labelled and the base, with a file for each role. This takes away the
    // label's own file and leaves the base's.
    ASSERT_TRUE(std::filesystem::remove(Real("home/$_checkpoint/1.chk")));
    Start();
    user = std::make_unique<User>(*this);
    // Makes 2 the base, so that 1 is kept by its label alone. The rollback below works only if the
    // label has got a file of its own again by then.
    EXPECT_EQ(Delete(1), 0u);
    ASSERT_EQ(Base(), "2");
    EXPECT_EQ(Ask(user->Session().Rollback({.label = "kept"}), 60000).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 9002"));
}

TEST_F(CheckpointScenario, ARollbackToADamagedCheckpointChangesNothing)
{
    Commit();
    Commit();
    user.reset();
    Restart(); // from here on it is read from its file
    user = std::make_unique<User>(*this);
    const std::string before = Running(), path = Real("home/$_checkpoint/0.chk");
    // Half a file, an empty one, text that is no checkpoint, and last a whole checkpoint under the
    // wrong number. The last is well formed, so a check of its form alone would let it pass and
    // the rollback would load another state.
    const std::function<void()> DAMAGES[] = {
        [&] { std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2); },
        [&] { std::filesystem::resize_file(path, 0); },
        [&] { std::ofstream(path) << "port other mtu 1\n"; },
        [&] { CMF_CopyFile("data/lr/checkpoint/4294967295.chk", path.c_str()); },
    };
    for (const auto &damage : DAMAGES) {
        damage();
        EXPECT_NE(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_EQ(Running(), before);
    }
    // The refused rollbacks must not leave anything behind that blocks a commit.
    Commit();
}

// After a start all of them are protected.
TEST_F(CheckpointScenario, ClearingTheFoldersLeavesNoFile)
{
    Commit();
    Commit();
    user.reset();
    Restart();
    EXPECT_EQ(CFG_ClearVsCkpDir(Local()->uiLrID, 0, 0, Local()), 0u);
    EXPECT_THAT(Files(), IsEmpty());
}

// The second number may belong to a file that a power cut has left, and the scan for rubbish may come
// between the writing and the answer.
TEST_F(CheckpointScenario, ACommitBehindOneStageEditsKeepsBothItsFiles)
{
    Commit();
    for (const char *name : {"home/$_checkpoint/1.chk", "home/$_checkpoint/2.chk"})
        std::ofstream(Real(name)) << "left";
    user.reset();
    Restart();
    user = std::make_unique<User>(*this);
    User atOnce(*this, true);
    // This edit is in force at once and has no checkpoint. The commit below therefore writes two:
    // 1 for the state with this edit, and 2 for its own. Both numbers already have a stray file.
    EXPECT_EQ(atOnce.Edit("port port0 mtu 3000"), 0u);
    EXPECT_EQ(user->Edit("port port1 mtu 3001"), 0u);
    // The coroutine reaches its captures through this lambda object, which must live until the
    // task is done. Calling a temporary lambda here would leave them dangling after the first
    // suspension.
    const auto ask = [&]() -> board::Task<uint32_t> {
        board::Reply reply = co_await user->Session().Commit();
        co_return reply.result;
    };
    auto commit = ask();
    // The board moves one step at a time with a scan for rubbish after each, so a scan also falls
    // between the writing of a file and its entry in the list. The limit keeps a commit that hangs
    // from looping for ever.
    for (int step = 0; step < 1000 && !commit.Done(); ++step) {
        PLT_Step();
        CFG_DelCrapCkpTimeout(nullptr, Local());
    }
    EXPECT_EQ(Wait(std::move(commit)), 0u);
    EXPECT_THAT(Normal(), ElementsAre("0", "1", "2"));
    EXPECT_THAT(Files(), ElementsAre("0", "1", "2", "4294967295"));
}

// A power cut in a board's first commit leaves the base's file, and the start protects it.
TEST_F(CheckpointScenario, TheFirstCommitMayBeCutOff)
{
    user.reset();
    SwitchOff();
    std::filesystem::create_directories(Real("home/$_checkpoint"));
    // The first commit writes its base under this very number, so it has to replace the protected
    // leftover. Going back by one then reads that file, and "left" would not give the old
    // configuration.
    std::ofstream(Real("home/$_checkpoint/4294967295.chk")) << "left";
    Start();
    const std::string before = Running();
    user = std::make_unique<User>(*this);
    Commit();
    EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
    EXPECT_EQ(Running(), before);
}

// A commit on a full disk, and edits of one stage: the next commit or rollback keeps them first.
TEST_F(CheckpointScenario, WhatHasNoCheckpointIsNotLostByTheNextWork)
{
    Commit();
    Commit();
    PLT_SetDiskFree(0);
    Commit("golden");
    PLT_SetDiskFree(UINT32_MAX);
    const std::string onFullDisk = Running();
    // The first rollback stores the state of "golden" before it leaves for the checkpoint below
    // it, 9002. The second can therefore return to 9003, which had no checkpoint when it was
    // committed.
    for (const uint32_t there : {mtu - 1, mtu}) { // that commit alone, and back again
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu " + std::to_string(there)));
    }
    Commit();
    EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
    EXPECT_EQ(Running(), onFullDisk);

    User atOnce(*this, true, {.user = "snmp"});
    EXPECT_EQ(atOnce.Edit("port port7 descr precious"), 0u);
    const std::string precious = Running();
    // The first round leaves the one-stage edit behind and the second brings it back, which works
    // only if the first has stored that state.
    for (const bool isThere : {false, true}) { // there, and back again
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_EQ(Running() == precious, isThere);
    }
    const size_t count = Normal().size();
    Commit();
    EXPECT_EQ(Normal().size(), count + 1) << "nothing is left to be kept";
}

// Between two such commits there is no way back, and the next start still knows of both, also when it has room for a
// checkpoint.
TEST_F(CheckpointScenario, CommitsWithoutCheckpointAreCounted)
{
    for (const int restarts : {0, 1, 2}) {
        SCOPED_TRACE(restarts);
        Commit();
        const std::string before = Running();
        PLT_SetDiskFree(0);
        Commit();
        Commit();
        const std::string after = Running();
        for (int start = 0; start < restarts; ++start) {
            user.reset();
            // The first start finds the disk full and a second one finds room. With two restarts
            // the count has to survive a start that could not write a checkpoint.
            PLT_SetDiskFree(start ? UINT32_MAX : 0);
            Restart();
            user = std::make_unique<User>(*this);
        }
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_EQ(Running(), after);
        // The state between the two commits was never stored, so one step back has no target and
        // is refused. Two steps lead to the last checkpoint before them.
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, CFG_ERR_CKP_NUM_ERR);
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 2}), 60000).result, 0u);
        EXPECT_EQ(Running(), before);
        // The last entry is the rollback's own. The one before it holds the state that had no
        // checkpoint, and its description gives the number of commits it stands for. After a
        // restart the user's name is no longer known and reads "-".
        const CFG_CKP_INFO *kept =
            CFG_GetPreCkp(CFG_GetLastCkp(&Block().stNormalList, Local()), &Block().stNormalList, Local());
        EXPECT_STREQ(kept->stRec.UserName, restarts ? "-" : "admin");
        EXPECT_STREQ(kept->stRec.Descrip, "2 commits");
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_EQ(Running(), after);
    }
}

// Nothing is left of them behind a start from another configuration, whether that finds room or the next one does.
TEST_F(CheckpointScenario, CommitsWithoutCheckpointAreNotCountedBehindAnotherStartupFile)
{
    Commit();
    EXPECT_EQ(Ask(user->Session().Save("old.cfg"), MINUTE_MS).result, 0u);
    // Both rounds start twice. In the first there is room at once; in the second the first start
    // finds a full disk and the next one has room.
    for (const uint32_t free : {UINT32_MAX, 0u}) {
        SCOPED_TRACE(free);
        Commit();
        const std::string before = Running();
        PLT_SetDiskFree(0);
        Commit();
        Commit();
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_EQ(Ask(user->Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
        for (const uint32_t room : {free, UINT32_MAX}) {
            user.reset();
            PLT_SetDiskFree(room);
            Restart();
            user = std::make_unique<User>(*this);
        }
        EXPECT_NE(Running(), before);
        // One step is enough here, though two commits went without a checkpoint: the start from
        // old.cfg has replaced their state, and the last checkpoint before them comes next.
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
        EXPECT_EQ(Running(), before);
    }
}

// It has an older configuration, and the next start has all again, unless somebody commits.
TEST_F(CheckpointScenario, AStartThatCannotReadWhatRanIsNoStepBack)
{
    Commit();
    Commit();
    const std::string before = Running();
    for (const bool isCommitted : {false, true}) {
        SCOPED_TRACE(isCommitted);
        Commit();
        user.reset();
        SwitchOff();
        // Nothing can be read from any of these three, so the start has to fall back on an older
        // configuration. They become unreadable while the board is off and readable again before
        // the next start.
        const UnreadableFiles databases(
            {Real("data/app/config.dat"), Real("../runbak/data/app/config.dat"), Real("data/box/running.dat")});
        Start();
        const std::string older = Running();
        EXPECT_NE(older, before);
        user = std::make_unique<User>(*this);
        if (isCommitted)
            Commit();
        user.reset();
        SwitchOff();
        databases.Mend();
        Start();
        user = std::make_unique<User>(*this);
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
        // Without a commit the last start has the newest state again, and one step back is the
        // commit before it. A commit made on the older configuration counts, so one step back from
        // it is that older state.
        EXPECT_EQ(Running(), isCommitted ? older : before);
    }
}

// The oldest checkpoint makes room for that state, also where the rollback goes to it or to the base.
TEST_F(CheckpointScenario, AFullListStillTakesTheStateThatHasNone)
{
    std::vector<std::string> states;
    for (uint32_t i = 0; i <= CFG_CKP_MAX_NUM; ++i) {
        Commit();
        states.push_back(Running());
    }
    User atOnce(*this, true, {.user = "snmp"});
    for (const uint32_t commits : {CFG_CKP_MAX_NUM, CFG_CKP_MAX_NUM - 1}) {
        // One-stage edits are no commit, so steps are counted from the last entry of `states`. In
        // the first round CFG_CKP_MAX_NUM steps lead to index 0, the base; in the second, one step
        // fewer leads to the oldest entry in the list. Storing the present state pushes just these
        // out, so the target must be kept until it has been read.
        const std::string target = states.end()[-1 - static_cast<int>(commits)];
        EXPECT_EQ(atOnce.Edit("port port7 descr precious" + std::to_string(commits)), 0u);
        const std::string precious = Running();
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = commits}), 60000).result, 0u);
        EXPECT_EQ(Running(), target);
        EXPECT_EQ(Normal().size(), CFG_CKP_MAX_NUM);
        EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
        EXPECT_EQ(Running(), precious);
        // The entries this round has added: the stored state, the rollback and the rollback from
        // it. Without them the next round would count to the wrong target.
        states.insert(states.end(), {precious, target, precious});
    }
}

// It replays the text as edits of one stage, and keeps a checkpoint of the whole.
TEST_F(CheckpointScenario, AStartFromTextLeavesOneEntryInTheHistory)
{
    Commit();
    ASSERT_EQ(Ask(user->Session().Save("old.cfg"), 60000).result, 0u);
    Commit();
    ASSERT_EQ(Ask(user->Session().Save("new.cfg"), 60000).result, 0u);
    ASSERT_EQ(Ask(user->Session().SetStartup("old.cfg"), 60000).result, 0u);
    const size_t count = Normal().size();
    user.reset();
    Restart();
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu " + std::to_string(mtu - 1)));
    user = std::make_unique<User>(*this);
    Commit();
    // One entry comes from the start and one from this commit. The edits replayed from the text
    // add none of their own.
    EXPECT_EQ(Normal().size(), count + 2);
}

TEST_F(CheckpointScenario, WithCheckpointsSwitchedOffCommitsLeaveNone)
{
    Commit();
    EXPECT_EQ(user->Edit("ckpswitch 0 switch 0"), 0u);
    EXPECT_EQ(user->Commit(), 0u);
    Commit();
    // The commit that switches checkpoints off still leaves one, number 1; the one behind it
    // leaves none.
    EXPECT_THAT(Normal(), ElementsAre("0", "1"));

    user.reset();
    Restart(); // to a configuration that has no checkpoint yet
    user = std::make_unique<User>(*this);
    const auto takeBack = [&] { return Ask(user->Session().Rollback({.commits = 1}), 60000).result; };
    // The last time the commit that has switched them off is taken back.
    for (const char *on : {"ckpswitch 0 switch 1", "undo ckpswitch 0", ""}) {
        const std::vector<std::string> list = Normal();
        Commit();
        EXPECT_EQ(Normal(), list);
        // The empty text stands for the rollback. It goes back to the last checkpoint, which was
        // taken before the switch was turned off.
        EXPECT_EQ(*on ? user->Edit(on) | user->Commit() : takeBack(), 0u);
        // Counted after switching on, since that step may add entries itself; the growth must come
        // from the commit below.
        const size_t count = Normal().size();
        Commit();
        EXPECT_GT(Normal().size(), count) << on;
        EXPECT_EQ(user->Edit("ckpswitch 0 switch 0") | user->Commit(), 0u);
    }
}

class CheckpointsOnlyByHand : public CheckpointScenario
{
    std::string MoreModel() const override { return "row extpolicy 13=1"; }
};

// A rollback needs one while it runs.
TEST_F(CheckpointsOnlyByHand, ARollbackLeavesNone)
{
    Commit();
    EXPECT_EQ(Take("first"), 0u);
    Commit();
    // Noted before the rollback, which writes a checkpoint for its own use. The same files
    // afterwards show that it has been removed.
    const std::vector<std::string> files = Files();
    EXPECT_EQ(Ask(user->Session().Rollback({.label = "first"}), 60000).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 9001"));
    EXPECT_THAT(Normal(), ElementsAre("0first"));
    EXPECT_EQ(Files(), files);
}

// What cannot be done now is refused with its reason, and changes nothing.
TEST_F(CheckpointScenario, NothingIsDeletedWhileTheStandbyGetsEverything)
{
    Commit("kept");
    // Set by hand in place of a running batch backup. While it is set, deleting and taking are
    // refused, also for a label that exists.
    Local()->stBackupCb.BatchState = CFG_BATCH_START;
    EXPECT_EQ(Delete(1), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Delete(CFG_DEL_CKP_ALL), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Take("new"), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Take("kept", true), CFG_ERR_SYSTEM_BUSY);
    Local()->stBackupCb.BatchState = 0;
    EXPECT_THAT(Normal(), ElementsAre("0kept"));
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(CheckpointScenario, ACheckpointIsTakenAndDeletedUnderItsLabel)
{
    EXPECT_EQ(Take("first"), 0u); // and a base of the same state
    EXPECT_THAT(Normal(), ElementsAre("0first"));
    EXPECT_EQ(Base(), "4294967295");
    Commit("second");
    EXPECT_EQ(Take("first"), CFG_INFO_LABEL_EXISTS);
    EXPECT_EQ(Take("1st"), CFG_INFO_LABEL_INVALID);
    EXPECT_EQ(Take("-"), CFG_INFO_LABEL_INVALID);
    EXPECT_EQ(Take(""), CFG_INFO_LABEL_INVALID);
    // "first" and "second" already use up two labels, so a third is refused for the number alone.
    // Deleting "first" makes room, and the same request then succeeds.
    Local()->stCheckpoint.uiMaxLabelNum = 2;
    EXPECT_EQ(Take("third"), CFG_INFO_LABEL_TOO_MANY);

    EXPECT_EQ(Take("first", true), 0u);
    EXPECT_THAT(Normal(), ElementsAre("1second"));
    EXPECT_THAT(Files(), ElementsAre("1", "4294967295"));
    EXPECT_EQ(Take("third"), 0u);
    EXPECT_NE(Take("none", true), 0u);
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(user->Edit("port port1 mtu 1600"), 0u); // no lock is left
    EXPECT_EQ(user->Commit(), 0u);
}

// The files are rubbish then. What is still listed has its own.
TEST_F(CheckpointScenario, AreDeletedAlsoWhileTheDbmsIsSilent)
{
    for (const char *label : {"", "kept", "", "named", ""})
        Commit(label);
    EXPECT_EQ(Delete(3), 0u);
    EXPECT_THAT(Labelled(), ElementsAre("1kept"));
    // From here on the lists are changed without the DBMS: 1 loses its label and goes, 3 is
    // deleted under its label, and the last delete makes 4 the base. The final rollback shows that
    // the file of 4 was not taken for rubbish.
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), false);
    EXPECT_EQ(Label(1, ""), 0u);
    EXPECT_EQ(Take("named", true), 0u);
    EXPECT_EQ(Delete(1), 0u);
    Host().RestartPartner(PLT_TYPE_DBMS);
    EXPECT_THAT(Labelled(), IsEmpty());
    EXPECT_EQ(Base(), "4");
    EXPECT_EQ(Waiting(), 0u);
    Commit();
    EXPECT_EQ(Ask(user->Session().Rollback({.commits = 1}), 60000).result, 0u);
}

// The disk is full, or somebody reads the file: the answer says so, and later it works.
TEST_F(CheckpointScenario, WhatFailsCanBeTriedAgain)
{
    Commit();
    PLT_SetDiskFree(0);
    EXPECT_NE(Take("new"), 0u);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(Take("new"), 0u);
    EXPECT_THAT(Normal(), ElementsAre("0", "1new"));

    // Stands for somebody who reads the file. The delete is refused as a whole, file and entry
    // stay, and it succeeds once the lock is gone.
    EXPECT_EQ(CFG_LockCkp(0, 1, CFG_CKP_LOCK_SHARE, Local()), 0u);
    EXPECT_EQ(Take("new", true), CFG_ERR_SYSTEM_BUSY);
    EXPECT_THAT(Files(), ElementsAre("0", "1", "4294967295"));
    CFG_UnlockCkp(CFG_GetCurCkp(0, 1, Local()), CFG_CKP_LOCK_SHARE, Local());
    EXPECT_EQ(Take("new", true), 0u);
    EXPECT_THAT(Normal(), ElementsAre("0"));
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(CheckpointScenario, LabelsAreSetAndCleared)
{
    for (const char *label : {"old", "", "taken"})
        Commit(label);
    EXPECT_EQ(Delete(2), 0u); // leaves 0 for its label, and 1 as the base
    EXPECT_THAT(Normal(), ElementsAre("2taken"));
    Commit();
    // The order matters, as the cases share one state: the refusals come first and must change
    // nothing, or "new" could not be given to 3 afterwards. Clearing 2 leaves it in the history; 0
    // was held by its label alone.
    const struct {
        uint32_t id;
        const char *label;
        uint32_t result;
    } CASES[] = {
        {3, "taken", CFG_INFO_LABEL_EXISTS},
        {3, "3a", CFG_INFO_LABEL_INVALID},
        {3, "-", CFG_INFO_LABEL_INVALID},
        {3, "", CFG_INFO_LABEL_HAS_NONE},
        {2, "new", CFG_INFO_LABEL_HAS_ONE},
        {0, "new", CFG_INFO_LABEL_HAS_ONE},
        {9, "new", CFG_ERR_RESERVEDF},
        {9, "", CFG_ERR_RESERVEDF},
        {3, "new", 0},
        {2, "", 0}, // the checkpoint stays
        {0, "", 0}, // it goes with its label
    };
    for (const auto &one : CASES)
        EXPECT_EQ(Label(one.id, one.label), one.result) << one.id << " " << one.label;
    EXPECT_THAT(Normal(), ElementsAre("2", "3new"));
    EXPECT_THAT(Labelled(), IsEmpty());
    // 1 is in neither list and has its file as the base.
    EXPECT_THAT(Files(), ElementsAre("1", "2", "3"));
    EXPECT_EQ(Waiting(), 0u);
    user.reset();
    Restart();
    EXPECT_EQ(Normal()[1], "3new");
}

TEST_F(CheckpointScenario, TheLastRollbackAndNamedSpansOfTimeCanBeAskedFor)
{
    std::vector<std::string> records;
    EXPECT_EQ(BoardScenario::Wait(user->Session().Query(records, CFG_CLASS_ROLLBACK_RESULT, {})), 0u);
    ASSERT_EQ(records.size(), 1u);
    EXPECT_STREQ(records[0].c_str(), "There is no rollback operation since system startup.");

    CFG_CHG_INFO_TIME span{.szIndex = "night", .stStart = {2026, 1, 1, 22, 0, 0}, .stEnd = {2026, 1, 2, 6, 0, 0}};
    EXPECT_EQ(Ask(user->Session().Act(CFG_CLASS_CHG_INFO_TIME, board::BytesOf(span), 4)).result, 0u);
    auto ask = [&](uint8_t field, const char *name) {
        records.clear();
        EXPECT_EQ(BoardScenario::Wait(
                      user->Session().Query(records, CFG_CLASS_CHG_INFO_TIME, {{field, std::string(name) + '\0'}})),
                  0u);
        return records;
    };
    // Compared byte by byte with the record that was sent, so both times must come back along with
    // the name.
    EXPECT_THAT(ask(2, "night"), ElementsAre(std::string(reinterpret_cast<char *>(&span), sizeof span)));
    EXPECT_THAT(ask(2, "day"), IsEmpty());
    EXPECT_THAT(ask(3, "night"), IsEmpty());
}

} // namespace
