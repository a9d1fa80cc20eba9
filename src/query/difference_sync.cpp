#include "query/difference_sync.h"

#include <algorithm>

#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/smoothing/specific_sync.h"
#include "query/buildrun.h"
#include "query/file_query.h"
#include "query/temporary_database.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t POINTS_OFFSET = 44;
constexpr uint32_t BUSY_SYNCHRONISING = 15;
constexpr uint32_t LOG_NO_POINT = 0x08151047;

#pragma pack(push, 1)
struct FinishMsg {
    CFG_CFGI_MSG_HDR stHead;
    MTHREAD_ID stThread;
};
#pragma pack(pop)
static_assert(sizeof(FinishMsg) == 48);

uint32_t AsAgentKnowsIt(uint32_t uiRet, const char *szItem)
{
    return Fail(uiRet == PLT_ERR_CHECKPOINT_MISSING ? CFG_ERR_CKPOINT_NOT_FIND : uiRet, szItem);
}

// What one request has got so far.
struct Difference {
    uint32_t uiVrID;
    uint16_t usSessionId;
    CFG_SYNDIFF_POINTS stPoints;
    uint32_t uiTdbId = CFG_DB_NONE;
    bool bCached = false; // nobody need compare anything
    uint32_t uiSourceDbId = CFG_DB_NONE, uiTargetDbId = CFG_DB_NONE;
};

uint32_t FindOrCreateTdb(const DMS_MSG *pstReq, Difference &stDiff, CFG_LOCAL_DATA *pstLocal)
{
    const auto [uiSource, uiTarget] = stDiff.stPoints;
    stDiff.uiTdbId = CFG_SynCfgDiff_ObtainDBCache(uiSource, uiTarget, stDiff.usSessionId, pstLocal);
    CFG_DEBUG("[INCR_SYN]MatchCache TdbId = %u", stDiff.uiTdbId);
    stDiff.bCached = stDiff.uiTdbId != CFG_DB_NONE;
    if (stDiff.bCached)
        return GiveTdbToQuery(stDiff.usSessionId, MsgTransNo(pstReq), stDiff.uiTdbId, pstLocal);
    char szName[CFG_TDB_NAME_LEN] = "";
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_CreateTdb(pstReq, pstLocal, szName, &usSessionId, &stDiff.uiTdbId))
        return Fail(uiRet, "CreateTdb");
    CFG_DEBUG("[INCR_SYN] CFG_CreateTdb uiTDBID %u", stDiff.uiTdbId);
    return CFG_OK;
}

// Everything that the worker compares, and the list of what differs.
uint32_t PreparePoints(Difference &stDiff, CFG_LOCAL_DATA *pstLocal)
{
    const auto [uiSource, uiTarget] = stDiff.stPoints;
    const uint16_t usSessionId = stDiff.usSessionId;
    if (uint32_t uiRet = CMF_ClearLsCfgRsltSeqTab(usSessionId, pstLocal))
        return Fail(uiRet, "ClearLsCfg");
    if (uint32_t uiRet =
            CMF_CfgResultTable_InitFromCheckPoints(usSessionId, stDiff.uiVrID, uiSource + 1, uiTarget, pstLocal))
        return AsAgentKnowsIt(uiRet, "CfgResultTable");
    if (uint32_t uiRet = CMF_CreateIncrSyncSourceAndTargetDB(usSessionId, uiSource, uiTarget, &stDiff.uiSourceDbId,
                                                             &stDiff.uiTargetDbId, pstLocal))
        return AsAgentKnowsIt(uiRet, "CreateIncr");
    return CFG_OK;
}

uint32_t AnswerFromCache(const DMS_MSG *pstReq, const Difference &stDiff, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = CFG_CreateQueryUnCommitedConfigReadyRsp(pstReq, stDiff.uiTdbId, CFG_OK, pstLocal, ppstRsp))
        return Fail(uiRet, "CreateQuery");
    Report(CMF_ClearLsCfgRsltSeqTab(stDiff.usSessionId, pstLocal), "ClearLsCfg");
    return CFG_OK;
}

