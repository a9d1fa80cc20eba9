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

// Agents act on these codes: one tells them to open a new session, another to begin a transaction.
TEST_F(SessionMachine, EveryRequestOfAnAgentIsAnsweredAsTheStateOfItsSessionSays)
{
    constexpr struct {
        uint8_t type;
        uint32_t missing, idle, ready; // the results of a request without blocks
    } CASES[] = {
        {CFG_CFGI_EDIT_CONFIG, 0x00801F38, CFG_ERR_EDITCONFIG_REQ_ON_IDLE, CFG_OK},
        {CFG_CFGI_SET_CLI_VIEW, CFG_ERR_SET_VIEW_ON_FAILOVER, CFG_OK, CFG_OK},
        {CFG_CFGI_QUERY_DATA, 0x00801F38, CFG_ERR_CLASS_INVALID, CFG_ERR_CLASS_INVALID},
        {CFG_CFGI_ACTION, 0x00801F38, CFG_ERR_CLASS_INVALID, CFG_ERR_CLASS_INVALID},
        {CFG_CFGI_EDIT_SESSION, CFG_ERR_SESSION_IS_NOT_EXIST, CFG_OK, CFG_OK},
        {CFG_CFGI_CREATE_SESSION, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID},
        {CFG_CFGI_DELETE_SESSION, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID},
        {CFG_CFGI_LOCK_CONFIG, CFG_ERR_LOCK_CONFIG_ON_FAILOVER, CFG_OK, CFG_ERR_OTHER_USER_LOCK},
        {CFG_CFGI_UNLOCK_CONFIG, CFG_ERR_SESSION_IS_NOT_EXIST, CFG_ERR_IS_USER_UNLOCKED, CFG_ERR_IS_USER_UNLOCKED},
        {CFG_CFGI_CREATE_TRANS, 0x00801F38, CFG_ERR_COMPMSG_INVALID, CFG_ERR_TRANSACTION_ALREADY_CREATED},
        {CFG_CFGI_DELETE_TRANS, CFG_OK, CFG_OK, CFG_OK},
        {CFG_CFGI_UPDATE, 0x00801F38, CFG_ERR_UPDATE_ON_IDLE, CFG_OK},
        {CFG_CFGI_DISCARD, 0x00801F38, CFG_ERR_TRANSACTION_NOT_EXIST, CFG_ERR_PARA_INVALID},
        {CFG_CFGI_COMMIT, CFG_ERR_SSN_FSM_FOULUP, CFG_ERR_COMMIT_ON_IDLE, CFG_ERR_PARA_NULLPTR},
        {CFG_CFGI_SAVE, CFG_ERR_SSN_FSM_FOULUP, CFG_ERR_COMPMSG_UNKNOWN, CFG_ERR_COMPMSG_UNKNOWN},
        {CFG_CFGI_BUILDRUN, CFG_ERR_SESSION_IS_FAILOVER, CFG_ERR_OP_TYPE_INVALID, CFG_ERR_OP_TYPE_INVALID},
        {CFG_CFGI_QUERY_UNCOMMITTED, CFG_ERR_SESSION_IS_FAILOVER, CFG_ERR_OP_TYPE_INVALID, CFG_ERR_OP_TYPE_INVALID},
        {CFG_CFGI_DELETE_STARTUP, CFG_ERR_DEL_CFGFILE_ON_FAILOVER, CFG_ERR_FILENAME_INVALID, CFG_ERR_FILENAME_INVALID},
        {CFG_CFGI_SYN_CFG_DIFF, CFG_ERR_SESSION_IS_FAILOVER, CFG_ERR_OP_TYPE_INVALID, CFG_ERR_OP_TYPE_INVALID},
        {CFG_CFGI_FULL_SYNC, CFG_ERR_FULLSYNC_ON_FAILOVER, CFG_ERR_OP_TYPE_INVALID, CFG_ERR_OP_TYPE_INVALID},
        {CFG_CFGI_QUERY_STARTUP, CFG_ERR_SESSION_IS_FAILOVER, CFG_ERR_OP_TYPE_INVALID, CFG_ERR_OP_TYPE_INVALID},
        {CFG_CFGI_QUERY_SSN_EXIST, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID},
        {CFG_CFGI_LOCK_VR_CONFIG, CFG_ERR_ISSU_LOCK_CONFIG_ON_FAILOVER, CFG_ERR_PARA_INVALID, CFG_ERR_PARA_INVALID},
        {CFG_CFGI_QUERY_DATA_EX, CFG_ERR_DATAQUERY_ON_FAILOVER, CFG_ERR_CLASS_INVALID, CFG_ERR_CLASS_INVALID},
        {CFG_CFGI_DISCARD_EDIT, CFG_ERR_TRANSACTION_NOT_EXIST, CFG_ERR_TRANSACTION_NOT_EXIST, 0x00801F32},
        {CFG_CFGI_CMF_LOCK, CFG_ERR_SESSION_IS_FAILOVER, CFG_ERR_COMPMSG_INVALID, CFG_ERR_COMPMSG_INVALID},
        {CFG_CFGI_VALIDATE, CFG_ERR_SESSION_STATE_INVALID, CFG_ERR_SESSION_STATE_INVALID, CFG_OK},
        {CFG_CFGI_TEST, CFG_ERR_SESSION_STATE_INVALID, CFG_OK, CFG_OK},
    };
    for (const auto &expected : CASES) {
        SCOPED_TRACE(+expected.type);
        const auto answer = [&](uint16_t session) {
            return Ask(Agent().Ask(board::Writer(Agent().Id(), expected.type, session, Agent().NextTransNo()).Take()))
                .result;
        };
        User idle(*this), ready(*this);
        ASSERT_EQ(idle.EndTransaction(), 0u);
        ASSERT_EQ(ready.Edit("port a"), 0u);
        EXPECT_EQ(answer(9999), expected.missing);
        EXPECT_EQ(answer(idle.Id()), expected.idle);
        EXPECT_EQ(answer(ready.Id()), expected.ready);
        idle.End();
        ready.End();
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
