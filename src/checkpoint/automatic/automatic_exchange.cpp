/*
 * Carries an automatic checkpoint from the request to the DBMS component as far as a dated file
 * with a record, and takes old ones away again. CFG_CycleCkp_NotifyDbmsSaveCkp sends the request
 * and leaves the state at CFG_CYCLE_CKP_SAVING; CFG_CycleCkp_ProcCkpRsp takes the answer and
 * either drops a file that holds nothing new or has TakeFile rename and record it. uiPreCommitId
 * names the written file and so must not change between request and answer. A failed save ends in
 * the retry timer, a refused removal of the oldest in the delete timer.
 */
#include "checkpoint/automatic/automatic_exchange.h"

#include <string>

#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_request.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback.h"
#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "restore/dcn.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

// These stand in the log where an error code would otherwise be; no function here returns them.
constexpr uint32_t REASON_UNCHANGED = 0x00801F34, REASON_BY_USER = 0x00801F35, REASON_TOO_MANY = 0x00801F37;

// The file that the DBMS component writes, until it gets the date as its name.
std::string WrittenName(uint32_t uiId)
{
    // With uiId 42 the name is SYSTEM_42.chk. Request, renaming and removal all build it here, so
    // they agree as long as the identifier is the same.
    return "SYSTEM_" + std::to_string(uiId) + ".chk";
}

// uiKind picks the slot and travels in the event: 0 for the management file, 1 for the checkpoint
// file. TakeFile sends both in a row; in a single slot the second would overwrite what the first
// event still reads.
uint32_t BackupFile(CFG_CYCLE_CKP_CB &stCb, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_CYCLE_CKP_EVT &stEvt = stCb.astFileBak[uiKind];
    stEvt = {uiKind, stCb.stCkpDate, 0, stCb.uiVsId};
    return TellStandby(CFG_BAKEVT_UPDATE_CYCLE_CKP, &stEvt, pstLocal);
}

void EndSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
}

bool IsDiskLow(const CFG_CYCLE_CKP_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    // The newest checkpoint's size is the guess for the next one; the monthly list serves only
    // when no daily record is left.
    const DLL_LIST &stNewest = stCb.stDailyList.uiCount ? stCb.stDailyList : stCb.stMonthlyList;
    const CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&stNewest, pstLocal);
    char szName[CFG_CKP_FILE_NAME_LEN], szDir[CFG_PATH_LEN];
    uint32_t uiSize = 0;
    // Without an earlier checkpoint there is nothing to estimate from, and the disk counts as not
    // low. That also ends the loop in CFG_CycleCkp_SaveCkp_PreCheck once both lists are empty.
    if (!pstNewest || CFG_CycleCkp_GetCkpFileNameByLabel(pstNewest->stRec.UserLabel, szName, pstLocal) ||
        CFG_CycleCkp_GetDirPath(stCb.uiVsId, szDir, pstLocal))
        return false;
    CFG_CycleCkp_GetCkpFileSize(stCb.uiVsId, szName, &uiSize, pstLocal);
    return CMF_IsDiskLow(szDir, uiSize, pstLocal->stHead.pvMem);
}

// Drops the oldest checkpoint when there are too many; what cannot go now goes later.
uint32_t Age(CFG_CYCLE_CKP_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    // The callback unlinks the record only on success. After a refusal, for example because of a
    // rollback from that very file, the delete timer tries again a minute later.
    uint32_t uiRet = CFG_CycleCkp_DeleteOldestFile(&stCb, CFG_CycleCkp_NotifyDbmsDelFileFreeNode, pstLocal);
    if (uiRet)
        CFG_CycleCkp_StartDeleteTimer(&stCb, pstLocal);
    return uiRet;
}

// ---- The written file becomes the day's --------------------------------------------------------------

