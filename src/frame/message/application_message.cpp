/*
 * Builds, sends and reads the messages exchanged with applications, and the inner configuration
 * messages that go to the component itself or to the process CMF_GetCFGPid names. The response
 * builders take addresses and transaction data from the request and give the finished message to
 * the caller, who then owns it. CFG_SendAppcfgiMsg consumes the message it accepts, even when
 * sending fails. Inner configuration goes through one helper, which writes header, blocks and atom
 * in that order and then sends. AnswerQueuedAction joins building, sending and removal from the
 * queue for a request that is still waiting.
 */
#include "frame/message/application_message.h"

#include <cstring>

#include "debug/display/message_print.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/log/track.h"
#include "query/application/application_file_query.h"
#include "query/inner/inner_config.h"
#include "restore/translation/translation_task.h"

namespace
{

// The interface takes the high byte and the sub-interface the low one, the combined form that
// QEB_SEND_MSG is given.
constexpr uint16_t APPCFG_IID = CFG_INTF_SMP << 8 | CFG_SUBINTF_APPCFG;
constexpr uint16_t BLOCK_SESSION = 21;
constexpr uint8_t PHASE_CANCEL = 6;
constexpr uint32_t PERF_REVERSE_SEND = 79;

// The names under which failures of the two kinds of inner configuration are reported.
struct InnerItems {
    // In the order of the steps: creating the message, adding the atom, sending it.
    const char *szInit, *szAtom, *szSend;
};
constexpr InnerItems PLAIN_ITEMS = {"InnerInitMsg", "InnerAddAton", "InnerCMF_SndMsg"};

// A terminal response addressed back to the request's sender.
uint32_t NewResponse(const DMS_MSG *pstReq, const CFG_LOCAL_DATA *pstLocal, Msg &rsp)
{
    DMS_MSG *pstRsp = nullptr;
    // On failure rsp is left as it was; on success it owns the response at once, so callers may
    // return early without freeing anything.
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsgEx");
    rsp.reset(pstRsp);
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    return CFG_OK;
}

// The first 32 fields of the atom that was just added, less these.
void LeaveOut(DMS_MSG *pstMsg, uint32_t uiFields, CFG_LOCAL_DATA *pstLocal)
{
    // With no fields to leave out, the atom is not even looked up.
    CMF_ATOM *pstAtom = uiFields ? CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal) : nullptr;
    if (!pstAtom || pstAtom->ucFieldNum == 0)
        return;
    uint32_t uiGiven = 0;
    // The field mask lies directly behind the atom's head and is copied out and back, which needs
    // no alignment. A mask of 0x0F with 0x02 left out becomes 0x0D.
    memcpy(&uiGiven, pstAtom + 1, sizeof(uiGiven));
    uiGiven &= ~uiFields;
    memcpy(static_cast<void *>(pstAtom + 1), &uiGiven, sizeof(uiGiven));
}

// The common path of the inner configuration senders. Until the message is released to CMF_SndMsg,
// the local owner frees it on each early return. A null pvSessionBlock means that no such block is
// added; otherwise it must point to CFG_INNER_SESSION_BLOCK_LEN readable bytes.
uint32_t SendInnerConfig(uint32_t uiReceiver, uint32_t uiTransNo, const CFG_INNER_ATOM_DESC &stDesc,
                         const void *pvSessionBlock, uint32_t uiLen, const void *pvRec, uint32_t uiVrID,
                         const InnerItems &stItems, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, pstLocal->ThisCid, &pstMsg))
        return Fail(uiRet, stItems.szInit);
    Msg msg(pstMsg);
    CMF_SetInitReq(pstMsg);
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstMsg);
    // The transaction number travels byte-swapped, so 1 is stored as 0x01000000, while the two
    // domain numbers below are stored as they are.
    pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
    pstHead->uiLrID = pstLocal->uiLrID;
    pstHead->uiVrID = uiVrID;
    pstHead->uiSenderId = pstLocal->ThisCid;
    pstHead->usSessionId = stDesc.usSessionId;
    // The same two numbers as in the header, repeated as a block of their own.
    uint32_t auiDomain[2] = {pstLocal->uiLrID, uiVrID};
    uint32_t uiRet = CMF_AddBlock(pstMsg, CFG_BLOCK_INNER_DOMAIN, sizeof(auiDomain), auiDomain);
    if (uiRet == CFG_OK && pvSessionBlock)
        uiRet = CMF_AddBlock(pstMsg, BLOCK_SESSION, CFG_INNER_SESSION_BLOCK_LEN, pvSessionBlock);
    if (uiRet)
        return Fail(uiRet, "AddBlock");
    uiRet = CMF_AddAtom(pstMsg, stDesc.usOpCode, stDesc.uiClassId, uiLen, pvRec, stDesc.uiFieldNum);
    if (uiRet)
        return Fail(uiRet, stItems.szAtom);
    // This has to follow CMF_AddAtom, since it edits the mask of the atom just added, and has to
    // precede the send, which gives the message away.
    LeaveOut(pstMsg, stDesc.uiLeftOut, pstLocal);
    if (uint32_t uiSendRet = CMF_SndMsg(uiReceiver, msg.release()))
        return Fail(uiSendRet, stItems.szSend);
    CFG_DEBUG("Send a inner config to CFG, ClassID = 0x%08x, OpCode = %u\r\n", stDesc.uiClassId, stDesc.usOpCode);
    return CFG_OK;
}

