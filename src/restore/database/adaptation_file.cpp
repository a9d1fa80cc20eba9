#include "restore/database/adaptation_file.h"

#include <cstdlib>

#include "debug/system_box.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "platform/log/alarm.h"
#include "platform/log/box.h"
#include "platform/system/place.h"
#include "restore/database/adaptation_file_check.h"
#include "restore/database/database_load.h"
#include "restore/database/own_database.h"
#include "restore/start_log.h"
#include "vs/description.h"

// The platform may know which versions fit.
extern "C" __attribute__((weak)) uint32_t CMF_VerifyPaf(const char *szPafVersion, const char *szMasterVersion);

namespace
{

constexpr uint32_t PAF_NAME_MAX = 48;
constexpr uint32_t ITEM_CURRENT = 2, ITEM_NEXT = 3; // of the startup profile
constexpr uint32_t WHOLE_SPECIFICATION = 0xFFFFFFFF;
constexpr uint32_t ISSU_PAF = 2;
constexpr uint32_t VERSION_ALARM_PARA = 144128;
constexpr size_t VERSION_MARK = 4; // characters in front of the version

constexpr char USB_SECTION[] = "startup paf information", USB_KEY[] = "next startup paf";
constexpr char POINTER_BEGIN[] = "#[PAF-UPGRADE]PAFFILE=", POINTER_END[] = "[END PAF-UPGRADE]";
constexpr size_t POINTER_SIZE = 88;

uint32_t HomePath(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, szName, szPath, pstLocal);
}

uint32_t ReadProfile(uint32_t uiItem, char *szName, const char *szWhich, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_GetStartupFileFromProfile(szName, uiItem, pstLocal)) {
        CFG_DEBUG("CFG Get %s Startup PAF File From Profile Failed.", szWhich);
        *szName = '\0';
    }
    return CFG_OK;
}

// The two selected files are protected; the old one loses that unless the other item names it, too.
uint32_t WriteProfile(uint32_t uiItem, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szOld[CFG_FILE_NAME_LEN] = "", szOther[CFG_FILE_NAME_LEN] = "", szPath[CFG_PATH_LEN];
    CFG_GetStartupFileFromProfile(szOld, uiItem, pstLocal);
    CFG_GetStartupFileFromProfile(szOther, uiItem == ITEM_NEXT ? ITEM_CURRENT : ITEM_NEXT, pstLocal);
    if (*szOld && strcmp(szOld, szOther) != 0 && HomePath(szOld, szPath, pstLocal) == CFG_OK)
        CFG_UndoProtectFile(szPath, pstLocal);
    if (*szName && HomePath(szName, szPath, pstLocal) == CFG_OK)
        CFG_ProtectFile(szPath, pstLocal);
    return CFG_SetStartupFileToProfile(szName, uiItem, pstLocal);
}

void SetSelected(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetCurrStartupPaf4Stage1(szName, pstLocal);
    CFG_SetNextStartupPaf(szName, pstLocal);
}

void CopyToOtherArea(const char *szFrom, const char *szTo, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SynStartup2PeerHome(pstLocal->uiLrID, 0, szFrom, szTo, pstLocal);
    CFG_DEBUG("Copy the file <%s> to file <%s>, result:0x%08x... \r\n", szFrom, szTo, uiRet);
}

// The board runs with this file now. Its place is in the main area, wherever it was read from.
uint32_t TakeOver(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    HomePath(szName, szPath, pstLocal);
    SetSelected(szName, pstLocal);
    MIM_LCS_SetPafStarupPath(szPath);
    CFG_GetStartupPafInfo(szPath, pstLocal);
    CopyText(pstLocal->stRestore.szSpecDbFile, szName);
    CFG_DEBUG("Finish to restore the spec database from file <%s>... \r\n", szPath);
    return CFG_OK;
}

