#include "frame/entry/destruct.h"

#include <utility>

#include "checkpoint/control_block.h"
#include "commit/edit/edit_flow.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/health_record.h"
#include "debug/display/queue_display.h"
#include "debug/log_id.h"
#include "debug/query/database_query.h"
#include "debug/registration.h"
#include "debug/trace/inner_config_brief.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/packet_trace.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/local_backup/backup_check.h"
#include "frame/entry/housekeeping.h"
#include "frame/entry/long_tick.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/connection.h"
#include "frame/peer/cpu_limit.h"
#include "frame/peer/os_node.h"
#include "frame/queue/app_context.h"
#include "frame/queue/resend_queue.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/open_request.h"
#include "ha/partner.h"
#include "ha/role/batch_end.h"
#include "ha/smoothing/smoothing.h"
#include "ha/smoothing/specific_sync.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification.h"
#include "platform/log/mass_log.h"
#include "platform/model/white_list.h"
#include "query/application/slot_persistence.h"
#include "query/difference_sync.h"
#include "rdm/environment.h"
#include "restore/board_state.h"
#include "restore/database/own_database.h"
#include "restore/domain.h"
#include "restore/driver.h"
#include "session/candidate.h"
#include "session/lock/cmf_lock.h"

namespace
{

void ReleaseDatabases(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteDepositoryDB(pstLocal);
    CFG_DropAllRDB(pstLocal);
    CFG_DropMasterDB(pstLocal);
    CFG_DestroyCfgDB(pstLocal);
    for (const char *szOwn : {CFG_FAST_BASEINFO_DB_NAME, CFG_BASEINFO_DB_NAME, CFG_SPECIFIC_SYNC_DB_NAME})
        CMF_TPC_DropDB(szOwn, 1);
    CFG_DropAppByteOrderTbl(pstLocal);
}

void ReleaseVsHandles(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteAllVsRollbackHandle(pstLocal);
    CFG_DeleteAllVsClearPartHandle(pstLocal);
    CFG_DeleteAllVsTestrunHandle(pstLocal);
    CFG_DeleteAllVsCkpCb(pstLocal);
    CFG_DeleteAllVsSaveCkpCb(pstLocal);
    FreeVsHandles(pstLocal);
    CMF_DBDiff_Destroy(0);
}

void ReleaseTimers(CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopConfigChgTrapTimer(pstLocal);
    CFG_StopBatchBakTimer(pstLocal);
    FreeSessionHolds(pstLocal);
    CFG_DestoryPerModule(pstLocal);
    CFG_TrngDestroy(pstLocal);
    MIM_LIB_IdxDestruct();
    CMF_LOCATION_Destruct(pstLocal);
    CFG_CompDestructTimerStop(pstLocal);
    CFG_StopDelCrapCkpTimer(pstLocal);
    CFG_StopAppdbPersistTimer(pstLocal);
    CFG_ClearSlotLocTab(pstLocal);
}

void ReleaseTraces(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CpuLimitDestroy(pstLocal);
    CFG_AccessOperCpuLimitDestroy(pstLocal);
    CFG_FreePkgTrcCB(pstLocal);
    for (CFG_PKT_TRC_NODE &stNode : ListOf<CFG_PKT_TRC_NODE>(pstLocal->stPktTraceList))
        CFG_DeletePktTrcNode(&pstLocal->stPktTraceList, stNode.uiHandle, &stNode, pstLocal);
    CFG_Log_InnerCfgTrace(pstLocal); // what the start has gathered and nothing has flushed since
    CFG_DBG_UnRegisteDebugInfo(pstLocal);
    CFG_PADS_UnRegisterPadsInfo(pstLocal);
    CFG_SymbolUnRegist();
}

void ReleaseSyncObjects(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SYC_OBJ_CB *&pstSync = pstLocal->stBackup.pstSycObj;
    if (!pstSync)
        return;
    DLL_FreeAll(&pstSync->stObjList, [](DLL_NODE *pstNode) {
        FreeBlock(reinterpret_cast<CFG_SYC_OBJ_NODE *>(pstNode)->pucData);
        FreeBlock(pstNode);
    });
    FreeBlock(pstSync);
    pstSync = nullptr;
}

// Sessions that are still open leave their edits behind.
void EndEdits(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNext = 0;
    while (CFG_SESSION_CB *pstSession = uiNext <= UINT16_MAX ? DEP_GetMinSessionByCond(uint16_t(uiNext)) : nullptr) {
        CfgWFlowDestory(pstLocal, pstSession->apWorkFlow, std::size(pstSession->apWorkFlow), pstSession->usSsnId);
        uiNext = pstSession->usSsnId + 1u;
    }
}

} // namespace

