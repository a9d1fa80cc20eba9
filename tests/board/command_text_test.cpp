/*
 * Holds the text form of a configuration against the databases it is written from and read into.
 * Random rows are put straight into a copy of the base configuration, written as commands, loaded
 * into a second copy and compared there; the difference between two copies is loaded as commands,
 * too. Other tests send single commands as edits into a session, check the words for wrong ones,
 * and look at how secrets and files are treated. The random tests share one generator and one
 * counter of row indexes, which must go on from round to round so that no index is given twice.
 */
#include <random>

#include "databases.h"

using testing::HasSubstr;

namespace
{

class CommandTextTest : public DatabaseTest
{
protected:
    // A database with the base configuration.
    struct Copy {
        // Only the pointer to the name is kept, so the name must outlive the copy; the tests pass
        // literals. The base is needed just while the snapshot is taken.
        explicit Copy(const char *name) : name(name)
        {
            board::BaseConfiguration base("test_copy");
            EXPECT_EQ(PLT_StoreSnapshot(base.Get().db, name, &configuration.db), 0u);
        }
        // Dropping the database here lets the next round use the same name again.
        ~Copy() { CMF_TPC_DropDB(name, 1); }
        const char *name;
        board::Configuration configuration;
    };

    // The bound must be at least 1: for 0, below - 1 wraps round to 4294967295 and the result may
    // be any number.
    uint32_t Random(uint32_t below) { return std::uniform_int_distribution<uint32_t>(0, below - 1)(random); }
    std::vector<uint8_t> RandomValue(const MIM_FIELD_INFO &field)
    {
        std::vector<uint8_t> value(field.usLen);
        // A text gets 0 to usLen - 1 bytes, so a field of 32 bytes holds at most 31 characters.
        if (field.ucType == PLT_TYPE_TEXT)
            value.resize(Random(field.usLen));
        for (uint8_t &byte : value) {
            // Three times out of four a byte from 1 to 255, else one of the five characters that
            // are hard to write in a command: quotation mark, blank, backslash, hash and line
            // feed. Neither is zero, which would end a text early.
            byte = static_cast<uint8_t>(Random(4) ? Random(255) + 1 : "\" \\#\n"[Random(5)]);
            // Half of the bytes of other types become zero, so that small numbers turn up as well
            // as huge ones.
            if (field.ucType != PLT_TYPE_TEXT && Random(2))
                byte = 0;
        }
        return value;
    }

    // A few dozen objects are made, changed, cleared and deleted.
    void Shuffle(uint32_t db, uint32_t &index)
    {
        std::vector<uint32_t> ports;
        // The class of the ports has to come first: the rows of the other two pick their
        // references from the ports gathered at the end of its turn.
        for (uint32_t cid : {0x07F01F01u, 0x07F01F03u, 0x07F01F04u}) {
            const MIM_CLASS_INFO &info = ClassOf(cid);
            // The rows are copied out before the first one is deleted, so the table does not
            // change while ForEachRow goes over it.
            std::vector<std::vector<uint8_t>> rows;
            board::ForEachRow({db}, info,
                              [&](model::Row row) { rows.emplace_back(row.Bytes().begin(), row.Bytes().end()); });
            for (const std::vector<uint8_t> &row : rows)
                if (Random(2)) {
                    // A change with an old row and no new one deletes; Add passes the opposite.
                    PLT_CHANGE gone{info.usTblId, static_cast<uint32_t>(row.size()), 0, row.data(), nullptr};
                    ASSERT_EQ(PLT_StoreApply(NONE, db, &gone), 0u);
                }
            for (uint32_t i = 0; i < 20; ++i)
                Add(db, info, ports, ++index);
            board::ForEachRow({db}, info, [&](model::Row row) {
                if (cid == 0x07F01F01)
                    ports.push_back(row.Index());
            });
        }
    }
    void Add(uint32_t db, const MIM_CLASS_INFO &info, const std::vector<uint32_t> &ports, uint32_t index)
    {
        model::NewRow row(info);
        // References point to a port gathered before, keys are always set, and other fields stay
        // unset half of the time, so that unset fields are written and read as well.
        for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
            if (field.uiRefCid)
                row.SetNumber(field.usFid, ports[Random(static_cast<uint32_t>(ports.size()))]);
            else if ((field.ucFlags & PLT_FIELD_KEY) || Random(2))
                row.Set(field.usFid, RandomValue(field));
        row.SetIndex(index);
        PLT_CHANGE change{info.usTblId, 0, static_cast<uint32_t>(row.Bytes().size()), nullptr, row.Bytes().data()};
        ASSERT_EQ(PLT_StoreApply(NONE, db, &change), 0u);
    }

