// Checkpoint files that no list knows.
#pragma once
#include "checkpoint/control_block.h"

extern "C" {

// Every half an hour files without a record are deleted. uiDir: CFG_CKP_DIR or CFG_CKP_MNG_DIR.
CFG_TIMEOUT_FN CFG_DelCrapCkpTimeout;
uint32_t CFG_DelCrapCkpProc(uint32_t uiDir, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelOnceCrapCkpProc(const KEL_VFS_FIND *pstEntry, uint32_t uiDir, uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb,
                                CFG_LOCAL_DATA *pstLocal);
uint64_t CFG_SystimeSince1970(void); // seconds, to measure with

} // extern "C"
