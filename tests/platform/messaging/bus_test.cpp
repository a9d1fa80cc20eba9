/*
 * Tests the message bus between real processes. Child starts this test program again with a filter
 * that picks one of the disabled tests, which then acts as an echoing partner or as a board.
 * BusTest creates a folder for the bus and names it in PLT_BUS, which children inherit, so it has
 * to be set before the first of them starts. The tests run the loop of their own process through
 * Until and judge the others by the texts and notices that reach the cli partner.
 */
#include <chrono>
#include <csignal>
#include <set>
#include <sys/wait.h>
#include <thread>

#include "process.h"

namespace
{

constexpr uint32_t Agent = 0x80970001, Cli = 0x80CA0001;

// This test program once more, as another process of the system.
class Child
{
public:
    // The parent returns at once with the pid. The new process sets its environment and replaces
    // itself, so it never comes back into the test.
    explicit Child(const char *what, uint32_t board = 0, uint32_t role = 0, bool manualClock = false)
    {
        pid = fork();
        if (pid != 0)
            return;
        std::string filter = std::string("--gtest_filter=DISABLED_Child.") + what;
        // Each board gets a folder of its own inside the bus, such as board1Board. A child started
        // again with the same board and name uses the same folder.
        std::string folder = std::string(getenv("PLT_BUS")) + "/board" + std::to_string(board) + what;
        setenv("PLT_BOARD", folder.c_str(), 1);
        setenv("CHILD_BOARD", std::to_string(board).c_str(), 1);
        setenv("CHILD_ROLE", std::to_string(role).c_str(), 1);
        setenv("CHILD_CLOCK", manualClock ? "1" : "0", 1);
        execl("/proc/self/exe", "child", filter.c_str(), "--gtest_also_run_disabled_tests", "--gtest_brief=1", nullptr);
        // Reached only if execl fails. _exit leaves without running the exit handlers or flushing
        // the buffers copied from the parent.
        _exit(127);
    }
    // The source keeps 0, so its destructor ends nothing.
    Child(Child &&other) : pid(std::exchange(other.pid, 0)) {}
    ~Child() { End(SIGTERM); }
    void Signal(int signal) const { kill(pid, signal); }
    // Sends the signal, waits until the process is gone and returns the raw wait status, 0 for a
    // normal exit with code 0. A child halted by SIGSTOP must be continued first, as SIGTERM stays
    // pending while it is halted and the wait would not end.
    int End(int signal)
    {
        int status = 0;
        // kill with 0 would reach the whole process group and with -1 nearly every process, so a
        // moved, ended or failed child is left out.
        if (pid > 0 && kill(pid, signal) == 0)
            waitpid(pid, &status, 0);
        pid = 0;
        return status;
    }

private:
    pid_t pid;
};

// A variable that is not set counts as 0.
uint32_t Setting(const char *name)
{
    return static_cast<uint32_t>(atoi(getenv(name) ? getenv(name) : "0"));
}

void StartChild()
{
    PLT_CFG cfg{.uiBoard = Setting("CHILD_BOARD"),
                .uiRole = Setting("CHILD_ROLE"),
                .bManualClock = Setting("CHILD_CLOCK") != 0};
    ASSERT_EQ(0, PLT_Start(&cfg));
}

// A partner that sends everything back; "later" only after a second.
TEST(DISABLED_Child, Echo)
{
    StartChild();
    // Static because the handler is a lambda without captures, passed as a plain function.
    static uint32_t asker;
    PLT_AddPeer(
        PLT_TYPE_NETCONF, 1,
        [](DMS_MSG *msg, void *) {
            // This is the message of the timer started below. It does not tell who asked, so the
            // answer goes to the asker remembered before.
            if (DMS_MsgRecvIidGet(msg) == 3) {
                SendText(Agent, asker, "now");
                return;
            }
            asker = DMS_MsgSendCidGet(msg);
            // The text begins 8 bytes after the start of the message.
            if (strcmp(reinterpret_cast<char *>(msg) + 8, "later") == 0) {
                uint64_t timer;
                QEB_ReltmrMsgStart(&timer, Agent, 1000, 1, 0, nullptr, 0);
                return;
            }
            // The copy keeps text and length. Only the sender changes, so that the answer comes
            // from Agent.
            DMS_MSG *answer = CFG_CopyMsg(msg);
            DMS_MsgSendCidSet(answer, Agent);
            QEB_SEND_MSG(asker, 0, DMS_MsgRecvIidGet(msg), answer, DMS_MsgLenGet(msg));
        },
        nullptr);
    PLT_Run();
}

// A board: its component obeys every order, and tells its story when it is asked.
TEST(DISABLED_Child, Board)
{
    StartChild();
    // Lives as long as the process, not the component. A component that is made anew adds to the
    // same story, which is how the tests see it happen.
    static std::string story;
    static uint32_t own = PLT_MakeCid(PLT_TYPE_CFG, Setting("CHILD_BOARD"), 1);
    auto onMessage = [](DMS_MSG *msg, CFG_LOCAL_DATA *) {
        // Messages with 0x0024 carry orders. Everything else is a question from a test and is
        // answered with the story so far.
        if (DMS_MsgRecvIidGet(msg) != 0x0024) {
            std::string asked = reinterpret_cast<char *>(msg) + 8;
            if (asked == "renew and switch")
                PLT_HaRenewStandby();
            // Also true for "renew and switch", which therefore does both, the renewal first.
            if (asked.ends_with("switch"))
                PLT_HaSwitch();
            return SendText(own, DMS_MsgSendCidGet(msg), "board " + std::to_string(Setting("CHILD_BOARD")) + story);
        }
        char order[8];
        snprintf(order, sizeof order, " %02x", msg->ucMsgType);
        story += order;
        // Every order is already in the story by now. Those listed here are also answered with
        // result 0, the others are only noted.
        switch (msg->ucMsgType) {
        case PLT_HA_START_WORK:
            return HAF_SendStartWorkRsp(own, 0);
        case PLT_HA_PROMPT_PRIMARY:
            return HAF_SendPromptPrimaryRsp(own, 0);
        case PLT_HA_STOP_PRIMARY:
            return HAF_SendStopPrimaryRsp(own, 0);
        case PLT_HA_STOP_WORK:
            return HAF_SendStopWorkRsp(own, 0);
        default:
            return 0u;
        }
    };
    PLT_COMP comp{.uiPid = PLT_CFG_PID,
                  .uiCid = own,
                  .pfnConstruct =
                      [](uint32_t stage, uint32_t, uint32_t, CFG_LOCAL_DATA *) {
                          // Later stages add nothing, so " made" stands once for each
                          // construction.
                          if (stage == 0)
                              story += " made";
                          return 0u;
                      },
                  .pfnMsgProc = onMessage};
    ASSERT_EQ(0u, PLT_HostComp(&comp));
    PLT_Run();
}

class BusTest : public ProcessTest
{
protected:
    void SetUp() override
    {
        // The pid keeps test programs that run side by side on separate buses.
        bus = std::filesystem::temp_directory_path() / ("bus" + std::to_string(getpid()));
        std::filesystem::create_directories(bus);
        setenv("PLT_BUS", bus.c_str(), 1);
        folder = bus / "own";
        setenv("PLT_BOARD", folder.c_str(), 1);
        // The clock stands still unless a test advances it, so timers of this process do not fire
        // by themselves.
        Start({.uiBoard = 0, .bManualClock = true, .bManualHa = true});
        ASSERT_EQ(Cli, PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli));
    }
    void TearDown() override
    {
        // The platform stops while its folder still exists. Without PLT_BUS, later tests of this
        // program do not join a bus that is gone.
        ProcessTest::TearDown();
        unsetenv("PLT_BUS");
        std::filesystem::remove_all(bus);
    }
    // Runs the loop until something is true, or the time is over.
    template <class Condition> bool Until(Condition condition, uint32_t maxMs = 120000)
    {
        // Measured in real time, because the clock of the platform is driven by hand and the other
        // processes need real time to act.
        auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(maxMs);
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            PLT_RunUntilIdle(1000);
            // Gives the other processes a chance to run. The time limit is checked only between
            // two rounds, so a slow condition can exceed it.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return true;
    }
    // Asks again and again until the answer ends as expected, since a story grows while the boards
    // settle. The end must fit exactly: "board 1 made 08" does not accept "board 1 made 08 0b".
    // The last answer is kept for the failure message.
    bool AnswerIs(uint32_t receiver, const std::string &question, const std::string &answer)
    {
        return Until([&] {
            cli.texts.clear();
            if (SendText(Cli, receiver, question) != 0)
                return false;
            Until([&] { return !cli.texts.empty(); }, 500); // what went to a dying process is lost
            last = cli.texts.empty() ? "" : cli.texts.back();
            return last.ends_with(answer);
        });
    }
    std::filesystem::path bus;
    Partner cli;
    std::string last;
};

