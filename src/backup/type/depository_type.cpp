/*
 * Carries the state of a session's candidate configuration to the standby, from its start through
 * atoms, index records, model changes and results to its end, along with virtual systems and
 * synchronisation objects. The work is done in pairs: an extract function fills one buffer and
 * says through *pucIsEnd whether more follows, and its restore function applies that payload.
 * Extracts that take several chunks keep their place in the block behind pvData, where zero means
 * the start, so the same block must come back until the end is flagged. Both halves of a pair must
 * agree on the layout of the payload.
 */
#include "backup/type/depository_type.h"

#include <algorithm>

#include "backup/event/commit_event.h"
#include "backup/payload.h"
#include "debug/system_box.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/candidates.h"
#include "platform/database/running.h"
#include "platform/helpers/display.h"
#include "platform/log/box.h"
#include "platform/model/index.h"
#include "platform/model/master_atom.h"
#include "platform/model/result_table.h"
#include "session/session.h"

namespace
{

// The results are selected by this field alone, compared with the session's number.
constexpr uint8_t FIELD_RESULT_SESSION = 13;
constexpr uint32_t SESSION_HEAD = sizeof(uint16_t);

// Classes whose records may differ between the two versions of an upgrade.
constexpr uint32_t CLASSES_OF_ONE_VERSION[] = {0x8130172, 0x81305DC, 0x81305E1, 0x819069C, 0x825018A, 0x8680330,
                                               0x8680539, 0x95B032E, 0x97206D3, 0x97206D4, 0xD040752};
// For this class a failed write is passed over during an upgrade only if the operation was
// CFG_ATOM_SET. Classes in the list above are passed over whatever the operation.
constexpr uint32_t CLASS_SET_ONLY = 0x81305D9;

#pragma pack(push, 1)
// What an atom's data begin with.
struct ATOM_DATA_HEAD {
    uint16_t usOp;
    uint16_t usLen; // of what follows
    uint32_t uiClassId;
};
#pragma pack(pop)
// usLen does not count the operation and itself, so these 4 bytes are added to get an atom's full
// size. The class that follows is already part of usLen.
constexpr uint32_t ATOM_DATA_PREFIX = offsetof(ATOM_DATA_HEAD, uiClassId);

// Valid only for backup types whose handle is a CFG_BAK_DEP_CURSOR. DestroyDep and the
// synchronisation objects pass something else in pvData and must not come through here.
CFG_BAK_DEP_CURSOR &CursorOf(void *pvData)
{
    return *static_cast<CFG_BAK_DEP_CURSOR *>(pvData);
}

// An empty payload that is also the last one. The restore functions that can receive it take a
// length of zero as success.
uint32_t PutNothing(uint16_t *pusLen, uint8_t *pucIsEnd)
{
    *pusLen = 0;
    *pucIsEnd = 1;
    return CFG_OK;
}

// ---- Results

struct ResultTable {
    uint32_t uiDbId;
    uint16_t usTblId;
};

// The table belongs to the virtual system of the session, so the session must exist on this side.
// The caller chooses the lookup function, because extract and restore use different ones.
uint32_t FindResults(uint16_t usSessionId, decltype(MIM_LIB_GetRsltseqTblId) *pfnTable, ResultTable &stTable,
                     CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&stTable.uiDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "RestGetSsnID");
    return Report(pfnTable(pstSession->uiVrId, stTable.uiDbId, &stTable.usTblId, pstLocal), "GetRsltSeq");
}

// Only the first record of a payload may clear the session's table and try again. Clearing at a
// later record would also remove those just inserted from the same payload.
uint32_t InsertResult(const ResultTable &stTable, const MIM_RSLT_REC &stRec, bool bFirst, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_InsertOneRecord(stTable.uiDbId, stTable.usTblId, sizeof(stRec), &stRec);
    if (!uiRet || !bFirst)
        return uiRet;
    // What an earlier commit has left behind is in the way.
    CMF_ClearCfgRsltSeqTab(stRec.usSsnId, pstLocal);
    return CFG_InsertOneRecord(stTable.uiDbId, stTable.usTblId, sizeof(stRec), &stRec);
}

// Writes the failed record to the diagnosis and to the box before the error goes up. uiNo counts
// from 0 within the payload, not within the whole table.
uint32_t ReportResult(uint32_t uiRet, uint32_t uiNo, const CFG_BAK_DEP_HEAD &stHead, const MIM_RSLT_REC &stRec,
                      CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "Backup mim result wrong. Loop=%u, num=%u, ssn id=%u, sno=0x%x, cid=0x%x, op=%u, vrid=%u", uiNo,
             stHead.usNum, stHead.usSessionId, stRec.uiSno, stRec.uiCid, stRec.usOp, stRec.uiVrId);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
                          "Backup mim result failed.loop=%u, num=%u, ssn id=%u, sno=0x%x, cid=0x%x, op=%u, vrid=%u",
                          uiNo, stHead.usNum, stHead.usSessionId, stRec.uiSno, stRec.uiCid, stRec.usOp, stRec.uiVrId);
    return Fail(uiRet, "InsertRslt");
}

