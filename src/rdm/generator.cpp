/*
 * Receives the hello of generators and the records they send, stores each record in the database
 * and pushes it to consumers. Both requests look up the sender's status node, whose CompStatus and
 * HelloStatus pick a handler from one of two tables, so a hello decides what happens to later
 * data. Accepted data is read into a tree, and each record is packed into one buffer, its
 * operation settled against the stored rows, written and then pushed. A second tree collects the
 * results and is sent only if a record failed; otherwise one result answers for all.
 */
#include "rdm/generator.h"

#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "rdm/distribution.h"
#include "rdm/trace.h"

namespace
{

uint32_t Greet(uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal)
{
    return RDM_SendHelloRsp(uiGenerator, pstLocal);
}

// One node of a tree, as far as readers need it.
struct Node {
    // The defaults stand for a missing node. A null or unreadable node ends with ucKind 0, so
    // callers only compare the kind and need no null check before they use the value.
    uint16_t usId = 0;
    uint8_t ucKind = 0;
    uint32_t uiValue = 0; // or the number of bytes
    const void *pvData = nullptr;
    explicit Node(const CMF_MONODE *pstNode)
    {
        if (pstNode && PLT_MOTreeNodeGet(pstNode, &usId, &ucKind, &uiValue, &pvData))
            ucKind = 0;
    }
};

uint32_t SequenceOf(const CMF_MOTREE *pstTree)
{
    // A null tree is allowed here because an answer is also built for a request whose tree could
    // not be read. Such an answer carries sequence 0, as does one for a request whose sequence is
    // missing or no integer.
    const Node node(pstTree ? PLT_MOTreeFind(pstTree, nullptr, PLT_MO_SEQUENCE) : nullptr);
    return node.ucKind == PLT_MO_INT ? node.uiValue : 0;
}

uint32_t OperationOf(const CMF_MOTREE *pstTree, const CMF_MONODE *pstRecord, uint32_t &uiOperation)
{
    // uiOperation is written only on success, so the caller's initial value survives a missing or
    // non-integer operation node.
    const Node node(PLT_MOTreeFind(pstTree, pstRecord, RDM_NODE_OPERATION));
    if (node.ucKind != PLT_MO_INT)
        return Fail(RDM_ERR_PARA_INVALID, "GetOpCode");
    uiOperation = node.uiValue;
    return CFG_OK;
}

// The record's fields, one after the other, until one fails.
template <class Take> uint32_t EachField(const CMF_MOTREE *pstTree, const CMF_MONODE *pstRecord, Take take)
{
    // A record without the fields container counts as a record with no fields, not as an error.
    const CMF_MONODE *pstFields = PLT_MOTreeFind(pstTree, pstRecord, RDM_NODE_FIELDS);
    if (!pstFields)
        return CFG_OK;
    // A null previous child asks for the first one, and each child found is then passed back to
    // get the next. A nonzero result from take stops the walk and becomes the result of the whole
    // call, so later fields are not looked at.
    for (const CMF_MONODE *pstField = PLT_MOTreeNext(pstTree, pstFields, nullptr); pstField;
         pstField = PLT_MOTreeNext(pstTree, pstFields, pstField))
        if (uint32_t uiRet = take(Node(pstField)))
            return uiRet;
    return CFG_OK;
}

// Each field has its own place, so that one that was left out moves no other.
uint32_t PutField(const RDM_FIELD_INFO_STUB &stField, const Node &node, uint8_t *pucRec, uint32_t uiRecLen,
                  CFG_LOCAL_DATA *pstLocal)
{
    // The place comes from the class description and is checked against the record's length before
    // anything is written. In a record of 12 bytes a field at offset 8 with length 4 just fits,
    // while one with length 8 would end at 16 and is refused.
    if (stField.uiOffset + stField.uiLen > uiRecLen)
        return Fail(RDM_ERR_PARA_INVALID, "FieldPlace");
    uint8_t *pucField = pucRec + stField.uiOffset;
    if (node.ucKind == PLT_MO_BYTES) {
        // For bytes uiValue is the count. A value shorter than its place is accepted and only its
        // own bytes are written; a longer one would run into the next field.
        if (node.uiValue > stField.uiLen)
            return Fail(RDM_ERR_PARA_INVALID, "FieldLen");
        memcpy(pucField, node.pvData, node.uiValue);
        return CFG_OK;
    }
    if (node.ucKind != PLT_MO_INT)
        return Fail(RDM_ERR_PARA_INVALID, "FieldKind");
    // The integer is converted into a scratch buffer first, so the record is touched only once the
    // size is known to fit. uiSize goes in as the room available and is read afterwards as the
    // size of the converted value.
    uint8_t aucValue[sizeof(uint64_t)] = {};
    uint32_t uiSize = sizeof(aucValue);
    if (uint32_t uiRet = RDM_ConvertInteger2FieldValue(stField.usType, aucValue, &uiSize, node.uiValue, pstLocal))
        return Fail(uiRet, "ConvertInteger");
    // Unlike bytes, an integer must fill its place exactly: a type that converts to 2 bytes needs
    // a field with uiLen 2, and a place of 4 is refused.
    if (uiSize != stField.uiLen)
        return Fail(RDM_ERR_PARA_INVALID, "FieldSize");
    memcpy(pucField, aucValue, uiSize);
    return CFG_OK;
}

bool Add(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, uint32_t uiValue)
{
    return PLT_MOTreeAddInt(pstTree, pstParent, usId, uiValue) == CFG_OK;
}

// The answer's beginning.
CMF_MOTREE *NewAnswer(const CMF_MOTREE *pstReqTree, CFG_LOCAL_DATA *pstLocal)
{
    // The caller owns the tree that comes back. The kind and the request's sequence go in before
    // any result, and if either cannot be added the half-built tree is deleted and null returned.
    CMF_MOTREE *pstTree = PLT_MOTreeCreate(pstLocal->stHead.pvMem);
    if (pstTree && Add(pstTree, nullptr, PLT_MO_KIND, RDM_TREE_ANSWER) &&
        Add(pstTree, nullptr, PLT_MO_SEQUENCE, SequenceOf(pstReqTree)))
        return pstTree;
    if (pstTree)
        CMF_MOTree_Delete(pstTree);
    return nullptr;
}

uint32_t Send(const DMS_MSG *pstReq, const CMF_MOTREE *pstTree, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    // The length is measured first because the message must be allocated with room for the whole
    // tree. A length of 0 is treated as a failure, so no empty answer goes out.
    const uint32_t uiLen = CMF_MOTree_GetWriteLen(pstTree);
    return uiLen ? RDM_CreateGenerateDataRspMsg(pstReq, pstTree, uiLen, ppstRsp, pstLocal)
                 : Fail(RDM_ERR_PARA_INVALID, "TreeLen");
}

void Remember(uint32_t uiGenerator, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    // Keeps each pair of generator and class once, however many records arrive for it. A failed
    // insert is only reported and does not stop the record. The pair is noted before the record is
    // examined, so it stays even if that record is refused.
    const RDM_GEN_DATA stNode{.CompId = uiGenerator, .ClassId = uiClassId};
    if (!RDM_FindGenDataNode(&stNode, pstLocal))
        Report(RDM_InsertGenDataNode(&stNode, pstLocal), "InsertGenData");
}

// Stores one record and tells the consumers.
uint32_t Take(uint32_t uiGenerator, const DMS_MSG *pstReq, CMF_MOTREE *pstTree, const CMF_MONODE *pstRecord,
              CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiClassId = CMF_MOTree_GetClassId(pstRecord);
    Remember(uiGenerator, uiClassId, pstLocal);
    RDM_CLASS_INFO stInfo{};
    if (uint32_t uiRet = RDM_GetDynClassInfoStub(uiClassId, &stInfo, pstLocal))
        return uiRet;
    uint8_t *pucNew = nullptr;
    uint16_t usFieldFlag = 0;
    if (uint32_t uiRet = RDMI_DataRecord_GetData(pstTree, pstRecord, &stInfo, &pucNew, &usFieldFlag, pstLocal))
        return uiRet;
    // The block owns the packed record from here on, so every return below frees it. pucNew stays
    // usable as a plain pointer until this function ends.
    const Block<uint8_t> pucRec(pucNew);
    uint32_t uiWanted = 0, uiOperation = 0;
    if (uint32_t uiRet = OperationOf(pstTree, pstRecord, uiWanted))
        return uiRet;
    // uiWanted is what the generator asked for and uiOperation what it came to. The database and
    // the consumers get the second, the trace entry below the first.
    uint32_t uiRet = RDM_CorrectOpType(&stInfo, uiWanted, pucNew, &uiOperation, usFieldFlag, pstLocal);
    RDM_Printf("The optype %u is been correct to %u for classid 0x%x, retcode is 0x%x.\r\n", uiWanted, uiOperation,
               uiClassId, uiRet);
    if (uiRet)
        return Fail(uiRet, "CorrectOpType");
    // The store comes before the push, so consumers are not told of a record that the database
    // refused.
    if ((uiRet = RDM_DynDataUpdateDb(&stInfo, pucNew, uiOperation, usFieldFlag, pstLocal)))
        return Fail(uiRet, "DynDataUpdate");
    RDM_DBG_InsertGeneratorData(uiGenerator, MsgTransNo(pstReq), CfgiHead(pstReq)->usSessionId,
                                static_cast<uint16_t>(uiWanted), uiClassId, CFG_OK, stInfo.usRecLen, pucNew);
    // The result of the push becomes the result of the record. A record that was stored but could
    // not be pushed is therefore answered as failed, and it stays stored.
    return RDM_PushDynDataRecByClass(uiClassId, pucNew, uiOperation, pstLocal);
}

// The tree in a request, which must lie within it.
uint32_t ReadTree(const DMS_MSG *pstReq, MoTree &tree, const CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLen = CFG_CommMsgLenGet(pstReq);
    constexpr uint32_t BEGIN = sizeof(CFG_CFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK);
    // This check also protects the subtraction below: uiLen - BEGIN is unsigned and would wrap to
    // a huge number for a message shorter than the two heads.
    if (uiLen < BEGIN)
        return Fail(RDM_ERR_PARA_INVALID, "BlockHead");
    const auto *pstBlock = reinterpret_cast<const CFG_CFGI_BLOCK *>(CfgiHead(pstReq) + 1);
    // The block states its own length, which must not exceed what is left after both heads. If 40
    // bytes are left, usLen may be 40 but not 41, or the tree reader would run past the message.
    if ((pstBlock->usType != RDM_BLOCK_ANY && pstBlock->usType != RDM_BLOCK_GENERATE) ||
        pstBlock->usLen > uiLen - BEGIN)
        return Fail(RDM_ERR_PARA_INVALID, "BlockType");
    tree.reset(CMF_MOTree_Read(pstLocal->stHead.pvMem, pstBlock + 1, pstBlock->usLen));
    return tree ? CFG_OK : Fail(RDM_ERR_NULL_PTR, "ReadTree");
}

// The stored records with the key of this one.
struct Matches {
    // Both members are filled by Make and must not be used before it has succeeded; usTblId has no
    // initial value.
    Block<CMF_DB_CONDS> pstConds;
    uint16_t usTblId;

