/*
 * Starts a rollback on request and sends interim answers while it runs. CFG_ActionRollback
 * prepares the handle of the virtual system; CFG_ActionRollbackProc then checks for conflicts,
 * takes the exclusive lock, queues the request and lets CFG_RollbackProc choose the target from
 * the fields that were sent. The handle is shared by all these steps and by the timers, so a
 * request that meets a running rollback must not write to it. What was marked before the start is
 * taken back if no rollback has come of it.
 */
#include "checkpoint/rollback/rollback.h"

#include <algorithm>
#include <string_view>

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "ha/upgrade/upgrade.h"
#include "session/lock/lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

// One hour, both for a reset that waits for its turn and for the request of a rollback that runs.
constexpr uint32_t WAIT_MS = 3600000;
constexpr uint32_t BUSY_LOCKED_BY_SYSTEM = 49;
constexpr uint8_t FIELD_COMMIT_ID = 1, FIELD_NUM = 2, FIELD_LABEL = 3, FIELD_FILE = 4;

// Older applications end the record before its mode. Texts end inside their fields.
uint32_t ReadWish(const CMF_ATOM *pstAtom, CFG_ROLLBACK_REC &stRec)
{
    if (ReadRecord(pstAtom, stRec, offsetof(CFG_ROLLBACK_REC, uiMode)))
        return CFG_ERR_CONSTRUCTMSG_INVALID;
    // Must come before EndText, after which a name that is too long would look complete. Commit
    // identifiers and labels are not tested in this way.
    if (PLT_IsFieldModified(pstAtom, FIELD_FILE) && !memchr(stRec.szFile, 0, sizeof(stRec.szFile)))
        return Fail(CFG_ERR_FILENAME_INVALID, "RollbackFile"); // what has come of the name may be another file's
    EndText(stRec.szCommitId);
    EndText(stRec.szLabel);
    EndText(stRec.szFile);
    return CFG_OK;
}

// Chooses the event that the busy message names. The commit states are tested first, so a state
// that belongs to them gives CFG_BUSY_COMMIT whatever the later tests would say.
uint32_t BusyEventOf(uint16_t usState)
{
    constexpr uint32_t BUSY_OTHERWISE = 24;
    if (CFG_SsnStateIsOneOf(usState, CFG_SSN_STATES_COMMIT))
        return CFG_BUSY_COMMIT;
    if (usState == CFG_SESSION_STATE_COMMIT_TESTRUN)
        return CFG_BUSY_TESTRUN;
    return CFG_SsnStateIsOneOf(usState, CFG_SSN_STATES_ROLLBACK) ? static_cast<uint32_t>(CFG_BUSY_ROLLBACK_CKP)
                                                                 : BUSY_OTHERWISE;
}

// Who asks, and the rollback handle of that virtual system. After FindRequester has returned
// CFG_OK pstHandle is not null, and the functions below use it without a test.
struct Requester {
    uint16_t usSessionId;
    uint32_t uiLrID, uiVrID;
    CFG_ROLLBACK_HANDLE *pstHandle;
};

