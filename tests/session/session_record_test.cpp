// Identifiers of sessions, what a record says about its line, and the component's own sessions.
#include "session/session.h"

#include "frame/entry/component_machine.h"
#include "session/system_session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/agents.h"

namespace
{

// Checks how session identifiers are handed out, how a channel number becomes the name of a line,
// and how reserved and temporary sessions are lent and taken back. The helpers turn each kind of
// allocation into a plain identifier, with CFG_SESSION_NONE for a refusal, so that a test can list
// the expected numbers in order.
class SessionRecord : public SessionTest
{
protected:
    uint16_t Allocate()
    {
        uint16_t usId = CFG_SESSION_NONE;
        return CFG_AllocSessionID(&usId, pstLocal) == CFG_OK ? usId : CFG_SESSION_NONE;
    }
    uint16_t Lend(uint32_t uiFactor = CFG_PARALLEL_FACTOR_NONE)
    {
        // Starts at 0, so a CFG_SESSION_NONE found here afterwards was written by the call. The
        // error must then agree with it.
        uint16_t usId = 0;
        uint32_t uiRet = CFG_AllocSysResvSessionID(1, pstLocal->uiLrID, 0, 5, uiFactor, &usId, pstLocal);
        EXPECT_EQ(uiRet, usId == CFG_SESSION_NONE ? CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED : CFG_OK);
        return usId;
    }
    uint16_t Temporary(uint32_t *puiRet = nullptr)
    {
        uint16_t usId = CFG_SESSION_NONE;
        uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &usId);
        if (puiRet)
            *puiRet = uiRet;
        return usId;
    }
};

TEST_F(SessionRecord, AnIdentifierComesBackOnlyAfterAFullTurn)
{
    // Allocate creates no record, so 33 stays free; the search still goes on behind the last
    // number given.
    EXPECT_EQ(Allocate(), 33);
    EXPECT_EQ(Allocate(), 34); // though 33 is free
    pstLocal->StartSsnID = 65534;
    EXPECT_EQ(Allocate(), 65534);
    EXPECT_EQ(Allocate(), 33);

    // Identifiers begin one above MaxDefSsnNum: 65531 leaves 65532 to 65534. Starting at 65533 the
    // turn gives 65533, 65534 and then 65532. The list in braces is evaluated from left to right,
    // so the order is certain.
    pstLocal->MaxDefSsnNum = 65531; // three are left
    pstLocal->StartSsnID = 65533;
    std::vector<uint16_t> used = {Temporary(), Temporary(), Temporary()};
    EXPECT_EQ(used, (std::vector<uint16_t>{65533, 65534, 65532}));
    EXPECT_EQ(Allocate(), CFG_SESSION_NONE);
    // A search that finds nothing ends where it began, so the next one starts at 65533 again and
    // reaches the freed 65534.
    EXPECT_EQ(pstLocal->StartSsnID, 65533);
    EXPECT_EQ(CFG_DeleteSysTempSession(65534, pstLocal), CFG_OK);
    EXPECT_EQ(Allocate(), 65534);
}

TEST_F(SessionRecord, NamesTheLineOfAChannel)
{
    constexpr auto Channel = [](uint32_t uiKind, uint32_t uiLine) {
        // The fifth bit of the kind goes to bit 31, the lower four to bits 15 to 18, and the line
        // to bits 5 to 14, so it can be 1023 at most. Channel(16, 3) is 0x80000000 + 0x60 + 7 =
        // 0x80000067.
        return (uiKind & 0x10) << 27 | (uiKind & 0xF) << 15 | uiLine << 5 | 7;
    };
    const std::pair<uint32_t, const char *> CASES[] = {
        {Channel(1, 0), "CON 0"},        {Channel(3, 34), "VTY 0"},   {Channel(3, 33), "VTY 33"},
        {Channel(4, 99), "VTY 65"},      {Channel(4, 120), "NCA 20"}, {Channel(7, 1000), "INNER 1000"},
        {Channel(15, 1010), "RPC 1"},    {Channel(15, 1008), ""},     {Channel(16, 3), "HRP"},
        {Channel(20, 1023), "MOI 1023"}, {Channel(0, 5), ""},
    };
    for (const auto &[uiChannel, szExpected] : CASES) {
        // Begins with a text, so that an empty result proves that the buffer was written.
        char szLine[CFG_LINE_DESC_SIZE] = "old";
        CFG_SESSION_GetCurrentLineDesc(uiChannel, 0, 0, 0, szLine, pstLocal);
        EXPECT_STREQ(szLine, szExpected);
    }
}

