#include "debug/trace/mass_log.h"

#include "debug/trace_record.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/log/mass_log.h"
#include "session/lock/lock_trace.h"

namespace
{

constexpr uint32_t FLUSH_AT = 1001;

constexpr struct {
    uint32_t uiLogId, uiClass, uiCapacity;
    CMF_MASSLOG_FMT pfnFormat;
    uint32_t uiFlag;
} LOG_TYPES[] = {
    {CFG_LOG_INNER_CONFIG, 0, 20000, CFG_DBG_MassLog_FmtInnerConfigTrace, 0},
    {CFG_LOG_LOCK_TRACE, 0, 5000, CFG_DBG_MassLog_FmtLockTrace, 0},
    {CFG_LOG_MIM_ERROR, 0, 5000, MIM_LIB_MassLog_FmtMimLibErrTrace, 1},
    {CFG_LOG_COMP_MSG, 0, 10000, nullptr, 1},
    {CFG_LOG_INNER_CONFIG_2, 2, 20000, CFG_DBG_MassLog_FmtInnerConfigTrace, 0},
    {CFG_LOG_COMMON_DIAG, 3, 500, nullptr, 1},
};

void DebugLine(std::source_location at = std::source_location::current())
{
    CFG_DEBUG("file=[%s] line=[%d]  \r\n", at.file_name(), static_cast<int>(at.line()));
}

CFG_MASSLOG_TIME TimeOfDay(const QEB_SYSTIME &stTime)
{
    return {stTime.ucHour, stTime.ucMinute, stTime.ucSecond, static_cast<uint8_t>(stTime.uiMillSec)};
}

// Appends to the text; what has no room is cut.
template <class... Value> void Append(char *pcLog, const char *szFormat, Value... value)
{
    const size_t ulLen = strnlen(pcLog, CFG_INNER_LOG_SIZE - 1);
    snprintf_truncated_s(pcLog + ulLen, CFG_INNER_LOG_SIZE - ulLen, szFormat, value...);
}

// The mass log's own forms, without leading zeros.
constexpr char TIME_MASS[] = "%04u-%u-%u,%u:%u:%u:%u";
struct TimeOfDayText {
    char szText[16];
    explicit TimeOfDayText(const CFG_MASSLOG_TIME &stTime)
    {
        snprintf(szText, sizeof(szText), "%u:%u:%u:%u", stTime.ucHour, stTime.ucMinute, stTime.ucSecond,
                 stTime.ucMillSec);
    }
};

// Copies a record that may lie unaligned. A header needs none.
template <class Rec>
uint32_t Take(const void *pvRec, const char *szOut, uint32_t uiHeader, Rec &stRec,
              std::source_location at = std::source_location::current())
{
    if (!szOut || (!pvRec && !uiHeader))
        return Fail(CFG_ERR_PARA_NULLPTR, "MassLogFmt", at);
    if (!uiHeader)
        memcpy(&stRec, pvRec, sizeof(stRec));
    return CFG_OK;
}

} // namespace

void CFG_DBG_MassLog_RegistLogType(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->hMassLog)
        return;
    for (const auto &stType : LOG_TYPES)
        Report(CMF_MassLog_Mng_RegLogType(pstLocal->hMassLog, stType.uiLogId, stType.uiClass, stType.uiCapacity,
                                          stType.pfnFormat, stType.uiFlag),
               "RegLogType");
}

void CFG_DBG_MassLog_CacheInnerCfgRec(CFG_LOCAL_DATA *pstLocal, const CFG_INNER_CONFIG_REC *pstRec)
{
    if (!pstLocal || !pstRec || pstRec->DimRecCnt == 0 || !pstLocal->hMassLog)
        return;
    const CFG_MASSLOG_INNER_CONFIG stLog{
        .TransNo = pstRec->TransNo,
        .ClassId = pstRec->ClassId,
        .SsnID = pstRec->SsnID,
        .OpCode = pstRec->OpCode,
        .DimRecCnt = pstRec->DimRecCnt,
        .SenderId = pstRec->SenderId,
        .RetCode = pstRec->RetCode,
        .RequestTime = pstRec->RequestTime,
        .RespondTime = TimeOfDay(pstRec->RespondTime),
        .BeginDealTime = TimeOfDay(pstRec->BeginDealTime),
        .FinishEditTime = TimeOfDay(pstRec->FinishEditTime),
        .EcmProcTime = pstRec->EcmProcTime,
        .WaitTime = pstRec->WaitTime,
    };
    for (uint32_t uiLogId : {CFG_LOG_INNER_CONFIG, CFG_LOG_INNER_CONFIG_2})
        CMF_MassLog_Mng_CacheOneLog(pstLocal->hMassLog, uiLogId, &stLog, sizeof(stLog));
}

