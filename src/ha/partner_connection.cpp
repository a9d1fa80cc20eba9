// How a start finds its partners together: the framework reports each of them up, a connection
// is opened to all at once, and when the last one stands the component's state machine moves on.
#include "ha/partner_connection.h"

#include <algorithm>
#include <cstdlib>

#include "debug/registration.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/peer/connection.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/named_timer.h"
#include "ha/awaited_partner.h"
#include "ha/open_request.h"
#include "ha/partner.h"
#include "ha/role/self_failure.h"
#include "ha/role/start_work.h"
#include "query/dispatch.h"
#include "rdm/partner.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "restore/source/chain.h"
#include "session/end_session.h"

namespace
{

// Handed to CFG_StartEcmDataReadyTimer; 1200000 ms are 20 minutes.
constexpr uint32_t ECM_READY_MS = 1200000;
// The numbers go to MIM_UpdateStartupPerfNode as they stand, so a changed value changes what the
// trace records.
enum PerfStep : uint32_t {
    DBMS_UP = 1,
    DBMS_CONNECTED = 2,
    ECM_UP = 4,
    ECM_CONNECTED = 5,
    ADM_UP = 7,
    ADM_CONNECTED = 8,
};
// Callers test for it before CFG_RunCompFsm, so it must stay different from the real events.
constexpr uint32_t NO_EVENT = 0;

void Mark(PerfStep enStep)
{
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_PARTNERS, 0, enStep);
}

// --- Partners come up ---------------------------------------------------------------------------

// One that has opened its connection before the last of them is up counts, too.
bool AreAllUp(CFG_LOCAL_DATA *pstLocal)
{
    // AdmState is one field for all parallel ADMs. That is enough here, because NoteAdm holds the
    // ADM event back until the expected number has been counted.
    return pstLocal->DbmsState >= CFG_PARTNER_UP && pstLocal->AdmState >= CFG_PARTNER_UP &&
           CFG_IsAllEcmStateSatisfied(CFG_ECM_UP, pstLocal);
}

// The larger value wins: 0 becomes 1 (up), while 2 (connected) stays 2. The subscription is ended
// in both cases.
uint32_t NoteUp(uint32_t &uiState, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    uiState = std::max(uiState, CFG_PARTNER_UP);
    return CFG_UnSubscribeCompStatus(uiCid, pstLocal);
}

// A dynamic ECM has a connection of its own, whatever state the component is in. One that is gone
// must not be chosen any more; its rules come back with it.
uint32_t OnDynamicEcm(const HAF_PARTNER_INFO &stInfo, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCid = stInfo.hSlaveId;
    if (stInfo.uiStatus == CFG_STATUS_UP) {
        CFG_SetEcmState(uiCid, CFG_ECM_UP, pstLocal);
        return CFG_CreatePartnerCompCocketConnect(uiCid, CFG_PARTNER_CONN_CAPACITY, pstLocal);
    }
    // The ECM is taken out under type 0 and then under each type that the selector holds; an entry
    // left behind could still be chosen.
    CFG_SLT_CB &stSelector = pstLocal->stEcmSlt.stSelector;
    CFG_SLT_DeleteComp(&stSelector, 0, uiCid);
    const VEC_VECTOR *pstTypes = stSelector.pstTypeVec;
    // The vector may be missing and may have empty places; both are passed over.
    for (uint32_t uiAt = 0; pstTypes && uiAt < pstTypes->uiActive; ++uiAt)
        if (const auto *pstType = static_cast<const CFG_SLT_TYPE_BLOCK *>(pstTypes->ppvIndex[uiAt]))
            CFG_SLT_DeleteComp(&stSelector, pstType->uiAgentCompType, uiCid);
    CFG_SetEcmState(uiCid, CFG_ECM_KNOWN, pstLocal);
    return CFG_OK;
}

