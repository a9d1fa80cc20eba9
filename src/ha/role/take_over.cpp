/*
 * Turns a standby into the active board within one handler call. CFG_OnMsgHaMsgTypeIsPromptPrimary
 * checks role and state, then either refuses or lets BecomeMaster change the role and set up what
 * a standby lacks; only then is the framework told. After that it subscribes to the partners, runs
 * the component machine, forgets the partner states, takes the locks and resumes the old work, in
 * this order. A result that is dropped after Report does not stop the take-over, while one
 * returned by the handler ends it where it stands, with the role already changed if BecomeMaster
 * has run.
 */
#include "ha/role/take_over.h"

#include "backup/exception_policy.h"
#include "backup/standby/standby.h"
#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/change_log.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/management_file.h"
#include "commit/trial/testrun.h"
#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/extra_info.h"
#include "file/leftover.h"
#include "file/local_backup/backup_check.h"
#include "file/save/automatic_save.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/peer/connection.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "frame/time/time_range.h"
#include "ha/partner.h"
#include "ha/role/interrupted_session.h"
#include "ha/role/order.h"
#include "ha/role/take_over_lock.h"
#include "ha/upgrade/upgrade.h"
#include "ha/upgrade/upgrade_start.h"
#include "ha/verification/verification.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"
#include "platform/log/box.h"
#include "platform/model/point.h"
#include "restore/board_state.h"
#include "restore/dcn.h"
#include "session/config_init_all.h"
#include "session/end_session.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/held_file.h"

namespace
{

constexpr uint32_t ALARM_TICK_MS = 5000;

// A standby that is still being filled would become an active board with half a configuration.
bool IsAtRest(const CFG_LOCAL_DATA *pstLocal)
{
    switch (pstLocal->stBackupCb.BatchState) {
    case CFG_BATCH_TODO:
    case CFG_BATCH_VERIFY:
    case CFG_BATCH_START:
    case CFG_BATCH_SAVEBATCH:
        return false;
    default:
        // Both conditions count: CFG_BATCH_VERIFY is refused even in CFG_COMP_STATE_INIT, and a
        // batch state outside the four is refused in any other component state. A board under
        // upgrade arrives in CFG_COMP_STATE_ISSU_CONFIG_READY and passes only if the machine has
        // brought it to INIT before this check.
        return pstLocal->CompState == CFG_COMP_STATE_INIT;
    }
}

// The role stays standby, so a later request to take over can still succeed. The framework gets
// CFG_ERR_BASE in the answer; the return value tells only how the sending of that answer went.
uint32_t Refuse(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    MonitorOrder(pstMsg, CFG_ERR_BASE);
    CMF_SystemBoxSyncEnable();
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_BASE, "CFG prompt primary on batch not finish, slaveState=[%d] compState=[%d] ",
             pstLocal->stBackupCb.BatchState, pstLocal->CompState);
    return HAF_SendPromptPrimaryRsp(pstLocal->ThisCid, CFG_ERR_BASE);
}

// What only the active board has: reserved sessions, timers, checkpoints, connections.
void BecomeMaster(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_INVALID,
              pstLocal->stBackupCb.HaState, __FILE__, __func__, __LINE__);
    // From here on a second request to take over fails the role check in the handler and returns
    // CFG_ERR_COMPMSG_INVALID.
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    pstLocal->stBackupCb.HaState = CFG_HA_STATE_INVALID;
    pstLocal->PeerCompState = 0;
    // What was set up for the standby role is taken down before it is set up again under the new
    // role. If CFG_CoInit fails, the board still becomes active.
    CFG_CoUnInit(pstLocal);
    Report(CFG_CoInit(pstLocal->ThisPid, pstLocal->ThisCid, pstLocal), "CFG_CoInit");
    CFG_ReportDBMsVerifyAlarmClear(pstLocal);
    CFG_MsVerifyResultFree(pstLocal);
    CFG_ReportAllFileMsVerifyAlarmClear(pstLocal);

    CFG_InitVrCtrlInfoOnPromPrimary(pstLocal);
    CFG_DestroyAllBackupTrans(pstLocal);
    Report(CFG_RestoreSysResvSsn(pstLocal), "RestoreSysResvSsn");
    CFG_StartConfigChgTrapTimer(pstLocal);
    MonitorOrder(pstMsg);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_PROMPTED, CFG_OK);
    CFG_AutoSaveOnPromptPrimary(pstLocal);
    CFG_StartDBBackupCheckTimer(pstLocal);
    pstLocal->pstTrng = CFG_TrngInit(pstLocal);
    pstLocal->SynCfgIdConfigFlag = 1;

    // None of these three checkpoint steps can hold up the take-over: a failure is reported and
    // the next step runs all the same.
    Report(CFG_RestoreAllCkpCB(0, pstLocal), "RestoreCkpERR");
    Report(CFG_STUB_MoveBaseCkpFile(pstLocal), "MoveBase");
    Report(CFG_StartDelCrapCkpTimer(pstLocal), "StartDel");
    CFG_CycleCkp_OnPromptPrimary(pstLocal);
}

