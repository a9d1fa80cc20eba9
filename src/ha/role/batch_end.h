// The batch backup that fills a new standby: the state block behind it, the answer that tells
// whether the running databases differ, and its end.
#pragma once
#include "backup/backup_cb.h"

// First block of messages of type 0x34.
enum CFG_BATCH_OPER : uint16_t {
    CFG_BATCH_OPER_VERIFY = 65,
    CFG_BATCH_OPER_RETRY = 67, // to ourselves: a locked system has put the batch off
    CFG_BATCH_OPER_MSVERIFY_DB = 185,
    CFG_BATCH_OPER_MSVERIFY_FILE = 186,
};
inline constexpr char CFG_MEMDISK_RDB_FILE[] = "bak.cfg@korvan";

extern "C" {

uint32_t CFG_InitBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FreeBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_MsgBatchBakVerifyProc;
CFG_MSG_FN CFG_BatchBakDiffRDB;
uint32_t CFG_ProcMsVerify(int16_t sOper, uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                          DMS_MSG **ppstRsp);
uint32_t CFG_BatchBakEnd(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// The running database as a file on the memory disk, for the standby to fetch.
uint32_t CFG_BkpPhyRdb2MemDisk(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
