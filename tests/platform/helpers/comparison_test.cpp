// Whether a configuration is the same: as saved, and as on the other board. And what is configured
// for displays and packet traces.
#include "board.h"

namespace
{

using Comparison = HelpersTest;

// Compares the running configuration with what was saved and with what another board may ask for,
// and reads back settings for displays and packet traces. The comparisons rest on identifiers in
// the depository, on startup records and on increment files that commits leave behind. The tests
// on traces insert objects into the running database and read them through the CFG_Pkt functions.
// Whatever a test opens beyond the fixture, such as a further database, the index or the
// difference store, it closes itself.
TEST_F(Comparison, AsSavedOnlyWithFileRecordAndNumber)
{
    // Asked again after each step, so that every expectation shows the effect of one more
    // condition: startup file named, file present, record present, number equal.
    auto same = [] { return CFG_VsConfigIsSame2NextStartup(0, 0, nullptr); };
    ASSERT_EQ(DEP_VsConfigIDSet(0, 0, 42), 0u);
    EXPECT_FALSE(same());
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "a.cfg", nullptr), 0u);
    EXPECT_FALSE(same());
    Put("home/a.cfg", "x");
    EXPECT_FALSE(same());

    // The component's table of startup files.
    CMF_DB_FIELDDEF fields[] = {{"ls", 0, 11, 4},     {"vs", 0, 11, 4},  {"name", 0, 7, 127},
                                {"config", 0, 11, 4}, {"crc", 0, 11, 4}, {"user", 0, 11, 4}};
    CMF_DB_TBLDEF definition{"StpTBL", 0, 0, 0, 6, 0, fields, nullptr, 0};
    struct {
        uint32_t ls, vs;
        char name[128];
        uint32_t config, crc, user;
    } record{0, 0, "a.cfg", 42, 0, 0};
    uint32_t own = NONE;
    uint16_t table = 0;
    ASSERT_EQ(CMF_TPC_CreateDB("cfgdb1", "", nullptr, nullptr), 0u);
    ASSERT_EQ(CMF_TPC_OpenDB("", "cfgdb1", &own), 0u);
    ASSERT_EQ(CMF_TPC_CreateTbl(own, &definition, &table), 0u);
    ASSERT_EQ(PLT_StoreInsert(NONE, own, table, &record, sizeof record), 0u);
    EXPECT_TRUE(same());
    // File and record are still right; only the number has moved from 42 to 43, and that alone
    // makes the answer no.
    ASSERT_EQ(DEP_VsConfigIDSet(0, 0, 43), 0u);
    EXPECT_FALSE(same());
    // The fixture does not know this database, so it has to be dropped here.
    CMF_TPC_DropDB("cfgdb1", 1);

    ASSERT_EQ(DEP_VsLastLsConfigIDSet(0, 0, 10), 0u);
    EXPECT_TRUE(CFG_VsConfigIsSame2ConfigPoint(0, 0, 10, nullptr));
    EXPECT_FALSE(CFG_VsConfigIsSame2ConfigPoint(0, 0, 9, nullptr));
}

