/*
 * Answers requests to create, delete, discard and update a transaction, with separate handlers for
 * the states a session can be in. States that cannot serve a request refuse it at once or hold it
 * back. In the ready state, delete, discard and update go through AskPeer, which holds the agent's
 * message in a wait queue, moves the session to DELETE_TRANS and writes to a peer. The peer's
 * answer is matched to the held message; if it came from an ECM, a second request goes to
 * uiDbmsCid before the work is finished. Then the session gets its new state, the agent its
 * response, and the held message is removed. If no answer comes in time, the timeout functions
 * make the session READY again.
 */
#include "session/transaction.h"

#include "commit/edit/edit_end.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/partner.h"
#include "session/candidate.h"
#include "session/create_session.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/new_session.h"
#include "session/session.h"

namespace
{

// 1800000 ms are 30 minutes, the time a request is held while its peers work.
constexpr uint32_t PEERS_MS = 1800000;
constexpr uint32_t CALLBACK_DISCARD = 2, CALLBACK_DELETE = 3; // an ECM keeps something for the transaction
// Tells Trace to leave out the operation. It is not 0, because a discard request without a block
// is traced as operation 0.
constexpr uint32_t NO_OPERATION = UINT32_MAX;

// Returns uiResult and not the outcome of building the response, so a handler can answer and pass
// on its error in one statement.
uint32_t Answer(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CreateOperTransRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
    return uiResult;
}

// A refusal by the state alone.
template <uint32_t uiResult> uint32_t Refuse(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The code travels in the response only. The return value says whether that response could be
    // built, so a request that was properly refused still returns CFG_OK.
    return CFG_CreateOperTransRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t RefuseBusy(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The parameters have to be in pstLocal before the response is built, since the builder is
    // handed nothing else that could carry them.
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    return CFG_CreateOperTransRspMsg(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
}

// While a trial is being taken back, agents are told so. *pbRefused 0: there is none.
uint32_t RefuseOnTrialEnd(DMS_MSG *pstMsg, uint32_t *puiVrID, bool *pbRefused, CFG_LOCAL_DATA *pstLocal,
                          DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0;
    *pbRefused = true;
    // A failed lookup has already been answered, so *pbRefused stays true and keeps the caller
    // from building a second response.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CfgiHead(pstMsg)->usSessionId, &uiLrID, puiVrID, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetDomainID"), pstLocal, ppstRsp);
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetVsTestrunHandle(*puiVrID, pstLocal);
    // With no trial, or one in another state, the caller goes on and can use *puiVrID.
    if (pstTrial && pstTrial->enTestrunState == CFG_TESTRUN_ABORTING)
        return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_TESTRUN_CANCEL,
                                              CFG_INFO_TESTRUN_CANCELING, pstLocal, ppstRsp);
    *pbRefused = false;
    return CFG_OK;
}

// The agent gets a response in either case: the one about the trial, or SYSTEM_BUSY with the
// rollback parameters of the VR that the trial check looked up.
uint32_t RefuseOnRollback(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiVrID = 0;
    bool bRefused = false;
    uint32_t uiRet = RefuseOnTrialEnd(pstMsg, &uiVrID, &bRefused, pstLocal, ppstRsp);
    if (bRefused)
        return uiRet;
    CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
    return CFG_CreateOperTransRspMsg(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
}

// A line for those who measure how long transactions take.
void Trace(const char *szPoint, const char *szFunc, const DMS_MSG *pstMsg, uint32_t uiOperation = NO_OPERATION)
{
    // Leaves before any text is formatted, so that tracing costs next to nothing while it is off.
    if (!g_stSmpPerfTrace.uiOn)
        return;
    // The longest text is ", OpType=" with 9 characters, 10 digits and the closing zero, 20 in
    // all.
    char szOperation[24] = "";
    if (uiOperation != NO_OPERATION)
        snprintf(szOperation, sizeof(szOperation), ", OpType=%u", uiOperation);
    CMF_OutFmtStr(6, "CFG", "%s[keyp]CFG, %s, SsnID=%u, TransID=%u%s", PerfLineStart(szFunc).c_str(), szPoint,
                  CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), szOperation);
}

// --- Creating ------------------------------------------------------------------------------------

bool ReadTransBlock(const DMS_MSG *pstMsg, CFG_CREATE_TRANS_BLOCK &stTrans)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // pstBlock is null at the start, which makes this fetch the first block. One without a single
    // byte after its head is refused, as it carries no transaction data.
    if (CFG_GetNextBlock(pstMsg, &pstBlock) != CFG_OK || !pstBlock || pstBlock->usLen < 1)
        return false;
    // usLen counts only what follows the block head, so the head is added. A short block leaves
    // the rest of the zeroed stTrans at 0, and a long one is cut at its size: with a head of 4
    // bytes and usLen 1, 5 bytes are copied.
    memcpy(&stTrans, pstBlock, std::min<size_t>(sizeof(stTrans), sizeof(*pstBlock) + pstBlock->usLen));
    return true;
}

// Without the flag in the message head the numbers are set to 0, so those of an earlier request do
// not linger in pstLocal.
void NoteFlow(const DMS_MSG *pstMsg, const CFG_CREATE_TRANS_BLOCK &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    const bool bFlow = CfgiHead(pstMsg)->usFlag & CFG_MSGFLAG_FLOW_ID;
    pstLocal->ucFlowNote = bFlow;
    for (uint32_t uiAt = 0; uiAt < std::size(pstLocal->auiFlowNote); ++uiAt)
        pstLocal->auiFlowNote[uiAt] = bFlow ? stTrans.auiFlow[uiAt] : 0;
}

// The block is optional: a message without it leaves the wait parameters alone and counts as
// success.
uint32_t TakeWaitPara(const DMS_MSG *pstMsg, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CFGI_BLOCK *pstBlock = CFG_GetBlockByOperType(pstMsg, pstLocal, CFG_SSN_BLOCK_WAIT);
    return pstBlock ? CFG_SetSessionWaitPara(pstSession, pstBlock) : CFG_OK;
}

// Sessions in which the command line works for the component get the marks of their work.
uint32_t BindToWork(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    // At most one mark is set. The first match wins, in the order rollback, clearing a part,
    // initial configuration; a session that matches none is an ordinary one and passes with
    // CFG_OK.
    const uint16_t usSessionId = pstSession->usSsnId;
    CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal);
    if (pstRollback && pstRollback->TempSessionForCli == usSessionId)
        return CFG_PrepareSessionRollback(pstRollback, 1, pstLocal);
    const CFG_CLEAR_PART_CB *pstClear = CFG_GetCurClearPartHandle(pstSession->uiVrId, pstLocal);
    if (pstClear && pstClear->usCliSession == usSessionId)
        return CFG_SetSessionClearPartCfg(usSessionId, 1, pstLocal);
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    if (stInit.usCfgInitSsnId == usSessionId)
        return CFG_SetSessionConfigInit(usSessionId, 1, stInit.usCfgInitOption, pstLocal);
    return CFG_OK;
}

