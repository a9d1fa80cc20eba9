// An action as partners get it: one object of the model, whose fields are the parameters.
#pragma once
#include <algorithm>
#include <cstring>
#include <vector>

#include "board/partner/message.h"

namespace board
{

// Null when the message has none.
const DEP_OBJ_BLOCK *ObjectOf(const DMS_MSG &action);

// The values of an object, laid out as a record of its class. Each text has an end.
struct ObjectRecord {
    std::vector<uint8_t> values; // none: the class is unknown
    uint32_t fields = 0;
    uint32_t meant = 0; // of the first 32 fields, as the bits of an atom
};
ObjectRecord RecordOf(const DEP_OBJ_BLOCK &object);

// The same in the structure that the component has for the class.
template <class Record> void ReadRecord(const DEP_OBJ_BLOCK &object, Record &record)
{
    std::vector<uint8_t> values = RecordOf(object).values;
    values.resize(std::max(values.size(), sizeof record));
    memcpy(&record, values.data(), sizeof record);
    explicit_bzero(values.data(), values.size()); // it may hold a password
}

} // namespace board
