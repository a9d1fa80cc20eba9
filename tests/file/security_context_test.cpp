// The next startup file, and no other, has a security context of its own.
#include "file/security_context.h"

#include <filesystem>

#include "startup_files.h"

namespace
{

TEST_F(ComponentTest, AContextKeepsEverythingButItsType)
{
    char szOut[256];
    for (const auto &[szContext, szExpected] : std::initializer_list<std::pair<const char *, const char *>>{
             {"u:r:old:s0:c1", "u:r:new:s0:c1"}, {"u:r:old", "u:r:new"}, {"u:r", "u:r"}, {"", ""}}) {
        EXPECT_EQ(CFG_GetFullSelinuxFileCon(szContext, "new", szOut), CFG_OK);
        EXPECT_STREQ(szOut, szExpected);
    }
    EXPECT_NE(CFG_GetFullSelinuxFileCon("u:r:old", std::string(300, 'x').c_str(), szOut), CFG_OK);
}

TEST_F(StartupFilesTest, OnlyTheNextStartupFileHasTheContext)
{
    ASSERT_NE(DEP_VsCommCBInsert(uiLrID(), 0, pstLocal), nullptr);
    PLT_SetSelinux(true);
    auto IsMarked = [&](const std::string &path) {
        char *szContext = nullptr;
        EXPECT_GE(CFG_Getfilecon(path.c_str(), &szContext, pstLocal), 0);
        const bool bMarked = szContext && strstr(szContext, CFG_STARTUP_SELINUX_TYPE);
        CFG_FreeCon(szContext);
        return bMarked;
    };
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    EXPECT_TRUE(IsMarked(Path("a.cfg")) && IsMarked(BackupPath("a.cfg")));
    EXPECT_FALSE(CanDelete("a.cfg"));
    Put(Path("c.cfg"), "#\n");
    ASSERT_EQ(CFG_ProtectFileSetSelinuxfilecon(Path("c.cfg").c_str(), CFG_STARTUP_SELINUX_TYPE, pstLocal), CFG_OK);
    EXPECT_TRUE(IsMarked(Path("c.cfg")));

    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK);
    EXPECT_TRUE(IsMarked(Path("b.cfg")));
    EXPECT_FALSE(IsMarked(Path("a.cfg")) || IsMarked(Path("c.cfg")));
    EXPECT_TRUE(CanDelete("a.cfg"));
    PLT_SetSelinux(false);
}

TEST_F(StartupFilesTest, FilesThatAreNotUsedLoseTheirProtection)
{
    ASSERT_NE(DEP_VsCommCBInsert(uiLrID(), 0, pstLocal), nullptr);
    ASSERT_EQ(CFG_UpdateCurrStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK);
    for (const char *szName : {"c.zip", "d.txt"}) {
        Put(Path(szName), "x");
        ASSERT_EQ(CFG_ProtectFile(Path(szName).c_str(), pstLocal), CFG_OK);
    }
    EXPECT_EQ(CFG_UnProtectAllNoUsedCfgFile(uiLrID(), 0, pstLocal), CFG_OK);
    EXPECT_FALSE(CanDelete("a.cfg") || CanDelete("b.cfg") || CanDelete("d.txt"));
    EXPECT_TRUE(CanDelete("c.zip"));
}

} // namespace
