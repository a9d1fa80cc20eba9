/*
 * Carries a file from the master to the standby in numbered pieces and puts it in place there. On
 * the master, CFG_Baktype_CopyFileExtractNext gives one piece per call; the record in pvData keeps
 * the open stream and the piece counter between calls, and CFG_CopyFileBakFree releases it. On the
 * standby, the three restore functions work on a complete temporary file: Locate finds the paths,
 * PutInPlace moves the file over the old one, and what follows differs in protection and in the
 * copy for the backup area. An empty relative path in the head tells the standby that there is no
 * file.
 */
#include "backup/type/file_object.h"

#include <cstdio>

#include "backup/batch/batch_item.h"
#include "backup/transaction.h"
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/checkpoint_folder.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "file/configuration_file.h"
#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/time/file_text_time.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/box.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr uint32_t BACKUP_AREA = 1;
constexpr char DEFAULT_FILE[] = "startup_default.conf";

// ---- Master

FILE *Stream(const CFG_BAK_FILE_REC *pstFile)
{
    return static_cast<FILE *>(pstFile->pvFile);
}

// The copy that was made when the file was appended stands for it, if there is one.
const char *SourceOf(const CFG_BAK_FILE_REC *pstFile)
{
    // The result points into the record in both cases, which lets a caller compare it with
    // acTempFileAbsPath by address.
    return pstFile->acTempFileAbsPath[0] && KEL_VFS_IsFileExist(pstFile->acTempFileAbsPath) ? pstFile->acTempFileAbsPath
                                                                                            : pstFile->acFileAbsPath;
}

// Clears pvFile because a set pointer is what CFG_CopyFileEndProc and CFG_CopyFileBakFree take for
// an open stream; otherwise it would be closed twice.
void CloseSource(CFG_BAK_FILE_REC *pstFile, const char *szItem)
{
    Report(CMF_VFS_FClose(Stream(pstFile)), szItem);
    pstFile->pvFile = nullptr;
}

// A chunk that tells that there is no file.
uint32_t PutNoFile(void *pvOut, uint16_t *pusLen, uint32_t uiRet)
{
    // Blanks the path in the outgoing head only; the record itself keeps its path.
    static_cast<CFG_BAK_FILE_REC *>(pvOut)->acFileRelPath[0] = '\0';
    *pusLen = CFG_BAK_FILE_HEAD;
    return uiRet;
}

void LogShortRead(const CFG_BAK_FILE_REC *pstFile, uint32_t uiAsked, int32_t iRead, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_READ_FAIL,
             "Read file %s: StoreMode=%u, FileSize=%d, TotalFragNum=%d, LastFragSize=%u, CurFragNo=%u, usDataLen=%u, "
             "iFileSize=%d.",
             SourceOf(pstFile), pstFile->uiStoreMode, pstFile->uiFileSize, pstFile->uiTotalFragNum,
             pstFile->usLastFragSize, pstFile->usCurFragNo, uiAsked, iRead);
    Fail(CFG_ERR_FILE_READ_FAIL, "FileSize");
}

// ---- Standby

// A received file and where it belongs.
struct Place {
    char szTmpPath[CFG_BAK_TMP_PATH_SIZE];
    char szPath[CFG_PATH_LEN];
    // A copy of the struct would still point into the original's szPath, so a Place is handed on
    // by reference.
    const char *szName; // within szPath
};

uint32_t MakeFolderOf(const char *szPath, uint32_t uiMode)
{
    char szDir[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CMF_GetDirPathFromFullPath_Safe(szPath, szDir, sizeof(szDir)))
        return Fail(uiRet, "DirPath");
    if (KEL_VFS_IsDirExist(szDir))
        return CFG_OK;
    uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, uiMode);
    // A failed create still counts as success if the folder exists by now, since another task may
    // have made it after the check above.
    return uiRet && !KEL_VFS_IsDirExist(szDir) ? uiRet : CFG_OK;
}

