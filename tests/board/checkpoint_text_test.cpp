// Checkpoint files are made of what has changed since the last one: each must be what a writer
// without any memory makes of the same configuration.
#include <random>
#include <set>

#include "board/language/configuration_file.h"
#include "board/language/packed_text.h"
#include "board/partner/dbms/dbms_checkpoint.h"
#include "platform/helpers/checkpoint_folder.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

// A test gets the stored text from TextOf and the text it must equal from Whole, which starts from
// nothing on each call. Both helpers report trouble with EXPECT, so they still return a text after
// a failure and the comparison in the test fails too.
class CheckpointText : public VirtualSystems
{
protected:
    // As an ordinary reader of archives finds it.
    static std::string TextOf(const std::string &path, uint32_t checksum)
    {
        std::string text;
        EXPECT_EQ(board::ReadTextFile(path, text), 0u) << path;
        EXPECT_EQ(board::ChecksumOf(path), checksum) << path;
        return text;
    }
    static std::string Whole(const board::Configuration &configuration)
    {
        // The lines are gathered in a map under their place, so the text comes out sorted by place
        // as a string, whatever order WriteObjects reports the objects in. "10" comes before "9"
        // this way.
        board::BaseConfiguration base("test_base");
        std::map<std::string, std::string> objects;
        EXPECT_EQ(board::WriteObjects(base.Get(), configuration,
                                      [&](std::string place, std::string lines) { objects[place] = lines; }),
                  0u);
        std::string text;
        for (const auto &[place, lines] : objects)
            text += lines;
        return text;
    }
    // For texts that may differ in the order of their lines. A multiset still notices a line that
    // stands there twice or is lacking, which a set would not.
    static std::multiset<std::string> Lines(const std::string &text)
    {
        std::multiset<std::string> lines;
        std::istringstream stream(text);
        for (std::string line; std::getline(stream, line);)
            lines.insert(line);
        return lines;
    }
};

// The changes go straight into a copy of the database, so they also do what no commit is allowed to:
// delete a port under its addresses.
TEST_F(CheckpointText, FollowsAnyChangeOfTheDatabase)
{
    uint32_t db = 0;
    ASSERT_EQ(PLT_StoreSnapshot(board::Running().db, "changed", &db), 0u);
    // The seed is fixed, so a round that has failed can be reached again.
    std::mt19937 random(7);
    auto number = [&](uint32_t limit) { return std::to_string(random() % limit); };
    auto port = [&] { return "port" + number(5); }; // two of them are in the base configuration
    auto address = [&] { return "portaddr " + port() + " 10.0.0." + number(12); };
    auto vlan = [&] { return "vlan " + std::to_string(random() % 2 * RED) + " " + number(12); };
    // Whether a command fits the present state is left to chance, and what Load returns is not
    // looked at: undoing a missing port may fail, and the round goes on. "undo port port3" deletes
    // the object, with " mtu" behind it the command clears one field.
    const std::function<std::string()> COMMANDS[] = {
        [&] { return "port " + port() + " mtu " + number(9000); },
        [&] { return "undo port " + port() + (random() % 2 ? " mtu" : ""); },
        [&] { return address() + " mask " + number(32); },
        [&] { return "undo " + address(); },
        [&] { return vlan() + " speed " + number(100); },
        [&] { return "undo " + vlan(); },
        [&] { return random() % 4 ? "#" : "vscontainer 3 mode " + number(2) + " name red"; },
    };
    {
        // One writer serves all the rounds, because what it remembers from one Write to the next
        // is what is tested; a new one in each round would have nothing to remember. The block
        // ends writer and loader before their database is dropped.
        board::CheckpointWriter writer;
        board::TextLoader loader(db);
        char path[256] = "";
        CFG_GetCkpFileRelPath(0, "7.chk", path, nullptr);
        for (int round = 0; round < 250 && !HasFailure(); ++round) {
            // Between no and three commands, so some rounds write again without a change.
            for (uint32_t n = random() % 4; n > 0; --n)
                loader.Load(COMMANDS[random() % std::size(COMMANDS)]());
            const board::Configuration first{.db = db, .vs = 0};
            const CFG_CKP_SAVE_RESULT saved = writer.Write(first, "7.chk");
            ASSERT_EQ(uint32_t{saved.uiResult}, 0u);
            EXPECT_EQ(TextOf(path, saved.uiCrc), board::VersionLines() + Whole(first)) << "round " << round;
        }
    }
    // WriteConfiguration may put the objects in another order than Whole does, so the two are
    // compared as bags of lines.
    std::string usual;
    board::BaseConfiguration base("usual_base");
    board::WriteConfiguration(base.Get(), {db}, [&](const std::string &line) { usual += line + "\n"; });
    EXPECT_EQ(Lines(Whole({db})), Lines(usual));
    CMF_TPC_DropDB("changed", 1);
}

