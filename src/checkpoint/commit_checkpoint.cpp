/*
 * Records a saved configuration file as a checkpoint of its virtual system and keeps the list of
 * normal checkpoints within its limit by folding the oldest into the base. A commit first asks
 * whether a base or trial file is needed; the answer is judged before the commit goes on, and the
 * commit's own file is recorded with its effect. These paths share the control block of the
 * virtual system, where PreCommitId names the file being handled, pstBase holds the base and
 * stNormalList the history. CFG_UpdateCkpInfoOnCommit is the common core for commits, rollbacks
 * and restores. It fills an update record whose flags say which lists changed, and that record
 * then goes to the standby.
 */
#include "checkpoint/commit_checkpoint.h"

#include <utility>

#include "backup/event/commit_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/control_block.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "debug/log_id.h"
#include "debug/trace/save_trace.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "platform/log/trace_record.h"
#include "session/session.h"

namespace
{

// Agent types up to 9 are stored in the record as they are; 10 and above become
// CFG_CKP_CLIENT_OTHER.
constexpr uint16_t LAST_KNOWN_AGENT = 9;
constexpr char NOBODY[] = "-";

// Null leaves the field as it was. The count of N - 1 makes strncpy_s shorten an overlong text and
// terminate it; a larger count would make it reject such a text instead.
template <size_t N> void CutText(char (&szField)[N], const char *szText)
{
    if (szText)
        strncpy_s(szField, N, szText, N - 1);
}

// ---- Folding a checkpoint into the base ------------------------------------------------------------

// All that may fail: the base's file lies in the management directory, and a labelled checkpoint
// lives on in the labelled list.
uint32_t PrepareBase(uint32_t uiVsId, const CFG_CKP_INFO &stCkp, Block<CFG_CKP_INFO> &labelled,
                     CFG_LOCAL_DATA *pstLocal)
{
    const CkpFileName name(stCkp.stRec.uiCommitId);
    const bool bLabelled = stCkp.stRec.UserLabel[0] != '\0';
    // The copy for the labelled list is allocated before any file is touched, so that MakeBase has
    // nothing left that can fail.
    if (bLabelled) {
        labelled.reset(NewBlock<CFG_CKP_INFO>(pstLocal));
        if (!labelled)
            return Fail(CFG_ERR_MALLOC_FAILED, "pstLabelCkp");
        *labelled = stCkp;
    }
    // A labelled checkpoint keeps its original file because its entry in the labelled list still
    // names it, so the base gets a copy. Without a label nobody else needs the file and it is
    // moved.
    uint32_t uiRet =
        bLabelled ? CFG_CopyCkpFile2Mng(uiVsId, name, name, pstLocal) : CFG_MoveCkpFile2Mng(uiVsId, name, pstLocal);
    // A lost file does not block the change: the checkpoint still becomes the base in the lists.
    // Otherwise a full list with a missing oldest file would refuse every later commit.
    if (uiRet == CFG_ERR_FILE_IS_NOT_EXIST) {
        Fail(uiRet, "CkpNotExists");
        return CFG_OK;
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, uiRet, "Update base ckp not ok,basecommitid=%u", stCkp.stRec.uiCommitId);
    return Fail(uiRet, "MoveBaseFail");
}

// Expects pstCkp to be in the normal list and PrepareBase to have succeeded. It unlinks the
// record, hands the labelled copy, if there is one, to its list, and frees the former base. The
// record itself is not copied: pstBase owns it afterwards.
void MakeBase(CFG_VS_CKP_CB &stCkpCb, CFG_CKP_INFO *pstCkp, Block<CFG_CKP_INFO> &labelled)
{
    PLT_ListRemove(&stCkpCb.stNormalList, &pstCkp->stNode);
    if (labelled)
        PLT_ListAddTail(&stCkpCb.stLabelList, &labelled.release()->stNode);
    FreeBlock(std::exchange(stCkpCb.pstBase, pstCkp));
}

// True while a rollback to the very commit held as base is running. Making room in the usual way
// would replace that base, so CFG_UpdateCkpInfoOnCommit merges two checkpoints instead.
bool IsRollbackToBase(const CFG_VS_CKP_CB &stCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(stCkpCb.uiVsId, pstLocal);
    return pstRollback && CFG_IsRollbacking(stCkpCb.uiVsId, pstLocal) && stCkpCb.pstBase &&
           pstRollback->uiRollbackType == CFG_ROLLBACK_CKP && pstRollback->DstCkp == stCkpCb.pstBase->stRec.uiCommitId;
}

// The oldest checkpoint goes, and the next one stands for the commits of both.
uint32_t MergeOldest(CFG_VS_CKP_CB &stCkpCb, CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstFirst = CFG_GetFirstCkp(&stCkpCb.stNormalList, pstLocal);
    // Read before the record is deleted below. A checkpoint stands for itself and uiMoreCommits
    // others: with 2 in the oldest and 0 in the next, the next gets 3 and then stands for 4
    // commits.
    const uint32_t uiCommitId = pstFirst->stRec.uiCommitId, uiCommits = 1 + pstFirst->stRec.uiMoreCommits;
    // Needs a second checkpoint in the list, because the next record is used without a test.
    CFG_GetNextCkp(pstFirst, &stCkpCb.stNormalList, pstLocal)->stRec.uiMoreCommits += uiCommits;
    // A labelled checkpoint's file is left alone, since the label keeps it in use beyond the
    // normal list.
    if (!pstFirst->stRec.UserLabel[0])
        CFG_DeleteCkpFile(stUpdate.uiVrID, CkpFileName(uiCommitId), pstLocal);
    return CFG_DelNomalCkpInfoProc(1, &uiCommitId, &stUpdate, 0, pstLocal);
}

// The list is full: its oldest checkpoint takes the place of the base.
uint32_t MakeRoom(CFG_VS_CKP_CB &stCkpCb, uint16_t usSessionId, CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstFirst = CFG_GetFirstCkp(&stCkpCb.stNormalList, pstLocal);
    Block<CFG_CKP_INFO> labelled;
    // Comes before any change to the lists, so a failure here leaves the old base and the full
    // list as they were.
    if (uint32_t uiRet = PrepareBase(stUpdate.uiVrID, *pstFirst, labelled, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end update base ckp failed.");
        return Fail(uiRet, "UpdateBase");
    }
    if (stCkpCb.pstBase) { // its file is found as long as it is the base
        CFG_DEBUG("\nCFG_UpdateCkpInfoOnCommit delete ckp\n");
        // The id is copied now because MakeBase frees the old base record further down.
        const uint32_t uiBaseId = stCkpCb.pstBase->stRec.uiCommitId;
        Report(CFG_SendDelCkpMsg2Dbms(pstLocal->uiDbmsCid, usSessionId, CFG_TRANS_NONE, &uiBaseId, 1, 0,
                                      stUpdate.uiVrID, pstLocal),
               "SendDelCkp"); // the file is found as rubbish later
        stUpdate.bDelFirCkp = 1;
        stUpdate.baseCommitId = uiBaseId;
    }
    // Must be set before MakeBase, which releases the labelled copy; afterwards the test of it
    // would be false and SaveLists would skip the labelled list.
    stUpdate.enUpdateCkpMng |= CFG_CKPMNG_BASE | (labelled ? CFG_CKPMNG_LABEL : 0);
    stUpdate.uiNewBaseCommitId = pstFirst->stRec.uiCommitId;
    MakeBase(stCkpCb, pstFirst, labelled);
    return CFG_OK;
}

// ---- The record ------------------------------------------------------------------------------------

void DescribeCommit(CFG_CKP_REC &stRec, const CFG_CKP_UPDATE_REQ &stReq, CFG_SESSION_CB &stSession)
{
    constexpr uint32_t BACK_GROUND = CFG_SSN_KIND_NET2RUN; // no line belongs to it
    const uint16_t usAgentType = stSession.usCurAgentType;
    // A default that the check for the system user below may still replace.
    stRec.Client = usAgentType > LAST_KNOWN_AGENT ? CFG_CKP_CLIENT_OTHER : usAgentType;
    if (SessionKind(stSession) == BACK_GROUND)
        CutText(stRec.szLine, NOBODY);
    if (CFG_IsSysSession(&stSession) && CFG_IsSysUserName(stSession.aucCurUserName)) {
        stRec.Client = CFG_CKP_CLIENT_OTHER;
        // The two bytes copied are the dash and its terminator. The session's own current user
        // name is overwritten along with the record, which is why the session is passed without
        // const.
        for (char *szText : {stRec.UserName, stRec.szLine, stSession.aucCurUserName})
            memcpy(szText, NOBODY, sizeof(NOBODY));
    }
    // A null description or label leaves the field as it is. An empty label later makes the
    // checkpoint count as unlabelled.
    CutText(stRec.Descrip, stReq.szDescription);
    CutText(stRec.UserLabel, stReq.szLabel);
}

void Describe(CFG_CKP_INFO &stCkp, const CFG_CKP_UPDATE_REQ &stReq, uint32_t uiOnePhase, CFG_SESSION_CB &stSession,
              CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_REC &stRec = stCkp.stRec;
    // User, time and line are filled in first, and the switch then overrides what does not suit
    // the kind. The order matters, since the dashes would otherwise be overwritten. A failure here
    // is reported but does not cost the checkpoint.
    Report(CFG_SetCkpUserAndTime(&stCkp, uiOnePhase, &stSession, pstLocal), "SetCkpUserAndTime");
    CFG_SESSION_GetCurrentLineDesc(stSession.uiCurChannelID, stSession.uiLrId, stSession.uiVrId, stSession.usSsnId,
                                   stRec.szLine, pstLocal);
    switch (stReq.uiKind) {
    case CFG_CKP_KIND_RESTORE:
        stRec.Client = CFG_CKP_CLIENT_RESTORE;
        CutText(stRec.UserName, NOBODY);
        CutText(stRec.szLine, NOBODY);
        break;
    case CFG_CKP_KIND_ROLLBACK:
        stRec.Client = CFG_CKP_CLIENT_ROLLBACK;
        // Only the top byte of the type is compared, so the lower bits of a temporary session's
        // type do not matter. Other sessions keep their user name for a rollback.
        if (stSession.uiType >> 24 == CFG_SSN_TYPE_TEMPORARY >> 24)
            CutText(stRec.UserName, NOBODY);
        break;
    default:
        // Description and label are taken over here alone; restores and rollbacks do not use those
        // of the request.
        DescribeCommit(stRec, stReq, stSession);
    }
}

// The labelled list first: a checkpoint in both lists does no harm after a power cut, one in none does.
uint32_t SaveLists(CFG_VS_CKP_CB &stCkpCb, const CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    // The labelled list is written only if this update changed it, while the normal list is
    // written each time.
    if (stUpdate.enUpdateCkpMng & CFG_CKPMNG_LABEL)
        if (uint32_t uiRet = CFG_SaveLabeledCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end save label ckp info failed.");
            return Fail(uiRet, "SaveLabelCkpMngFail");
        }
    if (uint32_t uiRet = CFG_SaveNomalCkpMngInfo(stUpdate.uiVrID, &stCkpCb, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Commit end save normal ckp info failed.");
        return Fail(uiRet, "SaveCkpMngFail");
    }
    return CFG_OK;
}

// The block of the session's virtual system; the record learns the domain.
uint32_t FindBlock(uint16_t usSessionId, CFG_CKP_UPDATE_REC &stUpdate, CFG_VS_CKP_CB **ppstCkpCb,
                   CFG_LOCAL_DATA *pstLocal)
{
    // The domain is written straight into the update record, so later steps and the standby use
    // the same ids as this lookup. On failure the caller must not use the block pointer.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &stUpdate.uiLrID, &stUpdate.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    *ppstCkpCb = CFG_GetCurVsCkpCb(stUpdate.uiVrID, pstLocal);
    return *ppstCkpCb ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
}

// ---- What a commit saves ---------------------------------------------------------------------------

// The saved file becomes the base checkpoint of the virtual system.
uint32_t TakeAsBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVrID, uint32_t uiCrc, bool bAlsoTrial,
                    CFG_LOCAL_DATA *pstLocal)
{
    const CkpFileName name(pstCkpCb->PreCommitId);
    // One saved file serves both purposes when a trial starts without a base. The copy for the
    // trial has to be made before the move below takes the file away from its old place.
    if (bAlsoTrial)
        if (uint32_t uiRet = CFG_CopyCkpFile2Mng(uiVrID, name, CFG_TESTRUN_CKP_FILE, pstLocal))
            return Fail(uiRet, "CopyCkpFile");
    if (uint32_t uiRet = CFG_MoveCkpFile2Mng(uiVrID, name, pstLocal))
        return Fail(uiRet, "MoveCkpFile");
    uint32_t uiRet = CFG_ResetBaseCkp(uiVrID, uiCrc, pstCkpCb->PreCommitId, pstLocal);
    Report(uiRet, "ResetBaseCkp");
    // A trial cannot go on without its base, so the error is passed on. For a plain commit it has
    // been reported and the commit continues.
    return bAlsoTrial ? uiRet : CFG_OK;
}

// Keeps the checksum of the trial's checkpoint in the trial handle. Without a handle the trial
// fails instead of running with a checksum nobody recorded.
uint32_t NoteTrialCrc(uint32_t uiVrID, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTestrun)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurTestrun");
    pstTestrun->uiTestrunCkpCRC = uiCrc;
    return CFG_OK;
}

// A labelled checkpoint is the first of its virtual system: a copy becomes the base.
uint32_t CopyAsBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVrID, uint32_t uiCrc, uint32_t &uiBaseId,
                    CFG_LOCAL_DATA *pstLocal)
{
    // The base gets an id of its own, so the labelled checkpoint can keep PreCommitId and its
    // file. The caller needs this id to tell the standby, hence the reference parameter.
    uiBaseId = CommitIdForBase(pstCkpCb, pstCkpCb->PreCommitId);
    uint32_t uiRet = CFG_CopyCkpFile2Mng(uiVrID, CkpFileName(pstCkpCb->PreCommitId), CkpFileName(uiBaseId), pstLocal);
    // The base record is replaced only once its file is in place; after a failed copy the former
    // state of pstBase remains.
    if (!uiRet)
        uiRet = CFG_ResetBaseCkp(uiVrID, uiCrc, uiBaseId, pstLocal);
    return uiRet;
}

