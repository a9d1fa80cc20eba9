// The checkpoints that the board takes by itself, one a day.
#include <filesystem>
#include <fstream>

#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/checkpoint_query.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_cursor.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/user_label.h"
#include "frame/list.h"
#include "tests/fixture/board.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace
{

// Sets the wall clock shortly before the daily checkpoint time, lets simulated minutes run past
// it, and compares the daily list, the monthly list and the files on disk. SetUp commits the
// schedule once; from then on Pass does a whole day: it moves the clock, commits a change unless
// told not to, and waits. Labels are dates, so the tests name the expected days directly. Tests
// that fill the disk, remove the database partner or hold a batch state must undo that before they
// wait for the checkpoint that is to follow.
class AutomaticCheckpoints : public BoardScenario
{
protected:
    static constexpr uint32_t MINUTE_MS = 60000;

    // Checkpoints at half past two, on a board that starts on 1 January.
    void SetUp() override
    {
        BoardScenario::SetUp();
        GoTo(1, 1);
        Configure("autocheckpoint 0 hour 2 minute 30");
    }
    void Configure(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    void GoTo(uint8_t month, uint8_t day, uint8_t hour = 2)
    {
        // Minute 27 is three minutes before the scheduled minute 30. With the default hour, a wait
        // of four minutes therefore ends at 2:31, just past the time.
        const QEB_SYSTIME time{.usYear = 2027, .ucMonth = month, .ucDay = day, .ucHour = hour, .ucMinute = 27};
        PLT_SetWallClock(&time);
    }
    // Lets the clock pass the time on that day, after a change unless there is none.
    void Pass(uint8_t month, uint8_t day, bool changes = true)
    {
        // The clock moves first, so that the change is committed on the new day and before 2:30.
        GoTo(month, day);
        if (changes)
            Configure("port port1 mtu " + std::to_string(++mtu));
        Wait(4); // the timer looks at the clock once a minute
    }
    void Wait(uint32_t minutes)
    {
        Run([] { return false; }, minutes * MINUTE_MS);
    }

    // The block is looked up again on each call, so a test can go on using it after the board has
    // been switched off and started.
    CFG_CYCLE_CKP_CB &Block() const { return *CFG_CycleCkp_GetCtrlCb(0, Local()); }
    static std::vector<std::string> Labels(const DLL_LIST &list)
    {
        std::vector<std::string> labels;
        for (const CFG_CKP_INFO &one : ListOf<CFG_CKP_INFO>(list))
            labels.push_back(one.stRec.UserLabel);
        return labels;
    }
    std::vector<std::string> Days() const { return Labels(Block().stDailyList); }
    std::vector<std::string> Months() const { return Labels(Block().stMonthlyList); }
    static std::vector<std::string> Files()
    {
        std::vector<std::string> names;
        for (const auto &entry : std::filesystem::directory_iterator(Real("home/$_checkpoint")))
            if (entry.path().filename().string().starts_with("SYSTEM"))
                names.push_back(entry.path().filename());
        // A directory iterator gives names in no set order. The sort makes them comparable and
        // puts the earliest date at index 0, which the damage loop relies on.
        std::sort(names.begin(), names.end());
        return names;
    }
    // Pass increments it before use, so the first changed day sets 2001 and the next one 2002. No
    // value repeats, which makes each edit a real change and shows which day a rollback has
    // reached.
    uint32_t mtu = 2000;
};

// A day without a commit adds nothing: 2 January is missing from both list and files. The starts
// in between do not count as changes either, as 4 January shows.
TEST_F(AutomaticCheckpoints, EachDayWithAChangeLeavesOne)
{
    Pass(1, 1);
    Pass(1, 2, false);
    Pass(1, 3);
    EXPECT_THAT(Days(), ElementsAre("20270101", "20270103"));
    EXPECT_THAT(Files(), ElementsAre("SYSTEM_20270101.chk", "SYSTEM_20270103.chk"));
    for (const char *damage : {"a cut list", "a lost list", "a lost file"}) { // each has a copy
        SCOPED_TRACE(damage);
        const std::string list = Real("data/lr/checkpoint/auto_checkpoint.chk");
        // The damage is done while the board is off, so that the next start has to find and repair
        // it.
        SwitchOff();
        if (damage == std::string("a cut list"))
            std::filesystem::resize_file(list, 700);
        else
            std::filesystem::remove(damage == std::string("a lost list") ? list
                                                                         : Real("home/$_checkpoint/" + Files()[0]));
        Start();
        EXPECT_THAT(Days(), ElementsAre("20270101", "20270103"));
        EXPECT_THAT(Files(), SizeIs(2));
    }

    EXPECT_TRUE(CFG_CycleCkp_IsOn(0, Local()));
    Pass(1, 4, false);
    Pass(1, 5);
    EXPECT_THAT(Days(), ElementsAre("20270101", "20270103", "20270105"));
    // Removing the schedule stops new checkpoints but keeps the three that exist. The commits
    // after it, the removal included, must not lead to a fourth.
    Configure("undo autocheckpoint 0");
    EXPECT_FALSE(CFG_CycleCkp_IsOn(0, Local()));
    Pass(1, 6);
    EXPECT_THAT(Days(), SizeIs(3));
}

// From 2:00 on it is 3:00.
TEST_F(AutomaticCheckpoints, TheDayThatLacksTheirHourHasOneToo)
{
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    // 28 March 2027 is the last Sunday of March, when this zone skips from 2:00 to 3:00. Forty
    // minutes after 1:27 the clock shows 3:07, and 2:30 has never come.
    GoTo(3, 28, 1);
    Configure("port port1 mtu 1900");
    Wait(40);
    EXPECT_THAT(Days(), ElementsAre("20270328"));
    Pass(3, 29);
    EXPECT_THAT(Days(), ElementsAre("20270328", "20270329"));
    unsetenv("TZ");
    tzset();
}

// The daily list is in the order of creation, not of dates: January, taken after the jump back,
// stands behind March. The wait of 65 minutes leads from 1:27 to 2:32.
TEST_F(AutomaticCheckpoints, AClockThatIsSetBackHoldsNoneUp)
{
    Pass(3, 5);
    GoTo(1, 2, 1);
    Configure("port port1 mtu 1900");
    Wait(65);
    EXPECT_THAT(Days(), ElementsAre("20270305", "20270102"));
}

// The start protects the file that a power cut in the very first one has left.
TEST_F(AutomaticCheckpoints, TheFirstOneMayBeCutOff)
{
    SwitchOff();
    std::ofstream(Real("home/$_checkpoint/SYSTEM_0.chk")) << "left";
    Start();
    // The name begins with SYSTEM, so Files would show the leftover; an empty result means that
    // the start has removed it.
    EXPECT_THAT(Files(), IsEmpty());
    Pass(1, 1);
    EXPECT_THAT(Days(), ElementsAre("20270101"));
}

// The three days set the mtu to 2001, 2002 and 2003, so the value that runs after a rollback tells
// which checkpoint was used.
TEST_F(AutomaticCheckpoints, ARollbackFindsThemByDateOrNumberUntilAllAreDeleted)
{
    for (uint8_t day : {1, 2, 3})
        Pass(1, day);
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Rollback({.label = "20270101"}), MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 2001"));
    // Users see the commit id of an automatic checkpoint raised by a base number. The number is
    // taken before the deletion, so that the last rollback asks for one that did exist.
    const std::string number = std::to_string(
        CFG_CYCLE_CKP_BASE_NUM + CFG_CycleCkp_GetNodeByUserLabel(0, "20270102", Local())->stRec.uiCommitId);
    EXPECT_EQ(Ask(user.Session().Rollback({.id = number}), MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 2002"));

    EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_DEL_CKP, board::BytesOf(CFG_DEL_CKP_ALL), 1)).result, 0u);
    EXPECT_THAT(Files(), IsEmpty());
    EXPECT_NE(Ask(user.Session().Rollback({.id = number}), MINUTE_MS).result, 0u);
}

// Ten days stay, and of each month before them the last one.
TEST_F(AutomaticCheckpoints, OldOnesMakeRoom)
{
    for (uint8_t month = 1; month <= 7; ++month)
        for (uint8_t day : {1, 2})
            Pass(month, day);
    for (uint8_t day = 3; day <= 10; ++day)
        Pass(7, day);
    // Of the 22 checkpoints made, 1 to 10 July fill the daily list. January to June would leave
    // six monthly ones, but five are kept and January drops out, hence 15 files.
    EXPECT_THAT(Days(), SizeIs(CFG_CYCLE_CKP_DAILY_NUM));
    EXPECT_THAT(Months(), ElementsAre("20270202", "20270302", "20270402", "20270502", "20270602"));
    EXPECT_THAT(Files(), SizeIs(15));
}

// One that cannot go yet costs no other one, however often that is tried.
TEST_F(AutomaticCheckpoints, AnOldOneThatIsInUseGoesLater)
{
    for (uint8_t day = 1; day <= 11; ++day)
        Pass(1, day);
    // Eleven days are one more than the daily list holds, so 1 January has moved to the monthly
    // list: 10 + 1 checkpoints.
    ASSERT_THAT(Months(), ElementsAre("20270101"));
    Local()->stBackupCb.BatchState = CFG_BATCH_SAVEBATCH;
    // The delete timer is started by hand while the batch state blocks deletion. The daily list
    // must keep its ten entries through the repeated attempts.
    EXPECT_EQ(CFG_CycleCkp_StartDeleteTimer(&Block(), Local()), 0u);
    Wait(5);
    EXPECT_THAT(Days(), SizeIs(10));
    Local()->stBackupCb.BatchState = 0;
    Wait(3);
    // Once the block is lifted, 2 January takes the place of 1 January as the last one of its
    // month. Nine days and one month remain, which makes ten, also after a restart.
    EXPECT_THAT(Months(), ElementsAre("20270102"));
    Restart();
    EXPECT_EQ(Days().size() + Months().size(), 10u);
    EXPECT_THAT(Files(), SizeIs(10));
}

// A save that fails is tried again after ten minutes.
TEST_F(AutomaticCheckpoints, AFullDiskOnlyPutsItOff)
{
    PLT_SetDiskFree(0);
    // No change is needed here: the commit of the schedule in SetUp is itself one that no
    // checkpoint holds yet.
    Pass(1, 1, false);
    EXPECT_THAT(Days(), IsEmpty());
    PLT_SetDiskFree(UINT32_MAX);
    Wait(10);
    EXPECT_THAT(Days(), ElementsAre("20270101"));
}

// The change made before the partner went away still counts a day later, so 2 January gets a
// checkpoint without a new commit, and a rollback to it brings back 1800.
TEST_F(AutomaticCheckpoints, ADbmsThatWasAwayCostsOnlyThatDay)
{
    Configure("port port1 mtu 1800");
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), false);
    Pass(1, 1, false);
    EXPECT_THAT(Days(), IsEmpty());
    Host().RestartPartner(PLT_TYPE_DBMS);
    Pass(1, 2, false);
    EXPECT_THAT(Days(), testing::Contains("20270102"));
    Configure("port port1 mtu 1900");
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Rollback({.label = "20270102"}), MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("port1 mtu 1800"));
}

