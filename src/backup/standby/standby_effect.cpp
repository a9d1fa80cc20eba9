// Effect: when all has arrived, the objects are restored in their order, a few in each pass, and
// the master hears one result.
#include <algorithm>

#include "backup/exception_policy.h"
#include "backup/execute.h"
#include "backup/notice.h"
#include "backup/standby/no_room.h"
#include "backup/standby/standby.h"
#include "backup/type/file_object.h"
#include "debug/system_box.h"
#include "debug/trace/transaction_trace.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/channel.h"
#include "ha/upgrade/upgrade.h"
#include "ha/upgrade/upgrade_start.h"
#include "ha/verification/self_healing.h"
#include "platform/log/box.h"
#include "platform/log/trace_record.h"

namespace
{

// The one result for which CFG_SlaveRestoreBakData writes the type of the object that stopped into
// the box.
constexpr uint32_t RESTORE_REFUSED = 0x202A0063;
// An object that fails and may not be skipped leaves two records, one with POLICY_RESTORE for
// itself and one with POLICY_EFFECT for its event.
constexpr uint32_t POLICY_EFFECT = 14, POLICY_RESTORE = 15; // of diagnosis records only

// Turns a failing result into a policy, with lack of space kept apart from all other causes. It
// must not be called with CFG_OK, since that would also give a failure policy.
uint32_t PolicyOf(uint32_t uiResult)
{
    if (IsNoSpace(uiResult)) {
        Fail(uiResult, "BackupEvent");
        return CFG_HA_POLICY_EFFECT_NO_SPACE;
    }
    Fail(uiResult, "SlaveSendBak");
    return CFG_HA_POLICY_EFFECT_FAILED;
}

// A batch that has taken effect may still wait for an upgrade; it holds nobody up.
CFG_BAK_TRANS *FirstOpenEvent(const CFG_LOCAL_DATA *pstLocal)
{
    // CFG_CreateBackupTrans adds at the tail, so the first match is the oldest event that has not
    // yet taken effect.
    for (CFG_BAK_TRANS &stTrans : ListOf<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList))
        if (stTrans.usBakState != CFG_BAK_STATE_RESTORED)
            return &stTrans;
    return nullptr;
}

// Only the oldest open event is woken, and only once all of it has arrived. If it is still
// receiving, later events wait even when they are complete, which keeps the effects in the order
// of the events.
void WakeNextEvent(CFG_LOCAL_DATA *pstLocal)
{
    if (const CFG_BAK_TRANS *pstNext = FirstOpenEvent(pstLocal);
        pstNext && pstNext->usBakState == CFG_BAK_STATE_RESTORING)
        CFG_SlaveRestoreNotify(pstNext->uiTransId, pstLocal);
}

// The common end of an event, after the answer was tried. The transaction is freed here, so no
// caller may use pstTrans afterwards.
void End(CFG_BAK_TRANS *pstTrans, uint32_t uiResult, uint32_t uiHaPolicy, uint32_t uiSendRet, CFG_LOCAL_DATA *pstLocal)
{
    // The trace is filled before the policy and the drop, while the transaction still holds its
    // last state.
    CFG_BAK_TRANS_TRACE stTrace{};
    stTrace.TransId = pstTrans->uiTransId;
    stTrace.DestPid = pstLocal->PeerCid;
    stTrace.CompHaRole = pstLocal->stBackupCb.HaRole;
    stTrace.SeqNo = pstTrans->uiSeqNo;
    stTrace.BakEvt = pstTrans->usEventType;
    stTrace.LastBakState = pstTrans->usBakState;
    stTrace.TimerCount = pstTrans->uiTimerCount;
    stTrace.BakRet = uiResult;
    stTrace.HaPolicy = uiHaPolicy;
    stTrace.MsgSendRet = uiSendRet;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, CFG_BAK_TRACE_END, 0);
    // The policy is given the transaction, so it has to run before the drop below.
    if (uiHaPolicy != CFG_HA_POLICY_NONE)
        CFG_ExecHaPolicyOnException(uiHaPolicy, pstTrans, uiResult, pstLocal);
    DropReceivedEvent(pstTrans, pstLocal);
}

