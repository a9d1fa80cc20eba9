/*
 * Settles the configuration identifiers after a restore and spreads them.
 * CFG_UpdateLrConfigIDAfterRestore takes them from the difference points, or from fallbacks, and
 * writes them to the local data, the virtual systems, the private information of the database and,
 * through CFG_CalcStartupConfigIDAfterRestore, the record of the next startup file. After a
 * replay, CFG_InitVsAllConfigIDAfterBuildrunRestore runs that for virtual system 0 and then starts
 * the given system's numbers at 1. CFG_ResetAllConfigIDForSlave goes the other way and sets them
 * to 0.
 */
#include "restore/restored_id.h"

#include <algorithm>

#include "file/configuration_file.h"
#include "file/save/own_save.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/model/point.h"
#include "restore/dcn.h"
#include "vs/description.h"

// Failures to find an identifier are logged and replaced by a fallback; the result tells how the
// update of the startup file's record went.
uint32_t CFG_UpdateLrConfigIDAfterRestore(uint32_t uiBuildrun, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateLrConfigID");
    const uint32_t uiLrID = pstLocal->uiLrID;
    uint32_t uiBase = 0, uiId = 0, uiUserId = 0;
    // With 41 as the last number, a replay goes on with 42 for both identifiers. Without a replay
    // uiId stays 41, and the user's number is looked up for that point.
    uint32_t uiRet = CMF_DBDiff_GetEntirety(0, 0, &uiBase, &uiId, pstLocal);
    if (uiRet) {
        // No entirety of points: the last point gives the identifier, and the user's number comes
        // from the virtual system unless a text was replayed, since line of numbers is then set
        // from uiId below.
        uiId = CMF_DBDiff_GetLastPoint(0, pstLocal);
        uiRet = uiBuildrun ? CFG_OK : CFG_VsUserConfigGet(uiLrID, 0, &uiUserId, pstLocal);
    } else if (uiBuildrun) {
        ++uiId;
    } else if (uint32_t uiPointRet = CMF_DBDiff_GetUserPointNumber(0, uiId, &uiUserId, pstLocal)) {
        Fail(uiPointRet, "GetUserPoint");
        uiRet = CFG_VsUserConfigGet(uiLrID, 0, &uiUserId, pstLocal);
    }
    if (uiRet)
        Fail(uiRet, "VsUserConfigGet");
    // Zero is not a valid outcome here: if nothing was found, both numbers begin at 1.
    uiId = std::max(uiId, 1u);
    uiUserId = uiBuildrun ? uiId : std::max(uiUserId, 1u);

    pstLocal->uiConfigID = pstLocal->uiSyncDiffConfigID = uiId;
    SetConfigIdsOfAllVs(uiLrID, uiUserId, uiId);
    // A save before the next commit must say that it holds what was merged or replayed.
    if (uint32_t uiDbId = CFG_DB_NONE; CFG_GetRDBID(uiLrID, 0, &uiDbId, pstLocal) == CFG_OK)
        Report(CFG_UpdateDBPrivInfo(uiLrID, 0, uiId, uiDbId, pstLocal), "UpdateDBPriv");

    // An empty name together with success means that there is no record to update, and the result
    // stays CFG_OK.
    char szStartup[CFG_PATH_LEN] = "";
    uiRet = CFG_GetNextStartupFile(uiLrID, 0, szStartup, pstLocal);
    if (uiRet)
        Fail(uiRet, "GetNextStart");
    else if (szStartup[0])
        uiRet = CFG_CalcStartupConfigIDAfterRestore(szStartup, uiBuildrun, uiId, pstLocal);
    CFG_DEBUG("Update system configuration folw id %u, result 0x%08x\r\n", uiId, uiRet);
    return uiRet;
}

