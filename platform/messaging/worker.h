// Threads for long work: saving, and comparing configurations.
//
// A thread runs the task callback and then the finish callback, which tells the component by a
// message. Until that message is handled, the task's data and the thread belong to the task.
// Threads of a pool have the identifiers 1 to 4.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

struct MTHREAD_ID {
    uint32_t uiLibId, uiThreadId;
};
struct MTHREAD_LIB_PARA {
    uint32_t uiThreadNum, uiLibId, uiPriority; // never more than 4 threads; the priority is not used
    void *pvMem;
    uint32_t uiStatic, uiDynamic; // 1, 0: threads from the start; 0, 1: on demand
    uint32_t uiCompHandle, uiCid;
    char szName[12];
    uint32_t (*pfnCtxInit)(void **ppvCtx, CFG_LOCAL_DATA *pstLocal); // may be null, as the next one
    void (*pfnCtxDestroy)(void *pvCtx, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnFinish)(const MTHREAD_ID *, void *pvTask, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnTask)(void *pvTask, CFG_LOCAL_DATA *pstLocal);
}; // pstLocal: the local data of uiCid

uint32_t MTHREAD_LibInit(const MTHREAD_LIB_PARA *pstPara); // a pool, 0 on failure

// Binds an idle thread; 0: none. Release makes it idle again, and waits for a finish callback
// that has not returned yet.
uint32_t MTHREAD_GetThread(uint32_t uiLib);
uint32_t MTHREAD_AddTaskDataByThread(uint32_t uiLib, uint32_t uiThread, void *pvTask, uint32_t uiFlag);
uint32_t MTHREAD_ReleaseThread(uint32_t uiLib, uint32_t uiThread);

// For pools on demand: makes sure that a thread with its context exists; ends it after its
// task; ends it without a finish message, if none was sent yet. After a cancel nobody touches
// the task's data any more. A task is never interrupted: it may be replacing a file.
uint32_t MTHREAD_DynamicAllocThread(uint32_t uiLib);
uint32_t MTHREAD_DynamicReleaseThread(uint32_t uiLib, uint32_t uiThread);
uint32_t MTHREAD_CancelDynThread(uint32_t uiLib, uint32_t uiThread);

void *MTHREAD_GetSelfContext(uint32_t uiLib, uint32_t uiThread); // thread 0: the calling one
bool MTHREAD_ThreadIsWorking(uint32_t uiLib);                    // some thread of the pool runs a task
void PLT_WaitForWorkers(uint32_t uiLib);                         // until none does

} // extern "C"
