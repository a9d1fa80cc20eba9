// Clearing the configuration of interfaces, from the agent's action to the command line and back.
#include "tests/fixture/board.h"

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/control_block.h"
#include "frame/failure.h"
#include "query/action.h"
#include "query/display/result_display.h"
#include "session/lock/lock.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Clear sends a record as a session action and gives the code of the reply; Result reads the text
// kept about an interface. Both are checked, since a reply of 0 can go with a text that says
// something was left.
class ClearInterface : public BoardScenario
{
protected:
    // The lines are what the sample command line removes.
    static std::string Record(const std::string &name, const std::string &lines)
    {
        // copy writes no closing zero. The record starts as zeros and at most one byte less than
        // each field is filled, so both texts end inside their fields and longer ones are cut.
        CFG_CLEAR_IF_CFG_ACTION record{};
        lines.copy(reinterpret_cast<char *>(record.aucData80), sizeof record.aucData80 - 1);
        name.copy(record.szIfName, sizeof record.szIfName - 1);
        return {reinterpret_cast<const char *>(&record), sizeof record};
    }
    // Somebody at the command line.
    void SetUp() override
    {
        BoardScenario::SetUp();
        session = std::make_unique<board::Session>(Host().Line());
        ASSERT_EQ(Wait(session->Open({.channel = 7})), 0u);
        ASSERT_EQ(Ask(session->Begin()).result, 0u);
    }
    // The record is taken by value: the request points into it while the coroutine waits, and a
    // caller's temporary would be gone by then.
    board::Task<uint32_t> Clear(std::string record)
    {
        constexpr uint32_t FIELDS = 8;
        board::Reply reply = co_await session->Act(
            CFG_ACTION_CLEAR_PART, {reinterpret_cast<const uint8_t *>(record.data()), record.size()}, FIELDS);
        co_return reply.result;
    }
    std::string Result(const std::string &name)
    {
        const auto *result = CFG_ClearPartCfgGetRsltRecByIfName(0, name.c_str(), Local());
        // An interface without a result gives an empty text, which is how a dropped result is
        // recognised below.
        return result ? result->acRsltText : "";
    }
    std::unique_ptr<board::Session> session;
};

