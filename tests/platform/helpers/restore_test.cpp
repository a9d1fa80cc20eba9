// Which database may stand in for a startup file. A wrong yes starts the board with an old
// configuration, so most cases here are a no.
#include "board.h"

namespace
{

// Decides from files whether a saved database may replace the replay of a startup text. The
// helpers act as a save: they write a text, put its CRC into the description of the running
// database, store that database and, if wanted, pack both into a dat file. Each test then spoils
// one thing, such as the text, the data model, the archive or the chosen mode, and expects a
// refusal. Further tests cover what files tell about themselves, the step at which restoring
// begins, the removal of old databases, and the notes on who changed and saved.
constexpr char TEXT[] = "!Version = V1.0\n#\nsysname alpha\n";
// Byte offsets into the description of a database, for Word and SetWord. At FIRST_CODE lie two
// words, of which the second takes the CRC of the text.
constexpr size_t FIRST_CODE = 11072, FLOW_ID = 12, MAGIC_ID = 11236;

class Restore : public HelpersTest
{
protected:
    // What a save does: the text's CRC goes into the description, then the database is written.
    void Save(const std::string &text, const std::string &database) const
    {
        // The CRC has to be in the description before the database is stored, as the file holds
        // the description of that moment.
        uint32_t crc = 0;
        ASSERT_EQ(CFG_CalculateFileCRC(text.c_str(), &crc, nullptr), 0u);
        SetWord(FIRST_CODE, 0);
        SetWord(FIRST_CODE + 4, crc);
        ASSERT_EQ(PLT_StoreSave(rdb, database.c_str()), 0u);
    }
    // A folder with text and database, packed as the startup file "home/a.dat".
    void SaveDat() const
    {
        // Both files lie in one folder because PLT_MakeDat packs the folder as a whole. Its
        // intermediate zip must be gone afterwards.
        Put("home/new/qebcfg.cfg", TEXT);
        Save("home/new/qebcfg.cfg", "home/new/config.dat");
        ASSERT_EQ(PLT_MakeDat("home/new", "home/a.dat", 5, 0xABCD), 0u);
        EXPECT_FALSE(Exists("home/a.dat.zip"));
    }
    size_t TemporaryFolders() const
    {
        // Counts entries so that a test can compare before and after and notice folders left
        // behind.
        char board[256];
        EXPECT_EQ(CMF_GetTmpDirByBoard(board, sizeof board), 0u);
        return std::distance(std::filesystem::directory_iterator(Real(board)), {});
    }
};

TEST_F(Restore, TakesTheSavedDatabaseOnlyForTheSavedText)
{
    Put("home/a.cfg", TEXT);
    Save("home/a.cfg", "data/app/config.dat");
    char path[256] = "";
    EXPECT_TRUE(CFG_CanUseRelDbStarup(0, 0, "home/a.cfg", path, 1, nullptr));
    EXPECT_TRUE(CFG_CanUsedbStartup(0, 0, "home/a.cfg", path, 1, 1, 0, nullptr));

    // The database is untouched, but the text has grown by a line since the save. Its CRC no
    // longer matches, so the text must be replayed.
    Put("home/a.cfg", std::string(TEXT) + "sysname beta\n");
    // Emptied so that the check below proves that the refusing call has filled it again.
    path[0] = '\0';
    EXPECT_FALSE(CFG_CanUseRelDbStarup(0, 0, "home/a.cfg", path, 1, nullptr));
    EXPECT_TRUE(std::string(path).ends_with("data/app/config.dat")); // told in every case
    EXPECT_FALSE(PLT_DbFits("home/none.cfg", path));

    Put("home/a.cfg", TEXT);
    ASSERT_TRUE(PLT_DbFits("home/a.cfg", path));
    // The text is saved anew and its CRC fits, so the changed word at offset 4 is the only reason
    // for the no. It is put back before the next case.
    SetWord(4, Word(4) + 1); // another data model
    Save("home/a.cfg", "data/app/config.dat");
    EXPECT_FALSE(PLT_DbFits("home/a.cfg", path));
    SetWord(4, Word(4) - 1);
    // A CRC of 0 means that no text was written with the database, so it can stand in for none.
    SetWord(FIRST_CODE + 4, 0); // a save that wrote no text
    ASSERT_EQ(PLT_StoreSave(rdb, path), 0u);
    EXPECT_FALSE(PLT_DbFits("home/a.cfg", path));
    Put("data/app/config.dat", "");
    EXPECT_FALSE(PLT_DbFits("home/a.cfg", path));
}

TEST_F(Restore, UnpacksDatFilesAndReplaysAnEditedText)
{
    SaveDat();
    // The dat file can be given as the text itself; the comparison then uses the text inside it.
    EXPECT_TRUE(PLT_DbFits("home/a.dat", "home/new/config.dat"));
    char text[256], database[256];
    uint32_t type = 9;
    ASSERT_EQ(CFG_PrepareDatFileRestore("home/a.dat", text, database, &type, nullptr), 0u);
    EXPECT_EQ(type, 0u);
    EXPECT_EQ(Content(text), TEXT);
    EXPECT_TRUE(CFG_CanUseDatDbStarup(0, 0, database, nullptr));
    // The database still fits, but the operator's choice of "cfg" rules it out. The mode returns
    // to "data" before the text is edited, so that the next no has only the edit as its cause.
    ASSERT_EQ(CFG_SetNextStartupMode("cfg", nullptr), 0u);
    EXPECT_FALSE(CFG_CanUseDatDbStarup(0, 0, database, nullptr));
    ASSERT_EQ(CFG_SetNextStartupMode("data", nullptr), 0u);
    // The call below receives only the path of the database, yet must notice that the unpacked
    // text has changed.
    Put(text, "sysname beta\n");
    EXPECT_FALSE(CFG_CanUseDatDbStarup(0, 0, database, nullptr));

    // Each call has a folder of its own, which the caller deletes.
    char text2[256], database2[256];
    ASSERT_EQ(CFG_PrepareDatFileRestore("home/a.dat", text2, database2, nullptr, nullptr), 0u);
    EXPECT_STRNE(database, database2);
    EXPECT_EQ(Content(text2), TEXT);

    // The new archive has no database but an ini file that names the kind of restore; MIXINI is
    // read as 2, where the archive without an ini file gave 0.
    std::filesystem::remove(Real("home/new/config.dat"));
    Put("home/new/qebrestore.ini", "[retore type information]\nrestore_type=\"MIXINI\"\n");
    ASSERT_EQ(PLT_MakeDat("home/new", "home/b.dat", 5, 0xABCD), 0u);
    EXPECT_EQ(CFG_GetRestoreTypeFromIniOfDatFile("home/b.dat", &type, nullptr), 0u);
    EXPECT_EQ(type, 2u);
    ASSERT_EQ(CFG_PrepareDatFileRestore("home/b.dat", text, database, &type, nullptr), 0u);
    EXPECT_EQ(type, 2u);
    // The path is given although the archive holds no such database.
    EXPECT_TRUE(std::string(database).ends_with("/qebcfg.db")); // callers find the folder by it
    EXPECT_FALSE(CFG_CanUseDatDbStarup(0, 0, database, nullptr));
}

TEST_F(Restore, LeavesNothingOfAnUnusableArchive)
{
    Put("home/other/readme", "x");
    ASSERT_EQ(KEL_Zip("home/other", "home/other.zip", 0, 0), 0u);
    SaveDat();
    // The four files are a proper archive without a configuration, a dat file cut after 300 bytes,
    // plain text under the name of an archive, and a file that does not exist.
    Put("home/cut.dat", Content("home/a.dat").substr(0, 300));
    Put("home/text.dat", TEXT);
    char text[256], database[256];
    // Taken after all files are made, so that only the calls in the loop can change the count.
    size_t before = TemporaryFolders();
    for (const char *file : {"home/other.zip", "home/cut.dat", "home/text.dat", "home/none.dat"}) {
        SCOPED_TRACE(file);
        // Filled beforehand, so an empty string afterwards shows that the failing call cleared
        // both paths.
        text[0] = database[0] = 'x';
        EXPECT_EQ(CFG_PrepareDatFileRestore(file, text, database, nullptr, nullptr), UNUSABLE);
        EXPECT_STREQ(text, "");
        EXPECT_STREQ(database, "");
    }
    // A failed call returns no path, so the caller could not delete the folder; the call must do
    // it itself.
    EXPECT_EQ(TemporaryFolders(), before);
    uint32_t type = 9;
    // Here a file that is no archive counts as one without an ini file: success with type 0. Only
    // a missing file is an error.
    EXPECT_EQ(CFG_GetIniFromConfigDatFile("home/text.dat", &type), 0u);
    EXPECT_EQ(type, 0u);
    EXPECT_EQ(CFG_GetIniFromConfigDatFile("home/none.dat", &type), MISSING);
}

TEST_F(Restore, ReadsWhatFilesSayOfThemselves)
{
    // Must be set before SaveDat, which stores the description inside the archive.
    SetWord(FLOW_ID, 77);
    SetWord(MAGIC_ID, 88);
    SaveDat();
    ASSERT_EQ(KEL_Zip("home/new", "home/plain.zip", 0, 0), 0u);
    struct {
        const char *file;
        // A dat file answers with the 5 and 0xABCD given to PLT_MakeDat. A database, alone or in a
        // plain zip, answers with the 77 and 88 from its description.
        uint32_t ret, base, code;
    } cases[] = {{"home/a.dat", 0, 5, 0xABCD},
                 {"home/new/config.dat", 0, 77, 88},
                 {"home/plain.zip", 0, 77, 88},
                 {"home/new/qebcfg.cfg", UNUSABLE, 0, 0},
                 {"home/none.dat", MISSING, 0, 0}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.file);
        // Both start at 9, which shows that failing calls set them to 0.
        uint32_t base = 9, code = 9;
        EXPECT_EQ(CFG_GetVerifyInfoFromFile(c.file, &base, &code, nullptr), c.ret);
        EXPECT_EQ(base, c.base);
        EXPECT_EQ(code, c.code);
    }
    void *description = nullptr;
    ASSERT_EQ(CFG_GetDBDesFromDBFilePath("home/a.dat", &description, nullptr), 0u);
    EXPECT_EQ(model::Load<uint32_t>(static_cast<uint8_t *>(description) + FLOW_ID), 77u);
    // The description is allocated for the caller.
    free(description);
    std::vector<uint8_t> own(15572);
    // Under its new name the database must be found only when asked for by that name; config.dat
    // is no longer in the new archive.
    std::filesystem::rename(Real("home/new/config.dat"), Real("home/new/device.dat"));
    ASSERT_EQ(KEL_Zip("home/new", "home/device.zip", 0, 0), 0u);
    EXPECT_NE(CFG_GetDBPrivInfoOfRelDB("home/device.zip", "config.dat", own.data()), 0u);
    ASSERT_EQ(CFG_GetDBPrivInfoOfRelDB("home/device.zip", "device.dat", own.data()), 0u);
    EXPECT_EQ(model::Load<uint32_t>(&own[FLOW_ID]), 77u);

