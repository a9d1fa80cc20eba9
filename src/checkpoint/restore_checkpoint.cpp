/*
 * Takes a checkpoint of the configuration that runs after a start and records it if it differs
 * from the newest one. CFG_NotifyDbmsSaveRestoreCkp asks the DBMS component to save a file named
 * after PreCommitId, and the restore timer repeats the request until an answer settles it. The
 * answer passes through three functions that find out whose it is. If the CRCs differ, a query for
 * the real difference follows, and its answer comes to EndRestoreCheckpoint. Both ways meet in
 * End, which records or notes the state, sees to the lock and deletes the temporary session.
 */
#include "checkpoint/restore_checkpoint.h"

#include <algorithm>
#include <utility>

#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_exchange.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_request.h"
#include "checkpoint/difference_text.h"
#include "checkpoint/management_file.h"
#include "checkpoint/user_label.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "platform/model/point.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t RETRY_MS = 500; // commits wait as long
// Five minutes. A request that went out but was not settled by then is sent again by
// CFG_SaveRestoreCkpTimeout.
constexpr uint32_t ANSWER_MS = 300000;

// Asks for the checkpoint, or puts it off. Either way the timer asks again, so the session never
// keeps its lock for nothing.
uint32_t AskDbms(CFG_VS_CKP_CB &stCkpCb, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Only a request that has really gone out raises the wait to ANSWER_MS. While a batch backup
    // runs, or after a failed send, the next try comes after 500 ms.
    uint32_t uiWaitMs = RETRY_MS;
    if (!IsBatchRunning(pstLocal->stBackupCb)) {
        if (uint32_t uiRet =
                CFG_SendSaveCkpReq(usSessionId, 0, pstLocal->uiDbmsCid, CkpFileName(stCkpCb.PreCommitId), pstLocal))
            Fail(uiRet, "SendSaveCkp");
        else
            uiWaitMs = ANSWER_MS;
    }
    // The caller learns of a failed timer only. A failed send is merely logged, since the timer
    // repeats it.
    return CFG_TimerSaveRestoreCkp_Start(pstLocal, usSessionId, uiWaitMs, uiVrID);
}

// Does not release the lock: callers have done so before, or have left it to the notify of the
// standby event. The timer is stopped because its owner is the session that has just been deleted.
void EndSession(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    // Cleared only if it names this session; another one may be entered there.
    if (pstLocal->usDataReadySsnId == usSessionId)
        pstLocal->usDataReadySsnId = CFG_SESSION_NONE;
    CFG_TimerSaveRestoreCkp_Stop(uiVrID, pstLocal);
}

// For an answer that comes while a batch backup runs. The answer is dropped, and the timer has the
// whole checkpoint requested anew under the same PreCommitId.
uint32_t AskAgain(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_TimerSaveRestoreCkp_Start(pstLocal, usSessionId, RETRY_MS, uiVrID);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Without a timer nothing would come back to this session.
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return Fail(uiRet, "TimerSave");
}

// Records the restored configuration unless it is the newest checkpoint's. After 0 with bSaveCkp 1
// there is something to tell the standby.
uint32_t Record(CFG_VS_CKP_CB &stCkpCb, uint16_t usSessionId, const CFG_CKP_SAVE_RESULT &stSaved,
                CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    // Having no newest checkpoint at all is an error here, not a reason to record the first one.
    const CFG_CKP_INFO *pstNewest = GetNewestCkp(stCkpCb.uiVsId, pstLocal);
    if (!pstNewest)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLast");
    CFG_DEBUG("last crc %u, restore->uiFileCRC %u", static_cast<uint32_t>(pstNewest->stRec.uiCkpCrc),
              static_cast<uint32_t>(stSaved.uiCrc));
    // The CRC alone decides. EndRestoreCheckpoint relies on this: when no difference was found it
    // passes the newest checkpoint's CRC instead of the file's, so that this branch is taken.
    if (pstNewest->stRec.uiCkpCrc == stSaved.uiCrc) // what the start has replayed has its checkpoint already
        return CFG_SetOnePhaseConfigInfo(0, CFG_SESSION_NONE, OwnLogicalSystem(), stCkpCb.uiVsId, pstLocal);
    // The file was saved under PreCommitId, so the record must carry the same number to find it.
    const CFG_CKP_UPDATE_REQ stReq{.uiCommitId = stCkpCb.PreCommitId, .uiKind = CFG_CKP_KIND_RESTORE};
    return Report(CFG_UpdateCkpInfoOnCommit(usSessionId, 0, &stReq, &stSaved, &stUpdate, 0, pstLocal),
                  "SaveResCkpFail");
}

