// Data types: what their values are stored as, which values they take, values as text.
#pragma once
#include "platform/database/types.h"

// As messages and the functions here name them. The types of the database's fields are others.
inline constexpr uint16_t PLT_DATA_U8 = 2, PLT_DATA_U16 = 4, PLT_DATA_U32 = 6, PLT_DATA_TIME = 17, PLT_DATA_TEXT = 25;
inline constexpr uint16_t PLT_DATA_IPV4 = 21, PLT_DATA_IPV6 = 22, PLT_DATA_ADDRESS = 38;

extern "C" {

// Enter the built-in types, the extended ones, and those of a package. Until then no type is
// known.
uint32_t SYS_InitDataType(void);
uint32_t SYS_RegisterDBExtendDataType(void);
uint32_t SYS_Drm_InitDataTypeByPkgName(const char *pcPkgName, const char *pcPath);
uint32_t SYS_Drm_FinalizeDataTypeByPkgName(const char *pcPkgName);

// The type of the database field (CMF_DB_FIELD::ucType) that holds such values.
uint32_t SYS_GetDBTypeByQebDataType(uint32_t uiDataType, uint32_t *puiDbType);
// Length and range of a value.
uint32_t SYS_DataType_Check(uint32_t uiDataType, const void *pvValue, uint32_t uiLen);
// Text to value and back, each in a new block for SYS_DataTypeFree. IPv4 addresses are u32 in
// host order, IPv6 addresses 16 bytes; a date and time is written "2025-03-07 02:30:00".
uint32_t SYS_DataType_FormatIn(const uint32_t *puiEnv, uint32_t uiDataType, const char *pcText, uint32_t *puiLen,
                               void **ppvValue);
uint32_t SYS_DataType_FormatOut(void *hMem, uint32_t uiDataType, const void *pvValue, uint32_t uiLen, char **ppcText);
void SYS_DataTypeFree(void *pvBlock);

} // extern "C"
