/*
 * Turns the bookkeeping of checkpoints and rollbacks into flat records on the master and applies
 * them on the standby. The functions come in pairs: an ExtractNext function fills pvOut with a
 * payload, and its Restore function checks the length and content of such a payload before it
 * changes anything. The pairs do not call each other; what they work on lies in pstLocal, in the
 * rollback and trial handles and behind the DEP_ functions. Payloads of older peers may be
 * shorter, so the length decides which fields may be used. Where a single step of a restore fails,
 * this is mostly reported and the rest goes on.
 */
#include "backup/type/checkpoint_type.h"

#include "backup/domain_record.h"
#include "backup/event/checkpoint_event.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/clear/clear_record.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "query/test_run_abort.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/description.h"

namespace
{

// Four fields of 4 bytes, against 32 bytes for the whole record.
constexpr uint32_t CONFIG_ID_OLD_SIZE = 16; // of older peers: the first four fields
// Goes into the live handle's usOrigSessionState when a payload ends before that field.
constexpr uint16_t NO_SESSION_STATE = 33;
constexpr uint32_t CHANGERS_KNOWN = 2; // of uiFlowIdRestored: no default values any more

// With bAll false the peer has sent the first four fields only, so the other four must not be read
// from stRec.
void SetConfigIds(const CFG_BAK_CONFIG_ID &stRec, bool bAll, CFG_LOCAL_DATA *pstLocal)
{
    DEP_VsConfigIDSet(stRec.uiLrID, stRec.uiVrID, stRec.uiConfigID);
    DEP_VsUserConfigIDSet(stRec.uiLrID, stRec.uiVrID, stRec.uiUserConfigID);
    Report(CFG_VsUserConfigSet(CFG_SESSION_NONE, stRec.uiLrID, stRec.uiVrID, pstLocal), "VsUserConfig");
    if (!bAll)
        return;
    DEP_VsLastLsConfigIDSet(stRec.uiLrID, stRec.uiVrID, stRec.uiLastLsConfigID);
    DEP_VsLastLsUserConfigIDSet(stRec.uiLrID, stRec.uiVrID, stRec.uiLastLsUserConfigID);
    // The range for the sync difference is kept in the control block. A virtual system without one
    // goes without the range, but has the other identifiers by now.
    if (CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stRec.uiLrID, stRec.uiVrID)) {
        pstVs->uiSyncDiffStartConfigID = stRec.uiSyncDiffStartID;
        pstVs->uiSyncDiffEndConfigID = stRec.uiSyncDiffEndID;
    }
}

// Where the labels have changed, too, the standby cannot tell whether the new base has one, and so
// keeps its ordinary file.
void NoteFileOfNewBase(CFG_CKP_UPDATE_REC &stCkp)
{
    // Runs on the master while the payload is made. The new base's commit joins the list of files
    // to delete if the master has no ordinary file of it.
    constexpr uint32_t BOTH = CFG_CKPMNG_LABEL | CFG_CKPMNG_BASE;
    char szName[CFG_CKP_FILE_NAME_LEN] = "", szPath[256] = "";
    // The bound comes before the write into auiDelCommitId: with 3 commits listed the new one goes
    // to index 3 and the count becomes 4, while a full list stays as it is.
    if ((stCkp.enUpdateCkpMng & BOTH) == BOTH && stCkp.uiDelCkpNum < CFG_CKP_DEL_NUM &&
        CFG_GetCkpFileName(stCkp.uiNewBaseCommitId, szName, sizeof(szName)) == CFG_OK &&
        CFG_GetTargetCkpFileFullPath(szPath, szName, stCkp.uiVrID) == CFG_OK && !KEL_VFS_IsFileExist(szPath))
        stCkp.auiDelCommitId[stCkp.uiDelCkpNum++] = stCkp.uiNewBaseCommitId;
}

// ---- Rollbacks

