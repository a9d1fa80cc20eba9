// The switches. A failure ends only the switch in which it happens: a tester sees it in the log.
#include "frame/entry/test_scene.h"

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "backup/tell_standby.h"
#include "debug/alarm/health_record.h"
#include "debug/trace/mass_log.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "query/action.h"
#include "session/end_session.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

enum SwitchType : uint32_t {
    CLEAR_PART = 8,
    PRE_COMMIT = 9,
    HEALTH = 12,
    DELETE_SNMP_SESSION = 15,
    STARTUP_PAF = 25,
    INSULATE = 26,
    APPLICATION_DATA = 27,
    DEPLOY = 28,
    VERIFY_PERIOD = 32,
    VERIFY_MOCK = 33,
    MODEL_PACKAGES = 36,
    DEAD_LOOP = 37,
    UNSAVED_TIMEOUT = 39,
};

// Each value of such a switch stands for a scene; others change nothing.
void SetScene(const CFG_DBG_TEST_REC *pstRec, SwitchType enType, std::span<const uint32_t> scenes)
{
    if (pstRec->uiType == enType && pstRec->uiValue < scenes.size())
        DEP_SetStubTestScene(scenes[pstRec->uiValue]);
}

// --- Health records -------------------------------------------------------------------------------

void InsertLimit(uint32_t uiLocalCid, uint32_t uiPeerCid, uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t RESENT = 60;
    CO_LIMIT_REC stRec{};
    stRec.uiLen = sizeof(stRec);
    stRec.ucIntf = CFG_INTF_SMP;
    stRec.ucSubIntf = ucSubIntf;
    stRec.uiLocalCid = uiLocalCid;
    stRec.uiPeerCid = uiPeerCid;
    Report(COCKET_PADS_InsertOneCocketLimitRec(&stRec, RESENT, RESENT, pstLocal), "InsertOneCocketLimit");
}

// --- Model packages -------------------------------------------------------------------------------

constexpr char OMU_DIR[] = "/usr/local/omu";

std::vector<FolderEntry> PackageFolders()
{
    return FoldersLike(std::string(CFG_DIR_MODEL_PACKAGES) + "/*");
}

void DeleteFolder(const char *szDir)
{
    Report(CMF_DeleteDir(szDir), "DeleteDir");
}

// What was there before packages are added. Undo removes the rest: the start needs the packages
// that are installed already.
struct Installed {
    const bool bOmu = KEL_VFS_IsDirExist(OMU_DIR), bPackages = KEL_VFS_IsDirExist(CFG_DIR_MODEL_PACKAGES);
    const std::vector<FolderEntry> folders = PackageFolders();

    void Undo() const
    {
        if (!bOmu)
            return DeleteFolder(OMU_DIR);
        if (!bPackages)
            return DeleteFolder(CFG_DIR_MODEL_PACKAGES);
        for (const auto &[path, name] : PackageFolders())
            if (std::ranges::find(folders, name, &FolderEntry::name) == folders.end())
                DeleteFolder(path.c_str());
    }
};

uint32_t MakeFolder(const char *szDir)
{
    const uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_FOLDER);
    if (uiRet == CFG_OK || KEL_VFS_IsDirExist(szDir))
        return CFG_OK;
    CFG_DEBUG("CFG_CreatHardWareDir, but %s not exist\r\n", szDir);
    return Fail(uiRet, "CreateDir");
}

uint32_t Unpack(const char *szArchive, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[256] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, szArchive, szPath, pstLocal))
        return Fail(uiRet, "MakeStartupFullPath");
    if (uint32_t uiRet = KEL_Unzip(szPath, CFG_DIR_MODEL_PACKAGES, 0))
        return Fail(uiRet, "UnzipHardWare");
    return CFG_OK;
}

} // namespace

// --- The class that sets them ---------------------------------------------------------------------

