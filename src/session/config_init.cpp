#include "session/config_init.h"

#include "backup/tell_standby.h"
#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "query/dispatch.h"
#include "restore/board_state.h"
#include "session/app_trans.h"
#include "session/candidate.h"
#include "session/create_session.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t WAIT_MS = 3600000, KEEP_ALIVE_MS = 30000, SCRIPT_MS = 240000;
constexpr uint16_t SUB_TRANS_SCRIPT = 18;
constexpr uint32_t SCRIPT_FIELDS = 14;

#pragma pack(push, 1)
// The record of the application's action.
struct ScriptAction {
    uint8_t aucHead[8];
    uint16_t usScriptSession; // in whose name the script runs
    uint8_t aucMiddle[6];
    uint32_t uiSession; // who may hold the user lock
};
#pragma pack(pop)
static_assert(offsetof(ScriptAction, uiSession) == 16);

uint32_t ReadAction(const CMF_ATOM *pstAtom, ScriptAction &stAction)
{
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    if (!pvRec || uiLen < sizeof(stAction))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetRecData");
    memcpy(&stAction, pvRec, sizeof(stAction));
    return CFG_OK;
}

// The one run that there may be.
CFG_APP_TRANS_CTX *RunningScript(const CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_APP_TRANS_CTX &stTrans : ListOf<CFG_APP_TRANS_CTX>(pstLocal->stAppTransList))
        if (stTrans.usAppTransType == CFG_APP_TRANS_CONFIGINIT)
            return &stTrans;
    return nullptr;
}

// Only who has the configuration to himself may have it initialised.
uint32_t CheckLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, const ScriptAction &stAction,
                   CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock))
        return Fail(uiRet, "WhoLockRDB");
    if (!CFG_IsThisSsnLocked(pstLock, usSessionId))
        return CFG_ERR_SYSTEM_BUSY;
    const uint16_t usHolder = pstLock->usLockRDBSsnID;
    return usHolder != CFG_SESSION_NONE && usHolder != stAction.uiSession ? CFG_ERR_OTHER_USER_LOCK : CFG_OK;
}

void StartKeepAlive(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stSession.stConfigInit.stScriptTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_CONFIG_INIT_DELETE};
    Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, KEEP_ALIVE_MS, &stTimer.stPara, 0, 0,
                             CFG_TIMER_LOOP, pstLocal),
           "rollbacktime"); // the script runs all the same
}

void StopKeepAlive(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_ConfigInitFinish will stop a timer");
    CFG_TIMER &stTimer = pstLocal->stSession.stConfigInit.stScriptTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

uint32_t AnswerAction(const DMS_MSG *pstParked, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    Msg request(CFG_CopyRelMsg(pstParked));
    if (!request)
        return Fail(CFG_ERR_MALLOC_FAILED, "CopyRelMsg");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(request.get(), &pstAtom)) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return uiRet;
    }
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionRspMsg(request.get(), pstAtom, uiResult, pstLocal, &pstRsp))
        return Fail(uiRet, "CreateActionRsp");
    return CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal);
}

void Drop(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

} // namespace

void CFG_MirrorConfigInit(CFG_LOCAL_DATA *pstLocal)
{
    TellStandby(CFG_BAKEVT_CONFIG_INIT, CFG_BakHandle(CFG_TRANS_NONE), pstLocal);
}