// The fields that both boards have, in either direction.
template <class Payload, class Handle, class Copy> void Exchange(Payload &stPayload, Handle &stHandle, Copy copy)
{
    // The payload's field is the first argument and the handle's the second, so the caller's copy
    // function sets the direction. usOrigSessionState is left out, since older peers do not send
    // it; both callers handle it on their own.
    copy(stPayload.Vsid, stHandle.Vsid);
    copy(stPayload.uiRollbackType, stHandle.uiRollbackType);
    copy(stPayload.SrcCkp, stHandle.SrcCkp);
    copy(stPayload.uiSrcCkpCrc, stHandle.uiSrcCkpCrc);
    copy(stPayload.DstCkp, stHandle.DstCkp);
    copy(stPayload.uiDstCkpCrc, stHandle.uiDstCkpCrc);
    copy(stPayload.aucFileName, stHandle.aucFileName);
    copy(stPayload.uiFileCrc, stHandle.uiFileCrc);
    copy(stPayload.Worksession, stHandle.Worksession);
    copy(stPayload.TempSessionForCli, stHandle.TempSessionForCli);
    copy(stPayload.uiCliExecRslt, stHandle.uiCliExecRslt);
    copy(stPayload.CommitNo, stHandle.CommitNo);
    copy(stPayload.WorkTrans, stHandle.WorkTrans);
    copy(stPayload.bNotifyCommit, stHandle.bNotifyCommit);
    copy(stPayload.DiffLen, stHandle.DiffLen);
    copy(stPayload.uiStartConfigId, stHandle.uiStartConfigId);
    copy(stPayload.uiLastResult, stHandle.uiLastResult);
    copy(stPayload.bResetVs, stHandle.bResetVs);
    copy(stPayload.uiCliInfoCode, stHandle.uiCliInfoCode);
}

// The trial goes on when its way back has failed; the master tells of it next.
void EndAbort(CFG_TESTRUN_HANDLE &stTrial, bool bIsBack, CFG_LOCAL_DATA *pstLocal)
{
    // After a timeout the way back ran in a temporary system session, which is deleted. Otherwise
    // it ran in a session that had a state before, and gets that state back.
    if (stTrial.ucAbortType == CFG_ABORT_BY_TIMEOUT)
        Report(CFG_DeleteSysTempSession(stTrial.usCancelSessionId, pstLocal), "DelSysTempSession");
    else
        Report(CFG_UpdateSessionState(stTrial.usCancelSessionId, stTrial.usSavedSessionState, pstLocal),
               "SessionState");
    // The reset has to follow the lines above, which still read the session and its saved state
    // from the handle.
    if (bIsBack)
        ResetTrial(stTrial, pstLocal);
}

// The master has ended the rollback: the sessions that worked for it are free here, too.
void EndRollbackHere(const CFG_ROLLBACK_HANDLE &stLive, uint32_t uiResult, CFG_TESTRUN_HANDLE &stTrial,
                     CFG_LOCAL_DATA *pstLocal)
{
    // For a trial, results below CFG_ROLLBACK_CLI_UNAVAIL count as being back and reset it; from
    // that value on the trial's handle stays. Other rollbacks just set their working session to
    // idle.
    if (stLive.uiRollbackType == CFG_ROLLBACK_TESTRUN)
        EndAbort(stTrial, uiResult < CFG_ROLLBACK_CLI_UNAVAIL, pstLocal);
    else
        Report(CFG_UpdateSessionState(stLive.Worksession, CFG_SESSION_STATE_IDLE, pstLocal), "SessionState");
}

} // namespace

// ---- Configuration identifiers

uint32_t CFG_Baktype_ConfigIdExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                         CFG_LOCAL_DATA *pstLocal)
{
    // PutDomains calls the function with uiLrID and uiVrID filled in; the function adds the
    // identifiers of that virtual system.
    return PutDomains<CFG_BAK_CONFIG_ID>(pusLen, pvOut, pucIsEnd, pstLocal, [](CFG_BAK_CONFIG_ID &stRec) {
        // The record is packed and need not be aligned, so the getter writes to locals and not
        // through pointers to its fields.
        uint32_t uiLrID = stRec.uiLrID, uiVrID = stRec.uiVrID, uiStart = 0, uiEnd = 0;
        DEP_GetVsSyncDiffConfigID(uiLrID, uiVrID, &uiStart, &uiEnd);
        stRec.uiConfigID = DEP_VsConfigIDGet(uiLrID, uiVrID);
        stRec.uiUserConfigID = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
        stRec.uiLastLsConfigID = DEP_VsLastLsConfigIDGet(uiLrID, uiVrID);
        stRec.uiSyncDiffStartID = uiStart;
        stRec.uiSyncDiffEndID = uiEnd;
        stRec.uiLastLsUserConfigID = DEP_VsLastLsUserConfigIDGet(uiLrID, uiVrID);
    });
}

