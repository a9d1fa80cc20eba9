// What an application tells of the packets that an operator traces.
#include <string>
#include <vector>

#include "board/partner/partners.h"
#include "debug/trace/packet_trace.h"

namespace board
{

uint32_t Application::ReportPackets(uint32_t handle, const std::vector<Packet> &packets,
                                    const std::vector<uint32_t> &lost)
{
    std::string blocks;
    auto add = [&](const auto &part) { blocks.append(reinterpret_cast<const char *>(&part), sizeof part); };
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
        add(tlv(CFG_PKT_TLV_STATISTICS, sizeof(CFG_PKT_STATISTICS) + lost.size() * sizeof(CFG_PKT_STAT_ENTRY)));
        add(Id());
        add(static_cast<uint32_t>(lost.size()));
        for (uint32_t count : lost)
            add(CFG_PKT_STAT_ENTRY{handle, count});
    }
    const size_t size = sizeof(CFG_PKT_HEAD) + blocks.size();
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

} // namespace board