// Outcomes that an application hears as success, with information codes that tell the rest.
bool IsSuccessWithInformation(uint32_t uiResult)
{
    // A code that is not listed keeps its value in the response, so a new outcome that counts as
    // success has to be added here.
    switch (uiResult) {
    case CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING:
    case CFG_ERR_ROLLBACK_FINISH_WITH_DIFF:
    case CFG_ERR_ROLLBACK_SUCC_WITH_WARNING:
    case CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT:
    case CFG_ERR_CONFIG_CONFLICT:
        return true;
    default:
        return false;
    }
}

// The table ends at the first row without a handler, so a row in the middle must not have a null
// one. If a class occurs twice the first row wins, and a null table finds nothing.
template <class Handler> Handler FindByClass(uint32_t uiClassId, const CFG_KEY_ROW<Handler> *pstTbl)
{
    for (; pstTbl && pstTbl->pfn; ++pstTbl)
        if (pstTbl->uiKey == uiClassId)
            return pstTbl->pfn;
    return nullptr;
}

} // namespace

CFG_ACTION_HANDLER CFG_GetMsgHandlerByClassId(uint32_t uiClassId, const CFG_ACTION_HANDLER_ROW *pstTbl,
                                              CFG_LOCAL_DATA *)
{
    return FindByClass(uiClassId, pstTbl);
}

CFG_MSG_HANDLER CFG_GetMsgQueryHandlerByClassId(uint32_t uiClassId, const CFG_MSG_HANDLER_ROW *pstTbl, CFG_LOCAL_DATA *)
{
    return FindByClass(uiClassId, pstTbl);
}

