// What the handlers of the platform's orders (start, take over, step down) share.
#pragma once
#include "cfg.h"
#include "platform/log/log.h"
#include "platform/log/track.h"
#include "platform/messaging/monitor.h"

// Shows the order and its outcome to the message monitor, if that is on.
inline void MonitorOrder(const DMS_MSG *pstOrder, uint32_t uiRet = CFG_OK)
{
    if (g_stCmfMonitor.bMsgMonitor == 1)
        CMF_MonitorMsg("RspMsg", pstOrder, 0, 0, 0, uiRet);
}
