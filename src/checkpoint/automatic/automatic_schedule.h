// When automatic checkpoints are taken, and whether commits take any: settings and timers.
#pragma once
#include "checkpoint/automatic/automatic.h"
#include "frame/state/product_hook.h"

inline constexpr uint32_t CFG_CLASS_AUTO_CKP_ON = 0x08150025; // a record for each virtual system that wants them

#pragma pack(push, 1)
struct CFG_AUTO_CKP_REC {
    uint32_t uiVsId;
    uint8_t ucReserved;
    uint8_t ucHour;
    uint8_t ucMinute;
};
struct CFG_CKP_SWITCH_REC {
    uint32_t uiVsId;
    uint32_t uiSwitch;
};
#pragma pack(pop)
static_assert(sizeof(CFG_AUTO_CKP_REC) == 7 && sizeof(CFG_CKP_SWITCH_REC) == 8);

extern "C" {

// Settings: from configuration, and after a start.
CFG_ATOM_FN CFG_OnAtomClassIsAutoCheckPoint;
CFG_ATOM_FN CFG_OnAtomClassIsChkPointSW;
CFG_CLASS_RESTORE_FN CFG_CycleCkp_CfgRestore;
CFG_CLASS_RESTORE_FN CFG_CkPointSW_CfgRestore;
uint32_t CFG_AutoCheckPointSet(const CFG_AUTO_CKP_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoCheckPointDelete(const CFG_AUTO_CKP_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Updata_AutoCheckPoint_CB(CFG_CYCLE_CKP_CB *pstCb, const uint8_t aucTime[2], uint32_t uiVsId,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChkPointSwitchStateSet(const CFG_CKP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
bool CFG_CycleCkp_IsOn(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// The next time of day, and the milliseconds until then.
uint32_t CFG_CycleCkp_CalcNextTime(const uint8_t aucTime[2], QEB_SYSTIME *pstNext, uint32_t *puiMs);
uint32_t CFG_CycleCkp_UpdateNextTime(const uint8_t aucTime[2], QEB_SYSTIME *pstNext);

uint32_t CFG_CycleCkp_StartSaveTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal); // on the active board only
uint32_t CFG_CycleCkp_StartRetryTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_StopRetryTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_StartDeleteTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_CycleCkp_SaveTimeout;
CFG_TIMEOUT_FN CFG_CycleCkp_RetryTimeout;
CFG_TIMEOUT_FN CFG_CycleCkp_DeleteTimeout;
CFG_TIMEOUT_FN CFG_CycleCkp_NotifyDbmsTimeout;

uint32_t CFG_CycleCkp_OnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_StopTimerOnIssu(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
