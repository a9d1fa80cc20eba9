// Resets a virtual system to its startup configuration: by rolling back to it, or by stopping
// and replacing everything. The requester hears of every stage, also across a switch-over.
#pragma once
#include "cfg.h"
#include "debug/trace/transaction_trace.h"

struct CFG_APP_TRANS_CTX;

enum CFG_VS_RESET_MODE : uint32_t { CFG_VS_RESET_NONE = 0, CFG_VS_RESET_REPLACE = 1, CFG_VS_RESET_ROLLBACK = 2 };
inline constexpr uint32_t CFG_VS_RESET_STATE_OVER = 1;
inline constexpr uint32_t CFG_VS_RESET_STATE_RUNNING = 4;

// What a middle answer tells: three values of one information code.
inline constexpr uint32_t CFG_VS_RESET_INFO_CODE = 2901;
enum CFG_VS_RESET_EVT : uint32_t {
    CFG_VS_RESET_EVT_MODE = 1,
    CFG_VS_RESET_EVT_DIFF = 2,
    CFG_VS_RESET_EVT_STOP = 3,
    CFG_VS_RESET_EVT_ROLLBACK_BEGIN = 4,
    CFG_VS_RESET_EVT_ROLLBACK_OVER = 5,
    CFG_VS_RESET_EVT_END = 6,
    CFG_VS_RESET_EVT_NONE = 7,
};

// One running reset: the user data of its application transaction.
struct CFG_VS_RELOAD_INFO {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiResetMode;
    uint32_t uiEnded; // 1: only the answer is still to come
    uint64_t ullBegun;
};

#pragma pack(push, 1)
struct CFG_RELOAD_VS_REC {
    uint8_t aucReserved[32];
    uint32_t uiVrID;
};
#pragma pack(pop)
static_assert(sizeof(CFG_RELOAD_VS_REC) == 36);

inline constexpr uint32_t CFG_CLASS_VS_RESET = 0x0D744126;
struct CFG_VS_RESET_REC {
    uint32_t uiVrID;
    uint32_t uiResetMode;
    uint32_t uiReserved;
};

// A startup file replaces what a virtual system has, in a reset or at its start. As long as that is under way
// the standby knows it, and finishes it should it take over.
void BeginReplacement(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void EndReplacement(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// For a virtual system that goes: the reset's answer would find no session, and its time-out the next one of that
// number.
void AbandonReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// At the end of a take-over: earlier no command line is there to replay a file.
void GoOnWithVsRestores(CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_ACTION_FN CFG_OnActionReloadVs;
uint32_t CFG_DoVsReset(DMS_MSG *pstReq, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_VS_RELOAD_INFO *CFG_VsCreateReloadInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // or null
void CFG_VsDestoryReloadInfo(void *pvInfo, CFG_LOCAL_DATA *pstLocal);

// The application transaction: start, middle answer, end.
uint32_t CFG_VsReloadInnerStart(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsReloadInnerContinue(CFG_APP_TRANS_CTX *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsReloadInnerFinish(CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsParseResetMidRsp(DMS_MSG *pstRsp, uint32_t *puiVrID, uint32_t *puiEvt, uint32_t *puiValue,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsReloadFinishForRollback(uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsReloadFinishForReplace(uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

void CFG_VsSetResetMode(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMode,
                        CFG_LOCAL_DATA *pstLocal); // the standby, too
uint32_t CFG_VsRollbackBegin(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsRollbackOver(uint32_t uiVrID, uint32_t uiRollbackRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsGetRecoverRetFromRollbackRet(uint32_t uiRollbackRet); // CFG_RECOVER_RESULT
uint32_t CFG_UpdateVsRunningTimeAtResetEnd(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The new active board goes on with an interrupted reset.
uint32_t CFG_VsReloadOnPromptPrimary(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsCreateReloadVsReq(uint32_t uiVrID, DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Notes a step in the record of the virtual system's last reset.
void TraceReset(uint32_t uiVrID, uint32_t uiStep, uint32_t uiValue = 0);
