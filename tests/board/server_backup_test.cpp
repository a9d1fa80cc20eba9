// Backups that the board sends to real servers by itself: after automatic saves, and once a month.
#include <filesystem>

#include "board/language/configuration_file.h"
#include "tests/fixture/board.h"
#include "tests/fixture/server.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace
{

// Runs a board on simulated time against file servers that take real transfers, and checks which
// configurations reach which server. Configure and Save bring the board into a state in sessions
// of their own, After moves the clock and waits in real time for the logged outcome, and Take
// empties a server's folder so that the next arrival stands alone. A test therefore repeats a
// cycle of change, After and Take, and a file not taken away would disturb the next check.
constexpr uint32_t MINUTE = 60000;
constexpr uint32_t LOG_TRANSFER_OVER = 0x081510E8, LOG_TRANSFER_FAILED = 0x081510E9;
constexpr uint32_t LOG_MONTHLY_SENT = 0x08151072, LOG_MONTHLY_GIVEN_UP = 0x08151076;

class ServerBackups : public BoardScenario
{
protected:
    // Commits the line in a session that ends at once, then lets a second of board time pass.
    void Configure(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(user.Commit(), 0u) << line;
        EXPECT_EQ(user.End(), 0u);
        PLT_Advance(1000);
    }
    // The saved file also becomes the startup file, which is the one that the servers are to get.
    void Save(const std::string &name)
    {
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save(name), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup(name), MINUTE).result, 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    // A further call with the same number changes that server's entry, as when a wrong password is
    // put right.
    void AddServer(int number, const FileServer &server, const std::string &password = FileServer::PASSWORD,
                   const std::string &more = "")
    {
        Configure("saveserver " + std::to_string(number) + " 0 address 127.0.0.1 transfer 1 user station password " +
                  password + " port " + std::to_string(server.Port()) + more);
    }
    // Lets the time pass, and the transfers end that it has brought.
    static bool After(uint32_t minutes, uint32_t event, uint32_t times)
    {
        // The log is emptied first, so later counts in a test cover just this period. The number
        // must be met exactly; board time jumps ahead, but the transfers need real time to finish.
        PLT_LogReset();
        PLT_Advance(minutes * MINUTE);
        return RunInRealTime([=] { return PLT_LogCount(0, event, nullptr) == times; });
    }
    // The one file that has arrived, which is taken away: its name, and its configuration.
    static std::string Take(const std::string &serverFolder)
    {
        std::string taken, text;
        // The folder is listed in full before the loop, as files are removed within it. Name and
        // text are joined by a line break, so a match on ".zip\n" can only be the end of the name.
        // An empty folder gives an empty string.
        for (const auto &file : std::vector(fs::directory_iterator(serverFolder), {})) {
            EXPECT_EQ(taken, "") << "another file: " << file.path();
            board::ReadTextFile(file.path(), text);
            taken = file.path().filename().string() + "\n" + text;
            fs::remove(file.path());
        }
        return taken;
    }
    FileServer first, second;
};

TEST_F(ServerBackups, EachServerGetsEachSavedConfigurationOnce)
{
    // The folder has to exist on the server before a transfer goes to the path lab.
    fs::create_directory(second.Path("lab"));
    AddServer(0, first, "guess");
    AddServer(3, second, FileServer::PASSWORD, " path lab");
    Configure("port port1 mtu 9100");
    Save("mine.cfg");
    Configure("autosave 0 cyclic 1 cpu 100"); // every 30 minutes
    // A transfer that failed is over as well: two are logged here, and one of them also counts as
    // failed.
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 2));
    EXPECT_EQ(PLT_LogCount(0, LOG_TRANSFER_FAILED, nullptr), 1u);
    EXPECT_EQ(Take(first.Folder()), "");
    EXPECT_THAT(Take(second.Path("lab")), testing::AllOf(HasSubstr(".zip\n"), HasSubstr("mtu 9100")));
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 1)) << "only the one that has failed is tried again";
    EXPECT_EQ(Take(second.Path("lab")), "");

    AddServer(0, first);
    Configure("port port1 mtu 9200");
    // The automatic save finds nothing new, yet the servers still lack this configuration and both
    // must get it.
    Save("mine.cfg"); // nothing is left for the automatic save
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 2));
    EXPECT_THAT(Take(first.Folder()), HasSubstr("mtu 9200"));
    EXPECT_THAT(Take(second.Path("lab")), HasSubstr("mtu 9200"));

    Configure("port port1 mtu 9300");
    Save("mine.db"); // a database is sent as it is
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 2));
    // Comparing byte for byte shows that the database was neither packed nor converted on its way.
    const std::string database = ContentOf(Real("home/mine.db"));
    for (const auto &file : fs::directory_iterator(first.Folder())) {
        EXPECT_EQ(file.path().extension(), ".db");
        EXPECT_EQ(ContentOf(file.path()), database);
    }
    for (const auto &file : fs::directory_iterator(Real("home")))
        EXPECT_THAT(file.path().filename(), testing::Not(testing::StartsWith("20"))) << "what was sent is gone";
}

