// Keeps copies of the configuration on this board, made every so many days at a set time. A
// backup that fails is tried again three times.
#pragma once
#include "cfg.h"
#include "file/domain.h"

inline constexpr uint32_t CFG_AUTOBAK_RETRY_MS = 900000;
inline constexpr uint32_t CFG_AUTOBAK_RETRIES = 3;

#pragma pack(push, 1)
struct CFG_AUTOBAK_LOCAL_REC {
    uint32_t uiVrId;
    uint32_t uiIntervalDays;
    uint8_t ucHour;
    uint8_t ucMinute;
    uint32_t IsEnable;
    uint32_t CpuThreshold; // percent; above it there is no backup
    uint32_t FileNum;
    uint32_t FileSpace; // bytes of all files; 0 no limit
    char FilePostfix[8];
    uint32_t IsChgSave; // 1: only when the configuration has changed
};
#pragma pack(pop)
static_assert(sizeof(CFG_AUTOBAK_LOCAL_REC) == 38 && offsetof(CFG_AUTOBAK_LOCAL_REC, FilePostfix) == 26);

extern "C" {

// The settings: configured, restored, and read again from the running database.
CFG_ATOM_FN CFG_OnAtomClassIsAutoBackupLocal;
uint32_t CFG_AutoBakLoc_Restore(void *pvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBackupLocalSet(const CFG_AUTOBAK_LOCAL_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBackupLocalSetValue(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_AUTOBAK_LOCAL_REC *pstRec,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_AutoBackupLocalSetValue(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_AUTOBAK_LOCAL_REC *pstRec,
                                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_SetAutoBackupLocalVal(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_AutobakLocal_IsOn(CFG_LOCAL_DATA *pstLocal);

// The schedule; it runs on the active board.
CFG_TIMEOUT_FN CFG_AutoBakLoc_Timeout;
CFG_TIMEOUT_FN CFG_AutoBakLoc_DelayTimeout;
uint32_t CFG_AutoBakLoc_OnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_StopTimerOnIssu(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_CalcNextTime(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_UpdateNextTime(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_StartBackupTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_StartDelayTryTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_StopDelayTryTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);

// One backup: the text that names its time (24 bytes), the save, and why it failed.
uint32_t CFG_AutoBakLoc_GetFileTime(char *szTime, CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_Save2Local(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetSaveActionErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_TransInfoCode2String(uint32_t uiReason, char *szText, CFG_LOCAL_DATA *pstLocal);

// The next time at a given hour and minute (two bytes), one period later when that is past; and
// a time moved by whole days, of which a part counts as one.
uint32_t CFG_CalcNextTime(const uint8_t *pucHourMinute, QEB_SYSTIME *pstNext, uint32_t uiPeriodMs,
                          CFG_LOCAL_DATA *pstLocal);
void CFG_NextTimeAddSomeSeconds(QEB_SYSTIME *pstTime, uint32_t uiSeconds);
void CFG_NextTimeDelSomeSeconds(QEB_SYSTIME *pstTime, uint32_t uiSeconds);

} // extern "C"

// Whether a time for which nothing has been done yet lies less than a day back: the clock has gone over it, because
// summer time has begun or somebody has set it. What was due then is due now.
bool IsLeftOutByClock(const QEB_SYSTIME &stDue);
