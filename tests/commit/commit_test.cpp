// A commit on a whole board, with its partners and real databases.
#include "tests/fixture/virtual_systems.h"

#include "board/language/configuration_file.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "commit/commit_response.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/configuration_id.h"
#include "session/session.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Gives the tests below a commit as a task that they can step through, the first word of an
// answer, and a check that a session is left usable. The board, its partners and the running
// configuration come from BoardScenario.
class CommitScenario : public BoardScenario
{
protected:
    // The session is held by reference, so it has to outlive the task.
    static board::Task<uint32_t> Commit(board::Session &session)
    {
        board::Reply reply = co_await session.Commit();
        co_return reply.result;
    }
    // The first word of an answer, with its text if it has one.
    static std::string WordOf(const board::Reply &reply)
    {
        const CFGI_INFOCODE_ITEM *item = reply.message ? CMF_GetInfoCodeHandle(reply.message.get(), 0) : nullptr;
        if (!item)
            return "";
        uint16_t type = 0, length = 0;
        const void *value = nullptr;
        std::string text = std::to_string(CMF_GetInfoCodeID(item));
        // A field of type 25 is text. It need not end with a zero, so its length limits the copy.
        // An answer may read "40 another user", or just the number if there is no such field.
        if (!CMF_GetInfoCodeField(item, 0, &type, &length, &value) && type == 25)
            text +=
                " " + std::string(static_cast<const char *>(value), strnlen(static_cast<const char *>(value), length));
        return text;
    }
    uint32_t Update(User &user) { return Ask(user.Session().Update()).result; }
    // The session is free for the next commit, and nobody holds the configuration.
    static void ExpectFree(User &user)
    {
        // The session must still exist: its block is used here without a look whether it was
        // found.
        uint16_t state = 0;
        CFG_GetSessionState(user.Id(), &state, g_pstCfgThis);
        EXPECT_EQ(state, CFG_SESSION_STATE_READY);
        EXPECT_EQ(DEP_GetSessionCB(user.Id())->uiSsnFlags & CFG_SSNFLAG_COMMITTING, 0u);
    }
};

