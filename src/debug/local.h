// What diagnostics and alarms keep for the whole component: a member of its local data.
#pragma once
#include "debug/query/information_query.h"

struct CFG_CTRLFLOW_TASK;

struct CFG_DEBUG_LOCAL {
    // Written by alarm/; the list is mirrored.
    DLL_LIST stActiveAlarmList; // CFG_ACTIVE_ALARM
    uint32_t uiAlarmTicks;      // long-time ticks since alarms were last detected

    // Written by trace/mass_log.
    char *pszInnerCfgLog; // CFG_INNER_LOG_SIZE bytes while the system starts

    // Written by alarm/health_record.
    CFG_TIMER stMutexInfoTimer;

    // Queries. Written by query/, the last one by registration.
    CFG_CMF_INFO_QUERY stCmfInfo;
    DLL_LIST stQueryDbList; // CFG_DBG_QUERY_DB_INFO
    void *hGendbg;          // of the generic debug library

    // Packet traces. Written by trace/packet_trace and packet_trace_handle.
    uint32_t uiPktEcmPid;              // whom the reports go on to; 0 until the first one
    DLL_LIST stPktCacheList;           // CFG_PKT_TRC_CACHE_NODE
    CFG_CTRLFLOW_TASK *pstPktFlowTask; // while the ECM takes no more
    CFG_TIMER stPktSessionTimer;
    CFG_TIMER stPktUndoAllTimer;
    uint32_t uiPktUndoAllRuns;
    uint32_t uiPktUndoAllMs;
    uint32_t uiPktUndoAllStart; // seconds since the start
};
