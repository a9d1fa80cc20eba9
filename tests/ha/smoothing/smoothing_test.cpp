// What the application holds is checked against the configuration, and mended; the running
// database is replaced.
#include <filesystem>
#include <fstream>

#include "debug/alarm/active_alarm.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/smoothing/smoothing_timer.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/alarm.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Drives a pair of boards through checks of what the application holds, synchronisations,
// smoothings and replacements of the running database. An action goes out through Act() in a
// session opened for it, and a test then judges the reply's result, the alarm for unsynchronised
// application data, and the messages the application was told. RestartApplication() or Silence()
// makes the fault beforehand. News() keeps a read position between calls, so a test calls it once
// to drop what its preparation caused, and again to see what the action caused.
constexpr uint32_t MINUTE_MS = 60000;

class Smoothing : public BoardPair
{
protected:
    uint32_t Commit(User &user, const std::string &line)
    {
        // A refused line is not committed; its own result is returned, so a non-zero value can
        // come from either step.
        return user.Edit(line) ? user.Reply().result : user.Commit();
    }
    uint32_t Commit(const std::string &line)
    {
        User user(*this);
        const uint32_t result = Commit(user, line);
        user.End();
        return result;
    }
    // The record travels as its raw bytes, so its type must be the one that belongs to the action
    // code; the template does not check this. The session is ended before the return, and so holds
    // nothing that could disturb the next step of a test.
    template <class Record> uint32_t Act(uint32_t action, const Record &record, uint32_t ms = 0)
    {
        User user(*this);
        const uint32_t result = Ask(user.Session().Act(action, board::BytesOf(record), 3), ms).result;
        user.End();
        return result;
    }
    uint32_t Check() { return Act(CFG_ACTION_CONFIG_CHECK, CFG_APPDATA_ACTION_REC{.uiLocId = 1, .uiPolicy = 1}); }
    uint32_t Replace(const std::string &file, uint32_t ms = MINUTE_MS)
    {
        CFG_SMOOTH_ACTION_REC record{};
        // The zeroed record and the one byte left free keep the name terminated; a longer name is
        // cut.
        file.copy(record.szFile, sizeof record.szFile - 1);
        return Act(CFG_ACTION_SMOOTH, record, ms);
    }
    void Save(const std::string &file, bool forStart = false)
    {
        User user(*this);
        // An ASSERT that fails here leaves this helper, not the test that called it.
        ASSERT_EQ(Ask(user.Session().Save(file), MINUTE_MS).result, 0u);
        if (forStart) {
            ASSERT_EQ(Ask(user.Session().SetStartup(file), MINUTE_MS).result, 0u);
        }
        user.End();
    }
    static bool IsAlarmed() { return CFG_IsActAlarmExist(CFG_ALARM_APPDATA_NOT_SYNC, g_pstCfgThis); }
    // What the application has been told since the last call.
    std::vector<std::string> News()
    {
        const std::vector<std::string> &told = Host().App().Told();
        // The exchange yields the old position and stores the new one. With 2 messages heard and 5
        // told, those at index 2 to 4 are returned and heard becomes 5.
        return {told.begin() + static_cast<ptrdiff_t>(std::exchange(heard, told.size())), told.end()};
    }
    // It has lost its objects, and nobody has noticed.
    void RestartApplication()
    {
        Host().RestartApplication();
        // The position belongs to the list of the application that is gone; kept, it could point
        // behind the end of the new list.
        heard = 0;
    }
    // One that takes messages and says nothing stands in the application's place.
    std::unique_ptr<TestAgent> Silence()
    {
        PLT_RemovePeer(Host().App().Id(), false);
        return std::make_unique<TestAgent>(PLT_TYPE_APPCFG);
    }

private:
    size_t heard = 0;
};

