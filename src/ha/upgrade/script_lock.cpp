#include "ha/upgrade/script_lock.h"

#include <algorithm>

#include "commit/commit_request.h"
#include "commit/trial/testrun.h"
#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/lock/lock_wait.h"
#include "session/lock/save_lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t LOG_BUSY = 0x08151054;
constexpr uint32_t QUEUE_MS = 10000;
constexpr size_t WORD_COUNT = 44; // offset of the number of words before the parameters

// A temporary session that holds a lock for somebody. Shared locks may overlap, each with its own time.
struct SCRIPT_SESSION {
    DLL_NODE stNode;
    uint16_t usSessionId;
    uint16_t usAsker;
    uint8_t ucType;
    CFG_BASE_TIMER stTimer;
};

bool IsUserLock(uint8_t ucType)
{
    return ucType == CFG_SCRIPT_LOCK_ISSU_USER || ucType == CFG_SCRIPT_LOCK_ISSU_USER2;
}

// False when the message is too short for them.
bool ReadPara(const DMS_MSG *pstReq, CFG_SCRIPT_LOCK_PARA &stPara)
{
    const auto *pucMsg = reinterpret_cast<const uint8_t *>(pstReq);
    const uint64_t ullLen = CFG_CommMsgLenGet(pstReq);
    uint32_t uiWords = 0;
    if (ullLen < WORD_COUNT + sizeof(uiWords))
        return false;
    memcpy(&uiWords, pucMsg + WORD_COUNT, sizeof(uiWords));
    const uint64_t ullAt = WORD_COUNT + sizeof(uiWords) + uint64_t(uiWords) * sizeof(uint32_t);
    if (ullLen < ullAt + sizeof(stPara))
        return false;
    memcpy(&stPara, pucMsg + ullAt, sizeof(stPara));
    return true;
}

uint16_t OperationOf(const DMS_MSG *pstReq)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    return CFG_GetNextBlock(pstReq, &pstBlock) == CFG_OK && pstBlock ? pstBlock->usType : 0;
}

void LogBusy(uint32_t uiBusyEvt, const CFG_LOCAL_DATA *pstLocal)
{
    const char *szWhy = CMF_GetSysBusyDescByEvent(uiBusyEvt);
    SSP_DiagLog(pstLocal->ThisCid, LOG_BUSY, "%s", szWhy ? szWhy : "");
}

uint32_t LockForSave(const DomainId &stDomain, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSaving = 0;
    if (uint32_t uiRet = DEP_GetDoingSaveOpFlag(stDomain.uiLrID, stDomain.uiVrID, &uiSaving))
        return uiRet;
    if (uiSaving) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_SAVE);
        LogBusy(CFG_BUSY_SAVE, pstLocal);
        return CFG_ERR_SYSTEM_BUSY;
    }
    uint32_t uiBusyEvt = CFG_BUSY_NONE;
    const uint32_t uiRet =
        CFG_LockForSave(stDomain.uiLrID, stDomain.uiVrID, usSessionId, CFG_ERR_IS_LOCK_CONFIG, &uiBusyEvt, pstLocal);
    if (uiBusyEvt != CFG_BUSY_NONE)
        LogBusy(uiBusyEvt, pstLocal);
    return uiRet;
}

uint32_t LockConfiguration(const DomainId &stDomain, uint16_t usSessionId, uint8_t ucType, DMS_MSG *pstReq,
                           CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stLock{};
    if (uint32_t uiRet = CFG_ScriptLockEventInit(usSessionId, ucType, &stLock, pstReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    if (ucType == CFG_SCRIPT_LOCK_EXCLUSIVE && IsTrialElsewhere(stDomain.uiVrID, pstLocal)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_TESTRUN);
        return Fail(CFG_ERR_SYSTEM_BUSY, "TrialElsewhere");
    }
    if (DEP_IsSessionInWaitMode(usSessionId))
        CFG_StopUpateHoldTimer(usSessionId, pstLocal);
    return CFG_Lock(stDomain.uiLrID, stDomain.uiVrID, &stLock, pstLocal);
}

void Remember(uint16_t usSessionId, const CFG_SCRIPT_LOCK_PARA &stPara, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stScriptLock = {stPara.uiTransId, usSessionId, stPara.ucFlag, stPara.ucType};
    CFG_DEBUG("CFG_LockVrConfig: usSsnId = 0x%x, uiTransId = 0x%x, ucFlag = %u.", usSessionId, stPara.uiTransId,
              stPara.ucFlag);
}

void DeleteTemporary(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_DeleteSysTempSession(usSessionId, pstLocal), "DeleteSysTemp");
}

