// May this session edit now? An edit is refused, or parked until other work has ended, or goes on
// with the locks that it needs.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ERR_FLOW_ID_DIFFERS = 0x00801FF3;

extern "C" {

// Admission, and in which mode the session edits. CFG_ERR_SYSTEM_LOCKED: the request is parked and
// gets no answer now; or *ppstRsp is the answer, because it could not be parked.
uint32_t CFG_EffectModeProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusEffectMode, uint8_t *pucConflict,
                            uint32_t *puiSsnFlags, DMS_MSG **ppstRsp);
// The answer to who was not admitted.
uint32_t CFG_EffectModeProcFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usEffectMode, uint32_t uiResult,
                                void *pvDebug, DMS_MSG **ppstRsp);
// An edit that is refused after its admission gives back what the admission took.
void CFG_ProcessEditAbnormal(uint16_t usEffectMode, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg);

// 1: the request belongs to the configuration change that its domain is at; 0: it does not, and
// the response says so; CFG_ERR_PARA_NULLPTR.
uint32_t CFG_IsFlowIdMatch(const DMS_MSG *pstMsg, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// Parks a request behind the session's commit that waits for a busy system. *ppstRsp: it could
// not, and this is the answer.
bool CFG_JudgeSessionInSystemBusy(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// CFG_ERR_IS_TESTRUN while a trial holds the domain.
uint32_t CFG_JudgeConfigTestrunState(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeConfigTestrunStateOnDettached(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_EditConfigLockProc(DMS_MSG *pstMsg, CFG_SESSION_CB *pstSession, uint16_t usQueueID, uint32_t *puiLocked,
                                CFG_LOCAL_DATA *pstLocal);

} // extern "C"
