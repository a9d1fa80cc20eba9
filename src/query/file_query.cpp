/*
 * Answers a request for a whole configuration file. CFG_QueryFileConfigReady works out which file
 * is meant and then splits: text and zip files are opened and their first piece of text goes out,
 * with the open handle parked in the request's wait context while more is left; other files are
 * restored into a temporary database, whose id goes out with the virtual systems that differ.
 * Responses are collected as packed blocks in a byte buffer and copied into a message at the end.
 * A database query stays begun after a successful ready step, until CFG_QueryFileConfigOver ends
 * it.
 */
#include "query/file_query.h"

#include <algorithm>
#include <vector>

#include "file/configuration_file.h"
#include "file/file_list.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include "query/buildrun.h"
#include "query/temporary_database.h"
#include "query/text_reader.h"
#include "vs/conflict.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

// Position of the file name within a CFG_BUILDRUN_FILE request, handed to MsgField.
constexpr uint32_t NAME_OFFSET = 52;

#pragma pack(push, 1)
// These structs go into the message byte for byte, so they must stay packed. In each, usLen counts
// only the bytes behind usLen itself: 4 in a TdbBlock, 8 in a DiffVsBlock.
struct ResultHead {
    uint16_t usType, usLen;
    CFG_CFGI_RESULT stResult;
};
struct TdbBlock {
    uint16_t usType, usLen;
    uint32_t uiTdbId;
};
struct DiffVsBlock {
    uint16_t usType, usLen;
    uint32_t uiLsId, uiVsId;
};
#pragma pack(pop)

// The blocks of a response, one behind the other.
class Blocks
{
public:
    // Copies the raw bytes of the value, so T must be a plain type without pointers or padding
    // that the receiver would stumble over.
    template <class T> void Add(const T &value)
    {
        const auto *pucValue = reinterpret_cast<const uint8_t *>(&value);
        bytes.insert(bytes.end(), pucValue, pucValue + sizeof(T));
    }
    // Appends uiLen zero bytes and returns where they start. The pointer holds only until the next
    // Add or Grow, which may move the buffer.
    uint8_t *Grow(uint32_t uiLen)
    {
        bytes.resize(bytes.size() + uiLen);
        return bytes.data() + bytes.size() - uiLen;
    }
    // Makes the message that carries the collected bytes behind its header. usBlockNum is the
    // caller's count and is not checked against the bytes, so whoever adds a block must also raise
    // the number passed here.
    uint32_t Answer(const DMS_MSG *pstReq, uint8_t ucPhase, uint16_t usBlockNum, CFG_LOCAL_DATA *pstLocal,
                    DMS_MSG **ppstRsp) const
    {
        const uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
        *ppstRsp = CFG_CreateRspMsg(&uiOwnId, pstReq, ucPhase, static_cast<uint32_t>(bytes.size()), pstLocal);
        if (!*ppstRsp)
            return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(*ppstRsp);
        memcpy(pstHead + 1, bytes.data(), bytes.size());
        pstHead->uiSenderId = CFG_CommMsgSendIdGet(pstReq);
        pstHead->usBlockNum = usBlockNum;
        return CFG_OK;
    }

private:
    std::vector<uint8_t> bytes;
};

// ---- Why there is nothing to read

// Results that everybody is told in the same words.
uint32_t FixedInfoCode(uint32_t uiRet, uint8_t *pucKind)
{
    *pucKind = 6;
    // Returning 0 means that the result has no fixed code and the caller has to look for another
    // explanation.
    switch (uiRet) {
    case CFG_ERR_FILE_IS_NOT_EXIST:
        return 0x171;
    case CFG_ERR_INVLID_MIM_VER:
        return 0xA469;
    case CFG_ERR_FILE_INVALIDATA:
    case CFG_ERR_CFGFILE_RESTORE_FAIL:
        *pucKind = 0;
        return 0xB27;
    default:
        return 0;
    }
}

