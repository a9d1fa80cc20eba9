#include "backup/type/startup_file.h"

#include "backup/batch/batch_item.h"
#include "backup/payload.h"
#include "backup/type/config_file_type.h"
#include "checkpoint/file_name.h"
#include "file/save/save.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"
#include "vs/description.h"
#include "vs/waiting_files.h"

namespace
{

constexpr uint32_t PATH_SIZE = 255;
constexpr uint32_t MAIN_AREA = 0, BACKUP_AREA = 1;
constexpr uint32_t STARTUP_ENV_ITEM = 0x80000005; // of the product

uint32_t AppendStartupRecords(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (uint16_t usType : {CFG_BACKUP_TYPE_CUR_STARTUP, CFG_BACKUP_TYPE_NEXT_STARTUP})
        if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, usType, uiVrID, pstLocal))
            return Fail(uiRet, "StartupRecord");
    return CFG_OK;
}

uint32_t AppendWaitingVs(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = AppendStartupRecords(pstTrans, uiVrID, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_BakVsConfigStartupFile(pstTrans, uiVrID, pstLocal, CFG_BAK_SKIP_RESTORE))
        return uiRet;
    // The first record has told the folder. This one finds the file, and copies it to the backup area.
    if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_NEXT_STARTUP, uiVrID, pstLocal))
        return Fail(uiRet, "StartupRecord");
    char szPattern[CFG_PATH_LEN] = "";
    for (const bool bManagement : {true, false}) {
        const auto pfnPath = bManagement ? CFG_GetTargetCkpMngFileFullPath : CFG_GetTargetCkpFileFullPath;
        if (uint32_t uiRet = pfnPath(szPattern, "*", uiVrID))
            return Fail(uiRet, "CkpFilePath");
        for (const FolderEntry &file : FilesLike(szPattern))
            if (uint32_t uiRet = CFG_BakRollbackFile(pstTrans, bManagement, file.name.c_str(), uiVrID, pstLocal))
                return uiRet;
    }
    return CFG_OK;
}

// A file of the whole board, which has its own name on both boards.
struct BoardFile {
    const char *szRelPath;
    uint16_t usType;
    const char *szName;
    const char *szCopied, *szDeleted; // for the log
};
constexpr BoardFile DEFAULT_FILE = {"data/startup_default.conf", CFG_BACKUP_TYPE_COPY_STARTUPFILE,
                                    "startup_default.conf", "Bak copy default startup def cfg(ret=0x%x)",
                                    "Bak delete default startup def cfg(ret=0x%x)"};
constexpr BoardFile MINI_SYSTEM_FILE = {"data/minisystem/miniSystem.conf", CFG_BACKUP_TYPE_COPY_STARTUPFILE,
                                        "miniSystem.conf", "Bak copy mini-system startup file.(ret=0x%x)",
                                        "Bak delete mini-system startup file(ret=0x%x)"};
constexpr BoardFile INFO_FILE = {"data/startupInfo", CFG_BACKUP_TYPE_COPY_COMMFILE, "startupInfo",
                                 "Bak copy startup info file.(ret=0x%x)", "Bak delete startup info file(ret=0x%x)"};

uint32_t Append(CFG_BAK_TRANS *pstTrans, const BoardFile &stFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_FILE_REC stRec{};
    CopyText(stRec.acFileRelPath, stFile.szRelPath);
    if (uint32_t uiRet = CFG_GetAbsolutPathName(stFile.szRelPath, stRec.acFileAbsPath, pstLocal))
        return Fail(uiRet, "GetAbsolute");
    uint32_t uiRet;
    if (KEL_VFS_IsFileExist(stRec.acFileAbsPath)) {
        uiRet = CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, stFile.usType, &stRec, sizeof(stRec),
                                                            CFG_BAK_SKIP_RESTORE, pstLocal);
        CMF_DiagLogFileOperation(stFile.szName, "bak copy", stFile.szCopied, uiRet);
    } else {
        CFG_BAK_DEL_CFGFILE stDelete{};
        CopyText(stDelete.aucFileName, stFile.szName);
        uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CFG_FILE, &stDelete, sizeof(stDelete),
                                                pstLocal);
        CMF_DiagLogFileOperation(stFile.szName, "bak delete", stFile.szDeleted, uiRet);
    }
    return uiRet ? Fail(uiRet, stFile.szName) : CFG_OK;
}

