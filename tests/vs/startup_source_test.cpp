// What a virtual system starts from, and when its database already holds it.
#include "vs/startup_source.h"

#include <filesystem>

#include "file/startup/startup_table.h"
#include "restore/source/chain.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs_fixture.h"

namespace
{

// Checks which copy a virtual system starts from, the file itself or its backup, and whether the
// database already holds the same configuration. SetUp makes a database that knows no checksum
// yet, Restored enters one for system 3, and Place puts a file where the choice looks for it or
// takes it away. Restored is called once, before the cases, so from one case to the next only the
// files and the event differ.
class StartupChoiceTest : public VsTest
{
protected:
    void SetUp() override
    {
        VsTest::SetUp();
        AddVs(0, "Admin");
        pstVs = AddVs(3, "red");
        ASSERT_EQ(CFG_MakeNameForRDB(pstLocal->uiLrID, 0, szDb), CFG_OK);
        ASSERT_EQ(CMF_TPC_CreateDB(szDb, "", nullptr, pstLocal), CFG_OK);
        // Zeroed slots would all name system 0, which exists here, so each is marked free instead.
        static CFG_VS_RDB_DESC stDesc{};
        for (CFG_VS_DES_CRC &stCrc : stDesc.astCrc)
            stCrc.uiVsId = CFG_VS_SLOT_FREE;
        stDesc.stCrcHead = {CFG_DES_CRC, sizeof(stDesc.astCrc)};
        ASSERT_EQ(CMF_TPC_SetDBDesc(szDb, reinterpret_cast<uint8_t *>(&stDesc), sizeof(stDesc)), CFG_OK);
    }
    void TearDown() override
    {
        CMF_TPC_DropDB(szDb, 1);
        VsTest::TearDown();
    }
    // The database holds the file with this content.
    void Restored(const char *szContent)
    {
        // Nothing is really restored: the checksum of this scratch file is entered as that of
        // system 3.
        Put("data/x.cfg", szContent);
        uint32_t uiCrc = 0;
        ASSERT_EQ(CFG_CalculateFileCRCCode(Real("data/x.cfg").c_str(), &uiCrc, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_VsConfigCRCCodeSet(pstLocal->uiLrID, 3, uiCrc, 0, pstLocal), CFG_OK);
    }
    static void Place(const std::string &path, const char *szContent)
    {
        // Null stands for a missing file, so the one from the case before has to go first.
        std::filesystem::remove(Real(path));
        if (szContent)
            Put(path, szContent);
    }
    CFG_VR_CTRL_CB *pstVs = nullptr;
    char szDb[64];
};

TEST_F(StartupChoiceTest, ABadFileOrAnotherThanWasRestoredGivesWayToItsBackup)
{
    constexpr char BINARY[] = "\x01\x02\x03\n", SAVED[] = "port a\n", OTHER[] = "port b\n";
    uint32_t uiSame = 1;
    char szFile[128], szBackup[256] = "";
    Restored(SAVED);
    EXPECT_EQ(CFG_VsStartupMakeReady(pstVs, DEP_VsCommCBGet(pstLocal->uiLrID, 3), CFG_VS_EVT_RESTORE, &uiSame, szFile,
                                     pstLocal),
              CFG_OK);
    EXPECT_EQ(uiSame, 0u);
    EXPECT_STREQ(szFile, ""); // nothing to start from

    ASSERT_EQ(CFG_SetNextStartupFile(pstLocal->uiLrID, 3, "a.cfg", pstLocal), CFG_OK);
    ASSERT_EQ(CFG_MakeBakStartupFullPath(pstLocal->uiLrID, 3, "a.cfg", szBackup, pstLocal), CFG_OK);
    // The database holds port a all along. A main file with port b gives way to a backup with port
    // a, but stays if the backup is binary. A comment line makes no difference to the checksum, so
    // the file written by hand still counts as the same. CFG_VS_EVT_CONFIG reports 0 even for
    // equal text. Where a choice succeeds, the chosen text ends up in both places.
    const struct {
        const char *szMain, *szBackup;
        uint32_t uiEvt, uiRet, uiSame;
        const char *szAfter; // in both places
        uint32_t uiResult = CFG_RECOVER_NONE;
    } astCase[] = {
        {SAVED, nullptr, CFG_VS_EVT_RESTORE, CFG_OK, 1, SAVED},
        {SAVED, SAVED, CFG_VS_EVT_CONFIG, CFG_OK, 0, SAVED},
        {"# by hand\nport a\n", OTHER, CFG_VS_EVT_RESTORE, CFG_OK, 1, "# by hand\nport a\n"},
        {BINARY, SAVED, CFG_VS_EVT_RESTORE, CFG_OK, 1, SAVED},
        {nullptr, OTHER, CFG_VS_EVT_RESTORE, CFG_OK, 0, OTHER},
        {OTHER, SAVED, CFG_VS_EVT_RESTORE, CFG_OK, 1, SAVED},
        {OTHER, BINARY, CFG_VS_EVT_RESTORE, CFG_OK, 0, OTHER},
        {BINARY, BINARY, CFG_VS_EVT_RESTORE, CFG_ERR_FILE_INVALIDATA, 0, BINARY, CFG_RECOVER_OPEN_FAILED},
        {nullptr, nullptr, CFG_VS_EVT_RESTORE, CFG_ERR_FILE_INVALIDATA, 0, nullptr, CFG_RECOVER_FILE_NOT_EXIST},
    };
    for (const auto &stCase : astCase) {
        SCOPED_TRACE(&stCase - astCase);
        Place("home/VS_red/a.cfg", stCase.szMain);
        Place(szBackup, stCase.szBackup);
        // Neither 0 nor 1, so a result that is never set gets noticed.
        uint32_t uiChosenSame = 9;
        char szChosen[128];
        EXPECT_EQ(ChooseStartup(*pstVs, *DEP_VsCommCBGet(pstLocal->uiLrID, 3), stCase.uiEvt, uiChosenSame, szChosen,
                                pstLocal),
                  stCase.uiRet);
        EXPECT_EQ(uiChosenSame, stCase.uiSame);
        EXPECT_STREQ(szChosen, stCase.uiRet ? "" : "a.cfg");
        EXPECT_EQ(pstVs->stRecover.ucResult, stCase.uiResult);
        EXPECT_EQ(pstVs->VsMMBFirstStartupFile, stCase.uiRet ? "" : Real("home/VS_red/a.cfg"));
        if (stCase.szAfter) {
            EXPECT_EQ(Content("home/VS_red/a.cfg"), stCase.szAfter);
            EXPECT_EQ(Content(szBackup), stCase.szAfter);
        }
    }
}

} // namespace
