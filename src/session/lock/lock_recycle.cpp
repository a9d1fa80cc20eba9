/*
 * Handles the action that recycles the lock of a named session. CFG_ActionRecycleResource finds
 * the session's lock in the domains of pstLocal->stVrList, maps the lock's event to a kind, and
 * runs that kind's check. If the work behind the lock still goes on, the lock stays and the kind's
 * own answer is sent, if it has one; otherwise the lock is released and the outcome reported. The
 * kinds' functions are called through g_astCmfResourceRecycle, so CFG_RegisterRecycleLockFunction
 * has to run before the first action. CFG_RECYCLE_LOCK_INFO carries the found lock and the request
 * through all steps.
 */
#include "session/lock/lock_recycle.h"

#include "checkpoint/delete_checkpoint.h"
#include "commit/edit/wait_commit.h"
#include "commit/trial/testrun.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/state/local_data.h"
#include "ha/role/take_over_lock.h"
#include "restore/source/chain.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t FSM_STANDBY_START = 18; // the first state of a standby's table

// The kinds in the order of their numbers: name; whether the work behind the lock still goes on; the
// operator's answer when it does. Each row becomes the three exported functions of its kind.
// clang-format off
#define RECYCLE_KINDS(X) \
    X(Loccfgveri,                 Exists,              CFG_SendRestartActionRsp) \
    X(Get_Appdb,                  Exists,              CFG_SendRestartActionRsp) \
    X(Get_Request_Appdata,        Exists,              CFG_SendRestartActionRsp) \
    X(Vs_Restore,                 IsRestoring,         CFG_SendRestartActionRsp) \
    X(Vs_Save_Restoreckp,         Exists,              CFG_SendRestartActionRsp) \
    X(Device_First_Buildrun,      Always,              SayNothing) \
    X(Other_First_Buildrun,       Always,              SayNothing) \
    X(Master_Wait_First_Buildrun, IsStarting,          CFG_SendRestartActionRsp) \
    X(Batch_Bak,                  IsBackingUp,         CFG_SendRestartActionRsp) \
    X(Back_Commit,                IsWorking,           CFG_SendRestartActionRsp) \
    X(Pro_Pri,                    ExistsWhileStarting, CFG_SendRestartActionRsp) \
    X(Slave_Wait_First_Buildrun,  ExistsWhileStarting, CFG_SendRestartActionRsp) \
    X(Edit_Commit,                WaitsForCommit,      CFG_SendKillUserActionRsp) \
    X(Normal_Commit,              IsCommitting,        CFG_SendRestartActionRsp) \
    X(Config_Conflict,            Exists,              CFG_SendKillUserActionRsp) \
    X(Update,                     Exists,              CFG_SendKillUserActionRsp) \
    X(Save,                       IsSaving,            CFG_SendRestartActionRsp) \
    X(Rollback,                   IsWorking,           CFG_SendRestartActionRsp) \
    X(Clearpartcfg,               Exists,              CFG_SendRestartActionRsp) \
    X(Test_Run_Begin,             HasTestrun,          CFG_SendTestrunCommitActionRsp) \
    X(Testrun_Abort,              AbortsTestrun,       CFG_SendRestartActionRsp) \
    X(Testrun_Abnormal_Abort,     Exists,              CFG_SendTestrunCommitActionRsp) \
    X(Testrun_Abort_Trial,        Exists,              CFG_SendTestrunCommitActionRsp) \
    X(Del_Config_Data,            Exists,              CFG_SendRestartActionRsp) \
    X(Null_Label_Ckp_Commit,      Exists,              CFG_SendTestrunCommitActionRsp) \
    X(Download_Rollback,          Exists,              CFG_SendRestartActionRsp) \
    X(Script,                     Exists,              CFG_SendRestartActionRsp) \
    X(Netconf,                    Exists,              CFG_SendKillUserActionRsp) \
    X(INNER,                      Always,              CFG_SendRestartActionRsp) \
    X(MAX,                        Always,              CFG_SendRestartActionRsp)
// clang-format on

