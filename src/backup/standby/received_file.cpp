/*
 * Keeps at most one file open for appending in the local data, so successive chunks of one file
 * reuse its descriptor, while another name closes the previous file first. The stored name doubles
 * as the open flag: where it is empty, nothing is open. The other functions deal with names that
 * hold "crc" and a decimal number: they read the number, build a temporary name from it, delete
 * such copies by wildcard, and compare it with the checksum computed over the file.
 */
#include "backup/standby/received_file.h"

#include <cstdio>
#include <string_view>

#include "backup/transaction.h"
#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"

namespace
{

constexpr int32_t NO_FILE = -1;

} // namespace

int32_t CFG_OpenBackupFile(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return NO_FILE;
    CFG_RECEIVED_FILE &stOpen = pstLocal->stBackup.stReceivedFile;
    if (stOpen.szName[0] && strcmp(stOpen.szName, szName) == 0)
        return stOpen.iFile;
    CFG_CloseBackupFile(pstLocal);
    if (uint32_t uiRet = CopyText(stOpen.szName, szName)) {
        Fail(uiRet, "strcpy_s");
        return NO_FILE;
    }
    stOpen.iFile = CMF_FOpen(szName, PLT_OPEN_APPEND, pstLocal->stHead.pvMem, PLT_MODE_FILE);
    // A failed open must not leave the name behind, or the next call for this file would take it
    // as open and return the negative value instead of trying again.
    if (stOpen.iFile < 0)
        stOpen.szName[0] = '\0';
    return stOpen.iFile;
}

void CFG_CloseBackupFile(CFG_LOCAL_DATA *pstLocal)
{
    CFG_RECEIVED_FILE &stOpen = pstLocal->stBackup.stReceivedFile;
    if (!stOpen.szName[0])
        return;
    Report(CMF_FClose(stOpen.iFile), "CloseBakFile");
    // Cleared even when the close failed, so a descriptor is not closed twice.
    stOpen.szName[0] = '\0';
    stOpen.iFile = NO_FILE;
}

uint32_t CFG_GetMasterRdbCrc(const char *szName)
{
    size_t ulLen = strnlen(szName, CFG_PATH_LEN - 1);
    std::string_view name(szName, ulLen);
    size_t ulAt = name.find("crc");
    if (ulAt == std::string_view::npos)
        return 0;
    uint32_t uiCrc = 0;
    // Each digit shifts the number by one decimal place: "crc305" gives 3, then 30, then 305. The
    // first other character ends it, and "crc" without digits gives 0 like a name without "crc".
    for (ulAt += strlen("crc"); ulAt < ulLen && name[ulAt] >= '0' && name[ulAt] <= '9'; ++ulAt)
        uiCrc = uiCrc * 10 + static_cast<uint32_t>(name[ulAt] - '0');
    return uiCrc;
}

uint32_t CFG_GetTempBatchBakName(char *szName, const CFG_BAK_FILE_REC *pstHead)
{
    return static_cast<uint32_t>(
        snprintf(szName, CFG_PATH_LEN, "crc%u%s", CFG_GetMasterRdbCrc(pstHead->acFileRelPath), CFG_RDB_COPY_SUFFIX));
}

uint32_t CFG_RemoveMasterBatchBakFile(CFG_LOCAL_DATA *pstLocal)
{
    char szPattern[CFG_PATH_LEN], szPath[CFG_PATH_LEN];
    snprintf(szPattern, sizeof(szPattern), "crc*%s", CFG_RDB_COPY_SUFFIX);
    uint32_t uiRet = CFG_MakeMemDiskPath(pstLocal->uiLrID, szPattern, szPath, pstLocal);
    if (!uiRet)
        uiRet = CMF_DeleteFileWithSize(szPath, sizeof(szPath));
    return uiRet ? Fail(uiRet, "DeleteFile") : CFG_OK;
}

uint32_t CFG_Baktype_RdbCrcConsistentVerify(const CFG_BAK_FILE_REC *pstHead, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CFG_GetBakFileAbsPath(pstHead, szPath, pstLocal))
        return Fail(uiRet, "GetBakFile");
    // Only the last part of the path is parsed, so a folder with "crc" in its name can't supply
    // the number.
    const char *szName = CMF_GetFileNameFromPath(szPath);
    const uint32_t uiMaster = CFG_GetMasterRdbCrc(szName ? szName : "");
    uint32_t uiOwn = 0;
    if (uint32_t uiRet = CFG_CalculateFileCRCCode(szPath, &uiOwn, pstLocal))
        return Fail(uiRet, "FileCrc");
    if (uiOwn != uiMaster) {
        // A difference is only logged; the function fails just when the path or the checksum can't
        // be had.
        CMF_Diag(pstLocal->ThisCid, CFG_OK,
                 "Slave RDB is different from master RDB, master RDB crc : %u , slave RDB crc: %u", uiMaster, uiOwn);
        return CFG_OK;
    }
    char szText[254];
    snprintf(szText, sizeof(szText), "Slave RDB is same as master RDB, crc: %u", uiOwn);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMMON_DIAG, "%s%s%s", "COMMON", "CMF", szText);
    return CFG_OK;
}
