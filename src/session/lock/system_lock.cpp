/*
 * Decides whether a session may change the configuration while the system or a user name is
 * locked, and sets, clears, restores and reports these locks. The state of the system lock lies
 * behind the DEP_ calls, that of the name lock in the control block of each virtual system. Edits
 * and commits come through CFG_ConfigOnLockSystem, which asks first for a user's lock and then for
 * the system lock. Changes arrive as atoms, whose handlers write the state and put the result into
 * the response. The name lock is judged together with the action lock, and the query reports both
 * in one record.
 */
#include "session/lock/system_lock.h"

#include <algorithm>

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "query/answer.h"
#include "query/condition.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

// An edit that names this class passes CFG_JudgeSystemLockState before the lock is even read.
constexpr uint32_t CLASS_ALWAYS_OPEN = 0x0D784108;
constexpr uint32_t LOG_NAME_LOCK = 0x081510FF, LOG_NAME_UNLOCK = 0x08151100;
constexpr uint32_t INFO_LOCKED_BY_USER = 0x801F09, INFO_LOCKED_BY_USER_SNMP = 0x801F14;
constexpr uint32_t REASON_WHITE_LIST = 3; // some classes stay open for actions and queries
constexpr uint32_t WHITE_LIST_LOCKED = 0, WHITE_LIST_INFO = 6542;
constexpr uint32_t CHANNEL_REDUNDANCY = 16, CHANNEL_REMOTE = 9;
constexpr uint32_t PAF_REMOTE_PASSES = 0x08158002;
constexpr char REDUNDANCY_USER[] = "HRP";
constexpr uint8_t VS_FIELD = 1;

uint32_t RefusalOf(uint32_t uiReason)
{
    switch (uiReason) {
    case 1:
        return 0x801F07;
    case 2:
        return 0x801F06;
    case REASON_WHITE_LIST:
        return 0x801F9E;
    // A reason not listed here, such as 0 or 4, still refuses; it only has no code of its own.
    default:
        return CFG_INFO_NOT_ALLOWED;
    }
}

// Copies a text between fields that need not end with a zero; the copy does.
template <size_t N, size_t M> void CopyField(char (&szTo)[N], const char (&szFrom)[M])
{
    // From a field of 32 characters without a zero into one of 33, 32 are copied and one zero
    // follows; into one of 4, "admin" becomes "adm". The smaller bound keeps strnlen inside the
    // source and leaves room for the zero.
    const size_t ulLen = strnlen(szFrom, std::min(N - 1, M));
    memcpy(szTo, szFrom, ulLen);
    // Clears the whole rest, so that nothing of a longer, older text stays in a field that is used
    // again.
    memset(szTo + ulLen, 0, N - ulLen);
}

void LogNameLock(const CFG_USERNAME_LOCK &stLock, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsActiveBoard(pstLocal))
        return;
    char szTime[64] = "";
    // If this fails, the event is written all the same, with an empty text or whatever the call
    // left in it.
    Report(CFG_GetTimeStr(&stLock.stLockTime, szTime, pstLocal), "GetTimeStr");
    const CFG_REC_TIME stTime = RecordTimeOf(stLock.stLockTime);
    Report(SSP_EventLog(pstLocal->ThisCid, LOG_NAME_LOCK, "%s%d%s%_datetime%_VSID", stLock.szUserName, stLock.uiId,
                        szTime, &stTime, uiVrID),
           "SSP_EventLog");
}

} // namespace

// --- The whole system ---------------------------------------------------------------------------

const void *ClassOfEdit(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (pstMsg->ucMsgType != CFG_CFGI_EDIT_CONFIG || CFG_GetBlockMsg(pstMsg, 0, &pstBlock) || !pstBlock)
        return nullptr;
    // The class number is expected right behind the block head, and CFG_JudgeSystemLockState
    // copies four bytes from there, so a shorter block gives null. The pointer leads into the
    // message and is good only as long as that is.
    return pstBlock->usLen >= sizeof(uint32_t) ? pstBlock + 1 : nullptr;
}

