/*
 * Answers an application's question whether the code it holds for a location equals the one in the
 * running database. A plain check is compared and answered at once. A restoring check first passes
 * tests of state, repetition and application status, then takes a temporary session with a shared
 * lock and, if the standby is the reference, sends the question there while the application's
 * message waits in the application queue. The standby's answer or a timeout finds that message
 * again by its context, gives lock and session back and ends the question. Restoring checks that
 * get an answer get it through CFG_MsgLocVerifyEnd, which also informs the ADM.
 */
#include "ha/verification/location_verification.h"

#include "debug/trace/save_trace.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/mass_log.h"
#include "platform/log/trace_record.h"
#include "session/lock/lock.h"
#include "session/lock/lock_trace.h"
#include "session/system_session.h"

namespace
{

// Stands in the result field of a request, and in place of the code when the standby has not
// answered in time.
constexpr uint32_t NOT_COMPARED = 0xFFFFFFFF;
// Counted in bytes from the start of the DMS_MSG, not from the end of a header.
constexpr uint32_t BLOCK_OFFSET = 44;
// How long a question may wait in the application queue for the standby.
constexpr uint32_t ANSWER_MS = 60000;

// Copies with memcpy, so the offset need not be aligned. A value that ends exactly at the
// message's length is still read: the 16-byte block at 44 needs 60 bytes. On false the value is
// untouched.
template <class T> bool ReadAt(const DMS_MSG *pstMsg, uint32_t uiOffset, T &value)
{
    if (CFG_CommMsgLenGet(pstMsg) < uiOffset + sizeof(value))
        return false;
    memcpy(&value, reinterpret_cast<const uint8_t *>(pstMsg) + uiOffset, sizeof(value));
    return true;
}

// The block as the application means it.
uint32_t ReadBlock(const DMS_MSG *pstMsg, CFG_LOC_VERI_BLOCK &stBlock)
{
    // The length check comes first in the condition, so uiOperCode is looked at only after it has
    // been filled.
    if (!ReadAt(pstMsg, BLOCK_OFFSET, stBlock) || stBlock.uiOperCode != CFG_LOC_VERI_OPER)
        return Fail(CFG_ERR_BASE, "pstAppcfgiLocVeri");
    // Just the copy is turned into host order. The message keeps network order, so EndQueued can
    // read the same message once more and get the same code.
    stBlock.ullCode = __builtin_bswap64(stBlock.ullCode);
    return CFG_OK;
}

// The defaults describe a location without a record: a failed comparison and an own code of 0.
struct Comparison {
    uint32_t uiResult = CFG_ERR_BASE;
    uint64_t ullOwnCode = 0; // the running database's
};

// A missing record and a different code both give CFG_ERR_BASE; what tells them apart is
// ullOwnCode, which stays 0 when there is no record.
Comparison Compare(uint32_t uiRdbId, uint32_t uiLocId, uint64_t ullCode)
{
    CFG_LOC_VERI_REC stRec{};
    Comparison stFound;
    if (CFGI_GetLocCfgVeriCodeRec(uiRdbId, uiLocId, &stRec) == CFG_OK) {
        stFound.ullOwnCode = stRec.ullCode;
        stFound.uiResult = stRec.ullCode == ullCode ? CFG_OK : CFG_ERR_BASE;
    }
    return stFound;
}

// Records both codes next to the result, so that a mismatch can be followed up later from the
// debug information.
void Trace(uint32_t uiLocId, uint64_t ullCode, const Comparison &stFound)
{
    CFG_APPDB_CHECK_TRACE stTrace{.LocationID = uiLocId,
                                  .ullAppMagicNum = ullCode,
                                  .ullRunningMagicNum = stFound.ullOwnCode,
                                  .Result = stFound.uiResult};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_APPDB_CHECK, &stTrace, 0, 0);
}