    std::string version = RPM_GetQebVersion();
    char loaded[241] = "";
    ASSERT_EQ(CMF_GetMasterDbVersionByDBId(master, loaded), 0u);
    // Version and model both stand before the line with #, and the version line ends with a
    // carriage return, which must not spoil the comparison.
    Put("home/v.cfg", "#CfgFileCrc:0123\n!Version = " + version + "\r\n!Model = " + loaded + "\n#\n");
    // The version is wrong, and the right model comes only after the line with #, where it must
    // not count.
    Put("home/w.cfg", "!Version = other\n#\n!Model = " + std::string(loaded) + "\n");
    uint32_t match = 9;
    EXPECT_EQ(CFG_StartFileVersionIsMatch("home/v.cfg", nullptr, &match), 0u);
    EXPECT_EQ(match, 1u);
    EXPECT_TRUE(CFG_StartFileVersionIsMatchDRM("home/v.cfg"));
    EXPECT_EQ(CFG_StartFileVersionIsMatch("home/w.cfg", nullptr, &match), 0u);
    EXPECT_EQ(match, 0u);
    EXPECT_FALSE(CFG_StartFileVersionIsMatchDRM("home/w.cfg")); // behind the head, somebody's text
    // For an archive only the return value is checked; match still holds the result of an earlier
    // call.
    EXPECT_EQ(CFG_StartFileVersionIsMatch("home/device.zip", nullptr, &match), 0u);
    EXPECT_EQ(CFG_StartFileVersionIsMatch("home/none.cfg", nullptr, &match), UNUSABLE);
}

