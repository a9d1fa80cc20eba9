// What applications are shown: sessions and locks, the state of the configuration, files and lists
// in several parts.
#include <fstream>
#include <netinet/in.h>

#include "checkpoint/control_block.h"
#include "debug/query/database_query.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_run.h"
#include "file/server/backup_server.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/vs_handle.h"
#include "ha/smoothing/smoothing_action.h"
#include "query/application/application_file_query.h"
#include "query/display/file_listing.h"
#include "query/display/operation_display.h"
#include "query/display/result_display.h"
#include "query/display/session_display.h"
#include "query/display/state_query.h"
#include "query/long_action.h"
#include "restore/source/chain.h"
#include "session/config_init_all.h"
#include "session/lock/startup_lock.h"
#include "tests/fixture/board.h"

using board::Session;

namespace
{

class Displays : public BoardScenario
{
protected:
    using Conditions = std::vector<Session::Condition>;

    // All records of a class, from as many answers as it takes; what came is compared with the result.
    template <class T>
    std::vector<T> Rows(User &user, uint32_t classId, Conditions conditions = {}, uint32_t result = 0,
                        uint16_t type = 0)
    {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, classId, std::move(conditions), type)), result);
        std::vector<T> rows;
        for (const std::string &record : records) {
            EXPECT_EQ(record.size(), sizeof(T));
            memcpy(&rows.emplace_back(), record.data(), std::min(record.size(), sizeof(T)));
        }
        return rows;
    }
    std::string LockOf(User &user)
    {
        auto rows = Rows<CFG_SSN_DISP_REC>(user, CFG_CLASS_SESSION, {Session::Equals(1, user.Id())});
        return rows.size() == 1 ? rows[0].szLockDesc : "no row";
    }
    static void Touch(const std::string &name, const std::string &text = "#\n")
    {
        std::ofstream(Real("home/" + name)) << text;
    }
};

TEST_F(Displays, SessionsWithWhatTheirLocksLetThemDo)
{
    User user(*this), other(*this);
    auto rows = Rows<CFG_SSN_DISP_REC>(user, CFG_CLASS_SESSION);
    ASSERT_EQ(rows.size(), 2u) << "none of the system's own";
    EXPECT_STREQ(rows[0].szUserName, "admin");
    EXPECT_EQ(+rows[1].usSessionId, other.Id());

    const uint32_t ls = Local()->uiLrID;
    EXPECT_EQ(LockOf(user), "-");
    EXPECT_EQ(user.Lock(), 0u);
    EXPECT_EQ(LockOf(user), "user");
    EXPECT_EQ(CFG_ExecStartupLock(ls, 0, user.Id(), Local()), 0u);
    EXPECT_EQ(LockOf(user), "user|startup");
    EXPECT_EQ(LockOf(other), "-");
    EXPECT_EQ(user.Unlock(), 0u);
    EXPECT_EQ(LockOf(user), "startup");

    auto holder = Rows<CFG_STARTUP_LOCK_DISP_REC>(other, CFG_CLASS_STARTUP_LOCK);
    ASSERT_EQ(holder.size(), 1u);
    EXPECT_STREQ(holder[0].szUserName, "admin");
    EXPECT_EQ(CFG_UndoStartupLock(ls, 0, user.Id(), Local()), 0u);
    EXPECT_TRUE(Rows<CFG_STARTUP_LOCK_DISP_REC>(other, CFG_CLASS_STARTUP_LOCK).empty());

    // The system's sessions, sessions that don't exist, and other fields find nothing.
    for (auto [field, id] : {std::pair<uint8_t, uint32_t>{1, 1}, {1, 999}, {1, 0x10000 + user.Id()}, {2, user.Id()}})
        EXPECT_TRUE(Rows<CFG_SSN_DISP_REC>(user, CFG_CLASS_SESSION, {Session::Equals(field, id)}).empty()) << id;
}

