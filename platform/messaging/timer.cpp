// Timers in the order of their deadlines.
#include "platform/messaging/timer.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <unordered_map>

#include "platform/messaging/ha_agent.h"
#include "platform/messaging/loop.h"
#include "platform/messaging/send.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
namespace
{

struct Timer {
    uint64_t id;
    uint32_t cid, name, period;
    uint64_t parameter;
    // Handed back to the component as a number in the expiry; it is not dereferenced here.
    void *record;
    bool loop, waits; // waits: an expiry is in the inbound list
};

using Queue = std::multimap<uint64_t, Timer>;
// Several timers may share a deadline, hence a multimap; those with equal deadlines fire in the
// order of their insertion.
Queue byDeadline; // guarded by the process lock, as the next two
// Iterators of a multimap survive changes to other entries, so they can be kept here. Whoever
// removes or reinserts a timer must bring both containers up to date under the same lock.
std::unordered_map<uint64_t, Queue::iterator> byId;
uint64_t lastId = 0;

// An expired timer as the message carries it.
struct __attribute__((packed)) Expiry {
    uint8_t kind, reserved[3];
    uint32_t count;
    uint8_t reserved2[8];
    uint32_t name;
    uint64_t parameter, record;
    uint8_t padding[12];
};
// The fields before the name take 1 + 3 + 4 + 8 = 16 bytes, and 4 + 8 + 8 + 12 more make 48.
// Without packing, parameter would move from offset 20 to 24.
static_assert(sizeof(Expiry) == 48 && offsetof(Expiry, name) == 16);

MsgHead *ExpiryMessage(const Timer &timer)
{
    MsgHead *head = NewMsg(sizeof(Expiry));
    if (!head)
        return nullptr;
    head->sender = head->receiver = timer.cid;
    head->intf = IntfTimer;
    head->timer = timer.id;
    // Fields not named here, the reserved bytes and the padding among them, become zero, so no
    // stale memory goes out with the message.
    Expiry expiry{.count = 1,
                  .name = timer.name,
                  .parameter = timer.parameter,
                  .record = reinterpret_cast<uint64_t>(timer.record)};
    memcpy(BodyOf(head), &expiry, sizeof expiry);
    return head;
}

// Posts the expiry and moves a loop timer on. False when memory was short: it is due again.
bool Fire(Queue::iterator place)
{
    Timer &timer = place->second;
    Endpoint *to = FindEndpoint(timer.cid);
    // While an earlier expiry is still waiting, or when the component is gone, nothing is posted,
    // but the deadline is handled below all the same.
    if (to && !timer.waits) {
        MsgHead *head = ExpiryMessage(timer);
        if (!head)
            return false;
        Append(*to, head);
        timer.waits = true;
    }
    // Taking the node out allows its key to be changed, which is forbidden inside the container. A
    // timer that fires once is destroyed with the node on return.
    auto node = byDeadline.extract(place);
    if (!node.mapped().loop) {
        byId.erase(node.mapped().id);
        return true;
    }
    // Counted from the last deadline, so that a busy process does not slow the timer down; but
    // what it missed altogether is not made up for.
    uint64_t now = PLT_NowMs();
    // With a period of 100 and a deadline of 1000, firing at 1030 gives 1100. Firing at 1250 also
    // gives 1100 at first, which is past, so 1350 is taken.
    node.key() += node.mapped().period;
    if (node.key() <= now)
        node.key() = now + node.mapped().period;
    // Read before the move, which leaves the node empty. The insertion returns a new iterator, and
    // byId must get it.
    uint64_t id = node.mapped().id;
    byId[id] = byDeadline.insert(std::move(node));
    return true;
}

} // namespace

void PostExpired(uint64_t now)
{
    std::lock_guard guard(lock);
    // The first entry is looked up anew each time, because Fire removes or moves it. After a
    // failure that entry is still first and due, so going on would repeat it without end.
    while (!byDeadline.empty() && byDeadline.begin()->first <= now)
        if (!Fire(byDeadline.begin()))
            break;
}

uint64_t NextDeadline()
{
    std::lock_guard guard(lock);
    return std::min(HaDeadline(), byDeadline.empty() ? UINT64_MAX : byDeadline.begin()->first);
}

// Takes no lock itself, so the caller must hold the process lock. A timer that was stopped or has
// fired for good is no longer in byId, and nothing happens.
void ExpiryTaken(uint64_t timer)
{
    if (auto found = byId.find(timer); found != byId.end())
        found->second->second.waits = false;
}

void DropTimersOf(uint32_t cid)
{
    std::lock_guard guard(lock);
    for (auto place = byDeadline.begin(); place != byDeadline.end();) {
        if (place->second.cid != cid) {
            ++place;
            continue;
        }
        // The identifier lives in the entry, so byId is cleared before the entry is destroyed.
        byId.erase(place->second.id);
        place = byDeadline.erase(place);
    }
}

} // namespace messaging

using namespace messaging;

uint32_t QEB_ReltmrMsgStart(uint64_t *pullTimer, uint32_t uiCompHandle, uint32_t uiMs, uint32_t uiName,
                            uint64_t ullMsgPara, void *pvPara, uint32_t uiMode)
{
    if (!pullTimer)
        return PLT_ERR_NULL;
    if (uiMode > 1)
        return PLT_ERR_ARGUMENT;
    if (PLT_MustFail(PLT_FAIL_TIMER))
        return PLT_ERR_MEMORY;
    // A period of 0 would put a repeating timer back at the present moment, and PostExpired could
    // find it due again and again.
    uint32_t period = std::max(uiMs, 1u);
    std::lock_guard guard(lock);
    if (!FindEndpoint(uiCompHandle))
        return PLT_ERR_NO_RECEIVER;
    Timer timer{.id = ++lastId,
                .cid = uiCompHandle,
                .name = uiName,
                .period = period,
                .parameter = ullMsgPara,
                .record = pvPara,
                .loop = uiMode == 1,
                .waits = false};
    byId[timer.id] = byDeadline.emplace(PLT_NowMs() + period, timer);
    *pullTimer = timer.id;
    // The new deadline may be earlier than the one the loop is waiting for.
    Wake();
    return PLT_OK;
}

uint32_t QEB_ReltmrStop(uint64_t ullTimer)
{
    std::lock_guard guard(lock);
    if (auto found = byId.find(ullTimer); found != byId.end()) {
        byDeadline.erase(found->second);
        byId.erase(found);
    }
    return PLT_OK;
}
