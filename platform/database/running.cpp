// The component's databases by their purpose, and what it reads from the running one.
#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/depository/depository.h"
#include "platform/model/class.h"
#include "platform/system/system.h"

uint32_t g_uiMasterDBId = PLT_DB_NONE;

using namespace database;

namespace
{

constexpr size_t NAME_ROOM = 16;
constexpr char STARTUP_TABLE[] = "StpTBL", SPECIFICATION[] = "paf.dat";
constexpr uint16_t POLICY_TABLE = 15475, EXTENDED_POLICY_TABLE = 15476;
constexpr uint16_t CONTAINER_TABLE = 1626, VIRTUAL_SYSTEM_TABLE = 1916;

// Places in a running database's description.
constexpr size_t FLOW_ID = 12, MAGIC_ID = 11236;

uint32_t MakeName(const char *format, uint32_t number, char *out)
{
    if (!out)
        return PLT_ERR_NULL;
    snprintf(out, NAME_ROOM, format, number);
    return 0;
}

uint32_t OwnRunningDatabase(uint32_t &id)
{
    return CFG_GetRDBID(OwnLogicalSystem(), 0, &id, nullptr);
}

// The first fields of a class, packed. A table of a running database has the words that say
// which fields are set in front; an application's has not.
CMF_DB_FIELDS ClassFields(const Layout &layout, uint8_t count)
{
    bool plain = layout.fields.size() == count;
    CMF_DB_FIELDS fields{count, {}};
    for (uint8_t i = 0; i < count; ++i)
        fields.aucField[i] = static_cast<uint8_t>(i + (plain ? 0 : 1));
    return fields;
}

// All records of a table as structures that have the class's first fields and nothing else.
// A table that is missing has none.
template <class T> uint32_t ReadAll(uint32_t cdb, uint32_t db, uint16_t table, uint8_t count, std::vector<T> &records)
{
    return Guarded(db, [&](Store &store) -> uint32_t {
        View view;
        uint32_t ret = store.Open(cdb, db, table, view);
        if (ret)
            return ret == PLT_DB_NO_TABLE ? 0 : ret;
        if (view.Form().fields.size() < count)
            return PLT_ERR_ARGUMENT;
        CMF_DB_FIELDS wanted = ClassFields(view.Form(), count);
        Projection fields;
        Filter everything;
        if ((ret = fields.Set(view.Form(), &wanted)) || fields.Length() != sizeof(T))
            return ret ? ret : PLT_ERR_ARGUMENT;
        Scan scan(view, everything);
        while (const Row *row = scan.Next())
            fields.Pack(row->Data(), reinterpret_cast<uint8_t *>(&records.emplace_back()));
        return 0;
    });
}

// One block that the caller frees; null for none.
template <class T> uint32_t Give(const std::vector<T> &records, uint32_t *number, T **block)
{
    *number = static_cast<uint32_t>(records.size());
    *block = nullptr;
    if (records.empty())
        return 0;
    auto bytes = static_cast<uint32_t>(records.size() * sizeof(T));
    *block = static_cast<T *>(CMF_MallocInit(nullptr, bytes, __FILE__, __LINE__));
    if (!*block)
        return PLT_ERR_MEMORY;
    memcpy(*block, records.data(), bytes);
    return 0;
}

} // namespace

// ---- Databases by purpose ---------------------------------------------------------------

uint32_t CFG_MakeNameForRDB(uint32_t uiLsId, uint32_t, char *pcDbName)
{
    return MakeName("rdb%x", uiLsId, pcDbName);
}

uint32_t CFG_GetRDBID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    char name[NAME_ROOM];
    CFG_MakeNameForRDB(uiLsId, uiVsId, name);
    return CMF_TPC_GetDBId(name, puiDbId);
}

uint32_t CFG_GetMasterDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    if (!puiDbId)
        return PLT_ERR_NULL;
    if (g_uiMasterDBId == PLT_DB_NONE)
        return PLT_DB_NO_NAME;
    *puiDbId = g_uiMasterDBId;
    return 0;
}

uint32_t CFG_SetMasterDBID(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    g_uiMasterDBId = uiDbId;
    return 0;
}

uint32_t CFG_GetDepositoryDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetMasterDBID(puiDbId, pstLocal);
}

uint32_t CFG_GetSpecDBId(uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    return CMF_TPC_GetDBId(SPECIFICATION, puiDbId);
}

uint32_t CFG_MakeCfgDBName(uint32_t uiKey, char *pcDbName)
{
    return MakeName("cfgdb%x", uiKey, pcDbName);
}

uint32_t CFG_GetCfgDBID(uint32_t uiKey, uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    char name[NAME_ROOM];
    CFG_MakeCfgDBName(uiKey, name);
    return CMF_TPC_GetDBId(name, puiDbId);
}

uint32_t CFG_GetStartupTblID(uint32_t uiCfgDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *)
{
    return CMF_TPC_GetTblId(uiCfgDbId, STARTUP_TABLE, pusTblId);
}