// The request points to the texts and does not copy them, so they must stay valid until
// CFG_UpdateCkpInfoOnCommit has used the request.
CFG_CKP_UPDATE_REQ UpdateReq(const CFG_COMMIT_PARA &stPara, uint32_t uiCommitId)
{
    return {.szDescription = stPara.szDescription,
            .szLabel = stPara.szLabel,
            .uiCommitId = uiCommitId,
            .uiKind = CFG_CKP_KIND_COMMIT};
}

// Records the labelled checkpoint of an empty commit and tells the standby. 0: the event's notify
// ends the commit.
uint32_t RecordLabelled(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_SAVE_RESULT *pstResult, uint32_t uiVrID,
                        CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_COMMIT_PARA stPara{};
    if (uint32_t uiRet = CFG_GetCkpDescriptionFromCommitReq(pstContext->pMsg, &stPara, pstLocal))
        return uiRet;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCommit || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, pstCommit ? "GetCurVsCkpCb" : "pstCommitContext");

    uint32_t uiCommitId = pstCkpCb->PreCommitId, uiBaseId = 0;
    bool bBase = pstCommit->uiCkpFlags & CFG_COMMITCKP_BASE;
    // The base is set up before the labelled checkpoint is recorded, so a failed copy ends the
    // work while the normal list is still unchanged.
    if (bBase)
        if (uint32_t uiRet = CopyAsBase(pstCkpCb, uiVrID, pstResult->uiCrc, uiBaseId, pstLocal))
            return Fail(uiRet, "CopyAsBase");
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
    CFG_CKP_UPDATE_REQ stReq = UpdateReq(stPara, uiCommitId);
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(usSessionId, pstContext->uiTransNo, &stReq, pstResult,
                                                   &pstHandle->stCkp, 0, pstLocal)) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Commit end update ckp info failed.");
        return Fail(uiRet, "UpdateCkp");
    }
    if (bBase) {
        // Added with an or, since the update has already set flags of its own that the standby
        // also needs.
        pstHandle->stCkp.enUpdateCkpMng |= CFG_CKPMNG_BASE;
        pstHandle->stCkp.uiNewBaseCommitId = uiBaseId;
    }
    pstHandle->usSessionId = usSessionId;
    // Identifies the waiting request in the record that goes to the standby. The record is moved
    // away in the next step and must not be used after it.
    pstHandle->stRequest = RequestKey(*pstContext);
    return AskStandby(CFG_BAKEVT_COMMIT_LABEL, std::move(pstHandle), *pstContext, pstLocal);
}

} // namespace

