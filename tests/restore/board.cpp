/*
 * Hosts the component on a board whose files lie in a temporary folder, and lets tests start it,
 * stop it and change its data. SetUp makes the folder and its data; Start hands Construct and
 * Destruct to the platform, and Construct allocates the local data, publishes it in g_pstCfgThis
 * and runs the restore steps. A start stops the board first but leaves the folder alone, so the
 * next one meets what the last one saved. The helpers for ports and values work on the running
 * database through g_pstCfgThis and need a successful Start; SetPolicy changes a stored file
 * instead.
 */
#include "board.h"

#include <filesystem>
#include <fstream>
#include <iterator>

#include "debug/alarm/active_alarm.h"
#include "frame/entry/construct.h"
#include "frame/queue/queue.h"
#include "platform/database/cfgdb/board_data.h"
#include "platform/database/store.h"
#include "restore/database/own_database.h"
#include "restore/domain.h"
#include "restore/driver.h"
#include "restore/early_policy.h"
#include "tests/fixture/agents.h"
#include "tests/fixture/paths.h"

namespace
{

constexpr uint32_t CID = 0x80CB0101;
constexpr uint32_t PORT_TABLE = 0x1F01;

// Construct has a fixed signature without room for a test's function, so Start leaves it here just
// before hosting and takes it away afterwards.
std::function<void(CFG_LOCAL_DATA *)> lookAfterFailure;

uint32_t Restore(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    // The later steps get little more than pstLocal, so the component's identity has to be in it
    // before they run. The first step with a result other than 0 ends the restore, and that result
    // is what Start returns.
    pstLocal->ThisPid = uiPid;
    pstLocal->ThisCid = uiCid;
    pstLocal->uiVsMode = UINT32_MAX;
    pstLocal->stBackupCb.PromtPrimarySession = CFG_SESSION_NONE;
    QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &pstLocal->uiLrID);
    if (uint32_t uiRet = KEL_HandleInitializeByCid(uiCid, &pstLocal->CompHandle))
        return uiRet;
    if (uint32_t uiRet = RestoreDatabases(uiCid, pstLocal))
        return uiRet;
    return CFG_InitBaseInfo(pstLocal);
}

uint32_t Destruct(CFG_LOCAL_DATA *pstLocal)
{
    // Also runs after a restore that broke off, so each step here can meet a component on which
    // its counterpart never ran.
    CFG_DropAllRDB(pstLocal);
    CFG_DestoryAllVrCB(pstLocal);
    CFG_DestoryQueueList(pstLocal);
    CFG_ActiveAlarmListFree(pstLocal);
    DEP_Destroy();
    CFG_DestroyCfgDB(pstLocal);
    CFG_DropMasterDB(pstLocal);
    MIM_LIB_IdxDestruct();
    CMF_DBDiff_Destroy(0);
    MIM_LIB_Destroy(pstLocal);
    CFG_TimerUnRegisteAll(pstLocal);
    // Start reads this pointer after hosting: null is how it learns that no component stands.
    g_pstCfgThis = nullptr;
    return CFG_OK;
}

uint32_t Construct(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *)
{
    // Everything is built in stage 0; further stages have nothing to do and succeed.
    if (uiStage != 0)
        return CFG_OK;
    g_pstCfgThis = static_cast<CFG_LOCAL_DATA *>(QEB_CompLocalCreate(uiCid, sizeof(CFG_LOCAL_DATA)));
    if (!g_pstCfgThis)
        return CFG_ERR_MALLOC_FAILED;
    uint32_t uiRet = Restore(uiPid, uiCid, g_pstCfgThis);
    if (uiRet) { // nobody else destructs a component that never stood
        // The look has to come before Destruct, which empties what the test wants to see. The
        // result of Destruct is dropped, so that uiRet still names the step that failed.
        if (lookAfterFailure)
            lookAfterFailure(g_pstCfgThis);
        Destruct(g_pstCfgThis);
    }
    return uiRet;
}

} // namespace

void BoardTest::SetUp()
{
    // An array and not a pointer to a literal, because mkdtemp writes the name it found over the
    // six X.
    char szFolder[] = "/dev/shm/qbXXXXXX"; // in memory: what is flushed costs no time
    ASSERT_NE(mkdtemp(szFolder), nullptr);
    folder = szFolder;
    setenv("PLT_BOARD", szFolder, 1);
    ASSERT_EQ(PLT_BoardOpen(szFolder), 0);
    const std::string root = SourcePath(".");
    // These strings have to outlive the call below: MODELS holds pointers into them.
    const std::string component = root + "/platform/model/component.model";
    const std::string sample = root + "/platform/database/cfgdb/sample.model";
    const char *const MODELS[] = {component.c_str(), sample.c_str()};
    ASSERT_EQ(PLT_MakeBoardData(MODELS, 2, nullptr), CFG_OK);
}

void BoardTest::TearDown()
{
    // The board has to stand still before its files are removed.
    Stop();
    std::filesystem::remove_all(folder);
}

