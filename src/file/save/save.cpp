// A save from its action to the running request: what the action asks, and the context that
// goes with it until the end.
#include "file/save/save.h"

#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/local_backup/local_backup_file.h"
#include "file/save/own_save.h"
#include "file/save/save_admission.h"
#include "file/save/save_completion.h"
#include "file/save/save_name.h"
#include "file/server/periodic_backup.h"
#include "file/startup/choice.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/depository/session.h"
#include "platform/depository/system_state.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/startup_profile.h"
#include "platform/log/flow_log.h"
#include "platform/system/board.h"
#include "platform/system/place.h"
#include "platform/system/startup.h"
#include "query/application/application_database.h"
#include "query/application/slot_persistence.h"
#include "restore/database/own_database.h"
#include "restore/translation/translation_restore.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t POLICY_NO_APPDB = 2; // of the policy bits

uint32_t ReadSaveRecord(const CMF_ATOM *pstAtom, CFG_SAVE_REC &stRec)
{
    if (ReadRecord(pstAtom, stRec))
        return CFG_ERR_SAVE_FAILED;
    // Later steps read the name as a C string, so one that fills the whole array without a
    // terminator is refused here.
    if (!memchr(stRec.szFileName, 0, sizeof(stRec.szFileName)))
        return Fail(CFG_ERR_SAVE_FAILED, "SaveFileName");
    return CFG_OK;
}

// The standby is told even if the write failed. The caller gets the result of the write.
uint32_t SaveToStore(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = WriteStore(pstLocal);
    TellStandbyOfStore(pstLocal);
    return uiRet;
}

// The type alone is not enough: an automatic save that names a file is treated like any other
// request.
bool IsOwnSave(const CFG_SAVE_REC &stRec)
{
    return !*stRec.szFileName && (stRec.ucSaveType == CFG_SAVE_AUTO || stRec.ucSaveType == CFG_SAVE_BEFORE_BATCH);
}

// Fills in a bare file name. CompleteRecord turns it into a path afterwards and checks it like a
// name from outside.
void CompleteOwnSave(const DomainId &stDomain, CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    CopyText(stRec.szFileName, FileOfOwnSave(stDomain.uiVrID, pstLocal).c_str());
    stRec.ucIsSaveRelDb = stRec.ucSaveStartup = stRec.ucWholeConfig = 1;
}

// The system whose configuration is written. It can differ from the domain that the request runs
// in, but only for CFG_SAVE_VR_OF_RECORD.
uint32_t SavedVs(const DomainId &stDomain, const CFG_SAVE_REC &stRec)
{
    return stRec.ucSaveType == CFG_SAVE_VR_OF_RECORD ? stRec.uiVrId : stDomain.uiVrID;
}

// A save replaces what it finds, protected or not. So it writes configuration files only, under names that
// every other request takes, too, and only where those of its domain lie. The component's own work also writes those
// that are on their way to a backup or a server, where no user may replace one.
bool IsSaveTarget(const DomainId &stDomain, uint16_t usSessionId, const CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // A session that cannot be found gets no more rights than one of a user.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const bool bOwnWork = pstSession && !IsOfUser(*pstSession);
    const char *szPath = stRec.szFileName;
    // The "*" stands for the file name, which gives patterns for the two places of a system: its
    // startup files and the backup copies of them.
    auto isAtHome = [&](uint32_t uiVrID) {
        char szCopies[sizeof(stRec.szFileName)] = "";
        CFG_MakeBakStartupFullPath(stDomain.uiLrID, uiVrID, "*", szCopies, pstLocal);
        return PLT_PathIn(szPath, {PLT_StartupPlace(stDomain.uiLrID, uiVrID, "*"), szCopies});
    };
    // All three must hold: a valid name, a file that may belong to the saved system, and a
    // permitted place. A request in domain 0 with uiVrId 3 may write to the places of 0 and of 3,
    // but one in domain 2 with uiVrId 3 only to those of 2.
    return CFG_ValidateFileName(CMF_GetFileNameFromPath(szPath), pstLocal) &&
           MayBeFileOfVs(SavedVs(stDomain, stRec), szPath, pstLocal) &&
           (isAtHome(stDomain.uiVrID) || (stDomain.uiVrID == 0 && isAtHome(stRec.uiVrId)) ||
            (bOwnWork &&
             PLT_PathIn(szPath, {CFG_AUTOBAK_DIR, CFG_FTP_CLIENT_DIR, "data/*_qvRun2Net.*", "data/*.zip"})));
}