// Takes the message over once both pointers are known to be set. Returning early then frees it;
// after the release it belongs to the platform, whatever the send returns.
uint32_t CFG_SendAppcfgiMsg(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SendAppcfgiMsg");
    Msg msg(pstMsg);
    // Kept in a local because the failure text at the end needs it when the message is already
    // given away.
    uint8_t ucMsgType = pstMsg->ucMsgType;
    CFG_CommMsgRecvIdSet(pstMsg, uiReceiver);
    // Counted before the send, so attempts that fail are included. PerfRecord may give null, and
    // then nothing is counted.
    if (ucMsgType == CFG_APPCFGI_GET_CFGFILE || ucMsgType == CFG_APPCFGI_REQUEST_APPDATA)
        if (SMP_PERF_REC *pstRec = PerfRecord(
                pstLocal, ucMsgType == CFG_APPCFGI_REQUEST_APPDATA ? CFG_PERF_SENT_APP_DATA : CFG_PERF_SENT_FILE))
            ++pstRec->uiCount;
    // Debug output and monitor both look at the message before its byte order may be reversed
    // below. Messages of the monitor's own type are not monitored.
    CFG_AppcfgiMsgDebug(pstMsg, pstLocal);
    if (g_stCmfMonitor.bMsgMonitor == 1 && ucMsgType != CFG_APPCFGI_MONITOR)
        CMF_MonitorMsg("SndMsg", pstMsg, CMF_GetSessionID(pstMsg), sizeof(CFG_APPCFGI_MSG_HDR),
                       CMF_GetTransType(pstMsg), CMF_GetMsgResult(pstMsg));
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    // Read while the message is still in its original order and still owned here. The field is
    // big-endian: the bytes 01 2C give 300 after the swap.
    uint16_t usLen = __builtin_bswap16(pstMsg->usLenBe);
    if (IsActiveBoard(pstLocal)) {
        // The flag is set before the reversal, so the message already carries it when the
        // conversion runs.
        pstMsg->ucFlag |= CFG_MSG_FLAG_HOST_ORDER;
        // This span ends with the block, which keeps the time for reversing apart from the time
        // for sending. A failed reversal sends nothing, and the owner frees the message.
        PerfSpan span(pstLocal, PERF_REVERSE_SEND);
        if (uint32_t uiRet = CMF_ReverseAppMsgBeforeSendIfNecessay(pstMsg, CFG_CommMsgSendIdGet(pstMsg), uiReceiver,
                                                                   CFG_INTF_SMP, CFG_SUBINTF_APPCFG, pstLocal)) {
            CFG_DEBUG("ERROR BYTEORDER:CFG_SendAppcfgiMsg reverse appcfgi msg failed!uiRet=0x%x\r\n", uiRet);
            return uiRet;
        }
    }
    // Lives until the function returns, so the handling of a failed send falls within it too.
    PerfSpan span(pstLocal, CFG_PERF_SEND);
    uint32_t uiRet = QEB_SEND_MSG(uiReceiver, 0, APPCFG_IID, msg.release(), usLen);
    if (uiRet == CFG_OK)
        return CFG_OK;
    if (pstLocal->pstPerfTrace)
        ++pstLocal->pstPerfTrace[CFG_PERF_SEND_FAILURE].uiCount;
    CFG_DEBUG("CFG INFO: Send to app 0x%x error code is %#x\n", uiReceiver, uiRet);
    char szItem[17];
    // The longest text, for type 255, is "CfgSnd255Msg2": 13 characters and the terminator, which
    // fit into 17.
    snprintf(szItem, sizeof(szItem), "CfgSnd%uMsg2", ucMsgType);
    return Fail(uiRet, szItem);
}

uint32_t CFG_AppcfgiMsgLenAlign256Byte(uint32_t uiLen)
{
    // Rounds up to a multiple of 256: 1 gives 256, 256 stays, 257 gives 512, and 0 stays 0.
    // Lengths above 0xFFFFFF00 would wrap to 0, so callers must stay below that.
    return (uiLen + 255) & ~255u;
}

// Makes a response with its header filled in and room for usDataLen bytes, which the caller still
// has to write. Null means that there was no request or no memory.
DMS_MSG *CFG_CreateAppcfgRspMsg(uint32_t uiOwner, const DMS_MSG *pstReq, uint8_t ucMsgType, uint8_t ucPhase,
                                uint16_t usDataLen)
{
    if (!pstReq) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, CFG_ERR_PARA_NULLPTR);
        return nullptr;
    }
    // The allocation is rounded up, while the header's usDataLen keeps the exact length.
    DMS_MSG *pstRsp = CFG_MsgCreate(uiOwner, CFG_AppcfgiMsgLenAlign256Byte(sizeof(CFG_APPCFGI_MSG_HDR) + usDataLen));
    if (!pstRsp)
        return nullptr;
    // The answer goes back to the interface and the sender that the request came from.
    CFG_CommMsgRecvIIDSet(pstRsp, CFG_CommMsgIntfGet(pstReq), CFG_CommMsgSubIntfGet(pstReq));
    CFG_CommMsgRecvIdSet(pstRsp, CFG_CommMsgSendIdGet(pstReq));
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstRsp);
    const CFG_APPCFGI_MSG_HDR *pstReqHead = AppcfgiHead(pstReq);
    pstHead->ucMsgType = ucMsgType;
    // Copied without a swap: the number stays in the byte order in which the request brought it.
    pstHead->uiTransNo = pstReqHead->uiTransNo;
    pstHead->usFlag = pstReqHead->usFlag;
    pstHead->usSessionId = pstReqHead->usSessionId;
    pstHead->usBlockNum = 1;
    // The phase comes from the argument, but bits 4 and 5 are inherited from the request: a
    // request with 0x31 contributes 0x30.
    pstHead->usTransType = (ucPhase & CFG_MSGTRANS_MASK) | (pstReqHead->usTransType & 0x30);
    pstHead->ucBlockSeq = pstReqHead->ucBlockSeq;
    pstHead->usDataLen = usDataLen;
    pstHead->uiSenderId = pstReqHead->uiSenderId;
    CMF_SetLRID(pstRsp, CMF_GetLRID(pstReq));
    CMF_SetVRID(pstRsp, CMF_GetVRID(pstReq));
    return pstRsp;
}