// The component states in which a restoring check is taken up. In other states the question is
// dropped without an answer.
bool CanVerifyIn(uint32_t uiState)
{
    switch (uiState) {
    case CFG_COMP_STATE_SMALLSYS_RUNNING:
    case CFG_COMP_STATE_FIRST_BUILDRUN_WAIT:
    case CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT:
    case CFG_COMP_STATE_DATA_READY:
    case CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU:
    case CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT:
        return true;
    default:
        return false;
    }
}

void AdjustBuildrunWait(CFG_LOCAL_DATA *pstLocal)
{
    // Starts at 1 so that a policy which can't be read counts as set. Just a successful read of 0
    // leaves the waiting state as it is.
    uint32_t uiAdjust = 1;
    if (CFG_GetCfgPolicyByType(&uiAdjust, CFG_POLICY_BUILDRUN_WAIT, pstLocal) || uiAdjust)
        CFG_AdjustWaitFirstBuildrunState(pstLocal);
}

// *pbWaits: the same question is there already.
uint32_t FindRepeated(DMS_MSG *pstMsg, bool *pbWaits, CFG_LOCAL_DATA *pstLocal)
{
    // Both ids are fetched before either queue is searched, so a failure to get one ends the
    // question as an error and is not mistaken for "not repeated".
    uint16_t usShared = CFG_QUEUE_NONE, usApp = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetShareQueueID(pstLocal->uiLrID, 0, pstLocal, &usShared))
        return Fail(uiRet, "GetShare");
    if (uint32_t uiRet = CFG_GetAppQueueID(pstLocal->uiLrID, 0, pstLocal, &usApp))
        return Fail(uiRet, "GetAppQueue");
    // A question counts as repeated in either queue; CFG_SendLocCfgVerifyReq2Bakup puts those that
    // wait for the standby into the application queue.
    if (CFG_IsSameLocCfgVeriMsg(pstMsg, usShared, pstLocal)) {
        CFG_DEBUG("Receive the loc cfg verify, but it's a resend message in share queue.\r\n");
        *pbWaits = true;
    } else if (CFG_IsSameLocCfgVeriMsg(pstMsg, usApp, pstLocal)) {
        CFG_DEBUG("Receive the loc cfg verify, but it's a resend message in app queue.\r\n");
        *pbWaits = true;
    }
    return CFG_OK;
}

// The lock is held in the session's name, so it is given back before the session is deleted.
// Failures are reported but stop neither step, because the callers go on to answer the application
// anyway.
void Release(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, uiMode, pstLocal), "CFG_UnLock");
    Report(CFG_DeleteSysTempSession(usSessionId, pstLocal), "DeleteSysTemp");
}

// The running database must not change while it is compared. Refused locks are no failure: the
// application asks again.
uint32_t LockFor(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiNumber, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stLock{};
    uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_LOCCFGVERI, &stLock, pstLocal);
    if (uiRet)
        return Fail(uiRet, "SetLockEvent");
    // The request is marked as one that may wait, and the application's message is handed to the
    // lock call along with it.
    stLock.IsReLock = 1;
    stLock.IsWait = 1;
    uiRet = CFG_LockRDBByApp(uiLrID, 0, &stLock, pstMsg, pstLocal);
    // A held lock is an expected outcome: it is logged together with the current locks and
    // returned without Fail. The caller turns this code into CFG_OK, while other errors reach its
    // own caller.
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        CMF_FileLog(pstLocal->uiFileLogId, "Loc verify(%u) lock unsuccess.", uiNumber);
        CFG_DBG_FileLogCurLock(uiLrID, 0);
        return uiRet;
    }
    return uiRet ? Fail(uiRet, "LockRDBByApp") : CFG_OK;
}

// All four conditions have to hold: the application database treats this as a case for the slave,
// HA is supported, its state is valid, and this board is the master. Otherwise the question is
// settled on this board.
bool StandbyIsReference(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    return CFG_IsSlave4Appdb(pstLocal) && stBackup.IsSupportHA == 1 && stBackup.HaState == CFG_HA_STATE_VALID &&
           stBackup.HaRole == CFG_HA_ROLE_MASTER;
}

