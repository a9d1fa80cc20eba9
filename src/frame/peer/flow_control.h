// Flow control towards peers: who cannot send now leaves a task behind, and hears when the peer
// takes messages again or has been silent for too long.
#pragma once
#include "frame/time/timer.h"

enum CFG_CTRLFLOW_TYPE : uint32_t { CFG_CTRLFLOW_BACKUP = 0, CFG_CTRLFLOW_PKTTRC = 1 };
enum CFG_CTRLFLOW_EVENT : uint32_t { CFG_CTRLFLOW_RELEASED = 1, CFG_CTRLFLOW_TIMEOUT = 2 };

enum CFG_FLOWADJUST : uint32_t { CFG_FLOWADJUST_THROTTLE = 1, CFG_FLOWADJUST_LIFT = 3 };

struct CFG_CTRLFLOW_TASK {
    DLL_NODE stNode;
    uint32_t uiCid;  // the peer whose release is awaited
    uint32_t uiType; // CFG_CTRLFLOW_TYPE
    void *pvOwner;
    uint32_t uiTimeoutLen;
    CFG_BASE_TIMER *pstTimer;
};

struct CFG_CTRLFLOW_ADJUST_NODE {
    DLL_NODE stNode;
    uint32_t uiCid;
    uint32_t uiAdjustType;
};

// The handler removes its task before it goes on.
typedef uint32_t CFG_CTRLFLOW_FN(uint32_t uiEvent, void *pvOwner, CFG_LOCAL_DATA *pstLocal);

#pragma pack(push, 4)
struct CFG_CTRLFLOW_ROW {
    uint32_t uiType;
    CFG_CTRLFLOW_FN *pfn;
    void *pvNone;
};
#pragma pack(pop)

// State of the local data.
struct CFG_CTRLFLOW_CB {
    DLL_LIST stTaskList;
    uint32_t uiReleasedCid; // whose release is being handled; 0 none
    uint32_t uiCreated;     // a task for it was created meanwhile
    DLL_LIST stAdjustList;  // CFG_CTRLFLOW_ADJUST_NODE
};

extern "C" {

extern const CFG_CTRLFLOW_ROW g_astCfgCtrlFlowTaskFuncTbl[2];

// A message that counts against the receiver's limit; null when it refuses traffic now.
DMS_MSG *CFG_MsgFlowCtrlAlloc(uint32_t uiSender, uint32_t uiReceiver, uint32_t uiLen);

CFG_CTRLFLOW_TASK *CFG_CreateFlowCtrlTask(uint32_t uiType, uint32_t uiCid, void *pvOwner, uint32_t uiMs,
                                          CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyCtrlFlowTask(CFG_CTRLFLOW_TASK *pstTask, CFG_LOCAL_DATA *pstLocal);
CFG_CTRLFLOW_TASK *CFG_GetFlowCtrlTaskByCid(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
const CFG_CTRLFLOW_ROW *CFG_GetFlowCtrlFuncTblByType(uint32_t uiType, CFG_LOCAL_DATA *pstLocal);

// The peer takes messages again; a task waited too long; the peer is gone.
uint32_t CFG_ProcCtrlFlowReleaseEvt(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ProcCtrlFlowTimeout;
void CFG_ProcCtrlFlowCompgoneEvt(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

// Throttle a component that sends too much, and lift that for all that were throttled.
uint32_t CFG_MsgFlowCtrlAdjust(uint32_t uiCid, uint32_t uiOwnPid, uint32_t uiAdjustType);
uint32_t CFG_AdjustFlowCtrlComp(uint32_t uiCid, uint32_t uiAdjustType, DLL_LIST *pstAdjustList,
                                CFG_LOCAL_DATA *pstLocal);
void CFG_ResumeFlowCtrlAdjustComp(DLL_LIST *pstAdjustList, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