TEST_F(Displays, NoMoreSessionsThanOneAnswerTakes)
{
    User user(*this);
    for (uint16_t n = 0; n < 100; ++n) {
        CFG_SESSION_CB session = *DEP_GetSessionCB(user.Id());
        session.usSsnId = static_cast<uint16_t>(1000 + n);
        session.pPriEnv = nullptr;
        session.puiForbidAction = nullptr;
        ASSERT_EQ(DEP_InsertSession(&session), 0u);
    }
    EXPECT_EQ(Rows<CFG_SSN_DISP_REC>(user, CFG_CLASS_SESSION).size(), CFG_SSN_DISP_MAX);
    for (uint16_t n = 0; n < 100; ++n)
        DEP_DeleteSession(static_cast<uint16_t>(1000 + n));
}

TEST_F(Displays, TheHolderOfTheConfigurationLock)
{
    User user(*this), other(*this);
    EXPECT_TRUE(Rows<CFG_LOCK_DISP_REC>(other, CFG_CLASS_LOCK_STATE).empty());
    EXPECT_EQ(user.Lock(), 0u);
    auto holder = Rows<CFG_LOCK_DISP_REC>(other, CFG_CLASS_LOCK_STATE);
    ASSERT_EQ(holder.size(), 1u);
    EXPECT_EQ(+holder[0].usSessionId, user.Id());
    EXPECT_STREQ(holder[0].szUserName, "admin");
    EXPECT_NE(+holder[0].stLockTime.usYear, 0);

    auto locks = Rows<CFG_LOCK_EVT_DISP_REC>(other, CFG_CLASS_LOCK_EVT);
    ASSERT_EQ(locks.size(), 1u);
    EXPECT_EQ(+locks[0].usSessionId, user.Id());
    EXPECT_EQ(locks[0].ucLockType, 1);
    EXPECT_EQ(+locks[0].uiLockEvt, CFG_ERR_IS_USER_LOCK);
}

TEST_F(Displays, ACommitRaisesTheFlowIdentifier)
{
    User user(*this);
    auto before = Rows<CFG_FLOWID_REC>(user, CFG_CLASS_FLOW_ID);
    ASSERT_EQ(before.size(), 1u);
    EXPECT_EQ(Local()->SynCfgIdConfigFlag, 1) << "an agent of this type synchronises from here";
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    auto after = Rows<CFG_FLOWID_REC>(user, CFG_CLASS_FLOW_ID);
    ASSERT_EQ(after.size(), 1u);
    EXPECT_GT(+after[0].uiUserConfigId, +before[0].uiUserConfigId);
    EXPECT_EQ(Rows<uint32_t>(user, CFG_CLASS_FLOW_ID_MIB).at(0), +after[0].uiUserConfigId);
}

TEST_F(Displays, SaveTimesAreReadable)
{
    CFG_AUTOSAVE_CB &save = CFG_GetRealVrCtrlCB(Local()->uiLrID, 0, Local())->stAutoSave;
    const uint8_t time[11] = {2024 & 0xFF, 2024 >> 8, 5, 1, 12, 30, 59, 0, '-', 3, 30};
    memcpy(save.astSaveTime[1].aucTime, time, sizeof time);
    strcpy(save.astSaveTime[1].acZone, "Newfoundland");
    User user(*this);
    auto rows = Rows<CFG_SAVE_TIME_DISP_REC>(user, CFG_CLASS_SAVE_TIME);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(+rows[0].stTime1.usYear, 2024);
    EXPECT_EQ(rows[0].stTime1.ucSecond, 59);
    EXPECT_EQ(rows[0].cSign1, '-');
    EXPECT_STREQ(rows[0].szOffset1, "03:30");
    EXPECT_STREQ(rows[0].aszZoneName1[0], "Newfoundland");
    EXPECT_EQ(rows[0].cSign0, '+');
    auto raw = Rows<CFG_SAVE_TIME_RAW_REC>(user, CFG_CLASS_SAVE_TIME_RAW);
    ASSERT_EQ(raw.size(), 1u);
    EXPECT_EQ(raw[0].aaucTime[1][0], 2024 >> 8) << "the year travels big-endian";
}

