// From the framework's call to the handler of one message.
//
// Interface and sub-interface choose the row of g_astCfgSubIfTbl; its handler looks the message
// type up in a table of its own and sends what the type's handler leaves as a response. Whatever
// became of the message, requests that have waited are then offered to their queues again.
#include "frame/entry/dispatch.h"

#include "checkpoint/delete_checkpoint.h"
#include "debug/display/message_print.h"
#include "debug/query/relayed_answer.h"
#include "debug/registration.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace/packet_trace.h"
#include "file/save/save_worker.h"
#include "frame/entry/admission.h"
#include "frame/entry/session_machine.h"
#include "frame/entry/test_scene.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/peer/flow_control.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/queue/queue_inspection.h"
#include "frame/queue/queue_schedule.h"
#include "frame/queue/resend_queue.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/channel.h"
#include "ha/data_ready.h"
#include "ha/open_request.h"
#include "ha/partner_connection.h"
#include "ha/role/batch_end.h"
#include "ha/role/start_work.h"
#include "ha/role/step_down.h"
#include "ha/role/take_over.h"
#include "ha/smoothing/full_sync.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/location_verification.h"
#include "platform/log/flow_log.h"
#include "platform/log/track.h"
#include "platform/messaging/directory.h"
#include "query/application/data_request.h"
#include "query/application/file_request.h"
#include "query/application/slot_persistence.h"
#include "query/difference_sync.h"
#include "query/dispatch.h"
#include "query/inner/inner_config.h"
#include "rdm/consumer.h"
#include "rdm/generator.h"
#include "restore/class_restore.h"
#include "restore/replay/buildrun.h"
#include "restore/smooth_over.h"
#include "restore/translation/translation_task.h"
#include "session/delete_session.h"
#include "session/edit_session.h"
#include "session/system_session.h"
#include "vs/config_restore.h"

