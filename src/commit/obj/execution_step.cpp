/*
 * Tells the virtual systems about a coming change one at a time, then has the object executed.
 * Step 160 sends the first notice and step 260 takes each answer and sends the next, until no
 * system is left; steps 170 and 270 do the same for the single execution request. The state
 * between the steps lies in the edit's uiCurVrId, the CFG_SCRIPT_BEFORE flag and the session's
 * active virtual system. The last of these is moved for each request and has to be moved back
 * afterwards.
 */
#include "commit/obj/execution_step.h"

#include "commit/edit/command_object.h"
#include "commit/obj/complex_step.h"
#include "commit/obj/step_run.h"

namespace
{

// The notice for one virtual system. Its answer comes to step 260.
uint32_t NotifyBefore(Step &step, uint32_t uiVrID)
{
    // The session and the edit are switched to the virtual system before the request is made. The
    // system is marked as told only if the request is really under way, that is, on CFG_STEP_WAIT;
    // any other result goes back to the caller with no mark set.
    STEP_TRACE(step, CFG_TRACE_FLOW, "Notify Spt Before for VrId %u.", uiVrID);
    Cfg_ObjEditBeforeVrIdUpdate(&step.stEdit, step.pstSession, uiVrID, step.pstLocal);
    uint32_t uiNext = step.Ask(CFG_OBJ_STATE_BEFORE, CFG_OBJ_PHASE_BEFORE);
    if (uiNext == CFG_STEP_WAIT)
        Cfg_ObjEditBeforeVrIdSet(&step.stEdit, step.pstSession, uiVrID, step.pstLocal);
    return uiNext;
}

// Whether notices concern the object at all; 0 or why that is not known.
uint32_t WantsNotices(Step &step, bool *pbWants)
{
    // Two conditions must hold: a script wants the notice and the object does not yet carry
    // CFG_OBJ_ATTR_BEFORE. With uiNeed 1 and the attribute set, *pbWants is false and the trace
    // says that the notice has been given. Callers must look at the returned code before they use
    // *pbWants.
    uint32_t uiNeed = 0;
    uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_BEFORE, &uiNeed);
    *pbWants = uiNeed && !step.Is(CFG_OBJ_ATTR_BEFORE);
    if (!*pbWants)
        STEP_TRACE(step, CFG_TRACE_FLOW, "%s", uiNeed ? "has notified spt before." : "no need notify spt before.");
    return uiRet;
}

} // namespace

bool Cfg_ObjEditBeforeVrIdGet(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // *puiVrID means something only when the result is true. Callers set it to 0 first, as step
    // 260 traces it even when nothing was found.
    uint32_t uiFound = 0;
    CFG_DepGetIdleVrExecuteBefore(pstEdit, &uiFound, puiVrID, pstLocal);
    return uiFound != 0;
}

void Cfg_ObjEditBeforeVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "update VrId %u", uiVrID);
    DEP_SessionSetActiveVrId(pstSession, uiVrID, pstLocal);
    pstEdit->uiCurVrId = uiVrID;
}

void Cfg_ObjEditBeforeVrIdSet(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                              CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "Set VrId %u", uiVrID);
    // The call is given the edit but no number of a virtual system, so uiCurVrId may be cleared
    // only after it. A failure is reported and goes no further, and uiCurVrId then keeps its
    // value.
    if (uint32_t uiRet = CFG_DepSetScriptFlag(pstSession, pstEdit, CFG_SCRIPT_BEFORE, 1, pstLocal))
        ReportAssert(pstLocal, pstSession->usSsnId, pstEdit->uiCurObjId, uiRet);
    else
        pstEdit->uiCurVrId = CFG_EDIT_NO_VR;
}

void Cfg_ObjEditExecVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiObjId, uint32_t uiVrID,
                               CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "update VrId %u", uiVrID);
    // The session finds the virtual system through the object, while the edit takes the number it
    // is given. The caller must therefore pass the object's own number, or the two would disagree.
    DEP_SessionUpdateActiveVrToObjVr(uiObjId, pstSession, pstLocal);
    pstEdit->uiCurVrId = uiVrID;
}

