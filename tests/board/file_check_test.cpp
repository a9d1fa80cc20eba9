// What a board does about its files by itself, where the product asks for it: checks, the first save
// after a start, the record of changes, and a start from the mini-system file.
#include <filesystem>
#include <fstream>

#include "board/language/configuration_file.h"
#include "file/local_backup/backup_check.h"
#include "file/startup/integrity.h"
#include "platform/system/protected_file.h"
#include "query/action.h"
#include "restore/database/adaptation_file.h"
#include "tests/fixture/alarm.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/server.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace
{

// Milliseconds, as PLT_Advance and the patience given to Ask take them.
constexpr uint32_t MINUTE = 60000, HOUR = 60 * MINUTE;

class FileChecks : public BoardScenario
{
protected:
    // Each line gets a session of its own, which is ended before the clock moves on, so that no
    // transaction of this helper stays open while a test waits.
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
        // The order counts: the commits fill the running configuration, the save writes it to the
        // file, and then the file is named for the restart that replays it.
        for (const std::string &line : lines)
            Configure(line);
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("startup.dat"), MINUTE).result, 0u);
        Restart();
    }
    // With 0 for the sink and for the number, the text alone selects what is counted. The count
    // goes back to the last PLT_LogReset, so a test resets the log just before the span it
    // measures.
    static uint32_t Logged(const char *text) { return PLT_LogCount(0, 0, text); }
};

TEST_F(FileChecks, ACheckThatHasNoStandbyToAskEnds)
{
    StartWith({"cfgpolicy 97 value 1"});
    // What the start itself logged must not count towards the one verification expected below.
    PLT_LogReset();
    PLT_Advance(48 * HOUR + MINUTE);
    EXPECT_EQ(Logged("[DBBakChk] StartupFileVerify"), 1u);
    EXPECT_FALSE(CFG_IsInBakupDBCheckStatus(Local())) << "it would take the next verification for its own";
    EXPECT_FALSE(CFG_GetDBRecoveryAutoSaveFlag(Local()));
}

class ChecksOfAPair : public BoardPair
{
protected:
    // The same policy and value that the test above commits as "cfgpolicy 97 value 1", here in
    // force from the model on, without a startup file.
    std::string MoreModel() const override { return "row cfgpolicy 1=97 2=1\n"; }
};

TEST_F(ChecksOfAPair, AStandbyWhoseFileDiffersBringsForcedSaves)
{
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE).result, 0u);
    EXPECT_EQ(Ask(user.Session().SetStartup("startup.dat"), MINUTE).result, 0u);
    EXPECT_EQ(user.Edit("datacheck 2 switch 1"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // Saved a second time so that the startup file holds the datacheck setting too and agrees with
    // the configuration when the standby is filled.
    EXPECT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE).result, 0u);
    Fill();
    // The round with equal files comes first: it shows that a verification alone does not set the
    // flag, so that the flag in the second round comes from the difference.
    for (bool differs : {false, true}) {
        // This leaves the clock at 2875 minutes, 5 short of 48 hours, and the 6 minutes below
        // carry it to 2881. The second round changes the file at about 5756, shortly before the
        // verification at 5760.
        PassMinutes(48 * 60 - 5); // the daily verification would heal a file that differed earlier
        // The path below this board's folder is carried over to the folder of the other one, so
        // that the standby's copy alone grows.
        if (differs)
            std::ofstream(other.Folder() + Real("home/startup.dat").substr(folder.size()), std::ios::app) << "more";
        PLT_LogReset();
        Pass(6 * MINUTE);
        EXPECT_EQ(PLT_LogCount(0, 0, "[DBBakChk] StartupFileVerify"), 1u);
        EXPECT_FALSE(CFG_IsInBakupDBCheckStatus(Local()));
        EXPECT_EQ(CFG_GetDBRecoveryAutoSaveFlag(Local()) != 0, differs);
    }
}

// ---- The adaptation file

class AdaptationFiles : public FileChecks
{
    std::string MoreModel() const override { return "row cfgpolicy 1=92 2=1"; }

protected:
    void SetUp() override
    {
        // The base has to set the board up first, since the files are copied within its folders.
        // Two areas, each with the file and its signature, make four copies, so that either area
        // can mend the other.
        FileChecks::SetUp();
        for (const std::string end : {"", ".sig"})
            for (const std::string area : {"home/", "../runbak/home/"})
                fs::copy_file(Real("data/paf.dat" + end), Real(area + "new.bin" + end));
    }
    std::string Loaded() const { return Local()->stRestore.szSpecDbFile; }
};

