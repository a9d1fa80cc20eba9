/*
 * Starts a rollback: finds the target by commit ID, number of commits, label or file, binds the
 * rollback handle to the waiting session, and asks for the difference between the target and the
 * running configuration. Where the running state has no checkpoint yet, one is requested first,
 * and the work goes on when CFG_SaveBaseCkpTerRspOnRollback receives the answer. Between these
 * steps everything is kept in the handle of the virtual system, so type, target and CRC must be in
 * it before a request is sent. The session state is changed last, once request and timer are under
 * way.
 */
#include "checkpoint/rollback/rollback_target.h"

#include "backup/event/checkpoint_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/difference/difference_request.h"
#include "checkpoint/management_file.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_query.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "platform/system/place.h"
#include "restore/dcn.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

// Counts the terminator, so SetFile reads at most 64 characters of such a name.
constexpr uint32_t CONFIG_FILE_NAME_SIZE = 65;
constexpr uint32_t SAVE_BASE_MS = 300000;

// Gives null for a missing context as well as for a missing handle, so callers need to test only
// one pointer.
CFG_ROLLBACK_HANDLE *HandleOf(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return pstContext ? CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal) : nullptr;
}

// Resets what an earlier rollback left in the handle, but not the file name, the checkpoint
// numbers or their CRCs. The caller sets those of its own type afterwards. It can run twice in one
// rollback, when a base checkpoint had to be made first.
void BindTo(CFG_ROLLBACK_HANDLE &stHandle, const CFG_WAIT_MSG_BUF &stContext, uint32_t uiType)
{
    stHandle.uiRollbackType = uiType;
    stHandle.Worksession = stContext.usSessionId;
    stHandle.WorkTrans = stContext.uiTransNo;
    stHandle.TempSessionForCli = CFG_SESSION_NONE;
    stHandle.CommitNo = stHandle.bNotifyCommit = stHandle.uiCliInfoCode = 0;
}

uint32_t SetFile(CFG_ROLLBACK_HANDLE &stHandle, const char *szName, uint32_t uiSize, uint32_t uiCrc)
{
    stHandle.uiFileCrc = uiCrc;
    // The name may fill its uiSize bytes without a terminator: at most uiSize - 1 characters are
    // looked at, and a size of 0 gives an empty name. The terminator is added below, which is why
    // a length equal to the size of the field is already too long.
    const size_t ulLen = uiSize ? strnlen(szName, uiSize - 1) : 0;
    if (ulLen >= sizeof(stHandle.aucFileName))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "FileName");
    memcpy(stHandle.aucFileName, szName, ulLen);
    stHandle.aucFileName[ulLen] = '\0';
    return CFG_OK;
}

// The session waits for the checkpoint, and then for the difference.
uint32_t SaveCheckpointFirst(CFG_ROLLBACK_HANDLE &stHandle, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCommitId,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid,
                                            CkpFileName(uiCommitId), pstLocal))
        return Fail(uiRet, "SendSaveCkp");
    // Without this timer a lost answer would leave the session waiting. The limit is five minutes.
    // The state follows only when request and timer have both succeeded.
    if (uint32_t uiRet = StartRollbackTimer(stHandle.stSaveBaseCkpTimer, CFG_TIMER_ROLLBACK_SAVEBASECKP, SAVE_BASE_MS,
                                            pstContext, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP, pstLocal);
}

uint32_t AskForDifference(CFG_ROLLBACK_HANDLE &stHandle, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetCfgDiffForRollback(pstContext, 0, pstLocal))
        return Fail(uiRet, "GetCfgDiff");
    // Starts this rollback with an empty result file, so that nothing of an earlier one stays in
    // it. A reset of a virtual system leaves the file as it is.
    if (!stHandle.bResetVs)
        if (uint32_t uiRet = CFG_ClearCkpMngFile(CFG_ROLLBACK_RESULT_FILE, stHandle.Vsid, pstLocal))
            return Fail(uiRet, "ClearCkpMng");
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY, pstLocal);
}

