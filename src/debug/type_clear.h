// Clears trace records, and the small services of debug displays: names for values, lists of
// databases, and the object or class that a message is about.
#pragma once
#include "debug/registration.h"

extern "C" {

uint32_t CFG_DBG_ClearSpecialDebugType(uint32_t uiType);
uint32_t CFG_DBG_ClearCommonDebugType(uint32_t uiPara); // all that may be cleared
bool CFG_DBG_DebugTypeCanBeDeleted(uint32_t uiType);
bool CFG_DBG_IsRecordNumberOK(uint32_t uiType, uint32_t uiPara);

// Names. szOut has 64 bytes, of a save's kind 20, of a system's name 44.
void CFG_DBG_FormatAutoSaveStartReason(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatAutoSaveEndReason(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveRestorState(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveOperate(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveSystemName(uint32_t uiVrID, uint32_t uiFromVsys, const char *szVsysName, char *szOut);
void CFG_GetStartupFileName(const char *szPath, char *szName); // 256 bytes

// Databases of the platform.
uint32_t CFG_DBG_DisplayALLDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint);
uint32_t CFG_DBG_DisplayAllDb(void *pvOutput, CMF_DBG_PRINT pfnPrint);
void CFG_DBG_FreeDbInfo(char **pszNames, uint32_t uiNum);

// The data of a block inside the message, behind class and operation, or null.
const void *CFG_DBG_GetBlockByMsgType(const DMS_MSG *pstMsg, uint32_t uiIndex, uint16_t *pusBlockType,
                                      uint32_t *puiClassId, uint16_t *pusOper, CFG_LOCAL_DATA *pstLocal);
// The object of the session's candidate that a block names, or null.
DEP_OBJ_BLOCK *CFG_DBG_GetBlockByCfgEditMsg(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock,
                                            CFG_LOCAL_DATA *pstLocal);

// Checks.
uint32_t CFG_ChkDatetimeValid(const CFG_REC_TIME *pstTime, CFG_LOCAL_DATA *pstLocal); // 0 or an information code
bool CFG_IsValidDbgDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);             // a database that is no archive
void CFG_CheckEnv(CFG_LOCAL_DATA *pstLocal); // how conflicts are treated, from the environment

} // extern "C"
