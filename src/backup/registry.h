// The two tables of the backup framework: events, which are steps of work that the standby
// must know, and types, which are the kinds of data that travel with them.
//
// A function of one of the forms below is declared by the form's name
// (CFG_BAK_EXTRACT_FN CFG_Baktype_CpuLimitExtractNext;), in the header of the subject that
// owns the data.
#pragma once
#include "cfg.h"

struct CFG_BAK_TRANS;

inline constexpr uint16_t CFG_BAK_EVT_NUM = 66;         // events are 0 to 65; 49 does not exist
inline constexpr uint16_t CFG_BAK_TYPE_MAX = 104;       // the highest type that can be sent
inline constexpr uint16_t CFG_BAK_MODE_MEMORY = 0;      // restored chunk by chunk
inline constexpr uint16_t CFG_BAK_MODE_FILE = 1;        // pieces of one file, restored once
inline constexpr uint16_t CFG_BAK_BLOCK_SIZE = 25600;   // one message carries one block at most
inline constexpr uint16_t CFG_BAK_CHUNK_SIZE = 25596;   // the same without the block's header
inline constexpr uint32_t CFG_BAK_MIN_TIMEOUT = 120000; // milliseconds

// The rows of g_astCfgBakEvtFuncTbl. The numbers travel.
enum CFG_BAK_EVT : uint16_t {
    CFG_BAKEVT_BATCH = 0,
    CFG_BAKEVT_CREATE_SESSION = 1,
    CFG_BAKEVT_DELETE_SESSION = 2,
    CFG_BAKEVT_PRE_COMMIT = 3,
    CFG_BAKEVT_SESSION_TRANS = 4,
    CFG_BAKEVT_CREATE_DEP = 5,
    CFG_BAKEVT_UNUSED_6 = 6,
    CFG_BAKEVT_COMMIT_CDB = 7,
    CFG_BAKEVT_UNUSED_8 = 8,
    CFG_BAKEVT_UNUSED_9 = 9,
    CFG_BAKEVT_UNUSED_10 = 10,
    CFG_BAKEVT_DELETE_CFG_FILE = 11,
    CFG_BAKEVT_UNUSED_12 = 12,
    CFG_BAKEVT_DESTROY_DEP = 13,
    CFG_BAKEVT_ROLLBACK = 14,
    CFG_BAKEVT_NEW_CFG_FILE = 15,
    CFG_BAKEVT_ROLLBACK_FINISH = 16,
    CFG_BAKEVT_DELETE_CKP = 17,
    CFG_BAKEVT_COMMIT_LABEL = 18,
    CFG_BAKEVT_CREATE_SYS_SESSION = 19,
    CFG_BAKEVT_EXTRA_INFO = 20,
    CFG_BAKEVT_APPDB_CREATE_SESSION = 21,
    CFG_BAKEVT_APPDB_DELETE_SESSION = 22,
    CFG_BAKEVT_ISSU_CONFIRM = 23,
    CFG_BAKEVT_VS_RESTORE = 24,
    CFG_BAKEVT_VS_RESTORE_CKP = 25,
    CFG_BAKEVT_UPDATE_CKP = 26,
    CFG_BAKEVT_CLEAR_ALL_CKP = 27,
    CFG_BAKEVT_CLEAR_SAVED_CKP = 28,
    CFG_BAKEVT_CPU_LIMIT = 29,
    CFG_BAKEVT_CKP_SWITCH = 30,
    CFG_BAKEVT_BUILDRUN_START = 31,
    CFG_BAKEVT_CONFIG_POINT = 32,
    CFG_BAKEVT_POINT_FLAG = 33,
    CFG_BAKEVT_VERIFY_INFO = 34,
    CFG_BAKEVT_ACTIVE_ALARM = 35,
    CFG_BAKEVT_DELETE_DATA = 36,
    CFG_BAKEVT_SAVE_DAT_FILE = 37,
    CFG_BAKEVT_LOGIN_RISK = 38,
    CFG_BAKEVT_SMOOTH = 39,
    CFG_BAKEVT_CONFIG_FLOW = 40,
    CFG_BAKEVT_CONFIG_INIT = 41,
    CFG_BAKEVT_ISSU_STATE = 42,
    CFG_BAKEVT_START_INFO = 43,
    CFG_BAKEVT_NEW_LOCAL_BACKUP = 44,
    CFG_BAKEVT_UPDATE_CYCLE_CKP = 45,
    CFG_BAKEVT_DELETE_CYCLE_CKP = 46,
    CFG_BAKEVT_CYCLE_CKP_CB = 47,
    CFG_BAKEVT_VS_RESET = 48,
    CFG_BAKEVT_TESTRUN = 50,
    CFG_BAKEVT_CLEAR_IF_RSLT = 51,
    CFG_BAKEVT_TIME_TICK = 52,
    CFG_BAKEVT_MAX_VSYS_ID = 53,
    CFG_BAKEVT_SESSION_STATE = 54,
    CFG_BAKEVT_DELETE_LOCAL_BACKUP = 55,
    CFG_BAKEVT_USER_SESSIONS = 56,
    CFG_BAKEVT_STARTUP_MODE = 57,
    CFG_BAKEVT_SELF_HEALING = 58,
    CFG_BAKEVT_STARTUP_ENV = 59,
    CFG_BAKEVT_SAVE_RESTORE = 60,
    CFG_BAKEVT_UNSAVED = 61,
    CFG_BAKEVT_CHANGE_RECORD_CB = 62,
    CFG_BAKEVT_CHANGE_RECORD_FILE = 63,
    CFG_BAKEVT_SAVED_FILES = 64,
    CFG_BAKEVT_HELD_ANSWER = 65,
};

