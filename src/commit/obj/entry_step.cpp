/*
 * Sorts each object of an edit as it enters the work flow and lets it go at the end. A step
 * returns the number of its exit, counted from 1, and that choice sets the object's path; the
 * dummy and pre-decomposition steps may instead put a request through step.Ask, with a Rcv step
 * for what comes back. The steps share counters in the edit: the first step raises uiSinceNotice
 * for every object, and the dummy step reads and resets it. Both closing steps finish the object's
 * record when the box is open.
 */
#include "commit/obj/entry_step.h"

#include <utility>

#include "commit/edit/command_object.h"
#include "commit/obj/step_run.h"
#include "frame/failure.h"
#include "frame/message/response.h"

namespace
{

constexpr uint32_t SIGN_OF_LIFE = 300; // so many objects, and the agent hears that we are still at it
constexpr uint32_t NO_PARAMETER = 0xFFFFFFFF;

} // namespace

void Cfg_ObjEditAfterSetJobBegin(CFG_EDIT_CONTEXT *pstEdit)
{
    pstEdit->uiJobFlag = 1;
}

void Cfg_ObjEditAfterSetJobEnd(CFG_EDIT_CONTEXT *pstEdit)
{
    pstEdit->uiJobFlag = 0;
}

// The tests run from the most special kind to the plainest and the first match wins, so an object
// that is both a trigger and composite leaves by BEFORE and is not pre-decomposed. DUMMY is the
// exit for whatever matched nothing.
uint32_t CfgObjEditSonInit(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { DUMMY = 1, END, BEFORE, PRE_DECOMPOSE };
        CFG_LOCAL_DATA *pstLocal = step.pstLocal;
        if (step.stCtx.uiFirstObj) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "Begin TransId %u", step.stCtx.pstContext->uiTransNo);
            if (CfgObjContBoxIsOpen(pstLocal))
                CfgObjContBegin(pstLocal, step.usSessionId, step.uiObjId, step.szName);
        }
        STEP_TRACE(step, CFG_TRACE_FLOW, "%sstart process OBJ",
                   ObjText(pstLocal, step.usSessionId, step.uiObjId).szText);
        // The count goes up before the test, so from a start of 0 the message goes out with
        // objects 300, 600 and so on. Both counters are raised ahead of the exits below, so
        // dependent and trigger objects count too.
        if (++step.stEdit.uiProcessedObj % SIGN_OF_LIFE == 0)
            CFG_SendLongtimeMidRsp(step.stCtx.pstContext->pMsg, NO_PARAMETER, pstLocal);
        ++step.stEdit.uiSinceNotice;

        if (DEP_ObjCBIsDependentObj(step.usSessionId, step.uiObjId)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "DependentObj: session = %x uiObjId = %x", step.usSessionId, step.uiObjId);
            return END;
        }
        uint32_t uiTrigger = 0;
        if (uint32_t uiRet =
                DEP_CfgObjGetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_TRIGGER, &uiTrigger, pstLocal))
            return step.Assert(uiRet);
        if (uiTrigger) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "TriggerObj: session = %x uiObjId = %x", step.usSessionId, step.uiObjId);
            return BEFORE;
        }
        // A composite object that is also well known is not taken apart; it goes on to the dummy
        // step like a plain one.
        if (DEP_PreDecomposeIsCompositeFieldExist(step.usSessionId, step.uiObjId, pstLocal) &&
            !DEP_ObjCBIsWellKnowObj(step.usSessionId, step.uiObjId, pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "%sis composite object",
                       ObjText(pstLocal, step.usSessionId, step.uiObjId).szText);
            return PRE_DECOMPOSE;
        }
        return DUMMY;
    });
}

uint32_t CfgObjEditSonDummy(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { COMPLEX = 1, END };
        CFG_LOCAL_DATA *pstLocal = step.pstLocal;
        if (!step.Is(CFG_OBJ_ATTR_DUMMY)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "%sis not dummy object",
                       ObjText(pstLocal, step.usSessionId, step.uiObjId).szText);
            return COMPLEX;
        }
        // A dummy object is processed here in full, so from this point it can only fail, end or
        // wait for the notice below.
        if (uint32_t uiRet = CFG_ConfigObjMsgProcess(&step.stEdit, step.usSessionId, step.uiObjId, pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_ERROR, "ret 0x%08x%s", uiRet,
                       ObjText(pstLocal, step.usSessionId, step.uiObjId).szText);
            return step.Fail(uiRet);
        }
        STEP_TRACE(step, CFG_TRACE_FLOW, "sample Dummy object %u", step.stEdit.uiSinceNotice);
        // The notice is due only when the count is above CFG_OBJ_NOTICE_NUM; at exactly that
        // number the object still ends without one.
        if (step.stEdit.uiSinceNotice <= CFG_OBJ_NOTICE_NUM)
            return END;
        // The job flag covers this one request. It is lowered before the result is looked at, so
        // that no outcome leaves it set for the requests of later objects.
        Cfg_ObjEditAfterSetJobBegin(&step.stEdit);
        uint32_t uiNext = step.Ask(CFG_OBJ_STATE_CONFIGURED, CFG_OBJ_PHASE_AFTER);
        Cfg_ObjEditAfterSetJobEnd(&step.stEdit);
        // Only a request that is being waited for starts the count anew. After any other result
        // the count stays high and the next dummy object tries again.
        if (uiNext == CFG_STEP_WAIT)
            step.stEdit.uiSinceNotice = 0;
        return uiNext;
    });
}

uint32_t CfgObjEditRcvDummyAfter(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1 };
        // Only the dummy step's notice leads here, so an object without the dummy attribute is an
        // error in the flow.
        return step.Is(CFG_OBJ_ATTR_DUMMY) ? uint32_t(END) : step.Assert(CFG_ERR_INVALID_OBJ);
    });
}

uint32_t CfgObjEditSonPreDecompose(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__,
                   [](Step &step) { return step.Ask(CFG_OBJ_STATE_PREDECOMPOSE, CFG_OBJ_PHASE_PREDECOMPOSE); });
}

uint32_t CfgObjEditRcvPreDecompose(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) {
        enum { END = 1 };
        // The composite object itself is finished at this point and takes none of the later steps.
        return step.Go(CFG_OBJ_STATE_FINISHED, END);
    });
}

uint32_t CfgObjEditSonEnd(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        STEP_TRACE(step, CFG_TRACE_FLOW, "%send", ObjText(step.pstLocal, step.usSessionId, step.uiObjId).szText);
        // The pointer is cleared in the same move as the block is given up, so the edit holds no
        // stale address when its context is freed or the next object comes.
        FreeBlock(std::exchange(step.stEdit.pstVrArray, nullptr));
        if (CfgObjContBoxIsOpen(step.pstLocal))
            CfgObjContFinish(step.pstLocal, step.usSessionId, step.uiObjId);
        return 1;
    });
}

// The edit's context frees what the object still has.
uint32_t CfgObjEditSonOver(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        STEP_TRACE(step, CFG_TRACE_FLOW, "%sfinal", ObjText(step.pstLocal, step.usSessionId, step.uiObjId).szText);
        if (CfgObjContBoxIsOpen(step.pstLocal))
            CfgObjContFinish(step.pstLocal, step.usSessionId, step.uiObjId);
        return 1;
    });
}