    uint32_t Make(const RDM_CLASS_INFO &stInfo, const uint8_t *pucRec, uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal)
    {
        // The conditions live in an allocated block that this struct frees, so the callers can
        // return early at any point after Make.
        pstConds.reset(NewBlock<CMF_DB_CONDS>(pstLocal));
        if (!pstConds)
            return Fail(RDM_ERR_MALLOC_FAILED, "KeyCond");
        usTblId = CMF_GetTabIdByClassId(stInfo.uiClassId);
        return RDM_GetKeyCond(&stInfo, pucRec, pstConds.get(), usFieldFlag, pstLocal);
    }
};

} // namespace

// The six rows cover both component states with all three hello states. RDM_HELLO_DELETING shares
// the handler of RDM_COMP_NOK with RDM_HELLO_NOK even while the component is RDM_COMP_OK, so such
// a generator is not greeted at once but has its hello state set again first.
const RDM_HELLO_ROW g_astRdmGenHelloTbl[6] = {
    {RDM_COMP_OK, RDM_HELLO_NOK, RDM_HelloReqOnHaOkHelloNok},
    {RDM_COMP_OK, RDM_HELLO_OK, RDM_HelloReqOnHaOkHelloOk},
    {RDM_COMP_OK, RDM_HELLO_DELETING, RDM_HelloReqOnHaNokHelloNok},
    {RDM_COMP_NOK, RDM_HELLO_NOK, RDM_HelloReqOnHaNokHelloNok},
    {RDM_COMP_NOK, RDM_HELLO_OK, RDM_HelloReqOnHaNokHelloOk},
    {RDM_COMP_NOK, RDM_HELLO_DELETING, RDM_HelloReqOnHaNokHelloNok},
};
// Only RDM_COMP_OK together with RDM_HELLO_OK leads to storing; every other row drops the data.
// The seventh row serves senders without a status node, which RDM_ProGenerateDataReq looks up as
// RDM_COMP_NOK with RDM_HELLO_NO_NODE.
const RDM_GENERATE_ROW g_astRdmGenGenerateTbl[7] = {
    {RDM_COMP_OK, RDM_HELLO_OK, RDM_GenGenerateOnHaOkHelloOk},
    {RDM_COMP_OK, RDM_HELLO_NOK, RDM_GenGenerateOnStatsNok},
    {RDM_COMP_OK, RDM_HELLO_DELETING, RDM_GenGenerateOnStatsNok},
    {RDM_COMP_NOK, RDM_HELLO_OK, RDM_GenGenerateOnStatsNok},
    {RDM_COMP_NOK, RDM_HELLO_NOK, RDM_GenGenerateOnStatsNok},
    {RDM_COMP_NOK, RDM_HELLO_DELETING, RDM_GenGenerateOnStatsNok},
    {RDM_COMP_NOK, RDM_HELLO_NO_NODE, RDM_GenGenerateOnStatsNok},
};

