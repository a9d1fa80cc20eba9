#include "debug/query/database_query.h"

#include "debug/query/query_page.h"
#include "debug/query/table_listing.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/verification/self_healing.h"
#include "query/condition.h"

namespace
{

constexpr uint32_t NAME_SIZE = 16; // of tables and fields
constexpr uint8_t MIN_CONDITIONS = 2;
constexpr uint32_t INFO_STANDBY_NOT_READY = 78;

enum ConditionField : uint8_t {
    COND_DB_KIND = 1,
    COND_TABLE = CFG_DBG_COND_TABLE,
    COND_QUERY_TYPE = 3,
    COND_SKIP = 4,
    COND_IGNORED = 5,
    COND_FIELD = 7,
    COND_MAX_ROW = 8,
    COND_IGNORED_2 = 9,
    COND_LOCATION = 10,
    COND_BY_MODEL = 11,
};

template <class T> void FreeAndClear(T *&pBlock)
{
    FreeBlock(pBlock);
    pBlock = nullptr;
}

// ---- Conditions

// A name that is too long names nothing.
void TakeName(char (&szName)[NAME_SIZE], const QueryCondition &condition)
{
    Report(CopyText(szName, condition.Text().c_str()), "memcpy_s");
}

uint32_t TakeCondition(CFG_DBG_QUERY_DB_INFO &stQuery, const QueryCondition &condition, char (&szTable)[NAME_SIZE])
{
    switch (condition.ucField) {
    case COND_DB_KIND:
        stQuery.uiDbKind = condition.Number();
        break;
    case COND_TABLE:
        TakeName(szTable, condition);
        break;
    case COND_QUERY_TYPE:
        stQuery.uiQueryType = condition.Number();
        break;
    case COND_SKIP:
        stQuery.uiSkip = condition.Number();
        break;
    case COND_FIELD:
        TakeName(stQuery.szField, condition);
        stQuery.uiOneField = 1;
        break;
    case COND_MAX_ROW:
        stQuery.uiMaxRow = condition.Number();
        break;
    case COND_LOCATION:
        stQuery.uiLocId = condition.Number();
        break;
    case COND_BY_MODEL:
        stQuery.uiByModel = condition.Number();
        break;
    case COND_IGNORED:
    case COND_IGNORED_2:
        break;
    default:
        return Fail(CFG_ERR_PARA_INVALID, "pstCondItem");
    }
    return CFG_OK;
}

uint32_t ReadQuery(CFG_DBG_QUERY_DB_INFO &stQuery, char (&szTable)[NAME_SIZE])
{
    uint8_t ucNum = 0;
    if (uint32_t uiRet = CMF_GetCondNum(stQuery.pstConds, &ucNum))
        return Fail(uiRet, "GetCondNum");
    for (uint8_t n = 0; n < ucNum; ++n) {
        QueryCondition condition{};
        if (uint32_t uiRet = ReadCondition(stQuery.pstConds, n, condition))
            return uiRet;
        if (uint32_t uiRet = TakeCondition(stQuery, condition, szTable))
            return uiRet;
    }
    return ucNum < MIN_CONDITIONS ? Fail(CFG_ERR_PARA_INVALID, "ucCondIndex") : CFG_OK;
}

uint32_t FindDatabase(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    uint32_t uiRet = CFG_GetQueryDbId(pstQuery, &uiDbId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_DBG_SetQueryDbId(pstQuery, uiDbId, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "pstDBQueryInfo");
    return pstQuery->uiDbKind == CFG_DB_TDB ? uint32_t{PLT_DB_NO_DATABASE} : uiRet;
}

uint32_t FindTable(CFG_DBG_QUERY_DB_INFO *pstQuery, const char *szTable, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_TPC_GetTblId(pstQuery->stRef.uiDbId, szTable, &pstQuery->usTblId))
        return Fail(uiRet, "CFG_GET_TBLID");
    const bool bFound = !pstQuery->uiOneField || CFG_DBG_IsTheFieldExistence(pstQuery, pstLocal) == CFG_OK;
    return bFound ? CFG_OK : uint32_t{PLT_DB_NO_FIELD};
}

bool IsAboutOneTable(uint32_t uiQueryType)
{
    return uiQueryType == CFG_QUERY_TABLE_DATA || uiQueryType == CFG_QUERY_TABLE_FIELD ||
           uiQueryType == CFG_QUERY_TABLE_INDEX;
}

// ---- Pages

bool IsStandby(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY;
}

uint32_t ShowAndQuery(const char *szKind, CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                      DMS_MSG *pstRsp)
{
    CFG_DEBUG("\r\nQuery %s (%u), database 0x%x.\r\n", szKind, pstQuery->uiDbKind, pstQuery->stRef.uiDbId);
    return CFG_DBG_QuerySpecialDB(pstQuery, puiDone, pstLocal, pstRsp);
}

// The pages of one difference database after the other. Lists of fields and indexes end with the first.
uint32_t WalkDifferences(CFG_DBG_QUERY_DB_FN *pfnPage, bool bAll, CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone,
                         CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    if (pstQuery->uiRestart) {
        CFG_DBG_ResetQueryDbHandle(pstQuery, pstLocal);
        if (uint32_t uiRet = CFG_DBG_GetQueryDbCondition(pstQuery, pstLocal))
            return Fail(uiRet, "QueryDbCondition");
    }
    if (uint32_t uiRet = pfnPage(pstQuery, puiDone, pstLocal, pstRsp))
        return uiRet;
    pstQuery->uiRestart = *puiDone;
    if (!*puiDone || !bAll)
        return CFG_OK;
    const uint32_t uiSlotNum = pstLocal->stQuery.uiSynCfgDiffPolicyValue ? CFG_SYNDIFF_CACHE_NUM : 1;
    uint32_t uiDbId = CFG_DB_NONE;
    if (++pstQuery->uiTdbIndex >= uiSlotNum || CFG_GetTDBID(pstQuery->uiTdbIndex, &uiDbId, pstLocal) != CFG_OK)
        return CFG_OK;
    return AnnounceNextPage(*pstQuery, puiDone, pstRsp);
}

struct KindRow {
    CFG_DBG_QUERY_DB_FN *pfn; // null: its tables are not shown
    bool bPlain;              // there is no candidate on top of it
};
constexpr KindRow KINDS[] = {
    {CFG_DBG_QueryMasterDB, false},   {CFG_DBG_QueryCDB, false},
    {CFG_DBG_QueryRDB, false},        {nullptr, false},
    {CFG_DBG_QueryConfigDB, false},   {nullptr, false},
    {CFG_DBG_QuerySpecDB, true},      {CFG_DBG_QueryBaseRDB, false},
    {CFG_DBG_QueryDynDB, true},       {CFG_DBG_QueryTDB, false},
    {CFG_DBG_QueryAppMasterDB, true},
};

} // namespace

