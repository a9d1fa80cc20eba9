// Alarms with their real causes: they are reported again while the cause lasts, and an operator may end them.
#include <fstream>
#include <string>

#include "backup/execute.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/alarm_action.h"
#include "debug/alarm/backup_alarm.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/integrity.h"
#include "platform/depository/system_state.h"
#include "platform/system/protected_file.h"
#include "query/action.h"
#include "restore/source/statistics.h"
#include "tests/fixture/alarm.h"
#include "tests/fixture/pair.h"

namespace
{

constexpr uint32_t MINUTE_MS = 60000;

class RaisedAlarm : public BoardPair
{
protected:
    // Uses a session of its own and ends it, so nothing stays open when a test switches the
    // boards. The second that passes afterwards leaves time for what follows a commit.
    void Commit(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
        Pass(1000);
    }
    void Choose(const std::string &file)
    {
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save(file), MINUTE_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup(file), MINUTE_MS).result, 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    void StartWithoutTheFile()
    {
        Choose("mine.dat");
        SwitchOff();
        // Both the chosen file and the stored configuration go, each with its protected copy, and
        // while the board is off. If one were left, the start could still find a configuration and
        // the alarm would have no cause.
        for (const char *file : {"home/mine.dat", "data/app/config.dat"})
            EXPECT_EQ(PLT_RemoveFile(file, PLT_FILE_WITH_COPY), 0u) << file;
        Start();
    }
    uint32_t Act(uint32_t action, board::Bytes record, uint32_t fields)
    {
        User user(*this);
        const uint32_t result = Ask(user.Session().Act(action, std::move(record), fields), 1000).result;
        EXPECT_EQ(user.End(), 0u);
        return result;
    }
    uint32_t Operate(const CFG_ALARM_OPERATE_REC &record)
    {
        return Act(CFG_ACTION_ALARM_OPERATE, board::BytesOf(record), 8);
    }
    // The record is one field of 64 bytes. std::string::copy writes no terminator, so at most 63
    // characters are copied and the zeroes from the initialisation end the name.
    uint32_t Clear(const std::string &name)
    {
        char record[64] = "";
        name.copy(record, sizeof record - 1);
        return Act(CFG_ACTION_CLEAR_ALARM, board::BytesOf(record), 1);
    }
    // At the alarm service, and in the list from which it would come again.
    bool IsGone(uint32_t alarm) const { return !ActiveAlarm(alarm) && !CFG_IsActAlarmExist(alarm, Local()); }
};

TEST_F(RaisedAlarm, OfAStartWithoutItsFile)
{
    StartWithoutTheFile();
    EXPECT_TRUE(IsReportedAgain(CFG_ALARM_RESTORE_FAILED));
    // An unknown name must be refused and must not touch the alarm that is active; only then is
    // the right name tried.
    EXPECT_NE(Clear("NO_SUCH_ALARM"), 0u);
    EXPECT_FALSE(IsGone(CFG_ALARM_RESTORE_FAILED));
    EXPECT_EQ(Clear("DB_RESTORE_FAIL"), 0u);
    EXPECT_TRUE(IsGone(CFG_ALARM_RESTORE_FAILED));
}

TEST_F(RaisedAlarm, OfAStartFromAFileThatSomebodyHasChanged)
{
    Choose("mine.cfg");
    SwitchOff();
    // Without the stored configuration the start has to read mine.cfg, which is the file that gets
    // changed.
    ASSERT_EQ(PLT_RemoveFile("data/app/config.dat", PLT_FILE_WITH_COPY), 0u);
    // The line is added to the file and to its copy alike, so that no unchanged copy can take the
    // place of the changed file.
    for (const char *file : {"home/mine.cfg", "../runbak/home/mine.cfg"})
        std::ofstream(Real(file), std::ios::app) << "port foreign\r\n";
    Start();
    EXPECT_TRUE(IsReportedAgain(CFG_ALARM_STARTUP_INTEGRITY));
    EXPECT_EQ(Clear("STARTUPFILE_INTEGRITY_FAIL"), 0u);
    EXPECT_TRUE(IsGone(CFG_ALARM_STARTUP_INTEGRITY));
}

TEST_F(RaisedAlarm, OfAWeekWithoutASave)
{
    constexpr uint32_t A_DAY_HAS_A_MINUTE = 127;
    // With a day of one minute, a week is over after seven, so the eight minutes passed in each
    // round are enough.
    DEP_SetStubTestScene(A_DAY_HAS_A_MINUTE);
    Commit("port port1 mtu 9100"); // the first one is saved at once
    for (uint32_t all : {0, 1}) {
        // Each round needs a new change, 9200 and then 9201, because the alarm is about something
        // not yet saved.
        Commit("port port1 mtu 920" + std::to_string(all));
        Pass(8 * MINUTE_MS);
        EXPECT_TRUE(IsReportedAgain(CFG_ALARM_UNSAVED));
        // With uiAllVs at 0 the number 3 is taken literally. The request succeeds although it
        // matches nothing, so only the list can show that the alarm has stayed.
        CFG_ALARM_OPERATE_REC clear{.ucOper = CFG_ALARM_CLEAR, .uiAlarmId = CFG_ALARM_UNSAVED, .uiVsId = 3};
        EXPECT_EQ(Operate(clear), 0u);
        EXPECT_FALSE(IsGone(CFG_ALARM_UNSAVED)) << "another virtual system was meant";
        clear.uiAllVs = all;
        // The first round names the right virtual system, 0. The second keeps the wrong number 3,
        // and uiAllVs alone must make it match.
        clear.uiVsId = all ? 3 : 0;
        EXPECT_EQ(Operate(clear), 0u);
        EXPECT_TRUE(IsGone(CFG_ALARM_UNSAVED)) << all;
    }
}

// The test's board is the standby, and has the alarm from the active board.
TEST_F(RaisedAlarm, OfAStandbyWhoseDiskIsFull)
{
    Choose("mine.dat");
    Fill();
    SwitchOver();
    // Only now, as the file chosen above had to be saved while there was still room.
    PLT_SetDiskFree(0);
    AskOther("port port2\ncommit\nsave mine.dat");
    Pass(2000);
    // A standby doesn't report, so this board must be active again before the repeated report can
    // be seen.
    TakeOver();
    EXPECT_TRUE(IsReportedAgain(CFG_ALARM_BACKUP_FAIL));
    // The free space is a setting of the platform and not of this fixture, so it is put back for
    // whatever runs next.
    PLT_SetDiskFree(UINT32_MAX);
}

TEST_F(RaisedAlarm, ThatHasEndedIsForgottenByTheStandby)
{
    const auto ofBoard = [](uint8_t oper, uint32_t alarm, uint32_t board) {
        return CFG_ALARM_OPERATE_REC{.ucOper = oper, .uiAlarmId = alarm, .uiBoardId = board};
    };
    Fill();
    for (uint32_t alarm : {CFG_ALARM_DBMS_ERROR, CFG_ALARM_DBMS_DELETE_BOARD})
        ASSERT_EQ(Operate(ofBoard(CFG_ALARM_RAISE, alarm, other.number)), 0u);
    // Gives the standby time to take over both alarms, so that the clearing below has something to
    // remove there. The second pause does the same for the clearing.
    Pass(2000);
    ASSERT_EQ(Operate(ofBoard(CFG_ALARM_CLEAR, CFG_ALARM_DBMS_DELETE_BOARD, other.number)), 0u);
    EXPECT_TRUE(IsGone(CFG_ALARM_DBMS_DELETE_BOARD));
    Pass(2000);
    SwitchOver();
    const std::string state = AskOther("debug 21");
    // Of the two alarms of board 2, the database error with severity 2 must be left and the
    // cleared one with severity 1 must be gone. The text is compared with its exact spacing.
    EXPECT_THAT(state, testing::HasSubstr("Severity  2, BoardID   2"));
    EXPECT_THAT(state, testing::Not(testing::HasSubstr("Severity  1, BoardID   2")));
}

TEST_F(RaisedAlarm, IsReportedAtOnceByTheBoardThatTakesOver)
{
    StartWithoutTheFile();
    Fill();
    SwitchOver();
    // Forgets what was reported while this board was active. The 16 minutes are longer than the
    // quarter of an hour between reports, so an active board would have reported again by then.
    PLT_LogReset();
    Pass(16 * MINUTE_MS);
    EXPECT_FALSE(ActiveAlarm(CFG_ALARM_RESTORE_FAILED)) << "a standby reports nothing";
    TakeOver();
    EXPECT_TRUE(ActiveAlarm(CFG_ALARM_RESTORE_FAILED));
}

} // namespace