// There was no room for what runs, or it runs only until the next start. Unless it is the newest checkpoint's, the next
// commit or rollback keeps its state.
void KeepLater(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstNewest = GetNewestCkp(uiVrID, pstLocal);
    CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(uiLrID, uiVrID, pstLocal);
    // A CRC of 0 means none is known, so nothing can be said about what runs and an earlier note
    // stays as it is.
    if (!uiCrc || !pstNewest || !pstInfo)
        return;
    // With a newest CRC of 7 and a running one of 9, uiOnePhase becomes at least
    // CFG_COMMIT_NOT_KEPT, and a higher value that is already there stays. With 7 and 7 it goes
    // back to 0.
    const bool bAhead = pstNewest->stRec.uiCkpCrc != uiCrc;
    pstInfo->uiOnePhase = bAhead ? std::max(pstInfo->uiOnePhase, CFG_COMMIT_NOT_KEPT) : 0;
    CMF_GetCurrentTime(&pstInfo->stTime);
    pstInfo->szUserName[0] = '\0'; // nobody knows any more whose commit it was
    if (!PLT_DmDoPointsWait())     // else the next start may have what the note is about
        NoteStateAhead(uiVrID, pstLocal);
}

// Another version of the product tells the same configuration by another text. So the DBMS component is asked what
// differs from the newest checkpoint; false: nothing that this would find out.
bool AskForDifference(CFG_VS_CKP_CB &stCkpCb, uint16_t usSessionId, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstNewest = GetNewestCkp(stCkpCb.uiVsId, pstLocal);
    Block<CFG_CFG_DIFF_CURSOR> cursor(NewBlock<CFG_CFG_DIFF_CURSOR>(pstLocal));
    // Equal CRCs need no query; End comes to the same result by itself.
    if (!pstNewest || !cursor || pstNewest->stRec.uiCkpCrc == uiCrc)
        return false;
    // The left side is the file of the newest checkpoint; it is compared with the running
    // configuration.
    cursor->uiDiffKind = CFG_DIFF_CKP_RUNNING;
    cursor->uiCrcLeft = pstNewest->stRec.uiCkpCrc;
    CopyText(cursor->acFileLeft, CkpFileName(pstNewest->stRec.uiCommitId).sz);
    DMS_MSG *pstReq = nullptr;
    // True only if the query was built and sent; the caller then leaves the rest to
    // EndRestoreCheckpoint. After false it goes by the CRC alone.
    return CFG_CreateQueryCfgDiffReqMsg(usSessionId, cursor.get(), 0, 1, pstLocal, &pstReq) == CFG_OK &&
           CFG_MsgSend(pstLocal->uiDbmsCid, pstReq, pstLocal) == CFG_OK;
}

// The event's notify releases the lock and frees the record.
uint32_t BackUpAndUnlock(uint16_t usSessionId, Block<CFG_CKP_UPDATE_REC> update, CFG_LOCAL_DATA *pstLocal)
{
    // Read before the record is moved away, because unlocking after a failure still needs both.
    const uint32_t uiLrID = update->uiLrID, uiVrID = update->uiVrID;
    const uint32_t uiRet = HandToStandby(CFG_BAKEVT_VS_RESTORE_CKP, std::move(update), pstLocal, usSessionId);
    // If the event was not handed over, no notify will release the lock, so it is done here.
    if (uiRet)
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    return uiRet;
}

