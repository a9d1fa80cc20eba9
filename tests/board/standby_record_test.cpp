// Records that the standby has already, or lacks, when the active board sends them.
#include "board/language/configuration_file.h"
#include "ha/upgrade/upgrade.h"
#include "query/action.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

namespace
{

using testing::AllOf;
using testing::HasSubstr;

class StandbyRecord : public Starting<BoardPair>
{
protected:
    // Each board makes these rows for itself, since no file holds their table.
    std::string MoreModel() const override
    {
        return "class 0x07F01F30 neighbour temp\n1 name str:31 key\n2 slot u16 key\n3 age u32\n"
               "row neighbour 1=left 2=1 3=10\nrow neighbour 1=left 2=2 3=20\nrow neighbour 1=right 2=1 3=30\n"
               "row pubnumber 1=0 2=7\n"
               "internal\nclass 0x08130172 dropped\n1 id u32 key";
    }
    // The lines of the other board's logs that have this text.
    uint32_t CountOther(const std::string &text) const
    {
        uint32_t count = 0;
        for (const auto &file :
             std::filesystem::directory_iterator(other.Folder() + board::LogFolder().substr(folder.size()))) {
            std::ifstream log(file.path());
            for (std::string line; file.path().filename().string().starts_with("cfg_") && std::getline(log, line);)
                count += line.find(text) != line.npos;
        }
        return count;
    }
    static std::vector<uint32_t> Ages()
    {
        std::vector<uint32_t> ages;
        const MIM_CLASS_INFO &info = *board::ClassNamed("neighbour");
        board::ForEachRow(board::Running(), info,
                          [&](model::Row row) { ages.push_back(row.Number(info.pstField[2])); });
        return ages;
    }
};

TEST_F(StandbyRecord, ThoseOfATemporaryTableAreReplacedByTheBatch)
{
    Configure({"neighbour left 2 age 21", "neighbour right 1 age 31", "neighbour up 1 age 40"});
    Fill();
    SwitchOver(); // they come back from the other board
    EXPECT_THAT(Ages(), testing::ElementsAre(10, 21, 31, 40));
}

TEST_F(StandbyRecord, OneThatACommitMakesOnceMoreIsSkippedAndTheRestIsTaken)
{
    Fill();
    SwitchOver();
    ASSERT_EQ(board::TextLoader(board::Running().db).Load("port stray mtu 1111\n"), 0u); // on the standby alone
    AskOther("port before\nport stray mtu 2222\nport behind\ncommit");
    EXPECT_THAT(Running(), AllOf(HasSubstr("port before"), HasSubstr("port stray mtu 1111"), HasSubstr("port behind")));
}

// A few classes are known to differ between the versions of an upgrade.
TEST_F(StandbyRecord, OneThatItLacksIsSkippedOnlyInAnUpgradeAndOnlyOfSuchAClass)
{
    Fill();
    const auto isSkipped = [&](const std::string &object) {
        constexpr char FAILED[] = "WriteSCDB";
        EXPECT_EQ(board::TextLoader(board::Running().db).Load(object + "\n"), 0u); // on this board alone
        const uint32_t before = CountOther(FAILED);
        EXPECT_EQ(Wait(ConfigureInside(Host().App(), "undo " + object), ENOUGH_MS), 0u);
        return CountOther(FAILED) == before;
    };
    EXPECT_FALSE(isSkipped("dropped 1"));
    Pass(60000);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, ENOUGH_MS));
    const CFG_ISSU_STATE_REC record{CFG_ISSU_WAIT_CONFIRM, 0};
    ASSERT_EQ(Ask(board::Session(Agent()).Act(CFG_ACTION_ISSU_STATE, board::BytesOf(record), 2)).result, 0u);
    EXPECT_TRUE(isSkipped("dropped 2"));
    EXPECT_EQ(CountOther("ignore err for class 0x8130172"), 1u);
    EXPECT_FALSE(isSkipped("port lone"));
}

TEST_F(StandbyRecord, ThePublicNumberComesWithEveryCommitThoughNoEditHasChangedIt)
{
    Fill();
    ASSERT_EQ(board::TextLoader(board::Running().db).Load("pubnumber 0 value 16909060\n"), 0u);
    ASSERT_FALSE(Alike());
    Configure({"port other"});
    EXPECT_TRUE(Alike());
}

} // namespace
