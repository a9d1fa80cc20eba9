// Messages that wait: their copies, contexts and queues, and when they run again.
#include <array>

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/queue/queue_schedule.h"
#include "tests/fixture/component.h"

namespace
{

// Builds requests by hand, puts copies of them into the domain's wait queues and lets the
// schedulers run them again. A replayed request ends up in the receive handler that SetUp
// installs, which notes its session in replayed and answers with 0 or with what onReplay returns.
// Waiting shows what is still queued, by transaction number, so a test compares what ran with what
// stayed. Lock and Unlock edit the domain's lock list and counters directly, without a session
// that really takes a lock. The record and the hook are static, so SetUp has to reset them before
// each test.
class Queue : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        AddSession(40);
        AddSession(41);
        // The handler captures nothing, so what it records and what it calls must be reachable as
        // static members. Its return value is the result that the replayed request gets.
        pstLocal->CompRecv = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *) {
            replayed += std::to_string(CfgiHead(pstMsg)->usSessionId) + " ";
            return onReplay ? onReplay() : 0u;
        };
        replayed.clear();
        onReplay = nullptr;
    }

    // Sessions 40 and 41 are known to the fixture. Two calls with the same arguments give messages
    // that CFG_MsgCmp takes as equal, which the comparison test relies on.
    Msg Request(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiSender = 0x80970001, uint32_t uiLen = 60)
    {
        Msg msg(CFG_MsgCreate(uiSender, uiLen));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(msg.get());
        pstHead->ucMsgType = CFG_CFGI_COMMIT;
        // The header carries the number byte-swapped, while a wait context holds it in host order:
        // a request parked with 1 is read back by Waiting as "1 ".
        pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
        pstHead->usSessionId = usSessionId;
        pstHead->usDataLen = uiLen - sizeof(CFG_CFGI_MSG_HDR);
        return msg;
    }

    // The message is a temporary that dies at the end of the insert statement, so what waits in
    // the queue has to be a copy. The returned context still belongs to the queue and is gone once
    // the request has run or been deleted.
    CFG_WAIT_MSG_BUF *Park(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo)
    {
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        EXPECT_EQ(CFG_Insert2Queue(Request(usSessionId, uiTransNo).get(), pstLocal, usQueueId, 1000, &pstContext),
                  CFG_OK);
        return pstContext;
    }

    // Lists the numbers from the head of the queue to its tail, each followed by a blank, so an
    // empty queue gives an empty string.
    std::string Waiting(uint16_t usQueueId)
    {
        std::string ids;
        for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
            ids += std::to_string(stContext.uiTransNo) + " ";
        return ids;
    }

    // There is a single node for the lock, so Unlock must come before the next Lock and before the
    // test ends, or the domain's list would point into a dead fixture. A type other than 0 counts
    // as exclusive.
    void Lock(uint16_t usSessionId, uint8_t ucType, uint8_t ucTrans)
    {
        // Assigning the whole structure also resets the fields that are not named, so no list
        // links of an earlier lock remain.
        stLock = {.SessionID = usSessionId, .LockType = ucType, .IsTransLock = ucTrans};
        CFG_LOCK_CB &stCb = pstDomain->stCfgLock;
        PLT_ListAddTail(&stCb.stLockList, &stLock.stNode);
        (ucType ? stCb.usExclusiveNum : stCb.usShareNum)++;
    }
    void Unlock()
    {
        CFG_LOCK_CB &stCb = pstDomain->stCfgLock;
        PLT_ListRemove(&stCb.stLockList, &stLock.stNode);
        // Both counters go to zero instead of down by one, which fits only while the fixture's
        // lock is the single one in the list.
        stCb.usExclusiveNum = stCb.usShareNum = 0;
    }

    static inline std::string replayed;
    static inline std::function<uint32_t()> onReplay;
    CFG_LOCK_NODE stLock{};
};

