// Smoothing: the ADM components compare their data with the configuration and mend or report
// what differs, after a switch-over, on request, or daily as a check.
#pragma once
#include "backup/registry.h"
#include "frame/time/timer.h"
#include "ha/trigger_machine.h"

enum CFG_SMOOTH_TYPE : uint32_t {
    CFG_SMOOTH_SYNC_APPDATA = 3,
    CFG_SMOOTH_FULL = 4,
    CFG_SMOOTH_AUTO_CHECK = 5,
    CFG_SMOOTH_CHECK_APPDATA = 6,
    CFG_SMOOTH_OFFLINE_CHECK = 7,
};
enum CFG_SMOOTH_STATE : uint32_t {
    CFG_SMOOTH_IDLE = 0,
    CFG_SMOOTH_STARTED = 1, // the standby is being told
    CFG_SMOOTH_RUNNING = 2,
    CFG_SMOOTH_ENDING = 3,
};
enum CFG_SMOOTH_EVT : uint32_t {
    CFG_SMOOTH_EVT_START_MIRRORED = 0, // tell the standby first; for other components
    CFG_SMOOTH_EVT_STOP = 1,
    CFG_SMOOTH_EVT_START = 2,
    CFG_SMOOTH_EVT_END = 3,
    CFG_SMOOTH_EVT_MIRRORED = 4,
    CFG_SMOOTH_EVT_ADM_READY = 5,
};

inline constexpr uint32_t CFG_SMOOTH_NO_PROGRESS = 0xFFFFFFFF;
inline constexpr uint32_t CFG_SMOOTH_ADM_WAIT_MS = 1800000;
inline constexpr uint32_t CFG_SMOOTH_RETRY_MS = 5000;
inline constexpr uint32_t CFG_SMOOTH_CHECK_RETRY_MS = 60000;
inline constexpr uint32_t CFG_SMOOTH_REPORT_MS = 10000;
inline constexpr uint32_t CFG_SMOOTH_DETECT_MS = 10000;

// What the requester hears in the end.
struct CFG_SMOOTH_RESULT {
    uint32_t uiRet;
    uint32_t uiInfoCode;
    uint32_t uiTransNo;
    uint64_t ullContextA;
    uint64_t ullContextB;
    uint32_t uiLocId;
};

extern "C" typedef uint32_t CFG_SMOOTH_RESULT_FN(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult);

struct CFG_SMOOTH_REQ {
    uint32_t uiType; // CFG_SMOOTH_TYPE
    uint32_t uiLocId;
    uint32_t uiOneLocation; // 0: all locations
    CFG_SMOOTH_RESULT_FN *pfnResult;
    uint32_t uiTransNo;
    uint32_t uiReportProgress; // answer when the ADM has begun, then tell how far it is
    uint64_t ullContextA;      // handed back
    uint64_t ullContextB;
    char szName[65]; // who asks
};

// One smoothing. Types 4, 5 and 7 use the two that the local data hold, the others are in its list.
struct CFG_SMOOTH_TRANS {
    DLL_NODE stNode;
    uint32_t uiState;
    uint32_t uiType;
    uint32_t uiLocId;
    uint32_t uiOneLocation;
    uint16_t usSessionId; // temporary
    uint32_t uiTransNo;
    uint32_t uiProgress; // CFG_SMOOTH_NO_PROGRESS
    uint32_t uiReportProgress;
    uint32_t uiAnswered;
    CFG_TIMER stAdmWaitTimer;
    CFG_TIMER stRetryTimer; // its owner is a CFG_SMOOTH_REQ
    CFG_TIMER stReportTimer;
    CFG_SMOOTH_RESULT_FN *pfnResult;
    uint64_t ullContextA;
    uint64_t ullContextB;
    uint32_t uiRet;
    uint32_t uiInfoCode;
    char szName[65];

