// What configuration files, save and startup keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"
#include "file/change_record.h"
#include "file/local_backup/backup_check.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_detection.h"
#include "file/save/save_worker.h"

struct CFG_FILE_LOCAL {
    // Saves
    uint32_t uiSaving;      // a save has a context
    uint32_t uiSaveRunning; // the DBMS component writes
    uint8_t ucSaveType;     // of the last save; CFG_SAVE_NONE without one
    CFG_SAVE_THREAD_CB stSaveThread;
    CFG_SAVE_RESTORE_STATE stSaveRestore;
    CFG_SAVE_DETECTION stDetection;
    CFG_DB_BAKCHK_STATE stBackupCheck;
    CFG_CHANGE_RECORD_CB stChangeRecord;

    // Startup files
    uint32_t uiNextStartupChanged; // since the last save
    uint32_t uiCheckCfgPending;    // the copies of the next startup file are to be checked
    uint32_t uiCheckPafPending;    // the same for the product adaptation file
    uint32_t uiCheckTick;
    uint32_t uiStartupHmacRet;  // what a restore found; the alarm waits for the board's role
    uint32_t uiFlowIdRestored;  // 1 the logical system's came from a config.dat, 2 all are set
    char szPdtStartupList[256]; // the product's startup paths, separated by ";"
    DLL_LIST stFileListQuery;   // CFG_FILELIST_QUERY_NODE
    DLL_LIST stFileQuery;       // CFG_FILE_QUERY_NODE

    // Unsaved configurations
    uint32_t uiUnsavedVsNum;
    uint32_t uiUnsavedTick;

    // Operations of management stations
    uint32_t uiOperRunning;
    uint32_t uiOperVrId;     // of the last one
    uint16_t usRecoverSsnId; // asked for the last recovery
};
