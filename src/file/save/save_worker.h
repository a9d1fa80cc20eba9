// Puts saved files in place on a thread of its own, because moving and packing them takes
// long. When the thread cannot be used, the framework's thread does the same work.
#pragma once
#include "cfg.h"
#include "file/save/save.h"

inline constexpr uint32_t CFG_SAVE_LIB_ID = 2; // of the pool, in its finish message

inline constexpr uint32_t CFG_INFO_NO_SAVE_THREAD = 0x00801F13;
inline constexpr uint32_t CFG_INFO_SAVE_THREAD_UNUSABLE = 0x00801FF5;
inline constexpr uint32_t CFG_INFO_SAVE_THREAD_BUSY = 0x00801FF6;
inline constexpr uint32_t CFG_INFO_SAVE_ON_THREAD = 0x00801FF8; // the save is not over yet
inline constexpr uint32_t CFG_INFO_SAVE_NOT_QUEUED = 0x00801FF9;
inline constexpr uint32_t CFG_INFO_SAVE_NO_RESULT = 0x00801FFA;

enum CFG_SAVE_THREAD_STATE : uint32_t {
    CFG_SAVE_THREAD_IDLE = 0,
    CFG_SAVE_THREAD_BOUND = 3,
    CFG_SAVE_THREAD_FINISHED = 5,
    CFG_SAVE_THREAD_RELEASING = 6,
};

struct CFG_SAVE_THREAD_CB {
    uint32_t uiLib;            // the pool; 0: it could not be started
    uint32_t uiThreadId;       // the thread that has a task; 0 none
    uint32_t uiState;          // CFG_SAVE_THREAD_STATE
    CFG_SAVE_CONTEXT *pstTask; // a copy of the running save's context; null without a task
};

extern "C" {

uint32_t CFG_InitSaveThread(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
void CFG_SaveThreadCBDestruct(CFG_LOCAL_DATA *pstLocal); // forgets the task; no thread may have it any more

// CFG_INFO_SAVE_ON_THREAD, or the result of the work done in place.
uint32_t CFG_ProcRenameSaveTmpFileInMainOrSubThread(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// The work itself, for either thread: it touches nothing but the context and files.
uint32_t CFG_RenameSaveTmpFileForMainOrSubThread(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
// The database file that the next start loads. Its failure is the save's only for CFG_SAVE_DATABASE_ONLY.
uint32_t CFG_RelDBSaveOver(const CFG_SAVE_CONTEXT *pstSave, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Hands a copy of the context to the thread. After a failure nothing is held.
uint32_t CFG_SaveThreadStart(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadUsageCheck(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadInitTaksData(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadAllocAndBindTask(CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckVsIsExist(CFG_LOCAL_DATA *pstLocal);

// Called by the pool: the thread's result cell, the task, its finish message, a hang.
uint32_t CFG_SaveThreadInitContext(void **ppvCtx, CFG_LOCAL_DATA *pstLocal);
void CFG_SaveThreadDestroyContext(void *pvCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadCallBack(void *pvTask, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadSendFinsih(const MTHREAD_ID *pstThread, void *pvTask, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveThreadDeadLoop_ExtInfo(uint32_t *puiHeartHandle, uintptr_t hTid, uint32_t uiTimeLen);

// The finish message on the component's thread: ends the save.
uint32_t CFG_SaveThreadFinishProc(uint16_t usSessionId, uint32_t uiTransNo, const MTHREAD_ID *pstThread,
                                  CFG_LOCAL_DATA *pstLocal);

// Release the thread with its task data. The cancel is for a save whose context goes: it leaves
// the thread alone unless the task is that save's.
void CFG_SaveThreadDestruct(uint32_t uiThreadId, CFG_LOCAL_DATA *pstLocal);
void CFG_SaveThreadForceCancel(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
void CFG_SaveThreadFreeTaskData(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the thread works for this save.
bool IsSaveOnThread(const CFG_SAVE_CONTEXT *pstSave, const CFG_LOCAL_DATA *pstLocal);
// Waits for the thread and ends its save at once, before anything else touches the startup files.
void FinishSaveOnThread(CFG_LOCAL_DATA *pstLocal);
