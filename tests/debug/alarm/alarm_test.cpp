// Active alarms: which are the same, how often they are reported, and who may raise and clear them.
#include "debug/alarm/active_alarm.h"

#include "debug/address_text.h"
#include "debug/alarm/alarm_action.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/integrity.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/alarm.h"
#include "tests/fixture/component.h"

namespace
{

class AlarmTest : public ComponentTest
{
protected:
    // Twelve ticks make a minute and 180 make a quarter of an hour (180 x 5 s = 900 s); the counts
    // in the repeat test rest on this.
    static constexpr uint32_t TICK_MS = 5000;

    void SetUp() override
    {
        ComponentTest::SetUp();
        // Comes after the base set-up, so that the counts read later hold only what the test
        // itself has caused.
        PLT_LogReset();
    }
    void TearDown() override
    {
        // The list hangs on pstLocal, so it is freed before the base class takes that down.
        CFG_ActiveAlarmListFree(pstLocal);
        ComponentTest::TearDown();
    }
    // Severity and time are the same for each call, so two entries can differ only by alarm,
    // virtual system, reason and board. The result is CFG_OK also when an entry that is already
    // there is taken over instead of a new one being made.
    uint32_t Add(uint32_t uiAlarmId, uint32_t uiVsId, uint32_t uiReason = 0, uint16_t usBoardId = 0)
    {
        const QEB_SYSTIME stTime{2026, 3, 4, 5, 6, 7, 0, 8};
        CFG_ACTIVE_ALARM stAlarm{};
        CFG_SetActiveAlarmVal(&stAlarm, uiVsId, uiReason, usBoardId, 0, uiAlarmId, 2);
        return CFG_ActiveAlarmAdd(&stAlarm, &stTime, 1, pstLocal);
    }
    uint32_t Num() const { return pstLocal->stDebug.stActiveAlarmList.uiCount; }
    // How often the alarm service has been told that it is active.
    static uint32_t Raised(uint32_t uiAlarmId)
    {
        // Walks the service's alarms by index until there are no more and takes the first with
        // this number. An alarm that the service doesn't have gives 0, the same as one never
        // reported.
        PLT_ALARM stAlarm{};
        for (uint32_t n = 0; PLT_AlarmGet(n, &stAlarm); ++n)
            if (stAlarm.uiAlarmId == uiAlarmId)
                return stAlarm.uiRaiseNum;
        return 0;
    }
    void Tick(uint32_t uiNum)
    {
        // The 0 lets the normal intervals run. Tests that want a report at once call the timer
        // procedure themselves with 1.
        while (uiNum--)
            CFG_ActiveAlarmTimeroutProc(TICK_MS, 0, pstLocal);
    }
    // Calls the action's handler directly with a message of one atom. uiLen can be made smaller
    // than the record to hand over a truncated one; the 8 is the number of fields. The message is
    // freed only after the handler has returned, since it works on the atom taken from it.
    uint32_t Operate(CFG_ALARM_OPERATE_REC stRec, uint32_t uiLen = sizeof(CFG_ALARM_OPERATE_REC))
    {
        DMS_MSG *msg = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(1, CID, &msg), CFG_OK);
        EXPECT_EQ(CMF_AddAtom(msg, 11, CFG_ACTION_ALARM_OPERATE, uiLen, &stRec, 8), CFG_OK);
        CMF_ATOM *pstAtom = nullptr;
        EXPECT_EQ(CMF_GetNextAtom(msg, &pstAtom), CFG_OK);
        const uint32_t uiRet = CFG_OnActionCfgAlarmOperate(msg, pstAtom, pstLocal, nullptr);
        DMS_MsgFree(msg);
        return uiRet;
    }
};

