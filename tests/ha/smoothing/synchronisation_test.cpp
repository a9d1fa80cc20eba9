// An agent reads the whole configuration, or takes another session's changes over.
#include "ha/smoothing/full_sync.h"
#include "platform/messaging/loop.h"
#include "query/buildrun.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::HasSubstr;

// Plays an agent that reads the whole configuration, or takes over the uncommitted changes of
// another session. A specific synchronisation runs START, NEXT and END under one query number; the
// reply to START names the database that NEXT reads from. Between START and END the source session
// can neither edit nor commit. The tests then look at who has the changes after a regular end, a
// refusal, a switch-over, the death of the reader, or a shortage of memory.
class Synchronisation : public BoardPair
{
protected:
    enum Step : uint16_t { START = 79, NEXT = 37, END = 80 };

    // Takes a new transaction number for each request, as BEGIN and END are tied together by the
    // reader's session and not by that number.
    board::Reply Full(const User &reader, uint16_t step)
    {
        return Ask(Agent().Ask(
            board::Writer(Agent().Id(), CFG_CFGI_FULL_SYNC, reader.Id(), Agent().NextTransNo()).Add(step).Take()));
    }
    // The caller picks the query number and must repeat it in all steps of one synchronisation.
    // Without a program the board's own test agent is the sender.
    board::Message Specific(const User &reader, uint32_t query, Step step, uint32_t source, uint32_t database = 0,
                            const board::Agent *program = nullptr)
    {
        // Positions in the message as a whole, not in the 140 bytes added below: 180 would lie
        // outside those.
        constexpr uint32_t DATABASE = 44, SOURCE = 48, TYPE = 180;
        const uint8_t empty[140]{};
        return board::Writer((program ? *program : Agent()).Id(), CFG_CFGI_BUILDRUN, reader.Id(), query)
            .Add(step, empty)
            .Set(DATABASE, database)
            .Set(SOURCE, source)
            .Set(TYPE, static_cast<uint8_t>(CFG_BUILDRUN_SPECIFIC_SYNC))
            .Take();
    }
    board::Reply Send(board::Message request) { return Ask(Agent().Ask(std::move(request), true)); }
    // The request is moved into the coroutine's frame, but the agent is a reference and must
    // outlive the task.
    static board::Task<uint32_t> Begin(board::Agent &agent, board::Message request)
    {
        board::Asker::Question question = agent.Ask(std::move(request));
        const board::Reply reply = co_await question;
        co_return reply.result;
    }
    static uint32_t DatabaseOf(const board::Reply &ready)
    {
        // The number from the reply to START, to be passed on as the database of NEXT.
        return message::View(ready.message.get()).Get<uint32_t>(56);
    }
    static std::string AllOf(const board::Reply &reply)
    {
        // The length is given explicitly, because the message is binary and a zero byte would
        // otherwise end the string before the text that is searched for.
        return {reinterpret_cast<const char *>(reply.message.get()), DMS_MsgLenGet(reply.message.get())};
    }
};

TEST_F(Synchronisation, AFullOneEndsWithItsRequestOrItsSession)
{
    User reader(*this), somebody(*this);
    const board::Reply begun = Full(reader, CFG_BLOCK_FULLSYNC_BEGIN);
    EXPECT_EQ(begun.result, 0u);
    EXPECT_EQ(CMF_GetBlockNum(begun.message.get()), 2) << "the result and one domain";
    EXPECT_THAT(reader.Display(), HasSubstr("port port1"));
    somebody.End();
    // The end of an unrelated session must not end the synchronisation.
    EXPECT_TRUE(Local()->ucFullSync);
    EXPECT_EQ(Full(reader, CFG_BLOCK_FULLSYNC_END).result, 0u);
    EXPECT_FALSE(Local()->ucFullSync);
    // Begun a second time, to show that the reader's own end clears the flag just as the END
    // request does.
    EXPECT_EQ(Full(reader, CFG_BLOCK_FULLSYNC_BEGIN).result, 0u);
    reader.End();
    EXPECT_FALSE(Local()->ucFullSync);
}