namespace
{

// Sub-interfaces under CFG_INTF_SSP, as the rows of g_astCfgSubIfTbl use them. SSP_HA and
// SSP_HA_ORDER lead to the same handler, so a change there touches both.
enum SSP_SUBINTF : uint8_t {
    SSP_FLOW_RELEASE = 0x07,
    SSP_HA = 0x20,
    SSP_UPGRADE = 0x21,
    SSP_HA_ORDER = 0x24,
    SSP_FILE_TRANSFER = 0x2B,
};

// Keys of the application tables. APP_UPDATE is 0, the same key as the closing row of those
// tables, so the end of a table can be told only by its null handler and not by its key.
// APP_TEST_PRECOMMIT stands only in the test stub table.
enum APPCFGI_MSG_TYPE : uint8_t {
    APP_UPDATE = 0,
    APP_INNER_CONFIG = 1,
    APP_ACTION = 2,
    APP_QUERY = 3,
    APP_GET_FILE = 4,
    APP_GET_DATA = 5,
    APP_DB_READY = 7,
    APP_LOC_VERIFY = 11,
    APP_PERSIST_DONE = 13,
    APP_RDM_SUBSCRIBE = 15,
    APP_RDM_QUERY = 16,
    APP_REF_ACTION = 18,
    APP_TEST_PRECOMMIT = 19,
    APP_MONITOR = 0x79,
};

constexpr uint8_t RESERVED_TYPE = 38;          // known to the session machine, which has no row for it
constexpr uint32_t ERR_NOT_TAKEN = 0x0080132B; // recorded like an unknown message
constexpr uint32_t MEM_WARN_BYTES = 50 * 1024 * 1024;
// Least length a message of the other board needs before Monitor reads its fields: two bytes at
// offset 8 and four at offset 20, which end at 24.
constexpr uint32_t HA_HEAD = 28;

constexpr uint32_t PERF_REVERSE_APP = 78, PERF_REVERSE_PKT_TRACE = 81;

#pragma pack(push, 1)
// Laid over the message from its first byte. Packing keeps the compiler from inserting gaps, and
// the assertion below pins the thread's identity to offset 40, right behind the header.
struct ThreadFinish {
    CFG_CFGI_MSG_HDR stHead;
    MTHREAD_ID stThread;
};
// 12 bytes in all: the kind, seven spare bytes, and the id at offset 8. The spare bytes must stay,
// since packing leaves no gap of its own.
struct FlowRelease {
    uint8_t ucKind; // 1: may send again
    uint8_t aucSpare[7];
    uint32_t uiCid;
};
#pragma pack(pop)
static_assert(offsetof(ThreadFinish, stThread) == 40 && offsetof(FlowRelease, uiCid) == 8);

// Copies a value out of the message instead of casting a pointer, because the offset need not suit
// the alignment of T. It does not look at the message's length: the caller has to compare that
// with the end of the field first.
template <class T> T Read(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    T value;
    memcpy(&value, reinterpret_cast<const uint8_t *>(pstMsg) + uiOffset, sizeof(value));
    return value;
}

// Joins both numbers to one key, the interface in the high byte: 2 and 0x20 give 0x0220. Being
// constexpr, it can also serve as a case label, as in Monitor.
constexpr uint16_t Iid(uint8_t ucIntf, uint8_t ucSubIntf)
{
    return ucIntf << 8 | ucSubIntf;
}
uint16_t Iid(const DMS_MSG *pstMsg)
{
    return Iid(CFG_CommMsgIntfGet(pstMsg), CFG_CommMsgSubIntfGet(pstMsg));
}

// CFG_CompMsgProc calls this in a pair, "in" and "end", for messages that are not timers. An "in"
// without its "end" means that the message left early: taken by the dispatcher, not convertible,
// or a duplicate.
void DebugEntry(const char *szWhere, const DMS_MSG *pstMsg)
{
    CFG_DEBUG("CFG_CompMsgProc %s, hAppSendID = 0x%x, MsgType= %u, usSessionId = %u, usTransType = %u", szWhere,
              CFG_CommMsgSendIdGet(pstMsg), CMF_GetMsgType(pstMsg), CMF_GetSessionID(pstMsg), CMF_GetTransType(pstMsg));
}

// What arrives in network order is put right once, here. A message that cannot be is dropped.
uint32_t ToHostOrder(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucIntf = CFG_CommMsgIntfGet(pstMsg), ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    uint16_t usIid = Iid(ucIntf, ucSubIntf);
    // Application messages take this way only while HaRole is 0. In another role they fall through
    // to the last test of this function, which decides by interface and type.
    bool bApp = usIid == Iid(CFG_INTF_SMP, CFG_SUBINTF_APPCFG) && pstLocal->stBackupCb.HaRole == 0;
    bool bPktTrace = usIid == Iid(CFG_INTF_SSP, CFG_SUBINTF_PKT_TRACE) && pstMsg->ucMsgType == CFG_PKT_MSG_NOTICE;
    if (bApp || bPktTrace) {
        uint32_t uiRet = CMF_MsgByteOrderRedemption(pstMsg, pstLocal);
        // A message already marked as host order is left alone, since turning it again would undo
        // the first turn: 0x12345678 becomes 0x78563412 and then 0x12345678 again. The flag is
        // read only once the redemption has succeeded.
        if (uiRet == CFG_OK && !(pstMsg->ucFlag & CFG_MSG_FLAG_HOST_ORDER)) {
            // Covers the reversal alone, and books it under a different number for applications
            // and for packet trace.
            PerfSpan span(pstLocal, bApp ? PERF_REVERSE_APP : PERF_REVERSE_PKT_TRACE);
            auto *pfnReverse = bApp ? CMF_ReverseReceivedAppMsg : CMF_ReverseReceivedImiMsg;
            uiRet = pfnReverse(pstMsg, CFG_CommMsgSendIdGet(pstMsg), CFG_CommMsgRecvIdGet(pstMsg), ucIntf, ucSubIntf,
                               pstLocal);
        }
        if (uiRet && g_pstCfgThis && CMF_LOG_ON(4))
            CMF_OutFmtStr(4, "CFG", "ERROR BYTEORDER:BO_SWAP_RECEIVED_MSG failed! uiRet=0x%x", uiRet);
        // Leaves on success too, so that a message turned here does not also reach the conversions
        // below.
        return uiRet;
    }
    if (usIid == Iid(CFG_INTF_SMP, CFG_SUBINTF_HA)) {
        uint32_t uiRet = CFG_HA_ConvertMsgNTOH(pstMsg, pstLocal);
        if (uiRet && g_pstCfgThis && CMF_LOG_ON(4))
            CMF_OutFmtStr(4, "CFG",
                          "CFG ERROR BYTEORDER:CFG_CompMsgProc call CFG_HA_ConvertMsgNTOH failed! uiRet=0x%x\r\n",
                          uiRet);
        return uiRet;
    }
    // The last way has no failure to report: whether or not the message needs translating, the
    // caller goes on with it.
    if (CMF_IsCfgiNeedTranslate(ucIntf, ucSubIntf, pstMsg->ucMsgType))
        CMF_CFGI_ConvertMsgNTOH(pstMsg);
    return CFG_OK;
}

void Monitor(const DMS_MSG *pstMsg)
{
    // Runs after ToHostOrder, so the session, phase and result shown are in host order. Each
    // interface keeps these in another place, hence one branch for each; what is not known to a
    // branch is passed as 0.
    uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    switch (Iid(pstMsg)) {
    case Iid(CFG_INTF_SMP, CFG_SUBINTF_CFG):
        // The length is tested before CfgiHead is used, because a shorter message has no complete
        // header to read. Notifications of type CFG_CFGI_NOTIFY_INFO are left out of the monitor.
        if (pstMsg->ucMsgType != CFG_CFGI_NOTIFY_INFO && uiLen >= sizeof(CFG_CFGI_MSG_HDR))
            CMF_MonitorMsg("RcvMsg", pstMsg, CfgiHead(pstMsg)->usSessionId, sizeof(CFG_CFGI_MSG_HDR), CfgiPhase(pstMsg),
                           CFG_GetCfgiMsgRst(pstMsg));
        return;
    case Iid(CFG_INTF_SMP, CFG_SUBINTF_APPCFG):
        // Monitor reports are not monitored themselves.
        if (pstMsg->ucMsgType != APP_MONITOR)
            CMF_MonitorMsg("RcvMsg", pstMsg, CMF_GetSessionID(pstMsg), CFG_APP_HEAD_LEN, CMF_GetTransType(pstMsg),
                           CMF_GetMsgResult(pstMsg));
        return;
    case Iid(CFG_INTF_SMP, CFG_SUBINTF_HA):
        // Shorter messages are skipped without a trace line. The shift leaves only the top bit of
        // the flag byte: 0x80 gives 1, 0x7F gives 0.
        if (uiLen >= HA_HEAD)
            CMF_MonitorMsg("RcvMsg", pstMsg, Read<uint16_t>(pstMsg, 8), HA_HEAD, pstMsg->ucFlag >> 7,
                           Read<uint32_t>(pstMsg, 20));
        return;
    case Iid(CFG_INTF_SSP, SSP_UPGRADE):
        CMF_MonitorMsg("RcvMsg", pstMsg, 0, 0, 0, RPM_GetRetCode(pstMsg));
        return;
    default:
        CMF_MonitorMsg("RcvMsg", pstMsg, 0, 0, 0, 0);
    }
}

// The common way of the platform's own sub-interfaces.
template <size_t N>
uint32_t DispatchSsp(const char *szKind, const CFG_SENDER_HANDLER_ROW (&astTbl)[N], uint32_t uiSender, DMS_MSG *pstMsg,
                     CFG_LOCAL_DATA *pstLocal)
{
    // Tested here because two of the callers, those for Rpm and Tfs, pass their arguments on
    // unchecked.
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Has to come before the type is read, and an invalid message must not reach a handler.
    if (uint32_t uiRet = CMF_CheckQEBMsgValidity(pstMsg)) {
        CFG_DEBUG("SSP %s Msg Length Check failed, uiRet=0x%x\n", szKind, uiRet);
        return uiRet;
    }
    // The lookup is given the table without its size N, so the table itself has to show where it
    // ends; all four tables used here close with a row whose handler is null. The cast requires
    // that CFG_SENDER_HANDLER_ROW keeps the layout of SMP_HANDLER_ROW.
    auto pfnHandler = reinterpret_cast<CFG_SUBIF_HANDLER>(
        SMP_GetMsgHandlerByCmd(pstMsg->ucMsgType, reinterpret_cast<const SMP_HANDLER_ROW *>(astTbl)));
    // No handler gives the code by which CFG_SysDefMsgProc knows that the message has to be
    // recorded.
    return pfnHandler ? pfnHandler(uiSender, pstMsg, pstLocal) : CFG_ERR_COMPMSG_UNKNOWN;
}

// Times one request of an agent from the first check to its response.
class CfgiSpan
{
public:
    // Keeps both pointers without owning them. Message and local data must outlive the object,
    // because the destructor hands them over once more.
    CfgiSpan(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) : pstMsg(pstMsg), pstLocal(pstLocal)
    {
        CFG_CFGIMsgPerfStatBegin(pstMsg, pstLocal);
    }
    // Being a destructor, it ends the measurement on each of the many returns of
    // CFG_OnMsgSmpSubIfIsCFG.
    ~CfgiSpan() { CFG_CFGIMsgPerfStatEnd(pstMsg, pstLocal); }
    // A copy would end the same measurement a second time.
    CfgiSpan(const CfgiSpan &) = delete;
    CfgiSpan &operator=(const CfgiSpan &) = delete;

private:
    const DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
};

// Sends a response in the component's name.
uint32_t Answer(uint32_t uiReceiver, uint32_t uiOwnId, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    // Overwrites a field that until now may have held the receiver, as it does in HandleCfgi. The
    // receiver must therefore be read before this call, which passing it as an argument ensures.
    CfgiHead(pstRsp)->uiSenderId = uiOwnId;
    return Report(CFG_MsgSend(uiReceiver, pstRsp, pstLocal), "CFG_MsgSend");
}

// No state of the session knows the request. Its agent waits nevertheless.
bool IsLeftWithoutAnswer(uint32_t uiRet, const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    // All four conditions count. Only an original request has somebody waiting for it, the
    // reserved type is expected to meet no state, and a request of the component itself needs no
    // such answer. The sender in the header is the real one, since CFG_OnMsgSmpSubIfIsCFG has put
    // it there before.
    return uiRet == CFG_ERR_SSN_FSM_FOULUP && CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ &&
           pstMsg->ucMsgType != RESERVED_TYPE && !IsOwnId(CfgiHead(pstMsg)->uiSenderId, pstLocal);
}

// The component has answered itself. Another answer to that would have no end.
bool IsEcho(const DMS_MSG *pstMsg, uint32_t uiReceiver, const CFG_LOCAL_DATA *pstLocal)
{
    // A request the component sends to itself is no echo, because its phase is that of a request:
    // it gets its answer. When that answer arrives and its handler leaves yet another response to
    // the component, all conditions hold and the chain is cut.
    uint8_t ucPhase = CMF_GetTransType(pstMsg);
    return (ucPhase == CFG_MSGTRANS_TYPE_MID_RSP || ucPhase == CFG_MSGTRANS_TYPE_TER_RSP) &&
           IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal) && IsOwnId(uiReceiver, pstLocal);
}