uint32_t StartWorker(DMS_MSG *pstReq, const Difference &stDiff, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SYNDIFF_TASK stTask{.usSessionId = stDiff.usSessionId,
                            .ucQueryType = CFG_BUILDRUN_INCR_SYNC,
                            .uiTransNo = MsgTransNo(pstReq),
                            .uiTdbId = stDiff.uiTdbId,
                            .uiSourceDbId = stDiff.uiSourceDbId,
                            .uiTargetDbId = stDiff.uiTargetDbId,
                            .uiSourcePoint = stDiff.stPoints.uiSourcePoint,
                            .uiTargetPoint = stDiff.stPoints.uiTargetPoint};
    return Report(CFG_SynCfgDiffThreadCall(pstReq, &stTask, pstLocal), "ThreadCall");
}

uint32_t Prepare(DMS_MSG *pstReq, Difference &stDiff, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiCkpNo = 0;
    const uint32_t uiFirst = stDiff.stPoints.uiSourcePoint + 1;
    if (MIM_LIB_GetCkpNoFromVsConfigID(stDiff.uiVrID, uiFirst, &uiCkpNo, pstLocal)) {
        CFG_DEBUG("Not find the check point : %u", uiFirst);
        return Fail(CFG_ERR_CKPOINT_NOT_FIND, "GetCkpNo");
    }
    if (uint32_t uiRet = FindOrCreateTdb(pstReq, stDiff, pstLocal))
        return uiRet;
    if (uint32_t uiRet = PreparePoints(stDiff, pstLocal))
        return uiRet;
    return stDiff.bCached ? AnswerFromCache(pstReq, stDiff, pstLocal, ppstRsp) : StartWorker(pstReq, stDiff, pstLocal);
}

// ---- Limits

struct Load {
    uint32_t uiLimit, uiNum, uiVsNum, uiVsKindNum, uiUsed, uiTotal;
    bool IsMemoryShort() const { return uiTotal && uiUsed >= uint64_t{uiTotal / 100} * uiLimit; }
};

bool IsOneTooMany(const Load &stLoad, uint32_t uiPolicy, uint32_t uiSessionMark)
{
    if (stLoad.uiVsNum == 0)
        return false;
    if (uiPolicy)
        return stLoad.uiVsNum >= 3;
    // Beside each other only a session that is marked and one that is not.
    return stLoad.uiVsNum >= 2 || stLoad.uiVsKindNum != (uiSessionMark ? 0u : 1u);
}

bool IsMemoryAsked(const Load &stLoad, uint32_t uiPolicy)
{
    return stLoad.uiVsNum ? uiPolicy != 0 : stLoad.uiNum > 3;
}

// ---- The finish message

bool IsOwnThread(const MTHREAD_ID *pstThread)
{
    return pstThread && pstThread->uiThreadId >= 1 && pstThread->uiThreadId <= CFG_SYNDIFF_THREAD_NUM;
}

void *TakeHolder(CFG_SYNDIFF_TASK &stTask)
{
    void *pvHolder = stTask.pvRequest; // no reference to it: the record is packed
    stTask.pvRequest = nullptr;
    return pvHolder;
}

// The slot's request, as a message again.
uint32_t TakeRequest(CFG_SYNDIFF_TASK &stTask, Msg &req)
{
    void *pvHolder = TakeHolder(stTask);
    if (!pvHolder)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgHolderNull");
    req.reset(CMF_MsgHolder_BuildMsg(pvHolder));
    CMF_MsgHolder_Destruct(pvHolder);
    return req ? CFG_OK : Fail(CFG_ERR_COPY_MSG_FAILED, "MsgHolderBuild");
}

