// The states of the component, and what its five-second tick counts.
#include "frame/entry/component_machine.h"

#include "frame/entry/long_tick.h"
#include "frame/failure.h"
#include "tests/fixture/component.h"

namespace
{

std::string steps;

uint32_t Note(const char *szStep, uint32_t *puiSwitch, uint32_t uiSwitch, uint32_t uiRet)
{
    steps += szStep;
    *puiSwitch = uiSwitch;
    return uiRet;
}

class ComponentMachine : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        steps.clear();
    }
    uint32_t Run(uint32_t uiEvent) { return CFG_RunCompFsm(pstLocal->CompState, uiEvent, nullptr, pstLocal); }
};

TEST_F(ComponentMachine, BeginsWhenConstructionIsOver)
{
    pstLocal->CompState = CFG_COMP_STATE_NONE;
    EXPECT_EQ(Run(CFG_COMP_EVENT_COMP_CONSTRUCT_OVER), CFG_ERR_NOT_RUN_COMP_FSM_ACTION); // no table yet
    CFG_SetCurrentCompFsm(pstLocal);
    EXPECT_EQ(Run(CFG_COMP_EVENT_COMP_CONSTRUCT_OVER), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_INIT);
    EXPECT_EQ(Run(CFG_COMP_EVENT_COMP_CONSTRUCT_OVER), CFG_ERR_NOT_RUN_COMP_FSM_ACTION);
    EXPECT_EQ(pstLocal->CompState, CFG_COMP_STATE_INIT);
}

TEST_F(ComponentMachine, TheActionDecidesWhetherTheStateChanges)
{
    const CFG_COMP_FSM_ROW astTbl[] = {
        {1, CFG_COMP_EVENT_SUBSCRIBE_NOTIFY,
         [](void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *) { return Note("stay ", puiSwitch, 0, 0); }, 2},
        {1, CFG_COMP_EVENT_ISSU_FINISH,
         [](void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *) { return Note("go ", puiSwitch, 1, CFG_ERR_PARA_INVALID); },
         2},
    };
    pstLocal->pstCompFsm = astTbl;
    pstLocal->uiCompFsmNum = std::size(astTbl);
    pstLocal->CompState = 1;
    pstLocal->uiStateTicks = 5;
    for (uint32_t uiEvent : {CFG_COMP_EVENT_ECM_SUBSCRIBE_NOTIFY, CFG_COMP_EVENT_ADM_SUBSCRIBE_NOTIFY,
                             CFG_COMP_EVENT_DBMS_SUBSCRIBE_NOTIFY})
        EXPECT_EQ(Run(uiEvent), CFG_OK);
    EXPECT_EQ(pstLocal->CompState, 1);
    EXPECT_EQ(Run(CFG_COMP_EVENT_ISSU_FINISH), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(pstLocal->CompState, 2);
    EXPECT_EQ(pstLocal->uiStateTicks, 0u);
    EXPECT_EQ(steps, "stay stay stay go ");
}

TEST_F(ComponentMachine, SmallMachinesFallBackOnTheirFirstRow)
{
    auto Row = [](void *pvContext, void *, void *) { return static_cast<uint32_t>(*static_cast<char *>(pvContext)); };
    auto Other = [](void *, void *, void *) { return 2u; };
    const CFG_FSM_ROW astTbl[] = {{1, 1, Row}, {1, 2, nullptr}, {1, 2, Other}, {CFG_FSM_END, 0, nullptr}};
    char cContext = 'r';
    EXPECT_EQ(CFG_FSM_Process(astTbl, &cContext, 1, 0x10002, nullptr, nullptr), 2u);
    EXPECT_EQ(CFG_FSM_Process(astTbl, &cContext, 7, 7, nullptr, nullptr), uint32_t{'r'});
    EXPECT_EQ(CFG_FSM_Process(astTbl + 1, &cContext, 7, 7, nullptr, nullptr), CFG_OK);
}

TEST_F(ComponentMachine, NobodyKeepsALockForDays)
{
    struct Case {
        uint32_t uiEvt;
        uint8_t ucTrans;
        uint32_t uiTicks; // after which it is gone; 0: never
    } cases[] = {{CFG_ERR_IS_COMMIT, 0, CFG_LONGLOCK_TICKS + 1},
                 {CFG_ERR_IS_ROLLBACK, 0, CFG_LONGLOCK_ROLLBACK_TICKS + 1},
                 {0x00801FB8, 0, 0},
                 {CFG_ERR_IS_TESTRUN, 1, 0}};
    CFG_LOCK_CB &stLock = pstDomain->stCfgLock;
    for (const Case &c : cases) {
        auto *pstNode = NewBlock<CFG_LOCK_NODE>(pstLocal);
        *pstNode = {.SessionID = 40, .LockType = 1, .LockEvt = c.uiEvt, .IsTransLock = c.ucTrans};
        PLT_ListAddTail(&stLock.stLockList, &pstNode->stNode);
        stLock.usExclusiveNum = 1;
        uint32_t uiGone = 0;
        for (uint32_t n = 1; n <= CFG_LONGLOCK_ROLLBACK_TICKS + 1 && !uiGone; ++n) {
            CFG_LongTimeLockProc(pstLocal->uiLrID, 0, &stLock, pstLocal);
            uiGone = stLock.stLockList.uiCount ? 0 : n;
        }
        EXPECT_EQ(uiGone, c.uiTicks) << std::hex << c.uiEvt;
        DLL_FreeAll(&stLock.stLockList, nullptr);
        stLock.usExclusiveNum = 0;
    }
}

TEST_F(ComponentMachine, AnInterruptedSaveWaitsForTheTrialToEnd)
{
    CFG_SAVE_RESTORE_STATE &stState = pstLocal->stFile.stSaveRestore;
    stState = {1, 1};
    CFG_TESTRUN_HANDLE *pstTrial = CFG_GetVsTestrunHandle(0, pstLocal);
    ASSERT_TRUE(pstTrial);
    pstTrial->enTestrunState = CFG_TESTRUN_RUNNING;
    for (uint32_t n = 0; n < CFG_SAVE_RESTORE_TICKS - 2; ++n)
        CFG_CommitInterruptedSaveRestoreProc(pstLocal);
    EXPECT_EQ(stState.uiTicks, CFG_SAVE_RESTORE_TICKS - 1);
    CFG_CommitInterruptedSaveRestoreProc(pstLocal);
    EXPECT_EQ(stState.uiTicks, 1u);
    EXPECT_EQ(stState.uiPending, 1u);
}

} // namespace