// Hands the chunks to the restore function in list order and stops at the first failure. Chunks
// before that one stay applied; nothing is rolled back. An object without chunks counts as
// restored.
uint32_t RestoreChunks(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_BAK_DATA_NODE &stData : ListOf<CFG_BAK_DATA_NODE>(pstObj->stDataList)) {
        // Each block is a header followed by its payload, so pstBlock + 1 is the first payload
        // byte and usLen its length.
        uint32_t uiRet = pstObj->pfnRestore(stData.pstBlock->usLen, stData.pstBlock + 1, pstLocal);
        if (!uiRet)
            continue;
        CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
                              "Backup Effect %d Failed, ErrorCode(0x%x)", pstObj->usBakType, uiRet);
        return uiRet;
    }
    return CFG_OK;
}

// The restore looks for the file under its common temporary name.
uint32_t MoveToCommonName(CFG_BAK_OBJ *pstObj, const CFG_BAK_FILE_REC *pstHead, CFG_LOCAL_DATA *pstLocal)
{
    char szTmpPath[CFG_BAK_TMP_PATH_SIZE] = {};
    uint32_t uiRet = CFG_GetBakTmpFileAbsPath(pstHead, szTmpPath, pstLocal);
    if (!uiRet)
        uiRet = KEL_Rename(pstObj->szCollectFile, szTmpPath);
    if (uiRet)
        return Fail(uiRet, "CollectedFile");
    // An empty name tells CFG_DeleteTmpFileFromBakObj that the file now lies under the temporary
    // name. If the rename fails the name stays, and the cleanup deletes the collected file
    // instead.
    pstObj->szCollectFile[0] = '\0';
    return CFG_OK;
}

// Puts a received file in place. The checks come before the rename, so an empty object or one
// without room leaves its collected file to the cleanup.
uint32_t RestoreFile(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal)
{
    if (pstObj->ucIsEmptyObj) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "pstNodeIter is ucIsEmptyObj");
        return CFG_OK;
    }
    if (pstObj->ucNoRoom)
        return CFG_ERR_NOT_ENOUGH_DISK_SPACE;
    // The first data node carries the file record that names the target; without it there is no
    // path to build.
    const auto *pstData = ListHead<CFG_BAK_DATA_NODE>(pstObj->stDataList);
    if (!pstData)
        return CFG_ERR_PARA_NULLPTR;
    auto *pstHead = reinterpret_cast<CFG_BAK_FILE_REC *>(pstData->pstBlock + 1);
    if (uint32_t uiRet = MoveToCommonName(pstObj, pstHead, pstLocal))
        return uiRet;
    // For a file the first argument is the constant CFG_BAK_FILE_HEAD and not a length, and the
    // data is the record, not the content.
    return Report(pstObj->pfnRestore(CFG_BAK_FILE_HEAD, pstHead, pstLocal), "RestoreFile");
}

// True from the start of an old standby until its state reaches CFG_COMP_STATE_ISSU_CONFIG_READY.
// Both the handling of a batch and IsStandbyFilled depend on it.
bool IsReplayAhead(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->ucOldStandby && pstLocal->CompState != CFG_COMP_STATE_ISSU_CONFIG_READY;
}

// A batch into a standby that kept its old database: an upgrade replays the configuration first,
// and answers the master itself when that is over. False: it does not concern this board.
bool WaitForUpgrade(CFG_BAK_TRANS *pstTrans, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal)
{
    *puiRet = CFG_OK;
    if (!IsReplayAhead(pstLocal))
        return false;
    // Only a batch that finds the component in its initial state starts the upgrade; in a later
    // state the start is left out and just the notifications follow.
    if (pstLocal->CompState == CFG_COMP_STATE_INIT) {
        DEP_SetBakEditFlag(0);
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Start ISSU slave configuration edit.");
        *puiRet = StartForUpgrade(pstTrans->uiTransId, pstLocal);
        // True together with an error: the batch does concern the upgrade, but FinishBatch must
        // answer the master with this code, as no replay will do so.
        if (*puiRet)
            return true;
    }
    CFG_SlaveRestoreNotify(pstTrans->uiTransId, pstLocal);
    // The batch stays in the list as RESTORED, and FirstOpenEvent passes over it, so the event
    // behind it can go on during the replay.
    WakeNextEvent(pstLocal);
    return true;
}

// Either the upgrade takes over and the transaction lives on, or its start failed and the error is
// answered at once, or no upgrade is ahead and the batch ends here with success.
uint32_t FinishBatch(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet;
    if (WaitForUpgrade(pstTrans, &uiRet, pstLocal))
        return uiRet ? CFG_SlaveRestoreBakDataFinishProc(pstTrans, uiRet, pstLocal) : CFG_OK;
    // Both marks are set before the finish, which answers the master and wakes the next event.
    DEP_SetBakEditFlag(1);
    CMF_SetSystemDataBatchBakEndState(1);
    return CFG_SlaveRestoreBakDataFinishProc(pstTrans, CFG_OK, pstLocal);
}

} // namespace

