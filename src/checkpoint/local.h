// What checkpoints and rollbacks keep for the whole component: a member of its local data.
#pragma once
#include "checkpoint/control_block.h"
#include "frame/state/vs_handle.h"

struct CFG_CHECKPOINT_LOCAL {
    // Written by control_block; the blocks by whoever takes or ends a checkpoint.
    CFG_VS_HANDLES<CFG_VS_CKP_CB> stCkp;

    // Written by user_label, from the product's adaptation file.
    uint32_t uiMaxLabelNum; // for a virtual system

    // Written by automatic/ and the commit that it speaks of.
    uint32_t uiSwitchMark; // the checkpoint switch was touched: the next commit at once takes a checkpoint

    // Written by difference/.
    uint8_t ucOnePhaseWarning; // the next page of a difference warns of a commit without checkpoint
};
