// Renumbered indexes on their way to the standby.
#include "restore/database/index_refresh.h"

#include "backup/payload.h"
#include "tests/restore/board.h"

namespace
{

class IndexRefreshTest : public BoardTest
{
protected:
    void SetUp() override
    {
        BoardTest::SetUp();
        // The component has to run first: the id of the database comes from it, and the table made
        // below is gone with the next start.
        ASSERT_EQ(Start(), CFG_OK);
        ASSERT_EQ(CFG_GetDepositoryDBID(&uiDbId, pstLocal), CFG_OK);
        constexpr uint32_t U32 = 11;
        // Five fields of four bytes in the order of CFG_INDEX_FRESH_REC, because records are
        // inserted and read as whole structures. The class id of a record is thus the field cid.
        CMF_DB_FIELDDEF astField[] = {{"pkgindex", 0, U32, 4},
                                      {"cid", 0, U32, 4},
                                      {"fid", 0, U32, 4},
                                      {"oldindex", 0, U32, 4},
                                      {"newindex", 0, U32, 4}};
        const CMF_DB_TBLDEF stTable{"indexfresh", 0, 0, 0, 5, 0, astField, nullptr, 0};
        ASSERT_EQ(PLT_CreateTblById(uiDbId, CFG_TBL_INDEX_FRESH, &stTable), CFG_OK);
    }
    void Insert(uint32_t uiClassId)
    {
        // Records differ in the class id alone, which is what Classes reads back to tell them
        // apart.
        const CFG_INDEX_FRESH_REC stRec{1, uiClassId, 2, 3, 4};
        EXPECT_EQ(CFG_InsertOneRecord(uiDbId, CFG_TBL_INDEX_FRESH, sizeof(stRec), &stRec), CFG_OK);
    }
    std::vector<uint32_t> Classes() const
    {
        CFG_INDEX_FRESH_REC astRec[10];
        CMF_DB_RECBUF stBuf{.uiBufLen = sizeof(astRec), .pucBuf = reinterpret_cast<uint8_t *>(astRec)};
        // An error and an empty table both give an empty list here, so comparisons need an
        // expected list that is not empty.
        if (CMF_TPC_SelectAllRec(CFG_DB_NONE, uiDbId, CFG_TBL_INDEX_FRESH, nullptr, nullptr, &stBuf))
            return {};
        std::vector<uint32_t> classes;
        for (uint16_t n = 0; n < stBuf.usRecNum; ++n)
            classes.push_back(astRec[n].uiClassId);
        return classes;
    }
    uint32_t uiDbId = CFG_DB_NONE;
};

TEST_F(IndexRefreshTest, AllChunksTogetherReplaceWhatTheStandbyHad)
{
    const std::vector<uint32_t> sent{11, 12, 13};
    for (uint32_t uiClassId : sent)
        Insert(uiClassId);
    std::vector<std::vector<uint8_t>> chunks;
    // Carries the position from one chunk to the next: it starts as zeros and has to live outside
    // the loop.
    CFG_BAK_WALK stWalk{};
    // The limit of 10 ends the test should the end never be reported; three chunks are expected.
    for (uint8_t ucIsEnd = 0; !ucIsEnd && chunks.size() < 10;) {
        // Goes in as the room and comes back as the length used, so it is set anew each round.
        // With room for one record, three records need three chunks.
        uint16_t usLen = sizeof(CFG_INDEX_FRESH_CHUNK) + sizeof(CFG_INDEX_FRESH_REC); // one record
        std::vector<uint8_t> chunk(usLen);
        ASSERT_EQ(CFG_Baktype_CreateIndexFreshExtractNext(&stWalk, &usLen, chunk.data(), &ucIsEnd, pstLocal), CFG_OK);
        chunk.resize(usLen);
        chunks.push_back(chunk);
    }
    EXPECT_EQ(chunks.size(), 3u);
    // From here the same database plays the standby, with an old record 99. Were the old content
    // kept, 99 would be left among the classes; were the table emptied for each chunk, 13 alone
    // would remain. Only a replacement at the first chunk gives 11, 12, 13.
    EXPECT_EQ(CFG_DeleteAllRecord(uiDbId, CFG_TBL_INDEX_FRESH, pstLocal), CFG_OK);
    Insert(99);
    for (std::vector<uint8_t> &chunk : chunks)
        EXPECT_EQ(CFG_Baktype_CreateIndexFreshRestore(static_cast<uint32_t>(chunk.size()), chunk.data(), pstLocal),
                  CFG_OK);
    EXPECT_EQ(Classes(), sent);
    // An empty payload succeeds and leaves the table as it is.
    EXPECT_EQ(CFG_Baktype_CreateIndexFreshRestore(0, nullptr, pstLocal), CFG_OK); // the active board has none
    EXPECT_EQ(Classes(), sent);
}

} // namespace
