#include "vs/life_cycle.h"

#include <string>

#include "backup/tell_standby.h"
#include "checkpoint/checkpoint_folder.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "debug/alarm/active_alarm.h"
#include "debug/trace/transaction_trace.h"
#include "file/local_backup/local_backup.h"
#include "file/save/automatic_save.h"
#include "file/save/save_completion.h"
#include "file/save/unsaved_alarm.h"
#include "file/server/periodic_backup.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/message_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "platform/helpers/startup_profile.h"
#include "platform/log/trace_record.h"
#include "platform/system/clock.h"
#include "query/inner/inner_maintenance.h"
#include "restore/domain.h"
#include "session/delete_session.h"
#include "session/end_session.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/birth.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/home_folder.h"
#include "vs/reach.h"
#include "vs/reset.h"
#include "vs/startup_source.h"
#include "vs/waiting_files.h"

namespace
{

void Trace(const char *szWhat, const VsBlocks &stVs, uint32_t uiEvt, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s begin for LsID: %u, VsID: %u, VsName: %s, Mode: %u, DettachedVsNum: %u, AllVsNum: %u, Evt = %u\r\n",
              szWhat, stVs.pstCb->uiLrID, stVs.pstCb->uiVrID, stVs.pstComm->acVsName, stVs.pstComm->uiVsMode,
              pstLocal->stVs.uiDettachedVsNum, pstLocal->stVrList.uiCount, uiEvt);
}

// Reports a failure in spite of which the life cycle goes on.
void Attempt(uint32_t uiRet)
{
    if (uiRet)
        Fail(uiRet, "VSID");
}

// Takes the identifiers of the configuration from the running database.
void RestoreConfigIds(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiUserId = 0;
    if (CFG_VsUserConfigGet(uiLrID, uiVrID, &uiUserId, pstLocal))
        uiUserId = 0;
    DEP_VsConfigIDSet(uiLrID, uiVrID, uiUserId);
    DEP_VsUserConfigIDSet(uiLrID, uiVrID, uiUserId);
    DEP_VsLastLsConfigIDSet(uiLrID, uiVrID, pstLocal->uiConfigID);
    DEP_VsLastLsUserConfigIDSet(uiLrID, uiVrID, pstLocal->uiConfigID);
}

uint32_t PrepareHandles(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (auto *pfnPrepare : {CFG_PrepareRollbackHandle, CFG_PrepareClearPartHandle, CFG_PrepareTestrunHandle,
                             CFG_PrepareCkpCb, CFG_PrepareSaveCkpCb})
        if (uint32_t uiRet = pfnPrepare(uiVrID, pstLocal))
            return Fail(uiRet, "PrepareHandle");
    return CFG_OK;
}

void DropResultTable(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDepDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = MIM_LIB_GetRsltseqTblId(stVrCb.uiVrID, uiDepDbId, &usTblId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CMF_TPC_DropTbl(uiDepDbId, usTblId);
    if (uiRet)
        CFG_DEBUG("DELETE_VS_RSLTTBL_ERR \r\n      (LsID: %u, VsID: %u)", stVrCb.uiLrID, stVrCb.uiVrID);
}

uint32_t OpenCandidate(DEP_VS_CDB &stCdb, uint32_t uiRdbId, const VsBlocks &stVs)
{
    stCdb.uiInUse = 1;
    if (stCdb.ucValid)
        return CFG_OK;
    uint32_t uiCdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CMF_TPC_BeginCDB(uiRdbId, &uiCdbId))
        return Fail(uiRet, "TPC_BeginCDB");
    stCdb = {.uiInUse = 1, .ucValid = 1, .usSsnId = CFG_SESSION_NONE, .uiCdbId = uiCdbId};
    CFG_DEBUG("CFG_VsCDBConstruct for LsID: %u, VsID: %u, VsName: %s, CdbID: %u\r\n", stVs.pstCb->uiLrID,
              stVs.pstCb->uiVrID, stVs.pstComm->acVsName, uiCdbId);
    return CFG_OK;
}

// A candidate that a session works with stays until the session ends it.
uint32_t CloseCandidate(DEP_VS_CDB &stCdb, uint32_t uiRdbId)
{
    stCdb.uiInUse = 0;
    if (!stCdb.ucValid || stCdb.ucBusy)
        return CFG_OK;
    const uint32_t uiRet = CMF_TPC_RollbackCDBEx(uiRdbId, stCdb.uiCdbId);
    stCdb = {.usSsnId = CFG_SESSION_NONE, .uiCdbId = CFG_DB_NONE};
    return uiRet;
}

