// The checkpoint that is taken after a start, and the answers of the DBMS component to checkpoints
// that no state of a session waits for.
#pragma once
#include "checkpoint/control_block.h"

extern "C" {

// The session is a temporary one. It holds the lock until the answer, and is deleted then.
uint32_t CFG_NotifyDbmsSaveRestoreCkp(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_SaveRestoreCkpTimeout; // asks again

// Each looks who the answer is for, and the last one records the restore checkpoint.
uint32_t CFG_SaveCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveTempSessionCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveRestoreCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the session waits for what its restore checkpoint differs by. Without a difference none is kept: whoever rolls
// back by a number would go back to what runs.
bool IsRestoreCheckpoint(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t EndRestoreCheckpoint(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