uint32_t CFG_ConfigOnLockSystem(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OnLockSystem");
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    uint32_t uiLocked = 0;
    uint16_t usHolder = CFG_SESSION_NONE;
    if (uint32_t uiRet = DEP_UserLockSystemGet(&uiLocked, &usHolder))
        return Fail(uiRet, "UserLockSystem");
    // With session 12 as holder, 12 itself goes on and another user session is refused, by SNMP
    // with a separate code. Sessions that are not a user's, and a lock without a named holder,
    // also go on to the system lock.
    if (uiLocked && CFG_IsUserSession(pstSession) && usHolder != CFG_SESSION_NONE && usHolder != usSessionId)
        return pstSession->usAgentType == CFG_AGENT_SNMP ? INFO_LOCKED_BY_USER_SNMP : INFO_LOCKED_BY_USER;

    // A commit of edits that took the lock was asked when they were made.
    if (pstMsg->ucMsgType == CFG_CFGI_COMMIT)
        return CFG_IsEditConfigLock(usSessionId, pstLocal) ? CFG_OK
                                                           : CFG_JudgeSystemLockState(usSessionId, nullptr, pstLocal);
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (uint32_t uiRet = CFG_GetBlockMsg(pstMsg, 0, &pstBlock))
        return Fail(uiRet, "GetBlockMsg");
    // An edit without a block names nothing to change, so the system lock is not asked.
    if (!pstBlock)
        return CFG_OK;
    return CFG_JudgeSystemLockState(usSessionId, ClassOfEdit(pstMsg), pstLocal);
}

uint32_t CFG_EditConfigOnLockSystem(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The counterpart of the commit branch above: sessions whose edits take the lock are asked
    // here, at the edit, and later pass the system lock at the commit. The others pass here and
    // are asked at the commit. A missing message passes as well.
    const bool bAsk = pstMsg && CFG_IsEditConfigLock(CfgiHead(pstMsg)->usSessionId, pstLocal);
    return bAsk ? CFG_ConfigOnLockSystem(pstMsg, pstLocal) : CFG_OK;
}

uint32_t CFG_JudgeSystemLockState(uint16_t usSessionId, const void *pvClassBlock, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // Stays 0 without a block, as at a commit, so that only an edit can use the exception for the
    // open class.
    uint32_t uiClassId = 0;
    if (pvClassBlock)
        memcpy(&uiClassId, pvClassBlock, sizeof(uiClassId));
    if (uiClassId == CLASS_ALWAYS_OPEN || CFG_IsInnerConfigSessionTypeByID(usSessionId, pstLocal))
        return CFG_OK;
    uint32_t uiLocked = 0, uiSecond = 0, uiReason = 0;
    if (uint32_t uiRet = DEP_LockSystemGet(&uiLocked, &uiSecond))
        return Fail(uiRet, "LockSystemGet");
    if (uint32_t uiRet = DEP_LockSystemReasonGet(&uiReason))
        return Fail(uiRet, "LockSystemReason");
    // The system lock holds back user sessions only; the rest of the system goes on configuring.
    if (!uiLocked || !CFG_IsUserSession(pstSession))
        return CFG_OK;
    // The information for the user has to be built before the refusal is returned.
    if (uiReason == REASON_WHITE_LIST)
        MIM_ClassWhiteList_BuildEditInfoCode(MIM_ClassWhiteList_GetInstance(), pstLocal);
    return RefusalOf(uiReason);
}