TEST_F(AdaptationFiles, AreNamedByTheProductOrByAStick)
{
    std::ofstream(Real("home/pointer.txt")) << "#[PAF-UPGRADE]PAFFILE=new.bin[END PAF-UPGRADE]";
    // One more byte under an unchanged signature: the signature no longer fits, and the start has
    // to fall back to the default.
    std::ofstream(Real("home/forged.bin")) << ContentOf(Real("home/new.bin")) << "!";
    fs::copy_file(Real("home/new.bin.sig"), Real("home/forged.bin.sig"));
    // Neighbouring cases expect different files, so a name that was merely left over from the
    // start before would be noticed.
    const std::pair<const char *, const char *> CASES[] = {{"home/new.bin", "new.bin"},
                                                           {"default", "default"},
                                                           {"home/pointer.txt", "new.bin"},
                                                           {"home/forged.bin", "default"}};
    for (const auto &[named, loaded] : CASES) {
        ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_INFO_PAF, named), 0u);
        Restart();
        EXPECT_EQ(Loaded(), loaded) << named;
    }
    // The last case above ended with the default, so new.bin can come only from the request on the
    // stick.
    std::ofstream(Real("home/") + "/" + CFG_USB_REQUEST_FILE)
        << "[startup paf information]\nnext startup paf=new.bin\n";
    Restart();
    EXPECT_EQ(Loaded(), "new.bin");
}

TEST_F(AdaptationFiles, AreMendedFromTheOtherAreaWhileOneIsGood)
{
    constexpr uint32_t SET_PERIOD = 32, TICKS = 6;
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_INFO_PAF, "home/new.bin"), 0u);
    Restart();
    User user(*this);
    // The test scene shortens the period, so that the mending shows within the minute that each
    // wait below allows.
    const CFG_DBG_TEST_REC often{SET_PERIOD, TICKS, ""};
    ASSERT_EQ(Ask(user.Session().Act(CFG_ACTION_TEST_SCENE, board::BytesOf(often), 3)).result, 0u);
    const std::string good = ContentOf(Real("home/new.bin"));
    const char *const COPIES[] = {"home/new.bin", "../runbak/home/new.bin"};
    // One copy is damaged at a time, and the next one not before the first is whole again, so
    // there is a good one to mend from throughout and no alarm may be raised.
    for (const char *path : COPIES) {
        ASSERT_EQ(PLT_WriteOver(good + "!", path), 0u);
        EXPECT_TRUE(Run([&] { return ContentOf(Real(path)) == good; }, MINUTE)) << path;
    }
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_STARTUP_INTEGRITY, nullptr), 0u);
    // Both copies are damaged without any time passing in between. Nothing good is left to mend
    // from, and the alarm has to tell.
    for (const char *path : COPIES)
        ASSERT_EQ(PLT_WriteOver(good + "!", path), 0u);
    EXPECT_TRUE(Run([] { return PLT_AlarmCount(CFG_ALARM_STARTUP_INTEGRITY, nullptr) != 0; }, MINUTE));
}

// ---- Saves after a start

TEST_F(FileChecks, TheArchiveIsWrittenAnewAfterAStart)
{
    StartWith({"extpolicy 0 feature 32"});
    const auto old = fs::file_time_type::clock::now() - std::chrono::hours(1);
    // The time is set back while the board is off, so that no write of the running board can
    // follow it; any other time found later then comes from the new start.
    SwitchOff();
    fs::last_write_time(Real("home/startup.dat"), old);
    Start();
    EXPECT_TRUE(Run([&] { return fs::last_write_time(Real("home/startup.dat")) != old; }, 2 * MINUTE));

    PLT_SysSet("rpm", "started", "0"); // the rest of the software takes its time
    SwitchOff();
    fs::last_write_time(Real("home/startup.dat"), old);
    Start();
    // Three minutes without a write are longer than the two within which it came above, so the
    // save is really waiting for the rest and not just slow.
    EXPECT_FALSE(Run([&] { return fs::last_write_time(Real("home/startup.dat")) != old; }, 3 * MINUTE));
    PLT_SysSet("rpm", "started", "1");
    EXPECT_TRUE(Run([&] { return fs::last_write_time(Real("home/startup.dat")) != old; }, 2 * MINUTE));
}

