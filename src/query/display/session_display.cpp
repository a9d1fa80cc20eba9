#include "query/display/session_display.h"

#include "debug/address_text.h"
#include "frame/list.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "platform/helpers/session_kind.h"
#include "query/answer.h"
#include "query/condition.h"
#include "session/candidate.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/description.h"
#include "vs/reach.h"

bool IsSessionWithinReach(uint32_t uiVrID, const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stSession.uiLrId, uiOther = stSession.uiVrId;
    return uiOther == uiVrID ||
           (uiVrID == 0 && (ServingVs(uiLrID, uiOther) == 0 ||
                            CFG_GetSessionLockType(uiLrID, uiOther, stSession.usSsnId, pstLocal) != CFG_SSN_LOCK_NONE));
}

// --- What a session's locks are called ----------------------------------------------------------------

const CFG_VALUE_TEXT g_astCfgLockTypeDescrMap[12] = {
    {CFG_SSN_LOCK_NONE, "-"},
    {CFG_SSN_LOCK_USER, "user"},
    {CFG_SSN_LOCK_TRIAL, "trial"},
    {CFG_SSN_LOCK_COMMIT, "commit"},
    {CFG_SSN_LOCK_ROLLBACK, "rollback"},
    {CFG_SSN_LOCK_STARTUP, "startup"},
    {CFG_SSN_LOCK_CLEAR_PART, "rollback"},
    {CFG_SSN_LOCK_INNER, "inner"},
    {CFG_SSN_LOCK_USER_TRIAL, "user|trial"},
    {CFG_SSN_LOCK_USER_STARTUP, "user|startup"},
    {CFG_SSN_LOCK_USER_TRIAL_STARTUP, "user|trial|startup"},
    {CFG_SSN_LOCK_TRIAL_STARTUP, "trial|startup"},
};

bool CFG_IsStartupLockSession(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    return CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock) == CFG_OK && pstLock &&
           pstLock->usLockStartSsnID == usSessionId;
}

uint32_t CFG_GetSessionOtherLockType(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    if (stInit.uiState == CFG_INITALL_RUNNING && stInit.usCfgInitAllSsnId == usSessionId)
        return CFG_SSN_LOCK_ROLLBACK;
    if (CFG_IsStartupLockSession(uiLrID, uiVrID, usSessionId, pstLocal))
        return CFG_SSN_LOCK_STARTUP;
    const CFG_LOCK_NODE *pstNode = CFG_GetSessionLock(uiLrID, uiVrID, usSessionId, pstLocal);
    switch (pstNode ? pstNode->LockEvt : 0) {
    case CFG_ERR_IS_COMMIT:
        return CFG_SSN_LOCK_COMMIT;
    case CFG_ERR_IS_SAVE:
        return CFG_SSN_LOCK_SAVE;
    case CFG_ERR_IS_ROLLBACK:
        return CFG_SSN_LOCK_ROLLBACK;
    case CFG_ERR_IS_CLEARPARTCFG:
        return CFG_SSN_LOCK_CLEAR_PART;
    default:
        return CFG_SSN_LOCK_NONE;
    }
}

uint32_t CFG_GetSessionLockType(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLock = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) || !pstLock) {
        CFG_DEBUG("CFG_GetSessionLockType: session %u has no domain.", usSessionId);
        return CFG_SSN_LOCK_NONE;
    }
    const bool bTrial = CFG_TestRun_IsTestrunSession(usSessionId, pstLocal);
    const bool bStartup = CFG_IsStartupLockSession(uiLrID, uiVrID, usSessionId, pstLocal);
    if (pstLock->usLockRDBSsnID == usSessionId) {
        if (bTrial)
            return bStartup ? CFG_SSN_LOCK_USER_TRIAL_STARTUP : CFG_SSN_LOCK_USER_TRIAL;
        return bStartup ? CFG_SSN_LOCK_USER_STARTUP : CFG_SSN_LOCK_USER;
    }
    if (bTrial)
        return bStartup ? CFG_SSN_LOCK_TRIAL_STARTUP : CFG_SSN_LOCK_TRIAL;
    return CFG_GetSessionOtherLockType(uiLrID, uiVrID, usSessionId, pstLocal);
}

