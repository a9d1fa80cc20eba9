/*
 * Checks and starts three long actions and decides when the requester is answered. Each entry
 * point rejects null arguments, then tries to start the work. If the start is refused, it builds a
 * response with the reason at once; if it succeeds, it normally calls AnswerLater and returns
 * CFG_OK, leaving the answer to the end of the work. The return value therefore tells whether the
 * request was handled, while the refusal itself travels in the response.
 */
#include "query/long_action.h"

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/control_block.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "session/app_trans.h"
#include "session/config_init_all.h"
#include "session/lock/startup_lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

bool IsComplete(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, const CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return pstReq && pstAtom && pstLocal && ppstRsp;
}

// Whether interfaces may be cleared now; if so, it begins.
uint32_t StartClearPart(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t ASK_STARTUP_LOCK = 1;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    // The checks run from the general to the particular, and nothing is started until they have
    // passed: first the partner's data, then the user lock, then the startup lock.
    if (pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return Fail(CFG_ERR_RESERVEDD, "DbmsState");
    if (uint32_t uiRet = CFG_JudgeUserNameLockState(usSessionId, pstLocal))
        return Fail(uiRet, "UserNameLock");
    // The startup lock counts only if the lowest bit of the policy flags is set: flags of 3 ask
    // for the check, flags of 2 skip it.
    if (pstLocal->stPolicy.ucFlags74 & ASK_STARTUP_LOCK)
        if (uint32_t uiRet = CFG_JudgeStartupLockState(uiLrID, uiVrID, usSessionId, pstLocal))
            return Fail(uiRet, "StartupLock");
    return Report(CFG_ActionClearPartCfgProc(pstReq, pstAtom, pstLocal), "ClearPartCfg");
}

// The work goes on in an application transaction, which answers at its end.
uint32_t StartConfigInitAll(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_APP_TRANS_CTX *&pstContext,
                            CFG_LOCAL_DATA *pstLocal)
{
    // pstContext is a reference, so a context made here reaches the caller even when a later step
    // fails, and the caller can destroy it.
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "CFG_AllocMsgTransID");
    if (uint32_t uiRet = CFG_CreateAppTransMsgContext(pstReq, usSessionId, uiTransNo, CFG_APP_TRANS_CONFIGINITALL,
                                                      &pstContext, pstLocal))
        return Fail(uiRet, "CFG_CreateAppTransMsgContext");
    // This check needs the domain numbers held in the context, which is why the context is created
    // first.
    if (uint32_t uiRet = CFG_IsEnableToRunConfigInitAll(pstLocal, pstContext->uiLrId, pstContext->uiVrId, usSessionId))
        return Fail(uiRet, "CFG_IsEnableToRunConfigInitAll");
    return Report(CFG_ActionConfigInitAllProc(pstContext, pstReq, pstAtom, pstLocal), "CFG_ActionConfigInitAllProc");
}

} // namespace

uint32_t CFG_ActionClearPartConfig(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsComplete(pstReq, pstAtom, pstLocal, ppstRsp))
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearPartConfig");
    CFG_DEBUG("[CLEARPARTCFG]beging execute ROLLBACK...");
    Note("CfgBegClearPartCfg");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // A refused start becomes the content of the response; the return value is that of building
    // the response.
    if (uint32_t uiRet = StartClearPart(pstReq, pstAtom, uiLrID, uiVrID, pstLocal))
        return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
    // When the clearing was handed on, the requester gets its success now, and the one-phase state
    // below is not set.
    if (IsClearHandedOn(usSessionId, pstLocal))
        return CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, ppstRsp);
    Note("CfgBegDiffReady");
    CFG_DEBUG("[CLEARPARTCFG]beging clear part cfg ready...");
    AnswerLater(ppstRsp);
    CFG_SetOnePhaseConfigInfo(0, CFG_SESSION_NONE, uiLrID, uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ActionQebConfigInit(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsComplete(pstReq, pstAtom, pstLocal, ppstRsp))
        return Fail(CFG_ERR_PARA_NULLPTR, "QebConfigInit");
    CFG_DEBUG("[CONFIGINIT]beging cfg-init-all...");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    // The timer is stopped before the work starts and restarted only if the start fails. After a
    // successful start it is still stopped when this function returns.
    CFG_StopUserLockTimer(usSessionId, pstLocal);
    Note("CfgBegCfgInit");
    if (uint32_t uiRet = CFG_ActionQebConfigInitProc(pstReq, pstAtom, pstLocal)) {
        Fail(uiRet, "QebConfigInitProc");
        CFG_ReStartUserLockTimer(usSessionId, pstLocal);
        return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
    }
    Note("CfgBegCfgInitReady");
    CFG_DEBUG("[CONFIGINIT]beging cfg-init-all ready...");
    AnswerLater(ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ActionConfigInitAll(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsComplete(pstReq, pstAtom, pstLocal, ppstRsp))
        return Fail(CFG_ERR_PARA_NULLPTR, "ConfigInitAll");
    CFG_DEBUG("[CONFIGINITALL]start to scheduling cfg-init-all...");
    Note("CfgBegCfgInitAll");
    CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    // A second request is turned away before a context exists and without touching stInit, so the
    // record of the running initialisation stays as it is.
    if (stInit.uiState == CFG_INITALL_RUNNING) {
        Fail(CFG_INFO_INITALL_RUNNING, "ConfigInit-running");
        return CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_INFO_INITALL_RUNNING, pstLocal, ppstRsp);
    }
    CFG_APP_TRANS_CTX *pstContext = nullptr;
    const uint32_t uiRet = StartConfigInitAll(pstReq, pstAtom, pstContext, pstLocal);
    if (uiRet == CFG_OK) {
        CFG_DEBUG("[CONFIGINIT]beging cfg-init-all ready...");
        AnswerLater(ppstRsp);
        return CFG_OK;
    }
    // The start can also report that an initialisation is running. Writing CFG_INITALL_FAILED then
    // would overwrite the state of that other run, so only other errors are recorded and mirrored.
    if (uiRet != CFG_INFO_INITALL_RUNNING) {
        CFG_RefreshConfigInitRslt(uiRet, CFG_INITALL_FAILED, &stInit, 0);
        CFG_MirrorConfigInit(pstLocal);
    }
    // After a failed start no transaction will answer, so the context is given up and the response
    // is built here.
    CFG_DestoryAppTransMsgContext(pstContext, uiRet, pstLocal);
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
}
