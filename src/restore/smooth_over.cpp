/*
 * Finishes the restore of a start when the component's queue is empty. CFG_SmoothOver sets up the
 * verification codes, takes a shared lock and asks the ADM components to fetch their data; if
 * requests still wait, it sets ucSmoothOverDue, and ResumeSmoothOver calls it again later. A
 * failure on the way skips the steps after it. Apart from that chain,
 * CFG_MakeNeedBuildRunRestorVsList collects the detached virtual systems that need a replay.
 */
#include "restore/smooth_over.h"

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/role/self_failure.h"
#include "session/lock/lock.h"
#include "vs/description.h"
#include "vs/system_start.h"

namespace
{

constexpr uint32_t PERF_SMOOTH_OVER = 7;

// Both database identifiers must be known before either table is set up, and the first failure
// ends the work.
uint32_t InitVerificationCodes(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMasterDbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        return Fail(uiRet, "GetMasterDBID");
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    if (uint32_t uiRet = MIM_InitLocVeriCodeTableRec(uiMasterDbId, uiRdbId, pstLocal))
        return Fail(uiRet, "InitLocVeriCode");
    return Report(MIM_InitCompVeriCodeTableRec(uiMasterDbId, uiRdbId, pstLocal), "InitCompVeri");
}

} // namespace

// Every failure, be it in preparing the request or in taking the lock, ends in the same three
// reports, so a caller need not report it again.
uint32_t LockUntilPartnersAreReady(uint32_t uiLrID, const char *szRecord, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    uint32_t uiRet = CFG_SetLockEvent(0, CFG_LOCK_SHARED, CFG_ERR_FIRST_BUILDRUN_LOCK, &stReq, pstLocal);
    if (uiRet) {
        Fail(uiRet, "FirBlrLkFail");
    } else {
        stReq.IsReLock = 0;
        stReq.IsWait = 0;
        uiRet = CFG_Lock(uiLrID, 0, &stReq, pstLocal);
        // A system that is locked already counts as success, since agents are kept out then too.
        if (uiRet == CFG_OK || uiRet == CFG_ERR_SYSTEM_LOCKED)
            return CFG_OK;
        Fail(uiRet, "CFG_Lock");
    }
    LogTrouble(uiRet, szRecord, pstLocal);
    WarnOnConsole(pstLocal, "%s", szText);
    ReportSelfFailure(CFG_SELF_FAILURE_START, uiRet, szText, pstLocal);
    return uiRet;
}

// Stops at the first component that can't be asked. Of three, if the second fails, the first has
// its request and the third gets none. An empty list is a success.
uint32_t AskAdms(CFG_LOCAL_DATA *pstLocal)
{
    DEP_PID_LIST stAdms{};
    if (uint32_t uiRet = DEP_SelectParallelPid(CFG_COMP_TYPE_ADM, &stAdms))
        return Fail(uiRet, "SelectParallel");
    // Takes over the list of process identifiers, so that the return from inside the loop frees it
    // too.
    Block<uint32_t> adms(stAdms.puiPid);
    for (uint32_t uiAt = 0; uiAt < stAdms.usCount; ++uiAt) {
        const uint32_t uiRet = CFG_SendDataReadyReq(stAdms.puiPid[uiAt], 0, CFG_DATA_READY_PEER, pstLocal);
        // Reported before the result is tested, so failed requests show up as well.
        CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_DATA_READY, uiRet);
        if (uiRet)
            return Fail(uiRet, "SendData");
    }
    return CFG_OK;
}

// A result of CFG_OK may mean just that the step has been put off; ucSmoothOverDue tells the two
// apart.
uint32_t CFG_SmoothOver(CFG_LOCAL_DATA *pstLocal)
{
    uint8_t &ucDue = pstLocal->stRestore.ucSmoothOverDue;
    // Written on each call: a run with an empty queue also clears the mark that an earlier one has
    // left.
    ucDue = !CFG_IsNullQueue(pstLocal->SmtQID, pstLocal);
    if (ucDue) {
        CFG_DEBUG("CFG component 0x%08x is not null queue \r\n", pstLocal->ThisCid);
        return CFG_OK;
    }
    CFG_DEBUG("CFG component 0x%08x finish smooth ...\r\n", pstLocal->ThisCid);
    uint32_t uiLrID = 0;
    // Without a logical system number there are no codes to set up, and the step goes on. From
    // here uiRet holds the first failure, and each further step is tried only while it is CFG_OK.
    uint32_t uiRet = pstLocal->uiLrID ? InitVerificationCodes(pstLocal) : CFG_OK;
    if (uiRet == CFG_OK && (uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID)))
        Fail(uiRet, "GetEnvValue");
    // Returns at once because the lock function has reported its failure itself; the report below
    // would be a second one.
    if (uiRet == CFG_OK && (uiRet = LockUntilPartnersAreReady(uiLrID, "CFG-Smooth-Over get lock wrong",
                                                              "lock system failed for smoothover", pstLocal)))
        return uiRet;
    // The answer of the last ADM is what would end the lock. If the requests can't all be sent, it
    // is given back here.
    if (uiRet == CFG_OK && (uiRet = AskAdms(pstLocal)))
        CFG_UnLock(uiLrID, 0, 0, CFG_UNLOCK_PLAIN, pstLocal);
    // The request that brought the start here is gone: no time-out would notice that it stands still.
    if (uiRet)
        ReportStartStopped(uiRet, "notify adm data-ready wrong...", "notify dataready failed", pstLocal);
    MIM_UpdateStartupPerfNode(PERF_SMOOTH_OVER, 0, 0);
    return uiRet;
}

// The result can be dropped, since CFG_SmoothOver reports a failed start itself. It also clears
// the mark, so the step is not repeated after the next message.
void ResumeSmoothOver(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stRestore.ucSmoothOverDue && CFG_IsNullQueue(pstLocal->SmtQID, pstLocal))
        CFG_SmoothOver(pstLocal);
}

// A failure part of the way leaves the systems added so far in the list.
uint32_t CFG_MakeNeedBuildRunRestorVsList(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    uint32_t uiNum = 0;
    CMF_VS_REC *pstRec = nullptr;
    const uint32_t uiRet = CFG_GetAllVrRecByMode(CFG_DB_NONE, uiRdbId, CFG_VS_MODE_DETACHED, &uiNum, &pstRec, pstLocal);
    // Takes the records before the result is looked at, so that each return below frees them.
    Block<CMF_VS_REC> records(pstRec);
    // Having no detached virtual system is the ordinary case and not an error.
    if (uiRet == PLT_ERR_NOT_FOUND) {
        CFG_DEBUG("No dettach vs need to buildrun restore. \r\n");
        return CFG_OK;
    }
    if (uiRet)
        return Fail(uiRet, "GetAllVrRec");
    CFG_DEBUG("Total  %u vs need to buildrun restore. \r\n", uiNum);
    for (uint32_t uiAt = 0; uiAt < uiNum; ++uiAt) {
        // Works on a copy: the number of the logical system is replaced by the caller's, and the
        // record read from the database stays as it was.
        CMF_VS_REC stEntry = pstRec[uiAt];
        stEntry.uiLsId = uiLrID;
        if (uint32_t uiAdd = CFG_VsAddOne2BuildrunRestore(&stEntry, pstLocal))
            return Fail(uiAdd, "AddOne2Buildrun");
        CFG_DEBUG("Add one vs to buildrun list. Vrid = %u. \r\n", stEntry.uiVsId);
    }
    return CFG_OK;
}
