// One run of an event: compose appends its objects, slices of messages carry them to the
// standby, and one answer ends it. Whatever ends it, the notify runs after the transaction is
// gone, so that it may start the next event or delete what it worked for.
#include "backup/execute.h"

#include <algorithm>
#include <utility>

#include "backup/exception_policy.h"
#include "backup/notice.h"
#include "debug/alarm/backup_alarm.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/transaction_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/flow_control.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/table_order.h"
#include "ha/channel.h"
#include "platform/log/alarm.h"
#include "platform/log/trace_record.h"

namespace
{

// Half an hour: 1800000 ms / 60000 = 30 minutes. Each parking asks for the full time again.
constexpr uint32_t PARKED_MS = 1800000;
constexpr uint32_t MSG_RESERVE = 1048;         // header and room for the platform, beside the block
constexpr uint32_t POLICY_EXTRACT_FAILED = 13; // of diagnosis records only

// Ready means filled and in step. A standby that is still being filled by the batch does not count
// here, so callers that accept it ask IsBatchRunning as well.
bool IsStandbyReady(const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    return stBackup.HaRole == CFG_HA_ROLE_MASTER && stBackup.IsSupportHA == 1 && stBackup.HaState == CFG_HA_STATE_VALID;
}

// The batch has an ending of its own.
uint32_t PolicyOf(const CFG_BAK_TRANS *pstTrans, uint32_t uiPolicy)
{
    return pstTrans->usEventType == CFG_BAKEVT_BATCH ? CFG_HA_POLICY_BATCH : uiPolicy;
}

// Gives the handle back; the transaction ends by itself.
void *Abandon(CFG_BAK_TRANS &stTrans)
{
    // The flag makes CFG_ExecBackupTransNotify skip the notify later. The session number is
    // dropped only in state SENT, because a transaction with blocks still to fill goes on
    // extracting.
    stTrans.uiAbandoned = 1;
    if (stTrans.usBakState == CFG_BAK_STATE_SENT)
        stTrans.uiSvcIdx = CFG_SESSION_NONE; // nothing is read from the session any more
    return std::exchange(stTrans.pvHandle, nullptr);
}

// Needs no transaction, so that CFG_ExecBackupNew can leave a record even when the memory for one
// is missing.
CFG_BAK_TRANS_TRACE NewTrace(uint32_t uiTransId, uint32_t uiSvcIdx, uint16_t usEvent, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS_TRACE stTrace{};
    stTrace.TransId = uiTransId;
    stTrace.DestPid = pstLocal->PeerCid;
    stTrace.uiSessionId = uiSvcIdx;
    stTrace.CompHaRole = pstLocal->stBackupCb.HaRole;
    stTrace.BakEvt = usEvent;
    return stTrace;
}

// The type comes from the block header in the send buffer. It stays readable after the message has
// gone, as sending resets only usSendLen, so the record shows the type of the block filled last.
CFG_BAK_TRANS_TRACE TraceOf(const CFG_BAK_TRANS *pstTrans, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS_TRACE stTrace = NewTrace(pstTrans->uiTransId, pstTrans->uiSvcIdx, pstTrans->usEventType, pstLocal);
    stTrace.SeqNo = pstTrans->uiSeqNo;
    stTrace.CurBakType = reinterpret_cast<const CFG_CFGI_BLOCK *>(pstTrans->aucSendBuf)->usType;
    stTrace.FlowCtrlCount = pstTrans->usFlowCtrlCount;
    stTrace.LastBakState = pstTrans->usBakState;
    stTrace.TimerCount = pstTrans->uiTimerCount;
    stTrace.MsgSendRet = pstTrans->uiSendRet;
    return stTrace;
}

void TraceProgress(const CFG_BAK_TRANS *pstTrans, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS_TRACE stTrace = TraceOf(pstTrans, pstLocal);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, CFG_BAK_TRACE_PROGRESS, 0);
}

// Takes the record by value and completes the copy. Callers build it with TraceOf while the
// transaction still exists.
void TraceEnd(CFG_BAK_TRANS_TRACE stTrace, uint32_t uiResult, uint32_t uiHaPolicy)
{
    stTrace.BakRet = uiResult;
    stTrace.HaPolicy = uiHaPolicy;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, CFG_BAK_TRACE_END, 0);
}

// An event without a notify is legal and ends silently. What the notify returns is only reported
// and changes nothing for the caller.
void Notify(const CFG_BAK_EVT_ROW *pstRow, uint32_t uiStatus, uint32_t uiResult, void *pvHandle,
            CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRow->pfnNotify)
        return;
    Report(pstRow->pfnNotify(uiStatus, uiResult, pvHandle, pstLocal), "pfnNotify");
}