// Writes into the file's record the identifier up to which the file matches the running
// configuration, or CFG_CONFIG_ID_UNKNOWN if it does not.
uint32_t CFG_CalcStartupConfigIDAfterRestore(const char *szStartup, uint32_t uiBuildrun, uint32_t uiConfigId,
                                             CFG_LOCAL_DATA *pstLocal)
{
    if (!uiBuildrun && HasStore(pstLocal)) // the startup file is not what runs, and the numbers go on
        return CFG_OK;
    CFG_CFGFILE_REC stRec{};
    if (uint32_t uiRet = CFG_GetCfgFileRecord(pstLocal->uiLrID, 0, pstLocal, szStartup, &stRec))
        return Fail(uiRet, "GetCfgFileRec");
    char szPath[CFG_PATH_LEN] = "";
    CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, szStartup, szPath, pstLocal);
    // A zip counts as a database if a valid one is inside; that check needs the full path, while
    // the tests of the kind of file take the name.
    const bool bWithDatabase = CFG_IsDatFile(szStartup, pstLocal) ||
                               (CFG_IsZipFile(szStartup, pstLocal) && CFG_IsDatStartupFileValid(szPath, pstLocal));
    // The order of the cases matters: a file that differs from what runs is unknown even after a
    // replay. With base 10 and last 14 the file gets 10. With base 0, or last equal to base,
    // nothing was merged on top, and the number comes from uiConfigId or the user's identifier.
    uint32_t uiBase = 0, uiLast = 0;
    const bool bOfUpgrade = IsInUpgrade(pstLocal); // which may have saved what runs there
    if (HasOnlyManagementNetwork(pstLocal) || (bOfUpgrade && !KeepsStartupFileUpToDate(0, pstLocal)))
        stRec.uiConfigID = CFG_CONFIG_ID_UNKNOWN; // the file has something else than what runs
    else if (uiBuildrun)
        stRec.uiConfigID = 1;
    else if (CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal) == CFG_OK && uiBase && uiLast > uiBase)
        stRec.uiConfigID = uiBase; // the start has merged commits that the file has not got
    else
        stRec.uiConfigID = bWithDatabase ? uiConfigId : DEP_VsUserConfigIDGet(pstLocal->uiLrID, 0);
    if (uint32_t uiRet = CFG_UpdateCfgFileRecord(&stRec, pstLocal))
        return Fail(uiRet, "UpdateCfgFile");
    return CFG_OK;
}

uint32_t CFG_InitVsAllConfigIDAfterBuildrunRestore(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Has to come before the setters below: it writes the identifiers of all virtual systems, and
    // would otherwise overwrite the 1 set for this one.
    if (uiVrID == 0)
        Report(CFG_UpdateLrConfigIDAfterRestore(1, pstLocal), "UpdateLrConfig");
    UpdateChoiceOnStart(uiVrID, true, pstLocal);
    DEP_VsUserConfigIDSet(uiLrID, uiVrID, 1);
    DEP_VsConfigIDSet(uiLrID, uiVrID, 1);
    DEP_SetVsConfigIDOfLastSave(uiLrID, uiVrID, 1);
    DEP_RestoreFlowIDRecordWithoutDat(uiLrID, uiVrID);
    return MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForResetVs(CFG_SESSION_NONE, uiVrID, pstLocal);
}

// Acts only if the database's flow identifier is 1; with any other number the identifiers stay as
// they are and the result is still CFG_OK.
uint32_t CFG_ResetAllConfigIDForSlave(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0;
    if (uint32_t uiRet = CFG_GetDBPrivInfo(uiLrID, uiVrID, &uiFlowId, nullptr, pstLocal))
        return Fail(uiRet, "GetDBPrivInfo");
    if (uiFlowId != 1)
        return CFG_OK;
    // 0 lies below the 1 that CFG_UpdateLrConfigIDAfterRestore gives at least, so it can't be
    // taken for one of its numbers.
    pstLocal->uiConfigID = pstLocal->uiSyncDiffConfigID = 0;
    SetConfigIdsOfAllVs(uiLrID, 0, 0);
    return CFG_OK;
}
