/*
 * Restores one virtual system's configuration as a sub-transaction that has a borrowed session and
 * a lock. The start puts both into an environment, asks the command line for the replay and hangs
 * the environment on the control block; the end settles the result, asks for a checkpoint and
 * frees the environment. If the lock cannot be had for now, the request waits in a queue and comes
 * back as a message that starts again, or its timeout closes the restore as failed. While the
 * board itself starts, the end of one restore starts the next; otherwise the end reports that the
 * virtual system runs.
 */
#include "vs/config_restore.h"

#include <algorithm>

#include "backup/tell_standby.h"
#include "backup/type/vs_type.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/restore_checkpoint.h"
#include "debug/log_id.h"
#include "file/leftover.h"
#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "file/startup/integrity.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/buildrun_end.h"
#include "restore/restored_id.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "restore/startup_record.h"
#include "session/candidate.h"
#include "session/cli_gone.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"
#include "vs/system_start.h"

namespace
{

constexpr uint16_t SUB_TRANS_RESTORE = 9;
constexpr uint32_t RESTORE_MS = 50400000; // 14 hours, to wait for the lock and to replay
// One hour, for the checkpoint request to wait in its queue.
constexpr uint32_t CHECKPOINT_MS = 3600000;
constexpr uint8_t LOAN_KIND = 1;
constexpr uint32_t SESSION_NORMAL = 1, SESSION_RESERVED = 0x80000000;
constexpr uint32_t MIRROR_FIELDS = 9;
constexpr uint16_t OPER_UPDATE = 1;

// Builds a request whose one block carries the numbers of the logical and the virtual system;
// ReadDomain takes them out again. The result is null when no message could be made, and both
// callers have to test for that.
DMS_MSG *DomainMessage(uint8_t ucMsgType, uint16_t usBlock, const DomainId &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = NewOwnRequest(ucMsgType, 0, 1, sizeof(CFG_CFGI_BLOCK) + sizeof(stDomain), pstLocal);
    if (pstMsg)
        OwnBlocks(pstMsg).Add(usBlock, sizeof(stDomain), &stDomain, sizeof(stDomain));
    return pstMsg;
}

bool ReadDomain(const DMS_MSG *pstMsg, DomainId &stDomain)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // A block shorter than the two numbers is refused before the copy, which would otherwise read
    // beyond it. A longer block passes, and what follows the numbers is ignored.
    if (!pstMsg || CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock || pstBlock->usLen < sizeof(stDomain))
        return false;
    memcpy(&stDomain, pstBlock + 1, sizeof(stDomain));
    return true;
}

// A path without a file name gives an empty string, because CFG_VsConfigRestoreOverProc returns at
// once on a null name and would leave the closing work undone.
const char *FileName(const char *szPath)
{
    const char *szName = CMF_GetFileNameFromPath(szPath);
    return szName ? szName : "";
}

// The board itself is starting, and its virtual systems are restored one after another.
bool IsSystemStart(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT;
}

// ---- The lock --------------------------------------------------------------------------------

uint32_t LockDomain(const DomainId &stDomain, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // With the policy at 1 the restore goes on without a lock, and CFG_OK is returned as if it
    // were held. A policy that cannot be read counts as off, so the lock is then taken.
    uint32_t uiNoLock = 0;
    if (CFG_GetCfgPolicyByType(&uiNoLock, CFG_POLICY_VS_RESTORE_NO_LOCK, pstLocal) == CFG_OK && uiNoLock == 1) {
        CFG_DEBUG("vs %u is restored without a lock", stDomain.uiVrID);
        return CFG_OK;
    }
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_VS_RESTORE, &stReq, pstLocal))
        return uiRet;
    stReq.IsTransLock = 1;
    stReq.Evt = CFG_ERR_IS_VS_RESTORE;
    return CFG_Lock(stDomain.uiLrID, stDomain.uiVrID, &stReq, pstLocal);
}

// Used at both ends of the loan: with the normal type once the session may be used, and with type
// 0 and an unknown agent just before it is returned.
void DressSession(uint16_t usSessionId, uint32_t uiType, uint16_t usAgentType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UpdateSessionType(usSessionId, uiType, pstLocal);
    CFG_UpdateSessionInfo(usSessionId, CFG_VS_RESTORE_USER, usAgentType, pstLocal);
    CFG_UpdateSessionType(usSessionId, SESSION_RESERVED, pstLocal);
}

