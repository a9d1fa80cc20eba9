// Messages that aren't what they say, and requests of one session that don't wait for each other's answers: neither
// harms the session's work, nor anybody else.
#include <filesystem>

#include "file/save/save.h"
#include "file/startup/startup_file.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "platform/messaging/ha.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

constexpr uint32_t SOON_MS = 20000, MINUTE_MS = 60000;
constexpr uint8_t REQUEST = CFG_MSGTRANS_TYPE_ORG_REQ, GOES_ON = CFG_MSGTRANS_TYPE_MID_REQ,
                  ANSWER = CFG_MSGTRANS_TYPE_TER_RSP;

template <class Make> board::Task<uint32_t> Begun(Make make)
{
    board::Asker::Question question = make();
    board::Reply reply = co_await question;
    co_return reply.result;
}

class StrayMessage : public ScriptedBoard
{
protected:
    static void Steps(int number)
    {
        while (number-- && PLT_Step())
            ;
    }
    // The number under which the session's request waits.
    uint32_t NumberOf(const User &user) const
    {
        for (uint16_t queue = 0; queue < Local()->QueueNum; ++queue)
            for (const CFG_WAIT_MSG_BUF &context : ListOf<CFG_WAIT_MSG_BUF>(Local()->pstWaitQueue[queue].stMsgList))
                if (context.usSessionId == user.Id())
                    return context.uiTransNo;
        return CFG_TRANS_NONE;
    }
    static void Post(const board::Agent &sender, uint8_t type, uint8_t phase, uint16_t session, uint32_t number)
    {
        const std::array<uint32_t, 2> success{};
        board::Message message = board::Writer(sender.Id(), type, session, number)
                                     .Add(CFG_BLOCK_FILE_RESULT, board::BytesOf(success))
                                     .Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), phase)
                                     .Take();
        const uint32_t length = DMS_MsgLenGet(message.get());
        QEB_SEND_MSG(PLT_CFG_PID, 0, CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG, message.release(), length);
    }
};