// The block lies directly behind the header, where CFG_MakeLocCfgVerifyReq and
// CFG_MakeLocCfgVerifyRsp write it.
bool ReadPeerBlock(const DMS_MSG *pstMsg, CFG_LOC_VERI_PEER_BLOCK &stBlock)
{
    return ReadAt(pstMsg, sizeof(CFG_CFGI_MSG_HDR), stBlock);
}

// The narrowing of uiOperCode loses nothing, since the callers pass 19 or 22.
uint32_t FillAnswer(DMS_MSG *pstRsp, uint32_t uiOperCode, uint32_t uiResult, uint32_t uiSlot)
{
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstRsp, static_cast<uint16_t>(uiOperCode), uiResult, 0))
        return Fail(uiRet, "AddOpInfoArea");
    return Report(CMF_AddInfoItem(pstRsp, uiSlot), "AddInfoItem");
}

// The queued question ends, with or without an answer of the standby.
uint32_t EndQueued(CFG_WAIT_MSG_BUF *pstContext, const Comparison &stFound, uint32_t uiException,
                   CFG_LOCAL_DATA *pstLocal)
{
    // The block is read again from the queued message, because the standby's answer carries its
    // own code in place of the application's.
    CFG_LOC_VERI_BLOCK stBlock;
    uint32_t uiRet = ReadBlock(pstContext->pMsg, stBlock);
    if (!uiRet)
        uiRet = CFG_MsgLocVerifyEnd(stFound.uiResult, stFound.ullOwnCode, uiException, &stBlock, pstContext->pMsg,
                                    pstLocal);
    // Must come after the answer, which is built from the context's message. It runs for an
    // unreadable block or a failed answer as well, so the question never stays queued. The queue
    // id comes from the context itself.
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

} // namespace

uint32_t CFG_LocCfgVerifyMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LocVerify");
    uint32_t uiKind = 0;
    // The result is ignored on purpose: a message shorter than 24 bytes leaves uiKind at 0 and is
    // treated as a plain check.
    ReadAt(pstMsg, CFG_LOC_VERI_KIND_AT, uiKind);
    return uiKind == CFG_LOC_VERI_RESTORING ? CFG_LocCfgVerifyMsgProcForRestoreCheck(pstMsg, pstLocal)
                                            : CFG_LocCfgVerifyMsgProcForCommCheck(pstMsg, pstLocal);
}

// Needs neither session nor lock and does not look at the component state or the standby. The ADM
// is not told, because this path bypasses CFG_MsgLocVerifyEnd.
uint32_t CFG_LocCfgVerifyMsgProcForCommCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOC_VERI_BLOCK stBlock;
    if (uint32_t uiRet = ReadBlock(pstMsg, stBlock))
        return uiRet;
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    const Comparison stFound = Compare(uiRdbId, stBlock.uiLocId, stBlock.ullCode);
    Trace(stBlock.uiLocId, stBlock.ullCode, stFound);
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet =
            CFG_CreateLocCfgVerifyRsp(pstMsg, CFG_LOC_VERI_OPER, stFound.uiResult, stBlock.uiLocId, &pstRsp, pstLocal))
        return Fail(uiRet, "CreateLocCfg");
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstMsg), pstRsp, pstLocal), "SendAppcfgi");
}

