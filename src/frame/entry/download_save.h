// A configuration file that an application has downloaded is saved.
#pragma once
#include "cfg.h"

struct CFG_COPY_RFILE_CB {
    uint16_t usSessionId; // held the script lock
    uint8_t ucLockFlag;   // 1: the session was made for it and goes with it
    void *pvHolder;       // the application's request, until the answer
};

extern "C" {

// CFG_OK: the save runs and the application gets its answer at the end. Else nothing was
// started and the caller answers.
uint32_t CFG_DownloadRollbackProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_DownloadRollbackFree; // pvPrivate: the CFG_COPY_RFILE_CB
CFG_COPY_RFILE_CB *CFG_CreateCopyRFileCB(DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_DestoryCopyRFileCB(CFG_COPY_RFILE_CB *pstContext);

} // extern "C"
