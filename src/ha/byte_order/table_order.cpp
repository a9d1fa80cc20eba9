/*
 * Turns HA payloads that consist of a head and a run of table records, in place and in either
 * direction. CFG_BO_HA_TableRecReverse looks up the table's type, lets the head's function find
 * the count and the first record, then has the record's function turn one after another, each
 * telling how far to move on. Counts and lengths are read only while they lie in our own order:
 * arriving data is turned before the reading, departing data after it. System defaults go another
 * way, as one record of the model is spread over several slices: these are gathered, turned as a
 * whole and written back, if the peer's order differs.
 */
#include "ha/byte_order/table_order.h"

#include <cstring>

#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/field_order.h"
#include "ha/byte_order/payload_order.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/message/byte_order.h"
#include "platform/messaging/directory.h"
#include "platform/model/byte_order.h"
#include "platform/model/class.h"
#include "platform/model/index.h"

namespace
{

constexpr uint32_t WORD = sizeof(uint32_t);
constexpr char TAG[] = "BYTEORDER";

// ---- Heads

constexpr uint16_t NO_COUNT = 0xFFFF;
// A head described by data instead of code: {{0, 2, 3}, 0, 4, 0} is three numbers of two bytes,
// with the session at 0 and the count at 4. usRecLen matters only if usCountAt is NO_COUNT, and
// must then be the size that the record's function reports.
struct HeadForm {
    TurnedField stFields; // all of a head's fields have one width
    uint16_t usSessionAt; // NO_COUNT: it has none
    uint16_t usCountAt;   // NO_COUNT: the length tells, by the size of a record
    uint16_t usRecLen;
};

// Knows two widths: two bytes, and four for everything else. It takes the value as it lies, so the
// field must be in our own order by now.
uint32_t ReadField(const uint8_t *pucField, uint8_t ucWidth)
{
    uint16_t usValue;
    uint32_t uiValue;
    if (ucWidth == sizeof(usValue)) {
        memcpy(&usValue, pucField, sizeof(usValue));
        return usValue;
    }
    memcpy(&uiValue, pucField, sizeof(uiValue));
    return uiValue;
}

// Lets a caller pass null for a result it doesn't want.
template <class T> void Give(T *ptOut, T tValue)
{
    if (ptOut)
        *ptOut = tValue;
}

// Counts are read while they are in our own order. One that the records' bytes can't hold is cut
// by the walk, which looks at every record's length.
uint32_t TurnHead(const HeadForm &stForm, void *pvData, uint32_t uiLen, uint32_t uiIsLocalOrder, uint32_t *puiNum,
                  uint16_t *pusSessionId, void **ppvFirst)
{
    // The records begin right behind this length. A form with no fields gives 0: its records start
    // at the first byte, and nothing in front of them is turned.
    const uint32_t uiHead = stForm.stFields.ucNum * stForm.stFields.ucWidth;
    if (uiLen < uiHead)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "TableHead");
    auto *pucData = static_cast<uint8_t *>(pvData);
    // Arriving data is turned here and departing data at the end, so that everything between the
    // two sees readable numbers.
    if (!uiIsLocalOrder)
        Turn(pucData, uiLen, {&stForm.stFields, 1});
    // Without a count the length is divided: 78 bytes with a head of 2 and records of 38 are (78 -
    // 2) / 38 = 2 records. Bytes left over by the division belong to no record and are not
    // visited.
    Give(puiNum, stForm.usCountAt == NO_COUNT ? (uiLen - uiHead) / stForm.usRecLen
                                              : ReadField(pucData + stForm.usCountAt, stForm.stFields.ucWidth));
    // A session's number is read with two bytes whatever the width of the head's fields is.
    Give(pusSessionId, stForm.usSessionAt == NO_COUNT
                           ? CFG_SESSION_NONE
                           : static_cast<uint16_t>(ReadField(pucData + stForm.usSessionAt, sizeof(uint16_t))));
    Give(ppvFirst, static_cast<void *>(pucData + uiHead));
    if (uiIsLocalOrder)
        Turn(pucData, uiLen, {&stForm.stFields, 1});
    return CFG_OK;
}

// ---- Records

// One of fixed size; there must be room for it.
uint32_t TurnRecord(void *pvRec, uint32_t *puiLen, uint32_t uiSize, std::span<const TurnedField> fields)
{
    // *puiLen comes in as the room that is left and goes out as the size of the record, by which
    // the walk moves on. On failure it stays as it was, and no byte has been turned.
    if (*puiLen < uiSize)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "TableRec");
    Turn(pvRec, uiSize, fields);
    *puiLen = uiSize;
    return CFG_OK;
}

// Copies instead of casting the pointer: records follow each other without padding, so a number or
// a structure may lie at any address.
template <class T> T Read(const void *pvField)
{
    T value;
    memcpy(&value, pvField, sizeof(value));
    return value;
}

// ---- Atoms

struct __attribute__((packed)) DimAtom {
    // CFG_BO_HA_ReverseAtomTableRec turns the numbers in this part; no value in it is needed to
    // find the way.
    uint8_t aucTableHead[32];
    uint16_t usOp;
    // Counted from 36, the place of uiClassId: with 60 here the whole atom takes 36 + 60 = 96
    // bytes.
    uint16_t usLen; // of what follows
    uint32_t uiClassId;
    uint16_t usSecond;
    uint16_t usSpare;
};
static_assert(sizeof(DimAtom) == 44);
// The first is the distance from the atom's start to the counted part. The second goes into the
// length that TurnAtomRow expects for a class.
constexpr uint32_t DIM_ATOM_COUNTED = 36, DIM_ATOM_FIXED = 24; // in front of, and beside words and values
constexpr TurnedField DIM_ATOM_HEAD[] = {{32, 2, 2}};

