// Ends a test run before it is confirmed, by rolling back to the checkpoint taken when it
// began: asked for by an agent, by the component, or because its time is up.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

inline constexpr uint8_t CFG_ABORT_BY_AGENT = 0;
inline constexpr uint8_t CFG_ABORT_BY_TIMEOUT = 1; // only the component itself may say so
inline constexpr uint8_t CFG_ABORT_BY_ACTION = 2;
inline constexpr uint32_t CFG_TESTRUN_RETRY_SECONDS = 10; // until a way back that has failed is tried again

// What the owner of a trial is told when its time is up. How the way back has ended tells the number of its result.
inline constexpr uint32_t CFG_INFO_TRIAL_ABORT_BEGUN = 3467;
inline constexpr uint32_t CFG_INFO_TRIAL_ABORT_FAILED = 3462;

#pragma pack(push, 1)
struct CFG_ABORT_TRIAL_REC {
    uint16_t usTargetSession;
    char szPersistId[257];
    uint8_t ucAbortType;
};
#pragma pack(pop)
static_assert(sizeof(CFG_ABORT_TRIAL_REC) == 260 && offsetof(CFG_ABORT_TRIAL_REC, ucAbortType) == 259);

// Who aborts whose test run.
struct CFG_ABORT_TRIAL_PARA {
    uint16_t usSessionId;
    uint16_t usTargetSession;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiTargetLrID;
    uint32_t uiTargetVrID;
};

extern "C" {

CFG_ACTION_FN CFG_OnActionAbortTrial;

// pstAgentReq: the agent's request that is answered when the rollback has ended, or null;
// pstAction: the abort action, an application's or a simulated one. szPersistId may be null.
uint32_t CFG_ActionAbortTrialProc(DMS_MSG *pstAgentReq, DMS_MSG *pstAction, uint16_t usTargetSession,
                                  uint8_t ucAbortType, const char *szPersistId, CFG_LOCAL_DATA *pstLocal);

// The component aborts by itself. 0: it has begun, and the agent is answered at its end.
uint32_t CFG_OnActionAbortTrialFromSelf(DMS_MSG *pstAgentReq, uint16_t usSessionId, uint16_t usTargetSession,
                                        uint8_t ucAbortType, const char *szPersistId, CFG_LOCAL_DATA *pstLocal);

// Whether the persist identifier fits the running test run; then *pusTarget is the session to abort.
uint32_t CFG_OnActionAbortTrialFromSelfCheck(const char *szPersistId, uint16_t *pusTarget, uint16_t usDefaultSession,
                                             uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Timer event 3; the owner is the test run's session.
CFG_TIMEOUT_FN CFG_TestRun_TimeOut;

uint32_t CFG_CheckAbortTrialPeristId(uint32_t uiVrID, const char *szPersistId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAbortTrialSessionLrVr(CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType, const char *szPersistId,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionAbortTrialCheckSession(const CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockTestRun(const CFG_ABORT_TRIAL_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestrunRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
