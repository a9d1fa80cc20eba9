// Database files: the same content gives the same bytes, a damaged file gives a code, and
// whatever happens while one is written, a whole one stands there.
#include <sys/wait.h>
#include <unistd.h>
#include <zlib.h>

#include <chrono>
#include <random>

#include "fixture.h"
#include "platform/database/file.h"
#include "tests/fixture/paths.h"

namespace
{

// The tests save the inherited database to a file, damage or interrupt that file, and load it
// under a second name next to the original.
class FileTest : public DatabaseTest
{
protected:
    // Hands on the code of the store. A successful load also records the name among the databases
    // of the fixture and the id in uiLoaded. After a failure uiLoaded still holds the id of the
    // previous load.
    uint32_t Load(const std::string &path, const char *name = "loaded")
    {
        uint32_t id = PLT_DB_NONE;
        uint32_t ret = PLT_StoreLoad(path.c_str(), name, &id);
        if (!ret) {
            names.push_back(name);
            uiLoaded = id;
        }
        return ret;
    }
    uint32_t uiLoaded = PLT_DB_NONE;
};

TEST_F(FileTest, KeepsContentAndGivesTheSameBytes)
{
    // Inserted out of order on purpose: the loaded database must list them by key as p10, p20,
    // p30.
    for (uint32_t id : {30u, 10u, 20u})
        Insert(MakePort(id, ("p" + std::to_string(id)).c_str()));
    CMF_DB_FIELDDEF field{"value", 0, 11, 4};
    CMF_DB_TBLDEF plain{"log", 0, 0, 5, 1, 0, &field, nullptr, 0}, temporary = plain;
    strcpy(temporary.acName, "temporary");
    uint16_t log;
    ASSERT_EQ(0u, CMF_TPC_CreateTbl(uiDbId, &plain, &log));
    ASSERT_EQ(0u, PLT_CreateTblById(uiDbId, 9, &temporary));
    // The table with id 9 is marked temporary, so it must be missing after the load, while the log
    // table keeps even its limit of 5 records.
    ASSERT_EQ(0u, PLT_SetTblTemporary(uiDbId, 9));
    for (uint32_t value : {3u, 1u, 1u}) // without a key: kept in the order in which they came
        ASSERT_EQ(0u, CFG_InsertOneRecord(uiDbId, log, sizeof value, &value));
    ASSERT_EQ(0u, CMF_TPC_SetDBDesc("rdb", reinterpret_cast<const uint8_t *>("about"), 5));

    std::string first = Path("first.db"), second = Path("second.db");
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, first.c_str()));
    ASSERT_EQ(0u, Load(first));
    EXPECT_EQ("p10 p20 p30", NamesOf(uiLoaded));
    uint32_t values[3];
    CMF_DB_RECBUF buffer{0, 3, sizeof values, 0, reinterpret_cast<uint8_t *>(values)};
    EXPECT_EQ(0u, CMF_DBSelectAllRec(uiLoaded, log, nullptr, nullptr, &buffer));
    EXPECT_EQ(3u, values[0]);
    CMF_DB_TBLINFO info;
    EXPECT_EQ(PLT_DB_NO_TABLE, CMF_DBGetTblInfo(uiLoaded, 9, &info));
    EXPECT_EQ(0u, CMF_DBGetTblInfo(uiLoaded, log, &info));
    EXPECT_EQ(5u, info.uiMaxRec);
    uint8_t description[8];
    // Goes in as the room in the buffer and comes out as the length of the description, here 5.
    uint32_t length = sizeof description;
    EXPECT_EQ(0u, PLT_ReadDesc(first.c_str(), description, &length));
    EXPECT_EQ("about", std::string(description, description + length));

    ASSERT_EQ(0u, PLT_StoreSave(uiLoaded, second.c_str()));
    // The second file is written from the loaded copy, whose records came in a different order
    // than in the original. Equal bytes show that a file depends on the content alone.
    EXPECT_EQ(ReadBytes(first), ReadBytes(second));
    EXPECT_EQ(PLT_ERR_EXISTS, Load(first)); // never over a database that is there
    EXPECT_EQ("p10 p20 p30", NamesOf(uiLoaded));
}

