#include "rdm/environment.h"

#include <algorithm>
#include <cstdarg>
#include <span>
#include <string>

#include "debug/system_box.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/database/store.h"
#include "rdm/trace.h"

namespace
{

constexpr uint32_t BOX_KIND = 2;
constexpr uint32_t DEFAULT_GROW = 100, INDEX_TYPE = 2;

// Everything about a class: the description that the module works with, and its table.
struct Class {
    uint32_t uiId;
    uint16_t usRecLen;
    uint32_t uiAgeing;
    std::span<const RDM_FIELD_INFO_STUB> fields;
    const char *szTable;
    const char *const *pszFields;
    uint32_t uiMaxRec;
    const char *szIndex;
    std::span<const uint8_t> key; // the same fields as the description marks
};

constexpr const char *SESSION_FIELDS[] = {"GenCid", "SessionID",   "AccessType", "Tei",   "UserID", "UserName",
                                          "VsId",   "UserGroupId", "ChannelId",  "Level", "Visible"};
constexpr const char *IP_FIELDS[] = {"GenCid", "VrID", "ActType", "IpAddr"};
constexpr const char *COND_NAME_FIELDS[] = {"GenCid", "SessionID", "ClassID", "FieldID", "NameTypeField"};
constexpr const char *COND_ID_FIELDS[] = {"GenCid", "SessionID", "ClassID", "FieldID", "IDTypeField", "ConnHandle"};
constexpr const char *NOTIFICATION_FIELDS[] = {"GenCid",    "VsID",     "SessionID",  "NtfName",    "ModuleName",
                                               "StartTime", "StopTime", "LastReplay", "SubscribeID"};
constexpr const char *SNMP_TARGET_FIELDS[] = {"GenPid", "VsId", "TgtHostName", "StartTrapStatus"};
constexpr const char *SNMP_BOOTS_FIELDS[] = {"GenPid", "VsId", "SnmpEngineBoots"};

constexpr char BY_NUMBER[] = "keybyno", BY_NAME[] = "keybyname";
constexpr uint8_t FIRST[] = {0, 1, 2, 3, 4}; // the first fields of a record
constexpr uint8_t NOTIFICATION_KEY[] = {0, 1, 2, 3, 4, 8}, SNMP_TARGET_KEY[] = {1, 2}, SNMP_BOOTS_KEY[] = {1};

const Class CLASSES[] = {
    {RDM_CLASS_SESSION, sizeof(RDM_SESSION_REC), RDM_AGEING_NOW, g_astRdmFieldSessionInfoStub, "ConSessionInfo",
     SESSION_FIELDS, RDM_MAX_REC, BY_NUMBER, std::span(FIRST, 2)},
    {RDM_CLASS_IP, sizeof(RDM_IP_REC), RDM_AGEING_NOW, g_astIpFieldInfoStub, "IpDynInfo", IP_FIELDS, RDM_MAX_REC,
     BY_NUMBER, std::span(FIRST, 4)},
    {RDM_CLASS_COND_NAME, sizeof(RDM_COND_NAME_REC), RDM_AGEING_NOW, g_astRdmFieldConditionNameInfoStub, "SubCondName",
     COND_NAME_FIELDS, RDM_MAX_REC, BY_NUMBER, FIRST},
    {RDM_CLASS_COND_ID, sizeof(RDM_COND_ID_REC), RDM_AGEING_NOW, g_astRdmFieldConditionIDInfoStub, "SubCondID",
     COND_ID_FIELDS, RDM_MAX_REC, BY_NUMBER, FIRST},
    {RDM_CLASS_COND_ALL, sizeof(RDM_COND_ALL_REC), RDM_AGEING_NOW, g_astRdmFieldConditionAllInfoStub, "SubCondAll",
     COND_NAME_FIELDS, RDM_MAX_REC, BY_NUMBER, std::span(FIRST, 3)},
    {RDM_CLASS_NOTIFICATION, sizeof(RDM_NOTIFICATION_REC), RDM_AGEING_NOW, g_astRdmNtfSubCondFieldInfoStub,
     "NtfSubCond", NOTIFICATION_FIELDS, RDM_MAX_REC_NOTIFICATION, BY_NUMBER, NOTIFICATION_KEY},
    {RDM_CLASS_SNMP_TARGET, sizeof(RDM_SNMP_TARGET_REC), RDM_AGEING_NEVER, g_astSnmpTgtInfoStub, "SnmpTgtHostInfo",
     SNMP_TARGET_FIELDS, RDM_MAX_REC, BY_NAME, SNMP_TARGET_KEY},
    {RDM_CLASS_SNMP_BOOTS, sizeof(RDM_SNMP_BOOTS_REC), RDM_AGEING_NEVER, g_astSnmpVsEngineBootsInfoStub,
     "SnmpEngineBoots", SNMP_BOOTS_FIELDS, RDM_MAX_REC, BY_NAME, SNMP_BOOTS_KEY},
};

const Class *FindClass(uint32_t uiClassId)
{
    const auto *pstClass = std::ranges::find(CLASSES, uiClassId, &Class::uiId);
    return pstClass == std::end(CLASSES) ? nullptr : pstClass;
}

// The database's type of a field. Its texts have no room for the zero.
CMF_DB_FIELDDEF TableField(const char *szName, const RDM_FIELD_INFO_STUB &stField)
{
    enum DatabaseType : uint32_t { TEXT = 7, BLOCK = 8, U8 = 9, U16 = 10, U32 = 11 };
    CMF_DB_FIELDDEF stDef{.uiDefault = UINT32_MAX, .uiType = U32, .uiSize = stField.uiLen};
    CopyText(stDef.acName, szName);
    switch (stField.usType) {
    case RDM_FIELD_U8:
        stDef.uiType = U8;
        break;
    case RDM_FIELD_U16:
        stDef.uiType = U16;
        break;
    case RDM_FIELD_STRING:
        stDef.uiType = TEXT;
        --stDef.uiSize;
        break;
    case RDM_FIELD_BINARY:
        stDef.uiType = BLOCK;
        break;
    default:
        break;
    }
    return stDef;
}

uint32_t CreateTable(uint32_t uiDbId, uint32_t uiClassId)
{
    constexpr size_t FIELDS_MAX = 11;
    const Class &stClass = *FindClass(uiClassId);
    CMF_DB_FIELDDEF astFields[FIELDS_MAX];
    for (size_t n = 0; n < stClass.fields.size(); ++n)
        astFields[n] = TableField(stClass.pszFields[n], stClass.fields[n]);
    CMF_DB_INDEXDEF stIndex{.uiType = INDEX_TYPE, .ucUnique = 1, .ucKeyNum = static_cast<uint8_t>(stClass.key.size())};
    CopyText(stIndex.acName, stClass.szIndex);
    std::ranges::copy(stClass.key, stIndex.aucField);
    CMF_DB_TBLDEF stTable{.uiGrow = DEFAULT_GROW,
                          .uiMaxRec = stClass.uiMaxRec,
                          .uiFieldNum = static_cast<uint32_t>(stClass.fields.size()),
                          .uiIndexNum = 1,
                          .pstFields = astFields,
                          .pstIndices = &stIndex};
    CopyText(stTable.acName, stClass.szTable);
    return Report(PLT_CreateTblById(uiDbId, CMF_GetTabIdByClassId(uiClassId), &stTable), stClass.szTable);
}

uint32_t CreateTables(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr struct {
        uint32_t (*pfn)(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
        const char *szItem;
    } TABLES[] = {{RDM_Init_CreateConSessionInfoTbl, "CreateConSession"},
                  {RDM_Init_CreateIpdyninfoTbl, "CreateIpdyninfo"},
                  {RDM_Init_CreateSubConditionAllInfoTbl, "CreateNtfSubCond"},
                  {RDM_Init_CreateSubConditionNameInfoTbl, "CreateNtfSubCond"},
                  {RDM_Init_CreateSubConditionIDInfoTbl, "CreateNtfSubCond"},
                  {RDM_Init_CreateNtfSubCondInfoTbl, "CreateNtfSubCond"},
                  {RDM_Init_CreateSnmpStartTrapStatusTbl, "CreateSnmpStart"},
                  {RDM_Init_CreateSnmpVsEngineBootsTbl, "CreateSnmpVsEng"}};
    for (const auto &stTable : TABLES)
        if (uint32_t uiRet = stTable.pfn(uiDbId, pstLocal))
            return Fail(uiRet, stTable.szItem);
    return CFG_OK;
}

void DropDatabase(uint32_t uiDbId)
{
    CMF_TPC_CloseDB(uiDbId);
    CMF_TPC_DropDB(RDM_DB_NAME, 0);
}

// Bytes of an integer of a data type; 0: it is none.
uint32_t IntegerSize(uint32_t uiType, const char *szWho, uint32_t &uiRet)
{
    uint32_t uiBase = 0;
    uiRet = CMF_GetBaseType(uiType, &uiBase);
    if (uiRet) {
        Fail(uiRet, "GetBaseType");
        return 0;
    }
    switch (uiBase) {
    case 2:
        return 1;
    case 4:
        return 2;
    case 6:
    case 13:
    case 29:
    case 31:
    case 32:
        return 4;
    default:
        RDM_Printf("%s unknown datatype %u", szWho, uiType);
        uiRet = RDM_ERR_DATATYPE_UNKNOWN;
        return 0;
    }
}

} // namespace

const RDM_FIELD_INFO_STUB g_astRdmFieldSessionInfoStub[11] = {
    {0, RDM_FIELD_U32, 4, 0, 1},   {1, RDM_FIELD_U16, 2, 4, 1},    {2, RDM_FIELD_U8, 1, 6, 0},
    {3, RDM_FIELD_U32, 4, 7, 0},   {4, RDM_FIELD_U32, 4, 11, 0},   {5, RDM_FIELD_STRING, 254, 15, 0},
    {6, RDM_FIELD_U32, 4, 269, 0}, {7, RDM_FIELD_U32, 4, 273, 0},  {8, RDM_FIELD_U32, 4, 277, 0},
    {9, RDM_FIELD_U32, 4, 281, 0}, {10, RDM_FIELD_U32, 4, 285, 0},
};
const RDM_FIELD_INFO_STUB g_astIpFieldInfoStub[4] = {
    {0, RDM_FIELD_U32, 4, 0, 1},
    {1, RDM_FIELD_U32, 4, 4, 1},
    {2, RDM_FIELD_U8, 1, 8, 1},
    {3, RDM_FIELD_BINARY, 21, 9, 1},
};
const RDM_FIELD_INFO_STUB g_astRdmFieldConditionNameInfoStub[5] = {
    {0, RDM_FIELD_U32, 4, 0, 1},  {1, RDM_FIELD_U16, 2, 4, 1},       {2, RDM_FIELD_U32, 4, 6, 1},
    {3, RDM_FIELD_U32, 4, 10, 1}, {4, RDM_FIELD_STRING, 254, 14, 1},
};
const RDM_FIELD_INFO_STUB g_astRdmFieldConditionIDInfoStub[6] = {
    {0, RDM_FIELD_U32, 4, 0, 1},  {1, RDM_FIELD_U16, 2, 4, 1},  {2, RDM_FIELD_U32, 4, 6, 1},
    {3, RDM_FIELD_U32, 4, 10, 1}, {4, RDM_FIELD_U32, 4, 14, 1}, {5, RDM_FIELD_STRING, 65, 18, 0},
};
const RDM_FIELD_INFO_STUB g_astRdmFieldConditionAllInfoStub[3] = {
    {0, RDM_FIELD_U32, 4, 0, 1},
    {1, RDM_FIELD_U16, 2, 4, 1},
    {2, RDM_FIELD_U32, 4, 6, 1},
};
const RDM_FIELD_INFO_STUB g_astRdmNtfSubCondFieldInfoStub[9] = {
    {0, RDM_FIELD_U32, 4, 0, 1},      {1, RDM_FIELD_U32, 4, 4, 1},      {2, RDM_FIELD_U16, 2, 8, 1},
    {3, RDM_FIELD_STRING, 65, 10, 1}, {4, RDM_FIELD_STRING, 65, 75, 1}, {5, RDM_FIELD_BINARY, 7, 140, 0},
    {6, RDM_FIELD_BINARY, 7, 147, 0}, {7, RDM_FIELD_U32, 4, 154, 0},    {8, RDM_FIELD_U32, 4, 158, 1},
};
const RDM_FIELD_INFO_STUB g_astSnmpTgtInfoStub[4] = {
    {0, RDM_FIELD_U32, 4, 0, 0},
    {1, RDM_FIELD_U32, 4, 4, 1},
    {2, RDM_FIELD_STRING, 33, 8, 1},
    {3, RDM_FIELD_U32, 4, 41, 0},
};
const RDM_FIELD_INFO_STUB g_astSnmpVsEngineBootsInfoStub[3] = {
    {0, RDM_FIELD_U32, 4, 0, 0},
    {1, RDM_FIELD_U32, 4, 4, 1},
    {2, RDM_FIELD_U32, 4, 8, 0},
};

uint32_t RDM_Init_Env(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(RDM_ERR_NULL_PTR, "RdmInitEnv");
    pstLocal->stRdm.uiDbId = CFG_DB_NONE;
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = RDM_Init_CreateDB(pstLocal, &uiDbId))
        return Fail(uiRet, "CreateDB");
    if (uint32_t uiRet = CreateTables(uiDbId, pstLocal)) {
        DropDatabase(uiDbId);
        return uiRet;
    }
    pstLocal->stRdm.uiDbId = uiDbId;
    RDM_InitCumStatusTree(pstLocal);
    RDM_InitCumDataTree(pstLocal);
    RDM_InitGenStatusTree(pstLocal);
    RDM_InitGenDataTree(pstLocal);
    RDM_DBG_RegisteDebugInfo(pstLocal);
    return CFG_OK;
}

