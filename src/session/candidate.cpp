/*
 * Gives sessions their candidate databases, renews them and takes them away, and keeps them in
 * step with the running database. A session remembers the configuration number at which its
 * candidate began; when the system's number has moved on, the commit is in conflict, and the
 * candidate can be built afresh and the recorded edits replayed into it. A replay that breaks off
 * marks the session with UINT32_MAX, and later checks refuse it. The rest sets up and clears the
 * depository, decides whether a commit needs a checkpoint, and records for whom a temporary
 * session acts.
 */
#include "session/candidate.h"

#include <algorithm>

#include "checkpoint/control_block.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/edit/wait_commit.h"
#include "commit/obj/relation_step.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/model/result_table.h"
#include "query/action.h"
#include "restore/replay/buildrun.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

// A mask: one common bit with ucTransType is enough.
constexpr uint32_t TRANS_NO_CHECKPOINT = 0x17; // kinds of work whose commits never take one
// Cleared together when a session gets a new candidate; the session's other flags survive.
constexpr uint32_t FLAGS_OF_OLD_CANDIDATE = 0x840F;
// Created entries are cleared when the edits are given up, deleted ones when the commit has
// succeeded.
constexpr uint32_t VR_INDEX_CREATED = 0, VR_INDEX_DELETED = 2;

// A reserved session that serves as the component's own, or one that replays a startup file,
// writes the running database directly. Where every commit is saved at once all have candidates.
bool WorksWithoutCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The policy is asked first and overrides all that follows, the reserved session and the
    // device restore included.
    if (SavesEachCommit(pstLocal->stPolicy))
        return false;
    // During CFG_COMP_STATE_DEVICE_RESTORE the answer is true for every session, whatever its
    // number.
    return CFG_IsBuildrunRestoreSessionOnLsStart(usSessionId, pstLocal) || usSessionId == 1 ||
           pstLocal->CompState == CFG_COMP_STATE_DEVICE_RESTORE;
}

// The replay of the session's edits broke off: what its candidate holds is no configuration
// that anybody asked for, and only a discard ends that. The last number before they begin again marks nothing.
bool IsHalfReplayed(const CFG_SESSION_CB &stSession, const CFG_LOCAL_DATA *pstLocal)
{
    // UINT32_MAX is the mark left by CFG_ReleaseConfigConflict. If the system's own number has
    // that value the two cannot be told apart, and the session is let through. Sessions without a
    // transaction and those that are not a user's are not held back either.
    return stSession.uiConfigID == UINT32_MAX && pstLocal->uiConfigID != UINT32_MAX &&
           stSession.usTransId != CFG_SSN_TRANS_NONE && CFG_IsUserSession(&stSession);
}

// The answer is set to conflict before anything can fail, so a caller that ignores the return code
// still sees 1. Otherwise it is 1 when the numbers differ and the session wants the check: a
// session at 0x10 in a system at 0x11 conflicts with CFG_SSNFLAG_CHECK_CONFIG_ID and does not
// without it.
uint32_t CheckConflict(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict,
                       CFG_SESSION_CB **ppstSession)
{
    *pucConflict = 1;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    *ppstSession = pstSession;
    CFG_DEBUG("CFG_CheckConfigConflict: usSessionID = %u, lrId = %u, vrId = %u, ConfigID = 0x%x\r\n", usSessionId,
              pstSession->uiLrId, pstSession->uiVrId, pstSession->uiConfigID);
    if (IsHalfReplayed(*pstSession, pstLocal))
        return Fail(CFG_ERR_CONFIG_CONFLICT, "HalfReplayed");
    *pucConflict =
        pstSession->uiConfigID != pstLocal->uiConfigID && (pstSession->uiSsnFlags & CFG_SSNFLAG_CHECK_CONFIG_ID);
    if (*pucConflict)
        CFG_DEBUG("This commit's configFlowID = 0x%x, current system configFlowID = 0x%x", pstSession->uiConfigID,
                  pstLocal->uiConfigID);
    return CFG_OK;
}