// ---- Hello -----------------------------------------------------------------------------------

uint32_t RDM_MsgGeneratorHelloProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint32_t uiGenerator = CFG_CommMsgSendIdGet(pstMsg);
    // Who greets back is not greeted again, nor is the component itself: that would never end.
    if (IsOwnId(uiGenerator, pstLocal) || CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_TER_RSP)
        return Fail(RDM_ERR_PARA_INVALID, "HelloSender");
    return Report(RDM_ProcHelloReq(uiGenerator, pstMsg, pstLocal), "ProcHelloReq");
}

uint32_t RDM_ProcHelloReq(uint32_t uiGenerator, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // A generator without a node is new and bypasses the table, which has no row for that case.
    const RDM_GEN_STATUS *pstNode = RDM_FindGenStatusNode(uiGenerator, pstLocal);
    if (!pstNode)
        return RDM_HelloRequestOnNoStatus(uiGenerator, pstReq, pstLocal);
    RDM_Printf("==RDM_ProcHelloReq, CompId= 0x%x, CompStatus = %u, HelloStatus = %u, DelStatus = %u.\r\n", uiGenerator,
               pstNode->CompStatus, pstNode->HelloStatus, pstNode->DelStatus);
    RDM_HELLO_FN *pfn = RDM_GetGenHelloFunc(g_astRdmGenHelloTbl, std::size(g_astRdmGenHelloTbl), pstNode->CompStatus,
                                            pstNode->HelloStatus, pstLocal);
    // A state that matches no row is still greeted, so the generator does not wait for an answer
    // in vain.
    if (!pfn)
        return Greet(uiGenerator, pstLocal);
    const uint32_t uiRet = pfn(uiGenerator, pstReq, pstLocal);
    // After a failed handler a greeting is tried once more. Its own result is ignored and the
    // caller gets the handler's error. For the handlers that only greet, this amounts to a second
    // attempt.
    if (uiRet)
        Greet(uiGenerator, pstLocal);
    return uiRet;
}

