// What the framework gives to the component that it hosts.
#include "platform/messaging/component.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "platform/messaging/loop.h"
#include "platform/result.h"
#include "platform/system/system.h"

// Hands a hosted component its zeroed local data, memory handles, handler lookups, an optional
// message filter and time measurements. The local data hangs on the component's Endpoint and is
// created under the loop's lock, while a handle is a plain heap block that the component gives
// back itself. The stage and sub-interface lookups walk their table from the top and stop at the
// first row without a handler.
CFG_LOCAL_DATA *g_pstCfgThis = nullptr;
SMP_PERF_TRACE g_stSmpPerfTrace{};

using namespace messaging;

void *QEB_CompLocalCreate(uint32_t uiCid, uint32_t uiSize)
{
    if (uiSize == 0 || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    // Held over both the search and the assignment, so that two calls cannot both find local
    // empty. When calloc fails, local stays null and a later call may try again.
    std::lock_guard guard(lock);
    Endpoint *own = FindEndpoint(uiCid);
    if (!own || own->local)
        return nullptr;
    return own->local = calloc(1, uiSize);
}

uint32_t QEB_HandleInitialize_Ex(uint32_t uiCid, uint32_t, uint32_t, uint32_t, void **ppvHandle)
{
    if (!ppvHandle)
        return PLT_ERR_NULL;
    // The allocators ask nothing of a handle but to be one.
    auto *handle = PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : static_cast<uint32_t *>(calloc(4, sizeof(uint32_t)));
    if (!handle)
        return PLT_ERR_MEMORY;
    *handle = uiCid;
    *ppvHandle = handle;
    return PLT_OK;
}

uint32_t QEB_HandleFinalize(void *pvHandle)
{
    if (!pvHandle)
        return PLT_ERR_NULL;
    free(pvHandle);
    return PLT_OK;
}

SMP_HANDLER SMP_GetConstructHandlerByStage(uint32_t uiStage, const SMP_HANDLER_ROW *pstTbl)
{
    for (const SMP_HANDLER_ROW *row = pstTbl; row && row->pfn; row++)
        if (row->uiKey == uiStage)
            return row->pfn;
    return nullptr;
}

SMP_HANDLER SMP_GetMsgHandlerByCmd(uint32_t uiCmd, const SMP_HANDLER_ROW *pstTbl)
{
    return SMP_GetConstructHandlerByStage(uiCmd, pstTbl);
}

SMP_HANDLER SMP_GetSubIfHandler(uint8_t ucIntf, uint8_t ucSubIntf, const SMP_SUBIF_ROW *pstTbl)
{
    for (const SMP_SUBIF_ROW *row = pstTbl; row && row->pfn; row++)
        if (row->ucIntf == ucIntf && row->ucSubIntf == ucSubIntf)
            return row->pfn;
    return nullptr;
}

uint32_t SdcMsgDispatch(void *pvDispatcher, DMS_MSG *pstMsg)
{
    auto *dispatcher = static_cast<SDC_DISPATCHER *>(pvDispatcher);
    if (!dispatcher || !dispatcher->pfnFilter || !pstMsg)
        return 0;
    // Any result of the filter other than 0 becomes 1.
    return dispatcher->pfnFilter(dispatcher->pvCtx, pstMsg) ? 1 : 0;
}

namespace
{
uint64_t Microseconds()
{
    using namespace std::chrono;
    // A steady clock, so setting the wall clock does not distort a measurement.
    return static_cast<uint64_t>(duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count());
}
} // namespace

void SMP_PerfTraceRecordBegin(SMP_PERF_REC *pstRec)
{
    if (pstRec)
        pstRec->ullBegin = Microseconds();
}

void SMP_PerfTraceRecordEnd(SMP_PERF_REC *pstRec)
{
    if (!pstRec || pstRec->ullBegin == 0)
        return;
    SMP_PERF_REC &rec = *pstRec;
    rec.ullLast = Microseconds() - rec.ullBegin;
    rec.ullBegin = 0;
    rec.ullTotal += rec.ullLast;
    rec.ullMax = std::max(rec.ullMax, rec.ullLast);
    // The first measurement has to set the minimum, because a zeroed ullMin would win every
    // comparison. In a zeroed record, 5 and then 3 microseconds leave a total of 8, a maximum of 5
    // and a minimum of 3.
    rec.ullMin = rec.uiCount == 0 ? rec.ullLast : std::min(rec.ullMin, rec.ullLast);
    rec.uiCount++;
}
