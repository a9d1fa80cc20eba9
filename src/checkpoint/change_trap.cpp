/*
 * Reports configuration changes from a timer instead of from the commit itself. At each tick
 * CFG_ConfigChgTrapTimeOut compares every virtual system's current configuration ID with
 * VsLastTrapConfigID, the last one reported. If they differ, the commit's change log record is
 * read and turned into an event, and applications are notified if policy wants it.
 * VsLastTrapConfigID moves on only when the report is finished with, which is what makes a failed
 * one come up again.
 */
#include "checkpoint/change_trap.h"

#include "backup/tell_standby.h"
#include "checkpoint/change_log.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/change_report.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

// The two events take different arguments: the first carries change times and terminal, the second
// the user name and TeiId. LogChange chooses by uiEditCfgLock.
constexpr uint32_t LOG_CHANGE = 135594006, LOG_CHANGE_BY_LOCK = 135598131;
constexpr int CHANGED_FROM = 0, CHANGED_TO = 10000; // as the management station expects it

// The changes since the last report: to the log, and to the standby, which forgets them too.
void ReportFlowList(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ReportConfigFlowList(uiLrID, uiVrID, pstLocal);
    TellStandby(CFG_BAKEVT_CONFIG_FLOW, pstLocal->pszCfgFlow, pstLocal);
}

uint32_t LogChange(uint32_t uiVrID, uint32_t uiUserConfigId, const CFG_CONFIG_CHG_LOG &stLog, CFG_LOCAL_DATA *pstLocal)
{
    // Arguments must match the format in number, order and type; %_datetime takes a pointer to the
    // time, not its value.
    if (!pstLocal->stPolicy.uiEditCfgLock)
        return SSP_EventLog(pstLocal->ThisCid, LOG_CHANGE, "%d%d%d%s%_datetime%_datetime%d%_VSID", uiUserConfigId,
                            CHANGED_FROM, CHANGED_TO, stLog.BaseTime, &stLog.DateTime, &stLog.FlowIDTime,
                            uint32_t{stLog.FlowIDAgent}, uiVrID);
    return SSP_EventLog(pstLocal->ThisCid, LOG_CHANGE_BY_LOCK, "%d%d%d%s%s%d%d%_VSID", uiUserConfigId, CHANGED_FROM,
                        CHANGED_TO, stLog.BaseTime, stLog.UserName, 0, uint32_t{stLog.TeiId}, uiVrID);
}

// What could not be reported is tried again at the next tick.
void TellChange(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiConfigId = DEP_VsUserConfigIDGet(stVrCb.uiLrID, stVrCb.uiVrID);
    // Only the latest ID counts. If 40 was reported last and three commits lead to 43 before the
    // tick, there is one report, for 43.
    if (uiConfigId == stVrCb.VsLastTrapConfigID)
        return;
    uint32_t uiRet = CFG_ReportConfigChangeTrap(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal);
    // A missing log record counts as done, since trying again would not bring it back. After other
    // errors the old ID stays, so the next tick finds the difference again.
    if (uiRet == CFG_OK || uiRet == PLT_ERR_NOT_FOUND)
        stVrCb.VsLastTrapConfigID = uiConfigId;
    else
        Fail(uiRet, "ReportConfig");
    // Runs whatever the report's result, so applications can get the same ID again while a report
    // is being retried.
    CFG_CfgChgNotifyToApp(stVrCb.uiVrID, uiConfigId, pstLocal);
}

} // namespace