// False while others of the parallel ADMs are still missing.
bool NoteAdm(const HAF_PARTNER_INFO &stInfo, CFG_LOCAL_DATA *pstLocal)
{
    PARALLEL_SELECTER &stAdm = pstLocal->stHa.stAdm;
    if (stInfo.uiStatus == CFG_STATUS_UP) {
        Mark(ADM_UP);
        CFG_DEBUG("Receive ADM state notify, PID=0x%x", stInfo.hSlaveId);
        SimpleParallelSelecter_AddOne(&stAdm, stInfo.hSlaveId);
    }
    // With uiExpected 2, the first ADM leaves the count at 1 and the answer is false; the second
    // brings it to 2 and the list is complete.
    if (stAdm.uiCount < stAdm.uiExpected)
        return false;
    // Sorting makes the order independent of which ADM reported first. The length is capped at the
    // size of the array, as uiCount itself is not bounded here. The lambda gives qsort the int
    // result that it expects.
    qsort(stAdm.auiCid, std::min<size_t>(stAdm.uiCount, std::size(stAdm.auiCid)), sizeof(stAdm.auiCid[0]),
          [](const void *a, const void *b) -> int { return CFG_SortComapreUint32(a, b); });
    return true;
}

// The event that a partner's status is for the state machine; NO_EVENT when it is none.
uint32_t PartnerEvent(const HAF_PARTNER_INFO &stInfo, CFG_LOCAL_DATA *pstLocal)
{
    // Has side effects: it marks trace steps and, through NoteAdm, counts ADMs. It must therefore
    // run for a notice even when its event is not going to be used. For an ECM it returns an event
    // whatever the status is; the caller drops those that are not up.
    const uint32_t uiCid = stInfo.hSlaveId;
    const bool bUp = stInfo.uiStatus == CFG_STATUS_UP;
    if (CFG_IsEcmPid(uiCid, 1, pstLocal)) {
        Mark(ECM_UP);
        // A standby gets the general subscribe event for an ECM, other roles the one for ECMs.
        return bUp && pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY ? CFG_COMP_EVENT_SUBSCRIBE_NOTIFY
                                                                         : CFG_COMP_EVENT_ECM_SUBSCRIBE_NOTIFY;
    }
    if (uiCid == pstLocal->uiDbmsCid) {
        if (bUp)
            Mark(DBMS_UP);
        return bUp ? CFG_COMP_EVENT_DBMS_SUBSCRIBE_NOTIFY : NO_EVENT;
    }
    if (CFG_IsPidByCompType(uiCid, CFG_COMP_TYPE_ADM, pstLocal))
        return NoteAdm(stInfo, pstLocal) ? CFG_COMP_EVENT_ADM_SUBSCRIBE_NOTIFY : NO_EVENT;
    return uiCid == pstLocal->stHa.uiIssuEcmCid ? CFG_COMP_EVENT_SUBSCRIBE_NOTIFY : NO_EVENT;
}

// The same four kinds that PartnerEvent tells apart, so the two must change together. The 1 leaves
// out dynamic ECMs, which OnDynamicEcm handles without the state machine.
bool IsPartnerOfStart(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsEcmPid(uiCid, 1, pstLocal) || uiCid == pstLocal->uiDbmsCid ||
           CFG_IsPidByCompType(uiCid, CFG_COMP_TYPE_ADM, pstLocal) || uiCid == pstLocal->stHa.uiIssuEcmCid;
}

// In other states a notice is still acknowledged and its ADM counted, but it does not reach the
// state machine.
bool WaitsForPartners(uint16_t usState)
{
    return usState == CFG_COMP_STATE_SUBSCRIBE_WAIT || usState == CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT ||
           usState == CFG_COMP_STATE_ISSU_SUBSCRIBE_WAIT;
}

// --- Connections --------------------------------------------------------------------------------

bool AreCoreConnected(CFG_LOCAL_DATA *pstLocal)
{
    // Being up (1) is not enough here, unlike in AreAllUp. The command line is left out, since a
    // restore from the database can begin without it.
    return pstLocal->DbmsState == CFG_PARTNER_CONNECTED && pstLocal->AdmState == CFG_PARTNER_CONNECTED &&
           CFG_IsAllEcmStateSatisfied(CFG_ECM_CONNECTED, pstLocal);
}

bool AreAllConnected(CFG_LOCAL_DATA *pstLocal)
{
    return AreCoreConnected(pstLocal) && pstLocal->CliState == CFG_PARTNER_CONNECTED;
}

