/*
 * Sends dynamic records to the consumers of a class and withdraws the records of a generator that
 * has gone. The pushes share one path: the class information describes the fields, the records
 * become a tree, the tree is written into a message, and the message or copies of it go out, with
 * a trace entry for each send. A single change comes from the caller's buffer, while a whole table
 * is read from the database in batches. When a generator goes, the consumers are told first and
 * the records are deleted after that.
 */
#include "rdm/distribution.h"

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "rdm/generator.h"
#include "rdm/registry.h"
#include "rdm/trace.h"

namespace
{

// Records in a message that is copied for each consumer.
uint32_t MakeMessage(const RDM_CLASS_INFO &stInfo, const uint8_t *pucRec, uint16_t usNum, uint32_t uiOperation,
                     Msg &pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The records must lie one after another, each usRecLen long. pstMsg is filled only on
    // success.
    CMF_MOTREE *pstNew = nullptr;
    if (uint32_t uiRet = RDM_CreateDynDataDistrTree(&pstNew, pucRec, usNum, &stInfo, uiOperation, pstLocal))
        return Fail(uiRet, "CreateDistrTree");
    // The message holds a written form of the tree, so the tree can go when this function returns.
    const MoTree tree(pstNew);
    const uint32_t uiLen = CMF_MOTree_GetWriteLen(pstNew);
    if (!uiLen)
        return Fail(RDM_ERR_PARA_INVALID, "TreeLen");
    DMS_MSG *pstMade = nullptr;
    if (uint32_t uiRet = RDM_CreateDynDataDistributeMsg(pstNew, uiLen, &pstMade, pstLocal))
        return Fail(uiRet, "CreateDistrMsg");
    pstMsg.reset(pstMade);
    return CFG_OK;
}

// What the trace is told about a send. pucRec is borrowed and has to outlive the call; a batch
// gives its first record, a batch delete gives null.
struct Traced {
    uint32_t uiOperation, uiClassId;
    uint16_t usRecLen;
    const uint8_t *pucRec;
};

uint32_t SendTo(uint32_t uiConsumer, DMS_MSG *pstMsg, const Traced &stTraced, CFG_LOCAL_DATA *pstLocal)
{
    // Both are read before the send, because CFG_MsgSend takes the message over and it must not be
    // touched afterwards.
    const uint32_t uiTransNo = MsgTransNo(pstMsg);
    const uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    const uint32_t uiRet = CFG_MsgSend(uiConsumer, pstMsg, pstLocal);
    if (uiRet)
        Fail(uiRet, "SendDistrMsg");
    // Failed sends are entered too, with their result.
    RDM_DBG_InsertConsumerData(uiConsumer, uiTransNo, usSessionId, static_cast<uint16_t>(stTraced.uiOperation),
                               stTraced.uiClassId, uiRet, stTraced.usRecLen, stTraced.pucRec);
    return uiRet;
}

// The result is that of the last consumer.
uint32_t SendToAll(const DMS_MSG *pstMsg, const uint32_t *puiConsumer, uint16_t usNum, const Traced &stTraced,
                   CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    for (uint16_t n = 0; n < usNum; ++n) {
        DMS_MSG *pstCopy = nullptr;
        // Each send uses up a message, so every consumer gets a copy and the caller keeps the
        // original. A copy that cannot be made costs one consumer its message, and the loop goes
        // on.
        uiRet = RDM_MsgDup(&pstCopy, pstMsg, pstLocal);
        uiRet = uiRet ? Fail(uiRet, "MsgDup") : SendTo(puiConsumer[n], pstCopy, stTraced, pstLocal);
    }
    return uiRet;
}

// The records of one generator: it stands in their first field.
CMF_DB_CONDS OfGenerator(uint32_t uiGenerator)
{
    CMF_DB_CONDS stConds{.usNum = 1};
    // The id goes in as raw bytes in the machine's own order, just as RDM_PushBatchDelDynDataByGen
    // writes it into its record.
    memcpy(stConds.astCond[0].aucValue, &uiGenerator, sizeof(uiGenerator));
    return stConds;
}

uint32_t Withdraw(uint32_t uiClassId, uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal)
{
    const CMF_DB_CONDS stConds = OfGenerator(uiGenerator);
    uint32_t uiRecNum = 0;
    const uint32_t uiCount = CMF_TPC_CountMatchingRecs(CFG_DB_NONE, pstLocal->stRdm.uiDbId,
                                                       CMF_GetTabIdByClassId(uiClassId), &stConds, &uiRecNum);
    // PLT_ERR_NOT_FOUND is no failure here but another way of saying that there are no records;
    // like a count of 0 it ends below with success.
    if (uiCount && uiCount != PLT_ERR_NOT_FOUND)
        return Fail(uiCount, "CountByGen");
    if (uiCount || !uiRecNum) {
        RDM_Printf("Class 0x%x no dynamic data belong to the generator 0x%x.", uiClassId, uiGenerator);
        return CFG_OK;
    }
    uint16_t usNum = 0;
    uint32_t *puiFound = nullptr;
    // A failure here leaves the records in place. A failed push further down does not: it is
    // logged, the records are deleted all the same, and the result is that of the deletion.
    if (uint32_t uiRet = RDM_FindAllOkCumsByClass(uiClassId, &usNum, &puiFound, pstLocal))
        return Fail(uiRet, "FindAllOkCums");
    const Block<uint32_t> puiConsumer(puiFound);
    if (!usNum)
        RDM_Printf("No consumer subscribe dyn data 0x%x.", uiClassId);
    else if (uint32_t uiRet = RDM_PushBatchDelDynDataByGen(uiClassId, uiGenerator, usNum, puiFound, pstLocal))
        Fail(uiRet, "PushBatchDel");
    return RDM_DynDataBatchDeleteByGen(uiClassId, uiGenerator, pstLocal);
}

} // namespace

