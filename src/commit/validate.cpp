/*
 * Runs the validation of a session's candidate configuration as a chain of queued requests and
 * responses. An accepted request first waits for a commit's lock to be free, is checked for
 * conflicts, then is put in a queue while the DBMS looks at the candidate and, if there are
 * changes, an ECM as well. The queue entry carries the agent's original message from step to step,
 * and the handlers for responses find it again to answer the agent. The session state moves from
 * ready to pre-commit to commit-check along the way, and the paths that end a validation set it
 * back to ready and clear the session's result table.
 */
#include "commit/validate.h"

#include "commit/commit_parameter.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "session/create_session.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// The one value of uiLoadConfigState that the checks below treat as a load in progress.
constexpr uint32_t LOADING = 1;

// A validation never holds the lock of a commit, but waits until it could be had.
uint32_t WaitForCommits(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, DMS_MSG *pstMsg,
                        CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsUserCommitExclusiveLock(uiLrID, uiVrID, pstLocal))
        return CFG_OK;
    // Has to be read before CFG_LockRDB: afterwards a lock taken just now looks the same as one
    // the session already held, and the unlock below must give back only the former.
    const bool bHadLock = CFG_GetSessionLock(uiLrID, uiVrID, usSessionId, pstLocal) != nullptr;
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal))
        return uiRet;
    // With waiting allowed, CFG_ERR_SYSTEM_LOCKED means that the request has been queued, not that
    // it failed.
    stReq.IsWait = 1;
    uint32_t uiRet = CFG_LockRDB(uiLrID, uiVrID, &stReq, pstMsg, pstLocal);
    if (uiRet == CFG_OK && !bHadLock)
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    // CFG_ERR_SYSTEM_LOCKED must reach the caller unchanged, as it stops there without answering.
    // Every other failure is turned into "busy" with the commit named as the reason.
    if (uiRet == CFG_OK || uiRet == CFG_ERR_SYSTEM_LOCKED)
        return uiRet;
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    return Fail(CFG_ERR_SYSTEM_BUSY, "LockRDB");
}

uint32_t CheckConflict(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEmpty = 0;
    // If this query itself fails, the full conflict check runs.
    if (DEP_SessionIsNullDepository(usSessionId, &uiEmpty) == CFG_OK && uiEmpty)
        return CFG_OK; // without edits there is nothing that others could have changed
    uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, usSessionId, pstLocal);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // A session in wait mode also gets a lock for the conflict, but the conflict is still
    // returned, so this validation ends with an error either way.
    if (uiRet == CFG_ERR_CONFIG_CONFLICT && pstSession && DEP_IsSessionInWaitMode(usSessionId)) {
        const CFG_SSN_WAIT_PARA stWait{pstSession->ucWaitMode, 0, pstSession->usWaitTime, pstSession->usConflictTime,
                                       pstSession->usUpdateTime};
        CFG_LockForConfigConflict(usSessionId, &stWait, pstLocal);
    }
    return uiRet;
}

// The request waits until the DBMS, and perhaps an ECM, has looked at the candidate.
uint32_t Begin(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF **ppstContext,
               CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return uiRet;
    // From here on *ppstContext may be set even if a later step fails, so the caller has to remove
    // the entry. The state changes before the request is sent, so that a response can't meet a
    // session that is still ready.
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, CFG_COMMIT_WAIT_MS, ppstContext))
        return uiRet;
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_PRE_COMMIT, pstLocal))
        return uiRet;
    return CFG_SendValidateReq(*ppstContext, pstLocal->uiDbmsCid, pstLocal);
}

void Remove(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Null is normal here: a validation can fail before it has a queue entry.
    if (pstContext)
        CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

// Answers the agent, to whom the response does not go by itself.
void Answer(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // Reads the stored request for both the response and the receiver, so it must run before
    // Remove. If no response can be built, nothing is sent.
    DMS_MSG *pstRsp = nullptr;
    if (CFG_CreateValidateRsp(pstContext->pMsg, uiResult, pstLocal, &pstRsp))
        return;
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal), "MsgSend");
}

