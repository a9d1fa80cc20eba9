#include "commit/obj/step.h"

#include <iterator>

#include "commit/edit/command_object.h"
#include "commit/obj/after_step.h"
#include "commit/obj/complex_step.h"
#include "commit/obj/entry_step.h"
#include "commit/obj/execution_step.h"
#include "commit/obj/relation_step.h"
#include "commit/obj/step_run.h"

namespace
{

constexpr uint32_t FIRST_STEP = 100, END_STEP = 400;

constexpr WFLOW_TRANS On(uint32_t uiResult, uint32_t uiNext)
{
    return {1, uiResult, uiNext};
}
constexpr WFLOW_TRANS Answered(uint32_t uiNext)
{
    return {2, CFG_FLOW_ANSWER, uiNext};
}
constexpr WFLOW_TRANS CANCELLED = {2, CFG_FLOW_CANCEL, 310};

void TraceAttributes(const Step &step)
{
    uint32_t uiAttr = DEP_CfgObjGetAttributeVal(step.pstLocal, step.usSessionId, step.uiObjId);
    auto Has = [&](CFG_OBJ_ATTR enAttr) { return (uiAttr & enAttr) != 0; };
    STEP_TRACE(step, CFG_TRACE_DETAIL,
               "dummy:%d,before:%d,NoNeedEff:%d,pre:%d,relsub:%d,relat:%d,decodesub:%d,reparse:%d,cplx_before:%d,"
               "cplx_main:%d,simple:%d,trigger:%d",
               Has(CFG_OBJ_ATTR_DUMMY), Has(CFG_OBJ_ATTR_BEFORE), Has(CFG_OBJ_ATTR_NONEEDEFF), Has(CFG_OBJ_ATTR_PRE),
               Has(CFG_OBJ_ATTR_RELSUB), Has(CFG_OBJ_ATTR_RELAT), Has(CFG_OBJ_ATTR_DECODESUB),
               Has(CFG_OBJ_ATTR_REPARSE), Has(CFG_OBJ_ATTR_CPLX_BEFORE), Has(CFG_OBJ_ATTR_CPLX_MAIN),
               Has(CFG_OBJ_ATTR_SIMPLE), Has(CFG_OBJ_ATTR_TRIGGER));
}

} // namespace

const CFG_OBJ_EDIT_SEQ_ITEM g_astCfgObjEditSeqItem[24] = {
    {100, CfgObjEditSonInit, {On(1, 110), On(2, 300), On(3, 160), On(4, 135)}},
    {110, CfgObjEditSonDummy, {On(1, 115), On(2, 300), Answered(210)}},
    {210, CfgObjEditRcvDummyAfter, {On(1, 300)}},
    {135, CfgObjEditSonPreDecompose, {Answered(235), CANCELLED}},
    {235, CfgObjEditRcvPreDecompose, {On(1, 300), CANCELLED}},
    {115, CfgObjEditSonComplexBefore, {On(1, 130), On(2, 120), Answered(215), CANCELLED}},
    {215, CfgObjEditRcvComplexBefore, {On(1, 300), Answered(220), CANCELLED}},
    {120, CfgObjEditSonComplex, {On(1, 125), Answered(220), CANCELLED}},
    {220, CfgObjEditRcvComplexExec, {On(1, 300), Answered(225), CANCELLED}},
    {125, CfgObjEditSonComplexAfter, {On(1, 300), Answered(225), CANCELLED}},
    {225, CfgObjEditRcvComplexAfter, {On(1, 300)}},
    {130, CfgObjEditSonPretreat, {On(1, 131), Answered(230), CANCELLED}},
    {230, CfgObjEditRcvPretreat, {On(1, 300), On(2, 160), On(3, 150)}},
    {131, CfgObjEditSonAdmit, {On(1, 140), On(2, 150)}},
    {150, CfgObjEditSonRelation, {On(1, 300), On(2, 160)}},
    {160, CfgObjEditSonBefore, {On(1, 170), Answered(260), CANCELLED}},
    {260, CfgObjEditRcvBefore, {On(1, 170), On(2, 300), Answered(260), CANCELLED}},
    {170, CfgObjEditSonExec, {On(1, 140), Answered(270), CANCELLED, On(2, 141)}},
    {270, CfgObjEditRcvExec, {On(1, 300)}},
    {140, CfgObjEditSonConfig, {On(1, 141)}},
    {141, CfgObjEditSonAfter, {On(1, 300), Answered(240), CANCELLED}},
    {240, CfgObjEditRcvAfter, {On(1, 300), Answered(240), CANCELLED}},
    {300, CfgObjEditSonEnd, {On(1, END_STEP)}},
    {310, CfgObjEditSonOver, {On(1, END_STEP)}},
};

