#include "file/startup/delete_startup.h"

#include "file/configuration_file.h"
#include "file/operation/operation_run.h"
#include "file/startup/startup_action.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/auto_save_timer.h"
#include "platform/system/startup.h"

namespace
{

constexpr uint32_t WAIT_MS = 3600000;

#pragma pack(push, 1)
struct SaveTime {
    uint16_t usYear; // host order here
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucDeciSecond;
    char cSign;
    uint8_t ucHours, ucMinutes;
};
struct SaveZone {
    char szZone[33], szSummerTime[33], szTime[36];
};
#pragma pack(pop)
static_assert(sizeof(SaveTime) == sizeof(CFG_QV_SAVE_TIME::aucTime));
static_assert(sizeof(SaveZone) == sizeof(CFG_QV_SAVE_TIME::acZone));

// A fetched file has become, or has failed to become, the next startup file.
uint32_t ToActive(void *pvQvcm, void *pvRet, void *pvLocal)
{
    const auto *pstQvcm = static_cast<const CFG_QVCM_CB *>(pvQvcm);
    return pstQvcm->stEntry.Type == CFG_QVCM_NET2STARTUP
               ? CFG_AutoSaveForbidTimerStartForNet2Startup(pstQvcm->uiLrID, pstQvcm->uiVrID,
                                                            *static_cast<const uint32_t *>(pvRet),
                                                            static_cast<CFG_LOCAL_DATA *>(pvLocal))
               : CFG_OK;
}

// The station has taken the operation back, and with it what was held back for its sake.
uint32_t FromActive(void *pvQvcm, void *pvRet, void *pvLocal)
{
    const auto *pstQvcm = static_cast<const CFG_QVCM_CB *>(pvQvcm);
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(pvLocal);
    const uint32_t uiType = pstQvcm->stEntry.Type;
    if (!CFG_AutoSaveForbidNeedEnable(uiType, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstQvcm->uiLrID, pstQvcm->uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (*static_cast<const uint32_t *>(pvRet) ||
        pstAutoSave->stForbidTimer.stPara.uiEvt != CFG_QVOPT_GetTimeOutEvtByOpType(uiType))
        return CFG_OK;
    return Report(CFG_AutoSaveForbidTimerDestroy(pstAutoSave, pstLocal), "ForbidTimerDestroy");
}

uint32_t StartDeletion(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CreateDelStartupMidTmr(pstContext, pstLocal))
        return Fail(uiRet, "CreateDelStartup");
    return Report(CFG_DeleteStartupSubTransStart(pstContext, uiVrID, pstLocal), "DeleteStartup");
}

// Queues the request, which is answered when the files are gone.
uint32_t QueueDeletion(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    const uint32_t uiRet = StartDeletion(pstContext, uiVrID, pstLocal);
    if (uiRet)
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

} // namespace

// ---- Deleting the startup files ------------------------------------------------------------------

uint32_t CFG_OnActionDeleteStartupFilesProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal,
                                            DMS_MSG **ppstRsp)
{
    CFG_DEBUG("CFG receive Delete startup msg!!!");
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteStartup");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    if (!CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal) || !CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (uint32_t uiRet = CFG_AutoSaveForbidPrepare(uiLrID, uiVrID, CFG_QVCM_DELETE_STARTUP, pstLocal))
        return uiRet;
    if (uint32_t uiRet = QueueDeletion(pstReq, uiLrID, uiVrID, pstLocal)) {
        CFG_AutoSaveForbidCancle(uiLrID, uiVrID, CFG_QVCM_DELETE_STARTUP, pstLocal);
        return uiRet;
    }
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;
    return CFG_OK;
}

uint32_t CFG_CreateDelStartupMidTmr(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_DEL_STARTUP_TIMER> timer(NewBlock<CFG_DEL_STARTUP_TIMER>(pstLocal));
    if (!timer)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    timer->pstContext = pstContext;
    timer->stTimer.stPara.uiEvt = CFG_TIMER_DELSTARTUP_MIDRSP;
    timer->stTimer.stPara.ullOwner = TimerOwnerOf(timer.get());
    if (uint32_t uiRet = CFG_RelTimerStart(&timer->stTimer.hTimer, pstLocal->CompHandle, CFG_DEL_STARTUP_MID_RSP_MS,
                                           &timer->stTimer.stPara, 0, 0, CFG_TIMER_LOOP, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    pstContext->pUserData = timer.release();
    pstContext->pfnDestroy = CFG_StopDelStartMidRspTmr;
    return CFG_OK;
}

void CFG_StopDelStartMidRspTmr(void *pvTimer, CFG_LOCAL_DATA *pstLocal)
{
    const Block<CFG_DEL_STARTUP_TIMER> timer(static_cast<CFG_DEL_STARTUP_TIMER *>(pvTimer));
    if (!timer)
        return;
    CFG_DEBUG("CFG_StopDelStartMidRspTmr will stop a timer");
    CFG_RelTimerStop(&timer->stTimer.hTimer, &timer->stTimer.stPara, pstLocal);
    CFG_DEBUG("Stop save mid rsp timer.");
}

uint32_t CFG_DelStartupTimeoutMidRsp(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_WAIT_MSG_BUF *pstContext =
        pstPara && pstPara->ullOwner ? TimerOwner<CFG_DEL_STARTUP_TIMER>(pstPara)->pstContext : nullptr;
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelStartupMidRsp");
    const Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    if (!request)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateOneMsgEx");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(request.get(), &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionMidRspMsg(request.get(), pstAtom, CFG_OK, pstLocal, &pstRsp)) {
        DMS_MsgFree(pstRsp);
        return Fail(uiRet, "CreateOneMsgEx");
    }
    const uint32_t uiRet =
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(request.get()), pstRsp, pstLocal), "SendAppcfgi");
    CFG_DEBUG("\r\n CFG_DelStartupTimeoutMidRsp retCode %#x ", uiRet);
    return CFG_OK;
}