// Accepts a response with exactly one block whose length equals the result structure, with a data
// length that covers both block head and result. When a check fails, stSaved is left untouched.
// The memcpy avoids reading the result through a pointer that may not be aligned for it.
bool ReadSavedCheckpoint(const DMS_MSG *pstRsp, CFG_CKP_SAVE_RESULT &stSaved)
{
    const CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstRsp);
    const auto *pstBlock = reinterpret_cast<const CFG_CFGI_BLOCK *>(pstHead + 1);
    if (pstHead->usBlockNum != 1 || pstHead->usDataLen < sizeof(*pstBlock) + sizeof(stSaved) ||
        pstBlock->usLen != sizeof(stSaved))
        return false;
    memcpy(&stSaved, pstBlock + 1, sizeof(stSaved));
    return true;
}

// Lack of disk space is the one cause that raises an event here; other results pass silently, so
// callers report them themselves.
void LogMissingCheckpoint(uint32_t uiResult, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
        SSP_EventLogVs(pstLocal->ThisCid, uiVsId, CFG_LOG_CKP_NO_SPACE, "");
}

// Called when a commit stands but its checkpoint does not. The one-phase information is marked
// first, so that the state is known to be ahead of the checkpoints, and then the standby is told.
void NoteMissingCheckpoint(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    LogMissingCheckpoint(uiResult, stContext.uiVrId, pstLocal);
    CFG_SetOnePhaseConfigInfo(CFG_COMMIT_NOT_KEPT, stContext.usSessionId, stContext.uiLrId, stContext.uiVrId, pstLocal);
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    // NoteStateAhead is asked only when the record could be allocated. If it returns true, this
    // function sends no update of its own.
    if (!update || NoteStateAhead(stContext.uiVrId, pstLocal))
        return;
    update->enUpdateCkpMng = CFG_CKPMNG_COMMIT;
    update->uiLrID = stContext.uiLrId;
    update->uiVrID = stContext.uiVrId;
    HandToStandby(CFG_BAKEVT_UPDATE_CKP, std::move(update), pstLocal, stContext.usSessionId);
}