// --- Asking the peers ----------------------------------------------------------------------------

uint32_t PeerFor(uint16_t usSessionId, uint32_t uiCallback, CFG_LOCAL_DATA *pstLocal)
{
    // A session with the callback is first taken to the ECM that keeps something for it, and
    // CFG_TransactionTerRspPreProc later goes on to uiDbmsCid. Without the callback uiDbmsCid is
    // asked directly.
    return DEP_SessionCBIsHaveCallback(usSessionId, 1, uiCallback)
               ? CFG_ECMSLT_Select(usSessionId, CFG_CFGI_DISCARD, pstLocal)
               : pstLocal->uiDbmsCid;
}

// The context names its own queue, so callers need not remember it. They read nothing from the
// context after this call.
void Forget(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

// Holds the agent's request, stops the session and asks the first peer. When any of that fails
// nothing is held and the session is as it was.
uint32_t AskPeer(DMS_MSG *pstMsg, uint32_t uiPeer, const char *szSendItem, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Held before anything is sent, since the peer's answer is useless unless the agent's message
    // can be found again.
    if (uint32_t uiRet = CFG_InsertMsg2WaitQueue(pstMsg, PEERS_MS, &pstContext, pstLocal))
        return Fail(uiRet, "InsertMsg2Wait");
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETE_TRANS, pstLocal)) {
        Forget(pstContext, pstLocal);
        return Fail(uiRet, "UpdateSession");
    }
    // Session, transaction number and message type are those of the agent's message, which ties
    // the peer's answer to the request held above.
    if (uint32_t uiRet =
            CFG_SendOperateTransReq(usSessionId, MsgTransNo(pstMsg), CfgiHead(pstMsg)->ucMsgType, uiPeer, pstLocal)) {
        // Undoes the two steps above in reverse order. READY is the right state to restore,
        // because the handlers here that call AskPeer serve ready sessions.
        CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
        Forget(pstContext, pstLocal);
        return Fail(uiRet, szSendItem);
    }
    return CFG_OK;
}

