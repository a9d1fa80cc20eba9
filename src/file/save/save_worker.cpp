#include "file/save/save_worker.h"

#include "file/save/save_completion.h"
#include "file/save/save_files.h"
#include "file/save/save_name.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/helpers/restore.h"
#include "platform/system/file.h"
#include "platform/system/startup.h"

namespace
{

constexpr uint32_t CLASS_VS = 0x08140026;
constexpr uint32_t DB_RUNNING = 2;
constexpr uint32_t DISK_RESERVE = 0x500000;
constexpr uint32_t SEND_QUEUE = 16;
constexpr uint16_t FINISH_IID = CFG_INTF_SMP * 256 + CFG_SUBINTF_MTHREAD;

#pragma pack(push, 1)
struct ThreadFinish {
    CFG_CFGI_MSG_HDR stHead;
    MTHREAD_ID stThread;
};
#pragma pack(pop)
static_assert(sizeof(ThreadFinish) == 48);

uint32_t Diagnose(uint32_t uiRet, const char *szText, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, uiRet, "%s", szText);
    return uiRet;
}

bool IsTaskOf(const CFG_SAVE_CONTEXT *pstTask, uint32_t uiSessionId, uint32_t uiTransNo)
{
    return pstTask && pstTask->uiSessionId == uiSessionId && pstTask->uiTransNo == uiTransNo;
}

// Copies of the applications' databases give way to the saved configuration.
void MakeRoom(const char *szTarget, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiReserve = DISK_RESERVE;
    if (CFG_GetCfgPolicyByType(&uiReserve, CFG_POLICY_DISK_RESERVE, pstLocal))
        uiReserve = DISK_RESERVE;
    char szDir[256];
    if (CMF_GetDirPathFromFullPath_Safe(szTarget, szDir, sizeof(szDir)) ||
        !CMF_IsDiskLow(szDir, uint64_t{uiReserve} + uiLen, pstLocal->stHead.pvMem))
        return;
    uint32_t uiRet = CFG_DoAppdbAging(uiLen, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[save]Disk is low, appdb aging for %u bytes.", uiLen);
}

} // namespace

bool IsSaveOnThread(const CFG_SAVE_CONTEXT *pstSave, const CFG_LOCAL_DATA *pstLocal)
{
    return IsTaskOf(pstLocal->stFile.stSaveThread.pstTask, pstSave->uiSessionId, pstSave->uiTransNo);
}

void FinishSaveOnThread(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    if (!stThread.pstTask)
        return;
    PLT_WaitForWorkers(stThread.uiLib);
    const MTHREAD_ID stId{CFG_SAVE_LIB_ID, stThread.uiThreadId};
    CFG_SaveThreadFinishProc(static_cast<uint16_t>(stThread.pstTask->uiSessionId), stThread.pstTask->uiTransNo, &stId,
                             pstLocal);
}

// ---- The work -------------------------------------------------------------------------------

uint32_t CFG_RelDBSaveOver(const CFG_SAVE_CONTEXT *pstSave, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!KEL_VFS_IsFileExist(pstSave->szTmpRelDbFile)) {
        CFG_DEBUG("SAVE_RELDB_FAILED \r\n   (SessionID = %u, SaveType = %u)", usSessionId, pstSave->ucSaveType);
        CFG_DEBUG("save rel db fail");
        return Diagnose(CFG_ERR_SAVE_FAILED, "[save] Temp rel db not find.", pstLocal);
    }
    char szTarget[256] = "";
    if (uint32_t uiRet = CFG_GetRelDBFileFullPathName(szTarget, pstLocal))
        return Fail(uiRet, "GetRelDBPath");
    const int32_t iLen = KEL_VFS_FileLength(pstSave->szTmpRelDbFile);
    if (iLen < 0)
        return Fail(CFG_ERR_SAVE_FAILED, "VFS_FileLength");
    MakeRoom(szTarget, static_cast<uint32_t>(iLen), pstLocal);
    KeepStartupDatabase(pstLocal);
    uint32_t uiRet = CMF_CopyFileWithFSync(pstSave->szTmpRelDbFile, szTarget);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "[save]CopyFileWithFSync iFileSize:%d.", iLen);
    return uiRet;
}