// Replays one object of the group; ActVr is the session's own domain again afterwards.
uint32_t ReplayObject(CFG_SESSION_CB *pstSession, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstSession->usSsnId;
    DEP_OBJ_CB stObj{};
    if (uint32_t uiRet = DEP_ObjCBGetThisObjRec(usSessionId, uiObjId, &stObj, pstLocal))
        return Fail(uiRet, "GetThisObjRec");
    CFG_DEBUG("The ObjRec uiFatherObjID = %u, uiThisObjID = %u, uiIsLeafage = %u\r\n", stObj.uiFatherObjId,
              stObj.uiThisObjId, stObj.uiIsLeafage);
    // Only a leaf with a stored block can be written again. Other objects count as done, so the
    // walk through the group goes on.
    if (stObj.uiIsLeafage != 1 || !stObj.pstBlock)
        return CFG_OK;
    CFG_DEBUG("[DEL-VR]CFG_ReleaseObjId. uiVrID == %d\r\n", stObj.uiVrId);
    // The object may belong to another virtual system than the session, so its own is made active
    // for the write.
    if (uint32_t uiRet = DEP_SessionSetActiveVrId(pstSession, stObj.uiVrId, pstLocal))
        return Fail(uiRet, "DepUpdateSession");
    uint32_t uiRet = WriteObjectAgain(pstSession, uiObjId, stObj.pstBlock, pstLocal);
    if (uiRet == CFG_ERR_MEMORY_HIGH)
        CFG_Eventlog_HighMemoryCausedConfigFail(pstLocal);
    // The error is kept and not returned yet, because the active virtual system has to be set back
    // first.
    if (uiRet)
        Fail(uiRet, "ConfigObj");
    CFG_FreeMimlibInfoItem(pstLocal);
    // The session's field and the depository's view are both set back, after a failed write too;
    // the next object would otherwise start from the wrong domain.
    pstSession->uiActVr = pstSession->uiVrId;
    uint32_t uiBackRet = DEP_SessionSetActiveVrIdBySessId(usSessionId, pstSession->uiVrId, pstLocal);
    if (uiBackRet)
        Fail(uiBackRet, "DepUpdateActive");
    // The failure of the write wins; that of the way back shows only when the write succeeded.
    return uiRet ? uiRet : uiBackRet;
}

uint32_t ReplayAll(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DEP_DebugPrintObjTbl(usSessionId);
    // The search starts from a number each time and not from the last record, so nothing depends
    // on that record once the replay has run. After object 3 it asks again from 4 on.
    for (const DEP_OBJ_CB *pstObj = DEP_ObjDepGetMinObjCBByCond(usSessionId, 0); pstObj;) {
        const uint32_t uiObjId = pstObj->uiThisObjId;
        // Only objects without a father start a replay, as CFG_ReleaseObjId walks the whole group
        // of the object. Starting from the children too would replay them twice.
        if (pstObj->uiFatherObjId == 0)
            if (uint32_t uiRet = CFG_ReleaseObjId(usSessionId, uiObjId, pstLocal))
                return Fail(uiRet, "ReleaseObjId");
        pstObj = DEP_ObjDepGetMinObjCBByCond(usSessionId, uiObjId + 1);
    }
    return CFG_OK;
}

uint32_t NewCandidateWithEdits(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNull = 0;
    if (uint32_t uiRet = DEP_SessionIsNullDepository(usSessionId, &uiNull))
        return Fail(uiRet, "IsNullDepository");
    // The old candidate's number is read before the rollback takes the candidate away; the book
    // table below is cleared by it.
    uint32_t uiOld = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    DEP_SessionGetDBID(usSessionId, &uiOld, &uiRdbId);
    if (uint32_t uiRet = CMF_RollbackCDB(usSessionId))
        return Fail(uiRet, "RollbackCDB");
    MIM_LIB_DeleteBookTblByCdbId(uiOld, pstLocal); // the new candidate takes the same numbers
    if (uint32_t uiRet = CFG_CreateCDB2Session(usSessionId, pstLocal))
        return Fail(uiRet, "CreateCDB");
    // The atom records go before the replay, which works from the object records. Those must
    // outlive this call.
    DEP_SessionClearAtomDep(usSessionId);
    // uiNull was asked at the start, before anything was cleared: a session without edits is done
    // with its empty candidate.
    return uiNull ? CFG_OK : ReplayAll(usSessionId, pstLocal);
}

