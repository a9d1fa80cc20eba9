// Watches tasks on worker threads that run for long. It only tells; a task ends by itself.
#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <pthread.h>
#include <thread>

#include "platform/log/log.h"
#include "platform/model/table.h"
#include "platform/model/trace.h"
#include "platform/system/system.h"

namespace
{

constexpr auto ROUND = std::chrono::seconds(60);

// Kept by value in the map, so a caller's parameters need not outlive MIM_ThreadMonitorBegin.
struct Task {
    MIM_THREAD_MONITOR parameters;
    uint32_t component;
    uint64_t begin;
    unsigned told = 0; // warnings so far
};

// One thread for all tasks, started with the first.
class Monitor
{
public:
    // m_end is set under the mutex so that Run cannot miss it between its test and its wait. The
    // lock is gone again before the join, because Run must take it to leave.
    ~Monitor()
    {
        {
            std::lock_guard lock(m_mutex);
            m_end = true;
        }
        m_wake.notify_all();
        if (m_thread.joinable())
            m_thread.join();
    }
    void Begin(const MIM_THREAD_MONITOR &parameters, uint32_t component)
    {
        std::lock_guard lock(m_mutex);
        // One task for each thread: a second Begin on the same thread replaces the entry and
        // starts its time and warnings anew.
        m_tasks[pthread_self()] = {parameters, component, PLT_NowMs()};
        if (!m_thread.joinable())
            m_thread = std::thread([this] { Run(); });
    }
    void End()
    {
        std::lock_guard lock(m_mutex);
        m_tasks.erase(pthread_self());
    }

private:
    void Run()
    {
        std::unique_lock lock(m_mutex);
        // The wait gives the mutex up, so tasks can begin and end between rounds; it is held while
        // the tasks are looked at.
        while (!m_wake.wait_for(lock, ROUND, [this] { return m_end; }))
            for (auto &[thread, task] : m_tasks)
                Look(thread, task);
    }
    static void Look(pthread_t thread, Task &task)
    {
        uint32_t seconds = static_cast<uint32_t>((PLT_NowMs() - task.begin) / 1000);
        const uint32_t *limits = task.parameters.auiSecond;
        // With auiSecond {5, 90, 200}, the first round at 90 seconds or later warns, then one at
        // 200 or later; the 5 is not read here.
        if (task.told >= 2 || seconds < limits[1 + task.told])
            return;
        ++task.told;
        CMF_Diag(task.component, 0, "a worker task runs for %u seconds", seconds);
        uint32_t heart = static_cast<uint32_t>(task.parameters.ullHeart);
        // This runs on the monitor's thread with m_mutex held, so the callback must not begin or
        // end a monitored task.
        if (task.parameters.pfnExtInfo)
            task.parameters.pfnExtInfo(&heart, static_cast<uintptr_t>(thread), seconds);
    }
    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::map<pthread_t, Task> m_tasks;
    std::thread m_thread;
    bool m_end = false;
};

Monitor &TheMonitor()
{
    static Monitor monitor;
    return monitor;
}

} // namespace

uint32_t MIM_ThreadMonitorBegin(const MIM_THREAD_MONITOR *pstPara, uint32_t uiCid)
{
    if (!pstPara)
        return model::Report(PLT_ERR_NULL, "thread monitor");
    TheMonitor().Begin(*pstPara, uiCid);
    return PLT_OK;
}

void MIM_ThreadMonitorEnd(uint32_t)
{
    TheMonitor().End();
}
