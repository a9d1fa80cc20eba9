/*
 * Carries checkpoint rows from master to standby in chunks, each row a head with its new image
 * and, if there is one, its old image behind it. The extract function walks a select through a
 * cursor, which also remembers a row that has to go on in the next chunk. The restore function
 * inserts the rows, holding a first part in the local data until its second part comes. A failing
 * row does not fail the restore: the highest failed checkpoint number is noted, and clearing up
 * ages out what lies up to it. The byte order function walks the same layout, so all three must
 * agree.
 */
#include "backup/type/checkpoint_info_type.h"

#include <algorithm>
#include <utility>

#include "backup/payload.h"
#include "frame/state/local_data.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/model/byte_order.h"
#include "platform/model/class.h"

namespace
{

constexpr uint32_t INFO_NO_WALK = 0x801F90, INFO_BAD_CHUNK = 0x801F92, INFO_ROW_UNSENT = 0x801F94;
// A row's head is written without a test for room; the 1024 bytes kept free here are what it
// relies on.
constexpr uint32_t CHUNK_FULL = CFG_BAK_CKP_CHUNK_MAX - 1024; // no further row is begun
constexpr uint32_t IMAGE_LONG = CFG_BAK_CKP_CHUNK_MAX / 2;    // two of them do not fit into one chunk
// The tail is turned word by word, so its length must stay four times the number of words.
constexpr uint32_t IMAGE_TAIL = 16, IMAGE_TAIL_WORDS = 4;     // behind the fields of the class
constexpr uint32_t SMALLEST_BLOCK = 8;

typedef Block<uint8_t> Image;

// ---- Master: a chunk, filled row by row

uint8_t *EndOf(CFG_BAK_CKP_CHUNK &stChunk)
{
    return reinterpret_cast<uint8_t *>(&stChunk) + stChunk.Size;
}

bool Fits(const CFG_BAK_CKP_CHUNK &stChunk, uint32_t uiLen)
{
    // The comparison is strict: a chunk filled with images stays at least one byte below the
    // maximum.
    return stChunk.Size + uiLen < CFG_BAK_CKP_CHUNK_MAX;
}

void AddImage(CFG_BAK_CKP_CHUNK &stChunk, const void *pvImage, uint32_t uiLen)
{
    // The room must have been tested before. Size grows only after the copy, because the end of
    // the chunk is computed from it.
    memcpy(EndOf(stChunk), pvImage, uiLen);
    stChunk.Size += uiLen;
}

// Marks the row in the chunk and keeps a copy in the cursor. The mark is set first so that the
// copy has it too: the next call decides by it how to go on.
void Carry(CFG_BAK_CKP_CURSOR &stCursor, CFG_BAK_CKP_ROW &stRow, CFG_CKPROW_PART enPart)
{
    stRow.uiPart = enPart;
    stCursor.stCarried = stRow;
}

// Length of the class's images; 0 when the class is unknown, or its images are too long to tell.
uint16_t ImageLen(uint32_t uiDbId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    MIM_CLASS_INFO stClass{};
    if (MIM_LIB_GetCfgClassInfo(uiDbId, uiClassId, &stClass, pstLocal))
        return 0;
    // The length travels in 16 bits. A record of 100 bytes gives 116; the longest that can be told
    // is 65519, which gives 65535, and anything longer gives 0 so that it cannot wrap round to a
    // small length.
    return stClass.uiRecLen <= UINT16_MAX - IMAGE_TAIL ? static_cast<uint16_t>(stClass.uiRecLen + IMAGE_TAIL) : 0;
}

// Adds a row that has just been fetched. True when the chunk takes no more.
bool AddRow(CFG_BAK_CKP_CURSOR &stCursor, CFG_BAK_CKP_CHUNK &stChunk, const MIM_CKP_INFO &stInfo,
            CFG_LOCAL_DATA *pstLocal)
{
    // The head lies in the chunk itself, so later changes through this reference are what is sent.
    // It must be taken before Size grows, or it would point behind its own place.
    auto &stRow = *reinterpret_cast<CFG_BAK_CKP_ROW *>(EndOf(stChunk));
    stRow = {};
    CFG_Baktype_BakCkpInfoInit(&stRow, &stInfo);
    stChunk.Size += sizeof(stRow);
    // A row with neither class nor instance has no images; its head alone is sent and counted.
    if (!stInfo.uiCid && !stInfo.uiIid) {
        stRow.uiPart = CFG_CKPROW_EMPTY;
        ++stChunk.CkpNum;
        return stChunk.Size >= CHUNK_FULL;
    }
    stRow.usAtomLen = ImageLen(stCursor.DepDBId, stInfo.uiCid, pstLocal);
    if (!stRow.usAtomLen || !stInfo.pAddr) {
        CMF_Diag(pstLocal->ThisCid, INFO_ROW_UNSENT,
                 "back Ckp info goto err, cid=%d, ckpno=%d, sno=%d, totalSize=%d, iid=%d.", stRow.cid, stRow.ckpno,
                 stRow.sno, stChunk.Size, stRow.Iid);
        stRow.usAtomLen = 0;
        stRow.uiPart = CFG_CKPROW_UNSENT;
        ++stChunk.CkpNum;
        // The chunk ends here because the standby stops at an unsent row: rows added behind it
        // would be lost.
        return true;
    }
    // Both pointers are kept for the next call, which copies from them if the row is carried over.
    // The images must stay in place until then.
    stCursor.addr = stInfo.pAddr;
    stCursor.oldaddr = stInfo.pOldAddr;
    // The head remains in the chunk and in its Size but is not counted, and the standby goes by
    // the count. With three rows counted and a fourth carried, CkpNum is 3, the fourth head is
    // passed over, and the row comes again as the only one of the next chunk.
    if (!Fits(stChunk, stRow.usAtomLen)) {
        Carry(stCursor, stRow, CFG_CKPROW_CARRIED);
        return true;
    }
    if (stRow.usAtomLen > IMAGE_LONG)
        CMF_Diag(pstLocal->ThisCid, CFG_OK,
                 "atom too long just record it 1, AtomLen %d cid 0x%x, ckpno %d, Sno %d, iid %d", stRow.usAtomLen,
                 stRow.cid, stRow.ckpno, stRow.sno, stRow.Iid);
    AddImage(stChunk, stInfo.pAddr, stRow.usAtomLen);
    ++stChunk.CkpNum;
    stRow.uiNoOld = !stInfo.pOldAddr;
    // The new image is already in and the row is counted, so only the old one is left for the next
    // chunk. With images of 60% of the maximum each, the first chunk gets the new one and the
    // second chunk the old one.
    if (stInfo.pOldAddr && !Fits(stChunk, stRow.usAtomLen)) {
        Carry(stCursor, stRow, CFG_CKPROW_FIRST);
        return true;
    }
    if (stInfo.pOldAddr)
        AddImage(stChunk, stInfo.pOldAddr, stRow.usAtomLen);
    return stChunk.Size >= CHUNK_FULL;
}

void ReportFetch(uint32_t uiRet, const CFG_BAK_CKP_CURSOR &stCursor, CFG_LOCAL_DATA *pstLocal)
{
    // Running out of rows is the normal end of the walk and is not reported.
    if (uiRet == PLT_ERR_NOT_FOUND)
        return;
    Fail(uiRet, "CkpBakFetchErr");
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "back Ckp info unsuccess, DepDBId=%d, tableId=%d, totalNum=%d, selectId=%d, addr=%d, oldaddr=%d.",
             stCursor.DepDBId, stCursor.tableId, stCursor.totalNum, stCursor.selectId, stCursor.addr != nullptr,
             stCursor.oldaddr != nullptr);
}