// The text is replayed by the command line, which must be there first.
bool NeedsCommandLine(const CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiPolicy = pstLocal->CurrStartupPolicy;
    return uiPolicy == CFG_STARTUP_NORMAL_BUILDRUN || uiPolicy == CFG_STARTUP_INNER_BUILDRUN ||
           uiPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN;
}

// The event of the last connection, by the state that waits for it.
uint32_t ConnectOverEvent(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    // Called once all connections stand. A state that waits for none gives NO_EVENT, so a late
    // connection does not disturb a component that has already moved on.
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_ISSU_CONNECT_WAIT:
        CFG_EcmCocketConnectProc(uiPeerCid, pstLocal->CompState, pstLocal);
        return CFG_COMP_EVENT_ECM_CONNECT_NOTIFY;
    case CFG_COMP_STATE_SWITCH_CONNECT_WAIT:
        return CFG_COMP_EVENT_SWITCH_CONNECT_OVER;
    case CFG_COMP_STATE_CONNECT_WAIT:
        // The partner step of the startup trace ends here, so on a start that goes on without the
        // command line it stays open at that point.
        MIM_EndStartupPerfNode(CFG_STARTUP_NODE_PARTNERS);
        return NeedsCommandLine(pstLocal) ? CFG_COMP_EVENT_BUILDRUN_RESTORE_CONNECT_OVER
                                          : CFG_COMP_EVENT_DB_RESTORE_CONNECT_OVER;
    default:
        return NO_EVENT;
    }
}

// Moves the state machine on when it has the connections that it waits for; else it gets the given event.
uint32_t GoOnIfConnected(uint32_t uiPeerCid, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    // The event of the single partner is replaced here, not added: the machine runs once, with the
    // event that ends the wait, or not at all.
    if (AreAllConnected(pstLocal)) {
        CFG_DEBUG("[CFG_FSM] All partner comps are cocekt connected.");
        uiEvent = ConnectOverEvent(uiPeerCid, pstLocal);
        return uiEvent == NO_EVENT ? CFG_OK : CFG_RunCompFsm(pstLocal->CompState, uiEvent, nullptr, pstLocal);
    }
    // Example: DBMS and ADM are at 2, the ECMs are connected and CliState is 0. A start from the
    // database goes on at once; a buildrun start passes on the partner's own event and stays until
    // the command line has connected.
    if (pstLocal->CompState == CFG_COMP_STATE_CONNECT_WAIT && AreCoreConnected(pstLocal) &&
        !NeedsCommandLine(pstLocal)) {
        uint64_t ullStamp = 0;
        QEB_StartupStampGetTime(&ullStamp);
        QEB_StartupStampAdd(1, 0, "CFG Connect Over & Restore DB", ullStamp);
        uiEvent = CFG_COMP_EVENT_DB_RESTORE_CONNECT_OVER;
    }
    return uiEvent == NO_EVENT ? CFG_OK : CFG_RunCompFsm(pstLocal->CompState, uiEvent, nullptr, pstLocal);
}

// Only the first connection changes the state and marks the trace. As the ADMs share one state,
// the first of them to connect sets it for all.
uint32_t NoteConnected(uint32_t &uiState, const char *szAlready, PerfStep enStep)
{
    if (uiState < CFG_PARTNER_CONNECTED) {
        uiState = CFG_PARTNER_CONNECTED;
        Mark(enStep);
    } else {
        CFG_DEBUG("%s", szAlready);
    }
    return CFG_OK;
}

// *puiSwitch is set to 1 only after CFG_AutoExec has succeeded; on a failure it keeps the caller's
// value and the error is returned.
uint32_t BeginRestore(uint16_t usStage, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoExec(usStage, pstLocal))
        return Fail(uiRet, "CFG_AutoExec");
    *puiSwitch = 1;
    return CFG_OK;
}

} // namespace

