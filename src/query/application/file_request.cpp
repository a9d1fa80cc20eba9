/*
 * Takes an application's request for its configuration file to the ADM and brings the answer back.
 * A request is checked, its locations are mapped to one domain, a lock and a temporary session are
 * taken, and the request is queued as a context before a translated copy goes out, either directly
 * or after the standby has been asked. The answer finds that context again, is relayed under the
 * request's own transaction number, and then lock and session are released; a timeout ends in the
 * same releases with a refusal. Both ends meet in stQuery.uiCfgFileReqNum, the count of requests
 * at the ADM, which has to go up and down once for each request because a waiting buildrun starts
 * its delay timer when it is zero.
 */
#include "query/application/file_request.h"

#include <algorithm>
#include <vector>

#include "backup/tell_standby.h"
#include "debug/trace/delay_log.h"
#include "debug/trace/transaction_trace.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/os_node.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/named_timer.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/mass_log.h"
#include "platform/log/trace_record.h"
#include "query/application/adm_choice.h"
#include "query/application/data_request.h"
#include "query/application/file_request_repeat.h"
#include "session/lock/lock.h"
#include "session/lock/lock_trace.h"
#include "session/lock/startup_lock.h"
#include "session/system_session.h"

namespace
{

// Both sizes count from the start of the message, so they are also the offsets at which the first
// block begins.
constexpr uint32_t APP_HEAD = sizeof(CFG_APPCFGI_MSG_HDR), CFGI_HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);
// The fixed part of a file request. The location ids follow it, so a block with n of them needs
// FILE_HEAD + 4 * n bytes.
constexpr uint32_t FILE_HEAD = offsetof(CFG_CFGFILE_REQ, auiLocId);
// Values of usType from 0 to 3 pass the check.
constexpr uint16_t TYPE_LIMIT = 4;
// A request with two or more blocks must have one of these two as its second.
constexpr uint16_t BLOCK_OPERATION = 19, BLOCK_SMOOTH = 38;
constexpr uint8_t FLAG_CARRIED = 0x20; // of the flags: goes on to the ADM

// How blocks are called by applications and by the ADM. Others stay behind on the way there.
struct BlockName {
    uint16_t usApp, usAdm;
};
// Used for requests alone. Answers have their two file types turned back in CFG_TransCfgFileRsp,
// so a new file type needs an entry in both places.
constexpr BlockName BLOCKS[] = {
    {CFG_BLOCK_APPDB_FILE, CFG_BLOCK_ADM_APPDB_FILE},
    {BLOCK_OPERATION, 160},
    {33, 159},
    {BLOCK_SMOOTH, CFG_BLOCK_SMOOTH_TYPE},
    {CFG_BLOCK_VERICODE_FILE, CFG_BLOCK_ADM_VERICODE_FILE},
};

// Calls fnBlock(block, length) for the blocks that lie whole within the bytes.
template <class Fn> void ForEachBlock(uint8_t *pucData, uint32_t uiLen, uint16_t usNum, Fn fnBlock)
{
    // Ends at the announced number of blocks or at the first one that does not fit, whichever
    // comes first. With a block head of 4 bytes and 20 bytes of data, a first block of usLen 8
    // puts the second at 12; if that has usLen 6 it would end at 22, so it is not handed over and
    // the walk is over.
    for (uint32_t uiAt = 0; usNum > 0 && uiAt + BLOCK_HEAD <= uiLen; --usNum) {
        auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(pucData + uiAt);
        const uint32_t uiBlock = BLOCK_HEAD + pstBlock->usLen;
        if (uiAt + uiBlock > uiLen)
            return;
        fnBlock(pstBlock, uiBlock);
        // The step uses the length read before the call, so fnBlock may rewrite the block in
        // place.
        uiAt += uiBlock;
    }
}

uint32_t DataLen(const DMS_MSG *pstMsg, uint32_t uiHead, uint16_t usDataLen)
{
    const uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    // Takes the smaller of what the message really carries and what its head claims. A message no
    // longer than its head gives 0, which also keeps the unsigned subtraction from wrapping.
    return uiLen > uiHead ? std::min<uint32_t>(uiLen - uiHead, usDataLen) : 0;
}

void Trace(const DMS_MSG *pstReq, CFG_APPDB_REQ_PROC enProc, uint32_t uiResult)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_APPDB_REQ, const_cast<DMS_MSG *>(pstReq), enProc, uiResult);
}

// The domain in which a location's configuration is served.
uint32_t DomainOf(uint32_t uiDepDbId, uint32_t uiLocId, uint32_t *puiLrID, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOC_STATUS_REC stLoc{};
    if (uint32_t uiRet = CFG_GetLocStatusRecByLocId(uiDepDbId, uiLocId, &stLoc, pstLocal))
        return Fail(uiRet, "GetLocStatus");
    // Three cases follow. If this system is 3, a location in 3/2 yields 3/2, and a location in
    // system 5 is an error. If this system is 0, a location in 5/2 yields 0/0. The output ids are
    // written in the error case, too, so callers must go by the return value.
    const uint32_t uiOwnLs = OwnLogicalSystem();
    *puiLrID = stLoc.uiLsId;
    *puiVrID = stLoc.uiVsId;
    if (stLoc.uiLsId == uiOwnLs)
        return CFG_OK;
    if (uiOwnLs)
        return Fail(CFG_ERR_PARA_INVALID, "GetEnvValue");
    *puiLrID = *puiVrID = 0; // logical system 0 serves the others, too
    return CFG_OK;
}

