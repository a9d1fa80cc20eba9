#include "query/display/result_display.h"

#include <utility>

#include "checkpoint/clear/clear_record.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/os_node.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/system/place.h"
#include "query/answer.h"
#include "query/condition.h"
#include "query/part_query.h"
#include "vs/reach.h"

// --- Profile files ------------------------------------------------------------------------------------

namespace
{

// The file of a name, which must lie in the running system: the asker chose it.
uint32_t ProfilePath(const std::string &name, char (&szPath)[255], CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetAbsolutPathNameInRunning(szPath, name.c_str(), sizeof(szPath), pstLocal))
        return Fail(uiRet, "GetAbsolutPath");
    return PLT_PathIn(szPath, {PLT_PLACE_ROOT}) ? CFG_OK : Fail(CFG_ERR_PARA_INVALID, "ProfilePath");
}

uint32_t IniValue(const DMS_MSG *pstReq, CFG_INI_DISP_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    enum Field : uint8_t { FILE_NAME = 1, SECTION = 2, KEY = 3 };
    constexpr uint32_t VALUE_SIZE = 256;
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    std::string file, section, key;
    for (const QueryCondition &condition : conditions)
        switch (condition.ucField) {
        case FILE_NAME:
            file = condition.Text();
            break;
        case SECTION:
            section = condition.Text();
            break;
        case KEY:
            key = condition.Text();
            break;
        default:
            CFG_DEBUG("\r\nINVALID FID: %d\r\n", condition.ucField);
        }
    if (file.empty() || section.empty() || key.empty())
        return Fail(CFG_ERR_PARA_INVALID, "IniCondition");
    CFG_DEBUG("[CFG_QueryIniFile]filename: %s, section: %s, key: %s\r\n.", file.c_str(), section.c_str(), key.c_str());
    if (uint32_t uiRet = ProfilePath(file, stRec.szPath, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_DeleteSectionFrame(section.c_str(), stRec.szSection, sizeof(stRec.szSection)))
        return Fail(uiRet, "DeleteSectionFrame");
    if (!MayReachSection(CMF_GetSessionID(pstReq), stRec.szSection, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "OtherVs");
    if (uint32_t uiRet = CFG_FilterSpace(key.c_str(), stRec.szKey, sizeof(stRec.szKey)))
        return Fail(uiRet, "FilterSpace");
    const uint32_t uiRet =
        CFG_GetValueFromProfile(stRec.szPath, stRec.szSection, stRec.szKey, stRec.szValue, VALUE_SIZE);
    return uiRet ? Fail(uiRet, "GetValueFromProfile") : CFG_OK;
}

uint32_t IniSection(const DMS_MSG *pstReq, CFG_PROFILE_DISP_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    enum Field : uint8_t { FILE_NAME = 1, SECTION = 2 };
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    std::string file, section;
    for (const QueryCondition &condition : conditions)
        if (condition.ucField == FILE_NAME)
            file = condition.Text();
        else if (condition.ucField == SECTION)
            section = condition.Text();
        else
            CFG_DEBUG("\r\nInvalid Configfile fid: %d\r\n", condition.ucField);
    if (file.empty() || section.empty())
        return Fail(CFG_ERR_PARA_INVALID, "SectionCondition");
    if (uint32_t uiRet = ProfilePath(file, stRec.szPath, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_DeleteSectionFrame(section.c_str(), stRec.szSection, sizeof(stRec.szSection)))
        return Fail(uiRet, "DeleteSectionFrame");
    if (!MayReachSection(CMF_GetSessionID(pstReq), stRec.szSection, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "OtherVs");
    return Report(CFG_GetAllValueFromProfile(stRec.szPath, stRec.szSection, stRec.szLines), "GetAllValue");
}

// The one row that a function finds, or the reason why there is none.
template <class T>
uint32_t AnswerOne(uint32_t (*pfnFind)(const DMS_MSG *, T &, CFG_LOCAL_DATA *), uint32_t uiClassId,
                   const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "Query");
    T stRec{};
    if (uint32_t uiRet = pfnFind(pstReq, stRec, pstLocal))
        return AnswerNothing(pstReq, uiRet, uiClassId, pstLocal, ppstRsp);
    return AnswerRecords(pstReq, uiClassId, &stRec, 1, pstLocal, ppstRsp);
}

} // namespace

uint32_t CFG_QueryIniFile(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return AnswerOne(IniValue, CFG_CLASS_INI_VALUE, pstReq, pstLocal, ppstRsp);
}

uint32_t CFG_DispConfigFileInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return AnswerOne(IniSection, CFG_CLASS_INI_SECTION, pstReq, pstLocal, ppstRsp);
}

// --- Test runs and local backups ----------------------------------------------------------------------

namespace
{

uint32_t TestrunState(const DMS_MSG *pstReq, CFG_TESTRUN_DISP_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTrial)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHandle");
    stRec.uiState = pstTrial->enTestrunState;
    if (pstTrial->enTestrunState == CFG_TESTRUN_RUNNING) {
        uint32_t uiNow = 0, uiMs = 0;
        if (uint32_t uiRet = CFG_GetSecondNow(&uiNow, &uiMs))
            return Fail(uiRet, "GetSecondNow");
        const uint32_t uiElapsed = uiNow - pstTrial->uiTestrunStartTime, uiLimit = pstTrial->uiTimeLen / 1000;
        if (uiLimit <= uiElapsed)
            stRec.uiState = CFG_TESTRUN_STATE_EXPIRED;
        else
            stRec.uiSecondsLeft = uiLimit - uiElapsed;
    }
    memcpy(stRec.szPersistId, pstTrial->szPersistId, sizeof(stRec.szPersistId) - 1);
    stRec.usSessionId = pstTrial->usSessionId;
    return CFG_OK;
}

} // namespace

