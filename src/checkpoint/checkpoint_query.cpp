/*
 * Answers queries for the list of checkpoints. CFG_QueryCkpListProc creates the answer,
 * CFG_GetQueryCkpListCond boils the request down to one field and its value, and
 * CFG_QueryCkpListByCondFieldID calls the query for that field. The rows come from four lists of
 * the control block: normal, labelled, monthly and daily. Some queries answer in two parts: the
 * first ends with PLT_QUERY_MORE and option data, and a request that brings option data back gets
 * the second. Certain agents are shown only labelled entries of the normal list, so new queries on
 * that list must consider SeesLabelsOnly.
 */
#include "checkpoint/checkpoint_query.h"

#include <string>

#include "checkpoint/management_file.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/time/calendar.h"
#include "query/action.h"
#include "query/condition.h"
#include "session/session.h"

namespace
{

constexpr uint32_t TYPE_COMMIT = 0, TYPE_LABELLED = 4;
constexpr uint32_t MODE_FROM = 1, MODE_BETWEEN = 2;

// Calls the function for each checkpoint, from the newest on, until it says no.
template <class Visit> void VisitFromNewest(const DLL_LIST &stList, Visit visit)
{
    // The newest checkpoint is at the tail. The cast needs the list node to be the first member of
    // CFG_CKP_INFO. The previous node is read after the visit, so a visitor must not take its
    // checkpoint out of the list.
    for (DLL_NODE *pstNode = PLT_ListLast(&stList); pstNode; pstNode = PLT_ListPrev(&stList, pstNode))
        if (!visit(*reinterpret_cast<CFG_CKP_INFO *>(pstNode)))
            return;
}

bool HasLabel(const CFG_CKP_INFO &stCkp)
{
    return stCkp.stRec.UserLabel[0] != '\0';
}

// Agents of machines may be told of labelled checkpoints only.
bool SeesLabelsOnly(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usAgentType = 0;
    // The policy is asked first, so the session's agent type is looked up only where it matters.
    return IsRunByMachines(pstLocal->stPolicy) &&
           CFG_GetAgentTypeBySessionID(CMF_GetSessionID(pstReq), &usAgentType, pstLocal) == CFG_OK &&
           usAgentType == CFG_AGENT_NETCONF;
}

// Finds the control block through the request's session. The default argument records the caller's
// place, so a failure is logged as from there and callers just return an error.
CFG_VS_CKP_CB *BlockOf(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                       std::source_location at = std::source_location::current())
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCbBySsnId(CMF_GetSessionID(pstReq), pstLocal);
    // Refreshed for each query, so that the rows come from current lists.
    if (pstCkpCb)
        ReadCkpCbAgain(pstCkpCb, pstLocal);
    else
        Fail(CFG_ERR_PARA_NULLPTR, "GetVsCkpCb", at);
    return pstCkpCb;
}

// The number's text is written when somebody wants to read it.
uint32_t AddRow(CFG_CKP_INFO &stCkp, uint32_t uiType, DMS_MSG *pstRsp)
{
    snprintf(stCkp.stRec.szCommitId, sizeof(stCkp.stRec.szCommitId), "%u", stCkp.stRec.uiCommitId);
    CFG_CKP_LIST_ROW stRow;
    // The row takes the record's bytes from szCommitId onwards. The text must therefore be written
    // before, and the order of members in the record decides what the agent receives.
    memcpy(stRow.aucRec, stCkp.stRec.szCommitId, sizeof(stRow.aucRec));
    stRow.uiType = uiType;
    uint32_t uiRet = CMF_AddRec(pstRsp, &stRow, sizeof(stRow), CFG_CLASS_CKP_LIST);
    // Codes up to PLT_QUERY_LAST_THAT_FITS mean that the row was taken and are turned into CFG_OK.
    // Higher ones are failures, at which the loops over the lists stop.
    return uiRet > PLT_QUERY_LAST_THAT_FITS ? Fail(uiRet, "AddRec") : CFG_OK;
}

// Which entries of a list are wanted, judged by their label. With None no entry matches, so the
// list adds no rows.
enum class Wanted : uint8_t { None, All, Labelled, Unlabelled };

