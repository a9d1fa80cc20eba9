// Agents that keep the configuration or the startup file to themselves, and what the others are told.
#include <cstdarg>

#include "platform/log/trace_record.h"
#include "session/end_session.h"
#include "session/lock/lock_config.h"
#include "session/lock/lock_trace.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "tests/session/lock_fixture.h"

namespace
{

// Agents lock the running configuration or the startup file by message, and the tests read the
// reply as well as the lock block behind it. Lock and UnLock go through Ask, which sends one
// request, lets the platform run until idle and expects one answer; ByOperation calls the lock
// function directly. Further tests move the clock to let locks expire, lock for a user name by an
// action, ask for a save against various obstacles, and read the trace. This string collects what
// the trace display prints.
std::string text; // of a display

// The display may call this several times, so the pieces are appended and the test must clear the
// text first. A single piece is cut after 1023 characters.
uint32_t Print(uint32_t, void *, const char *szFormat, ...)
{
    char szLine[1024];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szLine, sizeof(szLine), szFormat, args);
    va_end(args);
    text += szLine;
    return 0;
}

class UserLock : public LockTest
{
protected:
    void SetUp() override
    {
        LockTest::SetUp();
        agent = std::make_unique<TestAgent>();
        for (uint16_t usId : {ANNA, BERT, CARL})
            DEP_GetSessionCB(usId)->usState = CFG_SESSION_STATE_READY;
    }
    // The agent goes first, while the platform set up by the base class is still there.
    void TearDown() override
    {
        agent.reset();
        LockTest::TearDown();
    }
    static std::vector<uint8_t> Kind(uint8_t ucKind) { return {17, 0, 4, 0, ucKind, 0, 0, 0}; }
    // The time is a single byte, so a test can ask for at most 255 seconds this way.
    static std::vector<uint8_t> Seconds(uint8_t ucSeconds) { return {17, 0, 8, 0, 116, 0, 4, 0, ucSeconds, 0, 0, 0}; }
    // The reference points into the agent's list, which the next call clears. A test that needs an
    // answer for longer must copy it, as the tests with "locked" and "refused" do.
    const TestAgent::Answer &Ask(uint8_t ucType, uint16_t usId, const std::vector<uint8_t> &data = {})
    {
        static const TestAgent::Answer NONE;
        agent->answers.clear();
        agent->Send(agent->Make(ucType, usId, 0, data, data.empty() ? 0 : 1));
        PLT_RunUntilIdle(5000);
        EXPECT_EQ(agent->answers.size(), 1u);
        return agent->answers.empty() ? NONE : agent->answers[0];
    }
    const TestAgent::Answer &Lock(uint16_t usId, const std::vector<uint8_t> &data = {})
    {
        return Ask(CFG_CFGI_LOCK_CONFIG, usId, data);
    }
    const TestAgent::Answer &UnLock(uint16_t usId, const std::vector<uint8_t> &data = {})
    {
        return Ask(CFG_CFGI_UNLOCK_CONFIG, usId, data);
    }
    // Takes the user lock on behalf of an operation, without a message. The event tells apart the
    // kinds of lock that one session can ask for.
    uint32_t ByOperation(uint16_t usId, uint32_t uiEvt)
    {
        CFG_LOCK_REQ stReq{};
        CFG_SetLockEvent(usId, CFG_LOCK_EXCLUSIVE, uiEvt, &stReq, pstLocal);
        return CFG_ExecUserLock(pstLocal->uiLrID, 0, CFG_USERLOCK_BY_OPER, &stReq, pstLocal);
    }

    std::unique_ptr<TestAgent> agent;
};

