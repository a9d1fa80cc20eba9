// Answers to commits: one form for two-stage sessions, one for those that commit with their
// edits, one for a refused commit check; and the refusals.
#pragma once
#include "commit/commit_context.h"
#include "commit/edit/edit_response.h"

inline constexpr uint16_t CFG_BLOCK_HIDDEN_RESULT = 210;   // a result that agents don't show
inline constexpr uint32_t CFG_COMMIT_RSP_DATA_MAX = 65495; // bytes behind the header

inline constexpr uint32_t CFG_INFO_COMMIT_FAILED = 38;
inline constexpr uint32_t CFG_INFO_COMMIT_ROLLBACK_FAILED = 39;
inline constexpr uint32_t CFG_INFO_COMMIT_CONFLICT = 40;
inline constexpr uint32_t CFG_INFO_COMMIT_DESCRIPTION = 357;
inline constexpr uint32_t CFG_INFO_CMD_FAILED = 1207;
inline constexpr uint32_t CFG_INFO_CMD_FAILED_1STAGE = 1208;
inline constexpr uint32_t CFG_INFO_NO_CHECKPOINT_BUT_OK = 4278;
inline constexpr uint32_t CFG_INFO_CKP_NO_SPACE = 27381;

// Takes the answer, which may be null if none could be made.
uint32_t SendCommitRsp(uint32_t uiReceiver, uint32_t uiOwner, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Chooses the form. uiInfoCode: CFG_INFO_PLAIN_COMMIT for nothing special.
uint32_t CFG_CreateCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// Common answers and refusals; pstEditRsp may be null, and is appended after a success.
uint32_t CFG_CreateCommitRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, const DMS_MSG *pstEditRsp,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateRspMsgOnTestRun(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp);
uint32_t CFG_CreateTwoPhaseCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateOnePhaseCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateCommitChekRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                 DMS_MSG **ppstRsp);
uint32_t CFG_CreateConflictCommitRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, uint32_t uiRes,
                                     DMS_MSG **ppstRsp);
uint32_t CFG_CreateDescErrCommitRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);
// An answer that would grow too long stays as it is.
uint32_t CFG_MergeEditInfo2CommitRsp(const DMS_MSG *pstMsg, const DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp);
uint32_t CFG_SetEditInfoMsg2CommitContext(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstEditRsp,
                                          CFG_LOCAL_DATA *pstLocal);
void CFG_AddCommitInfocode2Rsp(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);

// How large an answer becomes at most. pusBlockNum may be null: what is sent carries the number of
// blocks written.
uint32_t CFG_CountCommitRspDataSize(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiDataLen, uint16_t *pusBlockNum,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CountEditInfoDataSize(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiDataLen, uint16_t *pusBlockNum,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CountCfgTimeStampSize(uint16_t usSessionId, uint32_t uiResult, uint32_t *puiDataLen,
                                   uint16_t *pusBlockNum);

// Filling: *puiLen is what the answer holds so far, its header included.
uint32_t CFG_InitCommitRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitRspAddForRetCode(DMS_MSG *pstRsp, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                                    uint32_t uiInfoCode, uint32_t *puiLen, uint16_t *pusBlockNum);
uint32_t CFG_CommitRspAddCfgTimeStamp(DMS_MSG *pstRsp, uint16_t usSessionId, uint32_t uiResult, uint32_t *puiLen,
                                      uint16_t *pusBlockNum);
void InitFailCommitInfoCodeItem(CFGI_INFOCODE_ITEM *pstItem, uint32_t uiInfoCode);
uint32_t CFG_InitOnePhaseCommitRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                   uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);
void CFG_FillFirstInfoBlock(CFG_INFO_BLOCK *pstBlock, uint32_t uiResult);
uint32_t CFG_InitOnePhaseEditRsp(DMS_MSG *pstRsp, const DMS_MSG *pstEditRsp, uint32_t *puiLen, uint16_t *pusBlockNum,
                                 uint32_t *puiItemNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitOnePhaseCommitForADMRsp(DMS_MSG *pstRsp, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiLen,
                                         uint16_t *pusBlockNum, uint32_t *puiItemNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FillOneObjInfoBlock(CFG_INFO_BLOCK *pstBlock, uint16_t usSessionId, uint32_t *puiSeenFailed,
                                 uint32_t *puiSeenOther, CFG_LOCAL_DATA *pstLocal);
void CFG_RefitFirstInfoBlock(CFG_INFO_BLOCK *pstBlock, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                             uint32_t uiInfoCode, uint32_t uiItemNum);
void CFG_RefitOnePhaseRsp(CFG_INFO_BLOCK *pstBlock, uint32_t uiResult);
void CFG_RefitOnePhaseTestRunRsp(CFG_INFO_BLOCK *pstBlock, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                                 uint32_t uiInfoCode);
uint32_t CFG_BuildCommitCheckRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal);
void CFG_SetInfoCodeOpTypeForRspMsg(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

// 0: the agent wants to know when the configuration changed.
uint32_t CFG_IsNeedAddTimeStamp(uint16_t usSessionId); // for other components
uint32_t CFG_GetConfigChgTimeBySession(uint16_t usSessionId, CFG_REC_TIME *pstTime);

} // extern "C"
