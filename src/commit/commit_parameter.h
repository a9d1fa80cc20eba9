// The parameters of a commit request, what the commit check found, and configuration conflicts.
#pragma once
#include "commit/commit_context.h"

#pragma pack(push, 1)
// Texts are cut to their field and always end in a zero.
struct CFG_COMMIT_PARA {
    char szDescription[61];
    char szLabel[257];
    char szPersistId[257]; // names the trial that this commit confirms or aborts
    char szPersist[257];   // the token by which this trial can be confirmed
};
#pragma pack(pop)
static_assert(sizeof(CFG_COMMIT_PARA) == 832 && offsetof(CFG_COMMIT_PARA, szPersist) == 575);

enum CFG_COMMIT_PARA_BLOCK : uint16_t {
    CFG_COMMITPARA_DESCRIPTION = 117,
    CFG_COMMITPARA_LABEL = 134,
    CFG_COMMITPARA_PERSIST = 179,
    CFG_COMMITPARA_PERSIST_ID = 180,
};

extern "C" {

// Blocks that reach beyond the message: CFG_ERR_COMPMSG_INVALID.
uint32_t CFG_GetCkpDescriptionFromCommitReq(const DMS_MSG *pstMsg, CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSingleParaFromCommitReq(const CFG_CFGI_BLOCK *pstBlock, CFG_COMMIT_PARA *pstPara, uint32_t *puiCopied,
                                        CFG_LOCAL_DATA *pstLocal);

// The commit check's answer: its result, and its information codes kept for the agent.
uint32_t CFG_ParseCommitCheckResult(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StoreCommitCheckInfoCode(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_WAIT_MSG_BUF *pstContext,
                                      CFG_LOCAL_DATA *pstLocal);
void CFG_TransPrecommitRspInfoCode(CFG_COMMIT_CONTEXT *pstCommit);

// Somebody else has committed since this candidate was begun: resolved where the kind of session
// allows it, else CFG_ERR_CONFIG_CONFLICT.
uint32_t CFG_ConfigConflictProcComm(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigConflictProc4Commit(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateMasterCacheFromDimWhiteList(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
