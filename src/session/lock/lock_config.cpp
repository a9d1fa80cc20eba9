/*
 * Turns lock and unlock requests into calls on the user lock or the startup lock, and turns the
 * outcome into a response message. A handler that touches a lock resolves domain and session with
 * GetDomain before it acts, then hands its result to CFG_CreateLockConfigRsp or
 * CFG_CreateUnLockConfigRsp. The session's state picks the handler, so a commit refuses an unlock
 * that the idle state carries out. A refusal travels inside the response; a handler's own return
 * value tells only whether that response could be built. CFG_CreateUserLockRsp builds the longer
 * refusal that identifies the holder.
 */
#include "session/lock/lock_config.h"

#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

// Must match the room that callers of CFG_GetLockTimeOutLen provide, since that function writes up
// to this many bytes, the end mark included, without being told the size.
constexpr uint32_t REASON_SIZE = 40;
constexpr uint16_t BLOCK_LOCK_TYPE = 17, BLOCK_UNLOCK_TYPE = 18, BLOCK_LOCK_TIME = 116;
constexpr uint16_t HOLDER_ID_LEN = sizeof(uint16_t);

#pragma pack(push, 1)
// What a request may carry behind its head. A time for a user lock stands where a lock's type
// would, as a block of its own inside the first one.
struct LockTypeBlock {
    // Four bytes of type and length, then four of value: a request needs at least 8 bytes of data
    // to state a lock type.
    CFG_CFGI_BLOCK stBlock;
    uint32_t uiLockType;
};
struct LockTimeBlock {
    // The outer head fills bytes 0 to 3 and the inner one bytes 4 to 7, so the type that marks a
    // time is read at offset 4 and the time itself at offset 8.
    CFG_CFGI_BLOCK stOuter;
    CFG_CFGI_BLOCK stBlock;
    uint16_t usTimeLen;
    uint16_t usPad;
};
#pragma pack(pop)
static_assert(sizeof(LockTypeBlock) == 8 && sizeof(LockTimeBlock) == 12);

// False when the request has less data than that.
template <class T> bool ReadData(const DMS_MSG *pstMsg, T *pstOut)
{
    // Both lengths have to cover T: the one the head declares and the one the message really has.
    // Trusting only the declared one could read past the end of the message. More data than T is
    // accepted and the rest ignored.
    if (CfgiHead(pstMsg)->usDataLen < sizeof(T) || CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(T))
        return false;
    // Copied rather than cast, so the data behind the head needs no alignment.
    memcpy(pstOut, reinterpret_cast<const uint8_t *>(pstMsg) + sizeof(CFG_CFGI_MSG_HDR), sizeof(T));
    return true;
}

// The defaults matter when GetDomain fails: the handlers still print these fields in their failure
// logs.
struct Domain {
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
};

uint32_t GetDomain(const DMS_MSG *pstMsg, Domain *pstDomain, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetMsgSysEnv(pstMsg, &pstDomain->uiLrID, &pstDomain->uiVrID, &pstDomain->usSessionId, pstLocal);
}

uint32_t AnswerTestrun(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal,
                       DMS_MSG **ppstRsp)
{
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, uiInfoCode, pstLocal, ppstRsp);
}

