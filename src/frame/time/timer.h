// Timers of the component: an owner keeps a handle and a parameter block, the layer keeps a
// registry of the blocks that run, and an expiry finds its handler by the block's event.
//
// A parameter block must stay where it is, and alive, from start to stop: the expiry hands
// its address back. An expiry whose block is no longer registered, or that belongs to an
// earlier start, is dropped, so a timer may be stopped at any moment.
#pragma once
#include "cfg.h"

// What a timer is for, and so who handles it. Events that no table knows go to the product.
enum CFG_TIMER_EVT : uint32_t {
    CFG_TIMER_MSG_WAIT = 0x01,
    CFG_TIMER_TESTRUN = 0x03,
    CFG_TIMER_CFGCHG_TRAP = 0x04,
    CFG_TIMER_LONGTIME = 0x06,
    CFG_TIMER_BATCH_BACKUP = 0x07,
    CFG_TIMER_PROMPT_PRIMARY_LOCK = 0x08,
    CFG_TIMER_PKTTRC = 0x09,
    CFG_TIMER_UNDO_DEBUG = 0x0A,
    CFG_TIMER_TRNG_REFRESH = 0x0B,
    CFG_TIMER_TRNG_ONCE = 0x0D,
    CFG_TIMER_AUTOSAVE_DELAY = 0x0E,
    CFG_TIMER_AUTOSAVE_CYCLE = 0x0F,
    CFG_TIMER_GETFILE_CLEAR = 0x11,
    CFG_TIMER_PKTTRC_ONE = 0x12,
    CFG_TIMER_BACKUP_RSP = 0x13,
    CFG_TIMER_BACKUP_REQ = 0x14,
    CFG_TIMER_FLOWCTRL = 0x15,
    CFG_TIMER_BATCH_VERIFY_REDO = 0x16,
    CFG_TIMER_SAVE_MIDRSP = 0x17,
    CFG_TIMER_SYSTEM_BUSY = 0x18,
    CFG_TIMER_APP_TRANS = 0x1A,
    CFG_TIMER_SUB_TRANS = 0x1B,
    CFG_TIMER_DBMS_DATAREADY = 0x1C,
    CFG_TIMER_ROLLBACK_ACTION = 0x1D,
    CFG_TIMER_ROLLBACK_DIFF = 0x1E,
    CFG_TIMER_ROLLBACK_SAVECKP = 0x1F,
    CFG_TIMER_DEL_STALE_CKP = 0x20,
    CFG_TIMER_SAVE_RESTORE_CKP = 0x21,
    CFG_TIMER_BUILDRUN_CLI = 0x22,
    CFG_TIMER_SYN_FILE_TO_SLAVE = 0x23,
    CFG_TIMER_PERSIST_APPDB = 0x24,
    CFG_TIMER_CLEARPART_ACTION = 0x25,
    CFG_TIMER_CLEARPART_CKP = 0x26,
    CFG_TIMER_USER_LOCK = 0x27,
    CFG_TIMER_DBMS_FIRST_BUILDRUN = 0x28,
    CFG_TIMER_FIRST_BUILDRUN_LONG = 0x29,
    CFG_TIMER_QUERY_ECM = 0x2A,
    CFG_TIMER_FORBID_NET2STARTUP = 0x2B,
    CFG_TIMER_FORBID_DELSTARTUP = 0x2C,
    CFG_TIMER_DELSTARTUP_MIDRSP = 0x2D,
    CFG_TIMER_ROLLBACK_SAVEBASECKP = 0x2E,
    CFG_TIMER_CPU_LIMIT = 0x2F,
    CFG_TIMER_DB_DEBUG = 0x30,
    CFG_TIMER_WAIT_COMMIT = 0x31,
    CFG_TIMER_AUTOSAVE_DAILY = 0x32,
    CFG_TIMER_DCN_PROTECT = 0x33,
    CFG_TIMER_DELETE_CONFIG = 0x34,
    CFG_TIMER_DELETE_CONFIG_CANCEL = 0x35,
    CFG_TIMER_LOCK_CONFIG = 0x36,
    CFG_TIMER_CONFIG_INIT = 0x37,
    CFG_TIMER_DCN_PROTECT_EVENT = 0x38,
    CFG_TIMER_CONFLICT_PROTECT = 0x39,
    CFG_TIMER_UPDATE_HOLD = 0x3A,
    CFG_TIMER_DBMS_SWITCH_DATAREADY = 0x3B,
    CFG_TIMER_RELIABILITY_AGING = 0x3C,
    CFG_TIMER_PATCH_RESERVED = 0x3D,
    CFG_TIMER_BACKUP_SERVER_CYCLE = 0x3E,
    CFG_TIMER_SMOOTH_ADM = 0x3F,
    CFG_TIMER_SMOOTH_ACTION = 0x40,
    CFG_TIMER_GET_APPFILE_WAIT = 0x41,
    CFG_TIMER_BUILDRUN_DELAY = 0x42,
    CFG_TIMER_CONFIG_INIT_DELETE = 0x43,
    CFG_TIMER_CFGINITALL_PROMPT = 0x44,
    CFG_TIMER_FORBID_CLI = 0x45,
    CFG_TIMER_DEVICE_COLLECT_LOCK = 0x46,
    CFG_TIMER_FIRST_SAVE_RETRY = 0x47,
    CFG_TIMER_ECM_DATAREADY = 0x48,
    CFG_TIMER_AUTOBAK_LOCAL = 0x49,
    CFG_TIMER_AUTOBAK_LOCAL_RETRY = 0x4A,
    CFG_TIMER_CYCLECKP_SAVE = 0x4B,
    CFG_TIMER_CYCLECKP_RETRY = 0x4C,
    CFG_TIMER_CYCLECKP_DELETE = 0x4D,
    CFG_TIMER_CYCLECKP_NOTIFY_DBMS = 0x4E,
    CFG_TIMER_SMOOTH_RETRY = 0x54,
    CFG_TIMER_QUERY_APPDB_TABLE = 0x55,
    CFG_TIMER_SMOOTH_PROGRESS = 0x56,
    CFG_TIMER_SMOOTH_DAILY = 0x57,
    CFG_TIMER_ACCESS_CPU_LIMIT = 0x58,
    CFG_TIMER_MASSLOG = 0x5A,
    CFG_TIMER_LOCK_SAVE = 0x5B,
    CFG_TIMER_MSVERIFY_ACK = 0x5C,
    CFG_TIMER_MSVERIFY_RETRY = 0x5D,
    CFG_TIMER_FIRST_BUILDRUN_DELAY = 0x5E,
    CFG_TIMER_PADS_MUTEX = 0x5F,
    CFG_TIMER_2ND_RESTORE_STEP = 0x60,
    CFG_TIMER_2ND_RESTORE_LONG = 0x61,
    CFG_TIMER_CMF_LOCK = 0x62,
    CFG_TIMER_FILELOG = 0x63,
    CFG_TIMER_MSRECOVERY_RETRY = 0x65,
    CFG_TIMER_DB_BACKUP_CHECK = 0x66,
    CFG_TIMER_VERIFY_DB = 0x67,
    CFG_TIMER_CFG2DB_OVERLOAD = 0x68,
    CFG_TIMER_CFG2DB_STATUS = 0x69,
    CFG_TIMER_INNERACT_MAINTAIN = 0x6A,
    CFG_TIMER_RECCHG_SAVE = 0x6B,
    CFG_TIMER_TESTRUN_BROADCAST = 0x6C,
    CFG_TIMER_CLI_FIRST_BUILDRUN = 0x6D,
    CFG_TIMER_FORBID_ACTION = 0x6E,
    CFG_TIMER_END = 0x6F, // ends the tables; never started
};
inline constexpr uint32_t CFG_TIMER_EVT_MAX = 0x70;
inline constexpr uint32_t CFG_TIMER_NAME_FILELOG = 99; // the name under which the file log runs its own timer
inline constexpr uint32_t CFG_TIMER_ONCE = 0;
inline constexpr uint32_t CFG_TIMER_LOOP = 1;

