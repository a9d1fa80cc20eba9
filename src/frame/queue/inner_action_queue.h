// Inner actions of applications: how many of each class wait or run, a queue for those that
// come too fast, and how long they take.
#pragma once
#include "frame/state/domain.h"

struct CFG_INNER_MTN_CTX;

struct CFG_INNERACT_CLASS_NODE {
    uint32_t uiClassId;
    uint16_t waitQueueClassNum;   // running: queued in the wait queue until the answer
    uint16_t innerActQueClassNum; // held back in the inner-action wait queue
};
static_assert(sizeof(CFG_INNERACT_CLASS_NODE) == 8);

struct CFG_INNERACT_DBG_NODE {
    DLL_NODE stNode;
    uint32_t uiCid;
    uint32_t uiClassId;
    uint32_t uiNum;
    uint32_t uiTotalMs;
    uint32_t uiAverageMs;
};

inline constexpr uint32_t CFG_INNERACT_BUCKET_NUM = 1000;
inline constexpr uint32_t CFG_INNERACT_MAX_AT_ECM = 200; // no more leave the queue while so many ...
inline constexpr uint32_t CFG_INNERACT_MAX_WAITING = 50; // ... wait at the peer or in the wait queue

extern "C" {

// The counters of a domain. The hash functions are those of its table.
uint32_t CFG_InitWaitQueueHashTable(CFG_VR_CTRL_CB *pstVrCb);
uint32_t CFG_DestoryWaitQueueHashTable(CFG_VR_CTRL_CB *pstVrCb);
uint32_t CFG_WaitQueueHashFunc(const void *pvNode);
bool CFG_WaitQueueMatchFunc(const void *pvNode, const void *pvOther);

uint32_t CFG_AddWaitQueueCount(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteWaitQueueCount(DMS_MSG *pstMsg, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AddInnerActWaitQueueCount(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelInnerActWaitQueueCount(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
CFG_INNERACT_CLASS_NODE *CFG_GetClassNumNodeHash(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                                 CFG_LOCAL_DATA *pstLocal);
uint16_t CFG_GetWaitQueueClassNum(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                  CFG_LOCAL_DATA *pstLocal);
uint16_t CFG_GetInnerActQueClassNum(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetWaitQueInnerActNum(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // running, all classes
uint32_t CFG_GetWaitQueMsgCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetEcmKalvoQueNum(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal); // waiting at the request's peer

// The class of a request's first valid atom; CFG_ERR_PARA_INVALID without one.
uint32_t CFG_GetInnerActClassID(const DMS_MSG *pstMsg, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal);

// Holds a request back; the other two let the first ones go while the peers keep up.
uint32_t CFG_InsertInnerActMsgQueue(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckQueueIdIsValid(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ScheduleInnerActWaitQueue(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ScheduleOneInnerActWaitQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// How long requests take, by sender and class; kept for the logical system.
uint32_t CFG_SetInnerActMsgStartTime(CFG_INNER_MTN_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StatisticInnerActMsgTime(CFG_INNER_MTN_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);
CFG_INNERACT_DBG_NODE *CFG_FindInnerActDugNode(uint32_t uiCid, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestoryInnerActMsgDebugList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// Every ten minutes: slow classes are logged, and counters that drifted are put right.
uint32_t CFG_StartInnerActDebugTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_MaintainingInnerActMsg;
void CFG_PrintInnerActDebugStatic(CFG_LOCAL_DATA *pstLocal);
void CFG_CalibrateInnerActQueueData(CFG_LOCAL_DATA *pstLocal);
void CFG_CalibrateInnerActQueueClassNum(CFG_INNERACT_CLASS_NODE *pstNode);

} // extern "C"
