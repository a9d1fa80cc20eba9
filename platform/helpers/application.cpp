/*
 * Keeps the status of boards and applications in two temporary tables of the depository database,
 * and answers questions about boards from the running database. The create functions fill the
 * tables from the deployment; after that the setters insert or replace single rows and the getters
 * read them by key or by conditions. Setters and getters look their table up by name at every
 * call, so no table number is kept here. The one variable that lasts between calls is
 * codeOfObjects, which PLT_SetCodeOfObjects sets and CFGI_GetLocCfgVeriCodeRec uses.
 */
#include "platform/helpers/application.h"

#include <algorithm>

#include "platform/helpers/list.h"
#include "platform/message/byte_order.h"
#include "platform/messaging/directory.h"
#include "platform/model/class.h"
#include "platform/model/record.h"
#include "platform/model/system_class.h"
#include "platform/model/table.h"
#include "platform/result.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

constexpr char LOCATIONS[] = "LocStatusTBL", APPLICATIONS[] = "AppStatusTBL";
constexpr uint32_t READY_LOCATION = 1;

// Fields of the two tables.
enum : uint8_t { LOCATION = 0 };
// Positions counted from 0, in the order in which CFG_CreateAppStatusTbl adds the fields and
// CFG_APP_STATUS_REC declares its members. A change to one of the three needs the others to
// follow.
enum : uint8_t { COMPONENT = 1, TYPE = 2, STATUS = 6, ROLE = 8 };

constexpr uint8_t LOCATION_BOARD = 3; // a field of CFG_CLASS_LOCATION

uint64_t (*codeOfObjects)(uint32_t rdb, uint32_t location);

// A view of the record, not a copy: the record must outlive it. A temporary passed within the same
// call expression lives long enough.
template <class Record> std::span<const uint8_t> BytesOf(const Record &record)
{
    return {reinterpret_cast<const uint8_t *>(&record), sizeof record};
}

uint32_t FindTable(uint32_t db, const char *name, Table &table)
{
    table.db = db;
    return CMF_TPC_GetTblId(db, name, &table.id);
}

// The table is marked temporary only after it was made. If it exists already, Make's error comes
// back and the existing table is not touched.
uint32_t MakeTable(uint32_t db, TableDefinition &definition, Table &table)
{
    table.db = db;
    uint32_t ret = definition.Make(db, &table.id);
    return ret ? ret : PLT_SetTblTemporary(db, table.id);
}

// What is deployed of the types that have a status.
std::vector<QEB_COMP_INS> Deployed()
{
    // The first call, without a buffer, only gives the number of entries; the second fills a
    // vector of that size.
    std::vector<QEB_COMP_INS> all(PLT_Deployment(nullptr, 0));
    PLT_Deployment(all.data(), static_cast<uint32_t>(all.size()));
    std::erase_if(all, [](const QEB_COMP_INS &ins) {
        return ins.uiCompType != PLT_TYPE_APPCFG && ins.uiCompType != PLT_TYPE_ADM;
    });
    return all;
}

template <class Record> uint32_t GetOne(const Table &table, const Where &key, Record *record)
{
    std::vector<uint8_t> bytes;
    uint32_t ret = FirstRecord(table, key, bytes);
    // A row of another size than the struct is refused before the copy, so the caller's record is
    // written only on success.
    if (ret || bytes.size() != sizeof *record)
        return ret ? ret : PLT_ERR_ARGUMENT;
    memcpy(record, bytes.data(), bytes.size());
    return PLT_OK;
}

// Errors have no way back to the caller: without the depository database or the table, nothing is
// written.
template <class Record> void Set(const char *name, const Record &record, const Where &key)
{
    Table table;
    uint32_t db = NONE;
    if (CFG_GetDepositoryDBID(&db, nullptr) == PLT_OK && FindTable(db, name, table) == PLT_OK)
        InsertOrReplace(table, BytesOf(record), key);
}

