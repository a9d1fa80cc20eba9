/*
 * Brings up a board in a temporary folder for each test, hosts one component on it and takes both
 * down again. SetUp makes the folder, starts the platform, creates the partners and then hosts the
 * component. Construct leaves the component's data in g_pstCfgThis, from where SetUp takes it for
 * the tests. The static session helpers read the component's tables directly, so they need one
 * that is hosted.
 */
#include "agents.h"

#include <filesystem>

#include "board/host.h"
#include "frame/component_machine.h"
#include "frame/construct.h"
#include "frame/dispatch.h"
#include "frame/timer.h"
#include "restore/domain.h"
#include "restore/driver.h"
#include "restore/own_database.h"
#include "session/candidate.h"

namespace
{

constexpr uint32_t TYPE_DBMS = 206;

// The order counts: the master database is restored first because its id goes into MIM_LIB_Init.
// The first step that reports an error ends the chain, and its code becomes the result of
// Construct.
uint32_t OpenDatabases(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_InitDatatype(uiCid))
        return uiRet;
    CFG_InitCfgPolicy(pstLocal);
    uint32_t uiMasterDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_RestoreMasterDB(pstLocal, &uiMasterDbId))
        return uiRet;
    if (uint32_t uiRet = MIM_LIB_Init(uiMasterDbId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_CompRestore(pstLocal))
        return uiRet;
    return CFG_CreateDepositoryDB(&pstLocal->uiDepDbId, pstLocal);
}

uint32_t Construct(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *)
{
    // The work is done in stage 0; other stages report success at once.
    if (uiStage != 0)
        return CFG_OK;
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(QEB_CompLocalCreate(uiCid, sizeof(CFG_LOCAL_DATA)));
    if (!pstLocal)
        return CFG_ERR_MALLOC_FAILED;
    g_pstCfgThis = pstLocal;
    SetStartValues(pstLocal, uiPid, uiCid);
    CMF_LOCATION_Construct(pstLocal);
    if (uint32_t uiRet = KEL_HandleInitializeByCid(uiCid, &pstLocal->CompHandle))
        return uiRet;
    if (uint32_t uiRet = OpenDatabases(uiCid, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_InitSysResvSession(pstLocal->uiLrID, pstLocal))
        return uiRet;
    // Numbering starts behind the reserved sessions: if MaxDefSsnNum were 10, it would start at
    // 11.
    pstLocal->StartSsnID = static_cast<uint16_t>(pstLocal->MaxDefSsnNum + 1);
    pstLocal->CompRecv = CFG_SysDefMsgProc;
    CFG_InitEcmSelector(pstLocal);
    pstLocal->uiDbmsCid = CFG_GetComponetIDByLoc(TYPE_DBMS, 0);
    pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    return CFG_OK;
}

uint32_t Destruct(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteDepositoryDB(pstLocal);
    CFG_DropAllRDB(pstLocal);
    CFG_DestoryAllVrCB(pstLocal);
    CFG_DestoryQueueList(pstLocal);
    FreeVsHandles(pstLocal);
    CFG_TimerUnRegisteAll(pstLocal);
    CFG_DestroyCfgDB(pstLocal);
    CFG_DropMasterDB(pstLocal);
    MIM_LIB_IdxDestruct();
    CMF_DBDiff_Destroy(0);
    CMF_LOCATION_Destruct(pstLocal);
    // Cleared last, so that the steps above can still reach the data through the global.
    g_pstCfgThis = nullptr;
    return CFG_OK;
}

} // namespace

void SessionTest::SetUp()
{
    char szFolder[] = "/dev/shm/qbXXXXXX"; // in memory: what is flushed costs no time
    // mkdtemp writes the real name over the six X, so this has to be a writable array.
    ASSERT_NE(mkdtemp(szFolder), nullptr);
    folder = szFolder;
    setenv("PLT_BOARD", szFolder, 1);
    ASSERT_EQ(board::MakeBoard(folder, {SOURCE_DIR "/platform/database/cfgdb/sample.model", TEST_DATA "/agents.model"}),
              CFG_OK);
    PLT_CFG stCfg = {.uiBoard = 1, .uiRole = 0, .bManualClock = true, .bManualHa = true};
    ASSERT_EQ(PLT_Start(&stCfg), 0);
    // The partners come before the component, since Construct already looks up one of type
    // TYPE_DBMS.
    ecm = board::MakeEcm();
    dbms = board::MakeDbms();
    ASSERT_EQ(PLT_OpenAppDatabase(), CFG_OK);
    PLT_COMP stComp = {PLT_CFG_PID, PLT_MakeCid(PLT_TYPE_CFG, 1, 1), Construct, CFG_CompMsgProc, Destruct};
    ASSERT_EQ(PLT_HostComp(&stComp), CFG_OK);
    pstLocal = g_pstCfgThis;
    pstDomain = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, 0, pstLocal);
    ASSERT_NE(pstDomain, nullptr);
}

void SessionTest::TearDown()
{
    // The platform stops while the partners still exist; the folder goes after both.
    PLT_Stop();
    ecm.reset();
    dbms.reset();
    std::filesystem::remove_all(folder);
}

uint32_t SessionTest::SessionNum()
{
    uint32_t uiNum = 0;
    for (const CFG_SESSION_CB &stSession : Sessions())
        uiNum += !CFG_IsSysResvSession(&stSession);
    return uiNum;
}

uint16_t SessionTest::StateOf(const board::Session &session)
{
    // A session that is gone reads as CFG_SESSION_NONE, so tests can compare states without a null
    // check.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(session.Id());
    return pstSession ? pstSession->usState : CFG_SESSION_NONE;
}

std::string SessionTest::Real(const std::string &path)
{
    char szReal[512];
    EXPECT_EQ(PLT_RealPath(path.c_str(), szReal, sizeof(szReal)), 0) << path;
    return szReal;
}
