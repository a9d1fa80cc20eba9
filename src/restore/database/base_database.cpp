#include "restore/database/base_database.h"

#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/state/product_hook.h"
#include "restore/database/database_load.h"
#include "restore/database/description_upgrade.h"
#include "restore/dcn.h"
#include "restore/source/database_file.h"
#include "vs/description.h"

namespace
{

constexpr char UPDATE_BASE_FILE[] = "base_config_uv.dat";
constexpr char MERGED_DB[] = "rdbtmp";

uint32_t ChooseBaseFile(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szFolder[CFG_PATH_LEN];
    if (pstLocal->DcnStartupMode != CFG_DCN_UV_UPDATE || !QEB_GetUVPath)
        return CFG_MakeBaseDBFullPath(szPath, CFG_PATH_LEN, pstLocal);
    if (uint32_t uiRet = QEB_GetUVPath(szFolder, sizeof(szFolder)))
        return uiRet;
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s/%s", szFolder, UPDATE_BASE_FILE);
    CFG_DEBUG("[UV_UPDATE]dbPath:%s.\r\n", szPath);
    return CFG_OK;
}

// The base database as it was shipped lacks its indexes, what packages add to it, and its temporary tables.
uint32_t InstallPackages(const char *szName, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRdbId,
                         CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AdjustRDBDes(szName, pstLocal))
        return Fail(uiRet, "AdjustRDBDes");
    if (uint32_t uiRet = MIM_LIB_IdxRestoreFromDB(uiRdbId, pstLocal))
        return Fail(uiRet, "IdxRestoreFromDB");
    CFG_DEBUG("Finish to Init Idx ... \r\n");
    PerfSpan span(pstLocal, CFG_PERF_INSTALL_BASE);
    uint32_t uiRet = CFG_DRM_Install_HOOK(1, 1, pstLocal);
    CFG_DEBUG("Finish to install baserdb, uiRet=%d. \r\n", uiRet);
    if (uiRet)
        return Fail(uiRet, "DRMInstallHOOK");
    if ((uiRet = MIM_DRM_RestorePkgBaseRdb(uiRdbId, 0)))
        return Fail(uiRet, "MIM_DRM_RestorePkgBaseRdb");
    MIM_DRM_RestoreDebugPkgBaseRdb(uiRdbId);
    if ((uiRet = CMF_CreateDBTmpTableAll(uiRdbId, uiLrID, uiVrID, 1)))
        return Fail(uiRet, "CreateDBTmp");
    return CFG_OK;
}

// The entries of the logical system in the database's description.
uint32_t Describe(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr struct {
        const char *szItem;
        uint32_t (*pfn)(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
    } ENTRIES[] = {{"VsCfgExtra", CFG_VsCfgExtraInfoCreate},
                   {"VsUserConfig", CFG_VsUserConfigCreate},
                   {"VsConfigCRC", CFG_VsConfigCRCCodeCreate},
                   {"UpdateLrConfig", CFG_UpdateLrConfigBaselineTime}};
    for (const auto &stEntry : ENTRIES)
        if (uint32_t uiRet = stEntry.pfn(uiLrID, 0, pstLocal))
            return Fail(uiRet, stEntry.szItem);
    return CFG_OK;
}

// Replaces the class's records in the running database by those of the other one.
uint32_t ReplaceRecords(uint32_t uiClassId, uint32_t uiSrcDbId, uint32_t uiRdbId, uint32_t uiMasterDbId,
                        CFG_LOCAL_DATA *pstLocal)
{
    MIM_CLASS_INFO stClass;
    if (uint32_t uiRet = CMF_GetSysClassInfo(uiMasterDbId, uiClassId, &stClass, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CMF_TPC_DeleteRec(CFG_DB_NONE, uiRdbId, CMF_GetTabIdByClassId(uiClassId), nullptr, nullptr))
        return uiRet;
    if (uint32_t uiRet = MIM_LIB_IdxMngSecClearByCid(uiRdbId, uiClassId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = MIM_LIB_RestoreDefaultRecFromFixDb(uiSrcDbId, uiRdbId, &stClass, pstLocal))
        return uiRet;
    Note("resdbdcn", uiClassId);
    return CFG_OK;
}

uint32_t MergeTables(uint32_t uiSrcDbId, uint32_t uiRdbId, uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal)
{
    typedef char NAME[16];
    NAME *pacNames = nullptr;
    uint32_t uiNum = 0;
    const CMF_DB_REF stRef = {CFG_DB_NONE, uiSrcDbId, 1};
    if (uint32_t uiRet = CMF_DBInfo_GetAllTableName(&stRef, &uiNum, &pacNames))
        return Fail(uiRet, "GetTblNames");
    Block<NAME> pstOwner(pacNames);
    for (uint32_t uiTbl = 0; uiTbl < uiNum; ++uiTbl) {
        if (MIM_LIB_IsDevelopSysTbl(pacNames[uiTbl], pstLocal))
            continue;
        uint32_t uiClassId = 0;
        uint32_t uiRet = MIM_LIB_GetClassIdbyClassName(pacNames[uiTbl], &uiClassId, pstLocal);
        if (!uiRet)
            uiRet = ReplaceRecords(uiClassId, uiSrcDbId, uiRdbId, uiMasterDbId, pstLocal);
        if (uiRet) {
            CFG_DEBUG("merge of table %s failed: 0x%x\r\n", pacNames[uiTbl], uiRet);
            return uiRet;
        }
    }
    return CFG_OK;
}

} // namespace

uint32_t CFG_RestoreBaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiRdbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiRdbId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreBaseRDB");
    char szPath[CFG_PATH_LEN], szName[16];
    if (uint32_t uiRet = ChooseBaseFile(szPath, pstLocal))
        return Fail(uiRet, "MakeBaseDB");
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, uiVrID, szName))
        return Fail(uiRet, "MakeNameForRDB");
    if (uint32_t uiRet = MIM_DRM_RestoreWholeDb(szPath, szName, CFG_PATH_LEN, puiRdbId, PLT_RESTORE_RUNNING))
        return Fail(uiRet, "WholeBaseRdb");
    CFG_DEBUG("Finish to restore the baserdb from file <%s>... \r\n", szPath);
    uint32_t uiRet = InstallPackages(szName, uiLrID, uiVrID, *puiRdbId, pstLocal);
    if (uiRet)
        CloseAndDrop(*puiRdbId, szName);
    return uiRet;
}