uint32_t CFG_UpdateCkpInfoOnCommit(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                   const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                   uint32_t uiOnePhase, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstResult || !pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;

    uint32_t uiExists = 0;
    const CkpFileName name(pstReq->uiCommitId);
    if (uint32_t uiRet = CFG_IsCkpFileExist(pstUpdate->uiVrID, name, &uiExists, pstLocal))
        return uiRet;
    // A missing file ends with CFG_OK but without bSaveCkp, so a caller that needs the checkpoint
    // must test that flag too. RecordCommitCheckpoint does so and turns it into an error. The flag
    // is not cleared here, so the update record has to arrive with it at 0.
    if (!uiExists) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "Commit end ckp file not exist(%s)", name.sz);
        Fail(CFG_ERR_FILE_NOT_EXIST, "CkpNotExists");
        return CFG_OK;
    }
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return uiRet;

    Block<CFG_CKP_INFO> ckp(NewBlock<CFG_CKP_INFO>(pstLocal));
    if (!ckp)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCkpInfo");
    Describe(*ckp, *pstReq, uiOnePhase, *pstSession, pstLocal);
    ckp->stRec.uiCkpCrc = pstResult->uiCrc;
    ckp->stRec.uiCommitId = pstReq->uiCommitId;
    ckp->stRec.uiSize = CFG_GetCkpFileSize(pstUpdate->uiVrID, pstReq->uiCommitId, pstLocal);
    // A loop and not a single step, so a list that is over the limit also comes down. Each turn
    // takes one checkpoint off the list, leaving room for the new one. The first failure stops the
    // work before the new checkpoint is inserted.
    while (pstCkpCb->stNormalList.uiCount >= CFG_CKP_MAX_NUM)
        if (uint32_t uiRet = uiOnePhase && IsRollbackToBase(*pstCkpCb, pstLocal)
                                 ? MergeOldest(*pstCkpCb, *pstUpdate, pstLocal)
                                 : MakeRoom(*pstCkpCb, usSessionId, *pstUpdate, pstLocal))
            return uiRet;
    if (uint32_t uiRet = CFG_InsertCkp2Normal(pstUpdate->uiVrID, ckp.get(), pstLocal))
        return Fail(uiRet, "InsertCkp");
    // Released only after the insertion succeeded; a refused record is still freed by its block.
    // The list owns it from now on, and pstNew is kept for the changes and the undoing below.
    CFG_CKP_INFO *const pstNew = ckp.release();
    CFG_ONE_PHASE_INFO *pstAhead = CFG_GetOnePhaseConfigInfo(pstUpdate->uiLrID, pstUpdate->uiVrID, pstLocal);
    const uint32_t uiCommits = pstAhead ? pstAhead->Commits() : 0, uiAhead = pstAhead ? pstAhead->uiOnePhase : 0;
    // Several one-phase commits may share a single checkpoint. With 3 of them, uiMoreCommits
    // becomes 2 and the description reads "3 commits", which matches the way MergeOldest counts a
    // checkpoint as one plus its others.
    if (uiCommits > 1 && (uiOnePhase || pstReq->uiKind == CFG_CKP_KIND_RESTORE)) { // they share this one
        pstNew->stRec.uiMoreCommits = uiCommits - 1;
        snprintf(pstNew->stRec.Descrip, sizeof(pstNew->stRec.Descrip), "%u commits", uiCommits);
    }
    // The checkpoint now covers the state that was ahead. The former value is kept in uiAhead
    // because the lists may still fail to be saved.
    if (pstAhead)
        pstAhead->uiOnePhase = 0;
    // If the lists cannot be written, the new checkpoint is undone: the mark is put back, the
    // record leaves the list and is freed, and its file is deleted. Unlinking has to come before
    // the free.
    if (uint32_t uiRet = SaveLists(*pstCkpCb, *pstUpdate, pstLocal)) { // the next start would not know it
        if (pstAhead)
            pstAhead->uiOnePhase = uiAhead;
        PLT_ListRemove(&pstCkpCb->stNormalList, &pstNew->stNode);
        FreeBlock(pstNew);
        CFG_DeleteCkpFile(pstUpdate->uiVrID, name, pstLocal);
        return uiRet;
    }

    // The success fields are filled only after the lists are saved, so bSaveCkp stands for a
    // checkpoint that the next start will know. The flags are added to those that MakeRoom or the
    // rollback path has set.
    pstUpdate->uiCrtCommitId = pstReq->uiCommitId;
    pstUpdate->usSessionID = usSessionId;
    pstUpdate->uiTransID = uiTransNo;
    pstUpdate->bSaveCkp = 1;
    pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_COMMIT;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_COMMIT, reinterpret_cast<uintptr_t>(pstUpdate));
    return CFG_OK;
}