// Events leave in the order in which they were started, or an older state would land on a newer one: one that has
// to wait keeps its place at the head of the line, and a new one joins the line. Only the batch takes turns with them.
bool MustJoinLine(const CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    // A count above 0 means that the transaction was parked before and now has its turn. Example:
    // A is parked with count 1; B, new with count 0, finds A's task and joins the line; A, when
    // resumed, passes here and sends.
    if (stTrans.usEventType == CFG_BAKEVT_BATCH || stTrans.usFlowCtrlCount)
        return false;
    // The type is tested before the owner is cast: only a task of type CFG_CTRLFLOW_BACKUP is
    // taken to belong to a transaction.
    for (const CFG_CTRLFLOW_TASK &stTask : ListOf<CFG_CTRLFLOW_TASK>(pstLocal->stCtrlFlow.stTaskList))
        if (stTask.uiType == CFG_CTRLFLOW_BACKUP &&
            static_cast<const CFG_BAK_TRANS *>(stTask.pvOwner)->usEventType != CFG_BAKEVT_BATCH)
            return true;
    return false;
}

// To be called only just after the transaction was parked again, since it needs the new flow
// control task. The batch is left where its task was put, which is how it takes turns with the
// others.
void KeepPlaceInLine(const CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (stTrans.usEventType == CFG_BAKEVT_BATCH)
        return;
    PLT_ListRemove(&pstLocal->stCtrlFlow.stTaskList, &stTrans.pstFlowCtrlTask->stNode);
    PLT_ListAddHead(&pstLocal->stCtrlFlow.stTaskList, &stTrans.pstFlowCtrlTask->stNode);
}

// Lets the event append its objects. A failure has ended the transaction.
uint32_t Compose(CFG_BAK_TRANS *pstTrans, const CFG_BAK_EVT_ROW *pstRow, uint32_t uiFailStatus,
                 CFG_LOCAL_DATA *pstLocal)
{
    // An event may have no compose; its object list then stays as it is. On failure the
    // transaction is already destroyed when this returns, so the caller may only pass the code on.
    if (pstRow->pfnCompose) {
        if (uint32_t uiRet = pstRow->pfnCompose(pstTrans, pstTrans->pvHandle, pstLocal)) {
            Fail(uiRet, "pfnCompose");
            CFG_ExecBackupTransNotify(pstTrans, uiFailStatus, uiRet, ComposePolicy(pstTrans->usEventType), pstLocal);
            return uiRet;
        }
    }
    // Null when nothing was appended. Sending reads null as "no object left".
    pstTrans->pstCurObj = ListHead<CFG_BAK_OBJ>(pstTrans->stObjList);
    return CFG_OK;
}

// Sends from where the transaction stands. Parked is no failure; any other has ended it.
uint32_t SendOn(CFG_BAK_TRANS *pstTrans, uint32_t uiFailStatus, CFG_LOCAL_DATA *pstLocal)
{
    // After any code but 0 and CFG_ERR_MSG_CTRLFLOW, pstTrans is gone and the notify has had
    // uiFailStatus, unless the transaction was abandoned.
    uint32_t uiRet = CFG_ExecBakTrans(pstTrans, pstLocal);
    if (uiRet && uiRet != CFG_ERR_MSG_CTRLFLOW)
        CFG_ExecBackupTransNotify(pstTrans, uiFailStatus, uiRet, PolicyOf(pstTrans, CFG_HA_POLICY_SEND_FAILED),
                                  pstLocal);
    return uiRet;
}

// Puts one chunk of the current object behind the block's header and steps to the next object
// after the last one.
uint32_t Extract(const CFG_BAK_TRANS &stTrans, uint8_t *pucOut, uint16_t *pusLen, uint8_t *pucIsEnd,
                 CFG_LOCAL_DATA *pstLocal)
{
    // The length goes in as the room for the chunk and comes out as the number of bytes written.
    CFG_BAK_OBJ *pstObj = stTrans.pstCurObj;
    if (uint32_t uiRet = pstObj->pfnExtractNext(pstObj->pvData, pusLen, pucOut, pucIsEnd, pstLocal)) {
        Fail(uiRet, "BakExtractNext");
        CFG_DiagLogBackupFailure(POLICY_EXTRACT_FAILED, nullptr, uiRet, pstLocal);
        // Only an object marked CFG_BAK_SKIP_ALL may fail without ending the event: an alarm is
        // raised and the run goes on with the next object. With any other mark the code travels up
        // through CFG_ExecBakTrans and ends the transaction.
        if (pstObj->ucIsContiueIfFail != CFG_BAK_SKIP_ALL)
            return uiRet;
        CFG_ReportBackupFailAlarm(CFG_BAKFAIL_CHECKPOINT, pstLocal);
        *pucIsEnd = 1; // asked again, it would fail again
        // A length below the chunk size is taken as what was written before the failure, and those
        // bytes are still sent. An untouched length still holds the room and would pass off the
        // whole buffer as data.
        if (*pusLen >= CFG_BAK_CHUNK_SIZE)
            *pusLen = 0; // it did not get so far as to say what it wrote
    }
    // The byte order steps below and the copy into the message trust this length, so a larger one
    // must stop here.
    if (*pusLen > CFG_BAK_CHUNK_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "BakExtractLen");
    // An empty chunk has nothing to reverse. It still goes out as a block header with length 0.
    if (!*pusLen)
        return CFG_OK;

    // A failure here is only logged and the data goes out, while a failure of the object's own
    // pfnReverse below ends the event. An object of these types that has a pfnReverse passes
    // through both.
    if (pstObj->usBakType == CFG_BACKUP_TYPE_MASTER_ATOM || pstObj->usBakType == CFG_BACKUP_TYPE_GLOBAL_MASTER_ATOM) {
        if (uint32_t uiRet = CFG_BO_HA_ReverseSysDefaultBakData(*pusLen, pucOut, pstLocal))
            CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "master atom: usBakType %u, usBakDataLen %u",
                                     pstObj->usBakType, *pusLen);
    }
    if (pstObj->pfnReverse)
        if (uint32_t uiRet = pstObj->pfnReverse(*pusLen, pucOut, 1, pstLocal)) {
            CMF_OutFmtStr(4, "CFG",
                          "Reverse back data failed, when send ha msg , EventType:%u, ObjId:%d, BakType:%u, SeqNo:%u, "
                          "IsEnd=%u",
                          stTrans.usEventType, pstObj->usBakObjId, pstObj->usBakType, stTrans.uiSeqNo, *pucIsEnd);
            return Fail(uiRet, "BakReverseByteorder");
        }
    return CFG_OK;
}