#define KIND_NAME(Kind, ...) KIND_##Kind,
// A row's position is its number: Loccfgveri is 0, Save is 16, MAX is 29. A row put in the middle
// renumbers all behind it.
enum Kind : uint32_t { RECYCLE_KINDS(KIND_NAME) KIND_NUM };
#undef KIND_NAME
// Catches a row added or removed without adjusting the size of the exported table, but not two
// rows that changed places.
static_assert(uint32_t{KIND_NUM} == CFG_RECYCLE_KIND_NUM);

using Info = CFG_RECYCLE_LOCK_INFO;

// Null when the session is gone, which the checks below mostly take as a sign that the work has
// ended.
const CFG_SESSION_CB *Session(const Info *pstInfo)
{
    return DEP_GetSessionCB(static_cast<uint16_t>(pstInfo->uiSessionId));
}

// --- Does the work behind a lock still go on? -----------------------------------------------------

bool Always(const Info *, CFG_LOCAL_DATA *)
{
    // Kinds with this check keep their lock: CFG_ReleaseAbnormalResource then never reaches their
    // releasing function.
    return true;
}
bool Exists(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    // For these kinds the session's existence is all the evidence there is; what the session is
    // doing is not looked at.
    return CFG_Session_If_Exist(pstInfo);
}
// The system is ready before the start's session has saved the checkpoint of what was restored.
bool IsStarting(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // Before the system is ready this holds even without a session. Afterwards it holds only for
    // the one session recorded in usDataReadySsnId, and only while that session exists.
    return !DEP_IsSystemReady() || (Session(pstInfo) && pstLocal->usDataReadySsnId == pstInfo->uiSessionId);
}
bool ExistsWhileStarting(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    // Stricter than IsStarting: a lost session or a ready system is each enough to have the lock
    // recycled.
    return Session(pstInfo) && !DEP_IsSystemReady();
}
bool IsRestoring(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    // A missing control block counts as not restoring, just like the state CFG_VS_RUNNING, so the
    // lock is released.
    const CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(pstInfo->uiLrID, pstInfo->uiVrID);
    return Session(pstInfo) && pstComm && pstComm->uiVsState != CFG_VS_RUNNING;
}
bool IsBackingUp(const Info *, CFG_LOCAL_DATA *pstLocal)
{
    // Judged by the batch state alone; the session plays no part.
    return pstLocal->stBackupCb.BatchState != CFG_BATCH_END;
}
bool IsWorking(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    // A session that has gone back to READY but still holds its lock is treated as finished.
    const CFG_SESSION_CB *pstSession = Session(pstInfo);
    return pstSession && pstSession->usState != CFG_SESSION_STATE_READY;
}
// The action that takes a labelled checkpoint locks like a commit, but leaves its session READY.
bool IsCommitting(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // Looks for a queued action of this session before asking for its state, because IsWorking
    // alone would call a READY session finished and release the lock under that action. If no
    // queue is found, the state decides.
    if (Session(pstInfo) && CFG_GetAppQueueID(pstInfo->uiLrID, pstInfo->uiVrID, pstLocal, &usQueueId) == CFG_OK)
        for (const CFG_WAIT_MSG_BUF &stAction : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
            if (stAction.usSessionId == pstInfo->uiSessionId && stAction.pfnDestroy == CFG_FreeCommitIdList)
                return true;
    return IsWorking(pstInfo, pstLocal);
}
bool WaitsForCommit(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    // The session may exist and even be busy: without an awaited commit the lock counts as left
    // behind.
    return Session(pstInfo) && IsCommitAwaited(static_cast<uint16_t>(pstInfo->uiSessionId));
}
bool IsSaving(const Info *pstInfo, CFG_LOCAL_DATA *)
{
    uint32_t uiSaving = 0;
    // The flag belongs to the domain, not to the session, so a save running there keeps the lock
    // as long as the session exists. If the flag cannot be read, the lock is released.
    return Session(pstInfo) && DEP_GetDoingSaveOpFlag(pstInfo->uiLrID, pstInfo->uiVrID, &uiSaving) == CFG_OK &&
           uiSaving;
}
uint32_t TestrunState(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = Session(pstInfo);
    // A lost session counts as IDLE, which makes both checks below false and lets the lock be
    // recycled. The domain comes from the session itself, not from pstInfo.
    return pstSession ? TrialStateOf(pstSession->uiVrId, pstLocal) : uint32_t{CFG_TESTRUN_IDLE};
}
bool HasTestrun(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    return TestrunState(pstInfo, pstLocal) != CFG_TESTRUN_IDLE;
}
bool AbortsTestrun(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // Narrower than HasTestrun: a trial that is merely running does not justify an abort's lock.
    return TestrunState(pstInfo, pstLocal) == CFG_TESTRUN_ABORTING;
}

// Sends exactly one answer whichever way the release goes, so the functions built on it must not
// send another.
void Recycle(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // What cannot be released now goes with a restart.
    if (CFG_Unlock_Resource(pstInfo, pstLocal))
        CFG_SendRestartActionRsp(pstInfo, pstLocal);
    else
        CFG_SendCompletedActionRsp(pstInfo, pstLocal);
}

// Kinds with this answer leave the requester without a message, since the action has already
// dropped its prepared response.
void SayNothing(Info *, CFG_LOCAL_DATA *) {}

// The request and its atom were stored in pstInfo when the lock was found, so both must stay valid
// until the answer has been sent.
void Answer(const Info *pstInfo, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SendActionRsp(pstInfo->pstMsg, pstInfo->pstAtom, uiInfoCode, pstLocal);
}

} // namespace

