#include "commit/edit/edit_flow.h"

#include <utility>

#include "commit/edit/command_object.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_rollback.h"
#include "commit/edit/edit_trace.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "platform/log/track.h"
#include "session/session.h"

const char *const g_apcCfgWFlow[1] = {"editconfig"};

const BDATA_TRACE_FILE g_astCFGTraceInstallFile[4] = {
    {"cfg_cor_editer", 1}, {"cfg_opt_init", 1}, {"cfg_obj_edit", 1}, {"cfg_obj_editconfig", 1}};

namespace
{

constexpr char MODULE[] = "CFG";
constexpr uint32_t PUB_LIB_VERSION = 0x10000;

struct DiagSlot {
    uint32_t uiSlot;
    CFG_DIAG_FN *pfn;
};
constexpr DiagSlot DIAG_SLOTS[] = {
    {0, CFG_ObjEditConfigShowAll},     {1, CfgObjContBoxSet}, {2, CfgObjContClear}, {3, CfgObjContSessionShowAll},
    {4, CfgObjContSessionInfoShowAll}, {5, CfgObjContShow},
};
constexpr PUB_DIAG_ROW DIAG_COMMANDS[] = {
    {"Show Flow <sessionId>", CFG_ObjEditConfigShow},
    {"Set Edit Run Mode :", CFG_EditConfigRunModeSet},
    {"Set Obj Cont Box  :", CfgObjContBoxSet},
    {"clr Obj Container             :", CfgObjContClear},
    {"Show Obj Container: <sessionId>", CfgObjContSessionShow},
    {"Show Obj Info     : <sessionId>", CfgObjContSessionInfoShow},
    {"Show Obj Container all Session:", CfgObjContShow},
};

uint32_t CloseRecord(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (CfgObjContBoxIsOpen(pstLocal))
        CfgObjContEnd(pstLocal, usSessionId);
    return CFG_OK;
}

// The next object that may run, 0 at the end.
uint32_t NextObj(DEP_OBJ_ITER *pstIter, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstEdit->uiUndone)
        return DEP_ObjIterSelectNext(pstIter);
    uint32_t uiFound = 0, uiObjId = 0;
    CFG_SkipSubAsFartherFailed(pstIter, pstContext, pstEdit, &uiFound, &uiObjId, pstLocal);
    return uiFound ? uiObjId : 0;
}

// What the data model has to say about the objects goes into the edit's list.
void TakeInfoItems(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_GetMimInfoCodeOnEditConfig(CFG_OK, pstLocal, pstContext), "MimInfoCode");
    CFG_FreeMimlibInfoItem(pstLocal);
}

} // namespace

// ---- Construction

uint32_t CFG_OptInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_OBJ_EDIT_ENV &stEnv = pstLocal->stCommit.stObjEdit;
    BDATA_LIB_PARA stBdata{.uiPid = pstLocal->ThisPid,
                           .uiCid = pstLocal->ThisCid,
                           .hMem = pstLocal->stHead.pvMem,
                           .pstLocal = pstLocal,
                           .uiCompHandle = pstLocal->CompHandle,
                           .pstFiles = g_astCFGTraceInstallFile,
                           .uiFileNum = std::size(g_astCFGTraceInstallFile)};
    CopyText(stBdata.szModule, MODULE);
    stEnv = {};
    stEnv.pvBdataLib = BdataLibInit(&stBdata);
    if (!stEnv.pvBdataLib)
        return Fail(CFG_ERR_MALLOC_FAILED, "BdataLibInit");
    stEnv.pvTrace = BdataTrcGet(stEnv.pvBdataLib);

    PUB_LIB_PARA stPub{.uiVersion = PUB_LIB_VERSION,
                       .uiMemPt = g_uiCmfMemPt ? g_uiCmfMemPt : g_uiQebMemPt,
                       .uiCid = pstLocal->ThisCid,
                       .uiPid = pstLocal->ThisPid,
                       .hMem = pstLocal->stHead.pvMem,
                       .pstLocal = pstLocal,
                       .hBdata = stEnv.pvBdataLib,
                       .hTrace = stEnv.pvTrace};
    CopyText(stPub.szModule, MODULE);
    stEnv.pvPubLib = PubLibInit(&stPub);
    stEnv.uiPubMemId = PubLibMemIDGet(stEnv.pvPubLib);
    stEnv.pvPubSysLog = PubLibSysLogGet(stEnv.pvPubLib);
    stEnv.pstContainer = CfgObjContLibInit(pstLocal);
    stEnv.uiRunMode |= CFG_EDIT_RUNMODE_CANCEL;
    return CFG_OK;
}