// The file lies where its domain's users read it, so it holds no other system's configuration.
bool MayReachSaved(uint16_t usSessionId, const CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // The two identifiers are checked separately. uiVrId counts only for the type that saves the
    // system of the record, and a uiVsysId of 0 means that no single one is asked for.
    return (stRec.ucSaveType != CFG_SAVE_VR_OF_RECORD || MayReachVs(usSessionId, stRec.uiVrId, pstLocal)) &&
           (!stRec.uiVsysId || MayReachVs(usSessionId, stRec.uiVsysId, pstLocal));
}

// Makes the record whole: afterwards it names no file or the whole path of one.
uint32_t CompleteRecord(const DomainId &stDomain, uint16_t usSessionId, CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!*stRec.szFileName)
        return CFG_OK;
    // The name is copied because the path is written into the same array that it comes from. A
    // name that already has several parts stays as it is and has to pass the check of places
    // below.
    if (const std::string name = stRec.szFileName; PLT_IsOnePart(name))
        if (uint32_t uiRet =
                CFG_MakeStartupFullPath(stDomain.uiLrID, stDomain.uiVrID, name.c_str(), stRec.szFileName, pstLocal))
            return uiRet;
    // The device's data go into a file of their own, whichever is named.
    if (stRec.ucSaveType == CFG_SAVE_DEVICE_DATA)
        return CFG_OK;
    if (!IsSaveTarget(stDomain, usSessionId, stRec, pstLocal))
        return CFG_ERR_FILENAME_INVALID;
    // Whoever writes the next startup file: its lock counts, and later commits need a database to build on.
    if (IsNextStartupPath(stDomain.uiLrID, SavedVs(stDomain, stRec), stRec.szFileName, pstLocal))
        stRec.ucIsSaveRelDb = stRec.ucSaveStartup = stRec.ucWholeConfig = 1;
    return CFG_OK;
}

// The databases of the applications are written beside everything else: nobody waits for them.
void SaveAppDatabases(DMS_MSG *pstReq, const CFG_SAVE_REC &stRec, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    // Set before the checks, so the query state shows the wish of this request even if nothing is
    // sent.
    pstLocal->stQuery.ucSaveWithAppdb = stRec.ucAppdb;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    // The policy is tested by bit: 6 (binary 110) contains the 2 and stops the save, 5 (binary
    // 101) does not. The check for commits comes last, as it takes and releases a lock. In each of
    // these cases the save is skipped and the requester still gets a success.
    if (pstLocal->stQuery.ucPersisting || Dep_GetConfigPolicyBitFlag() & POLICY_NO_APPDB ||
        CFG_IsCommittingWhenSave(uiLrID, usSessionId, pstLocal))
        return;
    if (FlowLog_LevelCheck(&pstLocal->stFlowLog, CFG_FLOWLOG_LEVEL))
        PLT_FlowLogPrint(&pstLocal->stFlowLog, 0, "send appdb req to adm");
    Report(CFG_SendPersistentReq2ADM(pstReq, pstLocal), "PersistAdm");
    Report(CFG_GetAllAppcfgCidAndSend(pstReq, usSessionId, pstLocal), "PersistApp");
}