uint32_t CheckName(const CMF_VS_CONTAINER &stVs, CFG_LOCAL_DATA *pstLocal)
{
    const std::string name(stVs.acName, strnlen(stVs.acName, sizeof(stVs.acName) - 1));
    if (!IsVsName(name.c_str()))
        return CFG_ERR_FILENAME_INVALID;
    // One that shares the board's files needs no folder. It may have got the name later, and stand before this one.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (stVrCb.uiVrID != stVs.uiVsId && pstComm && name == pstComm->acVsName &&
            (!stVrCb.uiVrID || pstComm->uiVsMode == CFG_VS_MODE_DETACHED))
            return CFG_ERR_FILE_IS_EXIST;
    }
    return CFG_OK;
}

// Files of an absent virtual system may wait under the number or the name of the new one. They step aside, or they are
// what the virtual system gets back. A virtual system without files of its own needs only the number.
uint32_t MakeRoom(const CMF_VS_CONTAINER &stVs, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    const bool bOwnFiles = stVs.uiMode == CFG_VS_MODE_DETACHED;
    if (uint32_t uiRet = bOwnFiles ? CheckName(stVs, pstLocal) : CFG_OK)
        return uiRet;
    const std::string name(stVs.acName, bOwnFiles ? strnlen(stVs.acName, sizeof(stVs.acName) - 1) : 0);
    const bool bActive = IsActiveBoard(pstLocal), bNew = uiEvt == CFG_VS_EVT_CONFIG;
    const uint32_t uiWaits = bNew ? 0 : FindWaitingVs(stVs.uiVsId, name, pstLocal);
    const uint32_t uiRet = CFG_MakeRoomForVs(stVs.uiVsId, name.c_str(), uiWaits, pstLocal);
    if (bActive && bNew) // a failure must not give the new virtual system the files of an earlier one
        return uiRet;
    Attempt(uiRet);
    return CFG_OK;
}

// A session of a virtual system that shares the board's configuration may be deleting that very virtual system: by a
// commit, a rollback or the end of a trial. Such a session goes on as one of the board.
bool GoesOnInBoard(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    return ServingVs(stSession.uiLrId, stSession.uiVrId) == 0 &&
           (!CFG_IsUserSession(&stSession) || CFG_SsnStateIsOneOf(stSession.usState, CFG_SSN_STATES_DELETE_BUSY) ||
            OwnsTrial(stSession.usSsnId, pstLocal));
}

// Deletes the sessions directly. Requests to delete them would wait in queues that go with the virtual system.
void EndSessions(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_SESSION_CB &stSession : Sessions()) {
        const uint16_t usSessionId = stSession.usSsnId;
        if (stSession.uiVrId != uiVrID)
            continue;
        if (GoesOnInBoard(stSession, pstLocal)) {
            stSession.uiVrId = stSession.uiActVr = 0;
            continue;
        }
        if (CFG_IsSysResvSession(&stSession))
            continue;
        if (IsActiveBoard(pstLocal) && CFG_IsUserSession(&stSession)) {
            CFG_NotifyMultiEcmDeleteSession(usSessionId, nullptr, pstLocal);
            CFG_BackupSessionDeletion(usSessionId, "VsDeleteDelSession.", pstLocal);
        }
        Attempt(CFG_DeleteSessionByID(usSessionId, pstLocal));
    }
}

// Answers the requests that wait for locks of the virtual system, and what else its users have asked for. The requests
// of the component itself whose sessions are gone end, too.
void EndRequests(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    for (const uint16_t usQueueId : {stVrCb.MsgExQID, stVrCb.MsgShQID, stVrCb.EditQID}) {
        if (CFG_IsNullQueue(usQueueId, pstLocal))
            continue;
        for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
            CFG_MsgWaitTimeout(&stContext.stTimerPara, pstLocal);
    }
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetWaitQueueID(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal, &usQueueId) || CFG_IsNullQueue(usQueueId, pstLocal))
        return;
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        if (DEP_GetSessionCB(stContext.usSessionId))
            continue;
        if (stContext.pfnDestroy == CFG_DeleteAppMtnContext)
            CFG_DeleteMsgFromQueueByContext(usQueueId, &stContext, pstLocal);
        else
            CFG_MsgWaitTimeout(&stContext.stTimerPara, pstLocal);
    }
}

