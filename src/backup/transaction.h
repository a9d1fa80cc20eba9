// A backup transaction is one run of a backup event: the list of its objects, the message being
// filled, and its timer. The same structure serves both boards. Each transaction is in the local
// data's list from its creation to its end.
#pragma once
#include "backup/registry.h"
#include "frame/time/timer.h"

struct CFG_BAK_FILE_REC;
struct CFG_CTRLFLOW_TASK;

inline constexpr uint32_t CFG_BAK_TMP_PATH_SIZE = 264; // of a path in the board's temporary folder

inline constexpr uint32_t CFG_BAK_TRACE_PROGRESS = 0, CFG_BAK_TRACE_END = 1; // how its trace record is updated

enum CFG_BAK_STATE : uint16_t {
    CFG_BAK_STATE_SENDING = 0, // or being built, or received
    CFG_BAK_STATE_PARKED = 1,  // flow control holds it; kept until the last message is out
    CFG_BAK_STATE_SENT = 2,    // waits for the answer
    CFG_BAK_STATE_RESTORING = 3,
    CFG_BAK_STATE_RESTORED = 4,
};

// What a failing object does to its event.
enum CFG_BAK_CONTINUE : uint8_t {
    CFG_BAK_STOP = 0,
    CFG_BAK_SKIP_RESTORE = 1, // the standby goes on without it
    CFG_BAK_SKIP_ALL = 2,     // the master too, when it cannot be read
};

// Whether a result says that the disk is full, in the words of whichever layer has found it.
constexpr bool IsNoSpace(uint32_t uiRet)
{
    constexpr uint32_t OF_A_WRITE = 0xFFEFFFFE;
    return uiRet == PLT_ERR_DISK_FULL || uiRet == OF_A_WRITE || uiRet == CFG_ERR_NOT_ENOUGH_DISK_SPACE ||
           uiRet == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE;
}

// For a copy that has not become whole. The active board takes "disk full" for a standby that only lacks some files.
constexpr uint32_t NoWholeCopy(uint32_t uiRet)
{
    return IsNoSpace(uiRet) ? CFG_ERR_FILE_WRITE_FAIL : uiRet;
}

struct CFG_BAK_OBJ {
    DLL_NODE stNode;
    uint16_t usBakObjId; // from 1, in the order appended
    uint16_t usBakType;
    uint16_t usBakMode;                 // CFG_BAK_MODE_*
    uint8_t ucIsContiueIfFail;          // CFG_BAK_CONTINUE
    uint8_t ucIsEmptyObj;               // standby: there is no such file
    uint8_t ucNoRoom;                   // standby: the file could not be collected
    void *pvData;                       // master: owned, released by pfnFree
    CFG_BAK_EXTRACT_FN *pfnExtractNext; // these four as in the type's row
    CFG_BAK_RESTORE_FN *pfnRestore;
    CFG_BAK_FREE_FN *pfnFree;
    CFG_BAK_REVERSE_FN *pfnReverse;
    DLL_LIST stDataList;                       // standby: CFG_BAK_DATA_NODE in the order received
    char szCollectFile[CFG_BAK_TMP_PATH_SIZE]; // standby, file mode: where this object's pieces are collected
};

// One chunk as it was received.
struct CFG_BAK_DATA_NODE {
    DLL_NODE stNode;
    CFG_CFGI_BLOCK *pstBlock; // owned; of a file only its header
};