uint32_t CFG_SetLockSystem(const CFG_LOCK_SYSTEM_REC *pstRec, uint32_t uiKeepWhiteList, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetLockSystem");
    // Remembered so that a failure to build the white list can put the former state back.
    uint32_t uiOldLocked = 0, uiOldReason = 0;
    DEP_LockSystemGet(&uiOldLocked, &uiOldReason);
    if (uint32_t uiRet = DEP_LockSystemSet(pstRec->uiLocked, pstRec->uiValue))
        return Fail(uiRet, "LockSystemSet");
    // A list that exists already is used again, so locking twice does not build it twice. One that
    // could not be completed is destroyed, because a later call would otherwise find it here and
    // take it for ready.
    if (pstRec->uiLocked && !MIM_ClassWhiteList_GetInstance()) {
        if (uint32_t uiRet = MIM_ClassWhiteList_MakeReadyByCond(WHITE_LIST_LOCKED, WHITE_LIST_INFO, pstLocal)) {
            MIM_ClassWhiteList_Destroy();
            DEP_LockSystemSet(uiOldLocked, uiOldReason);
            return Fail(uiRet, "MakeReadyByCond");
        }
    }
    // The list is needed only while the system is locked; a caller that wants it beyond that sets
    // uiKeepWhiteList.
    if (!pstRec->uiLocked && !uiKeepWhiteList)
        MIM_ClassWhiteList_Destroy();
    // Only the active board logs, and only once its data is ready; on the others the state is
    // changed silently.
    if (!IsActiveBoard(pstLocal) || pstLocal->CompState != CFG_COMP_STATE_DATA_READY)
        return CFG_OK;
    // One longer than the field, so that a reason that fills it completely still gets its zero.
    char szReason[sizeof(pstRec->szReason) + 1];
    CopyField(szReason, pstRec->szReason);
    uint32_t uiRet =
        SSP_EventLog(pstLocal->ThisCid, CFG_LOG_SYSTEM_LOCK, "%s%s", pstRec->uiLocked ? "lock" : "unlock", szReason);
    if (uiRet)
        Fail(uiRet, "SSP_EventLog");
    // The state has changed by now in either case. A failed log entry is passed over after locking
    // but returned after unlocking, so an error at this point does not mean that the system is
    // still locked.
    return pstRec->uiLocked ? CFG_OK : uiRet;
}

uint32_t CFG_OnAtomClassIsLockSystem(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                     uint16_t usAtomSeq)
{
    uint16_t usOpCode = 0;
    CFG_LOCK_SYSTEM_REC stRec;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec, offsetof(CFG_LOCK_SYSTEM_REC, uiRes)))
        return uiRet;
    uint32_t uiRet = CFG_OK;
    // Create and delete are accepted and answered with CFG_OK, but change nothing.
    if (usOpCode == CFG_ATOM_SET) {
        uiRet = CFG_SetLockSystem(&stRec, 0, pstLocal);
        if (uiRet)
            Fail(uiRet, "SetLockSystem");
    } else if (usOpCode != CFG_ATOM_CREATE && usOpCode != CFG_ATOM_DELETE) {
        uiRet = Fail(CFG_ERR_PARA_INVALID, "usOpCode");
    }
    // The result of the operation travels in the response; the return value tells only whether it
    // could be added there. An atom that cannot be read returns earlier and adds nothing.
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiRet, usAtomSeq);
}

// --- One user name ------------------------------------------------------------------------------

CFG_USERNAME_LOCK *CFG_GetUserNameLockCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Configured for each virtual system by its number, also where it shares its other locks.
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, pstLocal->uiVsMode ? uiVrID : 0, pstLocal);
    // Without virtual system mode the number is replaced by 0, so a request for 5 gets the lock of
    // 0. The result points into the control block, and callers change the lock through it.
    return pstVrCb ? &pstVrCb->stCfgLock.stUserNameLock : nullptr;
}

