/*
 * Turns the numbers inside HA payloads, in place, between this board's byte order and the other
 * one. Payloads of fixed form are described by tables of places, which macros bind to handlers of
 * one common signature; the others go to the walk over table records, to the data model, or to
 * functions that turn a structure together with those inside it. Turning a field twice restores
 * it, so fixed fields need no direction. Where a count, a length or a table's number is read on
 * the way, uiIsLocalOrder tells whether that happens before or after the turn.
 */
#include "ha/byte_order/payload_order.h"

#include <cstring>

#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/field_order.h"
#include "ha/byte_order/table_order.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/model/byte_order.h"
#include "platform/model/class.h"

namespace
{

// Turn compares the end of a field with the length. A place of 16 bits plus at most 255 fields of
// 255 bytes stays far below this value, so with it the check never holds a field back.
constexpr uint32_t WHOLE = UINT32_MAX; // of structures that the caller has in full

// ---- Where the fields of more than one byte are

constexpr TurnedField YEAR[] = {{0, 2}};
// An entry is place, width, and how many follow each other: {12, 4, 3} below stands for numbers at
// 12, 16 and 20. Bytes that no entry names stay as they are. Turn gives up at the first field that
// doesn't fit, so entries have to go by rising place; a low one listed behind a high one would be
// missed in a short structure.
constexpr TurnedField TIMER[] = {{4, 4}, {12, 4}, {16, 4}};
constexpr TurnedField TIME_STAMP[] = {{0, 4}, {4, 2}, {12, 4, 3}};
constexpr TurnedField SESSION_ID[] = {{0, 2}};
constexpr TurnedField WORD[] = {{0, 4}};
constexpr TurnedField TWO_WORDS[] = {{0, 4, 2}};
constexpr TurnedField THREE_WORDS[] = {{0, 4, 3}};
constexpr TurnedField DEP_START[] = {{0, 2}, {2, 4}};
constexpr TurnedField DEP_END[] = {{0, 2}, {4, 4}};
constexpr TurnedField DELETED_FILE[] = {{0, 4, 2}, {8, 2, 2}, {12, 4}};
constexpr TurnedField FILE_RECORD[] = {{0, 4, 2}, {136, 4, 3}};
// 88 numbers of four bytes fill the first 352 bytes; the two bytes at 354 belong to no entry, and
// the last two numbers end at 364.
constexpr TurnedField CHECKPOINTS[] = {{0, 4, 88}, {352, 2}, {356, 4, 2}};
constexpr TurnedField ROLLBACK[] = {{8, 4, 8}, {296, 4}, {300, 2, 2}, {304, 4, 7}, {412, 4}, {420, 4}, {424, 2, 2}};
// Ends at 48, where CFG_BO_DATA_ReverseCfgVsEditStruct finds its first time stamp.
constexpr TurnedField VS_CONTAINER[] = {{0, 4, 3}, {44, 4}};
constexpr TurnedField CPU_LIMIT_CLASS[] = {{0, 2, 2}, {4, 4, 2}};
constexpr TurnedField DB_STATE[] = {{0, 2, 2}, {4, 4, 3}};
constexpr TurnedField CYCLE_CKP[] = {{0, 2}, {8, 4, 2}, {16, 2, 2}, {20, 4, 2}};
constexpr TurnedField PUB_DIM_NO[] = {{0, 2}, {4, 4, 2}};
constexpr TurnedField USER_LOCK[] = {{0, 4, 4}, {16, 2}, {24, 2}};
constexpr TurnedField UNSAVED[] = {{0, 4, 6}};
constexpr TurnedField CHANGE_RECORD[] = {{12, 4}, {20, 2}};
// Must agree with the layout of TableHead: two reserved numbers, the table's number at 8, the
// count of rows at 10 and their length at 12.
constexpr TurnedField TABLE_HEAD[] = {{0, 4, 2}, {8, 2, 2}, {12, 4}};

// A session's record. The parts behind the first 752 bytes came later.
constexpr TurnedField SESSION_SYSTEM[] = {{0, 2, 2}, {4, 4, 6}};
// Places counted from the start of a session's record. SESSION_INFO below counts from INFO_AT
// instead: its last entry, seven numbers at 322, lies at 322 + 28 = 350 in the record and ends at
// 378, just where the transaction begins.
constexpr uint32_t INFO_AT = 28, TERMINAL_AT = 290, CREATED_AT = 326, TRANSACTION_AT = 378;
constexpr TurnedField SESSION_INFO[] = {{0, 4, 2}, {306, 2, 2}, {310, 4, 2}, {322, 4, 7}};
constexpr TurnedField CKP_SESSION[] = {{0, 4}, {4, 2}};
constexpr TurnedField SESSION_TIMES[] = {{730, 4}, {738, 2}, {745, 2}};
// A field that only longer records have. The threshold is the length of the whole record, not the
// end of the field: a record of 800 bytes does have bytes at 772, but they are left alone, since
// that field counts only from 829 bytes on.
struct SessionTail {
    uint32_t uiFrom; // of records that long
    TurnedField stField;
};
constexpr SessionTail SESSION_TAIL[] = {
    {829, {772, 4}}, {833, {776, 4}}, {837, {782, 2, 3}}, {877, {812, 4}}, {833, {832, 4}}, {837, {836, 4}},
};
constexpr SessionTail SESSION_EXTENSION[] = {{1289, {1157, 4}}, {1293, {1161, 4}}};
// Two numbers of two bytes stand in front of the record when a single session is sent.
constexpr uint32_t SESSION_REC_AT = 4;

// A structure inside another one, as far as that reaches.
void TurnInner(void *pvData, uint32_t uiLen, uint32_t uiAt, CFG_BO_DATA_FN *pfnTurn)
{
    // The comparison comes first because the difference is unsigned: with 20 bytes and a place of
    // 28 it would become a huge length. The inner function gets only what is left, so it stops at
    // the same end as the outer one.
    if (uiAt < uiLen)
        pfnTurn(static_cast<uint8_t *>(pvData) + uiAt, uiLen - uiAt);
}

// In network order a number is read after it was turned, in our own before.
uint32_t TurnCount(uint8_t *pucField, uint32_t uiIsLocalOrder)
{
    // Example on a little-endian board: a count of 2 from the other side lies as 00 00 00 02,
    // reads as 0x02000000 and is 2 only after the swap. One of our own reads as 2 at once and has
    // to be kept before the swap spoils it. The copies through memcpy make the address free of any
    // alignment.
    uint32_t uiBefore, uiAfter;
    memcpy(&uiBefore, pucField, sizeof(uiBefore));
    uiAfter = __builtin_bswap32(uiBefore);
    memcpy(pucField, &uiAfter, sizeof(uiAfter));
    return uiIsLocalOrder ? uiBefore : uiAfter;
}

// A count at uiCountAt, then entries of uiSize bytes that begin with uiWords numbers.
void TurnEntries(void *pvData, uint32_t uiLen, uint32_t uiIsLocalOrder, uint32_t uiCountAt, uint32_t uiSize,
                 uint8_t ucWords)
{
    // Without room for the count there are no entries either, and the payload stays untouched.
    if (uiLen < uiCountAt + sizeof(uint32_t))
        return;
    auto *pucData = static_cast<uint8_t *>(pvData);
    const uint32_t uiNum = TurnCount(pucData + uiCountAt, uiIsLocalOrder);
    const TurnedField stWords{0, 4, ucWords};
    uint32_t uiAt = uiCountAt + sizeof(uint32_t);
    // The count is not believed beyond the bytes that are there. With 28 bytes, a count at 0 that
    // says 5 and entries of 12 bytes, the entries at 4 and 16 are turned; at 28 nothing is left
    // and the loop ends. uiAt never passes uiLen, so the subtraction can't wrap.
    for (uint32_t uiNo = 0; uiNo < uiNum && uiLen - uiAt >= uiSize; ++uiNo, uiAt += uiSize)
        Turn(pucData + uiAt, uiSize, {&stWords, 1});
}

// ---- Rows of tables that are no part of the database's file

bool FindTemporaryClass(uint16_t usTableId, MIM_CLASS_INFO &stInfo, uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // Three steps, each needing the result of the one before: the master database, the class that
    // belongs to the table's number, and that class's description. The first failure skips the
    // rest and leaves its code in uiRet, which the caller hands on.
    uint32_t uiMasterDbId = CFG_DB_NONE, uiClassId = 0;
    if ((uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal)))
        CMF_OutFmtStr(4, "BYTEORDER", "Failed to get master DB id , uiRet:0x%x , uiMasterDBId: %d", uiRet,
                      uiMasterDbId);
    else if ((uiRet = MIM_LIB_GetDimCidByDBTblId(uiMasterDbId, usTableId, &uiClassId)))
        CMF_OutFmtStr(4, "BYTEORDER", "Failed to get classid match  to RDB temp tableid(%d) from master ,uiRet:0x%x .",
                      usTableId, uiRet);
    else if ((uiRet = MIM_LIB_GetCfgClassInfo(uiMasterDbId, uiClassId, &stInfo, pstLocal)))
        CMF_OutFmtStr(4, "BYTEORDER", "Failed to get classinfo from master, masterid:%d , classid:0x%x ,uiRet:0x%x .",
                      uiMasterDbId, uiClassId, uiRet);
    return uiRet == CFG_OK;
}