// Runs its tests from cheap to costly and creates the session last. Several of them return CFG_OK
// without having answered: wrong state, repeated question, application not ready, no session,
// refused lock. CFG_OK therefore means that the message is dealt with, not that the application
// has its result.
uint32_t CFG_LocCfgVerifyMsgProcForRestoreCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDepDbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    CFG_LOC_VERI_BLOCK stBlock;
    if (uint32_t uiRet = ReadBlock(pstMsg, stBlock))
        return uiRet;
    if (!CanVerifyIn(pstLocal->CompState)) {
        CFG_DEBUG("cfg in state 0x%x cannot proc loc verify msg .\r\n", pstLocal->CompState);
        return CFG_OK;
    }
    CFG_LOC_STATUS_REC stLocation{};
    // The location's status record supplies uiLsId, which is the system that session and lock are
    // taken for.
    if (uint32_t uiRet = CFG_GetAndInsertLocStatusRecByLocId(uiDepDbId, stBlock.uiLocId, &stLocation, pstLocal))
        return Fail(uiRet, "GetAndInsert");
    // Done ahead of the search for repetitions, so a question asked again still adjusts the
    // waiting state.
    AdjustBuildrunWait(pstLocal);
    bool bWaits = false;
    if (uint32_t uiRet = FindRepeated(pstMsg, &bWaits, pstLocal))
        return uiRet;
    if (bWaits)
        return CFG_OK;
    CFG_APP_STATUS_REC stApp{};
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    if (uint32_t uiRet = CFG_GetAppStatusRecByCid(uiDepDbId, uiSender, &stApp, pstLocal))
        return Fail(uiRet, "GetAppStatus");
    // A status other than 0 ends the question here, before a session or lock exists that would
    // need cleaning up.
    if (stApp.uiCompStatus) {
        CMF_FileLog(pstLocal->uiFileLogId, "Loc verify(%u),appcfg ha nok.", stApp.uiLocId);
        return CFG_OK;
    }
    uint16_t usSessionId = CFG_SESSION_NONE;
    // Treated like a refused lock: logged, but no failure of the message.
    if (uint32_t uiRet = CFG_CreateSysTempSession(uiSender, pstLocal, stLocation.uiLsId, 0, &usSessionId)) {
        Fail(uiRet, "CreateSysTemp");
        CMF_FileLog(pstLocal->uiFileLogId, "Loc verify(%u),crt sess fail,ret:0x%x.", stApp.uiLocId, uiRet);
        return CFG_OK;
    }
    if (uint32_t uiRet = LockFor(usSessionId, stLocation.uiLsId, stApp.uiLocId, pstMsg, pstLocal)) {
        // Without a lock there is just the session to remove; Release would try to unlock as well.
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return uiRet == CFG_ERR_SYSTEM_LOCKED ? CFG_OK : uiRet;
    }
    // Once the request is out, lock and session stay in place on return. CFG_MsgCfgiLocVerifyRsp
    // or CFG_LocVerifyMsgTimeoutProc gives them back. A failed send falls through to the
    // comparison on this board.
    if (StandbyIsReference(pstLocal)) {
        const uint32_t uiRet = CFG_SendLocCfgVerifyReq2Bakup(usSessionId, &stBlock, pstMsg, pstLocal);
        Note(uiRet ? "LocVer2BErr" : "LocVer2BOK", uiRet);
        if (!uiRet)
            return CFG_OK; // the answer comes with the standby's
    }
    Release(stLocation.uiLsId, 0, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    // Reached without a standby to ask or after a failed send: this board's own record decides.
    const Comparison stFound = Compare(uiRdbId, stBlock.uiLocId, stBlock.ullCode);
    return CFG_MsgLocVerifyEnd(stFound.uiResult, stFound.ullOwnCode, 0, &stBlock, pstMsg, pstLocal);
}

// Two questions are the same if interface, sub-interface, message type and location agree. Neither
// sender nor code is compared, so a question with a new code for a location that already waits
// counts as repeated too.
bool CFG_IsSameLocCfgVeriMsg(DMS_MSG *pstMsg, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOC_VERI_BLOCK stNew, stOld;
    // A queue id out of range, missing queues or a message too short for the block all mean "not
    // found", and the caller treats the question as new.
    if (usQueueId >= pstLocal->QueueNum || !pstLocal->pstWaitQueue || !ReadAt(pstMsg, BLOCK_OFFSET, stNew))
        return false;
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (stContext.pMsg && stContext.ucIntf == CFG_CommMsgIntfGet(pstMsg) &&
            stContext.ucSubIntf == CFG_CommMsgSubIntfGet(pstMsg) && stContext.usMsgType == pstMsg->ucMsgType &&
            ReadAt(stContext.pMsg, BLOCK_OFFSET, stOld) && stOld.uiLocId == stNew.uiLocId)
            return true;
    return false;
}