uint32_t CMF_DBInfo_InitByType(uint32_t uiDbType, uint16_t usSessionId, CMF_DB_REF *pstRef)
{
    enum { MASTER, CANDIDATE, RUNNING };
    constexpr uint16_t NO_SESSION = 0xFFFF;
    if (!pstRef)
        return PLT_ERR_NULL;
    if (uiDbType > RUNNING || (uiDbType == CANDIDATE && usSessionId == NO_SESSION))
        return PLT_ERR_ARGUMENT;
    CMF_DB_REF ref{PLT_DB_NONE, PLT_DB_NONE, uiDbType == MASTER};
    uint32_t ret = uiDbType == MASTER          ? CFG_GetMasterDBID(&ref.uiDbId, nullptr)
                   : usSessionId == NO_SESSION ? OwnRunningDatabase(ref.uiDbId)
                                               : DEP_SessionGetDBID(usSessionId, &ref.uiCdbId, &ref.uiDbId);
    if (ret)
        return ret;
    if (uiDbType == RUNNING)
        ref.uiCdbId = PLT_DB_NONE;
    *pstRef = ref;
    return 0;
}

// ---- Startup files ----------------------------------------------------------------------

// The table is in the component's own database, whose key the component keeps; no other
// database has a table of that name.
uint32_t CFG_GetCfgFileRecord(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *, const char *pcName,
                              CFG_CFGFILE_REC *pstRec)
{
    if (!pcName || !pstRec)
        return PLT_ERR_NULL;
    if (strlen(pcName) >= sizeof(CMF_DB_COND::aucValue))
        return PLT_ERR_ARGUMENT;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        CMF_DB_CONDS key{};
        key.usNum = 3;
        key.astCond[1].ucFieldId = 1;
        key.astCond[2].ucFieldId = 2;
        memcpy(key.astCond[0].aucValue, &uiLsId, sizeof uiLsId);
        memcpy(key.astCond[1].aucValue, &uiVsId, sizeof uiVsId);
        strcpy(reinterpret_cast<char *>(key.astCond[2].aucValue), pcName);
        for (auto &[id, database] : store.databases) {
            const Table *table = database.FindTable(STARTUP_TABLE);
            CMF_DB_RECBUF buffer{0, 1, sizeof *pstRec, 0, reinterpret_cast<uint8_t *>(pstRec)};
            if (table && table->layout->length == sizeof *pstRec)
                return CMF_DBSelectFirstRec(id, table->id, &key, nullptr, &buffer);
        }
        return PLT_ERR_NOT_FOUND;
    });
}

// ---- What the running database says of itself -------------------------------------------

uint32_t CFG_GetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlowId, uint32_t *puiMagicId,
                           CFG_LOCAL_DATA *pstLocal)
{
    uint32_t id;
    if (uint32_t ret = CFG_GetRDBID(uiLsId, uiVsId, &id, pstLocal))
        return ret;
    return WithDatabase(id, [&](Store &, Database &database) -> uint32_t {
        auto read = [&](size_t at, uint32_t *out) {
            const std::vector<uint8_t> &description = database.content.description;
            if (out)
                *out = 0;
            if (out && at + sizeof *out <= description.size())
                memcpy(out, &description[at], sizeof *out);
        };
        read(FLOW_ID, puiFlowId);
        read(MAGIC_ID, puiMagicId);
        return 0;
    });
}

uint32_t CFG_SetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlowId, uint32_t uiMagicId,
                           CFG_LOCAL_DATA *pstLocal)
{
    uint32_t id;
    if (uint32_t ret = CFG_GetRDBID(uiLsId, uiVsId, &id, pstLocal))
        return ret;
    return WithDatabase(id, [&](Store &, Database &database) -> uint32_t {
        std::vector<uint8_t> &description = database.content.description;
        if (description.size() < MAGIC_ID + sizeof uiMagicId)
            description.resize(MAGIC_ID + sizeof uiMagicId);
        memcpy(&description[FLOW_ID], &uiFlowId, sizeof uiFlowId);
        memcpy(&description[MAGIC_ID], &uiMagicId, sizeof uiMagicId);
        return 0;
    });
}

uint32_t CFG_GetCfgPolicyByType(uint32_t *puiValue, uint32_t uiType, CFG_LOCAL_DATA *)
{
    uint32_t id, value;
    if (!puiValue)
        return PLT_ERR_NULL;
    if (OwnRunningDatabase(id))
        return PLT_ERR_NOT_FOUND;
    CMF_DB_CONDS key{};
    key.usNum = 1;
    key.astCond[0].ucFieldId = 1;
    memcpy(key.astCond[0].aucValue, &uiType, sizeof uiType);
    CMF_DB_FIELDS fields{1, {2}};
    CMF_DB_RECBUF buffer{0, 1, sizeof value, 0, reinterpret_cast<uint8_t *>(&value)};
    uint32_t ret = CMF_DBSelectFirstRec(id, POLICY_TABLE, &key, &fields, &buffer);
    if (ret)
        return ret == PLT_DB_NO_TABLE ? PLT_ERR_NOT_FOUND : ret;
    *puiValue = value;
    return 0;
}