// ---- Handles

CFG_DBG_QUERY_DB_INFO *CFG_DBG_GetQueryDbHandle(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return nullptr;
    for (CFG_DBG_QUERY_DB_INFO &stQuery : ListOf<CFG_DBG_QUERY_DB_INFO>(pstLocal->stDebug.stQueryDbList))
        if (stQuery.usSessionId == usSessionId)
            return &stQuery;
    return nullptr;
}

uint32_t CFG_DBG_InsertQueryDbHandle(uint16_t usSessionId, uint32_t uiTransNo, const CMF_ATOM *pstConds,
                                     CFG_DBG_QUERY_DB_INFO **ppstQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !ppstQuery)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDbHandle");
    auto *pstQuery = NewBlock<CFG_DBG_QUERY_DB_INFO>(pstLocal);
    if (!pstQuery)
        return Fail(CFG_ERR_MALLOC_FAILED, "QueryDbHandle");
    pstQuery->stRef = {CFG_DB_NONE, CFG_DB_NONE, 0};
    pstQuery->usSessionId = usSessionId;
    pstQuery->uiTransNo = uiTransNo;
    pstQuery->pstConds = pstConds;
    pstQuery->uiRestart = 1;
    pstQuery->uiSelect = CFG_DB_NONE;
    PLT_ListAddHead(&pstLocal->stDebug.stQueryDbList, &pstQuery->stNode);
    *ppstQuery = pstQuery;
    return CFG_OK;
}

