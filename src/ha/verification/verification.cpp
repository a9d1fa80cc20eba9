#include "ha/verification/verification.h"

#include "debug/registration.h"
#include "debug/trace/verification_trace.h"
#include "file/local_backup/backup_check.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/table_order.h"
#include "ha/smoothing/smoothing_timer.h"
#include "ha/verification/self_healing.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"

namespace
{

constexpr uint32_t AUTO_RETRIES = 2;

uint32_t Stop(CFG_MSVERIFY_CB &stCb, uint32_t uiCode)
{
    stCb.uiInfocode = uiCode;
    return CFG_ERR_BASE;
}

void Trace(uint32_t uiState, uint32_t uiEvent, uint32_t uiResult, const CFG_MSVERIFY_CB &stCb)
{
    CFG_MSVERIFY_TRACE stTrace{
        .uiState = uiState, .uiEvent = uiEvent, .uiResult = uiResult, .uiNewState = stCb.enState};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_MSVERIFY, &stTrace, 0, 0);
}

void DropRequest(CFG_MSVERIFY_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    if (stCb.pstReqMsg)
        CFG_FreeCommMsg(stCb.pstReqMsg, pstLocal);
    stCb.pstReqMsg = nullptr;
}

uint32_t FillAnswer(DMS_MSG *pstRsp, const CMF_ATOM *pstAtom, uint32_t uiPhase, uint32_t uiCode)
{
    uint16_t usOpCode = 0, usSeq = 0;
    if (uiPhase != CFG_MSGTRANS_TYPE_TER_RSP)
        return CMF_AddInfoItem(pstRsp, uiCode);
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return uiRet;
    if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq))
        return uiRet;
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstRsp, usOpCode, uiCode, usSeq))
        return uiRet;
    return uiCode ? CMF_AddInfoItemEx(pstRsp, uiCode, CFG_INFOITEM_KIND) : CFG_OK;
}

// Starts or stops, and says so.
uint32_t Run(uint32_t (*pfn)(CFG_BASE_TIMER *, CFG_LOCAL_DATA *), CFG_BASE_TIMER &stTimer, const char *szDone,
             CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = pfn(&stTimer, pstLocal))
        return Fail(uiRet, "MsVerifyTimer");
    CFG_DEBUG("%s", szDone);
    return CFG_OK;
}

CFG_BASE_TIMER Timer(uint32_t uiEvent, uint32_t uiMs, uint32_t uiLoop)
{
    return {.stPara = {.uiEvt = uiEvent}, .uiPeriod = uiMs, .uiLoop = uiLoop};
}

} // namespace

