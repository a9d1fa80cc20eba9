// A commit passes through backup events, so that the standby can take over at each stage. Each
// event's notify carries the commit on, whatever became of the standby. Without a standby that
// happens inside the call that starts the event: the commit may be over when it returns.
#include "backup/event/commit_event.h"

#include "backup/batch/batch_item.h"
#include "backup/execute.h"
#include "backup/type/save_state_type.h"
#include "checkpoint/control_block.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/user_label.h"
#include "commit/commit_effect.h"
#include "commit/commit_end.h"
#include "commit/pre_commit.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/model/result_table.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t LUA_PATCH_BACKUP = 19;

// The rollback for which the command line works in this session, or null.
uint32_t FindRollback(uint16_t usSessionId, uint32_t uiVrID, CFG_ROLLBACK_HANDLE *&pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Null together with CFG_OK means an ordinary commit. A handle is returned only if the session
    // is marked for a rollback, the virtual system has a current one, and that one names this very
    // session; a rollback run from another session does not count.
    pstHandle = nullptr;
    uint32_t uiIsRollback = 0;
    if (uint32_t uiRet = CFG_GetSessionRollback(usSessionId, &uiIsRollback, pstLocal))
        return Fail(uiRet, "SessionRollback");
    CFG_ROLLBACK_HANDLE *pstCur = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (uiIsRollback && pstCur && pstCur->TempSessionForCli == usSessionId)
        pstHandle = pstCur;
    return CFG_OK;
}

// Everything that the session has in its depository, each object with a walk of its own.
uint32_t AppendDepository(CFG_BAK_TRANS *pstTrans, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    bool bPatchMim = DEP_SessionIsPatchMim(usSessionId);
    const struct {
        uint16_t usType;
        bool bWanted;
    } astObj[] = {
        {CFG_BACKUP_TYPE_DEP_DB, true},           {CFG_BACKUP_TYPE_OPER_VR, DEP_IsOperateVR(usSessionId)},
        {CFG_BACKUP_TYPE_MASTER_ATOM, bPatchMim}, {CFG_BACKUP_TYPE_RESULT, true},
        {CFG_BACKUP_TYPE_PUB_DIM, true},          {CFG_BACKUP_TYPE_ATOM, true},
        {CFG_BACKUP_TYPE_INDEX_BOOK, true},       {CFG_BACKUP_TYPE_INDEX_MNG, true},
    };
    // Only the session is set; the walks start from the cursor's initial state.
    CFG_BAK_DEP_CURSOR stCursor{.usSessionId = usSessionId};
    // The order of the table is the order in the transaction. An object that is not wanted counts
    // as a success and is passed over; the first real failure ends the loop.
    for (const auto &stObj : astObj) {
        uint32_t uiRet = stObj.bWanted ? CFG_AppendObj2BakTransByPtrData(pstTrans, stObj.usType, &stCursor,
                                                                         sizeof(stCursor), pstLocal)
                                       : CFG_OK;
        // A failure with the master atoms is also noted in the record of patch errors, in addition
        // to the usual report below.
        if (uiRet && stObj.usType == CFG_BACKUP_TYPE_MASTER_ATOM)
            CMF_DBG_InsertLuaPatchErrInfo(LUA_PATCH_BACKUP, uiRet, pstLocal->ThisCid);
        if (uiRet)
            return Fail(uiRet, "Obj2BakTrans");
    }
    return CFG_OK;
}

// The first checkpoint of a virtual system is in no list yet. Its record travels with it: a board that takes over
// and finishes the commit could not go back to what was before otherwise.
uint32_t AppendBaseCheckpoint(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb || !pstCkpCb->pstBase)
        return CFG_OK;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CFG_GetCkpNumExt(&uiNum, &pstCkpCb->stNormalList, pstLocal))
        return Fail(uiRet, "GetCkpNum");
    // Once the normal list has an entry, the base is no longer the only checkpoint, and nothing
    // extra is sent.
    if (uiNum)
        return CFG_OK;
    if (uint32_t uiRet = CFG_BakBaseCkpFile(pstTrans, pstCkpCb->pstBase->stRec.uiCommitId, uiVrID, pstLocal))
        return Fail(uiRet, "BakBaseCkpFile");
    // The management file is written first because the next step sends it. If writing fails, the
    // commit goes on without it and the failure is only reported, whereas a failure to append
    // either file makes the compose fail.
    if (Report(CFG_SaveNomalCkpMngInfo(uiVrID, pstCkpCb, pstLocal), "SaveCkpMng"))
        return CFG_OK;
    return Report(CFG_BakCkpMngFile(pstTrans, CFG_CKP_MNG_FILE, uiVrID, pstLocal), "BakCkpMngFile");
}