// --- The kinds ------------------------------------------------------------------------------------

#define RECYCLE_DEFINE(Kind, GoesOn, Tell)                                                                             \
    bool CFG_Check_Lock_##Kind##_If_OK(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)                                        \
    {                                                                                                                  \
        return GoesOn(pstInfo, pstLocal);                                                                              \
    }                                                                                                                  \
    void CFG_Lock_##Kind##_Is_Abnormal(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)                                        \
    {                                                                                                                  \
        Recycle(pstInfo, pstLocal);                                                                                    \
    }                                                                                                                  \
    void CFG_Lock_##Kind##_Is_OK(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)                                              \
    {                                                                                                                  \
        Tell(pstInfo, pstLocal);                                                                                       \
    }
extern "C" {
// The row for Save, for example, becomes CFG_Check_Lock_Save_If_OK, which calls IsSaving,
// CFG_Lock_Save_Is_Abnormal, which calls Recycle, and CFG_Lock_Save_Is_OK, which sends the restart
// answer.
RECYCLE_KINDS(RECYCLE_DEFINE)
}
#undef RECYCLE_DEFINE

// Empty until registration. A row whose functions are not all set makes
// CFG_ReleaseAbnormalResource do nothing for that kind.
CFG_RECYCLE_LOCK_FUNCS g_astCmfResourceRecycle[CFG_RECYCLE_KIND_NUM];

void CFG_RegisterRecycleLockFunction(void)
{
#define KIND_ROW(Kind, ...) {CFG_Check_Lock_##Kind##_If_OK, CFG_Lock_##Kind##_Is_Abnormal, CFG_Lock_##Kind##_Is_OK},
    // Built from the same list as the enum, so the index in this table equals the kind's number.
    static constexpr CFG_RECYCLE_LOCK_FUNCS KINDS[] = {RECYCLE_KINDS(KIND_ROW)};
#undef KIND_ROW
    for (uint32_t uiKind = 0; uiKind < std::size(KINDS); ++uiKind)
        CFG_RegisterRecycleResourceFunction(uiKind, &KINDS[uiKind]);
}

// The row is copied, so the caller's structure need not outlive the call. A later registration
// replaces an earlier one; a number out of range or a null pointer is ignored without a report.
void CFG_RegisterRecycleResourceFunction(uint32_t uiKind, const CFG_RECYCLE_LOCK_FUNCS *pstFuncs)
{
    if (uiKind < CFG_RECYCLE_KIND_NUM && pstFuncs)
        g_astCmfResourceRecycle[uiKind] = *pstFuncs;
}

// --- The kind of a lock, by its event -------------------------------------------------------------