uint32_t LoadMain(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szMain[CFG_PATH_LEN], szBackup[CFG_PATH_LEN];
    if (uint32_t uiRet = HomePath(szName, szMain, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_LoadSpecdbWithPath(szMain, puiDbId, 0, pstLocal))
        return Fail(uiRet, "LoadSpecDb1");
    if (CFG_MakeBakStartupFullPath(pstLocal->uiLrID, 0, szName, szBackup, pstLocal) == CFG_OK)
        CopyToOtherArea(szMain, szBackup, pstLocal);
    return TakeOver(szName, pstLocal);
}

// After a fallback to the software before, the file that belonged to it.
uint32_t LoadOfUpgrade(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    const char *szFlag = getenv("verback_flag");
    char szName[CFG_FILE_NAME_LEN];
    if (!szFlag || strcmp(szFlag, "1") != 0)
        return CFG_ERR_FILE_NOT_EXIST;
    if (uint32_t uiRet = CFG_GetStartupFileFromIssuBakAnchor(ISSU_PAF, szName, pstLocal))
        return uiRet;
    return LoadMain(szName, puiDbId, pstLocal);
}

uint32_t LoadBackup(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szMain[CFG_PATH_LEN], szBackup[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeBakStartupFullPath(pstLocal->uiLrID, 0, szName, szBackup, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_LoadSpecdbWithPath(szBackup, puiDbId, 0, pstLocal))
        return Fail(uiRet, "LoadSpecDb2");
    if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal))
        pstVrCb->bLsBackupPafRestore = 1;
    if (HomePath(szName, szMain, pstLocal) == CFG_OK)
        CopyToOtherArea(szBackup, szMain, pstLocal);
    return TakeOver(szName, pstLocal);
}

uint32_t LoadDefault(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeSpecDBFullPath(szPath, pstLocal))
        return uiRet;
    CFG_DEBUG("the spec database from file <%s>... \r\n", szPath);
    if (uint32_t uiRet = CFG_LoadSpecdbWithPath(szPath, puiDbId, 0, pstLocal)) {
        LogStep(CFG_OK, "[CMF]%s 0x%x\n", "Load SpecDb", uiRet);
        return Fail(uiRet, "LoadNoneSpecDb");
    }
    CopyText(pstLocal->stRestore.szSpecDbFile, CFG_SPEC_DEFAULT);
    SetSelected("", pstLocal);
    MIM_LCS_SetPafStarupPath(szPath);
    CFG_GetStartupPafInfo(szPath, pstLocal);
    CFG_DEBUG("Finish to restore the spec database from file <%s>... \r\n", szPath);
    return CFG_OK;
}

// Database, signature and version of the file, which may have been unpacked.
uint32_t LoadChecked(const char *szDbFile, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = MIM_PAF_VerifyCodeSignature(szDbFile, CFG_PAF_SIGNATURE_KIND))
        return Fail(uiRet, "VerifySignature");
    char szWork[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_RestoreAndOpenDB(szDbFile, CFG_SPEC_DB_NAME, szWork, puiDbId, pstLocal))
        return Fail(uiRet, "RestoreAndOpenDB");
    uint32_t uiMatch = 0, uiRet = CFG_OK;
    if (CFG_VerifyPafVersion(*puiDbId, &uiMatch, pstLocal) || !uiMatch)
        uiRet = Fail(CFG_ERR_INVLID_PAFDATA, "VerifyPaf");
    else
        uiRet = MIM_LCS_SpecDBExpand(WHOLE_SPECIFICATION);
    if (uiRet) { // the name must be free for the file that is tried next
        CMF_DBCloseDB(*puiDbId);
        CMF_DBDropDB(CFG_SPEC_DB_NAME, 1);
    }
    return uiRet;
}

// The description of a configuration database, and its name.
uint32_t ReadDescription(uint32_t uiDbId, char *szName, Block<CFG_VS_RDB_DESC> &pstDesc, const CFG_LOCAL_DATA *pstLocal)
{
    pstDesc.reset(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiDbId, szName))
        return Fail(uiRet, "GET_DBNAME");
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, reinterpret_cast<uint8_t *>(pstDesc.get())))
        return Fail(uiRet, "GET_DBDES");
    return CFG_OK;
}

uint32_t ReadFixedDescription(uint32_t uiDbId, CFG_PAF_DESC &stDesc)
{
    char szName[16];
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiDbId, szName))
        return Fail(uiRet, "GET_DBNAME");
    if (uint32_t uiRet = CMF_TPC_GetDBFixDesc(szName, reinterpret_cast<uint8_t *>(&stDesc)))
        return Fail(uiRet, "GET_DBDES");
    return CFG_OK;
}

// Takes a text over unless there is one already.
void KeepFirst(char (&szKept)[CFG_PAF_VERSION_LEN], const char *szText)
{
    if (!*szKept)
        CopyText(szKept, szText);
}

} // namespace