// What a request holds while the ADM works for it: a lock and a temporary session.
struct Grant {
    // The lock is taken per logical system; the virtual id that goes with it is 0 in GiveBack.
    uint32_t uiLrID;
    uint16_t usSessionId = CFG_SESSION_NONE;

    void GiveBack(uint32_t uiMode, CFG_LOCAL_DATA *pstLocal) const
    {
        // The lock is released first because CFG_UnLock is told the session that holds it. A
        // failure here does not keep the session from being deleted.
        Report(CFG_UnLock(uiLrID, 0, usSessionId, uiMode, pstLocal), "CFG_UnLock");
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    }
};

// Fills up as the work proceeds: CFG_MsgGetCfgFileReqProc_Normal sets the request, the location
// and the grant, then Serve adds the ADM, the queue and the context. The location is the first of
// the request and stands for all of them in logs.
struct Request {
    DMS_MSG *pstReq;
    uint32_t uiLocId;
    Grant stGrant;
    uint32_t uiAdmCid = 0;
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
};

// The standby must know of the session before the ADM there gets to work; the event's notify
// sends the request, or refuses it.
uint32_t SendByBackup(const Request &stJob, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCtx = NewBlock<CFG_GETAPPDB_CONTINUE_CTX>(pstLocal);
    if (!pstCtx) {
        CFG_DBG_DiagIssuErrorLog(CFG_ERR_MALLOC_FAILED, pstLocal, "[CMF-ISSU]File=%s, Line=%d", __FILE__, __LINE__);
        return CFG_ERR_MALLOC_FAILED;
    }
    // The event takes along numbers in place of the translated message: the transaction number
    // leads back to the queued request, the others name session, domain, queue and ADM.
    const uint16_t usSessionId = stJob.stGrant.usSessionId;
    *pstCtx = {stJob.pstContext->uiTransNo, usSessionId, stJob.stGrant.uiLrID, 0, stJob.usQueueID, stJob.uiAdmCid};
    // Counted as being at the ADM before the event starts. If the standby cannot be asked, the
    // count is taken back below, since Serve then drops the request without counting down.
    ++pstLocal->stQuery.uiCfgFileReqNum;
    const uint32_t uiRet =
        AskStandby(CFG_BAKEVT_APPDB_CREATE_SESSION, Block<void>(pstCtx), *stJob.pstContext, pstLocal);
    if (uiRet)
        --pstLocal->stQuery.uiCfgFileReqNum;
    return uiRet;
}

uint32_t SendToAdm(const Request &stJob, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstAdmReq = nullptr;
    if (uint32_t uiRet = CFG_TransCfgFileReq(stJob.pstReq, pstLocal, &pstAdmReq)) {
        CMF_FileLog(pstLocal->uiFileLogId, "Trans(%u) err(%u)", stJob.uiLocId, uiRet);
        Trace(stJob.pstReq, CFG_APPDB_REQ_RSP, uiRet);
        return uiRet;
    }
    Msg admReq(pstAdmReq);
    // CFG_TransCfgFileReq leaves CFG_SESSION_NONE in the head, so the granted session has to be
    // entered before the message goes out.
    CfgiHead(pstAdmReq)->usSessionId = stJob.stGrant.usSessionId;
    CMF_FileLog(pstLocal->uiFileLogId, "Req-appdb to adm,loc:%u,admcid:0x%x,issustate:%u,%u.", stJob.uiLocId,
                stJob.uiAdmCid, pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    // Each route raises uiCfgFileReqNum itself, so nothing is counted here. On the standby route
    // the translated message is not released from admReq and is not the one that gets sent.
    uint32_t uiRet = CFG_IsSlave4Appdb(pstLocal)
                         ? SendByBackup(stJob, pstLocal)
                         : CFG_GetCfgFileMsgGetDbReqProc(stJob.uiLocId, admReq.release(), stJob.uiAdmCid, pstLocal);
    // This entry holds the id of the ADM where the others hold a result.
    Trace(stJob.pstReq, CFG_APPDB_REQ_TO_ADM, stJob.uiAdmCid);
    return uiRet;
}

// Returns the reason for the refusal, even when the answer itself could not be built; *ppstRsp is
// then null. A null szWhy leaves out the start log.
uint32_t Refuse(const DMS_MSG *pstReq, uint32_t uiRet, const char *szWhy, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Trace(pstReq, CFG_APPDB_REQ_RSP, uiRet);
    if (szWhy)
        CFG_LogIssuAppdbToStartlog(szWhy, uiRet, pstLocal);
    CFG_CreateCfgFileRsp(pstReq, uiRet, CFG_BLOCK_APPDB_FILE, pstLocal, ppstRsp);
    return uiRet;
}

// From the lock on: whatever fails gives everything back.
uint32_t Serve(Request &stJob, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiLrID = stJob.stGrant.uiLrID, uiFileLog = pstLocal->uiFileLogId;
    // For failures before a context exists: lock, session and an answer are all there is to deal
    // with. After the insertion into the queue the context has to go as well, so the last failure
    // below does not use this.
    auto GiveUp = [&](uint32_t uiRet) {
        stJob.stGrant.GiveBack(CFG_UNLOCK_END, pstLocal);
        return Refuse(stJob.pstReq, uiRet, nullptr, pstLocal, ppstRsp);
    };
    stJob.uiAdmCid = CFG_GetAdmCid4GetAppdb(pstLocal);
    // Zero means that no ADM can take the request. It must not get into the queue that way,
    // because the timeout tells requests at the ADM from those waiting for the lock by whether an
    // ADM is noted.
    if (!stJob.uiAdmCid) {
        CMF_FileLog(uiFileLog, "GetAdm err(%u)", CFG_ERR_ADM_STATUS_NOT_OK);
        return GiveUp(CFG_ERR_ADM_STATUS_NOT_OK);
    }
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, 0, pstLocal, &stJob.usQueueID)) {
        CMF_FileLog(uiFileLog, "GetQue(%u) err(%u)", stJob.uiLocId, uiRet);
        return GiveUp(uiRet);
    }
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(stJob.pstReq, pstLocal, stJob.usQueueID, CFG_CFGFILE_WAIT_MS,
                                                stJob.uiAdmCid, &stJob.pstContext)) {
        CMF_FileLog(uiFileLog, "InsertQue(%u) err(%u)", stJob.uiLocId, uiRet);
        return GiveUp(uiRet);
    }
    // Must be set before the request goes out: the answer and the timeout both learn from the
    // context which session and lock to release.
    stJob.pstContext->usSessionId = stJob.stGrant.usSessionId;
    uint32_t uiRet = SendToAdm(stJob, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "GetCfgFile");
    stJob.stGrant.GiveBack(CFG_UNLOCK_PLAIN, pstLocal);
    // Otherwise the request would stay queued and its timeout would release the lock and count
    // down a second time.
    CFG_DeleteMsgFromQueueByContext(stJob.usQueueID, stJob.pstContext, pstLocal);
    // Built directly and not through Refuse, as SendToAdm has already written the trace.
    CFG_CreateCfgFileRsp(stJob.pstReq, uiRet, CFG_BLOCK_APPDB_FILE, pstLocal, ppstRsp);
    return uiRet;
}

