// Questions to the policies that several rooms ask. Those about each commit stand beside the record.
#pragma once
#include "frame/state/local_data.h"
#include "frame/state/vs_handle.h"

// A management station runs the device. Each commit starts a save, whatever the next start uses; agents of machines
// don't wait for a rollback, and see labelled checkpoints only; a start that took text for a wanted database is an
// alarm, and one that was asked to roll back resets the board.
inline bool IsRunByMachines(const CFG_CONFIG_POLICY_REC &stPolicy)
{
    return stPolicy.ucMode == 3;
}

// Commits, rollbacks and restores leave checkpoints behind.
inline bool KeepsCheckpoints(const CFG_CONFIG_POLICY_REC &stPolicy)
{
    return stPolicy.ucCkpSavePolicy != 1 && stPolicy.ucCkpSavePolicy != CFG_CKP_POLICY_NONE;
}

// The virtual system has a place for checkpoints, also where the board itself makes no new ones.
inline bool HasPlaceForCheckpoints(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetVsSaveCkpSw(uiVrID, pstLocal) == 1 && pstLocal->stPolicy.ucCkpSavePolicy != CFG_CKP_POLICY_NONE;
}
