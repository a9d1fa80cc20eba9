#include "restore/database/adaptation_file_check.h"

#include <climits>
#include <cstdlib>

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/state/local_data.h"
#include "restore/database/adaptation_file.h"

namespace
{

constexpr char PRODUCT_FOLDER[] = "qebv8/", TMP_DATABASE[] = "TmpPafDB";
constexpr uint32_t PATH_LIMIT = 255;
constexpr uint32_t DB_ACCEPTED = 0x202A0046;
constexpr uint32_t SCENE_ANY_VERSION = 117, SCENE_ANY_VERSION_2 = 125;

// The database file inside an adaptation file, which may have been unpacked for it.
class Unpacked
{
public:
    explicit Unpacked(const char *szPaf) : uiRet(MIM_PAF_GetCorrectPafFilePath(szPaf, szDbFile, szTmpDir)) {}
    ~Unpacked()
    {
        if (*szTmpDir)
            MIM_PAF_DeleteTmpPafDir(szTmpDir);
    }
    Unpacked(const Unpacked &) = delete;
    Unpacked &operator=(const Unpacked &) = delete;

    char szDbFile[PATH_MAX] = "", szTmpDir[PATH_MAX] = "";
    const uint32_t uiRet;
};

// Where a path really leads; false when there is nothing.
bool Resolve(const char *szPath, char *szReal)
{
    char szOnDisk[PATH_MAX] = "";
    return PLT_RealPath(szPath, szOnDisk, sizeof(szOnDisk)) == 0 && realpath(szOnDisk, szReal);
}

uint32_t CheckContent(const CFG_CHECK_PAF_REC &stRec, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const Unpacked paf(szPath);
    if (paf.uiRet)
        return CFG_PAF_CHECK_UNUSABLE;
    char szSignatureFile[PATH_MAX] = "";
    if (uint32_t uiRet = MIM_PAF_DigitalSignatureCheck(paf.szTmpDir, paf.szDbFile, stRec.szReference,
                                                       CFG_PAF_SIGNATURE_KIND, szSignatureFile)) {
        MIM_PAF_DiagLog(pstLocal->ThisCid, &stRec, paf.szDbFile, szSignatureFile, uiRet);
        return CFG_CheckPafileRetCode(uiRet);
    }
    return CFG_CheckPafFileValid(paf.szDbFile, 0, stRec.uiProductType, pstLocal);
}

uint32_t Check(const CFG_CHECK_PAF_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[PATH_MAX] = "", szReal[PATH_MAX] = "";
    if (CFG_MakePafFullPath(stRec.szName, szPath, pstLocal) ||
        CFG_CheckPafileNormalize(szPath, szReal, sizeof(szReal)) || !KEL_VFS_IsFileExist(szReal))
        return CFG_PAF_CHECK_PATH;
    return CheckContent(stRec, szReal, pstLocal);
}

} // namespace

uint32_t CFG_OnActionIsStartupPaf(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstAtom || !ppstRsp || !*ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartupPaf");
    CFG_CHECK_PAF_REC stRec;
    const bool bRead = ReadRecord(pstAtom, stRec) == CFG_OK;
    if (bRead) {
        EndText(stRec.szName);
        EndText(stRec.szReference);
    }
    const uint32_t uiCode = CFG_CheckPafile(bRead ? &stRec : nullptr, pstLocal);
    uint16_t usSeq = 0, usOpCode = 0;
    CMF_GetAtomSeq(pstAtom, &usSeq);
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    Report(CMF_AddOpInfoArea(*ppstRsp, usOpCode, uiCode, usSeq), "AddOpInfoArea");
    return CFG_OK;
}

uint32_t CFG_CheckPafile(const CFG_CHECK_PAF_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec)
        return CFG_PAF_CHECK_PATH;
    const uint32_t uiCode = Check(*pstRec, pstLocal);
    if (uiCode)
        MIM_PAF_DiagLog(pstLocal->ThisCid, pstRec, "-", "-", uiCode);
    return uiCode;
}