uint32_t QueueAction(DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *&pstContext, CFG_LOCAL_DATA *pstLocal)
{
    DomainId stDomain{};
    // The state starts as FAILOVER, so a session whose state is not filled in is refused too.
    uint16_t usQueueId = CFG_QUEUE_NONE, usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(CMF_GetSessionID(pstReq), &usState, pstLocal);
    if (usState == CFG_SESSION_STATE_FAILOVER) // it is being ended: the DBMS component would wait for it for ever
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "SessionEnds");
    // Each step runs only if the one before it succeeded. The exact error goes to the log, and the
    // requester gets the general one.
    uint32_t uiRet =
        DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &stDomain.uiLrID, &stDomain.uiVrID, pstLocal);
    if (!uiRet)
        uiRet = CFG_GetAppQueueID(stDomain.uiLrID, stDomain.uiVrID, pstLocal, &usQueueId);
    if (!uiRet)
        uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, CFG_SAVE_WAIT_MS, 0, &pstContext);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "SaveInsertFailed");
    return CFG_ERR_SAVE_FAILED;
}

// With the action queued: everything that may still go wrong before the DBMS component works.
uint32_t Start(DMS_MSG *pstReq, const DomainId &stDomain, const CFG_SAVE_REC &stRec, CFG_WAIT_MSG_BUF *pstContext,
               CFG_LOCAL_DATA *pstLocal)
{
    // Only "system not ready" keeps its own code, so that a requester can tell it from a failed
    // save. The other errors of the preparation become CFG_ERR_SAVE_FAILED.
    uint32_t uiRet = CFG_InitSaveContext(stDomain.uiLrID, stDomain.uiVrID, &stRec, pstContext, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "DeviceDat save init uiRet = %u", uiRet);
    if (uiRet) {
        Fail(uiRet, "InitSaveFailed");
        return uiRet == CFG_ERR_SYSTEM_NOT_READY ? uiRet : CFG_ERR_SAVE_FAILED;
    }
    // The timer exists before the work begins, so no save runs without it.
    if ((uiRet = CFG_CreateSaveMidRspTimer(pstContext, pstLocal)))
        return Fail(uiRet, "SaveMidRspTimer");
    uiRet = CFG_ExecSaveProc(pstReq, pstContext, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "DeviceDat save exec uiRet = %u", uiRet);
    return uiRet;
}

// If queueing fails, there is no entry to remove. If a later step fails, the entry is deleted
// here, which also ends the context that CFG_InitSaveContext has attached to it.
uint32_t Save(DMS_MSG *pstReq, const DomainId &stDomain, const CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = QueueAction(pstReq, pstContext, pstLocal))
        return uiRet;
    const uint32_t uiRet = Start(pstReq, stDomain, stRec, pstContext, pstLocal);
    if (uiRet)
        CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

// Files of detached systems are added either when the main system saves everything, or, for any
// system, when ucDatTarget is set. A save of a single uiVsysId never takes them. The test for at
// least one detached system also keeps CFG_InitSaveContext4DettachVs from allocating an empty
// array.
bool TakesDetachedVs(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    const bool bAll = stSave.uiVrId == 0 && (stSave.ucSaveType == CFG_SAVE_ALL_VS || DMF_IsCfgTransMode());
    return (bAll || stSave.ucDatTarget) && !stSave.uiVsysId && pstLocal->stVs.uiDettachedVsNum &&
           CFG_CheckCfg2DBVsStart(pstLocal);
}

// A stopped system counts as well as a running one. In any other state its files are left out.
bool IsDetachedAndUp(const CFG_VR_CTRL_CB &stVrCb)
{
    if (stVrCb.uiVrID == 0 || stVrCb.uiVsMode != CFG_VS_MODE_DETACHED)
        return false;
    const uint32_t uiState = DEP_VsStateGet(stVrCb.uiLrID, stVrCb.uiVrID);
    return uiState == CFG_VS_RUNNING || uiState == CFG_VS_STOPPED;
}