uint32_t RDM_HelloRequestOnNoStatus(uint32_t uiGenerator, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    const bool bThere = IsKnownPartner(uiGenerator, pstLocal);
    // The watch is set up before the node is inserted. If watching fails no node is left behind,
    // and the next hello starts again from the beginning.
    if (!bThere)
        if (uint32_t uiRet = WatchPartner(uiGenerator, pstLocal))
            return uiRet;
    // The hello counts as received even when the component is not there yet. Its data is still
    // dropped in that state, because the generate table wants both states to be OK.
    const RDM_GEN_STATUS stNode{
        .CompId = uiGenerator, .CompStatus = bThere ? RDM_COMP_OK : RDM_COMP_NOK, .HelloStatus = RDM_HELLO_OK};
    if (uint32_t uiRet = RDM_InsertGenStatusNode(&stNode, pstLocal))
        return Fail(uiRet, "InsertGenStatus");
    if (!bThere)
        return CFG_OK; // it is answered when it comes
    // Without a greeting the generator does not know that it may send. The node is removed again
    // so that its next hello is handled as that of a new one.
    const uint32_t uiRet = Greet(uiGenerator, pstLocal);
    if (uiRet)
        RDM_DeleteGenStatusNode(uiGenerator, pstLocal);
    return uiRet;
}

uint32_t RDM_HelloReqOnHaOkHelloNok(uint32_t uiGenerator, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    // The state is set before the greeting and is not taken back if sending fails. A later hello
    // then finds RDM_HELLO_OK and simply greets again.
    if (RDM_GEN_STATUS *pstNode = RDM_FindGenStatusNode(uiGenerator, pstLocal))
        pstNode->HelloStatus = RDM_HELLO_OK;
    return Greet(uiGenerator, pstLocal);
}

uint32_t RDM_HelloReqOnHaOkHelloOk(uint32_t uiGenerator, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    return Greet(uiGenerator, pstLocal);
}

uint32_t RDM_HelloReqOnHaNokHelloNok(uint32_t uiGenerator, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==HelloReqOnHaNokHelloNok, CompId= 0x%x.\r\n", uiGenerator);
    // Nobody has watched it since it went: the report that it is back answers this hello.
    if (RDM_GEN_STATUS *pstNode = RDM_FindGenStatusNode(uiGenerator, pstLocal))
        pstNode->HelloStatus = RDM_HELLO_OK;
    // Success here means no greeting has been sent yet. A partner that is already known needs no
    // second watch.
    return IsKnownPartner(uiGenerator, pstLocal) ? CFG_OK : WatchPartner(uiGenerator, pstLocal);
}

uint32_t RDM_HelloReqOnHaNokHelloOk(uint32_t uiGenerator, DMS_MSG *, CFG_LOCAL_DATA *pstLocal)
{
    // HelloStatus is already RDM_HELLO_OK, so only the watch is renewed; no greeting is sent on
    // success.
    return WatchPartner(uiGenerator, pstLocal);
}