TEST_F(UserLock, TheSecondAgentLearnsWhoHoldsTheLock)
{
    const TestAgent::Answer locked = Lock(ANNA);
    EXPECT_EQ(locked.Result(), CFG_OK);
    EXPECT_EQ(locked.InfoCode(), CFG_INFO_USER_LOCK_DONE);
    EXPECT_EQ(Write(BERT), CFG_ERR_OTHER_USER_LOCK);

    // Somebody else's attempt to unlock is answered just like an attempt to lock: both name the
    // holder. The session number is the last item, at offset 68 with 2 bytes, which makes 70 in
    // all.
    for (uint8_t ucType : {CFG_CFGI_LOCK_CONFIG, CFG_CFGI_UNLOCK_CONFIG}) {
        const TestAgent::Answer refused = Ask(ucType, BERT);
        EXPECT_EQ(refused.Result(), CFG_ERR_OTHER_USER_LOCK);
        EXPECT_EQ(refused.InfoCode(), CFG_INFO_LOCKED_BY_USER);
        EXPECT_EQ(refused.At<uint16_t>(64), CFG_INFOPARA_SESSION);
        EXPECT_EQ(refused.At<uint16_t>(68), ANNA);
        EXPECT_EQ(refused.body.size(), 70u);
    }
    // A repeated request by the holder is not passed over in silence: the second lock and the
    // second unlock each get a code of their own.
    EXPECT_EQ(Lock(ANNA).Result(), CFG_ERR_IS_USER_LOCK);
    EXPECT_EQ(UnLock(ANNA).InfoCode(), CFG_INFO_USER_LOCK_DONE);
    EXPECT_EQ(UnLock(ANNA).Result(), CFG_ERR_IS_USER_UNLOCKED);
    EXPECT_EQ(Lock(BERT).Result(), CFG_OK);
}

TEST_F(UserLock, AnEditorIsToldTheLineOfTheHolder)
{
    Lock(ANNA);
    // A CLI user is told the holder's line as text in 12 bytes, a NETCONF client the 2 bytes of
    // the session number. The information code changes with the form, so a reader must check it
    // before taking the parameter apart.
    for (uint16_t usAgentType : {CFG_AGENT_CLI, CFG_AGENT_NETCONF}) {
        DEP_GetSessionCB(BERT)->usAgentType = usAgentType;
        Msg request(agent->Make(CFG_CFGI_EDIT_CONFIG, BERT));
        DMS_MSG *pstRsp = nullptr;
        EXPECT_EQ(CFG_CreateUserLockRsp(request.get(), CFG_LOCK_KIND_RUNNING, CFG_ERR_OTHER_USER_LOCK,
                                        CFG_INFO_EDIT_LOCKED_BY_USER, pstLocal, &pstRsp),
                  CFG_OK);
        // Takes over the reply so that it is freed at the end of the round; the one after the loop
        // is freed by hand.
        Msg rsp(pstRsp);
        auto *pstBody = reinterpret_cast<const CFG_LOCK_HOLDER_RSP *>(CfgiHead(pstRsp) + 1);
        const bool bLine = usAgentType == CFG_AGENT_CLI;
        EXPECT_EQ(pstBody->stInfoCode.uiInfoCode, bLine ? CFG_INFO_EDIT_LOCKED_BY_LINE : CFG_INFO_EDIT_LOCKED_BY_USER);
        EXPECT_EQ(pstBody->usParaLen, bLine ? 12 : 2);
        if (bLine) {
            // ANNA's session number, 40, takes the place of the missing name.
            EXPECT_STREQ(reinterpret_cast<const char *>(pstBody + 1), "40") << "a session without a named line";
        }
    }
    // The holder's record has gone: the request is answered nevertheless.
    DEP_DeleteSession(ANNA);
    Msg request(agent->Make(CFG_CFGI_EDIT_CONFIG, BERT));
    DMS_MSG *pstRsp = nullptr;
    CFG_CreateUserLockRsp(request.get(), CFG_LOCK_KIND_RUNNING, CFG_ERR_OTHER_USER_LOCK, CFG_INFO_EDIT_LOCKED_BY_USER,
                          pstLocal, &pstRsp);
    EXPECT_NE(pstRsp, nullptr);
    DMS_MsgFree(pstRsp);
}