TEST_F(SessionRecord, LendsItsReservedSessionsOneByOne)
{
    EXPECT_EQ(Lend(), 2);
    EXPECT_EQ(Lend(), 3);
    EXPECT_EQ(Lend(), CFG_SESSION_NONE);
    CFG_SESSION_CB &stLent = *DEP_GetSessionCB(2);
    EXPECT_EQ(stLent.uiConfigID, 5u);
    EXPECT_NE(stLent.uiCandidateConfigDataID, CFG_DB_NONE);

    // Whom it stood for is forgotten when it comes back.
    const CFG_SSN_ACTOR stActor{0x123, CFG_AGENT_SNMP, "somebody"};
    CFG_UpdateSessionInfo4InnerConfig(&stActor, 2, pstLocal);
    EXPECT_STREQ(stLent.aucCurUserName, "somebody");
    // Sets each bit, so that one left standing after the return would show.
    stLent.uiSsnFlags = UINT32_MAX;
    EXPECT_EQ(CFG_UpdateTransFlag(2, 0, pstLocal), CFG_OK);
    EXPECT_STREQ(stLent.aucCurUserName, CFG_SYSRESV_USER);
    EXPECT_EQ(stLent.uiSsnFlags, 0u);
    EXPECT_EQ(Lend(), 2);
}

TEST_F(SessionRecord, LendsInParallelOrInTurnButNeverBoth)
{
    pstLocal->CompState = CFG_COMP_STATE_DEVICE_RESTORE;
    EXPECT_EQ(Lend(7), 2); // one command partner runs: the factor does not count
    CFG_UpdateTransFlag(2, 0, pstLocal);
    TestAgent second(204);
    g_uiEcmRunningNum = 2;
    // With two partners the factor chooses the session, here as by its remainder after division by
    // two: 7 and 9 lead to 3, and 8 leads to 2. So 9 is refused although 2 is free, and a request
    // without a factor has to wait until both are back.
    EXPECT_EQ(Lend(7), 3);
    EXPECT_EQ(Lend(9), CFG_SESSION_NONE); // the same lane
    EXPECT_EQ(Lend(), CFG_SESSION_NONE);
    EXPECT_EQ(Lend(8), 2);
    CFG_UpdateTransFlag(2, 0, pstLocal);
    CFG_UpdateTransFlag(3, 0, pstLocal);
    EXPECT_TRUE(CFG_IsSysResvSessionAllIdle(pstLocal->uiLrID, 0, pstLocal));
    EXPECT_EQ(Lend(), 2);
}

TEST_F(SessionRecord, AFullPoolOfTemporarySessionsTakesBackWhatEnds)
{
    pstLocal->MaxCommSsnNum = 2;
    uint32_t uiRet = 0;
    const uint16_t usFirst = Temporary();
    Temporary();
    EXPECT_EQ(Temporary(&uiRet), CFG_SESSION_NONE);
    EXPECT_EQ(uiRet, CFG_ERR_OVER_MAX_SESSION);
    // A session that is being deleted still counts against the limit of two. The next creation
    // clears it away and takes its place, which leaves the counter at 2.
    DEP_GetSessionCB(usFirst)->usState = CFG_SESSION_STATE_DELETING;
    EXPECT_NE(Temporary(), CFG_SESSION_NONE);
    EXPECT_EQ(DEP_GetSessionCB(usFirst), nullptr);
    EXPECT_EQ(pstLocal->SysTempSsnCounter, 2);
    // Session 2 is a reserved one. The call reports success, but neither the record nor the
    // counter may change.
    EXPECT_EQ(CFG_DeleteSysTempSession(2, pstLocal), CFG_OK); // none of them: stays
    EXPECT_NE(DEP_GetSessionCB(2), nullptr);
    EXPECT_EQ(pstLocal->SysTempSsnCounter, 2);
}

} // namespace
