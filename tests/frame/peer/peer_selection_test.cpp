// Which peer gets a request: rules, turns, pins, and peers that come and go.
#include "frame/peer/peer_selection.h"

#include "frame/failure.h"
#include "frame/message/message.h"
#include "session/session.h"
#include "tests/fixture/component.h"

namespace
{

// Sessions ask for the peer of a request again and again while rules, pins and the state of peers
// change. Without a rule or a known peer the default is chosen; a rule can be meant for a
// component, an agent type or an operation, and a pin ties a session or a single transaction to
// one peer. Asking can move the turn to the next peer, so the order of the expectations is part of
// each test. The selection is set up after the component fixture and taken down before it.
constexpr uint32_t A = 0x80CC0001, B = 0x80CC0002, DEFAULT = 0x80CC0009;
constexpr uint32_t EDIT = CFG_CFGI_EDIT_CONFIG, QUERY = CFG_CFGI_QUERY_DATA, SYNC = CFG_CFGI_FULL_SYNC,
                   OTHER = CFG_CFGI_CREATE_SESSION;

class PeerSelection : public ComponentTest
{
protected:
    // These are session numbers. The kind of agent that a rule looks at is entered into each
    // session in SetUp.
    static constexpr uint16_t CLI = 40, NETCONF = 41, SNMP = 42, TOOL = 43;