uint32_t AnswerTask(CFG_SYNDIFF_TASK &stTask, CFG_LOCAL_DATA *pstLocal)
{
    Msg req;
    if (uint32_t uiRet = TakeRequest(stTask, req))
        return uiRet;
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_ERR_PARA_INVALID;
    if (stTask.ucQueryType == CFG_BUILDRUN_SPECIFIC_SYNC)
        uiRet = CFG_SpecificSynFinishMsgProc(&stTask, req.get(), pstLocal, &pstRsp);
    else if (stTask.ucQueryType == CFG_BUILDRUN_INCR_SYNC)
        uiRet = CFG_IncrSynFinishMsgProc(&stTask, req.get(), pstLocal, &pstRsp);
    else
        Fail(uiRet, "InvalidQueryType");
    if (!pstRsp)
        return uiRet ? uiRet : Fail(CFG_ERR_CREATE_RSP_FAILED, "SynFinishRsp");
    const uint32_t uiAgent = CfgiHead(pstRsp)->uiSenderId;
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    const uint32_t uiSent = CFG_MsgSend(uiAgent, pstRsp, pstLocal);
    return uiSent ? Fail(uiSent, "CFG_MsgSend") : uiRet;
}

// The database of the request that now waits under the task's numbers.
uint32_t TdbOfWaiting(const CFG_SYNDIFF_TASK &stTask, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstQuery = nullptr;
    if (CFG_GetWaitQueueIDByMsg(stTask.usSessionId, pstLocal, &usQueueId) ||
        CFG_GetMsgContext(usQueueId, stTask.usSessionId, stTask.uiTransNo, pstLocal, &pstQuery))
        return CFG_DB_NONE;
    return TdbOfQuery(*pstQuery);
}

// The query has let go of them while the worker ran.
void DropDatabases(const CFG_SYNDIFF_TASK &stTask, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiDbId : {stTask.uiTdbId, stTask.uiSourceDbId, stTask.uiTargetDbId})
        CFG_SynCfgDiff_CacheDropTDB(uiDbId, pstLocal);
}

} // namespace

// ---- The worker pool

bool IsInWorkersHands(uint32_t uiTdbId, const CFG_LOCAL_DATA *pstLocal)
{
    return std::ranges::any_of(pstLocal->stQuery.astSynDiffSlot, [=](const CFG_SYNDIFF_SLOT &stSlot) {
        return stSlot.stTask.pvRequest && stSlot.stTask.ucQueryType == CFG_BUILDRUN_INCR_SYNC &&
               stSlot.stTask.uiTdbId == uiTdbId;
    });
}

void CFG_GetSynCfgDiffPolicy(uint32_t *puiPolicy, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiPolicy)
        return;
    *puiPolicy = 0;
    if (uint32_t uiRet = CFG_GetCfgPolicyByType(puiPolicy, CFG_POLICY_SYNC_MEMORY_LIMIT, pstLocal))
        Note("SynDiffPolicy", uiRet); // then the default holds
}

uint32_t CFG_InitSynCfgDiffThread(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitSynDiff");
    CFG_GetSynCfgDiffPolicy(&pstLocal->stQuery.uiSynCfgDiffPolicyValue, pstLocal);
    MTHREAD_LIB_PARA stPara{};
    stPara.uiThreadNum = pstLocal->stQuery.uiSynCfgDiffPolicyValue ? 5 : 3;
    stPara.uiLibId = CFG_SYNDIFF_LIB_ID;
    stPara.uiPriority = 89;
    stPara.pvMem = pstLocal->stHead.pvMem;
    stPara.uiStatic = 1;
    stPara.uiCompHandle = pstLocal->CompHandle;
    stPara.uiCid = uiCid;
    snprintf_truncated_s(stPara.szName, sizeof(stPara.szName), "%s", "CFGSYNCFGDIFF");
    stPara.pfnFinish = CFG_SynCfgDiffThreadSendFinsih;
    stPara.pfnTask = CFG_SynCfgDiffCallBack;
    pstLocal->stQuery.uiSynDiffLib = MTHREAD_LibInit(&stPara);
    return pstLocal->stQuery.uiSynDiffLib ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "MTHREAD_LibInit");
}

// ---- Requests