uint32_t CreateTemporary(const DomainId &stDomain, uint8_t ucType, uint16_t &usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Block<SCRIPT_SESSION> pstNew(NewBlock<SCRIPT_SESSION>(pstLocal));
    if (!pstNew)
        return CFG_ERR_MALLOC_FAILED;
    pstNew->usAsker = usSessionId;
    pstNew->ucType = ucType;
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, stDomain.uiLrID, stDomain.uiVrID, &usSessionId))
        return uiRet;
    pstNew->usSessionId = usSessionId;
    PLT_ListAddTail(&pstLocal->stHa.stScriptSessions, &pstNew.release()->stNode);
    return CFG_OK;
}

// The temporary session that holds such a lock for the one who has asked; else none.
uint16_t TemporaryOf(uint16_t usAsker, uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    for (const SCRIPT_SESSION &stOne : ListOf<SCRIPT_SESSION>(pstLocal->stHa.stScriptSessions))
        if (stOne.usAsker == usAsker && (stOne.ucType == ucType || (IsUserLock(stOne.ucType) && IsUserLock(ucType))))
            return stOne.usSessionId;
    return CFG_SESSION_NONE;
}

uint32_t Release(uint16_t usSessionId, uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NOT_ALL = 0, BY_OPERATION = 1;
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(usSessionId, stDomain, pstLocal))
        return uiRet;
    if (IsUserLock(ucType))
        return CFG_UndoUserLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, NOT_ALL, BY_OPERATION, pstLocal);
    if (uint32_t uiRet = CFG_UnLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal))
        return Fail(uiRet, "CFG_UnLock");
    if (pstLocal->stScriptLock.usSsnId == usSessionId)
        pstLocal->stScriptLock = CFG_NO_SCRIPT_LOCK;
    return CFG_OK;
}

uint32_t EndTemporary(uint16_t usSessionId, uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = Release(usSessionId, ucType, pstLocal);
    DeleteTemporary(usSessionId, pstLocal);
    return uiRet;
}

// Whether the session holds its lock for the reason that only lock type 6 gives.
bool HoldsShareAlone(const DomainId &stDomain, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, pstLocal);
    return pstLock && pstLock->LockEvt == CFG_INFO_LOCK_KEPT;
}

// Shared locks may overlap: whoever has one ends his own. Only the last one is remembered.
bool HoldsScriptLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DomainId stDomain{};
    if (usSessionId == pstLocal->stScriptLock.usSsnId || GetSessionDomain(usSessionId, stDomain, pstLocal))
        return false;
    const CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, pstLocal);
    return pstLock && pstLock->LockEvt == CFG_ERR_IS_LOCK_CONFIG;
}

uint32_t UnlockScript(uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SCRIPT_LOCK stHeld = pstLocal->stScriptLock;
    if (stHeld.usSsnId == CFG_SESSION_NONE)
        return CFG_OK;
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(stHeld.usSsnId, stDomain, pstLocal))
        return uiRet;
    if (ucType == CFG_SCRIPT_LOCK_SHARE_ALONE && !HoldsShareAlone(stDomain, stHeld.usSsnId, pstLocal))
        return CFG_OK;
    return (stHeld.ucLockFlag == 1 ? EndTemporary : Release)(stHeld.usSsnId, stHeld.ucScriptLockType, pstLocal);
}

bool MayConfigureInOnePhase(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsSysBuildrunEnvforCommitReady(usSessionId, pstLocal) ||
           (CommitsGoBeforeBuildrun(pstLocal->stPolicy) && pstLocal->uiFirstBuildrunExpired != 1);
}

} // namespace

// ---- Requests