TEST_F(Displays, WhenItWasChangedAndSavedLast)
{
    User user(*this, true);
    ASSERT_EQ(user.Edit("port port2"), 0u);
    const QEB_SYSTIME noon{.usYear = 2031, .ucMonth = 5, .ucDay = 6, .ucHour = 12, .ucMinute = 34};
    PLT_SetWallClock(&noon);
    PLT_Advance(10000);
    ASSERT_EQ(Ask(user.Session().Save("a.cfg"), 60000).result, 0u);
    const auto shown = Rows<CFG_SAVE_TIME_DISP_REC>(user, CFG_CLASS_SAVE_TIME).at(0).stTime1;
    EXPECT_EQ(std::tuple(+shown.usYear, +shown.ucMonth, +shown.ucDay, +shown.ucHour, +shown.ucMinute),
              std::tuple(2031, 5, 6, 12, 34));

    const auto ticks = [&] { return Rows<CFG_TICK_REC>(user, CFG_CLASS_RUN_TICKS).at(0); };
    const CFG_TICK_REC saved = ticks();
    EXPECT_GT(+saved.uiLastSaved, +saved.uiLastChanged);
    PLT_Advance(10000);
    ASSERT_EQ(user.Edit("port port3"), 0u);
    EXPECT_EQ(+ticks().uiLastSaved, +saved.uiLastSaved);
    EXPECT_GT(+ticks().uiLastChanged, +saved.uiLastSaved);
}

TEST_F(Displays, WhetherABackupServerIsReachedWithoutProtection)
{
    User user(*this, true);
    const auto isWeak = [&](uint32_t check) {
        return +Rows<CFG_SRV_CHECK_REC>(user, CFG_CLASS_SRV_CHECK, {Session::Equals(1, check)}).at(0).uiWeak;
    };
    EXPECT_FALSE(isWeak(1));
    for (const uint32_t protocol : {CFG_TRANSFER_FTP, CFG_TRANSFER_SFTP, CFG_TRANSFER_TFTP}) {
        ASSERT_EQ(user.Edit("saveserver 1 0 address 127.0.0.1 port 1 user anna password secret transfer " +
                            std::to_string(protocol)),
                  0u);
        EXPECT_EQ(isWeak(1), protocol != CFG_TRANSFER_SFTP) << protocol;
    }
    EXPECT_FALSE(isWeak(0)) << "nobody has asked";
    ASSERT_EQ(user.Edit("undo saveserver 1 0"), 0u);
    EXPECT_FALSE(isWeak(1));
}

TEST_F(Displays, WhatTheBoardHasStartedFrom)
{
    for (const bool fromText : {false, true}) {
        {
            User user(*this);
            if (fromText)
                Touch("mine.cfg", "#\r\nport port7\r\n#\r\n");
            else
                ASSERT_EQ(Ask(user.Session().Save("mine.dat"), 60000).result, 0u);
            Ask(user.Session().SetStartup(fromText ? "mine.cfg" : "mine.dat"), 60000);
        }
        Restart();
        User user(*this);
        const auto info = Rows<CFG_RECOVER_INFO>(user, CFG_CLASS_RECOVER_INFO).at(0);
        EXPECT_STREQ(info.szFile, fromText ? "mine.cfg" : "mine.dat");
        EXPECT_EQ(info.ucResult, CFG_RECOVER_OK);
        EXPECT_EQ(+info.uiFromText, fromText);
    }
}