// ---- Standby

Image CopyImage(const uint8_t *pucImage, uint32_t uiLen, const CFG_LOCAL_DATA *pstLocal)
{
    // At least 8 bytes are allocated even for a shorter image; only uiLen bytes are copied.
    Image copy(NewBlock<uint8_t>(pstLocal, std::max(uiLen, SMALLEST_BLOCK)));
    if (copy)
        memcpy(copy.get(), pucImage, uiLen);
    return copy;
}

// The images belong to the table when it has taken the row.
uint32_t InsertRow(uint32_t uiMasterDbId, uint16_t usTableId, MIM_CKP_INFO &stInfo, Image now, Image old,
                   CFG_LOCAL_DATA *pstLocal)
{
    stInfo.pAddr = now.get();
    stInfo.pOldAddr = old.get();
    uint32_t uiRet = MIM_LIB_InsertOneCkpinfoRec(uiMasterDbId, usTableId, &stInfo, pstLocal);
    if (uiRet)
        return uiRet;
    // The table holds the pointers now; without the release they would be freed under it.
    now.release();
    old.release();
    return CFG_OK;
}

// What the walk over a received chunk needs at each row.
struct Received {
    uint32_t uiMasterDbId;
    uint16_t usTableId;
    CFG_LOCAL_DATA *pstLocal;
};

// How many images follow a row's head.
uint32_t ImageNum(const CFG_BAK_CKP_ROW &stRow)
{
    switch (stRow.uiPart) {
    case CFG_CKPROW_WHOLE:
        return stRow.uiNoOld ? 1 : 2;
    case CFG_CKPROW_FIRST:
    case CFG_CKPROW_SECOND:
        return 1;
    default:
        return 0;
    }
}