uint32_t CFG_RenameSaveTmpFileForMainOrSubThread(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (ReplacesDatabaseFile(*pstSave)) // later commits could not build on the new text alone
        if (uint32_t uiRet = CFG_RelDBSaveOver(pstSave, static_cast<uint16_t>(pstSave->uiSessionId), pstLocal))
            return uiRet;
    if (uint32_t uiRet = CFG_RenameTempSaveFile(pstSave, pstLocal))
        return Diagnose(uiRet, "save over rename file is not successful.", pstLocal);
    if (pstSave->ucSaveType == CFG_SAVE_DATABASE_ONLY)
        RefreshStartupCopy(pstSave->uiLrId, 0, pstLocal);
    else
        RefreshCopiesAfterSave(*pstSave, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ProcRenameSaveTmpFileInMainOrSubThread(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SaveThreadStart(pstSave, pstLocal);
    if (uiRet == CFG_OK) {
        CFG_DEBUG("start save thread ok.");
        return CFG_INFO_SAVE_ON_THREAD;
    }
    if (pstLocal->uiSupportVs != 1 && !CFG_CheckVsIsExist(pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiRet, "Failed to start save thread(ssid:%u, file:%s, vsid:%u).",
                 pstSave->uiSessionId, pstSave->aucFileName, pstSave->uiVrId);
    return CFG_RenameSaveTmpFileForMainOrSubThread(pstSave, pstLocal);
}

// ---- Starting the thread ----------------------------------------------------------------------

uint32_t CFG_InitSaveThread(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    MTHREAD_LIB_PARA stPara{};
    stPara.uiThreadNum = 1;
    stPara.uiLibId = CFG_SAVE_LIB_ID;
    stPara.uiPriority = 100;
    stPara.pvMem = pstLocal->stHead.pvMem;
    stPara.uiDynamic = 1;
    stPara.uiCompHandle = pstLocal->CompHandle;
    stPara.uiCid = uiCid;
    CopyText(stPara.szName, "CFG_SAVE");
    stPara.pfnCtxInit = CFG_SaveThreadInitContext;
    stPara.pfnCtxDestroy = CFG_SaveThreadDestroyContext;
    stPara.pfnFinish = CFG_SaveThreadSendFinsih;
    stPara.pfnTask = CFG_SaveThreadCallBack;
    pstLocal->stFile.stSaveThread = {};
    pstLocal->stFile.stSaveThread.uiLib = MTHREAD_LibInit(&stPara);
    return pstLocal->stFile.stSaveThread.uiLib;
}

bool CFG_CheckVsIsExist(CFG_LOCAL_DATA *)
{
    CMF_DB_REF stDb{};
    uint32_t uiNum = 0;
    if (CMF_DBInfo_InitByType(DB_RUNNING, CFG_SESSION_NONE, &stDb))
        return false;
    return CMF_DBGetRecNum(stDb.uiDbId, CMF_GetTabIdByClassId(CLASS_VS), nullptr, &uiNum) == CFG_OK && uiNum >= 2;
}

uint32_t CFG_SaveThreadUsageCheck(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    CFG_DEBUG("save thread check begin.");
    if (!stThread.uiLib)
        return Diagnose(CFG_INFO_SAVE_THREAD_UNUSABLE, "Save thread lib is null, construct failed.", pstLocal);
    if (pstLocal->uiSupportVs == 1 || CFG_CheckVsIsExist(pstLocal))
        return CFG_INFO_SAVE_THREAD_UNUSABLE;
    if (MTHREAD_ThreadIsWorking(stThread.uiLib))
        return Diagnose(CFG_INFO_SAVE_THREAD_BUSY, "Save thread is using.", pstLocal);
    if (stThread.uiState != CFG_SAVE_THREAD_IDLE) {
        CMF_Diag(pstLocal->ThisCid, CFG_INFO_SAVE_THREAD_UNUSABLE, "Save thread cb state invalid(state:%u).",
                 stThread.uiState);
        return CFG_INFO_SAVE_THREAD_UNUSABLE;
    }
    return CFG_OK;
}

uint32_t CFG_SaveThreadInitTaksData(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_SAVE_CONTEXT> pstTask(NewBlock<CFG_SAVE_CONTEXT>(pstLocal));
    Block<CFG_SAVE_VS> pstVs(pstSave->uiVsNum ? NewBlock<CFG_SAVE_VS>(pstLocal, pstSave->uiVsNum) : nullptr);
    if (!pstTask || (pstSave->uiVsNum && !pstVs))
        return Diagnose(CFG_ERR_MALLOC_FAILED, "Failed to init save thread save data.", pstLocal);
    *pstTask = *pstSave;
    // What only the framework's thread may use stays with the original.
    pstTask->pstMidRspTimer = nullptr;
    pstTask->stVsysJob = {};
    if (pstVs)
        memcpy(pstVs.get(), pstSave->pstVs, pstSave->uiVsNum * sizeof(CFG_SAVE_VS));
    pstTask->pstVs = pstVs.release();
    pstLocal->stFile.stSaveThread.pstTask = pstTask.release();
    CFG_DEBUG("Init save thread task success");
    return CFG_OK;
}

uint32_t CFG_SaveThreadAllocAndBindTask(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    CFG_DEBUG("alloc save thread");
    if (uint32_t uiRet = MTHREAD_DynamicAllocThread(stThread.uiLib))
        return Diagnose(uiRet, "Save thread alloc failed.", pstLocal);
    CFG_DEBUG("save thread bind task");
    stThread.uiThreadId = MTHREAD_GetThread(stThread.uiLib);
    if (!stThread.uiThreadId)
        return Diagnose(CFG_INFO_NO_SAVE_THREAD, "Cfg have no idle save thread,when bind task.", pstLocal);
    if (uint32_t uiRet = MTHREAD_AddTaskDataByThread(stThread.uiLib, stThread.uiThreadId, stThread.pstTask, 0))
        return Fail(uiRet, "AddTaskData");
    stThread.uiState = CFG_SAVE_THREAD_BOUND;
    CFG_DEBUG("succeed to alloc and bind task for save thread");
    return CFG_OK;
}

uint32_t CFG_SaveThreadStart(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_SaveThreadUsageCheck(pstLocal))
        return uiRet;
    uint32_t uiRet = CFG_SaveThreadInitTaksData(pstSave, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_SaveThreadAllocAndBindTask(pstLocal);
    if (uiRet)
        CFG_SaveThreadDestruct(pstLocal->stFile.stSaveThread.uiThreadId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Start save thread (filename:%s).", pstSave->aucFileName);
    return uiRet;
}

// ---- On the thread ----------------------------------------------------------------------------

uint32_t CFG_SaveThreadInitContext(void **ppvCtx, CFG_LOCAL_DATA *pstLocal)
{
    *ppvCtx = NewBlock<uint32_t>(pstLocal);
    return *ppvCtx ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "SaveThreadCtx");
}

void CFG_SaveThreadDestroyContext(void *pvCtx, CFG_LOCAL_DATA *)
{
    FreeBlock(pvCtx);
}

uint32_t CFG_SaveThreadCallBack(void *pvTask, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("begin run save thread call back");
    auto *pstTask = static_cast<CFG_SAVE_CONTEXT *>(pvTask);
    auto *puiResult = static_cast<uint32_t *>(MTHREAD_GetSelfContext(pstLocal->stFile.stSaveThread.uiLib, 0));
    if (!puiResult || !pstTask)
        return Diagnose(CFG_INFO_SAVE_THREAD_UNUSABLE, "context is null.", pstLocal);

    *puiResult = CFG_INFO_SAVE_NO_RESULT;
    const MIM_THREAD_MONITOR stMonitor{0, 1, {60, 900, 1800}, CFG_SaveThreadDeadLoop_ExtInfo};
    MIM_ThreadMonitorBegin(&stMonitor, pstLocal->ThisCid);
    uint32_t uiRet = CFG_ERR_MALLOC_FAILED;
    try {
        uiRet = CFG_RenameSaveTmpFileForMainOrSubThread(pstTask, pstLocal);
    } catch (const std::bad_alloc &) {
    }
    *puiResult = uiRet;
    MIM_ThreadMonitorEnd(pstLocal->ThisCid);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "Rename in save thread call back(%u,%s).", pstTask->uiSessionId,
                 pstTask->aucFileName);
    CFG_DEBUG("finish run save thread call back,ret:0x%x", uiRet);
    return uiRet;
}

uint32_t CFG_SaveThreadSendFinsih(const MTHREAD_ID *pstThread, void *pvTask, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("save thread: begin Send Finish Message \n");
    const auto *pstTask = static_cast<const CFG_SAVE_CONTEXT *>(pvTask);
    if (!pstThread || !pstTask)
        return Fail(CFG_ERR_PARA_NULLPTR, "SendFinsh");
    DMS_MSG *pstMsg = CFG_MsgCreate(pstLocal->ThisPid, sizeof(ThreadFinish));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "SendFinsh");
    auto *pstFinish = reinterpret_cast<ThreadFinish *>(pstMsg);
    pstFinish->stHead.ucMsgType = CFG_MSG_THREAD_FINISH;
    pstFinish->stHead.uiTransNo = __builtin_bswap32(pstTask->uiTransNo);
    pstFinish->stHead.usSessionId = static_cast<uint16_t>(pstTask->uiSessionId);
    pstFinish->stHead.usBlockNum = 1;
    pstFinish->stHead.usDataLen = sizeof(MTHREAD_ID);
    pstFinish->stThread = *pstThread;
    uint32_t uiRet = QEB_SEND_MSG(pstLocal->ThisCid, SEND_QUEUE, FINISH_IID, pstMsg, sizeof(ThreadFinish));
    if (uiRet)
        Fail(uiRet, "ErrSendFinsh");
    CMF_Diag(pstLocal->ThisCid, uiRet, "save thread send finish msg(ssid:%u,file:%s).", pstTask->uiSessionId,
             pstTask->aucFileName);
    return uiRet;
}

uint32_t CFG_SaveThreadDeadLoop_ExtInfo(uint32_t *puiHeartHandle, uintptr_t hTid, uint32_t uiTimeLen)
{
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, CFG_OK,
             "[CFG]save thread deadLoop ExtInfo *puiHeartHandle = %d, hTid = %x, uiTimeLen = %u",
             puiHeartHandle ? *puiHeartHandle : 0, static_cast<uint32_t>(hTid), uiTimeLen);
    return CFG_OK;
}

