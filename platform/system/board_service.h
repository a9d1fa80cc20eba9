// Services of the board's system: its reset, overload notices, patches, and the limits after which
// a message counts as a dead loop.
#pragma once
#include "platform/forward.h"

extern "C" {

struct SSP_DEADLOOP_FILTER {
    uint8_t ucIntf, ucSubIntf, ucMsgType;
    uint32_t uiCompType /* 203 */, uiMode /* 1 */, auiLimitMs[4];
}; // 28 bytes

// Ends the process with status 64, unless a test has hooked it.
void SSP_ResetBoard(uint32_t uiReason);
void PLT_SetResetHook(void (*pfnHook)(uint32_t uiReason));

uint32_t SSP_OverLoadAck(uint32_t uiCid, const DMS_MSG *pstMsg);
uint32_t SSP_OverLoadGetType(const DMS_MSG *pstMsg, uint32_t *puiType, uint32_t *puiState);
uint32_t SSP_GetCpuReliOverLoadInfo(const DMS_MSG *pstMsg, uint32_t *puiLevel);
bool SSP_IsOnISSUStateUpgradeSlavePlane(uint32_t uiState, uint32_t uiSubState);
uint32_t SSP_PatchRestore(void *hLib);
uint32_t SSP_DBG_DeadloopCreateFilterMsg(const SSP_DEADLOOP_FILTER *pstFilter);
const SSP_DEADLOOP_FILTER *PLT_DeadloopFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType);

bool CMF_IsBuildRunSwitchOn(void);
void PLT_SetBuildRunSwitch(bool bOn);

} // extern "C"