TEST_F(ClearInterface, RemovesItsConfigurationAndTellsHowItWent)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port5 mtu 5000"), 0u);
    EXPECT_EQ(user.Edit("port port6 mtu 6000"), 0u);
    EXPECT_EQ(user.Edit("portaddr port6 10.0.0.1 mask 24"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    const auto checkpoints = [&] { return CFG_GetCurVsCkpCb(0, Local())->stNormalList.uiCount; };
    const uint32_t before = checkpoints();

    EXPECT_EQ(Wait(Clear(Record("port5", "undo port port5\n")), 300000), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port5")));
    EXPECT_EQ(Result("port5"), "The latest clear interface configuration operation is successful.");
    EXPECT_GT(checkpoints(), before) << "what was cleared can be had back";

    // The port stays as long as it has an address: the first pass leaves it, the second takes it.
    EXPECT_EQ(Wait(Clear(Record("port6", "undo port port6\nundo portaddr port6 10.0.0.1\n")), 300000), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port6")));

    EXPECT_EQ(Wait(Clear(Record("port8", "undo port port8\n")), 300000), 0u);
    EXPECT_THAT(Result("port8"), HasSubstr("Some configurations were not cleared"));
    std::vector<std::string> all, one;
    EXPECT_EQ(Wait(session->Query(all, CFG_CLASS_CLEARIF_RESULT, {})), 0u);
    EXPECT_EQ(all.size(), 3u);
    EXPECT_EQ(Wait(session->Query(one, CFG_CLASS_CLEARIF_RESULT, {{1, std::string("port8") + '\0'}})), 0u);
    // The row comes back as raw bytes, so the text is read from its place in the record up to its
    // zero.
    EXPECT_EQ(&one.at(0)[offsetof(CFG_CLEARIF_RSLT_DISP_REC, szText)], Result("port8"));
    EXPECT_FALSE(CFG_IsDoingClearPartCfg(0, Local()));
    EXPECT_EQ(user.Edit("port port5 mtu 5100"), 0u) << "nothing is locked any more";
    EXPECT_EQ(user.Commit(), 0u);
}

// What was edited in one stage has no checkpoint yet, and would be lost with what is cleared.
TEST_F(ClearInterface, TakesACheckpointOfOneStageEditsFirst)
{
    User user(*this), atOnce(*this, true);
    EXPECT_EQ(user.Edit("port port5 mtu 5000"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(atOnce.Edit("port port5 descr late"), 0u);
    EXPECT_EQ(Wait(Clear(Record("port5", "undo port port5\n")), 300000), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port5")));
    // One commit back undoes the clear alone. Without a checkpoint of the late edit, this step
    // would land on the commit before it, with the mtu but without the description.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 60000).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 5000 descr late"));
}

TEST_F(ClearInterface, WaitsOnceForTheLockOfOthers)
{
    User other(*this);
    const uint32_t ls = Local()->uiLrID;
    CFG_LOCK_REQ lock{};
    ASSERT_EQ(CFG_SetLockEvent(other.Id(), CFG_LOCK_SHARED, CFG_ERR_IS_SAVE, &lock, Local()), 0u);
    ASSERT_EQ(CFG_Lock(ls, 0, &lock, Local()), 0u);
    auto clear = Clear(Record("port1", "undo port port1\n"));
    // The two runs fence in the time limit: the clear still waits after 14 seconds and has given
    // up by 17.
    EXPECT_FALSE(Run([&] { return clear.Done(); }, 14000)) << "it waits for the lock";
    ASSERT_TRUE(Run([&] { return clear.Done(); }, 3000));
    EXPECT_NE(clear.Value(), 0u);
    EXPECT_EQ(Result("port1"), "System is busy, please try later.");
    EXPECT_THAT(Running(), HasSubstr("port port1"));

    clear = Clear(Record("port1", "undo port port1\n"));
    // This time the lock is let go after one second, well inside the limit, so the clear gets it
    // and succeeds.
    EXPECT_FALSE(Run([&] { return clear.Done(); }, 1000));
    CFG_UnLock(ls, 0, other.Id(), CFG_UNLOCK_PLAIN, Local());
    EXPECT_TRUE(Run([&] { return clear.Done(); }, 14000)) << "it goes on with the lock";
    EXPECT_EQ(clear.Value(), 0u);
    // The removal of port1 shows as an undo line, whereas port5 disappears from the running
    // configuration altogether.
    EXPECT_THAT(Running(), HasSubstr("undo port port1"));
}

TEST_F(ClearInterface, ANetconfAgentWaitsForItUnderHisOwnLockOnly)
{
    User user(*this);
    const auto ask = [&](const std::string &port) -> board::Task<uint32_t> {
        const std::string record = Record(port, "undo port " + port + "\n");
        board::Reply reply = co_await user.Session().Act(
            CFG_ACTION_CLEAR_PART, {reinterpret_cast<const uint8_t *>(record.data()), record.size()}, 8);
        co_return reply.result;
    };
    EXPECT_EQ(Wait(ask("port0")), 0u);
    // Without a lock of his own the reply may come before the work is done, so the result is
    // waited for separately.
    EXPECT_TRUE(Run([&] { return Result("port0").ends_with("is successful."); }, 60000)) << Result("port0");

    ASSERT_EQ(user.Lock(), 0u);
    EXPECT_EQ(user.Edit("port port5 mtu 5000"), 0u);
    auto clear = ask("port1");
    // Steps until the clear has begun, because a commit sent sooner could get in before it. The
    // loop also ends when PLT_Step returns false, so it cannot hang on a clear that never starts.
    while (!CFG_IsDoingClearPartCfg(0, Local()) && PLT_Step())
        ;
    EXPECT_EQ(user.Commit(), CFG_ERR_SYSTEM_BUSY) << "the clear has his lock";
    EXPECT_EQ(Wait(std::move(clear), 60000), 0u);
    // Checked at once, without another wait: under his own lock the reply comes after the clear.
    EXPECT_THAT(Running(), HasSubstr("undo port port1"));
}

TEST_F(ClearInterface, ASilentCommandLineIsGivenUp)
{
    const uint32_t ls = Local()->uiLrID;
    board::Agent agent(PLT_TYPE_SNMP);
    board::Session asking(agent);
    const board::Session::Description description;
    ASSERT_EQ(Wait(asking.Open(description)), 0u);
    const std::string record = Record("port1", "undo port port1\n");
    uint32_t signs = 0;
    const auto ask = [&]() -> board::Task<uint32_t> {
        // The question gets a name so that the handler is in place before it is awaited and no
        // sign of progress is missed.
        auto question =
            asking.Act(CFG_ACTION_CLEAR_PART, {reinterpret_cast<const uint8_t *>(record.data()), record.size()}, 8);
        question.OnProgress([&] { ++signs; });
        board::Reply reply = co_await question;
        co_return reply.result;
    };
    auto clear = ask();
    // A reference, since the loop watches for the session number to change in the live handle.
    const CFG_CLEAR_PART_CB &handle = *CFG_GetCurClearPartHandle(0, Local());
    while (handle.usCliSession == CFG_SESSION_NONE && !clear.Done() && PLT_Step()) {
    }
    ASSERT_NE(handle.usCliSession, CFG_SESSION_NONE);
    // While the clear runs, its command line session passes the commit check and the session that
    // asked for the clear does not.
    EXPECT_EQ(CFG_CheckCommitLockForClearPartCfg(ls, 0, handle.usCliSession, Local()), 0u);
    EXPECT_EQ(CFG_CheckCommitLockForClearPartCfg(ls, 0, asking.Id(), Local()), CFG_ERR_COMMIT_FAILED);
    // With the command line gone, nobody answers the clear. It still waits after 230 seconds and
    // has ended by 250; at one sign every 30 seconds, 230 seconds hold seven whole intervals.
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_CLI, 0, 1), false);
    EXPECT_FALSE(Run([&] { return clear.Done(); }, 230000));
    EXPECT_GE(signs, 7u) << "one every 30 seconds";
    ASSERT_TRUE(Run([&] { return clear.Done(); }, 20000));
    EXPECT_EQ(clear.Value(), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(Result("port1"), "The latest clear interface configuration operation is failed.");
    EXPECT_FALSE(CFG_IsDoingClearPartCfg(0, Local()));
    EXPECT_EQ(CFG_GetSessionLock(ls, 0, asking.Id(), Local()), nullptr);
}

TEST_F(ClearInterface, RefusesWhatIsNoRecord)
{
    const std::string whole = Record("port1", "");
    std::string endless = whole;
    // As many bytes go in as come out, so the record keeps its size and only the name is wrong:
    // there is no closing zero in those 65 bytes.
    endless.replace(offsetof(CFG_CLEAR_IF_CFG_ACTION, szIfName), 65, 65, 'x');
    EXPECT_NE(Wait(Clear(whole.substr(0, whole.size() - 1)), 60000), 0u);
    EXPECT_NE(Wait(Clear(endless), 60000), 0u);
    EXPECT_FALSE(CFG_IsDoingClearPartCfg(0, Local()));
}

TEST_F(ClearInterface, KeepsTheLastTenResults)
{
    for (int n = 0; n < 11; ++n)
        ASSERT_EQ(CFG_ClearPartCfgAddRealRsltRec(0, std::to_string(n).c_str(), "text", Local()), 0u);
    // 0 to 10 are eleven results, so 0 is pushed out and 1 is the oldest left. The second result
    // for 5 takes the place of the first; if it were added instead, 1 would be pushed out too.
    ASSERT_EQ(CFG_ClearPartCfgAddRealRsltRec(0, "5", "new", Local()), 0u);
    EXPECT_EQ(CFG_GetCurClearPartHandle(0, Local())->stRsltList.uiCount, CFG_CLEAR_RSLT_NUM);
    EXPECT_EQ(Result("0"), "");
    EXPECT_EQ(Result("1"), "text");
    EXPECT_EQ(Result("5"), "new");
}

} // namespace