// Gives an error only when memory runs out, which ends the chunk. A row left out, or one that the
// table refuses, lets the walk go on with the next row.
uint32_t RestoreWhole(const Received &stTo, const CFG_BAK_CKP_ROW &stRow, const uint8_t *pucImages)
{
    CFG_LOCAL_DATA *pstLocal = stTo.pstLocal;
    if (CFG_Baktype_CheckAtomLen(stTo.uiMasterDbId, &stRow, pstLocal))
        return CFG_OK; // the class has changed meanwhile; the row is left out
    Image now = CopyImage(pucImages, stRow.usAtomLen, pstLocal), old;
    // Two images longer than half a chunk cannot both lie in one, so for such a length the second
    // is not read and the row is inserted with its new image alone.
    bool bOld = !stRow.uiNoOld && stRow.usAtomLen <= IMAGE_LONG;
    if (!stRow.uiNoOld && !bOld)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "usAtomLen over len, atomLen %d cid 0x%x, ckpno %d, Sno %d, iid %d",
                 stRow.usAtomLen, stRow.cid, stRow.ckpno, stRow.sno, stRow.Iid);
    if (bOld)
        old = CopyImage(pucImages + stRow.usAtomLen, stRow.usAtomLen, pstLocal);
    if (!now || (bOld && !old))
        return Fail(CFG_ERR_MALLOC_FAILED, "CkpImage");
    MIM_CKP_INFO stInfo;
    CFG_Baktype_BakCkpInfoInit_OnBak(&stInfo, &stRow);
    if (uint32_t uiRet =
            InsertRow(stTo.uiMasterDbId, stTo.usTableId, stInfo, std::move(now), std::move(old), pstLocal)) {
        // The failure is noted here because the result is dropped: the caller sees success, and
        // clearing up at the end of the walk acts on the noted number.
        CFG_CkpBakFailedPoint_Add(stRow.ckpno, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "InsertOneCkp info goto err, cid=%d, ckpno=%d, sno=%d, Iid=%d.", stRow.cid,
                 stRow.ckpno, stRow.sno, stRow.Iid);
    }
    return CFG_OK;
}

// Inserts a row without images. A failure is only reported; unlike that of a whole row it does not
// raise the failed checkpoint number.
void RestoreEmpty(const Received &stTo, const CFG_BAK_CKP_ROW &stRow)
{
    MIM_CKP_INFO stInfo;
    CFG_Baktype_BakCkpInfoInit_OnBak(&stInfo, &stRow);
    if (uint32_t uiRet = MIM_LIB_InsertOneCkpinfoRec(stTo.uiMasterDbId, stTo.usTableId, &stInfo, stTo.pstLocal)) {
        Fail(uiRet, "CkpBakNULL");
        CMF_Diag(stTo.pstLocal->ThisCid, uiRet, "InsertOneCkp info continue, cid=%d, ckpno=%d, sno=%d, Iid=%d.",
                 stRow.cid, stRow.ckpno, stRow.sno, stRow.Iid);
    }
}

uint32_t FindTable(Received &stTo)
{
    if (uint32_t uiRet = CFG_GetMasterDBID(&stTo.uiMasterDbId, stTo.pstLocal))
        return Fail(uiRet, "BakCkpMstDberr");
    return Report(MIM_LIB_GetCkpinfoTblId(0, stTo.uiMasterDbId, &stTo.usTableId, stTo.pstLocal), "BakCkpTblIdErr");
}

struct Walk {
    PayloadReader reader;
    // Valid only while bRow is set. When the chunk fails, the checkpoint number in it is the one
    // noted as failed.
    CFG_BAK_CKP_ROW stRow; // the one at hand, when there is one
    bool bRow;
};

// Restores the rows of a chunk. A part of a row is the last one that counts in its chunk.
uint32_t RestoreRows(const Received &stTo, const CFG_BAK_CKP_CHUNK &stChunk, Walk &stWalk)
{
    CFG_LOCAL_DATA *pstLocal = stTo.pstLocal;
    CFG_BAK_CKP_ROW &stRow = stWalk.stRow;
    for (uint32_t uiNo = 0; uiNo < stChunk.CkpNum; ++uiNo) {
        // Take copies the head out of the payload, so the fields are read from the copy and not
        // from the received bytes.
        if (!stWalk.reader.Take(stRow)) {
            CMF_Diag(pstLocal->ThisCid, INFO_BAD_CHUNK, "BakCkpInfo invalid, Size=%u, CkpNum=%u, IsEnd=%u.",
                     stChunk.Size, stChunk.CkpNum, stChunk.IsEnd);
            return INFO_BAD_CHUNK;
        }
        stWalk.bRow = true;
        const uint32_t uiLen = ImageNum(stRow) * stRow.usAtomLen;
        // Nothing is copied yet: this is a pointer into the payload, or null when fewer bytes are
        // left than the head promises.
        const uint8_t *pucImages = stWalk.reader.TakeBytes(uiLen);
        if (!pucImages) {
            CMF_Diag(pstLocal->ThisCid, INFO_BAD_CHUNK,
                     "Atom invalid, cid=%d, ckpno=%d, sno=%d, Iid=%d, len=%d, total=%u, size=%u.", stRow.cid,
                     stRow.ckpno, stRow.sno, stRow.Iid, stRow.usAtomLen, uiLen, stChunk.Size);
            return INFO_BAD_CHUNK;
        }
        if (stRow.uiPart == CFG_CKPROW_EMPTY) {
            RestoreEmpty(stTo, stRow);
        } else if (stRow.uiPart == CFG_CKPROW_WHOLE) {
            if (uint32_t uiRet = RestoreWhole(stTo, stRow, pucImages))
                return uiRet;
        } else {
            // The row's head with what follows it, as the chunk has them.
            auto *pstPart = reinterpret_cast<CFG_BAK_CKP_ROW *>(const_cast<uint8_t *>(pucImages - sizeof(stRow)));
            MIM_CKP_INFO stInfo;
            CFG_Baktype_BakCkpInfoInit_OnBak(&stInfo, &stRow);
            // Whatever the part is, the walk returns here and does not look at rows behind it.
            return Report(CFG_Bak_CkpInfoParts_OnBak(pstPart, &stInfo, stTo.uiMasterDbId, stTo.usTableId, pstLocal),
                          "BakCkpPartsErr");
        }
    }
    return CFG_OK;
}

