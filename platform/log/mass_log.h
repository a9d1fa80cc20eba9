// Mass logs, for records that come too often to be written one by one, and the file log.
#pragma once
#include <cstdint>

extern "C" {

typedef uint32_t (*CMF_MASSLOG_FMT)(const void *pstRec, char *szOut, uint32_t uiSize,
                                    uint32_t uiHeader); // uiHeader 1: column line, no record

// Records cached in a mass log are written when the manager's suppression timer fires, and when the
// manager is destroyed.
void *CMF_MassLog_Mng_Init(uint32_t uiCid, uint32_t uiCompHandle, uint32_t uiTimerEvent, uint32_t uiReserved);
void CMF_MassLog_Mng_Destroy(void *hMassLog);
uint32_t CMF_MassLog_Mng_RegLogType(void *hMassLog, uint32_t uiLogId, uint32_t uiClass, uint32_t uiCapacity,
                                    CMF_MASSLOG_FMT pfnFormat, uint32_t uiFlag);
uint32_t CMF_MassLog_Mng_CacheOneLog(void *hMassLog, uint32_t uiLogId, const void *pstRec, uint32_t uiSize);
void CMF_MassLog_Mng_SuppressTimeOutProc(void *hMassLog, uint32_t uiTimerEvent);
void CMF_MassLogDiagLog(void *hMassLog, uint32_t uiLogId, const char *szFormat, ...);

uint32_t CMF_FileLog_Ready(void *hMassLog, uint32_t uiCompHandle, uint32_t uiTimerName);
void CMF_FileLog(uint32_t uiFileLogId, const char *szFormat, ...);
void CMF_FileLog_Flush(void);
void *CMF_FileLog_GetMng(void);
void CMF_FileLog_SuppressTimeOut(void);
void CMF_FileLog_Destroy(void);

} // extern "C"
