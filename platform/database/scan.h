// Finding records: conditions, the shortest way to what they ask for, and the walk itself.
#pragma once
#include <array>
#include <optional>

#include "platform/database/table.h"

namespace database
{

// Conditions, checked against a table's form. It points into the caller's conditions and
// into the layout, which must both outlive it.
class Filter
{
public:
    uint32_t Set(const Layout &layout, const CMF_DB_CONDS *conditions);
    bool Matches(const uint8_t *record) const;
    // The index whose fields are asked for by value, or NO_INDEX for the table's key; all
    // wanted records begin with Prefix() there.
    unsigned Index() const { return m_index; }
    std::string_view Prefix() const { return m_prefix; }

private:
    struct Term {
        const Field *field;
        const uint8_t *value;
        uint32_t operation;
    };
    const uint8_t *ValueOf(uint16_t field) const;
    unsigned Lead(const Layout &layout, unsigned index, Bytes *prefix) const;
    void ChooseWay(const Layout &layout);

    std::array<Term, 20> m_term;
    unsigned m_count = 0;
    unsigned m_index = Layout::NO_INDEX;
    Bytes m_prefix;
};

// Walks over the records that a filter lets through, in key order. The view must not change
// under it.
class Scan
{
public:
    // `behind`: begins after the record with that key; null: at the first one.
    Scan(const View &view, const Filter &filter, const std::string_view *behind = nullptr);
    // The next record, or null behind the last one.
    const Row *Next();

private:
    const Row *NextByKey();
    const Row *NextByIndex();
    template <class Item> const Item *Inside(const typename Tree<Item>::Cursor &at) const;

    const View &m_view;
    const Filter &m_filter;
    std::string_view m_prefix;
    std::optional<Tree<Row>::Cursor> m_row;          // of the database
    std::optional<Tree<Change>::Cursor> m_change;    // of the candidate, by key
    std::optional<Tree<Row>::Cursor> m_changedIndex; // of the candidate, by index
};

// The fields that a caller wants or gives.
class Projection
{
public:
    uint32_t Set(const Layout &layout, const CMF_DB_FIELDS *fields);
    uint32_t Length() const { return m_length; }
    void Pack(const uint8_t *record, uint8_t *out) const;
    // The other way: writes the packed fields into the record.
    void Unpack(const uint8_t *packed, uint8_t *record) const;

private:
    const Layout *m_layout = nullptr;
    const CMF_DB_FIELDS *m_fields = nullptr; // null: all
    uint32_t m_length = 0;
};

} // namespace database