void SetChannel(DMS_MSG *pstMsg)
{
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_HA);
    pstMsg->ucMsgType = CFG_HAI_BACKUP;
}

// Only the last message is kept for repetition. A standby that missed an earlier one has to ask
// for the whole event again, which CFG_ProcBakRedoReqEvt serves.
void ResendLastMsg(const CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTrans->pvLastSeqMsg)
        return;
    // usLength is stored byte-swapped and covers header and block, so swapping it back gives the
    // number of bytes to copy.
    uint32_t uiLen = __builtin_bswap16(reinterpret_cast<const CFG_HA_MSG_HEADER *>(pstTrans->pvLastSeqMsg)->usLength);
    DMS_MSG *pstMsg = CFG_MsgFlowCtrlAlloc(pstLocal->ThisCid, pstLocal->PeerCid, uiLen);
    if (!pstMsg)
        return; // the next period tries again
    // The copy overwrites the new message from its first byte, so the channel fields have to be
    // set after it.
    memcpy(pstMsg, pstTrans->pvLastSeqMsg, uiLen);
    SetChannel(pstMsg);
    Report(CFG_SendCfgHaiMsg(pstLocal->PeerCid, pstMsg, pstLocal), "SendCfg");
}

} // namespace

bool IsStandbyListening(const CFG_LOCAL_DATA *pstLocal)
{
    return IsActiveBoard(pstLocal) && (IsStandbyReady(pstLocal) || IsBatchRunning(pstLocal->stBackupCb));
}

