// How busy the board is. Saves, backups and checks wait for a quiet moment, so with the manual
// clock the figures are fixed: a busy test machine changes nothing.
#include "platform/system/load.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <fstream>
#include <map>
#include <mutex>
#include <thread>

#include "platform/system/internal.h"

namespace
{

using Steady = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Answers how much processor and memory the board and its components use, either from fixed
// figures or from Linux's /proc. Processor rates come from the difference between two samples of
// running counters, memory figures from a short-lived cache, and a component's share from the work
// reported for it. All of this lives in one object behind one mutex. The public functions take the
// mutex, and the helpers that sample, cache or choose the source rely on that.
struct Figures {
    // What the manual clock answers until a test sets its own: 5 percent for the board and 1 GiB
    // used of 4 GiB.
    uint32_t uiBoardCpu = 5, uiProcCpu = 1, uiCores = 4;
    uint32_t uiMemUsedKb = 1024 * 1024, uiMemTotalKb = 4 * 1024 * 1024;
    uint32_t uiShare = 0;
};

// The counters only grow, so a single sample says nothing; the difference between two does.
struct Sample {
    Steady::time_point at;
    uint64_t ullAll, ullBusy, ullOwn; // in the machine's ticks
};

Sample TakeSample()
{
    Sample sample{Steady::now(), 0, 0, 0};
    std::ifstream board("/proc/stat"), own("/proc/self/stat");
    std::string word;
    board >> word;
    uint64_t ullTicks;
    // Stops after eight columns, since the guest times behind them are already part of user and
    // nice and would count twice.
    for (int i = 0; i < 8 && board >> ullTicks; i++) { // user, nice, system, idle, waiting, ...
        sample.ullAll += ullTicks;
        // Idle and waiting time belongs to the whole but not to the busy part.
        sample.ullBusy += i == 3 || i == 4 ? 0 : ullTicks;
    }
    std::getline(own, word, ')'); // the program's name may hold blanks
    // The count follows the field numbers of /proc/self/stat: 3 comes right behind the name, 14
    // and 15 are the user and system ticks.
    for (int i = 3; i <= 15 && own >> word; i++)
        if (i >= 14)
            sample.ullOwn += std::stoull(word);
    return sample;
}

struct Memory {
    Steady::time_point at;
    uint32_t uiUsedKb = 0, uiTotalKb = 0, uiOwnKb = 0;
};

struct Load {
    std::mutex mutex;
    bool bSet = false; // a test wants its own figures, whatever the clock
    Figures fixed;
    // Starts with one sample, so the first and last element exist whenever a rate is asked for.
    std::deque<Sample> samples{TakeSample()};
    std::map<uint32_t, uint64_t> work; // nanoseconds by component; older ones count less
    uint64_t ullAllWork = 0;
    Memory memory;
};

Load &TheLoad()
{
    static Load &load = *new Load;
    return load;
}

[[maybe_unused]] const Load &g_loadStart = TheLoad(); // the first question wants a sample to compare with

bool IsFixed()
{
    return plt::ClockIsManual() || TheLoad().bSet;
}

// Share of all ticks in the last three seconds, in percent.
uint32_t Rate(uint64_t Sample::*pullWhat)
{
    std::deque<Sample> &samples = TheLoad().samples;
    Sample now = TakeSample();
    // Questions in quick succession use their sample but don't store it, which keeps the list
    // short.
    if (now.at - samples.back().at > 200ms)
        samples.push_back(now);
    // Drops the first sample while the second is old enough to replace it. With samples at 0, 1
    // and 2 s and now at 4.5 s, the one at 0 goes and the rate covers 3.5 s.
    while (samples.size() > 2 && now.at - samples[1].at > 3s)
        samples.pop_front();
    const Sample &first = samples.front();
    uint64_t ullAll = now.ullAll - first.ullAll, ullPart = now.*pullWhat - first.*pullWhat;
    // Two samples within the same tick give 0 instead of a division by zero. The whole covers all
    // cores: one busy core of four is 25 percent.
    return ullAll ? static_cast<uint32_t>(std::min<uint64_t>(ullPart * 100 / ullAll, 100)) : 0;
}

// Each edit asks, and reading the figures takes longer than an edit. So they are read anew after a while.
const Memory &MemoryNow()
{
    Memory &memory = TheLoad().memory;
    const Steady::time_point now = Steady::now();
    // A total of 0 means not read yet or not readable, so the next call tries again at once.
    if (memory.uiTotalKb && now - memory.at < 100ms)
        return memory;
    memory = {now};
    std::ifstream info("/proc/meminfo"), own("/proc/self/statm");
    uint64_t ullTotal = 0, ullFree = 0, ullKb;
    for (std::string word; info >> word;)
        if (word == "MemTotal:" && info >> ullKb)
            ullTotal = ullKb;
        else if (word == "MemAvailable:" && info >> ullKb)
            ullFree = ullKb;
    memory.uiTotalKb = static_cast<uint32_t>(std::min<uint64_t>(ullTotal, UINT32_MAX));
    // Limits the free part to the total, as the unsigned difference would wrap otherwise.
    memory.uiUsedKb = static_cast<uint32_t>(std::min<uint64_t>(ullTotal - std::min(ullFree, ullTotal), UINT32_MAX));
    uint64_t ullAll = 0, ullResident = 0;
    own >> ullAll >> ullResident;
    // The kernel counts in pages: 2560 pages of 4096 bytes are 10240 KB.
    memory.uiOwnKb = static_cast<uint32_t>(ullResident * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)) / 1024);
    return memory;
}

} // namespace