uint32_t CFG_OnMsgHaMsgTypeIsSubscribe(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Acknowledged before it is read, so a notice that cannot be parsed is acknowledged too.
    HAF_PartnerStatusAck(pstMsg);
    HAF_PARTNER_INFO stInfo{};
    if (uint32_t uiRet = HAF_GetPartnerInfo(pstMsg, &stInfo))
        return Fail(uiRet, "GetPartnerInfo");
    CFG_DEBUG("[CFG_FSM]Partner comp 0x%x state %u notify", stInfo.hSlaveId, stInfo.uiStatus);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, &stInfo, 0, 0);
    // RDM sees the notice before it is sorted by sender. A failure there is reported but does not
    // keep this component from going on.
    Report(RDM_OnMsgHaMsgTypeIsSubscribe(uiSender, pstMsg, pstLocal), "RdmSubscribe");

    // Senders that a start does not wait for leave here: dynamic ECMs get their own connection,
    // the rest are treated as tool agents.
    if (!IsPartnerOfStart(stInfo.hSlaveId, pstLocal)) {
        if (CFG_IsDynEcmComp(stInfo.hSlaveId, pstLocal))
            return OnDynamicEcm(stInfo, pstLocal);
        return Report(CFG_ProcToolsStateNotify(pstMsg, &stInfo, pstLocal), "ProcTool");
    }
    // Worked out before the state is checked, because this is where the ADMs are counted; an ADM
    // that reports outside a waiting state would otherwise be missing from the count.
    const uint32_t uiEvent = PartnerEvent(stInfo, pstLocal);
    if (uiEvent == NO_EVENT || stInfo.uiStatus != CFG_STATUS_UP || !WaitsForPartners(pstLocal->CompState))
        return CFG_OK;
    // The handler gets the address of a local variable, so it may use the partner info during the
    // call but must not keep the pointer.
    if (uint32_t uiRet = CFG_RunCompFsm(pstLocal->CompState, uiEvent, &stInfo, pstLocal))
        return uiRet;
    // A connection that a partner has opened by itself is not reported once more.
    const bool bWaitsForConnections =
        pstLocal->CompState == CFG_COMP_STATE_CONNECT_WAIT || pstLocal->CompState == CFG_COMP_STATE_SWITCH_CONNECT_WAIT;
    // CompState is read again after the run, which may have changed it. With NO_EVENT nothing
    // happens unless the connections needed are already complete, for example when the last
    // partner connected before its up notice arrived.
    return bWaitsForConnections ? GoOnIfConnected(stInfo.hSlaveId, NO_EVENT, pstLocal) : CFG_OK;
}

// A notice other than up changes nothing and keeps the subscription, so that a later up notice can
// still arrive.
uint32_t CFG_ProcDbmsStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return pstInfo->uiStatus == CFG_STATUS_UP ? NoteUp(pstLocal->DbmsState, pstInfo->hSlaveId, pstLocal) : CFG_OK;
}

uint32_t CFG_ProcAdmStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return pstInfo->uiStatus == CFG_STATUS_UP ? NoteUp(pstLocal->AdmState, pstInfo->hSlaveId, pstLocal) : CFG_OK;
}

uint32_t CFG_ProcEcmStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (pstInfo->uiStatus != CFG_STATUS_UP)
        return CFG_OK;
    // A state beyond up must not be overwritten by the lower one. An unknown ECM satisfies every
    // state, so nothing is set for it either. The subscription is ended in all these cases.
    if (!CFG_IsEcmStateSatisfied(pstInfo->hSlaveId, CFG_ECM_UP, pstLocal)) // it may have connected already
        CFG_SetEcmState(pstInfo->hSlaveId, CFG_ECM_UP, pstLocal);
    return CFG_UnSubscribeCompStatus(pstInfo->hSlaveId, pstLocal);
}

