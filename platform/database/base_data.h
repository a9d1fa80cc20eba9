// What databases get besides their own files: temporary tables, default records, model
// packages, the specification database. Rows have the form of platform/model/record.h, and
// the index of each one is noted with the data model.
#pragma once
#include "platform/database/types.h"

extern "C" {

// ---- Default records and temporary tables -----------------------------------------------

// Makes a temporary table for each class that is not saved, with its default records. Tables
// that exist stay as they are.
uint32_t CMF_CreateDBTmpTableAll(uint32_t uiDbId, uint32_t uiLsId, uint32_t uiVsId, uint32_t uiBase);
// The next rows of the temporary tables, at most as many as the cursor wanted at the first call
// and as the room takes, in a new block that the caller frees. An answer without rows only ends
// a table; PLT_ERR_NOT_FOUND ends the walk.
uint32_t CMF_QueryTmpDataAll4RDB(CMF_TMPQUERY *pstCursor, uint32_t uiRoom, CFG_LOCAL_DATA *pstLocal);

// The class's records from a loaded database, or from the defaults in the master database.
// Records that exist stay as they are; a class that the source lacks is success.
uint32_t MIM_LIB_RestoreDefaultRecFromFixDb(uint32_t uiFixDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                            CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_RestoreDefaultRecFromMastDb(uint32_t uiMasterDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                             uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
// One row; PLT_ERR_EXISTS when its key is taken, PLT_ERR_DOES_NOT_FIT when it does not fit its class.
uint32_t CMF_RestoreRec2RDBFromBaseInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass, uint32_t uiLsId,
                                        uint32_t uiVsId, const uint8_t *pucRec, uint32_t uiLen);
// Only notes the index of a row that was inserted by other means.
uint32_t MIM_LIB_RestoreIndexOfDefaultRecByClassInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                                     const uint8_t *pucRec, uint32_t uiLsId, uint32_t uiVsId);

// ---- Model packages ---------------------------------------------------------------------
// A package is a folder with "master.dat", "base.dat" or both. Records whose key exists are
// skipped. No packages is success.

uint32_t MIM_DRM_RestorePkgMaster(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal, uint32_t uiDebug);
uint32_t MIM_DRM_RestorePkgBaseRdb(uint32_t uiRdbId, uint32_t uiFlag);
uint32_t MIM_DRM_RestoreDebugPkgBaseRdb(uint32_t uiRdbId);
// In the order of their names, in one block that the caller frees.
uint32_t MIM_DRM_GetAllPkg(uint32_t *puiNum, MIM_DRM_PKG **ppstPkgs);
// Keeps the last 256 records of what was done with packages.
uint32_t MIM_DRM_SavePkgInfoRec(uint32_t uiIndex, const char *pcPkgName, uint32_t uiStage, uint32_t uiOper,
                                const QEB_SYSTIME *pstStart, const QEB_SYSTIME *pstEnd, uint32_t uiResult);
uint32_t MIM_DRM_IsTestSwitchOn(uint32_t uiSwitch); // this system has none: 0
// 0 when the database has the master database's model version, else PLT_ERR_OTHER_VERSION.
uint32_t MIM_DRM_CheckRDBPkgVersionByDBID(uint32_t uiRdbId);

// ---- The data model's life and version --------------------------------------------------

// Loads the classes from the master database; frees them. A second destroy does nothing.
uint32_t MIM_LIB_Init(uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_Destroy(CFG_LOCAL_DATA *pstLocal);
bool MIM_LIB_IsDuplicateRecord(uint32_t uiRet);
// The version text, 240 bytes: of a loaded master database, and of the file that the next
// start will use.
uint32_t CMF_GetMasterDbVersionByDBId(uint32_t uiMasterDbId, char *pcVersion);
uint32_t CMF_GetMasterDbVersion(char *pcVersion);

// The tables "vr<n>_rslt" and "vr<n>_ckp" of a virtual system in the depository database, made
// when they are missing.
uint32_t MIM_LIB_GetRsltseqTblId(uint32_t uiVsId, uint32_t uiDepDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetCkpinfoTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);

// ---- Specification database and product adaptation files --------------------------------

// True for "", "default" and null: no file was chosen.
bool MIM_LCS_IsNoneSpecDb(const char *pcName);
uint32_t MIM_LCS_SetPafStarupPath(const char *pcPath);
// Makes the loaded "paf.dat" the current one and works out its CRC, over tables only.
uint32_t MIM_LCS_SpecDBExpand(uint32_t uiScope);
uint32_t MIM_LCS_GetSpecDBCrc(uint32_t *puiCrc);
// Copies its tables into the running database; records there are replaced.
uint32_t MIM_LCS_MergeSpecDB2RDB(uint32_t uiRdbId, uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag,
                                 CFG_LOCAL_DATA *pstLocal);

// The database file of a product adaptation file, and the temporary folder that it was unpacked
// into, or "". Both have 256 bytes. The caller deletes the folder.
uint32_t MIM_PAF_GetCorrectPafFilePath(const char *pcPaf, char *pcDbFile, char *pcTmpDir);
uint32_t MIM_PAF_DeleteTmpPafDir(const char *pcTmpDir);
// Checks the signature beside the file ("<file>.sig") with the key "data/paf.pub". A wrong one
// is PLT_DB_WRONG_SIGNATURE; without key or signature the check fails with the file's code.
uint32_t MIM_PAF_VerifyCodeSignature(const char *pcDbFile, uint32_t uiKind);
uint32_t MIM_PAF_DigitalSignatureCheck(const char *pcTmpDir, const char *pcDbFile, const char *pcReference,
                                       uint32_t uiKind, char *pcSigFile);
void MIM_PAF_DiagLog(uint32_t uiCid, const void *pvRecord, const char *pcDbFile, const char *pcSigFile,
                     uint32_t uiResult);

} // extern "C"
