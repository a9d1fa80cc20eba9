#include "query/application/application_file_query.h"

#include <algorithm>
#include <string_view>

#include "checkpoint/automatic/automatic.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "file/configuration_file.h"
#include "file/file_list.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/depository/files.h"
#include "platform/system/place.h"
#include "platform/system/startup_package.h"
#include "query/application/special_name.h"
#include "query/condition.h"
#include "query/part_query.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t VSYS_NAME_SIZE = 64;
constexpr uint32_t NOT_GIVEN = 0xFFFFFFFF;
constexpr uint32_t ARCHIVE_MAX_BYTES = 0x6400000;

#pragma pack(push, 1)
struct TextRecord {
    uint8_t aucOther[CFG_BUILDRUN_REC_TEXT_OFFSET];
    char szText[CFG_BUILDRUN_REC_TEXT_SIZE];
    uint8_t aucRest[CFG_BUILDRUN_REC_SIZE - CFG_BUILDRUN_REC_TEXT_OFFSET - CFG_BUILDRUN_REC_TEXT_SIZE];
};
#pragma pack(pop)
static_assert(sizeof(TextRecord) == CFG_BUILDRUN_REC_SIZE);

// False when the text is too long.
template <size_t N> bool TakeText(const QueryCondition &cond, char (&szText)[N])
{
    return CopyText(szText, cond.Text().c_str()) == CFG_OK;
}

// What a request asks for.
struct Wanted {
    uint32_t uiLrID = NOT_GIVEN, uiVrID = NOT_GIVEN;
    uint16_t usSessionId = CFG_SESSION_NONE;
    char szFile[255] = "";
};

uint32_t ReadWanted(const DMS_MSG *pstReq, Wanted &stWanted, CFG_LOCAL_DATA *pstLocal)
{
    stWanted.usSessionId = CMF_GetSessionID(pstReq);
    bool bNamed = false;
    uint32_t uiRet = CFG_OK;
    auto Take = [&](const QueryCondition &cond) {
        switch (cond.ucField) {
        case CFG_BUILDRUN_FIELD_LS:
            stWanted.uiLrID = cond.Number();
            return true;
        case CFG_BUILDRUN_FIELD_VS:
            stWanted.uiVrID = cond.Number();
            return true;
        case CFG_BUILDRUN_FIELD_SESSION:
            stWanted.usSessionId = static_cast<uint16_t>(cond.Number());
            CFG_DEBUG("Get buildrun sessionID =0x%u\r\n", stWanted.usSessionId);
            return true;
        case CFG_BUILDRUN_FIELD_FILE:
            bNamed = true;
            if (!TakeText(cond, stWanted.szFile) || !PLT_PathIn(std::string("home/") + stWanted.szFile, {"home/"}))
                uiRet = Fail(CFG_ERR_FILENAME_INVALID, "szFile");
            return false;
        case CFG_BUILDRUN_FIELD_COMMIT_ID: {
            bNamed = true;
            char szCommitId[16] = "", szName[CFG_CKP_FILE_NAME_LEN] = "";
            uiRet = TakeText(cond, szCommitId)
                        ? CFG_GetCheckpointNameByCommitID(szCommitId, stWanted.uiVrID, szName, sizeof(szName), pstLocal)
                        : Fail(CFG_ERR_RESERVEDF, "CondValue");
            CopyText(stWanted.szFile, szName);
            return false;
        }
        default:
            return true;
        }
    };
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRead = ReadConditions(pstReq, conditions))
        return uiRead;
    for (const QueryCondition &cond : conditions)
        if (!Take(cond)) // what follows the name does not count
            break;
    return bNamed ? uiRet : Fail(CFG_ERR_PARA_INVALID, "ucCondIndex");
}

