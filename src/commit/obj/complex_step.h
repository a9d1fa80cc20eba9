// Complex commands and batch objects, which the ECM peer takes apart itself.
#pragma once
#include "commit/obj/step.h"

extern "C" {

CFG_OBJ_STEP_FN CfgObjEditSonComplexBefore; // 115
CFG_OBJ_STEP_FN CfgObjEditSonComplex;       // 120
CFG_OBJ_STEP_FN CfgObjEditSonComplexAfter;  // 125
CFG_OBJ_STEP_FN CfgObjEditRcvComplexBefore; // 215
CFG_OBJ_STEP_FN CfgObjEditRcvComplexExec;   // 220
CFG_OBJ_STEP_FN CfgObjEditRcvComplexAfter;  // 225

uint32_t CFG_ObjEditIsNeedComplexBefore(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiNeed,
                                        CFG_LOCAL_DATA *pstLocal);
// After a script phase (uiAttr: the attributes of what was answered): *puiFinished 1 when the
// object needs no further step.
uint32_t Cfg_ObjEditBeforeNewObjChk(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiAttr, uint32_t *puiFinished,
                                    CFG_LOCAL_DATA *pstLocal);

} // extern "C"