// Runs the handler of the message's type and sends its response.
uint32_t HandleCfgi(DMS_MSG *pstMsg, uint32_t uiOwnId, CFG_LOCAL_DATA *pstLocal)
{
    // The type alone chooses the handler, and a type without one ends here with no answer to the
    // sender.
    CFG_MSG_HANDLER pfnHandler = CFG_GetMsgHandlerByCmd(pstMsg->ucMsgType, g_astCfgCfgiMsgTypeTbl, pstLocal);
    if (!pfnHandler)
        return Fail(CFG_ERR_COMPMSG_UNKNOWN, "CfgiHandler");
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = pfnHandler(pstMsg, pstLocal, &pstRsp);
    // An error does not exclude a response: a handler may leave both, and then its own response
    // goes out. Only where it left none, and the agent would wait in vain, is a common one made
    // from the error code. The operation trace is closed here for failures only.
    if (uiRet) {
        Fail(uiRet, "pfnIntfProcFunc");
        CloseOperationTrace(pstMsg, uiRet, pstLocal);
        if (!pstRsp && IsLeftWithoutAnswer(uiRet, pstMsg, pstLocal))
            CFG_CreateCommRspMsg(pstMsg, uiRet, pstLocal, &pstRsp);
    }
    // The receiver of a response still stands in the sender field of its header at this point.
    // Freeing returns the pointer to be kept, so the test below sees that nothing is left to send.
    if (pstRsp && IsEcho(pstMsg, CfgiHead(pstRsp)->uiSenderId, pstLocal))
        pstRsp = CMF_FreeMsgRtnPtr(pstRsp);
    if (!pstRsp)
        return uiRet;
    // True only if a session really came into being: the right type, no error from the handler,
    // and no error inside the response.
    const bool bNew = pstMsg->ucMsgType == CFG_CFGI_CREATE_SESSION && !uiRet && !CFG_GetMessageResult(pstRsp);
    // Taken before the send, like bNew, as the response is not touched any more once it has been
    // handed to CFG_MsgSend.
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    uint32_t uiSent = Answer(CfgiHead(pstRsp)->uiSenderId, uiOwnId, pstRsp, pstLocal);
    // An agent that died before its first request was read was not watched yet: nobody else would end the session.
    if (uiSent && bNew)
        CFG_SendDelSsnReq2CFG(usSessionId, CFG_DELETE_REASON_AGENT_GONE, pstLocal);
    // A failed send hides the handler's own error, which has been reported above already.
    return uiSent ? uiSent : uiRet;
}

uint32_t FinishDifference(uint32_t uiSender, const ThreadFinish &stFinish, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Two steps lead to the waiting request: from the session to its queue, then from queue and
    // transaction number to the context. The second runs only if the first has filled in
    // usQueueId. If either fails, nobody waits for the result, and the thread is passed to
    // CFG_SynCfgDiffFinishUnwanted instead.
    uint32_t uiFound = CFG_GetWaitQueueIDByMsg(stFinish.stHead.usSessionId, pstLocal, &usQueueId);
    if (!uiFound)
        uiFound = CFG_GetMsgContext(usQueueId, stFinish.stHead.usSessionId, uiTransNo, pstLocal, &pstContext);
    if (uiFound) { // given up meanwhile
        CFG_SynCfgDiffFinishUnwanted(&stFinish.stThread, pstLocal);
        return Fail(uiFound, "GetMsgContext");
    }
    uint32_t uiRet = CFG_SynCfgDiffFinishMsgProc(uiSender, &stFinish.stThread, pstLocal);
    if (uiRet) { // the requester may be gone, without having heard of it
        // The order matters: the context is still needed to deal with the current task, and only
        // then is it deleted from its queue. Without the deletion a request that has failed would
        // go on waiting.
        CFG_DealwithCurrentTaskOnQuery(pstContext, pstLocal);
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        Fail(uiRet, "synCfgDiffFinish");
    }
    return uiRet;
}