// A request may come in the name of another session, whose files it gets, and may name any virtual system.
bool MayAsk(const DMS_MSG *pstReq, const Wanted &stWanted, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usOwn = CMF_GetSessionID(pstReq), usNamed = stWanted.usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    const bool bNamed = DEP_SessionGetDomainIDBySessId(usNamed, &uiLrID, &uiVrID, pstLocal) == CFG_OK;
    return (!bNamed || MayReachVs(usOwn, uiVrID, pstLocal)) &&
           (stWanted.uiVrID == NOT_GIVEN ||
            (MayReachVs(usOwn, stWanted.uiVrID, pstLocal) && MayReachVs(usNamed, stWanted.uiVrID, pstLocal)));
}

// A name that stands for the whole configuration may be refused while nobody has saved it safely.
bool IsUnsafeStartup(const Wanted &stWanted, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_POLICY_REC stPolicy{};
    Report(CFG_ConfigPolicyGet(&stPolicy, pstLocal), "ConfigPolicyGet");
    return (stPolicy.uiFlags126 & CFG_POLICY_FLAG_LOGIN_TIPS) &&
           DEP_VsLoginRiskSavTipsFlgGet(stWanted.uiLrID, stWanted.uiVrID) &&
           CFG_IsCurrStartupFile(stWanted.uiLrID, stWanted.uiVrID, stWanted.szFile, pstLocal);
}

// The query's request while it waits for its next part.
struct Query {
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
};

uint32_t StartQuery(DMS_MSG *pstReq, const Wanted &stWanted, Query &stQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CheckSessionForFirstQry(pstLocal, stWanted.uiLrID, stWanted.uiVrID, stWanted.szFile,
                                                     stWanted.usSessionId))
        return uiRet;
    if (IsUnsafeStartup(stWanted, pstLocal))
        return Fail(CFG_INFO_UNSAFE_STARTUP, "UnsafeStartup");
    if (!CFG_IsBuildrunCancel(stWanted.szFile) && !MayOpenAnotherFile(stWanted.usSessionId, pstLocal))
        return Fail(CFG_ERR_SYSTEM_BUSY, "OpenFiles");
    if (uint32_t uiRet = CFG_GetAppQueueID(stWanted.uiLrID, stWanted.uiVrID, pstLocal, &stQuery.usQueueID))
        return Fail(uiRet, "GetAppQueueID");
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, stQuery.usQueueID, CFG_BUILDRUN_QUERY_WAIT_MS, 0,
                                                &stQuery.pstContext))
        return Fail(uiRet, "InsertAppMsg");
    // By these the next part finds it.
    CFG_WAIT_MSG_BUF &stContext = *stQuery.pstContext;
    stContext.usSessionId = stWanted.usSessionId;
    stContext.uiTransNo = uiTransNo;
    stContext.uiLrId = stWanted.uiLrID;
    stContext.uiVrId = stWanted.uiVrID;
    return CFG_OK;
}

// The option data name the query; whatever else waits under such numbers is none of the agent's.
uint32_t FindQuery(const DMS_MSG *pstReq, uint16_t usSessionId, Query &stQuery, CFG_LOCAL_DATA *pstLocal)
{
    void *pvOption = nullptr;
    if (uint32_t uiRet = CMF_GetOptionData(pstReq, &pvOption))
        return Fail(uiRet, "GetOptionData");
    if (!pvOption || CMF_GetOptionSize(pstReq) < sizeof(CFG_BUILDRUN_OPTION))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetOptionData");
    CFG_BUILDRUN_OPTION stOption;
    memcpy(&stOption, pvOption, sizeof(stOption));
    if (uint32_t uiRet = CFG_GetAppQueueID(stOption.uiLrID, stOption.uiVrID, pstLocal, &stQuery.usQueueID))
        return Fail(uiRet, "GetAppQueueID");
    if (!DEP_GetSessionCB(usSessionId))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "NoSession");
    if (uint32_t uiRet =
            CFG_GetMsgContext(stQuery.usQueueID, usSessionId, stOption.uiTransNo, pstLocal, &stQuery.pstContext))
        return Fail(uiRet, "GetMsgContext");
    if (!CFG_IsBuildrunQueryContext(stQuery.pstContext)) {
        stQuery.pstContext = nullptr;
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    }
    CFG_DEBUG("CFG_QueryBuildrunCfgProc will restart a timer");
    Report(CFG_AdjustMsgTimeout(stQuery.pstContext, CFG_BUILDRUN_QUERY_WAIT_MS, pstLocal), "AdjustMsg");
    return CFG_OK;
}