// Where there are changes an ECM looks at them, too. True: it has been asked.
bool AskEcm(CFG_WAIT_MSG_BUF *pstContext, uint32_t &uiResult, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    // False has two meanings, told apart by uiResult: an error if the count failed, or CFG_OK if
    // there are no changes and the validation is complete.
    if ((uiResult = CMF_GetRsltTblRecNum(pstContext->usSessionId, &uiNum, pstLocal)) || uiNum == 0)
        return false;
    uiResult = CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_COMMIT_CHECK, pstLocal);
    if (uiResult == CFG_OK)
        uiResult = CFG_SendValidateReq(
            pstContext, CFG_ECMSLT_Select(pstContext->usSessionId, CFG_CFGI_VALIDATE, pstLocal), pstLocal);
    return uiResult == CFG_OK;
}

} // namespace

// Starts a validation for a session that is ready. While it is under way the function returns
// CFG_OK and leaves *ppstRsp alone; a failure sets the session back and hands the refusal to the
// caller through *ppstRsp instead of sending it.
uint32_t CFG_ValidateOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = WaitForCommits(uiLrID, uiVrID, usSessionId, pstMsg, pstLocal);
    // Must come before the cleanup below, since the queued request still needs its session as it
    // is.
    if (uiRet == CFG_ERR_SYSTEM_LOCKED)
        return CFG_OK; // queued, and runs again later
    if (uiRet == CFG_OK)
        uiRet = CheckConflict(uiLrID, uiVrID, usSessionId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = Begin(uiLrID, uiVrID, usSessionId, pstMsg, &pstContext, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
    CFG_ValidateReleaseResource(usSessionId, pstLocal);
    Remove(pstContext, pstLocal);
    return CFG_CreateValidateRsp(pstMsg, uiRet, pstLocal, ppstRsp);
}

// Refuses in every case; the session only decides the code. Without a session, or with one that is
// not loading, it is CFG_ERR_SESSION_STATE_INVALID.
uint32_t CFG_ValidateOrgReqOnInvalid(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    const bool bLoading = pstSession && pstSession->uiLoadConfigState == LOADING;
    return CFG_CreateValidateRsp(pstMsg, bLoading ? CFG_INFO_LOADING : CFG_ERR_SESSION_STATE_INVALID, pstLocal,
                                 ppstRsp);
}

// The lookup is shared with commits, so the entry found may wait for something else; the type
// check keeps such an entry from being answered as a validation.
static uint32_t FindValidate(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, ppstContext, pstLocal))
        return uiRet;
    return (*ppstContext)->usMsgType == CFG_CFGI_VALIDATE ? CFG_OK
                                                          : Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "ValidateContext");
}

uint32_t CFG_ValidateTerRspOnPreCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    constexpr uint32_t DATA_CODES = 0x801500 >> 8; // of the data model; agents get one code for them all
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindValidate(pstMsg, &pstContext, pstLocal))
        return uiRet;
    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    // The shift drops the low byte, so 0x801500 to 0x8015FF all match: 0x801512 >> 8 is 0x8015,
    // like DATA_CODES.
    if (uiResult >> 8 == DATA_CODES)
        uiResult = CFG_ERR_RESERVEDE;
    // Once the ECM has been asked, the entry stays queued for its response. Otherwise uiResult,
    // perhaps changed by AskEcm, is the final answer.
    if (uiResult == CFG_OK && AskEcm(pstContext, uiResult, pstLocal))
        return CFG_OK;
    CFG_ValidateReleaseResource(pstContext->usSessionId, pstLocal);
    Answer(pstContext, uiResult, pstLocal);
    Remove(pstContext, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ValidateTerRspOnCommitCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindValidate(pstMsg, &pstContext, pstLocal))
        return uiRet;
    // The ECM's response itself goes on to the agent. Only if that fails does the agent get a
    // response built here, with the error of the transfer.
    if (uint32_t uiRet = CFG_MsgTransfer(pstLocal->ThisCid, CFG_CommMsgSendIdGet(pstContext->pMsg), pstMsg, pstLocal))
        Answer(pstContext, Fail(uiRet, "MsgTransfer"), pstLocal);
    CFG_ValidateReleaseResource(pstContext->usSessionId, pstLocal);
    Remove(pstContext, pstLocal);
    return CFG_OK;
}