// Turns usOp and usLen, then uiClassId and usSecond. It has to run before these are read in
// arriving data, and after it in departing data.
void TurnAtomHead(void *pvRec)
{
    Turn(pvRec, sizeof(DimAtom), DIM_ATOM_HEAD);
    CFG_BO_HA_ReverseTlvAtomBlock(static_cast<uint8_t *>(pvRec) + DIM_ATOM_COUNTED);
}

// The words that say which fields changed, and the row behind them.
uint32_t TurnAtomRow(const DimAtom &stAtom, uint8_t *pucWords, CFG_LOCAL_DATA *pstLocal)
{
    // The class is looked up in our own master database, so the row is turned by the version of
    // the class that this board knows.
    uint32_t uiMasterDbId = CFG_DB_NONE;
    MIM_CLASS_INFO stInfo{};
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Get master DB id , uiRet:0x%x , uiMasterDBId: %d", uiRet, uiMasterDbId);
        return uiRet;
    }
    if (uint32_t uiRet = MIM_LIB_GetCfgClassInfo(uiMasterDbId, stAtom.uiClassId, &stInfo, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Get classinfo from master, masterid:%d,classid:0x%x,uiRet:0x%x.",
                 uiMasterDbId, stAtom.uiClassId, uiRet);
        return uiRet;
    }
    const uint32_t uiWords = stInfo.usWords;
    // For a class with two words and a record of 20 bytes this is 24 + 2 * 4 * 2 + 20 = 60.
    const uint32_t uiExpected = DIM_ATOM_FIXED + 2 * WORD * uiWords + stInfo.uiRecLen;
    // What usLen counts beyond the eight bytes that DimAtom holds of it. The caller has made sure
    // that there are at least eight; with fewer this would wrap to a huge room.
    const uint32_t uiRoom = stAtom.usLen - (sizeof(DimAtom) - DIM_ATOM_COUNTED);
    // How many words there are comes from our class, the room from the sender; the second
    // condition keeps the loop inside the atom when the two don't agree.
    for (uint32_t uiNo = 0; uiNo < uiWords && (uiNo + 1) * WORD <= uiRoom; ++uiNo)
        std::reverse(pucWords + uiNo * WORD, pucWords + (uiNo + 1) * WORD);
    // The row is turned only if the length fits our class. Otherwise its fields may lie elsewhere,
    // so it is left alone and the answer is still success: the atom's end is known, and the walk
    // can go on with the next one.
    if (!stAtom.usLen || stAtom.usLen % uiExpected) { // the boards know different versions of the class
        CMF_OutFmtStr(4, TAG, "ISSU MIM diff, op:%#x, masterid:%#x, classid:%#x, baklen:%#x, loclen:%#x, ret:%#x.",
                      stAtom.usOp, uiMasterDbId, stAtom.uiClassId, stAtom.usLen, uiExpected, CFG_ERR_MIM_INVALIDATA);
        return CFG_OK;
    }
    const uint32_t uiRet = MIM_Byteorder_ReverseDimCfgClassRec(&stInfo, 0, 0, pucWords + uiWords * WORD, pstLocal);
    if (uiRet)
        CMF_OutFmtStr(4, TAG, "Failed to reverse atom data , classid:0x%x ,uiRet:0x%x .", stAtom.uiClassId, uiRet);
    return uiRet;
}

// Followed by up to two images of a row, each usTableLength bytes long.
struct __attribute__((packed)) MasterAtom {
    uint16_t usTableId, usTableLength, IsHavebefore, IsHaveAfer;
    uint32_t uiRes;

    // Any value but 0 counts as one image, so the result is 0, 1 or 2.
    uint32_t Images() const { return (IsHavebefore != 0) + (IsHaveAfer != 0); }
    // Meaningful only while the head is in our own order. With both images of 54 bytes it gives 12
    // + 2 * 54 = 120.
    uint32_t Length() const { return static_cast<uint32_t>(sizeof(*this)) + Images() * usTableLength; }
};
static_assert(sizeof(MasterAtom) == 12);
constexpr TurnedField MASTER_ATOM_HEAD[] = {{0, 2, 4}, {8, 4}};
constexpr uint16_t TABLE_SYSTEM_DEFAULT = 8;

uint32_t TurnImages(const MasterAtom &stAtom, uint8_t *pucImage, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t MASTER_DATABASE = 0, FIELDS = 255;
    // Without an image there is nothing to turn, which is no error; the head alone is then the
    // record.
    if (!stAtom.Images()) {
        CMF_OutFmtStr(5, TAG, "Master atom data don't have record data, tableid:%d .", stAtom.usTableId);
        return CFG_OK;
    }
    // These images hold slices of a record, and a number may begin in one slice and end in the
    // next, so they can't be turned one by one. CFG_BO_HA_ReverseSysDefaultBakData deals with
    // them.
    if (stAtom.usTableId == TABLE_SYSTEM_DEFAULT) {
        CMF_OutFmtStr(5, TAG, "Default-record systable master-atom  doesn't support byteorder reverse.\r\n");
        return CFG_OK;
    }
    // The description of the fields lives in a block from the heap with room for 255 of them.
    // uiFieldNum starts with that room and is later taken as the number of fields to visit.
    Block<CMF_DB_FIELD> pstFields(NewBlock<CMF_DB_FIELD>(pstLocal, FIELDS));
    if (!pstFields)
        return Fail(CFG_ERR_MALLOC_FAILED, "TblInfo");
    CMF_DB_REF stRef{};
    CMF_DB_TBLINFO stTable{};
    MIM_TBL_INFO stInfo{FIELDS, pstFields.get(), nullptr};
    // The steps build on each other: the reference to the master database first, then the table's
    // record length, then its fields. No image has been touched if one of them fails.
    if (uint32_t uiRet = CMF_DBInfo_InitByType(MASTER_DATABASE, CFG_SESSION_NONE, &stRef)) {
        CMF_OutFmtStr(4, TAG, "Failed to get master db info, uiRet:0x%x", uiRet);
        return uiRet;
    }
    if (uint32_t uiRet = CMF_DBInfo_GetTableInfo(&stRef, stAtom.usTableId, &stTable)) {
        CMF_OutFmtStr(4, TAG, "Failed to get table info, uiRet:0x%x", uiRet);
        return uiRet;
    }
    if (uint32_t uiRet = CMF_DBInfo_GetAllFields(&stRef, stAtom.usTableId, &stInfo.uiFieldNum, stInfo.pstFields)) {
        CMF_OutFmtStr(4, TAG, "Failed to get master systable field infos, tableid:%d , uiRet:0x%x", stAtom.usTableId,
                      uiRet);
        return uiRet;
    }
    // The fields are walked by their stored lengths and not by the end of the image, so an image
    // shorter than the table's record must be refused beforehand.
    if (stAtom.usTableLength < stTable.uiRecLen)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    // Each image is turned on its own, the one before the change first if it is there. A failure
    // in the first leaves the second unturned.
    for (uint32_t uiNo = 0; uiNo < stAtom.Images(); ++uiNo, pucImage += stAtom.usTableLength)
        if (uint32_t uiRet = CFG_BO_DATA_ReverseMasterSystableRec(&stInfo, pucImage)) {
            CMF_OutFmtStr(4, TAG, "Failed to reverse systable record, tableid:%d, uiRet:0x%x", stAtom.usTableId, uiRet);
            return uiRet;
        }
    return CFG_OK;
}

