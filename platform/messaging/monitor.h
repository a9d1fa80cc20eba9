// A record of the messages that went in and out, for displays and tests.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

struct PLT_MON_REC {
    QEB_SYSTIME stTime;
    char szDir[8]; // "SndMsg", "RcvMsg", "RspMsg"
    uint32_t uiSender, uiReceiver, uiTransNo, uiResult, uiLen;
    uint16_t usSessionId;
    uint8_t ucIntf, ucSubIntf, ucMsgType, ucPhase;
};

// Keeps one record, and writes it into the log, too; the oldest of 4096 goes. The message may be null.
// Callers look at g_stCmfMonitor first.
void CMF_MonitorMsg(const char *pszDir, const DMS_MSG *pstMsg, uint32_t uiSession, uint32_t uiHeadLen, uint32_t uiPhase,
                    uint32_t uiResult);

// Copies the newest records, oldest first, and takes all of them out. The answer is their number.
uint32_t PLT_Monitor(PLT_MON_REC *pstRec, uint32_t uiMax);

} // extern "C"
