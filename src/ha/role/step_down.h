// The board stops being active, stops altogether, loses its standby, or is overloaded.
#pragma once
#include "cfg.h"

extern "C" {

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsStopPrimary;
CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsStopWork;
uint32_t CFG_DelSessionOnStopPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestroyVrCtrlInfoOnStopPrimary(CFG_LOCAL_DATA *pstLocal);

// The standby is gone: whatever waited for it goes on without.
CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsBackupGone;
void CFG_ClearResOnBackupGone(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearReqAppdbResOnBackupGone(CFG_LOCAL_DATA *pstLocal);

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsOverLoad;
uint32_t CFG_ProcOvLoad(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
CFG_SUBIF_FN CFG_OnMsgHaMsgTypeCpuOverLoad;

} // extern "C"