// The row whose first part has come, with its new image behind the head; or null.
CFG_BAK_CKP_ROW *&FirstPart(CFG_LOCAL_DATA *pstLocal)
{
    return reinterpret_cast<CFG_BAK_CKP_ROW *&>(pstLocal->stBackup.pvCkpFirstPart);
}

// Serves a stored first part as well as a head inside a received chunk, since both have the image
// directly behind the head.
const uint8_t *ImageOf(const CFG_BAK_CKP_ROW *pstRow)
{
    return reinterpret_cast<const uint8_t *>(pstRow + 1);
}

// The first part gives the new image and the second the old one. Both are copied because the table
// takes over blocks of its own, while one source is freed by the caller and the other belongs to
// the message.
uint32_t JoinParts(const Received &stTo, const CFG_BAK_CKP_ROW &stFirst, const CFG_BAK_CKP_ROW &stSecond,
                   MIM_CKP_INFO &stInfo)
{
    const uint32_t uiLen = stSecond.usAtomLen;
    if (stFirst.usAtomLen != uiLen)
        return INFO_BAD_CHUNK;
    if (CFG_Baktype_CheckAtomLen(stTo.uiMasterDbId, &stSecond, stTo.pstLocal))
        return CFG_OK; // as for a whole row
    Image now = CopyImage(ImageOf(&stFirst), uiLen, stTo.pstLocal);
    Image old = CopyImage(ImageOf(&stSecond), uiLen, stTo.pstLocal);
    if (!now || !old)
        return Fail(CFG_ERR_MALLOC_FAILED, "CkpImage");
    return InsertRow(stTo.uiMasterDbId, stTo.usTableId, stInfo, std::move(now), std::move(old), stTo.pstLocal);
}

// ---- Byte order

void SwapRow(CFG_BAK_CKP_ROW &stRow)
{
    auto *pucRow = reinterpret_cast<uint8_t *>(&stRow);
    for (size_t ulAt :
         {offsetof(CFG_BAK_CKP_ROW, cid), offsetof(CFG_BAK_CKP_ROW, Iid), offsetof(CFG_BAK_CKP_ROW, ckpno),
          offsetof(CFG_BAK_CKP_ROW, sno), offsetof(CFG_BAK_CKP_ROW, VrId), offsetof(CFG_BAK_CKP_ROW, uiNoOld),
          offsetof(CFG_BAK_CKP_ROW, uiPart)})
        std::reverse(pucRow + ulAt, pucRow + ulAt + sizeof(uint32_t));
    for (size_t ulAt : {offsetof(CFG_BAK_CKP_ROW, usOp), offsetof(CFG_BAK_CKP_ROW, usAtomLen)})
        std::reverse(pucRow + ulAt, pucRow + ulAt + sizeof(uint16_t));
}

// Turns the two counts only; IsEnd is left as it is.
void SwapChunk(CFG_BAK_CKP_CHUNK &stChunk)
{
    stChunk.CkpNum = __builtin_bswap32(stChunk.CkpNum);
    stChunk.Size = __builtin_bswap32(stChunk.Size);
}

} // namespace

// ---- Master