// A one-phase commit took effect before its checkpoint is recorded, so time and user come from the
// information kept then. Otherwise they are the present time and the session's current user. An
// empty user name becomes a dash.
uint32_t CFG_SetCkpUserAndTime(CFG_CKP_INFO *pstCkp, uint32_t uiOnePhase, const CFG_SESSION_CB *pstSession,
                               CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp || !pstSession)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CKP_REC &stRec = pstCkp->stRec;
    CMF_DATETIME stTime{};
    const char *szUser = pstSession->aucCurUserName;
    if (uiOnePhase) {
        const CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
        if (!pstInfo)
            return Fail(CFG_ERR_PARA_NULLPTR, "getPhase");
        stTime = pstInfo->stTime;
        szUser = pstInfo->szUserName;
    } else {
        CMF_GetCurrentTime(&stTime);
    }
    memcpy(&stRec.stTime, &stTime, sizeof(stRec.stTime));
    CutText(stRec.UserName, *szUser ? szUser : NOBODY);
    return CFG_OK;
}

// Makes a checkpoint from the normal list the base. It neither saves the lists nor sets update
// flags, so that remains with the caller. If the file cannot be prepared, block and lists stay
// unchanged.
uint32_t CFG_UpdateBaseCkp(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp || !pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    Block<CFG_CKP_INFO> labelled;
    if (uint32_t uiRet = PrepareBase(uiVsId, *pstCkp, labelled, pstLocal))
        return uiRet;
    MakeBase(*pstCkpCb, pstCkp, labelled);
    return CFG_OK;
}

