// The operating-system nodes of the system's boards, and what is due when a location comes up.
#pragma once
#include "frame/time/timer.h"

struct CFG_OS_NODE {
    DLL_NODE stNode;
    uint32_t uiOsNodeId;
    CFG_BASE_TIMER *pstTimer; // owned; waits to copy configuration files there
    uint32_t uiFailNum;       // copies that failed in a row
};

extern "C" {

typedef uint32_t (*CFG_LOCATION_UP_PROC)(uint32_t uiOsNodeId, uint32_t uiLocId, CFG_LOCAL_DATA *pstLocal);
extern const CFG_LOCATION_UP_PROC g_apfCfgLocationUpEvtProcTbl[3]; // empty slots are skipped

// Null: memory is short, or there is no such node.
CFG_OS_NODE *CFG_OsNodeAdd(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal);
CFG_OS_NODE *CFG_OsNodeGet(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal);
void CFG_OsNodeListFree(CFG_LOCAL_DATA *pstLocal); // stops their timers, too

void CFG_LocationUpEvtProc(uint32_t uiLocId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetOsnodeShowNameByLocId(uint32_t uiLocId, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