// These results mean that something is in the way for the moment, so a later try may succeed and
// the request is worth queuing. CFG_VsConfigRestoreLock returns any other error at once.
bool MayWait(uint32_t uiRet)
{
    constexpr uint32_t BUSY[] = {CFG_ERR_SYSTEM_BUSY,     CFG_ERR_SYSTEM_LOCKED,  CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED,
                                 CFG_ERR_OTHER_USER_LOCK, CFG_ERR_IS_LOCK_CONFIG, CFG_ERR_IS_ON_BATCH_BACKUP};
    return std::find(std::begin(BUSY), std::end(BUSY), uiRet) != std::end(BUSY);
}

// The request comes back as a message when the logical system is free.
uint32_t Queue(const DomainId &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    // The queue is asked for with 0 as the virtual system, so that the request waits for the
    // logical system as a whole. QueueCheckpoint, by contrast, passes the virtual system's own
    // number.
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetExcludeQueueID(stDomain.uiLrID, 0, pstLocal, &usQueueId))
        return Fail(uiRet, "GetExcludeQueue");
    const Msg pstMsg(CFG_VsConfigRestoreRequset(stDomain.uiLrID, stDomain.uiVrID, pstLocal));
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "VsRestoreReq");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    return Report(CFG_Insert2Queue(pstMsg.get(), pstLocal, usQueueId, RESTORE_MS, &pstContext), "Insert2Queue");
}

// ---- The end ---------------------------------------------------------------------------------

void LogEnd(const char *szFile, uint32_t uiRet, uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", szFile, uiRet, uiVrID);
}

void StartRiskSave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Without memory no save is started, and the end of the restore is not disturbed by it.
    auto *pstPara = NewBlock<CFG_RISK_SAVE_PARA>(pstLocal);
    if (!pstPara)
        return;
    pstPara->uiVrID = uiVrID;
    CFG_CycleStartRiskAutoSaveForVsCurStartupFile(pstPara, nullptr, CFG_OK, pstLocal);
}

// CFG_ERR_LRVR_NO_VS_NEED_RESTORE is the answer that no virtual system is left to restore, and it
// alone closes this phase of the board's start. After any other result the phase stays open.
void RestoreNextVs(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_VsRestoreOnLsStart(uiLrID, pstLocal) != CFG_ERR_LRVR_NO_VS_NEED_RESTORE)
        return;
    CFG_DEBUG("There no vs need to do buildrun restore. Ls buildrun over!!\r\n");
    CFG_AllVsAndLsBuildrunRestoreOver(uiLrID, pstLocal);
}

// What the database says of a virtual system.
struct VsRecords {
    // Both records belong to this object once they are read. If the second lookup fails, the first
    // record is still released along with the object.
    Block<CMF_VS_CONTAINER> pstContainer;
    Block<CFG_VS_MIRROR_REC> pstMirror;

