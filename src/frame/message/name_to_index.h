// Requests that name their objects get the objects' indexes before they are queued.
#pragma once
#include "cfg.h"

extern "C" {

// A local copy with indexes in place of names. Null on failure; *puiResult is then
// CFG_ERR_NAME2INDEXFAILED when a name is unknown.
DMS_MSG *CFG_CopyName2IndexMsg(uint16_t usSessionId, DMS_MSG *pstMsg, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal);

// Fill the blocks of a copy that has its head already: of edits and actions, and of queries.
uint32_t CFG_CopyCommMsgDoName2Index(uint16_t usSessionId, const DMS_MSG *pstSrc, DMS_MSG *pstDst,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyQueryMsgDoName2Index(uint16_t usSessionId, const DMS_MSG *pstSrc, DMS_MSG *pstDst,
                                      CFG_LOCAL_DATA *pstLocal);

} // extern "C"