// Packed, because it is copied straight out of the payload and the rows are looked for right
// behind its 16 bytes.
struct __attribute__((packed)) TableHead {
    uint32_t auiRes[2];
    uint16_t usTableId, usNum;
    uint32_t uiRecLen;
};
static_assert(sizeof(TableHead) == 16);

uint32_t TurnRows(uint8_t *pucRows, uint32_t uiLen, const TableHead &stHead, uint32_t uiIsLocalOrder,
                  CFG_LOCAL_DATA *pstLocal)
{
    // The class has to be known before any row is touched, as it alone tells where a row's numbers
    // are.
    MIM_CLASS_INFO stInfo{};
    uint32_t uiResult = CFG_OK;
    if (!FindTemporaryClass(stHead.usTableId, stInfo, uiResult, pstLocal))
        return uiResult;
    // The product is formed in 64 bits, since a length of 32 bits times a count of 16 bits may
    // overflow. A row must also hold what the class makes of it: a record of 20 bytes with two
    // words needs 20 + 3 * 4 = 32. If either check strikes, a table without rows still counts as
    // success.
    if (uint64_t{stHead.usNum} * stHead.uiRecLen > uiLen ||
        stHead.uiRecLen < stInfo.uiRecLen + (stInfo.usWords + 1u) * sizeof(uint32_t))
        return stHead.usNum ? Fail(CFG_ERR_BAK_DATA_LENGTH, "TmpTbl") : CFG_OK;
    // The step is the length named in the head, which may be more than the class needs. A row that
    // fails doesn't stop the others; the code of the last failure is what comes back.
    for (uint32_t uiNo = 0; uiNo < stHead.usNum; ++uiNo, pucRows += stHead.uiRecLen)
        if (uint32_t uiRet = MIM_Byteorder_ReverseDimCfgClassRec(&stInfo, 0, 0, pucRows, pstLocal)) {
            CMF_OutFmtStr(4, "BYTEORDER",
                          "Failed to reverse  tmptbl  single record of HA data ! currentRecIndex:%d, totalRecNum:%d , "
                          "bOrgDataIsLocalByteOrder:%d,  uiRet:0x%x .",
                          uiNo, stHead.usNum, uiIsLocalOrder, uiRet);
            uiResult = uiRet;
        }
    return uiResult;
}

} // namespace

