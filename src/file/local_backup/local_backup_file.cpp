/*
 * Keeps the list of local backups in step with the backup files, a management file of records, and
 * copies of both in a second storage area. A new backup joins the list at the tail and is
 * announced to the standby, and then the oldest leave at the head until the limits hold. At start
 * the limits are read before the list is rebuilt, because rebuilding already ages it, and leftover
 * files are removed by comparison with the rebuilt list. The shared state is the control block,
 * whose uiTotalSize has to match the sizes kept in the nodes. A missing second area is a normal
 * state, not a failure.
 */
#include "file/local_backup/local_backup_file.h"

#include <algorithm>
#include <string>
#include <vector>

#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "file/local_backup/local_backup.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/save/save_admission.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace
{

// Joined to a home path without a slash of its own, so the home path in front of it has to end
// with one.
constexpr char FOLDER[] = "$_autobackup";

// The const of the control block does not reach the nodes: FindByTime gets a writable node from
// here, which Enter may move.
ListOf<CFG_AUTOBAK_FILE_NODE> FilesOf(const CFG_AUTOBAK_LOCAL_CB &stBackup)
{
    return ListOf<CFG_AUTOBAK_FILE_NODE>(stBackup.stFileList);
}

// ---- Paths

uint32_t GivePath(const std::string &path, char *szPath)
{
    // The terminating zero needs a place too, so CFG_PATH_LEN - 1 characters is the longest path
    // that fits. Each buffer handed in must have room for CFG_PATH_LEN bytes.
    if (path.size() >= CFG_PATH_LEN)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "BackupPath");
    memcpy(szPath, path.c_str(), path.size() + 1);
    return CFG_OK;
}

// Empties szPath before the root path is asked for, so that after a failure the caller holds an
// empty text and not half a path or an old one.
uint32_t GivePathBelowRoot(const std::string &name, char *szPath)
{
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupPath");
    *szPath = '\0';
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "CommonRootPath");
    return GivePath(std::string(szRoot) + "/" + name, szPath);
}

void AppendSlash(std::string &dir)
{
    if (!dir.ends_with('/'))
        dir += '/';
}

// ---- Files

// The names in the management file lead to files that are deleted when they are old.
bool IsBackupName(const char *szName)
{
    // Names from the records are joined to the backup folder as they stand, and ageing deletes
    // what they lead to. Both tests must therefore pass before a name is used.
    return strncmp(szName, CFG_AUTOBAK_FILE_PREFIX, strlen(CFG_AUTOBAK_FILE_PREFIX)) == 0 && PLT_IsOnePart(szName);
}

// Gives the size in bytes, or a negative value when neither the file nor its copy can be measured.
// Callers need to test for less than zero before they use it as a size.
int32_t SizeOf(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    // The top bit turns an error code into a negative number: code 5 becomes 0x80000005, which is
    // below zero as int32_t and cannot be mistaken for a size of 5 bytes.
    if (uint32_t uiRet = CFG_AutoBakLoc_GetBackupFileFullName(szName, szPath, pstLocal))
        return static_cast<int32_t>(uiRet | 0x80000000);
    const int32_t iSize = CMF_FSize(szPath);
    // Without a path in the second area there is nothing more to ask, and the result for the main
    // file stands, even if it is an error.
    if (iSize >= 0 || CFG_AutoBakLoc_GetPeerFileFullName(szCopy, szPath, pstLocal))
        return iSize;
    const int32_t iCopySize = CMF_FSize(szCopy); // the copy alone is still a backup
    return iCopySize >= 0 ? iCopySize : iSize;
}

// Builds the file name from the time and the postfix that is set now. For a time from before a
// change of the postfix it therefore gives another name than the one in the list.
uint32_t MakeRecord(const char *szTime, CFG_AUTOBAK_MNG_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetFileNameByFileTime(szPath, szTime, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CopyText(stRec.szTime, szTime))
        return Fail(uiRet, "BackupTime");
    return Report(CopyText(stRec.szFileName, CMF_GetFileNameFromPath(szPath)), "BackupName");
}

// ---- The list

CFG_AUTOBAK_FILE_NODE *FindByTime(const CFG_AUTOBAK_LOCAL_CB &stBackup, const char *szTime)
{
    for (CFG_AUTOBAK_FILE_NODE &stFile : FilesOf(stBackup))
        if (strcmp(stFile.stRec.szTime, szTime) == 0)
            return &stFile;
    return nullptr;
}

