// Objects that edit requests carry, written into a session's candidate.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// Writes one object into the session's candidate database: creates, sets or deletes its record
// by the fields that the block has. Every change is noted, so that commits and rollbacks find
// it. On failure nothing stays written. The map may be null.
uint32_t CMF_ConfigObjMsgProcess(void *pvClassRelMap, CFG_SESSION_CB *pstSession, uint32_t uiObjId,
                                 const CFG_CFGI_BLOCK *pstBlock, CFG_LOCAL_DATA *pstLocal);
// 1: a script has to see objects of this class in this phase.
uint32_t CMF_IsNeedSptParse(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiPhase, uint32_t *puiNeed,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IsComplexCmd(const CFG_CFGI_BLOCK *pstBlock, uint8_t *pucComplex, CFG_LOCAL_DATA *pstLocal);
// The virtual systems for which an object's scripts run: all for a class that concerns all, else the one
// that it names. The caller frees the list. Only its own: 0 and null.
uint32_t CMF_GetEnvVrListByObjId(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiNum, uint32_t **ppuiVsId,
                                 CFG_LOCAL_DATA *pstLocal);

} // extern "C"