bool Is(Wanted enWanted, const CFG_CKP_INFO &stCkp)
{
    return enWanted == Wanted::All || (enWanted == Wanted::Labelled && HasLabel(stCkp)) ||
           (enWanted == Wanted::Unlabelled && !HasLabel(stCkp));
}

uint32_t AddList(const DLL_LIST &stList, Wanted enWanted, uint32_t uiType, DMS_MSG *pstRsp)
{
    uint32_t uiRet = CFG_OK;
    VisitFromNewest(stList, [&](CFG_CKP_INFO &stCkp) {
        if (Is(enWanted, stCkp))
            uiRet = AddRow(stCkp, uiType, pstRsp);
        // An entry that isn't wanted leaves uiRet at CFG_OK and the visit goes on; the first row
        // that fails ends it.
        return uiRet == CFG_OK;
    });
    return uiRet;
}

// Rows up to a number that goes on from answer to answer.
uint32_t AddUpTo(const DLL_LIST &stList, uint32_t uiType, uint32_t uiMax, uint32_t &uiNum, DMS_MSG *pstRsp)
{
    uint32_t uiRet = CFG_OK;
    VisitFromNewest(stList, [&](CFG_CKP_INFO &stCkp) {
        // uiNum counts rows over several lists and answers. With uiMax 5 and uiNum 3 two more rows
        // are added and uiNum ends at 5. A row that fails is not counted, and with uiMax 0 none is
        // added.
        if (uiNum < uiMax && (uiRet = AddRow(stCkp, uiType, pstRsp)) == CFG_OK)
            ++uiNum;
        return uiRet == CFG_OK && uiNum < uiMax;
    });
    return uiRet;
}

// The agent asks again with the same option data.
template <class T> uint32_t Continue(DMS_MSG *pstRsp, const T &option)
{
    // Replaces the code that CFG_QueryCkpListProc put in as PLT_QUERY_COMPLETE. The option's type
    // matters: a query by number sends a uint32_t count and checks that size when it comes back,
    // while a filter query tests only that there is one.
    if (uint32_t uiRet = CMF_SetRetCode(pstRsp, 0, PLT_QUERY_MORE))
        return Fail(uiRet, "SetRetCode");
    return Report(CMF_AddOptionData(pstRsp, &option, sizeof(option)), "AddOptionData");
}

bool HasAutomatic(const CFG_VS_CKP_CB &stCkpCb)
{
    return stCkpCb.stCycle.stMonthlyList.uiCount || stCkpCb.stCycle.stDailyList.uiCount;
}

// ---- Conditions ------------------------------------------------------------------------------------

uint32_t TakeCondition(const QueryCondition &condition, const CMF_ATOM *pstAtom, uint32_t uiNum, uint32_t &uiValue,
                       CFG_CKP_LIST_COND &stCond, CFG_LOCAL_DATA *pstLocal)
{
    switch (condition.ucField) {
    case CFG_CKP_COND_COMMIT_ID:
        // Tested before the conversion, so text with anything but digits is refused rather than
        // read in part.
        if (!CFG_IsDigitString(condition.Text().c_str()))
            return Fail(CFG_ERR_RESERVEDF, "IsDigit");
        return KEL_StrToUint32(condition.Text().c_str(), &uiValue) ? Fail(CFG_ERR_RESERVEDF, "StrToUint32") : CFG_OK;
    case CFG_CKP_COND_TIME:
        // Fills stCond and leaves uiValue alone; the query by time doesn't use the latter.
        return CFG_GetQueryCkpListTimeStampCond(pstAtom, uiNum, &stCond, pstLocal);
    case CFG_CKP_COND_DESCRIPTION: // what does not fit describes nothing
        return CopyText(stCond.szDescription, condition.Text().c_str()) ? Fail(CFG_ERR_RESERVEDF, "Descrip") : CFG_OK;
    case CFG_CKP_COND_NUM:
    case CFG_CKP_COND_FILTER:
        return condition.Take(uiValue);
    default:
        return Fail(CFG_ERR_BASE, "ucFieldID");
    }
}

} // namespace