// Answers with the next text of the file.
uint32_t TellText(const CFG_QUERY_CFG_HANDLE *pstHandle, const CFG_WAIT_MSG_BUF &stContext, uint32_t *puiEnd,
                  CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Block<TextRecord> record(NewBlock<TextRecord>(pstLocal));
    if (!record)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBuildrunInfo");
    uint32_t uiSize = sizeof(record->szText);
    if (uint32_t uiRet =
            CFG_ReadQueryConfigHandle(pstHandle, stContext.usSessionId, record->szText, &uiSize, puiEnd, pstLocal))
        return Fail(uiRet, "GetTxtContext");
    const CFG_BUILDRUN_OPTION stOption = {
        CFG_DB_NONE, CFG_DB_NONE, 0, stContext.uiTransNo, stContext.uiTransNo, stContext.uiLrId, stContext.uiVrId};
    return Report(CFG_CreateBuildrunQueryRsp(stContext.pMsg, &stOption, record.get(),
                                             *puiEnd ? PLT_QUERY_COMPLETE : PLT_QUERY_MORE, pstLocal, ppstRsp),
                  "CreateBuild");
}

// Reads a private copy, which goes with the handle.
uint32_t TellFirst(uint16_t usKind, const char *szReadCopy, const char *szPath, const CFG_QUERY_LINE_FILTER *pstFilter,
                   CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_QUERY_CFG_HANDLE *pstHandle = nullptr;
    const uint32_t uiOpened =
        usKind == CFG_QUERY_KIND_TEXT
            ? CFG_FirstQueryTxtConfigTlvInit(szPath, pstFilter, pstLocal, &pstHandle, szReadCopy)
            : CFG_OpenQueryConfigHandle(usKind, szReadCopy, szPath, pstFilter, pstLocal, &pstHandle);
    if (uiOpened) {
        CFG_FileQuery_EndOneQuery(szPath, pstLocal);
        return Fail(uiOpened, "QryTlvInit");
    }
    QueryConfigHandle handle(pstHandle, {pstLocal});
    if (uint32_t uiRet = TellText(pstHandle, *pstContext, puiEnd, pstLocal, ppstRsp))
        return uiRet;
    if (!*puiEnd) {
        pstContext->pUserData = handle.release();
        pstContext->pfnDestroy = CFG_FreeQueryConfigHandle;
    }
    return CFG_OK;
}

// What a rollback has to say is stored with the zero that ends each text; a reader takes that for damage.
uint32_t DropZeros(const char *szReadCopy)
{
    std::string text;
    if (uint32_t uiRet = dep::ReadFile(szReadCopy, text))
        return uiRet;
    return std::erase(text, '\0') ? dep::ReplaceFile(szReadCopy, text) : CFG_OK;
}

bool IsReadByParts(const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsCfgFile(szFile, pstLocal) || CFG_IsZipFile(szFile, pstLocal) || CFG_IsDatFile(szFile, pstLocal) ||
           CFG_IsMiniSysCfgFile(szFile) || CFG_IsRollbackRslt(szFile) || CFG_IsCkpFile(szFile, pstLocal);
}

const char *NameOf(const char *szPath)
{
    const char *szName = CMF_GetFileNameFromPath(szPath);
    return szName ? szName : szPath;
}

} // namespace

