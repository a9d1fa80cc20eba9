// What the calls of the database services exchange: definitions of tables, conditions,
// buffers for records, references to databases, and the result codes.
//
// A record is a run of bytes: its fields one after another without gaps, numbers in the
// machine's order, texts ended by a zero.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/forward.h"
#include "platform/result.h"

// "None" for databases and candidates.
inline constexpr uint32_t PLT_DB_NONE = 0xFFFFFFFF;
// In CMF_DB_FIELDS::ucNum: all fields.
inline constexpr uint8_t PLT_DB_ALL_FIELDS = 255;

// Results that are the database services' own; the others are in platform/result.h.
inline constexpr uint32_t PLT_DB_NO_DATABASE = 0x202A0001; // no database, candidate or select with that identifier
inline constexpr uint32_t PLT_DB_NO_TABLE = 0x202A0002;
inline constexpr uint32_t PLT_DB_NO_FIELD = 0x202A0005;
inline constexpr uint32_t PLT_DB_TABLE_FULL = 0x202A0006;
inline constexpr uint32_t PLT_DB_DAMAGED = 0x202A0047;  // a file that is damaged or no database
inline constexpr uint32_t PLT_DB_NO_NAME = 0x202A0068;  // no database of that name
inline constexpr uint32_t PLT_DB_LOCKED = 0x202A0070;   // it may only be read
inline constexpr uint32_t PLT_DB_TOO_MANY = 0x202A0191; // more candidates than one database may have
inline constexpr uint32_t PLT_DB_NO_APPLICATION_FILE = 0x00801312;
inline constexpr uint32_t PLT_DB_WRONG_SIGNATURE = 0x00801FDF; // of an adaptation file

inline constexpr uint32_t PLT_DROP_WITH_FILES = 1;
inline constexpr uint32_t PLT_RESTORE_RUNNING = 7; // how a running database is restored

