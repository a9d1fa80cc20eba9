/*
 * Turns the upgrade states that the upgrade service announces into local state, locks, timers and
 * files. CFG_ActionIssuStateNotify reads a record, Enter picks the function for its state, and the
 * standby is told afterwards. State, substate and configuration lock live in the local data and
 * are written here through SetState and SetConfigLock; questions such as IsHeldByUpgrade are
 * answered from them. A second exchange runs with the standby's ADM components:
 * CFG_SendIssuReady2Adm sends them word, and CFG_MsgIssuProc counts their answers.
 */
#include "ha/upgrade/upgrade.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <dlfcn.h>

#include <string>

#include "backup/tell_standby.h"
#include "checkpoint/automatic/automatic_schedule.h"
#include "debug/alarm/alarm_action.h"
#include "debug/log_id.h"
#include "debug/trace/mass_log.h"
#include "file/local_backup/local_backup.h"
#include "file/save/automatic_save.h"
#include "file/startup/choice.h"
#include "file/startup/integrity.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_table.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "platform/log/box.h"
#include "platform/log/mass_log.h"
#include "platform/system/board_service.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

constexpr size_t TEXT_SIZE = 512;

// State changes in this file go through here, so that DEP's copy keeps step with the local data.
// DEP learns the state but not the substate.
void SetState(uint32_t uiState, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiIssuState = uiState;
    pstLocal->uiIssuSubState = uiSubState;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "set State=%u, SubState=%u", uiState, uiSubState);
    DEP_SetIssuState(uiState);
}

void SetConfigLock(uint32_t uiLock, CFG_LOCAL_DATA *pstLocal)
{
    // The trace comes before the assignment because it shows the old value beside the new one.
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Issu config lock, cur lock =%u, new lock =%u", pstLocal->uiIssuCfgLock, uiLock);
    pstLocal->uiIssuCfgLock = uiLock;
}

// In quotation marks, cut where the line ends.
std::string Quoted(const char *szFormat, va_list args)
{
    // Two bytes less than TEXT_SIZE leave room for the quotation marks: at most 509 characters,
    // two marks and the terminator make 512.
    char szText[TEXT_SIZE - 2];
    vsnprintf(szText, sizeof(szText), szFormat, args);
    return std::string(1, '"') + szText + '"';
}

// Makes the next startup file and the next PAF of a domain its current ones. The first failure
// ends it, and what was set before stays set. szName serves twice: for the startup file, then for
// the PAF, whose calls take no domain.
uint32_t PromoteNextFiles(const CFG_VR_CTRL_CB &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    char szName[256] = "";
    CFG_DeleteStartupIntegrityFailAlarm(stDomain.uiVrID, 0, pstLocal);
    if (uint32_t uiRet = CFG_GetNextStartupFile(stDomain.uiLrID, stDomain.uiVrID, szName, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (uint32_t uiRet = CFG_SetCurrStartupFile(stDomain.uiLrID, stDomain.uiVrID, szName, pstLocal))
        return Fail(uiRet, "SetCurrStartup");
    if (uint32_t uiRet = CFG_GetNextStartupPaf(szName, pstLocal))
        return Fail(uiRet, "GetNextPaf");
    return Report(CFG_SetCurrStartupPaf(szName, pstLocal), "SetCurrPaf");
}

// Works on the change from the remembered state to the announced one, so pstLocal must still hold
// the old state on entry. A failure of one of the three running states is returned, and the caller
// then does not tell the standby.
uint32_t Enter(const CFG_ISSU_STATE_REC &stNew, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    switch (stNew.uiState) {
    case CFG_ISSU_NONE:
        // Only the step from 3 to 0 confirms the upgrade; from 5 to 0, after a rollback, no files
        // are promoted. The test must precede CFG_IssuInit, which overwrites the state. A failed
        // confirmation is logged and the upgrade still ends.
        if (pstLocal->uiIssuState == CFG_ISSU_WAIT_CONFIRM)
            if ((uiRet = CFG_IssuConfirming(pstMsg, stNew.uiSubState, pstLocal)))
                Fail(uiRet, "ISSU3to0");
        CFG_IssuInit(stNew.uiSubState, pstLocal);
        // The component has put off building its running configuration until the upgrade ends. The
        // delay timer is stopped first, so that this event ends the wait and not the timer.
        if (pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU) {
            CFG_StopBuildrunDelayTimer(pstLocal);
            CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_ISSU_FINISH, pstMsg, pstLocal);
        }
        return CFG_OK;
    case CFG_ISSU_UPGRADING:
        uiRet = CFG_IssuUpgrading(stNew.uiSubState, pstLocal);
        break;
    case CFG_ISSU_WAIT_CONFIRM:
        uiRet = CFG_IssuWaitConfirm(stNew.uiSubState, pstLocal);
        break;
    case CFG_ISSU_ROLLBACKING:
        uiRet = CFG_IssuRollbacking(stNew.uiSubState, pstLocal);
        break;
    // Other numbers, 4 among them, are accepted without effect: CFG_ISSU_CONFIRMING is passed
    // through on the way from 3 to 0 and is not entered by an announcement.
    default:
        return CFG_OK;
    }
    if (uiRet)
        return Fail(uiRet, "IssuState");
    // Reached in the three running states once they are in force. CFG_IssuInit calls the
    // OnPromptPrimary counterparts of both when the upgrade is over.
    CFG_AutoBakLoc_StopTimerOnIssu(pstLocal);
    CFG_CycleCkp_StopTimerOnIssu(pstLocal);
    return CFG_OK;
}

// A failed send is logged in three places but not returned, so the loop in CFG_SendIssuReady2Adm
// goes on to the next component.
void Notify(uint32_t uiAdmCid, DMS_MSG *pstCopy, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_MsgSend(uiAdmCid, pstCopy, pstLocal);
    if (uiRet)
        Fail(uiRet, "MsgSend");
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Send issu notify to slave adm 0x%x to init, ret=0x%x.", uiAdmCid, uiRet);
    CMF_FileLog(pstLocal->uiFileLogId, "Send issu-ready to slave adm(0x%x),ret:0x%x.", uiAdmCid, uiRet);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Send issu-ready to slave adm(0x%x).", uiAdmCid);
}

} // namespace

