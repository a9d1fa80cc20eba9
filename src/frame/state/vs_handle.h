// State that every virtual system with its own configuration has once, and all others share:
// the running rollback, clearing of interfaces and test run, and the checkpoint switch.
#pragma once
#include "frame/time/timer.h"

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

extern "C" {

// Each kind has the same six operations. GetVs searches; GetCur remembers what it found. Null
// when the virtual system has no handle. Prepare gives an existing handle its start values or
// creates one for a virtual system with its own configuration. Delete only takes idle handles
// of such virtual systems, and frees what they hold.
CFG_ROLLBACK_HANDLE *CFG_GetVsRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_ROLLBACK_HANDLE *CFG_GetCurRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateVsRollbackHandle(uint32_t uiVsId, CFG_ROLLBACK_HANDLE **ppstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteVsRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAllVsRollbackHandle(CFG_LOCAL_DATA *pstLocal);

CFG_CLEAR_PART_CB *CFG_GetVsClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_CLEAR_PART_CB *CFG_GetCurClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateVsClearPartHandle(uint32_t uiVsId, CFG_CLEAR_PART_CB **ppstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteVsClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAllVsClearPartHandle(CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAttachedClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // the shared handle's results
void CFG_ClearIfCfgRsltNodeFree(DLL_NODE *pstNode);

CFG_TESTRUN_HANDLE *CFG_GetVsTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_TESTRUN_HANDLE *CFG_GetCurTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateVsTestrunHandle(uint32_t uiVsId, CFG_TESTRUN_HANDLE **ppstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteVsTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAllVsTestrunHandle(CFG_LOCAL_DATA *pstLocal);

// Whether the session owns the trial that runs in its virtual system.
bool CFG_TestRun_IsTestrunSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// While set, commits are not asked to confirm a trial; the queues set it around a replay.
void CFG_SetTestrunForbidAlter(CFG_LOCAL_DATA *pstLocal, uint32_t uiFlag);

// The checkpoint switch; on (1) for a virtual system that has no node yet.
uint32_t CFG_GetVsSaveCkpSw(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetVsSaveCkpSw(uint32_t uiVsId, uint32_t uiSwitch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateVsSaveCkpCb(uint32_t uiVsId, CFG_VS_SAVECKP_NODE **ppstNode, CFG_LOCAL_DATA *pstLocal);
CFG_VS_SAVECKP_NODE *CFG_GetVsSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteVsSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAllVsSaveCkpCb(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The start values of the shared handles; and the end of those that DeleteAll has left: running
// ones, and what the shared ones hold.
void InitVsHandles(CFG_LOCAL_DATA *pstLocal);
void FreeVsHandles(CFG_LOCAL_DATA *pstLocal);
