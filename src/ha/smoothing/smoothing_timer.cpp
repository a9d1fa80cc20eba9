#include "ha/smoothing/smoothing_timer.h"

#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/table_order.h"
#include "ha/smoothing/smoothing_log.h"
#include "ha/verification/verification.h"
#include "platform/log/box.h"

namespace
{

constexpr uint32_t SCENE_SHORT_WAIT = 6, SHORT_WAIT_MS = 60000;
constexpr uint32_t ROUNDS = 2;

std::string TimerText(const char *szText, const CFG_SMOOTH_TIMER_ID &stId)
{
    char szLine[160];
    snprintf(szLine, sizeof(szLine), "%s(type:%u, sessionid:%u, uiTransid:%u)", szText, stId.uiType, stId.usSessionId,
             stId.uiTransNo);
    return szLine;
}

CFG_SMOOTH_TIMER_ID IdOf(const CFG_TIMER_PARA *pstPara)
{
    CFG_SMOOTH_TIMER_ID stId{};
    CFG_SmoothParseTimerIdentifier(pstPara, &stId.uiType, &stId.usSessionId, &stId.uiTransNo);
    return stId;
}

CFG_SMOOTH_TRANS *Find(const CFG_SMOOTH_TIMER_ID &stId, const char *szLost, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_TRANS *pstTrans = CFG_GetLocalSmthTrans(stId.uiType, stId.usSessionId, stId.uiTransNo, pstLocal);
    if (!pstTrans)
        LogSmooth(pstLocal, CFG_INFO_NO_BACKUP_TRANS, TimerText(szLost, stId));
    return pstTrans;
}

uint32_t StartOwn(uint32_t uiType, CFG_SMOOTH_RESULT_FN *pfnResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_REQ stReq{.uiType = uiType, .pfnResult = pfnResult};
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &stReq.uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    return CFG_Smooth(pstLocal, &stReq);
}

uint32_t TryLater(uint32_t uiType, CFG_SMOOTH_RESULT_FN *pfnResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_REQ stReq{.uiType = uiType, .pfnResult = pfnResult};
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &stReq.uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    return CFG_SmoothRetryTimerStart(pstLocal, &stReq, CFG_SmoothGetLocalAutoSmthTrans(uiType, pstLocal));
}

uint32_t EndFullSmoothing(const CFG_SMOOTH_RESULT &stResult, CFG_SMOOTH_RESULT_FN *pfnResult, const char *szGood,
                          const char *szBad, CFG_LOCAL_DATA *pstLocal)
{
    if (stResult.uiRet == CFG_ERR_SYSTEM_LOCKED || stResult.uiRet == CFG_ERR_SYSTEM_BUSY)
        return TryLater(CFG_SMOOTH_FULL, pfnResult, pstLocal);
    Note(stResult.uiRet ? szBad : szGood, stResult.uiRet);
    return CFG_SmoothRetryTimerStop(pstLocal, &pstLocal->stHa.stSmooth);
}

// Whether anything is to be done at the daily time.
bool NeedsDetection(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stHa.stSmoothCheck.uiAutoCheck || CFG_IsMsVerifySwitchOn(pstLocal);
}

void DetectNow(CFG_SMOOTH_TRANS &stCheck, CFG_LOCAL_DATA *pstLocal)
{
    stCheck.uiDetected = 1;
    Report(CFG_GetPeerByteOrder(pstLocal), "PeerByteOrder");
    if (CFG_IsMsVerifySwitchOn(pstLocal))
        CFG_MsVerify(pstLocal,
                     pstLocal->uiPeerByteOrder == CFG_PEER_ORDER_SAME ? MS_VERIFY_EVT_AUTO : MS_VERIFY_EVT_AUTO_FILE,
                     nullptr);
    if (!stCheck.uiAutoCheck)
        return;
    CFG_StartAutoSmoothChek(pstLocal);
    NoteSmooth("Smooth daily auto detect time out ,Auto smooth check triggered(type:" +
               std::to_string(CFG_SMOOTH_AUTO_CHECK) + ")");
}

} // namespace

// ---- What is said

std::string DescribeSmooth(const CFG_SMOOTH_TRANS &stTrans)
{
    char szText[200];
    snprintf(szText, sizeof(szText),
             "(smoothtype:%u, state:%u, ssnID:%u, transid:%u, locid:%u,result:%u,infocode:%u,progress:%u)",
             stTrans.uiType, stTrans.uiState, stTrans.usSessionId, stTrans.uiTransNo, stTrans.uiLocId, stTrans.uiRet,
             stTrans.uiInfoCode, stTrans.uiProgress);
    return szText;
}

std::string NameSmooth(const CFG_SMOOTH_TRANS &stTrans)
{
    return "(sessionid:" + std::to_string(stTrans.usSessionId) + ", transid(" + std::to_string(stTrans.uiTransNo) +
           "))";
}