// Replaces the base by a new record that carries just the commit id and the checksum. The callers
// here put the file in place first. The new record is allocated before the old one is freed, so
// running out of memory keeps the old base.
uint32_t CFG_ResetBaseCkp(uint32_t uiVsId, uint32_t uiCrc, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVs");
    auto *pstBase = NewBlock<CFG_CKP_INFO>(pstLocal);
    if (!pstBase)
        return Fail(CFG_ERR_MALLOC_FAILED, "FirBaseCkpFail");
    pstBase->stRec.uiCommitId = uiCommitId;
    pstBase->stRec.uiCkpCrc = uiCrc;
    FreeBlock(std::exchange(pstCkpCb->pstBase, pstBase));
    return CFG_OK;
}

// Records the checkpoint of a rollback through the same core as a commit, after making sure that
// the virtual system has a base if it has no history at all.
uint32_t CFG_UpdateCkpInfoOnRollback(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                     const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstResult || !pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;
    if (!pstCkpCb->pstBase && pstCkpCb->stNormalList.uiCount == 0) {
        // The state that was rolled back to is all the history there is.
        const uint32_t uiBaseId = CommitIdForBase(pstCkpCb, pstCkpCb->PreCommitId);
        // The same content is kept under two ids: the saved one goes into the normal list below,
        // the other serves as base. A copy is used because the saved file is still needed.
        const CkpFileName saved(pstCkpCb->PreCommitId), base(uiBaseId);
        if (uint32_t uiRet = CFG_CopyCkpFile2Mng(pstUpdate->uiVrID, saved, base, pstLocal))
            return Fail(uiRet, "CopyCkpFile");
        if (uint32_t uiRet = CFG_ResetBaseCkp(pstUpdate->uiVrID, pstResult->uiCrc, uiBaseId, pstLocal))
            return Fail(uiRet, "ResetBaseCkp");
        // Set before the call below, which only adds flags and so carries these through to the
        // standby.
        pstUpdate->enUpdateCkpMng |= CFG_CKPMNG_BASE;
        pstUpdate->uiNewBaseCommitId = uiBaseId;
    }
    return CFG_UpdateCkpInfoOnCommit(usSessionId, uiTransNo, pstReq, pstResult, pstUpdate, 0, pstLocal);
}

// Used when a rollback is to leave no checkpoint: the file already saved under PreCommitId is
// deleted and no list is changed. The result of the deletion is not examined, so CFG_OK does not
// prove that the file is gone.
uint32_t CFG_DeleteCkpInfoOnRollback(uint16_t usSessionId, uint32_t, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstUpdate || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_VS_CKP_CB *pstCkpCb = nullptr;
    if (uint32_t uiRet = FindBlock(usSessionId, *pstUpdate, &pstCkpCb, pstLocal))
        return uiRet;
    pstUpdate->bSaveCkp = 0;
    const CkpFileName name(pstCkpCb->PreCommitId);
    CFG_DeleteCkpFile(pstUpdate->uiVrID, name, pstLocal);
    CFG_DEBUG("CFG_UpdateCkpInfoOnRollback auto save ckp in vs %u is disable.", pstUpdate->uiVrID);
    return CFG_OK;
}

// ---- A commit asks for a checkpoint before its effect

uint32_t CFG_SaveCkpOnCommit(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The outcome is not a plain success code: CFG_ERR_BASE means that there is nothing to save
    // and CFG_ERR_SAVE_CKP that a request is under way. Other values are real failures.
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit || !pstCommit->pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "CommitContext");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTestrun)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");

    // Has to run before the trial flag is added, because it starts by setting the flags to 0.
    CFG_IsNeedSaveBaseCkpOnCommit(usSessionId, &pstCommit->uiCkpFlags, pstLocal);
    // A trial checkpoint is asked for only while no trial is running.
    if (IsTrial(pstCommit) && pstTestrun->enTestrunState == CFG_TESTRUN_IDLE)
        pstCommit->uiCkpFlags |= CFG_COMMITCKP_TESTRUN;
    if (!pstCommit->uiCkpFlags)
        return CFG_ERR_BASE; // nothing to save
    CFG_InitBeginBaseCkpTime(pstCommit, pstLocal);
    uint32_t uiRet = CFG_SendSaveCkpReq2DBMS(usSessionId, pstContext, &pstCommit->uiCkpFlags, pstLocal);
    return uiRet ? Fail(uiRet, "SendSaveCkp") : CFG_ERR_SAVE_CKP;
}