// Copies once, copies the copy and then turns that back into a plain message, so the origin must
// survive even when the source is itself a copy. The two waiting copies are released with
// CFG_FreeCommMsg, while the last one is owned by Msg.
TEST_F(Queue, CopiesKeepWhereAMessageComesFrom)
{
    Msg msg = Request(40, 7);
    CFG_CommMsgRecvIdSet(msg.get(), 0x1234);
    DMS_MSG *pstCopy = CFG_CopyCommMsg(msg.get(), pstLocal), *pstSecond = CFG_CopyCommMsg(pstCopy, pstLocal);
    Msg back(CFG_CopyRelMsg(pstSecond));
    EXPECT_EQ(CFG_CommMsgRecvIIDGet(pstSecond), 0x0106);
    EXPECT_EQ(CFG_CommMsgSendIdGet(pstSecond), 0x80970001u);
    EXPECT_EQ(CFG_CommMsgRecvIdGet(back.get()), 0x1234u);
    EXPECT_EQ(CFG_MsgCmp(msg.get(), pstSecond, 0, pstLocal), 0u);
    EXPECT_EQ(CFG_MsgCmp(msg.get(), back.get(), 0, pstLocal), 0u);
    CFG_FreeCommMsg(pstCopy, pstLocal);
    CFG_FreeCommMsg(pstSecond, pstLocal);
}

TEST_F(Queue, ComparesOnlyWhatAMessageReallyHolds)
{
    // Each change is made to the second of two equal messages, and result 0 means that they still
    // count as the same. The bits 0xC0 of usTransType do not matter, and the session matters only
    // while ignoreSession is 0. The data row alters byte 59, the last of 60.
    struct Case {
        const char *what;
        std::function<void(DMS_MSG *)> change;
        uint32_t ignoreSession, result;
    } cases[] = {
        {"nothing", [](DMS_MSG *) {}, 0, 0},
        {"flags of the phase", [](DMS_MSG *m) { CfgiHead(m)->usTransType |= 0xC0; }, 0, 0},
        {"session", [](DMS_MSG *m) { CfgiHead(m)->usSessionId = 41; }, 0, 1},
        {"session that does not count", [](DMS_MSG *m) { CfgiHead(m)->usSessionId = 41; }, 1, 0},
        {"transaction", [](DMS_MSG *m) { m->uiTransNoBe = 1; }, 0, 1},
        {"data", [](DMS_MSG *m) { reinterpret_cast<uint8_t *>(m)[59] = 1; }, 0, 1},
        {"sub-interface", [](DMS_MSG *m) { CFG_CommMsgSubIntfSet(m, CFG_SUBINTF_HA); }, 0, 1},
    };
    for (const Case &c : cases) {
        Msg a = Request(40, 7), b = Request(40, 7);
        c.change(b.get());
        EXPECT_EQ(CFG_MsgCmp(a.get(), b.get(), c.ignoreSession, pstLocal), c.result) << c.what;
    }
    // Both claim more data than they have: they must differ, and nothing beyond them be read.
    Msg a = Request(40, 7), b = Request(40, 7);
    // The length is changed before the copies are made, so both copies announce 60000 bytes of
    // data although the message was created with 60 bytes in all. Equal contents are no excuse
    // here: the result is 1.
    CfgiHead(a.get())->usDataLen = CfgiHead(b.get())->usDataLen = 60000;
    DMS_MSG *pstA = CFG_CopyCommMsg(a.get(), pstLocal), *pstB = CFG_CopyCommMsg(b.get(), pstLocal);
    EXPECT_EQ(CFG_MsgCmp(pstA, pstB, 0, pstLocal), 1u);
    CFG_FreeCommMsg(pstA, pstLocal);
    CFG_FreeCommMsg(pstB, pstLocal);
}

// The counter is set one below the first expected number. From 0xFFFFFFFD it gives 0xFFFFFFFE,
// leaves out 0xFFFFFFFF and goes on with 0; from 0xFFFD it gives 0xFFFE and leaves out 0xFFFF. The
// skipped numbers both have their low 16 bits all set.
TEST_F(Queue, NeverHandsOutTheNumberThatMeansNone)
{
    uint32_t uiTransNo = 0;
    for (const std::array<uint32_t, 3> &expected : {std::array{0xFFFFFFFEu, 0u, 1u}, {0xFFFEu, 0x10000u, 0x10001u}}) {
        pstLocal->MsgTrsID = expected[0] - 1;
        for (uint32_t uiExpected : expected) {
            CFG_AllocMsgTransID(pstLocal, &uiTransNo);
            EXPECT_EQ(uiTransNo, uiExpected);
        }
    }
}