// Both CFG_ActionRollback and CFG_ActionRollbackProc call this, since the second gets only the
// message and not what the first has found.
uint32_t FindRequester(const DMS_MSG *pstReq, Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    stRequester = {.usSessionId = CMF_GetSessionID(pstReq)};
    if (uint32_t uiRet =
            DEP_SessionGetDomainIDBySessId(stRequester.usSessionId, &stRequester.uiLrID, &stRequester.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    stRequester.pstHandle = CFG_GetCurRollbackHandle(stRequester.uiVrID, pstLocal);
    return stRequester.pstHandle ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
}

// ---- Before the start: marks that a refusal takes back ------------------------------------------------

void MarkDowngrade(const Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetCkpSaveFlag(stRequester.usSessionId, 0);
    stRequester.pstHandle->usFlags |= CFG_ROLLBACK_DOWNGRADE;
    stRequester.pstHandle->Worksession = stRequester.usSessionId;
    // The holder of the user lock may be another session than the requester, and it is the holder
    // that gets the flag. Without a holder only the handle is marked.
    const uint16_t usHolder = CFG_GetUserLockSession(stRequester.uiLrID, stRequester.uiVrID, pstLocal);
    if (usHolder != CFG_SESSION_NONE)
        DEP_SetFeatureDowngradeFlag(usHolder, 1);
}

// Writes to the handle, so it must not run while another rollback uses it. After a failure half
// way, the caller undoes the marks with TakeBack.
uint32_t Prepare(const Requester &stRequester, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    // The session's state is kept now, before the rollback can change it.
    CFG_SetRestoreSessionState(stRequester.usSessionId, stRequester.uiVrID, pstLocal);
    if (CFG_IsFeatureDowngradeRollback(pstAtom, pstLocal))
        MarkDowngrade(stRequester, pstLocal);
    if (uint32_t uiRet = CFG_JudgeUserNameLockState(stRequester.usSessionId, pstLocal)) {
        CFG_InfoCodeParas_AddInfoCode(pstLocal, uiRet, 0);
        return Fail(uiRet, "JudgeUserName");
    }
    char szPath[256];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, CFG_ROLLBACK_RESULT_FILE, stRequester.uiVrID))
        return Fail(uiRet, "GetTargetCkpMng");
    // Without a result file in the management directory there has been no rollback whose result
    // could be reported.
    if (!KEL_VFS_IsFileExist(szPath)) {
        stRequester.pstHandle->uiLastResult = CFG_ROLLBACK_NEVER;
        CFG_DEBUG("The rollback-result file length is 0.");
    }
    // The user lock must not run out under the rollback; TakeBack starts the timer again if none
    // begins.
    CFG_StopUserLockTimer(stRequester.usSessionId, pstLocal);
    Note("CfgBegRollback", stRequester.usSessionId);
    return CFG_OK;
}

// Fits any point at which Prepare may have stopped: ClearDowngrade does nothing without its flag,
// and Worksession is reset only if it names this session.
void TakeBack(const Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    ClearDowngrade(*stRequester.pstHandle, pstLocal);
    if (stRequester.pstHandle->Worksession == stRequester.usSessionId)
        stRequester.pstHandle->Worksession = CFG_SESSION_NONE;
    CFG_ReStartUserLockTimer(stRequester.usSessionId, pstLocal);
}

// ---- The start -------------------------------------------------------------------------------------------

// The reset of a virtual system isn't refused: it runs when the session exclusive queue does.
uint32_t WaitForTurn(DMS_MSG *pstReq, const Requester &stRequester, CFG_LOCAL_DATA *pstLocal)
{
    // CFG_OK from here looks like a started rollback to CFG_ActionRollback, so no answer goes out
    // yet. The requester hears nothing until the queued request has had its turn.
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetSsnExcludeQueueID(stRequester.uiLrID, stRequester.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "SsnExcludeQueue");
    return Report(CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, WAIT_MS, 0, &pstContext), "InsertAppMsg");
}

// uiAnswer is what CFG_Lock said, and stays CFG_OK if the lock request could not even be built. By
// this the caller tells a lock that is held, for which a reset can wait, from an error, for which
// it can't.
uint32_t TakeLock(const Requester &stRequester, bool bReset, uint32_t &uiAnswer, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    uiAnswer = CFG_OK;
    if (uint32_t uiRet =
            CFG_SetLockEvent(stRequester.usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_ROLLBACK, &stReq, pstLocal))
        return Fail(uiRet, "SetLock");
    uiAnswer = CFG_Lock(stRequester.uiLrID, stRequester.uiVrID, &stReq, pstLocal);
    if (uiAnswer == CFG_OK)
        return CFG_OK;
    Fail(uiAnswer, "CFG_Lock");
    CFG_InfoCodeParas_AddInfoCode(pstLocal, uiAnswer, 0);
    // A reset is going to wait, so it gets no details about what stands in its way.
    if (bReset)
        return CFG_ERR_SYSTEM_BUSY;
    if (uiAnswer == CFG_INFO_BUILDRUN_PATCH)
        CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_LOCKED_BY_SYSTEM);
    else
        CFG_AddSysLockInfoCodeParas(stRequester.uiLrID, stRequester.uiVrID, pstLocal);
    return CFG_ERR_SYSTEM_BUSY;
}

// Some agents don't wait: they ask for the result later.
bool IsAnsweredFirst(uint16_t usSessionId, const CFG_LOCAL_DATA *pstLocal)
{
    // If the agent type can't be found out, the requester is treated as one that waits.
    uint16_t usAgentType = 0;
    return DEP_SessionGetAgentType(usSessionId, &usAgentType) == CFG_OK && usAgentType == CFG_AGENT_NETCONF &&
           IsRunByMachines(pstLocal->stPolicy);
}

