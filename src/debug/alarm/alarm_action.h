// Other components raise and clear the component's alarms by an action; and the checks that
// decide about an alarm where its cause arises.
#pragma once
#include "cfg.h"

struct CFG_SAVE_CONTEXT;

inline constexpr uint32_t CFG_ACTION_ALARM_OPERATE = 0x08156193;

#pragma pack(push, 1)
struct CFG_ALARM_OPERATE_REC {
    uint8_t ucFlag; // 0 or 1
    uint8_t ucOper; // CFG_ALARM_RAISE or CFG_ALARM_CLEAR
    uint32_t uiAlarmId;
    uint32_t uiVsId;
    uint32_t uiBoardId;
    uint32_t uiChassisId;
    uint32_t uiErrorKind;
    uint32_t uiAllVs;
};
#pragma pack(pop)
static_assert(sizeof(CFG_ALARM_OPERATE_REC) == 26);

extern "C" {

typedef uint32_t CFG_ALARM_ACTION_FN(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
typedef CFG_ALARM_ACTION_FN *CFG_ALARM_ACTION;
extern const CFG_KEY_ROW<CFG_ALARM_ACTION> g_astAlarmFuncTbl[5];

CFG_ACTION_FN CFG_OnActionCfgAlarmOperate;
CFG_ALARM_ACTION_FN CFG_ActionAlarm_DbmsDeleteBoard;
CFG_ALARM_ACTION_FN CFG_ActionAlarm_DbmsError;
CFG_ALARM_ACTION_FN CFG_ActionAlarm_StartupNotSyn;
CFG_ALARM_ACTION_FN CFG_ActionAlarm_ConfigurationUnsaved;
CFG_ALARM_ACTION_FN CFG_SaveStartupFileClearConfigurationUnsaved;

// A failed save whose cause is the DBMS component; *puiKind says which.
bool CFG_IsNeedReportDbmsError(const CFG_SAVE_CONTEXT *pstSave, uint32_t *puiKind);
uint32_t CFG_DeleteDBRestoreAlarm(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
