// Databases: making, opening and dropping them, their names and descriptions.
#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/database/watch.h"
#include "platform/log/log.h"
#include "platform/log/trace_record.h"
#include "platform/system/system.h"

using namespace database;

namespace
{

// The record that the debug displays show for each open, close and drop.
enum class Operation { Open, Close, Drop };
// The record starts as zeros, and the operation picks which one of the three pairs of time and
// result is filled. A drop must be reported while the database still exists, since its identifier
// and name are read here.
void Report(Operation operation, const Database &database, uint32_t result)
{
    constexpr uint32_t OPER_TYPE = 49;
    CMF_DB_OPER_REC record{};
    record.uiCdbId = PLT_DB_NONE;
    record.uiDbId = database.id;
    // string::copy adds no terminator; leaving the last byte alone keeps the zero that the record
    // began with.
    database.name.copy(record.szName, sizeof record.szName - 1);
    bool open = operation == Operation::Open, close = operation == Operation::Close;
    QEB_SystimeGet(open ? &record.stStart : close ? &record.stClose : &record.stDrop);
    (open ? record.uiOpenRet : close ? record.uiCloseRet : record.uiDropRet) = result;
    CMF_InsertOneDebugInfoNode(OPER_TYPE, &record, sizeof record);
}

// Reports first, because store.Drop ends the database that the reference points to. TellOfChange
// follows the removal, so whoever it reaches finds the database gone.
uint32_t Drop(Store &store, Database &database)
{
    Report(Operation::Drop, database, 0);
    store.Drop(database);
    TellOfChange();
    return 0;
}

// The name and its zero must both fit: with 16 bytes of room, 15 characters pass and 16 are
// refused. Nothing is written on refusal.
uint32_t CopyName(const Database &database, char *out, size_t room)
{
    if (database.name.size() >= room)
        return PLT_ERR_ARGUMENT;
    memcpy(out, database.name.c_str(), database.name.size() + 1);
    return 0;
}

} // namespace

uint32_t CMF_TPC_CreateDB(const char *pcDbName, const char *, const CMF_DB_DEF *, CFG_LOCAL_DATA *)
{
    if (!pcDbName)
        return PLT_ERR_NULL;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        Database *database;
        return store.Create(NameFrom(pcDbName), database);
    });
}

uint32_t CMF_TPC_OpenDB(const char *, const char *pcDbName, uint32_t *puiDbId)
{
    if (!puiDbId)
        return PLT_ERR_NULL;
    return WithDatabase(pcDbName, [&](Store &, Database &database) -> uint32_t {
        Report(Operation::Open, database, 0);
        *puiDbId = database.id;
        return 0;
    });
}

uint32_t CMF_DBOpenDB(const char *pcDir, const char *pcDbName, uint32_t *puiDbId)
{
    return CMF_TPC_OpenDB(pcDir, pcDbName, puiDbId);
}

uint32_t CMF_TPC_CloseDB(uint32_t uiDbId)
{
    return WithDatabase(uiDbId, [](Store &, Database &database) -> uint32_t {
        Report(Operation::Close, database, 0);
        return 0;
    });
}

uint32_t CMF_DBCloseDB(uint32_t uiDbId)
{
    return CMF_TPC_CloseDB(uiDbId);
}

uint32_t CMF_TPC_DropDB(const char *pcDbName, uint32_t)
{
    return WithDatabase(pcDbName, Drop);
}

uint32_t CMF_DBDropDB(const char *pcDbName, uint32_t uiMode)
{
    return CMF_TPC_DropDB(pcDbName, uiMode);
}

uint32_t CMF_DBInfo_DropDB(const CMF_DB_REF *pstRef, uint32_t)
{
    return pstRef ? WithDatabase(pstRef->uiDbId, Drop) : PLT_ERR_NULL;
}

uint32_t CMF_TPC_GetDBId(const char *pcDbName, uint32_t *puiDbId)
{
    if (!puiDbId)
        return PLT_ERR_NULL;
    return WithDatabase(pcDbName, [&](Store &, Database &database) -> uint32_t {
        *puiDbId = database.id;
        return 0;
    });
}

// Returns with the store's mutex held. The same thread must call CMF_OperRdbSema_V once for each
// call of this, on its error paths too, or other threads wait without end.
uint32_t CMF_OperRdbSema_P(void)
{
    Store::Get().mutex.lock();
    return 0;
}

uint32_t CMF_OperRdbSema_V(void)
{
    Store::Get().mutex.unlock();
    return 0;
}