uint32_t AnswerFirst(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, CFG_ROLLBACK_HANDLE &stHandle,
                     CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, &pstRsp))
        return uiRet;
    if (uint32_t uiRet = CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal))
        return Fail(uiRet, "SendAppcfg");
    // Set only once the answer has been sent. From then on TellRollbackProgress stays silent, and
    // Start sets no timer for interim answers.
    stHandle.usFlags |= CFG_ROLLBACK_ANSWERED;
    return CFG_OK;
}

uint32_t Start(const Requester &stRequester, DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_WAIT_MSG_BUF *pstContext,
               CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE &stHandle = *stRequester.pstHandle;
    // The context needs its transaction number before CFG_RollbackProc starts to work with it.
    uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &pstContext->uiTransNo);
    if (uiRet == CFG_OK)
        uiRet = CFG_RollbackProc(pstContext, pstAtom, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[ROLLBACK]rollback begin. Vrid = %u.", stRequester.uiVrID);
    if (uiRet)
        return uiRet;
    // Reached only when the rollback has begun; a refused target leaves the earlier value in the
    // handle.
    stHandle.uiStartConfigId = DEP_VsUserConfigIDGetByVsMode(stRequester.uiLrID, stRequester.uiVrID);
    // A requester that got its answer needs nothing more. For one that waits, the repeating timer
    // sends signs of life.
    return IsAnsweredFirst(stRequester.usSessionId, pstLocal)
               ? AnswerFirst(pstReq, pstAtom, stHandle, pstLocal)
               : CFG_RelTimerStartForRollback(&stHandle, pstContext, pstLocal);
}

} // namespace

