/*
 * Carries a save from the answers of the DBMS component to its end. The middle answer writes the
 * extra information and asks for the next phase; the final one is judged, the temporary files are
 * put in place by a rename or by a merge in steps, and then the startup file is released, the
 * requester answered and the result recorded. All this hangs on the save context in the wait
 * queue; deleting that context stops timer and thread, cleans up and tells the standby. Time-outs
 * and ended sessions release the startup file by paths of their own.
 */
#include "file/save/save_completion.h"

#include <algorithm>

#include "backup/event/held_answer.h"
#include "backup/event/saved_file_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/configuration_point.h"
#include "checkpoint/restore_checkpoint.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/alarm_action.h"
#include "debug/log_id.h"
#include "file/change_record.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/local_backup/backup_check.h"
#include "file/save/automatic_save.h"
#include "file/save/machine_save.h"
#include "file/save/own_save.h"
#include "file/save/save_admission.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_name.h"
#include "file/save/save_worker.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/delete_startup.h"
#include "file/startup/integrity.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/change_report.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/auto_save_timer.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/restore.h"
#include "platform/helpers/startup_file.h"
#include "platform/log/box.h"
#include "platform/system/board.h"
#include "platform/system/startup.h"
#include "restore/board_state.h"
#include "restore/database/own_database.h"
#include "restore/delete_data.h"
#include "session/lock/startup_lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint8_t PHASE_MID_REQ = 0xC0 | CFG_MSGTRANS_TYPE_MID_REQ;

constexpr uint32_t EVENT_CODE = 4;

// What the DBMS component says of a save that failed.
constexpr uint32_t PASSED_ON[] = {CFG_ERR_RESERVEDD,       CFG_ERR_IS_COMMIT,       0x00801B03,
                                  CFG_INFO_NO_SAVE_THREAD, CFG_INFO_BUILDRUN_PATCH, 0x00801FF4};

// From now on the startup file may be locked again; another session's operation goes on.
void ReleaseStartupFile(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Without a save context the session comes from the queued request. The request's virtual
    // system and the saved one can differ, so both locks are looked at.
    const CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    const uint16_t usSessionId = pstSave ? static_cast<uint16_t>(pstSave->uiSessionId) : pstContext->usSessionId;
    const uint32_t auiVrId[] = {pstContext->uiVrId, pstSave ? pstSave->uiVrId : pstContext->uiVrId};
    for (uint32_t uiVrId : auiVrId) {
        CFG_STARTUP_LOCK *pstLock = nullptr;
        // The mark is taken back just where this session still holds it; a reset without this
        // comparison would end the operation of a session that came later.
        if (CFG_WhoLockStartupFile(pstContext->uiLrId, uiVrId, pstLocal, &pstLock) == CFG_OK && pstLock &&
            pstLock->usOperSsnID == usSessionId)
            CFG_ResetStartupLockStatus(pstContext->uiLrId, uiVrId, usSessionId, pstLocal);
    }
}

void WriteExtraInfo(CFG_WAIT_MSG_BUF *pstContext, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_SetSaveExtraInfo2Rdb(pstContext, pstLocal), "SetSaveExtraInfo");
    if (WritesStartupDatabase(*pstSave, pstLocal)) // the code that ties points to it is new each time
        Report(CFG_UpdateDBDiffVerifyCode(pstSave->uiLrId, pstSave->uiVrId, 0, pstLocal), "UpdateVerifyCode");
    // Cleared even if a step above failed, so the final answer does not write the information a
    // second time.
    pstSave->ucExtraInfoPending = 0;
}

// The queued action's answer, final or in between.
uint32_t Answer(const DMS_MSG *pstQueued, uint32_t uiRet, decltype(CFG_CreateActionRspMsg) *pfnCreate,
                CFG_LOCAL_DATA *pstLocal)
{
    // Builds the answer from a copy, as the queued message stays with its context and serves for
    // further middle answers and the final one.
    Msg request(CFG_CopyRelMsg(pstQueued));
    if (!request)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "SaveTerRsp");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiErr = CMF_GetNextAtom(request.get(), &pstAtom))
        return Fail(uiErr, "GetNextAtom");
    DMS_MSG *pstRsp = nullptr;
    if (pfnCreate(request.get(), pstAtom, uiRet, pstLocal, &pstRsp) || !pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "SaveTerRsp");
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(request.get()));
    // A successful final answer may be held for the standby; middle answers and failures go out at
    // once. pstRsp can be null afterwards, and then there is nothing left to send and CFG_OK is
    // reported.
    if (pfnCreate == CFG_CreateActionRspMsg && uiRet == CFG_OK)
        HoldAnswerForStandby(pstRsp, pstLocal);
    return Report(pstRsp ? CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal) : CFG_OK, "SendSaveRsp");
}

} // namespace