    // Daily detection; survives the end of a smoothing
    uint32_t uiDetected; // today
    uint32_t uiAutoCheck;
    uint8_t ucDetectHour;
    uint8_t ucDetectMinute;
    uint8_t ucDetectSecond;
    CFG_TIMER stDetectTimer;
};

// Owner of a smoothing's timers.
struct CFG_SMOOTH_TIMER_ID {
    uint32_t uiType;
    uint16_t usSessionId;
    uint32_t uiTransNo;
};

// Handle of the event that tells the standby.
struct CFG_SMOOTH_BAK {
    uint32_t uiTransNo;
    uint32_t uiEnd;
    uint32_t uiStatus; // CFG_SMOOTH_STATE
};

// With all timers: the component ends.
void FreeSmoothing(CFG_LOCAL_DATA *pstLocal);

extern "C" {

typedef uint32_t CFG_SMOOTH_FSM_FN(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, void *pvArg);
extern const CFG_FSM_TRIGGER_ROW<CFG_SMOOTH_FSM_FN> g_astSmoothFsm[10];
uint32_t CFG_SmoothFsmRun(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, CFG_SMOOTH_TRANS *pstTrans, void *pvArg);
CFG_SMOOTH_FSM_FN CFG_SmoothFsmEvtProc_StartSmooth;
CFG_SMOOTH_FSM_FN CFG_SmoothFsmEvtProc_StopMidRspTimer;
CFG_SMOOTH_FSM_FN CFG_SmoothFsmEvtProc_ReadaySmooth;
CFG_SMOOTH_FSM_FN CFG_SmoothFsmEvtProc_EndSmooth;
CFG_SMOOTH_FSM_FN CFG_SmoothFsmTrigger_ExecStartStatusBackup;
CFG_SMOOTH_FSM_FN CFG_SmoothFsmTrigger_ExecEndStatusBackup;

// Starts one. 0: the result function is called when it ends. Else it has been called already, and
// this is what it returned.
uint32_t CFG_Smooth(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_REQ *pstReq);
uint32_t CFG_SmoothEnvReadyPreCheck(uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSmoothReqToADM(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, uint32_t uiCancel);
void CFG_SmoothFinalRsp(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans); // once
uint32_t CFG_SmoothReportProgress(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, uint32_t uiFinal);
uint32_t CFG_SmoothClearRes(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
bool CFG_AutoSmoothDoing(CFG_LOCAL_DATA *pstLocal);
bool CFG_AutoSmoothCheckDoing(CFG_LOCAL_DATA *pstLocal);

void InitSmoothLocalState(CFG_LOCAL_DATA *pstLocal); // nothing runs

// Transactions; null: none. The last one gives the fixed record of types 4, 5 and 7.
CFG_SMOOTH_TRANS *CFG_SmoothNewTrans(uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
void CFG_SmoothFreeTrans(CFG_SMOOTH_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
CFG_SMOOTH_TRANS *CFG_GetLocalSmthTrans(uint32_t uiType, uint16_t usSessionId, uint32_t uiTransNo,
                                        CFG_LOCAL_DATA *pstLocal);
CFG_SMOOTH_TRANS *CFG_SmoothGetLocalAutoSmthTrans(uint32_t uiType, CFG_LOCAL_DATA *pstLocal);

// The standby knows whether one runs, and starts it again when it takes over.
uint32_t CFG_SmoothRealtimeBackup(CFG_LOCAL_DATA *pstLocal, uint32_t uiTransNo, uint32_t uiEnd, uint32_t uiStatus);
uint32_t CFG_SmoothBatchBackup(CFG_LOCAL_DATA *pstLocal, CFG_BAK_TRANS *pstTrans); // for other components
CFG_BAK_COMPOSE_FN CFG_Bakevt_SmoothCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_SmoothNotify;
CFG_BAK_EXTRACT_FN CFG_Baktype_SmoothStatusExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_SmoothStatusRestore;

} // extern "C"
