// Actions that applications ask for from inside: sent on to an ECM, but held back by class
// while too many are under way.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_INNER_MTN_WAIT_MS = 3600000;
inline constexpr uint32_t CFG_INNER_ACT_MAX_HELD = 500; // of one class; more are refused

// What a served request keeps: the user data of its message context.
struct CFG_INNER_MTN_CTX {
    uint32_t uiInUse;
    uint32_t uiClassId;
    uint16_t usSessionId; // the request's temporary session
    uint32_t uiSender;
    QEB_SYSTIME stStartTime;
};

extern "C" {

// *puiServe is 1 on entry; 0 afterwards: the request was held and is served later.
uint32_t CFG_innerActionMsgCtrProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiServe,
                                   CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_InnerMtnReqProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFromBlock,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateInnerMtnContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID);
void CFG_DeleteAppMtnContext(void *pvCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TranslateInnerMtnMsg(DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG **ppstAction);

CFG_MSG_FN CFG_InnerMtnCancelProc; // never answers
uint32_t CFG_CreateInnerCancelMsg(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                                  DMS_MSG **ppstMsg);

// An application's answer to a request that the component itself has sent.
uint32_t CFG_AppInnerRspMsgProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

// CFG_INFO_WAIT_PROLONGED: the wait goes on.
uint32_t CFG_InnerMtnTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateInnerMtnRsp(const DMS_MSG *pstReq, uint8_t ucTransType, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp);

} // extern "C"
