#include "platform/helpers/packet_trace.h"

#include <set>

#include "platform/helpers/list.h"
#include "platform/model/class.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

// Fields, by their numbers in the classes.
constexpr uint8_t HANDLE_NUMBER = 2, HANDLE_STATE = 3, OUTPUT_HANDLE = 1, OUTPUT_SESSION = 6, FILTER_SESSION = 1;

// A class that the model does not have has no records.
uint32_t FindTable(uint32_t cid, Table &table, const MIM_CLASS_INFO *&info)
{
    info = MIM_LIB_SearchClassInfoByCid(cid);
    if (!info)
        return PLT_ERR_NOT_FOUND;
    table.id = info->usTblId;
    return CFG_GetRDBID(OwnLogicalSystem(), 0, &table.db, nullptr);
}

// All records of the class that match, in the order of its key.
template <class Record> uint32_t Read(uint32_t cid, const CMF_DB_CONDS *conds, std::vector<Record> &records)
{
    Table table;
    const MIM_CLASS_INFO *info;
    uint32_t ret = FindTable(cid, table, info);
    if (!ret && info->uiRecLen != sizeof(Record))
        ret = PLT_ERR_ARGUMENT;
    if (!ret)
        ret = ForEach(table, conds, [&](std::span<const uint8_t> row) -> uint32_t {
            if (!RowFits(*info, row.size()))
                return PLT_ERR_ARGUMENT;
            memcpy(&records.emplace_back(), Row(*info, row.data()).Values().data(), sizeof(Record));
            return PLT_OK;
        });
    return ret == PLT_ERR_NOT_FOUND || ret == PLT_DB_NO_TABLE ? PLT_OK : ret;
}

template <class Record> uint32_t ReadOne(uint32_t cid, const CMF_DB_CONDS *key, Record *record)
{
    if (!record)
        return PLT_ERR_NULL;
    std::vector<Record> found;
    uint32_t ret = Read(cid, key, found);
    if (ret || found.empty())
        return ret ? ret : PLT_ERR_NOT_FOUND;
    *record = found.front();
    return PLT_OK;
}

// Adds a number of each matching record: each once, and in order.
template <class Record, class Number, class NumberOf>
uint32_t Collect(uint32_t cid, const CMF_DB_CONDS *conds, std::set<Number> &numbers, NumberOf numberOf)
{
    std::vector<Record> found;
    uint32_t ret = Read(cid, conds, found);
    for (const Record &record : found)
        numbers.insert(numberOf(record));
    return ret;
}

template <class Number> uint32_t Give(uint32_t ret, const std::set<Number> &numbers, uint32_t *number, Number **list)
{
    std::vector<Number> values;
    if (!ret)
        values.assign(numbers.begin(), numbers.end());
    uint32_t given = helpers::GiveList(values, number, list);
    return ret ? ret : given;
}

} // namespace

uint32_t CFG_PktGetTrcHandle(uint32_t uiHandle, CFG_PKT_HANDLE *pstHandle, CFG_LOCAL_DATA *)
{
    return ReadOne(CFG_CLASS_PKT_HANDLE, Where().Is(HANDLE_NUMBER, uiHandle), pstHandle);
}

uint32_t CFG_PktGetTrcOutCtrl(uint32_t uiHandle, CFG_PKT_OUTCTRL *pstCtrl, CFG_LOCAL_DATA *)
{
    return ReadOne(CFG_CLASS_PKT_OUTPUT, Where().Is(OUTPUT_HANDLE, uiHandle), pstCtrl);
}

uint32_t CFG_PktGetTrcOutFilter(uint32_t uiHandle, CFG_PKT_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PKT_OUTCTRL output;
    if (uint32_t ret = CFG_PktGetTrcOutCtrl(uiHandle, &output, pstLocal))
        return ret;
    auto session = static_cast<uint16_t>(output.uiSessionId);
    return ReadOne(CFG_CLASS_PKT_FILTER, Where().Is(FILTER_SESSION, session), pstFilter);
}

uint32_t CFG_PktGetAllTrcHandle(uint32_t *puiNum, uint32_t **ppuiHandle, CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppuiHandle)
        return PLT_ERR_NULL;
    std::set<uint32_t> handles;
    uint32_t ret = Collect<CFG_PKT_HANDLE>(CFG_CLASS_PKT_HANDLE, nullptr, handles,
                                           [](const auto &record) -> uint32_t { return record.uiHandle; });
    return Give(ret, handles, puiNum, ppuiHandle);
}

uint32_t CFG_PktGetAllTrcHandleBySession(uint16_t usSessionId, uint32_t *puiNum, uint32_t **ppuiHandle,
                                         CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppuiHandle)
        return PLT_ERR_NULL;
    std::set<uint32_t> handles;
    uint32_t ret = Collect<CFG_PKT_OUTCTRL>(CFG_CLASS_PKT_OUTPUT, Where().Is(OUTPUT_SESSION, uint32_t(usSessionId)),
                                            handles, [](const auto &record) -> uint32_t { return record.uiHandle; });
    return Give(ret, handles, puiNum, ppuiHandle);
}

uint32_t CFG_PktGetAllTrcSessionIDList(uint32_t *puiNum, uint16_t **ppusSessionId, CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppusSessionId)
        return PLT_ERR_NULL;
    std::set<uint16_t> sessions;
    uint32_t ret = Collect<CFG_PKT_FILTER>(CFG_CLASS_PKT_FILTER, nullptr, sessions,
                                           [](const auto &record) -> uint16_t { return record.usSessionId; });
    if (!ret)
        ret = Collect<CFG_PKT_OUTCTRL>(CFG_CLASS_PKT_OUTPUT, nullptr, sessions,
                                       [](const auto &record) { return static_cast<uint16_t>(record.uiSessionId); });
    return Give(ret, sessions, puiNum, ppusSessionId);
}

bool CFG_PktIsExsitTrcOutFilter(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    CFG_PKT_FILTER filter;
    return ReadOne(CFG_CLASS_PKT_FILTER, Where().Is(FILTER_SESSION, usSessionId), &filter) == PLT_OK;
}

uint32_t CFG_PktSetTrcHandleState(uint32_t uiHandle, uint32_t uiState, CFG_LOCAL_DATA *)
{
    Table table;
    const MIM_CLASS_INFO *info;
    if (uint32_t ret = FindTable(CFG_CLASS_PKT_HANDLE, table, info))
        return ret;
    const CMF_DB_FIELDS state{1, {HANDLE_STATE}};
    CMF_DB_RECBUF value{sizeof uiState, 1, sizeof uiState, sizeof uiState, reinterpret_cast<uint8_t *>(&uiState)};
    return CMF_TPC_UpdateRec(NONE, table.db, table.id, Where().Is(HANDLE_NUMBER, uiHandle), &state, &value);
}