const CFG_WFLOW_TBL g_stCfgObjEditWFlowTbl = {CFG_FLOW_START, FIRST_STEP, END_STEP, std::size(g_astCfgObjEditSeqItem),
                                              g_astCfgObjEditSeqItem};

uint32_t RunStep(void *pvCtx, const char *szStep, STEP_RECORD enRecord, uint32_t (*pfnBody)(Step &step))
{
    auto &stCtx = *static_cast<CFG_OBJ_EDIT_FLOW_CTX *>(pvCtx);
    CFG_LOCAL_DATA *pstLocal = stCtx.pstLocal;
    bool bComplete = stCtx.pstContext && stCtx.pstEdit && stCtx.pstSession;
    uint16_t usSessionId = bComplete ? stCtx.pstContext->usSessionId : CFG_SESSION_NONE;
    uint32_t uiObjId = bComplete ? stCtx.pstEdit->uiCurObjId : 0;
    uint32_t uiNext = CFG_STEP_FAILED;
    CFG_TRACE_AT(pstLocal, CFG_TRACE_ENTRY, szStep, "Entry{");
    if (bComplete) {
        Step step{stCtx, pstLocal, *stCtx.pstEdit, stCtx.pstSession, usSessionId, uiObjId, szStep};
        if (BdataTrcIsEnable(pstLocal->stCommit.stObjEdit.pvTrace, CFG_TRACE_DETAIL)) {
            STEP_TRACE(step, CFG_TRACE_DETAIL, "%s", ObjText(pstLocal, usSessionId, uiObjId).szText);
            TraceAttributes(step);
        }
        uiNext = pfnBody(step);
        STEP_TRACE(step, CFG_TRACE_DETAIL, "rst: %u", uiNext);
        STEP_TRACE(step, CFG_TRACE_DETAIL, "ret: %u", stCtx.uiResult);
    }
    if (CfgObjContBoxIsOpen(pstLocal)) {
        CfgObjContSet(pstLocal, usSessionId, uiObjId, szStep);
        if (enRecord == STEP_AND_NEW_OBJS)
            CfgObjContAddSubObjs(pstLocal, usSessionId, uiObjId, szStep);
    }
    CFG_TRACE_AT(pstLocal, CFG_TRACE_ENTRY, szStep, "}Exit");
    return uiNext;
}

uint32_t Step::Go(uint32_t uiState, uint32_t uiBranch, std::source_location at)
{
    uint32_t uiRet = DEP_ObjCBSetThisObjState(usSessionId, uiObjId, uiState, pstLocal);
    return uiRet ? Assert(uiRet, at) : uiBranch;
}

uint32_t Step::Ask(uint32_t uiState, uint32_t uiPhase, std::source_location at)
{
    uint32_t uiRet = DEP_ObjCBSetThisObjState(usSessionId, uiObjId, uiState, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_NotifyEcmProcessObj(stCtx.pstContext, uiPhase, pstLocal);
    return uiRet ? Assert(uiRet, at) : CFG_STEP_WAIT;
}

uint32_t Step::Assert(uint32_t uiRet, std::source_location at)
{
    ReportAssert(pstLocal, usSessionId, uiObjId, uiRet, at);
    return Fail(uiRet);
}

uint32_t Step::Fail(uint32_t uiRet)
{
    stCtx.uiResult = uiRet;
    return CFG_STEP_FAILED;
}