uint32_t RefuseAction(uint32_t uiCode, const char *szWhy, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CMF_ATOM *pstAtom = nullptr;
    DMS_MSG *pstRsp = nullptr;
    // The response is built from the request and its first atom, so without an atom there is no
    // answer and the error goes back instead.
    if (uint32_t uiRet = CMF_GetNextAtom(pstMsg, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    if (uint32_t uiRet = CFG_CreateActionRspMsg(pstMsg, pstAtom, Fail(uiCode, szWhy), pstLocal, &pstRsp))
        return uiRet;
    // Returns the outcome of the send and not uiCode: once the refusal has gone out, the caller
    // sees success, and the reason is found in the response and in the failure record.
    return CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal);
}

// Requests that wait for a lock.
void ScheduleLockQueues(CFG_LOCAL_DATA *pstLocal)
{
    // Without uiVsMode the head of the list stands for all domains and one call is enough.
    // Otherwise each domain whose own mode is 1 gets a call of its own, and an error in one does
    // not keep the next from its turn. ListHead needs a list that is not empty, which
    // CFG_ScheduleExcludeQueue makes certain.
    if (!pstLocal->uiVsMode) {
        Report(CFG_ScheduledQueueOnAttached(ListHead<CFG_VR_CTRL_CB>(pstLocal->stVrList), pstLocal), "OnAttached");
        return;
    }
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.uiVsMode == 1)
            Report(CFG_ScheduledQueueOnDetached(&stVrCb, pstLocal), "OnDetached");
}

// Requests that need one of the component's own sessions to themselves: at most one for each
// message, of the first domain that has a queue for them, and only while no domain up to it is
// short of sessions.
void ScheduleSessionQueue(CFG_LOCAL_DATA *pstLocal)
{
    ListOf<CFG_VR_CTRL_CB> domains(pstLocal->stVrList);
    // SsnExQID is an index into pstWaitQueue, so a value from QueueNum upward means that the
    // domain has no queue. With 8 queues, 0 to 7 are valid. This test has to precede each use of
    // the index.
    auto HasQueue = [&](const CFG_VR_CTRL_CB &stVrCb) { return stVrCb.SsnExQID < pstLocal->QueueNum; };
    for (const CFG_VR_CTRL_CB &stVrCb : domains) {
        // Mostly nothing waits: find out before sessions are searched.
        if (!HasQueue(stVrCb))
            continue;
        // Only the first domain with a queue counts. If its queue is empty, the work is over,
        // whatever later domains have waiting.
        if (pstLocal->pstWaitQueue[stVrCb.SsnExQID].stMsgList.uiCount == 0)
            return;
        break;
    }
    // Starts again at the head, and domains without a queue are searched for an idle session too.
    // Say A has no queue, B has queue 5 with two requests, and C follows: A and B must each have
    // an idle session, then queue 5 is run and C is not reached. If A has none, queue 5 waits for
    // a later message.
    for (const CFG_VR_CTRL_CB &stVrCb : domains) {
        // Set anew for each domain, because the result of the search is judged by this value alone
        // and the previous domain's session must not count for the next.
        uint16_t usSessionId = CFG_SESSION_NONE;
        CFG_GetIdleSysResvSessionIDByNormal(stVrCb.uiLrID, stVrCb.uiVrID, 0, &usSessionId, pstLocal);
        if (usSessionId == CFG_SESSION_NONE)
            return;
        if (!HasQueue(stVrCb))
            continue;
        CFG_DEBUG("Start to schedule session exclude queue, LrID = %u, VrID = %u, QueueID = %u, MsgCouter = %u  \r\n",
                  stVrCb.uiLrID, stVrCb.uiVrID, stVrCb.SsnExQID,
                  pstLocal->pstWaitQueue[stVrCb.SsnExQID].stMsgList.uiCount);
        // The found session is not handed over; it only shows that running the queue is worthwhile
        // now.
        Report(CFG_ScheduleQueue(stVrCb.SsnExQID, pstLocal), "ScheduleQueue");
        return;
    }
}

} // namespace

// The lookup gets this table as SMP_SUBIF_ROW and without a count, so the rows must keep that
// layout and the closing row must stay last. Timer messages have a row without a handler, as
// CFG_MsgProc takes them out before the table is asked. A new row also changes the size declared
// in the header.
const CFG_SUBIF_HANDLER_ROW g_astCfgSubIfTbl[12] = {
    {CFG_INTF_SSP, SSP_HA, CFG_OnMsgSspSubIfIsHa},
    {CFG_INTF_SSP, CFG_SUBINTF_PKT_TRACE, CFG_OnMsgSspSubIfIsImi},
    {CFG_INTF_SSP, SSP_UPGRADE, CFG_OnMsgSspSubIfIsRpm},
    {CFG_INTF_SMP, CFG_SUBINTF_CFG, CFG_OnMsgSmpSubIfIsCFG},
    {CFG_INTF_SMP, CFG_SUBINTF_APPCFG, CFG_OnMsgSmpSubIfIsAPPCFG},
    {CFG_INTF_SMP, CFG_SUBINTF_HA, CFG_OnMsgSmpSubIfIsHa},
    {CFG_INTF_SSP, SSP_HA_ORDER, CFG_OnMsgSspSubIfIsHa},
    {CFG_INTF_SSP, SSP_FILE_TRANSFER, CFG_OnMsgSspSubIfIsTfs},
    {CFG_INTF_SSP, SSP_FLOW_RELEASE, CFG_OnMsgSspSubIfIsFCM},
    {CFG_INTF_SMP, CFG_SUBINTF_MTHREAD, CFG_OnMsgSmpSubIfIsMThread},
    {CFG_INTF_TIMER, 0, nullptr},
    {2, 0, nullptr},
};

