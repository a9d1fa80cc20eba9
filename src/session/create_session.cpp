#include "session/create_session.h"

#include <memory>

#include "backup/tell_standby.h"
#include "debug/log_id.h"
#include "debug/trace/operation_store.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/select.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "platform/log/trace_record.h"
#include "session/candidate.h"
#include "session/config_init.h"
#include "session/delete_session.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/new_session.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/home_folder.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t HOLD_MS = 3600000;

constexpr uint32_t COLLECT_MS = 7200000;
constexpr uint32_t COLLECT_MAX_ATOMS = 71680;
constexpr uint32_t COLLECT_WARNING_ATOMS = 61440;

constexpr uint16_t TABLE_SYSTEM_LOCK = 4321;
constexpr uint8_t FIELD_LOCK_TEXT = 4;

// One request on its way through the steps below.
struct Creation {
    DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
    CFG_SESSION_CREATE_BLOCK stCreate;
    uint16_t usSessionId;
    uint32_t uiIsTemp;
    CFG_WAIT_MSG_BUF *pstContext;

    uint32_t Kind() const { return stCreate.uiSessionType & CFG_SSN_TYPE_KIND_MASK; }
    CFG_VR_CTRL_CB *Domain() const { return CFG_GetRealVrCtrlCB(stCreate.uiLrId, stCreate.uiVrId, pstLocal); }
};

bool ReadCreateBlock(const DMS_MSG *pstMsg, CFG_SESSION_CREATE_BLOCK &stCreate)
{
    constexpr uint32_t NEEDED = sizeof(CFG_CFGI_BLOCK) + sizeof(CFG_SESSION_CREATE_BLOCK);
    if (CfgiHead(pstMsg)->usDataLen < NEEDED || CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + NEEDED)
        return false;
    memcpy(&stCreate, reinterpret_cast<const CFG_CFGI_BLOCK *>(CfgiHead(pstMsg) + 1) + 1, sizeof(stCreate));
    return true;
}

uint32_t Refuse(DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CreateSessionRsp(pstMsg, uiResult, pstLocal, ppstRsp);
    return uiResult;
}

// The command line replays the configuration of this virtual system right now.
bool IsVsReplay(const CFG_VR_CTRL_CB *pstVrCb, const CFG_SESSION_CREATE_BLOCK &stCreate)
{
    return pstVrCb && (stCreate.uiSessionType & CFG_SSN_TYPE_KIND_MASK) == CFG_SSN_KIND_BUILDRUN &&
           stCreate.uiVrId != 0 && pstVrCb->VsRestoreSession != CFG_SESSION_NONE;
}

// Until its component is made anew it looks ready, but whatever it took in would be lost with that.
bool HasSteppedDown(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY && pstLocal->CompState == CFG_COMP_STATE_DATA_READY;
}

bool IsVsReady(const Creation &stNew)
{
    const CFG_SESSION_CREATE_BLOCK &stCreate = stNew.stCreate;
    return !stNew.Domain() || CFG_VsModeGet(stCreate.uiLrId, stCreate.uiVrId, stNew.pstLocal) != CFG_VS_MODE_DETACHED ||
           DEP_VsStateGet(stCreate.uiLrId, stCreate.uiVrId) == CFG_VS_RUNNING ||
           stNew.pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT ||
           stCreate.uiSessionType == CFG_SSN_KIND_ROLLBACK2;
}

// An agent that comes back on its terminal does not need what it had open there before.
uint32_t EndStaleSession(const Creation &stNew)
{
    const CFG_SESSION_CREATE_BLOCK &stCreate = stNew.stCreate;
    uint32_t uiAgentType = CFG_AGENT_UNKNOWN;
    CFG_GetToolAgentTypeByPid(stCreate.uiLrId, stCreate.uiVrId, CfgiHead(stNew.pstMsg)->uiSenderId, stNew.pstLocal,
                              &uiAgentType);
    uint8_t ucExists = 0;
    uint16_t usSessionId = 0, usState = 0;
    if (uint32_t uiRet =
            CFG_IsSessionExistedWithTransId(&stCreate, static_cast<uint16_t>(uiAgentType), &ucExists, &usSessionId,
                                            &usState, stNew.pstLocal, CFG_GetTransIdFromMsg(stNew.pstMsg)))
        return Fail(uiRet, "IsSessionExisted");
    if (!ucExists)
        return CFG_OK;
    CFG_DEBUG("Reliability, Requst create an exisited session, usSessionID=%d, usSessionState=%d.\r\n", usSessionId,
              usState);
    CFG_DeleteSessionByChannel(stCreate.uiLrId, stCreate.uiVrId, stCreate.uiChannelID,
                               static_cast<uint16_t>(uiAgentType), stNew.pstLocal);
    return CFG_OK;
}