uint32_t CFG_QueryTestrunState(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return AnswerOne(TestrunState, CFG_CLASS_TESTRUN_STATE, pstReq, pstLocal, ppstRsp);
}

uint32_t CFG_QueryAutobakFileInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    enum Field : uint8_t { VIRTUAL_SYSTEM = 1, BACKUP_TIME = 2 };
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return AnswerNothing(pstReq, uiRet, CFG_CLASS_AUTOBAK_FILE, pstLocal, ppstRsp);
    uint32_t uiVrID = 0, uiNum = 0;
    std::string time;
    for (const QueryCondition &condition : conditions)
        if (condition.ucField == VIRTUAL_SYSTEM)
            uiVrID = condition.Number();
        else if (condition.ucField == BACKUP_TIME)
            time = condition.Text();
    CFG_DEBUG("query autobackup file vrid%d time %s", uiVrID, time.c_str());
    if (!MayReachVs(CMF_GetSessionID(pstReq), uiVrID, pstLocal))
        return AnswerNothing(pstReq, CFG_INFO_NOT_ALLOWED, CFG_CLASS_AUTOBAK_FILE, pstLocal, ppstRsp);
    CFG_AUTOBAK_FILE_DISP_REC *pstRecs = nullptr;
    if (uint32_t uiRet = CFG_AutoBakLoc_GetFileFileInfo(uiVrID, time.c_str(), &pstRecs, &uiNum, pstLocal)) {
        Fail(uiRet, "GetFileInfo");
        return AnswerNothing(pstReq, uiRet, CFG_CLASS_AUTOBAK_FILE, pstLocal, ppstRsp);
    }
    const Block<CFG_AUTOBAK_FILE_DISP_REC> recs(pstRecs);
    return AnswerRecords(pstReq, CFG_CLASS_AUTOBAK_FILE, pstRecs, uiNum, pstLocal, ppstRsp);
}

// --- Locations whose application data differ ----------------------------------------------------------

