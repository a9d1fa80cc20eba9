// After an automatic save the file goes to every backup server that does not have this
// configuration yet, one after another.
#pragma once
#include "cfg.h"
#include "file/domain.h"

extern "C" {

bool CFG_TransFile2BackupServerStart(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal); // false: nothing to send

// The next server, or the end of the round, which deletes the copy that was sent.
uint32_t CFG_TransFile2BackupServerExec(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TransFile2BackupServerPrepare(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiSend, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TransFile2BackupServerPrepareFile(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TransFile2OneBackupServer(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_BACKUP_SERVER_REC *pstServer,
                                       CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_TransFile2BackupServerFinish; // pvPrivate: which one

void CFG_TransFile2BackupServerAllFailedProc(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
void CFG_Log_TransFile2BackupServer(const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiServer, uint32_t uiRet,
                                    uint32_t uiCompleted, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