TEST_F(ServerBackups, APowerCutLeavesNoCopyBehind)
{
    AddServer(0, first);
    Save("mine.cfg");
    Configure("autosave 0 cyclic 1 cpu 100");
    auto copies = [] {
        return std::ranges::count_if(fs::directory_iterator(Real("home")),
                                     [](const fs::path &file) { return file.filename().string().starts_with("20"); });
    };
    // The frozen server keeps the transfer from ending, so the restart meets the copy that was
    // made for it.
    first.Freeze();
    PLT_Advance(31 * MINUTE);
    EXPECT_EQ(copies(), 1);
    Restart();
    first.Thaw();
    // The restart has to remove the copy, as the transfer that would have done so is gone.
    EXPECT_EQ(copies(), 0);
    // Nor does the one count that the servers get while another startup file is chosen.
    Save("old.zip");
    // Puts a zip of the present startup file where the board keeps its own copy for the servers.
    // The file must not exist yet, since copy_file without options throws then. The change that
    // follows must still be sent.
    fs::copy_file(Real("home/old.zip"), Real("data/0_servers.zip"));
    Configure("port port1 mtu 9100");
    Take(first.Folder());
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 1));
    EXPECT_THAT(Take(first.Folder()), HasSubstr("mtu 9100"));
}

// The startup file is out of date then: a server that got it would pass for up to date.
TEST_F(ServerBackups, ASaveThatALoadedBoardLeavesOutIsSentLater)
{
    AddServer(0, first);
    // The schedule names no cpu limit, unlike those of the other tests, so the load of 95 can hold
    // the save back.
    Configure("autosave 0 cyclic 1");
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    // The server is up to date after this first transfer, so a later one has to be due to the new
    // mtu.
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 1));
    Take(first.Folder());
    Configure("port port1 mtu 9100");
    PLT_SetLoad(95, 95, 4, 1000, 100000);
    PLT_Advance(30 * MINUTE);
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    // With the load gone, the next interval must bring the save and the transfer that were left
    // out.
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 1));
    EXPECT_THAT(Take(first.Folder()), HasSubstr("mtu 9100"));
}

TEST_F(ServerBackups, TheMonthlyBackupArrivesWithTheSettingsOfTheStartupFile)
{
    // In 2027 the last Sunday of March is the 28th, when the clock goes from 2:00 straight to
    // 3:00. The zone holds for the whole process and is taken back at the end.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1); // on 28 March there is no 2:30
    tzset();
    AddServer(0, first, "guess");
    AddServer(1, second);
    Configure("sysname 0 name lab:1");
    Configure("savecycle 0 kind 1 day 28 hour 2 minute 30");
    Save("mine.dat");
    Restart();
    Configure("port port1 mtu 9100"); // it is the running configuration that is sent
    for (uint8_t month : {1, 2, 3}) {
        // Five minutes from 2:27 lead past 2:30 in January and February. In March they start at
        // 1:57 and end at 3:02, so the backup must come although its time is skipped.
        const uint8_t hour = month == 3 ? 1 : 2, minute = month == 3 ? 57 : 27;
        const QEB_SYSTIME time{.usYear = 2027, .ucMonth = month, .ucDay = 28, .ucHour = hour, .ucMinute = minute};
        PLT_SetWallClock(&time);
        EXPECT_TRUE(After(5, LOG_MONTHLY_GIVEN_UP, 1));
        // The working folder goes away a little after the log entry, so its removal is waited for.
        EXPECT_TRUE(RunInRealTime([] { return !fs::exists(Real("home/$_ftpclient")); }));
        EXPECT_EQ(PLT_LogCount(0, LOG_MONTHLY_GIVEN_UP, "unauthorized user"), 1u);
        EXPECT_EQ(PLT_LogCount(0, LOG_MONTHLY_SENT, "127.0.0.1"), 1u);
        // The colon in the system name has become a hyphen in the file name, and the ending
        // follows the startup file, mine.dat.
        EXPECT_THAT(Take(second.Folder()), testing::AllOf(HasSubstr(".lab-1.dat\n"), HasSubstr("mtu 9100")));
        PLT_Advance(MINUTE);
    }
    unsetenv("TZ");
    tzset();
}

