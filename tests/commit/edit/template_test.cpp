// Edits in a virtual system with configuration templates, with a DBMS and a command line played by
// hand.
#include "commit/edit/template_edit.h"
#include "ha/partner.h"
#include "tests/commit/edit_fixture.h"
#include "tests/fixture/agent.h"

namespace
{

// Plays the DBMS and the command line with two test agents, so that a test decides when each step
// of an edit with templates is answered or refused. Start sends the edit, HasGenerated answers the
// DBMS's last build request, HasReplayed the command line's last notification, and Replay makes
// further edits under that notification's transaction number. The order is generate, replay,
// generate; after a refusal one more generation, the undo, has to be answered before the edit is
// done.
constexpr uint32_t REFUSED = 0x00801234;

class TemplateTest : public EditTest
{
protected:
    void SetUp() override
    {
        EditTest::SetUp();
        ASSERT_EQ(PLT_DepSet("template", CFG_SESSION_NONE, "1"), CFG_OK);
        generator.emplace(PLT_TYPE_DBMS + 10000);
        // Build requests go to the address kept here, so the played DBMS takes the place of the
        // usual one until TearDown looks that up again.
        pstLocal->uiDbmsCid = generator->id;
        line.emplace(CFG_COMP_TYPE_CLI);
    }
    void TearDown() override
    {
        // The pending edit is a coroutine that uses the fixture's agent, so it has to go before
        // the base class destroys that.
        task.reset();
        PLT_DepSet("template", CFG_SESSION_NONE, "0");
        PLT_RemovePeer(line->id, false);
        PLT_RemovePeer(generator->id, false);
        pstLocal->uiDbmsCid = CFG_GetComponetIDByLoc(PLT_TYPE_DBMS, 0);
        EditTest::TearDown();
    }

    void Start(const std::vector<Line> &lines)
    {
        task = Send(Request(lines));
        PLT_RunUntilIdle(5000);
    }
    // The kinds of all that the DBMS has been asked to generate.
    std::vector<uint32_t> Generated() const
    {
        std::vector<uint32_t> kinds;
        for (const TestAgent::Answer &request : generator->answers)
            kinds.push_back(request.At<uint32_t>(44));
        return kinds;
    }
    // The last request of that type.
    static const CFG_CFGI_MSG_HDR &Asked(const TestAgent &peer, uint8_t type)
    {
        // The search runs from the newest entry backwards, because the command line's list also
        // holds the replies to its own edits and the last entry need not be a request.
        size_t n = peer.answers.size() - 1;
        while (n > 0 && peer.answers[n].Head().ucMsgType != type)
            --n;
        return peer.answers[n].Head();
    }
    static board::Message Answer(const TestAgent &peer, uint8_t type, uint32_t code)
    {
        const CFG_CFGI_MSG_HDR &request = Asked(peer, type);
        // Type, session and transaction number are copied from the request, so that the answer
        // belongs to the step that is waiting.
        board::Writer answer(peer.id, request.ucMsgType, request.usSessionId, 0);
        uint16_t phase = CFG_MSGTRANS_TYPE_TER_RSP;
        return answer.Result(code)
            .Set(offsetof(CFG_CFGI_MSG_HDR, uiTransNo), request.uiTransNo)
            .Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), phase)
            .Take();
    }
    void HasGenerated(uint32_t code = 0)
    {
        DMS_MSG *pstRsp = nullptr;
        board::Message answer = Answer(*generator, CFG_CFGI_BUILDRUN, code);
        // The answer is handed straight to the handler instead of being sent. If that leaves a
        // response in pstRsp, the edit is finished and the agent gets it.
        CFG_GenCDBBdrRspProc(answer.get(), pstLocal, &pstRsp);
        if (pstRsp)
            CFG_MsgSend(agent->Id(), pstRsp, pstLocal);
        PLT_RunUntilIdle(5000);
    }
    void HasReplayed(uint32_t code = 0)
    {
        line->Send(Answer(*line, CFG_CFGI_EDIT_NOTIFY, code).release());
        PLT_RunUntilIdle(5000);
    }
    // An edit that the command line makes of a template, as a part of the agent's.
    uint32_t Replay(const char *text)
    {
        board::Message request = Request({text}, CFG_EDIT_MODE_ALL);
        CFG_CommMsgSendIdSet(request.get(), line->id);
        CFG_CFGI_MSG_HDR &head = *CfgiHead(request.get());
        // This number ties the replayed edit to the one that the command line was notified of.
        head.uiTransNo = Asked(*line, CFG_CFGI_EDIT_NOTIFY).uiTransNo;
        head.usCmdFlag |= CFG_CMD_FLAG_TEMPLATE;
        size_t before = line->answers.size();
        line->Send(request.release());
        PLT_RunUntilIdle(5000);
        // Without a new answer the result is UINT32_MAX, so that an older reply is not taken for
        // this one.
        return line->answers.size() > before ? line->answers.back().Result() : UINT32_MAX;
    }

    std::optional<TestAgent> generator, line;
    std::optional<board::Task<board::Reply>> task;
};

TEST_F(TemplateTest, TemplatesAddToTheEdit)
{
    Start({"port a"});
    EXPECT_EQ(Generated(), std::vector<uint32_t>{CFG_GEN_CDB_EDIT});
    HasGenerated();
    ASSERT_EQ(line->answers.size(), 1u);
    EXPECT_EQ(Replay("bundle b count 2"), 0u);
    EXPECT_EQ(Replay("portaddr port0 10.0.0.10 mask 8"), 0u);
    EXPECT_NE(Replay("undo port port0"), 0u); // fails, and is undone alone
    EXPECT_FALSE(task->Done());
    HasReplayed();
    EXPECT_EQ(Generated().back(), CFG_GEN_CDB_TEMPLATE);
    HasGenerated();
    ASSERT_TRUE(task->Done());
    EXPECT_EQ(task->Value().result, 0u);
    // The bundle with count 2 shows up as b-1 and b-2, and the address on port0 has survived the
    // failed undo.
    EXPECT_EQ(Changes(), "port a\nport b-1\nport b-2\nportaddr port0 10.0.0.10 mask 8\n");
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
}

// Whoever refuses, everything that the edit has led to is gone, and nothing else.
TEST_F(TemplateTest, ARefusalUndoesTheEditWithItsTemplates)
{
    Start({"port first"});
    HasGenerated();
    HasReplayed();
    HasGenerated();
    ASSERT_TRUE(task->Done() && task->Value().result == 0);
    // Round 0 refuses the first generation, round 1 the command line's replay, round 2 the second
    // generation. In the last two "port t" has been added by then and must vanish as well.
    for (int refusing = 0; refusing < 3; ++refusing) {
        Start({"port a", "port c"});
        HasGenerated(refusing == 0 ? REFUSED : 0);
        if (refusing > 0) {
            EXPECT_EQ(Replay("port t"), 0u);
            HasReplayed(refusing == 1 ? REFUSED : 0);
        }
        if (refusing == 2)
            HasGenerated(REFUSED);
        // A refusal is not reported at once: the DBMS is first asked to undo, and its answer ends
        // the edit. That answer is 0, yet the result stays REFUSED.
        EXPECT_FALSE(task->Done());
        EXPECT_EQ(Generated().back(), CFG_GEN_CDB_UNDO);
        HasGenerated();
        ASSERT_TRUE(task->Done()) << refusing;
        EXPECT_EQ(task->Value().result, REFUSED);
        EXPECT_EQ(Changes(), "port first\n") << refusing;
        EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    }
}

} // namespace
