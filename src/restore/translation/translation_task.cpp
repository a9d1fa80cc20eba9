#include "restore/translation/translation_task.h"

#include <fcntl.h>
#include <mqueue.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <system_error>

#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "restore/translation/translation.h"

namespace
{

constexpr uint32_t STATUS_MS = 30000, GRACE_MS = 30000;
constexpr int WAIT_MS = 1000;

#pragma pack(push, 1)
struct CopyRequest {
    uint8_t ucFromStandby;
};
struct AbortRequest {
    uint8_t aucRes[442];
    uint32_t uiAbort, uiAll;
};
struct ProgressRequest {
    uint32_t uiVsPending; // virtual systems whose text has not been replayed yet
    uint8_t aucRes[1633];
};
#pragma pack(pop)
static_assert(sizeof(CopyRequest) == 1 && sizeof(AbortRequest) == 450 && sizeof(ProgressRequest) == 1637);

// Timers belong to the framework's thread. The task only says that the status timer has done its
// work, and its next expiry ends it.
thread_local bool bOnResultTask = false;

std::atomic_ref<uint8_t> StatusRuns(CFG_LOCAL_DATA *pstLocal)
{
    return std::atomic_ref(pstLocal->stRestore.ucTransTimerRunning);
}

template <class Data>
uint32_t Request(uint32_t uiTransNo, uint32_t uiClassId, uint32_t uiAtomPara, const Data &stData,
                 CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SendCfg2dbInnerConfigMsg(uiTransNo, CFG_ATOM_ACTION, uiClassId, sizeof(stData), &stData, uiAtomPara, 0,
                                        pstLocal);
}

// ---- The result ------------------------------------------------------------------------------------

void LogError(const char *szWhat, int iFd, const CFG_LOCAL_DATA *pstLocal)
{
    const int iErr = errno;
    CMF_Diag(pstLocal->ThisCid, static_cast<uint32_t>(iErr), "[cfg2db]%s=%d, errno:%d, error:%s.", szWhat, iFd, iErr,
             std::generic_category().message(iErr).c_str());
}

// The queue exists under its name as long as somebody reads it.
class ResultQueue
{
public:
    ResultQueue()
    {
        mq_unlink(CFG_TRANS_QUEUE); // of a task that did not come to its end
        mq_attr stAttr{};
        stAttr.mq_maxmsg = CFG_TRANS_QUEUE_LEN;
        stAttr.mq_msgsize = CFG_TRANS_MSG_SIZE;
        iQueue = mq_open(CFG_TRANS_QUEUE, O_RDWR | O_CREAT | O_NONBLOCK | O_CLOEXEC, 0666, &stAttr);
    }
    ~ResultQueue()
    {
        if (iQueue < 0)
            return;
        mq_close(iQueue);
        mq_unlink(CFG_TRANS_QUEUE);
    }
    ResultQueue(const ResultQueue &) = delete;
    ResultQueue &operator=(const ResultQueue &) = delete;