    void SetUp() override
    {
        ComponentTest::SetUp();
        AddSession(CLI)->usAgentType = CFG_AGENT_CLI;
        AddSession(NETCONF)->usAgentType = CFG_AGENT_NETCONF;
        AddSession(SNMP)->usAgentType = CFG_AGENT_SNMP;
        AddSession(TOOL)->uiAgentCompType = 520;
        Init(1);
    }
    void TearDown() override
    {
        // Undone in the reverse order of SetUp, while the local data can still be used.
        CFG_ECMSLT_UnInit(pstLocal);
        ComponentTest::TearDown();
    }
    void Init(uint32_t uiMultiInstance)
    {
        // The flag is global and must be set before the selection starts. SetUp sets it to 1 again
        // after a test that worked with 0.
        g_bEcmMultiInstance = uiMultiInstance;
        CFG_ECMSLT_Init(DEFAULT, CFG_ECMSLT_StatChangeNotify, pstLocal);
    }
    uint32_t Rule(CFG_SLT_RULE stRule)
    {
        // A rule gives component, agent type, operation, weight and peer, in this order. A 0 in
        // one of the first three means any.
        return CFG_SLT_AddSelectRule(&pstLocal->stEcmSlt.stSelector, &stRule, pstLocal);
    }
    uint32_t Select(uint16_t usId, uint32_t uiType) { return CFG_ECMSLT_Select(usId, uiType, pstLocal); }
};

TEST_F(PeerSelection, TakesTurnsWithinThePolicyThatFitsBest)
{
    EXPECT_EQ(Select(CLI, EDIT), DEFAULT);
    Rule({0, 0, 0, 10, A});
    EXPECT_EQ(Select(CLI, EDIT), A) << "any agent, any operation";
    Rule({0, 1, 0, 10, B});
    EXPECT_EQ(Select(CLI, EDIT), B) << "this agent";
    // The rule for the agent still stands and names B, but a rule for the operation comes before
    // it.
    Rule({0, 0, CFG_SLT_OPER_EDIT, 10, A});
    EXPECT_EQ(Select(CLI, EDIT), A) << "this operation";
    Rule({0, 0, CFG_SLT_OPER_EDIT, 90, B});
    Rule({0, 0, CFG_SLT_OPER_EDIT, 5, B});
    // A second rule for the same peer adds to its weight, 90 + 5, and takes no new place: B stays
    // second, behind A.
    EXPECT_EQ(pstLocal->stEcmSlt.stSelector.astPolicy[CFG_SLT_OPER_EDIT].auiWeight[1], 95u);
    EXPECT_EQ(Select(CLI, EDIT), B);
    EXPECT_EQ(Select(CLI, EDIT), A) << "in turn, whatever the weight";
    Rule({520, 0, CFG_SLT_OPER_EDIT, 10, 0x1234});
    EXPECT_EQ(Select(TOOL, EDIT), 0x1234u) << "an agent of that component";
    // A and B hold two of the four places, so peers 1 and 2 fill the policy and peer 3 finds none.
    for (uint32_t uiCid : {1u, 2u})
        EXPECT_EQ(Rule({0, 0, CFG_SLT_OPER_EDIT, 1, uiCid}), CFG_OK);
    EXPECT_NE(Rule({0, 0, CFG_SLT_OPER_EDIT, 1, 3}), CFG_OK) << "four at most";
    EXPECT_NE(Rule({0, 4, 0, 1, 3}), CFG_OK);

    CFG_ECMSLT_DisableEcm(520, A, pstLocal);
    // Six requests are more than one full round of four places, so A's turn would have come.
    for (int n = 0; n < 6; ++n)
        EXPECT_NE(Select(CLI, EDIT), A);
}

TEST_F(PeerSelection, APinHoldsForAllButEdits)
{
    Rule({0, 0, 0, 10, A});
    CFG_ECMSLT_AddSession(CLI, B, pstLocal);
    // The transaction gets a peer other than that of its session, to show which pin is stronger.
    CFG_ECMSLT_AddTrans(CLI, 7, 0x77, pstLocal);
    EXPECT_EQ(Select(CLI, QUERY), B);
    EXPECT_EQ(Select(CLI, EDIT), A);
    EXPECT_EQ(Select(SNMP, QUERY), A);
    EXPECT_EQ(CFG_ECMSLT_SelectByTrans(CLI, 7, QUERY, pstLocal), 0x77u);
    // With 0 only the pin of the session goes and transaction 7 keeps its peer. With 1, below, the
    // transactions go too, and the rule decides again.
    CFG_ECMSLT_DeleteSession(CLI, 0, pstLocal);
    EXPECT_EQ(Select(CLI, QUERY), A);
    EXPECT_EQ(CFG_ECMSLT_SelectByTrans(CLI, 7, QUERY, pstLocal), 0x77u);
    CFG_ECMSLT_DeleteSession(CLI, 1, pstLocal);
    EXPECT_EQ(CFG_ECMSLT_SelectByTrans(CLI, 7, QUERY, pstLocal), A);
}

// No table says what peers do here, so they share the work as they always did.
TEST_F(PeerSelection, PeersWithoutRulesShareTheWork)
{
    CFG_ECMSLT_SetEcmStatus(A, 4, pstLocal);
    EXPECT_EQ(Select(CLI, QUERY), A) << "alone it does all";
    CFG_ECMSLT_SetEcmStatus(B, 4, pstLocal);
    // With two peers, edits stay with the first and queries go to the second. Full syncs
    // alternate, and the turn is shared by the sessions: the third one goes to A although SNMP
    // asks for the first time.
    EXPECT_EQ(Select(CLI, EDIT), A);
    EXPECT_EQ(Select(CLI, QUERY), B);
    EXPECT_EQ(Select(NETCONF, SYNC), A);
    EXPECT_EQ(Select(NETCONF, SYNC), B);
    EXPECT_EQ(Select(SNMP, SYNC), A);
    EXPECT_EQ(Select(CLI, OTHER), A);
    for (uint32_t uiCid : {3u, 4u})
        EXPECT_EQ(CFG_ECMSLT_SetEcmStatus(uiCid, 1, pstLocal), CFG_OK);
    // A, B, 3 and 4 are taken; a fifth peer is refused.
    EXPECT_EQ(CFG_ECMSLT_SetEcmStatus(5, 1, pstLocal), CFG_ERR_PARA_INVALID);

    // The selection is ended before it starts again in the other mode, so that A and B are not
    // known from before.
    CFG_ECMSLT_UnInit(pstLocal);
    Init(0);
    CFG_ECMSLT_SetEcmStatus(A, 4, pstLocal);
    EXPECT_EQ(CFG_ECMSLT_SetEcmStatus(B, 4, pstLocal), CFG_OK);
    EXPECT_EQ(Select(CLI, QUERY), A) << "only the first peer counts";
}

TEST_F(PeerSelection, AQueuedRequestStaysWithItsPeerWhenAnotherComes)
{
    CFG_ECMSLT_SetEcmStatus(A, 4, pstLocal);
    Msg request(CFG_MsgCreate(0x80CA0001, 60));
    CFG_CommMsgRecvIIDSet(request.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
    CfgiHead(request.get())->ucMsgType = QUERY;
    CfgiHead(request.get())->usSessionId = CLI;
    // The head carries the transaction number big-endian, while the selection below is asked with
    // a plain 7.
    CfgiHead(request.get())->uiTransNo = __builtin_bswap32(7);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    ASSERT_EQ(CFG_Insert2Queue(request.get(), pstLocal, pstDomain->WaitQID, 1000, &pstContext), CFG_OK);
    CFG_ECMSLT_SetEcmStatus(B, 4, pstLocal);
    EXPECT_EQ(Select(CLI, QUERY), B);
    // New queries already go to B, but transaction 7 was queued when A was alone and keeps A.
    EXPECT_EQ(CFG_ECMSLT_SelectByTrans(CLI, 7, QUERY, pstLocal), A);
    // Nothing waits for transaction 7 after this, so it is treated like any new query.
    CFG_DeleteMsgFromQueueByContext(pstDomain->WaitQID, pstContext, pstLocal);
    EXPECT_EQ(CFG_ECMSLT_SelectByTrans(CLI, 7, QUERY, pstLocal), B);
}

} // namespace
