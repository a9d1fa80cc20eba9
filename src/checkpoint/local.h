// What checkpoints and rollback keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_CHECKPOINT_LOCAL {
    uint32_t uiSpare;
};