// The checkpoint that the day had before comes back unless the new one took its place.
class OldFile
{
public:
    // While a new file is built under the same name, SYSTEM_20240517.chk waits as
    // SYSTEM_20240517.chk.bak. If there was no old file or the rename failed, isAside stays false
    // and nothing is moved back.
    explicit OldFile(const std::string &path) : path(path)
    {
        if (!KEL_VFS_IsFileExist(path.c_str()))
            return;
        CFG_UndoProtectFile(path.c_str(), nullptr);
        isAside = KEL_Rename(path.c_str(), Copy().c_str()) == CFG_OK;
    }
    ~OldFile()
    {
        if (isAside)
            KEL_Rename(Copy().c_str(), path.c_str());
    }
    OldFile(const OldFile &) = delete;
    void Drop()
    {
        if (isAside && KEL_DeleteFile(Copy().c_str()))
            Fail(CFG_ERR_FILE_WRITE_FAIL, "DeleteBakFile");
        // Cleared even after a failed deletion, or the destructor would put the old file over the
        // new one.
        isAside = false;
    }

private:
    std::string Copy() const { return path + ".bak"; }
    const std::string path;
    bool isAside = false;
};

// An archive's member has the archive's own name, so it is packed anew.
uint32_t Repack(const std::string &source, const std::string &target, const std::string &folder,
                const std::string &oldName, const std::string &newName)
{
    // For example, SYSTEM_42.chk is unpacked into folder, its member renamed to
    // SYSTEM_20240517.chk and packed again. The new archive is picked up as
    // SYSTEM_20240517.chk.zip and takes the target's name only when packing has succeeded.
    const std::string member = folder + "/" + newName, archive = target + ".zip";
    if (KEL_VFS_Unzip(source.c_str(), folder.c_str()))
        return Fail(CFG_ERR_FILE_ZIP_FAIL, "Unzip error");
    if (uint32_t uiRet = KEL_Rename((folder + "/" + oldName).c_str(), member.c_str()))
        return Fail(uiRet, "Rename");
    uint32_t uiRet = KEL_VFS_Zip(member.c_str(), target.c_str()) ? CFG_ERR_FILE_ZIP_FAIL : CFG_OK;
    if (uiRet == CFG_OK)
        uiRet = KEL_Rename(archive.c_str(), target.c_str());
    Report(KEL_DeleteFile(member.c_str()), "DeleteNewTempFile");
    return uiRet ? Fail(uiRet, "zip error") : CFG_OK;
}

// ---- The record ----------------------------------------------------------------------------------------

void Describe(CFG_CKP_REC &stRec, const CFG_CYCLE_CKP_CB &stCb, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    // Has to run after the renaming and CFG_CycleCkp_AllocCommitId: the size is read from the
    // dated file, and the identifier is the one just allocated.
    stRec.uiCommitId = stCb.uiCommitId;
    stRec.uiCkpCrc = uiCrc;
    char szName[CFG_CKP_FILE_NAME_LEN];
    uint32_t uiSize = 0;
    if (CFG_CycleCkp_GetCkpFileName(&stCb.stCkpDate, szName, pstLocal) == CFG_OK)
        CFG_CycleCkp_GetCkpFileSize(stCb.uiVsId, szName, &uiSize, pstLocal);
    stRec.uiSize = uiSize;
    snprintf(stRec.szCommitId, sizeof(stRec.szCommitId), "%u", stCb.uiCommitId);
    CopyText(stRec.UserName, "-");
    CopyText(stRec.szLine, "-");
    stRec.Client = CFG_CKP_CLIENT_AUTO;
    CMF_DATETIME stNow{};
    CMF_GetCurrentTime(&stNow);
    memcpy(&stRec.stTime, &stNow, sizeof(stRec.stTime));
    CFG_ChkDatetimeValid(&stRec.stTime, pstLocal);
    CopyText(stRec.Descrip, CFG_CYCLE_CKP_DESCRIPTION);
    // The label is the planned day, stTime the clock's. A save planned for 23:55 on 17 May 2024
    // that succeeds after midnight gets the label 20240517 and a time on 18 May. The widths are
    // minimums, so the year keeps four digits.
    snprintf(stRec.UserLabel, sizeof(stRec.UserLabel), "%02u%02u%02u", stCb.stCkpDate.usYear, stCb.stCkpDate.ucMonth,
             stCb.stCkpDate.ucDay);
}