// The folder is there afterwards. No path: the active board has no such file.
uint32_t Locate(const CFG_BAK_FILE_REC *pstHead, Place &stPlace, CFG_LOCAL_DATA *pstLocal)
{
    // An empty szPath together with CFG_OK tells the callers that there is nothing to do, so the
    // struct is cleared before the first return.
    stPlace = {};
    if (!pstHead)
        return Fail(CFG_ERR_PARA_NULLPTR, "BakFileHead");
    // Nothing is deleted here: a file that the standby already has stays as it is.
    if (!pstHead->acFileRelPath[0]) {
        Note("FileNoExistR");
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_GetBakFileAbsPath(pstHead, stPlace.szPath, pstLocal))
        return Fail(uiRet, "GetBakFile");
    if (uint32_t uiRet = CFG_GetBakTmpFileAbsPath(pstHead, stPlace.szTmpPath, pstLocal))
        return Fail(uiRet, "TmpFileAbsPath");
    stPlace.szName = CMF_GetFileNameFromPath(stPlace.szPath);
    return stPlace.szName ? Report(MakeFolderOf(stPlace.szPath, PLT_MODE_FOLDER), "MakeDir")
                          : Fail(CFG_ERR_PARA_INVALID, "GetBakFile");
}

// Moves the file to its place, which loses its protection; a label marks the time between.
uint32_t PutInPlace(const CFG_BAK_FILE_REC *pstHead, const Place &stPlace, CFG_LOCAL_DATA *pstLocal)
{
    char szLabel[CFG_PATH_LEN] = {};
    // The result is not looked at, so the file is put in place even without a label. If the
    // label's name does not fit, szLabel stays empty and there is nothing to delete later.
    CFG_LableFileCreate(szLabel, stPlace.szName, pstLocal);
    // From here on the path is unprotected whether the move works or not, which is why the startup
    // and standby restores call Protect before they look at the result.
    CFG_UndoProtectFile(stPlace.szPath, pstLocal);
    uint32_t uiRet = CFG_BakFile2Disk(pstHead, stPlace.szTmpPath, stPlace.szPath, pstLocal);
    if (szLabel[0])
        CFG_DeleteFile(szLabel, pstLocal);
    if (!uiRet)
        return CFG_OK;
    CFG_LogRestoreStartUpFileFail(stPlace.szPath, pstLocal);
    return Fail(uiRet, stPlace.szName);
}

void Protect(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_ProtectFile(szPath, pstLocal))
        Fail(CFG_ERR_PROTECT_FAILED, "ProtectFailed");
}

// Drops the result of CFG_ProtectFile, where Protect records a failure.
void SetModeAndProtect(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
    CFG_ProtectFile(szPath, pstLocal);
}

// The file's place in the backup area: the same path below its home.
uint32_t MakeBackupPath(const CFG_BAK_FILE_REC *pstHead, const Place &stPlace, char (&szBackup)[CFG_PATH_LEN],
                        CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandByHomeDir(szBackup, pstLocal)) {
        // The caller returns before its own SetModeAndProtect in this case, so the mode of the
        // placed file is set here.
        KEL_VFS_SetFileModeEx(stPlace.szPath, PLT_MODE_FILE);
        // Whatever the reason, the caller gets CFG_INFO_NO_BACKUP_AREA and turns it into CFG_OK,
        // because the file itself is already in place. Other reasons are recorded first.
        if (uiRet != CFG_INFO_NO_BACKUP_AREA)
            Fail(uiRet, "GetStandByDirFailed");
        return CFG_INFO_NO_BACKUP_AREA;
    }
    // The folders below CFG_DIR_HOME are kept. Without that text in the relative path, the file
    // goes directly into the backup area under its bare name.
    const char *szHome = strstr(pstHead->acFileRelPath, CFG_DIR_HOME);
    const char *szBelow = szHome ? szHome + strlen(CFG_DIR_HOME) : stPlace.szName;
    const size_t ulLen = strlen(szBackup);
    // Adds a slash just when the area's path does not end in one: /area and /area/ both give
    // /area/a.cfg for a.cfg.
    const char *szSlash = ulLen && szBackup[ulLen - 1] == '/' ? "" : "/";
    const int iAdded = snprintf(szBackup + ulLen, sizeof(szBackup) - ulLen, "%s%s", szSlash, szBelow);
    // snprintf returns the length of the uncut text, so a sum that reaches the buffer size means a
    // cut path. If the size were 256, 250 characters and 6 more would already be too many, as the
    // closing zero needs a place.
    if (iAdded < 0 || ulLen + static_cast<size_t>(iAdded) >= sizeof(szBackup))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "BackupPath");
    uint32_t uiRet = MakeFolderOf(szBackup, PLT_MODE_OPEN_FOLDER);
    if (!uiRet)
        return CFG_OK;
    KEL_VFS_SetFileModeEx(stPlace.szPath, PLT_MODE_FILE);
    return Fail(uiRet, "mkdir failed");
}

