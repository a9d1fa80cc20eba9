// The flow log: the way of one request that somebody wants to follow.
#pragma once
#include <cstdint>

extern "C" {

struct FLOWLOG_CB {
    uint32_t uiActive, uiLevel, uiFlowId;
    char szName[32];
}; // 44 bytes, as the room in a save request

void FlowLog_InitCB(FLOWLOG_CB *pstCB);
bool FlowLog_LevelCheck(const FLOWLOG_CB *pstCB, uint32_t uiLevel);
uint32_t FlowLog_GetCBFromActionAtom(FLOWLOG_CB *pstCB, const void *pstRec);
void PLT_FlowLogPrint(const FLOWLOG_CB *pstCB, uint32_t uiPara, const char *szFormat, ...);

} // extern "C"
