// Traced packets: each becomes a line on its operator's terminal, in a file beside the logs, or both.
#include <cstdio>
#include <fstream>
#include <string>

#include "board/host/host.h"
#include "board/partner/ecm/ecm.h"
#include "debug/trace/packet_trace.h"
#include "platform/system/place.h"
#include "session/session.h"

namespace board
{
namespace
{

constexpr uint32_t INFO_PACKET = 0x0D380000;
constexpr size_t SHOWN_BYTES = 64;

std::string LineOf(const CFG_PKT_NOTICE &packet, Bytes bytes)
{
    std::string line = "trace " + std::to_string(packet.TrcHandle) + ": packet " + std::to_string(packet.TrcNo) +
                       ", type " + std::to_string(packet.PktType) + (packet.PktDir == 1 ? ", in, " : ", out, ") +
                       std::to_string(packet.PktLen) + " bytes:";
    for (uint8_t byte : bytes.first(std::min({bytes.size(), size_t{packet.PktLen}, SHOWN_BYTES}))) {
        char digits[4];
        snprintf(digits, sizeof digits, " %02x", byte);
        line += digits;
    }
    return line;
}

} // namespace

// The component sends one packet, or one count of lost ones, in each message.
void Ecm::ShowPacket(const DMS_MSG &message)
{
    const Bytes block = Bytes(reinterpret_cast<const uint8_t *>(&message), DMS_MsgLenGet(&message))
                            .subspan(std::min<size_t>(sizeof(CFG_PKT_HEAD), DMS_MsgLenGet(&message)));
    const auto packet = Number<CFG_PKT_NOTICE>(block);
    const auto lost = Number<CFG_PKT_STAT_ENTRY>(block, sizeof(CFG_PKT_STATISTICS));
    const bool isPacket = packet.stTlv.usType == CFG_PKT_TLV_NOTICE;
    const uint32_t handle = isPacket ? packet.TrcHandle : lost.TrcHandle;
    CFG_PKT_OUTCTRL output{};
    if (CFG_PktGetTrcOutCtrl(handle, &output, nullptr))
        return; // the trace has ended meanwhile
    const std::string line =
        isPacket ? LineOf(packet, block.subspan(sizeof packet))
                 : "trace " + std::to_string(handle) + ": " + std::to_string(lost.PktLossNum) + " packets lost";

    if (output.ucFileType && PLT_IsOnePart(output.acOutputFile))
        std::ofstream(LogFolder() + "/trace-" + output.acOutputFile, std::ios::app) << line << '\n';

    // For a file's sake the component lets everything pass, also what the terminal's filter would not.
    CFG_PKT_FILTER filter{};
    if (isPacket && (CFG_PktGetTrcOutFilter(handle, &filter, nullptr) || !PassesFilter(filter, packet)))
        return;
    const CFG_SESSION_CB *session = DEP_GetSessionCB(static_cast<uint16_t>(output.uiSessionId));
    if (!output.ucTerminalType || !session)
        return;
    const Information text[] = {InformationOf(INFO_PACKET, line.c_str())};
    Writer(Id(), CFG_CFGI_NOTIFY_INFO, session->usSsnId, NextTransNo()).Result(CFG_OK, text).SendTo(session->uiAgentId);
}

} // namespace board