uint32_t GetApplications(uint32_t db, const Where &which, uint32_t *number, CFG_APP_STATUS_REC **list)
{
    if (!number || !list)
        return PLT_ERR_NULL;
    *number = 0;
    *list = nullptr;
    Table table;
    if (uint32_t ret = FindTable(db, APPLICATIONS, table))
        return ret;
    // Rows are gathered here first and handed over only if the whole walk succeeds; on an error
    // the caller keeps 0 and null.
    std::vector<CFG_APP_STATUS_REC> found;
    uint32_t ret = ForEach(table, which, [&](std::span<const uint8_t> record) -> uint32_t {
        if (record.size() != sizeof(CFG_APP_STATUS_REC))
            return PLT_ERR_ARGUMENT;
        memcpy(&found.emplace_back(), record.data(), record.size());
        return PLT_OK;
    });
    return ret ? ret : helpers::GiveList(found, number, list);
}

// The row of a class with that number in its first field.
uint32_t FindRow(uint32_t cdb, uint32_t rdb, const MIM_CLASS_INFO *info, uint32_t number, std::vector<uint8_t> &row)
{
    if (!info)
        return PLT_ERR_NOT_FOUND;
    // The first field of a class has number 1 here, while the status tables count from 0.
    uint32_t ret = FirstRecord({cdb, rdb, info->usTblId}, Where().Is(1, number), row);
    // A missing table counts as a missing row, so callers have a single case for "nothing
    // configured".
    if (ret)
        return ret == PLT_DB_NO_TABLE ? PLT_ERR_NOT_FOUND : ret;
    // The length is checked here because callers wrap the bytes in a Row and read fields from it
    // without checking again.
    return RowFits(*info, row.size()) ? PLT_OK : PLT_ERR_ARGUMENT;
}

} // namespace

// ---- Status tables ----------------------------------------------------------------------

uint32_t CFG_CreateLocStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *)
{
    Table table;
    TableDefinition definition(LOCATIONS);
    // Same order as the members of CFG_LOC_STATUS_REC, since whole structs are stored as row
    // bytes.
    definition.Number("location").Number("ls").Number("vs").Number("status").Key({LOCATION});
    uint32_t ret = MakeTable(uiDepDbId, definition, table);
    if (ret)
        return ret == PLT_ERR_EXISTS ? PLT_OK : ret;
    for (const QEB_COMP_INS &ins : Deployed()) {
        // With two applications on board 3, the first inserts the row for 3 and the second gets
        // PLT_ERR_EXISTS, which is passed over.
        ret = InsertRecord(table, BytesOf(CFG_LOC_STATUS_REC{ins.uiBoard, ins.uiLsId, 0, READY_LOCATION}));
        if (ret && ret != PLT_ERR_EXISTS) // a board may have several
            return ret;
    }
    return PLT_OK;
}

uint32_t CFG_CreateAppStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *)
{
    Table table;
    TableDefinition definition(APPLICATIONS);
    // Thirteen numbers of 4 bytes make the 52 bytes of CFG_APP_STATUS_REC; the order gives the
    // positions used in lookups, such as 6 for "status".
    for (const char *field : {"pid", "cid", "type", "ls", "vs", "location", "status", "relstatus", "role", "spare1",
                              "spare2", "spare3", "spare4"})
        definition.Number(field);
    // The component identifies a row; the second index serves the getters that select by type.
    definition.Key({COMPONENT}).FoundBy({TYPE});
    uint32_t ret = MakeTable(uiDepDbId, definition, table);
    if (ret)
        return ret == PLT_ERR_EXISTS ? PLT_OK : ret;
    for (const QEB_COMP_INS &ins : Deployed()) {
        // Zeroed, so both status fields start as 0, which means ready, and uiVsId is 0.
        CFG_APP_STATUS_REC record{};
        record.hPid = ins.uiPid;
        record.hCid = ins.uiCid;
        record.uiCompType = ins.uiCompType;
        record.uiLsId = ins.uiLsId;
        record.uiLocId = ins.uiBoard;
        record.uiHaRole = ins.uiRole;
        if ((ret = InsertRecord(table, BytesOf(record))))
            return ret;
        // Only an ADM whose identifier equals the one built for location 0 gets a second row; one
        // that already carries a board's number does not.
        if (ins.uiCompType != PLT_TYPE_ADM || ins.uiCid != PLT_MakeCid(PLT_TYPE_ADM, 0, ins.uiCid))
            continue;
        // The table is read by the active board: it reaches the other board's ADM under that board's name.
        record.uiLocId = PLT_OtherBoard(ins.uiBoard);
        // Uses the location set just before, so the order matters. The process, type and logical
        // system stay those of the first row, while the new identifier makes it a row of its own,
        // as standby.
        record.hCid = PLT_MakeCid(PLT_TYPE_ADM, record.uiLocId, ins.uiCid);
        record.uiHaRole = 1;
        if ((ret = InsertRecord(table, BytesOf(record))))
            return ret;
    }
    return PLT_OK;
}

