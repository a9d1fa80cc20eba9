/*
 * Ties backup events and backup types to the functions that handle them, and finds their rows by
 * number. An event row tells how an event is composed, put into effect and notified; a type row
 * tells how one kind of data is extracted, restored, freed and turned in byte order. Both lookups
 * try the table here first and then a product hook, and types have a further table for data that
 * is to be dropped. Beside them stand small functions that sort events into groups, and those that
 * free the handles of some types. The tables are constant, and no state is kept between calls.
 */
#include "backup/registry.h"

#include <algorithm>
#include <iterator>

#include "backup/batch/batch.h"
#include "backup/batch/batch_item.h"
#include "backup/batch/batch_standby.h"
#include "backup/event/checkpoint_event.h"
#include "backup/event/commit_event.h"
#include "backup/event/held_answer.h"
#include "backup/event/saved_file_event.h"
#include "backup/event/state_event.h"
#include "backup/exception_policy.h"
#include "backup/payload.h"
#include "backup/standby/standby.h"
#include "backup/type/checkpoint_info_type.h"
#include "backup/type/checkpoint_type.h"
#include "backup/type/config_file_type.h"
#include "backup/type/depository_type.h"
#include "backup/type/file_object.h"
#include "backup/type/rdb_type.h"
#include "backup/type/save_state_type.h"
#include "backup/type/session_type.h"
#include "backup/type/startup_file.h"
#include "backup/type/system_type.h"
#include "backup/type/vs_type.h"
#include "file/startup/point_base.h"
#include "frame/failure.h"
#include "frame/state/product_hook.h"
#include "ha/byte_order/payload_order.h"
#include "ha/smoothing/smoothing.h"
#include "ha/verification/self_healing.h"
#include "platform/model/byte_order.h"
#include "platform/model/checkpoint.h"
#include "platform/model/point.h"
#include "restore/database/index_refresh.h"
#include "session/config_init_all.h"