uint32_t CFG_OnActionCfgDbgTest(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    constexpr uint32_t TEXT = offsetof(CFG_DBG_TEST_REC, szText);
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    if (!pvRec || uiLen < TEXT)
        return Fail(CFG_ERR_PARA_INVALID, "GetRecData");
    Block<uint8_t> copy(NewBlock<uint8_t>(pstLocal, uiLen + 1)); // the sender need not end the text
    if (!copy)
        return Fail(CFG_ERR_MALLOC_FAILED, "DbgTestRec");
    memcpy(copy.get(), pvRec, uiLen);
    const auto *pstRec = reinterpret_cast<const CFG_DBG_TEST_REC *>(copy.get());

    CFG_SetClearPartCfgScene(pstRec, pstLocal);
    CFG_SetPreCommitScene(pstRec);
    for (auto *pfnSet : {CFG_SetCfgPadsScene, CFG_DelSnmpSession, CFG_SetStartupPafScene, CFG_SetConfigInsulate,
                         CFG_SetAppdataScene, CFG_SetDeployDistributeScene, CFG_SetCfgBackupPeriod,
                         CFG_SetCfgBackupFlag, CFG_SetThreadDeadLoopFlag, CFG_SetHardWareScene, CFG_SetUnsavedTimeout})
        pfnSet(pstRec, pstLocal);
    return CFG_OK;
}

// --- Scenes ---------------------------------------------------------------------------------------

void CFG_SetClearPartCfgScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    if (pstRec->uiType == CLEAR_PART)
        DEP_SetCfgDbgTestStub(pstRec->uiValue);
}

void CFG_SetPreCommitScene(const CFG_DBG_TEST_REC *pstRec)
{
    constexpr struct {
        uint32_t uiValue;
        const char *szText; // null: any
        uint32_t uiScene;
    } SCENES[] = {
        {1, "precommit_ok", 104}, {1, "precommit_abnormal", 106}, {1, "precommit_timeout", 107}, {2, nullptr, 105}};
    if (pstRec->uiType != PRE_COMMIT)
        return;
    for (const auto &stScene : SCENES)
        if (pstRec->uiValue == stScene.uiValue && (!stScene.szText || !strcmp(pstRec->szText, stScene.szText)))
            DEP_SetStubTestScene(stScene.uiScene);
}

void CFG_SetCfgPadsScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SCENES[] = {0, 108, 109, 111, 114, 110, 115, 116};
    constexpr uint32_t UNZIP_TEST = 7, LIMIT_RECORDS = 8, MEMORY_RECORD = 9;
    if (pstRec->uiType != HEALTH)
        return;
    SetScene(pstRec, HEALTH, SCENES);
    if (pstRec->uiValue == UNZIP_TEST)
        CFG_TestCfgPads_UnzipConfigFail(pstLocal);
    if (pstRec->uiValue == LIMIT_RECORDS)
        CFG_TestCfgPads_CocketLimit(pstLocal);
    if (pstRec->uiValue == MEMORY_RECORD) {
        uint32_t uiUsed = 90;
        Report(CMF_InsertPadsInfo(CFG_PADS_EDIT_MEMORY, &uiUsed, 0, 0, pstLocal), "InsertPadsInfo");
    }
}

void CFG_SetStartupPafScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SCENES[] = {0, 117, 121, 125};
    SetScene(pstRec, STARTUP_PAF, SCENES);
}

void CFG_SetAppdataScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SCENES[] = {0, 118, 119};
    SetScene(pstRec, APPLICATION_DATA, SCENES);
}

void CFG_SetDeployDistributeScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SCENES[] = {0, 120};
    SetScene(pstRec, DEPLOY, SCENES);
}

void CFG_SetThreadDeadLoopFlag(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SCENES[] = {122, 123, 124};
    SetScene(pstRec, DEAD_LOOP, SCENES);
}

void CFG_SetUnsavedTimeout(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SCENES[] = {127};
    SetScene(pstRec, UNSAVED_TIMEOUT, SCENES);
}

// --- The verification of the two boards' files ----------------------------------------------------

void CFG_SetCfgBackupPeriod(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->uiType == VERIFY_PERIOD)
        pstLocal->stVerifyMock.uiPeriod = pstRec->uiValue ? pstRec->uiValue : CFG_VERIFY_PERIOD;
}

