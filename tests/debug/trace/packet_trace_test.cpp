// Packet traces on a whole board: from the application to the operator's terminal, and their end.
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "board/partner/partners.h"
#include "debug/trace/packet_trace.h"
#include "debug/trace/packet_trace_handle.h"
#include "session/lock/lock.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"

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
            if (!notice.text.empty())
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

TEST_F(PacketTrace, DebuggingOutputNeedsBothSwitchesOfItsTerminal)
{
    User user(*this), other(*this);
    Trace(user, 3, "needdebug 1");
    ASSERT_EQ(other.Session().SwitchTerminal(CFG_ENV_TERMINAL_DEBUG, true), 0u);
    const struct {
        const char *name;
        bool on, shows;
    } STEPS[] = {{CFG_ENV_TERMINAL_DEBUG, false, false},
                 {CFG_ENV_TERMINAL_DEBUG, true, true},
                 {CFG_ENV_TERMINAL_MONITOR, false, false},
                 {CFG_ENV_TERMINAL_MONITOR, true, true}};
    for (const auto &[name, on, shows] : STEPS) {
        ASSERT_EQ(user.Session().SwitchTerminal(name, on), 0u);
        terminal.clear();
        Report(3, {{1, 1, ""}});
        EXPECT_EQ(terminal.size(), shows) << name << ' ' << on;
    }
}

TEST_F(PacketTrace, AtTheConsoleItShowsTheChangesThatTheApplicationGetsAndWhyItRefusesOne)
{
    ShutDown();
    RunProgram(folder, ""); // the first start has a session more
    const std::string greeting = RunProgram(folder, "terminal");
    const std::string id = std::to_string(std::stoul(greeting.substr(greeting.find("session ") + 8)));
    const std::string shown =
        RunProgram(folder, "pkthandle 1 needdebug 1\npktoutctrl 1 terminal 1 session " + id + "\npktfilter " + id +
                               " type1 1 dir1 1\ncommit\n" + "port unseen\ncommit\nterminal debugging on\nterminal\n" +
                               "port seen\ncommit\nport seen speed 999999\ncommit");
    const size_t switched = shown.find("debugging output shown");
    ASSERT_NE(switched, shown.npos) << shown;
    EXPECT_THAT(shown.substr(0, switched), Not(HasSubstr("trace 1")));
    EXPECT_THAT(shown, testing::ContainsRegex("trace 1: packet [0-9]+, type 1, in, 8 bytes: 00 00 .. 00 01 1f f0 07"));
    EXPECT_THAT(shown, HasSubstr("no port is faster than 400000 Mbit/s"));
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

// Each tick of the housekeeping finds what the session has left.
TEST_F(PacketTrace, OneDeletionOfItsFilterWaitsBehindALongRollback)
{
    User user(*this), other(*this);
    ASSERT_EQ(user.Edit("pktfilter " + std::to_string(user.Id())), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    CFG_LOCK_REQ lock{};
    ASSERT_EQ(CFG_SetLockEvent(other.Id(), CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_ROLLBACK, &lock, Local()), 0u);
    ASSERT_EQ(CFG_Lock(Local()->uiLrID, 0, &lock, Local()), 0u);
    ASSERT_EQ(user.End(), 0u);
    Pass(300000);
    EXPECT_THAT(Running(), HasSubstr("pktfilter"));
    uint32_t waiting = 0;
    for (uint16_t queue = 0; queue < Local()->QueueNum; ++queue)
        if (!Local()->pstWaitQueue[queue].usIsFree)
            waiting += Local()->pstWaitQueue[queue].stMsgList.uiCount;
    EXPECT_LE(waiting, 2u);
    ASSERT_EQ(CFG_UnLock(Local()->uiLrID, 0, other.Id(), CFG_UNLOCK_END, Local()), 0u);
    Pass(30000);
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

using TakenOverTrace = BoardPair;

// Its operator has five minutes to come back.
TEST_F(TakenOverTrace, MayOutliveTheSessionThatWasLostWithTheOtherBoard)
{
    Fill();
    SwitchOver();
    const std::string greeting = AskOther("terminal");
    const auto session = static_cast<uint16_t>(std::stoul(greeting.substr(greeting.find("session ") + 8)));
    const std::string id = std::to_string(session);
    AskOther("pkthandle 1\npktoutctrl 1 file 1 output kept outlive 1 session " + id +
             "\npkthandle 2\npktoutctrl 2 terminal 1 session " + id + "\npktfilter " + id + "\ncommit");
    TakeOver();
    ASSERT_TRUE(Run([&] { return !DEP_GetSessionCB(session); }, 3600000));
    Pass(CFG_PKT_SESSION_MS - 10000);
    EXPECT_THAT(Running(),
                testing::AllOf(HasSubstr("pkthandle 1"), HasSubstr("pktfilter"), Not(HasSubstr("pkthandle 2"))));
    Pass(20000);
    EXPECT_THAT(Running(), Not(HasSubstr("pkt")));
}

} // namespace