// Tells a save from other waiting requests by the function that frees its data, so a context with
// another destructor gives null. Callers here pass a null context as well and count on null in
// return.
CFG_SAVE_CONTEXT *SaveOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    return DataOf<CFG_SAVE_CONTEXT>(pstContext, CFG_DeleteSaveContext);
}

// Visits the saves in the queues in use. EndSavesOfSession deletes the context it is handed, so
// the walk has to stand the removal of the current element.
template <class Action> static void ForEachSave(const CFG_LOCAL_DATA *pstLocal, Action action)
{
    for (uint16_t i = 0; pstLocal && pstLocal->pstWaitQueue && i < pstLocal->QueueNum; ++i) {
        if (pstLocal->pstWaitQueue[i].usIsFree)
            continue;
        for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[i].stMsgList))
            if (CFG_SAVE_CONTEXT *pstSave = SaveOf(&stContext))
                action(i, stContext, pstSave);
    }
}

std::vector<CFG_SAVE_CONTEXT *> RunningSaves(const CFG_LOCAL_DATA *pstLocal)
{
    std::vector<CFG_SAVE_CONTEXT *> saves;
    ForEachSave(pstLocal, [&](uint16_t, CFG_WAIT_MSG_BUF &, CFG_SAVE_CONTEXT *pstSave) { saves.push_back(pstSave); });
    return saves;
}

// A save of the inner file alone does not count as running here, though RunningSaves lists it.
bool IsSaveRunning(const CFG_LOCAL_DATA *pstLocal)
{
    return std::ranges::any_of(RunningSaves(pstLocal), [](auto *pstSave) { return !pstSave->ucInnerFileOnly; });
}

// ---- Answers of the DBMS component ------------------------------------------------------------

uint32_t CFG_SaveStartupMinRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The result is not looked at: if no context is found, pstContext stays null, the extra
    // information is left out and the middle request is still sent.
    CFG_GetAppMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext);
    if (CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext)) {
        // Device data takes another way: the check sum goes into the device database, and the flag
        // is cleared so that the final answer does not write the ordinary extra information after
        // all.
        if (pstSave->ucSaveType == CFG_SAVE_DEVICE_DATA) {
            uint32_t uiRet = CFG_SetDefaultCfgCrc2DeviceDb(pstLocal);
            CMF_Diag(pstLocal->ThisCid, uiRet, "set DeviceDat desc");
            pstSave->ucExtraInfoPending = 0;
        } else {
            WriteExtraInfo(pstContext, pstSave, pstLocal);
        }
    }
    const uint32_t uiRet = CFG_SendSaveMidReqMsg2Dbms(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), pstLocal);
    if (uiRet && SaveOf(pstContext)) // the DBMS component waits for it, and no other answer will come
        CFG_SaveFinalProcTerForTerRsp(CFG_ERR_SAVE_FAILED, pstContext, pstLocal);
    return uiRet;
}

uint32_t CFG_SendSaveMidReqMsg2Dbms(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_MsgCreate(pstLocal->ThisCid, sizeof(CFG_CFGI_MSG_HDR));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveMidReq");
    CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    pstHead->ucMsgType = CFG_CFGI_SAVE;
    // The header carries the number in the other byte order: 0x00000012 is written as 0x12000000.
    pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
    pstHead->usSessionId = usSessionId;
    pstHead->uiSenderId = pstLocal->ThisCid;
    pstHead->usTransType = PHASE_MID_REQ;
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_CFG);
    return Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstMsg, pstLocal), "SendSaveMidReq");
}

// Several kinds of save share this answer, and the order of the tests decides: first the block
// type, then the session of the change record, and what is left is an ordinary save of the
// configuration. Without a block the type is 0.
uint32_t CFG_SaveStartupTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    const bool bBlock = CFG_GetBlockHeader(pstMsg, 0, &pstBlock) == CFG_OK && pstBlock;
    const uint16_t usType = bBlock ? static_cast<uint16_t>(pstBlock->usType) : 0;
    if (usType == CFG_SAVE_KIND_DCN)
        return CFG_SaveDCNConfigFileRspProc(pstMsg, pstLocal);
    if (usType == CFG_BLOCK_FILE_RESULT)
        return CFG_SaveCkpRspProc(pstMsg, pstLocal);
    CFG_CHANGE_RECORD_CB &stRecord = pstLocal->stFile.stChangeRecord;
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    // CFG_SESSION_NONE is shut out first, or an answer without a session would match a change
    // record that has none.
    if (usSessionId != CFG_SESSION_NONE && stRecord.usSessionId == usSessionId)
        return CFG_RecChg_ProcSaveDiffFileRsp(pstMsg, &stRecord, pstLocal);
    return CFG_SaveStartupTerRspProc(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_SaveStartupTerRspProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "NotFindSavContxt");
    if (!SaveOf(pstContext)) // another request that happens to have the number
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "NotFindSavContxt");
    uint32_t uiResult = CFG_ERR_SAVE_FAILED;
    // False leaves the context in the queue: a job message or the end of the thread brings the
    // save to its end later.
    if (CFG_CheckSaveIsOver(pstMsg, pstContext, uiLrID, uiVrID, &uiResult, pstLocal))
        return CFG_SaveFinalProcTerForTerRsp(uiResult, pstContext, pstLocal);
    CFG_DEBUG("save not over, ret = %d", uiResult);
    return CFG_OK;
}

