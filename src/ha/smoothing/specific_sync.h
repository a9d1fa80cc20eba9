// A session asks for what another session has changed and not committed: a worker thread writes
// the difference into a temporary database, one at a time.
#pragma once
#include "query/difference_sync.h"

inline constexpr char CFG_SPECIFIC_SYNC_DB_NAME[] = "SPECIFICTDATA";

// A query of this type ends, however: its requester may have died. The session that made the changes gets them back, unless
// the requester has ended the query himself. One that was refused leaves everything as it is.
void EndSpecificSync(const CFG_WAIT_MSG_BUF &stQuery, CFG_LOCAL_DATA *pstLocal);
// As long as nobody knows whose they will be, the session can neither add to them nor commit.
bool AreChangesLent(uint16_t usSessionId, const CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_MSG_FN CFG_QuerySpecificUnCommitedConfigReady;
uint32_t CFG_QuerySpecificUnCommitedConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
                                               DMS_MSG **ppstRsp);

// A worker takes the task of this request or of an incremental one. Busy workers refuse.
uint32_t CFG_SynCfgDiffThreadCall(DMS_MSG *pstReq, CFG_SYNDIFF_TASK *pstTask, CFG_LOCAL_DATA *pstLocal);
// And has finished it.
uint32_t CFG_SpecificSynFinishMsgProc(CFG_SYNDIFF_TASK *pstTask, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp);

uint32_t CFG_SpecificSyncPreCheck(uint16_t usTargetSessionId, uint16_t usSourceSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_SpecificSyncClear(uint16_t usTargetSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateSpecificTdb(uint32_t *puiDbId, char *szName, CFG_LOCAL_DATA *pstLocal); // 16 bytes
uint32_t CFG_CreateSpecificSyncReadyRsp(DMS_MSG *pstReq, uint32_t uiDbId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp);

} // extern "C"
