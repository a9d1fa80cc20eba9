// The table of known configuration files: which configuration each one holds.
#pragma once
#include "cfg.h"

inline constexpr char CFG_STARTUP_TBL_NAME[] = "StpTBL";
inline constexpr uint32_t CFG_CONFIG_ID_UNKNOWN = UINT32_MAX; // of a file that came from elsewhere

extern "C" {

uint32_t CFG_InsertCfgFileRecord(const CFG_CFGFILE_REC *pstRec, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID,
                                 uint32_t uiVrID);
uint32_t CFG_DeleteCfgFileRecord(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateCfgFileRecord(const CFG_CFGFILE_REC *pstRec, CFG_LOCAL_DATA *pstLocal); // or inserts
uint32_t CFG_ClearVsCfgFileRecord(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertStartupRecAndBackup(const CFG_CFGFILE_REC *pstRec, uint32_t uiLrID, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal); // mirrors it, too

// The record of a file that exists. A failure never touches the file.
uint32_t CFG_InsertStartupFileRec(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t uiConfigId,
                                  uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertUserCfgFileRec(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t uiConfigId,
                                  uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal);
// The records of a finished save; the context holds its CFG_SAVE_CONTEXT.
uint32_t CFG_InsertInnerCfgFileRec(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertSaveCfgFileRec(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Deletes a file with its record: CFG_ERR_FILE_USED_BY_SYSTEM for a startup file. The other one
// deletes any file from both areas.
uint32_t CFG_DeleteCfgFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeletePersistentStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                         CFG_LOCAL_DATA *pstLocal);

// The record of the current (0) or next (1) startup file. Without one: PLT_ERR_NOT_FOUND.
uint32_t CFG_GetStartupFileRecord(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t uiNext,
                                  CFG_CFGFILE_REC *pstRec);
bool CFG_IsCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
