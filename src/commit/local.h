// What editing and commit keep for the whole component: a member of its local data.
#pragma once
#include "commit/commit_timeout.h"
#include "commit/obj/container.h"

// Where the object-edit flows run.
struct CFG_OBJ_EDIT_ENV {
    void *pvBdataLib; // null: no environment, and nothing is traced
    void *pvTrace;
    void *pvPubLib;
    uint32_t uiPubMemId;
    void *pvPubSysLog;
    CFG_OBJ_CONT *pstContainer;
    void *pvTemplate;
    uint32_t uiRunMode; // CFG_EDIT_RUNMODE_*
};

struct CFG_COMMIT_LOCAL {
    // Written by edit/edit_flow and obj/container.
    CFG_OBJ_EDIT_ENV stObjEdit;

    // Written by commit_timeout.
    CFG_BASE_TIMER *pstSystemBusyTimer; // its owner is a CFG_SYSTEM_BUSY_CTX; null: no commit waits

    // Written by edit/command_object.
    uint32_t uiEditMsgSeq;
};
