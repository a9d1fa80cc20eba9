// How the rest of the component starts a backup event. Three forms, by who waits:
//
//   TellStandby     nobody; the caller goes on at once
//   HandToStandby   nobody, but the event has a notify that ends the matter and frees the handle
//   AskStandby      a queued request, which the event's notify carries on
//
// Without a standby each gives 0, and a notify has run inside the call. Each reports its own
// failure; the codes are those of CFG_ExecBackupNew.
//
// A standby that was silent or could not follow is filled anew, and takes nothing away from what this
// board has done. Only who commits hears of it (event/commit_event.cpp).
#pragma once
#include "backup/execute.h"
#include "backup/request_key.h"
#include "frame/failure.h"

// For events without a notify. The handle is needed only during the call, so it may be on the
// stack. While flow control holds the event, the session that it is about cannot be deleted.
uint32_t TellStandby(CFG_BAK_EVT enEvent, const void *pvHandle, CFG_LOCAL_DATA *pstLocal,
                     uint16_t usSessionId = CFG_SESSION_NONE);

// The handle is freed whatever happens.
uint32_t HandToStandby(CFG_BAK_EVT enEvent, Block<void> pvHandle, CFG_LOCAL_DATA *pstLocal,
                       uint16_t usSessionId = CFG_SESSION_NONE);

// The handle is freed whatever happens. The request may be gone when the call returns; when it goes
// later, the notify never runs. In the form without a handle, the request's key is the handle.
uint32_t AskStandby(CFG_BAK_EVT enEvent, Block<void> pvHandle, CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal);
uint32_t AskStandby(CFG_BAK_EVT enEvent, CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal);

// The wait of a request has ended. True: it only waited for the standby, and has now been carried
// on as if that had agreed; the event runs to its end by itself.
bool GoOnWithoutStandby(CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal);
