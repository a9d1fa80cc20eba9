/*
 * Reacts to what the connection service reports about links to peers and sends the messages that
 * were pooled until their peer could take them. An accepted link gets a node in the local data,
 * found later by the peer's address; its state and its accepted mark decide how later events are
 * treated. When a link is connected or can send, the queues for that peer are drained, and the
 * outcome of a send goes through an action table that may produce a response to the waiting agent.
 * Received messages go to the general message handler, at once or after a CPU limit lets them
 * through. The queues live in the local data and are shared by all links, so a queue is matched to
 * a link by the peer's id.
 */
#include "frame/entry/connection_events.h"

#include "frame/entry/dispatch.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/connection.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/local_data.h"
#include "ha/open_request.h"
#include "ha/partner_connection.h"
#include "rdm/partner.h"

// A row applies when message type, transaction type and event all match. Successful sending has an
// action for CFG_CFGI_MID_ALTER alone; the other rows act on a failed send.
const CFG_REL_ACTION_ROW g_astCfgRelActionTbl[4] = {
    {CFG_CFGI_MID_ALTER, CFG_MSGTRANS_TYPE_ORG_REQ, CFG_REL_SEND_FAILED, CFG_REL_MtnReqSendFail},
    {CFG_CFGI_MID_ALTER, CFG_MSGTRANS_TYPE_ORG_REQ, CFG_REL_SENT, CFG_REL_MidAlterOrgReqSend},
    {CFG_CFGI_CANCEL, CFG_MSGTRANS_TYPE_ORG_REQ, CFG_REL_SEND_FAILED, CFG_REL_MtnReqSendFail},
    {CFG_CFGI_MID_INPUT_DATA, CFG_MSGTRANS_TYPE_ORG_REQ, CFG_REL_SEND_FAILED, CFG_REL_MtnReqSendFail},
};

namespace
{

constexpr uint32_t WINDOW = 100;
// The service passes these as plain numbers, so the values are part of the interface and must not
// be renumbered.
enum Event : uint32_t { CONNECTED = 0, CAN_SEND = 1, RECEIVED = 2, CLOSED = 3 };

// A primary refuses whatever IsOwnId counts as its own, a standby just its exact component id. In
// other roles nothing is refused.
bool IsSelf(uint32_t uiPeerCid, const CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucRole = pstLocal->stBackupCb.HaRole;
    if (ucRole == CFG_HA_ROLE_MASTER && IsOwnId(uiPeerCid, pstLocal)) {
        CFG_DEBUG("primary cfg can not support connet with self.");
        return true;
    }
    if (ucRole == CFG_HA_ROLE_STANDBY && uiPeerCid == pstLocal->ThisCid) {
        CFG_DEBUG("backup cfg can not support connet with self.");
        return true;
    }
    return false;
}

// One message out of a connection, handled like any other.
uint32_t TakeIn(void *pvCocket, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstBlock = nullptr;
    if (uint32_t uiRet = CO_MsgRecv(pstLocal->pvCoInst, pvCocket, &pstBlock)) {
        CFG_DEBUG("\r\n\r\nAn error occurred! File: %s, Line: %d, ErrNo: 0x%08x.", __FILE__, __LINE__, uiRet);
        return uiRet;
    }
    // The received block is wrapped before the conversion runs, so it has an owner even when the
    // conversion yields null and the function leaves early.
    Msg block(pstBlock), msg(CO_KalvoMsgCreateByCoMsg(pstBlock, pstLocal->ThisCid));
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "KalvoMsgCreate");
    // By now the message is out of the connection, so a handling error is reported but not
    // returned: the result tells whether a message was taken in, not whether it was carried out.
    Report(CFG_SysDefMsgProc(msg.get(), pstLocal), "SysDefMsgProc");
    return CFG_OK;
}