uint32_t CFG_QueryBuildrunCfgProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryBuildrun");
    Wanted stWanted;
    if (uint32_t uiRet = ReadWanted(pstReq, stWanted, pstLocal))
        return uiRet;
    if (!MayAsk(pstReq, stWanted, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "OtherVs");
    Query stQuery;
    uint32_t uiEnd = 0, uiRet = CFG_OK;
    if (CMF_GetOptionSize(pstReq)) {
        if ((uiRet = FindQuery(pstReq, stWanted.usSessionId, stQuery, pstLocal)) == CFG_ERR_SESSION_IS_NOT_EXIST)
            return CFG_CreateBuildrunQueryRsp(pstReq, nullptr, nullptr, uiRet, pstLocal, ppstRsp);
        if (uiRet)
            return uiRet;
        uiRet = CFG_MidQueryBuildrunCfgProc(NameOf(stWanted.szFile), stQuery.pstContext, &uiEnd, pstLocal, ppstRsp);
    } else {
        if ((uiRet = StartQuery(pstReq, stWanted, stQuery, pstLocal)))
            return uiRet;
        uiEnd = CFG_IsQueryCRdbFileDiff(stWanted.szFile); // a check has one answer
        uiRet = uiEnd ? CFG_QueryCRdbFileDiffCheck(stQuery.pstContext, pstLocal, ppstRsp, stWanted.usSessionId)
                      : CFG_FirstQueryBuildrunCfgProc(stWanted.uiLrID, stWanted.uiVrID, stWanted.szFile,
                                                      stQuery.pstContext, &uiEnd, pstLocal, ppstRsp);
    }
    if (uiRet && !*ppstRsp)
        Report(CFG_CreateBuildrunQueryRsp(pstReq, nullptr, nullptr, uiRet, pstLocal, ppstRsp), "CreateBuild");
    if (uiRet || uiEnd)
        CFG_DeleteMsgFromQueueByContext(stQuery.usQueueID, stQuery.pstContext, pstLocal);
    return uiRet;
}

uint32_t CFG_CheckSessionForFirstQry(CFG_LOCAL_DATA *, uint32_t uiLrID, uint32_t uiVrID, const char *szFile,
                                     uint16_t usSessionId)
{
    if (uiLrID == NOT_GIVEN || uiVrID == NOT_GIVEN || !szFile || !*szFile) {
        CFG_DEBUG("CFG_QueryBuildrunCfgProc invalid para uiLrId = %d, uiVrId = %d", uiLrID, uiVrID);
        return Fail(CFG_ERR_PARA_INVALID, "GetOptionSize");
    }
    if (!DEP_GetSessionCB(usSessionId) && !CFG_IsBuildrunCancel(szFile))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "NoSession");
    return CFG_OK;
}

bool CFG_IsBuildrunQueryContext(const CFG_WAIT_MSG_BUF *pstContext)
{
    return pstContext && IsQueryOf(*pstContext, CFG_CLASS_BUILDRUN_QUERY);
}

// ---- What a name means

