// What displays and the comparison of two boards ask of databases, and switches that several
// components of the process look at.
#pragma once
#include "platform/database/types.h"

extern "C" {

// CRC of a table and of each record in key order, never more than the buffer takes: too little
// room is PLT_ERR_ARGUMENT. Equal records give equal CRCs on every board.
uint32_t CMF_TPC_GetTableCRC(uint32_t uiDbId, uint16_t usTblId, uint32_t uiKind, uint32_t uiFields,
                             CMF_DB_TBLCRC *pstCrc);

// Bytes held by a database or a table, and by everything; a transaction is a candidate.
uint32_t DBDBG_GetDbMemSize(uint32_t uiDbId, uint32_t *puiBytes);
uint32_t DBDBG_GetDbMemUsageStats(uint32_t uiDbId, DBDBG_USAGE *pstUsage);
uint32_t DBDBG_GetTblMemSize(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiBytes);
uint32_t DBDBG_GetCommResourceInfo(DBDBG_RESOURCE *pstInfo);
// The last call that failed on that database, and its code; PLT_ERR_NOT_FOUND for none.
uint32_t DBDBG_GetLastErrorInfo(uint32_t uiDbId, char *pcText, uint32_t uiSize);

// The replayed configuration held values in plain text.
void SYSDT_SetHavePlainTextFlag(void);
void SYSDT_ReSetHavePlainTextFlag(void);
uint32_t SYSDT_GetHavePlainTextFlag(void);
// The command line replays a configuration without its usual checks.
void CMF_SetQuickRestore(uint32_t bOn);
bool CMF_IsQuickRestore(void);
// The batch backup of system data has ended.
void CMF_SetSystemDataBatchBakEndState(uint32_t bEnd);
bool CMF_IsSystemDataBatchBakEnd(void);

} // extern "C"
