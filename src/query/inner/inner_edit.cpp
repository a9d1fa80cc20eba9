#include "query/inner/inner_edit.h"

#include <algorithm>

#include "commit/edit/edit_config.h"
#include "debug/trace/inner_config_trace.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "frame/time/named_timer.h"
#include "platform/log/trace_record.h"
#include "query/inner/inner_answer.h"
#include "query/inner/inner_config.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint8_t WAIT_WITHOUT_LIMIT = 4, WAIT_LIMITED = 3;

struct Request {
    DMS_MSG *pstReq;
    uint32_t uiLrID, uiVrID;
    uint32_t uiNewTransNo;
    uint32_t uiTimeout;
    uint16_t usWaitQueue; // of those that wait for a session of their own
    uint16_t usSessionId;
    bool Has(CFG_INNER_FLAG enFlag) const { return AppcfgiHead(pstReq)->usFlag & enFlag; }
};

// ---- Waiting -----------------------------------------------------------------------------------------

// A waiting request is tried again and again, and returns to its queue each time. So that its wait
// ends nevertheless, it carries the end along, in bytes of its head that only travel needs.
uint32_t WaitLeft(const DMS_MSG *pstReq, uint32_t uiTimeout)
{
    uint64_t ullEnd = 0;
    static_assert(sizeof(ullEnd) <= sizeof(CFG_APPCFGI_MSG_HDR::aucSpare8));
    memcpy(&ullEnd, AppcfgiHead(pstReq)->aucSpare8, sizeof(ullEnd));
    if (!(AppcfgiHead(pstReq)->usFlag & CFG_INNER_FLAG_QUEUED) || ullEnd == 0)
        return uiTimeout;
    const uint64_t ullNow = KEL_MillSecNow();
    return ullEnd > ullNow ? static_cast<uint32_t>(std::min<uint64_t>(uiTimeout, ullEnd - ullNow)) : 1;
}

uint32_t Queue(DMS_MSG *pstReq, uint16_t usQueueId, uint32_t uiTimeout, decltype(&CFG_InsertAppMsg2Queue) pfnInsert,
               CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiMs = WaitLeft(pstReq, uiTimeout);
    if (uint32_t uiRet = pfnInsert(pstReq, pstLocal, usQueueId, uiMs, 0, ppstContext))
        return uiRet;
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead((*ppstContext)->pMsg);
    const uint64_t ullEnd = KEL_MillSecNow() + uiMs;
    memcpy(stHead.aucSpare8, &ullEnd, sizeof(ullEnd));
    stHead.usFlag |= CFG_INNER_FLAG_QUEUED;
    return CFG_OK;
}

void Trace(const DMS_MSG *pstReq)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, const_cast<DMS_MSG *>(pstReq), MsgTransNo(pstReq),
                        CMF_GetSessionID(pstReq));
}

typedef uint32_t QUEUE_FN(DMS_MSG *, CFG_LOCAL_DATA *, uint16_t, CFG_WAIT_MSG_BUF **, uint32_t);

uint32_t LetWait(const Request &stReq, QUEUE_FN *pfnQueue, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = pfnQueue(stReq.pstReq, pstLocal, stReq.usWaitQueue, &pstContext, stReq.uiTimeout))
        return Fail(uiRet, "InsertAppMsg");
    Trace(stReq.pstReq);
    return CFG_OK;
}

// A job of the component's own gives its edit up at the end of the step, and it must not be carried out afterwards.
void LimitToStep(Request &stReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (IsOwnId(CFG_CommMsgSendIdGet(stReq.pstReq), pstLocal) &&
        CFG_GetSubTransMsgContextByTransId(MsgTransNo(stReq.pstReq), &pstStep, pstLocal) == CFG_OK)
        stReq.uiTimeout = std::min(stReq.uiTimeout, pstStep->pstTimer->uiPeriod / 2);
}

// ---- Readiness ---------------------------------------------------------------------------------------

bool IsOneOf(uint16_t usState, std::initializer_list<uint16_t> states)
{
    return std::find(states.begin(), states.end(), usState) != states.end();
}

bool IsRunning(const CFG_LOCAL_DATA *pstLocal)
{
    return IsOneOf(pstLocal->CompState, {CFG_COMP_STATE_SMALLSYS_RUNNING, CFG_COMP_STATE_DEVICE_RESTORE,
                                         CFG_COMP_STATE_DATA_READY, CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT});
}

// The DBMS waits for the first build-run, and edits may still come before it.
bool MayEditBeforeBuildrun(const CFG_LOCAL_DATA *pstLocal)
{
    return IsOneOf(pstLocal->CompState, {CFG_COMP_STATE_FIRST_BUILDRUN_WAIT, CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT,
                                         CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU}) &&
           CommitsGoBeforeBuildrun(pstLocal->stPolicy) && pstLocal->uiFirstBuildrunExpired != 1;
}