const CFG_KEY_ROW<CFG_RECYCLE_KIND_FN *> g_astGetLockResIdTbl[23] = {
    {CFG_ERR_IS_LOCCFGVERI, CFG_Get_Loccfgveri_ResourceID},
    {CFG_ERR_IS_GET_APPCONFIGDATA, CFG_Get_Get_Appdb_ResourceID},
    {CFG_ERR_IS_REQUEST_APPDATA, CFG_Get_Request_Appdata_ResourceID},
    {CFG_ERR_IS_VS_RESTORE, CFG_Get_Vs_Restore_ResourceID},
    {CFG_ERR_IS_VS_SAVE_RESTORECKP, CFG_Get_Save_Restoreckp_ResourceID},
    {CFG_ERR_FIRST_BUILDRUN_LOCK, CFG_Get_Buildrun_Lock_ResourceID},
    {CFG_ERR_RESERVEDD, CFG_Get_First_Buildrun_ResourceID},
    {CFG_ERR_IS_BATCH_BAK_LOCK, CFG_Get_Batch_Bak_ResourceID},
    {CFG_ERR_PRO_PRI_LOCK, CFG_Get_Pri_Lock_ResourceID},
    {CFG_ERR_IS_COMMIT, CFG_Get_Commit_ResourceID},
    {CFG_ERR_IS_ROLLBACK, CFG_Get_Rollback_ResourceID},
    {CFG_ERR_CONFIG_CONFLICT, CFG_Get_Config_Conflict_ResourceID},
    {CFG_ERR_IS_UPDATE, CFG_Get_Update_ResourceID},
    {CFG_ERR_IS_SAVE, CFG_Get_Save_ResourceID},
    {CFG_ERR_IS_CLEARPARTCFG, CFG_Get_Clearpartcfg_ResourceID},
    {CFG_ERR_IS_TESTRUN, CFG_Get_Testrun_ResourceID},
    {CFG_ERR_IS_TESTRUN_ABORT, CFG_Get_Testrun_Abort_ResourceID},
    {CFG_LOCKEVT_DEL_CONFIG_DATA, CFG_Get_Del_Config_Data_ResourceID},
    {CFG_ERR_IS_LOCK_CONFIG, CFG_Get_Lock_Config_ResourceID},
    {CFG_ERR_IS_USER_LOCK, CFG_Get_User_Lock_ResourceID},
    {CFG_ERR_IS_INNER_CONFIG, CFG_Get_Lock_InnerConfig_ResourceID},
    {CFG_LOCKEVT_PROTOCOL, CFG_Get_Lock_InnerConfig_ResourceID},
    {CFG_LOCKEVT_DEVICE_COLLECT, CFG_Get_Lock_Device_Collection_ResourceID},
};

// For events whose kind does not depend on any state. The two names may differ, because the first
// follows the event's function and the second the row in RECYCLE_KINDS: Pri_Lock gives Pro_Pri.
#define KIND_IS(Name, Kind)                                                                                            \
    uint32_t CFG_Get_##Name##_ResourceID(Info *, CFG_LOCAL_DATA *)                                                     \
    {                                                                                                                  \
        return KIND_##Kind;                                                                                            \
    }
KIND_IS(Loccfgveri, Loccfgveri)
KIND_IS(Get_Appdb, Get_Appdb)
KIND_IS(Request_Appdata, Get_Request_Appdata)
KIND_IS(Vs_Restore, Vs_Restore)
KIND_IS(Save_Restoreckp, Vs_Save_Restoreckp)
KIND_IS(Batch_Bak, Batch_Bak)
KIND_IS(Pri_Lock, Pro_Pri)
KIND_IS(Config_Conflict, Config_Conflict)
KIND_IS(Update, Update)
KIND_IS(Save, Save)
KIND_IS(Clearpartcfg, Clearpartcfg)
KIND_IS(Testrun_Abort, Testrun_Abort)
KIND_IS(Del_Config_Data, Del_Config_Data)
KIND_IS(Lock_InnerConfig, INNER)
KIND_IS(Lock_Device_Collection, MAX)
#undef KIND_IS

uint32_t CFG_Get_Buildrun_Lock_ResourceID(Info *, CFG_LOCAL_DATA *pstLocal)
{
    // With the rows registered above both kinds behave alike, keeping the lock and sending
    // nothing; the choice shows in the logged kind number, 5 or 6.
    const uint32_t uiPolicy = pstLocal->CurrStartupPolicy;
    return uiPolicy == CFG_STARTUP_SMALLSYS_NORMAL || uiPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN
               ? KIND_Device_First_Buildrun
               : KIND_Other_First_Buildrun;
}