uint32_t CFG_SynCfgDiffConfigReady(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynCfgDiff");
    uint32_t uiLrID = 0;
    Difference stDiff{.stPoints = MsgField<CFG_SYNDIFF_POINTS>(pstReq, POINTS_OFFSET)};
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &stDiff.uiVrID, &stDiff.usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (IsCommitting(stDiff.usSessionId))
        return Fail(CFG_ERR_SYSTEM_BUSY, "SynDiffInCommit");
    stDiff.uiVrID = ServingVs(uiLrID, stDiff.uiVrID);
    if (uint32_t uiRet = CFG_SynCfgDiffConfigCheck(pstReq, &stDiff.stPoints, uiLrID, stDiff.uiVrID, pstLocal, ppstRsp))
        return uiRet;
    stDiff.stPoints.uiTargetPoint =
        std::min(stDiff.stPoints.uiTargetPoint, DEP_VsUserConfigIDGet(uiLrID, stDiff.uiVrID));
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "IncrSync begin. SsnID: %u", stDiff.usSessionId);
    return Prepare(pstReq, stDiff, pstLocal, ppstRsp); // after a failure all goes with the request
}

uint32_t CFG_SynCfgDiffConfigCheck(DMS_MSG *pstReq, const CFG_SYNDIFF_POINTS *pstPoints, uint32_t uiLrID,
                                   uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstPoints || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynDiffCheck");
    const auto [uiSource, uiTarget] = *pstPoints;
    const uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "DepGetSession");
    if (uiSource >= uiTarget)
        return Fail(CFG_ERR_PARA_INVALID, "pstQueryTarget");
    CFG_DEBUG("[INCR_SYN] Start sesionId %d ScrPoint %u DesPoint %u", usSessionId, uiSource, uiTarget);
    const uint32_t uiUserConfigID = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
    if (uiUserConfigID == 0)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsUserConfig");
    if (uiSource >= uiUserConfigID) {
        SSP_DiagLog(pstLocal->ThisCid, LOG_NO_POINT, "%u%u%u%u%_VSID", CFG_ERR_CKPOINT_NOT_FIND, uiSource, uiTarget, 0,
                    uiVrID);
        return Fail(CFG_ERR_CKPOINT_NOT_FIND, "uiUserConfigID");
    }
    const uint32_t uiMark = pstSession->uiIncrSyncKind;
    // What it did before does not count.
    CFG_DropTempDB(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_TRANS_NONE, pstLocal);
    DEP_SessionClearIncrSyncTrans(usSessionId);
    uint32_t uiRet = CFG_SynCfgDiffCheckTransNum(uiVrID, uiMark, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_SYNCHRONISING);
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
    return *ppstRsp ? uiRet : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

uint32_t CFG_SynCfgDiffCheckTransNum(uint32_t uiVrID, uint32_t uiSessionMark, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiPolicy = pstLocal->stQuery.uiSynCfgDiffPolicyValue;
    Load stLoad{.uiLimit = uiPolicy ? uiPolicy : CFG_SYNDIFF_DEFAULT_MEM_LIMIT};
    stLoad.uiNum = DEP_SessionCountIncrSyncTransNum();
    stLoad.uiVsNum = DEP_SessionCountIncrSyncTransNumForVs(uiVrID, &stLoad.uiVsKindNum);
    if (uint32_t uiRet = QEB_GetSlotMemUse(&stLoad.uiUsed, &stLoad.uiTotal))
        return Fail(uiRet, "GetMem");
    auto Refuse = [&](const char *szFormat, uint32_t uiRet) {
        CMF_Diag(pstLocal->ThisCid, CFG_INFO_SYNDIFF_TOO_MANY, szFormat, uiPolicy, stLoad.uiNum, stLoad.uiVsNum,
                 stLoad.uiTotal, stLoad.uiUsed, stLoad.uiLimit);
        return uiRet;
    };
    if (IsOneTooMany(stLoad, uiPolicy, uiSessionMark))
        return Refuse("More than max trans number.PolicyValue=%u,TranNum=%u,VsTranNum=%u,TotalMem=%u,UsedMem=%u,"
                      "MemOverflow=%u",
                      CFG_INFO_SYNDIFF_TOO_MANY);
    if (IsMemoryAsked(stLoad, uiPolicy) && stLoad.IsMemoryShort())
        return Refuse("Memory used over.PolicyValue=%u,TranNum=%u,VsTranNum=%u,TotalMem=%u,UsedMem=%u,MemOverflow=%u",
                      CFG_INFO_SYNDIFF_MEMORY);
    return CFG_OK;
}

