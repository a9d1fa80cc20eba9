// The inbound list and the loop that hands its messages out.
#include "platform/messaging/loop.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/messaging/bus.h"
#include "platform/messaging/connection_frame.h"
#include "platform/messaging/ha_agent.h"
#include "platform/messaging/send.h"
#include "platform/messaging/watch.h"
#include "platform/system/system.h"
#include "platform/system/task.h"

namespace messaging
{

// Keeps the waiting messages of this process in one list and hands them out one at a time, oldest
// first. Append adds to the end under the lock and wakes the loop; HandleOne takes the first,
// settles the receiver's backlog and calls the handler without the lock. Senders that were refused
// are collected in releases once there is room again, and LookAround turns them into messages.
// Sleep waits on epoll until a descriptor reports something or the time is over. OpenLoop must
// come before Watch and Sleep.
std::mutex lock;
Process process;

namespace
{

// Linked through MsgHead::next and guarded by the lock; last is null whenever first is.
struct {
    MsgHead *first = nullptr, *last = nullptr;
} inbound;
// Release notices that are due. They stay here while there is no memory for the message.
std::vector<Backlog::Refused> releases;
// Lets LookAround skip SendReleases without taking the lock.
std::atomic<bool> releasesAreDue{false};
int epollFd = -1, wakeFd = -1;
std::atomic<bool> sleeping{false};

void SendReleases()
{
    std::vector<Backlog::Refused> due;
    {
        std::lock_guard guard(lock);
        // The list is swapped out so that Deliver runs without the lock; what becomes due
        // meanwhile waits for the next look.
        due.swap(releases);
        releasesAreDue = false;
    }
    for (const auto &refused : due) {
        MsgHead *head = NewMsg(16);
        if (!head) {
            std::lock_guard guard(lock);
            releases.push_back(refused);
            releasesAreDue = true;
            continue;
        }
        // The notice comes from the receiver that refused, under the identifier that the sender
        // had used.
        head->sender = refused.receiver;
        head->intf = IntfPlatform;
        head->subIntf = SubFlowRelease;
        auto *body = reinterpret_cast<char *>(BodyOf(head));
        body[0] = 1;
        memcpy(body + 8, &refused.receiver, 4);
        Deliver(refused.sender, head);
    }
}

} // namespace

Endpoint *FindEndpoint(uint32_t id)
{
    for (auto &endpoint : process.endpoints)
        // The shared process identifier belongs to the active board alone.
        if (endpoint->cid == id || (endpoint->pid == id && process.cfg.uiRole == 0))
            return endpoint.get();
    return nullptr;
}

uint32_t HostedComponent()
{
    std::lock_guard guard(lock);
    for (auto &endpoint : process.endpoints)
        if (!endpoint->peer)
            return endpoint->cid;
    return 0;
}

void Append(Endpoint &to, MsgHead *head)
{
    // Taken later subtracts under the same head->queue, so the queue must not change while the
    // message waits.
    to.backlog.Add(head->queue);
    head->next = nullptr;
    (inbound.last ? inbound.last->next : inbound.first) = head;
    inbound.last = head;
    Wake();
}

void Taken(Backlog &backlog, uint32_t queue)
{
    backlog.waiting[Backlog::Slot(queue)]--;
    backlog.total--;
    // With a limit of 200, refused senders are released when 100 or fewer wait, and not for every
    // single place that becomes free.
    if (!backlog.refused.empty() && backlog.total <= backlog.limit / 2)
        ReleaseRefused(backlog);
}

void ReleaseRefused(Backlog &backlog)
{
    // Who is held back by name waits on, whatever the number of messages.
    auto isHeld = [&](const Backlog::Refused &refused) {
        return std::find(backlog.heldBack.begin(), backlog.heldBack.end(), refused.sender) != backlog.heldBack.end();
    };
    // Held senders move to the front and stay; the others keep their order and become due. With A,
    // B, C refused and B held, the list becomes B, A, C, and A and C are released.
    auto held = std::stable_partition(backlog.refused.begin(), backlog.refused.end(), isHeld);
    releases.insert(releases.end(), held, backlog.refused.end());
    releasesAreDue = !releases.empty();
    backlog.refused.erase(held, backlog.refused.end());
}

void ReleaseEverybody(Backlog &backlog)
{
    // With nobody held back, the partition below releases everyone.
    backlog.heldBack.clear();
    ReleaseRefused(backlog);
}

void PromiseRelease(const Backlog::Refused &refused)
{
    releases.push_back(refused);
    releasesAreDue = true;
    Wake();
}

void DropMessagesFor(uint32_t cid)
{
    MsgHead *dropped = nullptr;
    {
        std::lock_guard guard(lock);
        MsgHead **link = &inbound.first;
        // Rebuilt during the walk: it ends at the last message that stays, or null if none does.
        inbound.last = nullptr;
        while (MsgHead *head = *link) {
            if (head->receiver == cid) {
                *link = head->next;
                head->next = dropped;
                dropped = head;
            } else {
                inbound.last = head;
                link = &head->next;
            }
        }
    }
    while (dropped) {
        MsgHead *head = dropped;
        // Read before the free, because the pool uses the same field for its own list.
        dropped = head->next;
        DMS_MsgFree(BodyOf(head));
    }
}

bool HandleOne()
{
    MsgHead *head;
    PLT_PEER_HANDLER peer = nullptr;
    decltype(PLT_COMP::pfnMsgProc) component = nullptr;
    void *context = nullptr;
    {
        std::lock_guard guard(lock);
        head = inbound.first;
        if (!head)
            return false;
        inbound.first = head->next;
        if (!inbound.first)
            inbound.last = nullptr;
        if (head->timer)
            ExpiryTaken(head->timer);
        if (head->origin)
            ReportTaken(*head);
        // If the receiver has gone, both handlers stay null and the message is freed unhandled,
        // though it still counts as one handled.
        if (Endpoint *to = FindEndpoint(head->receiver)) {
            Taken(to->backlog, head->queue);
            // Copied, because the endpoint may be removed once the lock is released.
            peer = to->peer;
            component = to->component.pfnMsgProc;
            context = peer ? to->context : to->local;
        }
    }
    DMS_MSG *msg = BodyOf(head);
    // Kept, because the handler can change the receiver in the head through DMS_MsgRecvCidSet.
    const uint32_t receiver = head->receiver;
    const auto begun = std::chrono::steady_clock::now();
    process.handling = true;
    // Interface 0x12, sub-interface 0x34 and type 0x56 give 0x123456.
    underway.kind = head->intf << 16 | head->subIntf << 8 | msg->ucMsgType;
    ++underway.count;
    if (component)
        component(msg, static_cast<CFG_LOCAL_DATA *>(context));
    else if (peer && !HandlePartnerFrame(head->receiver, msg))
        peer(msg, context);
    if (process.afterMessage)
        process.afterMessage();
    process.handling = false;
    ++underway.count;
    PLT_CountWork(receiver, std::chrono::nanoseconds(std::chrono::steady_clock::now() - begun).count());
    // Gives up the loop's reference; a handler that needs the message longer must have called
    // KeepMsg.
    DMS_MsgFree(msg);
    return true;
}

void LookAround()
{
    if (HasBus())
        LookAtBus();
    PostExpired(PLT_NowMs());
    if (releasesAreDue)
        SendReleases();
    FinishHaSwitch();
}

bool NothingWaits()
{
    std::lock_guard guard(lock);
    return !inbound.first && releases.empty();
}

void Wake()
{
    // An awake loop needs no system call, since Sleep looks at the list again after it has raised
    // the flag.
    if (sleeping.load(std::memory_order_relaxed))
        WakeAlways();
}

void WakeAlways()
{
    uint64_t one = 1;
    [[maybe_unused]] ssize_t written = write(wakeFd, &one, sizeof one); // full: it is awake
}

void Sleep(uint64_t maxMs)
{
    // Raised before NothingWaits takes the lock: a message appended earlier is seen there, and one
    // appended later finds the flag up and wakes the loop.
    sleeping = true;
    uint64_t now = PLT_NowMs(), next = process.cfg.bManualClock ? UINT64_MAX : NextDeadline();
    // The inner min keeps a past deadline from wrapping around: at 1000 a deadline of 1250 gives
    // 250, one of 900 gives 0. The cap of 60000 also makes the value fit the int of epoll_wait.
    maxMs = std::min({maxMs, next - std::min(next, now), uint64_t{60000}});
    // Whoever posted before the flag was up did not wake us.
    if (NothingWaits() && !HasFramesToSend() && !process.stopAsked) {
        epoll_event event;
        epoll_wait(epollFd, &event, 1, static_cast<int>(maxMs));
    }
    sleeping = false;
    uint64_t count;
    // Resets the counter, or the next epoll_wait would return at once.
    [[maybe_unused]] ssize_t drained = read(wakeFd, &count, sizeof count);
}

void Watch(int fd, uint32_t events, Source source)
{
    // The source sits in the upper 32 bits and the descriptor in the lower: source 2 with
    // descriptor 7 is 0x200000007.
    epoll_event event{.events = events,
                      .data = {.u64 = uint64_t{static_cast<uint32_t>(source)} << 32 | static_cast<uint32_t>(fd)}};
    epoll_ctl(epollFd, EPOLL_CTL_ADD, fd, &event);
}

void Rewatch(int fd, uint32_t events, Source source)
{
    // EPOLL_CTL_MOD replaces the data as well as the events, so both are given again.
    epoll_event event{.events = events,
                      .data = {.u64 = uint64_t{static_cast<uint32_t>(source)} << 32 | static_cast<uint32_t>(fd)}};
    epoll_ctl(epollFd, EPOLL_CTL_MOD, fd, &event);
}

int PollLoop(epoll_event *events, size_t most)
{
    return epoll_wait(epollFd, events, static_cast<int>(most), 0);
}

int OpenLoop()
{
    epollFd = epoll_create1(EPOLL_CLOEXEC);
    wakeFd = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    if (epollFd < 0 || wakeFd < 0) {
        // One of the two may have been opened; CloseLoop closes just that one.
        CloseLoop();
        return -1;
    }
    Watch(wakeFd, EPOLLIN, Source::Wake);
    return 0;
}

void CloseLoop()
{
    for (int *fd : {&epollFd, &wakeFd}) {
        if (*fd >= 0)
            close(*fd);
        *fd = -1;
    }
    std::lock_guard guard(lock);
    releases.clear();
}

} // namespace messaging