// The rows of g_astCfgBakTypeFuncTbl. The numbers travel. Those that end in a version are what
// older software sends; they are only received.
enum CFG_BACKUP_TYPE : uint16_t {
    CFG_BACKUP_TYPE_CREATE_SESSION_V1 = 0,
    CFG_BACKUP_TYPE_DELETE_SESSION = 1,
    CFG_BACKUP_TYPE_ALL_SESSIONS_V1 = 2,
    CFG_BACKUP_TYPE_SESSION_STATE_V1 = 3,
    CFG_BACKUP_TYPE_SESSION_TRANS_V1 = 4,
    CFG_BACKUP_TYPE_DEP_DB = 5,
    CFG_BACKUP_TYPE_RESULT = 6,
    CFG_BACKUP_TYPE_ATOM = 7,
    CFG_BACKUP_TYPE_INDEX_BOOK = 8,
    CFG_BACKUP_TYPE_INDEX_MNG = 9,
    CFG_BACKUP_TYPE_MASTER_ATOM = 10,
    CFG_BACKUP_TYPE_DESTROY_DEP = 11,
    CFG_BACKUP_TYPE_RDB = 12,
    CFG_BACKUP_TYPE_COPY_STARTUPFILE = 13, // also checkpoints
    CFG_BACKUP_TYPE_COPY_COMMFILE = 14,
    CFG_BACKUP_TYPE_DELETE_CFG_FILE = 15,
    CFG_BACKUP_TYPE_TMP_TABLES = 16,
    CFG_BACKUP_TYPE_NEXT_STARTUP = 17,
    CFG_BACKUP_TYPE_CUR_STARTUP = 18,
    CFG_BACKUP_TYPE_OPER_VR = 19,
    CFG_BACKUP_TYPE_CUR_PAF = 20,
    CFG_BACKUP_TYPE_NEXT_PAF = 21,
    CFG_BACKUP_TYPE_NEW_CFG_FILE = 22,
    CFG_BACKUP_TYPE_ALL_CFG_FILES = 23,
    CFG_BACKUP_TYPE_CONFIG_ID = 24,
    CFG_BACKUP_TYPE_DELETE_CKP = 25,
    CFG_BACKUP_TYPE_ROLLBACK = 26,
    CFG_BACKUP_TYPE_SESSION_REC_V1 = 27,
    CFG_BACKUP_TYPE_GLOBAL_MASTER_ATOM = 28,
    CFG_BACKUP_TYPE_DELETE_SYNC_OBJ = 29,
    CFG_BACKUP_TYPE_SYNC_ID = 30,
    CFG_BACKUP_TYPE_SYNC_OBJ = 31,
    CFG_BACKUP_TYPE_BUILDRUN_VR = 32,
    CFG_BACKUP_TYPE_BUILDRUN_INST = 33,
    CFG_BACKUP_TYPE_EXTRA_INFO_V1 = 34,
    CFG_BACKUP_TYPE_TEMP_SESSION_V1 = 35,
    CFG_BACKUP_TYPE_DELETE_TEMP_SESSION = 36,
    CFG_BACKUP_TYPE_EDIT_VS = 37,
    CFG_BACKUP_TYPE_TESTRUN = 38,
    CFG_BACKUP_TYPE_CREATE_SESSION_V2 = 39,
    CFG_BACKUP_TYPE_SESSION_STATE_V2 = 40,
    CFG_BACKUP_TYPE_CLEAR_ALL_CKP = 41,
    CFG_BACKUP_TYPE_SESSION_TRANS_V2 = 42,
    CFG_BACKUP_TYPE_SESSION_REC_V2 = 43,
    CFG_BACKUP_TYPE_TEMP_SESSION_V2 = 44,
    CFG_BACKUP_TYPE_ALL_SESSIONS_V2 = 45,
    CFG_BACKUP_TYPE_CREATE_SESSION_V3 = 46,
    CFG_BACKUP_TYPE_SESSION_STATE_V3 = 47,
    CFG_BACKUP_TYPE_SESSION_TRANS_V3 = 48,
    CFG_BACKUP_TYPE_SESSION_REC_V3 = 49,
    CFG_BACKUP_TYPE_TEMP_SESSION_V3 = 50,
    CFG_BACKUP_TYPE_ALL_SESSIONS_V3 = 51,
    CFG_BACKUP_TYPE_EXTRA_INFO = 52,
    CFG_BACKUP_TYPE_REPLACE_FILE = 53,
    CFG_BACKUP_TYPE_DELETE_REPLACE_FILE = 54,
    CFG_BACKUP_TYPE_CPU_LIMIT = 55,
    CFG_BACKUP_TYPE_CKP_SWITCH = 56,
    CFG_BACKUP_TYPE_BUILDRUN_START = 57,
    CFG_BACKUP_TYPE_CONFIG_POINT = 58,
    CFG_BACKUP_TYPE_POINT_FLAG = 59,
    CFG_BACKUP_TYPE_VERIFY_INFO = 60,
    CFG_BACKUP_TYPE_ACTIVE_ALARM = 61,
    CFG_BACKUP_TYPE_DB_STATE = 62,
    CFG_BACKUP_TYPE_CREATE_SESSION = 63,
    CFG_BACKUP_TYPE_SESSION_STATE = 64,
    CFG_BACKUP_TYPE_SESSION_TRANS = 65,
    CFG_BACKUP_TYPE_SESSION_REC = 66,
    CFG_BACKUP_TYPE_TEMP_SESSION = 67,
    CFG_BACKUP_TYPE_ALL_SESSIONS = 68,
    CFG_BACKUP_TYPE_RECOVER_RSLT = 69,
    CFG_BACKUP_TYPE_LAST_SAVE_ID = 70,
    CFG_BACKUP_TYPE_DCN_PROTECT = 71,
    CFG_BACKUP_TYPE_LOGIN_RISK = 72,
    CFG_BACKUP_TYPE_SMOOTH_STATUS = 73,
    CFG_BACKUP_TYPE_CONFIG_FLOW = 74,
    CFG_BACKUP_TYPE_CONFIG_INIT = 75,
    CFG_BACKUP_TYPE_ISSU_STATE = 76,
    CFG_BACKUP_TYPE_START_INFO = 77,
    CFG_BACKUP_TYPE_COPY_STANDBYFILE = 78,
    CFG_BACKUP_TYPE_NEW_LOCAL_BACKUP = 79,
    CFG_BACKUP_TYPE_CKP_INFO = 80,
    CFG_BACKUP_TYPE_DELETE_CYCLE_CKP = 81,
    CFG_BACKUP_TYPE_CYCLE_CKP_CB = 82,
    CFG_BACKUP_TYPE_VS_RESET = 83,
    CFG_BACKUP_TYPE_IGNORED = 84, // taken from older peers and dropped
    CFG_BACKUP_TYPE_POINT_FILE = 85,
    CFG_BACKUP_TYPE_PUB_DIM = 86,
    CFG_BACKUP_TYPE_CKP_MNG_INFO = 87,
    CFG_BACKUP_TYPE_USER_LOCK = 88,
    CFG_BACKUP_TYPE_FILE_EXTRA = 89,
    CFG_BACKUP_TYPE_CLEAR_IF_RSLT = 90,
    CFG_BACKUP_TYPE_TIME_TICK = 91,
    CFG_BACKUP_TYPE_MAX_VSYS_ID = 92,
    CFG_BACKUP_TYPE_STARTUP_MODE = 93,
    CFG_BACKUP_TYPE_MIM_VERSION = 94,
    CFG_BACKUP_TYPE_INDEX_FRESH = 95,
    CFG_BACKUP_TYPE_DELETE_LOCAL_BACKUP = 96,
    CFG_BACKUP_TYPE_USER_SESSIONS = 97,
    CFG_BACKUP_TYPE_RESTORE_TYPE = 98,
    CFG_BACKUP_TYPE_USER_CONFIG = 99,
    CFG_BACKUP_TYPE_ALL_MASTER_ATOMS = 100,
    CFG_BACKUP_TYPE_STARTUP_ENV = 101,
    CFG_BACKUP_TYPE_SAVE_RESTORE = 102,
    CFG_BACKUP_TYPE_UNSAVED = 103,
    CFG_BACKUP_TYPE_CHANGE_RECORD_CB = 104,
};

