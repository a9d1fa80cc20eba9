// The board saves its configuration by itself.
#include "board/language/configuration_file.h"
#include "debug/alarm/active_alarm.h"
#include "file/domain.h"
#include "file/local_backup/backup_check.h"
#include "file/save/save.h"
#include "file/save/unsaved_alarm.h"
#include "frame/state/auto_save_settings.h"
#include "platform/depository/system_state.h"
#include "platform/system/startup.h"
#include "query/action.h"
#include "query/display/file_listing.h"
#include "tests/fixture/board.h"

using testing::HasSubstr, testing::Not;

namespace
{

// Drives the board's own saving of its configuration: tests commit changes, let time pass, and
// look in the next startup file for text that tells one change from another. Saved gives that
// text, and Configure does an edit and a commit in one step. Disk space, load and wall clock are
// set from outside to make saves fail, wait or fall due. The derived fixtures add model rows or
// start another logical system, and reuse the same helpers. What Running shows may be ahead of
// Saved, and most tests are about when the two meet.
class AutomaticSaveScenario : public BoardScenario
{
protected:
    static constexpr uint32_t MINUTE = 60000;

    // GoogleTest constructs the fixture before it calls SetUp, so the zone already applies there.
    // The destructor takes it back, as the environment belongs to the whole process and would
    // reach later tests.
    AutomaticSaveScenario() // its times are in GMT
    {
        setenv("TZ", "UTC", 1);
        tzset();
    }
    ~AutomaticSaveScenario() override
    {
        unsetenv("TZ");
        tzset();
    }
    void Pass(uint32_t ms)
    {
        // The condition is never true, so the board runs for the full time.
        Run([] { return false; }, ms);
    }
    // What the next start would read.
    std::string Saved() const
    {
        char name[128] = "", path[256] = "";
        std::string text;
        // The call can succeed with an empty name when no startup file is set, so the name is
        // checked as well. In that case, or if no path can be made, the result is empty, which
        // tests read as "never saved".
        if (CFG_GetNextStartupFile(Local()->uiLrID, 0, name, Local()) == CFG_OK && *name &&
            CFG_MakeStartupFullPath(Local()->uiLrID, 0, name, path, Local()) == CFG_OK)
            board::ReadTextFile(path, text);
        return text;
    }
    void Configure(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
};

// Nobody has ever saved this board: its first commit is saved at once, which gives it a startup
// file; later ones wait.
TEST_F(AutomaticSaveScenario, AChangeIsSavedAtTheEndOfItsDelay)
{
    User user(*this);
    EXPECT_EQ(Saved(), "");
    Configure(user, "autosave 0 delayed 1 delay 2 cpu 100");
    Pass(1000);
    EXPECT_THAT(Saved(), HasSubstr("autosave 0"));
    Configure(user, "port port1 mtu 9100");
    // The two checks lie around the delay of two minutes: at 1:55 nothing may be saved yet, at
    // 2:05 the change must be there.
    Pass(2 * MINUTE - 5000);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    Pass(10000);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
    EXPECT_THAT(Running(), HasSubstr("autosave 0"));
}

// A busy board leaves it out, or its disk is full.
TEST_F(AutomaticSaveScenario, ADelayedSaveThatWasMissedIsMadeUpFor)
{
    User user(*this);
    Configure(user, "autosave 0 delayed 1 delay 5 cyclic 1 interval 12");
    Pass(1000);
    PLT_SetLoad(90, 90, 4, 1000, 100000);
    Configure(user, "port port1 mtu 9100");
    // Thirteen minutes cover both the delay of 5 and the interval of 12, so both saves fall due
    // while the load is at 90.
    PLT_Advance(13 * MINUTE);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    PLT_SetDiskFree(0);
    PLT_Advance(5 * MINUTE);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    PLT_SetDiskFree(UINT32_MAX);
    // About 23 minutes have passed by the end, and the second cyclic save would be due only after
    // 24. What saves the change is therefore the repeated attempt and not the next regular one.
    PLT_Advance(5 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
}

// The clock goes from 2:20 to 2:32 during the trial, so the daily save at 2:30 falls into it. The
// commit of kind 2 comes after 12 of the 15 minutes of the trial, before it can run out, and the
// save follows within two minutes.
TEST_F(AutomaticSaveScenario, ADailySaveThatATrialKeepsOffFollowsIt)
{
    const QEB_SYSTIME night{.usYear = 2027, .ucMonth = 1, .ucDay = 5, .ucHour = 2, .ucMinute = 20};
    PLT_SetWallClock(&night);
    User user(*this);
    Configure(user, "autosave 0 daily 1 hour 2 minute 30 cpu 100");
    Pass(1000);
    Configure(user, "port port1 mtu 9100");
    EXPECT_EQ(user.Edit("port port1 descr tried"), 0u);
    EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 900}), 0u);
    PLT_Advance(12 * MINUTE);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    EXPECT_EQ(user.Commit({.kind = 2}), 0u);
    PLT_Advance(2 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
}

TEST_F(AutomaticSaveScenario, DeletedSettingsSaveNothingUntilTheyAreMadeAgain)
{
    const std::string settings = "autosave 0 delayed 1 delay 2 cyclic 1 interval 10 cpu 100";
    User user(*this);
    Configure(user, settings);
    Pass(1000);
    Configure(user, "undo autosave 0");
    Configure(user, "port port1 mtu 9100");
    // Forty minutes would hold the delay of 2 and several intervals of 10, so a timer that
    // outlived its settings would show.
    PLT_Advance(40 * MINUTE);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    // The new settings also cover the change that was committed while there were none.
    Configure(user, "autosave 0 cyclic 1 interval 10 cpu 100");
    PLT_Advance(11 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
}

TEST_F(AutomaticSaveScenario, TheStartupFileFollowsWhatRunsUnderAnyName)
{
    User user(*this);
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    Configure(user, "autosave 0 cyclic 1 interval 10 cpu 100");
    for (const std::string name : {"mine.cfg", "mine.zip", "mine.dat"}) {
        EXPECT_EQ(Ask(user.Session().Save(name), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup(name), MINUTE).result, 0u);
        // The description contains the file name, so text left from the round before cannot
        // satisfy the check.
        Configure(user, "port port1 descr behind-" + name);
        PLT_Advance(11 * MINUTE);
        EXPECT_THAT(Saved(), HasSubstr("behind-" + name));
    }
}

// Timers count milliseconds in 32 bits, up to 4294967295. 71583 minutes are 4294980000 ms and do
// not fit, while 71582 minutes, 4294920000 ms, would. An interval of zero is refused too.
TEST_F(AutomaticSaveScenario, ATimeThatNoTimerCanKeepIsRefused)
{
    User user(*this);
    for (const char *times : {"cyclic 1 interval 0", "cyclic 1 interval 71583", "delayed 1 delay 71583"}) {
        EXPECT_NE(Wait(user.Session().Edit(std::string("autosave 0 ") + times)).result, 0u) << times;
    }
}

// In this test scene a day has a minute. A week without a save raises the alarm, a save ends it.
TEST_F(AutomaticSaveScenario, AWeekWithoutASaveRaisesAnAlarm)
{
    constexpr uint32_t SHORT_DAYS = 127;
    DEP_SetStubTestScene(SHORT_DAYS);
    User user(*this);
    Configure(user, "port port1 mtu 9100"); // the first one is saved at once
    Pass(1000);
    Configure(user, "port port1 mtu 9200");
    // With a minute for a day, the week ends after seven minutes: none at six, the alarm at eight.
    Pass(6 * MINUTE);
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
    Pass(2 * MINUTE);
    EXPECT_TRUE(CFG_IsUnsavedAlarmExist(0, Local()));
    for (int i = 0; i < 2; ++i) { // the second time it is the next startup file that is written
        // In the first round mine.dat is not yet the startup file and becomes it only by the
        // choice after the save.
        EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), MINUTE).result, 0u);
    }
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
    // More than another week passes, but nothing is unsaved now, so the alarm must stay away.
    Pass(8 * MINUTE);
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
}