// ---- Is it over? --------------------------------------------------------------------------------

bool CFG_CheckSaveIsOver(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t, uint32_t, uint32_t *puiRet,
                         CFG_LOCAL_DATA *pstLocal)
{
    *puiRet = CFG_ERR_SAVE_FAILED;
    // The result starts as a failure, so the early ends below that return true without setting it
    // end the save as failed.
    CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (!pstSave)
        return true;
    if (IsSaveOnThread(pstSave, pstLocal)) { // the answer came twice: leave the files alone
        *puiRet = CFG_INFO_SAVE_ON_THREAD;
        return false;
    }
    // A message from this component itself is the next step of a vsys merge, sent by
    // CFG_SendJobMsg. The DBMS result was judged when the first message came, so that part is
    // skipped and the merge goes on in CFG_RenameSaveFile.
    if (CFG_CommMsgSendIdGet(pstRsp) == pstLocal->ThisCid) {
        CFG_DEBUG("CheckSaveIsOver: Job process!!!");
    } else {
        CFG_GetSaveMsgConfigId(pstRsp, pstSave);
        const uint32_t uiDbmsRet = CFG_GetMessageResult(pstRsp);
        CMF_Diag(pstLocal->ThisCid, uiDbmsRet, "SsnId=0x%x Transid=0x%x Ret=0x%x OperType=%s Operation=%s.",
                 pstSave->uiSessionId, pstSave->uiTransNo, uiDbmsRet, "Save Buildrun", "CFG save startup ter rsp proc");
        if (uiDbmsRet) {
            CFG_SaveOverProcIfFailed(uiDbmsRet, pstSave, puiRet, pstLocal);
            return true;
        }
        // The middle answer clears this flag; if it is still set, the information is written now,
        // before the files are put in place.
        if (pstSave->ucExtraInfoPending)
            WriteExtraInfo(pstContext, pstSave, pstLocal);
        CFG_DEBUG("CFG received all the save response.");
        if (!CFG_IsTempConfigFileExist(pstSave, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, *puiRet, "CFG not all the file are saved");
            return true;
        }
    }
    // If the startup file was chosen anew during an automatic save, the name is no longer the
    // virtual system's own, and the save ends as failed before anything is renamed.
    if (pstSave->ucSaveType == CFG_SAVE_AUTO && !IsOwnFile(pstSave->uiVrId, pstSave->aucFileName, pstLocal)) {
        Note("ChosenMeanwhile", pstSave->uiVrId);
        return true;
    }
    *puiRet = CFG_RenameSaveFile(pstRsp, pstSave, pstLocal);
    // Neither code is a final result: the merge has sent itself a message, or the thread still
    // works on the files.
    if (*puiRet == CFG_INFO_MERGE_GOES_ON || *puiRet == CFG_INFO_SAVE_ON_THREAD)
        return false;
    if (*puiRet)
        CMF_Diag(pstLocal->ThisCid, *puiRet, " CFG_RenameSaveFile retCode is 0x%x ", *puiRet);
    return true;
}

uint32_t CFG_RenameSaveFile(DMS_MSG *pstRsp, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    FinishSaveOnThread(pstLocal); // or an older file could take its place last
    if (uint32_t uiRet = PreparePointBaseForSave(*pstSave, pstLocal))
        return Fail(uiRet, "KeepInStore");
    if (!pstSave->uiVsysId) {
        uint32_t uiRet = CFG_ProcRenameSaveTmpFileInMainOrSubThread(pstSave, pstLocal);
        return uiRet && uiRet != CFG_INFO_SAVE_ON_THREAD ? Fail(uiRet, "RenameSaveFile") : uiRet;
    }
    // One call does one step of the merge. As long as it goes on, a message to this component
    // itself brings the next step, so other messages can get their turn in between.
    uint32_t uiRet = CFG_MergeVsysSaveOver(pstSave, pstLocal);
    if (uiRet == CFG_INFO_MERGE_GOES_ON) {
        CFG_DEBUG("[SaveVsys]Merge vsys id %u name %s job.", pstSave->uiVsysId, pstSave->szVsysName);
        // If the message cannot be sent, no further step would come, so the error is returned and
        // ends the save. The job is then freed with the context.
        uint32_t uiSent = CFG_SendJobMsg(pstRsp, pstLocal);
        return uiSent ? Fail(uiSent, "SendJobMsg") : uiRet;
    }
    // The merge has ended, well or not, and its job is freed before the result is looked at.
    // CFG_DeleteSaveContext makes the same call again later, so the function must bear a second
    // one.
    CFG_DestroyVsysSaveJob(&pstSave->stVsysJob, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "save over merge vsys file is not successful.");
    else
        RefreshCopiesAfterSave(*pstSave, pstLocal);
    return uiRet;
}

