// Edits of a candidate configuration: what each request makes of it, and what a failure undoes.
#include "tests/commit/edit_fixture.h"

using testing::HasSubstr;

namespace
{

constexpr uint32_t EXISTS = 0x202A0030;

TEST_F(EditTest, CreatesSetsClearsAndDeletes)
{
    struct Case {
        const char *command, *changes;
    } cases[] = {
        {"port port5 mtu 9000 descr lab", "port port5 mtu 9000 descr lab\n"},
        {"port port5 speed 10", "port port5 mtu 9000 descr lab speed 10\n"},
        {"undo port port5 descr", "port port5 mtu 9000 speed 10\n"},
        {"undo port port5", ""},
        {"undo port port0", "undo port port0\n"},
    };
    // The rows build on each other, as nothing is discarded between them. Undoing port5 leaves no
    // trace because only the candidate had it, while port0 is already in the running configuration
    // and so needs a deletion of its own.
    for (const Case &c : cases) {
        EXPECT_EQ(Edit({c.command}), 0u) << c.command;
        EXPECT_EQ(Changes(), c.changes) << c.command;
        EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    }
    EXPECT_EQ(Edit({}), 0u); // a request without commands
}

TEST_F(EditTest, AScriptTurnsOneObjectIntoMany)
{
    // The changes show the ports that the script makes and not the bundle. Lowering the count from
    // 3 to 1 takes b-2 and b-3 out again without an undo line, since they were never committed.
    EXPECT_EQ(Edit({"bundle b count 3", "port port5"}), 0u);
    EXPECT_EQ(Changes(), "port b-1\nport b-2\nport b-3\nport port5\n");
    EXPECT_EQ(Edit({"bundle b count 1"}), 0u);
    EXPECT_EQ(Changes(), "port b-1\nport port5\n");
}

TEST_F(EditTest, AFailureUndoesWhatTheRequestSays)
{
    struct Case {
        uint8_t mode;
        const char *changes;
    } cases[] = {
        {CFG_EDIT_MODE_CONTINUE, "port a\nport before\nport d\n"},
        {CFG_EDIT_MODE_COMMAND, "port a\nport before\nport d\n"},
        {CFG_EDIT_MODE_STOP, "port a\nport before\n"},
        {CFG_EDIT_MODE_ALL, "port before\n"},
    };
    // The second "port a" fails because the first has just made it. Two modes go on to port d,
    // STOP keeps what came before the failure, and ALL takes back port a as well. "port before"
    // came with an earlier request and stays in every row.
    for (const Case &c : cases) {
        ASSERT_EQ(Edit({"port before"}), 0u);
        EXPECT_EQ(Edit({"port a", "port a", "port d"}, c.mode), EXISTS) << int(c.mode);
        // The failed command is named by its place in the request, counted from one, with the
        // error in hexadecimal.
        EXPECT_EQ(Failures(), "2:202a0030 ");
        EXPECT_EQ(Changes(), c.changes) << int(c.mode);
        EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
        EXPECT_EQ(Wait(ResultOf([this] { return session->Discard(); })), 0u);
        ASSERT_EQ(Changes(), "");
    }
}

// Commands name the one that they depend on by its place in the request.
TEST_F(EditTest, LeavesOutWhatDependsOnAFailedCommand)
{
    for (uint8_t mode : {CFG_EDIT_MODE_CONTINUE, CFG_EDIT_MODE_COMMAND}) {
        // Command 2 fails because port0 exists. Command 3 names it and is left out, and 4 falls
        // with 3, so a failure is passed on along the chain. Command 5 names the first, which
        // succeeded, and 6 names itself, which does not hold it back.
        std::vector<Line> lines = {"port a", "port port0", "port c", "port d", "port e", "port f"};
        lines[1].Operation(0); // exists already
        lines[2].Father(2);
        lines[3].Father(3);
        lines[4].Father(1);
        lines[5].Father(6); // itself
        EXPECT_EQ(Edit(lines, mode), EXISTS);
        EXPECT_EQ(Changes(), "port a\nport e\nport f\n");
        EXPECT_EQ(Wait(ResultOf([this] { return session->Discard(); })), 0u);
    }
}

TEST_F(EditTest, ABatchCommandConcernsAllThatItNames)
{
    constexpr uint16_t DELETE_ALL = 6, SET_OR_CREATE = 32;
    ASSERT_EQ(Edit({"port a speed 10", "port b speed 10", "port c speed 20"}), 0u);
    // The same operation changes port a, which is there, and creates port d, which is not. Ports b
    // and c are not named and keep their speeds.
    EXPECT_EQ(Edit({Line("port a speed 30").Operation(SET_OR_CREATE), Line("port d").Operation(SET_OR_CREATE)}), 0u);
    EXPECT_EQ(Changes(), "port a speed 30\nport b speed 10\nport c speed 20\nport d\n");
    EXPECT_EQ(Edit({Line("port b").Operation(DELETE_ALL)}), 0u);
    EXPECT_EQ(Changes(), "port a speed 30\nport c speed 20\nport d\n");
}

TEST_F(EditTest, RemovesWhatIsNotThereWithoutFailing)
{
    constexpr uint16_t REMOVE = 183, DELETE = 2;
    // DELETE reports the missing port as an error and REMOVE does not. Either way the command
    // after it is carried out, as the changes below show.
    EXPECT_NE(Edit({Line("port nowhere").Operation(DELETE), "port a"}), 0u);
    EXPECT_EQ(Edit({Line("port nowhere").Operation(REMOVE), "port b"}), 0u);
    EXPECT_EQ(Changes(), "port a\nport b\n");
}

// An object that others refer to stays, and so does everything that the request did before.
TEST_F(EditTest, RefusesToDeleteWhatIsReferredTo)
{
    // The address is only in the candidate, not yet committed, and already that is enough to hold
    // port0.
    ASSERT_EQ(Edit({"portaddr port0 10.0.0.10 mask 8"}), 0u);
    EXPECT_EQ(Edit({"port a", "undo port port0"}), 0x00801530u);
    EXPECT_EQ(Changes(), "port a\nportaddr port0 10.0.0.10 mask 8\n");
}

TEST_F(EditTest, TakesBackTheLastEditOnly)
{
    ASSERT_EQ(Edit({"port a"}), 0u);
    ASSERT_EQ(Edit({"port b", "port a mtu 9000"}), 0u);
    // The reply is that of the latest request, so this is the transaction number of the second
    // edit, the one that may be taken back.
    uint32_t last = board::TransNo(*reply.message);
    // Names the edit to take back by its transaction number in the block and puts the mode into
    // the message header. No answer gives UINT32_MAX.
    auto discard = [&](uint32_t transNo, uint8_t mode) {
        board::Writer request(agent->Id(), CFG_CFGI_DISCARD_EDIT, session->Id(), agent->NextTransNo());
        request.Add(0, board::BytesOf(transNo)).Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), mode);
        board::Task<board::Reply> task = Send(request.Take());
        PLT_RunUntilIdle(5000);
        return task.Done() ? task.Value().result : UINT32_MAX;
    };
    // Both the number and the mode must fit: an earlier edit is refused, and so is the last one in
    // any mode but ALL tried here. Neither attempt touches the candidate.
    EXPECT_EQ(discard(last - 1, CFG_EDIT_MODE_ALL), 0x00801F32u);
    EXPECT_EQ(discard(last, CFG_EDIT_MODE_STOP), 0x00801F32u);
    EXPECT_EQ(Changes(), "port a mtu 9000\nport b\n");
    EXPECT_EQ(discard(last, CFG_EDIT_MODE_ALL), 0u);
    // The mtu came with the second edit and goes with it, while the port itself came with the
    // first and stays.
    EXPECT_EQ(Changes(), "port a\n");
    EXPECT_EQ(discard(last, CFG_EDIT_MODE_ALL), 0u); // nothing is left of it
    EXPECT_EQ(Edit({"port c"}), 0u);
}

