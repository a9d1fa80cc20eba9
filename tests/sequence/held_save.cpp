/*
 * Puts its own rename, fsync and PLT_WaitForWorkers in front of the real ones, which they reach
 * through dlsym. Step counts the first two on the thread CFG_SAVE and stops that thread before the
 * step given to the constructor of HeldSave. Release lets it go on, and is also called by the
 * destructor and by PLT_WaitForWorkers. The threads meet in the atomics steps, last and isWaiting.
 */
#include "held_save.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include "platform/messaging/loop.h"
#include "platform/messaging/worker.h"

namespace
{

std::atomic<unsigned> steps, last;
std::atomic<bool> isWaiting;

template <class Function, class... Arguments> auto Step(Function *, const char *function, Arguments... arguments)
{
    char thread[16] = "";
    pthread_getname_np(pthread_self(), thread, sizeof thread);
    // Calls from other threads are not counted, as the name is compared first. With last at 0
    // nothing is held, since the first step already counts as 1.
    if (strcmp(thread, "CFG_SAVE") == 0 && ++steps == last) {
        isWaiting = true;
        --messaging::process.busyWorkers; // else the board's clock would wait for it
        messaging::Wake();
        isWaiting.wait(true);
    }
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, function))(arguments...);
}

} // namespace

extern "C" {

int rename(const char *from, const char *to) noexcept
{
    return Step(rename, "rename", from, to);
}

int fsync(int file)
{
    return Step(fsync, "fsync", file);
}

// Whoever asks for what the save changes waits for its end, and nobody else is served then.
void PLT_WaitForWorkers(uint32_t library)
{
    HeldSave::Release();
    reinterpret_cast<decltype(&PLT_WaitForWorkers)>(dlsym(RTLD_NEXT, "PLT_WaitForWorkers"))(library);
}

} // extern "C"

HeldSave::HeldSave(unsigned step)
{
    steps = 0;
    last = step;
}

HeldSave::~HeldSave()
{
    Release();
}

unsigned HeldSave::Steps()
{
    return steps;
}

void HeldSave::Release()
{
    last = 0;
    if (!isWaiting)
        return;
    // Makes up for the decrement in Step, and does so before the thread wakes.
    ++messaging::process.busyWorkers;
    isWaiting = false;
    isWaiting.notify_all();
}