// Every finished restore checkpoint ends here. Either a record is made and handed to the standby,
// which takes the lock along, or the lock is released at once and the saved file is deleted. A
// failed save only leaves a note by KeepLater that the running state has no checkpoint yet.
uint32_t End(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, const CFG_CKP_SAVE_RESULT &stSaved,
             CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    uint32_t uiResult = stSaved.uiResult;
    const bool bWaits = PLT_DmDoPointsWait(); // unless somebody commits, the next start has what the newest one has
    if (uiResult) {
        Fail(uiResult, "SaveResCkpFail");
        LogMissingCheckpoint(uiResult, uiVrID, pstLocal);
    } else if (!bWaits) {
        // Both pointers are checked in this chain because Record gets them as references.
        uiResult = !pstCkpCb ? Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs")
                   : !update ? Fail(CFG_ERR_MALLOC_FAILED, "Malloc failed")
                             : Record(*pstCkpCb, usSessionId, stSaved, *update, pstLocal);
    }
    // Also after a failure in Record: the file exists then, but no checkpoint stands for it.
    if (uiResult || bWaits)
        KeepLater(uiLrID, uiVrID, stSaved.uiCrc, pstLocal);
    // update can be used here without a test of its own: a result of CFG_OK without bWaits means
    // that the chain above has found it allocated.
    if (uiResult == CFG_OK && !bWaits && update->bSaveCkp) {
        uiResult = BackUpAndUnlock(usSessionId, std::move(update), pstLocal);
    } else {
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
        if (pstCkpCb) // saved in vain
            CFG_DeleteCkpFile(uiVrID, CkpFileName(pstCkpCb->PreCommitId), pstLocal);
    }
    // Comes last, as both branches still pass on the session's number.
    EndSession(usSessionId, uiVrID, pstLocal);
    return uiResult;
}

} // namespace

uint32_t CFG_NotifyDbmsSaveRestoreCkp(uint32_t, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // If no number can be allocated, neither request nor timer exists yet, and the session with
    // its lock stays the caller's affair.
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_AllocNewCommitId(uiVrID, &uiCommitId, pstLocal))
        return uiRet;
    return Report(AskDbms(*CFG_GetCurVsCkpCb(uiVrID, pstLocal), uiVrID, usSessionId, pstLocal), "TimerSaveRest");
}

// Runs when a request was put off, could not be sent or was not settled in time. It starts again
// with the save, even if only the answer to the difference query was outstanding.
uint32_t CFG_SaveRestoreCkpTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    // No owner means that no session waits for a restore checkpoint, which is not an error.
    if (!pstPara || pstPara->ullOwner == CFG_SESSION_NONE)
        return CFG_OK;
    const auto usSessionId = static_cast<uint16_t>(pstPara->ullOwner);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Stopped before AskDbms starts it anew. The virtual system it belongs to is known only
    // through the session, hence the lookup first.
    CFG_TimerSaveRestoreCkp_Stop(uiVrID, pstLocal);
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCbBySsnId(usSessionId, pstLocal);
    if (!pstCkpCb) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetVsCkpCb");
        return CFG_OK;
    }
    // A commit may have come between and taken the number: its file must not be written over.
    const CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal);
    if (pstNewest && pstNewest->stRec.uiCommitId == pstCkpCb->PreCommitId) {
        // With PreCommitId 12 and a newest record 12 in the normal list, the restore checkpoint is
        // given up without an error.
        CFG_UnLockSsn(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
        EndSession(usSessionId, uiVrID, pstLocal);
        return CFG_OK;
    }
    uint32_t uiRet = AskDbms(*pstCkpCb, uiVrID, usSessionId, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // AskDbms fails only if the timer did not start, so nobody would wake this session again.
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return Fail(uiRet, "TimerSaveRest");
}

uint32_t CFG_SaveCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    uint32_t uiCompType = 0;
    CFG_GetAgentCompTypeBySsID(usSessionId, &uiCompType, pstLocal);
    // Answers for temporary sessions go on to the automatic or the restore checkpoint. Ordinary
    // sessions and those of the OPS component can only have asked for a checkpoint with a user
    // label.
    if (CFG_IsSysTempSession(pstSession) && uiCompType != CFG_COMP_TYPE_OPS)
        return CFG_SaveTempSessionCkpRspProc(pstRsp, pstLocal);
    DMS_MSG *pstNone = nullptr;
    return Report(CFG_SaveUserLabelCkpRspProc(pstRsp, pstLocal, &pstNone), "SaveUserLabelCkp");
}