uint32_t CFG_RestoreSpecDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    MIM_UpdateStartupPerfNode(0, 4, 0);
    if (!puiDbId || !CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal))
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreSpecDB");
    CFG_RESTORE_LOCAL &stRestore = pstLocal->stRestore;
    stRestore.szMasterVersion[0] = stRestore.szPafVersion[0] = '\0';
    CopyText(stRestore.szSpecDbFile, CFG_SPEC_DEFAULT);
    char szName[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_SetNextStartupPafileWhenBoot(szName, pstLocal))
        CFG_DEBUG("[PAF]CFG_SetNextStartupPafileWhenBoot fail, uiRet =0x%x.  \r\n", uiRet);
    CFG_GetNextStartupPaf(szName, pstLocal);
    if (!MIM_LCS_IsNoneSpecDb(szName) &&
        (LoadMain(szName, puiDbId, pstLocal) == CFG_OK || LoadOfUpgrade(puiDbId, pstLocal) == CFG_OK ||
         LoadBackup(szName, puiDbId, pstLocal) == CFG_OK))
        return CFG_OK;
    uint32_t uiRet = LoadDefault(puiDbId, pstLocal);
    if (uiRet == CFG_OK)
        MIM_UpdateStartupPerfNode(0, 5, 0);
    return uiRet;
}

uint32_t CFG_LoadSpecdbWithPath(const char *szPath, uint32_t *puiDbId, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!KEL_VFS_IsFileExist(szPath))
        return Fail(CFG_ERR_PAFDATA_NOT_EXIST, "ucFileExist");
    char szDbFile[CFG_PATH_LEN] = "", szTmpDir[CFG_PATH_LEN] = "";
    uint32_t uiRet = MIM_PAF_GetCorrectPafFilePath(szPath, szDbFile, szTmpDir);
    uiRet = uiRet ? Fail(uiRet, "GetPafFilePath") : LoadChecked(szDbFile, puiDbId, pstLocal);
    MIM_PAF_DeleteTmpPafDir(szTmpDir);
    return uiRet;
}

uint32_t CFG_RestoreAndOpenDB(const char *szFile, const char *szDbName, char *, uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    return RestoreAndOpen(szFile, szDbName, "", puiDbId);
}

// ---- Which file this start uses ----------------------------------------------------------------

uint32_t CFG_SetNextStartupPafileWhenBoot(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_GetNextStartupPafileFromUSB(szName, pstLocal)) {
        LogStep(CFG_OK, "Can not load PAF from USB.");
        if (uint32_t uiRet = CFG_GetNextStartupPafileFromFlash(szName, pstLocal))
            return uiRet;
    }
    const char *szTranslation = DMF_IsCfgTransMode() ? getenv("SWM_CFGTRANS_PAF_NAME") : nullptr;
    if (szTranslation)
        snprintf_truncated_s(szName, PAF_NAME_MAX + 1, "%s", szTranslation);
    return CFG_SetNextStartupPaf(szName, pstLocal);
}

uint32_t CFG_GetNextStartupPafileFromUSB(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN], szValue[CFG_FILE_NAME_LEN] = "";
    snprintf_truncated_s(szPath, sizeof(szPath), "%s%s", "home/", CFG_USB_REQUEST_FILE);
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("[PAF]USB-bcf.txt not exist.");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    CFG_GetValueFromProfile(szPath, USB_SECTION, USB_KEY, szValue, sizeof(szValue));
    if (CFG_CheckPafFilevalidity(szValue, pstLocal)) {
        LogStep(CFG_ERR_INVLID_PAF_FILE, "[PAF]Paf file from USB is Invalid.PAF : %s", szValue);
        return CFG_ERR_INVLID_PAF_FILE;
    }
    if (uint32_t uiRet = HomePath(szValue, szPath, pstLocal))
        return uiRet;
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("[PAF]Paf set by USB not exist.");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    uint32_t uiRet = QEB_SetInfoToPdt(CFG_PDT_INFO_PAF, szPath);
    LogStep(uiRet, "[PAF]Set PAF information to product %s.PAF : %s", uiRet ? "unsuccessful" : "successful", szPath);
    snprintf_truncated_s(szName, CFG_FILE_NAME_LEN, "%s", szValue);
    return uiRet;
}

uint32_t CFG_GetNextStartupPafileFromFlash(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetInfoFromPdt(CFG_PDT_INFO_PAF, szPath, sizeof(szPath)))
        return uiRet;
    if (!*szPath) {
        CFG_DEBUG("[PAF]Without paf set for produect environment.");
        return CFG_ERR_INVLID_PAF_FILE;
    }
    if (strcmp(szPath, CFG_SPEC_DEFAULT) == 0) {
        *szName = '\0';
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_ExtractPafileName(szPath, szName))
        return uiRet;
    if (!*szName || CFG_CheckPafFilevalidity(szName, pstLocal) == CFG_OK)
        return CFG_OK;
    if (!CFG_IsFileNameMatchPostfix(szName, ".txt", 4, 0))
        return CFG_ERR_INVLID_PAF_FILE;
    char szText[CFG_FILE_NAME_LEN];
    CopyText(szText, szName);
    if (uint32_t uiRet = CFG_GetBinPafFileNameFromTxtPafFile(szText, szName, pstLocal))
        return uiRet;
    if (uint32_t uiRet = HomePath(szName, szPath, pstLocal))
        return uiRet;
    return QEB_SetInfoToPdt(CFG_PDT_INFO_PAF, szPath);
}