uint32_t CFG_Baktype_VrCheckPointInfoNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                          CFG_LOCAL_DATA *pstLocal)
{
    auto &stCursor = *static_cast<CFG_BAK_CKP_CURSOR *>(pvData);
    // UINT32_MAX in the cursor means that no select is open, so there is nothing to fetch from.
    if (stCursor.selectId == UINT32_MAX) {
        CFG_DEBUG("start back Ckp info, DepDBId=%d, tableId=%d, totalNum=%d, selectId=%d.", stCursor.DepDBId,
                  stCursor.tableId, stCursor.totalNum, stCursor.selectId);
        return Fail(INFO_NO_WALK, "BakCkpSelErr");
    }
    auto &stChunk = *static_cast<CFG_BAK_CKP_CHUNK *>(pvOut);
    stChunk = {.CkpNum = 0, .Size = sizeof(stChunk), .IsEnd = 0, .aucRes9 = {}};
    *pucIsEnd = 0;
    // A carried row gets a chunk of its own and nothing is fetched in this call. IsEnd stays 0
    // even if it was the last row; the end is found by the fetch of a later call.
    if (stCursor.stCarried.uiPart == CFG_CKPROW_FIRST || stCursor.stCarried.uiPart == CFG_CKPROW_CARRIED) {
        CFG_Bak_CkpInfoParts(&stCursor, &stChunk, reinterpret_cast<CFG_BAK_CKP_ROW *>(&stChunk + 1), pstLocal);
        *pusLen = static_cast<uint16_t>(stChunk.Size);
        return CFG_OK;
    }
    MIM_CKP_INFO stInfo;
    uint32_t uiRet = CFG_OK;
    // The order of the condition matters: after a failed fetch stInfo must not be added, and uiRet
    // then tells the end of the walk from a chunk that is merely full.
    do {
        CMF_DB_RECBUF stBuf{0, 1, sizeof(stInfo), 0, reinterpret_cast<uint8_t *>(&stInfo)};
        uiRet = CMF_TPC_FetchSelectRec(CFG_DB_NONE, stCursor.selectId, &stBuf);
    } while (!uiRet && !AddRow(stCursor, stChunk, stInfo, pstLocal));
    if (uiRet) {
        ReportFetch(uiRet, stCursor, pstLocal);
        // Every failed fetch ends the walk, not only the one that finds no more rows. The rows
        // already in the chunk still go out, and the standby gets its end mark and can clear up.
        stChunk.IsEnd = *pucIsEnd = 1;
        CFG_DEBUG("finish back Ckp info, DepDBId=%d, tableId=%d, totalNum=%d, selectId=%d.", stCursor.DepDBId,
                  stCursor.tableId, stCursor.totalNum, stCursor.selectId);
    }
    *pusLen = static_cast<uint16_t>(stChunk.Size);
    return CFG_OK;
}

uint32_t CFG_Bak_CkpInfoParts(CFG_BAK_CKP_CURSOR *pstCursor, CFG_BAK_CKP_CHUNK *pstChunk, CFG_BAK_CKP_ROW *pstRow,
                              CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiPart = pstCursor->stCarried.uiPart;
    const uint32_t uiLen = pstCursor->stCarried.usAtomLen;
    *pstRow = pstCursor->stCarried;
    // Cleared before anything else is decided, since the row may have to be carried once more
    // further down.
    pstCursor->stCarried = {};
    pstChunk->Size += sizeof(*pstRow);
    if (uiPart != CFG_CKPROW_FIRST && uiPart != CFG_CKPROW_CARRIED)
        return INFO_NO_WALK;

    ++pstChunk->CkpNum;
    if (uiPart == CFG_CKPROW_FIRST) {
        if (uiLen > IMAGE_LONG)
            CMF_Diag(pstLocal->ThisCid, CFG_OK, "atom too long just record it 2, cid 0x%x, ckpno %d, Sno %d",
                     pstRow->cid, pstRow->ckpno, pstRow->sno);
        pstRow->uiPart = CFG_CKPROW_SECOND;
        // No test for room is needed: the new image has the same length and has already fitted
        // behind a chunk head and a row head.
        AddImage(*pstChunk, pstCursor->oldaddr, uiLen);
        return CFG_OK;
    }
    // The chunk holds nothing but this row, so an image that does not fit now never will. The head
    // goes alone and makes the standby note the checkpoint as failed.
    if (!Fits(*pstChunk, uiLen)) {
        CMF_Diag(pstLocal->ThisCid, INFO_ROW_UNSENT, "back atom too long err, cid 0x%x, ckpno %d, Sno %d", pstRow->cid,
                 pstRow->ckpno, pstRow->sno);
        pstRow->uiPart = CFG_CKPROW_UNSENT;
        return CFG_OK;
    }
    pstRow->uiPart = CFG_CKPROW_WHOLE;
    pstRow->uiNoOld = !pstCursor->oldaddr;
    AddImage(*pstChunk, pstCursor->addr, uiLen);
    if (!pstCursor->oldaddr)
        return CFG_OK;
    // Reached by a carried row with an old image. If both do not fit even here, the row takes a
    // third chunk: carried out of the first, its new image in the second, its old image in the
    // third.
    if (Fits(*pstChunk, uiLen)) {
        AddImage(*pstChunk, pstCursor->oldaddr, uiLen);
        return CFG_OK;
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "atom lengh more than 12K, cid 0x%x, ckpno %d, Sno %d", pstRow->cid,
             pstRow->ckpno, pstRow->sno);
    Carry(*pstCursor, *pstRow, CFG_CKPROW_FIRST);
    return CFG_OK;
}

