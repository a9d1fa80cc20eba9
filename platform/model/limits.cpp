#include "platform/model/limits.h"

#include "platform/model/record.h"

namespace model
{

bool IsNumber(const MIM_FIELD_INFO &field)
{
    return field.ucType == PLT_TYPE_U8 || field.ucType == PLT_TYPE_U16 || field.ucType == PLT_TYPE_U32 ||
           field.ucType == PLT_TYPE_U64;
}

bool IsWithin(const Limits &limits, Row row, const MIM_FIELD_INFO &field)
{
    if (!IsNumber(field))
        return true;
    if (limits.greatest == limits.BITS_OF_ADDRESS) {
        const bool isV6 = row.Value(*FieldOf(row.Class(), field.usFid - 1u)).back();
        return row.Number(field) <= (isV6 ? 128 : 32);
    }
    const uint64_t number = field.ucType == PLT_TYPE_U64 ? Load<uint64_t>(row.Value(field).data()) : row.Number(field);
    return number >= limits.least && (!limits.greatest || number <= limits.greatest);
}

} // namespace model