// Keeps the list of tool agents that are up. A repeated up notice makes no second node, and a down
// notice for an agent without a node is ignored, so its connection is not closed a second time.
uint32_t CFG_ProcToolsStateNotify(DMS_MSG *pstMsg, const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCid = pstInfo->hSlaveId;
    const bool bKnown = CFG_SearchPartnerNode(uiCid, nullptr, pstLocal);
    if (pstInfo->uiStatus == CFG_STATUS_UP) {
        return Report(bKnown ? CFG_OK : CFG_CreatePartnerNode(uiCid, 0, pstLocal), "CreatePartner");
    }
    if (!bKnown)
        return CFG_OK;
    // When the command line goes down it keeps its node, while another agent loses it; the
    // disconnect follows for both.
    const uint32_t uiCliPid = CFG_GetPartnerCompCliPid(pstLocal);
    CFG_DEBUG("[CFG_ProcToolsStateNotify]CliPid : 0x%x, hSlaveId : 0x%x\n", uiCliPid, uiCid);
    // It stays subscribed to: one that is back before this notice is read makes its node again by the next.
    if (uiCid != uiCliPid)
        CFG_DeletePartnerNode(uiCid, pstLocal);
    return Report(CFG_DisconnectWithToolAgent(pstMsg, pstLocal), "Disconnect");
}

// Opens the connections in the order static ECMs, DBMS, ADMs. The first failure ends the loop and
// is returned; connections asked for before it are not taken back here.
uint32_t CFG_CreateAllPartnerCompsCocketConnect(CFG_LOCAL_DATA *pstLocal)
{
    auto Connect = [=](uint32_t uiCid) {
        return Report(CFG_CreatePartnerCompCocketConnect(uiCid, CFG_PARTNER_CONN_CAPACITY, pstLocal), "CreatePartner");
    };
    // A uiCid of 0 marks a free place. Dynamic ECMs are skipped because OnDynamicEcm connects them
    // when they report themselves up.
    for (const CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot)
        if (stSlot.uiCid && !stSlot.isDyn)
            if (uint32_t uiRet = Connect(stSlot.uiCid))
                return uiRet;
    if (pstLocal->uiDbmsCid)
        if (uint32_t uiRet = Connect(pstLocal->uiDbmsCid))
            return uiRet;
    DEP_PID_LIST stAdms{};
    if (uint32_t uiRet = DEP_SelectParallelPid(CFG_COMP_TYPE_ADM, &stAdms))
        return Fail(uiRet, "SelectParallel");
    // The loop below still reads puiPid, so adms has to live until the loop has ended, early
    // returns included.
    Block<uint32_t> adms(stAdms.puiPid);
    for (uint32_t uiAt = 0; uiAt < stAdms.usCount; ++uiAt)
        if (uint32_t uiRet = Connect(stAdms.puiPid[uiAt]))
            return uiRet;
    return CFG_OK;
}

// CFG_OK means that the connection has been requested, not that it stands: no partner state
// changes here. That happens when CFG_CocketConnectProc is called for the peer.
uint32_t CFG_CreatePartnerCompCocketConnect(uint32_t uiCid, uint32_t uiCapacity, CFG_LOCAL_DATA *pstLocal)
{
    // Both ends use the same sub-interface and differ only in the component.
    const CFG_COCKET_ADDR stPeer = CocketAddr(CFG_SUBINTF_CFG, uiCid);
    const CFG_COCKET_ADDR stOwn = CocketAddr(CFG_SUBINTF_CFG, pstLocal->ThisCid);
    CFG_COCKET_NODE *pstNode = nullptr;
    if (uint32_t uiRet = CFG_CfgiConnCocketGet(uiCid, &stPeer, &stOwn, uiCapacity, &pstNode, pstLocal))
        return Fail(uiRet, "CfgiConnCocket");
    CO_CocketSetAckOptimizeFlag(pstNode->pvCocket, 0);
    CFG_DEBUG("Create connect req for partner 0x%x.", uiCid);
    return CFG_OK;
}