// Edits of one stage have no checkpoint, nor has a commit that found the disk full: a rollback would take
// them away for good.
bool IsStateToBeKept(const CFG_ROLLBACK_HANDLE &stHandle, const CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stHandle.Vsid, pstLocal);
    const uint32_t uiType = stHandle.uiRollbackType;
    // The test for a base is needed for more than the lookup: without one,
    // CFG_SaveBaseCkpTerRspProc would turn the saved checkpoint into the base and go on with a
    // configuration file, whatever type this rollback has.
    if (!pstCkpCb || !pstCkpCb->pstBase || uiType == CFG_ROLLBACK_TESTRUN || uiType == CFG_ROLLBACK_RESET_FILE)
        return false;
    return !AreCheckpointsOff(pstLocal) && CFG_IsExistOnePhaseCommit(stContext.uiLrId, stContext.uiVrId, pstLocal);
}

// The target is known.
uint32_t Begin(CFG_ROLLBACK_HANDLE &stHandle, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    if (!IsStateToBeKept(stHandle, *pstContext, pstLocal))
        return AskForDifference(stHandle, pstContext, pstLocal);
    uint32_t uiRet = CFG_AllocNewCommitId(stHandle.Vsid, &uiCommitId, pstLocal);
    return uiRet ? Fail(uiRet, "AllocNewCommitId") : SaveCheckpointFirst(stHandle, pstContext, uiCommitId, pstLocal);
}

// The file name of such a checkpoint follows from its commit ID, so it can go the way of any
// checkpoint file. SrcCkp and DstCkp are not set on this way, and SetCursor does not read them for
// this type.
uint32_t RollbackToCheckpointFile(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    const CkpFileName name(stRec.uiCommitId);
    return CFG_Rollback2SpeciFile(pstContext, name, sizeof(name.sz), stRec.uiCkpCrc, CFG_ROLLBACK_CKP_FILE, pstLocal);
}

bool IsConfigFile(const CFG_ROLLBACK_HANDLE &stHandle)
{
    return stHandle.uiRollbackType == CFG_ROLLBACK_CFG_FILE || stHandle.uiRollbackType == CFG_ROLLBACK_RESET_FILE;
}

// What the running configuration is compared with.
uint32_t SetCursor(const CFG_ROLLBACK_HANDLE &stHandle, CFG_CFG_DIFF_CURSOR &stCursor)
{
    // The path leads to the copy that CFG_RollbackByConfigFile places in the replace directory,
    // not to the startup folder. No CRC goes into the cursor here, unlike for checkpoints.
    if (IsConfigFile(stHandle)) {
        stCursor.uiDiffKind = CFG_DIFF_FILES;
        stCursor.uiWithRunning = 1;
        return Report(CFG_GetConfigReplaceFilePath(stHandle.Vsid, stCursor.acFileLeft, sizeof(stCursor.acFileLeft),
                                                   stHandle.aucFileName),
                      "GetConfig");
    }
    stCursor.uiDiffKind = CFG_DIFF_CKP_RUNNING;
    if (stHandle.uiRollbackType == CFG_ROLLBACK_CKP) {
        stCursor.uiCrcLeft = stHandle.uiDstCkpCrc;
        return Report(CFG_GetCkpFileName(stHandle.DstCkp, stCursor.acFileLeft, sizeof(stCursor.acFileLeft)),
                      "GetCkpFile");
    }
    // The remaining types carry their file name and CRC in the handle, as SetFile left them.
    stCursor.uiCrcLeft = stHandle.uiFileCrc;
    return Report(CopyText(stCursor.acFileLeft, stHandle.aucFileName), "strcpy_s");
}

// What is left of the difference before would be replayed, too.
uint32_t ForgetDifference(CFG_ROLLBACK_HANDLE &stHandle, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    stHandle.DiffLen = 0;
    // The name is cleared right after the directory is deleted, so a second call does not delete
    // it again.
    if (stHandle.aucDiffTmpDir[0])
        CMF_DeleteDir(stHandle.aucDiffTmpDir);
    stHandle.aucDiffTmpDir[0] = '\0';
    char szName[CFG_CKP_FILE_NAME_LEN];
    // The file name contains the session number, so the difference files of other sessions are not
    // touched.
    if (uint32_t uiRet = CFG_GetCfgDiffFileName(szName, usSessionId))
        return uiRet;
    return CFG_ClearCkpMngFile(szName, stHandle.Vsid, pstLocal);
}

// ---- The base checkpoint ---------------------------------------------------------------------------

