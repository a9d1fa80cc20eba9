// Tasks, mutexes, loaded libraries, how busy the machine is, and numbers.
#pragma once
#include <cstdint>

#include "platform/forward.h"

typedef void *KEL_MUTEX; // null: none

extern "C" {

// Starts a task that nobody waits for. It gets the first word of the argument block.
uint32_t KEL_TaskCreate(const char *szName, uint32_t *puiTaskId, void (*pfnEntry)(void *), uint32_t uiPara1,
                        uint32_t uiPara2, uint32_t uiPara3, const uint64_t aullArg[4]);
uint32_t KEL_TaskIdGet(const char *szName); // 0xFFFFFFFF: no such task runs
void KEL_TaskDelay(uint32_t uiMs);          // returns at once while a test moves the clock

// Recursive. Locking null is a failure; destroying clears the handle and accepts null.
uint32_t KEL_MutexInit(KEL_MUTEX *phMutex);
uint32_t KEL_MutexLock(KEL_MUTEX hMutex);
uint32_t PLT_MutexUnlock(KEL_MUTEX hMutex);
uint32_t KEL_MutexDestroy(KEL_MUTEX *phMutex);

// Mode 1 binds when a function is first called. Null is an ordinary answer: most boards have no
// product library. KEL_DlError says why this thread's last call failed, and is never null.
void *KEL_DlOpen(const char *szFile, uint32_t uiMode);
void *PLT_DlSym(void *hLib, const char *szName);
uint32_t PLT_DlClose(void *hLib);
const char *KEL_DlError(void);

// A component's handle for its timers.
uint32_t KEL_HandleInitializeByCid(uint32_t uiCid, uint32_t *puiHandle);
uint32_t KEL_HandleFinalize(uint32_t uiHandle);

// Load of the machine over the last three seconds, in percent and KB. With the manual clock, and
// after PLT_SetLoad, the figures are fixed, so that a busy test machine changes no decision.
uint32_t QEB_CpupUseRateGet(void);
uint32_t QEB_CpupProcUseRateGet(void);
uint32_t QEB_ChangeToSmoothCpu(uint32_t uiRate); // the rate again, at most 100
uint32_t KEL_CpupCoreNumGet(void);               // at least 1
uint32_t QEB_GetSlotMemUse(uint32_t *puiUsedKb, uint32_t *puiTotalKb);
// A component's or partner's share of the work that the process has done lately; the loop counts it.
uint32_t RTF_CompInstCpuUseRateQuery(uint32_t uiCid, uint32_t *puiRate);
void PLT_CountWork(uint32_t uiCid, uint64_t ullNanoseconds);
void PLT_SetLoad(uint32_t uiBoardCpu, uint32_t uiProcCpu, uint32_t uiCores, uint32_t uiMemUsedKb, uint32_t uiMemTotalKb,
                 uint32_t uiShare = 0);

uint32_t KEL_ErrorNoGet(void);            // errno of this thread's last failed file call of this layer
uint32_t CMF_CRYPTRandom(uint32_t uiMax); // evenly spread over 0 to uiMax, fit for secrets

// The whole text must be a number: no sign, no blank. Otherwise PLT_ERR_ARGUMENT and no output.
uint32_t KEL_StrToUint32(const char *szText, uint32_t *puiValue);
uint32_t SMP_StrToUint32(const char *szText, uint32_t *puiValue);
uint32_t SMP_atoulx(const char *szText, uint32_t *puiValue); // hexadecimal, with "0x" or without
bool SMP_IsDigit(char cChar);
bool CFG_IsDigitString(const char *szText); // at least one digit and nothing else
int32_t KEL_StrNCmp(const char *szA, const char *szB, uint32_t uiLen);

} // extern "C"