uint32_t CFG_JudgeUserNameLockState(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // A session with this flag passes before anything else is looked up, even where no rollback
    // handle exists.
    if (pstSession->uiSsnFlags & CFG_SSNFLAG_PASSES_NAME_LOCK)
        return CFG_OK;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal);
    if (!pstRollback)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurRollback");
    const uint32_t uiChannelKind = CFG_ChannelKind(pstSession->uiChannelID);
    // Starts at 0 and is asked only for the remote channel; a query that fails counts as no
    // permission.
    uint32_t uiRemotePasses = 0;
    // Any one of these is enough to pass whatever name is locked. The names are compared only for
    // sessions that meet none of them.
    if ((pstRollback->usFlags & 1) || pstRollback->TempSessionForCli != CFG_SESSION_NONE ||
        (pstSession->uiType & CFG_SSN_TYPE_RESERVED) || pstSession->uiType == CFG_SSN_KIND_BUILDRUN ||
        uiChannelKind == CHANNEL_REDUNDANCY ||
        (uiChannelKind == CHANNEL_REMOTE && DEP_GetPaf(PAF_REMOTE_PASSES, &uiRemotePasses) == CFG_OK && uiRemotePasses))
        return CFG_OK;
    uint32_t uiLegal = 0;
    if (uint32_t uiRet = CFG_IsLegalSession(pstSession, &uiLegal, pstLocal))
        return Fail(uiRet, "IsLegalSession");
    return uiLegal ? CFG_OK : CFG_INFO_USER_LOCKED_BY_NAME;
}

bool KeepsOut(const CFG_USERNAME_LOCK &stLock, const char *szUser)
{
    // A lock without a name keeps nobody out. With "admin" locked, "admin" passes and "oper" does
    // not; upper and lower case count as different.
    return stLock.isLock && *stLock.szUserName && strcmp(stLock.szUserName, szUser) != 0;
}

