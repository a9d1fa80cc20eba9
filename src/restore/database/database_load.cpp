#include "restore/database/database_load.h"

#include "frame/failure.h"

uint32_t ChooseFile(const char *szRunning, const char *szShipped, char *szPath, uint32_t uiSize, const char *szItem)
{
    char szFolder[CFG_PATH_LEN];
    if (QEB_GetSysWorkPath(szFolder, sizeof(szFolder)))
        return Fail(CFG_ERR_VFS_OP_FAILED, "GetSysWorkPath");
    snprintf_truncated_s(szPath, uiSize, "%s%s", szFolder, szRunning);
    if (KEL_VFS_IsFileExist(szPath)) {
        Note(szItem);
        return CFG_OK;
    }
    if (QEB_GetProcessCurrentPath(szFolder, sizeof(szFolder)))
        return Fail(CFG_ERR_VFS_OP_FAILED, "GetCurrentPath");
    snprintf_truncated_s(szPath, uiSize, "%s/%s", szFolder, szShipped);
    return CFG_OK;
}

uint32_t RestoreAndOpen(const char *szFile, const char *szName, const char *szDir, uint32_t *puiDbId)
{
    if (uint32_t uiRet = CMF_DBRestoreFile(szFile, szName, szDir, 1, nullptr, 0))
        return Fail(uiRet, "DBRestoreFile");
    const uint32_t uiRet = Report(CMF_DBOpenDB(szDir, szName, puiDbId), "DBOpenDB");
    if (uiRet)
        CMF_DBDropDB(szName, PLT_DROP_WITH_FILES);
    return uiRet;
}

uint32_t CloseAndDrop(uint32_t uiDbId, const char *szName)
{
    const uint32_t uiClosed = Report(CMF_TPC_CloseDB(uiDbId), "CLOSE_DB");
    const uint32_t uiDropped = Report(CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES), "DROP_DB");
    return uiClosed ? uiClosed : uiDropped;
}
