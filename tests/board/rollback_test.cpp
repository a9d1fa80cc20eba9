// The way back to an earlier configuration, as a user of the whole board sees it.
#include <filesystem>
#include <fstream>

#include "board/language/configuration_file.h"
#include "checkpoint/checkpoint_folder.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "session/cli_gone.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

// Plays rollbacks on a whole board, to a number of commits back, an id, a label or a file, and
// checks that the running text is the one expected. Helpers here make commits, start a rollback
// and look into the board's own checkpoint list and rollback handle. A rollback can be awaited at
// once or held as a task, which lets a test step through its messages and stop, silence or starve
// it midway. Many tests finish by checking that no session state, file or lock is left over.
class RollbackScenario : public BoardScenario
{
protected:
    using Earlier = board::Session::Earlier;
    static constexpr uint32_t ENOUGH_MS = 60000;

    // Gives only the answer to the request. How the rollback went is kept apart in the handle's
    // uiLastResult: the answer can be 0 while differences remain.
    uint32_t Rollback(User &user, const Earlier &earlier)
    {
        return Ask(user.Session().Rollback(earlier), ENOUGH_MS).result;
    }
    // One that is answered later.
    static board::Task<board::Reply> Begin(User &user, Earlier earlier)
    {
        // The coroutine holds its own copy of the target, because callers pass a temporary such as
        // {.commits = 1} that is gone before the task ends. The user is held by reference and has
        // to outlive the task.
        co_return co_await user.Session().Rollback(earlier);
    }
    // Each line of the text is one edit, and together they make one commit. Two lines such as
    // "undo port port0\nport port5 mtu 3000" are therefore taken back by a single step of
    // {.commits = 1}.
    static void Commit(User &user, const std::string &lines, const std::string &label = "")
    {
        std::istringstream text(lines);
        for (std::string line; std::getline(text, line);)
            EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(user.Commit({.label = label}), 0u);
    }
    // The id comes as decimal text, the form in which a rollback takes it; without a checkpoint it
    // is empty.
    std::string NewestId() const
    {
        const CFG_CKP_INFO *pstCkp = CFG_GetLastCkp(&CFG_GetVsCkpCb(0, Local())->stNormalList, Local());
        return pstCkp ? std::to_string(pstCkp->stRec.uiCommitId) : "";
    }
    // A reference to the live handle, so a later read shows what the rollback has written
    // meanwhile, and a test can also set it up by hand.
    CFG_ROLLBACK_HANDLE &Handle() const { return *CFG_GetVsRollbackHandle(0, Local()); }
    std::filesystem::path File(const char *name) const
    {
        char path[256] = "";
        EXPECT_EQ(CFG_GetTargetCkpMngFileFullPath(path, name, 0), 0u);
        return Real(path);
    }
    // What a rollback must not leave behind, however it ends.
    void ExpectNothingLeft(User &user)
    {
        EXPECT_EQ(Handle().Worksession, CFG_SESSION_NONE);
        EXPECT_EQ(DEP_GetSessionCB(user.Id())->usState, CFG_SESSION_STATE_READY);
        // "x" need not exist; it only serves to get the path of the folder.
        for (const auto &entry : std::filesystem::directory_iterator(File("x").parent_path()))
            EXPECT_NE(entry.path().extension(), ".cdf");
        // A second session can edit and commit only if the first has let go of its locks. This
        // leaves port0 at mtu 1501 and adds a commit, so compare configurations before calling
        // this.
        User other(*this);
        EXPECT_EQ(other.Edit("port port0 mtu 1501"), 0u); // nothing is locked
        EXPECT_EQ(other.Commit(), 0u);
        EXPECT_EQ(other.End(), 0u);
    }
};