// Puts a backup at the tail, which stands for the newest: ageing takes from the head and
// GetLastNode reads the tail. The file or its copy has to exist already, because its size is
// measured here.
uint32_t Enter(CFG_AUTOBAK_LOCAL_CB &stBackup, const CFG_AUTOBAK_MNG_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // The time is the key of the list. A known time only moves its node to the tail; the node
    // keeps its name and size, so uiTotalSize stays as it is.
    if (CFG_AUTOBAK_FILE_NODE *pstFile = FindByTime(stBackup, stRec.szTime)) {
        PLT_ListRemove(&stBackup.stFileList, &pstFile->stNode);
        PLT_ListAddTail(&stBackup.stFileList, &pstFile->stNode);
        CFG_DEBUG("[AutoBackupLocal]Has the same backup time %s", stRec.szTime);
        return CFG_OK;
    }
    const int32_t iSize = SizeOf(stRec.szFileName, pstLocal);
    if (iSize < 0) {
        CMF_Diag(pstLocal->ThisCid, static_cast<uint32_t>(iSize), "backup time %s, back file name %s", stRec.szTime,
                 stRec.szFileName);
        return Fail(static_cast<uint32_t>(iSize), "FileSize");
    }
    // From PLT_ListAddTail on the node belongs to the list, until AgeOneFileNode takes it out and
    // frees it.
    auto *pstFile = NewBlock<CFG_AUTOBAK_FILE_NODE>(pstLocal);
    if (!pstFile)
        return Fail(CFG_ERR_PARA_NULLPTR, "FileNode");
    pstFile->stRec = stRec;
    pstFile->uiSize = static_cast<uint32_t>(iSize);
    PLT_ListAddTail(&stBackup.stFileList, &pstFile->stNode);
    // Add exactly the size stored in the node: AgeOneFileNode later subtracts that stored value
    // and does not measure the file again.
    stBackup.uiTotalSize += pstFile->uiSize;
    CFG_DEBUG("[AutoBackupLocal]update backup file list info[%s, %s].", stRec.szTime, stRec.szFileName);
    CFG_DEBUG("[AutoBackupLocal]update backup file list filesize[%u, %u].", pstFile->uiSize, stBackup.uiTotalSize);
    return CFG_OK;
}

// ---- The management file

// The records up to the first that cannot be read.
uint32_t ReadRecords(const char *szPath, std::vector<CFG_AUTOBAK_MNG_REC> &recs)
{
    const int32_t iFile = KEL_VFS_Open(szPath, 1, 0);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "OpenMngFile");
    uint32_t uiRet = CFG_OK;
    int32_t iLeft = KEL_VFS_FileLength(szPath);
    if (iLeft < 0)
        uiRet = Fail(CFG_ERR_FILE_OPEN_FAIL, "GetFileLenFailed");
    // Counts down by whole records. A file of two and a half records gives two good ones; the
    // third read comes up short, and the result is CFG_ERR_FILE_READ_FAIL with the two still in
    // recs.
    for (; iLeft > 0; iLeft -= static_cast<int32_t>(sizeof(CFG_AUTOBAK_MNG_REC))) {
        CFG_AUTOBAK_MNG_REC stRec{};
        if (KEL_VFS_Read(iFile, &stRec, sizeof(stRec)) != static_cast<int32_t>(sizeof(stRec))) {
            uiRet = Fail(CFG_ERR_FILE_READ_FAIL, "Read File Failed");
            break;
        }
        // The record is raw bytes from a file and need not hold a terminating zero. The strcmp and
        // string calls that use these texts later depend on one.
        stRec.szFileName[sizeof(stRec.szFileName) - 1] = '\0';
        stRec.szTime[sizeof(stRec.szTime) - 1] = '\0';
        recs.push_back(stRec);
    }
    KEL_VFS_Close(iFile);
    return uiRet;
}

// Neither the file nor its copy is there any more: the record is left out.
bool IsGone(const CFG_AUTOBAK_MNG_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // The name is tested first, so no path is built from a name that is not a backup's. Any error
    // from SizeOf counts as gone too, not just a missing file.
    if (IsBackupName(stRec.szFileName) && SizeOf(stRec.szFileName, pstLocal) >= 0)
        return false;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "file name %s, bak file name %s", stRec.szFileName, stRec.szFileName);
    return true;
}

// Expects the oldest record first, the order in which SaveToMngFile writes them. Ageing runs after
// each entry, so the list is never more than one over the limit. With FileNum 3 and five records,
// the fourth pushes out the first and the fifth the second, and the files of those two are
// deleted.
uint32_t TakeRecords(CFG_AUTOBAK_LOCAL_CB &stBackup, const std::vector<CFG_AUTOBAK_MNG_REC> &recs,
                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    for (const CFG_AUTOBAK_MNG_REC &stRec : recs) {
        if (IsGone(stRec, pstLocal))
            continue;
        if (uint32_t uiRet = Enter(stBackup, stRec, pstLocal))
            return uiRet;
        if (uint32_t uiRet = CFG_AutoBakLoc_AgeFileList(&stBackup, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "Age auto backup file list");
            return uiRet;
        }
        ++uiNum;
    }
    // uiNum counts the records taken, including those aged again at once, so it can exceed the
    // length of the list. This is only reported; the list itself has been cut already.
    if (uiNum > stBackup.FileNum) {
        Note("MoreThanMax", uiNum);
        CFG_DEBUG("[AutoBackupLocal]FileNum has reached upper limit on restore[%u, %u].", uiNum, stBackup.FileNum);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "FileNum has reached upper limit on restore[%u, %u]", uiNum,
                 stBackup.FileNum);
    }
    return CFG_OK;
}

} // namespace

// Finds the control block of virtual system 0. It lies inside the automatic save block, so the
// caller must not free it. The result is null without local data or without that block.
CFG_AUTOBAK_LOCAL_CB *SystemBackup(CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = pstLocal ? CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal) : nullptr;
    return pstAutoSave ? &pstAutoSave->stLocalBackup : nullptr;
}

