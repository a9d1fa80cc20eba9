// What the backup framework keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_BACKUP_LOCAL {
    uint32_t uiSpare;
};