uint32_t CFG_PreCheckSynCfgDiff_PolicyOn(uint32_t uiMemLimit, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiNum = DEP_SessionCountIncrSyncTransNum();
    if (uiNum == 0)
        return CFG_OK;
    const uint32_t uiCid = pstLocal ? pstLocal->ThisCid : 0;
    char szText[128];
    if (uiNum >= 3) {
        snprintf(szText, sizeof(szText), "More than max trans number, trans number is %u", uiNum);
        SSP_DiagLog(uiCid, CFG_LOG_COMP_MSG, "%u%s", CFG_INFO_SYNDIFF_TOO_MANY, szText);
        return CFG_INFO_SYNDIFF_TOO_MANY;
    }
    uint32_t uiUsed = 0, uiTotal = 0, uiPercent = 0;
    if (QEB_GetSlotMemUse(&uiUsed, &uiTotal) == CFG_OK && uiTotal)
        uiPercent = static_cast<uint32_t>(uint64_t{uiUsed} * 100 / uiTotal);
    if (uiPercent <= uiMemLimit)
        return CFG_OK;
    snprintf(szText, sizeof(szText), "MemoryUsed is more than %u, UsedMem %d", uiMemLimit, uiPercent);
    SSP_DiagLog(uiCid, CFG_LOG_COMP_MSG, "%u%s", CFG_INFO_SYNDIFF_MEMORY, szText);
    return CFG_INFO_SYNDIFF_MEMORY;
}

uint32_t CFG_QuerySynCfgDiffConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynDiffOver");
    return CFG_QueryUnCommitedConfigOver(pstContext, pstLocal, ppstRsp); // the mark goes with the context
}

uint32_t CFG_SynCfgDiffConfigMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_QuerySynCfgDiffConfigOver(pstContext, pstLocal, &pstRsp), "SynDiffOver");
    CMF_FreeMsgRtnPtr(pstRsp); // the agent is told of the time-out
    return CFG_OK;
}

// ---- On the worker thread: nothing but the task and its databases

uint32_t CFG_SynCfgDiffCallBack(void *pvTask, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstTask = static_cast<CFG_SYNDIFF_TASK *>(pvTask);
    if (!pstTask || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynDiffTask");
    CFG_DEBUG("[INCR_SYN] SynCfgDiffThread callback");
    const MIM_THREAD_MONITOR stMonitor{0, 1, {60, 1800, 3600}, CFG_SynCfgDiffDeadLoop_ExtInfo};
    MIM_ThreadMonitorBegin(&stMonitor, pstLocal->ThisCid);
    uint32_t uiRet = CFG_ERR_OP_TYPE_INVALID;
    if (pstTask->ucQueryType == CFG_BUILDRUN_SPECIFIC_SYNC)
        uiRet = CMF_DiffDB_InitForSpecificSync(pstTask->uiTdbId, pstTask->usSessionId, pstLocal);
    else if (pstTask->ucQueryType == CFG_BUILDRUN_INCR_SYNC)
        uiRet = CMF_DiffDB_InitForCheckPoint(pstTask->uiTdbId, pstTask->usSessionId, pstTask->uiSourceDbId,
                                             pstTask->uiTargetDbId, pstLocal);
    if (uiRet)
        Fail(uiRet, "InitSyncData");
    pstTask->uiResult = uiRet;
    MIM_ThreadMonitorEnd(pstLocal->ThisCid);
    return uiRet;
}

uint32_t CFG_SynCfgDiffThreadSendFinsih(const MTHREAD_ID *pstThread, void *pvTask, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstTask = static_cast<const CFG_SYNDIFF_TASK *>(pvTask);
    if (!pstThread || !pstTask || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynDiffFinish");
    CFG_DEBUG("SynCfgDiff: Send Finish Message \n");
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, pstTask->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_MTHREAD, sizeof(MTHREAD_ID));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgMalloc");
    auto &stMsg = *reinterpret_cast<FinishMsg *>(pstMsg);
    stMsg.stHead.ucMsgType = CFG_MSG_THREAD_FINISH;
    stMsg.stHead.usSessionId = pstTask->usSessionId;
    stMsg.stHead.usBlockNum = 1;
    stMsg.stHead.usDataLen = sizeof(MTHREAD_ID);
    stMsg.stThread = *pstThread;
    uint32_t uiRet =
        QEB_SEND_MSG(pstLocal->ThisCid, 16, CFG_INTF_SMP << 8 | CFG_SUBINTF_MTHREAD, pstMsg, sizeof(FinishMsg));
    return uiRet ? Fail(uiRet, "ErrSendFinsh") : CFG_OK;
}

uint32_t CFG_SynCfgDiffDeadLoop_ExtInfo(uint32_t *puiHeartHandle, uintptr_t hTid, uint32_t uiTimeLen)
{
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, CFG_OK,
             "[CFG]syn cfg diff DeadLoop ExtInfo *puiHeartHandle = %d, hTid = %x, uiTimeLen = %d",
             puiHeartHandle ? *puiHeartHandle : 0, static_cast<uint32_t>(hTid), uiTimeLen);
    return CFG_OK;
}