// ---- Paths -----------------------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_GetFileNameByFileTime(char *szPath, const char *szTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !szTime || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FileNameByTime");
    *szPath = '\0';
    // The virtual system comes from the environment here, whereas SystemBackup always takes 0. The
    // postfix used is the one in the block found with these two numbers.
    const uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    // A pointer into the control block and not a copy: what the reload below puts there is what
    // the name is built from.
    const char *szPostfix = pstAutoSave->stLocalBackup.FilePostfix;
    if (!*szPostfix) {
        Note("nullPosfix");
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "autobak file posfix is null.");
        if (uint32_t uiRet = CFG_AutoBakLoc_SetAutoBackupLocalVal(uiVrID, pstLocal))
            return uiRet; // a wrong name would make existing files look lost
    }
    const std::string name = std::string(CFG_AUTOBAK_FILE_PREFIX) + szTime + "." + szPostfix;
    CFG_DEBUG("[AutoBackupLocal]Get file name[%s, %s].", szTime, name.c_str());
    return GivePathBelowRoot(CFG_AUTOBAK_DIR + name, szPath);
}

uint32_t CFG_AutoBakLoc_GetBackupFileFullName(const char *szName, char *szPath, CFG_LOCAL_DATA *)
{
    // GivePathBelowRoot sets a slash in front of CFG_AUTOBAK_DIR but none behind it, so that text
    // has to bring its own before the name.
    return szName ? GivePathBelowRoot(std::string(CFG_AUTOBAK_DIR) + szName, szPath)
                  : Fail(CFG_ERR_PARA_NULLPTR, "BackupName");
}

uint32_t CFG_AutoBakLoc_GetMngFileName(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AutoBakLoc_GetBackupFileFullName(CFG_AUTOBAK_MNG_FILE, szPath, pstLocal);
}

// Leads to the folder by way of the home folder, while the paths of single files go by way of the
// root and CFG_AUTOBAK_DIR. Both must end in the same folder, or CreateDir and ClearGarbageFile
// would work on a different one from the one the backups are in.
uint32_t CFG_AutoBakLoc_GetBackupDirPath(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupDir");
    char szHome[CFG_PATH_LEN] = "";
    *szPath = '\0';
    if (uint32_t uiRet = CFG_GetCfgFilesDirPath(pstLocal->uiLrID, 0, szHome, pstLocal))
        return Fail(uiRet, "GetCfgFilesDir");
    return GivePath(std::string(szHome) + FOLDER, szPath);
}

uint32_t CFG_AutoBakLoc_GetStandByHomeDir(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = GivePathBelowRoot(CFG_DIR_HOME, szHome))
        return uiRet;
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "StandByHomeDir");
    // CFG_INFO_NO_BACKUP_AREA is passed on without Fail, as a board may have no second area. The
    // callers that copy, delete, protect or clear turn it into CFG_OK.
    if (uint32_t uiRet = CFG_GetSysBackupPath(szHome, szPath, pstLocal)) {
        if (uiRet != CFG_INFO_NO_BACKUP_AREA)
            return Fail(uiRet, "GetSysBackupPath");
        CFG_DEBUG("[AutoBackupLocal]No sys backup path\r\n");
        return uiRet;
    }
    if (CMF_KEL_VFS_IsDirExist(szPath))
        return CFG_OK;
    const uint32_t uiRet = CMF_KEL_VFS_CreateDir(szPath, PLT_MODE_OPEN_FOLDER);
    // A failed creation is returned in either case, but the path is emptied only if the folder
    // really is not there.
    if (uiRet && !CMF_KEL_VFS_IsDirExist(szPath))
        *szPath = '\0';
    return uiRet ? Fail(uiRet, "CreateHomeDir") : CFG_OK;
}

// Asking for this path has a side effect: the home folder in the second area is created if it is
// missing. The save folder below it is not; CreateDir makes that one.
uint32_t CFG_AutoBakLoc_GetStandBySaveDir(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN] = "";
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "StandBySaveDir");
    *szPath = '\0';
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandByHomeDir(szHome, pstLocal))
        return uiRet;
    std::string dir = szHome;
    AppendSlash(dir);
    return GivePath(dir + FOLDER, szPath);
}

// The result comes first and the source second. Only the last part of szPath is used, because a
// backup and its copy have the same name in different folders.
uint32_t CFG_AutoBakLoc_GetPeerFileFullName(char *szPeerPath, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const char *szName = szPath ? CMF_GetFileNameFromPath(szPath) : nullptr;
    char szDir[CFG_PATH_LEN] = "";
    if (!szPeerPath || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "PeerFile");
    *szPeerPath = '\0';
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandBySaveDir(szDir, pstLocal))
        return uiRet;
    return GivePath(std::string(szDir) + "/" + szName, szPeerPath);
}

// ---- The list --------------------------------------------------------------------------------------

DLL_LIST *CFG_AutoBakLoc_GetFileList(CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_AUTOBAK_LOCAL_CB *pstBackup = SystemBackup(pstLocal))
        return &pstBackup->stFileList;
    Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    return nullptr;
}

