#include "query/application/special_name.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "commit/commit_parameter.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "query/application/application_file_query.h"
#include "query/condition.h"
#include "session/candidate.h"

namespace
{

constexpr uint32_t MEM_RATE_LIMIT = 91; // percent

bool Abbreviates(const char *szName, std::string_view keyword)
{
    return szName && keyword.starts_with(szName);
}

// The component that reads databases gets the query itself, with what its answers must bring back.
uint32_t AskReader(const CFG_WAIT_MSG_BUF &stQuery, CFG_BUILDRUN_OPTION stOption, CFG_LOCAL_DATA *pstLocal,
                   DMS_MSG **ppstMsg)
{
    stOption.uiTransNo = stQuery.uiTransNo;
    stOption.uiLrID = stQuery.uiLrId;
    stOption.uiVrID = stQuery.uiVrId;
    if (uint32_t uiRet = CFG_CreateDbBuildrunQueryReq(stQuery.pMsg, pstLocal->uiDbmsCid, &stOption, pstLocal, ppstMsg))
        return Fail(uiRet, "DbBuildrunQuery");
    CMF_SetSessionID(*ppstMsg, stQuery.usSessionId);
    return CFG_OK;
}

uint32_t Answer(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiStatus, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateBuildrunQueryRsp(pstContext->pMsg, nullptr, nullptr, uiStatus, pstLocal, ppstRsp);
}

// 0: the session has changes that could be committed.
uint32_t CheckCandidate(const CFG_WAIT_MSG_BUF &stContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_ConfigConflictProcComm(stContext.uiLrId, stContext.uiVrId, usSessionId, pstLocal))
        return Fail(CFG_ERR_CONFIG_CONFLICT, "qryCdbconflict");
    uint32_t uiNull = 0;
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiNull))
        return Fail(uiRet, "IsNullDepository");
    return uiNull ? Fail(CFG_ERR_NULL_DEPOSITORY, "qryCdbNull") : CFG_OK;
}

uint32_t CheckMemory()
{
    uint32_t uiProcRate = 0, uiSlotRate = 0;
    if (uint32_t uiRet = DEP_GetMemRate(&uiProcRate, &uiSlotRate))
        return Fail(uiRet, "getMemrate");
    return uiProcRate >= MEM_RATE_LIMIT || uiSlotRate >= MEM_RATE_LIMIT ? Fail(CFG_ERR_MEMORY_HIGH, "memOver") : CFG_OK;
}

} // namespace

bool CFG_IsPreviewall(const char *szName)
{
    return Abbreviates(szName, "preview-all");
}
bool CFG_IsQueryCdbChanges(const char *szName)
{
    return Abbreviates(szName, "cdb-changes");
}
bool CFG_IsQueryCRdbFileDiff(const char *szName)
{
    return Abbreviates(szName, "crdb-file-diff");
}
bool CFG_IsBuildrunCancel(const char *szName)
{
    return Abbreviates(szName, "INVALID");
}
bool CFG_IsRollbackRslt(const char *szName)
{
    return Abbreviates(szName, "rollback-result.chk") || Abbreviates(szName, "load_rollback_changes");
}

uint32_t CFG_Previewall(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    if (!pstContext || !pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "Previewall");
    CFG_BUILDRUN_OPTION stOption{.uiCancelTransNo = pstContext->uiTransNo};
    if (uint32_t uiRet = DEP_SessionGetDBID(pstContext->usSessionId, &stOption.uiCdbId, &stOption.uiRdbId))
        return Fail(uiRet, "GetDBID");
    return AskReader(*pstContext, stOption, pstLocal, ppstMsg);
}

uint32_t CFG_QueryCdbChangesCheck(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CdbChangesCheck");
    uint32_t uiStatus = CheckCandidate(*pstContext, pstContext->usSessionId, pstLocal);
    if (uiStatus == CFG_OK)
        uiStatus = CheckMemory();
    return Answer(pstContext, uiStatus, pstLocal, ppstRsp);
}

