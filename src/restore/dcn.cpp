#include "restore/dcn.h"

#include "frame/failure.h"
#include "frame/local_data.h"

namespace
{

// How the product wants the board to start, 0 to 5. 4 is none of ours.
constexpr uint8_t MODES[] = {CFG_DCN_NORMAL, CFG_DCN_PROTECT, CFG_DCN_DELETE,
                             CFG_DCN_NULL,   CFG_DCN_NORMAL,  CFG_DCN_UV_UPDATE};

uint32_t DeleteStartupFiles(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[256], szPath[256];
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return uiRet;
    if (!*szName)
        return CFG_OK; // the path would be that of the folder
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return uiRet;
    Note("DeleteMainAreaStartupFile", CFG_DeleteFile(szPath, pstLocal));
    if (uint32_t uiRet = CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return uiRet;
    uint32_t uiRet = CFG_DeleteFile(szPath, pstLocal);
    Note("DeleteBackupAreaStartupFile", uiRet);
    return uiRet;
}

} // namespace

uint32_t QEB_GetDCNRestoreMode(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    uint32_t uiMode = 0;
    if (!QEB_GetCfgRestoreMode)
        return CFG_DCN_NORMAL;
    if (uint32_t uiRet = QEB_GetCfgRestoreMode(&uiMode)) {
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, 18, 160);
        CFG_DEBUG("GET_CFG_RESTORE_MODE_FAILED\r\nThe cfg restore mode is %u", 0);
        return CFG_DCN_NORMAL;
    }
    return uiMode < sizeof(MODES) ? MODES[uiMode] : static_cast<uint8_t>(CFG_DCN_NORMAL);
}

uint32_t CFG_PrepareDcnStartup(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->DcnStartupMode = static_cast<uint8_t>(QEB_GetDCNRestoreMode(uiLrID, uiVrID, pstLocal));
    switch (pstLocal->DcnStartupMode) {
    case CFG_DCN_NULL: {
        uint32_t uiRet = DeleteStartupFiles(uiLrID, uiVrID, pstLocal);
        Note("DcnNullStart", uiRet);
        return uiRet;
    }
    case CFG_DCN_PROTECT:
        Note("DcnProtectStart");
        break;
    case CFG_DCN_DELETE:
        Note("DcnDeleteStart");
        break;
    }
    return CFG_OK;
}
