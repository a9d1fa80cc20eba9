// What dynamic-data distribution keeps for the whole component: a member of its local data.
#pragma once
#include "cfg.h"
#include "rdm/registry.h"

struct CFG_RDM_LOCAL {
    // Written by environment.
    uint32_t uiDbId; // of "ddb"; CFG_DB_NONE: not open

    // Written by registry.
    RDM_REGISTRY stGenStatus;
    RDM_REGISTRY stCumStatus;
    RDM_REGISTRY stGenData;
    RDM_REGISTRY stCumData;
};