bool IsDevelopClass(uint32_t uiClassId, const char *szOther, CFG_LOCAL_DATA *pstLocal)
{
    const bool bDevelop = CMF_IsDevelopClass(uiClassId, pstLocal);
    CFG_DEBUG("Class 0x%x Is %s.", uiClassId, bDevelop ? "Develop Class" : szOther);
    return bDevelop;
}

// Sessions for whose commits no checkpoint is ever due.
bool NeedsNoCheckpoint(const CFG_SESSION_CB &stSession, uint32_t uiForce, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsActiveBoard(pstLocal))
        return true;
    // uiForce lifts only these two switches. The board's role and the grounds below hold with it
    // as well.
    if (!uiForce && (CFG_GetVsSaveCkpSw(stSession.uiVrId, pstLocal) == 0 || AreCheckpointsOff(pstLocal)))
        return true;
    // A user's session in one-stage mode gets none while the policy is 0; a reserved session
    // passes this test in the same mode.
    if (!CFG_IsSysResvSession(&stSession) && stSession.usEMode == CFG_EFFECT_1STAGE &&
        pstLocal->stPolicy.ucCkpSavePolicy == 0)
        return true;
    // Replays of whole configurations, rollbacks and partial clears get none of their own.
    const uint32_t uiKind = SessionKind(stSession);
    return uiKind == CFG_SSN_KIND_BUILDRUN || uiKind == CFG_SSN_KIND_NET2RUN || stSession.uiRollbackMark ||
           stSession.uiClearPartMark;
}

uint32_t ClearVrIndexes(uint16_t usSessionId, uint32_t uiOpCode, CFG_LOCAL_DATA *pstLocal)
{
    // When the indexes cannot be cleared the list stays, and the caller decides what becomes of
    // it.
    if (uint32_t uiRet = CMF_ClearAllVrIndexByOpCode(usSessionId, uiOpCode, pstLocal))
        return Fail(uiRet, "ClearAllVr");
    DEP_ClearOperateVrList(usSessionId);
    return CFG_OK;
}