TEST_F(BusTest, PartnerThatIsKilledAndStartedAgainIsNoticedBothTimes)
{
    std::vector<uint32_t> status; // 0 up, 1 down
    cli.onMessage = [&](DMS_MSG *msg) {
        HAF_PARTNER_INFO info;
        // Other messages, such as the echoes, give a result other than 0 here and are passed over.
        if (HAF_GetPartnerInfo(msg, &info) == 0) {
            EXPECT_EQ(Agent, info.hSlaveId);
            status.push_back(info.uiStatus);
        }
    };
    const uint32_t watched[] = {Agent};
    HAF_Subscribe(Cli, 2, 1, watched);
    EXPECT_EQ(PLT_ERR_NO_RECEIVER, SendText(Cli, Agent, "nobody"));
    for (uint32_t round = 1; round <= 3; round++) {
        Child partner("Echo");
        // Each round adds two notices, up and then down. In round 2 there are 3 after the start
        // and 4 after the end.
        ASSERT_TRUE(Until([&] { return status.size() == 2 * round - 1; }));
        EXPECT_EQ(0u, status.back());
        cli.texts.clear();
        EXPECT_EQ(0u, SendText(Cli, Agent, "hello"));
        ASSERT_TRUE(Until([&] { return !cli.texts.empty(); }));
        EXPECT_EQ("hello", cli.texts[0]);
        // The last partner may stop in good order, which must be noticed just like a kill.
        partner.End(round == 3 ? SIGTERM : SIGKILL);
        ASSERT_TRUE(Until([&] { return status.size() == 2 * round; }));
        EXPECT_EQ(1u, status.back());
        EXPECT_EQ(PLT_ERR_NO_RECEIVER, SendText(Cli, Agent, "nobody"));
    }
    // Killed and back before anybody looked: still seen as gone and come.
    Child first("Echo");
    ASSERT_TRUE(Until([&] { return status.size() == 7; }));
    std::set<std::string> sockets;
    // The bus holds a link under the id of the partner. A target not seen before means that a new
    // process has taken the id.
    auto newSocket = [&] {
        for (auto &entry : std::filesystem::directory_iterator(bus))
            if (std::filesystem::is_symlink(entry) && entry.path().filename() == "80970001")
                return sockets.insert(std::filesystem::read_symlink(entry)).second;
        return false;
    };
    newSocket();
    first.End(SIGKILL);
    Child second("Echo");
    // Waits without running the loop, unlike Until. Otherwise this process could notice the loss
    // before the second partner is there.
    while (!newSocket())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Seven notices so far, and two more for gone and come, though both had happened before the
    // loop ran again.
    ASSERT_TRUE(Until([&] { return status.size() == 9; }));
    EXPECT_EQ((std::vector<uint32_t>{0, 1, 0, 1, 0, 1, 0, 1, 0}), status);
}