// ---- System defaults: one record of the model in slices, each in an image of its own

struct __attribute__((packed)) DefaultSlice {
    uint32_t uiClassId; // in the first slice
    uint32_t uiNumber;
    uint16_t usIndex;
    uint16_t usNum;
    uint16_t usSpare;
    uint8_t aucData[40];
};
static_assert(sizeof(DefaultSlice) == 54);
// Covers the four numbers up to usNum. The data are left out on purpose, as they are turned in the
// gathered record.
constexpr TurnedField SLICE_HEAD[] = {{0, 4, 2}, {8, 2, 2}};
constexpr uint32_t SLICE_DATA = sizeof(DefaultSlice::aucData);

// The image after the change, if the record has one and is whole.
uint32_t FindSlice(void *pvRec, uint16_t *pusLen, DefaultSlice *&pstBefore, DefaultSlice *&pstAfter)
{
    // Expects the record's head in our own order, and writes *pusLen only on success.
    const auto stAtom = Read<MasterAtom>(pvRec);
    // The pointers below are cast to DefaultSlice, so an image of any other length must not get
    // that far. It also bounds the record to 120 bytes, which makes the later cast to 16 bits
    // harmless.
    if (stAtom.usTableLength != sizeof(DefaultSlice)) {
        CMF_OutFmtStr(4, TAG, "[SysDefaultRec]The table len is invalid, len = %d !\r\n", stAtom.usTableLength);
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DefaultRec");
    }
    if (!stAtom.Images()) {
        CMF_OutFmtStr(4, TAG, "[SysDefaultRec]The dat is invalid, IsHavebefore = %u, IsHaveAfer = %u.\r\n",
                      stAtom.IsHavebefore, stAtom.IsHaveAfer);
        return Fail(CFG_ERR_PARA_INVALID, "DefaultRec");
    }
    auto *pstImage = reinterpret_cast<DefaultSlice *>(static_cast<uint8_t *>(pvRec) + sizeof(MasterAtom));
    // The order matters: the image before the change comes first, and only if it exists does the
    // pointer move on. The one after the change is thus the second image or, standing alone, the
    // first.
    pstBefore = stAtom.IsHavebefore ? pstImage++ : nullptr;
    pstAfter = stAtom.IsHaveAfer ? pstImage : nullptr;
    *pusLen = static_cast<uint16_t>(stAtom.Length());
    return CFG_OK;
}

bool HoldsSlice(const DefaultSlice &stSlice, uint32_t uiSize)
{
    // The buffer must reach to the end of the slice, not just to its beginning: 120 bytes hold the
    // indexes 0 to 2, while index 3 would need 160.
    return (stSlice.usIndex + 1u) * SLICE_DATA <= uiSize;
}

// Whether that many records are there.
bool AreWhole(const uint8_t *pucRec, uint32_t uiNum, uint32_t uiLen)
{
    for (; uiNum; --uiNum) {
        // The head has to fit before its length may be read; the second condition is not evaluated
        // when the first one strikes.
        if (uiLen < sizeof(MasterAtom) || uiLen < Read<MasterAtom>(pucRec).Length())
            return false;
        const uint32_t uiRec = Read<MasterAtom>(pucRec).Length();
        pucRec += uiRec;
        // Can't wrap, as the record was just found to fit.
        uiLen -= uiRec;
    }
    return true;
}

// Runs one function, either gathering or writing back, over all records, and moves on by the
// length it reports. There is no check of the payload's end here, so AreWhole must have passed
// before.
uint32_t EachDefaultRec(void *pvFirst, uint32_t uiNum, void *pvBuf, uint32_t uiSize,
                        decltype(CFG_BO_HA_GetOneSysDefaultRec) *pfn, const char *szItem, CFG_LOCAL_DATA *pstLocal)
{
    auto *pucRec = static_cast<uint8_t *>(pvFirst);
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        uint16_t usLen = 0;
        if (uint32_t uiRet = pfn(pucRec, pvBuf, uiSize, &usLen, pstLocal))
            return Fail(uiRet, szItem);
        pucRec += usLen;
    }
    return CFG_OK;
}

} // namespace

// ---- The walk