    // Both lookups need the database number, so that comes first. Runs follows both pointers
    // without a test and may therefore be called only after this has returned CFG_OK.
    uint32_t Read(const DomainId &stDomain, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
    {
        uint32_t uiRdbId = CFG_DB_NONE;
        if (uint32_t uiRet = CFG_GetRDBID(stDomain.uiLrID, stDomain.uiVrID, &uiRdbId, pstLocal))
            return Fail(uiRet, "GetRDBID");
        CMF_VS_CONTAINER *pstFound = nullptr;
        if (uint32_t uiRet = CMF_GetVsContainerByVrId(uiDbId, uiRdbId, stDomain.uiVrID, &pstFound))
            return Fail(uiRet, "GetVsContainer");
        pstContainer.reset(pstFound);
        CFG_DEBUG("CFG_VsConfigRestoreOverNotify : enVsStatus %u ", pstContainer->uiStatus);
        void *pvMirror = nullptr;
        if (uint32_t uiRet = PLT_GetVsMirror(uiDbId, uiRdbId, stDomain.uiVrID, &pvMirror))
            return Fail(uiRet, "GetVsMirror");
        pstMirror.reset(static_cast<CFG_VS_MIRROR_REC *>(pvMirror));
        return CFG_OK;
    }
    // Restoring counts as running, since CFG_VsConfigRestoreOverNotify asks this before it reports
    // the change to running. A record that still says restoring would otherwise make it mark a
    // virtual system just restored as stopped.
    bool Runs() const
    {
        return pstContainer->uiStatus == CFG_VS_RUNNING || pstContainer->uiStatus == CFG_VS_RESTORING ||
               pstMirror->uiState == CFG_VS_RESTORING;
    }
};

// The steps build on each other: the commit identifier gives the file name, and the request
// carries that name. A failure of any step is returned, upon which CFG_VsSaveRestoreCkp deletes
// the session made for the checkpoint.
uint32_t QueueCheckpoint(uint16_t usSessionId, const DomainId &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiCommitId = 0, uiTransNo = 0;
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetExcludeQueueID(stDomain.uiLrID, stDomain.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetExcludeQueue");
    if (uint32_t uiRet = CFG_AllocNewCommitId(stDomain.uiVrID, &uiCommitId, pstLocal))
        return Fail(uiRet, "AllocCommitId");
    if (uint32_t uiRet = CFG_GetCkpFileName(uiCommitId, szName, sizeof(szName)))
        return Fail(uiRet, "GetCkpFileName");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    const Msg pstMsg(CFG_CreateSaveCkpReq(usSessionId, uiTransNo, szName, pstLocal));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveCkpReq");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    return Report(CFG_Insert2Queue(pstMsg.get(), pstLocal, usQueueId, CHECKPOINT_MS, &pstContext), "Insert2Queue");
}

} // namespace

// ---- Start -----------------------------------------------------------------------------------

uint32_t CFG_VsConfigRestoreTransStart(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestoreStart");
    const uint32_t uiLrID = pstVrCb->uiLrID, uiVrID = pstVrCb->uiVrID;
    // Set ahead of the lock, because the request may be queued there, and CFG_VsRestoreMsgProc
    // turns away a queued request whose virtual system is not in this state.
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RESTORING);
    TraceReset(uiVrID, CFG_VS_RESET_STEP_RESTORE);
    CFG_DEBUG("CFG_VsConfigRestoreTransStart OK for LsID: %u, VsID: %u, VsStartup: %s\r\n", uiLrID, uiVrID,
              pstVrCb->VsMMBFirstStartupFile);
    CFG_VS_RESTORE_ENV *pstEnv = nullptr;
    uint32_t uiRet = CFG_VsConfigRestoreEnvConstruct(pstVrCb, &pstEnv, pstLocal);
    // CFG_VsConfigRestoreLock returns busy once it has queued the request, so the start counts as
    // good. Were busy passed on, CFG_VsRestoreMsgProc would set the virtual system to stopped, and
    // the request just queued would be refused when it came back.
    if (uiRet == CFG_ERR_SYSTEM_BUSY) {
        Note("VsEnvCon", uiRet); // the request waits for its turn
        return CFG_OK;
    }
    // Nothing has to be undone here: CFG_VsConfigRestoreEnvConstruct gives back session and lock
    // itself when it fails.
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "vs %u restore wrong", uiVrID);
        return uiRet;
    }
    uint32_t uiTransNo = 0;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    // Without a transaction number no context is made. Either failure ends in the same branch
    // below, which releases the environment and with it the session and the lock.
    if (uiRet == CFG_OK)
        uiRet = CFG_CreateSubTransMsgContext(nullptr, SUB_TRANS_RESTORE, uiTransNo, RESTORE_MS, &pstSub, pstLocal);
    if (uiRet) {
        CFG_VsConfigRestoreEnvDestruct(pstEnv, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "vs %u restore wrong for create sub trans", uiVrID);
        return Fail(uiRet, "CreateSubTrans");
    }
    uiRet = CFG_SendBuildRestoreReq2Cli(pstEnv->uiCliPid, uiLrID, uiVrID, CFG_BUILDRUN_DOMAIN, pstLocal);
    // The context has been given neither the environment nor the end handler yet, so destroying it
    // does not lead to CFG_VsConfigRestoreTransEnd with an environment that is already freed. Keep
    // those two assignments behind this point.
    if (uiRet) {
        CFG_VsConfigRestoreEnvDestruct(pstEnv, pstLocal);
        CFG_DestroySubTransMsgContext(pstSub, uiRet, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "vs %u restore wrong for send cli req", uiVrID);
        return Fail(uiRet, "SendBuildRestore");
    }
    // It opens no session of its own, by which its loss would be noticed.
    if (!CFG_SearchPartnerNode(pstEnv->uiCliPid, nullptr, pstLocal))
        Report(CFG_SubscribeCLIStatus(pstEnv->uiCliPid, pstLocal), "SubscribeCLI");
    // The flag starts afresh for this restore. CFG_VsSetLoginRiskTipsFlg reads it at the end, and
    // a value left from earlier would be charged to this virtual system.
    SYSDT_ReSetHavePlainTextFlag();
    // From here the environment belongs to the running restore, and CFG_VsConfigRestoreTransEnd
    // frees it. The pointer in the control block also marks the restore as under way:
    // CFG_VsRestoreMsgProc refuses another start while it is set.
    pstSub->pvPrivate = pstVrCb->pstRestoreEnv = pstEnv;
    pstSub->pfnEnd = CFG_VsConfigRestoreTransEnd;
    CFG_DEBUG(
        "SubTrans Create: CFG_VsConfigRestoreTransStart OK for TransId: %u, LsID: %u, VsID: %u, VsStartup: %s\r\n",
        uiTransNo, uiLrID, uiVrID, pstVrCb->VsMMBFirstStartupFile);
    return CFG_OK;
}