const CFG_FSM_TRIGGER_ROW<CFG_MSVERIFY_FSM_FN> g_astMsVerifyFsm[23] = {
    {CFG_MS_VERIFY_STATE_INIT, MS_VERIFY_EVT_MANUAL, CFG_MsVerifyFsmEvtProc_StartMasterVerify,
     CFG_MS_VERIFY_STATE_MASTER, CFG_MsVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_INIT, MS_VERIFY_EVT_AUTO, CFG_MsVerifyFsmEvtProc_StartMasterVerify, CFG_MS_VERIFY_STATE_MASTER,
     CFG_MsVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_INIT, MS_VERIFY_EVT_AUTO_FILE, CFG_MsVerifyFsmEvtProc_StartStartupFileVerify,
     CFG_MS_VERIFY_STATE_STARTUP, CFG_MsStartupVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_INIT, MS_VERIFY_EVT_MANUAL_FILE, CFG_MsVerifyFsmEvtProc_StartStartupFileVerify,
     CFG_MS_VERIFY_STATE_STARTUP, CFG_MsStartupVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_MASTER, MS_VERIFY_EVT_RCV_ACK, CFG_MsVerifyFsmEvtProc_AckDBProc, CFG_MS_VERIFY_STATE_MASTER,
     CFG_MsVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_MASTER, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_StartRdbVerify,
     CFG_MS_VERIFY_STATE_RDB, CFG_MsVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_MASTER, MS_VERIFY_EVT_ACK_TIMEOUT, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_MASTER, MS_VERIFY_EVT_INTERUPT, CFG_MsVerifyFsmEvtProc_FinishVerify, CFG_MS_VERIFY_STATE_INIT,
     CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_RDB, MS_VERIFY_EVT_RCV_ACK, CFG_MsVerifyFsmEvtProc_AckDBProc, CFG_MS_VERIFY_STATE_RDB,
     CFG_MsVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_RDB, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_StartStartupFileVerify,
     CFG_MS_VERIFY_STATE_STARTUP, CFG_MsStartupVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_RDB, MS_VERIFY_EVT_ACK_TIMEOUT, CFG_MsVerifyFsmEvtProc_FinishVerify, CFG_MS_VERIFY_STATE_INIT,
     CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_RDB, MS_VERIFY_EVT_INTERUPT, CFG_MsVerifyFsmEvtProc_FinishVerify, CFG_MS_VERIFY_STATE_INIT,
     CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_STARTUP, MS_VERIFY_EVT_RCV_ACK, CFG_MsVerifyFsmEvtProc_AckStartupFileProc,
     CFG_MS_VERIFY_STATE_STARTUP, CFG_MsStartupVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_STARTUP, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_StartIncrementFileVerify,
     CFG_MS_VERIFY_STATE_INCREMENT, CFG_MsIncrementVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_STARTUP, MS_VERIFY_EVT_ACK_TIMEOUT, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_STARTUP, MS_VERIFY_EVT_INTERUPT, CFG_MsVerifyFsmEvtProc_FinishVerify, CFG_MS_VERIFY_STATE_INIT,
     CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_INCREMENT, MS_VERIFY_EVT_RCV_ACK, CFG_MsVerifyFsmEvtProc_AckIncrementFileProc,
     CFG_MS_VERIFY_STATE_INCREMENT, CFG_MsIncrementVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_INCREMENT, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_StartCheckPointFileVerify,
     CFG_MS_VERIFY_STATE_CKPFILE, CFG_MsCheckPointVerifyFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_INCREMENT, MS_VERIFY_EVT_ACK_TIMEOUT, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_INCREMENT, MS_VERIFY_EVT_INTERUPT, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_CKPFILE, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_StartSelfHealing,
     CFG_MS_VERIFY_STATE_RECOVERY, CFG_MsVerifySelfHealingFsmTrigger_CheckProc},
    {CFG_MS_VERIFY_STATE_RECOVERY, MS_VERIFY_EVT_CUR_FINISH, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
    {CFG_MS_VERIFY_STATE_RECOVERY, MS_VERIFY_EVT_INTERUPT, CFG_MsVerifyFsmEvtProc_FinishVerify,
     CFG_MS_VERIFY_STATE_INIT, CFG_MsVerifyFsmTrigger_CheckReTry},
};
const CFG_NAME_VALUE g_astCfgMsVerifyFsmStatusName[7] = {
    {"CFG_MS_VERIFY_STATE_INIT", CFG_MS_VERIFY_STATE_INIT},
    {"CFG_MS_VERIFY_STATE_MASTER", CFG_MS_VERIFY_STATE_MASTER},
    {"CFG_MS_VERIFY_STATE_RDB", CFG_MS_VERIFY_STATE_RDB},
    {"CFG_MS_VERIFY_STATE_STARTUP", CFG_MS_VERIFY_STATE_STARTUP},
    {"CFG_MS_VERIFY_STATE_INCREMENT", CFG_MS_VERIFY_STATE_INCREMENT},
    {"CFG_MS_VERIFY_STATE_CKPFILE", CFG_MS_VERIFY_STATE_CKPFILE},
    {"CFG_MS_VERIFY_STATE_RECOVERY", CFG_MS_VERIFY_STATE_RECOVERY},
};
const CFG_NAME_VALUE g_astCfgMsVerifyFsmEvtName[7] = {
    {"MS_VERIFY_EVT_MANUAL", MS_VERIFY_EVT_MANUAL},           {"MS_VERIFY_EVT_AUTO", MS_VERIFY_EVT_AUTO},
    {"MS_VERIFY_EVT_MANUAL_FILE", MS_VERIFY_EVT_MANUAL_FILE}, {"MS_VERIFY_EVT_RCV_ACK", MS_VERIFY_EVT_RCV_ACK},
    {"MS_VERIFY_EVT_ACK_TIMEOUT", MS_VERIFY_EVT_ACK_TIMEOUT}, {"MS_VERIFY_EVT_INTERUPT", MS_VERIFY_EVT_INTERUPT},
    {"MS_VERIFY_EVT_CUR_FINISH", MS_VERIFY_EVT_CUR_FINISH},
};
const CFG_VALUE_TEXT g_astCfgMsVerifyDescrMap[6] = {
    {CFG_MSVERIFY_MASTER_TABLE, "MASTER_TABLE"},
    {CFG_MSVERIFY_MASTER_RECORD, "MASTER_RECORD"},
    {CFG_MSVERIFY_RDB_TABLE, "RDB_TABLE"},
    {CFG_MSVERIFY_RDB_RECORD, "RDB_RECORD"},
    {CFG_MSVERIFY_STARTUP_DIFF, "STARTUP_INCONSISTENT"},
    {CFG_MSVERIFY_INCREMENT_DIFF, "INCREMENT_INCONSISTENT"},
};

uint32_t CFG_MsVerifyInit(CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCb = NewBlock<CFG_MSVERIFY_CB>(pstLocal);
    if (!pstCb)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsVerifyCb");
    pstCb->ucSwitch = CFG_MSVERIFY_SWITCH_OFF; // until configuration wants it
    pstCb->enState = CFG_MS_VERIFY_STATE_INIT;
    pstCb->stAckTimer = Timer(CFG_TIMER_MSVERIFY_ACK, CFG_MSVERIFY_ACK_MS, CFG_TIMER_LOOP);
    pstCb->stAutoRetryTimer = Timer(CFG_TIMER_MSVERIFY_RETRY, CFG_MSVERIFY_RETRY_MS, CFG_TIMER_LOOP);
    pstCb->stRecoveryTimer = Timer(CFG_TIMER_MSRECOVERY_RETRY, CFG_HEAL_RETRY_MS, CFG_TIMER_ONCE);
    pstCb->uiCpuLimit = CFG_MSVERIFY_CPU_LIMIT;
    pstCb->uiMemLimit = CFG_MSVERIFY_MEMORY_LIMIT;
    pstCb->uiDbId = CFG_DB_NONE;
    PLT_ListInit(&pstCb->stFileList);
    pstLocal->pstMsVerify = pstCb;
    return CFG_OK;
}

void CFG_MsVerifyDeInit(CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_MSVERIFY_CB> pstCb(pstLocal->pstMsVerify);
    if (!pstCb)
        return;
    pstCb->ucSwitch = CFG_MSVERIFY_SWITCH_OFF;
    for (CFG_BASE_TIMER *pstTimer : {&pstCb->stAckTimer, &pstCb->stAutoRetryTimer, &pstCb->stRecoveryTimer})
        CFG_StopTimer(pstTimer, pstLocal);
    CFG_MsVerify_FreeResult(pstCb.get());
    CFG_MsVerify_FreeTblIdBuf(pstCb.get());
    CFG_MsVerify_FreeFileList(pstCb.get());
    DropRequest(*pstCb, pstLocal);
    pstLocal->pstMsVerify = nullptr;
}

void CFG_MsVerifyResultFree(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->pstMsVerify)
        CFG_MsVerify_FreeResult(pstLocal->pstMsVerify);
}