// ---- Pushes ----------------------------------------------------------------------------------

uint32_t RDM_PushDynDataRecByClass(uint32_t uiClassId, const uint8_t *pucRec, uint32_t uiOperation,
                                   CFG_LOCAL_DATA *pstLocal)
{
    // Comes first, so a class without information fails even when nobody has subscribed to it.
    RDM_CLASS_INFO stInfo{};
    if (uint32_t uiRet = RDM_GetDynClassInfoStub(uiClassId, &stInfo, pstLocal))
        return Fail(uiRet, "GetDynClass");
    uint16_t usNum = 0;
    uint32_t *puiFound = nullptr;
    if (uint32_t uiRet = RDM_FindAllOkCumsByClass(uiClassId, &usNum, &puiFound, pstLocal))
        return Fail(uiRet, "FindAllOkCums");
    const Block<uint32_t> puiConsumer(puiFound);
    // With nobody to tell, no tree and no message are built.
    if (!usNum)
        return CFG_OK;
    Msg pstMsg;
    if (uint32_t uiRet = MakeMessage(stInfo, pucRec, 1, uiOperation, pstMsg, pstLocal))
        return uiRet;
    return SendToAll(pstMsg.get(), puiFound, usNum, {uiOperation, uiClassId, stInfo.usRecLen, pucRec}, pstLocal);
}

uint32_t RDM_PushDynDataTblByComp(uint32_t uiClassId, uint32_t uiConsumer, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiDbId = pstLocal->stRdm.uiDbId;
    const uint16_t usTblId = CMF_GetTabIdByClassId(uiClassId);
    CMF_DB_TBLINFO stTable{};
    RDM_CLASS_INFO stInfo{};
    if (uint32_t uiRet = CMF_DBGetTblInfo(uiDbId, usTblId, &stTable))
        return Fail(uiRet, "GetTblInfo");
    // An empty table is a success, and the consumer gets no message for it.
    if (!stTable.uiActRec) {
        RDM_Printf("Class 0x%x no data update to the consumer 0x%x.", uiClassId, uiConsumer);
        return CFG_OK;
    }
    if (uint32_t uiRet = RDM_GetDynClassInfoStub(uiClassId, &stInfo, pstLocal))
        return Fail(uiRet, "GetDynClass");
    // Room for a full batch. A class with record length 0 gets RDM_EMPTY_REC_LEN, so that no block
    // of size 0 is asked for.
    const uint32_t uiSize = stInfo.usRecLen ? RDM_PUSH_REC_NUM * stInfo.usRecLen : RDM_EMPTY_REC_LEN;
    const Block<uint8_t> pucRecs(NewBlock<uint8_t>(pstLocal, uiSize));
    if (!pucRecs)
        return Fail(RDM_ERR_MALLOC_FAILED, "PushRecs");
    uint32_t uiSelect = 0;
    if (uint32_t uiRet = CMF_TPC_BeginSelect(CFG_DB_NONE, uiDbId, usTblId, nullptr, nullptr, &uiSelect))
        return Fail(uiRet, "BeginSelect");
    uint32_t uiRet;
    for (;;) {
        // Set up anew for each fetch, because usRecNum goes in as the room in the buffer and comes
        // out as the number of records read.
        CMF_DB_RECBUF stBuf{.usRecNum = RDM_PUSH_REC_NUM, .uiBufLen = uiSize, .pucBuf = pucRecs.get()};
        if ((uiRet = CMF_TPC_FetchSelectRec(CFG_DB_NONE, uiSelect, &stBuf)) || !stBuf.usRecNum)
            break;
        Msg pstMsg;
        // Each batch is a message of its own, so a table with more than RDM_PUSH_REC_NUM records
        // arrives in several.
        if ((uiRet = MakeMessage(stInfo, pucRecs.get(), stBuf.usRecNum, RDM_OP_ADD, pstMsg, pstLocal)))
            break;
        // The result is left aside: SendTo has logged and traced a failure, and the next batch
        // follows anyway.
        SendTo(uiConsumer, pstMsg.release(), {RDM_OP_ADD, uiClassId, stInfo.usRecLen, pucRecs.get()}, pstLocal);
    }
    // Every break leads here, so the select is closed after an error too. A return inside the loop
    // would leave it open.
    CMF_TPC_EndSelect(CFG_DB_NONE, uiSelect);
    // PLT_ERR_NOT_FOUND is a normal end of the records.
    return uiRet && uiRet != PLT_ERR_NOT_FOUND ? Fail(uiRet, "PushTable") : CFG_OK;
}