// The node found still belongs to the list, and ageing may free it. Null means either no such name
// or no list at all; ClearFiles has to tell the two apart.
CFG_AUTOBAK_FILE_NODE *CFG_AutoBakLoc_GetFileNodeByFileName(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    const DLL_LIST *pstList = szName ? CFG_AutoBakLoc_GetFileList(pstLocal) : nullptr;
    if (!pstList)
        return nullptr;
    for (CFG_AUTOBAK_FILE_NODE &stFile : ListOf<CFG_AUTOBAK_FILE_NODE>(*pstList))
        if (strcmp(stFile.stRec.szFileName, szName) == 0)
            return &stFile;
    return nullptr;
}

CFG_AUTOBAK_FILE_NODE *CFG_AutoBakLoc_GetLastNode(const CFG_AUTOBAK_LOCAL_CB *pstBackup)
{
    // The cast needs stNode to be the first member of CFG_AUTOBAK_FILE_NODE. An empty list gives
    // null, which callers have to test for.
    auto *pstFile = reinterpret_cast<CFG_AUTOBAK_FILE_NODE *>(PLT_ListLast(&pstBackup->stFileList));
    if (!pstFile)
        Note("Last is NUll");
    return pstFile;
}

// Compares times and not file names, so a change of the postfix makes no difference. The pointers
// are not checked here; the caller has to do that.
bool CFG_AutoBakLoc_HasSameFileName(const CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime)
{
    return FindByTime(*pstBackup, szTime) != nullptr;
}

// Changes only the list in memory. It neither ages the list nor writes the management file, and it
// fails if the backup file has not been written yet.
uint32_t CFG_AutoBakLoc_UpdateFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !szTime || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateFileList");
    CFG_AUTOBAK_MNG_REC stRec{};
    uint32_t uiRet = MakeRecord(szTime, stRec, pstLocal);
    if (!uiRet)
        uiRet = Enter(*pstBackup, stRec, pstLocal);
    Note("Update auto backup file list", uiRet);
    return uiRet;
}

uint32_t CFG_AutoBakLoc_UpAndBackFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !szTime || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpAndBackFileList");
    // The real reason goes to Fail; the caller gets CFG_ERR_PARA_NULLPTR whatever went wrong.
    if (uint32_t uiRet = CFG_AutoBakLoc_UpdateFileList(pstBackup, szTime, pstLocal)) {
        Fail(uiRet, "UpdataError");
        return CFG_ERR_PARA_NULLPTR;
    }
    // Whether the time was new or already known, Enter has left its node at the tail, so this is
    // the backup just made.
    const CFG_AUTOBAK_FILE_NODE *pstLast = CFG_AutoBakLoc_GetLastNode(pstBackup);
    if (!pstLast)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLastNull");
    // This has to come before ageing, which may free this very node. With FileSpace 500 and a new
    // file of 600 bytes, the older ones go first, 600 is still above 500, and the new one goes as
    // well.
    TellStandby(CFG_BAKEVT_NEW_LOCAL_BACKUP, &pstLast->stRec, pstLocal); // the standby ages its own list
    const uint32_t uiRet = CFG_AutoBakLoc_AgeFileList(pstBackup, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "Age auto backup file list");
    return uiRet;
}

// Applies the limit on the number first and then the one on the space, taking the oldest each
// time. A FileNum of 0 empties the list.
uint32_t CFG_AutoBakLoc_AgeFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AgeFileList");
    while (pstBackup->stFileList.uiCount > pstBackup->FileNum) {
        CFG_DEBUG("[AutoBackupLocal]FileNum has reached upper limit age[%u, %u].", pstBackup->stFileList.uiCount,
                  pstBackup->FileNum);
        if (uint32_t uiRet = CFG_AutoBakLoc_AgeOneFileNode(pstBackup, pstLocal))
            return Fail(uiRet, "Age File List");
    }
    if (pstBackup->FileSpace == 0)
        return CFG_OK;
    CFG_DEBUG("[AutoBackupLocal]FileSpace has upper limit[%u].", pstBackup->FileSpace);
    // With files of 300, 400 and 500 bytes and FileSpace 1000, the total of 1200 is too much; the
    // first goes, and 900 ends the loop. Should the total still be too high when the list is
    // empty, AgeOneFileNode fails, and that ends the loop too.
    while (pstBackup->uiTotalSize > pstBackup->FileSpace) {
        CFG_DEBUG("[AutoBackupLocal]FileSpace has reached upper limit[%u, %u].", pstBackup->uiTotalSize,
                  pstBackup->FileSpace);
        if (uint32_t uiRet = CFG_AutoBakLoc_AgeOneFileNode(pstBackup, pstLocal))
            return Fail(uiRet, "Age File List");
    }
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_AgeOneFileNode(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    // The block owns the node from here on and frees it on each way out. The node must therefore
    // be out of the list before the function returns.
    const Block<CFG_AUTOBAK_FILE_NODE> file(
        pstBackup && pstLocal ? ListHead<CFG_AUTOBAK_FILE_NODE>(pstBackup->stFileList) : nullptr);
    if (!file)
        return Fail(CFG_ERR_PARA_NULLPTR, "AgeOneFile");
    PLT_ListRemove(&pstBackup->stFileList, &file->stNode);
    // The result is not looked at: the entry leaves the list even if its file cannot be deleted,
    // so a file that refuses to go does not block ageing.
    CFG_AutoBakLoc_DeleteFile(file->stRec.szFileName, pstLocal);
    // Without this test the unsigned subtraction would wrap: 100 - 300 gives 4294967096, and the
    // space limit would then push out all the other backups. On this way out the entry is gone and
    // the total is unchanged.
    if (pstBackup->uiTotalSize < file->uiSize) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_PARA_INVALID, "back file size %u, all file size %u", file->uiSize,
                 pstBackup->uiTotalSize);
        return Fail(CFG_ERR_PARA_INVALID, "AllFileSize");
    }
    pstBackup->uiTotalSize -= file->uiSize;
    return CFG_OK;
}