TEST_F(FileTest, DamagedFilesGiveACodeAndLeaveNothing)
{
    Insert(MakePort(1, "p1"));
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, Path("good.db").c_str()));
    std::string good = ReadBytes(Path("good.db")), bad = Path("bad.db");
    // Cuts the file to every seventh length, starting with an empty file.
    for (size_t length = 0; length < good.size(); length += 7) {
        WriteBytes(bad, good.substr(0, length));
        ASSERT_EQ(PLT_DB_DAMAGED, Load(bad)) << length;
    }
    // Flips one bit in every byte by turns. All of them must be noticed except in bytes 16 to 47,
    // which the store does not check.
    for (size_t at = 0; at < good.size(); ++at) {
        std::string changed = good;
        changed[at] ^= 0x10;
        WriteBytes(bad, changed);
        bool integrity = at >= 16 && at < 48; // written by others, and none of the store's business
        uint32_t ret = Load(bad);
        ASSERT_EQ(integrity ? 0u : PLT_DB_DAMAGED, ret) << at;
        // The name has to be free again, or the next load would report an existing database
        // instead of judging the file.
        if (!ret)
            CMF_TPC_DropDB("loaded", 1);
    }
    WriteBytes(bad, good + "more");
    EXPECT_EQ(PLT_DB_DAMAGED, Load(bad));
    // A file that is missing gives a code of its own, distinct from that of a damaged one.
    EXPECT_EQ(0x8019002Cu, Load(Path("none.db")));
    EXPECT_EQ(0x801312u, CMF_DBRestoreDB(Path("none.db").c_str(), "loaded"));
    uint32_t id;
    EXPECT_EQ(PLT_DB_NO_NAME, CMF_TPC_GetDBId("loaded", &id));
}

// Files whose length and CRC are right and whose content is anything; most of them came out of
// the fuzzer of tests/fuzz.
TEST_F(FileTest, ContentIsCheckedBehindAGoodFrame)
{
    for (const auto &entry : std::filesystem::directory_iterator(SourcePath("tests/platform/database/data"))) {
        std::string name = entry.path().filename();
        uint32_t ret = Load(entry.path());
        EXPECT_EQ(name.starts_with("whole") ? 0u : PLT_DB_DAMAGED, ret) << name;
        if (!ret)
            CMF_TPC_DropDB("loaded", 1);
    }
    Insert(MakePort(1, "p1"));
    Insert(MakePort(2, "p2"));
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, Path("good.db").c_str()));
    std::string good = ReadBytes(Path("good.db"));
    size_t loaded = 0;
    // Runs from the first byte behind the 48 bytes of the header to the last one before the CRC.
    // Each is set to four values at the edges of its range.
    for (size_t at = 48; at + 4 < good.size(); ++at) {
        for (uint8_t value : {0x00, 0x01, 0x7F, 0xFF}) {
            std::string changed = good;
            changed[at] = static_cast<char>(value);
            // The CRC covers everything between the header and its own four bytes, hence 52 less
            // than the size. It is computed anew so that the changed content gets past the frame
            // and is judged by the parser.
            auto crc = static_cast<uint32_t>(
                crc32(0, reinterpret_cast<const Bytef *>(&changed[48]), static_cast<uInt>(changed.size() - 52)));
            memcpy(&changed[changed.size() - 4], &crc, 4);
            database::Content content;
            uint32_t ret = database::ParseFile({reinterpret_cast<uint8_t *>(changed.data()), changed.size()}, content);
            // Either outcome is right, since some changes still make a valid database. What may
            // not happen is another code or a crash.
            ASSERT_TRUE(!ret || ret == PLT_DB_DAMAGED) << at;
            loaded += !ret;
        }
    }
    // Had the new CRC been wrong, every file would have been refused at the frame and the loop
    // would have tested nothing.
    EXPECT_GT(loaded, 0u);
}

TEST_F(FileTest, TakesTheDatabaseOutOfAnArchiveInAnArchive)
{
    Insert(MakePort(1, "p1"));
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, Path("config.dat").c_str()));
    ASSERT_EQ(0u, KEL_VFS_Zip(Path("config.dat").c_str(), Path("inner.zip").c_str()));
    // The inner archive takes the name of the database file, so the outer one holds a config.dat
    // that is itself an archive with a config.dat inside.
    std::filesystem::rename(Path("inner.zip"), Path("config.dat"));
    ASSERT_EQ(0u, KEL_VFS_Zip(Path("config.dat").c_str(), Path("outer.zip").c_str()));
    // The variant that does not unpack must refuse the archive, while the ordinary load opens both
    // layers.
    EXPECT_EQ(PLT_DB_DAMAGED, CMF_TPC_Restore_NotZip(Path("outer.zip").c_str(), "loaded", "", 1, nullptr, 0));
    ASSERT_EQ(0u, Load(Path("outer.zip")));
    EXPECT_EQ("p1", NamesOf(uiLoaded));
}