void CFG_SetCfgBackupFlag(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    constexpr struct {
        uint32_t CFG_VERIFY_MOCK::*puiMock;
        uint32_t uiMock;
    } MOCKS[] = {
        {&CFG_VERIFY_MOCK::uiOwnCfg, 1},    {&CFG_VERIFY_MOCK::uiOwnCfg, 2},     {&CFG_VERIFY_MOCK::uiPeerCfg, 1},
        {&CFG_VERIFY_MOCK::uiPeerCfg, 2},   {&CFG_VERIFY_MOCK::uiOwnPaf, 1},     {&CFG_VERIFY_MOCK::uiOwnPaf, 2},
        {&CFG_VERIFY_MOCK::uiPeerPaf, 1},   {&CFG_VERIFY_MOCK::uiPeerPaf, 2},    {&CFG_VERIFY_MOCK::uiCopyFails, 1},
        {&CFG_VERIFY_MOCK::uiCopyFails, 0}, {&CFG_VERIFY_MOCK::uiBackupPath, 1}, {&CFG_VERIFY_MOCK::uiBackupPath, 2},
    };
    if (pstRec->uiType != VERIFY_MOCK)
        return;
    CFG_VERIFY_MOCK &stMock = pstLocal->stVerifyMock;
    if (pstRec->uiValue == 0)
        stMock = {.uiPeriod = stMock.uiPeriod};
    else if (pstRec->uiValue <= std::size(MOCKS))
        stMock.*MOCKS[pstRec->uiValue - 1].puiMock = MOCKS[pstRec->uiValue - 1].uiMock;
}

// --- Health records -------------------------------------------------------------------------------

void CFG_TestCfgPads_CocketLimit(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLsId = 0, uiBoard = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLsId))
        return void(Fail(uiRet, "GetEnvValue"));
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOCATION, &uiBoard))
        return void(Fail(uiRet, "GetEnvValue"));
    uint32_t uiAppCfg = 0, uiCfg = 0, uiEcm = 0, uiAdm = 0, uiDbms = 0;
    const struct {
        uint32_t uiType, *puiCid;
    } partners[] = {{PLT_TYPE_APPCFG, &uiAppCfg},
                    {PLT_TYPE_CFG, &uiCfg},
                    {PLT_TYPE_ECM, &uiEcm},
                    {PLT_TYPE_ADM, &uiAdm},
                    {PLT_TYPE_DBMS, &uiDbms}};
    for (const auto &stPartner : partners)
        if (uint32_t uiRet = CMF_GetBasicCidByCType(stPartner.uiType, uiBoard, uiLsId, stPartner.puiCid))
            return void(Fail(uiRet, "GetBasicCid"));
    InsertLimit(uiCfg, uiEcm, CFG_SUBINTF_CFG, pstLocal);
    InsertLimit(uiEcm, uiCfg, CFG_SUBINTF_CFG, pstLocal);
    InsertLimit(uiDbms, uiCfg, CFG_SUBINTF_CFG, pstLocal);
    InsertLimit(uiAdm, uiCfg, CFG_SUBINTF_CFG, pstLocal);
    CFG_TestCfgPads_AppCfgiCocketLimit(uiAppCfg, uiAdm, pstLocal);
}

void CFG_TestCfgPads_AppCfgiCocketLimit(uint32_t uiAppCfgCid, uint32_t uiAdmCid, CFG_LOCAL_DATA *pstLocal)
{
    InsertLimit(uiAppCfgCid, uiAdmCid, CFG_SUBINTF_APPCFG, pstLocal);
    InsertLimit(uiAdmCid, uiAppCfgCid, CFG_SUBINTF_APPCFG, pstLocal);
}

void CFG_TestCfgPads_UnzipConfigFail(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[256] = "";
    if (uint32_t uiRet = CFG_GetAvailableRelDbName(szPath, pstLocal))
        return void(Fail(uiRet, "GetAvailableRelDb"));
    Block<uint8_t> desc(NewBlock<uint8_t>(pstLocal, sizeof(CFG_VS_RDB_DESC)));
    if (!desc)
        return void(Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc"));
    Report(CFG_GetDBPrivInfoOfRelDB(szPath, "config.dat", desc.get()), "GetDBPrivInfo");
}

// --- Sessions and partners ------------------------------------------------------------------------

void CFG_DelSnmpSession(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->uiType != DELETE_SNMP_SESSION)
        return;
    const uint16_t usSessionId = DEP_GetFirstSessionIDByAgentType(CFG_AGENT_SNMP);
    if (usSessionId == CFG_SESSION_NONE)
        return Note("NoSnmpSess");
    if (uint32_t uiRet = CFG_DeleteSessionByID(usSessionId, pstLocal))
        return void(Fail(uiRet, "DelSnmpSsnFail")); // the standby keeps it as well
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_DELETE_SESSION, CFG_BakHandle(usSessionId), pstLocal, usSessionId))
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, "MasterBakDelSessionWrong(BakSessLeak).");
}