uint32_t CFG_QueryCkpListProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCkpList");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsgEx");
    // From here rsp owns the message, so the early returns free it. Only release() near the end
    // hands it to the caller.
    Msg rsp(pstRsp);
    // The first record carries the return code. It starts as complete and is later overwritten if
    // there is more to come or the query has failed.
    if (uint32_t uiRet = CMF_AddQueryRec(pstRsp, PLT_QUERY_COMPLETE))
        return Fail(uiRet, "AddQueryRec");
    uint8_t ucField = 0;
    uint32_t uiValue = 0;
    CFG_CKP_LIST_COND stCond{};
    uint32_t uiRet = CFG_GetQueryCkpListCond(pstReq, &ucField, &uiValue, &stCond, pstLocal);
    if (uiRet)
        Fail(uiRet, "GetQueryCkp");
    else if ((uiRet = CFG_QueryCkpListByCondFieldID(ucField, pstReq, uiValue, &stCond, pstRsp, pstLocal)))
        Fail(uiRet, "GetQueryCkpList");
    // A failed query still yields an answer: its code is written into the message, which is handed
    // over all the same, and it is also returned.
    if (uiRet)
        if (uint32_t uiSet = CMF_SetRetCode(pstRsp, 0, uiRet))
            return Fail(uiSet, "SetRetCode");
    *ppstRsp = rsp.release();
    return uiRet;
}

// Reduces the request to one field with a value or a filled pstCond. A request without conditions
// is turned into one that has them, so the queries behind need no special case.
uint32_t CFG_GetQueryCkpListCond(DMS_MSG *pstReq, uint8_t *pucField, uint32_t *puiValue, CFG_CKP_LIST_COND *pstCond,
                                 CFG_LOCAL_DATA *pstLocal)
{
    // Filter flags, that is, row numbers of BY_FLAG in CFG_QueryCkpListByFilterFlag.
    constexpr uint32_t ALL = 0, LABELLED = 1;
    CMF_ATOM *pstAtom = nullptr;
    uint8_t ucNum = 0;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    if (uint32_t uiRet = CMF_GetCondNum(pstAtom, &ucNum))
        return Fail(uiRet, "GetCondNum");
    const bool bLabelsOnly = SeesLabelsOnly(pstReq, pstLocal);
    if (ucNum == 0 && bLabelsOnly) {
        *pucField = CFG_CKP_COND_FILTER;
        *puiValue = LABELLED;
        CFG_DEBUG("Query CkpList for no condtion adapt uiCondValue to %u.", *puiValue);
        return CFG_OK;
    }
    // Asks for as many rows as there are checkpoints, so none is cut off. With 10 normal, 2
    // labelled, 3 monthly and 7 daily ones the value is 22: the first answer brings 10, the second
    // the other 12.
    if (ucNum == 0) {
        const CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
        if (!pstCkpCb)
            return CFG_ERR_PARA_NULLPTR;
        *pucField = CFG_CKP_COND_NUM;
        *puiValue = pstCkpCb->stNormalList.uiCount + pstCkpCb->stLabelList.uiCount +
                    pstCkpCb->stCycle.stMonthlyList.uiCount + pstCkpCb->stCycle.stDailyList.uiCount;
        return CFG_OK;
    }
    uint16_t usType = 0;
    if (uint32_t uiRet = CMF_GetCondType(pstAtom, 0, &usType))
        return Fail(uiRet, "GetCondType");
    if (usType != 0)
        return Fail(CFG_ERR_BASE, "usCondType");
    QueryCondition condition;
    if (uint32_t uiRet = ReadCondition(pstAtom, 0, condition))
        return Fail(uiRet, "GetTblFldCond");
    // Only a time may have a second condition, which is the end of the window.
    if (ucNum > 1 && condition.ucField != CFG_CKP_COND_TIME)
        return Fail(CFG_ERR_BASE, "ucCondNum");
    if (uint32_t uiRet = TakeCondition(condition, pstAtom, ucNum, *puiValue, *pstCond, pstLocal))
        return uiRet;
    *pucField = condition.ucField;
    // Flag 0 becomes 1, which also brings the result in one answer instead of two. The other flags
    // that want every commit are narrowed in CFG_QueryCkpListByFilterFlag.
    if (*pucField == CFG_CKP_COND_FILTER && *puiValue == ALL && bLabelsOnly) {
        *puiValue = LABELLED;
        CFG_DEBUG("Query CkpList for 1 condtion adapt uiCondValue to %u.", *puiValue);
    }
    return CFG_OK;
}