// Serves as the destroy function of a context and for replacing a kept answer, where there may be
// none yet, hence the null check.
void FreeAnswer(void *pvAnswer, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Free the get appdb file rsp of adm");
    if (pvAnswer)
        CFG_FreeCommMsg(static_cast<DMS_MSG *>(pvAnswer), pstLocal);
}

} // namespace

// A view of a message's first block. It points into the message and copies nothing but type,
// length and number, so it must not outlive the message. For a null message or a block that runs
// past its end the members keep their initial values.
CfgFileBlock::CfgFileBlock(const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return;
    // Messages to and from the ADM have another head than those of applications, so the place of
    // the first block depends on the subinterface.
    const uint32_t uiHead = CFG_CommMsgSubIntfGet(pstMsg) == CFG_SUBINTF_CFG ? CFGI_HEAD : APP_HEAD;
    const uint32_t uiLen = CFG_CommMsgLenGet(pstMsg), uiData = uiHead + BLOCK_HEAD;
    const auto usBlockLen = MsgField<uint16_t>(pstMsg, uiHead + 2);
    if (uiData + usBlockLen > uiLen)
        return;
    usType = MsgField<uint16_t>(pstMsg, uiHead);
    usLen = usBlockLen;
    pucData = reinterpret_cast<const uint8_t *>(pstMsg) + uiData;
    // A shorter block has no complete fixed part, so its number is not read.
    if (usLen >= FILE_HEAD)
        memcpy(&usNum, pucData + offsetof(CFG_CFGFILE_REQ, usNum), sizeof(usNum));
    // An application's request must hold as many locations as it announces, or it counts as having
    // none. With a FILE_HEAD of 4 and a usLen of 12, a usNum of 2 just fits, while 3 would need 16
    // bytes and becomes 0. Answers of the ADM are not measured this way.
    if (uiHead == APP_HEAD && FILE_HEAD + usNum * sizeof(uint32_t) > usLen)
        usNum = 0;
}

// An index beyond the number gives 0. The id is copied out with memcpy because the bytes need not
// be aligned for a 32-bit read.
uint32_t CfgFileBlock::Location(uint16_t usIndex) const
{
    uint32_t uiLocId = 0;
    if (usIndex < usNum)
        memcpy(&uiLocId, pucData + FILE_HEAD + usIndex * sizeof(uiLocId), sizeof(uiLocId));
    return uiLocId;
}

// Compares the type and all data bytes, lengths included. The same locations in another order
// therefore make a different request.
bool CfgFileBlock::operator==(const CfgFileBlock &other) const
{
    return usType == other.usType && std::equal(pucData, End(), other.pucData, other.End());
}

// ---- Requests

uint32_t CFG_MsgGetCfgFileReqProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCfgFileReq");
    // The first block alone decides the kind of request; further blocks are looked at later.
    const uint16_t usType = CfgFileBlock(pstReq).Type();
    CFG_DEBUG("[REQ_CFGFILE]optype=%d", usType);
    switch (usType) {
    case CFG_BLOCK_APPDB_FILE:
        return CFG_MsgGetCfgFileReqProc_Normal(pstReq, pstLocal, ppstRsp);
    case CFG_BLOCK_VERICODE_FILE:
        return CFG_MsgGetCfgFileReqProc_VeriCode(pstReq, pstLocal, ppstRsp);
    default:
        // An unknown type is logged and counts as handled: the result is CFG_OK and *ppstRsp is
        // not set here.
        Fail(CFG_ERR_COMPMSG_INVALID, "InvalidMsg");
        return CFG_OK;
    }
}

