// Compares the standby's databases and files with the active board's, on request or by itself:
// one state machine that goes from stage to stage and in the end may heal the standby.
//
// A run stops when the configuration changes, when the board is busy, or when the standby is silent.
#pragma once
#include "frame/time/timer.h"
#include "ha/trigger_machine.h"

enum CFG_MSVERIFY_STATE : uint32_t {
    CFG_MS_VERIFY_STATE_INIT = 0,
    CFG_MS_VERIFY_STATE_MASTER = 1, // master database
    CFG_MS_VERIFY_STATE_RDB = 2,
    CFG_MS_VERIFY_STATE_STARTUP = 3,
    CFG_MS_VERIFY_STATE_INCREMENT = 4,
    CFG_MS_VERIFY_STATE_CKPFILE = 5,
    CFG_MS_VERIFY_STATE_RECOVERY = 6,
};

enum CFG_MSVERIFY_EVT : uint32_t {
    MS_VERIFY_EVT_MANUAL = 0,
    MS_VERIFY_EVT_AUTO = 1,
    MS_VERIFY_EVT_MANUAL_FILE = 2,
    MS_VERIFY_EVT_RCV_ACK = 3,
    MS_VERIFY_EVT_ACK_TIMEOUT = 4,
    MS_VERIFY_EVT_INTERUPT = 5,
    MS_VERIFY_EVT_CUR_FINISH = 6,
    MS_VERIFY_EVT_AUTO_FILE = 7,
};

// What a run found or why it stopped; operators get these numbers. 1 to 11 stop it.
enum CFG_MSVERIFY_CODE : uint32_t {
    CFG_MSVERIFY_OK = 0,
    CFG_MSVERIFY_NO_STANDBY = 1,
    CFG_MSVERIFY_BATCH = 2,
    CFG_MSVERIFY_ISSU = 3,
    CFG_MSVERIFY_CPU = 4,
    CFG_MSVERIFY_MEMORY = 5,
    CFG_MSVERIFY_FAILED = 7,
    CFG_MSVERIFY_BAD_RSP = 8,
    CFG_MSVERIFY_OFF = 9,
    CFG_MSVERIFY_SAVING = 10,
    CFG_MSVERIFY_CHANGED = 11,
    CFG_MSVERIFY_MASTER_TABLE = 12,
    CFG_MSVERIFY_MASTER_RECORD = 13,
    CFG_MSVERIFY_RDB_TABLE = 14,
    CFG_MSVERIFY_RDB_RECORD = 15,
    CFG_MSVERIFY_DB_FINISHED = 16,
    CFG_MSVERIFY_STARTUP_DIFF = 18,
    CFG_MSVERIFY_INCREMENT_DIFF = 19,
    CFG_MSVERIFY_BOTH_DIFF = 20,
    CFG_MSVERIFY_HEAL_CPU = 21,
    CFG_MSVERIFY_HEAL_MEMORY = 22,
    CFG_MSVERIFY_HEAL_DISK = 23,
    CFG_MSVERIFY_STARTUP_FAILED = 24,
};

inline constexpr uint32_t CFG_MSVERIFY_MANUAL = 0, CFG_MSVERIFY_AUTOMATIC = 1; // uiVerifyType
inline constexpr uint8_t CFG_MSVERIFY_SWITCH_ON = 1;
inline constexpr uint8_t CFG_MSVERIFY_SWITCH_OFF = 2;
inline constexpr uint32_t CFG_MSVERIFY_DB_MASTER = 0; // database types
inline constexpr uint32_t CFG_MSVERIFY_DB_RDB = 2;
inline constexpr uint32_t CFG_MSVERIFY_ACK_MS = 30000;
inline constexpr uint32_t CFG_MSVERIFY_RETRY_MS = 900000;
inline constexpr uint32_t CFG_MSVERIFY_CPU_LIMIT = 80;        // percent
inline constexpr uint32_t CFG_MSVERIFY_MEMORY_LIMIT = 100000; // KB that must be free

struct CFG_MSVERIFY_CB {
    uint8_t ucSwitch;
    uint32_t enState;
    uint32_t uiVerifyType;
    uint32_t uiMsgSeq; // of the last request
    uint32_t uiAutoRetryCnt;
    CFG_BASE_TIMER stAckTimer;
    CFG_BASE_TIMER stAutoRetryTimer;
    CFG_BASE_TIMER stRecoveryTimer;

    // Results
    uint8_t dbFlag;         // 1 the next list replaces the old one, 0 lists are added, 2 frozen
    uint8_t ucResultDbType; // of the list
    uint32_t uiDbResult;    // CFG_MSVERIFY_CODE
    uint32_t failTblNum;
    uint16_t *pusFailTblId; // owned
    uint32_t bMasterDiff;
    uint32_t bRdbDiff;
    uint32_t uiFileResult;
    uint32_t bStartupDiff;
    uint32_t bCkpFileDiff;
    uint32_t uiInfocode; // of the run so far

