// Dynamic data: what applications tell each other through the component while the board runs
// (who is logged in, which addresses are in use, who wants which reports). It is never saved.
//
// The data are records of eight classes, each kept in a table of its own in the in-memory
// database "ddb". A record is one packed block of the class's length, laid out as the class's
// field table says; a text has one byte more than in the database, for its zero.
#pragma once
#include "cfg.h"
#include <memory>

// This module's own result codes. They are reported and returned like the component's.
enum RDM_RESULT : uint32_t {
    RDM_ERR_DATATYPE_UNKNOWN = 0x00802000,
    RDM_ERR_NULL_PTR = 0x00802021, // something is absent, or a tree could not be read
    RDM_ERR_PARA_INVALID = 0x00802022,
    RDM_ERR_MALLOC_FAILED = 0x00802023,
    RDM_ERR_NO_HANDLER = 0x00802024, // the partner's status allows nothing
    RDM_ERR_MSG_ALLOC_FAILED = 0x00802025,
    RDM_ERR_SUBSCRIBE_FAILED = 0x00802026,
    RDM_ERR_CLASS_INVALID = 0x00802027,
    RDM_ERR_TREE_WRITE_FAILED = 0x00802028,
    RDM_ERR_RECORD_NOT_UNIQUE = 0x00802029,
};

// A class's number is also its table's number.
enum RDM_CLASS : uint32_t {
    RDM_CLASS_SESSION = 1,
    RDM_CLASS_IP = 2,
    RDM_CLASS_COND_NAME = 3,
    RDM_CLASS_COND_ID = 4,
    RDM_CLASS_COND_ALL = 6, // there is no 5
    RDM_CLASS_NOTIFICATION = 7,
    RDM_CLASS_SNMP_TARGET = 8,
    RDM_CLASS_SNMP_BOOTS = 9,
};

inline constexpr char RDM_DB_NAME[] = "ddb";
inline constexpr uint32_t RDM_MAX_REC = 2000;
inline constexpr uint32_t RDM_MAX_REC_NOTIFICATION = 65536;
inline constexpr uint32_t RDM_EMPTY_REC_LEN = 8; // room for a record of a class without fields

#pragma pack(push, 1)
struct RDM_SESSION_REC {
    uint32_t GenCid; // who generated the record: in front in nearly every class
    uint16_t SessionID;
    uint8_t AccessType;
    uint32_t Tei;
    uint32_t UserID;
    char UserName[254];
    uint32_t VsId;
    uint32_t UserGroupId;
    uint32_t ChannelId;
    uint32_t Level;
    uint32_t Visible;
};
struct RDM_IP_REC {
    uint32_t GenCid;
    uint32_t VrID;
    uint8_t ActType;
    uint8_t IpAddr[21];
};
struct RDM_COND_NAME_REC {
    uint32_t GenCid;
    uint16_t SessionID;
    uint32_t ClassID;
    uint32_t FieldID;
    char NameTypeField[254];
};
struct RDM_COND_ID_REC {
    uint32_t GenCid;
    uint16_t SessionID;
    uint32_t ClassID;
    uint32_t FieldID;
    uint32_t IDTypeField;
    char ConnHandle[65];
};
struct RDM_COND_ALL_REC {
    uint32_t GenCid;
    uint16_t SessionID;
    uint32_t ClassID;
};
struct RDM_NOTIFICATION_REC {
    uint32_t GenCid;
    uint32_t VsID;
    uint16_t SessionID;
    char NtfName[65];
    char ModuleName[65];
    CFG_REC_TIME StartTime;
    CFG_REC_TIME StopTime;
    uint32_t LastReplay;
    uint32_t SubscribeID;
};
struct RDM_SNMP_TARGET_REC {
    uint32_t GenPid;
    uint32_t VsId;
    char TgtHostName[33];
    uint32_t StartTrapStatus;
};
struct RDM_SNMP_BOOTS_REC {
    uint32_t GenPid;
    uint32_t VsId;
    uint32_t SnmpEngineBoots;
};
#pragma pack(pop)
static_assert(sizeof(RDM_SESSION_REC) == 289 && offsetof(RDM_SESSION_REC, VsId) == 269);
static_assert(sizeof(RDM_IP_REC) == 30 && sizeof(RDM_COND_NAME_REC) == 268 && sizeof(RDM_COND_ID_REC) == 83);
static_assert(sizeof(RDM_COND_ALL_REC) == 10 && sizeof(RDM_NOTIFICATION_REC) == 162);
static_assert(offsetof(RDM_NOTIFICATION_REC, StartTime) == 140 && offsetof(RDM_NOTIFICATION_REC, LastReplay) == 154);
static_assert(sizeof(RDM_SNMP_TARGET_REC) == 45 && sizeof(RDM_SNMP_BOOTS_REC) == 12);

