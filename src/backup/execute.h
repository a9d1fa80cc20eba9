// The master's side of a backup event: compose, send, and go on with the caller's work.
#pragma once
#include "backup/registry.h"

extern "C" {

// Mirrors a step to the standby and lets the event's notify continue the work.
//
// 0 and a transaction number: under way; the notify runs later, exactly once, unless the
// transaction is abandoned. 0 and CFG_TRANS_NONE: nothing to wait for; the notify has already
// run inside the call. CFG_ERR_BAK_TYPE_NOT_REG or CFG_ERR_IS_ON_BATCH_BACKUP: refused, and no
// notify runs. Any other code: the notify has already run with that failure.
uint32_t CFG_ExecBackupNew(uint32_t uiSvcIdx, uint32_t uiEvt, void *pvHandle, uint32_t uiTimeOutMs,
                           uint32_t *puiTransId, CFG_LOCAL_DATA *pstLocal);

// Gives a transaction up: the standby is told to forget it, and its notify never runs.
uint32_t CFG_PrimaryDestroyBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
