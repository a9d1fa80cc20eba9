#include "restore/domain.h"

#include "checkpoint/rollback/rollback_query.h"
#include "file/operation/operation_row.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/server/backup_server.h"
#include "file/server/periodic_backup.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/description.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t NO_EVENT = 0xFFFFFFFF;
constexpr uint32_t NOT_RESET = 1;
constexpr uint16_t MAX_STARTUP_FILES = 4096;
constexpr uint16_t MAX_CHECKPOINTS = 50;
constexpr uint16_t LAST_RESERVED_SESSION = 32;

// A domain's queues, in the order in which they are allocated. A virtual system with its own
// configuration has the first ones only.
struct Queue {
    uint16_t CFG_VR_CTRL_CB::*pusId;
    const char *szItem;
    bool bOfVs;
};
constexpr Queue QUEUES[] = {
    {&CFG_VR_CTRL_CB::MsgExQID, "EXCLUDEAllocQueue", true},
    {&CFG_VR_CTRL_CB::WaitQID, "WAITAllocQueue", false},
    {&CFG_VR_CTRL_CB::HaQID, "HAAllocQueue", false},
    {&CFG_VR_CTRL_CB::AppQID, "APPAllocQueue", false},
    {&CFG_VR_CTRL_CB::SsnExQID, "EXCLUDEAllocQueue", false},
    {&CFG_VR_CTRL_CB::CmtQID, "COMMITAllocQueue", false},
    {&CFG_VR_CTRL_CB::MsgShQID, "SHAREAllocQueue", true},
    {&CFG_VR_CTRL_CB::EditQID, "PIPEAllocQueue", true},
    {&CFG_VR_CTRL_CB::TmpltQID, "PIPEAllocQueue", true},
    {&CFG_VR_CTRL_CB::InnerActQID, "INNERACTIONAllocQueue", true},
};

void DestroyQueues(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    for (const Queue &stQueue : QUEUES)
        CFG_DestoryQueue(pstLocal, stVrCb.*stQueue.pusId);
}

uint32_t AllocQueues(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const bool bLogicalSystem = stVrCb.uiVrID == 0;
    if (!bLogicalSystem && stVrCb.uiVsMode != CFG_VS_MODE_DETACHED)
        return CFG_OK;
    for (const Queue &stQueue : QUEUES)
        if (bLogicalSystem || stQueue.bOfVs)
            if (uint32_t uiRet = CFG_AllocQueue(pstLocal, &(stVrCb.*stQueue.pusId)))
                return Fail(uiRet, stQueue.szItem);
    return CFG_OK;
}

void FillFileOperations(CFG_VR_CTRL_CB &stVrCb)
{
    CFG_QVCM_CB &stQvcm = stVrCb.stQvcm;
    stQvcm.uiLrID = stVrCb.uiLrID;
    stQvcm.uiVrID = stVrCb.uiVrID;
    stQvcm.ucOption1 = 1;
    stQvcm.ucAgeTime = CFG_QVCM_DEFAULT_AGE;
    stQvcm.ucMaxResult = CFG_QVCM_DEFAULT_RESULTS;
    stQvcm.uiSubTransId = CFG_QVCM_TRANS_NONE;
    stQvcm.uiNextResult = 1;
    stQvcm.usAppSessionId = CFG_SESSION_NONE;
    stQvcm.uiAppTransId = CFG_QVCM_TRANS_NONE;
    PLT_ListInit(&stQvcm.stResultList);
}

void FillAutomaticSave(CFG_VR_CTRL_CB &stVrCb)
{
    CFG_AUTOSAVE_CB &stSave = stVrCb.stAutoSave;
    stSave.uiLrID = stVrCb.uiLrID;
    stSave.uiVrID = stVrCb.uiVrID;
    CFG_AutoSaveDefault(&stSave);
    stSave.TransId = stSave.uiSentSave = CFG_AUTOSAVE_TRANS_NONE;
    stSave.bFinished = 1;
    stSave.stLocalBackup.FileNum = 5;
    stSave.stLocalBackup.pstAutoSave = &stSave;
    PLT_ListInit(&stSave.stLocalBackup.stFileList);
}

void FillLocks(CFG_VR_CTRL_CB &stVrCb)
{
    stVrCb.stCfgLock.usLockRDBSsnID = CFG_SESSION_NONE;
    stVrCb.stCfgLock.usUserLockTimeLen = 0xFFFF;
    stVrCb.stCfgLock.stActionUserLockInfo.lockSsnID = CFG_SESSION_NONE;
    PLT_ListInit(&stVrCb.stCfgLock.stLockList);
    stVrCb.stStartupLock.usLockStartSsnID = stVrCb.stStartupLock.usOperSsnID = CFG_SESSION_NONE;
    stVrCb.stStartupLock.uiOperation = CFG_STARTUP_OPER_NONE;
}

void Fill(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    stVrCb.VsCreateEvt = stVrCb.VsStartEvt = NO_EVENT;
    CFG_MakeDomainMagicID(stVrCb.uiLrID, static_cast<uint16_t>(stVrCb.uiVrID), &stVrCb.MagicID, pstLocal);
    stVrCb.VsLastTrapConfigID = 1;
    stVrCb.VsRestoreSession = CFG_SESSION_NONE;
    stVrCb.MaxNumStp = MAX_STARTUP_FILES;
    stVrCb.MaxNumCkp = MAX_CHECKPOINTS;
    for (const Queue &stQueue : QUEUES)
        stVrCb.*stQueue.pusId = CFG_QUEUE_NONE;
    for (DLL_LIST *pstList :
         {&stVrCb.stSyncTransList, &stVrCb.stSyncAtomList, &stVrCb.stInnerActDbgList, &stVrCb.stCfgChgTimeList})
        PLT_ListInit(pstList);
    FillLocks(stVrCb);
    FillFileOperations(stVrCb);
    FillAutomaticSave(stVrCb);
}