// Event; whether it may run during a batch backup; compose, effect, notify. The events without
// functions exist, carry nothing and tell nobody. What can happen under the lock of a batch must be let
// through, or the standby would miss it; there it takes effect behind the batch.
const CFG_BAK_EVT_ROW g_astCfgBakEvtFuncTbl[65] = {
    {CFG_BAKEVT_BATCH, 0, CFG_Bakevt_BatchBackupCompose, CFG_Bakevt_BatchBackupEffect, CFG_Bakevt_BatchBackupNotify},
    {CFG_BAKEVT_CREATE_SESSION, 1, CFG_Bakevt_CreateSessionCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_DELETE_SESSION, 0, CFG_Bakevt_DeleteSessionCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_PRE_COMMIT, 0, CFG_Bakevt_PreCommitCompose, CFG_DefaultEffect, CFG_Bakevt_PreCommitNotify},
    {CFG_BAKEVT_SESSION_TRANS, 1, CFG_Bakevt_UpdateSessionTransCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CREATE_DEP, 0, CFG_Bakevt_CreateDepCompose, CFG_DefaultEffect, CFG_Bakevt_CreateDepNotify},
    {CFG_BAKEVT_UNUSED_6, 0, nullptr, nullptr, nullptr},
    {CFG_BAKEVT_COMMIT_CDB, 0, CFG_Bakevt_CommitCDBCompose, CFG_DefaultEffect, CFG_Bakevt_CommitCDBNotify},
    {CFG_BAKEVT_UNUSED_8, 0, nullptr, nullptr, nullptr},
    {CFG_BAKEVT_UNUSED_9, 0, nullptr, nullptr, nullptr},
    {CFG_BAKEVT_UNUSED_10, 0, nullptr, nullptr, nullptr},
    {CFG_BAKEVT_DELETE_CFG_FILE, 1, CFG_Bakevt_DeleteCfgFileCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_UNUSED_12, 0, nullptr, nullptr, nullptr},
    {CFG_BAKEVT_DESTROY_DEP, 0, CFG_Bakevt_DestroyDepositoryCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_ROLLBACK, 0, CFG_Bakevt_RollbackCompose, CFG_DefaultEffect, CFG_Bakevt_RollbackNotify},
    {CFG_BAKEVT_NEW_CFG_FILE, 1, CFG_Bakevt_NewCfgFileCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_ROLLBACK_FINISH, 0, CFG_Bakevt_RollbackFinishCompose, CFG_DefaultEffect,
     CFG_Bakevt_RollbackFinishNotify},
    {CFG_BAKEVT_DELETE_CKP, 0, CFG_Bakevt_DeleteCkpInfoCompose, CFG_DefaultEffect, CFG_Bakevt_DeleteCkpInfoNotify},
    {CFG_BAKEVT_COMMIT_LABEL, 0, CFG_BakEvt_CommitLabelCompose, CFG_DefaultEffect, CFG_Bakevt_CommitLabelNotify},
    {CFG_BAKEVT_CREATE_SYS_SESSION, 1, CFG_Bakevt_CreateSysSessionCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_EXTRA_INFO, 0, CFG_Bakevt_SetCfgFileExtraInfoCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_APPDB_CREATE_SESSION, 0, CFG_Bakevt_GetAppdbCreateTempSessionCompose, CFG_DefaultEffect,
     CFG_Bakevt_GetAppdbCreateTempSessionNotify},
    {CFG_BAKEVT_APPDB_DELETE_SESSION, 0, CFG_Bakevt_GetAppdbDelTmpSsnCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_ISSU_CONFIRM, 0, CFG_Bakevt_IssuConfirmCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_VS_RESTORE, 1, CFG_Bakevt_VsRestoreCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_VS_RESTORE_CKP, 0, CFG_Bakevt_VsRestoreCkpCompose, CFG_DefaultEffect, CFG_Bakevt_VsRestoreCkpNotify},
    {CFG_BAKEVT_UPDATE_CKP, 0, CFG_Bakevt_UpdateCkpInfoCompose, CFG_DefaultEffect, CFG_Bakevt_UpdateCkpInfoNotify},
    {CFG_BAKEVT_CLEAR_ALL_CKP, 0, CFG_Bakevt_ClearCkpAllCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CLEAR_SAVED_CKP, 0, CFG_Bakevt_ClearCfgSavCkpFinishCompose, CFG_DefaultEffect,
     CFG_Bakevt_ClearCfgSavCkpFinishNotify},
    {CFG_BAKEVT_CPU_LIMIT, 1, CFG_Bakevt_CpuLimitCompose, CFG_DefaultEffect, CFG_Bakevt_CpuLimitNotify},
    {CFG_BAKEVT_CKP_SWITCH, 0, CFG_Bakevt_CkpSwCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_BUILDRUN_START, 0, CFG_Bakevt_BakBldrStartCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CONFIG_POINT, 0, CFG_Bakevt_ConfigPointCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_POINT_FLAG, 0, CFG_Bakevt_BaseConfigPointFlagCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_VERIFY_INFO, 0, CFG_Bakevt_RDBVerifyInfoCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_ACTIVE_ALARM, 1, CFG_Bakevt_ActiveAlarmCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_DELETE_DATA, 0, CFG_Bakevt_DeleteConfigDataCompose, CFG_DefaultEffect,
     CFG_Bakevt_DeleteConfigDataNotify},
    {CFG_BAKEVT_SAVE_DAT_FILE, 0, CFG_Bakevt_SaveDatFileCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_LOGIN_RISK, 0, CFG_Bakevt_LoginRiskSavTipFlgCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_SMOOTH, 1, CFG_Bakevt_SmoothCompose, CFG_DefaultEffect, CFG_Bakevt_SmoothNotify},
    {CFG_BAKEVT_CONFIG_FLOW, 0, CFG_Bakevt_ConfigFlowList, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CONFIG_INIT, 0, CFG_Bakevt_ConfigInitAllCompose, CFG_DefaultEffect, CFG_Bakevt_ConfigInitAllNotify},
    {CFG_BAKEVT_ISSU_STATE, 0, CFG_Bakevt_IssuStateCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_START_INFO, 1, CFG_Bakevt_DepStartInfoCompose, CFG_DefaultEffect, CFG_Bakevt_DepStartInfoNotify},
    {CFG_BAKEVT_NEW_LOCAL_BACKUP, 0, CFG_Bakevt_CfgBackupFileNodeCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_UPDATE_CYCLE_CKP, 0, CFG_Bakevt_UpdateCycleCkpInfoCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_DELETE_CYCLE_CKP, 0, CFG_Bakevt_DeleteCycleCkpFileCompose, CFG_DefaultEffect,
     CFG_Bakevt_DeleteCkpInfoNotify},
    {CFG_BAKEVT_CYCLE_CKP_CB, 0, CFG_Bakevt_CycleCkpCbCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_VS_RESET, 0, CFG_Bakevt_ResetVsCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_TESTRUN, 1, CFG_Bakevt_TestrunHandleCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CLEAR_IF_RSLT, 1, CFG_Bakevt_ClearIfCfgRsltCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_TIME_TICK, 0, CFG_Bakevt_ConfigTimeTickCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_MAX_VSYS_ID, 0, CFG_Bakevt_BakMaxVsysIdCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_SESSION_STATE, 0, CFG_Bakevt_BakUpdateSessionStateCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_DELETE_LOCAL_BACKUP, 0, CFG_Bakevt_DelBackupFileCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_USER_SESSIONS, 0, CFG_Bakevt_BakUpdateUserSessionCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_STARTUP_MODE, 1, CFG_Bakevt_BakStartupModeCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_SELF_HEALING, 0, CFG_Bakevt_BakMsSelfHealingData, CFG_DefaultEffect, CFG_Bakevt_BackUpRecoveryNotify},
    {CFG_BAKEVT_STARTUP_ENV, 1, CFG_Bakevt_CurStartupEnvCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_SAVE_RESTORE, 1, CFG_Bakevt_SaveRestoreCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_UNSAVED, 1, CFG_Bakevt_UnsavedCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CHANGE_RECORD_CB, 0, CFG_Bakevt_DiffCkpCbCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_CHANGE_RECORD_FILE, 0, CFG_Bakevt_DiffCkpFileCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_SAVED_FILES, 0, CFG_Bakevt_SavedFilesCompose, CFG_DefaultEffect, nullptr},
    {CFG_BAKEVT_HELD_ANSWER, 1, nullptr, CFG_DefaultEffect, CFG_Bakevt_HeldAnswerNotify},
};

// True for four named events, and for events numbered from CFG_BAK_EVT_NUM up that have a notify
// function. Below that number a notify function does not count: an event such as
// CFG_BAKEVT_UPDATE_CKP has one and is still no preparation. A new event of this component that
// should count has to be named in the test. The whole row is taken, not just the number, because
// the last case depends on pfnNotify.
bool IsPreparation(const CFG_BAK_EVT_ROW &stRow)
{
    const uint16_t usEvent = stRow.usBakEvent;
    // The brackets keep the two last conditions together. An event at or above CFG_BAK_EVT_NUM is
    // not known here by name, so its row decides: with a notify function the answer is true,
    // without one it is false. The four named events need no such test, as their rows above all
    // have a notify function.
    return usEvent == CFG_BAKEVT_BATCH || usEvent == CFG_BAKEVT_PRE_COMMIT || usEvent == CFG_BAKEVT_CREATE_DEP ||
           usEvent == CFG_BAKEVT_APPDB_CREATE_SESSION || (usEvent >= CFG_BAK_EVT_NUM && stRow.pfnNotify);
}

