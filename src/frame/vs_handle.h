// State that every virtual system with its own configuration has once, and all others share:
// the running rollback, clearing of interfaces and test run, and the checkpoint switch.
#pragma once
#include "frame/timer.h"

// Where the handles of one kind live. The embedded one serves all virtual systems that share
// the logical system's configuration.
template <class T> struct CFG_VS_HANDLES {
    T *pstCurrent; // the one found last, or null
    T stShared;
    DLL_LIST stList;
};

inline constexpr uint32_t CFG_ROLLBACK_TIMER_DIFF = 0;
inline constexpr uint32_t CFG_ROLLBACK_TIMER_ACTION = 1;
inline constexpr uint32_t CFG_ROLLBACK_TIMER_SAVECKP = 2;

struct CFG_ROLLBACK_HANDLE {
    DLL_NODE stNode;
    uint32_t Vsid;
    uint32_t uiRollbackType; // CFG_ROLLBACK_TYPE
    uint32_t SrcCkp;
    uint32_t uiSrcCkpCrc;
    uint32_t DstCkp;
    uint32_t uiDstCkpCrc;
    char aucFileName[256];
    uint32_t uiFileCrc;
    uint16_t Worksession;       // 0xFFFF: no rollback runs
    uint16_t TempSessionForCli; // 0xFFFF none
    uint32_t uiCliExecRslt;
    uint32_t CommitNo;
    uint32_t WorkTrans;
    uint32_t bNotifyCommit;
    uint32_t DiffLen;
    uint32_t uiStartConfigId;
    uint32_t bConflictRetry;
    CFG_TIMER astTimer[3];
    CFG_TIMER stSaveBaseCkpTimer;
    char aucDiffTmpDir[256];
    uint32_t uiLastResult;
    uint32_t bResetVs;
    uint32_t uiCliInfoCode;
    uint16_t usOrigSessionState;
    uint16_t usFlags; // bit 0: a feature downgrade
};

struct CFG_CLEAR_PART_CB {
    DLL_NODE stNode;
    uint32_t uiVsId;
    uint16_t usWorksession; // 0xFFFF: no clear runs
    uint16_t usCliSession;
    uint32_t uiStartUserCfgId;
    CFG_TIMER stActionTimer;
    CFG_TIMER stCkpTimer;
    DMS_MSG *pstCliRspMsg;
    uint32_t uiPassNum;
    uint16_t usSubFsmState;
    uint8_t *pucCliCmdInfo;
    char acIfName[65];
    uint32_t uiMaxClearNum;
    DLL_LIST stRsltList;
    uint32_t uiWorkTrans;
};

enum CFG_TESTRUN_STATE : uint32_t { CFG_TESTRUN_IDLE = 0, CFG_TESTRUN_RUNNING = 1, CFG_TESTRUN_ABORTING = 2 };

struct CFG_TESTRUN_HANDLE {
    DLL_NODE stNode;
    uint32_t Vs;
    uint32_t enTestrunState;
    uint16_t usSessionId;
    uint16_t usCancelSessionId;
    uint32_t uiTestrunStartTime;
    uint32_t uiTestrunCkpCRC;
    uint32_t uiTimeLen;           // milliseconds
    uint16_t usSavedSessionState; // 34 none
    uint8_t ucAbortType;
    uint8_t ucForbidAlter;
    char szPendingPersistId[257];
    char szPersistId[257];
    CFG_TIMER stTimer;
    CFG_TIMER stBroadcastTimer;
    uint32_t uiRollbackRetry;
};

struct CFG_VS_SAVECKP_NODE {
    DLL_NODE stNode;
    uint32_t uiVsId;
    uint32_t uiSwitch; // 1: commits take checkpoints
};

struct CFG_OS_NODE {
    DLL_NODE stNode;
    uint32_t uiOsNodeId;
    CFG_BASE_TIMER *pstTimer;
};
