/*
 * Creates the control block for the comparison between the boards, hangs it on the component's
 * local data and takes it down again. CFG_MsVerifyInit has to succeed before code that uses
 * pstMsVerify without its own check may run; CFG_MsVerifyDeInit undoes it and does nothing when
 * there is no block. The result of a run can be cleared by itself, and the teardown goes through
 * the same routine.
 */
#include "ha/verification.h"

#include "frame/failure.h"
#include "frame/local_data.h"

namespace
{

void FreeTableList(CFG_MSVERIFY_CB &stCb)
{
    FreeBlock(stCb.pusTblId);
    stCb.pusTblId = nullptr;
    // The counters go back with the list, so that no index refers to a freed one.
    stCb.tblNum = stCb.tableIndex = stCb.recIndex = 0;
    stCb.uiDbId = CFG_DB_NONE;
}

CFG_BASE_TIMER Timer(uint32_t uiEvent, uint32_t uiMs, uint32_t uiLoop)
{
    return {.stPara = {.uiEvt = uiEvent}, .uiPeriod = uiMs, .uiLoop = uiLoop};
}

} // namespace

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
    constexpr uint32_t HEALING_RETRY_MS = 300000;
    auto *pstCb = NewBlock<CFG_MSVERIFY_CB>(pstLocal);
    if (!pstCb)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsVerifyCb");
    pstCb->ucSwitch = CFG_MSVERIFY_SWITCH_OFF; // until configuration wants it
    pstCb->enState = CFG_MS_VERIFY_STATE_INIT;
    pstCb->stAckTimer = Timer(CFG_TIMER_MSVERIFY_ACK, CFG_MSVERIFY_ACK_MS, CFG_TIMER_LOOP);
    pstCb->stAutoRetryTimer = Timer(CFG_TIMER_MSVERIFY_RETRY, CFG_MSVERIFY_RETRY_MS, CFG_TIMER_LOOP);
    pstCb->stRecoveryTimer = Timer(CFG_TIMER_MSRECOVERY_RETRY, HEALING_RETRY_MS, CFG_TIMER_ONCE);
    pstCb->uiCpuLimit = CFG_MSVERIFY_CPU_LIMIT;
    pstCb->uiMemLimit = CFG_MSVERIFY_MEMORY_LIMIT;
    pstCb->uiDbId = CFG_DB_NONE;
    PLT_ListInit(&pstCb->stFileList);
    // Set last, so a failed allocation leaves the local data as it was.
    pstLocal->pstMsVerify = pstCb;
    return CFG_OK;
}

void CFG_MsVerifyDeInit(CFG_LOCAL_DATA *pstLocal)
{
    // Holds the control block to the end of the function; pstLocal keeps pointing to it until the
    // timers are stopped and the request is freed.
    Block<CFG_MSVERIFY_CB> pstCb(pstLocal->pstMsVerify);
    if (!pstCb)
        return;
    pstCb->ucSwitch = CFG_MSVERIFY_SWITCH_OFF;
    for (CFG_BASE_TIMER *pstTimer : {&pstCb->stAckTimer, &pstCb->stAutoRetryTimer, &pstCb->stRecoveryTimer})
        CFG_StopTimer(pstTimer, pstLocal);
    CFG_MsVerify_FreeResult(pstCb.get());
    FreeTableList(*pstCb);
    DLL_FreeAll(&pstCb->stFileList, nullptr);
    if (pstCb->pstReqMsg)
        CFG_FreeCommMsg(pstCb->pstReqMsg, pstLocal);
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
    // Cleared so that a second call finds no stale pointer.
    pstCb->pusFailTblId = nullptr;
}
