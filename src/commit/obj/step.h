// The work flow of one edited object: 24 steps and the table that leads from one to the next.
//
// A step decides and sends at most one request. It returns a branch (1 to 4), "a request is
// out" (CFG_STEP_WAIT), or failure, with its result code left in the flow context. Steps named
// Son follow another step; steps named Rcv follow the answer to the request of the step before.
#pragma once
#include "commit/edit/edit_config.h"
#include "platform/helpers/edit_library.h"
#include "platform/log/log.h"
#include "platform/messaging/workflow.h"

typedef WFLOW_STEP CFG_OBJ_EDIT_SEQ_ITEM;
typedef WFLOW_TBL CFG_WFLOW_TBL;

inline constexpr uint32_t CFG_STEP_WAIT = 12;
inline constexpr uint32_t CFG_STEP_FAILED = 0xFFFFFFFF;
inline constexpr uint32_t CFG_OBJ_NOTICE_NUM = 300; // after more objects the ECM peer hears of the job again

// Inputs of the flow.
inline constexpr uint32_t CFG_FLOW_START = 11;
inline constexpr uint32_t CFG_FLOW_ANSWER = 12;
inline constexpr uint32_t CFG_FLOW_CANCEL = 13;

// What a step gets; lives as long as one run.
struct CFG_OBJ_EDIT_FLOW_CTX {
    CFG_LOCAL_DATA *pstLocal;
    CFG_WAIT_MSG_BUF *pstContext;
    CFG_EDIT_CONTEXT *pstEdit;
    CFG_SESSION_CB *pstSession;
    uint32_t uiObjId;    // the object that the run is for; 0 when it cancels
    uint32_t uiFirstObj; // 1: the run starts a request's objects
    uint32_t uiResult;   // of a failed step
};

// Attributes of an object, kept by the depository.
enum CFG_OBJ_ATTR : uint32_t {
    CFG_OBJ_ATTR_REPARSE = 0x0001,
    CFG_OBJ_ATTR_DECODESUB = 0x0002, // without REPARSE: a simple leaf
    CFG_OBJ_ATTR_RELAT = 0x0004,     // its relations are settled
    CFG_OBJ_ATTR_RELSUB = 0x0008,
    CFG_OBJ_ATTR_PRE = 0x0010, // pretreated
    CFG_OBJ_ATTR_NONEEDEFF = 0x0020,
    CFG_OBJ_ATTR_BEFORE = 0x0040, // needs no notice before it
    CFG_OBJ_ATTR_DUMMY = 0x0080,  // configured directly, never sent as itself
    CFG_OBJ_ATTR_CPLX_BEFORE = 0x0100,
    CFG_OBJ_ATTR_CPLX_MAIN = 0x0200,
    CFG_OBJ_ATTR_OPER = 0x0400, // came with one of the operations 188 and 183
    CFG_OBJ_ATTR_SIMPLE = 0x0800,
    CFG_OBJ_ATTR_TRIGGER = 0x1000, // only runs its scripts
};

// How far an object is, as the steps record it.
enum CFG_OBJ_STATE : uint32_t {
    CFG_OBJ_STATE_COMPLEX = 1,
    CFG_OBJ_STATE_PRETREAT = 2,
    CFG_OBJ_STATE_RELATED = 3,
    CFG_OBJ_STATE_BEFORE = 4,
    CFG_OBJ_STATE_EXEC = 5,
    CFG_OBJ_STATE_CONFIGURED = 6,
    CFG_OBJ_STATE_COMPLEX_BEFORE = 7,
    CFG_OBJ_STATE_COMPLEX_AFTER = 8,
    CFG_OBJ_STATE_FINISHED = 9,
    CFG_OBJ_STATE_PREDECOMPOSE = 10,
};

// What the ECM peer is asked to do with an object.
enum CFG_OBJ_PHASE : uint32_t {
    CFG_OBJ_PHASE_PRETREAT = 0,
    CFG_OBJ_PHASE_BEFORE = 1,
    CFG_OBJ_PHASE_EXEC = 2,
    CFG_OBJ_PHASE_AFTER = 3,
    CFG_OBJ_PHASE_PREDECOMPOSE = 6,
};

extern "C" {

extern const CFG_OBJ_EDIT_SEQ_ITEM g_astCfgObjEditSeqItem[24];
extern const CFG_WFLOW_TBL g_stCfgObjEditWFlowTbl;

// pvFlow is the flow itself, which no step reads; pvCtx its CFG_OBJ_EDIT_FLOW_CTX.
typedef uint32_t CFG_OBJ_STEP_FN(void *pvFlow, void *pvCtx);

// A handler of a diagnostic command.
typedef uint32_t CFG_DIAG_FN(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg);

} // extern "C"
