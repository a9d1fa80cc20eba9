/*
 * Keeps, for each virtual system, when and from which terminal a user last changed the
 * configuration. The data are in the system's block in memory, which answers queries, and in a
 * checksummed area of the database description. Setting them changes the block, then reads, edits
 * and writes back the description. Restoring goes from a description, running or in a file, to the
 * block; records from a file whose virtual system is not there yet wait in the store until
 * TakeKeptRecord hands them over.
 */
#include "platform/depository/change_record.h"

#include <algorithm>

#include "platform/database/database.h"

using namespace dep;

namespace
{

// The place in the description that the component passes through unread:
// {magic, count, count records, CRC-32 of all that}.
constexpr size_t RECORDS_AT = 11468;
constexpr uint32_t MAGIC = 0x44465231;
// The 12 bytes are magic, count and CRC, which leaves 4092 for records. The division rounds down,
// so a full set still ends within the 15572 bytes.
constexpr size_t MOST_RECORDS = (15572 - RECORDS_AT - 12) / sizeof(ChangeRecord);

constexpr uint32_t UNKNOWN_TERMINAL = 10;

ChangeRecord *FindRecord(std::vector<ChangeRecord> &records, uint32_t uiLsId, uint32_t uiVsId)
{
    auto found =
        std::ranges::find_if(records, [&](auto &record) { return record.ls == uiLsId && record.vs == uiVsId; });
    return found == records.end() ? nullptr : &*found;
}

void Take(CFG_VS_COMM_CB &vs, const ChangeRecord &record)
{
    vs.stUserChgTime = record.time;
    vs.uiUserChgTerminal = record.terminal;
}

// DEP_RestoreFlowIDRecordWithDat calls this with the lock already held, so it relies on Locked
// being nestable. When there is no block, the state of the lock tells a missing virtual system
// from a missing depository.
uint32_t TakeIntoBlock(const ChangeRecord &record)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = DEP_VsCommCBGet(record.ls, record.vs);
    if (!vs)
        return lock ? PLT_ERR_NO_VS : PLT_ERR_NO_DEPOSITORY;
    Take(*vs, record);
    return PLT_OK;
}

} // namespace

namespace dep
{

uint32_t Description::ReadRunning(uint32_t uiLsId, uint32_t uiVsId)
{
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLsId, uiVsId, name_))
        return uiRet;
    uint32_t uiLength = bytes_.size();
    return CMF_TPC_GetDBDesc(name_, &uiLength, bytes_.data());
}

uint32_t Description::ReadFile(const char *pszPath)
{
    uint32_t uiLength = bytes_.size();
    return PLT_ReadDesc(pszPath, bytes_.data(), &uiLength);
}

// Writes under the name that ReadRunning has set, so that call must come first; ReadFile sets
// none.
uint32_t Description::Write() const
{
    return CMF_TPC_SetDBDesc(name_, bytes_.data(), bytes_.size());
}

uint32_t Description::GetRecords(std::vector<ChangeRecord> *records) const
{
    records->clear();
    if (Word(RECORDS_AT) != MAGIC)
        return DEP_NO_CHANGE_RECORDS;
    uint32_t uiCount = Word(RECORDS_AT + 4);
    // The count is checked before it serves as a length, which keeps the checksum and the copy
    // inside the buffer. With no records the CRC covers 8 bytes and is itself at RECORDS_AT + 8.
    if (uiCount > MOST_RECORDS)
        return DEP_CHANGE_RECORDS_DAMAGED;
    size_t length = 8 + uiCount * sizeof(ChangeRecord);
    if (KEL_MakeCrc32bit(bytes_.data() + RECORDS_AT, length, 0) != Word(RECORDS_AT + length))
        return DEP_CHANGE_RECORDS_DAMAGED;
    records->resize(uiCount);
    if (uiCount)
        memcpy(records->data(), bytes_.data() + RECORDS_AT + 8, uiCount * sizeof(ChangeRecord));
    return PLT_OK;
}

void Description::SetRecords(const std::vector<ChangeRecord> &records)
{
    // Records beyond the limit are dropped from the end, which is why a new one is inserted at the
    // front.
    uint32_t head[] = {MAGIC, static_cast<uint32_t>(std::min(records.size(), MOST_RECORDS))};
    size_t length = 8 + head[1] * sizeof(ChangeRecord);
    memcpy(bytes_.data() + RECORDS_AT, head, sizeof(head));
    memcpy(bytes_.data() + RECORDS_AT + 8, records.data(), length - 8);
    uint32_t uiCrc = KEL_MakeCrc32bit(bytes_.data() + RECORDS_AT, length, 0);
    memcpy(bytes_.data() + RECORDS_AT + length, &uiCrc, sizeof(uiCrc));
}

void TakeKeptRecord(Depository &store, CFG_VS_COMM_CB &vs)
{
    if (ChangeRecord *record = FindRecord(store.keptRecords, vs.uiLsId, vs.uiVsId)) {
        // Taken before the erase, because the pointer leads into the vector. Once erased, the
        // record cannot overwrite a later change.
        Take(vs, *record);
        store.keptRecords.erase(store.keptRecords.begin() + (record - store.keptRecords.data()));
    }
}

} // namespace dep