void CFG_SESSION_GetLockDesc(const CFG_SESSION_CB *pstSession, char *szText, CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t TEXT_SIZE = sizeof(CFG_SSN_DISP_REC::szLockDesc);
    const uint32_t uiType =
        CFG_GetSessionLockType(pstSession->uiLrId, pstSession->uiVrId, pstSession->usSsnId, pstLocal);
    const char *szFound = "-";
    for (const CFG_VALUE_TEXT &stRow : g_astCfgLockTypeDescrMap)
        if (stRow.uiValue == uiType)
            szFound = stRow.szText;
    strcpy_s(szText, TEXT_SIZE, szFound);
}

// --- Sessions -----------------------------------------------------------------------------------------

void CFG_Seconds2DHMSTime(uint32_t uiSeconds, uint32_t *puiDays, uint32_t *puiHours, uint32_t *puiMinutes,
                          uint32_t *puiRest)
{
    *puiDays = uiSeconds / 86400;
    *puiHours = uiSeconds / 3600 % 24;
    *puiMinutes = uiSeconds / 60 % 60;
    *puiRest = uiSeconds % 60;
}

uint32_t CFG_GetToolAgentByComp(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal,
                                uint32_t *puiAgentType)
{
    constexpr uint32_t TOOL_COMPONENTS[] = {281, 320}, AGENT_TOOL = 9;
    if (uint32_t uiRet = CFG_GetToolAgentTypeByPid(uiLrID, uiVrID, uiAgentPid, pstLocal, puiAgentType))
        return uiRet;
    uint32_t uiCompType = 0;
    if (*puiAgentType == CFG_AGENT_NETCONF &&
        CFG_GetCompTypeByPid(uiLrID, uiVrID, uiAgentPid, pstLocal, &uiCompType) == CFG_OK)
        for (uint32_t uiTool : TOOL_COMPONENTS)
            if (uiCompType == uiTool)
                *puiAgentType = AGENT_TOOL;
    return CFG_OK;
}

bool CFG_IsSessionNeedQuery(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsSysResvSession(pstSession) || CFG_IsSysTempSession(pstSession) ||
        CFG_IsInnerConfigSessionTypeByID(pstSession->usSsnId, pstLocal))
        return false;
    const uint8_t ucType = static_cast<uint8_t>(pstSession->uiType);
    if (strcmp(pstSession->aucUserName, CFG_SYSTEMP_USER) == 0 && (ucType == 5 || ucType == 7 || ucType == 9) &&
        CFG_IsUserSession(pstSession))
        return false;
    return pstSession->uiNotCounted == 0;
}

namespace
{

void FillRow(const CFG_SESSION_CB &stSession, uint32_t uiNow, CFG_SSN_DISP_REC &stRow, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stSession.uiLrId, uiVrID = stSession.uiVrId;
    uint32_t uiAgentType = CFG_AGENT_UNKNOWN;
    CFG_GetToolAgentByComp(uiLrID, uiVrID, stSession.uiAgentId, pstLocal, &uiAgentType);
    stRow.usSessionId = stSession.usSsnId;
    stRow.uiAgentType = uiAgentType;
    if (uiAgentType == CFG_AGENT_SNMP || uiAgentType == CFG_AGENT_Y2) { // they have no line: the user stands there
        strncpy_s(stRow.szLine, sizeof(stRow.szLine), stSession.aucUserName, sizeof(stRow.szLine) - 1);
    } else {
        static_assert(sizeof(stRow.szLine) == CFG_LINE_DESC_SIZE);
        CFG_SESSION_GetCurrentLineDesc(stSession.uiChannelID, uiLrID, uiVrID, stSession.usSsnId, stRow.szLine,
                                       pstLocal);
        strncpy_s(stRow.szUserName, sizeof(stRow.szUserName), stSession.aucUserName, sizeof(stRow.szUserName) - 1);
    }
    CFG_SESSION_GetLockDesc(&stSession, stRow.szLockDesc, pstLocal);
    stRow.uiEffectMode = stSession.usEMode;
    stRow.stCreateTime = RecTime(stSession.stCreatTime);
    uint32_t uiDays, uiHours, uiMinutes, uiSeconds;
    const uint32_t uiOnline = uiNow > stSession.uiCreateSeconds ? uiNow - stSession.uiCreateSeconds : 0;
    CFG_Seconds2DHMSTime(uiOnline, &uiDays, &uiHours, &uiMinutes, &uiSeconds);
    stRow.uiOnlineDays = uiDays;
    stRow.uiOnlineHours = uiHours;
    stRow.uiOnlineMinutes = uiMinutes;
    stRow.uiOnlineSeconds = uiSeconds;
    stRow.uiChannelId = stSession.uiChannelID;
}

} // namespace

