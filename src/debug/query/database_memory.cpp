// The memory that a database takes, table by table.
#include "debug/query/model_memory.h"
#include "debug/query/query_page.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t HEAD_SIZE = 1024;
constexpr uint32_t NAME_SIZE = 16;
constexpr uint32_t ROW_WIDTH = 50, ROW_WIDTH_MODEL = 57;

#define HYPHENS "--------------------------------------------------------------------------------\r\n"
constexpr char HEAD[] = "\r\n%u-%u-%u %u:%u:%u, Memory of config-data <%s>(%u) is %u Byte\r\n"
                        "The memory usage statistics of config-data:\r\n"
                        "   Schema size of config-data:         %u Byte\r\n"
                        "   Total record data size:             %u Byte\r\n"
                        "   Total index data size:              %u Byte\r\n"
                        "   Miscellaneous  size of config-data: %u Byte\r\n"
                        "The memory allocated for common resources of config-data component:\r\n"
                        "   Memory allocated for config-data resources: %u Byte\r\n"
                        "   Transaction statistics information:\r\n"
                        "      Initial transaction count:               %u\r\n"
                        "      Total transactions currently allocated:  %u%s\r\n"
                        "      Number of transactions in used state:    %u\r\n"
                        "      Number of transactions in free state:    %u\r\n" HYPHENS
                        "Table_Name       Table_Id         Using(Byte)%s\r\n" HYPHENS;
#undef HYPHENS

// Rows of the running database also name the model that owns the table.
bool ShowsModel(const CFG_DBG_QUERY_DB_INFO &stQuery)
{
    return stQuery.uiDbKind == CFG_CONFIG_DATA_RUNNING;
}

struct Figures {
    char szName[NAME_SIZE] = "";
    uint32_t uiBytes = 0;
    DBDBG_USAGE stUsage{};
    DBDBG_RESOURCE stResource{};

    uint32_t Read(const CMF_DB_REF &stRef)
    {
        if (uint32_t uiRet = CMF_DBInfo_GetDBName(&stRef, szName))
            return Fail(uiRet, "GetDBName");
        if (uint32_t uiRet = DBDBG_GetDbMemSize(stRef.uiDbId, &uiBytes))
            return Fail(uiRet, "GetDbMemSize");
        if (uint32_t uiRet = DBDBG_GetDbMemUsageStats(stRef.uiDbId, &stUsage))
            return Fail(uiRet, "GetDbMemUsageStats");
        return Report(DBDBG_GetCommResourceInfo(&stResource), "GetCommResourceInfo");
    }
};

// 0 for a table that no class describes.
uint16_t ModelOf(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMasterDbId = CFG_DB_NONE, uiClassId = 0;
    MIM_CLASS_INFO stClass{};
    if (CFG_GetMasterDBID(&uiMasterDbId, pstLocal) == CFG_OK &&
        MIM_LIB_GetDimCidByDBTblId(uiMasterDbId, usTblId, &uiClassId) == CFG_OK)
        MIM_LIB_GetCfgClassInfo(uiMasterDbId, uiClassId, &stClass, pstLocal);
    return stClass.usModelId;
}

uint32_t WriteRow(const CFG_DBG_QUERY_DB_INFO &stQuery, const char *szName, uint16_t usTblId, char *szText,
                  uint32_t uiWidth, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBytes = 0;
    if (uint32_t uiRet = DBDBG_GetTblMemSize(stQuery.stRef.uiDbId, usTblId, &uiBytes))
        return Fail(uiRet, "GetTblMemSize");
    if (ShowsModel(stQuery))
        snprintf_truncated_s(szText, uiWidth + 1, "%-16s 0x%-4x           %-10u     0x%-4x\r\n", szName, usTblId,
                             uiBytes, ModelOf(usTblId, pstLocal));
    else
        snprintf_truncated_s(szText, uiWidth + 1, "%-16s 0x%-4x           %-10u    \r\n", szName, usTblId, uiBytes);
    return CFG_OK;
}

} // namespace