// ---- Atoms

uint32_t AtomDataLen(const uint8_t *pucData)
{
    // With usLen 10 the atom takes 14 bytes. The length is copied out byte by byte because atoms
    // lie in a payload at any alignment. The caller must make sure that the head is readable.
    uint16_t usLen = 0;
    memcpy(&usLen, pucData + offsetof(ATOM_DATA_HEAD, usLen), sizeof(usLen));
    return ATOM_DATA_PREFIX + usLen;
}

// The candidate's two database numbers come from the session, the master's from CFG_GetMasterDBID.
// All three are needed for writing an atom, and they stay the same for a whole payload.
struct SessionDbs {
    uint32_t uiCdbId, uiDbId, uiMasterDbId;
};

// Writes one atom into the standby's candidate and keeps it in the session's list.
uint32_t RestoreAtom(uint16_t usSessionId, const SessionDbs &stDbs, const CFG_BAK_ATOM_HEAD &stHead,
                     const uint8_t *pucData, CFG_LOCAL_DATA *pstLocal)
{
    // Until the session's list has taken the atom, this function owns both the control block and
    // the written data, so each early return frees them.
    Block<DEP_ATOM_CB> pstAtom(NewBlock<DEP_ATOM_CB>(pstLocal));
    if (!pstAtom)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstAtomRec");
    // The identifiers are copied as one run of bytes into the start of the control block. This
    // holds the two structures to the same distance before uiVrId, and a field added to one of
    // them stops the build here.
    static_assert(offsetof(DEP_ATOM_CB, uiVrId) == offsetof(CFG_BAK_ATOM_HEAD, uiVrId));
    memcpy(pstAtom.get(), stHead.auiId, sizeof(stHead.auiId));
    pstAtom->uiVrId = stHead.uiVrId;

    uint8_t *pucWritten = nullptr;
    uint32_t uiRet = CMF_WriteSlaveCDBByAtom(usSessionId, stDbs.uiCdbId, stDbs.uiDbId, stDbs.uiMasterDbId, pucData,
                                             &pucWritten, pstLocal);
    Block<uint8_t> pucOwned(pucWritten);
    if (uiRet) {
        // An atom whose failure is tolerated is not entered in the session's list, yet counts as
        // success, so the atoms after it are still restored.
        if (CFG_IsWriteSlaveErrCanIgnore(pucData, uiRet, pstLocal))
            return CFG_OK;
        CFG_DEBUG("CMF_WriteSlaveCDBByAtom failed, ret = 0x%x \r\n", uiRet);
        return Fail(uiRet, "WriteSCDB");
    }
    pstAtom->pData = pucWritten;
    if ((uiRet = DEP_AtomDepInsertAtomCB(usSessionId, pstAtom.get(), pstLocal)))
        return Fail(uiRet, "InsertAtomRec");
    // The list has the atom now and the atom points to its data. Ownership of both is given up
    // together, or they would be freed while still in use.
    pstAtom.release();
    pucOwned.release();
    return CFG_OK;
}

uint32_t RestoreAtoms(const CFG_BAK_DEP_HEAD &stHead, PayloadReader &reader, const SessionDbs &stDbs,
                      CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiNo = 0; uiNo < stHead.usNum; ++uiNo) {
        CFG_BAK_ATOM_HEAD stAtom;
        // The whole data head must be there before AtomDataLen may read the length from it.
        if (!reader.Take(stAtom) || reader.Left() < sizeof(ATOM_DATA_HEAD))
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "AtomRec");
        // The length comes from the payload itself. TakeBytes checks it against what is left, and
        // a null result means that the atom is cut off.
        const uint8_t *pucData = reader.TakeBytes(AtomDataLen(reader.Next()));
        if (!pucData)
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "AtomRec");
        if (uint32_t uiRet = RestoreAtom(stHead.usSessionId, stDbs, stAtom, pucData, pstLocal)) {
            CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]", CFG_BAKEVT_CREATE_DEP, 7, uiNo);
            return uiRet;
        }
    }
    return CFG_OK;
}

// ---- Index records

uint32_t RestoreIndex(decltype(CMF_BakRestoreIndexBookTbl) *pfnRestore, uint32_t uiRecLen, uint32_t uiLen, void *pvData,
                      CFG_LOCAL_DATA *pstLocal)
{
    // Nothing to send on the other side arrives as an empty payload and is no error.
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    CFG_BAK_DEP_HEAD stHead{};
    // The count in the head must be covered by the bytes behind it, since pfnRestore gets only the
    // number of records and no length.
    if (!reader.Take(stHead) || reader.Left() < stHead.usNum * uiRecLen)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "IndexRec");
    return stHead.usNum ? pfnRestore(stHead.usSessionId, stHead.usNum, reader.Next(), pstLocal) : CFG_OK;
}

// ---- Changes of the model

