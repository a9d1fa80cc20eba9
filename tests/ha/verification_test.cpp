// Two boards that are compared. The test's board is the active one.
#include "ha/verification.h"

#include <filesystem>
#include <fstream>

#include "ha/verification_file.h"
#include "tests/fixture/board.h"

namespace
{

// Here the run is started by a direct call and followed through the state in pstMsVerify, without
// an operator's session. The board runs on a manual clock, so the waits are in simulated time.
class Verification : public BoardScenario
{
protected:
    Verification() { configuration = {.uiBoard = 1, .bManualClock = true}; }

    void SetUp() override
    {
        constexpr uint32_t SAVE_MS = 60000, FILL_MS = 60000;
        BoardScenario::SetUp();
        User user(*this);
        ASSERT_EQ(user.Edit("port port1 mtu 1800"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        ASSERT_EQ(Ask(user.Session().Save("kept.dat"), SAVE_MS).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("kept.dat"), SAVE_MS).result, 0u);
        // The other board starts after the commit and both file actions are complete. The switch
        // for the check is set only once HaState is valid, so no test begins with a half-filled
        // standby.
        other.Start(folder);
        ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, FILL_MS));
        CFG_SetMsVerifySwitch(Local(), CFG_MSVERIFY_SWITCH_ON);
    }

    // A whole run, with the healing and the check behind it.
    void Verify()
    {
        constexpr uint32_t LONGEST_MS = 200000;
        EXPECT_EQ(CFG_MsVerify(Local(), MS_VERIFY_EVT_AUTO, nullptr), 0u);
        // The start must have left the initial state. Otherwise the wait below, which ends on that
        // very state, would succeed at once without any run.
        EXPECT_NE(State(), CFG_MS_VERIFY_STATE_INIT);
        EXPECT_TRUE(Run([&] { return State() == CFG_MS_VERIFY_STATE_INIT; }, LONGEST_MS)) << State();
    }
    uint32_t State() const { return Local()->pstMsVerify->enState; }

    std::filesystem::path StandbysFile(const std::string &name) const
    {
        return other.Folder() + "/qebv8/os/run/home/" + name;
    }
    static std::string TextOf(const std::filesystem::path &path)
    {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    OtherBoard other;
};

TEST_F(Verification, AStandbyWithABrokenStartupFileGetsItAgain)
{
    const std::filesystem::path file = StandbysFile("kept.dat");
    const std::string whole = TextOf(file);
    // An empty text would make the comparison at the end meaningless and leave no middle byte to
    // change.
    ASSERT_FALSE(whole.empty());
    Verify();
    // A run over equal files is the control case: it must end without entering a recovery stage.
    EXPECT_EQ(Local()->pstMsVerify->enRecoveryStage, 0u); // nothing to heal

    std::string broken = whole;
    // One flipped bit in the middle keeps the length, so the difference can be found only by
    // content.
    broken[broken.size() / 2] ^= 1;
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    std::ofstream(file, std::ios::binary) << broken;
    Verify();
    // Comparing inside EXPECT_TRUE keeps the binary content out of the message when the test
    // fails.
    EXPECT_TRUE(TextOf(file) == whole);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_STARTUP_NOT_SYNC, nullptr), 0u);
}

} // namespace