uint32_t CFG_CreateSsnQueryData(const CFG_SESSION_CB *pstSession, uint32_t uiSessionNum, CFG_LOCAL_DATA *pstLocal,
                                uint32_t *puiNum, CFG_SSN_DISP_REC **ppstRec)
{
    if (!pstSession || !pstLocal || !puiNum || !ppstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateSsnQuery");
    *puiNum = 0;
    *ppstRec = nullptr;
    Block<CFG_SSN_DISP_REC> rows(NewBlock<CFG_SSN_DISP_REC>(pstLocal, std::max(uiSessionNum, 1u)));
    if (!rows)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstDynData");
    const auto uiNow = static_cast<uint32_t>(KEL_MillSecNow() / 1000); // as sessions note their creation
    for (uint32_t n = 0; n < uiSessionNum; ++n) {
        if (!CFG_IsSessionNeedQuery(&pstSession[n], pstLocal))
            continue;
        CFG_DEBUG("The ssnID is %u\r\n", pstSession[n].usSsnId);
        FillRow(pstSession[n], uiNow, rows.get()[(*puiNum)++], pstLocal);
    }
    if (*puiNum)
        *ppstRec = rows.release();
    return CFG_OK;
}

uint32_t CFG_QuerySession(const DMS_MSG *, uint32_t, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t *puiNum,
                          CFG_SSN_DISP_REC **ppstRec)
{
    Block<CFG_SESSION_CB> sessions(NewBlock<CFG_SESSION_CB>(pstLocal, CFG_SSN_DISP_MAX));
    if (!sessions)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstSsnRec");
    uint32_t uiFound = 0;
    uint16_t usNext = 0;
    while (const CFG_SESSION_CB *pstSession = DEP_GetMinSessionByCond(usNext)) {
        if (CFG_IsSessionNeedQuery(pstSession, pstLocal) && IsSessionWithinReach(uiVrID, *pstSession, pstLocal)) {
            if (uiFound == CFG_SSN_DISP_MAX) {
                Fail(CFG_ERR_OVER_MAX_SESSION, "uiRecNumMax");
                break;
            }
            sessions.get()[uiFound++] = *pstSession;
        }
        if (pstSession->usSsnId == UINT16_MAX)
            break;
        usNext = static_cast<uint16_t>(pstSession->usSsnId + 1);
    }
    return Report(CFG_CreateSsnQueryData(sessions.get(), uiFound, pstLocal, puiNum, ppstRec), "pstSsnRec");
}

namespace
{

// The session that a condition names, when the requester may see it.
uint32_t SessionByCond(const DMS_MSG *pstReq, const CMF_ATOM *pstCond, uint32_t uiVrID, const CFG_SESSION_CB *&pstFound,
                       CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t TABLE_FIELD = 0;
    constexpr uint8_t FIELD_SESSION = 1;
    uint16_t usType = TABLE_FIELD;
    if (CMF_GetCondType(pstCond, 0, &usType) || usType != TABLE_FIELD)
        return Fail(CFG_ERR_PARA_INVALID, "TABLEFIELD");
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    if (conditions.empty() || conditions[0].ucField != FIELD_SESSION)
        return Fail(CFG_ERR_PARA_INVALID, "SESSIONID");
    const uint32_t uiSessionId = conditions[0].Number();
    const CFG_SESSION_CB *pstSession =
        uiSessionId < CFG_SESSION_NONE ? DEP_GetSessionCB(static_cast<uint16_t>(uiSessionId)) : nullptr;
    if (!pstSession || CFG_IsSysSession(pstSession) || !IsSessionWithinReach(uiVrID, *pstSession, pstLocal))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "pstSessionRec");
    pstFound = pstSession;
    return CFG_OK;
}

} // namespace

