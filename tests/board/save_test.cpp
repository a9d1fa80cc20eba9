// What a user of the board gets from saving his configuration.
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/system/archive.h"
#include "session/startup_lock.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

class SaveScenario : public BoardScenario
{
protected:
    static constexpr uint32_t ENOUGH_MS = 60000;

    uint32_t Save(User &user, const std::string &name) { return Ask(user.Session().Save(name), ENOUGH_MS).result; }
    uint16_t WorksOnStartupFile() const
    {
        CFG_STARTUP_LOCK *lock = nullptr;
        EXPECT_EQ(CFG_WhoLockStartupFile(Local()->uiLrID, 0, Local(), &lock), 0u);
        return lock ? lock->usOperSsnID : 0;
    }
    static std::string TextOf(const std::string &path)
    {
        std::ostringstream text;
        text << std::ifstream(Real(path)).rdbuf();
        return text.str();
    }
};

TEST_F(SaveScenario, ASavedFileHoldsTheRunningConfiguration)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Save(user, "mine.cfg"), 0u);
    EXPECT_THAT(TextOf("home/mine.cfg"), HasSubstr("9100"));
    EXPECT_EQ(WorksOnStartupFile(), CFG_SESSION_NONE);
    EXPECT_FALSE(Local()->stFile.uiSaving || Local()->stFile.uiSaveRunning);
}

// A .dat file is an archive of the text and the database, and says which database that is.
TEST_F(SaveScenario, ASavedArchiveIsComplete)
{
    User user(*this);
    EXPECT_EQ(Save(user, "mine.dat"), 0u);
    char comment[128] = "";
    uint32_t length = sizeof comment;
    EXPECT_EQ(KEL_ZipGetComment("home/mine.dat", comment, &length), 0u);
    EXPECT_THAT(comment, testing::AllOf(testing::StartsWith("#DatFileCrc:"), HasSubstr(", VerifyCode:")));
    EXPECT_TRUE(CFG_IsDatStartupFileValid("home/mine.dat", Local()));
}

// Each state that forbids a save refuses it with its own code, and leaves the startup file free.
TEST_F(SaveScenario, ARefusedSaveLeavesNothingBehind)
{
    User user(*this), other(*this);
    auto refused = [&](uint32_t code) {
        EXPECT_EQ(Save(user, "mine.cfg"), code);
        EXPECT_EQ(WorksOnStartupFile(), CFG_SESSION_NONE);
        EXPECT_FALSE(std::filesystem::exists(Real("home/mine.cfg")));
    };
    Local()->ucDcnProtect = 1;
    refused(0x00801F01);
    Local()->ucDcnProtect = 0;
    Local()->bOverLoad = 1;
    refused(CFG_ERR_OVER_LOAD);
    Local()->bOverLoad = 0;
    EXPECT_EQ(CFG_ExecStartupLock(Local()->uiLrID, 0, other.Id(), Local()), 0u);
    refused(CFG_INFO_STARTUP_LOCKED);
    EXPECT_EQ(CFG_UndoStartupLock(Local()->uiLrID, 0, other.Id(), Local()), 0u);
}

} // namespace
