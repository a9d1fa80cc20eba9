#include "debug/display/queue_display.h"

#include <algorithm>
#include <string>

#include "debug/trace_record.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t MAX_MESSAGES = 2000; // of one queue
constexpr uint32_t QUEUE_LOG_MS = 600000, QUEUE_LOG = 0x08151105;
constexpr size_t QUEUE_TEXT_SIZE = 46500;

// The display and the log give the same values in different columns.
constexpr char SHOWN_MESSAGE[] = "\r\n      SendId = 0x%08x, SsnID = %u, TransID = 0x%08x, IF = %u, SubIF = %u, "
                                 "MsgType = %u, TmEvt = %u, TmTransNo = %u, TmLen = %u";
constexpr char LOGGED_MESSAGE[] = "\r\n   (SendId = 0x%08x, SsnID = %3u, TransID = %4u, IF = %u, SubIF = %u, "
                                  "MsgType = 0x%02x, TmEvt = %2u, TmTransNo = %4u, TmLen = %4u)";

// Every queue in use, and its messages, to fnLine(format, values...).
template <class Line> void ListQueues(const CFG_LOCAL_DATA &stLocal, const char *szMessage, Line fnLine)
{
    for (uint32_t n = 0; stLocal.pstWaitQueue && n < stLocal.QueueNum; ++n) {
        const CFG_MSG_QUEUE &stQueue = stLocal.pstWaitQueue[n];
        if (stQueue.usIsFree)
            continue;
        fnLine("\r\n   (QID = %2u, IsFree = %u, MsgCount = %u)", stQueue.usQueueID, stQueue.usIsFree,
               stQueue.stMsgList.uiCount);
        uint32_t uiNum = 0;
        for (const CFG_WAIT_MSG_BUF &stMsg : ListOf<CFG_WAIT_MSG_BUF>(stQueue.stMsgList)) {
            if (uiNum++ == MAX_MESSAGES)
                break;
            fnLine(szMessage, stMsg.uiSendId, stMsg.usSessionId, stMsg.uiTransNo, stMsg.ucIntf, stMsg.ucSubIntf,
                   stMsg.usMsgType, stMsg.stTimerPara.uiEvt, stMsg.stTimerPara.uiTimerName,
                   stMsg.stTimerPara.uiTimeoutLen);
        }
    }
}

} // namespace

uint32_t CFG_DBG_FormatQueueInfo(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(DUMP_RULE);
    output.Line("\r\nQUEUE    STATE : QueueNum = %u", g_pstCfgThis->QueueNum);
    ListQueues(*g_pstCfgThis, SHOWN_MESSAGE,
               [&](const char *szFormat, auto... value) { output.Line(szFormat, value...); });
    return CFG_OK;
}

uint32_t CFG_PADS_InitMutexInfoTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stDebug.stMutexInfoTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_PADS_MUTEX, .ullOwner = TimerOwnerOf(pstLocal)};
    return Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, QUEUE_LOG_MS, &stTimer.stPara, 0, 0,
                                    CFG_TIMER_LOOP, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_PADS_StopMutexInfoTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stDebug.stMutexInfoTimer;
    const uint32_t uiRet = CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    stTimer.stPara = {.uiEvt = CFG_TIMER_END};
    return uiRet;
}

uint32_t CFG_PADS_MutexInfoTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !pstLocal->pstWaitQueue)
        return Fail(CFG_ERR_PARA_NULLPTR, "MutexInfo");
    std::string text = "\r\nQUEUE    STATE :  QueueNum = " + std::to_string(pstLocal->QueueNum);
    ListQueues(*pstLocal, LOGGED_MESSAGE, [&](const char *szFormat, auto... value) {
        char szLine[256];
        snprintf(szLine, sizeof(szLine), szFormat, value...);
        text.append(szLine, std::min(strlen(szLine), QUEUE_TEXT_SIZE - 1 - text.size()));
    });
    QEB_MaintainLog(pstLocal->ThisCid, QUEUE_LOG, "%s", text.c_str());
    return CFG_OK;
}
