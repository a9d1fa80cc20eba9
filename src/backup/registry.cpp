#include "backup/registry.h"

#include <algorithm>
#include <iterator>

#include "backup/batch.h"
#include "backup/batch_item.h"
#include "backup/batch_standby.h"
#include "backup/checkpoint_event.h"
#include "backup/checkpoint_info_type.h"
#include "backup/commit_event.h"
#include "backup/config_file_type.h"
#include "backup/depository_type.h"
#include "backup/file_object.h"
#include "backup/payload.h"
#include "backup/rdb_type.h"
#include "backup/save_state_type.h"
#include "backup/session_type.h"
#include "backup/standby.h"
#include "backup/startup_file.h"
#include "backup/state_event.h"
#include "backup/system_type.h"
#include "backup/vs_type.h"
#include "frame/failure.h"
#include "frame/product_hook.h"
#include "ha/payload_order.h"
#include "ha/self_healing.h"
#include "ha/smoothing.h"
#include "platform/model/byte_order.h"
#include "platform/model/checkpoint.h"
#include "platform/model/point.h"
#include "restore/index_refresh.h"
#include "session/config_init_all.h"

// Event; whether it may run during a batch backup; compose, effect, notify. The events without
// functions exist, carry nothing and tell nobody.
const CFG_BAK_EVT_ROW g_astCfgBakEvtFuncTbl[63] = {
    {0, 0, CFG_Bakevt_BatchBackupCompose, CFG_Bakevt_BatchBackupEffect, CFG_Bakevt_BatchBackupNotify},
    {1, 1, CFG_Bakevt_CreateSessionCompose, CFG_DefaultEffect, nullptr},
    {2, 0, CFG_Bakevt_DeleteSessionCompose, CFG_DefaultEffect, nullptr},
    {3, 0, CFG_Bakevt_PreCommitCompose, CFG_DefaultEffect, CFG_Bakevt_PreCommitNotify},
    {4, 1, CFG_Bakevt_UpdateSessionTransCompose, CFG_DefaultEffect, nullptr},
    {5, 0, CFG_Bakevt_CreateDepCompose, CFG_DefaultEffect, CFG_Bakevt_CreateDepNotify},
    {6, 0, nullptr, nullptr, nullptr},
    {7, 0, CFG_Bakevt_CommitCDBCompose, CFG_DefaultEffect, CFG_Bakevt_CommitCDBNotify},
    {8, 0, nullptr, nullptr, nullptr},
    {9, 0, nullptr, nullptr, nullptr},
    {10, 0, nullptr, nullptr, nullptr},
    {11, 1, CFG_Bakevt_DeleteCfgFileCompose, CFG_DefaultEffect, nullptr},
    {12, 0, nullptr, nullptr, nullptr},
    {13, 0, CFG_Bakevt_DestroyDepositoryCompose, CFG_DefaultEffect, nullptr},
    {14, 0, CFG_Bakevt_RollbackCompose, CFG_DefaultEffect, CFG_Bakevt_RollbackNotify},
    {15, 1, CFG_Bakevt_NewCfgFileCompose, CFG_DefaultEffect, nullptr},
    {16, 0, CFG_Bakevt_RollbackFinishCompose, CFG_DefaultEffect, CFG_Bakevt_RollbackFinishNotify},
    {17, 0, CFG_Bakevt_DeleteCkpInfoCompose, CFG_DefaultEffect, CFG_Bakevt_DeleteCkpInfoNotify},
    {18, 0, CFG_BakEvt_CommitLabelCompose, CFG_DefaultEffect, CFG_Bakevt_CommitLabelNotify},
    {19, 1, CFG_Bakevt_CreateSysSessionCompose, CFG_DefaultEffect, nullptr},
    {20, 0, CFG_Bakevt_SetCfgFileExtraInfoCompose, CFG_DefaultEffect, nullptr},
    {21, 0, CFG_Bakevt_GetAppdbCreateTempSessionCompose, CFG_DefaultEffect, CFG_Bakevt_GetAppdbCreateTempSessionNotify},
    {22, 0, CFG_Bakevt_GetAppdbDelTmpSsnCompose, CFG_DefaultEffect, nullptr},
    {23, 0, CFG_Bakevt_IssuConfirmCompose, CFG_DefaultEffect, nullptr},
    {24, 1, CFG_Bakevt_VsRestoreCompose, CFG_DefaultEffect, nullptr},
    {25, 0, CFG_Bakevt_VsRestoreCkpCompose, CFG_DefaultEffect, CFG_Bakevt_VsRestoreCkpNotify},
    {26, 0, CFG_Bakevt_UpdateCkpInfoCompose, CFG_DefaultEffect, CFG_Bakevt_UpdateCkpInfoNotify},
    {27, 0, CFG_Bakevt_ClearCkpAllCompose, CFG_DefaultEffect, nullptr},
    {28, 0, CFG_Bakevt_ClearCfgSavCkpFinishCompose, CFG_DefaultEffect, CFG_Bakevt_ClearCfgSavCkpFinishNotify},
    {29, 1, CFG_Bakevt_CpuLimitCompose, CFG_DefaultEffect, CFG_Bakevt_CpuLimitNotify},
    {30, 0, CFG_Bakevt_CkpSwCompose, CFG_DefaultEffect, nullptr},
    {31, 0, CFG_Bakevt_BakBldrStartCompose, CFG_DefaultEffect, nullptr},
    {32, 0, CFG_Bakevt_ConfigPointCompose, CFG_DefaultEffect, nullptr},
    {33, 0, CFG_Bakevt_BaseConfigPointFlagCompose, CFG_DefaultEffect, nullptr},
    {34, 0, CFG_Bakevt_RDBVerifyInfoCompose, CFG_DefaultEffect, nullptr},
    {35, 1, CFG_Bakevt_ActiveAlarmCompose, CFG_DefaultEffect, nullptr},
    {36, 0, CFG_Bakevt_DeleteConfigDataCompose, CFG_DefaultEffect, CFG_Bakevt_DeleteConfigDataNotify},
    {37, 0, CFG_Bakevt_SaveDatFileCompose, CFG_DefaultEffect, nullptr},
    {38, 0, CFG_Bakevt_LoginRiskSavTipFlgCompose, CFG_DefaultEffect, nullptr},
    {39, 1, CFG_Bakevt_SmoothCompose, CFG_DefaultEffect, CFG_Bakevt_SmoothNotify},
    {40, 0, CFG_Bakevt_ConfigFlowList, CFG_DefaultEffect, nullptr},
    {41, 0, CFG_Bakevt_ConfigInitAllCompose, CFG_DefaultEffect, CFG_Bakevt_ConfigInitAllNotify},
    {42, 0, CFG_Bakevt_IssuStateCompose, CFG_DefaultEffect, nullptr},
    {43, 0, CFG_Bakevt_DepStartInfoCompose, CFG_DefaultEffect, CFG_Bakevt_DepStartInfoNotify},
    {44, 0, CFG_Bakevt_CfgBackupFileNodeCompose, CFG_DefaultEffect, nullptr},
    {45, 0, CFG_Bakevt_UpdateCycleCkpInfoCompose, CFG_DefaultEffect, nullptr},
    {46, 0, CFG_Bakevt_DeleteCycleCkpFileCompose, CFG_DefaultEffect, CFG_Bakevt_DeleteCkpInfoNotify},
    {47, 0, CFG_Bakevt_CycleCkpCbCompose, CFG_DefaultEffect, nullptr},
    {48, 0, CFG_Bakevt_ResetVsCompose, CFG_DefaultEffect, nullptr},
    {50, 0, CFG_Bakevt_TestrunHandleCompose, CFG_DefaultEffect, nullptr},
    {51, 1, CFG_Bakevt_ClearIfCfgRsltCompose, CFG_DefaultEffect, nullptr},
    {52, 0, CFG_Bakevt_ConfigTimeTickCompose, CFG_DefaultEffect, nullptr},
    {53, 0, CFG_Bakevt_BakMaxVsysIdCompose, CFG_DefaultEffect, nullptr},
    {54, 0, CFG_Bakevt_BakUpdateSessionStateCompose, CFG_DefaultEffect, nullptr},
    {55, 0, CFG_Bakevt_DelBackupFileCompose, CFG_DefaultEffect, nullptr},
    {56, 0, CFG_Bakevt_BakUpdateUserSessionCompose, CFG_DefaultEffect, nullptr},
    {57, 0, CFG_Bakevt_BakStartupModeCompose, CFG_DefaultEffect, nullptr},
    {58, 0, CFG_Bakevt_BakMsSelfHealingData, CFG_DefaultEffect, CFG_Bakevt_BackUpRecoveryNotify},
    {59, 1, CFG_Bakevt_CurStartupEnvCompose, CFG_DefaultEffect, nullptr},
    {60, 1, CFG_Bakevt_SaveRestoreCompose, CFG_DefaultEffect, nullptr},
    {61, 1, CFG_Bakevt_UnsavedCompose, CFG_DefaultEffect, nullptr},
    {62, 0, CFG_Bakevt_DiffCkpCbCompose, CFG_DefaultEffect, nullptr},
    {63, 0, CFG_Bakevt_DiffCkpFileCompose, CFG_DefaultEffect, nullptr},
};