    mqd_t Get() const { return iQueue; }
    bool Receive(CFG_CFG2DB_RESULT_MSG &stMsg) const
    {
        stMsg = {};
        return mq_receive(iQueue, reinterpret_cast<char *>(&stMsg), sizeof(stMsg), nullptr) >= 0;
    }

private:
    mqd_t iQueue;
};

template <size_t N> std::string TextOf(const char (&szField)[N])
{
    return {szField, strnlen(szField, N)};
}

bool ComponentLives(const CFG_LOCAL_DATA *pstLocal)
{
    return __atomic_load_n(&g_pstCfgThis, __ATOMIC_ACQUIRE) == pstLocal;
}

// The number of events that came with the message; 0 when the component is gone.
int WaitForResult(const ResultQueue &queue, int iEpoll, CFG_CFG2DB_RESULT_MSG &stMsg, const CFG_LOCAL_DATA *pstLocal)
{
    while (ComponentLives(pstLocal)) {
        epoll_event stEvent{};
        const int iNum = epoll_wait(iEpoll, &stEvent, 1, WAIT_MS);
        if (iNum > 0 && queue.Receive(stMsg))
            return ComponentLives(pstLocal) ? iNum : 0;
    }
    return 0;
}

void TakeResult(const ResultQueue &queue, int iEpoll, CFG_LOCAL_DATA *pstLocal)
{
    epoll_event stEvent{};
    stEvent.events = EPOLLIN;
    stEvent.data.fd = queue.Get();
    if (epoll_ctl(iEpoll, EPOLL_CTL_ADD, queue.Get(), &stEvent) != 0) {
        LogError("epoll_ctl epoll_fd", iEpoll, pstLocal);
        return;
    }
    CFG_CFG2DB_RESULT_MSG stMsg;
    const int iNum = WaitForResult(queue, iEpoll, stMsg, pstLocal);
    if (!iNum)
        return;
    const std::string result = TextOf(stMsg.szServiceResult);
    CMF_Diag(pstLocal->ThisCid, static_cast<uint32_t>(iNum), "[cfg2db]serviceResult:%s, exitCode:%s, exitStatus:%s.",
             result.c_str(), TextOf(stMsg.szExitCode).c_str(), TextOf(stMsg.szExitStatus).c_str());
    CFG_CfgTransDatExit(result.c_str(), pstLocal);
}

void RunTask(void *pvLocal)
{
    CFG_CfgTransDatRoutine(static_cast<CFG_LOCAL_DATA *>(pvLocal));
}

} // namespace

uint32_t CFG_StartCfgTransDatThread(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "StartCfgTrans");
        return 1;
    }
    uint32_t uiTask = KEL_TaskIdGet(CFG_TRANS_TASK);
    if (uiTask != UINT32_MAX) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]thread exist tid:%u.", uiTask);
        return 0;
    }
    const uint64_t aullArg[4] = {reinterpret_cast<uint64_t>(pstLocal)};
    if (uint32_t uiRet = KEL_TaskCreate(CFG_TRANS_TASK, &uiTask, RunTask, 0, 0, 0, aullArg)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[cfg2db]TaskCreate unsuccessful.");
        return 1;
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]TaskCreate tid:%u.", uiTask);
    return 0;
}

void CFG_CfgTransDatRoutine(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    bOnResultTask = true;
    const ResultQueue queue;
    if (queue.Get() < 0) {
        LogError("mq_open statusFd", queue.Get(), pstLocal);
        return;
    }
    const int iEpoll = epoll_create(1);
    if (iEpoll < 0) {
        LogError("epoll_create epoll_fd", iEpoll, pstLocal);
        return;
    }
    TakeResult(queue, iEpoll, pstLocal);
    close(iEpoll);
}

// ---- Progress -----------------------------------------------------------------------------------------

uint32_t CFG_StartUpdateCfg2DBStatusTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartStatusTimer");
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]Update status will start a timer.");
    StatusRuns(pstLocal) = 1;
    const uint32_t uiRet = StartTimer(pstLocal->stRestore.stTransStatusTimer, CFG_TIMER_CFG2DB_STATUS,
                                      TimerOwnerOf(pstLocal), STATUS_MS, CFG_TIMER_LOOP, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[cfg2db]Update status will start a timer.");
    return uiRet;
}

uint32_t CFG_StopUpdateCfg2DBStatusTimer(void)
{
    CFG_LOCAL_DATA *pstLocal = g_pstCfgThis;
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StopStatusTimer");
    StatusRuns(pstLocal) = 0;
    const uint32_t uiRet = bOnResultTask ? CFG_OK : StopTimer(pstLocal->stRestore.stTransStatusTimer, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[cfg2db]Update status will stop a timer.");
    return uiRet;
}

uint32_t CFG_UpdateCfg2DBStatusTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StatusTimeOut");
    if (!StatusRuns(pstLocal))
        return StopTimer(pstLocal->stRestore.stTransStatusTimer, pstLocal);
    uint32_t uiRet = CFG_OK;
    if (DMF_IsCfgTransMode()) {
        Report(CFG_SendUpdateCfgTransMsg(pstLocal), "UpdateFromCli");
        CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "running");
        uiRet = CFG_CopyCfg2DBStatusFile(CFG_CFG2DB_COPY_OUT);
    } else {
        uiRet = CFG_SendCopyCfgTransDatFileMsg(pstLocal);
    }
    return uiRet ? Fail(uiRet, "CfgTransUpate") : CFG_OK;
}

