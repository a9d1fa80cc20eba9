// What queries and application interfaces keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"
#include "query/difference_sync.h"

struct CFG_QUERY_LOCAL {
    // Differences between configuration points. Written by difference_sync, the cache by difference_cache.
    uint32_t uiSynCfgDiffPolicyValue; // memory limit in percent; 0 the default
    uint32_t uiSynDiffLib;            // the worker pool
    CFG_SYNDIFF_SLOT astSynDiffSlot[CFG_SYNDIFF_THREAD_NUM];
    MIM_DIFFDB_CACHE *apstSynDiffCache[CFG_SYNDIFF_CACHE_NUM];

    // Saving the applications' databases. Written by application/; what is of the last save, by file/save.
    uint8_t ucPersisting;          // a request to the ADM is on its way
    uint8_t ucSaveWithAppdb;       // the last save wants them in its file
    char szLastSavedFile[256];     // what the last save wrote
    KEL_AVL3_TREE stSlotStateTree; // CFG_APPDB_SLOT_NODE
    uint32_t uiSaveState;          // CFG_APPDB_SAVE_STATE
    CFG_TIMER stPersistTimer;

    // Requests of applications. Written by application/; the limit by the construction, from its policy.
    uint32_t uiCfgFileReqNum; // file requests at the ADM
    DLL_LIST stAppdbReqList;  // CFG_WAIT_MSG_BUF
    uint8_t AppdataProcNum;   // data requests at the ADM
    uint32_t AppdataProcMaxNum;
};