TEST_F(ServerBackups, AServerOrAScheduleThatIsDeletedGetsNoMore)
{
    // Sets the clock three minutes before the scheduled time, so that the five minutes that follow
    // pass it.
    const auto goToMonth = [](uint8_t month) {
        const QEB_SYSTIME time{.usYear = 2027, .ucMonth = month, .ucDay = 5, .ucHour = 2, .ucMinute = 27};
        PLT_SetWallClock(&time);
    };
    AddServer(0, first);
    AddServer(1, second);
    Configure("savecycle 0 kind 1 day 5 hour 2 minute 30");
    Configure("undo saveserver 0 0");
    goToMonth(1);
    EXPECT_TRUE(After(5, LOG_MONTHLY_SENT, 1));
    EXPECT_NE(Take(second.Folder()), "");
    Configure("undo savecycle 0");
    goToMonth(2);
    PLT_Advance(5 * MINUTE);
    // Without a schedule the working folder is not even made.
    EXPECT_FALSE(fs::exists(Real("home/$_ftpclient")));
    Configure("autosave 0 cyclic 1 cpu 100");
    EXPECT_TRUE(After(30, LOG_TRANSFER_OVER, 1));
    EXPECT_NE(Take(second.Folder()), "");
    EXPECT_EQ(Take(first.Folder()), "");

    // The remaining server is now out of reach. The failure must be logged once, and the copy made
    // for the transfer must go all the same.
    second.Kill();
    Configure("port port1 mtu 9100");
    EXPECT_TRUE(After(30, LOG_TRANSFER_FAILED, 1)) << "the only one";
    for (const auto &file : fs::directory_iterator(Real("home")))
        EXPECT_THAT(file.path().filename(), testing::Not(testing::StartsWith("20")));
}

class ServerBackupsOfSystems : public ServerBackups
{
protected:
    // The model is chosen in the constructor because the test framework calls SetUp after it.
    ServerBackupsOfSystems() { models = board::VirtualProduct(); }
};

TEST_F(ServerBackupsOfSystems, HoldThatSystemAndGoToItsServers)
{
    AddServer(0, first);
    Configure("port port1 mtu 9100");
    Configure("vscontainer 3 mode 1 name red state 1");
    User red(*this, false, {.vs = 3});
    // The elements must share one type for the list to be deduced, hence the explicit strings. The
    // second number of the server line and the first of the others name system 3.
    for (const std::string &line : {"saveserver 0 3 address 127.0.0.1 transfer 1 user station password " +
                                        std::string(FileServer::PASSWORD) + " port " + std::to_string(second.Port()),
                                    std::string("vlan 3 7"), std::string("autosave 3 cyclic 1 cpu 100")})
        EXPECT_EQ(red.Edit(line), 0u) << line;
    ASSERT_EQ(red.Commit(), 0u);
    EXPECT_TRUE(After(31, LOG_TRANSFER_OVER, 1));
    // The port setting was made outside system 3, so it must not turn up in that system's backup,
    // nor may its file go to the server entered for system 0.
    EXPECT_THAT(Take(second.Folder()), testing::AllOf(HasSubstr("vlan 3 7"), testing::Not(HasSubstr("mtu 9100"))));
    EXPECT_EQ(Take(first.Folder()), "");
}

} // namespace