TEST_F(Comparison, FindsTheFileOfAPoint)
{
    // Points must be permitted, the index restored and the difference store started before the
    // first commit below, which relies on all three.
    DEP_SetCanSaveConfigPointFlag(1, nullptr);
    ASSERT_EQ(MIM_LIB_IdxRestoreFromDB(rdb, nullptr), 0u);
    ASSERT_EQ(CMF_DBDiff_Init(0, 0, nullptr), 0u);
    CFG_SESSION_CB *session = AddSession(7);
    session->uiRunningConfigDataID = rdb;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(0x18141C73);
    uint32_t numbers[2];
    // Two commits, each with another value in field 1, so each leaves a difference of its own. The
    // point is created before the commit, while the candidate database still holds the change.
    for (uint32_t i = 0; i < 2; ++i) {
        ASSERT_EQ(CMF_TPC_BeginCDB(rdb, &session->uiCandidateConfigDataID), 0u);
        model::NewRow row(*info);
        row.SetNumber(1, 50 + i);
        ASSERT_EQ(PLT_StoreInsert(session->uiCandidateConfigDataID, rdb, info->usTblId, row.Bytes().data(),
                                  static_cast<uint32_t>(row.Bytes().size())),
                  0u);
        ASSERT_EQ(CMF_CreateConfigPoint(session->uiCandidateConfigDataID, rdb, 7, nullptr), 0u);
        ASSERT_EQ(CMF_TPC_CommitCDBEx(rdb, session->uiCandidateConfigDataID), 0u);
        numbers[i] = CMF_DBDiff_GetLastPoint(0, nullptr);
        // Moves the number in the description on by two, so the second point does not follow the
        // first directly.
        SetWord(12, numbers[i] + 2); // other numbers are used between two commits
    }
    ASSERT_GT(numbers[1], numbers[0] + 1);

    char name[128], again[128];
    uint32_t last = 0, length = 0, crc = 0, size = 0;
    // The first number lies in the gap between the commits and belongs to no commit. It must lead
    // to the second increment just as the exact number does.
    for (uint32_t point : {numbers[0] + 1, numbers[1]}) {
        ASSERT_EQ(CFG_MsVerify_GetIncrementInfo(point, &last, &length, name), 0u);
        EXPECT_EQ(last, numbers[1]);
        EXPECT_GT(length, 0u);
        ASSERT_EQ(CFG_MsVerify_GetIncreFileCrc(point, last, again, &size, &crc, nullptr), 0u);
        EXPECT_STREQ(name, again);
        EXPECT_EQ(size, length);
        uint32_t real = 0;
        // Calculated from the file itself, so a code that was merely stored and no longer fits
        // would show.
        ASSERT_EQ(CFG_CalculateFileCRCCode((std::string("data/box/") + name).c_str(), &real, nullptr), 0u);
        EXPECT_EQ(crc, real);
    }
    // Zero and a number behind the last point have no increment.
    for (uint32_t point : {0u, numbers[1] + 1})
        EXPECT_EQ(CFG_MsVerify_GetIncrementInfo(point, &last, &length, name), 0x008015C4u);
    // Starting from the first commit's own number the range takes in both commits, and no single
    // file is given for it.
    EXPECT_EQ(CFG_MsVerify_GetIncreFileCrc(numbers[0], numbers[1], again, &size, &crc, nullptr), 0x008015C4u);

    // Removing the newest point makes the one before it the last again.
    EXPECT_EQ(CFG_DeleteLastConfigPoint(0, 0, nullptr), 0u);
    EXPECT_EQ(CMF_DBDiff_GetLastPoint(0, nullptr), numbers[0]);
    // The management file is asked for only after the base has been updated; its name is fixed,
    // unlike those of the increments.
    ASSERT_EQ(CMF_DBDiff_UpdateBaseID(0, 0, "test", nullptr), 0u);
    ASSERT_EQ(CFG_MsVerify_GetMngIncreFileCrc(name, &length, &crc), 0u);
    EXPECT_STREQ(name, "cfgdiff_mng.dat");
    DEP_DeleteSession(7);
    CMF_DBDiff_Destroy(0);
    MIM_LIB_IdxDestruct();
}

TEST_F(Comparison, LeavesTemporaryTablesAndSecretsOut)
{
    const uint16_t servers = CMF_GetTabIdByClassId(0x08150F03);
    EXPECT_FALSE(CFG_MsVerify_IsBlackTable(servers, nullptr));
    // The same table changes its answer once it is marked temporary, so the mark decides and not
    // the class. An unknown table is compared like a normal one.
    ASSERT_EQ(PLT_SetTblTemporary(rdb, servers), 0u);
    EXPECT_TRUE(CFG_MsVerify_IsBlackTable(servers, nullptr));
    EXPECT_FALSE(CFG_MsVerify_IsBlackTable(9999, nullptr));

    EXPECT_TRUE(CFG_IsPassWordTypeByCid(0x08150F03, nullptr));
    EXPECT_FALSE(CFG_IsPassWordTypeByCid(0x0D30002B, nullptr));
    EXPECT_TRUE(CFG_IsPassWordTypeByCid(0x12345678, nullptr)); // unknown: hidden
    // Of fields 0 to 9 only field 4 is treated as a password; 10 and 11 are as well.
    for (uint32_t field = 0; field < 12; ++field)
        EXPECT_EQ(CFG_IsPassWordTypeByCidFid(0, 0x08150F03, field, nullptr), field == 4 || field >= 10) << field;
}

