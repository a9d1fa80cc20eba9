// Changes that applications ask for (atoms), and how they become command blocks of an edit.
//
// Lengths in a message are checked before anything behind them is read. The forms of
// messages, atoms and blocks are in platform/message.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// The first block that is no parameter (types 14, 21 and 42) and its position from 0; null
// when there is none. Operation 11, an action, is found too. The position may be left out.
CMF_ATOM *CMF_GetValidInnerAtom(const DMS_MSG *pstMsg, uint16_t *pusIndex, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetClassId(const CMF_ATOM *pstAtom, uint32_t *puiCid, CFG_LOCAL_DATA *pstLocal);
// Create, set, delete, action, and 25.
bool CMF_IsValidInnerOperation(uint16_t usOpType);

// All atoms of the message as command blocks, one after the other; the caller frees them.
// Nothing to translate is a success with null, length 0 and number 0. A record that does not
// fit its class: PLT_ERR_DOES_NOT_FIT.
uint32_t CMF_TranslateObjFromAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                  CFG_LOCAL_DATA *pstLocal);
// The same for views: the block names the ordinary class behind the view, if there is one.
uint32_t CMF_TranslateObjFromDamAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                     CFG_LOCAL_DATA *pstLocal);
// The same for actions. Here a message may be built by hand: only the number of blocks and
// the atom at the data's beginning are looked at.
uint32_t CMF_TranslateObjFromActionAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                        CFG_LOCAL_DATA *pstLocal);

} // extern "C"
