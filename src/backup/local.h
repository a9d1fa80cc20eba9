// What the backup framework keeps for the whole component: a member of its local data.
#pragma once
#include "backup/request_key.h"
#include "backup/standby/no_room.h"
#include "backup/standby/received_file.h"
#include "backup/type/depository_type.h"

struct CFG_BACKUP_LOCAL {
    // Written by event/commit_event.
    CFG_REQUEST_KEY stMissedCommit; // the last one that is in force here, and has failed on the standby alone

    // Written by exception_policy.
    bool bNoticeDue; // the standby is to be filled anew, and there was no memory to tell it

    // Written by standby/received_file.
    CFG_RECEIVED_FILE stReceivedFile;

    // Written by standby/no_room.
    CFG_NO_ROOM stNoRoom;

    // Written by type/checkpoint_info_type.
    uint32_t uiCkpFailedPoint; // highest checkpoint whose rows could not be restored; 0 none
    void *pvCkpFirstPart;      // first part of a checkpoint row that goes on in the next chunk, or null

    // Written by type/depository_type.
    CFG_SYC_OBJ_CB *pstSycObj; // null unless another component hangs one here: this one never makes it

    // Written by standby/standby_effect.
    uint8_t ucGlobalAtomDone; // standby: changes of the model came with a batch and are not taken again
};
