#include "ha/smoothing/specific_sync.h"

#include <algorithm>
#include <utility>

#include "file/save/save_worker.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "query/buildrun.h"
#include "restore/database/own_database.h"
#include "session/candidate.h"
#include "session/session.h"

namespace
{

constexpr uint32_t RUNS_ALREADY = 0x00801FC3; // information codes
constexpr size_t SOURCE_SESSION = 48;         // where the request names it

struct __attribute__((packed)) READY_BLOCKS {
    CFG_CFGI_BLOCK stResultHead;
    CFG_CFGI_RESULT stResult;
    CFG_CFGI_BLOCK stDbHead;
    uint32_t uiDbId;
};
static_assert(sizeof(READY_BLOCKS) == 20);

uint16_t SourceOf(const DMS_MSG *pstReq)
{
    uint32_t uiSource = CFG_SESSION_NONE;
    if (CFG_CommMsgLenGet(pstReq) >= SOURCE_SESSION + sizeof(uiSource))
        memcpy(&uiSource, reinterpret_cast<const uint8_t *>(pstReq) + SOURCE_SESSION, sizeof(uiSource));
    return uiSource < CFG_SESSION_NONE ? static_cast<uint16_t>(uiSource) : CFG_SESSION_NONE;
}

// The changes of the source become the target's.
uint32_t TakeOverChanges(uint16_t usSource, uint16_t usTarget)
{
    uint32_t uiCdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CMF_TransferCDB(usSource, usTarget, &uiCdbId))
        return Fail(uiRet, "TransferCDB");
    if (uint32_t uiRet = DEP_SessionTransferDepository(usSource, usTarget))
        return Fail(uiRet, "TransferDep");
    return Report(DEP_SessinoSetIncrSyncTargetDBId(usTarget, uiCdbId), "SetIncrSync");
}

bool HasChanges(uint16_t usSessionId)
{
    uint32_t uiEmpty = 1;
    return DEP_SessionIsNullDepository(usSessionId, &uiEmpty) == CFG_OK && !uiEmpty;
}

// Nothing came of it: what the user has changed must not be lost.
void GiveBackChanges(uint16_t usSource, uint16_t usTarget)
{
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget);
    if (!DEP_GetSessionCB(usSource) || !pstTarget || pstTarget->uiCandidateConfigDataID == CFG_DB_NONE ||
        HasChanges(usSource))
        return;
    uint32_t uiCdbId = CFG_DB_NONE;
    Report(CMF_TransferCDB(usTarget, usSource, &uiCdbId), "TransferCDB");
    Report(DEP_SessionTransferDepository(usTarget, usSource), "TransferDep");
}

uint32_t StartWorker(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    char szName[16] = "";
    CFG_SYNDIFF_TASK stTask{.usSessionId = CfgiHead(pstReq)->usSessionId,
                            .ucQueryType = CFG_BUILDRUN_SPECIFIC_SYNC,
                            .uiTransNo = MsgTransNo(pstReq),
                            .uiTdbId = CFG_DB_NONE};
    if (uint32_t uiRet = CFG_CreateSpecificTdb(&stTask.uiTdbId, szName, pstLocal))
        return Fail(uiRet, "CreateSpecificTdb");
    if (uint32_t uiRet = CFG_SynCfgDiffThreadCall(pstReq, &stTask, pstLocal)) {
        Fail(uiRet, "InitForP");
        CMF_TPC_CloseDB(stTask.uiTdbId);
        CMF_TPC_DropDB(szName, 1);
        return uiRet;
    }
    pstLocal->stHa.stSpecificSync = {stTask.uiTdbId, stTask.uiTransNo, stTask.usSessionId, SourceOf(pstReq)};
    return CFG_OK;
}

bool IsRunning(uint16_t usSessionId, uint32_t uiTransNo, const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SPECIFIC_SYNC &stSync = pstLocal->stHa.stSpecificSync;
    return stSync.usTarget == usSessionId && stSync.uiTransNo == uiTransNo;
}