DMS_MSG *CFG_CreateActionRspMsgTakeInfoCode(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                            CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CreateAppcfgRspTakeInfoCode(pstReq, pstAtom, uiResult, pstLocal);
}

// Builds the final answer to an action. On success the caller owns *ppstRsp; it is null when the
// response could not be made.
uint32_t CFG_CreateActionRspMsg(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstLocal || !pstAtom || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionRspMsg");
    // Whatever *ppstRsp holds is freed first, so it must be initialised on entry: null, as in
    // AnswerQueuedAction, or a message that the caller gives up.
    CMF_FreeMsg(*ppstRsp);
    *ppstRsp = CFG_CreateActionRspMsgTakeInfoCode(pstReq, pstAtom, uiResult, pstLocal);
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "ActionRspMsg");
    // The code is replaced after building, because the response has to be made from the real
    // result before the application is told of success.
    if (IsSuccessWithInformation(uiResult))
        CMF_SetRetCode(*ppstRsp, 0, CFG_OK);
    return CFG_OK;
}

uint32_t CFG_CreateActionMidRspMsg(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Builds the same response as for a final answer and then marks it as an intermediate one. If
    // the marking fails, the response stays in *ppstRsp and is still the caller's to free.
    if (uint32_t uiRet = CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp))
        return Fail(uiRet, "ActionMidRspMsg");
    return CMF_SetMidRsp(*ppstRsp);
}

// Answers a query with a result record followed by uiRecNum records. They must lie back to back in
// pvRecs, each uiRecLen long; with a count of zero pvRecs is not read. *ppstRsp stays null unless
// everything was added.
uint32_t CFG_CreateQueryCfgRsp(const DMS_MSG *pstReq, uint32_t uiQueryResult, uint32_t uiClassId, uint32_t uiRecLen,
                               uint32_t uiRecNum, const void *pvRecs, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCfgRsp");
    *ppstRsp = nullptr;
    Msg rsp;
    if (uint32_t uiRet = NewResponse(pstReq, pstLocal, rsp))
        return uiRet;
    // Values up to PLT_QUERY_LAST_THAT_FITS are no failures here, so a test for nonzero would
    // reject good responses.
    if (uint32_t uiRet = CMF_AddQueryRec(rsp.get(), uiQueryResult); uiRet > PLT_QUERY_LAST_THAT_FITS)
        return Fail(uiRet, "AddQueryRec");
    // With uiRecLen 40, the record for n = 2 starts at byte 80.
    for (uint32_t n = 0; n < uiRecNum; ++n)
        if (uint32_t uiRet =
                CMF_AddRec(rsp.get(), static_cast<const uint8_t *>(pvRecs) + n * uiRecLen, uiRecLen, uiClassId);
            uiRet > PLT_QUERY_LAST_THAT_FITS)
            return Fail(uiRet, "CMF_AddRec");
    *ppstRsp = rsp.release();
    return CFG_OK;
}

