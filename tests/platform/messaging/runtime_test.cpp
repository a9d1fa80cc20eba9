/*
 * Exercises the runtime as its users see it: hosting components, sending, timers, flow control,
 * orders to start and stop work, partner reports, the directory and workflow tables. Component
 * writes down what the framework calls, and the partner agent keeps what it is sent, so a test
 * mostly compares these lists after the loop has run. Time stands still until PLT_Advance moves
 * it, except where a test restarts the process on the machine's clock. Handlers run from the loop,
 * so a message sent inside one is handled after it has returned.
 */
#include <array>
#include <thread>

#include "platform/messaging/message_head.h"
#include "platform/messaging/watch.h"
#include "platform/system/board_service.h"
#include "process.h"

namespace
{

constexpr uint32_t Cid = 0x80CB0101, Pid = PLT_CFG_PID;
using Texts = std::vector<std::string>;

// A component that notes what the framework does with it.
struct Component {
    // Static, because PLT_COMP takes plain function pointers that carry no object. The lists
    // outlive a test and are cleared in SetUp.
    static inline Texts calls;
    static inline uint32_t failAt = UINT32_MAX;
    static inline std::vector<uint32_t> expiries; // names of the timers that fired

    // Stage 0 has to create the local data; from stage 1 on the framework passes it in, which the
    // noted text shows. A result other than 0 makes the hosting fail.
    static uint32_t Construct(uint32_t stage, uint32_t, uint32_t cid, CFG_LOCAL_DATA *local)
    {
        if (stage == 0 && !QEB_CompLocalCreate(cid, 100))
            return 0x22801075;
        calls.push_back("stage " + std::to_string(stage) + (local ? " with local data" : ""));
        return stage == failAt ? 77 : 0;
    }
    // Interface 3 is an expired timer, whose name stands at offset 16. Other messages are
    // answered, and "done" is noted after the sending to show that the receiver did not run inside
    // it.
    static uint32_t Message(DMS_MSG *msg, CFG_LOCAL_DATA *local)
    {
        if (!local)
            return 1;
        if (DMS_MsgRecvIidGet(msg) == 3) {
            expiries.push_back(At<uint32_t>(msg, 16));
            return 0;
        }
        calls.push_back(std::string("got ") + (reinterpret_cast<char *>(msg) + 8));
        SendText(Cid, DMS_MsgSendCidGet(msg), "answer");
        calls.push_back("done");
        return 0;
    }
    static uint32_t Destruct(CFG_LOCAL_DATA *local)
    {
        calls.push_back(local ? "destruct" : "destruct without local data");
        return 0;
    }
};
const PLT_COMP component{Pid, Cid, Component::Construct, Component::Message, Component::Destruct};

class RuntimeTest : public ProcessTest
{
protected:
    void SetUp() override
    {
        ProcessTest::SetUp();
        Component::calls.clear();
        Component::expiries.clear();
        Component::failAt = UINT32_MAX;
        partner = PLT_AddPeer(PLT_TYPE_NETCONF, 1, Partner::Handle, &agent);
        ASSERT_EQ(0x80970001u, partner);
    }
    Partner agent;
    uint32_t partner = 0;
};

TEST_F(RuntimeTest, ComponentAndPartnerTalkInOrderAndNeverNested)
{
    ASSERT_EQ(0u, PLT_HostComp(&component));
    agent.onMessage = [&](DMS_MSG *) { Component::calls.push_back("partner"); };
    EXPECT_EQ(0u, SendText(partner, Cid, "one"));
    EXPECT_EQ(0u, SendText(partner, Pid, "two")); // the shared identifier reaches the active board
    // One step handles one message. The first answer is queued behind "two", which was already
    // waiting, so both calls of the partner come after both of the component.
    EXPECT_EQ(1u, PLT_Step());
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ(0u, PLT_Step());
    // Stops here and not just in TearDown, so that "destruct" is noted before the lists are
    // compared.
    PLT_Stop();
    EXPECT_EQ((Texts{"stage 0", "stage 1 with local data", "stage 2 with local data", "got one", "done", "got two",
                     "done", "partner", "partner", "destruct"}),
              Component::calls);
    EXPECT_EQ((Texts{"answer", "answer"}), agent.texts);
}

// The hook is told once, from another thread.
TEST_F(RuntimeTest, AMessageThatIsHandledForTooLongIsNoticed)
{
    using namespace std::chrono;
    static std::atomic<int> told;
    told = 0;
    QEB_RegDeadloopInfoHook(Cid, []() -> uint32_t { return ++told, 0; });
    const messaging::LoopWatch watch(milliseconds(10));
    agent.onMessage = [&](DMS_MSG *msg) {
        const messaging::MsgRoute route = messaging::RouteOf(msg);
        // The filter takes interface and type from the message being handled, so that it fits this
        // very message.
        const SSP_DEADLOOP_FILTER filter{route.intf, route.subIntf, msg->ucMsgType, 203, 1, {50}};
        SSP_DBG_DeadloopCreateFilterMsg(&filter);
        // Ends when the hook has been called, or after 10 seconds so that a missing call fails the
        // test and does not hang it.
        for (const auto end = steady_clock::now() + seconds(10); !told && steady_clock::now() < end;)
            std::this_thread::sleep_for(milliseconds(1));
        // Ten times the limit of the watch, which gives a wrong second call the time to show.
        std::this_thread::sleep_for(milliseconds(100));
    };
    EXPECT_EQ(0u, SendText(partner, partner, "endless"));
    EXPECT_EQ(1u, PLT_Step());
    EXPECT_EQ(1, told);
    QEB_RegDeadloopInfoHook(Cid, nullptr);
}

TEST_F(RuntimeTest, FailedStageIsReportedAndLeavesRoomForANewTry)
{
    Component::failAt = 1;
    EXPECT_EQ(77u, PLT_HostComp(&component));
    EXPECT_EQ(PLT_ERR_NO_RECEIVER, SendText(partner, Cid, "nobody"));
    Component::failAt = UINT32_MAX;
    // Stage 0 had already created local data for this identifier in the failed try. It must be
    // gone, or at least not be in the way, when stage 0 runs again.
    EXPECT_EQ(0u, PLT_HostComp(&component));
}

TEST_F(RuntimeTest, SendTakesTheMessageAlsoWhenItFails)
{
    // The message belongs to QEB_SEND_MSG from the call on, whatever it returns, so the test frees
    // none of them. None may reach the partner either, which the empty list at the end proves.
    EXPECT_EQ(PLT_ERR_NO_RECEIVER, SendText(partner, 0x80990001, "nobody"));
    EXPECT_EQ(0x00800211u, QEB_SEND_MSG(partner, 0, 0x0105, TextMessage(partner, "empty"), 0));
    EXPECT_EQ(0x00800211u, QEB_SEND_MSG(partner, 0, 0x0105, TextMessage(partner, "long"), PLT_MSG_MAX + 1));
    PLT_FailNext(PLT_FAIL_SEND, 1);
    EXPECT_NE(0u, SendText(partner, partner, "refused"));
    EXPECT_EQ(0x00800210u, QEB_SEND_MSG(partner, 0, 0x0105, nullptr, 8));
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_TRUE(agent.texts.empty());
}

TEST_F(RuntimeTest, TimersFireAtTheirDeadlines)
{
    ASSERT_EQ(0u, PLT_HostComp(&component));
    uint64_t once = 0, loop = 0, stopped = 0, untouched = 5;
    EXPECT_EQ(0u, QEB_ReltmrMsgStart(&once, Cid, 1000, 1, 0, nullptr, 0));
    EXPECT_EQ(0u, QEB_ReltmrMsgStart(&loop, Cid, 400, 2, 0, nullptr, 1));
    EXPECT_EQ(0u, QEB_ReltmrMsgStart(&stopped, Cid, 500, 3, 0, nullptr, 0));
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_NE(0u, QEB_ReltmrMsgStart(&untouched, Cid, 500, 4, 0, nullptr, 0));
    // A start that fails leaves the caller's timer variable as it was.
    EXPECT_EQ(5u, untouched);
    EXPECT_EQ(0u, QEB_ReltmrStop(stopped));

    PLT_Advance(399);
    EXPECT_TRUE(Component::expiries.empty());
    // Moves the clock to 2000. The loop timer fires at 400, 800, 1200, 1600 and 2000 and the
    // single one at 1000, which gives 2, 2, 1, 2, 2, 2. A deadline that is just reached counts.
    PLT_Advance(1601);
    EXPECT_EQ((std::vector<uint32_t>{2, 2, 1, 2, 2, 2}), Component::expiries);
    EXPECT_EQ(0u, QEB_ReltmrStop(once)); // fired long ago
    EXPECT_EQ(0u, QEB_ReltmrStop(loop));
    PLT_Advance(1000);
    EXPECT_EQ(6u, Component::expiries.size());
}

// The name takes 4 bytes at offset 16, the parameter 8 at 20 and the record's pointer 8 at 28. At
// copies the bytes, as 20 and 28 are not aligned for values of 8 bytes. A delay of 0 still waits
// for the clock or the loop to move.
TEST_F(RuntimeTest, TimerMessageCarriesNameParameterAndRecord)
{
    int record;
    uint64_t timer;
    ASSERT_EQ(0u, QEB_ReltmrMsgStart(&timer, partner, 0, 0x1234, 0x1122334455667788, &record, 0));
    agent.onMessage = [&](DMS_MSG *msg) {
        EXPECT_EQ(48u, DMS_MsgLenGet(msg));
        EXPECT_EQ(0u, At<uint8_t>(msg, 0));
        EXPECT_EQ(1u, At<uint32_t>(msg, 4));
        EXPECT_EQ(0x1234u, At<uint32_t>(msg, 16));
        EXPECT_EQ(0x1122334455667788u, At<uint64_t>(msg, 20));
        EXPECT_EQ(&record, At<int *>(msg, 28));
    };
    PLT_Advance(1);
    EXPECT_EQ((std::vector<uint16_t>{3}), agent.interfaces);
}

TEST_F(RuntimeTest, SuccessorNeverSeesTimersAndMessagesOfTheOldComponent)
{
    ASSERT_EQ(0u, PLT_HostComp(&component));
    uint64_t timer;
    QEB_ReltmrMsgStart(&timer, Cid, 100, 1, 0, nullptr, 1);
    SendText(partner, Cid, "late");
    // Stops with a message queued and a repeating timer running. If either survived, the component
    // hosted next under the same identifier would get it, the timer ten times within the 1000 that
    // follow.
    PLT_Stop();
    Start();
    ASSERT_EQ(0u, PLT_HostComp(&component));
    PLT_Advance(1000);
    EXPECT_TRUE(Component::expiries.empty());
    EXPECT_EQ(0, std::count(Component::calls.begin(), Component::calls.end(), "got late"));
}

TEST_F(RuntimeTest, FlowControlRefusesAndTellsEachSenderOnceWhenItIsOver)
{
    constexpr uint32_t busy = 0x80CA0001;
    Partner cli;
    ASSERT_EQ(busy, PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli));
    PLT_FlowLimit(busy, 4);
    for (int i = 0; i < 4; i++)
        SendText(partner, busy, "load", 3);
    uint32_t waiting = 0;
    EXPECT_EQ(0u, QEB_GetCompQueMsgNum(busy, 3, &waiting));
    EXPECT_EQ(4u, waiting);
    // Three refusals lead to a single message later, when the queue has drained. Offset 8 of that
    // message names the receiver that may be tried again.
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(nullptr, QEB_MsgFlowCtrlAlloc_F(partner, busy, 10, __FILE__, __LINE__));