uint32_t RDM_UnInit_Env(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(RDM_ERR_NULL_PTR, "RdmUnInitEnv");
    if (pstLocal->stRdm.uiDbId != CFG_DB_NONE)
        DropDatabase(pstLocal->stRdm.uiDbId);
    pstLocal->stRdm.uiDbId = CFG_DB_NONE;
    RDM_UnInitCumStatusTree(pstLocal);
    RDM_UnInitCumDataTree(pstLocal);
    RDM_UnInitGenStatusTree(pstLocal);
    RDM_UnInitGenDataTree(pstLocal);
    RDM_DBG_UnRegisteDebugInfo(pstLocal);
    return CFG_OK;
}

uint32_t RDM_Init_CreateDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    constexpr uint32_t SIZE = 0x100000;
    const CMF_DB_DEF stDef{{SIZE, SIZE, SIZE, 0, 256}};
    if (uint32_t uiRet = CMF_TPC_CreateDB(RDM_DB_NAME, nullptr, &stDef, pstLocal)) {
        RDM_Printf("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, CFG_BOX_MODULE, BOX_KIND);
        RDM_Printf("RDM_CREATE_DDB_FAILED\r\n      (ddbname: %s) ", RDM_DB_NAME);
        return uiRet;
    }
    const uint32_t uiRet = CMF_TPC_OpenDB(nullptr, RDM_DB_NAME, puiDbId);
    if (uiRet)
        CMF_TPC_DropDB(RDM_DB_NAME, 0);
    return uiRet;
}