uint32_t CfgObjEditSonBefore(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { EXEC = 1 };
        bool bWants = false;
        if (uint32_t uiRet = WantsNotices(step, &bWants))
            return step.Assert(uiRet);
        uint32_t uiVrID = 0;
        // With systems 1 and 2 to be told, this step sends the notice for 1, the first answer
        // makes step 260 send the one for 2, and the second answer finds none left and moves on.
        if (bWants && Cfg_ObjEditBeforeVrIdGet(&step.stEdit, &uiVrID, step.pstLocal))
            return NotifyBefore(step, uiVrID);
        if (bWants)
            STEP_TRACE(step, CFG_TRACE_FLOW, "has no VrId notify.");
        return step.Go(CFG_OBJ_STATE_BEFORE, EXEC);
    });
}

uint32_t CfgObjEditRcvBefore(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { EXEC = 1, END };
        bool bWants = false;
        if (uint32_t uiRet = WantsNotices(step, &bWants))
            return step.Assert(uiRet);
        if (!bWants)
            return step.Go(CFG_OBJ_STATE_BEFORE, EXEC);
        uint32_t uiVrID = 0;
        bool bFound = Cfg_ObjEditBeforeVrIdGet(&step.stEdit, &uiVrID, step.pstLocal);
        STEP_TRACE(step, CFG_TRACE_DETAIL, "VrNeedNotify %u VrId %u", bFound, uiVrID);
        if (bFound)
            return NotifyBefore(step, uiVrID);

        STEP_TRACE(step, CFG_TRACE_FLOW, "all VrId have been notified.");
        // The notices have left the session on the system that was told last. It must be back on
        // the object's own before the new objects are checked and the object is executed.
        if (uint32_t uiRet = DEP_SessionUpdateActiveVrToObjVr(step.uiObjId, step.pstSession, step.pstLocal))
            return step.Assert(uiRet);
        uint32_t uiFinished = 0;
        if (uint32_t uiRet = Cfg_ObjEditBeforeNewObjChk(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_BEFORE,
                                                        &uiFinished, step.pstLocal))
            return step.Fail(uiRet);
        // A nonzero uiFinished ends the object here, without execution; 0 sends it on to be
        // executed itself.
        return uiFinished ? step.Go(CFG_OBJ_STATE_FINISHED, END) : step.Go(CFG_OBJ_STATE_BEFORE, EXEC);
    });
}

uint32_t CfgObjEditSonExec(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { CONFIG = 1, AFTER };
        uint32_t uiTrigger = 0, uiNeed = 0;
        if (uint32_t uiRet =
                DEP_CfgObjGetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_TRIGGER, &uiTrigger, step.pstLocal))
            return step.Assert(uiRet);
        // A trigger object has nothing to execute or configure and goes straight to the step
        // after, with its state unchanged.
        if (uiTrigger)
            return AFTER;
        if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_EXEC, &uiNeed))
            return step.Assert(uiRet);
        DEP_OBJ_CB *pstObj = nullptr;
        // The lookup runs only if a script is needed. If it finds no object, that is not treated
        // as a failure: the object skips execution and is configured.
        if (!uiNeed || DEP_ObjDepGetObjCB(step.usSessionId, step.uiObjId, &pstObj)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "%s", uiNeed ? "pstObjTbl is null" : "no need notify exec.");
            return CONFIG;
        }
        Cfg_ObjEditExecVrIdUpdate(&step.stEdit, step.pstSession, step.uiObjId, pstObj->uiVrId, step.pstLocal);
        return step.Ask(CFG_OBJ_STATE_EXEC, CFG_OBJ_PHASE_EXEC);
    });
}

uint32_t CfgObjEditRcvExec(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1 };
        uint32_t uiHasLeaf = 0;
        // The leaf objects get CFG_OBJ_ATTR_DECODESUB, by which CfgObjEditSonAdmit later sends
        // them straight to configuration. Whether there were leaves makes no difference here, as
        // the object is finished either way.
        if (uint32_t uiRet = DEP_ObjDepSetAllLeafObjAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_DECODESUB,
                                                              &uiHasLeaf, step.pstLocal))
            return step.Assert(uiRet);
        // Undoes the switch made for the execution request: the session returns to its own virtual
        // system, not the object's.
        if (uint32_t uiRet = DEP_SessionSetActiveVrIdBySessId(step.usSessionId, step.pstSession->uiVrId, step.pstLocal))
            return step.Assert(uiRet);
        return step.Go(CFG_OBJ_STATE_FINISHED, END);
    });
}
