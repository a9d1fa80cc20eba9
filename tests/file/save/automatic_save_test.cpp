// When the component saves by itself, and when it doesn't.
#include "file/local_backup/backup_check.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/save/save_detection.h"
#include "frame/failure.h"
#include "frame/time/auto_save_timer.h"
#include "ha/upgrade/upgrade.h"
#include "query/action.h"
#include "query/own_class.h"
#include "tests/file/own_requests.h"

namespace
{

constexpr uint32_t MINUTE = 60000;

// Drives the automatic save by simulated time: Configure hands in settings, SavesWithin moves the
// clock and answers what comes, and tests that need a save left open call PLT_Advance and Asked
// themselves.
class AutomaticSave : public OwnRequests
{
protected:
    void SetUp() override
    {
        OwnRequests::SetUp();
        CFG_SetNextStartupFile(0, 0, "mine.cfg", pstLocal); // or each save would ask for one
    }
    // As a commit makes the settings effective; the result is that of the atom.
    uint32_t Configure(const CFG_AUTOSAVE_REC &stRec, uint16_t usOper = CFG_ATOM_SET)
    {
        DMS_MSG *pstReq = nullptr, *pstRsp = nullptr;
        CMF_ATOM *pstAtom = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_UPDATE, CID, &pstReq), CFG_OK);
        Msg req(pstReq);
        EXPECT_EQ(CMF_AddAtom(pstReq, usOper, CFG_CLASS_AUTO_SAVE, sizeof(stRec), &stRec, 11), CFG_OK);
        EXPECT_EQ(CMF_CreateOneMsgEx(pstReq, CID, CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp), CFG_OK);
        Msg rsp(pstRsp);
        EXPECT_EQ(CMF_GetNextAtom(pstReq, &pstAtom), CFG_OK);
        EXPECT_EQ(CFG_OnAtomClassIsAutoSave(pstReq, pstAtom, pstLocal, pstRsp, 1), CFG_OK);
        // The handler returns CFG_OK even for settings it refuses; the refusal stands only in the
        // response, which is why that result is returned.
        return CMF_GetMsgResult(pstRsp);
    }
    // Only the interval switch is on. The daily and delay switches stay 0, so every save counted
    // comes from the interval.
    static CFG_AUTOSAVE_REC Every(uint32_t uiMinutes)
    {
        return {.uiInterval = uiMinutes, .uiDelay = 5, .uiCpulimit = 100, .ucIntervalSw = 1};
    }
    // How many saves start meanwhile; each succeeds.
    uint32_t SavesWithin(uint32_t uiMs)
    {
        uint32_t uiNum = 0;
        // Time moves in steps of five seconds and a remainder below that is dropped, so callers
        // pass multiples of 5000. Each save is answered before the next step, because one left
        // open would hold back those after it.
        for (; uiMs >= 5000; uiMs -= 5000) {
            PLT_Advance(5000);
            for (const Request &stRequest : Asked()) {
                EXPECT_EQ(stRequest.uiClassId, CFG_ACTION_SAVE);
                Answer(stRequest, CFG_OK);
                ++uiNum;
            }
        }
        return uiNum;
    }
};