uint32_t ExtractMasterAtoms(MIM_MASTER_ATOM *pstAtoms, const char *szWhose, void *pvData, uint16_t *pusLen, void *pvOut,
                            uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    // The session's number takes 2 bytes, so a buffer of 2 or less has no room for data, and the
    // subtraction below would give zero or wrap round. A buffer of 100 leaves a limit of 98.
    if (*pusLen <= SESSION_HEAD) {
        CFG_DEBUG("[Error] %s : *pusBufLen %d <= sizeof(USHORT)\r\n", szWhose, *pusLen);
        CMF_Diag(pstLocal->ThisCid, PLT_ERR_FULL,
                 pstAtoms == MIM_GetGlobalMasterAtom() ? "global extract buffer %d not enough"
                                                       : "buffer length %d not enough",
                 *pusLen);
        return PLT_ERR_FULL;
    }
    uint32_t uiLimit = *pusLen - SESSION_HEAD, uiDataLen = 0;
    void *pvAtoms = nullptr;
    // The extraction works on a copy of the position. The cursor moves on only after the chunk is
    // complete, so a failed call leaves it where it was.
    uint64_t ullNext = stCursor.ullNext;
    uint32_t uiRet = MIM_MasterAtom_Extract(pstAtoms, &ullNext, uiLimit, &pvAtoms, &uiDataLen, pstLocal);
    // The extracted block is freed here on all paths, including a failure that still handed one
    // out.
    Block<void> pvOwned(pvAtoms);
    if (uiRet)
        return Fail(uiRet, "MasterAtom");
    if (!uiDataLen || !pvAtoms) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "extract data length = 0");
        return PutNothing(pusLen, pucIsEnd);
    }
    ChunkWriter chunk(pvOut, *pusLen);
    // The number leads the payload so that the standby can find its own session. The global atoms
    // carry it too, though their restore skips it.
    chunk.Add(stCursor.usSessionId);
    if (!chunk.Add(pvAtoms, uiDataLen)) {
        CFG_DEBUG("%s : uiDataLen %d > uiLimitLength %d\r\n", szWhose, uiDataLen, uiLimit);
        CMF_Diag(pstLocal->ThisCid, PLT_ERR_FULL, "buffer not enough, limitlength = %d, datalength = %d", uiLimit,
                 uiDataLen);
        return Fail(PLT_ERR_FULL, "uiLimitLength");
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s, datalength = %d", szWhose, uiDataLen);
    // A next position of 0 means that all is sent, and it also puts the cursor back to the start.
    stCursor.ullNext = ullNext;
    *pucIsEnd = ullNext == 0;
    *pusLen = chunk.Length();
    return CFG_OK;
}

// True only on a board that was the old standby while an upgrade is running. The global atoms of
// the master are then not taken over.
bool IsFirstIssuSwitch(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->ucOldStandby && IsInUpgrade(pstLocal);
}

// ---- Virtual systems that a session creates and deletes

// The node to go on with. The list may have changed since the last chunk.
DEP_OPER_VR *FindNode(const CFG_SESSION_CB &stSession, const DEP_OPER_VR *pstWanted)
{
    // The remembered address is only compared with the nodes that are in the list now and never
    // followed, since the node may have been freed between two chunks.
    DEP_OPER_VR *pstNode = stSession.pstOperVr;
    while (pstNode && pstNode != pstWanted)
        pstNode = pstNode->pstNext;
    return pstNode;
}

// Copies up to CFG_BAK_OPER_VR_NUM nodes into a new block, which the caller must free. *ppstNext
// is read only when going on and is set to the first node not copied, or null when the list is
// done.
uint32_t ExtractOperVr(uint16_t usSessionId, bool bFromStart, uint8_t **ppucOut, uint16_t *pusLen,
                       DEP_OPER_VR **ppstNext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession) {
        CMF_OutFmtStr(2, "DEPLIB", "File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, CFG_ERR_SESSION_IS_NOT_EXIST);
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "OperVr");
    }
    Block<CFG_BAK_OPER_VR> astRec(NewBlock<CFG_BAK_OPER_VR>(pstLocal, CFG_BAK_OPER_VR_NUM));
    if (!astRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "OperVr");
    DEP_OPER_VR *pstNode = bFromStart ? pstSession->pstOperVr : FindNode(*pstSession, *ppstNext);
    uint32_t uiNum = 0;
    for (; pstNode && uiNum < CFG_BAK_OPER_VR_NUM; pstNode = pstNode->pstNext) {
        CFG_BAK_OPER_VR &stRec = astRec.get()[uiNum++];
        stRec.uiVsId = pstNode->uiVsId;
        memcpy(stRec.aucData, pstNode->aucData, sizeof(stRec.aucData));
        stRec.usFlag = pstNode->usFlag;
    }
    *ppstNext = pstNode;
    *pusLen = static_cast<uint16_t>(uiNum * sizeof(CFG_BAK_OPER_VR));
    *ppucOut = reinterpret_cast<uint8_t *>(astRec.release());
    return CFG_OK;
}

// ---- Objects of a synchronisation

