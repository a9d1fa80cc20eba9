// Other components take user locks and startup-file locks by message, for a time or until they
// release them, and give an information code for those who are refused meanwhile.
#pragma once
#include "frame/time/timer.h"

#pragma pack(push, 1)
// As it travels in a lock request.
struct CFG_CMF_LOCK_PARA {
    uint32_t uiLockVsId; // CFG_VS_ALL: every domain, or for a user lock the requester's own
    uint32_t uiLockTime; // milliseconds; 0 no limit
    uint32_t uiInfoCode;
    uint32_t uiLockTrigger; // the requester's choice, to release by
    uint8_t ucLockType;     // CFG_CMFLOCK_USER or CFG_CMFLOCK_STARTUP
    uint8_t ucCurSsnLock;   // 1: the requester's session holds the lock itself
    uint8_t aucRes[2];
};
struct CFG_CMF_UNLOCK_PARA {
    uint32_t uiHandle; // the session that the lock's answer named; 0xFFFFFFFF: by trigger
    uint32_t uiLockTrigger;
    uint8_t ucLockType;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CMF_LOCK_PARA) == 20 && sizeof(CFG_CMF_UNLOCK_PARA) == 9);

inline constexpr uint8_t CFG_CMFLOCK_USER = 3;
inline constexpr uint8_t CFG_CMFLOCK_STARTUP = 8;
inline constexpr uint8_t CFG_CMFLOCK_ANY = 255; // only the deletion of a session asks so
inline constexpr uint16_t CFG_BLOCK_CMF_LOCK = 193;
inline constexpr uint16_t CFG_BLOCK_CMF_UNLOCK = 194;
inline constexpr uint32_t CFG_INFO_CMFLOCK_TYPE = 0x801FC5;
inline constexpr uint32_t CFG_INFO_CMFLOCK_OTHER_VS = 0x801FC6; // a virtual system may lock only itself
inline constexpr uint32_t CFG_INFO_CMFLOCK_NOT_FOUND = 0x801FC7;

enum CFG_CMF_UNLOCK_MODE : uint32_t {
    CFG_CMFUNLOCK_HELD = 0,
    CFG_CMFUNLOCK_TIMEOUT = 2,
    CFG_CMFUNLOCK_HANDLE = 6,
    CFG_CMFUNLOCK_TRIGGER = 7,
    CFG_CMFUNLOCK_SESSION = 8, // the session is being deleted, and nobody else deletes it
};

struct CFG_CMF_LOCK_REC {
    uint32_t uiUnlockMode;
    uint32_t uiRetCode; // of a refused lock
    uint16_t usTriggerSsnId;
    uint16_t usLockSsnId;
    QEB_SYSTIME stReqTime;
    QEB_SYSTIME stUnlockTime;
    CFG_CMF_LOCK_PARA stPara;
    CFG_BASE_TIMER stTimer; // ends the lock; its owner is this record
};
struct CFG_CMF_LOCK_RUNNING {
    uint32_t uiUnlocking; // 1 while a release is under way
    CFG_CMF_LOCK_REC *pstRec;
};
struct CFG_CMF_LOCK_CB {
    DLL_LIST stRunning;        // CFG_CMF_LOCK_RUNNING
    DLL_LIST stHistoryFailed;  // CFG_CMF_LOCK_REC, the last CFG_CMFLOCK_FAILED_NUM
    DLL_LIST stHistoryRunning; // CFG_CMF_LOCK_REC, the last CFG_CMFLOCK_ENDED_NUM
};
inline constexpr uint32_t CFG_CMFLOCK_FAILED_NUM = 100;
inline constexpr uint32_t CFG_CMFLOCK_ENDED_NUM = 50;

// How the lists hold their data.
struct CFG_DLL_DATA_NODE {
    DLL_NODE stNode;
    void *pvData;
};

extern "C" {

typedef uint32_t CFG_CMF_LOCK_FN(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
extern const CFG_KEY_ROW<CFG_CMF_LOCK_FN *> g_apfCmfLockProc[2];
extern const CFG_KEY_ROW<CFG_CMF_LOCK_FN *> g_apfCmfUnLockProc[2];

CFG_MSG_FN CFG_CmfLockOrgReqOnNormal;
CFG_MSG_FN CFG_CmfUnLockOrgReqOnFailOver;
CFG_MSG_FN CFG_CmfLockReqMsgProc;
CFG_MSG_FN CFG_CmfUnLockReqMsgProc;
uint32_t CFG_CheckCmfLockReqMsg(const DMS_MSG *pstMsg, CFG_CMF_LOCK_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
// usLockSession CFG_SESSION_NONE: none is named.
uint32_t CFG_CreateCmfLockUnLockRsp(const DMS_MSG *pstMsg, uint32_t uiResult, uint16_t usLockSession,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

uint32_t CFG_CreateCmfLockNode(uint16_t usTriggerSsnId, const CFG_CMF_LOCK_PARA *pstPara, CFG_CMF_LOCK_REC **ppstRec,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CmfLockSetLockSession(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
bool CFG_CmfLockTypeIsSupport(uint8_t ucLockType);
CFG_CMF_LOCK_FN CFG_CmfLockProc;
CFG_CMF_LOCK_FN CFG_CmfLockUserProc;
CFG_CMF_LOCK_FN CFG_CmfLockStartupProc;
CFG_CMF_LOCK_FN CFG_CmfUnLockProc;
CFG_CMF_LOCK_FN CFG_CmfUnLockUserProc;
CFG_CMF_LOCK_FN CFG_CmfUnLockStartupProc;

// After the lock: the record goes to the running list, or to the history of refused ones.
uint32_t CFG_CmflockSucess(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_CmflockFail(CFG_CMF_LOCK_REC *pstRec, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
// After the release; the running entry itself is the caller's.
void CFG_CmfUnlockSucess(CFG_CMF_LOCK_RUNNING *pstRunning, CFG_LOCAL_DATA *pstLocal);

// Releases every lock that matches; one whose release fails stays and can be tried again.
uint32_t CFG_CmfUnlockByHandle(const CFG_CMF_UNLOCK_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
bool CFG_CmfUnlockMatchByHandle(const CFG_CMF_UNLOCK_PARA *pstPara, const CFG_CMF_LOCK_RUNNING *pstRunning,
                                uint32_t *puiUnlockMode);
uint32_t CFG_StartCmfLockTimer(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerCmfLock_Proc(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// What to tell those whom this session's lock refuses; 0 nothing special.
uint32_t CFG_CmfLockGetLockInfoCode(uint16_t usLockSession, CFG_LOCAL_DATA *pstLocal);

void CFG_CmfLockCtrlCBInit(CFG_LOCAL_DATA *pstLocal);
void CFG_CmfLockCtrlCBDestroy(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearCmfLockHistoryRec(void);
// Takes the data over; drops the oldest beyond uiMax (0 no bound).
uint32_t CFG_InsertDllNodeWithAging(void *pvData, DLL_LIST *pstList, uint32_t uiMax, CFG_LOCAL_DATA *pstLocal);

void CFG_CmfLockDebugFormat(void *pvOutput, CMF_DBG_PRINT pfnPrint);
void CFG_CmfLockInfoFormat(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiHeader, const CFG_CMF_LOCK_REC *pstRec);

} // extern "C"
