#include "restore/source/text_source.h"

#include "backup/tell_standby.h"
#include "debug/system_box.h"
#include "file/configuration_file.h"
#include "file/startup/integrity.h"
#include "file/startup/mini_system.h"
#include "file/startup/startup_copy.h"
#include "frame/entry/construct.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/box.h"
#include "restore/database/base_database.h"
#include "restore/database/device_database.h"
#include "restore/driver.h"
#include "restore/replay/auto_execution.h"
#include "restore/source/database_source.h"
#include "restore/source/default_configuration.h"
#include "restore/source/source.h"
#include "restore/source/statistics.h"
#include "restore/start_log.h"
#include "restore/startup_record.h"
#include "session/config_init_all.h"

namespace
{

constexpr uint32_t SAVES_EFFICIENTLY = 2; // bit of the specification value
constexpr char RESET_MARK[] = "#-->\r\n"; // in a device file that a reset has saved

void SetKind(CFG_RESTORE_CTX &stCtx, uint16_t usKind)
{
    stCtx.usStartupType = static_cast<uint16_t>((stCtx.usStartupType & ~CFG_STARTUP_TYPE_MASK) | usKind);
}

uint32_t BuildBase(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BuildBaseRDB(stCtx.uiLrID, stCtx.uiVrID, stCtx.uiMasterDbId, pstLocal);
}

// A text can be replayed when the board knows its devices, or needs no such knowledge. Otherwise
// the domain stays with its base database. True: the command line has work to do.
bool DecideReplay(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    const bool bSmallSystem = !g_bIgnoreCollect && g_bEnSmallsysBuildrun;
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_REPLAY, pstLocal);
    Note("TXTNODEV", uiPolicy);
    const bool bCan = pstLocal->stRestore.ucDeviceFile || uiPolicy != 0 || !pstLocal->uiIsNps;
    if (!bCan)
        Note("DevFileNotFind");
    if (bCan || bSmallSystem) {
        stCtx.usVrState = CFG_LS_BUILDRUN;
        pstLocal->CurrStartupPolicy = bSmallSystem ? CFG_STARTUP_SMALLSYS_BUILDRUN : CFG_STARTUP_NORMAL_BUILDRUN;
        return true;
    }
    stCtx.usVrState = CFG_LS_RESTORED;
    SetKind(stCtx, CFG_STARTUP_TYPE_NULL);
    pstLocal->CurrStartupPolicy = g_bIgnoreCollect ? CFG_STARTUP_NORMAL_DB : CFG_STARTUP_SMALLSYS_NORMAL;
    return false;
}

// The board starts from a database from now on, but its recorded startup file is none.
bool RecordsDefaultName(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    const char *szDefault = pstLocal->stPolicy.szDefStartupFile; // there is no database yet that others could ask
    if (!CFG_IsDbFile(szDefault, pstLocal) || CFG_IsDbFile(stCtx.szStartupFile, pstLocal))
        return false;
    Note("ModifyNextStartFile", CFG_UpdateStartupInfoWhenChangeCCMode(stCtx.uiLrID, stCtx.uiVrID, szDefault, pstLocal));
    CFG_DEBUG("OSN ModifyNextStartFile starupfile <%s> \r\n", szDefault);
    return true;
}

// A start that failed may restart the board, but once for the same file: at the next start the
// default configuration has its turn.
bool MayRestart(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!(pstLocal->stPolicy.ucRestoreReboot & CFG_RESTART_ON_FAILURE))
        return false;
    if (CFG_ConfigRestoreFileFailCounter(stCtx.uiLrID, stCtx.uiVrID, pstLocal))
        return false; // the end of this start counts it
    CFG_ConfigRestoreStatisticsWrite(stCtx.uiLrID, stCtx.uiVrID, stCtx.pstRecover->ucResult, pstLocal);
    return CFG_ConfigRestoreFileFailCounter(stCtx.uiLrID, stCtx.uiVrID, pstLocal) == 1;
}