const CFG_HA_TBL_REC_REVERSE_ROW g_astHaTblRecReverseFunc[19] = {
    {CFG_HA_TBL_RSLTSEQ, CFG_BO_HA_ReverseRsltSeqTableRec, CFG_BO_HA_CommonPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_INDEX_BOOK, CFG_BO_HA_ReverseSysIndexBookTableRec, CFG_BO_HA_CommonPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_INDEX_MNG, CFG_BO_HA_ReverseIndexMngTableRec, CFG_BO_HA_CommonPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_DIM_ATOM, CFG_BO_HA_ReverseDimAtomRecData, CFG_BO_HA_CommonPreCtlDataReverse, CFG_HA_REVERSE_GO_ON},
    {CFG_HA_TBL_MASTER_ATOM, CFG_BO_HA_ReverseMasterAtomRecData, CFG_BO_HA_MasterAtomPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_OPER_VR, CFG_BO_HA_ReverseOpVRInfoRecData, CFG_BO_HA_OpVrListPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_CFG_FILE, CFG_BO_HA_ReverseCfgFileRecData, CFG_BO_HA_AllCfgFilePreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_CONFIG_ID, CFG_BO_HA_ReverseConfigIDRecData, CFG_BO_HA_ConfigIDPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_SYNC_OBJ, CFG_BO_HA_ReverseSycObjRecData, CFG_BO_HA_SycObjPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_BUILDRUN_VR, CFG_BO_HA_ReverseBuildrunVrRecData, CFG_BO_HA_BuildrunVrPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_BUILDRUN_INST, CFG_BO_HA_ReverseBuildrunVrInstRecData, CFG_BO_HA_BuildrunVrInstPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_SESSION, CFG_BO_HA_ReverseSessionInfoRecData, CFG_BO_HA_AllSessionInfoPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_CKP_SWITCH, CFG_BO_HA_ReverseCkpSwRecData, CFG_BO_HA_CkpSwPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_LOC_VERI, CFG_BO_HA_ReverseLocVeriRecData, CFG_BO_HA_LocVeriPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_CKP_MNG, CFG_BO_HA_ReverseCkpMngTableRec, CFG_BO_HA_CkpMngPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_MIM_VERSION, CFG_BO_HA_ReverseMimVersionRec, CFG_BO_HA_CommonPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_INDEX_FRESH, CFG_BO_HA_ReverseIndexFreshRec, CFG_BO_HA_CommonPreCtlDataReverse, CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_USER_CONFIG, CFG_BO_HA_ReverseUserConfigRecData, CFG_BO_HA_UserConfigRecPreCtlDataReverse,
     CFG_HA_REVERSE_STOP},
    {CFG_HA_TBL_END, nullptr, nullptr, 2},
};

// The result is success only if every record was turned. On failure those already turned are not
// turned back, so the payload may be left in a mixture of both orders.
uint32_t CFG_BO_HA_TableRecReverse(uint32_t uiTableType, uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (uiTableType >= CFG_HA_TBL_END) {
        CMF_OutFmtStr(4, TAG, " Inner HA data table type is invalid, enTableType = %d !\r\n", uiTableType);
        return CFG_ERR_BASE;
    }
    // The search ends at the row CFG_HA_TBL_END. Its function pointers are null, and the check
    // above has already refused that type.
    const CFG_HA_TBL_REC_REVERSE_ROW *pstRow =
        CFG_GetMsgHandlerByTableType(uiTableType, g_astHaTblRecReverseFunc, pstLocal);
    if (!pstRow || !pstRow->pfnRec || !pstRow->pfnCtl || !pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "TableRecReverse");
    uint32_t uiNum = 0, uiRecsLen = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    void *pvFirst = nullptr;
    // From here on the number of records and the first one are known. uiRecsLen stays 0 unless the
    // head's function says that all records share one length.
    if (uint32_t uiRet = pstRow->pfnCtl(pvData, uiLen, uiIsLocalOrder, &uiNum, &usSessionId, &pvFirst, &uiRecsLen))
        return uiRet;

    auto *pucRec = static_cast<uint8_t *>(pvFirst);
    const uint8_t *pucEnd = static_cast<uint8_t *>(pvData) + uiLen;
    bool bOk = true;
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        const auto uiRoom = static_cast<uint32_t>(pucEnd - pucRec);
        // Records that can't tell their size get an equal part: 1660 bytes for two sessions are
        // 830 each. All others are offered the whole room and replace it by what they use. The
        // division is reached only with uiNum above 0.
        uint32_t uiRecLen = uiRecsLen ? uiRecsLen / uiNum : uiRoom;
        uint32_t uiRet = pstRow->pfnRec(pucRec, uiIsLocalOrder, &uiRecLen, pstLocal);
        // A length beyond the end, or none at all, means that the next record can't be found. This
        // is an error even if the record's function was content.
        const bool bCut = uiRecLen > uiRoom || !uiRecLen;
        if (bCut && !uiRet)
            uiRet = CFG_ERR_BAK_DATA_LENGTH;
        if (uiRet) {
            CMF_OutFmtStr(4, TAG,
                          "Failed to reverse  single record of HA data ! currentRecIndex:%d, totalRecNum:%d , "
                          "bOrgDataIsLocalByteOrder:%d, ssnid:%d, rectype: %d, uiRet:0x%x .",
                          uiNo, uiNum, uiIsLocalOrder, usSessionId, uiTableType, uiRet);
            CMF_Diag(pstLocal->ThisCid, uiRet,
                     "TableRecReverse finished(enTableType: %d, enReverseType: %d, uiIndexRec:%d)", uiTableType,
                     pstRow->enReverseType, uiNo);
            // A cut ends the walk whatever the row says. Otherwise the row decides: only dimension
            // atoms are marked to go on, so that one bad atom doesn't hold up the rest; the
            // failure is remembered for the result.
            if (bCut || pstRow->enReverseType == CFG_HA_REVERSE_STOP)
                return CFG_ERR_BUTT;
            bOk = false;
        }
        // Stays within the payload, because a length greater than the room has already ended the
        // walk.
        pucRec += uiRecLen;
    }
    CMF_OutFmtStr(7, TAG, "CFG_BO_HA_TableRecReverse: bReverseOk:%d.\r\n", bOk);
    return bOk ? CFG_OK : CFG_ERR_BUTT;
}

