#include "session/session.h"

#include <algorithm>
#include <cstdio>

#include "backup/tell_standby.h"
#include "checkpoint/file_name.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/shown_text.h"
#include "frame/state/local_data.h"
#include "session/create_session.h"

const CFG_NAME_VALUE g_astCfgSessionAgentType[9] = {
    {"CLI", CFG_AGENT_CLI},           {"NETCONF", CFG_AGENT_NETCONF}, {"SNMP", CFG_AGENT_SNMP},
    {"ROLLBACK", CFG_AGENT_ROLLBACK}, {"Y2", CFG_AGENT_Y2},           {"RESTORE", CFG_AGENT_RESTORE},
    {"SYSTEM", CFG_AGENT_SYSTEM},     {"MML", CFG_AGENT_MML},         {"-", CFG_AGENT_UNKNOWN},
};
const CFG_NAME_VALUE g_astCfgSessionEffectMode[3] = {
    {"2-stage", CFG_EFFECT_2STAGE}, {"1-stage", CFG_EFFECT_1STAGE}, {"-", CFG_EFFECT_NONE}};

namespace
{

// Numbers by which the store knows the fields that it writes itself.
enum Field : uint8_t { CHANNEL = 11, STATE = 15, TYPE = 18, TRANS_FLAG = 22, CONFIG_ID = 23 };

template <class T> uint32_t UpdateField(uint16_t usSessionId, Field enField, T tValue, uint8_t *pucModified = nullptr)
{
    DEP_FIELD_DESC stDesc{};
    stDesc.ucNum = 1;
    stDesc.ucField = enField;
    uint8_t ucModified = 0;
    return DEP_SessionUpdateRecbyKey(usSessionId, &stDesc, sizeof(tValue), &tValue,
                                     pucModified ? pucModified : &ucModified);
}

// Reads or writes one field of the live record.
template <class Use> uint32_t WithSession(uint16_t usSessionId, const char *szItem, Use UseIt)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, szItem);
    UseIt(*pstSession);
    return CFG_OK;
}

bool IsFree(uint32_t uiId)
{
    return !DEP_GetSessionCB(static_cast<uint16_t>(uiId));
}

uint32_t FirstFree(uint32_t uiFrom, uint32_t uiEnd)
{
    while (uiFrom < uiEnd && !IsFree(uiFrom))
        ++uiFrom;
    return uiFrom;
}

// Lines are numbered through all their types; each type starts again at 0.
struct Line {
    const char *szName;
    uint32_t uiNumber;
};
Line LineOf(uint32_t uiKind, uint32_t uiNumber)
{
    switch (uiKind) {
    case CFG_CHANNEL_CONSOLE:
        return {"CON", uiNumber};
    case 2:
        return {"AUX", uiNumber};
    case 4:
        if (uiNumber > 99)
            return {"NCA", uiNumber - 100};
        [[fallthrough]];
    case 3:
        return {"VTY", uiNumber > 33 ? uiNumber - 34 : uiNumber};
    case 5:
        return {"TTY", uiNumber};
    case 7:
        return {"INNER", uiNumber};
    case 15:
        return uiNumber > 1008 ? Line{"RPC", uiNumber - 1009} : Line{};
    case 20:
        return {"MOI", uiNumber};
    default:
        return {};
    }
}
constexpr uint32_t KIND_HRP = 16; // has one line only

} // namespace

uint32_t CFG_AllocSessionID(uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pusSessionId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AllocSessionID");
    const uint32_t uiFirst = pstLocal->MaxDefSsnNum + 1, uiEntry = std::max<uint32_t>(pstLocal->StartSsnID, uiFirst);
    uint32_t uiId = FirstFree(uiEntry, CFG_SESSION_NONE);
    if (uiId == CFG_SESSION_NONE) {
        uiId = FirstFree(uiFirst, uiEntry);
        if (uiId >= uiEntry) {
            pstLocal->StartSsnID = static_cast<uint16_t>(uiEntry);
            return Fail(CFG_ERR_OVER_SYS_LOAD, "AllocSessionID");
        }
    }
    *pusSessionId = static_cast<uint16_t>(uiId);
    pstLocal->StartSsnID = static_cast<uint16_t>(uiId + 1);
    return CFG_OK;
}

uint32_t CFG_AllocTransID(CFG_SESSION_CB *pstSession, uint16_t *pusTransId, CFG_LOCAL_DATA *)
{
    uint16_t &usCounter = pstSession->usTransIdCounter;
    usCounter = usCounter >= CFG_SSN_TRANS_LAST ? 1 : static_cast<uint16_t>(usCounter + 1);
    *pusTransId = usCounter;
    return CFG_OK;
}