// ---- What the upgrade service announces

uint32_t CFG_ActionIssuStateNotify(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    CFG_ISSU_STATE_REC stNew;
    if (CMF_GetRecData(pstAtom, &pvRec, &uiLen) || !pvRec || uiLen < sizeof(stNew))
        return Fail(CFG_ERR_PARA_INVALID, "GetRecData");
    // Copied and not cast, since the record comes as untyped bytes with no promise of alignment. A
    // longer record passes the check above, and its first eight bytes count.
    memcpy(&stNew, pvRec, sizeof(stNew));
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Current State=%u, SubState=%u ", pstLocal->uiIssuState,
                             pstLocal->uiIssuSubState);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CFG receive an issu notify: State=%u, SubState=%u ", stNew.uiState,
                             stNew.uiSubState);
    CFG_DiagLogIssuState(stNew.uiState, stNew.uiSubState, pstLocal);
    if (uint32_t uiRet = Enter(stNew, pstReq, pstLocal))
        return uiRet;
    const uint32_t uiRet = TellStandby(CFG_BAKEVT_ISSU_STATE, nullptr, pstLocal);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CFG_ExecBackupNew in CFG_ActionIssuStateNotify, ret=%d", uiRet);
    return CFG_OK; // it is in force: a standby that is being filled hears of it at the end
}

uint32_t CFG_IssuUpgrading(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    // CFG_IsSlave4Appdb says no while this policy is 1, whatever the state; 0 lets the state
    // decide.
    if (uiSubState == CFG_ISSU_SUB_STANDBY_SERVES)
        DEP_SetWorkPolicy4GetAppdb(0);
    // The flag remembers which of the two substates came last: 3 sets it to 1, 8 to 0, and another
    // one, such as 6, leaves it as it was.
    if (uiSubState == CFG_ISSU_SUB_STANDBY_FIRST || uiSubState == CFG_ISSU_SUB_STANDBY_SERVES)
        pstLocal->uiIssuSubStateFlag = uiSubState == CFG_ISSU_SUB_STANDBY_FIRST;
    SetState(CFG_ISSU_UPGRADING, uiSubState, pstLocal);
    // Both hold until the end of the upgrade: CFG_IssuInit raises the flag again and opens the
    // lock.
    DEP_SetCanSaveConfigPointFlag(0, pstLocal);
    SetConfigLock(1, pstLocal);
    return CFG_OK;
}

uint32_t CFG_IssuWaitConfirm(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    // Only the state moves on; the lock and the save flag stay as CFG_IssuUpgrading has left them.
    SetState(CFG_ISSU_WAIT_CONFIRM, uiSubState, pstLocal);
    return CFG_OK;
}