uint32_t CFG_LockUnLockVrCfgOrgReqOnNormal(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiRet = CFG_OK;
    switch (OperationOf(pstReq)) {
    case CFG_BLOCK_SCRIPT_UNLOCK:
        if ((uiRet = CFG_UnLockVrConfig(pstReq, pstLocal, ppstRsp)))
            Fail(uiRet, "UnLockVrConfig");
        break;
    case CFG_BLOCK_SCRIPT_LOCK: {
        uint8_t ucType = CFG_SCRIPT_LOCK_NONE;
        if ((uiRet = CFG_GetScriptLockType(pstReq, &ucType)) == CFG_OK && ucType == CFG_SCRIPT_LOCK_ONEPHASE) {
            Report(CFG_Lock4OnephaseConfig(pstReq, pstLocal, ppstRsp), "Lock4Onephase");
            return CFG_OK; // it has answered, or the request waits
        }
        if (!uiRet)
            uiRet = CFG_LockVrConfig(pstReq, pstLocal, ppstRsp);
        if (uiRet)
            Fail(uiRet, "LockVrConfig");
        break;
    }
    default:
        CFG_CreateLockUnLockVrConfigRsp(pstReq, CFG_ERR_PARA_INVALID, pstLocal, ppstRsp);
        return Fail(CFG_ERR_PARA_INVALID, "usOpType");
    }
    return CFG_CreateLockUnLockVrConfigRsp(pstReq, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_LockUnLockVrConfigOrgReqOnFailOver(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    return CFG_CreateLockUnLockVrConfigRsp(pstReq, CFG_ERR_ISSU_LOCK_CONFIG_ON_FAILOVER, pstLocal, ppstRsp);
}

uint32_t CFG_MsgLockVrCommitProc(DMS_MSG *, CFG_LOCAL_DATA *, DMS_MSG **)
{
    return CFG_OK; // a notice: the lock itself is asked for with its own request
}

uint32_t CFG_MsgLockVrVerifyProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    return CFG_CreateLockUnLockVrConfigRsp(pstReq, CFG_OK, pstLocal, ppstRsp);
}

uint32_t CFG_CreateLockUnLockVrConfigRsp(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    struct __attribute__((packed)) {
        CFG_CFGI_BLOCK stHead;
        CFG_CFGI_RESULT stResult;
    } stBlock{{OperationOf(pstReq), sizeof(CFG_CFGI_RESULT)}, {uiRet, 0, 0, 0}};
    const uint32_t uiOwner = CFG_CommMsgSendIdGet(pstReq);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstReq, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(stBlock), pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRsp");
    memcpy(CfgiHead(pstRsp) + 1, &stBlock, sizeof(stBlock));
    CfgiHead(pstRsp)->usBlockNum = 1;
    *ppstRsp = pstRsp;
    return CFG_OK;
}

uint32_t CFG_GetScriptLockType(DMS_MSG *pstReq, uint8_t *pucType)
{
    CFG_SCRIPT_LOCK_PARA stPara{};
    if (!pstReq || !pucType)
        return CFG_ERR_PARA_NULLPTR;
    if (!ReadPara(pstReq, stPara))
        return CFG_ERR_PARA_INVALID;
    *pucType = stPara.ucType;
    return CFG_OK;
}

// ---- Locking

uint32_t CFG_LockVrConfig(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_SCRIPT_LOCK_PARA stPara{};
    uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(usSessionId, stDomain, pstLocal))
        return uiRet;
    if (!ReadPara(pstReq, stPara) || stPara.ucType > CFG_SCRIPT_LOCK_NONE)
        return CFG_ERR_PARA_INVALID;
    if (stPara.ucType == CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE) {
        stPara.usSsnId = usSessionId;
        return CFG_LockForSaveExclusive(stDomain.uiLrID, stDomain.uiVrID, &stPara, pstLocal);
    }

    const bool bTemporary = stPara.ucFlag == 1;
    if (bTemporary)
        if (uint32_t uiRet = CreateTemporary(stDomain, stPara.ucType, usSessionId, pstLocal))
            return Fail(uiRet, "CreateSysTemp");
    const bool bUserLock = IsUserLock(stPara.ucType);
    const uint32_t uiRet = bUserLock ? CFG_SetIssuUserLock(usSessionId, stPara.ucType, pstLocal)
                           : stPara.ucType == CFG_SCRIPT_LOCK_SAVE
                               ? LockForSave(stDomain, usSessionId, pstLocal)
                               : LockConfiguration(stDomain, usSessionId, stPara.ucType, pstReq, pstLocal);
    if (uiRet) {
        if (bTemporary)
            DeleteTemporary(usSessionId, pstLocal);
        return Fail(uiRet, "LockForSave");
    }
    if (bTemporary && stPara.uiMs)
        CFG_StartLockConfigTimer(stPara.uiMs, pstLocal);
    if (!bUserLock)
        Remember(usSessionId, stPara, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ScriptLockEventInit(uint16_t usSessionId, uint8_t ucType, CFG_LOCK_REQ *pstLockReq, DMS_MSG *,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (ucType == CFG_SCRIPT_LOCK_SHARE_ALONE) {
        const CFG_SCRIPT_LOCK &stHeld = pstLocal->stScriptLock;
        if (stHeld.usSsnId != CFG_SESSION_NONE)
            return stHeld.ucScriptLockType == CFG_SCRIPT_LOCK_SHARE_ALONE ? CFG_INFO_LOCK_KEPT : CFG_ERR_IS_LOCK_CONFIG;
        return CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_INFO_LOCK_KEPT, pstLockReq, pstLocal);
    }
    if (ucType != CFG_SCRIPT_LOCK_SHARE)
        return CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_LOCK_CONFIG, pstLockReq, pstLocal);
    const uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_LOCK_CONFIG, pstLockReq, pstLocal);
    pstLockReq->IsReLock = 1;
    return uiRet;
}

