// Sends the file of a periodic backup to one server after another, each several times if need be.
#pragma once
#include "cfg.h"
#include "file/domain.h"

inline constexpr uint8_t CFG_BACKUP_SERVER_TRIES = 6;

// A server in the running round.
struct CFG_TMP_BACKUP_SERVER {
    uint8_t ucTryLeft;
    uint8_t ucFinish; // it has the file
    CFG_BACKUP_SERVER_REC stServer;
};

extern "C" {

// The round's list, made once and filled anew for every round.
uint32_t CFG_InitTmpBackUpServer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
void CFG_InitOneTmpBackUpServer(CFG_TMP_BACKUP_SERVER *pstTmp, const CFG_BACKUP_SERVER_REC *pstServer);
void CFG_DestoryTmpBackUpServer(CFG_BACKUP_CYCLE_CB *pstCycle);
CFG_TMP_BACKUP_SERVER *CFG_GetOneTmpBackUpServer(uint32_t uiIndex, const CFG_BACKUP_CYCLE_CB *pstCycle); // null: none

uint32_t CFG_GetNextIndex(uint32_t uiIndex);
bool CFG_IsBackUpServerValid(const CFG_BACKUP_CYCLE_CB *pstCycle); // any server is configured
bool CFG_IsBackUpServerQualified(uint32_t uiIndex, const CFG_BACKUP_CYCLE_CB *pstCycle);
uint32_t CFG_GetNextBackUpServer(const CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiCurrent, uint32_t *puiNext);

// One step of the round: the next transfer, or its end.
uint32_t CFG_TransferFileToBackupServer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartTransferBackUpFileTrans(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *pstServer,
                                          CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_EndTransferBackUpFileTrans; // pvPrivate: the virtual system
void CFG_EndOneTmpServerOnce(CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiRet, DMS_MSG **ppstRsp,
                             CFG_LOCAL_DATA *pstLocal);
void CFG_BeginNextProcess(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal);

// Texts for the log: why a transfer failed, and the current server's address (256 bytes).
const char *CFG_TransInfoCode2String(uint32_t uiErrCode);
void CFG_FormatServerIP(void *hMem, const CFG_BACKUP_CYCLE_CB *pstCycle, char *szText);

} // extern "C"