// ---- Holding automatic saves back ------------------------------------------------------------------

bool CFG_NeedProtectNextStartup(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_POLICY_REC &stPolicy = pstLocal->stPolicy;
    if (uiOperType == CFG_QVCM_NET2STARTUP)
        return stPolicy.usNetStartupMinutes && stPolicy.usNetStartupCount;
    return uiOperType == CFG_QVCM_DELETE_STARTUP && stPolicy.usDelStartupMinutes && stPolicy.usDelStartupCount;
}

bool CFG_AutoSaveForbidNeedEnable(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    const bool bNeeded = CFG_NeedProtectNextStartup(uiOperType, pstLocal);
    CFG_DEBUG("[CFG_BAKRCOV] auto-save forbid timer need enable %u  \r\n", bNeeded);
    return bNeeded;
}

uint32_t CFG_AutoSaveForbidPrepare(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutoSaveForbidNeedEnable(uiOperType, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (!pstAutoSave->bFinished || pstAutoSave->bWaitForbid)
        return Fail(CFG_ERR_SYSTEM_BUSY, "GetAutoSaveCB");
    pstAutoSave->bWaitForbid = 1;
    CFG_DEBUG("Prepare to forbid save, vs %u, op-type %u\r\n", uiVrID, uiOperType);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidCancle(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutoSaveForbidNeedEnable(uiOperType, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    pstAutoSave->bWaitForbid = 0;
    CFG_DEBUG("Cancle to forbid save, vs %u, op-type %u\r\n", uiVrID, uiOperType);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidTimerStartForNet2Startup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutoSaveForbidNeedEnable(CFG_QVCM_NET2STARTUP, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    pstAutoSave->bWaitForbid = 0;
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiNextRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal))
        return Fail(uiNextRet, "GetNextStartup");
    if (!*szNext)
        return CFG_OK;
    uint32_t uiCrc = 0;
    if (uint32_t uiCrcRet = CFG_CalculateCfgFileCRCCode(uiLrID, uiVrID, szNext, &uiCrc, pstLocal))
        return uiCrcRet;
    // Another file may have been chosen meanwhile.
    if (uiRet || uiCrc != pstAutoSave->uiFileCrc)
        return CFG_OK;
    return Report(CFG_AutoSaveForbidTimerStart(pstAutoSave, CFG_TIMER_FORBID_NET2STARTUP,
                                               pstLocal->stPolicy.usNetStartupMinutes,
                                               pstLocal->stPolicy.usNetStartupCount, CFG_TIMER_LOOP, pstLocal),
                  "AutoSaveForbid");
}

uint32_t CFG_QVOPT_GetTimeOutEvtByOpType(uint32_t uiOperType)
{
    switch (uiOperType) {
    case CFG_QVCM_NET2STARTUP:
        return CFG_TIMER_FORBID_NET2STARTUP;
    case CFG_QVCM_DELETE_STARTUP:
        return CFG_TIMER_FORBID_DELSTARTUP;
    default:
        return 0;
    }
}

uint32_t CFG_SetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    pstAutoSave->bForbid = uiFlag;
    return CFG_OK;
}

uint32_t CFG_GetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (pstAutoSave)
        return pstAutoSave->bForbid;
    Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    return 0;
}