// The change comes only about 2:41, after the scheduled time, and 4 January still gets its
// checkpoint within the next ten minutes. The three earlier days have left the daily list by then.
TEST_F(AutomaticCheckpoints, OnAFullDiskOldOnesGoForTheNewOne)
{
    for (uint8_t day : {1, 2, 3})
        Pass(1, day);
    PLT_SetDiskFree(0);
    Pass(1, 4, false);
    Wait(10);
    PLT_SetDiskFree(UINT32_MAX);
    Configure("port port1 mtu 1800");
    Wait(10);
    EXPECT_THAT(Days(), ElementsAre("20270104"));
    EXPECT_THAT(Files(), SizeIs(1 + Months().size()));
}

TEST_F(AutomaticCheckpoints, TheyAreListedAndComparedLikeThoseOfCommits)
{
    using Conditions = std::vector<board::Session::Condition>;
    for (uint8_t day : {1, 2})
        Pass(1, day);
    GoTo(2, 1, 12);
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 1800"), 0u);
    ASSERT_EQ(user.Commit({.description = "smaller", .label = "mine"}), 0u);
    const auto text = [](uint8_t field, const std::string &value) {
        // The value of a text condition carries its terminating zero with it.
        return board::Session::Condition{field, value + '\0'};
    };
    const auto ask = [&](uint32_t cid, const Conditions &conditions, uint32_t result = CFG_OK) {
        std::vector<std::string> records;
        // The fixture's own Wait, which takes minutes, hides the inherited one, so that one has to
        // be named with its class.
        EXPECT_EQ(BoardScenario::Wait(user.Session().Query(records, cid, conditions)), result);
        return records;
    };
    // Their labels; "-" for none.
    const auto list = [&](const Conditions &conditions) {
        std::string labels;
        for (const std::string &row : ask(CFG_CLASS_CKP_LIST, conditions)) {
            // A row starts at szCommitId and not at the start of the record, so that offset is
            // subtracted to find the label.
            const char *label = row.data() + offsetof(CFG_CKP_REC, UserLabel) - offsetof(CFG_CKP_REC, szCommitId);
            labels += *label ? label + std::string(" ") : "- ";
        }
        return labels;
    };
    const std::string first = std::to_string(CFG_CYCLE_CKP_BASE_NUM +
                                             CFG_CycleCkp_GetNodeByUserLabel(0, "20270101", Local())->stRec.uiCommitId);
    const CFG_REC_TIME february{2027, 2, 1, 0, 0, 0};
    // Commits come first, newest before oldest, then the automatic ones in the same order. The
    // three dashes are the schedule from SetUp and the two mtu changes.
    EXPECT_EQ(list({}), "mine - - - 20270102 20270101 ");
    EXPECT_EQ(list({board::Session::Equals(CFG_CKP_COND_NUM, 5)}), "mine - - - 20270102 ");
    EXPECT_EQ(list({board::Session::Equals(CFG_CKP_COND_FILTER, 0)}), list({}));
    EXPECT_EQ(list({board::Session::Equals(CFG_CKP_COND_FILTER, 1)}), "mine 20270102 20270101 ");
    EXPECT_EQ(list({text(CFG_CKP_COND_COMMIT_ID, first)}), "20270101 ");
    EXPECT_EQ(list({text(CFG_CKP_COND_DESCRIPTION, "smaller")}), "mine ");
    EXPECT_EQ(list({{CFG_CKP_COND_TIME, {reinterpret_cast<const char *>(&february), sizeof february}}}), "mine mine ");

    const std::vector<std::string> since = ask(CFG_CLASS_CFG_DIFF, {text(CFG_DIFF_COND_SINCE, first)});
    // Two commits lie between, 2002 and then 1800, but both set the same line, so the difference
    // is one record with the last value.
    ASSERT_THAT(since, SizeIs(1));
    EXPECT_THAT(since[0], testing::HasSubstr("port port1 mtu 1800"));
}

TEST_F(AutomaticCheckpoints, AUserDeletesThemByDateOrNumber)
{
    for (uint8_t day : {1, 2, 3})
        Pass(1, day);
    User user(*this);
    CFG_USER_LABEL_CKP_REC byDate{.szLabel = "20270102", .uiOper = 1};
    EXPECT_EQ(Ask(user.Session().Act(0x08156203, board::BytesOf(byDate), 3)).result, 0u);
    EXPECT_THAT(Days(), ElementsAre("20270101", "20270103"));
    CFG_TAG_CKP_REC byNumber{};
    const uint32_t number =
        CFG_CYCLE_CKP_BASE_NUM + CFG_CycleCkp_GetNodeByUserLabel(0, "20270101", Local())->stRec.uiCommitId;
    // std::string::copy adds no terminating zero. The record is zeroed and its last byte left out
    // of the copy, so the text stays terminated.
    std::to_string(number).copy(byNumber.szCommitId, sizeof byNumber.szCommitId - 1);
    EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_TAG_CKP, board::BytesOf(byNumber), 2)).result, 0u);
    EXPECT_THAT(Days(), ElementsAre("20270103"));
    EXPECT_THAT(Files(), ElementsAre("SYSTEM_20270103.chk"));
}

} // namespace