uint32_t CFG_CompDestruct(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || g_pstCfgThis != pstLocal) // a construction that failed has released everything
        return CFG_OK;
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_DESTRUCT, CFG_OK);
    ReleaseComponent(pstLocal);
    return CFG_OK;
}

void ReleaseComponent(CFG_LOCAL_DATA *pstLocal)
{
    EndEdits(pstLocal);
    FreeAppTransactions(pstLocal);
    CFG_ECMSLT_UnInit(pstLocal);
    ReleaseVsHandles(pstLocal); // while the depository still knows the virtual systems
    ReleaseDatabases(pstLocal);
    CfgWFlowTmpltDestory(pstLocal);
    CFG_FreeBackupCB(&pstLocal->stBackupCb, pstLocal);
    CFG_DestoryAllVrCB(pstLocal);
    CFG_DestoryQueueList(pstLocal);
    CFG_SynCfgDiffCache_Destruct(pstLocal); // the queries have given back what they used
    CFG_DestoryReliabilityQueueList(pstLocal);
    ReleaseTimers(pstLocal);
    ReleaseTraces(pstLocal);
    CFG_DeletePartnerVec(pstLocal);
    CFG_CoUnInit(pstLocal);
    FreeOpenRequests(pstLocal); // the last ones were sent by what ended above
    ReleaseSyncObjects(pstLocal);
    CFG_OsNodeListFree(pstLocal);
    CFG_ActiveAlarmListFree(pstLocal);
    FreeSmoothing(pstLocal);
    ForgetScriptSessions(pstLocal);
    MIM_ClassWhiteList_Destroy();
    CFG_InitIssu(pstLocal);
    CMF_FileLog_Destroy();
    CFG_CompDestruct1(pstLocal);
    CFG_TimerUnRegisteAll(pstLocal);
    CFG_EnvDestroy(pstLocal);
}

void CFG_CompDestruct1(CFG_LOCAL_DATA *pstLocal)
{
    RDM_UnInit_Env(pstLocal);
    CFG_DestoryDbgQueryDbCb(pstLocal);
    CFG_DeleteDbStateInfos(pstLocal);
    CFG_DestroyConfigFlowList(pstLocal);
    CFG_Destruct_HOOK(pstLocal);
    CMF_DBG_IC_Brief_UnInit();
    CFG_MassLogMngDestory(pstLocal);
    CFG_DestroyMemHandle(pstLocal);
    CFG_MsVerifyDeInit(pstLocal);
    CFG_CmfLockCtrlCBDestroy(pstLocal);
    MIM_StartupPerfDeinit();
    MIM_LIB_Destroy(pstLocal);
}

void CFG_CompDestructTimerStop(CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopLongTimeProcTimer(pstLocal);
    CFG_PADS_StopMutexInfoTimer(pstLocal);
    CFG_StopDBBackupCheckTimer(pstLocal);
    CFG_StopVerifyDBTimer(pstLocal);
}

void CFG_EnvDestroy(CFG_LOCAL_DATA *)
{
    if (g_stCmfLogger.pMutex)
        KEL_MutexDestroy(&g_stCmfLogger.pMutex);
    g_pstCfgThis = nullptr;
}

uint32_t CFG_DestoryPerModule(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    FreeBlock(pstLocal->pstPerfTrace);
    FreeBlock(std::exchange(pstLocal->stBackup.pvCkpFirstPart, nullptr));
    pstLocal->pstPerfTrace = nullptr;
    return CFG_OK;
}
