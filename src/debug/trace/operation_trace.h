// Which requests are traced as operations of a user or of a configuration template. Their
// records open when the request arrives and close with the response.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_DBG_TYPE_USER_OPERATION = 20;
inline constexpr uint32_t CFG_DBG_TYPE_TEMPLATE_OPERATION = 142;

extern "C" {

bool CFG_IsUserOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCfgTmpltOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
