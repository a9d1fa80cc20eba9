// What a board does about its files by itself, where the product asks for it: checks, the first save
// after a start, the record of changes, and a start from the mini-system file.
#include <filesystem>
#include <fstream>

#include "board/language/configuration_file.h"
#include "file/local_backup/backup_check.h"
#include "file/startup/integrity.h"
#include "platform/system/protected_file.h"
#include "restore/database/adaptation_file.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/server.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace
{

constexpr uint32_t MINUTE = 60000, HOUR = 60 * MINUTE;

class FileChecks : public BoardScenario
{
protected:
    void Configure(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(user.Commit(), 0u) << line;
        EXPECT_EQ(user.End(), 0u);
        PLT_Advance(1000);
    }
    // Starts from a file with these settings.
    void StartWith(std::initializer_list<std::string> lines)
    {
        for (const std::string &line : lines)
            Configure(line);
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), MINUTE).result, 0u);
        Restart();
    }
    static uint32_t Logged(const char *text) { return PLT_LogCount(0, 0, text); }
};

TEST_F(FileChecks, ACheckThatHasNoStandbyToAskEnds)
{
    StartWith({"cfgpolicy 97 value 1"});
    PLT_LogReset();
    PLT_Advance(48 * HOUR + MINUTE);
    EXPECT_EQ(Logged("[DBBakChk] StartupFileVerify"), 1u);
    EXPECT_FALSE(CFG_IsInBakupDBCheckStatus(Local())) << "it would take the next verification for its own";
    EXPECT_FALSE(CFG_GetDBRecoveryAutoSaveFlag(Local()));
}

class ChecksOfAPair : public BoardPair
{
protected:
    std::string MoreModel() const override { return "row cfgpolicy 1=97 2=1\n"; }
};

TEST_F(ChecksOfAPair, AStandbyWhoseFileDiffersBringsForcedSaves)
{
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE).result, 0u);
    EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), MINUTE).result, 0u);
    EXPECT_EQ(user.Edit("datacheck 2 switch 1"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE).result, 0u);
    Fill();
    for (bool differs : {false, true}) {
        if (differs)
            std::ofstream(other.Folder() + Real("home/mine.dat").substr(folder.size()), std::ios::app) << "more";
        CFG_DBBackupCheckTimeOut(nullptr, Local());
        EXPECT_TRUE(CFG_IsInBakupDBCheckStatus(Local()));
        Pass(MINUTE);
        EXPECT_FALSE(CFG_IsInBakupDBCheckStatus(Local()));
        EXPECT_EQ(CFG_GetDBRecoveryAutoSaveFlag(Local()) != 0, differs);
    }
}

TEST_F(FileChecks, AnAdaptationFileIsRepairedAfterAStart)
{
    for (const std::string name : {"paf.dat", "paf.dat.sig"})
        for (const std::string area : {"home/", "../runbak/home/"})
            fs::copy_file(Real("data/" + name), Real(area + name));
    ASSERT_EQ(CFG_SetNextStartupPaf("paf.dat", Local()), 0u);
    const std::string good = ContentOf(Real("home/paf.dat"));
    ASSERT_EQ(PLT_WriteOver(good + "!", "../runbak/home/paf.dat"), 0u);
    StartWith({"cfgpolicy 92 value 1"});
    EXPECT_TRUE(Run([&] { return ContentOf(Real("../runbak/home/paf.dat")) == good; }, MINUTE));
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_STARTUP_INTEGRITY, nullptr), 0u);
}

TEST_F(FileChecks, TheArchiveIsWrittenAnewAfterAStart)
{
    StartWith({"extpolicy 0 feature 32"});
    const auto old = fs::file_time_type::clock::now() - std::chrono::hours(1);
    SwitchOff();
    fs::last_write_time(Real("home/mine.dat"), old);
    Start();
    EXPECT_TRUE(Run([&] { return fs::last_write_time(Real("home/mine.dat")) != old; }, 2 * MINUTE));
}

TEST_F(FileChecks, ChangedLinesAreLoggedAMinuteLater)
{
    constexpr uint32_t LOG_CHANGED_LINE = 0x0815111A;
    Configure("port port1 mtu 9100");
    PLT_Advance(2 * MINUTE);
    PLT_LogReset();
    Configure("port port1 mtu 9234");
    EXPECT_EQ(PLT_LogCount(0, LOG_CHANGED_LINE, nullptr), 0u);
    PLT_Advance(2 * MINUTE);
    EXPECT_EQ(PLT_LogCount(0, LOG_CHANGED_LINE, "9234"), 1u);
}

TEST_F(FileChecks, TheMiniSystemFileTakesThePlaceOfTheStartupFile)
{
    constexpr uint32_t ALARM_MINI_SYSTEM = 0x08152036;
    fs::create_directories(Real("data/minisystem"));
    std::ofstream(Real("data/minisystem/miniSystem.conf")) << "#\r\nport port1 mtu 1234\r\n#\r\n";
    StartWith({"port port1 mtu 9100"});
    ASSERT_EQ(CFG_SetNextStartupMode("mini-system", Local()), 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 1234"));
    EXPECT_EQ(PLT_AlarmCount(ALARM_MINI_SYSTEM, nullptr), 1u);
}

} // namespace