// Removes the file and its copy independently of each other. A failed removal is only reported; an
// error comes back only when the path cannot be built.
uint32_t CFG_AutoBakLoc_DeleteFile(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetBackupFileFullName(szName, szPath, pstLocal))
        return uiRet;
    CFG_DEBUG("Delete Oldest File FileName is %s", szPath);
    Report(PLT_RemoveFile(szPath), "del Failed");
    Report(CFG_AutoBakLoc_DeleteFile2PeerDir(szPath, pstLocal), "Sync Failed");
    return CFG_OK;
}

// Lists the backup with the given time, or all of them if szTime is empty. On success the caller
// owns the rows in *ppstRec. On an error, or when there are no backups, it gets null and 0.
uint32_t CFG_AutoBakLoc_GetFileFileInfo(uint32_t uiVrID, const char *szTime, CFG_AUTOBAK_FILE_DISP_REC **ppstRec,
                                        uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    if (!szTime || !ppstRec || !puiNum || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetFileInfo");
    *ppstRec = nullptr;
    *puiNum = 0;
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    const CFG_AUTOBAK_LOCAL_CB &stBackup = pstAutoSave->stLocalBackup;
    if (stBackup.stFileList.uiCount == 0) {
        CFG_DEBUG("autobackup file do not exist yet");
        return CFG_OK;
    }
    // Sized for the whole list even if a single time is asked for, so uiNum cannot run past the
    // end. A time that matches nothing gives a block with 0 rows, which the caller still has to
    // free.
    Block<CFG_AUTOBAK_FILE_DISP_REC> rows(NewBlock<CFG_AUTOBAK_FILE_DISP_REC>(pstLocal, stBackup.stFileList.uiCount));
    if (!rows)
        return Fail(CFG_ERR_MALLOC_FAILED, "FileRows");
    uint32_t uiNum = 0;
    for (const CFG_AUTOBAK_FILE_NODE &stFile : FilesOf(stBackup)) {
        if (*szTime && strcmp(stFile.stRec.szTime, szTime) != 0)
            continue;
        CFG_AUTOBAK_FILE_DISP_REC &stRow = rows.get()[uiNum++];
        stRow.uiVrID = uiVrID;
        if (uint32_t uiRet = CopyText(stRow.szTime, stFile.stRec.szTime))
            return Fail(uiRet, "strcpy backuptime");
        if (uint32_t uiRet = CopyText(stRow.szFileName, stFile.stRec.szFileName))
            return Fail(uiRet, "strcpy backupfile");
        CFG_DEBUG("autobackup found vrid %d filename %s backuptime %s", uiVrID, stRow.szFileName, stRow.szTime);
    }
    *ppstRec = rows.release();
    *puiNum = uiNum;
    return CFG_OK;
}

// ---- The management file -----------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_SaveToMngFile(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveToMngFile");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetMngFileName(szPath, pstLocal))
        return uiRet;
    std::string content;
    uint32_t uiNum = 0;
    for (const CFG_AUTOBAK_FILE_NODE &stFile : FilesOf(*pstBackup)) {
        // The records are written as they lie in memory and in list order, oldest first.
        // ReadRecords and TakeRecords rely on both the layout and the order.
        content.append(reinterpret_cast<const char *>(&stFile.stRec), sizeof(stFile.stRec));
        if (++uiNum <= pstBackup->FileNum)
            continue;
        Fail(CFG_ERR_BAK_CURSOR_INVALID, "SaveMngFile");
        CFG_DEBUG("[AutoBackupLocal]FileNum has reached upper limit on save mng file[%u, %u].", uiNum,
                  pstBackup->FileNum);
        break;
    }
    // The old one stays until the new one is whole: without it all backups would be taken for leftovers.
    const uint32_t uiWriteRet = PLT_WriteOver(content, szPath, PLT_FILE_PROTECT);
    // The new file is already in place, so a mode that cannot be set is reported but does not make
    // the save fail.
    if (!uiWriteRet)
        Report(KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE), "MngFileMode");
    if (uiWriteRet) {
        Fail(uiWriteRet, "WriteMngFile");
        CMF_Diag(pstLocal->ThisCid, uiWriteRet, "Open auto backup mng file not ok.");
        return CFG_ERR_FILE_OPEN_FAIL;
    }
    // The management file counts as saved even when its copy fails; SyncFilesPeerDir tries the
    // copy again at the next start.
    if (CFG_AutoBakLoc_SynFile2PeerDir(szPath, pstLocal))
        Fail(CFG_ERR_FILE_WRITE_FAIL, "Sync Failed");
    return CFG_OK;
}

