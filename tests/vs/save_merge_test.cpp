// The new section of one inner system in the startup file of the whole one.
#include "vs/save_merge.h"

#include <filesystem>

#include "file/save/save.h"
#include "platform/system/archive.h"
#include "vs_fixture.h"

namespace
{

// Saves one virtual system, number 5 with the name v5, over an existing startup file and compares
// the text that results. SetUp names the system in the save context. Prepare then lays out the old
// startup file, the fresh save in the temporary folder and the choice of the next startup file, so
// it has to run before a merge. Merged reads the result back, from a plain file or from within an
// archive.
constexpr char SECTION[] = "#made now\nswitch vsys v5\n new\nreturn\n";
// What SECTION becomes between a and b: it takes the place of the old section, but its line #made
// now stays out. Where SECTION is appended or stands alone, that line is kept.
constexpr char MERGED[] = "a\nswitch vsys v5\n new\nreturn\nb\n";

class SaveMergeTest : public VsTest
{
protected:
    void SetUp() override
    {
        VsTest::SetUp();
        save.uiLrId = pstLocal->uiLrID;
        save.uiVsysId = 5;
        strcpy_s(save.szVsysName, sizeof(save.szVsysName), "v5");
        strcpy_s(save.szTmpDir, sizeof(save.szTmpDir), Real("data/tmp_saved").c_str());
    }
    // A save onto this startup file, which holds the old text.
    void Prepare(const std::string &name, const std::string &old, const std::string &section = SECTION)
    {
        // Tests call this in loops, and what an earlier case left here, such as the config.dat of
        // a .dat save, must not reach the next one.
        std::filesystem::remove_all(save.szTmpDir);
        std::filesystem::create_directories(save.szTmpDir);
        const std::string target = Real("home/" + name);
        save.ucDatTarget = name.ends_with(".dat");
        CFG_UndoProtectFile(target.c_str(), pstLocal);
        strcpy_s(save.aucFileName, sizeof(save.aucFileName), target.c_str());
        // A .dat save lies unpacked in the folder, with its text under the name it has inside the
        // archive. The others keep the name of the target: start.zip gives tmp_saved/start.zip.
        const std::string tmp = std::string(save.szTmpDir) + "/" + (save.ucDatTarget ? "qebcfg.cfg" : name);
        strcpy_s(save.aucTmpFileName, sizeof(save.aucTmpFileName), tmp.c_str());
        if (name.ends_with(".cfg")) {
            Put(target, old);
            Put(tmp, section);
        } else if (name.ends_with(".zip")) {
            Pack("start.cfg", old, target, "old");
            Pack("start.cfg", section, tmp, "new");
        } else {
            // Must come before Pack, which zips the whole folder here and deletes it afterwards.
            Put("data/pack/config.dat", "old database");
            Pack("qebcfg.cfg", old, target, "", true);
            Put(tmp, section);
            Put(std::string(save.szTmpDir) + "/config.dat", "new database");
        }
        ASSERT_EQ(CFG_SetNextStartupFile(save.uiLrId, 0, name.c_str(), pstLocal), CFG_OK);
    }
    static void Pack(const std::string &name, const std::string &text, const std::string &archive,
                     const char *szComment, bool bFolder = false)
    {
        Put("data/pack/" + name, text);
        // The zip is made under a name ending in .zip and renamed after that, so start.dat is
        // first start.dat.zip. The comment's length counts its final null: 1 for an empty one.
        const std::string zip = archive + ".zip";
        ASSERT_EQ(KEL_ZipSetComment((bFolder ? "data/pack" : "data/pack/" + name).c_str(), zip.c_str(), 1, 1,
                                    static_cast<uint32_t>(strlen(szComment) + 1), szComment),
                  CFG_OK);
        std::filesystem::rename(zip, archive);
        std::filesystem::remove_all(Real("data/pack"));
    }
    std::string Merged()
    {
        std::string text = Packed();
        return text.substr(0, text.find("!CfgFileHmac:")); // which is made anew with each save
    }
    std::string Packed()
    {
        if (CFG_IsCfgFile(save.aucFileName, pstLocal))
            return Content(save.aucFileName);
        char szDir[256] = "", szFile[256] = "";
        EXPECT_EQ(CFG_GetCfgFileFromZipFile(save.aucFileName, szDir, szFile, pstLocal), CFG_OK);
        const std::string text = Content(szFile);
        CMF_DeleteDir(szDir);
        return text;
    }
    CFG_SAVE_CONTEXT save{};
};

TEST_F(SaveMergeTest, TheSectionIsReplacedAndEverythingElseStays)
{
    // Spaces before the words do not hide a section, nor do a space, a tab or a carriage return
    // after them. A tab before them does, and the new section is then appended. Of two sections
    // with the same name the first is replaced, and v55 is no match for v5. The last row has a
    // line of 1031 characters ending in return, which is kept whole.
    const struct {
        std::string old, merged;
    } astCase[] = {
        {"a\nswitch vsys v5\n old\n more\nreturn\nb\n", MERGED},
        {"a\n  switch vsys v5 \r\n old\r\n return\t\r\nb\n", MERGED},
        {"switch vsys v5\n old\nreturn\nswitch vsys v5\n x\nreturn\n",
         "switch vsys v5\n new\nreturn\nswitch vsys v5\n x\nreturn\n"},
        {"switch vsys v55\n old\nreturn\n", std::string("switch vsys v55\n old\nreturn\n") + SECTION},
        {"\tswitch vsys v5\nreturn\n", std::string("\tswitch vsys v5\nreturn\n") + SECTION},
        {"a", std::string("a\n") + SECTION}, // without the end of its line
        {std::string(1025, 'x') + "return\nb\n", std::string(1025, 'x') + "return\nb\n" + SECTION},
    };
    for (const char *szName : {"start.cfg", "start.zip", "start.dat"})
        for (const auto &stCase : astCase) {
            SCOPED_TRACE(szName + std::to_string(&stCase - astCase));
            Prepare(szName, stCase.old);
            EXPECT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_OK);
            EXPECT_EQ(Merged(), stCase.merged);
        }
}