// Reads the start and, with two conditions, the end of a window. Other numbers of conditions are
// refused.
uint32_t CFG_GetQueryCkpListTimeStampCond(const CMF_ATOM *pstAtom, uint32_t uiNum, CFG_CKP_LIST_COND *pstCond,
                                          CFG_LOCAL_DATA *)
{
    QueryCondition start, end;
    if (uiNum == 0 || uiNum > 2)
        return Fail(CFG_ERR_BASE, "ucCondNum");
    uint32_t uiRet = ReadCondition(pstAtom, 0, start);
    if (uiRet == CFG_OK)
        uiRet = start.Take(pstCond->stStart);
    if (uiRet)
        return Fail(uiRet, "StartTime");
    // Set before the second condition is read, so that the window stays open at its end unless a
    // valid end is found.
    pstCond->uiTimeMode = MODE_FROM;
    if (uiNum == 1) {
        CFG_DEBUG("Query CkpList for startTime.");
        return CFG_OK;
    }
    if ((uiRet = ReadCondition(pstAtom, 1, end))) {
        CFG_DEBUG("Not get Table field Cond.");
        return uiRet;
    }
    // A second condition on another field is passed over, and the window has only a start.
    if (end.ucField != CFG_CKP_COND_TIME)
        return CFG_OK;
    if ((uiRet = end.Take(pstCond->stEnd)))
        return uiRet;
    pstCond->uiTimeMode = MODE_BETWEEN;
    CFG_DEBUG("Query CkpList for startTime and endTime.");
    return CFG_OK;
}

// ---- Queries by field ------------------------------------------------------------------------------

uint32_t CFG_QueryCkpListByCondFieldID(uint8_t ucField, DMS_MSG *pstReq, uint32_t uiValue,
                                       const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    switch (ucField) {
    case CFG_CKP_COND_COMMIT_ID:
        return CFG_QueryCkpListByCommitLabel(pstReq, uiValue, pstRsp, pstLocal);
    case CFG_CKP_COND_TIME:
        return CFG_QueryCkpListByTimeStamp(pstReq, pstCond, pstRsp, pstLocal);
    case CFG_CKP_COND_DESCRIPTION:
        return CFG_queryCkpListByDescription(pstReq, pstCond, pstRsp, pstLocal);
    case CFG_CKP_COND_NUM:
        return CFG_QueryCkpListByCkpNum(pstReq, uiValue, pstRsp, pstLocal);
    case CFG_CKP_COND_FILTER:
        return CFG_QueryCkpListByFilterFlag(pstReq, uiValue, pstRsp, pstLocal);
    // TakeCondition has already refused unknown fields, so this adds no rows and reports no error.
    default:
        return CFG_OK;
    }
}

// Looks a number up in the normal list, then among the labelled ones. A number that isn't found
// gives an empty answer, not an error.
uint32_t CFG_QueryCkpListByCommitLabel(DMS_MSG *pstReq, uint32_t uiCommitId, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    // Numbers from CFG_CYCLE_CKP_BASE_NUM on mean automatic checkpoints, which are kept under
    // their own smaller numbers: the base plus 3 is looked up as 3.
    if (uiCommitId >= CFG_CYCLE_CKP_BASE_NUM)
        return CFG_CycleCkp_QueryList_ByCommitId(pstReq, pstCkpCb, pstRsp, uiCommitId - CFG_CYCLE_CKP_BASE_NUM,
                                                 pstLocal);
    // A checkpoint that this agent may not see looks like one that doesn't exist: success without
    // a row.
    if (CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal))
        return SeesLabelsOnly(pstReq, pstLocal) && !HasLabel(*pstCkp) ? CFG_OK : AddRow(*pstCkp, TYPE_COMMIT, pstRsp);
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stLabelList, pstLocal);
    return pstCkp ? AddRow(*pstCkp, TYPE_LABELLED, pstRsp) : CFG_OK;
}

