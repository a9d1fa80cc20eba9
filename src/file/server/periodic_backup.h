// Once a month the configuration is saved into a file of its own and sent to the backup servers.
#pragma once
#include "cfg.h"
#include "file/domain.h"

// Where a saved file waits for its way to a server.
inline constexpr char CFG_FTP_CLIENT_DIR[] = "home/$_ftpclient/";

inline constexpr uint32_t CFG_BACKUP_POLL_MS = 10000;
inline constexpr uint32_t CFG_BACKUP_SAVE_TRIES = 6;
inline constexpr uint32_t CFG_BACKUP_AGAIN_MS = 300000; // after a save that failed
inline constexpr uint32_t CFG_BACKUP_NO_TRANS = 0xFFFF; // uiSubTransId of a block that waits for nobody

enum CFG_BACKUP_CYCLE_STATE : uint32_t {
    CFG_BACKUP_CYCLE_IDLE = 0,
    CFG_BACKUP_CYCLE_SAVING = 1,
    CFG_BACKUP_CYCLE_SENDING = 2,
    CFG_BACKUP_CYCLE_SAVE_AGAIN = 3,
};

#pragma pack(push, 1)
struct CFG_BACKUP_CYCLE_REC {
    uint8_t ucKind; // 1 monthly
    uint8_t ucDay;  // 0: no schedule
    uint8_t ucHour;
    uint8_t ucMinute;
    uint8_t ucSecond;
    uint32_t uiVrId;
    uint8_t ucReserved;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BACKUP_CYCLE_REC) == 10);

extern "C" {

// The schedule. A running round goes on when it changes, and is the last when it is deleted.
CFG_ATOM_FN CFG_OnAtomClassIsBackupServer_Cycle;
uint32_t CFG_BackupServerCycleSet(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerCycleDelete(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreBackupServer(void *pvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcessBackUpSetEvent(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_BACKUP_CYCLE_CB *pstCycle,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcessBackUpUndoEvent(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_BACKUP_CYCLE_CB *pstCycle,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerCycle_SetEvent(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_BACKUP_CYCLE_CB *pstCycle,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerCycle_SetEventByMonth(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_CYCLE_REC *pstRec,
                                               CFG_LOCAL_DATA *pstLocal);

// The poll timer, and whether the scheduled minute has come.
uint32_t CFG_BackupServerCycleStartTimer(CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiMs, uint32_t uiLoop,
                                         CFG_LOCAL_DATA *pstLocal);
void CFG_StopBackupServerTimer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_BackupServerCycleTimeout;
void CFG_TryIfCanDoBackup(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
bool CFGIsBackUpServerTimeUp(const CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalcNextEventSeconds_ByPolicy(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);

// The round.
uint32_t CFG_ProcessBackUpTimerOutEvent(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveAndTransferBackupFile(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
void CFG_TransferBackupServerFileOver(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
void CFG_InitBackupServerCB(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
void CFG_ActiveBackUpServerFunc(CFG_LOCAL_DATA *pstLocal); // the board has become the active one
void CFG_DeactiveBackUpServerFunc(CFG_LOCAL_DATA *pstLocal);

// Its files. Names have 64 bytes, paths 256.
uint32_t CFG_GetTempBackupServerFileName(uint32_t uiVrID, const char *szSource, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTmpBackUpFileName(CFG_BACKUP_CYCLE_CB *pstCycle, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetFtpFileFullPath(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBackUpFtpRootDir(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatTmpFtpDir(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteTmpFtpDir(CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DeleteAllTmpBackUpFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteTmpBackUpFile(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);

// For other components.
uint32_t CFG_SetDestPathOnSrcPath(const char *szSource, const char *szDir, char *szPath, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// There is no schedule any more.
void ForgetSchedule(CFG_BACKUP_CYCLE_CB *pstCycle);