uint32_t CFG_ActionRollback(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("[ROLLBACK]beging execute ROLLBACK...");
    Requester stRequester;
    if (uint32_t uiRet = FindRequester(pstReq, stRequester, pstLocal))
        return uiRet;
    // One that runs keeps its handle to itself: the check refuses this request, or lets it wait.
    const bool bOther = CFG_IsRollbacking(stRequester.uiVrID, pstLocal);
    // Prepare would overwrite the original session state and the flags that the running rollback
    // still needs.
    uint32_t uiRet = bOther ? CFG_OK : Prepare(stRequester, pstAtom, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_ActionRollbackProc(pstReq, pstAtom, pstLocal, ppstRsp);
    // Goes by whether a rollback runs now, not by uiRet: a reset that was put into the queue also
    // returns CFG_OK, but has not started, so its marks must go.
    if (!bOther && !CFG_IsRollbacking(stRequester.uiVrID, pstLocal))
        TakeBack(stRequester, pstLocal);
    if (uiRet)
        return Fail(uiRet, "ActionRollback");
    Note("CfgBegDiffReady", stRequester.usSessionId);
    CFG_DEBUG("[ROLLBACK]beging cfg diff ready...");
    DMS_MsgFree(*ppstRsp); // answered at the end
    *ppstRsp = nullptr;
    return CFG_OK;
}

// Check, lock, queue and start follow in this order. Up to the lock a refusal leaves nothing to
// undo; after it, every failure takes the way at the end of the function.
uint32_t CFG_ActionRollbackProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    Requester stRequester;
    if (uint32_t uiRet = FindRequester(pstReq, stRequester, pstLocal))
        return uiRet;
    const uint16_t usSessionId = stRequester.usSessionId;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // Looked up before the lock is taken, so that a failure here needs no unlocking.
    if (uint32_t uiRet = CFG_GetAppQueueID(stRequester.uiLrID, stRequester.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    const bool bReset = CFG_ActionIsRollback4ResetVs(pstAtom, pstLocal);
    uint32_t uiConflict = 0, uiLockAnswer = 0;
    if (uint32_t uiRet = CFG_ActionRollbacPreCheck(usSessionId, &uiConflict, pstLocal)) {
        CFG_InfoCodeParas_AddInfoCode(pstLocal, uiRet, 0);
        // Example: another rollback runs, so the check returns CFG_ERR_SYSTEM_BUSY with uiConflict
        // 1. A reset is queued for later, while a rollback to a label gets the refusal.
        return uiConflict && bReset ? WaitForTurn(pstReq, stRequester, pstLocal) : uiRet;
    }
    // Only a refusal by CFG_Lock itself lets a reset wait. If the lock request could not be built,
    // uiLockAnswer is CFG_OK and the reset fails like any other rollback.
    if (uint32_t uiRet = TakeLock(stRequester, bReset, uiLockAnswer, pstLocal))
        return uiLockAnswer && bReset ? WaitForTurn(pstReq, stRequester, pstLocal) : uiRet;

    stRequester.pstHandle->uiLastResult = CFG_ROLLBACK_RUNNING;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, WAIT_MS, 0, &pstContext);
    if (uiRet == CFG_OK)
        uiRet = Start(stRequester, pstReq, pstAtom, pstContext, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "rollback");
    DMS_MSG *pstNone = nullptr; // the caller answers
    // The rollback is ended while the lock still keeps others out; only then is the lock released.
    CFG_RollbackEnd(nullptr, stRequester.uiVrID, uiRet, pstLocal, &pstNone);
    CFG_UnLock(stRequester.uiLrID, stRequester.uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    // Null if the request did not get into the queue, and then there is nothing to remove.
    if (pstContext)
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

uint32_t RefuseWhileAtWork(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // If the state can't be read and this value stays, the session counts as at work and the
    // request is refused.
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(usSessionId, &usState, pstLocal);
    if (usState == CFG_SESSION_STATE_IDLE || usState == CFG_SESSION_STATE_READY)
        return CFG_OK;
    CFG_AddSysBusyInfoCodeParas(pstLocal, BusyEventOf(usState));
    return Fail(CFG_ERR_SYSTEM_BUSY, "SessionAtWork");
}

// Refuses a rollback that would meet other work. uiConflict tells whether waiting can help: it is
// 1 from the start and is set to 0 for a missing session and for an upgrade, so that a reset fails
// there instead of being queued. After CFG_OK it is 0 as well.
uint32_t CFG_ActionRollbacPreCheck(uint16_t usSessionId, uint32_t *puiConflict, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiConflict || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    *puiConflict = 1;
    // Counts as a conflict, so a reset waits until the DBMS component has its data.
    if (pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return Fail(CFG_ERR_RESERVEDD, "DbmsState");
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession) {
        *puiConflict = 0;
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    }
    if (IsHeldByUpgrade(usSessionId, pstLocal)) { // its edits would be refused one by one
        *puiConflict = 0;
        return Fail(CFG_ERR_SYSTEM_ON_ISSU, "OnIssu");
    }
    const uint32_t uiVrID = pstSession->uiVrId;
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    const bool bOrdinary = SessionKind(*pstSession) == 0;
    // A trial run stops ordinary sessions only; for the other kinds the remaining tests decide.
    if (pstTrial && pstTrial->enTestrunState == CFG_TESTRUN_RUNNING && bOrdinary) {
        CFG_DEBUG("Warning, Session %u is testrun !", usSessionId);
        return Fail(CFG_ERR_IS_TESTRUN, "Testrun");
    }
    if (CFG_IsRollbacking(uiVrID, pstLocal)) {
        // The message gets its parameters from the rollback that already runs, so the requester
        // can see what it waits for.
        CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
        CFG_DEBUG("Warning, Rollbacking !");
        return Fail(CFG_ERR_SYSTEM_BUSY, "Rollback");
    }
    if (uint32_t uiRet = RefuseWhileClearing(uiVrID, pstLocal))
        return uiRet;
    if (uint32_t uiRet = RefuseWhileAtWork(usSessionId, pstLocal))
        return uiRet;
    uint32_t uiOtherVrID = 0;
    // The conflict may lie outside this virtual system: another one is changing the configuration
    // of the logical system. It is reported like a commit.
    if (CFG_IsOtherVsChangeLsConfig(uiVrID, &uiOtherVrID, pstLocal)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
        return Fail(CFG_ERR_SYSTEM_BUSY, "VsCfgConflict");
    }
    *puiConflict = 0;
    return CFG_OK;
}

// Decides whether a request may wait instead of being refused. A record that can't be read counts
// as no reset; CFG_RollbackProc reads it again and returns the error.
bool CFG_ActionIsRollback4ResetVs(CMF_ATOM *pstAtom, CFG_LOCAL_DATA *)
{
    CFG_ROLLBACK_REC stRec;
    return ReadWish(pstAtom, stRec) == CFG_OK && stRec.uiMode == CFG_ROLLBACK_RESET_FILE;
}

// Two things must come together: an install mode of "load_next" or "upgrade_current", and a
// configuration file with "feature_downgrade@" somewhere in its name. In any other mode the same
// file is an ordinary rollback. If mode or record can't be read, the answer is no.
bool CFG_IsFeatureDowngradeRollback(CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    char szMode[64] = "";
    CFG_ROLLBACK_REC stRec;
    if (DEP_GetInstallMode(szMode, sizeof(szMode)) || ReadWish(pstAtom, stRec))
        return false;
    const std::string_view mode = szMode, file = stRec.szFile;
    return (mode == "load_next" || mode == "upgrade_current") && CFG_IsCfgFile(stRec.szFile, pstLocal) &&
           file.find("feature_downgrade@") != file.npos;
}

uint32_t CFG_SetRestoreSessionState(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // A session that no longer exists gets a value of its own, so that it can't be mistaken for
    // one with a real state.
    pstHandle->usOrigSessionState = pstSession ? pstSession->usState : CFG_ROLLBACK_NO_STATE;
    CFG_DEBUG("[BEFORE_ROLLBACK]Set restore session(%u) state is %u", usSessionId, pstHandle->usOrigSessionState);
    return CFG_OK;
}

uint32_t CFG_RollbackProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstContext->uiVrId;
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstHandle || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    // Set before a target is chosen, so the functions called below find this value in the handle.
    pstHandle->uiRollbackType = CFG_ROLLBACK_CKP;
    CFG_ROLLBACK_REC stRec;
    if (uint32_t uiRet = ReadWish(pstAtom, stRec))
        return uiRet;
    // Targets are looked up in the checkpoint lists. If reading them failed earlier, it is tried
    // once more, and without them the rollback does not begin.
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return uiRet;

    // Without checkpoints there would be no way back from a file.
    const bool bNeedsBase = !pstCkpCb->pstBase && pstCkpCb->stNormalList.uiCount == 0 && !AreCheckpointsOff(pstLocal);
    // Remains the result of a request that names no target.
    uint32_t uiRet = CFG_ERR_CONSTRUCTMSG_INVALID;
    // The first field that fits wins: commit identifier, number, reset, label, file. A request
    // with both a number and a file goes back by the number, and the file is ignored.
    if (PLT_IsFieldModified(pstAtom, FIELD_COMMIT_ID)) {
        uiRet = CFG_RollbackByCommitLable(pstContext, stRec.szCommitId, pstCkpCb, pstLocal);
    } else if (PLT_IsFieldModified(pstAtom, FIELD_NUM)) {
        uiRet = CFG_RollbackByCommitNum(pstContext, stRec.uiNum, pstCkpCb, pstLocal);
    } else if (stRec.uiMode == CFG_ROLLBACK_RESET_FILE) {
        // Set before the call, because the file is loaded by the same function as in an ordinary
        // rollback to a file.
        pstHandle->bResetVs = 1;
        uiRet = CFG_RollbackByConfigFile(pstContext, stRec.szFile, CFG_ROLLBACK_RESET_FILE, pstLocal);
    } else if (PLT_IsFieldModified(pstAtom, FIELD_LABEL)) {
        uiRet = CFG_RollbackByUserLabel(pstContext, stRec.szLabel, pstLocal);
    } else if (PLT_IsFieldModified(pstAtom, FIELD_FILE)) {
        // With no base, an empty normal list and checkpoints switched on, the present state is
        // saved as the base first, and the file name goes along for the rollback after it. A reset
        // does not take this way.
        uiRet = bNeedsBase ? CFG_SaveBaseCkpOnRollback(pstContext, stRec.szFile, pstLocal)
                           : CFG_RollbackByConfigFile(pstContext, stRec.szFile, CFG_ROLLBACK_CFG_FILE, pstLocal);
    }
    if (uiRet)
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
    return uiRet;
}

// ---- While it runs ---------------------------------------------------------------------------------------

uint32_t CFG_RelTimerStartForRollback(CFG_ROLLBACK_HANDLE *pstHandle, CFG_WAIT_MSG_BUF *pstContext,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // Repeats until it is stopped. Each time CFG_ActRollbackTimeOut tells the waiting requester
    // that the rollback goes on.
    return StartRollbackTimer(pstHandle->astTimer[CFG_ROLLBACK_TIMER_ACTION], CFG_TIMER_ROLLBACK_ACTION,
                              CFG_ROLLBACK_ACTION_MS, pstContext, pstLocal, CFG_TIMER_LOOP);
}

// The timer's owner is the context of the queued request, whose message serves as the pattern for
// each interim answer. So the context must outlive the timer.
uint32_t CFG_ActRollbackTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstContext = pstPara ? TimerOwner<CFG_WAIT_MSG_BUF>(pstPara) : nullptr;
    if (!pstContext)
        return Fail(CFG_ERR_PARA_INVALID, "pstContext");
    Note("ActRollTimeout", pstContext->usSessionId);
    return CFG_SendActMidRspForRollback(pstContext->pMsg, CFG_ROLLBACK_GOES_ON, pstLocal);
}

// Gives a timer of the rollback a new time, counted from now. Event and owner stay as
// StartRollbackTimer set them. The timer runs once afterwards, even if it was a repeating one
// before.
uint32_t CFG_AdjustRollbackTimeout(uint32_t uiVsId, uint32_t uiTimer, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    if (!pstHandle || uiTimer >= std::size(pstHandle->astTimer))
        return Fail(CFG_ERR_PARA_INVALID, "pstHandle");
    CFG_TIMER &stTimer = pstHandle->astTimer[uiTimer];
    // Must be stopped first, since the start writes a new handle over hTimer.
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    uint32_t uiRet =
        CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, CFG_TIMER_ONCE, pstLocal);
    return uiRet ? Fail(uiRet, "RelTimerStart") : CFG_OK;
}

