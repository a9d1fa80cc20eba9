// Letting queued requests run: each is handled again as if it had just arrived, as soon as the
// locks of its domain allow.
#pragma once
#include "frame/queue/queue.h"
#include "frame/state/domain.h"

// Which of the waiting requests come first, as the environment says: 0 or CFG_SCH_*.
uint32_t SchedulingMode();

extern "C" {

// Runs the first request of a queue; one that still has to wait queues itself anew.
uint32_t CFG_ScheduleQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);

// The edit pipelines: the head runs in place and leaves only when its handler is done with it.
uint32_t CFG_ScheduleEditPipeQueue(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ScheduleOnePipeQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);

// The requests of one domain that wait for a lock: all virtual systems share the logical
// system's queues, or the domain has its own.
uint32_t CFG_ScheduledQueueOnAttached(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ScheduledQueueOnDetached(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// Whether the locks let a request that needs an exclusive or a shared lock run now.
bool CFG_IsCanScheduleExclusiveQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanScheduleExclusiveQueue4LR(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanScheduleExclusiveQueue4VR(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanScheduleSharedQueue(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanScheduleSharedQueue4LR(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanScheduleSharedQueue4VR(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

bool CFG_HasLrExcludeMsgWaitSchedule(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_HasLrShareMsgWaitSchedule(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// A session whose transaction holds a lock here also waits in the queue: its request may run
// under its own lock. A null queue has no waiting session.
bool CFG_HasTransLockSameSessionLock(const CFG_LOCK_CB *pstLockCb, const CFG_MSG_QUEUE *pstQueue);

// Shared requests have waited for ten minutes behind an exclusive one.
bool CFG_IsShareQueueWaitOverTime(uint32_t uiVrID, uint64_t ullStamp);

} // extern "C"