TEST_F(Smoothing, TheApplicationHasItsObjectsAfterAStartAndATakeOver)
{
    EXPECT_THAT(News(), ElementsAre(StartsWith("create port port0"), StartsWith("create port port1")));
    EXPECT_EQ(Check(), 0u);
    EXPECT_FALSE(IsAlarmed());

    Fill();
    SwitchOver();
    Pass(10000);
    // The other board is the active one here. Its commit removes port0 and adds port2, which this
    // board's application has not been told.
    AskOther("undo port port0\nport port2 mtu 1600\ncommit");
    TakeOver();
    // The take-over brings just the difference: port1 is on both sides and is not created again.
    EXPECT_THAT(News(), ElementsAre(StartsWith("create port port2"), StartsWith("delete port port0")));
    EXPECT_EQ(Check(), 0u);
    EXPECT_FALSE(IsAlarmed());
}

TEST_F(Smoothing, ACheckFindsWhatTheApplicationLacksAndASynchronisationBringsIt)
{
    RestartApplication();
    // This commit brings port2 alone to the restarted application. Port0 and port1 stay missing,
    // and that is the difference to be found.
    ASSERT_EQ(Commit("port port2 mtu 1600"), 0u);
    News();
    EXPECT_EQ(Act(CFG_ACTION_CHECK_APPDATA, CFG_APPDATA_ACTION_REC{.uiLocId = 1}), 0u);
    EXPECT_TRUE(IsAlarmed());
    // The check raises the alarm but repairs nothing.
    EXPECT_THAT(News(), testing::IsEmpty());

    EXPECT_EQ(Act(CFG_ACTION_SYNC_APPDATA, CFG_APPDATA_ACTION_REC{.uiLocId = 1}), 0u);
    // Port2 is not sent again, since the application has it from the commit.
    EXPECT_THAT(News(), ElementsAre(StartsWith("create port port0"), StartsWith("create port port1")));
    EXPECT_FALSE(IsAlarmed());

    ASSERT_EQ(Commit("undo port port2"), 0u);
    ASSERT_EQ(Commit("port port1 mtu 1700"), 0u);
    // A deletion, a change and a refused value have now passed; none may leave a difference
    // behind, or the next check would raise the alarm.
    EXPECT_NE(Commit("port port1 speed 999999"), 0u);
    News();
    EXPECT_EQ(Check(), 0u);
    EXPECT_FALSE(IsAlarmed());
    EXPECT_EQ(Act(CFG_ACTION_SMOOTH, CFG_SMOOTH_ACTION_REC{.uiKind = 1}), 0u);
    EXPECT_THAT(News(), testing::IsEmpty());

    EXPECT_EQ(Act(CFG_ACTION_SMOOTH, CFG_SMOOTH_ACTION_REC{.uiKind = 2}), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Act(CFG_ACTION_SYNC_APPDATA, CFG_APPDATA_ACTION_REC{.uiLocId = 77}), 26457u) << "no such location";
}

TEST_F(Smoothing, TheDailyCheckRunsAtItsTime)
{
    const QEB_SYSTIME evening{.usYear = 2030, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 58};
    PLT_SetWallClock(&evening);
    RestartApplication();
    ASSERT_EQ(Commit("datacheck 1 switch 1 hour 3"), 0u);
    // The clock stands at 02:58 and the check is due at hour 3: after one minute it is 02:59 and
    // nothing has run, after two more it is 03:01.
    Pass(MINUTE_MS);
    EXPECT_FALSE(IsAlarmed());
    Pass(2 * MINUTE_MS);
    EXPECT_TRUE(IsAlarmed());

    // One that hangs keeps a full smoothing out, until it is switched off.
    Save("old.dat");
    const auto silent = Silence();
    // Set back to 02:58, the clock makes the check due once more within the next three minutes,
    // this time with nobody to answer it.
    PLT_SetWallClock(&evening);
    Pass(3 * MINUTE_MS);
    EXPECT_TRUE(CFG_AutoSmoothCheckDoing(Local()));
    EXPECT_EQ(Replace("old.dat"), CFG_ERR_SYSTEM_BUSY);
    ASSERT_EQ(Commit("datacheck 1 switch 2"), 0u);
    EXPECT_FALSE(CFG_AutoSmoothCheckDoing(Local()));
}