// Three commits that build on each other: objects made, changed and deleted in between.
TEST_F(RollbackScenario, EachCheckpointIsExactlyWhatItWas)
{
    User user(*this);
    std::vector<std::string> ids, configurations;
    // The first commit makes port5, the second changes it and deletes port0, the third deletes
    // port5 and makes port6. Going from one to another thus needs creating, changing and deleting.
    for (const char *lines : {"port port5 mtu 2000\nport port1 descr first", "undo port port0\nport port5 mtu 3000",
                              "undo port port5\nport port6 mtu 4000"}) {
        Commit(user, lines, "label" + std::to_string(ids.size()));
        ids.push_back(NewestId());
        configurations.push_back(Running());
    }
    // Starting from configuration 2, this order goes back over two commits, forward over two, then
    // back one at a time.
    for (size_t at : {0, 2, 1, 0}) {
        EXPECT_EQ(Rollback(user, {.id = ids[at]}), 0u) << at;
        EXPECT_EQ(Running(), configurations[at]);
        EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_OK);
    }
    EXPECT_EQ(Rollback(user, {.label = "label2"}), 0u);
    EXPECT_EQ(Running(), configurations[2]);
    EXPECT_EQ(Rollback(user, {.commits = 1}), 0u); // the rollback before was one
    EXPECT_EQ(Running(), configurations[0]);
    ExpectNothingLeft(user);
}

TEST_F(RollbackScenario, AFileTakesThePlaceOfTheConfiguration)
{
    User user(*this);
    Commit(user, "port port5 mtu 2000");
    const std::string saved = Running();
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat"})
        ASSERT_EQ(Ask(user.Session().Save(name), ENOUGH_MS).result, 0u);
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat"}) {
        SCOPED_TRACE(name);
        // Moves away from the saved state before each file is tried. Otherwise the second pass
        // would begin where it should end, and prove nothing.
        Commit(user, "undo port port5\nport port6 mtu 4000");
        EXPECT_EQ(Rollback(user, {.file = name}), 0u);
        EXPECT_EQ(Running(), saved);
    }
    // Somebody has written a second line for an object, and what runs has just that.
    std::ofstream(Real("home/hand.cfg")) << board::VersionLines() << saved << "port port5 mtu 2500\nport port6\n";
    for (const bool isSigned : {false, true}) {
        SCOPED_TRACE(isSigned);
        if (isSigned) {
            EXPECT_EQ(Ask(user.Session().SetStartup("hand.cfg"), ENOUGH_MS).result, DEP_HMAC_NONE);
            // The pass before has made port6; without it gone, the file would have nothing left to
            // bring.
            Commit(user, "undo port port6");
        }
        Commit(user, "port port5 mtu 2500");
        EXPECT_EQ(Rollback(user, {.file = "hand.cfg"}), 0u);
        EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_OK); // nothing differs from what the file says
        EXPECT_THAT(Running(), AllOf(HasSubstr("port port5 mtu 2500\n"), HasSubstr("port port6")));
    }
    ExpectNothingLeft(user);
}

