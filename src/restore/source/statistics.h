// Counts how often a domain failed to start from the same startup file, in a small file that
// outlives restarts, and decides between an alarm, a reboot and going on.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

#pragma pack(push, 1)
struct CFG_RESTORE_STATISTICS {
    uint32_t uiVrID;
    uint32_t uiResult;       // CFG_RECOVER_RESULT
    char szStartupFile[128]; // the next startup file at the time of writing
    uint32_t uiFileCrc;      // 0: there was none
    QEB_SYSTIME stTime;
    uint32_t uiFailNum;
};
#pragma pack(pop)
static_assert(sizeof(CFG_RESTORE_STATISTICS) == 156 && offsetof(CFG_RESTORE_STATISTICS, uiFileCrc) == 136);
static_assert(offsetof(CFG_RESTORE_STATISTICS, uiFailNum) == 152);

inline constexpr char CFG_STATISTICS_LS_FILE[] = "data/Ls-%u-CfgRestoreStatistics.dat";
inline constexpr char CFG_STATISTICS_VS_FILE[] = "data/Vs-%s-CfgRestoreStatistics.dat";
inline constexpr uint32_t CFG_ALARM_RESTORE_FAILED = 0x0815200A;

inline constexpr uint8_t CFG_RESTART_ON_FAILURE = 1; // bit of the policy ucRestoreReboot

extern "C" {

// szPath: 256 bytes; empty when the virtual system has no name.
uint32_t CFG_ConfigRestoreStatisticsFilePath(uint32_t uiLrID, uint32_t uiVrID, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigRestoreStatisticsRead(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_STATISTICS *pstRec,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigRestoreStatisticsWrite(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult,
                                          CFG_LOCAL_DATA *pstLocal);

// Failures with the startup file that is selected now.
uint32_t CFG_ConfigRestoreFileFailCounter(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Deletes the files of domains that are gone.
uint32_t CFG_ConfigRestoreFileClearIneffect(CFG_LOCAL_DATA *pstLocal);
bool CFG_ConfigRestoreStatisticsFilePathValid(const char *szPath, CFG_LOCAL_DATA *pstLocal);

// After a restore: first the alarm, then the policy with the result of the recover information.
uint32_t CFG_JudgeAndReportAlarmForRestoreFailed(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigRestorePolicyExec(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
void CFG_ReportAlarmForDefText(uint32_t uiLrID, uint32_t uiVrID, const CFG_VR_CTRL_CB *pstVrCb,
                               const CFG_RECOVER_INFO *pstRecover, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportAlarmForRestoreFailed(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// For other components.
uint32_t CFG_ConfigRestoreStatisticsDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
