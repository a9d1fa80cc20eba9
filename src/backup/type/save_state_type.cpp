/*
 * Carries trials, checkpoint switches, automatic checkpoints, interrupted saves, unsaved marks and
 * the change record from the master to the standby. The compose functions add objects to a backup
 * transaction, the extract functions turn an object or the live local state into a record, and the
 * restore functions check that record and write it into the standby's control blocks. Some objects
 * go as a copy of the caller's struct, others with no data at all, so that extraction reads what
 * holds at that moment. Most restores end at a record of the wrong length before they change
 * anything.
 */
#include "backup/type/save_state_type.h"

#include <algorithm>

#include "backup/append.h"
#include "backup/batch/batch_item.h"
#include "backup/event/checkpoint_event.h"
#include "backup/payload.h"
#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/control_block.h"
#include "commit/trial/testrun.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/role/self_failure.h"

namespace
{

constexpr uint32_t CYCLE_MNG_FILE = 0, CYCLE_CKP_FILE = 1; // of CFG_BAK_CYCLE_CKP_EVT

// Cut to what the field takes; the rest of the field is zero.
template <size_t N> void PutText(char (&szField)[N], const char (&szText)[N])
{
    // The length stops at N - 1 and the field is zeroed first, so the result always ends in a
    // zero. With N = 257, a source without a terminator gives 256 characters and one zero byte.
    memset(szField, 0, N);
    memcpy(szField, szText, strnlen(szText, N - 1));
}

} // namespace

// ---- Trials

uint32_t CFG_BakTestrunHandle(uint16_t usSessionId, CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    return TellStandby(CFG_BAKEVT_TESTRUN, pstHandle, pstLocal, usSessionId);
}

uint32_t AppendTrial(CFG_BAK_TRANS *pstTrans, const CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle goes first. If it cannot be added, the transaction gets no checkpoint file
    // either, since a file without its trial would tell the standby nothing.
    if (uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_TESTRUN, stHandle, pstLocal, "BakTestRunHdl"))
        return uiRet;
    // The same test decides in CFG_Baktype_TestrunHandleExtractNext that the record says aborting,
    // so the state and the file that belongs to it go together.
    return IsTakenBack(stHandle) ? CFG_BakTestRunCkpFile(pstTrans, CFG_TESTRUN_CKP_FILE, stHandle.Vs, pstLocal)
                                 : CFG_OK;
}

uint32_t CFG_Bakevt_TestrunHandleCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppendObj");
    return AppendTrial(pstTrans, *static_cast<const CFG_TESTRUN_HANDLE *>(pvHandle), pstLocal);
}

uint32_t CFG_Baktype_TestrunHandleExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *)
{
    const auto *pstHandle = static_cast<const CFG_TESTRUN_HANDLE *>(pvData);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "CopyHanleErr");
    // Zeroed as a whole, because the reserved bytes and the words without a counterpart below are
    // never assigned and travel as zero.
    CFG_BAK_TESTRUN stRec{};
    stRec.Vs = pstHandle->Vs;
    // A trial that is being taken back is announced as aborting, whatever state its own handle
    // still shows.
    stRec.enTestrunState = IsTakenBack(*pstHandle) ? uint32_t{CFG_TESTRUN_ABORTING} : pstHandle->enTestrunState;
    stRec.usSessionId = pstHandle->usSessionId;
    stRec.usCancelSessionId = pstHandle->usCancelSessionId;
    stRec.uiTestrunStartTime = pstHandle->uiTestrunStartTime;
    stRec.uiTestrunCkpCRC = pstHandle->uiTestrunCkpCRC;
    stRec.uiTimeLen = pstHandle->uiTimeLen;
    stRec.usSavedSessionState = pstHandle->usSavedSessionState;
    stRec.ucAbortType = pstHandle->ucAbortType;
    stRec.ucForbidAlter = pstHandle->ucForbidAlter;
    PutText(stRec.szPendingPersistId, pstHandle->szPendingPersistId);
    PutText(stRec.szPersistId, pstHandle->szPersistId);
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "CopyHanleErr");
}