uint32_t CFG_CocketConnectProc(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    Note("CfgCoConn", uiPeerCid);
    CFG_DEBUG("[CFG_FSM] Cocket connected with 0x%x.", uiPeerCid);
    AnswerForLost(uiPeerCid, pstLocal);
    // Taken before the handlers below change the states. Read afterwards, it could not tell the
    // last missing connection from a partner that connects again.
    const bool bWereAll = AreAllConnected(pstLocal);
    const uint16_t usState = pstLocal->CompState;
    uint32_t uiEvent = NO_EVENT;
    // The first four kinds run their handler and then go on to the state machine. The other board
    // and dynamic ECMs return from their branch, as no start waits for them.
    if (CFG_IsPidByCompType(uiPeerCid, CFG_COMP_TYPE_ADM, pstLocal)) {
        CFG_AdmCocketConnectProc(uiPeerCid, usState, pstLocal);
        uiEvent = CFG_COMP_EVENT_ADM_CONNECT_NOTIFY;
    } else if (uiPeerCid == pstLocal->uiDbmsCid) {
        CFG_DbmsCocketConnectProc(uiPeerCid, usState, pstLocal);
        uiEvent = CFG_COMP_EVENT_DBMS_CONNECT_NOTIFY;
    } else if (CFG_IsEcmPid(uiPeerCid, 1, pstLocal) || uiPeerCid == pstLocal->stHa.uiIssuEcmCid) {
        CFG_EcmCocketConnectProc(uiPeerCid, usState, pstLocal);
        uiEvent = CFG_COMP_EVENT_ECM_CONNECT_NOTIFY;
    } else if (uiPeerCid == CFG_GetPartnerCompCliPid(pstLocal)) {
        // Both fields are set before the handler runs, so it already finds the new command line in
        // the local data.
        pstLocal->uiCliCid = pstLocal->CliPid = uiPeerCid;
        CFG_CliCocketConnectProc(uiPeerCid, usState, pstLocal);
        uiEvent = CFG_COMP_EVENT_CLI_CONNECT_NOTIFY;
    } else if (uiPeerCid == pstLocal->PeerCid) {
        // Only the active board acts on the connection to its peer; on the other one it is
        // accepted without further work.
        return IsActiveBoard(pstLocal) ? CFG_BackupConnectProc(uiPeerCid, usState, pstLocal) : CFG_OK;
    } else {
        return CFG_IsDynEcmComp(uiPeerCid, pstLocal) ? CFG_EcmCocketConnectProc(uiPeerCid, usState, pstLocal) : CFG_OK;
    }
    // Everything was connected before this one, so it is a reconnect. The machine has had its
    // event and must not get it again.
    if (bWereAll)
        return CFG_OK;
    return GoOnIfConnected(uiPeerCid, uiEvent, pstLocal);
}

uint32_t CFG_DbmsCocketConnectProc(uint32_t, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    return NoteConnected(pstLocal->DbmsState, "[CFG_FSM]Dbms is already cocket connnected.", DBMS_CONNECTED);
}

uint32_t CFG_AdmCocketConnectProc(uint32_t uiAdmCid, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    // Tested before NoteConnected sets the state, or it would hold for the first ADM as well. With
    // two ADMs, the first finds the state below 2 and sets it; the second finds 2 and is asked
    // here.
    if (pstLocal->AdmState >= CFG_PARTNER_CONNECTED)
        AskNewPartner(uiAdmCid, pstLocal);
    return NoteConnected(pstLocal->AdmState, "[CFG_FSM]Adm is already cocket connnected.", ADM_CONNECTED);
}

uint32_t CFG_CliCocketConnectProc(uint32_t, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    // Stopped on a repeated connection too, before the state is looked at.
    CFG_TimerBuildrunCli_Stop(pstLocal);
    if (pstLocal->CliState < CFG_PARTNER_CONNECTED)
        pstLocal->CliState = CFG_PARTNER_CONNECTED;
    else
        CFG_DEBUG("[CFG_FSM]Cli is already cocket connnected.");
    return CFG_OK;
}