// ---- A generator has gone --------------------------------------------------------------------

uint32_t RDM_DeleteDynDataByGen(uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usNum = 0;
    uint32_t *puiFound = nullptr;
    if (uint32_t uiRet = RDM_FindAllClassByGen(uiGenerator, &usNum, &puiFound, pstLocal))
        return Fail(uiRet, "FindAllClass");
    const Block<uint32_t> puiClassId(puiFound);
    if (!usNum)
        RDM_Printf("No dynamic class belong to the generator 0x%x.", uiGenerator);
    uint32_t uiRet = CFG_OK;
    for (uint16_t n = 0; n < usNum; ++n) {
        RDM_CLASS_INFO stInfo{};
        // A class that does not exist has no records.
        if (RDM_GetDynClassInfoStub(puiFound[n], &stInfo, pstLocal) || stInfo.uiAgeing == RDM_AGEING_NEVER)
            continue;
        // Classes with RDM_AGEING_NEVER were passed over above and keep their records.
        uiRet = stInfo.uiAgeing == RDM_AGEING_NOW ? Withdraw(puiFound[n], uiGenerator, pstLocal)
                                                  : RDM_CreateAgeingTimer(puiFound[n], uiGenerator, pstLocal);
        if (uiRet)
            Fail(uiRet, "WithdrawClass"); // the others go all the same
    }
    // The result is that of the last class that was not passed over; earlier failures are in the
    // log.
    return uiRet;
}

uint32_t RDM_PushBatchDelDynDataByGen(uint32_t uiClassId, uint32_t uiGenerator, uint16_t usNum,
                                      const uint32_t *puiConsumer, CFG_LOCAL_DATA *pstLocal)
{
    RDM_CLASS_INFO stInfo{};
    if (uint32_t uiRet = RDM_GetDynClassInfoStub(uiClassId, &stInfo, pstLocal))
        return Fail(uiRet, "GetDynClass");
    // The field itself is not used; the call only makes sure that the class has a generator field.
    if (!RDM_GetDynGenFieldInfoStub(uiClassId, pstLocal))
        return Fail(RDM_ERR_NULL_PTR, "GetDynGenField");
    // Changes this local copy only. RDM_AddDynDataDistrFields then stops after field 0, and the
    // fields that are not set here stay out of the message.
    stInfo.ucFieldNum = 1; // the generator alone
    const Block<uint8_t> pucRec(NewBlock<uint8_t>(pstLocal, std::max<uint32_t>(stInfo.usRecLen, RDM_EMPTY_REC_LEN)));
    if (!pucRec)
        return Fail(RDM_ERR_MALLOC_FAILED, "BatchDelRec");
    // Written to the start of the record but read back at the uiOffset of the first field, so the
    // generator has to be the first field, at offset 0.
    memcpy(pucRec.get(), &uiGenerator, sizeof(uiGenerator));
    Msg pstMsg;
    if (uint32_t uiRet = MakeMessage(stInfo, pucRec.get(), 1, RDM_OP_BATCH_DELETE, pstMsg, pstLocal)) {
        if (uiRet == RDM_ERR_PARA_INVALID)
            RDM_Printf("0x%x dynamic data 0x%x uiWriteLen is 0.", uiGenerator, uiClassId);
        return uiRet;
    }
    // This one record stands for all records of the generator, however many there are. Failed
    // sends are logged and do not change the result.
    SendToAll(pstMsg.get(), puiConsumer, usNum, {RDM_OP_BATCH_DELETE, uiClassId, stInfo.usRecLen, nullptr}, pstLocal);
    return CFG_OK;
}