// Searched by DispatchSsp for both SSP_HA and SSP_HA_ORDER. The last row has no handler and closes
// the table.
const CFG_SENDER_HANDLER_ROW g_astCfgHaMsgTypeTbl[11] = {
    {PLT_HA_START_WORK, CFG_OnMsgHaMsgTypeIsStartWork},
    {PLT_HA_PARTNER_STATUS, CFG_OnMsgHaMsgTypeIsSubscribe},
    {PLT_HA_NEW_BACKUP, CFG_OnMsgHaMsgTypeIsNewBackup},
    {PLT_HA_BACKUP_GONE, CFG_OnMsgHaMsgTypeIsBackupGone},
    {PLT_HA_PROMPT_PRIMARY, CFG_OnMsgHaMsgTypeIsPromptPrimary},
    {PLT_HA_STOP_PRIMARY, CFG_OnMsgHaMsgTypeIsStopPrimary},
    {PLT_HA_STOP_WORK, CFG_OnMsgHaMsgTypeIsStopWork},
    {PLT_HA_OVERLOAD, CFG_OnMsgHaMsgTypeIsOverLoad},
    {PLT_HA_CPU_OVERLOAD, CFG_OnMsgHaMsgTypeCpuOverLoad},
    {PLT_HA_SUBS_OVERLOAD, CFG_OnMsgHaMsgTypeMemOrCpuOverLoad},
    {0xA4, nullptr},
};
const CFG_SENDER_HANDLER_ROW g_astCfgImiMsgTypeTbl[2] = {{CFG_PKT_MSG_NOTICE, CFG_OnMsgImiMsgTypeIsPktNtf},
                                                         {0xFFFFFFFF, nullptr}};
// This table and the next name types without giving them handlers, so they lead no message any
// further.
const CFG_SENDER_HANDLER_ROW g_astCfgRpmMsgTypeTbl[1] = {{0x0A, nullptr}};
const CFG_SENDER_HANDLER_ROW g_astCfgTfsMsgTypeTbl[3] = {{2, nullptr}, {3, nullptr}, {0x0E, nullptr}};

// Searched from the top until the key fits or a row has no handler, so a null handler in the
// middle would hide all rows below it. Types may share a handler that tells them apart itself: the
// three commit types do, and the many rows with CFG_ScheduleSsnFsm hand the message straight to
// the session machine.
const CFG_MSG_HANDLER_ROW g_astCfgCfgiMsgTypeTbl[57] = {
    {CFG_CFGI_CREATE_SESSION, CFG_MsgCreateSessionProc},
    {CFG_CFGI_DELETE_SESSION, CFG_MsgDeleteSessionProc},
    {CFG_CFGI_EDIT_SESSION, CFG_MsgEditSessionProc},
    {CFG_CFGI_CREATE_TRANS, CFG_MsgCreateTransProc},
    {CFG_CFGI_DELETE_TRANS, CFG_MsgDeleteTransProc},
    {CFG_CFGI_EDIT_CONFIG, CFG_MsgEditConfigProc},
    {CFG_CFGI_QUERY_DATA, CFG_MsgQueryAppProc},
    {CFG_CFGI_REF_QUERY, CFG_MsgRefQueryProc},
    {CFG_CFGI_QUERY_DATA_EX, CFG_MsgQueryAppProc},
    {CFG_CFGI_COMMIT, CFG_MsgCommitProc},
    {CFG_CFGI_PRE_COMMIT, CFG_MsgCommitProc},
    {CFG_CFGI_SAVE_APPDB, CFG_ScheduleSsnFsm},
    {CFG_CFGI_STOP_COMMIT, CFG_MsgCommitProc},
    {CFG_CFGI_SAVE, CFG_ScheduleSsnFsm},
    {CFG_CFGI_ACTION, CFG_ScheduleSsnFsm},
    {CFG_CFGI_REF_ACTION, CFG_ScheduleSsnFsm},
    {CFG_CFGI_PROCESS_MIDRSP, CFG_ProcessMidRspProc},
    {CFG_CFGI_CANCEL, CFG_MsgCancelProc},
    {CFG_CFGI_MID_ALTER, CFG_MsgMidAlterProc},
    {RESERVED_TYPE, CFG_ScheduleSsnFsm},
    {CFG_CFGI_SET_CLI_VIEW, CFG_MsgSetCliViewProc},
    {CFG_CFGI_LOCK_CONFIG, CFG_MsgLockConfigProc},
    {CFG_CFGI_UNLOCK_CONFIG, CFG_MsgUnlockConfigProc},
    {CFG_CFGI_DISCARD, CFG_MsgDiscardProc},
    {CFG_CFGI_DELETE_STARTUP, CFG_ScheduleSsnFsm},
    {CFG_CFGI_QUERY_STARTUP, CFG_MsgQueryStartupConfigProc},
    {CFG_CFGI_GET_CFGFILE, CFG_MsgGetCfgFileRspProc},
    {CFG_CFGI_UPDATE, CFG_MsgUpdateProc},
    {CFG_CFGI_BUILDRUN, CFG_MsgBuildRunProc},
    {CFG_CFGI_FULL_SYNC, CFG_MsgFullConfigSyncProc},
    {CFG_CFGI_REQUEST_APPDATA, CFG_MsgRequestAppDataRspProc},
    {CFG_CFGI_BATCHBAK_VERIFY, CFG_MsgBatchBakVerifyProc},
    {CFG_CFGI_QUERY_SSN_EXIST, CFG_MsgQuerySsnExistProc},
    {CFG_CFGI_LOCK_VR_CONFIG, CFG_ScheduleSsnFsm},
    {CFG_CFGI_LOCK_VR_COMMIT, CFG_MsgLockVrCommitProc},
    {CFG_CFGI_LOCK_VR_VERIFY, CFG_MsgLockVrVerifyProc},
    {CFG_CFGI_AUTO_EXEC, CFG_ScheduleSsnFsm},
    {CFG_CFGI_BUILDRUN_RESTORE, CFG_MsgBuildrunRestoreProc},
    {CFG_CFGI_MID_INPUT_DATA, CFG_MsgMidInputDataProc},
    {CFG_CFGI_DATA_READY, CFG_MsgNotifyDataReadyProc},
    {CFG_CFGI_QUERY_UNCOMMITTED, CFG_MsgPreviewProc},
    {CFG_CFGI_NOTIFY_INFO, CFG_MsgNtfInfoProc},
    {CFG_CFGI_SYN_CFG_DIFF, CFG_MsgSynCfgDiffProc},
    {CFG_CFGI_GET_DIFF, CFG_MsgGetDiffProc},
    {CFG_CFGI_DELETE_CKP, CFG_MsgDelCkpProc},
    {CFG_CFGI_ISSU, CFG_MsgIssuProc},
    {CFG_CFGI_VS_RESTORE, CFG_VsRestoreMsgProc},
    {CFG_CFGI_GENERATOR_HELLO, RDM_MsgGeneratorHelloProc},
    {CFG_CFGI_GENERATE_DATA, RDM_MsgGenerateDataProc},
    {CFG_CFGI_LOC_VERIFY, CFG_ScheduleSsnFsm},
    {CFG_CFGI_SMOOTH, CFG_MsgSmoothProc},
    {CFG_CFGI_DISCARD_EDIT, CFG_ScheduleSsnFsm},
    {CFG_CFGI_EDIT_NOTIFY, CFG_ScheduleSsnFsm},
    {CFG_CFGI_CMF_LOCK, CFG_ScheduleSsnFsm},
    {CFG_CFGI_VALIDATE, CFG_ScheduleSsnFsm},
    {CFG_CFGI_TEST, CFG_ScheduleSsnFsm},
    {0, nullptr},
};