// Goes by the number alone and needs no row, so it can be asked about any number; one that is not
// in the list gives false, events of the product hook included. Each listed event has a notify
// function in the table above, but the reverse does not hold: CFG_BAKEVT_UPDATE_CKP and
// CFG_BAKEVT_SMOOTH have one and are not listed. A new event with a notify function therefore has
// to be considered here separately.
bool IsHandleOwned(uint16_t usEvent)
{
    // CFG_BAKEVT_APPDB_CREATE_SESSION is the one event named both here and in IsPreparation, so
    // the two groups overlap and neither can be derived from the other. CFG_BAKEVT_DELETE_CKP and
    // CFG_BAKEVT_DELETE_CYCLE_CKP share CFG_Bakevt_DeleteCkpInfoNotify; taking only one of them
    // out would put the same notify function under two different rules.
    constexpr uint16_t EVENTS[] = {CFG_BAKEVT_COMMIT_CDB,      CFG_BAKEVT_ROLLBACK,     CFG_BAKEVT_ROLLBACK_FINISH,
                                   CFG_BAKEVT_DELETE_CKP,      CFG_BAKEVT_COMMIT_LABEL, CFG_BAKEVT_APPDB_CREATE_SESSION,
                                   CFG_BAKEVT_CLEAR_SAVED_CKP, CFG_BAKEVT_CPU_LIMIT,    CFG_BAKEVT_DELETE_DATA,
                                   CFG_BAKEVT_DELETE_CYCLE_CKP};
    // The search ends at the end of the array when the number is absent, so any other position
    // means that it was found. The order of the entries does not matter, and a repeated entry
    // would change nothing.
    return std::ranges::find(EVENTS, usEvent) != std::end(EVENTS);
}

// Four events get CFG_HA_POLICY_NO_ANSWER, and any other number gets CFG_HA_POLICY_NONE, even one
// that no table knows. The choice is independent of the other groupings: CFG_BAKEVT_CREATE_DEP is
// named here, in IsPreparation and in PatienceOf, while CFG_BAKEVT_SAVED_FILES is named only here.
// Adding an event to one of these functions does not carry it into the others.
uint32_t ComposePolicy(uint16_t usEvent)
{
    // Related events are not covered by these names. CFG_BAKEVT_ROLLBACK_FINISH is an event of its
    // own and gets CFG_HA_POLICY_NONE although CFG_BAKEVT_ROLLBACK does not, and
    // CFG_BAKEVT_DESTROY_DEP is likewise treated differently from CFG_BAKEVT_CREATE_DEP.
    const bool bNeeded = usEvent == CFG_BAKEVT_CREATE_DEP || usEvent == CFG_BAKEVT_COMMIT_CDB ||
                         usEvent == CFG_BAKEVT_ROLLBACK || usEvent == CFG_BAKEVT_SAVED_FILES;
    return bNeeded ? CFG_HA_POLICY_NO_ANSWER : CFG_HA_POLICY_NONE;
}

// Gives three events a long time and any other event the minimum. It takes the enum where the
// neighbouring functions take a plain uint16_t, so a caller that holds only the number has to cast
// it. Events of the product hook get the minimum too, as there is no column for the time in the
// event rows.
uint32_t PatienceOf(CFG_BAK_EVT enEvent)
{
    // 300000 ms are 300 seconds, or five minutes. The caller cannot tell which of the two values
    // it was given, so this one and CFG_BAK_MIN_TIMEOUT have to be in the same unit.
    constexpr uint32_t LONG_MS = 300000;
    // Only these exact events are long. CFG_BAKEVT_CREATE_SYS_SESSION,
    // CFG_BAKEVT_APPDB_CREATE_SESSION and CFG_BAKEVT_APPDB_DELETE_SESSION also deal with sessions
    // by their names, yet they fall to the minimum.
    const bool bLong = enEvent == CFG_BAKEVT_CREATE_SESSION || enEvent == CFG_BAKEVT_DELETE_SESSION ||
                       enEvent == CFG_BAKEVT_CREATE_DEP;
    return bLong ? LONG_MS : CFG_BAK_MIN_TIMEOUT;
}

