// Two boards that are compared, and the standby healed. The test's board is the active one.
#include "ha/verification/verification.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "backup/execute.h"
#include "board/language/configuration_file.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/alarm_action.h"
#include "debug/alarm/backup_alarm.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"
#include "tests/fixture/alarm.h"
#include "tests/fixture/pair.h"

namespace
{

// Simulated minutes serve as the time limit for an action's answer. The table id used further down
// is the lower half of a class id: 0x07F01F01 gives 0x1F01, which is 7937.
constexpr uint32_t MINUTE_MS = 60000, PORT = 0x07F01F01;

// Each test begins with a pair whose startup file is kept.dat and whose running configuration is
// one commit ahead of it. A test then spoils one side, runs Verify() and looks at the result code,
// the alarms and whether the boards are Alike().
class Verification : public BoardPair
{
protected:
    // The order matters: the session needs the started board, and kept.dat must be saved before it
    // can be named as the startup file. The mtu of 1800 is committed after the save, so it is in
    // the running configuration but not yet in the file.
    void SetUp() override
    {
        BoardPair::SetUp();
        user.emplace(*this);
        ASSERT_EQ(Ask(user->Session().Save("kept.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Ask(user->Session().SetStartup("kept.dat"), MINUTE_MS).result, 0u);
        Commit("port port1 mtu 1800");
        Fill();
    }
    void Commit(const std::string &line)
    {
        ASSERT_EQ(user->Edit(line), 0u);
        ASSERT_EQ(user->Commit(), 0u);
    }

    // The operator's run, with the healing and the check behind it.
    uint32_t Verify()
    {
        // The check goes through the session as an action, and its result comes back unchanged.
        // Tests can therefore tell a clean or healed run (0) from one that gives up with a code
        // such as CFG_MSVERIFY_HEAL_CPU.
        const CFG_APPDATA_ACTION_REC record{.uiPolicy = 2};
        return Ask(user->Session().Act(CFG_ACTION_CONFIG_CHECK, board::BytesOf(record), 3), MINUTE_MS).result;
    }
    void ExpectNothingFound()
    {
        // The log keeps counting through the whole test, so the count before the run is compared
        // with the count after it. An equal count shows that the run started no backup, which a
        // result of 0 alone would not tell, since a healed difference gives 0 too.
        const uint32_t batches = PLT_LogCount(PLT_SINK_DIAG, 0, "[MSVERIFY]backup begin");
        EXPECT_EQ(Verify(), 0u);
        EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "[MSVERIFY]backup begin"), batches);
        EXPECT_FALSE(IsAlarmed(CFG_ALARM_CONFIG_NOT_SYNC));
        EXPECT_FALSE(IsAlarmed(CFG_ALARM_STARTUP_NOT_SYNC));
    }
    bool IsAlarmed(uint32_t alarm) const { return CFG_IsActAlarmExist(alarm, Local()); }

    // Without the standby hearing of it.
    static void ChangeOwnDatabase()
    {
        // The update writes field 2, the mtu, straight into the running database and bypasses the
        // session's commit. The active board then has 2222 where the pair agreed on 1800.
        uint32_t mtu = 2222;
        const CMF_DB_FIELDS fields{1, {2}};
        const CMF_DB_RECBUF buffer{1, 1, 4, 4, reinterpret_cast<uint8_t *>(&mtu)};
        ASSERT_EQ(
            CMF_TPC_UpdateRec(CFG_DB_NONE, board::Running().db, CMF_GetTabIdByClassId(PORT), nullptr, &fields, &buffer),
            0u);
    }
    void BreakStandbysFile()
    {
        const std::filesystem::path file = other.Folder() + "/qebv8/os/run/home/kept.dat";
        // The permission has to be widened before the file can be opened for writing. Opening with
        // both in and out keeps the old content, so just the six bytes from offset 100 on change
        // and the rest stays as it was.
        std::filesystem::permissions(file, std::filesystem::perms::owner_all);
        std::fstream(file, std::ios::binary | std::ios::in | std::ios::out).seekp(100) << "broken";
    }

    // Optional because the session can begin only after the board has started, and because some
    // tests end it early or replace it by one on the other board.
    std::optional<User> user;
};

TEST_F(Verification, BoardsThatFollowEachOtherAreEqual)
{
    ExpectNothingFound();
    Commit("port port2 mtu 1900");
    Pass(2000);
    ExpectNothingFound();
    ASSERT_EQ(Ask(user->Session().Save("kept.dat"), MINUTE_MS).result, 0u);
    ExpectNothingFound();
    // This time the check follows the commit at once, with no Pass() between them, so a change
    // that has just been made must not count as a difference.
    Commit("port port3 mtu 2000");
    ExpectNothingFound();
}

TEST_F(Verification, ADifferingTableAndADifferingFileAreHealed)
{
    std::string ports; // more than one message has room for
    for (int i = 0; i < 16000; ++i)
        ports += "port many" + std::to_string(i) + "\n";
    // The loader fills the running database directly, again without a commit. Together with the
    // next two lines the table and the startup file both differ before the run.
    ASSERT_EQ(board::TextLoader(board::Running().db).Load(ports), 0u);
    ChangeOwnDatabase();
    BreakStandbysFile();
    ASSERT_FALSE(Alike());
    // One run has to heal both kinds of difference, and 0 is expected although it found some. The
    // later call of ExpectNothingFound() proves that a second run has nothing left to send.
    EXPECT_EQ(Verify(), 0u);
    EXPECT_TRUE(Alike());
    EXPECT_THAT(DebugDisplay(141), testing::HasSubstr(" 0x00000000 ")) << "the steps that it took";
    ExpectNothingFound();
    // An ordinary commit must still reach the standby after its table has been replaced.
    Commit("port port2 mtu 1900");
    EXPECT_TRUE(Alike());
    // After the switch the healed board answers for itself. It shows 2222, the value written past
    // the commit, and not the 1800 it had before the healing.
    SwitchOver();
    EXPECT_THAT(AskOther("display current"), testing::HasSubstr("port port1 mtu 2222"));
}

// A run sends no points. A save makes them needless.
TEST_F(Verification, DamagedOrLostConfigurationPointsRaiseTheAlarmUntilASave)
{
    namespace fs = std::filesystem;
    // The two faults are an overwritten end, which keeps the length of the file, and a file that
    // is gone.
    const std::function<void(const fs::path &)> faults[] = {
        [](const fs::path &file) {
            std::fstream(file, std::ios::in | std::ios::out).seekp(-6, std::ios::end) << "broken";
        },
        [](const fs::path &file) { fs::remove(file); },
    };
    uint32_t mtu = 1900;
    for (const auto &damage : faults) {
        // The increment comes first, so the rounds commit 1901 and 1902. Each round needs a new
        // value to have a fresh change to damage.
        Commit("port port2 mtu " + std::to_string(++mtu));
        Pass(2000);
        ExpectNothingFound();
        // The paths are gathered first and damaged afterwards, because removing files while the
        // recursive iterator walks over them could disturb the walk.
        std::vector<fs::path> files;
        for (const fs::directory_entry &entry : fs::recursive_directory_iterator(other.Folder()))
            if (entry.path().filename().string().starts_with("cfgdiff_"))
                files.push_back(entry.path());
        ASSERT_FALSE(files.empty());
        for (const fs::path &file : files)
            damage(file);
        // The run reports the difference and leaves it unhealed. The alarm stays until the save,
        // after which the same check comes back clean.
        EXPECT_EQ(Verify(), CFG_MSVERIFY_INCREMENT_DIFF);
        EXPECT_TRUE(IsAlarmed(CFG_ALARM_STARTUP_NOT_SYNC));
        ASSERT_EQ(Ask(user->Session().Save("kept.dat"), MINUTE_MS).result, 0u);
        ExpectNothingFound();
    }
    // The session ends before the other board starts alone. That board must then show 1800 from
    // SetUp() and 1902 from the second round, although its points were damaged twice.
    user.reset();
    StartOtherAlone();
    EXPECT_THAT(Running(), testing::HasSubstr("port port1 mtu 1800"));
    EXPECT_THAT(Running(), testing::HasSubstr("port port2 mtu 1902"));
}

// The run does not compare them: it goes by the alarm of the commit whose file found no room.
TEST_F(Verification, ACheckpointThatTheStandbyHasMissedIsSentAgain)
{
    SwitchOver();
    Pass(MINUTE_MS);
    // Emplacing destroys the old session before the new one is made, so the commit below goes to
    // the board that took over.
    user.emplace(*this); // of the other board
    // Reduces the durable files of a board to its checkpoints, so that other files that differ
    // between the boards do not disturb the comparison.
    const auto checkpoints = [](const std::string &board) {
        auto files = DurableFiles(board);
        std::erase_if(files, [](const auto &file) { return !file.first.ends_with(".chk"); });
        return files;
    };
    // The disk is full just for this one commit. The commit returns an error and yet takes effect,
    // as the running configuration shows, so what the boards differ in is the checkpoint.
    PLT_SetDiskFree(0);
    ASSERT_EQ(user->Edit("port port2 mtu 1900"), 0u);
    EXPECT_EQ(user->Commit(), CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_THAT(Running(), testing::HasSubstr("port port2 mtu 1900"));
    // Without this precondition the equality after the run would prove nothing.
    ASSERT_NE(checkpoints(folder), checkpoints(other.Folder()));
    EXPECT_EQ(Verify(), 0u);
    EXPECT_EQ(checkpoints(folder), checkpoints(other.Folder()));
    EXPECT_FALSE(IsAlarmed(CFG_ALARM_BACKUP_FAIL));
}

TEST_F(Verification, ADailyRunThatMeetsASilentStandbyIsTriedAgain)
{
    Commit("datacheck 2 switch 1 hour 3");
    // One minute before the hour that the datacheck line sets, so the daily run falls due about a
    // minute after the clock is set.
    const QEB_SYSTIME night{.usYear = 2030, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 59};
    PLT_SetWallClock(&night);
    ChangeOwnDatabase();
    other.Silence(true);
    // The first wait ends when the run has started, the second when it has given up on the silent
    // standby, within CFG_MSVERIFY_ACK_MS. The difference must still be there afterwards, since
    // nothing could be healed.
    ASSERT_TRUE(PassBesideSilence(3 * MINUTE_MS, [&] { return CFG_IsMsVerifyTransProcessing(Local()); }));
    EXPECT_TRUE(PassBesideSilence(CFG_MSVERIFY_ACK_MS, [&] { return !CFG_IsMsVerifyTransProcessing(Local()); }));
    other.Silence(false);
    EXPECT_FALSE(Alike());
    // The wait covers the pause before the retry and leaves a minute for the run itself.
    Pass(CFG_MSVERIFY_RETRY_MS + MINUTE_MS);
    EXPECT_TRUE(Alike());
}

// So many that they need two requests.
TEST_F(Verification, AllTablesThatDifferAreListed)
{
    MIM_CLASS_INFO extra = *MIM_LIB_SearchClassInfoByCid(PORT);
    // The upper bound is included, so there is one table more than CFG_MSVERIFY_MAX_TBL_NUM. They
    // exist on the active board alone and share the layout of the port class, with their own ids
    // and names.
    for (extra.usTblId = 7000; extra.usTblId <= 7000 + CFG_MSVERIFY_MAX_TBL_NUM; ++extra.usTblId) {
        snprintf(extra.acName, sizeof extra.acName, "extra%u", extra.usTblId);
        ASSERT_EQ(PLT_ModelMakeTable(board::Running().db, &extra), 0u);
    }
    PLT_SetLoad(75, 0, 4, 1000000, 8000000); // no healing
    EXPECT_NE(Verify(), 0u);
    // The first table and a late one must both be listed, so the second request may not replace
    // what the first one found.
    EXPECT_THAT(DebugDisplay(140), testing::AllOf(testing::HasSubstr("extra7000"), testing::HasSubstr("extra7100")));
}

TEST_F(Verification, ATableThatTheStandbyLacksHidesNoOther)
{
    MIM_CLASS_INFO extra = *MIM_LIB_SearchClassInfoByCid(PORT);
    // 7000 is below 7937, the id of the port table. The missing table thus comes up first, and the
    // run must still go on to the changed ports.
    extra.usTblId = 7000; // compared before the ports
    strcpy(extra.acName, "extra");
    ASSERT_EQ(PLT_ModelMakeTable(board::Running().db, &extra), 0u);
    ChangeOwnDatabase();
    EXPECT_EQ(Verify(), 0u);
    EXPECT_TRUE(Alike());
}

TEST_F(Verification, WhatCannotBeHealedRaisesItsAlarmUntilItIs)
{
    // Each fault is paired with the alarm that it must raise: a broken file with the one for the
    // startup file, a changed table with the one for the configuration.
    const std::pair<std::function<void()>, uint32_t> faults[] = {
        {[&] { BreakStandbysFile(); }, CFG_ALARM_STARTUP_NOT_SYNC},
        {ChangeOwnDatabase, CFG_ALARM_CONFIG_NOT_SYNC},
    };
    for (const auto &[damage, alarm] : faults) {
        damage();
        // Under this load the run finds the difference but refuses to heal it, so the alarm is
        // raised. With the load down to 5 the same run heals, returns 0 and ends the alarm.
        PLT_SetLoad(75, 0, 4, 1000000, 8000000);
        EXPECT_EQ(Verify(), CFG_MSVERIFY_HEAL_CPU);
        EXPECT_TRUE(IsAlarmed(alarm));
        EXPECT_TRUE(IsReportedAgain(alarm));
        PLT_SetLoad(5, 0, 4, 1000000, 8000000);
        EXPECT_EQ(Verify(), 0u);
        EXPECT_FALSE(IsAlarmed(alarm));
    }
}

TEST_F(Verification, AnApplicationMayEndTheAlarmAboutTheStartupFile)
{
    BreakStandbysFile();
    PLT_SetLoad(75, 0, 4, 1000000, 8000000);
    // The file stays broken, so the run at the top of each round raises the alarm anew. Round 0
    // clears it for virtual system 0. Round 1 names virtual system 3 but sets uiAllVs, and the
    // alarm must end just the same.
    for (uint32_t all : {0, 1}) {
        EXPECT_EQ(Verify(), CFG_MSVERIFY_HEAL_CPU);
        ASSERT_TRUE(ActiveAlarm(CFG_ALARM_STARTUP_NOT_SYNC));
        const CFG_ALARM_OPERATE_REC clear{
            .ucOper = CFG_ALARM_CLEAR, .uiAlarmId = CFG_ALARM_STARTUP_NOT_SYNC, .uiVsId = 3 * all, .uiAllVs = all};
        EXPECT_EQ(Ask(user->Session().Act(CFG_ACTION_ALARM_OPERATE, board::BytesOf(clear), 8)).result, 0u);
        // The alarm has to be gone both from the active alarms and from the component's own state.
        EXPECT_FALSE(ActiveAlarm(CFG_ALARM_STARTUP_NOT_SYNC) || IsAlarmed(CFG_ALARM_STARTUP_NOT_SYNC)) << all;
    }
}

TEST_F(Verification, TheDailyRunHealsWhenTheLoadHasPassed)
{
    Commit("datacheck 2 switch 1 hour 3");
    const QEB_SYSTIME night{.usYear = 2030, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 59};
    PLT_SetWallClock(&night);
    ChangeOwnDatabase();
    PLT_SetLoad(75, 0, 4, 1000000, 8000000);
    // Nine minutes from 02:59 lead to 03:08, by which time the run and one retry have failed on
    // the load. The alarm is not due yet, but the differing table is already listed.
    Pass(9 * MINUTE_MS);
    EXPECT_FALSE(IsAlarmed(CFG_ALARM_CONFIG_NOT_SYNC)) << "it has tried again only once";
    EXPECT_THAT(DebugDisplay(140), testing::ContainsRegex("0x00001f01 +port")) << "the table that differs";
    // At 03:13 further tries have failed and the alarm stands. Once the load is low, the next
    // retry heals the table and ends the alarm without an operator.
    Pass(5 * MINUTE_MS);
    EXPECT_TRUE(IsAlarmed(CFG_ALARM_CONFIG_NOT_SYNC));
    PLT_SetLoad(5, 0, 4, 1000000, 8000000);
    Pass(5 * MINUTE_MS);
    EXPECT_FALSE(IsAlarmed(CFG_ALARM_CONFIG_NOT_SYNC));
    EXPECT_TRUE(Alike());
}

} // namespace