// On success *ppstFileReq points into pstReq and lives no longer than that message. On failure it
// is not touched.
uint32_t CFG_CheckCfgFileReqMsgAndGetFileRequest(const DMS_MSG *pstReq, const CFG_CFGFILE_REQ **ppstFileReq,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !ppstFileReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CheckCfgFileReq");
    const CfgFileBlock block(pstReq);
    // Zero covers several cases at once: a block that is cut off, one too short for its fixed
    // part, fewer locations than announced, and a request that names none.
    if (block.Num() == 0)
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstCfgFileReq");
    const auto *pstFile =
        reinterpret_cast<const CFG_CFGFILE_REQ *>(reinterpret_cast<const uint8_t *>(pstReq) + APP_HEAD + BLOCK_HEAD);
    if (pstFile->usType >= TYPE_LIMIT)
        return Fail(CFG_ERR_COMPMSG_INVALID, "usType");
    // The type does not change in the loop, so performance lines are written for all locations of
    // a type 1 request and for none of the other types.
    for (uint16_t usAt = 0; pstFile->usType == 1 && usAt < block.Num(); ++usAt)
        PerfLine(__func__, "Recv Req GetAppdb locId=%u", block.Location(usAt));
    if (AppcfgiHead(pstReq)->usBlockNum >= 2) {
        // The second block begins where the first one ends. Blocks after the second are not
        // checked here; those without an entry in BLOCKS are dropped in the translation.
        const auto uiSecond = static_cast<uint32_t>(block.End() - reinterpret_cast<const uint8_t *>(pstReq));
        const auto usSecond = MsgField<uint16_t>(pstReq, uiSecond);
        if (usSecond != BLOCK_OPERATION && usSecond != BLOCK_SMOOTH)
            return Fail(CFG_ERR_COMPMSG_INVALID, "usOpCode");
        if (!CFG_IsSlave4Appdb(pstLocal))
            CFG_DEBUG("Receive the request for application's database, and it verify OK. locId = %u", block.Location());
    }
    *ppstFileReq = pstFile;
    return CFG_OK;
}