uint32_t CFG_Baktype_ConfigIdRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // The payload begins with the number of records, which is needed before their size can be
    // told.
    uint32_t uiNum = 0;
    if (!GetRecord(uiNum, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "ConfigId");
    // The length shows which form was sent: 3 records make 4 + 3 * 32 = 100 bytes in full and 4 +
    // 3 * 16 = 52 from an older peer. The product is taken in 64 bits, so that a huge count cannot
    // wrap round to a matching length.
    bool bAll = uiLen == sizeof(uiNum) + uint64_t{uiNum} * sizeof(CFG_BAK_CONFIG_ID);
    return TakeDomains<CFG_BAK_CONFIG_ID>(uiLen, pvData, bAll ? sizeof(CFG_BAK_CONFIG_ID) : CONFIG_ID_OLD_SIZE,
                                          pstLocal,
                                          [=](const CFG_BAK_CONFIG_ID &stRec) { SetConfigIds(stRec, bAll, pstLocal); });
}

// ---- What changed among the checkpoints

uint32_t CFG_Baktype_DeleteCheckPointExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpUpdate");
    // Works on a copy, because NoteFileOfNewBase may add a commit and the caller's record must
    // stay as it is.
    CFG_CKP_UPDATE_REC stCkp = *static_cast<const CFG_CKP_UPDATE_REC *>(pvData);
    NoteFileOfNewBase(stCkp);
    return PutRecord(stCkp, pusLen, pvOut, pucIsEnd, "CkpUpdate");
}

// Deletes the files that the master's record names: the listed ordinary ones, that of the former
// base in the management folder, and the ordinary file of a new base. The results of the deletions
// are not looked at, so a file that is missing here does not keep the others from going.
uint32_t CFG_Baktype_DeleteCheckPointRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    if (!uiLen || !pvData)
        return CFG_OK;
    CFG_CKP_UPDATE_REC stCkp;
    // The count comes from the peer and bounds the loop below; a larger one would read past
    // auiDelCommitId.
    if (!GetRecord(stCkp, uiLen, pvData) || stCkp.uiDelCkpNum > CFG_CKP_DEL_NUM)
        return Fail(CFG_ERR_PARA_INVALID, "CkpUpdate");
    CFG_DEBUG("slave start to update ckp info, enUpdateCkpMng = %u, bSaveCkp = %u,uiCrtCommitId = %u, bDelFirCkp = "
              "%u,baseCommitId = %d, uiDelCkpNum = %u,usSessionID =  0x%x, uiTransID = 0x%x\r\n",
              stCkp.enUpdateCkpMng, stCkp.bSaveCkp, stCkp.uiCrtCommitId, stCkp.bDelFirCkp, stCkp.baseCommitId,
              stCkp.uiDelCkpNum, stCkp.usSessionID, stCkp.uiTransID);

    char szName[CFG_CKP_FILE_NAME_LEN];
    for (uint32_t uiNo = 0; uiNo < stCkp.uiDelCkpNum; ++uiNo) {
        uint32_t uiCommitId = stCkp.auiDelCommitId[uiNo];
        if (stCkp.bDelFirCkp && uiCommitId == stCkp.baseCommitId)
            continue; // it is no ordinary one: it is in the management folder
        CFG_GetCkpFileName(uiCommitId, szName, sizeof(szName));
        CFG_DeleteCkpFile(stCkp.uiVrID, szName, pstLocal);
    }
    // The former base goes from the management folder whether or not the list had its number.
    if (stCkp.bDelFirCkp) {
        CFG_GetCkpFileName(stCkp.baseCommitId, szName, sizeof(szName));
        CFG_DeleteCkpMngFile(stCkp.uiVrID, szName);
    }
    // Here the labels have not changed, so the new base's ordinary file goes at once. With both
    // bits set nothing is done here: the master has put the commit into the list if its own file
    // was gone.
    if ((stCkp.enUpdateCkpMng & (CFG_CKPMNG_LABEL | CFG_CKPMNG_BASE)) == CFG_CKPMNG_BASE) {
        CFG_DEBUG("No label ckp is the new base ckp 0x%x.", stCkp.uiNewBaseCommitId);
        CFG_GetCkpFileName(stCkp.uiNewBaseCommitId, szName, sizeof(szName));
        CFG_DeleteCkpFile(stCkp.uiVrID, szName, pstLocal);
    }
    return CFG_OK;
}