void DeleteObject(DLL_LIST &stList, CFG_SYC_OBJ_NODE &stNode)
{
    // The node must leave the list before it is freed, because its link lies inside it.
    PLT_ListRemove(&stList, &stNode.stNode);
    FreeBlock(stNode.pucData);
    FreeBlock(&stNode);
}

// The object behind the last one sent. When that is gone, so are all before it.
CFG_SYC_OBJ_NODE *NextObject(const DLL_LIST &stList, uint64_t ullLast)
{
    // The address serves only as a mark and is not followed. With 0 nothing matches, so the first
    // call also gets the head of the list.
    for (CFG_SYC_OBJ_NODE &stNode : ListOf<CFG_SYC_OBJ_NODE>(stList))
        if (reinterpret_cast<uintptr_t>(&stNode) == ullLast)
            return reinterpret_cast<CFG_SYC_OBJ_NODE *>(PLT_ListNext(&stList, &stNode.stNode));
    return ListHead<CFG_SYC_OBJ_NODE>(stList);
}

// The data are copied because they lie in the payload, which does not belong to the list. An
// object of length 0 is kept with a null pointer.
uint32_t AddObject(DLL_LIST &stList, const CFG_BAK_SYC_OBJ &stObj, const uint8_t *pucData, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_SYC_OBJ_NODE> pstNode(NewBlock<CFG_SYC_OBJ_NODE>(pstLocal));
    Block<uint8_t> pucCopy(stObj.usLen ? NewBlock<uint8_t>(pstLocal, stObj.usLen) : nullptr);
    // Both blocks must exist before either is handed over, so a failure leaves the list unchanged
    // and frees what was allocated.
    if (!pstNode || (stObj.usLen && !pucCopy))
        return Fail(CFG_ERR_MALLOC_FAILED, "SycObj");
    if (stObj.usLen)
        memcpy(pucCopy.get(), pucData, stObj.usLen);
    pstNode->uiObjId = stObj.uiObjId;
    pstNode->usLen = stObj.usLen;
    pstNode->pucData = pucCopy.release();
    PLT_ListAddTail(&stList, &pstNode.release()->stNode);
    return CFG_OK;
}

} // namespace

// ---- A candidate begins on the standby

uint32_t CFG_Baktype_CreateDepDBExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *pstLocal)
{
    // The whole message is this one record, so one call finishes it.
    CFG_BAK_DEP_START stStart{CursorOf(pvData).usSessionId, 0};
    uint32_t uiSaveCkp = 0;
    if (uint32_t uiRet = CFG_IsSaveCheckPoint(stStart.usSessionId, &uiSaveCkp, pstLocal))
        return Fail(uiRet, "IsSaveCheckPoint");
    stStart.uiSaveCkp = uiSaveCkp;
    return PutRecord(stStart, pusLen, pvOut, pucIsEnd);
}

uint32_t CFG_Baktype_CreateDepDBRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_START stStart;
    if (!GetRecord(stStart, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "DepStart");
    return CFG_RestoreSession(pstLocal, &stStart);
}

// ---- Results of the commit

uint32_t CFG_Baktype_CreateRsltExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    CFG_BAK_DEP_HEAD stHead{stCursor.usSessionId, 0};
    // With less room than the head and one record no progress would be possible, so this is an
    // error and not an empty chunk.
    if (*pusLen < sizeof(stHead) + sizeof(MIM_RSLT_REC))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "RsltRec");
    ResultTable stTable{};
    if (uint32_t uiRet = FindResults(stHead.usSessionId, MIM_LIB_RealGetRsltseqTblId, stTable, pstLocal))
        return uiRet;

    CMF_DB_CONDS stConds{};
    stConds.usNum = 1;
    stConds.astCond[0].ucFieldId = FIELD_RESULT_SESSION;
    memcpy(stConds.astCond[0].aucValue, &stHead.usSessionId, sizeof(stHead.usSessionId));
    // The database writes its records straight into the output behind the head. The head itself is
    // filled in last, when their number is known.
    auto *pucRec = static_cast<uint8_t *>(pvOut) + sizeof(stHead);
    // Only whole records count: room for three and a half gives 3.
    auto usMax = static_cast<uint16_t>((*pusLen - sizeof(stHead)) / sizeof(MIM_RSLT_REC));
    CMF_DB_RECBUF stBuf{0, usMax, usMax * static_cast<uint32_t>(sizeof(MIM_RSLT_REC)), 0, pucRec};
    // Between the chunks the cursor holds the database's selection as a number. Null opens a new
    // one, and null afterwards means that the selection is finished.
    auto *puiSelect = reinterpret_cast<uint32_t *>(stCursor.ullNext);
    uint32_t uiRet = CMF_DbDataExtractNext(CFG_DB_NONE, stTable.uiDbId, stTable.usTblId, &stConds, &stBuf, &puiSelect);
    // Stored before the result is checked, so the cursor holds what the database left even after a
    // failure.
    stCursor.ullNext = reinterpret_cast<uintptr_t>(puiSelect);
    if (uiRet)
        return Fail(uiRet, "ExtractRslt");
    if (!stBuf.usRecNum)
        return PutNothing(pusLen, pucIsEnd);
    stHead.usNum = stBuf.usRecNum;
    memcpy(pvOut, &stHead, sizeof(stHead));
    *pusLen = static_cast<uint16_t>(sizeof(stHead) + stHead.usNum * sizeof(MIM_RSLT_REC));
    *pucIsEnd = !puiSelect;
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateRsltRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    CFG_BAK_DEP_HEAD stHead{};
    // The records must all be present before the first is inserted, so a payload that is too short
    // changes nothing.
    if (!reader.Take(stHead) || reader.Left() < stHead.usNum * sizeof(MIM_RSLT_REC))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "RsltRec");
    if (!stHead.usNum)
        return CFG_OK;
    ResultTable stTable{};
    if (uint32_t uiRet = FindResults(stHead.usSessionId, MIM_LIB_GetRsltseqTblId, stTable, pstLocal))
        return uiRet;
    // This sees the records before the reader moves over them, as Next does not consume anything.
    MIB_LIB_DBG_InsertMimRsltRec(reader.Next(), stHead.usNum, pstLocal);
    MIM_RSLT_REC stRec;
    for (uint32_t uiNo = 0; uiNo < stHead.usNum && reader.Take(stRec); ++uiNo)
        if (uint32_t uiRet = InsertResult(stTable, stRec, uiNo == 0, pstLocal))
            return ReportResult(uiRet, uiNo, stHead, stRec, pstLocal);
    return CFG_OK;
}

