// What is deleted of temporary files, and what stays; startup files that virtual systems get.
#include "file/leftover.h"

#include <filesystem>

#include "file/startup/vs_startup_copy.h"
#include "restore/source/chain.h"
#include "startup_files.h"

namespace
{

TEST_F(StartupFilesTest, OnlyWhatWasLeftOverIsDeleted)
{
    const char *apcGone[] = {"x.cptmp", "y.bin.cptmp", "__loadConfiguration_1.sys"};
    const char *apcKept[] = {"x.cfg", "device.sys"};
    for (const char *szName : {apcGone[0], apcGone[1], apcGone[2], apcKept[0], apcKept[1]})
        Put(Path(szName), "x");
    for (auto *pfnDelete : {CFG_PAF_DelTempFile, CFG_Restore_DelTempFile, CFG_Restore_DelLoadConfigFile})
        EXPECT_EQ(pfnDelete(uiLrID(), 0, pstLocal), CFG_OK);
    for (const char *szName : apcGone)
        EXPECT_FALSE(Exists(Path(szName))) << szName;
    for (const char *szName : apcKept)
        EXPECT_TRUE(Exists(Path(szName))) << szName;

    char szTmp[256] = "";
    ASSERT_EQ(CMF_GetTmpDirByBoard(szTmp, sizeof(szTmp)), CFG_OK);
    const std::filesystem::path tmp = Real(szTmp);
    std::filesystem::create_directories(tmp / "one_saved" / "deep");
    Put(szTmp + std::string("/two_saved"), "x");
    Put(szTmp + std::string("/saved"), "x");
    CFG_ClearTempFileOrDir(szTmp, "");
    EXPECT_TRUE(std::filesystem::exists(tmp / "one_saved"));
    CFG_Del_Save_TempFile();
    EXPECT_FALSE(std::filesystem::exists(tmp / "one_saved") || std::filesystem::exists(tmp / "two_saved"));
    EXPECT_TRUE(std::filesystem::exists(tmp / "saved"));
}

TEST_F(StartupFilesTest, AnArchiveGivesAStartupFileOnce)
{
    std::filesystem::create_directories(Real("data/pack"));
    Put("data/pack/qebcfg.cfg", "from the archive");
    Put("data/pack/config.dat", "x");
    ASSERT_EQ(PLT_MakeDat("data/pack", Path("mine.dat").c_str(), 0, 0), CFG_OK);
    ASSERT_EQ(KEL_Zip("data/pack/qebcfg.cfg", Path("mine.zip").c_str(), 0, 0), CFG_OK);
    Put(Path("mine.cfg"), "plain");
    const std::string target = Path("initial.config");
    struct {
        uint32_t (*pfnCopy)(CFG_VR_CTRL_CB *, CFG_LOCAL_DATA *);
        const char *szSource;
        uint32_t uiRestoreType;
        const char *szExpected;
    } const astCase[] = {
        {CFG_CopyStartupFileFromDat, "mine.dat", CFG_RESTORE_FROM_DATDB, "from the archive"},
        {CFG_CopyStartupFileFromDat, "mine.dat", CFG_RESTORE_FROM_DATTEXT, nullptr},
        {CFG_CopyStartupFileFromRelDB, "mine.dat", CFG_RESTORE_FROM_RELDB, "from the archive"},
        {CFG_CopyStartupFileFromRelDB, "mine.zip", CFG_RESTORE_FROM_RELDB, "from the archive"},
        {CFG_CopyStartupFileFromRelDB, "mine.cfg", CFG_RESTORE_FROM_RELDB, "plain"},
    };
    for (const auto &stCase : astCase) {
        const std::string source = Path(stCase.szSource);
        strcpy_s(pstDomain->VsMMBFirstStartupFile, sizeof(pstDomain->VsMMBFirstStartupFile), source.c_str());
        pstDomain->uiRestoreType = stCase.uiRestoreType;
        EXPECT_EQ(stCase.pfnCopy(pstDomain, pstLocal), CFG_OK);
        ASSERT_EQ(Exists(target), stCase.szExpected != nullptr);
        if (!stCase.szExpected)
            continue;
        EXPECT_EQ(Content(target), stCase.szExpected);
        ASSERT_EQ(CFG_UndoProtectFile(target.c_str(), pstLocal), CFG_OK);
        Put(target, "edited");
        EXPECT_EQ(stCase.pfnCopy(pstDomain, pstLocal), CFG_OK);
        EXPECT_EQ(Content(target), "edited");
        std::filesystem::remove(Real(target));
    }
}

TEST_F(StartupFilesTest, FilesForTheCommandLineHaveNamesOfTheirOwn)
{
    char szFirst[128] = "", szSecond[128] = "";
    ASSERT_EQ(CFG_MakeSendCliExecFileName(uiLrID(), 0, szFirst, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_MakeSendCliExecFileName(uiLrID(), 0, szSecond, pstLocal), CFG_OK);
    EXPECT_STRNE(szFirst, szSecond);
    const std::string logs = "var/log/";
    EXPECT_TRUE(Exists(logs + szFirst) && Exists(logs + szSecond));
    CFG_ClearSendCliExecTmpFile(uiLrID(), 0, pstLocal);
    EXPECT_NE(Exists(logs + szFirst), Exists(logs + szSecond));
    CFG_ClearSendCliExecTmpFile(uiLrID(), 0, pstLocal);
    EXPECT_FALSE(Exists(logs + szFirst) || Exists(logs + szSecond));
}

} // namespace
