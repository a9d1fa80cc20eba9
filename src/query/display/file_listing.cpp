#include "query/display/file_listing.h"

#include "file/configuration_file.h"
#include "file/file_list.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include "query/answer.h"
#include "query/condition.h"
#include "query/part_query.h"

namespace
{

constexpr uint32_t WAIT_MS = 3600000;
constexpr uint32_t KEY_SIZE = 128, KEY_MIN = 5;

// The next batch of files as rows, by either of the two functions that read a folder.
using ReadFolder = uint32_t (*)(CFG_WAIT_MSG_BUF *, const char *, DLL_LIST *, uint32_t *, CFG_LOCAL_DATA *);

uint32_t GetRows(const char *szWho, ReadFolder pfnRead, uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq,
                 CFG_WAIT_MSG_BUF *pstContext, CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, uint32_t *puiEnd,
                 CFG_LOCAL_DATA *pstLocal)
{
    *ppstRec = nullptr;
    *puiNum = 0;
    CFG_DEBUG("%s: usSessionId=0x%x, uiTransId=0x%x.", szWho, pstContext->usSessionId, pstContext->uiTransNo);
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetCfgFilesDirPath(uiLrID, uiVrID, szDir, pstLocal))
        return Fail(uiRet, "GetCfgFilesDir");
    CFG_DEBUG("%s: aucDirPath=%s.", szWho, szDir);
    DLL_LIST stFiles;
    PLT_ListInit(&stFiles);
    uint32_t uiRet = pfnRead(pstContext, szDir, &stFiles, puiEnd, pstLocal);
    if (uiRet)
        Fail(uiRet, "QueryFileList");
    else if ((uiRet = CFG_FilterCfgFileRecs(pstReq, &stFiles, szDir, puiEnd, ppstRec, puiNum, pstLocal)))
        Fail(uiRet, "FilterCfgFile");
    DLL_FreeAll(&stFiles, CFG_FreeCfgFileNode);
    return uiRet;
}

// A .dat file is only listed when the system could start from it.
bool IsListed(const char *szDir, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDatFile(szName, pstLocal))
        return true;
    const std::string path = std::string(szDir) + szName;
    const bool bIsBareDatabase = pstLocal->stPolicy.ucDatContent == CFG_DAT_JUST_DATABASE;
    return (bIsBareDatabase && !CMF_IsZipFile(path.c_str())) ||
           CFG_IsDatStartupFileValid(InnerStartupFile(path.c_str()).Path(), pstLocal);
}

} // namespace

uint32_t CFG_BeginGetCfgFileRecs(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext,
                                 CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, uint32_t *puiEnd,
                                 CFG_LOCAL_DATA *pstLocal)
{
    return GetRows("CFG_BeginGetCfgFileRecs", CFG_QueryFileListByDir, uiLrID, uiVrID, pstReq, pstContext, ppstRec,
                   puiNum, puiEnd, pstLocal);
}

uint32_t CFG_ContinueGetCfgFileRecs(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext,
                                    CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, uint32_t *puiEnd,
                                    CFG_LOCAL_DATA *pstLocal)
{
    return GetRows("CFG_ContinueGetCfgFileRecs", CFG_ContinueQueryFileListByDir, uiLrID, uiVrID, pstReq, pstContext,
                   ppstRec, puiNum, puiEnd, pstLocal);
}

void CFG_SetCfgFileRec(const CFG_CFGFILE_NODE *pstNode, CFG_CFGFILE_DISP_REC *pstRec)
{
    const KEL_VFS_FIND &stFile = pstNode->stFile;
    *pstRec = {};
    strncpy_s(pstRec->szName, sizeof(pstRec->szName), stFile.szName, sizeof(pstRec->szName) - 1);
    pstRec->uiSize = static_cast<uint32_t>(std::min<uint64_t>(stFile.ullSize, UINT32_MAX));
    QEB_SYSTIME stLocalTime{};
    if (KEL_TzGmt2LocalTime(&stFile.stGmt, &stLocalTime) == CFG_OK)
        pstRec->stTime = {stLocalTime.usYear, stLocalTime.ucMonth,  stLocalTime.ucDay,
                          stLocalTime.ucHour, stLocalTime.ucMinute, stLocalTime.ucSecond};
}

