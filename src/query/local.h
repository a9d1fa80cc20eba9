// What queries and application interfaces keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_QUERY_LOCAL {
    uint32_t uiSpare;
};