// Thirteen types and the closing row. A type that is missing here is looked up in the test stub
// table next.
const CFG_MSG_HANDLER_ROW g_astAppCfgiMsgTypeTbl[14] = {
    {APP_INNER_CONFIG, CFG_MsgAppConfigProc},
    {APP_QUERY, CFG_MsgQueryCfgProc},
    {APP_GET_FILE, CFG_MsgGetCfgFileReqProc},
    {APP_UPDATE, CFG_UpdateMsgProc},
    {APP_ACTION, CFG_ActionMsgProc},
    {APP_GET_DATA, CFG_MsgRequestAppDataReqProc},
    {APP_DB_READY, CFG_AppDbReadyNotifyMsgProc},
    {APP_MONITOR, CFG_MonitorReportMsgProc},
    {APP_LOC_VERIFY, CFG_LocCfgVerifyMsgProc},
    {APP_PERSIST_DONE, CFG_PersistAppdbDoneProc},
    {APP_RDM_SUBSCRIBE, RDM_SubscribeProc},
    {APP_RDM_QUERY, RDM_QueryFullProc},
    {APP_REF_ACTION, CFG_RefActionProc},
    {0, nullptr},
};
// Asked only after g_astAppCfgiMsgTypeTbl has no row, so a type listed in both would go to the
// handler there.
const CFG_MSG_HANDLER_ROW g_astAppCfgiMsgTypeTestStubTbl[2] = {
    {APP_TEST_PRECOMMIT, CFG_TestStub_AppPreCommitMsgProc},
    {0, nullptr},
};

uint32_t CFG_CompMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Settled once, before the message is handled, so that the two debug lines agree with each
    // other.
    bool bTimer = CFG_IsTimerMsg(pstMsg, pstLocal);
    if (!bTimer)
        DebugEntry("in", pstMsg);
    // The flow log starts afresh with each message, before anything can write to it.
    FlowLog_InitCB(&pstLocal->stFlowLog);
    // With 1 the dispatcher has taken the message. The work ends here, without byte order, handler
    // or queues.
    if (SdcMsgDispatch(pstLocal->pstDispatcher, pstMsg) == 1)
        return CFG_OK;
    // Comes before the first step that looks at the contents. A message that fails here is
    // dropped, and the queues are not run for it either.
    if (uint32_t uiRet = ToHostOrder(pstMsg, pstLocal))
        return uiRet;
    {
        // The scope sets what is measured: the handling and the queues after it, but not the
        // conversion above.
        PerfSpan span(pstLocal, CFG_PERF_MSG);
        // Any other result means that the message has been dealt with there. The handler is then
        // left out, but the queues below still get their turn.
        if (CO_MsgProc(pstLocal->pvCoInst, pstMsg) == PLT_CO_NOT_MINE) {
            // Starts at 0, so a message counts as new unless the check says otherwise. A duplicate
            // leaves at once, as handling it would carry out the request twice.
            uint8_t ucDuplicate = 0;
            CFG_MsgReliabilityProcOrgReq(pstMsg, &ucDuplicate, pstLocal);
            if (ucDuplicate == 1)
                return CFG_OK;
            CFG_MsgProc(pstMsg, pstLocal);
        }
        // Only after the message: what its handler has released, such as a lock or a session, can
        // then serve a waiting request in the same round and need not wait for the next message.
        CFG_ScheduleExcludeQueue(pstLocal);
        CFG_ScheduleEditPipeQueue(pstLocal);
        CFG_ScheduleInnerActWaitQueue(pstLocal);
        ResumeSmoothOver(pstLocal);
        CFG_FreeMimlibInfoItem(pstLocal);
        CMF_ReportMemWarn(MEM_WARN_BYTES);
    }
    if (!bTimer)
        DebugEntry("end", pstMsg);
    return CFG_OK;
}

bool CFG_IsTimerMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    // Looks at the interface of the receiver, not the one CFG_CommMsgIntfGet gives for the table.
    // A null message is no timer.
    return pstMsg && CFG_CommMsgRecvIIDGet(pstMsg) == CFG_INTF_TIMER;
}

uint32_t CFG_MsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // Timers go their own way: they are neither monitored nor looked up in g_astCfgSubIfTbl.
    if (CFG_IsTimerMsg(pstMsg, pstLocal)) {
        PerfSpan span(pstLocal, CFG_PERF_TIMER);
        CFG_TimeOutMsgProc(pstMsg, pstLocal);
        return CFG_OK;
    }
    if (g_stCmfMonitor.bMsgMonitor == 1)
        Monitor(pstMsg);
    // The result is dropped on purpose of the interface: the caller gets CFG_OK, and an unknown
    // message has been recorded by the call itself.
    CFG_SysDefMsgProc(pstMsg, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SysDefMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // Queued messages that enter here have passed CFG_CompMsgProc before. They meet no second
    // conversion of byte order, which would spoil them, and no second check for duplicates.
    auto pfnHandler = reinterpret_cast<CFG_SUBIF_HANDLER>(
        SMP_GetSubIfHandler(CFG_CommMsgIntfGet(pstMsg), CFG_CommMsgSubIntfGet(pstMsg),
                            reinterpret_cast<const SMP_SUBIF_ROW *>(g_astCfgSubIfTbl)));
    uint32_t uiRet = pfnHandler ? pfnHandler(CFG_CommMsgSendIdGet(pstMsg), pstMsg, pstLocal) : CFG_ERR_COMPMSG_UNKNOWN;
    // Only messages that nobody took are recorded here. Other errors are simply returned, since
    // the handlers report those themselves.
    if (uiRet == CFG_ERR_COMPMSG_UNKNOWN || uiRet == ERR_NOT_TAKEN)
        CFG_DBG_Insert_CompMsgErr(pstMsg, uiRet, pstLocal);
    return uiRet;
}

