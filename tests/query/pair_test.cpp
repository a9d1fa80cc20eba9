// What queries and inner requests meet on a system of two boards.
#include "tests/fixture/pair.h"

#include <unistd.h>

#include "frame/message/application_message.h"
#include "query/display/state_query.h"
#include "session/session.h"

namespace
{

using QueriesOfAPair = BoardPair;

// Each test fills the pair, switches over and then watches from this process how the two boards
// share their work. The first follows a risk flag through a full disk and back, and the other two
// end in a take-over and check that port7 has not come into the configuration. The other board
// runs beside this one, so the tests either let time pass or silence it to fix the order of
// events.
TEST_F(QueriesOfAPair, TheConfigurationIsAtRiskWhileTheStandbysDiskIsFull)
{
    Fill();
    SwitchOver();
    board::Agent tool(PLT_TYPE_NETCONF, 2, Local()->ThisCid);
    board::Session none(tool);
    const auto isAtRisk = [&] {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(none.Query(records, CFG_CLASS_RISK_INFO, {})), 0u);
        // The flag is the first word of the first record. An empty answer makes at throw instead
        // of reading past the end.
        return message::Load<uint32_t>(records.at(0).data());
    };
    EXPECT_FALSE(isAtRisk());
    PLT_SetDiskFree(0);
    AskOther("port port2\ncommit\nsave kept.dat");
    Pass(60000);
    EXPECT_TRUE(isAtRisk());
    PLT_SetDiskFree(UINT32_MAX);
    Pass(60000);
    EXPECT_FALSE(isAtRisk());
}

TEST_F(QueriesOfAPair, AStandbyLeavesInnerConfigurationToTheActiveBoard)
{
    Fill();
    SwitchOver();
    const MIM_CLASS_INFO &port = *MIM_LIB_SearchClassInfoByCid(0x07F01F01);
    std::string record = "port7";
    record.resize(port.uiRecLen);
    DMS_MSG *request = nullptr;
    CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, Host().App().Id(), &request);
    // Only the first field, the name, is given. The resize above has filled the rest of the record
    // with zeros.
    CMF_AddAtom(request, CFG_ATOM_CREATE, port.uiCid, port.uiRecLen, record.data(), 1);
    CMF_SndMsg(Local()->ThisCid, request);
    Pass(1000);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "CFGIssuState"), 1u);
    // The request must not have been kept for later, so the configuration is read after this board
    // has become active.
    TakeOver();
    EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("port7")));
}

TEST_F(QueriesOfAPair, WhoseCommitATakeOverCutsShortIsTold)
{
    constexpr uint32_t CONFIGURATION_LOST = 341;
    Fill();
    SwitchOver();
    std::vector<uint32_t> heard;
    Host().Line().OnNotice([&](const board::Agent::Notice &notice) { heard.push_back(notice.code); });
    other.Type("port port7\ncommit");
    other.Silence(true);
    StepUntil([&] {
        // Seeing a session in PRE_COMMIT ends the loop with the other board silent, so the
        // take-over hits the commit before it can go on.
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.usState == CFG_SESSION_STATE_PRE_COMMIT)
                return true;
        other.Silence(false); // it runs only between this board's steps
        usleep(1000);
        other.Silence(true);
        return false;
    });
    TakeOver();
    EXPECT_THAT(heard, testing::ElementsAre(CONFIGURATION_LOST));
    EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("port7")));
    // The handler refers to the local list and must be gone before the list is.
    Host().Line().OnNotice(nullptr);
}

} // namespace