// ---- Overload -----------------------------------------------------------------------------------------

uint32_t CFG_OnMsgHaMsgTypeMemOrCpuOverLoad(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MemOrCpuOverLoad");
    void *pvHandle = HAF_CreateOvLoadSubsHandle(pstMsg);
    if (!pvHandle) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]hSenderPid = 0x%x.", uiSender);
        return CFG_OK;
    }
    const uint32_t uiNum = HAF_GetOvLoadSubsCount(pvHandle);
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        const HAF_OVLOAD_INFO *pstInfo = HAF_GetOvLoadSubsInfo(pvHandle, uiNo);
        if (!pstInfo)
            continue;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]SubsType:%u, Type:%u, State:%u.", pstInfo->uiSubsType,
                 pstInfo->uiType, pstInfo->uiState);
        if (pstInfo->uiSubsType != 0 ||
            (pstInfo->uiState != PLT_OVERLOAD_BEGINS && pstInfo->uiState != PLT_OVERLOAD_ENDS))
            continue;
        pstInfo->uiState == PLT_OVERLOAD_BEGINS ? CFG_ProcCfg2DBOvLoad(pstLocal) : CFG_ProcCfg2DBUnOvLoad(pstLocal);
        break;
    }
    HAF_DeleteOvLoadSubsHandle(pvHandle);
    return CFG_OK;
}

void CFG_ProcCfg2DBOvLoad(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRole = pstLocal->stBackupCb.HaRole;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]HA = %u, peerCid = 0x%x.", uiRole, pstLocal->PeerCid);
    if (pstLocal->PeerCid != 0 || uiRole != CFG_HA_ROLE_MASTER)
        CFG_StartCfg2DBOvLoadTimer(pstLocal);
    else
        CFG_SendAbortCfg2DBInnerConfigMsg(pstLocal);
}

void CFG_ProcCfg2DBUnOvLoad(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY)
        CFG_StopCfg2DBOvLoadTimer(pstLocal);
}

uint32_t CFG_StartCfg2DBOvLoadTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartOvLoadTimer");
    return Report(StartTimer(pstLocal->stRestore.stTransOverloadTimer, CFG_TIMER_CFG2DB_OVERLOAD,
                             TimerOwnerOf(pstLocal), GRACE_MS, CFG_TIMER_LOOP, pstLocal),
                  "StartOvLoadTimer");
}

uint32_t CFG_StopCfg2DBOvLoadTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StopOvLoadTimer");
    CFG_TIMER &stTimer = pstLocal->stRestore.stTransOverloadTimer;
    const uint32_t uiRet = StopTimer(stTimer, pstLocal);
    stTimer.hTimer = 0;
    stTimer.stPara.ullOwner = 0;
    stTimer.stPara.uiEvt = CFG_TIMER_END;
    return uiRet ? Fail(uiRet, "StopOvLoadTimer") : CFG_OK;
}

uint32_t CFG_Cfg2DBOvLoadTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_StopCfg2DBOvLoadTimer(pstLocal))
        return uiRet;
    return CFG_SendAbortCfg2DBInnerConfigMsg(pstLocal);
}

// ---- Requests -----------------------------------------------------------------------------------------

uint32_t CFG_SendCopyCfgTransDatFileMsg(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return uiRet;
    const CopyRequest stData{pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY};
    return Request(uiTransNo, CFG_CLASS_TRANS_COPY, 1, stData, pstLocal);
}

uint32_t CFG_SendAbortCfg2DBInnerConfigMsg(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return uiRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[cfg2db]CfgTransCpx uiTransId:%u.", uiTransNo);
    AbortRequest stData{};
    stData.uiAbort = stData.uiAll = 1;
    return Request(uiTransNo, CFG_CLASS_TRANS_ABORT, 9, stData, pstLocal);
}

uint32_t CFG_SendUpdateCfgTransMsg(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return uiRet;
    ProgressRequest stData{};
    stData.uiVsPending = pstLocal->stVs.stBuildrunList.uiCount;
    return Request(uiTransNo, CFG_CLASS_TRANS_PROGRESS, 15, stData, pstLocal);
}