// The way to a file must not be one of no return.
TEST_F(RollbackScenario, ABoardWithoutCheckpointsGetsItsFirstBeforeAFileIsTaken)
{
    CFG_SetVsSaveCkpSw(0, 0, Local());
    CFG_ClearAllCkpList(Local());
    User user(*this);
    // A UTF-8 byte order mark stands before the command and a carriage return behind it. Neither
    // may become part of the command, or port6 would not appear.
    std::ofstream(Real("home/mine.cfg")) << "\xEF\xBB\xBFport port6 mtu 4000\r\n"; // as some editors write
    const std::string before = Running();
    EXPECT_EQ(Rollback(user, {.file = "mine.cfg"}), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port6 mtu 4000"));
    // The list was cleared above, so this step needs a checkpoint taken on the way to the file.
    EXPECT_EQ(Rollback(user, {.commits = 1}), 0u);
    EXPECT_EQ(Running(), before);
}

TEST_F(RollbackScenario, WhatCannotBeFoundChangesNothing)
{
    User user(*this);
    Commit(user, "port port5 mtu 2000");
    std::ofstream(Real("home/text.txt")) << "port port1\n";
    std::ofstream(Real("home/empty.dat"));
    // The file on disk has a name of 60 + 4 = 64 characters, the one asked for 60 + 8 = 68. Its
    // first 64 are exactly the existing name, so cutting it short would find a file instead of
    // refusing.
    const std::string longest(60, 'n');
    std::ofstream(Real("home/" + longest + ".cfg")) << "port port1\n";
    const std::string before = Running();
    // "12a" must not pass as 12. The last entry names the checkpoint of the commit just made,
    // which equals what runs, so there is nothing to do.
    const struct {
        Earlier earlier;
        uint32_t result;
    } cases[] = {
        {{.commits = 0}, CFG_ERR_CKP_NUM_ERR},
        {{.commits = 99}, CFG_ERR_CKP_NUM_ERR},
        {{.id = "12a"}, CFG_ERR_RESERVEDF},
        {{.id = "77"}, CFG_ERR_RESERVEDF},
        {{.file = "none.cfg"}, CFG_ERR_FILE_IS_NOT_EXIST},
        {{.file = "../home/text.txt"}, CFG_ERR_FILENAME_INVALID},
        {{.file = longest + ".cfg.cfg"}, CFG_ERR_FILENAME_INVALID},
        {{.file = "text.txt"}, CFG_ERR_FILE_UNZIP_FAIL},
        {{.file = "empty.dat"}, CFG_ERR_FILE_UNZIP_FAIL},
        {{.id = NewestId()}, CFG_ERR_ROLLBACK_NO_DIFF},
    };
    for (const auto &[earlier, result] : cases) {
        SCOPED_TRACE(earlier.id + earlier.file + std::to_string(earlier.commits));
        EXPECT_EQ(Rollback(user, earlier), result);
        // Finding no difference is refused to the caller, but the handle counts it as success,
        // since the wanted configuration is already running.
        EXPECT_EQ(Handle().uiLastResult, result == CFG_ERR_ROLLBACK_NO_DIFF ? CFG_ROLLBACK_OK : CFG_ROLLBACK_FAILED);
        EXPECT_EQ(Running(), before);
    }
    ExpectNothingLeft(user);
}

// Management by NETCONF does not wait where the product says so; it asks for the result later.
TEST_F(RollbackScenario, SomeAgentsAreAnsweredAtOnce)
{
    User user(*this);
    const std::string before = Running();
    Commit(user, "port port5 mtu 2000");
    // Set only after the commit, which still goes the usual way.
    DEP_GetSessionCB(user.Id())->usAgentType = CFG_AGENT_NETCONF;
    Local()->stPolicy.ucMode = 3;
    board::Task<board::Reply> answer = Begin(user, {.commits = 1});
    // Stops at the first message that brings the answer. Running until idle here would finish the
    // rollback and hide the state in which it is still at work.
    while (!answer.Done() && PLT_Step())
        ;
    ASSERT_TRUE(answer.Done());
    EXPECT_EQ(answer.Value().result, 0u);
    EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_RUNNING);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_OK);
    EXPECT_EQ(Running(), before);
    ExpectNothingLeft(user);
}

// What the command line cannot bring back is told, and the configuration stays as near as it came.
TEST_F(RollbackScenario, DifferencesThatStayAreListed)
{
    User user(*this);
    std::ofstream(Real("home/hard.cfg")) << "port port1 mtu 16001\r\n"; // no command
    const std::string before = Running(), newest = NewestId();
    // The answer is 0 although a difference stays; only the handle and the result file tell of it.
    EXPECT_EQ(Rollback(user, {.file = "hard.cfg"}), 0u);
    EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_DIFF_LEFT_WARNING);
    EXPECT_EQ(Handle().CommitNo, 1u); // it has had its second chance
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(NewestId(), newest) << "it has taken nothing back";
    std::ifstream result(File(CFG_ROLLBACK_RESULT_FILE));
    const std::string text{std::istreambuf_iterator<char>(result), {}};
    EXPECT_THAT(text, HasSubstr("!There are still several differences as follow:"));
    EXPECT_THAT(text, HasSubstr("port port1 mtu 16001"));
    ExpectNothingLeft(user);
}

