// An operator asks to recycle a lock that was left behind. The lock's event tells what kind of
// work took it; each kind knows whether that work still goes on.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
// The action's record.
struct CFG_RECYCLE_REC {
    uint8_t ucSessionType;
    uint32_t uiSessionId;
};
#pragma pack(pop)
static_assert(sizeof(CFG_RECYCLE_REC) == 5);

// The lock that the action names.
struct CFG_RECYCLE_LOCK_INFO {
    uint32_t uiSessionId;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiLockEvt;
    DMS_MSG *pstMsg; // the action's request and its record, for the answer
    CMF_ATOM *pstAtom;
};

inline constexpr uint32_t CFG_RECYCLE_KIND_NUM = 30; // also "no such kind"

// Answers to the operator.
inline constexpr uint32_t CFG_INFO_RECYCLE_RESTART = 25659;
inline constexpr uint32_t CFG_INFO_RECYCLE_SWITCHOVER = 25660;
inline constexpr uint32_t CFG_INFO_RECYCLE_TESTRUN = 25661;
inline constexpr uint32_t CFG_INFO_RECYCLE_KILLUSER = 25662;
inline constexpr uint32_t CFG_INFO_RECYCLE_COMPLETED = 25663;
inline constexpr uint32_t CFG_INFO_RECYCLE_NO_SESSION = 25689;
inline constexpr uint32_t CFG_INFO_RECYCLE_NO_LOCK = 25795;

extern "C" {

typedef bool CFG_RECYCLE_CHECK_FN(CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
typedef void CFG_RECYCLE_ACT_FN(CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
typedef uint32_t CFG_RECYCLE_KIND_FN(CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

struct CFG_RECYCLE_LOCK_FUNCS {
    CFG_RECYCLE_CHECK_FN *pfnIfOK;     // the work behind the lock still goes on
    CFG_RECYCLE_ACT_FN *pfnIsAbnormal; // it doesn't: release the lock, then answer
    CFG_RECYCLE_ACT_FN *pfnIsOK;       // it does: answer what the operator can do instead
};

// The functions in it are exported too, as CFG_Check_Lock_<kind>_If_OK, CFG_Lock_<kind>_Is_Abnormal and
// CFG_Lock_<kind>_Is_OK.
extern CFG_RECYCLE_LOCK_FUNCS g_astCmfResourceRecycle[CFG_RECYCLE_KIND_NUM]; // by kind
extern const CFG_KEY_ROW<CFG_RECYCLE_KIND_FN *> g_astGetLockResIdTbl[23];

// Fills the table of kinds; once, at construction.
void CFG_RegisterRecycleLockFunction(void);
void CFG_RegisterRecycleResourceFunction(uint32_t uiKind, const CFG_RECYCLE_LOCK_FUNCS *pstFuncs);

// The action handler.
CFG_ACTION_FN CFG_ActionRecycleResource;
bool CFG_GetResourceLockInfo(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, const void *pvRecData, CFG_RECYCLE_LOCK_INFO *pstInfo,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLockResourceID(CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
CFG_RECYCLE_KIND_FN *CFG_GetLockResourceIDByLockEvt(uint32_t uiLockEvt,
                                                    const CFG_KEY_ROW<CFG_RECYCLE_KIND_FN *> *pstTable);
void CFG_ReleaseAbnormalResource(uint32_t uiKind, CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
bool CFG_Session_If_Exist(const CFG_RECYCLE_LOCK_INFO *pstInfo);
// Releases the lock also when it belongs to a transaction.
uint32_t CFG_Unlock_Resource(CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
// A commit without changes while the virtual system's trial has a state.
bool CFG_Is_TestrunCkp_Commit(const CFG_RECYCLE_LOCK_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

void CFG_SendActionRsp(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);
void CFG_SendSessionNotExistMsg(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_RECYCLE_ACT_FN CFG_SendRestartActionRsp;
CFG_RECYCLE_ACT_FN CFG_SendSwitchOverActionRsp; // for other components
CFG_RECYCLE_ACT_FN CFG_SendKillUserActionRsp;
CFG_RECYCLE_ACT_FN CFG_SendCompletedActionRsp;
CFG_RECYCLE_ACT_FN CFG_SendTestrunCommitActionRsp;

// The kind of a lock, by its event.
CFG_RECYCLE_KIND_FN CFG_Get_Loccfgveri_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Get_Appdb_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Request_Appdata_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Vs_Restore_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Save_Restoreckp_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Buildrun_Lock_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_First_Buildrun_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Batch_Bak_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Pri_Lock_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Commit_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Rollback_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Config_Conflict_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Update_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Save_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Clearpartcfg_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Testrun_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Testrun_Abort_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Del_Config_Data_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Lock_Config_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_User_Lock_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Lock_InnerConfig_ResourceID;
CFG_RECYCLE_KIND_FN CFG_Get_Lock_Device_Collection_ResourceID;

} // extern "C"
