/*
 * Prints the component's state as text through the output handle and print callback that the
 * caller passes in. Each entry point wraps that pair in a TraceOutput and asks CheckDump first,
 * then hands back its code if it is not zero. The local data and depository displays print a begin
 * banner, some lines of their own and then call the displays of other modules with the same pair,
 * so the order of the calls is the order of the text. The startup display has no banner and builds
 * its text node by node in one buffer.
 */
#include "debug/display/dump.h"

#include "debug/display/depository_display.h"
#include "debug/display/state_display.h"
#include "debug/trace_record.h"
#include "frame/list.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"
#include "session/config_init_all.h"
#include "session/lock/lock_trace.h"

namespace
{

constexpr uint32_t TYPE_INNER_ACTION = 10; // the platform's

// Gives 0 both for a type without debug info and for one with no records, so the two look alike in
// the dump.
uint32_t RecordNum(uint32_t uiType)
{
    const CMF_DEBUG_INFO *pstInfo = CMF_GetDebugInfo(uiType);
    return pstInfo ? pstInfo->uiRecNum : 0;
}

void PrintLimits(const TraceOutput &output, const CFG_LOCAL_DATA &stLocal)
{
    // Enable, snmptype and ncftype are read from the control block itself, while the limits and
    // recid come from its stEffective policy. Keep the arguments in the order of the labels, since
    // nothing else ties them together.
    const CFG_ACCESS_CPULIMIT_CB &stLimit = stLocal.stAccessLimit;
    const CFG_ACCESS_CPULIMIT_POLICY &stPolicy = stLimit.stEffective;
    output.Line("AccessCpuLimitPolicy: Enable:%u, snmpcpulimit:%u, snmptype:%u, snmp:%u,cli:%u, netconfcpulimit:%u, "
                "ncftype:%u, netconf:%u, recid:%u\r\n",
                stLimit.Enable, stPolicy.snmpcpulimit, stLimit.snmptype, stPolicy.snmp, stPolicy.cli,
                stPolicy.netconfcpulimit, stLimit.ncftype, stPolicy.netconf, stPolicy.recid);
    output.Line("uiSynCfgDiffPolicyValue: %u,AppdataProcNum:%u,AppdataProcMaxNum:%u\r\n",
                stLocal.stQuery.uiSynCfgDiffPolicyValue, stLocal.stQuery.AppdataProcNum,
                stLocal.stQuery.AppdataProcMaxNum);
    output.Line("UserSsnCounter: %u,ResvSsnCounter:%u,SysTempSsnCounter:%u\r\nUnUserSsnCount:%u\r\n",
                stLocal.UserSsnCounter, stLocal.ResvSsnCounter, stLocal.SysTempSsnCounter, stLocal.UnUserSsnCount);
}

// Displays that share the full CFG_DBG_FORMAT_FN signature and need no argument of their own; they
// are printed in this order. A display with other parameters, such as CFG_SLT_PrintDebugInfo,
// cannot stand here and is called by name.
constexpr CFG_DBG_FORMAT_FN *SECTIONS[] = {
    CFG_DBG_FormatRollbackData,   CFG_DBG_FormatTestrunData,
    CFG_DBG_FormatCkpMngInfoData, CFG_DBG_FormatScriptLock,
    CFG_DBG_FormatActiveAlarm,    CFG_DBG_FormatReliabilityMsg,
    CFG_DBG_FormatCpuLimitData,   CFG_DBG_FormatConfigSaveTime,
    CFG_DBG_FormatSessionData,    CFG_DBG_FormatCfgInitAllLocalData,
    CFG_DBG_FormatTdbCacheData,   CFG_DBG_FormatSynCfgDiffThreadData,
    CFG_DBG_FormatRDBDes,
};

// Explains the numbers in the tables that follow it. The values are literals here, so a changed
// flag has to be changed in this text as well.
void PrintLegend(const TraceOutput &output)
{
    // These are single bits that can be combined: 0x42 reads as BEFORE_OK (0x40) with
    // IS_DEC_SUBOBJ (0x02).
    output.Line("OBJ_ATTRIBUTE: (BEFORE_OK  0x%02x) (IS_DEC_SUBOBJ 0x%02x) (PRE_TREATED_OK 0x%02x) \r\n"
                "               (RELATED_OK 0x%02x) (IS_REL_SUBOBJ 0x%02x) (NEED_RE_PARSE  0x%02x) \r\n"
                "               (IS_NEFFECT 0x%02x) (IS_NCHECK 0x%02x) \r\n"
                "               (IS_CPLX_BEFORE 0x%02x) (IS_CPLX_MAIN 0x%02x) \r\n\r\n",
                0x40, 0x02, 0x10, 0x04, 0x08, 0x01, 0x20, 0x80, 0x100, 0x200);
    // Plain numbers, not bits: 3 means FOR_VR_SYC and not a mix of 1 and 2.
    output.Line("SESSION_TYPE : (FOR_BUILDRUN %u) (FOR_INNER  %u) (IS_NORMAL  %u) (FOR_VR_SYC  %u) \r\n\r\n", 1, 2, 0,
                3);
    // Bits again, except that IS_NORMAL is 0x00 and so means that none of the others is set; 0x09
    // is IS_BAK with FOR_INNER.
    output.Line("TRANS_TYPE   : (IS_BAK    0x%02x) (FOR_INNER  0x%02x) (FOR_ISSU 0x%02x) \r\n"
                "               (IS_NORMAL 0x%02x) (FOR_PRTOLS 0x%02x) (FOR_SYNC 0x%02x) \r\n\r\n",
                0x08, 0x01, 0x10, 0x00, 0x04, 0x02);
    output.Line("EFFEC_TMODE  : (ONE_PHASE %u) (TWO_PHASE  %u)\r\n\r\n", 1, 0);
}

} // namespace