bool CFG_IsConfigFile(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsMatchConfigFilePostfix(szName, 1, pstLocal);
}

uint32_t CFG_GetCfgFileQueryCond(const DMS_MSG *pstReq, uint32_t *puiIsKey, char *szKey, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t FIELD_NAME = 1;
    *puiIsKey = 0;
    szKey[0] = '\0';
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    if (conditions.empty())
        return CFG_OK;
    if (conditions.size() > 1)
        return Fail(CFG_ERR_INVLID_QUERY_COND, "ucCondNum");
    if (conditions[0].ucField != FIELD_NAME)
        return Fail(CFG_ERR_INVLID_QUERY_COND, "FieldID");
    const std::string name = conditions[0].Text();
    const size_t ulLen = conditions[0].value.size();
    if (ulLen < KEY_MIN || ulLen > KEY_SIZE || name.size() >= KEY_SIZE || !CFG_IsConfigFile(name.c_str(), pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "usFieldLen");
    strcpy_s(szKey, KEY_SIZE, name.c_str());
    *puiIsKey = 1;
    return CFG_OK;
}

uint32_t CFG_FilterCfgFileRecs(DMS_MSG *pstReq, const DLL_LIST *pstFileList, const char *szDir, uint32_t *puiEnd,
                               CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    *ppstRec = nullptr;
    *puiNum = 0;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    if (pstFileList->uiCount == 0) {
        CFG_DEBUG("CFG_FilterCfgFileRecs: There is no file, usSessionId=0x%x.", usSessionId);
        return CFG_OK;
    }
    char szKey[KEY_SIZE] = "";
    uint32_t uiIsKey = 0;
    if (uint32_t uiRet = CFG_GetCfgFileQueryCond(pstReq, &uiIsKey, szKey, pstLocal))
        return uiRet;
    CFG_DEBUG("CFG_FilterCfgFileRecs: Query condtion, bIsKeyQuery=%u, acKeyValue=%s.", uiIsKey, szKey);
    Block<CFG_CFGFILE_DISP_REC> recs(NewBlock<CFG_CFGFILE_DISP_REC>(pstLocal, pstFileList->uiCount));
    if (!recs)
        return Fail(CFG_ERR_MALLOC_FAILED, "CfgFileRecs");
    uint32_t uiNum = 0;
    for (const CFG_CFGFILE_NODE &stFile : ListOf<CFG_CFGFILE_NODE>(*pstFileList)) {
        const char *szName = stFile.stFile.szName;
        if (uiIsKey && strcmp(szName, szKey) != 0)
            continue;
        if (!uiIsKey && !IsListed(szDir, szName, pstLocal))
            continue;
        CFG_SetCfgFileRec(&stFile, &recs.get()[uiNum++]);
        if (uiIsKey) {
            *puiEnd = 1;
            break;
        }
    }
    if (uiNum == 0) {
        CFG_DEBUG("CFG_FilterCfgFileRecs: There is no configuration file, usSessionId=0x%x.", usSessionId);
        return CFG_OK;
    }
    *ppstRec = recs.release();
    *puiNum = uiNum;
    return CFG_OK;
}

uint32_t CFG_CreateQueryCfgFilesRsp(const DMS_MSG *pstReq, uint32_t uiNum, const CFG_CFGFILE_DISP_REC *pstRec,
                                    uint32_t uiEnd, uint32_t uiNext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiResult = uiEnd ? PLT_QUERY_COMPLETE : PLT_QUERY_MORE;
    CFG_DEBUG("CFG_CreateQueryCfgFilesRsp: uiRecNum=0x%x, uiRetCode=0x%x, OptionData=0x%x.", uiNum, uiResult, uiNext);
    if (uint32_t uiRet = CFG_CreateQueryCfgRsp(pstReq, uiResult, CFG_CLASS_CFG_FILES, sizeof(*pstRec), uiNum, pstRec,
                                               pstLocal, ppstRsp))
        return Fail(uiRet, "CreateQueryCfgRsp");
    if (uiEnd)
        return CFG_OK;
    const uint32_t uiRet = CMF_AddOptionData(*ppstRsp, &uiNext, sizeof(uiNext));
    if (uiRet == CFG_OK)
        return CFG_OK;
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;
    return Fail(uiRet, "AddOptionData");
}

uint32_t CFG_CreateQueryCfgFilesRspWithInfocode(const DMS_MSG *pstReq, uint32_t uiRet, DMS_MSG **ppstRsp)
{
    constexpr uint16_t OPERATION = 13;
    constexpr uint32_t INFO_CONDITION = 44611, INFO_FILE_NAME = 44613;
    *ppstRsp = nullptr;
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiMade = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiMade, "CreateOneMsgEx");
    Msg rsp(pstRsp);
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    if (uint32_t uiAdded = CMF_AddOpInfoArea(pstRsp, OPERATION, uiRet, 0))
        return Fail(uiAdded, "AddOpInfoArea");
    if (uiRet == CFG_ERR_INVLID_QUERY_COND)
        CMF_AddInfoItem(pstRsp, INFO_CONDITION);
    else if (uiRet == CFG_ERR_FILENAME_INVALID)
        CMF_AddInfoItem(pstRsp, INFO_FILE_NAME);
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_QueryCfgFiles(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    PartQuery query;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &query.uiLrID, &query.uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_CFG_FILES, pstLocal, ppstRsp);
    }
    CFG_DEBUG("CFG_QueryCfgFilesProc: SessionId=0x%x, OptionSize=0x%x.", usSessionId, CMF_GetOptionSize(pstReq));
    const bool bFirst = PartQuery::IsFirst(pstReq);
    if (uint32_t uiRet = query.FindQueue(pstLocal))
        return uiRet;
    if (uint32_t uiRet = bFirst ? query.Begin(pstReq, WAIT_MS, pstLocal) : query.Continue(pstReq, pstLocal))
        return uiRet;

    CFG_CFGFILE_DISP_REC *pstRec = nullptr;
    char szKey[KEY_SIZE] = "";
    uint32_t uiIsKey = 0, uiNum = 0, uiEnd = 0;
    uint32_t uiRet = (bFirst ? CFG_BeginGetCfgFileRecs : CFG_ContinueGetCfgFileRecs)(
        query.uiLrID, query.uiVrID, pstReq, query.pstContext, &pstRec, &uiNum, &uiEnd, pstLocal);
    const Block<CFG_CFGFILE_DISP_REC> recs(pstRec);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetCfgFileQueryCond(pstReq, &uiIsKey, szKey, pstLocal);
    if (uiRet || (uiIsKey && uiEnd && uiNum == 0)) {
        if (uiRet)
            Fail(uiRet, "QueryCfgFile");
        query.End(pstLocal);
        return CFG_CreateQueryCfgFilesRspWithInfocode(pstReq, uiRet, ppstRsp);
    }
    uiRet = CFG_CreateQueryCfgFilesRsp(pstReq, uiNum, pstRec, uiEnd, query.Number(), pstLocal, ppstRsp);
    if (uiRet)
        Fail(uiRet, "QueryCfgFile");
    if (uiRet || uiEnd)
        query.End(pstLocal);
    return uiRet;
}

uint32_t CFG_QueryCfgFilesProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!CMF_IsCancelReq(pstReq)) {
        return Report(CFG_QueryCfgFiles(pstReq, pstLocal, ppstRsp), "QueryCfgFiles");
    }
    PartQuery query;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &query.uiLrID, &query.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = query.FindQueue(pstLocal))
        return uiRet;
    if (uint32_t uiRet = query.Continue(pstReq, pstLocal))
        return uiRet;
    CFG_DEBUG("CFG_QueryCfgFilesProc: cancel query, usSessionID=0x%x, uiTransNo=0x%x.", usSessionId, query.Number());
    return query.End(pstLocal);
}