TEST_F(Displays, HowTheLastInitialisationWent)
{
    User user(*this);
    const uint32_t before = Rows<uint32_t>(user, CFG_CLASS_INIT_ALL_RESULT).at(0);
    ASSERT_EQ(User(*this, true).Edit("port port7"), 0u);
    ASSERT_EQ(Ask(user.Session().Perform(CFG_ACTION_INIT_ALL), 300000).result, 0u);
    EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("port7")));
    EXPECT_NE(before, CFG_INITALL_DONE);
    EXPECT_EQ(Rows<uint32_t>(user, CFG_CLASS_INIT_ALL_RESULT).at(0), CFG_INITALL_DONE);
}

TEST_F(Displays, ALocationDiffersFromItsCheckToItsSynchronisation)
{
    Host().RestartApplication(); // without its objects
    User user(*this);
    const auto after = [&](uint32_t action) {
        EXPECT_EQ(
            Ask(user.Session().Perform(action, board::BytesOf(CFG_APPDATA_ACTION_REC{.uiLocId = 1})), 60000).result,
            0u);
        return Rows<CFG_APPDATA_DIFFLOC_DISP_REC>(user, CFG_CLASS_DIFF_LOCATION);
    };
    const auto rows = after(CFG_ACTION_CHECK_APPDATA);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(+rows[0].uiLocId, 1u);
    EXPECT_STRNE(rows[0].szNodeName, "");
    EXPECT_TRUE(after(CFG_ACTION_SYNC_APPDATA).empty());
}

TEST_F(Displays, TracePointsThatCountedSomething)
{
    User user(*this);
    std::vector<SMP_PERF_REC> points(CFG_PERF_POINT_NUM);
    SMP_PERF_REC *own = std::exchange(Local()->pstPerfTrace, points.data());
    EXPECT_TRUE(Rows<CFG_PERF_DISP_REC>(user, CFG_CLASS_PERF_TRACE).empty());
    points[19] = {.uiCount = 3, .ullTotal = 30, .ullMax = 20};
    points[94].uiCount = 1;
    auto rows = Rows<CFG_PERF_DISP_REC>(user, CFG_CLASS_PERF_TRACE);
    Local()->pstPerfTrace = own;
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_STREQ(rows[0].szName, "Send");
    EXPECT_EQ(+rows[0].uiCount, 3u);
    EXPECT_EQ(+rows[0].aullTime[1], 20u);
    EXPECT_EQ(+rows[1].uiIndex, +rows[0].uiIndex + 1);
}

TEST_F(Displays, ConfigurationFilesInParts)
{
    User user(*this);
    const size_t before = Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES).size();
    for (int n = 0; n < 130; ++n)
        Touch("file" + std::to_string(1000 + n) + ".cfg");
    Touch("damaged.dat");
    auto rows = Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES);
    EXPECT_EQ(rows.size(), before + 130) << "a .dat file that nothing could start from is not listed";
    EXPECT_EQ(std::count_if(rows.begin(), rows.end(),
                            [](auto &row) { return std::string(row.szName) == "file1129.cfg" && row.uiSize == 2; }),
              1);

    const CFG_VR_CTRL_CB *domain = CFG_GetRealVrCtrlCB(Local()->uiLrID, 0, Local());
    EXPECT_EQ(Local()->pstWaitQueue[domain->AppQID].stMsgList.uiCount, 0u) << "nothing waits any more";

    auto named = [](const std::string &name) { return Conditions{{1, name + '\0'}}; };
    EXPECT_EQ(Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES, named("file1129.cfg")).size(), 1u);
    EXPECT_TRUE(Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES, named("none.cfg")).empty());
    for (const char *wrong : {"a.c", "passwd", "file1129.txt"})
        EXPECT_TRUE(
            Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES, named(wrong), CFG_ERR_FILENAME_INVALID).empty());
    Conditions two = named("file1129.cfg");
    two.push_back(two[0]);
    EXPECT_TRUE(Rows<CFG_CFGFILE_DISP_REC>(user, CFG_CLASS_CFG_FILES, two, CFG_ERR_INVLID_QUERY_COND).empty());
    EXPECT_EQ(Local()->pstWaitQueue[domain->AppQID].stMsgList.uiCount, 0u);
}