void CFG_Baktype_BakCkpInfoInit(CFG_BAK_CKP_ROW *pstHead, const MIM_CKP_INFO *pstInfo)
{
    pstHead->cid = pstInfo->uiCid;
    pstHead->Iid = pstInfo->uiIid;
    pstHead->ckpno = pstInfo->uiCkpNo;
    pstHead->usOp = pstInfo->usOp;
    pstHead->sno = pstInfo->uiSno;
    pstHead->VrId = pstInfo->uiVrId;
}

void CFG_Baktype_VrCheckPointInfoBakFree(void *pvData, CFG_LOCAL_DATA *)
{
    // Takes ownership, so the cursor is freed on return, after its select has been ended. Null is
    // accepted.
    Block<CFG_BAK_CKP_CURSOR> pstCursor(static_cast<CFG_BAK_CKP_CURSOR *>(pvData));
    if (pstCursor && pstCursor->selectId != UINT32_MAX)
        CMF_TPC_EndSelect(CFG_DB_NONE, pstCursor->selectId);
}

// ---- Standby

uint32_t CFG_Baktype_VrCheckPointInfoRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    pstLocal->SynCfgIdConfigFlag = 1;
    CFG_BAK_CKP_CHUNK stChunk{};
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpChunk");
    // The length in the head must not exceed what was received: with 500 bytes received, a Size of
    // 480 is read up to 480, and a Size of 600 makes the chunk bad.
    const bool bWhole = GetRecord(stChunk, uiLen, pvData) && stChunk.Size <= uiLen;

    Received stTo{CFG_DB_NONE, 0, pstLocal};
    Walk stWalk{PayloadReader(pvData, std::min(stChunk.Size, uiLen)), {}, false};
    // A chunk without counted rows is treated as bad too. If it carries the end mark, the failure
    // path still does the clearing up that belongs to the end.
    uint32_t uiRet = bWhole && stChunk.CkpNum && stWalk.reader.TakeBytes(sizeof(stChunk)) && stWalk.reader.Left()
                         ? CFG_OK
                         : INFO_BAD_CHUNK;
    const uint32_t uiTableRet = FindTable(stTo); // the end needs it in any case
    if (!uiRet)
        uiRet = uiTableRet;
    if (!uiRet)
        uiRet = RestoreRows(stTo, stChunk, stWalk);
    if (uiRet) {
        CFG_Baktype_RestoreVrCheckPointFailProc(stTo.uiMasterDbId, stTo.usTableId, uiRet,
                                                stWalk.bRow ? &stWalk.stRow : nullptr, &stChunk, pstLocal);
        return CFG_OK;
    }
    // Needed after a walk without bad chunks as well, because a refused row has only left its
    // number behind.
    if (stChunk.IsEnd == 1) {
        CFG_Bak_CkpInfoClear_OnBak(stTo.uiMasterDbId, stTo.usTableId, pstLocal);
        CFG_DEBUG("back Ckp info finish.");
    }
    return CFG_OK;
}

void CFG_Baktype_BakCkpInfoInit_OnBak(MIM_CKP_INFO *pstInfo, const CFG_BAK_CKP_ROW *pstHead)
{
    *pstInfo = {.uiCid = pstHead->cid,
                .uiIid = pstHead->Iid,
                .uiCkpNo = pstHead->ckpno,
                .pAddr = nullptr,
                .usOp = pstHead->usOp,
                .usSpare = 0,
                .pOldAddr = nullptr,
                .uiSno = pstHead->sno,
                .uiVrId = pstHead->VrId};
}

