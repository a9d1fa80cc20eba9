#include "file/file_list.h"

#include <string>

#include "file/configuration_file.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include "query/buildrun.h"

CFG_QUERY_FLAG g_stCfgQeryFlag;

namespace
{

constexpr size_t MAX_NAME = 64; // longer ones are not listed

bool IsListed(const char *szDir, const KEL_VFS_FIND &stFile, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = CFG_ENTRY_UNKNOWN;
    return CFG_GetFileType(szDir, stFile.szName, &uiType, pstLocal) == CFG_OK && uiType == CFG_ENTRY_FILE &&
           strlen(stFile.szName) <= MAX_NAME && CFG_IsMatchConfigFilePostfix(stFile.szName, 1, pstLocal);
}

// One batch, from the scan's current entry on.
uint32_t List(const char *szDir, KEL_VFS_FIND *pstScan, DLL_LIST *pstList, uint32_t *puiFinished,
              CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    do {
        if (!IsListed(szDir, *pstScan, pstLocal))
            continue;
        if (uint32_t uiRet = CFG_AddFileInfo2Dll(pstList, pstScan, pstLocal)) {
            DLL_FreeAll(pstList, CFG_FreeCfgFileNode);
            return uiRet;
        }
        if (++uiNum == CFG_FILE_LIST_BATCH) {
            *puiFinished = 0;
            return CFG_OK;
        }
    } while (KEL_VFS_FindNext(pstScan) == CFG_OK);
    *puiFinished = 1;
    return CFG_OK;
}

// Makes the copy that is read: the text inside an archive with a database, else the file itself.
uint32_t MakeCopy(const TemporaryFolder &folder, const char *szFileName, const char *szSourcePath, std::string &name,
                  CFG_LOCAL_DATA *pstLocal)
{
    const InnerStartupFile source(szSourcePath);
    if (source.Result())
        return Fail(source.Result(), "UnzipFileRet");
    if (CFG_IsDatFile(szSourcePath, pstLocal) || CFG_IsDatStartupFileValid(source.Path(), pstLocal)) {
        name = CFG_FILE_TEXT;
        return Report(KEL_Unzip(source.Path(), folder.Dir(), 0), "UnzipFileRet");
    }
    const char *szBase = CMF_GetFileNameFromPath(szFileName);
    if (!szBase)
        return Fail(CFG_ERR_FILENAME_INVALID, "CMF_CopyFile");
    name = szBase;
    return Report(CMF_CopyFile(source.Path(), folder.Path(szBase).c_str()), "CMF_CopyFile");
}

bool IsHeldBy(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo)
{
    const CFG_QUERY_FLAG &stFlag = g_stCfgQeryFlag;
    return stFlag.ucBusy && stFlag.uiLrID == uiLrID && stFlag.uiVrID == uiVrID && stFlag.usSessionId == usSessionId &&
           stFlag.uiTransNo == uiTransNo;
}

// An agent may never ask for the rest of its answer. Once its request has timed out or is gone,
// others may go on.
bool IsStillQueried(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QUERY_FLAG &stFlag = g_stCfgQeryFlag;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    return stFlag.ucBusy && CFG_GetWaitQueueID(stFlag.uiLrID, stFlag.uiVrID, pstLocal, &usQueueId) == CFG_OK &&
           CFG_GetMsgContext(usQueueId, stFlag.usSessionId, stFlag.uiTransNo, pstLocal, &pstContext) == CFG_OK;
}

} // namespace

// ---- Listing -------------------------------------------------------------------------------------

void CFG_FileListQuery_InitMng(CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListInit(&pstLocal->stFile.stFileListQuery);
}

uint32_t CFG_QueryFileListByDir(CFG_WAIT_MSG_BUF *pstContext, const char *szDir, DLL_LIST *pstList,
                                uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !szDir || !pstList || !puiFinished || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryFileList");
    const std::string pattern = std::string(szDir) + "*";
    KEL_VFS_FIND stScan{};
    if (KEL_VFS_FindFirst(pattern.c_str(), &stScan))
        return CFG_OK;
    uint32_t uiRet = List(szDir, &stScan, pstList, puiFinished, pstLocal);
    if (uiRet || *puiFinished) {
        KEL_VFS_FindClose(&stScan);
        CFG_DEBUG("CFG_QueryFileList: The file num finish, usSessionId=0x%x, uiTransId=0x%x.", pstContext->usSessionId,
                  pstContext->uiTransNo);
        return uiRet;
    }
    CFG_DEBUG("CFG_QueryFileList: The file num need split, usSessionId=0x%x, uiTransId=0x%x.", pstContext->usSessionId,
              pstContext->uiTransNo);
    CFG_FILELIST_QUERY_NODE *pstNode =
        CFG_FileListQuery_AddNode(pstContext->usSessionId, pstContext->uiTransNo, &stScan, pstLocal);
    if (!pstNode) {
        KEL_VFS_FindClose(&stScan);
        DLL_FreeAll(pstList, CFG_FreeCfgFileNode);
        return CFG_ERR_MALLOC_FAILED;
    }
    pstContext->pUserData = pstNode;
    pstContext->pfnDestroy = CFG_FileListQuery_DeleteNode;
    return CFG_OK;
}