// ---- Its end, on the framework's thread ---------------------------------------------------------

uint32_t CFG_SaveThreadFinishProc(uint16_t usSessionId, uint32_t uiTransNo, const MTHREAD_ID *pstThread,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, uiTransNo, pstLocal);
    if (!pstContext) {
        CMF_Diag(pstLocal->ThisCid, CFG_INFO_SAVE_NOT_QUEUED,
                 "save thread finish,but save msgcontext not exist(%u,%u).", usSessionId, uiTransNo);
        return CFG_INFO_SAVE_NOT_QUEUED;
    }
    // A late message, of a thread that was given up, says nothing about the save that runs now.
    if (!pstThread || stThread.uiState != CFG_SAVE_THREAD_BOUND || pstThread->uiThreadId != stThread.uiThreadId ||
        !IsTaskOf(stThread.pstTask, usSessionId, uiTransNo)) {
        Note("LateSaveFinish", uiTransNo);
        return CFG_OK;
    }
    stThread.uiState = CFG_SAVE_THREAD_FINISHED;
    const auto *puiResult = static_cast<const uint32_t *>(MTHREAD_GetSelfContext(stThread.uiLib, stThread.uiThreadId));
    const uint32_t uiResult = puiResult ? *puiResult : CFG_INFO_SAVE_NO_RESULT;
    CFG_SaveThreadDestruct(stThread.uiThreadId, pstLocal);

    uint32_t uiRet = CFG_SaveFinalProcTerForTerRsp(uiResult, pstContext, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "finish savethread,final proc failed(%u,%u)", usSessionId, uiTransNo);
    return uiRet;
}