void CFG_MsVerify_FreeResult(CFG_MSVERIFY_CB *pstCb)
{
    pstCb->dbFlag = 0;
    pstCb->uiDbResult = CFG_MSVERIFY_OK;
    pstCb->failTblNum = 0;
    FreeBlock(pstCb->pusFailTblId);
    pstCb->pusFailTblId = nullptr;
}

// ---- The machine

uint32_t CFG_MsVerify(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, DMS_MSG *pstMsg)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (!IsActiveBoard(pstLocal))
        return CFG_ERR_COMPMSG_INVALID;
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    if (!pstCb) {
        CFG_DEBUG("[MSVERIFY]Invalid local data");
        return CFG_ERR_BASE;
    }
    if (uiEvent <= MS_VERIFY_EVT_MANUAL_FILE && CFG_IsMsVerifyTransProcessing(pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Is processing, return[%u]", 6);
        return CFG_ERR_EXISIT_ANOTHER_OPERATION;
    }
    uint32_t uiRet = CFG_OK;
    switch (uiEvent) {
    case MS_VERIFY_EVT_MANUAL:
    case MS_VERIFY_EVT_MANUAL_FILE:
        pstCb->uiInfocode = CFG_MSVERIFY_OK;
        pstCb->uiVerifyType = CFG_MSVERIFY_MANUAL;
        CFG_MsVerify_BakMsg(pstCb, pstMsg, pstLocal);
        break;
    case MS_VERIFY_EVT_AUTO:
    case MS_VERIFY_EVT_AUTO_FILE:
        if (CFG_IsMsVerifyTransProcessing(pstLocal))
            return CFG_OK; // files alone are part of what runs
        pstCb->uiInfocode = CFG_MSVERIFY_OK;
        pstCb->uiVerifyType = CFG_MSVERIFY_AUTOMATIC;
        break;
    case MS_VERIFY_EVT_ACK_TIMEOUT:
        pstCb->uiInfocode = CFG_MSVERIFY_FAILED;
        break;
    case MS_VERIFY_EVT_INTERUPT:
        uiRet = CFG_MsVerify_ProcInterupt(pstLocal, pstCb, pstMsg);
        return uiRet == CFG_ERR_NOT_RUN_COMP_FSM_ACTION ? CFG_OK : uiRet;
    }
    uiRet = CFG_MsVerifyFsmRun(pstLocal, uiEvent, pstCb, nullptr);
    return uiRet == CFG_ERR_NOT_RUN_COMP_FSM_ACTION ? CFG_OK : uiRet;
}