uint32_t CFG_FirstQueryBuildrunCfgProc(uint32_t uiLrID, uint32_t uiVrID, const char *szFile,
                                       CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal,
                                       DMS_MSG **ppstRsp)
{
    if (!szFile || !pstContext || !puiEnd || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "FirstQuery");
    uint32_t uiVsysId = 0;
    char szVsysName[VSYS_NAME_SIZE] = "", szPath[CFG_PATH_LEN] = "";
    CFG_QUERY_LINE_FILTER stFilter{};
    if (uint32_t uiRet = CFG_ParseVsysInfoFromQryBuildrunCfgMsg(pstContext->pMsg, &uiVsysId, szVsysName,
                                                                sizeof(szVsysName), pstLocal))
        return uiRet;
    CFG_SetVsysQryCfgFileFilterCB(uiVsysId, szVsysName, &stFilter);

    if (CFG_IsQueryTxtFile(uiLrID, uiVrID, szFile, pstLocal))
        return CFG_FirstQueryTxtFileConfig(szFile, pstContext, puiEnd, &stFilter, pstLocal, ppstRsp);
    if (CFG_IsZipFile(szFile, pstLocal)) {
        if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szFile, szPath, pstLocal))
            return Fail(uiRet, "MakePath");
        return CFG_FirstQueryZipFileConfig(NameOf(szPath), szPath, pstContext, puiEnd, &stFilter, pstLocal, ppstRsp);
    }
    if (CFG_IsPreviewall(szFile))
        return CFG_Previewall(pstContext, pstLocal, ppstRsp);
    if (CFG_IsCkpFile(szFile, pstLocal)) {
        if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, szFile, uiVrID))
            return Fail(uiRet, "MakePath");
        stFilter.pfnFilter = CFG_FilterRollbackTagOfCmdLineHeader;
        return CFG_FirstQueryZipFileConfig(szFile, szPath, pstContext, puiEnd, &stFilter, pstLocal, ppstRsp);
    }
    if (CFG_IsBuildrunCancel(szFile))
        return CFG_BuildrunQueryCancel(uiLrID, uiVrID, pstContext, puiEnd, pstLocal, ppstRsp);
    if (CFG_IsQueryCdbChanges(szFile)) {
        *puiEnd = 1;
        return CFG_QueryCdbChangesCheck(pstContext, pstLocal, ppstRsp);
    }
    return Fail(CFG_ERR_FILE_INVALIDATA, "InvalidFile");
}

uint32_t CFG_MidQueryBuildrunCfgProc(const char *szFile, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (IsReadByParts(szFile, pstLocal))
        return CFG_MidQueryTxtOrZipFileConfig(pstContext, puiEnd, 0, pstLocal, ppstRsp);
    if (CFG_IsPreviewall(szFile))
        return CFG_Previewall(pstContext, pstLocal, ppstRsp);
    return Fail(CFG_ERR_COMPMSG_UNKNOWN, "szFile");
}

uint32_t CFG_MidQueryTxtOrZipFileConfig(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd, uint32_t,
                                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const auto *pstHandle = DataOf<const CFG_QUERY_CFG_HANDLE>(pstContext, CFG_FreeQueryConfigHandle);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pUserData");
    return TellText(pstHandle, *pstContext, puiEnd, pstLocal, ppstRsp);
}

bool CFG_IsQueryTxtFile(uint32_t uiLrID, uint32_t uiVrID, const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsZipFile(szFile, pstLocal) && !CFG_IsDatFile(szFile, pstLocal))
        return CFG_IsCfgFile(szFile, pstLocal) || CFG_IsRollbackRslt(szFile) || CFG_IsMiniSysCfgFile(szFile);
    char szPath[CFG_PATH_LEN] = "";
    return CFG_MakeStartupFullPath(uiLrID, uiVrID, szFile, szPath, pstLocal) == CFG_OK &&
           CFG_IsDatStartupFileValid(InnerStartupFile(szPath).Path(), pstLocal);
}

uint32_t CFG_FileQuery_OneQueryPre(const char *szFile, const CFG_WAIT_MSG_BUF *pstContext, char *szPath,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!szFile || !pstContext || !szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OneQueryPre");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstContext->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (CFG_IsMiniSysCfgFile(szFile))
        return CFG_MakeMiniSysCfgFullPath(szPath, CFG_PATH_LEN - 1, pstLocal);
    if (CFG_IsCfgFile(szFile, pstLocal) || CFG_IsDatFile(szFile, pstLocal) || CFG_IsZipFile(szFile, pstLocal))
        return CFG_MakeStartupFullPath(uiLrID, uiVrID, szFile, szPath, pstLocal);
    const std::string_view name(szFile);
    if (std::string_view(CFG_ROLLBACK_RESULT_FILE).starts_with(name)) {
        const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetVsRollbackHandle(uiVrID, pstLocal);
        if (pstRollback && pstRollback->uiLastResult == CFG_ROLLBACK_FAILED)
            return Fail(CFG_ERR_ROLLBACK_FAILED, "uiLastResult");
        return CFG_GetTargetCkpMngFileFullPath(szPath, CFG_ROLLBACK_RESULT_FILE, uiVrID);
    }
    if (!std::string_view(CFG_LOAD_CHANGES_NAME).starts_with(name))
        return Fail(CFG_ERR_PARA_INVALID, "szFile");
    char szBase[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szBase, CFG_LOAD_CHANGES_NAME, uiVrID))
        return Fail(uiRet, "CkpMngPath");
    const int iLen = snprintf(szPath, CFG_PATH_LEN, "%s_%u%s", szBase, pstContext->usSessionId, ".rslt");
    return iLen < static_cast<int>(CFG_PATH_LEN) ? CFG_OK : Fail(CFG_ERR_PATHNAME_TOO_LONG, "CkpMngPath");
}

