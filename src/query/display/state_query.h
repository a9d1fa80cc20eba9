// Queries of the component's own state by applications, and the table that finds the handler
// of every queried class.
#pragma once
#include <array>

#include "cfg.h"

// Query results beside result codes.
inline constexpr uint32_t CFG_QUERY_RSLT_NO_SETTINGS = 3;

inline constexpr uint32_t CFG_CLASS_FLOW_ID = 0x0815210A;
inline constexpr uint32_t CFG_CLASS_FLOW_ID_MIB = 0x0815212F;
inline constexpr uint32_t CFG_CLASS_SAVE_TIME = 0x08152126;
inline constexpr uint32_t CFG_CLASS_SAVE_TIME_RAW = 0x0815211F;
inline constexpr uint32_t CFG_CLASS_PERF_TRACE = 0x0815210C;
inline constexpr uint32_t CFG_CLASS_PERF_TRACE_2 = 0x08152105;
inline constexpr uint32_t CFG_CLASS_DEBUG_TIME = 0x08152118;
inline constexpr uint32_t CFG_CLASS_RECOVER_INFO = 0x08152125;
inline constexpr uint32_t CFG_CLASS_LOCK_STATE = 0x08152129;
inline constexpr uint32_t CFG_CLASS_RUN_TICKS = 0x08152409;
inline constexpr uint32_t CFG_CLASS_SRV_CHECK = 0x08152070;
inline constexpr uint32_t CFG_CLASS_RISK_INFO = 0x08152002;

#pragma pack(push, 1)
struct CFG_SAVE_TIME_RAW_REC {
    uint8_t aaucTime[2][11]; // automatic, manual: as CFG_QV_SAVE_TIME keeps them
};

// A time of day and a date, in the order in which they are shown.
struct CFG_SHOW_TIME {
    uint8_t ucHour, ucMinute, ucSecond;
    uint16_t usYear;
    uint8_t ucMonth, ucDay;
};

// The last manual (1) and automatic (0) save with their time zones.
struct CFG_SAVE_TIME_DISP_REC {
    char aszZoneName1[2][33];
    CFG_SHOW_TIME stTime0;
    CFG_SHOW_TIME stTime1;
    char cSign1;
    char szOffset1[31]; // "%.2u:%.2u"
    char aszZoneName0[2][33];
    char cSign0;
    char szOffset0[31];
    uint8_t aucReserved[8];
};

// Who holds the configuration lock.
struct CFG_LOCK_DISP_REC {
    uint32_t uiChannelId;
    char szLine[32];
    char szUserName[254];
    char szAddress[254];
    CFG_REC_TIME stLockTime;
    CFG_REC_TIME stLastConfigTime;
    uint16_t usUserLockTime; // seconds; 65535 for a NETCONF session
    uint16_t usSessionId;
    uint16_t usAgentType;
    char szLockTime[36];
    char szLastConfigTime[36];
    uint32_t uiInfoCode;
};

struct CFG_TICK_REC {
    uint32_t uiLastChanged;
    uint32_t uiLastSaved;
    uint32_t uiReserved;
};

struct CFG_SRV_CHECK_REC {
    uint32_t uiChecked;
    uint32_t uiWeak; // 1: a backup server is reached by a protocol without protection
};

struct CFG_PERF_DISP_REC {
    char szName[48];
    uint32_t uiIndex;
    uint32_t uiCount;
    uint64_t aullTime[4];
};
#pragma pack(pop)
static_assert(sizeof(CFG_SAVE_TIME_RAW_REC) == 22 && sizeof(CFG_SAVE_TIME_DISP_REC) == 218);
static_assert(offsetof(CFG_SAVE_TIME_DISP_REC, cSign1) == 80 && offsetof(CFG_SAVE_TIME_DISP_REC, cSign0) == 178);
static_assert(sizeof(CFG_LOCK_DISP_REC) == 640 && offsetof(CFG_LOCK_DISP_REC, stLockTime) == 544);
static_assert(sizeof(CFG_PERF_DISP_REC) == 88);

extern "C" {

extern const CFG_MSG_HANDLER_ROW g_astAppCfgiQueryTbl[46];

// Names of the performance trace points; null for those that only have a number.
inline constexpr size_t CFG_PERF_POINT_NUM = 95;
extern const std::array<const char *, CFG_PERF_POINT_NUM> g_apcCfgPerformDesc;

CFG_MSG_FN CFG_QueryPerTraceProc;
CFG_MSG_FN CFG_QueryCfgChgFlowIDProc;
CFG_MSG_FN CFG_MibGetFlowIDProc;
CFG_MSG_FN CFG_QueryDugPktTimeOutProc;
CFG_MSG_FN CFG_QueryQvSaveTimeProc;
CFG_MSG_FN CFG_QuerySaveTimeProc;
CFG_MSG_FN CFG_QueryBuildrunMsgProc;
CFG_MSG_FN CFG_QueryCfgRecoverInfo;
CFG_MSG_FN CFG_QueryLockProc;
CFG_MSG_FN CFG_QueryCfgTableInfo;
CFG_MSG_FN CFG_QueryQvCfgRunTbl;
CFG_MSG_FN CFG_QueryCfgSrvCheck;
CFG_MSG_FN CFG_QueryCfgRiskInfo;

// One exchange of a query of database tables; pstCond is the request's condition area.
uint32_t CFG_QueryCfgTableInfoProc(DMS_MSG *pstReq, const CMF_ATOM *pstCond, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp);
uint32_t CFG_QueryCfgTableInfoCancel(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);

// *puiFound 1: *ppstRec is the holder, and the caller frees it.
uint32_t CFG_QueryLock(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiFound,
                       CFG_LOCAL_DATA *pstLocal, CFG_LOCK_DISP_REC **ppstRec);
uint32_t CFG_CreateLockQueryData(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCK_DISP_REC **ppstRec,
                                 CFG_LOCAL_DATA *pstLocal);

void CFG_CheckWeakProtocol(CFG_SRV_CHECK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