void PLT_SetLocStatus(const CFG_LOC_STATUS_REC *pstRec)
{
    if (pstRec)
        Set(LOCATIONS, *pstRec, Where().Is(LOCATION, pstRec->uiLocId));
}

void PLT_SetAppStatus(const CFG_APP_STATUS_REC *pstRec)
{
    if (pstRec)
        Set(APPLICATIONS, *pstRec, Where().Is(COMPONENT, pstRec->hCid));
}

uint32_t CFG_GetLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec, CFG_LOCAL_DATA *)
{
    if (!pstRec)
        return PLT_ERR_NULL;
    Table table;
    uint32_t ret = FindTable(uiDepDbId, LOCATIONS, table);
    return ret ? ret : GetOne(table, Where().Is(LOCATION, uiLocId), pstRec);
}

uint32_t CFG_GetAndInsertLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec,
                                             CFG_LOCAL_DATA *pstLocal)
{
    uint32_t ret = CFG_GetLocStatusRecByLocId(uiDepDbId, uiLocId, pstRec, pstLocal);
    // Success and other errors end here. As a null pstRec has also returned by now, the pointer
    // can be written below.
    if (ret != PLT_ERR_NOT_FOUND)
        return ret;
    CFG_LOC_STATUS_REC record{uiLocId, 0, 0, READY_LOCATION};
    record.uiLsId = OwnLogicalSystem();
    Table table;
    ret = FindTable(uiDepDbId, LOCATIONS, table);
    if (!ret)
        ret = InsertRecord(table, BytesOf(record));
    // The caller sees the new record only once it is in the table.
    if (!ret)
        *pstRec = record;
    return ret;
}

uint32_t CFG_GetAppStatusRecByCid(uint32_t uiDepDbId, uint32_t uiCid, CFG_APP_STATUS_REC *pstRec, CFG_LOCAL_DATA *)
{
    if (!pstRec)
        return PLT_ERR_NULL;
    Table table;
    uint32_t ret = FindTable(uiDepDbId, APPLICATIONS, table);
    return ret ? ret : GetOne(table, Where().Is(COMPONENT, uiCid), pstRec);
}

uint32_t CFG_GetAppStatusRecByCType(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t *puiNum,
                                    CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *)
{
    return GetApplications(uiDepDbId, Where().Is(TYPE, uiCompType), puiNum, ppstRec);
}

uint32_t CFG_GetAppStatusRecByCTypeState(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiCompStatus,
                                         uint32_t *puiNum, CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *)
{
    return GetApplications(uiDepDbId, Where().Is(TYPE, uiCompType).Is(STATUS, uiCompStatus), puiNum, ppstRec);
}

uint32_t CFG_GetAppStatusRecByCTypeHaRole(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiHaRole, uint32_t *puiNum,
                                          CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *)
{
    return GetApplications(uiDepDbId, Where().Is(TYPE, uiCompType).Is(ROLE, uiHaRole), puiNum, ppstRec);
}