uint32_t NameVsFiles(const CFG_VR_CTRL_CB &stVrCb, const char *szTmpDir, CFG_SAVE_VS &stVs, CFG_LOCAL_DATA *pstLocal)
{
    const char *szVsName = DEP_VsNameGet(stVrCb.uiLrID, stVrCb.uiVrID);
    if (!szVsName)
        return Fail(CFG_ERR_SAVE_FAILED, "VsCommCBGet");
    // An unreadable name and an empty one are treated alike: the usual name of the system takes
    // their place.
    char szName[256] = "";
    if (CFG_GetNextStartupFile(stVrCb.uiLrID, stVrCb.uiVrID, szName, pstLocal) || !*szName)
        CopyText(szName, CFG_DefStartupNameGet(stVrCb.uiVrID, pstLocal));
    stVs.uiVsId = stVrCb.uiVrID;
    if (uint32_t uiRet = CFG_MakeStartupFullPath(stVrCb.uiLrID, stVrCb.uiVrID, szName, stVs.szPath, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    // The name of the system keeps files apart that have the same name. With the directory D, the
    // systems a and b and the file x.cfg, the paths are D/a__x.cfg and D/b__x.cfg.
    const int iLen = snprintf(stVs.szTmpPath, sizeof(stVs.szTmpPath), "%s/%s__%s", szTmpDir, szVsName, szName);
    // snprintf returns the length that the whole path needs without its terminator. A length equal
    // to the array size is thus already cut off and refused.
    if (iLen < 0 || static_cast<size_t>(iLen) >= sizeof(stVs.szTmpPath))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "GetTmpFullFile");
    return CFG_OK;
}

void ReadDatabaseState(CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    // The last commit until now: what is committed from here on may not be in the files.
    Report(CFG_GetDBPrivInfo(stSave.uiLrId, 0, &stSave.uiDbPrivate, nullptr, pstLocal), "GetDBPrivInfo");
    // Only for a save of the main system that writes a startup file with its data, and only where
    // commits leave points. Failures here are reported and do not stop the save.
    if (stSave.uiVrId == 0 && stSave.ucSaveStartup && stSave.ucDataObject && SavesEachCommit(pstLocal->stPolicy))
        Report(CFG_UpdateDBDiffVerifyCode(stSave.uiLrId, stSave.uiVrId, 0, pstLocal), "DBDiffVerifyCode");
}

uint32_t CopyRequestText(CFG_SAVE_CONTEXT &stSave, const CFG_SAVE_REC &stRec)
{
    // The search ends at the size of the source, and the length is then checked against the
    // target. At least one byte of the target stays free, and no terminator is written.
    const size_t ulLen = strnlen(stRec.szRequestText, sizeof(stRec.szRequestText));
    if (ulLen >= sizeof(stSave.szRequestText))
        return Fail(CFG_ERR_BASE, "RequestText");
    memcpy(stSave.szRequestText, stRec.szRequestText, ulLen);
    stSave.uiRequestWord = stRec.uiRequestWord;
    return CFG_OK;
}

// The files of a save that writes more than the device's own data.
uint32_t ChooseFiles(CFG_SAVE_CONTEXT &stSave, const CFG_SAVE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // The text is checked first, as that touches nothing outside the record. The system must be
    // ready before file names are set, and CFG_InitVSofSaveContent comes last because it reads the
    // state of the database.
    if (uint32_t uiRet = CopyRequestText(stSave, stRec))
        return uiRet;
    if (!CFG_GetVrCtrlCBByMode(stSave.uiLrId, stSave.uiVrId, pstLocal) ||
        !IsVsReadyForSave(stSave.uiLrId, stSave.uiVrId, pstLocal)) {
        LogSaveRefusal(CFG_ERR_SYSTEM_NOT_READY, "the virtual system is not ready", stSave.ucSaveType, stSave.uiVrId,
                       pstLocal);
        return CFG_ERR_SYSTEM_NOT_READY;
    }
    if (uint32_t uiRet = CFG_SetSaveContextFileNameAndPath(&stSave, stRec.szFileName, pstLocal))
        return Fail(uiRet, "SetFileNameAndPath");
    return CFG_InitVSofSaveContent(&stSave, pstLocal);
}

} // namespace

