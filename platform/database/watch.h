// For one partner in the component's process that has to follow what the component does to the
// databases without a message to it: on the standby board.
#pragma once

// Called, on the thread that did it, when a candidate was merged, a database was dropped, as one
// is that is replaced, or the copy of the other board's data has ended. The store may be locked: the function only notes it. Null ends the watch.
void PLT_StoreWatch(void (*pfnChanged)(void *pvCtx), void *pvCtx);

namespace database
{
void TellWatcher();
}
