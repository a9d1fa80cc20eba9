// The component's databases by their purpose, and what it reads from the running one.
#pragma once
#include "platform/database/types.h"

// A row of the table of startup files; it also travels to the standby.
struct CFG_CFGFILE_REC {
    uint32_t uiLsID;
    uint32_t uiVsID; // 0xFFFFFFFF in the second record of a saved .dat file
    char aucFileName[128];
    uint32_t uiConfigID;
    uint32_t uiFileCrc; // 0: unknown
    uint32_t uiUsrCfgChgId;
};
static_assert(sizeof(CFG_CFGFILE_REC) == 148 && offsetof(CFG_CFGFILE_REC, aucFileName) == 8);

extern "C" {

// ---- Databases by purpose ---------------------------------------------------------------
// PLT_DB_NO_NAME when there is none.

// All virtual systems of a logical system share one running database. Names have at most 15
// characters.
uint32_t CFG_MakeNameForRDB(uint32_t uiLsId, uint32_t uiVsId, char *pcDbName);
uint32_t CFG_GetRDBID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
// The master database is the depository's database, too.
uint32_t CFG_GetMasterDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetMasterDBID(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDepositoryDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
extern uint32_t g_uiMasterDBId; // PLT_DB_NONE: none
uint32_t CFG_GetSpecDBId(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
// The component's own database, by the key in its local data, and its table of startup files.
uint32_t CFG_MakeCfgDBName(uint32_t uiKey, char *pcDbName);
uint32_t CFG_GetCfgDBID(uint32_t uiKey, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupTblID(uint32_t uiCfgDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
// The record of a startup file, by the first three fields.
uint32_t CFG_GetCfgFileRecord(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal, const char *pcName,
                              CFG_CFGFILE_REC *pstRec);
// A reference to the master database (type 0), or to the candidate (1) or the running database
// (2) of a session. Session 0xFFFF with type 2: the board's own running database.
uint32_t CMF_DBInfo_InitByType(uint32_t uiDbType, uint16_t usSessionId, CMF_DB_REF *pstRef);

// ---- What the running database says -----------------------------------------------------

// Flow identifier and magic identifier in the description. Either output may be null.
uint32_t CFG_GetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlowId, uint32_t *puiMagicId,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlowId, uint32_t uiMagicId,
                           CFG_LOCAL_DATA *pstLocal);
// A policy's value; PLT_ERR_NOT_FOUND, and the output as it was, when it is not set.
uint32_t CFG_GetCfgPolicyByType(uint32_t *puiValue, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
// The 132 bytes of the extended policy; as it was after a failure.
uint32_t CFG_ConfigPolicyGet(void *pvPolicy, CFG_LOCAL_DATA *pstLocal);

// Lists in one block that the caller frees; none is null and 0. Virtual system 0 is always
// among the virtual systems.
uint32_t CMF_GetVrListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_REC **ppstList);
uint32_t CMF_GetVsContainerListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_CONTAINER **ppstList);
// The virtual systems with that mode; PLT_ERR_NOT_FOUND for none.
uint32_t CFG_GetAllVrRecByMode(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum,
                               CMF_VS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
