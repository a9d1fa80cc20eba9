// A board that takes over, or fills a standby, while one of its partners does not hear it.
#include <unistd.h>

#include "ha/partner_connection.h"
#include "session/session.h"
#include "tests/fixture/pair.h"
#include "tests/power/held_back.h"

namespace
{

using testing::HasSubstr;

constexpr uint32_t MINUTE_MS = 60000;

class HardTakeOver : public BoardPair
{
protected:
    HardTakeOver() { models = board::ScriptedProduct(); }
    void SetUp() override
    {
        BoardPair::SetUp();
        Fill();
        SwitchOver();
    }
};

class DeafDbms : public HardTakeOver, public testing::WithParamInterface<bool>
{
};

// The commit that was under way keeps its lock until the DBMS is ready.
TEST_P(DeafDbms, IsAskedAgain)
{
    AskOther("port port1 mtu 1700\ncommit");
    if (GetParam()) {
        other.Type("fabric 1 delay 600\ncommit");
        const auto commits = [] {
            for (const CFG_SESSION_CB &session : Sessions())
                if (session.usState == CFG_SESSION_STATE_COMMIT_EFFECT)
                    return true;
            return false;
        };
        for (int i = 0; i < 24000 && !Run(commits, 0); ++i)
            usleep(5000); // what is typed travels by a thread
        ASSERT_TRUE(commits());
    }
    {
        HeldBack lost([&](const DMS_MSG &message) {
            return message.ucMsgType == CFG_CFGI_DATA_READY && Local()->AdmState == CFG_PARTNER_DATA_READY;
        });
        other.Stop(SIGKILL);
        ASSERT_TRUE(Run([&] { return lost.Count() != 0; }, MINUTE_MS));
    }
    ASSERT_TRUE(Run([&] { return Host().IsReady() && !Local()->stBackupCb.pvPromptLockTimer; }, 3 * MINUTE_MS));
    if (GetParam()) {
        EXPECT_TRUE(Run([] { return Running().find("fabric 1") != std::string::npos; }, 30 * MINUTE_MS));
        Pass(11 * MINUTE_MS); // the application is slow in taking its objects, too
    }
    User user(*this);
    EXPECT_EQ(user.Edit("port port2 mtu 1800"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
}

INSTANTIATE_TEST_SUITE_P(InACommitOrNot, DeafDbms, testing::Bool());

// The first commit on a new board makes it save by itself.
class DeathInTheFirstCommit : public BoardPair, public testing::WithParamInterface<uint32_t>
{
};

// Nobody was answered; but what runs from then on is there at the next start, too.
TEST_P(DeathInTheFirstCommit, LosesNothingThatTheOtherBoardRuns)
{
    constexpr char CHANGE[] = "port port1 mtu 1700";
    const auto Commit = [](board::Session &session) -> board::Task<uint32_t> {
        const board::Reply reply = co_await session.Commit();
        co_return reply.result;
    };
    Fill();
    {
        User user(*this);
        ASSERT_EQ(user.Edit(CHANGE), 0u);
        board::Task<uint32_t> commit = Commit(user.Session());
        StepUntil([&] { return commit.Done(); }, GetParam());
        ASSERT_FALSE(commit.Done());
        commit = {}; // its agent dies with the board
        SwitchOff();
    }
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    ASSERT_TRUE(Run([&] { return IsFilled(); }, 5 * MINUTE_MS)) << other.Shown();
    configuration.uiRole = 0;
    Pass(10000);
    ASSERT_THAT(OtherHoldings(), HasSubstr(CHANGE));
    StartOtherAlone();
    EXPECT_THAT(Running(), HasSubstr(CHANGE));
}

INSTANTIATE_TEST_SUITE_P(AfterSoManyMessages, DeathInTheFirstCommit, testing::Values(12, 16));

// The save before a batch outlasts the standby that it was begun for.
TEST_F(BoardPair, AStandbyThatComesDuringTheSaveForItsForerunnerGetsTheFile)
{
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Save("kept.dat"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Ask(user.Session().SetStartup("kept.dat"), MINUTE_MS).result, 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 1700"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    ASSERT_EQ(user.End(), 0u);
    {
        HeldBack save(CFG_CFGI_SAVE);
        other.Start(folder);
        ASSERT_TRUE(Run([&] { return save.Count() != 0; }, MINUTE_MS));
        other.Stop(SIGKILL);
        ASSERT_TRUE(Run([&] { return Local()->stBackupCb.BatchState != CFG_BATCH_SAVEBATCH; }, MINUTE_MS));
        other.Start(folder);
        Pass(10000);
        save.Release();
    }
    const HeldBack second(CFG_CFGI_SAVE);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(second.Count(), 0u) << "it would replace the file during the copy";
    EXPECT_TRUE(Alike());
}

} // namespace
