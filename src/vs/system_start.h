// When a logical system starts, its virtual systems are restored one after another.
#pragma once
#include "cfg.h"

// Waits for its turn, in the local data's list.
struct CFG_VS_BUILDRUN_NODE {
    SLL_NODE stNode;
    void *pvPayload; // &stVs
    CMF_VS_REC stVs;
};

extern "C" {

uint32_t CFG_VsAddOne2BuildrunRestore(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsGetOne2BuildrunRestore(CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal); // takes it out

// Starts the next restore. CFG_ERR_LRVR_NO_VS_NEED_RESTORE: none is left to wait for.
uint32_t CFG_VsRestoreOnLsStart(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

// The virtual system's file lies beside the archive that the logical system started from.
uint32_t CFG_VsPrepareRestoreFromDatFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