uint32_t CFG_ActionQebConfigInitProc(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return CFG_ERR_RESERVEDD;
    if (CFG_IsDeleteConfigDataState(pstLocal))
        return CFG_INFO_DELETING_DATA;
    ScriptAction stAction{};
    if (uint32_t uiRet = ReadAction(pstAtom, stAction))
        return uiRet;
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CheckLock(uiLrID, uiVrID, usSessionId, stAction, pstLocal))
        return uiRet;
    if (DEP_IsOnIssuState())
        return CFG_ERR_IS_ISSU;
    if (const CFG_APP_TRANS_CTX *pstRun = RunningScript(pstLocal)) // an ECM that has begun anew asks for it once more
        return pstRun->usAppSessionId == usSessionId && pstRun->ullUserData == MsgTransNo(pstMsg) ? CFG_OK
                                                                                                  : CFG_ERR_SYSTEM_BUSY;

    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstMsg, pstLocal, usQueueId, WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    stInit.usOwnerSsnId = usSessionId; // the command line may open its session at once
    stInit.uiStartUserConfigId = stInit.uiUserConfigId = DEP_VsUserConfigIDGetByVsMode(uiLrID, uiVrID);
    if (uint32_t uiRet = CFG_QebConfigInitProc(pstContext, pstAtom, pstLocal)) {
        stInit.usOwnerSsnId = CFG_SESSION_NONE;
        Drop(pstContext, pstLocal);
        return Fail(uiRet, "QebConfigInit");
    }
    StartKeepAlive(pstLocal);
    CFG_MirrorConfigInit(pstLocal);
    return CFG_OK;
}

uint32_t CFG_QebConfigInitProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    ScriptAction stAction{};
    if (uint32_t uiRet = ReadAction(pstAtom, stAction))
        return uiRet;
    uint32_t uiAppTransId = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiAppTransId);
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_CreateAppTransMsgContext(pstContext->pMsg, pstContext->usSessionId, uiAppTransId,
                                                      CFG_APP_TRANS_CONFIGINIT, &pstTrans, pstLocal))
        return Fail(uiRet, "CreateAppTrans");
    pstTrans->uiScriptSession = stAction.usScriptSession;
    pstTrans->ullUserData = pstContext->uiTransNo;
    uint32_t uiRet =
        CFG_AppTransSchduler(pstTrans->usAppSessionId, uiAppTransId, CFG_APP_EVT_START, CFG_OK, nullptr, pstLocal);
    if (uiRet)
        CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
    return uiRet;
}

uint32_t CFG_QebConfigInitStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(static_cast<uint16_t>(pstCtx->uiScriptSession), &pstSession))
        return Fail(uiRet, "GetSession");
    Block<CFG_CLI_BATCH_REC> script(NewBlock<CFG_CLI_BATCH_REC>(pstLocal));
    if (!script)
        return Fail(CFG_ERR_MALLOC_FAILED, "CliBatch");
    snprintf(script->szUserName, sizeof(script->szUserName), "%s", pstSession->aucUserName);
    script->uiVrId = pstSession->uiVrId;
    script->uiOperOnError = 1;
    script->uiFlags = CFG_SSN_KIND_CONFIGINIT;
    CopyText(script->szLabel, "rollback");
    CFG_InitCliExecCmdForQebConfig(script.get(), pstSession);
    return CFG_StartInnerStep(pstCtx, SUB_TRANS_SCRIPT, SCRIPT_MS,
                              {CFG_ATOM_ACTION, CFG_ACTION_CLI_BATCH, script.get(), sizeof(*script), SCRIPT_FIELDS, 0},
                              pstLocal);
}

uint32_t CFG_StartInnerStep(CFG_APP_TRANS_CTX *pstCtx, uint16_t usSubTransType, uint32_t uiMs,
                            const CFG_INNER_STEP &stStep, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = CFG_CreateSubTransMsgContext(pstCtx, usSubTransType, uiTransNo, uiMs, &pstSub, pstLocal))
        return Fail(uiRet, "CreateSubTrans");
    uint32_t uiRet = CFG_MakeAndSendInnerConfigMsg(uiTransNo, stStep.usOpCode, stStep.uiClassId, stStep.uiLen,
                                                   stStep.pvRec, stStep.uiFieldNum, stStep.uiVrID, pstLocal);
    if (uiRet) {
        CFG_DestroySubTransMsgContext(pstSub, uiRet, pstLocal);
        return Fail(uiRet, "MakeAndSend");
    }
    return CFG_OK;
}

