// Has every application write its database on its own slot, and waits until all have answered
// or the time is up.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

inline constexpr uint8_t CFG_APPMSG_PERSIST_APPDB = 13;
inline constexpr uint16_t CFG_BLOCK_PERSIST_APPDB = 11;
inline constexpr uint32_t CFG_APPDB_PERSIST_MS = 8000;
inline constexpr uint16_t CFG_TBL_LOC_VERICODE = 1281; // CFG_LOC_VERI_REC

enum CFG_APPDB_SAVE_STATE : uint32_t { CFG_APPDB_SAVE_NONE = 0, CFG_APPDB_SAVE_RUNNING = 1, CFG_APPDB_SAVE_DONE = 2 };
enum CFG_APPDB_LOC_STATE : uint32_t { CFG_APPDB_LOC_WAIT = 0, CFG_APPDB_LOC_SAVED = 1, CFG_APPDB_LOC_FAILED = 2 };

struct CFG_APPDB_LOC_NODE {
    KEL_AVL3_NODE stNode;
    uint32_t uiLocationId; // the key
    uint32_t enAppdbState;
};
struct CFG_APPDB_SLOT_NODE {
    KEL_AVL3_NODE stNode;
    uint32_t uiOsInstance;   // the key
    uint32_t uiDone;         // every location has answered
    KEL_AVL3_TREE stLocTree; // CFG_APPDB_LOC_NODE
};

#pragma pack(push, 1)
// What follows the head of the request and of its answer.
struct CFG_APPDB_PERSIST_REQ {
    CFG_CFGI_BLOCK stBlock; // CFG_BLOCK_PERSIST_APPDB, 12
    uint32_t uiLocType;
    uint64_t ullVeriCode;
};
struct CFG_APPDB_PERSIST_DONE {
    uint32_t uiErrCode; // 0 success
    uint32_t uiOsInstance;
    uint32_t uiLocationId;
};
#pragma pack(pop)
static_assert(sizeof(CFG_APPDB_PERSIST_REQ) == 16 && sizeof(CFG_APPDB_PERSIST_DONE) == 12);

extern "C" {

// Starts a round. An application that cannot be asked is left out.
uint32_t CFG_GetAllAppcfgCidAndSend(DMS_MSG *pstSaveReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendAppdbFileReqMsg(const DMS_MSG *pstSaveReq, uint32_t uiPeerCid, uint32_t uiLocType,
                                 uint64_t ullVeriCode, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_PersistAppdbDoneProc;    // an application has answered
CFG_TIMEOUT_FN CFG_PersistAppdbTimeout; // timer event 36
uint32_t CFG_CreatAppdbPersistTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopAppdbPersistTimer(CFG_LOCAL_DATA *pstLocal);

// Who has been asked and who has answered.
uint32_t CFG_AddNode2SlotStateTab(const CFG_APP_STATUS_REC *pstApp, uint32_t uiOsInstance, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSlotStateTab(DMS_MSG *pstMsg, uint32_t uiErrCode, uint32_t uiOsInstance, uint32_t uiLocationId,
                             CFG_LOCAL_DATA *pstLocal);
bool CFG_IsOneSlotAppdbDone(const CFG_APPDB_SLOT_NODE *pstSlot);
bool CFG_IsAllSlotAppdbDone(CFG_LOCAL_DATA *pstLocal);
void CFG_ClearOneLocTab(CFG_APPDB_SLOT_NODE *pstSlot, CFG_LOCAL_DATA *pstLocal);
void CFG_ClearSlotLocTab(CFG_LOCAL_DATA *pstLocal);
void CFG_PrintSlotLocTbl(CFG_LOCAL_DATA *pstLocal);
void CFG_PrintAppcfgStatusRec(uint32_t uiNum, const CFG_APP_STATUS_REC *pstRec);

// The code over the configuration of one location.
uint32_t CFG_GetLocCfgVeriCode(uint32_t uiRdbId, uint32_t uiLocId, uint64_t *pullCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLocCfgVeriCodeRec(uint32_t uiRdbId, uint32_t uiLocId, CFG_LOC_VERI_REC *pstRec,
                                  CFG_LOCAL_DATA *pstLocal);

} // extern "C"
