#include "vs/home_folder.h"

#include <algorithm>
#include <string>
#include <vector>

#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "platform/system/place.h"
#include "vs/description.h"

namespace
{

constexpr char BAK_SUFFIX[] = ".bak";
constexpr uint32_t FOLDER_MODE = 0770;
constexpr uint32_t LOW_DISK_BYTES = 1024;
constexpr uint32_t LOG_FILE_MOVED = 0x08150018, LOG_FILE_DELETED = 0x08150019;
constexpr uint16_t SUB_TRANS_HOME_DIR = 8;
constexpr uint32_t HOME_DIR_MS = 300000, HOME_DIR_FIELDS = 5;

std::string WithSlash(std::string path)
{
    return path.ends_with('/') ? path : path + "/";
}

// A folder's path as that of a file with its name.
void CutSlash(char *szPath)
{
    for (size_t ulLen = strlen(szPath); ulLen > 1 && szPath[ulLen - 1] == '/'; --ulLen)
        szPath[ulLen - 1] = '\0';
}

std::string RootOf(const TFSI_DISK_INFO &stDisk)
{
    return {stDisk.szRoot, strnlen(stDisk.szRoot, sizeof(stDisk.szRoot))};
}

// The disks of this board that can hold files.
class Disks
{
public:
    Disks()
    {
        TFSI_DISK_INFO *pstAll = nullptr;
        uiResult = TFSI_GetAllDiskInfo(&pstAll, &uiNum);
        pstDisks.reset(pstAll);
        if (uiResult || !pstAll)
            uiNum = 0;
        QEB_GetEnvValue(PLT_ENV_SLOT, &uiOwner);
    }
    uint32_t Result() const { return uiResult; }
    template <class Visit> uint32_t ForEach(Visit visit) const // how many there are
    {
        uint32_t uiVisited = 0;
        for (const TFSI_DISK_INFO *pstDisk = pstDisks.get(); pstDisk != pstDisks.get() + uiNum; ++pstDisk)
            if (pstDisk->uiOwner == uiOwner && (pstDisk->uiKind == 0 || pstDisk->uiKind == 1 || pstDisk->uiKind == 4)) {
                visit(*pstDisk);
                ++uiVisited;
            }
        return uiVisited;
    }

private:
    Block<TFSI_DISK_INFO> pstDisks;
    uint32_t uiNum = 0, uiOwner = 0, uiResult;
};

uint32_t CreateAndTrace(const CFG_VR_CTRL_CB &stVrCb, const char *szVsName, const TFSI_DISK_INFO *pstDisk,
                        CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_VsHomeDirCreate4OneDisk(szVsName, pstDisk, pstLocal);
    CFG_DEBUG("CFG_VsHomeDirCreate4OneDisk for LsID: %u, VsID: %u, VsName: %s, DiskRoot: %s, Result: 0x%08x\r\n",
              stVrCb.uiLrID, stVrCb.uiVrID, szVsName, pstDisk ? RootOf(*pstDisk).c_str() : "Default", uiRet);
    return uiRet;
}

void DeleteFolder(const std::string &path, const CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_DeleteDir(path.c_str()))
        CMF_SSP_Dialog(pstLocal->ThisCid, uiRet, "delete vs home dir %s failed", path.c_str());
}

// False when one of them cannot be told: then no folder is known to belong to none.
bool NamesOfAll(std::vector<std::string> &names, const CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (!pstVs)
            return false;
        names.emplace_back(pstVs->acVsName);
    }
    return true;
}

// Of virtual systems that are not there.
std::vector<std::string> StaleFolders(const std::string &root, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<std::string> names, folders;
    if (!NamesOfAll(names, pstLocal)) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "StaleVsHome");
        return folders;
    }
    const std::string pattern = root + CFG_VS_FOLDER_PREFIX + "*";
    if (pattern.size() >= CFG_PATH_LEN) {
        CFG_DEBUG("stale vs home dirs: path too long: %s", root.c_str());
        return folders;
    }
    const std::vector<FolderEntry> all = FoldersLike(pattern);
    if (all.empty())
        CMF_SSP_Dialog(pstLocal->ThisCid, PLT_ERR_NO_FILE, "find vs home dir %s failed", pattern.c_str());
    for (const auto &[path, name] : all)
        if (std::find(names.begin(), names.end(), name.substr(strlen(CFG_VS_FOLDER_PREFIX))) == names.end())
            folders.push_back(path);
    return folders;
}