uint32_t CFG_Baktype_TestrunHandleRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // An empty payload counts as nothing to do and succeeds; one with a length that does not fit
    // the record is an error.
    if (!uiLen || !pvData)
        return CFG_OK;
    CFG_BAK_TESTRUN stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "TestrunHandle");
    // The virtual system in the record picks the local handle, so the record must have been read
    // before the handle can be found.
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(stRec.Vs, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "TestrunHandle");
    // Only named fields are taken over. The reserved bytes and words of the record are ignored,
    // and what else the local handle holds stays as it is.
    pstHandle->Vs = stRec.Vs;
    pstHandle->enTestrunState = stRec.enTestrunState;
    pstHandle->usSessionId = stRec.usSessionId;
    pstHandle->usCancelSessionId = stRec.usCancelSessionId;
    pstHandle->uiTestrunStartTime = stRec.uiTestrunStartTime;
    pstHandle->uiTestrunCkpCRC = stRec.uiTestrunCkpCRC;
    pstHandle->uiTimeLen = stRec.uiTimeLen;
    pstHandle->usSavedSessionState = stRec.usSavedSessionState;
    pstHandle->ucAbortType = stRec.ucAbortType;
    pstHandle->ucForbidAlter = stRec.ucForbidAlter;
    PutText(pstHandle->szPendingPersistId, stRec.szPendingPersistId);
    PutText(pstHandle->szPersistId, stRec.szPersistId);
    // Comes last, when the handle already holds the master's values; its result becomes the result
    // of the whole restore.
    return TellPointsOfTrial(stRec.Vs, false, pstLocal);
}

// ---- Whether commits take checkpoints

uint32_t CFG_Bakevt_CkpSwCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The object carries 0 as its handle, because the extraction ignores it and reads the switches
    // from pstLocal when it runs.
    return Report(CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CKP_SWITCH, 0, pstLocal), "AppendObj");
}

uint32_t CFG_Baktype_CkpSwExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                      CFG_LOCAL_DATA *pstLocal)
{
    const auto &stSwitches = pstLocal->stSaveCkp;
    ChunkWriter chunk(pvOut, *pusLen);
    // The shared switch is sent first and counted along, hence the + 1. Two virtual systems with a
    // switch of their own give a count of 3 and a payload of 4 + 3 * 8 = 28 bytes.
    bool bFits = chunk.Add(stSwitches.stList.uiCount + 1) &&
                 chunk.Add(CFG_BAK_CKP_SWITCH{stSwitches.stShared.uiVsId, stSwitches.stShared.uiSwitch});
    // Once a switch has not fitted, the short circuit keeps later ones from being added behind the
    // gap.
    for (const CFG_VS_SAVECKP_NODE &stNode : ListOf<CFG_VS_SAVECKP_NODE>(stSwitches.stList))
        bFits = bFits && chunk.Add(CFG_BAK_CKP_SWITCH{stNode.uiVsId, stNode.uiSwitch});
    // The list is not spread over several chunks: either all of it fits, or the extraction fails
    // and leaves the length and the end mark untouched.
    if (!bFits)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "CkpSw");
    *pusLen = chunk.Length();
    *pucIsEnd = 1;
    return CFG_OK;
}

uint32_t CFG_Baktype_CkpSwRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpSw");
    PayloadReader reader(pvData, uiLen);
    uint32_t uiNum = 0;
    // The product is taken in 64 bits. In 32 bits, a count of 0x20000000 times 8 bytes would come
    // out as 0 and pass the check.
    if (!reader.Take(uiNum) || reader.Left() < uint64_t{uiNum} * sizeof(CFG_BAK_CKP_SWITCH))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "CkpSw");
    CFG_BAK_CKP_SWITCH stRec;
    // Switches are set one by one. When one is refused, those before it stay set and those after
    // it are not tried.
    for (; uiNum && reader.Take(stRec); --uiNum)
        if (uint32_t uiRet = CFG_SetVsSaveCkpSw(stRec.uiVsId, stRec.uiSwitch, pstLocal))
            return Fail(uiRet, "SetVsSave");
    return CFG_OK;
}

// ---- Whether commits keep configuration points

uint32_t CFG_Baktype_BaseConfigPointFlagExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                    CFG_LOCAL_DATA *pstLocal)
{
    // Both flags are read at extraction, so the standby learns their present values and not those
    // at the time of the event.
    const CFG_BAK_CONFIG_POINT_FLAG stRec{
        static_cast<uint8_t>(DEP_GetCanSaveConfigPointFlag()), pstLocal->SynCfgIdConfigFlag, {}};
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "ConfigPointFlag");
}

