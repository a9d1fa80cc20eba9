#include "debug/trace/performance_trace.h"

#include "debug/trace_record.h"
#include "platform/log/track.h"

namespace
{

constexpr uint32_t CAPACITY = 10000, REGISTERED = 1000;

uint64_t StartOf(const CFG_PERF_TRACE_REC &stRec)
{
    uint64_t ullStart = 0;
    memcpy(&ullStart, stRec.auiStartStamp, sizeof(ullStart));
    return ullStart;
}

uint32_t ThresholdMs()
{
    return g_stCmfInnerPerfTrace.uiEnabled ? g_stCmfInnerPerfTrace.uiThresholdMs : CFG_PERF_THRESHOLD_MS;
}

template <size_t N> bool IsSameText(const char (&szA)[N], const char (&szB)[N])
{
    return strncmp(szA, szB, N) == 0;
}

using Match = bool (*)(const CFG_PERF_TRACE_REC *pstA, const CFG_PERF_TRACE_REC *pstB);

// Completes the newest record that the match accepts.
void Complete(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec, Match pfnMatch)
{
    void *pvCursor = nullptr;
    for (void *pvStored = CMF_DebugInfoLast(uiType, &pvCursor); pvStored;
         pvStored = CMF_DebugInfoPre(uiType, &pvCursor))
        if (auto *pstStored = static_cast<CFG_PERF_TRACE_REC *>(pvStored); pfnMatch(pstStored, pstRec))
            return CFG_DBG_ProcessPerfRec(uiType, pstStored, &pvCursor);
}

} // namespace

void CFG_DBG_RegisterPerfTrace(void)
{
    if (!g_stSmpPerfTrace.uiOn)
        return;
    CMF_DEBUG_INFO &stInfo = g_astCmfDebugInfoList[CFG_DBG_TYPE_PERFORMANCE];
    if (stInfo.uiRegistered) // by a component before this one
        CMF_ResetDebugInfo(CFG_DBG_TYPE_PERFORMANCE);
    KEL_MUTEX hMutex = stInfo.stMutex;
    if (!hMutex)
        if (uint32_t uiRet = KEL_MutexInit(&hMutex)) {
            Fail(uiRet, "PerfTraceMutex");
            return;
        }
    stInfo = {};
    stInfo.uiMaxNum = CAPACITY;
    stInfo.uiRegistered = REGISTERED;
    stInfo.pfnInsert = CFG_DBG_InsertPerfData;
    stInfo.pfnUpdate = CFG_DBG_UpdatePerfData;
    stInfo.pfnFormat = CFG_DBG_FormatPerfData;
    stInfo.stMutex = hMutex;
}

uint32_t CFG_DBG_InsertPerfData(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "PerfData");
    StoreRecord(uiType, *static_cast<const CFG_PERF_TRACE_REC *>(pvData));
    return CFG_OK;
}

uint32_t CFG_DBG_UpdatePerfData(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    const auto *pstRec = static_cast<const CFG_PERF_TRACE_REC *>(pvData);
    if (!pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "PerfData");
    switch (pstRec->Type) {
    case CFG_PERF_TYPE_SCRIPT:
    case CFG_PERF_TYPE_APPDB:
        CFG_DBG_CommonUpdatePerfRec(uiType, pstRec);
        break;
    case CFG_PERF_TYPE_COMMIT:
        CFG_DBG_UpdateCommitPerfRec(uiType, pstRec);
        break;
    case CFG_PERF_TYPE_DEPLOY:
        CFG_DBG_UpdateDeployPerfRec(uiType, pstRec);
        break;
    }
    return CFG_OK;
}

bool CFG_DBG_IfCommonPerfRecMatch(const CFG_PERF_TRACE_REC *pstA, const CFG_PERF_TRACE_REC *pstB)
{
    return CFG_DBG_IfDeployPerfRecMatch(pstA, pstB) && IsSameText(pstA->Info, pstB->Info);
}

bool CFG_DBG_IfDeployPerfRecMatch(const CFG_PERF_TRACE_REC *pstA, const CFG_PERF_TRACE_REC *pstB)
{
    return pstA->SessionID == pstB->SessionID && IsSameText(pstA->ExtendInfo, pstB->ExtendInfo);
}

void CFG_DBG_CommonUpdatePerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec)
{
    Complete(uiType, pstRec, CFG_DBG_IfCommonPerfRecMatch);
}

void CFG_DBG_UpdateCommitPerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec)
{
    Complete(uiType, pstRec, CFG_DBG_IfDeployPerfRecMatch);
}

void CFG_DBG_UpdateDeployPerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec)
{
    Complete(uiType, pstRec, CFG_DBG_IfDeployPerfRecMatch);
}

void CFG_DBG_ProcessPerfRec(uint32_t uiType, CFG_PERF_TRACE_REC *pstStored, void **ppvCursor)
{
    const uint64_t ullCost = CMF_CountSpendTime(StartOf(*pstStored), KEL_MillSecNow());
    if (ullCost >= ThresholdMs())
        pstStored->Cost = static_cast<uint32_t>(ullCost);
    else
        CMF_DeleteOneDebugInfoNode(uiType, ppvCursor);
}

uint32_t CFG_DBG_FormatPerfData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER, "", "", [&] {
        output.Line("Type: script(1) commit(2) deploy(3) appdb(4)\r\n");
        output.Line("StartTime: operation begin time. Cost: operation cost.\r\n");
        output.Line("Info ExtendInfo: information about operation\r\n");
        output.Line(
            "Perf Data:\r\nSessionID     Type  StartTime                           Cost(ms)                     "
            "        Info          ExtendInfo\r\n");
        OldestFirst<const CFG_PERF_TRACE_REC>(uiType, [&](const CFG_PERF_TRACE_REC &stRec) {
            char szInfo[65], szExtendInfo[65]; // the record's need not end in a zero
            snprintf(szInfo, sizeof(szInfo), "%.64s", stRec.Info);
            snprintf(szExtendInfo, sizeof(szExtendInfo), "%.64s", stRec.ExtendInfo);
            output.Line("%8u%8u    %s%8u%39s     %s", stRec.SessionID, stRec.Type, TimeColumn(stRec.StartTime).szText,
                        stRec.Cost, szInfo, szExtendInfo);
            output.Line("\r\n");
        });
    });
}
