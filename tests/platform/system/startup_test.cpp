/*
 * Exercises the calls that choose, locate, copy and clear startup files, and the ini profile calls
 * beneath them. Each test works on files below a board folder: it writes through the CFG_ calls or
 * Put, then looks at the result through other calls, Content or Exists. The choices are kept in
 * data/qebfile.ini, where they stay from one call to the next, so within a test the order of the
 * lines matters. Relative paths start at the run folder; its counterpart for copies is runbak
 * beside it.
 */
#include <thread>
#include <vector>

#include "tests/platform/system/board_folder.h"

namespace
{

using Startup = BoardFolder;

TEST_F(Startup, NamesAndModesAreKeptForEachVirtualSystem)
{
    // Filled beforehand, so that the empty name expected next proves that the call wrote to the
    // buffer.
    char szName[256] = "x";
    EXPECT_EQ(CFG_GetNextStartupFile(0, 0, szName, nullptr), 0u);
    EXPECT_STREQ(szName, "");
    EXPECT_EQ(CFG_GetNextStartupMode(szName, nullptr), 0u);
    EXPECT_STREQ(szName, "data");

    EXPECT_EQ(CFG_SetNextStartupFile(0, 0, "a b.cfg", nullptr), 0u);
    EXPECT_EQ(CFG_SetCurrStartupFile(0, 0, "old.cfg", nullptr), 0u);
    EXPECT_EQ(CFG_SetNextStartupFile(0, 3, "three.cfg", nullptr), 0u);
    EXPECT_EQ(CFG_SetNextStartupMode("cfg", nullptr), 0u);
    // Next and current file were given different names above, so this shows that 1 selects the
    // next one.
    EXPECT_EQ(CFG_GetStartupFileFromProfile(szName, 1, nullptr), 0u);
    EXPECT_STREQ(szName, "a b.cfg");
    EXPECT_EQ(CFG_GetVsNextStartupFile(3, szName, nullptr), 0u);
    EXPECT_STREQ(szName, "three.cfg");
    // Setting the next mode must leave the current one alone, and an empty mode, set below, takes
    // the choice back.
    EXPECT_TRUE(CFG_IsNextStartupCfgMode(nullptr));
    EXPECT_FALSE(CFG_IsCurrStartupCfgMode(nullptr));
    EXPECT_EQ(CFG_SetNextStartupMode("", nullptr), 0u);
    EXPECT_FALSE(CFG_IsNextStartupCfgMode(nullptr));
    EXPECT_EQ(CFG_NextStartUpFile_GetFullPath(0, 0, szName, nullptr), 0u);
    EXPECT_EQ(szName, run + "home/a b.cfg");

    // A name of 128 characters is refused, not shortened.
    EXPECT_EQ(CFG_SetNextStartupFile(0, 0, std::string(128, 'x').c_str(), nullptr), 0x00800211u);
    // Written as it is, this name would close its quotes and add a line that sets the startup
    // mode. It has to be refused before it gets to the profile.
    EXPECT_EQ(CFG_SetNextStartupFile(0, 0, "a\"\nnext startup mode =\"x", nullptr), 0x00800211u);

    EXPECT_EQ(CFG_SynQebcfg2PeerHome(1, nullptr), 0u);
    EXPECT_EQ(Content("../runbak/data/qebfile.ini"), Content("data/qebfile.ini"));
}

TEST_F(Startup, IniFilesKeepWhatIsNotChanged)
{
    // The line ends, the comment and the blank line are there to show what a change leaves alone.
    Put("data/x.ini", "; kept\r\n[one]\r\nfirst key = \"1\"\r\n\r\n[two]\r\nkey=\"2\"\r\n");
    char szText[1024];
    // Blanks within a key don't count, so "firstkey" finds "first key". The section is taken with
    // its brackets here and without them below.
    EXPECT_EQ(CFG_GetValueFromProfile("data/x.ini", "[one]", "firstkey", szText, sizeof(szText)), 0u);
    EXPECT_STREQ(szText, "1");
    EXPECT_EQ(CFG_WriteProfileString("data/x.ini", "one", "firstkey", "\"3\""), 0u);
    EXPECT_EQ(CFG_NewProfileKey("data/x.ini", "one", "second", "\"4\""), 0u);
    EXPECT_EQ(CFG_NewProfileKey("data/x.ini", "three", "third", "\"5\""), 0u);
    // Without a key, the whole section goes, heading included.
    EXPECT_EQ(CFG_DeleteProfileKey("data/x.ini", "two"), 0u);
    // The changed line keeps the spelling of its key but now ends in \n, while untouched lines
    // keep \r\n. The new key comes directly behind the last one of its section, before the blank
    // line, and a new section goes to the end.
    EXPECT_EQ(Content("data/x.ini"), "; kept\r\n[one]\r\nfirst key =\"3\"\nsecond =\"4\"\n\r\n[three]\nthird =\"5\"\n");
    EXPECT_EQ(CFG_GetAllValueFromProfile("data/x.ini", "one", szText), 0u);
    EXPECT_STREQ(szText, "first key =\"3\"\r\nsecond =\"4\"\r\n");
    EXPECT_EQ(CFG_GetValueFromProfile("data/x.ini", "two", "key", szText, sizeof(szText)), 0x202A0056u);
    EXPECT_EQ(CFG_WriteProfileString("data/x.ini", "one", "k", "1\nother=2"), 0x00800211u);
}

// Four threads with ten keys each, all different, make 40 lines in each of the two files. A writer
// that put back a file it had read before another one's change would lose lines, and the count of
// '=' would fall below 40.
TEST_F(Startup, WritersOfOneProfileDontLoseEachOthersKeys)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([i] {
            for (int k = 0; k < 10; k++) {
                std::string key = std::to_string(i) + "_" + std::to_string(k);
                CFG_WriteProfileString("data/x.ini", "s", key.c_str(), "1");
                PLT_SysSet("sys", key.c_str(), "1");
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    for (const char *szFile : {"data/x.ini", "../../../board.ini"}) {
        std::string content = Content(szFile);
        EXPECT_EQ(std::count(content.begin(), content.end(), '='), 40) << szFile;
    }
}

TEST_F(Startup, PathsOfConfigurationFiles)
{
    char szPath[256];
    EXPECT_EQ(CFG_MakeStartupFullPath(0, 0, "", szPath, nullptr), 0u);
    EXPECT_EQ(szPath, run + "home/");
    EXPECT_EQ(CFG_MakeBakStartupFullPath(0, 0, "*.cfg", szPath, nullptr), 0u);
    EXPECT_EQ(szPath, folder + "/qebv8/os/runbak/home/*.cfg");
    EXPECT_TRUE(CFG_IsVsBakHomeFullPath(0, 0, szPath, nullptr));
    // By its text this path begins with the folder of the copies, but its ".." steps lead back to
    // run/home. The check must follow them before it compares.
    EXPECT_FALSE(CFG_IsVsBakHomeFullPath(0, 0, (folder + "/qebv8/os/runbak/home/../../run/home/x").c_str(), nullptr));
    EXPECT_EQ(CFG_GetSysBackupPath((run + "home/").c_str(), szPath, nullptr), 0u);
    EXPECT_EQ(szPath, folder + "/qebv8/os/runbak/home/");
    EXPECT_EQ(CFG_GetAbsolutPathName("$DATA:/x", szPath, nullptr), 0u);
    EXPECT_EQ(szPath, run + "data/x");
    // Together with the folder in front, 250 characters are too long for a full path, which gives
    // an error of its own.
    EXPECT_EQ(CFG_MakeStartupFullPath(0, 0, std::string(250, 'x').c_str(), szPath, nullptr), 0x0080027Fu);
    EXPECT_EQ(CFG_VsHomeDirGet("../x", nullptr, szPath, nullptr), 0x00800211u);

    // Without an area for copies, asking for a path there is an error, but bringing the copies up
    // to date succeeds.
    PLT_SysSet("sys", "backup_area", "0");
    EXPECT_EQ(CFG_GetSysBackupPath((run + "home/").c_str(), szPath, nullptr), 0x00801F05u);
    EXPECT_EQ(CFG_SynQebcfg2PeerHome(1, nullptr), 0u);

    // In the first pair, the empty part and "." vanish and ".." takes "c" away, which leaves
    // /a/b/d/ with its last slash. Above the root, ".." is dropped; in a relative path, one that
    // has nothing left to take away stays, as in "../b".
    const std::pair<const char *, const char *> RECTIFIED[] = {
        {"/a//b/./c/../d/", "/a/b/d/"}, {"/../a", "/a"}, {"a/../../b", "../b"}, {"/", "/"}, {"", ""}, {"a/..", ""}};
    for (auto [szIn, szWant] : RECTIFIED) {
        strcpy_s(szPath, sizeof(szPath), szIn);
        EXPECT_EQ(CFG_RectifyNamePath(szPath, szPath, nullptr), 0u); // in place
        EXPECT_STREQ(szPath, szWant) << szIn;
    }
}

TEST_F(Startup, AVirtualSystemWithItsOwnConfigurationHasItsOwnFolder)
{
    char szPath[256];
    // Nothing has given virtual system 3 a name yet, so there is no folder to put in the path.
    EXPECT_NE(CFG_MakeStartupFullPath(0, 3, "a.cfg", szPath, nullptr), 0u);
    // Before it has started, the startup profile alone knows its name.
    EXPECT_EQ(CFG_WriteProfileString("data/qebfile.ini", "VS_3", "vs name", "\"abc\""), 0u);
    EXPECT_EQ(CFG_MakeStartupFullPath(0, 3, "a.cfg", szPath, nullptr), 0u);
    EXPECT_EQ(szPath, run + "home/VS_abc/a.cfg");
    EXPECT_EQ(CFG_MakeStartupFileDirReady(0, 3, nullptr), 0u);
    Put("home/VS_abc/a.cfg", "a");
    Put("home/VS_abc/initial.config", "a");
    EXPECT_EQ(CFG_ProtectFile((run + "home/VS_abc/initial.config").c_str(), nullptr), 0u);
    Put("home/a.cfg", "a");
    // Clearing for system 0 leaves the folder of system 3 alone, and system 4, which has no name,
    // is an error.
    EXPECT_EQ(CFG_ClearStartupFileDir(0, 0, nullptr), 0u);
    EXPECT_NE(CFG_ClearStartupFileDir(0, 4, nullptr), 0u);
    EXPECT_TRUE(Exists("home/a.cfg") && Exists("home/VS_abc/initial.config"));
    // Protection doesn't keep initial.config from being cleared here, while a.cfg stays.
    EXPECT_EQ(CFG_ClearStartupFileDir(0, 3, nullptr), 0u);
    EXPECT_TRUE(Exists("home/VS_abc/a.cfg") && !Exists("home/VS_abc/initial.config"));
    // The name becomes part of a folder's name, so one that would lead out of home must not give a
    // path.
    EXPECT_EQ(CFG_WriteProfileString("data/qebfile.ini", "VS_3", "vs name", "\"../x\""), 0u);
    EXPECT_NE(CFG_MakeStartupFullPath(0, 3, "a.cfg", szPath, nullptr), 0u);
}

TEST_F(Startup, CopyInTheOtherAreaStaysProtected)
{
    Put("home/a.cfg", "new");
    std::string copy = folder + "/qebv8/os/runbak/home/a.cfg";
    Put(copy, "old");
    // Protected before the copying, so the call has to get past the protection to replace the
    // content and must leave the file protected again: the deletion at the end has to fail.
    CMF_ProtectFile(copy.c_str());
    EXPECT_EQ(CFG_SynStartup2PeerHome(0, 0, "home/a.cfg", copy.c_str(), nullptr), 0u);
    EXPECT_EQ(Content(copy), "new");
    EXPECT_NE(KEL_DeleteFile(copy.c_str()), 0u);
}

} // namespace
