#include "file/integrity.h"

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/local_data.h"

namespace
{

// The result block of a check, released at its end.
struct CheckResult {
    DEP_HMAC_RES stRes{};
    ~CheckResult() { DEP_ClearHmacRecalRes(&stRes); }
};

uint32_t Check(uint32_t (*pfnCheck)(const char *, uint32_t, DEP_HMAC_RES *, CFG_LOCAL_DATA *), const char *szPath,
               CFG_LOCAL_DATA *pstLocal)
{
    CheckResult stCheck;
    return pfnCheck(szPath, CFG_PATH_LEN, &stCheck.stRes, pstLocal);
}

// The logical system's alarm waits until the board's role is known.
void Judge(uint32_t uiVrID, bool bWrong, uint32_t uiWrong, const char *szWhat, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, bWrong ? uiWrong : CFG_OK, "[HMAC]Restore %s check %s [vr %u].", szWhat,
             bWrong ? "not pass" : "pass", uiVrID);
    if (!bWrong)
        return;
    if (uiVrID == 0)
        pstLocal->stFile.uiStartupHmacRet = uiWrong;
    else
        CFG_GenerateAlarmByHmacChkRes(uiVrID, uiWrong, 0, pstLocal);
}

} // namespace

// ---- Checks -----------------------------------------------------------------------------------

uint32_t CFG_ChkCfgFileHmac(const char *szPath, uint32_t, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *)
{
    char szDir[CFG_PATH_LEN], szCopy[CFG_PATH_LEN];
    const char *szName = CMF_GetFileNameFromPath(szPath);
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetTmpDirErr");
    snprintf_truncated_s(szCopy, sizeof(szCopy), "%s/hmactmp_%s", szDir, szName ? szName : "");
    CMF_VFS_DeleteFile(szCopy);
    if (uint32_t uiRet = CMF_CopyFile(szPath, szCopy))
        return Fail(uiRet, "CopyFileErr");
    uint32_t uiRet = DEP_ChkCfgFileHmac(szCopy, pstRes);
    CMF_VFS_DeleteFile(szCopy);
    return uiRet;
}

uint32_t CFG_ChkZipFileHmac(const char *szPath, uint32_t, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "", szText[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetCfgFileFromZipFile(szPath, szDir, szText, pstLocal))
        return Fail(uiRet, "GetCfgFromZipErr");
    uint32_t uiRet = DEP_ChkCfgFileHmac(szText, pstRes);
    CMF_DeleteDir(szDir);
    return uiRet;
}

// ---- While restoring ----------------------------------------------------------------------------

void CFG_CheckCfgHmac4Restore(uint32_t uiVrID, const char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID == 0 && *szPath && *szName)
        CFG_CheckCfgHmac4RestoreAction(uiVrID, szPath, szName, pstLocal);
}

void CFG_CheckCfgHmac4RestoreVs(uint32_t uiVrID, uint32_t uiRestoreKind, const char *szPath, const char *szName,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (uiRestoreKind == 1 && uiVrID != 0 && DEP_NeedHmacChk() && *szName && *szPath)
        CFG_CheckCfgHmac4RestoreAction(uiVrID, szPath, szName, pstLocal);
}

void CFG_CheckCfgHmac4RestoreAction(uint32_t uiVrID, const char *szPath, const char *, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    if (CFG_IsZipFile(szPath, pstLocal))
        uiRet = Check(CFG_ChkZipFileHmac, szPath, pstLocal);
    else if (CFG_IsCfgFile(szPath, pstLocal))
        uiRet = Check(CFG_ChkCfgFileHmac, szPath, pstLocal);
    uiRet = CFG_CheckCfgHmacOnMiniSystemMode(uiVrID, uiRet, pstLocal);
    Judge(uiVrID, uiRet == DEP_HMAC_TEXT_WRONG, DEP_HMAC_TEXT_WRONG, "cfg", pstLocal);
}

uint32_t CFG_CheckCfgHmacOnMiniSystemMode(uint32_t uiVrID, uint32_t uiCheckRet, CFG_LOCAL_DATA *pstLocal)
{
    // That file always has a code.
    const bool bNoCode = uiCheckRet == DEP_HMAC_NONE || uiCheckRet == DEP_HMAC_ONE_ONLY;
    return bNoCode && uiVrID == 0 && CFG_IsNextStartupMiniSystemMode(pstLocal) ? DEP_HMAC_TEXT_WRONG : uiCheckRet;
}

void CFG_CheckDefCfgHmac4Restore(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (CFG_GetStartupDefaultCfgPath(szPath, sizeof(szPath) - 1, 0, pstLocal) || !KEL_VFS_IsFileExist(szPath))
        return;
    uint32_t uiRet = Check(CFG_ChkCfgFileHmac, szPath, pstLocal);
    Judge(uiVrID, uiRet == DEP_HMAC_TEXT_WRONG, CFG_HMAC_DEF_CFG_WRONG, "defcfg", pstLocal);
}

uint32_t CFG_CheckConfigDatHmac4Restore(uint32_t, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CheckResult stCheck;
    uint32_t uiRet = DEP_ChkConfigDatFileHmac(szPath, &stCheck.stRes);
    const bool bWrong =
        uiRet == DEP_HMAC_TEXT_WRONG || uiRet == DEP_HMAC_DATABASE_WRONG || uiRet == DEP_HMAC_BOTH_WRONG;
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]Restore dat check %s.", bWrong ? "not pass" : "pass");
    return bWrong ? uiRet : CFG_OK;
}

uint32_t CFG_CheckConfigDatFLowIDRecord4Restore(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stFile.uiFlowIdRestored = 0;
    uint32_t uiRet = DEP_ChkConfigDatFileFlowIDRecord(szPath);
    if (uiVrID != 0 || uiRet == CFG_HMAC_FLOWID_WRONG_1 || uiRet == CFG_HMAC_FLOWID_WRONG_2) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[FlowID]Restore dat check not pass, vrId is %u.", uiVrID);
        return uiRet;
    }
    if (uiRet)
        return uiRet;
    CMF_Diag(pstLocal->ThisCid, uiRet, "[FlowID]Restore dat check pass.");
    if ((uiRet = DEP_RestoreFlowIDRecordWithDat(szPath, pstLocal->uiLrID)))
        return Fail(uiRet, "RestoreFlowIDDat");
    pstLocal->stFile.uiFlowIdRestored = 1;
    return CFG_OK;
}
