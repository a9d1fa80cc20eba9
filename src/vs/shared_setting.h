// Settings for the files, servers, checkpoints and locks of one system. A virtual system that shares those of the board
// has none of its own: what is configured for it has no effect, or it would take the place of the board's.
#pragma once
#include <span>

#include "cfg.h"

// record: of a class of the component's own, as applications see it.
bool IsForSharingVs(uint32_t uiClassId, std::span<const uint8_t> record, CFG_LOCAL_DATA *pstLocal);

// What comes of a change to such a setting. A user hears that he can't have it; whatever brings back what was there
// before, like a rollback or a start, is not held up by it.
uint32_t ResultForSharingVs(uint16_t usSessionId, uint16_t usOpCode);