// What is read of a text behind an earlier one gives the same as the whole text.
TEST_F(CheckpointText, IsReadFromWhatHasChangedSinceAnother)
{
    uint32_t db = 0;
    ASSERT_EQ(PLT_StoreSnapshot(board::Running().db, "changed", &db), 0u);
    std::mt19937 random(11);
    auto number = [&](uint32_t limit) { return std::to_string(random() % limit); };
    auto port = [&] { return "port port" + number(6); }; // two of them are in the base configuration
    auto address = [&] { return "portaddr port" + number(6) + " 10.0.0." + number(9); };
    const std::function<std::string()> COMMANDS[] = {
        [&] { return port() + " mtu " + number(9000); },
        [&] { return port() + " descr \"to " + number(9) + "\""; },
        [&] { return "undo " + port() + " descr"; },
        [&] { return "undo " + port() + " mtu"; },
        [&] { return address() + " mask " + number(32); },
        [&] { return "undo " + address(); },
        [&] { return "vlan 0 " + number(12); },
        [&] { return "undo vlan 0 " + number(12); },
    };
    board::TextLoader loader(db);
    // These three belong together: the database that the text before has led to, that text, and
    // the index at which its loader stopped. They move on together at the end of a round.
    std::shared_ptr<const board::Snapshot> last;
    std::string before;
    uint32_t nextIndex = 0;
    int changes = 0, ways = 0;
    for (int round = 0; round < 300 && !HasFailure(); ++round) {
        for (uint32_t n = random() % 5; n > 0; --n)
            loader.Load(COMMANDS[random() % std::size(COMMANDS)]());
        // A port goes only when no address names it. The names end in a single digit, 0 to 5, so
        // the search for "portaddr port1" cannot hit a longer name.
        if (const std::string gone = "port" + number(6); Whole({db}).find("portaddr " + gone) == std::string::npos)
            loader.Load("undo port " + gone);
        const std::string text = board::VersionLines() + Whole({db});
        // The changes are loaded into a new snapshot made from the last one. In the first round
        // there is none: LoadChanges is not called then, and the whole text is loaded on top of
        // the base configuration, as it is whenever LoadChanges declines.
        auto next = last ? std::make_shared<const board::Snapshot>(last->Db()) : nullptr;
        board::TextLoader follower(next ? next->Db() : 0, nextIndex);
        if (next && follower.LoadChanges(before, text)) {
            nextIndex = follower.NextIndex();
            ++changes;
        } else {
            board::BaseConfiguration base("again_base");
            next = std::make_shared<const board::Snapshot>(base.Get().db);
            board::TextLoader whole(next->Db());
            ASSERT_EQ(whole.Load(text), 0u) << whole.Error();
            nextIndex = whole.NextIndex();
        }
        EXPECT_EQ(board::VersionLines() + Whole({next->Db()}), text) << "round " << round << ", behind\n" << before;
        const board::Snapshot back(db); // what ran before is made from what runs, whenever each was saved
        // The same pair of texts the other way round: the newer one is taken as the starting point
        // and the older one as the goal. The numbers in the first lines fall from 2 to 1, which
        // must not matter.
        if (last &&
            board::TextLoader(back.Db(), 0x60000000).LoadChanges("!Saved = 2\n" + text, "!Saved = 1\n" + before)) {
            EXPECT_EQ(board::VersionLines() + Whole({back.Db()}), before) << "round " << round << ", from\n" << text;
            ++ways;
        }
        last = std::move(next);
        before = text;
    }
    // LoadChanges may decline, and then its result is not compared. Without these bounds the test
    // would pass even if it declined in all 300 rounds.
    EXPECT_GT(changes, 100);
    EXPECT_GT(ways, 100);
    last.reset();
    CMF_TPC_DropDB("changed", 1);
}

TEST_F(CheckpointText, PiecesComeAndGoAndStayOneArchive)
{
    board::PackedText packed;
    std::map<std::string, std::string> plain;
    std::mt19937 random(3);
    for (int round = 0; round < 12; ++round) {
        for (int i = 0; i < 1500; ++i) {
            const std::string place = std::to_string(random() % 3000);
            // Rounds 0 to 5 add and replace pieces, 6 to 9 take them away, and 10 and 11 do either
            // by chance. An empty text removes a piece. Round 9 also empties what is left, so an
            // archive of nothing is packed and read, and the next rounds grow out of it.
            const bool removes = round >= 6 && (round < 10 || random() % 2);
            packed.Set(place, plain[place] = removes ? "" : "line " + std::to_string(random()) + "\n");
        }
        std::string text;
        for (auto &[place, line] : plain) {
            if (round == 9)
                packed.Set(place, line = "");
            text += line;
        }
        const board::PackedText::Archive archive = packed.Pack("1.chk");
        ASSERT_EQ(PLT_ReplaceFile("data/1.chk", archive.bytes.data(), static_cast<uint32_t>(archive.bytes.size())), 0u);
        // Compared inside EXPECT_TRUE, a failure prints the round and not two texts that may have
        // thousands of lines.
        EXPECT_TRUE(TextOf("data/1.chk", archive.checksum) == text) << "round " << round;
    }
}

} // namespace