// One request gets one lock, so all its locations must lie in one domain, and the first location
// sets it. On system 3, locations in 3/1 and 3/2 are refused together; on system 0, locations in
// 4/1 and 5/1 both map to 0/0 and pass.
uint32_t CFG_GetLrVrIdByObjID(const DMS_MSG *pstReq, uint32_t *puiLrID, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !puiLrID || !puiVrID || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLrVrId");
    uint32_t uiDepDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    const CfgFileBlock block(pstReq);
    if (uint32_t uiRet = DomainOf(uiDepDbId, block.Location(), puiLrID, puiVrID, pstLocal))
        return uiRet;
    // The domain must have a control block here before anything is locked in it.
    if (!CFG_GetLrCtrlCB(*puiLrID, 0, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    for (uint16_t usAt = 1; usAt < block.Num(); ++usAt) {
        uint32_t uiLrID = 0, uiVrID = 0;
        if (uint32_t uiRet = DomainOf(uiDepDbId, block.Location(usAt), &uiLrID, &uiVrID, pstLocal))
            return uiRet;
        if (uiLrID != *puiLrID || uiVrID != *puiVrID)
            return Fail(CFG_ERR_PARA_INVALID, "stLocStatusRec");
    }
    return CFG_OK;
}

// In any other state the request is dropped without an answer; trace and start log are all that
// remains of it.
bool CFG_IsCompStateDataReady(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_SMALLSYS_RUNNING:
    case CFG_COMP_STATE_FIRST_BUILDRUN_WAIT:
    case CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT:
    case CFG_COMP_STATE_DATA_READY:
    case CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU:
    case CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT:
        return true;
    default:
        CFG_DEBUG("Receive the request for application's database, but not right state  %u\r\n", pstLocal->CompState);
        Trace(pstReq, CFG_APPDB_REQ_NO_RSP, CFG_ERR_SYSTEM_NOT_READY);
        CFG_LogIssuAppdbToStartlog("CFG status not right", pstLocal->CompState, pstLocal);
        return false;
    }
}

// For the two named codes no answer is built, and the return value alone tells the caller what
// happened. Any other failure is final and gets a refusal.
uint32_t CFG_GetResultofLockForCetAppdb(DMS_MSG *pstReq, uint32_t uiLockRet, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp)
{
    switch (uiLockRet) {
    case CFG_ERR_OVER_MAX_SESSION: // the application asks again
        Trace(pstReq, CFG_APPDB_REQ_NO_RSP, uiLockRet);
        CFG_LogIssuAppdbToStartlog("Failed to alloc session", uiLockRet, pstLocal);
        return uiLockRet;
    case CFG_ERR_SYSTEM_LOCKED: // the request waits for the lock
        Trace(pstReq, CFG_APPDB_REQ_QUEUED, uiLockRet);
        CFG_LogIssuAppdbToStartlog("Failed to lock on lock-status", uiLockRet, pstLocal);
        return uiLockRet;
    default:
        return Refuse(pstReq, uiLockRet, "Failed to lock", pstLocal, ppstRsp);
    }
}

uint32_t CFG_MsgGetCfgFileReqProc_Normal(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCfgFileReq");
    const CFG_CFGFILE_REQ *pstFile = nullptr;
    if (uint32_t uiRet = CFG_CheckCfgFileReqMsgAndGetFileRequest(pstReq, &pstFile, pstLocal))
        return Refuse(pstReq, uiRet, "Invalid request", pstLocal, ppstRsp);
    Request stJob{.pstReq = pstReq, .uiLocId = pstFile->auiLocId[0], .stGrant = {}};
    CFG_LogIssuAppdbToStartlog("Receive request appdb info", stJob.uiLocId, pstLocal);
    // CFG_OK without an answer: the readiness check has already noted the reason.
    if (!CFG_IsCompStateDataReady(pstReq, pstLocal))
        return CFG_OK;
    CMF_FileLog(pstLocal->uiFileLogId, "Appdb req(%u)", stJob.uiLocId);
    uint32_t uiLrID = 0, uiVrID = 0;
    // From here on only the logical system is used; the resend check, the lock and the queue work
    // with it and, where they take a virtual id, with 0.
    if (uint32_t uiRet = CFG_GetLrVrIdByObjID(pstReq, &uiLrID, &uiVrID, pstLocal)) {
        CMF_FileLog(pstLocal->uiFileLogId, "GetLrVr(%u) err(%u)", stJob.uiLocId, uiRet);
        CFG_DEBUG("Receive the request for application's database,but the rdb maybe not ready, need to wait.\r\n");
        return Refuse(pstReq, uiRet, "Failed to get location", pstLocal, ppstRsp);
    }
    // Comes before EndOlderRequests, which could otherwise end the very request that this message
    // repeats.
    if (CFG_IsGetCfgFileMsgResend(uiLrID, 0, pstReq, pstLocal)) {
        CFG_DEBUG(" it's a resend message %d \n", MsgTransNo(pstReq));
        return CFG_OK;
    }
    // Must come before the lock: an older request of the same application may still hold it, and
    // the new one would then wait for its own predecessor.
    EndOlderRequests(pstReq, uiLrID, pstLocal);
    if (!DEP_IsFactoryTestStartupMode())
        CFG_AdjustWaitFirstBuildrunState(pstLocal);
    stJob.stGrant.uiLrID = uiLrID;
    // Nothing needs to be given back on failure, since Serve and its releases are not reached. On
    // success the session id is in the grant.
    if (uint32_t uiRet = CFG_LockForGetAppdb(pstReq, uiLrID, &stJob.stGrant.usSessionId, pstLocal)) {
        CMF_FileLog(pstLocal->uiFileLogId, "Req-appdb lock unsuccess, loc:%u err(%u).", stJob.uiLocId, uiRet);
        CFG_DBG_FileLogCurLock(uiLrID, 0);
        return CFG_GetResultofLockForCetAppdb(pstReq, uiRet, pstLocal, ppstRsp);
    }
    return Serve(stJob, pstLocal, ppstRsp);
}

uint32_t CFG_GetCfgFileMsgGetDbReqProc(uint32_t uiLocId, DMS_MSG *pstAdmReq, uint32_t uiAdmCid,
                                       CFG_LOCAL_DATA *pstLocal)
{
    // The message is handed over here; SendToAdm has let go of it before the call.
    uint32_t uiRet = CFG_MsgSend(uiAdmCid, pstAdmReq, pstLocal);
    if (uiRet)
        CMF_FileLog(pstLocal->uiFileLogId, "MsgSend fail,loc:%u,admcid:0x%x,issustate:%u,%u.", uiLocId, uiAdmCid,
                    pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    else
        ++pstLocal->stQuery.uiCfgFileReqNum;
    // Runs whether or not the message could be sent, and uiRet still reports the sending.
    CFG_LocationUpEvtProc(uiLocId, pstLocal);
    return uiRet;
}

// ---- Answers of the ADM

uint32_t CFG_MsgGetCfgFileRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstRsp || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCfgFileRsp");
    // The same choice as for requests, but by the names that the ADM uses for the blocks.
    const uint16_t usType = CfgFileBlock(pstRsp).Type();
    CFG_DEBUG("[RSP_CFGFILE]optype=%d", usType);
    switch (usType) {
    case CFG_BLOCK_ADM_APPDB_FILE:
        return CFG_MsgGetCfgFileRspProc_Normal(pstRsp, pstLocal, ppstRsp);
    case CFG_BLOCK_ADM_VERICODE_FILE:
        return CFG_MsgGetCfgFileRspProc_Vericode(pstRsp, pstLocal, ppstRsp);
    default:
        Fail(CFG_ERR_COMPMSG_INVALID, "InvalidMsg");
        return CFG_OK;
    }
}

uint32_t CFG_MsgGetCfgFileRspProc_Normal(DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Too late, or never asked for: nothing here belongs to it, not even the session.
    if (uint32_t uiRet = CFG_GetCfgFileReqContext(pstAdmRsp, CFG_BLOCK_APPDB_FILE, pstLocal, &usQueueID, &pstContext))
        return uiRet;
    // Session and location are read first, because further down the context is either deleted or
    // loses its session.
    const uint16_t usSessionId = pstContext->usSessionId;
    const uint32_t uiLocId = CfgFileBlock(pstContext->pMsg).Location();
    uint32_t uiLrID = 0, uiVrID = 0, uiRet = CFG_OK;
    DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);

    bool bKept = false;
    // An answer without entries brings no file. The application then gets a refusal, and no copy
    // is kept.
    if (CfgFileBlock(pstAdmRsp).Num()) {
        CFG_DEBUG("Save the get appdb file rsp of adm");
        bKept = CFG_KeepCfgFileRsp(pstContext, pstAdmRsp, pstLocal) == CFG_OK;
        // A failed relay is logged and goes no further: the request is over at the ADM, so lock,
        // session and count must be released all the same.
        if ((uiRet = CFG_RelayCfgFileRsp(pstAdmRsp, pstContext->pMsg, pstLocal)))
            CMF_Diag(pstLocal->ThisCid, uiRet, "Locid:%6u send appcfgi msg  exception.", uiLocId);
        CMF_FileLog(pstLocal->uiFileLogId, "Req-appdb terRsp,ret:0x%x,loc:%u", uiRet, uiLocId);
    } else { // or the application would wait for ever
        uiRet = CFG_SendCfgFileRefusal(pstContext->pMsg, CFG_BLOCK_APPDB_FILE, pstLocal);
    }
    // The context stays queued if the answer was copied and its timer could be set anew. In all
    // other cases it goes now.
    if (!bKept || CFG_KeepCfgFileReq(pstContext, pstLocal))
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);

    if (uint32_t uiUnlocked = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiUnlocked, "Locid:%6u unlock exception.", uiLocId);
    CFG_DeleteSession4GetAppdb(usSessionId, pstLocal);
    CFG_DEBUG("SessionID %u Ret 0x%x LocId %u num %u\r\n", usSessionId, uiRet, uiLocId,
              pstLocal->stQuery.uiCfgFileReqNum);
    // The result of the relay has gone into the logs; the caller gets the outcome of the counting.
    return CFG_CfgFileReqLeftAdm(pstLocal);
}