// Turns a received query into one for uiReceiver, by copying it and adding the option. pvOption is
// not checked and must point to CFG_QUERY_OPTION_LEN readable bytes.
uint32_t CFG_CreateDbBuildrunQueryReq(const DMS_MSG *pstReq, uint32_t uiReceiver, const void *pvOption,
                                      CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    if (!pstReq || !pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildrunQueryReq");
    *ppstMsg = nullptr;
    uint32_t auiDb[2];
    // The two numbers are used for the debug line alone; copying them needs no alignment of
    // pvOption.
    memcpy(auiDb, pvOption, sizeof(auiDb));
    CFG_DEBUG("display *.db, CDBID %u, RDBID %u", auiDb[0], auiDb[1]);
    uint32_t uiReqLen = CFG_CommMsgLenGet(pstReq);
    uint32_t uiCopied = sizeof(CFG_APPCFGI_MSG_HDR) + AppcfgiHead(pstReq)->usDataLen;
    // The header's data length comes from the request. Without this comparison, a length larger
    // than the message would make the copy below read past its end.
    if (uiCopied > uiReqLen)
        return Fail(CFG_ERR_COMPMSG_INVALID, "BuildrunQueryReq");
    Msg msg(QEB_MsgMgntAlloc_F(pstLocal->ThisCid, CFG_AppcfgiMsgLenAlign256Byte(uiReqLen), __FILE__, __LINE__));
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "BuildrunQueryReq");
    memcpy(msg.get(), pstReq, uiCopied);
    // The copied head still names the original sender and receiver, so the addresses have to be
    // set after the copy.
    CFG_CommMsgSendIdSet(msg.get(), pstLocal->ThisCid);
    CFG_CommMsgRecvIdSet(msg.get(), uiReceiver);
    CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    if (uint32_t uiRet = CMF_AddOptionData(msg.get(), pvOption, CFG_QUERY_OPTION_LEN))
        return Fail(uiRet, "OptionData");
    *ppstMsg = msg.release();
    return CFG_OK;
}

// Like CFG_CreateQueryCfgRsp, but for at most one record. A null pvRec gives a response with
// nothing but the query result.
uint32_t CFG_CreateBuildrunQueryRsp(const DMS_MSG *pstReq, const void *pvOption, const void *pvRec,
                                    uint32_t uiQueryResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildrunQueryRsp");
    *ppstRsp = nullptr;
    Msg rsp;
    if (uint32_t uiRet = NewResponse(pstReq, pstLocal, rsp))
        return uiRet;
    if (uint32_t uiRet = CMF_AddQueryRec(rsp.get(), uiQueryResult); uiRet > PLT_QUERY_LAST_THAT_FITS)
        return Fail(uiRet, "AddQueryRec");
    if (pvRec)
        if (uint32_t uiRet = CMF_AddRec(rsp.get(), pvRec, CFG_BUILDRUN_REC_SIZE, CFG_CLASS_BUILDRUN_QUERY);
            uiRet > PLT_QUERY_LAST_THAT_FITS)
            return Fail(uiRet, "QueryAddRec");
    // The option goes along when a record was given and more are to follow; in the other cases
    // pvOption is not read and may be null.
    if (pvRec && uiQueryResult == PLT_QUERY_MORE)
        if (uint32_t uiRet = CMF_AddOptionData(rsp.get(), pvOption, CFG_QUERY_OPTION_LEN))
            return Fail(uiRet, "QueryAddOption");
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_NotifyInnerConfig(uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen, const void *pvRec,
                               uint32_t uiFieldNum, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Each notification gets a transaction number of its own, which the caller does not learn. If
    // none can be had, nothing is sent.
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return uiRet;
    return CFG_MakeAndSendInnerConfigMsg(uiTransNo, usOpCode, uiClassId, uiLen, pvRec, uiFieldNum, uiVrID, pstLocal);
}

uint32_t CFG_MakeAndSendInnerConfigMsg(uint32_t uiTransNo, uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen,
                                       const void *pvRec, uint32_t uiFieldNum, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal)
{
    // The component is both sender and receiver. The descriptor sets operation, class and fields;
    // session and left-out fields keep their defaults, and no session block is added.
    return SendInnerConfig(pstLocal->ThisCid, uiTransNo, {usOpCode, uiClassId, uiFieldNum}, nullptr, uiLen, pvRec,
                           uiVrID, PLAIN_ITEMS, pstLocal);
}

uint32_t CFG_SendCfg2dbInnerConfigMsg(uint32_t uiTransNo, uint16_t usOper, uint32_t uiClassId, uint32_t uiLen,
                                      const void *pvData, uint32_t uiAtomPara, uint32_t uiVrID,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // The receiver is looked up for each message, while the sender in the header remains this
    // component.
    uint32_t uiReceiver = 0;
    if (uint32_t uiRet = CMF_GetCFGPid(0, 0, &uiReceiver))
        return Fail(uiRet, "cfgPid");
    return SendInnerConfig(uiReceiver, uiTransNo, {usOper, uiClassId, uiAtomPara}, nullptr, uiLen, pvData, uiVrID,
                           PLAIN_ITEMS, pstLocal);
}

uint32_t CFG_MakeAndSendInnerConfigMsgExtend(uint32_t uiTransNo, const CFG_INNER_ATOM_DESC *pstDesc,
                                             const void *pvSessionBlock, uint32_t uiLen, const void *pvRec,
                                             uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Here the caller's descriptor is used whole, with session and left-out fields, so pstDesc
    // must not be null. The separate item names let failures on this path be told from those of
    // the plain one.
    return SendInnerConfig(pstLocal->ThisCid, uiTransNo, *pstDesc, pvSessionBlock, uiLen, pvRec, uiVrID,
                           {"EInitMsg", "AddAtom", "ECMF_SndMsg"}, pstLocal);
}

uint32_t CFG_MakeAndSendInnerCancelMsg(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, pstLocal->ThisCid, &pstMsg))
        return Fail(uiRet, "InitMsg");
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstMsg);
    // Swapped just as in SendInnerConfig, so a cancel carries its number in the same form as the
    // configuration it refers to. There are no blocks and no atom, just the header.
    pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
    CMF_SetTransType(pstMsg, PHASE_CANCEL);
    pstHead->uiSenderId = pstLocal->ThisCid;
    // No owner is needed for the message, since nothing between its creation and this call can
    // return early.
    if (uint32_t uiRet = CMF_SndMsg(pstLocal->ThisCid, pstMsg))
        return Fail(uiRet, "CMF_SndMsg");
    CFG_DEBUG("Send a inner cancel Msg to CFG, TransId: 0x%x\r\n", uiTransNo);
    return CFG_OK;
}