// The folder's name as other nodes know it.
uint32_t CardPath(const CFG_VS_HOME_REC &stRec, char (&szOut)[256], CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "", szCard[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(stRec.LsID, stRec.VsID, "", szPath, pstLocal))
        return uiRet;
    if (uint32_t uiRet = TFSI_TransAbsPath2CfcardPath(szPath, szCard, sizeof(szCard)))
        return uiRet;
    return TFSI_FormatCfcardPath(szCard, szOut, sizeof(szOut));
}

// The sub-transaction has the record from here on.
uint32_t Tell(Block<CFG_VS_HOME_REC> pstRec, const char *szCaller, CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{SUB_TRANS_HOME_DIR, HOME_DIR_MS, CFG_CLASS_VS_HOME_DIR,
                                   HOME_DIR_FIELDS,    "CreateSub", "MakeAndSend"};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(REQUEST, nullptr, pstRec.get(), sizeof(*pstRec), 0, &pstSub, pstLocal))
        return uiRet;
    CFG_DEBUG("SubTrans Create: %s OK for OP: %u, TransId: %u, LsID: %u, VsID: %u, VsName: %s, VsHomeDir: %s\r\n",
              szCaller, pstRec->OpType, pstSub->uiSubTransNo, pstRec->LsID, pstRec->VsID, pstRec->VsName,
              pstRec->VsHomeDir);
    pstSub->pvPrivate = pstRec.release();
    pstSub->pfnEnd = CFG_VsHomeDirTransEnd;
    return CFG_OK;
}

} // namespace

// ---- Names -----------------------------------------------------------------------------------

void DeleteDirInBothAreas(const char *szFolder, CFG_LOCAL_DATA *pstLocal)
{
    char szBackup[CFG_PATH_LEN] = "";
    CMF_DeleteDir(szFolder);
    if (CFG_GetSysBackupPath(szFolder, szBackup, pstLocal) == CFG_OK)
        CMF_DeleteDir(szBackup);
}

bool IsVsName(const char *szVsName)
{
    return szVsName && PLT_IsOnePart(szVsName) && !strpbrk(szVsName, "*?");
}