void CFG_InitCliExecCmdForQebConfig(CFG_CLI_BATCH_REC *pstScript, const CFG_SESSION_CB *pstSession)
{
    pstScript->uiChannelId = pstSession->uiChannelID;
    const uint32_t uiFamily = pstSession->auiTerminal[0];
    if (uiFamily == CFG_TERMINAL_IPV4)
        pstScript->stClient.uiIpv4 = pstSession->auiTerminal[1];
    else if (uiFamily == CFG_TERMINAL_IPV6)
        memcpy(pstScript->stClient.aucIpv6, &pstSession->auiTerminal[1], sizeof(pstScript->stClient.aucIpv6));
    pstScript->stClient.ucIsIpv6 = uiFamily == CFG_TERMINAL_IPV6;
}

uint32_t CFG_QebConfigInitFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    const uint16_t usOwner = pstCtx->usAppSessionId; // usOwnerSsnId is gone when the whole run has timed out first
    const auto uiTransNo = static_cast<uint32_t>(pstCtx->ullUserData);
    if (uiResult)
        Fail(uiResult, "cfgInitFail");
    const bool bGivenUp = uiResult == CFG_ERR_OPERATION_CANCELED || uiResult == CFG_ERR_MSG_PROC_TIME_OUT;
    const bool bFirstRun = stInit.uiUserConfigId == stInit.uiStartUserConfigId;
    const uint32_t uiUserConfigId = DEP_VsUserConfigIDGetByVsMode(pstCtx->uiLrId, pstCtx->uiVrId);
    if (!bGivenUp && bFirstRun && uiUserConfigId != stInit.uiUserConfigId &&
        CFG_GetAppMsgContext(usOwner, uiTransNo, pstLocal)) {
        stInit.uiUserConfigId = uiUserConfigId;
        uint32_t uiRet = CFG_QebConfigInitStart(pstCtx, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK;
        Fail(uiRet, "QebConfigInitStart");
    }
    CFG_DestoryAppTransMsgContext(pstCtx, uiResult, pstLocal);
    CFG_ReleaseConfigConflict(usOwner, pstLocal);
    StopKeepAlive(pstLocal);
    CFG_ReStartUserLockTimer(usOwner, pstLocal); // stopped with the start
    stInit.usCfgInitSsnId = CFG_SESSION_NONE;
    CFG_WAIT_MSG_BUF *pstParked = CFG_GetAppMsgContext(usOwner, uiTransNo, pstLocal);
    if (!pstParked)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsg");
    uint32_t uiRet = AnswerAction(pstParked->pMsg, uiResult, pstLocal);
    Drop(pstParked, pstLocal);
    return uiRet;
}

uint32_t CFG_ActionConfigInitDeleteTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_APP_TRANS_CTX *pstTrans = pstPara ? RunningScript(pstLocal) : nullptr;
    if (!pstTrans)
        return Fail(CFG_ERR_PARA_INVALID, "CfgInitDelTimeout");
    Note("CfgInitDelTimeout", pstTrans->uiAppTransId);
    return CFG_CreateAndSendActionMidRspMsg(pstTrans, pstLocal);
}

uint32_t CFG_CheckCommitLockForConfigInit(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                          CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    if (usSessionId != stInit.usCfgInitSsnId)
        return Fail(CFG_ERR_COMMIT_FAILED, "CfginitSessErr");
    CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(uiLrID, uiVrID, stInit.usOwnerSsnId, pstLocal);
    if (!pstLock)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfginitGetLock");
    if (pstLock->LockEvt != CFG_ERR_IS_INNER_CONFIG && pstLock->LockEvt != CFG_LOCKEVT_PROTOCOL)
        return Fail(CFG_ERR_COMMIT_FAILED, "CfginitNoInner");
    pstLock->CheckNum = 0;
    CFG_DEBUG("CFG_CheckCommitForConfigInit usSessionId 0x%x", usSessionId);
    return CFG_OK;
}
