// Trials: a commit that is undone again unless somebody confirms it in time. One for each virtual
// system; its state is the handle in frame/state/vs_handle.h.
#pragma once
#include "commit/commit_parameter.h"
#include "frame/state/vs_handle.h"

inline constexpr uint16_t CFG_TESTRUN_NO_STATE = 34; // no session state to return to
// What the logs of a trial tell.
enum CFG_TESTRUN_EVENT : uint32_t {
    CFG_TESTRUN_EVT_BEGIN = 0,
    CFG_TESTRUN_EVT_CANCEL = 1,
    CFG_TESTRUN_EVT_TIMEOUT = 2,
    CFG_TESTRUN_EVT_ABORT = 3,
    CFG_TESTRUN_EVT_COMPLETE = 4,
};

inline constexpr char CFG_TESTRUN_CKP_FILE[] = "testrun_checkpoint.chk"; // to which a trial returns

#pragma pack(push, 1)
struct CFG_TESTRUN_DBG_REC {
    QEB_SYSTIME stTime;
    uint32_t uiVsId;
    uint32_t uiEvent; // 0 begun, 1 confirmed or updated, 3 aborted
    uint16_t usSessionId;
    uint16_t usSessionState;
    uint32_t uiResult;
    uint32_t uiTimeoutLen;
    uint16_t usCancelSessionId;
    uint8_t ucAbortType;
    uint8_t ucRes;
};
#pragma pack(pop)
static_assert(sizeof(CFG_TESTRUN_DBG_REC) == 36);
inline constexpr uint32_t CFG_DBGTYPE_TESTRUN = 62;

// The question to the agent whether its commit confirms the trial.
struct CFG_TESTRUN_ALTER_CTX {
    DMS_MSG *pstEditRsp; // owned copy, or null
};

extern "C" {

// A trial begins (uiQuiet 1: without report and record), is replaced by a new commit, gets a new
// time, ends confirmed. Trouble with the standby is reported and changes nothing.
uint32_t CFG_TestRun_BeginProc(uint16_t usSessionId, uint32_t uiTimeoutLen, uint32_t uiQuiet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_UpdateProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_ResetProc(uint16_t usSessionId, uint32_t uiTimeoutLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_EndProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_ConfirmTrial(uint16_t usSessionId, const CFG_COMMIT_PARA *pstPara, CFG_TESTRUN_HANDLE *pstHandle,
                                  uint32_t uiNull, CFG_LOCAL_DATA *pstLocal);
// A commit has ended: a trial that it was to replace, or that has lent it its lock, goes on with the
// time that is left. Harmless at any time.
void GoOnWithTrials(CFG_LOCAL_DATA *pstLocal);
// As it is without a trial: its timers are stopped, and its way back is gone.
void ResetTrial(CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal);
// Before its way back: the room that was kept for it on the disk.
void GiveRoom(const CFG_TESTRUN_HANDLE &stHandle);
bool KeepRoom(const CFG_TESTRUN_HANDLE &stHandle); // false: the disk has too little
// Its way back has failed, or could not begin: the trial runs on until the next try, here or on the board that takes
// over.
void TakeBackLater(CFG_TESTRUN_HANDLE &stHandle, uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal);
// Its time is up, or somebody has aborted it: only a commit that comes before its way back succeeds keeps it.
bool IsTakenBack(const CFG_TESTRUN_HANDLE &stHandle);
// Before a commit's configuration point is written: a start takes back the points of a trial that
// nobody has confirmed.
uint32_t TellPointsOfTrial(uint32_t uiVrID, bool bTrialCommit, CFG_LOCAL_DATA *pstLocal);
void TellPointsOfAllTrials(CFG_LOCAL_DATA *pstLocal);
// The lock that keeps others from changing what the trial changed.
uint32_t LockForTrial(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Testrun_BeginCheckCond(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Refuses an edit that would commit at once while a trial runs; the request itself stays.
uint32_t CFG_JudgeOnePhaseTestRunState(uint16_t usSessionId, CFG_SESSION_CB *pstSession, uint16_t usQueueID,
                                       CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

// Checks of a commit's parameters: *puiOutcome becomes 2 when the commit stops there.
typedef uint32_t CFG_COMMIT_JUDGE_FN(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t *puiOutcome,
                                     DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);
CFG_COMMIT_JUDGE_FN CFG_JudgeLabelCkpOnCommit;
CFG_COMMIT_JUDGE_FN CFG_CopyPersistOnCommit;
CFG_COMMIT_JUDGE_FN CFG_JudgePersistOnCommit;

uint32_t CFG_TestRun_SendMidAlterReq(DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t uiReceiver, uint32_t uiInfoCode,
                                     DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteTestrunAlterContext(void *pvAlter, CFG_LOCAL_DATA *pstLocal);

// Terminals are told how much time is left.
uint32_t CFG_TestRun_StartBroadCast(uint32_t uiTimeoutLen, CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRunBroadCast_TimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_ReportNetconfConfirmedCommit(uint16_t usSessionId, uint32_t uiVrID, uint32_t uiTimeoutLen,
                                                  uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal);

// This board has become master: that confirms a trial, unless it is taken back.
bool CFG_IsTestRunCompleteOnPromptPrimary(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportNetconfConfirmedCommitOnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetTestrunHandleOnPromptPrimary(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_DBG_InsertTestrunRec(uint32_t uiType, void *pvHandle, uintptr_t uEvent, uintptr_t uResult);
uint32_t CFG_DBG_FormatAllTestrunRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                     const uint32_t *puiWords);

} // extern "C"
// Whether a trial runs in another virtual system, or is just being begun there. Whoever needs the whole board's
// configuration for himself would keep it from being taken back.
bool IsTrialElsewhere(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// CFG_TESTRUN_IDLE also for a virtual system that never had a trial.
uint32_t TrialStateOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