uint32_t CFG_DBG_FormatCfgLocalData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                    const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    // Comes before any line is printed and before g_pstCfgThis is read; on failure the caller gets
    // the code and this function has printed nothing.
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    output.Line("The local information form cfg: \r\n");
    CFG_DBG_FormatGlobalDebugInfo(pvOutput, pfnPrint);
    PrintLimits(output, *g_pstCfgThis);
    CFG_DBG_FormatLocalEnv(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatVrData(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    // Fetched once, because the same ID goes with each VR in the loop.
    const uint32_t uiLrID = OwnLogicalSystem();
    // Lock and backup server data are printed together for one VR before the next one starts. With
    // an empty list both displays are left out.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
        CFG_DBG_FormatVrLock(uiType, pvOutput, pfnPrint, uiLrID, stVrCb.uiVrID);
        CFG_DBG_FormatBackUpServerData(uiType, pvOutput, pfnPrint, uiLrID, stVrCb.uiVrID);
    }
    for (CFG_DBG_FORMAT_FN *pfnSection : SECTIONS)
        pfnSection(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_SLT_PrintDebugInfo(uiType, pvOutput, pfnPrint);
    CFG_DBG_FormatTranslateFilesInfo(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    output.Line(DUMP_END);
    // Comes after DUMP_END, so the master cache text stands behind the end mark of the dump.
    MIM_MasterCache_MemoryFormat(pvOutput, pfnPrint);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatDepository(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                  const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    output.Line("The information about transaction depository: \r\n\r\n");
    // The legend goes ahead of the session, object and atom tables so that a reader has the flag
    // values at hand.
    PrintLegend(output);
    CFG_DBG_FormatSessionTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatObjTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatAtomTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    output.Line("\r\nSystem up seconds: %u, Recover type: %u\r\n", CFG_GetSavedRelativeTime(), Dep_GetRecoverType());
    // Start at 0, so the line below has defined values even where the call leaves one of them
    // alone.
    uint32_t uiNotSupported = 0, uiProcessRate = 0, uiBoardRate = 0;
    Dep_GetLuaAgingPolicy(&uiNotSupported, &uiProcessRate, &uiBoardRate);
    // The getter reports "not supported" and the display shows the reverse: 0 is printed as policy
    // 1, and any other value as 0.
    output.Line("\r\nLua aging policy %u, PorcMemRate %u, SlotMemRate %u\r\n", uiNotSupported == 0 ? 1 : 0,
                uiProcessRate, uiBoardRate);
    output.Line("\r\nStub Test debug policy : %u \r\n", DEP_GetStubTestScene());
    output.Line("\r\nStartup Type is %u \r\n", Dep_GetStartupType());
    output.Line("\r\nEcm Pre commit dist policy : %u \r\n", Dep_IsSupportPnfPreDistPolicy());
    output.Line("\r\nInnerCfgNum %u, AdmTraceNum %u, TrceLockNum %u\r\n", RecordNum(CFG_DBG_TYPE_INNER_CONFIG),
                RecordNum(TYPE_INNER_ACTION), RecordNum(CFG_DBGTYPE_LOCK));
    DEP_DBG_FormatVsysInfo(uiType, pvOutput, pfnPrint);
    output.Line(DUMP_END);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatPerformanceStartup(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr uint32_t TEXT_SIZE = 65536, NODE_NUM = 13;
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    // One buffer serves all the nodes. If it cannot be had, the loop does not run and the function
    // returns CFG_OK without printing.
    const Block<char> text(NewBlock<char>(g_pstCfgThis, TEXT_SIZE));
    for (uint32_t uiNode = 0; text && uiNode < NODE_NUM; ++uiNode) {
        // Emptied for each node, so that a node which writes nothing prints an empty text and not
        // that of the node before.
        text.get()[0] = '\0';
        MIM_FormatStartupPerfNode(uiNode, text.get(), TEXT_SIZE);
        // The text goes in as an argument, not as the format, so a percent sign in it is printed
        // as it stands.
        output.Line("%s", text.get());
    }
    return CFG_OK;
}
