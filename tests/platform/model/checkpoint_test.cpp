// What the last commits changed, and what is made from it.
#include "board_test.h"

namespace
{

// Each Keep makes one numbered configuration, counted from 1 in a fresh board, and the tests refer
// to them by these numbers.
class CheckpointTest : public BoardTest
{
protected:
    // A commit with its checkpoint, in the order of the commit road.
    uint32_t Keep(uint16_t session)
    {
        // The checkpoint is made while the candidate still holds the changes, and under flowId +
        // 1, the number that Commit moves on to afterwards. If it fails, nothing is committed.
        DEP_SESSION_PUBINFO info{};
        uint32_t flowId = 0;
        EXPECT_EQ(0u, DEP_GetSessionPubInfo(session, &info));
        EXPECT_EQ(0u, CFG_GetDBPrivInfo(0, 0, &flowId, nullptr, nullptr));
        uint32_t ret = CMF_GenerateCkpinfo(&info, flowId + 1, nullptr);
        return ret ? ret : Commit(session);
    }
    // The tables of checkpoints live in the master database, so they are counted there and not in
    // the running one.
    uint32_t Count(const char *name)
    {
        uint16_t table = 0;
        uint32_t count = 0;
        CMF_TPC_GetTblId(master, name, &table);
        CMF_TPC_CountMatchingRecs(NONE, master, table, nullptr, &count);
        return count;
    }
    // The mtu of a port in any database; 0 without it.
    uint32_t MtuIn(uint32_t db, const std::string &name)
    {
        // MtuOf reads whatever rdb names, so the other database takes its place for one call.
        // Nothing may return between the two swaps, or later reads would go to the wrong database.
        std::swap(db, rdb);
        uint32_t mtu = MtuOf(name);
        std::swap(db, rdb);
        return mtu;
    }
};

// Port0 carries the number of the configuration as its mtu, so each value read below tells which
// configuration it came from. The fourth commit shows that the target is configuration 3 and not
// simply what is running.
TEST_F(CheckpointTest, MakesTheDifferenceBetweenTwoConfigurations)
{
    uint16_t session = Open(40);
    SetMtu(session, "port0", 1); // configuration 1
    ASSERT_EQ(0u, Keep(session));
    SetMtu(session, "port0", 2);
    AddPort(session, "new", 5);
    AddPort(session, "short", 5);
    ASSERT_EQ(0u, Keep(session));
    SetMtu(session, "port0", 3);
    DeletePort(session, "port1");
    DeletePort(session, "short");
    ASSERT_EQ(0u, Keep(session));
    SetMtu(session, "port0", 4);
    ASSERT_EQ(0u, Keep(session));

    uint32_t source = NONE, target = NONE, count = 0;
    // This takes the commits 2 to 3, while the call for the two databases below takes the
    // configurations 1 and 3 between which those commits lie. The port "short" was made in 2 and
    // deleted in 3, so it does not count.
    ASSERT_EQ(0u, CMF_CfgResultTable_InitFromCheckPoints(session, 0, 2, 3, nullptr));
    EXPECT_EQ(0u, CMF_GetRsltTblRecNum(session, &count, nullptr));
    EXPECT_EQ(3u, count) << "port0, port1 and new, but not what came and went";
    ASSERT_EQ(0u, CMF_CreateIncrSyncSourceAndTargetDB(session, 1, 3, &source, &target, nullptr));
    // In each pair the source is configuration 1 and the target configuration 3; a 0 means that
    // the port is missing there. So port1 exists only in the source and "new" only in the target.
    EXPECT_EQ(std::pair(1u, 3u), std::pair(MtuIn(source, "port0"), MtuIn(target, "port0")));
    EXPECT_EQ(std::pair(1500u, 0u), std::pair(MtuIn(source, "port1"), MtuIn(target, "port1")));
    EXPECT_EQ(std::pair(0u, 5u), std::pair(MtuIn(source, "new"), MtuIn(target, "new")));

    CMF_DB_DEF parameters{};
    uint32_t tdb = NONE;
    ASSERT_EQ(0u, CMF_TPC_CreateDB("tdb", "", &parameters, nullptr));
    ASSERT_EQ(0u, CMF_TPC_OpenDB("", "tdb", &tdb));
    ASSERT_EQ(0u, CMF_DiffDB_InitForCheckPoint(tdb, session, source, target, nullptr));
    uint16_t list = 0;
    // There is room for five rows where three are expected.
    uint8_t records[5][18];
    CMF_DB_RECBUF buffer{0, 0, sizeof records, 0, records[0]};
    ASSERT_EQ(0u, CMF_TPC_GetTblId(tdb, "difflist", &list));
    ASSERT_EQ(0u, CMF_TPC_SelectAllRec(NONE, tdb, list, nullptr, nullptr, &buffer));
    EXPECT_EQ(3, buffer.usRecNum);
    // The difference holds the target's row where there is one, here with mtu 3. Port1 is gone
    // from the target, so its row comes from the source.
    EXPECT_EQ(3u, MtuIn(tdb, "port0"));
    EXPECT_EQ(1500u, MtuIn(tdb, "port1")) << "the last state of a deleted object";

    // There are only four configurations, so a range up to 9 is refused.
    EXPECT_EQ(0x801560u, CMF_CreateIncrSyncSourceAndTargetDB(session, 4, 9, &source, &target, nullptr));
    // TearDown drops just the running and the master database, so the ones made here have to go
    // here.
    for (const char *name : {"tdb", "syncsrc0", "synctgt0"})
        CMF_TPC_DropDB(name, 1);
}

TEST_F(CheckpointTest, KeepsAHundredCommits)
{
    // Nothing has been kept yet, and clearing nothing is answered with the code for "not found".
    // The same call at the end of the test returns 0, because then there are records.
    EXPECT_EQ(0x202A0056u, MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(0xFFFF, nullptr));
    uint16_t session = Open(40);
    // Each commit changes one object, so both tables grow by one row a time. After 103 commits the
    // oldest three are gone and 4 to 103 remain.
    for (uint32_t mtu = 1; mtu <= 103; ++mtu) {
        SetMtu(session, "port0", mtu);
        ASSERT_EQ(0u, Keep(session));
    }
    EXPECT_EQ(100u, Count("CkpMng"));
    EXPECT_EQ(100u, Count("vr0_ckp"));
    uint32_t number = 0;
    EXPECT_EQ(0x202A0056u, MIM_LIB_GetCkpNoFromVsConfigID(0, 3, &number, nullptr));
    EXPECT_EQ(0u, MIM_LIB_GetCkpNoFromVsConfigID(0, 4, &number, nullptr));
    EXPECT_EQ(4u, number);

    uint16_t commits = 0, objects = 0;
    ASSERT_EQ(0u, MIM_LIB_CkpMng_GetTblId(master, &commits, nullptr));
    ASSERT_EQ(0u, MIM_LIB_RealGetCkpinfoTblId(0, master, &objects, nullptr));
    // Everything up to commit 50 goes: of 4 to 103 that is 47 rows, which leaves 51 to 103, or 53.
    ASSERT_EQ(0u, CMF_CKP_AgingRecsByEndPoint(0xFFFF, master, commits, objects, 50, 0, nullptr));
    EXPECT_EQ(53u, Count("vr0_ckp"));
    EXPECT_EQ(53u, Count("CkpMng"));
    EXPECT_EQ(0u, MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForDelVs(0xFFFF, 3, nullptr));
    EXPECT_EQ(53u, Count("vr0_ckp")) << "another virtual system's";
    EXPECT_EQ(0u, MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(0xFFFF, nullptr));
    EXPECT_EQ(0u, Count("CkpMng"));
}

TEST_F(CheckpointTest, SendsTheListOfCommits)
{
    uint16_t session = Open(40);
    for (uint32_t mtu = 1; mtu <= 5; ++mtu) {
        SetMtu(session, "port0", mtu);
        ASSERT_EQ(0u, Keep(session));
    }
    // The layout has to match what the calls below expect behind the pointer: where they are, then
    // the database and the table to read.
    struct Cursor {
        uint64_t iteration;
        uint32_t db, table;
    };
    // CMF_Baktype_CkpMngInfoBakFree releases the cursor, so it comes from the component's
    // allocator and not from new.
    auto *cursor = static_cast<Cursor *>(QEB_Malloc_F(g_uiCmfMemPt, sizeof(Cursor), __FILE__, __LINE__));
    uint16_t table = 0;
    ASSERT_EQ(0u, MIM_LIB_CkpMng_GetTblId(master, &table, nullptr));
    *cursor = {0, master, table};
    std::vector<std::vector<uint8_t>> pieces;
    // The limit of nine pieces ends the loop even if the end is never reported.
    for (uint8_t isEnd = 0; !isEnd && pieces.size() < 9;) {
        // A piece has a head of 2 bytes and room for two records, so five commits travel as 2, 2
        // and 1.
        std::vector<uint8_t> piece(2 + 2 * sizeof(MIM_CKPMNG_REC));
        // On the way in this is the room in the buffer, on the way out the length used.
        uint16_t length = static_cast<uint16_t>(piece.size());
        ASSERT_EQ(0u, CMF_Baktype_CkpMngInfoNext(cursor, &length, piece.data(), &isEnd, nullptr));
        piece.resize(length);
        pieces.push_back(piece);
    }
    CMF_Baktype_CkpMngInfoBakFree(cursor, nullptr);
    ASSERT_EQ(3u, pieces.size());

    MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(0xFFFF, nullptr);
    // Each piece is restored by a call of its own, with no cursor on the receiving side.
    for (std::vector<uint8_t> &piece : pieces)
        EXPECT_EQ(0u, CMF_Baktype_CkpMngInfoRestore(static_cast<uint32_t>(piece.size()), piece.data(), nullptr));
    EXPECT_EQ(5u, Count("CkpMng"));
    pieces[0].resize(100);
    EXPECT_NE(0u, CMF_Baktype_CkpMngInfoRestore(100, pieces[0].data(), nullptr)) << "cut off";
}

} // namespace
