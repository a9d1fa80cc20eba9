// Where a board's configuration files lie, which names and contents it takes for one, and their check sum.
#include "file/configuration_file.h"

#include <filesystem>
#include <fstream>
#include <utility>

#include "file/startup/restore_startup.h"
#include "tests/fixture/board.h"

namespace
{

class ConfigurationFileScenario : public BoardScenario
{
protected:
    // The folder comes back with a slash at its end, so the tests append a name directly. A
    // uiBackup of 0 asks for the main folder, 1 for the backup folder.
    std::string Folder(uint32_t uiBackup) const
    {
        char szDir[CFG_PATH_LEN] = "";
        EXPECT_EQ(CFG_GetCfgFilesDirPathEx(Local()->uiLrID, 0, szDir, uiBackup, Local()), CFG_OK);
        return szDir;
    }
    // The bare name when the file lies directly in the folder, else nothing. The path is normalised.
    std::string NameInFolder(std::string &path, uint32_t uiBackup) const
    {
        char szPath[CFG_PATH_LEN] = "", szName[CFG_FILE_NAME_LEN] = "";
        // The buffer is filled with zeros and one byte is left over, so the copy stays terminated;
        // a longer path would be cut.
        path.copy(szPath, sizeof(szPath) - 1);
        // The call rewrites szPath in place, and the result is handed back even when the file does
        // not belong to the folder.
        const bool bInside = CFG_IsFileInVsHomeDirEx(Local()->uiLrID, 0, szPath, szName, uiBackup, Local());
        path = szPath;
        return bInside ? szName : "";
    }
    static void Put(const std::string &path, const std::string &content)
    {
        // The folder may not exist yet, and an ofstream does not create it.
        std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
        std::ofstream(Real(path)) << content;
    }
    uint32_t Crc(const char *szName, uint32_t &uiCrc) const
    {
        return CFG_CalculateCfgFileCRCCode(Local()->uiLrID, 0, szName, &uiCrc, Local());
    }
};

TEST_F(ConfigurationFileScenario, OnlyFilesDirectlyInTheFolderBelongToIt)
{
    char szMain[CFG_PATH_LEN] = "", szBackup[CFG_PATH_LEN] = "";
    // With an empty file name the full path is the folder itself.
    ASSERT_EQ(CFG_MakeStartupFullPath(Local()->uiLrID, 0, "", szMain, Local()), CFG_OK);
    ASSERT_EQ(CFG_MakeBakStartupFullPath(Local()->uiLrID, 0, "", szBackup, Local()), CFG_OK);
    EXPECT_EQ(Folder(0), szMain);
    EXPECT_EQ(Folder(1), szBackup);

    std::string path = Folder(0) + "/./a.cfg";
    EXPECT_EQ(NameInFolder(path, 0), "a.cfg");
    EXPECT_EQ(NameInFolder(path, 1), "");
    // A file in a folder below does not belong, yet its path is still normalised: "sub//a.cfg"
    // becomes "sub/a.cfg".
    path = Folder(0) + "sub//a.cfg";
    EXPECT_EQ(NameInFolder(path, 0), "");
    EXPECT_EQ(path, Folder(0) + "sub/a.cfg");
    path = Folder(0) + "../a.cfg";
    EXPECT_EQ(NameInFolder(path, 0), "");
    path = Folder(0);
    EXPECT_EQ(NameInFolder(path, 0), "");

    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(Local()->uiLrID, 0);
    ASSERT_TRUE(pstVs);
    // The mode sits in the board's own control block, so it is put back at the end. Between the
    // two lines there are only EXPECTs, which do not leave the function. In mode 1 the main and
    // the backup folder are the same, and neither is the one from before.
    const uint32_t uiMode = std::exchange(pstVs->uiVsMode, 1u);
    EXPECT_NE(Folder(0), szMain);
    EXPECT_EQ(Folder(0), Folder(1));
    pstVs->uiVsMode = uiMode;
}

TEST_F(ConfigurationFileScenario, NamesFromOutsideAreChecked)
{
    // 60 letters and the ending make 64 characters, which is still accepted; the same name with
    // one more letter is refused below.
    const std::string longest = std::string(60, 'a') + ".cfg";
    for (const std::string &name : {longest, std::string("a.dat"), std::string("a.zip"), std::string("a.db")})
        EXPECT_TRUE(CFG_ValidateFileName(name.c_str(), Local())) << name;
    for (const std::string &name : {"a" + longest, std::string("a b.cfg"), std::string("../a.cfg"),
                                    std::string("a|b.cfg"), std::string("a.txt"), std::string("a"), std::string()})
        EXPECT_FALSE(CFG_ValidateFileName(name.c_str(), Local())) << name;
    EXPECT_FALSE(CFG_ValidateFileName(nullptr, Local()));
}

TEST_F(ConfigurationFileScenario, ArchivesAreKnownByTheirContent)
{
    const std::string text = Folder(0) + "plain", archive = Folder(0) + "packed.zip", bare = Folder(0) + "packed";
    Put(text, "#\nsysname x\n#\n");
    Put(Folder(0) + "member.txt", "#\nsysname x\n#\n");
    Put(Folder(0) + "member.bin", "x");
    ASSERT_EQ(CMF_Zip((Folder(0) + "member.txt").c_str(), archive.c_str()), 0u);
    // The copy has to be made before the archive is packed again with member.bin further down. It
    // holds a good archive under a name without an ending, so only its content can give it away.
    std::filesystem::copy_file(Real(archive), Real(bare));
    EXPECT_EQ(CFG_CheckTextFileWithoutPostfix(text.c_str()), CFG_OK);
    EXPECT_TRUE(CFG_IsCfgFileTypeValid(text.c_str()));
    EXPECT_FALSE(CFG_IsCfgFileTypeValid(archive.c_str()));
    EXPECT_TRUE(CFG_IsZipStartupFileValid(archive.c_str(), Local()));
    EXPECT_FALSE(CFG_IsZipStartupFileValid(text.c_str(), Local()));
    // The same archive name, now with a member that is no text file: being a zip archive is not
    // enough.
    ASSERT_EQ(CMF_Zip((Folder(0) + "member.bin").c_str(), archive.c_str()), 0u);
    EXPECT_FALSE(CFG_IsZipStartupFileValid(archive.c_str(), Local()));
    EXPECT_EQ(CFG_CheckTextFileWithoutPostfix(bare.c_str()), CFG_ERR_FILENAME_INVALID);
}

TEST_F(ConfigurationFileScenario, TheCheckSumIsThatOfTheFileTheBoardStartsFrom)
{
    Put(Folder(0) + "a.cfg", "123456789");
    Put(Folder(0) + "b.cfg", "other");
    uint32_t uiCrc = 77, uiOther = 0, uiProduct = 0; // what was there doesn't count
    ASSERT_EQ(Crc("a.cfg", uiCrc), CFG_OK);
    // This is the well-known check value of CRC-32 for the nine digits "123456789".
    EXPECT_EQ(uiCrc, 0xCBF43926);
    ASSERT_EQ(Crc("b.cfg", uiOther), CFG_OK);
    EXPECT_EQ(Crc("none.cfg", uiProduct), CFG_ERR_FILE_IS_NOT_EXIST);
    // 255 letters are too many once the folder stands before them, and this is reported as its own
    // error and not as a file that is not there.
    EXPECT_EQ(Crc(std::string(255, 'a').c_str(), uiProduct), CFG_ERR_PATHNAME_TOO_LONG);

    // With this bit set the file named by the product counts and not the one in the call: asking
    // for a.cfg gives the sum of b.cfg.
    Local()->stPolicy.ucPdtStartup |= 1;
    EXPECT_NE(Crc("a.cfg", uiProduct), CFG_OK); // the product names none yet
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, (Folder(0) + "b.cfg").c_str()), 0u);
    ASSERT_EQ(Crc("a.cfg", uiProduct), CFG_OK);
    EXPECT_EQ(uiProduct, uiOther);
}

} // namespace
