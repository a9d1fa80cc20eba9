// An agent asks what differs between two configurations and reads the answer page by page. The
// query lives in its queued request, which owns the cursor.
#pragma once
#include "checkpoint/difference/difference_cursor.h"

inline constexpr uint32_t CFG_CLASS_CFG_DIFF = 0x0815211C;

struct __attribute__((packed)) CFG_DIFF_REC {
    uint8_t aucLabel[46];
    char szText[3200];
    uint32_t uiTextLen; // of texts from the DBMS component, which need not end with a zero
    uint8_t aucMore[1151];
};
static_assert(sizeof(CFG_DIFF_REC) == 4401);
inline constexpr uint32_t CFG_DIFF_KEEP_ALIVE_MS = 25000;
inline constexpr uint32_t CFG_DIFF_WAIT_MS = 36000000;

// The query of a session with this transaction number. Another request that waits under the
// number is none.
uint32_t FindDiffQuery(uint16_t usSessionId, uint32_t uiTransNo, CFG_WAIT_MSG_BUF **ppstContext,
                       CFG_LOCAL_DATA *pstLocal);
// The cursor of a queued request, or null when it is no difference query.
CFG_CFG_DIFF_CURSOR *DiffCursorOf(const CFG_WAIT_MSG_BUF *pstContext);

extern "C" {

CFG_MSG_FN CFG_QueryCfgDiffProc; // first, further and cancelled

// From here on the request owns the cursor, also after a failure.
uint32_t CFG_FirstQueryCfgDiffProcPrepare(CFG_WAIT_MSG_BUF *pstContext, const CMF_ATOM *pstConds, DMS_MSG **ppstReq,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FirstQueryCfgDiffProc(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                   const CMF_ATOM *pstConds, DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MidQueryCfgDiffProc(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FirstQueryCfgDiffNoMergeByAllCkp(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                              CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCfgDiffCursor(void *pvCursor, CFG_LOCAL_DATA *pstLocal); // a CFG_USER_DATA_FREE

// What else the conditions say.
uint32_t CFG_IfDiffWithTag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal); // 0: with tags
uint32_t CFG_IfDiffReqMsgWithFlagCond(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IfDiffWithLatestNumFlag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal); // 0 none
uint32_t CFG_GetLabelFlag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);

// Answers to the agent, and signs of life while the DBMS component works. pvRec may be null.
uint32_t CFG_CreateQueryCfgDiffRspMsg(CFG_WAIT_MSG_BUF *pstContext, const void *pvRec, uint32_t uiLen,
                                      uint32_t uiStatus, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_startMidRspTimerToEcm(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                   CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_QueryEcmTimeOut;

// Answers of the DBMS component.
CFG_MSG_FN CFG_GetDiffRspOnNormal;
CFG_MSG_FN CFG_GetDiffRspProForQuery;
uint32_t CFG_MakeQueryCfgDiffRsp(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstDbmsRsp, uint32_t uiStatus,
                                 DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AddOnePhCInfo2DiffRsp(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// For other components. The text stays inside the message.
uint32_t CFG_GetCfgDiffFromDiffRspMsg(DMS_MSG *pstRsp, const char **pszText, uint32_t *puiLen,
                                      CFG_LOCAL_DATA *pstLocal);

// Files in which sessions keep differences to load.
uint32_t CFG_DeleteSpecficLoadRollbackChangesFile(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteAllLoadRollbackChangesFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteCurAndSubDirFile(const char *szDir, const char *szSubDirPattern, const char *szFilePattern,
                                    CFG_LOCAL_DATA *pstLocal);

} // extern "C"
