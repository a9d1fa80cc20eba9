// Names that an application may query like a configuration file and that mean something else:
// the whole configuration, checks of the candidate, the result of a rollback, or "stop".
// Every name may be shortened from behind.
#pragma once
#include "cfg.h"

extern "C" {

bool CFG_IsPreviewall(const char *szName);        // "preview-all"
bool CFG_IsQueryCdbChanges(const char *szName);   // "cdb-changes"
bool CFG_IsQueryCRdbFileDiff(const char *szName); // "crdb-file-diff"
bool CFG_IsBuildrunCancel(const char *szName);    // "INVALID"
bool CFG_IsRollbackRslt(const char *szName);      // "rollback-result.chk", "load_rollback_changes"

// The request to the component that reads the databases; its answers are relayed to the requester.
uint32_t CFG_Previewall(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);

// Answered at once; the answer's status tells what was found.
uint32_t CFG_QueryCdbChangesCheck(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_QueryCRdbFileDiffCheck(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                                    uint16_t usSessionId);

// Ends the running queries of the request's session. *puiEnd 0: the answer waits for the
// reading component, whose own answer leads to CFG_BuildrunQueryCancelRsp.
uint32_t CFG_BuildrunQueryCancel(uint32_t uiLrID, uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                 CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);
uint32_t CFG_BuildrunQueryCancelProc(uint32_t uiCancelTransNo, uint16_t usQueueID, CFG_WAIT_MSG_BUF *pstQuery,
                                     uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);
uint32_t CFG_BuildrunQueryCancelRsp(uint32_t uiCancelTransNo, uint16_t usSessionId, uint16_t usQueueID,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"