uint32_t CFG_CreateLocCfgVerifyMsg(uint16_t usSessionId, uint32_t uiTransNo, uint16_t, uint32_t uiValue, uint32_t,
                                   uint32_t uiSender, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t TEMPLATE_LEN = 60;
    *ppstMsg = nullptr;
    // The slot is fetched before anything is allocated; it becomes the information item of the
    // finished message.
    uint32_t uiSlot = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_SLOT, &uiSlot))
        return Fail(uiRet, "GetEnvValue");
    const uint32_t uiLrID = OwnLogicalSystem();
    // A request that is never sent. It serves as the model from which CMF_CreateOneMsgEx makes the
    // real message, and is freed on return.
    Msg request(CFG_MsgCreate(uiSender, TEMPLATE_LEN));
    if (!request)
        return Fail(CFG_ERR_MALLOC_FAILED, "LocCfgVerifyMsg");
    DMS_MSG *pstReq = request.get();
    CFG_CommMsgRecvIIDSet(pstReq, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    // The model looks as if uiSender had sent it to this component.
    CFG_CommMsgSendIdSet(pstReq, uiSender);
    CFG_CommMsgRecvIdSet(pstReq, pstLocal->ThisCid);
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstReq);
    pstHead->usSessionId = usSessionId;
    pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
    pstHead->ucMsgType = CFG_APPCFGI_LOC_VERIFY;
    CMF_SetLRID(pstReq, uiLrID);

    DMS_MSG *pstMsg = nullptr;
    uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstMsg);
    // Owned at once, even if null, so a failure in one of the next steps frees it. Each step runs
    // only while uiRet is still zero, which keeps a message that was not created from being used.
    Msg msg(pstMsg);
    uiRet = uiRet ? uiRet : CMF_AddOpInfoArea(pstMsg, CFG_APP_OP_VERIFY, uiValue, 0);
    uiRet = uiRet ? uiRet : CMF_AddInfoItem(pstMsg, uiSlot);
    if (uiRet) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return uiRet;
    }
    *ppstMsg = msg.release();
    return CFG_OK;
}

