// Requests that their agent sends again, and the connections over which messages travel.
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/connection.h"
#include "frame/queue/resend_queue.h"
#include "frame/time/named_timer.h"
#include "session/session.h"
#include "tests/fixture/component.h"

namespace
{

// Sends the same request through the reliability queue several times and checks whether it would
// run, is put off or gets its earlier answer again. The agent is a simulated peer whose callback
// stores the phase of each message it receives in got. Runs offers a request and then lets the
// event loop deliver replies, Answer hands over the final response, and Ticks makes the entries
// older. The connection tests reuse the same peer and messages, but send through a connection that
// first has to be established.
constexpr uint32_t AGENT = 151;

// Sessions 40 and 41 differ in their agent type, and that decides whether repeated requests are
// held back: for session 41 each one runs.
class Resend : public ComponentTest
{
public:
    void SetUp() override
    {
        ComponentTest::SetUp();
        AddSession(40)->usAgentType = CFG_AGENT_MML;
        AddSession(41)->usAgentType = CFG_AGENT_CLI;
        ASSERT_EQ(CFG_InitReliabilityQueueList(pstLocal, CFG_REL_QUEUE_NUM), CFG_OK);
        // The peer gets the fixture as a plain pointer, so nothing may be delivered to it once the
        // test object is gone.
        agent = PLT_AddPeer(
            AGENT, 1,
            [](DMS_MSG *pstMsg, void *pvThis) {
                static_cast<Resend *>(pvThis)->got.push_back(CfgiHead(pstMsg)->usTransType & CFG_MSGTRANS_MASK);
            },
            this);
    }
    void TearDown() override
    {
        CFG_DestoryReliabilityQueueList(pstLocal);
        ComponentTest::TearDown();
    }

    // Phase 0 gives a request from the agent to CID; another phase gives a message in the opposite
    // direction with a result block. The transaction number is always 7, so two requests with the
    // same session and type are repeats of each other.
    Msg Request(uint16_t usSessionId, uint8_t ucType, uint8_t ucPhase = CFG_MSGTRANS_TYPE_ORG_REQ,
                uint32_t uiResult = 0)
    {
        Msg msg(CFG_MsgCreate(agent, ucPhase ? 52 : 40));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CFG_CommMsgSendIdSet(msg.get(), ucPhase ? CID : agent);
        CFG_CommMsgRecvIdSet(msg.get(), ucPhase ? agent : CID);
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(msg.get());
        pstHead->ucMsgType = ucType;
        pstHead->uiTransNo = __builtin_bswap32(7);
        pstHead->usSessionId = usSessionId;
        pstHead->usTransType = ucPhase;
        if (ucPhase) {
            pstHead->usBlockNum = 1;
            // The block takes 2 + 2 + 4 + 4 = 12 bytes, which is what an answer has more than a
            // request (52 against 40). Its own len of 8 covers just the two 32-bit fields.
            pstHead->usDataLen = 12;
            struct {
                uint16_t type, len;
                uint32_t result, infos;
            } block = {45, 8, uiResult, 0};
            memcpy(pstHead + 1, &block, sizeof(block));
        }
        return msg;
    }

    // Whether the request would run.
    bool Runs(uint16_t usSessionId, uint8_t ucType)
    {
        uint8_t ucDuplicate = 0;
        CFG_MsgReliabilityProcOrgReq(Request(usSessionId, ucType).get(), &ucDuplicate, pstLocal);
        PLT_RunUntilIdle(1000);
        return !ucDuplicate;
    }
    void Answer(uint16_t usSessionId, uint8_t ucType, uint32_t uiResult)
    {
        CFG_MsgReliabilityProcTerRsp(Request(usSessionId, ucType, CFG_MSGTRANS_TYPE_TER_RSP, uiResult).get(), pstLocal);
    }
    // Calls the aging handler directly instead of letting time pass, so one tick is one round of
    // aging.
    void Ticks(int iNum)
    {
        while (iNum-- > 0)
            CFG_ReliabilityQueueAgingTimeOut(nullptr, pstLocal);
    }

