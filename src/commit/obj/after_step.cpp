/*
 * Configures an object and then sends ECM one notice for each virtual system that the depository
 * still names for it. CfgObjEditSonConfig does the configuring, CfgObjEditSonAfter sends the first
 * notice and waits, and CfgObjEditRcvAfter runs on each answer and sends the next until none is
 * left. Between them the state lives in the edit context and the session: uiCurVrId and the
 * session's active virtual system say whose turn it is, and the script flag says who has had
 * theirs. For each notice the order is get, update, then set; the end comes once, after the last.
 */
#include "commit/obj/after_step.h"

#include "commit/edit/command_object.h"
#include "commit/obj/entry_step.h"
#include "commit/obj/step_run.h"
#include "debug/trace/mass_log.h"

namespace
{

// Logs and fails the step in one call, so that a step can do both in its return statement.
uint32_t Log(Step &step, uint32_t uiRet, const char *szWhat)
{
    SSP_DiagLog(step.pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szWhat);
    return step.Fail(uiRet);
}

} // namespace

// Whether there is one is told by uiFound alone. Both callers preset *puiVrID to 0.
bool Cfg_ObjEditAfterVrIdGet(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFound = 0;
    CFG_DepGetIdleVsExecuteAfter(pstEdit, &uiFound, puiVrID, pstLocal);
    return uiFound != 0;
}

// The session and the edit each keep the current virtual system, and the two have to change
// together.
void Cfg_ObjEditAfterVrIdUpdate(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "update VrId %u", uiVrID);
    DEP_SessionSetActiveVrId(pstSession, uiVrID, pstLocal);
    pstEdit->uiCurVrId = uiVrID;
}

// The number is only traced here. What gets marked follows from the session and the edit, which is
// why both callers run Cfg_ObjEditAfterVrIdUpdate first. If marking fails, that is reported and
// uiCurVrId keeps its value.
void Cfg_ObjEditAfterVrIdSet(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, uint32_t uiVrID,
                             CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "Set VrId %u", uiVrID);
    if (uint32_t uiRet = CFG_DepSetScriptFlag(pstSession, pstEdit, CFG_SCRIPT_AFTER, 1, pstLocal))
        ReportAssert(pstLocal, pstSession->usSsnId, pstEdit->uiCurObjId, uiRet);
    else
        pstEdit->uiCurVrId = CFG_EDIT_NO_VR;
}

uint32_t Cfg_ObjEditAfterVrIdEnd(CFG_SESSION_CB *pstSession, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    return DEP_SessionUpdateActiveVrToObjVr(uiObjId, pstSession, pstLocal);
}

uint32_t CfgObjEditSonConfig(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { AFTER = 1 };
        if (uint32_t uiRet = CFG_ConfigObjMsgProcess(&step.stEdit, step.usSessionId, step.uiObjId, step.pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_ERROR, "ret 0x%08x%s", uiRet,
                       ObjText(step.pstLocal, step.usSessionId, step.uiObjId).szText);
            return step.Fail(uiRet);
        }
        return step.Go(CFG_OBJ_STATE_CONFIGURED, AFTER);
    });
}

uint32_t CfgObjEditSonAfter(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { END = 1 };
        CFG_LOCAL_DATA *pstLocal = step.pstLocal;
        CFG_EDIT_CONTEXT &stEdit = step.stEdit;
        uint32_t uiNeed = 0, uiVrID = 0;
        if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_AFTER, &uiNeed))
            return Log(step, uiRet, "Need SptParse");
        bool bFound = Cfg_ObjEditAfterVrIdGet(&stEdit, &uiVrID, pstLocal);
        // A notice proper takes both a script that wants the phase and a virtual system that is
        // still to be told.
        bool bNotify = uiNeed && bFound;
        if (!bNotify) {
            STEP_TRACE(step, CFG_TRACE_DETAIL, "NeedSpt%u HasVr%u Sample%u", uiNeed, bFound, stEdit.uiSinceNotice);
            // Even with nobody to tell, a notice goes out once too many objects have passed
            // without one. A count equal to CFG_OBJ_NOTICE_NUM still finishes here; one more falls
            // through and sends.
            if (stEdit.uiSinceNotice <= CFG_OBJ_NOTICE_NUM) {
                STEP_TRACE(step, CFG_TRACE_FLOW, "No Need notify ecm after.");
                return step.Go(CFG_OBJ_STATE_FINISHED, END);
            }
            STEP_TRACE(step, CFG_TRACE_FLOW, "shouldn't notify but for job, so have to nofity ecm spt after.");
        }
        STEP_TRACE(step, CFG_TRACE_FLOW, "should notify ecm spt after for VrId %u.", uiVrID);
        Cfg_ObjEditAfterVrIdUpdate(&stEdit, step.pstSession, uiVrID, pstLocal);
        if (bNotify)
            Cfg_ObjEditAfterVrIdSet(&stEdit, step.pstSession, uiVrID, pstLocal);
        else
            Cfg_ObjEditAfterSetJobBegin(&stEdit);
        uint32_t uiRet = CFG_NotifyEcmProcessObj(step.stCtx.pstContext, CFG_OBJ_PHASE_AFTER, pstLocal);
        // Called on both paths and before the result is looked at, so that a failed notice doesn't
        // skip it.
        Cfg_ObjEditAfterSetJobEnd(&stEdit);
        if (uiRet)
            return Log(step, uiRet, bNotify ? "Notify ECM err" : "Notify ECM Obj err");
        // Counting starts again only after a notice that really went out.
        stEdit.uiSinceNotice = 0;
        // The object stays configured, not finished: CfgObjEditRcvAfter decides that when the
        // answer is in.
        return step.Go(CFG_OBJ_STATE_CONFIGURED, CFG_STEP_WAIT);
    });
}

// Each answer brings one run. With two virtual systems to tell, CfgObjEditSonAfter sends the first
// notice, the first run here sends the second, and the second run finds none left and ends.
uint32_t CfgObjEditRcvAfter(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1 };
        uint32_t uiNeed = 0, uiVrID = 0;
        if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_AFTER, &uiNeed))
            return step.Assert(uiRet);
        if (!uiNeed) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "No need notify spt after.");
            return step.Go(CFG_OBJ_STATE_FINISHED, END);
        }
        if (Cfg_ObjEditAfterVrIdGet(&step.stEdit, &uiVrID, step.pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "should notify ecm spt after for VrId %u.", uiVrID);
            Cfg_ObjEditAfterVrIdUpdate(&step.stEdit, step.pstSession, uiVrID, step.pstLocal);
            uint32_t uiNext = step.Ask(CFG_OBJ_STATE_CONFIGURED, CFG_OBJ_PHASE_AFTER);
            // Marked only when the request is out and an answer is awaited; otherwise the virtual
            // system would count as told without having been.
            if (uiNext == CFG_STEP_WAIT)
                Cfg_ObjEditAfterVrIdSet(&step.stEdit, step.pstSession, uiVrID, step.pstLocal);
            return uiNext;
        }
        STEP_TRACE(step, CFG_TRACE_DETAIL, "notify after end");
        // The notices have moved the session from one virtual system to the next, so it must be
        // put back before the object is finished.
        if (uint32_t uiRet = Cfg_ObjEditAfterVrIdEnd(step.pstSession, step.uiObjId, step.pstLocal))
            return step.Assert(uiRet);
        return step.Go(CFG_OBJ_STATE_FINISHED, END);
    });
}
