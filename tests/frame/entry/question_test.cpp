// An action whose ECM asks the user first, and requests that name their objects, on a whole board.
#include <list>

#include "frame/entry/maintenance.h"
#include "frame/message/response.h"
#include "platform/model/command_block.h"
#include "tests/fixture/board.h"

namespace
{

using board::BytesOf;
using testing::HasSubstr;

// Runs actions on a whole board whose application is scripted and records what it was told to do.
// Hesitant keeps a question open until the test calls Decide, which leaves time for a cancel, a
// timeout or another user's commit. Reset is a coroutine: a test starts it, runs the board until
// the question is there, lets something happen and then waits for the result. Names takes a
// finished request block and puts a port's name in the place of its index, to see against which
// data the name is looked up.
constexpr uint32_t PORT = 0x07F01F01, PORT_ADDRESS = 0x07F01F03, PORT_RESET = 0x07F06F2A;

// Somebody who takes his time over a question.
class Hesitant : public board::Agent
{
public:
    Hesitant() : Agent(PLT_TYPE_NETCONF, 2) {}
    // Needs a question that has already come in, since the pointer is used unchecked. The question
    // stays stored afterwards, so a decision can also be sent long after the component has stopped
    // waiting.
    void Decide(uint32_t decision) { board::Writer(Id(), *question).Add(CFG_BLOCK_DECISION, BytesOf(decision)).Send(); }
    board::Message question;
    int finalAnswers = 0; // that nobody waited for

private:
    void HandleRequest(const DMS_MSG &message) override
    {
        // Final answers to requests that are being waited for do not come through here, so
        // whatever is counted is one too many.
        finalAnswers += CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_TER_RSP;
        // A copy is kept because the decision is written from the question after this call has
        // returned.
        if (message.ucMsgType == CFG_CFGI_MID_ALTER)
            question = board::Copy(message);
        else
            Agent::HandleRequest(message);
    }
};

class Questions : public BoardScenario
{
protected:
    Questions() { models = board::ScriptedProduct(); }
    // 151 is 0x97, found in the upper half of 0x80970002; the 2 at its end is the number that
    // Hesitant's constructor gives.
    std::string MoreModel() const override
    {
        return "row component 1=0x80970002 2=151 4=0x80970002";
    } // the hesitant one