uint32_t CFG_MsVerify_ProcInterupt(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, DMS_MSG *pstMsg)
{
    if (pstMsg) {
        if (pstCb->pstReqMsg && CMF_GetSessionID(pstMsg) != CMF_GetSessionID(pstCb->pstReqMsg))
            return CFG_OK;
        if (pstCb->pstReqMsg)
            CFG_DEBUG("[MSVERIFY]Ctrl+c interrupt");
    } else {
        if (pstCb->enState == CFG_MS_VERIFY_STATE_INIT)
            return CFG_OK;
        pstCb->uiInfocode = CFG_MSVERIFY_CHANGED;
        CFG_DEBUG("[MSVERIFY]Commit interrupt");
    }
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
}

uint32_t CFG_MsVerify_BakMsg(CFG_MSVERIFY_CB *pstCb, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    DropRequest(*pstCb, pstLocal);
    pstCb->pstReqMsg = pstMsg ? CFG_CopyCommMsg(pstMsg, pstLocal) : nullptr;
    if (pstCb->pstReqMsg)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]Copy common msg.");
    return CFG_ERR_COPY_MSG_FAILED;
}

uint32_t CFG_MsVerifyFsmRun(CFG_LOCAL_DATA *pstLocal, uint32_t uiEvent, CFG_MSVERIFY_CB *pstCb, void *pvArg)
{
    if (!pstCb)
        return CFG_ERR_PARA_NULLPTR;
    const uint32_t uiState = pstCb->enState;
    CFG_DEBUG("[MSVERIFY]fsm run curr-state:%d event:%d.", uiState, uiEvent);
    const auto *pstRow = FindTransition(g_astMsVerifyFsm, uiState, uiEvent);
    if (!pstRow) {
        CFG_DEBUG("[MSVERIFY]FsmNoFound, state[%u], event[%u].", uiState, uiEvent);
        Trace(uiState, uiEvent, CFG_ERR_NOT_RUN_COMP_FSM_ACTION, *pstCb);
        return CFG_ERR_NOT_RUN_COMP_FSM_ACTION;
    }
    if (pstRow->pfn) {
        const uint64_t ullBegun = PLT_NowMs();
        const uint32_t uiRet = pstRow->pfn(pstLocal, pstCb, pvArg);
        CFG_DEBUG("[MSVERIFY]fsm from %llu to %llu ms\n", static_cast<unsigned long long>(ullBegun),
                  static_cast<unsigned long long>(PLT_NowMs()));
        CFG_DEBUG("[MSVERIFY]fsm ret:0x%08x\n", uiRet);
        if (uiRet) {
            Trace(uiState, uiEvent, uiRet, *pstCb);
            return uiRet;
        }
    }
    pstCb->enState = pstRow->uiNewState;
    CFG_DEBUG("[MSVERIFY]move to state:%d\n", pstCb->enState);
    if (pstRow->pfnTrigger)
        pstRow->pfnTrigger(pstLocal, pstCb, pvArg);
    Trace(uiState, uiEvent, CFG_OK, *pstCb);
    return CFG_OK;
}