// ---- The other board

uint32_t CFG_SendLocCfgVerifyReq2Bakup(uint16_t usSessionId, const CFG_LOC_VERI_BLOCK *pstBlock, DMS_MSG *pstMsg,
                                       CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[LocVerify %u-1]Send the location verify to backup.\r\n", pstBlock->uiLocId);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    // Queued before the request is sent, so the context is already there when the answer or the
    // timeout comes.
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstMsg, pstLocal, usQueueId, ANSWER_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    DMS_MSG *pstReq = nullptr;
    uint32_t uiRet = CFG_MakeLocCfgVerifyReq(usSessionId, pstBlock->uiLocId, pstBlock->ullCode, &pstReq, pstLocal);
    if (uiRet) {
        Fail(uiRet, "MakeLocCfg");
    } else {
        // Session and transaction number are the key under which CFG_MsgCfgiLocVerifyRsp looks for
        // this context. They have to be set before sending.
        pstContext->usSessionId = usSessionId;
        pstContext->uiTransNo = MsgTransNo(pstReq);
        CFG_CommMsgSendIdSet(pstReq, 0);
        uiRet = CFG_MsgSend(pstLocal->PeerCid, pstReq, pstLocal);
        CMF_FileLog(pstLocal->uiFileLogId, "Send loc verify(%u) to backup,ret:0x%x.", pstBlock->uiLocId, uiRet);
    }
    if (uiRet) {
        // A question whose request did not go out must not wait for an answer; the caller settles
        // it on this board instead.
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    CFG_DEBUG("[LocVerify %u-2]Send the location verify to backup successfully.\r\n", pstBlock->uiLocId);
    return CFG_OK;
}

// Builds the request for the standby and for the ADM alike. ullCode is expected in host order, as
// ReadBlock delivers it, and is not swapped again on either side.
uint32_t CFG_MakeLocCfgVerifyReq(uint16_t usSessionId, uint32_t uiLocId, uint64_t ullCode, DMS_MSG **ppstReq,
                                 CFG_LOCAL_DATA *pstLocal)
{
    // The length in the block leaves out its CFG_CFGI_BLOCK head, whereas usDataLen below counts
    // the whole block of 20 bytes.
    const CFG_LOC_VERI_PEER_BLOCK stBlock{CFG_BLOCK_LOC_VERI, sizeof(stBlock) - sizeof(CFG_CFGI_BLOCK), uiLocId,
                                          ullCode, NOT_COMPARED};
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    DMS_MSG *pstReq = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(stBlock));
    if (!pstReq)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstReq);
    stHead.ucMsgType = CFG_CFGI_LOC_VERIFY;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    stHead.ucBlockSeq = 0;
    stHead.usDataLen = sizeof(stBlock);
    memcpy(&stHead + 1, &stBlock, sizeof(stBlock));
    *ppstReq = pstReq;
    return CFG_OK;
}