void DeleteCkpMngFolders(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szFolder[256];
    if (CFG_GetTargetCkpMngFileFullPath(szFolder, "", uiVrID) == CFG_OK)
        DeleteDirInBothAreas(szFolder, pstLocal);
}

// Tells the applications and the standby that the virtual system runs.
uint32_t Announce(const VsBlocks &stVs, uint32_t uiEvt, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stVs.pstCb->uiLrID, uiVrID = stVs.pstCb->uiVrID;
    if (uiEvt == CFG_VS_EVT_CONFIG) {
        uint32_t uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
        if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiRdbId))
            return Fail(uiRet, "SessionGetDBID");
        if (uint32_t uiRet = CFG_VsConfigRestoreOverNotify(uiLrID, uiVrID, uiCdbId, pstLocal))
            CFG_DEBUG("SEND_SETVSSTATE_INNERCFG_ERR \r\n            "
                      "(LsID: %u, VsID: %u, VsName: %s, RestoreResult: 0x%08x )\r\n",
                      uiLrID, uiVrID, stVs.pstComm->acVsName, uiRet);
    }
    return TellStandby(CFG_BAKEVT_VS_RESTORE, CFG_BakHandle(uiVrID), pstLocal);
}

} // namespace

VsBlocks FindVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return {CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal), DEP_VsCommCBGet(uiLrID, uiVrID)};
}

bool DeletesDetachedVs(const CFG_SESSION_CB &stSession, const CFG_LOCAL_DATA *pstLocal)
{
    const auto IsLeftOut = [&](uint32_t uiCdbId, uint32_t uiVrID) {
        CMF_VS_CONTAINER *pstFound = nullptr;
        const uint32_t uiRet = CMF_GetVsContainerByVrId(uiCdbId, stSession.uiRunningConfigDataID, uiVrID, &pstFound);
        const Block<CMF_VS_CONTAINER> owned(pstFound);
        return uiRet == PLT_ERR_NOT_FOUND;
    };
    // What somebody else is just making has a block already, and is in no configuration yet.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.uiVrID && DEP_VsModeGet(stVrCb.uiLrID, stVrCb.uiVrID) == CFG_VS_MODE_DETACHED &&
            IsLeftOut(stSession.uiCandidateConfigDataID, stVrCb.uiVrID) && !IsLeftOut(CFG_DB_NONE, stVrCb.uiVrID))
            return true;
    return false;
}

uint32_t CFG_VsCreate(const CMF_VS_CONTAINER *pstVs, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsCreate");
    const uint32_t uiLrID = pstVs->uiLsId, uiVrID = pstVs->uiVsId;
    if (uiVrID && DEP_VsStateGet(uiLrID, uiVrID) == CFG_VS_NONE)
        if (uint32_t uiRet = MakeRoom(*pstVs, uiEvt, pstLocal))
            return Fail(uiRet, "RoomForVs");
    if (uint32_t uiRet = CFG_RestoreVRCB(pstLocal, uiLrID, uiVrID, pstVs->uiMode))
        return Fail(uiRet, "RestoreVRCB");
    const VsBlocks stVs = FindVs(uiLrID, uiVrID, pstLocal);
    if (!stVs.IsThere())
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCreate");
    CFG_VS_COMM_CB &stComm = *stVs.pstComm;
    if (stComm.uiVsState != CFG_VS_NONE)
        return CFG_OK;
    snprintf(stComm.acVsName, sizeof(stComm.acVsName), "%.*s", static_cast<int>(sizeof(pstVs->acName)), pstVs->acName);
    if (uiVrID)
        CopyText(stVs.pstCb->szSysName, stComm.acVsName);
    stComm.uiVsMode = pstVs->uiMode;
    stVs.pstCb->VsCreateEvt = uiEvt;
    CFG_InitBackupServerCB(&stVs.pstCb->stCycleBackup, pstLocal);
    stComm.uiVsState = CFG_VS_STOPPED;
    CMF_TimeStampSet(&stComm.stCreate);
    Trace("CFG_VsCreate", stVs, uiEvt, pstLocal);

    if (IsActiveBoard(pstLocal) && (!uiVrID || stComm.uiVsMode == CFG_VS_MODE_DETACHED))
        CFG_VsCDBConstruct(stVs.pstCb, pstLocal);
    if (!uiVrID) {
        CFG_ProtectStartupFile(uiLrID, 0, pstLocal);
        if (HasPlaceForCheckpoints(0, pstLocal))
            Attempt(CFG_MakeCkpDirReady(0, pstLocal));
    }
    return CFG_VsDettachedCreate(stVs.pstCb, stComm.acVsName, uiEvt, pstLocal);
}

