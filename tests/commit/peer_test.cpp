// Objects that the ECM peer processes: what it is asked, and what its answers do.
#include <numeric>

#include "edit_fixture.h"
#include "frame/entry/timer_dispatch.h"
#include "ha/partner.h"
#include "session/end_session.h"
#include "tests/fixture/agent.h"

using testing::ElementsAre;

namespace
{

// Puts a test agent in the place of the ECM, so that a test sees each question about an object and
// answers it by hand. Start sends an edit and lets the board run until it waits for the peer; Last
// shows what was asked, and Agree or Answer replies to the latest question and lets the board run
// again. Tasks stay in a list because several edits can be open at once, and IsDone and Result
// look at the newest one only.
constexpr uint32_t MISSING = 0x07F00001; // an item of the kind "data missing"
constexpr uint32_t REFUSED = 0x00801234;

class PeerTest : public EditTest
{
protected:
    void SetUp() override
    {
        EditTest::SetUp();
        // The fixture's own ECM has to leave first, otherwise it would answer in place of the
        // played one.
        ecm.reset();
        peer.emplace(PLT_TYPE_ECM);
    }
    void TearDown() override
    {
        PLT_RemovePeer(peer->id, false);
        peer.reset();
        EditTest::TearDown();
    }

    // Sends an edit that will wait for the peer.
    void Start(const std::vector<Line> &lines, uint8_t mode = CFG_EDIT_MODE_CONTINUE)
    {
        tasks.push_back(Send(Request(lines, mode)));
        PLT_RunUntilIdle(5000);
    }
    bool IsDone() const { return tasks.back().Done(); }
    uint32_t Result()
    {
        // UINT32_MAX stands for an edit that is still waiting, so it cannot be mistaken for
        // success.
        if (!IsDone())
            return UINT32_MAX;
        reply = std::move(tasks.back().Value());
        return reply.result;
    }

    struct Asked {
        uint32_t phase;
        bool object;
        bool operator==(const Asked &) const = default;
    };
    // The object is reduced to whether there is one, since the tests do not depend on its number.
    Asked Last() const { return {peer->answers.back().At<uint32_t>(44), peer->answers.back().At<uint32_t>(48) != 0}; }
    static std::vector<uint8_t> Block(uint16_t type, board::Bytes value)
    {
        // A block is two bytes of type, two bytes of length and the value. The length leaves out
        // these first four bytes: a value of 4 bytes gives a block of 8.
        std::vector<uint8_t> block(4);
        model::Store(&block[0], type);
        model::Store(&block[2], static_cast<uint16_t>(value.size()));
        block.insert(block.end(), value.begin(), value.end());
        return block;
    }
    static std::vector<uint8_t> ResultBlock(uint32_t code, std::vector<uint32_t> items = {})
    {
        CFG_CFGI_RESULT head{code, 0, static_cast<uint8_t>(items.size()), 0};
        std::vector<uint8_t> value(board::BytesOf(head).begin(), board::BytesOf(head).end());
        for (uint32_t item : items) {
            CFGI_INFOCODE_ITEM one{};
            one.uiInfoCode = item;
            value.insert(value.end(), board::BytesOf(one).begin(), board::BytesOf(one).end());
        }
        return Block(CFG_BLOCK_RESULT, value);
    }
    // Answers the peer's last request.
    void Answer(std::vector<uint8_t> blocks, uint16_t count = 1, uint8_t phase = CFG_MSGTRANS_TYPE_TER_RSP)
    {
        const CFG_CFGI_MSG_HDR head = peer->answers.back().Head();
        DMS_MSG *msg = peer->Make(head.ucMsgType, head.usSessionId, phase, blocks, count);
        // The transaction number of the request goes back with the answer, which is how the board
        // finds the edit that waits for it.
        msg->uiTransNoBe = head.uiTransNo;
        peer->Send(msg);
        PLT_RunUntilIdle(5000);
    }
    void Agree() { Answer(ResultBlock(0)); }

