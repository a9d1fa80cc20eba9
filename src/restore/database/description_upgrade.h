// A database saved by older software lacks some sections in its description: they are added
// with their start values. What is there stays.
#pragma once
#include "cfg.h"
#include "vs/description.h"

extern "C" {

uint32_t CFG_AdjustRDBDes(const char *szDbName, CFG_LOCAL_DATA *pstLocal);

void CFG_AdjustRDBDesForFileExtraDes(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);
void CFG_AdjustRDBDesForVsCrc(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);
void CFG_AdjustRDBDesForMagicId(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);
void CFG_AdjustRDBDesForMKHash(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AdjustRDBDesForUserConfig(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