class FilesAtRisk : public FileChecks
{
    std::string MoreModel() const override { return "row extpolicy 30=64"; }
};

TEST_F(FilesAtRisk, ATextWithSecretsIsSavedOnceAfterItsReplay)
{
    // The length of the secret goes into the file's name, so each case has a file of its own:
    // hand0.cfg and hand14.cfg.
    for (const std::string secret : {"", " password hush"}) {
        const std::string name = "hand" + std::to_string(secret.size()) + ".cfg";
        std::ofstream(Real("home/" + name)) << "!by hand\r\n#\r\nsaveserver 1 0 user me" << secret << "\r\n#\r\n";
        User user(*this);
        // A text written by hand has no HMAC, which is what the answer says; it is taken as the
        // startup file all the same, as the replay below shows.
        EXPECT_EQ(Ask(user.Session().SetStartup(name), MINUTE).result, DEP_HMAC_NONE);
        PLT_LogReset();
        Restart();
        PLT_Advance(MINUTE);
        // The count is compared with a truth value: exactly one save with a secret, none without.
        // The line "!by hand" disappears when the file is written anew and so shows the same from
        // the file's side.
        EXPECT_EQ(Logged("Begin save,type = 15"), !secret.empty());
        EXPECT_EQ(ContentOf(Real("home/" + name)).starts_with("!by hand"), secret.empty());
        EXPECT_FALSE(DEP_VsLoginRiskSavTipsFlgGet(0, 0));
        EXPECT_THAT(Running(), HasSubstr("user me" + secret));
    }
}

TEST_F(FilesAtRisk, ATextThatWasNotReplayedInFullIsLeftAsItIs)
{
    // The mistyped line cannot be replayed. A save of the running configuration would drop it from
    // the file, so here the secret must not bring one.
    const std::string text = "!by hand\r\n#\r\nsaveserver 1 0 user me password hush\r\nprot mistyped\r\n#\r\n";
    std::ofstream(Real("home/hand.cfg")) << text;
    User user(*this);
    EXPECT_EQ(Ask(user.Session().SetStartup("hand.cfg"), MINUTE).result, DEP_HMAC_NONE);
    Restart();
    PLT_Advance(MINUTE);
    // Just the beginning is compared, which leaves room for something added after the text.
    EXPECT_THAT(ContentOf(Real("home/hand.cfg")), testing::StartsWith(text));
    EXPECT_TRUE(DEP_VsLoginRiskSavTipsFlgGet(0, 0)); // whoever logs in is told
}

TEST_F(FileChecks, ChangedLinesAreLoggedAMinuteLater)
{
    constexpr uint32_t LOG_CHANGED_LINE = 0x0815111A;
    Configure("port port1 mtu 9100");
    // The first value is set and its log line let through before the reset, so that what is
    // counted below belongs to the change from 9100 to 9234.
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
    // The startup file says 9100, so an mtu of 1234 after the restart can come only from the
    // mini-system file.
    StartWith({"port port1 mtu 9100"});
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Act(CFG_ACTION_STARTUP_MODE, board::BytesOf(CFG_STARTUP_MODE_REC{2}), 1)).result, 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 1234"));
    EXPECT_EQ(PLT_AlarmCount(ALARM_MINI_SYSTEM, nullptr), 1u);
    EXPECT_TRUE(IsReportedAgain(ALARM_MINI_SYSTEM));

    SwitchOff(); // only the backup area has it now
    fs::create_directories(Real("../runbak/data/minisystem"));
    // Moved and not copied: the start has to find the file in the backup area, and the last check
    // shows that it was put back in its usual place.
    fs::rename(Real("data/minisystem/miniSystem.conf"), Real("../runbak/data/minisystem/miniSystem.conf"));
    Start();
    EXPECT_THAT(Running(), HasSubstr("mtu 1234"));
    EXPECT_THAT(ContentOf(Real("data/minisystem/miniSystem.conf")), HasSubstr("mtu 1234"));
}

} // namespace