// The end of the batch is not enough for a standby with its old database: until the replay is over
// it does not count as filled.
bool IsStandbyFilled(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.BatchState == CFG_BATCH_END && !IsReplayAhead(pstLocal);
}

// Compares addresses, so the transaction must be the one in the list and not a copy. With no open
// event the result is false.
bool IsNextToTakeEffect(const CFG_BAK_TRANS &stTrans, const CFG_LOCAL_DATA *pstLocal)
{
    return FirstOpenEvent(pstLocal) == &stTrans;
}

// The event leaves the list before the next one is looked for; otherwise it could be found as the
// oldest open event itself and block those behind it.
void DropReceivedEvent(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DestroyBackupTrans(pstTrans, pstLocal);
    WakeNextEvent(pstLocal);
}

// Removes events that still wait for pieces; from RESTORING on an event has arrived whole and is
// kept. The body frees the element the loop stands on, so the iteration must not read it
// afterwards.
void DropUnfinishedEvents(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_BAK_TRANS &stTrans : ListOf<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList))
        if (stTrans.usBakState < CFG_BAK_STATE_RESTORING)
            DropReceivedEvent(&stTrans, pstLocal);
}

// Works off complete events at once instead of by notifications. The same event comes back from
// FirstOpenEvent until it is RESTORED, then the next one follows. It sends no answers and drops
// nothing, and it stops at an event that is incomplete or gives an error. An effect function that
// returns 0 has to move its event on, or the loop would not end.
void FinishReceivedEvents(CFG_LOCAL_DATA *pstLocal)
{
    while (CFG_BAK_TRANS *pstTrans = FirstOpenEvent(pstLocal))
        if (pstTrans->usBakState != CFG_BAK_STATE_RESTORING || CFG_SlaveExecBackupEffect(pstTrans, pstLocal))
            return;
}

// Runs one pass of an event and decides by the state it leaves: still RESTORING asks for another
// pass, RESTORED finishes it, and any other state is left alone. The transaction may be gone on
// return.
uint32_t CFG_SlaveRestoreBakData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    const bool bBatch = pstTrans->usEventType == CFG_BAKEVT_BATCH;
    if (bBatch) {
        pstLocal->stBackup.ucGlobalAtomDone = 1;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "SlaveRestoreBakData RestoreGlobalAtomFlag:%u",
                 pstLocal->stBackup.ucGlobalAtomDone);
    }
    if (uint32_t uiRet = CFG_SlaveExecBackupEffect(pstTrans, pstLocal)) {
        // CFG_DefaultEffect leaves pstCurObj on the object that stopped it, so its type can be
        // named here, before the finish frees it.
        if (uiRet == RESTORE_REFUSED && pstTrans->pstCurObj)
            CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
                                  "Backup Restore %d Failed, ErrorCode(0x%x)", pstTrans->pstCurObj->usBakType, uiRet);
        return CFG_SlaveRestoreBakDataFinishProc(pstTrans, uiRet, pstLocal);
    }
    // The remaining objects wait for a new message, which leads back here through
    // CFG_SlaveContinueBackupTrans, so other work can run between passes.
    if (pstTrans->usBakState == CFG_BAK_STATE_RESTORING)
        return CFG_SlaveRestoreNotify(pstTrans->uiTransId, pstLocal);
    if (pstTrans->usBakState != CFG_BAK_STATE_RESTORED)
        return CFG_OK;
    return bBatch ? FinishBatch(pstTrans, pstLocal) : CFG_SlaveRestoreBakDataFinishProc(pstTrans, CFG_OK, pstLocal);
}

uint32_t CFG_SlaveExecBackupEffect(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    // Once the event takes effect no more pieces are awaited. The pointer is cleared so that later
    // passes and CFG_ClearBackupTrans do not free the timer again.
    if (pstTrans->pstBakupTimer) {
        CFG_StopTimer(pstTrans->pstBakupTimer, pstLocal);
        FreeBlock(pstTrans->pstBakupTimer);
        pstTrans->pstBakupTimer = nullptr;
    }
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(pstTrans->usEventType, pstLocal);
    if (!pstRow || !pstRow->pfnEffect) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_BAK_TYPE_NOT_REG, "Backup event %u is invalid.", pstTrans->usEventType);
        return CFG_ERR_BAK_TYPE_NOT_REG;
    }
    uint32_t uiRet = pstRow->pfnEffect(pstTrans, pstLocal);
    if (!uiRet)
        return CFG_OK;
    CFG_DiagLogBackupFailure(POLICY_EFFECT, pstTrans, uiRet, pstLocal);
    return Fail(uiRet, "pfnEffect");
}

