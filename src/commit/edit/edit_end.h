// How an edit ends: the ECM's answers, the way back to READY, and the commit that a one-stage
// session runs at once.
#pragma once
#include "commit/edit/edit_config.h"
#include "commit/edit/wait_commit.h"

#pragma pack(push, 1)
// A commit that travels as an edit; the only block of such a request.
struct CFG_EDIT_COMMIT_BLOCK {
    CFG_CFGI_BLOCK stHead; // CFG_BLOCK_EDIT_COMMIT, length 16
    uint32_t uiMsgType;    // 17
    uint8_t aucRes[12];
};
#pragma pack(pop)
static_assert(sizeof(CFG_EDIT_COMMIT_BLOCK) == 20);
inline constexpr uint16_t CFG_BLOCK_EDIT_COMMIT = 23;

inline constexpr uint32_t CFG_INFO_EDIT_DISCARDED = 0x801F33; // a finished discard: no failure

extern "C" {

CFG_MSG_FN CFG_EditConfigTerRspOnDecompose;
CFG_MSG_FN CFG_EditConfigMidRspOnDecompose;
uint32_t CFG_DecomposeAnalysis(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                               uint16_t usSessionId, uint32_t *puiMissing, uint32_t *puiResult,
                               CFG_LOCAL_DATA *pstLocal);

// A removal of data that are not there counts as done where the command allows it.
bool CFG_IsDataRemoveMissing(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
bool CFG_DataMissingPreCheck(uint16_t usSessionId, uint32_t uiCmdObjId, uint32_t uiRemove,
                             const DEP_AGGRE_GROUP *pstGroup, CFG_LOCAL_DATA *pstLocal);
bool CFG_DataMissingPostCheck(uint16_t usSessionId, uint32_t uiCmdObjId, uint32_t uiRemove,
                              const DEP_AGGRE_GROUP *pstGroup);

// End the edit with a result: unlock, answer, commit at once where the session does, and remove
// the request with its contexts. The first also brings the session back to READY.
uint32_t CFG_EditConfigOnDecomposeExit(uint32_t uiResult, uint16_t usEffectMode, uint16_t usQueueID,
                                       CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp);
uint32_t CFG_EditConfigOnReadyExit(uint32_t uiResult, uint16_t usEffectMode, uint16_t usQueueID,
                                   CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp);
uint32_t CFG_EditconfigUnLock(CFG_WAIT_MSG_BUF *pstContext, uint16_t usEffectMode, uint32_t uiLrID, uint32_t uiVrID,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ObjCBIsInvalidRoot(uint16_t usSessionId, uint32_t uiRootObjId, uint32_t *puiInvalid,
                                CFG_LOCAL_DATA *pstLocal);

// The commit at the end of an edit. One that has to wait for a lock comes back as an edit and
// finds the waiting request again.
uint32_t CFG_OnePhaseCommitProc(uint16_t usQueueID, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstMsgCopy,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DoCommitOnEditConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_SetOnePhaseCommitSign(uint16_t usSessionId, uint16_t usEffectMode, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_LOCAL_DATA *pstLocal);
bool CFG_IsOnePhaseCmdExecInRollbackEditMode(uint16_t usSessionId);

// The session is to be deleted while its edit runs.
bool CFG_IsSessionDeleteOnDecompose(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SessionDeleteOnDecompose(DMS_MSG *pstMsg, uint16_t usEffectMode, uint16_t usQueueID,
                                      CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp);
uint32_t CFG_RollbackMemOverFlowOnDecompose(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                            CFG_LOCAL_DATA *pstLocal);

// Waiting requests: a fresh wait after each sign of life, and the end of one that waited too long.
uint32_t CFG_AdjustEditMsgTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
CFG_WAIT_TIMEOUT_FN CFG_EditConfigMsgTimeoutProc;

} // extern "C"