uint16_t FindHolder(const Domain &stDomain, uint32_t uiLockKind, CFG_LOCAL_DATA *pstLocal)
{
    // Any kind but STARTUP is looked up as a user lock, so RUNNING and USER give the same holder.
    if (uiLockKind != CFG_LOCK_KIND_STARTUP)
        return UserLockHolder(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
    // pstLock is read only when the lookup returns zero. Any other result becomes
    // CFG_SESSION_NONE, for which the caller then finds no session and falls back to a plain
    // response.
    CFG_STARTUP_LOCK *pstLock = nullptr;
    return CFG_WhoLockStartupFile(stDomain.uiLrID, stDomain.uiVrID, pstLocal, &pstLock) ? CFG_SESSION_NONE
                                                                                        : pstLock->usLockStartSsnID;
}

// The refusals that name the holder of a lock; false for any other result.
bool AnswerWithHolder(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal,
                      DMS_MSG **ppstRsp)
{
    // True means that an answer was attempted, not that it succeeded; *puiRet carries the outcome.
    // When false is returned, *puiRet and *ppstRsp are untouched and the caller builds its usual
    // response.
    if (uiResult == CFG_INFO_STARTUP_LOCKED)
        *puiRet = CFG_CreateUserLockRsp(pstMsg, CFG_LOCK_KIND_STARTUP, uiResult, CFG_INFO_STARTUP_LOCKED_BY_USER,
                                        pstLocal, ppstRsp);
    else if (uiResult == CFG_ERR_OTHER_USER_LOCK)
        *puiRet =
            CFG_CreateUserLockRsp(pstMsg, CFG_LOCK_KIND_RUNNING, uiResult, CFG_INFO_LOCKED_BY_USER, pstLocal, ppstRsp);
    else
        return false;
    return true;
}

// Gives back what the request names, and says so.
uint32_t Unlock(const DMS_MSG *pstMsg, const Domain &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    // USER is the default because CFG_GetLockType leaves the variable alone when the block is
    // absent or of another type. Its return code is dropped, so such a request is handled as a
    // user unlock.
    uint32_t uiLockType = CFG_LOCK_KIND_USER;
    CFG_GetLockType(pstMsg, &uiLockType, pstLocal);
    const auto &[uiLrID, uiVrID, usSessionId] = stDomain;
    if (uiLockType == CFG_LOCK_KIND_STARTUP)
        return CFG_UndoStartupLock(uiLrID, uiVrID, usSessionId, pstLocal);
    uint32_t uiRet = CFG_UndoUserLock(uiLrID, uiVrID, usSessionId, 0, 0, pstLocal);
    // Only a user unlock that succeeded adds this text; the startup branch has returned before.
    if (uiRet == CFG_OK)
        AddTextInfoCode(CFG_INFO_USER_LOCK_DONE, "unlocked", pstLocal);
    return uiRet;
}

} // namespace

uint32_t CFG_GetLockType(const DMS_MSG *pstMsg, uint32_t *puiLockType, CFG_LOCAL_DATA *)
{
    LockTypeBlock stBlock;
    // Saying nothing about the type is allowed, hence OK with the caller's default kept.
    if (!ReadData(pstMsg, &stBlock)) {
        CFG_DEBUG("exclusive lock without locktype tlv.");
        return CFG_OK;
    }
    const uint16_t usType = stBlock.stBlock.usType;
    // One reader serves both directions, so the block type of a lock and that of an unlock are
    // equally valid here.
    if (usType != BLOCK_LOCK_TYPE && usType != BLOCK_UNLOCK_TYPE) {
        CFG_DEBUG("tlv type error, no locktype. type:0x%x", usType);
        return CFG_INFO_LOCK_WRONG_BLOCK;
    }
    *puiLockType = stBlock.uiLockType;
    return CFG_OK;
}

uint32_t CFG_GetLockTimeOutLen(const DMS_MSG *pstMsg, uint16_t *pusTimeLen, char *szReason, CFG_LOCAL_DATA *)
{
    LockTimeBlock stBlock;
    *pusTimeLen = 0;
    // Fewer than 12 bytes means no time was given. A request with just the 8-byte lock type ends
    // here too, with a time of 0 and CFG_OK.
    if (!ReadData(pstMsg, &stBlock)) {
        snprintf(szReason, REASON_SIZE, "Exclusive lock msg without tlv.");
        return CFG_OK;
    }
    // Only the inner block's type is checked. With 12 bytes or more, any inner type but
    // BLOCK_LOCK_TIME refuses the request.
    if (stBlock.stBlock.usType != BLOCK_LOCK_TIME) {
        snprintf(szReason, REASON_SIZE, "Exclusive lock msg with wrong tlv.");
        return Fail(CFG_INFO_LOCK_WRONG_BLOCK, "LockTimeOutLen");
    }
    *pusTimeLen = stBlock.usTimeLen;
    snprintf(szReason, REASON_SIZE, "Success.");
    return CFG_OK;
}

// --- Locking ----------------------------------------------------------------------------------

uint32_t CFG_LockConfigOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The type is read here only to choose the handler. Everything that is not exactly STARTUP
    // goes to the user lock, and the chosen handler resolves the domain itself.
    uint32_t uiLockType = CFG_LOCK_KIND_USER;
    CFG_GetLockType(pstMsg, &uiLockType, pstLocal);
    const bool bStartup = uiLockType == CFG_LOCK_KIND_STARTUP;
    return Report(bStartup ? CFG_StartupLockOrgReqOnNormal(pstMsg, pstLocal, ppstRsp)
                           : CFG_UserLockOrgReqOnNormal(pstMsg, pstLocal, ppstRsp),
                  bStartup ? "StartupLockOrg" : "UserLockOrg");
}