// ---- Atoms

uint32_t CFG_Baktype_CreateAtomExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    DEP_ATOM_DEP stDep{};
    if (DEP_SessionGetAtomDep(stCursor.usSessionId, &stDep))
        return Fail(CFG_ERR_NULL_DEPOSITORY, "GetAtomDep");
    // Without atoms the payload is empty. If there are atoms but all are skipped below, a head
    // with the count 0 is sent, which the restore also accepts.
    if (!stDep.uiAtomNum)
        return PutNothing(pusLen, pucIsEnd);

    uint32_t uiCdbId = CFG_DB_NONE, uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = DEP_SessionGetDBID(stCursor.usSessionId, &uiCdbId, &uiDbId))
        return Fail(uiRet, "GetDBID");
    CFG_BAK_DEP_HEAD stHead{stCursor.usSessionId, 0};
    ChunkWriter chunk(pvOut, *pusLen);
    // Holds the place at the front. The count is still 0 and is put right by SetHead once the
    // atoms are in.
    chunk.Add(stHead);
    // For atoms the cursor is an index into the session's array, not an address.
    auto uiNext = static_cast<uint32_t>(stCursor.ullNext);
    for (; uiNext < stDep.uiAtomNum; ++uiNext) {
        const DEP_ATOM_CB *pstAtom = stDep.ppstAtom[uiNext];
        // Of what was changed back the standby hears nothing: somebody else may have changed that record since then.
        if (!pstAtom || !pstAtom->pData || !CMF_IsChangedInCDB(uiCdbId, uiDbId, pstAtom->pData))
            continue;
        uint32_t uiDataLen = AtomDataLen(pstAtom->pData);
        // Head and data are tested together so that an atom is never split. One that does not fit
        // is the first of the next chunk.
        if (!chunk.Fits(sizeof(CFG_BAK_ATOM_HEAD) + uiDataLen))
            break;
        CFG_BAK_ATOM_HEAD stAtom{};
        memcpy(stAtom.auiId, pstAtom, sizeof(stAtom.auiId));
        stAtom.uiVrId = pstAtom->uiVrId;
        chunk.Add(stAtom);
        chunk.Add(pstAtom->pData, uiDataLen);
        ++stHead.usNum;
    }
    // The end depends on the index and not on the count, since skipped atoms move the index
    // without being sent. If atom 40 of 100 does not fit, the cursor becomes 40. At 100 it goes
    // back to 0.
    bool bEnd = uiNext >= stDep.uiAtomNum;
    if (!bEnd && !stHead.usNum)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "AtomRec"); // it would never fit
    CFG_DEBUG("Extract atom data, Iter=%u, AllRecNum=%u, RecNum=%u\r\n", uiNext, stDep.uiAtomNum, stHead.usNum);
    chunk.SetHead(stHead);
    stCursor.ullNext = bEnd ? 0 : uiNext;
    *pucIsEnd = bEnd;
    *pusLen = chunk.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateAtomRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    CFG_BAK_DEP_HEAD stHead{};
    if (!reader.Take(stHead))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "AtomRec");
    if (!stHead.usNum)
        return CFG_OK;
    // The database numbers are those of this board. The session must already have been created
    // here, as the payload names only its number.
    SessionDbs stDbs{};
    if (uint32_t uiRet = DEP_SessionGetDBID(stHead.usSessionId, &stDbs.uiCdbId, &stDbs.uiDbId))
        return Fail(uiRet, "GetDBID");
    if (uint32_t uiRet = CFG_GetMasterDBID(&stDbs.uiMasterDbId, pstLocal))
        return Fail(uiRet, "GetMaster");
    uint32_t uiRet = RestoreAtoms(stHead, reader, stDbs, pstLocal);
    if (uiRet)
        DEP_SessionClearAtomDep(stHead.usSessionId); // a part of a change is worse than none
    return uiRet;
}

