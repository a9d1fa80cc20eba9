// A complex command passes up to three phases: before, main and after. Each is sent only when a
// script has to see the object in it and the object's attributes don't show it as done.
#include "commit/obj/complex_step.h"

#include "commit/edit/command_object.h"
#include "commit/obj/step_run.h"
#include "debug/trace/mass_log.h"

namespace
{

// The return value is an error code; the answer itself is in *pucComplex.
uint32_t IsComplex(const Step &step, uint8_t *pucComplex)
{
    return CFG_IsComplexObj(step.stEdit.stCurObj.pstBlock, pucComplex, step.pstLocal);
}

// Batch objects go by other rules below: they skip the before phase, are sent to the main phase
// unchecked, and end after it.
bool IsBatch(const Step &step)
{
    return DEP_ObjCBIsWellKnowObj(step.usSessionId, step.uiObjId, step.pstLocal);
}

} // namespace

// The phase is needed when a script wants it and the attribute doesn't show it as done: script 1
// and done 0 give 1, script 1 and done 1 give 0. On failure *puiNeed stays 0 and the error has
// been reported already.
uint32_t CFG_ObjEditIsNeedComplexBefore(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiNeed,
                                        CFG_LOCAL_DATA *pstLocal)
{
    *puiNeed = 0;
    uint32_t uiScript = 0, uiDone = 0;
    uint32_t uiRet = CMF_IsNeedSptParse(usSessionId, uiObjId, CFG_OBJ_PHASE_BEFORE, &uiScript, pstLocal);
    // The attribute is read only if a script wants the phase, as without one the answer is 0
    // anyway.
    if (uiRet == CFG_OK && uiScript)
        uiRet = DEP_CfgObjGetAttribute(usSessionId, uiObjId, CFG_OBJ_ATTR_CPLX_BEFORE, &uiDone, pstLocal);
    if (uiRet) {
        ReportAssert(pstLocal, usSessionId, uiObjId, uiRet);
        return uiRet;
    }
    *puiNeed = uiScript && !uiDone;
    return CFG_OK;
}

// The depository works out what the scripts have made of the object, and its ucFinished decides. A
// failure is logged here, so callers only have to fail their step.
uint32_t Cfg_ObjEditBeforeNewObjChk(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiAttr, uint32_t *puiFinished,
                                    CFG_LOCAL_DATA *pstLocal)
{
    *puiFinished = 0;
    uint32_t uiState = 0, uiFlag = 0, uiNewObjId = 0;
    uint8_t ucFinished = 0;
    if (uint32_t uiRet = DEP_SessionProcessObjAfterExecSpt(usSessionId, uiObjId, uiAttr, &uiState, &uiFlag, &ucFinished,
                                                           &uiNewObjId, pstLocal)) {
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, "Process obj after execute script wrong.");
        return uiRet;
    }
    // Not finished is no error: *puiFinished stays 0 and the caller sends the next phase.
    if (ucFinished != 1)
        return CFG_OK;
    if (IsModelTraced())
        MIMLIB_VTRACE_OutObjInfoFmt(usSessionId, uiObjId, uiNewObjId, 4, 0, 0, pstLocal);
    // A finished object should come with the finished state and a flag of 1. Anything else is
    // reported, but the object still counts as finished.
    if (uiState != CFG_OBJ_STATE_FINISHED || uiFlag != 1)
        ReportAssert(pstLocal, usSessionId, uiObjId, uiState);
    *puiFinished = 1;
    return CFG_OK;
}

// Chooses among three ways: a plain object goes to pretreatment, a complex one whose before phase
// isn't needed goes straight to the main phase, and otherwise ECM is asked for the before phase.
uint32_t CfgObjEditSonComplexBefore(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { PRETREAT = 1, MAIN };
        if (IsBatch(step)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "CfgObjEditSonComplexBefore find batch obj.session:0x%x, ObjId:0x%x",
                       step.usSessionId, step.uiObjId);
            return MAIN;
        }
        uint8_t ucComplex = 0;
        if (uint32_t uiRet = IsComplex(step, &ucComplex))
            return step.Assert(uiRet);
        if (!ucComplex)
            return PRETREAT;
        uint32_t uiNeed = 0;
        // Fail and not Assert, because CFG_ObjEditIsNeedComplexBefore has already reported the
        // error.
        if (uint32_t uiRet = CFG_ObjEditIsNeedComplexBefore(step.usSessionId, step.uiObjId, &uiNeed, step.pstLocal))
            return step.Fail(uiRet);
        return uiNeed ? step.Ask(CFG_OBJ_STATE_COMPLEX_BEFORE, CFG_OBJ_PHASE_BEFORE) : uint32_t(MAIN);
    });
}

