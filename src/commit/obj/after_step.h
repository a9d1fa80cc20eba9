// The object is written into the candidate, and every virtual system concerned is told.
#pragma once
#include "commit/obj/step.h"

extern "C" {

CFG_OBJ_STEP_FN CfgObjEditSonConfig; // 140
CFG_OBJ_STEP_FN CfgObjEditSonAfter;  // 141
CFG_OBJ_STEP_FN CfgObjEditRcvAfter;  // 240

// The virtual system whose notice is next, the one whose notice goes out, and its end.
bool Cfg_ObjEditAfterVrIdGet(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal);
void Cfg_ObjEditAfterVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal);
void Cfg_ObjEditAfterVrIdSet(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                             CFG_LOCAL_DATA *pstLocal);
// The session works on the object's own virtual system again.
uint32_t Cfg_ObjEditAfterVrIdEnd(CFG_SESSION_CB *pstSession, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
