// Actions that applications ask of the component, and the small ones among them.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

// The classes of g_astAppCfgiActionTbl that have no header of their own subject.
inline constexpr uint32_t CFG_ACTION_SAVE = 0x09BF6171;
inline constexpr uint32_t CFG_ACTION_SET_STARTUP = 0x0815616A;
inline constexpr uint32_t CFG_ACTION_RESET_STARTUP = 0x08156176;
inline constexpr uint32_t CFG_ACTION_ROLLBACK = 0x081560A2;
inline constexpr uint32_t CFG_ACTION_CLEAR_PART = 0x08156180;
inline constexpr uint32_t CFG_ACTION_DELETE_STARTUP = 0x08156182;
inline constexpr uint32_t CFG_ACTION_BAK_RECOVER = 0x08156183;
inline constexpr uint32_t CFG_ACTION_ABORT_TRIAL = 0x08156166;
inline constexpr uint32_t CFG_ACTION_USER_LABEL_CKP = 0x08156203;
inline constexpr uint32_t CFG_ACTION_RECYCLE = 0x08156202;
inline constexpr uint32_t CFG_ACTION_RELOAD_VS = 0x0D336500;
inline constexpr uint32_t CFG_ACTION_ISSU_STATE = 0x09556179;
inline constexpr uint32_t CFG_ACTION_PERF_TRACE = 0x08156175;
inline constexpr uint32_t CFG_ACTION_PERF_TRACE_2 = 0x08156094;
inline constexpr uint32_t CFG_ACTION_PATCH_NOTICE = 0x0D166100;
inline constexpr uint32_t CFG_ACTION_FILE_DOWNLOADED = 0x0815618B;
inline constexpr uint32_t CFG_ACTION_TRACK_SWITCH = 0x0815618E;
inline constexpr uint32_t CFG_ACTION_FLOW_LOG = 0x08156197;
inline constexpr uint32_t CFG_ACTION_EVENT_NOTICE = 0x09BF6174;
inline constexpr uint32_t CFG_ACTION_TEST_SCENE = 0x08156208;
inline constexpr uint32_t CFG_ACTION_DRM_NOTICE = 0x0815620D;
inline constexpr uint32_t CFG_ACTION_CLEAR_ALARM = 0x0D786064;
inline constexpr uint32_t CFG_ACTION_STARTUP_MODE = 0x0815618C;
inline constexpr uint32_t CFG_ACTION_CHECK_MINI_STARTUP = 0x08156003;
inline constexpr uint32_t CFG_ACTION_TRANSLATE = 0x08156009;
inline constexpr uint32_t CFG_ACTION_DEBUG_MODEL = 0x0815600A;
inline constexpr uint32_t CFG_ACTION_FILE_ARRIVED = 0x0815600E;
inline constexpr uint32_t CFG_ACTION_FORBID_AUTO_SAVE = 0x08156011;

#pragma pack(push, 1)
struct CFG_PATCH_NOTICE_REC {
    uint32_t uiOper; // 1 activated, 2 deactivated
};
struct CFG_TRACK_SWITCH_REC {
    uint32_t uiSwitch;
    uint32_t uiKind; // 2 is ignored
};
struct CFG_EVENT_NTF_REC {
    uint8_t ucType;
    uint8_t ucOper;
    uint32_t uiReason;
    uint32_t auiPara[3];
};
struct CFG_DRM_NOTIFY_REC {
    uint32_t uiOper; // 0 load, other: remove
    char szPackage[128];
    char szText[128];
    uint32_t uiRecord;
};
struct CFG_STARTUP_MODE_REC {
    uint32_t uiMode; // 0 "data", 1 "cfg", 2 "mini-system"
};
struct CFG_DEBUG_MODEL_REC {
    uint8_t ucInstall; // 1 install, other: remove
    char szPath[1];    // goes on to the end of the record
};
struct CFG_FILE_SYNC_REC {
    uint32_t uiKind;
    char szPath[256];
    uint32_t uiSize; // expected; 0: do not check
};
struct CFG_FORBID_AUTOSAVE_REC {
    uint32_t uiForbid;
};
struct CFG_DBG_TEST_REC {
    uint32_t uiType;
    uint32_t uiValue;
    char szText[1]; // goes on to the end of the record
};