uint32_t OnReceived(CFG_COCKET_NODE *pstNode, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG cocket 0x%x on recv.\r\n", uiPeerCid);
    // What is held back stays in the connection until the limit's timer takes it in.
    if (pstNode->uiAccepted) {
        // Both limits are asked before anything is read from the connection, since a message
        // already received could not be left there. Links that this side opened skip them. A
        // nonzero answer goes back to the service as the result of the event.
        if (uint32_t uiHold = CFG_CpuLimitExec(0, pstLocal))
            return uiHold;
        if (uint32_t uiHold = CFG_AccessOperCpuLimitExec(uiPeerCid, pstLocal))
            return uiHold;
    }
    return TakeIn(pstNode->pvCocket, pstLocal);
}

void OnClosed(CFG_COCKET_NODE *pstNode, uint32_t uiPeerCid, const CFG_COCKET_ADDR &stOwn, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG cocket 0x%x close.", uiPeerCid);
    pstNode->uiState = CFG_COCKET_CLOSED;
    // The side that opened a link restores it. For an accepted link the peer has to connect again,
    // and reconnecting from here too could give two links between the same pair.
    if (pstNode->uiAccepted)
        return;
    if (CO_CocketGetCloseReason(pstNode->pvCocket) == PLT_CO_PEER_DOWN) {
        CFG_DEBUG("CFG cocket 0x%x peer down.", uiPeerCid);
        return;
    }
    // The existing node is handed in along with the own address of the closed link, so the new
    // attempt starts from the same endpoint.
    uint32_t uiRet = CFG_CfgiCocketConnect(uiPeerCid, &stOwn, pstNode, pstLocal);
    CMF_DBG_Report(0, uiRet, uiPeerCid, 0, "CfgCoReConn", __FILE__, __LINE__, __func__);
}

// Sends one pooled message; the copy tells the action what became of it.
uint32_t SendPooled(DMS_MSG *pstMsg, void *pvCocket, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    // The copy is made before the byte order is changed in place and before the message is handed
    // to the service. The action needs the header fields in host order, after pstMsg may be gone.
    Msg copy(CFG_CopyMsg(pstMsg));
    if (!copy) {
        DMS_MsgFree(pstMsg);
        Fail(CFG_ERR_MALLOC_FAILED, "CopyMsg");
        // The message is dropped, yet the result is CFG_OK: an error would make the pool discard
        // the rest of the queue.
        return CFG_OK;
    }
    uint8_t ucIntf = CFG_CommMsgIntfGet(pstMsg), ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    CFG_DEBUG("Send a msg %u transno %u intf %u subintf %u to 0x%x", pstMsg->ucMsgType, MsgTransNo(pstMsg), ucIntf,
              ucSubIntf, uiPeerCid);
    if (CMF_IsCfgiNeedTranslate(ucIntf, ucSubIntf, pstMsg->ucMsgType))
        CMF_CFGI_ConvertMsgHTON(pstMsg);
    uint32_t uiRet = CO_KalvoMsgSend(pstLocal->pvCoInst, pvCocket, pstMsg, nullptr);
    // After a busy result the message is freed here. After other results pstMsg is not touched
    // again, and the steps below work on the copy.
    if (uiRet == PLT_CO_BUSY)
        DMS_MsgFree(pstMsg);
    else if (uiRet == CFG_OK)
        NoteRequest(uiPeerCid, copy.get(), pstLocal);
    // Any nonzero send result, busy included, counts as a failed send for the action. A send error
    // outranks an action error, which is logged but not returned.
    uint32_t uiActionRet = CFG_REL_MsgHandler(copy.get(), uiRet ? CFG_REL_SEND_FAILED : CFG_REL_SENT, pstLocal);
    if (uiRet)
        return Fail(uiRet, "KalvoMsgSend");
    if (uiActionRet)
        Fail(uiActionRet, "REL_MsgHandler");
    return CFG_OK;
}

} // namespace