uint32_t CFG_Baktype_BaseConfigPointFlagRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // Read field by field and not as a whole record, so a payload of one byte is still accepted:
    // the first Take succeeds, the second fails and the configuration identifiers are left alone.
    PayloadReader reader(pvData, uiLen);
    uint8_t ucCanSave = 0;
    if (!reader.Take(ucCanSave))
        return Fail(CFG_ERR_PARA_INVALID, "ConfigPointFlag");
    if (reader.Take(pstLocal->SynCfgIdConfigFlag)) // older peers end before it
        DEP_VsSyncDiffConfigIDInit2AllVs(pstLocal->uiLrID);
    // Acts only when the flag turns from off to on, which is why the old value is compared before
    // the last line overwrites it; with the order reversed the condition could never hold. A store
    // that cannot be replaced is reported, yet the flag is still set.
    if (ucCanSave && !DEP_GetCanSaveConfigPointFlag() && SavesEachCommit(pstLocal->stPolicy) &&
        pstLocal->stBackupCb.BatchState == CFG_BATCH_END && ChoiceOf(0, pstLocal) != Choice::CHOSEN)
        if (uint32_t uiRet = ReplaceStore(pstLocal)) // an upgrade is over
            ReportSelfFailure(CFG_SELF_FAILURE_BACKUP, uiRet, "no store behind an upgrade", pstLocal);
    return DEP_SetCanSaveConfigPointFlag(ucCanSave, pstLocal);
}

// ---- Automatic checkpoints

uint32_t CFG_Bakevt_UpdateCycleCkpInfoCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstEvt = static_cast<const CFG_BAK_CYCLE_CKP_EVT *>(pvHandle);
    if (!pstEvt)
        return Fail(CFG_ERR_PARA_NULLPTR, "CycleCkp");
    if (pstEvt->uiKind == CYCLE_MNG_FILE) {
        return Report(CFG_BakCkpMngFile(pstTrans, CFG_CYCLE_CKP_MNG_FILE, pstEvt->uiVsId, pstLocal), "BakAutoCkpMng");
    }
    // A kind other than the two known ones adds nothing and succeeds.
    if (pstEvt->uiKind != CYCLE_CKP_FILE)
        return CFG_OK;
    // The event holds only the time of the checkpoint; the file's name is worked out from it here
    // and needs a buffer as large as the name field of the delete record.
    char szName[sizeof(CFG_BAK_DEL_CYCLE_CKP::szFileName)];
    if (uint32_t uiRet = CFG_CycleCkp_GetCkpFileName(&pstEvt->stTime, szName, pstLocal))
        return Fail(uiRet, "GetCkpFileName");
    return Report(CFG_BakRollbackFile(pstTrans, 0, szName, pstEvt->uiVsId, pstLocal), "BakRollbackFile");
}

uint32_t CFG_Bakevt_DeleteCycleCkpFileCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The size must remain that of the struct to which CFG_Baktype_DeleteCycleCkpExtractNext casts
    // its data.
    return AppendHandle(pstTrans, CFG_BACKUP_TYPE_DELETE_CYCLE_CKP, pvHandle, sizeof(CFG_CKP_UPDATE_REC), pstLocal,
                        "AppendAutoCkp");
}

uint32_t CFG_Bakevt_CycleCkpCbCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // This struct is already in the form in which it travels; the extraction passes it on as one
    // block.
    return AppendHandle(pstTrans, CFG_BACKUP_TYPE_CYCLE_CKP_CB, pvHandle, sizeof(CFG_BAK_CYCLE_CKP), pstLocal,
                        "Appendcycleckp");
}

uint32_t CFG_Baktype_DeleteCycleCkpExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstCkp = static_cast<const CFG_CKP_UPDATE_REC *>(pvData);
    if (!pstCkp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelCycleCkp");
    CFG_BAK_DEL_CYCLE_CKP stRec{.uiVsId = pstCkp->uiVrID, .szFileName = {}};
    // The record may have lost its file's name meanwhile; what the event says is the second best.
    if (uint32_t uiRet =
            CFG_CycleCkp_GetFileNameByCommitId(pstCkp->uiVrID, pstCkp->auiDelCommitId[0], stRec.szFileName, pstLocal)) {
        // Called for the report alone. Its return value is dropped, because the name from the
        // event takes over on the next line.
        Fail(uiRet, "ckpfilenotexist");
        // PutText takes both arrays by one size, so this compiles only while the two name fields
        // are equally long.
        PutText(stRec.szFileName, pstCkp->szFileName);
    }
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "DelCycleCkp");
}