// More than one slice of changes, and more commands than a notice is due for.
TEST_F(EditTest, UndoesALongRequest)
{
    std::vector<Line> lines;
    for (int i = 0; i < 1200; ++i)
        lines.emplace_back("port p" + std::to_string(i));
    ASSERT_EQ(Edit({"port before"}), 0u);
    EXPECT_EQ(Edit(lines), 0u);
    EXPECT_EQ(Atoms(), 1201u);
    EXPECT_EQ(Wait(ResultOf([this] { return session->Discard(); })), 0u);
    ASSERT_EQ(Edit({"port before"}), 0u);
    // The 1201st command repeats p7 and fails after 1200 have succeeded, so the whole request has
    // to be taken back and only the one change from before is left.
    lines.emplace_back("port p7");
    EXPECT_EQ(Edit(lines, CFG_EDIT_MODE_ALL), EXISTS);
    EXPECT_EQ(Changes(), "port before\n");
    EXPECT_EQ(Atoms(), 1u);
}

// Every allocation fails once: the edit is then whole or not there, and the session works on.
TEST_F(EditTest, IsWholeOrNotThereWhenMemoryIsShort)
{
    const std::string whole = "port a\nport b-1\nport b-2\n";
    uint32_t unanswered = 0;
    // Round nth lets the nth allocation fail. The loop ends after the first round in which the
    // edit needed fewer allocations than that, as the order to fail is then still open.
    for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
        // Built before the failure is ordered, so that the count starts with the sending and not
        // with the making of the request.
        board::Message request = Request({"port a", "bundle b count 2"}, CFG_EDIT_MODE_ALL);
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        board::Task<board::Reply> task = Send(std::move(request));
        PLT_RunUntilIdle(5000);
        // Asking nth times uses up an order that was not met, so that it cannot strike in the
        // checks that follow.
        for (uint32_t n = 0; n < nth; ++n) // an order that nobody has met is still there
            left += PLT_MustFail(PLT_FAIL_ALLOC);
        if (!task.Done()) { // who asked, or whose answer was lost, has to wait
            ++unanswered;
            for (int hour = 0; hour < 2; ++hour) {
                PLT_Advance(3600000);
                PLT_RunUntilIdle(5000);
            }
        }
        std::string changes = Changes();
        // An error in the answer does not say which of the two it is, so both are allowed here.
        // Success has to mean the whole edit.
        EXPECT_TRUE(changes.empty() || changes == whole) << nth << "\n" << changes;
        if (task.Done() && task.Value().result == 0) {
            EXPECT_EQ(changes, whole) << nth;
        }
        EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY) << nth;
        // Each round must start from an empty candidate, or the next "port a" would fail for being
        // there already.
        ASSERT_EQ(Wait(ResultOf([this] { return session->Discard(); })), 0u) << nth;
    }
    EXPECT_LT(unanswered, 10u);
}

} // namespace