uint32_t RDM_Init_CreateConSessionInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_SESSION);
}
uint32_t RDM_Init_CreateIpdyninfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_IP);
}
uint32_t RDM_Init_CreateSubConditionNameInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_COND_NAME);
}
uint32_t RDM_Init_CreateSubConditionIDInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_COND_ID);
}
uint32_t RDM_Init_CreateSubConditionAllInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_COND_ALL);
}
uint32_t RDM_Init_CreateNtfSubCondInfoTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_NOTIFICATION);
}
uint32_t RDM_Init_CreateSnmpStartTrapStatusTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_SNMP_TARGET);
}
uint32_t RDM_Init_CreateSnmpVsEngineBootsTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return CreateTable(uiDbId, RDM_CLASS_SNMP_BOOTS);
}

uint32_t RDM_GetDynClassInfoStub(uint32_t uiClassId, RDM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    const Class *pstClass = FindClass(uiClassId);
    if (!pstClass) {
        pstInfo->uiClassId = 0;
        pstInfo->ucFieldNum = 0;
        return Fail(RDM_ERR_CLASS_INVALID, "ClassInfo");
    }
    *pstInfo = {pstClass->uiId, pstClass->usRecLen, static_cast<uint8_t>(pstClass->fields.size()), pstClass->uiAgeing,
                pstClass->fields.data()};
    return CFG_OK;
}