uint32_t BoardTest::Start(std::function<void(CFG_LOCAL_DATA *)> look)
{
    // Lets a test call Start in a loop; on the first start there is no component to stop yet.
    Stop();
    // Logged then counts from this start on, without the lines of an earlier one.
    PLT_LogReset();
    PLT_CFG stCfg = {.uiBoard = 1, .uiRole = 0, .bManualClock = true, .bManualHa = true};
    EXPECT_EQ(PLT_Start(&stCfg), 0);
    EXPECT_EQ(PLT_OpenAppDatabase(), CFG_OK);
    PLT_COMP stComp = {PLT_CFG_PID, CID, Construct, [](DMS_MSG *, CFG_LOCAL_DATA *) -> uint32_t { return CFG_OK; },
                       Destruct};
    lookAfterFailure = look;
    // Runs with the platform up and the component not yet hosted. Unlike the look, it stays set
    // and runs again at each later start until the test clears it.
    if (beforeRestore)
        beforeRestore();
    uint32_t uiRet = PLT_HostComp(&stComp);
    lookAfterFailure = nullptr;
    // After a failed start g_pstCfgThis is null, so both members are null and a test must not go
    // through them.
    pstLocal = g_pstCfgThis;
    pstDomain = pstLocal ? CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal) : nullptr;
    return uiRet;
}

void BoardTest::Stop()
{
    PLT_Stop();
    // Both point into what the stop has just taken down.
    pstLocal = nullptr;
    pstDomain = nullptr;
}

std::string BoardTest::Real(const std::string &path)
{
    char szReal[512];
    EXPECT_EQ(PLT_RealPath(path.c_str(), szReal, sizeof(szReal)), 0) << path;
    return szReal;
}

void BoardTest::Put(const std::string &path, const std::string &content)
{
    // Missing parent folders are made first, since opening a file does not create them. A file
    // that exists is replaced, not extended.
    std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
    std::ofstream(Real(path), std::ios::binary) << content;
}

std::string BoardTest::Content(const std::string &path)
{
    // A file that cannot be opened reads as empty, so this does not tell a missing file from an
    // empty one.
    std::ifstream file(Real(path), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

namespace
{

// The one port of that name, and its mtu.
struct Port {
    explicit Port(const std::string &name)
    {
        // The members below have their initial values before this body runs, so the id found here
        // is not overwritten by CFG_DB_NONE.
        CFG_GetRDBID(0, 0, &uiRdbId, g_pstCfgThis);
        stConds.usNum = 1;
        stConds.astCond[0].ucFieldId = 1;
        // Copies at most 31 characters and writes no terminator; the zeros of stConds end the
        // name. A longer name is cut and would then match another port or none.
        name.copy(reinterpret_cast<char *>(stConds.astCond[0].aucValue), 31);
    }
    uint32_t uiRdbId = CFG_DB_NONE, uiMtu = 0;
    CMF_DB_CONDS stConds{};
    CMF_DB_FIELDS stFields = {1, {2}};
    // Points at uiMtu of the same object. A Port must not be copied: the copy's buffer would still
    // lead to the first one's value.
    CMF_DB_RECBUF stBuf = {.usRecNum = 1, .uiBufLen = sizeof(uiMtu), .pucBuf = reinterpret_cast<uint8_t *>(&uiMtu)};
};

} // namespace

uint32_t BoardTest::MtuOf(const std::string &port)
{
    Port stPort(port);
    // The result is not looked at: when no row matches, the initial 0 of uiMtu is the answer.
    CMF_TPC_SelectFirstRec(CFG_DB_NONE, stPort.uiRdbId, PORT_TABLE, &stPort.stConds, &stPort.stFields, &stPort.stBuf);
    return stPort.uiMtu;
}

void BoardTest::SetMtuOf(const std::string &port, uint32_t uiMtu)
{
    Port stPort(port);
    // The update takes the new value from the same buffer that a select fills, so it has to be in
    // place before the call.
    stPort.uiMtu = uiMtu;
    EXPECT_EQ(
        CMF_TPC_UpdateRec(CFG_DB_NONE, stPort.uiRdbId, PORT_TABLE, &stPort.stConds, &stPort.stFields, &stPort.stBuf),
        CFG_OK);
}

void BoardTest::SetPolicy(uint8_t ucField, uint8_t ucValue)
{
    constexpr char FILE_NAME[] = "data/com_cb_cfg.dat", DB_NAME[] = "policies";
    uint32_t uiDbId = CFG_DB_NONE;
    // The caller counts fields from 1, the database from 0: field 5 becomes 4. With 0 the cast
    // would wrap to 255.
    const CMF_DB_FIELDS stFields = {1, {static_cast<uint8_t>(ucField - 1)}};
    CMF_DB_RECBUF stBuf = {.usRecNum = 1, .uiBufLen = 1, .pucBuf = &ucValue};
    // The file is loaded into a database of its own, changed there and written back. The save has
    // to precede the drop, or the change is lost; the running database is not touched.
    EXPECT_EQ(PLT_StoreLoad(FILE_NAME, DB_NAME, &uiDbId), CFG_OK);
    EXPECT_EQ(CMF_TPC_UpdateRec(CFG_DB_NONE, uiDbId, CFG_TBL_POLICY_EX, nullptr, &stFields, &stBuf), CFG_OK);
    EXPECT_EQ(PLT_StoreSave(uiDbId, FILE_NAME), CFG_OK);
    CMF_TPC_DropDB(DB_NAME, 1);
}

void BoardTest::SetValue(uint16_t usTable, uint32_t uiItem, uint32_t uiValue)
{
    const uint32_t auiRow[] = {3, uiItem, uiValue, uiItem}; // both fields set; the last word is the row's number
    uint32_t uiRdbId = CFG_DB_NONE;
    CFG_GetRDBID(0, 0, &uiRdbId, g_pstCfgThis);
    EXPECT_EQ(PLT_StoreInsert(CFG_DB_NONE, uiRdbId, usTable, auiRow, sizeof(auiRow)), CFG_OK);
}