uint32_t CFG_Get_First_Buildrun_ResourceID(Info *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstCompFsm)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCompFsm");
    // The role decides which check applies. On the standby the lock is recycled as soon as its
    // session is gone; on the master it stays until the system is ready, whatever the session
    // does.
    return pstLocal->pstCompFsm->uiState == FSM_STANDBY_START ? KIND_Slave_Wait_First_Buildrun
                                                              : KIND_Master_Wait_First_Buildrun;
}

uint32_t CFG_Get_Commit_ResourceID(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // Asked first, so while the backup prompt has this value each commit lock counts as
    // Back_Commit, even that of an edit still waiting.
    if (pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS)
        return KIND_Back_Commit;
    // Edits arrive here as well, because CFG_GetLockResourceIDByLockEvt looks up their event as a
    // commit. Only those still awaiting the commit become Edit_Commit, whose check asks the same
    // question again.
    if (IsCommitAwaited(static_cast<uint16_t>(pstInfo->uiSessionId)))
        return KIND_Edit_Commit;
    // The two kinds left differ in check and answer: the first needs just an existing session, the
    // second a commit in progress.
    return CFG_Is_TestrunCkp_Commit(pstInfo, pstLocal) ? KIND_Null_Label_Ckp_Commit : KIND_Normal_Commit;
}

uint32_t CFG_Get_Rollback_ResourceID(Info *, CFG_LOCAL_DATA *pstLocal)
{
    // The same test as for a commit. Here both kinds share their check and their answer, so only
    // the number differs.
    return pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS ? KIND_Back_Commit : KIND_Rollback;
}

uint32_t CFG_Get_Testrun_ResourceID(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // A trial already aborting is kept as long as the session exists. With no trial or no session
    // the result is Test_Run_Begin, whose check then fails, and the lock is released.
    return AbortsTestrun(pstInfo, pstLocal) ? KIND_Testrun_Abort_Trial : KIND_Test_Run_Begin;
}

uint32_t CFG_Get_Lock_Config_ResourceID(Info *, CFG_LOCAL_DATA *pstLocal)
{
    // The same event stands for two jobs, told apart by the script lock: with no transaction
    // recorded it is Script, otherwise Download_Rollback.
    return pstLocal->stScriptLock.uiTransId == CFG_SSN_TRANS_NONE ? KIND_Script : KIND_Download_Rollback;
}

uint32_t CFG_Get_User_Lock_ResourceID(Info *, CFG_LOCAL_DATA *pstLocal)
{
    // Read the other way round from CFG_Get_Lock_Config_ResourceID: here a recorded transaction
    // means Script and its absence Netconf. The two functions cannot be merged.
    return pstLocal->stScriptLock.uiTransId == CFG_SSN_TRANS_NONE ? KIND_Netconf : KIND_Script;
}

bool CFG_Is_TestrunCkp_Commit(const Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEmpty = 0;
    // Needs all three: the query succeeded, it reported an empty depository, and the session's
    // domain has a trial. If one is missing the lock is treated as a normal commit's.
    return DEP_SessionIsNullDepository(static_cast<uint16_t>(pstInfo->uiSessionId), &uiEmpty) == CFG_OK && uiEmpty &&
           HasTestrun(pstInfo, pstLocal);
}

CFG_RECYCLE_KIND_FN *CFG_GetLockResourceIDByLockEvt(uint32_t uiLockEvt,
                                                    const CFG_KEY_ROW<CFG_RECYCLE_KIND_FN *> *pstTable)
{
    // An edit's lock waits for its commit.
    const uint32_t uiKey = uiLockEvt == CFG_LOCKEVT_EDIT_CONFIG ? CFG_ERR_IS_COMMIT : uiLockEvt;
    // The bound is the size of g_astGetLockResIdTbl, not of pstTable, so a table passed in must
    // have at least as many rows. The first matching row wins; a null table gives nullptr.
    for (size_t n = 0; pstTable && n < std::size(g_astGetLockResIdTbl); ++n)
        if (pstTable[n].uiKey == uiKey)
            return pstTable[n].pfn;
    return nullptr;
}