// The one that replays the configuration of a start.
bool IsFromReplayingEcm(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CommMsgSendIdGet(pstReq) == CFG_ECMSLT_Select(CMF_GetSessionID(pstReq), CFG_CFGI_AUTO_EXEC, pstLocal);
}

bool IsReady(const DMS_MSG *pstReq, uint16_t usBitFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (IsBatchRunning(pstLocal->stBackupCb))
        return false;
    if (usBitFlag & CFG_WHITELIST_EARLY)
        return pstLocal->CompState >= CFG_COMP_STATE_LRN_SYNC_LR0_WAIT;
    return IsRunning(pstLocal) || MayEditBeforeBuildrun(pstLocal) ||
           (pstLocal->CompState >= CFG_COMP_STATE_LRN_SYNC_LR0_WAIT && IsFromReplayingEcm(pstReq, pstLocal));
}

uint32_t WaitUntilReady(const Request &stReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG is not ready. STATE=%u, hSendCid=%x. \r\n", pstLocal->CompState, CFG_CommMsgSendIdGet(stReq.pstReq));
    if (pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT && stReq.Has(CFG_INNER_FLAG_NO_WAIT))
        return Fail(CFG_ERR_SYSTEM_BUSY, "usCompState");
    return LetWait(stReq, CFG_InsertAppMsg2QueueOrQueueHead, pstLocal);
}

// ---- The session -------------------------------------------------------------------------------------

uint32_t Reserve(Request &stReq, CFG_LOCAL_DATA *pstLocal)
{
    const bool bParallel = pstLocal->uiLrID != 0 && stReq.Has(CFG_INNER_FLAG_PARALLEL);
    return CFG_AllocSysResvSessionID(bParallel ? CFG_CONFIG_TYPE_PARALLEL : CFG_CONFIG_TYPE_INNER, stReq.uiLrID,
                                     stReq.uiVrID, pstLocal->uiConfigID, CMF_GetInnerCfgParallelFactor(stReq.pstReq),
                                     &stReq.usSessionId, pstLocal);
}

uint32_t WaitForSession(const Request &stReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("No default session can be alloc, when processing inner config request. \r\n");
    if (stReq.Has(CFG_INNER_FLAG_NO_WAIT))
        return Fail(CFG_ERR_SYSTEM_BUSY, "BitFlagIsValid");
    // Not behind those that came later: changes take effect in the order in which they were sent.
    return LetWait(stReq, CFG_InsertAppMsg2QueueOrQueueHead, pstLocal);
}

void NoteForceLock(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstReq), uiTransNo = MsgTransNo(pstReq);
    uint32_t uiClassId = 0;
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstReq, nullptr, pstLocal);
    if (!pstAtom) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK,
                 "[CMF]InnerCfg set BIT_FORCE_LOCK, no block. SendId:0x%08x, TransId:0x%08x.", uiSender, uiTransNo);
        return;
    }
    CMF_GetClassId(pstAtom, &uiClassId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "[CMF]InnerCfg set BIT_FORCE_LOCK. SendId:0x%08x, TransId:0x%08x, ClassId:0x%08x.", uiSender, uiTransNo,
             uiClassId);
}

// ---- The edit ----------------------------------------------------------------------------------------