uint32_t CFG_VsFoldNameGet(const char *szVsName, char *szName, CFG_LOCAL_DATA *)
{
    if (!szVsName || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsFoldName");
    return snprintf_s(szName, CFG_VS_FOLDER_NAME_LEN, CFG_VS_FOLDER_NAME_LEN - 1, "%s%s", CFG_VS_FOLDER_PREFIX,
                      szVsName) < 0
               ? Fail(CFG_ERR_PARA_INVALID, "VsFoldName")
               : CFG_OK;
}

uint32_t CFG_VsBakFolderNameGet(const char *szVsName, char *szName, CFG_LOCAL_DATA *)
{
    if (!szVsName || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsBakFoldName");
    return snprintf_s(szName, CFG_VS_BAK_FOLDER_NAME_LEN, CFG_VS_BAK_FOLDER_NAME_LEN - 1, "%s%s%s",
                      CFG_VS_FOLDER_PREFIX, szVsName, BAK_SUFFIX) < 0
               ? Fail(CFG_ERR_PARA_INVALID, "VsBakFoldName")
               : CFG_OK;
}

uint32_t CFG_VsBakHomeDirGet(const char *szVsName, const TFSI_DISK_INFO *pstDisk, char *szPath,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsBakHome");
    szPath[0] = '\0';
    if (!IsVsName(szVsName))
        return Fail(CFG_ERR_PARA_INVALID, "VsBakHome");
    const std::string root = pstDisk ? RootOf(*pstDisk) : "home";
    if (root.empty())
        return CFG_OK;
    const std::string path = WithSlash(root) + CFG_VS_FOLDER_PREFIX + szVsName + BAK_SUFFIX + "/";
    return CFG_GetAbsolutPathName(path.c_str(), szPath, pstLocal);
}

// ---- Making the folders ----------------------------------------------------------------------

uint32_t CFG_VsHomeDirExist(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal)
{
    if (!szVsName)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsHomeDirExist");
    char szPath[CFG_PATH_LEN] = "";
    if (CFG_VsHomeDirGet(szVsName, pstDisk, szPath, pstLocal))
        return 0;
    CutSlash(szPath);
    if (KEL_VFS_IsDirExist(szPath))
        return 1;
    return KEL_VFS_IsFileExist(szPath) ? CFG_ERR_CREATE_VS_HOME_DIR : 0;
}

uint32_t CFG_VsSameNameFileProc(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN] = "", szBak[CFG_PATH_LEN] = "";
    char szFolder[CFG_VS_FOLDER_NAME_LEN] = "", szBakFolder[CFG_VS_BAK_FOLDER_NAME_LEN] = "";
    uint32_t uiRet = CFG_VsHomeDirGet(szVsName, pstDisk, szHome, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_VsBakHomeDirGet(szVsName, pstDisk, szBak, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_VsFoldNameGet(szVsName, szFolder, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_VsBakFolderNameGet(szVsName, szBakFolder, pstLocal);
    if (uiRet)
        return Fail(uiRet, "VsSameName");
    CutSlash(szHome);
    CutSlash(szBak);
    const std::string disk =
        pstDisk ? std::string(pstDisk->szName, strnlen(pstDisk->szName, sizeof(pstDisk->szName))) + "/" : "";
    const std::string shown = disk + szFolder, shownBak = disk + szBakFolder;

    CFG_UndoProtectFile(szHome, pstLocal);
    CFG_UndoProtectFile(szBak, pstLocal);
    if (!*szBak || KEL_Rename(szHome, szBak)) {
        Report(KEL_DeleteFile(szHome), "DeleteFile");
        uiRet = SSP_EventLog(pstLocal->ThisCid, LOG_FILE_DELETED, "%s%s", shown.c_str(), szVsName);
    } else {
        uiRet = SSP_EventLog(pstLocal->ThisCid, LOG_FILE_MOVED, "%s%s%s", shown.c_str(), shownBak.c_str(), szVsName);
    }
    return uiRet ? Fail(uiRet, "VsSameName") : CFG_OK;
}

uint32_t CFG_VsHomeDirCreate4OneDisk(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiThere = CFG_VsHomeDirExist(szVsName, pstDisk, pstLocal);
    if (uiThere == CFG_ERR_CREATE_VS_HOME_DIR)
        CFG_VsSameNameFileProc(szVsName, pstDisk, pstLocal);
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_VsHomeDirGet(szVsName, pstDisk, szPath, pstLocal))
        return Fail(uiRet, "VsHomeDirGet");
    // The mode is set afterwards, whatever the process masks: its mask belongs to all threads.
    const int32_t iMade = uiThere == 1 ? 0 : P_QEB_Mkdir(szPath, FOLDER_MODE, 0);
    if (iMade == 0 || KEL_VFS_IsDirExist(szPath)) {
        Report(KEL_VFS_SetFileModeEx(szPath, FOLDER_MODE), "SetFileMode");
        return CFG_OK;
    }
    if (CMF_IsDiskLow(szPath, LOW_DISK_BYTES, pstLocal->stHead.pvMem))
        return CFG_ERR_NOT_ENOUGH_DISK_SPACE;
    return static_cast<uint32_t>(iMade);
}

uint32_t CFG_VsHomeDirCreate(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsHomeDirCreate");
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstVrCb->uiLrID, pstVrCb->uiVrID);
    if (!pstVs)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsHomeDirCreate");
    if (pstVs->uiVsMode != CFG_VS_MODE_DETACHED)
        return CFG_OK;
    const Disks disks;
    if (disks.Result())
        Fail(disks.Result(), "CrtDir4Vs");
    uint32_t uiRet = CFG_OK;
    const uint32_t uiNum = disks.ForEach(
        [&](const TFSI_DISK_INFO &stDisk) { uiRet = CreateAndTrace(*pstVrCb, pstVs->acVsName, &stDisk, pstLocal); });
    return uiNum ? uiRet : CreateAndTrace(*pstVrCb, pstVs->acVsName, nullptr, pstLocal);
}

uint32_t CFG_VsHomeDirCreateForAllVs(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLast = CFG_OK;
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiRet = CFG_VsHomeDirCreate(&stVrCb, pstLocal))
            uiLast = Fail(uiRet, "VsHomeDir");
    return uiLast;
}

bool HasFoldersOfAbsentVs(CFG_LOCAL_DATA *pstLocal)
{
    char szRun[CFG_PATH_LEN] = "";
    return QEB_GetCommonRootPath(szRun, sizeof(szRun)) == CFG_OK &&
           !StaleFolders(WithSlash(szRun) + "home/", pstLocal).empty();
}

// ---- Deleting them ---------------------------------------------------------------------------

uint32_t CFG_VsHomeDirDelete(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const Disks disks;
    if (disks.Result() == CFG_OK) {
        disks.ForEach([&](const TFSI_DISK_INFO &stDisk) {
            if (*stDisk.szRoot)
                CFG_DoVsHomeDirDelete(WithSlash(RootOf(stDisk)).c_str(), pstVrCb, pstLocal);
        });
    }
    char szRun[CFG_PATH_LEN] = "", szBackup[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRun, sizeof(szRun))) {
        CMF_SSP_Dialog(pstLocal->ThisCid, uiRet, "get common root path failed");
        return CFG_OK;
    }
    const std::string root = WithSlash(szRun) + "home/";
    if (disks.Result())
        CFG_DoVsHomeDirDelete(root.c_str(), pstVrCb, pstLocal);
    // The backup area is on no disk. What stayed there would come back for the next one of that name.
    if (CFG_GetSysBackupPath(root.c_str(), szBackup, pstLocal) == CFG_OK)
        CFG_DoVsHomeDirDelete(WithSlash(szBackup).c_str(), pstVrCb, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DoVsHomeDirDelete(const char *szRoot, CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!szRoot || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DoVsHomeDirDelete");
    if (!pstVrCb) {
        for (const std::string &folder : StaleFolders(szRoot, pstLocal))
            DeleteFolder(folder, pstLocal);
        return CFG_OK;
    }
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstVrCb->uiLrID, pstVrCb->uiVrID);
    if (!pstVs || !IsVsName(pstVs->acVsName)) {
        CFG_DEBUG("CFG_DoVsHomeDirDelete: vs %u has no name", pstVrCb->uiVrID);
        return CFG_OK;
    }
    DeleteFolder(std::string(szRoot) + CFG_VS_FOLDER_PREFIX + pstVs->acVsName + "/", pstLocal);
    return CFG_OK;
}

// ---- The other nodes -------------------------------------------------------------------------

uint32_t CFG_VsHomeDirTransStart(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiOper, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsHomeDirTrans");
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstVrCb->uiLrID, pstVrCb->uiVrID);
    if (!pstVs)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsHomeDirTrans");
    Block<CFG_VS_HOME_REC> pstRec(NewBlock<CFG_VS_HOME_REC>(pstLocal));
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "VsHomeRec");
    pstRec->OpType = uiOper;
    pstRec->LsID = pstVrCb->uiLrID;
    pstRec->VsID = pstVrCb->uiVrID;
    CopyText(pstRec->VsName, pstVs->acVsName);
    if (uint32_t uiRet = CardPath(*pstRec, pstRec->VsHomeDir, pstLocal))
        return Fail(uiRet, "VsHomePath");
    return Tell(std::move(pstRec), "CFG_VsHomeDirTransStart", pstLocal);
}

