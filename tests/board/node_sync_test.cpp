// Another node of the system that comes up gets the configuration file, after a while.
#include "file/startup/node_sync.h"

#include "frame/message/application_message.h"
#include "frame/peer/os_node.h"
#include "platform/system/protected_file.h"
#include "query/application/file_request.h"
#include "tests/fixture/board.h"
#include "tests/fixture/server.h"

namespace
{

// Checks that a node's request for its database starts a wait, after which the startup file is
// sent to that node. WAIT_MS, three minutes, is that wait and also the limit for other steps.
// SetUp saves a file and makes it the startup file, ComeUp plays the application on the node, and
// the tests watch the node's timer, its failure count or the file that arrives.
constexpr uint32_t WAIT_MS = 180000;

class Nodes : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), WAIT_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), WAIT_MS).result, 0u);
    }
    void BeforeStart() override { PLT_Deploy(PLT_TYPE_APPCFG, 2, 2, 0); }

    // The component learns of a node when an application there asks for its database.
    void ComeUp(uint32_t location)
    {
        // Fields of 2, 2 and 4 bytes leave no padding, so the struct can be sent as it is.
        const struct {
            uint16_t kind, number;
            uint32_t location;
        } wanted{1, 1, location};
        DMS_MSG *request = nullptr;
        ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_GET_CFGFILE, Agent().Id(), &request), 0u);
        request->uiTransNoBe = htobe32(Agent().NextTransNo());
        CMF_AddBlock(request, CFG_BLOCK_APPDB_FILE, sizeof wanted, &wanted);
        EXPECT_TRUE(Ask(Agent().Ask(board::Message(request))).message);
    }
};

class TwoNodes : public Nodes
{
protected:
    TwoNodes() { configuration = {.uiBoard = 1, .bManualClock = true}; }
    OtherBoard other;
};

TEST_F(TwoNodes, ANodeGetsTheStartupFile)
{
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, WAIT_MS));
    std::string longer = ContentOf(Real("home/mine.cfg")); // than a message
    // The lines put in front carry the length reached so far, so they differ, and a piece lost or
    // swapped on the way would show.
    while (longer.size() < 100000)
        longer.insert(0, "!" + std::to_string(longer.size()) + "\r\n");
    ASSERT_EQ(PLT_WriteOver(longer, "home/mine.cfg"), 0u);
    const std::string theirs = other.Folder() + Real("home/mine.cfg").substr(folder.size());
    ComeUp(2);
    ASSERT_NE(CFG_OsNodeGet(2, Local()), nullptr);
    EXPECT_TRUE(Run([&] { return ContentOf(theirs) == longer; }, WAIT_MS + 1000));
    EXPECT_EQ(CFG_OsNodeGet(2, Local())->pstTimer, nullptr) << "it is not tried again";
}

TEST_F(Nodes, ANodeIsTriedAgainAFewTimes)
{
    ComeUp(1); // this board
    EXPECT_EQ(CFG_OsNodeGet(1, Local())->pstTimer, nullptr);
    ComeUp(2);
    CFG_OS_NODE *node = CFG_OsNodeGet(2, Local());
    ASSERT_NE(node, nullptr);
    // The inner lambda copies times, because the parameter is gone when Run calls it.
    auto failed = [&](uint32_t times) { return [=] { return node->uiFailNum >= times; }; };
    EXPECT_FALSE(Run(failed(1), WAIT_MS - 1000));
    ComeUp(2); // the wait begins again
    // 358 seconds after the first request there is still no failure, as the second one came 179
    // seconds ago.
    EXPECT_FALSE(Run(failed(1), WAIT_MS - 1000));
    EXPECT_TRUE(Run(failed(1), 2000)); // it has gone again
    EXPECT_TRUE(Run(failed(20), 20 * WAIT_MS));
    EXPECT_TRUE(Run([&] { return !node->pstTimer; }, 2 * WAIT_MS));
    EXPECT_FALSE(Run([&] { return node->pstTimer; }, 2 * WAIT_MS)); // given up
}

} // namespace