// Decides whether an atom that could not be written may be left out. Success and duplicates always
// pass, so repeating a backup does no harm. Other errors pass only during an upgrade, and only for
// classes whose records may differ between the two versions.
bool CFG_IsWriteSlaveErrCanIgnore(const void *pvAtom, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiResult || MIM_LIB_IsDuplicateRecord(uiResult))
        return true;
    if (!IsUpgradeState(DEP_GetIssuState()))
        return false;
    ATOM_DATA_HEAD stData;
    // Copied because the atom may lie unaligned in a payload. The caller must have made sure that
    // the full head is there.
    memcpy(&stData, pvAtom, sizeof(stData));
    if (std::ranges::find(CLASSES_OF_ONE_VERSION, stData.uiClassId) == std::end(CLASSES_OF_ONE_VERSION) &&
        !(stData.uiClassId == CLASS_SET_ONLY && stData.usOp == CFG_ATOM_SET))
        return false;
    CMF_Diag(pstLocal->ThisCid, uiResult, "ignore err for class 0x%x", stData.uiClassId);
    return true;
}

// ---- Numbers of objects

uint32_t CFG_Baktype_CreateIndexBookExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    uint64_t ullNext = stCursor.ullNext;
    uint32_t uiRet = CMF_CreateIndexBookExtractNext(stCursor.usSessionId, pusLen, pvOut, &ullNext, pucIsEnd, pstLocal);
    // The position is written back whatever the result was. The end flag and the length are set by
    // the called function alone.
    stCursor.ullNext = ullNext;
    return uiRet;
}

uint32_t CFG_Baktype_CreateIndexMngExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    uint64_t ullNext = stCursor.ullNext;
    uint32_t uiRet = CMF_CreateIndexMngExtractNext(stCursor.usSessionId, pusLen, pvOut, &ullNext, pucIsEnd, pstLocal);
    stCursor.ullNext = ullNext;
    return uiRet;
}

// Both index restores share one path and differ only in the table's function and the record size,
// which must belong together because the size check relies on it.
uint32_t CFG_Baktype_CreateIndexBookRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return RestoreIndex(CMF_BakRestoreIndexBookTbl, sizeof(MIM_IDXBOOK_REC), uiLen, pvData, pstLocal);
}

uint32_t CFG_Baktype_CreateIndexMngRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return RestoreIndex(CMF_BakRestoreIndexMngTbl, sizeof(MIM_IDXMNG_REC), uiLen, pvData, pstLocal);
}

// ---- Changes of the model

uint32_t CFG_Baktype_UpdateMasterAtomExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    // The changes belong to one session here. The global ones below take the same path with
    // another source.
    auto *pstAtoms = static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(CursorOf(pvData).usSessionId));
    return ExtractMasterAtoms(pstAtoms, __func__, pvData, pusLen, pvOut, pucIsEnd, pstLocal);
}

uint32_t CFG_Baktype_UpdateMasterAtomRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    uint16_t usSessionId = 0;
    if (!reader.Take(usSessionId))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    // The session is found by the number in the payload, and the rest goes on as one block with
    // its length.
    auto *pstAtoms = static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId));
    return MIM_MasterAtom_Restore(pstAtoms, reader.Next(), reader.Left(), pstLocal);
}

uint32_t CFG_Baktype_GlobalMasterAtomExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    MIM_MASTER_ATOM *pstAtoms = MIM_GetGlobalMasterAtom();
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Master: global master atom, counts = %u", pstAtoms->uiCount);
    return ExtractMasterAtoms(pstAtoms, __func__, pvData, pusLen, pvOut, pucIsEnd, pstLocal);
}

uint32_t CFG_Baktype_GlobalMasterAtomRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    // Tested before the payload is looked at, so once the mark is set even a malformed one is
    // accepted and dropped.
    if (pstLocal->stBackup.ucGlobalAtomDone) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[GlobalMasterAtomRestore]No Need RestoreGlobalAtom.");
        return CFG_OK;
    }
    if (IsFirstIssuSwitch(pstLocal)) {
        CFG_DEBUG("[CFG_Baktype_GlobalMasterAtomRestore] SU_UPGRADING_SWITCHING no need backup GlobalMasterAtom\r\n");
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "slave no need backup global master atom at first issu switching.");
        return CFG_OK;
    }
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    // The session's number is stepped over without being used, since these atoms belong to no
    // session.
    if (!reader.TakeBytes(SESSION_HEAD))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    MIM_MASTER_ATOM *pstAtoms = MIM_GetGlobalMasterAtom();
    uint32_t uiRet = MIM_MasterAtom_Restore(pstAtoms, reader.Next(), reader.Left(), pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Backup: global master atom, counts = %u", pstAtoms->uiCount);
    return uiRet;
}

