#include "restore/startup_record.h"

#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "restore/dcn.h"
#include "restore/replay/second_restore.h"
#include "restore/source/chain.h"
#include "restore/start_log.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t FROM_FILE = 0, CLEARED = 4; // what the description's extra information comes from
constexpr uint32_t CONFIG_ID = 1, CHANGE_ID = 1;

// The record of the startup file in the startup table.
uint32_t RecordFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t uiChangeId, CFG_LOCAL_DATA *pstLocal)
{
    // The file has more than what runs, or less.
    const bool bOther = uiVrID == 0 && (HasOnlyManagementNetwork(pstLocal) || HasStore(pstLocal));
    CFG_CFGFILE_REC stRec{.uiLsID = uiLrID,
                          .uiVsID = uiVrID,
                          .uiConfigID = bOther ? CFG_CONFIG_ID_UNKNOWN : CONFIG_ID,
                          .uiUsrCfgChgId = uiChangeId};
    if (uint32_t uiRet = CopyText(stRec.aucFileName, szName))
        return uiRet;
    CFG_CalculateCfgFileCRCCode(uiLrID, uiVrID, szName, &stRec.uiFileCrc, pstLocal);
    return CFG_UpdateCfgFileRecord(&stRec, pstLocal);
}

// Each step needs the one before.
void RecordStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateCurrStartupFile(uiLrID, uiVrID, szName, pstLocal)) {
        LogStep(uiRet, "CFG restore execute over Vsid=%u, CurrStartFile=%s.", uiVrID, szName);
        Fail(uiRet, "UpdateCurrStart");
        return;
    }
    // With warnings, the running configuration is not what the file says.
    const CFG_RECOVER_INFO *pstRecover = CFG_GetVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    const bool bWarned = pstRecover && pstRecover->ucResult == CFG_RECOVER_WARNING;
    if (uint32_t uiRet = RecordFile(uiLrID, uiVrID, szName, bWarned ? 0 : CHANGE_ID, pstLocal)) {
        Fail(uiRet, "UpdateCfg");
        return;
    }
    if (SecondRestoreRuns(pstLocal)) // somebody may have chosen another one while it was put off
        return;
    if (uint32_t uiRet = CFG_UpdateNextStartupFile(uiLrID, uiVrID, szName, pstLocal)) {
        LogStep(uiRet, "CFG restore execute over Vsid=%u, NextStartFile=%s.", uiVrID, szName);
        Fail(uiRet, "UpdateNext");
    }
}

} // namespace

uint32_t CFG_UpdateStartupInfoWhenVsRestoreEnd(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal)
{
    const bool bSavedAtOnce = SavesEachCommit(pstLocal->stPolicy);
    if (bSavedAtOnce && strcmp(szName, CFG_ISSU_DB_FILE) == 0) {
        Note("NoNeedUpdate");
        return CFG_OK;
    }
    RecordStartupFile(uiLrID, uiVrID, szName, pstLocal);
    if (bSavedAtOnce && CFG_IsDbFile(szName, pstLocal))
        return CFG_OK; // it brought its description along
    char szPath[256] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    CFG_VsInfoInRDBCreate(uiLrID, uiVrID, pstLocal);
    const CFG_EXTRA_INFO stNone{};
    CFG_SetCfgExtraInfo2RDBDes(uiLrID, uiVrID, &stNone, CLEARED, pstLocal);
    return CFG_RestoreRDBDesFromTxtFile(uiLrID, uiVrID, szPath, pstLocal);
}

uint32_t CFG_UpdateStartupInfoWhenChangeCCMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateCurrStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return Fail(uiRet, "UpdateCurrStart");
    RecordFile(uiLrID, uiVrID, szName, CHANGE_ID, pstLocal);
    return Report(CFG_UpdateNextStartupFile(uiLrID, uiVrID, szName, pstLocal), "UpdateNext");
}

uint32_t CFG_UpdateStartupInfoWhenCfgStartMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateCurrStartupFile(uiLrID, uiVrID, "", pstLocal))
        return Fail(uiRet, "UpdateCurrStart");
    CFG_DeleteCfgFileRecord(uiLrID, uiVrID, szName, pstLocal);
    if (uint32_t uiRet = CFG_UpdateNextStartupFile(uiLrID, uiVrID, "", pstLocal))
        return Fail(uiRet, "UpdateNextStart");
    return CFG_SynQebcfg2PeerHome(1, pstLocal);
}

uint32_t CFG_RestoreRDBDesFromTxtFile(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("parse cfgfile info from %s", szPath);
    CFG_EXTRA_INFO stInfo{};
    if (uint32_t uiRet = CFG_GetExtraInfoFromConfigurationFile(szPath, &stInfo, pstLocal))
        return Fail(uiRet, "GetExtraInfo");
    return Report(CFG_SetCfgExtraInfo2RDBDes(uiLrID, uiVrID, &stInfo, FROM_FILE, pstLocal), "SetCfgExtraInfo");
}