uint32_t CFG_queryCkpListByDescription(DMS_MSG *pstReq, const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp,
                                       CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CKP_INFO *pstFound = nullptr;
    // Only the normal list is searched. If several checkpoints share a description, the newest one
    // is taken, because the visit stops at the first match.
    VisitFromNewest(pstCkpCb->stNormalList, [&](CFG_CKP_INFO &stCkp) {
        // Compares up to the end of the text, so a description that merely begins alike doesn't
        // match.
        if (strncmp(stCkp.stRec.Descrip, pstCond->szDescription, sizeof(stCkp.stRec.Descrip)) == 0)
            pstFound = &stCkp;
        return !pstFound;
    });
    // Here, unlike in the query by number, finding nothing is an error.
    return pstFound ? AddRow(*pstFound, TYPE_COMMIT, pstRsp) : Fail(CFG_ERR_RESERVEDF, "Descrip");
}

uint32_t CFG_QueryCkpListByCkpNum(DMS_MSG *pstReq, uint32_t uiNum, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    // Option data means that the agent has had the normal list and is asking for the rest.
    if (CMF_GetOptionSize(pstReq) != 0)
        return CFG_CycleCkp_QueryListByCkpNum(pstReq, uiNum, pstRsp, pstLocal);
    uint32_t uiAdded = 0;
    if (uint32_t uiRet = AddUpTo(pstCkpCb->stNormalList, TYPE_COMMIT, uiNum, uiAdded, pstRsp))
        return uiRet;
    // With 10 wanted and 6 in the normal list, 6 goes out as option data if another list has
    // entries. The next request then gets up to 4 more. When the number is reached, or nothing
    // else exists, the answer stays complete.
    const bool bMore = uiAdded < uiNum && (pstCkpCb->stLabelList.uiCount || HasAutomatic(*pstCkpCb));
    return bMore ? Continue(pstRsp, uiAdded) : CFG_OK;
}

// Picks lists by a flag. Flag 0, for example, first brings the normal list and PLT_QUERY_MORE,
// then on the second request the labelled, monthly and daily lists.
uint32_t CFG_QueryCkpListByFilterFlag(DMS_MSG *pstReq, uint32_t uiFlag, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t CONTINUED = 1;
    // The flag is the index, so rows must keep their places. New flags go at the end, and the
    // bounds check below follows the table's size.
    static constexpr struct {
        Wanted enCommits;
        bool bAutomatic, bLabelled;
        bool bLater; // these two come in a second answer
    } BY_FLAG[] = {
        {Wanted::All, true, true, true},           // 0
        {Wanted::Labelled, true, true, false},     // 1
        {Wanted::All, true, false, false},         // 2
        {Wanted::Unlabelled, false, false, false}, // 3
        {Wanted::None, false, true, false},        // 4
        {Wanted::All, false, true, true},          // 5
        {Wanted::All, false, false, false},        // 6
        {Wanted::Labelled, false, true, false},    // 7
    };
    if (uiFlag >= std::size(BY_FLAG))
        return Fail(CFG_ERR_PARA_INVALID, "uiFilterFlag");
    CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    const auto &stRow = BY_FLAG[uiFlag];
    // Option data counts only for flags that answer in two parts. Its mere presence marks the
    // second request; the value isn't read.
    const bool bSecond = stRow.bLater && CMF_GetOptionSize(pstReq) != 0;
    if (!bSecond) {
        // An agent restricted to labels gets the labelled entries where the flag wants them all.
        // The flags that name labelled or unlabelled entries are left as they are.
        const bool bLess = stRow.enCommits == Wanted::All && SeesLabelsOnly(pstReq, pstLocal);
        if (uint32_t uiRet =
                AddList(pstCkpCb->stNormalList, bLess ? Wanted::Labelled : stRow.enCommits, TYPE_COMMIT, pstRsp))
            return uiRet;
        const bool bMore = pstCkpCb->stLabelList.uiCount || (stRow.bAutomatic && HasAutomatic(*pstCkpCb));
        // The first of two answers ends here. It asks for a second only if a list that this flag
        // includes, or the labelled list, has entries.
        if (stRow.bLater)
            return bMore ? Continue(pstRsp, CONTINUED) : CFG_OK;
        // With a single answer the automatic checkpoints come between the normal and the labelled
        // ones.
        if (stRow.bAutomatic)
            if (uint32_t uiRet = CFG_CycleCkp_QueryList_ByCond(pstReq, pstCkpCb, pstRsp, uiFlag, pstLocal))
                return uiRet;
    }
    if (stRow.bLabelled)
        if (uint32_t uiRet = AddList(pstCkpCb->stLabelList, Wanted::All, TYPE_LABELLED, pstRsp))
            return uiRet;
    // In a second answer the automatic ones follow the labelled ones. Without bSecond they were
    // added above, and would otherwise appear twice.
    return bSecond && stRow.bAutomatic ? CFG_CycleCkp_QueryList_ByCond(pstReq, pstCkpCb, pstRsp, uiFlag, pstLocal)
                                       : CFG_OK;
}