// ---- Back on the component's thread

uint32_t CFG_SynCfgDiffFinishMsgProc(uint32_t, const MTHREAD_ID *pstThread, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsOwnThread(pstThread) || !pstLocal)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "ErrThreadID");
    CFG_SYNDIFF_TASK &stTask = pstLocal->stQuery.astSynDiffSlot[pstThread->uiThreadId - 1].stTask;
    CFG_DEBUG("[INCR_SYN] SynCfgDiffThread FinishMsg Proc Returocode %d", stTask.uiResult);
    const uint32_t uiWanted = TdbOfWaiting(stTask, pstLocal);
    if (uiWanted != CFG_DB_NONE && uiWanted != stTask.uiTdbId) { // begun anew: another worker will answer
        CFG_SynCfgDiffFinishUnwanted(pstThread, pstLocal);
        return CFG_OK;
    }
    uint32_t uiRet = AnswerTask(stTask, pstLocal);
    MTHREAD_ReleaseThread(pstLocal->stQuery.uiSynDiffLib, pstThread->uiThreadId);
    return uiRet;
}

void CFG_SynCfgDiffFinishUnwanted(const MTHREAD_ID *pstThread, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsOwnThread(pstThread) || !pstLocal)
        return;
    CFG_SYNDIFF_TASK &stTask = pstLocal->stQuery.astSynDiffSlot[pstThread->uiThreadId - 1].stTask;
    CMF_MsgHolder_Destruct(TakeHolder(stTask));
    if (stTask.ucQueryType == CFG_BUILDRUN_INCR_SYNC)
        DropDatabases(stTask, pstLocal);
    MTHREAD_ReleaseThread(pstLocal->stQuery.uiSynDiffLib, pstThread->uiThreadId);
}

uint32_t CFG_IncrSynFinishMsgProc(CFG_SYNDIFF_TASK *pstTask, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG **ppstRsp)
{
    if (!pstTask || !pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "IncrSynFinish");
    const uint16_t usSessionId = pstTask->usSessionId;
    uint32_t uiResult = pstTask->uiResult;
    if (TdbOfWaiting(*pstTask, pstLocal) != pstTask->uiTdbId) { // the session has turned to another query
        DropDatabases(*pstTask, pstLocal);
        uiResult = CFG_ERR_CONFIG_CANCEL;
    } else if (uiResult) {
        const CFG_SESSION_CB &stSession = *DEP_GetSessionCB(usSessionId);
        CFG_DropTempDB(stSession.uiLrId, stSession.uiVrId, usSessionId, pstTask->uiTransNo, pstLocal);
    } else if (uint32_t uiRet = CFG_SynCfgDiff_CacheDbCache(pstTask->uiSourcePoint, pstTask->uiTargetPoint, usSessionId,
                                                            pstTask->uiTdbId, pstLocal)) {
        Fail(uiRet, "CacheDbCache"); // then it lives as long as this query
    }
    return CFG_CreateQueryUnCommitedConfigReadyRsp(pstReq, pstTask->uiTdbId, uiResult, pstLocal, ppstRsp);
}
