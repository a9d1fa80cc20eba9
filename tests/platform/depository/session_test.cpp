// Session records: what the component's sessions, transactions and locks stand on.
#include <gtest/gtest.h>

#include <cstring>

#include "platform/depository/depository.h"

namespace
{

// The answer to a search without a match; refused arguments and an absent depository have codes of
// their own.
constexpr uint32_t NO_SESSION = 0x00800217;

class Sessions : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(DEP_Init(nullptr), 0u); }
    void TearDown() override { DEP_Destroy(); }

    // Puts the system into both uiVrId and uiActVr. The transaction and holder fields get 0xFFFF
    // because 0 is a usable session identifier, so a zeroed field could point to a real session.
    // The returned pointer is the stored record.
    static CFG_SESSION_CB *Add(uint16_t id, uint32_t vs = 0, uint32_t channel = 0, uint32_t type = 0)
    {
        CFG_SESSION_CB block{};
        block.usSsnId = id;
        block.uiVrId = block.uiActVr = vs;
        block.uiChannelID = channel;
        block.uiType = type;
        block.usTransId = block.usHoldSsnId = 0xFFFF;
        EXPECT_EQ(DEP_InsertSession(&block), 0u);
        return DEP_GetSessionCB(id);
    }

    // Gives the identifier found, or -1. The pointer starts without a value, so the lookup must
    // set it on failure too, and the return code has to agree with it.
    static int Of(uint32_t vs, uint32_t channel)
    {
        CFG_SESSION_CB *found;
        uint32_t ret = DEP_GetSessionByLrVrChannelID(0, vs, channel, &found);
        EXPECT_EQ(ret, found ? 0u : NO_SESSION);
        return found ? found->usSsnId : -1;
    }
};

TEST_F(Sessions, AreWalkedInOrderWhileTheyAreDeleted)
{
    // Added out of order, with neighbours on both sides of 64 and 4096 and with both ends of the
    // allowed range.
    for (uint16_t id : {65534, 5, 4096, 0, 64, 63, 5000, 127, 4095})
        Add(id);
    std::vector<int> seen;
    // Wider than an identifier, so that adding 1 cannot wrap to 0 and start the walk again. The
    // search takes the lowest identifier not below next: after 0 it asks for 1 and gets 5.
    uint32_t next = 0;
    while (CFG_SESSION_CB *session = next <= 0xFFFF ? DEP_GetMinSessionByCond(next) : nullptr) {
        // Copied first, because the record is gone after the deletion.
        uint16_t id = session->usSsnId;
        seen.push_back(id);
        next = id + 1u;
        EXPECT_EQ(DEP_DeleteSession(id), 0u);
        EXPECT_EQ(DEP_DeleteSession(id), NO_SESSION);
    }
    EXPECT_EQ(seen, (std::vector<int>{0, 5, 63, 64, 127, 4095, 4096, 5000, 65534}));
}

TEST_F(Sessions, KeepTheFirstRecordOfAnIdentifierAndItsAddress)
{
    CFG_SESSION_CB *first = Add(7);
    first->usState = 3;
    CFG_SESSION_CB again{};
    again.usSsnId = 7;
    // A duplicate is refused and must not overwrite the record: again has state 0, and the stored
    // state must still be 3 below.
    EXPECT_EQ(DEP_InsertSession(&again), 0x00800211u);
    // A thousand more records must not move the first one, because callers keep its pointer.
    for (uint16_t id = 100; id < 1100; ++id)
        Add(id);
    EXPECT_EQ(DEP_GetSessionCB(7), first);
    EXPECT_EQ(first->usState, 3);

    // 0xFFFF stands for no session and is refused as an identifier.
    again.usSsnId = 0xFFFF;
    EXPECT_EQ(DEP_InsertSession(&again), 0x00800211u);
    // Starts out non-null to show that a failed search clears it.
    CFG_SESSION_CB *none = first;
    EXPECT_EQ(DEP_GetSession(8, &none), NO_SESSION);
    EXPECT_EQ(none, nullptr);
}

// A terminal's channel finds the user's session first, then a temporary one, also when
// the holder of a record has written another channel or system into it.
TEST_F(Sessions, AreFoundByChannelWhateverWasWrittenIntoThem)
{
    // A record of type 0x80000000 is not found by its channel, even when it is the sole one there.
    Add(2, 0, 0x8020, 0x80000000);
    EXPECT_EQ(Of(0, 0x8020), -1);
    Add(10, 0, 0x8020, 0x40000000);
    EXPECT_EQ(Of(0, 0x8020), 10);
    Add(30, 0, 0x8020);
    Add(20, 0, 0x8020);
    Add(21, 1, 0x8020);
    // Among sessions of type 0 the lowest identifier wins, not the first added, and session 10
    // with type 0x40000000 steps back behind them.
    EXPECT_EQ(Of(0, 0x8020), 20);
    EXPECT_EQ(Of(1, 0x8020), 21);

    // Written straight into the record without telling the service, so the lookup has to go by the
    // current field.
    DEP_GetSessionCB(20)->uiChannelID = 0x10040;
    EXPECT_EQ(Of(0, 0x8020), 30);
    EXPECT_EQ(Of(0, 0x10040), 20);
    DEP_SessionSetDomainVrId(30, 4, nullptr);
    // Session 20 has left the channel and 30 the system, so the search falls back to 10.
    EXPECT_EQ(Of(0, 0x8020), 10);
    EXPECT_EQ(Of(4, 0x8020), 30);
    DEP_DeleteSession(30);
    EXPECT_EQ(Of(4, 0x8020), -1);
}

