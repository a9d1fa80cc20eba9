/*
 * Switches the CPU limit on and off and decides whether a message has to wait in its connection. A
 * configuration record changes the control block in the local data; the change then goes to the
 * standby, and the request waits in a queue for its answer. CFG_CpuLimitExec compares the
 * processor use with the stored limit and keeps a looping timer running while messages are held
 * back. The handler of that timer takes them in later and stops it once nothing is left.
 */
#include "frame/peer/cpu_limit.h"

#include <cstring>

#include "backup/tell_standby.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "query/condition.h"

namespace
{

constexpr uint32_t ANSWER_MS = 60000;
constexpr uint8_t QUERY_FIELD = 3;

void LogStartFailed()
{
    CMF_OutFmtStr(4, "<CFG>", "CFG Start Cpu Limit Timer Failed.\r\n");
}

// The request waits for the backup's notify, which answers it.
uint32_t BackUpAndAnswerLater(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    Block<CFG_CPULIMIT_BAK> pstData(NewBlock<CFG_CPULIMIT_BAK>(pstLocal));
    if (!pstData) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_MALLOC_FAILED, "[cpuLimit] backup malloc unsuccess");
        return CFG_ERR_MALLOC_FAILED;
    }
    *pstData = {.uiTransNo = MsgTransNo(pstReq), .usSessionId = CMF_GetSessionID(pstReq)};
    // The request is queued before the standby is asked, because AskStandby needs the context that
    // queueing makes. If asking fails, the entry is taken out again, or it would wait out its
    // 60000 ms for a notify that never comes.
    uint32_t uiRet = CFG_GetAppQueueIDByMsg(pstReq, pstLocal, &usQueueId);
    if (uiRet == CFG_OK)
        uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, ANSWER_MS, 0, &pstContext);
    if (uiRet)
        return Fail(uiRet, "CpuLimitQueue");
    uiRet = AskStandby(CFG_BAKEVT_CPU_LIMIT, std::move(pstData), *pstContext, pstLocal);
    if (uiRet) // the notify has not answered
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

} // namespace

uint32_t CFG_CpuLimitInit(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimitInit");
    pstLocal->stCpuLimit.uiEnabled = 0;
    // A zero handle means that the timer is not running; CFG_CpuLimitEnable and CFG_CpuLimitExec
    // test it for that.
    pstLocal->stCpuLimit.stTimer = {.hTimer = 0, .stPara = {.uiEvt = CFG_TIMER_CPU_LIMIT}};
    return CFG_OK;
}

void CFG_CpuLimitDestroy(CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopCpuLimitTimer(&pstLocal->stCpuLimit, pstLocal);
}

uint32_t CFG_OnAtomClassIsCpuLimit(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimitAtom");
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen);
    // Shorter records are refused before the copy, while of longer ones only the first 12 bytes
    // are read: a length of 8 fails, 16 passes.
    if (uiRet == CFG_OK && uiLen < sizeof(CFG_CPULIMIT_CFG))
        uiRet = CFG_ERR_COMPMSG_INVALID;
    if (uiRet) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "[cpuLimit] get rec data unsuccess");
        return uiRet;
    }
    CFG_CPULIMIT_CFG stCfg;
    memcpy(&stCfg, pvRec, sizeof(stCfg));
    uiRet = stCfg.uiDisabled ? CFG_OnAtomDeleteCpuLimit(&stCfg, pstLocal) : CFG_OnAtomCreateCpuLimit(&stCfg, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = BackUpAndAnswerLater(pstReq, pstLocal);
    // The queued request is answered later, so a response already in *ppstRsp is freed here; after
    // an error it is left to the caller.
    if (uiRet == CFG_OK)
        *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp);
    return uiRet;
}

uint32_t CFG_OnAtomCreateCpuLimit(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_CpuLimitEnable(pstCfg, pstLocal);
    if (uiRet)
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "[cpuLimit] enable unsuccess");
    return uiRet;
}

uint32_t CFG_OnAtomDeleteCpuLimit(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_CpuLimitDisable(pstCfg, pstLocal);
    if (uiRet)
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "[cpuLimit] disable unsuccess");
    return uiRet;
}