TEST_F(Displays, LocationsWithOtherDataInParts)
{
    User user(*this);
    EXPECT_TRUE(Rows<CFG_APPDATA_DIFFLOC_DISP_REC>(user, CFG_CLASS_DIFF_LOCATION).empty());
    for (int n = 1; n <= 65; ++n)
        ASSERT_EQ(PLT_DepSet("location", 0, (std::to_string(1000 + n) + ",0,1").c_str()), 0u);
    auto rows = Rows<CFG_APPDATA_DIFFLOC_DISP_REC>(user, CFG_CLASS_DIFF_LOCATION);
    ASSERT_EQ(rows.size(), 65u);
    for (uint32_t n = 0; n < rows.size(); ++n) {
        EXPECT_EQ(+rows[n].uiPosition, n);
        EXPECT_EQ(+rows[n].uiLocId, 1001 + n);
    }
    const CFG_VR_CTRL_CB *domain = CFG_GetRealVrCtrlCB(Local()->uiLrID, 0, Local());
    EXPECT_EQ(Local()->pstWaitQueue[domain->AppQID].stMsgList.uiCount, 0u);
}

TEST_F(Displays, ValuesOfProfilesButOfNoOtherFile)
{
    User user(*this);
    std::ofstream(Real("data/test.ini")) << "[lines]\nspeed=9600\nparity=none\n";
    std::ofstream(folder + "/secret.ini") << "[lines]\nspeed=1\n";
    auto ask = [](const std::string &file) {
        return Conditions{{1, file + '\0'}, {2, std::string("[lines]\0", 8)}, {3, std::string("speed \0", 7)}};
    };
    auto rows = Rows<CFG_INI_DISP_REC>(user, CFG_CLASS_INI_VALUE, ask("data/test.ini"));
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_STREQ(rows[0].szValue, "9600");
    EXPECT_STREQ(rows[0].szSection, "lines");
    Conditions section = ask("data/test.ini");
    section.pop_back();
    EXPECT_TRUE(Rows<CFG_INI_DISP_REC>(user, CFG_CLASS_INI_VALUE, section, CFG_ERR_PARA_INVALID).empty());
    auto lines = Rows<CFG_PROFILE_DISP_REC>(user, CFG_CLASS_INI_SECTION, section);
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_THAT(lines[0].szLines, testing::HasSubstr("parity"));
    for (const std::string &outside : {folder + "/secret.ini", std::string("../../../secret.ini")})
        EXPECT_TRUE(Rows<CFG_INI_DISP_REC>(user, CFG_CLASS_INI_VALUE, ask(outside), CFG_ERR_PARA_INVALID).empty());
}

TEST_F(Displays, HowLongATrialStillRuns)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
    auto state = [&] { return Rows<CFG_TESTRUN_DISP_REC>(user, CFG_CLASS_TESTRUN_STATE).at(0); };
    EXPECT_EQ(+state().uiState, CFG_TESTRUN_RUNNING);
    EXPECT_EQ(+state().usSessionId, user.Id());
    EXPECT_GT(+state().uiSecondsLeft, 590u);
    EXPECT_EQ(LockOf(user), "trial");
    CFG_GetCurTestrunHandle(0, Local())->uiTimeLen = 0;
    EXPECT_EQ(+state().uiState, CFG_TESTRUN_STATE_EXPIRED);
    EXPECT_EQ(+state().uiSecondsLeft, 0u);
}

TEST_F(Displays, WhetherSomebodyElseHasChangedTheSame)
{
    User user(*this), other(*this);
    auto conflict = [&] { return +Rows<CFG_CONFLICT_DISP_REC>(user, CFG_CLASS_CONFLICT).at(0).uiConflict; };
    ASSERT_EQ(user.Edit("port port1 mtu 2000"), 0u);
    EXPECT_EQ(conflict(), 0u);
    ASSERT_EQ(other.Edit("port port1 mtu 3000"), 0u);
    ASSERT_EQ(other.Commit(), 0u);
    EXPECT_NE(conflict(), 0u);
}