void PLT_SetLoad(uint32_t uiBoardCpu, uint32_t uiProcCpu, uint32_t uiCores, uint32_t uiMemUsedKb, uint32_t uiMemTotalKb,
                 uint32_t uiShare)
{
    std::lock_guard guard(TheLoad().mutex);
    // At least one core, so callers may divide by the number.
    TheLoad().fixed = {uiBoardCpu, uiProcCpu, std::max(uiCores, 1u), uiMemUsedKb, uiMemTotalKb, uiShare};
    TheLoad().bSet = true;
}

uint32_t QEB_CpupUseRateGet(void)
{
    std::lock_guard guard(TheLoad().mutex);
    return IsFixed() ? TheLoad().fixed.uiBoardCpu : Rate(&Sample::ullBusy);
}

uint32_t QEB_CpupProcUseRateGet(void)
{
    std::lock_guard guard(TheLoad().mutex);
    return IsFixed() ? TheLoad().fixed.uiProcCpu : Rate(&Sample::ullOwn);
}

uint32_t QEB_ChangeToSmoothCpu(uint32_t uiRate)
{
    return std::min(uiRate, 100u);
}

uint32_t KEL_CpupCoreNumGet(void)
{
    std::lock_guard guard(TheLoad().mutex);
    // The library gives 0 when it can't tell the number of cores.
    return IsFixed() ? TheLoad().fixed.uiCores : std::max(std::thread::hardware_concurrency(), 1u);
}

uint32_t QEB_GetSlotMemUse(uint32_t *puiUsedKb, uint32_t *puiTotalKb)
{
    if (!puiUsedKb || !puiTotalKb)
        return PLT_ERR_NULL;
    std::lock_guard guard(TheLoad().mutex);
    if (IsFixed()) {
        *puiUsedKb = TheLoad().fixed.uiMemUsedKb;
        *puiTotalKb = TheLoad().fixed.uiMemTotalKb;
        return PLT_OK;
    }
    const Memory &memory = MemoryNow();
    *puiTotalKb = memory.uiTotalKb;
    *puiUsedKb = memory.uiUsedKb;
    return memory.uiTotalKb ? PLT_OK : PLT_ERR_SYSTEM;
}

// Measured even when the other figures are fixed.
uint32_t PLT_GetOwnMemUse(void)
{
    std::lock_guard guard(TheLoad().mutex);
    return MemoryNow().uiOwnKb;
}

void PLT_CountWork(uint32_t uiCid, uint64_t ullNanoseconds)
{
    constexpr uint64_t MEMORY_NS = 3'000'000'000;
    Load &load = TheLoad();
    std::lock_guard guard(load.mutex);
    load.work[uiCid] += ullNanoseconds;
    if ((load.ullAllWork += ullNanoseconds) < MEMORY_NS)
        return;
    // Halving the total and each part keeps the shares but lets new work weigh more. Parts of 2 s
    // and 1 s become 1 s and 0.5 s, still two thirds and one third.
    load.ullAllWork /= 2;
    for (auto &[uiWho, ullWork] : load.work)
        ullWork /= 2;
}

// The share is of the work counted for all components, not of the machine's time. The 1 added to
// the divisor avoids a division by zero before any work is counted, so a component that did all
// the work shows 99.
uint32_t RTF_CompInstCpuUseRateQuery(uint32_t uiCid, uint32_t *puiRate)
{
    if (!puiRate)
        return PLT_ERR_NULL;
    Load &load = TheLoad();
    std::lock_guard guard(load.mutex);
    *puiRate = IsFixed() ? load.fixed.uiShare : static_cast<uint32_t>(load.work[uiCid] * 100 / (load.ullAllWork + 1));
    return PLT_OK;
}
