// What a user sees of the running configuration, as text.
#include "query/buildrun.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

// The change is looked at through a second session that made no edit itself, and after the commit,
// so the text comes from the running configuration and not from what the editing session holds.
TEST_F(BoardScenario, EveryoneSeesTheRunningConfiguration)
{
    User user(*this), other(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100 descr uplink"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(other.Display(), HasSubstr("port port1 mtu 9100 descr uplink"));
}

TEST_F(BoardScenario, ALongConfigurationArrivesWhole)
{
    std::string lines;
    User user(*this);
    // Two-digit numbers sort alike as text and as numbers, so the collected lines form one
    // unbroken run in the display. Each has 18 + 60 characters and a line end of 2, so 40 of them
    // give 3200, well above the 2000 checked below.
    for (int port = 10; port < 50; ++port) {
        std::string line = "port port" + std::to_string(port) + " descr " + std::string(60, 'x');
        ASSERT_EQ(user.Edit(line), 0u);
        lines += line + "\r\n";
    }
    EXPECT_EQ(user.Commit(), 0u);
    std::string text = user.Display();
    EXPECT_GT(text.size(), 2000u); // more than one answer holds
    EXPECT_THAT(text, HasSubstr(lines));
    EXPECT_EQ(user.Display(), text);
}

// An agent that keeps to no order is always answered, and leaves nothing behind.
TEST_F(BoardScenario, StepsOfADisplayOutOfOrderAreAnswered)
{
    enum : uint16_t { START = 79, NEXT = 37, END = 80, NO_STEP = 50 };
    constexpr uint8_t NO_QUERY = 7;
    constexpr uint16_t LAST_ANSWER = 0x200;
    User user(*this);
    // One transaction number serves for every step, so the requests belong to one display and
    // differ just in step and query type.
    const uint32_t transNo = Agent().NextTransNo();
    auto ask = [&](uint16_t step, uint8_t queryType) {
        uint8_t query[140]{};
        // The 180 counts from the head of the message; taking off both headers gives the index
        // inside the block's data.
        query[180 - sizeof(CFG_CFGI_MSG_HDR) - sizeof(CFG_CFGI_BLOCK)] = queryType;
        board::Writer request(Agent().Id(), CFG_CFGI_BUILDRUN, user.Id(), transNo);
        return Ask(Agent().Ask(request.Add(step, query).Take(), true));
    };
    EXPECT_EQ(ask(NO_STEP, CFG_BUILDRUN_RUNNING).result, CFG_ERR_OP_TYPE_INVALID);
    EXPECT_EQ(ask(NEXT, CFG_BUILDRUN_RUNNING).result, CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
    EXPECT_EQ(ask(START, NO_QUERY).result, CFG_ERR_PARA_INVALID);
    // The refused start has left no context to go on with.
    EXPECT_EQ(ask(NEXT, NO_QUERY).result, CFG_ERR_MSG_CONTEXT_NOT_EXSIT);

    EXPECT_EQ(ask(START, CFG_BUILDRUN_RUNNING).result, 0u);
    for (int times = 0; times < 2; ++times) { // the second time there is nothing to end
        board::Reply reply = ask(END, CFG_BUILDRUN_RUNNING);
        EXPECT_EQ(reply.result, 0u);
        ASSERT_TRUE(reply.message);
        EXPECT_TRUE(CfgiHead(reply.message.get())->usFlag & LAST_ANSWER);
    }
    EXPECT_EQ(ask(NEXT, CFG_BUILDRUN_RUNNING).result, CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
}

} // namespace
