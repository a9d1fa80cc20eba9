// Configuration policies that the start itself needs: read from a small database of the
// software before any configuration is restored.
#pragma once
#include "frame/state/config_policy.h"

inline constexpr char CFG_DAM_VIEW_DB_NAME[] = "com_cb_cfg";
inline constexpr uint16_t CFG_TBL_POLICY_EX = 15476; // one CFG_CONFIG_POLICY_REC
inline constexpr uint16_t CFG_TBL_POLICY = 15475;    // {type; value}

inline constexpr uint32_t CFG_POLICY_PRODUCT_NAME = 87;

// Call it whenever the policies of the local data were read anew: the platform looks at some.
void ShareConfigPolicy(CFG_LOCAL_DATA *pstLocal);

extern "C" {

uint32_t CFG_RestoreConfigPolicyBeforeSystemStart(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreConfigPolicyBeforeSystemStart_comcbdat(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreCfgPolicyBeforeSystemStart(CFG_LOCAL_DATA *pstLocal, uint32_t uiDbId);

uint32_t CFG_MakeDamViewDBFullPath(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreAndOpenDamViewDB(const char *szPath, const char *szName, const char *szDir, uint32_t *puiDbId,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetExConfigPolicy(CFG_CONFIG_POLICY_REC *pstRec, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDamCfgPolicyByType(uint32_t *puiValue, uint32_t uiType, uint32_t uiDbId);

// For other components: the same from the base database.
uint32_t CFG_RestoreConfigPolicyBeforeSystemStart_baseconfig(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreCfgPolicyBeforeSystemStart_baseconfig(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
