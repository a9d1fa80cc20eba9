// Pools of worker threads. A thread belongs to whoever bound it until he releases it.
#include "platform/messaging/worker.h"

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <vector>

#include "platform/messaging/loop.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{
namespace
{

constexpr uint32_t MostThreads = 4;

// The flags are guarded by poolLock. A task moves its worker from hasTask to inTask and then to
// neither.
struct Worker {
    uint32_t number;
    void *context = nullptr;
    bool bound = false, ends = false, cancelled = false;
    bool hasTask = false, inTask = false; // given and not taken; running, until the finish callback returns
    void *task = nullptr;
    std::thread thread;
};

struct Pool {
    uint32_t handle;
    MTHREAD_LIB_PARA para;
    CFG_LOCAL_DATA *local;
    // Held by pointer, because each thread keeps a reference to its Worker, which must stay put
    // when the vector grows or shrinks.
    std::vector<std::unique_ptr<Worker>> workers;
};

// One lock for all pools: they are few, and their callbacks run without it.
std::mutex poolLock;
// Shared by workers waiting for a task and by callers waiting for workers, each with a condition
// of its own. It is therefore signalled with notify_all: a single wake-up could reach the wrong
// one.
std::condition_variable changed;
std::vector<std::unique_ptr<Pool>> pools;
uint32_t lastHandle = 0;

thread_local Worker *self = nullptr;

// The caller holds poolLock, here and in the two functions below.
Pool *FindPool(uint32_t handle)
{
    auto found = std::find_if(pools.begin(), pools.end(), [&](auto &pool) { return pool->handle == handle; });
    return found == pools.end() ? nullptr : found->get();
}

Worker *FindWorker(uint32_t handle, uint32_t number)
{
    Pool *pool = FindPool(handle);
    for (size_t i = 0; pool && i < pool->workers.size(); i++)
        if (pool->workers[i]->number == number)
            return pool->workers[i].get();
    return nullptr;
}

bool IsWorking(uint32_t handle)
{
    Pool *pool = FindPool(handle);
    return pool && std::any_of(pool->workers.begin(), pool->workers.end(),
                               [](auto &worker) { return worker->hasTask || worker->inTask; });
}

// Takes the process lock, so MTHREAD_LibInit calls it before poolLock and does not hold both. An
// unknown component gives null.
CFG_LOCAL_DATA *LocalOf(uint32_t cid)
{
    std::lock_guard guard(lock);
    Endpoint *endpoint = FindEndpoint(cid);
    return endpoint ? static_cast<CFG_LOCAL_DATA *>(endpoint->local) : nullptr;
}

// Nobody else catches what leaves the thread. Who waits for the result finds none, then.
template <class Call> void WithoutMemoryToo(Call &&call)
{
    try {
        call();
    } catch (const std::bad_alloc &) {
    }
}

// Entered and left with the lock held, but both callbacks run without it, so they may call
// functions of this interface that take it.
void RunTask(Pool &pool, Worker &worker, std::unique_lock<std::mutex> &guard)
{
    worker.hasTask = false;
    worker.inTask = true;
    guard.unlock();
    if (pool.para.pfnTask)
        WithoutMemoryToo([&] { pool.para.pfnTask(worker.task, pool.local); });
    guard.lock();
    // Looked at after the task, under the lock: a cancel that comes while the task runs still
    // suppresses the finish callback.
    if (!worker.cancelled && pool.para.pfnFinish) {
        guard.unlock();
        MTHREAD_ID id{pool.para.uiLibId, worker.number};
        WithoutMemoryToo([&] { pool.para.pfnFinish(&id, worker.task, pool.local); });
        guard.lock();
    }
    worker.inTask = false;
    changed.notify_all();
    // Last: who waits for the workers then finds the finish message in the list.
    process.busyWorkers--;
    Wake();
}

void Work(Pool &pool, Worker &worker)
{
    self = &worker;
    // Linux accepts thread names of at most 15 characters and the terminator; the 12 bytes of
    // szName fit, and MTHREAD_LibInit has terminated them.
    pthread_setname_np(pthread_self(), pool.para.szName);
    std::unique_lock guard(poolLock);
    for (;;) {
        changed.wait(guard, [&] { return worker.hasTask || worker.ends; });
        // A task that was given goes before the end: with both flags set the worker runs it first
        // and leaves on the next turn.
        if (!worker.hasTask)
            return;
        RunTask(pool, worker, guard);
    }
}

// With the lock held, but for the init callback. Null when a thread or its context cannot be had.
Worker *AddWorker(Pool &pool, std::unique_lock<std::mutex> &guard)
{
    // The lowest free number is taken: beside workers 1 and 3 the new one becomes 2. A number
    // above the pool's size, or above 4, means that the pool is full.
    uint32_t number = 1;
    while (FindWorker(pool.handle, number))
        number++;
    if (number > std::min(pool.para.uiThreadNum, MostThreads) || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    auto worker = std::make_unique<Worker>();
    worker->number = number;
    if (pool.para.pfnCtxInit) {
        guard.unlock();
        uint32_t result = pool.para.pfnCtxInit(&worker->context, pool.local);
        guard.lock();
        if (result)
            return nullptr;
    }
    // The pointer is moved into the pool, so the reference is taken first. The new thread then
    // waits in Work until the caller gives up poolLock.
    Worker &added = *worker;
    pool.workers.push_back(std::move(worker));
    added.thread = std::thread([&pool, &added] { Work(pool, added); });
    return &added;
}

// Waits for the task, ends the thread and frees its context.
void EndWorker(Pool &pool, Worker &worker, std::unique_lock<std::mutex> &guard)
{
    // Keeps MTHREAD_GetThread and MTHREAD_AddTaskDataByThread away from this worker while the lock
    // is open below.
    worker.ends = true;
    changed.notify_all();
    guard.unlock();
    // The worker needs poolLock to finish, so joining with the lock held would block both. For the
    // same reason a worker must not end itself from a callback: a thread cannot join itself.
    worker.thread.join();
    if (worker.context && pool.para.pfnCtxDestroy)
        pool.para.pfnCtxDestroy(worker.context, pool.local);
    guard.lock();
    // Destroys the Worker; the caller's reference is dead from here on.
    std::erase_if(pool.workers, [&](auto &other) { return other.get() == &worker; });
}

} // namespace

void EndWorkersOf(uint32_t cid)
{
    std::unique_lock guard(poolLock);
    // Runs backwards, so that erasing a pool does not shift those still to be looked at.
    for (size_t i = pools.size(); i-- > 0;) {
        Pool &pool = *pools[i];
        if (pool.para.uiCid != cid)
            continue;
        while (!pool.workers.empty())
            EndWorker(pool, *pool.workers.back(), guard);
        pools.erase(pools.begin() + static_cast<ptrdiff_t>(i));
    }
}

} // namespace messaging