TEST_F(AlarmTest, ListsOneEntryForEachCause)
{
    // Each row adds the same alarm twice, and uiEntries says whether the second is a new entry. A
    // database error is told apart by board but not by reason, an unsaved configuration by
    // neither, and an integrity failure by reason.
    const struct {
        uint32_t uiAlarmId, uiReason[2];
        uint16_t usBoardId[2];
        uint32_t uiEntries;
    } cases[] = {
        {CFG_ALARM_DBMS_ERROR, {1, 1}, {1, 2}, 2},
        {CFG_ALARM_DBMS_ERROR, {1, 2}, {1, 1}, 1},
        {CFG_ALARM_UNSAVED, {1, 2}, {1, 2}, 1},
        {CFG_ALARM_STARTUP_INTEGRITY, {1, 2}, {1, 1}, 2},
    };
    for (const auto &stCase : cases) {
        for (int n : {0, 1})
            ASSERT_EQ(Add(stCase.uiAlarmId, 3, stCase.uiReason[n], stCase.usBoardId[n]), CFG_OK);
        EXPECT_EQ(Num(), stCase.uiEntries) << std::hex << stCase.uiAlarmId;
        // Looks for the values of the second call. In the second row there is one entry, first
        // added with reason 1, and it must now hold reason 2.
        const CFG_ACTIVE_ALARM *pstAlarm =
            CFG_ActiveAlarmGet(3, stCase.uiAlarmId, stCase.usBoardId[1], 0, stCase.uiReason[1], pstLocal);
        ASSERT_NE(pstAlarm, nullptr);
        EXPECT_EQ(pstAlarm->uiReason, stCase.uiReason[1]) << "the newer one is what counts";
        // Deleting for a virtual system without alarms is no error and leaves the list as it is.
        // With alarm 0 and reason 0 everything of the given virtual system goes, as the last row
        // shows, where entries with reasons 1 and 2 vanish in one call.
        EXPECT_EQ(CFG_ActiveAlarmDelete(4, 0, 0, pstLocal), CFG_OK);
        EXPECT_EQ(Num(), stCase.uiEntries) << "another virtual system";
        EXPECT_EQ(CFG_ActiveAlarmDelete(3, 0, 0, pstLocal), CFG_OK);
        EXPECT_EQ(Num(), 0u);
    }
    Add(CFG_ALARM_STARTUP_INTEGRITY, 0, 1);
    Add(CFG_ALARM_STARTUP_INTEGRITY, 0, 2);
    // With alarm and reason given, only the entry with reason 1 goes. The check for existence
    // below asks by alarm alone, so the one with reason 2 is enough for it.
    CFG_ActiveAlarmDelete(0, CFG_ALARM_STARTUP_INTEGRITY, 1, pstLocal);
    EXPECT_EQ(Num(), 1u);
    EXPECT_TRUE(CFG_IsActAlarmExist(CFG_ALARM_STARTUP_INTEGRITY, pstLocal));
}

TEST_F(AlarmTest, ReportsAgainEveryQuarterOfAnHourAndABrokenDatabaseEveryMinute)
{
    Add(CFG_ALARM_UNSAVED, 0);
    Add(CFG_ALARM_DBMS_ERROR, 0, 1, 1);
    // 179 ticks are 895 s: 14 full minutes for the database error, and 5 s too few for the quarter
    // of an hour.
    Tick(179);
    EXPECT_EQ(Raised(CFG_ALARM_UNSAVED), 0u);
    EXPECT_EQ(Raised(CFG_ALARM_DBMS_ERROR), 14u);
    // At 900 s the database error gets both its fifteenth minute report and the quarter-hourly
    // one, so it goes from 14 to 16.
    Tick(1);
    EXPECT_EQ(Raised(CFG_ALARM_UNSAVED), 1u);
    EXPECT_EQ(Raised(CFG_ALARM_DBMS_ERROR), 16u);

    // Role 1 makes this the standby. A whole quarter of an hour then passes without a report,
    // where the active board would have made one.
    pstLocal->stBackupCb.HaRole = 1;
    Tick(180);
    EXPECT_EQ(Raised(CFG_ALARM_UNSAVED), 1u) << "the other board does that";
    pstLocal->stBackupCb.HaRole = 0;
    CFG_ActiveAlarmTimeroutProc(TICK_MS, 1, pstLocal);
    EXPECT_EQ(Raised(CFG_ALARM_UNSAVED), 2u) << "at once after a switch-over";
}