uint32_t RDM_SendHelloRsp(uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisPid, 0, CFG_INTF_SMP, CFG_SUBINTF_CFG, 0);
    if (!pstMsg)
        return Fail(RDM_ERR_MSG_ALLOC_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_GENERATOR_HELLO;
    stHead.usSessionId = CFG_SESSION_NONE;
    stHead.uiSenderId = pstLocal->ThisPid;
    // The greeting carries the phase that RDM_MsgGeneratorHelloProc refuses to answer. This is
    // what ends the exchange when the receiver handles hellos in the same way.
    stHead.usTransType = CFG_PHASE_OWN_REQUEST | CFG_MSGTRANS_TYPE_TER_RSP;
    return CFG_MsgSend(uiGenerator, pstMsg, pstLocal);
}

// ---- Generated data --------------------------------------------------------------------------

uint32_t RDM_MsgGenerateDataProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(RDM_ERR_NULL_PTR, "GenerateData");
    // The tree is declared outside the reading step so that it lives until the answer is built. If
    // reading failed it is empty, and the answer is made without it.
    MoTree tree;
    uint32_t uiRet = ReadTree(pstMsg, tree, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = RDM_ProGenerateDataReq(pstMsg, tree.get(), pstLocal, ppstRsp);
    // An answer that already exists names the failures and must not be replaced. Success without
    // an answer is also final, which lets dropped data go unanswered.
    if (uiRet == CFG_OK || *ppstRsp)
        return uiRet;
    return RDM_CreateGenerateDataRsp(pstMsg, tree.get(), uiRet, ppstRsp, pstLocal);
}

uint32_t RDM_ProGenerateDataReq(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const RDM_GEN_STATUS *pstNode = RDM_FindGenStatusNode(CFG_CommMsgSendIdGet(pstReq), pstLocal);
    const uint32_t uiHa = pstNode ? pstNode->CompStatus : RDM_COMP_NOK;
    const uint32_t uiHello = pstNode ? pstNode->HelloStatus : uint8_t{RDM_HELLO_NO_NODE};
    RDM_GENERATE_FN *pfn =
        RDM_GetGenGenerateFunc(g_astRdmGenGenerateTbl, std::size(g_astRdmGenGenerateTbl), uiHa, uiHello, pstLocal);
    return pfn ? pfn(pstReq, pstTree, pstLocal, ppstRsp) : Fail(RDM_ERR_NULL_PTR, "GenerateFunc");
}

// Returning CFG_OK without setting *ppstRsp is what keeps this silent: RDM_MsgGenerateDataProc
// would build an answer for any error code.
uint32_t RDM_GenGenerateOnStatsNok(DMS_MSG *pstReq, CMF_MOTREE *, CFG_LOCAL_DATA *, DMS_MSG **)
{
    RDM_Printf("==[RDM]RDM_GenGenerateOnStatsNok, CompId = 0x%x.\r\n", CFG_CommMsgSendIdGet(pstReq));
    return CFG_OK;
}

uint32_t RDM_GenGenerateOnHaOkHelloOk(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiRet = RDM_GenerateDataProc(CFG_CommMsgSendIdGet(pstReq), pstReq, pstTree, pstLocal, ppstRsp);
    if (uiRet)
        Fail(uiRet, "GenerateDataProc");
    // With an answer in place the failures are already in it, so the call itself succeeds.
    // Otherwise one result answers for all: if three records were stored it is CFG_OK, and if the
    // loop was broken off it is the code that stopped it.
    return *ppstRsp ? CFG_OK : RDM_CreateGenerateDataRsp(pstReq, pstTree, uiRet, ppstRsp, pstLocal);
}

uint32_t RDM_GenerateDataProc(uint32_t uiGenerator, DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp)
{
    CMF_MOTREE *pstNew = nullptr;
    if (uint32_t uiRet = RDM_CreateMultiInfoCodeTree(pstTree, &pstNew, pstLocal))
        return uiRet;
    // The answer tree is built alongside the records, since it is not known beforehand whether one
    // will fail. It is freed here in every case; a message gets its own written form of it.
    const MoTree answer(pstNew);
    bool bFailed = false;
    for (CMF_MONODE *pstRecord = CMF_MOTree_GetFirstClass(pstTree, nullptr, PLT_MO_RECORDS); pstRecord;
         pstRecord = CMF_MOTree_GetFirstClass(pstTree, pstRecord, PLT_MO_RECORDS)) {
        // A failing record does not stop the loop. If the second of three fails, the third is
        // still stored and the answer lists three results in the order of the request.
        const uint32_t uiResult = Take(uiGenerator, pstReq, pstTree, pstRecord, pstLocal);
        bFailed |= uiResult != CFG_OK;
        // A result that cannot be noted does end the loop, since the answer would no longer match
        // the records. Those already stored stay stored, and the later ones are not processed.
        if (uint32_t uiRet = RDM_AddInfoCode(pstTree, pstRecord, uiResult, pstNew, pstLocal)) {
            RDM_Printf("no result for a record of generator 0x%x: 0x%x", uiGenerator, uiRet);
            return uiRet;
        }
    }
    return bFailed ? Send(pstReq, pstNew, ppstRsp, pstLocal) : CFG_OK;
}

