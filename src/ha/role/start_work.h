// The component is told to work, on the active or on the standby board; and the active board
// hears of a new standby, connects to it and begins the batch backup.
#pragma once
#include "cfg.h"

extern "C" {

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsStartWork;
uint32_t CFG_StartWork(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
CFG_COMP_FSM_FN CFG_Comp_StartWorkNotifyOnInit; // pvArg: the order
void CFG_CheckEnv(CFG_LOCAL_DATA *pstLocal);    // how conflicts are treated, from the environment

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsNewBackup;
uint32_t CFG_BackupConnectProc(uint32_t uiPeerCid, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