// What the component has collected while it found out that it is busy; null: nothing.
const CMF_INFOCODE_MANAGER *BusyReasons(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const CMF_INFOCODE_MANAGER *pstMng =
        uiRet == CFG_ERR_SYSTEM_BUSY ? CMF_LOCATION_GetInfoCodeManager(pstLocal) : nullptr;
    // A manager with an empty message counts as no reasons, so the caller falls back to the
    // parameters made from the error code.
    return pstMng && CMF_InfoCodeManager_GetMsgLength(pstMng) ? pstMng : nullptr;
}

// Writes one result block with its explanation, taken from the first source that has one: a fixed
// code, the collected busy reasons, or parameters derived from the error code.
// CFG_GetQueryConfigRspInfoSize chooses in the same order, and both must change together, or the
// reserved length will not fit what is written.
void AddFailure(const DMS_MSG *pstReq, uint32_t uiRet, Blocks &blocks, CFG_LOCAL_DATA *pstLocal)
{
    // The parameters point to the name, which must last until they are written.
    char szFile[CFG_PATH_LEN] = "";
    // uiExact is a copy because its address is handed out below; the result block still reports
    // uiRet unchanged.
    uint32_t uiLrID = 0, uiVrID = 0, uiQueryType = 0, uiExact = uiRet;
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint8_t ucKind = 0;
    const uint32_t uiFixed = FixedInfoCode(uiRet, &ucKind);
    const CMF_INFOCODE_MANAGER *pstBusy = BusyReasons(uiRet, pstLocal);
    CFG_INFOCODE_PARAS stParas{};
    if (!uiFixed && !pstBusy) {
        CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal);
        CFG_InfoCodeParas_InitByErrCodeForVs(&stParas, uiLrID, uiVrID, &uiExact, usSessionId, pstLocal);
        // For a file that could not be unpacked, the file name is added as one more text
        // parameter, its length including the closing zero. The count is tested first so that the
        // three parallel arrays are not written past their end. If the name cannot be found again,
        // the explanation goes out without it.
        if (uiRet == CFG_ERR_FILE_UNZIP_FAIL && stParas.uiParaNum < CFG_INFOPARA_MAX &&
            CFG_GetTargetFileForQuery(pstReq, pstLocal, &uiQueryType, szFile) == CFG_OK) {
            stParas.auiType[stParas.uiParaNum] = CFG_INFOPARA_TEXT;
            stParas.auiLen[stParas.uiParaNum] = static_cast<uint32_t>(strlen(szFile) + 1);
            stParas.apvValue[stParas.uiParaNum++] = szFile;
        }
    }
    // The size is asked for only now because the extra name parameter above is part of it.
    const uint32_t uiLen = CFG_GetQueryConfigRspInfoSize(pstReq, &stParas, uiRet, pstLocal);
    ResultHead stHead{CFG_BLOCK_RESULT, static_cast<uint16_t>(sizeof(CFG_CFGI_RESULT) + uiLen), {uiRet, 0, 1, 0}};
    // The count has one byte, so it is capped: 300 reasons give 255, where a bare cast would give
    // 44.
    if (pstBusy)
        stHead.stResult.ucInfoCodeNum = static_cast<uint8_t>(std::min(pstBusy->uiItemNum, 255u));
    blocks.Add(stHead);
    uint8_t *pucInfo = blocks.Grow(uiLen);
    if (uiFixed) {
        CFGI_INFOCODE_ITEM stItem{};
        stItem.uiInfoCode = uiFixed;
        stItem.ucKind = ucKind;
        memcpy(pucInfo, &stItem, sizeof(stItem));
    } else if (uint32_t uiWritten = pstBusy ? CMF_InfoCodeManager_WriteMsg(pstBusy, pucInfo, uiLen, pstLocal)
                                            : CMF_InfoCodeParas_WriteItem(&stParas, pucInfo, uiLen, pstLocal)) {
        Fail(uiWritten, "WriteInfo"); // the result itself is there
    }
}

// ---- Virtual systems that differ