// Whether nothing has changed since the checkpoint of another day.
bool IsUnchanged(const CFG_CYCLE_CKP_CB &stCb, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    // Looks at the newest daily record only. An equal checksum from the same day does not count as
    // unchanged, so a repeated save goes on to replace that day's file.
    const CFG_CKP_INFO *pstLast = CFG_GetLastCkp(&stCb.stDailyList, pstLocal);
    return pstLast && pstLast->stRec.uiCkpCrc == uiCrc &&
           !CFG_CycleCkp_IsSameFile(&pstLast->stRec.stTime, &stCb.stCkpDate);
}

// The order matters: the file has its final name before a record exists, the record is complete
// before it enters the list, and the standby hears of the files only after the management file is
// written. On an error the caller arms the retry timer.
uint32_t TakeFile(CFG_CYCLE_CKP_CB &stCb, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CycleCkp_RenameCkpFile(&stCb, pstLocal))
        return Fail(uiRet, "RenameCkpFile");
    Block<CFG_CKP_INFO> ckp(NewBlock<CFG_CKP_INFO>(pstLocal));
    if (!ckp)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCkpInfo");
    CFG_CycleCkp_AllocCommitId(&stCb, pstLocal);
    Describe(ckp->stRec, stCb, uiCrc, pstLocal);
    CFG_CycleCkp_BackCkpCb(&stCb, pstLocal);
    // Logged before the insertion, because release() leaves ckp empty and the record cannot be
    // read through it any more.
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_SAVED, "%s%d", ckp->stRec.UserLabel, stCb.uiRetryNum);
    CFG_CycleCkp_InsertNode(&stCb, ckp.release(), pstLocal);
    // True from the eleventh daily record on. The result of Age can be ignored, since a refusal
    // has already tried to arm the delete timer.
    if (stCb.stDailyList.uiCount > CFG_CYCLE_CKP_DAILY_NUM)
        Age(stCb, pstLocal);
    if (uint32_t uiRet = CFG_CycleCkp_UpdateMngFile(&stCb, pstLocal))
        return uiRet; // the next start would not know it, so it is taken once more
    CFG_CycleCkp_BackCkpFile(&stCb, pstLocal);
    CFG_CycleCkp_BackMngFile(&stCb, pstLocal);
    CFG_CycleCkp_StopRetryTimer(&stCb, pstLocal);
    return CFG_OK;
}

} // namespace

// ---- Saving --------------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_SaveCkp_PreCheck(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // Makes room before a retry by dropping the oldest checkpoints. The number of records at the
    // start bounds the loop; the first refused removal ends it and becomes the result.
    uint32_t uiRet = CFG_OK;
    const uint32_t uiNum = pstCb->stDailyList.uiCount + pstCb->stMonthlyList.uiCount;
    for (uint32_t i = 0; i < uiNum && uiRet == CFG_OK && IsDiskLow(*pstCb, pstLocal); ++i)
        uiRet = Age(*pstCb, pstLocal);
    CFG_CycleCkp_UpdateMngFile(pstCb, pstLocal);
    CFG_CycleCkp_BackMngFile(pstCb, pstLocal);
    return uiRet;
}