// The checks run from cheap to binding: refuse, finish at once, or create, compose and send. Once
// the transaction exists, failures end it through CFG_ExecBackupTransNotify, so this function must
// not run the notify for them again. *puiTransId is written only where 0 is returned.
uint32_t CFG_ExecBackupNew(uint32_t uiSvcIdx, uint32_t uiEvent, void *pvHandle, uint32_t uiMs, uint32_t *puiTransId,
                           CFG_LOCAL_DATA *pstLocal)
{
    auto usEvent = static_cast<uint16_t>(uiEvent);
    // The range is checked before the narrowed number is used: 65537 would become 1 and run event
    // 1 instead of being refused.
    const CFG_BAK_EVT_ROW *pstRow = uiEvent <= UINT16_MAX ? CFG_GetBakEventFuncTbl(usEvent, pstLocal) : nullptr;
    if (!pstRow)
        return Fail(CFG_ERR_BAK_TYPE_NOT_REG, "pstBakEvtFuncTbl");

    const bool bBatch = usEvent == CFG_BAKEVT_BATCH;
    // While a batch fills the standby, only events that the table lets through may run beside it.
    // On a board that is not active this does not refuse; the event finishes just below.
    if (!bBatch && IsActiveBoard(pstLocal) && IsBatchRunning(pstLocal->stBackupCb) &&
        !CFG_IsCanBackupOnBatchStateEvt(usEvent, pstLocal))
        return CFG_ERR_IS_ON_BATCH_BACKUP;
    // The batch needs only the active board, because it is what fills a standby that is not ready
    // yet. Any other event needs a listening standby.
    if (bBatch ? !IsActiveBoard(pstLocal) : !IsStandbyListening(pstLocal)) {
        *puiTransId = CFG_TRANS_NONE;
        // The number is written before this call, because the notify may free the caller's
        // context.
        Notify(pstRow, CFG_BAK_NOTIFY_FINISHED, CFG_OK, pvHandle, pstLocal);
        return CFG_OK;
    }

    // The number and its record come before the transaction, so that a failed allocation can be
    // traced too.
    uint32_t uiTransId = CFG_TRANS_NONE;
    CFG_AllocBakTransId(pstLocal, &uiTransId);
    CFG_BAK_TRANS_TRACE stTrace = NewTrace(uiTransId, uiSvcIdx, usEvent, pstLocal);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, 0, 0);
    CFG_BAK_TRANS *pstTrans = CFG_CreateBackupTrans(uiTransId, usEvent, pstLocal);
    // CFG_ExecBackupTransNotify needs a transaction, so its steps are done by hand in the same
    // order: trace, policy, notify.
    if (!pstTrans) {
        const uint32_t uiHaPolicy = ComposePolicy(usEvent);
        TraceEnd(stTrace, CFG_ERR_MALLOC_FAILED, uiHaPolicy);
        if (uiHaPolicy != CFG_HA_POLICY_NONE)
            CFG_ExecHaPolicyOnException(uiHaPolicy, nullptr, CFG_ERR_MALLOC_FAILED, pstLocal);
        Notify(pstRow, CFG_BAK_NOTIFY_FAILED, CFG_ERR_MALLOC_FAILED, pvHandle, pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBakTrans");
    }
    pstTrans->uiTimeOut = std::max(uiMs, CFG_BAK_MIN_TIMEOUT);
    pstTrans->pvHandle = pvHandle;
    pstTrans->uiSvcIdx = uiSvcIdx;

    if (uint32_t uiRet = Compose(pstTrans, pstRow, CFG_BAK_NOTIFY_FAILED, pstLocal))
        return uiRet;
    // With nothing to send and nobody to tell, the event is dropped. If there is a notify, an
    // event without objects still goes out as a single message with usDataSize 0 and usTransFlag
    // 1, and the standby's answer triggers the notify.
    if (!pstTrans->pstCurObj && !pstRow->pfnNotify) {
        *puiTransId = CFG_TRANS_NONE;
        TraceEnd(TraceOf(pstTrans, pstLocal), CFG_OK, CFG_HA_POLICY_NONE);
        CFG_DestroyBackupTrans(pstTrans, pstLocal);
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK, "cfg back event:%u has not object.", uiEvent);
        return CFG_OK;
    }

    // Parked counts as under way: the caller gets 0 and the number, and the rest is sent from
    // CFG_BackupCtrlFlowProc.
    uint32_t uiRet = SendOn(pstTrans, CFG_BAK_NOTIFY_FAILED, pstLocal);
    if (uiRet && uiRet != CFG_ERR_MSG_CTRLFLOW)
        return uiRet;
    *puiTransId = uiTransId;
    return CFG_OK;
}

// An unknown number is no error, as the transaction may have ended already. Otherwise the handle
// is taken away first, so whichever way the transaction goes on, the notify stays out.
uint32_t CFG_PrimaryDestroyBackupTrans(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans) {
        CFG_DEBUG("CFG_PrimaryDestroyBackupTrans: no transaction 0x%x.\r\n", uiTransId);
        return CFG_OK;
    }
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(pstTrans->usEventType, pstLocal);
    void *pvGivenUp = Abandon(*pstTrans);
    // The guard covers both returns below. An event whose handle is not owned gets null here, and
    // the handle is left to its owner.
    const Block<void> pvHandle(IsHandleOwned(pstTrans->usEventType) ? pvGivenUp : nullptr);
    // Flow control may still hold some of it, and one of several messages may get lost: the answer tells.
    if (pstRow && !IsPreparation(*pstRow) && (pstTrans->usBakState != CFG_BAK_STATE_SENT || pstTrans->uiSeqNo > 1))
        return CFG_OK;
    // Reached by a preparation in any state, and by another event that is sent completely in one
    // message (state SENT, uiSeqNo 1). With uiSeqNo 2 or more the transaction stays, and its
    // answer or its timer ends it. The transaction is destroyed even if this call fails.
    uint32_t uiRet = CFG_QuitBackupTransNotify(uiTransId, pstLocal);
    if (uiRet)
        Fail(uiRet, "QuitNotify");
    CFG_DestroyBackupTrans(pstTrans, pstLocal);
    return uiRet;
}

// Abandon runs before the notify does, so the flag is set by then and the later end of the
// transaction stays silent. A second call would hand the notify a null handle.
void NotifyAhead(CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(stTrans.usEventType, pstLocal))
        Notify(pstRow, CFG_BAK_NOTIFY_TIMEOUT, CFG_OK, Abandon(stTrans), pstLocal);
}

