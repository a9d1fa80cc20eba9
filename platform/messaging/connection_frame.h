// How two ends of a connection talk, and what the loop does for partners, which have no
// connection service of their own: they accept everybody, and take each message at once.
#pragma once
#include <cstdint>

#include "platform/messaging/connection.h"
#include "platform/messaging/message_head.h"

namespace messaging
{

enum class Frame : uint8_t {
    Connect = 1, // from: the asking end; address: where it belongs to
    Accept,      // the asked end has a number now, too
    Confirm,     // the asking end has heard of it
    Refuse,
    Close, // value: the reason
    Taken, // value: so many messages have been received
};

// Control frames name both ends by the numbers that their owners gave them.
struct __attribute__((packed)) ControlFrame {
    DMS_MSG head; // the type is the frame
    uint32_t to, from, value;
    CFG_COCKET_ADDR address;
};
static_assert(sizeof(ControlFrame) == 32);

// Sends a frame; the result is that of the send.
uint32_t SendFrame(uint32_t sender, uint32_t receiver, Frame frame, uint32_t to, uint32_t from, uint32_t value = 0,
                   const CFG_COCKET_ADDR *address = nullptr);
// The frame in a message; false when it is none, or too short.
bool ReadFrame(const DMS_MSG *msg, ControlFrame &frame);

uint32_t NewConnectionNumber();
// Every n-th received message is reported, so that answers don't double the traffic.
constexpr uint32_t ReportEvery(uint32_t window)
{
    return window / 8 ? window / 8 : 1;
}

// A message for a partner: true when it was a frame and is done.
bool HandlePartnerFrame(uint32_t partner, DMS_MSG *msg);
// Makes a partner's message data of the connection that it has opened to the receiver, if there is one.
void TakeConnection(uint32_t receiver, MsgHead &head);
// A component or partner has gone, here or elsewhere: closes what was connected to it.
void ConnectionPeerGone(uint32_t cid);
// It was here, and everything of it ends.
void DropConnectionsOf(uint32_t cid);

} // namespace messaging