// A span of time whose configuration changes can be asked for by its index.
struct CFG_CHG_INFO_TIME {
    uint32_t uiVsId;
    char szIndex[64]; // "0" when none was given
    CFG_REC_TIME stStart;
    CFG_REC_TIME stEnd; // all zero: open
};
#pragma pack(pop)
static_assert(sizeof(CFG_EVENT_NTF_REC) == 18 && offsetof(CFG_DRM_NOTIFY_REC, uiRecord) == 260);
static_assert(offsetof(CFG_FILE_SYNC_REC, uiSize) == 260 && sizeof(CFG_CHG_INFO_TIME) == 82);

// In the domain's stCfgChgTimeList.
struct CFG_CHG_INFO_TIME_NODE {
    DLL_NODE stNode;
    CFG_CHG_INFO_TIME stTime;
};
inline constexpr uint32_t CFG_CHG_INFO_TIME_MAX = 5;

extern "C" {

extern const CFG_ACTION_HANDLER_ROW g_astAppCfgiActionTbl[55];

// The result of one exchange of files of an efficient save.
extern uint32_t g_cfgEfficientSaveRet;

CFG_ACTION_FN CFG_ActionPerTraceProc;
CFG_ACTION_FN CFG_ActionQvCfgOptExecProc;
CFG_ACTION_FN CFG_ActionPatchNoticeProc;
CFG_ACTION_FN CFG_OnAtomClassCopyRFile;
CFG_ACTION_FN CFG_DynamicTrackSwitchProc;
CFG_ACTION_FN CFG_OnActionFlowLogAtom;
CFG_ACTION_FN CFG_ActionEventNtfProc;
CFG_ACTION_FN CFG_OnActionCfgDbgTest;
CFG_ACTION_FN CFG_ActionDRMNotify;
CFG_ACTION_FN CFG_ActionDRMNotifyIn;
CFG_ACTION_FN CFG_OnActionClearActiveAlm;
CFG_ACTION_FN CFG_OnActionStartupFileMode;
CFG_ACTION_FN CFG_OnActionSetStartupMini;
CFG_ACTION_FN CFG_OnActionStartCfgTransDb;
CFG_ACTION_FN CFG_OnActionDebugOmModel;
CFG_ACTION_FN CFG_OnActionFileSyncNotify;
CFG_ACTION_FN CFG_OnActionSetChgInfoTime;
CFG_ACTION_FN CFG_OnActionForbidAutoSave;

// Replaces the entry of the same index; the oldest goes when there are CFG_CHG_INFO_TIME_MAX.
uint32_t CFG_AddCfgChgInfoTime(CFG_VR_CTRL_CB *pstVrCb, const CFG_CHG_INFO_TIME *pstTime, CFG_LOCAL_DATA *pstLocal);

// Greater than 0 when A is later, less when it is earlier.
int32_t CFG_CompareDateTime(const CFG_REC_TIME *pstA, const CFG_REC_TIME *pstB);

// The path without what follows the last dot of its file name; szOut has room for 256 bytes.
void CMF_GetDirOrigFileFromFullPath(const char *szPath, char *szOut);

// Places that a patch may replace; they do nothing.
uint32_t CFG_PAT_WillBePatchedFuncWhenPatchActive(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PAT_WillBePatchedFuncWhenPatchDeactive(CFG_LOCAL_DATA *pstLocal);

void CFG_SetPreCommitScene(const CFG_DBG_TEST_REC *pstRec);
void CFG_Eventlog_HighMemoryCausedConfigFail(CFG_LOCAL_DATA *pstLocal);
void CFG_AppTransQvCfgOptExecFree(void *pvData, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