// The sender is set to this component's own id, which is how CFG_CheckSaveIsOver tells the job
// message from an answer of the DBMS component. The rest of the copy still leads back to the
// waiting context.
uint32_t CFG_SendJobMsg(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstCopy = CFG_CopyRelMsg(pstRsp);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyJobMsg");
    CFG_CommMsgSendIdSet(pstCopy, pstLocal->ThisCid);
    CFG_CommMsgRecvIdSet(pstCopy, pstLocal->ThisCid);
    return CFG_MsgSend(pstLocal->ThisCid, pstCopy, pstLocal);
}

// Translates the DBMS component's result for the requester and removes the temporary files. Later
// tests win over earlier ones, and a code that none of them knows becomes CFG_ERR_SAVE_FAILED.
void CFG_SaveOverProcIfFailed(uint32_t uiDbmsRet, CFG_SAVE_CONTEXT *pstSave, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal)
{
    *puiRet = CFG_ERR_SAVE_FAILED;
    if (uiDbmsRet == PLT_ERR_DISK_FULL)
        *puiRet = CFG_ERR_NOT_ENOUGH_DISK_SPACE;
    // This code makes CFG_SaveFinalSaveInterruptedProc remember a startup save for another try,
    // hence the condition on the policy.
    if (uiDbmsRet == CFG_INFO_STOPPED_BY_COMMIT && pstSave->uiSavePolicy == 1)
        *puiRet = uiDbmsRet;
    for (uint32_t uiCode : PASSED_ON)
        if (uiDbmsRet == uiCode)
            *puiRet = uiCode;

    if (pstSave->uiDbPrivate == 0 && pstSave->ucDataObject && pstSave->ucSaveStartup)
        Report(CFG_UpdateDBDiffVerifyCode(pstSave->uiLrId, pstSave->uiVrId, 1, pstLocal), "UpdateVerifyCode");
    if (FlowLog_LevelCheck(&pstLocal->stFlowLog, CFG_FLOWLOG_LEVEL))
        PLT_FlowLogPrint(&pstLocal->stFlowLog, 0, "save failed ret = %d", uiDbmsRet);
    Fail(uiDbmsRet, "saveFailed");
    CMF_Diag(pstLocal->ThisCid, uiDbmsRet, " CFG save Failed retCode is %#x", uiDbmsRet);

    // An empty name is ruled out before the file system is asked. The startup file itself is not
    // touched here.
    if (*pstSave->aucTmpFileName && KEL_VFS_IsFileExist(pstSave->aucTmpFileName)) {
        CMF_VFS_DeleteFile(pstSave->aucTmpFileName);
        CFG_DEBUG(" CFG save Failed, the tmp file  %s is deleted ", pstSave->aucTmpFileName);
    }
    if (*pstSave->szTmpInnerFile && KEL_VFS_IsFileExist(pstSave->szTmpInnerFile)) {
        CMF_VFS_DeleteFile(pstSave->szTmpInnerFile);
        CFG_DEBUG(" CFG save Failed, the tmp inner file  %s is deleted ", pstSave->szTmpInnerFile);
    }
}

// ---- The end ------------------------------------------------------------------------------------

namespace
{

// Should not happen; the requester must hear of it all the same, once.
uint32_t EndWithoutSave(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The answer comes first, since it needs the queued message that the deletion at the end takes
    // away with the context.
    Answer(pstContext->pMsg, CFG_ERR_SAVE_FAILED, CFG_CreateActionRspMsg, pstLocal);
    Fail(CFG_ERR_PARA_NULLPTR, "ExcepSavTerRsp");
    CMF_Diag(
        pstLocal->ThisCid, CFG_ERR_PARA_NULLPTR,
        "SAVE_CONTEXT_IS_NULL\r\n      savecontext is null when receive save terrsp msg , sessionid:%u, transid:%u",
        pstContext->usSessionId, pstContext->uiTransNo);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, 0, CFG_ERR_PARA_NULLPTR, "save context is null, session %u",
                          pstContext->usSessionId);
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return CFG_ERR_PARA_NULLPTR;
}

// Not for files that are only sent away or kept beside the startup file.
bool IsForBackup(const CFG_SAVE_CONTEXT *pstSave)
{
    return pstSave->ucSaveType == CFG_SAVE_TO_NETWORK || pstSave->ucSaveType == CFG_SAVE_LOCAL_BACKUP;
}