TEST_F(BusTest, WhoIsMadeAnewGetsNothingThatWasSentToTheOneBefore)
{
    Child partner("Echo");
    ASSERT_TRUE(AnswerIs(Agent, "hello", "hello"));
    cli.texts.clear();
    ASSERT_EQ(0u, SendText(Cli, Agent, "old"));
    PLT_Step(); // it is on its way, and nobody here looks whether the answer has come
    // Time for the partner to send its answer to "old", which then waits for a Cli that is about
    // to be removed.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    PLT_RemovePeer(Cli, false);
    ASSERT_EQ(Cli, PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli));
    ASSERT_EQ(0u, SendText(Cli, Agent, "new"));
    EXPECT_TRUE(Until([&] { return std::ranges::count(cli.texts, "new") > 0; }));
    // The same id was given out again, yet the list holds "new" alone.
    EXPECT_EQ((std::vector<std::string>{"new"}), cli.texts);
}

TEST_F(BusTest, OneThatComesBackBeforeItIsMissedIsFound)
{
    const Child partner("Echo");
    ASSERT_TRUE(AnswerIs(Agent, "hello", "hello")) << last;
    // The halted partner cannot notice that this process leaves the bus and returns under the same
    // id.
    partner.Signal(SIGSTOP);
    PLT_Stop();
    Start({.uiBoard = 0, .bManualClock = true, .bManualHa = true});
    ASSERT_EQ(Cli, PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli));
    partner.Signal(SIGCONT);
    EXPECT_TRUE(AnswerIs(Agent, "hello again", "hello again")) << last;
    EXPECT_EQ(0u, PLT_RunUntilAllIdle(5000));
}