// The requester has read the changes and says so: they are only his now.
void LeaveChangesToRequester(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SPECIFIC_SYNC &stSync = pstLocal->stHa.stSpecificSync;
    const bool bAtWork = std::ranges::any_of(pstLocal->stQuery.astSynDiffSlot, [&](const CFG_SYNDIFF_SLOT &stSlot) {
        return stSlot.stTask.pvRequest && stSlot.stTask.uiTdbId == stSync.uiTdbId;
    });
    if (bAtWork) // there was nothing to read yet
        return;
    const uint16_t usSource = std::exchange(stSync.usSource, CFG_SESSION_NONE);
    if (DEP_GetSessionCB(usSource) && !HasChanges(usSource))
        RenewCandidate(usSource, pstLocal);
}

uint32_t InRoot(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    return uiVrID ? CFG_ERR_SESSION_IS_NOT_EXIST : CFG_OK;
}

} // namespace

uint32_t CFG_QuerySpecificUnCommitedConfigReady(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CMF_Debugging(8, 0, "info", "CFG QuerySpecificUnCommitedConfigReady start");
    const uint16_t usTarget = CfgiHead(pstReq)->usSessionId, usSource = SourceOf(pstReq);
    if (uint32_t uiRet = CFG_SpecificSyncPreCheck(usTarget, usSource, pstLocal))
        return CFG_CreateSpecificSyncReadyRsp(pstReq, CFG_DB_NONE, uiRet, pstLocal, ppstRsp);
    uint32_t uiRet = TakeOverChanges(usSource, usTarget);
    if (!uiRet)
        uiRet = StartWorker(pstReq, pstLocal);
    if (!uiRet)
        return CFG_OK; // the answer comes with the worker's end
    CMF_Debugging(8, 0, "info", "CFG QuerySpecificUnCommitedConfigReady failed, uiRet = 0x%x", uiRet);
    GiveBackChanges(usSource, usTarget);
    CFG_SpecificSyncClear(usTarget, pstLocal);
    return CFG_CreateSpecificSyncReadyRsp(pstReq, CFG_DB_NONE, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_QuerySpecificUnCommitedConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal,
                                               DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstContext->pMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    if (IsRunning(pstContext->usSessionId, pstContext->uiTransNo, pstLocal))
        LeaveChangesToRequester(pstLocal);
    EndSpecificSync(*pstContext, pstLocal);
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstContext->pMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_OK, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

uint32_t CFG_SpecificSynFinishMsgProc(CFG_SYNDIFF_TASK *pstTask, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp)
{
    if (!pstTask || !pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    if (!IsRunning(pstTask->usSessionId, pstTask->uiTransNo, pstLocal)) // given up while the worker was at it
        return CFG_OK;
    const uint32_t uiRet =
        CFG_CreateSpecificSyncReadyRsp(pstReq, pstTask->uiTdbId, pstTask->uiResult, pstLocal, ppstRsp);
    if (pstTask->uiResult || uiRet)
        CFG_SpecificSyncClear(pstTask->usSessionId, pstLocal);
    return uiRet;
}

uint32_t CFG_SpecificSyncPreCheck(uint16_t usTarget, uint16_t usSource, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stHa.stSpecificSync.uiTdbId != CFG_DB_NONE) {
        Note("SpecificSyncExist", pstLocal->stHa.stSpecificSync.uiTdbId);
        return RUNS_ALREADY;
    }
    CFG_SESSION_CB *pstSource = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSource, &pstSource))
        return Fail(uiRet, "GetSession");
    if (!CFG_IsUserSession(pstSource))
        return CFG_ERR_SESSION_IS_NOT_EXIST;
    for (uint16_t usSessionId : {usTarget, usSource})
        if (uint32_t uiRet = InRoot(usSessionId, pstLocal))
            return uiRet;
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget);
    if (!pstTarget || pstTarget->usState != CFG_SESSION_STATE_IDLE || pstSource->usState != CFG_SESSION_STATE_READY)
        return CFG_ERR_SESSION_STATE_INVALID;
    uint32_t uiEmpty = 0;
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSource, &uiEmpty))
        return Fail(uiRet, "IsNullDepository");
    return uiEmpty ? CFG_ERR_NULL_DEPOSITORY : CFG_OK;
}

void EndSpecificSync(const CFG_WAIT_MSG_BUF &stQuery, CFG_LOCAL_DATA *pstLocal)
{
    if (IsRunning(stQuery.usSessionId, stQuery.uiTransNo, pstLocal))
        CFG_SpecificSyncClear(stQuery.usSessionId, pstLocal);
}