void RecordSavedTick(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // For a save of all, the listed virtual systems get their tick besides uiVrID, and one event
    // with CFG_VS_ALL tells the standby of them together.
    const bool bAll = pstSave->ucSaveType == CFG_SAVE_ALL_VS;
    Report(CFG_MakeLastSavedTick(uiLrID, uiVrID, pstLocal), "MakeLastSavedTick");
    for (uint32_t i = 0; bAll && i < pstSave->uiVsNum; ++i)
        Report(CFG_MakeLastSavedTick(uiLrID, pstSave->pstVs[i].uiVsId, pstLocal), "MakeLastSavedTick");
    TellStandby(CFG_BAKEVT_TIME_TICK, CFG_BakHandle(bAll ? CFG_VS_ALL : uiVrID), pstLocal);
}

uint32_t RecordSavedConfiguration(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stPolicy.ucDatContent != CFG_DAT_JUST_DATABASE || !CFG_IsDatFile(pstSave->aucFileName, pstLocal))
        return CFG_OK;
    Report(DEP_SetVsConfigIDOfLastSave(uiLrID, uiVrID, pstSave->uiConfigId), "SetLastSaveID");
    // A failure here goes back through RecordSuccess, which then leaves the board's database state
    // alone.
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_SAVE_DAT_FILE, nullptr, pstLocal))
        return uiRet;
    CFG_SetSystemUpTime(UINT32_MAX);
    return CFG_OK;
}

// What was saved for a virtual system without a startup file is the first one it has: no start would look for it.
uint32_t ChooseFirstFiles(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFailure = CFG_OK;
    for (uint32_t i = 0; stSave.ucSaveType == CFG_SAVE_ALL_VS && i < stSave.uiVsNum; ++i) {
        const auto &[uiVrID, szPath, szTmpPath] = stSave.pstVs[i];
        char szNext[CFG_FILE_NAME_LEN] = "";
        uint32_t uiCheckRet = CFG_OK;
        uint32_t uiRet = CFG_GetNextStartupFile(stSave.uiLrId, uiVrID, szNext, pstLocal);
        // An empty name with CFG_OK is the sign that no startup file is set; one that is already
        // chosen stays as it is.
        if (uiRet == CFG_OK && !*szNext)
            uiRet =
                SetNextStartupFile(stSave.uiLrId, uiVrID, CMF_GetFileNameFromPath(szPath), true, uiCheckRet, pstLocal);
        // The loop goes on after a failure, so one virtual system does not keep the others from
        // their first file. The last failure is returned and becomes the answer to the requester.
        if (uiRet)
            uiFailure = Fail(uiRet, "FirstFile");
    }
    return uiFailure;
}

void EndUnsavedAlarms(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Saving alone does not end the alarm: if the configuration differs from the next startup
    // file, for example after a save under another name, it stays.
    const auto end = [&](uint32_t uiSavedVs) {
        if (CFG_VsConfigIsSame2NextStartup(uiLrID, uiSavedVs, pstLocal))
            CFG_VsConfigurationUnsavedAlarmEnd(uiSavedVs, CFG_UNSAVED_END_SAVED, pstLocal);
    };
    end(uiVrID);
    for (uint32_t i = 0; pstSave->ucSaveType == CFG_SAVE_ALL_VS && i < pstSave->uiVsNum; ++i)
        end(pstSave->pstVs[i].uiVsId);
}

uint32_t RecordSuccess(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const auto usSessionId = static_cast<uint16_t>(pstSave->uiSessionId);
    CFG_SetVsLoginRiskTipsFlgBySavContext(pstSave, uiVrID, usSessionId, pstLocal);
    if (!IsForBackup(pstSave) && pstSave->ucSaveType != CFG_SAVE_INNER_ONLY)
        Report(CFG_ReportManEventLog(usSessionId, CFG_MAN_EVENT_SAVE, EVENT_CODE, pstLocal), "ManEventLog");
    if (pstSave->ucSaveStartup) {
        CFG_ReportNetconfStartupChange(usSessionId, uiVrID, pstLocal);
        CFG_LogStartupCrc(pstSave, pstLocal);
    }
    RecordSavedTick(pstSave, uiLrID, uiVrID, pstLocal);
    CFG_UpdateSaveTime(pstSave, pstLocal);
    EndUnsavedAlarms(pstSave, uiLrID, uiVrID, pstLocal);
    if (uint32_t uiRet = RecordSavedConfiguration(pstSave, uiLrID, uiVrID, pstLocal))
        return uiRet;
    QEB_HARD_INFO stBoard{};
    if (pstSave->ucSaveStartup && !IsForBackup(pstSave) && QEB_GetHard_Info(&stBoard) == CFG_OK &&
        CFG_DefCfgFileIsDat(pstLocal))
        CFG_DeleteDbStateByBoardId(stBoard.usBoardId, pstLocal);
    return CFG_OK;
}

} // namespace

