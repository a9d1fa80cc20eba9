// On a whole board: an agent's program dies in the midst of its work, and the others go on.
#include "file/configuration_file.h"
#include "file/save/save.h"
#include "frame/message/application_message.h"
#include "query/action.h"
#include "session/create_session.h"
#include "session/end_session.h"
#include "session/session.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

// Destroys an agent's object in the midst of its work, lets board time pass and checks that its
// sessions and locks are gone while others can go on. SessionsOf is the measure for most tests: it
// counts the sessions that the component still keeps for an agent's id. The last two tests look at
// mix-ups instead, between the answers to two requests and between a dead program and the owner of
// a session that it named.
class AgentGone : public BoardScenario
{
protected:
    static uint32_t SessionsOf(uint32_t uiAgent)
    {
        uint32_t uiNum = 0;
        CFG_CheckConnect(uiAgent, &uiNum, g_pstCfgThis);
        return uiNum;
    }
};

TEST_F(AgentGone, ItsEditsAndLocksGoWithIt)
{
    auto victim = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    // Copied while the agent lives, because the check after its end still asks for it.
    const uint32_t uiVictim = victim->Id();
    board::Session session(*victim);
    ASSERT_EQ(Wait(session.Open({})), CFG_OK);
    ASSERT_EQ(Ask(session.Begin()).result, CFG_OK);
    EXPECT_EQ(Wait(session.Edit("port port1 mtu 1234")).result, CFG_OK);
    EXPECT_EQ(Ask(session.Lock()).result, CFG_OK);
    User other(*this);
    // Shows that the lock is really held; otherwise the success after the agent's end would prove
    // nothing.
    EXPECT_NE(other.Lock(), CFG_OK);

    victim.reset();
    EXPECT_TRUE(Run([&] { return SessionsOf(uiVictim) == 0; }, 20000));
    EXPECT_EQ(other.Lock(), CFG_OK);
    EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("1234")));
}

// A commit keeps the component from reading of the end before it reads of the return.
TEST_F(AgentGone, EachTimeHoweverSoonItIsBack)
{
    auto victim = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    const uint32_t uiVictim = victim->Id();
    User other(*this);
    for (int life = 0; life < 3; ++life) {
        User user(*this, *victim);
        // In the second and third life this succeeds only if the lock of the life before has gone
        // by then.
        EXPECT_EQ(user.Lock(), CFG_OK);
        victim.reset();
        victim = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    }
    EXPECT_TRUE(Run([&] { return SessionsOf(uiVictim) == 0; }, 20000));
    EXPECT_EQ(other.Lock(), CFG_OK);
}

TEST_F(AgentGone, AlsoBeforeItsFirstRequestIsRead)
{
    auto victim = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    const uint32_t uiVictim = victim->Id();
    {
        // The scope ends the task and the session object before the agent that they were made
        // with.
        board::Session session(*victim);
        const board::Task<uint32_t> answer = session.Open({});
    }
    victim.reset();
    PLT_RunUntilIdle(5000);
    EXPECT_TRUE(Run([&] { return SessionsOf(uiVictim) == 0; }, 20000));
}

// A program without a session counts from the beginning when it is back, and its action still waits.
TEST_F(AgentGone, NoAnswerIsTakenForThatToAnotherRequest)
{
    board::Agent program(PLT_TYPE_SNMP);
    const uint32_t number = program.NextTransNo();
    // Both requests carry the same sender, the same transaction number and session 0, so these do
    // not tell their answers apart.
    const auto act = [&](uint32_t classId, board::Bytes record, uint32_t fields) -> board::Task<uint32_t> {
        DMS_MSG *request = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_ACTION, program.Id(), &request);
        request->uiTransNoBe = __builtin_bswap32(number);
        CMF_SetSessionID(request, 0);
        CMF_AddAtom(request, CFG_ATOM_ACTION, classId, static_cast<uint32_t>(record.size()), record.data(), fields);
        const board::Reply reply = co_await program.Ask(board::Message(request));
        co_return reply.result;
    };
    CFG_SAVE_REC save{.ucIsSaveRelDb = 1, .ucSaveStartup = 1, .ucWholeConfig = 1};
    CFG_MakeStartupFullPath(0, 0, "x.cfg", save.szFileName, Local());
    const char choice[303] = "x.cfg";
    // Started but not awaited, so that it is still open when the second request is refused. Each
    // task must then get its own result.
    board::Task<uint32_t> first = act(CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM);
    EXPECT_EQ(Wait(act(CFG_ACTION_SET_STARTUP, board::BytesOf(choice), 7)), CFG_ERR_COMPMSG_INVALID);
    EXPECT_EQ(Wait(std::move(first), 60000), CFG_OK);
}

class WithRed : public WithVirtualSystems<AgentGone>
{
};

TEST_F(WithRed, ARefusedRequestForASessionEndsNobodyElses)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    User user(*this);
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 2"}), 0u);
    ASSERT_TRUE(Run([] { return StateOf(RED) != CFG_VS_RUNNING; }, MINUTE_MS));
    auto program = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    CFG_DELETE_SESSION_BODY body{};
    body.stValue.usCreateMode = 1;
    body.stValue.uiVrId = RED;
    // Skips the block head at the front of the struct, since Add is given the type and the value
    // apart.
    const board::Bytes value = board::BytesOf(body).subspan(sizeof(CFG_CFGI_BLOCK));
    // The request names the session of another program. When its sender dies, that session must
    // not be taken for one of the sender's.
    board::Writer(program->Id(), CFG_CFGI_CREATE_SESSION, user.Id(), program->NextTransNo())
        .Add(CFG_BLOCK_DELETE_SESSION, value)
        .SendTo(PLT_CFG_PID);
    program.reset();
    // A condition that is never true lets the whole 20 seconds pass, so that any clean-up has had
    // its time.
    Run([] { return false; }, 20000);
    EXPECT_TRUE(DEP_GetSessionCB(user.Id()));
}

} // namespace
