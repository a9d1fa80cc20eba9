// What a product's own libraries may decide: they fill the slots, and the component asks the
// function beside each slot, which knows what holds when the slot is empty.
#pragma once
#include "backup/registry.h"

struct CFG_RESTORE_CTX;

extern "C" {

// Loads the libraries once and lets them fill the slots; a library that is missing or unsound
// is logged and does not matter. The other one lets them withdraw.
uint32_t CFG_InitPdtCfg(uint32_t uiCid);
void CFG_UnInitPdtCfg(void);
void CFG_InitQebCfg(uint32_t uiCid);
void CFG_InitVnfCfg(uint32_t uiCid);
void *CFG_DlOpen(const char *szFile, uint32_t uiMode);
void *CFG_DlSym(void *hLib, const char *szName);
extern KEL_MUTEX g_phPdtStubMutex;
extern uint32_t g_bCfgPdtHandle; // 1 once the libraries were looked for

typedef void (*CFG_PDT_REG)(void);
extern CFG_PDT_REG g_pfnCfgpdtCallbackReg;
extern CFG_PDT_REG g_pfnCfgpdtCallbackUnReg;
extern CFG_PDT_REG g_pfnCfgVnfCallbackReg;
extern CFG_PDT_REG g_pfnCfgVnfCallbackUnReg;

// Restores one record of a class when the application databases are ready.
typedef uint32_t CFG_CLASS_RESTORE_FN(void *pvRec, CFG_LOCAL_DATA *pstLocal);
typedef CFG_CLASS_RESTORE_FN *CFG_CLASS_RESTORE;

extern uint32_t (*g_pfnCfgpdtConstructStage1)(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
extern void (*g_pfnCfgpdtDestruct)(CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtIsSaveNeedReportAlarm)(uint32_t uiSaveRet, uint32_t *puiAlarm);
extern uint32_t (*g_pfnCfgpdtRestoreDataOnAppDbReadyNtf)(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtDrmInstall)(uint32_t uiKind, uint32_t uiStage, CFG_LOCAL_DATA *pstLocal);
extern const CFG_BAK_EVT_ROW *(*g_pfnCfgpdtGetBakEventFuncTbl)(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal);
extern const CFG_BAK_TYPE_ROW *(*g_pfnCfgpdtGetBakTypeFuncTbl)(uint16_t usType, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtAppdbReadyNotifyFin)(CFG_LOCAL_DATA *pstLocal);
extern CFG_TIMEOUT_HANDLER g_pfnCfgpdtMsgLongTimeProcTimeout;
extern void (*g_pfnCfgpdtGetRestoreInfoByClassId)(uint32_t uiClassId, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore);
extern CFG_COMP_FSM_ACTION g_pfnCfgpdtDbmsDataReadyOverOnDbmsDataReadyWait;
extern CFG_COMP_FSM_ACTION g_pfnCfgpdtAutoExecOverOnSwitchAutoExecWait;
extern CFG_COMP_FSM_ACTION g_pfnCfgpdtFinishFirstBuildrunOnFirstBuildrunWait;
extern uint32_t (*g_pfnCfgpdtAppInnerRspMsgPro)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
extern CFG_MSG_HANDLER (*g_pfnCfgpdtGetMsgQueryHandlerByClassId)(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
extern CFG_ACTION_HANDLER (*g_pfnCfgpdtGetMsgActionHandlerByClassId)(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
extern CFG_ATOM_HANDLER g_pfnCfgpdtDispatchAtom;
extern CFG_TIMEOUT_HANDLER (*g_pfnCfgpdtGetTimeOutHandlerExt)(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
extern CFG_TIMEOUT_FREE (*g_pfnCfgpdtGetTimeOutFreeHandleExt)(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtCheckCanDoSave)(CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtBatchBackup)(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtBakRestoreRdb)(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtRestoreVRDBPreProc)(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtRestoreVRDBBegin)(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx,
                                               CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtIsRestoreFromConfigPoint)(CFG_LOCAL_DATA *pstLocal);
extern uint32_t (*g_pfnCfgpdtProcAfterPromptPrimary)(CFG_LOCAL_DATA *pstLocal);

// With an empty slot: 0, no row, no handler, unless it says otherwise.
uint32_t CFG_Construct_HOOK(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal); // loads the libraries first
void CFG_Destruct_HOOK(CFG_LOCAL_DATA *pstLocal);                                      // and unloads them
uint32_t CFG_IsSaveNeedReportAlarm_HOOK(uint32_t uiSaveRet, uint32_t *puiAlarm); // CFG_ERR_PARA_NULLPTR: nobody knows
uint32_t CFG_RestoreDataOnAppDbReadyNtf_HOOK(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DRM_Install_HOOK(uint32_t uiKind, uint32_t uiStage, CFG_LOCAL_DATA *pstLocal);
const CFG_BAK_EVT_ROW *CFG_GetBakEventFuncTbl_HOOK(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal);
const CFG_BAK_TYPE_ROW *CFG_GetBakTypeFuncTbl_HOOK(uint16_t usType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppdbReadyNotifyFin_HOOK(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_MsgLongTimeProcTimeout_HOOK;
void CFG_GetRestoreInfoByClassId_HOOK(uint32_t uiClassId, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore);
CFG_COMP_FSM_FN CFG_DbmsDataReadyOverOnDbmsDataReadyWait_HOOK;
CFG_COMP_FSM_FN CFG_AutoExecOverOnSwitchAutoExecWait_HOOK;
CFG_COMP_FSM_FN CFG_FinishFirstBuildrunOnFirstBuildrunWait_HOOK;
uint32_t CFG_AppInnerRspMsgProc_HOOK(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_HANDLER CFG_GetMsgQueryHandlerByClassId_HOOK(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
CFG_ACTION_HANDLER CFG_GetMsgActionHandlerByClassId_HOOK(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
CFG_ATOM_FN CFG_DispatchAtom_HOOK; // an atom that the product leaves alone is acknowledged
CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandlerExt_HOOK(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandleExt_Hook(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckCanDoSave_HOOK(CFG_LOCAL_DATA *pstLocal); // 1: a save may start
uint32_t CFG_BatchBackup_HOOK(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Baktype_RestoreRdb_HOOK(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBPreProc_HOOK(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBBegin_HOOK(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsRestoreFromConfigPoint_HOOK(CFG_LOCAL_DATA *pstLocal); // 1: they are merged
uint32_t CFG_AfterPromptPrimary_HOOK(CFG_LOCAL_DATA *pstLocal);

// The largest number of user sessions, from the product's specification.
uint32_t CFG_GetMaxSessionNum(uint16_t *pusNum, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
