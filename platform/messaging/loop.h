// The inside of a process: who lives here, which messages wait for whom, and the loop that
// hands them out. The areas of messaging that need it include this; nobody else does.
#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/messaging/directory.h"
#include "platform/messaging/message_head.h"
#include "platform/messaging/runtime.h"

struct epoll_event;

namespace messaging
{

// What waits at a receiver, by queue number, and who was refused because it was too much.
struct Backlog {
    struct Refused {
        uint32_t sender, receiver; // the receiver as the sender named it
    };
    std::array<uint32_t, 32> waiting{};
    uint32_t total = 0;
    uint32_t limit = 200;
    std::vector<Refused> refused;
    std::vector<uint32_t> heldBack; // senders that the receiver itself does not want to hear

    static size_t Slot(uint32_t queue) { return queue < 31 ? queue : 31; }
    void Add(uint32_t queue) { waiting[Slot(queue)]++, total++; }
};

// A component or partner of this process.
struct Endpoint {
    uint32_t cid = 0, pid = 0;
    PLT_PEER_HANDLER peer = nullptr; // a partner
    void *context = nullptr;
    PLT_COMP component{}; // the hosted component
    void *local = nullptr;
    Backlog backlog;
};

// One lock for the lists of this process. Never held while a handler runs.
extern std::mutex lock;

struct Process {
    PLT_CFG cfg{};
    std::atomic<bool> started{false}, running{false}, stopAsked{false};
    bool handling = false, stopping = false; // a handler runs; the end has begun
    std::vector<std::unique_ptr<Endpoint>> endpoints;
    PLT_COMP component{}; // what was hosted last, also when it could not be constructed
    std::atomic<uint32_t> busyWorkers{0};
    std::function<void()> afterMessage; // of one who waits for something that no message tells him
};
extern Process process;

// The functions below this line that say "locked" are called with the lock held.

// The endpoint that an identifier reaches in this process, or null. (locked)
Endpoint *FindEndpoint(uint32_t id);
// Adds a message to the end of the inbound list. (locked)
void Append(Endpoint &to, MsgHead *head);
// Takes one message off the books of a receiver; refused senders may then hear of it. (locked)
void Taken(Backlog &backlog, uint32_t queue);
// Promises a release notice to everybody whom this receiver refused. (locked)
void ReleaseRefused(Backlog &backlog);
// The receiver has gone: whom it refused, for whatever reason, may try again. (locked)
void ReleaseEverybody(Backlog &backlog);
// The same for one sender whose refusal has nothing to do with a backlog. (locked)
void PromiseRelease(const Backlog::Refused &refused);
// Drops all messages for a receiver that wait in the inbound list.
void DropMessagesFor(uint32_t cid);

// Sends a message that is complete but for its receiver. Takes it, also on failure.
uint32_t Deliver(uint32_t receiver, MsgHead *head);

// Wakes the loop if it sleeps; from any thread. Always: also from a signal handler.
void Wake();
void WakeAlways();

// The component that lives here, or 0.
uint32_t HostedComponent();

// Waits for the workers of a component and ends their threads.
void EndWorkersOf(uint32_t cid);

// Timers: posts what is due.
void PostExpired(uint64_t now);
void ExpiryTaken(uint64_t timer); // (locked)
void DropTimersOf(uint32_t cid);

uint64_t NextDeadline(); // UINT64_MAX: there is none
// Destructs the component, if there is one, and constructs it again.
void RenewComponent();

// One look at the outside: frames, partners that came and went, timers.
void LookAround();
// Takes the oldest message and has it handled; false when there is none.
bool HandleOne();
// Sleeps until something comes from outside, a timer is due, or the time is over.
void Sleep(uint64_t maxMs);
bool NothingWaits();
int PollLoop(epoll_event *events, size_t most); // what the file descriptors say, without waiting
int OpenLoop();
void CloseLoop();

} // namespace messaging
