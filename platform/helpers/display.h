// What logs and displays ask: what they must hide, and lines that mark a step.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/bounded.h"

extern "C" {

// Whether the class has a field that nobody may see, and whether that field is one (position from
// 0). Yes for everything unknown, so that the caller hides it.
bool CFG_IsPassWordTypeByCid(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsPassWordTypeByCidFid(uint32_t uiDbKind, uint32_t uiClassId, uint32_t uiFieldPos, CFG_LOCAL_DATA *pstLocal);

// Debug lines (level 8): the result of a step on a commit's results, a number of such records,
// and the byte order of messages.
void MIB_LIB_DebugRsltseq(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
void MIB_LIB_DBG_InsertMimRsltRec(const void *pvRec, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
void BYTEORDER_PrintMsg(const char *szFormat, ...) PLT_PRINTF(1, 2);

} // extern "C"
