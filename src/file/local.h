// What configuration files, save and startup keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"
#include "file/change_record.h"
#include "file/local_backup/backup_check.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_detection.h"
#include "file/save/save_worker.h"

struct CFG_FILE_LOCAL {
    // Saves. Written by save/.
    CFG_SAVE_THREAD_CB stSaveThread;

    // Written by save/own_save.
    uint8_t ucTextSavePause; // ticks until it tries again to save for a start by the text

    // Written by save/, and by a choice of the startup file and the long tick.
    CFG_SAVE_RESTORE_STATE stSaveRestore;

    // Written by save/ and by commits.
    CFG_SAVE_DETECTION stDetection;

    // Written by local_backup/backup_check.
    CFG_DB_BAKCHK_STATE stBackupCheck;

    // Written by change_record; mirrored.
    CFG_CHANGE_RECORD_CB stChangeRecord;

    // Startup files. Written by startup/; a save, a take-over and the end of a start ask for the checks.
    uint32_t uiNextStartupChanged; // since the last save
    uint32_t uiCheckCfgPending;    // the copies of the next startup file are to be checked
    uint32_t uiCheckPafPending;    // the same for the product adaptation file
    uint32_t uiCheckTick;
    uint32_t uiStartupHmacRet;  // what a restore found; the alarm waits for the board's role
    uint32_t uiFlowIdRestored;  // 1 the logical system's came from a config.dat, 2 all are set
    char szPdtStartupList[256]; // the product's startup paths, separated by ";"
    uint32_t uiBaseOfBatch;     // on a standby that is being filled: the active board's base of the points

    // Written by file_list.
    DLL_LIST stFileListQuery; // CFG_FILELIST_QUERY_NODE
    DLL_LIST stFileQuery;     // CFG_FILE_QUERY_NODE

    // Unsaved configurations. Written by save/unsaved_alarm, commits and the long tick; the number is mirrored.
    uint32_t uiUnsavedVsNum;
    uint32_t uiUnsavedTick;
};