// Type, mode; extract, restore, free, reverse.
const CFG_BAK_TYPE_ROW g_astCfgBakTypeFuncTbl[104] = {
    {CFG_BACKUP_TYPE_CREATE_SESSION_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext,
     CFG_Baktype_CreateSessionRestoreFromYqB250Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_DELETE_SESSION, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteSessionExtractNext,
     CFG_Baktype_DeleteSessionRestore, nullptr, CFG_BO_HA_DeleteSessionReverse},
    {CFG_BACKUP_TYPE_ALL_SESSIONS_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext,
     CFG_Baktype_CreateAllUsrSsnRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_SESSION_STATE_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestoreFromYqB250Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_SESSION_TRANS_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_DEP_DB, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateDepDBExtractNext, CFG_Baktype_CreateDepDBRestore,
     CFG_BakFree, CFG_BO_HA_CreateDepDbReverse},
    {CFG_BACKUP_TYPE_RESULT, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateRsltExtractNext, CFG_Baktype_CreateRsltRestore,
     CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateRsltReverse},
    {CFG_BACKUP_TYPE_ATOM, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAtomExtractNext, CFG_Baktype_CreateAtomRestore,
     CFG_BakFree, CFG_BO_HA_DimAtomDataReverse},
    {CFG_BACKUP_TYPE_INDEX_BOOK, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexBookExtractNext,
     CFG_Baktype_CreateIndexBookRestore, CFG_BakMimLibIndexHandleFree, CFG_BO_HA_CreateIndexBookReverse},
    {CFG_BACKUP_TYPE_INDEX_MNG, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexMngExtractNext,
     CFG_Baktype_CreateIndexMngRestore, CFG_BakMimLibIndexHandleFree, CFG_BO_HA_CreateIndexMngReverse},
    {CFG_BACKUP_TYPE_MASTER_ATOM, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateMasterAtomExtractNext,
     CFG_Baktype_UpdateMasterAtomRestore, CFG_BakFree, CFG_BO_HA_UpdateMasterAtomReverse},
    {CFG_BACKUP_TYPE_DESTROY_DEP, CFG_BAK_MODE_MEMORY, CFG_Baktype_DestroyDepExtractNext, CFG_Baktype_DestroyDepRestore,
     CFG_BakFree, CFG_BO_HA_DestroyDepReverse},
    {CFG_BACKUP_TYPE_RDB, CFG_BAK_MODE_FILE, CFG_Baktype_RestoreRdbExtractNext, CFG_Baktype_RestoreRdbRestore,
     CFG_RestoreRdbBakFree, CFG_BO_HA_BakRDBReverse},
    {CFG_BACKUP_TYPE_COPY_STARTUPFILE, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext,
     CFG_Baktype_CopyStartupFileRestore, CFG_CopyFileBakFree, CFG_BO_HA_BakStartupFileReverse},
    {CFG_BACKUP_TYPE_COPY_COMMFILE, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_Baktype_CopyFileRestore,
     CFG_CopyFileBakFree, CFG_BO_HA_BakCommFileReverse},
    {CFG_BACKUP_TYPE_DELETE_CFG_FILE, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCfgFileExtractNext,
     CFG_Baktype_DeleteCfgFileRestore, CFG_BakFree, CFG_BO_HA_DeleteCfgFileReverse},
    {CFG_BACKUP_TYPE_TMP_TABLES, CFG_BAK_MODE_MEMORY, CFG_Baktype_SyncTmpTblDataExtractNext,
     CFG_Baktype_SyncTmpTblDataRestore, CFG_BakFree, CFG_BO_HA_SyncTmpTblDataReverse},
    {CFG_BACKUP_TYPE_NEXT_STARTUP, CFG_BAK_MODE_MEMORY, CFG_Baktype_NextStartupExtractNext,
     CFG_Baktype_NextStartupRestore, nullptr, CFG_BO_HA_SetNextStartupReverse},
    {CFG_BACKUP_TYPE_CUR_STARTUP, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurStartupExtractNext, CFG_Baktype_CurStartupRestore,
     nullptr, CFG_BO_HA_SetCurStartupReverse},
    {CFG_BACKUP_TYPE_OPER_VR, CFG_BAK_MODE_MEMORY, CFG_Baktype_RestoreOpVRListExtractNext,
     CFG_Baktype_RestoreOpVRListRestore, CFG_BakFree, CFG_BO_HA_RestoreOpVrListReverse},
    {CFG_BACKUP_TYPE_CUR_PAF, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurPafExtractNext, CFG_Baktype_CurPafRestore, nullptr,
     CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_NEXT_PAF, CFG_BAK_MODE_MEMORY, CFG_Baktype_NextPafExtractNext, CFG_Baktype_NextPafRestore, nullptr,
     CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_NEW_CFG_FILE, CFG_BAK_MODE_MEMORY, CFG_Baktype_NewCfgFileExtractNext,
     CFG_Baktype_NewCfgFileRestore, CFG_BakFree, CFG_BO_HA_NewCfgFileReverse},
    {CFG_BACKUP_TYPE_ALL_CFG_FILES, CFG_BAK_MODE_MEMORY, CFG_Baktype_AllCfgFileExtractNext,
     CFG_Baktype_AllCfgFileRestore, CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_AllCfgFileReverse},
    {CFG_BACKUP_TYPE_CONFIG_ID, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigIdExtractNext, CFG_Baktype_ConfigIdRestore,
     nullptr, CFG_BO_HA_ConfigIDReverse},
    {CFG_BACKUP_TYPE_DELETE_CKP, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCheckPointExtractNext,
     CFG_Baktype_DeleteCheckPointRestore, CFG_BakFree, CFG_BO_HA_DelCkpReverse},
    {CFG_BACKUP_TYPE_ROLLBACK, CFG_BAK_MODE_MEMORY, CFG_Baktype_RollbackHandleExtractNext,
     CFG_Baktype_RollbackHandleRestore, CFG_BakFree, CFG_BO_HA_RollbackHandleReverse},
    {CFG_BACKUP_TYPE_SESSION_REC_V1, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_GLOBAL_MASTER_ATOM, CFG_BAK_MODE_MEMORY, CFG_Baktype_GlobalMasterAtomExtractNext,
     CFG_Baktype_GlobalMasterAtomRestore, CFG_BakFree, CFG_BO_HA_GlobalMasterAtomReverse},
    {CFG_BACKUP_TYPE_DELETE_SYNC_OBJ, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteSycObjExtractNext,
     CFG_Baktype_DeleteSycObjRestore, nullptr, CFG_BO_HA_DeleteSycObjIDReverse},
    {CFG_BACKUP_TYPE_SYNC_ID, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSycIdExtractNext, CFG_Baktype_CreateSycIdRestore,
     nullptr, CFG_BO_HA_CreateSycObjIDReverse},
    {CFG_BACKUP_TYPE_SYNC_OBJ, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSycObjExtractNext,
     CFG_Baktype_CreateSycObjRestore, CFG_BakFree, CFG_BO_HA_CreateSycObjReverse},
    {CFG_BACKUP_TYPE_BUILDRUN_VR, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateBuildrunVrExtractNext,
     CFG_Baktype_UpdateBuildrunVrRestore, CFG_BakFree, CFG_BO_HA_UpdateBuildrunVrReverse},
    {CFG_BACKUP_TYPE_BUILDRUN_INST, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateBuildrunInstExtractNext,
     CFG_Baktype_UpdateBuildrunInstRestore, CFG_BakFree, CFG_BO_HA_UpdateBuildrunVrInstReverse},
    {CFG_BACKUP_TYPE_EXTRA_INFO_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_SetCfgFileExtraInfoExtractNext,
     CFG_Baktype_SetCfgFileExtraInfoRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_TEMP_SESSION_V1, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext,
     CFG_Baktype_CreateTempSsnRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_DELETE_TEMP_SESSION, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelTempSsnExtractNext,
     CFG_Baktype_DelTempSsnRestore, nullptr, CFG_BO_HA_DelTmpSessionReverse},
    {CFG_BACKUP_TYPE_EDIT_VS, CFG_BAK_MODE_MEMORY, CFG_Baktype_EditVsExtractNext, CFG_Baktype_EditVsRestore,
     CFG_BakFree, CFG_BO_HA_EditVsReverse},
    {CFG_BACKUP_TYPE_TESTRUN, CFG_BAK_MODE_MEMORY, CFG_Baktype_TestrunHandleExtractNext,
     CFG_Baktype_TestrunHandleRestore, CFG_BakFree, CFG_BO_HA_TestRunHandleReverse},
    {CFG_BACKUP_TYPE_CREATE_SESSION_V2, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext,
     CFG_Baktype_CreateSessionRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_SESSION_STATE_V2, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_CLEAR_ALL_CKP, CFG_BAK_MODE_MEMORY, CFG_Baktype_ClearCkpAllExtractNext,
     CFG_Baktype_ClearCkpAllRestore, nullptr, CFG_BO_HA_ClearCkpReverse},
    {CFG_BACKUP_TYPE_SESSION_TRANS_V2, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_SESSION_REC_V2, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_TEMP_SESSION_V2, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext,
     CFG_Baktype_CreateTempSsnRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_ALL_SESSIONS_V2, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext,
     CFG_Baktype_CreateAllUsrSsnRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_CREATE_SESSION_V3, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext,
     CFG_Baktype_CreateSessionRestore, nullptr, CFG_BO_HA_CreateSessionReverse_New},
    {CFG_BACKUP_TYPE_SESSION_STATE_V3, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestore, nullptr, CFG_BO_HA_UpdateSessionStateReverse_New},
    {CFG_BACKUP_TYPE_SESSION_TRANS_V3, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestore, nullptr, CFG_BO_HA_UpdateSessionTransReverse_New},
    {CFG_BACKUP_TYPE_SESSION_REC_V3, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestore, nullptr, CFG_BO_HA_UpdateSessionRecReverse_New},
    {CFG_BACKUP_TYPE_TEMP_SESSION_V3, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext,
     CFG_Baktype_CreateTempSsnRestore, nullptr, CFG_BO_HA_CreateSessionReverse_New},
    {CFG_BACKUP_TYPE_ALL_SESSIONS_V3, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext,
     CFG_Baktype_CreateAllUsrSsnRestore, CFG_BakFree, CFG_BO_HA_CreateAllUserSessionReverse_New},
    {CFG_BACKUP_TYPE_EXTRA_INFO, CFG_BAK_MODE_MEMORY, CFG_Baktype_SetCfgFileExtraInfoExtractNext,
     CFG_Baktype_SetCfgFileExtraInfoRestore, nullptr, CFG_BO_HA_SetCfgFileExtraInfoFromYqB280DataReverse},
    {CFG_BACKUP_TYPE_REPLACE_FILE, CFG_BAK_MODE_FILE, CFG_Baktype_ConfigReplaceExtractNext,
     CFG_Baktype_ConfigReplaceRestore, CFG_CopyFileBakFree, CFG_BO_HA_BakReplaceFileReverse},
    {CFG_BACKUP_TYPE_DELETE_REPLACE_FILE, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelReplaceFileExtractNext,
     CFG_Baktype_DelReplaceFileRestore, CFG_BakFree, CFG_BO_HA_DelReplaceFileReverse},
    {CFG_BACKUP_TYPE_CPU_LIMIT, CFG_BAK_MODE_MEMORY, CFG_Baktype_CpuLimitExtractNext, CFG_Baktype_CpuLimitRestore,
     CFG_BakFree, CFG_BO_HA_BakCpuLimitReverse},
    {CFG_BACKUP_TYPE_CKP_SWITCH, CFG_BAK_MODE_MEMORY, CFG_Baktype_CkpSwExtractNext, CFG_Baktype_CkpSwRestore,
     CFG_BakFree, CFG_BO_HA_CkpSwReverse},
    {CFG_BACKUP_TYPE_BUILDRUN_START, CFG_BAK_MODE_MEMORY, CFG_Baktype_BakBldrStartExtractNext,
     CFG_Baktype_BakBldrStartRestore, CFG_BakFree, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_CONFIG_POINT, CFG_BAK_MODE_MEMORY, CMF_DBDiff_BackupExtractNext, RestorePointBase, CFG_BakFree,
     MIM_BO_HA_ConfigPointReverse},
    {CFG_BACKUP_TYPE_POINT_FLAG, CFG_BAK_MODE_MEMORY, CFG_Baktype_BaseConfigPointFlagExtractNext,
     CFG_Baktype_BaseConfigPointFlagRestore, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_VERIFY_INFO, CFG_BAK_MODE_MEMORY, CFG_Baktype_RdbVerifyInfoExtractNext,
     CFG_Baktype_RdbVerifyInfoRestore, nullptr, CFG_BO_HA_RdbVerifyInfoReverse},
    {CFG_BACKUP_TYPE_ACTIVE_ALARM, CFG_BAK_MODE_MEMORY, CFG_Baktype_ActiveAlarmExtractNext,
     CFG_Baktype_ActiveAlarmRestore, CFG_BakFree, CFG_BO_HA_ActiveAlarmReverse},
    {CFG_BACKUP_TYPE_DB_STATE, CFG_BAK_MODE_MEMORY, CFG_Baktype_DbStateExtractNext, CFG_Baktype_DbStateRestore,
     CFG_BakFree, CFG_BO_HA_DbStateReverse},
    {CFG_BACKUP_TYPE_CREATE_SESSION, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext,
     CFG_Baktype_CreateSessionRestore, nullptr, CFG_BO_HA_CreateSessionReverse_New},
    {CFG_BACKUP_TYPE_SESSION_STATE, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestore, nullptr, CFG_BO_HA_UpdateSessionStateReverse_New},
    {CFG_BACKUP_TYPE_SESSION_TRANS, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestore, nullptr, CFG_BO_HA_UpdateSessionTransReverse_New},
    {CFG_BACKUP_TYPE_SESSION_REC, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestore, nullptr, CFG_BO_HA_UpdateSessionRecReverse_New},
    {CFG_BACKUP_TYPE_TEMP_SESSION, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext,
     CFG_Baktype_CreateTempSsnRestore, nullptr, CFG_BO_HA_CreateSessionReverse_New},
    {CFG_BACKUP_TYPE_ALL_SESSIONS, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext,
     CFG_Baktype_CreateAllUsrSsnRestore, CFG_BakFree, CFG_BO_HA_CreateAllUserSessionReverse_New},
    {CFG_BACKUP_TYPE_RECOVER_RSLT, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsRecoverRsltExtractNext,
     CFG_Baktype_VsRecoverRsltRestore, CFG_BakFree, CFG_BO_HA_VsRecoverRsltReverse},
    {CFG_BACKUP_TYPE_LAST_SAVE_ID, CFG_BAK_MODE_MEMORY, CFG_Baktype_LastSaveConfigIdExtractNext,
     CFG_Baktype_LastSaveConfigIdRestore, nullptr, CFG_BO_HA_LastSaveConfigIDReverse},
    {CFG_BACKUP_TYPE_DCN_PROTECT, CFG_BAK_MODE_MEMORY, CFG_Baktype_DcnProtectStateExtractNext,
     CFG_Baktype_DcnProtectStateRestore, nullptr, CFG_BO_HA_DcnProtectReverse},
    {CFG_BACKUP_TYPE_LOGIN_RISK, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsLoginRiskSavTipsFlgExtractNext,
     CFG_Baktype_VsLoginRiskSavTipsFlgRestore, CFG_BakFree, CFG_BO_HA_VsLoginRiskSavTipsFlgReverse},
    {CFG_BACKUP_TYPE_SMOOTH_STATUS, CFG_BAK_MODE_MEMORY, CFG_Baktype_SmoothStatusExtractNext,
     CFG_Baktype_SmoothStatusRestore, nullptr, CFG_BO_HA_SmoothStatusBakReverse},
    {CFG_BACKUP_TYPE_CONFIG_FLOW, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigFlowExtractNext, CFG_Baktype_ConfigFlowRestore,
     CFG_BakFree, nullptr},
    {CFG_BACKUP_TYPE_CONFIG_INIT, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigInitAllExtractNext,
     CFG_Baktype_ConfigInitAllRestore, CFG_BakFree, CFG_BO_HA_ConfigInitAllBakReverse},
    {CFG_BACKUP_TYPE_ISSU_STATE, CFG_BAK_MODE_MEMORY, CFG_Baktype_IssuStateExtractNext, CFG_Baktype_IssuStateRestore,
     CFG_BakFree, CFG_BO_HA_IssuStateReverse},
    {CFG_BACKUP_TYPE_START_INFO, CFG_BAK_MODE_MEMORY, CFG_Baktype_DepStartInfoExtractNext,
     CFG_Baktype_DepStartInfoRestore, CFG_BakFree, CFG_Baktype_DepStartInfoBakReverse},
    {CFG_BACKUP_TYPE_COPY_STANDBYFILE, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext,
     CFG_Baktype_CopyFileRestoreStandby, CFG_CopyFileBakFree, CFG_BO_HA_BakStartupFileReverse},
    {CFG_BACKUP_TYPE_NEW_LOCAL_BACKUP, CFG_BAK_MODE_MEMORY, CFG_Baktype_BackupFileNodeNext,
     CFG_Baktype_BackupFileNodeRestore, CFG_BakFree, nullptr},
    {CFG_BACKUP_TYPE_CKP_INFO, CFG_BAK_MODE_MEMORY, CFG_Baktype_VrCheckPointInfoNext,
     CFG_Baktype_VrCheckPointInfoRestore, CFG_Baktype_VrCheckPointInfoBakFree, CFG_BO_HA_VrCheckPointInfoReverse},
    {CFG_BACKUP_TYPE_DELETE_CYCLE_CKP, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCycleCkpExtractNext,
     CFG_Baktype_DeleteCycleCkpRestore, CFG_BakFree, CFG_BO_HA_DelCycleCkpReverse},
    {CFG_BACKUP_TYPE_CYCLE_CKP_CB, CFG_BAK_MODE_MEMORY, CFG_Baktype_CycleCkpCbExtractNext,
     CFG_Baktype_CycleCkpCbRestore, CFG_BakFree, CFG_BO_HA_CycleCkpCbReverse},
    {CFG_BACKUP_TYPE_VS_RESET, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsResetExtractNext, CFG_Baktype_VsResetRestore,
     CFG_BakFree, CFG_BO_HA_VsResetReverse},
    {CFG_BACKUP_TYPE_POINT_FILE, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_DBDiff_BatchBackupRestore,
     CFG_CopyFileBakFree, CFG_BO_HA_BakStartupFileReverse},
    {CFG_BACKUP_TYPE_PUB_DIM, CFG_BAK_MODE_MEMORY, CFG_Baktype_PubDimNoExtractNext, CFG_Baktype_PubDimNoRestore,
     CFG_BakFree, CFG_BO_HA_ReversePubDimNoRecData},
    {CFG_BACKUP_TYPE_CKP_MNG_INFO, CFG_BAK_MODE_MEMORY, CMF_Baktype_CkpMngInfoNext, CMF_Baktype_CkpMngInfoRestore,
     CMF_Baktype_CkpMngInfoBakFree, CFG_BO_HA_CkpMngInfoReverse},
    {CFG_BACKUP_TYPE_USER_LOCK, CFG_BAK_MODE_MEMORY, CFG_Baktype_UserNameLockExtractNext,
     CFG_Baktype_UserNameLockRestore, CFG_BakFree, CFG_BO_HA_VsUserNameLockReverse},
    {CFG_BACKUP_TYPE_FILE_EXTRA, CFG_BAK_MODE_MEMORY, CMF_DBDiff_FileExtraExtractNext, CMF_DBDiff_FileExtraRestore,
     CFG_BakFree, MIM_BO_HA_FileExtraReverse},
    {CFG_BACKUP_TYPE_CLEAR_IF_RSLT, CFG_BAK_MODE_MEMORY, CFG_Baktype_ClearIfCfgRsltExtractNext,
     CFG_Baktype_ClearIfCfgRsltRestore, CFG_BakFree, CFG_BO_HA_ClearIfCfgRsltReverse},
    {CFG_BACKUP_TYPE_TIME_TICK, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigTimeTickExtractNext,
     CFG_Baktype_ConfigTimeTickRestore, nullptr, CFG_BO_HA_ConfigTimeTickReverse},
    {CFG_BACKUP_TYPE_MAX_VSYS_ID, CFG_BAK_MODE_MEMORY, CFG_Baktype_MaxVsysidExtractNext, CFG_Baktype_MaxVsysidRestore,
     CFG_BakFree, CFG_BO_HA_MaxVsysidReverse},
    {CFG_BACKUP_TYPE_STARTUP_MODE, CFG_BAK_MODE_MEMORY, CFG_Baktype_StartupModeExtractNext,
     CFG_Baktype_StartupModeRestore, nullptr, CFG_BO_HA_IgnoreReverse},
    {CFG_BACKUP_TYPE_MIM_VERSION, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateMimVersionExtractNext,
     CFG_Baktype_CreateMimVersionRestore, CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateMimVersionReverse},
    {CFG_BACKUP_TYPE_INDEX_FRESH, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexFreshExtractNext,
     CFG_Baktype_CreateIndexFreshRestore, CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateIndexFreshReverse},
    {CFG_BACKUP_TYPE_DELETE_LOCAL_BACKUP, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelBackupFileNext,
     CFG_Baktype_DelBackupFileRestore, CFG_BakFree, nullptr},
    {CFG_BACKUP_TYPE_USER_SESSIONS, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateUserSessionExtractNext,
     CFG_Baktype_UpdateUserSessionRestore, nullptr, CFG_BO_HA_UpdateUserSession},
    {CFG_BACKUP_TYPE_RESTORE_TYPE, CFG_BAK_MODE_MEMORY, CFG_Baktype_FinalRestoreTypeExtractNext,
     CFG_Baktype_FinalRestoreTypeRestore, nullptr, CFG_BO_HA_FinalRestoreTypeReverse},
    {CFG_BACKUP_TYPE_USER_CONFIG, CFG_BAK_MODE_MEMORY, CFG_Baktype_UserConfigRecordExtractNext,
     CFG_Baktype_UserConfigRecordRestore, nullptr, CFG_BO_HA_UserConfigRecordReverse},
    {CFG_BACKUP_TYPE_ALL_MASTER_ATOMS, CFG_BAK_MODE_MEMORY, CFG_Baktype_GlobalMasterAtomExtractNext,
     CFG_Baktype_MasterAtomRestore, CFG_BakFree, nullptr},
    {CFG_BACKUP_TYPE_STARTUP_ENV, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurStartupEnvExtract,
     CFG_Baktype_CurStartupEnvRestore, nullptr, nullptr},
    {CFG_BACKUP_TYPE_SAVE_RESTORE, CFG_BAK_MODE_MEMORY, CFG_Baktype_SaveRestoreExtractNext,
     CFG_Baktype_SaveRestoreRestore, CFG_BakFree, CFG_BO_HA_SaveRestoreReverse},
    {CFG_BACKUP_TYPE_UNSAVED, CFG_BAK_MODE_MEMORY, CFG_Baktype_UnsavedExtractNext, CFG_Baktype_UnsavedRestore,
     CFG_BakFree, CFG_BO_HA_UnsavedReverse},
    {CFG_BACKUP_TYPE_CHANGE_RECORD_CB, CFG_BAK_MODE_MEMORY, CFG_Baktype_DiffCkpCbExtractNext,
     CFG_Baktype_DiffCkpCbRestore, CFG_BakFree, CFG_BO_HA_DIffCkpCbReverse},
};

