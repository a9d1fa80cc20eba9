// Operators start smoothings and checks with actions; the answers of the ADM components end them.
#pragma once
#include "ha/smoothing/smoothing.h"

inline constexpr uint32_t CFG_ACTION_SMOOTH = 0x08156200;
inline constexpr uint32_t CFG_ACTION_CHECK_APPDATA = 0x081560A8;
inline constexpr uint32_t CFG_ACTION_SYNC_APPDATA = 0x081560A9;
inline constexpr uint32_t CFG_ACTION_DBG_DATASYNC = 0x081560AA;
inline constexpr uint32_t CFG_ACTION_CONFIG_CHECK = 0x081560AC;

// Blocks of a request to the ADM, and of its answers.
inline constexpr uint16_t CFG_BLOCK_SMOOTH_TYPE = 157;
inline constexpr uint16_t CFG_BLOCK_SMOOTH_LOCATION = 158; // 0 for all, or 1 and the location
inline constexpr uint16_t CFG_BLOCK_SMOOTH_PROGRESS = 176;

#pragma pack(push, 1)
struct CFG_SMOOTH_ACTION_REC {
    uint32_t uiKind; // 0 replace the running database by a file, 1 smoothing diagnosis
    char szFile[50];
    uint32_t uiLocId;
    uint32_t uiOneLocation;
};
struct CFG_APPDATA_ACTION_REC {
    uint32_t uiLocId;
    char szName[68];
    uint32_t uiPolicy; // of a check: CFG_CHECK_APPDATA or CFG_CHECK_STANDBY
};
#pragma pack(pop)
static_assert(sizeof(CFG_SMOOTH_ACTION_REC) == 62 && offsetof(CFG_APPDATA_ACTION_REC, uiPolicy) == 72);
inline constexpr uint32_t CFG_CHECK_APPDATA = 1, CFG_CHECK_STANDBY = 2;

// Stops and frees the timer that a smoothing for an action carries as its context B; 0: none.
void EndKeepingTimer(uint64_t ullContextB, CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_ACTION_FN CFG_ActionSmooth;
CFG_ACTION_FN CFG_ActionSmoothReplaceDB;
CFG_ACTION_FN CFG_ActionSmoothDiag;
CFG_ACTION_FN CFG_OnActionCheckAppData;
CFG_ACTION_FN CFG_OnActionSynAppData;
CFG_ACTION_FN CFG_OnActionConfigCheck;
CFG_ACTION_FN CFG_OnActionDbgDataSync;
uint32_t CFG_ActionSmoothInner(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionSmoothProc(DMS_MSG *pstReq, const char *szName, uint32_t uiLocId, uint32_t uiType,
                              uint32_t uiReportProgress, CFG_LOCAL_DATA *pstLocal);
CFG_SMOOTH_RESULT_FN CFG_ActionSmoothInnerEnd; // answers the action
uint32_t CFG_SmoothTransferInfoCodeFromRetcode(uint32_t uiRet);
// *puiStatus 2: the location can be smoothed, 1 unknown, 0 not ready.
uint32_t CFG_LocStatusCheck(uint32_t uiLocId, uint32_t *puiStatus, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);

// The action's agent hears that the smoothing goes on.
uint32_t CFG_SmoothStartActionMidRspTimer(CFG_LOCAL_DATA *pstLocal, CFG_TIMER *pstTimer, uint16_t usSessionId,
                                          uint32_t uiTransNo);
uint32_t CFG_SmoothStopActionMidRspTimer(CFG_LOCAL_DATA *pstLocal, CFG_TIMER *pstTimer);
CFG_TIMEOUT_FN CFG_SmoothActionMidRspTimeOut;

CFG_MSG_FN CFG_MsgSmoothProc;
uint32_t CFG_SmoothRspMsgParse(DMS_MSG *pstRsp, uint32_t *puiType, uint32_t *puiProgress, uint32_t *puiRet,
                               uint32_t *puiInfoCode);

} // extern "C"