uint32_t FindDiffVs(uint16_t usSessionId, std::vector<uint32_t> &vs, CFG_LOCAL_DATA *pstLocal)
{
    // Collects the virtual systems whose configuration differs and drops those that the session
    // may not see. With a list of 3 and 5 and uiAddVs0 set, vs becomes 3, 5, 0; if 5 is hidden,
    // the filter moves 0 forward, sets uiNum to 2, and the resize leaves 3, 0.
    uint32_t *puiVsId = nullptr, uiNum = 0, uiAddVs0 = 0;
    if (uint32_t uiRet = CMF_CfgResultTable_GetDiffVRList(usSessionId, &puiVsId, &uiNum, &uiAddVs0, pstLocal)) {
        CFG_DEBUG("GetDiffVRList ret = 0x%x", uiRet);
        return uiRet;
    }
    Block<uint32_t> list(puiVsId);
    if (puiVsId)
        vs.assign(puiVsId, puiVsId + uiNum);
    if (uiAddVs0 == 1)
        vs.push_back(0);
    uiNum = static_cast<uint32_t>(vs.size());
    // uiNum goes in as the number of candidates and comes back as the number kept. An empty vector
    // may give a null pointer here, which the filter accepts when the count is 0.
    if (uint32_t uiRet = CFG_GetTargetDiffVsListBySession(usSessionId, &uiNum, vs.data(), pstLocal))
        return uiRet;
    vs.resize(uiNum);
    return CFG_OK;
}

// ---- Text

uint32_t FullPath(const DMS_MSG *pstReq, const char *szFile, char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    // CFG_GetTargetFileForQuery yields either the whole path of a database or a bare name. A
    // leading slash tells them apart; a bare name is looked up in the startup folder of the
    // request's domain.
    if (*szFile == '/')
        return CopyText(szPath, szFile);
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return uiRet;
    return CFG_MakeStartupFullPath(uiLrID, uiVrID, szFile, szPath, pstLocal);
}

// The access filter may rewrite the file that it is given, so it gets a copy.
uint32_t OpenFilteredText(const char *szPath, const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
                          CFG_QUERY_CFG_HANDLE **ppstHandle)
{
    // Once the query has begun, each failure here has to end it again. On success it is left
    // begun, and the handle is opened on the copy while the original path is passed along with it.
    char szReadCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_FileQuery_BeginOneQuery(CMF_GetFileNameFromPath(szPath), szPath, szReadCopy, pstLocal))
        return Fail(uiRet, "FileQuery");
    uint32_t uiRet = CFG_FirstQueryTxtFileFilter(pstContext, szReadCopy);
    if (!uiRet)
        uiRet = CFG_OpenQueryConfigHandle(CFG_QUERY_KIND_TEXT, szReadCopy, szPath, nullptr, pstLocal, ppstHandle);
    if (uiRet)
        CFG_FileQuery_EndOneQuery(szPath, pstLocal);
    return uiRet;
}

