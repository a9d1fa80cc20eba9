// What sessions, transactions and locks keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_SESSION_LOCAL {
    uint32_t uiSpare;
};