uint32_t CFG_UpdateSessionState(uint16_t usSessionId, uint16_t usState, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Update session %u state to %u\r\n", usSessionId, usState);
    if (uint32_t uiRet = UpdateField(usSessionId, STATE, usState))
        return Fail(uiRet, "UpdateSsnState");
    return usState == CFG_SESSION_STATE_IDLE ? CFG_ResetSessionInfo(usSessionId, pstLocal) : CFG_OK;
}

uint32_t CFG_UpdateSessionType(uint16_t usSessionId, uint32_t uiType, CFG_LOCAL_DATA *)
{
    return Report(UpdateField(usSessionId, TYPE, uiType), "UpdateSession");
}

uint32_t CFG_UpdateSessionChannelID(uint16_t usSessionId, uint32_t uiChannelID, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("Update session %u channelID to %u\r\n", usSessionId, uiChannelID);
    return Report(UpdateField(usSessionId, CHANNEL, uiChannelID), "UpdateSsnChanelID");
}

uint32_t CFG_UpdateConifgID2Session(uint16_t usSessionId, uint32_t uiConfigID, CFG_LOCAL_DATA *)
{
    uint8_t ucModified = 0;
    if (uint32_t uiRet = UpdateField(usSessionId, CONFIG_ID, uiConfigID, &ucModified))
        return Fail(uiRet, "UpdateSession");
    return ucModified ? CFG_OK : Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "ucIsModifyed");
}

uint32_t CFG_UpdateSessionTransFlag(uint16_t usSessionId, uint8_t ucFlag, CFG_LOCAL_DATA *)
{
    return Report(UpdateField(usSessionId, TRANS_FLAG, ucFlag), "UpdateSession");
}

uint32_t CFG_UpdateTransFlag(uint16_t usSessionId, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateSessionTransFlag(usSessionId, ucFlag, pstLocal))
        return uiRet;
    if ((ucFlag & CFG_SSN_TRANS_IN_USE) == 0)
        CFG_ResetSessionInfo(usSessionId, pstLocal);
    TellStandby(CFG_BAKEVT_SESSION_TRANS, CFG_BakHandle(usSessionId), pstLocal,
                usSessionId); // the standby learns it with its next batch
    return CFG_OK;
}

uint32_t CFG_GetSessionState(uint16_t usSessionId, uint16_t *pusState, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    *pusState = pstSession ? pstSession->usState : static_cast<uint16_t>(CFG_SESSION_STATE_FAILOVER);
    return CFG_OK;
}

uint32_t CFG_GetAgentTypeBySessionID(uint16_t usSessionId, uint16_t *pusAgentType, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    *pusAgentType = pstSession ? pstSession->usAgentType : static_cast<uint16_t>(CFG_AGENT_UNKNOWN);
    return pstSession ? 0u : uint32_t{CFG_AGENT_UNKNOWN};
}

uint32_t CFG_GetAgentCompTypeBySsID(uint16_t usSessionId, uint32_t *puiCompType, CFG_LOCAL_DATA *)
{
    *puiCompType = 0;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    *puiCompType = pstSession->uiAgentCompType;
    return CFG_OK;
}

uint32_t CFG_IsSaveCheckPoint(uint16_t usSessionId, uint32_t *puiSaveCkp, CFG_LOCAL_DATA *)
{
    return WithSession(usSessionId, "GetSession",
                       [=](const CFG_SESSION_CB &stSession) { *puiSaveCkp = stSession.uiSaveCkp; });
}

uint32_t CFG_GetSessionRollback(uint16_t usSessionId, uint32_t *puiRollback, CFG_LOCAL_DATA *)
{
    *puiRollback = 0;
    if (usSessionId == CFG_SESSION_NONE)
        return CFG_OK;
    return WithSession(usSessionId, "GetSession",
                       [=](const CFG_SESSION_CB &stSession) { *puiRollback = stSession.uiRollbackMark; });
}

uint32_t CFG_SetSessionClearPartCfg(uint16_t usSessionId, uint32_t uiMark, CFG_LOCAL_DATA *)
{
    return WithSession(usSessionId, "GetSession",
                       [=](CFG_SESSION_CB &stSession) { stSession.uiClearPartMark = uiMark; });
}

uint32_t CFG_SetSessionConfigInit(uint16_t usSessionId, uint32_t uiOn, uint16_t usKind, CFG_LOCAL_DATA *)
{
    return WithSession(usSessionId, "GetSession", [=](CFG_SESSION_CB &stSession) {
        if (uiOn)
            stSession.uiSsnFlags |= usKind == 1 ? CFG_SSNFLAG_CONFIGINIT1 : CFG_SSNFLAG_CONFIGINIT;
        else
            stSession.uiSsnFlags &= ~(CFG_SSNFLAG_CONFIGINIT1 | CFG_SSNFLAG_CONFIGINIT);
    });
}