uint32_t CFG_DBG_GetTblNameList(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_DBInfo_GetTableCount(&pstQuery->stRef, &uiNum))
        return Fail(uiRet, "GetTableCount");
    if (uiNum == 0)
        return CFG_OK;
    Block<char> pcNames(NewBlock<char>(pstLocal, uiNum * NAME_SIZE));
    Block<char *> ppcNames(NewBlock<char *>(pstLocal, uiNum));
    if (!pcNames || !ppcNames)
        return Fail(CFG_ERR_MALLOC_FAILED, "TblNameList");
    for (uint32_t n = 0; n < uiNum; ++n)
        ppcNames.get()[n] = pcNames.get() + n * NAME_SIZE;
    if (uint32_t uiRet = CMF_DBInfo_GetTableNames(&pstQuery->stRef, &uiNum, ppcNames.get()))
        return Fail(uiRet, "GetTableNames");
    FreeBlock(pstQuery->pcNames);
    FreeBlock(pstQuery->ppcNames);
    pstQuery->pcNames = pcNames.release();
    pstQuery->ppcNames = ppcNames.release();
    pstQuery->uiNamePos = 0;
    pstQuery->uiNameNum = uiNum;
    return CFG_OK;
}

uint32_t CFG_DBG_FmtDBMemInfoDispHead(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    if (uiSize < HEAD_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "uiBufLeft");
    Figures figures;
    if (uint32_t uiRet = figures.Read(pstQuery->stRef))
        return uiRet;
    CMF_DATETIME stNow{};
    CMF_GetCurrentTime(&stNow);
    const bool bModel = ShowsModel(*pstQuery);
    const DBDBG_USAGE &stUsage = figures.stUsage;
    const DBDBG_RESOURCE &stResource = figures.stResource;
    snprintf_truncated_s(szText, HEAD_SIZE, HEAD, stNow.usYear, stNow.ucMonth, stNow.ucDay, stNow.ucHour,
                         stNow.ucMinute, stNow.ucSecond, figures.szName, pstQuery->stRef.uiDbId, figures.uiBytes,
                         stUsage.uiSchema, stUsage.uiRecords, stUsage.uiIndexes, stUsage.uiOther, stResource.uiBytes,
                         stResource.uiInitTrans, stResource.uiAllocTrans, bModel ? "" : " Byte", stResource.uiUsedTrans,
                         stResource.uiFreeTrans, bModel ? "    ModID" : "");
    *puiLen = static_cast<uint32_t>(strlen(szText));
    return CFG_OK;
}

uint32_t CFG_DBG_FmtMemInfoOfTbls(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                                  CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiWidth = ShowsModel(*pstQuery) ? ROW_WIDTH_MODEL : ROW_WIDTH;
    const uint32_t uiEnd = EndOfRows(pstQuery->uiNamePos, pstQuery->uiNameNum, uiSize, uiWidth);
    *puiLen = 0;
    for (uint32_t n = pstQuery->uiNamePos; n < uiEnd; ++n) {
        const char *szName = pstQuery->ppcNames[n];
        uint16_t usTblId = 0;
        if (uint32_t uiRet = CMF_DBInfo_GetTableId(&pstQuery->stRef, szName, &usTblId))
            return Fail(uiRet, "GetTableId");
        if (CMF_IsDimDevelopClass(szName, pstLocal))
            continue;
        if (uint32_t uiRet = WriteRow(*pstQuery, szName, usTblId, szText + *puiLen, uiWidth, pstLocal))
            return uiRet;
        *puiLen += uiWidth;
    }
    pstQuery->uiNamePos = uiEnd;
    return CFG_OK;
}

uint32_t CFG_DBG_QueryDBMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG *pstRsp)
{
    if (pstQuery->uiByModel == 1 && pstQuery->uiDbKind == CFG_DB_MASTER)
        return CFG_DBG_QueryMasterDBMemInfoByModel(pstQuery, puiDone, pstLocal, pstRsp);
    if (pstQuery->uiDbKind == CFG_DB_TDB)
        return CFG_DBG_QueryTdbMemInfo(pstQuery, puiDone, pstLocal, pstRsp);
    return CFG_DBG_QueryNormalDBMemInfo(pstQuery, puiDone, pstLocal, pstRsp);
}

uint32_t CFG_DBG_QueryNormalDBMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG *pstRsp)
{
    auto Write = [&](QueryText &text) -> uint32_t {
        if (pstQuery->uiNameNum == 0) {
            if (uint32_t uiRet = text.Add([&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
                    return CFG_DBG_FmtDBMemInfoDispHead(pstQuery, szText, uiSize, puiLen);
                }))
                return uiRet;
            if (uint32_t uiRet = CFG_DBG_GetTblNameList(pstQuery, pstLocal))
                return uiRet;
        }
        return text.Add([&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_FmtMemInfoOfTbls(pstQuery, szText, uiSize, puiLen, pstLocal);
        });
    };
    return AnswerPage(*pstQuery, puiDone, pstLocal, pstRsp, Write,
                      [&] { return pstQuery->uiNamePos < pstQuery->uiNameNum; });
}
