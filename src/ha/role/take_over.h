// The standby becomes the active board: it refuses what it cannot go on with, rebuilds its
// state and resumes what the old active board was doing (interrupted_session.h finds that,
// take_over_lock.h carries it out).
#pragma once
#include "cfg.h"

extern "C" {

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsPromptPrimary;
CFG_COMP_FSM_FN CFG_Comp_PromptPrimaryNotifyOnInit;
uint32_t CFG_RestoreSysResvSsn(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetConfigIdOnISSU(CFG_LOCAL_DATA *pstLocal); // both boards count from the same number again

} // extern "C"