// The last place where CFG_GetBakTypeFuncTbl looks: a type whose data may come in and is passed
// over. Restore and reverse report success and do nothing. There is no extract function, so this
// row can serve for taking data in but not for sending it, and no free function either. Null
// entries also occur in the main table, where CFG_BACKUP_TYPE_CONFIG_FLOW has no reverse and
// CFG_BACKUP_TYPE_TIME_TICK no free, so whoever takes a row must test a function pointer before
// calling it.
const CFG_BAK_TYPE_ROW g_astCfgBakTypeExceptFuncTbl[1] = {
    {CFG_BACKUP_TYPE_IGNORED, CFG_BAK_MODE_MEMORY, nullptr, CFG_Baktype_ExceptDeafultRestore, nullptr,
     CFG_Baktype_ExceptDeafultReverse},
};

namespace
{

// One search serves all three tables. pKey names the member that holds the number of a row, and
// its type is deduced, so event rows and type rows need neither a common base nor a common field
// name. N comes from the array itself, so a table that grows is searched to its end without a
// change here. When two rows carry the same number the first one is found and the second is never
// reached, so a number may stand in a table only once.
template <class Row, size_t N, class Number>
const Row *FindRow(const Row (&astTbl)[N], Number Row::*pKey, uint16_t usNumber)
{
    // The rows are compared one after the other, so they need not be sorted, and the number is not
    // used as an index. The declared size of a table has to match its rows: too small a size does
    // not compile, while spare places are filled with zeros and would answer a search for 0 if no
    // earlier row has that number.
    const Row *pstRow =
        std::find_if(std::begin(astTbl), std::end(astTbl), [&](const Row &stRow) { return stRow.*pKey == usNumber; });
    // The end of the array is not a row and must not be read, so it becomes null. The lookups
    // below take null as the sign to try their next source, or hand it on when there is none.
    return pstRow == std::end(astTbl) ? nullptr : pstRow;
}

} // namespace