uint32_t CFG_InfoCodeCfgi2Appcfgi(void *pvDst, const void *pvSrcBlocks, uint32_t uiBlockNum, CFG_LOCAL_DATA *)
{
    // Both kinds of result are laid out alike, and the caller has made room for all of them.
    constexpr uint32_t HEAD = offsetof(CFG_APPCFGI_RESULT, uiRetCode), FIXED = sizeof(CFG_APPCFGI_RESULT) - HEAD;
    // The length usLen counts from uiRetCode, so a block takes HEAD + usLen bytes, of which usLen
    // - FIXED are information codes. If HEAD were 4 and FIXED 8, a usLen of 20 would mean 12 bytes
    // of codes and a step of 24.
    auto *pucDst = static_cast<uint8_t *>(pvDst);
    const auto *pucSrc = static_cast<const uint8_t *>(pvSrcBlocks);
    for (uint32_t n = 0; n < uiBlockNum; ++n) {
        CFG_APPCFGI_RESULT stResult;
        memcpy(&stResult, pucSrc, sizeof(stResult));
        // A shorter length would make usLen - FIXED wrap to a huge size in the copy below. Blocks
        // converted before the bad one remain in the destination.
        if (stResult.ucInfoCodeNum && stResult.usLen < FIXED)
            return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "OplenErr");
        // Cleared in the local copy, so the source stays untouched.
        stResult.ucReserved = 0;
        memcpy(pucDst, &stResult, sizeof(stResult));
        if (stResult.ucInfoCodeNum)
            memcpy(pucDst + sizeof(stResult), pucSrc + sizeof(stResult), stResult.usLen - FIXED);
        // Both sides advance by the full usLen, even for a block without codes, of which just the
        // fixed part was copied.
        pucDst += HEAD + stResult.usLen;
        pucSrc += HEAD + stResult.usLen;
    }
    return CFG_OK;
}

// Gives a pointer into the message itself, valid as long as the message is, or null if there is no
// item with that index.
const CFGI_INFOCODE_ITEM *CFG_GetInfoCodeItem(const DMS_MSG *pstMsg, const CMF_ATOM *pstAtom, uint32_t uiIndex)
{
    if (!pstMsg)
        return nullptr;
    constexpr uint8_t PHASE_MID = 2, PHASE_QUERY = 4;
    uint8_t ucPhase = CMF_GetTransType(pstMsg);
    const auto *pucBody = reinterpret_cast<const uint8_t *>(pstMsg);
    const uint8_t *pucEnd = pucBody + CFG_CommMsgLenGet(pstMsg);
    // The items start in one of three places: behind the header for an intermediate or query
    // message without blocks, else behind the head of the given atom, else behind the header and
    // its first result.
    const bool bAlone = (ucPhase == PHASE_MID || ucPhase == PHASE_QUERY) && CMF_GetBlockNum(pstMsg) == 0;
    const uint8_t *pucItem = bAlone    ? pucBody + sizeof(CFG_APPCFGI_MSG_HDR)
                             : pstAtom ? reinterpret_cast<const uint8_t *>(pstAtom + 1)
                                       : pucBody + sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(CFG_APPCFGI_RESULT);
    // Items vary in length, so they have to be walked: index 2 steps over two items and returns
    // the third.
    for (;; --uiIndex) {
        // Checked on every turn before the item is read, so a usParaLen that leads past the end of
        // the message gives null on the next turn.
        if (pucItem + sizeof(CFGI_INFOCODE_ITEM) > pucEnd)
            return nullptr;
        const auto *pstItem = reinterpret_cast<const CFGI_INFOCODE_ITEM *>(pucItem);
        if (uiIndex == 0)
            return pstItem;
        pucItem += sizeof(CFGI_INFOCODE_ITEM) + pstItem->usParaLen;
    }
}

// Answers a waiting action with uiResult and takes it out of its queue. The context leaves the
// queue even when no answer could be made, so callers must not count on a second try.
uint32_t AnswerQueuedAction(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    CMF_ATOM *pstAtom = nullptr;
    // Has to start as null, because CFG_CreateActionRspMsg frees what it finds here.
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = request ? CMF_GetNextAtom(request.get(), &pstAtom) : CFG_ERR_COPY_MSG_FAILED;
    if (uiRet == CFG_OK)
        uiRet = CFG_CreateActionRspMsg(request.get(), pstAtom, uiResult, pstLocal, &pstRsp);
    // The send consumes the response. Its failure is reported but does not change the returned
    // code, which tells whether the answer could be built.
    if (pstRsp)
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
    // Comes last, because the queue number and the message are read from the context before.
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet ? Fail(uiRet, "AnswerAction") : CFG_OK;
}
