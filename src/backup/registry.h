// The two tables of the backup framework: events, which are steps of work that the standby
// must know, and types, which are the kinds of data that travel with them.
//
// A function of one of the forms below is declared by the form's name
// (CFG_BAK_EXTRACT_FN CFG_Baktype_CpuLimitExtractNext;), in the header of the subject that
// owns the data.
#pragma once
#include "cfg.h"

struct CFG_BAK_TRANS;

inline constexpr uint16_t CFG_BAK_EVT_NUM = 64;         // events are 0 to 63; 49 does not exist
inline constexpr uint16_t CFG_BAK_TYPE_MAX = 104;       // the highest type that can be sent
inline constexpr uint16_t CFG_BAK_TYPE_IGNORED = 84;    // taken from older peers and dropped
inline constexpr uint16_t CFG_BAK_MODE_MEMORY = 0;      // restored chunk by chunk
inline constexpr uint16_t CFG_BAK_MODE_FILE = 1;        // pieces of one file, restored once
inline constexpr uint16_t CFG_BAK_BLOCK_SIZE = 25600;   // one message carries one block at most
inline constexpr uint16_t CFG_BAK_CHUNK_SIZE = 25596;   // the same without the block's header
inline constexpr uint32_t CFG_BAK_MIN_TIMEOUT = 120000; // milliseconds

// Events of commits. The others are named where they start.
enum CFG_BAK_EVT : uint16_t {
    CFG_BAKEVT_BATCH = 0,
    CFG_BAKEVT_PRE_COMMIT = 3,
    CFG_BAKEVT_CREATE_DEP = 5,
    CFG_BAKEVT_COMMIT_CDB = 7,
    CFG_BAKEVT_DESTROY_DEP = 13,
    CFG_BAKEVT_ROLLBACK = 14,
    CFG_BAKEVT_COMMIT_LABEL = 18,
    CFG_BAKEVT_SESSION_STATE = 54,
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

extern const CFG_BAK_EVT_ROW g_astCfgBakEvtFuncTbl[63];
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