// --- What the peers answered -----------------------------------------------------------------------

struct Waiting {
    // Belongs to the wait queue and not to this struct; it can be used until Forget is called.
    CFG_WAIT_MSG_BUF *pstContext;
    uint16_t usQueueId;
    uint32_t uiLrID, uiVrID;
};

// When this fails the handlers return without a response, because the message that they would
// answer is kept in the very context that was not found.
uint32_t FindRequest(const DMS_MSG *pstRsp, Waiting &stWaiting, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstRsp, pstLocal, &stWaiting.usQueueId, &stWaiting.uiLrID,
                                              &stWaiting.uiVrID, &stWaiting.pstContext)) {
        Note("SsnIdOfMsgContex", CfgiHead(pstRsp)->usSessionId);
        Note("TransIdOfMsgContex", MsgTransNo(pstRsp));
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MsgContext]SsnId: 0x%x, TransNO: 0x%x", CfgiHead(pstRsp)->usSessionId,
                 MsgTransNo(pstRsp));
        return uiRet;
    }
    // A context without its message counts as a failure too, since the handlers read the sender
    // from it and build the response from it.
    return stWaiting.pstContext->pMsg ? CFG_OK : Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "NoMsg");
}

// The candidate is begun with the next edit; sessions of other modes have one all the time.
bool BeginsLater(const CFG_SESSION_CB &stSession)
{
    // Holds for user sessions whose mode is at most CFG_EFFECT_1STAGE. For these FreshCandidate
    // only notes a configuration ID, and a timeout creates nothing.
    return CFG_IsUserSession(&stSession) && stSession.usEMode <= CFG_EFFECT_1STAGE;
}

// Gives the session a clean start after a discard or an update.
uint32_t FreshCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // A failure here is reported but does not stop the rest.
    if (DEP_IsOperateVR(usSessionId))
        Report(CFG_ClearOperVRListAndIndexForCreate(usSessionId, pstLocal), "ClearOperVR");
    if (!BeginsLater(*pstSession))
        return CFG_CreateCDB2Session(usSessionId, pstLocal);
    // No candidate is made yet; the session just moves to the component's current configuration
    // ID.
    pstSession->uiConfigID = pstLocal->uiConfigID;
    return CFG_OK;
}

// A discard that the component asked for itself, since nobody committed in time, is tried again.
void RetryOwnDiscard(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The sender of the held message shows who asked, so this has to run before Forget. An agent's
    // discard is not repeated.
    if (pstContext->usMsgType == CFG_CFGI_DISCARD && IsOwnId(CFG_CommMsgSendIdGet(pstContext->pMsg), pstLocal))
        CFG_StartWaitCommitTimer(pstContext->usSessionId, pstLocal);
}

uint32_t EndOnTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    // READY comes first, so the session can be used again even if the steps below fail.
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    RetryOwnDiscard(pstContext, pstLocal);
    // A candidate that is still there is kept as it is. One is created only for a session that
    // needs it all the time and has lost it.
    if (BeginsLater(*pstSession) || pstSession->uiCandidateConfigDataID != CFG_DB_NONE)
        return CFG_OK;
    return CFG_CreateCDB2Session(usSessionId, pstLocal);
}

} // namespace

// --- Create transaction ---------------------------------------------------------------------------