// What a standby needs to carry on the rollback that this commit belongs to.
uint32_t AppendRollback(CFG_BAK_TRANS *pstTrans, CFG_ROLLBACK_HANDLE *pstHandle, uint32_t uiVrID,
                        CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_ROLLBACK, pstHandle,
                                                         sizeof(*pstHandle), pstLocal))
        return Fail(uiRet, "AppendObj");
    if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_ROLLBACK_RESULT_FILE, uiVrID, pstLocal))
        return Fail(uiRet, "BakCkpMngFile");

    // The handle and the result file go for each type. A trial also needs the state of its test
    // run, and a rollback to a file needs that file; the other types need nothing more.
    switch (pstHandle->uiRollbackType) {
    case CFG_ROLLBACK_TESTRUN: {
        const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
        if (!pstTestrun)
            return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");
        return AppendTrial(pstTrans, *pstTestrun, pstLocal);
    }
    case CFG_ROLLBACK_CFG_FILE:
    case CFG_ROLLBACK_RESET_FILE: {
        return Report(CFG_BakConfigReplaceFile(pstTrans, pstHandle->aucFileName, uiVrID, pstLocal), "BakReplaceFile");
    }
    default:
        return CFG_OK;
    }
}

// Gives 0 when there is no commit context, or when the context has no info attached.
uint8_t ChangeLogOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    return pstCommit && pstCommit->pstInfo ? pstCommit->pstInfo->ucChangeLog : 0;
}

} // namespace

uint32_t CFG_Bakevt_PreCommitCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle is not the context but a key to it. The request is looked up again each time,
    // since it may have ended between the start of the event and this call.
    const CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pvHandle, pstLocal);
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal);
    if (pstRollback) {
        uint32_t uiIsRollback = 0;
        uint16_t usCliSession = pstRollback->TempSessionForCli;
        // A rollback without a command-line session is not asked about; uiIsRollback then stays 0
        // and no session state is added.
        if (usCliSession != CFG_SESSION_NONE)
            if (uint32_t uiRet = CFG_GetSessionRollback(usCliSession, &uiIsRollback, pstLocal))
                return Fail(uiRet, "SessionRollback");
        // When this commit comes from the command-line session of a rollback, the state of the
        // rollback's own work session has to travel too. It goes ahead of the record of the
        // committing session, which is sent in every case.
        if (uiIsRollback && usCliSession == pstContext->usSessionId)
            if (uint32_t uiRet =
                    CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_SESSION_STATE, pstRollback->Worksession, pstLocal))
                return Fail(uiRet, "AppendObj");
    }
    return Report(CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_SESSION_REC, pstContext->usSessionId, pstLocal),
                  "AppendObj");
}

uint32_t CFG_Bakevt_PreCommitNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The caller of the event hears of a failure on this board itself.
    if (uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK;
    // Unlike the next stage, this one hands the result of the backup on, so the commit's next step
    // can take it into account.
    return CFG_ContinuePreCommit(FindWaitingRequest(pvHandle, pstLocal), uiResult, pstLocal);
}

uint32_t CFG_Bakevt_CreateDepCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pvHandle, pstLocal);
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    uint16_t usSessionId = pstContext->usSessionId;
    // The depository comes first; the synchronisation object, the base checkpoint and the rollback
    // follow only where they apply. Any failure makes the whole compose fail.
    if (uint32_t uiRet = AppendDepository(pstTrans, usSessionId, pstLocal))
        return uiRet;

    uint32_t uiSsnType = 0;
    // A session whose type cannot be read is treated as one of another kind: the step is skipped
    // and the compose goes on. The mask leaves only the kind, so other bits of the type do not
    // disturb the comparison.
    if (!DEP_SessionGetSsnTypeBySessId(usSessionId, &uiSsnType) &&
        (uiSsnType & CFG_SSN_TYPE_KIND_MASK) == CFG_SSN_KIND_SYNC_VS)
        if (uint32_t uiRet = CFG_BakDestructSycLrObjNode(pstTrans, pstLocal))
            return Fail(uiRet, "SycLrObj");

    if (uint32_t uiRet = AppendBaseCheckpoint(pstTrans, pstContext->uiVrId, pstLocal))
        return uiRet;
    CFG_ROLLBACK_HANDLE *pstRollback = nullptr;
    if (uint32_t uiRet = FindRollback(usSessionId, pstContext->uiVrId, pstRollback, pstLocal))
        return uiRet;
    return pstRollback ? AppendRollback(pstTrans, pstRollback, pstContext->uiVrId, pstLocal) : CFG_OK;
}