uint32_t CFG_MsVerifyFsmTrigger_CheckProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]Check proc, infocode:%u", pstCb->uiInfocode);
    if (StopsVerification(pstCb->uiInfocode)) {
        CFG_DEBUG("[MSVERIFY]check need interrupt, tblNum[%u], uiContinue[%u]", pstCb->tblNum, 0);
        return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
    }
    if (pstCb->tblNum) {
        CFG_DEBUG("[MSVERIFY]check ok, return");
        return CFG_OK;
    }
    uint32_t uiOnly = 0;
    CFG_GetCfgPolicyByType(&uiOnly, CFG_POLICY_VERIFY_DATABASES_ONLY, pstLocal);
    if (uiOnly && pstCb->enState >= CFG_MS_VERIFY_STATE_RDB) {
        CFG_DEBUG("[MSVERIFY]No need to check file");
        return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
    }
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
}

uint32_t CFG_MsVerifyFsmEvtProc_FinishVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]Verify finish, type:%u", pstCb->uiVerifyType);
    CFG_MsVerify_FreeTblIdBuf(pstCb);
    CFG_MsVerify_FreeFileList(pstCb);
    if (CFG_MsVerify_StopAckWaitTimer(pstLocal, pstCb))
        CFG_DEBUG("Stop ack wait timer not success in finish verify.");
    EndHealing(*pstCb, pstLocal);
    EndBackupCheck(pstLocal);
    CFG_MsVerify_FreshDBResult(pstCb);
    CFG_MsVerify_FreshFileResult(pstCb);
    pstCb->uiInfocode = pstCb->uiFlowId = pstCb->uiMsgSeq = 0;
    pstCb->uiIncreBeginPoint = pstCb->uiIncreEndPoint = 0;
    CFG_MsVerify_ManualVerifyFinalRsp(pstLocal, pstCb);
    pstCb->uiDbResult = pstCb->uiFileResult = CFG_MSVERIFY_OK;
    pstCb->bMasterDiff = pstCb->bRdbDiff = pstCb->bStartupDiff = 0;
    return CFG_OK;
}

uint32_t CFG_MsVerifyFsmTrigger_CheckReTry(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    if (pstCb->uiVerifyType != CFG_MSVERIFY_AUTOMATIC)
        return CFG_OK;
    if (pstCb->uiAutoRetryCnt > AUTO_RETRIES || CFG_IsIssuProcessing(pstLocal)) {
        pstCb->uiAutoRetryCnt = 0;
        return CFG_OK;
    }
    if (CFG_MsVerify_StartAutoRetryTimer(pstLocal, pstCb))
        CFG_DEBUG("Stop auto retry timer not success in check retry.");
    return CFG_OK;
}

// ---- The switch

