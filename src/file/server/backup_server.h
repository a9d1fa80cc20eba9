// The servers that receive backups, and the name that the system gives itself there.
#pragma once
#include "cfg.h"
#include "file/domain.h"

struct CFG_QVCM_TRANSFILE_REC;

enum CFG_TRANSFER_TYPE : uint32_t {
    CFG_TRANSFER_FTP = 1,
    CFG_TRANSFER_TFTP = 2,
    CFG_TRANSFER_SFTP = 3,
    CFG_TRANSFER_ZFTP = 4, // the management station puts or takes the file itself
    CFG_TRANSFER_URL = 5,
};

#pragma pack(push, 1)
struct CFG_SYSNAME_REC {
    uint32_t uiVrId;
    char szName[2075];
};
#pragma pack(pop)
static_assert(sizeof(CFG_SYSNAME_REC) == 2079);

extern "C" {

CFG_ATOM_FN CFG_OnAtomClassIsBackupServer;
uint32_t CFG_BackupServerSet(const CFG_BACKUP_SERVER_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerDelete(const CFG_BACKUP_SERVER_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcessBackUpSetFtpServerEvent(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *pstRec,
                                            uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcessBackUpDeleteFtpServerEvent(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *pstRec,
                                               uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_BackupServerInit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // empties all slots of a domain
bool CFG_BackupServerValid(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CMF_BackUpCheckVsIdIsValid(const CFG_BACKUP_SERVER_REC *pstRec); // the slot is in use

// The name of a saved file at the server (64 bytes), and the record of its transfer.
uint32_t CFG_BackupServerFileNameGet(uint32_t uiVrID, const char *szStartupFile, char *szName,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupServerFtpParaInit(CFG_QVCM_TRANSFILE_REC *pstTrans, const CFG_BACKUP_SERVER_REC *pstServer,
                                     const char *szLocalFile, const char *szRemoteFile, CFG_LOCAL_DATA *pstLocal);

CFG_ATOM_FN CFG_OnAtomClassIsSysname;
uint32_t CFG_SystemNameSet(const CFG_SYSNAME_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SystemNameRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The record of one transfer, which holds the server's password only as long as this lives; null
// when there is no memory.
struct TransferRecord {
    explicit TransferRecord(const CFG_LOCAL_DATA *pstLocal);
    ~TransferRecord();
    TransferRecord(const TransferRecord &) = delete;
    CFG_QVCM_TRANSFILE_REC *const pst;
};

// Makes a system name fit for a file name, here and on servers of other makes.
void CleanForFileName(char *szName);