uint32_t CFG_DBG_MassLog_FmtInnerConfigTrace(const void *pvRec, char *szOut, uint32_t uiSize, uint32_t uiHeader)
{
    CFG_MASSLOG_INNER_CONFIG stRec{};
    if (uint32_t uiRet = Take(pvRec, szOut, uiHeader, stRec))
        return uiRet;
    if (uiHeader) {
        snprintf_truncated_s(szOut, uiSize, "%s",
                             "Trans,Ssnid,ReqTime,SendId,Opcode,Cid,RspTime,RecCnt,DealTime,EditEndTime,EcmProc(ms),"
                             "WaitTime,Ret");
        return CFG_OK;
    }
    const QEB_SYSTIME stRequest = stRec.RequestTime;
    snprintf_truncated_s(szOut, uiSize, "0x%x,0x%x,%s,0x%x,%u,0x%x,%s,%u,%s,%s,%u,%u,0x%x", stRec.TransNo, stRec.SsnID,
                         TimeText(stRequest, TIME_MASS).szText, stRec.SenderId, stRec.OpCode, stRec.ClassId,
                         TimeOfDayText(stRec.RespondTime).szText, stRec.DimRecCnt,
                         TimeOfDayText(stRec.BeginDealTime).szText, TimeOfDayText(stRec.FinishEditTime).szText,
                         stRec.EcmProcTime, stRec.WaitTime, stRec.RetCode);
    return CFG_OK;
}

uint32_t CFG_DBG_MassLog_FmtLockTrace(const void *pvRec, char *szOut, uint32_t uiSize, uint32_t uiHeader)
{
    CFG_LOCK_TRACE_REC stRec{};
    if (uint32_t uiRet = Take(pvRec, szOut, uiHeader, stRec))
        return uiRet;
    if (uiHeader) {
        snprintf_truncated_s(szOut, uiSize, "%s",
                             "Ssnid,Vsid,LockType,UnlockMode,LockEvt,LockWait,ReLock,ShareNum,ExNum,ExWait,LockTime,"
                             "UnlockTime,");
        return CFG_OK;
    }
    const QEB_SYSTIME stLock = stRec.LockTime, stUnLock = stRec.UnLockTime;
    const bool bHeld = stUnLock.ucMonth == 0;
    snprintf_truncated_s(szOut, uiSize, "%s0x%x,%u,%u,%u,0x%x,%u,%u,%u,%u,%u,%s,%s", bHeld ? "<LockStart> " : "",
                         stRec.SsnID, stRec.VsId, stRec.LockType, stRec.UnLockMode, stRec.LockEvt, stRec.IsLockWait,
                         stRec.IsRelock, stRec.WaitShareNum, stRec.ExclusiveNum, stRec.IsExclusiveWait,
                         TimeText(stLock, TIME_MASS).szText, bHeld ? "--:--" : TimeText(stUnLock, TIME_MASS).szText);
    return CFG_OK;
}

void CFG_DBG_Insert_CompMsgErr(const DMS_MSG *pstMsg, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return DebugLine();
    CMF_MassLogDiagLog(pstLocal->hMassLog, CFG_LOG_COMP_MSG,
                       "InvalidCfgMsg(uiRet=%u,MSG_INTF=%u,SUB_INTF=%u,sendpid=0x%08x, msgType=%u).", uiRet,
                       CFG_CommMsgIntfGet(pstMsg), CFG_CommMsgSubIntfGet(pstMsg), CFG_CommMsgSendIdGet(pstMsg),
                       pstMsg->ucMsgType);
}

// ---- Inner configuration while the system starts

void CFG_Init_InnerCfgLogBuf(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return DebugLine();
    char *&pszLog = pstLocal->stDebug.pszInnerCfgLog;
    if (!pszLog && !(pszLog = NewBlock<char>(pstLocal, CFG_INNER_LOG_SIZE)))
        Fail(1, "AllocFailed");
}

void CFG_EncodeAndReportInnerCfgLog(CFG_LOCAL_DATA *pstLocal, const CFG_INNER_CONFIG_REC *pstRec)
{
    if (!pstLocal || !pstRec || !pstLocal->stDebug.pszInnerCfgLog)
        return DebugLine();
    char *pcLog = pstLocal->stDebug.pszInnerCfgLog;
    const CFG_INNER_CONFIG_REC &stRec = *pstRec;
    if (*pcLog)
        Append(pcLog, "%s", ";");
    Append(pcLog,
           "TransNo=0x%x, Ssn=0x%x, RequestTime=%s, SenderId=0x%x, OpCode=0x%x, ClassId=0x%x, RespondTime=%s, "
           "DimRecCnt=0x%x, BeginDealTime=%s, FinishEditTime=%s, EcmProcTime(ms)=0x%x, RetCode=0x%x, Data=",
           stRec.TransNo, stRec.SsnID, TimeText(stRec.RequestTime).szText, stRec.SenderId, stRec.OpCode, stRec.ClassId,
           TimeText(stRec.RespondTime).szText, stRec.DimRecCnt, TimeText(stRec.BeginDealTime).szText,
           TimeText(stRec.FinishEditTime).szText, stRec.EcmProcTime, stRec.RetCode);
    uint32_t auiData[8]{};
    if (!CFG_IsPassWordTypeByCid(stRec.ClassId, pstLocal))
        memcpy(auiData, stRec.Data, sizeof(auiData));
    for (uint32_t n = 0; n < std::size(auiData); ++n)
        Append(pcLog, n + 1 < std::size(auiData) ? "%08x " : "%08x", auiData[n]);
    if (strlen(pcLog) >= FLUSH_AT)
        CFG_Log_InnerCfgTrace(pstLocal);
}

void CFG_Log_InnerCfgTrace(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !pstLocal->stDebug.pszInnerCfgLog)
        return DebugLine();
    char *&pszLog = pstLocal->stDebug.pszInnerCfgLog;
    if (*pszLog)
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_INNER_CONFIG, "%u%s", 0, pszLog);
    FreeBlock(pszLog);
    pszLog = nullptr;
}