uint32_t CFG_VsDettachedCreate(CFG_VR_CTRL_CB *pstVrCb, const char *szVsName, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstVrCb->uiLrID, uiVrID = pstVrCb->uiVrID;
    if (CFG_VsModeGet(uiLrID, uiVrID, pstLocal) != CFG_VS_MODE_DETACHED)
        return CFG_OK;
    ++pstLocal->stVs.uiDettachedVsNum;
    const bool bNew = uiEvt == CFG_VS_EVT_CONFIG;
    if (bNew) { // nothing of an earlier virtual system of this number survives
        CFG_VsStartupFileUndoProtect(uiVrID, pstLocal);
        CFG_DeleteVsStartupKey(uiVrID, pstLocal);
    }
    uint32_t uiNamed = CFG_NewVsStartupKey(uiVrID, szVsName, pstLocal);
    if (bNew && IsActiveBoard(pstLocal)) { // the standby gets the birth with the first startup file
        if (!uiNamed)
            uiNamed = SetBirthOfVs(uiVrID, PLT_WallMs());
        if (uiNamed) // the next start would give the virtual system the files of an earlier one
            return Fail(uiNamed, "NewVsStartupKey");
    }
    Attempt(uiNamed);
    Attempt(CFG_VsHomeDirCreate(pstVrCb, pstLocal));
    Attempt(CFG_ProtectStartupFile(uiLrID, uiVrID, pstLocal));
    Attempt(CFG_VsHomeDirTransStart(pstVrCb, CFG_VS_HOME_CREATE, pstLocal));
    if (bNew || !CFG_IsCfgExtraInfoExist(uiLrID, uiVrID, pstLocal))
        CFG_VsInfoInRDBCreate(uiLrID, uiVrID, pstLocal);
    if (uiEvt == CFG_VS_EVT_RESTORE)
        RestoreConfigIds(uiLrID, uiVrID, pstLocal);
    if (uint32_t uiRet = PrepareHandles(uiVrID, pstLocal))
        return uiRet;
    CFG_SetCkpAutoSaveByPafVal(uiVrID, pstLocal);
    if (HasPlaceForCheckpoints(uiVrID, pstLocal)) {
        CFG_DEBUG("CFG_VsDettachedCreate the checkpoint paf is true.");
        if (uint32_t uiRet = CFG_MakeCkpDirReady(uiVrID, pstLocal))
            return Fail(uiRet, "MakeCkpDir");
        if (bNew)
            CFG_ClearVsCkpDir(uiLrID, uiVrID, 1, pstLocal);
    }
    CFG_MakeStartupFileDirReady(uiLrID, uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VsDelete(uint16_t usSessionId, const CMF_VS_CONTAINER *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsDelete");
    const uint32_t uiLrID = pstVs->uiLsId, uiVrID = pstVs->uiVsId;
    if (!uiVrID)
        return Fail(CFG_ERR_PARA_INVALID, "VsDelete");
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return CFG_OK;
    AbandonReset(uiVrID, pstLocal);
    EndSessions(uiVrID, pstLocal);
    EndRequests(*pstVrCb, pstLocal);
    LeaveOutOfSaves(uiVrID, pstLocal);
    CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, CFG_UNSAVED_END_SAVED, pstLocal);
    EndAlarmsOfVs(uiVrID, pstLocal);
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_NONE);
    CFG_VsDettachedDelete(pstVrCb, pstLocal);
    MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForDelVs(usSessionId, uiVrID, pstLocal);
    const uint32_t uiRet = CFG_DeleteVRCB(uiLrID, uiVrID, pstLocal);
    if (uiRet)
        CFG_DEBUG("VS_DESTORY_VS_CB_ERR \r\n      (LsID: %u, VsID: %u)", uiLrID, uiVrID);
    return uiRet;
}