TEST_F(RollbackScenario, WhatAnApplicationRefusesKeepsNothingElseBack)
{
    User user(*this);
    std::ofstream(Real("home/fast.cfg")) << "port port0 mtu 1600\r\nport port1 mtu 9000 speed 500000\r\n"
                                         << "port port2 speed 600000\r\nport port3\r\n";
    EXPECT_EQ(Rollback(user, {.file = "fast.cfg"}), 0u);
    EXPECT_EQ(Handle().uiLastResult, CFG_ROLLBACK_DIFF_LEFT_WARNING);
    // The refused line was all there was for port2, so that port is missing, while port0 and port3
    // on either side of it have taken effect.
    EXPECT_EQ(Running(), "port port0 mtu 1600\nport port1 mtu 9000\nport port3\n");
    std::ifstream result(File(CFG_ROLLBACK_RESULT_FILE));
    const std::string text{std::istreambuf_iterator<char>(result), {}};
    EXPECT_THAT(text, HasSubstr("port port2 speed 600000: an application has refused it"));
    ExpectNothingLeft(user);
}

// A partner that falls silent in the midst of it.
struct Silence {
    // The session state in which the partner is removed.
    uint16_t state;
    uint32_t partner;
    uint32_t ms; // until it is given up
    // What the waiting user is answered, and what the handle keeps as uiLastResult.
    uint32_t result, lastResult;
};
class SilentRollback : public RollbackScenario, public testing::WithParamInterface<Silence>
{
};

// Steps the rollback to the given state, removes the partner there and waits for the answer. Until
// it comes, others must be kept out; afterwards the session is ready again and the lock is free,
// whatever the result.
TEST_P(SilentRollback, IsGivenUp)
{
    User user(*this), other(*this);
    Commit(user, "port port5 mtu 2000");
    // Left uncommitted, so that there is something to commit when the commit is refused below.
    ASSERT_EQ(other.Edit("port port6 mtu 2000"), 0u);
    board::Task<board::Reply> answer = Begin(user, {.commits = 1});
    const CFG_SESSION_CB &session = *DEP_GetSessionCB(user.Id());
    while (session.usState != GetParam().state && !answer.Done() && PLT_Step())
        ;
    // The loop also ends when the rollback is answered or no message is left, so this makes sure
    // the wanted state was really reached.
    ASSERT_EQ(session.usState, GetParam().state);
    PLT_RemovePeer(GetParam().partner, false);

    PLT_RunUntilIdle(1000);
    if (!answer.Done()) { // nobody else changes anything meanwhile
        EXPECT_EQ(Rollback(other, {.commits = 1}), CFG_ERR_SYSTEM_BUSY);
        EXPECT_NE(other.Commit(), 0u);
    }
    EXPECT_EQ(Wait(std::move(answer), GetParam().ms + 1000).result, GetParam().result);
    EXPECT_EQ(Handle().Worksession, CFG_SESSION_NONE);
    EXPECT_EQ(Handle().uiLastResult, GetParam().lastResult);
    // The commit's line may be gone only if the answer was 0; after a failure it must still be
    // running.
    EXPECT_EQ(Running().find("port port5 mtu 2000") == std::string::npos, GetParam().result == 0);
    EXPECT_EQ(session.usState, CFG_SESSION_STATE_READY);
    CFG_LOCK_CB *lock = nullptr;
    EXPECT_EQ(CFG_WhoLockRDB(Local()->uiLrID, 0, Local(), &lock), 0u);
    EXPECT_EQ(lock->usExclusiveNum + lock->usShareNum, 0);
}

