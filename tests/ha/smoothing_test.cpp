// Smoothing: who may start one, how the ADM's answers carry it on, and what the requester hears.
#include "frame/component_machine.h"
#include "frame/failure.h"
#include "frame/message.h"
#include "ha/smoothing.h"
#include "ha/smoothing_action.h"
#include "ha/smoothing_timer.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/board.h"

namespace
{

// Plays both partners of a smoothing: Start() files a request as its initiator, and Answer()
// builds the messages with which the ADM would carry it on. What the requester is told arrives
// through Hear() in this list. It is global because the request takes a plain function pointer,
// which cannot carry the test object, and SetUp() empties it for each test.
std::vector<CFG_SMOOTH_RESULT> heard;

uint32_t Hear(CFG_LOCAL_DATA *, const CFG_SMOOTH_RESULT *pstResult)
{
    heard.push_back(*pstResult);
    return CFG_OK;
}

class SmoothingTest : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        heard.clear();
    }
    // CFG_OK means that nothing has been heard yet or that the last result was good. After a
    // refusal the list must be cleared, or a later start would return the old result.
    uint32_t Start(uint32_t uiType, uint32_t uiReportProgress = 0)
    {
        const CFG_SMOOTH_REQ stReq{.uiType = uiType,
                                   .pfnResult = Hear,
                                   .uiTransNo = 77,
                                   .uiReportProgress = uiReportProgress,
                                   .szName = "tester"};
        CFG_Smooth(Local(), &stReq);
        return heard.empty() ? CFG_OK : heard.back().uiRet;
    }
    // As the ADM answers; no progress: 0xFFFFFFFF.
    uint32_t Answer(uint32_t uiType, uint8_t ucPhase, uint32_t uiProgress, uint32_t uiResult = 0)
    {
        // A full smoothing and the checks keep separate transactions; the answer must carry the
        // session number of the right one.
        CFG_SMOOTH_TRANS *pstTrans = uiType == CFG_SMOOTH_FULL ? &Local()->stHa.stSmooth : &Local()->stHa.stSmoothCheck;
        const uint32_t uiAdm = 0x80CD0001;
        // The transaction number 77 is the one that Start() puts into its request.
        Msg msg(CFG_MsgAlloc_Ext(&uiAdm, 77, CFG_INTF_SMP, CFG_SUBINTF_CFG, 64));
        CfgiHead(msg.get())->usSessionId = pstTrans->usSessionId;
        CfgiHead(msg.get())->usTransType = ucPhase;
        const uint32_t auiResult[2] = {uiResult, 0};
        CFG_AddBlock(msg.get(), CFG_BLOCK_SMOOTH_TYPE, 4, &uiType);
        // Without progress the block is left out altogether; the special value itself is not sent.
        if (uiProgress != CFG_SMOOTH_NO_PROGRESS)
            CFG_AddBlock(msg.get(), CFG_BLOCK_SMOOTH_PROGRESS, 4, &uiProgress);
        CFG_AddBlock(msg.get(), 45, sizeof(auiResult), auiResult);
        return CFG_MsgSmoothProc(msg.get(), Local(), nullptr);
    }
    static constexpr uint8_t MIDDLE = CFG_MSGTRANS_TYPE_MID_RSP, FINAL = CFG_MSGTRANS_TYPE_TER_RSP;
};

TEST_F(SmoothingTest, OneAtATimeAndOnlyWhenReady)
{
    DEP_SetSystemReady(0);
    EXPECT_EQ(Start(CFG_SMOOTH_FULL), CFG_ERR_SYSTEM_NOT_READY);
    DEP_SetSystemReady(1);
    heard.clear();
    EXPECT_EQ(Start(CFG_SMOOTH_AUTO_CHECK), CFG_OK);
    EXPECT_EQ(Start(CFG_SMOOTH_FULL), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Answer(CFG_SMOOTH_AUTO_CHECK, FINAL, CFG_SMOOTH_NO_PROGRESS), CFG_OK);
    // One result is the refusal of the full smoothing, the other the end of the check.
    EXPECT_EQ(heard.size(), 2u);
    EXPECT_EQ(heard.back().uiRet, CFG_OK);
    EXPECT_FALSE(CFG_AutoSmoothCheckDoing(Local()));
}

TEST_F(SmoothingTest, TheRequesterIsAnsweredOnceWhenProgressIsReported)
{
    EXPECT_EQ(Start(CFG_SMOOTH_FULL, 1), CFG_OK);
    // Remembered now, since the last answer gives the session up.
    const uint16_t usSession = Local()->stHa.stSmooth.usSessionId;
    EXPECT_EQ(Answer(CFG_SMOOTH_FULL, MIDDLE, 5), CFG_OK); // has not begun
    EXPECT_TRUE(heard.empty());
    // Progress 0 marks the beginning, and with progress reports on the requester gets his answer
    // here. The final message must not bring him a second one.
    EXPECT_EQ(Answer(CFG_SMOOTH_FULL, MIDDLE, 0), CFG_OK);
    EXPECT_EQ(heard.size(), 1u);
    EXPECT_EQ(Answer(CFG_SMOOTH_FULL, FINAL, 100), CFG_OK);
    EXPECT_EQ(heard.size(), 1u);
    EXPECT_EQ(DEP_GetSessionCB(usSession), nullptr);
    EXPECT_EQ(Answer(CFG_SMOOTH_FULL, FINAL, 100), 0x00801F23u); // nobody waits any more
}

TEST_F(SmoothingTest, ASilentAdmEndsIt)
{
    EXPECT_EQ(Start(CFG_SMOOTH_FULL), CFG_OK);
    PLT_Advance(CFG_SMOOTH_ADM_WAIT_MS + 1000);
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(heard[0].uiRet, CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_FALSE(CFG_AutoSmoothDoing(Local()));
}

TEST_F(SmoothingTest, ABusyEndIsTriedAgain)
{
    // Switched on by hand, as no command for the daily check has been committed in this test.
    Local()->stHa.stSmoothCheck.uiAutoCheck = 1;
    CFG_StartAutoSmoothChek(Local());
    ASSERT_TRUE(CFG_AutoSmoothCheckDoing(Local()));
    // This check was not begun through Start(), so its number is set to the one that Answer()
    // uses.
    Local()->stHa.stSmoothCheck.uiTransNo = 77;
    EXPECT_EQ(Answer(CFG_SMOOTH_AUTO_CHECK, FINAL, CFG_SMOOTH_NO_PROGRESS, CFG_ERR_SYSTEM_BUSY), CFG_OK);
    EXPECT_FALSE(CFG_AutoSmoothCheckDoing(Local()));
    PLT_Advance(CFG_SMOOTH_CHECK_RETRY_MS + 1000);
    EXPECT_TRUE(CFG_AutoSmoothCheckDoing(Local()));
}

} // namespace