TEST_F(Restore, StartsTheChainWhereTheOperatorOrTheProductWants)
{
    // The same bytes are seen as the head here and as CFG_LOCAL_DATA by the call below, hence the
    // explicit alignment.
    alignas(8) uint8_t local[64] = {};
    auto *head = reinterpret_cast<PLT_LOCAL_HEAD *>(local);
    struct {
        const char *file, *mode;
        // Mode "cfg" or "mini-system" skips to row 4, and so does policy 2 even with mode "data".
        // Policy 1 leaves the start at row 0. A .db file starts at row 0 despite both "cfg" and
        // policy 2.
        uint32_t policy, row;
    } cases[] = {{"a.cfg", "data", 0, 0}, {"a.cfg", "cfg", 0, 4},  {"a.dat", "mini-system", 0, 4},
                 {"a.zip", "data", 2, 4}, {"a.zip", "data", 1, 0}, {"a.db", "cfg", 2, 0}};
    for (const auto &c : cases) {
        SCOPED_TRACE(std::string(c.file) + c.mode);
        head->uiPdtRestorePolicy = c.policy;
        // File and mode are stored settings, so every round sets both and does not depend on the
        // row before.
        ASSERT_EQ(CFG_SetNextStartupFile(0, 0, c.file, nullptr), 0u);
        ASSERT_EQ(CFG_SetNextStartupMode(c.mode, nullptr), 0u);
        EXPECT_EQ(CFG_PreProcRestorePolicy(0, reinterpret_cast<CFG_LOCAL_DATA *>(local)), c.row);
    }
    EXPECT_STREQ(CFG_GetRestoreTypeStrByPriority(7), "RESTORE_FROM_DEVICEDB");
    EXPECT_STREQ(CFG_GetRestoreTypeStrByPriority(10), "RESTORE_FROM_INVALID");
}

