// Who waits while a peer or the processor is busy, and answers to applications.
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/cpu_limit.h"
#include "frame/peer/flow_control.h"
#include "tests/fixture/component.h"

namespace
{

// Load and failures are set by hand on the platform, and the limits are then asked whether a
// message would be held. A limit has to be initialised and given a configuration or policy before
// it holds anything, and is destroyed at the end of its test. A flow control task is found by the
// peer it waits for and goes away with that peer. The last test is about the sizes and results in
// answers to applications.
class Limit : public ComponentTest
{
protected:
    void Load(uint32_t uiCpu) { PLT_SetLoad(uiCpu, uiCpu, 4, 1, 100); }
};

TEST_F(Limit, HoldsMessagesFromTheThresholdOn)
{
    CFG_CpuLimitInit(pstLocal);
    // Full load, yet nothing is held, because the limit is initialised but not enabled.
    Load(100);
    EXPECT_EQ(CFG_CpuLimitExec(0, pstLocal), 0u) << "off";
    CFG_CPULIMIT_CFG stCfg = {.usCpu = 80, .usPeriod = 100};
    ASSERT_EQ(CFG_CpuLimitEnable(&stCfg, pstLocal), CFG_OK);
    // The threshold itself belongs to the limited range: 79 passes and 80 is held.
    Load(79);
    EXPECT_EQ(CFG_CpuLimitExec(0, pstLocal), 0u);
    Load(80);
    // Only the next timer fails. The first message passes although the load is high enough, and
    // the same call then holds the second one.
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_EQ(CFG_CpuLimitExec(0, pstLocal), 0u) << "without a timer nobody would take it in";
    EXPECT_EQ(CFG_CpuLimitExec(0, pstLocal), 1u);
    EXPECT_NE(pstLocal->stCpuLimit.stTimer.hTimer, 0u);
    // The limit was enabled with index 0, so an index of 1 is refused.
    stCfg.uiIndex = 1;
    EXPECT_EQ(CFG_CpuLimitDisable(&stCfg, pstLocal), CFG_ERR_PARA_INVALID);
    CFG_CpuLimitDestroy(pstLocal);
}

TEST_F(Limit, TellsWhenTheLimitOfAnAgentsKindBeginsAndEnds)
{
    constexpr uint32_t NETCONF_PEER = 0x80970001, CLI_PEER = 0x80CA0001;
    CFG_AccessOperCpuLimitInit(pstLocal);
    CFG_ACCESS_CPULIMIT_POLICY stPolicy = {.recid = 1, .netconf = 1, .netconfcpulimit = 100};
    CFG_RestoreAccessOperCpuLimitPolicy(&stPolicy, pstLocal);
    EXPECT_EQ(pstLocal->stAccessLimit.Enable, 0u) << "a threshold of 100 never limits";
    // Only the threshold changes between the two policies, so going from 100 to 50 is what turns
    // the limit on.
    stPolicy.netconfcpulimit = 50;
    CFG_RestoreAccessOperCpuLimitPolicy(&stPolicy, pstLocal);
    EXPECT_EQ(pstLocal->stAccessLimit.Enable, 1u);

    pstLocal->stHa.astEcmSlot[0].uiCid = 0x80CC0001;
    Load(100);
    // The number is not fixed here. Entry 55 has to appear as often as something was held.
    uint32_t uiHeld = CFG_AccessOperCpuLimitExec(NETCONF_PEER, pstLocal);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_LIFE, 55, nullptr), uiHeld);
    // The policy names only netconf, so at the same load a CLI peer goes on.
    EXPECT_EQ(CFG_AccessOperCpuLimitExec(CLI_PEER, pstLocal), 0u);
    Load(10);
    EXPECT_EQ(CFG_AccessOperCpuLimitExec(NETCONF_PEER, pstLocal), 0u);
    // The end is reported once for each reported beginning, and not at all if none was held.
    EXPECT_EQ(PLT_LogCount(PLT_SINK_LIFE, 56, nullptr), uiHeld);
    CFG_AccessOperCpuLimitDestroy(pstLocal);
}

TEST_F(Limit, ATaskWaitsForItsPeerAndGoesWithIt)
{
    int iOwner = 0;
    CFG_CTRLFLOW_TASK *pstTask = CFG_CreateFlowCtrlTask(CFG_CTRLFLOW_BACKUP, 7, &iOwner, 1000, pstLocal);
    ASSERT_NE(pstTask, nullptr);
    EXPECT_EQ(CFG_GetFlowCtrlTaskByCid(7, pstLocal), pstTask);
    // No task waits for peer 8, and that is no error.
    EXPECT_EQ(CFG_ProcCtrlFlowReleaseEvt(8, pstLocal), CFG_OK);
    CFG_ProcCtrlFlowCompgoneEvt(7, pstLocal);
    EXPECT_EQ(CFG_GetFlowCtrlTaskByCid(7, pstLocal), nullptr);
    // The timer of the task must go with it, or it would fire for a task that no longer exists.
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    // A task that could never time out is not created at all.
    EXPECT_EQ(CFG_CreateFlowCtrlTask(CFG_CTRLFLOW_BACKUP, 7, &iOwner, 1000, pstLocal), nullptr);
}

TEST_F(Limit, AnswersApplicationsInSizesOfWholeUnits)
{
    Msg req(CFG_MsgCreate(0x80CF0001, 44));
    CFG_CommMsgRecvIIDSet(req.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    AppcfgiHead(req.get())->usTransType = 0x30;
    AppcfgiHead(req.get())->usSessionId = 9;
    // Besides the data an answer needs 44 bytes, and the sum is rounded up to a multiple of 256.
    // 212 + 44 fits exactly, and one byte more takes 512.
    for (auto [usData, usSize] : {std::pair<uint16_t, uint16_t>{10, 256}, {212, 256}, {213, 512}}) {
        Msg rsp(CFG_CreateAppcfgRspMsg(CID, req.get(), CFG_APPCFGI_ACTION, CFG_MSGTRANS_TYPE_TER_RSP, usData));
        EXPECT_EQ(__builtin_bswap16(rsp->usLenBe), usSize);
        EXPECT_EQ(AppcfgiHead(rsp.get())->usTransType, 0x33);
        EXPECT_EQ(CMF_GetSessionID(rsp.get()), 9);
    }
    // The items lie directly behind the first result, so that the conversion finds memory of this
    // test when it reads on.
    struct {
        CFG_APPCFGI_RESULT stFirst = {45, 6, 1, 0, 1, 0};
        uint8_t aucItems[64] = {};
    } stSource;
    uint8_t aucOut[128];
    EXPECT_EQ(CFG_InfoCodeCfgi2Appcfgi(aucOut, &stSource, 1, pstLocal), CFG_ERR_CONSTRUCTMSG_INVALID);
    // The same source is accepted once its count of information codes is 0.
    stSource.stFirst.ucInfoCodeNum = 0;
    EXPECT_EQ(CFG_InfoCodeCfgi2Appcfgi(aucOut, &stSource, 1, pstLocal), CFG_OK);
}

} // namespace