// Takes an action from its record to a running save. Kinds that need no files end early with their
// result. For the rest, CFG_OK means only that the save has begun, and *ppstRsp is then null.
uint32_t CFG_ActionSaveStartupProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionSave");
    const DomainId stDomain{CMF_GetLRID(pstReq), CMF_GetVRID(pstReq)};
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    CFG_SAVE_REC stRec;
    if (uint32_t uiRet = ReadSaveRecord(pstAtom, stRec))
        return uiRet;
    // Checked before the record has any effect, so that a request for a system out of the
    // session's reach changes nothing.
    if (!MayReachSaved(usSessionId, stRec, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "SaveVs");
    if (IsOwnSave(stRec)) {
        // A save before a batch always asks for the least, an automatic one only if it is due to
        // commits. With a startup file and no choice, the first thus leads to the store and a
        // scheduled one to the file.
        const bool bLeast = stRec.ucSaveType != CFG_SAVE_AUTO || IsForCommits(stRec);
        const OwnSave enWhat = WhatToSave(stDomain.uiVrID, bLeast, pstLocal);
        // Having nothing to write is a success. The store is written only if it lacks something.
        if (enWhat != OwnSave::FILE)
            return enWhat == OwnSave::STORE && HasPointsToStore(pstLocal) ? SaveToStore(pstLocal) : CFG_OK;
        // From here on the board's own save takes the same way as one with a name, including the
        // checks of the path.
        CompleteOwnSave(stDomain, stRec, pstLocal);
    }
    if (uint32_t uiRet = CompleteRecord(stDomain, usSessionId, stRec, pstLocal))
        return Fail(uiRet, "SaveFileName");
    if (stRec.ucSaveType == CFG_SAVE_DATABASE_ONLY && *stRec.szFileName) // nobody would write that file
        return Fail(CFG_ERR_SAVE_FAILED, "SaveFileName");
    if (stRec.ucSaveType == CFG_SAVE_DEVICE_DATA && !CFG_NeedSaveDeviceDat(pstLocal)) {
        CFG_DEBUG("cfg no need save DeviceDat.");
        return CFG_OK;
    }
    // This kind only updates the standby's point. A failure is logged, and the requester still
    // gets a success.
    if (stRec.ucSaveType == CFG_SAVE_STANDBY_POINT) {
        Report(CFG_UpdateSlaveConfigPoint(pstLocal), "UpdateSlavePoint");
        return CFG_OK;
    }
    // Starts as an error, so that a refusal without a reason of its own is not returned as a
    // success.
    uint32_t uiRet = CFG_ERR_SAVE_FAILED;
    if (!CFG_CheckCanDoSaveProc(pstReq, &stRec, &uiRet, pstLocal)) {
        if (FlowLog_LevelCheck(&pstLocal->stFlowLog, CFG_FLOWLOG_LEVEL))
            PLT_FlowLogPrint(&pstLocal->stFlowLog, 0, "can not do save ret : %x", uiRet);
        return uiRet;
    }
    const bool bAppdb = stRec.ucSaveType == CFG_SAVE_APPDB, bStore = stRec.ucSaveType == CFG_SAVE_DATABASE_ONLY;
    if (bAppdb)
        SaveAppDatabases(pstReq, stRec, stDomain.uiLrID, pstLocal);
    if (bStore) // who asks for it wants to keep what runs
        NoteCommitBehindChoice(0, pstLocal);
    uiRet = bAppdb ? CFG_OK : bStore ? SaveToStore(pstLocal) : Save(pstReq, stDomain, stRec, pstLocal);
    // Here the operation on the startup file ends at once. If Save has started its work, it stays
    // open beyond this call.
    if (uiRet || bAppdb || bStore) { // nothing works on the startup file
        EndStartupOperation(stDomain.uiLrID, stDomain.uiVrID, usSessionId, pstLocal);
        return uiRet;
    }
    DMS_MsgFree(*ppstRsp); // the answer comes with the end of the save
    *ppstRsp = nullptr;
    // Reset only when the save is under way. A save that was refused or failed to start leaves the
    // mark as it was.
    pstLocal->stFile.uiNextStartupChanged = 0;
    if (stRec.ucSaveStartup == 1)
        CFG_DeleteSecUpgradeFile(pstLocal);
    return CFG_OK;
}