// The event's notify frees the record. The rollback goes on whether or not the standby can be told.
void TellStandbyOfBase(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstUpdate = NewBlock<CFG_CKP_UPDATE_REC>(pstLocal);
    if (!pstUpdate) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstUpdate");
        return;
    }
    pstUpdate->enUpdateCkpMng = CFG_CKPMNG_COMMIT | CFG_CKPMNG_BASE;
    pstUpdate->uiNewBaseCommitId = uiCommitId;
    pstUpdate->uiLrID = stContext.uiLrId;
    pstUpdate->uiVrID = stContext.uiVrId;
    HandToStandby(CFG_BAKEVT_UPDATE_CKP, Block<void>(pstUpdate), pstLocal, stContext.usSessionId);
}

// The steps build on each other: the file is moved into the management directory before the base
// refers to it, the management information is saved once the base is set, and the standby hears of
// it only when all this has succeeded. The commit ID must be the one under which the checkpoint
// was requested. CFG_SaveBaseCkpOnRollback leaves it in PreCommitId when the normal list is empty.
uint32_t MakeBase(const CFG_WAIT_MSG_BUF &stContext, CFG_VS_CKP_CB &stCkpCb, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCommitId = stCkpCb.PreCommitId;
    const CkpFileName name(uiCommitId);
    if (uint32_t uiRet = CFG_MoveCkpFile2Mng(stContext.uiVrId, name, pstLocal))
        return Fail(uiRet, "MoveCkpFile");
    if (uint32_t uiRet = CFG_ResetBaseCkp(stContext.uiVrId, uiCrc, uiCommitId, pstLocal))
        return Fail(uiRet, "ResetBaseCkp");
    if (uint32_t uiRet = CFG_SaveNomalCkpMngInfo(stContext.uiVrId, &stCkpCb, pstLocal))
        return Fail(uiRet, "SaveCkpMng");
    TellStandbyOfBase(stContext, uiCommitId, pstLocal);
    return CFG_OK;
}

} // namespace

// ---- Checkpoints -----------------------------------------------------------------------------------

uint32_t CFG_RollbackByCommitLable(CFG_WAIT_MSG_BUF *pstContext, const char *szCommitId, CFG_VS_CKP_CB *pstCkpCb,
                                   CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCommitId = 0;
    // A text that is not all digits, such as "12a", and a number that cannot be converted end in
    // the same error.
    if (!CFG_IsDigitString(szCommitId) || KEL_StrToUint32(szCommitId, &uiCommitId))
        return Fail(CFG_ERR_RESERVEDF, "CommitLable");
    return CFG_RollbackBySpeciCommitId(pstContext, uiCommitId, pstCkpCb, pstLocal);
}

uint32_t CFG_RollbackBySpeciCommitId(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCommitId, CFG_VS_CKP_CB *pstCkpCb,
                                     CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = HandleOf(pstContext, pstLocal);
    if (!pstHandle || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // The base is compared first, because the search further down covers only the normal list. Any
    // other ID from CFG_CYCLE_CKP_BASE_NUM on belongs to a cycle checkpoint and is rolled back
    // through its file.
    const CFG_CKP_INFO *pstTarget = pstCkpCb->pstBase;
    if (!pstTarget || pstTarget->stRec.uiCommitId != uiCommitId) {
        if (uiCommitId >= CFG_CYCLE_CKP_BASE_NUM)
            return CFG_RollbackCycleCkpByCommitId(pstContext, uiCommitId, pstLocal);
        pstTarget = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal);
    }
    if (!pstTarget)
        return Fail(CFG_ERR_RESERVEDF, "pstDstCkp");
    // The newest normal checkpoint is recorded as the source. If there is none, the rollback is
    // refused, even when the target is the base.
    const CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal);
    if (!pstNewest)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstSrcCkp");
    BindTo(*pstHandle, *pstContext, CFG_ROLLBACK_CKP);
    pstHandle->SrcCkp = pstNewest->stRec.uiCommitId;
    pstHandle->uiSrcCkpCrc = pstNewest->stRec.uiCkpCrc;
    pstHandle->DstCkp = uiCommitId;
    pstHandle->uiDstCkpCrc = pstTarget->stRec.uiCkpCrc;
    return Begin(*pstHandle, pstContext, pstLocal);
}