uint32_t CFG_SetMsVerifySwitch(CFG_LOCAL_DATA *pstLocal, uint8_t ucSwitch)
{
    if (!pstLocal || !pstLocal->pstMsVerify) {
        CFG_DEBUG("[MSVERIFY]Invalid local data");
        return CFG_ERR_BASE;
    }
    pstLocal->pstMsVerify->ucSwitch = ucSwitch;
    if (ucSwitch == CFG_MSVERIFY_SWITCH_OFF && CFG_SmoothAutoDailyDetectTimerStop(pstLocal, CFG_SMOOTH_AUTO_CHECK))
        CFG_DEBUG("[MSVERIFY]Daily detect timer stop not success.");
    if (ucSwitch == CFG_MSVERIFY_SWITCH_ON && CFG_SmoothAutoDailyDetectTimerStart(pstLocal, CFG_SMOOTH_AUTO_CHECK))
        CFG_DEBUG("[MSVERIFY]Daily detect timer start not success.");
    return CFG_OK;
}

bool CFG_IsMsVerifySwitchOn(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->pstMsVerify && pstLocal->pstMsVerify->ucSwitch == CFG_MSVERIFY_SWITCH_ON;
}

bool CFG_IsMsVerifyTransProcessing(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->pstMsVerify && pstLocal->pstMsVerify->enState != CFG_MS_VERIFY_STATE_INIT;
}

// ---- Results

void CFG_MsVerify_FreshDBResult(CFG_MSVERIFY_CB *pstCb)
{
    constexpr uint8_t ADDED = 0, REPLACE = 1, FROZEN = 2;
    if (pstCb->dbFlag == REPLACE) { // nothing came: the old list is the run's before
        CFG_DEBUG("[MSVERIFY]Last result, dbFlag:%u, failTblNum:%u", pstCb->dbFlag, pstCb->failTblNum);
        if (pstCb->failTblNum && pstCb->uiInfocode) {
            CFG_DEBUG("[MSVERIFY]Invalid verify result, failTableNum[0x%x]", pstCb->failTblNum);
        } else {
            FreeBlock(pstCb->pusFailTblId);
            pstCb->pusFailTblId = nullptr;
            pstCb->failTblNum = 0;
        }
        pstCb->dbFlag = ADDED;
    }
    if (pstCb->uiInfocode <= CFG_MSVERIFY_DB_FINISHED && pstCb->dbFlag != FROZEN) {
        pstCb->uiDbResult = pstCb->uiInfocode;
        pstCb->dbFlag = FROZEN;
    }
}

void CFG_MsVerify_FreshFileResult(CFG_MSVERIFY_CB *pstCb)
{
    pstCb->uiFileResult = pstCb->uiInfocode;
}

// ---- May it go on?

uint32_t CFG_MsVerify_FlowIdCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (!pstCb->uiFlowId)
        pstCb->uiFlowId = pstLocal->uiConfigID;
    if (pstCb->uiFlowId == pstLocal->uiConfigID)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]FlowID:%u, ConfigID:%u.", pstCb->uiFlowId, pstLocal->uiConfigID);
    return Stop(*pstCb, CFG_MSVERIFY_CHANGED);
}

uint32_t CFG_MsVerify_ProcessCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (pstCb->ucSwitch != CFG_MSVERIFY_SWITCH_ON && pstCb->uiVerifyType == CFG_MSVERIFY_AUTOMATIC)
        return Stop(*pstCb, CFG_MSVERIFY_OFF);
    if (!CFG_IsBackupValid(pstLocal))
        return Stop(*pstCb, CFG_MSVERIFY_NO_STANDBY);
    if (CFG_IsIssuProcessing(pstLocal))
        return Stop(*pstCb, CFG_MSVERIFY_ISSU);
    return CFG_IsBatchBackupProcessing(pstLocal) ? Stop(*pstCb, CFG_MSVERIFY_BATCH) : CFG_OK;
}

uint32_t CFG_MsVerify_ResourceCheck(CFG_LOCAL_DATA *, CFG_MSVERIFY_CB *pstCb)
{
    if (CFG_IsCpuAboveLimit(pstCb->uiCpuLimit))
        return Stop(*pstCb, CFG_MSVERIFY_CPU);
    return CFG_IsMemAboveLimit(pstCb->uiMemLimit) ? CFG_OK : Stop(*pstCb, CFG_MSVERIFY_MEMORY);
}