uint32_t CFG_CfgFileReqLeftAdm(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiNum = pstLocal->stQuery.uiCfgFileReqNum;
    // The check keeps the unsigned count from wrapping below zero.
    if (uiNum)
        --uiNum;
    // With two requests at the ADM, the first to leave brings the count to 1 and nothing happens;
    // the second brings it to 0 and, if the component waits in this state, starts the timer.
    return pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU && uiNum == 0
               ? CFG_StartBuildrunDelayTimer(pstLocal)
               : CFG_OK;
}

// usBlockType is the application's name for the block, as the queued request is in its original
// form. The output pointers may be filled even on failure, so callers must go by the return value.
uint32_t CFG_GetCfgFileReqContext(const DMS_MSG *pstAdmRsp, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal,
                                  uint16_t *pusQueueID, CFG_WAIT_MSG_BUF **ppstContext)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = CFG_GetAppMsgContextAll(pstAdmRsp, pstLocal, pusQueueID, &uiLrID, &uiVrID, ppstContext))
        return Fail(uiRet, "GetMsgContext");
    const CFG_WAIT_MSG_BUF &stContext = **ppstContext;
    // Finding a context is not enough: it may belong to another kind of message, or to the other
    // kind of file, and must then be left alone.
    if (stContext.usMsgType != CFG_APPCFGI_GET_CFGFILE || CfgFileBlock(stContext.pMsg).Type() != usBlockType)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    return CFG_OK;
}

uint32_t CFG_KeepCfgFileRsp(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal)
{
    // Copied first, so that a failure leaves an earlier kept answer in place.
    DMS_MSG *pstCopy = CFG_CopyCommMsg(pstAdmRsp, pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    FreeAnswer(pstContext->pUserData, pstLocal);
    pstContext->pUserData = pstCopy;
    // The copy belongs to the context from now on and needs this function to be freed along with
    // it.
    pstContext->pfnDestroy = FreeAnswer;
    return CFG_OK;
}

uint32_t CFG_KeepCfgFileReq(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s will stop a timer", __func__);
    // The caller deletes the session right after this, so the context must not refer to it any
    // longer.
    pstContext->usSessionId = CFG_SESSION_NONE;
    // The timer now stands for clearing away a finished request. Its old event would treat the
    // request as unanswered and refuse it.
    pstContext->stTimerPara.uiEvt = CFG_TIMER_GETFILE_CLEAR;
    // A failure makes the caller delete the context, which would otherwise stay without a suitable
    // timer.
    return CFG_AdjustMsgTimeout(pstContext, CFG_KEPT_ANSWER_MS, pstLocal);
}

uint32_t CFG_RelayCfgFileRsp(const DMS_MSG *pstAdmRsp, const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAdmRsp || !pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RelayCfgFileRsp");
    const uint32_t uiApp = CFG_CommMsgSendIdGet(pstReq);
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_TransCfgFileRsp(uiApp, pstAdmRsp, pstLocal, &pstRsp))
        return Fail(uiRet, "TransCfg");
    // The application knows its own transaction number, so the answer takes it over from the
    // request as it stands.
    pstRsp->uiTransNoBe = pstReq->uiTransNoBe;
    // The answer appears to come from the component to which the application had sent its request.
    CFG_CommMsgSendIdSet(pstRsp, CFG_CommMsgRecvIdGet(pstReq));
    return Report(CFG_SendAppcfgiMsg(uiApp, pstRsp, pstLocal), "SendAppcfgi");
}

