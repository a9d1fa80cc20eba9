// Agents open sessions: what the session then knows, how many there may be, and which one of a
// terminal stays.
#include "tests/fixture/agents.h"

#include "platform/message/view.h"
#include "session/new_session.h"
#include "session/system_session.h"

namespace
{

// Bit 15 of the channel, 0x8000, marks a console. CONSOLE + 32 is 0x8020, another channel with the
// same bit set.
constexpr uint32_t CONSOLE = 1u << 15;

// Adds requests built by hand, for cases where a test must choose the blocks and their lengths
// itself. Request builds the message, Send asks it through Ask and runs the board until the answer
// is there.
class CreateSession : public SessionTest
{
protected:
    // A create request with parameter blocks behind the first one.
    struct Block {
        uint16_t usType;
        std::vector<uint8_t> value;
    };
    // Copies the object as it lies in memory, so T must be a plain type without pointers of its
    // own. uint32_t{3} gives four bytes, uint16_t{7} gives two.
    template <class T> static std::vector<uint8_t> Bytes(const T &value)
    {
        auto *begin = reinterpret_cast<const uint8_t *>(&value);
        return {begin, begin + sizeof(T)};
    }
    board::Writer Request(board::Agent &agent, const CFG_SESSION_CREATE_BLOCK &stCreate,
                          const std::vector<Block> &blocks = {})
    {
        // Each request takes a fresh transaction number from the agent. The create block goes in
        // first as type 16, the others follow in the order given.
        board::Writer request(agent.Id(), CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE, agent.NextTransNo());
        request.Add(16, Bytes(stCreate));
        for (const Block &block : blocks)
            request.Add(block.usType, block.value);
        return request;
    }
    // The message is taken by value so that it lives in the coroutine while that waits. The agent
    // is a reference and must outlive the task.
    static board::Task<board::Reply> Ask(board::Agent &agent, board::Message message)
    {
        co_return co_await agent.Ask(std::move(message));
    }
    board::Reply Send(board::Agent &agent, board::Message message)
    {
        auto task = Ask(agent, std::move(message));
        PLT_RunUntilIdle(5000);
        EXPECT_TRUE(task.Done());
        // Without an answer the result is 0xFFFFFFFF, so the caller's own check fails too instead
        // of reading a value that is not there.
        return task.Done() ? std::move(task.Value()) : board::Reply{0xFFFFFFFF, nullptr};
    }
};

TEST_F(CreateSession, EveryKindOfAgentGetsASessionOfItsKind)
{
    // The first and the last row have the same agent type; the component type, 151 or 180, decides
    // whether the session is a temporary one.
    constexpr struct {
        uint32_t uiCompType;
        uint16_t usAgentType;
        bool bTemporary;
    } AGENTS[] = {{151, CFG_AGENT_NETCONF, false},
                  {202, CFG_AGENT_CLI, false},
                  {213, CFG_AGENT_SNMP, false},
                  {520, CFG_AGENT_MML, false},
                  {180, CFG_AGENT_NETCONF, true}}; // the operator's scripts
    for (const auto &stCase : AGENTS) {
        board::Agent agent(stCase.uiCompType);
        board::Session session(agent);
        ASSERT_EQ(Open(session, {.channel = 0x321}), CFG_OK) << stCase.uiCompType;
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(session.Id());
        ASSERT_NE(pstSession, nullptr);
        // Numbers up to MaxDefSsnNum belong to the component's reserved sessions.
        EXPECT_GT(session.Id(), pstLocal->MaxDefSsnNum);
        EXPECT_EQ(pstSession->usState, CFG_SESSION_STATE_IDLE);
        EXPECT_EQ(pstSession->usAgentType, stCase.usAgentType);
        EXPECT_EQ(pstSession->uiAgentCompType, stCase.uiCompType);
        EXPECT_EQ(pstSession->uiAgentId, agent.Id());
        EXPECT_EQ(pstSession->uiChannelID, 0x321u);
        EXPECT_EQ(CFG_IsSysTempSession(pstSession), stCase.bTemporary);
        EXPECT_STREQ(pstSession->aucUserName, stCase.bTemporary ? CFG_SYSTEMP_USER : "admin");
        EXPECT_EQ(pstSession->usTransId, CFG_SSN_TRANS_NONE);
        char szPath[256] = "";
        uint32_t uiLen = sizeof(szPath);
        EXPECT_EQ(DEP_SessionGetPrivateEnvValue(session.Id(), "RPMLS_PWD", szPath, &uiLen), CFG_OK);
        EXPECT_NE(szPath[0], '\0');
        EXPECT_EQ(Wait(session.End()), CFG_OK);
        EXPECT_EQ(SessionNum(), 0u);
    }
    // Ordinary and temporary sessions have counters of their own, and the loop has used both. Each
    // must be back at zero, or places would be lost with every session that ends.
    EXPECT_EQ(pstLocal->UserSsnCounter, 0);
    EXPECT_EQ(pstLocal->SysTempSsnCounter, 0);
    EXPECT_EQ(pstDomain->UserSsnCounter, 0);
}

TEST_F(CreateSession, KeepsTheLastPlaceForTheConsole)
{
    // With four places, three ordinary sessions fit and the fourth is refused although a place is
    // free. A console may take that one. After it even another console is refused, because all
    // four are in use.
    pstLocal->MaxUserSsnNum = 4;
    board::Agent agent(202);
    // The five copies are handles that have not been opened yet, all for the same agent.
    std::vector<board::Session> sessions(5, board::Session(agent));
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(Open(sessions[i]), CFG_OK);
    EXPECT_EQ(Open(sessions[3]), CFG_INFO_TOO_MANY_SESSIONS);
    EXPECT_EQ(pstLocal->UserSsnCounter, 3);
    ASSERT_EQ(Open(sessions[3], {.channel = CONSOLE}), CFG_OK);
    EXPECT_EQ(pstLocal->ConNum, 1);
    EXPECT_EQ(Open(sessions[4], {.channel = CONSOLE + 32}), CFG_INFO_TOO_MANY_SESSIONS);

    // Sessions with which the command line helps the component are not counted.
    EXPECT_EQ(Open(sessions[4], {.kind = CFG_SSN_KIND_NOTCOUNTED}), CFG_OK);
    EXPECT_EQ(pstLocal->UnUserSsnCount, 1);

    // The place of the console comes back with it, and wrong counters right themselves.
    EXPECT_EQ(Wait(sessions[3].End()), CFG_OK);
    EXPECT_EQ(Wait(sessions[0].End()), CFG_OK);
    EXPECT_EQ(pstLocal->ConNum, 0);
    // Two counted sessions are left here, sessions[1] and sessions[2]. The counters are set to 4,
    // the limit, so an opening that believed them would be refused. A fresh count finds 2, and the
    // new session makes it 3.
    pstLocal->UserSsnCounter = pstDomain->UserSsnCounter = 4;
    EXPECT_EQ(Open(sessions[0]), CFG_OK);
    EXPECT_EQ(pstLocal->UserSsnCounter, 3);
}

TEST_F(CreateSession, AnAgentThatComesBackOnItsTerminalReplacesItsSession)
{
    board::Agent agent(202);
    board::Session first(agent), second(agent), other(agent);
    ASSERT_EQ(Open(first, {.channel = 0x8020}), CFG_OK);
    ASSERT_EQ(Open(other, {.channel = 0x8040}), CFG_OK);
    uint16_t usTemp = 0; // without a terminal, like all work of the component itself
    ASSERT_EQ(CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &usTemp), CFG_OK);