uint32_t CFG_CreateTransactionOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_CREATE_TRANS_BLOCK stTrans{};
    if (!ReadTransBlock(pstMsg, stTrans))
        return Answer(pstMsg, Fail(CFG_ERR_COMPMSG_INVALID, "TransBlock"), pstLocal, ppstRsp);
    NoteFlow(pstMsg, stTrans, pstLocal);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Answer(pstMsg, Fail(uiRet, "GetSession"), pstLocal, ppstRsp);
    const bool bBuildrun = SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN;
    // A session of the BUILDRUN kind gets the one-stage mode whatever its agent asked for.
    const uint16_t usMode = bBuildrun ? static_cast<uint16_t>(CFG_EFFECT_1STAGE) : stTrans.ucEffectMode;
    uint16_t usTransId = 0;
    if (uint32_t uiRet = CFG_CreateTransaction(usSessionId, usMode, 0, pstLocal, &usTransId))
        return Answer(pstMsg, Fail(uiRet, "CreateTrans"), pstLocal, ppstRsp);

    // From here on a transaction exists, so failures are collected in uiRet and undone in one
    // place below rather than returned at once.
    uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = BindToWork(pstSession, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = TakeWaitPara(pstMsg, pstSession, pstLocal);
    if (uiRet)
        Answer(pstMsg, Fail(uiRet, "SetSession"), pstLocal, ppstRsp);
    else
        uiRet = CFG_CreateOperTransRspMsg(pstMsg, CFG_OK, pstLocal, ppstRsp);
    // Also reached when everything worked but no response could be built: the agent would not know
    // of its transaction, so it is taken back. In IDLE the session can take another create
    // request.
    if (uiRet) {
        CFG_DeleteTransaction(usSessionId, pstLocal);
        CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_IDLE, pstLocal);
    }
    return uiRet;
}

uint32_t CFG_CreateTransactionOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiNull = 0;
    // The session already has a transaction here. The request is granted only if its depository is
    // null, and then no new transaction is made: the present one takes over the mode and the wait
    // parameters.
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiNull))
        return Answer(pstMsg, Fail(uiRet, "IsNullDepository"), pstLocal, ppstRsp);
    if (!uiNull)
        return Answer(pstMsg, CFG_ERR_TRANSACTION_ALREADY_CREATED, pstLocal, ppstRsp);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Answer(pstMsg, Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession"), pstLocal, ppstRsp);
    CFG_CREATE_TRANS_BLOCK stTrans{};
    if (!ReadTransBlock(pstMsg, stTrans))
        return Answer(pstMsg, Fail(CFG_ERR_COMPMSG_INVALID, "TransBlock"), pstLocal, ppstRsp);
    // With MaxDefSsnNum 4, session 3 gets the one-stage mode whatever was asked and session 4 gets
    // the mode from the message. The low numbers are also those whose transaction a delete request
    // leaves open.
    if (usSessionId >= pstLocal->MaxDefSsnNum) {
        pstSession->usEMode = stTrans.ucEffectMode;
        pstSession->uiConfigID = pstLocal->uiConfigID;
    } else {
        pstSession->usEMode = CFG_EFFECT_1STAGE;
    }
    // The result of reading the wait parameters is the result of the whole request, in the
    // response as well as in the return value.
    return Answer(pstMsg, TakeWaitPara(pstMsg, pstSession, pstLocal), pstLocal, ppstRsp);
}

uint32_t CFG_CreateTransactionOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_SYSTEM_BUSY>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_CreateTransactionOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_CREATE_TRANSACTION_ON_FAILOVER>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_CreateTransactionOrgReqOnDeleting(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_CREATE_TRANSACTION_ON_FAILOVER>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_CreateTransactionOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseOnRollback(pstMsg, pstLocal, ppstRsp);
}

// --- Delete transaction ---------------------------------------------------------------------------

uint32_t CFG_DeleteTransactionOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Trace("DelTrans OnReady Begin", __func__, pstMsg);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetDomainID"), pstLocal, ppstRsp);
    CFG_LOCK_CB *pstLock = nullptr;
    // The lock is given up only if this very session holds it. A trial session keeps it here,
    // because the trial is still running under it.
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) == CFG_OK && CFG_IsThisSsnLocked(pstLock, usSessionId) &&
        !CFG_TestRun_IsTestrunSession(usSessionId, pstLocal))
        if (uint32_t uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal))
            return Answer(pstMsg, Fail(uiRet, "CFG_UnLock"), pstLocal, ppstRsp);
    if (usSessionId < pstLocal->MaxDefSsnNum) // its transaction stays open
        return Answer(pstMsg, CFG_OK, pstLocal, ppstRsp);
    uint32_t uiRet = AskPeer(pstMsg, PeerFor(usSessionId, CALLBACK_DELETE, pstLocal), "SendDiscard", pstLocal);
    // On success there is no response yet. CFG_DeleteTransactionTerRspOnDelTrans makes it once the
    // peers have answered.
    return uiRet ? Answer(pstMsg, uiRet, pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_DeleteTransactionOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_OK>(pstMsg, pstLocal, ppstRsp);
}