// Runs within the step from 3 to 0, so state 4 lasts just until CFG_IssuInit sets 0. The first
// domain that fails ends the loop, and the standby then gets no word of the confirmation.
uint32_t CFG_IssuConfirming(DMS_MSG *, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    SetState(CFG_ISSU_CONFIRMING, uiSubState, pstLocal);
    CFG_DeleteDBRestoreAlarm(pstLocal);
    for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // A domain that is served by another one is passed over; files are promoted for those that
        // serve themselves.
        if (ServingVs(stDomain.uiLrID, stDomain.uiVrID) != stDomain.uiVrID)
            continue;
        if (uint32_t uiRet = PromoteNextFiles(stDomain, pstLocal))
            return uiRet;
    }
    return Report(TellStandby(CFG_BAKEVT_ISSU_CONFIRM, CFG_BakHandle(CFG_SESSION_NONE), pstLocal), "ExecBackupNew");
}

uint32_t CFG_IssuRollbacking(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t BOX_KIND = 18, BOX_STATE = 161;
    // The reset has to come first: it sets the state to 0 and opens the lock, and would undo the
    // two calls below if it followed them.
    CFG_InitIssu(pstLocal);
    SetState(CFG_ISSU_ROLLBACKING, uiSubState, pstLocal);
    SetConfigLock(1, pstLocal);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, BOX_KIND, CFG_ERR_BASE, "ISSU ROLLBACK");
    CMF_WriteDebugInfoToBox(CFG_ERR_BASE, BOX_STATE, nullptr);
    return CFG_OK;
}

// Ends an upgrade on a board that goes on working: what the upgrade had stopped is started again.
// Unlike CFG_InitIssu it leaves the translated database and uiIssuSubStateFlag alone. The
// announced substate is ignored, as state 0 goes with substate 0.
uint32_t CFG_IssuInit(uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    SetState(CFG_ISSU_NONE, 0, pstLocal);
    if (SavesEachCommit(pstLocal->stPolicy) && ChoiceOf(0, pstLocal) != Choice::CHOSEN)
        ReplaceStore(pstLocal); // the upgrade has left no points, and numbers anew
    // Raised before the standby is told about the flag, so that the word goes out with the new
    // value in force.
    DEP_SetCanSaveConfigPointFlag(1, pstLocal);
    TellStandby(CFG_BAKEVT_POINT_FLAG, nullptr, pstLocal);
    CFG_AutoSaveOnPromptPrimary(pstLocal);
    CFG_AutoBakLoc_OnPromptPrimary(pstLocal);
    CFG_CycleCkp_OnPromptPrimary(pstLocal);
    SetConfigLock(0, pstLocal);
    return CFG_OK;
}

// Forgets the upgrade altogether, the translated database included, but neither tells the standby
// nor starts a timer. CFG_IssuRollbacking uses it as its first step.
void CFG_InitIssu(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[ISSU] Init issu control information");
    SetState(CFG_ISSU_NONE, 0, pstLocal);
    pstLocal->uiIssuSubStateFlag = 0;
    CFG_CleanIssuTmpFile(pstLocal);
    SetConfigLock(0, pstLocal);
}

// ---- This board becomes active

void CFG_InitIssuOnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Prompt primary, Current State=%u, SubState=%u ", pstLocal->uiIssuState,
                             pstLocal->uiIssuSubState);
    // Without an upgrade everything is reset. During one, state and substate are kept, because the
    // new active board has to carry the upgrade on.
    if (!IsUpgrading(pstLocal))
        return CFG_InitIssu(pstLocal);
    CFG_AutoSaveOnStopPrimary(pstLocal); // nothing is saved by itself until the upgrade ends
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Prompt primary new, Current State=%u, SubState=%u ", pstLocal->uiIssuState,
                             pstLocal->uiIssuSubState);
    CFG_CleanIssuTmpFile(pstLocal);
    // With the lock open, IsHeldByUpgrade leaves it to the policy whether sessions may configure
    // during the rest of the upgrade.
    SetConfigLock(0, pstLocal);
}

void CFG_PromptPrimaryWithIssuStateAbnormal(CFG_LOCAL_DATA *pstLocal)
{
    // An old standby with state 0 has had no announcement that it could go by, so it takes state
    // 2, substate 8. Run ahead of CFG_InitIssuOnPromptPrimary, this leads that function into its
    // upgrade branch. Lock, work policy and uiIssuSubStateFlag are not touched, unlike in
    // CFG_IssuUpgrading.
    if (!pstLocal->ucOldStandby || pstLocal->uiIssuState != CFG_ISSU_NONE)
        return;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Prompt primary issu state stop, Current State=%u, SubState=%u ",
                             pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    SetState(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES, pstLocal);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Prompt primary issu state fix, Current State=%u, SubState=%u ",
                             pstLocal->uiIssuState, pstLocal->uiIssuSubState);
}