// The settings are changed while their timer runs: when is the change that waits saved?
struct Resetting {
    // The policy is a model row that the fixture adds, or empty for none. The other two are the
    // settings before and after the change, without the leading "autosave 0".
    const char *policy, *before, *after;
    uint32_t savedAfter; // minutes after the new settings; 0: never
};
class ChangedSettings : public AutomaticSaveScenario, public testing::WithParamInterface<Resetting>
{
    std::string MoreModel() const override { return GetParam().policy; }
};

TEST_P(ChangedSettings, DecideWhenTheWaitingChangeIsSaved)
{
    const QEB_SYSTIME noon{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 12};
    PLT_SetWallClock(&noon);
    User user(*this);
    Configure(user, std::string("autosave 0 cpu 100 ") + GetParam().before);
    Pass(1000);
    Configure(user, "port port1 mtu 9100");
    PLT_Advance(4 * MINUTE);
    // Only the settings named here change; the others keep their values, so "interval 15" leaves
    // the cyclic save switched on.
    Configure(user, std::string("autosave 0 ") + GetParam().after);
    uint32_t minutes = 1;
    // The half minute puts each look between two full minutes: round n looks n and a half minutes
    // after the new settings, so a save due after 6 minutes is found in round 6 and not at its
    // edge.
    for (PLT_Advance(MINUTE / 2); minutes < 25; ++minutes)
        if (PLT_Advance(MINUTE); Saved().find("mtu 9100") != std::string::npos)
            break;
    // If no save is found, the loop ends with 25, and the remainder turns that into the 0 that
    // stands for never.
    EXPECT_EQ(minutes % 25, GetParam().savedAfter);
}
// With this row the four minutes that have already run count towards the new interval: 15 - 4
// leaves 11, and an interval of 3 is already over, so the save comes at the first look.
constexpr char COUNTS_WHAT_HAS_PASSED[] = "row extpolicy 15=16";
// Without a policy row a new interval or delay starts from the beginning (15 and 3), while a new
// cpu limit leaves the running timer alone: 10 - 4 = 6. Daily times go by the clock, which stands
// at 12:04 at the change, so 12:10 is 6 minutes away and 12:15 is 11.
INSTANTIATE_TEST_SUITE_P(Timers, ChangedSettings,
                         testing::Values(Resetting{"", "cyclic 1 interval 10", "interval 15", 15},
                                         Resetting{"", "cyclic 1 interval 10", "cpu 99", 6},
                                         Resetting{COUNTS_WHAT_HAS_PASSED, "cyclic 1 interval 10", "interval 15", 11},
                                         Resetting{COUNTS_WHAT_HAS_PASSED, "cyclic 1 interval 10", "interval 3", 1},
                                         Resetting{"", "cyclic 1 interval 10", "cyclic 0", 0},
                                         Resetting{"", "delayed 1 delay 10", "delay 3", 3},
                                         Resetting{"", "delayed 1 delay 10", "delayed 0", 0},
                                         Resetting{"", "daily 0", "daily 1 hour 12 minute 10", 6},
                                         Resetting{"", "daily 1 hour 12 minute 10", "minute 15", 11},
                                         Resetting{"", "daily 1 hour 12 minute 10", "daily 0", 0}));