TEST_F(Queue, KeepsTheMessagesOfASenderTogether)
{
    uint16_t usQueue = pstDomain->AppQID;
    // The insert function is a generic parameter so that both variants share this code. A failed
    // ASSERT_EQ leaves only the lambda, not the test.
    auto Insert = [&](uint32_t uiSender, uint32_t uiTransNo, auto pfnInsert) {
        Msg msg = Request(40, uiTransNo, uiSender);
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        ASSERT_EQ(pfnInsert(msg.get(), pstLocal, usQueue, 1000, 0, &pstContext), CFG_OK);
    };
    for (uint32_t uiTransNo : {1, 2, 3, 4})
        Insert(uiTransNo == 3 ? 0xB : 0xA, uiTransNo, CFG_InsertAppMsg2Queue);
    // The queue holds 1 and 2 from 0xA, 3 from 0xB and 4 from 0xA. Number 5 from 0xA lands behind
    // 2, not behind 4, and number 6 from 0xB lands at the head, not behind 3. Both fit one rule:
    // the message goes in front of the first context that has another sender.
    Insert(0xA, 5, CFG_InsertAppMsg2QueueBySenderID);
    EXPECT_EQ(Waiting(usQueue), "1 2 5 3 4 ");
    Insert(0xB, 6, CFG_InsertAppMsg2QueueBySenderID);
    EXPECT_EQ(Waiting(usQueue), "6 1 2 5 3 4 ");
}