// A difference proves nothing while the configuration changes.
TEST_F(Smoothing, ADailyCheckThatMeetsACommitIsTriedAgain)
{
    ASSERT_EQ(Commit("datacheck 1 switch 1 hour 3"), 0u);
    RestartApplication();
    User anna(*this);
    // The edit is made beforehand, so that the commit alone falls between the start of the check
    // and its end.
    ASSERT_EQ(anna.Edit("port port1 mtu 1700"), 0u);
    CFG_StartAutoSmoothChek(Local());
    ASSERT_EQ(anna.Commit(), 0u);
    EXPECT_FALSE(CFG_AutoSmoothCheckDoing(Local()));
    // The application does lack its objects, yet the check that met the commit must not say so;
    // the retry does.
    EXPECT_FALSE(IsAlarmed());
    Pass(CFG_SMOOTH_CHECK_RETRY_MS + 1000);
    EXPECT_TRUE(IsAlarmed());
    EXPECT_TRUE(IsReportedAgain(CFG_ALARM_APPDATA_NOT_SYNC));
}

TEST_F(Smoothing, NoneBeginsBeforeTheSystemIsReady)
{
    Save("old.dat");
    DEP_SetSystemReady(0);
    EXPECT_EQ(Replace("old.dat"), CFG_ERR_SYSTEM_NOT_READY);
    DEP_SetSystemReady(1);
    EXPECT_EQ(Replace("old.dat"), 0u);
}

TEST_F(Smoothing, ASilentApplicationCostsItsTimeAndLeavesNoLock)
{
    const auto silent = Silence();
    // The test waits a minute longer than the board does, so the time-out comes from the board and
    // not from the test's own limit.
    EXPECT_EQ(Act(CFG_ACTION_SMOOTH, CFG_SMOOTH_ACTION_REC{.uiKind = 1}, CFG_SMOOTH_ADM_WAIT_MS + MINUTE_MS),
              CFG_ERR_MSG_PROC_TIME_OUT);
    // A lock left by the smoothing would refuse this commit.
    EXPECT_EQ(Commit("cfgpolicy 99 value 1"), 0u);
}

TEST_F(Smoothing, AnOperatorsCheckThatTakesLongTellsItsProgress)
{
    const auto silent = Silence();
    EXPECT_EQ(Act(CFG_ACTION_CHECK_APPDATA, CFG_APPDATA_ACTION_REC{.uiLocId = 1}), 0u);
    // Two report intervals and a second to spare give two progress lines.
    Pass(2 * CFG_SMOOTH_REPORT_MS + 1000);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_EVENT, 0, "doing"), 2u);
}

TEST_F(Smoothing, ALocationThatComesBackWithOldDataIsSmoothed)
{
    board::Application &application = Host().App();
    EXPECT_EQ(Wait(application.CheckCode()), 0u);
    const uint64_t before = application.Code();
    ASSERT_EQ(Commit("port port1 mtu 1700"), 0u);
    EXPECT_EQ(Wait(application.CheckCode(true)), 0u);
    EXPECT_NE(application.Code(), before) << "the code from before a commit is not current";

    RestartApplication();
    // The restarted application cannot show a current code. The refusal is followed by a smoothing
    // that nobody has ordered, and it brings port1 with the committed 1700.
    EXPECT_NE(Wait(Host().App().CheckCode(true)), 0u);
    Pass(MINUTE_MS);
    EXPECT_THAT(Host().App().Told(), testing::Contains(StartsWith("create port port1 1700")));
    EXPECT_EQ(Wait(Host().App().CheckCode()), 0u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "Cfg End smooth (smoothtype:7"), 1u) << "a check has followed";
    EXPECT_FALSE(IsAlarmed());
}

TEST_F(Smoothing, AnApplicationGetsItsObjectsWhicheverMessageFailsWhenItBeginsAnewWithTheAdm)
{
    // Both sides begin anew in each round, and a different message is made to fail. Whichever it
    // is, the code must be current a minute later.
    for (const uint32_t nth : {0, 1, 2, 3}) {
        SCOPED_TRACE(nth);
        RestartApplication();
        PLT_FailNext(PLT_FAIL_SEND, nth);
        Host().RestartPartner(PLT_TYPE_ADM);
        Pass(MINUTE_MS);
        EXPECT_EQ(Wait(Host().App().CheckCode()), 0u);
    }
}