TEST_F(AutomaticSave, ANewIntervalCountsFromTheLastSaveOrFromNow)
{
    // With policy 16 the time already passed counts. After 25 minutes a new interval of 10 is
    // overdue, so one save comes at once and the next 10 minutes later; after 4 minutes a new
    // interval of 30 leaves 26. With policy 0 the count starts at the change, giving 10 and 30.
    const struct {
        uint8_t ucPolicy;
        uint32_t uiOld, uiPassed, uiNew;
        uint32_t uiAtOnce, uiFirst; // saves with the change, and minutes until the next one
    } CASES[] = {{16, 30, 25, 10, 1, 10}, {16, 10, 4, 30, 0, 26}, {0, 30, 25, 10, 0, 10}, {0, 10, 4, 30, 0, 30}};
    for (const auto &stCase : CASES) {
        // The sums 26, 46, 10 and 30 differ, so a failure names its case.
        SCOPED_TRACE(stCase.uiNew + stCase.ucPolicy);
        pstLocal->stPolicy.ucFlags87 = stCase.ucPolicy;
        ASSERT_EQ(Configure(Every(stCase.uiOld)), CFG_OK);
        // The time passed is shorter than the old interval in each case, so a save here would be
        // too early.
        EXPECT_EQ(SavesWithin(stCase.uiPassed * MINUTE), 0u);
        EXPECT_EQ(Configure(Every(stCase.uiNew)), CFG_OK);
        // The clock hasn't moved since Configure, so these saves come from the change alone.
        auto saves = Asked();
        ASSERT_EQ(saves.size(), stCase.uiAtOnce);
        for (const Request &stSave : saves)
            Answer(stSave, CFG_OK);
        // One step short of the due time nothing may come; the next step must bring the save. For
        // the first case that is 595 seconds without a save, then one at 600.
        EXPECT_EQ(SavesWithin(stCase.uiFirst * MINUTE - 5000), 0u);
        EXPECT_EQ(SavesWithin(5000), 1u);
        EXPECT_EQ(SavesWithin(2 * stCase.uiNew * MINUTE), 2u);
        // Switched off so that the next case starts without a running interval. Forty minutes is
        // longer than the longest interval in the table, 30.
        CFG_AUTOSAVE_REC stOff = Every(stCase.uiNew);
        stOff.ucIntervalSw = 0;
        EXPECT_EQ(Configure(stOff), CFG_OK);
        EXPECT_EQ(SavesWithin(40 * MINUTE), 0u);
    }
}

TEST_F(AutomaticSave, TheDailySaveComesOnceInItsMinute)
{
    const QEB_SYSTIME stEvening{.usYear = 2026, .ucMonth = 5, .ucDay = 4, .ucHour = 23, .ucMinute = 58};
    // The daily time is compared with a clock time, so the zone is fixed to keep the result
    // independent of the machine.
    setenv("TZ", "UTC", 1);
    PLT_SetWallClock(&stEvening);
    EXPECT_EQ(Configure({.uiDelay = 5, .uiCpulimit = 100, .ucDailySw = 1, .aucDailyTime = {23, 59, 0}}), CFG_OK);
    // From 23:58:00 this reaches 23:58:50, still before the minute. The next 70 seconds run
    // through all of 23:59 to midnight in steps of five, and still only one save may come.
    EXPECT_EQ(SavesWithin(50000), 0u);
    EXPECT_EQ(SavesWithin(70000), 1u);
    EXPECT_EQ(SavesWithin(24 * 60 * MINUTE), 1u);
}

TEST_F(AutomaticSave, AWrongSwitchStopsWhereItStands)
{
    CFG_AUTOSAVE_REC stRec = Every(7);
    stRec.ucDelaySw = 2;
    stRec.ucDailySw = 1;
    EXPECT_NE(Configure(stRec), CFG_OK);
    // Settings are taken over field by field, not all or nothing: the interval before the wrong
    // switch stays, while the daily switch after it isn't reached.
    EXPECT_EQ(Settings().uiInterval, 7u);
    EXPECT_EQ(Settings().ucDailySw, 0);
}

TEST_F(AutomaticSave, OnlyTheActiveBoardSaves)
{
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    ASSERT_EQ(Configure(Every(10)), CFG_OK);
    // Settings are accepted on a standby board, but eleven minutes pass without the save due after
    // ten.
    EXPECT_EQ(SavesWithin(11 * MINUTE), 0u);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    CFG_AutoSaveOnPromptPrimary(pstLocal);
    EXPECT_EQ(SavesWithin(10 * MINUTE), 1u);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY; // the role changes first
    CFG_AutoSaveOnStopPrimary(pstLocal);
    EXPECT_EQ(SavesWithin(11 * MINUTE), 0u);
}

