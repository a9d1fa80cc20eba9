/*
 * Logs who changed the running or the startup configuration, and sends configuration events to
 * applications. A running change waits in the domain's single stRunningChange record, so that
 * several changes by one session become one report; a startup change is logged directly. Both
 * kinds end in Log, which writes an event log and a diagnostic log from the same Change. Reports
 * about either datastore wait for DbmsState to be ready, while application events do not depend on
 * it.
 */
#include "frame/state/change_report.h"

#include "file/change_record.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "query/action.h"
#include "session/new_session.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t LOG_CHANGE_EVENT = 0x081510FB;
constexpr uint32_t LOG_CHANGE_DIAG = 0x081510FD;
constexpr uint32_t DATASTORE_RUNNING = 0;
constexpr uint32_t DATASTORE_STARTUP = 2;
constexpr uint32_t PAF_REPORT_AT_SESSION_END = 0x08278007;
constexpr uint32_t GROUP_REPORTED_AT_ONCE = 0xFF01;
constexpr uint16_t AGENT_NONE = 65535;
constexpr uint32_t TERMINAL_IPV4 = 16;
constexpr uint32_t TERMINAL_IPV6 = 17;

constexpr uint16_t EVENT_OPCODE = 11;
constexpr uint32_t EVENT_FIELD_NUM = 6;

#pragma pack(push, 1)
// Six fields without gaps, 1 + 1 + 4 + 3 * 4 = 18 bytes. EVENT_FIELD_NUM counts them and must
// follow if a field is added.
struct EventRec {
    uint8_t ucType;
    uint8_t ucOper;
    uint32_t uiReason;
    uint32_t auiPara[3];
};
#pragma pack(pop)
static_assert(sizeof(EventRec) == 18);

// Who changed which datastore.
struct Change {
    uint8_t ucBySystem;
    const char *szUser;
    uint16_t usSessionId;
    CFG_TERMINAL_ADDR stTerminal;
    uint16_t usAgentType;
};

// The formats are variadic, so the number and order of arguments must match them. The _T_ items
// get addresses and the others values, which is why the system flag is passed in both forms.
void Log(const Change &stChange, uint32_t uiDatastore, uint32_t uiVsId, const CFG_LOCAL_DATA *pstLocal)
{
    const int iBySystem = stChange.ucBySystem;
    SSP_EventLog(pstLocal->ThisCid, LOG_CHANGE_EVENT, "%_T_1%s%hu%_T_21%_T_4%hu%d%d%d%_VSID", &stChange.ucBySystem,
                 stChange.szUser, stChange.usSessionId, &stChange.stTerminal, &uiDatastore, stChange.usAgentType,
                 iBySystem, stChange.usSessionId, stChange.usAgentType, uiVsId);
    SSP_DiagLog(pstLocal->ThisCid, LOG_CHANGE_DIAG, "%u%s%hu%_T_21%_T_4%_VSID", iBySystem, stChange.szUser,
                stChange.usSessionId, &stChange.stTerminal, &uiDatastore, uiVsId);
}

// Commands that a rollback replays belong to the user who asked for it.
const CFG_SESSION_CB *Author(const CFG_SESSION_CB *pstSession)
{
    // Stays null if the lookup finds nobody, and the session itself is then the author.
    CFG_SESSION_CB *pstUser = nullptr;
    if (pstSession->uiRollbackMark)
        DEP_GetSessionByLrVrChannelID(pstSession->uiLrId, pstSession->uiVrId, pstSession->uiChannelID, &pstUser);
    return pstUser ? pstUser : pstSession;
}

} // namespace

void CFG_RecordConfigChangeInfo(const CFG_SESSION_CB *pstSession, CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession || !pstVrCb || pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return;
    CFG_RecChg_StartSaveTimer(pstLocal);

    // Must come before the comparisons below: with the author's id, replayed commands join the
    // user's own pending change instead of looking like another session's.
    pstSession = Author(pstSession);
    const uint32_t uiBySystem = CFG_IsSysSession(pstSession);
    CFG_RUNNING_CHANGE &stChange = pstVrCb->stRunningChange;
    // The domain remembers one change at a time. If session 7 is pending, another change by 7 adds
    // nothing, but one by session 9 first lets the change of 7 be reported. System sessions count
    // as one author whatever their ids.
    if (stChange.uiPending) {
        if (stChange.usSessionId == pstSession->usSsnId || (uiBySystem && stChange.uiBySystem))
            return;
        CFG_ReportNetconfRunningChange(pstVrCb, pstLocal);
    }
    stChange.uiBySystem = uiBySystem;
    stChange.usSessionId = pstSession->usSsnId;
    // The name is copied, as the report may come after the session has ended.
    DEP_SessionGetUserNameNotEmpty(pstSession, stChange.szUserName, sizeof(stChange.szUserName));
    CFG_TerminalInfo2IPV4IPV6(pstSession->auiTerminal, &stChange.stTerminal);
    CFG_GetAgentTypeBySessionID4NMS(pstSession->usSsnId, &stChange.usAgentType, pstLocal);
    stChange.uiPending = 1;
}

