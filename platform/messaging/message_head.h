// What lies in front of a message's body. Only the messaging and message-contents areas look here.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "platform/messaging/message_block.h"

namespace messaging
{

// Interfaces that the platform itself serves.
inline constexpr uint8_t IntfPlatform = 0, IntfApp = 1, IntfTimer = 3;
inline constexpr uint8_t SubFlowRelease = 0x07, SubHa = 0x24, SubControl = 0x7D, SubConnection = 0x7E;

// On which road a message travels. Plain messages have mark 0.
enum MsgMark : uint8_t { MarkPlain, MarkConnectionData };

struct MsgHead {
    MsgHead *next; // in the list that holds the message
    uint32_t sender;
    uint32_t receiver;
    uint16_t length;     // of the body
    uint16_t used;       // the body may differ from zero up to here
    uint32_t queue;      // queue number of the send
    uint32_t connection; // data of a connection: the sender's number for it ...
    uint32_t window;     // ... and its window
    uint32_t references;
    uint8_t intf, subIntf, mark, reserved;
    uint32_t origin;    // the process that it came from; 0: this one
    uint32_t zero;      // never anything else: here a component's own copy has its first magic word
    uint64_t timer;     // an expiry: the timer that it came from
    uint32_t addressed; // the receiver as the sender named it
    uint32_t magic;     // MsgMagic while the message lives
};
inline constexpr uint32_t MsgMagic = 0x514D5347;
static_assert(sizeof(MsgHead) == 64 && offsetof(MsgHead, zero) == 44 && offsetof(MsgHead, magic) == 60);

inline MsgHead *HeadOf(DMS_MSG *msg)
{
    return reinterpret_cast<MsgHead *>(msg) - 1;
}
inline const MsgHead *HeadOf(const DMS_MSG *msg)
{
    return reinterpret_cast<const MsgHead *>(msg) - 1;
}
inline DMS_MSG *BodyOf(MsgHead *head)
{
    return reinterpret_cast<DMS_MSG *>(head + 1);
}

// The head of a copy that the component keeps in its own memory (20 bytes, then the body).
struct LocalHead {
    uint32_t magic, length, sender, receiver;
    uint8_t intf, subIntf;
    uint16_t magic2;
};
static_assert(sizeof(LocalHead) == 20);

// Addresses and length of either kind of message.
struct MsgRoute {
    uint32_t sender, receiver, length;
    uint8_t intf, subIntf;
    bool local; // a component's own copy: it has no room to grow
};
MsgRoute RouteOf(const DMS_MSG *msg);

// An empty message without a sender; null when memory is short.
MsgHead *NewMsg(uint32_t length);
// One more owner; each of them frees the message.
void KeepMsg(DMS_MSG *msg);
// Sets the length and remembers how much of the body has to be cleared one day.
void SetLength(MsgHead *head, uint32_t length);

} // namespace messaging