TEST_F(Comparison, ReadsPacketTraces)
{
    // Starts at 9 to prove that an empty result really writes 0.
    uint32_t number = 9, *handles = nullptr;
    uint16_t *sessions = nullptr;
    ASSERT_EQ(CFG_PktGetAllTrcHandle(&number, &handles, nullptr), 0u);
    EXPECT_EQ(number, 0u);
    EXPECT_EQ(handles, nullptr);

    // Session 7 owns two handles and a filter, session 9 one handle, session 8 only a filter.
    for (uint32_t handle : {12, 11, 13})
        Insert(0x0D380505, 0, handle, 1, 0, 60);
    // The first value is the handle, the sixth the session that owns it and the seventh the output
    // file.
    Insert(0x0D380506, 12, 1, 0, 0, 1, 7, "");
    Insert(0x0D380506, 11, 0, 1, 0, 0, 7, "trace.txt");
    Insert(0x0D380506, 13, 1, 0, 0, 0, 9, "");
    // The first value is the session. The others all differ, so a field read from the wrong place
    // would be noticed; the last one, 8, is checked as ucDir2.
    Insert(0x0D380508, 7, 1, 2, 3, 4, 5, 6, 7, 8);
    Insert(0x0D380508, 8, 0, 0, 0, 0, 0, 0, 0, 0);

    ASSERT_EQ(CFG_PktGetAllTrcHandle(&number, &handles, nullptr), 0u);
    EXPECT_EQ(std::vector<uint32_t>(handles, handles + number), (std::vector<uint32_t>{11, 12, 13}));
    free(handles);
    ASSERT_EQ(CFG_PktGetAllTrcHandleBySession(7, &number, &handles, nullptr), 0u);
    EXPECT_EQ(std::vector<uint32_t>(handles, handles + number), (std::vector<uint32_t>{11, 12}));
    free(handles);
    // Sessions come from handles and filters together, each once: 7 has both, 8 only a filter and
    // 9 only a handle.
    ASSERT_EQ(CFG_PktGetAllTrcSessionIDList(&number, &sessions, nullptr), 0u);
    EXPECT_EQ(std::vector<uint16_t>(sessions, sessions + number), (std::vector<uint16_t>{7, 8, 9}));
    free(sessions);

    CFG_PKT_OUTCTRL output;
    CFG_PKT_FILTER filter;
    CFG_PKT_HANDLE handle;
    ASSERT_EQ(CFG_PktGetTrcOutCtrl(11, &output, nullptr), 0u);
    EXPECT_STREQ(output.acOutputFile, "trace.txt");
    EXPECT_EQ(output.ucFileType, 1);
    // Filters belong to sessions, so handle 11 finds the one of session 7. Handle 13 belongs to
    // session 9, which has none.
    ASSERT_EQ(CFG_PktGetTrcOutFilter(11, &filter, nullptr), 0u);
    EXPECT_EQ(filter.ucDir2, 8);
    EXPECT_EQ(CFG_PktGetTrcOutFilter(13, &filter, nullptr), NOT_FOUND);
    EXPECT_TRUE(CFG_PktIsExsitTrcOutFilter(8, nullptr));
    EXPECT_FALSE(CFG_PktIsExsitTrcOutFilter(9, nullptr));

    // Only the state may change; the 60 given at insertion must still be there as the timeout.
    ASSERT_EQ(CFG_PktSetTrcHandleState(12, 3, nullptr), 0u);
    ASSERT_EQ(CFG_PktGetTrcHandle(12, &handle, nullptr), 0u);
    EXPECT_EQ(uint32_t(handle.uiState), 3u);
    EXPECT_EQ(uint32_t(handle.uiTimeOut), 60u);
    EXPECT_EQ(CFG_PktSetTrcHandleState(14, 3, nullptr), NOT_FOUND);
}

TEST_F(Comparison, FoldersOfCheckpointsFollowTheVirtualSystem)
{
    // System 3 has mode 1 and gets folders with its name. System 4 has mode 0 and shares those of
    // system 0, so its name appears in no path.
    AddVs(3, 1, "blue");
    AddVs(4, 0, "green");
    char path[256];
    struct {
        uint32_t vs;
        const char *checkpoint, *management;
    } cases[] = {{0, "home/$_checkpoint/1.chk", "data/lr/checkpoint/1.chk"},
                 {3, "home/VS_blue/$_checkpoint/1.chk", "data/lr/checkpoint/VS_blue/1.chk"},
                 {4, "home/$_checkpoint/1.chk", "data/lr/checkpoint/1.chk"}};
    ASSERT_EQ(CFG_MakeAllCkpDirReady(nullptr), 0u);
    for (const auto &c : cases) {
        ASSERT_EQ(CFG_GetCkpFileRelPath(c.vs, "1.chk", path, nullptr), 0u);
        EXPECT_STREQ(path, c.checkpoint);
        ASSERT_EQ(CFG_GetMngCkpFileRelPath(c.vs, "1.chk", path, nullptr), 0u);
        EXPECT_STREQ(path, c.management);
        Put(c.checkpoint, "kept");
    }
    // Making the folder ready a second time must not empty it.
    ASSERT_EQ(CFG_MakeCkpDirReady(3, nullptr), 0u);
    EXPECT_EQ(Content("home/VS_blue/$_checkpoint/1.chk"), "kept");
    EXPECT_TRUE(Exists("data/lr/checkpoint/VS_blue"));
}

} // namespace