// The same for the standby that deletes one, in both areas.
struct DeletedFile {
    uint32_t (*pfnPath)(char *szPath, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal);
    const char *szName, *szWhat, *szItem, *szBackupItem;
    const char *szDeleted, *szNoBackup; // for the log
};
constexpr DeletedFile DELETED_DEFAULT = {CFG_GetStartupDefaultCfgPath,
                                         "startup_default.conf",
                                         "default",
                                         "DelDefCfg",
                                         "DelBakDefCfg",
                                         "Bak restore delete default startup def cfg(ret=0x%x)",
                                         "Have no backup dir(ret=0x%x)"};
constexpr DeletedFile DELETED_MINI_SYSTEM = {CFG_GetMiniSystemCfgPath,
                                             "miniSystem.conf",
                                             "mini-system",
                                             "DelMiniCfg",
                                             "DelBakMiniCfg",
                                             "Bak restore delete mini-system startup file.(ret=0x%x)",
                                             "Have no mini-system backup dir(ret=0x%x)"};

uint32_t DeleteOne(const DeletedFile &stFile, const char *szPath)
{
    uint32_t uiRet = PLT_RemoveFile(szPath);
    if (!uiRet)
        return CFG_OK;
    CMF_DiagLogFileOperation(stFile.szName, "bak restore delete", stFile.szDeleted, uiRet);
    return Fail(uiRet, stFile.szItem);
}

uint32_t Delete(const DeletedFile &stFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("begin delete %s configuration.", stFile.szWhat);
    char szPath[PATH_SIZE + 1] = {};
    if (uint32_t uiRet = stFile.pfnPath(szPath, PATH_SIZE, MAIN_AREA, pstLocal)) {
        CMF_DiagLogFileOperation(stFile.szName, "bak restore delete", stFile.szDeleted, uiRet);
        return Fail(uiRet, stFile.szItem);
    }
    if (uint32_t uiRet = DeleteOne(stFile, szPath))
        return uiRet;
    if (uint32_t uiRet = stFile.pfnPath(szPath, PATH_SIZE, BACKUP_AREA, pstLocal)) {
        Note(stFile.szBackupItem, uiRet);
        CMF_DiagLogFileOperation(stFile.szName, "bak restore delete", stFile.szNoBackup, uiRet);
        return CFG_OK;
    }
    CFG_DEBUG("begin delete bak %s configuration.", stFile.szWhat);
    return DeleteOne(stFile, szPath);
}

} // namespace

uint32_t CFG_BakConfigStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint8_t ucFlag)
{
    if (uiVrID != CFG_VS_ALL) {
        if (!HasOwnFiles(pstLocal->uiLrID, uiVrID, pstLocal))
            return CFG_OK;
        uint32_t uiRet = CFG_BakVsConfigStartupFile(pstTrans, uiVrID, pstLocal, ucFlag);
        if (uiRet)
            Fail(uiRet, "BakVsConfig");
        CFG_DEBUG("Backup one vs startup file: Vr = %d, uiRet = 0x%08x. \r\rn", uiVrID, uiRet);
        return AppendStartupRecords(pstTrans, uiVrID, pstLocal);
    }
    // A new standby sets it aside, too, as soon as it knows the startup file; then comes the other one.
    char szDatabase[CFG_PATH_LEN] = "", szAside[CFG_PATH_LEN] = "";
    const bool bAside = IsStartupDatabaseSetAside(szAside, pstLocal);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnFiles(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
            continue;
        uint32_t uiRet = CFG_BakVsConfigStartupFile(pstTrans, stVrCb.uiVrID, pstLocal, ucFlag);
        if (uiRet)
            Fail(uiRet, "StartupFile");
        CFG_DEBUG("Backup all vs startup file: Lr = %d, Vr = %d, uiRet = 0x%08x. \r\rn", stVrCb.uiLrID, stVrCb.uiVrID,
                  uiRet);
        if (bAside && stVrCb.uiVrID == 0)
            AppendDatabase(pstTrans, szAside, ucFlag, pstLocal);
        if ((uiRet = AppendStartupRecords(pstTrans, stVrCb.uiVrID, pstLocal)))
            return uiRet;
        if (bAside && stVrCb.uiVrID == 0 && CFG_GetRelDBFileFullPathName(szDatabase, pstLocal) == CFG_OK)
            AppendDatabase(pstTrans, szDatabase, ucFlag, pstLocal);
    }
    for (uint32_t uiVrID : ListWaitingVs(pstLocal))
        if (uint32_t uiRet = AppendWaitingVs(pstTrans, uiVrID, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_BakLsDefaultStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, DEFAULT_FILE, pstLocal);
}

uint32_t CFG_BakMiniSystemStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, MINI_SYSTEM_FILE, pstLocal);
}