    uint32_t released = 0;
    agent.onMessage = [&](DMS_MSG *msg) {
        EXPECT_EQ(0x0007, DMS_MsgRecvIidGet(msg));
        EXPECT_EQ(1u, At<uint8_t>(msg, 0));
        released = At<uint32_t>(msg, 8);
    };
    PLT_Step();
    EXPECT_EQ(0u, released);
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ(busy, released);
    EXPECT_EQ(1u, agent.interfaces.size());

    // The receiver holds one sender back by name; others go on.
    EXPECT_EQ(0u, DMS_MsgFlowCtrlAdjust(partner, busy, 1));
    // The queue is empty now, so the refusal comes from the value 1 alone. Running the loop does
    // not release the sender; setting 3 does.
    EXPECT_EQ(nullptr, QEB_MsgFlowCtrlAlloc_F(partner, busy, 10, __FILE__, __LINE__));
    DMS_MSG *other = QEB_MsgFlowCtrlAlloc_F(0x80CC0001, busy, 10, __FILE__, __LINE__);
    EXPECT_NE(nullptr, other);
    DMS_MsgFree(other);
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ(1u, agent.interfaces.size());
    EXPECT_EQ(0u, DMS_MsgFlowCtrlAdjust(partner, busy, 3));
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ(2u, agent.interfaces.size());