void WatchAgent(const Creation &stNew)
{
    const uint32_t uiCid = CFG_CommMsgSendIdGet(stNew.pstMsg);
    uint32_t uiIndex = 0;
    if (!CFG_SearchPartnerNode(uiCid, &uiIndex, stNew.pstLocal))
        Report(CFG_SubscribeCLIStatus(uiCid, stNew.pstLocal), "SubscribeCLI");
}

uint32_t MakeHomeFolders(Creation &stNew)
{
    const CFG_SESSION_CREATE_BLOCK &stCreate = stNew.stCreate;
    CFG_VR_CTRL_CB *pstVrCb = stNew.Domain();
    if (!pstVrCb)
        return CFG_ERR_PARA_NULLPTR;
    if (CFG_VsModeGet(stCreate.uiLrId, stCreate.uiVrId, stNew.pstLocal) == CFG_VS_MODE_DETACHED &&
        CFG_VsHomeDirCreate(pstVrCb, stNew.pstLocal) != CFG_OK)
        CFG_DEBUG("CREATE_VS_HOME_DIR_ERR \r\n      (LsID: %u, VsID: %u)", stCreate.uiLrId, stCreate.uiVrId);
    return CFG_OK;
}

uint32_t BecomeIdle(Creation &stNew)
{
    if (uint32_t uiRet = CFG_UpdateSessionState(stNew.usSessionId, CFG_SESSION_STATE_IDLE, stNew.pstLocal))
        return uiRet;
    if (stNew.Kind() == CFG_SSN_KIND_BUILDRUN && CMF_IsQuickRestore())
        DEP_GetSessionCB(stNew.usSessionId)->uiSsnFlags |= CFG_SSNFLAG_QUICK_ROLLBACK;
    CfgiHead(stNew.pstMsg)->usSessionId = stNew.usSessionId;
    return CFG_OK;
}