uint32_t CFG_RollbackByCommitNum(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiNum, CFG_VS_CKP_CB *pstCkpCb,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    if (RunsProtected(pstLocal)) // the newest checkpoint is that of the configuration which the protection hides
        return Fail(CFG_INFO_DCN_PROTECTED, "RunsProtected");
    // Between commits that found no room for their checkpoints there is nothing to go back to.
    const CFG_ONE_PHASE_INFO *pstAhead = CFG_GetOnePhaseConfigInfo(pstContext->uiLrId, pstContext->uiVrId, pstLocal);
    // Walks back from the newest checkpoint; each one stands for its own commit and uiMoreCommits
    // others. Say nothing is ahead, the newest has 0 more, the one before it 2 more, and then
    // comes the base. Then 1 leads to the second checkpoint and 4 to the base, while 2 and 3
    // overshoot to 4 and are refused. With 2 commits ahead, 2 leads to the newest checkpoint
    // itself and 1 is refused. The sum has 64 bits, so large counts cannot wrap it round to a
    // match.
    uint64_t ullBack = pstAhead ? pstAhead->Commits() : 0;
    CFG_CKP_INFO *pstCkp = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal);
    while (pstCkp && pstCkp != pstCkpCb->pstBase && ullBack < uiNum) {
        ullBack += 1ull + pstCkp->stRec.uiMoreCommits;
        pstCkp = CFG_GetPreCkpForDiff(pstCkp, pstCkpCb, pstLocal);
    }
    // Zero needs its own test, since with no commits ahead it would match at once and choose the
    // newest checkpoint. A number beyond the base fails too, because the walk stops there with a
    // smaller sum.
    if (uiNum == 0 || ullBack != uiNum)
        return Fail(CFG_ERR_CKP_NUM_ERR, "uiCkpNum");
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetPreCkp");
    return CFG_RollbackBySpeciCommitId(pstContext, pstCkp->stRec.uiCommitId, pstCkpCb, pstLocal);
}

uint32_t CFG_RollbackCycleCkpByCommitId(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    // Cycle checkpoints are looked up by their distance from the base number:
    // CFG_CYCLE_CKP_BASE_NUM + 3 is asked for as 3. A smaller ID would wrap round in the
    // subtraction below.
    if (!pstContext || uiCommitId < CFG_CYCLE_CKP_BASE_NUM)
        return CFG_ERR_PARA_INVALID;
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CFG_CycleCkp_GetFileNameAndCrcByCommitId(
            pstContext->uiVrId, uiCommitId - CFG_CYCLE_CKP_BASE_NUM, szName, &uiCrc, pstLocal))
        return Fail(uiRet, "GetFileName");
    return CFG_Rollback2SpeciFile(pstContext, szName, sizeof(szName), uiCrc, CFG_ROLLBACK_CKP_FILE, pstLocal);
}

uint32_t CFG_RollbackByUserLabel(CFG_WAIT_MSG_BUF *pstContext, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !szLabel)
        return CFG_ERR_PARA_NULLPTR;
    if (!*szLabel) // as most checkpoints have
        return Fail(CFG_ERR_RESERVEDF, "szLabel");
    // Normal checkpoints are searched before cycle checkpoints, so a label that both have leads to
    // the normal one.
    if (const CFG_CKP_INFO *pstCkp = CFG_GetCurCkpByLabel(pstContext->uiVrId, szLabel, CFG_CKP_LABEL_LEN, pstLocal))
        return RollbackToCheckpointFile(pstContext, pstCkp->stRec, pstLocal);
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    uint32_t uiCrc = 0;
    if (uint32_t uiRet =
            CFG_CycleCkp_GetFileNameAndCrcByUserLabel(pstContext->uiVrId, szLabel, szName, &uiCrc, pstLocal))
        return Fail(uiRet, "GetFileName");
    return CFG_Rollback2SpeciFile(pstContext, szName, sizeof(szName), uiCrc, CFG_ROLLBACK_CKP_FILE, pstLocal);
}

// ---- Files -----------------------------------------------------------------------------------------