uint32_t FillDepository(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_POLICY_REC &stPolicy = pstLocal->stPolicy;
    // DEP_Init must have run. The settings go in before the tables are made. A failure leaves
    // everything as it stands, because CFG_CreateDepositoryDB destroys the whole depository then.
    if (uint32_t uiRet = DEP_AppDBTablePolicySet(stPolicy.ucFlags75))
        return Fail(uiRet, "AppDBTable");
    if (uint32_t uiRet = DEP_AppRspTimeOutSet(stPolicy.uiTime77, stPolicy.uiTime81))
        return Fail(uiRet, "AppRspTime");
    if (uint32_t uiRet = Dep_SetConfigPolicyBitFlag(stPolicy.uiFlags126))
        return Fail(uiRet, "Dep_SetConfigPolicyBitFlag");
    if (uint32_t uiRet = CFG_GetDepositoryDBID(puiDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    uint32_t uiRet = CFG_CreateTmpTblForDepDB(*puiDbId, pstLocal);
    CFG_DEBUG("CFG INFO: CFG_CreateTmpTblForDepDB return %u\n", uiRet);
    return uiRet ? Fail(uiRet, "CreateDepDB") : CFG_OK;
}

} // namespace

uint32_t CFG_CreateCDB2Session(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateCDB");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "DepGetSession");
    uint32_t uiRdbId = CFG_DB_NONE, uiCdbId = CFG_DB_NONE;
    // The running database is found by the session's logical and virtual system. If this or the
    // candidate fails, the session's fields have not been changed yet.
    if (uint32_t uiRet = CFG_GetRDBID(pstSession->uiLrId, pstSession->uiVrId, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    CFG_DEBUG("CFG_CreateCDB2Session: usSessionID = %u, lrId = %u, vrId = %u, ConfigID = 0x%x\r\n", usSessionId,
              pstSession->uiLrId, pstSession->uiVrId, pstLocal->uiConfigID);
    if (!WorksWithoutCandidate(usSessionId, pstLocal)) {
        // A candidate that can be borrowed is taken first, and a new one is begun only without it.
        uiCdbId = DEP_VsCDBBorrow(pstSession->uiLrId, pstSession->uiVrId, usSessionId);
        if (uiCdbId == CFG_DB_NONE)
            if (uint32_t uiRet = CMF_TPC_BeginCDB(uiRdbId, &uiCdbId))
                return Fail(uiRet, "BeginCDB");
    }
    // CFG_DB_NONE stays here for a session that works without a candidate.
    pstSession->uiCandidateConfigDataID = uiCdbId;
    pstSession->uiRunningConfigDataID = uiRdbId;
    // Taking the system's present number makes the session up to date: CheckConflict finds no
    // difference until the number moves again. It also overwrites the UINT32_MAX of a replay that
    // broke off.
    pstSession->uiConfigID = pstLocal->uiConfigID;
    pstSession->uiUsrCfgChg = 0;
    CFG_AllocTransID(pstSession, &pstSession->usTransId, pstLocal);
    pstSession->uiSsnFlags &= ~FLAGS_OF_OLD_CANDIDATE;
    CFG_DEBUG("CFG_CreateCDB2Session CdbID %u DBID %u SsnID %u TransID %u\r\n", uiCdbId, uiRdbId, usSessionId,
              pstSession->usTransId);
    return CFG_OK;
}

uint32_t CFG_DeleteCDBFromSession(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    return CMF_RollbackCDB(usSessionId);
}

uint32_t DropCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // A failed rollback does not stop the rest, since the session must not keep edits whose
    // candidate is being given up. The first error is the one returned.
    uint32_t uiRet = Report(CMF_RollbackSession(usSessionId), "RollbackSession");
    if (DEP_IsOperateVR(usSessionId)) {
        const uint32_t uiCleared = CFG_ClearOperVRListAndIndexForCreate(usSessionId, pstLocal);
        // CFG_ClearOperVRListAndIndexForCreate keeps the list when it fails, so it is cleared here
        // in either case.
        DEP_ClearOperateVrList(usSessionId);
        uiRet = uiRet ? uiRet : uiCleared;
    }
    const uint32_t uiForgotten = ForgetCommittedEdits(usSessionId, pstLocal);
    pstSession->uiSsnFlags &= ~(CFG_SSNFLAG_ONEPHASE | CFG_SSNFLAG_NOT_EMPTY);
    return uiRet ? uiRet : uiForgotten;
}

uint32_t RenewCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The edits are lost here, unlike in CFG_ReleaseConfigConflict, which replays them. If the
    // dropping reports an error no new candidate is made.
    const uint32_t uiDropped = DropCandidate(usSessionId, pstLocal);
    return uiDropped ? uiDropped : Report(CFG_CreateCDB2Session(usSessionId, pstLocal), "CreateCDB");
}

uint32_t ForgetCommittedEdits(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The recorded edits and the table of their results go together: CFG_SetSessionSaveCheckPoint
    // judges by that table first and would otherwise count old results.
    DEP_SessionClearDepositoryWithLock(usSessionId);
    return Report(CMF_ClearCfgRsltSeqTab(usSessionId, pstLocal), "ClearCfgRslt");
}

bool CommitsAtOnce(const CFG_SESSION_CB &stSession)
{
    // The mode belongs to the session, while the flag is cleared again by DropCandidate. Either is
    // enough.
    return stSession.usEMode == CFG_EFFECT_1STAGE || (stSession.uiSsnFlags & CFG_SSNFLAG_ONEPHASE);
}

uint32_t CFG_CreateDepositoryDB(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiDbId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateDepDB");
    // The number is held in a local variable, so the caller's is written on success only.
    uint32_t uiDbId = CFG_DB_NONE;
    uint32_t uiRet = DEP_Init(pstLocal);
    CFG_DEBUG("CFG INFO: CFG_DepInitDepository return %u\n", uiRet);
    if (uiRet == CFG_OK)
        uiRet = FillDepository(&uiDbId, pstLocal);
    if (uiRet) {
        // Runs also when DEP_Init itself has failed, to clear what it may have begun.
        DEP_Destroy();
        return uiRet;
    }
    *puiDbId = uiDbId;
    return CFG_OK;
}

uint32_t CFG_CreateTmpTblForDepDB(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    // The steps stop at the first failure, and the tables made so far stay; CFG_CreateDepositoryDB
    // then destroys the depository.
    uint32_t uiRet = CFG_CreateLocStatusTbl(uiDbId, pstLocal);
    CFG_DEBUG("CFG INFO: CFG_CreateLocStatusTbl return %u\n", uiRet);
    if (uiRet)
        return Fail(uiRet, "CreateLoc");
    if ((uiRet = CFG_CreateAppStatusTbl(uiDbId, pstLocal)))
        return Fail(uiRet, "CreateApp");
    if ((uiRet = MIM_LIB_CkpMng_CreateTbl(uiDbId, pstLocal)))
        return Fail(uiRet, "CreateCkpMng");
    if ((uiRet = DEP_SetSystemState(1)))
        return Fail(uiRet, "DepUpdate");
    if ((uiRet = MIM_CreateIndexRefreshTbl(uiDbId, pstLocal)))
        return Fail(uiRet, "CreateIndexRef");
    return CFG_OK;
}

uint32_t CFG_DeleteDepositoryDB(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        // The number is copied because the session itself is deleted at the end of this round.
        // Both timers are stopped before that, so that neither fires for a session that is gone,
        // and the candidate is rolled back while its session can still be found.
        const uint16_t usSessionId = stSession.usSsnId;
        CFG_StopWaitCommitTimer(usSessionId, pstLocal);
        DropUserLockTimer(usSessionId, pstLocal);
        CFG_DeleteCDBFromSession(usSessionId, pstLocal);
        DEP_DeleteSession(usSessionId);
    }
    DEP_Destroy();
    // The checkpoints are cleared through the library that the next call destroys, so this order
    // matters. Failures on the way are not returned.
    CFG_DeleteConfigPoint(pstLocal);
    MIM_LIB_Destroy(pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteConfigPoint(CFG_LOCAL_DATA *pstLocal)
{
    return Report(MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(CFG_SESSION_NONE, pstLocal), "ClearCkpInfo");
}

uint32_t CFG_CheckConfigConflict(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict)
{
    CFG_SESSION_CB *pstSession = nullptr;
    return CheckConflict(usSessionId, pstLocal, pucConflict, &pstSession);
}

uint32_t CFG_CheckConfigConflictCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict)
{
    CFG_SESSION_CB *pstSession = nullptr;
    // A replay that broke off comes back as an error, not merely as a conflict, so the leniency
    // below cannot reach it.
    if (uint32_t uiRet = CheckConflict(usSessionId, pstLocal, pucConflict, &pstSession))
        return uiRet;
    // People at a command line need not care who else commits, as long as it is something else.
    if (*pucConflict && pstSession->usAgentType == CFG_AGENT_CLI &&
        !MIM_CheckCurrentCDBConflict(usSessionId, pstLocal->uiConfigID, pstLocal)) {
        *pucConflict = 0;
        // The candidate's nodes are moved to the system's number, so the difference accepted now
        // is not met again there. The session's own uiConfigID is left as it was.
        MIM_UpdateCDBNodeConfigID(usSessionId, pstLocal->uiConfigID, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_UpdateOtherSessionConfilictFlag(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstCommitter = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstCommitter))
        return Fail(uiRet, "GetSession");
    const uint32_t uiVrID = pstCommitter->uiVrId;
    // Mode 1 means that the virtual system keeps a configuration of its own, apart from the common
    // one.
    const bool bDetached = CFG_VsModeGet(pstCommitter->uiLrId, uiVrID, pstLocal) == 1;
    const uint32_t uiFlag =
        CFG_IsSysResvSession(pstCommitter) ? CFG_SSNFLAG_CHANGED_BY_SYSTEM : CFG_SSNFLAG_CHANGED_BY_USER;
    for (CFG_SESSION_CB &stOther : Sessions()) {
        if (stOther.usSsnId == usSessionId)
            continue;
        const bool bOtherDetached = CFG_VsModeGet(stOther.uiLrId, stOther.uiVrId, pstLocal) == 1;
        // A detached session is affected by commits in virtual system 0 and in its own; the others
        // by commits of any that is not detached. A commit in detached system 5 thus marks only
        // sessions of 5, while one in 0 that is not detached marks all others.
        if (bOtherDetached ? uiVrID == 0 || uiVrID == stOther.uiVrId : !bDetached)
            stOther.uiSsnFlags |= uiFlag;
    }
    return CFG_OK;
}

uint32_t CFG_ReleaseConfigConflict(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // Such a session cannot be replayed a second time: its candidate has to be discarded first.
    if (IsHalfReplayed(*pstSession, pstLocal))
        return Fail(CFG_ERR_CONFIG_CONFLICT, "HalfReplayed");
    uint32_t uiRet = NewCandidateWithEdits(usSessionId, pstLocal);
    // Any failure leaves the mark, even one that comes after CFG_CreateCDB2Session has written the
    // current number. A half-filled candidate would otherwise pass for an up-to-date one.
    if (uiRet)
        pstSession->uiConfigID = UINT32_MAX;
    return uiRet;
}

uint32_t CFG_ReleaseObjId(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    DEP_OBJ_ITER *pstGroup = DEP_ObjCBGetThisObjIG(usSessionId, uiObjId, pstLocal);
    // An object without a group has nothing to replay and is no error.
    if (!pstGroup) {
        Note("GetThisObjIG", uiObjId);
        return CFG_OK;
    }
    // Number 0 ends the walk, so it cannot be an object's number. The first failure stops it, and
    // the objects written before stay in the candidate.
    for (uint32_t uiId = DEP_ObjIterFirst(pstGroup); uiId; uiId = DEP_ObjIterNext(pstGroup, uiId))
        if (uint32_t uiRet = ReplayObject(pstSession, uiId, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_SetSessionSaveCheckPoint(uint16_t usSessionId, uint32_t uiForce, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetSaveCkp");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (NeedsNoCheckpoint(*pstSession, uiForce, pstLocal)) {
        pstSession->uiSaveCkp = 0;
        return CFG_OK;
    }
    uint32_t uiRecNum = 0;
    if (uint32_t uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiRecNum, pstLocal))
        return Fail(uiRet, "GetRsltTblRecNum");
    // Recorded results say what has really changed, so they decide when there are some; without
    // them the session's atoms are judged. If only develop classes are touched, no checkpoint is
    // due.
    if (uiRecNum ? CFG_IsAllDevelopClassChanged(pstSession, pstLocal)
                 : CFG_IsAllDevelopClassAtomRec(pstSession, pstLocal)) {
        pstSession->uiSaveCkp = 0;
        return CFG_OK;
    }
    // A kind of work under the mask leaves uiSaveCkp as it was and does not clear it. With
    // ucTransType 0x08 the mask gives 0 and the field becomes 1; with 0x04 it gives 0x04 and
    // nothing is written.
    if ((pstSession->ucTransType & TRANS_NO_CHECKPOINT) == 0)
        pstSession->uiSaveCkp = 1;
    return CFG_OK;
}

bool CFG_IsAllDevelopClassChanged(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE, uiSelect = 0;
    uint16_t usTblId = 0;
    const char *szItem = nullptr;
    uint32_t uiRet = CFG_GetDepositoryDBID(&uiDbId, pstLocal);
    if (uiRet)
        szItem = "GetDepository";
    else if ((uiRet = MIM_LIB_GetRsltseqTblId(pstSession->uiVrId, uiDbId, &usTblId, pstLocal)))
        szItem = "GetRsltseq";
    else if ((uiRet = CMF_TPC_BeginSelect(CFG_DB_NONE, uiDbId, usTblId, nullptr, nullptr, &uiSelect)))
        szItem = "BeginSelect";
    // A failure answers false, which speaks for a checkpoint: one too many costs less than one
    // that is missing.
    if (szItem) {
        Fail(uiRet, szItem);
        return false;
    }
    // True to begin with, so a session that has no record in the table counts as having changed
    // develop classes only.
    bool bAll = true;
    MIM_RSLT_REC stRec{};
    while (bAll) {
        CMF_DB_RECBUF stBuf{};
        stBuf.usRecNum = 1;
        stBuf.uiBufLen = sizeof(stRec);
        stBuf.pucBuf = reinterpret_cast<uint8_t *>(&stRec);
        // The end of the table and a failed fetch look the same here: both leave the loop with the
        // answer reached so far.
        if (CMF_TPC_FetchSelectRec(CFG_DB_NONE, uiSelect, &stBuf) != CFG_OK)
            break;
        // The table is chosen by virtual system and holds other sessions' records too; those are
        // skipped. The first other class of this session ends the loop.
        if (stRec.usSsnId == pstSession->usSsnId)
            bAll = IsDevelopClass(stRec.uiCid, "Not Develop Class", pstLocal);
    }
    // Every way out of the loop passes here, so the selection is closed.
    CMF_TPC_EndSelect(CFG_DB_NONE, uiSelect);
    return bAll;
}

bool CFG_IsAllDevelopClassAtomRec(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    // Given as the previous number, this asks for the first atom.
    constexpr uint32_t START = UINT32_MAX;
    constexpr size_t CLASS_OFFSET = 4;
    for (const DEP_ATOM_CB *pstAtom = DEP_AtomDepGetNextAtomCB(pstSession->usSsnId, START); pstAtom;
         pstAtom = DEP_AtomDepGetNextAtomCB(pstSession->usSsnId, pstAtom->uiDimAtomId)) {
        uint32_t uiClassId = 0;
        // The class number lies 4 bytes into the data, which must therefore hold at least 8. It is
        // copied because nothing promises that the bytes are aligned for a uint32_t. A session
        // without atoms gives true.
        memcpy(&uiClassId, pstAtom->pData + CLASS_OFFSET, sizeof(uiClassId));
        if (!IsDevelopClass(uiClassId, "Not HideClass", pstLocal))
            return false;
    }
    return true;
}

uint32_t CFG_PrepareSessionRollback(CFG_ROLLBACK_HANDLE *pstHandle, uint32_t uiMark, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstHandle->TempSessionForCli);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    // The mark is set before the path is made and stays if that fails. While it is not 0,
    // NeedsNoCheckpoint keeps the rollback's own commit from taking a checkpoint.
    pstSession->uiRollbackMark = uiMark;
    if (pstHandle->uiRollbackType != CFG_ROLLBACK_CFG_FILE && pstHandle->uiRollbackType != CFG_ROLLBACK_RESET_FILE)
        return CFG_OK;
    // As large as the field in the handle, so the finished path fits when it is copied back.
    char szPath[sizeof(pstHandle->aucFileName)] = "";
    // Cutting back to the bare name keeps the directory from being put in front twice.
    const char *szName = CMF_GetFileNameFromPath(pstHandle->aucFileName); // the pass before has left a path
    if (uint32_t uiRet =
            CFG_MakeStartupFullPath(pstSession->uiLrId, pstSession->uiVrId, szName ? szName : "", szPath, pstLocal))
        return Fail(uiRet, "MakeStartupFullPath");
    CopyText(pstHandle->aucFileName, szPath);
    if (CFG_IfSkipBuildrunCheckAndQuickRestore(pstSession->uiLrId, pstSession->uiVrId, szPath, pstLocal)) {
        pstSession->uiSsnFlags |= CFG_SSNFLAG_QUICK_ROLLBACK;
        Note("Rollback_Quick", pstSession->usSsnId);
    }
    return CFG_OK;
}

bool CFG_IsCLiRollBackSession(uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstHandle) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetCurRollbackHandle");
        return false;
    }
    // CFG_SESSION_NONE is sorted out first: it would otherwise match a handle that has no session
    // yet.
    if (usSessionId == CFG_SESSION_NONE || pstHandle->TempSessionForCli != usSessionId)
        return false;
    Note("SameCliSsn", usSessionId);
    return true;
}