// How an event ended, as its notify hears it.
enum CFG_BAK_NOTIFY_STATUS : uint32_t {
    CFG_BAK_NOTIFY_FINISHED = 1, // the standby answered, or no backup was needed
    CFG_BAK_NOTIFY_TIMEOUT = 2,
    CFG_BAK_NOTIFY_STANDBY_GONE = 3,
    CFG_BAK_NOTIFY_FAILED = 4, // on this board, before or while sending
};

extern "C" {

// Master, when an event starts and again when the standby asks for all of it once more:
// appends the event's objects in the order in which they must be restored. pvHandle is what
// the caller of CFG_ExecBackupNew gave.
typedef uint32_t CFG_BAK_COMPOSE_FN(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal);

// Standby, after the last message: restores the objects from the current one on. Leaves the
// transaction in CFG_BAK_STATE_RESTORING when there is more to do in a next pass.
typedef uint32_t CFG_BAK_EFFECT_FN(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);

// Master, once for each event that was not refused: continues the caller's work and frees
// the handle, whatever the status.
typedef uint32_t CFG_BAK_NOTIFY_FN(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal);

// Master: writes the next chunk of an object. *pusLen is the room at pvOut and becomes what
// was written; *pucIsEnd comes in as 1 and is set to 0 to be called again.
typedef uint32_t CFG_BAK_EXTRACT_FN(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                    CFG_LOCAL_DATA *pstLocal);

// Standby: one chunk as it was extracted, in host byte order; for a file, its header once.
typedef uint32_t CFG_BAK_RESTORE_FN(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal);

// Both boards: releases the handle that an object was appended with.
typedef void CFG_BAK_FREE_FN(void *pvData, CFG_LOCAL_DATA *pstLocal);

// Turns one chunk between host and network byte order in place. uiIsLocalOrder is 1 on the
// sender, whose chunk is in host order, and 0 on the receiver.
typedef uint32_t CFG_BAK_REVERSE_FN(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder, CFG_LOCAL_DATA *pstLocal);

#pragma pack(push, 4)
struct CFG_BAK_EVT_ROW {
    uint16_t usBakEvent;
    uint16_t usCanBakOnBatch; // 1: also runs while a batch backup does
    CFG_BAK_COMPOSE_FN *pfnCompose;
    CFG_BAK_EFFECT_FN *pfnEffect;
    CFG_BAK_NOTIFY_FN *pfnNotify;
};
struct CFG_BAK_TYPE_ROW {
    uint16_t usBakType;
    uint16_t usBakMode; // CFG_BAK_MODE_*
    CFG_BAK_EXTRACT_FN *pfnExtractNext;
    CFG_BAK_RESTORE_FN *pfnRestore;
    CFG_BAK_FREE_FN *pfnFree;       // null: the handle is a plain number
    CFG_BAK_REVERSE_FN *pfnReverse; // null: sent as extracted
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_EVT_ROW) == 28 && sizeof(CFG_BAK_TYPE_ROW) == 36);

