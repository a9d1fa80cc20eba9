// What a whole board tells of itself: debug displays and health records.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>
#include <zip.h>

#include "board/language/configuration_file.h"
#include "commit/trial/testrun.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/alarm_action.h"
#include "debug/alarm/health_record.h"
#include "debug/query/information_query.h"
#include "debug/trace/operation_store.h"
#include "query/display/state_query.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

class Diagnostics : public BoardScenario
{
protected:
    // Returns only the text of each health record, which begins at byte 79 and ends at the first
    // zero. A record therefore has to hold at least 79 bytes. The part before it is dropped, so
    // that tests compare texts alone.
    std::vector<std::string> Health(User &user)
    {
        constexpr size_t TEXT = 79;
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, CFG_CLASS_PADS_HEALTH, {})), 0u);
        for (std::string &record : records)
            record = std::string(record.c_str() + TEXT);
        return records;
    }
    // Sends a pair of numbers: 12 chooses the health scene, the second is its value. Some values
    // leave a record at once, others change how later edits behave, and tests go back to 0 when
    // they are done with one.
    uint32_t SetHealthScene(User &user, uint32_t value)
    {
        constexpr uint32_t CLASS = 0x08156208, HEALTH = 12;
        const uint32_t record[2] = {HEALTH, value};
        return Ask(user.Session().Act(CLASS, board::BytesOf(record), 2)).result;
    }
    // Returns the first error. A line that is refused is not followed by a commit.
    static uint32_t Set(User &user, const std::string &line)
    {
        const uint32_t result = user.Edit(line);
        return result ? result : user.Commit();
    }
};

TEST_F(Diagnostics, EveryRegisteredTypeIsShownToAToolAndAtTheConsole)
{
    // The last of these lines is never committed, so the console shows its displays while an edit
    // is pending.
    std::string commands = "port port1 mtu 1400\ncommit\nsave\nport port1 mtu 1300\n";
    {
        User user(*this);
        ASSERT_EQ(Set(user, "port port1 mtu 1500"), 0u);
        ASSERT_EQ(user.Edit("port port2"), 0u);
        for (uint32_t type = 0; type < std::size(g_astCmfDebugInfoList); ++type) {
            // The table has gaps, and numbers without a registered type are left out for the
            // console as well.
            if (!CMF_GetDebugInfo(type))
                continue;
            std::vector<std::string> pages;
            EXPECT_EQ(Wait(user.Session().Query(pages, CFG_CMF_INFO_CLASS, {board::Session::Equals(7, type)})), 0u)
                << type;
            commands += "debug " + std::to_string(type) + "\n";
        }
    }
    // The user above has ended with its block. The board goes down before the program runs on the
    // same folder.
    ShutDown();
    // The console stops at the first command that fails.
    const std::string shown = RunProgram(folder, commands + "debug\ndebug 89 0 0 0 0x10 1\ndebug 21 x\ndebug 21");
    EXPECT_THAT(shown, HasSubstr("QUEUE 4 : If 0x1"));
    EXPECT_THAT(shown, HasSubstr("\n 155 "));
    // The 0x10 given to `debug 89` comes back as 16, so hexadecimal arguments are read. That
    // command follows those of the loop, so none of them has stopped the console.
    EXPECT_THAT(shown, testing::ContainsRegex("New class ID +: 16"));
    EXPECT_THAT(shown, HasSubstr("usage: debug"));
}

