// Values of database fields as text, by data type.
#pragma once
#include "cfg.h"

extern "C" {

// Writes usSize characters at most and tells how many.
typedef uint32_t CFG_DBG_PRINT_VALUE_FN(char *szOut, const void *pvValue, uint16_t usSize, uint32_t *puiLen);

#pragma pack(push, 4)
struct CFG_DBG_PRINT_VALUE_ROW {
    uint32_t uiDataType;
    CFG_DBG_PRINT_VALUE_FN *pfn;
};
#pragma pack(pop)
extern const CFG_DBG_PRINT_VALUE_ROW g_astCfgDbgPrintFldValue[37]; // by data type
void CFG_DBG_GetPrintFldValueSize(uint32_t *puiNum);

CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfBCD;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfNotSupport;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfTime;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfString;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfBlock;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfUint8;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfUint16;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfUint32;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfSint8;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfSint16;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfSint32;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfDate;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfIpAddr;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfMacAddr;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfInt64;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfUint64;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfIpv4Prefix;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfIpv6;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfIpv6Prefix;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfDatetime;
CFG_DBG_PRINT_VALUE_FN CFG_DBG_PrintFldValueOfTimezone;

// One field of a record in its column; how many characters it took.
uint32_t CFG_DBG_FormatRecStr(uint32_t uiDataType, char *szOut, const void *pvValue, const CMF_DB_FIELD *pstFields,
                              uint32_t uiSize, uint32_t uiField);

} // extern "C"