// ---- Payloads of fixed fields

#define PAYLOAD(name, fields)                                                                                          \
    uint32_t name(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)                                            \
    {                                                                                                                  \
        Turn(pvData, uiLen, fields);                                                                                   \
        return CFG_OK;                                                                                                 \
    }
// Binds a structure's function to the signature of a payload handler; here the length goes in
// front of the data, there behind it. The direction is dropped, because such a structure is turned
// alike both ways.
#define PAYLOAD_IS(name, structure)                                                                                    \
    uint32_t name(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)                                            \
    {                                                                                                                  \
        return structure(pvData, uiLen);                                                                               \
    }
// For payloads that are handed on as they came, with success.
#define UNTURNED(name)                                                                                                 \
    uint32_t name(uint32_t, void *, uint32_t, CFG_LOCAL_DATA *)                                                        \
    {                                                                                                                  \
        return CFG_OK;                                                                                                 \
    }
// For payloads made of a head and records: the type picks the row of g_astHaTblRecReverseFunc that
// knows both. The direction is needed there to read counts and lengths.
#define TABLE(name, type)                                                                                              \
    uint32_t name(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder, CFG_LOCAL_DATA *pstLocal)                     \
    {                                                                                                                  \
        return CFG_BO_HA_TableRecReverse(type, uiLen, pvData, uiIsLocalOrder, pstLocal);                               \
    }
// For structures that read something on their way and so must know the direction. Mind the order
// of the arguments: direction first, then length, both of them uint32_t, so the compiler would not
// notice an exchange.
#define DIRECTED(name, structure)                                                                                      \
    uint32_t name(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder, CFG_LOCAL_DATA *)                             \
    {                                                                                                                  \
        return structure(pvData, uiIsLocalOrder, uiLen);                                                               \
    }
// Structures of fixed fields, in the form that TurnInner and PAYLOAD_IS can call.
#define STRUCTURE(name, fields)                                                                                        \
    uint32_t name(void *pvData, uint32_t uiLen)                                                                        \
    {                                                                                                                  \
        Turn(pvData, uiLen, fields);                                                                                   \
        return CFG_OK;                                                                                                 \
    }