// On success the caller owns the environment together with the session and the lock, and gives up
// all of them through CFG_VsConfigRestoreEnvDestruct. On failure nothing is kept.
// CFG_ERR_SYSTEM_BUSY from the lock is passed through, because the start has to tell waiting from
// failing.
uint32_t CFG_VsConfigRestoreEnvConstruct(CFG_VR_CTRL_CB *pstVrCb, CFG_VS_RESTORE_ENV **ppstEnv,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !ppstEnv || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestoreEnv");
    *ppstEnv = nullptr;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_VsConfigRestoreLock(pstVrCb->uiLrID, pstVrCb->uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "VsRestoreLock");
    auto *pstEnv = NewBlock<CFG_VS_RESTORE_ENV>(pstLocal);
    if (!pstEnv) {
        CFG_VsConfigRestoreUnLock(pstVrCb->uiLrID, pstVrCb->uiVrID, usSessionId, pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "VsRestoreEnv");
    }
    pstEnv->uiVrID = pstVrCb->uiVrID;
    pstEnv->uiLrID = pstVrCb->uiLrID;
    pstEnv->uiCliPid = pstLocal->CliPid;
    pstEnv->usSessionId = pstVrCb->VsRestoreSession = usSessionId;
    *ppstEnv = pstEnv;
    return CFG_OK;
}

void CFG_VsConfigRestoreEnvDestruct(CFG_VS_RESTORE_ENV *pstEnv, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstEnv)
        return;
    // The extra sessions count only if ucSessionUsed is set. Their number is capped at the size of
    // the array, so a larger count cannot lead the loop past its end.
    const size_t ulNum =
        pstEnv->ucSessionUsed ? std::min<size_t>(pstEnv->ucExtraNum, std::size(pstEnv->ausExtraSession)) : 0;
    for (size_t n = 0; n < ulNum; ++n) {
        CFG_DeleteUserSession(pstEnv->ausExtraSession[n], pstLocal);
        CFG_BackupSessionDeletion(pstEnv->ausExtraSession[n], "VsRestoreDelSession.", pstLocal);
    }
    CFG_VsConfigRestoreUnLock(pstEnv->uiLrID, pstEnv->uiVrID, pstEnv->usSessionId, pstLocal);
    FreeBlock(pstEnv);
}

// Null also while a request still waits in the queue, as the pointer is set at the end of a
// successful start.
CFG_VS_RESTORE_ENV *CFG_VsConfigRestoreEnvGetByVsCB(const CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *)
{
    return pstVrCb ? pstVrCb->pstRestoreEnv : nullptr;
}

// CFG_OK comes with a session in *pusSessionId; CFG_ERR_SYSTEM_BUSY says that the request has been
// queued. For example, CFG_ERR_OTHER_USER_LOCK from the lock returns the session, passes MayWait,
// queues the request and leaves here as CFG_ERR_SYSTEM_BUSY. An error that is not worth waiting
// for is returned unchanged.
uint32_t CFG_VsConfigRestoreLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pusSessionId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestoreLock");
    *pusSessionId = CFG_SESSION_NONE;
    const DomainId stDomain{uiLrID, uiVrID};
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiRet = CFG_AllocSysResvSessionID(LOAN_KIND, uiLrID, uiVrID, pstLocal->uiConfigID,
                                               CFG_PARALLEL_FACTOR_NONE, &usSessionId, pstLocal);
    if (uiRet == CFG_OK) {
        // A session that got no lock goes back at once instead of being held through the wait. The
        // queued request borrows another when its turn comes.
        uiRet = LockDomain(stDomain, usSessionId, pstLocal);
        if (uiRet)
            ReturnReservedSession(usSessionId, pstLocal);
    }
    if (uiRet == CFG_OK) {
        CFG_DEBUG("CFG_VsConfigRestoreLock OK for LsID: %u, VsID: %u, SessionID: %u\r\n", uiLrID, uiVrID, usSessionId);
        DressSession(usSessionId, SESSION_NORMAL, 0, pstLocal);
        // Has its counterpart in CFG_VsConfigRestoreUnLock, which calls CFG_CreateCDB2Session
        // under the same condition before the session goes back.
        if (IsSystemStart(pstLocal))
            DropCandidate(usSessionId, pstLocal);
        *pusSessionId = usSessionId;
        return CFG_OK;
    }
    if (!MayWait(uiRet))
        return uiRet;
    // If queuing fails, its error is returned in place of busy, since no message will come back to
    // try again and the caller must treat the start as failed.
    if (uint32_t uiQueue = Queue(stDomain, pstLocal))
        return uiQueue;
    CFG_DEBUG("CFG_VsConfigRestoreLock on system busy for LsID: %u, VsID: %u, SysResult = 0x%08x\r\n", uiLrID, uiVrID,
              uiRet);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED)
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
    else
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
    Note("VsResorLockFail", uiRet);
    return CFG_ERR_SYSTEM_BUSY;
}