uint32_t CfgWFlowTmpltCreate(CFG_LOCAL_DATA *pstLocal)
{
    CFG_OBJ_EDIT_ENV &stEnv = pstLocal->stCommit.stObjEdit;
    CFG_TRACE(pstLocal, CFG_TRACE_ENTRY, "Entry{");
    stEnv.pvTemplate = WFlowTmpltCreate(stEnv.pvPubLib, &g_stCfgObjEditWFlowTbl);
    uint32_t uiRet = stEnv.pvTemplate ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "WFlowTmplt");
    CFG_ObjEditConfigDiagReg(stEnv.pvPubLib, pstLocal);
    CFG_TRACE(pstLocal, CFG_TRACE_ENTRY, "}Exit");
    return uiRet;
}

void CfgWFlowTmpltDestory(CFG_LOCAL_DATA *pstLocal)
{
    WFlowTmpltDestory(std::exchange(pstLocal->stCommit.stObjEdit.pvTemplate, nullptr));
    FreeObjContainer(pstLocal);
}

// ---- Flows of a session

uint32_t CfgWFlowCreate(CFG_LOCAL_DATA *pstLocal, CFG_WFLOW_SLOT *pvSlots, uint32_t uiType, uint16_t usSessionId)
{
    if (pvSlots[uiType])
        return CFG_OK;
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "[SOPType: %u, sessionKey: %u] enable", uiType, usSessionId);
    pvSlots[uiType] = WFlowCreate(pstLocal->stCommit.stObjEdit.pvTemplate);
    if (pvSlots[uiType])
        return CFG_OK;
    CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "[SOPType: %u, sessionKey: %u] enable fail", uiType, usSessionId);
    return CFG_ERR_MALLOC_FAILED;
}

void CfgWFlowDestory(CFG_LOCAL_DATA *pstLocal, CFG_WFLOW_SLOT *pvSlots, uint32_t uiNum, uint16_t usSessionId)
{
    for (uint32_t uiType = 0; uiType < uiNum; ++uiType) {
        if (!pvSlots[uiType])
            continue;
        CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "[SOPType: %u, sessionKey: %u] disable", uiType, usSessionId);
        WFlowDestory(pvSlots[uiType]);
        pvSlots[uiType] = nullptr;
    }
    CloseRecord(usSessionId, pstLocal); // of an edit that never ended
}

// ---- Runs

uint32_t CfgSOPObjEditConfigInit(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                 DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SOPObjEditConfigExec(pstContext, pstEdit, uiObjId, pstIter, puiFinished, pstLocal, CFG_FLOW_START, 1);
}

uint32_t CfgSOPObjEditConfigRcv(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SOPObjEditConfigExec(pstContext, pstEdit, uiObjId, pstIter, puiFinished, pstLocal, CFG_FLOW_ANSWER, 0);
}

uint32_t CfgSOPObjEditConfigCancel(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal)
{
    bool bAllowed = pstLocal->stCommit.stObjEdit.uiRunMode & CFG_EDIT_RUNMODE_CANCEL;
    return bAllowed ? CFG_SOPObjEditConfigCancel(pstContext, pstEdit, pstLocal) : CFG_OK;
}

uint32_t CFG_SOPObjEditConfigExec(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                  DEP_OBJ_ITER *pstIter, uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal,
                                  uint32_t uiInput, uint32_t uiFirstObj)
{
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession)) {
        CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "Get Session error, uiRet: 0x%x", uiRet);
        return uiRet;
    }
    *puiFinished = 0;
    while (uiObjId) {
        CFG_OBJ_EDIT_FLOW_CTX stFlow = {pstLocal, pstContext, pstEdit, pstSession, uiObjId, uiFirstObj, CFG_OK};
        CFG_TRACE(pstLocal, CFG_TRACE_FLOW, "input: %u", uiInput);
        CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "CurObj %s", ObjText(pstLocal, usSessionId, uiObjId).szText);
        if (g_stCmfMonitor.bTrackOn)
            TRACK_InsertObjNode(usSessionId, pstContext->uiTransNo, &pstEdit->stCurObj);
        uint32_t uiSopRet = WFlowRun(pstSession->apWorkFlow[CFG_WFLOW_TYPE_EDIT], uiInput, &stFlow);
        if (uiSopRet != WFLOW_SUSPENDED && uiSopRet != WFLOW_ENDED) {
            CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "Process Single Obj error, uiSopRet: 0x%x", uiSopRet);
            return stFlow.uiResult ? stFlow.uiResult : CFG_ERR_BASE;
        }
        TakeInfoItems(pstContext, pstLocal);
        if (uiSopRet == WFLOW_SUSPENDED)
            return CFG_OK;

        uiObjId = NextObj(pstIter, pstContext, pstEdit, pstLocal);
        if (!uiObjId)
            break;
        if (IsModelTraced())
            MIMLIB_VTRACE_OutProcObjFmt(usSessionId, uiObjId, pstLocal);
        if (uint32_t uiRet = CFG_SetCfgEditContext(pstSession, uiObjId, pstEdit, pstLocal)) {
            CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "uiRet: 0x%x", uiRet);
            return uiRet;
        }
        uiInput = CFG_FLOW_START;
        uiFirstObj = 0;
    }
    *puiFinished = 1;
    return CloseRecord(usSessionId, pstLocal);
}