uint32_t RDM_DynDataBatchDeleteByGen(uint32_t uiClassId, uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal)
{
    const CMF_DB_CONDS stConds = OfGenerator(uiGenerator);
    uint32_t uiNum = 0;
    const uint32_t uiRet =
        CMF_TPC_DeleteRec(CFG_DB_NONE, pstLocal->stRdm.uiDbId, CMF_GetTabIdByClassId(uiClassId), &stConds, &uiNum);
    RDM_Printf("CMF_DBDeleteRecByGen CompId=0x%x, RecNum = %u.", uiGenerator, uiNum);
    // PLT_ERR_NOT_FOUND would count as a failure here; Withdraw calls this only after its count
    // has found records.
    return uiRet ? Fail(uiRet, "DeleteByGen") : CFG_OK;
}

uint32_t RDM_CreateAgeingTimer(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    return CFG_OK; // no class has records that wait for one
}

// ---- The tree and its message ----------------------------------------------------------------

uint32_t RDM_CreateDynDataDistrTree(CMF_MOTREE **ppstTree, const uint8_t *pucRec, uint16_t usNum,
                                    const RDM_CLASS_INFO *pstInfo, uint32_t uiOperation, CFG_LOCAL_DATA *pstLocal)
{
    // MoTree frees the tree on each early return; *ppstTree is set only when all records are in
    // it.
    MoTree tree(PLT_MOTreeCreate(pstLocal->stHead.pvMem));
    if (!tree)
        return Fail(RDM_ERR_NULL_PTR, "DistrTree");
    // The top of the tree holds the kind, a sequence number and one container, in which every
    // record gets a container of its own.
    if (PLT_MOTreeAddInt(tree.get(), nullptr, PLT_MO_KIND, RDM_TREE_DISTRIBUTION) ||
        PLT_MOTreeAddInt(tree.get(), nullptr, PLT_MO_SEQUENCE, 1))
        return Fail(RDM_ERR_MALLOC_FAILED, "DistrRoot");
    CMF_MONODE *pstRecords = PLT_MOTreeAddContainer(tree.get(), nullptr, PLT_MO_RECORDS);
    if (!pstRecords)
        return Fail(RDM_ERR_MALLOC_FAILED, "DistrRecords");
    // n needs its 32 bits. As a uint16_t it would be multiplied as an int, and 65534 * 65535 is
    // more than an int holds; as uint32_t the product still fits.
    for (uint32_t n = 0; n < usNum; ++n)
        if (uint32_t uiRet = RDM_AddDynDataDistrRecord(tree.get(), pstRecords, pstInfo, pucRec + n * pstInfo->usRecLen,
                                                       uiOperation, pstLocal))
            return uiRet;
    *ppstTree = tree.release();
    return CFG_OK;
}

// Each record names its class and operation itself and keeps its fields in a container below.
uint32_t RDM_AddDynDataDistrRecord(CMF_MOTREE *pstTree, CMF_MONODE *pstRecords, const RDM_CLASS_INFO *pstInfo,
                                   const uint8_t *pucRec, uint32_t uiOperation, CFG_LOCAL_DATA *pstLocal)
{
    CMF_MONODE *pstRecord = PLT_MOTreeAddContainer(pstTree, pstRecords, RDM_NODE_RECORD);
    // The null test has to come first: a null parent is what RDM_CreateDynDataDistrTree passes for
    // nodes at the top, so a failed container must not be handed on as one.
    if (!pstRecord || PLT_MOTreeAddInt(pstTree, pstRecord, RDM_NODE_CLASS, pstInfo->uiClassId) ||
        PLT_MOTreeAddInt(pstTree, pstRecord, RDM_NODE_OPERATION, uiOperation))
        return Fail(RDM_ERR_MALLOC_FAILED, "DistrRecord");
    CMF_MONODE *pstFields = PLT_MOTreeAddContainer(pstTree, pstRecord, RDM_NODE_FIELDS);
    if (!pstFields)
        return Fail(RDM_ERR_MALLOC_FAILED, "DistrFields");
    // Whatever went wrong with a field, the caller gets RDM_ERR_PARA_INVALID; the error itself has
    // been logged by then.
    return RDM_AddDynDataDistrFields(pstTree, pstFields, pstInfo, pucRec, pstLocal)
               ? Fail(RDM_ERR_PARA_INVALID, "DistrField")
               : CFG_OK;
}

