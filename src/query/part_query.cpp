#include "query/part_query.h"

#include <cstring>
#include <utility>

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "query/condition.h"

bool IsQueryOf(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiClassId)
{
    return stContext.ucSubIntf == CFG_SUBINTF_APPCFG && stContext.usMsgType == CFG_APPCFGI_QUERY && stContext.pMsg &&
           QueriedClass(stContext.pMsg) == uiClassId;
}

uint32_t PartQuery::FindQueue(CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId), "GetAppQueueID");
}

uint32_t PartQuery::Begin(DMS_MSG *pstReq, uint32_t uiWaitMs, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNumber = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiNumber))
        return Fail(uiRet, "AllocMsgTransID");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, uiWaitMs, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    pstContext->uiTransNo = uiNumber;
    return CFG_OK;
}

uint32_t PartQuery::Continue(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    void *pvOption = nullptr;
    uint32_t uiNumber = 0;
    if (uint32_t uiRet = CMF_GetOptionData(pstReq, &pvOption))
        return Fail(uiRet, "GetOptionData");
    if (!pvOption || CMF_GetOptionSize(pstReq) < sizeof(uiNumber))
        return Fail(CFG_ERR_PARA_NULLPTR, "GetOptionData");
    memcpy(&uiNumber, pvOption, sizeof(uiNumber));
    CFG_WAIT_MSG_BUF *pstFound = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContext(usQueueId, CMF_GetSessionID(pstReq), uiNumber, pstLocal, &pstFound))
        return Fail(uiRet, "GetMsgContext");
    if (!IsQueryOf(*pstFound, QueriedClass(pstReq))) // the requester may send the number of anything of his
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    pstContext = pstFound;
    return CFG_OK;
}

uint32_t PartQuery::End(CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstEnded = std::exchange(pstContext, nullptr);
    return pstEnded ? CFG_DeleteMsgFromQueueByContext(usQueueId, pstEnded, pstLocal) : CFG_OK;
}