// ---- A product that saves nothing by itself for half an hour after a choice

class CommitBehindAChoice : public AutomaticSaveScenario, public testing::WithParamInterface<const char *>
{
    std::string MoreModel() const override { return "row extpolicy 15=32 25=30 26=1"; }
};

// Nor does it wait for saves that fall due meanwhile.
TEST_P(CommitBehindAChoice, IsKeptAlsoWhileNoSaveMayRun)
{
    constexpr uint32_t BEGINS[] = {1, 1};
    const QEB_SYSTIME noon{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 12};
    PLT_SetWallClock(&noon);
    User user(*this);
    Configure(user, GetParam());
    const auto Save = [&](const char *name) { EXPECT_EQ(Ask(user.Session().Save(name), MINUTE).result, 0u); };
    const auto Choose = [&](const char *name) { EXPECT_EQ(Ask(user.Session().SetStartup(name), MINUTE).result, 0u); };
    Save("old.cfg");
    // This port is in new.cfg but not in old.cfg, so the two files differ.
    Configure(user, "port between");
    Save("new.cfg");
    Choose("new.cfg");
    // Choosing the old file again leaves a startup file without "port between", which is still
    // running. The restart has to bring back that port as well as the one committed later.
    Choose("old.cfg");
    PLT_PostHa(PLT_HA_OVERLOAD, BEGINS, sizeof BEGINS);
    // Twenty minutes stay within the half hour without saves and go past 12:10 and the delay of 5,
    // so each scheduled save among the parameters falls due in it.
    PLT_Advance(20 * MINUTE);
    Configure(user, "port kept");
    const std::string before = Running();
    Restart();
    EXPECT_EQ(Running(), before);
}
// The first value schedules nothing and serves as the plain case; the others bring a daily save, a
// delayed save and a local backup.
INSTANTIATE_TEST_SUITE_P(Beside, CommitBehindAChoice,
                         testing::Values("port other", "autosave 0 daily 1 hour 12 minute 10 cpu 100",
                                         "autosave 0 delayed 1 delay 5 cpu 100",
                                         "localbackup 0 enabled 1 interval 1 hour 12 minute 10"));

