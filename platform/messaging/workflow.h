// Runs steps by a table: each step's result, or the next input, chooses the step that follows.
#pragma once
#include <cstdint>

inline constexpr uint32_t WFLOW_SUSPENDED = 1, WFLOW_ENDED = 2, WFLOW_FAILED = 0xFFFFFFFF;

extern "C" {

struct WFLOW_TRANS {
    uint32_t uiKind, uiValue, uiNext; // kind 1: this result, 2: this input; 0 ends the list
};
struct WFLOW_STEP {
    uint32_t uiStep;
    uint32_t (*pfnStep)(void *pvFlow, void *pvCtx);
    WFLOW_TRANS astTrans[16];
};
struct WFLOW_TBL {
    uint32_t uiStartInput, uiFirstStep, uiEndStep, uiStepNum;
    const WFLOW_STEP *pstSteps;
};

// A template keeps the pointer to its table; a flow of it stands nowhere at first.
void *WFlowTmpltCreate(void *pvPubLib, const WFLOW_TBL *pstTbl);
void WFlowTmpltDestory(void *pvTmplt);
void *WFlowCreate(void *pvTmplt);
void WFlowDestory(void *pvFlow);

// The start input begins at the first step, wherever the flow stands. Any other input needs a
// flow that waits for it; one that it does not wait for is refused and changes nothing. Then
// steps run until one waits for an input (result 12), the end step is reached, or a result has
// no transition: the flow has failed and stands nowhere.
uint32_t WFlowRun(void *pvFlow, uint32_t uiInput, void *pvCtx);

} // extern "C"
