// For partners in the component's process that have to follow, without a message to them, what the
// component does to the databases: on the standby board. One function at a time each; null ends the watch.
#pragma once

// Called, on the thread that did it, when a candidate was merged, a database was dropped, as one is that
// is replaced, or the copy of the other board's data has ended. The store may be locked: it only notes it.
void PLT_StoreWatch(void (*pfnChanged)(void *pvCtx), void *pvCtx);
// Called when such a copy has ended, before the other board counts on it.
void PLT_CopyWatch(void (*pfnEnded)(void *pvCtx), void *pvCtx);

namespace database
{
void TellOfChange();
void TellOfCopy();
} // namespace database