uint32_t CFG_ExtractPafileName(const char *szPath, char *szName)
{
    snprintf_truncated_s(szName, CFG_FILE_NAME_LEN, "%s", FileNameOf(szPath));
    return CFG_OK;
}

uint32_t CFG_GetBinPafFileNameFromTxtPafFile(const char *szTxtName, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN], szText[POINTER_SIZE + 1] = "";
    if (uint32_t uiRet = HomePath(szTxtName, szPath, pstLocal))
        return uiRet;
    const int32_t iFile = CMF_FOpen(szPath, 1, nullptr, 0);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "OpenTxtPaf");
    const int32_t iRead = KEL_VFS_Read(iFile, szText, POINTER_SIZE);
    CMF_FClose(iFile);
    char *szBegin = iRead > 0 ? strstr(szText, POINTER_BEGIN) : nullptr;
    char *szEnd = szBegin ? strstr(szBegin, POINTER_END) : nullptr;
    if (!szEnd)
        return Fail(CFG_ERR_INVLID_PAF_FILE, "pcPafBeginTag");
    szBegin += sizeof(POINTER_BEGIN) - 1;
    *szEnd = '\0';
    if (szEnd <= szBegin || szEnd - szBegin > PAF_NAME_MAX || CFG_CheckPafFilevalidity(szBegin, pstLocal))
        return Fail(CFG_ERR_INVLID_PAF_FILE, "pcPafBeginTag");
    snprintf_truncated_s(szName, CFG_FILE_NAME_LEN, "%s", szBegin);
    return CFG_OK;
}

uint32_t CFG_CheckPafFilevalidity(const char *szName, CFG_LOCAL_DATA *)
{
    const bool bGood = CFG_IsBinTypeFile(szName) && strlen(szName) <= PAF_NAME_MAX && PLT_IsOnePart(szName);
    return bGood ? CFG_OK : CFG_ERR_INVLID_PAF_FILE;
}

// ---- The selection -------------------------------------------------------------------------------

uint32_t CFG_GetNextStartupPaf(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return ReadProfile(ITEM_NEXT, szName, "Next", pstLocal);
}

uint32_t CFG_GetCurrStartupPaf(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return ReadProfile(ITEM_CURRENT, szName, "Current", pstLocal);
}

uint32_t CFG_SetNextStartupPaf(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return WriteProfile(ITEM_NEXT, szName, pstLocal);
}

uint32_t CFG_SetCurrStartupPaf(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return WriteProfile(ITEM_CURRENT, szName, pstLocal);
}

uint32_t CFG_SetCurrStartupPaf4Stage1(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return WriteProfile(ITEM_CURRENT, szName, pstLocal);
}

// ---- Versions --------------------------------------------------------------------------------------

uint32_t CFG_VerifyPafVersion(uint32_t uiDbId, uint32_t *puiMatch, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMasterDbId = CFG_DB_NONE;
    char szMaster[CFG_PAF_VERSION_LEN] = "", szPaf[CFG_PAF_VERSION_LEN] = "";
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        return Fail(uiRet, "GetMasterDBID");
    if (uint32_t uiRet = CMF_GetMasterDbVersionByDBId(uiMasterDbId, szMaster))
        return Fail(uiRet, "MasterVersion");
    if (uint32_t uiRet = CFG_GetPafDesByDBId(uiDbId, szPaf, pstLocal))
        return Fail(uiRet, "GetPafDes");
    KeepFirst(pstLocal->stRestore.szMasterVersion, szMaster);
    KeepFirst(pstLocal->stRestore.szPafVersion, szPaf);
    *puiMatch = strcmp(szMaster, szPaf) == 0 || CMF_WEAK_VerifyPaf(szPaf, szMaster) == 1;
    CFG_DEBUG("CFG_VerifyPafVersion result=%d, MasterVersion=%s, PafVersion=%s.\r\n", *puiMatch, szMaster, szPaf);
    if (!*puiMatch) {
        CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_INVLID_PAFDATA,
                              "CFG_VerifyPafVersion: MasterVersion=%s, PafVersion=%s.\r\n", szMaster, szPaf);
        QEB_SYSTIME stNow{};
        QEB_SystimeGet(&stNow);
        SSP_Alarm(pstLocal->ThisCid, 1, 2, &stNow, CFG_ALARM_PAF_VERSION, 0, 0, "%d", VERSION_ALARM_PARA);
        Note("VeriPafVers");
    }
    return CFG_OK;
}

