// Drives the objects of an edit through the work flow of obj/step.h: one flow for each session,
// an input for each answer, the next object when one has reached its end.
#pragma once
#include "commit/edit/edit_config.h"
#include "commit/obj/step.h"
#include "platform/helpers/edit_library.h"
#include "platform/log/log.h"

inline constexpr uint32_t CFG_WFLOW_TYPE_EDIT = 0;     // the only type so far
inline constexpr uint32_t CFG_EDIT_RUNMODE_CANCEL = 1; // flows may be cancelled

// A flow's handle in a session record, which is packed.
typedef void *CFG_WFLOW_SLOT __attribute__((aligned(1)));

extern "C" {

extern const char *const g_apcCfgWFlow[1]; // names of the flow types
extern const BDATA_TRACE_FILE g_astCFGTraceInstallFile[4];

// Construction, in this order; and the end of what the second made.
uint32_t CFG_OptInit(CFG_LOCAL_DATA *pstLocal);
uint32_t CfgWFlowTmpltCreate(CFG_LOCAL_DATA *pstLocal);
void CfgWFlowTmpltDestory(CFG_LOCAL_DATA *pstLocal);

// A session's flows. An existing one is kept.
uint32_t CfgWFlowCreate(CFG_LOCAL_DATA *pstLocal, CFG_WFLOW_SLOT *pvSlots, uint32_t uiType, uint16_t usSessionId);
void CfgWFlowDestory(CFG_LOCAL_DATA *pstLocal, CFG_WFLOW_SLOT *pvSlots, uint32_t uiNum, uint16_t usSessionId);

// Start with an object, go on after its answer, cancel. *puiFinished 1: all objects are done;
// 0 with result 0: an answer is awaited.
uint32_t CfgSOPObjEditConfigInit(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                 DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal);
uint32_t CfgSOPObjEditConfigRcv(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal);
uint32_t CfgSOPObjEditConfigCancel(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SOPObjEditConfigExec(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                  DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal,
                                  uint32_t uiInput, uint32_t uiFirstObj);
uint32_t CFG_SOPObjEditConfigCancel(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal);

// Diagnostic commands.
uint32_t CFG_ObjEditConfigDiagReg(void *pvPubLib, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SOPSessionDiagForEach(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg,
                                   PUB_DIAG_FUNC pfnSession);
CFG_DIAG_FN CFG_ObjEditConfigShow;
CFG_DIAG_FN CFG_ObjEditConfigShowAll;
CFG_DIAG_FN CFG_EditConfigRunModeSet;
CFG_DIAG_FN CfgObjContSessionShowAll;
CFG_DIAG_FN CfgObjContSessionInfoShowAll;

} // extern "C"