uint32_t CFG_IsLegalSession(const CFG_SESSION_CB *pstSession, uint32_t *puiLegal, CFG_LOCAL_DATA *pstLocal)
{
    // The return value tells whether the question could be answered, *puiLegal what the answer is.
    // Callers must look at both, since a barred session also returns CFG_OK.
    if (!pstSession || !puiLegal)
        return Fail(CFG_ERR_PARA_NULLPTR, "IsLegalSession");
    *puiLegal = 1;
    const CFG_LOCK_CB *pstLockCB = LockOf(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    const CFG_USERNAME_LOCK *pstName = CFG_GetUserNameLockCB(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    if (!pstLockCB || !pstName)
        return Fail(CFG_ERR_PARA_NULLPTR, "WhoLockRDB");
    // The name in the session need not end with a zero, and strcmp below needs one.
    char szName[sizeof(pstSession->aucUserName) + 1];
    CopyField(szName, pstSession->aucUserName);
    // The system's own user passes both locks, but only while the session bears the rollback mark.
    if (strcmp(szName, CFG_SYSTEM_USER) == 0 && pstSession->uiRollbackMark == 1)
        return CFG_OK;
    const CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    // The two locks add up: with "admin" in the name lock and "oper" in the action lock, "admin"
    // fails the second test and "oper" the first, so nobody gets in. Unlike KeepsOut, the action
    // lock does not ask whether its name is empty.
    if (KeepsOut(*pstName, szName) || (stAction.ucLocked == 1 && strcmp(stAction.szUserName, szName) != 0))
        *puiLegal = 0;
    return CFG_OK;
}

uint32_t CFG_ExecUserNameLock(uint32_t uiLrID, uint32_t uiVrID, const CFG_USERNAME_LOCK_REC *pstRec,
                              CFG_LOCAL_DATA *pstLocal)
{
    CFG_USERNAME_LOCK *pstLock = CFG_GetUserNameLockCB(uiLrID, uiVrID, pstLocal);
    if (!pstLock || !pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "NoUserNameCB");
    // The time of the lock is left alone, because the callers differ: a new lock gets the present
    // time, a restored one keeps a time it already has.
    pstLock->isLock = pstRec->isLock;
    pstLock->uiId = pstRec->uiId;
    CopyField(pstLock->szUserName, pstRec->szUserName);
    // The traces of the last unlocking go, so that the query does not show them beside the new
    // lock.
    pstLock->stUnlockTime = {};
    pstLock->szUnlockUserName[0] = '\0';
    return CFG_OK;
}

uint32_t CFG_ExecUndoUserNameLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_USERNAME_LOCK *pstLock = CFG_GetUserNameLockCB(uiLrID, uiVrID, pstLocal);
    // Where there is no control block there is no lock, so unlocking counts as done.
    if (!pstLock) {
        Note("NoUserNameCB", uiVrID);
        return CFG_OK;
    }
    // Cleared before the session is looked up: if that fails, the name and the times stay, but
    // KeepsOut already lets everybody in.
    pstLock->isLock = 0;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // Over this channel the fixed name is recorded as the one who unlocked, not the name in the
    // session.
    if (CFG_ChannelKind(pstSession->uiChannelID) == CHANNEL_REDUNDANCY)
        CopyText(pstLock->szUnlockUserName, REDUNDANCY_USER);
    else
        CopyField(pstLock->szUnlockUserName, pstSession->aucUserName);
    pstLock->szUserName[0] = '\0';
    pstLock->stLockTime = {};
    // Must come before the event below, which carries this time.
    CMF_GetCurrentTime(&pstLock->stUnlockTime);
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    char szTime[64] = "";
    if (uint32_t uiRet = CFG_GetTimeStr(&pstLock->stUnlockTime, szTime, pstLocal))
        return Fail(uiRet, "GetTimeStr");
    const CFG_REC_TIME stTime = RecordTimeOf(pstLock->stUnlockTime);
    Report(SSP_EventLog(pstLocal->ThisCid, LOG_NAME_UNLOCK, "%s%s%_datetime%_VSID", pstLock->szUnlockUserName, szTime,
                        &stTime, uiVrID),
           "SSP_EventLog");
    return CFG_OK;
}

uint32_t CFG_UserLockCfgCreateorSet(const CFG_USERNAME_LOCK_REC *pstRec, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "NoUserNameRec");
    const uint32_t uiLrID = OwnLogicalSystem();
    if (uint32_t uiRet = CFG_ExecUserNameLock(uiLrID, pstRec->uiVsId, pstRec, pstLocal))
        return uiRet;
    // Needs no test: CFG_ExecUserNameLock has just succeeded with the same numbers, and it fails
    // without a control block.
    CFG_USERNAME_LOCK *pstLock = CFG_GetUserNameLockCB(uiLrID, pstRec->uiVsId, pstLocal);
    CMF_GetCurrentTime(&pstLock->stLockTime);
    LogNameLock(*pstLock, pstRec->uiVsId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UserLockCfgDelete(const CFG_USERNAME_LOCK_REC *pstRec, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Only the number of the virtual system is taken from the record; the name in it is not
    // compared with the locked one.
    return pstRec ? CFG_ExecUndoUserNameLock(OwnLogicalSystem(), pstRec->uiVsId, usSessionId, pstLocal)
                  : Fail(CFG_ERR_PARA_NULLPTR, "NoUserNameRec");
}

uint32_t CFG_OnAtomClassIsUserLockCfg(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                      uint16_t usAtomSeq)
{
    uint16_t usOpCode = 0;
    CFG_USERNAME_LOCK_REC stRec;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiRet = CFG_OK;
    // Creating and setting are the same, since a virtual system has one such lock and the later
    // record replaces the earlier. Another operation code changes nothing and is answered with
    // CFG_OK.
    if (usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET)
        uiRet = CFG_UserLockCfgCreateorSet(&stRec, CMF_GetSessionID(pstReq), pstLocal);
    else if (usOpCode == CFG_ATOM_DELETE)
        uiRet = CFG_UserLockCfgDelete(&stRec, CMF_GetSessionID(pstReq), pstLocal);
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiRet, usAtomSeq);
}

uint32_t CFG_RestoreUserNameLock(const CFG_USERNAME_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "NoUserNameRec");
    // A record that is not locked leaves the control block untouched; it does not undo a lock that
    // is there.
    if (!pstRec->isLock)
        return CFG_OK;
    if (uint32_t uiRet = CFG_ExecUserNameLock(pstLocal->uiLrID, pstRec->uiVsId, pstRec, pstLocal))
        return uiRet;
    CFG_USERNAME_LOCK *pstLock = CFG_GetUserNameLockCB(pstLocal->uiLrID, pstRec->uiVsId, pstLocal);
    // Year 0 means that no time was set yet. A time that is there stays, so restoring does not
    // make the lock look newer.
    if (pstLock->stLockTime.usYear == 0)
        CMF_GetCurrentTime(&pstLock->stLockTime);
    LogNameLock(*pstLock, pstRec->uiVsId, pstLocal);
    return CFG_OK;
}