constexpr uint32_t DBMS = PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), CLI = PLT_MakeCid(PLT_TYPE_CLI, 0, 1);
// In the first two stages port5 keeps its mtu 2000 and the user gets an error. In the third the
// work is done before the partner falls silent, so the answer is CFG_OK, if only after the wait.
INSTANTIATE_TEST_SUITE_P(
    Stages, SilentRollback,
    testing::Values(Silence{CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY, DBMS, 3600000, CFG_ERR_MSG_PROC_TIME_OUT,
                            CFG_ROLLBACK_FAILED},
                    Silence{CFG_SESSION_STATE_ROLLBACK_FIR, CLI, 0, CFG_INFO_CLI_UNAVAILABLE, CFG_ROLLBACK_CLI_UNAVAIL},
                    // All is taken back; what is missing is its checkpoint.
                    Silence{CFG_SESSION_STATE_ROLLBACK_CHECK_FIR, DBMS, 300000, CFG_OK, CFG_ROLLBACK_OK}));

// The board before has fallen out in the first pass. Had the pass changed anything yet?
TEST_F(RollbackScenario, ANewActiveBoardGoesOnWhereSomethingHasChanged)
{
    User agent(*this);
    Commit(agent, "port port5 mtu 2000");
    // A copy of the record, because the commits in the loop add newer checkpoints.
    const CFG_CKP_REC target = CFG_GetLastCkp(&CFG_GetVsCkpCb(0, Local())->stNormalList, Local())->stRec;
    const std::string there = Running();
    for (bool hasChanged : {false, true}) {
        SCOPED_TRACE(hasChanged);
        User user(*this);
        Commit(user, "port port5 mtu 3000");
        const std::string before = Running();
        const uint32_t configId = DEP_VsUserConfigIDGetByVsMode(Local()->uiLrID, 0);
        CFG_ROLLBACK_HANDLE &handle = Handle();
        // From here the handle, session state and lock are set by hand to what a rollback in its
        // first pass would have left.
        handle.uiRollbackType = CFG_ROLLBACK_CKP;
        handle.Worksession = user.Id();
        handle.DstCkp = target.uiCommitId;
        handle.uiDstCkpCrc = target.uiCkpCrc;
        // For false the id equals the current one, so nothing has changed since the start and the
        // rollback is given up. For true it is one less, so something has, and the rollback goes
        // on to its target.
        handle.uiStartConfigId = configId - hasChanged;
        handle.uiLastResult = CFG_ROLLBACK_RUNNING;
        CFG_UpdateSessionState(user.Id(), CFG_SESSION_STATE_ROLLBACK_FIR, Local());
        CFG_LOCK_REQ lock{};
        ASSERT_EQ(CFG_SetLockEvent(user.Id(), CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_ROLLBACK, &lock, Local()), 0u);
        ASSERT_EQ(CFG_Lock(Local()->uiLrID, 0, &lock, Local()), 0u);

        EXPECT_EQ(CFG_ActionRollbackAfterPromptPrimary(DEP_GetSessionCB(user.Id()), Local()), 0u);
        PLT_RunUntilIdle(5000);
        EXPECT_EQ(Running(), hasChanged ? there : before);
        EXPECT_EQ(handle.uiLastResult, hasChanged ? CFG_ROLLBACK_OK : CFG_ROLLBACK_FAILED);
        EXPECT_EQ(DEP_GetSessionCB(user.Id()), nullptr); // its agent was on the other board
        ExpectNothingLeft(agent);
        // Sets port0 back from the 1501 that the check above has committed.
        Commit(agent, "port port0 mtu 1500");
    }
}

