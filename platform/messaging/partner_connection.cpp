// The partners' ends of connections.
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <vector>

#include "platform/messaging/connection_frame.h"
#include "platform/messaging/loop.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
namespace
{

constexpr uint8_t OWN_INTERFACE = 1, OWN_SUB_INTERFACE = 6, APPLICATIONS = 0; // what a partner opens connections for

struct PartnerEnd {
    uint32_t partner, target; // the target as the partner named it
    uint32_t number, peer, peerNumber;
    bool connected;
    uint32_t unreported;
    bool asked; // the partner has opened it, for its own requests
};
std::vector<PartnerEnd> ends; // used by the loop's thread only

template <class Match> PartnerEnd *Find(Match match)
{
    auto found = std::find_if(ends.begin(), ends.end(), match);
    return found == ends.end() ? nullptr : &*found;
}

void Forget(const PartnerEnd *end)
{
    ends.erase(ends.begin() + (end - ends.data()));
}

// Data of a connection: the partner has them as soon as its handler runs. False: they were for another one of its name,
// who has ended meanwhile.
bool Take(uint32_t partner, const MsgHead &head)
{
    PartnerEnd *end = Find([&](const PartnerEnd &e) {
        return e.partner == partner && e.peer == head.sender && e.peerNumber == head.connection;
    });
    if (!end)
        return false;
    if (++end->unreported >= ReportEvery(head.window)) {
        SendFrame(partner, end->peer, Frame::Taken, end->peerNumber, end->number, end->unreported);
        end->unreported = 0;
    }
    return true;
}

void Accept(uint32_t partner, uint32_t sender, const ControlFrame &frame)
{
    // Both may have asked at the same moment: one end is enough.
    PartnerEnd *end = Find([&](const PartnerEnd &e) { return e.partner == partner && e.peer == sender; });
    if (!end)
        end = &ends.emplace_back(PartnerEnd{.partner = partner, .target = sender, .number = NewConnectionNumber()});
    end->peer = sender;
    end->peerNumber = frame.from;
    end->unreported = 0;
    SendFrame(partner, sender, Frame::Accept, frame.from, end->number);
}

uint32_t Connect(uint32_t partner, uint32_t target, uint8_t subInterface)
{
    if (PLT_PeerIsConnected(partner, target))
        return PLT_OK;
    if (PLT_MustFail(PLT_FAIL_CONNECT))
        return PLT_CO_PEER_DOWN;
    auto same = [&](const PartnerEnd &end) { return end.partner == partner && end.target == target; };
    if (Find(same))
        return PLT_OK; // asked already
    CFG_COCKET_ADDR own{.uiLen = 8, .ucIntf = OWN_INTERFACE, .ucSubIntf = subInterface, .uiCid = partner};
    PartnerEnd end{.partner = partner,
                   .target = target,
                   .number = NewConnectionNumber(),
                   .asked = subInterface == OWN_SUB_INTERFACE};
    if (SendFrame(partner, target, Frame::Connect, 0, end.number, 0, &own) != PLT_OK)
        return PLT_CO_PEER_DOWN;
    ends.push_back(end);
    return PLT_OK;
}

} // namespace

bool HandlePartnerFrame(uint32_t partner, DMS_MSG *msg)
{
    const MsgHead &head = *HeadOf(msg);
    if (head.mark == MarkConnectionData)
        return !Take(partner, head);
    if (head.intf != IntfPlatform || head.subIntf != SubConnection)
        return false;
    ControlFrame frame;
    if (!ReadFrame(msg, frame))
        return true;
    if (static_cast<Frame>(frame.head.ucMsgType) == Frame::Connect) {
        Accept(partner, head.sender, frame);
        return true;
    }
    PartnerEnd *end = Find([&](const PartnerEnd &e) { return e.partner == partner && e.number == frame.to; });
    if (!end)
        return true;
    switch (static_cast<Frame>(frame.head.ucMsgType)) {
    case Frame::Accept:
        end->peer = head.sender;
        end->peerNumber = frame.from;
        end->connected = true;
        if (SendFrame(partner, end->peer, Frame::Confirm, end->peerNumber, end->number))
            Forget(end); // as after a refusal
        break;
    case Frame::Confirm:
        end->connected = true;
        break;
    case Frame::Refuse:
    case Frame::Close:
        Forget(end);
        break;
    default:
        break;
    }
    return true;
}

void TakeConnection(uint32_t receiver, MsgHead &head)
{
    constexpr uint32_t WINDOW = 512; // a partner never waits for room, so it need not hear much
    // Only the component has other threads, and it is no partner.
    if (PLT_TypeOf(head.sender) == PLT_TYPE_CFG || head.intf != OWN_INTERFACE || head.subIntf != OWN_SUB_INTERFACE)
        return;
    const PartnerEnd *end = Find([&](const PartnerEnd &e) {
        return e.partner == head.sender && e.asked && e.connected && (e.target == receiver || e.peer == receiver);
    });
    if (!end)
        return;
    head.mark = MarkConnectionData;
    head.connection = end->number;
    head.window = WINDOW;
}

void PartnerPeerGone(uint32_t cid)
{
    std::erase_if(ends, [&](const PartnerEnd &end) { return end.peer == cid || end.target == cid; });
}

void DropPartnerEnds(uint32_t partner)
{
    std::erase_if(ends, [&](const PartnerEnd &end) { return end.partner == partner; });
}

} // namespace messaging

using namespace messaging;

uint32_t PLT_PeerConnect(uint32_t uiPeer, uint32_t uiTarget)
{
    return Connect(uiPeer, uiTarget, OWN_SUB_INTERFACE);
}

uint32_t PLT_ConsumerConnect(uint32_t uiPeer, uint32_t uiTarget)
{
    return Connect(uiPeer, uiTarget, APPLICATIONS);
}

bool PLT_PeerIsConnected(uint32_t uiPeer, uint32_t uiTarget)
{
    const PartnerEnd *end = Find([&](const PartnerEnd &e) {
        return e.partner == uiPeer && (e.target == uiTarget || e.peer == uiTarget) && e.connected;
    });
    return end != nullptr;
}
