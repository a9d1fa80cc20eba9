// What editing and commit keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_COMMIT_LOCAL {
    uint32_t uiSpare;
};