// Shared by text and zip files, which differ only in the kind given to the open call and in
// whether the access filter can apply.
uint32_t TellFirstText(uint16_t usKind, const char *szFile, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                       DMS_MSG **ppstRsp)
{
    if (!szFile || !pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryTxtFile");
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAllByType(pstReq, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    char szPath[CFG_PATH_LEN] = "", szText[CFG_QUERY_TEXT_SIZE] = "";
    if (uint32_t uiRet = FullPath(pstReq, szFile, szPath, pstLocal))
        return Fail(uiRet, "MakePath");
    // Asked before anything is unpacked or opened, so a session at its limit is turned away as
    // busy without leaving anything to undo.
    if (!MayOpenAnotherFile(pstContext->usSessionId, pstLocal))
        return Fail(CFG_ERR_SYSTEM_BUSY, "OpenFiles");
    CFG_QUERY_CFG_HANDLE *pstHandle = nullptr;
    const InnerStartupFile file(szPath); // once open, it is read to its end
    if (file.Result())
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "UnZipStart");
    // The filter applies to plain text only. That route works from szPath through its own copy;
    // the other one reads what InnerStartupFile offers as its path.
    if (uint32_t uiRet = usKind == CFG_QUERY_KIND_TEXT && IsAccessFiltered()
                             ? OpenFilteredText(szPath, pstContext, pstLocal, &pstHandle)
                             : CFG_OpenQueryConfigHandle(usKind, file.Path(), nullptr, nullptr, pstLocal, &pstHandle))
        return Fail(uiRet, "OpenHandle");
    // Owns the handle from here on, so that the error returns below release it.
    QueryConfigHandle handle(pstHandle, {pstLocal});
    // uiSize goes in as the room in szText and comes back as the size read; the response gets one
    // byte less than that.
    uint32_t uiSize = sizeof(szText), uiEnd = 0;
    if (uint32_t uiRet =
            CFG_ReadQueryConfigHandle(pstHandle, pstContext->usSessionId, szText, &uiSize, &uiEnd, pstLocal))
        return Fail(uiRet, "GetTxtContext");
    if (uint32_t uiRet = CFG_CreateQueryTxtFileConfigRsp(pstReq, uiEnd, szText, uiSize - 1, CFG_OK, pstLocal, ppstRsp))
        return Fail(uiRet, "CreateQuery");
    // The handle is released before the context is removed, and the context never learns of it, so
    // it has one owner throughout.
    if (uiEnd) { // the whole file has gone out, and nobody will ask for more
        handle.reset();
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return CFG_OK;
    }
    // Ownership passes to the wait context for the following reads. The destroy function has to be
    // set together with the pointer, or the handle would be lost when the context goes.
    pstContext->pUserData = handle.release();
    pstContext->pfnDestroy = CFG_FreeQueryConfigHandle;
    return CFG_OK;
}

// ---- Databases

uint32_t TellDatabase(const char *szFile, const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID,
                      CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The session and transaction number identify the check that is begun here.
    // CFG_QueryFileConfigOver takes the same pair from the wait context to end it, so a success
    // must leave it begun while a failure ends it below.
    const uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    const uint32_t uiTransNo = MsgTransNo(pstReq);
    if (uint32_t uiRet = CFG_QueryFileCheckBegin(uiLrID, uiVrID, usSessionId, uiTransNo, pstLocal))
        return Fail(uiRet, "QueryFileCheck");
    uint32_t uiTdbId = CFG_DB_NONE;
    uint32_t uiRet = CFG_RestoreTempDB(uiLrID, uiVrID, usSessionId, uiTransNo, szFile, pstLocal, &uiTdbId);
    if (uiRet) {
        Fail(uiRet, "RestoreTempDB");
        // Restore errors are folded into one code, except the version error, which FixedInfoCode
        // reports in words of its own: 0xA469 instead of 0xB27.
        if (uiRet != CFG_ERR_INVLID_MIM_VER)
            uiRet = CFG_ERR_CFGFILE_RESTORE_FAIL;
    } else {
        uiRet = CFG_CreateQueryConfigReadyRsp(pstReq, uiTdbId, CFG_OK, pstLocal, ppstRsp);
    }
    // Also reached when the restore worked but the response could not be built, since no over step
    // should then be left holding the check.
    if (uiRet)
        CFG_QueryFileCheckEnd(uiLrID, uiVrID, usSessionId, uiTransNo);
    return uiRet;
}

uint32_t Tell(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiQueryType = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    char szFile[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (uint32_t uiRet = CFG_GetTargetFileForQuery(pstReq, pstLocal, &uiQueryType, szFile))
        return Fail(uiRet, "GetTarget");
    // Has to come before the split by file type, so that it covers all three ways of reading.
    if (uint32_t uiRet = CFG_FileQuery_Check(BuildrunOperationOf(pstReq), uiQueryType, szFile, pstLocal))
        return Fail(uiRet, "FileQueryCheck");
    if (CFG_IsCfgFile(szFile, pstLocal)) {
        return Report(CFG_QueryTxtFileConfigReady(szFile, pstReq, pstLocal, ppstRsp), "QueryTxt");
    }
    if (CFG_IsZipFile(szFile, pstLocal)) {
        return Report(CFG_QueryZipFileConfigReady(szFile, pstReq, pstLocal, ppstRsp), "QueryZipFile");
    }
    // Whatever is neither a text nor a zip file is treated as a database.
    return TellDatabase(szFile, pstReq, uiLrID, uiVrID, pstLocal, ppstRsp);
}

// A startup file that does not hold what runs may have no record, so its name is not taken from there.
uint32_t StartupName(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiNext, char (&szName)[CFG_FILE_NAME_LEN],
                     CFG_LOCAL_DATA *pstLocal)
{
    auto *pfnGet = uiNext ? CFG_GetNextStartupFile : CFG_GetCurrStartupFile;
    const uint32_t uiRet = pfnGet(uiLrID, uiVrID, szName, pstLocal);
    // A successful lookup with an empty name means that no startup file is set, and is reported as
    // a missing file.
    return uiRet || *szName ? uiRet : uint32_t{CFG_ERR_FILE_IS_NOT_EXIST};
}

} // namespace

uint32_t CFG_QueryFileConfigReady(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryFileConfig");
    // *ppstRsp is read afterwards, so the caller must pass it in as null. A failure that has
    // already produced a response keeps it; otherwise one with the reason is built here. Either
    // way the first error is returned, not the outcome of building the response.
    uint32_t uiRet = Tell(pstReq, pstLocal, ppstRsp);
    if (uiRet && !*ppstRsp)
        CFG_CreateQueryConfigReadyRsp(pstReq, CFG_DB_NONE, uiRet, pstLocal, ppstRsp);
    return uiRet;
}

// Closes what TellDatabase began. A failed domain lookup does not stop the step: its code is
// carried into the response as the result.
uint32_t CFG_QueryFileConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryFileConfig");
    const uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    const uint32_t uiResult = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    if (uiResult)
        Fail(uiResult, "GetDomainID");
    CFG_QueryFileCheckEnd(uiLrID, uiVrID, usSessionId, pstContext->uiTransNo);
    return Report(CFG_CreateBuildrunConfigRsp(pstContext->pMsg, uiResult, pstLocal, ppstRsp), "CreateBuildrun");
}

