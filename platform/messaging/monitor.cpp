#include "platform/messaging/monitor.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstring>
#include <mutex>

#include "platform/log/log.h"
#include "platform/messaging/message_head.h"

namespace
{

constexpr size_t Capacity = 4096;
std::mutex ringLock;
std::array<PLT_MON_REC, Capacity> ring;
size_t written = 0, held = 0;

void WriteLine(const PLT_MON_REC &rec)
{
    char text[200];
    snprintf(text, sizeof text,
             "%s 0x%08x -> 0x%08x intf %u.%u type %u trans %u session %u phase %u result 0x%x length %u", rec.szDir,
             rec.uiSender, rec.uiReceiver, rec.ucIntf, rec.ucSubIntf, rec.ucMsgType, rec.uiTransNo, rec.usSessionId,
             rec.ucPhase, rec.uiResult, rec.uiLen);
    const PLT_LOG_REC line{.uiSink = PLT_SINK_TRACE, .szItem = "message"};
    PLT_LogWrite(&line, text);
}

} // namespace

void CMF_MonitorMsg(const char *pszDir, const DMS_MSG *pstMsg, uint32_t uiSession, uint32_t, uint32_t uiPhase,
                    uint32_t uiResult)
{
    PLT_MON_REC rec{};
    QEB_SystimeGet(&rec.stTime);
    if (pszDir)
        memcpy(rec.szDir, pszDir, strnlen(pszDir, sizeof rec.szDir - 1));
    if (pstMsg) {
        messaging::MsgRoute route = messaging::RouteOf(pstMsg);
        rec.uiSender = route.sender;
        rec.uiReceiver = route.receiver;
        rec.ucIntf = route.intf;
        rec.ucSubIntf = route.subIntf;
        rec.uiLen = route.length;
        if (route.length >= sizeof(DMS_MSG)) {
            rec.ucMsgType = pstMsg->ucMsgType;
            rec.uiTransNo = ntohl(pstMsg->uiTransNoBe);
        }
    }
    rec.usSessionId = static_cast<uint16_t>(uiSession);
    rec.ucPhase = static_cast<uint8_t>(uiPhase);
    rec.uiResult = uiResult;

    std::lock_guard guard(ringLock);
    ring[written++ % Capacity] = rec;
    held = std::min(held + 1, Capacity);
    WriteLine(rec);
}

uint32_t PLT_Monitor(PLT_MON_REC *pstRec, uint32_t uiMax)
{
    std::lock_guard guard(ringLock);
    size_t count = pstRec ? std::min<size_t>(held, uiMax) : 0;
    for (size_t i = 0; i < count; i++)
        pstRec[i] = ring[(written - count + i) % Capacity];
    held = 0;
    return static_cast<uint32_t>(count);
}
