// Time and terminal of the last user's change, as they stand in the description of a
// database. Only this folder's files include it.
#pragma once
#include <array>
#include <cstring>
#include <optional>
#include <vector>

#include "platform/depository/store.h"

namespace dep
{

// The description block of a running database.
class Description
{
public:
    uint32_t ReadRunning(uint32_t uiLsId, uint32_t uiVsId);
    uint32_t ReadFile(const char *pszPath);
    // Writes it back to the database that ReadRunning read.
    uint32_t Write() const;

    uint32_t Word(size_t offset) const
    {
        uint32_t value;
        memcpy(&value, bytes_.data() + offset, sizeof(value));
        return value;
    }

    // 0, or DEP_NO_CHANGE_RECORDS, or DEP_CHANGE_RECORDS_DAMAGED.
    uint32_t GetRecords(std::vector<ChangeRecord> *records) const;
    void SetRecords(const std::vector<ChangeRecord> &records);

private:
    std::array<uint8_t, 15572> bytes_{};
    char name_[64] = {};
};

// A block that is inserted takes the record that came with a restored database before it.
void TakeKeptRecord(Depository &store, CFG_VS_COMM_CB &vs);

} // namespace dep