// Returns 0 once the last message is handed over, CFG_ERR_MSG_CTRLFLOW when parked, and any other
// code for a failure that SendOn turns into the end. Example: 75 chunks that always find memory
// leave as 30, 30 and 15 messages, parked twice in between; exactly 30 chunks leave in one go.
uint32_t CFG_ExecBakTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiSent = 0; uiSent < CFG_BAK_SLICE_MSG_NUM; ++uiSent) {
        if (uint32_t uiRet = CFG_FillBackupMsgData(pstTrans, pstLocal))
            return Fail(uiRet, "FillBackupFail");
        // The block is filled by now and waits in the transaction, so leaving the loop here loses
        // nothing.
        if (MustJoinLine(*pstTrans, pstLocal))
            break;

        // Without a message the filled block stays in the send buffer, and the resumed run starts
        // with it.
        Msg pstMsg(CFG_MsgFlowCtrlAlloc(pstLocal->ThisCid, pstLocal->PeerCid, pstTrans->usSendLen + MSG_RESERVE));
        if (!pstMsg)
            return CFG_StartFlowCtrlTaskForBackup(pstTrans, pstLocal);
        CFG_FillBackupMsg(pstTrans, pstMsg.get(), pstLocal);
        // Has to come before sending: the last message is copied for resending, and after
        // release() it is no longer ours. On failure the message is still held by pstMsg.
        if (uint32_t uiRet = CFG_UpdateBackupTransBeforeSendMsg(pstTrans, pstMsg.get(), pstLocal))
            return Fail(uiRet, "UpdateTransFail");

        // A lost message shows on the standby as a gap, or as an answer that does not come.
        pstTrans->uiSendRet = CFG_SendCfgHaiMsg(pstLocal->PeerCid, pstMsg.release(), pstLocal);
        // Recorded for the trace, but the loop goes on as if the message had left.
        if (pstTrans->uiSendRet)
            Fail(pstTrans->uiSendRet, "SndHaMsgFail");
        // Filling has already stepped past the last object, so null means that the message just
        // sent was the final one.
        if (!pstTrans->pstCurObj)
            return CFG_OK;
    }

    // Others have their turn: the notice comes back behind all messages that wait already.
    if (uint32_t uiRet = CFG_InnerFlowCtrlNotify(pstLocal))
        return Fail(uiRet, "InnerFlowCtrlFail");
    // Parks the transaction and thereby returns CFG_ERR_MSG_CTRLFLOW, also when it had to join the
    // line.
    return CFG_StartFlowCtrlTaskForBackup(pstTrans, pstLocal);
}

// *pusLen is the room for header and chunk on entry and the bytes used on return. The step to the
// next object is made here, before the block is sent, so a block must not be extracted twice.
uint32_t CFG_BakTransGetNext(CFG_BAK_TRANS *pstTrans, uint16_t *pusBlock, uint16_t *pusLen, uint8_t *pucContinue,
                             CFG_LOCAL_DATA *pstLocal)
{
    *pucContinue = CFG_BAK_STOP;
    // An event without objects yields length 0 and no error.
    if (!pstTrans->stObjList.uiCount) {
        *pusLen = 0;
        return CFG_OK;
    }
    CFG_BAK_OBJ *pstObj = pstTrans->pstCurObj;
    // A filled list without a current object means that a block was asked for after the end.
    if (!pstObj || !pstObj->pfnExtractNext)
        return Fail(CFG_ERR_PARA_NULLPTR, "pfnExtractNext");

    auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(pusBlock);
    auto usLen = static_cast<uint16_t>(*pusLen - sizeof(CFG_CFGI_BLOCK));
    // An extractor that does not touch the flag ends its object after one chunk. One that has more
    // sets another value than 1 and is asked again for the next message.
    uint8_t ucIsEnd = 1;
    if (uint32_t uiRet = Extract(*pstTrans, reinterpret_cast<uint8_t *>(pstBlock + 1), &usLen, &ucIsEnd, pstLocal))
        return uiRet;

    *pucContinue = pstObj->ucIsContiueIfFail;
    pstBlock->usType = pstObj->usBakType;
    pstBlock->usLen = usLen;
    CMF_HA_DiagBak(pstTrans->usEventType, pstObj->usBakType, __func__, pstLocal);
    // An object of several chunks stays current until its last one; after the last object this
    // becomes null.
    if (ucIsEnd == 1)
        pstTrans->pstCurObj = reinterpret_cast<CFG_BAK_OBJ *>(PLT_ListNext(&pstTrans->stObjList, &pstObj->stNode));
    *pusLen = static_cast<uint16_t>(usLen + sizeof(CFG_CFGI_BLOCK));
    return CFG_OK;
}

uint32_t CFG_FillBackupMsgData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (pstTrans->usSendLen)
        return CFG_OK; // filled before flow control parked the transaction
    // Taken before extraction, which may already move on to the next object.
    pstTrans->usSendObjId = pstTrans->pstCurObj ? pstTrans->pstCurObj->usBakObjId : 0;
    pstTrans->usSendLen = CFG_BAK_BLOCK_SIZE;
    // Clears what the previous block left, so a shorter chunk is not followed by old bytes and an
    // event without objects shows type 0.
    memset(pstTrans->aucSendBuf, 0, sizeof(pstTrans->aucSendBuf));
    uint32_t uiRet = CFG_BakTransGetNext(pstTrans, reinterpret_cast<uint16_t *>(pstTrans->aucSendBuf),
                                         &pstTrans->usSendLen, &pstTrans->ucSendIsContiueIfFail, pstLocal);
    if (!uiRet)
        return CFG_OK;
    // A length above 0 would mark the buffer as filled.
    pstTrans->usSendLen = 0;
    return Fail(uiRet, "BakTrans");
}

