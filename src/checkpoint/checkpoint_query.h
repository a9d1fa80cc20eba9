// Lists checkpoints, newest first: all, by number, time, description, label or kind. Long lists
// come in two answers.
#pragma once
#include "checkpoint/control_block.h"

inline constexpr uint32_t CFG_CLASS_CKP_LIST = 0x0815211B;

// Fields that a query can filter by.
inline constexpr uint8_t CFG_CKP_COND_COMMIT_ID = 1;
inline constexpr uint8_t CFG_CKP_COND_TIME = 5; // twice: a window
inline constexpr uint8_t CFG_CKP_COND_DESCRIPTION = 6;
inline constexpr uint8_t CFG_CKP_COND_NUM = 7;
inline constexpr uint8_t CFG_CKP_COND_FILTER = 9; // 0 to 7

#pragma pack(push, 1)
// A row: the record from szCommitId on, and where the checkpoint is.
struct CFG_CKP_LIST_ROW {
    uint8_t aucRec[sizeof(CFG_CKP_REC) - offsetof(CFG_CKP_REC, szCommitId)];
    uint32_t uiType; // 0 of a commit, 4 labelled
};
#pragma pack(pop)
static_assert(sizeof(CFG_CKP_LIST_ROW) == 624);

struct CFG_CKP_LIST_COND {
    char szDescription[CFG_CKP_DESC_LEN];
    CFG_REC_TIME stStart;
    CFG_REC_TIME stEnd;
    uint32_t uiTimeMode; // 1: from the start on, 2: until the end
};

extern "C" {

CFG_MSG_FN CFG_QueryCkpListProc;

// *pucField and *puiValue: what to list by.
uint32_t CFG_GetQueryCkpListCond(DMS_MSG *pstReq, uint8_t *pucField, uint32_t *puiValue, CFG_CKP_LIST_COND *pstCond,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetQueryCkpListTimeStampCond(const CMF_ATOM *pstAtom, uint32_t uiNum, CFG_CKP_LIST_COND *pstCond,
                                          CFG_LOCAL_DATA *pstLocal);

// Rows are added to the answer. CFG_ERR_RESERVEDF: nothing matches.
uint32_t CFG_QueryCkpListByCondFieldID(uint8_t ucField, DMS_MSG *pstReq, uint32_t uiValue,
                                       const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryCkpListByCommitLabel(DMS_MSG *pstReq, uint32_t uiCommitId, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryCkpListByTimeStamp(DMS_MSG *pstReq, const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_queryCkpListByDescription(DMS_MSG *pstReq, const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryCkpListByCkpNum(DMS_MSG *pstReq, uint32_t uiNum, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryCkpListByFilterFlag(DMS_MSG *pstReq, uint32_t uiFlag, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

// The earliest and the latest match of a window.
bool CFG_CompareCkpTimeStamp(const CFG_REC_TIME *pstTime, const CFG_CKP_LIST_COND *pstCond);
void CFG_ExchangeCkpInfoNodeSort(CFG_CKP_INFO *pstCkp, CFG_CKP_INFO **ppstFirst, CFG_CKP_INFO **ppstLast);
uint32_t CFG_AddCkpListRecToRsp(CFG_CKP_INFO *pstFirst, CFG_CKP_INFO *pstLast, const CFG_VS_CKP_CB *pstCkpCb,
                                DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

// Automatic checkpoints: both lists, and one of them.
uint32_t CFG_CycleCkp_QueryList_ByCond(DMS_MSG *pstReq, CFG_VS_CKP_CB *pstCkpCb, DMS_MSG *pstRsp, uint32_t uiFlag,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_QueryListByCkpNum(DMS_MSG *pstReq, uint32_t uiNum, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_QueryList_ByCommitId(DMS_MSG *pstReq, CFG_VS_CKP_CB *pstCkpCb, DMS_MSG *pstRsp, uint32_t uiId,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_QueryByCond(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_QueryByNum(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiMax, uint32_t *puiNum,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_QueryByCommitId(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiId, uint32_t *puiFound,
                                      CFG_LOCAL_DATA *pstLocal);

} // extern "C"