bool CFG_IsCommittingWhenSave(uint32_t uiLrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_GetSessionLock(uiLrID, 0, usSessionId, pstLocal))
        return false; // nobody else commits, and the lock stays the session's
    // Tests for a commit by trying a shared lock on domain 0 without waiting. Any error counts as
    // a commit in progress, so in doubt the databases are not written.
    CFG_LOCK_REQ stReq{};
    uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_SAVE, &stReq, pstLocal);
    if (!uiRet) {
        stReq.IsReLock = 1;
        stReq.IsWait = 0;
        uiRet = CFG_Lock(uiLrID, 0, &stReq, pstLocal);
    }
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Save appdb cancled for is committing");
        return true;
    }
    // The lock served only as a test and is released at once. The answer holds for this moment,
    // and a commit may begin right after it.
    CFG_UnLock(uiLrID, 0, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    return false;
}

// --- The context ------------------------------------------------------------------------------

uint32_t CFG_InitSaveContext(uint32_t uiLrID, uint32_t, const CFG_SAVE_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitSaveContext");
    CFG_FlowLog_SaveLocalToMsgContext(pstContext, pstLocal);
    // Until release() the Block owns the new context, so a failure in CFG_InitSaveVal frees it and
    // leaves the queue entry without user data.
    Block<CFG_SAVE_CONTEXT> save(NewBlock<CFG_SAVE_CONTEXT>(pstLocal));
    if (!save)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveContext");
    if (uint32_t uiRet = CFG_InitSaveVal(save.get(), pstRec, pstContext, pstLocal))
        return uiRet;
    // The reference is taken before release(), after which the Block no longer gives access to the
    // context. From then on the queue entry owns it, and early returns below must not free it.
    CFG_SAVE_CONTEXT &stSave = *save;
    pstContext->pUserData = save.release();
    pstContext->pfnDestroy = CFG_DeleteSaveContext;
    PerfBegin(pstLocal, CFG_PERF_SAVE);

    // Must come before the files are chosen, as the temporary paths of the detached systems are
    // built from this directory.
    if (uint32_t uiRet = CMF_CreateTimestampDirForSave(stSave.szTmpDir, sizeof(stSave.szTmpDir)))
        return Fail(uiRet, "TimestampDir");
    CFG_SetSaveContextVrID(uiLrID, &stSave, pstRec->uiVrId, pstLocal);
    CFG_SetSaveContextObject(&stSave, pstRec->szFileName, pstLocal);
    CFG_SetSaveContextInnerfile(&stSave, pstLocal);
    // Such a save needs no other file, so neither the readiness of the system nor the name in the
    // record is checked, and the save policy stays unset.
    if (stSave.ucInnerFileOnly)
        return CFG_OK;
    // A failure ends the queued action, and the temporary directory goes with the context.
    if (uint32_t uiRet = ChooseFiles(stSave, *pstRec, pstLocal))
        return uiRet;
    CFG_SetSavePolicy(stSave.uiSavePolicy, pstLocal);
    return CFG_OK;
}

