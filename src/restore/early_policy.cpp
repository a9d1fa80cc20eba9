/*
 * Fills stPolicy and the product name policy of the local data from one of two sources. The small
 * policy database is tried first; an error from it leads to the base database. Both ways run
 * alike: find the file, load it as a temporary database, read the policy record, share it with the
 * platform, read the product name policy, then close and drop the database. Once a database is
 * open, a failed read no longer cuts this short, so nothing stays loaded.
 */
#include "restore/early_policy.h"

#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "restore/database/database_load.h"

namespace
{

constexpr char SHIPPED_FOLDER[] = "../reslink/mim";

} // namespace

void ShareConfigPolicy(CFG_LOCAL_DATA *pstLocal)
{
    // stHead holds a copy, which does not follow later changes of stPolicy by itself.
    pstLocal->stHead.ucStartupSaveMode = pstLocal->stPolicy.ucStartupSaveMode;
}

uint32_t CFG_RestoreConfigPolicyBeforeSystemStart(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_RestoreConfigPolicyBeforeSystemStart_comcbdat(pstLocal);
    Note("Policy_ComCb", uiRet);
    // A path that cannot be made, a database that cannot be opened and a failed read of the policy
    // record all count as errors and lead to the second source.
    if (!uiRet)
        return CFG_OK;
    uiRet = CFG_RestoreConfigPolicyBeforeSystemStart_baseconfig(pstLocal); // that file is damaged
    return Report(uiRet, "Policy_Base");
}

uint32_t CFG_RestoreConfigPolicyBeforeSystemStart_comcbdat(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_MakeDamViewDBFullPath(szPath, sizeof(szPath), pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_RestoreAndOpenDamViewDB(szPath, CFG_DAM_VIEW_DB_NAME, SHIPPED_FOLDER, &uiDbId, pstLocal))
        return uiRet;
    // The code is kept instead of returned at once, since the open database must still be closed
    // and dropped below.
    uint32_t uiRet = CFG_GetExConfigPolicy(&pstLocal->stPolicy, uiDbId, pstLocal);
    if (uiRet)
        Fail(uiRet, "initConfigPly");
    ShareConfigPolicy(pstLocal);
    // The result is ignored: lacking the product name policy does not send the start to the base
    // database.
    CFG_RestoreCfgPolicyBeforeSystemStart(pstLocal, uiDbId);
    CMF_DBCloseDB(uiDbId);
    CMF_DBDropDB(CFG_DAM_VIEW_DB_NAME, 1);
    CFG_DEBUG("Finish to restore the baserdb from file <%s> for restoreing configuration policy... \r\n", szPath);
    return uiRet;
}

uint32_t CFG_RestoreCfgPolicyBeforeSystemStart(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbId)
{
    uint32_t &uiValue = pstLocal->stRestore.uiProductNamePolicy;
    // Cleared first, so that a value from an earlier read does not pass for a new one when the
    // select finds nothing.
    uiValue = 0;
    return CFG_GetDamCfgPolicyByType(&uiValue, CFG_POLICY_PRODUCT_NAME, uiDbId);
}

uint32_t CFG_MakeDamViewDBFullPath(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    return ChooseFile("data/com_cb_cfg.dat", "../reslink/mim/com_cb_cfg.dat", szPath, uiSize, "damViewPath");
}

uint32_t CFG_RestoreAndOpenDamViewDB(const char *szPath, const char *szName, const char *szDir, uint32_t *puiDbId,
                                     CFG_LOCAL_DATA *)
{
    return RestoreAndOpen(szPath, szName, szDir, puiDbId);
}

uint32_t CFG_GetExConfigPolicy(CFG_CONFIG_POLICY_REC *pstRec, uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    // The record is read straight into the caller's structure, whose packed layout must therefore
    // match that of the table.
    CMF_DB_RECBUF stBuf = {.usRecNum = 1, .uiBufLen = sizeof(*pstRec), .pucBuf = reinterpret_cast<uint8_t *>(pstRec)};
    uint32_t uiRet = CMF_DBSelectAllRec(uiDbId, CFG_TBL_POLICY_EX, nullptr, nullptr, &stBuf);
    if (uiRet)
        Fail(uiRet, "DBSelect");
    // Also the default must be one that the platform can carry out.
    pstRec->ucCkpSavePolicy = CMF_YosAdaptCkpSavePolicy(pstRec->ucCkpSavePolicy);
    return uiRet;
}

uint32_t CFG_GetDamCfgPolicyByType(uint32_t *puiValue, uint32_t uiType, uint32_t uiDbId)
{
    if (!puiValue)
        return 1;
    constexpr uint8_t FIELD_VALUE = 1;
    CMF_DB_CONDS stConds{};
    // With uiType 87, the four bytes of 87 are compared with field 0, and only field 1 of the
    // matching record comes back. That is why a buffer of four bytes is enough.
    stConds.usNum = 1; // field 0 is the type
    memcpy(stConds.astCond[0].aucValue, &uiType, sizeof(uiType));
    const CMF_DB_FIELDS stFields = {1, {FIELD_VALUE}};
    CMF_DB_RECBUF stBuf = {
        .usRecNum = 1, .uiBufLen = sizeof(*puiValue), .pucBuf = reinterpret_cast<uint8_t *>(puiValue)};
    return CMF_DBSelectAllRec(uiDbId, CFG_TBL_POLICY, &stConds, &stFields, &stBuf);
}

// ---- From the base database ---------------------------------------------------------------

uint32_t CFG_RestoreConfigPolicyBeforeSystemStart_baseconfig(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN], szName[16];
    uint32_t uiLrID = 0, uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_MakeBaseDBFullPath(szPath, sizeof(szPath), pstLocal))
        return Fail(uiRet, "MakeBaseDB");
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    // CFG_DropAllRDB builds the same kind of name for a domain's running database. The base
    // database must not stay behind under it, so CloseAndDrop removes it below.
    CFG_MakeNameForRDB(uiLrID, 0, szName);
    if (uint32_t uiRet = MIM_DRM_RestoreWholeDb(szPath, szName, CFG_PATH_LEN, &uiDbId, PLT_RESTORE_RUNNING))
        return Fail(uiRet, "WholeBaseRdb");
    uint32_t uiRet = CFG_ConfigPolicyGet(&pstLocal->stPolicy, pstLocal);
    if (uiRet)
        Fail(uiRet, "initConfigPly");
    ShareConfigPolicy(pstLocal);
    CFG_RestoreCfgPolicyBeforeSystemStart_baseconfig(pstLocal);
    CloseAndDrop(uiDbId, szName);
    CFG_DEBUG("Finish to restore the baserdb from file <%s> for restoreing configuration policy... \r\n", szPath);
    return uiRet;
}

uint32_t CFG_RestoreCfgPolicyBeforeSystemStart_baseconfig(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiValue = pstLocal->stRestore.uiProductNamePolicy;
    uiValue = 0;
    // Unlike CFG_GetDamCfgPolicyByType, this lookup is given no database id; the caller therefore
    // runs it while the base database is still loaded.
    return CFG_GetCfgPolicyByType(&uiValue, CFG_POLICY_PRODUCT_NAME, pstLocal);
}