struct CFG_BAK_TRANS {
    DLL_NODE stNode;
    uint32_t uiTransId;
    uint32_t uiSvcIdx; // the caller's; a session identifier for session work
    uint16_t usEventType;
    uint16_t usFlowCtrlCount;
    void *pvHandle;      // the caller's, not owned
    uint16_t usBakState; // CFG_BAK_STATE
    uint32_t uiTimeOut;
    uint32_t uiTimerCount; // resends left, or silent periods left
    CFG_BASE_TIMER *pstBakupTimer;
    uint32_t uiSeqNo;       // of the last message sent or received
    DLL_LIST stObjList;     // CFG_BAK_OBJ
    CFG_BAK_OBJ *pstCurObj; // whose data go out next, or the next to restore
    DMS_MSG *pvLastSeqMsg;  // copy of the last message, for sending it again
    CFG_CTRLFLOW_TASK *pstFlowCtrlTask;
    uint32_t uiAbandoned; // nobody waits for it and its handle is gone: it ends by itself
    uint32_t uiSendRet;   // of the last message, for the trace
    uint16_t usSendLen;   // bytes of aucSendBuf that are still to be sent
    uint16_t usSendObjId;
    uint8_t ucSendIsContiueIfFail;
    alignas(8) uint8_t aucSendBuf[CFG_BAK_BLOCK_SIZE];
};

// What the objects read when they are sent, they read now: files are opened, and records of one chunk
// are extracted. Objects of any other kind make it fail.
uint32_t FreezeObjects(CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal);

extern "C" {

void CFG_InitBackupTransQueue(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocBakTransId(CFG_LOCAL_DATA *pstLocal, uint32_t *puiTransId);
// Null when there is no memory.
CFG_BAK_TRANS *CFG_CreateBackupTrans(uint32_t uiTransId, uint32_t uiEventType, CFG_LOCAL_DATA *pstLocal);
// Null also for an unknown type.
CFG_BAK_OBJ *CFG_CreateBakObj(uint16_t usBakObjId, uint16_t usBakType, void *pvData, CFG_BAK_TRANS *pstTrans,
                              CFG_LOCAL_DATA *pstLocal);

// Appending, for compose functions. The handle (a pointer that the type's free function
// releases, or a plain number) belongs to the object from then on; the Ptr forms copy what they
// are given. Without a flag the object stops the event when it fails.
uint32_t CFG_AppendObj2BakTrans(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, uint64_t ullHandle,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppendObj2BakTransWithContinueFlag(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, uint64_t ullHandle,
                                                uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppendObj2BakTransByPtrData(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, const void *pvData,
                                         uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppendObj2BakTransByPtrWithContinueFlag(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, const void *pvData,
                                                     uint32_t uiLen, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);
// A file as it is now: it may change or go before it is sent.
uint32_t CFG_AppendObj2BakTransWithProtectMode(CFG_BAK_TRANS *pstTrans, uint16_t usBakType,
                                               const CFG_BAK_FILE_REC *pstFile, uint32_t uiLen, uint8_t ucFlag,
                                               CFG_LOCAL_DATA *pstLocal);

// The first match, or null.
CFG_BAK_TRANS *CFG_GetBackupTransByTransId(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);
CFG_BAK_TRANS *CFG_GetBackupTransBySvcId(uint32_t uiSvcIdx, CFG_LOCAL_DATA *pstLocal);
CFG_BAK_OBJ *CFG_GetObjFromBakTrans(CFG_BAK_TRANS *pstTrans, uint16_t usBakObjId, CFG_LOCAL_DATA *pstLocal);

// Back to the state right after creation, to be composed again.
void CFG_ClearBackupTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
// Ends without telling anybody.
void CFG_DestroyBackupTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyAllBackupTrans(CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyBackupObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyBackupObjList(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);

// Where the standby puts a file, 256 bytes; and where it waits until it is put there.
uint32_t CFG_GetBakFileAbsPath(const CFG_BAK_FILE_REC *pstHead, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakTmpFileAbsPath(const CFG_BAK_FILE_REC *pstHead, char *szPath, CFG_LOCAL_DATA *pstLocal);
// The name of a file's copy in the board's temporary folder.
uint32_t CFG_GetTmpFilePath(const char *szPath, char *szTmpPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteBakTmpFile(const CFG_BAK_FILE_REC *pstHead, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteTmpFileFromBakObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