void ReloadLocalBackup(CFG_LOCAL_DATA *pstLocal)
{
    // The list in memory belongs to the management file that has just been replaced, so it is
    // freed and the value set back to 0 before the init runs again.
    if (DLL_LIST *pstFiles = CFG_AutoBakLoc_GetFileList(pstLocal))
        DLL_FreeAll(pstFiles, nullptr);
    CFG_AutoBakLoc_SetAutoBackupLocalVal(0, pstLocal);
    CFG_AutoBakLoc_Init(pstLocal);
}

// CFG_BakFile2Disk may call this twice with the same paths, which counts on a failed try leaving
// szTmpPath where it is.
uint32_t Move(const CFG_BAK_FILE_REC *pstHead, const char *szTmpPath, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return pstHead->uiStoreMode == CFG_BAK_STORE_DISK ? CFG_MoveFileRobust(szTmpPath, szPath, 1, pstLocal)
                                                      : CFG_RenameTmpFile(szTmpPath, szPath, pstLocal);
}

// A batch cleans up after itself.
bool MayMakeRoom(const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    // Before and during a batch the answer is no, and so it is on a board that is not the standby;
    // the lack of space then goes back to the caller as an error.
    return stBackup.HaRole == CFG_HA_ROLE_STANDBY && stBackup.BatchState != CFG_BATCH_TODO && !IsBatchRunning(stBackup);
}

} // namespace

bool IsTranslated(const CFG_BAK_FILE_REC *pstFile)
{
    // The whole relative path has to match, so a file of the same name in another folder does not
    // count.
    return strcmp(pstFile->acFileRelPath, CFG_ISSU_DB_PATH) == 0;
}

// On entry *pusLen is the room in pvOut, on return the bytes used. A file of 50000 bytes takes
// three calls: two give 268 + 24576 = 24844 bytes, the last gives 268 + 848 = 1116 and sets
// *pucIsEnd to 1.
uint32_t CFG_Baktype_CopyFileExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                         CFG_LOCAL_DATA *pstLocal)
{
    auto *pstFile = static_cast<CFG_BAK_FILE_REC *>(pvData);
    if (!pstFile)
        return Fail(CFG_ERR_PARA_NULLPTR, "BakFileRec");
    // Asks for the room of a full piece even if the next one is short; the read below has no check
    // of its own.
    if (*pusLen < CFG_BAK_FILE_HEAD + CFG_BAK_FRAGMENT)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "BakFileRoom");
    *pusLen = 0;
    *pucIsEnd = 1;
    // Has to come before the ways out through PutNoFile, which blanks the path of a head that is
    // already there. The end flag is preset to 1 for those where no file was opened.
    memcpy(pvOut, pstFile, CFG_BAK_FILE_HEAD);

    // An opened file has at least one piece, so zero means that this is the first call.
    if (!pstFile->uiTotalFragNum) {
        // A file missing from the disk is no error: the object ends with one chunk without a path
        // and CFG_OK. In the other store mode a missing file fails on opening instead.
        if (pstFile->uiStoreMode == CFG_BAK_STORE_DISK && !KEL_VFS_IsFileExist(SourceOf(pstFile))) {
            Note("FileNoExistE", CFG_ERR_FILE_IS_NOT_EXIST);
            CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, 0, CFG_ERR_FILE_IS_NOT_EXIST,
                                  "The file %s does not exist.", pstFile->acFileAbsPath);
            if (IsTranslated(pstFile))
                CFG_DBG_DiagIssuTraceLog(pstLocal, "Extract no translate file");
            return PutNoFile(pvOut, pusLen, CFG_OK);
        }
        if (uint32_t uiRet = CFG_InitFileBakHandle(pstFile, pstLocal))
            return PutNoFile(pvOut, pusLen, Fail(uiRet, "InitFileBak"));
    }

    // Pieces count from 1, so the last one has the number uiTotalFragNum.
    ++pstFile->usCurFragNo;
    const uint32_t uiLen = pstFile->usCurFragNo == pstFile->uiTotalFragNum ? pstFile->usLastFragSize : CFG_BAK_FRAGMENT;
    // The last piece may have 0 bytes, for an empty file or a size that is a multiple of 24576;
    // then nothing is read.
    const int32_t iRead =
        uiLen ? KEL_VFS_FRead(Stream(pstFile), static_cast<uint8_t *>(pvOut) + CFG_BAK_FILE_HEAD, uiLen) : 0;
    // The size was taken when the file was opened, so a file that has shrunk since ends up here,
    // as does a negative result of the read.
    if (iRead != static_cast<int32_t>(uiLen)) {
        LogShortRead(pstFile, uiLen, iRead, pstLocal);
        // Closes the stream only if this was the last piece; otherwise it stays open until
        // CFG_CopyFileBakFree.
        CFG_CopyFileEndProc(pstFile, pstFile->pvFile, pucIsEnd, pstLocal);
        return PutNoFile(pvOut, pusLen, CFG_ERR_FILE_READ_FAIL);
    }
    *pusLen = static_cast<uint16_t>(CFG_BAK_FILE_HEAD + uiLen);
    CFG_CopyFileEndProc(pstFile, pstFile->pvFile, pucIsEnd, pstLocal);
    return CFG_OK;
}