TEST_F(Synchronisation, ASpecificOneHandsOverAnothersChanges)
{
    User writer(*this), reader(*this), second(*this);
    // Both readers give up their transactions first; a reader with changes of its own is refused,
    // as a later test shows.
    reader.EndTransaction();
    second.EndTransaction();
    ASSERT_EQ(writer.Edit("port port2 mtu 1600"), 0u);
    // Two numbers, so that the refused request can be ended without ending the one that runs.
    const uint32_t query = Agent().NextTransNo(), refused = Agent().NextTransNo();
    const board::Reply ready = Send(Specific(reader, query, START, writer.Id()));
    ASSERT_EQ(ready.result, 0u);

    EXPECT_EQ(Send(Specific(second, refused, START, writer.Id())).result, 0x00801FC3u) << "one at a time";
    Send(Specific(second, refused, END, writer.Id()));

    const std::string text = AllOf(Send(Specific(reader, query, NEXT, writer.Id(), DatabaseOf(ready))));
    EXPECT_THAT(text, HasSubstr("port port2 mtu 1600"));
    // Port1 is in the running configuration and no change of the writer's, so it must not be in
    // what is handed over.
    EXPECT_THAT(text, testing::Not(HasSubstr("port port1")));
    EXPECT_EQ(writer.Edit("port port4"), CFG_ERR_SYSTEM_BUSY) << "he may get them back yet";
    EXPECT_EQ(writer.Commit(), CFG_ERR_SYSTEM_BUSY) << "it would be without them";
    EXPECT_EQ(Send(Specific(reader, query, END, writer.Id())).result, 0u);

    // After END the writer may work again, but port2 is no longer his: his commit brings port3
    // alone.
    EXPECT_EQ(writer.Edit("port port3 mtu 1700"), 0u);
    EXPECT_EQ(writer.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port3 mtu 1700"));
    EXPECT_THAT(Host().App().Told(), testing::Not(testing::Contains(HasSubstr("port2"))));
    EXPECT_THAT(Running(), testing::Not(HasSubstr("port2")));
}

TEST_F(Synchronisation, AnIncrementalOneMayRunBesideASpecificOne)
{
    User writer(*this), reader(*this), follower(*this);
    reader.EndTransaction();
    follower.EndTransaction();
    ASSERT_EQ(Full(follower, CFG_BLOCK_FULLSYNC_BEGIN).result, 0u);
    ASSERT_EQ(Full(follower, CFG_BLOCK_FULLSYNC_END).result, 0u);
    // Two commits, so that the step between the last two configuration numbers holds just the
    // second one, mtu 1700.
    for (const char *line : {"port port1 mtu 1600", "port port1 mtu 1700"}) {
        ASSERT_EQ(writer.Edit(line), 0u);
        ASSERT_EQ(writer.Commit(), 0u);
    }
    ASSERT_EQ(writer.Edit("port port2 mtu 1800"), 0u);
    // Left without its END on purpose: it is still open while the follower reads.
    ASSERT_EQ(Send(Specific(reader, Agent().NextTransNo(), START, writer.Id())).result, 0u);
    std::string text;
    const uint32_t now = DEP_VsUserConfigIDGet(0, 0);
    EXPECT_EQ(Wait(follower.Session().DisplayBetween(text, now - 1, now), 10000), 0u);
    EXPECT_THAT(text, HasSubstr("mtu 1700"));
}

TEST_F(Synchronisation, ASpecificOneThatASwitchOverCutsOffLeavesRoomForLaterOnes)
{
    Fill();
    for (const bool isFirst : {true, false}) {
        User writer(*this), reader(*this);
        reader.EndTransaction();
        ASSERT_EQ(writer.Edit("port port2 mtu 1600"), 0u);
        // In the second round this fails if the synchronisation cut off in the first still
        // occupies its place.
        EXPECT_EQ(Send(Specific(reader, Agent().NextTransNo(), START, writer.Id())).result, 0u);
        if (isFirst) {
            SwitchOver();
            TakeOver();
        }
    }
}

TEST_F(Synchronisation, ARefusedOneLosesNobodysChanges)
{
    User writer(*this), reader(*this);
    ASSERT_EQ(writer.Edit("port port2 mtu 1600"), 0u);
    ASSERT_EQ(reader.Edit("port port3 mtu 1700"), 0u);
    const uint32_t query = Agent().NextTransNo();
    // The reader has an uncommitted change of its own, which taking over the writer's would
    // endanger.
    EXPECT_EQ(Send(Specific(reader, query, START, writer.Id())).result, CFG_ERR_SESSION_STATE_INVALID);
    Send(Specific(reader, query, END, writer.Id()));
    std::string changes;
    EXPECT_EQ(Wait(writer.Session().Display(changes, CFG_BUILDRUN_UNCOMMITTED)), 0u);
    EXPECT_THAT(changes, HasSubstr("port2"));
    EXPECT_EQ(reader.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port3"));
}

// Its request is not read yet; or the worker has just finished, and the answer reaches nobody; or it has the answer.
TEST_F(Synchronisation, WhoDiesInItsMidstTakesNothingAlong)
{
    User writer(*this), second(*this);
    second.EndTransaction();
    constexpr int ALL = 100;
    // The number of loop steps decides how far the request gets before its sender dies.
    for (const int messages : {0, 1, ALL}) {
        SCOPED_TRACE(messages);
        // The value differs per round, 1600, 1601 and 1700, so a change left from an earlier round
        // cannot pass for the present one.
        const std::string line = "port port2 mtu " + std::to_string(1600 + messages);
        ASSERT_EQ(writer.Edit(line), 0u);
        auto program = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
        {
            User reader(*this, *program);
            reader.EndTransaction();
            // Declared last in this block, the task is destroyed before the reader, and both
            // before the program they refer to.
            const board::Task<uint32_t> ready =
                Begin(*program, Specific(reader, program->NextTransNo(), START, writer.Id(), 0, program.get()));
            for (int n = 0; n < messages; ++n)
                PLT_Step();
            // Waits for the worker threads without running the loop, so that what they have
            // finished is not yet handled when the program goes.
            while (messaging::process.busyWorkers)
                usleep(100);
            // A finished answer is demanded in the round with 100 steps and not in the other two.
            EXPECT_TRUE(messages != ALL || Run([&] { return ready.Done(); }, 1000));
        }
        program.reset();
        PLT_Advance(5000);
        std::string changes;
        EXPECT_EQ(Wait(writer.Session().Display(changes, CFG_BUILDRUN_UNCOMMITTED)), 0u);
        EXPECT_THAT(changes, HasSubstr(line));
        const uint32_t query = Agent().NextTransNo();
        // A new START from the same writer succeeds only if the dead reader has left nothing
        // behind that blocks it.
        EXPECT_EQ(Send(Specific(second, query, START, writer.Id())).result, 0u);
        Send(Specific(second, query, END, writer.Id()));
    }
}

// Memory is short at one step after the other, those of the worker among them.
TEST_F(Synchronisation, OneThatFailsGivesTheChangesBack)
{
    // No upper limit is needed: once the failing allocation lies behind the last one of the START,
    // the request succeeds and the loop ends.
    for (uint32_t failing = 1;; ++failing) {
        User writer(*this), reader(*this);
        reader.EndTransaction();
        const std::string line = "port port2 mtu " + std::to_string(1600 + failing);
        ASSERT_EQ(writer.Edit(line), 0u);
        const uint32_t query = Agent().NextTransNo();
        board::Task<uint32_t> ready = Begin(Agent(), Specific(reader, query, START, writer.Id()));
        // Set after Begin() has returned, so allocations made inside that call are not counted.
        PLT_FailNext(PLT_FAIL_ALLOC, failing);
        Run([] { return true; }, 0);
        // Switched off before the checks below, which allocate memory themselves.
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        if (ready.Done() && ready.Value() == 0)
            break;
        reader.End();
        // The writer can commit, and his line is in the result: he has his changes back, and they
        // are complete.
        EXPECT_EQ(writer.Commit(), 0u);
        EXPECT_THAT(Running(), HasSubstr(line)) << failing;
        writer.End();
    }
}

} // namespace