uint32_t CFG_BakDestructSycLrObjNode(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SYC_OBJ_NODE *pstLast = nullptr;
    if (pstLocal->stBackup.pstSycObj) {
        // Relies on the used nodes being at the front of the list. With used, used, unused the
        // second node is remembered and the walk ends; a used node behind the gap would not be
        // seen.
        for (const CFG_SYC_OBJ_NODE &stNode : ListOf<CFG_SYC_OBJ_NODE>(pstLocal->stBackup.pstSycObj->stObjList)) {
            if (!stNode.ucUsed)
                break;
            pstLast = &stNode;
        }
    }
    if (!pstLast) {
        CFG_DEBUG("Do not need backup.\r\n");
        return CFG_OK;
    }
    // One identifier stands for the whole run of used nodes, namely that of the last. With no
    // list, or with an unused first node, nothing is sent and the result is still CFG_OK.
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_DELETE_SYNC_OBJ, pstLast->uiObjId, pstLocal);
}

// The status decides only how the outcome is logged. Each branch ends in the same continuation,
// and uiResult is not passed to it, so trouble with the standby does not stop the commit at this
// stage.
uint32_t CFG_Bakevt_CreateDepNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (uiStatus == CFG_BAK_NOTIFY_TIMEOUT)
        Fail(uiResult, "BackupTimeout");
    else if (uiStatus == CFG_BAK_NOTIFY_STANDBY_GONE)
        Note("BackpGone", uiResult);
    else if (uiStatus != CFG_BAK_NOTIFY_FINISHED)
        Fail(uiResult, "UnExpectEvt");
    return CFG_ContinueCreateDep(FindWaitingRequest(pvHandle, pstLocal), pstLocal);
}

uint32_t CFG_Bakevt_CommitCDBCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCommitCDB = static_cast<const CFG_COMMIT_CDB_BAK_CB *>(pvHandle);
    uint16_t usSessionId = pstCommitCDB->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    // Neither identifier is used below. The call serves as a check: if no domain can be found for
    // the session, nothing is appended.
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstCommitCDB->stRequest, pstLocal);
    // Tells the standby how the commit ended. It is built from the handle and the waiting request
    // and goes ahead of all other objects of this event.
    CFG_DESTROY_DEP_BAK stEnd{.usSessionId = usSessionId,
                              .ucChangeLog = ChangeLogOf(pstContext),
                              .ucIsTrial = pstContext && IsTrial(CommitContext(pstContext)),
                              .uiResult = pstCommitCDB->uiCommitRet};
    CFG_DEBUG("CFG_Bakevt_CommitCDBCompose, Append bak obj(CFG_BACKUP_TYPE_DESTROY_DEP), Commit result = 0x%x, "
              "Commit Session = 0x%x\r\n",
              pstCommitCDB->uiCommitRet, usSessionId);
    if (uint32_t uiRet =
            CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DESTROY_DEP, &stEnd, sizeof(stEnd), pstLocal))
        return Fail(uiRet, "TransPtrData");
    if (uint32_t uiRet = CFG_Bakevt_CommitCDBCompose_Part(pstTrans, pstLocal))
        return Fail(uiRet, "BakCommitPart");
    // Both start at 0 and the result of the query is not looked at, so 0 also covers the case that
    // nothing was filled in. That is why equality alone is not enough: 7 and 7 sends the
    // configuration point, while 5 and 7 or 0 and 0 do not.
    uint32_t uiBase = 0, uiLast = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    if (uiBase && uiBase == uiLast) // the commit is in the store already, and so it is to be on the standby
        if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CONFIG_POINT, 0, pstLocal))
            return Fail(uiRet, "ConfigPoint");

    // The payload is the full array of six 16-bit values, 12 bytes, with the session in the first
    // and zero in the other five.
    uint16_t ausInst[6] = {usSessionId};
    if (uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_BUILDRUN_INST, ausInst,
                                                         sizeof(ausInst), pstLocal))
        return Fail(uiRet, "BakTrans");
    // If the commit saved no checkpoint this adds nothing and succeeds; the objects above travel
    // all the same.
    return AppendCheckpoint(pstTrans, pstCommitCDB->stCkp,
                            {CheckpointFile::Base, CheckpointFile::New, CheckpointFile::Management}, pstLocal);
}