uint32_t CFG_IsNeedSaveBaseCkpOnCommit(uint16_t usSessionId, uint32_t *puiNeed, CFG_LOCAL_DATA *pstLocal)
{
    *puiNeed = 0;
    uint32_t uiSaveCkp = 0, uiLrID = 0, uiVrID = 0;
    // CFG_IsSaveCheckPoint returns 0 when its answer is valid, hence the negation. Rollback and
    // clear sessions count as saving whatever that answer is.
    bool bSaves = (!CFG_IsSaveCheckPoint(usSessionId, &uiSaveCkp, pstLocal) && uiSaveCkp) ||
                  DEP_SessionIsRollback(usSessionId) || DEP_SessionIsClearPartCfg(usSessionId);
    if (!bSaves || DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return CFG_OK;
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
        return CFG_OK;
    }
    uint32_t uiNum = 0;
    // A base is needed only when there is neither a base nor a normal checkpoint. If the number
    // cannot be read, no base is requested. The function returns CFG_OK in all these cases; the
    // answer is in *puiNeed.
    if (!pstCkpCb->pstBase && !CFG_GetCkpNumExt(&uiNum, &pstCkpCb->stNormalList, pstLocal) && !uiNum)
        *puiNeed = CFG_COMMITCKP_BASE;
    return CFG_OK;
}

uint32_t CFG_SendSaveCkpReq2DBMS(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiCkpFlags,
                                 CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN] = {};
    // A trial alone has a fixed file name. As soon as a base is wanted too, the file is named
    // after a commit id, and TakeAsBase later makes the trial's copy from it.
    if (*puiCkpFlags == CFG_COMMITCKP_TESTRUN) {
        CopyText(szName, CFG_TESTRUN_CKP_FILE);
    } else if (*puiCkpFlags == CFG_COMMITCKP_BASE || *puiCkpFlags == (CFG_COMMITCKP_BASE | CFG_COMMITCKP_TESTRUN)) {
        uint32_t uiVrID = pstContext->uiVrId, uiNum = 0, uiCommitId = 0;
        CFG_SetOnePhaseConfigInfo(0, CFG_SESSION_NONE, pstContext->uiLrId, uiVrID, pstLocal);
        CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
        if (!pstCkpCb)
            return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
        CFG_GetCkpNum(uiVrID, &uiNum, pstLocal);
        CFG_AllocNewCommitId(uiVrID, &uiCommitId, pstLocal);
        // With no checkpoint yet, an allocated id of 1001 becomes 1000, both in PreCommitId and in
        // the file name. TakeAsBase finds the file through PreCommitId, so the two must agree.
        if (!uiNum)
            pstCkpCb->PreCommitId = --uiCommitId; // the commit's own checkpoint takes the number behind it
        CopyText(szName, CkpFileName(uiCommitId).sz);
    } else {
        return CFG_ERR_BASE; // nothing to save
    }
    if (uint32_t uiRet = CFG_SendSaveCkpReq(usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, szName, pstLocal))
        return Fail(uiRet, "SendSaveCkp");
    // The session enters the waiting state only after the request was sent; a failed send leaves
    // its state alone.
    return Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_SAVE_BASECKP, pstLocal), "SessionState");
}

uint32_t CFG_JudgeCkpSaveResultOnCommit(CFG_CKP_SAVE_RESULT *pstResult, uint32_t uiCkpFlags, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
    bool bTrial = uiCkpFlags & CFG_COMMITCKP_TESTRUN, bBase = uiCkpFlags & CFG_COMMITCKP_BASE;
    // Without a trial, a failed save is noted and the commit goes on without a base.
    if (pstResult->uiResult && !bTrial) {
        Note("FirBaseCkpFail", pstResult->uiResult); // commits need no checkpoint
        return CFG_OK;
    }
    if (pstResult->uiResult) {
        Fail(pstResult->uiResult, "TestrunCkpFail");
        // A trial needs its checkpoint to return to, so a failure stops it. Lack of disk space
        // keeps its own code, and other causes become a general failure to start the trial.
        return pstResult->uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ? pstResult->uiResult
                                                                              : CFG_ERR_TESTRUN_START_FAILED;
    }
    if (bBase)
        if (uint32_t uiRet = TakeAsBase(pstCkpCb, uiVrID, pstResult->uiCrc, bTrial, pstLocal))
            return uiRet;
    // Reached for a trial with or without a base. In both cases the checksum is that of the one
    // file that was saved.
    return bTrial ? NoteTrialCrc(uiVrID, pstResult->uiCrc, pstLocal) : CFG_OK;
}

uint32_t CFG_SaveLabelCkpRspOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_CKP_SAVE_RESULT *pstResult, DMS_MSG *pstMsg,
                                         CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    uint32_t uiResult = pstResult->uiResult;
    if (!uiResult)
        uiResult = RecordLabelled(pstContext, pstResult, uiVrID, pstLocal);
    // The commit is still open here: it ends when the standby has answered the record sent by
    // RecordLabelled.
    if (!uiResult)
        return CFG_OK;

    // The failure ends the commit at once. The response is created from the waiting request, so
    // the request is removed last. CFG_OK is returned because the error itself travels in the
    // response.
    Fail(uiResult, "SaveLabelCkp");
    ReleaseCommit(usSessionId, CFG_UNLOCK_END, pstLocal);
    Report(CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_PLAIN_COMMIT, pstLocal, ppstRsp), "CreateCommitRsp");
    RemoveCommitRequest(pstContext, pstLocal);
    return CFG_OK;
}

// ---- And gets one with its effect