extern "C" {

// Names one database, or one candidate on top of it.
struct CMF_DB_REF {
    uint32_t uiCdbId; // candidate, or PLT_DB_NONE
    uint32_t uiDbId;
    uint32_t bPlain; // 1: no running database, so the candidate is not looked at
};

// Sizes that a new database is asked for with; accepted, not used: databases grow.
struct CMF_DB_DEF {
    uint32_t auiPara[6];
};

struct CMF_DB_FIELDDEF {
    char acName[16];
    uint32_t uiDefault;
    uint32_t uiType; // 6 to 26: see CMF_DB_FIELD::ucType
    uint32_t uiSize; // of a text: characters; one byte more is stored for its zero
};

struct CMF_DB_INDEXDEF {
    char acName[16];
    uint32_t uiType;
    uint8_t ucUnique;
    uint8_t ucKeyNum;
    uint8_t aucField[20]; // field numbers from 0
};

// The first unique index is the table's key: no two records have the same, and records are
// listed in its order. Without one, records stay in the order in which they came. Every
// other index makes selects quick that ask for equality in all of its fields.
struct CMF_DB_TBLDEF {
    char acName[16];
    uint32_t uiRsv, uiGrow;
    uint32_t uiMaxRec; // 0: no limit
    uint32_t uiFieldNum, uiIndexNum;
    CMF_DB_FIELDDEF *pstFields;
    CMF_DB_INDEXDEF *pstIndices;
    uint32_t uiRsv2;
};

struct CMF_DB_FIELD {
    char acName[16];
    uint32_t uiDefault;
    uint16_t usFieldId;   // from 0, its place in the record
    uint16_t usDefLen;    // as defined
    uint16_t usStoredLen; // bytes in a record
    uint8_t ucType;       // 6 time, 7 text, 8 block, 9/10/11 u8/u16/u32, 12/13/14 signed, 15 date, 16 IPv4, 17 MAC,
                          // 19/20 64 bits, 21/23 prefixes, 22 IPv6, 24 date and time, 25 zone, 18 and 26 text
    uint8_t ucRsv;
};

struct CMF_DB_INDEX {
    char acName[16];
    uint16_t usFieldNum;
    uint8_t ucType, ucUnique;
    uint16_t ausField[20];
};

struct CMF_DB_TBLINFO {
    char acName[16];
    uint32_t uiMaxRec, uiActRec, uiRecLen;
    uint16_t usFieldNum, usIndexNum;
};

struct MIM_TBL_INFO {
    uint32_t uiFieldNum;
    CMF_DB_FIELD *pstFields;
    CMF_DB_INDEX *pstPrimary; // null: no key
};

// One condition: the field compared with the value's bytes, as they stand in a record; a
// text may end early at its zero. Operators: 0 equal, 1 unequal, 2 less, 3 at most,
// 4 greater, 5 at least.
struct CMF_DB_COND {
    uint8_t ucFieldId, aucRsv[3];
    uint32_t uiOp;
    uint8_t aucValue[256];
};

// All must hold. A null pointer or number 0 means every record.
struct CMF_DB_CONDS {
    uint16_t usNum, usRsv;
    CMF_DB_COND astCond[20];
};

// The fields that a select packs or an update writes, in this order. A null pointer or
// number 255 means all.
struct CMF_DB_FIELDS {
    uint8_t ucNum;
    uint8_t aucField[254];
};

// Room for records. In: how many are wanted (0: as many as fit) and the room in bytes,
// beyond which nothing is ever written. Out: how many came, and the length of one.
struct CMF_DB_RECBUF {
    uint16_t usRecLen, usRecNum;
    uint32_t uiBufLen, uiRecLen;
    uint8_t *pucBuf;
};

struct CMF_DB_TBLREQ {
    uint32_t uiCdbId, uiDbId;
    uint16_t usTblId, usRecNum;
    uint32_t uiRecLen;
};

struct CMF_DB_TBLCRC {
    uint16_t usTblCrc;
    uint32_t uiBufLen, uiRecNum;
    uint16_t usRecLen;
    uint16_t *pusRecCrc;
};

// A virtual system, as class 0x0814A77C keeps it.
struct CMF_VS_REC {
    uint32_t uiVsId;
    char acName[32];
    uint32_t uiLsId;
};

// A container of virtual systems, as class 0x0814A65A keeps it.
struct CMF_VS_CONTAINER {
    uint32_t uiVsId, uiMode, uiLsId;
    char acName[32];
    uint32_t uiStatus; // 1 runs, 2 stopped
};

// A model package: its name, and its folder at the beginning of the data.
struct MIM_DRM_PKG {
    char acName[128];
    uint8_t aucData[736];
};

// The walk over temporary tables. Callers keep it zeroed at the start and never look inside
// the work area.
struct __attribute__((packed)) CMF_TMPQUERY {
    uint32_t uiRsv, uiCdbId, uiRdbId;
    uint16_t usRecNum, usStarted, usTblId, usRsv;
    uint32_t uiRecLen;
    uint8_t *pucRows;
    void *pvWork;
    uint8_t aucWork[20];
};

// Bytes that a database takes, by what they hold.
struct DBDBG_USAGE {
    uint32_t uiSchema, uiRecords, uiIndexes, uiOther;
};
struct DBDBG_RESOURCE {
    uint32_t uiBytes, uiInitTrans, uiAllocTrans, uiUsedTrans, uiFreeTrans;
};

// One changed record. Null: there was none before, or is none after. The bytes belong to
// the store and last for the call that shows them.
struct PLT_CHANGE {
    uint16_t usTblId;
    uint32_t uiOldLen, uiNewLen;
    const uint8_t *pucOld, *pucNew;
};
// Anything but 0 ends the walk and is returned by it.
typedef uint32_t (*PLT_CHANGE_FN)(const PLT_CHANGE *pstChange, void *pvCtx);

} // extern "C"

static_assert(sizeof(CMF_DB_REF) == 12 && sizeof(CMF_DB_FIELDDEF) == 28 && sizeof(CMF_DB_FIELD) == 28);
static_assert(sizeof(CMF_DB_INDEX) == 60 && sizeof(CMF_DB_COND) == 264 && sizeof(CMF_DB_CONDS) == 5284);
static_assert(sizeof(CMF_DB_RECBUF) == 24 && sizeof(CMF_DB_TBLREQ) == 16 && sizeof(CMF_DB_FIELDS) == 255);
static_assert(sizeof(CMF_VS_REC) == 40 && sizeof(CMF_VS_CONTAINER) == 48 && sizeof(MIM_DRM_PKG) == 864);
static_assert(sizeof(CMF_TMPQUERY) == 60);