uint32_t CFG_ContinueQueryFileListByDir(CFG_WAIT_MSG_BUF *pstContext, const char *szDir, DLL_LIST *pstList,
                                        uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !szDir || !pstList || !puiFinished || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ContinueQueryFileList");
    CFG_FILELIST_QUERY_NODE *pstNode =
        CFG_FileListQuery_GetNode(pstContext->usSessionId, pstContext->uiTransNo, pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_PARA_NULLPTR, "FileListQueryNode");
    *puiFinished = 1;
    if (KEL_VFS_FindNext(&pstNode->stScan) == CFG_OK)
        if (uint32_t uiRet = List(szDir, &pstNode->stScan, pstList, puiFinished, pstLocal))
            return uiRet;
    CFG_DEBUG("CFG_ContinueQueryFileList: The file num %s, usSessionId=0x%x, uiTransId=0x%x.",
              *puiFinished ? "finish" : "need split", pstContext->usSessionId, pstContext->uiTransNo);
    return CFG_OK;
}

uint32_t CFG_AddFileInfo2Dll(DLL_LIST *pstList, const KEL_VFS_FIND *pstFile, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstNode = NewBlock<CFG_CFGFILE_NODE>(pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "AddFileInfo");
    pstNode->stFile = *pstFile;
    PLT_ListAddTail(pstList, &pstNode->stNode);
    return CFG_OK;
}

void CFG_FreeCfgFileNode(DLL_NODE *pstNode)
{
    FreeBlock(pstNode);
}

CFG_FILELIST_QUERY_NODE *CFG_FileListQuery_AddNode(uint16_t usSessionId, uint32_t uiTransNo,
                                                   const KEL_VFS_FIND *pstScan, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_FileListQuery_AddNode: usSessionId=0x%x, uiTransId=0x%x.", usSessionId, uiTransNo);
    auto *pstNode = NewBlock<CFG_FILELIST_QUERY_NODE>(pstLocal);
    if (!pstNode) {
        Fail(CFG_ERR_MALLOC_FAILED, "FileListQueryNode");
        return nullptr;
    }
    pstNode->uiSessionId = usSessionId;
    pstNode->uiTransNo = uiTransNo;
    pstNode->stScan = *pstScan;
    PLT_ListAddTail(&pstLocal->stFile.stFileListQuery, &pstNode->stNode);
    return pstNode;
}

CFG_FILELIST_QUERY_NODE *CFG_FileListQuery_GetNode(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_FILELIST_QUERY_NODE &stNode : ListOf<CFG_FILELIST_QUERY_NODE>(pstLocal->stFile.stFileListQuery))
        if (stNode.uiSessionId == usSessionId && stNode.uiTransNo == uiTransNo)
            return &stNode;
    return nullptr;
}

void CFG_FileListQuery_DeleteNode(void *pvNode, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstNode = static_cast<CFG_FILELIST_QUERY_NODE *>(pvNode);
    if (!pstNode)
        return;
    PLT_ListRemove(&pstLocal->stFile.stFileListQuery, &pstNode->stNode);
    KEL_VFS_FindClose(&pstNode->stScan);
    FreeBlock(pstNode);
}

// ---- Private copies --------------------------------------------------------------------------------

void CFG_FileQuery_InitMng(CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListInit(&pstLocal->stFile.stFileQuery);
}

uint32_t CFG_FileQuery_BeginOneQuery(const char *szFileName, const char *szSourcePath, char *szReadPath,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!szFileName || !*szFileName || !szSourcePath || !*szSourcePath || !szReadPath)
        return Fail(CFG_ERR_PARA_INVALID, "BeginOneQuery");
    auto Answer = [&](const std::string &path) {
        if (strcpy_s(szReadPath, CFG_PATH_LEN, path.c_str()))
            Fail(CFG_ERR_PATHNAME_TOO_LONG, "ReadPath");
        return CFG_OK;
    };
    if (CFG_FILE_QUERY_NODE *pstNode = CFG_FileQuery_GetNodeByFileName(szSourcePath, pstLocal)) {
        CFG_DEBUG("CFG_FileQuery_GetReadPathByFileName File is exist.");
        CFG_DEBUG("CFG_FileQuery_GetReadPathByFileName RefCount == %d, inc count.", pstNode->uiRefCount);
        pstNode->uiRefCount++;
        return Answer(std::string(pstNode->szDir) + pstNode->szFileName);
    }
    TemporaryFolder folder;
    std::string name;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirRet");
    if (uint32_t uiRet = MakeCopy(folder, szFileName, szSourcePath, name, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_FileQuery_AddNode(szSourcePath, name.c_str(), folder.Dir(), pstLocal))
        return Fail(uiRet, "FileQuery");
    return Answer(folder.Release() + name);
}

