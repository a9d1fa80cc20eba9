// On a whole board: an agent's program dies in the midst of its work, and the others go on.
#include "session/session.h"
#include "tests/fixture/board.h"

namespace
{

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
    const uint32_t uiVictim = victim->Id();
    board::Session session(*victim);
    ASSERT_EQ(Wait(session.Open({})), CFG_OK);
    ASSERT_EQ(Ask(session.Begin()).result, CFG_OK);
    EXPECT_EQ(Wait(session.Edit("port port1 mtu 1234")).result, CFG_OK);
    EXPECT_EQ(Ask(session.Lock()).result, CFG_OK);
    User other(*this);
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
        board::Session session(*victim);
        const board::Task<uint32_t> answer = session.Open({});
    }
    victim.reset();
    PLT_RunUntilIdle(5000);
    EXPECT_TRUE(Run([&] { return SessionsOf(uiVictim) == 0; }, 20000));
}

} // namespace
