// What all steps have in common: their contexts, traces and records, and how they end. Only this
// folder's files include this header.
#pragma once
#include "commit/edit/edit_trace.h"
#include "commit/obj/step.h"

// A step while it runs. Its functions return what the step returns.
struct Step {
    CFG_OBJ_EDIT_FLOW_CTX &stCtx;
    CFG_LOCAL_DATA *pstLocal;
    CFG_EDIT_CONTEXT &stEdit;
    CFG_SESSION_CB *pstSession;
    uint16_t usSessionId;
    uint32_t uiObjId;
    const char *szName;

    // On to a branch, once the object's state is recorded.
    uint32_t Go(uint32_t uiState, uint32_t uiBranch, std::source_location at = std::source_location::current());
    // Records the state and asks the ECM peer; the flow waits for its answer.
    uint32_t Ask(uint32_t uiState, uint32_t uiPhase, std::source_location at = std::source_location::current());
    // The object fails with this code. The first is for what nobody expects.
    uint32_t Assert(uint32_t uiRet, std::source_location at = std::source_location::current());
    uint32_t Fail(uint32_t uiRet);

    bool Is(uint32_t uiAttr) const { return DEP_CfgObjChkAttribute(pstLocal, usSessionId, uiObjId, uiAttr) != 0; }
    // Whether a script has to see the object in this phase; 0 or why that is not known.
    uint32_t NeedsScript(uint32_t uiPhase, uint32_t *puiNeed) const
    {
        *puiNeed = 0;
        return CMF_IsNeedSptParse(usSessionId, uiObjId, uiPhase, puiNeed, pstLocal);
    }
};

#define STEP_TRACE(step, uiLevel, ...) CFG_TRACE_AT((step).pstLocal, uiLevel, (step).szName, __VA_ARGS__)

// Runs a step's body. The second form also records, for diagnosis, the objects that came out of
// the object meanwhile.
enum STEP_RECORD { STEP_ONLY, STEP_AND_NEW_OBJS };
uint32_t RunStep(void *pvCtx, const char *szStep, STEP_RECORD enRecord, uint32_t (*pfnBody)(Step &step));
inline uint32_t RunStep(void *pvCtx, const char *szStep, uint32_t (*pfnBody)(Step &step))
{
    return RunStep(pvCtx, szStep, STEP_ONLY, pfnBody);
}
