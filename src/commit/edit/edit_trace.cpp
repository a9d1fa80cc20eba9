/*
 * Turns an edit object into one line of text and reports a broken assumption about it. The report
 * goes to the trace and the system log under the caller's source position, and the trace is
 * flushed at the assert level.
 */
#include "commit/edit/edit_trace.h"

ObjText::ObjText(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId)
{
    // The text ends in a space because ReportAssert puts "ret" directly behind it; snprintf cuts
    // whatever exceeds 159 characters.
    snprintf(szText, sizeof(szText), "[%u,%u,0x%08x]optType=%u,RootObjId=%u,CmdObjOd=%u,ParentObjId=%u,IsLeafd=%u ",
             usSessionId, uiObjId, DEP_CfgObjGetClassId(pstLocal, usSessionId, uiObjId),
             DEP_CfgObjGetOptType(pstLocal, usSessionId, uiObjId), DEP_ObjGetRootObjId(pstLocal, usSessionId, uiObjId),
             DEP_ObjGetCmdObjId(pstLocal, usSessionId, uiObjId), DEP_ObjGetParentObjId(pstLocal, usSessionId, uiObjId),
             DEP_ObjIsLeaf(pstLocal, usSessionId, uiObjId));
}

void ReportAssert(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, uint32_t uiRet,
                  std::source_location at)
{
    const CFG_OBJ_EDIT_ENV &stEnv = pstLocal->stCommit.stObjEdit;
    ObjText obj(pstLocal, usSessionId, uiObjId);
    auto Trace = [&](const char *szText) {
        BdataTrcRecord(stEnv.pvTrace, CFG_TRACE_ASSERT, at.file_name(), at.function_name(), at.line(), "%s", szText);
    };
    Trace(obj.szText);
    PubSysExcDetail(stEnv.pvPubSysLog, at.file_name(), at.function_name(), at.line(), "%sret 0x%08x", obj.szText,
                    uiRet);
    Trace("Assert current context.");
    BdataTrcFileFlush(stEnv.pvTrace, CFG_TRACE_ASSERT);
}
