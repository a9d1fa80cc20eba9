// Queries of the application interface: a request with conditions, an answer with records.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/message/unaligned.h"

inline constexpr uint16_t PLT_QUERY_EXACT = 8; // the row with exactly this key; any other value: the one behind it
inline constexpr uint32_t PLT_QUERY_COMPLETE = 0, PLT_QUERY_MORE = 2;

inline constexpr uint32_t PLT_QUERY_LAST_THAT_FITS = 1; // what CMF_AddRec says of the record that fills the answer
inline constexpr uint32_t PLT_QUERY_FAILED = 1;

extern "C" {

struct CMF_FLD_DESC {
    uint8_t ucFieldId, ucCompare; // 0 equal
    PLT_U16 usFieldLen;
};
static_assert(sizeof(CMF_FLD_DESC) == 4);

// The conditions of a query atom, counted from 0. The value lies in the message, aligned for
// numbers. One that is not there, or does not fit the atom: PLT_ERR_DAMAGED or PLT_ERR_ARGUMENT.
// The type is 0 for a field of a table; callers refuse any other.
uint32_t CMF_GetTblFldCond(const void *pvArea, uint32_t uiIndex, CMF_FLD_DESC *pstField, const uint8_t **ppucValue);
uint32_t CMF_GetCondNum(const CMF_ATOM *pstAtom, uint8_t *pucNum);
uint32_t CMF_GetCondNumEx(const CMF_ATOM *pstAtom); // 0 for null or damaged data
uint32_t CMF_GetCondType(const CMF_ATOM *pstAtom, uint32_t uiIndex, uint16_t *pusType);

// For those who ask: the query atom, then its conditions.
uint32_t PLT_AddQuery(DMS_MSG *pstMsg, uint16_t usKind, uint32_t uiClassId);
uint32_t PLT_AddCond(DMS_MSG *pstMsg, uint8_t ucField, uint8_t ucCompare, uint16_t usLen, const void *pvValue);

// Bytes at the very end of the data, which go with a query and come back with its answer. They
// stay last whatever is added; adding them again replaces them.
uint32_t CMF_AddOptionData(DMS_MSG *pstMsg, const void *pvData, uint16_t usLen);
uint16_t CMF_GetOptionSize(const DMS_MSG *pstMsg);
uint32_t CMF_GetOptionData(const DMS_MSG *pstMsg, void **ppvData); // none: 0 and null

// Opens an area for records: PLT_QUERY_COMPLETE, PLT_QUERY_MORE, or a result code.
uint32_t CMF_AddQueryRec(DMS_MSG *pstRsp, uint32_t uiStatus);
// Adds a record. 0: added. 1: added, but no further one of this size fits. Else: not added. A
// record of another length or class opens an area of its own.
uint32_t CMF_AddRec(DMS_MSG *pstRsp, const void *pvRec, uint32_t uiLen, uint32_t uiClassId);

// An area of records in an answer, for those who asked: its records lie one behind the other.
// With a null pointer in *ppvArea the first one, else the next; none: PLT_ERR_ARGUMENT.
struct PLT_REC_AREA {
    uint32_t uiStatus, uiClassId;
    uint16_t usRecLen, usRecNum;
    const uint8_t *pucRecs;
};
uint32_t PLT_GetRecArea(const DMS_MSG *pstRsp, void **ppvArea, PLT_REC_AREA *pstArea);

// A whole area at once, for a reader who does not know the class: it begins by describing the fields.
struct PLT_REC_FIELD {
    uint8_t ucFieldId, ucDataType;
    uint16_t usLen;
};
uint32_t PLT_AddRecArea(DMS_MSG *pstRsp, const PLT_REC_AREA *pstArea, const PLT_REC_FIELD *pstFields, uint8_t ucNum);

} // extern "C"