uint32_t CFG_InitFileBakHandle(CFG_BAK_FILE_REC *pstFile, CFG_LOCAL_DATA *pstLocal)
{
    const char *szSource = SourceOf(pstFile);
    pstFile->pvFile = CMF_VFS_FOpen(szSource, "rb");
    if (!pstFile->pvFile) {
        Note("FileOpen", CFG_ERR_FILE_OPEN_FAIL);
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_OPEN_FAIL, "Failed init file bak handle(%s,%s,%u)",
                 pstFile->acFileAbsPath, pstFile->acTempFileAbsPath, szSource == pstFile->acTempFileAbsPath);
        return CFG_ERR_FILE_OPEN_FAIL;
    }
    const int32_t iSize = KEL_VFS_FileLength(szSource);
    // The + 1 makes room for the rest, even if that is empty: 50000 bytes give 2 + 1 = 3 pieces,
    // 49152 bytes also 3 with an empty last one, and an empty file gives 1.
    const uint32_t uiFragNum = iSize < 0 ? 0 : static_cast<uint32_t>(iSize) / CFG_BAK_FRAGMENT + 1;
    // usCurFragNo has 16 bits and can count 65535 pieces, so a file must be smaller than 65535 *
    // 24576 = 1610588160 bytes.
    if (iSize < 0 || uiFragNum > UINT16_MAX) {
        CloseSource(pstFile, "VFS_FClose");
        // A negative length is itself passed on as the error code.
        return Fail(iSize < 0 ? static_cast<uint32_t>(iSize) : CFG_ERR_BAK_DATA_LENGTH,
                    KEL_VFS_IsFileExist(pstFile->acFileAbsPath) ? "FileExist" : "FileLength");
    }
    // Written after all the checks, so a record that failed keeps uiTotalFragNum at 0 and still
    // counts as not opened.
    pstFile->uiFileSize = static_cast<uint32_t>(iSize);
    pstFile->uiTotalFragNum = uiFragNum;
    pstFile->usLastFragSize = static_cast<uint16_t>(pstFile->uiFileSize % CFG_BAK_FRAGMENT);
    pstFile->usCurFragNo = 0;
    return CFG_OK;
}

void CFG_CopyFileEndProc(CFG_BAK_FILE_REC *pstFile, void *, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal)
{
    *pucIsEnd = pstFile->usCurFragNo == pstFile->uiTotalFragNum;
    if (!*pucIsEnd)
        return;
    if (pstFile->pvFile)
        CloseSource(pstFile, "VFS_FClose");
    if (IsTranslated(pstFile))
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Extract translate file end");
}

// Also ends a transfer that stopped halfway, with its stream still open. The record is released
// last because its paths are needed until then.
void CFG_CopyFileBakFree(void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstFile = static_cast<CFG_BAK_FILE_REC *>(pvData);
    if (!pstFile) {
        CFG_DEBUG("CFG_CopyFileBakFree: no record.\r\n");
        return;
    }
    if (pstFile->pvFile) {
        CFG_DEBUG("[CFG Bak] Close file %s", pstFile->acFileAbsPath);
        CloseSource(pstFile, "VFS_FClose");
    }
    char szDir[CFG_PATH_LEN] = {};
    if (pstFile->acTempFileAbsPath[0] &&
        CMF_GetDirPathFromFullPath_Safe(pstFile->acTempFileAbsPath, szDir, sizeof(szDir)) == CFG_OK &&
        KEL_VFS_IsDirExist(szDir)) {
        CFG_DEBUG("The temp acTempFileAbsPath is %s, directory is %s", pstFile->acTempFileAbsPath, szDir);
        // Removes the folder that holds the copy, not just the copy, so whoever makes one has to
        // give it a folder with nothing else of use in it.
        CMF_DeleteDir(szDir);
    }
    CFG_BakFree(pstFile, pstLocal);
}