uint32_t CFG_UserLockOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Domain stDomain;
    uint16_t usTimeLen = 0;
    char szReason[REASON_SIZE] = "Get msg sys env.";
    uint32_t uiResult = GetDomain(pstMsg, &stDomain, pstLocal);
    // A running trial refuses the lock before the time is read or any lock is touched. This return
    // also skips the failure log below.
    if (uiResult == CFG_OK && TrialStateOf(stDomain.uiVrID, pstLocal) == CFG_TESTRUN_RUNNING)
        return AnswerTestrun(pstMsg, CFG_ERR_IS_TESTRUN, CFG_INFO_IS_TESTRUN, pstLocal, ppstRsp);
    if (uiResult == CFG_OK)
        uiResult = CFG_GetLockTimeOutLen(pstMsg, &usTimeLen, szReason, pstLocal);
    // Each step runs only if the one before gave CFG_OK, so a malformed time block keeps the lock
    // from being taken.
    if (uiResult == CFG_OK)
        uiResult = CFG_SetConfigLockByUser(pstMsg, usTimeLen, 0, pstLocal);
    // The response is built for success and refusal alike; uiResult goes into it, while uiRet
    // tells whether building it worked.
    uint32_t uiRet = CFG_CreateLockConfigRsp(pstMsg, uiResult, pstLocal, ppstRsp);
    if (uiRet)
        snprintf(szReason, sizeof(szReason), "Create lock rsp msg.");
    // The lock's own error is logged in preference to a response error, so a refusal is not hidden
    // by a later failure.
    CMF_DiagLogReportFailure(
        pstLocal->ThisCid, uiResult ? uiResult : uiRet,
        "Component 0x%x execute exclusive lock operation. SsnId:%u, MsgTimeLen:%u, VrId:%u, Reason:%s",
        CFG_CommMsgSendIdGet(pstMsg), stDomain.usSessionId, usTimeLen, stDomain.uiVrID, szReason);
    return uiRet;
}

uint32_t CFG_StartupLockOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Domain stDomain;
    CFG_LOCK_REQ stReq{};
    const char *szReason = "Get msg sys env.";
    uint32_t uiResult = GetDomain(pstMsg, &stDomain, pstLocal);
    // szReason is set before each step, so after a failure it names the step that failed. The lock
    // is executed only once its event has been accepted.
    if (uiResult == CFG_OK) {
        szReason = "Set lock event.";
        uiResult = CFG_SetLockEvent(stDomain.usSessionId, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_STARTUP, &stReq, pstLocal);
    }
    if (uiResult == CFG_OK) {
        szReason = "Execute startup lock.";
        uiResult = CFG_ExecStartupLock(stDomain.uiLrID, stDomain.uiVrID, stDomain.usSessionId, pstLocal);
    }
    CMF_DiagLogReportFailure(
        pstLocal->ThisCid, uiResult, "Component 0x%x execute startup lock operation. SsnId:%u, VrId:%u, Reason:%s",
        CFG_CommMsgSendIdGet(pstMsg), stDomain.usSessionId, stDomain.uiVrID, uiResult ? szReason : "");
    return CFG_CreateLockConfigRsp(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_LockConfigOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Refused without looking at the request, so a startup lock is turned down just like a user
    // lock.
    return CFG_CreateLockConfigRsp(pstMsg, CFG_ERR_LOCK_CONFIG_ON_FAILOVER, pstLocal, ppstRsp);
}

// --- Unlocking --------------------------------------------------------------------------------

