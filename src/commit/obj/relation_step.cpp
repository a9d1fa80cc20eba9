/*
 * Prepares an object for its change: a script may pretreat a command object, and a delete is
 * checked against the relations of its class. Pretreatment and admission only choose the way,
 * while the relation step can finish an object outright when the relation action has dealt with
 * it. CFG_OBJ_ATTR_PRE and CFG_OBJ_ATTR_RELAT record on the object what has been done. The
 * relation work is also used outside the flow, by WriteObjectAgain, which has no edit to offer.
 */
#include "commit/obj/relation_step.h"

#include "commit/obj/step_run.h"
#include "frame/message/message.h"

namespace
{

constexpr uint8_t SYNCHRONISES = 2; // flag of a session's transaction

} // namespace

uint32_t CfgObjEditSonPretreat(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { ADMIT = 1 };
        uint32_t uiIsCmd = 0, uiNeed = 0;
        if (uint32_t uiRet = DEP_ObjCBIsCmdObj(step.usSessionId, step.uiObjId, &uiIsCmd, step.pstLocal))
            return step.Assert(uiRet);
        // Only command objects are pretreated; the others are admitted at once.
        if (!uiIsCmd)
            return ADMIT;
        // Without an answer the object goes on as it is.
        if (uint32_t uiRet = step.NeedsScript(CFG_OBJ_PHASE_PRETREAT, &uiNeed))
            CMF_Diag(step.pstLocal->ThisCid, uiRet, "%s",
                     ObjText(step.pstLocal, step.usSessionId, step.uiObjId).szText);
        // uiNeed starts at 0, so a failed query that leaves it alone leads to ADMIT and not to a
        // request.
        return uiNeed ? step.Ask(CFG_OBJ_STATE_PRETREAT, CFG_OBJ_PHASE_PRETREAT) : uint32_t(ADMIT);
    });
}

uint32_t CfgObjEditRcvPretreat(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1, BEFORE, RELATION };
        uint32_t uiHasLeaf = 0;
        // Leaves are marked with CFG_OBJ_ATTR_PRE in one call. If there are none, the object goes
        // on in its own right and has to get the same mark itself, just below.
        if (uint32_t uiRet = DEP_ObjDepSetAllLeafObjAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_PRE,
                                                              &uiHasLeaf, step.pstLocal))
            return step.Assert(uiRet);
        if (uiHasLeaf) // the new objects stand for this one
            return step.Go(CFG_OBJ_STATE_FINISHED, END);
        if (uint32_t uiRet = DEP_CfgObjSetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_PRE, 1, step.pstLocal))
            return step.Assert(uiRet);
        // The script has put nothing in its place, so nobody has looked at what refers to it.
        if (DEP_CfgObjGetOptType(step.pstLocal, step.usSessionId, step.uiObjId) == CFG_ATOM_DELETE)
            return RELATION;
        // The relation step would send an object that is not a delete to BEFORE in the same state,
        // so that step is left out.
        return step.Go(CFG_OBJ_STATE_RELATED, BEFORE);
    });
}

uint32_t CfgObjEditSonAdmit(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, [](Step &step) -> uint32_t {
        enum { CONFIG = 1, RELATION };
        uint32_t uiAttr = DEP_CfgObjGetAttributeVal(step.pstLocal, step.usSessionId, step.uiObjId);
        // The shift binds tighter than the mask, so this is bit n of the attributes. The trace
        // lists the lowest bit first: 0x5 gives 10100000 00000000.
        auto Bit = [&](uint32_t n) { return uiAttr >> n & 1; };
        STEP_TRACE(step, CFG_TRACE_DETAIL, "attr 0x%x%d%d%d%d%d%d%d%d %d%d%d%d%d%d%d%d.", uiAttr & 0xFFFF, Bit(0),
                   Bit(1), Bit(2), Bit(3), Bit(4), Bit(5), Bit(6), Bit(7), Bit(8), Bit(9), Bit(10), Bit(11), Bit(12),
                   Bit(13), Bit(14), Bit(15));
        // True only with CFG_OBJ_ATTR_DECODESUB set and CFG_OBJ_ATTR_REPARSE clear. An object with
        // both bits, or with neither, takes the way through the relation step.
        bool bSimple = (uiAttr & (CFG_OBJ_ATTR_REPARSE | CFG_OBJ_ATTR_DECODESUB)) == CFG_OBJ_ATTR_DECODESUB;
        STEP_TRACE(step, CFG_TRACE_FLOW, "%s", bSimple ? "simple leaf" : "Common leaf");
        return bSimple ? CONFIG : RELATION;
    });
}