TEST_F(AlarmTest, ClearsTheAlarmsOfTheBoardThatIsGone)
{
    QEB_HARD_INFO stHard{};
    ASSERT_EQ(QEB_GetHard_Info(&stHard), CFG_OK);
    const uint16_t usOther = stHard.usBoardId + 1;
    for (uint16_t usBoardId : {stHard.usBoardId, usOther}) {
        Add(CFG_ALARM_DBMS_ERROR, 0, 0, usBoardId);
        Add(CFG_ALARM_DBMS_DELETE_BOARD, 0, 0, usBoardId);
    }
    // The forced report brings all four entries to the alarm service. Without it the counts there
    // would be 0 from the start and could not show that clearing reaches the service too.
    CFG_ActiveAlarmTimeroutProc(TICK_MS, 1, pstLocal);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_ERROR, nullptr), 2u);
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_ERROR, usOther, 2, 1, 1, pstLocal);
    EXPECT_EQ(Num(), 4u) << "no such mode";
    // Takes one database error from the list and from the service. The step after it does the same
    // for one alarm of the other kind, so the list goes from 4 to 3 to 2.
    EXPECT_EQ(CFG_ActiveAlarmProcWhenBackupGone(pstLocal), CFG_OK);
    EXPECT_EQ(Num(), 3u);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_ERROR, nullptr), 1u);
    EXPECT_EQ(CFG_ActiveAlarmProcAfterPromptPrimary(pstLocal), CFG_OK);
    EXPECT_EQ(Num(), 2u);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_DELETE_BOARD, nullptr), 1u);
}

TEST_F(AlarmTest, OthersRaiseAndClearByAction)
{
    // Fields not named are 0, so the next two calls have a valid ucFlag and fail for another
    // reason: an alarm that may not be raised this way, and a record cut to 20 bytes. The empty
    // list afterwards shows that a refused request leaves nothing behind.
    EXPECT_EQ(Operate({.ucFlag = 2, .ucOper = 1, .uiAlarmId = CFG_ALARM_DBMS_ERROR}), CFG_ERR_BASE);
    EXPECT_EQ(Operate({.ucOper = 1, .uiAlarmId = CFG_ALARM_SYNC_FAIL}), CFG_ERR_BASE);
    EXPECT_NE(Operate({.ucOper = 1, .uiAlarmId = CFG_ALARM_DBMS_ERROR}, 20), CFG_OK) << "half a record";
    EXPECT_EQ(Num(), 0u);

    for (uint32_t uiAlarmId : {CFG_ALARM_DBMS_ERROR, CFG_ALARM_DBMS_DELETE_BOARD}) {
        // No tick lies between the action and the count, so raising and clearing must reach the
        // service at once. The service has the board number as the text "7". Clearing leaves out
        // uiErrorKind and still finds the entry.
        EXPECT_EQ(Operate({.ucOper = 1, .uiAlarmId = uiAlarmId, .uiBoardId = 7, .uiErrorKind = 2}), CFG_OK);
        EXPECT_EQ(PLT_AlarmCount(uiAlarmId, "7"), 1u);
        EXPECT_EQ(Num(), 1u);
        EXPECT_EQ(Operate({.ucOper = 2, .uiAlarmId = uiAlarmId, .uiBoardId = 7}), CFG_OK);
        EXPECT_EQ(PLT_AlarmCount(uiAlarmId, nullptr), 0u);
        EXPECT_EQ(Num(), 0u);
    }
}

TEST_F(AlarmTest, WritesAddressesAsTheirKindSays)
{
    ASSERT_EQ(SYS_InitDataType(), CFG_OK);
    // Kind 10 is written by its value: 0xC0A80102 gives the bytes 192, 168, 1 and 2, while
    // 0x00010002 gives its upper and lower halves as "#1-2". For kind 2 the words hold characters,
    // lowest byte first: 0x61, 0x62, 0x63 and the closing zero. Kinds 7 and 11 must end with the
    // "-" that the buffer starts with.
    const struct {
        uint32_t uiKind, auiAddr[5];
        const char *szText;
    } cases[] = {
        {3, {16, 0xC0A80102}, "192.168.1.2"},
        {10, {16, 0xC0A80102}, "192.168.1.2"},
        {10, {16, 0x00010002}, "#1-2"},
        {2, {0, 0x00636261}, "abc"},
        {7, {16, 1}, "-"},
        {11, {16, 1}, "-"},
    };
    for (const auto &stCase : cases) {
        char szText[CFG_ADDRESS_TEXT_SIZE] = "-";
        CFG_GetIpValue(nullptr, stCase.auiAddr, stCase.uiKind, szText, sizeof(szText));
        EXPECT_STREQ(szText, stCase.szText) << stCase.uiKind;
    }
    char szShort[4] = "";
    EXPECT_NE(CFG_GetIpValue(nullptr, cases[0].auiAddr, 3, szShort, sizeof(szShort)), CFG_OK);
    EXPECT_LT(strlen(szShort), sizeof(szShort));
}

} // namespace