uint32_t CFG_UnLockConfigOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Domain stDomain;
    uint32_t uiResult = GetDomain(pstMsg, &stDomain, pstLocal);
    // The kind asked for is not read: both locks are given up for this session. Their results are
    // dropped, so the answer reports only whether the domain could be resolved.
    if (uiResult == CFG_OK) {
        CFG_UndoUserLock(stDomain.uiLrID, stDomain.uiVrID, stDomain.usSessionId, 1, 0, pstLocal);
        EndStartupLock(stDomain.uiLrID, stDomain.uiVrID, stDomain.usSessionId, pstLocal);
    }
    return CFG_CreateUnLockConfigRsp(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_UnLockConfigOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Domain stDomain;
    uint32_t uiResult = GetDomain(pstMsg, &stDomain, pstLocal);
    if (uiResult == CFG_OK)
        uiResult = Unlock(pstMsg, stDomain, pstLocal);
    // Logged here under its own label, then still answered: the requester gets the same uiResult.
    if (uiResult)
        Fail(uiResult, "UndoLockFail");
    return CFG_CreateUnLockConfigRsp(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_UnLockConfigOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_UnLockConfigOrgReqOnIdle(pstMsg, pstLocal, ppstRsp);
}

// An edit that commits at once is a commit.
uint32_t CFG_UnLockConfigOrgReqOnEditConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // A session that is not found takes the idle path, as does an edit in any other mode.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    return pstSession && pstSession->usEMode == CFG_EFFECT_1STAGE
               ? CFG_UnLockConfigOrgReqOnCommit(pstMsg, pstLocal, ppstRsp)
               : CFG_UnLockConfigOrgReqOnIdle(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_UnLockConfigOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // No lock is touched. The busy details go into pstLocal first, because the response is then
    // created from the same pstLocal.
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    return CFG_CreateUnLockConfigRsp(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
}

uint32_t CFG_UnLockConfigOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    // An aborting trial gets its own answer instead of the general busy one. Both refuse, and a
    // missing session counts as busy.
    return pstSession && TrialStateOf(pstSession->uiVrId, pstLocal) == CFG_TESTRUN_ABORTING
               ? AnswerTestrun(pstMsg, CFG_ERR_TESTRUN_CANCEL, CFG_INFO_TESTRUN_CANCELING, pstLocal, ppstRsp)
               : CFG_UnLockConfigOrgReqOnCommit(pstMsg, pstLocal, ppstRsp);
}

// --- Answers ----------------------------------------------------------------------------------

uint32_t CFG_CreateLockConfigRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiRet = CFG_OK;
    // The refusals that name a holder come first, since they need a different message layout from
    // the common response below.
    if (AnswerWithHolder(pstMsg, uiResult, &uiRet, pstLocal, ppstRsp))
        return uiRet;
    Domain stDomain;
    // Details about the system's lock are an extra: if the domain cannot be resolved, the response
    // goes out without them.
    if ((uiResult == CFG_ERR_SYSTEM_BUSY || uiResult == CFG_ERR_SYSTEM_LOCKED) &&
        GetDomain(pstMsg, &stDomain, pstLocal) == CFG_OK)
        CFG_AddSysLockInfoCodeParas(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
    return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_CreateUnLockConfigRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp)
{
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiResult, "Component 0x%x execute exclusive unlock operation. SsnId:%u",
                             CFG_CommMsgSendIdGet(pstMsg), CfgiHead(pstMsg)->usSessionId);
    uint32_t uiRet = CFG_OK;
    if (AnswerWithHolder(pstMsg, uiResult, &uiRet, pstLocal, ppstRsp))
        return uiRet;
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "UnLockConfigRsp");
}

