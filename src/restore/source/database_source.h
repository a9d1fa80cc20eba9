// Restores a domain from a database: the one beside a text file, a saved one, the one inside a
// .dat file, or the one that an in-service upgrade left. Paths have 256 bytes.
#pragma once
#include "restore/source/chain.h"

inline constexpr char CFG_PDT_PRIVATE_INFO[] = "!PdtPrivateInfo = ";
inline constexpr uint32_t CFG_PDT_PRIVATE_INFO_LEN = 64;
inline constexpr uint32_t CFG_PDT_FULL_NAME_LEN = 64;
inline constexpr uint32_t CFG_PDT_RESTORE_BY_TEXT = 2; // the product wants the text replayed

// What a .dat file says of itself.
enum CFG_DAT_INI_TYPE : uint32_t {
    CFG_DAT_INI_PLAIN = 0,
    CFG_DAT_INI_MIX = 1,
    CFG_DAT_INI_MIXINI = 2, // the same, while a configuration initialisation runs
    CFG_DAT_INI_TEXT = 3,
    CFG_DAT_INI_DB = 4,
};

extern "C" {

CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromRelDB;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromDB;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromDatDB;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromISSUDB;

// A board without standby restarts in the midst of an upgrade.
bool CFG_IsSingleMMBISSUStart(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTransDBFilePathName(char *szPath, CFG_LOCAL_DATA *pstLocal); // empty: there is no such file

// May this database be used on this board?
bool CFG_CheckConfigDat4Restore(uint32_t uiVrID, const char *szImage, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckConfigDatProductFullName4Restore(const char *szImage, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetProductFullNameFromZipComment(const char *szPath, char *szName, uint32_t uiSize,
                                              CFG_LOCAL_DATA *pstLocal);

// What the product thinks of a startup file; *puiType CFG_PDT_RESTORE_BY_TEXT: no database.
uint32_t CFG_GetPdtRestoreTypeFromNextStartup(const char *szPath, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetPdtRestoreTypeWhenJudgeRelDB(CFG_RESTORE_CTX *pstCtx, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetPdtRestoreTypeWhenJudgeDatDB(CFG_RESTORE_CTX *pstCtx, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal);
// After a failed restore: another file to start from, or the board reboots.
uint32_t CFG_RestoreVRDBPolicy(const char *szFailedPath, char *szNewPath, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// Copies between the two areas.
bool CFG_CanUseBakRelDb(CFG_RESTORE_CTX *pstCtx, uint32_t uiCopyToMain, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyRelDBFromSlaveIfMaterNotExist(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreStartup2PeerHome(uint32_t uiLrID, uint32_t uiVrID, const char *szUsedPath, CFG_RESTORE_CTX *pstCtx,
                                     CFG_LOCAL_DATA *pstLocal);

// What the kind of a .dat file (CFG_DAT_INI_TYPE) means for the next start. *puiSwitched 1: another
// startup file was taken.
uint32_t CFG_ProcOsnDatabaseDelDegradeRollback(uint32_t uiIniType, CFG_RESTORE_CTX *pstCtx, uint32_t *puiSwitched,
                                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateNextStartupForDcnDelDataIssuRestore(uint32_t uiIniType, CFG_RESTORE_CTX *pstCtx,
                                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateNextStartupForDatDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreMixiniType(uint32_t uiIniType, CFG_LOCAL_DATA *pstLocal);

void CFG_SetNextCfgInfoToPdt(const char *szText); // environment variable CFG_FILE_NAME

} // extern "C"

// The database, named so in the log, can't be the source. The text that belongs to it may still be good.
uint32_t SetFailed(CFG_RESTORE_CTX &stCtx, uint32_t uiRet, const char *szWhat, const char *szFile);

// What ran until the board ended, from the store, when the next start was to go on with that.
uint32_t RestoreWhatRan(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal);
