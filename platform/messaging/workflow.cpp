/*
 * Drives a flow through a table in which the result of a step names the step after it. WFlowRun
 * chooses where to begin, at the first step for the start input or else by the input transition of
 * the step where the flow waits, and RunFrom then calls step after step until the flow ends, fails
 * or waits. Between two runs a flow keeps only that waiting step. Templates and flows point to the
 * caller's table without copying it, so it must outlive them.
 */
#include "platform/messaging/workflow.h"

#include <new>
#include <span>

#include "platform/result.h"
#include "platform/system/system.h"

namespace
{

constexpr uint32_t WaitForInput = 12;
enum : uint32_t { ByResult = 1, ByInput = 2 };

struct Template {
    const WFLOW_TBL *table;
};

struct Flow {
    const WFLOW_TBL *table;
    const WFLOW_STEP *step; // where it waits for an input; null: nowhere
};

const WFLOW_STEP *FindStep(const WFLOW_TBL &table, uint32_t number)
{
    for (const WFLOW_STEP &step : std::span(table.pstSteps, table.uiStepNum))
        if (step.uiStep == number)
            return &step;
    return nullptr;
}

const WFLOW_TRANS *FindTransition(const WFLOW_STEP &step, uint32_t kind, uint32_t value)
{
    // The first match wins. A list that uses all 16 places needs no closing entry of kind 0.
    for (const WFLOW_TRANS &transition : step.astTrans) {
        if (transition.uiKind == 0)
            break;
        if (transition.uiKind == kind && transition.uiValue == value)
            return &transition;
    }
    return nullptr;
}

bool WaitsForInput(const WFLOW_STEP &step)
{
    for (const WFLOW_TRANS &transition : step.astTrans) {
        if (transition.uiKind == 0)
            break;
        if (transition.uiKind == ByInput)
            return true;
    }
    return false;
}

uint32_t RunFrom(Flow &flow, uint32_t next, void *context)
{
    // Cleared first and set again only on suspension, so a flow that ended or failed accepts
    // nothing but the start input.
    flow.step = nullptr;
    // Reaching the number of the end step is enough: a function under that number is not called.
    while (next != flow.table->uiEndStep) {
        const WFLOW_STEP *step = FindStep(*flow.table, next);
        if (!step || !step->pfnStep)
            return WFLOW_FAILED;
        uint32_t result = step->pfnStep(&flow, context);
        // A transition for the result comes first, even for 12. Only without one does 12 suspend
        // the flow, and only if the step lists some input; otherwise the flow would wait for
        // something that cannot come.
        if (const WFLOW_TRANS *transition = FindTransition(*step, ByResult, result)) {
            next = transition->uiNext;
        } else if (result == WaitForInput && WaitsForInput(*step)) {
            flow.step = step;
            return WFLOW_SUSPENDED;
        } else {
            return WFLOW_FAILED;
        }
    }
    return WFLOW_ENDED;
}

} // namespace

void *WFlowTmpltCreate(void *, const WFLOW_TBL *pstTbl)
{
    if (!pstTbl || !pstTbl->pstSteps || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    return new (std::nothrow) Template{pstTbl};
}

void WFlowTmpltDestory(void *pvTmplt)
{
    delete static_cast<Template *>(pvTmplt);
}

void *WFlowCreate(void *pvTmplt)
{
    if (!pvTmplt || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    // The flow takes the table pointer, not the template, and so can outlive the template.
    return new (std::nothrow) Flow{static_cast<Template *>(pvTmplt)->table, nullptr};
}

void WFlowDestory(void *pvFlow)
{
    delete static_cast<Flow *>(pvFlow);
}

uint32_t WFlowRun(void *pvFlow, uint32_t uiInput, void *pvCtx)
{
    if (!pvFlow)
        return WFLOW_FAILED;
    auto &flow = *static_cast<Flow *>(pvFlow);
    if (uiInput == flow.table->uiStartInput)
        return RunFrom(flow, flow.table->uiFirstStep, pvCtx);
    const WFLOW_TRANS *transition = flow.step ? FindTransition(*flow.step, ByInput, uiInput) : nullptr;
    return transition ? RunFrom(flow, transition->uiNext, pvCtx) : WFLOW_FAILED;
}