// Sends the request and returns; the outcome comes later to CFG_CycleCkp_ProcCkpRsp. stCkpDate
// must be set already, for it names the file then. If the request cannot be sent, the state is
// left alone and the caller has to arm the retry timer.
uint32_t CFG_CycleCkp_NotifyDbmsSaveCkp(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Save begin.. retry time = %u\r\n", pstCb->uiRetryNum);
    // Returns CFG_OK without a request: state and next time stay as they are, and the callers arm
    // no retry.
    if (RunsProtected(pstLocal)) {
        Note("RunsProtected");
        return CFG_OK;
    }
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, pstCb->uiVsId, &usSessionId))
        return Fail(uiRet, "CreateSysTemp");
    CFG_CycleCkp_PreAllocCommitId(pstCb, pstLocal);
    const std::string name = WrittenName(pstCb->uiPreCommitId);
    CFG_DEBUG("CFG_CycleCkp_NotifyDbmsSaveCkp filename is %s", name.c_str());
    uint32_t uiTransNo = CFG_TRANS_NONE;
    uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    if (uiRet == CFG_OK)
        uiRet = CFG_SendSaveCkpReq(usSessionId, uiTransNo, pstLocal->uiDbmsCid, name.c_str(), pstLocal);
    // No answer will come that could end the session, so it ends here.
    if (uiRet) {
        EndSession(usSessionId, pstLocal);
        return Fail(uiRet, "CkpMsgSend");
    }
    pstCb->usSessionId = usSessionId;
    pstCb->usState = CFG_CYCLE_CKP_SAVING;
    CFG_CycleCkp_BackCkpCb(pstCb, pstLocal); // the save is under way, whatever the standby knows
    return CFG_CycleCkp_UpdateNextTime(pstCb->aucCfgTime, &pstCb->stNextTime);
}

// Has no early return: every path comes down to the deletion of the session, and every error
// passes the retry timer on its way.
uint32_t CFG_CycleCkp_ProcCkpRsp(DMS_MSG *pstRsp, CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Recevie DBMS Rsp\n");
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    pstCb->usState = CFG_CYCLE_CKP_IDLE;
    pstCb->usSessionId = CFG_SESSION_NONE;
    CFG_CKP_SAVE_RESULT stSaved{};
    uint32_t uiRet = CFG_CycleCkp_BackCkpCb(pstCb, pstLocal);
    if (uiRet)
        Fail(uiRet, "GetCbFailed");
    else if (!ReadSavedCheckpoint(pstRsp, stSaved))
        uiRet = Fail(CFG_ERR_PARA_INVALID, "GetBlockNum");
    else if (stSaved.uiResult)
        uiRet = Fail(stSaved.uiResult, "SaveAutoCkpFail");
    // A file equal to another day's newest one is not kept. Its deletion is requested under its
    // written name, the day gets no record, and uiRet stays CFG_OK, so no retry follows.
    if (uiRet == CFG_OK && IsUnchanged(*pstCb, stSaved.uiCrc, pstLocal)) {
        Note("SaveFileDelete");
        CFG_CycleCkp_NotifyDbmsDeleteCkp_ByCommitid(pstCb, pstCb->uiPreCommitId, pstLocal);
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_FAILED, "%d%d", REASON_UNCHANGED, pstCb->uiRetryNum);
    } else if (uiRet == CFG_OK) {
        uiRet = TakeFile(*pstCb, stSaved.uiCrc, pstLocal);
    }
    if (uiRet) {
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_FAILED, "%d%d", uiRet, pstCb->uiRetryNum);
        CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal);
    }
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return uiRet;
}

uint32_t CFG_CycleCkp_RenameCkpFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    const std::string written = WrittenName(pstCb->uiPreCommitId);
    char szName[CFG_CKP_FILE_NAME_LEN], szSource[CFG_PATH_LEN], szTarget[CFG_PATH_LEN], szTemp[CFG_PATH_LEN];
    uint32_t uiRet = CFG_CycleCkp_GetCkpFileName(&pstCb->stCkpDate, szName, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetTargetCkpFileFullPath(szSource, written.c_str(), pstCb->uiVsId);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetTargetCkpFileFullPath(szTarget, szName, pstCb->uiVsId);
    if (uiRet)
        return Fail(uiRet, "GetTargetCkp");
    if ((uiRet = CFG_CycleCkp_GetTempFileFullPath(pstCb->uiVsId, szTemp, pstLocal)))
        return Fail(uiRet, "getTempDir");
    // From here on an early return brings the day's old file back; Drop may come only after Repack
    // has filled the target.
    OldFile old(szTarget);
    if ((uiRet = Repack(szSource, szTarget, szTemp, written, szName)))
        return uiRet;
    old.Drop();
    if ((uiRet = KEL_DeleteFile(szSource)))
        Fail(uiRet, "DeleteoldFile"); // the next start finds it as rubbish
    KEL_VFS_SetFileModeEx(szTarget, PLT_MODE_FILE);
    CFG_SyncCkpFile2Bak(szTarget);
    return CFG_OK;
}