// A failed unlock does not stop the rest, because the session is on loan and has to be returned in
// any case. The result is that of the return, not of the unlock.
uint32_t CFG_VsConfigRestoreUnLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal), "UnLock");
    DressSession(usSessionId, 0, CFG_AGENT_UNKNOWN, pstLocal);
    if (IsSystemStart(pstLocal))
        CFG_CreateCDB2Session(usSessionId, pstLocal);
    const uint32_t uiRet = ReturnReservedSession(usSessionId, pstLocal);
    CFG_DEBUG("CFG_VsConfigRestoreUnLock OK for LsID: %u, VsID: %u, SessionID: %u\r\n", uiLrID, uiVrID, usSessionId);
    return uiRet;
}

// ---- A request that waits --------------------------------------------------------------------

DMS_MSG *CFG_VsConfigRestoreRequset(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = DomainMessage(CFG_CFGI_VS_RESTORE, CFG_BLOCK_VS_RESTORE, {uiLrID, uiVrID}, pstLocal);
    // The request is addressed to this component itself, so that it comes back here from the queue
    // and reaches CFG_VsRestoreMsgProc.
    if (pstMsg)
        CFG_CommMsgRecvIdSet(pstMsg, pstLocal->ThisCid);
    return pstMsg;
}

uint32_t CFG_VsRestoreMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestoreMsg");
    const uint32_t uiSender = CfgiHead(pstMsg)->uiSenderId;
    CFG_DEBUG("Receive an vs restore msg from 0x%x", uiSender);
    DomainId stDomain{};
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_ORG_REQ || !ReadDomain(pstMsg, stDomain)) {
        CFG_DEBUG("Receive an invalid vs restore msg from 0x%x", uiSender);
        return CFG_ERR_PARA_INVALID;
    }
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
    // Things may have changed while the request waited: the virtual system may be gone, may have
    // left the restoring state or may have a restore under way. A second start would overwrite
    // pstRestoreEnv, and the control block would lose the environment of the first.
    if (!pstVrCb || pstVrCb->pstRestoreEnv || DEP_VsStateGet(stDomain.uiLrID, stDomain.uiVrID) != CFG_VS_RESTORING) {
        CFG_DEBUG("VS_RESTORE_FOR_INVALID_VS \r\n      (LsID: %u, VsID: %u)", stDomain.uiLrID, stDomain.uiVrID);
        return CFG_ERR_LRVR_NOT_EXSIT;
    }
    CFG_Restore_DelTempFile(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
    const uint32_t uiRet = CFG_VsConfigRestoreTransStart(pstVrCb, pstLocal);
    if (uiRet) {
        // A failed start leaves the state at restoring, so it is taken back here. A start that was
        // queued once more returns CFG_OK and does not come this way, which keeps its state as the
        // next try needs it.
        DEP_VsStateSet(stDomain.uiLrID, stDomain.uiVrID, CFG_VS_STOPPED);
        CFG_DEBUG("VS_CONFIG_RESTORE_START_ERR \r\n      (LsID: %u, VsID: %u)", stDomain.uiLrID, stDomain.uiVrID);
        if (IsSystemStart(pstLocal)) // which has waited for this one
            RestoreNextVs(stDomain.uiLrID, pstLocal);
    }
    return uiRet;
}

// The request has waited its 14 hours in the queue without a start. There is no session, lock or
// environment to release, so this goes straight to CFG_VsConfigRestoreOver and not through
// CFG_VsConfigRestoreTransEnd. A board that is starting must still move on to the next virtual
// system.
uint32_t CFG_VsConfigRestoreWaitLockTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    DomainId stDomain{};
    if (!pstContext || !ReadDomain(pstContext->pMsg, stDomain)) {
        Fail(CFG_ERR_PARA_INVALID, "VsRestoreWait");
        return CFG_OK;
    }
    CFG_DEBUG("FINISH_VS_RESTORE_TRANS_ERR \r\n      (LsID: %u, VsID: %u, RestoreResult: 0x%08x )\r\n", stDomain.uiLrID,
              stDomain.uiVrID, CFG_ERR_MSG_PROC_TIME_OUT);
    CFG_DEBUG("CFG_VsConfigRestoreWaitLockTimeoutProc for RetCode: %u, LsID: %u, VsID: %u \r\n",
              CFG_ERR_MSG_PROC_TIME_OUT, stDomain.uiLrID, stDomain.uiVrID);
    CFG_VsConfigRestoreOver(stDomain.uiLrID, stDomain.uiVrID, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    if (IsSystemStart(pstLocal))
        RestoreNextVs(stDomain.uiLrID, pstLocal);
    return CFG_OK;
}