uint32_t RDM_AddDynDataDistrFields(CMF_MOTREE *pstTree, CMF_MONODE *pstFields, const RDM_CLASS_INFO *pstInfo,
                                   const uint8_t *pucRec, CFG_LOCAL_DATA *pstLocal)
{
    // A field's node is numbered by its position in pstFields, so changing the order of the fields
    // changes what the consumers receive.
    for (uint8_t ucField = 0; ucField < pstInfo->ucFieldNum; ++ucField) {
        const RDM_FIELD_INFO_STUB &stField = pstInfo->pstFields[ucField];
        const uint8_t *pucField = pucRec + stField.uiOffset;
        RDM_Printf("DistrFieldSubTree class 0x%x, fieldid %u, fieldtype %u.", pstInfo->uiClassId, ucField,
                   stField.usType);
        uint32_t uiRet, uiValue = 0;
        // Both are handed on with the full uiLen of the field; no end of a string is looked for.
        if (stField.usType == RDM_FIELD_STRING || stField.usType == RDM_FIELD_BINARY) {
            uiRet = PLT_MOTreeAddBytes(pstTree, pstFields, ucField, pucField, stField.uiLen);
        } else {
            // Every other type becomes one 32-bit integer. A value that cannot be converted fails
            // the record and with it the whole tree.
            uiRet = RDM_ConvertFieldValue2Integer(stField.usType, pucField, &uiValue, pstLocal);
            if (uiRet == CFG_OK)
                uiRet = PLT_MOTreeAddInt(pstTree, pstFields, ucField, uiValue);
        }
        if (uiRet)
            return Fail(uiRet, "DistrFieldNode");
    }
    return CFG_OK;
}

uint32_t RDM_CreateDynDataDistributeMsg(const CMF_MOTREE *pstTree, uint32_t uiTreeLen, DMS_MSG **ppstMsg,
                                        CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t HEAD = sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK);
    // The limit is compared without a sum, since HEAD + uiTreeLen could wrap: a length of
    // 0xFFFFFFFF would come out as HEAD - 1. A tree that is too long gives null and fails like an
    // allocation.
    Msg pstMsg(uiTreeLen <= PLT_MSG_MAX - HEAD ? RDM_MsgAlloc(pstLocal->ThisPid, HEAD + uiTreeLen) : nullptr);
    if (!pstMsg)
        return Fail(RDM_ERR_MSG_ALLOC_FAILED, "DistributeMsg");
    CFG_CommMsgRecvIIDSet(pstMsg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(pstMsg.get());
    stHead.ucMsgType = CFG_APPCFGI_DISTRIBUTE;
    stHead.usBlockNum = 1;
    // Counts the block's head and the tree, while usLen counts the tree alone. For a tree of 100
    // bytes usLen is 100 and usDataLen is sizeof(CFG_CFGI_BLOCK) + 100.
    stHead.usDataLen = static_cast<uint16_t>(sizeof(CFG_CFGI_BLOCK) + uiTreeLen);
    // The block starts right behind the header, and the tree right behind the block.
    auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(&stHead + 1);
    pstBlock->usType = RDM_BLOCK_TREE;
    pstBlock->usLen = static_cast<uint16_t>(uiTreeLen);
    const uint32_t uiWritten = CMF_MOTree_WriteEx(pstTree, nullptr, pstBlock + 1, uiTreeLen);
    // Nothing written, or more than the length already entered in the heads, is a failure; the
    // message is then freed and *ppstMsg stays as it was.
    if (!uiWritten || uiWritten > uiTreeLen)
        return Fail(RDM_ERR_TREE_WRITE_FAILED, "WriteTree");
    *ppstMsg = pstMsg.release();
    return CFG_OK;
}
