// A standby with a full disk. It stays the standby: it still has the running configuration, and a batch
// would find no room either. What it could not store comes with a batch once there is room again.
#pragma once
#include "cfg.h"

struct CFG_NO_ROOM {
    uint32_t bHasMissed; // something did not reach the disk
    uint32_t uiFreeKb;   // at that time
};

void NoteNoRoom(CFG_LOCAL_DATA *pstLocal);
// At every long tick of the standby.
void RefillWhenThereIsRoom(CFG_LOCAL_DATA *pstLocal);