uint32_t CFG_Rollback2SpeciFile(CFG_WAIT_MSG_BUF *pstContext, const char *szName, uint32_t uiNameSize, uint32_t uiCrc,
                                uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = HandleOf(pstContext, pstLocal);
    if (!pstHandle || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    BindTo(*pstHandle, *pstContext, uiType);
    if (uint32_t uiRet = SetFile(*pstHandle, szName, uiNameSize, uiCrc))
        return uiRet;
    return Begin(*pstHandle, pstContext, pstLocal);
}

uint32_t CFG_RollbackByConfigFile(CFG_WAIT_MSG_BUF *pstContext, const char *szName, uint32_t uiType,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !szName)
        return CFG_ERR_PARA_NULLPTR;
    if (!PLT_IsOnePart(szName)) // from an agent: it stays in the startup folder
        return Fail(CFG_ERR_FILENAME_INVALID, "FileName");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstContext->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Has to come before the path is made and the file copied, since both must mean the same
    // virtual system.
    uiVrID = ServingVs(uiLrID, uiVrID);
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeStartup");
    if (!KEL_VFS_IsFileExist(szPath))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "FileExist");
    if (uint32_t uiRet = CFG_CheckConfigReplaceFileSize(szPath, pstLocal))
        return uiRet;
    // The comparison reads this copy, so a later change in the startup folder no longer reaches
    // the rollback. The handle is still untouched up to here, and a file refused by one of the
    // checks leaves no trace in it.
    if (uint32_t uiRet = CFG_CpyFileToReplaceDir(uiLrID, uiVrID, szName, pstLocal))
        return uiRet;
    return CFG_Rollback2SpeciFile(pstContext, szName, CONFIG_FILE_NAME_SIZE, 0, uiType, pstLocal);
}

// Saves the running state before a rollback to a configuration file and keeps the file's name in
// the handle meanwhile. When the checkpoint has become the base, CFG_SaveBaseCkpTerRspProc passes
// that name to CFG_RollbackByConfigFile, which checks it and copies the file.
uint32_t CFG_SaveBaseCkpOnRollback(CFG_WAIT_MSG_BUF *pstContext, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = HandleOf(pstContext, pstLocal);
    CFG_VS_CKP_CB *pstCkpCb = pstHandle ? CFG_GetCurVsCkpCb(pstHandle->Vsid, pstLocal) : nullptr;
    if (!pstCkpCb || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_AllocNewCommitId(pstHandle->Vsid, &uiCommitId, pstLocal))
        return Fail(uiRet, "AllocNewCommitId");
    // PreCommitId has to change together with the local ID: the checkpoint is requested under the
    // one, and MakeBase looks for its file under the other.
    if (pstCkpCb->stNormalList.uiCount == 0) // the rollback's own checkpoint will be the next
        uiCommitId = pstCkpCb->PreCommitId = CommitIdForBase(pstCkpCb, uiCommitId);
    BindTo(*pstHandle, *pstContext, CFG_ROLLBACK_CFG_FILE);
    if (uint32_t uiRet = SetFile(*pstHandle, szName, CONFIG_FILE_NAME_SIZE, 0))
        return uiRet;
    return SaveCheckpointFirst(*pstHandle, pstContext, uiCommitId, pstLocal);
}

uint32_t CFG_SaveBaseCkpTerRspOnRollback(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_ROLLBACK_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = FindRollback(pstRsp, &pstContext, &pstHandle, pstLocal))
        return uiRet;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstHandle->Vsid, pstLocal);
    uint32_t uiRet = pstCkpCb ? CFG_SaveBaseCkpTerRspProc(pstRsp, pstContext, pstCkpCb, pstLocal)
                              : Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    // The function called above only returns its errors, and the rollback is ended here. A step
    // below that ended it as well would do so twice.
    if (uiRet)
        EndRollback(pstContext, uiRet, pstLocal);
    return uiRet;
}