TEST_F(Diagnostics, TheStateShowsATrialTheBackupServersAndTheTranslationFiles)
{
    char path[256] = "";
    ASSERT_EQ(CFG_GetTranslateFileFullPath("TranslateFile-1.zip", path, Local()), 0u);
    zip_t *zip = zip_open(Real(path).c_str(), ZIP_CREATE, nullptr);
    ASSERT_NE(zip, nullptr);
    // libzip reads this buffer only when the archive is closed, and the 0 tells it not to free it.
    // A string literal meets both conditions.
    zip_file_add(zip, "a", zip_source_buffer(zip, "a", 1, 0), 0);
    // The version in the display is taken from the archive's comment, here V7.
    zip_set_archive_comment(zip, "V7", 2);
    // The file is written by this call, so its result tells whether there is anything to show.
    ASSERT_EQ(zip_close(zip), 0);
    User user(*this);
    ASSERT_EQ(user.Edit("port port2"), 0u);
    // The trial is still running when both displays are made. Its 600 seconds appear as 00600 in
    // the one for test runs.
    ASSERT_EQ(user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
    const std::string state = DebugDisplay(21);
    for (const char *part : {"FileName :TranslateFile-1.zip      Version :V7", "TestRun = 1,", "uiTransId = 0xffffffff",
                             "TryNumber[4] = 255"})
        EXPECT_THAT(state, HasSubstr(part));
    EXPECT_THAT(state, testing::ContainsRegex(" Level = [A-Z]+,"));
    EXPECT_THAT(DebugDisplay(CFG_DBGTYPE_TESTRUN), testing::ContainsRegex("\n[-0-9 :.]{35}0x0000 .* 00600 "));
}

TEST_F(Diagnostics, ALoginIsTheFirstStepOfItsSession)
{
    EXPECT_THAT(DebugDisplay(20), HasSubstr("The trace of user operation")) << "before the first one";
    // Ended before the others log in, so it is the oldest session and the only closed one.
    User gone(*this);
    ASSERT_EQ(gone.End(), 0u);
    // Keeps all the users logged in until the display is made. If each ended with its round, there
    // would be more closed sessions than one.
    std::vector<std::unique_ptr<User>> users;
    for (uint32_t n = 0; n < CFG_OPER_OFFLINE_NUM; ++n)
        users.push_back(std::make_unique<User>(*this));
    const std::string text = DebugDisplay(20);
    EXPECT_THAT(text, Not(HasSubstr(" 0xffff "))) << "no number and no answer";
    // CFG_OPER_OFFLINE_NUM logins have followed, and the steps of the closed session must still be
    // shown.
    EXPECT_THAT(text, HasSubstr("DELETE_SESSION")) << "the only closed session is pushed out";
}

TEST_F(Diagnostics, NumbersAtTheConsoleChooseASessionAndADiagnosticCommand)
{
    ShutDown();
    RunProgram(folder, ""); // the first start has a session more
    // Session 999 is not the one that edits here, so its trace must not show the edit of port2.
    // `debug 93` without numbers lists its commands, and the 1 in that list is used below.
    const std::string first = RunProgram(folder, "terminal\nport port2\ndebug 20 0 0 0 0 0 999\ndebug 93");
    EXPECT_THAT(first, testing::AllOf(Not(HasSubstr("EDIT_CONFIG")), HasSubstr("1 CfgSOPFlow Show Flow <sessionId>")));
    // The number follows the 8 characters of "session ", and stoul stops at the first character
    // that is no digit. It serves for the next run, which works only if both runs get the same
    // number; hence the run before these two.
    const std::string session = std::to_string(std::stoul(first.substr(first.find("session ") + 8)));
    EXPECT_THAT(RunProgram(folder, "port port2\ndebug 20 0 0 0 0 0 " + session + "\ndebug 93 0 0 0 1 " + session),
                testing::AllOf(HasSubstr("EDIT_CONFIG"), HasSubstr("SessionID: " + session)));
}

TEST_F(Diagnostics, TheHealthQueryTellsEveryRecord)
{
    User user(*this);
    // Two records in each of 100 rounds and one more after them make 201. The number n goes into
    // both records, so that no two texts are alike.
    for (uint32_t n = 1; n <= 100; ++n) {
        CFG_PADS_EDIT_REC edit{0x07F01F01, 1, n};
        CMF_InsertPadsInfo(CFG_PADS_EDIT_ERROR, &edit, 0, 0, Local());
        CMF_InsertPadsInfo(CFG_PADS_EDIT_MEMORY, &n, 0, 0, Local());
    }
    CMF_InsertPadsInfo(CFG_PADS_APPDATA_NOT_SYNC, nullptr, 0, 0, Local());
    std::vector<std::string> records = Health(user);
    ASSERT_EQ(records.size(), 201u);
    // Checked before sorting, while the record that was added last is still at the end.
    EXPECT_THAT(records.back(), HasSubstr("Inconsistency"));
    // Sorting brings equal texts together, so adjacent_find would meet any record that the query
    // told twice.
    std::ranges::sort(records);
    EXPECT_EQ(std::ranges::adjacent_find(records), records.end());
}

TEST_F(Diagnostics, HealthRecordsAreSwitchedOffAndOnAndStaySoAfterARestart)
{
    constexpr uint32_t MEMORY_RECORD = 9;
    // Tries to cause a memory record and compares the counts. The scene itself is accepted with
    // the switch off, too; only the record is missing then.
    auto recorded = [&](User &user) {
        const size_t before = Health(user).size();
        EXPECT_EQ(SetHealthScene(user, MEMORY_RECORD), 0u);
        return Health(user).size() > before;
    };
    {
        User user(*this);
        EXPECT_TRUE(recorded(user));
        // Ends with 0, so the saved file holds the switch in the position that differs from that
        // of a new process.
        for (int on : {0, 1, 0}) {
            ASSERT_EQ(Set(user, "padsswitch 0 switch " + std::to_string(on)), 0u);
            EXPECT_EQ(recorded(user), on == 1);
        }
        ASSERT_EQ(Ask(user.Session().Save("kept.zip"), 5000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("kept.zip"), 5000).result, 0u);
    }
    // The handle belongs to the process and outlives Restart. Without this line the switch would
    // still be off from before, and the test would pass even if the file were ignored.
    CMF_PADS_GetPadsHandle()->usSwitch = CFG_PADS_ON; // as in a new process
    Restart();
    User user(*this);
    EXPECT_FALSE(recorded(user));
    ASSERT_EQ(Set(user, "padsswitch 0 switch 1"), 0u);
    EXPECT_TRUE(recorded(user));
    // Only number 0 can be configured. An entry with number 1 gets into the database just by the
    // loader below, and a user must still be able to remove it.
    EXPECT_NE(Set(user, "padsswitch 1 switch 1"), 0u);
    ASSERT_EQ(board::TextLoader(board::Running().db).Load("padsswitch 1 switch 1\n"), 0u); // as it once was possible
    EXPECT_EQ(Set(user, "undo padsswitch 1"), 0u);
}

TEST_F(Diagnostics, ARecordOfTooManyChangesTellsHowMany)
{
    User user(*this);
    // An edit that stays pending, so that the records have a count other than 0 to tell.
    ASSERT_EQ(user.Edit("port port2"), 0u);
    // Each round adds one record and none is removed, so the limit is also the number expected:
    // one after the first round, two after the second.
    for (uint32_t limit : {1, 2}) { // that at which edits are refused, and that of the warning
        ASSERT_EQ(SetHealthScene(user, limit), 0u);
        // The result is not checked, because the edit is refused in the first round.
        user.Edit("port port3");
        ASSERT_EQ(SetHealthScene(user, 0), 0u);
        EXPECT_THAT(Health(user), Contains(testing::ContainsRegex("AtomCount=[1-9]")).Times(limit));
    }
}

TEST_F(Diagnostics, TheHealthSwitchesOfApplicationsFollowTheConfiguration)
{
    CMF_PADS_HANDLE &handle = *CMF_PADS_GetPadsHandle();
    // Two digits, the command line's switch first and the configuration's second.
    const auto switches = [&] { return std::to_string(handle.usCliSwitch) + std::to_string(handle.usCfgAppSwitch); };
    {
        User user(*this);
        // Application 39 moves the first digit and 50 the second: on gives 1, off gives 2 and undo
        // gives 0. So "12" means 39 on and 50 off, and after the undo of 39 it is "02".
        // Application 7 changes neither.
        const std::pair<const char *, const char *> steps[] = {
            {"padsappswitch 39 switch 1", "10"}, {"padsappswitch 50 switch 0", "12"},
            {"padsappswitch 7 switch 1", "12"},  {"undo padsappswitch 39", "02"},
            {"padsappswitch 39 switch 0", "22"}, {"padsappswitch 50 switch 1", "21"}};
        for (const auto &[line, expected] : steps) {
            ASSERT_EQ(Set(user, line), 0u) << line;
            EXPECT_EQ(switches(), expected) << line;
        }
        ASSERT_EQ(Ask(user.Session().Save("kept.zip"), 5000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("kept.zip"), 5000).result, 0u);
    }
    // The handle outlives the restart, so it is cleared here. The "21" below can then come only
    // from the saved file.
    handle.usCliSwitch = handle.usCfgAppSwitch = 0; // as in a new process
    Restart();
    EXPECT_EQ(switches(), "21");
}

TEST_F(Diagnostics, AnArchiveThatCannotBeUnpackedLeavesARecord)
{
    constexpr uint32_t UNZIP_TEST = 7;
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Save("whole.dat"), 5000).result, 0u);
    EXPECT_THAT(Health(user), testing::IsEmpty());
    // A zip archive has its directory at the end, so cutting the file off makes it unreadable.
    std::filesystem::resize_file(Real("home/whole.dat"), 200);
    EXPECT_NE(KEL_Unzip("home/whole.dat", "home/", 0), 0u);
    EXPECT_THAT(Health(user), testing::ElementsAre(HasSubstr("decompression.(fileName=home/whole.dat")));
    // The scene leaves a record of the same kind without any broken file, which makes two with the
    // one above.
    ASSERT_EQ(SetHealthScene(user, UNZIP_TEST), 0u);
    ASSERT_EQ(SetHealthScene(user, 0), 0u);
    EXPECT_EQ(Health(user).size(), 2u);
}

