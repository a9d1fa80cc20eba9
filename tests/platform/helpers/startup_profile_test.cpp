// The startup profile between two starts.
#include "board.h"
#include "platform/system/protected_file.h"

namespace
{

using StartupProfile = HelpersTest;

// A getter that returns 0 without writing leaves "failed" in the text, so the comparison in the
// caller still catches it. No size is handed over: a getter must stay within 128 bytes, end
// included.
std::string Mode(uint32_t (*get)(char *, CFG_LOCAL_DATA *))
{
    char text[128] = "failed";
    EXPECT_EQ(get(text, nullptr), 0u);
    return text;
}

// Each case sets the wanted mode, then reports how the start ended. "data" with final type 6 gives
// "data" for the current and next mode but "cfg" for the mode now in force, so the wish outlives a
// start that went another way.
TEST_F(StartupProfile, NotesWhatWasAskedForAndWhatHappened)
{
    struct {
        const char *next;
        uint32_t finalType;
        const char *now;
    } cases[] = {{"data", 2, "data"}, {"data", 6, "cfg"}, {"cfg", 7, "data"},
                 {"cfg", 5, "cfg"},   {"data", 9, "cfg"}, {"mini-system", 8, "mini-system"}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.now);
        alignas(8) uint8_t context[1472] = {};
        // The update reads the final type at byte 1464, the last aligned word but one of the 1472
        // bytes. The rest stays zero, so that number alone tells the cases apart.
        memcpy(context + 1464, &c.finalType, 4);
        ASSERT_EQ(CFG_SetNextStartupMode(c.next, nullptr), 0u);
        ASSERT_EQ(CFG_UpdateStartupMode(reinterpret_cast<CFG_RESTORE_CTX *>(context), nullptr), 0u);
        EXPECT_EQ(Mode(CFG_GetCurrStartupMode), c.next);
        EXPECT_EQ(Mode(CFG_GetNextStartupMode), c.next);
        EXPECT_EQ(Mode(CFG_GetNowStartupMode), c.now);
    }
    EXPECT_EQ(Mode(CFG_GetCfgStartupPolicy), "normal");
    EXPECT_EQ(CFG_SetCfgStartupPolicy("rollback", nullptr), 0u);
    // A refused word must leave the stored policy as it was, which is why "rollback" is read back
    // after it.
    EXPECT_EQ(CFG_SetCfgStartupPolicy("sometimes", nullptr), INVALID);
    EXPECT_EQ(Mode(CFG_GetCfgStartupPolicy), "rollback");
    ASSERT_EQ(CFG_RefreshStartupModeInfo(nullptr), 0u);
    EXPECT_EQ(Content(folder + "/qebv8/os/runbak/data/qebfile.ini"), Content("data/qebfile.ini"));
}

