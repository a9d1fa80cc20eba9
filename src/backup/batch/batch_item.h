// What a batch backup carries: a fixed list of items, each of which appends its objects. The
// handle of an item is the batch's copy flag. A result other than 0 ends the batch.
#pragma once
#include "backup/transaction.h"
#include "backup/type/file_object.h"

#pragma pack(push, 1)
// Start of a walk over a table, for types that extract one.
struct CFG_BAK_START_CURSOR {
    uint32_t uiStart; // 0xFFFFFFFF
    uint8_t aucRes[12];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_START_CURSOR) == 16);

inline constexpr char CFG_BOOT_LOCAL_FILE[] = "/var/lib/boot_local"; // its files stay on this board

// A file record, to be given its paths; and the file it names, when there is one. One that may
// change before it is sent travels as a copy made now.
inline constexpr bool BAK_FILE_AS_IT_IS_NOW = true;
CFG_BAK_FILE_REC NewBakFile(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal, uint32_t uiStoreMode = CFG_BAK_STORE_DISK);
uint32_t AppendBakFile(CFG_BAK_TRANS *pstTrans, uint16_t usType, const CFG_BAK_FILE_REC &stFile, uint8_t ucFlag,
                       CFG_LOCAL_DATA *pstLocal, bool bSnapshot = false);

// With the rows of its temporary tables; in an upgrade the translated one.
uint32_t AppendRunningDatabase(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
// One of the files in a domain's home, when it is there; the standby protects it, but for a plain copy. The database
// that belongs to a saved text, and the device's.
uint32_t AppendStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, const char *szName, uint8_t ucFlag,
                           CFG_LOCAL_DATA *pstLocal, uint16_t usType = CFG_BACKUP_TYPE_COPY_STARTUPFILE);
void AppendDatabase(CFG_BAK_TRANS *pstTrans, const char *szPath, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);
// A save of another file has taken the place of the startup file's database, which is in the backup area only.
bool IsStartupDatabaseSetAside(char (&szCopy)[256], CFG_LOCAL_DATA *pstLocal);
uint32_t AppendInnerFiles(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);
// Whether a domain has startup files and checkpoints of its own.
bool HasOwnFiles(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t AppendLocalBackupFile(CFG_BAK_TRANS *pstTrans, const char *szName, CFG_LOCAL_DATA *pstLocal);
// Whether this board keeps its files to itself; szWhat is for the log.
bool StaysLocal(const char *szWhat, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// The items, in the order in which they run. Some are also events of their own.
CFG_BAK_COMPOSE_FN CFG_BakMasterInfo;
CFG_BAK_COMPOSE_FN CFG_Bakevt_IssuStateCompose;
CFG_BAK_COMPOSE_FN CFG_BakRdbConfiguration;
CFG_BAK_COMPOSE_FN CFG_BakVsContext;
CFG_BAK_COMPOSE_FN CFG_BakLastMasterAtom;
CFG_BAK_COMPOSE_FN CFG_BakAllUserSession;
CFG_BAK_COMPOSE_FN CFG_BakConfigId;
CFG_BAK_COMPOSE_FN CFG_BakSynLrContext;
CFG_BAK_COMPOSE_FN CFG_BakConfigurationFile;
CFG_BAK_COMPOSE_FN CFG_BakConfigurationPoint;
CFG_BAK_COMPOSE_FN CFG_BakActiveAlarmAll;
CFG_BAK_COMPOSE_FN CFG_BakCpuLimit;
CFG_BAK_COMPOSE_FN CFG_BakDeleteConfigDataState;
CFG_BAK_COMPOSE_FN CFG_BakCkpSw;
CFG_BAK_COMPOSE_FN CFG_BakDcnState;
CFG_BAK_COMPOSE_FN CFG_BakBldrStart;
CFG_BAK_COMPOSE_FN CFG_BakAllVsLoginRiskSavTipsFlg;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DepStartInfoCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CfgBackupFilesCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_AutoBackupFileListCompose;
CFG_BAK_COMPOSE_FN CFG_BakAllVsCycleCkpInfo;
CFG_BAK_COMPOSE_FN CFG_BakCkpMngInfo;
CFG_BAK_COMPOSE_FN CFG_BakVrCheckPointInfo;
CFG_BAK_COMPOSE_FN CFG_BakCkpPointFlag;
CFG_BAK_COMPOSE_FN CFG_BakVsResetMode;
CFG_BAK_COMPOSE_FN CFG_BakDelIssuDBFile;
CFG_BAK_COMPOSE_FN CFG_BakTranslateFiles;
CFG_BAK_COMPOSE_FN CFG_BakAllVsTestRunHandle;
CFG_BAK_COMPOSE_FN CFG_BakUserNameLock;
CFG_BAK_COMPOSE_FN CFG_BakAllVsStartupFile;
CFG_BAK_COMPOSE_FN CFG_BakAllVsClearIfCfgRslt;
CFG_BAK_COMPOSE_FN CFG_BakAllVSConfigTimeTick;
CFG_BAK_COMPOSE_FN CFG_Bakevt_BakMaxVsysIdCompose;
CFG_BAK_COMPOSE_FN CFG_BakStartupMode;
CFG_BAK_COMPOSE_FN CFG_BakRestoreType;
CFG_BAK_COMPOSE_FN CFG_BakSaveRestore;
CFG_BAK_COMPOSE_FN CFG_BakUnsaved;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DiffCkpCbCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DiffCkpFileCompose;

// Files, with the flags that belong to them.
uint32_t CFG_BakRollbackFile(CFG_BAK_TRANS *pstTrans, uint32_t uiIsMngFile, const char *szFileName, uint32_t uiVrID,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakCkpMngFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakTestRunCkpFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakOneCkpFile(CFG_BAK_TRANS *pstTrans, uint32_t uiCommitId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakBaseCkpFile(CFG_BAK_TRANS *pstTrans, uint32_t uiCommitId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakAllCkpFiles(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakVsConfigCheckpointFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakConfigCheckpointFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakConfigReplaceFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakVsConfigStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint8_t ucFlag);
uint32_t CFG_BakLrPafStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakPafStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakVsRestoreOver(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakRdbTmpTableData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint8_t CFGGetCommitLabelContiueFlag(void);

// Diagnosis of files that could not be appended or restored.
void CFG_LogAddFileObjectFail(const char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_LogRestoreFileObjectFail(const char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_LogAddFileOperation(const char *szName, CFG_LOCAL_DATA *pstLocal, uint32_t uiResult);
void CFG_LogBackUpCheckPoint(const char *szName, CFG_LOCAL_DATA *pstLocal, uint32_t uiResult);
void CFG_LogRestoreStartUpFileFail(const char *szName, CFG_LOCAL_DATA *pstLocal);

CFG_BAK_NOTIFY_FN CFG_Bakevt_DepStartInfoNotify;

} // extern "C"