// ---- The first text

uint32_t CFG_FirstQueryTxtFileConfig(const char *szFile, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                     const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp)
{
    char szPath[CFG_PATH_LEN] = "", szReadCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_FileQuery_OneQueryPre(szFile, pstContext, szPath, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_FileQuery_BeginOneQuery(NameOf(szPath), szPath, szReadCopy, pstLocal))
        return Fail(uiRet, "FileQuery");
    uint32_t uiRet = CFG_OK;
    const char *szItem = "CfgFileType";
    if (!CFG_IsCfgFileTypeValid(szReadCopy)) {
        uiRet = CFG_ERR_FILE_INVALIDATA;
    } else if (!CFG_IsRollbackRslt(szFile) || !(uiRet = DropZeros(szReadCopy))) {
        szItem = "FilterCfgFile";
        uiRet = CFG_FirstQueryTxtFileFilter(pstContext, szReadCopy);
    }
    if (uiRet) {
        CFG_FileQuery_EndOneQuery(szPath, pstLocal);
        return Fail(uiRet, szItem);
    }
    return TellFirst(CFG_QUERY_KIND_TEXT, szReadCopy, szPath, pstFilter, pstContext, puiEnd, pstLocal, ppstRsp);
}

uint32_t CFG_FirstQueryTxtConfigTlvInit(const char *szPath, const CFG_QUERY_LINE_FILTER *pstFilter,
                                        CFG_LOCAL_DATA *pstLocal, CFG_QUERY_CFG_HANDLE **ppstHandle,
                                        const char *szReadCopy)
{
    return CFG_OpenQueryConfigHandle(CFG_QUERY_KIND_TEXT, szReadCopy, szPath, pstFilter, pstLocal, ppstHandle);
}

uint32_t CFG_FirstQueryZipFileConfig(const char *szFile, const char *szPath, CFG_WAIT_MSG_BUF *pstContext,
                                     uint32_t *puiEnd, const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp)
{
    char szReadCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_FileQuery_BeginOneQuery(szFile, szPath, szReadCopy, pstLocal))
        return Fail(uiRet, "FileQuery");
    if (CFG_IsZipTooBig(szReadCopy) == PLT_ERR_UNPACKED_TOO_LARGE) {
        CFG_FileQuery_EndOneQuery(szPath, pstLocal);
        CMF_Diag(pstLocal->ThisCid, PLT_ERR_UNPACKED_TOO_LARGE, "CFG_IsZipTooBig uiRet = %u\n",
                 PLT_ERR_UNPACKED_TOO_LARGE);
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "ZipFileTooBig");
    }
    return TellFirst(CFG_QUERY_KIND_ZIP, szReadCopy, szPath, pstFilter, pstContext, puiEnd, pstLocal, ppstRsp);
}