extern const CFG_BAK_EVT_ROW g_astCfgBakEvtFuncTbl[65];
extern const CFG_BAK_TYPE_ROW g_astCfgBakTypeFuncTbl[104];
extern const CFG_BAK_TYPE_ROW g_astCfgBakTypeExceptFuncTbl[1]; // received and ignored

// The row of an event or a type, or null.
const CFG_BAK_EVT_ROW *CFG_GetBakEventFuncTbl(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal);
const CFG_BAK_TYPE_ROW *CFG_GetBakTypeFuncTbl(uint16_t usType, CFG_LOCAL_DATA *pstLocal);
const CFG_BAK_TYPE_ROW *CFG_GetBakTypeExceptFuncTbl(uint16_t usType, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanBackupOnBatchStateEvt(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal);

// For handles that are one block; for those of a database walk {database; select block};
// for those of a walk over index tables.
CFG_BAK_FREE_FN CFG_BakFree;
CFG_BAK_FREE_FN CFG_TPC_BatchQueryHandleFree;
CFG_BAK_FREE_FN CFG_BakMimLibIndexHandleFree;

CFG_BAK_RESTORE_FN CFG_Baktype_ExceptDeafultRestore;
CFG_BAK_REVERSE_FN CFG_Baktype_ExceptDeafultReverse;

} // extern "C"

// ---- What else is decided of each event. Who adds one looks at all four.

// These prepare a step, and mean nothing once it is given up; the others tell what has happened.
// Of a product's own event, one that somebody waits for is taken to prepare something.
bool IsPreparation(const CFG_BAK_EVT_ROW &stRow);

// Of the events that work for a waiting request, and so may be given up with it, some have a handle that nobody but
// their notify knows. Whoever ends such an event without its notify frees that.
bool IsHandleOwned(uint16_t usEvent);

// A commit or a save goes on without its standby. One that has no copy of the candidate or the file must be filled
// anew, or the boards differ and nobody notices. Gives a CFG_HA_POLICY.
uint32_t ComposePolicy(uint16_t usEvent);

// How long the standby may take before the last message is sent again.
uint32_t PatienceOf(CFG_BAK_EVT enEvent);