// The common end of a save, good or bad. The order matters: the record of the file is inserted
// while the startup file is still marked, and the steps that read the context come before
// CFG_SaveTerProc, which has it deleted.
uint32_t CFG_SaveFinalProcTerForTerRsp(uint32_t uiRet, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveFinalProc");
    CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (uiRet == CFG_OK && pstSave)
        Report(CFG_InsertSaveCfgFileRec(pstContext, pstLocal), "InsertSaveRec");
    // Released before the answer, so the requester can start its next operation on the startup
    // file as soon as it hears the result.
    ReleaseStartupFile(pstContext, pstLocal);
    if (!pstSave)
        return EndWithoutSave(pstContext, pstLocal);

    // From here the result travels in the context: the information file, the answer and
    // CFG_DeleteSaveContext go by it.
    pstSave->uiRet = uiRet;
    CFG_TryUpdateDiffBasePointAfterSave(pstSave, pstLocal);
    // What the step for interrupted saves needs is copied now, because the context is freed before
    // that step runs.
    CFG_SAVE_RESTORE_TRACE stTrace{};
    stTrace.uiVrId = pstSave->uiVrId;
    stTrace.uiVsysId = pstSave->uiVsysId;
    CopyText(stTrace.szVsysName, pstSave->szVsysName);
    stTrace.uiSaveType = pstSave->ucSaveType;
    const uint32_t uiSaveStartup = pstSave->ucSaveStartup;
    CFG_UpdateIniFileState(pstSave, pstSave->ucSaveType, pstLocal);
    CFG_UpdateStartupFileCrcForSave(pstSave, pstLocal);

    uint32_t uiDone = CFG_SaveTerProc(pstContext, pstSave, pstSave->uiLrId, pstSave->uiVrId, pstLocal);
    // Both contexts are gone.
    CFG_SaveFinalSaveInterruptedProc(uiSaveStartup, uiRet, &stTrace, pstLocal);
    return uiDone;
}

// A failure is answered at once from the queued message. A success is answered from a copy made
// beforehand, as the deletion takes the queued message away.
uint32_t CFG_SaveTerProc(CFG_WAIT_MSG_BUF *pstContext, CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID,
                         CFG_LOCAL_DATA *pstLocal)
{
    if (pstSave->uiRet == CFG_ERR_IS_COMMIT)
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    // A success is answered behind the files, which the end of the context sends to the standby.
    const Msg request(pstSave->uiRet ? nullptr : CFG_CopyRelMsg(pstContext->pMsg));
    // If the copy could not be made, a success is answered here too, ahead of the files.
    uint32_t uiSent = request ? CFG_OK : CFG_SendSaveTerMsg(pstContext->pMsg, pstSave->uiRet, pstSave, pstLocal);
    // Runs before the answer to a success, so a first startup file that could not be set turns
    // that answer into its error.
    const uint32_t uiChosen = pstSave->uiRet ? CFG_OK : ChooseFirstFiles(*pstSave, pstLocal);
    const uint32_t uiRecorded = pstSave->uiRet ? CFG_OK : RecordSuccess(pstSave, uiLrID, uiVrID, pstLocal);
    Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "DeleteSaveMsg");
    if (request)
        uiSent = CFG_SendSaveTerMsg(request.get(), uiChosen, nullptr, pstLocal);
    return uiSent ? uiSent : uiRecorded;
}

uint32_t CFG_SendSaveTerMsg(DMS_MSG *pstReq, uint32_t uiRet, const CFG_SAVE_CONTEXT *, CFG_LOCAL_DATA *pstLocal)
{
    return Answer(pstReq, uiRet, CFG_CreateActionRspMsg, pstLocal);
}

// Releases the startup file but does not delete the context itself. Requests of the CFG
// subinterface get no answer here; others are told CFG_ERR_SAVE_FAILED.
uint32_t CFG_SaveMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    Fail(CFG_ERR_SAVE_FAILED, "saveTimeOut");
    ReleaseStartupFile(pstContext, pstLocal);
    if (pstContext->ucSubIntf == CFG_SUBINTF_CFG) { // whoever found the time-out answers these
        const bool bMachine = pstContext->pfnDestroy == CFG_DeleteMachineSaveContext;
        // The mark of a machine save goes by the session of its request, which can differ from the
        // context's session that ReleaseStartupFile went by, so it is taken back separately.
        if (bMachine)
            EndStartupOperation(pstContext->uiLrId, pstContext->uiVrId, CMF_GetSessionID(pstContext->pMsg), pstLocal);
        // A checkpoint behind a restore has a session of its own, too, and has waited for the lock in vain.
        if (bMachine || IsOwnId(CfgiHead(pstContext->pMsg)->uiSenderId, pstLocal))
            CFG_DeleteSysTempSession(pstContext->usSessionId, pstLocal);
        return CFG_OK;
    }
    return Answer(pstContext->pMsg, CFG_ERR_SAVE_FAILED, CFG_CreateActionRspMsg, pstLocal);
}

