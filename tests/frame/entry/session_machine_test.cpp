// Requests at the wrong moment, on a whole board: the session's table has a row for each, or refuses it.
#include "tests/commit/scripted_fixture.h"

namespace
{

class SessionMachine : public ScriptedBoard
{
protected:
    // A request without any block. Nobody waits for its answer.
    void Send(uint8_t type, uint16_t session)
    {
        board::Writer(Agent().Id(), type, session, Agent().NextTransNo()).SendTo(PLT_CFG_PID);
    }
    void ExpectAtRest()
    {
        EXPECT_TRUE(Run([&] { return !IsLocked(); }, 20000));
        User user(*this);
        EXPECT_EQ(user.Edit("probe 1 level " + std::to_string(++level)), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    int level = 0;
};

TEST_F(SessionMachine, NoTypeOfRequestHarmsAMissingAnIdleOrAReadySession)
{
    for (uint8_t type = 0; type <= CFG_CFGI_TEST + 1; ++type) {
        SCOPED_TRACE(+type);
        User idle(*this), ready(*this);
        ASSERT_EQ(idle.EndTransaction(), 0u);
        ASSERT_EQ(ready.Edit("port a"), 0u);
        for (uint16_t session : {uint16_t{9999}, idle.Id(), ready.Id()})
            Send(type, session);
        EXPECT_EQ(Wait(idle.Session().End(), 20000), 0u);
        EXPECT_EQ(Wait(ready.Session().End(), 20000), 0u);
        ExpectAtRest();
        EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("port a")));
    }
}

TEST_F(SessionMachine, NoRequestInTheMidstOfWorkKeepsItFromItsEnd)
{
    const auto rollback = [](User &user) -> board::Task<uint32_t> {
        const board::Session::Earlier earlier{.commits = 1};
        board::Reply reply = co_await user.Session().Rollback(earlier);
        co_return reply.result;
    };
    for (const uint16_t state : {CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, CFG_SESSION_STATE_PRE_COMMIT,
                                 CFG_SESSION_STATE_COMMIT_EFFECT, CFG_SESSION_STATE_ROLLBACK_FIR})
        for (const uint8_t type :
             {CFG_CFGI_CANCEL, CFG_CFGI_EDIT_CONFIG, CFG_CFGI_EDIT_SESSION, CFG_CFGI_LOCK_CONFIG,
              CFG_CFGI_UNLOCK_CONFIG, CFG_CFGI_CREATE_TRANS, CFG_CFGI_DELETE_TRANS, CFG_CFGI_UPDATE, CFG_CFGI_DISCARD,
              CFG_CFGI_COMMIT, CFG_CFGI_DISCARD_EDIT, CFG_CFGI_VALIDATE}) {
            SCOPED_TRACE(testing::Message() << "state " << state << ", type " << +type);
            User user(*this);
            const std::string port = "port p" + std::to_string(state) + "-" + std::to_string(type) + " ";
            const bool edits = state == CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE,
                       rollsBack = state == CFG_SESSION_STATE_ROLLBACK_FIR;
            ASSERT_EQ(user.Edit(port + "mtu 1600"), 0u);
            ASSERT_EQ(rollsBack ? user.Commit() : 0, 0u);
            board::Task<uint32_t> work = edits       ? Edit(user, "bundle b count 2")
                                         : rollsBack ? rollback(user)
                                                     : Commit(user);
            ASSERT_TRUE(StepTo(user, state));
            Send(type, user.Id());
            EXPECT_EQ(Wait(std::move(work), 20000), 0u);
            EXPECT_EQ(Wait(user.Session().End(), 20000), 0u);
            EXPECT_EQ(Running().find(port) != std::string::npos, !edits && !rollsBack);
            ExpectAtRest();
        }
}

} // namespace