// ---- End -------------------------------------------------------------------------------------

void CFG_VsConfigRestoreTransEnd(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    auto *pstEnv = static_cast<CFG_VS_RESTORE_ENV *>(pvPrivate);
    // Without the environment it is not known which virtual system has ended, so the event is just
    // logged.
    if (!pstEnv) {
        CMF_Diag(pstLocal->ThisCid, uiRet,
                 "SubTrans Finish: CFG_VsConfigRestoreTransEnd, but the private date is null (usCompState: %u).",
                 pstLocal->CompState);
        CFG_DEBUG("SubTrans Finish: CFG_VsConfigRestoreTransEnd, but the private date is null (RetCode: %u)\r\n",
                  uiRet);
        return;
    }
    // Copied because the environment is freed below while the numbers are still needed. The
    // board's state is read once as well, so that the two decisions that depend on it agree even
    // if a call in between changes it.
    const uint32_t uiLrID = pstEnv->uiLrID, uiVrID = pstEnv->uiVrID;
    const bool bSystemStart = IsSystemStart(pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Vs restore finish (LsID: %u, VsID: %u, Session: %u, usCompState: %u).", uiLrID,
             uiVrID, pstEnv->usSessionId, pstLocal->CompState);
    CFG_DEBUG("SubTrans Finish: CFG_VsConfigRestoreTransEnd for RetCode: %u, LsID: %u, VsID: %u, Session: %u \r\n",
              uiRet, uiLrID, uiVrID, pstEnv->usSessionId);
    if (!bSystemStart)
        CFG_VsNotifyRestoreOver(uiLrID, uiVrID, pstLocal);
    CFG_VsConfigRestoreOver(uiLrID, uiVrID, uiRet, pstLocal);
    CMF_SetQuickRestore(0);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    // Cleared before the environment is freed, or the control block would point to released
    // memory. The comparison leaves alone a pointer that no longer refers to this environment.
    if (pstVrCb && pstVrCb->pstRestoreEnv == pstEnv)
        pstVrCb->pstRestoreEnv = nullptr;
    // Asked for before the next call gives up the restore's session and lock. A control block that
    // no longer exists is accepted and leads to no checkpoint.
    CFG_VsSaveRestoreCkp(pstVrCb, pstLocal);
    CFG_VsConfigRestoreEnvDestruct(pstEnv, pstLocal);
    // Judged by the recorded result and not by uiRet, since CFG_VsConfigRestoreOver keeps a result
    // recorded earlier. A restore with warnings does not qualify here, although
    // CFG_VsConfigRestoreOverProc counts it as good.
    const bool bGood = pstVrCb && pstVrCb->stRecover.ucResult == CFG_RECOVER_OK;
    if (bGood && !HasMissedCommits(pstLocal)) // otherwise the next start tries again
        UpdateHeldFileOnEndOfReplay(uiVrID, pstLocal);
    // Session and lock have been given back by now, so the next virtual system can take its turn.
    // The notice and the risk save below are for a restore outside the board's start.
    if (bSystemStart)
        return RestoreNextVs(uiLrID, pstLocal);
    if (uint32_t uiNotify = CFG_VsConfigRestoreOverNotify(uiLrID, uiVrID, CFG_DB_NONE, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiNotify, "Vs restore over notify (LsID: %u, VsID: %u, usCompState: %u).", uiLrID,
                 uiVrID, pstLocal->CompState);
    StartRiskSave(uiVrID, pstLocal);
}

// Shared by a restore that has ended and by a request that timed out in the queue. A virtual
// system whose control block is gone needs no closing, and that counts as success.
uint32_t CFG_VsConfigRestoreOver(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return CFG_OK;
    // The information code is exchanged for the recovery result that stands for it, before
    // anything is recorded or logged. It is neither good nor a warning, so the steps below treat
    // the restore as failed.
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        Fail(uiRet, "CliUnavail");
        CFG_DEBUG("[VsConfigRestore]finish on cli unavailable...");
        uiRet = CFG_RECOVER_CLI_UNAVAIL;
    }
    // A result that is already recorded stays; uiRet fills in when there is none.
    if (pstVrCb->stRecover.ucResult == CFG_RECOVER_NONE)
        CFG_SetVsRecoverRst(uiLrID, uiVrID, uiRet, pstLocal);
    // Running is set after a failed restore too. The failure remains visible in
    // stRecover.ucResult, which the policy and CFG_VsConfigRestoreTransEnd look at.
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RUNNING);
    CFG_VsConfigRestoreOverProc(uiLrID, uiVrID, uiRet, FileName(pstVrCb->VsMMBFirstStartupFile), pstVrCb, pstLocal);
    CFG_CheckCfgHmac4RestoreVs(uiVrID, pstVrCb->stRecover.ucType, pstVrCb->VsMMBFirstStartupFile,
                               pstVrCb->stRecover.szFile, pstLocal);
    EndReplacement(uiVrID, pstLocal);
    return TellStandby(CFG_BAKEVT_VS_RESTORE, CFG_BakHandle(uiVrID), pstLocal);
}

