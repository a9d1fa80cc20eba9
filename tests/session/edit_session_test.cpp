// Agents change what their session says about them, and ask which sessions still exist.
#include "session/edit_session.h"

#include <optional>

#include "session/create_session.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

namespace
{

// Sends edit and existence requests from a test agent to the component and checks both the answer
// and the session's control block. Edit packs blocks into bytes, and Ask sends them, runs the
// queue until it is idle and returns the single answer. The tests also write the session's state
// directly through pstSession, so what a request may do depends on the state set just before it.
constexpr uint16_t SESSION = 40;

class EditSession : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // An optional, so that the agent is made here, after the base has been set up, and not
        // along with the fixture.
        agent.emplace();
        pstSession = AddSession(SESSION);
        pstSession->usState = CFG_SESSION_STATE_IDLE;
    }

    struct Block {
        uint16_t usType;
        std::vector<uint32_t> words;
    };
    uint32_t Edit(const std::vector<Block> &blocks)
    {
        std::vector<uint8_t> bytes;
        const auto Add = [&](const void *data, size_t size) {
            bytes.insert(bytes.end(), static_cast<const uint8_t *>(data), static_cast<const uint8_t *>(data) + size);
        };
        for (const Block &block : blocks) {
            // The length counts the payload in bytes without this head: two words give 8, and an
            // empty block gives 0.
            const uint16_t ausHead[] = {block.usType, static_cast<uint16_t>(block.words.size() * 4)};
            Add(ausHead, sizeof(ausHead));
            Add(block.words.data(), block.words.size() * 4);
        }
        return Ask(CFG_CFGI_EDIT_SESSION, SESSION, bytes, static_cast<uint16_t>(blocks.size())).Result();
    }
    TestAgent::Answer Ask(uint8_t ucType, uint16_t usSessionId, const std::vector<uint8_t> &bytes, uint16_t usNum)
    {
        agent->answers.clear();
        agent->Send(agent->Make(ucType, usSessionId, 0, bytes, usNum));
        PLT_RunUntilIdle(5000);
        EXPECT_EQ(agent->answers.size(), 1u);
        // EXPECT does not stop the test, so a missing answer is replaced by 64 bytes of 0xFF that
        // the caller can still read.
        return agent->answers.empty() ? TestAgent::Answer{std::vector<uint8_t>(64, 0xFF)} : agent->answers[0];
    }

    std::optional<TestAgent> agent;
    CFG_SESSION_CB *pstSession = nullptr;
};

TEST_F(EditSession, ASessionAtRestTakesEverything)
{
    EXPECT_EQ(Edit({}), CFG_OK);
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_USER_LEVEL, {3}},
                    {CFG_SSN_BLOCK_USER_GROUP, {4}},
                    {CFG_SSN_BLOCK_LANGUAGE, {1}},
                    {CFG_SSN_BLOCK_ITEM177, {0x0105}},
                    {CFG_SSN_BLOCK_CONNECT_TYPE, {9}}, // not to be changed any more
                    {CFG_SSN_BLOCK_DOMAIN, {pstLocal->uiLrID, 0}}}),
              CFG_OK);
    EXPECT_EQ(pstSession->uiUserLevel, 3u);
    EXPECT_EQ(pstSession->uiUserGroupId, 4u);
    EXPECT_EQ(pstSession->uiLanguageMode, 1u);
    EXPECT_EQ(pstSession->ucItem177, 5);
    EXPECT_EQ(pstSession->uiConnectType, 0u);

    // What came before the mistake stays.
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_USER_LEVEL, {7}}, {CFG_SSN_BLOCK_DOMAIN, {pstLocal->uiLrID + 1, 0}}}),
              CFG_ERR_COMPMSG_INVALID);
    EXPECT_EQ(pstSession->uiUserLevel, 7u);
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_USER_GROUP, {}}}), CFG_ERR_COMPMSG_INVALID);
}

TEST_F(EditSession, ABusySessionTakesWhatDoesNotTouchItsWork)
{
    pstSession->usState = CFG_SESSION_STATE_COMMIT_EFFECT;
    // The language block is accepted but ignored in this state: the request succeeds and the field
    // stays 0.
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_LANGUAGE, {1}}, {CFG_SSN_BLOCK_EXTEND, {2}}, {CFG_SSN_BLOCK_USER_LEVEL, {3}}}),
              CFG_OK);
    EXPECT_EQ(pstSession->uiLanguageMode, 0u);
    EXPECT_EQ(pstSession->uiExtendValue, 2u);
    EXPECT_EQ(pstSession->uiUserLevel, 3u);
    // Nobody may believe that he has moved to another virtual system.
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_USER_LEVEL, {5}}, {CFG_SSN_BLOCK_DOMAIN, {pstLocal->uiLrID, 0}}}),
              CFG_ERR_SYSTEM_BUSY);
    // Here the domain block refuses the request before the level in front of it is applied. In the
    // session at rest the earlier block stayed.
    EXPECT_EQ(pstSession->uiUserLevel, 3u);
    DEP_DeleteSession(SESSION);
    EXPECT_EQ(Edit({{CFG_SSN_BLOCK_USER_LEVEL, {5}}}), CFG_ERR_SESSION_IS_NOT_EXIST);
}

TEST_F(EditSession, TellsWhichSessionsExist)
{
    AddSession(42);
    // A head of type 0 and length 6, then the ids 40, 41 and 42, low byte first. The count 3 is
    // that of the ids, not of blocks.
    const TestAgent::Answer answer = Ask(CFG_CFGI_QUERY_SSN_EXIST, SESSION, {0, 0, 6, 0, SESSION, 0, 41, 0, 42, 0}, 3);
    ASSERT_EQ(answer.body.size(), 64u);
    EXPECT_EQ(answer.Result(), CFG_OK);
    for (uint16_t usAt = 0; usAt < 3; ++usAt) {
        // Four bytes for each id follow the first 52, which makes 64: the id, then whether it
        // exists. 41 was not added.
        EXPECT_EQ(answer.At<uint16_t>(52 + 4 * usAt), SESSION + usAt);
        EXPECT_EQ(answer.At<uint16_t>(54 + 4 * usAt), usAt != 1);
    }
    // More than the message holds, and more than an answer could.
    EXPECT_EQ(Ask(CFG_CFGI_QUERY_SSN_EXIST, SESSION, {0, 0, 2, 0, SESSION, 0}, 2).Result(), CFG_ERR_COMPMSG_INVALID);
    // 16371 entries of 4 bytes and the 52 before them make 65536, one more than 16 bits can count.
    EXPECT_EQ(Ask(CFG_CFGI_QUERY_SSN_EXIST, SESSION, std::vector<uint8_t>(40000), 16371).Result(),
              CFG_ERR_COMPMSG_INVALID);
}

} // namespace
