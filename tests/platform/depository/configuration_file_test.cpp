// Codes that tell whether a configuration file was changed by somebody else.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/depository/depository.h"
#include "platform/depository/integrity_key.h"

namespace
{

namespace fs = std::filesystem;

// Gives each test a board folder of its own. Both file paths stand under the root that is asked
// for once that board is open, so opening must come first. TearDown removes the whole folder, with
// the key files and any second board made inside it.
class ConfigurationFiles : public testing::Test
{
protected:
    void SetUp() override
    {
        // mkdtemp writes the final name over the six X, so this must be a writable array and not a
        // pointer to a literal.
        char folder[] = "/tmp/dep_test_XXXXXX";
        ASSERT_NE(mkdtemp(folder), nullptr);
        board_ = folder;
        ASSERT_EQ(PLT_BoardOpen(folder), 0);
        char root[256];
        ASSERT_EQ(QEB_GetCommonRootPath(root, sizeof(root)), 0u);
        root_ = root;
        text_ = root_ + "/home.cfg";
        database_ = root_ + "/config.dat";
    }
    void TearDown() override { fs::remove_all(board_); }

    // Replaces the whole file. Binary mode keeps each \r\n as given, and the temporary stream
    // closes at the end of the statement, so the next call already finds the content on disk.
    static void Write(const std::string &path, const std::string &content)
    {
        std::ofstream(path, std::ios::binary) << content;
    }
    // A missing file reads as an empty string, without a failure of its own.
    static std::string Read(const std::string &path)
    {
        std::ostringstream content;
        content << std::ifstream(path, std::ios::binary).rdbuf();
        return content.str();
    }
    void WriteDatabase()
    {
        // The explicit length 16 keeps the zero bytes of the head, where a plain C string would
        // end after CFGDB. The 32 zero bytes at offsets 16 to 47 are the room for the code, and
        // the content starts at 48.
        Write(database_,
              std::string("CFGDB\0\0\1\4\3\2\1\0\0\0\0", 16) + std::string(32, '\0') + "description and tables");
    }