uint32_t CFG_FileQuery_EndOneQuery(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal)
{
    CFG_FILE_QUERY_NODE *pstNode = szSourcePath ? CFG_FileQuery_GetNodeByFileName(szSourcePath, pstLocal) : nullptr;
    if (!pstNode || pstNode->uiRefCount == 0)
        return Fail(CFG_ERR_PARA_INVALID, "QueryFileFail");
    CFG_DEBUG("CFG_FileQuery_EndOneQuery RefCount == %d.", pstNode->uiRefCount);
    if (--pstNode->uiRefCount == 0) {
        CFG_DEBUG("CFG_FileQuery_EndOneQuery FilePath == %s, FileName == %s.", pstNode->szDir, pstNode->szFileName);
        CMF_DeleteDir(pstNode->szDir);
        CFG_FileQuery_DeleteNode(szSourcePath, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_FileQuery_AddNode(const char *szSourcePath, const char *szFileName, const char *szDir,
                               CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_FILE_QUERY_NODE> node(NewBlock<CFG_FILE_QUERY_NODE>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstQueryNode");
    if (CopyText(node->szSourcePath, szSourcePath) || CopyText(node->szFileName, szFileName) ||
        CopyText(node->szDir, szDir))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "pstQueryNode");
    CFG_DEBUG("CFG_FileQuery_AddNode FileName %s, FileDir %s.", szFileName, szDir);
    node->uiRefCount = 1;
    PLT_ListAddTail(&pstLocal->stFile.stFileQuery, &node.release()->stNode);
    return CFG_OK;
}

CFG_FILE_QUERY_NODE *CFG_FileQuery_GetNodeByFileName(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_FILE_QUERY_NODE &stNode : ListOf<CFG_FILE_QUERY_NODE>(pstLocal->stFile.stFileQuery))
        if (strcmp(stNode.szSourcePath, szSourcePath) == 0)
            return &stNode;
    return nullptr;
}

void CFG_FileQuery_DeleteNode(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal)
{
    CFG_FILE_QUERY_NODE *pstNode = CFG_FileQuery_GetNodeByFileName(szSourcePath, pstLocal);
    if (!pstNode)
        return;
    CFG_DEBUG("CFG_FileQuery_DeleteNode %s.", pstNode->szSourcePath);
    PLT_ListRemove(&pstLocal->stFile.stFileQuery, &pstNode->stNode);
    FreeBlock(pstNode);
}

uint32_t CFG_FileQuery_Check(uint16_t usOperType, uint32_t uiQueryType, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (usOperType == CFG_BUILDRUN_OPER_DATABASE && !CFG_IsDatFile(szPath, pstLocal))
        return Fail(CFG_ERR_NOT_CONFIGDATA_FILE, "CFG_IsDatFile");
    if (uiQueryType == CFG_BUILDRUN_NEXT_STARTUP && !DEP_VerifyCfgDBSame(pstLocal))
        return Fail(CFG_ERR_NOT_CONFIGDATA_FILE, "VerifyCfgDB");
    return CFG_OK;
}

// ---- The guard of database files -----------------------------------------------------------------------

uint32_t CFG_QueryFileCheckBegin(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                                 CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t BUSY_FILE_QUERY = 12;
    if (IsStillQueried(pstLocal) && !IsHeldBy(uiLrID, uiVrID, usSessionId, uiTransNo)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_FILE_QUERY);
        return CFG_ERR_SYSTEM_BUSY;
    }
    g_stCfgQeryFlag = {
        .uiLrID = uiLrID, .uiVrID = uiVrID, .uiTransNo = uiTransNo, .usSessionId = usSessionId, .ucBusy = 1};
    return CFG_OK;
}

void CFG_QueryFileCheckEnd(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo)
{
    if (IsHeldBy(uiLrID, uiVrID, usSessionId, uiTransNo))
        g_stCfgQeryFlag = {};
}

uint32_t CFG_QueryFileEndBySessionDelete(uint16_t usSessionId)
{
    if (g_stCfgQeryFlag.ucBusy && g_stCfgQeryFlag.usSessionId == usSessionId)
        g_stCfgQeryFlag = {};
    return CFG_OK;
}