    // Limits of a run
    uint32_t uiFlowId; // the configuration that is compared; 0 between runs
    uint32_t uiCpuLimit;
    uint32_t uiMemLimit;

    // Databases: what is still to be sent
    uint32_t uiDbId; // 0xFFFFFFFF none
    uint32_t uiDbType;
    uint32_t tblNum;
    uint32_t tableIndex;
    uint32_t recIndex;  // of that table
    uint16_t *pusTblId; // owned

    // On both boards: the codes of one table, as long as its records go in one message after the other
    uint32_t uiCodesDbId;
    uint16_t usCodesTblId;
    CMF_DB_TBLCRC stCodes; // owns them

    // Files
    uint32_t uiIncreBeginPoint;
    uint32_t uiIncreEndPoint;
    DLL_LIST stFileList; // CFG_MSVERIFY_FILE_NODE

    DMS_MSG *pstReqMsg; // owned; the operator's request

    // Healing
    uint32_t enRecoveryStage; // CFG_MSVERIFY_HEAL_STAGE
    uint32_t uiRecoveryRetry; // left
    uint16_t usHealSessionId;
    uint8_t bHealSessionOwn; // made for the healing, not the operator's
    uint8_t bHealStarting;   // CFG_ExecBackupNew has not returned yet
    uint32_t bLongTimer;     // the second round of retries
    uint32_t bSelfHealing;
    uint32_t bRecheck; // the run checks a healing
};

extern "C" {

typedef uint32_t CFG_MSVERIFY_FSM_FN(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *pvArg);
extern const CFG_FSM_TRIGGER_ROW<CFG_MSVERIFY_FSM_FN> g_astMsVerifyFsm[23];
extern const CFG_NAME_VALUE g_astCfgMsVerifyFsmStatusName[7];
extern const CFG_NAME_VALUE g_astCfgMsVerifyFsmEvtName[7];
extern const CFG_VALUE_TEXT g_astCfgMsVerifyDescrMap[6];

uint32_t CFG_MsVerifyInit(CFG_LOCAL_DATA *pstLocal);
void CFG_MsVerifyDeInit(CFG_LOCAL_DATA *pstLocal);

// Starts, feeds or stops a run. The message may be null.
uint32_t CFG_MsVerify(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, DMS_MSG *pstMsg);
uint32_t CFG_MsVerifyFsmRun(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, CFG_MSVERIFY_CB *pstCb, void *pvArg);
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_FinishVerify;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmTrigger_CheckProc;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmTrigger_CheckReTry;
uint32_t CFG_MsVerify_ProcInterupt(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstMsg);
uint32_t CFG_MsVerify_BakMsg(CFG_MSVERIFY_CB *pstCb, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_SetMsVerifySwitch(CFG_LOCAL_DATA *pstLocal, uint8_t ucSwitch);
bool CFG_IsMsVerifySwitchOn(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsMsVerifyTransProcessing(CFG_LOCAL_DATA *pstLocal);

// Results: forgotten, or frozen at the end of a run.
void CFG_MsVerifyResultFree(CFG_LOCAL_DATA *pstLocal);
void CFG_MsVerify_FreeResult(CFG_MSVERIFY_CB *pstCb);
void CFG_MsVerify_FreshDBResult(CFG_MSVERIFY_CB *pstCb);
void CFG_MsVerify_FreshFileResult(CFG_MSVERIFY_CB *pstCb);

// May the run go on? Not 0: no, and uiInfocode says why.
uint32_t CFG_MsVerifyCommon_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerifyDB_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerifyFile_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_FlowIdCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_ProcessCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_ResourceCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_LockCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_IsSaveCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
bool CFG_IsBackupValid(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsBatchBackupProcessing(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsIssuProcessing(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsMemAboveLimit(uint32_t uiLimitKb); // so much is free

// Answers to the operator; nothing in an automatic run. usPhase as in every message.
uint32_t CFG_MsVerify_SendRspMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiPhase, uint32_t uiCode);
uint32_t CFG_MsVerify_ManualVerifyMidRsp(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiCode);
uint32_t CFG_MsVerify_ManualVerifyFinalRsp(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MSVerify_SendMidRspMsgBeforeSelfHealing(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);

uint32_t CFG_MsVerify_StartAckWaitTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_StopAckWaitTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_StartAutoRetryTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_StopAutoRetryTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
CFG_TIMEOUT_FN CFG_ProcMsVerifyAckTimeout;
CFG_TIMEOUT_FN CFG_ProcMsVerifyRetryTimeout;

} // extern "C"

inline bool StopsVerification(uint32_t uiCode)
{
    return uiCode >= CFG_MSVERIFY_NO_STANDBY && uiCode <= CFG_MSVERIFY_CHANGED;
}