    // Without memory the sender hears at once that he may try again.
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(nullptr, QEB_MsgFlowCtrlAlloc_F(partner, busy, 10, __FILE__, __LINE__));
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ(3u, agent.interfaces.size());
}

TEST_F(RuntimeTest, OtherThreadsMaySendWhileTheLoopSleeps)
{
    constexpr int threads = 4, each = 2000;
    std::vector<std::thread> senders;
    for (int i = 0; i < threads; i++)
        senders.emplace_back([&] {
            for (int n = 0; n < each; n++)
                SendText(1, partner, "from a thread");
        });
    // Partner::Handle stores the text before it calls this, so the last of the 8000 messages is
    // counted when the loop is stopped. A lost message would keep PLT_Run from returning.
    agent.onMessage = [&](DMS_MSG *) {
        if (agent.texts.size() == threads * each)
            PLT_Stop();
    };
    EXPECT_EQ(0, PLT_Run());
    for (auto &sender : senders)
        sender.join();
    EXPECT_EQ(size_t{threads * each}, agent.texts.size());
}

TEST_F(RuntimeTest, ComponentGetsItsOrdersAndTheTimeToObeyThem)
{
    PLT_Stop();
    Start({.uiBoard = 1}); // automatic, and on the machine's clock
    static std::vector<uint8_t> orders;
    orders.clear();
    PLT_COMP obedient = component;
    // The order to start work is answered and sets timer 2, which calls PLT_Stop after 30 ms. That
    // brings the order to stop work, whose answer waits 60 ms for timer 1. The loop must go on
    // through this time, or the answer and "destruct" would not come.
    obedient.pfnMsgProc = [](DMS_MSG *msg, CFG_LOCAL_DATA *) {
        uint64_t timer;
        if (DMS_MsgRecvIidGet(msg) == 3)
            return At<uint32_t>(msg, 16) == 1 ? HAF_SendStopWorkRsp(Cid, 0) : (PLT_Stop(), 0u);
        orders.push_back(msg->ucMsgType);
        if (msg->ucMsgType == PLT_HA_START_WORK) {
            HAF_SendStartWorkRsp(Cid, 0);
            return QEB_ReltmrMsgStart(&timer, Cid, 30, 2, 0, nullptr, 0);
        }
        return QEB_ReltmrMsgStart(&timer, Cid, 60, 1, 0, nullptr, 0); // the answer takes a while
    };
    ASSERT_EQ(0u, PLT_HostComp(&obedient));
    EXPECT_EQ(0, PLT_Run()); // a timer ends it
    EXPECT_EQ((std::vector<uint8_t>{PLT_HA_START_WORK, PLT_HA_STOP_WORK}), orders);
    EXPECT_EQ("destruct", Component::calls.back());
}