// Unpacks the first copy of the startup file that can be; szUsed stays null without one.
uint32_t UnpackAny(const CFG_RESTORE_CTX &stCtx, UnpackedDat &stDat, const char *&szUsed, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ERR_FILE_INVALIDATA;
    for (const char *szPath : StartupPaths(stCtx, pstLocal)) {
        if (!IsDatArchive(szPath, pstLocal))
            continue;
        uiRet = stDat.Unpack(szPath, pstLocal);
        LogStep(CFG_OK, "[CMF]PreDatRst %s %u\r\n", szPath, uiRet);
        if (uiRet == CFG_OK) {
            szUsed = szPath;
            break;
        }
    }
    return uiRet;
}

// A damaged text is replayed when there is no better one, but it replaces nothing.
void CopyToOtherArea(CFG_RESTORE_CTX &stCtx, const char *szUsed, CFG_LOCAL_DATA *pstLocal)
{
    if (SoundnessOf(szUsed, pstLocal) != Soundness::DAMAGED)
        CFG_RestoreStartup2PeerHome(stCtx.uiLrID, stCtx.uiVrID, szUsed, &stCtx, pstLocal);
}

// A mixed file has a part of the configuration as a database.
uint32_t MergeDatabase(const CFG_RESTORE_CTX &stCtx, const char *szUsed, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_MergeDb2BaseRDB(stCtx.uiLrID, stCtx.uiVrID, stCtx.uiMasterDbId, stCtx.szDatDbPath, pstLocal);
    LogStep(uiRet, "[MEGERDB_2_BASERDB_FAI,LsID: %u, VsID: %u, CurRestoreFile: %s, CurNextFile: %s]", stCtx.uiLrID,
            stCtx.uiVrID, FileNameOf(szUsed), FileNameOf(stCtx.szNextPath));
    if (uiRet)
        CFG_DropAllRDB(pstLocal);
    return uiRet;
}

void ResetConfigInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_RefreshConfigInitRslt(CFG_OK, 0, &pstLocal->stSession.stConfigInit, 0);
    TellStandby(CFG_BAKEVT_CONFIG_INIT, nullptr, pstLocal);
}

// The default configuration becomes the startup file of this start.
void TakeDefault(CFG_RESTORE_CTX &stCtx)
{
    stCtx.pstVrCb->VsRestoreResultBeforeDefTxt = stCtx.pstRecover->ucResult;
    CopyText(stCtx.pstRecover->szFile, stCtx.szStartupFile);
    stCtx.pstRecover->ucType = CFG_RECOVER_STATE_DEFAULT;
    stCtx.usStartupType = CFG_STARTUP_TYPE_DEFAULT | CFG_STARTUP_TYPE_CFG;
    CFG_DEBUG("CFG use the [%s] to restore....\r\n", stCtx.szNextPath);
}

} // namespace

