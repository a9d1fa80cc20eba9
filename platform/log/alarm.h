// Alarms and notifications. Their formats are those of the events in log.h.
#pragma once
#include "platform/log/log.h"

extern "C" {

struct PLT_ALARM {
    uint32_t uiAlarmId, uiVsId, uiSeverity, uiCause, uiCid, uiRaiseNum;
    QEB_SYSTIME stFirst, stLast;
    char szParas[256];
};

// Action 1 raises, 2 clears; raising an active alarm again updates it.
uint32_t SSP_Alarm(uint32_t uiCid, uint32_t uiAction, uint32_t uiSeverity, const QEB_SYSTIME *pstTime,
                   uint32_t uiAlarmId, uint32_t uiCause, uint32_t uiReserved, const char *szFormat, ...);

struct LOG_NOTIFICATION {
    uint32_t auiReserved[4];
};
void LOG_OutputNotificationInit(LOG_NOTIFICATION *pstNtf);
uint32_t LOG_OutputNotificationExt(LOG_NOTIFICATION *pstNtf, uint32_t uiLogId, uint32_t uiVsId, const char *szFormat,
                                   ...);

// For hosts, partners and tests; the parameters match as a part of the alarm's.
uint32_t PLT_AlarmCount(uint32_t uiAlarmId, const char *szParas);
bool PLT_AlarmGet(uint32_t uiIndex, PLT_ALARM *pstOut);

} // extern "C"