// What a timer carries back to its handler.
struct CFG_TIMER_PARA {
    uint32_t uiEvt;        // CFG_TIMER_EVT
    uint64_t ullOwner;     // a pointer or a value for the handler; may be 0
    uint32_t uiTimeoutLen; // milliseconds, written at every start
    uint32_t uiTimerName;  // name of this start, written at every start
};
static_assert(offsetof(CFG_TIMER_PARA, ullOwner) == 8 && sizeof(CFG_TIMER_PARA) == 24);

// The owner of a timer, for its handler and its free handler.
template <class T> T *TimerOwner(const CFG_TIMER_PARA *pstPara)
{
    return reinterpret_cast<T *>(pstPara->ullOwner);
}
inline uint64_t TimerOwnerOf(const void *pvOwner)
{
    return reinterpret_cast<uint64_t>(pvOwner);
}

// A timer inside its owner. hTimer is nonzero while it runs.
struct CFG_TIMER {
    uint64_t hTimer;
    CFG_TIMER_PARA stPara;
};

// A timer that carries its own period, for CFG_StartTimer, CFG_StopTimer and CFG_ReStartTimer.
struct CFG_BASE_TIMER {
    CFG_TIMER_PARA stPara;
    uint64_t hTimer;
    uint32_t uiPeriod; // milliseconds
    uint32_t uiSpare;
    uint32_t uiLoop; // CFG_TIMER_ONCE or CFG_TIMER_LOOP
};