// The time counts only while the session is idle. For 90 seconds: 80 pass, the timer is stopped,
// 1000 more change nothing; after the restart the lock holds at 89 and is gone at 91.
TEST_F(UserLock, ALockEndsWhenItsSessionIsIdle)
{
    struct Case {
        const char *what;
        uint16_t agent;
        std::vector<uint8_t> data;
        uint32_t seconds; // 0: never
    } cases[] = {
        {"the time of the request", CFG_AGENT_CLI, Seconds(90), 90},
        {"none in the request", CFG_AGENT_CLI, {}, 0},
        {"a NETCONF session", CFG_AGENT_NETCONF, Seconds(90), 0},
    };
    for (const Case &c : cases) {
        DEP_GetSessionCB(ANNA)->usAgentType = c.agent;
        EXPECT_EQ(Lock(ANNA, c.data).Result(), CFG_OK) << c.what;
        auto Wait = [](uint32_t uiSeconds) { PLT_ClockMove(uiSeconds * 1000), PLT_RunUntilIdle(5000); };
        if (c.seconds) {
            Wait(c.seconds - 10);
            // Without this stop the remaining 10 seconds would run out during the next wait and
            // the lock would end.
            CFG_StopUserLockTimer(ANNA, pstLocal); // at work
            Wait(1000);
            EXPECT_EQ(Cb().usLockRDBSsnID, ANNA) << c.what;
            // The full time starts again, not the 10 seconds that were left, as the check after 89
            // seconds shows.
            CFG_ReStartUserLockTimer(ANNA, pstLocal);
            Wait(c.seconds - 1);
            EXPECT_EQ(Cb().usLockRDBSsnID, ANNA) << c.what;
            Wait(2);
            EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE) << c.what;
            // The session must not keep the number of a timer that has expired.
            EXPECT_EQ(DEP_GetSessionCB(ANNA)->ullTimerID, 0u);
        } else {
            Wait(100000);
            EXPECT_EQ(Cb().usLockRDBSsnID, ANNA) << c.what;
            // These rows have no timeout to free the lock. Left in place, it would turn the next
            // row's request into CFG_ERR_IS_USER_LOCK.
            UnLock(ANNA);
        }
    }
}

// One session can hold the lock by its own request and by an operation at once, and each has to be
// ended in its own way. A script's event from the same session is refused as already locked,
// another session as locked by somebody else.
TEST_F(UserLock, EachWayOfLockingIsEndedByItself)
{
    constexpr uint32_t USER = CFG_ERR_IS_USER_LOCK, SCRIPT = CFG_LOCKEVT_SCRIPT_USER;
    Lock(ANNA);
    EXPECT_EQ(ByOperation(ANNA, USER), CFG_OK);
    EXPECT_EQ(ByOperation(ANNA, USER), CFG_OK);
    EXPECT_EQ(ByOperation(ANNA, SCRIPT), CFG_ERR_IS_USER_LOCK);
    EXPECT_EQ(ByOperation(BERT, USER), CFG_ERR_OTHER_USER_LOCK);
    // The operation locked twice but one undo is enough, so repeated locks are not counted: the
    // UnLock that follows frees the domain.
    EXPECT_EQ(CFG_UndoUserLock(pstLocal->uiLrID, 0, ANNA, 0, 1, pstLocal), CFG_OK);
    EXPECT_EQ(Cb().usLockRDBSsnID, ANNA) << "the session's own lock stays";
    UnLock(ANNA);
    EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE);

    EXPECT_EQ(Read(BERT), CFG_OK);
    // Even a reader stands in the way: the user lock is refused while BERT holds a shared lock.
    EXPECT_EQ(Lock(ANNA).Result(), CFG_ERR_SYSTEM_LOCKED);
}

TEST_F(UserLock, ADomainThatGoesTakesTheLocksTimerAlong)
{
    Lock(ANNA, Seconds(90));
    CFG_DestroyLock(pstDomain, pstLocal);
    EXPECT_EQ(Lock(ANNA, Seconds(90)).Result(), CFG_OK) << "no old timer is in the way";
}