// ---- A window of time ------------------------------------------------------------------------------

uint32_t CFG_QueryCkpListByTimeStamp(DMS_MSG *pstReq, const CFG_CKP_LIST_COND *pstCond, DMS_MSG *pstRsp,
                                     CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CKP_INFO *pstFirst = nullptr, *pstLast = nullptr;
    for (const DLL_LIST *pstList : {&pstCkpCb->stNormalList, &pstCkpCb->stLabelList, &pstCkpCb->stCycle.stDailyList,
                                    &pstCkpCb->stCycle.stMonthlyList})
        VisitFromNewest(*pstList, [&](CFG_CKP_INFO &stCkp) {
            if (CFG_CompareCkpTimeStamp(&stCkp.stRec.stTime, pstCond))
                CFG_ExchangeCkpInfoNodeSort(&stCkp, &pstFirst, &pstLast);
            // Each list is read to its end, as neither the earliest nor the latest is known
            // before.
            return true;
        });
    // A window with nothing in it is an error, not an empty answer.
    return pstFirst ? CFG_AddCkpListRecToRsp(pstFirst, pstLast, pstCkpCb, pstRsp, pstLocal)
                    : Fail(CFG_ERR_RESERVEDF, "TimeStamp");
}

bool CFG_CompareCkpTimeStamp(const CFG_REC_TIME *pstTime, const CFG_CKP_LIST_COND *pstCond)
{
    // Both ends belong to the window. stEnd is read only in MODE_BETWEEN, because it isn't filled
    // otherwise.
    return CFG_CompareDateTime(pstTime, &pstCond->stStart) >= 0 &&
           (pstCond->uiTimeMode != MODE_BETWEEN || CFG_CompareDateTime(pstTime, &pstCond->stEnd) <= 0);
}

// Keeps the earliest and the latest seen so far; both start as null and the first checkpoint
// becomes both. Visiting 12:00, 11:00 and 13:00 leaves 11:00 as first and 13:00 as last. On equal
// times the first moves to the newcomer and the last stays.
void CFG_ExchangeCkpInfoNodeSort(CFG_CKP_INFO *pstCkp, CFG_CKP_INFO **ppstFirst, CFG_CKP_INFO **ppstLast)
{
    if (!*ppstFirst || CFG_CompareDateTime(&pstCkp->stRec.stTime, &(*ppstFirst)->stRec.stTime) <= 0)
        *ppstFirst = pstCkp;
    if (!*ppstLast || CFG_CompareDateTime(&pstCkp->stRec.stTime, &(*ppstLast)->stRec.stTime) > 0)
        *ppstLast = pstCkp;
}

uint32_t CFG_AddCkpListRecToRsp(CFG_CKP_INFO *pstFirst, CFG_CKP_INFO *pstLast, const CFG_VS_CKP_CB *pstCkpCb,
                                DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_CKP_INFO *pstCkp : {pstFirst, pstLast}) {
        // Compares the entries themselves, not just the numbers: automatic checkpoints are
        // numbered on their own, so an equal number in the labelled list may belong to another
        // one.
        const bool bLabelled = CFG_GetCurCkpExt(pstCkp->stRec.uiCommitId, &pstCkpCb->stLabelList, pstLocal) == pstCkp;
        if (uint32_t uiRet = AddRow(*pstCkp, bLabelled ? TYPE_LABELLED : TYPE_COMMIT, pstRsp))
            return uiRet;
    }
    return CFG_OK;
}

// ---- Automatic checkpoints -------------------------------------------------------------------------

