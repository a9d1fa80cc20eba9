// Queries of data by an agent, relayed between it and the ECM that has begun to answer.
#include "query/query_data.h"

#include <optional>

#include "frame/failure.h"
#include "frame/peer/peer_selection.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/board.h"
#include "tests/fixture/component.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

// An agent, two ECMs and the component under test exchange queries by messages, and the tests
// follow each query from its first request to its last answer. Ask sends as the agent, Answer
// replies as an ECM to the last request it got, and Waiting tells whether the component still
// keeps the query. SESSION is usable, GONE has failed over, and SYSTEM stands in for GONE when a
// query names its domain. The last two fixtures use a whole board, to check which classes a locked
// system lets through and which domain a query reads.
constexpr uint16_t SESSION = 40, GONE = 41, SYSTEM = 1;
constexpr uint8_t REF = CFG_CFGI_REF_QUERY, DATA = CFG_CFGI_QUERY_DATA, DATA_EX = CFG_CFGI_QUERY_DATA_EX;
// Added to the phase of a last answer, it says that another one follows, and the query goes on
// waiting.
constexpr uint8_t MORE = 0x20;

// A query of a class, perhaps with a domain in front of it.
std::vector<uint8_t> Query(uint32_t uiClassId, std::optional<uint32_t> vs = {})
{
    std::vector<uint8_t> blocks;
    if (vs) {
        // Four bytes of header and eight of content make 12, and the length at byte 2 counts the
        // content only. The domain's number goes into the last four bytes.
        blocks = {112, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        memcpy(&blocks[8], &*vs, 4);
    }
    const size_t place = blocks.size();
    // The query block has 4 + 172 = 176 bytes with the class in its last four. Behind a domain it
    // starts at 12, so the class is then at 184.
    blocks.resize(place + 176);
    blocks[place] = 3;
    blocks[place + 2] = 172;
    memcpy(&blocks[place + 172], &uiClassId, 4);
    return blocks;
}

class QueryData : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        agent.emplace();
        ecm.emplace(204, 1);
        other.emplace(204, 2);
        CFG_ECMSLT_Init(ecm->id, CFG_ECMSLT_StatChangeNotify, pstLocal);
        // Both ECMs get the same rule, so either may be chosen. The tests therefore look which one
        // was asked before they answer.
        for (uint32_t uiCid : {ecm->id, other->id}) {
            CFG_SLT_RULE stRule = {0, 0, CFG_SLT_OPER_OTHER, 10, uiCid};
            ASSERT_EQ(CFG_SLT_AddSelectRule(&pstLocal->stEcmSlt.stSelector, &stRule, pstLocal), CFG_OK);
        }
        AddSession(SESSION)->usState = CFG_SESSION_STATE_READY;
        AddSession(GONE)->usState = CFG_SESSION_STATE_FAILOVER;
        AddSession(SYSTEM)->usState = CFG_SESSION_STATE_READY;
    }
    void TearDown() override
    {
        CFG_ECMSLT_UnInit(pstLocal);
        ComponentTest::TearDown();
    }

    // The last argument of Make is the number of blocks: 0 for none, 2 if a domain (112) comes
    // first, otherwise 1.
    void Ask(uint8_t type, uint16_t session, uint8_t phase = 0, const std::vector<uint8_t> &blocks = Query(0x1234))
    {
        agent->Send(agent->Make(type, session, phase, blocks, blocks.empty() ? 0 : blocks[0] == 112 ? 2 : 1));
        PLT_RunUntilIdle(5000);
    }
    // Answers the last request that reached the ECM.
    void Answer(TestAgent &from, uint8_t phase, uint32_t transNo = 0)
    {
        const CFG_CFGI_MSG_HDR head = from.answers.back().Head();
        DMS_MSG *msg = from.Make(head.ucMsgType, head.usSessionId, phase, {45, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 1);
        // The number in the header is still in network order and is copied as it is, while one
        // given by the caller has to be swapped.
        msg->uiTransNoBe = transNo ? __builtin_bswap32(transNo) : head.uiTransNo;
        from.Send(msg);
        PLT_RunUntilIdle(5000);
    }
    size_t Waiting() const { return pstLocal->pstWaitQueue[pstDomain->WaitQID].stMsgList.uiCount; }

    std::optional<TestAgent> agent, ecm, other;
};