TEST_F(CommitScenario, ConfigurationsAreNumberedAnewBehindTheLastNumber)
{
    User user(*this);
    // One number before the last. The first commit takes 4294967295, and the next goes on with 2,
    // so neither 0 nor 1 is given to a configuration.
    Local()->uiConfigID = UINT32_MAX - 1;
    // The databases have to hear of the number too, not just the component's own memory.
    CFG_UpdateDBPrivInfo(0, 0, Local()->uiConfigID, 0, Local());
    std::vector<uint32_t> numbers;
    for (const char *mtu : {"1301", "1302", "1303"}) {
        EXPECT_EQ(user.Edit(std::string("port port1 mtu ") + mtu), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_THAT(Running(), HasSubstr(mtu));
        numbers.push_back(Local()->uiConfigID);
    }
    EXPECT_THAT(numbers, testing::ElementsAre(UINT32_MAX, 2u, 3u));
}

TEST_F(CommitScenario, AnEditIsInForceAfterItsCommit)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100 descr uplink"), 0u);
    EXPECT_TRUE(user.Reply().HasChanges());
    // Until the commit the edit is seen by its session alone.
    EXPECT_THAT(Running(), Not(HasSubstr("9100")));
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100 descr uplink"));
    // The application was really told, so the change is more than an entry in the database.
    EXPECT_THAT(Host().App().Told(), testing::Contains("set port port1 9100 uplink 0"));
    ExpectFree(user);
    EXPECT_EQ(user.Commit(), 0u); // there is nothing left, and that is no failure
    EXPECT_EQ(user.Edit("port port2 mtu 1600"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port2 mtu 1600"));
}

TEST_F(CommitScenario, DiscardedEditsAreGone)
{
    User user(*this);
    // Had this survived the discard, the commit below would delete port1 along with adding port9.
    EXPECT_EQ(user.Edit("undo port port1"), 0u);
    EXPECT_EQ(user.Discard(), 0u);
    EXPECT_EQ(user.Edit("port port9"), 0u);
    EXPECT_EQ(user.Validate(), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port port1"), HasSubstr("port port9")));
}

TEST_F(CommitScenario, AScriptedObjectIsCommittedAsPorts)
{
    User user(*this);
    EXPECT_EQ(user.Edit("bundle b count 2"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // The bundle itself is not what gets stored: a count of 2 becomes two ports, numbered from 1,
    // one right behind the other.
    EXPECT_THAT(Running(), HasSubstr("port b-1\nport b-2\n"));
}

TEST_F(CommitScenario, AOneStageSessionCommitsWithEachEdit)
{
    // The second argument makes a one-stage session: Edit() itself commits, and its result is that
    // of the commit.
    User user(*this, true);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
    EXPECT_EQ(user.Edit("port port1 mtu 9200"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9200"));
}

TEST_F(CommitScenario, ARefusedCommitLeavesTheRunningConfigurationAsItWas)
{
    const struct {
        const char *line;
        uint32_t answer;
    } cases[] = {
        {"portaddr #99 10.0.0.1", CFG_ERR_RECORD_NOT_EXIST},   // the database looks for the port
        {"port port1 speed 400001", CFG_ERR_ROLLBACK_SUCCESS}, // an application cannot do it
    };
    // Taken once for all rounds, so that a trace left by one refusal would also show in the
    // following ones.
    const std::string before = Running();
    for (bool oneStage : {false, true}) {
        for (const auto &[line, answer] : cases) {
            SCOPED_TRACE(std::string(line) + (oneStage ? " at once" : ""));
            User user(*this, oneStage);
            // In two stages this result is not looked at, because the refusal is expected from the
            // commit. At once it is already the commit's answer.
            uint32_t result = user.Edit(line);
            EXPECT_EQ(oneStage ? result : user.Commit(), answer);
            EXPECT_EQ(Running(), before);
            ExpectFree(user);
            // After a refusal at once there is nothing left to discard.
            EXPECT_EQ(oneStage ? 0u : user.Discard(), 0u); // its edits are still there
            EXPECT_EQ(user.End(), 0u);
        }
    }
}

TEST_F(CommitScenario, EachSessionTakesTheStagesThatItAskedFor)
{
    constexpr uint16_t PRE = CFG_SESSION_STATE_PRE_COMMIT, CHECK = CFG_SESSION_STATE_COMMIT_CHECK,
                       BASE = CFG_SESSION_STATE_COMMIT_SAVE_BASECKP, CES = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES,
                       UOI = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI, EFFECT = CFG_SESSION_STATE_COMMIT_EFFECT,
                       STORE = CFG_SESSION_STATE_COMMIT_PERSISTENT, READY = CFG_SESSION_STATE_READY;
    const struct {
        // Bit 0 asks for the CES stage and bit 1 for the UOI stage, so 3 takes both, CES first.
        uint8_t groups;
        std::vector<uint16_t> states;
    } cases[] = {
        {0, {PRE, CHECK, BASE, EFFECT, STORE, READY}}, // the first one has a checkpoint saved to start from
        {0, {PRE, CHECK, EFFECT, STORE, READY}},       {1, {PRE, CHECK, CES, EFFECT, STORE, READY}},
        {2, {PRE, CHECK, UOI, EFFECT, STORE, READY}},  {3, {PRE, CHECK, CES, UOI, EFFECT, STORE, READY}},
    };
    User user(*this);
    // Counted up for every case, because a commit without a change would not show its stages.
    uint32_t mtu = 9100;
    for (const auto &[groups, states] : cases) {
        SCOPED_TRACE(groups);
        DEP_GetSessionCB(user.Id())->ucPreCommitFlags = groups;
        ASSERT_EQ(user.Edit("port port1 mtu " + std::to_string(++mtu)), 0u);
        board::Task<uint32_t> commit = Commit(user.Session());
        std::vector<uint16_t> seen;
        // The board moves one step at a time, and the state is read after each. READY before the
        // start is skipped and a state that lasts is noted once: READY, PRE, PRE, CHECK gives PRE,
        // CHECK.
        for (uint16_t state = 0; !commit.Done() && PLT_Step();) {
            CFG_GetSessionState(user.Id(), &state, Local());
            if (seen.empty() ? state != READY : state != seen.back())
                seen.push_back(state);
        }
        EXPECT_EQ(Wait(std::move(commit)), 0u);
        EXPECT_EQ(seen, states);
    }
}

// Its work is lost with it, at whatever moment: the answer is true, and comes before half an hour is over.
TEST_F(CommitScenario, APartnerThatBeginsAnewKeepsNobodyWaiting)
{
    for (const bool oneStage : {false, true})
        for (const uint32_t partner : {PLT_TYPE_DBMS, PLT_TYPE_ADM, PLT_TYPE_ECM, PLT_TYPE_APPCFG}) {
            bool wasDone = false;
            // Each round lets the commit run one step further before the partner is restarted, so
            // the restart meets it at every moment. The last round is the one whose commit was
            // done before.
            for (unsigned steps = 0; !wasDone; ++steps) {
                // The name is used once in the whole test, so finding it in the running
                // configuration proves that this very commit is in force. The x keeps the numbers
                // apart, and the line end below keeps a longer name from matching.
                const std::string port =
                    "port p" + std::to_string(partner) + "x" + std::to_string(steps) + "x" + std::to_string(oneStage);
                SCOPED_TRACE(port);
                User user(*this, oneStage), next(*this);
                // The lambda captures nothing, and the line is passed by value, so that the task
                // owns it while it is suspended.
                const auto commit = [](User &user, std::string line, bool oneStage) -> board::Task<uint32_t> {
                    board::Reply reply = co_await user.Session().Edit(std::move(line));
                    if (!oneStage && !reply.result)
                        reply = co_await user.Session().Commit();
                    co_return reply.result;
                };
                board::Task<uint32_t> work = commit(user, port, oneStage);
                for (unsigned step = 0; step < steps && !work.Done(); ++step)
                    PLT_Step();
                // Asked before the restart, since the work may end because of it.
                wasDone = work.Done();
                Host().RestartPartner(partner);
                const uint32_t result = Wait(std::move(work), 10000);
                // The port is there if and only if the answer was success. A commit that is in
                // force but reported as failed would be as wrong as the opposite.
                EXPECT_EQ(Running().find(port + "\n") != std::string::npos, result == CFG_OK) << result;
                // Another session must get the lock and the partners, whatever became of the first
                // one.
                EXPECT_EQ(next.Edit("port port1 mtu " + std::to_string(1000 + steps)), 0u);
                EXPECT_EQ(next.Commit(), 0u);
                EXPECT_EQ(user.End() | next.End(), 0u);
                // Half a minute for whatever the restart has left to do before the application is
                // put to work.
                PLT_Advance(30000);
                board::Application &application = Host().App();
                EXPECT_EQ(Wait(partner == PLT_TYPE_APPCFG ? application.FetchObjects() : application.CheckCode()), 0u);
            }
        }
}

// The numbers of the checkpoints that are listed, from the oldest on, all of them with their files.
class CheckpointScenario : public CommitScenario
{
protected:
    std::vector<uint32_t> Checkpoints() const
    {
        std::vector<uint32_t> numbers;
        const CFG_VS_CKP_CB *block = CFG_GetCurVsCkpCb(0, Local());
        for (const CFG_CKP_INFO &checkpoint : ListOf<CFG_CKP_INFO>(block->stNormalList)) {
            char name[CFG_CKP_FILE_NAME_LEN], path[256];
            numbers.push_back(checkpoint.stRec.uiCommitId);
            // A number in the list is not enough: its file has to be found, be readable and hold
            // port0, which these tests leave in the configuration.
            CFG_GetCkpFileName(numbers.back(), name, sizeof name);
            EXPECT_EQ(CFG_GetTargetCkpFileFullPath(path, name, 0), 0u);
            std::string text;
            EXPECT_EQ(board::ReadTextFile(path, text), 0u) << path;
            EXPECT_THAT(text, HasSubstr("port port0"));
        }
        return numbers;
    }
};
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(CheckpointScenario, TwoStageCommitsLeaveCheckpoints)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit({.description = "first"}), 0u);
    EXPECT_TRUE(CFG_IsBaseCkpExist(0, Local()));
    ASSERT_THAT(Checkpoints(), ElementsAre(0));
    // The description given with the commit ends up in the record of checkpoint 0.
    EXPECT_STREQ(CFG_GetCurCkp(0, 0, Local())->stRec.Descrip, "first");

    EXPECT_EQ(user.Edit("probe 1 level 2"), 0u); // what developers alone see
    EXPECT_EQ(user.Commit(), 0u);
    // The commit succeeds, but a change of this sort is not worth a checkpoint.
    EXPECT_THAT(Checkpoints(), ElementsAre(0));
    EXPECT_EQ(user.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Checkpoints(), ElementsAre(0, 1));
}

TEST_F(CheckpointScenario, CommitsAtOnceAreCoveredByTheNextCheckpoint)
{
    // The one-stage session commits without a checkpoint. What follows depends on whether a base
    // exists by then.
    User quick(*this, true);
    EXPECT_EQ(quick.Edit("port port1 mtu 9100"), 0u);
    EXPECT_THAT(Checkpoints(), IsEmpty());
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // Without a base, one checkpoint holds both changes, 9100 and 9200.
    EXPECT_THAT(Checkpoints(), ElementsAre(0));

    // With a base in front of them they get a checkpoint of their own.
    EXPECT_EQ(quick.Edit("port port1 mtu 9300"), 0u);
    EXPECT_THAT(Checkpoints(), ElementsAre(0));
    User next(*this);
    EXPECT_EQ(next.Edit("port port1 mtu 9400"), 0u);
    EXPECT_EQ(next.Commit(), 0u);
    // Number 1 is for what was committed at once, 9300, and number 2 for the commit of 9400
    // itself.
    EXPECT_THAT(Checkpoints(), ElementsAre(0, 1, 2));
    EXPECT_EQ(next.Edit("port port1 mtu 9500"), 0u);
    EXPECT_EQ(next.Commit(), 0u);
    // Nothing was committed at once in between, so just one is added.
    EXPECT_THAT(Checkpoints(), ElementsAre(0, 1, 2, 3));
}

// Numbers may begin anew below those of labelled checkpoints, for instance after a broken list.
TEST_F(CheckpointScenario, NoCommitOverwritesALabelledCheckpoint)
{
    User user(*this);
    for (const char *mtu : {"9100", "9200", "9300", "9400"}) {
        EXPECT_EQ(user.Edit(std::string("port port1 mtu ") + mtu), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
    ASSERT_THAT(Checkpoints(), ElementsAre(0, 1, 2, 3));
    CFG_VS_CKP_CB *block = CFG_GetCurVsCkpCb(0, Local());
    // CFG_RemoveCkp() takes the record out of its list and hands it over: number 3 goes on into
    // the label list, number 2 has to be freed.
    EXPECT_EQ(CFG_InsertCkp(CFG_RemoveCkp(3, &block->stNormalList, Local()), &block->stLabelList, Local()), 0u);
    FreeBlock(CFG_RemoveCkp(2, &block->stNormalList, Local()));
    // The next number is now below the labelled 3, which the following commit would run into.
    block->NextCommitId = 2;

    User quick(*this, true), next(*this);
    EXPECT_EQ(quick.Edit("port port2 mtu 1600"), 0u); // gets a checkpoint with the next commit
    EXPECT_EQ(next.Edit("port port1 mtu 9500"), 0u);
    EXPECT_EQ(next.Commit(), 0u);
    // Two checkpoints are due: the one for the edit at once takes 2, and the commit's own passes
    // over 3 and takes 4.
    EXPECT_THAT(Checkpoints(), ElementsAre(0, 1, 2, 4));
    char name[CFG_CKP_FILE_NAME_LEN], path[256];
    std::string text;
    CFG_GetCkpFileName(3, name, sizeof name);
    EXPECT_EQ(CFG_GetTargetCkpFileFullPath(path, name, 0), 0u);
    EXPECT_EQ(board::ReadTextFile(path, text), 0u);
    // The file still holds what the fourth commit made, not the 9500 of now.
    EXPECT_THAT(text, HasSubstr("port port1 mtu 9400"));
}

TEST_F(CheckpointScenario, ALabelIsWorthACheckpointWithoutChanges)
{
    // Sets how many labels the board may hold before one is asked for.
    Local()->stCheckpoint.uiMaxLabelNum = 20;
    User user(*this);
    EXPECT_EQ(user.Commit({.label = "before work"}), 0u);
    // The session has edited nothing, so it is the label alone that leads to this checkpoint.
    ASSERT_EQ(Checkpoints().size(), 1u);
    // Twelve is the length of "before work" with its closing zero.
    EXPECT_NE(CFG_GetCurCkpByLabel(0, "before work", 12, Local()), nullptr);
    ExpectFree(user);
}

TEST_F(CommitScenario, AScriptMayWorkOnceTheCommitIsInForce)
{
    constexpr uint8_t AFTER_COMMIT = 1 << 1;
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    // Put straight into the session's block, since no script in this test asks for it. The commit
    // must get past this stage and still free the session.
    DEP_GetSessionCB(user.Id())->aucCallback[0] = AFTER_COMMIT;
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
    ExpectFree(user);
}

// Every allocation fails once: the commit is then in force as a whole or not at all, and the
// session works on.
TEST_F(CommitScenario, IsWholeOrNotThereWhenMemoryIsShort)
{
    // Counts the rounds in which the commit had no answer as soon as the board was idle.
    uint32_t unanswered = 0;
    // Round nth lets the nth allocation fail. The loop ends when a commit needs fewer than that,
    // which is when the ordered failure is still left over.
    for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
        // The value differs from round to round, so the configuration before and the one after
        // cannot be taken for each other.
        const std::string before = Running(), mtu = std::to_string(2000 + nth);
        User user(*this);
        ASSERT_EQ(user.Edit("port port0 mtu " + mtu), 0u);
        ASSERT_EQ(user.Edit("port port1 mtu " + mtu), 0u);
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        board::Task<uint32_t> commit = Commit(user.Session());
        PLT_RunUntilIdle(5000);
        // Each call counts as an allocation. If the order is for the fifth and the commit made
        // three, the second call here meets it; if the commit has met it, none does. Either way no
        // order remains for the checks below.
        for (uint32_t n = 0; n < nth; ++n) // an order that nobody has met is still there
            left += PLT_MustFail(PLT_FAIL_ALLOC);
        if (!commit.Done()) { // who asked, or whose answer was lost, has to wait
            ++unanswered;
            // Hours are let pass for the time limits to run out, two at the most.
            for (int hour = 0; hour < 2 && !commit.Done(); ++hour) {
                PLT_Advance(3600000);
                PLT_RunUntilIdle(5000);
            }
        }
        const std::string after = "port port0 mtu " + mtu + "\nport port1 mtu " + mtu + "\n", now = Running();
        // Both ports have the new value or both the old one; one of each would be half a commit.
        EXPECT_TRUE(now == before || now == after) << nth << "\n" << now;
        // Success must mean that the change is in force. The reverse is not asked for, because the
        // answer itself may have been lost for want of memory.
        if (commit.Done() && commit.Value() == 0) {
            EXPECT_EQ(now, after) << nth;
        }
        ExpectFree(user);
        EXPECT_EQ(user.End(), 0u) << nth;
        // The rounds build on each other, so after a failure the following ones would tell nothing
        // new.
        if (HasFailure())
            break;
    }
    // Waiting for a time limit is allowed, but it has to stay the exception: 14 rounds at most.
    EXPECT_LT(unanswered, 15u);
}

// A partner that refuses the commit at one stage, and what the agent hears.
struct Refusal {
    // The stage at which the session has to stand when the refusal comes.
    uint16_t state;
    uint32_t partner;
    // The kind of request that is answered; it has to fit the one the session waits for at this
    // stage.
    uint8_t type;
    // What the partner says and what the agent hears of it. The two differ once the commit has
    // begun to take effect.
    uint32_t result, answer;
};

class RefusedStage : public CommitScenario, public testing::WithParamInterface<Refusal>
{
protected:
    // The number under which the session waits for its partner. An answer without it could not be
    // matched to the commit. The first waiting message of the session counts, and CFG_TRANS_NONE
    // means that there is none.
    uint32_t TransNoOf(uint16_t session) const
    {
        for (uint16_t queue = 0; queue < Local()->QueueNum; ++queue)
            for (const CFG_WAIT_MSG_BUF &waiting : ListOf<CFG_WAIT_MSG_BUF>(Local()->pstWaitQueue[queue].stMsgList))
                if (waiting.usSessionId == session)
                    return waiting.uiTransNo;
        return CFG_TRANS_NONE;
    }
    // The partner is gone before it has seen the request, and this is its answer.
    void Refuse(uint16_t session, const Refusal &refusal)
    {
        // Were the partner still there, its own answer could come first.
        PLT_RemovePeer(refusal.partner, false);
        // The request is built again with the number that is waited for, and the answer made from
        // it carries the same.
        board::Message request = board::Writer(PLT_CFG_PID, refusal.type, session, TransNoOf(session)).Take();
        board::Writer(refusal.partner, *request).Result(refusal.result).Send();
    }
};

TEST_P(RefusedStage, LeavesTheRunningConfigurationAsItWas)
{
    const std::string before = Running();
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    board::Task<uint32_t> commit = Commit(user.Session());
    uint16_t state = 0;
    // Goes step by step, because the commit must be caught in the stage itself. The loop also ends
    // if the commit finishes or nothing is left to do, and the assertion below then stops the
    // test.
    while (state != GetParam().state && !commit.Done() && PLT_Step())
        CFG_GetSessionState(user.Id(), &state, Local());
    ASSERT_EQ(state, GetParam().state);
    Refuse(user.Id(), GetParam());
    EXPECT_EQ(Wait(std::move(commit)), GetParam().answer);
    // This holds for the late stages too, where the change had already reached other partners and
    // has to be taken back.
    EXPECT_EQ(Running(), before);
    ExpectFree(user);
}

constexpr uint32_t DBMS = PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), ECM = PLT_MakeCid(PLT_TYPE_ECM, 0, 1),
                   ADM = PLT_MakeCid(PLT_TYPE_ADM, 0, 1);
// In the two early stages the partner's own code reaches the agent as it is. Later an unknown code
// such as 0x00801234 becomes CFG_ERR_EFFECT_WITH_ERR, and so does CFG_ERR_COMMIT_FAILED, while a
// successful rollback and a full disk are still told by name.
INSTANTIATE_TEST_SUITE_P(
    Stages, RefusedStage,
    testing::Values(
        Refusal{CFG_SESSION_STATE_PRE_COMMIT, DBMS, CFG_CFGI_PRE_COMMIT, 0x00801234, 0x00801234},
        Refusal{CFG_SESSION_STATE_COMMIT_CHECK, ECM, CFG_CFGI_PRE_COMMIT, 0x00801234, 0x00801234},
        Refusal{CFG_SESSION_STATE_COMMIT_EFFECT, ADM, CFG_CFGI_COMMIT, CFG_ERR_COMMIT_FAILED, CFG_ERR_EFFECT_WITH_ERR},
        Refusal{CFG_SESSION_STATE_COMMIT_EFFECT, ADM, CFG_CFGI_COMMIT, CFG_ERR_ROLLBACK_SUCCESS,
                CFG_ERR_ROLLBACK_SUCCESS},
        Refusal{CFG_SESSION_STATE_COMMIT_EFFECT, ADM, CFG_CFGI_COMMIT, 0x00801234, CFG_ERR_EFFECT_WITH_ERR},
        Refusal{CFG_SESSION_STATE_COMMIT_PERSISTENT, DBMS, CFG_CFGI_COMMIT, 0x00801234, CFG_ERR_EFFECT_WITH_ERR},
        Refusal{CFG_SESSION_STATE_COMMIT_PERSISTENT, DBMS, CFG_CFGI_COMMIT, CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE,
                CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE}));

TEST_F(CommitScenario, WhoTypesTheOldValueAgainLearnsThatItHasChangedMeanwhile)
{
    User first(*this, Host().Line()), second(*this);
    EXPECT_EQ(second.Edit("port port1 mtu 9100") | second.Commit(), 0u);
    EXPECT_EQ(first.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(second.Edit("port port1 mtu 9300") | second.Commit(), 0u);
    // By his own count he is back at the 9100 he started from. But 9300 is in force now, so this
    // is neither a commit without changes nor one that may silently overwrite the other's value.
    EXPECT_EQ(first.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(first.Commit(), CFG_ERR_CONFIG_CONFLICT);
}

TEST_F(CommitScenario, TheSecondOfTwoWhoChangeTheSameLearnsOfItAtHisCommit)
{
    User first(*this), second(*this);
    EXPECT_EQ(first.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(second.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(first.Commit(), 0u);
    EXPECT_EQ(second.Commit(), CFG_ERR_CONFIG_CONFLICT);
    // The answer is to say who was in the way, and the flag below tells the agent that a user is
    // named in it.
    EXPECT_EQ(WordOf(second.Reply()), "40 another user");
    EXPECT_EQ(CfgiHead(second.Reply().message.get())->usFlag & CFG_RSPFLAG_CONFLICT_USER, CFG_RSPFLAG_CONFLICT_USER);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
    ExpectFree(second);

    // His edits are still his; on today's configuration they can be committed.
    EXPECT_EQ(Update(second), 0u);
    EXPECT_EQ(second.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9200"));
}

// What he has taken back is not his any more, whatever somebody else has made of that name meanwhile. What was so already
// when he asked for it is to be so again, unless somebody has deleted it, and what both have deleted is gone.
TEST_F(CommitScenario, AnUpdateMakesOnceMoreWhatIsStillWanted)
{
    User first(*this), second(*this);
    EXPECT_EQ(second.Edit("port port5") | second.Edit("port port6") | second.Commit(), 0u);
    // Port5 exists already, so this edit changes nothing; port7 and port8 are new. The other user
    // will delete the first, make the second too and leave the third alone.
    EXPECT_EQ(first.Edit("port port5") | first.Edit("port port7") | first.Edit("port port8"), 0u);
    EXPECT_EQ(first.Edit("port port1 mtu 9000") | first.Edit("undo port port6"), 0u);
    EXPECT_EQ(second.Edit("port port7 descr other") | second.Edit("port port1 mtu 9200"), 0u);
    EXPECT_EQ(second.Edit("undo port port5") | second.Edit("undo port port6") | second.Commit(), 0u);
    // He takes his port7 back and makes it anew, while the other's port7 with its description is
    // already in force.
    EXPECT_EQ(first.Edit("undo port port7") | first.Edit("port port7 mtu 1700"), 0u);
    EXPECT_EQ(first.Commit(), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_EQ(Update(first), 0u);
    EXPECT_EQ(first.Commit(), 0u);
    // Port7 has his mtu and the other's description, since he took back just his own. His 9000
    // replaces 9200, port8 is simply added, port5 stays deleted, and port6, which both deleted, is
    // no conflict any more.
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port7 mtu 1700 descr other"), HasSubstr("port port8"),
                                 HasSubstr("port port1 mtu 9000"), Not(HasSubstr("port5")), Not(HasSubstr("port6"))));
}

using CommitBesideSystems = WithVirtualSystems<CommitScenario>;
TEST_F(CommitBesideSystems, ARefusedUpdateTakesNoEditAway)
{
    // The container keeps its number and name but is another one afterwards, and the mode decides
    // whether users of the board may still change things in it.
    const auto makeAnew = [&](const std::string &mode) {
        return Configure(0, {"undo vscontainer 5"}) | Configure(0, {"vscontainer 5 name five state 1" + mode});
    };
    ASSERT_EQ(Configure(0, {"vscontainer 5 name five state 1"}), 0u);
    User user(*this);
    // One edit lies outside the container and one inside; the container is replaced while both are
    // still uncommitted.
    EXPECT_EQ(user.Edit("port port7") | user.Edit("vlan 5 1") | makeAnew(" mode 1"), 0u);
    EXPECT_NE(Update(user), 0u) << "the board's users change nothing in it now";
    // The refused update has not moved the session on, so the commit meets the same conflict as
    // before.
    EXPECT_EQ(user.Commit(), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_EQ(makeAnew(""), 0u);
    EXPECT_EQ(Update(user), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // Both edits are still there after the refusal, including port7, which had nothing to do with
    // the container.
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port7"), HasSubstr("vlan 5 1")));
}

} // namespace