uint32_t CFG_CycleCkp_QueryList_ByCond(DMS_MSG *, CFG_VS_CKP_CB *pstCkpCb, DMS_MSG *pstRsp, uint32_t uiFlag,
                                       CFG_LOCAL_DATA *pstLocal)
{
    // Monthly checkpoints come before daily ones, and a failure among them leaves the daily ones
    // out.
    uint32_t uiRet = CFG_CycleCkp_QueryByCond(&pstCkpCb->stCycle.stMonthlyList, pstRsp, uiFlag, pstLocal);
    return uiRet ? uiRet : CFG_CycleCkp_QueryByCond(&pstCkpCb->stCycle.stDailyList, pstRsp, uiFlag, pstLocal);
}

uint32_t CFG_CycleCkp_QueryByCond(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiFlag, CFG_LOCAL_DATA *)
{
    constexpr uint32_t LABELLED = 1;
    // Only flag 1 restricts the automatic checkpoints to labelled ones. The flag also goes into
    // the rows as their type.
    return AddList(*pstList, uiFlag == LABELLED ? Wanted::Labelled : Wanted::All, uiFlag, pstRsp);
}

// The second part of a query by number: takes up the count from the first answer and fills the
// remaining places from the labelled, monthly and daily lists in that order.
uint32_t CFG_CycleCkp_QueryListByCkpNum(DMS_MSG *pstReq, uint32_t uiNum, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    void *pvOption = nullptr;
    uint32_t uiAdded = 0;
    // The option must be exactly the count that CFG_QueryCkpListByCkpNum sent; another size is
    // refused before it is read.
    if (CMF_GetOptionSize(pstReq) != sizeof(uiAdded) || CMF_GetOptionData(pstReq, &pvOption) || !pvOption)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetOptionData");
    // Copied byte by byte, since the option's place in the message need not be aligned for a
    // uint32_t.
    memcpy(&uiAdded, pvOption, sizeof(uiAdded));
    const CFG_VS_CKP_CB *pstCkpCb = BlockOf(pstReq, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiRet = AddUpTo(pstCkpCb->stLabelList, TYPE_LABELLED, uiNum, uiAdded, pstRsp);
    // Each list goes on with the same uiAdded, so once uiNum is reached the remaining ones add
    // nothing.
    for (const DLL_LIST *pstList : {&pstCkpCb->stCycle.stMonthlyList, &pstCkpCb->stCycle.stDailyList})
        if (uiRet == CFG_OK)
            uiRet = CFG_CycleCkp_QueryByNum(pstList, pstRsp, uiNum, &uiAdded, pstLocal);
    return uiRet;
}

uint32_t CFG_CycleCkp_QueryByNum(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiMax, uint32_t *puiNum,
                                 CFG_LOCAL_DATA *)
{
    // Automatic checkpoints have the same row type as commits here.
    return AddUpTo(*pstList, TYPE_COMMIT, uiMax, *puiNum, pstRsp);
}

uint32_t CFG_CycleCkp_QueryList_ByCommitId(DMS_MSG *, CFG_VS_CKP_CB *pstCkpCb, DMS_MSG *pstRsp, uint32_t uiId,
                                           CFG_LOCAL_DATA *pstLocal)
{
    for (const DLL_LIST *pstList : {&pstCkpCb->stCycle.stDailyList, &pstCkpCb->stCycle.stMonthlyList}) {
        uint32_t uiFound = 0;
        uint32_t uiRet = CFG_CycleCkp_QueryByCommitId(pstList, pstRsp, uiId, &uiFound, pstLocal);
        // Either a row or a failure ends the search, so a daily checkpoint hides a monthly one
        // with the same number.
        if (uiRet || uiFound)
            return uiRet;
    }
    return Fail(CFG_ERR_RESERVEDF, "uiCommitId");
}

uint32_t CFG_CycleCkp_QueryByCommitId(const DLL_LIST *pstList, DMS_MSG *pstRsp, uint32_t uiId, uint32_t *puiFound,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // Whether it was found is reported apart from the result, because a missing number is no error
    // in one list: the caller still has the other to try.
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiId, pstList, pstLocal);
    *puiFound = pstCkp != nullptr;
    return pstCkp ? AddRow(*pstCkp, TYPE_LABELLED, pstRsp) : CFG_OK;
}