using namespace messaging;

uint32_t MTHREAD_LibInit(const MTHREAD_LIB_PARA *pstPara)
{
    if (!pstPara || !pstPara->pfnTask || pstPara->uiThreadNum == 0 || PLT_MustFail(PLT_FAIL_ALLOC))
        return 0;
    CFG_LOCAL_DATA *local = LocalOf(pstPara->uiCid);
    std::unique_lock guard(poolLock);
    // Handles start at 1, which leaves 0 free to report failure.
    pools.push_back(
        std::make_unique<Pool>(Pool{.handle = ++lastHandle, .para = *pstPara, .local = local, .workers = {}}));
    Pool &pool = *pools.back();
    pool.para.szName[sizeof pool.para.szName - 1] = '\0';
    for (uint32_t i = 0; pstPara->uiStatic && i < std::min(pstPara->uiThreadNum, MostThreads); i++)
        if (!AddWorker(pool, guard)) {
            // A static pool comes with all its threads or not at all: those already started are
            // ended and the pool is removed.
            while (!pool.workers.empty())
                EndWorker(pool, *pool.workers.back(), guard);
            std::erase_if(pools, [&](auto &other) { return other.get() == &pool; });
            return 0;
        }
    return pool.handle;
}

uint32_t MTHREAD_GetThread(uint32_t uiLib)
{
    std::lock_guard guard(poolLock);
    Pool *pool = FindPool(uiLib);
    for (size_t i = 0; pool && i < pool->workers.size(); i++) {
        Worker &worker = *pool->workers[i];
        if (worker.bound || worker.ends)
            continue;
        // Marked under the same lock as the search, so two callers cannot get the same thread.
        worker.bound = true;
        return worker.number;
    }
    return 0;
}