// pstCurObj is the cursor that survives between passes. With a limit of, say, 10, an event of 25
// objects needs three passes of 10, 10 and 5; one of 20 is RESTORED at the end of the second, as
// the cursor is then null. An event without objects is RESTORED at once.
uint32_t CFG_DefaultEffect(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSkipped = CFG_OK;
    for (uint32_t uiNum = 0; pstTrans->pstCurObj && uiNum < CFG_BAK_EFFECT_OBJ_NUM; ++uiNum) {
        CFG_BAK_OBJ *pstObj = pstTrans->pstCurObj;
        // The cleaning belongs before the restore of this object; done after it, it would also
        // clear what was just restored.
        if (pstObj->usBakType == CFG_BACKUP_TYPE_ALL_MASTER_ATOMS)
            MIM_MasterAtom_Clean(MIM_GetGlobalMasterAtom());
        if (uint32_t uiRet = CFG_EffectOneObj(pstObj, pstLocal)) {
            CFG_DiagLogBackupFailure(POLICY_RESTORE, pstTrans, uiRet, pstLocal);
            CMF_DBG_Report(2, uiRet, pstObj->usBakType, 0, "BackupType", __FILE__, __LINE__, __func__);
            if (IsNoSpace(uiRet))
                NoteNoRoom(pstLocal);
            // Returning here keeps the cursor on the failed object and the state at RESTORING.
            if (!CFG_BakEffectContinueIfFail(pstObj->ucIsContiueIfFail))
                return uiRet;
            uiSkipped = CFG_LogCkpBakRetcode(pstObj->ucIsContiueIfFail, pstTrans, uiRet);
        }
        pstTrans->pstCurObj = reinterpret_cast<CFG_BAK_OBJ *>(PLT_ListNext(&pstTrans->stObjList, &pstObj->stNode));
    }
    if (!pstTrans->pstCurObj)
        pstTrans->usBakState = CFG_BAK_STATE_RESTORED;
    return uiSkipped;
}

// A type without a restore function succeeds whatever its mode is; only with one does an unknown
// mode become an error.
uint32_t CFG_EffectOneObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstObj->pfnRestore)
        return CFG_OK;
    switch (pstObj->usBakMode) {
    case CFG_BAK_MODE_MEMORY:
        return RestoreChunks(pstObj, pstLocal);
    case CFG_BAK_MODE_FILE:
        return RestoreFile(pstObj, pstLocal);
    default:
        return CFG_ERR_PARA_INVALID;
    }
}

// With CFG_BAK_STOP, which CFG_AppendObj2BakTrans sets, the first failure ends the event.
bool CFG_BakEffectContinueIfFail(uint8_t ucFlag)
{
    return ucFlag == CFG_BAK_SKIP_RESTORE || ucFlag == CFG_BAK_SKIP_ALL;
}

// Decides what is left of a failure that was skipped. Anything but lack of space becomes CFG_OK.
// Lack of space gives the checkpoint code under CFG_BAK_SKIP_ALL; under CFG_BAK_SKIP_RESTORE it is
// kept for a batch and forgotten for other events.
uint32_t CFG_LogCkpBakRetcode(uint8_t ucFlag, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult)
{
    if (!IsNoSpace(uiResult))
        return CFG_OK;
    if (ucFlag == CFG_BAK_SKIP_ALL)
        return CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE;
    return pstTrans->usEventType == CFG_BAKEVT_BATCH ? uiResult : CFG_OK;
}

uint32_t CFG_SlaveContinueBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans)
        return Fail(CFG_ERR_BAKTRANS_NOT_EXIST, "pstBakTrans");
    // The state and the order are checked anew, because the list may have changed since the
    // notification was sent. An event that is not yet its turn is woken when the one before it is
    // dropped.
    const bool bGoesOn = pstTrans->usBakState == CFG_BAK_STATE_RESTORING && IsNextToTakeEffect(*pstTrans, pstLocal);
    return bGoesOn ? CFG_SlaveRestoreBakData(pstTrans, pstLocal) : CFG_OK;
}

