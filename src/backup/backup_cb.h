// How this board stands to the other one: roles, states and the batch backup between them.
#pragma once
#include "cfg.h"

enum CFG_HA_ROLE : uint8_t { CFG_HA_ROLE_MASTER = 0, CFG_HA_ROLE_STANDBY = 1, CFG_HA_ROLE_INVALID = 2 };
enum CFG_HA_STATE : uint8_t { CFG_HA_STATE_INVALID = 0, CFG_HA_STATE_VALID = 1 }; // valid: the standby holds our data
enum CFG_BATCH_STATE : uint8_t {
    CFG_BATCH_TODO = 2,
    CFG_BATCH_VERIFY = 3,
    CFG_BATCH_START = 4,
    CFG_BATCH_END = 5,
    CFG_BATCH_SAVEBATCH = 6,
};

struct CFG_BACKUP_CB {
    uint8_t PriorityNum;
    uint8_t HaState;
    uint8_t IsSupportHA;
    uint8_t HaRole;
    uint8_t BatchState;
    uint8_t bNewPrimary;
    uint8_t bBatchSaveRuns;       // the save before a batch, which may outlast its standby
    uint32_t uiBatchTransId;      // backup transaction of the running batch; 0xFFFFFFFF none
    void *pvBatchTimer;           // owner of the batch time-out while it runs
    void *pvBatchRedoTimer;       // owner of the timer that repeats the batch verification
    void *pvPromptLockTimer;      // owner of the prompt-primary lock timer
    DLL_LIST stTransList;         // CFG_BAK_TRANS in work
    uint16_t PromtPrimarySession; // session that holds the lock of a switch-over; 0xFFFF none
    uint16_t PromtPrimaryLockEvt; // 112 session locks taken, 114 temporary session's lock taken
};

inline bool IsBatchRunning(const CFG_BACKUP_CB &stBackup)
{
    return stBackup.BatchState == CFG_BATCH_VERIFY || stBackup.BatchState == CFG_BATCH_START ||
           stBackup.BatchState == CFG_BATCH_SAVEBATCH;
}