// IDLE is the state a finished deletion leaves behind, so deleting a second time succeeds and is
// not an error.
uint32_t CFG_DeleteTransactionOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_OK>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DeleteTransactionOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_TRANS_DELETING>(pstMsg, pstLocal, ppstRsp);
}

// Runs again when the session's work has ended and the lock is free.
uint32_t CFG_DeleteTransactionOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetExcludeQueueIDByMsg(pstMsg, pstLocal, &usQueueId))
        return Answer(pstMsg, Fail(uiRet, "GetExclude"), pstLocal, ppstRsp);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The message waits for at most CFG_SSN_DELETE_WAIT_MS. CFG_OK without a response means that
    // the agent is answered later, when the request has run again.
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, CFG_SSN_DELETE_WAIT_MS, &pstContext))
        return Answer(pstMsg, Fail(uiRet, "Insert2Queue"), pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_DeleteTransactionOrgReqOnConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_DeleteTransactionOrgReqOnCommit(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DeleteTransactionOrgReqOnRollBack(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiVrID = 0;
    bool bRefused = false;
    // Only a trial that is being cancelled is refused. Any other rollback is waited for, just like
    // a commit.
    uint32_t uiRet = RefuseOnTrialEnd(pstMsg, &uiVrID, &bRefused, pstLocal, ppstRsp);
    return bRefused ? uiRet : CFG_DeleteTransactionOrgReqOnCommit(pstMsg, pstLocal, ppstRsp);
}

// Drops the candidate, clears the transaction data and only then shows the session as IDLE, so a
// new transaction cannot start on old data. If clearing fails, the state is left to the caller,
// which sets READY.
uint32_t CFG_ContinueDeleteTransaction(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DropCandidate(usSessionId, pstLocal);
    if (uint32_t uiRet = CFG_UpdateTransInfo2Depository(usSessionId, CFG_SSN_TRANS_NONE, CFG_EFFECT_NONE, 0, 0,
                                                        UINT32_MAX, UINT32_MAX, pstLocal))
        return Fail(uiRet, "UpdateTransIn");
    return Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_IDLE, pstLocal), "UpdateSession");
}

uint32_t CFG_DeleteTransactionTerRspOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Waiting stWaiting{};
    if (uint32_t uiRet = FindRequest(pstMsg, stWaiting, pstLocal))
        return uiRet;
    uint32_t uiDone = 1;
    uint32_t uiRet = CFG_TransactionTerRspPreProc(pstMsg, &uiDone, pstLocal);
    // The ECM was content and uiDbmsCid has now been asked. The agent's message stays held, and
    // this function runs again with the second answer. An error leaves uiDone at 1 and is answered
    // below.
    if (!uiDone)
        return uiRet;
    // Taken from the held request, which is what the agent asked for, and not from the peer's
    // answer.
    const uint16_t usSessionId = stWaiting.pstContext->usSessionId;
    if (uiRet == CFG_OK)
        uiRet = CFG_GetMessageResult(pstMsg);
    if (uiRet == CFG_OK)
        uiRet = CFG_ContinueDeleteTransaction(usSessionId, pstLocal);
    if (uiRet) {
        Fail(uiRet, "DeleteTrans");
        // Back in READY, the session can be asked to delete its transaction once more.
        CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    } else {
        CFG_LockPolicyEdit_ReleaseRes(usSessionId, pstLocal);
    }
    // The response is built from the held message, so it has to come before Forget. Its own
    // outcome is not looked at; uiRet stays the result of the deletion.
    Answer(stWaiting.pstContext->pMsg, uiRet, pstLocal, ppstRsp);
    Forget(stWaiting.pstContext, pstLocal);
    Trace("DelTrans OnReady End", __func__, pstMsg);
    return uiRet;
}

// Unlike the timeouts of discard and update, this looks at no candidate: the session returns to
// READY, and the deletion can be asked for again.
uint32_t CFG_DelTransMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_READY, pstLocal);
}