uint32_t CfgObjEditSonComplex(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { AFTER = 1 };
        if (!IsBatch(step)) {
            uint32_t uiNeed = 0, uiDone = 0;
            if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_EXEC, &uiNeed))
                return step.Assert(uiRet);
            if (!uiNeed) { // nobody could take it apart
                STEP_TRACE(step, CFG_TRACE_ERROR, "err 0x%08x%s", CFG_ERR_INVALID_OBJ,
                           ObjText(step.pstLocal, step.usSessionId, step.uiObjId).szText);
                return step.Fail(CFG_ERR_INVALID_OBJ);
            }
            // The main phase may be done already, as its attribute shows; then it isn't sent a
            // second time and the after phase is next.
            if (uint32_t uiRet = DEP_CfgObjGetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_CPLX_MAIN, &uiDone,
                                                        step.pstLocal))
                return step.Assert(uiRet);
            if (uiDone)
                return AFTER;
        }
        // Batch objects arrive here without a look at scripts or attributes.
        return step.Ask(CFG_OBJ_STATE_COMPLEX, CFG_OBJ_PHASE_EXEC);
    });
}

uint32_t CfgObjEditSonComplexAfter(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { END = 1 };
        uint32_t uiNeed = 0;
        if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_AFTER, &uiNeed))
            return step.Assert(uiRet);
        return uiNeed ? step.Ask(CFG_OBJ_STATE_COMPLEX_AFTER, CFG_OBJ_PHASE_AFTER) : uint32_t(END);
    });
}

// Runs on the answer to the before phase. If the object isn't finished by that, the main phase is
// asked for at once, without going through CfgObjEditSonComplex and its checks.
uint32_t CfgObjEditRcvComplexBefore(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1 };
        uint32_t uiFinished = 0;
        if (uint32_t uiRet = Cfg_ObjEditBeforeNewObjChk(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_CPLX_BEFORE,
                                                        &uiFinished, step.pstLocal))
            return step.Fail(uiRet);
        return uiFinished ? step.Go(CFG_OBJ_STATE_FINISHED, END) : step.Ask(CFG_OBJ_STATE_COMPLEX, CFG_OBJ_PHASE_EXEC);
    });
}

// Runs on the answer to the main phase. The after phase follows only for a complex object that
// isn't a batch, that a script wants to see afterwards, and that the answer hasn't finished.
uint32_t CfgObjEditRcvComplexExec(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1 };
        uint32_t uiHasLeaf = 0, uiNeed = 0, uiFinished = 0;
        uint8_t ucComplex = 0;
        // Done before any of the ways out below, so the leaf objects get the attribute for batch
        // objects too.
        if (uint32_t uiRet = DEP_ObjDepSetAllLeafObjAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_DECODESUB,
                                                              &uiHasLeaf, step.pstLocal))
            return step.Assert(uiRet);
        if (IsBatch(step)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "ObjEditRcvComplexExec, goto end. sessid:0x%x, ObjId:0x%x.",
                       step.usSessionId, step.uiObjId);
            return step.Go(CFG_OBJ_STATE_FINISHED, END);
        }
        uint32_t uiRet = IsComplex(step, &ucComplex);
        // Asked only if the first call succeeded; the one check below then serves both.
        if (uiRet == CFG_OK)
            uiRet = step.NeedsScript(CFG_OBJ_PHASE_AFTER, &uiNeed);
        if (uiRet)
            return step.Assert(uiRet);
        if (!ucComplex || !uiNeed)
            return step.Go(CFG_OBJ_STATE_FINISHED, END);
        // Two phases lie behind the object by now, so both attributes are passed, where
        // CfgObjEditRcvComplexBefore passes only the first.
        uiRet =
            Cfg_ObjEditBeforeNewObjChk(step.usSessionId, step.uiObjId,
                                       CFG_OBJ_ATTR_CPLX_BEFORE | CFG_OBJ_ATTR_CPLX_MAIN, &uiFinished, step.pstLocal);
        if (uiRet)
            return step.Fail(uiRet);
        return uiFinished ? step.Go(CFG_OBJ_STATE_FINISHED, END)
                          : step.Ask(CFG_OBJ_STATE_COMPLEX_AFTER, CFG_OBJ_PHASE_AFTER);
    });
}

// The after phase is the last one, so its answer finishes the object with no further check.
uint32_t CfgObjEditRcvComplexAfter(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) {
        enum { END = 1 };
        return step.Go(CFG_OBJ_STATE_FINISHED, END);
    });
}