void CFG_VsDettachedDelete(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstVrCb->uiLrID, uiVrID = pstVrCb->uiVrID;
    if (CFG_VsModeGet(uiLrID, uiVrID, pstLocal) != CFG_VS_MODE_DETACHED)
        return;
    if (pstLocal->stVs.uiDettachedVsNum)
        --pstLocal->stVs.uiDettachedVsNum;
    CFG_VsStartupFileUndoProtect(uiVrID, pstLocal);
    if (CFG_DeleteVsStartupKey(uiVrID, pstLocal))
        CFG_DEBUG("DELETE_VS_STARTUP_KEY_ERR \r\n      (LsID: %u, VsID: %u)", uiLrID, uiVrID);
    if (CFG_VsHomeDirTransStart(pstVrCb, CFG_VS_HOME_DELETE, pstLocal))
        CFG_DEBUG("START_VS_HOME_DIR_TRANS_ERR \r\n      (LsID: %u, VsID: %u)", uiLrID, uiVrID);
    CFG_VsInfoInRDBDelete(uiLrID, uiVrID, pstLocal);
    CFG_ClearVsCfgFileRecord(uiLrID, uiVrID, pstLocal);
    DropResultTable(*pstVrCb, pstLocal);
    for (auto *pfnDelete :
         {CFG_DeleteVsRollbackHandle, CFG_DeleteVsClearPartHandle, CFG_DeleteVsTestrunHandle, CFG_DeleteVsCkpCb})
        pfnDelete(uiVrID, pstLocal);
    CFG_ClearVsCkpDir(uiLrID, uiVrID, 0, pstLocal);
    DeleteCkpMngFolders(uiVrID, pstLocal);
    CFG_DeleteVsSaveCkpCb(uiVrID, pstLocal);
    CFG_ClearStartupFileDir(uiLrID, uiVrID, pstLocal);
    CFG_VsHomeDirDelete(pstVrCb, pstLocal);
}

uint32_t CFG_VsStart(const CMF_VS_REC *pstVs, uint32_t uiEvt, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsStart");
    const uint32_t uiLrID = pstVs->uiLsId, uiVrID = pstVs->uiVsId;
    const VsBlocks stVs = FindVs(uiLrID, uiVrID, pstLocal);
    if (!stVs.IsThere())
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsStart");
    CFG_VS_COMM_CB &stComm = *stVs.pstComm;
    if (stComm.uiVsState == CFG_VS_RUNNING || stComm.uiVsState == CFG_VS_RESTORING)
        return CFG_OK;
    // The active board has told the standby whether a startup file is being replayed. Only then does the virtual system
    // wait here, so that the standby can replay the file itself if it takes over.
    const bool bWaits = !IsActiveBoard(pstLocal) && DEP_VsResetModeGet(uiLrID, uiVrID) == CFG_VS_RESET_REPLACE;
    stComm.uiVsState = bWaits ? CFG_VS_RESTORING : CFG_VS_RUNNING;
    if (uint32_t uiRet = CFG_ConfigBaselineTimeGet(uiLrID, uiVrID, &stVs.pstCb->ConfigBaseLineTime, pstLocal))
        return Fail(uiRet, "ConfigBaseline");
    CMF_TimeStampSet(&stComm.stStart);
    stVs.pstCb->VsStartEvt = uiEvt;
    if (uiVrID)
        CFG_ClearStartupFileDir(uiLrID, uiVrID, pstLocal);
    Trace("CFG_VsStart", stVs, uiEvt, pstLocal);
    CFG_VsStartOnMainBorad(stVs.pstCb, uiEvt, pstLocal);
    if (stComm.uiVsState == CFG_VS_RESTORING || !IsActiveBoard(pstLocal) || stComm.uiVsMode != CFG_VS_MODE_DETACHED)
        return CFG_OK;
    return Announce(stVs, uiEvt, usSessionId, pstLocal);
}