namespace
{

constexpr uint32_t LOCATION_WAIT_MS = 960000;

// The locations as they are at the first request; the query's context owns them.
uint32_t CollectLocations(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIRST_ROOM = 8;
    auto *pstQuery = NewBlock<CFG_APPDATA_DIFFLOC_QRY_CTX>(pstLocal);
    if (!pstQuery)
        return Fail(CFG_ERR_MALLOC_FAILED, "DiffLocContext");
    pstContext->pUserData = pstQuery;
    pstContext->pfnDestroy = CFG_FreeQryAppdataDiffLocList;
    pstQuery->pstLocVec = VEC_VectorInit_F(FIRST_ROOM, __FILE__, __LINE__);
    if (!pstQuery->pstLocVec)
        return Fail(CFG_ERR_MALLOC_FAILED, "DiffLocVector");
    if (uint32_t uiRet = DEP_GetAllSpecifyLocAppDataChkRslt(0, 0, pstQuery->pstLocVec)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Finish to query appdata diff loc list.");
        return Fail(uiRet, "GetLocListFail");
    }
    return CFG_OK;
}

uint32_t PrepareLocations(PartQuery &query, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (PartQuery::IsFirst(pstReq)) {
        const uint32_t uiRet = query.Begin(pstReq, LOCATION_WAIT_MS, pstLocal);
        return uiRet ? uiRet : CollectLocations(query.pstContext, pstLocal);
    }
    if (uint32_t uiRet = query.Continue(pstReq, pstLocal))
        return uiRet;
    CFG_DEBUG("CFG_QueryAppDataDiffLocListProc will restart a timer");
    Report(CFG_AdjustMsgTimeout(query.pstContext, LOCATION_WAIT_MS, pstLocal), "AdjustMsgTimeout");
    return CFG_OK;
}

void FillLocation(const CFG_APPDATA_DIFFLOC_QRY_CTX &stQuery, CFG_APPDATA_DIFFLOC_DISP_REC &stRow,
                  CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t KIND = 2;
    const auto ulLocId = reinterpret_cast<uintptr_t>(stQuery.pstLocVec->ppvIndex[stQuery.uiNext]);
    stRow = {};
    stRow.uiKind = KIND;
    stRow.uiLocId = static_cast<uint32_t>(ulLocId);
    stRow.uiPosition = stQuery.uiNext;
    if (uint32_t uiRet =
            CFG_GetOsnodeShowNameByLocId(stRow.uiLocId, stRow.szNodeName, sizeof(stRow.szNodeName), pstLocal))
        Fail(uiRet, "QryOsnodeNameFail");
}

// Rows from the next position on, as many as one answer takes.
uint32_t AddLocations(CFG_APPDATA_DIFFLOC_QRY_CTX &stQuery, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_APPDATA_DIFFLOC_DISP_REC> row(NewBlock<CFG_APPDATA_DIFFLOC_DISP_REC>(pstLocal));
    if (!row)
        return CFG_ERR_MALLOC_FAILED;
    uint32_t uiAdded = 0;
    while (uiAdded < CFG_DIFF_LOCATION_PART && stQuery.uiNext < stQuery.pstLocVec->uiActive) {
        FillLocation(stQuery, *row, pstLocal);
        const uint32_t uiRet = CMF_AddRec(pstRsp, row.get(), sizeof(*row), CFG_CLASS_DIFF_LOCATION);
        if (uiRet > PLT_QUERY_LAST_THAT_FITS)
            return uiAdded ? CFG_OK : uiRet; // the next answer begins with this one
        ++uiAdded;
        ++stQuery.uiNext;
        if (uiRet == PLT_QUERY_LAST_THAT_FITS)
            break;
    }
    return CFG_OK;
}

} // namespace

void CFG_FreeQryAppdataDiffLocList(void *pvContext, CFG_LOCAL_DATA *)
{
    auto *pstQuery = static_cast<CFG_APPDATA_DIFFLOC_QRY_CTX *>(pvContext);
    if (pstQuery && pstQuery->pstLocVec)
        VEC_VectorFree_F(pstQuery->pstLocVec, __FILE__, __LINE__);
    FreeBlock(pstQuery);
}

uint32_t CFG_ConstructAppDataDiffLocListQryRspMsg(DMS_MSG *pstReq, uint32_t uiNext, CFG_APPDATA_DIFFLOC_QRY_CTX *pstCtx,
                                                  uint32_t *puiEnd, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !pstCtx || !pstCtx->pstLocVec)
        return Fail(CFG_ERR_PARA_NULLPTR, "QryLocDiffFailed");
    if (uint32_t uiRet = AnswerNothing(pstReq, CFG_OK, CFG_CLASS_DIFF_LOCATION, pstLocal, ppstRsp))
        return Fail(uiRet, "QryLocDiffFailed");
    Msg rsp(std::exchange(*ppstRsp, nullptr));
    if (uint32_t uiRet = AddLocations(*pstCtx, rsp.get(), pstLocal))
        return Fail(uiRet, "QryLocDiffFailed");
    *puiEnd = pstCtx->uiNext >= pstCtx->pstLocVec->uiActive;
    if (!*puiEnd) {
        uint32_t uiRet = CMF_SetRetCode(rsp.get(), 0, PLT_QUERY_MORE);
        if (uiRet == CFG_OK)
            uiRet = CMF_AddOptionData(rsp.get(), &uiNext, sizeof(uiNext));
        if (uiRet)
            return Fail(uiRet, "QryLocDiffFailed");
    }
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_QueryAppDataDiffLocListProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDiffLoc");
    PartQuery query;
    if (uint32_t uiRet =
            DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &query.uiLrID, &query.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = query.FindQueue(pstLocal))
        return uiRet;
    uint32_t uiRet = PrepareLocations(query, pstReq, pstLocal), uiEnd = 0;
    if (uiRet == CFG_OK) {
        auto *pstLocations = static_cast<CFG_APPDATA_DIFFLOC_QRY_CTX *>(query.pstContext->pUserData);
        if (pstLocations->pstLocVec->uiActive > 0) {
            uiRet = CFG_ConstructAppDataDiffLocListQryRspMsg(pstReq, query.Number(), pstLocations, &uiEnd, ppstRsp,
                                                             pstLocal);
            if (uiRet == CFG_OK) {
                if (uiEnd)
                    query.End(pstLocal);
                return CFG_OK;
            }
        }
    }
    query.End(pstLocal);
    if (uint32_t uiAnswered = AnswerNothing(pstReq, uiRet, CFG_CLASS_DIFF_LOCATION, pstLocal, ppstRsp))
        return Fail(uiAnswered, "DataDiffLocQryFail");
    return CFG_OK;
}

