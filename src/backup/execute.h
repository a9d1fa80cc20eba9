// Running a backup event on the master: every state change that the standby must know goes
// through CFG_ExecBackupNew, and the caller's work goes on in the event's notify. Callers use
// the forms of backup/tell_standby.h.
#pragma once
#include "backup/transaction.h"

// A message carries one chunk of one object; sequence numbers count from 1.
inline constexpr uint32_t CFG_BAK_SLICE_MSG_NUM = 30; // messages sent in one go
inline constexpr uint32_t CFG_BAK_RESEND_NUM = 3;
inline constexpr uint8_t CFG_BAK_FORMAT_VERSION = 3;

// A number as an event's handle.
inline void *CFG_BakHandle(uint64_t ullValue)
{
    return reinterpret_cast<void *>(ullValue);
}

extern "C" {

// Runs an event. What a caller may rely on:
//  0, *puiTransId a number: under way; the notify runs later, once.
//  0, *puiTransId CFG_TRANS_NONE: nothing was needed. The notify has run inside the call, with
//     CFG_BAK_NOTIFY_FINISHED and 0.
//  CFG_ERR_BAK_TYPE_NOT_REG, CFG_ERR_IS_ON_BATCH_BACKUP: refused. No notify runs, and the handle
//     is still the caller's.
//  Any other code: the notify has run inside the call, with CFG_BAK_NOTIFY_FAILED and that code.
// So after the call, but for the two refusals, the caller's context may be gone. Time-outs below
// CFG_BAK_MIN_TIMEOUT are raised to it.
uint32_t CFG_ExecBackupNew(uint32_t uiSvcIdx, uint32_t uiEvent, void *pvHandle, uint32_t uiMs, uint32_t *puiTransId,
                           CFG_LOCAL_DATA *pstLocal);
// Whether CFG_ExecBackupNew refused the event: only then no notify has run.
inline bool CFG_IsBackupRefused(uint32_t uiRet)
{
    return uiRet == CFG_ERR_BAK_TYPE_NOT_REG || uiRet == CFG_ERR_IS_ON_BATCH_BACKUP;
}
// The caller wants no answer: the notify never runs, and a handle that only it would have freed is
// freed here. Only an event that prepares a step is broken off; any other is sent to its end.
uint32_t CFG_PrimaryDestroyBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

// Filling and sending.
uint32_t CFG_ExecBakTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakTransGetNext(CFG_BAK_TRANS *pstTrans, uint16_t *pusBlock, uint16_t *pusLen, uint8_t *pucContinue,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FillBackupMsgData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
void CFG_InitBackupMsgHeader(DMS_MSG *pstMsg, uint16_t usBlockLen, CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
void CFG_FillBackupMsg(CFG_BAK_TRANS *pstTrans, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateBackupTransBeforeSendMsg(CFG_BAK_TRANS *pstTrans, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Flow control parks a transaction and resumes it; pvTrans is the transaction.
uint32_t CFG_StartFlowCtrlTaskForBackup(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InnerFlowCtrlNotify(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupCtrlFlowProc(uint32_t uiEvent, void *pvTrans, CFG_LOCAL_DATA *pstLocal);

// The standby has answered, is silent, is gone, or wants everything once more.
uint32_t CFG_ProcBakRspRslt(uint32_t uiTransId, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ProcBakRspTimeout;
void CFG_ProcBakBackgoneEvt(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcBakRedoReqEvt(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

// Ends a transaction: destroys it, applies the policy (CFG_HA_POLICY), runs the notify.
void CFG_ExecBackupTransNotify(CFG_BAK_TRANS *pstTrans, uint32_t uiStatus, uint32_t uiResult, uint32_t uiHaPolicy,
                               CFG_LOCAL_DATA *pstLocal);

void CFG_DiagLogBackupFailure(uint32_t uiHaPolicy, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Runs the notify now, with CFG_BAK_NOTIFY_TIMEOUT and 0. The event goes on without it, and a
// standby that stays silent is still given up in the end.
void NotifyAhead(CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal);

// Whether this is the active board, with a standby that is filled or being filled.
bool IsStandbyListening(const CFG_LOCAL_DATA *pstLocal);