// --- Discard --------------------------------------------------------------------------------------

uint32_t CFG_DiscardOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_TRANSACTION_NOT_EXIST>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_TRANSACTION_NOT_EXIST>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_TRANSACTION_NOT_EXIST>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnDeleting(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_SESSION_DELETING>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnEditConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseBusy(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseBusy(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiVrID = 0;
    bool bRefused = false;
    // Two different refusals: a trial being cancelled gets its own information, every other
    // rollback gets CFG_ERR_ROLLBACKING.
    uint32_t uiRet = RefuseOnTrialEnd(pstMsg, &uiVrID, &bRefused, pstLocal, ppstRsp);
    return bRefused ? uiRet : Refuse<CFG_ERR_ROLLBACKING>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // The result can be ignored, because pstBlock stays null when there is no block. The operation
    // is then 0, and the request is answered as invalid below.
    CFG_GetNextBlock(pstMsg, &pstBlock);
    const uint32_t uiOperation = pstBlock ? pstBlock->usType : 0;
    Trace("Dicard OnReady Begin", __func__, pstMsg, uiOperation);
    uint32_t uiRet = CFG_ERR_PARA_INVALID;
    if (uiOperation == CFG_BLOCK_TRANS_DISCARD)
        uiRet = CFG_DiscardConfig(pstMsg, pstLocal, ppstRsp);
    else if (uiOperation == CFG_BLOCK_TRANS_GIVEUP)
        uiRet = CFG_GiveupConfig(pstMsg, pstLocal, ppstRsp);
    else
        CFG_CreateCommRspMsg(pstMsg, Fail(uiRet, "OrgReqOn"), pstLocal, ppstRsp); // its agent waits
    Trace("Dicard OnReady end", __func__, pstMsg, uiOperation);
    return uiRet;
}

uint32_t CFG_DiscardConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiRet = AskPeer(pstMsg, PeerFor(usSessionId, CALLBACK_DISCARD, pstLocal), "_SendDiscard", pstLocal);
    // The agent is answered at once only on failure. Otherwise its message is held, and
    // CFG_DiscardTerRspOnReady answers it.
    return uiRet ? Answer(pstMsg, uiRet, pstLocal, ppstRsp) : CFG_OK;
}

// Discards nothing and asks no peer: it only tells the agent what giving up would cost. A null
// depository is EMPTY, a trial session of the command line is TESTRUN, and anything else is
// CHANGED.
uint32_t CFG_GiveupConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiNull = 0;
    uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiNull);
    // If the lookup failed and left uiNull at 0, the response says CHANGED, next to the error in
    // its uiResult.
    uint8_t ucCandidate = uiNull ? CFG_CANDIDATE_EMPTY : CFG_CANDIDATE_CHANGED;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (uiRet == CFG_OK && !uiNull && pstSession && pstSession->usAgentType == CFG_AGENT_CLI &&
        CFG_TestRun_IsTestrunSession(usSessionId, pstLocal))
        ucCandidate = CFG_CANDIDATE_TESTRUN;
    return CFG_CreateReturnRsp(pstMsg, uiRet, ucCandidate, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardTerRspOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Waiting stWaiting{};
    if (uint32_t uiRet = FindRequest(pstMsg, stWaiting, pstLocal))
        return uiRet;
    uint32_t uiDone = 1;
    uint32_t uiRet = CFG_TransactionTerRspPreProc(pstMsg, &uiDone, pstLocal);
    // A first answer from an ECM ends here; the session stays in DELETE_TRANS until uiDbmsCid has
    // answered too.
    if (!uiDone)
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = stWaiting.pstContext;
    const uint16_t usSessionId = pstContext->usSessionId;
    // The session is made READY even if the peer failed, so it cannot get stuck. This result
    // counts only if the peer's answer was good; the first error is the one that is kept.
    uint32_t uiStateRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetMessageResult(pstMsg);
    if (uiRet == CFG_OK)
        uiRet = uiStateRet;
    if (uiRet == CFG_OK)
        uiRet = FreshCandidate(usSessionId, pstLocal);
    if (uiRet) {
        Fail(uiRet, "TerRspOnReady");
        RetryOwnDiscard(pstContext, pstLocal);
    } else if ((uiRet = CFG_LockPolicyEdit_Discard(pstContext, pstLocal))) {
        Fail(uiRet, "LockPolicyEdit");
    }
    // A discard that the component began itself has no agent waiting, so no response is made.
    if (!IsOwnId(CFG_CommMsgSendIdGet(pstContext->pMsg), pstLocal))
        Answer(pstContext->pMsg, uiRet, pstLocal, ppstRsp);
    // Comes last, since the retry, the policy edit and the response all read the held request.
    Forget(pstContext, pstLocal);
    Trace("Dicard OnReady End", __func__, pstMsg);
    return uiRet;
}