// The total length and the transaction number are byte-swapped, 0x01020304 becoming 0x04030201;
// the other fields written here are not. Only the answer bit of the flags is cleared.
void CFG_InitBackupMsgHeader(DMS_MSG *pstMsg, uint16_t usBlockLen, CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *)
{
    auto usLen = static_cast<uint16_t>(usBlockLen + sizeof(CFG_HA_MSG_HEADER));
    CFG_CommMsgLenSet(pstMsg, usLen);
    SetChannel(pstMsg);
    auto &stHead = *reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
    stHead.usLength = __builtin_bswap16(usLen);
    stHead.ucFlags &= static_cast<uint8_t>(~CFG_HA_FLAG_RSP);
    stHead.uiTransNo = __builtin_bswap32(pstTrans->uiTransId);
    stHead.usBakEvtType = pstTrans->usEventType;
    stHead.usTransFlag = 0;
    stHead.usBakObjId = pstTrans->usSendObjId;
    stHead.ucMsgVersion = CFG_BAK_FORMAT_VERSION;
}

void CFG_FillBackupMsg(CFG_BAK_TRANS *pstTrans, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_InitBackupMsgHeader(pstMsg, pstTrans->usSendLen, pstTrans, pstLocal);
    auto &stHead = *reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
    memcpy(&stHead + 1, pstTrans->aucSendBuf, pstTrans->usSendLen);
    // The transaction's counter is raised only afterwards, in CFG_UpdateBackupTransBeforeSendMsg,
    // hence the + 1 here. Swapping the two calls would number the messages wrongly.
    stHead.uiSeqNo = pstTrans->uiSeqNo + 1;
    stHead.usBlockNum = 1;
    stHead.usDataSize = pstTrans->usSendLen;
    stHead.ucIsContiueIfFail = pstTrans->ucSendIsContiueIfFail;
    // 1 marks the last message of the event.
    stHead.usTransFlag = pstTrans->pstCurObj ? 0 : 1;
    // Marks the buffer as used up, so the next CFG_FillBackupMsgData extracts a new block.
    pstTrans->usSendLen = 0;
}

uint32_t CFG_UpdateBackupTransBeforeSendMsg(CFG_BAK_TRANS *pstTrans, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    ++pstTrans->uiSeqNo;
    // The wait for an answer starts with the last message, as one answer covers the whole event.
    // Earlier messages only raise the counter.
    if (!pstTrans->pstCurObj) {
        pstTrans->usBakState = CFG_BAK_STATE_SENT;
        pstTrans->uiTimerCount = CFG_BAK_RESEND_NUM;
        // A loop timer: with uiTimerCount 3, the first three periods resend and the fourth gives
        // up, so silence lasts about 4 * uiTimeOut, and longer while a batch runs.
        pstTrans->pstBakupTimer =
            CFG_CreateNStartLoopTimer(CFG_TIMER_BACKUP_RSP, pstTrans->uiTimeOut, pstTrans, pstLocal);
        if (!pstTrans->pstBakupTimer)
            return Fail(CFG_ERR_START_TIMER_FAILED, "pstBakupTimer");
        pstTrans->pvLastSeqMsg = CFG_CopyHaiMsg(pstMsg, pstLocal);
        if (!pstTrans->pvLastSeqMsg)
            return Fail(CFG_ERR_MALLOC_FAILED, "pvLastSeqMsg");
    }
    TraceProgress(pstTrans, pstLocal);
    return CFG_OK;
}

// Success is not 0 here but CFG_ERR_MSG_CTRLFLOW, which callers pass up as "parked". The raised
// count lets the transaction past MustJoinLine when it resumes.
uint32_t CFG_StartFlowCtrlTaskForBackup(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    pstTrans->pstFlowCtrlTask =
        CFG_CreateFlowCtrlTask(CFG_CTRLFLOW_BACKUP, pstLocal->PeerCid, pstTrans, PARKED_MS, pstLocal);
    if (!pstTrans->pstFlowCtrlTask)
        return Fail(CFG_ERR_CREATE_FCTASK_FAILED, "CrtFCTask");
    ++pstTrans->usFlowCtrlCount;
    pstTrans->usBakState = CFG_BAK_STATE_PARKED;
    TraceProgress(pstTrans, pstLocal);
    return CFG_ERR_MSG_CTRLFLOW;
}

// The board sends this to itself. A transaction that stopped after its slice, and not for want of
// memory, might otherwise have nothing to wake it.
uint32_t CFG_InnerFlowCtrlNotify(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_HaiMsgNotify(pstLocal->ThisCid, CFG_HAI_FLOW_CTRL, pstLocal);
}

