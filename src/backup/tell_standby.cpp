/*
 * Starts backup events for the rest of the component and settles what becomes of the handle and of
 * a request that waits. The starting functions all go through Start; StartFor also notes the
 * transaction in the request, and PassOn decides who frees the handle. A request without a handle
 * of its own is known by its key, carried in the pointer value itself, so one that has gone is
 * simply not found instead of being reached through a stale address.
 */
#include "backup/tell_standby.h"

#include <bit>
#include <utility>

#include "frame/list.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"

namespace
{

uint32_t Start(CFG_BAK_EVT enEvent, void *pvHandle, uint16_t usSessionId, uint32_t &uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    uiTransId = CFG_TRANS_NONE;
    const uint32_t uiRet = CFG_ExecBackupNew(usSessionId, enEvent, pvHandle, PatienceOf(enEvent), &uiTransId, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Note("BackupEvent", enEvent);
    return Fail(uiRet, "ExecBackupNew");
}

uint32_t StartFor(CFG_BAK_EVT enEvent, void *pvHandle, CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransId;
    // Cleared before the call, because the notify may run inside it and must not meet an old
    // number.
    stRequest.uiBakTransId = CFG_TRANS_NONE;
    const uint32_t uiRet = Start(enEvent, pvHandle, stRequest.usSessionId, uiTransId, pstLocal);
    if (uiTransId != CFG_TRANS_NONE) // else the notify has run, and the request may be gone
        stRequest.uiBakTransId = uiTransId;
    return uiRet;
}

// Unless the event was refused, its notify frees the handle or has done so.
uint32_t PassOn(Block<void> &pvHandle, uint32_t uiRet)
{
    // After a refusal the block keeps the handle and frees it when the caller's parameter ends;
    // otherwise it lets go, so that the handle is not freed twice.
    if (!CFG_IsBackupRefused(uiRet))
        (void)pvHandle.release();
    return uiRet;
}

} // namespace

CFG_REQUEST_KEY RequestKey(const CFG_WAIT_MSG_BUF &stRequest)
{
    return {stRequest.stWaitPara.usQueueID, stRequest.usSessionId, stRequest.uiTransNo};
}

CFG_WAIT_MSG_BUF *FindWaitingRequest(CFG_REQUEST_KEY stKey, CFG_LOCAL_DATA *pstLocal)
{
    // The queue number comes from the key and indexes an array below, so it is checked first.
    if (CFG_CheckValidQueue(stKey.usQueueId, pstLocal))
        return nullptr;
    // The last one: a commit in one stage begins while the edit whose number it has is still queued.
    CFG_WAIT_MSG_BUF *pstRequest = nullptr;
    for (CFG_WAIT_MSG_BUF &stQueued : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[stKey.usQueueId].stMsgList))
        if (stQueued.usSessionId == stKey.usSessionId && stQueued.uiTransNo == stKey.uiTransNo)
            pstRequest = &stQueued;
    return pstRequest;
}

CFG_WAIT_MSG_BUF *FindWaitingRequest(void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The pointer is never followed, only read back as a key. The cast compiles only while the key
    // has exactly the size of a pointer.
    return FindWaitingRequest(std::bit_cast<CFG_REQUEST_KEY>(pvHandle), pstLocal);
}

uint32_t TellStandby(CFG_BAK_EVT enEvent, const void *pvHandle, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    uint32_t uiTransId;
    const uint32_t uiRet = Start(enEvent, const_cast<void *>(pvHandle), usSessionId, uiTransId, pstLocal);
    // Nobody will wait for the answer, so a transaction that is still there is given up at once.
    if (uiTransId != CFG_TRANS_NONE)
        CFG_PrimaryDestroyBackupTrans(uiTransId, pstLocal);
    return uiRet;
}

uint32_t HandToStandby(CFG_BAK_EVT enEvent, Block<void> pvHandle, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    uint32_t uiTransId;
    return PassOn(pvHandle, Start(enEvent, pvHandle.get(), usSessionId, uiTransId, pstLocal));
}

uint32_t AskStandby(CFG_BAK_EVT enEvent, Block<void> pvHandle, CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal)
{
    return PassOn(pvHandle, StartFor(enEvent, pvHandle.get(), stRequest, pstLocal));
}

uint32_t AskStandby(CFG_BAK_EVT enEvent, CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal)
{
    return StartFor(enEvent, std::bit_cast<void *>(RequestKey(stRequest)), stRequest, pstLocal);
}

bool GoOnWithoutStandby(CFG_WAIT_MSG_BUF &stRequest, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(stRequest.uiBakTransId, pstLocal);
    if (!pstTrans)
        return false;
    // The notify may give the request more to wait for.
    Report(CFG_AdjustMsgTimeout(&stRequest, CFG_BAK_MIN_TIMEOUT, pstLocal), "AdjustMsgTimeout");
    // Cleared before the notify, which may give the request a new transaction; afterwards the
    // request may no longer exist.
    stRequest.uiBakTransId = CFG_TRANS_NONE;
    NotifyAhead(*pstTrans, pstLocal);
    return true;
}