TEST_F(SaveMergeTest, ArchivesStateWhatIsInThem)
{
    const std::string old = "a\nswitch vsys v5\n old\nreturn\nb\n";
    Prepare("start.zip", old);
    ASSERT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_OK);
    char szComment[64] = "";
    uint32_t uiLen = sizeof(szComment), uiMatch = 0;
    EXPECT_EQ(KEL_ZipGetComment(save.aucFileName, szComment, &uiLen), CFG_OK);
    // Prepare gave the two archives different comments, so this shows that the one of the fresh
    // save was taken.
    EXPECT_STREQ(szComment, "new");

    Prepare("start.dat", old);
    ASSERT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_OK);
    EXPECT_EQ(CMF_JudgeZipCRCMatch(save.aucFileName, &uiMatch), CFG_OK);
    EXPECT_EQ(uiMatch, 1u);
    ASSERT_EQ(KEL_Unzip(save.aucFileName, Real("data/out").c_str(), 0), CFG_OK);
    EXPECT_EQ(Content("data/out/config.dat"), "new database");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(Real("data/out")), {}), 2);
}

TEST_F(SaveMergeTest, WhatWasChangedFromOutsideIsNotSigned)
{
    const std::string old = "a\nswitch vsys v5\n old\nreturn\nb\n";
    // An intact file has a valid signature after the merge too. With c put in front, the old
    // signature no longer fits, and the merge has to keep that visible instead of covering it with
    // a valid one.
    for (const bool isChanged : {false, true}) {
        Prepare("start.cfg", old);
        ASSERT_EQ(DEP_AddHmac2CfgFile(save.aucFileName, 1, nullptr), CFG_OK);
        if (isChanged)
            Put(save.aucFileName, "c\n" + Content(save.aucFileName));
        ASSERT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_OK);
        EXPECT_EQ(DEP_ChkCfgFileHmac(save.aucFileName, nullptr), isChanged ? DEP_HMAC_TEXT_WRONG : CFG_OK);
    }
}

TEST_F(SaveMergeTest, ALongFileIsMergedInSlices)
{
    std::string old = "a\nswitch vsys v5\n old\nreturn\nb\n";
    Prepare("start.cfg", old);
    const std::string tmp = save.aucTmpFileName;
    Put(tmp + ".old", old);
    // The merge writes its output to the temporary name itself, so the fresh save has to move away
    // from it first.
    std::filesystem::rename(tmp, tmp + ".new");
    PLT_Advance(10000);
    save.stVsysJob.uiBeginSecond = 0; // so every line is the last one of its slice
    // Counts the first call too, so 5 means four continuations. The limit of 100 turns a merge
    // that never ends into a failure instead of a hang.
    uint32_t uiSlices = 1,
             uiRet = CFG_MergeVsysFile(&save, (tmp + ".old").c_str(), tmp.c_str(), (tmp + ".new").c_str(), pstLocal);
    for (; uiRet == CFG_INFO_MERGE_GOES_ON && uiSlices < 100; ++uiSlices)
        uiRet = CFG_MergeVsysTempSaveFileContinue(&save, "start.cfg", pstLocal);
    EXPECT_EQ(uiRet, CFG_OK);
    EXPECT_EQ(uiSlices, 5u);
    EXPECT_EQ(Merged(), MERGED);

    // A job that is given up leaves no file open.
    Prepare("start.cfg", old);
    Put(tmp + ".old", old);
    save.stVsysJob.uiBeginSecond = 0;
    EXPECT_EQ(CFG_MergeVsysFile(&save, (tmp + ".old").c_str(), (tmp + ".out").c_str(), tmp.c_str(), pstLocal),
              CFG_INFO_MERGE_GOES_ON);
    CFG_DestroyVsysSaveJob(&save.stVsysJob, pstLocal);
    EXPECT_EQ(save.stVsysJob.pstVsysFile, nullptr);
}

TEST_F(SaveMergeTest, ASaveThatHasNothingToMergeLeavesTheOldFile)
{
    const std::string old = "a\nswitch vsys v5\n old\nreturn\nb\n";
    for (const char *szSection : {"", "#made now\n"}) {
        Prepare("start.cfg", old, szSection);
        EXPECT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_ERR_FILE_INVALIDATA);
        EXPECT_EQ(Merged(), old);
    }
    Prepare("start.cfg", old);
    ASSERT_EQ(CFG_SetNextStartupFile(save.uiLrId, 0, "start.db", pstLocal), CFG_OK);
    EXPECT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_ERR_FILENAME_INVALID);
    // With no startup file chosen, the save becomes the file as it is, first line included. No
    // Prepare comes between, so the refusal above must have left the temporary save in place.
    ASSERT_EQ(CFG_SetNextStartupFile(save.uiLrId, 0, "", pstLocal), CFG_OK);
    EXPECT_EQ(CFG_MergeVsysSaveOver(&save, pstLocal), CFG_OK);
    EXPECT_EQ(Merged(), SECTION);
}

} // namespace