// ---- The standby's ADM components

DMS_MSG *CFG_MakeIssuReadyMsg(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t ONE_BLOCK_REQUEST = 0x00C00001, READY = CFG_BLOCK_ISSU_READY;
    uint32_t uiTransNo = 0;
    if (CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return nullptr;
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(READY));
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_ISSU;
    stHead.usSessionId = 0;
    stHead.uiSenderId = pstLocal->ThisCid;
    // Four bytes are written from usBlockNum on, two more than the field holds, so what follows it
    // in the header is set as well. On a little-endian machine the low half, 1, becomes the block
    // count.
    memcpy(&stHead.usBlockNum, &ONE_BLOCK_REQUEST, sizeof(ONE_BLOCK_REQUEST));
    stHead.usDataLen = sizeof(READY);
    // The body is just the block number, 128, widened to four bytes, which is also the usDataLen
    // above.
    memcpy(&stHead + 1, &READY, sizeof(READY));
    return pstMsg;
}

uint32_t CFG_SendIssuReady2Adm(CFG_LOCAL_DATA *pstLocal)
{
    // Cleared before anything can fail, so that the success of an earlier round does not pass for
    // this one.
    pstLocal->uiSlaveAdmIssuReady = 0;
    Msg msg(CFG_MakeIssuReadyMsg(pstLocal));
    if (!msg)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "MakeIssuReady");
    CFG_APP_STATUS_REC *pstAdm = nullptr;
    uint32_t uiNum = 0;
    const uint32_t uiListRet = CFG_GetAllSlaveAdmCid(&pstAdm, &uiNum, pstLocal);
    // The list gets its owner before the result is looked at, so that it is also released on the
    // early return.
    Block<CFG_APP_STATUS_REC> list(pstAdm);
    if (uiListRet || !uiNum)
        return Fail(CFG_ERR_INVALID_ID, "GetAllSlave");
    // No more components are told than there are CPU cores: of six on a board with four cores, the
    // first four.
    const uint32_t uiMost = std::min(uiNum, KEL_CpupCoreNumGet());
    for (uint32_t i = 0; i < uiMost; ++i) {
        DMS_MSG *pstCopy = CFG_CopyRelMsg(msg.get());
        if (!pstCopy)
            return Fail(CFG_ERR_MALLOC_FAILED, "CopyRelMsg");
        Notify(pstAdm[i].hCid, pstCopy, pstLocal);
    }
    // The count of answers starts afresh with each round; CFG_MsgIssuProc adds to it.
    pstLocal->stHa.stStandbyAdm = {0, 1, 0};
    return CFG_OK;
}

uint32_t CFG_MsgIssuProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    const uint32_t uiAdmCid = CFG_CommMsgSendIdGet(pstMsg);
    CFG_DEBUG("[ISSU] Receive an issu msg from 0x%x", uiAdmCid);
    // Only the final answer of a transaction counts; other phases are taken without effect.
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_TER_RSP)
        return CFG_OK;
    const uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    if (uiResult) {
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Receive slave adm init over rsp, retcode=%u.", uiResult);
    } else {
        PARALLEL_SELECTER &stAnswered = pstLocal->stHa.stStandbyAdm;
        SimpleParallelSelecter_AddOne(&stAnswered, uiAdmCid);
        // The answer that brings the count up to the expected number makes the standby ready. A
        // failed answer is logged and not counted, so it cannot complete the round.
        if (stAnswered.uiCount == stAnswered.uiExpected) {
            pstLocal->uiSlaveAdmIssuReady = 1;
            CFG_DBG_DiagIssuTraceLog(pstLocal, "Receive slave adm init over rsp, successfully.");
        }
    }
    CMF_FileLog(pstLocal->uiFileLogId, "Rc slave adm(0x%x) issu ready rsp,state:%u,ret:0x%x", uiAdmCid,
                pstLocal->uiIssuSubStateFlag, uiResult);
    CMF_Diag(pstLocal->ThisCid, uiResult, "Rc slave adm issu ready rsp,state:%u.", pstLocal->uiIssuSubStateFlag);
    return CFG_OK;
}

// ---- What an upgrade leaves, and whether one runs