uint32_t LockForCollection(Creation &stNew)
{
    if (stNew.stCreate.usCreateMode != CFG_CREATE_MODE_COLLECT)
        return CFG_OK;
    if (uint32_t uiRet = CFG_ActionDeviceCollectLock(stNew.usSessionId, stNew.pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_StartDeviceCollectLockTimer(COLLECT_MS, stNew.pstLocal)) {
        CFG_ActionDeviceCollectUnLock(stNew.pstLocal);
        return uiRet;
    }
    DEP_SetMaxAtomCount(COLLECT_MAX_ATOMS);
    DEP_SetWarningAtomCount(COLLECT_WARNING_ATOMS);
    return CFG_OK;
}

// The steps that make a new record a usable session. A failure ends it again.
struct Step {
    const char *szItem;
    uint32_t (*pfn)(Creation &stNew);
};
constexpr Step STEPS[] = {
    {"HomeDir", MakeHomeFolders},
    {"UpdateUserInfo",
     [](Creation &stNew) { return CFG_UpdateUserInfoOfSession(stNew.usSessionId, stNew.pstMsg, stNew.pstLocal); }},
    {"SessionTypeProc",
     [](Creation &stNew) {
         return CFG_SessionTypeProc(stNew.usSessionId, stNew.stCreate.uiSessionType, stNew.pstLocal);
     }},
    {"UpdateSession", BecomeIdle},
    {"DeviceCollect", LockForCollection},
    {"InsertMsg",
     [](Creation &stNew) { return CFG_InsertMsg2WaitQueue(stNew.pstMsg, HOLD_MS, &stNew.pstContext, stNew.pstLocal); }},
};

uint32_t RunSteps(Creation &stNew)
{
    for (const Step &stStep : STEPS)
        if (uint32_t uiRet = stStep.pfn(stNew))
            return Fail(uiRet, stStep.szItem);
    return CFG_OK;
}

void BackUpCreation(Creation &stNew)
{
    if (stNew.uiIsTemp)
        return;
    uint32_t uiRet = TellStandby(CFG_BAKEVT_CREATE_SESSION, stNew.pstContext, stNew.pstLocal, stNew.usSessionId);
    if (uiRet)
        CFG_DEBUG("CONNECT BACKUP FAILED\r\n      uiRet = 0x%08x, usSessionID = %d.", uiRet, stNew.usSessionId);
}

// The end of a virtual system's replay also ends the sessions that it has opened on its way.
uint32_t NoteForReplay(const Creation &stNew)
{
    const CFG_VR_CTRL_CB *pstVrCb = stNew.Domain();
    if (!IsVsReplay(pstVrCb, stNew.stCreate))
        return CFG_OK;
    CFG_VS_RESTORE_ENV *pstEnv = CFG_VsConfigRestoreEnvGetByVsCB(pstVrCb, stNew.pstLocal);
    if (!pstEnv)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreEnv");
    if (!pstEnv->ucSessionUsed)
        return CFG_OK;
    if (pstEnv->ucExtraNum >= std::size(pstEnv->ausExtraSession))
        return Fail(CFG_ERR_OVER_MAX_SESSION, "RestoreEnv");
    pstEnv->ausExtraSession[pstEnv->ucExtraNum++] = stNew.usSessionId;
    return CFG_OK;
}

uint32_t DropContext(const Creation &stNew)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(stNew.stCreate.uiLrId, stNew.stCreate.uiVrId, stNew.pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    return CFG_DeleteMsgFromQueueByContext(usQueueId, stNew.pstContext, stNew.pstLocal);
}

// What refuses a request before anything has been created; *pbAnswered when it has been answered.
uint32_t CheckBefore(Creation &stNew, DMS_MSG **ppstRsp, bool *pbAnswered)
{
    *pbAnswered = true;
    uint32_t uiGoOn = 0;
    uint32_t uiRet =
        CFG_HandleVSRestore(stNew.pstMsg, stNew.Domain(), &stNew.stCreate, ppstRsp, &uiGoOn, stNew.pstLocal);
    if (!uiGoOn)
        return uiRet;
    if (HasSteppedDown(stNew.pstLocal) || !IsVsReady(stNew)) {
        CFG_DEBUG("Create vs %u session, but systen not ready, Result = 0x%08x \r\n", stNew.stCreate.uiVrId,
                  CFG_ERR_SYSTEM_NOT_READY);
        return CFG_CreateSessionRsp(stNew.pstMsg, CFG_ERR_SYSTEM_NOT_READY, stNew.pstLocal, ppstRsp);
    }
    if (stNew.stCreate.usCreateMode == CFG_CREATE_MODE_REPLACE)
        if ((uiRet = EndStaleSession(stNew)))
            return Refuse(stNew.pstMsg, uiRet, stNew.pstLocal, ppstRsp);
    *pbAnswered = false;
    return CFG_OK;
}

bool IsOwnSessionWithoutTerminal(const CFG_SESSION_CB &stSession)
{
    return CFG_IsSysResvSession(&stSession) || (CFG_IsSysTempSession(&stSession) && stSession.uiChannelID == 0);
}

// The working session of a rollback or of a clearing, which the command line is to help.
template <class Handle>
uint32_t JoinWork(Handle *pstHandle, uint16_t Handle::*pusWorker, uint16_t Handle::*pusCli, uint16_t usSessionId)
{
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetHandle");
    if (pstHandle->*pusWorker == CFG_SESSION_NONE)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "WorkSession");
    pstHandle->*pusCli = usSessionId;
    return CFG_OK;
}

} // namespace