const CFG_HA_TBL_REC_REVERSE_ROW *
CFG_GetMsgHandlerByTableType(uint32_t uiTableType, const CFG_HA_TBL_REC_REVERSE_ROW *pstTbl, CFG_LOCAL_DATA *)
{
    if (!pstTbl) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, CFG_ERR_PARA_NULLPTR);
        return nullptr;
    }
    // The row with CFG_HA_TBL_END closes the table and must stay last: no number of rows is
    // passed, and without it the loop would run on. A type that isn't listed gives null.
    for (; pstTbl->enTableType != CFG_HA_TBL_END; ++pstTbl)
        if (pstTbl->enTableType == uiTableType)
            return pstTbl;
    return nullptr;
}

// ---- Heads: fields, the session's place, the count's place or the size of a record

#define HEAD(name, ...)                                                                                                \
    uint32_t name(void *pvData, uint32_t uiLen, uint32_t uiIsLocalOrder, uint32_t *puiNum, uint16_t *pusSessionId,     \
                  void **ppvFirst, uint32_t *puiRecsLen)                                                               \
    {                                                                                                                  \
        static constexpr HeadForm FORM = __VA_ARGS__;                                                                  \
        Give(puiRecsLen, 0u);                                                                                          \
        return TurnHead(FORM, pvData, uiLen, uiIsLocalOrder, puiNum, pusSessionId, ppvFirst);                          \
    }