const RDM_FIELD_INFO_STUB *RDM_GetDynFieldInfoStub(uint32_t uiClassId, uint8_t ucField, CFG_LOCAL_DATA *)
{
    const Class *pstClass = FindClass(uiClassId);
    if (pstClass && ucField < pstClass->fields.size())
        return &pstClass->fields[ucField];
    Fail(pstClass ? RDM_ERR_PARA_INVALID : RDM_ERR_CLASS_INVALID, "FieldInfo");
    return nullptr;
}

const RDM_FIELD_INFO_STUB *RDM_GetDynGenFieldInfoStub(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    const Class *pstClass = FindClass(uiClassId);
    if (pstClass && pstClass->uiAgeing == RDM_AGEING_NOW)
        return &pstClass->fields[0];
    Fail(RDM_ERR_CLASS_INVALID, "GenFieldInfo");
    return nullptr;
}

uint32_t RDM_ConvertFieldValue2Integer(uint32_t uiType, const void *pvValue, uint32_t *puiInteger, CFG_LOCAL_DATA *)
{
    uint32_t uiRet = CFG_OK;
    if (const uint32_t uiSize = IntegerSize(uiType, __func__, uiRet)) {
        *puiInteger = 0;
        memcpy(puiInteger, pvValue, uiSize); // both boards of this kind are little-endian
    }
    return uiRet;
}