uint32_t CFG_CreateSessionOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstMsg, 0, 0);
    Creation stNew{pstMsg, pstLocal, {}, CFG_SESSION_NONE, 0, nullptr};
    if (!ReadCreateBlock(pstMsg, stNew.stCreate))
        return Refuse(pstMsg, Fail(CFG_ERR_COMPMSG_INVALID, "CreateBlock"), pstLocal, ppstRsp);
    const CFG_SESSION_CREATE_BLOCK &stCreate = stNew.stCreate;
    bool bAnswered = false;
    if (uint32_t uiRet = CheckBefore(stNew, ppstRsp, &bAnswered); bAnswered)
        return uiRet;
    WatchAgent(stNew);
    if (uint32_t uiRet = CFG_CreateSessionByCompPID(CfgiHead(pstMsg)->uiSenderId, &stCreate, pstLocal,
                                                    &stNew.usSessionId, &stNew.uiIsTemp))
        return Refuse(pstMsg, uiRet, pstLocal, ppstRsp);
    if (uint32_t uiRet = RunSteps(stNew)) {
        Refuse(pstMsg, uiRet, pstLocal, ppstRsp);
        CFG_DeleteSessionByID(stNew.usSessionId, pstLocal);
        return uiRet;
    }
    BackUpCreation(stNew);
    if (uint32_t uiRet = NoteForReplay(stNew)) {
        DropContext(stNew);
        CFG_BackupSessionDeletion(stNew.usSessionId, "MasterBakDelSession.", pstLocal);
        CFG_DeleteSessionByID(stNew.usSessionId, pstLocal);
        return Refuse(pstMsg, uiRet, pstLocal, ppstRsp);
    }
    CFG_ReportLogOnCreateSession(&stCreate, pstLocal);
    DEP_EDITDB_MakeSureDBForNcfYangSession(stNew.usSessionId, pstLocal);
    CFG_CreateSessionRsp(pstMsg, CFG_OK, pstLocal, ppstRsp);
    return DropContext(stNew);
}

uint32_t CFG_CreateSessionRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateSessionRsp");
    DMS_MSG *pstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateSessionRsp");
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstRsp, CFG_OPER_UPDATE_RSP, 0);
    *ppstRsp = pstRsp;
    return CFG_OK;
}

uint32_t CFG_HandleVSRestore(DMS_MSG *pstMsg, const CFG_VR_CTRL_CB *pstVrCb, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                             DMS_MSG **ppstRsp, uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal)
{
    *puiGoOn = 1;
    if (!IsVsReplay(pstVrCb, *pstCreate))
        return CFG_OK;
    CFG_VS_RESTORE_ENV *pstEnv = CFG_VsConfigRestoreEnvGetByVsCB(pstVrCb, pstLocal);
    if (!pstEnv) {
        *puiGoOn = 0;
        return Refuse(pstMsg, Fail(CFG_ERR_PARA_NULLPTR, "RestoreEnv"), pstLocal, ppstRsp);
    }
    if (pstEnv->ucSessionUsed)
        return CFG_OK;
    *puiGoOn = 0;
    CfgiHead(pstMsg)->usSessionId = pstVrCb->VsRestoreSession;
    uint32_t uiRet = CFG_CreateSessionRsp(pstMsg, CFG_OK, pstLocal, ppstRsp);
    CFG_DEBUG("Create vs %u buildrun restore session, SessionID = %u, Result = 0x%08x \r\n", pstCreate->uiVrId,
              pstVrCb->VsRestoreSession, uiRet);
    pstEnv->ucSessionUsed = 1;
    return uiRet;
}

uint32_t CFG_SessionTypeProc(uint16_t usSessionId, uint32_t uiSessionType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    constexpr uint32_t OWN_BITS = CFG_SSN_TYPE_RESERVED | CFG_SSN_TYPE_TEMPORARY; // not for agents to choose
    constexpr uint32_t KIND_INNER = 2;
    switch (uiSessionType & CFG_SSN_TYPE_KIND_MASK) {
    case CFG_SSN_KIND_BUILDRUN:
    case KIND_INNER:
    case CFG_SSN_KIND_NET2RUN:
        return CFG_UpdateSessionType(usSessionId, (uiSessionType & ~OWN_BITS) | (pstSession->uiType & OWN_BITS),
                                     pstLocal);
    case CFG_SSN_KIND_ROLLBACK:
    case CFG_SSN_KIND_ROLLBACK2:
        return JoinWork(CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal), &CFG_ROLLBACK_HANDLE::Worksession,
                        &CFG_ROLLBACK_HANDLE::TempSessionForCli, usSessionId);
    case CFG_SSN_KIND_CLEARPART:
        return JoinWork(CFG_GetCurClearPartHandle(pstSession->uiVrId, pstLocal), &CFG_CLEAR_PART_CB::usWorksession,
                        &CFG_CLEAR_PART_CB::usCliSession, usSessionId);
    case CFG_SSN_KIND_CONFIGINIT:
        if (uint32_t uiRet = JoinWork(&pstLocal->stSession.stConfigInit, &CFG_CONFIG_INIT_CTX::usOwnerSsnId,
                                      &CFG_CONFIG_INIT_CTX::usCfgInitSsnId, usSessionId))
            return uiRet;
        CFG_MirrorConfigInit(pstLocal); // a take-over asks whose commit it finishes
        return CFG_OK;
    default:
        return CFG_OK;
    }
}

