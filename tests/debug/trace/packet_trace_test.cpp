// Packet traces on a whole board: from the application to the operator's terminal, and their end.
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "board/partner/partners.h"
#include "debug/trace/packet_trace_handle.h"
#include "tests/fixture/board.h"

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class PacketTrace : public BoardScenario
{
protected:
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(BoardScenario::SetUp());
        Agent().OnNotice([this](const board::Agent::Notice &notice) {
            if (notice.text.starts_with("trace "))
                terminal.push_back(notice.text);
        });
    }
    void Pass(uint32_t ms)
    {
        Run([] { return false; }, ms);
    }
    // Its terminal shows incoming packets of type 1.
    static void Trace(User &user, uint32_t handle, const std::string &ofHandle = "", const std::string &ofOutput = "")
    {
        const std::string id = std::to_string(user.Id()), number = std::to_string(handle);
        ASSERT_EQ(user.Edit("pkthandle " + number + " " + ofHandle), 0u);
        ASSERT_EQ(user.Edit("pktoutctrl " + number + " terminal 1 session " + id + " " + ofOutput), 0u);
        ASSERT_EQ(user.Edit("pktfilter " + id + " type1 1 dir1 1"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
    }
    void Report(uint32_t handle, const std::vector<board::Application::Packet> &packets,
                const std::vector<uint32_t> &lost = {})
    {
        ASSERT_EQ(Host().App().ReportPackets(handle, packets, lost), 0u);
        Pass(100);
    }
    void ExpectNothingLeft()
    {
        EXPECT_THAT(Running(), Not(HasSubstr("pkt")));
        const uint32_t reports = PLT_LogCount(PLT_SINK_REPORT, 0, nullptr);
        Pass(60000);
        EXPECT_EQ(PLT_LogCount(PLT_SINK_REPORT, 0, nullptr), reports) << "the housekeeping finds no rest";
        EXPECT_EQ(Local()->stPktTraceList.uiCount, 0u);
    }
    std::vector<std::string> terminal;
};

TEST_F(PacketTrace, TheTerminalShowsWhatItsFilterLetsPassAndAFileEverything)
{
    User user(*this);
    Trace(user, 3);
    Trace(user, 4, "", "file 1 output caught");
    Trace(user, 5, "needdebug 1");
    Report(3, {{1, 1, "ab"}, {2, 1, "other type"}, {1, 2, "outgoing"}, {7, 1, "no type"}, {1, 1, "c"}}, {9});
    Report(4, {{2, 2, "d"}, {1, 1, "e"}});
    Report(5, {{1, 1, "the terminal does not debug"}});
    Report(6, {{1, 1, "no such trace"}});
    EXPECT_THAT(terminal, ElementsAre("trace 3: packet 1, type 1, in, 2 bytes: 61 62",
                                      "trace 3: packet 5, type 1, in, 1 bytes: 63", "trace 3: 9 packets lost",
                                      "trace 4: packet 7, type 1, in, 1 bytes: 65"));
    std::ifstream file(board::LogFolder() + "/trace-caught");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}),
              "trace 4: packet 6, type 2, out, 1 bytes: 64\ntrace 4: packet 7, type 1, in, 1 bytes: 65\n");
}

TEST_F(PacketTrace, ASlowEcmGetsEverythingOnceAndInOrder)
{
    User user(*this);
    Trace(user, 3);
    PLT_FlowLimit(Local()->stHa.astEcmSlot[0].uiCid, 2);
    const std::vector<board::Application::Packet> packets(7, {1, 1, ""});
    ASSERT_EQ(Host().App().ReportPackets(3, packets, {1, 2, 3, 4, 5}), 0u);
    ASSERT_EQ(Host().App().ReportPackets(3, packets), 0u);
    Pass(1000);
    EXPECT_GT(PLT_LogCount(PLT_SINK_DIAG, 0, "create a flowctrl task"), 1u);
    std::vector<std::string> all;
    for (int n = 1; n <= 14; ++n)
        all.push_back("trace 3: packet " + std::to_string(n) + ", type 1, in, 0 bytes:");
    for (int n = 1; n <= 5; ++n)
        all.insert(all.begin() + 6 + n, "trace 3: " + std::to_string(n) + " packets lost");
    EXPECT_EQ(terminal, all);
    EXPECT_EQ(Local()->stDebug.pstPktFlowTask, nullptr);
}

TEST_F(PacketTrace, WhatAnEcmDoesNotTakeInThreeMinutesIsDropped)
{
    User user(*this);
    Trace(user, 3);
    const uint32_t ecm = Local()->stHa.astEcmSlot[0].uiCid;
    PLT_FlowLimit(ecm, 0);
    Report(3, {{1, 1, ""}});
    Pass(170000);
    EXPECT_EQ(Local()->stDebug.stPktCacheList.uiCount, 1u);
    Pass(11000);
    PLT_FlowLimit(ecm, 100);
    Report(3, {{1, 1, ""}});
    EXPECT_THAT(terminal, ElementsAre(HasSubstr("packet 2")));
}

TEST_F(PacketTrace, ItEndsWithItsSessionAndOthersGoOn)
{
    User user(*this), other(*this);
    Trace(user, 3);
    Trace(user, 4);
    Trace(other, 5);
    ASSERT_EQ(user.Edit("pktoutctrl 2 terminal 1 session " + std::to_string(user.Id())), 0u) << "without a handle";
    ASSERT_EQ(user.Commit(), 0u);
    ASSERT_EQ(user.End(), 0u);
    Pass(1000);
    Report(3, {{1, 1, ""}});
    Report(5, {{1, 1, ""}});
    EXPECT_THAT(terminal, ElementsAre(HasSubstr("trace 5")));
    ASSERT_EQ(other.End(), 0u);
    Pass(1000);
    ExpectNothingLeft();
}

TEST_F(PacketTrace, ItEndsWithItsTimeAndItsFilterWithTheSession)
{
    User user(*this);
    Trace(user, 3, "timeout 10000");
    Pass(9000);
    Report(3, {{1, 1, ""}});
    Pass(2000);
    Report(3, {{1, 1, ""}});
    EXPECT_THAT(terminal, ElementsAre(HasSubstr("packet 1")));
    ASSERT_EQ(user.End(), 0u);
    Pass(1000);
    ExpectNothingLeft();
}

TEST_F(PacketTrace, AllEndAfterTheTimeThatTheOperatorHasSet)
{
    User user(*this), other(*this);
    Trace(user, 3);
    Trace(other, 4);
    auto undoAfter = [&](uint32_t seconds) {
        return Ask(user.Session().Act(CFG_ACTION_UNDO_DEBUG_ALL, board::BytesOf(seconds), 1)).result;
    };
    ASSERT_EQ(undoAfter(5), 0u);
    ASSERT_EQ(undoAfter(0), 0u);
    Pass(10000);
    EXPECT_THAT(Running(), HasSubstr("pkthandle 4")) << "0 takes the timer back";
    ASSERT_EQ(undoAfter(5), 0u);
    Pass(6000);
    Report(3, {{1, 1, ""}});
    EXPECT_THAT(terminal, IsEmpty());
    ExpectNothingLeft();
}

TEST_F(PacketTrace, NoneOutlastsARestart)
{
    {
        User user(*this);
        Trace(user, 3);
    }
    Restart();
    Pass(20000);
    ExpectNothingLeft();
}

} // namespace
