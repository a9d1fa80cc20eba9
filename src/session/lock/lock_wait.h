// How long a request waits in its domain's queue for a lock that it was refused.
#pragma once
#include "session/lock_cb.h"

inline constexpr uint32_t CFG_LOCK_WAIT_LONG_MS = 3600 * 1000;

// A code when it may not wait at all.
uint32_t GetLockWait(const CFG_LOCK_REQ &stReq, const DMS_MSG &stMsg, uint32_t &uiMs, CFG_LOCAL_DATA *pstLocal);

// The standby's first copy keeps everybody out, and ends by itself, at the latest some minutes after the standby has
// fallen silent: whoever meets it waits for its end. Then those who have waited take turns, and one who meets another
// user's lock waits for that as long as his session does at any other time, or a minute.
void EndWaitForFirstCopy(CFG_LOCAL_DATA *pstLocal);