TEST_F(Smoothing, AReplacedDatabaseReachesApplicationStandbyAndNextStart)
{
    Save("kept.dat", true);
    Fill();
    ASSERT_EQ(Commit("port port2 mtu 1600"), 0u);
    // old.dat holds port2 and not port3, while the running database is then changed to the
    // reverse, so the replacement has one object to create and one to delete.
    Save("old.dat");
    ASSERT_EQ(Commit("undo port port2"), 0u);
    ASSERT_EQ(Commit("port port3 mtu 1700"), 0u);
    User busy(*this);
    // This change is still uncommitted when the database under it is replaced; it must vanish,
    // while its session stays usable for port5.
    ASSERT_EQ(busy.Edit("port port4 mtu 1800"), 0u);
    News();

    ASSERT_EQ(Replace("old.dat"), 0u);
    EXPECT_THAT(News(), ElementsAre(StartsWith("create port port2"), StartsWith("delete port port3")));
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(Commit(busy, "port port5 mtu 1900"), 0u);
    const std::string replaced = Running();
    EXPECT_THAT(replaced, testing::AllOf(HasSubstr("port2"), Not(HasSubstr("port3")), Not(HasSubstr("port4"))));
    EXPECT_TRUE(Alike());
    // Started alone, the other board must show the replaced database and not kept.dat, which was
    // chosen as startup file earlier.
    StartOtherAlone();
    EXPECT_EQ(Running(), replaced);
}

TEST_F(Smoothing, AReplacementThatIsRefusedLosesNobodysChanges)
{
    Save("old.dat");
    Save("text.cfg");
    ASSERT_EQ(Commit("port port2 mtu 1600"), 0u);
    User busy(*this);
    ASSERT_EQ(busy.Edit("port port3 mtu 1700"), 0u);
    // Three refusals: a file that is missing, one with the wrong kind of content, and a name with
    // a path in it.
    EXPECT_EQ(Replace("none.dat"), CFG_ERR_FILE_IS_NOT_EXIST);
    EXPECT_EQ(Replace("text.cfg"), CFG_ERR_FILE_INVALIDATA);
    EXPECT_EQ(Replace("../home/old.dat"), CFG_ERR_FILENAME_INVALID);
    EXPECT_EQ(busy.Commit(), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port2"), HasSubstr("port3")));
}

TEST_F(Smoothing, OneThatASwitchOverCutsShortIsDoneAgain)
{
    Save("old.dat");
    Fill();
    const auto silent = Silence();
    CFG_SMOOTH_ACTION_REC record{.szFile = "old.dat"};
    User user(*this);
    // A lambda's coroutine must not capture here: the lambda object is gone at the end of this
    // statement, whereas parameters live in the coroutine's frame. The user and the record are
    // referred to and have to outlive the task.
    board::Task<uint32_t> unanswered = [](User &user, board::Bytes record) -> board::Task<uint32_t> {
        board::Reply reply = co_await user.Session().Act(CFG_ACTION_SMOOTH, record, 4);
        co_return reply.result;
    }(user, board::BytesOf(record));
    Pass(10000);
    ASSERT_TRUE(HasStandby());
    // Without a smoothing still under way and a standby that is ready, the switch-over would cut
    // nothing short.
    ASSERT_TRUE(CFG_AutoSmoothDoing(Local()));
    SwitchOver();
    Pass(MINUTE_MS);
    bool smoothed = false;
    // The other board's logs are read from its folder. One match in any file is enough, and later
    // files do not clear it.
    for (const auto &file : std::filesystem::recursive_directory_iterator(other.Folder()))
        if (std::ifstream log(file.path()); file.path().parent_path().filename() == "log" && file.is_regular_file())
            smoothed |= std::string(std::istreambuf_iterator<char>(log), {}).find("Cfg End smooth (smoothtype:4") !=
                        std::string::npos;
    EXPECT_TRUE(smoothed);
}

} // namespace