// Starts from a copy of the request and overwrites what differs, so the transaction number by
// which the asking board finds its context is kept.
uint32_t CFG_MakeLocCfgVerifyRsp(DMS_MSG *pstReq, uint32_t uiResult, uint64_t ullCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOC_VERI_PEER_BLOCK stBlock;
    DMS_MSG *pstRsp = ReadPeerBlock(pstReq, stBlock) ? CFG_CopyRelMsg(pstReq) : nullptr;
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CFG_CopyMsg");
    stBlock.uiResult = uiResult;
    stBlock.ullCode = ullCode;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstRsp);
    // Replaces the bits under the mask with those of a final response and keeps the others from
    // the request.
    stHead.usTransType = (stHead.usTransType & ~CFG_MSGTRANS_MASK) | CFG_MSGTRANS_TYPE_TER_RSP;
    stHead.uiSenderId = pstLocal->ThisCid;
    memcpy(&stHead + 1, &stBlock, sizeof(stBlock));
    // Sender and receiver of the request change places.
    CFG_CommMsgSendIdSet(pstRsp, CFG_CommMsgRecvIdGet(pstReq));
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// The asked board's side: it compares the code with its own running database and returns its
// result and its own code. Nothing is queued here, so the question is finished once the answer is
// sent. The trace is written last and is missing if sending fails.
uint32_t CFG_MsgCfgiLocVerifyReq(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_LOC_VERI_PEER_BLOCK stBlock;
    if (!pstReq || !pstLocal || !ReadPeerBlock(pstReq, stBlock))
        return Fail(CFG_ERR_COMPMSG_INVALID, "LocVerifyReq");
    CFG_DEBUG("[LocVerify %u-3]Receive the location verify from primary.\r\n", stBlock.uiLocId);
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    const Comparison stFound = Compare(uiRdbId, stBlock.uiLocId, stBlock.ullCode);
    CFG_DEBUG("[LocVerify %u]VeriCode 0x%llx from appcfg, VeriCode 0x%llx from RDB.\r\n", stBlock.uiLocId,
              static_cast<unsigned long long>(stBlock.ullCode), static_cast<unsigned long long>(stFound.ullOwnCode));
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_MakeLocCfgVerifyRsp(pstReq, stFound.uiResult, stFound.ullOwnCode, &pstRsp, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_MsgSend(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal))
        return Fail(uiRet, "MsgSend");
    CFG_DEBUG("[LocVerify %u-4]send the location verify %u respone msg to primary.\r\n", stBlock.uiLocId,
              stFound.uiResult);
    Trace(stBlock.uiLocId, stBlock.ullCode, stFound);
    return CFG_OK;
}

// Back on the asking board, the standby's result is taken as it stands; the local database is not
// compared again.
uint32_t CFG_MsgCfgiLocVerifyRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_LOC_VERI_PEER_BLOCK stBlock;
    if (!pstRsp || !pstLocal || !ReadPeerBlock(pstRsp, stBlock))
        return Fail(CFG_ERR_COMPMSG_INVALID, "LocVerifyRsp");
    CFG_DEBUG("[LocVerify %u-5]Receive the location verify respone msg from backup.\r\n", stBlock.uiLocId);
    CMF_FileLog(pstLocal->uiFileLogId, "Rc backup Loc verify rsp (%u).", stBlock.uiLocId);
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstRsp, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    // An answer that arrives after the timeout finds no context and is refused, so a question
    // can't be ended twice.
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, MsgTransNo(pstRsp), pstLocal);
    if (!pstContext || pstContext->usMsgType != CFG_APPCFGI_LOC_VERIFY)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsg");
    // Given back once a matching context is known, so a late answer can't unlock anything.
    Release(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    return EndQueued(pstContext, {stBlock.uiResult, stBlock.ullCode}, 0, pstLocal);
}

// Ends a question the standby left open. The application gets a failed result, so it is not left
// waiting for an answer that may never come.
uint32_t CFG_LocVerifyMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LocVerify");
    Note("LocVer2BTOut", pstContext->usSessionId);
    // Zeroed because the read below may fail and its result is ignored; the block serves the debug
    // text here, and EndQueued checks it again.
    CFG_LOC_VERI_BLOCK stBlock{};
    ReadBlock(pstContext->pMsg, stBlock);
    CFG_DEBUG("[LocVerify %u-Timeout]Receive the location verify timeout msg.\r\n", stBlock.uiLocId);
    uint32_t uiLrID = 0, uiVrID = 0;
    // If the session's domain can't be found, there is nothing to unlock with, but the queued
    // question still has to end below.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstContext->usSessionId, &uiLrID, &uiVrID, pstLocal))
        Fail(uiRet, "GetDomainID");
    else
        Release(uiLrID, uiVrID, pstContext->usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal);
    // The exception flag of 1 keeps this result from being passed on to the ADM.
    return EndQueued(pstContext, {CFG_ERR_BASE, NOT_COMPARED}, 1, pstLocal);
}