    std::string board_, root_, text_, database_;
};

TEST_F(ConfigurationFiles, ShowEveryChangeBehindTheirComments)
{
    // The two parts are separate because a change in the first line must leave the code valid,
    // while a change in the body must break it.
    const std::string head = "!Saved at 10:00\r\n", body = "#\r\nsysname A\r\n#\r\nreturn\r\n";
    Write(text_, head + body);
    DEP_HMAC_RES result{};
    EXPECT_EQ(DEP_ChkCfgFileHmac(text_.c_str(), &result), DEP_HMAC_NONE);
    EXPECT_EQ(result.uiRet, DEP_HMAC_NONE);
    EXPECT_TRUE(DEP_IsHmacChkErrContinue(result.uiRet));

    ASSERT_EQ(DEP_AddHmac2CfgFile(text_.c_str(), 1, &result), 0u);
    std::string code = Read(text_).substr(head.size() + body.size());
    EXPECT_EQ(code.size(), 13u + 64 + 2);
    EXPECT_EQ(Read(text_), head + body + code);
    EXPECT_EQ(DEP_ChkCfgFileHmac(text_.c_str(), &result), 0u);

    // Each row overwrites the file but reuses the code signed above. A code cut to 40 of its 79
    // characters must count as wrong and not as missing, or damage to it would pass for an
    // unsigned file.
    struct {
        const char *what;
        std::string content;
        uint32_t result;
    } cases[] = {
        {"another time", "!Saved at 11:11\r\n" + body + code, 0},
        {"another name", head + "#\r\nsysname B\r\n#\r\nreturn\r\n" + code, DEP_HMAC_TEXT_WRONG},
        {"a line behind the code", head + body + code + "user x\r\n", DEP_HMAC_TEXT_WRONG},
        {"a shorter code", head + body + code.substr(0, 40) + "\r\n", DEP_HMAC_TEXT_WRONG},
        {"no code", head + body, DEP_HMAC_NONE},
    };
    for (auto &row : cases) {
        Write(text_, row.content);
        EXPECT_EQ(DEP_ChkCfgFileHmac(text_.c_str(), &result), row.result) << row.what;
    }
    EXPECT_FALSE(DEP_IsHmacChkErrContinue(DEP_HMAC_TEXT_WRONG));

    // Signing again replaces the code; a text without an end of line gets one.
    for (const std::string &content : {head + code + body + code, head + body.substr(0, body.size() - 2)}) {
        Write(text_, content);
        ASSERT_EQ(DEP_AddHmac2CfgFile(text_.c_str(), 1, &result), 0u);
        // Both texts end up with the same body under the same key, so the very same code is
        // expected: the first loses its two old ones, the second regains its \r\n.
        EXPECT_EQ(Read(text_), head + body + code);
    }
    EXPECT_EQ(DEP_ChkCfgFileHmac("/no/such.cfg", &result), 0x0080024Du);
}

TEST_F(ConfigurationFiles, JudgeTextAndDatabaseTogether)
{
    enum State { UNSIGNED, GOOD, WRONG };
    struct {
        State text, database;
        // A wrong code outranks a missing one: WRONG with UNSIGNED gives the text's error, not
        // DEP_HMAC_ONE_ONLY.
        uint32_t result;
    } cases[] = {
        {GOOD, GOOD, 0},
        {UNSIGNED, UNSIGNED, DEP_HMAC_NONE},
        {GOOD, UNSIGNED, DEP_HMAC_ONE_ONLY},
        {UNSIGNED, GOOD, DEP_HMAC_ONE_ONLY},
        {WRONG, UNSIGNED, DEP_HMAC_TEXT_WRONG},
        {GOOD, WRONG, DEP_HMAC_DATABASE_WRONG},
        {WRONG, WRONG, DEP_HMAC_BOTH_WRONG},
    };
    DEP_HMAC_RES result{};
    for (auto &row : cases) {
        // Every row starts from two unsigned files. Signing comes before the damage, since signing
        // a damaged file would make it good again.
        Write(text_, "#\r\nsysname A\r\n");
        WriteDatabase();
        std::string plain = Read(database_);
        if (row.text != UNSIGNED) {
            EXPECT_EQ(DEP_AddHmac2CfgFile(text_.c_str(), 1, &result), 0u);
        }
        if (row.database != UNSIGNED) {
            EXPECT_EQ(DEP_RefreshHmac2ConfigDatFile(database_.c_str(), &result), 0u);
        }
        std::string text = Read(text_), database = Read(database_);
        // Leaves out bytes 16 to 47, where the code goes; signing must keep all the others.
        EXPECT_EQ(database.substr(0, 16) + database.substr(48), plain.substr(0, 16) + plain.substr(48));
        // Offset 11 is the A of "sysname A", behind three characters of "#\r\n" and eight of
        // "sysname ".
        if (row.text == WRONG)
            Write(text_, text.replace(11, 1, "X"));
        // Offset 50 is the s of "description", the third byte behind the code.
        if (row.database == WRONG)
            Write(database_, database.replace(50, 1, "X"));
        EXPECT_EQ(DEP_ChkDatAndCfgHmac(text_.c_str(), database_.c_str(), &result), row.result)
            << row.text << row.database;
    }
    // At 49 characters this is longer than the 48 bytes of head and code, and it must still be
    // refused and keep its first byte.
    Write(database_, "this is no database file, however long it may be.");
    EXPECT_NE(DEP_RefreshHmac2ConfigDatFile(database_.c_str(), &result), 0u);
    EXPECT_EQ(Read(database_)[0], 't');
}

TEST_F(ConfigurationFiles, AreSignedWithAKeyThatOnlyTheOwnerReads)
{
    Write(text_, "#\r\n");
    DEP_HMAC_RES result{};
    ASSERT_EQ(DEP_AddHmac2CfgFile(text_.c_str(), 1, &result), 0u);
    struct stat key;
    ASSERT_EQ(stat((board_ + "/integrity.key").c_str(), &key), 0);
    EXPECT_EQ(key.st_size, 32);
    EXPECT_EQ(key.st_mode & 0777, 0600u);
    // The new key has the right length, so the check runs and fails on the code. It also shows
    // that the key file counts at the time of the check, not a key remembered from signing.
    Write(board_ + "/integrity.key", std::string(32, 'k'));
    EXPECT_EQ(DEP_ChkCfgFileHmac(text_.c_str(), &result), DEP_HMAC_TEXT_WRONG);
}

TEST_F(ConfigurationFiles, OfBothSystemsAreKnownWhenABoardJoinsAnother)
{
    const std::string active = text_, activeRun = root_, own = board_ + "/own";
    // Every file gets the same three bytes, so equal results mean the same key and different
    // results mean different keys.
    const auto sign = [](const std::string &path) {
        Write(path, "#\r\n");
        EXPECT_EQ(DEP_AddHmac2CfgFile(path.c_str(), 1, nullptr), 0u);
        return Read(path);
    };
    const std::string signedThere = sign(active);
    // From here on the second board's own key signs, and the first board's file no longer passes.
    ASSERT_EQ(PLT_BoardOpen(own.c_str()), 0);
    const std::string older = own + "/older.cfg", later = own + "/later.cfg";
    EXPECT_NE(sign(older), signedThere);
    EXPECT_EQ(DEP_ChkCfgFileHmac(active.c_str(), nullptr), DEP_HMAC_TEXT_WRONG);

    PLT_NoteOtherBoard(activeRun.c_str());
    // Taking the keys twice must succeed and must not push out the board's former key, which
    // older.cfg still needs.
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(PLT_TakeKeysOfActiveBoard(), 0u);
    EXPECT_EQ(sign(later), signedThere);
    // The second round cuts the key file to one byte. DEP_Init has to recover from the copy both
    // the key in use and the former one, or one of the three files would fail.
    for (bool isDamaged : {false, true}) {
        if (isDamaged) {
            Write(own + "/integrity.key", "x");
            ASSERT_EQ(DEP_Init(nullptr), 0u); // takes the copy
            DEP_Destroy();
        }
        for (const std::string &file : {active, older, later})
            EXPECT_EQ(DEP_ChkCfgFileHmac(file.c_str(), nullptr), 0u) << file << isDamaged;
    }
    for (const char *file : {"/integrity.key", "/integrity.key.copy"})
        EXPECT_EQ(fs::status(own + file).permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;
}

TEST_F(ConfigurationFiles, EndASaveAndLeaveNoRubbish)
{
    ASSERT_EQ(DEP_Init(nullptr), 0u);
    EXPECT_EQ(DEP_InitBackDir(nullptr), 0u);
    g_pstDepLib->uiLocVeriCodeUpdated = 1;
    // One rename fails, so the first save must report an error and leave the flag at 1; the second
    // save goes through and clears it.
    PLT_FailNext(PLT_FAIL_RENAME, 1);
    EXPECT_NE(DEP_WriteConfigInfoFile("isNewConfigSave:true\r\n"), 0u);
    EXPECT_EQ(DEP_GetLocVericodeUpdateFlag(), 1u);
    EXPECT_EQ(DEP_WriteConfigInfoFile("isNewConfigSave:true\r\n"), 0u);
    EXPECT_EQ(DEP_GetLocVericodeUpdateFlag(), 0u);
    EXPECT_EQ(Read(root_ + "/configinfo.txt"), "isNewConfigSave:true\r\n");
    EXPECT_TRUE(fs::is_empty(root_ + "/dep"));
    // The dot at the end of the pattern spares configinfo.txt itself and catches temporary names
    // built from it.
    for (auto &entry : fs::directory_iterator(root_))
        EXPECT_EQ(entry.path().string().find("configinfo.txt."), std::string::npos) << entry.path();

    Write(root_ + "/dep/77.tmp", "left over");
    EXPECT_EQ(DEP_InitBackDir(nullptr), 0u);
    EXPECT_TRUE(fs::is_empty(root_ + "/dep"));
    DEP_Destroy();
}

} // namespace
