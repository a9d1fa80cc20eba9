// Two boards, each a process of its own. The test's board is the standby: it is filled by the
// active one, follows its commits, and goes on in its place when that one dies.
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "frame/entry/component_machine.h"
#include "frame/state/vs_handle.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/messaging/hand_over.h"
#include "platform/model/point.h"
#include "tests/fixture/board.h"

namespace
{

class TwoBoards : public BoardScenario
{
protected:
    TwoBoards() { configuration = {.uiBoard = 1, .uiRole = CFG_HA_ROLE_STANDBY, .bManualClock = true}; }
    void BeforeStart() override { other.Start(folder, true); }

    bool IsFilled() const
    {
        return Local()->stBackupCb.BatchState == CFG_BATCH_END && Local()->CompState == CFG_COMP_STATE_INIT;
    }
    bool RunBoth(const std::function<bool()> &isSo)
    {
        constexpr uint32_t LONGEST_MS = 60000;
        return Run(isSo, LONGEST_MS);
    }
    static bool Has(const std::string &line) { return Running().find(line) != std::string::npos; }
    // The active board alone, which works on in its own process.
    bool Shows(const std::string &text) const
    {
        constexpr int PATIENCE = 24000; // times 5 ms
        for (int i = 0; i < PATIENCE; ++i, usleep(5000))
            if (other.Shown().find(text) != std::string::npos)
                return true;
        return false;
    }

    OtherBoard other;
};

TEST_F(TwoBoards, EachGoesOnWithWhatTheOtherHasCommitted)
{
    other.Type("port port1 mtu 4000\ncommit");
    ASSERT_TRUE(RunBoth([&] { return IsFilled() && Has("port port1 mtu 4000"); })) << other.Shown();

    // What is committed while there is no standby comes to the next one with everything else.
    SwitchOff();
    other.Type("port port2 mtu 1600\ncommit\ndisplay current");
    ASSERT_TRUE(Shows("port port2 mtu 1600")) << other.Shown();
    Start();
    ASSERT_TRUE(RunBoth([&] { return IsFilled() && Has("port port2 mtu 1600"); })) << other.Shown();
    other.Type("port port3 mtu 1700\ncommit");
    ASSERT_TRUE(RunBoth([&] { return Has("port port3 mtu 1700"); })) << other.Shown();

    other.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Host().IsReady(); }, 300000)) << Local()->CompState;
    EXPECT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_MASTER);
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 1800"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    for (const char *line : {"port port1 mtu 1800", "port port2 mtu 1600", "port port3 mtu 1700"})
        EXPECT_THAT(Running(), testing::HasSubstr(line));

    // The other one comes back as the standby, and becomes active again when it is told to.
    other.Start(folder);
    ASSERT_TRUE(RunBoth([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }));
    EXPECT_EQ(Local()->stBackupCb.BatchState, CFG_BATCH_END);
    EXPECT_EQ(user.Edit("port port4 mtu 1900"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    PLT_HaSwitch();
    other.Type("display current");
    EXPECT_TRUE(RunBoth([&] { return other.Shown().find("port port4 mtu 1900") != std::string::npos; }))
        << other.Shown();
    EXPECT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
}

// So it is when the active board dies and is back before the standby has taken over.
TEST_F(TwoBoards, OfTwoActiveOnesTheLaterGivesUp)
{
    ASSERT_TRUE(RunBoth([&] { return IsFilled(); })) << other.Shown();
    PLT_HaComeBack();
    PLT_Step();
    ASSERT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_MASTER);
    ASSERT_TRUE(RunBoth([&] { return Local()->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY && IsFilled(); }));
    other.Type("port port2 mtu 1600\ncommit");
    EXPECT_TRUE(RunBoth([&] { return Has("port port2 mtu 1600"); })) << other.Shown();
}

// The active board dies when the standby has taken in that many messages of some work.
struct Death {
    const char *work;
    int messages;
};

class DeathAtWork : public TwoBoards, public testing::WithParamInterface<Death>
{
protected:
    void TakeIn(int messages)
    {
        constexpr int PATIENCE = 100; // times 1 ms without a message: the work is done
        for (int idle = 0; messages && idle < PATIENCE;) {
            if (PLT_Step()) {
                --messages;
                idle = 0;
            } else {
                usleep(1000);
                ++idle;
            }
        }
    }
};