// For a session whose save still waits: the requester is answered with a failure and the context
// goes, so no later answer of the DBMS component finds it.
void EndSavesOfSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    ForEachSave(pstLocal, [=](uint16_t usQueueId, CFG_WAIT_MSG_BUF &stContext, const CFG_SAVE_CONTEXT *pstSave) {
        if (pstSave->uiSessionId != usSessionId)
            return;
        Note("SaveWithoutAnswer", usSessionId);
        if (IsSaveOnThread(pstSave, pstLocal)) // its files are being put in place, or are there
            return FinishSaveOnThread(pstLocal);
        ReleaseStartupFile(&stContext, pstLocal);
        Answer(stContext.pMsg, CFG_ERR_SAVE_FAILED, CFG_CreateActionRspMsg, pstLocal);
        CFG_DeleteMsgFromQueueByContext(usQueueId, &stContext, pstLocal);
    });
}

void LeaveOutOfSaves(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_SAVE_CONTEXT *pstSave : RunningSaves(pstLocal)) {
        const auto stIsIt = [&](const CFG_SAVE_VS &stVs) { return stVs.uiVsId == uiVrID; };
        // remove_if moves the remaining entries up in the same array: 1, 2, 3 without 2 becomes 1,
        // 3 with uiVsNum 2. The block keeps its size and is freed with the context; pointers to
        // entries must not be kept across this call.
        const CFG_SAVE_VS *pstEnd = std::remove_if(pstSave->pstVs, pstSave->pstVs + pstSave->uiVsNum, stIsIt);
        pstSave->uiVsNum = static_cast<uint32_t>(pstEnd - pstSave->pstVs);
    }
}

// ---- Freeing the context ------------------------------------------------------------------------

namespace
{

void TellStandbyOfFiles(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    if (stSave.uiRet != CFG_OK || IsForBackup(&stSave))
        return;
    // szName stays empty if the path is empty or cannot be copied. The standby is told even then,
    // so an entry that was not saved is sent with an empty name.
    const auto Tell = [&](uint32_t uiVrID, const char *szSaved) {
        char szPath[CFG_PATH_LEN] = "", szName[CFG_FILE_NAME_LEN] = "";
        if (CopyText(szPath, szSaved) == CFG_OK && *szPath)
            CFG_IsFileInVsHomeDir(stSave.uiLrId, uiVrID, szPath, szName, pstLocal);
        TellStandbySavedFiles(uiVrID, szName, pstLocal);
    };
    // The logical system's last: its points hold the commits of all.
    for (uint32_t i = 0; stSave.ucSaveType == CFG_SAVE_ALL_VS && i < stSave.uiVsNum; ++i)
        Tell(stSave.pstVs[i].uiVsId, *stSave.pstVs[i].szTmpPath ? stSave.pstVs[i].szPath : "");
    Tell(stSave.uiVrId, stSave.aucFileName);
}

void ClearAlarms(const CFG_SAVE_CONTEXT *pstSave, uint16_t usBoardId, CFG_LOCAL_DATA *pstLocal)
{
    EndDeletedAlarm(pstSave->uiVrId, pstLocal);
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_DELETE_BOARD, usBoardId, 1, 1, 1, pstLocal);
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_ERROR, usBoardId, 1, 1, 1, pstLocal);
}

// Decides what the result says about the database. With nothing to report, a recovery in progress
// or, after a success, a set flag is reset. An error goes to the recovery's own handling for the
// three kinds of save named below, and otherwise straight to the alarm.
void JudgeDatabase(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiReason = 0;
    const bool bRecovering = CFG_IsDBRecoveryAutoSaveNotEnd(pstLocal);
    if (!CFG_IsNeedReportDbmsError(pstSave, &uiReason)) {
        // Also after the last forced save has failed: without an end, every interval would bring a save.
        if (bRecovering || (pstSave->uiRet == CFG_OK && CFG_GetDBRecoveryAutoSaveFlag(pstLocal)))
            CFG_DBRecoveryAutoSaveParaInit(pstLocal);
        return;
    }
    const uint8_t ucType = pstSave->ucSaveType;
    if (bRecovering &&
        (ucType == CFG_SAVE_AUTO || ucType == CFG_SAVE_LOCAL_BACKUP || ucType == CFG_SAVE_BEFORE_BATCH)) {
        CFG_DBRecoveryAutoSaveResultProc(pstSave->uiLrId, pstSave->uiVrId, uiReason, pstLocal);
        return;
    }
    ReportDbmsErrorOfSave(uiReason, pstLocal);
    CMF_Diag(pstLocal->ThisCid, pstSave->uiRet, "Save wrong %u, DBMS_ALARM_REASON %u", pstSave->uiRet, uiReason);
}

} // namespace