uint32_t CFG_CleanIssuTmpFile(CFG_LOCAL_DATA *pstLocal)
{
    // Preset to delete, which stands if the policy lookup leaves the variable alone; its result is
    // not looked at.
    uint32_t uiDelete = 1;
    CFG_GetCfgPolicyByType(&uiDelete, CFG_POLICY_DELETE_ISSU_DB, pstLocal);
    if (!uiDelete)
        return CFG_OK;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CleanIssuTmpFile");
    return CFG_DeletePersistentStartupFile(pstLocal->uiLrID, 0, CFG_ISSU_DB_FILE, pstLocal);
}

bool IsUpgrading(const CFG_LOCAL_DATA *pstLocal)
{
    return IsUpgradeState(pstLocal->uiIssuState);
}

bool IsInUpgrade(const CFG_LOCAL_DATA *pstLocal)
{
    return IsUpgrading(pstLocal) || RPM_IsOnIssuStat();
}

bool IsHeldByUpgrade(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Outside an upgrade nobody is held, nor is an unknown or a system session. During one, policy
    // 0 holds the session whatever the lock; policy 1 with lock 1 holds it too, and policy 1 with
    // lock 0 lets it pass with a note.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!IsUpgrading(pstLocal) || !pstSession || CFG_IsSysResvSession(pstSession))
        return false;
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_CONFIG_ON_ISSU, pstLocal);
    if (!uiPolicy || pstLocal->uiIssuCfgLock)
        return true;
    Note("OsnIssuLock", usSessionId);
    return false;
}

bool IsStandbyUpgraded(const CFG_LOCAL_DATA *pstLocal)
{
    // Asks for the substate itself and not for uiIssuSubStateFlag: when 6 follows 3 the flag is
    // still 1, but the answer here is already no.
    return pstLocal->uiIssuState == CFG_ISSU_UPGRADING && pstLocal->uiIssuSubState == CFG_ISSU_SUB_STANDBY_FIRST;
}

bool KeepsOwnDatabaseInUpgrade()
{
    constexpr uint32_t NO_TRANSLATED_DATABASE = 2;
    // A single bit is tested: option 2 or 3 says yes, 1 or the default 0 says no.
    return PLT_SysNumber("rpm", "issu_option", 0) & NO_TRANSLATED_DATABASE;
}

// The upgrade service's library knows best; where there is none, the last notice counts.
bool CFG_IsOnIssuState(CFG_LOCAL_DATA *pstLocal)
{
    // This answer stands in three cases: the library does not load, it lacks the function, or the
    // function reports a failure.
    bool bOn = IsInUpgrade(pstLocal);
    void *hLib = dlopen("libupgstate.so", RTLD_NOW);
    if (!hLib)
        return bOn;
    using GetState = uint32_t (*)(uint32_t * puiState);
    if (auto pfnGetState = reinterpret_cast<GetState>(dlsym(hLib, "SSP_SU_GetIssuState"))) {
        uint32_t uiState = CFG_ISSU_NONE;
        const uint32_t uiRet = pfnGetState(&uiState);
        CMF_Diag(pstLocal->ThisCid, uiRet, "get issu state:%u.", uiState);
        if (uiRet == CFG_OK)
            bOn = IsUpgradeState(uiState);
    }
    // Closed only after the last call, since the function pointer leads into the library.
    dlclose(hLib);
    return bOn;
}

bool CFG_IsSlave4Appdb(CFG_LOCAL_DATA *pstLocal)
{
    return DEP_GetWorkPolicy4GetAppdb() != 1 &&
           SSP_IsOnISSUStateUpgradeSlavePlane(pstLocal->uiIssuState, pstLocal->uiIssuSubState);
}

// Has to run before the state is set, as it takes the old numbers from the local data and the new
// ones from its arguments.
void CFG_DiagLogIssuState(uint32_t uiState, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    char szText[TEXT_SIZE];
    snprintf(szText, sizeof(szText),
             "\"Issu state notification: the state changes from %u to %u, the substate changes from %u to %u\"",
             pstLocal->uiIssuState, uiState, pstLocal->uiIssuSubState, uiSubState);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "CMF-ISSU", 0, szText);
    CMF_FileLog(pstLocal->uiFileLogId, "%s", szText);
}

void CFG_DBG_DiagIssuTraceLog(CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    const std::string text = Quoted(szFormat, args);
    va_end(args);
    // The finished text is an argument and not the format, so a percent sign in it is not
    // interpreted a second time.
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "CMF-ISSU", 0, text.c_str());
}

void CFG_DBG_DiagIssuErrorLog(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    const std::string text = Quoted(szFormat, args);
    va_end(args);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, text.c_str());
}