// A context is found by session and transaction number together, so session 40 with number 2 finds
// nothing although both values occur in the queue.
TEST_F(Queue, FindsMovesAndDeletesContexts)
{
    uint16_t usWait = pstDomain->WaitQID, usCommit = pstDomain->CmtQID;
    CFG_WAIT_MSG_BUF *pstFirst = Park(usWait, 40, 1), *pstFound = nullptr;
    Park(usWait, 41, 2);
    EXPECT_EQ(CFG_GetMsgContext(usWait, 40, 1, pstLocal, &pstFound), CFG_OK);
    EXPECT_EQ(pstFound, pstFirst);
    EXPECT_EQ(CFG_GetMsgContext(usWait, 40, 2, pstLocal, &pstFound), CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
    // Number 179 is accepted as a queue that holds no such context, while CFG_QUEUE_NONE is
    // refused as a queue.
    EXPECT_EQ(CFG_GetMsgContext(179, 40, 2, pstLocal, &pstFound), CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
    EXPECT_EQ(CFG_GetMsgContext(CFG_QUEUE_NONE, 40, 2, pstLocal, &pstFound), CFG_ERR_INVALID_QUEUE_ID);
    // Naming the wrong queue must leave the context where it is, since the move below still needs
    // it.
    EXPECT_EQ(CFG_DeleteMsgFromQueueByContext(usCommit, pstFirst, pstLocal), CFG_ERR_PARA_INVALID);

    // Moving keeps the context itself: the old pointer is still good for deleting it from the new
    // queue.
    EXPECT_EQ(CFG_MoveMsgContext(40, 1, 5000, usWait, usCommit, pstLocal), CFG_OK);
    EXPECT_EQ(Waiting(usWait) + "| " + Waiting(usCommit), "2 | 1 ");
    EXPECT_EQ(CFG_DeleteMsgFromQueueByContext(usCommit, pstFirst, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_DeleteMsgFromQueueByContext(usCommit, pstFirst, pstLocal), CFG_ERR_PARA_INVALID); // gone
    EXPECT_EQ(Waiting(usCommit), "");
}

TEST_F(Queue, LosesNoRequestForLackOfMemory)
{
    uint16_t usQueue = pstDomain->MsgExQID;
    Park(usQueue, 40, 1);
    // Lets the first, second and third allocation fail in turn. An insertion that needs fewer
    // allocations succeeds and is taken out again, so in either case the request parked before
    // must be the only one left.
    for (uint32_t uiNth = 1; uiNth <= 3; ++uiNth) {
        Msg msg = Request(41, 2);
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        PLT_FailNext(PLT_FAIL_ALLOC, uiNth);
        if (CFG_Insert2Queue(msg.get(), pstLocal, usQueue, 1000, &pstContext) == CFG_OK)
            CFG_DeleteMsgFromQueueByContext(usQueue, pstContext, pstLocal);
        // A failure that was ordered but not reached would otherwise strike a later allocation.
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        EXPECT_EQ(Waiting(usQueue), "1 ");
    }
    // The scheduler has to copy the request before running it. When the copy fails, the request
    // stays queued and the next call runs it, once.
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(CFG_ScheduleQueue(usQueue, pstLocal), CFG_ERR_COPY_MSG_FAILED);
    PLT_FailNext(PLT_FAIL_ALLOC, 0);
    EXPECT_EQ(Waiting(usQueue), "1 ");
    EXPECT_EQ(CFG_ScheduleQueue(usQueue, pstLocal), CFG_OK);
    EXPECT_EQ(replayed, "40 ");
}

TEST_F(Queue, RunsWhatTheLocksAllow)
{
    // The columns after the text are the session that holds the lock, its type, whether a
    // transaction holds it, and the sessions expected to run in one call. Session 40 waits for
    // exclusive work, session 41 twice for shared work.
    struct Case {
        const char *what;
        int holder; // 0 none
        uint8_t type, trans;
        const char *runs;
    } cases[] = {
        {"no lock: one exclusive request, then the shared ones", 0, 0, 0, "40 41 41 "},
        {"a shared lock stops exclusive requests only", 5, 0, 0, "41 41 "},
        {"an exclusive lock stops all", 5, 1, 0, ""},
        {"but not the session whose transaction holds it", 40, 1, 1, "40 "},
    };
    for (const Case &c : cases) {
        replayed.clear();
        Park(pstDomain->MsgExQID, 40, 1);
        Park(pstDomain->MsgShQID, 41, 2);
        Park(pstDomain->MsgShQID, 41, 3);
        if (c.holder)
            Lock(c.holder, c.type, c.trans);
        CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
        EXPECT_EQ(replayed, c.runs) << c.what;
        if (c.holder)
            Unlock();
        // With the lock gone, the requests that the case held back are run off, so that the next
        // case starts with empty queues. What they add to replayed is cleared there.
        for (int n = 0; n < 3; ++n)
            CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
    }
}

// The shared lock holds back the exclusive request, and the waiting flag holds back the shared
// one, so the first call runs nothing. After 600000 ms the shared request runs all the same.
TEST_F(Queue, SharedRequestsWaitTenMinutesForAnExclusiveOneAtMost)
{
    Lock(5, 0, 0);
    Park(pstDomain->MsgExQID, 40, 1);
    Park(pstDomain->MsgShQID, 41, 2);
    pstDomain->stCfgLock.uiExclusiveWait = 1;
    // Starts at 1, so that a replay that never happens cannot look like a cleared flag.
    uint32_t uiFlagAtReplay = 1;
    // The comma stores the flag as seen during the replay and still answers 0. The scheduler must
    // lower the flag before the replay and raise it again afterwards, because the exclusive
    // request is still waiting.
    onReplay = [&] { return uiFlagAtReplay = pstDomain->stCfgLock.uiExclusiveWait, 0u; };
    CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
    EXPECT_EQ(replayed, "");
    PLT_ClockMove(10 * 60 * 1000);
    CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
    EXPECT_EQ(replayed, "41 ");
    EXPECT_EQ(uiFlagAtReplay, 0u) << "the lock code would refuse it again";
    EXPECT_EQ(pstDomain->stCfgLock.uiExclusiveWait, 1u);
    Unlock();
}

TEST_F(Queue, AnEditStaysAtTheHeadUntilItsHandlerIsDone)
{
    CFG_WAIT_MSG_BUF *pstContext = Park(pstDomain->EditQID, 40, 1);
    // The handler marks its own context while it runs, so the scheduler can decide about removal
    // only after the handler has returned. The second run does not set the mark and the context
    // goes, so the mark of the first run must not carry over.
    onReplay = [&] { return pstContext->uiKeepInQueue = 1, 0u; };
    CFG_ScheduleEditPipeQueue(pstLocal);
    EXPECT_EQ(Waiting(pstDomain->EditQID), "1 ");
    onReplay = nullptr;
    CFG_ScheduleEditPipeQueue(pstLocal);
    EXPECT_EQ(Waiting(pstDomain->EditQID), "");
    EXPECT_EQ(replayed, "40 40 ");
}

} // namespace