void CFG_DeleteSaveContext(void *pvSave, CFG_LOCAL_DATA *pstLocal)
{
    // Takes ownership, so the context is freed on return from the function. The steps below run
    // after a failed save as well and test uiRet where that matters.
    Block<CFG_SAVE_CONTEXT> pstSave(static_cast<CFG_SAVE_CONTEXT *>(pvSave));
    if (!pstSave)
        return;
    PerfEnd(pstLocal, CFG_PERF_SAVE);
    const bool bStartupSaved = pstSave->uiRet == CFG_OK && pstSave->ucSaveStartup;
    // A successful startup save while the integrity alarm stands asks for a new check of the
    // configuration by setting uiCheckCfgPending.
    if (bStartupSaved && CFG_IsActAlarmExist(CFG_ALARM_STARTUP_INTEGRITY, pstLocal)) {
        pstLocal->stFile.uiCheckCfgPending = 1;
        ForgetUnsaved(pstLocal);
    }
    // The timer has the waiting context as its owner and must not fire once that context is gone.
    CFG_StopSaveMidRspTimer(pstSave.get(), pstLocal);
    // The thread first: it works with the files in the directory.
    CFG_SaveThreadForceCancel(pstSave.get(), pstLocal);
    CFG_DestroyVsysSaveJob(&pstSave->stVsysJob, pstLocal);
    CFG_ClearSaveTmpDir(pstSave.get());
    UpdatePointBaseOnSave(*pstSave, pstLocal);

    TellStandbyOfFiles(*pstSave, pstLocal);

    QEB_HARD_INFO stBoard{};
    const uint32_t uiBoardRet = QEB_GetHard_Info(&stBoard);
    Report(uiBoardRet, "DEVINFOERR");
    if (bStartupSaved && !pstSave->ucIsSaveAll) {
        ClearAlarms(pstSave.get(), stBoard.usBoardId, pstLocal);
        CFG_AutoSaveForbidTimerDestroyForVs(pstSave->uiLrId, pstSave->uiVrId, pstLocal);
    }
    JudgeDatabase(pstSave.get(), pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiBoardRet, "save end.");
    // Freed last, since TellStandbyOfFiles reads the entries; the Block above frees just the
    // context.
    FreeBlock(pstSave->pstVs);
}

// ---- Keeping the requester waiting ----------------------------------------------------------------

uint32_t CFG_CreateSaveMidRspTimer(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (!pstSave) {
        CFG_DEBUG("ERR: the save context is null");
        return Fail(CFG_ERR_OP_CONTEXT_NOT_EXSIT, "SaveMidRspTimer");
    }
    // A loop timer: it goes on firing at intervals of CFG_SAVE_MID_RSP_MS until it is stopped,
    // with the waiting context as its owner.
    pstSave->pstMidRspTimer =
        CFG_CreateNStartLoopTimer(CFG_TIMER_SAVE_MIDRSP, CFG_SAVE_MID_RSP_MS, pstContext, pstLocal);
    return pstSave->pstMidRspTimer ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "SaveMidRspTimer");
}

void CFG_StopSaveMidRspTimer(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSave->pstMidRspTimer)
        return;
    CFG_DEBUG("Stop save mid rsp timer.");
    CFG_StopTimer(pstSave->pstMidRspTimer, pstLocal);
    FreeBlock(pstSave->pstMidRspTimer);
    // With the pointer cleared, a second call returns at the top instead of freeing the timer
    // twice.
    pstSave->pstMidRspTimer = nullptr;
}

uint32_t CFG_SaveTimeoutMidRsp(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = TimerOwner<CFG_WAIT_MSG_BUF>(pstPara);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveMidRsp");
    if (const CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext)) {
        const CFG_SAVE_THREAD_CB &stThread = pstLocal->stFile.stSaveThread;
        // A save that waits for the DBMS component, or whose thread is at work, gets CFG_OK as an
        // answer in between. If the thread has stopped though its save is still entered, the end
        // is handled from this timer.
        if (!IsSaveOnThread(pstSave, pstLocal) || MTHREAD_ThreadIsWorking(stThread.uiLib))
            return Answer(pstContext->pMsg, CFG_OK, CFG_CreateActionMidRspMsg, pstLocal);
        const MTHREAD_ID stId{CFG_SAVE_LIB_ID, stThread.uiThreadId}; // done, but could not say so
        return CFG_SaveThreadFinishProc(pstContext->usSessionId, pstContext->uiTransNo, &stId, pstLocal);
    }
    // Reached when the owner no longer holds a save: the timers are unregistered first, then the
    // context is removed.
    CFG_TimerUnRegiste(pstPara, pstLocal);
    CFG_UnRegTimerByIdentifierAndTimerEvt(TimerOwnerOf(pstContext), CFG_TIMER_PERSIST_APPDB, pstLocal);
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return Fail(CFG_ERR_PARA_NULLPTR, "SaveMidRsp");
}
