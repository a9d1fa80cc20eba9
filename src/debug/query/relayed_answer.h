// Debug queries that an application answers: its records or its text go back to the tool that
// asked. pstReq is the tool's queued request.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
// The records' head in the answer; a description of 8 bytes for each field follows.
struct CFG_DBG_REC_AREA {
    uint16_t usKind; // 8
    uint16_t usLen;  // of what follows
    uint8_t aucReserved4[10];
    uint8_t ucFieldNum;
    uint8_t ucReserved15;
    uint16_t usRecLen;
    uint16_t usRecNum;
};
struct CFG_DBG_REC_FIELD {
    uint32_t uiFieldId;
    uint16_t usDataType;
    uint16_t usLen;
};
#pragma pack(pop)
static_assert(sizeof(CFG_DBG_REC_AREA) == 20 && sizeof(CFG_DBG_REC_FIELD) == 8);

extern "C" {

CFG_MSG_FN CFG_DBG_MsgQueryAppdbRspProc;
CFG_MSG_FN CFG_MonitorReportMsgProc; // a text of an application, for the terminal that it names

// Each makes and sends one answer.
uint32_t CFG_DBG_CreateQueryAppdbRsp(DMS_MSG *pstReq, DMS_MSG *pstAppRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateQueryDebugInfoRsp(DMS_MSG *pstReq, DMS_MSG *pstAppRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendQueryDBFailedRsp(DMS_MSG *pstReq, uint32_t uiAppRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendRspWithInfo(DMS_MSG *pstReq, uint32_t uiRet, uint8_t ucPhase, const char *szText,
                             CFG_LOCAL_DATA *pstLocal); // szText may be null

// The records as the tool reads them; *ppstArea is the caller's. *puiAppRet not 0: the application failed.
uint32_t CFG_DBG_QueryRecTransfer(DMS_MSG *pstAppRsp, CFG_DBG_REC_AREA **ppstArea, uint32_t *puiLen,
                                  uint32_t *puiAppRet, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsQueryDebugInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