uint32_t CFG_Baktype_CopyStartupFileRestore(uint32_t, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    Place stPlace;
    if (uint32_t uiRet = Locate(pstHead, stPlace, pstLocal); uiRet || !*stPlace.szPath)
        return uiRet;
    if (HasPlaceForCheckpoints(pstHead->uiVrId, pstLocal))
        CFG_MakeCkpDirReady(pstHead->uiVrId, pstLocal);
    // An equal file is not written again, but the copy in the backup area is still tried, since
    // that one can be missing or older.
    if (CFG_IsSameFile(stPlace.szTmpPath, stPlace.szPath, pstLocal)) {
        CFG_TryCopyStartupCfgFileToBakPath(stPlace.szPath, pstLocal);
        CFG_DeleteFile(stPlace.szTmpPath, pstLocal);
        return CFG_OK;
    }
    const uint32_t uiRet = PutInPlace(pstHead, stPlace, pstLocal);
    Protect(stPlace.szPath, pstLocal); // also what was there before, when nothing took its place
    if (uiRet)
        return uiRet;
    // Reached only after a good move, so the old content is not taken for the new. The result does
    // not change that of the restore.
    CFG_TryCopyStartupCfgFileToBakPath(stPlace.szPath, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_CopyFileRestore(uint32_t, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    Place stPlace;
    if (uint32_t uiRet = Locate(pstHead, stPlace, pstLocal); uiRet || !*stPlace.szPath)
        return uiRet;
    const uint32_t uiRet = PutInPlace(pstHead, stPlace, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "[CopyFileRestore]Rename file %s wrong", stPlace.szTmpPath);
    else
        CFG_TrySyncMngCkpFile2Bak(stPlace.szPath, pstLocal);
    // A failed move becomes CFG_OK until the batch has ended, while errors from Locate are
    // returned as they are. A caller that needs the file must check that it is there, as
    // CFG_SlaveRestoreRDB does.
    return CFGGetCopyFileRestoreRetcode(uiRet);
}

uint32_t CFG_Baktype_CopyFileRestoreStandby(uint32_t, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    Place stPlace;
    if (uint32_t uiRet = Locate(pstHead, stPlace, pstLocal); uiRet || !*stPlace.szPath)
        return uiRet;
    // An equal file ends the restore here, without a look at the backup area.
    if (CFG_IsSameFile(stPlace.szTmpPath, stPlace.szPath, pstLocal)) {
        CFG_DeleteFile(stPlace.szTmpPath, pstLocal);
        return CFG_OK;
    }
    const uint32_t uiPlaced = PutInPlace(pstHead, stPlace, pstLocal);
    Protect(stPlace.szPath, pstLocal);
    if (uiPlaced)
        return uiPlaced;

    char szBackup[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = MakeBackupPath(pstHead, stPlace, szBackup, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : uiRet;
    // A failed copy is only reported: the file in use is in place, and that decides the result.
    Report(PLT_CopyOver(stPlace.szPath, szBackup), "CopyToBackup");
    SetModeAndProtect(stPlace.szPath, pstLocal);
    SetModeAndProtect(szBackup, pstLocal);
    if (strcmp(stPlace.szName, CFG_AUTOBAK_MNG_FILE) == 0)
        ReloadLocalBackup(pstLocal);
    return CFG_OK;
}

uint32_t CFG_BakFile2Disk(const CFG_BAK_FILE_REC *pstHead, const char *szTmpPath, const char *szAbsPath,
                          CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = Move(pstHead, szTmpPath, szAbsPath, pstLocal);
    if (!IsNoSpace(uiRet) || !MayMakeRoom(pstLocal))
        return uiRet;
    // Gives up checkpoints for space, so it waits for a real lack of it and for MayMakeRoom. There
    // is one more try, and its result is final.
    CFG_ClearAllCkpDir(pstLocal, 0);
    return Move(pstHead, szTmpPath, szAbsPath, pstLocal);
}

uint32_t CFG_LableFileCreate(char *szLabelPath, const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    // Lets PutInPlace see an empty path if the name turns out too long.
    szLabelPath[0] = '\0';
    char szRelPath[CFG_PATH_LEN];
    const int iLen = snprintf(szRelPath, sizeof(szRelPath), "data/%s.korvan.label", szFileName);
    if (iLen < 0 || static_cast<size_t>(iLen) >= sizeof(szRelPath))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "DIRInvlaid");
    if (CFG_GetAbsolutPathName(szRelPath, szLabelPath, pstLocal))
        return CFG_ERR_VFS_OP_FAILED;
    // Append mode makes a missing file and leaves an existing one alone. Nothing is written, as
    // only the label's existence counts.
    FILE *pFile = CMF_VFS_FOpen(szLabelPath, "a");
    if (!pFile) {
        CFG_DEBUG("CMF_VFS_FOpen Failed, FileName:%s", szLabelPath);
        return CFG_ERR_FILE_OPEN_FAIL;
    }
    CMF_VFS_FClose(pFile);
    KEL_VFS_SetFileModeEx(szLabelPath, PLT_MODE_FILE);
    CFG_DEBUG("The lable file created is :%s", szLabelPath);
    return CFG_OK;
}

uint32_t CFG_TryCopyStartupCfgFileToBakPath(const char *szAbsPath, CFG_LOCAL_DATA *pstLocal)
{
    const char *szName = szAbsPath ? CMF_GetFileNameFromPath(szAbsPath) : nullptr;
    if (!szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "AbsPath");
    // Tried for any file name before the two special ones are looked at; the result is only
    // logged.
    uint32_t uiRet = CFG_SlaveRestoreTryCopyCkpFile(szAbsPath, szName, pstLocal);
    CFG_DEBUG("slave restore copy checkpoint file, ret 0x%x.", uiRet);

    char szCopy[CFG_PATH_LEN] = {};
    if (strcmp(szName, DEFAULT_FILE) == 0) {
        // One less than the buffer, which starts as zeros, so its last character stays a closing
        // zero.
        uiRet = CFG_GetStartupDefaultCfgPath(szCopy, sizeof(szCopy) - 1, BACKUP_AREA, pstLocal);
    } else if (strcmp(szName, CFG_FILE_MINI_SYSTEM) == 0) {
        uiRet = CFG_GetMiniSystemCfgPath(szCopy, sizeof(szCopy) - 1, BACKUP_AREA, pstLocal);
    } else {
        CFG_DEBUG("is not def cfg file or mini-system file, no need bak.");
        return CFG_OK;
    }
    if (uiRet)
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? uiRet : Fail(uiRet, "BakCfgPath");
    if (CFG_IsSameFile(szAbsPath, szCopy, pstLocal)) {
        Note("defCfgSameBak");
        return CFG_OK;
    }
    MakeFolderOf(szCopy, PLT_MODE_FOLDER);
    uiRet = PLT_CopyOver(szAbsPath, szCopy);
    // A failed copy does not skip the calls below, because the file in use needs its mode and
    // protection in any case.
    if (uiRet)
        CMF_DiagLogFileOperation(szName, "copy", "copy cfg file to bak path unsuccessful(ret=0x%x)", uiRet);
    SetModeAndProtect(szAbsPath, pstLocal);
    SetModeAndProtect(szCopy, pstLocal);
    return uiRet;
}

uint32_t CFG_SlaveRestoreTryCopyCkpFile(const char *szAbsPath, const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsCkpFile(szFileName, pstLocal))
        return CFG_OK;
    CFG_DEBUG("slave restore copy %s to bak mng dir.", szFileName);
    return CFG_SyncCkpFile2Bak(szAbsPath); // keeps the folder of its virtual system
}

uint32_t CFG_TrySyncMngCkpFile2Bak(const char *szPath, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("Bak restore mng file,sync2bak(%s).", szPath);
    // Looks for the two names anywhere in the path, not just in its last part.
    if (!strstr(szPath, CFG_CKP_MNG_FILE) && !strstr(szPath, CFG_CYCLE_CKP_MNG_FILE))
        return CFG_OK;
    return CFG_SyncCkpFile2Bak(szPath); // keeps its folder and its own name
}

uint32_t CFGGetCopyFileRestoreRetcode(uint32_t uiResult)
{
    // Before the end of the batch the caller does not see the failure, so it has to be logged
    // before this call.
    return CMF_IsSystemDataBatchBakEnd() ? uiResult : CFG_OK;
}
