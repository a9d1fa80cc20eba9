// The timers of a smoothing, and the smoothings that start by themselves.
#pragma once
#include "ha/smoothing/smoothing.h"

// Life states of locations, which the ADM keeps in the depository.
enum CFG_LOCATION_LIFE : uint32_t {
    CFG_LOCATION_RETURNED = 0, // with data that are not current
    CFG_LOCATION_SMOOTHING = 1,
    CFG_LOCATION_IN_SERVICE = 2,
};

extern "C" {

uint32_t CFG_SmoothTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, CFG_TIMER *pstTimer, uint32_t uiEvt,
                              uint32_t uiMs);
uint32_t CFG_SmoothTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, CFG_TIMER *pstTimer);
void CFG_SmoothParseTimerIdentifier(const CFG_TIMER_PARA *pstPara, uint32_t *puiType, uint16_t *pusSessionId,
                                    uint32_t *puiTransNo);

uint32_t CFG_SmoothAdmMidRspWaitTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
uint32_t CFG_SmoothAdmMidRspWaitTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
uint32_t CFG_SmoothAdmMidRspWaitTimerRestart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
CFG_TIMEOUT_FN CFG_SmoothAdmMidRspWaitTimeOut;
uint32_t CFG_SmoothReportProgressTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
uint32_t CFG_SmoothReportProgressTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
CFG_TIMEOUT_FN CFG_SmoothReportProgressTimeOut;
// Keeps a copy of the request and tries it until it starts.
uint32_t CFG_SmoothRetryTimerStart(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_REQ *pstReq, CFG_SMOOTH_TRANS *pstTrans);
uint32_t CFG_SmoothRetryTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans);
CFG_TIMEOUT_FN CFG_SmoothRetry;

// Every day at a set time: a check, and a verification of the standby.
uint32_t CFG_SmoothAutoDailyDetectTimerStart(CFG_LOCAL_DATA *pstLocal, uint32_t uiType);
uint32_t CFG_SmoothAutoDailyDetectTimerStop(CFG_LOCAL_DATA *pstLocal, uint32_t uiType);
CFG_TIMEOUT_FN CFG_SmoothAutoDailyDetectTimeOut;
uint32_t CFG_StartAutoSmoothChek(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CancelAutoSmoothChek(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartOfflineAutoSmoothChek(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartOfflineAutoSmooth(CFG_LOCAL_DATA *pstLocal);
bool CFG_SmoothAutoCheckNeedRetryByRetCode(uint32_t uiRet);

// For other components.
uint32_t CFG_DetectOfflineAutoSmoothCheck(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DetectOfflineAutoSmooth(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SmoothWhenPromptPrimary(CFG_LOCAL_DATA *pstLocal);

CFG_SMOOTH_RESULT_FN CFG_SmoothChkResultProc;
CFG_SMOOTH_RESULT_FN CFG_OfflineSmoothChkResultProc;
CFG_SMOOTH_RESULT_FN CFG_SmoothResultProcWhenPromptPrimary;
CFG_SMOOTH_RESULT_FN CFG_SmoothResultProcWhenWarmRestart; // for other components

} // extern "C"