TEST_F(BusTest, ManyLongMessagesArriveInOrderThoughTheSocketFills)
{
    constexpr size_t many = 3000;
    Child partner("Echo");
    ASSERT_TRUE(Until([&] { return SendText(Cli, Agent, "hello") == 0; }));
    ASSERT_TRUE(Until([&] { return !cli.texts.empty(); }));
    cli.texts.clear();
    for (size_t i = 0; i < many; i++) {
        DMS_MSG *msg = TextMessage(Cli, std::to_string(i));
        // Most messages have 4000 bytes, and every hundredth has the greatest length. That is
        // nearly 12 million bytes, more than a socket takes at once.
        uint32_t length = i % 100 == 0 ? PLT_MSG_MAX : 4000;
        reinterpret_cast<char *>(msg)[length - 1] = 'x';
        ASSERT_EQ(0u, QEB_SEND_MSG(Agent, 3, 0x0105, msg, length));
    }
    uint32_t waiting = 0;
    EXPECT_EQ(0u, QEB_GetCompQueMsgNum(Agent, 3, &waiting));
    // The loop has not run since the first send, so all 3000 are still in the queue.
    EXPECT_EQ(many, waiting);
    // With so many waiting, the sender gets no message. The 0x0007 counted below tells it once
    // that it may go on.
    EXPECT_EQ(nullptr, QEB_MsgFlowCtrlAlloc_F(Cli, Agent, 10, __FILE__, __LINE__));
    uint32_t releases = 0;
    cli.onMessage = [&](DMS_MSG *msg) { releases += DMS_MsgRecvIidGet(msg) == 0x0007; };
    // The release also lands in the list of texts, so it is added to the number expected.
    ASSERT_TRUE(Until([&] { return cli.texts.size() == many + releases && releases; }, 60000));
    EXPECT_EQ(1u, releases);
    size_t expected = 0;
    // The count rises only when the next number in order appears. Were 5 lost, it would stay at 5;
    // the release matches no number and is skipped.
    for (const std::string &text : cli.texts)
        expected += text == std::to_string(expected);
    EXPECT_EQ(many, expected);
    ASSERT_TRUE(Until([&] { return QEB_GetCompQueMsgNum(Agent, 3, &waiting) == 0 && waiting == 0; }));
}

TEST_F(BusTest, OneTestDrivesTheClocksOfAllProcesses)
{
    Child partner("Echo", 0, 0, true);
    ASSERT_TRUE(Until([&] { return SendText(Cli, Agent, "later") == 0; }));
    // Makes sure the partner has started its timer before the clock moves. Its 1000 ms must not be
    // over at 999, only with the last one.
    EXPECT_EQ(0u, PLT_RunUntilAllIdle(10000));
    PLT_Advance(999);
    EXPECT_TRUE(cli.texts.empty());
    PLT_Advance(1);
    EXPECT_EQ((std::vector<std::string>{"now"}), cli.texts);
}

TEST_F(BusTest, StandbyBoardTakesOver)
{
    // The third byte is the board and the last one the instance. These ids reach a certain board,
    // while PLT_CFG_PID reaches whichever is active.
    constexpr uint32_t first = 0x80CB0101, second = 0x80CB0201;
    Child master("Board", 1, 0);
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08")) << last;
    {
        Child standby("Board", 2, 1);
        EXPECT_TRUE(AnswerIs(second, "?", "board 2 made 08")) << last;
        // The active board is told 0b when a standby appears and, below, 0d when it is lost.
        EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b")) << last;
        standby.End(SIGKILL);
        EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b 0d")) << last;
    }
    Child standby("Board", 2, 1);
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b 0d 0b")) << last;

    // Planned: the old one is made anew and becomes the backup of the new one.
    SendText(Cli, first, "switch");
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 2 made 08 09 0b")) << last;
    // The second "made 08" shows that board 1 built its component anew within the same process,
    // after the 0a.
    EXPECT_TRUE(AnswerIs(first, "?", "board 1 made 08 0b 0d 0b 0a made 08")) << last;

    standby.End(SIGKILL);
    // With board 2 killed, board 1 takes over a second time and notes the 09 that board 2 had
    // noted before.
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b 0d 0b 0a made 08 09")) << last;
    EXPECT_EQ(0, master.End(SIGTERM)); // stops in good order
}

// It hears of both at once.
TEST_F(BusTest, StandbyBoardThatBeginsAnewLeavesTheOtherOneActive)
{
    const Child master("Board", 1, 0), standby("Board", 2, 1);
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b")) << last;
    // While it is halted, the standby cannot act on the renewal or the switch. Both wait for it
    // until SIGCONT.
    standby.Signal(SIGSTOP);
    SendText(Cli, PLT_CFG_PID, "renew and switch");
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", "board 1 made 08 0b 0a")) << last;
    standby.Signal(SIGCONT);
    // The expected end does not name a board, so an answer from either one fits.
    EXPECT_TRUE(AnswerIs(PLT_CFG_PID, "?", " made 08 0b")) << last;
}

} // namespace