TEST_F(Restore, GivesUpTheOldestApplicationDatabases)
{
    using namespace std::chrono_literals;
    const char *files[] = {"data/app/appconf_2", "data/app/appconf_9", "data/app/appconf_1", "data/app/config.dat"};
    // Every file is one hour younger than the one before, so appconf_2 is the oldest. The order of
    // the names differs on purpose: going by name would give up appconf_1 first.
    auto time = std::filesystem::file_time_type::clock::now() - 100h;
    for (const char *file : files) {
        Put(file, std::string(100, 'x'));
        std::filesystem::last_write_time(Real(file), time += 1h);
    }
    EXPECT_EQ(CFG_DoAppdbAging(0, nullptr), 0u);
    EXPECT_TRUE(Exists(files[0]));
    // Each file has 100 bytes. The first frees too little for 150, the second makes it 200, and
    // there the removal must stop.
    EXPECT_EQ(CFG_DoAppdbAging(150, nullptr), 0u);
    EXPECT_FALSE(Exists(files[0]) || Exists(files[1]));
    EXPECT_TRUE(Exists(files[2]));
    // Only the 100 bytes of appconf_1 are left to give, so 150 cannot be reached and the call
    // fails. It must not take config.dat to make up the rest.
    EXPECT_EQ(CFG_DoAppdbAging(150, nullptr), 0x80190045u);
    EXPECT_TRUE(Exists(files[3]));
}

