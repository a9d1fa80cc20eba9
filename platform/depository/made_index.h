// The numbers of records that the edits of a candidate have made. When an edit is played again its record keeps the
// number: others may refer to it.
#pragma once
#include <cstdint>

// 0: the edit has made no record of that class.
uint32_t PLT_IndexMadeBy(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiCid);
void PLT_NoteIndexMadeBy(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiCid, uint32_t uiIndex);
bool PLT_IsIndexMadeByEdit(uint16_t usSessionId, uint32_t uiCid, uint32_t uiIndex);

// Like PLT_TakeIndex, for a record that had a number already; 0: none. PLT_ERR_EXISTS: another object has it by now.
uint32_t PLT_TakeIndexAgain(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiCid, uint32_t uiOld, uint32_t *puiIndex);
