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

} // namespace
