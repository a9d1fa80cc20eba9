// Every 48 hours the active board checks that the next startup file still holds the running
// configuration; if it doesn't, the next automatic saves are forced.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_DB_FORCED_SAVES = 3;

struct CFG_DB_BAKCHK_STATE {
    uint32_t uiCheckRunning;
    uint32_t uiRecoveryFlag; // saves are forced
    uint32_t uiForcedLeft;
    CFG_TIMER stTimer; // owner: the local data
};

extern "C" {

uint32_t CFG_StartDBBackupCheckTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopDBBackupCheckTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_DBBackupCheckTimeOut;
bool CFG_CheckBackupDBCond(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBBackupStartupFileVerify(CFG_LOCAL_DATA *pstLocal); // the verification of the boards ends it

uint32_t CFG_IsInBakupDBCheckStatus(CFG_LOCAL_DATA *pstLocal);
void CFG_SetBakupDBCheckStatus(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDBRecoveryAutoSaveFlag(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDBRecoveryAutoSaveNotEnd(CFG_LOCAL_DATA *pstLocal);

// The check has failed: forces saves. 1: no check runs.
uint32_t CFG_SetDBRecoveryAutoSave(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateDBRecoveryAutoSave(CFG_LOCAL_DATA *pstLocal);   // counts a forced save; 1: it was none
uint32_t CFG_DBRecoveryAutoSaveParaInit(CFG_LOCAL_DATA *pstLocal); // all is well again

bool CFG_IsCurStartupMiniSystemMode(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The verification that a check has asked for is over, perhaps without a result, or has never begun.
// The next one is somebody else's.
void EndBackupCheck(CFG_LOCAL_DATA *pstLocal);