void CFG_DBG_ResetQueryDbHandle(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQuery)
        return;
    EndQuerySelect(*pstQuery);
    FreeAndClear(pstQuery->pcNames);
    FreeAndClear(pstQuery->ppcNames);
    FreeAndClear(pstQuery->pstFields);
    FreeAndClear(pstQuery->pstIndices);
    FreeAndClear(pstQuery->pstListFields);
    FreeAndClear(pstQuery->pstModelMem);
    pstQuery->uiNamePos = pstQuery->uiNameNum = 0;
    pstQuery->uiFieldNum = 0;
    pstQuery->uiIndexNum = pstQuery->uiIndexPos = 0;
    pstQuery->uiListFieldNum = pstQuery->uiListFieldPos = 0;
    pstQuery->uiSkip = pstQuery->uiSent = pstQuery->uiAvailable = pstQuery->uiRecLen = 0;
    pstQuery->uiNameLineDue = 0;
    StopTimer(pstQuery->stTimer, pstLocal);
}

void CFG_DBG_DestoryQueryDbHandle(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQuery) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return;
    }
    PLT_ListRemove(&pstLocal->stDebug.stQueryDbList, &pstQuery->stNode);
    CFG_DBG_ResetQueryDbHandle(pstQuery, pstLocal);
    // A query that was refused has no copy of its own, and must leave that of another session alone.
    const uint32_t uiDbId = pstQuery->stRef.uiDbId;
    if (uiDbId != CFG_DB_NONE && pstQuery->uiDbKind == CFG_DB_BASE_RDB) {
        Report(CFG_DropTempBaseRDB(uiDbId, pstLocal), "dropbaseerr");
    } else if (uiDbId != CFG_DB_NONE && pstQuery->uiDbKind == CFG_DB_APP_MASTER) {
        Report(CFG_DropTempAppMasterDB(uiDbId, pstLocal), "dropappmdberr");
    }
    FreeBlock(pstQuery);
}

void CFG_DestoryDbgQueryDbCb(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    while (auto *pstQuery = ListHead<CFG_DBG_QUERY_DB_INFO>(pstLocal->stDebug.stQueryDbList))
        CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
}

uint32_t CFG_DbDebugTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstPara->ullOwner)
        return Fail(CFG_ERR_PARA_INVALID, "DbDebugTimeout");
    if (auto *pstQuery = CFG_DBG_GetQueryDbHandle(static_cast<uint16_t>(pstPara->ullOwner), pstLocal))
        CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
    return CFG_OK;
}

// ---- What is asked for

uint32_t CFG_DBG_GetQueryDbCondition(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQuery || !pstQuery->pstConds || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDbCondition");
    char szTable[NAME_SIZE] = "";
    if (uint32_t uiRet = ReadQuery(*pstQuery, szTable))
        return uiRet;
    if (uint32_t uiRet = CFG_CheckDbType(pstQuery, pstLocal))
        return uiRet;
    if (uint32_t uiRet = FindDatabase(pstQuery, pstLocal))
        return uiRet;
    if (IsAboutOneTable(pstQuery->uiQueryType))
        if (uint32_t uiRet = FindTable(pstQuery, szTable, pstLocal))
            return uiRet;
    return CFG_DBG_GetClassIdbyClassName(pstQuery, szTable, pstLocal);
}

// ---- One page

