// Inner actions that come too fast are held back, counted by class, and let go in their order.
#include "frame/queue/inner_action_queue.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/queue_inspection.h"
#include "query/inner/inner_maintenance.h"
#include "tests/fixture/component.h"

namespace
{

// Inner actions are put into their holding queue and released by calling the scheduler by hand.
// The component's receive function is replaced by one that notes each transaction number in ran,
// so the order of release can be read there. Held asks for the count of a class, and Crowd fills
// the ordinary wait queue, whose length decides whether held actions may go. The remaining tests
// cover the counts and times of running actions, and what a queued action means for its peer and
// its session.
class InnerAction : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        AddSession(40);
        lr = pstLocal->uiLrID;
        CFG_ECMSLT_Init(CID, nullptr, pstLocal);
        pstLocal->CompRecv = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *) {
            ran += std::to_string(MsgTransNo(pstMsg)) + " ";
            return 0u;
        };
        // Shared by all tests of the class, so it must be emptied for each.
        ran.clear();
    }
    Msg Action(uint32_t uiClassId, uint32_t uiTransNo, uint16_t usOpCode = 11)
    {
        Msg msg(CFG_MsgCreate(0x80970001, 44));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
        msg->ucMsgType = 1;
        // The head wants the number big-endian; the replaced receive function reads it back
        // through MsgTransNo.
        msg->uiTransNoBe = __builtin_bswap32(uiTransNo);
        CMF_SetSessionID(msg.get(), 40);
        const uint32_t uiRec = 1;
        CMF_AddAtom(msg.get(), usOpCode, uiClassId, sizeof(uiRec), &uiRec, 1);
        return msg;
    }
    void Hold(uint32_t uiClassId, uint32_t uiTransNo)
    {
        EXPECT_EQ(CFG_InsertInnerActMsgQueue(Action(uiClassId, uiTransNo).get(), lr, 0, uiClassId, pstLocal), CFG_OK);
    }
    uint16_t Held(uint32_t uiClassId) { return CFG_GetInnerActQueClassNum(nullptr, lr, 0, uiClassId, pstLocal); }
    void Crowd(uint32_t uiNum) // the wait queue
    {
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        // Goes by the count of the queue itself, so it adds only what is missing. If the insertion
        // did not raise the count, this would not end.
        while (CFG_GetWaitQueMsgCount(lr, 0, pstLocal) < uiNum)
            CFG_InsertAppMsg2Queue(Action(1, 0).get(), pstLocal, pstDomain->WaitQID, 1000, 0, &pstContext);
    }

    // Static, because the receive function is a lambda without captures and cannot reach a member
    // of the test object.
    static inline std::string ran;
    uint32_t lr = 0;
};

TEST_F(InnerAction, RunInTheirOrderWhileThereIsRoom)
{
    // Classes 5 and 1005 alternate, so releasing them class by class would give 1 3 2 and not 1 2
    // 3.
    Hold(5, 1);
    Hold(1005, 2);
    Hold(5, 3);
    EXPECT_EQ(Held(5), 2);
    EXPECT_EQ(Held(1005), 1) << "the same bucket, another class";
    // With 50 messages waiting there is no room and nothing runs. Taking out one, which leaves 49,
    // is enough.
    Crowd(50);
    CFG_ScheduleInnerActWaitQueue(pstLocal);
    EXPECT_EQ(ran, "");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_GetFirstMsgContextFromQueue(pstDomain->WaitQID, pstLocal, &pstContext);
    CFG_DeleteMsgFromQueueByContext(pstDomain->WaitQID, pstContext, pstLocal);
    // One round more than there are actions: the last must neither fail nor run something twice.
    for (int n = 0; n < 4; ++n)
        CFG_ScheduleInnerActWaitQueue(pstLocal);
    EXPECT_EQ(ran, "1 2 3 ");
    EXPECT_EQ(Held(5) + Held(1005), 0);
}