uint32_t CFG_SetIssuUserLock(uint16_t usSessionId, uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiEvt = ucType == CFG_SCRIPT_LOCK_ISSU_USER ? CFG_ERR_IS_USER_LOCK : CFG_LOCKEVT_SCRIPT_USER;
    CFG_LOCK_REQ stLock{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, uiEvt, &stLock, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    return Report(CFG_ExecUserLock(pstSession->uiLrId, pstSession->uiVrId, CFG_USERLOCK_BY_OPER, &stLock, pstLocal),
                  "ExecUserLock");
}

uint32_t CFG_Lock4OnephaseConfig(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    auto Answer = [&](uint32_t uiRet) {
        CFG_CreateLockUnLockVrConfigRsp(pstReq, uiRet, pstLocal, ppstRsp);
        return uiRet;
    };
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(usSessionId, stDomain, pstLocal))
        return Answer(uiRet);
    const uint16_t usHolder = CFG_GetUserLockSession(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
    if ((usHolder != CFG_SESSION_NONE && usHolder != usSessionId) || CFG_JudgeUserNameLockState(usSessionId, pstLocal))
        return Answer(CFG_ERR_OTHER_USER_LOCK);

    if (MayConfigureInOnePhase(usSessionId, pstLocal)) {
        CFG_LOCK_REQ stLock{};
        if (uint32_t uiRet =
                CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_LOCK_CONFIG, &stLock, pstLocal))
            Fail(uiRet, "SetLockEvent");
        if (CFG_SCRIPT_LOCK_PARA stPara{}; ReadPara(pstReq, stPara))
            stLock.usUserLockTime = static_cast<uint16_t>(std::min<uint32_t>(stPara.uiMs / 1000, UINT16_MAX - 1));
        const uint32_t uiRet = CFG_Lock(stDomain.uiLrID, stDomain.uiVrID, &stLock, pstLocal);
        if (!uiRet || CfgiHead(pstReq)->usFlag & CFG_CFGI_FLAG_QUEUED) {
            Answer(uiRet);
            return CFG_OK;
        }
    }
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_GetExcludeQueueID(stDomain.uiLrID, stDomain.uiVrID, pstLocal, &usQueueId);
    if (!uiRet)
        uiRet = CFG_Insert2Queue(pstReq, pstLocal, usQueueId, QUEUE_MS, &pstContext);
    if (!uiRet)
        return CFG_OK;
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, "Lock Insert2Queue unsuccess");
    return Answer(uiRet);
}

// ---- Unlocking

