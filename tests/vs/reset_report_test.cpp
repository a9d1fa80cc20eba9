// What a reset makes of the reports of its ECM, also of those that ours never gives.
#include <filesystem>
#include <fstream>

#include "debug/log_id.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/domain.h"
#include "restore/source/chain.h"
#include "session/app_trans.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/config_restore.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"
#include "vs/startup_source.h"

namespace
{

// Works on virtual system number 3, which is running and has a startup file chosen before each
// test body begins. The helpers look it up anew at each call, so they show what is stored at that
// moment.
class VsScenario : public VirtualSystems
{
protected:
    uint32_t State() { return DEP_VsStateGet(Local()->uiLrID, 3); }
    CFG_VR_CTRL_CB *Vs() { return CFG_GetRealVrCtrlCB(Local()->uiLrID, 3, Local()); }
    void SetUp() override
    {
        // Names BoardScenario directly, so a SetUp of the class between would be passed over; the
        // virtual system is made here instead.
        BoardScenario::SetUp();
        ASSERT_EQ(Create(RED, "red"), 0u);
        ASSERT_EQ(State(), CFG_VS_RUNNING);
        ASSERT_TRUE(std::filesystem::is_directory(Real("home/VS_red")));
        // The temporary stream closes at the end of this statement, so the text is in the file
        // before the next line chooses it.
        std::ofstream(Real("home/VS_red/start.cfg")) << "vlan 3 30\n";
        ASSERT_EQ(CFG_SetNextStartupFile(Local()->uiLrID, 3, "start.cfg", Local()), 0u);
    }
};

class VsReset : public VsScenario
{
protected:
    // Gives the first sub-transaction of type 27, or null when the list has none. Begin needs one
    // to be there and ExpectOver needs it gone. Callers look it up again for each event and keep
    // no pointer across a call that may change the list.
    CFG_SUB_TRANS_CTX *Step()
    {
        for (CFG_SUB_TRANS_CTX &stStep : ListOf<CFG_SUB_TRANS_CTX>(Local()->stSubTransList))
            if (stStep.usSubTransType == 27)
                return &stStep;
        return nullptr;
    }
    // What the applications tell of their work.
    uint32_t Hear(const std::vector<uint32_t> &words, uint32_t uiCode = CFG_VS_RESET_INFO_CODE)
    {
        // The request serves just as the base of the response, which goes to the step as a
        // CONTINUE event. Three words make one information item with three fields of four bytes
        // each; an empty list makes a response without an item.
        DMS_MSG *pstReq = nullptr, *pstRsp = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(1, Local()->ThisPid, &pstReq), 0u);
        EXPECT_EQ(CMF_CreateMsg(pstReq, 2, &pstRsp), 0u);
        if (!words.empty()) {
            EXPECT_EQ(CMF_AddInfoItem(pstRsp, uiCode), 0u);
            for (uint32_t uiWord : words)
                EXPECT_EQ(CMF_AddInfoFieldEx(pstRsp, 6, sizeof(uiWord), &uiWord), 0u);
        }
        const uint32_t uiRet = CFG_SubTransSchduler(Step(), CFG_SUB_EVT_CONTINUE, 0, &pstRsp, Local());
        DMS_MsgFree(pstReq);
        DMS_MsgFree(pstRsp);
        return uiRet;
    }
    // Has to run before Hear and ExpectOver: it puts the step into the list and notes the session
    // counter from before the reset.
    void Begin()
    {
        uiSessions = Local()->SysTempSsnCounter;
        DMS_MSG *pstReq = nullptr;
        ASSERT_EQ(CFG_VsCreateReloadVsReq(3, &pstReq, Local()), 0u);
        const uint32_t uiTransNo = pstReq->uiTransNoBe;
        EXPECT_EQ(CFG_DoVsReset(pstReq, 3, Local()), 0u);
        EXPECT_EQ(pstReq->uiTransNoBe, uiTransNo); // its sender waits for that number
        DMS_MsgFree(pstReq);
        // Set by hand, so that RUNNING in ExpectOver can only come from the end of the reset.
        DEP_VsStateSet(Local()->uiLrID, 3, CFG_VS_RESETTING);
        ASSERT_NE(Step(), nullptr);
        EXPECT_EQ(Local()->SysTempSsnCounter, uiSessions + 1);
    }
    // The same end is expected of a reset that worked and of one that failed: running again, no
    // step or application transaction left, and the temporary session given back.
    void ExpectOver()
    {
        EXPECT_EQ(State(), CFG_VS_RUNNING);
        EXPECT_EQ(DEP_VsResetModeGet(Local()->uiLrID, 3), CFG_VS_RESET_NONE);
        EXPECT_EQ(DEP_VsResetStateGet(Local()->uiLrID, 3), CFG_VS_RESET_STATE_OVER);
        EXPECT_EQ(Step(), nullptr);
        EXPECT_EQ(Local()->stAppTransList.uiCount, 0u);
        EXPECT_EQ(Local()->SysTempSsnCounter, uiSessions);
        EXPECT_TRUE(std::filesystem::exists(Real("home/VS_red/start.cfg")));
    }
    uint32_t uiSessions = 0;
};

TEST_F(VsReset, GoesBackToTheStartupFile)
{
    Begin();
    EXPECT_EQ(Hear({}), 0u); // nothing to tell
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_MODE, CFG_VS_RESET_ROLLBACK}), 0u);
    EXPECT_EQ(DEP_VsResetModeGet(Local()->uiLrID, 3), CFG_VS_RESET_ROLLBACK);
    // Two reports that must be refused: one lacks the value behind the event, the other has all
    // three words but under another item code.
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_MODE}), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_MODE, CFG_VS_RESET_REPLACE}, 2902), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_ROLLBACK_BEGIN, 0}), 0u);
    // That the rollback found no difference counts as success: the report is accepted and the
    // recovery result below is still CFG_RECOVER_OK.
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_ROLLBACK_OVER, CFG_ERR_ROLLBACK_NO_DIFF}), 0u);
    EXPECT_EQ(Hear({3, CFG_VS_RESET_EVT_END, 0}), 0u);
    EXPECT_EQ(CFG_SubTransSchduler(Step(), CFG_SUB_EVT_FINISH, 0, nullptr, Local()), 0u);
    ExpectOver();
    EXPECT_EQ(Vs()->stRecover.ucResult, CFG_RECOVER_OK);
    char szFile[128] = "";
    EXPECT_EQ(CFG_GetCurrStartupFile(Local()->uiLrID, 3, szFile, Local()), 0u);
    EXPECT_STREQ(szFile, "start.cfg");
}

TEST_F(VsReset, ThatFailsLeavesTheVirtualSystemUsable)
{
    Begin();
    // Counted beforehand, so that earlier entries do not matter and exactly one new one is
    // required.
    const uint32_t uiTold = PLT_LogCount(0, CFG_LOG_RESTORE_FAILED, "start.cfg");
    // The error is handed in as the outcome of the step; the scheduler itself still returns 0,
    // because it has dealt with the failure.
    EXPECT_EQ(CFG_SubTransSchduler(Step(), CFG_SUB_EVT_FINISH, CFG_ERR_SYSTEM_BUSY, nullptr, Local()), 0u);
    EXPECT_EQ(PLT_LogCount(0, CFG_LOG_RESTORE_FAILED, "start.cfg"), uiTold + 1);
    ExpectOver();
}

} // namespace
