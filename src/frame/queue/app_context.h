// Contexts of jobs that take several steps: an application transaction for the whole job, and
// a sub-transaction for the step that runs now. Each has its time limit.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_APP_TRANS_MS = 3600000;

typedef void (*CFG_APP_TRANS_FREE)(void *pvUserData, CFG_LOCAL_DATA *pstLocal);

struct CFG_APP_TRANS_CTX {
    DLL_NODE stNode;
    uint32_t uiAppTransId;
    uint16_t usAppSessionId;
    uint16_t usAppTransType;  // CFG_APP_TRANS_TYPE of session/app_trans.h
    uint32_t uiOrgMsgTransId; // of the request, host order
    DMS_MSG *pstReq;          // local copy, owned
    uint32_t uiSubTransId;    // 0 none
    uint32_t uiLrId;
    uint32_t uiVrId;
    uint64_t ullUserData; // the creator's
    CFG_APP_TRANS_FREE pfnDestroy;
    uint32_t uiTimeoutLen;
    CFG_BASE_TIMER *pstTimer;
    uint32_t uiScriptSession; // session that runs a job's script; 65535 none
};

struct CFG_SUB_TRANS_CTX {
    DLL_NODE stNode;
    uint32_t uiSubTransNo;
    uint16_t usSubTransType;
    uint16_t usAppSessionId; // of the parent; CFG_SESSION_NONE without one
    uint32_t uiAppTransId;   // of the parent; CFG_TRANS_NONE without one
    void *pvPrivate;
    DMS_MSG **ppstRsp; // where the creator keeps the answer; may be null
    CFG_SUB_TRANS_END pfnEnd;
    uint32_t uiTimeoutLen;
    CFG_BASE_TIMER *pstTimer;
    uint32_t uiGivenUp; // why its last word is awaited; 0: it is still wanted
};

// All that still run, when the component ends: nobody waits for them any more.
void FreeAppTransactions(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Keeps a copy of the request. The session comes from the request, whatever is given. User data
// and the function that frees it are the caller's to set.
uint32_t CFG_CreateAppTransMsgContext(DMS_MSG *pstReq, uint16_t usSessionId, uint32_t uiAppTransId, uint16_t usType,
                                      CFG_APP_TRANS_CTX **ppstContext, CFG_LOCAL_DATA *pstLocal);
// Also ends the sub-transaction that still runs for it. Null is allowed.
uint32_t CFG_DestoryAppTransMsgContext(CFG_APP_TRANS_CTX *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// The first that matches; else CFG_ERR_MSG_CONTEXT_NOT_EXSIT and null.
uint32_t CFG_GetAppTransMsgContext(uint16_t usSessionId, uint32_t uiAppTransId, CFG_APP_TRANS_CTX **ppstContext,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppTransMsgByOrgTransId(uint16_t usSessionId, uint32_t uiOrgTransId, CFG_APP_TRANS_CTX **ppstContext,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppTransByAppTransType(uint16_t usSessionId, uint16_t usType, CFG_APP_TRANS_CTX **ppstContext,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetAppTransTimer(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);

// The parent may be null. Private data, answer and end function are the caller's to set.
uint32_t CFG_CreateSubTransMsgContext(CFG_APP_TRANS_CTX *pstParent, uint16_t usType, uint32_t uiSubTransNo,
                                      uint32_t uiMs, CFG_SUB_TRANS_CTX **ppstContext, CFG_LOCAL_DATA *pstLocal);
// Calls the end function, then frees the context.
uint32_t CFG_DestroySubTransMsgContext(CFG_SUB_TRANS_CTX *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSubTransMsgContextByTransId(uint32_t uiSubTransNo, CFG_SUB_TRANS_CTX **ppstContext,
                                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetSubTransTimer(CFG_SUB_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