TEST_F(Diagnostics, OnlyARollbackThatFailsLeavesARecord)
{
    User user(*this);
    ASSERT_EQ(Set(user, "port port2"), 0u);
    ASSERT_EQ(Set(user, "port port3"), 0u);
    ASSERT_EQ(Ask(user.Session().Rollback({.commits = 1}), 60000).result, 0u);
    // The rollback that succeeded must leave nothing, or the record below would prove little.
    EXPECT_THAT(Health(user), testing::IsEmpty());
    // Creates an empty file, which exists but holds no configuration to go back to.
    std::ofstream(Real("home/empty.dat")).flush();
    ASSERT_NE(Ask(user.Session().Rollback({.file = "empty.dat"}), 60000).result, 0u);
    // Contains leaves room for further records that the same failure may cause.
    EXPECT_THAT(Health(user), Contains(HasSubstr("rollback operation is failed.(VsId=0,")));
}

TEST_F(Diagnostics, ThePartnersThatTheEnvironmentNamesLogTheirMessages)
{
    ShutDown();
    // Has to be set before Start, and it is taken away right after it, so that later starts in
    // this process do not inherit it.
    setenv("CFG_DEBUG", "DEBUG DBMS", 1);
    Start();
    unsetenv("CFG_DEBUG");
    // The messages may be in any file of the folder, so all regular ones are joined before the
    // search.
    std::string log;
    for (const auto &file : std::filesystem::directory_iterator(board::LogFolder()))
        if (std::ifstream in(file.path()); file.is_regular_file())
            log.append(std::istreambuf_iterator<char>(in), {});
    EXPECT_NE(log.find("partner 0x80ce0001 gets type"), log.npos);
    // This partner is not among those named, so the variable must not turn on the messages of
    // everyone.
    EXPECT_EQ(log.find("partner 0x80cd0001 gets type"), log.npos);
}