TEST_F(Displays, ACheckpointByItsIdentifierAndWhatARollbackHadToSay)
{
    User user(*this);
    auto text = [&](const Session::Condition &what) {
        std::vector<std::string> parts;
        const uint32_t result = Wait(user.Session().Query(parts, CFG_CLASS_BUILDRUN_QUERY,
                                                          {Session::Equals(7, 0), Session::Equals(8, 0), what}));
        return result ? std::to_string(result) : &parts.at(0)[CFG_BUILDRUN_REC_TEXT_OFFSET];
    };
    for (const char *line : {"port port2 mtu 2000", "port port3 mtu 3000"}) {
        ASSERT_EQ(user.Edit(line), 0u);
        ASSERT_EQ(user.Commit(), 0u);
    }
    const uint32_t last = CFG_GetCurVsCkpCb(0, Local())->PreCommitId;
    EXPECT_THAT(text({13, std::to_string(last) + '\0'}), testing::HasSubstr("port port3 mtu 3000"));
    EXPECT_EQ(text({13, std::string("1x") + '\0'}), std::to_string(CFG_ERR_RESERVEDF));

    ASSERT_EQ(Ask(user.Session().Rollback({.commits = 1}), 600000).result, 0u);
    EXPECT_EQ(text({3, std::string("rollback-result.chk") + '\0'}), "") << "no line was refused";

    std::ofstream(Real("home/hard.cfg")) << "port port1 mtu 16001\r\n"; // the database refuses it
    ASSERT_EQ(Ask(user.Session().Rollback({.file = "hard.cfg"}), 600000).result, 0u);
    EXPECT_THAT(
        text({3, std::string("rollback-res") + '\0'}),
        testing::AllOf(testing::HasSubstr("still several differences"), testing::HasSubstr("port port1 mtu 16001")));
}