// Separates automatic checkpoints from the restore checkpoint, both of which use temporary
// sessions. If the virtual system or its control block can't be found, the session is deleted,
// since the answer can't be assigned to either.
uint32_t CFG_SaveTempSessionCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(uiRet, "GetDomainID");
    }
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCkpError");
    }
    CFG_CYCLE_CKP_CB &stCycle = pstCkpCb->stCycle;
    // The session number counts only while usState is not 0. Whatever the automatic checkpoint
    // does not claim is taken for the restore checkpoint.
    return stCycle.usState != 0 && stCycle.usSessionId == usSessionId
               ? CFG_CycleCkp_ProcCkpRsp(pstRsp, &stCycle, pstLocal)
               : CFG_SaveRestoreCkpRspProc(pstRsp, pstLocal);
}

uint32_t CFG_SaveRestoreCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // An answer for an ordinary session is noted and dropped without an error.
    if (!CFG_IsSysTempSession(pstSession)) {
        Note("InvaildSaveRsp", usSessionId);
        return CFG_OK;
    }
    // The session can still live on in this state for a while, through a repeated request or the
    // difference query.
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    if (IsBatchRunning(pstLocal->stBackupCb))
        return AskAgain(usSessionId, uiVrID, pstLocal);
    CFG_CKP_SAVE_RESULT stSaved{};
    // The timer that AskDbms set is still running, so an unreadable answer leads to another
    // request later.
    if (!ReadSavedCheckpoint(pstRsp, stSaved))
        return Fail(CFG_ERR_PARA_INVALID, "GetBlockNum");
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    // Once the query is out, its answer ends the matter. If that never comes, the same timer asks
    // for the checkpoint again.
    if (pstCkpCb && stSaved.uiResult == CFG_OK && AskForDifference(*pstCkpCb, usSessionId, stSaved.uiCrc, pstLocal))
        return CFG_OK;
    return End(usSessionId, uiLrID, uiVrID, stSaved, pstLocal);
}

// The restore timer's owner is the session that AskDbms set it for, so no state of the session
// itself has to be kept. False if the session or its control block is gone.
bool IsRestoreCheckpoint(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_VS_CKP_CB *pstCkpCb = pstSession ? CFG_GetCurVsCkpCb(pstSession->uiVrId, pstLocal) : nullptr;
    return pstCkpCb && pstCkpCb->stRestoreTimer.stPara.ullOwner == usSessionId;
}

// To be called only after IsRestoreCheckpoint has said yes for this session: session and control
// block are used here without a check.
uint32_t EndRestoreCheckpoint(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    const uint32_t uiLrID = DEP_GetSessionCB(usSessionId)->uiLrId, uiVrID = DEP_GetSessionCB(usSessionId)->uiVrId;
    if (IsBatchRunning(pstLocal->stBackupCb))
        return AskAgain(usSessionId, uiVrID, pstLocal);
    const CkpFileName name(CFG_GetCurVsCkpCb(uiVrID, pstLocal)->PreCommitId);
    char szPath[CFG_PATH_LEN];
    uint32_t uiCrc = 0;
    // The CRC from the save answer was not kept while the query ran, so it is worked out again
    // from the file. A failure goes to End as the result of the save.
    uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, name, uiVrID);
    if (!uiRet)
        uiRet = CMF_GetZipCfgFileCRC(szPath, &uiCrc);
    // An answer in several parts has something to report, so the first part already proves a
    // difference. A failed query counts as a difference too: better a checkpoint too many than a
    // state that is lost.
    const bool bMore = CMF_GetTransType(pstRsp) == CFG_MSGTRANS_TYPE_MID_RSP;
    bool bDiffers = bMore || CFG_GetCfgiMsgRst(pstRsp) != CFG_OK;
    ForEachDiffText(pstRsp, [&](std::string_view text) {
        bDiffers |= !text.empty();
        return CFG_OK;
    });
    if (bMore) {
        // The remaining parts are called off, because End deletes the session they would come to.
        CFG_WAIT_MSG_BUF stQuery{};
        stQuery.usSessionId = usSessionId;
        CFG_SendCancelQueryCfgDiff(&stQuery, pstLocal);
    }
    // With a file CRC of 5, a newest CRC of 9 and no difference, 9 is passed on. Record and
    // KeepLater then both see equal CRCs: no record is made, and no state is noted as ahead.
    if (const CFG_CKP_INFO *pstNewest = GetNewestCkp(uiVrID, pstLocal); pstNewest && !bDiffers)
        uiCrc = pstNewest->stRec.uiCkpCrc;
    return End(usSessionId, uiLrID, uiVrID, {uiRet, uiCrc}, pstLocal);
}