// --- Results of clearing interfaces -------------------------------------------------------------------

uint32_t CFG_CreateClearIfCfgRsltAllRsp(uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_CLEAR_PART_CB *pstClear = CFG_GetCurClearPartHandle(uiVrID, pstLocal);
    if (!pstClear)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstClearPart");
    Block<CFG_CLEARIF_RSLT_DISP_REC> rows(NewBlock<CFG_CLEARIF_RSLT_DISP_REC>(pstLocal, CFG_CLEAR_RSLT_NUM));
    if (!rows)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstClearIfCfgRslt");
    uint32_t uiNum = 0;
    for (const CFG_CLEAR_IF_CFG_RSLT &stResult : ListOf<CFG_CLEAR_IF_CFG_RSLT>(pstClear->stRsltList)) {
        if (uiNum == CFG_CLEAR_RSLT_NUM)
            break;
        CFG_CLEARIF_RSLT_DISP_REC &stRow = rows.get()[uiNum++];
        CopyText(stRow.szIfName, stResult.acIfName);
        CopyText(stRow.szText, stResult.acRsltText);
    }
    return AnswerRecords(pstReq, CFG_CLASS_CLEARIF_RESULT, rows.get(), uiNum, pstLocal, ppstRsp);
}

uint32_t CFG_CreateClearIfCfgRsltOneRsp(uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint8_t FIELD_NAME = 1;
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    if (conditions.empty() || conditions[0].ucField != FIELD_NAME)
        return Fail(CFG_ERR_PARA_INVALID, "FieldcondErr");
    CFG_CLEARIF_RSLT_DISP_REC stRow{};
    if (uint32_t uiRet = CopyText(stRow.szIfName, conditions[0].Text().c_str()))
        return Fail(uiRet, "IfName");
    const CFG_CLEAR_IF_CFG_RSLT *pstResult = CFG_ClearPartCfgGetRsltRecByIfName(uiVrID, stRow.szIfName, pstLocal);
    CopyText(stRow.szText,
             pstResult ? pstResult->acRsltText : "The result of clear interface configuration is not exist.");
    return AnswerRecords(pstReq, CFG_CLASS_CLEARIF_RESULT, &stRow, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QueryClearIfCfgRslt(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryClearIf");
    uint32_t uiLrID = 0, uiVrID = 0;
    std::vector<QueryCondition> conditions;
    uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal);
    if (uiRet)
        Fail(uiRet, "GetDomainID");
    else if ((uiRet = ReadConditions(pstReq, conditions)) == CFG_OK && conditions.size() > 1) {
        CFG_DEBUG("QueryClearIfCfgRslt err(expect 1/0), ucCondNum = %u\r\n", static_cast<uint32_t>(conditions.size()));
        uiRet = CFG_ERR_PARA_INVALID;
    }
    if (uiRet == CFG_OK)
        uiRet = (conditions.empty() ? CFG_CreateClearIfCfgRsltAllRsp
                                    : CFG_CreateClearIfCfgRsltOneRsp)(uiVrID, pstReq, pstLocal, ppstRsp);
    return uiRet ? AnswerNothing(pstReq, uiRet, CFG_CLASS_CLEARIF_RESULT, pstLocal, ppstRsp) : CFG_OK;
}
