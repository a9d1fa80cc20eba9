// Every virtual system concerned is told before an object changes; then the object is executed.
#pragma once
#include "commit/obj/step.h"

extern "C" {

CFG_OBJ_STEP_FN CfgObjEditSonBefore; // 160
CFG_OBJ_STEP_FN CfgObjEditRcvBefore; // 260
CFG_OBJ_STEP_FN CfgObjEditSonExec;   // 170
CFG_OBJ_STEP_FN CfgObjEditRcvExec;   // 270

// The virtual system whose notice is next, the one whose notice goes out, and its end.
bool Cfg_ObjEditBeforeVrIdGet(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal);
void Cfg_ObjEditBeforeVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal);
void Cfg_ObjEditBeforeVrIdSet(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                              CFG_LOCAL_DATA *pstLocal);
// The session works on the object's own virtual system again.
void Cfg_ObjEditExecVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiObjId, uint32_t uiVrID,
                               CFG_LOCAL_DATA *pstLocal);

} // extern "C"