uint32_t DEP_SetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, const CFG_SESSION_CB *pstSession)
{
    if (!pstSession)
        return PLT_ERR_NULL;
    ChangeRecord record{uiLsId, uiVsId, {}, pstSession->usCurAgentType};
    CMF_GetCurrentTime(&record.time);
    // The block is changed first and keeps the new time even when the description cannot be read
    // or written afterwards.
    if (uint32_t uiRet = TakeIntoBlock(record))
        return uiRet;

    Description description;
    if (uint32_t uiRet = description.ReadRunning(uiLsId, uiVsId))
        return uiRet;
    std::vector<ChangeRecord> records;
    // The result may be ignored: without valid records the list comes back empty, and a new one is
    // begun with this record.
    description.GetRecords(&records);
    if (ChangeRecord *old = FindRecord(records, uiLsId, uiVsId))
        *old = record;
    else
        records.insert(records.begin(), record);
    description.SetRecords(records);
    return description.Write();
}

uint32_t DEP_GetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, CMF_DATETIME *pstTime,
                                             uint32_t *puiTerminal)
{
    if (!pstTime || !puiTerminal)
        return PLT_ERR_NULL;
    *pstTime = {};
    *puiTerminal = 0;
    Locked lock;
    const CFG_VS_COMM_CB *vs = DEP_VsCommCBGet(uiLsId, uiVsId);
    if (!vs)
        return lock ? PLT_ERR_NO_VS : PLT_ERR_NO_DEPOSITORY;
    *pstTime = vs->stUserChgTime;
    *puiTerminal = vs->uiUserChgTerminal;
    return PLT_OK;
}

uint32_t DEP_GetConfigChgTimeBySession(uint16_t usSessionId, uint8_t *pucTime)
{
    if (!pucTime)
        return PLT_ERR_NULL;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    const CFG_VS_COMM_CB *vs = DEP_VsCommCBGet(session->uiLrId, session->uiVrId);
    // Only a virtual system of mode 1 answers with its own time; one of another mode gives that of
    // virtual system 0. A system that does not exist gets no such substitute.
    if (vs && vs->uiVsMode != 1)
        vs = DEP_VsCommCBGet(session->uiLrId, 0);
    if (!vs)
        return PLT_ERR_NO_VS;
    // The caller's buffer must have room for 7 bytes.
    memcpy(pucTime, &vs->stUserChgTime, 7);
    return PLT_OK;
}

uint32_t DEP_RestoreUserConfigRecordFromBak(uint32_t uiLsId, uint32_t uiVsId, const CMF_DATETIME *pstTime,
                                            uint32_t uiTerminal)
{
    return pstTime ? TakeIntoBlock({uiLsId, uiVsId, *pstTime, uiTerminal}) : PLT_ERR_NULL;
}

uint32_t DEP_RestoreFlowIDRecordWithDat(const char *pszDatFile, uint32_t uiLsId)
{
    if (!pszDatFile)
        return PLT_ERR_NULL;
    Description description;
    if (uint32_t uiRet = description.ReadFile(pszDatFile))
        return uiRet;
    std::vector<ChangeRecord> records;
    if (uint32_t uiRet = description.GetRecords(&records))
        return uiRet;

    // One lock spans the loop, since keptRecords is part of the store that it guards.
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    for (const ChangeRecord &record : records) {
        if (record.ls != uiLsId || TakeIntoBlock(record) == PLT_OK)
            continue;
        // Replacing keeps one record for each virtual system, so after repeated restores the last
        // file counts.
        if (ChangeRecord *kept = FindRecord(lock->keptRecords, record.ls, record.vs))
            *kept = record;
        else
            lock->keptRecords.push_back(record);
    }
    return PLT_OK;
}

uint32_t DEP_RestoreFlowIDRecordWithoutDat(uint32_t uiLsId, uint32_t uiVsId)
{
    // The present time and the unknown terminal stand unless the running database has a valid
    // record for this virtual system. A failed read is not reported.
    ChangeRecord record{uiLsId, uiVsId, {}, UNKNOWN_TERMINAL};
    CMF_GetCurrentTime(&record.time);
    Description description;
    std::vector<ChangeRecord> records;
    if (description.ReadRunning(uiLsId, uiVsId) == PLT_OK && description.GetRecords(&records) == PLT_OK) {
        if (ChangeRecord *found = FindRecord(records, uiLsId, uiVsId))
            record = *found;
    }
    return TakeIntoBlock(record);
}

uint32_t DEP_ChkConfigDatFileFlowIDRecord(const char *pszDatFile)
{
    if (!pszDatFile)
        return PLT_ERR_NULL;
    Description description;
    if (uint32_t uiRet = description.ReadFile(pszDatFile))
        return uiRet;
    std::vector<ChangeRecord> records;
    // The records are thrown away; only the verdict counts: valid, none there or damaged.
    return description.GetRecords(&records);
}