TEST_F(StrayMessage, LeavesTheRequestAloneWhoseNumberItHas)
{
    struct Case {
        bool rollsBack;
        uint8_t type, phase;
        int after; // so many messages
    };
    const Case CASES[] = {
        {false, CFG_CFGI_QUERY_DATA, REQUEST, 3}, {false, CFG_CFGI_ACTION, REQUEST, 5},
        {false, CFG_CFGI_REF_QUERY, REQUEST, 7},  {false, CFG_CFGI_QUERY_DATA, GOES_ON, 5},
        {false, CFG_CFGI_TEST, ANSWER, 5},        {false, CFG_CFGI_COMMIT, ANSWER, 7},
        {true, CFG_CFGI_SAVE, ANSWER, 3},         {true, CFG_CFGI_DELETE_CKP, ANSWER, 5},
        {true, CFG_CFGI_LOC_VERIFY, ANSWER, 8},
    };
    User other(*this);
    uint32_t mtu = 2000;
    for (const Case &c : CASES) {
        SCOPED_TRACE(testing::Message() << "type " << +c.type << " phase " << +c.phase);
        User user(*this);
        const std::string line = "port a mtu " + std::to_string(++mtu);
        ASSERT_EQ(user.Edit(line), 0u);
        if (c.rollsBack) {
            ASSERT_EQ(user.Commit(), 0u);
        }
        const board::Session::Earlier last{.commits = 1};
        board::Task<uint32_t> work =
            c.rollsBack ? Begun([&] { return user.Session().Rollback(last); }) : ScriptedBoard::Commit(user);
        Steps(c.after);
        const uint32_t number = NumberOf(user);
        ASSERT_NE(number, CFG_TRANS_NONE);
        Post(c.phase == ANSWER ? Host().Line() : Agent(), c.type, c.phase, user.Id(), number);
        ASSERT_TRUE(Run([&] { return work.Done(); }, SOON_MS));
        if (c.phase != REQUEST) { // whose refusal the agent takes for the commit's
            EXPECT_EQ(work.Value(), 0u);
        }
        Run([] { return false; }, MINUTE_MS);
        EXPECT_EQ(Running().find(line) != std::string::npos, !c.rollsBack);
        EXPECT_EQ(other.Edit("port b mtu " + std::to_string(mtu)), 0u);
        EXPECT_EQ(other.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
}

TEST_F(StrayMessage, IsNotObeyedInAReservedSessionNorAsAnOrderOfTheFramework)
{
    for (uint16_t session = 0; session <= CFG_SSN_LAST_BUILT_IN; ++session) {
        const board::Reply reply =
            Ask(Agent().Ask(board::Writer(Agent().Id(), CFG_CFGI_DISCARD, session, Agent().NextTransNo()).Take()));
        EXPECT_EQ(reply.result, CFG_ERR_SESSION_IS_NOT_EXIST) << session;
    }
    DMS_MSG *order = CFG_MsgCreate(Agent().Id(), 64);
    order->ucMsgType = PLT_HA_STOP_PRIMARY;
    QEB_SEND_MSG(PLT_CFG_PID, 0, 0x20, order, 64);
    Run([] { return false; }, MINUTE_MS);
    User user(*this);
    EXPECT_EQ(user.Edit("port a"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
}

TEST_F(StrayMessage, IsNotObeyedInTheSessionOfAnotherAgent)
{
    User anna(*this, Host().Line());
    ASSERT_EQ(anna.Lock(), 0u);
    ASSERT_EQ(anna.Edit("port a"), 0u);
    for (const uint8_t type : {CFG_CFGI_DISCARD, CFG_CFGI_DELETE_TRANS, CFG_CFGI_UNLOCK_CONFIG}) {
        const board::Reply reply =
            Ask(Agent().Ask(board::Writer(Agent().Id(), type, anna.Id(), Agent().NextTransNo()).Take()));
        EXPECT_EQ(reply.result, CFG_ERR_SESSION_IS_NOT_EXIST) << +type;
    }
    DMS_MSG *made = nullptr;
    ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_ACTION, Agent().Id(), &made), 0u);
    board::Message action(made);
    action->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
    CMF_SetSessionID(action.get(), anna.Id());
    const CFG_SAVE_REC save{};
    CMF_AddAtom(action.get(), CFG_ATOM_ACTION, CFG_ACTION_SAVE, sizeof save, &save, CFG_SAVE_FIELD_NUM);
    EXPECT_EQ(Ask(Agent().Ask(std::move(action))).result, CFG_ERR_SESSION_IS_NOT_EXIST);

    User other(*this);
    EXPECT_NE(other.Edit("port b"), 0u) << "her lock holds";
    EXPECT_EQ(anna.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port a"));
}

// An agent may send a session's requests one behind the other.
TEST_F(StrayMessage, ASessionsRequestsDoNotTakeEachOthersAnswers)
{
    User anna(*this), bob(*this, Host().Line());
    for (int after : {1, 3, 6}) { // the first one is the board's first commit, with the base of all checkpoints
        SCOPED_TRACE(after);
        ASSERT_EQ(anna.Edit("port a" + std::to_string(after)), 0u);
        board::Task<uint32_t> commit = ScriptedBoard::Commit(anna, {.label = "step" + std::to_string(after)});
        Steps(after);
        board::Task<uint32_t> save = Begun([&] { return anna.Session().Save("annas.cfg"); });
        ASSERT_TRUE(Run([&] { return commit.Done() && save.Done(); }, MINUTE_MS));
        EXPECT_EQ(commit.Value(), 0u);
        EXPECT_EQ(Ask(bob.Session().Save("bobs.cfg"), MINUTE_MS).result, 0u);

        ASSERT_EQ(anna.Edit("port b" + std::to_string(after)), 0u);
        commit = ScriptedBoard::Commit(anna);
        Steps(after);
        const board::Session::Earlier last{.commits = 1};
        EXPECT_EQ(Ask(after == 3 ? ClearPort(anna.Session()) : anna.Session().Rollback(last)).result,
                  CFG_ERR_SYSTEM_BUSY);
        EXPECT_EQ(Wait(std::move(commit), SOON_MS), 0u);
        EXPECT_THAT(Running(), HasSubstr("port b" + std::to_string(after)));
    }
}

TEST_F(StrayMessage, ASaveBehindTheEndOfItsSessionHoldsNobodyUp)
{
    User leaving(*this), other(*this);
    board::Task<uint32_t> end = leaving.Session().End();
    board::Task<uint32_t> save = Begun([&] { return leaving.Session().Save("late.cfg"); });
    EXPECT_TRUE(Run([&] { return end.Done() && save.Done(); }, MINUTE_MS));
    EXPECT_EQ(Ask(other.Session().Save("other.cfg"), MINUTE_MS).result, 0u);
}

// One message may hold several actions; one that takes its time answers for all.
TEST_F(StrayMessage, ASaveAnswersForTheActionBesideIt)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port a"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    CFG_SAVE_REC save{.ucIsSaveRelDb = 1, .ucSaveStartup = 1, .ucWholeConfig = 1};
    char folder[CFG_PATH_LEN] = "";
    CFG_MakeStartupFullPath(0, 0, "", folder, nullptr);
    (std::string(folder) + "both.cfg").copy(save.szFileName, sizeof save.szFileName - 1);
    const uint32_t keep = 1;
    DMS_MSG *made = nullptr;
    ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_ACTION, Agent().Id(), &made), 0u);
    board::Message message(made);
    message->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
    CMF_SetSessionID(message.get(), user.Id());
    CMF_AddAtom(message.get(), CFG_ATOM_ACTION, CFG_ACTION_SAVE, sizeof save, &save, CFG_SAVE_FIELD_NUM);
    CMF_AddAtom(message.get(), CFG_ATOM_ACTION, CFG_ACTION_PERF_TRACE, sizeof keep, &keep, 1);
    EXPECT_EQ(Ask(Agent().Ask(std::move(message)), MINUTE_MS).result, 0u);
    EXPECT_TRUE(std::filesystem::exists(Real(save.szFileName)));
}

