// Starting and stopping a process, the component and the partners in it, and driving the loop.
#include "platform/messaging/runtime.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>

#include "platform/messaging/bus.h"
#include "platform/messaging/bus_control.h"
#include "platform/messaging/connection_frame.h"
#include "platform/messaging/ha_agent.h"
#include "platform/messaging/loop.h"
#include "platform/messaging/watch.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
// Brings the messaging of a process up and down and drives its loop. PLT_Start has to come first:
// without it PLT_HostComp and PLT_Run return an error and PLT_AddPeer returns 0. A component or
// partner enters process.endpoints under the lock and is published afterwards; Unhost takes it out
// again together with its workers, connections, timers and waiting messages. PLT_Run,
// PLT_RunUntilIdle and PLT_Step hand out messages on the calling thread, through LookAround and
// HandleOne.
void ForgetDeployment();

namespace
{

constexpr uint32_t Stages = 3;
constexpr uint32_t MessagesBeforeALook = 64;

volatile std::sig_atomic_t terminated = 0;

void OnSignal(int)
{
    terminated = 1;
    // A signal may come after PLT_Run has looked at terminated but before epoll_wait. The write
    // stays in the eventfd, so that epoll_wait then returns at once.
    WakeAlways();
}

std::unique_ptr<Endpoint> TakeOut(uint32_t cid)
{
    std::lock_guard guard(lock);
    auto &all = process.endpoints;
    auto found = std::find_if(all.begin(), all.end(), [&](auto &endpoint) { return endpoint->cid == cid; });
    if (found == all.end())
        return nullptr;
    std::unique_ptr<Endpoint> endpoint = std::move(*found);
    // The notices are promised while the backlog still exists; refused senders would otherwise
    // wait for a receiver that has gone.
    ReleaseEverybody(endpoint->backlog);
    all.erase(found);
    return endpoint;
}

// Nothing of the old component may reach its successor in the same process.
void Unhost(uint32_t cid, bool forGood = false)
{
    Withdraw(cid, forGood);
    // Workers end before the messages are dropped, because a worker may still post one until it is
    // done.
    EndWorkersOf(cid);
    DropConnectionsOf(cid);
    DropTimersOf(cid);
    DropMessagesFor(cid);
    // Only a hosted component has local data; for a partner the pointer is null and free does
    // nothing.
    if (std::unique_ptr<Endpoint> endpoint = TakeOut(cid))
        free(endpoint->local);
    ConnectionPeerGone(cid);
}

void DestructComponent(bool forGood)
{
    uint32_t cid = 0;
    PLT_COMP component{};
    void *local = nullptr;
    {
        // Copied under the lock, because pfnDestruct runs without it and may call back into
        // functions that take it.
        std::lock_guard guard(lock);
        for (auto &endpoint : process.endpoints)
            if (!endpoint->peer)
                cid = endpoint->cid, component = endpoint->component, local = endpoint->local;
    }
    if (!cid)
        return;
    if (forGood)
        ComponentStops();
    EndWorkersOf(cid); // they may be using what the component is about to free
    if (component.pfnDestruct)
        component.pfnDestruct(static_cast<CFG_LOCAL_DATA *>(local));
    Unhost(cid);
}

void StopAll()
{
    process.stopping = true;
    process.stopAsked = false; // the component may still need the loop for a while
    // The component goes before the partners, so they are still in the list while it destructs.
    DestructComponent(true);
    while (!process.endpoints.empty())
        Unhost(process.endpoints.back()->cid);
    ForgetHa();
    ForgetDeployment();
    CloseBus();
    CloseLoop();
    process.cfg = {};
    process.component = {};
    // started falls last: until then PLT_Start refuses, and by now bus and loop are closed.
    process.started = process.stopping = false;
}

} // namespace

void RenewComponent()
{
    // PLT_HostComp stores this copy in process.component again before it constructs, so a later
    // call can retry even if construction fails.
    const PLT_COMP component = process.component;
    if (!component.uiCid)
        return;
    if (HostedComponent())
        DestructComponent(false);
    else if (component.pfnDestruct) // who hosts it may have something to do between two lives
        component.pfnDestruct(nullptr);
    if (uint32_t result = PLT_HostComp(&component))
        fprintf(stderr, "the component could not be constructed again: 0x%x\n", result);
}

namespace
{

// Handles up to 64 messages after one look at the outside; false when there were none.
bool Round()
{
    LookAround();
    uint32_t handled = 0;
    // The limit gives timers and the bus their turn under load: with 200 messages waiting, a look
    // comes before the 1st, 65th, 129th and 193rd.
    while (handled < MessagesBeforeALook && HandleOne())
        handled++;
    return handled > 0;
}

} // namespace
} // namespace messaging

using namespace messaging;

int PLT_Start(const PLT_CFG *pstCfg)
{
    if (!pstCfg || process.started)
        return -1;
    process.cfg = *pstCfg;
    const char *folder = getenv("PLT_BOARD");
    std::string usual = "/tmp/qb" + std::to_string(pstCfg->uiBoard);
    // An empty PLT_BOARD counts as unset; board 3 then uses /tmp/qb3.
    if (PLT_BoardOpen(folder && *folder ? folder : usual.c_str()) != 0 || OpenLoop() != 0)
        return -1;
    // Board 0 keeps its folder /tmp/qb0 but gets the number 1.
    PLT_BoardNumber(pstCfg->uiBoard ? pstCfg->uiBoard : 1);
    PLT_ClockManual(pstCfg->bManualClock);
    process.stopAsked = false;
    process.started = true;
    if (OpenBus() != 0) {
        CloseLoop();
        process.started = false;
        return -1;
    }
    return 0;
}