// Answers the master, chooses the policy and frees the transaction. The return value is CFG_OK on
// every path; a failure shows only in the answer, the records and the policy.
uint32_t CFG_SlaveRestoreBakDataFinishProc(CFG_BAK_TRANS *pstTrans, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTrans) {
        Fail(uiResult, "BakTransNull");
        return CFG_OK;
    }
    uint32_t uiHaPolicy = CFG_HA_POLICY_NONE;
    const uint32_t uiSendRet =
        CFG_SlaveSendBakRsp2Master(pstTrans->uiTransId, pstTrans->usEventType, uiResult, pstLocal);
    if (uiSendRet) {
        Fail(uiSendRet, "uiSendRspRet");
        uiHaPolicy = CFG_HA_POLICY_ANSWER_FAILED;
    }
    // A failed effect outranks a failed answer and replaces its policy.
    if (uiResult)
        uiHaPolicy = PolicyOf(uiResult);

    if (pstTrans->usEventType == CFG_BAKEVT_SELF_HEALING) {
        const CFG_MSVERIFY_CB *pstVerify = pstLocal->pstMsVerify;
        // Without verification data the stage counts as not recovering. A failure during the
        // recovery itself passes on to End and its policy.
        if (uiResult && !(pstVerify && pstVerify->enRecoveryStage == CFG_MS_BAKUPDB_SLAVEDATA_RECOVERING)) {
            // Its database is still the old one: the master tries again.
            DropReceivedEvent(pstTrans, pstLocal);
            return CFG_OK;
        }
        if (!uiResult)
            CFG_SetSlaveRecoveryDBStage(CFG_MS_BAKUPDB_SLAVE_RECOVERYDB_END, pstLocal);
    }
    End(pstTrans, uiResult, uiHaPolicy, uiSendRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SlaveSendBakRsp2Master(uint32_t uiTransId, uint16_t usEvent, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LENGTH = sizeof(CFG_HA_MSG_HEADER) + sizeof(CFG_HA_RESULT);
    DMS_MSG *pstMsg = CFG_MsgCreate(pstLocal->ThisCid, LENGTH);
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "pSlaveRspMsg");
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_HA);
    auto &stHead = *reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
    stHead.ucFlags |= CFG_HA_FLAG_RSP;
    stHead.ucMsgType = CFG_HAI_BACKUP;
    // The number travels with its bytes reversed: 0x00000012 is stored as 0x12000000.
    stHead.uiTransNo = __builtin_bswap32(uiTransId);
    stHead.usBakEvtType = usEvent;
    stHead.usTransFlag = 1;
    stHead.uiSeqNo = 1;
    stHead.usBlockNum = 1;
    // Counts only the result behind the header, while LENGTH covers both.
    stHead.usDataSize = sizeof(CFG_HA_RESULT);
    *reinterpret_cast<CFG_HA_RESULT *>(&stHead + 1) = {.usType = 0, .usLen = sizeof(uiResult), .uiResult = uiResult};
    return CFG_SendCfgHaiMsg(pstLocal->PeerCid, pstMsg, pstLocal);
}

uint32_t CFG_SlaveProcBakReqTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = pstPara ? TimerOwner<CFG_BAK_TRANS>(pstPara) : nullptr;
    if (!pstTrans)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstBakTrans");
    // The count is first held to CFG_BAK_SILENT_NUM, then each expiry takes one off. From 3, the
    // first two expiries leave 2 and 1, and the third gives the event up; 0 or 1 gives it up at
    // once.
    pstTrans->uiTimerCount = std::min(pstTrans->uiTimerCount, CFG_BAK_SILENT_NUM);
    if (pstTrans->uiTimerCount > 1) {
        --pstTrans->uiTimerCount;
        return CFG_OK;
    }
    const uint32_t uiSendRet =
        CFG_SlaveSendBakRsp2Master(pstTrans->uiTransId, pstTrans->usEventType, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    if (uiSendRet)
        Fail(uiSendRet, "uiSendRspRet");
    // This frees the transaction together with its timer, so neither may be touched afterwards.
    End(pstTrans, CFG_ERR_MSG_PROC_TIME_OUT, CFG_HA_POLICY_SILENT, uiSendRet, pstLocal);
    return CFG_OK;
}

// Drops an event only while pieces are still missing, which also wakes the one behind it. An
// unknown number is merely logged.
void CFG_SlaveDestroyBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans)
        CFG_DEBUG("CFG_SlaveDestroyBackupTrans: no transaction 0x%x.\r\n", uiTransId);
    else if (pstTrans->usBakState < CFG_BAK_STATE_RESTORING)
        DropReceivedEvent(pstTrans, pstLocal);
    // Else all has arrived and takes effect to its end: the master only wants no answer.
}