TEST_F(RuntimeTest, PartnersAreReportedToThoseWhoWatchThem)
{
    using Status = std::array<uint32_t, 3>;
    constexpr uint32_t ecm = 0x80CC0001;
    Partner other;
    std::vector<Status> seen;
    agent.onMessage = [&](DMS_MSG *msg) {
        HAF_PARTNER_INFO info;
        ASSERT_EQ(0u, HAF_GetPartnerInfo(msg, &info));
        seen.push_back({info.hSlaveId, info.uiStatus, info.uiCause});
    };
    const uint32_t watched[] = {0, ecm, partner};
    // The partner that is already there is reported at once as status 0, while the absent one is
    // not reported until it joins. Status 1 means gone, with cause 0 or 4 after the flag false or
    // true of PLT_RemovePeer. The joining after HAF_UnSubscribe adds nothing.
    ASSERT_EQ(0u, HAF_Subscribe(partner, 2, 3, watched));
    PLT_AddPeer(PLT_TYPE_ECM, 1, Partner::Handle, &other);
    PLT_RemovePeer(ecm, false);
    PLT_AddPeer(PLT_TYPE_ECM, 1, Partner::Handle, &other);
    PLT_RemovePeer(ecm, true);
    HAF_UnSubscribe(partner, 2, 3, watched);
    PLT_AddPeer(PLT_TYPE_ECM, 1, Partner::Handle, &other);
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_EQ((std::vector<Status>{{partner, 0, 0}, {ecm, 0, 0}, {ecm, 1, 0}, {ecm, 0, 0}, {ecm, 1, 4}}), seen);
}