void CFG_ReportLogOnCreateSession(const CFG_SESSION_CREATE_BLOCK *pstCreate, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLocked = 0, uiHolder = UINT32_MAX, uiDbId = CFG_DB_NONE;
    if (DEP_LockSystemGet(&uiLocked, &uiHolder) != CFG_OK || !uiLocked || uiHolder == UINT32_MAX)
        return;
    char szName[33] = "";
    uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiDbId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = Select(uiDbId, TABLE_SYSTEM_LOCK).First<FIELD_LOCK_TEXT>(szName);
    if (uiRet) {
        Fail(uiRet, "ReportLog");
        return;
    }
    const uint32_t uiChannelID = pstCreate->uiChannelID;
    SSP_EventLog(pstLocal->ThisCid, CFG_LOG_SYSTEM_LOCK, "%s%s%_T_4", "lock", szName, &uiChannelID);
}

uint32_t CFG_DeleteSessionByChannel(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelID, uint16_t usAgentType,
                                    CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LINE_BITS = ~0x1Fu;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        if (stSession.uiLrId != uiLrID || stSession.uiVrId != uiVrID ||
            ((stSession.uiChannelID ^ uiChannelID) & LINE_BITS) || IsOwnSessionWithoutTerminal(stSession))
            continue;
        const uint16_t usSessionId = stSession.usSsnId;
        if (stSession.usAgentType != usAgentType && (CFG_IsConfigInitAllSession(usSessionId, pstLocal) ||
                                                     CFG_IsCLiRollBackSession(uiVrID, usSessionId, pstLocal))) {
            CFG_DEBUG("CFG INFO: The cfg init all session can not delete. SessionId: %u, LrId: %u, VrId: %u, "
                      "ChannelId: %u\n",
                      usSessionId, uiLrID, uiVrID, uiChannelID);
            continue;
        }
        Report(CFG_SendDelSsnReq2CFG(usSessionId, CFG_DELETE_REASON_PLAIN, pstLocal), "SendDelSsn");
    }
    return CFG_OK;
}

uint32_t CFG_ActionDeviceCollectLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet =
            CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_DEVICE_COLLECT, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    stReq.IsReLock = stReq.IsWait = 1;
    if (uint32_t uiRet = CFG_Lock(OwnLogicalSystem(), 0, &stReq, pstLocal))
        return Fail(uiRet, "CFG_Lock");
    if (pstLocal->stSession.usCollectLockSsnId != usSessionId)
        CFG_ActionDeviceCollectUnLock(pstLocal); // of whoever had it before
    pstLocal->stSession.usCollectLockSsnId = usSessionId;
    return CFG_OK;
}

uint32_t CFG_ActionDeviceCollectUnLock(CFG_LOCAL_DATA *pstLocal)
{
    uint16_t &usHolder = pstLocal->stSession.usCollectLockSsnId;
    if (usHolder == CFG_SESSION_NONE)
        return CFG_OK;
    const uint16_t usSessionId = usHolder;
    usHolder = CFG_SESSION_NONE;
    return CFG_UnLock(OwnLogicalSystem(), 0, usSessionId, CFG_UNLOCK_TRANS, pstLocal);
}

uint32_t CFG_StartDeviceCollectLockTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stSession.stCollectLockTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    stTimer.stPara = {.uiEvt = CFG_TIMER_DEVICE_COLLECT_LOCK};
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, CFG_TIMER_ONCE,
                             pstLocal);
}

void CFG_EndDeviceCollect(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stSession.stCollectLockTimer;
    CFG_ActionDeviceCollectUnLock(pstLocal);
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    DEP_ResetMaxAtomCount();
    DEP_ResetWarningAtomCount();
}

uint32_t CFG_DeviceCollectLockTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_DeviceCollectLockTimeout will stop a timer");
    CFG_EndDeviceCollect(pstLocal);
    return CFG_OK;
}