// ---- One record ------------------------------------------------------------------------------

uint32_t RDMI_DataRecord_GetData(CMF_MOTREE *pstTree, const CMF_MONODE *pstRecord, const RDM_CLASS_INFO *pstInfo,
                                 uint8_t **ppucRec, uint16_t *pusFieldFlag, CFG_LOCAL_DATA *pstLocal)
{
    // A class with record length 0 still gets a buffer, so that null can only mean a failed
    // allocation. PutField keeps checking against the real length of 0.
    Block<uint8_t> pucRec(NewBlock<uint8_t>(pstLocal, pstInfo->usRecLen ? pstInfo->usRecLen : RDM_EMPTY_REC_LEN));
    if (!pucRec)
        return Fail(RDM_ERR_MALLOC_FAILED, "DataRecord");
    // The node's id is the index into the class's fields and is checked before it is used. A bit
    // is set only after its field was stored: fields 0 and 2 give 1 | 4, so the flag is 0x5. Bits
    // are added to what is there, so the caller must pass in 0.
    const uint32_t uiRet = EachField(pstTree, pstRecord, [&](const Node &node) -> uint32_t {
        if (node.usId >= pstInfo->ucFieldNum)
            return Fail(RDM_ERR_PARA_INVALID, "FieldNo");
        if (uint32_t uiPut = PutField(pstInfo->pstFields[node.usId], node, pucRec.get(), pstInfo->usRecLen, pstLocal))
            return uiPut;
        *pusFieldFlag |= static_cast<uint16_t>(1u << node.usId);
        return CFG_OK;
    });
    RDM_Printf("[RDM]RDMI_DataRecord_GetData, FieldFlag=0x%x.\r\n", *pusFieldFlag);
    // Ownership passes to the caller only on success. After a failed field the block frees the
    // partly filled record and *ppucRec stays as it was.
    if (uiRet == CFG_OK)
        *ppucRec = pucRec.release();
    return uiRet;
}

uint32_t RDM_GetKeyCond(const RDM_CLASS_INFO *pstInfo, const uint8_t *pucRec, CMF_DB_CONDS *pstConds,
                        uint16_t usFieldFlag, CFG_LOCAL_DATA *)
{
    uint16_t usNum = 0;
    // Takes the key fields in the order of the class until the condition array is full. With keys
    // 0 and 2 and a flag of 0x7, field 1 is passed over and two conditions result; with a flag of
    // 0x4 only field 2 is used.
    for (uint8_t ucField = 0; ucField < pstInfo->ucFieldNum && usNum < std::size(pstConds->astCond); ++ucField) {
        const RDM_FIELD_INFO_STUB &stField = pstInfo->pstFields[ucField];
        // This is the next free slot. usNum moves on only when a condition has been filled in, so
        // skipped fields leave no gaps.
        CMF_DB_COND &stCond = pstConds->astCond[usNum];
        if (!stField.uiIsKey || !(usFieldFlag >> ucField & 1) || stField.uiLen > sizeof(stCond.aucValue))
            continue;
        stCond.ucFieldId = ucField;
        stCond.uiOp = 0;
        memcpy(stCond.aucValue, pucRec + stField.uiOffset, stField.uiLen);
        RDM_Printf("[RDM]RDM_GetKeyCond, FidIdx=%d, Value=%.*s.\r\n", ucField, static_cast<int>(stField.uiLen),
                   reinterpret_cast<const char *>(stCond.aucValue));
        ++usNum;
    }
    // The number may be 0 if no key field came. That is no error here; RDM_DynDataUpdateDb refuses
    // to change or delete anything with it.
    pstConds->usNum = usNum;
    RDM_Printf("[RDM]RDM_GetKeyCond, CondNum=%d, FieldFlag=0x%x.\r\n", usNum, usFieldFlag);
    return CFG_OK;
}

uint32_t RDM_CorrectOpType(const RDM_CLASS_INFO *pstInfo, uint32_t uiOperation, const uint8_t *pucRec,
                           uint32_t *puiOperation, uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal)
{
    *puiOperation = uiOperation;
    // Only this operation depends on what is stored. The others pass through unchanged without
    // touching the database, and an unknown one is left for RDM_DynDataUpdateDb to refuse.
    if (uiOperation != RDM_OP_ADD_OR_MODIFY)
        return CFG_OK;
    Matches matches;
    if (uint32_t uiRet = matches.Make(*pstInfo, pucRec, usFieldFlag, pstLocal))
        return uiRet;
    uint32_t uiNum = 0;
    const uint32_t uiRet =
        CMF_TPC_CountMatchingRecs(CFG_DB_NONE, pstLocal->stRdm.uiDbId, matches.usTblId, matches.pstConds.get(), &uiNum);
    // Not finding a record is a regular outcome and leads to an add; only other errors end the
    // call.
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return uiRet;
    // No match gives RDM_OP_ADD and one match RDM_OP_MODIFY. With two there is no telling which
    // record is meant, so this fails and the output still holds the requested operation.
    if (uiRet == CFG_OK && uiNum > 1)
        return RDM_ERR_RECORD_NOT_UNIQUE;
    *puiOperation = uiRet == CFG_OK && uiNum ? RDM_OP_MODIFY : RDM_OP_ADD;
    return CFG_OK;
}