// Finds the name from the startup record or from the request, then decides what to hand back: for
// a database operation with a usable database its whole path, otherwise the bare name of an
// existing file in the startup folder.
uint32_t CFG_GetTargetFileForQuery(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t *puiQueryType,
                                   char *szFile)
{
    if (!pstReq || !pstLocal || !puiQueryType || !szFile)
        return Fail(CFG_ERR_PARA_NULLPTR, "TargetFile");
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    *puiQueryType = BuildrunTypeOf(pstReq);
    char szName[CFG_FILE_NAME_LEN] = "", szPath[CFG_PATH_LEN] = "";
    switch (*puiQueryType) {
    case CFG_BUILDRUN_NEXT_STARTUP:
    case CFG_BUILDRUN_CURR_STARTUP:
        if (uint32_t uiRet = StartupName(uiLrID, uiVrID, *puiQueryType == CFG_BUILDRUN_NEXT_STARTUP, szName, pstLocal))
            return Fail(uiRet, "GetStartupRec");
        break;
    case CFG_BUILDRUN_FILE: {
        struct Name {
            char szName[CFG_FILE_NAME_LEN];
        };
        // One byte less than the buffer is copied, so the zero from its initialisation still ends
        // a name that fills the whole field.
        memcpy(szName, MsgField<Name>(pstReq, NAME_OFFSET).szName, CFG_FILE_NAME_LEN - 1);
        // First of all: this name comes from outside, and must not lead anywhere else.
        if (!CFG_ValidateFileName(szName, pstLocal))
            return Fail(CFG_ERR_FILENAME_INVALID, "ValidateFile");
        break;
    }
    default:
        return Fail(CFG_ERR_PARA_INVALID, "ucQueryType");
    }
    // A database is tried first. If none can be used, a database operation goes on like the others
    // and ends with the startup file itself.
    if (BuildrunOperationOf(pstReq) == CFG_BUILDRUN_OPER_DATABASE &&
        CFG_IsValidDbExist(uiLrID, uiVrID, szName, szPath, pstLocal)) {
        memcpy(szFile, szPath, CFG_PATH_LEN);
        return CFG_OK;
    }
    // Names from the startup record have not been checked until now; for a named file this repeats
    // the earlier check.
    if (!CFG_ValidateFileName(szName, pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "ValidateFile");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakePath");
    if (!KEL_VFS_IsFileExist(szPath))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "ucFlag");
    // Only the name is returned although the path is known; FullPath builds the path again for
    // text and zip files.
    memcpy(szFile, szName, CFG_FILE_NAME_LEN);
    return CFG_OK;
}