// ---- Requests that have waited too long

uint32_t CFG_ClearGetFileInfo(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = pstPara ? TimerOwner<CFG_WAIT_MSG_BUF>(pstPara) : nullptr;
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearGetFile");
    const uint32_t uiTransNo = pstContext->uiTransNo;
    CFG_DEBUG("[CFGFILE]getfile timeout process start... delete msgcontext, TransNum=0x%x\r\n", uiTransNo);
    const uint16_t usQueueID = pstContext->stWaitPara.usQueueID;
    // The queue number is checked first because it serves as an index right after. The context is
    // deleted only if that queue really contains it.
    if (CFG_CheckValidQueue(usQueueID, pstLocal) ||
        !CFG_IsMsgContextInQueue(&pstLocal->pstWaitQueue[usQueueID], pstContext, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "pstWaitMsgBuf");
    CFG_DEBUG("[CFGFILE]find wait msg in queue TransNum=0x%x\r\n", uiTransNo);
    if (CfgFileBlock(pstContext->pMsg).Type())
        CFG_DEBUG("[locverify]reuse timeout TransNum=0x%x\r\n", uiTransNo);
    return CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
}

uint32_t CFG_GetCfgFileMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCfgFileTimeout");
    CFG_DEBUG("[CFGFILE]adm timeout transNum=0x%x", pstContext->uiTransNo);
    switch (CfgFileBlock(pstContext->pMsg).Type()) {
    case CFG_BLOCK_APPDB_FILE:
        return CFG_GetCfgFileMsgTimeoutProc_Normal(pstContext, pstLocal);
    case CFG_BLOCK_VERICODE_FILE:
        return CFG_GetCfgFileMsgTimeoutProc_Vericode(pstContext, pstLocal);
    default:
        Fail(CFG_ERR_PARA_INVALID, "InvalidMsg");
        return CFG_OK;
    }
}

// Releases what the request holds and refuses it, but does not take the context out of its queue.
uint32_t CFG_GetCfgFileMsgTimeoutProc_Normal(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    Fail(CFG_ERR_MSG_PROC_TIME_OUT, "getcfgfiletimeout");
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", usSessionId, 18, 0);
    CFG_DEBUG("GET_CFGFILE_TIMEOUT %u", usSessionId);
    // A request without an ADM has only waited for the lock: it holds nothing.
    const bool bAtAdm = pstContext->stWaitPara.ullPara != 0;
    if (bAtAdm) {
        uint32_t uiLrID = 0, uiVrID = 0;
        uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
        // Without a domain there is no lock to name, so unlocking is skipped. Either failure is
        // logged, and session, refusal and count still follow.
        if (uiRet || (uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TIMEOUT, pstLocal)))
            Fail(uiRet, "CFG_UnLock");
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
        // Deleted only if the session still exists and is a temporary one, so another kind of
        // session under this number stays.
        if (pstSession && CFG_IsSysTempSession(pstSession))
            CFG_DeleteSysTempSession(usSessionId, pstLocal);
    }
    CFG_SendCfgFileRefusal(pstContext->pMsg, CFG_BLOCK_APPDB_FILE, pstLocal);
    // A request that waited for the lock was not counted, so counting down for it would take away
    // the place of another one.
    return bAtAdm ? CFG_CfgFileReqLeftAdm(pstLocal) : CFG_OK;
}

// ---- Messages

uint32_t CFG_SendCfgFileRefusal(const DMS_MSG *pstReq, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal)
{
    // The refusal goes to the sender of the request. It is used for timeouts and for empty answers
    // of the ADM alike.
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateCfgFileRsp(pstReq, CFG_ERR_MSG_PROC_TIME_OUT, usBlockType, pstLocal, &pstRsp))
        return Fail(uiRet, "CreateCfgFile");
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal), "SendAppcfg");
}

// The result code has no name because the answer does not carry it. The application recognizes a
// refusal by the number 0 in the block.
uint32_t CFG_CreateCfgFileRsp(const DMS_MSG *pstReq, uint32_t, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateCfgFileRsp");
    // Eight bytes in all: a block head of type and length, then 4 bytes of data, which are the
    // type repeated from the request and a number of 0.
    struct {
        uint16_t usBlockType, usBlockLen, usType, usNum;
    } stBlock{usBlockType, 4, MsgField<uint16_t>(pstReq, APP_HEAD + BLOCK_HEAD), 0};
    *ppstRsp = CFG_CreateAppcfgRspMsg(CFG_CommMsgRecvIdGet(pstReq), pstReq, CFG_APPCFGI_GET_CFGFILE,
                                      CFG_MSGTRANS_TYPE_TER_RSP, sizeof(stBlock));
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "AppcfgRspMsg");
    memcpy(AppcfgiHead(*ppstRsp) + 1, &stBlock, sizeof(stBlock));
    return CFG_OK;
}

