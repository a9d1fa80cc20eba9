// Virtual systems that share a configuration can get in each other's way: whether they did, and
// what a refused user is told about the locks of others.
#pragma once
#include "cfg.h"

extern "C" {

// Another virtual system has changed the common configuration since the session began.
bool CFG_VsCfgIsConflict2OtherVs(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Parameters for a refusal; *puiRet may become a more exact code. The texts are not copied: the
// parameters are good as long as locks and sessions stay as they are.
uint32_t CFG_InfoCodeParas_InitByErrCodeForVs(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                              uint32_t *puiRet, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCodeForLock(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                                uint32_t *puiRet, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InfoCodeParas_InitByErrCodeForStartupLock(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                                       CFG_LOCAL_DATA *pstLocal);
void CFG_InfoCodeParas_InitByErrCodeForStartupLockOnVs0(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID,
                                                        uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