// ---- The running rollback

uint32_t CFG_Baktype_RollbackHandleExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *)
{
    const auto *pstHandle = static_cast<const CFG_ROLLBACK_HANDLE *>(pvData);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "RollBakInfo");
    // Packing lowers the struct's alignment to 1. The alignas restores it, so that the 32-bit
    // fields, which lie at multiples of 4, are aligned when Exchange refers to them.
    alignas(uint32_t) CFG_BAK_ROLLBACK_HANDLE stPayload{};
    // Copies by the size of the handle's field, as the restore does; what a field does not fill
    // stays zero.
    Exchange(stPayload, *pstHandle, [](auto &&to, const auto &from) { memcpy(&to, &from, sizeof(from)); });
    stPayload.usOrigSessionState = pstHandle->usOrigSessionState;
    return PutRecord(stPayload, pusLen, pvOut, pucIsEnd, "RollBakInfo");
}

uint32_t CFG_Baktype_RollbackHandleRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen || !pvData)
        return CFG_OK;
    alignas(uint32_t) CFG_BAK_ROLLBACK_HANDLE stPayload{};
    // Accepts 328 to 428 bytes. What a shorter payload lacks stays zero: with 328 bytes
    // uiLastResult, bResetVs and uiCliInfoCode are 0.
    if (uiLen > sizeof(stPayload) || uiLen < offsetof(CFG_BAK_ROLLBACK_HANDLE, aucRes328))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "RollBakInfo");
    memcpy(&stPayload, pvData, uiLen);
    CFG_ROLLBACK_HANDLE *pstLive = CFG_GetCurRollbackHandle(stPayload.Vsid, pstLocal);
    CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(stPayload.Vsid, pstLocal);
    if (!pstLive || !pstTrial)
        return Fail(CFG_ERR_PARA_NULLPTR, "RollbackHandle");
    // The master's handle has no session left while this board's still has one: the rollback has
    // ended. This must come before Exchange, which overwrites the session and the rollback type
    // that EndRollbackHere needs.
    if (stPayload.Worksession == CFG_SESSION_NONE && stPayload.TempSessionForCli == CFG_SESSION_NONE &&
        pstLive->Worksession != CFG_SESSION_NONE)
        EndRollbackHere(*pstLive, stPayload.uiLastResult, *pstTrial, pstLocal);

    Exchange(stPayload, *pstLive, [](const auto &from, auto &to) { memcpy(&to, &from, sizeof(to)); });
    // The peer's name may fill all 256 bytes without an end.
    pstLive->aucFileName[sizeof(pstLive->aucFileName) - 1] = '\0';
    // Gets the raw payload, since in stPayload a state that was not sent looks like a state of 0.
    return CFG_RollbackHandleData(pstLive, pvData, uiLen);
}

uint32_t CFG_RollbackHandleData(CFG_ROLLBACK_HANDLE *pstHandle, const void *pvData, uint32_t uiLen)
{
    // Skips the 424 bytes before the field and takes the next two. A payload of 428 bytes has
    // them; one of 424 does not, and the state becomes 33.
    PayloadReader reader(pvData, uiLen);
    if (!reader.TakeBytes(offsetof(CFG_BAK_ROLLBACK_HANDLE, usOrigSessionState)) ||
        !reader.Take(pstHandle->usOrigSessionState))
        pstHandle->usOrigSessionState = NO_SESSION_STATE;
    CFG_DEBUG("[CFG_RollbackHandleData] usOrigSessionState backup OK");
    return CFG_OK;
}