uint32_t MTHREAD_AddTaskDataByThread(uint32_t uiLib, uint32_t uiThread, void *pvTask, uint32_t)
{
    std::lock_guard guard(poolLock);
    Worker *worker = FindWorker(uiLib, uiThread);
    // There is no queue behind a thread: a second task is refused until the finish callback of the
    // first has returned.
    if (!worker || worker->hasTask || worker->inTask || worker->ends)
        return PLT_ERR_ARGUMENT;
    worker->task = pvTask;
    worker->hasTask = true;
    worker->cancelled = false;
    // Counted when the task is accepted, not when it begins, so one that has not started yet is
    // busy work too. RunTask or a cancel takes it off again.
    process.busyWorkers++;
    changed.notify_all();
    return PLT_OK;
}

uint32_t MTHREAD_ReleaseThread(uint32_t uiLib, uint32_t uiThread)
{
    std::unique_lock guard(poolLock);
    Worker *worker = FindWorker(uiLib, uiThread);
    if (!worker)
        return PLT_ERR_ARGUMENT;
    // Must not be called from the worker's own callbacks: inTask is still set there, and the wait
    // would not end.
    changed.wait(guard, [&] { return !worker->hasTask && !worker->inTask; });
    worker->bound = false;
    return PLT_OK;
}

uint32_t MTHREAD_DynamicAllocThread(uint32_t uiLib)
{
    std::unique_lock guard(poolLock);
    Pool *pool = FindPool(uiLib);
    if (!pool)
        return PLT_ERR_ARGUMENT;
    // One idle worker is enough. It is not bound here; MTHREAD_GetThread does that.
    for (auto &worker : pool->workers)
        if (!worker->bound && !worker->ends)
            return PLT_OK;
    return AddWorker(*pool, guard) ? PLT_OK : PLT_ERR_MEMORY;
}

uint32_t MTHREAD_DynamicReleaseThread(uint32_t uiLib, uint32_t uiThread)
{
    std::unique_lock guard(poolLock);
    // A worker that is already ending is left to whoever ends it, since a thread can be joined
    // only once.
    if (Worker *worker = FindWorker(uiLib, uiThread); worker && !worker->ends)
        EndWorker(*FindPool(uiLib), *worker, guard);
    return PLT_OK;
}

uint32_t MTHREAD_CancelDynThread(uint32_t uiLib, uint32_t uiThread)
{
    {
        std::lock_guard guard(poolLock);
        if (Worker *worker = FindWorker(uiLib, uiThread)) {
            worker->cancelled = true;
            if (worker->hasTask) { // not begun: it never will
                // Without this Work would still run the task before it ends. RunTask will not see
                // it, so its count is given back here.
                worker->hasTask = false;
                process.busyWorkers--;
            }
        }
    }
    return MTHREAD_DynamicReleaseThread(uiLib, uiThread);
}

void *MTHREAD_GetSelfContext(uint32_t uiLib, uint32_t uiThread)
{
    // The library number plays no part here: the context is that of the worker whose thread calls,
    // and null on a thread that is no worker.
    if (uiThread == 0)
        return self ? self->context : nullptr;
    std::lock_guard guard(poolLock);
    Worker *worker = FindWorker(uiLib, uiThread);
    return worker ? worker->context : nullptr;
}

bool MTHREAD_ThreadIsWorking(uint32_t uiLib)
{
    std::lock_guard guard(poolLock);
    return IsWorking(uiLib);
}

void PLT_WaitForWorkers(uint32_t uiLib)
{
    std::unique_lock guard(poolLock);
    // The pool is looked up at each wake-up instead of being kept by pointer, so one that has been
    // removed meanwhile counts as idle.
    changed.wait(guard, [uiLib] { return !IsWorking(uiLib); });
}