// None of these touches its payload. Three of the session handlers have a namesake ending in _New
// further down, which does turn the records; exchanging the two changes the bytes.
UNTURNED(CFG_BO_HA_IgnoreReverse)
UNTURNED(CFG_BO_HA_CreateSessionReverse)
UNTURNED(CFG_BO_HA_CreateAllUserSessionReverse)
UNTURNED(CFG_BO_HA_CreateUpdateSessionStateReverse)
UNTURNED(CFG_BO_HA_UpdateSessionTransReverse)

PAYLOAD(CFG_BO_HA_DeleteSessionReverse, SESSION_ID)
PAYLOAD(CFG_BO_HA_DelTmpSessionReverse, SESSION_ID)
PAYLOAD(CFG_BO_HA_CreateDepDbReverse, DEP_START)
PAYLOAD(CFG_BO_HA_NewCfgFileReverse, FILE_RECORD)
PAYLOAD(CFG_BO_HA_DeleteSycObjIDReverse, WORD)
PAYLOAD(CFG_BO_HA_CreateSycObjIDReverse, WORD)
PAYLOAD(CFG_BO_HA_ClearCkpReverse, WORD)
PAYLOAD(CFG_BO_HA_DelReplaceFileReverse, WORD)
PAYLOAD(CFG_BO_HA_RdbVerifyInfoReverse, TWO_WORDS)
PAYLOAD(CFG_BO_HA_SmoothStatusBakReverse, WORD)
PAYLOAD(CFG_BO_HA_IssuStateReverse, TWO_WORDS)
PAYLOAD(CFG_BO_HA_DelCycleCkpReverse, WORD)
PAYLOAD(CFG_BO_HA_CycleCkpCbReverse, CYCLE_CKP)
PAYLOAD(CFG_BO_HA_VsResetReverse, THREE_WORDS)
PAYLOAD(CFG_BO_HA_ReversePubDimNoRecData, PUB_DIM_NO)
PAYLOAD(CFG_BO_HA_MaxVsysidReverse, WORD)
PAYLOAD(CFG_BO_HA_FinalRestoreTypeReverse, WORD)
PAYLOAD(CFG_BO_HA_DIffCkpCbReverse, CHANGE_RECORD)

PAYLOAD_IS(CFG_BO_HA_DestroyDepReverse, CFG_BO_DATA_ReverseCommitEndBakStruct)
PAYLOAD_IS(CFG_BO_HA_BakRDBReverse, CFG_BO_DATA_ReverseBakDataCopyFile)
PAYLOAD_IS(CFG_BO_HA_BakStartupFileReverse, CFG_BO_DATA_ReverseBakDataCopyFile)
PAYLOAD_IS(CFG_BO_HA_BakCommFileReverse, CFG_BO_DATA_ReverseBakDataCopyFile)
PAYLOAD_IS(CFG_BO_HA_BakReplaceFileReverse, CFG_BO_DATA_ReverseBakDataCopyFile)
PAYLOAD_IS(CFG_BO_HA_DeleteCfgFileReverse, CFG_BO_DATA_ReverseSetDefaultStartupBakStruct)
PAYLOAD_IS(CFG_BO_HA_DelCkpReverse, CFG_BO_DATA_ReverseCfgBakUpCkpStruct)
PAYLOAD_IS(CFG_BO_HA_RollbackHandleReverse, CFG_BO_DATA_ReverseRollbackHandleStruct)
PAYLOAD_IS(CFG_BO_HA_EditVsReverse, CFG_BO_DATA_ReverseCfgVsEditStruct)
PAYLOAD_IS(CFG_BO_HA_TestRunHandleReverse, CFG_BO_DATA_ReverseTestRunHandleStruct)
PAYLOAD_IS(CFG_BO_HA_BakCpuLimitReverse, CFG_BO_DATA_ReverseCpuLimitData)
PAYLOAD_IS(CFG_BO_HA_DbStateReverse, CFG_BO_DATA_ReverseDbState)
PAYLOAD_IS(CFG_BO_HA_VsRecoverRsltReverse, CFG_BO_DATA_ReverseVsRecoverRslt)
PAYLOAD_IS(CFG_BO_HA_DcnProtectReverse, CFG_BO_DATA_ReverseDcnProtectState)
PAYLOAD_IS(CFG_BO_HA_VsLoginRiskSavTipsFlgReverse, CFG_BO_DATA_ReverseVsLoginRiskSavTipFlgs)
PAYLOAD_IS(CFG_BO_HA_VsUserNameLockReverse, CFG_BO_DATA_UserNameLockReverse)
PAYLOAD_IS(CFG_BO_HA_ClearIfCfgRsltReverse, CFG_BO_DATA_ClearIfCfgRsltReverse)
PAYLOAD_IS(CFG_BO_HA_SaveRestoreReverse, CFG_BO_DATA_ReverseSaveRestoreBak)
PAYLOAD_IS(CFG_BO_HA_UnsavedReverse, CFG_BO_DATA_ReverseUnsavedBak)
PAYLOAD_IS(CFG_BO_HA_ActiveAlarmReverse, CFG_BO_DATA_ReverseActiveAlarmBakNode)

