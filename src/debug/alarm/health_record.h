// Health records: failures and limits that operators look for, one text for each. Switches that
// are configured say who may write them.
#pragma once
#include "debug/registration.h"
#include "frame/state/product_hook.h"
#include "platform/log/health.h"

enum CFG_PADS_TYPE : uint32_t {
    CFG_PADS_EDIT_ERROR = 0,
    CFG_PADS_EDIT_MEMORY = 1,
    CFG_PADS_EDIT_ATOM_LIMIT = 2,
    CFG_PADS_EDIT_ATOM_EXCEED = 3,
    CFG_PADS_ROLLBACK_ERROR = 4,
    CFG_PADS_RESTORE_FAIL = 5,
    CFG_PADS_UNZIP_FAIL = 6,
    CFG_PADS_AUTO_SAVE_FAIL = 7,
    CFG_PADS_CONFIG_NOT_SYNC = 8,
    CFG_PADS_STARTUP_NOT_SYNC = 9,
    CFG_PADS_APPDATA_NOT_SYNC = 10,
    CFG_PADS_CONN_CFG = 11, // connections with too much to send again
    CFG_PADS_CONN_ECM = 12,
    CFG_PADS_CONN_DBMS = 13,
    CFG_PADS_CONN_ADM = 14,
    CFG_PADS_CONN_APPCFG_ADM = 15,
    CFG_PADS_CONN_ADM_APPCFG = 16,
};

inline constexpr uint32_t CFG_CLASS_PADS_HEALTH = 0x0815240A;
inline constexpr uint16_t CFG_PADS_ON = 1;
inline constexpr uint16_t CFG_PADS_OFF = 2;
inline constexpr uint32_t CFG_PADS_APP_CLI = 39;
inline constexpr uint32_t CFG_PADS_APP_CFG = 50;

struct CFG_PADS_APP_SWITCH_REC {
    uint32_t uiAppId;
    uint32_t uiSwitch;
};

// What the first type is raised with.
struct CFG_PADS_EDIT_REC {
    uint32_t uiClassId;
    uint32_t uiOper;
    uint32_t uiRet;
};

extern "C" {

extern const CFG_PADS_TYPE_REG_ROW g_astCfgPadsTypeRegTbl[11];
extern const CFG_PADS_TYPE_REG_ROW g_astCocketPadsTypeRegTbl[6];
uint32_t CFG_PADS_RegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);
void CFG_PADS_UnRegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t COCKET_PADS_RegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);
void COCKET_PADS_UnRegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);

// Raised through CMF_InsertPadsInfo; each makes its text.
CFG_DBG_DATA_FN CFG_PADS_InsertOneEditConfigErrRec;   // CFG_PADS_EDIT_REC, -, virtual system
CFG_DBG_DATA_FN CFG_PADS_InsertOneEditMemoryLimitRec; // &used memory
CFG_DBG_DATA_FN CFG_PADS_InsertOneEditAtomLimitRec;   // &atoms, memory of the process and of the board
CFG_DBG_DATA_FN CFG_PADS_InsertOneEditAtomExCeedRec;  // the same
CFG_DBG_DATA_FN CFG_PADS_InsertOneRollBackErrRec;     // &virtual system, result
CFG_DBG_DATA_FN CFG_PADS_InsertOneDBRestoreFailRec;   // &virtual system, CFG_RESTORE_TYPE, CFG_RECOVER_RESULT
CFG_DBG_DATA_FN CFG_PADS_InsertOneUnzipConfigFailRec; // file name, result
CFG_DBG_DATA_FN CFG_PADS_InsertOneAutoSaveFailRec;    // &virtual system, why it began and how it ended
CFG_DBG_DATA_FN CFG_PADS_InsertOneConfigNotSynRec;    // &CFG_MSVERIFY_CODE
CFG_DBG_DATA_FN CFG_PADS_InsertOneStartupNotSynRec;   // &virtual system, CFG_MSVERIFY_CODE
CFG_DBG_DATA_FN CFG_PADS_InsertOneAppDataNotSynRec;
CFG_DBG_DATA_FN COCKET_PADS_InsertOneCfgCocketLimitRec; // a connection, most and present number of resends
CFG_DBG_DATA_FN COCKET_PADS_InsertOneEcmCocketLimitRec;
CFG_DBG_DATA_FN COCKET_PADS_InsertOneDbmsCocketLimitRec;
CFG_DBG_DATA_FN COCKET_PADS_InsertOneAdmCocketLimitRec;
CFG_DBG_DATA_FN COCKET_PADS_InsertOneAppcfgCocketAdmRec;
CFG_DBG_DATA_FN COCKET_PADS_InsertOneAdmCocketAppcfgRec;

CFG_MSG_FN CFG_QueryPadsSmpHealth;

// Switches: from configuration, and after a start.
CFG_ATOM_FN CFG_OnAtomClassIsVPadsSwitch;
CFG_ATOM_FN CFG_OnAtomClassIsVPadsAppSwitch;
CFG_CLASS_RESTORE_FN CFG_RestoreVPadsSwitch;
CFG_CLASS_RESTORE_FN CFG_RestoreVPadsAppSwitch;
uint32_t CFG_PADS_SetPadsSwitch(uint32_t uiSwitch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_SetAppPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_DeleteAppPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_RestoreCLIPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_RestoreCFGPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
