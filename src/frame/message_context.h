// The context of a queued message: it owns a copy of the message and what a handler hangs on
// it, and lives until the request is answered or has waited too long.
#pragma once
#include "frame/timer.h"

typedef void (*CFG_USER_DATA_FREE)(void *pvUserData, CFG_LOCAL_DATA *pstLocal);

struct CFG_WAIT_PARA {
    CFG_LOCAL_DATA *pstLocal;
    CFG_WAIT_MSG_BUF *pstContext;
    uint64_t ullPara; // the inserter's; 0 for requests
    uint16_t usQueueID;
    uint16_t usTimerState; // 0xFFFF once the wait timer was started
};

struct CFG_WAIT_MSG_BUF {
    DLL_NODE stNode;
    CFG_TIMER_PARA stTimerPara;
    uint64_t hTimer;
    CFG_WAIT_PARA stWaitPara;
    void *pUserData;
    CFG_USER_DATA_FREE pfnDestroy; // frees pUserData with the context; may be null
    uint16_t usSessionId;          // CFG_SESSION_NONE after deletion
    uint16_t usMsgType;
    uint32_t uiTransNo; // host order; CFG_TRANS_NONE after deletion
    DMS_MSG *pMsg;      // owned
    uint32_t uiSendId;
    uint8_t ucIntf;
    uint8_t ucSubIntf;
    uint8_t ucFlag;
    uint8_t ucMsgResetTime; // how often the wait was prolonged
    uint32_t uiBakTransId;  // backup transaction that works for this request; 0xFFFFFFFF none
    uint32_t uiLrId;
    uint32_t uiVrId;
    FLOWLOG_CB stFlowLog;
    uint32_t uiKeepInQueue; // set by an edit-pipeline handler that needs the context once more
};
