// What stands after a start: databases, queues, the logical system's domain.
#include "board.h"

#include <filesystem>
#include <set>

#include "frame/queue/queue.h"
#include "restore/source/chain.h"
#include "vs/description.h"

namespace
{

// Adds nothing to BoardTest but gives these tests a suite name of their own.
class StartTest : public BoardTest
{
};

TEST_F(StartTest, AFreshBoardStartsWithoutConfiguration)
{
    ASSERT_EQ(Start(), CFG_OK);

    ASSERT_NE(pstDomain, nullptr);
    EXPECT_EQ(pstLocal->stVrList.uiCount, 1u);
    EXPECT_EQ(pstLocal->QueueNum, CFG_QUEUE_NUM);
    // A set drops duplicates, so twelve entries mean twelve different queues. One missing queue
    // would still count as an entry, which is why CFG_QUEUE_NONE is looked for separately.
    std::set<uint16_t> queues = {pstLocal->SmtQID,    pstLocal->APPCfgDataQID, pstDomain->MsgShQID,
                                 pstDomain->MsgExQID, pstDomain->WaitQID,      pstDomain->HaQID,
                                 pstDomain->AppQID,   pstDomain->CmtQID,       pstDomain->SsnExQID,
                                 pstDomain->EditQID,  pstDomain->TmpltQID,     pstDomain->InnerActQID};
    EXPECT_EQ(queues.size(), 12u);
    EXPECT_FALSE(queues.contains(CFG_QUEUE_NONE));

    EXPECT_EQ(pstDomain->uiRestoreType, CFG_RESTORE_FROM_NULL);
    EXPECT_EQ(pstDomain->LsState, CFG_LS_RESTORED);
    EXPECT_EQ(pstLocal->CurrStartupPolicy, CFG_STARTUP_NORMAL_DB);
    EXPECT_EQ(pstLocal->uiVsMode, 0u); // what the adaptation file says
    EXPECT_EQ(MtuOf("port1"), 9000u);  // the model's defaults are there

    uint32_t uiUserChange = 0;
    EXPECT_EQ(CFG_VsUserConfigGet(0, 0, &uiUserChange, pstLocal), CFG_OK);
    EXPECT_EQ(uiUserChange, 1u);
    EXPECT_NE(pstDomain->ConfigBaseLineTime.usYear, 0);
}

TEST_F(StartTest, NothingStaysOfAFailedStart)
{
    // Without its signature the adaptation file is not accepted, and this makes the start fail.
    std::filesystem::remove(Real("data/paf.dat.sig"));
    // Proves that the callback ran; otherwise its checks could be skipped without anybody
    // noticing.
    bool looked = false;
    EXPECT_NE(Start([&](CFG_LOCAL_DATA *pstFailed) {
                  uint32_t uiDbId;
                  EXPECT_EQ(pstFailed->stVrList.uiCount, 0u);
                  EXPECT_EQ(pstFailed->QueueNum, 0);
                  // The database must be gone by name as well, not just be missing from the local
                  // data.
                  EXPECT_EQ(CFG_GetCfgDBID(0, &uiDbId, pstFailed), PLT_DB_NO_NAME);
                  looked = true;
              }),
              CFG_OK);
    EXPECT_TRUE(looked);
}

// The product's limits come from the adaptation file that was chosen, as long as one of its copies
// is good.
TEST_F(StartTest, ABadAdaptationFileGivesWayToItsCopyAndThenToTheDefault)
{
    namespace fs = std::filesystem;
    const std::string main = Real("home/x.bin"), backup = Real("../runbak/home/x.bin");
    const struct {
        const char *szWhat;
        bool bMain, bBackup; // good copies
        std::string used;
        uint32_t uiFromBackup;
    } CASES[] = {{"both good", true, true, "x.bin", 0},
                 {"main bad", false, true, "x.bin", 1},
                 {"both bad", false, false, CFG_SPEC_DEFAULT, 0}};
    for (const auto &stCase : CASES) {
        SCOPED_TRACE(stCase.szWhat);
        // Sets up both copies anew for each case, since the start before may have changed them.
        // The board is stopped and the protection lifted before a file is overwritten.
        for (const auto &[path, good] : {std::pair(main, stCase.bMain), std::pair(backup, stCase.bBackup)}) {
            Stop();
            CFG_UndoProtectFile(path.c_str(), nullptr);
            fs::copy_file(Real("data/paf.dat"), path, fs::copy_options::overwrite_existing);
            fs::copy_file(Real("data/paf.dat.sig"), path + ".sig", fs::copy_options::overwrite_existing);
            // The extra byte comes after the signature was copied, so the signature no longer fits
            // the content.
            if (!good)
                Put(path, Content(path) + "x");
        }
        // The folder does not exist on the board. Only the file name is used, as the expected
        // x.bin shows.
        PLT_PdtSet(CFG_PDT_INFO_PAF, "/some/where/home/x.bin");
        ASSERT_EQ(Start(), CFG_OK);
        EXPECT_EQ(pstLocal->stRestore.szSpecDbFile, stCase.used);
        // Set only when the backup stood in for the main file; falling through to the default does
        // not count as that.
        EXPECT_EQ(pstDomain->bLsBackupPafRestore, stCase.uiFromBackup);
        char szCurrent[128] = "";
        CFG_GetCurrStartupPaf(szCurrent, pstLocal);
        // The default is in use but is not reported as a chosen file, so the name stays empty.
        EXPECT_EQ(szCurrent, stCase.used == CFG_SPEC_DEFAULT ? "" : stCase.used);
        EXPECT_EQ(pstLocal->uiVsMode, 0u); // the limits are there in any case
    }
}

} // namespace