uint32_t RDM_DynDataUpdateDb(const RDM_CLASS_INFO *pstInfo, const uint8_t *pucRec, uint32_t uiOperation,
                             uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiDbId = pstLocal->stRdm.uiDbId;
    // An add needs no conditions and is done before they are built.
    if (uiOperation == RDM_OP_ADD)
        return CFG_InsertOneRecord(uiDbId, CMF_GetTabIdByClassId(pstInfo->uiClassId), pstInfo->usRecLen, pucRec);
    // RDM_OP_ADD_OR_MODIFY is refused here as well, so RDM_CorrectOpType must run first and its
    // output be passed in.
    if (uiOperation != RDM_OP_MODIFY && uiOperation != RDM_OP_DELETE && uiOperation != RDM_OP_BATCH_DELETE)
        return RDM_ERR_PARA_INVALID;
    Matches matches;
    if (uint32_t uiRet = matches.Make(*pstInfo, pucRec, usFieldFlag, pstLocal))
        return uiRet;
    if (!matches.pstConds->usNum) // it would be every record
        return RDM_ERR_PARA_INVALID;
    // Both kinds of delete take the same path and differ in nothing but their number.
    if (uiOperation != RDM_OP_MODIFY)
        return CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, matches.usTblId, matches.pstConds.get(), nullptr);
    const CMF_DB_FIELDS stFields{.ucNum = PLT_DB_ALL_FIELDS};
    CMF_DB_RECBUF stBuf{};
    stBuf.uiBufLen = pstInfo->usRecLen;
    stBuf.pucBuf = const_cast<uint8_t *>(pucRec);
    return CMF_TPC_UpdateRec(CFG_DB_NONE, uiDbId, matches.usTblId, matches.pstConds.get(), &stFields, &stBuf);
}

// ---- Answers ---------------------------------------------------------------------------------

uint32_t RDM_CreateMultiInfoCodeTree(CMF_MOTREE *pstReqTree, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal)
{
    *ppstTree = NewAnswer(pstReqTree, pstLocal);
    return *ppstTree ? CFG_OK : Fail(RDM_ERR_MALLOC_FAILED, "InfoCodeTree");
}

uint32_t RDM_AddInfoCode(CMF_MOTREE *pstReqTree, const CMF_MONODE *pstRecord, uint32_t uiResult, CMF_MOTREE *pstTree,
                         CFG_LOCAL_DATA *pstLocal)
{
    // Each record gets its own result container. A successful one holds just its code, while a
    // failed one also gets an information code and a copy of the record, so the generator can tell
    // which one it was.
    CMF_MONODE *pstResult = PLT_MOTreeAddContainer(pstTree, nullptr, PLT_MO_RESULT);
    if (!pstResult || !Add(pstTree, pstResult, 1, uiResult))
        return Fail(RDM_ERR_MALLOC_FAILED, "ResultNode");
    if (uiResult == CFG_OK)
        return CFG_OK;
    CMF_MONODE *pstInfo = PLT_MOTreeAddContainer(pstTree, pstResult, RDM_NODE_INFO_CODE);
    // PLT_ERR_EXISTS becomes RDM_INFO_TABLE_FULL, 17, and any other failure RDM_INFO_FAILED, 4790.
    // The original code is still in the result container above.
    if (!pstInfo || !Add(pstTree, pstInfo, 1, uiResult == PLT_ERR_EXISTS ? RDM_INFO_TABLE_FULL : RDM_INFO_FAILED))
        return Fail(RDM_ERR_MALLOC_FAILED, "InfoCodeNode");
    CMF_MONODE *pstCopy = PLT_MOTreeAddContainer(pstTree, pstResult, RDM_NODE_RECORD);
    return pstCopy ? RDM_AddErrorRecord(pstReqTree, pstRecord, pstCopy, pstTree, pstLocal)
                   : Fail(RDM_ERR_MALLOC_FAILED, "RecordNode");
}