// Appends the part of a finished commit that does not depend on its session: the functions called
// here get neither the session nor the event's handle.
uint32_t CFG_Bakevt_CommitCDBCompose_Part(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CONFIG_ID, 0, pstLocal))
        return Fail(uiRet, "Obj2BakTrans");
    if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_USER_CONFIG, 0, pstLocal))
        return Fail(uiRet, "BakUsrCfgRec");
    if (uint32_t uiRet = CFG_BakBldrStart(pstTrans, nullptr, pstLocal))
        return Fail(uiRet, "BakBldrStart");
    // The object is sent with eight zero bytes as its payload, as no particular value belongs to
    // it here.
    uint64_t ullNone = 0;
    uint32_t uiRet =
        CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_BUILDRUN_VR, &ullNone, sizeof(ullNone), pstLocal);
    return uiRet ? Fail(uiRet, "TransPtrData") : CFG_OK;
}

// An error of the master takes precedence. Master 3 and standby 5 give 3, master 0 and standby 5
// give 5, and two zeros give 0 without a log entry; the text chosen for that last case is never
// used.
uint32_t CFG_GetCommitRetcodeFromMasterAndSlave(uint32_t uiMasterRet, uint32_t uiSlaveRet)
{
    const char *szWho = uiMasterRet ? "Commit master ret not ok." : "Commit slave ret not ok.";
    uint32_t uiRet = uiMasterRet ? uiMasterRet : uiSlaveRet;
    if (uiRet)
        CMF_DiagLogReportFailure(0, uiRet, "%s", szWho);
    return uiRet;
}

static uint32_t ResultOnBoth(uint32_t uiMasterRet, uint32_t uiSlaveRet, CFG_REQUEST_KEY stRequest,
                             CFG_LOCAL_DATA *pstLocal)
{
    // Only a commit that succeeded here and failed on the standby is remembered. There is room for
    // a single request, so a later one replaces it; if the master failed as well, the field stays
    // as it was.
    if (!uiMasterRet && uiSlaveRet)
        pstLocal->stBackup.stMissedCommit = stRequest;
    return CFG_GetCommitRetcodeFromMasterAndSlave(uiMasterRet, uiSlaveRet);
}

uint32_t AnswerWithStandby(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiStandbyRet, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(&stContext);
    // A request without a commit context counts as successful on this board.
    const uint32_t uiMasterRet = pstCommit ? pstCommit->uiAppResult : uint32_t{CFG_OK};
    // Called before the origin of the request is considered, so that a commit missed by the
    // standby is remembered and logged for this board's own requests too.
    const uint32_t uiRet = ResultOnBoth(uiMasterRet, uiStandbyRet, RequestKey(stContext), pstLocal);
    const bool bOwn = IsOwnId(CFG_CommMsgSendIdGet(stContext.pMsg), pstLocal); // goes on without the standby
    // With master 0 and standby 5, a request from this board itself ends with 0, while any other
    // sender is told 5.
    return bOwn ? uiMasterRet : uiRet;
}

uint32_t CFG_Bakevt_CommitCDBNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Takes the handle over before the first return, so that it is released on every path.
    Block<CFG_COMMIT_CDB_BAK_CB> pstCommitCDB(static_cast<CFG_COMMIT_CDB_BAK_CB *>(pvHandle));
    if (uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK; // the caller of the event ends the commit

    // A missing handle is turned into a missing context, which leaves one check to deal with both.
    CFG_WAIT_MSG_BUF *pstContext = pstCommitCDB ? FindWaitingRequest(pstCommitCDB->stRequest, pstLocal) : nullptr;
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    if (!CommitContext(pstContext))
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    // uiResult is what the backup yielded; the commit's own result comes from its context. The two
    // are combined before the commit is ended.
    return EndMirroredCommit(pstContext, AnswerWithStandby(*pstContext, uiResult, pstLocal), pstLocal);
}

