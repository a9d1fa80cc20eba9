// What an application tells an operator: the packets that he traces, and why it refuses his change.
#include <string>
#include <vector>

#include "board/partner/partners.h"
#include "debug/trace/packet_trace.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "platform/model/model.h"
#include "session/session.h"

namespace board
{

uint32_t Application::ReportPackets(uint32_t handle, const std::vector<Packet> &packets,
                                    const std::vector<uint32_t> &lost)
{
    std::string blocks;
    auto add = [&](const auto &part) { blocks.append(reinterpret_cast<const char *>(&part), sizeof part); };
    // Takes the size of a whole block with its head, but writes only the length of what follows
    // the head. For a notice that includes the packet's bytes, which are appended right behind it.
    auto tlv = [](uint16_t type, size_t size) {
        return CFG_PKT_TLV{type, static_cast<uint16_t>(size - sizeof(CFG_PKT_TLV))};
    };
    for (const Packet &packet : packets) {
        add(CFG_PKT_NOTICE{.stTlv = tlv(CFG_PKT_TLV_NOTICE, sizeof(CFG_PKT_NOTICE) + packet.bytes.size()),
                           .TrcApp = Id(),
                           .TrcHandle = handle,
                           .PktType = packet.type,
                           .PktDir = packet.direction,
                           .TrcNo = ++packetsReported,
                           .PktLen = static_cast<uint32_t>(packet.bytes.size())});
        blocks += packet.bytes;
    }
    if (!lost.empty()) {
        // The size must agree with the parts added next: the block's head, the Id and the number
        // of entries make up CFG_PKT_STATISTICS, and one entry per count follows.
        add(tlv(CFG_PKT_TLV_STATISTICS, sizeof(CFG_PKT_STATISTICS) + lost.size() * sizeof(CFG_PKT_STAT_ENTRY)));
        add(Id());
        add(static_cast<uint32_t>(lost.size()));
        for (uint32_t count : lost)
            add(CFG_PKT_STAT_ENTRY{handle, count});
    }
    const size_t size = sizeof(CFG_PKT_HEAD) + blocks.size();
    // The message length has 16 bits. This also catches a block whose own length was cut short in
    // tlv, since the whole is larger than any of its blocks.
    if (size > UINT16_MAX)
        return CFG_ERR_PARA_INVALID;
    const auto length = static_cast<uint16_t>(size);
    DMS_MSG *report = QEB_MsgAlloc_F(Id(), length, __FILE__, __LINE__);
    if (!report)
        return CFG_ERR_MALLOC_FAILED;
    const CFG_PKT_HEAD head{__builtin_bswap16(length), 0, CFG_PKT_MSG_NOTICE, __builtin_bswap32(NextTransNo())};
    memcpy(report, &head, sizeof head);
    blocks.copy(reinterpret_cast<char *>(report) + sizeof head, blocks.size());
    return QEB_SEND_MSG(PLT_CFG_PID, QEB_MSG_QUE_ID_APP_1ST, CFG_INTF_SSP << 8 | CFG_SUBINTF_PKT_TRACE, report, length);
}

// A packet is the head of a change: operation and class. Its values may be secrets.
void Application::TraceChanges(const DMS_MSG &update)
{
    uint32_t number = 0, *list = nullptr;
    CFG_PktGetAllTrcHandle(&number, &list, nullptr);
    const Block<uint32_t> handles(list);
    std::vector<Packet> packets;
    // Without a trace, nothing is collected. Otherwise the update is walked from its start again,
    // so changes behind a refused one are reported too, although Update did not take them.
    for (CMF_ATOM *atom = nullptr; number && !CMF_GetNextAtom(&update, &atom);)
        packets.push_back({1, 1, std::string(reinterpret_cast<const char *>(atom), offsetof(CMF_ATOM, usSeq))});
    // Each trace gets a report of its own, and the packet numbers run on across them: after 10
    // packets, three changes for two traces are numbered 11 to 13 and 14 to 16.
    for (uint32_t handle : std::span(list, number))
        ReportPackets(handle, packets);
}

void Application::TellTerminal(uint16_t session, const std::string &text)
{
    constexpr size_t BEFORE_TEXT = 4;
    const CFG_SESSION_CB *owner = DEP_GetSessionCB(session);
    // Nothing is told without a session, as at a start, or when debugging is off for it.
    if (!owner || !CFG_IsDebugging(session, nullptr))
        return;
    Message report = NewRequest(CFG_APPCFGI_MONITOR);
    // Four zero bytes, the text and its closing zero: "abc" takes 8 bytes.
    const auto size = static_cast<uint32_t>(BEFORE_TEXT + text.size() + 1);
    if (const message::Room room = report ? message::Append(report.get(), size, 1) : message::Room{}; room.place) {
        memset(room.place, 0, BEFORE_TEXT);
        memcpy(room.place + BEFORE_TEXT, text.c_str(), text.size() + 1);
        CMF_SetSessionID(report.get(), session);
        AppcfgiHead(report.get())->uiSenderId = owner->uiAgentId; // in a report: whom it is for
        CMF_SndMsg(PLT_CFG_PID, report.release());
    }
}

} // namespace board