// The context by which the end of the edit finds its request.
uint32_t Keep(const Request &stReq, uint16_t &usQueueId, CFG_WAIT_MSG_BUF *&pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetAppQueueID(stReq.uiLrID, stReq.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    if (uint32_t uiRet =
            CFG_InsertAppMsg2Queue(stReq.pstReq, pstLocal, usQueueId, CFG_INNER_EDIT_WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertApp");
    Trace(stReq.pstReq);
    pstContext->uiTransNo = stReq.uiNewTransNo;
    pstContext->usSessionId = stReq.usSessionId;
    pstContext->uiLrId = stReq.uiLrID;
    pstContext->uiVrId = stReq.uiVrID;
    return CFG_OK;
}

uint32_t SendToSelf(const Request &stReq, DMS_MSG *pstEdit, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetInnerCfgBitFlag(stReq.pstReq, pstEdit);
    const CFG_INNER_CONFIG_TRANS stTrans{stReq.uiNewTransNo, stReq.usSessionId};
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, stReq.pstReq, CFG_INNER_STEP_NEW_TRANS,
                        reinterpret_cast<uintptr_t>(&stTrans));
    CFG_DEBUG("Start to process a inner config request form 0x%08x, OriTransID = 0x%x, NewTransID = 0x%x, SessionID = "
              "0x%x.\r\n",
              CFG_CommMsgSendIdGet(stReq.pstReq), MsgTransNo(stReq.pstReq), stReq.uiNewTransNo, stReq.usSessionId);
    CfgiHead(pstEdit)->uiSenderId = pstLocal->ThisCid;
    return Report(CFG_MsgSend(pstLocal->ThisCid, pstEdit, pstLocal), "CFG_MsgSend");
}

// *pbEmpty: the atoms mean nothing, and the request is done. Its context is gone then, as after a failure.
uint32_t Edit(const Request &stReq, bool *pbEmpty, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = ActForRequester(stReq.pstReq, stReq.usSessionId, pstLocal))
        return uiRet;
    CFG_SetSessionInfoForInnerCfg(stReq.pstReq, stReq.uiLrID, stReq.uiVrID, stReq.usSessionId, stReq.uiTimeout,
                                  pstLocal);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = Keep(stReq, usQueueId, pstContext, pstLocal))
        return uiRet;
    DMS_MSG *pstEdit = nullptr;
    uint32_t uiRet = CFG_TransConfigCmd(stReq.pstReq, pstLocal, stReq.usSessionId, stReq.uiNewTransNo, &pstEdit);
    if (pstEdit) {
        uiRet = SendToSelf(stReq, pstEdit, pstLocal);
    } else {
        *pbEmpty = uiRet == CFG_OK;
        Fail(uiRet, "TransConfig");
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, stReq.pstReq, CFG_INNER_STEP_RSP, uiRet);
    }
    if (uiRet || *pbEmpty)
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

uint32_t Serve(Request &stReq, bool *pbEmpty, CFG_LOCAL_DATA *pstLocal)
{
    if (MayEditBeforeBuildrun(pstLocal))
        CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
    uint32_t uiRet = Reserve(stReq, pstLocal);
    if (uiRet == CFG_ERR_IS_ON_BATCH_BACKUP || uiRet == CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED)
        return WaitForSession(stReq, pstLocal);
    if (uiRet)
        return Fail(uiRet, "AllocSysResv");
    uiRet = Edit(stReq, pbEmpty, pstLocal);
    if (uiRet == CFG_OK && !*pbEmpty) {
        CFG_AdjustWaitFirstBuildrunState(pstLocal);
        return CFG_OK;
    }
    CMF_Diag(pstLocal->ThisCid, uiRet, "[CMF]InnerConfig SendId:0X%X, TransId:0X%X, ProcErr.",
             CFG_CommMsgSendIdGet(stReq.pstReq), MsgTransNo(stReq.pstReq));
    ReturnReservedSession(stReq.usSessionId, pstLocal);
    return uiRet;
}

// A failure is the caller's to answer.
uint32_t Start(Request &stReq, bool *pbEmpty, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usBitFlag = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &stReq.uiNewTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    if (uint32_t uiRet = CFG_InnerConfigCheck(stReq.pstReq, &usBitFlag, stReq.uiNewTransNo, pstLocal))
        return Fail(uiRet, "InnerConfigCheck");
    if (uint32_t uiRet = CFG_GetSsnExcludeQueueID(stReq.uiLrID, stReq.uiVrID, pstLocal, &stReq.usWaitQueue))
        return Fail(uiRet, "SsnExcludeQueue");
    CFG_GetConfigParaInfoForInnerConfig(stReq.pstReq, &stReq.uiTimeout, pstLocal);
    LimitToStep(stReq, pstLocal);
    if (!IsReady(stReq.pstReq, usBitFlag, pstLocal))
        return WaitUntilReady(stReq, pstLocal);
    if (!CFG_IsNullQueue(stReq.usWaitQueue, pstLocal) && !stReq.Has(CFG_INNER_FLAG_QUEUED)) {
        CFG_DEBUG("usSsnExQueueID is not null. usSsnExQueueID=%u. \r\n", stReq.usWaitQueue);
        return LetWait(stReq, CFG_InsertAppMsg2QueueOrQueueSenderID, pstLocal);
    }
    return Serve(stReq, pbEmpty, pstLocal);
}

} // namespace