// ---- All checkpoints of a virtual system are gone

uint32_t CFG_Baktype_ClearCkpAllExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *)
{
    // The pointer itself is the number of the virtual system. Null therefore means number 0 and is
    // no error.
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uint64_t>(pvData));
    return PutRecord(uiVrID, pusLen, pvOut, pucIsEnd, "ClearCkpAll");
}

uint32_t CFG_Baktype_ClearCkpAllRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiVrID;
    if (!GetRecord(uiVrID, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "ClearCkpAll");
    // A failure here is only reported, so that the files below are deleted all the same.
    Report(CFG_DestroyCheckPointMngInfo(uiVrID, pstLocal), "DelCkpRet");
    DeleteCheckpointFiles(uiVrID, pstLocal);
    CFG_DelCkpFromBak("*.chk", CFG_CKP_DIR, uiVrID);
    return CFG_OK;
}

// ---- How clearing the configuration of an interface went

uint32_t CFG_Baktype_ClearIfCfgRsltExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearIfCfgRslt");
    // Ends both texts in a copy, leaving the caller's record alone; the standby ignores a record
    // whose texts do not pass IsText.
    CFG_BAK_CLEARIF_RSLT stRslt = *static_cast<const CFG_BAK_CLEARIF_RSLT *>(pvData);
    stRslt.szIfName[sizeof(stRslt.szIfName) - 1] = stRslt.szResult[sizeof(stRslt.szResult) - 1] = '\0';
    return PutRecord(stRslt, pusLen, pvOut, pucIsEnd, "ClearIfCfgRslt");
}

uint32_t CFG_Baktype_ClearIfCfgRsltRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_CLEARIF_RSLT stRslt;
    // A record of another length or with bad text is dropped without an error.
    if (uiLen != sizeof(stRslt) || !GetRecord(stRslt, uiLen, pvData) || !IsText(stRslt.szIfName) ||
        !IsText(stRslt.szResult))
        return CFG_OK;
    return Report(CFG_ClearPartCfgAddRealRsltRec(stRslt.uiVrID, stRslt.szIfName, stRslt.szResult, pstLocal),
                  "bakaddreal");
}

// ---- Who changed the configuration last

uint32_t CFG_Baktype_UserConfigRecordExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    return PutDomains<CFG_BAK_USER_CONFIG>(pusLen, pvOut, pucIsEnd, pstLocal, [](CFG_BAK_USER_CONFIG &stRec) {
        // The record has 7 bytes for the time: 20 less 4 + 4 + 1 + 4 for the other fields. The
        // getter fills a whole CMF_DATETIME, and its first 7 bytes are sent.
        CMF_DATETIME stTime{};
        uint32_t uiTerminal = 0;
        DEP_GetUserCfgChangeTimeAndTerminal(stRec.uiLrID, stRec.uiVrID, &stTime, &uiTerminal);
        memcpy(&stRec.stChangeTime, &stTime, sizeof(stRec.stChangeTime));
        stRec.uiTerminal = uiTerminal;
    });
}

uint32_t CFG_Baktype_UserConfigRecordRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = TakeDomains<CFG_BAK_USER_CONFIG>(
        uiLen, pvData, sizeof(CFG_BAK_USER_CONFIG), pstLocal, [](const CFG_BAK_USER_CONFIG &stRec) {
            // Starts from zero, so what lies behind the bytes received is defined.
            CMF_DATETIME stTime{};
            memcpy(&stTime, &stRec.stChangeTime, sizeof(stRec.stChangeTime));
            Report(DEP_RestoreUserConfigRecordFromBak(stRec.uiLrID, stRec.uiVrID, &stTime, stRec.uiTerminal),
                   "UserCfgChgRecord");
        });
    // Set when the payload as a whole could be read. A single record that could not be stored is
    // reported above and does not prevent it.
    if (uiRet == CFG_OK)
        pstLocal->stFile.uiFlowIdRestored = CHANGERS_KNOWN;
    return uiRet;
}
