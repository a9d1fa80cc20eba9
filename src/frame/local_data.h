// The component's local data: the one block of state that the component owns as a whole.
//
// Construction makes it, g_pstCfgThis points at it, and nearly every function takes it as
// its last argument. Only the framework's thread reads or writes it. What one folder alone
// keeps is in that folder's local.h.
#pragma once
#include "cfg.h"
#include "backup/local.h"
#include "checkpoint/local.h"
#include "commit/local.h"
#include "debug/local.h"
#include "file/local.h"
#include "ha/local.h"
#include "query/local.h"
#include "rdm/local.h"
#include "restore/local.h"
#include "session/local.h"
#include "vs/local.h"

struct CFG_LOCAL_DATA {
    PLT_LOCAL_HEAD stHead; // the platform reads these fields

    CFG_SESSION_LOCAL stSession;
    CFG_BACKUP_LOCAL stBackup;
    CFG_COMMIT_LOCAL stCommit;
    CFG_QUERY_LOCAL stQuery;
    CFG_FILE_LOCAL stFile;
    CFG_RESTORE_LOCAL stRestore;
    CFG_CHECKPOINT_LOCAL stCheckpoint;
    CFG_HA_LOCAL stHa;
    CFG_VS_LOCAL stVs;
    CFG_RDM_LOCAL stRdm;
    CFG_DEBUG_LOCAL stDebug;
};
static_assert(offsetof(CFG_LOCAL_DATA, stHead) == 0 && sizeof(PLT_LOCAL_HEAD) == 32);