// ---- Boards -----------------------------------------------------------------------------

uint32_t CFG_GetOsNodeByLoc(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiLocId, uint32_t *puiOsNode, CFG_LOCAL_DATA *)
{
    if (!puiOsNode)
        return PLT_ERR_NULL;
    if (uiLocId == NONE)
        return PLT_ERR_NOT_FOUND;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(CFG_CLASS_LOCATION);
    std::vector<uint8_t> bytes;
    uint32_t ret = FindRow(uiCdbId, uiRdbId, info, uiLocId, bytes);
    // A missing row is no failure: location 17 without a row gives node 17, and with a row whose
    // board field is set to 9 it gives 9.
    if (ret && ret != PLT_ERR_NOT_FOUND)
        return ret;
    *puiOsNode = uiLocId;
    if (!ret)
        if (Row row(*info, bytes.data()); row.IsSet(LOCATION_BOARD))
            *puiOsNode = row.Number(*FieldOf(*info, LOCATION_BOARD));
    return PLT_OK;
}

uint32_t CFG_GetCurrentSlotName(char *szName, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    constexpr uint32_t ROOM = 64;
    // The smaller limit wins: a buffer of 256 is passed on as 64, one of 20 stays 20.
    return CMF_GetOsNodeShowNameByID(NONE, EnvValue(PLT_ENV_SLOT), szName, std::min(uiSize, ROOM));
}

uint32_t CFGI_GetLocCfgVeriCodeRec(uint32_t uiRdbId, uint32_t uiLocId, CFG_LOC_VERI_REC *pstRec)
{
    if (!pstRec)
        return PLT_ERR_NULL;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(CFG_CLASS_LOC_VERI_CODE);
    std::vector<uint8_t> bytes;
    if (uint32_t ret = FindRow(NONE, uiRdbId, info, uiLocId, bytes))
        return ret;
    std::span<const uint8_t> values = Row(*info, bytes.data()).Values();
    // Longer values are accepted and the rest ignored; shorter ones would make the copy read past
    // the row.
    if (values.size() < sizeof *pstRec)
        return PLT_ERR_ARGUMENT;
    // Works because the struct is packed: the code follows the 4 bytes of the location without
    // padding.
    memcpy(pstRec, values.data(), sizeof *pstRec);
    // Added to the caller's copy, not to the stored row: a stored 100 and a result of 7 give 107.
    // The sum wraps at 64 bits.
    if (codeOfObjects)
        pstRec->ullCode += codeOfObjects(uiRdbId, uiLocId);
    return PLT_OK;
}

void PLT_SetCodeOfObjects(uint64_t (*pfnCode)(uint32_t uiRdbId, uint32_t uiLocId))
{
    codeOfObjects = pfnCode;
}

uint32_t CFG_CreateAppByteOrderTbl(CFG_LOCAL_DATA *pstLocal)
{
    // There is no table to make: creating is the same reset as dropping, and it succeeds.
    CFG_DropAppByteOrderTbl(pstLocal);
    return PLT_OK;
}

void CFG_DropAppByteOrderTbl(CFG_LOCAL_DATA *)
{
    constexpr uint32_t BOARDS = 32, OURS = 1;
    // Sets boards 0 to 31 back to the same order as ours.
    for (uint32_t board = 0; board < BOARDS; ++board)
        PLT_SetByteOrder(board, OURS);
}

// ---- Components -------------------------------------------------------------------------

uint32_t CFG_GetCompNameByTypeExt(uint32_t uiCompType, CFG_LOCAL_DATA *)
{
    constexpr uint32_t SYSTEM = 6, UNKNOWN = 10;
    return uiCompType == PLT_TYPE_CFG ? SYSTEM : UNKNOWN;
}

int32_t CFG_CompareUint32(const void *pvA, const void *pvB)
{
    return SMP_CompareUint32(pvA, pvB);
}