void ReloadDifferences(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    if (PLT_DmDoPointsWait()) // what is on the disk is not of what runs, and there was no room yet for that
        return;
    // Set 0 may still exist from the time as standby, so it is destroyed before it is built again
    // with the parameter from the policy.
    CMF_DBDiff_Destroy(0);
    Report(CMF_DBDiff_Init(0, pstLocal->stPolicy.ucDiffDbParameter, pstLocal), "DBDiffInit");
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    CMF_DiagLogBootEvent("DBDiff Init", "Load when prompt primary.base:%u,last:%u.", uiBase, uiLast);
}

// Stops at the first partner that fails: if the ECM subscription fails, DBMS and CLI are not
// tried. The handler then returns that error before the component machine runs.
uint32_t SubscribeToPartners(CFG_LOCAL_DATA *pstLocal)
{
    for (auto *pfnSubscribe : {CFG_SubscribeAdmStatus, CFG_SubscribeEcmStatus, CFG_SubscribeDbmsStatus})
        if (uint32_t uiRet = pfnSubscribe(pstLocal))
            return Fail(uiRet, "Subscribe");
    return Report(CFG_SubscribeCLIStatus(CFG_GetPartnerCompCliPid(pstLocal), pstLocal), "SubscribeCLI");
}

// Their next notices drive the state machine through its switch-over branch.
void ForgetPartnerStates(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->DbmsState = 0;
    pstLocal->AdmState = 0;
    pstLocal->CliState = 0;
    CFG_SetEcmState(0, 0, pstLocal);
}

void ResumeOldMastersWork(CFG_LOCAL_DATA *pstLocal)
{
    CFG_StartTimerForCfgInitAllAfterPromptPrimary(pstLocal);
    CFG_DeleteSsnOfAllAgentPromptPrimary(pstLocal);
    CFG_PAF_DelTempFile(pstLocal->uiLrID, 0, pstLocal);
    CFG_ActiveAlarmProcAfterPromptPrimary(pstLocal);
    CFG_ActiveAlarmTimeroutProc(ALARM_TICK_MS, 1, pstLocal);
    CFG_AfterPromptPrimary_HOOK(pstLocal);
    CFG_DbStateProcAfterPromptPrimary(pstLocal);
    CFG_InitIssuOnPromptPrimary(pstLocal);
    CFG_VsConfigRestoreOnPromPrimary(pstLocal);
    CFG_ReportNetconfConfirmedCommitOnPromptPrimary(pstLocal);
    CFG_ResetTestrunHandleOnPromptPrimary(pstLocal);
    CFG_RestartDcnProtect(pstLocal);

    if (uint32_t uiIssuState = DEP_GetIssuState())
        Note("PrIssuState", uiIssuState);
    DEP_SetAutoexecProcessStatus(0, 1);
    Dep_Set2NDRestoreNotify();
}

uint32_t RenewReserved(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // A ready session is only returned, while an idle one is deleted and created again under the
    // same number. In any other state the session is left as it is and counts as success.
    if (pstSession->usState == CFG_SESSION_STATE_READY) {
        ReturnReservedSession(usSessionId, pstLocal);
    } else if (pstSession->usState == CFG_SESSION_STATE_IDLE) {
        // Copied out first, because the session block must not be read once the session is
        // deleted, and the new session has to belong to the same domain.
        const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
        if (uint32_t uiRet = CFG_DeleteSysResvSession(usSessionId, pstLocal))
            return Fail(uiRet, "DeleteSys");
        if (uint32_t uiRet = CFG_CreateSysResvSession(usSessionId, uiLrID, uiVrID, CFG_EFFECT_1STAGE, pstLocal))
            return Fail(uiRet, "CreateSys");
    }
    return CFG_OK;
}

} // namespace

