// A small system takes its devices' configuration in when the product says so.
#include "restore/replay/device_restore.h"

#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "restore/replay/second_restore.h"
#include "restore/source/chain.h"
#include "tests/fixture/board.h"

namespace
{

// A board whose start has come as far as the small system.
class DeviceRestoreTest : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        pstLocal = Local();
        // Set by hand, so that a test need not go through the start that leads here.
        pstLocal->CompState = CFG_COMP_STATE_SMALLSYS_RUNNING;
    }
    // The result that the product is answered.
    uint32_t Tell(CFG_ACTION_FN *pfn, uint32_t uiValue = 0)
    {
        // Builds the message that the product would send, with one atom holding uiValue, and calls
        // the handler directly. The handler itself has to return CFG_OK even where the product is
        // refused: the verdict is in the response.
        DMS_MSG *pstReq = nullptr, *pstRsp = nullptr;
        CMF_ATOM *pstAtom = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(1, pstLocal->ThisCid, &pstReq), CFG_OK);
        const Msg request(pstReq);
        EXPECT_EQ(CMF_AddAtom(pstReq, 11, CFG_ACTION_DEVICE_RESTORE, sizeof(uiValue), &uiValue, 1), CFG_OK);
        EXPECT_EQ(CMF_GetNextAtom(pstReq, &pstAtom), CFG_OK);
        EXPECT_EQ(pfn(pstReq, pstAtom, pstLocal, &pstRsp), CFG_OK);
        const Msg response(pstRsp);
        // No response gives UINT32_MAX, which no test expects, so it cannot pass for a success.
        // The result is read before the two guards are destroyed at the end of the function.
        return pstRsp ? CMF_GetMsgResult(pstRsp) : UINT32_MAX;
    }
    uint32_t Begin() { return Tell(CFG_ActionDeviceRestoreProc, 1); }
    uint32_t End() { return Tell(CFG_ActionDeviceRestoreProc, 0); }
    // The handler gets the same kind of atom, here with the default value 0.
    uint32_t InitOver() { return Tell(CFG_ActionPdtInitOverProc); }
    bool BecomesReady()
    {
        // Lets the board run until the state is reached; the limit turns a start that hangs into a
        // failed test.
        return Run([&] { return pstLocal->CompState == CFG_COMP_STATE_DATA_READY; }, 600000);
    }

    CFG_LOCAL_DATA *pstLocal = nullptr;
};

TEST_F(DeviceRestoreTest, TheStartGoesOnUntilTheDataAreReady)
{
    // An end without a beginning is answered with success but moves nothing.
    EXPECT_EQ(End(), CFG_OK) << "nothing has begun";
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_SMALLSYS_RUNNING);

    pstLocal->CurrStartupPolicy = CFG_STARTUP_SMALLSYS_NORMAL;
    // Kept to show that the end of the restore gives the configuration a new id.
    const uint32_t uiConfigID = pstLocal->uiConfigID;
    EXPECT_EQ(Begin(), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_DEVICE_RESTORE);
    EXPECT_EQ(End(), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_ADM_DATA_READY_WAIT);
    EXPECT_NE(pstLocal->uiConfigID, uiConfigID);
    EXPECT_TRUE(BecomesReady()) << pstLocal->CompState;
}

TEST_F(DeviceRestoreTest, WaitsForBothSignalsWhereTheProductGivesTwo)
{
    pstLocal->stPolicy.ucPdtStartup = 1;
    pstLocal->CurrStartupPolicy = CFG_STARTUP_SMALLSYS_BUILDRUN;
    EXPECT_EQ(Begin(), CFG_OK);
    // With ucPdtStartup 1 the end alone is not enough and the state stays. The second signal moves
    // it on, to the wait for the build-run, because that is the policy set above.
    EXPECT_EQ(End(), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_DEVICE_RESTORE);
    EXPECT_EQ(InitOver(), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT);
}

TEST_F(DeviceRestoreTest, TheEndOfInitialisationMayStartASecondRestore)
{
    // With 2 the answer depends on the flags alone: no second restore wanted, one wanted, or one
    // wanted and already finished. The last flag is added to the first and wins over it.
    pstLocal->stPolicy.ucPdtStartup = 2;
    pstLocal->ucRestoreFlags = 0;
    EXPECT_EQ(InitOver(), CFG_INFO_2ND_RESTORE_NONE);
    pstLocal->ucRestoreFlags = CFG_2ND_RESTORE;
    EXPECT_EQ(InitOver(), CFG_INFO_2ND_RESTORE_LATER);
    pstLocal->ucRestoreFlags |= CFG_2ND_RESTORE_FINISH;
    EXPECT_EQ(InitOver(), CFG_INFO_2ND_RESTORE_NONE);
}

TEST_F(DeviceRestoreTest, AStartThatStandsStillIsReportedEveryTwoHours)
{
    // Returns the number of reports so far, not those of this call, so the expected values add up:
    // 0, 1, 2.
    auto Ticks = [&](uint32_t uiNum) {
        while (uiNum--)
            CFG_DetectFsmStateTimeOut(pstLocal);
        return PLT_LogCount(PLT_SINK_CONSOLE, 0, "Cfg Comp State 11 time out");
    };
    EXPECT_EQ(Ticks(CFG_SMALLSYS_MAX_TICKS - 1), 0u);
    // The tick that reaches the limit reports and starts the count again: the second report needs
    // a full round, not one more tick.
    EXPECT_EQ(Ticks(1), 1u);
    EXPECT_EQ(Ticks(CFG_SMALLSYS_MAX_TICKS), 2u);
    // Once the data are ready nothing stands still: two full rounds add no report, and the number
    // stays at 2.
    pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    EXPECT_EQ(Ticks(2 * CFG_SMALLSYS_MAX_TICKS), 2u);
}

} // namespace
