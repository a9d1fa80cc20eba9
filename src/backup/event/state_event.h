// Small state changes that the standby must know at once; each event appends one record, or a few.
#pragma once
#include "backup/registry.h"

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteCfgFileCompose;       // CFG_BAK_DEL_CFGFILE
CFG_BAK_COMPOSE_FN CFG_Bakevt_NewCfgFileCompose;          // CFG_CFGFILE_REC
CFG_BAK_COMPOSE_FN CFG_Bakevt_SetCfgFileExtraInfoCompose; // none
CFG_BAK_COMPOSE_FN CFG_Bakevt_IssuConfirmCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_VsRestoreCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_BakBldrStartCompose; // none
CFG_BAK_COMPOSE_FN CFG_Bakevt_ConfigPointCompose;  // 16 bytes
CFG_BAK_COMPOSE_FN CFG_Bakevt_BaseConfigPointFlagCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_RDBVerifyInfoCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_ActiveAlarmCompose; // CFG_ACTIVE_ALARM_BAK
CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteConfigDataCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_DeleteConfigDataNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_SaveDatFileCompose;        // none
CFG_BAK_COMPOSE_FN CFG_Bakevt_LoginRiskSavTipFlgCompose; // CFG_BAK_VS_WORD
CFG_BAK_COMPOSE_FN CFG_Bakevt_ConfigFlowList;            // 800 bytes of text
CFG_BAK_COMPOSE_FN CFG_Bakevt_SaveRestoreCompose;        // CFG_SAVE_RESTORE_STATE
CFG_BAK_COMPOSE_FN CFG_Bakevt_UnsavedCompose;            // CFG_UNSAVED_REC

} // extern "C"