void CFG_SetConfigInsulate(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t MSG_INSULATE = 20;
    if (pstRec->uiType != INSULATE)
        return;
    uint32_t uiReceiver = 0;
    if (uint32_t uiRet = SMP_atoulx(pstRec->szText, &uiReceiver))
        return void(Fail(uiRet, "atoulxErr"));
    CFG_DEBUG("SMP_atoulx, pstCfgDbg->acTestDescription = %s rcvId = 0x%08x\r\n", pstRec->szText, uiReceiver);
    uint32_t uiAppCfg = 0;
    if (uint32_t uiRet = CMF_GetBasicCidByCType(PLT_TYPE_APPCFG, 0, pstLocal->uiLrID, &uiAppCfg))
        return void(Fail(uiRet, "GetBasicCid"));
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);

    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(MSG_INSULATE, pstLocal->ThisCid, &pstNew))
        return void(Fail(uiRet, "TestConfigInsulate"));
    Msg msg(pstNew);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(pstNew);
    stHead.uiTransNo = __builtin_bswap32(uiTransNo);
    stHead.usSessionId = 0;
    stHead.uiLrID = pstLocal->uiLrID;
    stHead.uiVrID = 0;
    stHead.uiSenderId = pstLocal->ThisCid;
    if (uint32_t uiRet = CMF_AddInsulateMsgBlock(pstNew, uiReceiver, pstRec->uiValue))
        return void(Fail(uiRet, "AddInsulateMsgBlock"));
    CFG_DEBUG("Send a config Insulate to APPCFG, APPCFGID = 0x%08x\r\n", uiAppCfg);
    Report(CMF_SndMsg(uiAppCfg, msg.release()), "CMF_SndMsg");
}

// --- Model packages -------------------------------------------------------------------------------

void CFG_SetHardWareScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t DELETE = 1;
    if (pstRec->uiType != MODEL_PACKAGES)
        return;
    if (pstRec->uiValue == CFG_ATOM_CREATE)
        CFG_CreateOmuModePackagesDir(pstRec->szText, pstLocal);
    if (pstRec->uiValue == DELETE)
        CFG_DeleteOmuModePackagesDir(pstLocal);
}

uint32_t CFG_CreateOmuModePackagesDir(const char *szArchive, CFG_LOCAL_DATA *pstLocal)
{
    const char *szName = CMF_GetFileNameFromPath(szArchive);
    if (!szName)
        return Fail(CFG_ERR_PARA_INVALID, "ArchiveName");
    const Installed before;
    uint32_t uiRet = MakeFolder(OMU_DIR);
    if (uiRet == CFG_OK)
        uiRet = MakeFolder(CFG_DIR_MODEL_PACKAGES);
    if (uiRet == CFG_OK)
        uiRet = Unpack(szName, pstLocal);
    if (uiRet)
        before.Undo();
    return uiRet;
}

void CFG_DeleteOmuModePackagesDir(CFG_LOCAL_DATA *pstLocal)
{
    if (!KEL_VFS_IsDirExist(CFG_DIR_MODEL_PACKAGES))
        return;
    for (const FolderEntry &folder : PackageFolders()) {
        CFG_DEBUG("CFG_DeleteOmuModePackagesDir delete file %s\n", folder.path.c_str());
        CFG_DeleteOmuModePackageDir(folder.path.c_str(), pstLocal);
    }
    DeleteFolder(CFG_DIR_MODEL_PACKAGES);
    DeleteFolder(OMU_DIR);
}

void CFG_DeleteOmuModePackageDir(const char *szDir, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("CFG_DeleteOmuModePackageDir delete file %s\n", szDir);
    DeleteFolder(szDir);
}
