// Records that come in masses go to the mass log in a short form, which is put into words only
// when it is written.
#pragma once
#include "debug/trace/inner_config_trace.h"

inline constexpr uint32_t CFG_LOG_INNER_CONFIG = 0x081510CB;
inline constexpr uint32_t CFG_LOG_INNER_CONFIG_2 = 0x08151104;
inline constexpr uint32_t CFG_LOG_MIM_ERROR = 0x081510C7;
inline constexpr uint32_t CFG_LOG_COMP_MSG = 0x0815107B;
inline constexpr uint32_t CFG_LOG_COMMON_DIAG = 0x08151067;
inline constexpr uint32_t CFG_INNER_LOG_SIZE = 1200;

#pragma pack(push, 1)
struct CFG_MASSLOG_TIME {
    uint8_t ucHour, ucMinute, ucSecond;
    uint8_t ucMillSec; // low eight bits
};
struct CFG_MASSLOG_INNER_CONFIG {
    uint32_t TransNo;
    uint32_t ClassId;
    uint16_t SsnID;
    uint16_t OpCode;
    uint32_t DimRecCnt;
    uint32_t SenderId;
    uint32_t RetCode;
    QEB_SYSTIME RequestTime;
    CFG_MASSLOG_TIME RespondTime;
    CFG_MASSLOG_TIME BeginDealTime;
    CFG_MASSLOG_TIME FinishEditTime;
    uint32_t EcmProcTime;
    uint32_t WaitTime;
};
#pragma pack(pop)
static_assert(sizeof(CFG_MASSLOG_INNER_CONFIG) == 56 && offsetof(CFG_MASSLOG_INNER_CONFIG, RespondTime) == 36);

extern "C" {

void CFG_DBG_MassLog_RegistLogType(CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_MassLog_CacheInnerCfgRec(CFG_LOCAL_DATA *pstLocal, const CFG_INNER_CONFIG_REC *pstRec);
uint32_t CFG_DBG_MassLog_FmtInnerConfigTrace(const void *pvRec, char *szOut, uint32_t uiSize, uint32_t uiHeader);
uint32_t CFG_DBG_MassLog_FmtLockTrace(const void *pvRec, char *szOut, uint32_t uiSize, uint32_t uiHeader);
void CFG_DBG_Insert_CompMsgErr(const DMS_MSG *pstMsg, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// Short lines about inner configuration, gathered while the system starts.
void CFG_Init_InnerCfgLogBuf(CFG_LOCAL_DATA *pstLocal);
void CFG_EncodeAndReportInnerCfgLog(CFG_LOCAL_DATA *pstLocal, const CFG_INNER_CONFIG_REC *pstRec);
void CFG_Log_InnerCfgTrace(CFG_LOCAL_DATA *pstLocal); // writes and frees them

} // extern "C"
