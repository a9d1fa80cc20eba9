/*
 * Sets a backup control block to its starting values and, at the end, stops the timer of the batch
 * backup. The block belongs to the caller: it is neither allocated nor released here.
 */
#include "ha/batch_end.h"

#include "backup/transaction.h"
#include "frame/failure.h"
#include "frame/named_timer.h"

namespace
{

constexpr uint8_t START_PRIORITY = 3;

} // namespace

uint32_t CFG_InitBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackupCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitBackupCB");
    // Both messages print the states that the block still holds, so they have to stand in front of
    // the assignments that overwrite them.
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_INVALID,
              pstBackupCb->HaState, __FILE__, __func__, __LINE__);
    CFG_DEBUG("Update batch backup state to %u form %u, File: %s, FUNC: %s, Line: %u\r\n", CFG_BATCH_END,
              pstBackupCb->BatchState, __FILE__, __func__, __LINE__);
    pstBackupCb->PriorityNum = START_PRIORITY;
    pstBackupCb->HaState = CFG_HA_STATE_INVALID;
    pstBackupCb->IsSupportHA = 1;
    pstBackupCb->HaRole = CFG_HA_ROLE_INVALID;
    pstBackupCb->BatchState = CFG_BATCH_END;
    pstBackupCb->bNewPrimary = 0;
    pstBackupCb->uiBatchTransId = CFG_TRANS_NONE;
    CFG_InitBackupTransQueue(pstLocal);
    return CFG_OK;
}

uint32_t CFG_FreeBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackupCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "FreeBackupCB");
    // Only the timer is ended; the fields of the block keep their last values.
    CFG_StopBatchBakTimer(pstLocal);
    return CFG_OK;
}
