// The alarms that the component has raised and that are still active. They are reported again
// now and then, and the standby has the same list.
//
// Whoever raises or clears an alarm does so with the alarm service, and then adds or deletes it here.
#pragma once
#include "cfg.h"

// Alarms of the list that no other header names.
inline constexpr uint32_t CFG_ALARM_DBMS_DELETE = 0x08152009;
inline constexpr uint32_t CFG_ALARM_SYNC_FAIL = 0x0815200B;
inline constexpr uint32_t CFG_ALARM_DBMS_ERROR = 0x0815200F;
inline constexpr uint32_t CFG_ALARM_DBMS_PROTECT_NODE = 0x08152011;
inline constexpr uint32_t CFG_ALARM_DBMS_DELETE_BOARD = 0x08152012;
inline constexpr uint32_t CFG_ALARM_APPDATA_NOT_SYNC = 0x08152022;
inline constexpr uint32_t CFG_ALARM_CONFIG_NOT_SYNC = 0x08152025;

struct CFG_ACTIVE_ALARM {
    DLL_NODE stNode;
    uint32_t uiVsId; // 0: of the whole system
    uint32_t uiAlarmId;
    uint16_t usSeverity;
    uint16_t usBoardId;
    uint32_t uiReason;
    uint32_t uiActiveTicks; // long-time ticks since it was reported last
    QEB_SYSTIME stReportTime;
    uint16_t usChassisId;
    uint32_t uiLocId;
    char szAlarmText[256];
};

#pragma pack(push, 1)
// One change on its way to the standby: backup type 61.
struct CFG_ACTIVE_ALARM_BAK {
    uint32_t uiDelete; // 0 add or update
    uint8_t aucReserved4[12];
    uint32_t uiVsId;
    uint32_t uiAlarmId;
    uint16_t usSeverity;
    uint16_t usBoardId;
    uint32_t uiReason;
    uint32_t uiActiveTicks;
    QEB_SYSTIME stReportTime;
    uint16_t usChassisId;
    uint8_t aucReserved50[2];
    uint32_t uiLocId;
    uint8_t aucReserved56[260];
};
#pragma pack(pop)
static_assert(sizeof(CFG_ACTIVE_ALARM_BAK) == 316 && offsetof(CFG_ACTIVE_ALARM_BAK, stReportTime) == 36);

// An alarm of the list as it goes to the standby.
CFG_ACTIVE_ALARM_BAK AlarmRecord(const CFG_ACTIVE_ALARM &stAlarm, bool bDelete);

inline constexpr uint32_t CFG_ALARM_RAISE = 1;
inline constexpr uint32_t CFG_ALARM_CLEAR = 2;
inline constexpr uint32_t CFG_ALARM_SEVERITY = 2;

// A virtual system stops or goes: its alarms end with the alarm service, and leave the list.
void EndAlarmsOfVs(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// The cause that the product wants in the alarms about a standby that differs.
uint32_t NotSyncCause();

extern "C" {

// Reports an alarm of the list once more.
typedef uint32_t CFG_ALARM_REPORT_FN(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm);
typedef CFG_ALARM_REPORT_FN *CFG_ALARM_REPORT;
extern const CFG_KEY_ROW<CFG_ALARM_REPORT> g_astCfgActAlmReportTbl[13];

// The list. Fill a zeroed record first; the list keeps a copy. uiBackup 1: tell the standby.
void CFG_SetActiveAlarmVal(CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiVsId, uint32_t uiReason, uint16_t usBoardId,
                           uint16_t usChassisId, uint32_t uiAlarmId, uint16_t usSeverity);
uint32_t CFG_ActiveAlarmAdd(const CFG_ACTIVE_ALARM *pstAlarm, const QEB_SYSTIME *pstTime, uint32_t uiBackup,
                            CFG_LOCAL_DATA *pstLocal);
CFG_ACTIVE_ALARM *CFG_ActiveAlarmGet(uint32_t uiVsId, uint32_t uiAlarmId, uint16_t usBoardId, uint32_t uiLocId,
                                     uint32_t uiReason, CFG_LOCAL_DATA *pstLocal); // or null
bool CFG_IsActAlarmExist(uint32_t uiAlarmId, CFG_LOCAL_DATA *pstLocal);
// uiAlarmId 0: all of the virtual system. The standby hears of it.
uint32_t CFG_ActiveAlarmDelete(uint32_t uiVsId, uint32_t uiAlarmId, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
bool CFG_AlarmDeleteCondition(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiVsId, uint32_t uiAlarmId, uint32_t uiReason,
                              CFG_LOCAL_DATA *pstLocal);
// uiMode 1: those of the board; 0: those of all others. uiClear 1: with the alarm service, too.
uint32_t CFG_ActiveAlarmDeleteByAlarmIdBoardId(uint32_t uiAlarmId, uint16_t usBoardId, uint32_t uiMode,
                                               uint32_t uiClear, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupActiveAlarmDelete(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActiveAlarmDeleteEndAlarm(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
void CFG_ActiveAlarmListFree(CFG_LOCAL_DATA *pstLocal);

// Every long-time tick, and at once after a switch-over (uiForce 1).
uint32_t CFG_ActiveAlarmTimeroutProc(uint32_t uiTickMs, uint32_t uiForce, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActiveAlarmReportProc(CFG_ACTIVE_ALARM *pstAlarm, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActiveAlarmProcAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActiveAlarmProcWhenBackupGone(CFG_LOCAL_DATA *pstLocal);

// A database is broken (uiKind 0 to 3): the alarm alone, not its place in the list.
uint32_t CFG_ActiveAlarmReportDbmsError(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis,
                                        uint32_t uiBoard, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActiveAlarmReportDbmsErrorEnd(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis,
                                           uint32_t uiBoard, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActAlmReportDbmsError(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis, uint32_t uiBoard,
                                   uint32_t uiVsId, uint32_t uiReporter);
uint32_t CFG_ActAlmReportDbmsErrorEnd(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis, uint32_t uiBoard,
                                      uint32_t uiVsId, uint32_t uiReporter);

// Raises or clears the alarm about application data that differ, as the locations are now.
void CFG_DetectActiveAlarmProc(CFG_LOCAL_DATA *pstLocal);
void CFG_DetectAppDataDiffAlarm(CFG_LOCAL_DATA *pstLocal);

// Rows of the table.
CFG_ALARM_REPORT_FN CFG_BackupFailureActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_DbmsDeleteActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_DBRestoreActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_SyncFailActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_UnsavedActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_DbmsErrorActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_DbmsProtectNodeActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_DbmsDeleteBoardActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_AppDataNotSynActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_ConfigSlaveNotSynActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_StartupNotSynActiveAlarmReport;
CFG_ALARM_REPORT_FN CFG_StartupIntegrityFailAlarmReport;
CFG_ALARM_REPORT_FN CFG_GenerateMiniSystemConfigRecoveryAlarmReport;

} // extern "C"
