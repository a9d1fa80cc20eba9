// The commit that a rollback's command line makes while the rollback holds the lock.
#pragma once
#include "cfg.h"

extern "C" {

// May this session commit? If so, the rollback's agent hears how far it is.
uint32_t CFG_CheckCommitLockForRollback(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                        CFG_LOCAL_DATA *pstLocal);

} // extern "C"