TEST_F(InnerAction, AreCountedWhileTheyRun)
{
    Msg action = Action(5, 1), other = Action(6, 1);
    // The same action counts twice and the other once, so class 5 stands at 2 and the total at 3.
    for (DMS_MSG *pstMsg : {action.get(), action.get(), other.get()})
        CFG_AddWaitQueueCount(pstMsg, lr, 0, pstLocal);
    EXPECT_EQ(CFG_GetWaitQueInnerActNum(lr, 0, pstLocal), 3u);
    CFG_DeleteWaitQueueCount(action.get(), 40, pstLocal);
    EXPECT_EQ(CFG_GetWaitQueueClassNum(nullptr, lr, 0, 5, pstLocal), 1);
    CFG_DeleteWaitQueueCount(action.get(), 40, pstLocal);
    // Class 5 is already at 0 here. The extra removal must not wrap its count round or take from
    // class 6, whose 1 is the total that remains.
    CFG_DeleteWaitQueueCount(action.get(), 40, pstLocal);
    EXPECT_EQ(CFG_GetWaitQueInnerActNum(lr, 0, pstLocal), 1u);

    // A count that was left behind would keep its class waiting: it goes with the next tick.
    CFG_AddInnerActWaitQueueCount(nullptr, lr, 0, 7, pstLocal);
    // The count for class 7 was added without an action behind it, which is how the tick knows
    // that it is left over.
    CFG_MaintainingInnerActMsg(nullptr, pstLocal);
    EXPECT_EQ(Held(7), 0);
}

TEST_F(InnerAction, TheirTimesAreAddedUp)
{
    CFG_INNER_MTN_CTX stCtx{.uiClassId = 5, .uiSender = 9};
    // The clock is moved by hand, so the times are exact: 1000 + 3000 = 4000 in two runs, 2000 on
    // average.
    for (uint32_t uiMs : {1000, 3000}) {
        CFG_SetInnerActMsgStartTime(&stCtx, pstLocal);
        PLT_ClockMove(uiMs);
        CFG_StatisticInnerActMsgTime(&stCtx, pstLocal);
    }
    const CFG_INNERACT_DBG_NODE *pstNode = CFG_FindInnerActDugNode(9, 5, pstLocal);
    ASSERT_NE(pstNode, nullptr);
    EXPECT_EQ(pstNode->uiTotalMs, 4000u);
    EXPECT_EQ(pstNode->uiAverageMs, 2000u);
    // The tick also drops the collected times, so pstNode must not be used after it.
    CFG_MaintainingInnerActMsg(nullptr, pstLocal);
    EXPECT_EQ(CFG_FindInnerActDugNode(9, 5, pstLocal), nullptr);
}

TEST_F(InnerAction, OnlyActionsAreKeptWithTheirPeer)
{
    uint8_t ucType = 0;
    // The default operation code 11 is seen as an action and reported as such in ucType. The same
    // class with code 1 is not supported.
    EXPECT_TRUE(CFG_IsMidReqSupport(Action(5, 1).get(), &ucType, pstLocal));
    EXPECT_EQ(ucType, CFG_CFGI_ACTION);
    EXPECT_FALSE(CFG_IsMidReqSupport(Action(5, 1, 1).get(), &ucType, pstLocal));
}

TEST_F(InnerAction, ASaveKeepsItsSession)
{
    auto Queue = [&](uint16_t usSessionId, uint32_t uiClassId) {
        Msg msg(CFG_MsgCreate(0x80CA0001, 60));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CfgiHead(msg.get())->ucMsgType = CFG_CFGI_ACTION;
        CfgiHead(msg.get())->usSessionId = usSessionId;
        // The class stands at byte 44, four bytes behind the head of 40.
        memcpy(reinterpret_cast<uint8_t *>(msg.get()) + 44, &uiClassId, 4);
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        EXPECT_EQ(CFG_Insert2Queue(msg.get(), pstLocal, pstDomain->WaitQID, 1000, &pstContext), CFG_OK);
    };
    AddSession(41);
    Queue(40, 0x12345678);
    Queue(41, 0x09BF6171);
    // Both sessions have one action waiting and differ only in its class. It is therefore the
    // class that holds a session, and the one waiting for 41 does not hold 40.
    EXPECT_FALSE(CFG_IsActBlockDelSessionInWaitQue4Session(40, pstLocal));
    EXPECT_TRUE(CFG_IsActBlockDelSessionInWaitQue4Session(41, pstLocal));
}

} // namespace