TEST_F(RuntimeTest, DirectoryAnswersFromTheDeploymentList)
{
    uint32_t id = 1;
    EXPECT_EQ(0u, CMF_GetPIDByLR(PLT_TYPE_ECM, 0, 0, &id));
    EXPECT_EQ(0x80CC0001u, id);
    // An unknown type is no error here: the call succeeds and sets the identifier to 0.
    // CMF_GetBasicCidByCType below fails for the same type, so callers must check differently.
    EXPECT_EQ(0u, CMF_GetPIDByLR(999, 0, 0, &id));
    EXPECT_EQ(0u, id);
    EXPECT_EQ(0u, CMF_GetBasicCidByCType(PLT_TYPE_CFG, 2, 0, &id));
    EXPECT_EQ(0x80CB0201u, id);
    EXPECT_EQ(0u, CMF_GetLocationCIDByVR(PLT_TYPE_CFG, 0, 5, &id));
    EXPECT_EQ(Cid, id);
    EXPECT_EQ(0u, CFG_GetLocCidByPid(Pid, 2, &id));
    EXPECT_EQ(Cid, id);
    EXPECT_EQ(0x202A0056u, CMF_GetBasicCidByCType(999, 0, 0, &id));

    QEB_COMP_INS ins{};
    EXPECT_EQ(0u, CMF_QueryCompInsByLrAndCid(0, 0, 0x80CB0201, &ins));
    EXPECT_EQ(2u, ins.uiBoard);
    EXPECT_EQ(1u, ins.uiRole);
    EXPECT_EQ(Pid, ins.uiPid);

    PLT_Deploy(PLT_TYPE_ECM, 2, 0, 0);
    uint32_t *list = nullptr, num = 0;
    EXPECT_EQ(0u, CFG_GetParallelByCompType(PLT_TYPE_ECM, &list, &num, nullptr));
    ASSERT_EQ(2u, num);
    EXPECT_EQ(0x80CC0002u, list[1]);
    // The list is allocated for the caller, who has to free it.
    free(list);
}

// Takes its result from the end of the vector, so the lists below read from right to left. There
// must be one entry for each step that runs, as back() needs a vector that is not empty.
uint32_t Step(void *, void *context)
{
    auto &results = *static_cast<std::vector<uint32_t> *>(context);
    uint32_t result = results.back();
    results.pop_back();
    return result;
}

TEST(Workflow, FollowsItsTableAndWaitsForInputs)
{
    // Input 11 starts at step 1. Result 0 leads from step 1 to step 2 and from there to 400, the
    // end, so {0, 0} ends in one run. Result 12 suspends the flow at step 1, and input 50 then
    // leads on to step 2.
    const WFLOW_STEP steps[] = {{1, Step, {{1, 0, 2}, {2, 50, 2}}}, {2, Step, {{1, 0, 400}}}};
    const WFLOW_TBL table{11, 1, 400, 2, steps};
    void *pattern = WFlowTmpltCreate(nullptr, &table), *flow = WFlowCreate(pattern);
    std::vector<uint32_t> results; // taken from the end

    EXPECT_EQ(WFLOW_FAILED, WFlowRun(flow, 50, &results)); // stands nowhere
    results = {0, 0};
    EXPECT_EQ(WFLOW_ENDED, WFlowRun(flow, 11, &results));
    results = {12};
    EXPECT_EQ(WFLOW_SUSPENDED, WFlowRun(flow, 11, &results));
    EXPECT_EQ(WFLOW_FAILED, WFlowRun(flow, 51, &results)); // not what it waits for: it goes on waiting
    results = {0};
    EXPECT_EQ(WFLOW_ENDED, WFlowRun(flow, 50, &results));
    // The two runs with 11 use up both 12s. Input 50 then runs step 2, whose 9 fits no row and
    // fails the flow. The last 50 fails without running a step, since no result is left to take.
    results = {9, 12, 12};
    EXPECT_EQ(WFLOW_SUSPENDED, WFlowRun(flow, 11, &results));
    EXPECT_EQ(WFLOW_SUSPENDED, WFlowRun(flow, 11, &results)); // a left-over flow starts anew
    EXPECT_EQ(WFLOW_FAILED, WFlowRun(flow, 50, &results));
    EXPECT_EQ(WFLOW_FAILED, WFlowRun(flow, 50, &results));
    WFlowDestory(flow);
    WFlowTmpltDestory(pattern);
}

} // namespace