uint32_t CFG_CpuLimitEnable(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCfg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimitEnable");
    if (pstCfg->uiIndex != 0)
        return CFG_ERR_PARA_INVALID;
    CFG_CPULIMIT_CB &stCb = pstLocal->stCpuLimit;
    // Compared before the copy below overwrites the old period. A running timer is started again
    // when the period changes, say from 100 to 200 ms; with none running, the next start picks up
    // the new value.
    bool bNewPeriod = stCb.stCfg.usPeriod != pstCfg->usPeriod;
    stCb.uiEnabled = 1;
    stCb.stCfg = *pstCfg;
    if (stCb.stTimer.hTimer && bNewPeriod && CFG_StartCpuLimitTimer(&stCb, pstLocal) != CFG_OK)
        LogStartFailed();
    return CFG_OK;
}

uint32_t CFG_CpuLimitDisable(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCfg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimitDisable");
    if (pstCfg->uiIndex != 0)
        return CFG_ERR_PARA_INVALID;
    // Only the flag changes. The percentage and the timer stay, because messages held back so far
    // are still taken in by CFG_CpuLimitTimeOut, which reads that percentage.
    pstLocal->stCpuLimit.uiEnabled = 0;
    return CFG_OK;
}

const CFG_CPULIMIT_CFG *CFG_CpuLimitGet(uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal)
{
    return uiIndex == 0 && pstLocal->stCpuLimit.uiEnabled ? &pstLocal->stCpuLimit.stCfg : nullptr;
}

// Reaching the limit already counts as above it: with uiCpu at 80, a smoothed use of 80 gives true
// and 79 gives false.
bool CFG_IsCpuAboveLimit(uint32_t uiCpu)
{
    return QEB_ChangeToSmoothCpu(QEB_CpupUseRateGet()) >= uiCpu;
}

uint32_t CFG_CpuLimitExec(uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimitExec");
    const CFG_CPULIMIT_CFG *pstCfg = CFG_CpuLimitGet(uiIndex, pstLocal);
    if (!pstCfg || !CFG_IsCpuAboveLimit(pstCfg->usCpu))
        return 0;
    CFG_CPULIMIT_CB &stCb = pstLocal->stCpuLimit;
    // The first message held back starts the timer; later ones find the handle set and rely on the
    // same loop.
    if (stCb.stTimer.hTimer || CFG_StartCpuLimitTimer(&stCb, pstLocal) == CFG_OK)
        return 1;
    LogStartFailed();
    return 0; // without the timer nobody would ever take the message in
}

// The period comes from the stored configuration, so that must be in place first. The timer loops
// until CFG_StopCpuLimitTimer, which lets one expiry leave messages for the next.
uint32_t CFG_StartCpuLimitTimer(CFG_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    pstCb->stTimer.stPara.ullOwner = TimerOwnerOf(pstCb);
    if (uint32_t uiRet = CFG_RelTimerStart(&pstCb->stTimer.hTimer, pstLocal->CompHandle, pstCb->stCfg.usPeriod,
                                           &pstCb->stTimer.stPara, 0, 0, CFG_TIMER_LOOP, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    return CFG_OK;
}

void CFG_StopCpuLimitTimer(CFG_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RelTimerStop(&pstCb->stTimer.hTimer, &pstCb->stTimer.stPara, pstLocal);
}

uint32_t CFG_QueryCpuLimit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    QueryCondition index{};
    if (uint32_t uiRet = ReadFirstCondition(pstMsg, index))
        return uiRet;
    if (index.ucField != QUERY_FIELD || index.Number() != 0)
        return CFG_ERR_BASE;
    struct {
        uint16_t usCpu, usPeriod;
        uint32_t uiSpare;
    } stRec{};
    // While the limit is off the record stays all zero, so the asker still gets one record of 8
    // bytes.
    if (const CFG_CPULIMIT_CFG *pstCfg = CFG_CpuLimitGet(0, pstLocal))
        stRec = {pstCfg->usCpu, pstCfg->usPeriod, 0};
    return CFG_CreateQueryCfgRsp(pstMsg, 0, CFG_CLASS_CPU_LIMIT, sizeof(stRec), 1, &stRec, pstLocal, ppstRsp);
}