CFG_MSG_HANDLER CFG_GetMsgHandlerByCmd(uint32_t uiKey, const CFG_MSG_HANDLER_ROW *pstTbl, CFG_LOCAL_DATA *)
{
    // The end is the first row without a handler, and its key is not compared. Looking up 0 in the
    // test stub table passes the row for 19, stops at the closing row and gives null. A null table
    // gives null too.
    for (; pstTbl && pstTbl->pfn; ++pstTbl)
        if (pstTbl->uiKey == uiKey)
            return pstTbl->pfn;
    return nullptr;
}

uint32_t CFG_OnMsgSspSubIfIsHa(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    if (PLT_TypeOf(uiSender) != PLT_TYPE_HA_AGENT) // nobody else says who is active
        return Fail(CFG_ERR_COMPMSG_INVALID, "HaSender");
    // The span and the type below already use both pointers, so the null test in DispatchSsp would
    // come too late for this function.
    PerfSpan span(pstLocal, CFG_PERF_HA);
    // Kept aside because the handler may change the message, while the event reported afterwards
    // must name the type that arrived.
    uint8_t ucMsgType = pstMsg->ucMsgType;
    uint32_t uiRet = DispatchSsp("Ha", g_astCfgHaMsgTypeTbl, uiSender, pstMsg, pstLocal);
    if (uiRet)
        CMF_ReportEvent(pstLocal->ThisCid, CMF_DBG_GetEventByHaMsgType(ucMsgType), uiRet);
    return uiRet;
}

uint32_t CFG_OnMsgSspSubIfIsImi(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Uses the local data before DispatchSsp can test it, which is why the null test stands above
    // as well.
    PerfSpan span(pstLocal, CFG_PERF_PKT_TRACE);
    return DispatchSsp("Imi", g_astCfgImiMsgTypeTbl, uiSender, pstMsg, pstLocal);
}

uint32_t CFG_OnMsgSspSubIfIsRpm(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    return DispatchSsp("Rpm", g_astCfgRpmMsgTypeTbl, uiSender, pstMsg, pstLocal);
}

uint32_t CFG_OnMsgSspSubIfIsTfs(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    return DispatchSsp("Tfs", g_astCfgTfsMsgTypeTbl, uiSender, pstMsg, pstLocal);
}

uint32_t CFG_OnMsgSspSubIfIsFCM(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The length has to cover all 12 bytes of FlowRelease, or the copy below would read past the
    // message.
    if (!pstMsg || !pstLocal || CFG_CommMsgLenGet(pstMsg) < sizeof(FlowRelease))
        return CFG_ERR_COMPMSG_INVALID;
    auto stRelease = Read<FlowRelease>(pstMsg, 0);
    // Any other kind is no error, only nothing to do.
    if (stRelease.ucKind != 1)
        return CFG_OK;
    CMF_DBG_Report(0, stRelease.uiCid, 0, 0, "FLOWCTRL", __FILE__, __LINE__, __func__);
    return CFG_ProcCtrlFlowReleaseEvt(stRelease.uiCid, pstLocal);
}

uint32_t CFG_OnMsgSmpSubIfIsCFG(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_COMPMSG_INVALID, "CfgiMsg");
    // Must come first of all, as the steps below read the header.
    if (uint32_t uiRet = CMF_CheckQEBMsgValidity(pstMsg))
        return uiRet;
    NoteAnswer(pstMsg, pstLocal);
    CfgiSpan span(pstMsg, pstLocal);
    // The component answers under the id by which it was addressed, so each response on the way
    // down carries this one.
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstMsg);
    DMS_MSG *pstRsp = nullptr;
    // The check may leave a response with its error. That is sent, and the outcome of the send is
    // returned; without one only the error goes back. The check for special scenes below works the
    // same way.
    if (uint32_t uiRet = CFG_CheckCfgiMsg(pstMsg, pstLocal, &pstRsp))
        return pstRsp ? Answer(uiSender, uiOwnId, pstRsp, pstLocal) : Fail(uiRet, "CheckCfgMsg");

    // Only an original request may be answered with a refusal. Refusing a response by another
    // response would bother a sender that expects none.
    const bool bOrgReq = CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ;
    // Should no response come about, the code itself is returned. Otherwise the caller gets the
    // outcome of the send, so a refusal that was delivered does not look like an error.
    auto Refuse = [&](uint32_t uiCode) {
        Fail(uiCode, "Refused");
        if (bOrgReq)
            CFG_CreateCommRspMsg(pstMsg, uiCode, pstLocal, &pstRsp);
        return pstRsp ? Answer(uiSender, uiOwnId, pstRsp, pstLocal) : uiCode;
    };
    if (!IsFromRightSender(pstMsg, pstLocal))
        return Refuse(CFG_ERR_SESSION_IS_NOT_EXIST);

    CFG_MsgDebug(uiSender, uiOwnId, "----> ----> Receive a package of message ", pstMsg);
    // Opened only for messages from the right sender. From here on, the two refusals below and a
    // failing handler close it again.
    OpenOperationTrace(pstMsg, pstLocal);
    if (uint32_t uiRet = CFG_CheckMsgProcOnSpecialScene(pstMsg, pstLocal, &pstRsp))
        return pstRsp ? Answer(uiSender, uiOwnId, pstRsp, pstLocal) : Fail(uiRet, "SpecialScene");
    // A request sent again is not carried out again: its sender gets an intermediate response and
    // goes on waiting. This has to precede the test for a number used twice, which could otherwise
    // refuse a plain repetition.
    if (bOrgReq && CFG_IsCFGIMsgResend(pstMsg, pstLocal)) {
        CloseOperationTrace(pstMsg, CFG_ERR_IS_RESEND_MSG, pstLocal);
        return CFG_SendLongtimeMidRsp(pstMsg, CFG_INFOCODE_NONE, pstLocal);
    }
    if (UsesNumberTwice(pstMsg, pstLocal)) {
        CloseOperationTrace(pstMsg, CFG_ERR_COMPMSG_INVALID, pstLocal);
        return Refuse(CFG_ERR_COMPMSG_INVALID);
    }
    // From now on the header names the sender the message really came from, whatever was written
    // there. HandleCfgi and the handlers rely on it.
    CfgiHead(pstMsg)->uiSenderId = uiSender;
    return HandleCfgi(pstMsg, uiOwnId, pstLocal);
}