uint32_t CFG_BackupCtrlFlowProc(uint32_t uiEvent, void *pvTrans, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstTrans = static_cast<CFG_BAK_TRANS *>(pvTrans);
    if (!pstTrans)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstBakTrans");
    Note("CtrlFlowEvent", uiEvent);
    // The old task goes first, because sending may park the transaction again and store a new task
    // in the same field.
    if (pstTrans->pstFlowCtrlTask) {
        CFG_DestroyCtrlFlowTask(pstTrans->pstFlowCtrlTask, pstLocal);
        pstTrans->pstFlowCtrlTask = nullptr;
    }
    if (uiEvent == CFG_CTRLFLOW_TIMEOUT) {
        CFG_ExecBackupTransNotify(pstTrans, CFG_BAK_NOTIFY_TIMEOUT, CFG_ERR_MSG_FLOWCTRL_TIMEOUT,
                                  PolicyOf(pstTrans, CFG_HA_POLICY_NO_ANSWER), pstLocal);
    } else if (uiEvent == CFG_CTRLFLOW_RELEASED) {
        // The call that started the event returned long ago, so a failure now reaches the notify
        // as FINISHED with a code. After any result but parked, pstTrans may be gone and is not
        // touched.
        uint32_t uiRet = SendOn(pstTrans, CFG_BAK_NOTIFY_FINISHED, pstLocal);
        if (uiRet != CFG_ERR_MSG_CTRLFLOW)
            return uiRet;
        KeepPlaceInLine(*pstTrans, pstLocal);
        return CFG_ERR_MSG_CTRLFLOW_SAME;
    }
    return CFG_OK;
}

// An answer ends the transaction whether it is good or bad: the status is FINISHED in both cases
// and uiResult tells them apart. It is dropped if the standby is neither ready nor being filled.
uint32_t CFG_ProcBakRspRslt(uint32_t uiTransId, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsStandbyReady(pstLocal) && !IsBatchRunning(pstLocal->stBackupCb))
        return CFG_OK;
    if (IsNoSpace(uiResult)) // also of an event that nobody waits for
        CFG_ReportBackupFailAlarm(CFG_BAKFAIL_NO_SPACE, pstLocal);
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans) {
        CFG_DEBUG("BackupFrm: The backup trans was not exist, TransId: %u, BakRst:0x%x \r\n", uiTransId, uiResult);
        return CFG_ERR_BAKTRANS_NOT_EXIST;
    }
    if (!CFG_GetBakEventFuncTbl(pstTrans->usEventType, pstLocal))
        return Fail(CFG_ERR_BAK_TYPE_NOT_REG, "pstBakEvtFuncTbl");
    // A bad answer leads to STANDBY_FAILED for the batch as well; PolicyOf is not asked here.
    CFG_ExecBackupTransNotify(pstTrans, CFG_BAK_NOTIFY_FINISHED, uiResult,
                              uiResult ? CFG_HA_POLICY_STANDBY_FAILED : CFG_HA_POLICY_NONE, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ProcBakRspTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = pstPara ? TimerOwner<CFG_BAK_TRANS>(pstPara) : nullptr;
    if (!pstTrans) {
        CFG_DEBUG("CFG_ProcBakRspTimeout: no transaction.\r\n");
        return CFG_OK;
    }
    // Keeps the number of resends within its limit, whatever the field held.
    pstTrans->uiTimerCount = std::min(pstTrans->uiTimerCount, CFG_BAK_RESEND_NUM);
    if (pstTrans->uiTimerCount) {
        // The standby may be busy with a batch for as long as it takes.
        if (!IsBatchRunning(pstLocal->stBackupCb))
            --pstTrans->uiTimerCount;
        // During a batch the message is repeated each period without using up the count.
        ResendLastMsg(pstTrans, pstLocal);
        return CFG_OK;
    }

    uint32_t uiPolicy = PolicyOf(pstTrans, CFG_HA_POLICY_NO_ANSWER), uiMsgNum = 0;
    // The queue length serves only the log line below.
    QEB_GetCompQueMsgNum(pstLocal->ThisCid, QEB_MSG_QUE_ID_APP_1ST, &uiMsgNum);
    CMF_DiagLogReportFailure(
        pstLocal->ThisCid, CFG_ERR_MSG_PROC_TIME_OUT,
        "CFG_ProcBakRspTimeout Backup Evt:%hu, BakType:%hu, uiHaPolicy:%u, uiTransId:0x%x, FlowCtrlCount:%u, "
        "LastBakState:%u, MsgNum:%u.",
        pstTrans->usEventType, TraceOf(pstTrans, pstLocal).CurBakType, uiPolicy, pstTrans->uiTransId,
        pstTrans->usFlowCtrlCount, pstTrans->usBakState, uiMsgNum);
    CFG_ExecBackupTransNotify(pstTrans, CFG_BAK_NOTIFY_TIMEOUT, CFG_ERR_MSG_PROC_TIME_OUT, uiPolicy, pstLocal);
    return CFG_OK;
}

// Each pass destroys the head, so the list shrinks unless a notify adds to it. An event other than
// the batch that a notify starts is added only while IsStandbyListening holds; otherwise it
// finishes inside its call.
void CFG_ProcBakBackgoneEvt(CFG_LOCAL_DATA *pstLocal)
{
    // A notify may end other transactions or start new ones, so always the first one.
    while (CFG_BAK_TRANS *pstTrans = ListHead<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList))
        CFG_ExecBackupTransNotify(pstTrans, CFG_BAK_NOTIFY_STANDBY_GONE, CFG_OK, CFG_HA_POLICY_NONE, pstLocal);
}