// Each test that settles the matter leaves early, so the relation action is reached only by a
// delete, in a session that does not synchronise, whose relations are not yet marked as done.
// Every way out sets a state: FINISHED if the action took the object over, otherwise RELATED,
// which leads to the notices.
uint32_t CfgObjEditSonRelation(void *, void *pvCtx)
{
    return RunStep(pvCtx, __func__, STEP_AND_NEW_OBJS, [](Step &step) -> uint32_t {
        enum { END = 1, BEFORE };
        uint32_t uiSync = 0, uiRelated = 0;
        DEP_SessionTestTransFlagBySessId(step.usSessionId, SYNCHRONISES, &uiSync, step.pstLocal);
        if (uiSync) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "session %u is sync.", step.usSessionId);
            return step.Go(CFG_OBJ_STATE_RELATED, BEFORE);
        }
        if (uint32_t uiRet =
                DEP_CfgObjGetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_RELAT, &uiRelated, step.pstLocal))
            return step.Assert(uiRet);
        if (uiRelated) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "this obj has related.");
            return step.Go(CFG_OBJ_STATE_RELATED, BEFORE);
        }
        DEP_OBJ_BLOCK *pstBlock = nullptr;
        if (uint32_t uiRet = DEP_ObjCBGetThisObj(step.usSessionId, step.uiObjId, &pstBlock, step.pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_ERROR, "get this obj error %u.", uiRet);
            return step.Fail(uiRet);
        }
        if (pstBlock->usOptType != CFG_ATOM_DELETE) {
            STEP_TRACE(step, CFG_TRACE_FLOW, "this obj is not delete.");
            // The mark makes a second pass through this step stop at the test above, before the
            // object is fetched again.
            if (uint32_t uiRet =
                    DEP_CfgObjSetAttribute(step.usSessionId, step.uiObjId, CFG_OBJ_ATTR_RELAT, 1, step.pstLocal))
                return step.Assert(uiRet);
            return step.Go(CFG_OBJ_STATE_RELATED, BEFORE);
        }
        uint8_t ucHandled = 0;
        // Any error ends the step here, PLT_ERR_STILL_REFERRED_TO included; WriteObjectAgain is
        // more lenient with that one.
        if (uint32_t uiRet = Cfg_ObjEditRelationMDSD(&step.stEdit, step.pstSession, pstBlock, &ucHandled, step.uiObjId,
                                                     step.pstLocal)) {
            STEP_TRACE(step, CFG_TRACE_ERROR, "MDSD error %u.", uiRet);
            return step.Fail(uiRet);
        }
        if (ucHandled)
            return step.Go(CFG_OBJ_STATE_FINISHED, END);
        STEP_TRACE(step, CFG_TRACE_FLOW, "this obj is not MDSD.");
        return step.Go(CFG_OBJ_STATE_RELATED, BEFORE);
    });
}

// Builds one request from the session, the object and its class and hands it to the relation
// action. *pucHandled is written only after both lookups have succeeded, so callers must set it to
// 0 themselves.
uint32_t Cfg_ObjEditRelationMDSD(CFG_EDIT_CONTEXT *pstEdit, CFG_SESSION_CB *pstSession, const DEP_OBJ_BLOCK *pstBlock,
                                 uint8_t *pucHandled, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiClassId = pstBlock->uiClassId;
    CFG_TRACE(pstLocal, CFG_TRACE_FLOW, "MDSD cid 0x%08x", uiClassId);
    // stPub and stClass start out empty and are filled by the two lookups below, which must come
    // before the action. Without an edit there is no class relation map, and the request carries a
    // null pointer.
    MIM_REL_REQ stReq{.usSessionId = pstSession->usSsnId,
                      .uiObjId = uiObjId,
                      .pstObjRec = pstBlock,
                      .uiMasterDbId = g_uiMasterDBId,
                      .uiCdbId = pstSession->uiCandidateConfigDataID,
                      .uiRdbId = pstSession->uiRunningConfigDataID,
                      .pClassRelMap = pstEdit ? &pstEdit->stClassRelMap : nullptr};
    if (uint32_t uiRet = DEP_GetSessionPubInfo(pstSession->usSsnId, &stReq.stPub)) {
        CFG_TRACE(pstLocal, CFG_TRACE_FLOW, "%u invalid session %u", uiRet, pstSession->usSsnId);
        return uiRet;
    }
    if (uint32_t uiRet = MIM_LIB_GetCfgClassInfo(g_uiMasterDBId, uiClassId, &stReq.stClass, pstLocal)) {
        CFG_TRACE(pstLocal, CFG_TRACE_FLOW, "%u invalid cid %u", uiRet, uiClassId);
        return uiRet;
    }
    *pucHandled = 0;
    uint32_t uiRet = MIM_LIB_ProcessClassRelAction(&stReq, uiClassId, pstBlock, pucHandled, pstLocal);
    // The action works on the request's copy of the session data, so the active virtual system is
    // carried back to the session. This happens before the result is returned, hence after a
    // failed action too.
    pstSession->uiActVr = stReq.stPub.uiActVr;
    CFG_TRACE(pstLocal, CFG_TRACE_FLOW, "ret %u relattion %u", uiRet, *pucHandled);
    return uiRet;
}

// Writes an object outside the step flow. A delete first goes through the relation action, and the
// ordinary write follows only if that did not handle it; any other operation is written directly.
uint32_t WriteObjectAgain(CFG_SESSION_CB *pstSession, uint32_t uiObjId, const DEP_OBJ_BLOCK *pstBlock,
                          CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucHandled = 0;
    if (pstBlock->usOptType == CFG_ATOM_DELETE) {
        const uint32_t uiRet = Cfg_ObjEditRelationMDSD(nullptr, pstSession, pstBlock, &ucHandled, uiObjId, pstLocal);
        // Being still referred to does not stop the delete. With that code and ucHandled 0 the
        // ordinary write runs and its result is returned; with ucHandled 1 the answer is CFG_OK.
        // Any other error returns before the write.
        if (uiRet && uiRet != PLT_ERR_STILL_REFERRED_TO)
            return uiRet;
    }
    // The cast converts nothing, so DEP_OBJ_BLOCK must keep the layout that CFG_CFGI_BLOCK has for
    // the callee.
    return ucHandled ? CFG_OK
                     : CMF_ConfigObjMsgProcess(nullptr, pstSession, uiObjId,
                                               reinterpret_cast<const CFG_CFGI_BLOCK *>(pstBlock), pstLocal);
}