uint32_t CFG_QuerySessionByCond(DMS_MSG *pstReq, const CMF_ATOM *pstCond, uint32_t, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_SESSION_CB *pstSession = nullptr;
    if (SessionByCond(pstReq, pstCond, uiVrID, pstSession, pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_SESSION, pstLocal, ppstRsp);
    uint32_t uiNum = 0;
    CFG_SSN_DISP_REC *pstRow = nullptr;
    if (CFG_CreateSsnQueryData(pstSession, 1, pstLocal, &uiNum, &pstRow) || uiNum == 0) {
        Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "CreateSsn");
        return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_SESSION, pstLocal, ppstRsp);
    }
    const Block<CFG_SSN_DISP_REC> row(pstRow);
    return AnswerRecords(pstReq, CFG_CLASS_SESSION, pstRow, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QuerySessionProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QuerySession");
    uint32_t uiLrID = 0, uiVrID = 0, uiNum = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal)) {
        Fail(uiRet, "GetMsgSysEnv");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_SESSION, pstLocal, ppstRsp);
    }
    CMF_ATOM *pstCond = nullptr;
    uint8_t ucCondNum = 0;
    if (uint32_t uiRet = QueryAtom(pstReq, pstCond))
        return Fail(uiRet, "GetNextAtom");
    if (uint32_t uiRet = CMF_GetCondNum(pstCond, &ucCondNum))
        return Fail(uiRet, "GetCondNum");
    if (ucCondNum)
        return CFG_QuerySessionByCond(pstReq, pstCond, uiLrID, uiVrID, pstLocal, ppstRsp);

    CFG_SSN_DISP_REC *pstRows = nullptr;
    if (uint32_t uiRet = CFG_QuerySession(pstReq, uiLrID, uiVrID, pstLocal, &uiNum, &pstRows)) {
        Fail(uiRet, "QuerySession");
        return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_SESSION, pstLocal, ppstRsp);
    }
    const Block<CFG_SSN_DISP_REC> rows(pstRows);
    return AnswerRecords(pstReq, CFG_CLASS_SESSION, pstRows, uiNum, pstLocal, ppstRsp);
}

// --- The startup file's lock --------------------------------------------------------------------------

uint32_t CFG_CreateStartupLockQueryData(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                        CFG_STARTUP_LOCK_DISP_REC **ppstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (uint32_t uiRet = CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock))
        return Fail(uiRet, "WhoLockStartup");
    Block<CFG_STARTUP_LOCK_DISP_REC> rec(NewBlock<CFG_STARTUP_LOCK_DISP_REC>(pstLocal));
    if (!rec)
        return Fail(CFG_ERR_MALLOC_FAILED, "StartupLockData");
    rec->uiChannelId = pstSession->uiChannelID;
    CFG_SESSION_GetCurrentLineDesc(pstSession->uiChannelID, uiLrID, uiVrID, usSessionId, rec->szLine, pstLocal);
    strncpy_s(rec->szUserName, sizeof(rec->szUserName), pstSession->aucUserName, sizeof(rec->szUserName) - 1);
    CFG_FormatOutIpv4OrV6(pstLocal->stHead.pvMem, pstSession->auiTerminal, rec->szAddress, sizeof(rec->szAddress));
    rec->stLockTime = RecTime(pstLock->stLockTime);
    *ppstRec = rec.release();
    return CFG_OK;
}

uint32_t CFG_QueryStartupLockInfo(const DMS_MSG *, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiNum,
                                  CFG_LOCAL_DATA *pstLocal, CFG_STARTUP_LOCK_DISP_REC **ppstRec)
{
    *puiNum = 0;
    *ppstRec = nullptr;
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock) || !pstLock ||
        pstLock->usLockStartSsnID == CFG_SESSION_NONE)
        return CFG_OK;
    if (uint32_t uiRet = CFG_CreateStartupLockQueryData(uiLrID, uiVrID, pstLock->usLockStartSsnID, ppstRec, pstLocal))
        return Fail(uiRet, "CreateLock");
    *puiNum = 1;
    return CFG_OK;
}