struct CFG_TIMER_REG_NODE {
    DLL_NODE stNode;
    CFG_TIMER_PARA *pstPara;
};

extern "C" {

// Starts a timer, after stopping one that still runs under the handle. Event and owner of the
// block are the caller's; the name argument is always 0. The message parameter 0 stands for
// the event. On failure nothing runs and nothing is registered.
uint32_t CFG_RelTimerStart(uint64_t *phTimer, uint32_t uiCompHandle, uint32_t uiMs, CFG_TIMER_PARA *pstPara,
                           uint64_t ullMsgPara, uint32_t uiName, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);

// Stops a timer and clears its handle. Harmless when it does not run.
uint32_t CFG_RelTimerStop(uint64_t *phTimer, CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// A timer on the heap that is already running; null when it could not be made or started. The
// caller stops it with CFG_StopTimer and frees it.
CFG_BASE_TIMER *CFG_CreateNStartBaseTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, uint32_t uiLoop,
                                          CFG_LOCAL_DATA *pstLocal);
CFG_BASE_TIMER *CFG_CreateNStartTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, CFG_LOCAL_DATA *pstLocal);
CFG_BASE_TIMER *CFG_CreateNStartLoopTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, CFG_LOCAL_DATA *pstLocal);

// The same for a timer inside its owner, with the event, owner, period and loop flag it holds.
// Stop never frees it; a null or idle timer is fine there.
uint32_t CFG_StartTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReStartTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal);

// The registry of running timers. A block is registered once, however often it is added.
CFG_TIMEOUT_FN CFG_TimerRegister;
bool CFG_TimerIsRegiste(const CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerUnRegiste(const CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnRegTimerByIdentifierAndTimerEvt(uint64_t ullOwner, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerUnRegisteAll(CFG_LOCAL_DATA *pstLocal);

// The next timer name; never 0 or 1.
uint32_t CFG_AllocTimerName(CFG_LOCAL_DATA *pstLocal, uint32_t *puiName);

// Whether the limit has passed since the start tick (milliseconds); also after the tick wrapped.
bool CFG_JudgeRelativeTimeSpent(uint32_t uiLimitMs, uint32_t uiStartMs);

} // extern "C"

// The short forms of CFG_RelTimerStart and CFG_RelTimerStop, for a timer inside its owner.
uint32_t StartTimer(CFG_TIMER &stTimer, uint32_t uiEvt, uint64_t ullOwner, uint32_t uiMs, uint32_t uiMode,
                    CFG_LOCAL_DATA *pstLocal);
uint32_t StopTimer(CFG_TIMER &stTimer, CFG_LOCAL_DATA *pstLocal);