// The table here goes first and the product hook is asked only about numbers it lacks, so a
// product can add events but cannot replace one of these. A number that is listed without
// functions, such as CFG_BAKEVT_UNUSED_6, still finds its row and does not reach the hook. Getting
// a row therefore does not mean that there is something to call: CFG_BAKEVT_HELD_ANSWER, for one,
// has no compose function.
const CFG_BAK_EVT_ROW *CFG_GetBakEventFuncTbl(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_EVT_ROW *pstRow = FindRow(g_astCfgBakEvtFuncTbl, &CFG_BAK_EVT_ROW::usBakEvent, usEvent);
    // The answer of the hook is handed on as it is, with no further fallback as there is for
    // types. A caller has to be ready for null, as CFG_IsCanBackupOnBatchStateEvt is.
    return pstRow ? pstRow : CFG_GetBakEventFuncTbl_HOOK(usEvent, pstLocal);
}

// Asks three sources in a fixed order: the main table, the product hook, and the table of types
// that are passed over. The first one that knows the type wins. Types that share an extract
// function still need rows of their own: CFG_BACKUP_TYPE_CREATE_SESSION_V1 and
// CFG_BACKUP_TYPE_CREATE_SESSION_V2 both extract with CFG_Baktype_CreateSessionExtractNext, but
// their data is restored by two different functions. Merging such rows would hand data of one
// layout to the restore of the other.
const CFG_BAK_TYPE_ROW *CFG_GetBakTypeFuncTbl(uint16_t usType, CFG_LOCAL_DATA *pstLocal)
{
    // A match returns at once and the hook is not called, so a product cannot put its own
    // functions in place of those in the main table.
    if (const CFG_BAK_TYPE_ROW *pstRow = FindRow(g_astCfgBakTypeFuncTbl, &CFG_BAK_TYPE_ROW::usBakType, usType))
        return pstRow;
    // The hook comes before the exceptions, so a product row for a type that is otherwise passed
    // over takes precedence. With the order turned round, the data of that type would be dropped
    // although the product has a function for it.
    if (const CFG_BAK_TYPE_ROW *pstRow = CFG_GetBakTypeFuncTbl_HOOK(usType, pstLocal))
        return pstRow;
    // For CFG_BACKUP_TYPE_IGNORED this gives a row whose restore returns CFG_OK. For a type that
    // no source knows it gives null. The two cases are different, and a caller has to keep them
    // apart: the first is to be accepted silently, the second has no functions at all.
    return CFG_GetBakTypeExceptFuncTbl(usType, pstLocal);
}

