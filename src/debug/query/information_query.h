// Tools read the displays of trace records over the application interface: a short one at once, a
// long one from a file, piece by piece. One query at a time.
#pragma once
#include "frame/time/timer.h"
#include "platform/log/debug_answer.h"

inline constexpr uint32_t CFG_CMF_INFO_IDLE_MS = 1200000;

// Of the local data.
struct CFG_CMF_INFO_QUERY {
    uint16_t usSessionId; // 0xFFFF: none runs
    uint32_t uiTransNo;
    CFG_CMF_INFO_CTX *pstCtx;
    CFG_TIMER stTimer; // its owner is the session
};

extern "C" {

CFG_MSG_FN CFG_QueryAppdbTblInfo;
CFG_MSG_FN CFG_QueryAppdbTableInfoCancel;
// auiPara: two numbers, CFG_DBG_FORMAT_FN's words.
uint32_t CFG_GetDebugPara(const CMF_ATOM *pstConds, uint32_t *puiDebugType, uint32_t auiPara[2],
                          CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_QueryCmfInfo(DMS_MSG *pstReq, uint32_t uiDebugType, uint32_t auiPara[2], CFG_LOCAL_DATA *pstLocal,
                          DMS_MSG **ppstRsp);
uint32_t CFG_CheckQueryCmfInfoEnv(DMS_MSG *pstReq, uint32_t uiDebugType, uint32_t auiPara[2], CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FirstQueryCmfInfo(DMS_MSG *pstReq, CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DBG_FormatCmfInfo(CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MidQueryCmfInfo(DMS_MSG *pstReq, CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_MidQueryInitCmfInfo(CFG_CMF_INFO_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MidQueryCmfInfoRsp(DMS_MSG *pstReq, CFG_CMF_INFO_CTX *pstCtx, uint32_t uiChunk, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG **ppstRsp);
uint32_t CFG_QueryCmfInfoAfter(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The end: file, timer and context go.
void CFG_FreeCmfInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryCmfInfoTimeOut(CFG_LOCAL_DATA *pstLocal); // starts the time of silence anew
CFG_TIMEOUT_FN CFG_QueryAppdbTableInfoTimeoutProc;

} // extern "C"