uint32_t CFG_MsVerify_LockCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stDomain.stCfgLock.usExclusiveNum) {
            CFG_DEBUG("[MSVERIFY]locked");
            Stop(*pstCb, CFG_MSVERIFY_CHANGED);
            return 1;
        }
    return CFG_OK;
}

uint32_t CFG_MsVerify_IsSaveCheck(CFG_LOCAL_DATA *, CFG_MSVERIFY_CB *pstCb)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiSaving = 0;
    DEP_GetDoingSaveOpFlag(uiLrID, 0, &uiSaving);
    if (!uiSaving)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]save");
    Stop(*pstCb, CFG_MSVERIFY_SAVING);
    return 1;
}

uint32_t CFG_MsVerifyCommon_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    constexpr struct {
        uint32_t (*pfn)(CFG_LOCAL_DATA *, CFG_MSVERIFY_CB *);
        const char *szName;
    } CHECKS[] = {{CFG_MsVerify_FlowIdCheck, "FlowID"},
                  {CFG_MsVerify_ProcessCheck, "Process"},
                  {CFG_MsVerify_ResourceCheck, "Resource"}};
    for (const auto &stCheck : CHECKS)
        if (uint32_t uiRet = stCheck.pfn(pstLocal, pstCb)) {
            CFG_DEBUG("[MSVERIFY]%s check not pass, infocode[%u]", stCheck.szName, pstCb->uiInfocode);
            return uiRet;
        }
    return CFG_OK;
}

uint32_t CFG_MsVerifyDB_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (uint32_t uiRet = CFG_MsVerifyCommon_ConditionCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]Common check not pass, infocode[%u]", pstCb->uiInfocode);
        return uiRet;
    }
    const uint32_t uiRet = CFG_MsVerify_LockCheck(pstLocal, pstCb);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]lock check not pass, infocode[%u]", pstCb->uiInfocode);
    return uiRet;
}

uint32_t CFG_MsVerifyFile_ConditionCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (uint32_t uiRet = CFG_MsVerifyCommon_ConditionCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]FlowID check not pass, infocode[%u]", pstCb->uiInfocode);
        return uiRet;
    }
    if (uint32_t uiRet = CFG_MsVerify_IsSaveCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]save check not pass, infocode[%u]", pstCb->uiInfocode);
        return uiRet;
    }
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    const uint32_t uiRet = CFG_MsVerify_LockCheck(pstLocal, pstCb);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]lock check not pass, infocode[%u]", pstCb->uiInfocode);
    return uiRet;
}

bool CFG_IsBackupValid(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.HaState == CFG_HA_STATE_VALID;
}

bool CFG_IsBatchBackupProcessing(CFG_LOCAL_DATA *)
{
    return !CMF_IsSystemDataBatchBakEnd();
}

bool CFG_IsIssuProcessing(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->uiIssuState != 0;
}

bool CFG_IsMemAboveLimit(uint32_t uiLimitKb)
{
    uint32_t uiUsed = 0, uiTotal = 0;
    if (uint32_t uiRet = QEB_GetSlotMemUse(&uiUsed, &uiTotal)) {
        Fail(uiRet, "GetSlotMem");
        return true;
    }
    const uint32_t uiFree = uiTotal > uiUsed ? uiTotal - uiUsed : 0;
    CFG_DEBUG("[MSVERIFY]Current Memory is %u KB ", uiFree);
    return uiFree >= uiLimitKb;
}

// ---- The operator hears of it

