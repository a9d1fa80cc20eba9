// Differences between two configuration points, for agents that follow the configuration.
//
// A worker thread fills a temporary database with the difference; its finish message brings
// the work back to the component's thread, which answers. Finished databases stay in a small
// cache for the next agent that asks for the same two points.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_SYNDIFF_LIB_ID = 1; // of the worker pool, in its finish message
inline constexpr uint32_t CFG_SYNDIFF_THREAD_NUM = 4;
inline constexpr uint32_t CFG_SYNDIFF_CACHE_NUM = 3;
inline constexpr uint32_t CFG_SYNDIFF_DEFAULT_MEM_LIMIT = 80; // percent

// Refusals, as the agent gets them.
inline constexpr uint32_t CFG_INFO_SYNDIFF_MEMORY = 0x801F98;
inline constexpr uint32_t CFG_INFO_SYNDIFF_TOO_MANY = 0x801F99;
inline constexpr uint32_t CFG_INFO_SYNDIFF_CACHE_FULL = 0x801F9A;

#pragma pack(push, 4)
// What a worker thread needs and gives back. It owns the task until its finish message is handled.
struct CFG_SYNDIFF_TASK {
    void *pvRequest; // CMF_MsgHolder of the request
    uint16_t usSessionId;
    uint8_t ucQueryType; // 13 incremental, 23 specific
    uint32_t uiTransNo;
    uint32_t uiTdbId;
    uint32_t uiSourceDbId;
    uint32_t uiTargetDbId;
    uint32_t uiSourcePoint;
    uint32_t uiTargetPoint;
    uint32_t uiResult;
};
struct CFG_SYNDIFF_SLOT {
    uint32_t uiThreadId; // 1 to 4
    CFG_SYNDIFF_TASK stTask;
};
#pragma pack(pop)
static_assert(sizeof(CFG_SYNDIFF_TASK) == 40 && sizeof(CFG_SYNDIFF_SLOT) == 44);

struct CFG_SYNDIFF_POINTS {
    uint32_t uiSourcePoint; // the configuration that the agent has
    uint32_t uiTargetPoint;
};

extern "C" {

// Starts the worker pool; part of construction.
uint32_t CFG_InitSynCfgDiffThread(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

// The configured memory limit in percent; 0: the default.
void CFG_GetSynCfgDiffPolicy(uint32_t *puiPolicy, CFG_LOCAL_DATA *pstLocal);

// Ready and over step of query type 13, and what happens when its agent never comes back.
uint32_t CFG_SynCfgDiffConfigReady(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_QuerySynCfgDiffConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
CFG_WAIT_TIMEOUT_FN CFG_SynCfgDiffConfigMsgTimeoutProc;

// Whether the difference may be made now. A refusal for a limit has answered the agent.
uint32_t CFG_SynCfgDiffConfigCheck(DMS_MSG *pstReq, const CFG_SYNDIFF_POINTS *pstPoints, uint32_t uiLrID,
                                   uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// uiSessionMark: the session's own synchronisation before it asked again; 0 none.
uint32_t CFG_SynCfgDiffCheckTransNum(uint32_t uiVrID, uint32_t uiSessionMark, CFG_LOCAL_DATA *pstLocal);
// The same question for callers outside the component.
uint32_t CFG_PreCheckSynCfgDiff_PolicyOn(uint32_t uiMemLimit, CFG_LOCAL_DATA *pstLocal);

// On the worker thread: the task (CFG_SYNDIFF_TASK), its finish, and what to log when it hangs.
uint32_t CFG_SynCfgDiffCallBack(void *pvTask, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynCfgDiffThreadSendFinsih(const MTHREAD_ID *pstThread, void *pvTask, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynCfgDiffDeadLoop_ExtInfo(uint32_t *puiHeartHandle, uintptr_t hTid, uint32_t uiTimeLen);

// On the component's thread: the finish message. A failure leaves the waiting request to the caller.
uint32_t CFG_SynCfgDiffFinishMsgProc(uint32_t uiSender, const MTHREAD_ID *pstThread, CFG_LOCAL_DATA *pstLocal);
// The same when nobody waits any more: the thread is free for the next request.
void CFG_SynCfgDiffFinishUnwanted(const MTHREAD_ID *pstThread, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IncrSynFinishMsgProc(CFG_SYNDIFF_TASK *pstTask, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG **ppstRsp);

// The cache. Obtain gives PLT_DB_NONE when it has nothing; who obtains or caches a database
// gives it back with the drop.
uint32_t CFG_SynCfgDiff_ObtainDBCache(uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynCfgDiff_CacheDbCache(uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId,
                                     uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynCfgDiff_CacheDropTDB(uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal);
void CFG_SynCfgDiffCache_Destruct(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
