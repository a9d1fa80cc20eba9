// Pretreatment by the ECM peer, and the relations of an object to others.
#pragma once
#include "commit/obj/step.h"

extern "C" {

CFG_OBJ_STEP_FN CfgObjEditSonPretreat; // 130
CFG_OBJ_STEP_FN CfgObjEditRcvPretreat; // 230
CFG_OBJ_STEP_FN CfgObjEditSonAdmit;    // 131
CFG_OBJ_STEP_FN CfgObjEditSonRelation; // 150

// Runs what the data model says about a deleted object; *pucHandled 1 when that was all. The
// edit may be null.
uint32_t Cfg_ObjEditRelationMDSD(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, const DEP_OBJ_BLOCK *pstBlock,
                                 uint8_t *pucHandled, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Writes an object of a session's edits into a new candidate. A deletion takes along what refers to the object now,
// as the edit did. Where the model forbids it by now, the object goes alone, and the check before the commit tells.
uint32_t WriteObjectAgain(CFG_SESSION_CB *pstSession, uint32_t uiObjId, const DEP_OBJ_BLOCK *pstBlock,
                          CFG_LOCAL_DATA *pstLocal);