uint32_t CFG_InnerConfigProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    Request stReq{.pstReq = pstReq,
                  .uiLrID = uiLrID,
                  .uiVrID = uiVrID,
                  .uiNewTransNo = CFG_TRANS_NONE,
                  .uiTimeout = CFG_INNER_EDIT_WAIT_MS,
                  .usWaitQueue = CFG_QUEUE_NONE,
                  .usSessionId = CFG_SESSION_NONE};
    bool bEmpty = false;
    const uint32_t uiRet = Start(stReq, &bEmpty, pstLocal);
    return uiRet || bEmpty ? CFG_CreatEditConfigRspMsg2App(pstReq, uiRet, pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_TransConfigCmd(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiNewTransNo,
                            DMS_MSG **ppstEdit)
{
    constexpr uint32_t KIND_MASK = 0xE000, KIND_VIEW = 0xA000;
    *ppstEdit = nullptr;
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstReq, nullptr, pstLocal);
    if (!pstAtom)
        return Fail(CFG_ERR_PARA_INVALID, "ValidInnerAtom");
    uint32_t uiClassId = 0, uiLen = 0;
    if (uint32_t uiRet = CMF_GetClassId(pstAtom, &uiClassId, pstLocal))
        return Fail(uiRet, "GetClassId");
    void *pvObjects = nullptr;
    uint16_t usNum = 0;
    auto *pfnTranslate = (uiClassId & KIND_MASK) == KIND_VIEW ? CMF_TranslateObjFromDamAtom : CMF_TranslateObjFromAtom;
    const uint32_t uiRet = pfnTranslate(pstReq, &pvObjects, &uiLen, &usNum, pstLocal);
    const Block<void> objects(pvObjects);
    if (uiRet)
        return Fail(uiRet, "TranslateObj");
    if (!objects || uiLen == 0)
        return CFG_OK;
    DMS_MSG *pstEdit = uiLen > UINT16_MAX
                           ? nullptr
                           : CFG_MsgAlloc(&pstLocal->ThisCid, uiNewTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen);
    if (!pstEdit)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "pTransMsg");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstEdit);
    stHead.ucMsgType = CFG_CFGI_EDIT_CONFIG;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = usNum;
    stHead.usTransType = CFG_EDIT_MODE_ALL;
    stHead.ucBlockSeq = AppcfgiHead(pstReq)->ucBlockSeq;
    stHead.usDataLen = static_cast<uint16_t>(uiLen);
    memcpy(&stHead + 1, pvObjects, uiLen);
    CFG_SetConfigChgFlowIdBySession(usSessionId, pstEdit);
    *ppstEdit = pstEdit;
    return CFG_OK;
}

void CFG_SetInnerCfgBitFlag(const DMS_MSG *pstReq, DMS_MSG *pstEdit)
{
    if (AppcfgiHead(pstReq)->usFlag & CFG_INNER_FLAG_NO_WAIT)
        CfgiHead(pstEdit)->usFlag |= CFG_EDITFLAG_NO_WAIT;
}

void CFG_SetSessionInfoForInnerCfg(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                   uint32_t uiTimeout, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t HOUR = 3600;
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession) {
        CFG_DEBUG("GetSession %u failed, retcode=[0x%x]\r\n", usSessionId, CFG_ERR_SESSION_IS_NOT_EXIST);
        return;
    }
    const uint16_t usFlag = AppcfgiHead(pstReq)->usFlag;
    if (usFlag & CFG_INNER_FLAG_FORCE_LOCK) {
        pstSession->uiSsnFlags |= CFG_SSNFLAG_FORCE_LOCK;
        NoteForceLock(pstReq, pstLocal);
    }
    const bool bLimited = uiTimeout != CFG_INNER_EDIT_WAIT_MS;
    pstSession->ucWaitMode = bLimited ? WAIT_LIMITED : WAIT_WITHOUT_LIMIT;
    pstSession->usWaitTime =
        bLimited ? static_cast<uint16_t>(std::min<uint32_t>(uiTimeout / CFG_SECOND_MS, UINT16_MAX)) : HOUR;
    if (usFlag & CFG_INNER_FLAG_USER_LOCK &&
        CMF_GetSessionID(pstReq) != CFG_GetUserLockSession(uiLrID, uiVrID, pstLocal))
        pstSession->uiUserLockMark = 1;
}

uint32_t CFG_InsertAppMsg2QueueOrQueueHead(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueID,
                                           CFG_WAIT_MSG_BUF **ppstContext, uint32_t uiTimeout)
{
    const bool bWaited = AppcfgiHead(pstReq)->usFlag & CFG_INNER_FLAG_QUEUED;
    return Queue(pstReq, usQueueID, uiTimeout, bWaited ? CFG_InsertAppMsg2QueueHead : CFG_InsertAppMsg2Queue,
                 ppstContext, pstLocal);
}

uint32_t CFG_InsertAppMsg2QueueOrQueueSenderID(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueID,
                                               CFG_WAIT_MSG_BUF **ppstContext, uint32_t uiTimeout)
{
    const bool bReplay =
        !IsRunning(pstLocal) && IsFromReplayingEcm(pstReq, pstLocal) && !MayEditBeforeBuildrun(pstLocal);
    return Queue(pstReq, usQueueID, uiTimeout, bReplay ? CFG_InsertAppMsg2QueueBySenderID : CFG_InsertAppMsg2Queue,
                 ppstContext, pstLocal);
}