class Performance : public Diagnostics
{
protected:
    // The scripted product has to be chosen before the board starts, and so does the performance
    // trace below.
    Performance() { models = board::ScriptedProduct(); }
    void BeforeStart() override { PLT_SysSet("trace", "performance", "1"); }
};

TEST_F(Performance, OnlySlowDeliveriesAreKept)
{
    User user(*this);
    // These two commits are fast and must leave nothing. Only the delay of 2 in the fabric line
    // gives a delivery that is kept, shown as 2000.
    ASSERT_EQ(Set(user, "port port2"), 0u);
    ASSERT_EQ(Set(user, "bundle b count 2"), 0u);
    ASSERT_EQ(user.Edit("fabric 1 delay 2"), 0u);
    ASSERT_EQ(Ask(user.Session().Commit(), 5000).result, 0u);
    EXPECT_EQ(CMF_GetDebugInfoSize(CFG_DBG_TYPE_PERFORMANCE), 1u);
    EXPECT_THAT(DebugDisplay(CFG_DBG_TYPE_PERFORMANCE), testing::ContainsRegex(" 2000 +delivery +class 0x07f01f22"));
}

TEST_F(Performance, TheStagesOfACommitAreToldApart)
{
    User user(*this);
    ASSERT_EQ(Set(user, "port port2"), 0u);
    std::vector<std::string> records, stages;
    ASSERT_EQ(Wait(user.Session().Query(records, CFG_CLASS_PERF_TRACE, {})), 0u);
    // Takes the rows whose names begin with the six letters "Commit" and skips the rest. The order
    // is that of the query, and it is checked too.
    for (const std::string &record : records)
        if (const auto row = message::Load<CFG_PERF_DISP_REC>(record.data()); strncmp(row.szName, "Commit", 6) == 0)
            stages.push_back(row.szName + std::string(" ") + std::to_string(row.uiCount));
    // Each count is 1, because exactly one commit was made.
    EXPECT_THAT(stages, testing::ElementsAre("Commit 1", "CommitPrepare 1", "CommitCheck 1", "CommitEffect 1",
                                             "CommitStore 1", "CommitFinish 1"));
}