// The requests of one session that wait in the queue are dropped without an answer.
void DropRequests(CFG_MSG_QUEUE &stQueue, const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(stQueue.stMsgList))
        if (stContext.usSessionId == stSession.usSsnId && stContext.uiVrId == stSession.uiVrId)
            CFG_DestoryMsgContext(&stQueue, &stContext, pstLocal);
}

} // namespace

uint32_t CFG_RestoreVRCB(CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiVsMode)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVRCB");
    if (CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal))
        return CFG_OK;
    Block<CFG_VR_CTRL_CB> pstVrCb(NewBlock<CFG_VR_CTRL_CB>(pstLocal));
    if (!pstVrCb || !DEP_VsCommCBInsert(uiLrID, uiVrID, pstLocal))
        return Fail(CFG_ERR_MALLOC_FAILED, "VrCtrlCB");
    DEP_VsStateSet(uiLrID, uiVrID, 0);
    DEP_VsResetStateSet(uiLrID, uiVrID, NOT_RESET);

    pstVrCb->uiLrID = uiLrID;
    pstVrCb->uiVrID = uiVrID;
    pstVrCb->uiVsMode = uiVsMode;
    Fill(*pstVrCb, pstLocal);
    CFG_InitWaitQueueHashTable(pstVrCb.get());
    if (uint32_t uiRet = AllocQueues(*pstVrCb, pstLocal)) {
        DestroyQueues(*pstVrCb, pstLocal);
        CFG_DestoryWaitQueueHashTable(pstVrCb.get());
        return uiRet;
    }
    PLT_ListAddTail(&pstLocal->stVrList, &pstVrCb.release()->stNode);
    CFG_BackupServerInit(uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteVRCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteVRCB");
    if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal)) {
        PLT_ListRemove(&pstLocal->stVrList, &pstVrCb->stNode);
        CFG_DestroyVrCB(pstVrCb, pstLocal);
        FreeBlock(pstVrCb);
    }
    return CFG_OK;
}

uint32_t CFG_DestoryAllVrCB(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestoryAllVrCB");
    while (CFG_VR_CTRL_CB *pstVrCb = ListHead<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        CFG_DeleteVRCB(pstVrCb->uiLrID, pstVrCb->uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DestroyVrCB(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestroyVrCB");
    CFG_VsCDBDesturct(pstVrCb, pstLocal);
    CFG_DeleteVrMsgFromLRQueue(pstVrCb, pstLocal);
    DestroyQueues(*pstVrCb, pstLocal);
    CFG_DeleteActionLockTimer(&pstVrCb->stCfgLock, pstLocal);
    CFG_DestroyLock(pstVrCb, pstLocal);
    CFG_DestorySyncList(pstVrCb, pstLocal);
    CFG_DestorySyncAtomList(pstVrCb, pstLocal);
    CFG_DestoryInnerActMsgDebugList(pstVrCb, pstLocal);
    CFG_DestoryCfgChgInfoTimeList(pstVrCb, pstLocal);
    CFG_QVCM_DestroyCB(&pstVrCb->stQvcm, pstLocal);
    CFG_DestroyAutoSaveCB(&pstVrCb->stAutoSave, pstLocal);
    CFG_InitBackupServerCB(&pstVrCb->stCycleBackup, pstLocal);
    DEP_VsCommCBDelete(pstVrCb->uiLrID, pstVrCb->uiVrID);
    return CFG_DestoryWaitQueueHashTable(pstVrCb);
}

void RenewQueues(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    DestroyQueues(stVrCb, pstLocal);
    for (const Queue &stQueue : QUEUES)
        CFG_ReinitQueueOnPromPrimary(pstLocal, stVrCb.*stQueue.pusId);
}

uint32_t CFG_DestorySyncList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *)
{
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestorySyncList");
    DLL_FreeAll(&pstVrCb->stSyncTransList, nullptr);
    return CFG_OK;
}

uint32_t CFG_DestorySyncAtomList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *)
{
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "SyncAtomList");
    for (CFG_SYNC_ATOM_NODE &stAtom : ListOf<CFG_SYNC_ATOM_NODE>(pstVrCb->stSyncAtomList))
        FreeBlock(stAtom.pvAtom);
    DLL_FreeAll(&pstVrCb->stSyncAtomList, nullptr);
    return CFG_OK;
}

uint32_t CFG_DeleteVrMsgFromLRQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteVrMsg");
    uint16_t usQueueId = pstVrCb->AppQID; // the logical system's own block may have left the list
    if (pstVrCb->uiVrID != 0)
        if (uint32_t uiRet = CFG_GetAppQueueID(pstVrCb->uiLrID, 0, pstLocal, &usQueueId))
            return Fail(uiRet, "GetAppQueueID");
    if (usQueueId >= pstLocal->QueueNum || pstLocal->pstWaitQueue[usQueueId].usQueueID != usQueueId)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    CFG_MSG_QUEUE &stQueue = pstLocal->pstWaitQueue[usQueueId];
    uint32_t uiRet = CFG_OK;
    for (uint16_t usNext = 0; CFG_SESSION_CB *pstSession = DEP_GetMinSessionByCond(usNext);) {
        const uint16_t usSessionId = pstSession->usSsnId;
        if (usSessionId > LAST_RESERVED_SESSION)
            break;
        if (pstSession->uiVrId == pstVrCb->uiVrID) {
            DropRequests(stQueue, *pstSession, pstLocal);
            uiRet = ReturnReservedSession(usSessionId, pstLocal);
        }
        usNext = static_cast<uint16_t>(usSessionId + 1);
    }
    return uiRet;
}