TEST_F(QueryData, IsRelayedToOneEcmUntilItsLastAnswer)
{
    for (uint8_t type : {DATA, DATA_EX, REF}) {
        SCOPED_TRACE(type);
        agent->answers.clear();
        ecm->answers.clear();
        other->answers.clear();
        Ask(type, SESSION);
        // Exactly one ECM may have been asked. The assertion on the chosen one's count also fails
        // if neither was.
        TestAgent &one = ecm->answers.empty() ? *other : *ecm;
        ASSERT_EQ(one.answers.size(), 1u);
        for (size_t part = 1; part <= 3; ++part) {
            Answer(one, CFG_MSGTRANS_TYPE_MID_RSP);
            ASSERT_EQ(agent->answers.size(), part);
            EXPECT_EQ(agent->answers.back().Phase(), CFG_MSGTRANS_TYPE_MID_RSP);
            // Three rounds of almost the full limit pass it by far in sum. A limit counted from
            // the first request would have ended the query in the second round.
            PLT_Advance(CFG_QUERY_WAIT_MS - 1000); // an hour from the last message, not from the first
            // Make raises the number before it uses it, so stepping back by one gives the next
            // request the number of the running query.
            --agent->transNo;
            Ask(type, SESSION, CFG_MSGTRANS_TYPE_MID_REQ);
            ASSERT_EQ(one.answers.size(), 1 + part) << "the instance that knows the query";
        }
        // Only the reference query is tried with an announced further answer. It must still wait
        // after that and end with the plain one.
        if (type == REF) {
            Answer(one, CFG_MSGTRANS_TYPE_TER_RSP | MORE);
            EXPECT_EQ(Waiting(), 1u) << "another answer follows";
        }
        Answer(one, CFG_MSGTRANS_TYPE_TER_RSP);
        EXPECT_EQ(agent->answers.back().Phase(), CFG_MSGTRANS_TYPE_TER_RSP);
        EXPECT_EQ(Waiting(), 0u);

        const size_t heard = agent->answers.size();
        // Neither a late answer nor a further request may bring the ended query back or make the
        // agent hear more.
        Answer(one, CFG_MSGTRANS_TYPE_TER_RSP);
        --agent->transNo;
        Ask(type, SESSION, CFG_MSGTRANS_TYPE_MID_REQ);
        EXPECT_EQ(agent->answers.size(), heard) << "nothing is said about a query that has ended";
    }
}

TEST_F(QueryData, ARepeatedReferenceQueryWaitsOnce)
{
    Msg msg(agent->Make(REF, SESSION));
    // The same message is handed in twice, as if the agent had repeated it. Both go on to an ECM,
    // but only one entry may wait.
    for (int n = 0; n < 2; ++n) {
        DMS_MSG *pstRsp = nullptr;
        EXPECT_EQ(CFG_RefQueryOrgReqOnNormal(msg.get(), pstLocal, &pstRsp), CFG_OK);
        EXPECT_EQ(pstRsp, nullptr);
    }
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(Waiting(), 1u);
    EXPECT_EQ(std::max(ecm->answers.size(), other->answers.size()), 2u) << "both reach the same instance";
}

TEST_F(QueryData, IsAnsweredWhenNoEcmCanBeReached)
{
    PLT_RemovePeer(ecm->id, true);
    PLT_RemovePeer(other->id, true);
    for (uint8_t type : {DATA, REF}) {
        Ask(type, SESSION);
        // The answers add up over the loop, so the one for DATA is at 0 and the one for REF at 1.
        EXPECT_NE(agent->answers.at(type == REF).Result(), CFG_OK);
        EXPECT_EQ(Waiting(), 0u);
    }
}

