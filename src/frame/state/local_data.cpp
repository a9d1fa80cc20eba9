#include "frame/state/local_data.h"

#include <cstdlib>
#include <cstring>

#include "file/save/save.h"
#include "frame/queue/queue_schedule.h"
#include "ha/upgrade/script_lock.h"

namespace
{

// How many sessions there may be: reserved for the system, temporary ones, and users'.
constexpr uint32_t MAX_RESERVED_SESSIONS = 32;
constexpr uint32_t MAX_TEMPORARY_SESSIONS = 512; // well above the inner actions that may run before some are held
constexpr uint32_t MAX_USER_SESSIONS = 64;

} // namespace

uint32_t SchedulingMode()
{
    const char *szMode = getenv("CMF_SCH_MODE");
    if (szMode && strstr(szMode, "WT_FIRST"))
        return CFG_SCH_WRITE_FIRST;
    return szMode && strstr(szMode, "RD_FIRST") ? CFG_SCH_READ_FIRST : 0;
}

void SetStartValues(CFG_LOCAL_DATA *pstLocal, uint32_t uiPid, uint32_t uiCid)
{
    CFG_LOCAL_DATA &stLocal = *pstLocal;
    stLocal.ThisPid = stLocal.PeerPid = uiPid;
    stLocal.ThisCid = uiCid;
    QEB_GetEnvValue(PLT_ENV_LOCATION, &stLocal.uiBoardId);
    QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &stLocal.uiLrID);
    stLocal.LocID = UINT32_MAX;
    stLocal.enSchMode = SchedulingMode();
    stLocal.TmrNameID = UINT32_MAX;
    stLocal.uiVsMode = UINT32_MAX;
    stLocal.uiDepDbId = CFG_DB_NONE;
    stLocal.stRdm.uiDbId = CFG_DB_NONE;

    stLocal.MaxDefSsnNum = MAX_RESERVED_SESSIONS;
    stLocal.MaxCommSsnNum = MAX_TEMPORARY_SESSIONS;
    stLocal.MaxUserSsnNum = MAX_USER_SESSIONS;
    stLocal.MaxSsnNum = MAX_RESERVED_SESSIONS + MAX_TEMPORARY_SESSIONS + MAX_USER_SESSIONS;
    stLocal.usDataReadySsnId = CFG_SESSION_NONE;
    stLocal.stScriptLock = CFG_NO_SCRIPT_LOCK;
    stLocal.stSession.usCollectLockSsnId = CFG_SESSION_NONE;
    PLT_ListInit(&stLocal.stSession.stSaveLocks);
    CFG_CONFIG_INIT_CTX &stInit = stLocal.stSession.stConfigInit;
    stInit.usCfgInitAllSsnId = stInit.usOwnerSsnId = stInit.usCfgInitSsnId = CFG_SESSION_NONE;

    stLocal.stBackupCb.PromtPrimarySession = CFG_SESSION_NONE;
    stLocal.stBackupCb.uiBatchTransId = CFG_TRANS_NONE;
    stLocal.stHa.stSpecificSync = {};
    stLocal.ucOldStandby = 1;
    PLT_ListInit(&stLocal.stHa.stScriptSessions);
    stLocal.stHa.usFullSyncSsnId = stLocal.stHa.usUpgradeSsnId = CFG_SESSION_NONE;
    stLocal.stHa.uiIssuBakTransId = CFG_TRANS_NONE;
    stLocal.stVerifyMock.uiPeriod = CFG_VERIFY_PERIOD;
    InitVsHandles(pstLocal);
}

void CFG_FreeMimlibInfoItem(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal && pstLocal->stHead.pstInfoCode)
        CMF_InfoCodeManager_Destruct(pstLocal->stHead.pstInfoCode);
}