// --- The query ----------------------------------------------------------------------------------

uint32_t CFG_QueryUserNameLock(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserNameLock");
    QueryCondition vs{};
    if (uint32_t uiRet = ReadFirstCondition(pstReq, vs))
        return uiRet;
    // The length is tested before Number is used below, which needs the four bytes of the number.
    if (vs.ucField != VS_FIELD || vs.value.size() < sizeof(uint32_t))
        return Fail(CFG_ERR_BASE, "FieldId");
    // A session gets an answer only about virtual systems it can reach, because the record shows
    // the names of other users.
    if (!MayReachVs(CMF_GetSessionID(pstReq), vs.Number(), pstLocal))
        return Fail(CFG_INFO_NOT_ALLOWED, "NameLockVs");
    CFG_USERNAME_LOCK_QRY stQry{};
    if (uint32_t uiRet = CFG_SetUerLockCFGQryInfo(&stQry, OwnLogicalSystem(), vs.Number(), pstLocal))
        return Fail(uiRet, "SetCFGQryInfo");
    return AnswerRecords(pstReq, CFG_CLASS_USERNAME_LOCK_QRY, &stQry, 1, pstLocal, ppstRsp);
}

uint32_t CFG_SetUerLockCFGQryInfo(CFG_USERNAME_LOCK_QRY *pstQry, uint32_t uiLrID, uint32_t uiVrID,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // The two locks are found in different ways: the name lock goes by the number of the virtual
    // system, while the action lock lies in the lock block that LockOf gives for it.
    const CFG_LOCK_CB *pstLockCB = LockOf(uiLrID, uiVrID, pstLocal);
    const CFG_USERNAME_LOCK *pstName = CFG_GetUserNameLockCB(uiLrID, uiVrID, pstLocal);
    if (!pstQry || !pstLockCB || !pstName)
        return Fail(CFG_ERR_PARA_INVALID, "UserNameLockCB");
    const CFG_USERNAME_LOCK &stName = *pstName;
    const CFG_ACTION_USER_LOCK &stAction = pstLockCB->stActionUserLockInfo;
    *pstQry = {};
    pstQry->uiVsId = uiVrID;
    pstQry->isLock = stName.isLock;
    pstQry->uiId = stName.uiId;
    CopyField(pstQry->szUserName, stName.szUserName);
    pstQry->stLockTime = RecordTimeOf(stName.stLockTime);
    pstQry->stUnlockTime = RecordTimeOf(stName.stUnlockTime);
    CopyField(pstQry->szUnlockUserName, stName.szUnlockUserName);
    // The same test for exactly 1 as in CFG_IsLegalSession, so the query shows the action lock as
    // set just when it is enforced.
    pstQry->uiActionLocked = stAction.ucLocked == 1;
    CopyField(pstQry->szActionUserName, stAction.szUserName);
    pstQry->stActionLockTime = RecordTimeOf(stAction.stLockTime);
    pstQry->stActionUnlockTime = RecordTimeOf(stAction.stUnlockTime);
    CopyField(pstQry->szActionUnlockUserName, stAction.szUnlockUserName);
    pstQry->usActionTimeLen = stAction.usTimeLen;
    pstQry->stActionLastActive = RecordTimeOf(stAction.stLastActive);
    return CFG_OK;
}