TEST_F(QueryData, OfAFailedOverSessionRunsInTheDomainThatItNames)
{
    AddDomain(5);
    // Without a domain there is nothing to run the query in, so it is refused. This refusal is
    // answer 0 in the checks below.
    Ask(DATA, GONE);
    ASSERT_EQ(agent->answers.size(), 1u);
    EXPECT_EQ(agent->answers[0].Result(), CFG_ERR_DATAQUERY_ON_FAILOVER);

    Ask(DATA, GONE, 0, Query(0x1234, 5));
    TestAgent &one = ecm->answers.empty() ? *other : *ecm;
    ASSERT_EQ(one.answers.size(), 1u);
    EXPECT_EQ(Waiting(), 1u);
    // The agent knows his own session and number, the ECM those of the system.
    Answer(one, CFG_MSGTRANS_TYPE_MID_RSP);
    TestAgent namesake(152);
    // One step back serves both agents: the namesake's request and the agent's own next one get
    // the number of the running query.
    namesake.transNo = --agent->transNo;
    namesake.Ask(DATA, GONE, CFG_MSGTRANS_TYPE_MID_REQ);
    EXPECT_EQ(one.answers.size(), 1u) << "somebody else with the same number";
    // The session is made usable for this one request only, as a further request in a failed-over
    // session would end the query.
    DEP_GetSessionCB(GONE)->usState = CFG_SESSION_STATE_READY; // it does not end after all
    Ask(DATA, GONE, CFG_MSGTRANS_TYPE_MID_REQ);
    DEP_GetSessionCB(GONE)->usState = CFG_SESSION_STATE_FAILOVER;
    ASSERT_EQ(one.answers.size(), 2u);
    Answer(one, CFG_MSGTRANS_TYPE_TER_RSP);
    ASSERT_EQ(agent->answers.size(), 3u);
    // Both requests reached the ECM under the system's session and one common number. Both answers
    // came back under GONE and the agent's own number, one place further on because of the
    // refusal.
    for (size_t n : {0, 1}) {
        EXPECT_EQ(one.answers[n].Head().usSessionId, SYSTEM);
        EXPECT_EQ(one.answers[n].Head().uiTransNo, one.answers[0].Head().uiTransNo);
        EXPECT_EQ(agent->answers[n + 1].Head().usSessionId, GONE);
        EXPECT_EQ(__builtin_bswap32(agent->answers[n + 1].Head().uiTransNo), agent->transNo);
    }
    EXPECT_EQ(Waiting(), 0u);

    // A refusal must bear the number that the agent knows.
    PLT_RemovePeer(ecm->id, true);
    PLT_RemovePeer(other->id, true);
    Ask(DATA, GONE, 0, Query(0x1234, 5));
    ASSERT_EQ(agent->answers.size(), 4u);
    EXPECT_EQ(__builtin_bswap32(agent->answers[3].Head().uiTransNo), agent->transNo);
    EXPECT_EQ(agent->answers[3].Head().usSessionId, GONE);
}

// The session fails over while the query waits. Then either the agent asks on or the ECM answers,
// and each way must end the query with its own error code.
TEST_F(QueryData, EndsWithAnAnswerWhenItsSessionFailsOver)
{
    struct Case {
        bool bAnswer;
        uint32_t uiResult;
    };
    for (auto [bAnswer, uiResult] :
         {Case{false, CFG_ERR_DATAQUERY_ON_FAILOVER}, Case{true, CFG_ERR_QUERYDATA_RSP_ON_FAILOVER}}) {
        DEP_GetSessionCB(SESSION)->usState = CFG_SESSION_STATE_READY;
        ecm->answers.clear();
        other->answers.clear();
        Ask(DATA, SESSION);
        DEP_GetSessionCB(SESSION)->usState = CFG_SESSION_STATE_FAILOVER;
        --agent->transNo;
        if (bAnswer)
            Answer(ecm->answers.empty() ? *other : *ecm, CFG_MSGTRANS_TYPE_TER_RSP);
        else
            Ask(DATA, SESSION, CFG_MSGTRANS_TYPE_MID_REQ);
        EXPECT_EQ(agent->answers.back().Result(), uiResult);
        EXPECT_EQ(Waiting(), 0u);
        // If the first query had number 7, the counter is now at 7 after a further request or at 6
        // after an answer. Adding 2 gives 9 or 8, so the next query cannot meet a used number.
        agent->transNo += 2;
    }
}