void NoteSmooth(const std::string &text)
{
    constexpr uint32_t BOX_SMOOTH = 0;
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, BOX_SMOOTH, CFG_OK, "%s", text.c_str());
    CFG_DEBUG("%s\r\n", text.c_str());
}

void LogSmooth(const CFG_LOCAL_DATA *pstLocal, uint32_t uiRet, const std::string &text)
{
    CMF_Diag(pstLocal->ThisCid, uiRet, "%s", text.c_str());
    NoteSmooth(text);
}

// ---- Timers

uint32_t CFG_SmoothTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans, CFG_TIMER *pstTimer, uint32_t uiEvt,
                              uint32_t uiMs)
{
    CFG_SmoothTimerStop(pstLocal, pstTrans, pstTimer);
    Block<CFG_SMOOTH_TIMER_ID> pstId(NewBlock<CFG_SMOOTH_TIMER_ID>(pstLocal));
    if (!pstId)
        return Fail(CFG_ERR_MALLOC_FAILED, "SmoothTimer");
    *pstId = {pstTrans->uiType, pstTrans->usSessionId, pstTrans->uiTransNo};
    pstTimer->stPara = {.uiEvt = uiEvt, .ullOwner = TimerOwnerOf(pstId.get())};
    if (uint32_t uiRet = CFG_RelTimerStart(&pstTimer->hTimer, pstLocal->CompHandle, uiMs, &pstTimer->stPara, 0, 0,
                                           CFG_TIMER_LOOP, pstLocal)) {
        pstTimer->stPara.ullOwner = 0;
        return Fail(uiRet, "RelTimerStart");
    }
    pstId.release(); // the timer's, until it is stopped
    return CFG_OK;
}

uint32_t CFG_SmoothTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *, CFG_TIMER *pstTimer)
{
    const uint32_t uiRet = CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal);
    FreeBlock(TimerOwner<void>(&pstTimer->stPara));
    pstTimer->stPara.ullOwner = 0;
    return uiRet;
}

void CFG_SmoothParseTimerIdentifier(const CFG_TIMER_PARA *pstPara, uint32_t *puiType, uint16_t *pusSessionId,
                                    uint32_t *puiTransNo)
{
    const auto *pstId = TimerOwner<const CFG_SMOOTH_TIMER_ID>(pstPara);
    if (!pstId)
        return;
    *puiType = pstId->uiType;
    *pusSessionId = pstId->usSessionId;
    *puiTransNo = pstId->uiTransNo;
}

uint32_t CFG_SmoothAdmMidRspWaitTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    uint32_t uiMs = CFG_SMOOTH_ADM_WAIT_MS;
    if (DEP_IsStubTestScene(SCENE_SHORT_WAIT)) {
        uiMs = SHORT_WAIT_MS;
        CFG_DEBUG("[SMOOTH]cfg-adm timeout:%u", uiMs);
    }
    return CFG_SmoothTimerStart(pstLocal, pstTrans, &pstTrans->stAdmWaitTimer, CFG_TIMER_SMOOTH_ADM, uiMs);
}

uint32_t CFG_SmoothAdmMidRspWaitTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    return CFG_SmoothTimerStop(pstLocal, pstTrans, &pstTrans->stAdmWaitTimer);
}

uint32_t CFG_SmoothAdmMidRspWaitTimerRestart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    CFG_SmoothAdmMidRspWaitTimerStop(pstLocal, pstTrans);
    const uint32_t uiRet = CFG_SmoothAdmMidRspWaitTimerStart(pstLocal, pstTrans);
    NoteSmooth("smooth adm mid rsp wait timer restart" + DescribeSmooth(*pstTrans));
    return uiRet;
}

uint32_t CFG_SmoothAdmMidRspWaitTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SMOOTH_TIMER_ID stId = IdOf(pstPara);
    LogSmooth(pstLocal, CFG_ERR_MSG_PROC_TIME_OUT, TimerText("Smooth adm  mid rsp timeout ", stId));
    CFG_SMOOTH_TRANS *pstTrans = Find(stId, "Smooth adm mid rsp timer out, not find trans", pstLocal);
    if (!pstTrans)
        return CFG_INFO_NO_BACKUP_TRANS;
    pstTrans->uiRet = CFG_ERR_MSG_PROC_TIME_OUT;
    return CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_END, pstTrans, nullptr);
}

uint32_t CFG_SmoothReportProgressTimerStart(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    return CFG_SmoothTimerStart(pstLocal, pstTrans, &pstTrans->stReportTimer, CFG_TIMER_SMOOTH_PROGRESS,
                                CFG_SMOOTH_REPORT_MS);
}

