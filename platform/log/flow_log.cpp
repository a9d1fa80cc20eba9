#include "platform/log/flow_log.h"

#include <cstring>

#include "platform/log/log_text.h"

using namespace plt;

void FlowLog_InitCB(FLOWLOG_CB *pstCB)
{
    if (pstCB)
        *pstCB = {};
}

bool FlowLog_LevelCheck(const FLOWLOG_CB *pstCB, uint32_t uiLevel)
{
    return pstCB && pstCB->uiActive && pstCB->uiLevel >= uiLevel;
}

uint32_t FlowLog_GetCBFromActionAtom(FLOWLOG_CB *pstCB, const void *pstRec)
{
    if (!pstCB || !pstRec)
        return PLT_ERR_NULL;
    memcpy(pstCB, pstRec, sizeof(*pstCB));
    pstCB->szName[sizeof(pstCB->szName) - 1] = '\0';
    return 0;
}

void PLT_FlowLogPrint(const FLOWLOG_CB *pstCB, uint32_t uiPara, const char *szFormat, ...)
{
    if (!pstCB || !pstCB->uiActive)
        return;
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_FLOW, .level = pstCB->uiLevel, .id = pstCB->uiFlowId, .ret = uiPara, .item = pstCB->szName},
          text);
}