uint32_t CFG_ConfigChgTrapTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Trap timer comes in: start to process trap.");
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // A virtual system served by another one is skipped here and gets no report of its own.
        if (ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) != stVrCb.uiVrID)
            continue;
        TellChange(stVrCb, pstLocal);
        // Independent of the ID comparison: a pending running change is reported even when
        // TellChange had nothing to do.
        if (stVrCb.stRunningChange.uiPending)
            CFG_ReportNetconfRunningChange(&stVrCb, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_ReportConfigChangeTrap(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiConfigId = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
    // An ID of 0 is taken to mean that the virtual system does not exist.
    if (uiConfigId == 0)
        return CFG_ERR_LRVR_NOT_EXSIT;
    uint32_t uiRet = CFG_ReportChgNotifyEventLog(uiLrID, uiVrID, uiConfigId, pstLocal);
    if (uiRet)
        CFG_DEBUG("\r\nWARNNING:CFG_ReportConfigChangeTrap ret=0x%08x,lrID=%d,vrId=%d,CfgChgFlowId=%d\r\n", uiRet,
                  uiLrID, uiVrID, uiConfigId);
    else
        CFG_DEBUG("CFG reports a config change trap, Lr%d-Vr%d, CurConfigFlowId=0x%x", uiLrID, uiVrID, uiConfigId);
    return uiRet;
}

uint32_t CFG_ReportChgNotifyEventLog(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiUserConfigId,
                                     CFG_LOCAL_DATA *pstLocal)
{
    // A failure here is only noted; the event below is still attempted.
    Report(CFG_SendFlowid2Netconf(uiLrID, uiVrID, uiUserConfigId, pstLocal), "SendFlowid");
    CFG_CONFIG_CHG_LOG stLog{};
    // The record is looked up by the last Ls configuration ID, while the event carries the user
    // configuration ID. The two must not be exchanged.
    uint32_t uiRet =
        CFG_GetConfigChgLogByFlowId(uiLrID, uiVrID, DEP_VsLastLsConfigIDGet(uiLrID, uiVrID), &stLog, pstLocal);
    if (uiRet == PLT_ERR_NOT_FOUND)
        CFG_DEBUG("\r\nWARNNING:CFG_ReportChgNotifyEventLog ret=0x%08x,lrID=%d,vrId=%d,CfgChgFlowId=%d\r\n", uiRet,
                  uiLrID, uiVrID, uiUserConfigId);
    if (uiRet)
        return Fail(uiRet, uiRet == PLT_ERR_NOT_FOUND ? "VsLsCkpNotExist" : "VsLsCkpErr");

    CMF_DATETIME stTime{};
    uint32_t uiTerminal = 0;
    if ((uiRet = DEP_GetUserCfgChangeTimeAndTerminal(uiLrID, uiVrID, &stTime, &uiTerminal)))
        Fail(uiRet, "GetTimeTerminal"); // the report goes without them
    // Copies only as many bytes as the record's time field has, so CMF_DATETIME must begin with
    // the same layout. Only this local copy changes, not the stored record.
    memcpy(&stLog.FlowIDTime, &stTime, sizeof(stLog.FlowIDTime));
    stLog.FlowIDAgent = uiTerminal;
    // With the edit lock policy on, only records with ChgType 0 become an event; others end here
    // with a note.
    if (pstLocal->stPolicy.uiEditCfgLock && stLog.ChgType != 0) {
        Note("NoQebCfgChg", stLog.ChgType);
        return uiRet;
    }
    uiRet = LogChange(uiVrID, uiUserConfigId, stLog, pstLocal);
    // The list is sent even if the event failed, but not under the edit lock policy.
    if (!pstLocal->stPolicy.uiEditCfgLock)
        ReportFlowList(uiLrID, uiVrID, pstLocal);
    return uiRet ? Fail(uiRet, "LOCKPOLICY") : CFG_OK;
}

uint32_t CFG_CfgChgNotifyToApp(uint32_t uiVrID, uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIELD_NUM = 2;
    uint32_t uiPolicy = 0, uiTransNo = CFG_TRANS_NONE;
    // An unreadable policy is treated like one that is off: nothing is sent and the caller sees
    // success.
    if (CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_TELL_APPLICATIONS, pstLocal) || uiPolicy == 0)
        return CFG_OK;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    const CFG_CFG_CHG_NOTIFY_REC stRec{uiVrID, uiUserConfigId};
    // FIELD_NUM must equal the number of members in CFG_CFG_CHG_NOTIFY_REC, here two.
    uint32_t uiRet = CFG_MakeAndSendInnerConfigMsg(uiTransNo, CFG_ATOM_ACTION, CFG_CLASS_CFG_CHG_NOTIFY, sizeof(stRec),
                                                   &stRec, FIELD_NUM, uiVrID, pstLocal);
    CFG_DEBUG("CFG CfgChgNotify to APP, Vr%d, CurConfigFlowId=0x%x", uiVrID, uiUserConfigId);
    return uiRet ? Fail(uiRet, "InnerConfigMsg") : CFG_OK;
}
