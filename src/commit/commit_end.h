// What every commit gives back when it ends, in whichever way. The rest is each end's own: the answer, the
// candidate, what the standby hears.
#pragma once
#include "session/lock/lock.h"

struct CFG_WAIT_MSG_BUF;

// The lock, the domain's mark that the logical system's configuration changes, the session, which is READY
// again, and what the commit would have changed.
void ReleaseCommit(uint16_t usSessionId, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal);

// The last step: the request goes, and its context with it.
uint32_t RemoveCommitRequest(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