void RecordCommitCheckpoint(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg, CFG_CKP_UPDATE_REC &stUpdate,
                            CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstContext->uiVrId, pstLocal);
    if (!pstCkpCb)
        return;
    // Must come before the request is built, since for two files this call moves PreCommitId on to
    // the id of the second.
    const CFG_CKP_SAVE_RESULT *pstResult =
        CFG_GetDiffCommitFileResult(pstContext, pstMsg, pstLocal, pstContext->uiVrId, usSessionId, pstCkpCb);
    uint32_t uiResult = pstResult ? pstResult->uiResult : CFG_ERR_PARA_NULLPTR;
    CFG_COMMIT_PARA stPara{};
    if (!uiResult)
        uiResult = CFG_GetCkpDescriptionFromCommitReq(pstContext->pMsg, &stPara, pstLocal);
    const CFG_CKP_UPDATE_REQ stReq = UpdateReq(stPara, pstCkpCb->PreCommitId);
    if (!uiResult)
        uiResult =
            CFG_UpdateCkpInfoOnCommit(usSessionId, pstContext->uiTransNo, &stReq, pstResult, &stUpdate, 0, pstLocal);
    // The update also returns CFG_OK when the file is missing, so the flag decides whether a
    // checkpoint really exists.
    if (!uiResult && !stUpdate.bSaveCkp)
        uiResult = CFG_ERR_FILE_NOT_EXIST;
    if (!uiResult)
        return;
    Fail(uiResult, "bSaveCheckPoint");
    // The commit itself is not undone. The missing checkpoint is made known, and its result is
    // kept in the commit context, if there is one, for later steps.
    NoteMissingCheckpoint(*pstContext, uiResult, pstLocal);
    if (CommitContext(pstContext))
        CommitContext(pstContext)->uiCkpResult = uiResult;
}

const CFG_CKP_SAVE_RESULT *CFG_GetDiffCommitFileResult(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg,
                                                       CFG_LOCAL_DATA *pstLocal, uint32_t uiVrID, uint16_t usSessionId,
                                                       CFG_VS_CKP_CB *pstCkpCB)
{
    // With a single file result, that result belongs to this commit. With more, the first
    // describes the state before the commit and the later one the commit itself.
    if (!CFG_IsOneParseCommitBeforCommit(pstMsg))
        return static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResult(pstMsg));
    CFG_SaveOnePhaseCommitCkp(pstContext, pstMsg, pstLocal, uiVrID, usSessionId);
    // The first file has just been recorded under the old id, so the id moves on only now. In the
    // other order the earlier state would be recorded under the commit's own number.
    pstCkpCB->PreCommitId = CommitIdBehind(pstCkpCB, pstCkpCB->PreCommitId);
    return static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResultAfterOnePhaseCommit(pstMsg));
}

// A missing or failed result for the earlier state is passed over, and CFG_OK is returned
// regardless, so the commit's own checkpoint is still recorded.
uint32_t CFG_SaveOnePhaseCommitCkp(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                                   uint32_t, uint16_t)
{
    const auto *pstResult = static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResult(pstMsg));
    if (pstResult && !pstResult->uiResult)
        KeepStateBefore(*pstContext, *pstResult, pstLocal);
    return CFG_OK;
}

// Records the one-phase state that existed before this commit as a checkpoint of its own. It
// returns nothing, because a failure here does not hold up the commit.
void KeepStateBefore(const CFG_WAIT_MSG_BUF &stContext, const CFG_CKP_SAVE_RESULT &stSaved, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stContext.uiVrId, pstLocal);
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstCkpCb || !pstHandle)
        return;
    pstHandle->usSessionId = stContext.usSessionId;
    pstHandle->stRequest = RequestKey(stContext);
    pstHandle->uiOnePhaseCkp = 1;
    // No description or label is given, as those in the commit request belong to the commit's own
    // checkpoint.
    CFG_CKP_UPDATE_REQ stReq{.szDescription = nullptr,
                             .szLabel = nullptr,
                             .uiCommitId = pstCkpCb->PreCommitId,
                             .uiKind = CFG_CKP_KIND_COMMIT};
    // The 1 marks a one-phase checkpoint: user and time come from the kept information, and a full
    // list may be merged during a rollback to the base.
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(stContext.usSessionId, stContext.uiTransNo, &stReq, &stSaved,
                                                   &pstHandle->stCkp, 1, pstLocal)) {
        Fail(uiRet, "UpdateCkp");
        return;
    }
    // The record is given away without waiting for an answer, unlike in RecordLabelled, since the
    // commit continues with its own checkpoint.
    HandToStandby(CFG_BAKEVT_COMMIT_LABEL, std::move(pstHandle), pstLocal, stContext.usSessionId);
}

bool CFG_IsOneParseCommitBeforCommit(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiFileNum = 0;
    // The null start makes the first call deliver the first block, and each further call goes on
    // from the last one. Blocks of other types add 0. One file result therefore gives false, two
    // give true.
    while (!CFG_GetNextBlock(pstMsg, &pstBlock) && pstBlock)
        uiFileNum += pstBlock->usType == CFG_BLOCK_FILE_RESULT;
    return uiFileNum > 1;
}