TEST_F(Restore, KeepsWhoChangedAndSaved)
{
    // The user is everything after the time, blanks included, but without the line end.
    constexpr char CHANGED[] = "!Changed = 2026-01-02 03:04:05.678 admin the 2nd\r\n";
    CFG_EXTRA_INFO info{}, before;
    ASSERT_EQ(CFG_ParseExtraInfo(CHANGED, &info, nullptr), 0u);
    // Parsed into the same structure: each line fills its own half and keeps the other.
    ASSERT_EQ(CFG_ParseExtraInfo("!Saved = 2026-01-03 00:00:00.000 bob", &info, nullptr), 0u);
    const QEB_SYSTIME changed = info.stChange;
    EXPECT_EQ(changed.usYear, 2026);
    // The weekday is not in the text but worked out from the date; 2 January 2026 is a Friday.
    EXPECT_EQ(changed.ucWeek, 5);
    EXPECT_EQ(changed.uiMillSec, 678u);
    EXPECT_STREQ(info.acChangeUser, "admin the 2nd");
    EXPECT_STREQ(info.acSaveUser, "bob");

    before = info;
    // A name of 256 characters is refused, not cut.
    const std::string longName = "!Saved = 2026-01-03 00:00:00.000 " + std::string(256, 'x');
    // In turn: a day that does not exist, no milliseconds, a sign in the hour, no blank before the
    // user, nothing after the equals sign, and the name that is too long.
    for (const char *line : {"!Changed = 2026-02-30 03:04:05.678 a", "!Changed = 2026-01-02 03:04:05 a",
                             "!Changed = 2026-01-02 +3:04:05.678 a", "!Changed = 2026-01-02 03:04:05.678a",
                             "!Saved = ", longName.c_str()}) {
        SCOPED_TRACE(line);
        EXPECT_EQ(CFG_ParseExtraInfo(line, &info, nullptr), UNUSABLE);
        // Compared byte by byte, so a line that fails late must not have stored its first parts
        // already.
        EXPECT_EQ(memcmp(&info, &before, sizeof info), 0);
    }
    // A line of another kind is no error.
    EXPECT_EQ(CFG_ParseExtraInfo("sysname alpha", &info, nullptr), 0u);

    // Two virtual systems: the first shares the logical system's entry, the second has its own.
    constexpr size_t ENTRIES = 268, ENTRY = 540;
    // Fills the table of 20 entries: the first belongs to system 0, the next 18 to systems 101 to
    // 118, and the last is free. So exactly one more system finds room.
    for (size_t i = 0; i < 20; ++i)
        SetWord(ENTRIES + i * ENTRY, i == 0 ? 0 : i < 19 ? 100 + static_cast<uint32_t>(i) : NONE);
    AddVs(3, 0, "blue");
    AddVs(4, 1, "green");
    AddVs(5, 1, "red");
    ASSERT_EQ(CFG_SetCfgExtraInfo2RDBDes(0, 3, &info, 1, nullptr), 0u);
    ASSERT_EQ(CFG_SetCfgExtraInfo2RDBDes(0, 4, &info, 1, nullptr), 0u);
    // Joins the owner and the low half of the next word, the year, into one check: owner 0 and
    // year 2026 give 2026.
    EXPECT_EQ(Word(ENTRIES) << 16 | (Word(ENTRIES + 4) & 0xFFFF), 2026u);
    EXPECT_EQ(Word(ENTRIES + 19 * ENTRY), 4u);
    // System 4 has taken the last free entry, so system 5, which needs its own, is refused.
    EXPECT_EQ(CFG_SetCfgExtraInfo2RDBDes(0, 5, &info, 1, nullptr), INVALID);

    CFG_SESSION_CB *session = AddSession(7);
    strcpy(session->aucCurUserName, "carol");
    // Takes the user of session 7 as the one who changed and leaves the one who saved as parsed
    // above.
    ASSERT_EQ(CFG_MakeCfgExtraInfo(0, 4, 7, 1, &info, nullptr), 0u);
    EXPECT_STREQ(info.acChangeUser, "carol");
    EXPECT_STREQ(info.acSaveUser, "bob");
    EXPECT_EQ(CFG_MakeCfgExtraInfo(0, 4, 8, 1, &info, nullptr), 0x00800217u);
}

TEST(Label, EndsWithItsLine)
{
    // A label must open the text, hold at least one character and close before the line ends. In
    // "<ab>  sysname" the label is 4 long with its brackets, the name 2, and 2 blanks follow.
    struct {
        const char *text;
        uint32_t label, name, blanks;
    } cases[] = {{"<ab>  sysname", 4, 2, 2}, {"<ab>", 4, 2, 0}, {"<ab\n>", 0, 0, 0}, {"<ab", 0, 0, 0},
                 {"<>x", 0, 0, 0},           {"x<a>", 0, 0, 0}, {"", 0, 0, 0}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.text);
        // The outputs start at 9 because a text without a label is still a success and must set
        // all three to 0.
        uint32_t label = 9, name = 9, blanks = 9;
        EXPECT_EQ(DIFF_GetDiffLabelInfoEx(c.text, &label, &name, &blanks), 0u);
        EXPECT_EQ(label, c.label);
        EXPECT_EQ(name, c.name);
        EXPECT_EQ(blanks, c.blanks);
    }
}

} // namespace