uint32_t CFG_SOPObjEditConfigCancel(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(pstContext->usSessionId, &pstSession)) {
        CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "Get Session error, uiRet: 0x%x", uiRet);
        return uiRet;
    }
    void *pvFlow = pstSession->apWorkFlow[CFG_WFLOW_TYPE_EDIT];
    if (!pvFlow) {
        CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "The editconfig work-flow handle is null");
        return CFG_ERR_BASE;
    }
    CFG_OBJ_EDIT_FLOW_CTX stFlow = {pstLocal, pstContext, pstEdit, pstSession, 0, 0, CFG_OK};
    uint32_t uiSopRet = WFlowRun(pvFlow, CFG_FLOW_CANCEL, &stFlow);
    if (uiSopRet == WFLOW_SUSPENDED || uiSopRet == WFLOW_ENDED)
        return CloseRecord(pstContext->usSessionId, pstLocal);
    CFG_TRACE(pstLocal, CFG_TRACE_ERROR, "Process Single Obj error, uiSopRet: 0x%x", uiSopRet);
    return CFG_ERR_BASE;
}

// ---- Diagnostic commands

uint32_t CFG_ObjEditConfigDiagReg(void *pvPubLib, CFG_LOCAL_DATA *pstLocal)
{
    for (const DiagSlot &stSlot : DIAG_SLOTS)
        CfgSopDbgFuncReg(stSlot.uiSlot, stSlot.pfn);
    return PubDiagFuncReg(pvPubLib, pstLocal, "CfgSOPFlow", std::size(DIAG_COMMANDS), DIAG_COMMANDS);
}

uint32_t CFG_SOPSessionDiagForEach(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg,
                                   PUB_DIAG_FUNC pfnSession)
{
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        pstArg->auiWord[0] = stSession.usSsnId;
        if (uint32_t uiRet = pfnSession(pvOwner, pfnPrint, pvOutput, pstArg))
            return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_ObjEditConfigShow(void *, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    auto usSessionId = static_cast<uint16_t>(pstArg->auiWord[0]);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return uiRet;
    PubDiagPrintHeader(pfnPrint, pvOutput, "Sop Type Flow");
    pfnPrint(1, pvOutput, "\nSessionID: %u", usSessionId);
    pfnPrint(1, pvOutput, "\n  No.  SopType    FlowStatus");
    for (uint32_t uiType = 0; uiType < std::size(g_apcCfgWFlow); ++uiType)
        pfnPrint(1, pvOutput, "\n %3u.  %-10s %s", uiType, g_apcCfgWFlow[uiType],
                 pstSession->apWorkFlow[uiType] ? "Enable" : "Disable");
    PubDiagPrintFooter(pfnPrint, pvOutput);
    return CFG_OK;
}

uint32_t CFG_ObjEditConfigShowAll(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    return CFG_SOPSessionDiagForEach(pvOwner, pfnPrint, pvOutput, pstArg, CFG_ObjEditConfigShow);
}
uint32_t CfgObjContSessionShowAll(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    return CFG_SOPSessionDiagForEach(pvOwner, pfnPrint, pvOutput, pstArg, CfgObjContSessionShow);
}
uint32_t CfgObjContSessionInfoShowAll(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    return CFG_SOPSessionDiagForEach(pvOwner, pfnPrint, pvOutput, pstArg, CfgObjContSessionInfoShow);
}

uint32_t CFG_EditConfigRunModeSet(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *)
{
    uint32_t &uiRunMode = static_cast<CFG_LOCAL_DATA *>(pvOwner)->stCommit.stObjEdit.uiRunMode;
    PubDiagPrintHeader(pfnPrint, pvOutput, "runMode");
    uiRunMode ^= CFG_EDIT_RUNMODE_CANCEL;
    bool bOn = uiRunMode & CFG_EDIT_RUNMODE_CANCEL;
    pfnPrint(1, pvOutput, "runMode: %d ==> %d", !bOn, bOn);
    PubDiagPrintFooter(pfnPrint, pvOutput);
    return CFG_OK;
}
