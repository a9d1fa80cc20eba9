#include "frame/time/timer.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t FIRST_TIMER_NAME = 2;

template <class Match> uint32_t UnregisterFirst(CFG_LOCAL_DATA *pstLocal, Match match)
{
    if (!pstLocal)
        return CFG_OK;
    for (CFG_TIMER_REG_NODE &stNode : ListOf<CFG_TIMER_REG_NODE>(pstLocal->stTimerList)) {
        if (!match(stNode.pstPara))
            continue;
        PLT_ListRemove(&pstLocal->stTimerList, &stNode.stNode);
        FreeBlock(&stNode);
        break;
    }
    return CFG_OK;
}

} // namespace

uint32_t CFG_RelTimerStart(uint64_t *phTimer, uint32_t uiCompHandle, uint32_t uiMs, CFG_TIMER_PARA *pstPara,
                           uint64_t ullMsgPara, uint32_t uiName, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    if (!phTimer || !pstPara)
        return Fail(CFG_ERR_PARA_NULLPTR, "RelTimerStart");
    if (uiName != 0 || pstPara->uiEvt >= CFG_TIMER_EVT_MAX)
        return Fail(CFG_ERR_PARA_INVALID, "uiTimerName");
    if (*phTimer) {
        CFG_DEBUG("CFG_RelTimerStart will stop a timer that already exists\r\n");
        CFG_RelTimerStop(phTimer, pstPara, pstLocal);
        *phTimer = 0;
    }
    if (uint32_t uiRet = CFG_TimerRegister(pstPara, pstLocal))
        return Fail(uiRet, "TimerRegister");

    CFG_AllocTimerName(pstLocal, &pstPara->uiTimerName);
    pstPara->uiTimeoutLen = uiMs;
    uint64_t ullPara = ullMsgPara ? ullMsgPara : pstPara->uiEvt;
    uint32_t uiRet = QEB_ReltmrMsgStart(phTimer, uiCompHandle, uiMs, pstPara->uiTimerName, ullPara, pstPara, uiMode);
    if (uiRet) {
        CFG_TimerUnRegiste(pstPara, pstLocal);
        return Fail(uiRet, "ReltmrMsg");
    }
    CFG_DEBUG("[Timer] Start a timer, uiEvt=%u, uiTimerName=%u, TimeoutLen=%u, Mode=%u.\r\n", pstPara->uiEvt,
              pstPara->uiTimerName, uiMs, uiMode);
    return CFG_OK;
}

uint32_t CFG_RelTimerStop(uint64_t *phTimer, CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!phTimer)
        return Fail(CFG_ERR_PARA_NULLPTR, "RelTimerStop");
    CFG_DEBUG("[Timer] Stop a timer\r\n");
    CFG_TimerUnRegiste(pstPara, pstLocal);
    if (*phTimer == 0)
        return CFG_OK;
    if (uint32_t uiRet = QEB_ReltmrStop(*phTimer))
        return uiRet;
    *phTimer = 0;
    return CFG_OK;
}

uint32_t StartTimer(CFG_TIMER &stTimer, uint32_t uiEvt, uint64_t ullOwner, uint32_t uiMs, uint32_t uiMode,
                    CFG_LOCAL_DATA *pstLocal)
{
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.stPara.ullOwner = ullOwner;
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, uiMode, pstLocal);
}

uint32_t StopTimer(CFG_TIMER &stTimer, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

CFG_BASE_TIMER *CFG_CreateNStartBaseTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, uint32_t uiLoop,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return nullptr;
    Block<CFG_BASE_TIMER> pstTimer(NewBlock<CFG_BASE_TIMER>(pstLocal));
    if (!pstTimer) {
        Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
        return nullptr;
    }
    pstTimer->stPara.uiEvt = uiEvt;
    pstTimer->stPara.ullOwner = TimerOwnerOf(pvOwner);
    pstTimer->uiPeriod = uiMs;
    pstTimer->uiLoop = uiLoop;
    if (CFG_StartTimer(pstTimer.get(), pstLocal)) {
        Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer");
        return nullptr;
    }
    CFG_DEBUG("CFG BaseTimer started, uiEvtId:%u, IsLoop:%u, TimeoutLen:%u s.\r\n", uiEvt, uiLoop, uiMs / 1000);
    return pstTimer.release();
}