// Sends the same object with which CFG_Bakevt_CommitCDBCompose begins, but by itself: no
// configuration identifiers, run data or checkpoint files go with it. The caller has already
// filled in the record.
uint32_t CFG_Bakevt_DestroyDepositoryCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstEnd = static_cast<const CFG_DESTROY_DEP_BAK *>(pvHandle);
    return CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DESTROY_DEP, pstEnd, sizeof(*pstEnd), pstLocal);
}

// ---- A commit whose effect was undone

uint32_t CFG_Bakevt_RollbackCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle has the same type as for a commit, and the standby gets the same set of objects.
    // The difference lies in the values, above all in uiCommitRet.
    return CFG_Bakevt_CommitCDBCompose(pstTrans, pvHandle, pstLocal);
}

uint32_t CFG_Bakevt_RollbackNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(static_cast<CFG_COMMIT_CDB_BAK_CB *>(pvHandle));
    if (uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK; // the caller of the event goes on itself
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstHandle->stRequest, pstLocal);
    // The rollback continues with the result of the failed commit from the handle. The outcome of
    // the backup is not used, so the standby cannot change what the requester is told here.
    return pstContext ? CFG_ContinueRollback(pstContext, pstHandle->uiCommitRet, pstLocal)
                      : Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
}

// ---- A checkpoint that was saved for a label, or for earlier commits in one stage

uint32_t CFG_BakEvt_CommitLabelCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHandle = static_cast<const CFG_COMMIT_CDB_BAK_CB *>(pvHandle);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitCDB");
    const CFG_CKP_UPDATE_REC &stCkp = pstHandle->stCkp;
    CFG_DEBUG("CFG_BakEvt_CommitLabelCompose, Append bak obj(CFG_BACKUP_TYPE_DELETE_CKP), Vs = %u, CreateCkpId = %d, "
              "bDelBase = %d, baseCommitId = %d, DelCkpNum = %d\r\n",
              stCkp.uiVrID, stCkp.uiCrtCommitId, stCkp.bDelFirCkp, stCkp.baseCommitId, stCkp.uiDelCkpNum);
    // The new checkpoint's file goes before that of the base, unlike in the other events that use
    // AppendCheckpoint. Nothing is sent unless bSaveCkp is set.
    return AppendCheckpoint(pstTrans, stCkp, {CheckpointFile::New, CheckpointFile::Base, CheckpointFile::Management},
                            pstLocal);
}

uint32_t CFG_Bakevt_CommitLabelNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(static_cast<CFG_COMMIT_CDB_BAK_CB *>(pvHandle));
    // A checkpoint for earlier commits in one stage has no request to end, so releasing the handle
    // is all that remains.
    if (uiStatus == CFG_BAK_NOTIFY_FAILED || pstHandle->uiOnePhaseCkp)
        return CFG_OK;
    if (!pstHandle->ucUserLabelAct) {
        // For a commit with a label the standby's result counts: it is merged with the commit's
        // own, and a miss on the standby alone is remembered.
        EndLabelledCommit(FindWaitingRequest(pstHandle->stRequest, pstLocal),
                          ResultOnBoth(pstHandle->uiCommitRet, uiResult, pstHandle->stRequest, pstLocal), pstLocal);
        return CFG_OK;
    }
    CFG_WAIT_MSG_BUF *pstContext = FindWaitingRequest(pstHandle->stRequest, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    // Only a timeout of the backup selects the special unlock mode; a lost standby is treated like
    // a normal finish.
    uint32_t uiMode = uiStatus == CFG_BAK_NOTIFY_TIMEOUT ? CFG_UNLOCK_TIMEOUT : CFG_UNLOCK_PLAIN;
    // The lock is identified by fields of the context, so it is released before the context is
    // handed over to be ended. A failure is reported and the action is ended nevertheless.
    Report(CFG_UnLock(pstContext->uiLrId, pstContext->uiVrId, pstContext->usSessionId, uiMode, pstLocal), "CFG_UnLock");
    DMS_MSG *pstRsp = nullptr; // it is sent there
    // A user-label action is ended with this board's result alone; uiResult does not enter into
    // it, in contrast to the commit with a label above.
    CFG_UserLabelCkpActEndProc(pstContext, pstHandle->uiCommitRet, pstLocal, &pstRsp);
    return CFG_OK;
}