// Each head sets the common record length to 0, so its records either have a fixed size or tell
// their own. Where the count is NO_COUNT, the last number is the record's size and has to match
// RECORD further down: 38, 24 and 32. The form for CFG_BO_HA_BuildrunVrPreCtlDataReverse has no
// fields at all: 72 bytes are simply three records.
HEAD(CFG_BO_HA_CommonPreCtlDataReverse, {{0, 2, 2}, 0, 2, 0})
HEAD(CFG_BO_HA_MasterAtomPreCtlDataReverse, {{0, 2, 3}, 0, 4, 0})
HEAD(CFG_BO_HA_OpVrListPreCtlDataReverse, {{0, 2, 1}, 0, NO_COUNT, 38})
HEAD(CFG_BO_HA_AllCfgFilePreCtlDataReverse, {{0, 2, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_ConfigIDPreCtlDataReverse, {{0, 4, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_SycObjPreCtlDataReverse, {{0, 2, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_BuildrunVrPreCtlDataReverse, {{0, 2, 0}, NO_COUNT, NO_COUNT, 24})
HEAD(CFG_BO_HA_BuildrunVrInstPreCtlDataReverse, {{0, 2, 1}, 0, NO_COUNT, 32})
HEAD(CFG_BO_HA_CkpSwPreCtlDataReverse, {{0, 4, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_LocVeriPreCtlDataReverse, {{0, 4, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_CkpMngPreCtlDataReverse, {{0, 2, 1}, NO_COUNT, 0, 0})
HEAD(CFG_BO_HA_UserConfigRecPreCtlDataReverse, {{0, 4, 1}, NO_COUNT, 0, 0})
#undef HEAD

uint32_t CFG_BO_HA_AllSessionInfoPreCtlDataReverse(void *pvData, uint32_t uiLen, uint32_t uiIsLocalOrder,
                                                   uint32_t *puiNum, uint16_t *pusSessionId, void **ppvFirst,
                                                   uint32_t *puiRecsLen)
{
    // The length of a session's record differs between versions and stands nowhere in the record.
    // So the head's function reports the length of all records together, and the walk divides it
    // by the count.
    constexpr HeadForm FORM = {{0, 2, 3}, NO_COUNT, 0, 0};
    constexpr uint32_t HEAD_LEN = 6;
    if (uint32_t uiRet = TurnHead(FORM, pvData, uiLen, uiIsLocalOrder, puiNum, pusSessionId, ppvFirst))
        return uiRet;
    // TurnHead has refused anything shorter than its three numbers, so the subtraction can't wrap.
    Give(puiRecsLen, uiLen - HEAD_LEN);
    return CFG_OK;
}

// ---- Records of fixed size

#define RECORD(name, size, ...)                                                                                        \
    uint32_t name(void *pvRec, uint32_t, uint32_t *puiLen, CFG_LOCAL_DATA *)                                           \
    {                                                                                                                  \
        static constexpr TurnedField FIELDS[] = {__VA_ARGS__};                                                         \
        return TurnRecord(pvRec, puiLen, size, FIELDS);                                                                \
    }
// The size comes first, then place, width and number of the fields. In the first one, twelve
// numbers reach to 48, two short ones to 52 and the last to 56; the byte behind them is no number,
// but it counts for the step to the next record.
RECORD(CFG_BO_HA_ReverseRsltSeqTableRec, 57, {0, 4, 12}, {48, 2, 2}, {52, 4})
RECORD(CFG_BO_HA_ReverseOpVRInfoRecData, 38, {0, 4}, {36, 2})
RECORD(CFG_BO_HA_ReverseCfgFileRecData, 148, {0, 4, 2}, {136, 4, 3})
RECORD(CFG_BO_HA_ReverseConfigIDRecData, 32, {0, 4, 8})
RECORD(CFG_BO_HA_ReverseBuildrunVrRecData, 24, {16, 4, 2})
RECORD(CFG_BO_HA_ReverseBuildrunVrInstRecData, 32, {16, 4, 4})
RECORD(CFG_BO_HA_ReverseCkpSwRecData, 8, {0, 4, 2})
RECORD(CFG_BO_HA_ReverseLocVeriRecData, 12, {0, 4}, {4, 8})
RECORD(CFG_BO_HA_ReverseCkpMngTableRec, 178, {0, 4, 4}, {16, 2}, {18, 4, 40})
RECORD(CFG_BO_HA_ReverseIndexFreshRec, 20, {0, 4, 5})
RECORD(CFG_BO_HA_ReverseUserConfigRecData, 20, {0, 4, 2}, {8, 2}, {16, 4})
#undef RECORD

uint32_t CFG_BO_HA_ReverseMimVersionRec(void *, uint32_t, uint32_t *, CFG_LOCAL_DATA *)
{
    // *puiLen is not changed either, so the record takes all the room that the walk offered.
    return CFG_OK;
}

uint32_t CFG_BO_HA_ReverseSysIndexBookTableRec(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                               CFG_LOCAL_DATA *pstLocal)
{
    // The room is compared with the record's size here, before the data model gets to touch the
    // record; the same goes for the index management below.
    if (*puiLen < sizeof(MIM_IDXBOOK_REC))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "IndexBook");
    return MIM_ByteOrder_ReverseSysIndexBookTableRec(pvRec, uiIsLocalOrder, puiLen, pstLocal);
}

uint32_t CFG_BO_HA_ReverseIndexMngTableRec(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                           CFG_LOCAL_DATA *pstLocal)
{
    if (*puiLen < sizeof(MIM_IDXMNG_REC))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "IndexMng");
    return MIM_ByteOrder_ReverseIndexMngTableRec(pvRec, uiIsLocalOrder, puiLen, pstLocal);
}

uint32_t CFG_BO_HA_ReverseSessionInfoRecData(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen, CFG_LOCAL_DATA *)
{
    // *puiLen is only read: it is the equal part that the walk has worked out, and it also decides
    // which of the later fields the record has.
    return CFG_BO_DATA_ReverseCfgSessionTblStruct(pvRec, uiIsLocalOrder, *puiLen);
}

// ---- Records that tell their own size

uint32_t CFG_BO_HA_ReverseSycObjRecData(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                        CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t HEAD_LEN = 6, LEN_AT = 4;
    // A number and, at 4, the length of the message behind the head, which does not count the
    // head: with 10 there, the record takes 16 bytes.
    constexpr TurnedField FIELDS[] = {{0, 4}, {LEN_AT, 2}};
    if (*puiLen < HEAD_LEN)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "SycObj");
    auto *pucRec = static_cast<uint8_t *>(pvRec);
    // The length must be read in our own order, so the head is turned before the reading or after
    // it, but once in either direction.
    if (!uiIsLocalOrder)
        Turn(pucRec, HEAD_LEN, FIELDS);
    const auto usLen = Read<uint16_t>(pucRec + LEN_AT);
    if (uiIsLocalOrder)
        Turn(pucRec, HEAD_LEN, FIELDS);
    // Subtracts from the room, which is at least six by now, instead of adding to a length that
    // came with the data.
    if (*puiLen - HEAD_LEN < usLen)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "SycObj");
    *puiLen = HEAD_LEN + usLen;
    // The message has a form of its own, which the data model knows; it gets the same direction as
    // the head.
    return MIM_ReverseAppcfgiMsg(pucRec + HEAD_LEN, usLen, uiIsLocalOrder, pstLocal);
}

uint32_t CFG_BO_HA_ReverseAtomTableRec(void *pvRec)
{
    // Only the 32 bytes in front of usOp are concerned; the numbers from 20 to 28 are not in the
    // list and stay.
    constexpr TurnedField FIELDS[] = {{0, 4, 5}, {28, 4}};
    Turn(pvRec, sizeof(DimAtom), FIELDS);
    return CFG_OK;
}

uint32_t CFG_BO_HA_ReverseTlvAtomBlock(void *pvBlock)
{
    // Places count from uiClassId. usSpare, two bytes further on, is not turned.
    constexpr TurnedField FIELDS[] = {{0, 4}, {4, 2}};
    Turn(pvBlock, sizeof(DimAtom) - DIM_ATOM_COUNTED, FIELDS);
    return CFG_OK;
}

uint32_t CFG_BO_HA_ReverseDimAtomRecData(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                         CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SHORTEST = sizeof(DimAtom) - DIM_ATOM_COUNTED;
    // Kept aside, because *puiLen is about to become the length of this atom.
    const uint32_t uiRoom = *puiLen;
    if (uiRoom < sizeof(DimAtom))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DimAtom");
    // Runs for both directions at once, as nothing in this part is read. The rest of the head
    // waits for its turn below.
    CFG_BO_HA_ReverseAtomTableRec(pvRec);
    if (!uiIsLocalOrder)
        TurnAtomHead(pvRec);
    const auto stAtom = Read<DimAtom>(pvRec);
    *puiLen = DIM_ATOM_COUNTED + stAtom.usLen;
    // Fewer than eight bytes would not even hold the class and its neighbours, and would make the
    // room in TurnAtomRow wrap. The length 0 tells the walk to stop, although atoms are otherwise
    // allowed to fail one by one.
    if (stAtom.usLen < SHORTEST || *puiLen > uiRoom) {
        *puiLen = 0; // where the next one is can't be told
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DimAtom");
    }
    const uint32_t uiRet = TurnAtomRow(stAtom, static_cast<uint8_t *>(pvRec) + sizeof(stAtom), pstLocal);
    // TurnAtomRow worked with a copy of the head, so it could not be misled by this. It also
    // happens when the row failed, as the walk may go on to the next atom.
    if (uiIsLocalOrder)
        TurnAtomHead(pvRec);
    return uiRet;
}

uint32_t CFG_BO_HA_ReverseMasterAtomRecData(void *pvRec, uint32_t uiIsLocalOrder, uint32_t *puiLen,
                                            CFG_LOCAL_DATA *pstLocal)
{
    // The room is needed again below, after *puiLen has been replaced by the length that the head
    // gives.
    const uint32_t uiRoom = *puiLen;
    if (uiRoom < sizeof(MasterAtom))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    if (!uiIsLocalOrder)
        Turn(pvRec, uiRoom, MASTER_ATOM_HEAD);
    const auto stAtom = Read<MasterAtom>(pvRec);
    *puiLen = stAtom.Length();
    // Must come before the images are touched: their number and length are taken from the record
    // itself.
    if (*puiLen > uiRoom)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    if (uint32_t uiRet = TurnImages(stAtom, static_cast<uint8_t *>(pvRec) + sizeof(stAtom), pstLocal))
        return uiRet;
    if (uiIsLocalOrder)
        Turn(pvRec, uiRoom, MASTER_ATOM_HEAD);
    return CFG_OK;
}

// ---- Fields by their type in the database

const CFG_DATATYPE_REVERSE_ROW g_astDBDatatypeReverseFunc[7] = {
    {11, CFG_BO_ReverseByDBUint32}, {14, CFG_BO_ReverseByDBUint32}, {10, CFG_BO_ReverseByDBUint16},
    {13, CFG_BO_ReverseByDBUint16}, {9, CFG_BO_ReverseIgnore},      {12, CFG_BO_ReverseIgnore},
    {7, CFG_BO_ReverseIgnore},
};

uint32_t CFG_BO_ReverseByDBUint32(void *pvField)
{
    // Reversing single bytes works at any address, which matters because fields lie one behind the
    // other without padding. The field must have its four bytes; no length is passed.
    std::reverse(static_cast<uint8_t *>(pvField), static_cast<uint8_t *>(pvField) + sizeof(uint32_t));
    return CFG_OK;
}

uint32_t CFG_BO_ReverseByDBUint16(void *pvField)
{
    std::reverse(static_cast<uint8_t *>(pvField), static_cast<uint8_t *>(pvField) + sizeof(uint16_t));
    return CFG_OK;
}

uint32_t CFG_BO_ReverseIgnore(void *)
{
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseByDBDataType(uint8_t ucDataType, void *pvField)
{
    // The table knows seven types: 11 and 14 are turned with four bytes, 10 and 13 with two, while
    // 9, 12 and 7 stay as they are.
    for (const CFG_DATATYPE_REVERSE_ROW &stRow : g_astDBDatatypeReverseFunc)
        if (stRow.uiDataType == ucDataType)
            return stRow.pfn(pvField);
    // A type that isn't listed is an error and not passed over in silence, as it might be a number
    // that would then reach the other side in the wrong order.
    CMF_OutFmtStr(4, TAG,
                  "Failed to find proc function of DB datatype(%d) to  reverse byteorder, please check if it's not "
                  "supported !",
                  ucDataType);
    return CFG_ERR_BASE;
}

uint32_t CFG_BO_DATA_ReverseMasterSystableRec(const MIM_TBL_INFO *pstInfo, void *pvRec)
{
    // The place of a field is the sum of the stored lengths before it: with 4, 2 and 32 the fields
    // begin at 0, 4 and 6.
    auto *pucField = static_cast<uint8_t *>(pvRec);
    uint32_t uiResult = CFG_OK;
    for (uint32_t uiNo = 0; uiNo < pstInfo->uiFieldNum; ++uiNo) {
        const CMF_DB_FIELD &stField = pstInfo->pstFields[uiNo];
        if (CFG_BO_DATA_ReverseByDBDataType(stField.ucType, pucField)) {
            CMF_OutFmtStr(4, TAG, "Failed to reverse systable field , fid:%d , fiddatatype:%d", uiNo + 1,
                          stField.ucType);
            uiResult = CFG_ERR_BASE;
        }
        // Moves on even behind a field that failed, so the others are still turned; the failure is
        // kept for the result.
        pucField += stField.usStoredLen;
    }
    return uiResult;
}

// ---- The other board's order

uint32_t CFG_GetPeerByteOrder(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM), uiOrder = CFG_PEER_ORDER_UNKNOWN;
    QEB_COMP_INS stInstance{};
    // Two steps: the partner's component id leads to the board it runs on, and the board to its
    // byte order.
    if (uint32_t uiRet = CMF_QueryCompInsByLrAndCid(uiLrID, uiVrID, pstLocal->PeerCid, &stInstance))
        return Fail(uiRet, "QueryCompIns");
    if (uint32_t uiRet = CMF_GetByteOrderByLocid(stInstance.uiBoard, &uiOrder))
        return Fail(uiRet, "GetByteOrder");
    // Written only when both queries succeeded; after a failure the order known before remains in
    // force.
    pstLocal->uiPeerByteOrder = uiOrder;
    return CFG_OK;
}

// ---- System defaults for a standby of the other order

uint32_t CFG_BO_HA_ReverseSysDefaultBakData(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // The payload is in our own order here, so its numbers are read as they lie. The head has the
    // session at 0 and the count at 4, and this function leaves it as it is.
    constexpr uint32_t HEAD_LEN = 6, NUM_AT = 4;
    auto *pucData = static_cast<uint8_t *>(pvData);
    if (uiLen < HEAD_LEN + sizeof(MasterAtom))
        return CFG_OK;
    // The table of the first record decides for the whole payload. For another table, or a peer of
    // the same order, nothing is changed and the answer is success.
    if (!CFG_BO_HA_IsNeedReverseSysDefault(pucData + HEAD_LEN, pstLocal)) {
        CFG_DEBUG("[SysDefaultBakData]usSessionID = %u\r\n", Read<uint16_t>(pucData));
        return CFG_OK;
    }
    const auto usNum = Read<uint16_t>(pucData + NUM_AT);
    // All records are checked before the first is changed, since the functions that follow trust
    // the lengths they find.
    if (!AreWhole(pucData + HEAD_LEN, usNum, uiLen - HEAD_LEN))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DefaultRec");
    return CFG_BO_HA_ReverseSysDefaultRec(pucData + HEAD_LEN, usNum, pstLocal);
}

bool CFG_BO_HA_IsNeedReverseSysDefault(const void *pvTableId, CFG_LOCAL_DATA *pstLocal)
{
    // A record begins with its table's number, so a pointer to the record serves as one to the
    // number.
    if (Read<uint16_t>(pvTableId) != TABLE_SYSTEM_DEFAULT)
        return false;
    // An order that is not known counts as the same, so nothing is turned until
    // CFG_GetPeerByteOrder has found a different one.
    if (pstLocal->uiPeerByteOrder != CFG_PEER_ORDER_SAME && pstLocal->uiPeerByteOrder != CFG_PEER_ORDER_UNKNOWN)
        return true;
    CFG_DEBUG("[SysDefaultRec]the peer byteorder %u is the same\r\n", pstLocal->uiPeerByteOrder);
    return false;
}

bool CFG_BO_HA_IsNeedReverseRecData(const void *pvRec, uint32_t *puiClassId)
{
    // True only if the record is sound and has an image after the change. The class is taken from
    // that image, so the first record handed in must be the first slice. The const is cast away
    // for FindSlice alone, which only reads.
    DefaultSlice *pstBefore = nullptr, *pstAfter = nullptr;
    uint16_t usLen = 0;
    if (FindSlice(const_cast<void *>(pvRec), &usLen, pstBefore, pstAfter) || !pstAfter)
        return false;
    *puiClassId = pstAfter->uiClassId;
    CFG_DEBUG("[SysDefaultRec]uiClassId = 0x%x\r\n", *puiClassId);
    return true;
}

// Gathers the slices, turns the record in one piece and spreads it again. Slices can't be turned
// one by one: a number of four bytes at 38 has two bytes in slice 0 and two in slice 1.
uint32_t CFG_BO_HA_ReverseSysDefaultRec(void *pvFirst, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    Block<uint8_t> pucBuf;
    uint32_t uiSize = 0, uiClassId = 0;
    // If the first record has no image after the change, there is no buffer and uiSize stays 0.
    // Only the heads of the slices are then turned, and a later record that does have such an
    // image is refused by HoldsSlice, before anything is copied from null.
    if (CFG_BO_HA_IsNeedReverseRecData(pvFirst, &uiClassId)) {
        MIM_CLASS_INFO stInfo{};
        if (uint32_t uiRet = CMF_GetCfgClassInfo(uiClassId, &stInfo, pstLocal))
            return Fail(uiRet, "CfgClassInfo");
        const uint32_t uiRecLen = (stInfo.usWords + 1u) * WORD + stInfo.uiRecLen;
        // Room for the whole record of the class, rounded up to full slices, and for every slice
        // that came, whichever is more. Two words and a record of 100 bytes make 12 + 100 = 112,
        // hence three slices or 120 bytes; if four records came, it is 160.
        uiSize = std::max(uiNum, (uiRecLen + SLICE_DATA - 1) / SLICE_DATA) * SLICE_DATA;
        pucBuf.reset(NewBlock<uint8_t>(pstLocal, uiSize));
        if (!pucBuf)
            return Fail(CFG_ERR_MALLOC_FAILED, "DefaultRec");
        // All slices must be gathered before the second pass below, because that one turns
        // usIndex, by which a slice finds its place in the buffer.
        if (uint32_t uiRet = EachDefaultRec(pvFirst, uiNum, pucBuf.get(), uiSize, CFG_BO_HA_GetOneSysDefaultRec,
                                            "GetDefaultRec", pstLocal))
            return uiRet;
        if (uint32_t uiRet = MIM_Byteorder_ReverseDimCfgClassRec(&stInfo, 0, 1, pucBuf.get(), pstLocal))
            return Fail(uiRet, "ReverseDimCfg");
    }
    // Also runs without a buffer, as the heads of the slices have to be turned in any case.
    return EachDefaultRec(pvFirst, uiNum, pucBuf.get(), uiSize, CFG_BO_HA_SetOneSysDefaultRec, "SetDefaultRec",
                          pstLocal);
}

uint32_t CFG_BO_HA_GetOneSysDefaultRec(void *pvRec, void *pvBuf, uint32_t uiSize, uint16_t *pusLen, CFG_LOCAL_DATA *)
{
    DefaultSlice *pstBefore = nullptr, *pstAfter = nullptr;
    if (uint32_t uiRet = FindSlice(pvRec, pusLen, pstBefore, pstAfter))
        return uiRet;
    // A record without an image after the change adds nothing to the buffer; its length is already
    // set, so the pass moves on.
    if (!pstAfter)
        return CFG_OK;
    // usIndex comes from the payload, so it is checked against the buffer before it becomes an
    // address.
    if (!HoldsSlice(*pstAfter, uiSize))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DefaultRec");
    memcpy(static_cast<uint8_t *>(pvBuf) + pstAfter->usIndex * SLICE_DATA, pstAfter->aucData, SLICE_DATA);
    return CFG_OK;
}

uint32_t CFG_BO_HA_SetOneSysDefaultRec(void *pvRec, void *pvBuf, uint32_t uiSize, uint16_t *pusLen, CFG_LOCAL_DATA *)
{
    DefaultSlice *pstBefore = nullptr, *pstAfter = nullptr;
    if (uint32_t uiRet = FindSlice(pvRec, pusLen, pstBefore, pstAfter))
        return uiRet;
    // Of the image before the change only the four numbers of the head are turned; its data were
    // not gathered.
    if (pstBefore)
        Turn(pstBefore, sizeof(*pstBefore), SLICE_HEAD);
    if (!pstAfter)
        return CFG_OK;
    if (!HoldsSlice(*pstAfter, uiSize))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DefaultRec");
    // The data go back first, while usIndex can still be read; the head of the slice is turned
    // last.
    memcpy(pstAfter->aucData, static_cast<uint8_t *>(pvBuf) + pstAfter->usIndex * SLICE_DATA, SLICE_DATA);
    Turn(pstAfter, sizeof(*pstAfter), SLICE_HEAD);
    return CFG_OK;
}