TEST_F(UserLock, AnActionLocksForAUserName)
{
    CFG_ACTION_USER_LOCK &stAction = Cb().stActionUserLockInfo;
    // Goes the way of a configured action: the record is packed into an atom, the atom is fetched
    // from the message again, and both go to the handler. The response is freed here; the tests
    // look only at the code and at stAction.
    auto Act = [&](uint16_t usId, uint16_t usSeconds, uint32_t uiOperation) {
        CFG_ACTION_LOCK_REC stRec{usSeconds, uiOperation};
        Msg request(CFG_MsgCreate(agent->id, 44));
        CFG_CommMsgRecvIIDSet(request.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
        request->ucMsgType = 2;
        CMF_SetSessionID(request.get(), usId);
        CMF_SetLRID(request.get(), pstLocal->uiLrID);
        CMF_AddAtom(request.get(), 11, 0x08150001, sizeof(stRec), &stRec, 2);
        CMF_ATOM *pstAtom = nullptr;
        EXPECT_EQ(CMF_GetNextAtom(request.get(), &pstAtom), CFG_OK);
        DMS_MSG *pstRsp = nullptr;
        uint32_t uiRet = CFG_ActionLockByUser(request.get(), pstAtom, pstLocal, &pstRsp);
        DMS_MsgFree(pstRsp);
        return uiRet;
    };
    constexpr uint32_t LOCK = 0, UNLOCK = CFG_ACTION_LOCK_UNLOCK;
    // Two sessions now share the name "anna". The lock belongs to the name, so session 43 is told
    // that it has the lock already, while BERT is refused.
    CopyText(AddSession(43)->aucUserName, "anna");
    AddSession(44);
    Act(44, 60, LOCK);
    EXPECT_NE(stAction.ucLocked, 1) << "no name, no lock";
    Act(ANNA, 60, LOCK);
    EXPECT_EQ(stAction.ucLocked, 1);
    // This lock lives in stActionUserLockInfo alone; the holder of the ordinary user lock stays
    // empty.
    EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(Act(43, 60, LOCK), CFG_ERR_IS_USER_LOCK) << "the same user";
    EXPECT_EQ(Act(BERT, 60, LOCK), CFG_INFO_USER_LOCKED_BY_NAME);
    // BERT may not take the lock over but may remove it, and his name is recorded as the one who
    // did.
    Act(BERT, 0, UNLOCK);
    EXPECT_STREQ(stAction.szUnlockUserName, "bert");
    EXPECT_EQ(Act(BERT, 0, UNLOCK), CFG_ERR_IS_USER_UNLOCKED);

    // A time of 0xFFFF is replaced by the configured one. The lock is there after 29 seconds and
    // gone after 31, with a fixed text in place of a user's name.
    Act(ANNA, 0xFFFF, LOCK);
    PLT_ClockMove(29 * 1000), PLT_RunUntilIdle(5000);
    EXPECT_EQ(stAction.ucLocked, 1) << "the configured time is 30 seconds";
    PLT_ClockMove(2 * 1000), PLT_RunUntilIdle(5000);
    EXPECT_STREQ(stAction.szUnlockUserName, "AUTO-UNLOCK");
}

TEST_F(UserLock, TheStartupFileHasALockOfItsOwn)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    const std::vector<uint8_t> startup = Kind(CFG_LOCK_KIND_STARTUP);
    // A save in progress keeps the startup file from being locked. The opposite holds as well:
    // once ANNA has the lock, BERT can no longer announce a save.
    CFG_SetStartupLockStatus(uiLrID, 0, BERT, CFG_STARTUP_OPER_SAVE, pstLocal);
    EXPECT_EQ(Lock(ANNA, startup).Result(), CFG_ERR_IS_SAVE);
    CFG_ResetStartupLockStatus(uiLrID, 0, BERT, pstLocal);
    EXPECT_EQ(Lock(ANNA, startup).Result(), CFG_OK);
    EXPECT_EQ(Lock(ANNA, startup).Result(), CFG_LOCKEVT_STARTUP);
    EXPECT_EQ(Lock(BERT).Result(), CFG_OK) << "the running configuration is free";

    const TestAgent::Answer refused = Lock(CARL, startup);
    EXPECT_EQ(refused.Result(), CFG_INFO_STARTUP_LOCKED);
    EXPECT_EQ(refused.InfoCode(), CFG_INFO_STARTUP_LOCKED_BY_USER);
    EXPECT_EQ(refused.At<uint16_t>(68), ANNA);
    EXPECT_EQ(CFG_SetStartupLockStatus(uiLrID, 0, BERT, CFG_STARTUP_OPER_SAVE, pstLocal), CFG_INFO_STARTUP_LOCKED);
    EXPECT_EQ(UnLock(CARL, startup).Result(), CFG_INFO_STARTUP_LOCKED);

    // An edit in two stages leaves the choice of the lock to the request.
    DEP_GetSessionCB(ANNA)->usState = CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE;
    // During this state the holder's own request to unlock is refused, but the clean-up by
    // CFG_UnLockThisSession must still work, or the lock would outlive its session.
    pstLocal->uiIssuState = 3;
    EXPECT_EQ(UnLock(ANNA, startup).Result(), CFG_ERR_IS_ISSU);
    CFG_UnLockThisSession(uiLrID, 0, ANNA, pstLocal);
    EXPECT_EQ(pstDomain->stStartupLock.uiLocked, 0u) << "the end of a session always releases it";
    pstLocal->uiIssuState = 0;
    // After the clean-up the same request finds nothing to release, and says so with a code of its
    // own.
    EXPECT_EQ(UnLock(ANNA, startup).Result(), CFG_INFO_STARTUP_NOT_LOCKED);
}