    board::Task<uint32_t> Reset(User &user)
    {
        const uint32_t port = 1;
        board::Asker::Question question = user.Session().Perform(PORT_RESET, BytesOf(port));
        // Set before co_await, because progress arrives while the coroutine is suspended.
        question.OnProgress([this] { ++signsOfLife; });
        const board::Reply reply = co_await question;
        co_return reply.result;
    }
    // Counts since the board came up, so a test with several cases has to compare with a count
    // taken before each.
    size_t Resets()
    {
        return std::ranges::count_if(Host().App().Told(), [](auto &told) { return told.starts_with("do portreset"); });
    }
    int signsOfLife = 0;
};

TEST_F(Questions, OnlyAYesLetsTheActionRunAndEachGetsOneFinalAnswer)
{
    Hesitant agent;
    User user(*this, agent), other(*this);
    const struct {
        const char *what;
        std::function<void()> happens;
        uint32_t result;
    } cases[] = {
        {"yes", [&] { agent.Decide(CFG_DECISION_YES); }, CFG_OK},
        {"no", [&] { agent.Decide(CFG_DECISION_NO); }, CFG_ERR_CONFIG_CANCEL},
        {"cancel", [&] { user.Session().Cancel(board::TransNo(*agent.question)); }, CFG_ERR_CONFIG_CANCEL},
        {"a yes after the hour",
         [&] {
             // One second past the limit: the request has already ended with a timeout, and the
             // yes that follows must not set the action going.
             PLT_Advance(CFG_ACTION_WAIT_MS + 1000);
             agent.Decide(CFG_DECISION_YES);
         },
         CFG_ERR_MSG_PROC_TIME_OUT},
        {"a yes when the system has been locked meanwhile",
         [&] {
             // The lock is committed between the question and the yes. The refusal shows that
             // permission is checked when the yes arrives and not just when the action was asked
             // for.
             EXPECT_EQ(other.Edit("systemlock 0 reason 2 locked 1 text audit"), 0u);
             EXPECT_EQ(other.Commit(), 0u);
             agent.Decide(CFG_DECISION_YES);
         },
         CFG_INFO_NOT_ALLOWED},
    };
    for (const auto &[what, happens, result] : cases) {
        SCOPED_TRACE(what);
        // Without this the question of the case before would satisfy the Run below at once, and
        // Decide would answer the wrong one.
        agent.question.reset();
        signsOfLife = 0;
        const size_t before = Resets();
        board::Task<uint32_t> reset = Reset(user);
        // No time is allowed to pass, so the question has to come at once and not with some later
        // tick.
        ASSERT_TRUE(Run([&] { return agent.question != nullptr; }, 0));
        EXPECT_EQ(signsOfLife, 1);
        happens();
        EXPECT_EQ(Wait(std::move(reset)), result);
        // The comparison is with a bool: exactly one more reset if the result is CFG_OK, none
        // otherwise.
        EXPECT_EQ(Resets() - before, result == CFG_OK);
        EXPECT_EQ(agent.finalAnswers, 0);
    }
}

TEST_F(Questions, AYesOfASessionThatHasEndedDoesNothing)
{
    Hesitant agent;
    User user(*this, agent);
    board::Task<uint32_t> reset = Reset(user);
    ASSERT_TRUE(Run([&] { return agent.question != nullptr; }, 0));
    ASSERT_EQ(Wait(user.Session().End(), 20000), 0u);
    agent.Decide(CFG_DECISION_YES);
    // The condition is never met, so the board runs for the full second and a wrong reset would
    // have time to show.
    Run([] { return false; }, 1000);
    EXPECT_EQ(Resets(), 0u);
    EXPECT_EQ(Local()->UserSsnCounter, 0);
}

// Here the component itself asks the command line: whether the commit may end the trial.
TEST_F(Questions, ACancelThatComesBeforeTheYesLeavesTheTrialRunning)
{
    User user(*this, Host().Line());
    const std::string before = Running();
    ASSERT_EQ(user.Edit("port port1 mtu 1111"), 0u);
    ASSERT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 2222"), 0u);
    // NextTransNo uses up the number it returns, so the commit sent next carries the one after it.
    const uint32_t transNo = Host().Line().NextTransNo() + 1;
    // The user comes in as a parameter and not as a capture: the lambda is a temporary, gone after
    // this statement, while the coroutine still runs and would reach for its captures.
    board::Task<uint32_t> commit = [](User &user) -> board::Task<uint32_t> {
        const board::Reply reply = co_await user.Session().Commit();
        co_return reply.result;
    }(user);
    user.Session().Cancel(transNo);
    EXPECT_EQ(Wait(std::move(commit)), CFG_ERR_RESERVEDC);
    EXPECT_THAT(Running(), HasSubstr("mtu 1111"));
    // The trial of 60 seconds ends within the 70 allowed, and the configuration from before it
    // comes back. That shows the cancelled commit neither confirmed the trial nor stopped its
    // clock.
    EXPECT_TRUE(Run([&] { return Running() == before; }, 70000));
}

// More than a connection carries at once: the rest waits in the component.
TEST_F(Questions, ManyAtOnceAreAllAsked)
{
    constexpr size_t MANY = 400;
    PLT_PeerConnect(Agent().Id(), PLT_CFG_PID);
    User user(*this);
    std::list<board::Task<uint32_t>> resets;
    // All are started before the first is waited for, so that they are under way together.
    for (size_t n = 0; n < MANY; ++n)
        resets.push_back(Reset(user));
    for (board::Task<uint32_t> &reset : resets)
        ASSERT_EQ(Wait(std::move(reset)), 0u);
    EXPECT_EQ(Resets(), MANY);
}

class Names : public Questions
{
protected:
    // One field that gives a port by its name in the place of its index.
    static std::vector<uint8_t> NamedPort(const std::string &name)
    {
        // The length covers the class id and the name with its final zero: for "uplink" 4 + 6 + 1
        // = 11.
        const model::CommandField field{1, 0, 0, model::NAME_OF_OBJECT, static_cast<uint16_t>(4 + name.size() + 1)};
        std::vector<uint8_t> bytes;
        for (board::Bytes part : {BytesOf(field), BytesOf(PORT)})
            bytes.insert(bytes.end(), part.begin(), part.end());
        bytes.insert(bytes.end(), name.c_str(), name.c_str() + name.size() + 1);
        return bytes;
    }
    // The first field of the block is replaced.
    static std::vector<uint8_t> Naming(const std::string &port, std::vector<uint8_t> block)
    {
        // Holds for blocks whose first field starts at byte 20 and carries a four-byte index; with
        // another layout the erase below would cut into the wrong bytes.
        constexpr size_t FIRST = 20, INDEX_FIELD = sizeof(model::CommandField) + sizeof(uint32_t);
        const std::vector<uint8_t> field = NamedPort(port);
        // erase returns the place of the gap, and insert fills it there, so no iterator from
        // before the change is used.
        block.insert(block.erase(block.begin() + FIRST, block.begin() + FIRST + INDEX_FIELD), field.begin(),
                     field.end());
        // The name rarely has the length of the index, so the block's length is set anew; it does
        // not count the block header.
        reinterpret_cast<CFG_CFGI_BLOCK *>(block.data())->usLen = block.size() - sizeof(CFG_CFGI_BLOCK);
        return block;
    }
    board::Reply Send(User &user, uint8_t type, const std::vector<uint8_t> &blocks, uint16_t count = 1)
    {
        board::Writer request(Agent().Id(), type, user.Id(), Agent().NextTransNo());
        request.AddWhole(blocks, count).Set(offsetof(CFG_CFGI_MSG_HDR, usCmdFlag), CFG_CMD_FLAG_BY_NAME);
        return Ask(Agent().Ask(request.Take()));
    }
    uint32_t GiveAddress(User &user, const std::string &port)
    {
        std::string error;
        const board::Configuration view = board::ViewOf(user.Id());
        // port0 merely lets the text be read as a command against the view. Naming then replaces
        // its index by the name, which the view need not know.
        const auto command = board::ReadCommand("portaddr port0 10.0.0.1 mask 24", view, error);
        return Send(user, CFG_CFGI_EDIT_CONFIG, Naming(port, board::BlockOf(*command, view))).result;
    }
    uint32_t ResetNamed(User &user, const std::string &port)
    {
        // The value does not matter, since Naming replaces this field by the port's name.
        const uint32_t index = 1;
        std::vector<uint8_t> block;
        model::AppendCommand(block, CFG_ATOM_ACTION, PORT_RESET, 0, *MIM_LIB_SearchClassInfoByCid(PORT_RESET),
                             BytesOf(index).data(), [](const MIM_FIELD_INFO &) { return true; });
        return Send(user, CFG_CFGI_ACTION, Naming(port, block)).result;
    }
    board::Reply QueryAddresses(User &user, const std::string &port)
    {
        constexpr size_t CLASS = 172, KIND = 176, CONDITIONS = 177, HEAD = 184;
        // The head is zero but for the block header, the class and the two bytes that are set to 1
        // below. The single condition, the port's name, follows it from byte 184 on.
        std::vector<uint8_t> block(HEAD);
        const std::vector<uint8_t> field = NamedPort(port);
        block.insert(block.end(), field.begin(), field.end());
        const CFG_CFGI_BLOCK head{0x71, static_cast<uint16_t>(block.size() - sizeof(head))};
        memcpy(&block[0], &head, sizeof(head));
        memcpy(&block[CLASS], &PORT_ADDRESS, sizeof(PORT_ADDRESS));
        block[KIND] = block[CONDITIONS] = 1;
        return Send(user, CFG_CFGI_QUERY_DATA, block);
    }
};

TEST_F(Names, AnEditSeesItsCandidateAnActionAndAQueryWhatIsCommitted)
{
    User user(*this);
    EXPECT_EQ(GiveAddress(user, "uplink"), CFG_ERR_NAME2INDEXFAILED);
    ASSERT_EQ(user.Edit("port uplink"), 0u);
    EXPECT_EQ(GiveAddress(user, "uplink"), 0u);
    // The port exists in the candidate alone so far. The edit above found it there, while the
    // action and the query look in the committed data and fail until the commit.
    EXPECT_EQ(ResetNamed(user, "uplink"), CFG_ERR_NAME2INDEXFAILED);
    EXPECT_EQ(QueryAddresses(user, "uplink").result, CFG_ERR_NAME2INDEXFAILED);
    ASSERT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("portaddr uplink 10.0.0.1 mask 24"));
    EXPECT_EQ(ResetNamed(user, "uplink"), 0u);
    EXPECT_EQ(Resets(), 1u);
    const board::Reply some = QueryAddresses(user, "uplink"), none = QueryAddresses(user, "port1");
    ASSERT_EQ(some.result | none.result, 0u);
    // The port1 has no address, so its answer is the measure for an empty result, and the one for
    // uplink has to be longer by what was found.
    EXPECT_GT(DMS_MsgLenGet(some.message.get()), DMS_MsgLenGet(none.message.get()));
}

} // namespace
