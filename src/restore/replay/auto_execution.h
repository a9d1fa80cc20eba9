// At certain stages of a start the ECM component runs the script "ecm_autoexec.lua"; its answer
// moves the component's state machine on.
#pragma once
#include "cfg.h"

inline constexpr char CFG_AUTOEXEC_SCRIPT[] = "ecm_autoexec.lua";

enum CFG_AUTOEXEC_STAGE : uint16_t {
    CFG_AUTOEXEC_BEFORE_BUILDRUN = 79,
    CFG_AUTOEXEC_SWITCH_READY = 89,
    CFG_AUTOEXEC_RESTORED = 90,
    CFG_AUTOEXEC_ISSU = 128,
    CFG_AUTOEXEC_FIRST_BUILDRUN = 148,
    CFG_AUTOEXEC_SWITCH_CONNECTED = 161,
    CFG_AUTOEXEC_PREWORK = 174, // nobody waits for it
    CFG_AUTOEXEC_2ND_BUILDRUN = 202,
};

// The one block of a request; usType is the stage.
struct __attribute__((packed)) CFG_AUTOEXEC_BLOCK {
    uint16_t usType;
    uint16_t usLen; // 255
    char szScript[255];
};
static_assert(sizeof(CFG_AUTOEXEC_BLOCK) == 259);

// How an answer ends its stage: the platform event that records the result, and what the debug line
// and the diagnosis record say of a failed script.
struct AutoExecEnd {
    uint32_t uiEvent;
    const char *szFailure;
    const char *szRecord;
};
// Takes the answered request out of its queue; fails when it is not there. A failed script is only
// recorded.
uint32_t EndAutoExecRequest(DMS_MSG *pstRsp, const AutoExecEnd &stEnd, CFG_LOCAL_DATA *pstLocal);

extern "C" {

uint32_t CFG_AutoExec(uint16_t usStage, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendAutoExecReq2Ecm(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiEcmPid, uint16_t usStage);
uint32_t CFG_SendAutoExecPreWork(CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_AutoExecTerRspOnNomal;
CFG_WAIT_TIMEOUT_FN CFG_AutoExecMsgTimeoutProc;

// First step of every state that an answer ends: its result, and the request leaves its queue.
uint32_t CFG_AutoExecOverOnBuildrunAutoExecEnd(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoExecGetSmallSysEvent(CFG_LOCAL_DATA *pstLocal); // CFG_COMP_EVENT of an answer

bool CFG_IsDevicesysExist(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