// Runs the event anew under the same number: clear, compose from the kept handle, send from the
// first object. The objects are thus built from the state of now, not from that of the first run.
uint32_t CFG_ProcBakRedoReqEvt(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal);
    if (!pstTrans) {
        CFG_DEBUG("CFG_ProcBakRedoReqEvt: no transaction 0x%x.\r\n", uiTransId);
        return CFG_OK;
    }
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(pstTrans->usEventType, pstLocal);
    if (!pstRow)
        return Fail(CFG_ERR_BAK_TYPE_NOT_REG, "pstBakEvtFuncTbl");
    if (pstTrans->uiAbandoned) {
        // What it was composed from is gone, so the standby stays without it.
        CFG_ExecBackupTransNotify(pstTrans, CFG_BAK_NOTIFY_FAILED, CFG_ERR_CONFIG_ASYNC, CFG_HA_POLICY_NO_ANSWER,
                                  pstLocal);
        return CFG_OK;
    }
    // Must precede Compose, which appends to the object list and would otherwise add to the old
    // one.
    CFG_ClearBackupTrans(pstTrans, pstLocal);
    uint32_t uiRet = Compose(pstTrans, pstRow, CFG_BAK_NOTIFY_FINISHED, pstLocal);
    if (!uiRet)
        uiRet = SendOn(pstTrans, CFG_BAK_NOTIFY_FINISHED, pstLocal);
    // Parked is success for the caller; other codes mean that the transaction has ended.
    return uiRet == CFG_ERR_MSG_CTRLFLOW ? CFG_OK : uiRet;
}

// The order matters: trace and policy still read the transaction, the handle and the flag are
// saved from it, and the notify comes after its destruction. Callers must not use pstTrans
// afterwards.
void CFG_ExecBackupTransNotify(CFG_BAK_TRANS *pstTrans, uint32_t uiStatus, uint32_t uiResult, uint32_t uiHaPolicy,
                               CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_EVT_ROW *pstRow = CFG_GetBakEventFuncTbl(pstTrans->usEventType, pstLocal);
    // Without a table row there is no notify to run, and neither trace nor policy is applied.
    if (!pstRow) {
        CFG_DestroyBackupTrans(pstTrans, pstLocal);
        return;
    }
    TraceEnd(TraceOf(pstTrans, pstLocal), uiResult, uiHaPolicy);
    if (uiHaPolicy != CFG_HA_POLICY_NONE)
        CFG_ExecHaPolicyOnException(uiHaPolicy, pstTrans, uiResult, pstLocal);
    void *pvHandle = pstTrans->pvHandle;
    const bool bAwaited = !pstTrans->uiAbandoned;
    CFG_DestroyBackupTrans(pstTrans, pstLocal);
    if (bAwaited)
        Notify(pstRow, uiStatus, uiResult, pvHandle, pstLocal);
}

// Works from the newest trace record and not from the transaction, so a null one is fine. The
// policy printed is the argument, while the result inside the text is the one in the record, which
// may not be complete yet when Extract calls.
void CFG_DiagLogBackupFailure(uint32_t uiHaPolicy, const CFG_BAK_TRANS *, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    void *pvCursor = nullptr;
    const auto *pstRec = static_cast<const CFG_BAK_TRANS_TRACE *>(CMF_DebugInfoLast(CFG_DBG_TYPE_BAK_TRANS, &pvCursor));
    if (!pstRec)
        return;
    const QEB_SYSTIME &stStart = pstRec->BakStartTime, &stEnd = pstRec->BakEndTime;
    char szText[512];
    // A text longer than 511 characters is cut, not written past the buffer.
    snprintf(szText, sizeof(szText),
             "CFG execute backup exception:CompHaRole =%u, TransId=0x%x, BakEvt=%u, SeqNo=0x%x, CurBakType=%u, "
             "FlowCtrlCount=%u, LastBakState=%u, TimerCount=%u, BakRet=0x%x, HaPolicy=%u, MsgSendRet=0x%x, "
             "BakStartTime=%04u-%02u-%02u,%02u:%02u:%02u:%04u, BakEndTime=%04u-%02u-%02u,%02u:%02u:%02u:%04u",
             pstRec->CompHaRole, pstRec->TransId, pstRec->BakEvt, pstRec->SeqNo, pstRec->CurBakType,
             pstRec->FlowCtrlCount, pstRec->LastBakState, pstRec->TimerCount, pstRec->BakRet, uiHaPolicy,
             pstRec->MsgSendRet, stStart.usYear, stStart.ucMonth, stStart.ucDay, stStart.ucHour, stStart.ucMinute,
             stStart.ucSecond, stStart.uiMillSec, stEnd.usYear, stEnd.ucMonth, stEnd.ucDay, stEnd.ucHour,
             stEnd.ucMinute, stEnd.ucSecond, stEnd.uiMillSec);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiResult, szText);
}