uint32_t CFG_GetLockResourceID(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RECYCLE_KIND_FN *pfnKind = CFG_GetLockResourceIDByLockEvt(pstInfo->uiLockEvt, g_astGetLockResIdTbl);
    // An event without a row yields CFG_RECYCLE_KIND_NUM, one past the last kind.
    // CFG_ReleaseAbnormalResource ignores that number, so such a lock is neither released nor
    // answered.
    return pfnKind ? pfnKind(pstInfo, pstLocal) : Fail(CFG_RECYCLE_KIND_NUM, "LockResourceID");
}

// --- The action -----------------------------------------------------------------------------------

uint32_t CFG_ActionRecycleResource(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Failures up to the length check return before *ppstRsp is touched, so the caller keeps
    // whatever response it had prepared.
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RecycleResource");
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    // Longer data is accepted; only the leading CFG_RECYCLE_REC is used.
    if (!pvRec || uiLen < sizeof(CFG_RECYCLE_REC))
        return Fail(CFG_ERR_PARA_NULLPTR, "GetRecData");
    // From here on every answer is sent by the kind itself.
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;

    CFG_RECYCLE_REC stRec;
    // Copied out so that the fields can be read whatever the alignment of the atom's data.
    memcpy(&stRec, pvRec, sizeof(stRec));
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CFG_ActionRecycleResource begin: session ID = %u sessionType = %u",
             stRec.uiSessionId, stRec.ucSessionType);
    Info stInfo{};
    // No lock found is a regular outcome: it is answered, and the action itself succeeds.
    if (!CFG_GetResourceLockInfo(pstReq, pstAtom, pvRec, &stInfo, pstLocal)) {
        CFG_SendSessionNotExistMsg(pstReq, pstAtom, static_cast<uint16_t>(stRec.uiSessionId), pstLocal);
        return CFG_OK;
    }
    const uint32_t uiKind = CFG_GetLockResourceID(&stInfo, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CFG_ActionRecycleResource: uiResourceID = %u.", uiKind);
    // The result is CFG_OK even if the release fails, because by then the operator has been told
    // through the kind's answer.
    CFG_ReleaseAbnormalResource(uiKind, &stInfo, pstLocal);
    return CFG_OK;
}

// Fills *pstInfo and returns true if the session holds a lock in some domain; otherwise *pstInfo
// stays as it was. Only one lock is reported even when several are held, so further ones need
// another action.
bool CFG_GetResourceLockInfo(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, const void *pvRecData, Info *pstInfo,
                             CFG_LOCAL_DATA *pstLocal)
{
    CFG_RECYCLE_REC stRec;
    memcpy(&stRec, pvRecData, sizeof(stRec));
    // Only the low 16 bits name the session, and they are what gets compared and stored.
    const uint16_t usSessionId = static_cast<uint16_t>(stRec.uiSessionId);
    bool bFound = false;
    auto Found = [&](const CFG_VR_CTRL_CB &stVrCb, uint32_t uiLockEvt) {
        *pstInfo = {usSessionId, stVrCb.uiLrID, stVrCb.uiVrID, uiLockEvt, pstMsg, pstAtom};
        bFound = true;
    };
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // There is no early exit here, so a later match overwrites an earlier one: if the session
        // has locks in the lists of the first and the third domain, the third is reported, unless
        // a user lock ends the search sooner.
        for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(stVrCb.stCfgLock.stLockList))
            if (stNode.SessionID == usSessionId)
                Found(stVrCb, stNode.LockEvt);
        // The user lock is kept outside the list and is checked after it, so it replaces a list
        // match and ends the search. Without the test for CFG_SESSION_NONE, a request with that
        // number would match a domain whose field holds the same value.
        if (usSessionId != CFG_SESSION_NONE && stVrCb.stCfgLock.usLockRDBSsnID == usSessionId) {
            Found(stVrCb, CFG_ERR_IS_USER_LOCK);
            break;
        }
    }
    return bFound;
}

