// Who may configure at all: the lock of the whole system, the lock for one user name, and what
// becomes of an edit's lock.
#include "session/lock/system_lock.h"

#include <optional>

#include "frame/failure.h"
#include "frame/message/message.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "tests/fixture/agents.h"

namespace
{

// Before an edit is let in, several locks can forbid it, and the tests set each one and ask the
// judging functions what they make of it. The system lock and the "user_lock" entry are checked
// through Edit, which sends a request into CFG_ConfigOnLockSystem, while the name lock has its own
// check by session. Anna and bert are logged in under different user names, since the name lock
// tells them apart by that. The last test follows an edit's lock through the edit policy to its
// release.
class SystemLock : public SessionTest
{
protected:
    void SetUp() override
    {
        SessionTest::SetUp();
        agent.emplace(202);
        for (auto [pSession, szUser] : {std::pair{&anna, "anna"}, {&bert, "bert"}}) {
            pSession->emplace(*agent);
            ASSERT_EQ(Open(**pSession, {.user = szUser}), CFG_OK);
        }
    }
    void TearDown() override
    {
        anna.reset();
        bert.reset();
        agent.reset();
        SessionTest::TearDown();
    }
    // Nothing is edited here: the request only carries the class number to the check, whose answer
    // is returned.
    uint32_t Edit(uint16_t usId, uint32_t uiClassId = 0x07F01F01)
    {
        board::Writer request(agent->Id(), CFG_CFGI_EDIT_CONFIG, usId, 1);
        return CFG_ConfigOnLockSystem(request.Add(1, board::BytesOf(uiClassId)).Take().get(), pstLocal);
    }
    // For "anna" the field holds the name, its terminating zero and then x to the end. Code that
    // compares the whole field or reads past the zero fails on it. The name must be shorter than
    // the field, as the copy does not check.
    CFG_USERNAME_LOCK_REC NameRecord(const char *szName)
    {
        CFG_USERNAME_LOCK_REC stRec{.uiVsId = 0, .isLock = 1, .szUserName = "", .uiId = 7};
        memset(stRec.szUserName, 'x', sizeof(stRec.szUserName)); // behind the end there may be anything
        memcpy(stRec.szUserName, szName, strlen(szName) + 1);
        return stRec;
    }