// Handles a row that is not whole. A first part is stored, a second is joined with the stored one
// and inserted, and an unsent row is returned as an error so that its checkpoint number gets
// noted.
uint32_t CFG_Bak_CkpInfoParts_OnBak(CFG_BAK_CKP_ROW *pstHead, MIM_CKP_INFO *pstInfo, uint32_t uiMasterDbId,
                                    uint16_t usTableId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_CKP_ROW *&pstFirst = FirstPart(pstLocal);
    if (pstHead->uiPart == CFG_CKPROW_FIRST) {
        const uint32_t uiSize = static_cast<uint32_t>(sizeof(*pstHead)) + pstHead->usAtomLen;
        // A first part still waiting is replaced. If the allocation then fails the pointer is
        // null, and the second part will find nothing to join.
        FreeBlock(pstFirst);
        pstFirst = reinterpret_cast<CFG_BAK_CKP_ROW *>(NewBlock<uint8_t>(pstLocal, uiSize));
        if (!pstFirst)
            return Fail(CFG_ERR_MALLOC_FAILED, "CkpFirstPart");
        memcpy(static_cast<void *>(pstFirst), pstHead, uiSize);
        return CFG_OK;
    }
    if (pstHead->uiPart == CFG_CKPROW_UNSENT)
        return INFO_ROW_UNSENT;
    if (pstHead->uiPart != CFG_CKPROW_SECOND)
        return CFG_OK;

    // The slot is emptied at once: the first part is freed on every way out, and a second part
    // that comes twice finds nothing.
    Block<CFG_BAK_CKP_ROW> pstOwned(std::exchange(pstFirst, nullptr));
    if (!pstOwned)
        return INFO_BAD_CHUNK;
    if (pstOwned->cid != pstHead->cid || pstOwned->ckpno != pstHead->ckpno || pstOwned->sno != pstHead->sno) {
        // The caller notes the number of the second part. That of the first would be lost with its
        // block, so it is noted here.
        CFG_CkpBakFailedPoint_Add(pstOwned->ckpno, pstLocal);
        CFG_DEBUG("back Ckp info goto err, cid=%d, ckpno=%d, sno=%d, uiRet=%d.", pstHead->cid, pstHead->ckpno,
                  pstHead->sno, INFO_BAD_CHUNK);
        return INFO_BAD_CHUNK;
    }
    return JoinParts({uiMasterDbId, usTableId, pstLocal}, *pstOwned, *pstHead, *pstInfo);
}

// Compares with this board's own definition of the class: a record of 100 bytes needs a length of
// 116. Callers only ask whether the result is zero.
uint32_t CFG_Baktype_CheckAtomLen(uint32_t uiMasterDbId, const CFG_BAK_CKP_ROW *pstHead, CFG_LOCAL_DATA *pstLocal)
{
    MIM_CLASS_INFO stClass{};
    if (uint32_t uiRet = MIM_LIB_GetCfgClassInfo(uiMasterDbId, pstHead->cid, &stClass, pstLocal))
        return Fail(uiRet, "GetCfgClass");
    if (stClass.uiRecLen + IMAGE_TAIL == pstHead->usAtomLen)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, INFO_BAD_CHUNK,
             "Atom invalid, cid=%d, ckpno=%d, sno=%d, Iid=%d, VrId=%d, len=%d, PureRecLen=%d.", pstHead->cid,
             pstHead->ckpno, pstHead->sno, pstHead->Iid, pstHead->VrId, pstHead->usAtomLen, stClass.uiRecLen);
    return 1;
}

void CFG_Baktype_RestoreVrCheckPointFailProc(uint32_t uiMasterDbId, uint16_t usTableId, uint32_t uiResult,
                                             const CFG_BAK_CKP_ROW *pstHead, const CFG_BAK_CKP_CHUNK *pstChunk,
                                             CFG_LOCAL_DATA *pstLocal)
{
    // Without a row at hand no checkpoint can be named, so the noted number stays as it was.
    if (uiResult && pstHead) {
        CFG_CkpBakFailedPoint_Add(pstHead->ckpno, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiResult, "back Ckp info goto err, cid=%d, ckpno=%d, sno=%d, iid=%d.", pstHead->cid,
                 pstHead->ckpno, pstHead->sno, pstHead->Iid);
    }
    // Clearing up also drops a waiting first part. Its second part, if it still comes, is then
    // refused and its checkpoint noted as failed.
    if (uiResult || pstChunk->IsEnd == 1)
        CFG_Bak_CkpInfoClear_OnBak(uiMasterDbId, usTableId, pstLocal);
    CFG_DEBUG("Back Ckp Info finish with error.");
}

void CFG_Bak_CkpInfoClear_OnBak(uint32_t uiMasterDbId, uint16_t usTableId, CFG_LOCAL_DATA *pstLocal)
{
    // Done before the failed number is looked at, so that a first part without its second is freed
    // even when nothing has failed.
    FreeBlock(std::exchange(pstLocal->stBackup.pvCkpFirstPart, nullptr));
    const uint32_t uiPoint = pstLocal->stBackup.uiCkpFailedPoint;
    // Zero stands for no failure. The number is not reset here, so a later call ages out again up
    // to the same point and also catches lower checkpoints that came in after the failure.
    if (!uiPoint)
        return;
    // Without its newest changes an older state can't be found: all up to the failed one go.
    uint16_t usMngTableId = 0;
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    CMF_VS_REC *pstList = nullptr;
    uint32_t uiRet = MIM_LIB_CkpMng_GetTblId(uiMasterDbId, &usMngTableId, pstLocal);
    if (!uiRet)
        uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
    if (!uiRet)
        uiRet = CMF_GetVrListFromDB(CFG_DB_NONE, uiRdbId, &uiNum, &pstList);
    // Owns the list from here on, so it is freed on every way out.
    Block<CMF_VS_REC> list(pstList);
    // The first error ends the loop; the remaining entries keep their checkpoints, and this is
    // only traced.
    for (uint32_t uiNo = 0; uiNo < uiNum && !uiRet; ++uiNo)
        uiRet = CMF_CKP_AgingRecsByEndPoint(CFG_SESSION_NONE, uiMasterDbId, usMngTableId, usTableId, uiPoint,
                                            pstList[uiNo].uiVsId, pstLocal);
    if (uiRet)
        CFG_DEBUG("Checkpoints up to %u stay, ret 0x%x.", uiPoint, uiRet);
}