    // The fixture is made anew for each test, so each starts with the same sequence.
    std::mt19937 random{1};
};

TEST_F(CommandTextTest, WhatIsWrittenIsReadAsTheSameConfiguration)
{
    uint32_t index = 1000;
    Copy one("one");
    for (int round = 0; round < 30; ++round) {
        Shuffle(one.configuration.db, index);
        Copy read("read"), moved("moved");
        board::TextLoader loader(read.configuration.db);
        ASSERT_EQ(loader.Load(Text(one.configuration)), 0u) << loader.Error();
        EXPECT_EQ(Difference(one.configuration, read.configuration), "");
        EXPECT_EQ(Text(one.configuration), Text(read.configuration));

        // The difference from any other configuration leads there, too.
        Shuffle(moved.configuration.db, index);
        board::TextLoader mover(moved.configuration.db);
        ASSERT_EQ(mover.Load(Difference(moved.configuration, one.configuration)), 0u) << mover.Error();
        EXPECT_EQ(Difference(one.configuration, moved.configuration), "");
    }
}

// The same commands as messages to the object writer, in a session's candidate.
TEST_F(CommandTextTest, CommandsBecomeEditBlocks)
{
    uint16_t session = Open(40);
    auto edit = [&](const char *line) { return Edit(session, line); };
    EXPECT_EQ(edit("port new mtu 9100 descr \"two words\""), 0u); // made, because it is missing
    EXPECT_EQ(edit("port new speed 100"), 0u);
    EXPECT_EQ(edit("undo port port1 descr"), 0u);
    EXPECT_EQ(edit("portaddr new 4 mask 8"), 0u);
    EXPECT_EQ(edit("undo port port0"), 0u);
    EXPECT_EQ(edit("mixed 3 x hop 10.0.0.1 since 2024-05-01T12:00:00 large 18446744073709551615 owner port2"), 0u);
    // The two edits of the new port come out as one line, and the deletion of port0 stands first
    // though it was typed after the address.
    EXPECT_EQ(Difference({rdb}, {rdb, CandidateOf(session)}),
              "undo port port0\n"
              "port new mtu 9100 descr \"two words\" speed 100\n"
              "undo port port1 descr\n"
              "portaddr new 4 mask 8\n"
              "mixed 3 x hop 10.0.0.1 since 2024-05-01T12:00:00 large 18446744073709551615 owner port2\n");
    EXPECT_EQ(edit("undo port nobody"), 0x202A0056u);
}

TEST_F(CommandTextTest, MistakesAreNamed)
{
    // A mistake in a key is reported behind the class alone, as in "port: name must be", because
    // the object has no name yet; one in a later field comes behind the whole object, as in "port
    // port1: mtu". 4294967296 is one too many for 32 bits, and the long name has 32 characters
    // where 31 fit. For an empty line or a comment ReadCommand returns false as well, but with an
    // empty mistake: that is how a caller tells nothing to do from something wrong.
    constexpr struct {
        const char *line, *mistake;
    } CASES[] = {
        {"prot port1", "no such class: prot"},
        {"port", "no value for name"},
        {"port port1 mut 3", "no such field: mut"},
        {"port port1 name port2", "no such field: name"},
        {"port port1 mtu", "no value for mtu"},
        {"port port1 mtu 4294967296", "port port1: mtu must be a number from 0 to 4294967295, not 4294967296"},
        {"port port1 mtu 12x", "port port1: mtu must be a number from 0 to 4294967295, not 12x"},
        {"port 12345678901234567890123456789012",
         "port: name must be a text of at most 31 characters, not 12345678901234567890123456789012"},
        {"port port1 descr \"open", "a quotation mark without an end"},
        {"portaddr nobody 4", "portaddr: there is no port nobody"},
        {"mixed 256 x", "mixed: small must be a number from 0 to 255, not 256"},
        {"mixed 1 x hop 10.0.0", "mixed 1 x: hop must be an address, not 10.0.0"},
        {"mixed 1 x since yesterday", "mixed 1 x: since must be a time like 2024-05-01T12:00:00, not yesterday"},
        {"undo", "undo what?"},
        {"", ""},
        {"  ! a comment", ""},
    };
    for (const auto &one : CASES) {
        std::string mistake;
        EXPECT_FALSE(board::ReadCommand(one.line, {rdb}, mistake)) << one.line;
        EXPECT_EQ(mistake, one.mistake) << one.line;
    }
}

TEST_F(CommandTextTest, SecretsAreWrittenToFilesButNotShown)
{
    Copy one("one");
    ASSERT_EQ(board::TextLoader(one.configuration.db).Load("mixed 1 x hidden sesame"), 0u);
    board::BaseConfiguration base("test_base");
    std::string shown;
    board::WriteConfiguration(
        base.Get(), one.configuration, [&](const std::string &line) { shown += line; }, board::Secrets::Hidden);
    EXPECT_THAT(shown, HasSubstr("mixed 1 x hidden ******"));
    EXPECT_THAT(Text(one.configuration), HasSubstr("mixed 1 x hidden sesame"));
}

TEST_F(CommandTextTest, FilesHoldTheTextPlainOrPacked)
{
    for (const char *name : {"data/some.cfg", "data/some.zip", "data/7.chk"}) {
        std::string text;
        ASSERT_EQ(board::WriteTextFile({rdb}, name), 0u) << name;
        ASSERT_EQ(board::ReadTextFile(name, text), 0u) << name;
        // Lines about the version stand before the commands, so the text is compared from its end.
        EXPECT_THAT(text, testing::EndsWith("#\n" + Text({rdb}))) << name;
        EXPECT_THAT(text, HasSubstr("!Model = SAMPLE V1R1\n")) << name;
        uint32_t match = 0;
        CFG_StartFileVersionIsMatch(name, nullptr, &match);
        EXPECT_EQ(match, 1u) << name;
    }
    std::string text;
    EXPECT_NE(board::ReadTextFile("data/missing.cfg", text), 0u);
}

} // namespace
