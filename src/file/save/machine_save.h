// Other components ask for a save of a startup file: the request becomes an action of a
// temporary session, which an ECM sends back here.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_MACHINE_SAVE_DATA_LEN = 827;

// Marks a queued request as a machine save: the user data of its message context.
struct CFG_MACHINE_SAVE_CONTEXT {
    uint32_t uiIsMachineSave; // 1
};

extern "C" {

CFG_MSG_FN CFG_SaveStartupOrgReqOnNormal;
CFG_MSG_FN CFG_MachineSaveStartup;

uint32_t CFG_CreateMachineSaveContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                      CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID);
void CFG_DeleteMachineSaveContext(void *pvCtx, CFG_LOCAL_DATA *pstLocal);

// Null on failure.
DMS_MSG *CFG_TransSaveMsg2ActionMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szStartupFile,
                                    CFG_LOCAL_DATA *pstLocal);
void CFG_FillSaveFileItem(uint8_t *pucRec); // the fields behind the file name

} // extern "C"
