#include "restore/database/device_database.h"

#include "file/security_context.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "restore/database/own_database.h"
#include "restore/source/database_file.h"
#include "restore/source/default_configuration.h"
#include "restore/start_log.h"
#include "session/new_session.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t SUPPORTED = 0x2; // bit of the specification value
// Returned before the context is changed, so it means that nothing was tried. Any other non-zero
// value comes from the restore itself.
constexpr uint32_t NOT_TO_BE_USED = UINT32_MAX;

} // namespace

bool CFG_IsSupportDeviceDat(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiValue = 0;
    if (uint32_t uiRet = CFG_GetSpecPafVal(pstLocal, CFG_SPEC_EFFICIENT_SAVE, &uiValue)) {
        LogStep(uiRet, "get EFFICIENT_SAVE unsuccess.");
        return false;
    }
    LogStep(uiValue, "SPEC_RES_EFFICIENT_SAVE.");
    // Bit 1 alone decides: a value of 2 or 3 gives true, 1 or 4 gives false. A value that could
    // not be read counts as not supported.
    return uiValue & SUPPORTED;
}

bool CFG_CheckDeviceDatCrc(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc) {
        LogStep(CFG_ERR_MALLOC_FAILED, "desc malloc unsucess.");
        return false;
    }
    if (uint32_t uiRet =
            CFG_GetDBPrivInfoOfRelDB(szPath, CFG_DEVICE_DAT_FILE, reinterpret_cast<uint8_t *>(pstDesc.get()))) {
        LogStep(uiRet, "get deviceDesc unsuccess.");
        return false;
    }
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CFG_GetDefaultCfgCrc(&uiCrc, pstLocal)) {
        LogStep(uiRet, "get default Cfg Crc unsuccess.");
        return false;
    }
    // A default file that changed since the save gives another checksum, and the saved database is
    // then out of date.
    if (pstDesc->RelFileCrc != uiCrc) {
        LogStep(CFG_OK, "CrcChk unsuc.def: %u, device: %u", uiCrc, pstDesc->RelFileCrc);
        return false;
    }
    LogStep(CFG_OK, "DeviceDat Crc check success.");
    return true;
}

bool CFG_CheckUseDeviceDat(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    // While a startup file may still be restored, or must be, the default configuration has to wait.
    if (pstCtx->uiLrID || pstCtx->uiVrID || (pstCtx->usStartupType & CFG_STARTUP_TYPE_MASK) != CFG_STARTUP_TYPE_NULL)
        return false;
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetDeviceDatFullPathName(szPath)) {
        LogStep(uiRet, "GetDeviceDatPathErr.");
        return false;
    }
    if (!KEL_VFS_IsFileExist(szPath)) {
        LogStep(CFG_OK, "Check DeviceDat not exist.");
        return false;
    }
    if (!CFG_CheckDeviceDatCrc(szPath, pstLocal))
        return false;
    LogStep(CFG_OK, "DeviceDat check success.");
    return true;
}

uint32_t CFG_RestoreVRDBFromDeviceDat(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_CheckUseDeviceDat(pstCtx, pstLocal)) {
        LogStep(CFG_OK, "DeviceDat check unsuccess.");
        return NOT_TO_BE_USED;
    }
    CFG_DEBUG("CFG now use deviceDat to restore.\r\n");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetDeviceDatFullPathName(szPath)) {
        LogStep(uiRet, "GetDeviceDatPathErr.");
        return NOT_TO_BE_USED;
    }
    const uint32_t uiLrID = pstCtx->uiLrID, uiVrID = pstCtx->uiVrID;
    const uint16_t usType = pstCtx->usStartupType; // of the startup file that failed, which may be text
    // The binary restore must not see the text flag. The old value comes back only on failure, so
    // that a source tried afterwards finds the context as it was.
    pstCtx->usStartupType = static_cast<uint16_t>(usType & ~CFG_STARTUP_TYPE_CFG);
    const uint32_t uiRet = CFG_RestoreVRDBInModeBin(uiLrID, uiVrID, szPath, pstCtx->uiMasterDbId, pstCtx->szRdbName,
                                                    pstCtx->usStartupType, pstLocal);
    LogStep(uiRet, "restore from devicedat.");
    if (uiRet) {
        pstCtx->usStartupType = usType;
        return uiRet;
    }
    CFG_VsCfgExtraInfoCreate(uiLrID, uiVrID, pstLocal);
    CFG_VsUserConfigCreate(uiLrID, uiVrID, pstLocal);
    CFG_VsConfigCRCCodeCreate(uiLrID, uiVrID, pstLocal);
    CFG_UpdateLrConfigBaselineTime(uiLrID, uiVrID, pstLocal);

    pstCtx->usVrState = CFG_LS_RESTORED;
    // The alarm of the startup file that could not be used goes by this.
    pstCtx->pstVrCb->VsRestoreResultBeforeDefTxt = pstCtx->pstRecover->ucResult;
    // Must come after the copy above, which would otherwise keep CFG_RECOVER_OK in place of the
    // earlier result.
    pstCtx->pstRecover->ucResult = CFG_RECOVER_OK;
    pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_DB;
    char szDefault[CFG_PATH_LEN] = "", szName[CFG_PATH_LEN] = "";
    // Only the return code matters here, the two texts are not used: a default file that is found
    // gives CFG_RESTORE_FROM_DEF_TEXT, none gives CFG_RESTORE_FROM_NULL.
    pstCtx->uiFinalType =
        CFG_GetDefaultCfgFile(szDefault, szName, 0, pstLocal) ? CFG_RESTORE_FROM_NULL : CFG_RESTORE_FROM_DEF_TEXT;
    CFG_UnProtectAllNoUsedCfgFile(uiLrID, 0, pstLocal);
    return CFG_OK;
}
