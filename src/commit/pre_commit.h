// A commit on its way to its effect (the road is drawn in commit_request.h): the answers of the standby, the DBMS, the
// ECM and the application groups. Each leads it to its next stage or ends it.
#pragma once
#include "commit/commit_context.h"

// Where the next request goes: each stage only when the session's pre-commit flags ask for it.
enum CFG_COMMIT_STAGE : uint32_t {
    CFG_COMMIT_STAGE_CES = 0,    // distribution to the first application group
    CFG_COMMIT_STAGE_UOI = 1,    // to the second
    CFG_COMMIT_STAGE_EFFECT = 2, // effect through the ADM
};

extern "C" {

// The standby has answered, or there is none. The commit goes on; its context may be gone afterwards.
uint32_t CFG_ContinuePreCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueCreateDep(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_PrecommitTerRspOnPrecommit;     // the DBMS
CFG_MSG_FN CFG_PrecommitTerRspOnCheck;         // the ECM that checks the commit
CFG_MSG_FN CFG_SaveCkpRspOnCommitSave;         // the DBMS, for a checkpoint
CFG_MSG_FN CFG_PrecommitTerRspOnPreDistAppCes; // the first application group
CFG_MSG_FN CFG_PrecommitTerRspOnPreDistAppUoi; // the second

// Stages before the effect.
uint32_t CFG_PreCommit(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrecommitForCommitCheck(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                     CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsIgnoreCommitCheck(const CFG_WAIT_MSG_BUF *pstContext);
uint32_t CFG_CommitCheckProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// CFG_ERR_SAVE_CKP: a checkpoint is being saved first. After 0 the commit has gone on, perhaps to
// its end: the context may be gone.
uint32_t CFG_PrecommitProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext,
                           CFG_LOCAL_DATA *pstLocal);
// Nothing changed: the commit ends well.
uint32_t CFG_PrecommitEndNoRECORD(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateCommRspMsgOnPrecommit(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t uiVrID,
                                         uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The next request.
uint32_t CFG_MasterSendCommitReqAtStage(uint32_t uiStage, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint16_t CFG_GetNeedUpdateSessionStageAtStage(uint32_t uiStage, uint16_t usSessionId);
uint32_t CFG_SendCommitReqBySessionState(CFG_WAIT_MSG_BUF *pstContext, uint16_t usState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendPreCommitDistAppCesProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendPreCommitDistAppUoiProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
