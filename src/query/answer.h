// Answers to queries of applications, as all displays give them.
#pragma once
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "platform/message/query.h"

// An answer without records; the result tells why.
inline uint32_t AnswerNothing(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp)
{
    return CFG_CreateQueryCfgRsp(pstReq, uiResult, uiClassId, 0, 0, nullptr, pstLocal, ppstRsp);
}

// Everything there is: so many records.
template <class T>
uint32_t AnswerRecords(const DMS_MSG *pstReq, uint32_t uiClassId, const T *pstRecs, uint32_t uiNum,
                       CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                       std::source_location at = std::source_location::current())
{
    const uint32_t uiRet =
        CFG_CreateQueryCfgRsp(pstReq, CFG_OK, uiClassId, sizeof(T), uiNum, pstRecs, pstLocal, ppstRsp);
    return uiRet ? Fail(uiRet, "QueryCfgRsp", at) : CFG_OK;
}

inline CFG_REC_TIME RecTime(const CMF_DATETIME &stTime)
{
    return {stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond};
}