uint32_t CFG_ConfigPolicyGet(void *pvPolicy, CFG_LOCAL_DATA *)
{
    constexpr uint32_t LENGTH = 132;
    constexpr uint8_t FIELDS = 32;
    uint32_t id;
    if (!pvPolicy)
        return PLT_ERR_NULL;
    if (uint32_t ret = OwnRunningDatabase(id))
        return ret;
    CMF_DB_FIELDS fields{FIELDS, {}};
    for (uint8_t i = 0; i < FIELDS; ++i)
        fields.aucField[i] = i + 1;
    uint8_t policy[LENGTH];
    CMF_DB_RECBUF buffer{0, 1, LENGTH, 0, policy};
    if (uint32_t ret = CMF_DBSelectFirstRec(id, EXTENDED_POLICY_TABLE, nullptr, &fields, &buffer))
        return ret;
    if (buffer.uiRecLen != LENGTH)
        return PLT_ERR_ARGUMENT;
    memcpy(pvPolicy, policy, LENGTH);
    return 0;
}

// ---- Virtual systems --------------------------------------------------------------------

uint32_t CMF_GetVsContainerListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_CONTAINER **ppstList)
{
    constexpr uint8_t FIELDS = 5;
    if (!puiNum || !ppstList)
        return PLT_ERR_NULL;
    std::vector<CMF_VS_CONTAINER> list;
    uint32_t ret = ReadAll(uiCdbId, uiDbId, CONTAINER_TABLE, FIELDS, list);
    return ret ? ret : Give(list, puiNum, ppstList);
}

// Virtual system 0 always exists, whether or not it has a record.
uint32_t CMF_GetVrListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_REC **ppstList)
{
    constexpr uint8_t FIELDS = 3;
    if (!puiNum || !ppstList)
        return PLT_ERR_NULL;
    std::vector<CMF_VS_REC> list;
    if (uint32_t ret = ReadAll(uiCdbId, uiDbId, VIRTUAL_SYSTEM_TABLE, FIELDS, list))
        return ret;
    if (std::none_of(list.begin(), list.end(), [](const CMF_VS_REC &vs) { return vs.uiVsId == 0; }))
        list.insert(list.begin(), CMF_VS_REC{});
    return Give(list, puiNum, ppstList);
}

uint32_t CFG_GetAllVrRecByMode(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum,
                               CMF_VS_REC **ppstRec, CFG_LOCAL_DATA *)
{
    constexpr uint8_t FIELDS = 5;
    if (!puiNum || !ppstRec)
        return PLT_ERR_NULL;
    std::vector<CMF_VS_CONTAINER> containers;
    if (uint32_t ret = ReadAll(uiCdbId, uiRdbId, CONTAINER_TABLE, FIELDS, containers))
        return ret;
    std::vector<CMF_VS_REC> list;
    for (const CMF_VS_CONTAINER &container : containers) {
        if (container.uiMode != uiVsMode)
            continue;
        CMF_VS_REC &vs = list.emplace_back();
        vs.uiVsId = container.uiVsId;
        vs.uiLsId = container.uiLsId;
        memcpy(vs.acName, container.acName, sizeof vs.acName);
    }
    return list.empty() ? PLT_ERR_NOT_FOUND : Give(list, puiNum, ppstRec);
}

// ---- Classes and their tables -----------------------------------------------------------

uint32_t MIM_LIB_GetDimCidByDBTblId(uint32_t uiMasterDbId, uint16_t usTblId, uint32_t *puiClassId)
{
    uint32_t *classes = nullptr, number = 0;
    if (!puiClassId)
        return PLT_ERR_NULL;
    if (uint32_t ret = MIM_GetSysAllDimClass(uiMasterDbId, &classes, &number, nullptr))
        return ret;
    uint32_t *found =
        std::find_if(classes, classes + number, [&](uint32_t cid) { return CMF_GetTabIdByClassId(cid) == usTblId; });
    bool known = found != classes + number;
    if (known)
        *puiClassId = *found;
    QEB_Free_F(classes, __FILE__, __LINE__);
    return known ? 0 : PLT_ERR_NOT_FOUND;
}

uint32_t CMF_GetRecordLen(uint32_t uiClassId, uint32_t *puiLen, CFG_LOCAL_DATA *)
{
    if (!puiLen)
        return PLT_ERR_NULL;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiClassId);
    if (!info)
        return PLT_ERR_NOT_FOUND;
    *puiLen = info->uiRecLen;
    return 0;
}

uint32_t CFG_GetFilterFieldListAll(const MIM_CLASS_INFO *pstClass, CMF_DB_FIELDS *pstFields, CFG_LOCAL_DATA *)
{
    if (!pstClass || !pstFields)
        return PLT_ERR_NULL;
    if (pstClass->usFieldNum > sizeof pstFields->aucField)
        return PLT_ERR_ARGUMENT;
    pstFields->ucNum = static_cast<uint8_t>(pstClass->usFieldNum);
    for (uint32_t i = 0; i < pstClass->usFieldNum; ++i)
        pstFields->aucField[i] = static_cast<uint8_t>(pstClass->pstField[i].usFid);
    return 0;
}