uint32_t CFG_QueryStartupLock(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryStartupLock");
    uint32_t uiLrID = 0, uiVrID = 0, uiNum = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal)) {
        Fail(uiRet, "GetMsgSysEnv");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_STARTUP_LOCK, pstLocal, ppstRsp);
    }
    CFG_STARTUP_LOCK_DISP_REC *pstRec = nullptr;
    if (uint32_t uiRet = CFG_QueryStartupLockInfo(pstReq, uiLrID, uiVrID, &uiNum, pstLocal, &pstRec)) {
        Fail(uiRet, "QueryLock");
        return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_STARTUP_LOCK, pstLocal, ppstRsp);
    }
    const Block<CFG_STARTUP_LOCK_DISP_REC> rec(pstRec);
    return AnswerRecords(pstReq, CFG_CLASS_STARTUP_LOCK, pstRec, uiNum, pstLocal, ppstRsp);
}

// --- All held locks, and conflicts --------------------------------------------------------------------

bool CFG_IsRelatedVs(uint32_t uiVrID, uint32_t uiOtherVrID, CFG_LOCAL_DATA *pstLocal)
{
    return !uiVrID || !uiOtherVrID || uiVrID == uiOtherVrID || !CFG_VsModeGet(pstLocal->uiLrID, uiOtherVrID, pstLocal);
}

namespace
{

uint32_t AddLock(DMS_MSG *pstRsp, const CFG_LOCK_EVT_DISP_REC &stRow)
{
    const uint32_t uiRet = CMF_AddRec(pstRsp, &stRow, sizeof(stRow), CFG_CLASS_LOCK_EVT);
    return uiRet > PLT_QUERY_LAST_THAT_FITS ? Fail(uiRet, "AddRec") : CFG_OK;
}

uint32_t AddLocksOf(const CFG_VR_CTRL_CB &stVrCb, uint32_t uiVrID, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_LOCK_CB &stLock = stVrCb.stCfgLock;
    if (CFG_IsRelatedVs(uiVrID, stVrCb.uiVrID, pstLocal))
        for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(stLock.stLockList))
            if (uint32_t uiRet = AddLock(
                    pstRsp, {stNode.SessionID, stNode.LockType, stNode.IsReLock, stNode.LockEvt, stNode.LockLevel}))
                return uiRet;
    if (stLock.usLockRDBSsnID == CFG_SESSION_NONE)
        return CFG_OK;
    return AddLock(pstRsp, {stLock.usLockRDBSsnID, CFG_LOCK_EXCLUSIVE, 0, CFG_ERR_IS_USER_LOCK, 0});
}

} // namespace

uint32_t CFG_QueryCfgLockEvtProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCfgLockEvt");
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal)) {
        CFG_DEBUG("CFG_QueryCfgLockEvtProc: no domain, ret 0x%x.", uiRet);
        return uiRet;
    }
    if (uint32_t uiRet = AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_LOCK_EVT, pstLocal, ppstRsp))
        return uiRet;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiRet = AddLocksOf(stVrCb, uiVrID, *ppstRsp, pstLocal)) {
            DMS_MsgFree(*ppstRsp);
            *ppstRsp = nullptr;
            return uiRet;
        }
    return CFG_OK;
}

uint32_t CFG_QueryConfigConflict(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t OTHERS_COMMITTED = 3; // either of two flags of a session
    if (!pstReq || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryConflict");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint8_t ucConflict = 0;
    CFG_CheckConfigConflict(usSessionId, pstLocal, &ucConflict);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (pstSession && (pstSession->uiSsnFlags & OTHERS_COMMITTED))
        ucConflict = 1;
    const CFG_CONFLICT_DISP_REC stRec{0, ucConflict ? 1u : 0u};
    return AnswerRecords(pstReq, CFG_CLASS_CONFLICT, &stRec, 1, pstLocal, ppstRsp);
}