// ---- A product that looks after changes which nothing else keeps

class WatchedChanges : public AutomaticSaveScenario
{
    std::string MoreModel() const override { return "row cfgpolicy 1=48 2=1"; }
};

// No autosave settings are made here. The commit on the full disk leaves no startup file, and the
// change must be saved within two minutes once there is room.
TEST_F(WatchedChanges, AreSavedAsSoonAsThereIsRoomAndThenLeftAlone)
{
    User user(*this);
    PLT_SetDiskFree(0);
    Configure(user, "port port1 mtu 9100");
    Pass(5 * MINUTE);
    EXPECT_EQ(Saved(), "");
    PLT_SetDiskFree(UINT32_MAX);
    Pass(2 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
    // Clearing the log leaves out the save that was just made, so the count of zero covers only
    // the quiet time after it.
    PLT_LogReset();
    Pass(5 * MINUTE);
    EXPECT_EQ(PLT_LogCount(0, 0, "Begin save"), 0u);
}

// ---- A save that gives way to commits

class YieldingSave : public AutomaticSaveScenario
{
protected:
    // The coroutine holds only a reference, so the question must live until the task has ended.
    // Interrupt keeps it in a local variable and waits for the task before it returns.
    static board::Task<board::Reply> Send(board::Asker::Question &question) { co_return co_await question; }
    // The commit is on its way behind the save, and reaches the database partner between text and database.
    void Interrupt(User &saver, const std::string &line)
    {
        User user(*this);
        // The edit is finished before the save is sent, so that only the commit itself runs into
        // the save. It needs a user of its own, because the saver's session is busy with the save.
        EXPECT_EQ(user.Edit(line), 0u);
        CFG_SAVE_REC record{.ucSaveStartup = 1, .ucWholeConfig = 1, .uiSavePolicy = 1};
        strcpy(record.szFileName, "home/startup.dat");
        auto question = saver.Session().Act(CFG_ACTION_SAVE, board::BytesOf(record), CFG_SAVE_FIELD_NUM);
        auto save = Send(question);
        // The commit must succeed although it comes second; it is the save that gives way and
        // reports so.
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(Wait(std::move(save), MINUTE).result, CFG_INFO_STOPPED_BY_COMMIT);
    }
};

// After the first interruption the file still has 9100 at four minutes and has 9200 at six. After
// the second, other.dat is chosen, which was saved with 9100. Even twelve minutes later it must be
// unchanged, so the save that was to be made up for is dropped and not redirected to the new file.
TEST_F(YieldingSave, IsMadeUpForAfterFiveMinutesUnlessAnotherFileIsChosen)
{
    User user(*this);
    Configure(user, "port port1 mtu 9100");
    Pass(1000);
    for (const char *name : {"other.dat", "startup.dat"})
        EXPECT_EQ(Ask(user.Session().Save(name), MINUTE).result, 0u);
    EXPECT_EQ(Ask(user.Session().SetStartup("startup.dat"), MINUTE).result, 0u);
    Interrupt(user, "port port1 mtu 9200");
    PLT_Advance(4 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
    PLT_Advance(2 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9200"));

    Interrupt(user, "port port1 mtu 9300");
    EXPECT_EQ(Ask(user.Session().SetStartup("other.dat"), MINUTE).result, 0u);
    PLT_Advance(12 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
}

// ---- A product whose startup file is a bare database

class SavedDatabase : public AutomaticSaveScenario
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.dat 14=2\nrow cfgpolicy 1=97 2=1"; }

protected:
    uint32_t Save(User &user) { return Ask(user.Session().Save("qebcfg.dat"), MINUTE).result; }
    bool HasAlarm() const { return CFG_IsActAlarmExist(CFG_ALARM_DBMS_ERROR, Local()); }
};

TEST_F(SavedDatabase, ThatFindsNoRoomRaisesAnAlarmUntilASaveSucceeds)
{
    User user(*this);
    Configure(user, "port port1 mtu 9100");
    Pass(1000);
    Configure(user, "port port1 mtu 9200");
    // The id of the last save is noted so that the failed save can be shown to leave it alone. If
    // it moved on, the unsaved change would count as saved.
    const uint32_t lastSaved = DEP_GetVsConfigIDOfLastSave(0, 0);
    PLT_SetDiskFree(0);
    EXPECT_EQ(Save(user), CFG_ERR_NOT_ENOUGH_DISK_SPACE);
    EXPECT_TRUE(HasAlarm());
    EXPECT_EQ(DEP_GetVsConfigIDOfLastSave(0, 0), lastSaved);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(Save(user), 0u);
    EXPECT_FALSE(HasAlarm());
    // Equal ids mean that the running configuration counts as saved.
    EXPECT_EQ(DEP_GetVsConfigIDOfLastSave(0, 0), DEP_VsConfigIDGet(0, 0));
    std::vector<std::string> files;
    EXPECT_EQ(Wait(user.Session().Query(files, CFG_CLASS_CFG_FILES, {}), MINUTE), 0u);
    EXPECT_THAT(files, testing::Contains(HasSubstr("qebcfg.dat")));
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 9200"));
}

// The check after two days finds unsaved changes. The saves that it forces fail quietly at first.
TEST_F(SavedDatabase, ThatIsOutOfDateIsSavedByForce)
{
    User user(*this);
    Configure(user, "port port1 mtu 9100");
    Pass(1000);
    Configure(user, "port port1 mtu 9200");
    PLT_Advance(48 * 60 * MINUTE);
    EXPECT_EQ(PLT_LogCount(0, 0, "RDBNotSame2NextStartupFile: qebcfg.dat"), 1u);
    // A load of 90 is far above the limit of 1, so ordinary cyclic saves would be left out. Only
    // forced ones get as far as the full disk.
    Configure(user, "autosave 0 cyclic 1 interval 10 cpu 1");
    PLT_SetLoad(90, 90, 4, 1000, 100000);
    PLT_SetDiskFree(0);
    // One attempt falls into each interval of ten minutes. The first CFG_DB_FORCED_SAVES failures
    // raise no alarm, the one after them does; the extra minute keeps the checks away from the
    // moment of an attempt.
    PLT_Advance(CFG_DB_FORCED_SAVES * 10 * MINUTE + MINUTE);
    EXPECT_FALSE(HasAlarm());
    PLT_Advance(10 * MINUTE);
    EXPECT_TRUE(HasAlarm());
    PLT_SetDiskFree(UINT32_MAX);
    PLT_Advance(10 * MINUTE);
    EXPECT_FALSE(HasAlarm());
    EXPECT_TRUE(CFG_VsConfigIsSame2NextStartup(0, 0, Local()));
    PLT_LogReset();
    // Three intervals pass with the load still at 90, and none of them may begin a save.
    PLT_Advance(30 * MINUTE);
    EXPECT_EQ(PLT_LogCount(0, 0, "Begin save"), 0u) << "the force has ended";
}

// ---- Another logical system than the first

class SecondLogicalSystem : public AutomaticSaveScenario
{
    void BeforeStart() override { PLT_EnvSet(PLT_ENV_LOGICAL_SYSTEM, 1); }
    // Its data says so too: without a container of its own the system never counts as ready.
    std::string MoreModel() const override
    {
        std::string rows = "row vscontainer 1=0 3=1 4=root 5=1\nrow vssystem 1=0 2=root 3=1\n";
        for (uint32_t type : {151, 180, 202, 204, 205, 206, 207, 213}) {
            // The ids are calculated with PLT_MakeCid, so the rows agree with the ids that the
            // platform forms itself.
            const std::string id = std::to_string(PLT_MakeCid(type, 0, 1));
            rows += "row component 1=" + id + " 2=" + std::to_string(type) + " 4=" + id + " 10=1\n";
        }
        return rows;
    }
};

// mine.cfg is chosen before "port unsaved" is committed, so that port is in no file the test has
// saved. The comparison after the restart therefore covers commits as well as saves.
TEST_F(SecondLogicalSystem, KeepsItsCommitsAndItsSaves)
{
    {
        User user(*this);
        Configure(user, "port port1 mtu 9100");
        Pass(1000);
        EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
        EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), MINUTE).result, 0u);
        Configure(user, "port unsaved");
        Pass(1000);
    }
    // The user's session has ended with the block above, before the board restarts.
    const std::string before = Running();
    Restart();
    // Without this the test could pass on the first logical system and say nothing about the
    // second.
    ASSERT_EQ(Local()->uiLrID, 1u);
    EXPECT_EQ(Running(), before);
}

} // namespace
