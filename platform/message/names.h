// Names for displays, data types, and a whole message as text.
#pragma once
#include <cstdint>
#include <cstdio>

#include "platform/forward.h"

extern "C" {

// Names of message types and block types of the configuration interface. Displays skip the first
// nine characters, which every name has, also that of an unknown value.
const char *CMF_GetMsgTypeName(uint8_t ucMsgType);
const char *CMF_GetMsgOpTypeName(uint16_t usOpType);

// The type by which a value of a data type is stored: 2, 4 or 6 for numbers of one, two or four
// bytes; types without one stay as they are; unknown: PLT_ERR_ARGUMENT.
uint32_t CMF_GetBaseType(uint32_t uiDataType, uint32_t *puiBaseType);

// Prints head, blocks, atoms, items and trees of a message. Damaged data are shown as far as they go.
void PLT_DumpMsg(FILE *pFile, const DMS_MSG *pstMsg);

} // extern "C"