// Rebuilds the list from the management file, or from its copy if the main one is missing. With
// neither there is nothing to restore: the result is CFG_OK and no file is written.
uint32_t CFG_AutoBakLoc_RestoreBackupListFromMngFile(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[AutoBackupLocal]restore backup list from mng file\r\n");
    char szPath[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    CFG_AUTOBAK_LOCAL_CB *pstBackup = SystemBackup(pstLocal);
    if (!pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstAutoSaveCB");
    if (uint32_t uiRet = CFG_AutoBakLoc_GetMngFileName(szPath, pstLocal))
        return uiRet;
    const char *szSource = szPath;
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("manager file not exist");
        if (CFG_AutoBakLoc_GetPeerFileFullName(szCopy, szPath, pstLocal) || !KEL_VFS_IsFileExist(szCopy)) {
            CFG_DEBUG("no Peer or Manager file not exist");
            CMF_Diag(pstLocal->ThisCid, CFG_OK, "mng file name %s, bak mng file name %s", szPath, szCopy);
            return CFG_OK;
        }
        szSource = szCopy;
    }
    Report(CFG_ProtectFile(szSource, pstLocal), "ProtectMngFile");
    // Nodes already in the list have their sizes in the total, so it may start from zero only when
    // the list is empty.
    if (pstBackup->stFileList.uiCount == 0)
        pstBackup->uiTotalSize = 0;

    std::vector<CFG_AUTOBAK_MNG_REC> recs;
    // A read error does not throw away the records before it: they are entered all the same, and
    // the error is returned afterwards. An error from TakeRecords takes its place.
    uint32_t uiRet = ReadRecords(szSource, recs);
    if (uint32_t uiTakeRet = TakeRecords(*pstBackup, recs, pstLocal))
        uiRet = uiTakeRet;
    // Leaves before the save below, so a list that was read only in part does not replace the
    // records on disk.
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "restore backup list from mng file.");
        return uiRet;
    }
    // Writes out what is left after missing and aged backups were dropped. If the list was read
    // from the copy, this also brings the main file back.
    return CFG_AutoBakLoc_SaveToMngFile(pstBackup, pstLocal);
}

// ---- Copies in the second area -----------------------------------------------------------------------

bool CFG_AutoBakLoc_IsNeedSynFile2PeerDir(CFG_LOCAL_DATA *pstLocal)
{
    // The free space is in KB, so this is 51200 KB or 50 MB: 51200 still allows a copy, 51199 does
    // not.
    constexpr uint32_t ENOUGH_KB = 50 * 1024;
    char szDir[CFG_PATH_LEN] = "";
    uint32_t uiTotal = 0, uiFree = 0;
    // If the room cannot be found out the answer is yes, here and below: the copy is tried, and a
    // real lack of space shows up as its failure.
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandBySaveDir(szDir, pstLocal)) {
        Fail(uiRet, "GetStandBy");
        return true;
    }
    if (int32_t iRet = P_QEB_DiskUsage(szDir, &uiTotal, &uiFree, 0)) {
        Fail(static_cast<uint32_t>(iRet), "DiskFreeErr");
        return true;
    }
    if (uiFree >= ENOUGH_KB)
        return true;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Get disk free, uiFree = %u KB.", uiFree);
    return false;
}