TABLE(CFG_BO_HA_CreateRsltReverse, CFG_HA_TBL_RSLTSEQ)
TABLE(CFG_BO_HA_DimAtomDataReverse, CFG_HA_TBL_DIM_ATOM)
TABLE(CFG_BO_HA_CreateIndexBookReverse, CFG_HA_TBL_INDEX_BOOK)
TABLE(CFG_BO_HA_CreateIndexMngReverse, CFG_HA_TBL_INDEX_MNG)
TABLE(CFG_BO_HA_UpdateMasterAtomReverse, CFG_HA_TBL_MASTER_ATOM)
TABLE(CFG_BO_HA_GlobalMasterAtomReverse, CFG_HA_TBL_MASTER_ATOM)
TABLE(CFG_BO_HA_RestoreOpVrListReverse, CFG_HA_TBL_OPER_VR)
TABLE(CFG_BO_HA_AllCfgFileReverse, CFG_HA_TBL_CFG_FILE)
TABLE(CFG_BO_HA_ConfigIDReverse, CFG_HA_TBL_CONFIG_ID)
TABLE(CFG_BO_HA_CreateSycObjReverse, CFG_HA_TBL_SYNC_OBJ)
TABLE(CFG_BO_HA_UpdateBuildrunVrReverse, CFG_HA_TBL_BUILDRUN_VR)
TABLE(CFG_BO_HA_UpdateBuildrunVrInstReverse, CFG_HA_TBL_BUILDRUN_INST)
TABLE(CFG_BO_HA_CreateAllUserSessionReverse_New, CFG_HA_TBL_SESSION)
TABLE(CFG_BO_HA_CkpSwReverse, CFG_HA_TBL_CKP_SWITCH)
TABLE(CFG_BO_HA_CkpMngInfoReverse, CFG_HA_TBL_CKP_MNG)
TABLE(CFG_BO_HA_UserConfigRecordReverse, CFG_HA_TBL_USER_CONFIG)

DIRECTED(CFG_BO_HA_CreateSessionReverse_New, CFG_BO_DATA_ReverseCreateSessionBakStruct)
DIRECTED(CFG_BO_HA_UpdateSessionStateReverse_New, CFG_BO_DATA_ReverseCreateSessionBakStruct)
DIRECTED(CFG_BO_HA_UpdateSessionTransReverse_New, CFG_BO_DATA_ReverseCreateSessionBakStruct)
DIRECTED(CFG_BO_HA_UpdateSessionRecReverse_New, CFG_BO_DATA_ReverseCreateSessionBakStruct)

// ---- Structures

STRUCTURE(CFG_BO_DATA_ReverseCfgTimerStruct, TIMER)
STRUCTURE(CFG_BO_DATA_ReverseTimeStampStruct, TIME_STAMP)
STRUCTURE(CFG_BO_DATA_ReverseBakDataCopyFile, THREE_WORDS)
STRUCTURE(CFG_BO_DATA_ReverseCfgBakUpCkpStruct, CHECKPOINTS)
STRUCTURE(CFG_BO_DATA_ReverseRollbackHandleStruct, ROLLBACK)
STRUCTURE(CFG_BO_DATA_ReverseVsContainerStruct, VS_CONTAINER)
STRUCTURE(CFG_BO_DATA_ReverseCommitEndBakStruct, DEP_END)
STRUCTURE(CFG_BO_DATA_ReverseSetDefaultStartupBakStruct, DELETED_FILE)
STRUCTURE(CFG_BO_DATA_ReverseSetCpuLimitClassRec, CPU_LIMIT_CLASS)
STRUCTURE(CFG_BO_DATA_ReverseDbState, DB_STATE)
STRUCTURE(CFG_BO_DATA_ReverseVsRecoverRslt, TWO_WORDS)
STRUCTURE(CFG_BO_DATA_ReverseVsLoginRiskSavTipFlgs, TWO_WORDS)
STRUCTURE(CFG_BO_DATA_UserNameLockReverse, USER_LOCK)
STRUCTURE(CFG_BO_DATA_ClearIfCfgRsltReverse, WORD)
STRUCTURE(CFG_BO_DATA_ReverseSaveRestoreBak, TWO_WORDS)
STRUCTURE(CFG_BO_DATA_ReverseUnsavedBak, UNSAVED)
STRUCTURE(CFG_BO_DATA_ReverseSessionSysStruct, SESSION_SYSTEM)
STRUCTURE(CFG_BO_DATA_ReverseCkpSessionInfoStruct, CKP_SESSION)
STRUCTURE(CFG_BO_DATA_ReverseIncrSyncTransStruct, TWO_WORDS)
STRUCTURE(CFG_BO_DATA_ReverseTeiInfoStruct, WORD)