uint32_t CFG_MsVerify_SendRspMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiPhase, uint32_t uiCode)
{
    const DMS_MSG *pstReq = pstCb->pstReqMsg;
    if (!pstReq)
        return CFG_OK;
    DMS_MSG *pstNew = nullptr;
    CMF_ATOM *pstAtom = nullptr;
    uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), static_cast<uint8_t>(uiPhase), &pstNew);
    Msg rsp(pstNew);
    if (!uiRet)
        uiRet = CMF_GetNextAtom(pstReq, &pstAtom);
    if (!uiRet)
        uiRet = FillAnswer(rsp.get(), pstAtom, uiPhase, uiCode);
    if (uiRet) {
        CFG_DEBUG("[MSVERIFY]finish action mid rsp.");
        return Fail(uiRet, "MsVerifyRsp");
    }
    if ((uiRet = CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), rsp.release(), pstLocal)))
        CFG_DEBUG("[MSVERIFY]Send appcfgi msg.");
    CFG_DEBUG("[MSVERIFY]finish action rsp uiRet = 0x%x\r\n.", uiRet);
    return uiRet;
}

uint32_t CFG_MsVerify_ManualVerifyMidRsp(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiCode)
{
    if (pstCb->uiVerifyType != CFG_MSVERIFY_MANUAL)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]Pepare send mid response[%u].", uiCode);
    return CFG_MsVerify_SendRspMsg(pstLocal, pstCb, CFG_MSGTRANS_TYPE_MID_RSP, uiCode);
}

uint32_t CFG_MsVerify_ManualVerifyFinalRsp(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (pstCb->uiVerifyType != CFG_MSVERIFY_MANUAL)
        return CFG_OK;
    const uint32_t uiDb = pstCb->uiDbResult, uiFile = pstCb->uiFileResult;
    CFG_DEBUG("[MSVERIFY]Pepare send final response[%u, %u].", uiDb, uiFile);
    uint32_t uiCode = uiFile;
    if (uiDb == uiFile || !uiFile)
        uiCode = uiDb;
    else if (uiDb && uiFile >= CFG_MSVERIFY_MASTER_TABLE && uiFile <= CFG_MSVERIFY_BOTH_DIFF)
        uiCode = CFG_MSVERIFY_BOTH_DIFF;
    const uint32_t uiRet = CFG_MsVerify_SendRspMsg(pstLocal, pstCb, CFG_MSGTRANS_TYPE_TER_RSP, uiCode);
    DropRequest(*pstCb, pstLocal);
    return uiRet;
}

uint32_t CFG_MSVerify_SendMidRspMsgBeforeSelfHealing(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    const uint32_t uiDb = pstCb->uiDbResult, uiFile = pstCb->uiFileResult;
    uint32_t uiCode = CFG_MSVERIFY_BOTH_DIFF;
    if (uiDb == uiFile || !uiFile)
        uiCode = uiDb;
    else if (StopsVerification(uiFile) || !uiDb)
        uiCode = uiFile;
    return CFG_MsVerify_ManualVerifyMidRsp(pstLocal, pstCb, uiCode);
}

// ---- Timers

uint32_t CFG_MsVerify_StartAckWaitTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    return Run(CFG_StartTimer, pstCb->stAckTimer, "[MSVERIFY]Start ack wait timer ok", pstLocal);
}

uint32_t CFG_MsVerify_StopAckWaitTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    return Run(CFG_StopTimer, pstCb->stAckTimer, "[MSVERIFY]Stop ack wait timer ok", pstLocal);
}

uint32_t CFG_MsVerify_StartAutoRetryTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    return Run(CFG_StartTimer, pstCb->stAutoRetryTimer, "[MSVERIFY]Start auto retry timer ok.", pstLocal);
}

uint32_t CFG_MsVerify_StopAutoRetryTimer(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    return Run(CFG_StopTimer, pstCb->stAutoRetryTimer, "[MSVERIFY]Stop auto retry timer ok.", pstLocal);
}

uint32_t CFG_ProcMsVerifyAckTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_MsVerify(pstLocal, MS_VERIFY_EVT_ACK_TIMEOUT, nullptr);
}

uint32_t CFG_ProcMsVerifyRetryTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_GetPeerByteOrder(pstLocal), "PeerByteOrder");
    return CFG_MsVerify(pstLocal,
                        pstLocal->uiPeerByteOrder == CFG_PEER_ORDER_SAME ? MS_VERIFY_EVT_AUTO : MS_VERIFY_EVT_AUTO_FILE,
                        nullptr);
}