void PLT_Stop(void)
{
    // Inside a handler that PLT_Run did not call, stopping would free the data the handler is
    // working on, so nothing happens. Under PLT_Run only the flag is set, and the loop tears down
    // after the handler has returned.
    if (!process.started || (process.handling && !process.running))
        return;
    if (process.running) {
        process.stopAsked = true;
        Wake();
        return;
    }
    StopAll();
}

int PLT_Run(void)
{
    if (!process.started)
        return -1;
    struct sigaction mine {
    }, before[2];
    mine.sa_handler = OnSignal;
    sigaction(SIGTERM, &mine, &before[0]);
    sigaction(SIGINT, &mine, &before[1]);
    terminated = 0;
    process.running = true;
    {
        const LoopWatch watch;
        while (!process.stopAsked && !terminated)
            if (!Round() && !CatchUp())
                Sleep(UINT64_MAX);
    }
    process.running = false;
    StopAll();
    sigaction(SIGTERM, &before[0], nullptr);
    sigaction(SIGINT, &before[1], nullptr);
    return 0;
}

uint32_t PLT_HostComp(const PLT_COMP *pstComp)
{
    if (!pstComp || !pstComp->pfnConstruct || !pstComp->pfnMsgProc)
        return PLT_ERR_NULL;
    auto endpoint = std::make_unique<Endpoint>();
    endpoint->cid = pstComp->uiCid;
    endpoint->pid = pstComp->uiPid;
    endpoint->component = process.component = *pstComp;
    // Stays valid when the vector grows, since it holds pointers to the endpoints and not the
    // endpoints themselves.
    Endpoint *own = endpoint.get();
    {
        std::lock_guard guard(lock);
        if (!process.started || FindEndpoint(own->cid))
            return PLT_ERR_ARGUMENT;
        process.endpoints.push_back(std::move(endpoint));
    }
    for (uint32_t stage = 0; stage < Stages; stage++) {
        // Read anew for each of the stages 0, 1 and 2, as an earlier one may have changed it.
        auto *local = static_cast<CFG_LOCAL_DATA *>(own->local);
        if (uint32_t result = pstComp->pfnConstruct(stage, pstComp->uiPid, pstComp->uiCid, local)) {
            // A nonzero result ends construction at this stage; the endpoint is removed without a
            // call of pfnDestruct.
            Unhost(pstComp->uiCid);
            return result;
        }
    }
    Publish(pstComp->uiCid);
    ComponentStarts(pstComp->uiCid);
    return PLT_OK;
}

uint32_t PLT_AddPeer(uint32_t uiCompType, uint32_t uiInstance, PLT_PEER_HANDLER pfnHandler, void *pvCtx)
{
    if (!process.started || !pfnHandler)
        return 0;
    auto endpoint = std::make_unique<Endpoint>();
    uint32_t cid = PLT_MakeCid(uiCompType, uiInstance >> 8, uiInstance);
    endpoint->cid = endpoint->pid = cid;
    endpoint->peer = pfnHandler;
    endpoint->context = pvCtx;
    {
        std::lock_guard guard(lock);
        if (FindEndpoint(cid))
            return 0;
        process.endpoints.push_back(std::move(endpoint));
    }
    Publish(cid);
    PartnerChanged(cid, true, false);
    return cid;
}

void PLT_RemovePeer(uint32_t uiCid, bool bForGood)
{
    {
        std::lock_guard guard(lock);
        // The hosted component is no partner and cannot be removed this way.
        if (Endpoint *endpoint = FindEndpoint(uiCid); !endpoint || !endpoint->peer)
            return;
    }
    Unhost(uiCid, bForGood);
    PartnerChanged(uiCid, false, bForGood);
}

uint32_t PLT_RunUntilIdle(uint32_t uiMaxMs)
{
    using Clock = std::chrono::steady_clock; // a limit in real time, also with the manual clock
    auto end = Clock::now() + std::chrono::milliseconds(uiMaxMs);
    while (process.started) {
        if (!Round()) {
            // The worker first: it posts its message before it counts as done.
            if (process.busyWorkers == 0 && NothingWaits())
                return PLT_OK;
            // Short, so that the time limit is looked at again even if nothing wakes the loop.
            Sleep(10);
        }
        if (Clock::now() >= end)
            return PLT_ERR_TIMEOUT;
    }
    return PLT_ERR_ARGUMENT;
}

uint32_t PLT_Step(void)
{
    LookAround();
    return HandleOne() ? 1 : 0;
}

void PLT_Advance(uint32_t uiMs)
{
    constexpr uint32_t patience = 60000;
    if (HasBus())
        return AdvanceAll(uiMs);
    uint64_t end = PLT_NowMs() + uiMs;
    PLT_RunUntilIdle(patience);
    for (uint64_t now = PLT_NowMs(); now < end; now = PLT_NowMs()) {
        // Jumps from deadline to deadline, so that timers expire in order. From 100 with 50 to go
        // and a deadline at 120 it moves 20, then 30. A deadline already past still moves the
        // clock by 1, or the loop would never end.
        PLT_ClockMove(std::max(std::min(NextDeadline(), end), now + 1) - now);
        PLT_RunUntilIdle(patience);
    }
}