// Each state is set, a save is tried, and the state goes again.
TEST_F(AutomaticSave, NothingIsSavedWhileSomethingForbidsIt)
{
    // The start returns CFG_OK whether or not a save goes out, so only the requests sent tell the
    // two apart.
    auto Try = [this] {
        const CFG_SAVE_REC stRec{.ucSaveType = CFG_SAVE_AUTO};
        Settings().uiSaveType = CFG_AUTOSAVE_START_REBOOT; // nobody asks whether it is worth while
        EXPECT_EQ(CFG_StartAutoSaveMtnTrans(&Settings(), &stRec, pstLocal), CFG_OK);
        return Asked();
    };
    // Each word is cleared before the next is set, so each must forbid the save alone.
    for (uint32_t *puiWord : {&Settings().bForbid, &Settings().bWaitForbid, &pstLocal->uiIssuState}) {
        *puiWord = CFG_ISSU_UPGRADING; // any number but 0 forbids
        EXPECT_TRUE(Try().empty());
        *puiWord = 0;
    }
    // With all three words at 0 the same call does send a save, which shows that the states held
    // it back before.
    auto first = Try();
    ASSERT_EQ(first.size(), 1u);
    EXPECT_TRUE(Try().empty()); // one at a time
    // A failed save frees the way for the next one just as a successful one does.
    Answer(first[0], CFG_ERR_SAVE_FAILED);
    EXPECT_EQ(Try().size(), 1u);
}

// A save that nobody answers ends by itself, and the next one may come.
TEST_F(AutomaticSave, ASilentSaveIsOverAfterAMinute)
{
    ASSERT_EQ(Configure(Every(1)), CFG_OK);
    PLT_Advance(MINUTE);
    EXPECT_EQ(Asked().size(), 1u);
    EXPECT_FALSE(Settings().bFinished);
    PLT_Advance(MINUTE);
    PLT_Advance(MINUTE);
    EXPECT_GE(Asked().size(), 1u);
    // One sub-transaction is left, the latest; those that went unanswered before it are gone and
    // don't pile up.
    EXPECT_EQ(pstLocal->stSubTransList.uiCount, 1u);
}

TEST_F(AutomaticSave, NothingRunsForADomainThatGoes)
{
    ASSERT_EQ(Configure(Every(1)), CFG_OK);
    PLT_Advance(MINUTE);
    ASSERT_EQ(Asked().size(), 1u);
    // The save is still unanswered here. Destroying the block must remove its sub-transaction and
    // stop the interval, or a later timer would work on a domain that is gone.
    CFG_DestroyAutoSaveCB(&Settings(), pstLocal);
    EXPECT_TRUE(Settings().bFinished);
    EXPECT_EQ(pstLocal->stSubTransList.uiCount, 0u);
    EXPECT_EQ(SavesWithin(5 * MINUTE), 0u);
}

TEST_F(AutomaticSave, DetectionWaitsLongerAfterEachFailure)
{
    CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    stState.usNeedSave = 1;
    stState.usAgingCycle = CFG_SAVE_DETECTION_NOT_COUNTING;
    std::vector<int> waits;
    for (int i = 0; i < 5; ++i) {
        // Called while not counting or at 0, this loads the next wait; otherwise it counts down.
        // The waits grow 1, 3, 6, 12 and then stay at 12.
        CMF_SAVE_DETECTION_UpdateAgingCycle(pstLocal); // a new wait begins
        waits.push_back(stState.usAgingCycle);
        while (stState.usAgingCycle)
            CMF_SAVE_DETECTION_UpdateAgingCycle(pstLocal);
    }
    EXPECT_EQ(waits, (std::vector<int>{1, 3, 6, 12, 12}));
}

TEST_F(AutomaticSave, AFailedCheckForcesThreeSaves)
{
    EXPECT_NE(CFG_SetDBRecoveryAutoSave(pstLocal), CFG_OK); // no check runs
    CFG_SetBakupDBCheckStatus(pstLocal);
    EXPECT_EQ(CFG_SetDBRecoveryAutoSave(pstLocal), CFG_OK);
    // Each update uses up one of three forced saves, so the check holds before each update and
    // fails after the third.
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(CFG_IsDBRecoveryAutoSaveNotEnd(pstLocal));
        EXPECT_EQ(CFG_UpdateDBRecoveryAutoSave(pstLocal), CFG_OK);
    }
    EXPECT_FALSE(CFG_IsDBRecoveryAutoSaveNotEnd(pstLocal));
}

} // namespace