uint32_t CFG_VsStop(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsStop");
    const uint32_t uiLrID = pstVs->uiLsId, uiVrID = pstVs->uiVsId;
    const VsBlocks stVs = FindVs(uiLrID, uiVrID, pstLocal);
    if (!stVs.pstCb)
        return CFG_OK;
    if (!uiVrID)
        return Fail(CFG_ERR_PARA_INVALID, "VsStop");
    if (ServingVs(uiLrID, uiVrID) == uiVrID)
        CFG_UndoUserLockByAction(uiLrID, uiVrID, CFG_SESSION_NONE, 1, pstLocal);
    if (!stVs.pstComm)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsStop");
    if (stVs.pstComm->uiVsState == CFG_VS_RESTORING)
        Note("VsOnRestore", CFG_ERR_VS_ON_RESTORE);
    if (stVs.pstComm->uiVsState == CFG_VS_NONE || stVs.pstComm->uiVsState == CFG_VS_STOPPED)
        return CFG_OK;
    if (CFG_IsUnsavedAlarmExist(uiVrID, pstLocal)) // a week without a save counts from the next start
        CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, CFG_UNSAVED_END_STARTUP_CHANGED, pstLocal);
    EndAlarmsOfVs(uiVrID, pstLocal);
    if (DEP_VsStateGet(uiLrID, uiVrID) == CFG_VS_RUNNING && CFG_AutoSaveEnabled(&stVs.pstCb->stAutoSave, pstLocal))
        CFG_DestroyAutoSaveCB(&stVs.pstCb->stAutoSave, pstLocal);
    stVs.pstComm->uiVsState = CFG_VS_STOPPED;
    uint32_t uiTraced = uiVrID;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiTraced, CFG_VS_RESET_STEP_STOP, 0);
    CMF_TimeStampSet(&stVs.pstComm->stStop);
    return CFG_OK;
}

uint32_t CFG_VsResume(const CMF_VS_REC *pstVs, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsResume");
    const uint32_t uiLrID = pstVs->uiLsId, uiVrID = pstVs->uiVsId;
    const VsBlocks stVs = FindVs(uiLrID, uiVrID, pstLocal);
    if (!stVs.IsThere())
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsResume");
    Trace("CFG_VsResume", stVs, stVs.pstCb->VsStartEvt, pstLocal);
    if (stVs.pstComm->uiVsState != CFG_VS_STOPPED)
        return CFG_OK;
    stVs.pstComm->uiVsState = CFG_VS_RUNNING;
    QEB_SYSTIME stGmt{};
    QEB_GMT_SystimeGet(&stGmt);
    QEB_Gmt2LocalTime(&stGmt, &stVs.pstCb->ConfigBaseLineTime);
    CMF_TimeStampSet(&stVs.pstComm->stStart);
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB &stAutoSave = stVs.pstCb->stAutoSave;
    CFG_AutoSaveStartTimerByCB(&stAutoSave, pstLocal);
    // The stop of the virtual system has ended its local backups together with the automatic saves.
    if (stAutoSave.stLocalBackup.IsEnable && CFG_AutoSaveEnabled(&stAutoSave, pstLocal))
        CFG_AutoBakLoc_StartBackupTimer(&stAutoSave.stLocalBackup, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VsCDBConstruct(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const VsBlocks stVs{pstVrCb, DEP_VsCommCBGet(pstVrCb->uiLrID, pstVrCb->uiVrID)};
    if (!stVs.pstComm) {
        CFG_DEBUG("CFG_VsCDBConstruct: no vs %u", pstVrCb->uiVrID);
        return CFG_OK;
    }
    uint32_t uiRdbId = CFG_DB_NONE;
    uint32_t uiRet = CFG_GetRDBID(pstVrCb->uiLrID, pstVrCb->uiVrID, &uiRdbId, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = OpenCandidate(stVs.pstComm->astCdb[0], uiRdbId, stVs);
    if (uiRet == CFG_OK && !pstVrCb->uiVrID)
        uiRet = OpenCandidate(stVs.pstComm->astCdb[1], uiRdbId, stVs);
    return uiRet;
}

uint32_t CFG_VsCDBDesturct(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(pstVrCb->uiLrID, pstVrCb->uiVrID);
    if (!pstComm) {
        CFG_DEBUG("CFG_VsCDBDesturct: no vs %u", pstVrCb->uiVrID);
        return CFG_OK;
    }
    uint32_t uiRdbId = CFG_DB_NONE, uiRet = CFG_OK;
    CFG_GetRDBID(0, 0, &uiRdbId, pstLocal);
    for (DEP_VS_CDB &stCdb : pstComm->astCdb)
        if (uint32_t uiClose = CloseCandidate(stCdb, uiRdbId))
            uiRet = uiClose;
    return uiRet;
}

const char *CFG_VsHostNameGet(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    return pstVrCb ? pstVrCb->szSysName : nullptr;
}

uint32_t CFG_GetVsIdByVsName(const char *szVsName, uint32_t *puiVsId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (pstComm && strcmp(pstComm->acVsName, szVsName) == 0) {
            *puiVsId = stVrCb.uiVrID;
            return CFG_OK;
        }
    }
    return CFG_ERR_RECORD_NOT_EXIST;
}