// CFG_OK does not prove that there is a copy: it is also the result without a second area, without
// the source file, and with too little space.
uint32_t CFG_AutoBakLoc_SynFile2PeerDir(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetPeerFileFullName(szCopy, szPath, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : Fail(uiRet, "GetPeerFile");
    if (!KEL_VFS_IsFileExist(szPath) || !CFG_AutoBakLoc_IsNeedSynFile2PeerDir(pstLocal) ||
        CFG_IsSameFile(szPath, szCopy, pstLocal))
        return CFG_OK;
    return Report(PLT_CopyOver(szPath, szCopy, PLT_FILE_PROTECT), "CopyFile");
}

uint32_t CFG_AutoBakLoc_DeleteFile2PeerDir(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetPeerFileFullName(szCopy, szPath, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : Fail(uiRet, "GetPeerFile");
    return Report(PLT_RemoveFile(szCopy), "DeleteCopy");
}

// Goes on after a failure, so one file that cannot be copied does not keep the others from it. An
// error comes back only when there is no list.
uint32_t CFG_AutoBakLoc_SyncFilesPeerDir(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("SyncAutoBackupFilesPeerDir\r\n");
    const DLL_LIST *pstList = CFG_AutoBakLoc_GetFileList(pstLocal);
    if (!pstList)
        return CFG_ERR_PARA_NULLPTR;
    char szPath[CFG_PATH_LEN] = "";
    uint32_t uiRet = CFG_AutoBakLoc_GetMngFileName(szPath, pstLocal);
    // Copies only if the path could be built; otherwise the error of the path is the one reported.
    // The loop below does the same for each backup.
    Report(uiRet ? uiRet : CFG_AutoBakLoc_SynFile2PeerDir(szPath, pstLocal), "SYNCMNGERR");
    for (const CFG_AUTOBAK_FILE_NODE &stFile : ListOf<CFG_AUTOBAK_FILE_NODE>(*pstList)) {
        uiRet = CFG_AutoBakLoc_GetBackupFileFullName(stFile.stRec.szFileName, szPath, pstLocal);
        Report(uiRet ? uiRet : CFG_AutoBakLoc_SynFile2PeerDir(szPath, pstLocal), "SYNCFILEERR");
    }
    return CFG_OK;
}

// ---- The start -----------------------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_Init(CFG_LOCAL_DATA *pstLocal)
{
    // With the backup switched off the list stays unread and no file is touched, so existing
    // backups are not cleared as leftovers.
    if (!CFG_AutobakLocal_IsOn(pstLocal)) {
        CFG_DEBUG("Backup Local is Off, No need protect");
        return CFG_OK;
    }
    // The folders come first because restoring the list ends by writing the management file into
    // one of them.
    if (uint32_t uiRet = CFG_AutoBakLoc_CreateDir(pstLocal))
        return Fail(uiRet, "CreateDir");
    // The list is aged as it is read: by the limits that are set, which may not have been delivered yet.
    if (uint32_t uiRet = CFG_AutoBakLoc_SetAutoBackupLocalVal(0, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_AutoBakLoc_RestoreBackupListFromMngFile(pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "restore backup list from mng file when init.");
        return Fail(uiRet, "IResBakList");
    }
    if (uint32_t uiRet = CFG_AutoBakLoc_ProtectFiles(pstLocal))
        return Fail(uiRet, "ProtectFile");
    // Restoring the list writes its management file anew. Where there is none, nobody knows which
    // backups are garbage.
    char szMngFile[CFG_PATH_LEN] = "";
    if (CFG_AutoBakLoc_GetMngFileName(szMngFile, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szMngFile))
        if (uint32_t uiRet = CFG_AutoBakLoc_ClearGarbageFile(pstLocal))
            return Fail(uiRet, "ClearGarbage");
    // Comes after the clearing, so that room gained in the second area counts when the free space
    // is tested.
    return CFG_AutoBakLoc_SyncFilesPeerDir(pstLocal);
}

uint32_t CFG_AutoBakLoc_CreateDir(CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "", szCopyDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetBackupDirPath(szDir, pstLocal))
        return uiRet;
    // A failure here is only reported, whereas one for the folder in the second area is returned
    // below and ends Init.
    if (!CMF_KEL_VFS_IsDirExist(szDir))
        Report(CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_FOLDER), "CreateBackupDir");
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandBySaveDir(szCopyDir, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : uiRet;
    return CMF_KEL_VFS_IsDirExist(szCopyDir) ? CFG_OK : CMF_KEL_VFS_CreateDir(szCopyDir, PLT_MODE_FOLDER);
}

// Stops at the first failure, which also ends Init before any leftovers are cleared or copies
// made.
uint32_t CFG_AutoBakLoc_ProtectFiles(CFG_LOCAL_DATA *pstLocal)
{
    const DLL_LIST *pstList = CFG_AutoBakLoc_GetFileList(pstLocal);
    if (!pstList)
        return CFG_ERR_PARA_NULLPTR;
    for (const CFG_AUTOBAK_FILE_NODE &stFile : ListOf<CFG_AUTOBAK_FILE_NODE>(*pstList)) {
        char szPath[CFG_PATH_LEN] = "";
        if (uint32_t uiRet = CFG_AutoBakLoc_GetBackupFileFullName(stFile.stRec.szFileName, szPath, pstLocal))
            return uiRet;
        if (uint32_t uiRet = CFG_AutoBakLoc_ProtectBackupFile(szPath, pstLocal))
            return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_ProtectBackupFile(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_ProtectFile(szPath, pstLocal))
        return Fail(uiRet, "ProtectBackup");
    if (uint32_t uiRet = CFG_AutoBakLoc_GetPeerFileFullName(szCopy, szPath, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : uiRet;
    return Report(CFG_ProtectFile(szCopy, pstLocal), "ProtectCopy");
}

uint32_t CFG_AutoBakLoc_ClearGarbageFile(CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_AutoBakLoc_GetBackupDirPath(szDir, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_AutoBakLoc_ClearFiles(szDir, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_AutoBakLoc_GetStandBySaveDir(szDir, pstLocal))
        return uiRet == CFG_INFO_NO_BACKUP_AREA ? CFG_OK : uiRet;
    return CFG_AutoBakLoc_ClearFiles(szDir, pstLocal);
}

// Serves both folders with the same list, since copies carry the names of their originals.
uint32_t CFG_AutoBakLoc_ClearFiles(const char *szDir, CFG_LOCAL_DATA *pstLocal)
{
    // The test for the list is vital: without a list the lookup below finds no name, and every
    // backup in the folder would be deleted.
    if (!szDir || !CFG_AutoBakLoc_GetFileList(pstLocal))
        return CFG_ERR_PARA_NULLPTR;
    // The management file lies in the same folder and is not in the list, so its name must not
    // match this pattern.
    for (const auto &[path, name] : FilesLike(std::string(szDir) + "/autosave*"))
        if (!CFG_AutoBakLoc_GetFileNodeByFileName(name.c_str(), pstLocal))
            Report(PLT_RemoveFile(path.c_str()), "DeleteGarbage");
    return CFG_OK;
}

// ---- A backup that equals the one before -----------------------------------------------------------------

bool CFG_AutoBakLoc_CheckBakFileCrcSame(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Says yes only if both check sums were worked out and are equal. In each doubtful case the
    // answer is no, which keeps the new backup; a yes is the ground for deleting it.
    if (!pstBackup || !szPath || !pstLocal)
        return false;
    CFG_DEBUG("[AutoBackupLocal]Backup file name %s.", szPath);
    // If this time is already listed, the new file may have the name of a listed backup. Deleting
    // it as a duplicate would leave that entry without its file.
    if (CFG_AutoBakLoc_HasSameFileName(pstBackup, pstBackup->szTime)) {
        CFG_DEBUG("[AutoBackupLocal]has the same file name %s.", szPath);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "AutoBakLoc has the same file name %s.", szPath);
        return false;
    }
    // Only the newest backup is compared. If the configuration goes from A to B and back to A, all
    // three are kept.
    const CFG_AUTOBAK_FILE_NODE *pstLast = CFG_AutoBakLoc_GetLastNode(pstBackup);
    if (!pstLast) {
        CFG_DEBUG("[AutoBackupLocal]has no backup file list.");
        return false;
    }
    char szLast[CFG_PATH_LEN] = "";
    // Both must start at the same value, because the check sum carries on from what *puiCrc holds.
    uint32_t uiNewCrc = 0, uiLastCrc = 0;
    if (CFG_AutoBakLoc_GetZipCfgFileCRC(szPath, &uiNewCrc, pstLocal))
        return false;
    CFG_DEBUG("[AutoBackupLocal]New backup file has the crc file[0x%x, %s].", uiNewCrc, szPath);
    if (CFG_AutoBakLoc_GetBackupFileFullName(pstLast->stRec.szFileName, szLast, pstLocal))
        return false;
    CFG_DEBUG("[AutoBackupLocal]Last backup file name[%s, %s]", pstLast->stRec.szFileName, szLast);
    if (CFG_AutoBakLoc_GetZipCfgFileCRC(szLast, &uiLastCrc, pstLocal))
        return false;
    CFG_DEBUG("[AutoBackupLocal]Old backup file has the crc file[0x%x, %s].", uiLastCrc, szLast);
    if (uiNewCrc != uiLastCrc)
        return false;
    CFG_DEBUG("[AutoBackupLocal]has the same crc file[%s, %s].", szPath, szLast);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "AutoBakLoc has the same crc[0x%x, 0x%x] file[%s, %s]", uiNewCrc, uiLastCrc,
             szPath, szLast);
    return true;
}

// Drops a new backup that equals the last one. It was never entered in the list, so neither the
// list nor the management file has to change.
uint32_t CFG_AutoBakLoc_BakFileCrcSameProc(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szPath,
                                           CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstBackup->pstAutoSave || !szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CrcSameProc");
    LogSaveRefusal(CFG_OK, "Configuration crc is the same", CFG_SAVE_AUTO, pstBackup->pstAutoSave->uiVrID, pstLocal);
    // Set before TraceAutoSave, which is handed this same block.
    pstBackup->pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_BACKUP_LOCAL;
    TraceAutoSave(pstBackup->pstAutoSave, CFG_AUTOSAVE_END_UNCHANGED);
    CFG_DEBUG("[AutoBackupLocal]Delete backup file %s", szPath);
    Report(PLT_RemoveFile(szPath), "DelFileFail");
    CFG_AUTOBAK_MNG_REC stRec{};
    // This record serves only to give the standby the name of the file to delete; it does not go
    // into the list.
    if (uint32_t uiRet = MakeRecord(pstBackup->szTime, stRec, pstLocal))
        return uiRet;
    CFG_DEBUG("[AutoBackupLocal]Notify slave delete backup file %s", stRec.szFileName);
    return TellStandby(CFG_BAKEVT_DELETE_LOCAL_BACKUP, &stRec, pstLocal);
}

uint32_t CFG_AutoBakLoc_GetZipCfgFileCRC(const char *szZip, uint32_t *puiCrc, CFG_LOCAL_DATA *)
{
    char szName[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetZipFileNameInZip(szZip, szName, sizeof(szName)))
        return Fail(uiRet, "FileNameInZip");
    // Has to live until the check sum is done, because the unpacked text is read from this folder.
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTimestampDir");
    if (uint32_t uiRet = KEL_Unzip(szZip, folder.Dir(), 0)) {
        CFG_DEBUG("unzip file %s failed 0x%x", szZip, uiRet);
        return Fail(uiRet, "Unzip");
    }
    // Reads the unpacked text and not the archive, so that the heading with the time of the save
    // can be skipped. *puiCrc is input as well as output, and the caller has to set it first.
    return Report(CFG_AutoBakLoc_CalcBackupFileCRCCode(folder.Path(szName).c_str(), puiCrc), "BackupFileCrc");
}