uint32_t CFG_QueryCRdbFileDiffCheck(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                                    uint16_t usSessionId)
{
    if (!pstContext || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CRdbFileDiffCheck");
    if (pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return Fail(CFG_ERR_RESERVEDD, "DbmsState");
    return Answer(pstContext, CheckCandidate(*pstContext, usSessionId, pstLocal), pstLocal, ppstRsp);
}

uint32_t CFG_BuildrunQueryCancel(uint32_t uiLrID, uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                 CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    if (!pstContext || !puiEnd || !pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCancel");
    const uint16_t usSessionId = pstContext->usSessionId;
    const uint32_t uiTransNo = pstContext->uiTransNo;
    CFG_DEBUG("CFG_BuildrunQueryCancel usSessionId 0x%x, uiTranNo 0x%x", usSessionId, uiTransNo);
    uint16_t usQueueID = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueID))
        return Fail(uiRet, "GetAppQueueID");
    if (CFG_CheckValidQueue(usQueueID, pstLocal))
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "pstQueue");
    *puiEnd = 1;
    for (CFG_WAIT_MSG_BUF &stQuery : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueID].stMsgList)) {
        if (stQuery.usSessionId != usSessionId || stQuery.uiTransNo == uiTransNo ||
            pstContext->usMsgType != CFG_APPCFGI_QUERY || !CFG_IsBuildrunQueryContext(&stQuery))
            continue;
        DMS_MSG *pstMsg = nullptr;
        if (uint32_t uiRet = CFG_BuildrunQueryCancelProc(uiTransNo, usQueueID, &stQuery, puiEnd, pstLocal, &pstMsg)) {
            CMF_FreeMsg(std::exchange(*ppstMsg, nullptr));
            return Fail(uiRet, "BuildrunQuery");
        }
        if (pstMsg && *ppstMsg) // more than one preview runs, and each must hear of it
            CFG_SendAppcfgiMsg(pstLocal->uiDbmsCid, std::exchange(*ppstMsg, nullptr), pstLocal);
        if (pstMsg)
            *ppstMsg = pstMsg;
    }
    return *puiEnd ? Answer(pstContext, PLT_QUERY_COMPLETE, pstLocal, ppstMsg) : CFG_OK;
}

uint32_t CFG_BuildrunQueryCancelProc(uint32_t uiCancelTransNo, uint16_t usQueueID, CFG_WAIT_MSG_BUF *pstQuery,
                                     uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    if (!pstQuery || !puiEnd || !pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCancelProc");
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstQuery->pMsg, conditions))
        return uiRet;
    const auto name = std::ranges::find(conditions, CFG_BUILDRUN_FIELD_FILE, &QueryCondition::ucField);
    if (name == conditions.end())
        return CFG_OK;
    if (!CFG_IsPreviewall(name->Text().c_str()))
        return CFG_DeleteMsgFromQueueByContext(usQueueID, pstQuery, pstLocal);
    const CFG_BUILDRUN_OPTION stOption{.uiCdbId = CFG_DB_NONE, .uiCancel = 1, .uiCancelTransNo = uiCancelTransNo};
    if (uint32_t uiRet = AskReader(*pstQuery, stOption, pstLocal, ppstMsg))
        return uiRet;
    *puiEnd = 0;
    return CFG_OK;
}

uint32_t CFG_BuildrunQueryCancelRsp(uint32_t uiCancelTransNo, uint16_t usSessionId, uint16_t usQueueID,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_DEBUG("CFG_BuildrunQueryCancelRsp usSessionId 0x%x, uiTranNo 0x%x", usSessionId, uiCancelTransNo);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContext(usQueueID, usSessionId, uiCancelTransNo, pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    uint32_t uiRet = Answer(pstContext, PLT_QUERY_COMPLETE, pstLocal, ppstRsp);
    CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
    return uiRet;
}