uint32_t RDM_ConvertInteger2FieldValue(uint32_t uiType, void *pvValue, uint32_t *puiSize, uint32_t uiInteger,
                                       CFG_LOCAL_DATA *)
{
    uint32_t uiRet = CFG_OK;
    if (const uint32_t uiSize = IntegerSize(uiType, __func__, uiRet)) {
        memcpy(pvValue, &uiInteger, uiSize);
        *puiSize = uiSize;
    }
    return uiRet;
}

DMS_MSG *RDM_MsgAlloc(uint32_t uiPid, uint32_t uiSize)
{
    if (DMS_MSG *pstMsg = CFG_MsgCreate(uiPid, uiSize))
        return pstMsg;
    Fail(RDM_ERR_MALLOC_FAILED, "CrtMsgErrSize");
    ++g_uiMsgAllocFailCount;
    RDM_Printf("Evt=[%d] Type=[%d] Num=[%d]\r\n", RDM_ERR_MALLOC_FAILED, CFG_BOX_MODULE, BOX_KIND);
    RDM_Printf("MSG_ALLOC_FAILED \r\n      (PID: 0x%08x, SIZE: %u)", uiPid, uiSize);
    return nullptr;
}

uint32_t RDM_MsgDup(DMS_MSG **ppstCopy, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return Fail(RDM_ERR_NULL_PTR, "MsgDup");
    const uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    DMS_MSG *pstCopy = RDM_MsgAlloc(pstLocal->ThisPid, uiLen);
    if (!pstCopy)
        return RDM_ERR_MALLOC_FAILED;
    memcpy(static_cast<void *>(pstCopy), pstMsg, uiLen);
    CFG_CommMsgIntfSet(pstCopy, CFG_CommMsgIntfGet(pstMsg));
    CFG_CommMsgSubIntfSet(pstCopy, CFG_CommMsgSubIntfGet(pstMsg));
    *ppstCopy = pstCopy;
    return CFG_OK;
}

void RDM_Printf(const char *szFormat, ...)
{
    constexpr size_t TEXT_MAX = 65535;
    if (!szFormat || !CMF_LOG_ON(8))
        return;
    va_list args, again;
    va_start(args, szFormat);
    va_copy(again, args);
    const int iLen = vsnprintf(nullptr, 0, szFormat, args);
    if (iLen > 0) {
        std::string text(std::min<size_t>(static_cast<size_t>(iLen), TEXT_MAX), '\0');
        vsnprintf(text.data(), text.size() + 1, szFormat, again);
        CMF_OutFmtStr(8, "RDM", "%s", text.c_str());
    }
    va_end(again);
    va_end(args);
}
