// Ending a trial without keeping its configuration, and the refusals that name a trial as reason.
#pragma once
#include "commit/trial/testrun.h"
#include "query/test_run_abort.h"

extern "C" {

// pstReq: an agent's cancel request, or null; it is kept and answered when the configuration is
// back. pstAction: the action that runs the abort.
uint32_t CFG_TestRun_AbortPrepare(DMS_MSG *pstReq, DMS_MSG *pstAction, uint16_t usQueueID,
                                  CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType, CFG_WAIT_MSG_BUF **ppstContext,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_AbortLock(DMS_MSG *pstReq, DMS_MSG *pstAction, uint16_t usQueueID, CFG_ABORT_TRIAL_PARA *pstPara,
                               uint8_t ucAbortType, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal);
bool CFG_TestRun_CheckPermission(uint16_t usCancelSessionId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_FreeDiscCommMsg(void *pvMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_AbortEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_TestRun_GetTestRunEventByAbortType(uint8_t ucAbortType);
// The action as if an agent had sent it.
DMS_MSG *CFG_Testrun_SimulateActAbortTrialOrgReq(uint16_t usSessionId, uint32_t uiTransNo, uint16_t usCancelSessionId,
                                                 uint8_t ucAbortType, CFG_LOCAL_DATA *pstLocal);

// Answers with a result and the information code that says what the trial has to do with it.
uint32_t CFG_CreateInfoCfgiRspOnTestRun(const DMS_MSG *pstMsg, uint8_t ucPhase, uint32_t uiResult, uint32_t uiInfoCode,
                                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// What the code names besides: a session, a limit, the trial's time. *puiValue has room for it and
// must outlive pstParas. The first may replace the code by that of a platform lock.
uint32_t CFG_CfgiGetInfoCodeParasOnTestRun(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_INFOCODE_PARAS *pstParas,
                                           uint32_t *puiValue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CfgiGetSuccessInfoCodeParasOnTestRun(const DMS_MSG *pstMsg, CFG_INFOCODE_PARAS *pstParas,
                                                  uint32_t *puiValue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateInfoAppcfgiRspOnTestRun(DMS_MSG *pstAction, CMF_ATOM *pstAtom, uint32_t uiResult,
                                           CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// pusSession has room for the session that a parameter names.
uint32_t CFG_AppcfgiGetInfoCodeParasOnTestRun(DMS_MSG *pstAction, CMF_ATOM *pstAtom, CFG_INFOCODE_PARAS *pstParas,
                                              uint32_t *puiResult, uint16_t *pusSession, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The trial's checkpoint is missing or damaged: no other try to go back will do better.
bool IsWayBackLost(const CFG_TESTRUN_HANDLE &stHandle);
