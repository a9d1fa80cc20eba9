// An agent's action and what is said while it runs, relayed between the agent and an ECM.
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "session/session.h"
#include "tests/fixture/component.h"

namespace
{

// Plays both ends of an action that the component relays: one peer is the agent, another the ECM,
// and whatever either receives is noted in said. Say hands a message straight to one handler and
// runs the platform until it is idle, so its result tells who heard what. Between the request and
// its final answer the exchange is kept in the queue WaitQID, which Waiting counts. Session 40 and
// transaction 7 are the same in each message, so that they all belong to one exchange.
class Maintenance : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        agent = Peer(151, "agent");
        ecm = Peer(204, "ecm");
        CFG_ECMSLT_Init(ecm, CFG_ECMSLT_StatChangeNotify, pstLocal);
        AddSession(40)->uiType = CFG_SSN_TYPE_TEMPORARY; // may run every action
    }
    void TearDown() override
    {
        CFG_ECMSLT_UnInit(pstLocal);
        ComponentTest::TearDown();
    }
    uint32_t Peer(uint32_t uiType, const char *szName)
    {
        names[uiType] = szName;
        // The callback captures nothing and so can be passed as a plain function; the fixture
        // reaches it through the last argument.
        return PLT_AddPeer(
            uiType, 1,
            [](DMS_MSG *pstMsg, void *pvThis) {
                auto *pstThis = static_cast<Maintenance *>(pvThis);
                // The peer's type lies in bits 16 to 27 of its id: 0x80970002 gives 0x097, which
                // is 151, the agent. An entry then reads "agent:6/2 ", that is name, message type
                // and phase.
                pstThis->said += pstThis->names[CFG_CommMsgRecvIdGet(pstMsg) >> 16 & 0xFFF] + ":" +
                                 std::to_string(pstMsg->ucMsgType) + "/" + std::to_string(CfgiPhase(pstMsg)) + " ";
            },
            this);
    }
    // Lets a handler have a message, as the dispatcher would, and tells who heard what of it.
    std::string Say(CFG_MSG_FN *pfnHandler, uint8_t ucType, uint8_t ucPhase, uint32_t uiFrom, uint8_t ucPhaseFlags = 0)
    {
        Msg msg(CFG_MsgCreate(uiFrom, 52));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CFG_CommMsgRecvIdSet(msg.get(), CID);
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(msg.get());
        pstHead->ucMsgType = ucType;
        pstHead->uiTransNo = __builtin_bswap32(7);
        pstHead->usSessionId = 40;
        pstHead->uiSenderId = uiFrom;
        pstHead->usTransType = ucPhase | ucPhaseFlags;
        pstHead->usBlockNum = 1;
        pstHead->usDataLen = 12;
        // Cleared just before the handler runs, so that the result holds nothing of an earlier
        // call.
        said.clear();
        DMS_MSG *pstRsp = nullptr;
        pfnHandler(msg.get(), pstLocal, &pstRsp);
        // An answer that the handler hands back is noted as "answer:" with its result, unlike a
        // message that a peer receives. It belongs to the caller, who frees it.
        if (pstRsp)
            said += "answer:" + std::to_string(CFG_GetMessageResult(pstRsp)) + " ";
        DMS_MsgFree(pstRsp);
        // Relayed messages reach the peers during this run, so said is complete only after it.
        PLT_RunUntilIdle(1000);
        return said;
    }
    uint32_t Waiting() { return pstLocal->pstWaitQueue[pstDomain->WaitQID].stMsgList.uiCount; }

    uint32_t agent = 0, ecm = 0;
    std::string said;
    std::map<uint32_t, std::string> names;
};

TEST_F(Maintenance, RelaysAnActionAndItsConversation)
{
    EXPECT_EQ(Say(CFG_ActionOrgReqOnNormal, 6, 0, agent), "ecm:6/0 ");
    EXPECT_EQ(Waiting(), 1u);
    EXPECT_EQ(Say(CFG_ActionMidRspOnNormal, 6, 2, ecm), "agent:6/2 ");
    EXPECT_EQ(Say(CFG_MidAlterOrgReqOnNormal, 1, 0, ecm), "agent:1/0 ");
    EXPECT_EQ(Say(CFG_MidAlterTerRspOnNormal, 1, 3, agent), "ecm:1/3 ");
    // A cancel is passed on but does not end the exchange. The ECM's final answer 6/3 does that,
    // and so the second 6/3 finds nothing to relay.
    EXPECT_EQ(Say(CFG_CancelOrgReqOnNormal, 2, 0, agent), "ecm:2/0 ");
    EXPECT_EQ(Say(CFG_ActionTerRspOnNormal, 6, 3, ecm), "agent:6/3 ");
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(Say(CFG_ActionTerRspOnNormal, 6, 3, ecm), "") << "a late answer finds nothing";
}

TEST_F(Maintenance, EndsTheRequestWhenItCannotBePassedOn)
{
    PLT_RemovePeer(ecm, true);
    // The first seven characters are just "answer:", so the test asks for a refusal but leaves its
    // code open.
    EXPECT_EQ(Say(CFG_ActionOrgReqOnNormal, 6, 0, agent).substr(0, 7), "answer:");
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(Maintenance, KeepsAReferenceActionOverSeveralAnswers)
{
    Say(CFG_RefActionOrgReqOnNormal, 77, 0, agent);
    Say(CFG_RefActionOrgReqOnNormal, 77, 0, agent);
    EXPECT_EQ(Waiting(), 1u) << "a repetition does not wait twice";
    // 3 | 0x20 makes 0x23: still phase 3, but the flag says that more answers follow, so the
    // request goes on waiting. The same answer without the flag ends it.
    EXPECT_EQ(Say(CFG_RefActionTerRspOnNormal, 77, 3, ecm, 0x20), "agent:77/3 ");
    EXPECT_EQ(Waiting(), 1u);
    EXPECT_EQ(Say(CFG_RefActionTerRspOnNormal, 77, 3, ecm), "agent:77/3 ");
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(Maintenance, EndsExchangesOfSessionsThatAreGone)
{
    Say(CFG_ActionOrgReqOnNormal, 6, 0, agent);
    // Progress that arrives in this state is not relayed: the ECM's message is answered with an
    // error, and the waiting request is removed along with it.
    EXPECT_EQ(Say(CFG_ActionMidRspOnFailOver, 6, 2, ecm),
              "answer:" + std::to_string(CFG_ERR_DO_ACTION_ON_FAILOVER) + " ");
    EXPECT_EQ(Waiting(), 0u);
}

} // namespace
