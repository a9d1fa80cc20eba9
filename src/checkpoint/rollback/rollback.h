// Brings the configuration back to a checkpoint or a file. The difference is replayed by the command line in one or
// two passes (rollback_pass.h); what is left afterwards is reported.
//
// Here a rollback is asked for, checked and started. Its state is the virtual system's rollback handle
// (frame/state/vs_handle.h); the queued action's context belongs to it until its end. This is its road; in brackets:
// only when needed.
//
//   session's state           who works                  whose answer goes on in
//   READY                     agent: rollback            CFG_ActionRollback                 checked, locked, queued
//   [ROLLBACK_SAVE_BASECKP]   DBMS: a checkpoint         CFG_SaveBaseCkpTerRspOnRollback    to a file, without any yet
//   ROLLBACK_CFG_DIFF_READY   DBMS: the difference       CFG_GetDiffRspOnRollbackDiffReady  none: the end
//   ROLLBACK_FIR              command line: first pass   CFG_CliRollbackFinish              also again after a conflict
//   ROLLBACK_CHECK_FIR        DBMS: a checkpoint         CFG_SaveCkpTerRspOnCheck
//                             DBMS: what still differs   CFG_GetDiffRspOnRollbackCheckFir   nothing: the end, a success
//   [ROLLBACK_SEC]            command line: second pass  CFG_CliRollbackFinish
//   [ROLLBACK_CHECK_SEC]      DBMS: a checkpoint         CFG_SaveCkpTerRspOnCheck
//                             DBMS: what still differs   CFG_GetDiffRspOnRollbackCheckSec   the end, with what is left
//                             standby: ROLLBACK_FINISH   CFG_RollbackReleaseRes             unlock, answer, READY
//
// Each pass commits in a session of the command line's own, under the rollback's lock. The abort of a trial takes
// the same road, from the difference on. Whatever ends a rollback, CFG_RollbackReleaseRes gives back what it holds.
#pragma once
#include "cfg.h"
#include "frame/state/vs_handle.h"

enum CFG_ROLLBACK_TYPE : uint32_t {
    CFG_ROLLBACK_CKP = 0,
    CFG_ROLLBACK_TESTRUN = 1, // to the checkpoint of a trial
    CFG_ROLLBACK_CFG_FILE = 2,
    CFG_ROLLBACK_CKP_FILE = 3,   // an automatic or labelled checkpoint
    CFG_ROLLBACK_RESET_FILE = 4, // resets the virtual system
    CFG_ROLLBACK_NONE = 5,
};

// uiLastResult of the handle.
enum CFG_ROLLBACK_RESULT : uint32_t {
    CFG_ROLLBACK_NEVER = 0,
    CFG_ROLLBACK_RUNNING = 1,
    CFG_ROLLBACK_OK = 2,
    CFG_ROLLBACK_OK_WARNING = 3,
    CFG_ROLLBACK_DIFF_LEFT = 4,
    CFG_ROLLBACK_DIFF_LEFT_WARNING = 5,
    CFG_ROLLBACK_CONFLICT = 6,
    CFG_ROLLBACK_CLI_UNAVAIL = 7,
    CFG_ROLLBACK_FAILED = 8,
};

inline constexpr uint32_t CFG_ROLLBACK_DIFF_MS = 36000000;
inline constexpr uint32_t CFG_ROLLBACK_ACTION_MS = 30000;
inline constexpr uint32_t CFG_ROLLBACK_SAVECKP_MS = 300000;
inline constexpr uint32_t CFG_ROLLBACK_SAVECKP_LONG_MS = 2100000; // where the policy wants it
// usFlags of the handle.
inline constexpr uint16_t CFG_ROLLBACK_DOWNGRADE = 1;
inline constexpr uint16_t CFG_ROLLBACK_ANSWERED = 2;      // the agent wants no answer but the first
inline constexpr uint16_t CFG_ROLLBACK_ENDING = 4;        // the standby is being told of the end
inline constexpr uint16_t CFG_ROLLBACK_VS_ANEW = 8;       // a virtual system is back, without all that it had
inline constexpr uint16_t CFG_ROLLBACK_UNANSWERED = 16;   // a pass was given up: somebody has not answered
inline constexpr uint16_t CFG_ROLLBACK_NO_STATE = 0xFFFF; // usOrigSessionState

// What the agent hears in between (CFG_SendActMidRspForRollback).
enum CFG_ROLLBACK_PROGRESS : uint32_t {
    CFG_ROLLBACK_FIRST_PASS = 1,
    CFG_ROLLBACK_COMMITTING = 2,
    CFG_ROLLBACK_CHECKING = 3,
    CFG_ROLLBACK_GOES_ON = 9,
};

#pragma pack(push, 1)
// The target is the field that is set.
struct CFG_ROLLBACK_REC {
    char szCommitId[20];
    uint32_t uiNum; // how many commits back
    char szLabel[257];
    char szFile[65];
    uint32_t uiMode; // CFG_ROLLBACK_RESET_FILE: to szFile
};
#pragma pack(pop)
static_assert(offsetof(CFG_ROLLBACK_REC, szFile) == 281 && sizeof(CFG_ROLLBACK_REC) == 350);

inline constexpr char CFG_LOAD_CHANGES_NAME[] = "load_rollback_changes";

extern "C" {

CFG_ACTION_FN CFG_ActionRollback;
uint32_t CFG_ActionRollbackProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// *puiConflict 1: the system is busy with something else.
uint32_t CFG_ActionRollbacPreCheck(uint16_t usSessionId, uint32_t *puiConflict, CFG_LOCAL_DATA *pstLocal);
bool CFG_ActionIsRollback4ResetVs(CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsFeatureDowngradeRollback(CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);

// The session's state comes back at the end.
uint32_t CFG_SetRestoreSessionState(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// The agent hears every half a minute that the rollback goes on.
uint32_t CFG_RelTimerStartForRollback(CFG_ROLLBACK_HANDLE *pstHandle, CFG_WAIT_MSG_BUF *pstContext,
                                      CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ActRollbackTimeOut;
uint32_t CFG_SendActMidRspForRollback(DMS_MSG *pstReq, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AdjustRollbackTimeout(uint32_t uiVsId, uint32_t uiTimer, uint32_t uiMs,
                                   CFG_LOCAL_DATA *pstLocal); // CFG_ROLLBACK_TIMER_*

} // extern "C"

// Starts one of the handle's timers for the rollback's request.
uint32_t StartRollbackTimer(CFG_TIMER &stTimer, uint32_t uiEvt, uint32_t uiMs, CFG_WAIT_MSG_BUF *pstContext,
                            CFG_LOCAL_DATA *pstLocal, uint32_t uiMode = 0);
void TellRollbackProgress(const CFG_ROLLBACK_HANDLE &stHandle, const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiProgress,
                          CFG_LOCAL_DATA *pstLocal);
// Takes a feature downgrade's marks away, also from the session that has them.
void ClearDowngrade(CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal);
// CFG_ERR_SYSTEM_BUSY with its reason unless the session has nothing else to do. Its lock alone would let it in, and
// the work that it began would lose its state.
uint32_t RefuseWhileAtWork(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