uint32_t CFG_CheckPafFileValid(const char *szDbFile, uint32_t uiReserved, uint32_t uiProductType,
                               CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DB_Restore(szDbFile, TMP_DATABASE))
        return uiRet == DB_ACCEPTED ? CFG_PAF_CHECK_OK : CFG_PAF_CHECK_UNUSABLE;
    uint32_t uiDbId = CFG_DB_NONE, uiVersionMatch = 0, uiProductMatch = 0;
    if (CMF_DBOpenDB("", TMP_DATABASE, &uiDbId)) {
        CMF_DBDropDB(TMP_DATABASE, PLT_DROP_WITH_FILES);
        return CFG_PAF_CHECK_UNUSABLE;
    }
    uint32_t uiCode = CFG_PAF_CHECK_OK;
    if (CFG_CheckPafVersion(uiDbId, uiReserved, uiProductType, &uiVersionMatch, &uiProductMatch, pstLocal) ||
        !uiVersionMatch) {
        CFG_DEBUG("CheckPaf");
        uiCode = CFG_PAF_CHECK_VERSION;
    } else if (!uiProductMatch) {
        CFG_DEBUG("CheckProduct");
        uiCode = CFG_PAF_CHECK_PRODUCT;
    }
    CMF_DBCloseDB(uiDbId);
    CMF_DBDropDB(TMP_DATABASE, PLT_DROP_WITH_FILES);
    return uiCode;
}

uint32_t CFG_CheckPafileRetCode(uint32_t uiSignatureRet)
{
    return uiSignatureRet == PLT_DB_WRONG_SIGNATURE ? CFG_PAF_CHECK_SIGNATURE : CFG_PAF_CHECK_UNUSABLE;
}

uint32_t CFG_MakePafFullPath(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szRelative[PATH_LIMIT + 1];
    if (!*szName)
        return Fail(CFG_ERR_PARA_INVALID, "PafName");
    if (strlen(CFG_DIR_HOME) + strlen(szName) > PATH_LIMIT)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "PafName");
    snprintf(szRelative, sizeof(szRelative), "%s%s", CFG_DIR_HOME, szName);
    return CFG_GetAbsolutPathName(szRelative, szPath, pstLocal);
}

uint32_t CFG_CheckPafileNormalize(const char *szPath, char *szReal, uint32_t uiSize)
{
    char szHome[PATH_MAX] = "";
    if (uiSize != PATH_MAX || !Resolve(CFG_DIR_HOME, szHome) || !Resolve(szPath, szReal))
        return CFG_ERR_BASE;
    // The product's own folder, not another one of that name.
    const char *pcProduct = strstr(szHome, PRODUCT_FOLDER);
    const size_t ulLen = pcProduct ? pcProduct - szHome + strlen(PRODUCT_FOLDER) : 0;
    return ulLen && strncmp(szReal, szHome, ulLen) == 0 ? CFG_OK : CFG_ERR_BASE;
}

uint32_t CFG_CheckPafVersion(uint32_t uiDbId, uint32_t, uint32_t uiProductType, uint32_t *puiVersionMatch,
                             uint32_t *puiProductMatch, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PafVersion");
    *puiProductMatch = 1;
    const uint32_t uiScene = DEP_GetStubTestScene();
    if (uiScene == SCENE_ANY_VERSION || uiScene == SCENE_ANY_VERSION_2) {
        *puiVersionMatch = 1;
        return CFG_OK;
    }
    char szMaster[CFG_PAF_VERSION_LEN] = "", szPaf[CFG_PAF_VERSION_LEN] = "";
    if (uint32_t uiRet = CMF_GetMasterDbVersion(szMaster))
        return Fail(uiRet, "MasterVersion");
    if (uint32_t uiRet = CFG_GetPafDesByDBId(uiDbId, szPaf, pstLocal))
        return Fail(uiRet, "GetPafDes");
    *puiVersionMatch = strcmp(szMaster, szPaf) == 0 || CMF_WEAK_VerifyPaf(szPaf, szMaster) == 1;
    uint16_t usPafProduct = 0;
    if (uiProductType && *puiVersionMatch) {
        if (uint32_t uiRet = CFG_GetPafProductTypeByDBId(uiDbId, &usPafProduct, pstLocal))
            return Fail(uiRet, "PafProduct");
        *puiProductMatch = usPafProduct == 0 || usPafProduct == uiProductType;
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "CheckPafVersion ret=%d, NextMasterVer=%s, PafVer=%s, checkProductRslt=%u, ProductType=%u, "
             "PafProductType=%u.\r\n",
             static_cast<int>(*puiVersionMatch), szMaster, szPaf, *puiProductMatch, uiProductType, usPafProduct);
    return CFG_OK;
}

uint32_t CFG_ChkStartupFileSignatureByPafName(const char *szName, const char *szPath)
{
    (void)szName;
    const Unpacked paf(szPath);
    return paf.uiRet ? paf.uiRet : MIM_PAF_VerifyCodeSignature(paf.szDbFile, CFG_PAF_SIGNATURE_KIND);
}
