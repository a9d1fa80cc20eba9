// A board whose folder older software has written.

#include <filesystem>
#include <fstream>

#include "file/configuration_file.h"
#include "file/startup/running_store.h"
#include "platform/helpers/restore.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/description.h"
#include "vs/held_file.h"

namespace
{

class OlderFolder : public VirtualSystems
{
};

// It kept commits in a database beside the chosen text, which notes that it was saved alone.
TEST_F(OlderFolder, HasItsCommitsBehindTheChoiceOfAnOlderText)
{
    char path[256] = "";
    ASSERT_EQ(Configure(0, {"port a"}) | SaveForNextStart(0, "old.cfg"), 0u);
    const std::string old = Running();
    ASSERT_EQ(Configure(0, {"port b"}) | SaveForNextStart(0, "main.cfg"), 0u);
    ASSERT_EQ(Choose("old.cfg"), 0u);
    ASSERT_EQ(Configure(0, {"port c"}), 0u);
    ASSERT_EQ(CFG_GetRelDBFileFullPathName(path, Local()), 0u);
    ASSERT_EQ(CFG_VsConfigCRCCodeSet(0, 0, PLT_StartupCrc(Real("home/old.cfg").c_str()), 0, Local()), 0u);
    ASSERT_EQ(WriteRunningDatabase(path), 0u);
    ASSERT_TRUE(std::filesystem::remove(Real("data/box/running.dat")));
    for (const char *line : {"port d", "port e"}) {
        ASSERT_EQ(Configure(0, {line}), 0u);
        const std::string now = Running();
        Restart();
        EXPECT_EQ(Running(), now);
    }
    ASSERT_EQ(Choose("old.cfg"), 0u);
    Restart();
    EXPECT_EQ(Running(), old);
}

// Its note on the file said more, in two ways.
TEST_F(OlderFolder, HasWhatAVirtualSystemHasCommittedBehindItsFile)
{
    ASSERT_EQ(Configure(0, {"vscontainer 3 mode 1 name red state 1"}) | Configure(3, {"vlan 3 4"}), 0u);
    ASSERT_EQ(SaveForNextStart(3, "red.cfg"), 0u);
    for (const std::string words : {" 3 0 2", " 3 2 1798480000000", " 3 2"}) {
        ASSERT_EQ(Configure(3, {"vlan 3 " + std::to_string(words.size())}), 0u);
        HeldFileNote note{};
        (std::string(ReadHeldFileNote(3).szText, 8) + words).copy(note.szText, sizeof note.szText - 1);
        WriteHeldFileNote(3, note);
        const std::string now = Running(3);
        Restart();
        EXPECT_TRUE(Run([] { return DEP_VsStateGet(0, 3) == CFG_VS_RUNNING; }, MINUTE_MS));
        EXPECT_EQ(Running(3), now) << words;
    }
}

// A standby noted the database of its points when a fill began, which brought another one. Here the power failed.
TEST_F(OlderFolder, PutsItsPointsOnNoOtherBoardsDatabase)
{
    uint32_t flowId = 0, code = 0;
    ASSERT_EQ(Configure(0, {"port a"}) | SaveForNextStart(0, "main.cfg"), 0u);
    const std::string saved = Running();
    ASSERT_EQ(CFG_GetDBPrivInfo(0, 0, &flowId, &code, Local()), 0u);
    ASSERT_EQ(Configure(0, {"port b"}), 0u);
    const std::string committed = Running();
    for (const auto &[owner, expected] : {std::pair(code, committed), std::pair(code + 1, saved)}) {
        std::ofstream(Real("data/box/owner.note")) << flowId << ' ' << owner;
        Restart();
        EXPECT_EQ(Running(), expected);
    }
}

} // namespace