bool AreChangesLent(uint16_t usSessionId, const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SPECIFIC_SYNC &stSync = pstLocal->stHa.stSpecificSync;
    return stSync.uiTdbId != CFG_DB_NONE && stSync.usSource == usSessionId;
}

void CFG_SpecificSyncClear(uint16_t usTarget, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_SPECIFIC_SYNC &stSync = pstLocal->stHa.stSpecificSync; stSync.usTarget == usTarget) {
        GiveBackChanges(stSync.usSource, usTarget);
        CMF_TPC_CloseDB(stSync.uiTdbId);
        CMF_TPC_DropDB(CFG_SPECIFIC_SYNC_DB_NAME, 1);
        stSync = {};
    }
    DropCandidate(usTarget, pstLocal);
    DEP_SessinoSetIncrSyncTargetDBId(usTarget, CFG_DB_NONE);
    Report(DEP_SessionUpdateActiveVrToDomainVr(usTarget, pstLocal), "UpdateActive");
}

uint32_t CFG_CreateSpecificTdb(uint32_t *puiDbId, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    memcpy(szName, CFG_SPECIFIC_SYNC_DB_NAME, sizeof(CFG_SPECIFIC_SYNC_DB_NAME));
    return CFG_CreateCfgDB(szName, "", pstLocal, puiDbId);
}

uint32_t CFG_SynCfgDiffThreadCall(DMS_MSG *pstReq, CFG_SYNDIFF_TASK *pstTask, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLib = pstLocal ? pstLocal->stQuery.uiSynDiffLib : 0;
    if (!uiLib || !pstReq || !pstTask)
        return Fail(CFG_ERR_PARA_NULLPTR, "SynDiffLib");
    std::unique_ptr<void, void (*)(void *)> pvRequest(CMF_MsgHolder_Construct(pstReq), CMF_MsgHolder_Destruct);
    if (!pvRequest) {
        CFG_DEBUG("SynCfgDiffThread: prepare Thread Message failed!, uiRet = %d \n", CFG_ERR_COPY_MSG_FAILED);
        return CFG_ERR_COPY_MSG_FAILED;
    }
    const uint32_t uiThread = MTHREAD_GetThread(uiLib);
    if (uiThread == 0 || uiThread > CFG_SYNDIFF_THREAD_NUM)
        return Fail(CFG_INFO_NO_SAVE_THREAD, "GetThread");
    CFG_SYNDIFF_SLOT &stSlot = pstLocal->stQuery.astSynDiffSlot[uiThread - 1];
    stSlot.uiThreadId = uiThread;
    stSlot.stTask = *pstTask;
    stSlot.stTask.pvRequest = pvRequest.get();
    if (uint32_t uiRet = MTHREAD_AddTaskDataByThread(uiLib, uiThread, &stSlot.stTask, 0)) {
        stSlot.stTask.pvRequest = nullptr;
        MTHREAD_ReleaseThread(uiLib, uiThread);
        return Fail(uiRet, "AddTaskData");
    }
    pvRequest.release(); // the worker's, until its finish message
    return CFG_OK;
}

uint32_t CFG_CreateSpecificSyncReadyRsp(DMS_MSG *pstReq, uint32_t uiDbId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("\r\n[INCR_SYN] CFG_CreateSpecificSyncReadyRsp: uiTDBID %u\r\n", uiDbId);
    if (uiRet) {
        *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
        return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    }
    const uint32_t uiOwner = CFG_CommMsgSendIdGet(pstReq);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstReq, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(READY_BLOCKS), pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    CFG_CFGI_BLOCK *pstFirst = nullptr;
    CFG_GetNextBlock(pstReq, &pstFirst);
    const READY_BLOCKS stReady{{CFG_BLOCK_RESULT, sizeof(CFG_CFGI_RESULT)},
                               {},
                               {pstFirst ? pstFirst->usType : uint16_t(0), sizeof(uiDbId)},
                               uiDbId};
    memcpy(CfgiHead(pstRsp) + 1, &stReady, sizeof(stReady));
    CfgiHead(pstRsp)->usBlockNum = 2;
    *ppstRsp = pstRsp;
    return CFG_OK;
}