uint32_t CFG_OnMsgSmpSubIfIsAPPCFG(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    if (uint32_t uiRet = CMF_CheckQEBMsgValidity(pstMsg))
        return Fail(uiRet, "MsgInvalid");
    CFG_AppcfgiMsgDebug(pstMsg, pstLocal);

    // Kept for the messages of FailOf and the choice of a span, which come after the handler has
    // had the message.
    uint8_t ucMsgType = pstMsg->ucMsgType;
    // An action changes something and may wait long, so a request for one is checked further
    // before it reaches its handler. Later phases and other types skip this.
    if (ucMsgType == APP_ACTION && CMF_GetTransType(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ) {
        if (!SpeaksFor(CFG_CommMsgSendIdGet(pstMsg), CMF_GetSessionID(pstMsg), pstLocal))
            return RefuseAction(CFG_ERR_SESSION_IS_NOT_EXIST, "NotItsAgent", pstMsg, pstLocal);
        // An action with the same number is still waiting. If the two differ, the new one is
        // refused; if they are equal, it is dropped in silence. With number 12 waiting, the same
        // action again gets no answer of its own, while another action under 12 gets an error.
        if (const CFG_WAIT_MSG_BUF *pstFirst = WaitsWithNumberOf(pstMsg, pstLocal)) {
            if (CFG_MsgCmp(pstMsg, pstFirst->pMsg, 0, pstLocal))
                return RefuseAction(CFG_ERR_COMPMSG_INVALID, "OtherAction", pstMsg, pstLocal);
            Note("ActionAgain", MsgTransNo(pstMsg)); // the first one will be answered
            return CFG_OK;
        }
    }
    // Puts the type into the text, so that failures of different types can be told apart: type 4
    // without a handler gives "AppiHdNu4". The format must hold exactly one %u; the longest
    // result, "AppiFuncErr255", fits into 24 bytes.
    auto FailOf = [ucMsgType](uint32_t uiRet, const char *szFormat) {
        char szItem[24];
        snprintf(szItem, sizeof(szItem), szFormat, ucMsgType);
        return Fail(uiRet, szItem);
    };
    CFG_MSG_HANDLER pfnHandler = CFG_GetMsgHandlerByCmd(ucMsgType, g_astAppCfgiMsgTypeTbl, pstLocal);
    if (!pfnHandler)
        pfnHandler = CFG_GetMsgHandlerByCmd(ucMsgType, g_astAppCfgiMsgTypeTestStubTbl, pstLocal);
    if (!pfnHandler)
        return FailOf(CFG_ERR_COMPMSG_UNKNOWN, "AppiHdNu%u");

    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet;
    // Only these three types have a measurement of their own. The object must live exactly as long
    // as the call, which is why the call stands in both branches; sending the response is not
    // included.
    if (ucMsgType == APP_INNER_CONFIG || ucMsgType == APP_GET_DATA || ucMsgType == APP_GET_FILE) {
        PerfSpan span(pstLocal, ucMsgType == APP_INNER_CONFIG ? CFG_PERF_APP_CONFIG
                                : ucMsgType == APP_GET_DATA   ? CFG_PERF_APP_DATA
                                                              : CFG_PERF_APP_GET_FILE);
        uiRet = pfnHandler(pstMsg, pstLocal, &pstRsp);
    } else {
        uiRet = pfnHandler(pstMsg, pstLocal, &pstRsp);
    }
    // Reported, but not the end: a response left along with the error is still sent.
    if (uiRet)
        FailOf(uiRet, "AppiFuncErr%u");
    // Here the receiver is read from the message head of the response, not from the sender field
    // as in HandleCfgi.
    if (pstRsp && IsEcho(pstMsg, CFG_CommMsgRecvIdGet(pstRsp), pstLocal))
        pstRsp = CMF_FreeMsgRtnPtr(pstRsp);
    if (!pstRsp)
        return uiRet;
    uint32_t uiSent = CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal);
    // An error of the send takes the place of the handler's, which has been reported above.
    return uiSent ? FailOf(uiSent, "AppiSndErr%u") : uiRet;
}

uint32_t CFG_OnMsgSmpSubIfIsMThread(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MThread");
    // Only the component's own threads may say that their task is over.
    if (CFG_CommMsgLenGet(pstMsg) < sizeof(ThreadFinish) || (!IsOwnId(uiSender, pstLocal)))
        return Fail(CFG_ERR_COMPMSG_INVALID, "MThread");
    // Another type is only logged and counts as handled, so CFG_SysDefMsgProc does not record it
    // as unknown.
    if (pstMsg->ucMsgType != CFG_MSG_THREAD_FINISH) {
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "err:%d--Not MTHREAD_FINISH_MSG_TYPE", pstMsg->ucMsgType);
        return CFG_OK;
    }
    // A copy, so the handlers get the address of a thread identity that is properly placed and
    // independent of the message. It lives only until this function returns.
    auto stFinish = Read<ThreadFinish>(pstMsg, 0);
    uint32_t uiTransNo = MsgTransNo(pstMsg);
    CFG_DEBUG("Thread Finish Msg Received.");
    CFG_DEBUG("[LibID:%u,ThreadID:%u]\n ", stFinish.stThread.uiLibId, stFinish.stThread.uiThreadId);
    // Stays as it is when the thread belongs to neither of the two libraries below: nothing waits
    // here for such a thread.
    uint32_t uiRet = CFG_OK;
    if (stFinish.stThread.uiLibId == CFG_SAVE_LIB_ID)
        uiRet = CFG_SaveThreadFinishProc(stFinish.stHead.usSessionId, uiTransNo, &stFinish.stThread, pstLocal);
    else if (stFinish.stThread.uiLibId == CFG_SYNDIFF_LIB_ID)
        uiRet = FinishDifference(uiSender, stFinish, uiTransNo, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "proc thread finish failed(libid:%u)", stFinish.stThread.uiLibId);
    return uiRet;
}

uint32_t CFG_ScheduleExcludeQueue(CFG_LOCAL_DATA *pstLocal)
{
    // Without a domain there is neither a lock nor a session to wait for, and ScheduleLockQueues
    // would take the head of an empty list.
    if (pstLocal->stVrList.uiCount == 0)
        return CFG_OK;
    // Lock queues go first, so the search for an idle session that follows already sees what they
    // have taken up. Errors of both are reported inside and do not reach the caller.
    ScheduleLockQueues(pstLocal);
    ScheduleSessionQueue(pstLocal);
    return CFG_OK;
}
