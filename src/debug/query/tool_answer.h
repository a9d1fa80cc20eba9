// Answers to a tool's debug queries, which are filled record by record and may come in parts.
#pragma once
#include "frame/failure.h"
#include "frame/message/message.h"

// Conditions that name a table of a database, and a debug type.
inline constexpr uint8_t CFG_DBG_COND_TABLE = 2, CFG_DBG_COND_TYPE = 7;

// A complete answer that has no records yet.
inline uint32_t BeginAnswer(DMS_MSG *pstReq, Msg &rsp, std::source_location at = std::source_location::current())
{
    DMS_MSG *pstMade = nullptr;
    if (uint32_t uiRet = CMF_CreateMsg(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, &pstMade))
        return Fail(uiRet, "CreateMsg", at);
    rsp.reset(pstMade);
    CFG_CommMsgRecvIdSet(pstMade, CFG_CommMsgSendIdGet(pstReq));
    return Report(CMF_AddQueryRec(pstMade, PLT_QUERY_COMPLETE), "AddQueryRec", at);
}

// Marks an answer as one that has a sequel; the tool's next request brings the option back.
template <class Option>
uint32_t AskForMore(const Option &option, DMS_MSG *pstRsp, std::source_location at = std::source_location::current())
{
    if (uint32_t uiRet = CMF_AddOptionData(pstRsp, &option, sizeof(option)))
        return Fail(uiRet, "AddOptionData", at);
    return Report(CMF_SetRetCode(pstRsp, 0, PLT_QUERY_MORE), "SetRetCode", at);
}
