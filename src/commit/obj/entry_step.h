// Where an object enters the work flow, dummy objects, pre-decomposition, and the end.
#pragma once
#include "commit/obj/step.h"

extern "C" {

CFG_OBJ_STEP_FN CfgObjEditSonInit;         // 100
CFG_OBJ_STEP_FN CfgObjEditSonDummy;        // 110
CFG_OBJ_STEP_FN CfgObjEditRcvDummyAfter;   // 210
CFG_OBJ_STEP_FN CfgObjEditSonPreDecompose; // 135
CFG_OBJ_STEP_FN CfgObjEditRcvPreDecompose; // 235
CFG_OBJ_STEP_FN CfgObjEditSonEnd;          // 300
CFG_OBJ_STEP_FN CfgObjEditSonOver;         // 310, cancelled

// Between the two, requests to the ECM peer concern the whole job and name no object.
void Cfg_ObjEditAfterSetJobBegin(CFG_EDIT_CONTEXT *pstEdit);
void Cfg_ObjEditAfterSetJobEnd(CFG_EDIT_CONTEXT *pstEdit);

} // extern "C"