// ---- Structures that hold others

uint32_t CFG_BO_DATA_ReverseCfgVsEditStruct(void *pvData, uint32_t uiLen)
{
    // The parts join without a gap: the container up to 48, one time stamp of 24 bytes at 48 and
    // one at 72, then three numbers from 96 to 108. The last field is a single number of eight
    // bytes and must be turned as a whole, not as two halves.
    constexpr TurnedField OWN[] = {{96, 4, 3}, {108, 8}};
    CFG_BO_DATA_ReverseVsContainerStruct(pvData, uiLen);
    TurnInner(pvData, uiLen, 48, CFG_BO_DATA_ReverseTimeStampStruct);
    TurnInner(pvData, uiLen, 72, CFG_BO_DATA_ReverseTimeStampStruct);
    Turn(pvData, uiLen, OWN);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseTestRunHandleStruct(void *pvData, uint32_t uiLen)
{
    // The entry at 48 lies behind the timer, which covers the 20 bytes from 28 on; its own fields
    // thus come to lie at 32, 40 and 44.
    constexpr TurnedField OWN[] = {{8, 4, 2}, {16, 2, 2}, {20, 4, 2}, {48, 2}};
    Turn(pvData, uiLen, OWN);
    TurnInner(pvData, uiLen, 28, CFG_BO_DATA_ReverseCfgTimerStruct);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseDcnProtectState(void *pvData, uint32_t uiLen)
{
    // Two timers of 20 bytes follow each other, at 8 and at 28; the first four bytes are left as
    // they are.
    constexpr TurnedField OWN[] = {{4, 4}};
    Turn(pvData, uiLen, OWN);
    TurnInner(pvData, uiLen, 8, CFG_BO_DATA_ReverseCfgTimerStruct);
    TurnInner(pvData, uiLen, 28, CFG_BO_DATA_ReverseCfgTimerStruct);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseCpuLimitData(void *pvData, uint32_t uiLen)
{
    // Between the leading number and the class record at 24 lie 20 bytes that are not turned.
    Turn(pvData, uiLen, WORD);
    TurnInner(pvData, uiLen, 24, CFG_BO_DATA_ReverseSetCpuLimitClassRec);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseActiveAlarmBakNode(void *pvData, uint32_t uiLen)
{
    // The node begins behind the leading number, so its places are all four higher in this
    // payload.
    Turn(pvData, uiLen, WORD);
    TurnInner(pvData, uiLen, 4, CFG_BO_DATA_ReverseActiveAlarmNode);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseActiveAlarmNode(void *pvData, uint32_t uiLen)
{
    // The gap from 32 to 48 in these entries holds the time, which the data model turns.
    constexpr TurnedField OWN[] = {{12, 4, 2}, {20, 2, 2}, {24, 4, 2}, {48, 4}};
    constexpr uint32_t TIME_AT = 32;
    Turn(pvData, uiLen, OWN);
    // The model's function is given no length, so the whole time has to be there before it is
    // called; a node that ends inside it keeps those bytes unturned.
    if (uiLen >= TIME_AT + sizeof(QEB_SYSTIME))
        MIM_Byteorder_ReverseKelSystimeStruct(static_cast<uint8_t *>(pvData) + TIME_AT);
    return CFG_OK;
}

// ---- Structures of files

uint32_t CFG_BO_DATA_ReverseDateTimeStruct(void *pvData)
{
    // No length comes with the structures of files: the caller must hold each of them in full, as
    // nothing here would stop at its end.
    Turn(pvData, WHOLE, YEAR);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseCkpInfoBase(void *pvData)
{
    Turn(pvData, WHOLE, THREE_WORDS);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseCheckPointListForMngCkpFile(void *pvData)
{
    // The places are odd, so these numbers can't be read through ordinary pointers; turning them
    // byte by byte has no such trouble. The caller's structure must reach at least to 363.
    constexpr TurnedField FIELDS[] = {{287, 4}, {291, 2}, {359, 4}};
    Turn(pvData, WHOLE, FIELDS);
    return CFG_OK;
}

// ---- Payloads with a count

uint32_t CFG_BO_DATA_ReverseBakCurStartupStruct(void *pvData, uint32_t uiIsLocalOrder, uint32_t uiLen)
{
    // A number, the count at 4, then entries of 260 bytes from 8 on, of which only the first four
    // bytes are a number. The rest of an entry is not touched.
    Turn(pvData, uiLen, WORD);
    TurnEntries(pvData, uiLen, uiIsLocalOrder, 4, 260, 1);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_LastSaveConfigIDReverse(void *pvData, uint32_t uiIsLocalOrder, uint32_t uiLen)
{
    // The count comes first here, and each entry is three numbers and nothing else.
    TurnEntries(pvData, uiLen, uiIsLocalOrder, 0, 12, 3);
    return CFG_OK;
}

// These stand behind the other handlers bound by DIRECTED, next to the functions that read a
// count. The two for startup share one form, so a change of the entry's size concerns both.
DIRECTED(CFG_BO_HA_SetNextStartupReverse, CFG_BO_DATA_ReverseBakCurStartupStruct)
DIRECTED(CFG_BO_HA_SetCurStartupReverse, CFG_BO_DATA_ReverseBakCurStartupStruct)
DIRECTED(CFG_BO_HA_LastSaveConfigIDReverse, CFG_BO_DATA_LastSaveConfigIDReverse)

// ---- Payloads that are a run of entries

uint32_t CFG_BO_HA_ConfigTimeTickReverse(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)
{
    // There is no count: the length alone tells how many entries there are.
    constexpr uint32_t ENTRY = 12;
    auto *pucEntry = static_cast<uint8_t *>(pvData);
    // The lambda holds pucEntry by reference and so prints the entry that the loop has reached. It
    // copies the numbers first, as an entry may lie at any address.
    const auto print = [&](const char *szWhen) {
        uint32_t auiTick[3];
        memcpy(auiTick, pucEntry, sizeof(auiTick));
        CFG_DEBUG("CFG_BO_HA_ConfigTimeTickReverse: %s reverse uiVrID %u ChangeTick %u, SavedTick %u.", szWhen,
                  auiTick[0], auiTick[1], auiTick[2]);
    };
    // 30 bytes give two entries; the remaining six are left as they are, and the result is still
    // success.
    for (; uiLen >= ENTRY; uiLen -= ENTRY, pucEntry += ENTRY) {
        print("before");
        Turn(pucEntry, ENTRY, THREE_WORDS);
        print("after");
    }
    return CFG_OK;
}

uint32_t CFG_BO_HA_UpdateUserSession(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)
{
    auto *pucId = static_cast<uint8_t *>(pvData);
    for (; uiLen >= sizeof(uint16_t); uiLen -= sizeof(uint16_t), pucId += sizeof(uint16_t)) {
        uint16_t usId;
        memcpy(&usId, pucId, sizeof(usId));
        // Printed before the turn: for data that came in the other order, session 1 shows as 256
        // here. A single byte at the end is no number and stays.
        CFG_DEBUG("CFG_BO_HA_UpdateUserSession: sessionid %u.", usId);
        Turn(pucId, sizeof(usId), SESSION_ID);
    }
    return CFG_OK;
}

// ---- Payloads that the data model knows

uint32_t CFG_BO_HA_SetCfgFileExtraInfoFromYqB280DataReverse(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                                            CFG_LOCAL_DATA *pstLocal)
{
    return MIM_ReverseRdbDescStruct(pvData, uiLen, uiIsLocalOrder, pstLocal);
}

uint32_t CFG_BO_HA_SyncTmpTblDataReverse(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                         CFG_LOCAL_DATA *pstLocal)
{
    TableHead stHead;
    // An empty payload is fine, but one that has bytes and yet no complete head is an error.
    if (uiLen < sizeof(stHead))
        return uiLen ? Fail(CFG_ERR_BAK_DATA_LENGTH, "TmpTbl") : CFG_OK;
    // The head must be in our own order when it is copied. What arrives is therefore turned first,
    // and what is to be sent only after its rows, further down. TurnRows works with the copy, so
    // the later turn can't disturb it.
    if (!uiIsLocalOrder)
        Turn(pvData, uiLen, TABLE_HEAD);
    memcpy(&stHead, pvData, sizeof(stHead));
    const uint32_t uiRet = TurnRows(static_cast<uint8_t *>(pvData) + sizeof(stHead),
                                    uiLen - static_cast<uint32_t>(sizeof(stHead)), stHead, uiIsLocalOrder, pstLocal);
    // Done even if rows failed, so the head ends up in the other order in either case.
    if (uiIsLocalOrder)
        Turn(pvData, uiLen, TABLE_HEAD);
    CMF_OutFmtStr(7, "BYTEORDER", "CFG_BO_HA_SyncTmpTblDataReverse: bReverseOk:%d, uiRet=0x%x.\r\n", !uiRet, uiRet);
    // The exact code is only in the trace; the caller learns no more than success or CFG_ERR_BUTT.
    return uiRet ? CFG_ERR_BUTT : CFG_OK;
}

// ---- A session's record

uint32_t CFG_BO_DATA_ReverseCreateSessionBakStruct(void *pvData, uint32_t uiIsLocalOrder, uint32_t uiLen)
{
    constexpr TurnedField ALLOCATOR[] = {{0, 2, 2}};
    // Also keeps the subtraction below from wrapping. Something shorter than the two leading
    // numbers is left alone and not reported.
    if (uiLen < SESSION_REC_AT)
        return CFG_OK;
    Turn(pvData, uiLen, ALLOCATOR);
    return CFG_BO_DATA_ReverseCfgSessionTblStruct(static_cast<uint8_t *>(pvData) + SESSION_REC_AT, uiIsLocalOrder,
                                                  uiLen - SESSION_REC_AT);
}

uint32_t CFG_BO_DATA_ReverseCfgSessionTblStruct(void *pvRec, uint32_t uiIsLocalOrder, uint32_t uiLen)
{
    // The first length covers everything that is turned without a further check of the record's
    // size, up to the last of SESSION_TIMES, which ends at 747.
    constexpr uint32_t SMALLEST = 752, WITH_TEI = 809;
    if (uiLen < SMALLEST)
        return CFG_OK; // of a version whose records are not turned
    auto *pucRec = static_cast<uint8_t *>(pvRec);
    CFG_BO_DATA_ReverseSessionSysStruct(pucRec, uiLen);
    // This call passes no length. It may do so because the record has at least 752 bytes here and
    // the session's information ends at 378; a smaller minimum would take that ground away.
    CFG_BO_DATA_ReverseSessionInfoStruct(pucRec + INFO_AT, uiIsLocalOrder);
    TurnInner(pucRec, uiLen, TRANSACTION_AT, CFG_BO_DATA_ReverseCfgTransactionInfoStruct);
    Turn(pucRec, uiLen, SESSION_TIMES);
    // What follows depends on the record's length. One of 829 bytes has the number at 752 and the
    // one at 772 turned, but none of the later ones.
    if (uiLen >= WITH_TEI)
        TurnInner(pucRec, uiLen, SMALLEST, CFG_BO_DATA_ReverseTeiInfoStruct);
    // Each field gets a call of its own, so one that doesn't fit can't keep Turn from those listed
    // behind it.
    for (const SessionTail &stTail : SESSION_TAIL)
        if (uiLen >= stTail.uiFrom)
            Turn(pucRec, uiLen, {&stTail.stField, 1});
    return CFG_BO_DATA_ReverseCfgSessionTblExt(pucRec, uiLen);
}

uint32_t CFG_BO_DATA_ReverseSessionInfoStruct(void *pvRec, uint32_t uiIsLocalOrder)
{
    auto *pucRec = static_cast<uint8_t *>(pvRec);
    // The caller must have 350 bytes from here on. The two calls below take their places from the
    // whole record, hence the subtraction: the terminal is at 290 - 28 = 262 and the time at 326 -
    // 28 = 298.
    Turn(pucRec, WHOLE, SESSION_INFO);
    MIM_ReverseTerminalInfoStruct(pucRec + TERMINAL_AT - INFO_AT, uiIsLocalOrder);
    MIM_ReverseCfgSysTimeStruct(pucRec + CREATED_AT - INFO_AT);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseCfgTransactionInfoStruct(void *pvData, uint32_t uiLen)
{
    // The entries leave room for the structures inside: one begins at 56, right behind the six
    // numbers from 32 on, and the other covers 316 to 324, in front of the last number.
    constexpr TurnedField OWN[] = {{0, 2}, {4, 4, 3}, {32, 4, 6}, {324, 4}};
    Turn(pvData, uiLen, OWN);
    TurnInner(pvData, uiLen, 56, CFG_BO_DATA_ReverseCkpSessionInfoStruct);
    TurnInner(pvData, uiLen, 316, CFG_BO_DATA_ReverseIncrSyncTransStruct);
    return CFG_OK;
}

uint32_t CFG_BO_DATA_ReverseCfgSessionTblExt(void *pvRec, uint32_t uiLen)
{
    // The same rule as for SESSION_TAIL: a record shorter than 1289 bytes has neither field, one
    // of 1289 to 1292 only the first.
    for (const SessionTail &stTail : SESSION_EXTENSION)
        if (uiLen >= stTail.uiFrom)
            Turn(pvRec, uiLen, {&stTail.stField, 1});
    return CFG_OK;
}