uint32_t RDM_AddErrorRecord(CMF_MOTREE *pstReqTree, const CMF_MONODE *pstRecord, CMF_MONODE *pstContainer,
                            CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiClassId = CMF_MOTree_GetClassId(pstRecord);
    RDM_CLASS_INFO stInfo{};
    uint32_t uiOperation = 0;
    if (uint32_t uiRet = RDM_GetDynClassInfoStub(uiClassId, &stInfo, pstLocal))
        return uiRet;
    if (uint32_t uiRet = OperationOf(pstReqTree, pstRecord, uiOperation))
        return uiRet;
    if (!Add(pstTree, pstContainer, RDM_NODE_CLASS, uiClassId) ||
        !Add(pstTree, pstContainer, RDM_NODE_OPERATION, uiOperation))
        return Fail(RDM_ERR_MALLOC_FAILED, "ErrorRecord");
    // Fields are copied under their own ids just as they were sent, without the checks of PutField
    // on place and size. A field that was refused for its length therefore shows up in the answer
    // unchanged.
    return EachField(pstReqTree, pstRecord, [&](const Node &node) -> uint32_t {
        if (node.ucKind != PLT_MO_INT && node.ucKind != PLT_MO_BYTES)
            return Fail(RDM_ERR_PARA_INVALID, "FieldKind");
        const uint32_t uiRet = node.ucKind == PLT_MO_INT
                                   ? PLT_MOTreeAddInt(pstTree, pstContainer, node.usId, node.uiValue)
                                   : PLT_MOTreeAddBytes(pstTree, pstContainer, node.usId, node.pvData, node.uiValue);
        return uiRet ? Fail(RDM_ERR_MALLOC_FAILED, "FieldNode") : CFG_OK;
    });
}

uint32_t RDM_CreateGenerateDataRspTree(CMF_MOTREE *pstReqTree, uint32_t uiResult, CMF_MOTREE **ppstTree,
                                       CFG_LOCAL_DATA *pstLocal)
{
    MoTree tree(NewAnswer(pstReqTree, pstLocal));
    CMF_MONODE *pstResult = tree ? PLT_MOTreeAddContainer(tree.get(), nullptr, PLT_MO_RESULT) : nullptr;
    // pstResult is null both when the tree could not be made and when the container could not be
    // added, so one test covers both. *ppstTree is set only on success.
    if (!pstResult || !Add(tree.get(), pstResult, 1, uiResult))
        return Fail(RDM_ERR_MALLOC_FAILED, "RspTree");
    *ppstTree = tree.release();
    return CFG_OK;
}

uint32_t RDM_CreateGenerateDataRspMsg(const DMS_MSG *pstReq, const CMF_MOTREE *pstTree, uint32_t uiTreeLen,
                                      DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiOwn = CFG_CommMsgRecvIdGet(pstReq);
    // The block keeps its length in 16 bits, so a tree over 65535 bytes cannot be described. It is
    // given no message at all and ends in the same error as a failed allocation.
    Msg pstRsp(uiTreeLen > UINT16_MAX ? nullptr
                                      : CFG_CreateRspMsg(&uiOwn, pstReq, CFG_MSGTRANS_TYPE_TER_RSP,
                                                         sizeof(CFG_CFGI_BLOCK) + uiTreeLen, pstLocal));
    if (!pstRsp)
        return Fail(RDM_ERR_MSG_ALLOC_FAILED, "GenerateRsp");
    CFG_CommMsgRecvIdSet(pstRsp.get(), CFG_CommMsgSendIdGet(pstReq));
    CfgiHead(pstRsp.get())->uiSenderId = CFG_CommMsgSendIdGet(pstReq); // who is to get it
    auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(CfgiHead(pstRsp.get()) + 1);
    pstBlock->usType = RDM_BLOCK_TREE;
    pstBlock->usLen = static_cast<uint16_t>(uiTreeLen);
    const uint32_t uiWritten = CMF_MOTree_WriteEx(pstTree, nullptr, pstBlock + 1, uiTreeLen);
    // On failure the message is freed and *ppstRsp stays untouched. For an answer with many
    // results this lets RDM_GenGenerateOnHaOkHelloOk fall back to the smaller one with a single
    // result.
    if (!uiWritten || uiWritten > uiTreeLen)
        return Fail(RDM_ERR_TREE_WRITE_FAILED, "WriteTree");
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}

uint32_t RDM_CreateGenerateDataRsp(const DMS_MSG *pstReq, CMF_MOTREE *pstReqTree, uint32_t uiResult, DMS_MSG **ppstRsp,
                                   CFG_LOCAL_DATA *pstLocal)
{
    CMF_MOTREE *pstNew = nullptr;
    if (uint32_t uiRet = RDM_CreateGenerateDataRspTree(pstReqTree, uiResult, &pstNew, pstLocal))
        return uiRet;
    // The tree is needed only until Send has written it into the message, and is freed on return
    // whether or not that worked.
    const MoTree tree(pstNew);
    return Send(pstReq, pstNew, ppstRsp, pstLocal);
}