uint32_t CFG_Baktype_DeleteCycleCkpRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    CFG_BAK_DEL_CYCLE_CKP stRec;
    // A record that cannot be read is passed over with success here, unlike in the other restores,
    // and no file is touched.
    if (!GetRecord(stRec, uiLen, pvData))
        return CFG_OK;
    // The name arrives as plain bytes, so a terminator is forced before it is used as a string.
    stRec.szFileName[sizeof(stRec.szFileName) - 1] = '\0';
    if (stRec.szFileName[0]) // an empty one would be the folder
        CFG_DeleteCkpFile(stRec.uiVsId, stRec.szFileName, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_CycleCkpCbExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_CYCLE_CKP), pusLen, pvOut, pucIsEnd, "CycleCkpCb");
}

uint32_t CFG_Baktype_CycleCkpCbRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    if (!uiLen || !pvData)
        return CFG_OK;
    CFG_BAK_CYCLE_CKP stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "CycleCkpCb");
    // The virtual system must already exist on the standby; without its control block the restore
    // fails and nothing is stored.
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stRec.uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetCurVsCkpCb");
    // The fields are copied one at a time because the packed record and the control block are
    // separate types; what the record lacks keeps its local value.
    CFG_CYCLE_CKP_CB &stCycle = pstCkpCb->stCycle;
    stCycle.stCkpDate = stRec.stCkpDate;
    stCycle.uiRetryNum = stRec.uiRetryNum;
    stCycle.uiVsId = stRec.uiVsId;
    stCycle.usState = stRec.usState;
    stCycle.usSessionId = stRec.usSessionId;
    stCycle.uiCommitId = stRec.uiCommitId;
    stCycle.uiPreCommitId = stRec.uiPreCommitId;
    return CFG_OK;
}

// ---- Saves that were interrupted, and configurations that nobody saves

uint32_t CFG_Baktype_SaveRestoreExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *)
{
    // Sent just as it lies in memory, without a packed record of its own in the header, so a
    // change to this struct also changes what travels.
    return PutBlock(pvData, sizeof(CFG_SAVE_RESTORE_STATE), pusLen, pvOut, pucIsEnd, "SaveRestore");
}

uint32_t CFG_Baktype_SaveRestoreRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return GetRecord(pstLocal->stFile.stSaveRestore, uiLen, pvData) ? CFG_OK
                                                                    : Fail(CFG_ERR_BAK_DATA_LENGTH, "SaveRestore");
}

uint32_t CFG_Baktype_UnsavedExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                        CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_UNSAVED_REC), pusLen, pvOut, pucIsEnd, "Unsaved");
}

uint32_t CFG_Baktype_UnsavedRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UNSAVED_REC stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "Unsaved");
    // The total is taken over before the virtual system is looked up, so it follows the master
    // even if that system is missing here.
    pstLocal->stFile.uiUnsavedVsNum = stRec.uiUnsavedVsNum;
    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stRec.uiLrID, stRec.uiVrID);
    if (!pstVs) {
        // A missing virtual system is reported but does not fail the restore.
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "DEP_VsCommCBGet");
        return CFG_OK;
    }
    pstVs->isUnsaved = stRec.uiUnsaved;
    pstVs->unsavedDayCount = stRec.uiDayCount;
    return CFG_OK;
}

// ---- The record of changes

uint32_t CFG_Baktype_DiffCkpCbExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                          CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_CHANGE_RECORD), pusLen, pvOut, pucIsEnd, "DiffCkpCb");
}

uint32_t CFG_Baktype_DiffCkpCbRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    if (!uiLen || !pvData)
        return CFG_OK;
    CFG_BAK_CHANGE_RECORD stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DiffCkpCb");
    // The session, the transaction number, the enabled mark and the overload word of the record
    // are not taken over; the standby keeps its own.
    CFG_CHANGE_RECORD_CB &stRecord = pstLocal->stFile.stChangeRecord;
    stRecord.ctrlStatus = stRec.ctrlStatus;
    stRecord.stBaseTime = stRec.stBaseTime;
    stRecord.stSaveTime = stRec.stSaveTime;
    return CFG_OK;
}
