// What a table's records look like: fields with their places, indexes, and how a record
// gives its keys.
#pragma once
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/database/types.h"

namespace database
{

// Bytes that are put together piece by piece; short ones need no memory of their own.
class Bytes
{
public:
    void Append(const void *data, size_t length)
    {
        if (m_long.empty() && m_length + length <= sizeof m_short) {
            memcpy(m_short + m_length, data, length);
        } else {
            if (m_long.empty())
                m_long.assign(m_short, m_length);
            m_long.append(static_cast<const char *>(data), length);
        }
        m_length += length;
    }
    std::string_view View() const { return {m_long.empty() ? m_short : m_long.data(), m_length}; }
    operator std::string_view() const { return View(); }

private:
    size_t m_length = 0;
    char m_short[200];
    std::string m_long;
};

// How the values of a field are ordered.
enum class Order : uint8_t { Bytes, Text, Unsigned, Signed, Year, Address };

struct Field : CMF_DB_FIELD {
    uint32_t offset;
    Order order;
    // Adds the value so that the order of bytes is the order of values, and no value is the
    // beginning of another one.
    void AppendKey(const uint8_t *value, Bytes &key) const;
    bool Equal(const uint8_t *a, const uint8_t *b) const
    {
        if (order == Order::Text)
            return strncmp(reinterpret_cast<const char *>(a), reinterpret_cast<const char *>(b), usStoredLen) == 0;
        return memcmp(a, b, usStoredLen) == 0;
    }
};

struct Layout {
    static constexpr unsigned NO_INDEX = 0xFFFFFFFF;
    static constexpr unsigned MAX_FIELDS = 256;
    static constexpr unsigned MAX_INDEXES = 64;

    std::string name;
    bool temporary = false; // never written to a file
    uint32_t maxRecords = 0;
    uint32_t length = 0; // of a record
    std::vector<Field> fields;
    std::vector<CMF_DB_INDEX> indexes;
    unsigned key = NO_INDEX;       // the first unique index
    std::vector<unsigned> further; // all others

    // Checks a definition and lays the fields out.
    static uint32_t Make(const CMF_DB_TBLDEF &def, std::shared_ptr<const Layout> &layout);
    void AppendKey(unsigned index, const uint8_t *record, Bytes &key) const;
    // Records of one table fit the other.
    bool SameFields(const Layout &other) const;
};

// A zero-terminated name from a field of 16 bytes; its bytes may all be used.
inline std::string_view NameOf(const char (&name)[16])
{
    return {name, strnlen(name, sizeof name)};
}

} // namespace database