TEST_F(Sessions, TakeOneFieldAtATime)
{
    CFG_SESSION_CB *session = Add(9, 0, 0x12345678);
    // The width must match the field exactly: 22 takes one byte and refuses two, 15 takes two and
    // refuses four. Field 12 cannot be written this way.
    struct {
        uint8_t field;
        uint32_t width;
        uint32_t result;
    } cases[] = {{11, 4, 0},          {15, 2, 0},          {18, 4, 0},          {22, 1, 0},         {23, 4, 0},
                 {22, 2, 0x00800211}, {15, 4, 0x00800211}, {11, 0, 0x00800211}, {12, 4, 0x00800211}};
    for (auto &row : cases) {
        uint32_t value = 0xA1A2A3A4;
        // Starts at 9, so both outcomes show that the call sets it.
        uint8_t written = 9;
        DEP_FIELD_DESC desc{1, {}, row.field, {}};
        EXPECT_EQ(DEP_SessionUpdateRecbyKey(9, &desc, row.width, &value, &written), row.result) << int(row.field);
        EXPECT_EQ(written, row.result == 0) << int(row.field);
    }
    EXPECT_EQ(session->uiChannelID, 0xA1A2A3A4u);
    // A narrower field receives the low bytes of 0xA1A2A3A4: two give 0xA3A4, one gives 0xA4.
    EXPECT_EQ(session->usState, 0xA3A4u);
    EXPECT_EQ(session->ucTransType, 0xA4u);
    EXPECT_EQ(session->ucTransMark, 0u);

    uint8_t written = 9;
    DEP_FIELD_DESC desc{1, {}, 15, {}};
    EXPECT_EQ(DEP_SessionUpdateRecbyKey(8, &desc, 2, &written, &written), NO_SESSION);
    EXPECT_EQ(written, 0u);
}

TEST_F(Sessions, OwnTheirPrivateEnvironment)
{
    CFG_SESSION_CB block{};
    block.usSsnId = 5;
    auto *list = static_cast<DEP_ENV_LIST *>(calloc(1, sizeof(DEP_ENV_LIST)));
    // An empty list is a ring whose head points to itself both ways; zeroed links would not form
    // one.
    list->pstNext = list->pstPrev = reinterpret_cast<DEP_ENV_VALUE *>(list);
    block.pPriEnv = list;
    EXPECT_EQ(DEP_SessionCreateOnePrivEnvValue(list, "RPMLS_PWD", 25, 6, "/run/"), 0u);
    EXPECT_EQ(DEP_SessionCreateOnePrivEnvValue(list, "a name of many characters", 1, 2, "x"), 0u);
    // The same name again replaces the value, so the count stays at 2. The length includes the
    // closing zero: nine characters make 10.
    EXPECT_EQ(DEP_SessionCreateOnePrivEnvValue(list, "RPMLS_PWD", 25, 10, "/run/vs1/"), 0u);
    EXPECT_EQ(list->uiCount, 2u);
    // From here the list belongs to the session record, and the test does not free it.
    ASSERT_EQ(DEP_InsertSession(&block), 0u);

    char text[16];
    uint32_t length = sizeof(text);
    EXPECT_EQ(DEP_SessionGetPrivateEnvValue(5, "RPMLS_PWD", text, &length), 0u);
    EXPECT_STREQ(text, "/run/vs1/");
    EXPECT_EQ(length, 10u);
    // One byte less than the value needs is refused. The length is set anew before each call
    // because the call writes to it.
    length = 9;
    EXPECT_EQ(DEP_SessionGetPrivateEnvValue(5, "RPMLS_PWD", text, &length), 0x00800211u);
    length = 9;
    EXPECT_EQ(DEP_SessionGetPrivateEnvValue(5, "RPMLS", text, &length), 0x202A0056u);
}

TEST_F(Sessions, GiveNamesThatAlwaysEnd)
{
    CFG_SESSION_CB *session = Add(5);
    char name[254];
    EXPECT_EQ(DEP_SessionGetUserNameNotEmpty(session, name, sizeof(name)), 0u);
    EXPECT_STREQ(name, "**");
    // Leaves no closing zero in the record, so the getter has to add one: 253 characters and the
    // zero fill the 254 bytes.
    memset(session->aucUserName, 'u', sizeof(session->aucUserName));
    EXPECT_EQ(DEP_SessionGetUserName(session, name, sizeof(name)), 0u);
    EXPECT_EQ(strlen(name), 253u);
    // A buffer that is too small yields an empty string, not a shortened name that could pass for
    // another user.
    EXPECT_EQ(DEP_SessionGetUserName(session, name, 20), 0x00800211u);
    EXPECT_STREQ(name, "");
    EXPECT_EQ(DEP_SessionGetUserName(nullptr, name, 20), NO_SESSION);
}

// Runs without a fixture, so no DEP_Init comes first. The calls must report the absent depository
// rather than an absent session, and DEP_Destroy must cope with having nothing to end.
TEST(NoDepository, IsReportedAndHarmless)
{
    CFG_SESSION_CB block{};
    CFG_SESSION_CB *found;
    EXPECT_EQ(DEP_InsertSession(&block), 0x0080022Au);
    EXPECT_EQ(DEP_GetSession(0, &found), 0x0080022Au);
    EXPECT_EQ(DEP_GetSessionCB(0), nullptr);
    DEP_Destroy();
}

} // namespace