uint16_t ActingSession(uint16_t usSessionId)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // Goes back one step only, which is enough because CFG_RecordOrgSessionInfo records the first
    // session of a chain. An unknown session gives its own number.
    return pstSession && CFG_IsOrgSessionRecorded(pstSession) ? pstSession->usOrgSsnId : usSessionId;
}

uint32_t CFG_RecordOrgSessionInfo(uint16_t usTempSessionId, uint16_t usOrgSessionId, CFG_LOCAL_DATA *)
{
    if (usTempSessionId == CFG_SESSION_NONE || usOrgSessionId == CFG_SESSION_NONE)
        return CFG_OK;
    CFG_SESSION_CB *pstTemp = DEP_GetSessionCB(usTempSessionId);
    if (!pstTemp)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "tmpssnid");
    // If session 5 acts for 3 and now starts 7, ActingSession(5) gives 3, and 7 is recorded as
    // acting for 3 directly.
    const CFG_SESSION_CB *pstOrg = DEP_GetSessionCB(ActingSession(usOrgSessionId));
    // Without the original there is nothing to record; the temporary session keeps its fields and
    // goes on under its own name.
    if (!pstOrg)
        return CFG_OK;
    // The identity is copied field by field, so those values stay readable when the original
    // session has ended. ActingSession still returns its number then.
    pstTemp->usOrgSsnId = pstOrg->usSsnId;
    pstTemp->usOrgAgentType = pstOrg->usAgentType;
    pstTemp->uiOrgType = pstOrg->uiType;
    DEP_SessionGetUserNameNotEmpty(pstOrg, pstTemp->aucOrgUserName, sizeof(pstTemp->aucOrgUserName));
    std::copy_n(pstOrg->auiTerminal, std::size(pstOrg->auiTerminal), pstTemp->auiOrgTerminal);
    pstTemp->uiOrgUserGroupId = pstOrg->uiUserGroupId;
    pstTemp->uiOrgLocalUserId = pstOrg->uiLocalUserId;
    pstTemp->uiOrgUserLevel = pstOrg->uiUserLevel;
    pstTemp->uiOrgFileAuthorType = pstOrg->uiFileAuthorType;
    return CFG_OK;
}

uint32_t CFG_ClearOperVRListAndIndexOnSuccess(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return ClearVrIndexes(usSessionId, VR_INDEX_DELETED, pstLocal);
}

uint32_t CFG_ClearOperVRListAndIndexForCreate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return ClearVrIndexes(usSessionId, VR_INDEX_CREATED, pstLocal);
}

uint32_t CFG_ClearOperVRListAndIndexOnFail(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Only the standby board clears the entries here. Elsewhere they stay with their list, and
    // DropCandidate clears both without asking for the role.
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY)
        return CFG_OK;
    return ClearVrIndexes(usSessionId, VR_INDEX_CREATED, pstLocal);
}
