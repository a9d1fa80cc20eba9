// Sessions, and the objects and atoms of their candidate databases, as tables.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatSessionTbl;
uint32_t CFG_DBG_FormatPrivEnv(const CFG_SESSION_CB *pstSession, void *pvOutput, CMF_DBG_PRINT pfnPrint);
CFG_DBG_FORMAT_FN CFG_DBG_FormatObjTbl;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAtomTbl;
uint32_t CFG_DBG_FormatSpecSsnIGList(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint16_t usSessionId,
                                     uint32_t uiStartTick);

} // extern "C"