// Looks in the small table only, so a type of the main table gives null here, just as an unknown
// one does. The local data is not used; with it the signature is the same as that of
// CFG_GetBakTypeFuncTbl.
const CFG_BAK_TYPE_ROW *CFG_GetBakTypeExceptFuncTbl(uint16_t usType, CFG_LOCAL_DATA *)
{
    // The table is searched like the large ones although it has a single row, so another type to
    // be passed over needs only a row and a larger array size, both where the table is declared
    // and here.
    return FindRow(g_astCfgBakTypeExceptFuncTbl, &CFG_BAK_TYPE_ROW::usBakType, usType);
}

// Answers from the second column of the event table. CFG_BAKEVT_CREATE_SESSION has 1 there and
// gives true, CFG_BAKEVT_DELETE_SESSION has 0 and gives false. The lookup includes the hook, so an
// event of the product brings its own flag along. An event that is known nowhere gives false,
// since without a row there is nothing to compose it with.
bool CFG_IsCanBackupOnBatchStateEvt(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(usEvent, pstLocal);
    // The row has to be tested before its flag is read, because the lookup may come back with
    // null. Any flag other than 0 counts as permission.
    return pstRow && pstRow->usCanBakOnBatch;
}

// Free function for handles that are one single block. It does not look inside, so a further block
// or an open select that hangs on the handle would be left behind; a type with such a handle needs
// its own function, like the two that follow. The local data is unused, but the parameter belongs
// to the signature that the type rows demand.
void CFG_BakFree(void *pvData, CFG_LOCAL_DATA *)
{
    // Null is not filtered out before this call; FreeBlock gets the pointer just as it was passed
    // in.
    FreeBlock(pvData);
}

