// Locks by which somebody keeps the saves of a domain out, as if one ran. They may overlap.
#pragma once
#include "cfg.h"

// A session ends, and with it its locks that have no time of their own.
void EndSaveLocksOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void EndSaveLocks(CFG_LOCAL_DATA *pstLocal); // the component ends