uint32_t CFG_VsConfigRestoreOverProc(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet, const char *szFile,
                                     CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!szFile || !pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestoreOver");
    // Both answers together choose the steps. A good restore of a type other than default sets the
    // risk flag and updates the startup information, without a log. A good default restore is just
    // logged. CFG_ERR_MSG_PROC_TIME_OUT on a type other than default updates the startup
    // information and is logged.
    const bool bGood = uiRet == CFG_RECOVER_OK || uiRet == CFG_RECOVER_WARNING;
    const bool bDefault = pstVrCb->stRecover.ucType == CFG_RECOVER_STATE_DEFAULT;
    if (bGood && !bDefault) {
        CFG_VsSetLoginRiskTipsFlg(uiLrID, uiVrID, pstLocal);
        CFG_BakOneVsLoginRiskTipsFlg(uiLrID, uiVrID, static_cast<uint8_t>(DEP_VsLoginRiskSavTipsFlgGet(uiLrID, uiVrID)),
                                     0, pstLocal);
    }
    if (!bDefault && (bGood || uiRet == CFG_ERR_MSG_PROC_TIME_OUT))
        CFG_UpdateStartupInfoWhenVsRestoreEnd(uiLrID, uiVrID, szFile, pstLocal);
    if (!bGood || bDefault)
        LogEnd(szFile, uiRet, uiVrID, pstLocal);
    // Has to stay behind CFG_VsSetLoginRiskTipsFlg, which reads the flag; cleared earlier, the
    // hint at login would be lost.
    SYSDT_ReSetHavePlainTextFlag();
    CFG_InitVsAllConfigIDAfterBuildrunRestore(uiLrID, uiVrID, pstLocal);
    CFG_JudgeAndReportAlarmForRestoreFailed(uiLrID, uiVrID, pstLocal);
    // The policy goes by the recorded result, which differs from uiRet when an earlier one was
    // kept.
    return CFG_ConfigRestorePolicyExec(uiLrID, uiVrID, pstVrCb->stRecover.ucResult, pstLocal);
}

uint32_t CFG_VsSetLoginRiskTipsFlg(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *)
{
    const uint32_t uiFlag = SYSDT_GetHavePlainTextFlag();
    DEP_VsLoginRiskSavTipsFlgSet(uiLrID, uiVrID, uiFlag);
    Note("CfgFileRiskFlg", uiFlag);
    return CFG_OK;
}

void CFG_BakOneVsLoginRiskTipsFlg(uint32_t uiLrID, uint32_t uiVrID, uint8_t ucFlag, uint16_t usSessionId,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_VS_WORD stWord{uiLrID, uiVrID, ucFlag};
    TellStandby(CFG_BAKEVT_LOGIN_RISK, &stWord, pstLocal, usSessionId);
}

// CFG_VsConfigRestoreTransEnd ignores the result, so a message that cannot be sent does not hold
// up the end of the restore.
uint32_t CFG_VsNotifyRestoreOver(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = DomainMessage(CFG_CFGI_BUILDRUN, CFG_BLOCK_VS_RESTORE_CKP, {uiLrID, uiVrID}, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "buildrun");
    return Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstMsg, pstLocal), "buildrun");
}

