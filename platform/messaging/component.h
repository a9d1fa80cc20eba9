// What a component gets from the framework that hosts it: its local data, a memory handle,
// and the search in the tables by which it finds its handlers.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// A handler as a table holds it; the caller casts it to the form that the table is about.
typedef void (*SMP_HANDLER)(void);
struct __attribute__((packed)) SMP_HANDLER_ROW {
    uint32_t uiKey;
    SMP_HANDLER pfn;
};
static_assert(sizeof(SMP_HANDLER_ROW) == 12);
struct __attribute__((packed)) SMP_SUBIF_ROW {
    uint8_t ucIntf, ucSubIntf;
    SMP_HANDLER pfn;
};
static_assert(sizeof(SMP_SUBIF_ROW) == 10);

// The local data of the component in this process; the component sets it.
extern CFG_LOCAL_DATA *g_pstCfgThis;

// The zeroed local data of a component. The framework owns it and frees it after the
// component's destruction. Null when memory is short or the component has one already.
void *QEB_CompLocalCreate(uint32_t uiCid, uint32_t uiSize);

// A memory handle for the allocators. Blocks that were allocated with it outlive it.
uint32_t QEB_HandleInitialize_Ex(uint32_t uiCid, uint32_t uiBlockSize, uint32_t uiFlag, uint32_t uiMode,
                                 void **ppvHandle);
uint32_t QEB_HandleFinalize(void *pvHandle);

// The handler of the first row that matches; null when there is none. A table of construction
// stages or sub-interfaces ends at its first row without a handler.
SMP_HANDLER SMP_GetConstructHandlerByStage(uint32_t uiStage, const SMP_HANDLER_ROW *pstTbl);
SMP_HANDLER SMP_GetMsgHandlerByCmd(uint32_t uiCmd, const SMP_HANDLER_ROW *pstTbl);
SMP_HANDLER SMP_GetSubIfHandler(uint8_t ucIntf, uint8_t ucSubIntf, const SMP_SUBIF_ROW *pstTbl);

// A filter before the component's own dispatch. 1: the message is done; 0: the component
// goes on, always so without a dispatcher.
struct SDC_DISPATCHER {
    uint32_t (*pfnFilter)(void *pvCtx, DMS_MSG *pstMsg);
    void *pvCtx;
};
uint32_t SdcMsgDispatch(void *pvDispatcher, DMS_MSG *pstMsg);

// How long something takes, in microseconds. An end without a begin changes nothing.
// Callers look at the first word of g_stSmpPerfTrace before they measure.
struct SMP_PERF_REC {
    uint32_t uiCount, uiRes;
    uint64_t ullTotal, ullMax, ullMin, ullLast, ullBegin;
};
extern struct SMP_PERF_TRACE {
    uint32_t uiOn, auiRes[3];
} g_stSmpPerfTrace;
void SMP_PerfTraceRecordBegin(SMP_PERF_REC *pstRec);
void SMP_PerfTraceRecordEnd(SMP_PERF_REC *pstRec);

} // extern "C"