uint32_t CFG_DBG_DbgQueryDbProc(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG *pstRsp)
{
    if (!pstQuery || !puiDone || !pstLocal || !pstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DbgQueryDb");
    *puiDone = 1;
    const bool bKnown = pstQuery->uiDbKind < std::size(KINDS);
    if (bKnown && KINDS[pstQuery->uiDbKind].bPlain)
        pstQuery->stRef.bPlain = 1;
    if (pstQuery->uiQueryType == CFG_QUERY_DB_MEMORY)
        return CFG_DBG_QueryDBMemInfo(pstQuery, puiDone, pstLocal, pstRsp);
    if (!bKnown || !KINDS[pstQuery->uiDbKind].pfn)
        return Fail(CFG_ERR_PARA_INVALID, "uiDBType");
    return KINDS[pstQuery->uiDbKind].pfn(pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QuerySpecialDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG *pstRsp)
{
    switch (pstQuery->uiQueryType) {
    case CFG_QUERY_TABLE_DATA:
        return pstQuery->usTblId < UINT16_MAX
                   ? CFG_DBG_QueryTblData(pstQuery, pstQuery->usTblId, puiDone, pstLocal, pstRsp)
                   : Fail(CFG_ERR_PARA_INVALID, "usTableId");
    case CFG_QUERY_TABLE_LIST:
        return CFG_DBG_QueryTblList(pstQuery, puiDone, pstLocal, pstRsp);
    case CFG_QUERY_TABLE_FIELD:
        return CFG_DBG_QueryTblField(pstQuery, pstQuery->usTblId, puiDone, pstLocal, pstRsp);
    case CFG_QUERY_TABLE_INDEX:
        return CFG_DBG_QueryTblIndex(pstQuery, pstQuery->usTblId, puiDone, pstLocal, pstRsp);
    default:
        return Fail(CFG_ERR_PARA_INVALID, "uiQueryType");
    }
}

// While the standby's copy is being replaced there is nothing sound to show.
uint32_t CFG_DBG_QueryMasterDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG *pstRsp)
{
    if (IsStandby(pstLocal) && CFG_IsBakDBRestoring(pstLocal))
        return CFG_OK;
    return ShowAndQuery("CFG_DB_MASTER", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryCDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    return ShowAndQuery("CFG_DB_CANDIDATE", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryRDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    if (!IsStandby(pstLocal) || (CMF_IsSystemDataBatchBakEnd() && !CFG_IsBakDBRestoring(pstLocal)))
        return ShowAndQuery("CFG_CONFIG_DATA_RUNNING", pstQuery, puiDone, pstLocal, pstRsp);
    Note("BatchBakNotEnd");
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstRsp, 0, 0, 0))
        return Fail(uiRet, "AddOpInfoArea");
    return Report(CMF_AddInfoItem(pstRsp, INFO_STANDBY_NOT_READY), "AddInfoItem");
}

uint32_t CFG_DBG_QueryConfigDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG *pstRsp)
{
    return ShowAndQuery("CFG_DB_CONFIG", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QuerySpecDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG *pstRsp)
{
    return ShowAndQuery("CFG_DB_SPEC", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryBaseRDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG *pstRsp)
{
    return ShowAndQuery("base running database", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryDynDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                            DMS_MSG *pstRsp)
{
    return ShowAndQuery("CFG_DB_DYN", pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryTDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    const bool bAll = pstQuery->uiQueryType == CFG_QUERY_TABLE_DATA || pstQuery->uiQueryType == CFG_QUERY_TABLE_LIST;
    CFG_DEBUG("\r\nQuery CFG_DB_TDB (%u), slot %u.\r\n", pstQuery->uiDbKind, pstQuery->uiTdbIndex);
    return WalkDifferences(CFG_DBG_QuerySpecialDB, bAll, pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryTdbMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                 DMS_MSG *pstRsp)
{
    return WalkDifferences(CFG_DBG_QueryNormalDBMemInfo, true, pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryAppMasterDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG *pstRsp)
{
    return ShowAndQuery("application master database", pstQuery, puiDone, pstLocal, pstRsp);
}