// An archive may claim any size, so it is really unpacked once.
uint32_t CFG_IsZipTooBig(const char *szPath)
{
    const uint32_t uiCid = g_pstCfgThis ? g_pstCfgThis->ThisCid : 0;
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetUnZipTmpDir(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetUnZipTmpDir");
    void *pvHandle = nullptr;
    uint32_t uiCode = 0;
    uint32_t uiRet = KEL_ZipInterruptUncompressInitEx(szPath, szDir, ARCHIVE_MAX_BYTES, &pvHandle, &uiCode);
    if (uiRet)
        CMF_Diag(uiCid, uiRet, "UncompressInit uiRet = %u, uiCode = %u.\n", uiRet, uiCode);
    else
        uiRet = KEL_ZipInterruptUncompress(pvHandle, &uiCode);
    if (pvHandle)
        if (uint32_t uiDestroyed = KEL_ZipInterruptUncompressDestroy(pvHandle, &uiCode)) {
            CMF_Diag(uiCid, uiDestroyed, "UncompressDestroy uiCode = %u\n", uiCode);
            CMF_Diag(uiCid, uiDestroyed, "UncompressDestroy uiRet = %u\n", uiDestroyed);
        }
    if (uint32_t uiDeleted = KEL_VFS_DeleteDirEx(szDir))
        CMF_Diag(uiCid, uiDeleted, "KEL_VFS_DeleteDirEx uiRet = %u\n", uiDeleted);
    return uiRet;
}

// ---- Parts of the request

uint32_t CFG_ParseVsysInfoFromQryBuildrunCfgMsg(const DMS_MSG *pstReq, uint32_t *puiVsysId, char *szVsysName,
                                                uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (!pstReq || !puiVsysId || !szVsysName || !uiSize)
        return Fail(CFG_ERR_PARA_NULLPTR, "ParseVsysInfo");
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    CFG_DEBUG("qry condnum:%zu", conditions.size());
    for (const QueryCondition &cond : conditions) {
        char szName[VSYS_NAME_SIZE] = "";
        if (cond.ucField == CFG_BUILDRUN_FIELD_VSYS_ID) {
            *puiVsysId = cond.Number();
            CFG_DEBUG("qry vsysid field value:%u", *puiVsysId);
        } else if (cond.ucField == CFG_BUILDRUN_FIELD_VSYS_NAME && TakeText(cond, szName)) {
            snprintf_truncated_s(szVsysName, uiSize, "%s", szName);
            CFG_DEBUG("qry vsysname field value:%s", szVsysName);
        }
    }
    return CFG_OK;
}

void CFG_SetVsysQryCfgFileFilterCB(uint32_t uiVsysId, const char *szVsysName, CFG_QUERY_LINE_FILTER *pstFilter)
{
    if (!pstFilter || !szVsysName || uiVsysId == 0)
        return;
    snprintf_truncated_s(pstFilter->szHeader, sizeof(pstFilter->szHeader), "switch vsys %s\r\n", szVsysName);
    CopyText(pstFilter->szPrefix, "switch vsys");
    pstFilter->uiHeaderLen = static_cast<uint32_t>(strlen(pstFilter->szHeader));
    pstFilter->uiPrefixLen = static_cast<uint32_t>(strlen(pstFilter->szPrefix));
    pstFilter->uiInSection = 0;
    pstFilter->pfnFilter = CFG_FilterSpecSectionCmdLine;
}

uint32_t CFG_GetCheckpointNameByCommitID(const char *szCommitId, uint32_t uiVrID, char *szName, uint32_t uiSize,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!szCommitId || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "CheckpointName");
    if (!CFG_IsDigitString(szCommitId))
        return Fail(CFG_ERR_RESERVEDF, "CondValue");
    uint32_t uiCommitId = 0;
    if (KEL_StrToUint32(szCommitId, &uiCommitId))
        return Fail(CFG_ERR_RESERVEDF, "StrToUint");
    return uiCommitId >= CFG_AUTO_CKP_COMMIT_ID
               ? CFG_CycleCkp_GetFileNameByCommitId(uiVrID, uiCommitId - CFG_AUTO_CKP_COMMIT_ID, szName, pstLocal)
               : CFG_GetCkpFileName(uiCommitId, szName, uiSize);
}