// The number 0 gets its file first and is read last, so it has to outlive the renaming, filtering
// and deleting of the others.
TEST_F(StartupProfile, SectionsComeAndGoWithVirtualSystems)
{
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "a.cfg", nullptr), 0u);
    for (uint32_t vs : {3, 4, 15})
        ASSERT_EQ(CFG_NewVsStartupKey(vs, "blue", nullptr), 0u);
    ASSERT_EQ(CFG_SetNextStartupFile(0, 4, "b.cfg", nullptr), 0u);

    // It runs every few minutes: an unchanged name must not wear out the disk.
    std::filesystem::last_write_time(Real("data/qebfile.ini"), {});
    // The write time was set to the clock's zero point just before; a rewrite with the same
    // content would still move it and fail the next check.
    ASSERT_EQ(CFG_NewVsStartupKey(4, "blue", nullptr), 0u);
    EXPECT_EQ(std::filesystem::last_write_time(Real("data/qebfile.ini")), std::filesystem::file_time_type());
    ASSERT_EQ(CFG_NewVsStartupKey(4, "green", nullptr), 0u);

    // The list names what stays. 3 and 15 are not in it and vanish, 4 is kept, and 5 has no
    // section at all, which is no error.
    const uint32_t stay[] = {4, 5};
    ASSERT_EQ(CFG_FilterVsFromQebfile(stay, 2, nullptr), 0u);
    std::string profile = Content("data/qebfile.ini");
    EXPECT_EQ(profile.find("VS_3"), profile.npos);
    EXPECT_EQ(profile.find("VS_15"), profile.npos);
    EXPECT_NE(profile.find("green"), profile.npos);
    char name[128];
    // The file was chosen while 4 was still called "blue". A new name must change the section in
    // place and not start an empty one.
    ASSERT_EQ(CFG_GetNextStartupFile(0, 4, name, nullptr), 0u);
    EXPECT_STREQ(name, "b.cfg");

    // Deleting twice succeeds, so a caller can repeat a deletion that was cut short. Number 0 is
    // refused.
    EXPECT_EQ(CFG_DeleteVsStartupKey(4, nullptr), 0u);
    EXPECT_EQ(CFG_DeleteVsStartupKey(4, nullptr), 0u);
    EXPECT_EQ(CFG_DeleteVsStartupKey(0, nullptr), INVALID);
    ASSERT_EQ(CFG_FilterVsFromQebfile(nullptr, 0, nullptr), 0u);
    ASSERT_EQ(CFG_GetNextStartupFile(0, 0, name, nullptr), 0u);
    EXPECT_STREQ(name, "a.cfg");
}

// With no free space left, 99 numbers in turn get a file, and each is read back at once. The
// profile grows with each step, so taking the change must not depend on free disk space.
TEST_F(StartupProfile, TakesChangesOnAFullDisk)
{
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "a.cfg", nullptr), 0u);
    PLT_SetDiskFree(0);
    char name[128] = "";
    for (uint32_t vs = 1; vs < 100; ++vs) {
        const std::string file = std::to_string(vs) + ".cfg";
        ASSERT_EQ(CFG_SetNextStartupFile(0, vs, file.c_str(), nullptr), 0u) << vs;
        ASSERT_EQ(CFG_GetNextStartupFile(0, vs, name, nullptr), 0u);
        EXPECT_EQ(name, file);
    }
    PLT_SetDiskFree(UINT32_MAX);
}