using AlarmMirror = BoardPair;

TEST_F(AlarmMirror, ABoardThatTakesOverHasTheAlarmsOfItsOwnDatabase)
{
    User user(*this);
    // Fields that are not named here are zero, but they still count among the 8 that are sent.
    auto raise = [&](uint32_t alarm, uint32_t board) {
        constexpr uint32_t FIELDS = 8;
        const CFG_ALARM_OPERATE_REC record{.ucOper = 1, .uiAlarmId = alarm, .uiBoardId = board};
        return Ask(user.Session().Act(CFG_ACTION_ALARM_OPERATE, board::BytesOf(record), FIELDS), 1000).result;
    };
    ASSERT_EQ(raise(CFG_ALARM_DBMS_ERROR, other.number), 0u);
    // Board 5 is neither of the pair. Its alarm is raised along with the first one and must not
    // turn up on the board that takes over.
    ASSERT_EQ(raise(CFG_ALARM_DBMS_ERROR, 5), 0u);
    Fill();
    // Raised after Fill, so it reaches the other board by itself and not with the first transfer.
    // The two ways are told apart by severity, 2 for the first alarm and 1 for this one.
    ASSERT_EQ(raise(CFG_ALARM_DBMS_DELETE_BOARD, other.number), 0u);
    Pass(2000);
    SwitchOver();
    const std::string state = AskOther("debug 21");
    EXPECT_THAT(state, HasSubstr("Severity  2, BoardID   2")) << "came with the batch";
    EXPECT_THAT(state, HasSubstr("Severity  1, BoardID   2")) << "came on its own";
    EXPECT_THAT(state, Not(HasSubstr("BoardID   5")));
}

} // namespace