uint32_t CFG_VsHomeDirTransStartOnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsHomeDirTrans");
    Block<CFG_VS_HOME_REC> pstRec(NewBlock<CFG_VS_HOME_REC>(pstLocal));
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "VsHomeRec");
    pstRec->OpType = CFG_VS_HOME_DELETE;
    pstRec->LsID = pstLocal->uiLrID;
    pstRec->VsID = CFG_VS_ALL;
    return Tell(std::move(pstRec), "CFG_VsHomeDirTransStartOnPromptPrimary", pstLocal);
}

void CFG_VsHomeDirTransEnd(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *)
{
    const Block<CFG_VS_HOME_REC> pstRec(static_cast<CFG_VS_HOME_REC *>(pvPrivate));
    if (!pstRec) {
        CFG_DEBUG("SubTrans Finish: CFG_VsHomeDirCreateTransFree, but the private date is null (RetCode: %u)\r\n",
                  uiRet);
        return;
    }
    CFG_DEBUG("SubTrans Finish: CFG_VsHomeDirCreateTransFree for (RetCode: %u, OpType: %u, LsID: %u, VsID: %u, "
              "VsName: %s, VsHomeDir: %s)\r\n",
              uiRet, pstRec->OpType, pstRec->LsID, pstRec->VsID, pstRec->VsName, pstRec->VsHomeDir);
}