uint32_t CFG_SmoothReportProgressTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    return CFG_SmoothTimerStop(pstLocal, pstTrans, &pstTrans->stReportTimer);
}

uint32_t CFG_SmoothReportProgressTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_TRANS *pstTrans = Find(IdOf(pstPara), "Smooth report progress timer out ,not find trans", pstLocal);
    return pstTrans ? CFG_SmoothReportProgress(pstLocal, pstTrans, 0) : CFG_INFO_NO_BACKUP_TRANS;
}

uint32_t CFG_SmoothRetryTimerStart(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_REQ *pstReq, CFG_SMOOTH_TRANS *pstTrans)
{
    CFG_SmoothRetryTimerStop(pstLocal, pstTrans);
    Block<CFG_SMOOTH_REQ> pstKept(NewBlock<CFG_SMOOTH_REQ>(pstLocal));
    if (!pstKept)
        return Fail(CFG_ERR_BASE, "SmoothRetry");
    *pstKept = *pstReq;
    CFG_TIMER &stTimer = pstTrans->stRetryTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_SMOOTH_RETRY, .ullOwner = TimerOwnerOf(pstKept.get())};
    const uint32_t uiMs = pstReq->uiType == CFG_SMOOTH_AUTO_CHECK ? CFG_SMOOTH_CHECK_RETRY_MS : CFG_SMOOTH_RETRY_MS;
    if (uint32_t uiRet = CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0,
                                           CFG_TIMER_LOOP, pstLocal)) {
        stTimer.stPara.ullOwner = 0;
        return Fail(uiRet, "RelTimerStart");
    }
    pstKept.release();
    return CFG_OK;
}

uint32_t CFG_SmoothRetryTimerStop(CFG_LOCAL_DATA *pstLocal, CFG_SMOOTH_TRANS *pstTrans)
{
    return CFG_SmoothTimerStop(pstLocal, pstTrans, &pstTrans->stRetryTimer);
}

uint32_t CFG_SmoothRetry(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstKept = TimerOwner<const CFG_SMOOTH_REQ>(pstPara);
    if (!pstKept)
        return Fail(CFG_ERR_PARA_NULLPTR, "SmoothRetry");
    const CFG_SMOOTH_REQ stReq = *pstKept; // its end, or a new try, frees the kept one
    return CFG_Smooth(pstLocal, &stReq);
}

// ---- Every day

uint32_t CFG_SmoothAutoDailyDetectTimerStart(CFG_LOCAL_DATA *pstLocal, uint32_t uiType)
{
    CFG_SMOOTH_TRANS *pstCheck = CFG_SmoothGetLocalAutoSmthTrans(uiType, pstLocal);
    if (!pstCheck)
        return Fail(CFG_ERR_PARA_INVALID, "SmoothDetect");
    if (!NeedsDetection(pstLocal) || pstCheck->stDetectTimer.hTimer)
        return CFG_OK;
    return CFG_SmoothTimerStart(pstLocal, pstCheck, &pstCheck->stDetectTimer, CFG_TIMER_SMOOTH_DAILY,
                                CFG_SMOOTH_DETECT_MS);
}

uint32_t CFG_SmoothAutoDailyDetectTimerStop(CFG_LOCAL_DATA *pstLocal, uint32_t uiType)
{
    CFG_SMOOTH_TRANS *pstCheck = CFG_SmoothGetLocalAutoSmthTrans(uiType, pstLocal);
    if (!pstCheck)
        return Fail(CFG_ERR_PARA_INVALID, "SmoothDetect");
    return NeedsDetection(pstLocal) ? CFG_OK : CFG_SmoothTimerStop(pstLocal, pstCheck, &pstCheck->stDetectTimer);
}

uint32_t CFG_SmoothAutoDailyDetectTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (!NeedsDetection(pstLocal))
        return CFG_OK;
    CFG_SMOOTH_TRANS &stCheck = pstLocal->stHa.stSmoothCheck;
    QEB_SYSTIME stNow{};
    QEB_Local_SystimeGet(&stNow);
    if (stNow.ucHour != stCheck.ucDetectHour || stNow.ucMinute != stCheck.ucDetectMinute)
        stCheck.uiDetected = 0;
    else if (!stCheck.uiDetected)
        DetectNow(stCheck, pstLocal);
    return CFG_OK;
}

uint32_t CFG_StartAutoSmoothChek(CFG_LOCAL_DATA *pstLocal)
{
    Note("startAutoSmthChk");
    NoteSmooth("CFG_StartAutoSmoothChek:smooth check start.");
    return StartOwn(CFG_SMOOTH_AUTO_CHECK, CFG_SmoothChkResultProc, pstLocal);
}