    // Replacing goes by the terminal: the session on 0x8020 gives way, the one on 0x8040 stays
    // although it has the same agent.
    ASSERT_EQ(Open(second, {.channel = 0x8020, .createMode = CFG_CREATE_MODE_REPLACE}), CFG_OK);
    EXPECT_NE(first.Id(), second.Id());
    EXPECT_EQ(StateOf(first), CFG_SESSION_NONE);
    EXPECT_EQ(StateOf(second), CFG_SESSION_STATE_IDLE);
    EXPECT_EQ(StateOf(other), CFG_SESSION_STATE_IDLE);

    // An empty create block names no terminal, and neither does the temporary session. That must
    // not count as a match, or an agent's request could end the component's own work.
    board::Reply reply = Send(agent, Request(agent, {}).Take());
    EXPECT_EQ(reply.result, CFG_OK);
    EXPECT_NE(DEP_GetSessionCB(usTemp), nullptr);
}

TEST_F(CreateSession, TakesWhatTheRequestSaysAboutTheUser)
{
    board::Agent agent(202);
    const CFG_SSN_WAIT_PARA stWait{2, 0, 0, 30, 40}; // waits, but for no time: kept as it is
    // The unknown block 999 and the short one do not spoil the request. The blocks behind them are
    // still read, as the wait mode and the transaction number show below.
    board::Reply reply = Send(agent, Request(agent, {.usCreateMode = 1},
                                             {{CFG_SSN_BLOCK_USER_LEVEL, Bytes(uint32_t{3})},
                                              {999, Bytes(uint32_t{1})},
                                              {CFG_SSN_BLOCK_SOURCE_VS, Bytes(uint16_t{7})}, // too short: not there
                                              {CFG_SSN_BLOCK_WAIT, Bytes(stWait)},
                                              {CFG_SSN_BLOCK_AGENT_TRANS, Bytes(uint32_t{77})}})
                                         .Take());
    ASSERT_EQ(reply.result, CFG_OK);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(reply.Session());
    ASSERT_NE(pstSession, nullptr);
    EXPECT_EQ(pstSession->uiUserLevel, 3u);
    // UINT32_MAX means that nothing was said: the source block was dropped for its length, and the
    // author type was not sent at all.
    EXPECT_EQ(pstSession->uiSourceVsId, UINT32_MAX);
    EXPECT_EQ(pstSession->uiAuthorType, UINT32_MAX);
    EXPECT_EQ(pstSession->ucWaitMode, 2);
    EXPECT_EQ(pstSession->usConflictTime, 30);
    EXPECT_EQ(pstSession->uiAgentTransNo, 77u);

    const uint32_t uiSessions = SessionNum();
    // The create block itself is not optional. When it is too short the whole request is refused,
    // and no session may be left from the attempt.
    board::Writer tooShort(agent.Id(), CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE, agent.NextTransNo());
    tooShort.Add(16, std::vector<uint8_t>(100));
    EXPECT_EQ(Send(agent, tooShort.Take()).result, CFG_ERR_COMPMSG_INVALID);
    EXPECT_EQ(SessionNum(), uiSessions);
}

