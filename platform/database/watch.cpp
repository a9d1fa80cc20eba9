#include "platform/database/watch.h"

#include <mutex>

namespace
{

std::mutex watchLock;
void (*changed)(void *);
void *context;

} // namespace

void PLT_StoreWatch(void (*pfnChanged)(void *pvCtx), void *pvCtx)
{
    std::lock_guard guard(watchLock);
    changed = pfnChanged;
    context = pvCtx;
}

void database::TellWatcher()
{
    std::lock_guard guard(watchLock);
    if (changed)
        changed(context);
}