uint32_t CFG_TransCfgFileReq(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstAdmReq)
{
    if (!pstReq || !pstLocal || !ppstAdmReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "TransCfgFileReq");
    const CFG_APPCFGI_MSG_HDR &stReq = *AppcfgiHead(pstReq);
    const auto *pucData = reinterpret_cast<const uint8_t *>(&stReq + 1);
    // Blocks are renamed in a copy, because the request must keep the application's names:
    // CFG_GetCfgFileReqContext looks for them when the answer comes.
    std::vector<uint8_t> request(pucData, pucData + DataLen(pstReq, APP_HEAD, stReq.usDataLen)), translated;
    uint16_t usNum = 0;
    ForEachBlock(request.data(), static_cast<uint32_t>(request.size()), stReq.usBlockNum,
                 [&](CFG_CFGI_BLOCK *pstBlock, uint32_t uiLen) {
                     const auto *pstName = std::ranges::find(BLOCKS, uint16_t{pstBlock->usType}, &BlockName::usApp);
                     // Blocks without an entry are neither copied nor counted. Blocks of the types
                     // 19 and 33 and an unlisted one become 160 and 159 with a usNum of 2.
                     if (pstName == std::end(BLOCKS))
                         return;
                     pstBlock->usType = pstName->usAdm;
                     auto *pucBlock = reinterpret_cast<uint8_t *>(pstBlock);
                     uint32_t uiWord = 0;
                     // A smoothing block carries a type in its first word that the ADM numbers
                     // differently, so the content changes along with the name. A block too short
                     // for the word passes with the name alone changed.
                     if (pstName->usApp == BLOCK_SMOOTH && uiLen >= BLOCK_HEAD + sizeof(uiWord)) {
                         memcpy(&uiWord, pucBlock + BLOCK_HEAD, sizeof(uiWord));
                         uiWord = DEP_Smooth_AppcfgiSmoothType2Cfgi(uiWord);
                         memcpy(pucBlock + BLOCK_HEAD, &uiWord, sizeof(uiWord));
                     }
                     translated.insert(translated.end(), pucBlock, pucBlock + uiLen);
                     ++usNum;
                 });
    *ppstAdmReq = CFG_MsgAlloc(&pstLocal->ThisCid, MsgTransNo(pstReq), CFG_INTF_SMP, CFG_SUBINTF_CFG,
                               static_cast<uint32_t>(translated.size()));
    if (!*ppstAdmReq)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(*ppstAdmReq);
    stHead.ucMsgType = CFG_CFGI_GET_CFGFILE;
    // Of the application's flags a single bit goes on: 0x61 becomes 0x20.
    stHead.ucFlag = stReq.ucFlag & FLAG_CARRIED;
    stHead.usSessionId = CFG_SESSION_NONE;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = usNum;
    stHead.usTransType = CFG_PHASE_PASSED_ON;
    stHead.ucBlockSeq = stReq.ucBlockSeq;
    // The cast loses nothing: the data was limited to the 16-bit usDataLen of the request, and
    // translation can drop blocks but not lengthen them.
    stHead.usDataLen = static_cast<uint16_t>(translated.size());
    std::ranges::copy(translated, reinterpret_cast<uint8_t *>(&stHead + 1));
    return CFG_OK;
}

uint32_t CFG_TransCfgFileRsp(uint32_t uiReceiver, const DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstAdmRsp || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "TransCfgFileRsp");
    const CFG_CFGI_MSG_HDR &stAdm = *CfgiHead(pstAdmRsp);
    const uint32_t uiLen = DataLen(pstAdmRsp, CFGI_HEAD, stAdm.usDataLen);
    *ppstRsp = APP_HEAD + uiLen <= PLT_MSG_MAX ? CFG_MsgCreate(pstLocal->ThisCid, APP_HEAD + uiLen) : nullptr;
    // Null stands for two cases: no memory, or an answer that would exceed PLT_MSG_MAX with the
    // application's head.
    if (!*ppstRsp)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
    CFG_CommMsgRecvIdSet(*ppstRsp, uiReceiver);
    CFG_CommMsgRecvIIDSet(*ppstRsp, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(*ppstRsp);
    stHead.ucMsgType = CFG_APPCFGI_GET_CFGFILE;
    stHead.uiTransNo = stAdm.uiTransNo;
    stHead.usSessionId = stAdm.usSessionId;
    stHead.usBlockNum = stAdm.usBlockNum;
    stHead.usTransType = CfgiPhase(pstAdmRsp);
    stHead.ucBlockSeq = stAdm.ucBlockSeq;
    // Fits into 16 bits, since DataLen does not go beyond the usDataLen of the ADM's head.
    stHead.usDataLen = static_cast<uint16_t>(uiLen);
    auto *pucData = reinterpret_cast<uint8_t *>(&stHead + 1);
    // All data is taken over, unlike in requests, so blocks of other types reach the application
    // unchanged and usBlockNum stays as the ADM gave it.
    memcpy(pucData, &stAdm + 1, uiLen);
    // Renaming happens in the new message, so the ADM's answer keeps its own names and can still
    // be kept or read by the caller.
    ForEachBlock(pucData, uiLen, stAdm.usBlockNum, [](CFG_CFGI_BLOCK *pstBlock, uint32_t) {
        if (pstBlock->usType == CFG_BLOCK_ADM_VERICODE_FILE)
            pstBlock->usType = CFG_BLOCK_VERICODE_FILE;
        else if (pstBlock->usType == CFG_BLOCK_ADM_APPDB_FILE)
            pstBlock->usType = CFG_BLOCK_APPDB_FILE;
    });
    return CFG_OK;
}
