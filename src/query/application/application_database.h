// Saves the applications' databases together with a configuration file: the ADM writes them,
// then they are packed with the saved file into one archive.
#pragma once
#include "cfg.h"
#include "frame/folder.h"
#include "platform/system/startup_package.h"

inline constexpr uint32_t CFG_APPDB_OPER_PERSIST = 26;       // body of the request
inline constexpr uint32_t CFG_CLASS_COPY_APPDB = 0x08156091; // the order to copy them to the standby
inline constexpr char CFG_APPDB_FILE_PREFIX[] = "appconf_";  // in "data/app/"

// Where the applications keep the files that travel with a startup file, with a slash at its end.
std::string AppDatabaseFolder();
std::vector<FolderEntry> AppDatabases();

extern "C" {

// Asks the ADM; the save that asked goes on without waiting.
uint32_t CFG_SendPersistentReq2ADM(DMS_MSG *pstSaveReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocPersistentReqMsg(uint16_t usSessionId, uint32_t uiTransNo, DMS_MSG **ppstMsg,
                                   CFG_LOCAL_DATA *pstLocal);

// The ADM's answer, and no answer.
CFG_MSG_FN CFG_SaveAppdbTerRspOnNormal;
CFG_MSG_FN CFG_SaveAppdbTerRspProc;
CFG_WAIT_TIMEOUT_FN CFG_SaveAppdbMsgTimeoutProc;

// Puts the databases into the file that was saved last. The file is whole at any time.
uint32_t CFG_SaveCfgFileWithAppdb(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyAndZipAppdbFile(void);
uint32_t CFG_SendCopyAppdbMessage(CFG_LOCAL_DATA *pstLocal);

// The name of a temporary folder for one save; no two calls give the same.
uint32_t CMF_CreateTimestampDirForSave(char *szDir, uint32_t uiSize);

} // extern "C"

// A standby that has just been filled gets what the last save of the databases has left here.
void CopyDatabasesToNewStandby(CFG_LOCAL_DATA *pstLocal);
