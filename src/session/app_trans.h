// Jobs in several steps: an application transaction is the job, a sub-transaction the step
// that runs now. Each sign of life of a step keeps the job and its requester waiting.
#pragma once
#include "cfg.h"

struct CFG_APP_TRANS_CTX;
struct CFG_SUB_TRANS_CTX;
struct CFG_TIMER_PARA;
struct CFG_WAIT_MSG_BUF;

enum CFG_APP_TRANS_TYPE : uint16_t {
    CFG_APP_TRANS_QVOPTEXEC = 1, // file operation of the management station
    CFG_APP_TRANS_ROLLBACK = 2,
    CFG_APP_TRANS_CLEARPART = 3,
    CFG_APP_TRANS_DELCONFIGDATA = 4,
    CFG_APP_TRANS_CONFIGINIT = 5, // by command script
    CFG_APP_TRANS_CONFIGINITALL = 6,
    CFG_APP_TRANS_VSRELOAD = 7,
    CFG_APP_TRANS_CANCELLED = 8, // none: what was to begin it has been overtaken by its cancel
};

enum CFG_APP_TRANS_EVT : uint16_t {
    CFG_APP_EVT_START = 1,
    CFG_APP_EVT_SUB_MIDRSP = 2,
    CFG_APP_EVT_SUB_FINISH = 3,
    CFG_APP_EVT_CANCEL = 4,
};
enum CFG_SUB_TRANS_EVT : uint16_t { CFG_SUB_EVT_CONTINUE = 1, CFG_SUB_EVT_FINISH = 2 };

// Begins the job of a queued request. It may end within the call, and the request with it.
uint32_t StartAppTransaction(const CFG_WAIT_MSG_BUF *pstContext, uint16_t usType, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// ppstRsp is where the step's answer hangs, or null when there is none; the scheduler's caller
// frees the answer, unless a handler takes it and leaves null.
uint32_t CFG_AppTransSchduler(uint16_t usAppSessionId, uint32_t uiAppTransId, uint16_t usEvent, uint32_t uiRetCode,
                              DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseAppTransStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseAppTransContinue(CFG_APP_TRANS_CTX *pstCtx, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseAppTransFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseAppTransCancel(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppTransTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// A finished step is destroyed before the job goes on.
uint32_t CFG_SubTransSchduler(CFG_SUB_TRANS_CTX *pstCtx, uint16_t usEvent, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseSubTransContinue(CFG_SUB_TRANS_CTX *pstCtx, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseSubTransFinish(CFG_SUB_TRANS_CTX *pstCtx, uint32_t uiRetCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SubTransTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
// Cancels a step where it runs and destroys its context with the code.
uint32_t CFG_TerminateSubTrans(uint32_t uiSubTransNo, uint32_t uiRetCode, CFG_LOCAL_DATA *pstLocal);

// Runs the steps of a file operation of the management station.
uint32_t CFG_QvCfgOperExecFsmHandle(CFG_APP_TRANS_CTX *pstCtx, uint16_t usEvent, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