void CFG_ReleaseAbnormalResource(uint32_t uiKind, Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // This is where the number for an unknown event ends, as well as any other value outside the
    // table.
    if (uiKind >= CFG_RECYCLE_KIND_NUM)
        return;
    const CFG_RECYCLE_LOCK_FUNCS &stFuncs = g_astCmfResourceRecycle[uiKind];
    // All three are needed before the check runs, since its result selects which of the other two
    // is called. Exactly one of them follows, never both.
    if (!stFuncs.pfnIfOK || !stFuncs.pfnIsAbnormal || !stFuncs.pfnIsOK)
        return;
    (stFuncs.pfnIfOK(pstInfo, pstLocal) ? stFuncs.pfnIsOK : stFuncs.pfnIsAbnormal)(pstInfo, pstLocal);
}

bool CFG_Session_If_Exist(const Info *pstInfo)
{
    return Session(pstInfo) != nullptr;
}

// Releases what pstInfo describes and returns CFG_OK only if nothing is left to do. For a user
// lock that takes two steps, as the lock list and the user lock are undone separately.
uint32_t CFG_Unlock_Resource(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = static_cast<uint16_t>(pstInfo->uiSessionId);
    // A failure here ends the attempt, so a user lock is then still held and Recycle answers with
    // the advice to restart.
    if (uint32_t uiRet = CFG_UnLock(pstInfo->uiLrID, pstInfo->uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal))
        return Fail(uiRet, "CFG_UnLock");
    if (pstInfo->uiLockEvt != CFG_ERR_IS_USER_LOCK)
        return CFG_OK;
    uint32_t uiRet = CFG_UndoUserLock(pstInfo->uiLrID, pstInfo->uiVrID, usSessionId, 1, 0, pstLocal);
    // A user lock that turns out to be already undone is no failure: the wanted state is reached,
    // and the operator gets the completed answer.
    return uiRet && uiRet != CFG_ERR_IS_USER_UNLOCKED ? Fail(uiRet, "UndoUserLock") : CFG_OK;
}

// --- Answers --------------------------------------------------------------------------------------

void CFG_SendActionRsp(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    // The info code has to be built before the response, which takes it from pstLocal. If building
    // it fails, that is reported and the response is still sent.
    CFG_INFOCODE_PARAS stParas{};
    stParas.uiInfoCode = uiInfoCode;
    Report(CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal), "BuildInfoCode");
    DMS_MSG *pstRsp = CFG_CreateActionRspMsgTakeInfoCode(pstMsg, pstAtom, CFG_OK, pstLocal);
    // With no response message there is nothing to send, and since the function returns nothing,
    // its caller does not learn of it.
    if (!pstRsp)
        return;
    // The destination is read from the response itself, not from the request.
    Report(CFG_SendAppcfgiMsg(DMS_MsgRecvCidGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
}

// Covers both reasons for finding no lock, despite its name: a session that exists gets the answer
// that it holds none, a missing one the answer that it does not exist.
void CFG_SendSessionNotExistMsg(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SendActionRsp(pstMsg, pstAtom,
                      DEP_GetSessionCB(usSessionId) ? CFG_INFO_RECYCLE_NO_LOCK : CFG_INFO_RECYCLE_NO_SESSION, pstLocal);
}

// Sent in two situations: the work still goes on and the lock is left alone, or the release was
// tried and failed. The message is the same, so only the log tells them apart.
void CFG_SendRestartActionRsp(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    Answer(pstInfo, CFG_INFO_RECYCLE_RESTART, pstLocal);
}
void CFG_SendSwitchOverActionRsp(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    Answer(pstInfo, CFG_INFO_RECYCLE_SWITCHOVER, pstLocal);
}
// Advice only; neither the session nor its lock is touched here.
void CFG_SendKillUserActionRsp(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    Answer(pstInfo, CFG_INFO_RECYCLE_KILLUSER, pstLocal);
}
// Claims success, so it may be sent only after CFG_Unlock_Resource has returned CFG_OK, as Recycle
// does.
void CFG_SendCompletedActionRsp(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    Answer(pstInfo, CFG_INFO_RECYCLE_COMPLETED, pstLocal);
}
// Used by kinds tied to a trial. Testrun_Abort is the exception and sends the restart answer
// instead.
void CFG_SendTestrunCommitActionRsp(Info *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    Answer(pstInfo, CFG_INFO_RECYCLE_TESTRUN, pstLocal);
}