uint32_t CFG_UnLockVrConfig(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_SCRIPT_LOCK_PARA stPara{};
    if (!ReadPara(pstReq, stPara))
        return CFG_ERR_PARA_INVALID;
    if (stPara.ucType == CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE) {
        DomainId stDomain{};
        if (uint32_t uiRet = GetSessionDomain(stPara.usSsnId, stDomain, pstLocal))
            return uiRet;
        return CFG_UnLockForSaveExclusive(stDomain.uiLrID, stDomain.uiVrID, &stPara, pstLocal);
    }
    const bool bUserLock = IsUserLock(stPara.ucType);
    const uint16_t usAsker = bUserLock ? stPara.usSsnId : CfgiHead(pstReq)->usSessionId;
    if (const uint16_t usHolder = TemporaryOf(usAsker, stPara.ucType, pstLocal); usHolder != CFG_SESSION_NONE)
        return EndTemporary(usHolder, stPara.ucType, pstLocal);
    return bUserLock || HoldsScriptLock(usAsker, pstLocal) ? Release(usAsker, stPara.ucType, pstLocal)
                                                           : UnlockScript(stPara.ucType, pstLocal);
}

uint32_t CFG_UnLockAllVr(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG(" [CFG HA] Batchbak unlock start...\r\n ");
    for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        Report(CFG_UnLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    EndWaitForFirstCopy(pstLocal);
    CFG_DEBUG(" [CFG HA] Batchbak unlock end.\r\n ");
    return CFG_OK;
}

uint32_t CFG_SetLockVrCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t uiValue)
{
    constexpr uint16_t COMMIT_LEVEL = 1;
    CFG_VR_CTRL_CB *pstDomain = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstDomain)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetSessionID");
    auto *pstLock = reinterpret_cast<CFG_LOCK_NODE *>(PLT_ListFirst(&pstDomain->stCfgLock.stLockList));
    if (!pstLock)
        return CFG_OK;
    if (pstLock->SessionID != CfgiHead(pstMsg)->usSessionId || pstLock->LockLevel != COMMIT_LEVEL)
        return Fail(CFG_ERR_PARA_INVALID, "ucLockLevel");
    pstLock->uiCommitMark = uiValue;
    return CFG_OK;
}

// ---- Locks that end by themselves

uint32_t CFG_StartLockConfigTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    SCRIPT_SESSION *pstNewest = nullptr;
    for (SCRIPT_SESSION &stOne : ListOf<SCRIPT_SESSION>(pstLocal->stHa.stScriptSessions))
        pstNewest = &stOne;
    if (!pstNewest)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "LockConfigTimer");
    CFG_BASE_TIMER &stTimer = pstNewest->stTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_LOCK_CONFIG, .ullOwner = TimerOwnerOf(pstNewest)};
    stTimer.uiPeriod = uiMs;
    stTimer.uiLoop = CFG_TIMER_ONCE;
    return CFG_StartTimer(&stTimer, pstLocal);
}

uint32_t CFG_LockConfigTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstOwner = pstPara ? TimerOwner<const SCRIPT_SESSION>(pstPara) : nullptr;
    if (!pstOwner || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("CFG_LockConfigTimeout will stop a timer");
    return EndTemporary(pstOwner->usSessionId, pstOwner->ucType, pstLocal);
}

void ForgetScriptSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DLL_LIST &stList = pstLocal->stHa.stScriptSessions;
    for (SCRIPT_SESSION &stOne : ListOf<SCRIPT_SESSION>(stList))
        if (stOne.usSessionId == usSessionId) {
            CFG_StopTimer(&stOne.stTimer, pstLocal);
            PLT_ListRemove(&stList, &stOne.stNode);
            return FreeBlock(&stOne);
        }
}

void ForgetScriptSessions(CFG_LOCAL_DATA *pstLocal)
{
    EndSaveLocks(pstLocal);
    while (const auto *pstOne = ListHead<SCRIPT_SESSION>(pstLocal->stHa.stScriptSessions))
        ForgetScriptSession(pstOne->usSessionId, pstLocal);
}

CFG_BASE_TIMER ScriptLockTimer(CFG_LOCAL_DATA *pstLocal)
{
    for (const SCRIPT_SESSION &stOne : ListOf<SCRIPT_SESSION>(pstLocal->stHa.stScriptSessions))
        if (stOne.usSessionId == pstLocal->stScriptLock.usSsnId)
            return stOne.stTimer;
    return {};
}