uint32_t CFG_CancelAutoSmoothChek(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SmoothAutoDailyDetectTimerStop(pstLocal, CFG_SMOOTH_AUTO_CHECK);
    CFG_SMOOTH_TRANS &stCheck = pstLocal->stHa.stSmoothCheck;
    uint32_t uiRet = CFG_OK;
    if (stCheck.uiState != CFG_SMOOTH_IDLE && stCheck.uiType == CFG_SMOOTH_AUTO_CHECK)
        if ((uiRet = CFG_SendSmoothReqToADM(pstLocal, &stCheck, 1)))
            Fail(uiRet, "SmthCancelErr");
    NoteSmooth("smooth daily auto check canceled" + DescribeSmooth(stCheck));
    return uiRet;
}

// ---- Locations that were away

uint32_t CFG_StartOfflineAutoSmoothChek(CFG_LOCAL_DATA *pstLocal)
{
    Note("startAutoSmthChk");
    NoteSmooth("CFG_StartOfflineAutoSmoothChek:smooth check start.");
    return StartOwn(CFG_SMOOTH_OFFLINE_CHECK, CFG_OfflineSmoothChkResultProc, pstLocal);
}

uint32_t CFG_StartOfflineAutoSmooth(CFG_LOCAL_DATA *pstLocal)
{
    Note("startAutoSmth");
    NoteSmooth("CFG_StartOfflineAutoSmooth:auto smooth start.");
    return StartOwn(CFG_SMOOTH_FULL, CFG_OfflineSmoothChkResultProc, pstLocal);
}

uint32_t CFG_DetectOfflineAutoSmoothCheck(CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_SmoothEnvReadyPreCheck(CFG_SMOOTH_OFFLINE_CHECK, pstLocal) ||
        DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_RETURNED) || DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_SMOOTHING) ||
        !DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_IN_SERVICE))
        return CFG_OK;
    return CFG_StartOfflineAutoSmoothChek(pstLocal);
}

uint32_t CFG_DetectOfflineAutoSmooth(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiRound = pstLocal->stHa.uiOfflineDetect;
    if (DEP_IsSystemReady() && pstLocal->CompState == CFG_COMP_STATE_DATA_READY)
        ++uiRound;
    if (uiRound != ROUNDS)
        return CFG_OK;
    uiRound = 0;
    if (CFG_SmoothEnvReadyPreCheck(CFG_SMOOTH_FULL, pstLocal) || !DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_RETURNED))
        return CFG_OK;
    const uint32_t uiRet = CFG_StartOfflineAutoSmooth(pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Auto smooth start.");
    return uiRet;
}

uint32_t CFG_SmoothWhenPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiState = pstLocal->stHa.stSmooth.uiState;
    if (uiState != CFG_SMOOTH_RUNNING)
        return CFG_OK;
    uiState = CFG_SMOOTH_IDLE; // it was the old active board's
    return StartOwn(CFG_SMOOTH_FULL, CFG_SmoothResultProcWhenPromptPrimary, pstLocal);
}

// ---- How they end

bool CFG_SmoothAutoCheckNeedRetryByRetCode(uint32_t uiRet)
{
    return uiRet == CFG_ERR_SYSTEM_BUSY || uiRet == CFG_ERR_SYSTEM_NOT_READY;
}

uint32_t CFG_SmoothChkResultProc(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult)
{
    CFG_SMOOTH_TRANS &stCheck = pstLocal->stHa.stSmoothCheck;
    if (!CFG_SmoothAutoCheckNeedRetryByRetCode(pstResult->uiRet)) {
        Note("smthChkFin", pstResult->uiRet);
        NoteSmooth("Auto smooth check finish (" + std::to_string(pstResult->uiRet) + ").");
        return CFG_SmoothRetryTimerStop(pstLocal, &stCheck);
    }
    if (!stCheck.uiAutoCheck)
        return CFG_OK;
    Note("smthChkBusy", pstResult->uiRet);
    NoteSmooth("Auto smooth check busys, will retry.");
    return TryLater(CFG_SMOOTH_AUTO_CHECK, CFG_SmoothChkResultProc, pstLocal);
}

uint32_t CFG_OfflineSmoothChkResultProc(CFG_LOCAL_DATA *, const CFG_SMOOTH_RESULT *)
{
    return CFG_OK; // the next round finds out
}

uint32_t CFG_SmoothResultProcWhenPromptPrimary(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult)
{
    return EndFullSmoothing(*pstResult, CFG_SmoothResultProcWhenPromptPrimary, "PromptSmthSucc", "PromptSmthFail",
                            pstLocal);
}

uint32_t CFG_SmoothResultProcWhenWarmRestart(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult)
{
    return EndFullSmoothing(*pstResult, CFG_SmoothResultProcWhenWarmRestart, "WarmSmthSucc", "WarmSmthFail", pstLocal);
}