// Another one takes the number or the name of a virtual system that waits for its choice.
TEST_F(StartupProfile, WhoWaitsStepsAsideAndComesBackWithAllItHas)
{
    // The quote inside the name goes through both the folder names and the profile, so neither may
    // break at it.
    const std::string file = "home/VS_re\"d/old.cfg", checkpoint = "data/lr/checkpoint/VS_re\"d/1.mng";
    Put(file, "vlan 3 1\n");
    Put(checkpoint, "a change");
    // A folder set aside ends in a dot and 27 digits, as the rename near the end of this test
    // builds it. This one ends in a dot and 8 digits, so it is an ordinary name and must stay
    // untouched by the moves.
    const std::string similar = "home/VS_re\"d.16777219/its.cfg"; // that one is called so
    Put(similar, "vlan 6 1\n");
    ASSERT_EQ(CFG_NewVsStartupKey(3, "re\"d", nullptr), 0u);
    ASSERT_EQ(CFG_SetNextStartupFile(0, 3, "old.cfg", nullptr), 0u);
    // Protection belongs to what is moved: it is checked again after the file has come back.
    ASSERT_EQ(CMF_ProtectFile(file.c_str()), 0u);
    const struct {
        uint32_t number;
        const char *name;
    } others[] = {{5, "re\"d"}, {3, "green"}};
    // The first newcomer takes the name under number 5, the second takes number 3 under another
    // name. Either clash alone must push the waiting one aside.
    for (const auto &[number, name] : others) {
        SCOPED_TRACE(name);
        // Room is made before the key is written. The other way round, the key for 3 and "green"
        // would just rename the waiting section and hand its startup file to the newcomer.
        ASSERT_EQ(CFG_MakeRoomForVs(number, name, 0, nullptr), 0u);
        ASSERT_EQ(CFG_NewVsStartupKey(number, name, nullptr), 0u);
        EXPECT_FALSE(std::filesystem::exists(Real(file)));
        EXPECT_FALSE(std::filesystem::exists(Real(checkpoint)));
        // The newcomer writes to the very same path, so a return that merely finds a file there
        // would show the wrong content.
        Put(file, "another one's");

        // The fourth argument names who comes back: 3 + PLT_VS_ASIDE is number 3 in its waiting
        // place, while 0 above brings back nobody. The newcomer's file has to give way in the same
        // call.
        ASSERT_EQ(CFG_MakeRoomForVs(3, "re\"d", 3 + PLT_VS_ASIDE, nullptr), 0u);
        EXPECT_EQ(Content(file), "vlan 3 1\n");
        EXPECT_EQ(Content(checkpoint), "a change");
        EXPECT_TRUE(PLT_IsFileProtected(Real(file).c_str()));
        char next[128] = "";
        ASSERT_EQ(CFG_GetNextStartupFile(0, 3, next, nullptr), 0u);
        EXPECT_STREQ(next, "old.cfg");
    }
    EXPECT_EQ(Content(similar), "vlan 6 1\n");
    ASSERT_EQ(CFG_DeleteVsStartupKey(3, nullptr), 0u); // the power fails behind that, and somebody makes a new one
    // The key is gone but the folders still lie there. Making room has to clear them by name, or
    // the new system would inherit the old one's files.
    ASSERT_EQ(CFG_MakeRoomForVs(3, "re\"d", 0, nullptr), 0u);
    EXPECT_FALSE(std::filesystem::exists(Real(file)));
    ASSERT_EQ(CFG_NewVsStartupKey(3, "re\"d", nullptr), 0u);
    Put(file, "its own");
    // The power fails behind the first folder.
    std::filesystem::rename(Real("home/VS_re\"d"), Real("home/VS_re\"d." + std::string(19, '0') + "16777219"));
    // The home folder already carries the waiting suffix while the profile still lists 3 under its
    // plain number. Ending the moves settles this by putting the folder back.
    ASSERT_EQ(CFG_EndMovesOfVs(nullptr), 0u);
    EXPECT_EQ(Content(file), "its own");
}

// Mode 1 finds "blue" alone. Mode 2 finds nothing although the last value of "green" is 2, so that
// value is not the mode.
TEST_F(StartupProfile, KnowsVirtualSystemsOfAMode)
{
    Insert(0x0814065A, 3, 1, 0, "blue", 1);
    Insert(0x0814065A, 4, 0, 0, "green", 2);
    CFG_VR_MIRROR_REC *list = nullptr;
    uint32_t number = 0;
    ASSERT_EQ(CFG_GetAllVrRecByModeFromMirrorTbl(NONE, rdb, 1, &number, &list, nullptr), 0u);
    ASSERT_EQ(number, 1u);
    EXPECT_EQ(list->uiVsId, 3u);
    EXPECT_STREQ(list->acName, "blue");
    // The list belongs to the caller, who releases it with free. The pointer still holds the old
    // address afterwards, so the failing call below must set it to null or a second free would
    // follow.
    free(list);
    EXPECT_EQ(CFG_GetAllVrRecByModeFromMirrorTbl(NONE, rdb, 2, &number, &list, nullptr), NOT_FOUND);
    EXPECT_EQ(list, nullptr);
}