TEST_F(Displays, TheBackupsThatTheBoardHasMade)
{
    const QEB_SYSTIME night{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 27};
    PLT_SetWallClock(&night);
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    User user(*this);
    ASSERT_EQ(user.Edit("localbackup 0 interval 1 hour 2 minute 30 enabled 1 cpu 90 files 2 space 0 postfix zip"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    Run([] { return false; }, 600000);
    const auto rows = Rows<CFG_AUTOBAK_FILE_DISP_REC>(user, CFG_CLASS_AUTOBAK_FILE, {Session::Equals(1, 0)});
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_TRUE(std::ifstream(Real(std::string("home/$_autobackup/") + rows[0].szFileName)).good());
}

TEST_F(Displays, AnOperationWithoutItsPassword)
{
    User user(*this);
    CFG_QVCM_OPT_ENTRY row{.Index = 4};
    row.Type = CFG_QVCM_RUN2STARTUP;
    row.Protocol = 1;
    row.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
    row.uiChannelId = DEP_GetSessionCB(user.Id())->uiChannelID;
    strcpy(row.FileName, "station.cfg");
    strcpy(row.PassWd, "secret");
    ASSERT_EQ(Ask(user.Session().Perform(CFG_CLASS_QVCM_OPT, board::BytesOf(row)), 60000).result, 0u);
    const Conditions first = {Session::Equals(1, 0)};
    const auto rows = Rows<CFG_QVCM_OPT_ENTRY>(user, CFG_CLASS_QVCM_OPT, first);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_STREQ(rows[0].FileName, "station.cfg");
    EXPECT_STREQ(rows[0].PassWd, "");
    Run([] { return false; }, 60000);
    const auto results = Rows<CFG_QVCM_RSLT_REC>(user, CFG_CLASS_QVCM_RESULT, first);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(+results[0].stResult.uiRowIndex, 4u);
    EXPECT_EQ(+results[0].stResult.uiState, CFG_QVCM_STATE_SUCCESS);
    EXPECT_EQ(+Rows<CFG_BAKRCOV_DISP_REC>(user, CFG_CLASS_BAKRCOV_STATE, {Session::Equals(1, 4)}).at(0).uiPercent,
              100u);
    EXPECT_NE(Rows<CFG_QVCM_GLOBAL_DISP_REC>(user, CFG_CLASS_QVCM_GLOBAL).at(0).uiMaxResult, 0u);
}

TEST_F(Displays, TheTransferOfAnOperationWithoutItsPassword)
{
    User user(*this);
    CFG_QVCM_OPT_ENTRY row{.Index = 4, .Type = CFG_QVCM_RUN2NET, .Protocol = CFG_TRANSFER_FTP};
    row.ServIpAddr = INADDR_LOOPBACK;
    row.ServPort = 1; // where nobody listens
    row.uiServAddrType = 1;
    row.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
    row.uiChannelId = DEP_GetSessionCB(user.Id())->uiChannelID;
    strcpy(row.FileName, "station.cfg");
    strcpy(row.UserName, "anna");
    strcpy(row.PassWd, "secret");
    ASSERT_EQ(Ask(user.Session().Perform(CFG_CLASS_QVCM_OPT, board::BytesOf(row)), 60000).result, 0u);
    Run([] { return false; }, 1000);
    const auto transfers = [&](uint32_t index, uint16_t type) {
        return Rows<CFG_QVCM_TRANSFILE_REC>(user, CFG_ACTION_TRANSFILE, {Session::Equals(1, index)}, 0, type);
    };
    const auto rows = transfers(4, PLT_QUERY_EXACT);
    ASSERT_EQ(rows.size(), 1u);
    const std::string bytes(reinterpret_cast<const char *>(rows.data()), sizeof rows[0]);
    EXPECT_THAT(bytes, testing::AllOf(testing::HasSubstr("anna"), testing::HasSubstr("station.cfg"),
                                      testing::Not(testing::HasSubstr("secret"))));
    EXPECT_TRUE(transfers(3, PLT_QUERY_EXACT).empty());
    EXPECT_TRUE(transfers(3, 0).empty()) << "it has no rows behind others";
    EXPECT_EQ(Rows<CFG_QVCM_OPT_ENTRY>(user, CFG_CLASS_QVCM_OPT, {Session::Equals(1, 4)}, 0, PLT_QUERY_EXACT).size(),
              1u);
}

TEST_F(Displays, OneRowForTheLastResultOfAnOperationOrFile)
{
    CFG_QVCM_RSLT_NODE results[3]{};
    DLL_LIST list;
    PLT_ListInit(&list);
    const char *files[] = {"a.cfg", "b.cfg", "a.cfg"};
    for (uint32_t n = 0; n < 3; ++n) {
        CFG_QVCM_RSLT_REC &result = results[n].stRslt;
        result.stResult = {.uiResultIndex = n + 1, .uiRowIndex = n / 2 + 7, .uiElapsed = n * 100};
        result.uiStep = 7;
        strcpy(result.szFileName, files[n]);
        PLT_ListAddTail(&list, &results[n].stNode);
    }
    CFG_BAKRCOV_DISP_REC rows[3];
    auto find = [&](uint32_t byIndex, uint32_t byName, uint32_t index, const char *name) {
        uint32_t num = std::size(rows);
        CFG_SetBakRcovStateRecord(&list, byIndex, byName, index, name, &num, rows);
        return num;
    };
    EXPECT_EQ(find(0, 0, 0, ""), 3u);
    EXPECT_EQ(+rows[0].uiPercent, 100u);
    EXPECT_EQ(find(0, 1, 0, "a.cfg"), 1u);
    EXPECT_EQ(+rows[0].uiElapsed, 2u);
    EXPECT_EQ(find(1, 0, 7, ""), 1u);
    EXPECT_STREQ(rows[0].szFileName, "b.cfg");
    EXPECT_EQ(find(1, 0, 9, ""), 0u);
}

} // namespace