bool CFG_IsValidDbExist(uint32_t uiLrID, uint32_t uiVrID, const char *szFile, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szFile || !szPath || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "IsValidDbExist");
        return false;
    }
    // A virtual system's configuration is in the database of its logical system.
    char szName[CFG_PATH_LEN] = "", szStartup[CFG_PATH_LEN] = "";
    // With uiVrID 0 or UINT32_MAX the given name is used. For another one, say 7, szFile is
    // ignored and the next startup file of virtual system 0 takes its place, which is why the
    // calls below pass 0 as well.
    if (uiVrID == 0 || uiVrID == UINT32_MAX) {
        if (CopyText(szName, szFile))
            return false;
    } else if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, 0, szName, pstLocal)) {
        Fail(uiRet, "Get next startup file.");
        return false;
    }
    if (!*szName || CFG_MakeStartupFullPath(uiLrID, 0, szName, szStartup, pstLocal))
        return false;
    // A usable database fills szPath and settles the matter. Failing that, the startup file can
    // serve only if it is a dat file and exists, and then szPath becomes its own path.
    if (CFG_CanUseRelDbStarup(uiLrID, 0, szStartup, szPath, 1, pstLocal))
        return true;
    if (!CFG_IsDatFile(szName, pstLocal))
        return false;
    if (!KEL_VFS_IsFileExist(szStartup)) {
        Fail(CFG_ERR_FILE_IS_NOT_EXIST, "VS0 startup dat file not exist.");
        return false;
    }
    memcpy(szPath, szStartup, CFG_PATH_LEN);
    return true;
}

uint32_t CFG_QueryTxtFileConfigReady(const char *szFile, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return TellFirstText(CFG_QUERY_KIND_TEXT, szFile, pstReq, pstLocal, ppstRsp);
}

uint32_t CFG_QueryZipFileConfigReady(const char *szFile, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return TellFirstText(CFG_QUERY_KIND_ZIP, szFile, pstReq, pstLocal, ppstRsp);
}

uint32_t CFG_CreateQueryTxtFileConfigRsp(const DMS_MSG *pstReq, uint32_t uiEnd, const char *szText, uint32_t uiLen,
                                         uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp || (uiLen && !szText))
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryTxtRsp");
    // The limit also keeps the 16-bit lengths below from overflowing: 2052 bytes of text give a
    // parameter length of 2054.
    if (uiLen > CFG_QUERY_TEXT_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "TextLen");
    // The text travels as the parameter of an information code.
    struct {
        uint16_t usType, usLen;
    } stPara{CFG_INFOPARA_TEXT, static_cast<uint16_t>(uiLen + 2)}, stEnd{CFG_BLOCK_TEXT_END, 0};
    CFGI_INFOCODE_ITEM stItem{};
    stItem.uiInfoCode = CFG_INFO_TEXT;
    // The lengths nest. For 100 bytes of text the parameter holds 102, as two zero bytes follow
    // the text; with its 4-byte head the item counts 106, and the result block adds the item and
    // the result to that. Without text there is no parameter and the length is 0.
    stItem.usParaLen = static_cast<uint16_t>(uiLen ? sizeof(stPara) + stPara.usLen : 0);
    stItem.ucParaNum = uiLen ? 1 : 0;
    Blocks blocks;
    blocks.Add(ResultHead{CFG_BLOCK_RESULT,
                          static_cast<uint16_t>(sizeof(CFG_CFGI_RESULT) + sizeof(stItem) + stItem.usParaLen),
                          {uiRet, 0, 1, 0}});
    blocks.Add(stItem);
    if (uiLen) {
        blocks.Add(stPara);
        memcpy(blocks.Grow(stPara.usLen), szText, uiLen);
    }
    blocks.Add(stEnd);
    // The count is 2, the result and the end mark, because the item and its parameter lie inside
    // the result block. A failure closes the exchange even if uiEnd is 0.
    return blocks.Answer(pstReq, uiRet || uiEnd ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP, 2, pstLocal,
                         ppstRsp);
}