void CFG_CkpBakFailedPoint_Init(CFG_LOCAL_DATA *pstLocal)
{
    // The number only grows otherwise, so it has to be set back here before a new walk, or old
    // failures would cost the new rows.
    pstLocal->stBackup.uiCkpFailedPoint = 0;
}

void CFG_CkpBakFailedPoint_Add(uint32_t uiCkpNo, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiPoint = pstLocal->stBackup.uiCkpFailedPoint;
    // The highest number covers the others: after failures at 7 and then 5 it stays 7.
    uiPoint = std::max(uiPoint, uiCkpNo);
    CFG_DEBUG("CFG CkpBakFailed uiCkpNo %d.", uiCkpNo);
}

// ---- Byte order

uint32_t CFG_BO_HA_VrCheckPointInfoReverse(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                           CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData || uiLen < sizeof(CFG_BAK_CKP_CHUNK))
        return CFG_OK;
    auto &stChunk = *static_cast<CFG_BAK_CKP_CHUNK *>(pvData);
    // The count is needed for the walk, so incoming data has its head turned first and outgoing
    // data last. The same holds for each row's head and its images.
    if (!uiIsLocalOrder)
        SwapChunk(stChunk);
    uint32_t uiMasterDbId = CFG_DB_NONE;
    // Only reported: the heads of the rows are turned even when the database is not found.
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        CMF_OutFmtStr(4, "CFG", "Failed to get master DB id , uiRet:0x%x , uiMasterDBId: %d", uiRet, uiMasterDbId);

    auto *pucNext = reinterpret_cast<uint8_t *>(&stChunk + 1), *pucEnd = static_cast<uint8_t *>(pvData) + uiLen;
    for (uint32_t uiNo = 0; uiNo < stChunk.CkpNum && pucEnd - pucNext >= ptrdiff_t{sizeof(CFG_BAK_CKP_ROW)}; ++uiNo) {
        auto &stRow = *reinterpret_cast<CFG_BAK_CKP_ROW *>(pucNext);
        pucNext += sizeof(stRow);
        if (!uiIsLocalOrder)
            SwapRow(stRow);
        const uint32_t uiImageNum = ImageNum(stRow), uiImageLen = stRow.usAtomLen;
        // A row whose images would run past the end stops the walk, so nothing outside the buffer
        // is touched.
        if (pucEnd - pucNext < ptrdiff_t{uiImageNum} * uiImageLen)
            break;
        // Both boards leave the images of a class alone that they don't know, or that has changed.
        MIM_CLASS_INFO stClass{};
        if (uiImageNum && MIM_LIB_GetCfgClassInfo(uiMasterDbId, stRow.cid, &stClass, pstLocal))
            CMF_Diag(pstLocal->ThisCid, CFG_OK, "Failed to get classinfo from master, masterid:%u.", uiMasterDbId);
        else if (uiImageNum && CFG_Baktype_CheckAtomLen(uiMasterDbId, &stRow, pstLocal) == CFG_OK)
            for (uint32_t uiImage = 0; uiImage < uiImageNum; ++uiImage)
                CFG_BO_HA_ReverseVrCheckPointRecData(stRow.cid, &stClass, pucNext + uiImage * uiImageLen, pstLocal);
        // Uses the number and length read while the head was in local order, and skips the images
        // whether or not they were turned.
        pucNext += uiImageNum * uiImageLen;
        if (uiIsLocalOrder)
            SwapRow(stRow);
    }
    if (uiIsLocalOrder)
        SwapChunk(stChunk);
    return CFG_OK;
}

uint32_t CFG_BO_HA_ReverseVrCheckPointRecData(uint32_t, const MIM_CLASS_INFO *pstClass, void *pvImage,
                                              CFG_LOCAL_DATA *pstLocal)
{
    MIM_Byteorder_ReverseDimCfgClassRec(pstClass, 1, 1, pvImage, pstLocal);
    // The tail is not part of the class and is turned here. For a record of 100 bytes its words
    // start at 100, 104, 108 and 112.
    uint8_t *pucTail = static_cast<uint8_t *>(pvImage) + pstClass->uiRecLen;
    for (uint32_t uiWord = 0; uiWord < IMAGE_TAIL_WORDS; ++uiWord, pucTail += sizeof(uint32_t))
        std::reverse(pucTail, pucTail + sizeof(uint32_t));
    return CFG_OK;
}