    std::optional<TestAgent> peer;
    std::vector<board::Task<board::Reply>> tasks;
};

TEST_F(PeerTest, AsksForEachPhaseInTurn)
{
    Start({"bundle b count 1"});
    // The object is asked about twice, before and at its execution, and the session stays in its
    // decompose state until both answers are in.
    for (uint32_t phase : {CFG_OBJ_PHASE_BEFORE, CFG_OBJ_PHASE_EXEC}) {
        EXPECT_EQ(Last(), (Asked{phase, true}));
        EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE);
        EXPECT_FALSE(IsDone());
        Agree();
    }
    EXPECT_EQ(Result(), 0u);
    EXPECT_EQ(peer->answers.size(), 2u);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
}

TEST_F(PeerTest, ARefusalUndoesItsCommandAlone)
{
    Start({"port a", "bundle b", "port c"});
    Agree();
    // The peer has agreed to the first phase and refuses the second. In the continue mode this
    // costs only command 2, counted from 1; both ports stay.
    Answer(ResultBlock(REFUSED, {77}));
    EXPECT_EQ(Result(), REFUSED);
    EXPECT_EQ(Failures(), "2:801234 ");
    EXPECT_EQ(Changes(), "port a\nport c\n");
}

TEST_F(PeerTest, TellsTheAgentWhatThePeerHasMade)
{
    const uint32_t id = 0x4711;
    Start({"bundle b"});
    Agree();
    std::vector<uint8_t> blocks = Block(197, board::BytesOf(id)), result = ResultBlock(0);
    blocks.insert(blocks.end(), result.begin(), result.end());
    // The count has to match the blocks: the one that the peer adds and the result behind it.
    Answer(blocks, 2);
    ASSERT_EQ(Result(), 0u);
    EXPECT_EQ(board::Number<uint32_t>(board::FindBlock(*reply.message, 197)), id);

    std::string text(2000, 'x'); // too long to be kept
    Start({"bundle c"});
    Agree();
    blocks = Block(204, {reinterpret_cast<const uint8_t *>(text.data()), text.size()});
    blocks.insert(blocks.end(), result.begin(), result.end());
    Answer(blocks, 2);
    EXPECT_EQ(Result(), 0u);
    EXPECT_TRUE(board::FindBlock(*reply.message, 204).empty());
}