uint32_t CFG_CreateQueryConfigReadyRsp(const DMS_MSG *pstReq, uint32_t uiTdbId, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryReadyRsp");
    CFG_DEBUG("\r\n[INCR_SYN] CFG_CreateQueryConfigReadyRsp: uiTDBID %u\r\n", uiTdbId);
    Blocks blocks;
    if (uiRet) {
        AddFailure(pstReq, uiRet, blocks, pstLocal);
        return blocks.Answer(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, 1, pstLocal, ppstRsp);
    }
    std::vector<uint32_t> vs;
    // Returns without a response; CFG_QueryFileConfigReady then sees the null pointer and builds
    // one that tells the failure.
    if (uint32_t uiFound = FindDiffVs(CfgiHead(pstReq)->usSessionId, vs, pstLocal))
        return uiFound;
    const uint32_t uiLsId = OwnLogicalSystem();
    blocks.Add(ResultHead{CFG_BLOCK_RESULT, sizeof(CFG_CFGI_RESULT), {}});
    blocks.Add(TdbBlock{BuildrunOperationOf(pstReq), sizeof(uint32_t), uiTdbId});
    for (uint32_t uiVsId : vs)
        blocks.Add(DiffVsBlock{CFG_BLOCK_DIFF_VS, 2 * sizeof(uint32_t), uiLsId, uiVsId});
    // One result, one database block and one block for each virtual system: three that differ make
    // 5.
    return blocks.Answer(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, static_cast<uint16_t>(2 + vs.size()), pstLocal, ppstRsp);
}

uint32_t CFG_CreateQueryUnCommitedConfigReadyRsp(const DMS_MSG *pstReq, uint32_t uiTdbId, uint32_t uiRet,
                                                 CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateQueryConfigReadyRsp(pstReq, uiTdbId, uiRet, pstLocal, ppstRsp);
}

// Must agree with what AddFailure writes for the same uiRet. pstParas counts only when there is
// neither a fixed code nor a busy reason.
uint32_t CFG_GetQueryConfigRspInfoSize(const DMS_MSG *, CFG_INFOCODE_PARAS *pstParas, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucKind = 0;
    if (FixedInfoCode(uiRet, &ucKind))
        return sizeof(CFGI_INFOCODE_ITEM);
    if (const CMF_INFOCODE_MANAGER *pstBusy = BusyReasons(uiRet, pstLocal))
        return CMF_InfoCodeManager_GetMsgLength(pstBusy);
    return CMF_InfoCodeParas_GetItemLength(pstParas);
}

uint32_t CFG_GetTargetDiffVsListBySession(uint16_t usSessionId, uint32_t *puiNum, uint32_t *puiVsId,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!puiNum || (*puiNum && !puiVsId))
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffVsList");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // A virtual system is dropped if the session may not reach it, or if it is neither the
    // session's own nor attached. For a session in 3, a reachable 5 stays only when its mode is
    // attached.
    auto IsHidden = [&](uint32_t uiVsId) {
        return !MayReachVs(usSessionId, uiVsId, pstLocal) ||
               (uiVsId != uiVrID && CFG_VsModeGet(uiLrID, uiVsId, pstLocal) != CFG_VS_MODE_ATTACHED);
    };
    *puiNum = static_cast<uint32_t>(std::remove_if(puiVsId, puiVsId + *puiNum, IsHidden) - puiVsId);
    return CFG_OK;
}