// ---- Changes of the row status ---------------------------------------------------------------------

uint32_t CFG_QVOPT_Net2StartupEndUndefine2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndNotInService2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndNotReady2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndActive2Undefine(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return FromActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndActive2NotInService(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return FromActive(pvQvcm, pvArg, pvLocal);
}

// From, to.
const CFG_FSM_ROW g_astQvCfgOptNet2StartupEndFsm[17] = {
    {0, 0, nullptr},
    {0, 1, CFG_QVOPT_Net2StartupEndUndefine2Active},
    {0, 2, nullptr},
    {0, 3, nullptr},
    {1, 0, CFG_QVOPT_Net2StartupEndActive2Undefine},
    {1, 1, nullptr},
    {1, 2, CFG_QVOPT_Net2StartupEndActive2NotInService},
    {1, 3, nullptr},
    {2, 0, nullptr},
    {2, 1, CFG_QVOPT_Net2StartupEndNotInService2Active},
    {2, 2, nullptr},
    {2, 3, nullptr},
    {3, 0, nullptr},
    {3, 1, CFG_QVOPT_Net2StartupEndNotReady2Active},
    {3, 2, nullptr},
    {3, 3, nullptr},
    {CFG_FSM_END, 0, nullptr},
};

// ---- When the last save was ------------------------------------------------------------------------

uint32_t CFG_SetQvCfgSaveTime(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal || uiSlot >= std::size(pstAutoSave->astSaveTime))
        return Fail(CFG_ERR_PARA_NULLPTR, "SetSaveTime");
    CFG_LOCAL_TIME stNow{};
    if (uint32_t uiRet = CFG_GetLocalTimeNow(&stNow))
        return Fail(uiRet, "GetLocalTimeNow");
    SaveZone stZone{};
    if (uint32_t uiRet = QEB_TzNameGet(stZone.szZone, sizeof(stZone.szZone)))
        return Fail(uiRet, "TzNameGet");
    if (uint32_t uiRet = QEB_DstNameGet(stZone.szSummerTime, sizeof(stZone.szSummerTime)))
        return Fail(uiRet, "DstNameGet");
    if (uint32_t uiRet = CFG_FormatSystime(&stNow.stTime, stZone.szTime, pstLocal))
        return Fail(uiRet, "FormatSystime");
    const QEB_SYSTIME &st = stNow.stTime;
    const SaveTime stTime{st.usYear,   st.ucMonth, st.ucDay,    st.ucHour,     st.ucMinute,
                          st.ucSecond, 0,          stNow.cSign, stNow.ucHours, stNow.ucMinutes};
    memcpy(pstAutoSave->astSaveTime[uiSlot].aucTime, &stTime, sizeof(stTime));
    CFG_SetZoneName(pstAutoSave, uiSlot, reinterpret_cast<const char *>(&stZone), pstLocal);
    return CFG_OK;
}