// What does not fit into one answer comes ahead of it.
TEST_F(PeerTest, NamesEveryFailureHoweverMuchIsSaidOfThem)
{
    constexpr uint16_t NUM = 300;
    TestAgent other(CFG_COMP_TYPE_CLI);
    board::Message request = Request(std::vector<Line>(NUM, "bundle b"));
    // The request is sent in the name of a test agent because that keeps every message it
    // receives, including those ahead of the final answer.
    CFG_CommMsgSendIdSet(request.get(), other.id);
    other.Send(request.release());
    PLT_RunUntilIdle(5000);
    // Each refusal comes at the first question, so the 300 commands need exactly 300 answers. The
    // 40 items in each of them swell the report beyond one message.
    for (int i = 0; i < NUM; ++i)
        Answer(ResultBlock(REFUSED, std::vector<uint32_t>(40, 77)));

    std::vector<uint16_t> failed, all(NUM);
    std::iota(all.begin(), all.end(), 1);
    for (const TestAgent::Answer &answer : other.answers) {
        bool last = &answer == &other.answers.back();
        EXPECT_EQ(answer.Phase(), last ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
        size_t at = sizeof(CFG_CFGI_MSG_HDR);
        // The walk starts behind the message head and moves on by 4 bytes of block head plus the
        // block's own length.
        for (uint16_t n = 0; n < answer.Head().usBlockNum; ++n, at += 4 + answer.At<uint16_t>(at + 2))
            if (answer.At<uint16_t>(at) == CFG_BLOCK_RESULT && answer.At<uint32_t>(at + 4))
                failed.push_back(answer.At<CFG_CFGI_RESULT>(at + 4).usAtomSeq);
    }
    EXPECT_GT(other.answers.size(), 2u);
    // The numbers must be 1 to 300 in order, so nothing is lost or repeated where one message ends
    // and the next begins.
    EXPECT_EQ(failed, all);
    PLT_RemovePeer(other.id, false);
}

// A removal of what is not there counts as done, but only when the peer says just that.
TEST_F(PeerTest, IgnoresMissingDataWhereTheCommandAllowsIt)
{
    constexpr uint16_t REMOVE = 183, DELETE = 2;
    struct Case {
        const char *what;
        uint16_t operation;
        std::vector<uint32_t> items;
        uint32_t result;
    } cases[] = {
        {"remove", REMOVE, {MISSING, MISSING}, 0},
        {"delete", DELETE, {MISSING}, REFUSED},
        {"another reason, too", REMOVE, {MISSING, 77}, REFUSED},
        {"no reason", REMOVE, {}, REFUSED},
    };
    for (const Case &c : cases) {
        // In this mode a refusal that counts takes both ports along, so Changes is either empty or
        // holds the two.
        Start({"port a", Line("bundle b").Operation(c.operation), "port c"}, CFG_EDIT_MODE_ALL);
        Agree();
        Answer(ResultBlock(REFUSED, c.items));
        EXPECT_EQ(Result(), c.result) << c.what;
        EXPECT_EQ(Changes(), c.result ? "" : "port a\nport c\n") << c.what;
        // The ports of a successful case must not remain in the candidate when the next case
        // begins.
        Wait(ResultOf([this] { return session->Discard(); }));
    }
}

TEST_F(PeerTest, LaterEditsWaitForTheFirst)
{
    Start({"bundle b"});
    Start({"port a"});
    EXPECT_FALSE(IsDone());
    // Not even the port is there yet, although the peer has no say in it: the second edit starts
    // only when the first is done.
    EXPECT_EQ(Changes(), "");
    Agree();
    Agree();
    EXPECT_TRUE(tasks[0].Done() && tasks[1].Done());
    EXPECT_EQ(Changes(), "port a\n");
}

TEST_F(PeerTest, WaitsAsLongAsThePeerIsAtIt)
{
    constexpr uint32_t MINUTE = 60000;
    Start({"port a", "bundle b"});
    PLT_Advance(29 * MINUTE);
    // An intermediate answer without blocks starts the waiting time afresh. The edit is therefore
    // still open after 29 + 29 = 58 minutes and is given up when 29 + 2 = 31 have passed since
    // this sign of life.
    Answer({}, 0, CFG_MSGTRANS_TYPE_MID_RSP);
    PLT_Advance(29 * MINUTE);
    PLT_RunUntilIdle(5000);
    EXPECT_FALSE(IsDone());
    PLT_Advance(2 * MINUTE);
    PLT_RunUntilIdle(5000);
    EXPECT_NE(Result(), 0u);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    Agree(); // too late, and nobody minds
    EXPECT_EQ(Edit({"port c"}), 0u);
}

// Whoever leaves while the peer is still at it takes the edit along.
TEST_F(PeerTest, ASessionMayEndMeanwhile)
{
    Start({"port a", "bundle b"});
    // The end is requested while the peer still owes an answer, and it completes only after the
    // test has let the work run out.
    board::Task<uint32_t> end = session->End();
    PLT_RunUntilIdle(5000);
    Agree();
    Agree();
    // An hour is longer than the wait for a peer, so a timer left over from the edit would go off
    // here.
    PLT_Advance(3600000);
    PLT_RunUntilIdle(5000);
    EXPECT_TRUE(end.Done() && end.Value() == 0);
    EXPECT_EQ(SessionNum(), 0u);

    // The same session object is opened again, and of the abandoned edit neither the port nor the
    // bundle may reappear.
    ASSERT_EQ(Open(*session), 0u);
    ASSERT_EQ(Begin(), 0u);
    EXPECT_EQ(Edit({"port c"}), 0u);
    EXPECT_EQ(Changes(), "port c\n");
}

// The peer hears of a long job now and then, though no object concerns it.
TEST_F(PeerTest, HearsOfALongJob)
{
    std::vector<Line> lines;
    for (int i = 0; i < 700; ++i)
        lines.emplace_back("port p" + std::to_string(i));
    Start(lines);
    for (int i = 1; i <= 2; ++i) {
        EXPECT_EQ(Last(), (Asked{CFG_OBJ_PHASE_AFTER, false}));
        // A notice comes after 301 commands and after 602; a third would need 903, and there are
        // only 700. The job stands still at each one until the peer has answered.
        EXPECT_EQ(Atoms(), i * 301u);
        Agree();
    }
    EXPECT_EQ(Result(), 0u);
    EXPECT_EQ(peer->answers.size(), 2u);
    EXPECT_EQ(Atoms(), 700u);
}

} // namespace
