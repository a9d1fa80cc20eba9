// What is watched while it is switched on: messages, sessions, and how long edits take.
#pragma once
#include "platform/log/trace_record.h"

extern "C" {

// The message monitor and the tracking of sessions in one.
struct CMF_MONITOR {
    uint8_t bMsgMonitor; // log every message with CMF_MonitorMsg
    uint8_t ucTrackFlag;
    uint16_t usTrackOpType; // 65535: all
    uint32_t bTrackOn;
    uint32_t uiTrackClassId; // 0: all
};
extern CMF_MONITOR g_stCmfMonitor;

struct CMF_INNER_PERF_TRACE {
    uint32_t uiEnabled, uiThresholdMs, uiActive, uiTransNo, uiClassNum, auiClassId[64];
};
extern CMF_INNER_PERF_TRACE g_stCmfInnerPerfTrace;

// Session tracks: the last 64 sessions with their transactions and objects, while tracking is on.
void TRACK_InsertTransNode(uint16_t usSessionId, uint32_t uiTransNo);
void TRACK_InsertObjNode(uint16_t usSessionId, uint32_t uiTransNo, const void *pstObj);
uint32_t TRACK_FormatSsnList(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                             const uint32_t *puiWords);
void TRACK_FreeSsnList(void);
const char *TRACK_GetOpTypeName(uint32_t uiOpType);

} // extern "C"