// Event and owner are filled in before the start, because the timer is given this stPara and the
// timeout function finds its context through it. stTimer therefore has to stay in place while the
// timer runs.
uint32_t StartRollbackTimer(CFG_TIMER &stTimer, uint32_t uiEvt, uint32_t uiMs, CFG_WAIT_MSG_BUF *pstContext,
                            CFG_LOCAL_DATA *pstLocal, uint32_t uiMode)
{
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstContext);
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, uiMode, pstLocal);
}

void TellRollbackProgress(const CFG_ROLLBACK_HANDLE &stHandle, const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiProgress,
                          CFG_LOCAL_DATA *pstLocal)
{
    if (stHandle.usFlags & CFG_ROLLBACK_ANSWERED)
        return;
    // A lost progress message is only logged; the rollback itself does not depend on it.
    Report(CFG_SendActMidRspForRollback(pstContext->pMsg, uiProgress, pstLocal), "SendActMidRsp");
}

void ClearDowngrade(CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *)
{
    // Makes a second call harmless. With the flag set, every session that is served by the same
    // virtual system loses its mark, not just the one that MarkDowngrade found.
    if (!(stHandle.usFlags & CFG_ROLLBACK_DOWNGRADE))
        return;
    stHandle.usFlags &= ~CFG_ROLLBACK_DOWNGRADE;
    // The user lock may have another holder by now.
    for (CFG_SESSION_CB &stSession : Sessions())
        if (ServingVs(stSession.uiLrId, stSession.uiVrId) == ServingVs(stSession.uiLrId, stHandle.Vsid))
            stSession.uiFeatureDowngrade = 0;
}

// Sends an answer that leaves the request open, so that the final one can still follow.
// CFG_ROLLBACK_GOES_ON is sent without an information item; any other code is added as one.
uint32_t CFG_SendActMidRspForRollback(DMS_MSG *pstReq, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    Note("CfgRollMidRsp", uiInfoCode);
    CFG_DEBUG("[ROLLBACK] cfg send rollback act mid rsp , infocode %u", uiInfoCode);
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), CFG_MSGTRANS_TYPE_MID_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsgEx");
    // Owns the response from here on, so that it is freed if the item can't be added. The release
    // below hands it over to the sending function.
    Msg rsp(pstRsp);
    if (uiInfoCode != CFG_ROLLBACK_GOES_ON)
        if (uint32_t uiRet = CMF_AddInfoItem(pstRsp, uiInfoCode))
            return Fail(uiRet, "AddInfoItem");
    // A failed send is logged and CFG_OK is returned all the same, so an unreachable requester
    // does not disturb the rollback.
    Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), rsp.release(), pstLocal), "SendAppcfg");
    return CFG_OK;
}