void CFG_ReportNetconfRunningChange(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstVrCb->stRunningChange.uiPending || pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return;
    CFG_RUNNING_CHANGE &stPending = pstVrCb->stRunningChange;
    // Changes by the system skip this check. For others a refusal leaves uiPending set, so a later
    // call can try again.
    if (!stPending.uiBySystem && !CFG_ChkNeedReportNetconfRunningChange(pstVrCb, pstLocal))
        return;
    const bool bBySystem = stPending.uiBySystem;
    const Change stChange = {bBySystem, bBySystem ? "_SYSTEM_" : stPending.szUserName,
                             bBySystem ? CFG_SESSION_NONE : stPending.usSessionId, stPending.stTerminal,
                             stPending.usAgentType};
    Log(stChange, DATASTORE_RUNNING, pstVrCb->uiVrID, pstLocal);
    stPending.uiPending = 0;
}

// With the feature value 0, also when the query leaves it unset, a change may be reported at once.
// Otherwise it waits until its session no longer exists, unless the session's group is
// GROUP_REPORTED_AT_ONCE. pstVrCb must not be null here.
bool CFG_ChkNeedReportNetconfRunningChange(const CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiAtSessionEnd = 0;
    CFG_GetSpecPafVal(pstLocal, PAF_REPORT_AT_SESSION_END, &uiAtSessionEnd);
    if (uiAtSessionEnd == 0)
        return true;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstVrCb->stRunningChange.usSessionId);
    return !pstSession || pstSession->uiUserGroupId == GROUP_REPORTED_AT_ONCE;
}

void CFG_ReportNetconfStartupChange(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return;
    // Works on a copy, so that putting in the original user's details leaves the live session
    // alone. The copy must outlive the call of Log, because szUser points into it.
    CFG_SESSION_CB stAuthor = *pstSession;
    if (pstSession->usOrgSsnId != CFG_SESSION_NONE) { // a temporary session that works for a user's
        stAuthor.usSsnId = pstSession->usOrgSsnId;
        stAuthor.uiType = pstSession->uiOrgType;
        stAuthor.usAgentType = pstSession->usOrgAgentType;
        memcpy(stAuthor.aucUserName, pstSession->aucOrgUserName, sizeof(stAuthor.aucUserName));
        memcpy(stAuthor.auiTerminal, pstSession->auiOrgTerminal, sizeof(stAuthor.auiTerminal));
    }

    const uint16_t usAgentType = stAuthor.usAgentType == CFG_AGENT_UNKNOWN ? AGENT_NONE : stAuthor.usAgentType;
    // Whether the system did it is decided from the replaced type, so a temporary session working
    // for a user counts as that user. For the system the name stays "-", without session or
    // terminal.
    Change stChange = {CFG_IsSysSession(&stAuthor), "-", CFG_SESSION_NONE, {}, usAgentType};
    if (!stChange.ucBySystem) {
        stChange.szUser = stAuthor.aucUserName;
        stChange.usSessionId = stAuthor.usSsnId;
        CFG_TerminalInfo2IPV4IPV6(stAuthor.auiTerminal, &stChange.stTerminal);
    }
    Log(stChange, DATASTORE_STARTUP, uiVrID, pstLocal);
}

void CFG_TerminalInfo2IPV4IPV6(const uint32_t *puiTerminal, CFG_TERMINAL_ADDR *pstAddr)
{
    if (!puiTerminal || !pstAddr)
        return;
    *pstAddr = {};
    // The first word picks the family: 17 copies the address from the following words, 16 takes
    // the next word alone. Another value leaves the result cleared above, all zero.
    if (puiTerminal[0] == TERMINAL_IPV6) {
        memcpy(pstAddr->aucIpv6, &puiTerminal[1], sizeof(pstAddr->aucIpv6));
        pstAddr->ucIsIpv6 = 1;
    } else if (puiTerminal[0] == TERMINAL_IPV4) {
        pstAddr->uiIpv4 = puiTerminal[1];
    }
}

// Without a transaction number nothing is sent. The debug line is written whether or not sending
// succeeded, and the result is returned after it.
uint32_t CFG_CfgEventNtfToApp(uint8_t ucType, uint8_t ucOper, uint32_t uiReason, uint32_t uiPara1, uint32_t uiPara2,
                              uint32_t uiPara3, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    const EventRec stRec = {ucType, ucOper, uiReason, {uiPara1, uiPara2, uiPara3}};
    uint32_t uiRet = CFG_MakeAndSendInnerConfigMsg(uiTransNo, EVENT_OPCODE, CFG_ACTION_EVENT_NOTICE, sizeof(stRec),
                                                   &stRec, EVENT_FIELD_NUM, 0, pstLocal);
    CFG_DEBUG("CFG Event notify to APP, ucType=%d, ucOper=0x%x, uiReason=%x, uiPara1=%x,uiPara2=%x,uiPara3=%x\r\n",
              ucType, ucOper, uiReason, uiPara1, uiPara2, uiPara3);
    return uiRet ? Fail(uiRet, "InnerConfigMsg") : CFG_OK;
}