// Ends a validation whose wait for the lock ran out: it answers the agent with "busy" and removes
// the entry itself, and reports this through *puiHandled.
uint32_t CFG_ValidateMsgLockTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    *puiHandled = 1;
    CFG_ValidateReleaseResource(pstContext->usSessionId, pstLocal);
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    Answer(pstContext, CFG_ERR_SYSTEM_BUSY, pstLocal);
    Remove(pstContext, pstLocal);
    return CFG_OK;
}

// Only sets the session back. Unlike the lock timeout, it neither answers nor removes the entry,
// and leaves the second parameter untouched.
uint32_t CFG_ValidateMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ValidateReleaseResource(pstContext->usSessionId, pstLocal);
    return CFG_OK;
}

// Serves both stages, as only the receiver differs: the DBMS first, then the selected ECM. The
// request takes over the transaction number of the agent's message.
uint32_t CFG_SendValidateReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiReceiver, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstContext");
    constexpr CFG_CFGI_BLOCK BLOCK = {CFG_BLOCK_VALIDATE, 0};
    DMS_MSG *pstReq =
        CFG_MsgAlloc(&pstLocal->ThisCid, MsgTransNo(pstContext->pMsg), CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(BLOCK));
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstReq);
    stHead.ucMsgType = CFG_CFGI_VALIDATE;
    stHead.usSessionId = pstContext->usSessionId;
    stHead.usBlockNum = 1;
    stHead.usTransType = 0xC0;
    stHead.usDataLen = sizeof(BLOCK);
    // The single block lies directly behind the header; usBlockNum and usDataLen have to change
    // with it.
    memcpy(&stHead + 1, &BLOCK, sizeof(BLOCK));
    return Report(CFG_MsgSend(uiReceiver, pstReq, pstLocal), "MsgSend");
}

uint32_t CFG_CreateValidateRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    // On failure *ppstRsp is null, so callers must check the result before they use it.
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

// The table is cleared even if the state could not be changed, and only the result of the clearing
// is returned.
uint32_t CFG_ValidateReleaseResource(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    return CMF_ClearCfgRsltSeqTab(usSessionId, pstLocal);
}

// True lets the message go on; false means it is refused, with the response in *ppstRsp. Only
// edit, discard and commit can be refused, and only while the session is loading.
bool CFG_LoadConfigCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint8_t ucMsgType = pstMsg->ucMsgType;
    if (ucMsgType != CFG_CFGI_EDIT_CONFIG && ucMsgType != CFG_CFGI_DISCARD && ucMsgType != CFG_CFGI_COMMIT)
        return true;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || pstSession->uiLoadConfigState != LOADING)
        return true;
    uint32_t uiCompType = 0;
    CFG_GetCompTypeByCompId(pstSession->uiLrId, pstSession->uiVrId, CFG_CommMsgSendIdGet(pstMsg), pstLocal,
                            &uiCompType);
    CFG_DEBUG("Get comp type usSessionID = %u, uiCompType = %u, ucMsgType = %u\r\n", usSessionId, uiCompType,
              ucMsgType);
    // During a load only requests sent by a NETCONF component are refused; those of other
    // components pass.
    if (uiCompType != PLT_TYPE_NETCONF)
        return true;
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_INFO_LOADING, pstLocal);
    return false;
}