TEST_F(CreateSession, NobodyGetsMoreThanHisRequestEntitlesHimTo)
{
    board::Agent agent(202);
    board::Session session(agent);
    // A session of the system's own is not to be had by asking.
    ASSERT_EQ(Open(session, {.kind = 0xC0000002}), CFG_OK);
    // The request asked for 0xC0000002, and 2 is what remains when the two top bits are taken off.
    EXPECT_EQ(DEP_GetSessionCB(session.Id())->uiType, 2u);
    EXPECT_EQ(Wait(session.End()), CFG_OK);

    // Nothing runs that these sessions could help with.
    for (uint32_t uiKind : {CFG_SSN_KIND_ROLLBACK, CFG_SSN_KIND_CLEARPART, CFG_SSN_KIND_CONFIGINIT}) {
        EXPECT_EQ(Open(session, {.kind = uiKind}), CFG_ERR_SESSION_IS_NOT_EXIST) << uiKind;
        EXPECT_EQ(SessionNum(), 0u);
    }
    // Refused requests must leave no trace in either counter, counted or not counted.
    EXPECT_EQ(pstLocal->UserSsnCounter + pstLocal->UnUserSsnCount, 0);
}

TEST_F(CreateSession, DeviceCollectionHoldsItsLockForTwoHours)
{
    board::Agent agent(202);
    board::Session first(agent), second(agent);
    ASSERT_EQ(Open(first, {.createMode = CFG_CREATE_MODE_COLLECT}), CFG_OK);
    EXPECT_EQ(pstLocal->stSession.usCollectLockSsnId, first.Id());
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 1);
    // The limit is raised together with the lock, to 71680 (70 * 1024), and goes back to 61440 (60
    // * 1024) when the lock ends.
    EXPECT_EQ(g_pstDepLib->uiMaxAtomCount, 71680u);

    // The next collection takes over; the lock ends once.
    ASSERT_EQ(Open(second, {.createMode = CFG_CREATE_MODE_COLLECT}), CFG_OK);
    EXPECT_EQ(pstLocal->stSession.usCollectLockSsnId, second.Id());
    // A count of 2 would mean that the lock of the first collection had been left behind.
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 1);

    // Two hours are 2 * 60 * 60 * 1000 = 7200000 milliseconds. The board's clock is moved by hand,
    // so the test does not wait for them. The lock ends, but its session lives on.
    PLT_Advance(7200000);
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 0);
    EXPECT_EQ(g_pstDepLib->uiMaxAtomCount, 61440u);
    EXPECT_EQ(StateOf(second), CFG_SESSION_STATE_IDLE);

    // A collection that ends early must take its lock, its entry as owner and its timer along. A
    // timer left running would later end a lock that is no longer this session's.
    board::Session third(agent);
    ASSERT_EQ(Open(third, {.createMode = CFG_CREATE_MODE_COLLECT}), CFG_OK);
    EXPECT_EQ(Wait(third.End()), CFG_OK);
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 0);
    EXPECT_EQ(pstLocal->stSession.usCollectLockSsnId, CFG_SESSION_NONE);
    EXPECT_EQ(pstLocal->stSession.stCollectLockTimer.hTimer, 0u);
}

} // namespace
