// Applications ask for their data, and the ADM answers. Only so many requests may be at the
// ADM at the same time.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_INFO_ADM_BUSY = 0x801F19;

// The body of every message of this road.
struct CFG_APPDATA_REQ {
    uint32_t hAppPid;
    uint32_t hAppCid;
    uint32_t uiAppHaRole;
    uint32_t uiLocId;
    uint8_t aucCarried[20]; // for the ADM and the application, unchanged
    uint32_t uiResult;      // in answers
};
static_assert(sizeof(CFG_APPDATA_REQ) == 40);

// Requests that wait at the ADM, for data and for files, end as if their time were over: what they hold goes with them.
// An application that asks anew for the same has given up its older request, or has died in it.
void EndOlderRequests(const DMS_MSG *pstReq, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_MSG_FN CFG_MsgRequestAppDataReqProc;
CFG_MSG_FN CFG_MsgRequestAppDataRspProc; // the ADM's answers
CFG_MSG_FN CFG_RequestAppDataTerRsp;

// A queued request has waited too long. The caller deletes its context.
uint32_t CFG_RequestAppDataMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsGetAppDataMsgResend(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_TransRequestAppDataReq(const DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstAdmReq);
uint32_t CFG_SendReqAppdataRsp2Appcfg(const CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstAdmRsp,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAppdataRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateAppCfgiReqDataRsp(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp); // too late

// For other components: a debug line when the context holds no request.
void CFG_LogCFGRcvAppDataReply(const CFG_WAIT_MSG_BUF *pstContext);

} // extern "C"