uint32_t CFG_CreateUserLockRsp(const DMS_MSG *pstMsg, uint32_t uiLockKind, uint32_t uiResult, uint32_t uiInfoCode,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Domain stDomain;
    // Without a domain no holder can be looked up. The original uiResult is still answered, so the
    // requester learns of the refusal but not of who caused it.
    if (uint32_t uiRet = GetDomain(pstMsg, &stDomain, pstLocal)) {
        Fail(uiRet, "GetMsgSysEnv");
        return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
    }
    const uint16_t usHolder = FindHolder(stDomain, uiLockKind, pstLocal);
    const CFG_SESSION_CB *pstHolder = DEP_GetSessionCB(usHolder);
    if (!pstHolder) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetSsnCb");
        return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
    }
    // This is the requester's agent, not the holder's: it decides how the holder is described. A
    // failed query is logged and does not stop the answer.
    uint16_t usAgentType = CFG_AGENT_CLI;
    if (uint32_t uiRet = DEP_SessionGetAgentType(stDomain.usSessionId, &usAgentType))
        CMF_Diag(pstLocal->ThisCid, uiRet, "AgentType cannot be obtained. ssnId=%u", stDomain.usSessionId);

    // AnswerWithHolder passes neither refusal with this info code, so its answers carry the 2-byte
    // session number.
    const bool bLine = uiInfoCode == CFG_INFO_EDIT_LOCKED_BY_USER && usAgentType == CFG_AGENT_CLI;
    const uint16_t usParaLen = bLine ? CFG_LINE_DESC_SIZE : HOLDER_ID_LEN;
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    *ppstRsp = CFG_CreateRspMsg(&uiSender, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(CFG_LOCK_HOLDER_RSP) + usParaLen,
                                pstLocal);
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "UserLockRsp");
    // The body starts right behind the message header, in the space requested above.
    auto *pstRsp = reinterpret_cast<CFG_LOCK_HOLDER_RSP *>(CfgiHead(*ppstRsp) + 1);
    pstRsp->usType = CFG_BLOCK_RESULT;
    // A block's length leaves out its own 4-byte head: 28 - 4 + 2 = 26 with a session number, 28 -
    // 4 + 12 = 36 with a text.
    pstRsp->usLen = sizeof(CFG_LOCK_HOLDER_RSP) - sizeof(CFG_CFGI_BLOCK) + usParaLen;
    pstRsp->uiResult = uiResult;
    pstRsp->ucInfoCodeNum = 1;
    // Counts the parameter with its head, so 6 or 16, whereas usParaLen in the next line counts
    // the value alone.
    pstRsp->stInfoCode.usParaLen = sizeof(CFG_CFGI_BLOCK) + usParaLen;
    pstRsp->usParaLen = usParaLen;
    // usParaKind, usParaLen and the value behind them are passed as one parameter block; the
    // function fills in the kind and the value, the length is already set.
    CFG_UpdateInfoCode4UserLockRsp(pstHolder, usHolder, &pstRsp->stInfoCode, &pstRsp->usParaKind, uiInfoCode,
                                   usAgentType, pstLocal);
    return CFG_OK;
}

// Expects pvPara to point at a block head with room for the value behind it: 2 bytes for a session
// number, CFG_LINE_DESC_SIZE for a text. It writes no length, so the caller must size and set that
// beforehand.
void CFG_UpdateInfoCode4UserLockRsp(const CFG_SESSION_CB *pstHolder, uint16_t usHolder, CFGI_INFOCODE_ITEM *pstItem,
                                    void *pvPara, uint32_t uiInfoCode, uint16_t usAgentType, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstPara = static_cast<CFG_CFGI_BLOCK *>(pvPara);
    // Who locked by message may have said what the others are to be told.
    if (const uint32_t uiOwnCode = CFG_CmfLockGetLockInfoCode(usHolder, pstLocal)) {
        pstItem->uiInfoCode = uiOwnCode;
        pstItem->ucParaNum = 0;
        return;
    }
    pstItem->ucParaNum = 1;
    // Has to stay the exact opposite of bLine in CFG_CreateUserLockRsp. If the two drift apart,
    // the text would be copied into room reserved for 2 bytes.
    if (uiInfoCode != CFG_INFO_EDIT_LOCKED_BY_USER || usAgentType != CFG_AGENT_CLI) {
        pstItem->uiInfoCode = uiInfoCode;
        pstPara->usType = CFG_INFOPARA_SESSION;
        memcpy(pstPara + 1, &usHolder, sizeof(usHolder));
        return;
    }
    char szLine[CFG_LINE_DESC_SIZE] = "";
    CFG_SESSION_GetCurrentLineDesc(pstHolder->uiChannelID, pstHolder->uiLrId, pstHolder->uiVrId, usHolder, szLine,
                                   pstLocal);
    // A holder without a line description is shown by its number, so session 17 becomes the text
    // "17". The largest, 65535, needs 6 bytes with its end mark.
    if (szLine[0] == '\0')
        snprintf(szLine, sizeof(szLine), "%u", usHolder);
    pstItem->uiInfoCode = CFG_INFO_EDIT_LOCKED_BY_LINE;
    pstPara->usType = CFG_INFOPARA_TEXT;
    // The whole buffer is copied, not just the text, because the declared length is the fixed
    // size.
    memcpy(pstPara + 1, szLine, sizeof(szLine));
}