uint32_t CFG_VsConfigRestoreOverNotify(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_VsConfigRestoreOverNotify begin for LsID: %u, VsID: %u ", uiLrID, uiVrID);
    // Virtual system 0 and a board that is not active have nothing to report, and that is no
    // error.
    if (uiVrID == 0 || !IsActiveBoard(pstLocal))
        return CFG_OK;
    VsRecords records;
    if (uint32_t uiRet = records.Read({uiLrID, uiVrID}, uiDbId, pstLocal))
        return uiRet;
    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    if (!pstVs)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCommCB");
    // A reset under way is finished by this restore. It is closed before the records are judged,
    // so it also ends for a virtual system that turns out not to run.
    if (pstVs->uiResetState == CFG_VS_RESET_STATE_RUNNING) {
        DEP_VsResetStateSet(uiLrID, uiVrID, CFG_VS_RESET_STATE_OVER);
        EndReplacement(uiVrID, pstLocal);
    }
    // The records have the last word: the running state that CFG_VsConfigRestoreOver has set is
    // taken back if neither of them says running or restoring.
    if (!records.Runs()) {
        pstVs->uiVsState = CFG_VS_STOPPED;
        return CFG_OK;
    }
    TraceReset(uiVrID, CFG_VS_RESET_STEP_RUNNING);
    TraceReset(uiVrID, CFG_VS_RESET_STEP_RESULT, CFG_OK);
    // The mark makes the state differ from plain CFG_VS_RUNNING. TellAgainThatVsRuns compares with
    // the plain value and repeats the notice as long as the record that it reads holds anything
    // else.
    records.pstMirror->uiState = CFG_VS_RUNNING + CFG_VS_MIRROR_NOTICE;
    return Report(CFG_NotifyInnerConfig(OPER_UPDATE, CFG_CLASS_VS_MIRROR, sizeof(CFG_VS_MIRROR_REC),
                                        records.pstMirror.get(), MIRROR_FIELDS, 0, pstLocal),
                  "NotifyInner");
}

// Repeats the notice for a virtual system that runs while its mirror record does not say so yet.
// One with a reset under way is left out, because CFG_VsConfigRestoreOverNotify would declare that
// reset over before its restore has ended.
void TellAgainThatVsRuns(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    if (!IsActiveBoard(pstLocal) || pstLocal->CompState != CFG_COMP_STATE_DATA_READY || !pstVs ||
        pstVs->uiVsState != CFG_VS_RUNNING || pstVs->uiResetState == CFG_VS_RESET_STATE_RUNNING)
        return;
    VsRecords records;
    // The order matters: the records may be looked at only after a successful Read. Runs is asked
    // as well, since the notice would otherwise set the virtual system to stopped.
    if (records.Read({uiLrID, uiVrID}, CFG_DB_NONE, pstLocal) == CFG_OK && records.Runs() &&
        records.pstMirror->uiState != CFG_VS_RUNNING)
        Report(CFG_VsConfigRestoreOverNotify(uiLrID, uiVrID, CFG_DB_NONE, pstLocal), "TellAgain");
}

// ---- The checkpoint after a restore ----------------------------------------------------------

uint32_t CFG_VsSaveRestoreCkp(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    // Nothing to do counts as success: no control block, checkpoints switched off, or a virtual
    // system that has no newest checkpoint.
    if (!pstVrCb || AreCheckpointsOff(pstLocal) || !GetNewestCkp(pstVrCb->uiVrID, pstLocal))
        return CFG_OK;
    const uint32_t uiLrID = pstVrCb->uiLrID, uiVrID = pstVrCb->uiVrID;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, uiLrID, uiVrID, &usSessionId))
        return Fail(uiRet, "CreateSysTemp");
    // The request works under the temporary session, so after a success the session must outlive
    // this call. After a failure nothing will use it, and it is deleted here.
    if (uint32_t uiRet = CFG_VsNotifyDbmsSaveRestoreCkp(usSessionId, uiLrID, uiVrID, pstLocal)) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(uiRet, "VsNotifyDbms");
    }
    return CFG_OK;
}

uint32_t CFG_VsNotifyDbmsSaveRestoreCkp(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_VsNotifyDbmsSaveRestoreCkp ucIsFirstBuildRun: %u.\r\n", pstLocal->ucIsFirstBuildRun);
    // With the lowest bit set, the checkpoint is first tried at once under a lock. A lock that
    // cannot be had is no failure and leads to the queue below. Once the lock is held, the result
    // of the direct request is final and nothing is queued.
    if (pstLocal->ucIsFirstBuildRun & 1) {
        CFG_LOCK_REQ stReq{};
        uint32_t uiRet =
            CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_VS_SAVE_RESTORECKP, &stReq, pstLocal);
        if (uiRet == CFG_OK)
            uiRet = CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal);
        if (uiRet == CFG_OK) {
            uiRet = CFG_NotifyDbmsSaveRestoreCkp(uiLrID, uiVrID, usSessionId, pstLocal);
            return uiRet ? Fail(uiRet, "SaveResCkp") : CFG_OK;
        }
    }
    return QueueCheckpoint(usSessionId, {uiLrID, uiVrID}, pstLocal);
}

// Asks for a checkpoint for each virtual system that keeps checkpoints of its own. Results are
// ignored, so a failure with one does not keep the others from getting theirs.
void KeepStatesTakenOver(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            CFG_VsSaveRestoreCkp(&stVrCb, pstLocal);
}
