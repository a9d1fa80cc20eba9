// Answers to the pre-commit requests; each leads the commit to its next stage or ends it.
#pragma once
#include "commit/commit_context.h"

extern "C" {

CFG_MSG_FN CFG_PrecommitTerRspOnPrecommit;     // the DBMS
CFG_MSG_FN CFG_PrecommitTerRspOnCheck;         // the ECM that checks the commit
CFG_MSG_FN CFG_PrecommitTerRspOnPreDistAppCes; // the first application group
CFG_MSG_FN CFG_PrecommitTerRspOnPreDistAppUoi; // the second

uint32_t CFG_PrecommitForCommitCheck(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                     CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsIgnoreCommitCheck(const CFG_WAIT_MSG_BUF *pstContext);
// CFG_ERR_SAVE_CKP: a checkpoint is being saved first. After 0 the commit has gone on, perhaps to
// its end: the context may be gone.
uint32_t CFG_PrecommitProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext,
                           CFG_LOCAL_DATA *pstLocal);
// Nothing changed: the commit ends well.
uint32_t CFG_PrecommitEndNoRECORD(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateCommRspMsgOnPrecommit(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t uiVrID,
                                         uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"