// ---- The end of the commit

uint32_t CFG_Baktype_DestroyDepExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *)
{
    // pvData is the finished record here and not a cursor. It is sent as it stands in one chunk.
    return PutBlock(pvData, sizeof(CFG_DESTROY_DEP_BAK), pusLen, pvOut, pucIsEnd, "DestroyDep");
}

uint32_t CFG_Baktype_DestroyDepRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DESTROY_DEP_BAK stEnd;
    if (!GetRecord(stEnd, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "DestroyDep");
    return CFG_BakRestoreDelDep(pstLocal, &stEnd);
}

// ---- Virtual systems

uint32_t CFG_BakExtractOperateVRList(uint16_t usSessionId, uint8_t **ppucOut, uint16_t *pusLen, DEP_OPER_VR **ppstNext,
                                     CFG_LOCAL_DATA *pstLocal)
{
    // Starts at the head of the list, so the value in *ppstNext need not be set beforehand.
    return ExtractOperVr(usSessionId, true, ppucOut, pusLen, ppstNext, pstLocal);
}

// Goes on at the node in *ppstNext, which must come from the call before.
uint32_t CFG_BakExtractOperateVRListContinue(uint16_t usSessionId, uint8_t **ppucOut, uint16_t *pusLen,
                                             DEP_OPER_VR **ppstNext, CFG_LOCAL_DATA *pstLocal)
{
    return ExtractOperVr(usSessionId, false, ppucOut, pusLen, ppstNext, pstLocal);
}

uint32_t CFG_Baktype_RestoreOpVRListExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DEP_CURSOR &stCursor = CursorOf(pvData);
    auto *pstNext = reinterpret_cast<DEP_OPER_VR *>(stCursor.ullNext);
    // A null position stands for the start. It is also what the last chunk leaves behind, so a
    // finished cursor can be used again.
    auto *pfnExtract = pstNext ? CFG_BakExtractOperateVRListContinue : CFG_BakExtractOperateVRList;
    uint8_t *pucRec = nullptr;
    uint16_t usLen = 0;
    if (uint32_t uiRet = pfnExtract(stCursor.usSessionId, &pucRec, &usLen, &pstNext, pstLocal))
        return uiRet;
    // The block with the records was allocated by the extraction and is freed here after it has
    // been copied into the chunk.
    Block<uint8_t> pucOwned(pucRec);
    ChunkWriter chunk(pvOut, *pusLen);
    // The number of records is bounded by nodes and not by *pusLen, so a buffer too small for them
    // fails as a whole. The cursor then stays unchanged.
    if (!chunk.Add(stCursor.usSessionId) || !chunk.Add(pucRec, usLen)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_BAK_DATA_LENGTH,
                 "Backup data len %u >24k, maybe create/delete too many VS.", usLen);
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "BakMstAtm Long");
    }
    stCursor.ullNext = reinterpret_cast<uintptr_t>(pstNext);
    *pucIsEnd = !pstNext;
    *pusLen = chunk.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_RestoreOpVRListRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    PayloadReader reader(pvData, uiLen);
    uint16_t usSessionId = 0;
    // A payload with only the session's number is what an empty list yields, and it counts as
    // success.
    if (!reader.Take(usSessionId) || !reader.Left())
        return CFG_OK;
    return CFG_BakRestoreOperateVRList(usSessionId, reinterpret_cast<const CFG_BAK_OPER_VR *>(reader.Next()),
                                       reader.Left(), pstLocal);
}

uint32_t CFG_BakRestoreOperateVRList(uint16_t usSessionId, const CFG_BAK_OPER_VR *pstRec, uint32_t uiLen,
                                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = pstLocal->uiLrID, uiRdbId = CFG_DB_NONE;
    // The running database is the same for all records, so it is looked up once before any node is
    // created.
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    PayloadReader reader(pstRec, uiLen);
    // The records have no count in front. The loop takes whole records until less than one is
    // left.
    for (CFG_BAK_OPER_VR stRec; reader.Take(stRec);) {
        if (uint32_t uiRet = DEP_CreateOperateVrNode(usSessionId, stRec.uiVsId, stRec.aucData, stRec.usFlag))
            return Fail(uiRet, "VrNode");
        // Only nodes with the flag 0 get their index initialised. The node itself is created in
        // both cases.
        if (stRec.usFlag)
            continue;
        if (uint32_t uiRet = CMF_InitVRIndex(usSessionId, stRec.uiVsId, uiLrID, uiRdbId, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "Init VR %u index in backup trans not ok", stRec.uiVsId);
            return Fail(uiRet, "VRIndex");
        }
    }
    return CFG_OK;
}

// ---- Objects of a synchronisation

uint32_t CFG_Baktype_DeleteSycObjExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                             CFG_LOCAL_DATA *)
{
    // The handle is the number itself, carried in the pointer's value, so it must not be followed.
    // Only the lower 32 bits are sent.
    return PutRecord(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvData)), pusLen, pvOut, pucIsEnd);
}