CFG_BASE_TIMER *CFG_CreateNStartTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CreateNStartBaseTimer(uiEvt, uiMs, pvOwner, CFG_TIMER_ONCE, pstLocal);
}

CFG_BASE_TIMER *CFG_CreateNStartLoopTimer(uint32_t uiEvt, uint32_t uiMs, void *pvOwner, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CreateNStartBaseTimer(uiEvt, uiMs, pvOwner, CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_StartTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartTimer");
    uint32_t uiRet = CFG_RelTimerStart(&pstTimer->hTimer, pstLocal->CompHandle, pstTimer->uiPeriod, &pstTimer->stPara,
                                       0, 0, pstTimer->uiLoop, pstLocal);
    if (uiRet)
        Fail(CFG_ERR_START_TIMER_FAILED, "RelTimerStart");
    return uiRet;
}

uint32_t CFG_StopTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer || pstTimer->hTimer == 0)
        return CFG_OK;
    uint32_t uiRet = CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal);
    if (uiRet)
        Fail(uiRet, "RelTimerStop");
    pstTimer->hTimer = 0;
    return uiRet;
}

uint32_t CFG_ReStartTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReStartTimer");
    CFG_DEBUG("CFG_ReStartTimer will stop a timer\r\n");
    CFG_StopTimer(pstTimer, pstLocal);
    return CFG_StartTimer(pstTimer, pstLocal);
}

uint32_t CFG_TimerRegister(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "TimerRegister");
    if (CFG_TimerIsRegiste(pstPara, pstLocal))
        return CFG_OK;
    auto *pstNode = NewBlock<CFG_TIMER_REG_NODE>(pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    pstNode->pstPara = pstPara;
    PLT_ListAddTail(&pstLocal->stTimerList, &pstNode->stNode);
    return CFG_OK;
}

bool CFG_TimerIsRegiste(const CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal)
        for (const CFG_TIMER_REG_NODE &stNode : ListOf<CFG_TIMER_REG_NODE>(pstLocal->stTimerList))
            if (stNode.pstPara == pstPara)
                return true;
    return false;
}

uint32_t CFG_TimerUnRegiste(const CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    return UnregisterFirst(pstLocal, [&](const CFG_TIMER_PARA *pstKnown) { return pstKnown == pstPara; });
}

uint32_t CFG_UnRegTimerByIdentifierAndTimerEvt(uint64_t ullOwner, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    return UnregisterFirst(pstLocal, [&](const CFG_TIMER_PARA *pstKnown) {
        return pstKnown->ullOwner == ullOwner && pstKnown->uiEvt == uiEvt;
    });
}

uint32_t CFG_TimerUnRegisteAll(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal)
        DLL_FreeAll(&pstLocal->stTimerList, nullptr);
    return CFG_OK;
}

uint32_t CFG_AllocTimerName(CFG_LOCAL_DATA *pstLocal, uint32_t *puiName)
{
    if (!pstLocal || !puiName)
        return Fail(CFG_ERR_PARA_NULLPTR, "AllocTimerName");
    bool bWraps = pstLocal->TmrNameID == UINT32_MAX || pstLocal->TmrNameID < FIRST_TIMER_NAME;
    pstLocal->TmrNameID = bWraps ? FIRST_TIMER_NAME : pstLocal->TmrNameID + 1;
    *puiName = pstLocal->TmrNameID;
    return CFG_OK;
}

bool CFG_JudgeRelativeTimeSpent(uint32_t uiLimitMs, uint32_t uiStartMs)
{
    uint32_t uiNow = QEB_GetCpuTickElapse2Ms();
    return uiNow < uiStartMs || uiNow - uiStartMs >= uiLimitMs;
}