uint32_t CFG_BuildBaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    char szName[16];
    uint32_t uiRdbId = CFG_DB_NONE;
    MIM_UpdateStartupPerfNode(0, 2, 0);
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, uiVrID, szName))
        return Fail(uiRet, "MakeNameForRDB");
    {
        PerfSpan span(pstLocal, CFG_PERF_RESTORE_RDB);
        if (uint32_t uiRet = CFG_RestoreBaseRDB(uiLrID, uiVrID, &uiRdbId, pstLocal))
            return Fail(uiRet, "RestoreBase");
    }
    uint32_t uiRet = MIM_LCS_MergeSpecDB2RDB(uiRdbId, uiLrID, uiVrID, 0, pstLocal);
    if (uiRet)
        Fail(uiRet, "MergeSpec");
    else if (uiVrID == 0)
        uiRet = Describe(uiLrID, pstLocal);
    if (uiRet) {
        CloseAndDrop(uiRdbId, szName);
        return uiRet;
    }
    MIM_ResetMasterCache(pstLocal);
    MIM_UpdateStartupPerfNode(0, 3, 0);
    return CFG_OK;
}

uint32_t CFG_MergeDb2BaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMasterDbId, const char *szPath,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "MergeDb2BaseRDB");
    uint32_t uiOpenFailed = 0, uiDbId = CFG_DB_NONE;
    uint32_t uiRet = CMF_TPC_RestoreWithMimCheck(szPath, MERGED_DB, "", 1, nullptr, 0, pstLocal ? pstLocal->ThisCid : 0,
                                                 &uiOpenFailed);
    Note("MergeDb2Rdb", uiOpenFailed);
    if (uiRet)
        return uiRet;
    if ((uiRet = CMF_TPC_OpenDB(szPath, MERGED_DB, &uiDbId))) {
        DEP_ClearUninstall();
        CMF_TPC_DropDB(MERGED_DB, 1);
        return Fail(uiRet, "OPEN_DB");
    }
    DEP_RDB_INFO stRdb{};
    uiRet = DEP_GetRDBInfo(uiLrID, uiVrID, &stRdb);
    if (uiRet)
        Fail(uiRet, "GetRDBInfo");
    else
        uiRet = MergeTables(uiDbId, stRdb.uiDbId, uiMasterDbId, pstLocal);
    CloseAndDrop(uiDbId, MERGED_DB);
    return uiRet;
}

uint32_t MIM_InitVeriCodeData(uint32_t uiMasterDbId, uint32_t uiLrID, uint32_t, uint32_t uiRdbId,
                              CFG_LOCAL_DATA *pstLocal)
{
    if (uiLrID != 0)
        return CFG_OK;
    // Applications must not take what they have for what a protected start left over.
    const bool bDcn = HasOnlyManagementNetwork(pstLocal);
    auto *pfnLocations = bDcn ? MIM_UpdateAllLocVeriCodeTableRec : MIM_InitLocVeriCodeTableRec;
    if (uint32_t uiRet = pfnLocations(uiMasterDbId, uiRdbId, pstLocal))
        return Fail(uiRet, "AllLocVeriCode");
    if (uint32_t uiRet = MIM_InitCompVeriCodeTableRec(uiMasterDbId, uiRdbId, pstLocal))
        return Fail(uiRet, "InitCompVeriCode");
    return CFG_OK;
}