TEST_F(FileTest, FailedWriteLeavesTheOldFile)
{
    std::string path = Path("config.dat");
    Insert(MakePort(1, "p1"));
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, path.c_str()));
    std::string old = ReadBytes(path);
    Insert(MakePort(2, "p2"));
    for (PLT_FAIL what : {PLT_FAIL_OPEN, PLT_FAIL_WRITE, PLT_FAIL_RENAME}) {
        uint32_t ret = 1;
        // Fails the first call of its kind, then the second, and so on, until a save gets through
        // because it makes fewer calls than that. Every open, write and rename of a save is hit
        // once this way, and the 20 only bounds the loop.
        for (uint32_t nth = 1; ret && nth < 20; ++nth) {
            PLT_FailNext(what, nth);
            ret = CMF_TPC_BkpPhy(uiDbId, path.c_str());
            // Disarmed at once, so that a failure that was not used up cannot hit the file access
            // of the checks.
            PLT_FailNext(what, 0);
            if (ret) {
                EXPECT_EQ(old, ReadBytes(path));
                EXPECT_NE(0u, KEL_ErrorNoGet());
            }
            EXPECT_FALSE(std::filesystem::exists(path + ".cpnew"));
        }
        EXPECT_EQ(0u, ret);
        // The save that got through has put both ports into the file. The old bytes go back so
        // that the next kind of failure starts from the same state.
        WriteBytes(path, old);
    }
}

// A child writes two states of the database by turns and dies at any moment.
TEST_F(FileTest, KilledWhileWritingLeavesOneOfTheTwoStatesWhole)
{
    std::string path = Path("config.dat");
    uint32_t other;
    for (uint32_t id = 0; id < 3000; ++id)
        Insert(MakePort(id, "first"));
    // The snapshot holds the first 3000 ports and the database goes on to 6000, so the number of
    // records tells which state a file contains.
    ASSERT_EQ(0u, PLT_StoreSnapshot(uiDbId, "other", &other));
    names.push_back("other");
    for (uint32_t id = 3000; id < 6000; ++id)
        Insert(MakePort(id, "second"));
    auto begin = std::chrono::steady_clock::now();
    // Puts a whole file in place before the first kill and measures how long one save takes on
    // this machine.
    ASSERT_EQ(0u, PLT_StoreSave(uiDbId, path.c_str()));
    auto onceUs = std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - begin);
    std::mt19937 random(5);
    int seen[2] = {};
    // On a busy machine the child may not get far: then there are more rounds, and longer ones.
    for (int round = 0; round < 25 || (round < 1000 && !(seen[0] && seen[1])); ++round) {
        int began[2];
        // The child sends a byte after each pair of saves. The parent waits for the first one, so
        // the kill comes while the child is saving again and again.
        ASSERT_EQ(0, pipe(began));
        pid_t child = fork();
        if (child == 0)
            for (;;)
                if (PLT_StoreSave(other, path.c_str()) || PLT_StoreSave(uiDbId, path.c_str()) ||
                    write(began[1], "", 1) != 1)
                    _exit(1);
        // With its own copy of the writing end closed, the parent's read returns 0 if the child
        // ends early, instead of waiting forever.
        close(began[1]);
        char first;
        ASSERT_EQ(1, read(began[0], &first, 1));
        // The delay is anything up to three times one save, so the kill can fall at any point of
        // the two. From round 25 on the range doubles, from round 50 on it triples.
        usleep(random() % static_cast<useconds_t>(3 * onceUs.count() * (1 + round / 25)));
        kill(child, SIGKILL);
        int status;
        waitpid(child, &status, 0);
        close(began[0]);
        // A child that left through _exit had a failed save, and that must not pass for a kill.
        ASSERT_TRUE(WIFSIGNALED(status));
        ASSERT_EQ(0u, Load(path)) << round;
        uint32_t count;
        CMF_TPC_GetRecordNum(uiLoaded, PORT, &count);
        ASSERT_TRUE(count == 3000 || count == 6000) << count;
        // The comparison gives the index: 0 for the state with 3000 records, 1 for the one with
        // 6000. Both must turn up, or the kills have not met both kinds of save.
        ++seen[count == 6000];
        CMF_TPC_DropDB("loaded", 1);
    }
    EXPECT_GT(seen[0], 0);
    EXPECT_GT(seen[1], 0);
}

} // namespace