    uint32_t agent = 0;
    std::vector<int> got; // phases of what the agent received
};

// The repeat before the answer brings an intermediate response, the one after it the final
// response, and the first call brings none. After 29 ticks the answer is still there; 30 ticks
// after it was last repeated it is dropped, and the request counts as new.
TEST_F(Resend, RunsARequestOnceAndRepeatsItsAnswer)
{
    EXPECT_TRUE(Runs(40, CFG_CFGI_COMMIT));
    EXPECT_FALSE(Runs(40, CFG_CFGI_COMMIT)) << "still in work: the agent is told to wait";
    Answer(40, CFG_CFGI_COMMIT, 0);
    EXPECT_FALSE(Runs(40, CFG_CFGI_COMMIT));
    EXPECT_EQ(got, (std::vector<int>{CFG_MSGTRANS_TYPE_MID_RSP, CFG_MSGTRANS_TYPE_TER_RSP}));

    Ticks(29);
    EXPECT_FALSE(Runs(40, CFG_CFGI_COMMIT)) << "and the answer is kept from here on again";
    Ticks(30);
    EXPECT_TRUE(Runs(40, CFG_CFGI_COMMIT));
    EXPECT_TRUE(Runs(41, CFG_CFGI_COMMIT) && Runs(41, CFG_CFGI_COMMIT)) << "other agents do not send again";
}

// A final answer with this result is not kept for repeating, unlike the result 0 in the test
// before, so the next request runs.
TEST_F(Resend, TriesAgainAfterARefusalThatInvitesIt)
{
    EXPECT_TRUE(Runs(40, CFG_CFGI_COMMIT));
    Answer(40, CFG_CFGI_COMMIT, CFG_ERR_SYSTEM_BUSY);
    EXPECT_TRUE(Runs(40, CFG_CFGI_COMMIT));
}

// Without an answer, 50 repeats are held back for both types. The 51st runs again if it creates a
// transaction, while an edit stays held back.
TEST_F(Resend, TriesACreationAnewWhenNobodyEverAnswers)
{
    for (uint8_t ucType : {CFG_CFGI_CREATE_TRANS, CFG_CFGI_EDIT_CONFIG}) {
        EXPECT_TRUE(Runs(40, ucType));
        for (int n = 1; n <= 50; ++n)
            EXPECT_FALSE(Runs(40, ucType));
        EXPECT_EQ(Runs(40, ucType), ucType == CFG_CFGI_CREATE_TRANS);
    }
}

TEST_F(Resend, ForgetsRequestsOfSessionsThatAreGone)
{
    EXPECT_TRUE(Runs(40, CFG_CFGI_COMMIT));
    // For a session that no longer exists one tick is enough, where the answer to a living session
    // outlasts 29.
    DEP_DeleteSession(40);
    Ticks(1);
    EXPECT_EQ(pstLocal->pstRelQueue[3].stMsgList.uiCount, 0u);
}

// A partner that counts what reaches it.
class Connection : public Resend
{
public:
    void SetUp() override
    {
        Resend::SetUp();
        ASSERT_EQ(CFG_CoInit(PID, CID, pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        // Connections are taken down in the reverse order of SetUp, while the peer's fixture and
        // pstLocal still exist.
        CFG_CoUnInit(pstLocal);
        Resend::TearDown();
    }
    // Asks for the connection between the agent and CID. It succeeds before the connection is up,
    // and asking again for the same pair gives the same node.
    uint32_t Get(CFG_COCKET_NODE **ppstNode)
    {
        CFG_COCKET_ADDR stPeer = CocketAddr(CFG_SUBINTF_CFG, agent), stOwn = CocketAddr(CFG_SUBINTF_CFG, CID);
        return CFG_CfgiConnCocketGet(agent, &stPeer, &stOwn, 100, ppstNode, pstLocal);
    }
};

TEST_F(Connection, KeepsMessagesUntilTheConnectionStandsAndThenTheirOrder)
{
    CFG_COCKET_NODE *pstNode = nullptr, *pstSame = nullptr;
    ASSERT_EQ(Get(&pstNode), CFG_OK);
    ASSERT_EQ(Get(&pstSame), CFG_OK);
    EXPECT_EQ(pstNode, pstSame);
    // The phases 2, 3, 2 serve as marks that show the order of arrival. CFG_MsgSend takes over
    // each message, hence the release.
    for (uint8_t ucPhase : {2, 3, 2})
        EXPECT_EQ(CFG_MsgSend(agent, Request(40, CFG_CFGI_COMMIT, ucPhase).release(), pstLocal), CFG_OK);
    // Nothing arrives until the event loop has run and the connection stands; then the pool of
    // waiting messages must be empty.
    EXPECT_TRUE(got.empty());
    PLT_RunUntilIdle(1000);
    EXPECT_EQ(got, (std::vector<int>{2, 3, 2}));
    EXPECT_EQ(pstNode->uiState, CFG_COCKET_CONNECTED);
    EXPECT_EQ(pstLocal->stMsgPool.stQueues.uiCount, 0u);
}

TEST_F(Connection, ConnectsAgainWhenThePartnerIsBack)
{
    CFG_COCKET_NODE *pstNode = nullptr;
    Get(&pstNode);
    PLT_RunUntilIdle(1000);
    PLT_RemovePeer(agent, false);
    PLT_RunUntilIdle(1000);
    // The node is still read after the partner has gone: it is closed, not removed, and Get fails
    // until a partner is back.
    EXPECT_EQ(pstNode->uiState, CFG_COCKET_CLOSED);
    EXPECT_NE(Get(&pstNode), CFG_OK);

    // The new peer stores 9 instead of a phase, which proves that the message reached it and not
    // the old one. Its number goes into agent, because Get and Request read it there.
    agent = PLT_AddPeer(
        AGENT, 1, [](DMS_MSG *, void *pvThis) { static_cast<Connection *>(pvThis)->got.push_back(9); }, this);
    EXPECT_EQ(Get(&pstNode), CFG_OK);
    CFG_MsgSend(agent, Request(40, CFG_CFGI_COMMIT, 3).release(), pstLocal);
    PLT_RunUntilIdle(1000);
    EXPECT_EQ(got, std::vector<int>{9});
}

} // namespace