uint32_t CFG_BakStartupInfoFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, INFO_FILE, pstLocal);
}

uint32_t CFG_DeleteStartupDefaultCfgFile(CFG_LOCAL_DATA *pstLocal)
{
    return Delete(DELETED_DEFAULT, pstLocal);
}

uint32_t CFG_DeleteMiniSystemCfgFile(CFG_LOCAL_DATA *pstLocal)
{
    return Delete(DELETED_MINI_SYSTEM, pstLocal);
}

uint32_t CFG_Bakevt_BakStartupModeCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_STARTUP_MODE, reinterpret_cast<uint64_t>(pvHandle),
                                  pstLocal);
}

uint32_t CFG_Bakevt_CurStartupEnvCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_STARTUP_ENV, reinterpret_cast<uint64_t>(pvHandle),
                                  pstLocal);
}

// ---- Startup modes

uint32_t CFG_Baktype_StartupModeExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_STARTUP_MODE stMode{};
    if (uint32_t uiRet = CFG_GetCurrStartupMode(stMode.szCurrent, pstLocal))
        return Fail(uiRet, "CurrStartupMode");
    if (uint32_t uiRet = CFG_GetNextStartupMode(stMode.szNext, pstLocal))
        return Fail(uiRet, "NextStartupMode");
    return PutRecord(stMode, pusLen, pvOut, pucIsEnd, "StartupMode");
}

uint32_t CFG_Baktype_StartupModeRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_STARTUP_MODE stMode;
    if (!GetRecord(stMode, uiLen, pvData) || !IsText(stMode.szCurrent) || !IsText(stMode.szNext))
        return Fail(CFG_ERR_PARA_INVALID, "StartupMode");
    if (uint32_t uiRet = CFG_SetCurrStartupMode(stMode.szCurrent, pstLocal))
        return Fail(uiRet, "CurrStartupMode");
    if (uint32_t uiRet = CFG_SetNextStartupMode(stMode.szNext, pstLocal))
        return Fail(uiRet, "NextStartupMode");
    if (uint32_t uiRet = CFG_SynQebcfg2PeerHome(1, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiRet, "set next mode %s.", stMode.szNext);
    return CFG_OK;
}

// ---- How the system was restored in the end

uint32_t CFG_Baktype_FinalRestoreTypeExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    return PutRecord(pstLocal->uiFinalRestoreType, pusLen, pvOut, pucIsEnd, "FinalRestoreType");
}

uint32_t CFG_Baktype_FinalRestoreTypeRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FinalRestoreType");
    if (uiLen != sizeof(pstLocal->uiFinalRestoreType) || !GetRecord(pstLocal->uiFinalRestoreType, uiLen, pvData)) {
        Fail(CFG_ERR_PARA_INVALID, "dataLength");
        return CFG_OK;
    }
    CFG_DEBUG("CFG_Baktype_FinalRestoreTypeRestore: finalRestoreType %u.", pstLocal->uiFinalRestoreType);
    return CFG_OK;
}

// ---- The file that the board was started from, for the product

uint32_t CFG_Baktype_CurStartupEnvExtract(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                          CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_BAK_STARTUP_ENV_SIZE] = {};
    if (uint32_t uiRet = CFG_GetStartupFileFromProfile(szName, 0, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiRet, "can not obtain the current startup file.");
    return PutBlock(szName, sizeof(szName), pusLen, pvOut, pucIsEnd, "CurStartupEnv");
}

uint32_t CFG_Baktype_CurStartupEnvRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData || !memchr(pvData, '\0', uiLen))
        return Fail(CFG_ERR_PARA_INVALID, "CurStartupEnv");
    if (uint32_t uiRet = CFG_SetStartupToProduct(static_cast<const char *>(pvData), STARTUP_ENV_ITEM, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Set the env file for cur startup not success");
        Fail(uiRet, "StartupToProduct");
    }
    return CFG_OK;
}