// How a field lies in a record.
enum RDM_FIELD_TYPE : uint16_t {
    RDM_FIELD_U8 = 2,
    RDM_FIELD_U16 = 4,
    RDM_FIELD_U32 = 6,
    RDM_FIELD_LAST_INTEGER = 8,
    RDM_FIELD_STRING = 25,
    RDM_FIELD_BINARY = 26,
};
struct RDM_FIELD_INFO_STUB {
    uint16_t usFieldId; // from 0, its place in the table
    uint16_t usType;    // RDM_FIELD_TYPE
    uint32_t uiLen;
    uint32_t uiOffset;
    uint32_t uiIsKey; // tells records apart; the database's own key may have fewer fields
};
static_assert(sizeof(RDM_FIELD_INFO_STUB) == 16);

// What happens to a generator's records when it goes.
inline constexpr uint32_t RDM_AGEING_NOW = 0;            // they are withdrawn
inline constexpr uint32_t RDM_AGEING_NEVER = 0xFFFFFFFF; // they stay
struct RDM_CLASS_INFO {
    uint32_t uiClassId;
    uint16_t usRecLen;
    uint8_t ucFieldNum;
    uint32_t uiAgeing;
    const RDM_FIELD_INFO_STUB *pstFields;
};

// Numbers of nodes in the object trees that carry records.
enum RDM_NODE : uint16_t {
    RDM_NODE_INFO_CODE = 2, // in a result
    RDM_NODE_RECORD = 3,
    RDM_NODE_CLASS = 5, // in a record, as the next two
    RDM_NODE_FIELDS = 6,
    RDM_NODE_OPERATION = 12,
};
inline constexpr uint32_t RDM_TREE_ANSWER = 6; // kinds of trees
inline constexpr uint32_t RDM_TREE_DISTRIBUTION = 8;
inline constexpr uint16_t RDM_BLOCK_TREE = 29; // the block that holds a tree in a message

extern "C" {

extern const RDM_FIELD_INFO_STUB g_astRdmFieldSessionInfoStub[11];
extern const RDM_FIELD_INFO_STUB g_astIpFieldInfoStub[4];
extern const RDM_FIELD_INFO_STUB g_astRdmFieldConditionNameInfoStub[5];
extern const RDM_FIELD_INFO_STUB g_astRdmFieldConditionIDInfoStub[6];
extern const RDM_FIELD_INFO_STUB g_astRdmFieldConditionAllInfoStub[3];
extern const RDM_FIELD_INFO_STUB g_astRdmNtfSubCondFieldInfoStub[9];
extern const RDM_FIELD_INFO_STUB g_astSnmpTgtInfoStub[4];
extern const RDM_FIELD_INFO_STUB g_astSnmpVsEngineBootsInfoStub[3];

// The module's start and end. A start that fails leaves no database behind; the end may follow
// it all the same.
uint32_t RDM_Init_Env(CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_UnInit_Env(CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t RDM_Init_CreateConSessionInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateIpdyninfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateSubConditionNameInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateSubConditionIDInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateSubConditionAllInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateNtfSubCondInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateSnmpStartTrapStatusTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_Init_CreateSnmpVsEngineBootsTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

// Descriptions. An unknown class is reported; its description has no fields.
uint32_t RDM_GetDynClassInfoStub(uint32_t uiClassId, RDM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
// For other components.
const RDM_FIELD_INFO_STUB *RDM_GetDynFieldInfoStub(uint32_t uiClassId, uint8_t ucField, CFG_LOCAL_DATA *pstLocal);
// The field that names the generator; null for classes whose records are not withdrawn by it.
const RDM_FIELD_INFO_STUB *RDM_GetDynGenFieldInfoStub(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);

// A field's bytes as an integer and back, by any data type that is stored as one, two or four bytes.
uint32_t RDM_ConvertFieldValue2Integer(uint32_t uiType, const void *pvValue, uint32_t *puiInteger,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_ConvertInteger2FieldValue(uint32_t uiType, void *pvValue, uint32_t *puiSize, uint32_t uiInteger,
                                       CFG_LOCAL_DATA *pstLocal);

// An empty message of this length, sender uiPid; and a copy of one, to be sent once more.
DMS_MSG *RDM_MsgAlloc(uint32_t uiPid, uint32_t uiSize);
uint32_t RDM_MsgDup(DMS_MSG **ppstCopy, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Prints at debug level; a text may have up to 64 KiB.
void RDM_Printf(const char *szFormat, ...) __attribute__((format(printf, 1, 2)));

} // extern "C"