    std::optional<board::Agent> agent;
    std::optional<board::Session> anna, bert;
};

TEST_F(SystemLock, TellsUsersWhyTheyMayNotConfigure)
{
    struct Case {
        uint32_t reason, refusal;
    } cases[] = {{1, 0x801F07}, {2, 0x801F06}, {3, 0x801F9E}, {9, 0x801F03}};
    for (const Case &c : cases) {
        CFG_LOCK_SYSTEM_REC stRec{.uiValue = c.reason, .uiLocked = 1, .uiRes = 0, .szReason = "maintenance"};
        // An edit that passes before the lock is set shows that the refusal below comes from this
        // row's record, and that the previous row's lock was lifted.
        EXPECT_EQ(Edit(anna->Id()), CFG_OK);
        ASSERT_EQ(CFG_SetLockSystem(&stRec, 0, pstLocal), CFG_OK);
        EXPECT_EQ(Edit(anna->Id()), c.refusal) << c.reason;
        EXPECT_EQ(Edit(anna->Id(), 0x0D784108), CFG_OK) << "the class that is always open";
        EXPECT_EQ(CFG_JudgeSystemLockState(2, nullptr, pstLocal), CFG_OK) << "the system's own work";
        stRec.uiLocked = 0;
        ASSERT_EQ(CFG_SetLockSystem(&stRec, 0, pstLocal), CFG_OK);
    }
    // The entry names anna's session, so she may edit and bert may not. The code of bert's refusal
    // depends on his agent type: 0x801F09 at first, 0x801F14 as SNMP.
    PLT_DepSet("user_lock", CFG_SESSION_NONE, ("1," + std::to_string(anna->Id())).c_str());
    EXPECT_EQ(Edit(anna->Id()), CFG_OK);
    EXPECT_EQ(Edit(bert->Id()), 0x801F09u);
    DEP_GetSessionCB(bert->Id())->usAgentType = CFG_AGENT_SNMP;
    EXPECT_EQ(Edit(bert->Id()), 0x801F14u);
}

TEST_F(SystemLock, LeavesADomainToOneUserName)
{
    const CFG_USERNAME_LOCK_REC stRec = NameRecord("anna");
    ASSERT_EQ(CFG_UserLockCfgCreateorSet(&stRec, anna->Id(), pstLocal), CFG_OK);
    EXPECT_EQ(CFG_JudgeUserNameLockState(anna->Id(), pstLocal), CFG_OK);
    EXPECT_EQ(CFG_JudgeUserNameLockState(bert->Id(), pstLocal), CFG_INFO_USER_LOCKED_BY_NAME);
    EXPECT_EQ(CFG_JudgeUserNameLockState(2, pstLocal), CFG_OK);

    // Deliberately without initial values: the query has to fill in each field that is read
    // afterwards.
    CFG_USERNAME_LOCK_QRY stQry;
    ASSERT_EQ(CFG_SetUerLockCFGQryInfo(&stQry, pstLocal->uiLrID, 0, pstLocal), CFG_OK);
    EXPECT_EQ(stQry.isLock, 1u);
    EXPECT_STREQ(stQry.szUserName, "anna");
    EXPECT_NE(stQry.stLockTime.usYear, 0);

    // The channel decides the name that is recorded: bert unlocks, but the query reports "HRP".
    DEP_GetSessionCB(bert->Id())->uiChannelID = 0x80000000; // a partner board's channel
    ASSERT_EQ(CFG_UserLockCfgDelete(&stRec, bert->Id(), pstLocal), CFG_OK);
    CFG_SetUerLockCFGQryInfo(&stQry, pstLocal->uiLrID, 0, pstLocal);
    // The record outlives the lock, so a query can still tell who removed it.
    EXPECT_EQ(stQry.isLock, 0u);
    EXPECT_STREQ(stQry.szUnlockUserName, "HRP");
    EXPECT_EQ(CFG_JudgeUserNameLockState(bert->Id(), pstLocal), CFG_OK);
}

TEST_F(SystemLock, AnEditThatLeavesNothingGivesItsLockBack)
{
    pstLocal->stPolicy.uiEditCfgLock = 1;
    ASSERT_TRUE(CFG_IsEditConfigLock(anna->Id(), pstLocal));
    CFG_WAIT_MSG_BUF stContext{};
    stContext.usSessionId = anna->Id();
    // Locks as an edit would. It is called again before each way of ending, because each of them
    // gives the lock back.
    auto Lock = [&] {
        CFG_LOCK_REQ stReq{};
        CFG_SetLockEvent(anna->Id(), CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_EDIT_CONFIG, &stReq, pstLocal);
        EXPECT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);
    };
    Lock();
    EXPECT_EQ(CFG_LockPolicyEdit_EditerExit(CFG_OK, &stContext, pstLocal), CFG_OK);
    EXPECT_FALSE(CFG_IsThisSsnLocked(&pstDomain->stCfgLock, anna->Id()));

    // The lock goes whoever sent the discard, but the session returns to READY only if the sender
    // is this component itself.
    for (uint32_t uiSender : {agent->Id(), pstLocal->ThisCid}) {
        Lock();
        // Starting from DELETE_TRANS in both rounds makes the state check meaningful: a session
        // already READY would not show who changed it.
        DEP_GetSessionCB(anna->Id())->usState = CFG_SESSION_STATE_DELETE_TRANS;
        stContext.uiSendId = uiSender;
        EXPECT_EQ(CFG_LockPolicyEdit_Discard(&stContext, pstLocal), CFG_OK);
        EXPECT_FALSE(CFG_IsThisSsnLocked(&pstDomain->stCfgLock, anna->Id()));
        EXPECT_EQ(StateOf(*anna),
                  uiSender == pstLocal->ThisCid ? CFG_SESSION_STATE_READY : CFG_SESSION_STATE_DELETE_TRANS);
    }
    DEP_GetSessionCB(anna->Id())->usState = CFG_SESSION_STATE_READY;
}

} // namespace
