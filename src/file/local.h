// What configuration files, save and startup keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_FILE_LOCAL {
    uint32_t uiSpare;
};