uint32_t CFG_UpdateSessionInfo(uint16_t usSessionId, const char *szUserName, uint16_t usAgentType, CFG_LOCAL_DATA *)
{
    if (!szUserName)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserName");
    return WithSession(usSessionId, "GetSession", [=](CFG_SESSION_CB &stSession) {
        stSession.usAgentType = usAgentType;
        snprintf(stSession.aucUserName, sizeof(stSession.aucUserName), "%s", szUserName);
    });
}

uint32_t CFG_UpdateSessionInfo4InnerConfig(const CFG_SSN_ACTOR *pstActor, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    return WithSession(usSessionId, "GetSession", [=](CFG_SESSION_CB &stSession) {
        CFG_DEBUG("inner config update Session %d.\r\n", usSessionId);
        stSession.uiCurChannelID = pstActor->uiChannelID;
        stSession.usCurAgentType = pstActor->usAgentType;
        std::copy_n(pstActor->szUserName, sizeof(stSession.aucCurUserName) - 1, stSession.aucCurUserName);
        MakeShowable(stSession.aucCurUserName);
    });
}

uint32_t CFG_ResetSysRescSession4InnerConfig(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ResetSessionInfo(usSessionId, pstLocal);
}

uint32_t CFG_ResetSessionInfo(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return WithSession(usSessionId, "ResetSession", [=](CFG_SESSION_CB &stSession) {
        std::copy_n(stSession.aucUserName, sizeof(stSession.aucUserName), stSession.aucCurUserName);
        stSession.uiCurChannelID = stSession.uiChannelID;
        stSession.usCurAgentType = stSession.usAgentType;
        CFG_SetCkpSaveFlag(usSessionId, 0);
        CFG_SetUsrCfgChgFlag(usSessionId, 0, pstLocal);
        stSession.uiSsnFlags = 0;
        stSession.uiClearPartMark = 0;
        stSession.uiTransWord1 = 1;
        stSession.uiTransWord2 = UINT32_MAX;
        stSession.uiUserLockMark = 0;
        stSession.ucSpare899 = 0;
        constexpr size_t ORIGIN = offsetof(CFG_SESSION_CB, usOrgSsnId);
        constexpr size_t ORIGIN_SIZE = offsetof(CFG_SESSION_CB, uiAgentCompType) - ORIGIN;
        memset(reinterpret_cast<uint8_t *>(&stSession) + ORIGIN, 0, ORIGIN_SIZE);
        stSession.usOrgSsnId = CFG_SESSION_NONE;
    });
}

uint32_t CFG_SetSysResvSsnVr(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *)
{
    if (usSessionId < 2 || usSessionId > CFG_SSN_RESERVED_LIMIT)
        return CFG_OK;
    return WithSession(usSessionId, "GetSession", [=](CFG_SESSION_CB &stSession) {
        CFG_DEBUG("CFG_SESSION_MNG Update Session %d VRID to %d\r\n", usSessionId, uiVrID);
        stSession.uiVrId = stSession.uiActVr = uiVrID;
    });
}

bool CFG_SessionIsProcObjAtomState(uint16_t usState)
{
    return usState == CFG_SESSION_STATE_COMMIT_PERSISTENT ||
           usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE ||
           usState == CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK || usState == CFG_SESSION_STATE_EDIT_CONFIG;
}

bool CFG_IsBuildrunRestoreSessionOnLsStart(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession && SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN &&
           pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT;
}

bool CFG_IsCnnotCountAsUserSession(const CFG_SESSION_CREATE_BLOCK *pstCreate)
{
    return pstCreate->uiSessionType == CFG_SSN_KIND_ROLLBACK || pstCreate->uiSessionType == CFG_SSN_KIND_CLEARPART ||
           pstCreate->uiSessionType == CFG_SSN_KIND_NOTCOUNTED;
}

bool CFG_IsOrgSessionRecorded(const CFG_SESSION_CB *pstSession)
{
    return pstSession->usOrgSsnId != CFG_SESSION_NONE;
}

uint32_t CFG_CheckConnect(uint32_t uiAgentPid, uint32_t *puiCount, CFG_LOCAL_DATA *)
{
    if (!puiCount)
        return Fail(CFG_ERR_PARA_NULLPTR, "CheckConnect");
    *puiCount = 0;
    for (const CFG_SESSION_CB &stSession : Sessions())
        *puiCount += stSession.uiAgentId == uiAgentPid;
    return CFG_OK;
}

void CFG_SESSION_GetCurrentLineDesc(uint32_t uiChannelID, uint32_t, uint32_t, uint16_t, char *szLine,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!szLine || !pstLocal)
        return;
    const uint32_t uiKind = CFG_ChannelKind(uiChannelID);
    const Line stLine = LineOf(uiKind, CFG_ChannelLine(uiChannelID));
    if (stLine.szName)
        snprintf(szLine, CFG_LINE_DESC_SIZE, "%s %u", stLine.szName, stLine.uiNumber);
    else
        snprintf(szLine, CFG_LINE_DESC_SIZE, "%s", uiKind == KIND_HRP ? "HRP" : "");
}
