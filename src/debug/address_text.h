// Addresses and values as text, for event logs and displays, and the log of a lock that ended by itself.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ADDRESS_TEXT_SIZE = 256;

extern "C" {

// By the kind of the address: binary, text, or a network element's number. Nothing is written
// for other kinds.
uint32_t CFG_GetIpValue(void *hMem, const void *pvAddr, uint32_t uiKind, char *szOut, uint32_t uiSize);
uint32_t CFG_FormatOutIpv4OrV6(void *hMem, const void *pvAddr, char *szOut, uint32_t uiSize);
uint32_t CFG_FormatOut(void *hMem, uint32_t uiDataType, const void *pvValue, uint32_t uiLen, char *szOut,
                       uint32_t uiSize);
void CFG_FormatOut2Neid(char *szOut, uint32_t uiValue, uint32_t *puiDone);

void CFG_ReportAutoUnLockEventLog(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
