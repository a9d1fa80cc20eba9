// Somebody fetches the whole configuration of all domains; meanwhile its identifiers stand still.
#pragma once
#include "cfg.h"

inline constexpr uint16_t CFG_BLOCK_FULLSYNC_BEGIN = 61;
inline constexpr uint16_t CFG_BLOCK_FULLSYNC_END = 62;

// If that session has begun the one that runs.
void EndFullSyncOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_MSG_FN CFG_MsgFullConfigSyncProc;
CFG_MSG_FN CFG_FullConfigSyncOrgReqOnNormal;
CFG_MSG_FN CFG_FullConfigSyncOrgReqOnFailOver;
CFG_MSG_FN CFG_FullConfigSyncBegin;
CFG_MSG_FN CFG_FullConfigSyncEnd;
CFG_MSG_FN CFG_CreateFullSyncBeginRsp; // the result, and every domain
uint32_t CFG_CreateFullSyncRsp(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"