// Frees a CFG_BAK_WALK handle whose walk is a select on a table. The rows of
// CFG_BACKUP_TYPE_RESULT, CFG_BACKUP_TYPE_ALL_CFG_FILES, CFG_BACKUP_TYPE_MIM_VERSION and
// CFG_BACKUP_TYPE_INDEX_FRESH name it, so their extract functions have to keep to this layout:
// pvWalk is null, or a block of its own that begins with the uint32_t id of a running select.
// Because the select is ended here, a backup that is given up in the middle of a table does not
// leave it open.
void CFG_TPC_BatchQueryHandleFree(void *pvData, CFG_LOCAL_DATA *)
{
    // Handles travel as void pointers, so the compiler does not notice when a row names this
    // function for a handle of another layout. The cast is right only as long as the row and its
    // extract function agree.
    auto *pstHandle = static_cast<CFG_BAK_WALK *>(pvData);
    // A null pvWalk means that the walk has not begun or is already over. Then there is no select
    // to end, and only the handle itself remains to be freed.
    if (pstHandle && pstHandle->pvWalk) {
        // Must come before the walk block is freed, because the id of the select is read from the
        // front of that block. The id is passed together with uiDbId, which tells the database, so
        // the handle too has to be intact at this point.
        CMF_TPC_EndSelect(pstHandle->uiDbId, *static_cast<uint32_t *>(pstHandle->pvWalk));
        // The walk goes before the handle, as its address is read from the handle. Freeing the
        // handle alone would lose the block.
        FreeBlock(pstHandle->pvWalk);
    }
    // Stands outside the test so that a handle without a walk is freed as well. A null handle also
    // arrives at this call.
    FreeBlock(pstHandle);
}

// Frees a CFG_BAK_WALK handle whose walk is a plain block, as the rows of
// CFG_BACKUP_TYPE_INDEX_BOOK and CFG_BACKUP_TYPE_INDEX_MNG need it. It cannot be exchanged with
// CFG_TPC_BatchQueryHandleFree: this one would leave a select open, and that one would take the
// first four bytes of an index walk for the id of a select.
void CFG_BakMimLibIndexHandleFree(void *pvData, CFG_LOCAL_DATA *)
{
    // The walk has to go first, since its address is read from the handle and the handle is gone
    // after the next call. At the start or end of a walk pvWalk is null and is passed on like
    // that.
    if (auto *pstHandle = static_cast<CFG_BAK_WALK *>(pvData))
        FreeBlock(pstHandle->pvWalk);
    // Uses pvData because pstHandle exists only inside the if statement; both hold the same
    // address.
    FreeBlock(pvData);
}

// Restore of a type that is passed over. It reports success without reading the data, so neither
// the length nor the pointer matters. Any other result would turn data that is meant to be ignored
// into a failed restore.
uint32_t CFG_Baktype_ExceptDeafultRestore(uint32_t, void *, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

// Partner of the restore above: the payload keeps the byte order it came with, which is enough
// because that restore never reads it. Should the restore begin to use the data, this function has
// to turn the fields first. It takes one more number than the restore does, as the reverse column
// of the type rows has a signature of its own.
uint32_t CFG_Baktype_ExceptDeafultReverse(uint32_t, void *, uint32_t, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}