void CFG_SaveThreadDestruct(uint32_t uiThreadId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    stThread.uiState = CFG_SAVE_THREAD_RELEASING;
    if (uiThreadId)
        MTHREAD_DynamicReleaseThread(stThread.uiLib, uiThreadId);
    CFG_SaveThreadCBDestruct(pstLocal);
}

void CFG_SaveThreadForceCancel(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
    if (!IsTaskOf(stThread.pstTask, pstSave->uiSessionId, pstSave->uiTransNo))
        return;
    if (stThread.uiThreadId && stThread.uiState != CFG_SAVE_THREAD_IDLE) {
        uint32_t uiRet = MTHREAD_CancelDynThread(stThread.uiLib, stThread.uiThreadId);
        CMF_Diag(pstLocal->ThisCid, uiRet, "Save thread force cancel (state:%u).", stThread.uiState);
    }
    CFG_SaveThreadCBDestruct(pstLocal);
}

void CFG_SaveThreadCBDestruct(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SaveThreadFreeTaskData(pstLocal);
    pstLocal->stFile.stSaveThread.uiThreadId = 0;
    pstLocal->stFile.stSaveThread.uiState = CFG_SAVE_THREAD_IDLE;
}

void CFG_SaveThreadFreeTaskData(CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_SAVE_CONTEXT> pstTask(pstLocal->stFile.stSaveThread.pstTask);
    pstLocal->stFile.stSaveThread.pstTask = nullptr;
    if (pstTask)
        FreeBlock(pstTask->pstVs);
}
