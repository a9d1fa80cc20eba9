// Wait queues: one table of numbered queues for the whole component, of which every domain
// owns a few, one for each kind of waiting. CFG_QUEUE_NONE names no queue.
#pragma once
#include "cfg.h"

struct CFG_MSG_QUEUE {
    uint16_t usQueueID; // its own index in the table
    uint16_t usIsFree;  // 1 free, 0 in use
    DLL_LIST stMsgList; // CFG_WAIT_MSG_BUF, in the order in which they run
};
inline constexpr uint16_t CFG_QUEUE_NUM = 180;

extern "C" {

// The table. With 0 queues there is none. Everything that tears down may be called twice.
uint32_t CFG_InitQueueList(CFG_LOCAL_DATA *pstLocal, uint16_t usNum);
uint32_t CFG_DestoryQueueList(CFG_LOCAL_DATA *pstLocal);

// A free queue, and back: its messages are dropped without an answer. Identifiers that name
// no queue are ignored.
uint32_t CFG_AllocQueue(CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_DestoryQueue(CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId);
void CFG_ReinitQueueOnPromPrimary(CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId);

bool CFG_IsNullQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal); // no such queue, free or empty

// The domain's queue of a kind. No domain: CFG_ERR_LRVR_NOT_EXSIT and CFG_QUEUE_NONE.
uint32_t CFG_GetShareQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetExcludeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetAppQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetSsnExcludeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetEditPipeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetEditTmpltQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetInnerActWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);

// The same for the domain of a session or of a message's session; commits wait in the queue
// of the component's own logical system.
uint32_t CFG_GetWaitQueueIDByMsg(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetAppQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetExcludeQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);

// For other components: the logical system's queue of waiting commits.
uint32_t CFG_GetCommitWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);
uint32_t CFG_GetCommitQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId);

} // extern "C"