uint32_t CFG_SaveBaseCkpTerRspProc(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, CFG_VS_CKP_CB *pstCkpCb,
                                   CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = HandleOf(pstContext, pstLocal);
    if (!pstHandle || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    CFG_TIMER &stTimer = pstHandle->stSaveBaseCkpTimer;
    // Stopped before anything can fail, so that the time limit for saving cannot strike a rollback
    // that has already moved on to its difference.
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    CFG_CKP_SAVE_RESULT stSaved{};
    if (!ReadSavedCheckpoint(pstRsp, stSaved))
        return Fail(CFG_ERR_PARA_INVALID, "GetBlock");
    // Only logged at first, because whether a failed save matters depends on the base: with one
    // the rollback goes on, without one the error is returned further down.
    if (stSaved.uiResult) {
        LogMissingCheckpoint(stSaved.uiResult, pstHandle->Vsid, pstLocal);
        Fail(stSaved.uiResult, "SaveBaseCkpOnRol");
    }
    if (pstCkpCb->pstBase) { // there is a way back to it, if not to what runs now
        if (!stSaved.uiResult)
            KeepStateBefore(*pstContext, stSaved, pstLocal);
        return AskForDifference(*pstHandle, pstContext, pstLocal);
    }
    if (stSaved.uiResult)
        return stSaved.uiResult;
    if (uint32_t uiRet = MakeBase(*pstContext, *pstCkpCb, stSaved.uiCrc, pstLocal))
        return uiRet;
    // SetFile will write to aucFileName with memcpy, which must not have the same memory as its
    // source. Hence the name goes through a copy on the stack.
    char szName[sizeof(pstHandle->aucFileName)];
    memcpy(szName, pstHandle->aucFileName, sizeof(szName));
    // With the base in place this does not run in circles: should Begin ask for another
    // checkpoint, its answer finds pstBase set and goes straight to the difference.
    return CFG_RollbackByConfigFile(pstContext, szName, CFG_ROLLBACK_CFG_FILE, pstLocal);
}

// ---- The difference --------------------------------------------------------------------------------

uint32_t CFG_GetCfgDiffForRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = HandleOf(pstContext, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    Block<CFG_CFG_DIFF_CURSOR> cursor(NewBlock<CFG_CFG_DIFF_CURSOR>(pstLocal));
    if (!cursor)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCursor");
    // Must come before the request, because this session's new difference goes under the same file
    // name. DiffLen starts again from 0 with it.
    if (uint32_t uiRet = ForgetDifference(*pstHandle, pstContext->usSessionId, pstLocal))
        return Fail(uiRet, "ClearCkpMng");
    if (uint32_t uiRet = SetCursor(*pstHandle, *cursor))
        return uiRet;
    if (pstHandle->uiRollbackType == CFG_ROLLBACK_CKP)
        CFG_DEBUG("[ROLLBACK]get checkpoint %u and %u cfg diff...", pstHandle->SrcCkp, pstHandle->DstCkp);
    else
        CFG_DEBUG("[ROLLBACK]get running and file %s cfg diff... lr %u vr %u", cursor->acFileLeft, pstContext->uiLrId,
                  pstContext->uiVrId);

    DMS_MSG *pstReq = nullptr;
    uint32_t uiRet = CFG_CreateQueryCfgDiffReqMsg(pstContext->usSessionId, cursor.get(), pstContext->uiTransNo,
                                                  uiLabelFlag, pstLocal, &pstReq);
    // Owns the message from here on, so the early return below frees it. The send takes it over
    // through release().
    Msg req(pstReq);
    CopyText(pstHandle->aucDiffTmpDir, cursor->acUnzipDir); // deleted with the difference, whatever comes now
    if (uiRet || !req)
        return Fail(uiRet ? uiRet : CFG_ERR_MALLOC_FAILED, "CreateQuery");
    if ((uiRet = CFG_MsgSend(pstLocal->uiDbmsCid, req.release(), pstLocal)))
        return Fail(uiRet, "MsgSend");
    // Limits the wait for the answer just requested. The session state is left to the caller,
    // which sets it after this function has succeeded.
    uiRet = StartRollbackTimer(pstHandle->astTimer[CFG_ROLLBACK_TIMER_DIFF], CFG_TIMER_ROLLBACK_DIFF,
                               CFG_ROLLBACK_DIFF_MS, pstContext, pstLocal);
    return uiRet ? Fail(uiRet, "RelTimerStart") : CFG_OK;
}

// Leaves an empty file behind, not a missing one: it is created if it was not there, and what it
// held is gone. Texts can then be appended to it without a look at what came before.
uint32_t CFG_ClearCkpMngFile(const char *szName, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkpMng");
    const int32_t iFile = CMF_FOpen(szPath, PLT_OPEN_NEW, nullptr, PLT_MODE_FILE);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "FOpen");
    CMF_FClose(iFile);
    // Gives the mode to a file that existed already, too.
    KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
    return CFG_OK;
}