uint32_t CFG_GetPafDesByDBId(uint32_t uiDbId, char *szVersion, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PAF_DESC stDesc{};
    if (uint32_t uiRet = ReadFixedDescription(uiDbId, stDesc))
        return uiRet;
    char szText[sizeof(stDesc.aucVersionStr) + 1] = "";
    memcpy(szText, stDesc.aucVersionStr, sizeof(stDesc.aucVersionStr));
    uint32_t uiRet = CFG_GetSpecDbVersion(szText, szVersion, pstLocal);
    CFG_DEBUG("stSpecdbDes.aucVersionStr=%s, PafVer=%s.\r\n", szText, szVersion);
    return uiRet;
}

uint32_t CFG_GetSpecDbVersion(const char *szText, char *szVersion, CFG_LOCAL_DATA *)
{
    if (strlen(szText) <= VERSION_MARK)
        return CFG_ERR_INVLID_PAFDATA;
    snprintf_truncated_s(szVersion, CFG_PAF_VERSION_LEN, "%s", szText + VERSION_MARK);
    return CFG_OK;
}

uint32_t CFG_GetPafProductTypeByDBId(uint32_t uiDbId, uint16_t *pusProductType, CFG_LOCAL_DATA *)
{
    CFG_PAF_DESC stDesc{};
    if (uint32_t uiRet = ReadFixedDescription(uiDbId, stDesc))
        return uiRet;
    const uint16_t usType = stDesc.usProductType;
    *pusProductType = stDesc.ucByteOrder == 1 ? __builtin_bswap16(usType) : usType;
    CFG_DEBUG("ProductType=%u.\r\n", *pusProductType);
    return CFG_OK;
}

uint32_t CFG_GetStartupPafInfo(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    const bool bExists = KEL_VFS_IsFileExist(szPath);
    uint32_t uiRet = CFG_GetSpecDBId(&uiDbId, pstLocal);
    CMF_WriteBoxOnFailure(
        __FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
        "CFG_GetStartupSpecInfo: \r\nPafPath=%s, iRealFileSize=%d, bFileExist=%d, uiRet=0x%x, uiPafDbID=0x%x.", szPath,
        bExists ? KEL_VFS_FileLength(szPath) : 0, bExists, uiRet, uiDbId);
    return uiRet;
}

uint32_t CMF_WEAK_VerifyPaf(const char *szPafVersion, const char *szMasterVersion)
{
    if (!CMF_VerifyPaf)
        return 0;
    uint32_t uiRet = CMF_VerifyPaf(szPafVersion, szMasterVersion);
    LogStep(CFG_OK, "WEAK VerifyPaf verifyPafRet = %d.\r\n", static_cast<int>(uiRet));
    return uiRet;
}

// ---- Configuration databases and their specification -----------------------------------------------

uint32_t CFG_VerifySpecDB(uint32_t uiCfgDbId, uint32_t *puiMatch, CFG_LOCAL_DATA *pstLocal)
{
    char szName[16];
    Block<CFG_VS_RDB_DESC> pstDesc;
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = ReadDescription(uiCfgDbId, szName, pstDesc, pstLocal))
        return uiRet;
    if (uint32_t uiRet = MIM_LCS_GetSpecDBCrc(&uiCrc))
        return Fail(uiRet, "CalculateFile");
    *puiMatch = pstDesc->SpecDbCrc == uiCrc;
    if (!*puiMatch) {
        Note("DiffSpecVersion");
        LogFact("Verify Spec Version", CFG_ERR_INVLID_SPEC_VER,
                "Differert Spec Version. RDB spec crc:%u, PAF spce crc:%u", pstDesc->SpecDbCrc, uiCrc);
    }
    return CFG_OK;
}

uint32_t CFG_SaveSpecDBCrc(uint32_t uiCfgDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szName[16];
    Block<CFG_VS_RDB_DESC> pstDesc;
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = ReadDescription(uiCfgDbId, szName, pstDesc, pstLocal))
        return uiRet;
    if (MIM_LCS_GetSpecDBCrc(&uiCrc))
        return Fail(CFG_ERR_INVLID_PAFDATA, "CalculateFile");
    pstDesc->SpecDbCrc = uiCrc;
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szName, reinterpret_cast<uint8_t *>(pstDesc.get()), sizeof(*pstDesc)))
        return Fail(uiRet, "SET_DBDES");
    return CFG_OK;
}