// ---- Deleting ------------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_DeleteCkp_Precheck(const char *szName, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    // A running batch backup blocks the removal of any file, a rollback just that of the file it
    // uses. szName is the bare name, without a directory, to match aucFileName.
    if (IsBatchRunning(pstLocal->stBackupCb))
        return CFG_BUSY_BATCH_BACKUP;
    if (!CFG_IsRollbacking(uiVsId, pstLocal))
        return CFG_OK;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    return pstRollback && pstRollback->uiRollbackType == CFG_ROLLBACK_CKP_FILE &&
                   strcmp(pstRollback->aucFileName, szName) == 0
               ? CFG_ERR_ROLLBACKING
               : CFG_OK;
}

// On CFG_OK the record is unlinked and freed, so the caller must not touch pstCkp again; on an
// error it stays in its list for another try.
uint32_t CFG_CycleCkp_NotifyDbmsDelFileFreeNode(CFG_CYCLE_CKP_CB *pstCb, DLL_LIST *pstList, CFG_CKP_INFO *pstCkp,
                                                CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN];
    uint32_t uiRet = CFG_CycleCkp_GetCkpFileNameByLabel(pstCkp->stRec.UserLabel, szName, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_CycleCkp_DeleteCkp_Precheck(szName, pstCb->uiVsId, pstLocal);
    if (uiRet)
        return Fail(uiRet, "DeletePrecheck");
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_DELETED, "%s%d", szName, REASON_TOO_MANY);
    // The record must still be in the list, because CFG_CycleCkp_DeleteCkp looks it up by file
    // name to get the identifier for the standby.
    if ((uiRet = CFG_CycleCkp_DeleteCkp(pstCb, szName, pstLocal)))
        return Fail(uiRet, "DeleteCkpError");
    PLT_ListRemove(pstList, &pstCkp->stNode);
    FreeBlock(pstCkp);
    return CFG_OK;
}

// CFG_OK means that the request and the standby's block were handed over, not that the file is
// gone: with CFG_SESSION_NONE nobody waits for the answer.
uint32_t CFG_CycleCkp_DeleteCkp(CFG_CYCLE_CKP_CB *pstCb, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    if (uint32_t uiRet = CFG_CycleCkp_NotifyDbmsDeleteCkp(CFG_SESSION_NONE, uiTransNo, szName, pstCb->uiVsId, pstLocal))
        return uiRet;
    const CFG_CKP_INFO *pstCkp = CFG_CycleCkp_GetNodeByFileName(pstCb, szName, pstLocal);
    if (!pstCkp)
        return CFG_ERR_RESERVEDF;
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    if (!update)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstUpdate");
    update->auiDelCommitId[0] = pstCkp->stRec.uiCommitId;
    update->uiDelCkpNum = 1;
    update->usSessionID = CFG_SESSION_NONE;
    update->uiVrID = pstCb->uiVsId;
    if (uint32_t uiRet = CopyText(update->szFileName, szName))
        return Fail(uiRet, "cpyckpfileName");
    return HandToStandby(CFG_BAKEVT_DELETE_CYCLE_CKP, std::move(update), pstLocal);
}

DMS_MSG *CFG_CycleCkp_CreateDelAutoCkpMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szPath, uint32_t uiVsId,
                                          CFG_LOCAL_DATA *pstLocal)
{
    // The file block has 260 bytes and the domain block the other 12, of which its two uint32_t
    // take 8. A new block changes LEN and usBlockNum as well.
    constexpr uint32_t LEN = sizeof(CFG_DIFF_DOMAIN_BLOCK) + sizeof(CFG_DEL_AUTO_CKP_BLOCK);
    static_assert(LEN == 272);
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, LEN);
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_DELETE_CKP;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 2;
    stHead.usTransType = 0xC0;
    stHead.usDataLen = LEN;
    const uint32_t auiDomain[] = {OwnLogicalSystem(), uiVsId};
    // Zeroed because all 256 bytes of szPath are sent, however short the path is.
    CFG_DEL_AUTO_CKP_BLOCK stFile{};
    CopyText(stFile.szPath, szPath);
    OwnBlocks(pstMsg)
        .Add(CFG_BLOCK_DIFF_DOMAIN, sizeof(auiDomain), auiDomain, sizeof(auiDomain))
        .Add(CFG_BLOCK_DELETE_CKP, sizeof(stFile.szPath), stFile.szPath, sizeof(stFile.szPath));
    return pstMsg;
}

uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp(uint16_t usSessionId, uint32_t uiTransNo, const char *szName, uint32_t uiVsId,
                                          CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (CFG_GetTargetCkpFileFullPath(szPath, szName, uiVsId))
        return Fail(CFG_ERR_DIR_DEPTH_ERR, "GetPathErr");
    DMS_MSG *pstMsg = CFG_CycleCkp_CreateDelAutoCkpMsg(usSessionId, uiTransNo, szPath, uiVsId, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "DelAutoCkpMsg");
    return Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstMsg, pstLocal), "MsgSend");
}

// uiId is one that named a written file, like uiPreCommitId, not the uiCommitId of a record: a
// recorded file is named after its date.
uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp_ByCommitid(CFG_CYCLE_CKP_CB *pstCb, uint32_t uiId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CycleCkp_DeleteCkp(pstCb, WrittenName(uiId).c_str(), pstLocal);
}

// Here the waiting request's own session and transaction go along, so the answer finds it. The
// identifier is attached to the context before sending, and this function leaves the record in its
// list.
uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp_ByLabel(CFG_WAIT_MSG_BUF *pstContext, CFG_VS_CKP_CB *pstCkpCb,
                                                  const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstCkp = CFG_CycleCkp_GetNodeByUserLabel(pstCkpCb->uiVsId, szLabel, pstLocal);
    if (!pstCkp)
        return CFG_ERR_RESERVEDF;
    char szName[CFG_CKP_FILE_NAME_LEN];
    if (uint32_t uiRet = CFG_CycleCkp_GetCkpFileNameByLabel(szLabel, szName, pstLocal))
        return uiRet;
    CFG_DEBUG("delete ckp by label filename is %s", szName);
    const uint32_t uiId = pstCkp->stRec.uiCommitId;
    if (uint32_t uiRet = AttachCommitIds(pstContext, CFG_DEL_CKP_AUTO, CFG_DEL_CKP_LABELLED_TOO, &uiId, 1, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_CycleCkp_NotifyDbmsDeleteCkp(pstContext->usSessionId, pstContext->uiTransNo, szName,
                                                          pstCkpCb->uiVsId, pstLocal))
        return Fail(uiRet, "NotifyDbmsFailed");
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_DELETED, "%s%d", szName, REASON_BY_USER);
    return CFG_OK;
}

// ---- Copies for the standby ------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_BackCkpCb(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // Has to follow a change of these fields, or a board that takes over goes on from an old
    // state. stNextTime is not copied, since CFG_CycleCkp_OnPromptPrimary computes it anew.
    pstCb->stStateBak = {.stCkpDate = pstCb->stCkpDate,
                         .uiRetryNum = pstCb->uiRetryNum,
                         .uiVsId = pstCb->uiVsId,
                         .usState = pstCb->usState,
                         .usSessionId = pstCb->usSessionId,
                         .uiCommitId = pstCb->uiCommitId,
                         .uiPreCommitId = pstCb->uiPreCommitId};
    return TellStandby(CFG_BAKEVT_CYCLE_CKP_CB, &pstCb->stStateBak, pstLocal);
}

uint32_t CFG_CycleCkp_BackMngFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    return BackupFile(*pstCb, 0, pstLocal);
}

// The event names the file by stCkpDate, so this comes after the renaming and before the next save
// sets another date.
uint32_t CFG_CycleCkp_BackCkpFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    return BackupFile(*pstCb, 1, pstLocal);
}
