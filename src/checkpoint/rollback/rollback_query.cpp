/*
 * Answers two queries, one for the outcome of the latest rollback and one for a named span of
 * time, and holds the helpers for the list of spans and for the name of a session's difference
 * file. Both queries first turn the session of the request into its domain, because the rollback
 * handle and the control block with the spans are found through it. The outcome is read from the
 * handle as a number and sent as a fixed text. A span is copied out of the list into a record of a
 * response that has been created before.
 */
#include "checkpoint/rollback/rollback_query.h"

#include <string>

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/state/local_data.h"
#include "query/action.h"
#include "query/application/application_file_query.h"
#include "query/condition.h"

namespace
{

constexpr uint8_t COND_NAME = 2;

// The result is the position in the table, so 3 reads as successful and 5 as several differences.
// From 8 on the general failure text is used, so a new result with a text of its own has to take
// the next position.
const char *ResultText(uint32_t uiResult)
{
    static constexpr const char *TEXTS[] = {
        "There is no rollback operation since system startup.",
        "The rollback operation is running.",
        "The latest rollback operation is successful.",
        "The latest rollback operation is successful.",
        "The latest rollback operation has several differences.",
        "The latest rollback operation has several differences.",
        "The latest rollback operation has several differences.",
        "The latest rollback operation is failed because of CLI service unavailable.",
    };
    return uiResult < std::size(TEXTS) ? TEXTS[uiResult] : "The latest rollback operation is failed.";
}

uint32_t DomainOf(const DMS_MSG *pstReq, uint32_t *puiLrID, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Report(DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), puiLrID, puiVrID, pstLocal), "GetDomainID");
}

// Adds the span that the query names. Any other question has no answer.
uint32_t AddTime(const DMS_MSG *pstReq, CFG_VR_CTRL_CB *pstVrCb, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<QueryCondition> conditions;
    uint32_t uiRet = ReadConditions(pstReq, conditions);
    // With no condition, several, or one on another field, uiRet is still 0 here, and the response
    // goes out without a record.
    if (uiRet || conditions.size() != 1 || conditions[0].ucField != COND_NAME)
        return uiRet;
    const std::string name = conditions[0].Text();
    CFG_CHG_INFO_TIME stTime{};
    uiRet = CFG_GetCfgChgInfoTime(pstVrCb, &stTime, name.c_str(), pstLocal);
    // The lookup returns 0 for an unknown name as well. Only the index, still empty from the
    // initialisation, tells that nothing was found.
    if (uiRet || !stTime.szIndex[0])
        return uiRet;
    uiRet = CMF_AddRec(pstRsp, &stTime, sizeof(stTime), CFG_CLASS_CHG_INFO_TIME);
    // CMF_AddRec has return values other than 0 that are no errors. Only what lies above
    // PLT_QUERY_LAST_THAT_FITS is passed on.
    return uiRet > PLT_QUERY_LAST_THAT_FITS ? uiRet : CFG_OK;
}

} // namespace

uint32_t CFG_QueryRollbackRslt(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DomainOf(pstReq, &uiLrID, &uiVrID, pstLocal))
        return uiRet;
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurRollback");
    Block<char> text(NewBlock<char>(pstLocal, CFG_BUILDRUN_REC_TEXT_SIZE));
    if (!text)
        return Fail(CFG_ERR_MALLOC_FAILED, "pcText");
    snprintf(text.get(), CFG_BUILDRUN_REC_TEXT_SIZE, "%s", ResultText(pstHandle->uiLastResult));
    return Report(CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_ROLLBACK_RESULT,
                                        CFG_BUILDRUN_REC_TEXT_SIZE, 1, text.get(), pstLocal, ppstRsp),
                  "CreateQueryCfg");
}

uint32_t CFG_QueryChgInfoTime(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DomainOf(pstReq, &uiLrID, &uiVrID, pstLocal))
        return uiRet;
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVrCtrl");
    // Created empty, before the lookup, so that an error of AddTime can be written into it as well
    // as returned.
    if (uint32_t uiRet = CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_CHG_INFO_TIME, 0, 0, nullptr,
                                               pstLocal, ppstRsp))
        return uiRet;
    uint32_t uiRet = AddTime(pstReq, pstVrCb, *ppstRsp, pstLocal);
    if (uiRet) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        CMF_SetRetCode(*ppstRsp, 0, uiRet);
    }
    return uiRet;
}

uint32_t CFG_GetCfgChgInfoTime(CFG_VR_CTRL_CB *pstVrCb, CFG_CHG_INFO_TIME *pstTime, const char *szIndex,
                               CFG_LOCAL_DATA *)
{
    if (!pstVrCb || !pstTime || !szIndex)
        return CFG_ERR_PARA_NULLPTR;
    for (const CFG_CHG_INFO_TIME_NODE &stNode : ListOf<CFG_CHG_INFO_TIME_NODE>(pstVrCb->stCfgChgTimeList))
        if (strcmp(stNode.stTime.szIndex, szIndex) == 0) {
            *pstTime = stNode.stTime;
            break;
        }
    return CFG_OK;
}

uint32_t CFG_DestoryCfgChgInfoTimeList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *)
{
    if (!pstVrCb)
        return CFG_ERR_PARA_NULLPTR;
    DLL_FreeAll(&pstVrCb->stCfgChgTimeList, nullptr);
    return CFG_OK;
}

uint32_t CFG_GetCfgDiffFileName(char *szName, uint16_t usNum)
{
    // Fits the longest name exactly: 10 characters of "different-", 5 digits for 65535, 4 of
    // ".cdf" and the terminator. The caller's buffer must have that size, as it cannot be checked
    // here.
    constexpr uint32_t NAME_SIZE = 20;
    if (!szName)
        return CFG_ERR_PARA_NULLPTR;
    return sprintf_s(szName, NAME_SIZE, "different-%u.cdf", usNum) < 0 ? CFG_ERR_PARA_INVALID : CFG_OK;
}