TEST_P(DeathAtWork, LeavesAllOfItOrNothing)
{
    other.Type("port port2 mtu 1600\ncommit\nport port1 mtu 1800\nport port2 mtu 1900\ncommit");
    ASSERT_TRUE(RunBoth([&] { return IsFilled() && Has("port port2 mtu 1900"); })) << other.Shown();
    other.Type(GetParam().work);
    TakeIn(GetParam().messages);
    other.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Host().IsReady(); }, 300000)) << Local()->CompState;
    EXPECT_TRUE(RunBoth([&] {
        return !Local()->stBackupCb.pvPromptLockTimer &&
               CFG_GetCurRollbackHandle(0, Local())->Worksession == CFG_SESSION_NONE;
    }));
    EXPECT_EQ(Has("port port1 mtu 1800"), Has("port port2 mtu 1900")) << Running();
    EXPECT_TRUE(RunBoth([&] { return Local()->UserSsnCounter == 0; }));
    User user(*this);
    EXPECT_EQ(user.Edit("port port3 mtu 1700"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_TRUE(Has("port port3 mtu 1700"));
}

constexpr char COMMIT[] = "port port1 mtu 2000\nport port2 mtu 2100\ncommit", ROLLBACK[] = "rollback last 1";
INSTANTIATE_TEST_SUITE_P(Commit, DeathAtWork,
                         testing::Values(Death{COMMIT, 0}, Death{COMMIT, 2}, Death{COMMIT, 5}, Death{COMMIT, 20}));
INSTANTIATE_TEST_SUITE_P(Rollback, DeathAtWork,
                         testing::Values(Death{ROLLBACK, 2}, Death{ROLLBACK, 5}, Death{ROLLBACK, 9},
                                         Death{ROLLBACK, 12}));

// Every commit is kept as a configuration point.
class WithPoints : public BoardScenario, public testing::WithParamInterface<bool>
{
protected:
    WithPoints() { configuration = {.uiBoard = 1, .bManualClock = true}; }
    void KeepPoints()
    {
        constexpr uint32_t POLICY = 0x18141C74;
        constexpr uint8_t SAVE_MODE = 10; // its field
        uint32_t uiRdbId = CFG_DB_NONE;
        ASSERT_EQ(CFG_GetRDBID(0, 0, &uiRdbId, Local()), 0u);
        uint8_t mode = 1;
        const CMF_DB_FIELDS fields{1, {SAVE_MODE}};
        const CMF_DB_RECBUF buffer{1, 1, 1, 1, &mode};
        ASSERT_EQ(CMF_TPC_UpdateRec(CFG_DB_NONE, uiRdbId, CMF_GetTabIdByClassId(POLICY), nullptr, &fields, &buffer),
                  0u);
        ASSERT_EQ(CFG_ConfigPolicyGet(&Local()->stPolicy, Local()), 0u);
        ASSERT_EQ(Local()->stPolicy.ucStartupSaveMode, 1);
        Local()->stHead.ucStartupSaveMode = 1;
    }

    static bool Logged(const std::string &text)
    {
        for (const auto &file : std::filesystem::directory_iterator(board::LogFolder())) {
            std::ifstream log(file.path());
            if (std::string(std::istreambuf_iterator<char>(log), {}).find(text) != std::string::npos)
                return true;
        }
        return false;
    }

    OtherBoard other;
};

// The batch saves what is not saved yet, beside the startup file, which stays as it is; then it copies all. What
// the startup file holds it copies only when the standby has not got it.
TEST_P(WithPoints, TheStandbyGetsWhatIsSavedAndFollows)
{
    const bool saved = GetParam();
    KeepPoints();
    User user(*this);
    for (const char *line : {"port port1 mtu 1700", "port port1 mtu 1800"}) { // a board's first commit is saved at once
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
    EXPECT_NE(CMF_DBDiff_GetLastPoint(0, Local()), 0u);
    if (saved) {
        EXPECT_EQ(Ask(user.Session().Save("kept.dat"), 60000).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("kept.dat"), 60000).result, 0u);
    }
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, 60000));
    EXPECT_EQ(Logged("Verify Slave Board RDB"), saved);
    EXPECT_EQ(Logged("Batch backup save"), !saved);

    EXPECT_EQ(user.Edit("port port2 mtu 1900"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    PLT_HaSwitch();
    other.Type("display current");
    EXPECT_TRUE(Run([&] { return other.Shown().find("port port2 mtu 1900") != std::string::npos; }, 60000))
        << other.Shown();
    EXPECT_THAT(other.Shown(), testing::HasSubstr("port port1 mtu 1800"));
}

INSTANTIATE_TEST_SUITE_P(SavedOrNot, WithPoints, testing::Bool());

} // namespace