TEST_F(StartupProfile, NamesAndJudgesStartupFiles)
{
    AddVs(3, 1, "blue");
    EXPECT_STREQ(CFG_DefStartupNameGet(0, nullptr), "qebcfg.zip");
    const CMF_DB_FIELDS startup{1, {6}};
    char name[64] = "own.dat";
    CMF_DB_RECBUF value{sizeof name, 1, sizeof name, sizeof name, reinterpret_cast<uint8_t *>(name)};
    uint16_t table = CMF_GetTabIdByClassId(0x18141C74);
    ASSERT_EQ(CMF_TPC_UpdateRec(NONE, rdb, table, nullptr, &startup, &value), 0u);
    EXPECT_STREQ(CFG_DefStartupNameGet(0, nullptr), "own.dat");
    EXPECT_STREQ(CFG_DefStartupNameGet(3, nullptr), "qebcfg.zip"); // it cannot start from a database

    // The start value 9 is neither answer, so the 0 expected for a.cfg must really be written.
    // Before a file is chosen there is no answer to give and the call says MISSING.
    uint32_t isDat = 9;
    EXPECT_EQ(CFG_NextStartupFileIsDat(0, 0, &isDat, nullptr), MISSING);
    EXPECT_FALSE(CFG_IsBuildrunType_NextStartupFile(0, 0, nullptr));
    Put("home/in/qebcfg.cfg", "sysname a\n");
    Put("home/text.txt", "sysname a\n");
    ASSERT_EQ(KEL_Zip("home/in", "home/dat.zip", 0, 0), 0u);
    ASSERT_EQ(KEL_Zip("home/text.txt", "home/text.zip", 0, 0), 0u);
    // Both archives end in .zip and yet differ: the one with qebcfg.cfg inside is not replayed,
    // the one with text.txt is. So the name alone does not decide. A .db file is neither dat nor
    // replayed.
    struct {
        const char *name;
        bool dat, replay;
    } files[] = {{"a.cfg", false, true},
                 {"a.dat", true, false},
                 {"a.db", false, false},
                 {"dat.zip", false, false},
                 {"text.zip", false, true}};
    for (const auto &file : files) {
        SCOPED_TRACE(file.name);
        ASSERT_EQ(CFG_SetNextStartupFile(0, 0, file.name, nullptr), 0u);
        EXPECT_EQ(CFG_NextStartupFileIsDat(0, 0, &isDat, nullptr), 0u);
        EXPECT_EQ(isDat, file.dat);
        EXPECT_EQ(CFG_IsBuildrunType_NextStartupFile(0, 0, nullptr), file.replay);
    }
}

TEST_F(StartupProfile, BringsBackAndReleasesFiles)
{
    Put("home/a.cfg.cpbak", "old");
    ASSERT_EQ(CFG_GetFileBack("home/a.cfg", 0, nullptr), 0u);
    EXPECT_EQ(Content("home/a.cfg"), "old");
    // With both files present the real one wins: "old" stays and "older" is not taken. The copy
    // counts only when the file itself is missing, and when both are missing the call still
    // succeeds.
    Put("home/a.cfg.cpbak", "older");
    ASSERT_EQ(CFG_GetFileBack("home/a.cfg", 0, nullptr), 0u);
    EXPECT_EQ(Content("home/a.cfg"), "old");
    EXPECT_EQ(CFG_GetFileBack("home/none.cfg", 0, nullptr), 0u);

    EXPECT_EQ(CFG_VsStartupFileUndoProtect(0, nullptr), 0u);
    // The release finds its file through the next startup entry, so that entry has to be set
    // before. The refused deletion shows that the protection was really there.
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "a.cfg", nullptr), 0u);
    ASSERT_EQ(CFG_ProtectFile("home/a.cfg", nullptr), 0u);
    EXPECT_NE(CMF_VFS_DeleteFile("home/a.cfg"), 0u);
    EXPECT_EQ(CFG_VsStartupFileUndoProtect(0, nullptr), 0u);
    EXPECT_EQ(CMF_VFS_DeleteFile("home/a.cfg"), 0u);

    char name[128];
    EXPECT_EQ(CFG_GetStartupFileFromIssuBakAnchor(2, name, nullptr), MISSING);
    // The number 2 in the call becomes the ending of the key "anchor2".
    PLT_SysSet("rpm", "anchor2", "old.paf");
    EXPECT_EQ(CFG_GetStartupFileFromIssuBakAnchor(2, name, nullptr), 0u);
    EXPECT_STREQ(name, "old.paf");
    uint32_t main = 9, backup = 9;
    Put("data/startup_default.conf", "x");
    CFG_IsStartupDefCfgExist(&main, &backup, nullptr);
    EXPECT_EQ(main, 1u);
    EXPECT_EQ(backup, 0u);
}

} // namespace