// Everybody else's requests wait for the end of a trial, and a trial for nobody.
class TrialInVirtualSystem : public WithVirtualSystems<ScriptedBoard>
{
protected:
    void SetUp() override
    {
        WithVirtualSystems<ScriptedBoard>::SetUp();
        ASSERT_EQ(Create(RED, "red"), 0u);
        ASSERT_EQ(Create(BLUE, "blue"), 0u);
        ASSERT_TRUE(ComesToRun(BLUE));
    }
    static board::Asker::Question LockForScript(User &script)
    {
        const CFG_SCRIPT_LOCK_PARA lock{65535, script.Id(), 0, CFG_SCRIPT_LOCK_EXCLUSIVE, 0};
        return script.Session().LockForScript(lock);
    }
};

TEST_F(TrialInVirtualSystem, EndsAtItsTimeWhateverWaitsElsewhere)
{
    User anna(*this, false, {.vs = RED}), script(*this, false, {.vs = BLUE});
    for (int after : {1, 3, 8, 1000}) { // while its commit runs, and behind it
        SCOPED_TRACE(after);
        ASSERT_EQ(anna.Edit("vlan 3 5 descr tried"), 0u);
        board::Task<uint32_t> trial = ScriptedBoard::Commit(anna, {.kind = 3, .trialSeconds = 60});
        for (int n = after; n && PLT_Step(); --n)
            ;
        board::Task<uint32_t> inner = ConfigureInside(Host().App(), "port inner" + std::to_string(after));
        EXPECT_EQ(Wait(std::move(trial), SOON_MS), 0u);
        EXPECT_THAT(Running(RED), HasSubstr("tried"));
        EXPECT_EQ(Ask(LockForScript(script)).result, CFG_ERR_SYSTEM_BUSY);
        EXPECT_NE(Reset(BLUE), 0u);
        EXPECT_TRUE(Run([&] { return Running(RED).find("tried") == std::string::npos; }, 2 * MINUTE_MS));
        EXPECT_EQ(Wait(std::move(inner), MINUTE_MS), 0u);
    }
}

TEST_F(TrialInVirtualSystem, AnEditWaitsNoLongerBecauseItIsTriedAgain)
{
    board::Agent snmp(PLT_TYPE_SNMP);
    User script(*this, false, {.vs = RED}), station(*this, snmp, true, {.vs = BLUE});
    ASSERT_EQ(Ask(LockForScript(script)).result, 0u);
    board::Task<uint32_t> edit = ScriptedBoard::Edit(station, "vlan 4 7");
    ASSERT_TRUE(Run([&] { return edit.Done(); }, 2 * MINUTE_MS));
    EXPECT_EQ(edit.Value(), CFG_ERR_SYSTEM_BUSY);
}

} // namespace