// Copies what the record asks for, and takes the identity from the queue entry: domain, session
// and transaction number are those under which the request was queued, whatever the record
// contains.
uint32_t CFG_InitSaveVal(CFG_SAVE_CONTEXT *pstSave, const CFG_SAVE_REC *pstRec, const CFG_WAIT_MSG_BUF *pstContext,
                         CFG_LOCAL_DATA *pstLocal)
{
    pstSave->ucIsSaveAll = pstRec->ucIsSaveAll;
    pstSave->ucSaveType = pstRec->ucSaveType;
    pstSave->ucSaveRelDb = pstRec->ucIsSaveRelDb;
    pstSave->ucSaveStartup = pstRec->ucSaveStartup;
    pstSave->ucExtraInfoPending = pstRec->uiVsysId == 0;
    pstSave->uiLrId = pstContext->uiLrId;
    pstSave->uiVrId = pstContext->uiVrId;
    pstSave->uiSessionId = pstContext->usSessionId;
    pstSave->uiTransNo = pstContext->uiTransNo;
    // The result starts as an error, so success has to be set explicitly.
    pstSave->uiRet = CFG_ERR_BASE;
    pstSave->uiVsysId = pstRec->uiVsysId;
    pstSave->uiSavePolicy = pstRec->uiSavePolicy;
    if (pstSave->uiVsysId)
        if (uint32_t uiRet = CFG_GetVsysNameById(0, pstSave->uiVsysId, pstSave->szVsysName, pstLocal))
            return Fail(uiRet, "GetVsysName");
    CFG_InitVsysSaveJob(&pstSave->stVsysJob, pstLocal);
    return CFG_OK;
}

// The detached systems come first, because a failure there ends the save. The state of the
// database is read as late as possible, so that it covers the commits made during the preparation.
uint32_t CFG_InitVSofSaveContent(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Begin save,type = %u, save_startup=%u", pstSave->ucSaveType,
             pstSave->ucSaveStartup);
    if (TakesDetachedVs(*pstSave, pstLocal))
        if (uint32_t uiRet = CFG_InitSaveContext4DettachVs(pstSave, pstLocal))
            return uiRet;
    ReadDatabaseState(*pstSave, pstLocal);
    return CFG_OK;
}

uint32_t CFG_InitSaveContext4DettachVs(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    // The array is sized by the counter of detached systems, while the loop walks the list of all
    // systems. The check against uiMost keeps a list with more matches than the counter says from
    // writing behind the array.
    const uint32_t uiMost = pstLocal->stVs.uiDettachedVsNum;
    Block<CFG_SAVE_VS> vs(NewBlock<CFG_SAVE_VS>(pstLocal, uiMost));
    if (!vs)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveVs");
    uint32_t uiNum = 0;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (uiNum == uiMost)
            break;
        if (!IsDetachedAndUp(stVrCb))
            continue;
        // An entry counts only when uiNum is raised. If a system is skipped after its paths were
        // filled in, the next one overwrites them: of three systems whose second has no file to
        // copy, the first and third end up in entries 0 and 1.
        CFG_SAVE_VS &stVs = vs.get()[uiNum];
        if (NameVsFiles(stVrCb, pstSave->szTmpDir, stVs, pstLocal))
            return CFG_ERR_SAVE_FAILED; // a "save all" without one of them would be no success
        if (DMF_IsCfgTransMode() && Report(CFG_CopyVsFileForCfg2db(&stVs, pstLocal), "CopyCfgFile"))
            continue; // it has none
        ++uiNum;
    }
    pstSave->uiVsNum = uiNum;
    // The save takes over the array only if it has entries. Otherwise, and on an early return, the
    // Block frees it, so a count of 0 goes with a null pointer.
    pstSave->pstVs = uiNum ? vs.release() : nullptr;
    return CFG_OK;
}

// Copies the system's present file to the temporary path, where the new one would otherwise be
// written. Its failure makes the caller leave that system out.
uint32_t CFG_CopyVsFileForCfg2db(const CFG_SAVE_VS *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CopyFile(pstVs->szPath, pstVs->szTmpPath, 1, pstLocal);
}