uint32_t CFG_RestoreVRDBFromDatText(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    if (!IsTextStartup(*pstCtx)) {
        LogStep(CFG_OK, "[CMF]Dat startup %u\r\n", pstCtx->usStartupType);
        return CFG_ERR_FILE_INVALIDATA;
    }
    UnpackedDat stDat(*pstCtx);
    const char *szUsed = nullptr;
    if (uint32_t uiRet = UnpackAny(*pstCtx, stDat, szUsed, pstLocal)) {
        if (IsDatArchive(pstCtx->szNextPath, pstLocal))
            return GiveUpStartupFile(*pstCtx, uiRet, "DatUnzipErr");
        LogStep(uiRet, "File is invaild when retore from dat test.");
        return uiRet;
    }
    CFG_DEBUG("CFG now use the dat-text [%s] to restore....\r\n", pstCtx->szDatTextPath);
    if (!*pstCtx->szDatTextPath || KEL_VFS_FileLength(pstCtx->szDatTextPath) <= 0) {
        LogStep(CFG_ERR_FILE_INVALIDATA, "File size is invaild when retore from dat test.");
        return CFG_ERR_FILE_INVALIDATA;
    }
    if (uint32_t uiRet = BuildBase(*pstCtx, pstLocal)) {
        LogStep(uiRet, "BuildBaseRDB wrong when retore from dat test.");
        return GiveUpStartupFile(*pstCtx, uiRet, "BaseRdbOpenErr");
    }
    if (stDat.IniType() == CFG_DAT_INI_MIX || stDat.IniType() == CFG_DAT_INI_MIXINI)
        if (uint32_t uiRet = MergeDatabase(*pstCtx, szUsed, pstLocal))
            return GiveUpStartupFile(*pstCtx, uiRet, "MergeDb2Base");

    CFG_DEBUG("CFG use the [%s] to restore....\r\n", szUsed);
    CopyToOtherArea(*pstCtx, szUsed, pstLocal);
    CFG_CheckCfgHmac4Restore(pstCtx->uiVrID, pstCtx->szDatTextPath, pstCtx->szStartupFile, pstLocal);
    if (DecideReplay(*pstCtx, pstLocal)) {
        char szFirst[256] = "";
        CFG_MakeStartupFullPath(pstCtx->uiLrID, pstCtx->uiVrID, pstCtx->szStartupFile, szFirst, pstLocal);
        NameStart(*pstCtx->pstVrCb, pstCtx->szDatTextPath, szFirst, pstCtx->szNextBakPath);
        pstCtx->pstVrCb->DatStart = 1;
        stDat.Keep(); // until the text has been replayed
    }
    pstCtx->uiFinalType = CFG_RESTORE_FROM_DATTEXT;
    CFG_UpdateNextStartupForDcnDelDataIssuRestore(stDat.IniType(), pstCtx, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromText(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    if (!IsTextStartup(*pstCtx))
        return CFG_ERR_FILE_INVALIDATA;
    if (CFG_IsDatorDbFile(pstCtx->szNextPath, pstLocal)) {
        if (!MayRestart(*pstCtx, pstLocal))
            SetKind(*pstCtx, CFG_STARTUP_TYPE_NULL);
        return CFG_ERR_FILE_INVALIDATA;
    }
    if (uint32_t uiRet = BuildBase(*pstCtx, pstLocal))
        return GiveUpStartupFile(*pstCtx, uiRet, "BaseRdbOpenErr");
    CFG_DEBUG("CFG use the [%s] to restore....\r\n", pstCtx->szNextPath);
    CopyToOtherArea(*pstCtx, pstCtx->szNextPath, pstLocal);
    if (DecideReplay(*pstCtx, pstLocal)) {
        char szName[128], szFirst[256] = "";
        CopyText(szName, pstCtx->szStartupFile);
        CFG_MakeStartupFullPathByMode(pstCtx->uiLrID, pstCtx->uiVrID, szName, szFirst, pstLocal);
        NameStart(*pstCtx->pstVrCb, pstCtx->szNextPath, szFirst, pstCtx->szNextBakPath);
    }
    CFG_CheckCfgHmac4Restore(pstCtx->uiVrID, pstCtx->szNextPath, pstCtx->szStartupFile, pstLocal);
    pstCtx->uiFinalType = CFG_RESTORE_FROM_TEXT;
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromDefText(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    CFG_UpdateNextStartupForDefText(pstCtx, pstLocal);
    if ((pstCtx->usStartupType & CFG_STARTUP_TYPE_MASK) != CFG_STARTUP_TYPE_NULL)
        return CFG_ERR_FILE_INVALIDATA;
    ResetConfigInit(pstLocal);
    if (uint32_t uiRet = BuildBase(*pstCtx, pstLocal))
        return GiveUpStartupFile(*pstCtx, uiRet, "BaseRdbOpenErr");
    if (uint32_t uiRet =
            CFG_PrepareVs0DefaultCfgForRestore(pstCtx->szNextPath, sizeof(pstCtx->szNextPath) - 1,
                                               pstCtx->szStartupFile, sizeof(pstCtx->szStartupFile) - 1, pstLocal)) {
        CFG_DropAllRDB(pstLocal);
        pstCtx->usStartupType = CFG_STARTUP_TYPE_NULL;
        return uiRet;
    }
    TakeDefault(*pstCtx);
    const bool bDevice = CFG_CheckEfficientSaveFeatureValue(pstLocal) && CFG_IsDevicesysExist(pstLocal) &&
                         CFG_CheckDeviceSysFromResetSaved(pstCtx->uiLrID, pstCtx->uiVrID, pstLocal);
    pstLocal->stRestore.ucDeviceFile = bDevice;
    if (DecideReplay(*pstCtx, pstLocal)) {
        NameStart(*pstCtx->pstVrCb, pstCtx->szNextPath, pstCtx->szNextPath, "");
        if (bDevice)
            pstLocal->CurrStartupPolicy = CFG_STARTUP_SMALLSYS_BUILDRUN;
    }
    pstCtx->uiFinalType = CFG_RESTORE_FROM_DEF_TEXT;
    CFG_CheckDefCfgHmac4Restore(pstCtx->uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromNull(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    RecordsDefaultName(*pstCtx, pstLocal);
    if ((pstCtx->usStartupType & CFG_STARTUP_TYPE_MASK) != CFG_STARTUP_TYPE_NULL) {
        CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_FILE_INVALIDATA,
                              "CONFIG_RESTORE_FAIL\r\n(STARTUPTYPE %u, deffilename %s, nextfilename %s)",
                              pstCtx->usStartupType, pstLocal->stPolicy.szDefStartupFile, pstCtx->szStartupFile);
        CMF_WriteDebugInfoToBox(CFG_ERR_FILE_INVALIDATA, 0, nullptr);
        return CFG_ERR_FILE_INVALIDATA;
    }
    if (uint32_t uiRet = BuildBase(*pstCtx, pstLocal))
        return GiveUpStartupFile(*pstCtx, uiRet, "BaseRdbOpenErr");
    CFG_DEBUG("CFG use the [NULL] to restore....\r\n");
    Note("RestoreFromNull");
    pstCtx->usVrState = CFG_LS_RESTORED;
    pstCtx->uiFinalType = CFG_RESTORE_FROM_NULL;
    if (pstLocal->stPolicy.ucEmptyStart == 1)
        pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_DB;
    return CFG_OK;
}

bool CFG_IsDatorDbFile(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return IsDatArchive(szPath, pstLocal) || CFG_IsDbFile(szPath, pstLocal);
}

uint32_t CFG_UpdateNextStartupForDefText(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (RecordsDefaultName(*pstCtx, pstLocal) && strcmp(pstCtx->szStartupFile, CFG_ISSU_DB_FILE) == 0)
        pstCtx->pstVrCb->uiNextStartupModified = 1;
    return CFG_OK;
}

bool CFG_CheckEfficientSaveFeatureValue(CFG_LOCAL_DATA *)
{
    uint32_t uiValue = 0;
    return DEP_GetPaf(CFG_SPEC_EFFICIENT_SAVE, &uiValue) == CFG_OK && (uiValue & SAVES_EFFICIENTLY);
}

bool CFG_CheckDeviceSysFromResetSaved(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr int MARKED_LINES = 2;
    char szPath[256] = "", szLine[129];
    CFG_MakeStartupFullPath(uiLrID, uiVrID, CFG_FILE_INNER, szPath, pstLocal);
    const bool bExists = KEL_VFS_IsFileExist(szPath);
    LogStep(CFG_OK, "device path: %s, exist: %x", szPath, bExists);
    if (!bExists) {
        LogStep(CFG_ERR_FILE_NOT_EXIST, "device.sys not exist.");
        return false;
    }
    FILE *pFile = CMF_VFS_FOpen(szPath, "r");
    if (!pFile) {
        LogStep(CFG_ERR_FILE_OPEN_FAIL, "open device.sys failed.");
        return false;
    }
    bool bMarked = false;
    uint32_t uiEnd = 0;
    for (int iLine = 0; iLine < MARKED_LINES && !bMarked && !uiEnd; ++iLine) {
        if (uint32_t uiRet = CFG_GetLine(pFile, szLine, sizeof(szLine), &uiEnd, 0, pstLocal)) {
            LogStep(uiRet, "get device's line failed.");
            break;
        }
        bMarked = strstr(szLine, RESET_MARK) != nullptr;
    }
    CMF_VFS_FClose(pFile);
    return bMarked;
}