void CFG_CocketAcceptNotify(void *, const CFG_COCKET_ADDR *pstPeer, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPeer || !pstLocal || IsSelf(uiPeerCid, pstLocal))
        return;
    // A peer that connects again from the same address gets its old node back; a node is created
    // just when none is found.
    CFG_COCKET_NODE *pstNode = CFG_GetCfgiCocketNode(pstPeer, nullptr, pstLocal);
    if (!pstNode) {
        if (uint32_t uiRet = CFG_CreateCfgiCocketNode(pstPeer, WINDOW, &pstNode, pstLocal)) {
            Fail(uiRet, "cfgCrCofail");
            return;
        }
    }
    uint32_t uiRet = CO_CocketAccept(pstLocal->pvCoInst, pstNode->pvCocket);
    CMF_DBG_Report(0, uiRet, uiPeerCid, 0, "cfgCoAccept", __FILE__, __LINE__, __func__);
    if (uiRet) {
        Fail(uiRet, "CocketAccept");
        return;
    }
    // The link counts as connected only after the CONNECTED event. The accepted mark is what makes
    // OnReceived apply the CPU limits and OnClosed refrain from reconnecting.
    pstNode->uiState = CFG_COCKET_ASKED;
    pstNode->uiAccepted = 1;
    CFG_DEBUG("cfg cocket 0x%x accept.", uiPeerCid);
}

uint32_t CFG_CocketNotify(uint32_t uiEvent, void *pvCocket, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvCocket || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCocket");
    uint32_t uiPeerCid = CO_CocketGetPeerCid(pvCocket);
    CFG_COCKET_ADDR stPeer{}, stOwn{};
    CO_CocketGetAddr(pvCocket, &stPeer, &stOwn);
    // The node is looked up by address, not by component id. Events of a link without a node are
    // ignored and still answered with CFG_OK.
    CFG_COCKET_NODE *pstNode = CFG_GetCfgiCocketNode(&stPeer, nullptr, pstLocal);
    if (!pstNode) {
        CFG_DEBUG("The cocket of 0x%x is not exist.", uiPeerCid);
        return CFG_OK;
    }
    switch (uiEvent) {
    case CONNECTED:
        CFG_DEBUG("CFG cocket 0x%x connected.", uiPeerCid);
        pstNode->uiState = CFG_COCKET_CONNECTED;
        // A failure here is reported and does not keep the waiting messages from being sent.
        Report(CFG_CocketConnectProc(uiPeerCid, pstLocal), "CocketConnectProc");
        return CFG_REL_CfgMsgPool_SendAllByCocket(pvCocket, pstLocal);
    case CAN_SEND:
        CFG_DEBUG("CFG cocket 0x%x on send.", uiPeerCid);
        pstNode->uiState = CFG_COCKET_CONNECTED;
        return CFG_REL_CfgMsgPool_SendAllByCocket(pvCocket, pstLocal);
    case RECEIVED:
        return OnReceived(pstNode, uiPeerCid, pstLocal);
    case CLOSED:
        OnClosed(pstNode, uiPeerCid, stOwn, pstLocal);
        return CFG_OK;
    default:
        return CFG_OK;
    }
}

uint32_t CFG_REL_CfgMsgPool_SendAllByCocket(void *pvCocket, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvCocket || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCocket");
    uint32_t uiPeerCid = CO_CocketGetPeerCid(pvCocket);
    DLL_LIST &stQueues = pstLocal->stMsgPool.stQueues;
    // The body may unlink and destroy the current queue, so the iteration must not need that queue
    // to find the next one.
    for (CFG_CO_MSG_QUEUE &stQueue : ListOf<CFG_CO_MSG_QUEUE>(stQueues)) {
        CFG_DEBUG("[CFG_REL_CfgMsgPool_SendAllByCocket]hNodeAppCid 0x%x, hCoPeerCid 0x%x.", stQueue.uiPeerCid,
                  uiPeerCid);
        if (stQueue.uiPeerCid != uiPeerCid)
            continue;
        CFG_SESSION_CB *pstSession = nullptr;
        // A queue with CFG_SESSION_NONE belongs to no session and so never counts as gone. Other
        // lookup errors do not make a queue gone either.
        bool bGone = stQueue.usSessionId != CFG_SESSION_NONE &&
                     DEP_GetSession(stQueue.usSessionId, &pstSession) == CFG_ERR_SESSION_IS_NOT_EXIST;
        // The order matters: a queue whose session is gone is dropped without sending. If 5
        // messages wait and the link takes 3, the send returns CFG_OK, 2 remain, and the queue
        // stays for the next CAN_SEND. A nonzero result ends the queue with whatever is left in
        // it.
        bool bDone =
            bGone || CFG_REL_CfgMsgQueue_SendAll(&stQueue, pvCocket, pstLocal) || CFG_MsgQueue_IsNull(&stQueue);
        if (bDone) {
            // The link is a member of the queue, so it has to leave the list before the queue is
            // destroyed.
            PLT_ListRemove(&stQueues, &stQueue.stLink);
            CFG_MsgQueue_Destruct(&stQueue, pstLocal);
        }
    }
    return CFG_OK;
}

