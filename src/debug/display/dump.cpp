#include "debug/display/dump.h"

#include "debug/display/depository_display.h"
#include "debug/display/state_display.h"
#include "debug/trace_record.h"
#include "debug/type_clear.h"
#include "frame/list.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"
#include "session/config_init_all.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock_trace.h"

namespace
{

constexpr char DUMP_END[] =
    "\r\n\r\n*************************************END***************************************\r\n";
constexpr uint32_t TYPE_INNER_ACTION = 10, TYPE_CANDIDATE_OPERATION = 25, TYPE_TRACK = 80, TYPE_MODEL_TRACE = 92;

// What a dump needs; else what it returns.
bool CanShow(const TraceOutput &output, uint32_t *puiRet)
{
    *puiRet = CFG_ERR_BASE;
    if (output && !g_pstCfgThis)
        *puiRet = Fail(CFG_ERR_PARA_NULLPTR, "LocalData");
    return output && g_pstCfgThis;
}

uint32_t RecordNum(uint32_t uiType)
{
    const CMF_DEBUG_INFO *pstInfo = CMF_GetDebugInfo(uiType);
    return pstInfo ? pstInfo->uiRecNum : 0;
}

void PrintLimits(const TraceOutput &output, const CFG_LOCAL_DATA &stLocal)
{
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

constexpr CFG_DBG_FORMAT_FN *SECTIONS[] = {
    CFG_DBG_FormatRollbackData,   CFG_DBG_FormatTestrunData,
    CFG_DBG_FormatCkpMngInfoData, CFG_DBG_FormatScriptLock,
    CFG_DBG_FormatActiveAlarm,    CFG_DBG_FormatReliabilityMsg,
    CFG_DBG_FormatCpuLimitData,   CFG_DBG_FormatConfigSaveTime,
    CFG_DBG_FormatSessionData,    CFG_DBG_FormatCfgInitAllLocalData,
    CFG_DBG_FormatTdbCacheData,   CFG_DBG_FormatSynCfgDiffThreadData,
    CFG_DBG_FormatRDBDes,
};

void PrintLegend(const TraceOutput &output)
{
    output.Line("OBJ_ATTRIBUTE: (BEFORE_OK  0x%02x) (IS_DEC_SUBOBJ 0x%02x) (PRE_TREATED_OK 0x%02x) \r\n"
                "               (RELATED_OK 0x%02x) (IS_REL_SUBOBJ 0x%02x) (NEED_RE_PARSE  0x%02x) \r\n"
                "               (IS_NEFFECT 0x%02x) (IS_NCHECK 0x%02x) \r\n"
                "               (IS_CPLX_BEFORE 0x%02x) (IS_CPLX_MAIN 0x%02x) \r\n\r\n",
                0x40, 0x02, 0x10, 0x04, 0x08, 0x01, 0x20, 0x80, 0x100, 0x200);
    output.Line("SESSION_TYPE : (FOR_BUILDRUN %u) (FOR_INNER  %u) (IS_NORMAL  %u) (FOR_VR_SYC  %u) \r\n\r\n", 1, 2, 0,
                3);
    output.Line("TRANS_TYPE   : (IS_BAK    0x%02x) (FOR_INNER  0x%02x) (FOR_ISSU 0x%02x) \r\n"
                "               (IS_NORMAL 0x%02x) (FOR_PRTOLS 0x%02x) (FOR_SYNC 0x%02x) \r\n\r\n",
                0x08, 0x01, 0x10, 0x00, 0x04, 0x02);
    output.Line("EFFEC_TMODE  : (ONE_PHASE %u) (TWO_PHASE  %u)\r\n\r\n", 1, 0);
}

constexpr char OPERATION_COLUMNS[] =
    "CdbID       DbID        StartTime                CloseTime                DropTime                 CommitTime     "
    "          OpenRet     CloseRet    DropRet     CommitRet   DbName\r\n";

} // namespace

// ---- Dumps

uint32_t CFG_DBG_FormatCfgLocalData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                    const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiRet = CFG_OK;
    if (!CanShow(output, &uiRet))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    output.Line("The local information form cfg: \r\n");
    CFG_DBG_FormatGlobalDebugInfo(pvOutput, pfnPrint);
    PrintLimits(output, *g_pstCfgThis);
    CFG_DBG_FormatLocalEnv(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatVrData(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    const uint32_t uiLrID = OwnLogicalSystem();
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
        CFG_DBG_FormatVrLock(uiType, pvOutput, pfnPrint, uiLrID, stVrCb.uiVrID);
        CFG_DBG_FormatBackUpServerData(uiType, pvOutput, pfnPrint, uiLrID, stVrCb.uiVrID);
    }
    for (CFG_DBG_FORMAT_FN *pfnSection : SECTIONS)
        pfnSection(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_SLT_PrintDebugInfo(uiType, pvOutput, pfnPrint);
    CFG_DBG_FormatTranslateFilesInfo(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    output.Line(DUMP_END);
    MIM_MasterCache_MemoryFormat(pvOutput, pfnPrint);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatDepository(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                  const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiRet = CFG_OK;
    if (!CanShow(output, &uiRet))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    output.Line("The information about transaction depository: \r\n\r\n");
    PrintLegend(output);
    CFG_DBG_FormatSessionTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatObjTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    CFG_DBG_FormatAtomTbl(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
    output.Line("\r\nSystem up seconds: %u, Recover type: %u\r\n", CFG_GetSavedRelativeTime(), Dep_GetRecoverType());
    uint32_t uiNotSupported = 0, uiProcessRate = 0, uiBoardRate = 0;
    Dep_GetLuaAgingPolicy(&uiNotSupported, &uiProcessRate, &uiBoardRate);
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

uint32_t CFG_DBG_FormatDBDiffPoints(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    uint32_t uiRet = CFG_OK;
    return CanShow({pvOutput, pfnPrint}, &uiRet)
               ? MIMLIB_DBG_FormatDBDiffPoints(uiType, pvOutput, pfnPrint, g_pstCfgThis)
               : uiRet;
}

uint32_t CFG_DBG_FormatCfgCommtInformation(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiRet = CFG_OK;
    if (!CanShow(output, &uiRet))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    MIM_DBG_FormatDBInformation(pvOutput, pfnPrint, g_pstCfgThis);
    output.Line(DUMP_END);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *)
{
    constexpr char END[] = "\r\n******************************END****************************\r\n";
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiRet = CFG_OK;
    if (!CanShow(output, &uiRet))
        return uiRet;
    output.Head("\r\n**********************DB INFORMATION BEGIN********************\r\n");
    output.Line("Number DbName\r\n");
    CFG_DBG_DisplayAllDb(pvOutput, pfnPrint);
    output.Line(END);
    output.Line("\r\n**********************DB OPERATION BEGIN*********************\r\n\r\n");
    output.Line(OPERATION_COLUMNS);
    CFG_DBG_DisplayALLDbOperationRecord(uiType, pvOutput, pfnPrint);
    output.Foot(END);

    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    if (CFG_GetRDBID(OwnLogicalSystem(), 0, &uiRdbId, g_pstCfgThis))
        uiRdbId = CFG_DB_NONE;
    else if (CMF_TPC_GetActiveCDBNum(uiRdbId, &uiNum))
        uiNum = 0;
    output.Line("\r\n*******CDB OPERATION BEGIN  Curr CDB num %u from rdb %u***************\r\n\r\n", uiNum, uiRdbId);
    output.Line(OPERATION_COLUMNS);
    CFG_DBG_DisplayALLDbOperationRecord(TYPE_CANDIDATE_OPERATION, pvOutput, pfnPrint);
    output.Foot(END);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatPerformanceStartup(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr uint32_t TEXT_SIZE = 65536, NODE_NUM = 13;
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiRet = CFG_OK;
    if (!CanShow(output, &uiRet))
        return uiRet;
    const Block<char> text(NewBlock<char>(g_pstCfgThis, TEXT_SIZE));
    for (uint32_t uiNode = 0; text && uiNode < NODE_NUM; ++uiNode) {
        text.get()[0] = '\0';
        MIM_FormatStartupPerfNode(uiNode, text.get(), TEXT_SIZE);
        output.Line("%s", text.get());
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatLocalId2Name(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    const MIM_ID2NAME *pstCache = MIM_LIB_GetId2NameCache();
    if (!output || !pstCache)
        return CFG_OK;
    const MIM_ID2NAME &stCache = *pstCache;
    constexpr uint32_t ENTRY_NUM = std::extent_v<decltype(MIM_ID2NAME::astRing)>;
    const uint32_t uiCount = (stCache.Head + ENTRY_NUM - stCache.Tail) % ENTRY_NUM;
    output.Line("\r\n------------------------------------------------------------------------------");
    output.Line("\r\nID2NAME List: Count=%u (MaxArry=%u), Head=%u, Tail=%u, seq=%u", uiCount, stCache.MaxArry,
                stCache.Head, stCache.Tail, stCache.seq);
    output.Line("\r\n              QueryFromCache Failed times=%u", stCache.FailNum);
    if (uiCount == 0 || stCache.MaxArry == 0)
        return CFG_OK;
    const uint32_t uiNewest = (stCache.Head + stCache.MaxArry - 1u) % stCache.MaxArry;
    auto Print = [&](const char *szFormat, uint32_t uiIndex) {
        if (uiIndex < ENTRY_NUM)
            output.Line(szFormat, stCache.astRing[uiIndex].Cid, stCache.astRing[uiIndex].Index,
                        stCache.astRing[uiIndex].Name);
    };
    Print("\r\nID2NAME(Head): Cid=%08x, Index=%u,Name=%s", uiNewest);
    Print("\r\nID2NAME(Tail): Cid=%08x, Index=%u,Name=%s", stCache.Tail);
    return CFG_OK;
}

// ---- Actions

uint32_t CFG_DBG_FormatClearDebugInfomation(uint32_t uiType, void *, CMF_DBG_PRINT, void *, const uint32_t *)
{
    return CFG_DBG_ClearDebugInfomation(uiType, nullptr, 0, 0);
}

uint32_t CFG_DBG_ClearDebugInfomation(uint32_t, void *, uintptr_t, uintptr_t)
{
    CFG_DBG_ClearCommonDebugType(0);
    CFG_DBG_ClearSpecialDebugType(TYPE_TRACK);
    TRACK_FreeSsnList();
    CMF_ResetDebugInfo(TYPE_MODEL_TRACE);
    CFG_ClearCmfLockHistoryRec();
    return CFG_OK;
}

uint32_t CFG_DBG_GetStartupMode(char *szCurrent, char *szNext, char *szNow, CFG_LOCAL_DATA *pstLocal)
{
    CFG_GetCurrStartupMode(szCurrent, pstLocal);
    CFG_GetNextStartupMode(szNext, pstLocal);
    return CFG_GetNowStartupMode(szNow, pstLocal);
}