// ---- The end

uint32_t CFG_MsgLocVerifyEnd(uint32_t uiResult, uint64_t ullCode, uint32_t uiException,
                             const CFG_LOC_VERI_BLOCK *pstBlock, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    Trace(pstBlock->uiLocId, pstBlock->ullCode, {uiResult, ullCode});
    // The application sees from the operation code which kind of system answered: 22 while the
    // small system runs, otherwise 19.
    const uint32_t uiOperCode =
        pstLocal->CompState == CFG_COMP_STATE_SMALLSYS_RUNNING ? CFG_LOC_VERI_OPER_SMALLSYS : CFG_LOC_VERI_OPER;
    CMF_FileLog(pstLocal->uiFileLogId, "Loc verify(%u) end,veriRslt:%u, exception:%u, opcode:%u.", pstBlock->uiLocId,
                uiResult, uiException, uiOperCode);
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateLocCfgVerifyRsp(pstMsg, uiOperCode, uiResult, pstBlock->uiLocId, &pstRsp, pstLocal))
        return Fail(uiRet, "CreateLocCfg");
    if (uint32_t uiRet = CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstMsg), pstRsp, pstLocal))
        return Fail(uiRet, "SendAppcfgi");
    // Reached after the application's answer went out. The ADM gets the application's code,
    // whatever the result was, and a failure to send is noted but does not change the return
    // value.
    if (!uiException)
        Note("SndLocVritoADM", CFG_SendLocCfgVerifyReq2ADM(1, pstBlock->uiLocId, pstBlock->ullCode, pstLocal));
    return CFG_OK;
}

uint32_t CFG_SendLocCfgVerifyReq2ADM(uint16_t usSessionId, uint32_t uiLocId, uint64_t ullCode, CFG_LOCAL_DATA *pstLocal)
{
    const PARALLEL_SELECTER &stAdm = pstLocal->stHa.stAdm;
    // Without an ADM the request isn't even built. With several, the first one is asked, and no
    // context is queued for a reply.
    if (!stAdm.uiCount)
        return CFG_ERR_INVALID_ID;
    DMS_MSG *pstReq = nullptr;
    if (uint32_t uiRet = CFG_MakeLocCfgVerifyReq(usSessionId, uiLocId, ullCode, &pstReq, pstLocal))
        return uiRet;
    return CFG_MsgSend(stAdm.auiCid[0], pstReq, pstLocal);
}

uint32_t CFG_CreateLocCfgVerifyRsp(DMS_MSG *pstMsg, uint32_t uiOperCode, uint32_t uiResult, uint32_t uiLocId,
                                   DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    Note("LocVeriRslt", uiResult);
    CFG_DEBUG("The location %u cfg verify result is 0x%x.", uiLocId, uiResult);
    uint32_t uiSlot = 0;
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_SLOT, &uiSlot))
        return Fail(uiRet, "GetEnvValue");
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstMsg, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstNew))
        return Fail(uiRet, "CreateOneMsg");
    // Owns the new message until release, so it does not leak if filling it fails. *ppstRsp is set
    // on success alone.
    Msg rsp(pstNew);
    if (uint32_t uiRet = FillAnswer(rsp.get(), uiOperCode, uiResult, uiSlot))
        return uiRet;
    *ppstRsp = rsp.release();
    return CFG_OK;
}
