/*
 * Keeps two independent slots, each a function and its context under a mutex of its own, and calls
 * what is set when told.
 */
#include "platform/database/watch.h"

#include <mutex>

namespace
{

class Watch
{
public:
    void Set(void (*function)(void *), void *context)
    {
        std::lock_guard guard(lock);
        called = function;
        with = context;
    }
    void Tell()
    {
        // Held during the call too: once Set returns, the former function no longer runs, but a
        // callback must not set its own watch.
        std::lock_guard guard(lock);
        if (called)
            called(with);
    }

private:
    std::mutex lock;
    void (*called)(void *) = nullptr;
    void *with = nullptr;
};

Watch changes, copies;

} // namespace

void PLT_StoreWatch(void (*pfnChanged)(void *pvCtx), void *pvCtx)
{
    changes.Set(pfnChanged, pvCtx);
}

void PLT_CopyWatch(void (*pfnEnded)(void *pvCtx), void *pvCtx)
{
    copies.Set(pfnEnded, pvCtx);
}

void database::TellOfChange()
{
    changes.Tell();
}

void database::TellOfCopy()
{
    changes.Tell();
    copies.Tell();
}