// Each allocation on the way fails once.
TEST_F(RollbackScenario, EndsAlsoWhenMemoryIsShort)
{
    const std::string before = Running();
    // Round nth lets the nth allocation fail. The loop ends with the first round in which the
    // rollback gets by with fewer than nth.
    for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
        SCOPED_TRACE(nth);
        User user(*this);
        Commit(user, "port port1 mtu 2000");
        const std::string changed = Running();
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        board::Task<board::Reply> answer = Begin(user, {.commits = 1});
        PLT_RunUntilIdle(5000);
        // Uses up a failure that the rollback did not reach, so that it cannot hit the steps
        // below. Finding one makes left nonzero, which ends the outer loop.
        for (uint32_t n = 0; n < nth; ++n)
            left += PLT_MustFail(PLT_FAIL_ALLOC);
        // Two hours exceed the 3600000 ms after which a silent DBMS is given up.
        if (!answer.Done()) // an answer was lost on its way
            PLT_Advance(2 * 3600000);
        EXPECT_EQ(Handle().Worksession, CFG_SESSION_NONE);
        EXPECT_THAT(Running(), testing::AnyOf(before, changed));
        // Shows that commits work again, and restores the start for the next round whether or not
        // the rollback succeeded.
        Commit(user, "port port1 mtu 9000");
        EXPECT_EQ(Running(), before);
        EXPECT_EQ(user.End(), 0u);
        if (HasFailure())
            break;
    }
}

// A power cut while a checkpoint is saved leaves a file that no list knows, and the next start protects it.
TEST_F(RollbackScenario, AFileLeftByAPowerCutIsInNobodysWay)
{
    {
        User user(*this);
        Commit(user, "port port1 mtu 9100");
    }
    // Half-written files take this id and the two after it: if it is 12, then 12.chk, 13.chk and
    // 14.chk. The commits after the restart must cope with them.
    uint32_t next = CFG_GetCurVsCkpCb(0, Local())->NextCommitId;
    char path[256];
    for (uint32_t id = next; id < next + 3; ++id) {
        ASSERT_EQ(CFG_GetTargetCkpFileFullPath(path, (std::to_string(id) + ".chk").c_str(), 0), 0u);
        std::ofstream(Real(path)) << "half a file";
    }
    Restart();
    User user(*this);
    Commit(user, "port port1 mtu 9200");
    Commit(user, "port port1 mtu 9300");
    EXPECT_EQ(Rollback(user, {.commits = 1}), 0u);
    EXPECT_THAT(Running(), HasSubstr("mtu 9200"));
}

// The power goes after so many messages.
class InterruptedRollback : public RollbackScenario, public testing::WithParamInterface<int>
{
};

TEST_P(InterruptedRollback, HasTakenPlaceOrNotAndCanBeRepeated)
{
    // Kept outside the block, as the session and the unfinished rollback are gone before the
    // restart.
    std::string id, there, before;
    {
        User user(*this);
        Commit(user, "port port1 mtu 9100\nport port2 mtu 9100");
        id = NewestId();
        there = Running();
        Commit(user, "port port1 mtu 9200\nundo port port2");
        Commit(user, "port port3 mtu 9300");
        before = Running();
        // The target lies two commits back: port1 has to change, port2 to return and port3 to go,
        // which leaves room for a cut between them.
        auto rollback = Begin(user, {.id = id});
        for (int left = GetParam(); left && !rollback.Done() && PLT_Step();)
            --left;
    }
    Restart();
    // Either the old or the new configuration in full; a mixture of both fails.
    EXPECT_THAT(Running(), testing::AnyOf(before, there));
    User user(*this);
    Rollback(user, {.id = id}); // refused when there is nothing left to do
    EXPECT_EQ(Running(), there);
}

// From a cut after the first message to late ones. If the rollback is answered sooner, the cut
// comes right behind its answer.
INSTANTIATE_TEST_SUITE_P(AfterSomeMessages, InterruptedRollback, testing::Values(1, 12, 40, 80, 120, 200));

} // namespace