uint32_t CFG_REL_CfgMsgQueue_SendAll(CFG_CO_MSG_QUEUE *pstQueue, void *pvCocket, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiPeerCid = CO_CocketGetPeerCid(pvCocket), uiRet = CFG_OK;
    // Readiness is checked before the pop, so a message stays queued while the link is full. A
    // failed send does not end the loop, and the result is that of the last message handled.
    while (CO_CocketCanSend(pvCocket)) {
        DMS_MSG *pstMsg = nullptr;
        CFG_MsgQueue_PopFront(pstQueue, &pstMsg, pstLocal);
        if (!pstMsg)
            break;
        uiRet = SendPooled(pstMsg, pvCocket, uiPeerCid, pstLocal);
    }
    return uiRet;
}

uint32_t CFG_REL_MsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    // The key holds the interface in the high byte and the subinterface in the low one: interface
    // 2 with subinterface 5 would give 0x0205.
    switch (CFG_CommMsgRecvIIDGet(pstMsg)) {
    case CFG_INTF_SMP << 8 | CFG_SUBINTF_APPCFG:
        return RDM_REL_AppcfgiMsgHandler(pstMsg, uiEvent, pstLocal);
    case CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG:
        return CFG_REL_CfgiMsgHandler(pstMsg, uiEvent, pstLocal);
    default:
        return CFG_OK;
    }
}

uint32_t CFG_REL_CfgiMsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucPhase = CMF_GetTransType(pstMsg);
    CFG_REL_ACTION_FN *pfnAction = nullptr;
    // The search does not stop at a match, so of two rows with the same key the later one would
    // win.
    for (const CFG_REL_ACTION_ROW &stRow : g_astCfgRelActionTbl)
        if (stRow.usMsgType == pstMsg->ucMsgType && stRow.usTransType == ucPhase && stRow.uiEvent == uiEvent)
            pfnAction = stRow.pfn;
    // Having no action is normal, as for a CFG_CFGI_CANCEL that was sent, and is no error.
    if (!pfnAction) {
        CFG_DEBUG("There is no handle func for msg type %u, transtype %u, evt %u.", pstMsg->ucMsgType, ucPhase,
                  uiEvent);
        return CFG_OK;
    }
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = pfnAction(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), pstLocal, &pstRsp);
    if (uiRet)
        Fail(uiRet, "g_astCfgRel");
    // A response may exist even when the action failed, and it is sent then too. If sending it
    // fails, that error replaces the action's.
    if (!pstRsp)
        return uiRet;
    // The answer names the component that the message was meant for.
    uint32_t uiReceiver = CfgiHead(pstRsp)->uiSenderId;
    CfgiHead(pstRsp)->uiSenderId = CFG_CommMsgRecvIdGet(pstMsg);
    if (uint32_t uiSendRet = CFG_MsgSend(uiReceiver, pstRsp, pstLocal))
        return Fail(uiSendRet, "CFG_MsgSend");
    return uiRet;
}

uint32_t CFG_ProcFirstCoMsg(CFG_COCKET_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstNode || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ProcFirstCoMsg");
    // Calls TakeIn directly and asks no limit again, so it is for the caller to decide that the
    // message may pass now.
    if (uint32_t uiRet = TakeIn(pstNode->pvCocket, pstLocal))
        return Fail(uiRet, "ProcFirstCoMsg");
    return CFG_OK;
}