uint32_t CFG_EcmCocketConnectProc(uint32_t uiPeerCid, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    // True for a known ECM that had already reached connected, thus one that connects again. It
    // has to be read before the next statement sets that state. The test for a known ECM is needed
    // because unknown ones satisfy every state.
    const bool bNew =
        CFG_IsEcmPid(uiPeerCid, 0, pstLocal) && CFG_IsEcmStateSatisfied(uiPeerCid, CFG_ECM_CONNECTED, pstLocal);
    CFG_SetEcmState(uiPeerCid, CFG_ECM_CONNECTED, pstLocal);
    if (bNew) {
        ForgetCancelsOf(uiPeerCid, pstLocal);
        AskNewPartner(uiPeerCid, pstLocal);
    }
    // The ECM at location 1 counts as ready as soon as it is connected: it goes from 2 straight to
    // 4, with no request and no timer.
    if (uiPeerCid == CFG_GetComponetIDByLoc(CFG_COMP_TYPE_ECM, 1)) {
        CFG_SetEcmState(uiPeerCid, CFG_ECM_DATA_READY, pstLocal);
    } else if (CFG_IsPartnerEcmInactive(uiPeerCid, pstLocal)) {
        // An ECM switched off by a rule gets 5, which includes the lower states, so waiting for
        // all ECMs is not held up by it. No data-ready request is sent, as with the ECM at
        // location 1.
        CFG_SetEcmState(uiPeerCid, CFG_ECM_INACTIVE, pstLocal);
        return CFG_OK;
    } else {
        // The other ECMs stay at connected until they are ready; the timer limits how long that
        // may take.
        CFG_SendDataReadyReq(uiPeerCid, 0, CFG_DATA_READY_ECM, pstLocal);
        CFG_StartEcmDataReadyTimer(ECM_READY_MS, pstLocal);
    }
    Mark(ECM_CONNECTED);
    return CFG_OK;
}

// Records one partner as up and, when it was the last, opens all connections. Until then it
// returns CFG_OK without touching *puiSwitch, so the component goes on waiting for the next
// notice.
uint32_t CFG_Comp_SubscribeNotifyOnSubscribeWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstInfo = static_cast<const HAF_PARTNER_INFO *>(pvArg);
    if (!pstInfo || !puiSwitch)
        return Fail(CFG_ERR_COMPMSG_INVALID, "PartnerInfo");
    const uint32_t uiCid = pstInfo->hSlaveId;
    if (CFG_IsEcmPid(uiCid, 1, pstLocal))
        CFG_ProcEcmStateNotify(pstInfo, 0, pstLocal);
    else if (uiCid == pstLocal->uiDbmsCid)
        CFG_ProcDbmsStateNotify(pstInfo, 0, pstLocal);
    else if (CFG_IsPidByCompType(uiCid, CFG_COMP_TYPE_ADM, pstLocal))
        CFG_ProcAdmStateNotify(pstInfo, 0, pstLocal);
    else
        return CFG_OK;
    if (!AreAllUp(pstLocal)) {
        CFG_DEBUG("[CFG_FSM]All partner comps are not already avivable.");
        return CFG_OK;
    }
    CFG_DEBUG("[CFG_FSM]All partner comps are aviable.");
    // Nobody is subscribed to any more, so no further notice would bring another try.
    uint32_t uiRet = Report(CFG_CreateAllPartnerCompsCocketConnect(pstLocal), "CreateAll");
    // The buildrun restore is started only when all connections have been requested. If either
    // step fails, the start is reported as stopped and *puiSwitch stays as it was.
    if (uiRet == CFG_OK)
        uiRet = Report(CFG_StartVrBuildrunRestore(pstLocal), "StartBR");
    if (uiRet) {
        ReportStartStopped(uiRet, "Connect partner comps failed", "CFG connect partner comps failed", pstLocal);
        return uiRet;
    }
    *puiSwitch = 1;
    return CFG_OK;
}

// The check reads only the stored partner states, so it serves a switch-over just as it does a
// start.
uint32_t CFG_Comp_SubscribeNotifyOnSwitchSubscribeWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_Comp_SubscribeNotifyOnSubscribeWait(pvArg, puiSwitch, pstLocal);
}

// Differs from the buildrun variant in the stage given to CFG_AutoExec: here the stage for
// restored data, there the one before the buildrun.
uint32_t CFG_Comp_DBRestoreConnectOverOnConnectWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return BeginRestore(CFG_AUTOEXEC_RESTORED, puiSwitch, pstLocal);
}

uint32_t CFG_Comp_BuildrunRestoreConnectOverOnConnectWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return BeginRestore(CFG_AUTOEXEC_BEFORE_BUILDRUN, puiSwitch, pstLocal);
}

int32_t CFG_SortComapreUint32(const void *pvA, const void *pvB)
{
    return CFG_CompareUint32(pvA, pvB);
}