// A peer may name any request that waits.
TEST_F(QueryData, IsNotTakenForAnEditOrACommit)
{
    Ask(DATA, SESSION);
    TestAgent &one = ecm->answers.empty() ? *other : *ecm;
    // Each pair is a session state with an answer type that belongs to it, so that state and type
    // alone would let the answer pass. Only the waiting request itself shows that it is a query.
    constexpr std::pair<uint16_t, uint8_t> ANSWERS[] = {
        {CFG_SESSION_STATE_PRE_COMMIT, CFG_CFGI_PRE_COMMIT},
        {CFG_SESSION_STATE_COMMIT_CHECK, CFG_CFGI_PRE_COMMIT},
        {CFG_SESSION_STATE_PRE_COMMIT, CFG_CFGI_VALIDATE},
        {CFG_SESSION_STATE_COMMIT_EFFECT, CFG_CFGI_COMMIT},
        {CFG_SESSION_STATE_COMMIT_PERSISTENT, CFG_CFGI_COMMIT},
        {CFG_SESSION_STATE_COMMIT_ROLLBACK, CFG_CFGI_STOP_COMMIT},
        {CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, CFG_CFGI_EDIT_CONFIG},
    };
    for (const auto &[state, type] : ANSWERS) {
        DEP_GetSessionCB(SESSION)->usState = state;
        DMS_MSG *msg = one.Make(type, SESSION, CFG_MSGTRANS_TYPE_TER_RSP, {45, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 1);
        // The answer bears the number of the waiting query, so that it is found by it.
        msg->uiTransNoBe = one.answers[0].Head().uiTransNo;
        one.Send(msg);
        PLT_RunUntilIdle(5000);
        EXPECT_EQ(Waiting(), 1u) << "answer " << +type << " in state " << state;
    }
    // None of the answers may have been passed on to the agent as the query's own.
    EXPECT_TRUE(agent->answers.empty());
}

class QueryRight : public BoardScenario
{
};

TEST_F(QueryRight, LeavesOnlyAFewClassesWhileTheSystemIsLocked)
{
    constexpr uint32_t REFUSED = 0x801F03;
    User user(*this);
    TestAgent agent(152);
    // The code given here is the one that refused queries get back later.
    ASSERT_EQ(MIM_ClassWhiteList_MakeReadyByCond(0, REFUSED, Local()), CFG_OK);
    ASSERT_EQ(DEP_LockSystemSet(1, 0), CFG_OK);
    auto Check = [&](uint8_t type, const std::vector<uint8_t> &blocks) {
        Msg msg(agent.Make(type, user.Id(), 0, blocks, 1));
        return CFG_CheckQueryRight(msg.get(), Local());
    };
    EXPECT_EQ(Check(DATA, Query(0x1234)), REFUSED);
    MIM_WHITE_LIST *pstList = MIM_ClassWhiteList_GetInstance();
    ASSERT_TRUE(pstList);
    uint32_t uiAllowed = 0x4321;
    pstList->puiCid = &uiAllowed;
    pstList->uiNum = 1;
    // The list now holds 0x4321 alone, so this class passes while 0x1234 stays refused.
    EXPECT_EQ(Check(DATA, Query(uiAllowed)), CFG_OK);
    EXPECT_EQ(Check(DATA, Query(uiAllowed, 0)), CFG_OK) << "a domain in front changes nothing";
    EXPECT_EQ(Check(DATA, Query(0x1234, 0)), REFUSED);
    EXPECT_EQ(Check(DATA, {}), REFUSED) << "a short message names no class";
    // The lock is applied to DATA but not to DATA_EX, even for a class that is not listed.
    EXPECT_EQ(Check(DATA_EX, Query(0x1234)), CFG_OK);
    // A temporary session is exempt as well: the query refused above passes once the type is
    // changed.
    DEP_GetSessionCB(user.Id())->uiType = CFG_SSN_TYPE_TEMPORARY;
    EXPECT_EQ(Check(DATA, Query(0x1234)), CFG_OK);
    MIM_ClassWhiteList_Destroy();
}

class RecordQuery : public VirtualSystems
{
protected:
    // All bytes of the answer, or its result.
    std::string Read(uint16_t session, const std::vector<uint8_t> &blocks)
    {
        board::Writer request(Agent().Id(), DATA_EX, session, Agent().NextTransNo());
        const board::Reply reply = Ask(Agent().Ask(request.AddWhole(blocks, blocks[0] == 112 ? 2 : 1).Take()));
        // The length is passed along because the answer is binary, and a zero byte would otherwise
        // cut the string short.
        return reply.result ? std::to_string(reply.result)
                            : std::string(reinterpret_cast<const char *>(reply.message.get()),
                                          DMS_MsgLenGet(reply.message.get()));
    }
};

TEST_F(RecordQuery, NamesItsDomainOnlyWhenItHasNoSession)
{
    using testing::HasSubstr;
    CreateRedAndBlue();
    const auto isVlan = [](const MIM_CLASS_INFO *info) { return info->acName == std::string("vlan"); };
    const auto classes = board::Classes();
    const uint32_t vlan = (*std::ranges::find_if(classes, isVlan))->uiCid;
    const auto onlyRed = testing::AllOf(HasSubstr("red"), testing::Not(HasSubstr("blue")));
    User user(*this, false, {.vs = RED});
    EXPECT_THAT(Read(user.Id(), Query(vlan)), onlyRed);
    // The session's domain wins, so naming BLUE still gives the records of RED.
    EXPECT_THAT(Read(user.Id(), Query(vlan, BLUE)), onlyRed);
    EXPECT_EQ(Read(CFG_SESSION_NONE, Query(vlan)), std::to_string(CFG_ERR_DATAQUERY_ON_FAILOVER));
    EXPECT_THAT(Read(CFG_SESSION_NONE, Query(vlan, RED)), onlyRed);

    const std::string refused = std::to_string(CFG_ERR_DATAQUERY_ON_FAILOVER);
    DEP_GetSessionCB(user.Id())->usState = CFG_SESSION_STATE_FAILOVER; // somebody is ending it
    EXPECT_THAT(Read(user.Id(), Query(vlan, RED)), onlyRed);
    // A session that is failing over still limits what may be named: its own RED is read, while
    // BLUE and 0 are refused.
    EXPECT_EQ(Read(user.Id(), Query(vlan, BLUE)), refused);
    EXPECT_EQ(Read(user.Id(), Query(vlan, 0)), refused);
}

} // namespace