uint32_t CFG_DiscardMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    return EndOnTimeout(pstContext, pstLocal);
}

// --- Update ---------------------------------------------------------------------------------------

uint32_t CFG_UpdateOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_UPDATE_ON_FAILOVER>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_UPDATE_ON_IDLE>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnDeleting(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_SESSION_DELETING>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Refuse<CFG_ERR_TRANS_DELETING>(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnTestRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_IS_TESTRUN, CFG_INFO_IS_TESTRUN,
                                          pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseBusy(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseOnRollback(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Trace("Update OnReady Begin", __func__, pstMsg);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Answer(pstMsg, Fail(uiRet, "GetSession"), pstLocal, ppstRsp);
    if (DEP_IsSessionInWaitMode(usSessionId)) {
        CFG_CFGI_BLOCK *pstSecond = nullptr;
        // Block numbers start at 0, so 1 is the second block and needs a count above 1. An agent
        // in wait mode that sends CFG_BLOCK_TRANS_AT_ONCE there gets CFG_OK immediately, and no
        // peer is asked.
        if (CFG_GetBlockNum(pstMsg) > 1 && CFG_GetBlockHeader(pstMsg, 1, &pstSecond) == CFG_OK && pstSecond &&
            pstSecond->usType == CFG_BLOCK_TRANS_AT_ONCE)
            return CFG_CreateUpdateRspOnReady(pstMsg, CFG_OK, pstLocal, ppstRsp);
        // The other requests in wait mode first stop the conflict timer, then take the hold lock
        // and mark the session, all before the peer is asked.
        CFG_StopConflictProtectTimer(usSessionId, pstLocal);
        CFG_LockForUpdateHold(usSessionId, pstLocal);
        pstSession->ucUpdateHold = 1;
    }
    // An update goes straight to uiDbmsCid, without the detour over an ECM that delete and discard
    // may take.
    uint32_t uiRet = AskPeer(pstMsg, pstLocal->uiDbmsCid, "SendDiscard", pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("\r\n\r\nAn error occurred! File: %s, Line: %d, ErrNo: 0x%08x.", __FILE__, __LINE__, uiRet);
    // This builder also stops the hold timer of a session in wait mode, which a plain response
    // would leave running.
    CFG_CreateUpdateRspOnReady(pstMsg, uiRet, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_UpdateTerRspOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The peer was sent a discard block for the update too, so its answer is finished the same
    // way: READY, a fresh candidate and a response to the agent.
    return CFG_DiscardTerRspOnReady(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UpdateMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    return EndOnTimeout(pstContext, pstLocal);
}

// --- Messages -------------------------------------------------------------------------------------

uint32_t CFG_TransactionTerRspPreProc(DMS_MSG *pstMsg, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal)
{
    *puiDone = 1;
    // Decides whether a peer's answer was the last one. If an ECM agreed, the request goes on to
    // uiDbmsCid and *puiDone becomes 0; the answer to that finds no ECM as its sender, leaves
    // *puiDone at 1 and lets the caller finish.
    Waiting stWaiting{};
    if (uint32_t uiRet = FindRequest(pstMsg, stWaiting, pstLocal))
        return uiRet;
    uint32_t uiCompType = 0;
    if (uint32_t uiRet = CFG_GetCompTypeByCompId(stWaiting.uiLrID, stWaiting.uiVrID, CFG_CommMsgSendIdGet(pstMsg),
                                                 pstLocal, &uiCompType))
        return Fail(uiRet, "GetCompType");
    if (uiCompType != CFG_COMP_TYPE_ECM)
        return CFG_OK;
    // An ECM that refuses ends the matter: uiDbmsCid is not asked, and with *puiDone still 1 the
    // caller answers the agent with this error.
    if (uint32_t uiRet = CFG_GetMessageResult(pstMsg))
        return Fail(uiRet, "EcmResult");
    const CFG_WAIT_MSG_BUF &stContext = *stWaiting.pstContext;
    // Number and type come from the held request, so the second answer leads back to the same
    // context.
    uint32_t uiRet = CFG_SendOperateTransReq(stContext.usSessionId, stContext.uiTransNo,
                                             static_cast<uint8_t>(stContext.usMsgType), pstLocal->uiDbmsCid, pstLocal);
    // Set only when the request is on its way. After a failed send no further answer would come,
    // so the caller has to finish now.
    if (uiRet == CFG_OK)
        *puiDone = 0;
    return uiRet;
}

// Sends a message with one block that has a head and no data. Delete, discard and update use the
// same block type and differ only in ucMsgType.
uint32_t CFG_SendOperateTransReq(uint16_t usSessionId, uint32_t uiTransNo, uint8_t ucMsgType, uint32_t uiPeer,
                                 CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstReq =
        CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(CFG_CFGI_BLOCK));
    if (!pstReq)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstReq);
    stHead.ucMsgType = ucMsgType;
    stHead.usSessionId = usSessionId;
    // This field gets the peer that the message goes to. CFG_CreateReturnRsp fills it in the same
    // way, with the agent that is answered.
    stHead.uiSenderId = uiPeer;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    stHead.usDataLen = sizeof(CFG_CFGI_BLOCK);
    // The block starts right behind the message head, in the space asked for above.
    reinterpret_cast<CFG_CFGI_BLOCK *>(&stHead + 1)->usType = CFG_BLOCK_TRANS_DISCARD;
    return CFG_MsgSend(uiPeer, pstReq, pstLocal);
}

// The return value tells whether a response exists and says nothing about uiResult, which is only
// carried inside it. If building fails, *ppstRsp is null.
uint32_t CFG_CreateOperTransRspMsg(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperTransRsp");
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "OperTransRsp");
}

uint32_t CFG_CreateUpdateRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    // Every answer to an update given through here ends the hold, whether the result is good or
    // bad.
    if (DEP_IsSessionInWaitMode(usSessionId))
        CFG_StopUpateHoldTimer(usSessionId, pstLocal);
    return CFG_CreateOperTransRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_CreateReturnRsp(const DMS_MSG *pstMsg, uint32_t uiResult, uint8_t ucCandidate, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp)
{
    // The receiver of the request becomes the sender of the response.
    const uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstMsg);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwnId, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(CFG_GIVEUP_RSP), pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "ReturnRsp");
    CfgiHead(pstRsp)->uiSenderId = CFG_CommMsgSendIdGet(pstMsg);
    // usLen leaves out the block head, the same rule by which ReadTransBlock adds it when reading.
    const CFG_GIVEUP_RSP stBody{.usType = CFG_BLOCK_TRANS_GIVEUP,
                                .usLen = sizeof(CFG_GIVEUP_RSP) - sizeof(CFG_CFGI_BLOCK),
                                .uiResult = uiResult,
                                .ucCandidate = ucCandidate};
    // Copied as bytes, so the place behind the head needs no special alignment; the message was
    // made with exactly this much room. *ppstRsp is set only after this and stays untouched on
    // failure.
    memcpy(CfgiHead(pstRsp) + 1, &stBody, sizeof(stBody));
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// Null means either that no block has this type or that the message could not be read to its end.
// Callers cannot tell the two apart; only the notes below mark the second case.
const CFG_CFGI_BLOCK *CFG_GetBlockByOperType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *, uint16_t usBlockType)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiRet = CFG_OK;
    // pstBlock is both the result and the position: null asks for the first block, and each call
    // moves on from the last one. CFG_OK with a null block is the normal end.
    while ((uiRet = CFG_GetNextBlock(pstMsg, &pstBlock)) == CFG_OK && pstBlock)
        if (pstBlock->usType == usBlockType)
            return pstBlock;
    if (uiRet) {
        Note("ErrMsgBlock", CfgiHead(pstMsg)->usBlockNum);
        Note("ErrMsgLen", CFG_CommMsgLenGet(pstMsg));
    }
    return nullptr;
}