// Each obstacle gives the same CFG_ERR_SYSTEM_BUSY; the reason is found only in uiBusy. The
// obstacles are set up one at a time and removed again, so that each reason can have only one
// cause.
TEST_F(UserLock, ASaveMeetsWhatIsInItsWay)
{
    uint32_t uiBusy = 0;
    auto Save = [&](uint32_t uiEvt) { return CFG_LockForSave(pstLocal->uiLrID, 0, ANNA, uiEvt, &uiBusy, pstLocal); };
    EXPECT_EQ(Save(CFG_ERR_IS_SAVE), CFG_OK);
    Unlock(ANNA);

    // This lock is shared and would let an ordinary reader in. The save is refused because of the
    // event for which BERT holds it.
    EXPECT_EQ(Take(BERT, CFG_LOCK_SHARED, CFG_LOCKEVT_DEL_CONFIG_DATA), CFG_OK);
    EXPECT_EQ(Save(CFG_ERR_IS_SAVE), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(uiBusy, CFG_BUSY_DEL_CONFIG_DATA);
    Unlock(BERT);

    // A script lock of type 2 lets readers pass, yet it stops a save.
    pstLocal->stScriptLock = {.uiTransId = 7, .usSsnId = CARL, .ucLockFlag = 1, .ucScriptLockType = 2};
    EXPECT_EQ(Save(CFG_ERR_IS_SAVE), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(uiBusy, CFG_BUSY_SCRIPT_LOCK);
    // Taking away the session ends the script lock. Otherwise it would refuse BERT's exclusive
    // lock, which is the next obstacle.
    pstLocal->stScriptLock.usSsnId = CFG_SESSION_NONE;

    EXPECT_EQ(Take(BERT, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT), CFG_OK);
    EXPECT_EQ(Save(CFG_ERR_IS_SAVE), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(uiBusy, CFG_BUSY_COMMIT);
}

TEST_F(UserLock, TheTraceTellsWhoHeldALockAndForHowLong)
{
    const CFG_DEBUG_TYPE_REG_ROW stRow = {.uiType = CFG_DBGTYPE_LOCK,
                                          .uiMaxNum = 500,
                                          .pfnInsert = CFG_DBG_InsertLockRec,
                                          .pfnUpdate = CFG_DBG_UpdateLockRec,
                                          .pfnFormat = CFG_DBG_FormatLockRec};
    // The trace type is registered before the first lock, so that both locks below find a place
    // for their records.
    ASSERT_EQ(CMF_RegisteDebugInfo(&stRow), CFG_OK);
    Write(ANNA);
    PLT_ClockMove(11 * 1000);
    Unlock(ANNA, CFG_UNLOCK_END);
    Read(BERT);
    // The cursor starts as null, is set by the first call and moved on by the second. The records
    // come in the order in which the locks were taken: ANNA's, then BERT's.
    void *pvCursor = nullptr;
    auto *pstFirst = static_cast<CFG_LOCK_TRACE_REC *>(CMF_DebugInfoFirst(CFG_DBGTYPE_LOCK, &pvCursor));
    auto *pstSecond = static_cast<CFG_LOCK_TRACE_REC *>(CMF_DebugInfoNext(CFG_DBGTYPE_LOCK, &pvCursor));
    ASSERT_TRUE(pstFirst && pstSecond);
    EXPECT_EQ(pstFirst->UnLockMode, CFG_UNLOCK_END);
    // BERT has not unlocked, so his record still carries the mark of a held lock in place of an
    // unlock mode.
    EXPECT_EQ(pstSecond->UnLockMode, CFG_LOCK_REC_HELD);
    text.clear();
    int iOutput = 0;
    EXPECT_EQ(CFG_DBG_FormatLockRec(CFG_DBGTYPE_LOCK, &iOutput, Print, nullptr, nullptr), CFG_OK);
    // 0x28 is 40, the session number of ANNA, whose lock has ended. The next check finds 41, BERT,
    // and the last one counts his shared lock as the only one left.
    EXPECT_NE(text.find("0x00000028  0x00000000  0x00000001  0x00000001"), std::string::npos) << text;
    EXPECT_NE(text.find("SessionID = 41, VrID = 0, IsReLock = 0"), std::string::npos) << text;
    EXPECT_NE(text.find("There are 1 lock, scheduler Mode: 0, Shared Number: 1"), std::string::npos) << text;
    // Takes the registration back so that it does not last beyond this test.
    CMF_UnRegisteDebugInfo(CFG_DBGTYPE_LOCK);
}

} // namespace
