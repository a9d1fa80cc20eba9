// Short notices on the channel between the boards. A receiver reads their type and transaction
// number only.
#pragma once
#include "cfg.h"

enum CFG_HAI_MSG_TYPE : uint8_t {
    CFG_HAI_BACKUP = 3, // requests and their answers, no notice
    CFG_HAI_CONFIG_ASYNC = 4,
    CFG_HAI_REDO = 5,
    CFG_HAI_QUIT = 6,
    CFG_HAI_FLOW_CTRL = 7,        // to ourselves
    CFG_HAI_RESTORE_CONTINUE = 8, // to ourselves
};

extern "C" {

DMS_MSG *CFG_AllocHaiNotifyMsg(uint8_t ucType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_HaiMsgNotify(uint32_t uiReceiver, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigAsyncNotify(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QuitBackupTransNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupRedoNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveRestoreNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);
// Null when there is no memory.
DMS_MSG *CFG_CopyHaiMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