// Type, mode; extract, restore, free, reverse.
const CFG_BAK_TYPE_ROW g_astCfgBakTypeFuncTbl[104] = {
    {0, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext, CFG_Baktype_CreateSessionRestoreFromYqB250Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {1, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteSessionExtractNext, CFG_Baktype_DeleteSessionRestore, nullptr,
     CFG_BO_HA_DeleteSessionReverse},
    {2, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext, CFG_Baktype_CreateAllUsrSsnRestoreFromYqB260Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {3, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestoreFromYqB250Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {4, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {5, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateDepDBExtractNext, CFG_Baktype_CreateDepDBRestore, CFG_BakFree,
     CFG_BO_HA_CreateDepDbReverse},
    {6, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateRsltExtractNext, CFG_Baktype_CreateRsltRestore,
     CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateRsltReverse},
    {7, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAtomExtractNext, CFG_Baktype_CreateAtomRestore, CFG_BakFree,
     CFG_BO_HA_DimAtomDataReverse},
    {8, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexBookExtractNext, CFG_Baktype_CreateIndexBookRestore,
     CFG_BakMimLibIndexHandleFree, CFG_BO_HA_CreateIndexBookReverse},
    {9, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexMngExtractNext, CFG_Baktype_CreateIndexMngRestore,
     CFG_BakMimLibIndexHandleFree, CFG_BO_HA_CreateIndexMngReverse},
    {10, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateMasterAtomExtractNext, CFG_Baktype_UpdateMasterAtomRestore, CFG_BakFree,
     CFG_BO_HA_UpdateMasterAtomReverse},
    {11, CFG_BAK_MODE_MEMORY, CFG_Baktype_DestroyDepExtractNext, CFG_Baktype_DestroyDepRestore, CFG_BakFree,
     CFG_BO_HA_DestroyDepReverse},
    {12, CFG_BAK_MODE_FILE, CFG_Baktype_RestoreRdbExtractNext, CFG_Baktype_RestoreRdbRestore, CFG_RestoreRdbBakFree,
     CFG_BO_HA_BakRDBReverse},
    {13, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_Baktype_CopyStartupFileRestore, CFG_CopyFileBakFree,
     CFG_BO_HA_BakStartupFileReverse},
    {14, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_Baktype_CopyFileRestore, CFG_CopyFileBakFree,
     CFG_BO_HA_BakCommFileReverse},
    {15, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCfgFileExtractNext, CFG_Baktype_DeleteCfgFileRestore, CFG_BakFree,
     CFG_BO_HA_DeleteCfgFileReverse},
    {16, CFG_BAK_MODE_MEMORY, CFG_Baktype_SyncTmpTblDataExtractNext, CFG_Baktype_SyncTmpTblDataRestore, CFG_BakFree,
     CFG_BO_HA_SyncTmpTblDataReverse},
    {17, CFG_BAK_MODE_MEMORY, CFG_Baktype_NextStartupExtractNext, CFG_Baktype_NextStartupRestore, nullptr,
     CFG_BO_HA_SetNextStartupReverse},
    {18, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurStartupExtractNext, CFG_Baktype_CurStartupRestore, nullptr,
     CFG_BO_HA_SetCurStartupReverse},
    {19, CFG_BAK_MODE_MEMORY, CFG_Baktype_RestoreOpVRListExtractNext, CFG_Baktype_RestoreOpVRListRestore, CFG_BakFree,
     CFG_BO_HA_RestoreOpVrListReverse},
    {20, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurPafExtractNext, CFG_Baktype_CurPafRestore, nullptr,
     CFG_BO_HA_IgnoreReverse},
    {21, CFG_BAK_MODE_MEMORY, CFG_Baktype_NextPafExtractNext, CFG_Baktype_NextPafRestore, nullptr,
     CFG_BO_HA_IgnoreReverse},
    {22, CFG_BAK_MODE_MEMORY, CFG_Baktype_NewCfgFileExtractNext, CFG_Baktype_NewCfgFileRestore, CFG_BakFree,
     CFG_BO_HA_NewCfgFileReverse},
    {23, CFG_BAK_MODE_MEMORY, CFG_Baktype_AllCfgFileExtractNext, CFG_Baktype_AllCfgFileRestore,
     CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_AllCfgFileReverse},
    {24, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigIdExtractNext, CFG_Baktype_ConfigIdRestore, nullptr,
     CFG_BO_HA_ConfigIDReverse},
    {25, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCheckPointExtractNext, CFG_Baktype_DeleteCheckPointRestore, CFG_BakFree,
     CFG_BO_HA_DelCkpReverse},
    {26, CFG_BAK_MODE_MEMORY, CFG_Baktype_RollbackHandleExtractNext, CFG_Baktype_RollbackHandleRestore, CFG_BakFree,
     CFG_BO_HA_RollbackHandleReverse},
    {27, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {28, CFG_BAK_MODE_MEMORY, CFG_Baktype_GlobalMasterAtomExtractNext, CFG_Baktype_GlobalMasterAtomRestore, CFG_BakFree,
     CFG_BO_HA_GlobalMasterAtomReverse},
    {29, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteSycObjExtractNext, CFG_Baktype_DeleteSycObjRestore, nullptr,
     CFG_BO_HA_DeleteSycObjIDReverse},
    {30, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSycIdExtractNext, CFG_Baktype_CreateSycIdRestore, nullptr,
     CFG_BO_HA_CreateSycObjIDReverse},
    {31, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSycObjExtractNext, CFG_Baktype_CreateSycObjRestore, CFG_BakFree,
     CFG_BO_HA_CreateSycObjReverse},
    {32, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateBuildrunVrExtractNext, CFG_Baktype_UpdateBuildrunVrRestore, CFG_BakFree,
     CFG_BO_HA_UpdateBuildrunVrReverse},
    {33, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateBuildrunInstExtractNext, CFG_Baktype_UpdateBuildrunInstRestore,
     CFG_BakFree, CFG_BO_HA_UpdateBuildrunVrInstReverse},
    {34, CFG_BAK_MODE_MEMORY, CFG_Baktype_SetCfgFileExtraInfoExtractNext,
     CFG_Baktype_SetCfgFileExtraInfoRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {35, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext, CFG_Baktype_CreateTempSsnRestoreFromYqB260Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {36, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelTempSsnExtractNext, CFG_Baktype_DelTempSsnRestore, nullptr,
     CFG_BO_HA_DelTmpSessionReverse},
    {37, CFG_BAK_MODE_MEMORY, CFG_Baktype_EditVsExtractNext, CFG_Baktype_EditVsRestore, CFG_BakFree,
     CFG_BO_HA_EditVsReverse},
    {38, CFG_BAK_MODE_MEMORY, CFG_Baktype_TestrunHandleExtractNext, CFG_Baktype_TestrunHandleRestore, CFG_BakFree,
     CFG_BO_HA_TestRunHandleReverse},
    {39, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext, CFG_Baktype_CreateSessionRestoreFromYqB260Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {40, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext,
     CFG_Baktype_UpdateSessionStateRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {41, CFG_BAK_MODE_MEMORY, CFG_Baktype_ClearCkpAllExtractNext, CFG_Baktype_ClearCkpAllRestore, nullptr,
     CFG_BO_HA_ClearCkpReverse},
    {42, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext,
     CFG_Baktype_UpdateSessionTransRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {43, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext,
     CFG_BakType_UpdateSessionRecRestoreFromYqB260Data, nullptr, CFG_BO_HA_IgnoreReverse},
    {44, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext, CFG_Baktype_CreateTempSsnRestoreFromYqB260Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {45, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext, CFG_Baktype_CreateAllUsrSsnRestoreFromYqB260Data,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {46, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext, CFG_Baktype_CreateSessionRestore, nullptr,
     CFG_BO_HA_CreateSessionReverse_New},
    {47, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext, CFG_Baktype_UpdateSessionStateRestore, nullptr,
     CFG_BO_HA_UpdateSessionStateReverse_New},
    {48, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext, CFG_Baktype_UpdateSessionTransRestore, nullptr,
     CFG_BO_HA_UpdateSessionTransReverse_New},
    {49, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext, CFG_BakType_UpdateSessionRecRestore, nullptr,
     CFG_BO_HA_UpdateSessionRecReverse_New},
    {50, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext, CFG_Baktype_CreateTempSsnRestore, nullptr,
     CFG_BO_HA_CreateSessionReverse_New},
    {51, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext, CFG_Baktype_CreateAllUsrSsnRestore, CFG_BakFree,
     CFG_BO_HA_CreateAllUserSessionReverse_New},
    {52, CFG_BAK_MODE_MEMORY, CFG_Baktype_SetCfgFileExtraInfoExtractNext, CFG_Baktype_SetCfgFileExtraInfoRestore,
     nullptr, CFG_BO_HA_SetCfgFileExtraInfoFromYqB280DataReverse},
    {53, CFG_BAK_MODE_FILE, CFG_Baktype_ConfigReplaceExtractNext, CFG_Baktype_ConfigReplaceRestore, CFG_CopyFileBakFree,
     CFG_BO_HA_BakReplaceFileReverse},
    {54, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelReplaceFileExtractNext, CFG_Baktype_DelReplaceFileRestore, CFG_BakFree,
     CFG_BO_HA_DelReplaceFileReverse},
    {55, CFG_BAK_MODE_MEMORY, CFG_Baktype_CpuLimitExtractNext, CFG_Baktype_CpuLimitRestore, CFG_BakFree,
     CFG_BO_HA_BakCpuLimitReverse},
    {56, CFG_BAK_MODE_MEMORY, CFG_Baktype_CkpSwExtractNext, CFG_Baktype_CkpSwRestore, CFG_BakFree,
     CFG_BO_HA_CkpSwReverse},
    {57, CFG_BAK_MODE_MEMORY, CFG_Baktype_BakBldrStartExtractNext, CFG_Baktype_BakBldrStartRestore, CFG_BakFree,
     CFG_BO_HA_IgnoreReverse},
    {58, CFG_BAK_MODE_MEMORY, CMF_DBDiff_BackupExtractNext, CMF_DBDiff_RealBackupRestore, CFG_BakFree,
     MIM_BO_HA_ConfigPointReverse},
    {59, CFG_BAK_MODE_MEMORY, CFG_Baktype_BaseConfigPointFlagExtractNext, CFG_Baktype_BaseConfigPointFlagRestore,
     nullptr, CFG_BO_HA_IgnoreReverse},
    {60, CFG_BAK_MODE_MEMORY, CFG_Baktype_RdbVerifyInfoExtractNext, CFG_Baktype_RdbVerifyInfoRestore, nullptr,
     CFG_BO_HA_RdbVerifyInfoReverse},
    {61, CFG_BAK_MODE_MEMORY, CFG_Baktype_ActiveAlarmExtractNext, CFG_Baktype_ActiveAlarmRestore, CFG_BakFree,
     CFG_BO_HA_ActiveAlarmReverse},
    {62, CFG_BAK_MODE_MEMORY, CFG_Baktype_DbStateExtractNext, CFG_Baktype_DbStateRestore, CFG_BakFree,
     CFG_BO_HA_DbStateReverse},
    {63, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateSessionExtractNext, CFG_Baktype_CreateSessionRestore, nullptr,
     CFG_BO_HA_CreateSessionReverse_New},
    {64, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionStateExtractNext, CFG_Baktype_UpdateSessionStateRestore, nullptr,
     CFG_BO_HA_UpdateSessionStateReverse_New},
    {65, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateSessionTransExtractNext, CFG_Baktype_UpdateSessionTransRestore, nullptr,
     CFG_BO_HA_UpdateSessionTransReverse_New},
    {66, CFG_BAK_MODE_MEMORY, CFG_BakType_UpdateSessionRecExtractNext, CFG_BakType_UpdateSessionRecRestore, nullptr,
     CFG_BO_HA_UpdateSessionRecReverse_New},
    {67, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateTempSsnExtractNext, CFG_Baktype_CreateTempSsnRestore, nullptr,
     CFG_BO_HA_CreateSessionReverse_New},
    {68, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateAllUsrSsnExtractNext, CFG_Baktype_CreateAllUsrSsnRestore, CFG_BakFree,
     CFG_BO_HA_CreateAllUserSessionReverse_New},
    {69, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsRecoverRsltExtractNext, CFG_Baktype_VsRecoverRsltRestore, CFG_BakFree,
     CFG_BO_HA_VsRecoverRsltReverse},
    {70, CFG_BAK_MODE_MEMORY, CFG_Baktype_LastSaveConfigIdExtractNext, CFG_Baktype_LastSaveConfigIdRestore, nullptr,
     CFG_BO_HA_LastSaveConfigIDReverse},
    {71, CFG_BAK_MODE_MEMORY, CFG_Baktype_DcnProtectStateExtractNext, CFG_Baktype_DcnProtectStateRestore, nullptr,
     CFG_BO_HA_DcnProtectReverse},
    {72, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsLoginRiskSavTipsFlgExtractNext, CFG_Baktype_VsLoginRiskSavTipsFlgRestore,
     CFG_BakFree, CFG_BO_HA_VsLoginRiskSavTipsFlgReverse},
    {73, CFG_BAK_MODE_MEMORY, CFG_Baktype_SmoothStatusExtractNext, CFG_Baktype_SmoothStatusRestore, nullptr,
     CFG_BO_HA_SmoothStatusBakReverse},
    {74, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigFlowExtractNext, CFG_Baktype_ConfigFlowRestore, CFG_BakFree, nullptr},
    {75, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigInitAllExtractNext, CFG_Baktype_ConfigInitAllRestore, CFG_BakFree,
     CFG_BO_HA_ConfigInitAllBakReverse},
    {76, CFG_BAK_MODE_MEMORY, CFG_Baktype_IssuStateExtractNext, CFG_Baktype_IssuStateRestore, CFG_BakFree,
     CFG_BO_HA_IssuStateReverse},
    {77, CFG_BAK_MODE_MEMORY, CFG_Baktype_DepStartInfoExtractNext, CFG_Baktype_DepStartInfoRestore, CFG_BakFree,
     CFG_Baktype_DepStartInfoBakReverse},
    {78, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_Baktype_CopyFileRestoreStandby, CFG_CopyFileBakFree,
     CFG_BO_HA_BakStartupFileReverse},
    {79, CFG_BAK_MODE_MEMORY, CFG_Baktype_BackupFileNodeNext, CFG_Baktype_BackupFileNodeRestore, CFG_BakFree, nullptr},
    {80, CFG_BAK_MODE_MEMORY, CFG_Baktype_VrCheckPointInfoNext, CFG_Baktype_VrCheckPointInfoRestore,
     CFG_Baktype_VrCheckPointInfoBakFree, CFG_BO_HA_VrCheckPointInfoReverse},
    {81, CFG_BAK_MODE_MEMORY, CFG_Baktype_DeleteCycleCkpExtractNext, CFG_Baktype_DeleteCycleCkpRestore, CFG_BakFree,
     CFG_BO_HA_DelCycleCkpReverse},
    {82, CFG_BAK_MODE_MEMORY, CFG_Baktype_CycleCkpCbExtractNext, CFG_Baktype_CycleCkpCbRestore, CFG_BakFree,
     CFG_BO_HA_CycleCkpCbReverse},
    {83, CFG_BAK_MODE_MEMORY, CFG_Baktype_VsResetExtractNext, CFG_Baktype_VsResetRestore, CFG_BakFree,
     CFG_BO_HA_VsResetReverse},
    {85, CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_DBDiff_BatchBackupRestore, CFG_CopyFileBakFree,
     CFG_BO_HA_BakStartupFileReverse},
    {86, CFG_BAK_MODE_MEMORY, CFG_Baktype_PubDimNoExtractNext, CFG_Baktype_PubDimNoRestore, CFG_BakFree,
     CFG_BO_HA_ReversePubDimNoRecData},
    {87, CFG_BAK_MODE_MEMORY, CMF_Baktype_CkpMngInfoNext, CMF_Baktype_CkpMngInfoRestore, CMF_Baktype_CkpMngInfoBakFree,
     CFG_BO_HA_CkpMngInfoReverse},
    {88, CFG_BAK_MODE_MEMORY, CFG_Baktype_UserNameLockExtractNext, CFG_Baktype_UserNameLockRestore, CFG_BakFree,
     CFG_BO_HA_VsUserNameLockReverse},
    {89, CFG_BAK_MODE_MEMORY, CMF_DBDiff_FileExtraExtractNext, CMF_DBDiff_FileExtraRestore, CFG_BakFree,
     MIM_BO_HA_FileExtraReverse},
    {90, CFG_BAK_MODE_MEMORY, CFG_Baktype_ClearIfCfgRsltExtractNext, CFG_Baktype_ClearIfCfgRsltRestore, CFG_BakFree,
     CFG_BO_HA_ClearIfCfgRsltReverse},
    {91, CFG_BAK_MODE_MEMORY, CFG_Baktype_ConfigTimeTickExtractNext, CFG_Baktype_ConfigTimeTickRestore, nullptr,
     CFG_BO_HA_ConfigTimeTickReverse},
    {92, CFG_BAK_MODE_MEMORY, CFG_Baktype_MaxVsysidExtractNext, CFG_Baktype_MaxVsysidRestore, CFG_BakFree,
     CFG_BO_HA_MaxVsysidReverse},
    {93, CFG_BAK_MODE_MEMORY, CFG_Baktype_StartupModeExtractNext, CFG_Baktype_StartupModeRestore, nullptr,
     CFG_BO_HA_IgnoreReverse},
    {94, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateMimVersionExtractNext, CFG_Baktype_CreateMimVersionRestore,
     CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateMimVersionReverse},
    {95, CFG_BAK_MODE_MEMORY, CFG_Baktype_CreateIndexFreshExtractNext, CFG_Baktype_CreateIndexFreshRestore,
     CFG_TPC_BatchQueryHandleFree, CFG_BO_HA_CreateIndexFreshReverse},
    {96, CFG_BAK_MODE_MEMORY, CFG_Baktype_DelBackupFileNext, CFG_Baktype_DelBackupFileRestore, CFG_BakFree, nullptr},
    {97, CFG_BAK_MODE_MEMORY, CFG_Baktype_UpdateUserSessionExtractNext, CFG_Baktype_UpdateUserSessionRestore, nullptr,
     CFG_BO_HA_UpdateUserSession},
    {98, CFG_BAK_MODE_MEMORY, CFG_Baktype_FinalRestoreTypeExtractNext, CFG_Baktype_FinalRestoreTypeRestore, nullptr,
     CFG_BO_HA_FinalRestoreTypeReverse},
    {99, CFG_BAK_MODE_MEMORY, CFG_Baktype_UserConfigRecordExtractNext, CFG_Baktype_UserConfigRecordRestore, nullptr,
     CFG_BO_HA_UserConfigRecordReverse},
    {100, CFG_BAK_MODE_MEMORY, CFG_Baktype_GlobalMasterAtomExtractNext, CFG_Baktype_MasterAtomRestore, CFG_BakFree,
     nullptr},
    {101, CFG_BAK_MODE_MEMORY, CFG_Baktype_CurStartupEnvExtract, CFG_Baktype_CurStartupEnvRestore, nullptr, nullptr},
    {102, CFG_BAK_MODE_MEMORY, CFG_Baktype_SaveRestoreExtractNext, CFG_Baktype_SaveRestoreRestore, CFG_BakFree,
     CFG_BO_HA_SaveRestoreReverse},
    {103, CFG_BAK_MODE_MEMORY, CFG_Baktype_UnsavedExtractNext, CFG_Baktype_UnsavedRestore, CFG_BakFree,
     CFG_BO_HA_UnsavedReverse},
    {104, CFG_BAK_MODE_MEMORY, CFG_Baktype_DiffCkpCbExtractNext, CFG_Baktype_DiffCkpCbRestore, CFG_BakFree,
     CFG_BO_HA_DIffCkpCbReverse},
};

const CFG_BAK_TYPE_ROW g_astCfgBakTypeExceptFuncTbl[1] = {
    {CFG_BAK_TYPE_IGNORED, CFG_BAK_MODE_MEMORY, nullptr, CFG_Baktype_ExceptDeafultRestore, nullptr,
     CFG_Baktype_ExceptDeafultReverse},
};

namespace
{

template <class Row, size_t N, class Number>
const Row *FindRow(const Row (&astTbl)[N], Number Row::*pKey, uint16_t usNumber)
{
    const Row *pstRow =
        std::find_if(std::begin(astTbl), std::end(astTbl), [&](const Row &stRow) { return stRow.*pKey == usNumber; });
    return pstRow == std::end(astTbl) ? nullptr : pstRow;
}

} // namespace

const CFG_BAK_EVT_ROW *CFG_GetBakEventFuncTbl(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_EVT_ROW *pstRow = FindRow(g_astCfgBakEvtFuncTbl, &CFG_BAK_EVT_ROW::usBakEvent, usEvent);
    return pstRow ? pstRow : CFG_GetBakEventFuncTbl_HOOK(usEvent, pstLocal);
}

const CFG_BAK_TYPE_ROW *CFG_GetBakTypeFuncTbl(uint16_t usType, CFG_LOCAL_DATA *pstLocal)
{
    if (const CFG_BAK_TYPE_ROW *pstRow = FindRow(g_astCfgBakTypeFuncTbl, &CFG_BAK_TYPE_ROW::usBakType, usType))
        return pstRow;
    if (const CFG_BAK_TYPE_ROW *pstRow = CFG_GetBakTypeFuncTbl_HOOK(usType, pstLocal))
        return pstRow;
    return CFG_GetBakTypeExceptFuncTbl(usType, pstLocal);
}

const CFG_BAK_TYPE_ROW *CFG_GetBakTypeExceptFuncTbl(uint16_t usType, CFG_LOCAL_DATA *)
{
    return FindRow(g_astCfgBakTypeExceptFuncTbl, &CFG_BAK_TYPE_ROW::usBakType, usType);
}

bool CFG_IsCanBackupOnBatchStateEvt(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(usEvent, pstLocal);
    return pstRow && pstRow->usCanBakOnBatch;
}

void CFG_BakFree(void *pvData, CFG_LOCAL_DATA *)
{
    FreeBlock(pvData);
}

void CFG_TPC_BatchQueryHandleFree(void *pvData, CFG_LOCAL_DATA *)
{
    auto *pstHandle = static_cast<CFG_BAK_WALK *>(pvData);
    if (pstHandle && pstHandle->pvWalk) {
        CMF_TPC_EndSelect(pstHandle->uiDbId, *static_cast<uint32_t *>(pstHandle->pvWalk));
        FreeBlock(pstHandle->pvWalk);
    }
    FreeBlock(pstHandle);
}

void CFG_BakMimLibIndexHandleFree(void *pvData, CFG_LOCAL_DATA *)
{
    if (auto *pstHandle = static_cast<CFG_BAK_WALK *>(pvData))
        FreeBlock(pstHandle->pvWalk);
    FreeBlock(pvData);
}

uint32_t CFG_Baktype_ExceptDeafultRestore(uint32_t, void *, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

uint32_t CFG_Baktype_ExceptDeafultReverse(uint32_t, void *, uint32_t, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}
