// What checkpoints and rollbacks keep for the whole component: a member of its local data.
#pragma once
#include "checkpoint/control_block.h"
#include "frame/state/vs_handle.h"

struct CFG_CHECKPOINT_LOCAL {
    CFG_VS_HANDLES<CFG_VS_CKP_CB> stCkp;
    uint32_t uiMaxLabelNum;    // for a virtual system
    uint32_t uiSwitchMark;     // the checkpoint switch was touched: the next commit at once takes a checkpoint
    uint8_t ucOnePhaseWarning; // the next page of a difference warns of a commit without checkpoint
};
