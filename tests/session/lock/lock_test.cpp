// Who gets a configuration lock, who waits for it, and who is refused.
#include "frame/queue/queue_schedule.h"
#include "tests/session/lock_fixture.h"

namespace
{

// These tests ask for locks as the sessions ANNA, BERT and CARL and compare each result with the
// counters and lists in the domain's lock block. Requests go through the fixture's Read, Write and
// Take, or through WriteByMessage, which also hands over a message that can be queued when the
// lock is refused. Scheduling mode, session type, script lock and user lock are written straight
// into the shared blocks before the call under test. Loops that take locks give them back before
// the next row, because a leftover lock would change its result.
class Lock : public LockTest
{
protected:
    // The session number in the header matters later: the receiver of a queued request reads it
    // back to learn for whom it must lock.
    Msg Request(uint16_t usSessionId)
    {
        Msg msg(CFG_MsgCreate(0x80CA0001, 60));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CfgiHead(msg.get())->ucMsgType = CFG_CFGI_COMMIT;
        CfgiHead(msg.get())->usSessionId = usSessionId;
        CfgiHead(msg.get())->usDataLen = 20;
        return msg;
    }
    // CFG_SetLockEvent fills in the session, the event and the relock flag; only the wish to wait
    // is added by hand. The temporary message lives until the end of the return statement, so the
    // queue needs its own hold on a request that waits.
    uint32_t WriteByMessage(uint16_t usId)
    {
        CFG_LOCK_REQ stReq{};
        CFG_SetLockEvent(usId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal);
        stReq.IsWait = 1;
        return CFG_LockRDB(pstLocal->uiLrID, 0, &stReq, Request(usId).get(), pstLocal);
    }
};

TEST_F(Lock, ReadersShareAndAWriterIsAlone)
{
    EXPECT_EQ(Read(ANNA), CFG_OK);
    EXPECT_EQ(Read(BERT), CFG_OK);
    EXPECT_EQ(Read(BERT), CFG_OK) << "held already";
    // Three reads were granted, but the count is of sessions: ANNA and BERT make 2.
    EXPECT_EQ(Cb().usShareNum, 2);
    EXPECT_EQ(Write(BERT), CFG_ERR_SYSTEM_LOCKED) << "a reader does not become a writer";
    EXPECT_EQ(Write(CARL), CFG_ERR_SYSTEM_LOCKED);
    Unlock(ANNA);
    Unlock(BERT);
    EXPECT_EQ(Write(CARL), CFG_OK);
    EXPECT_EQ(Read(ANNA), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(Write(ANNA), CFG_ERR_SYSTEM_LOCKED);
    // The same request was refused one line earlier. The relock flag lets it in beside CARL, so
    // usExclusiveNum can exceed 1 and must not be treated as a yes-or-no value.
    EXPECT_EQ(Write(ANNA, {.relock = 1}), CFG_OK);
    EXPECT_EQ(Cb().usExclusiveNum, 2);
    Unlock(ANNA);
    Unlock(CARL);
    EXPECT_EQ(Cb().stLockList.uiCount, 0u);
}

TEST_F(Lock, AWaitingWriterHoldsNewReadersBack)
{
    struct Case {
        uint32_t mode;
        // The expected results of BERT's read beside ANNA's, of the same read once CARL waits to
        // write, and of a relock read by a fourth session at that point.
        uint32_t second, afterWriter, relock;
    } cases[] = {
        {0, CFG_OK, CFG_ERR_SYSTEM_LOCKED, CFG_OK},
        {CFG_SCH_READ_FIRST, CFG_OK, CFG_OK, CFG_OK},
        {CFG_SCH_WRITE_FIRST, CFG_ERR_SYSTEM_LOCKED, CFG_ERR_SYSTEM_LOCKED, CFG_ERR_SYSTEM_LOCKED},
    };
    // BERT may hold a shared lock by the time the relock is tried, and a holder's repeated read is
    // granted anyway. Only a session without a lock shows what the flag does.
    AddSession(43);
    for (const Case &c : cases) {
        pstLocal->enSchMode = c.mode;
        EXPECT_EQ(Read(ANNA), CFG_OK);
        EXPECT_EQ(Read(BERT), c.second) << c.mode;
        // BERT must hold nothing before the second try, or that read would succeed as a repeated
        // one in any mode. In the write-first row he was refused, and this releases nothing.
        Unlock(BERT);
        // A refusal looks the same with or without waiting. In mode 0 the difference shows in the
        // next read: BERT was let in before CARL waited and is refused afterwards.
        EXPECT_EQ(Write(CARL, {.wait = 1}), CFG_ERR_SYSTEM_LOCKED);
        EXPECT_EQ(Read(BERT), c.afterWriter) << c.mode;
        EXPECT_EQ(Read(43, {.relock = 1}), c.relock) << c.mode;
        CFG_DestroyLock(pstDomain, pstLocal);
    }
}

// A lock taken with the trans flag survives four of the unlock modes, and CFG_UNLOCK_TRANS alone
// ends it here. BERT's write at the end succeeds only because ANNA's lock has really gone.
TEST_F(Lock, ATransactionKeepsItsLockUntilItEnds)
{
    EXPECT_EQ(Write(ANNA, {.trans = 1}), CFG_OK);
    for (uint32_t uiMode : {CFG_UNLOCK_PLAIN, CFG_UNLOCK_END, CFG_UNLOCK_TIMEOUT, CFG_UNLOCK_TOO_LONG}) {
        Unlock(ANNA, uiMode);
        EXPECT_TRUE(CFG_IsThisSsnLocked(&Cb(), ANNA)) << uiMode;
    }
    Unlock(ANNA, CFG_UNLOCK_TRANS);
    EXPECT_EQ(Write(BERT), CFG_OK);
}

TEST_F(Lock, ThePurposeOfASessionDecidesTheEvent)
{
    struct Case {
        // Goes into ucTransType as bits. 0x06 sets the bits of both the 0x02 and the 0x04 row, yet
        // an edit then becomes CFG_ERR_IS_COMMIT without relock, which is the outcome of neither.
        uint8_t kind;
        uint32_t evt, becomes;
        uint8_t relock;
    } cases[] = {
        {0x00, CFG_LOCKEVT_EDIT_CONFIG, CFG_LOCKEVT_EDIT_CONFIG, 0},
        {0x81, CFG_LOCKEVT_EDIT_CONFIG, CFG_ERR_IS_INNER_CONFIG, 0},
        {0x04, CFG_ERR_IS_COMMIT, CFG_LOCKEVT_PROTOCOL, 0},
        {0x02, CFG_ERR_IS_COMMIT, CFG_ERR_IS_SYN_CONFIG, 1},
        {0x10, CFG_ERR_IS_COMMIT, CFG_ERR_IS_ISSU, 1},
        {0x06, CFG_LOCKEVT_EDIT_CONFIG, CFG_ERR_IS_COMMIT, 0},
    };
    for (const Case &c : cases) {
        DEP_GetSessionCB(ANNA)->ucTransType = c.kind;
        // A fresh request for each row keeps the relock flag set by the 0x10 row from leaking into
        // the last one, which expects 0.
        CFG_LOCK_REQ stReq{};
        EXPECT_EQ(CFG_SetLockEvent(ANNA, CFG_LOCK_EXCLUSIVE, c.evt, &stReq, pstLocal), CFG_OK);
        EXPECT_EQ(stReq.Evt, c.becomes) << int(c.kind);
        EXPECT_EQ(stReq.IsReLock, c.relock) << int(c.kind);
        EXPECT_EQ(stReq.SsnID, ANNA) << "or nobody could unlock";
    }
}

TEST_F(Lock, OthersRespectAUserLock)
{
    // Sessions 3 and 5 get the same type. They differ only in number, and still 3 is refused and 5
    // admitted when the lock's means is 4.
    AddSession(3)->uiType = CFG_SSN_TYPE_RESERVED | 2;
    AddSession(5)->uiType = CFG_SSN_TYPE_RESERVED | 2;
    struct Case {
        const char *what;
        uint16_t session;
        uint32_t evt;
        uint8_t means, type;
        // The flag 0x1000 opens the way for BERT's edit but changes nothing for session 3.
        uint32_t flags, result;
    } cases[] = {
        {"a reader", BERT, CFG_ERR_IS_SAVE, 1, CFG_LOCK_SHARED, 0, CFG_OK},
        {"the holder", ANNA, CFG_LOCKEVT_EDIT_CONFIG, 1, CFG_LOCK_EXCLUSIVE, 0, CFG_OK},
        {"an edit", BERT, CFG_LOCKEVT_EDIT_CONFIG, 1, CFG_LOCK_EXCLUSIVE, 0, CFG_ERR_OTHER_USER_LOCK},
        {"a commit", BERT, CFG_ERR_IS_COMMIT, 1, CFG_LOCK_EXCLUSIVE, 0, CFG_OK},
        {"inner work", 3, CFG_LOCKEVT_EDIT_CONFIG, 1, CFG_LOCK_EXCLUSIVE, 0, CFG_OK},
        {"inner work, a script's lock", 3, CFG_LOCKEVT_EDIT_CONFIG, 4, CFG_LOCK_EXCLUSIVE, 0, CFG_ERR_OTHER_USER_LOCK},
        {"the same with force", 3, CFG_LOCKEVT_EDIT_CONFIG, 4, CFG_LOCK_EXCLUSIVE, 0x1000, CFG_ERR_OTHER_USER_LOCK},
        {"other inner work", 5, CFG_LOCKEVT_EDIT_CONFIG, 4, CFG_LOCK_EXCLUSIVE, 0, CFG_OK},
        {"force", BERT, CFG_LOCKEVT_EDIT_CONFIG, 4, CFG_LOCK_EXCLUSIVE, 0x1000, CFG_OK},
    };
    for (const Case &c : cases) {
        Cb().usLockRDBSsnID = ANNA;
        Cb().ucUserLockMeans = c.means;
        DEP_GetSessionCB(c.session)->uiSsnFlags = c.flags;
        EXPECT_EQ(Take(c.session, c.type, c.evt, {}), c.result) << c.what;
        // The last row sets the force flag on BERT, who also makes the request after the loop.
        // Without this reset that request could pass for the wrong reason.
        DEP_GetSessionCB(c.session)->uiSsnFlags = 0;
        CFG_DestroyLock(pstDomain, pstLocal);
    }
    // The end of a trial must not wait for the lock that the trial's own session holds.
    Cb().usLockRDBSsnID = ANNA;
    pstLocal->stTestrun.stShared.enTestrunState = CFG_TESTRUN_RUNNING;
    pstLocal->stTestrun.stShared.usSessionId = ANNA;
    EXPECT_EQ(Take(BERT, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_TESTRUN_ABORT, {}), CFG_OK);
    // The lock is granted for the abort but recorded as a rollback, so code that looks for the
    // holder's event must expect CFG_ERR_IS_ROLLBACK.
    EXPECT_EQ(CFG_GetSessionLock(pstLocal->uiLrID, 0, BERT, pstLocal)->LockEvt, CFG_ERR_IS_ROLLBACK);
}

// Type 1 keeps out readers and writers, type 2 only writers, type 3 nobody. ANNA, whose session
// the script lock names, may write under each type, and her Unlock also ends the script lock:
// BERT's next write succeeds although the test has not cleared stScriptLock.
TEST_F(Lock, AScriptKeepsOthersOutUntilItsSessionUnlocks)
{
    for (uint8_t ucType : {1, 2, 3}) {
        pstLocal->stScriptLock = {.uiTransId = 7, .usSsnId = ANNA, .ucLockFlag = 1, .ucScriptLockType = ucType};
        EXPECT_EQ(Read(BERT), ucType == 1 ? CFG_ERR_IS_LOCK_CONFIG : CFG_OK);
        // Under types 2 and 3 BERT now holds a shared lock. Kept, it would refuse his own write
        // with CFG_ERR_SYSTEM_LOCKED and hide the script's answer.
        Unlock(BERT);
        EXPECT_EQ(Write(BERT), ucType <= 2 ? CFG_ERR_IS_LOCK_CONFIG : CFG_OK);
        Unlock(BERT);
        EXPECT_EQ(Write(ANNA), CFG_OK);
        Unlock(ANNA);
        EXPECT_EQ(Write(BERT), CFG_OK);
        Unlock(BERT);
    }
    pstLocal->stScriptLock.ucScriptLockType = 1;
    EXPECT_EQ(Write(BERT), CFG_OK) << "a type without a session locks nobody out";
}

TEST_F(Lock, SystemsAndTheirVirtualSystemsExcludeEachOther)
{
    pstLocal->uiVsMode = 1;
    CFG_VR_CTRL_CB *pstOne = AddDomain(1, 1);
    AddDomain(2, 1);
    EXPECT_EQ(Write(ANNA, {.vr = 1}), CFG_OK);
    EXPECT_EQ(Write(BERT, {.vr = 2}), CFG_OK) << "virtual systems do not meet";
    EXPECT_EQ(Write(CARL), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(Read(CARL), CFG_ERR_SYSTEM_LOCKED);
    Unlock(ANNA, 0, 1);
    Unlock(BERT, 0, 2);
    EXPECT_EQ(Write(CARL), CFG_OK);
    EXPECT_EQ(Write(ANNA, {.vr = 1}), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(Read(ANNA, {.vr = 1}), CFG_ERR_SYSTEM_LOCKED);
    Unlock(CARL);

    // A user lock in the other domain is answered with CFG_ERR_SYSTEM_BUSY, unlike the
    // CFG_ERR_SYSTEM_LOCKED that an ordinary lock gave above. The rule is then tried in the
    // opposite direction.
    pstOne->stCfgLock.usLockRDBSsnID = ANNA;
    EXPECT_EQ(Write(CARL), CFG_ERR_SYSTEM_BUSY);
    pstOne->stCfgLock.usLockRDBSsnID = CFG_SESSION_NONE;
    Cb().usLockRDBSsnID = CARL;
    EXPECT_EQ(Write(ANNA, {.vr = 1}), CFG_ERR_SYSTEM_BUSY);
}

TEST_F(Lock, ARefusedRequestWaitsOnlyWhereWaitingIsAllowed)
{
    struct Case {
        const char *what;
        uint16_t agent;
        uint32_t schMode, type;
        uint8_t waitMode;
        uint16_t waitTime;
        // The time limit of the queued request; 0 stands for a request that was not queued at all.
        // uiTimeoutLen is in milliseconds, so 90 seconds are stored as 90000.
        uint32_t result, seconds;
    } cases[] = {
        {"a user", CFG_AGENT_CLI, 0, 0, 0, 0, CFG_ERR_SYSTEM_BUSY, 0},
        {"a user where all wait", CFG_AGENT_CLI, 1, 0, 0, 0, CFG_ERR_SYSTEM_LOCKED, 3600},
        {"network management", CFG_AGENT_SNMP, 0, 0, 0, 0, CFG_ERR_SYSTEM_LOCKED, 60},
        {"the system", CFG_AGENT_SYSTEM, 0, CFG_SSN_TYPE_TEMPORARY, 0, 0, CFG_ERR_SYSTEM_LOCKED, 3600},
        {"inner configuration", CFG_AGENT_SYSTEM, 0, CFG_SSN_TYPE_TEMPORARY, 3, 90, CFG_ERR_SYSTEM_LOCKED, 90},
    };
    for (const Case &c : cases) {
        EXPECT_EQ(Write(ANNA), CFG_OK);
        CFG_SESSION_CB *pstBert = DEP_GetSessionCB(BERT);
        pstBert->usAgentType = c.agent;
        pstBert->uiType = c.type;
        pstBert->ucWaitMode = c.waitMode;
        pstBert->usWaitTime = c.waitTime;
        pstLocal->ConfigSchMode = c.schMode;
        EXPECT_EQ(WriteByMessage(BERT), c.result) << c.what;
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        CFG_GetFirstMsgContextFromQueue(pstDomain->MsgExQID, pstLocal, &pstContext);
        EXPECT_EQ(pstContext ? pstContext->stTimerPara.uiTimeoutLen / 1000 : 0, c.seconds) << c.what;
        // Left in the queue, this context would be the first one found in the next row, which
        // would then check the wrong time limit.
        if (pstContext)
            CFG_DeleteMsgFromQueueByContext(pstDomain->MsgExQID, pstContext, pstLocal);
        Unlock(ANNA);
    }
}

TEST_F(Lock, TheLockIsHandedOnInTheOrderOfWaiting)
{
    // The receiver is a lambda without captures, so it can reach the string only because that is
    // static. Being static, it must be cleared in case the test runs again in the same process.
    static std::string got;
    got.clear();
    pstLocal->ConfigSchMode = 1;
    pstLocal->CompRecv = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
        uint16_t usId = CfgiHead(pstMsg)->usSessionId;
        CFG_LOCK_REQ stReq{.SsnID = usId, .Type = CFG_LOCK_EXCLUSIVE, .Evt = CFG_ERR_IS_COMMIT, .IsWait = 1};
        uint32_t uiRet = CFG_LockRDB(pstLocal->uiLrID, 0, &stReq, pstMsg, pstLocal);
        got += std::to_string(usId) + (uiRet ? "- " : "+ ");
        return 0u;
    };
    EXPECT_EQ(Write(ANNA), CFG_OK);
    EXPECT_EQ(WriteByMessage(BERT), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(WriteByMessage(CARL), CFG_ERR_SYSTEM_LOCKED);
    CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
    EXPECT_EQ(got, "");
    for (uint16_t usId : {ANNA, BERT, CARL}) {
        Unlock(usId);
        CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
        // After ANNA's unlock BERT gets the lock, and further runs must leave CARL waiting. Had
        // CARL been tried while BERT held it, the text would contain "42-".
        CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
    }
    EXPECT_EQ(got, "41+ 42+ ");
    EXPECT_EQ(Cb().stLockList.uiCount, 0u);
}

TEST_F(Lock, LackOfMemoryLeavesNothingHalfLocked)
{
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(Write(ANNA), CFG_ERR_MALLOC_FAILED);
    // Failure is switched off before the checks, so that BERT's write tests the state left behind
    // and not another failed allocation.
    PLT_FailNext(PLT_FAIL_ALLOC, 0);
    EXPECT_EQ(Cb().usExclusiveNum, 0);
    EXPECT_EQ(Write(BERT), CFG_OK);
}

} // namespace