uint32_t CFG_OnMsgHaMsgTypeIsPromptPrimary(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return CFG_ERR_COMPMSG_INVALID;
    if (!pstLocal)
        return CFG_ERR_CONSTRUCTMSG_INVALID;
    // Set ahead of the role and state checks, so both marks stay set even when the take-over is
    // refused.
    pstLocal->stFile.uiCheckCfgPending = 1;
    pstLocal->stFile.uiCheckPafPending = 1;
    CFG_DEBUG("CFG component 0x%08x receive HA message for Prompt-Primary ... \r\n", pstLocal->ThisCid);
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY)
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstBackupCB");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_PROMPT, CFG_OK);
    // Kept in a variable because the machine run below may change CompState, and the numbering
    // step after the answer still has to know how the board came here.
    const bool bOfUpgrade = pstLocal->CompState == CFG_COMP_STATE_ISSU_CONFIG_READY;
    if (bOfUpgrade) {
        CFG_PromptPrimaryWithIssuStateAbnormal(pstLocal);
        CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY, pstMsg, pstLocal);
    }
    if (!IsAtRest(pstLocal))
        return Refuse(pstMsg, pstLocal);

    // Has to come before BecomeMaster, which destroys all backup transfers: events that have
    // arrived whole are applied while they are still held.
    FinishReceivedEvents(pstLocal);
    BecomeMaster(pstMsg, pstLocal);
    if (uint32_t uiRet = HAF_SendPromptPrimaryRsp(pstLocal->ThisCid, CFG_OK))
        return Fail(uiRet, "SendPrompt");
    // Its points go on from the numbers that a standby shares with the dead board; an upgraded one has none.
    if (bOfUpgrade && IsUpgrading(pstLocal))
        CFG_SetConfigIdOnISSU(pstLocal);
    // Points that lack a commit must not pass for whole again: only a new base mends them.
    if (SavesEachCommit(pstLocal->stPolicy) && !pstLocal->stBackup.stNoRoom.bHasMissed)
        ReloadDifferences(pstLocal);
    if (uint32_t uiRet = SubscribeToPartners(pstLocal))
        return uiRet;
    // The state is given outright, since IsAtRest has let only CFG_COMP_STATE_INIT through.
    CFG_RunCompFsm(CFG_COMP_STATE_INIT, CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY, pstMsg, pstLocal);
    // Done after the machine run, so that partner states set during it do not survive. The lock
    // timer then waits for new notices, because it compares these fields with
    // CFG_PARTNER_DATA_READY.
    ForgetPartnerStates(pstLocal);
    if (uint32_t uiClassId = LOC_GetScriptClassID())
        Report(CFG_ProcUpgradeMsg(uiClassId, pstLocal), "ProcUpdateERR");
    uint64_t ullStamp = 0;
    QEB_StartupTimeStampGet(&ullStamp);
    QEB_StartupTimeAdd(0, "CFG prompt primary", ullStamp);
    pstLocal->stBackupCb.bNewPrimary = 1;
    CFG_ProPktTrcHandleOnRealTime(pstLocal);

    // The locks come before ResumeOldMastersWork, which deletes sessions of agents and starts
    // timers. If locking fails, none of that work is begun.
    if (uint32_t uiRet = CFG_LockAfterPromptPrimary(pstMsg, pstLocal))
        return Fail(uiRet, "LockErrOnBePri");
    ResumeOldMastersWork(pstLocal);
    return CFG_OK;
}

// Marks ECM as having its data without waiting for a notice from it, and sets the switch flag for
// the caller. A null puiSwitch or pstLocal changes nothing and gives CFG_ERR_PARA_NULLPTR.
uint32_t CFG_Comp_PromptPrimaryNotifyOnInit(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiSwitch || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PromptPrimary");
    *puiSwitch = 1;
    CFG_SetEcmState(0, CFG_PARTNER_DATA_READY, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SetConfigIdOnISSU(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIRST = 1;
    // Each holder of the number is set in this function: memory, database description, saved files
    // and the virtual systems. With a number of 57 before, all of them are given 1; leaving one
    // out would make it disagree with the rest.
    pstLocal->uiConfigID = FIRST;
    pstLocal->uiSyncDiffConfigID = 0;
    // A standby and a saved file take the number from the database's description. Only the code tells this numbering from
    // the one before.
    Report(CFG_SetDBPrivInfo(pstLocal->uiLrID, 0, FIRST, CFG_RDB_GetMagicCode(), pstLocal), "SetDBPrivInfo");
    RenumberSavedFiles(FIRST, pstLocal);
    DEP_VsUserConfigIDSet2AllVs(pstLocal->uiLrID, FIRST);
    DEP_VsConfigIDSet2AllVs(pstLocal->uiLrID, FIRST);
    DEP_VsLastLsConfigIDSet2AllVs(pstLocal->uiLrID, FIRST);
    CFG_InitBaseConfigTime2AllVs(pstLocal);
    // Entries logged under the old numbering would no longer fit: a change noted at 57 would lie
    // ahead of a configuration that now stands at 1.
    return CFG_ClearConfigChangeLog(pstLocal);
}

uint32_t CFG_RestoreSysResvSsn(CFG_LOCAL_DATA *pstLocal)
{
    uint16_t *pusList = nullptr, usNum = 0;
    if (uint32_t uiRet = CFG_GetSysResvSsnListByOrder(&pusList, &usNum, pstLocal))
        return Fail(uiRet, "GetSysResv");
    // Owns the list, so the early return in the loop does not leak it.
    Block<uint16_t> owned(pusList);
    // The first session that fails ends the loop and the ones after it are not renewed. An empty
    // list gives CFG_OK.
    for (uint16_t usNo = 0; usNo < usNum; ++usNo)
        if (uint32_t uiRet = RenewReserved(pusList[usNo], pstLocal))
            return uiRet;
    return CFG_OK;
}