uint32_t CFG_Baktype_DeleteSycObjRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLastId = 0;
    if (!GetRecord(uiLastId, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "SycObj");
    CFG_SYC_OBJ_CB *pstSyc = pstLocal->stBackup.pstSycObj;
    // Deletes from the front up to and including the named object. A list of 3, 5, 8 with 5 keeps
    // 8. If the number is not in the list, the list ends up empty. Without a control block there
    // is nothing to do.
    while (CFG_SYC_OBJ_NODE *pstNode = pstSyc ? ListHead<CFG_SYC_OBJ_NODE>(pstSyc->stObjList) : nullptr) {
        // Compared before the deletion, since the node is freed by the next step.
        bool bLast = pstNode->uiObjId == uiLastId;
        DeleteObject(pstSyc->stObjList, *pstNode);
        if (bLast)
            break;
    }
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateSycIdExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *pstLocal)
{
    // The payload has the same form, a single 32-bit number, but the restore reads it as a count
    // and not as the last object.
    return CFG_Baktype_DeleteSycObjExtractNext(pvData, pusLen, pvOut, pucIsEnd, pstLocal);
}

uint32_t CFG_Baktype_CreateSycIdRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCount = 0;
    if (!GetRecord(uiCount, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "SycObj");
    CFG_SYC_OBJ_CB *pstSyc = pstLocal->stBackup.pstSycObj;
    if (!pstSyc)
        return CFG_OK;
    // A new count begins a new set of objects, so those still in the list are thrown away before
    // new ones arrive.
    pstSyc->uiObjCount = uiCount;
    for (CFG_SYC_OBJ_NODE &stNode : ListOf<CFG_SYC_OBJ_NODE>(pstSyc->stObjList))
        DeleteObject(pstSyc->stObjList, stNode);
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateSycObjExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                             CFG_LOCAL_DATA *pstLocal)
{
    uint64_t ullLast = 0;
    // Here pvData points to 8 bytes with the address of the last object sent, or 0 at the start.
    memcpy(&ullLast, pvData, sizeof(ullLast));
    uint16_t usNum = 0;
    ChunkWriter chunk(pvOut, *pusLen);
    // Reserves the place of the count, which is still 0 and is replaced by SetHead after the loop.
    chunk.Add(usNum);

    const CFG_SYC_OBJ_CB *pstSyc = pstLocal->stBackup.pstSycObj;
    CFG_SYC_OBJ_NODE *pstNode = pstSyc ? NextObject(pstSyc->stObjList, ullLast) : nullptr;
    while (pstNode && chunk.Fits(sizeof(CFG_BAK_SYC_OBJ) + pstNode->usLen)) {
        chunk.Add(CFG_BAK_SYC_OBJ{pstNode->uiObjId, pstNode->usLen});
        chunk.Add(pstNode->pucData, pstNode->usLen);
        ++usNum;
        // Remembers the object just sent, not the next one. Restoring a deletion removes objects
        // from the front, so if this one is gone the list's head is the right place to go on.
        ullLast = reinterpret_cast<uintptr_t>(pstNode);
        pstNode = reinterpret_cast<CFG_SYC_OBJ_NODE *>(PLT_ListNext(&pstSyc->stObjList, &pstNode->stNode));
    }
    if (pstNode && !usNum)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "SycObj"); // it would never fit
    chunk.SetHead(usNum);
    *pucIsEnd = !pstNode;
    *pusLen = chunk.Length();
    // Back to 0 at the end, so that a later run with the same handle begins at the head again.
    if (!pstNode)
        ullLast = 0;
    memcpy(pvData, &ullLast, sizeof(ullLast));
    CFG_DEBUG("[CFG_Baktype_CreateSycObjExtractNext], ucIsEnd=%u, RecNum=%u\r\n", *pucIsEnd, usNum);
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateSycObjRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    PayloadReader reader(pvData, uiLen);
    uint16_t usNum = 0;
    if (!pstLocal || !reader.Take(usNum))
        return Fail(CFG_ERR_PARA_INVALID, "SycObj");
    CFG_SYC_OBJ_CB *pstSyc = pstLocal->stBackup.pstSycObj;
    // Without a control block there is no list to fill, and the objects are dropped without an
    // error.
    if (!pstSyc)
        return CFG_OK;
    CFG_DEBUG("[CFG_Baktype_CreateSycObjRestore]RecNum=%u\r\n", usNum);
    for (uint32_t uiNo = 0; uiNo < usNum; ++uiNo) {
        CFG_BAK_SYC_OBJ stObj;
        // Head and data are taken in this order because the length of the data is in the head. If
        // either is cut off, the pointer is null and the restore stops, while objects added before
        // it stay in the list.
        const uint8_t *pucData = reader.Take(stObj) ? reader.TakeBytes(stObj.usLen) : nullptr;
        if (!pucData)
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "SycObj");
        if (uint32_t uiRet = AddObject(pstSyc->stObjList, stObj, pucData, pstLocal))
            return uiRet;
    }
    return CFG_OK;
}