uint32_t CMF_TPC_GetDBName(uint32_t uiDbId, char *pcDbName)
{
    // No argument tells the size of the buffer, so callers must bring 16 bytes; DB_GetDBName
    // expects 64 and takes the longer names.
    constexpr size_t ROOM = 16;
    if (!pcDbName)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) { return CopyName(database, pcDbName, ROOM); });
}

uint32_t CMF_DBGetDBName(uint32_t uiDbId, char *pcDbName)
{
    return CMF_TPC_GetDBName(uiDbId, pcDbName);
}

uint32_t CMF_DBInfo_GetDBName(const CMF_DB_REF *pstRef, char *pcDbName)
{
    return pstRef ? CMF_TPC_GetDBName(pstRef->uiDbId, pcDbName) : PLT_ERR_NULL;
}

uint32_t DB_GetDBName(uint32_t uiDbId, char *pcDbName)
{
    if (!pcDbName)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId,
                        [&](Store &, Database &database) { return CopyName(database, pcDbName, MAX_NAME + 1); });
}

// Without an array the incoming number is ignored and the databases are counted. With one, the
// walk ends when the room is used up: for five databases and a number of 3, three names are
// written, 3 comes back and the result is 0.
uint32_t DBINIT_GetDatabaseNamesEx(uint32_t *puiNum, char **ppcNames)
{
    if (!puiNum)
        return PLT_ERR_NULL;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        uint32_t count = 0;
        for (const auto &[id, database] : store.databases) {
            // The count is tested before ppcNames[count] is read, so the array is not read past
            // its room. A name that does not fit ends the list as well.
            if (ppcNames && (count >= *puiNum || CopyName(database, ppcNames[count], MAX_NAME + 1)))
                break;
            ++count;
        }
        *puiNum = count;
        return 0;
    });
}

uint32_t CMF_TPC_GetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc)
{
    if (!puiLen || !pucDesc)
        return PLT_ERR_NULL;
    return WithDatabase(pcDbName, [&](Store &, Database &database) -> uint32_t {
        const std::vector<uint8_t> &description = database.content.description;
        // Room for 100 bytes and a description of 40 give 40 bytes and 60 zeros. Room for 30 gives
        // the first 30, still with result 0.
        size_t copied = std::min<size_t>(*puiLen, description.size());
        std::copy_n(description.begin(), copied, pucDesc);
        std::fill(pucDesc + copied, pucDesc + *puiLen, 0);
        return 0;
    });
}

uint32_t CMF_TPC_GetRDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc)
{
    return CMF_TPC_GetDBDesc(pcDbName, puiLen, pucDesc);
}

uint32_t CMF_DBGetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc)
{
    return CMF_TPC_GetDBDesc(pcDbName, puiLen, pucDesc);
}

uint32_t CMF_TPC_SetDBDesc(const char *pcDbName, const uint8_t *pucDesc, uint32_t uiLen)
{
    if (!pucDesc)
        return PLT_ERR_NULL;
    if (uiLen > MAX_DESCRIPTION)
        return PLT_ERR_ARGUMENT;
    return WithDatabase(pcDbName, [&](Store &, Database &database) -> uint32_t {
        // Old bytes beyond uiLen do not survive, and a length of 0 leaves an empty description.
        database.content.description.assign(pucDesc, pucDesc + uiLen);
        return 0;
    });
}

uint32_t CMF_TPC_GetDBFixDesc(const char *pcDbName, uint8_t *pucDesc)
{
    if (!pucDesc)
        return PLT_ERR_NULL;
    return WithDatabase(pcDbName, [&](Store &, Database &database) -> uint32_t {
        // Copies the array whole with no length to check, so the caller's buffer must hold all of
        // it.
        std::copy(database.content.fixedDescription.begin(), database.content.fixedDescription.end(), pucDesc);
        return 0;
    });
}

uint32_t MIM_RDB_ReadDescOf(uint32_t uiDbId, uint8_t *pucDesc)
{
    constexpr uint32_t RUNNING_DESCRIPTION = 15572;
    if (!pucDesc)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) {
        // A shorter description is filled up with zeros to this size and a longer one is cut, so
        // the caller's buffer must have all 15,572 bytes.
        uint32_t length = RUNNING_DESCRIPTION;
        return CMF_TPC_GetDBDesc(database.name.c_str(), &length, pucDesc);
    });
}

uint32_t CMF_DBInfo_ResetBkpProgress(const CMF_DB_REF *pstRef)
{
    if (!pstRef)
        return PLT_ERR_NULL;
    return WithDatabase(pstRef->uiDbId, [](Store &, Database &database) -> uint32_t {
        database.saveProgress = 0;
        return 0;
    });
}
