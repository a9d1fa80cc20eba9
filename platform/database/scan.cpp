#include "platform/database/scan.h"

namespace database
{
namespace
{

enum Operation : uint32_t { EQUAL, UNEQUAL, LESS, AT_MOST, GREATER, AT_LEAST, OPERATIONS };

bool Holds(const Field &field, uint32_t operation, const uint8_t *record, const uint8_t *wanted)
{
    if (operation <= UNEQUAL)
        return field.Equal(record, wanted) == (operation == EQUAL);
    Bytes left, right;
    field.AppendKey(record, left);
    field.AppendKey(wanted, right);
    int order = left.View().compare(right);
    return operation == LESS      ? order < 0
           : operation == AT_MOST ? order <= 0
           : operation == GREATER ? order > 0
                                  : order >= 0;
}

} // namespace

uint32_t Filter::Set(const Layout &layout, const CMF_DB_CONDS *conditions)
{
    unsigned count = conditions ? conditions->usNum : 0;
    if (count > m_term.size())
        return PLT_ERR_ARGUMENT;
    for (unsigned i = 0; i < count; ++i) {
        const CMF_DB_COND &from = conditions->astCond[i];
        if (from.ucFieldId >= layout.fields.size())
            return PLT_DB_NO_FIELD;
        const Field &field = layout.fields[from.ucFieldId];
        bool fits = field.usStoredLen <= sizeof from.aucValue ||
                    (field.order == Order::Text && memchr(from.aucValue, 0, sizeof from.aucValue));
        if (from.uiOp >= OPERATIONS || !fits)
            return PLT_ERR_ARGUMENT;
        m_term[m_count++] = {&field, from.aucValue, from.uiOp};
    }
    ChooseWay(layout);
    return 0;
}

bool Filter::Matches(const uint8_t *record) const
{
    for (const Term &term : std::span(m_term).first(m_count))
        if (!Holds(*term.field, term.operation, record + term.field->offset, term.value))
            return false;
    return true;
}

const uint8_t *Filter::ValueOf(uint16_t field) const
{
    for (const Term &term : std::span(m_term).first(m_count))
        if (term.operation == EQUAL && term.field->usFieldId == field)
            return term.value;
    return nullptr;
}

// How many of an index's fields, from the first on, are asked for by value.
unsigned Filter::Lead(const Layout &layout, unsigned index, Bytes *prefix) const
{
    const CMF_DB_INDEX &by = layout.indexes[index];
    unsigned known = 0;
    for (; known < by.usFieldNum; ++known) {
        const uint8_t *value = ValueOf(by.ausField[known]);
        if (!value)
            break;
        if (prefix)
            layout.fields[by.ausField[known]].AppendKey(value, *prefix);
    }
    return known;
}

// The key serves with any number of leading fields, since it keeps the order. Another index
// serves only when all of its fields are given: then its entries are in key order too.
void Filter::ChooseWay(const Layout &layout)
{
    if (!m_count)
        return;
    unsigned key = layout.key;
    unsigned lead = key == Layout::NO_INDEX ? 0 : Lead(layout, key, nullptr);
    if (key == Layout::NO_INDEX || lead < layout.indexes[key].usFieldNum) {
        for (unsigned index : layout.further) {
            unsigned fields = layout.indexes[index].usFieldNum;
            if (fields > lead && Lead(layout, index, nullptr) == fields) {
                m_index = index;
                lead = fields;
            }
        }
    }
    if (m_index != Layout::NO_INDEX)
        Lead(layout, m_index, &m_prefix);
    else if (lead)
        Lead(layout, key, &m_prefix);
}

Scan::Scan(const View &view, const Filter &filter, const std::string_view *behind)
    : m_view(view), m_filter(filter), m_prefix(filter.Prefix())
{
    const Overlay *overlay = view.overlay;
    if (filter.Index() == Layout::NO_INDEX) {
        std::string_view from = behind ? *behind : m_prefix;
        m_row.emplace(view.table->rows.byKey, from, behind != nullptr);
        if (overlay)
            m_change.emplace(overlay->changes, from, behind != nullptr);
        return;
    }
    const std::vector<unsigned> &further = view.Form().further;
    auto tree = static_cast<size_t>(std::find(further.begin(), further.end(), filter.Index()) - further.begin());
    Bytes from;
    from.Append(m_prefix.data(), m_prefix.size());
    if (behind)
        from.Append(behind->data(), behind->size());
    if (tree < view.table->rows.byIndex.size())
        m_row.emplace(view.table->rows.byIndex[tree], from, behind != nullptr);
    if (overlay && tree < overlay->byIndex.size())
        m_changedIndex.emplace(overlay->byIndex[tree], from, behind != nullptr);
}

const Row *Scan::Next()
{
    const Row *row;
    do
        row = m_filter.Index() == Layout::NO_INDEX ? NextByKey() : NextByIndex();
    while (row && !m_filter.Matches(row->Data()));
    return row;
}

template <class Item> const Item *Scan::Inside(const typename Tree<Item>::Cursor &at) const
{
    const Item *item = at.Get();
    return item && item->Key().starts_with(m_prefix) ? item : nullptr;
}

const Row *Scan::NextByKey()
{
    for (;;) {
        const Row *row = Inside<Row>(*m_row);
        const Change *change = m_change ? Inside<Change>(*m_change) : nullptr;
        if (!row && !change)
            return nullptr;
        int order = !change ? -1 : !row ? 1 : row->Key().compare(change->Key());
        if (order <= 0)
            m_row->Next();
        if (order < 0)
            return row;
        m_change->Next();
        if (change->now)
            return change->now.get();
    }
}

const Row *Scan::NextByIndex()
{
    auto keyOf = [this](const Row *entry) { return entry->Key().substr(m_prefix.size()); };
    for (;;) {
        const Row *entry = m_row ? Inside<Row>(*m_row) : nullptr;
        const Row *changed = m_changedIndex ? Inside<Row>(*m_changedIndex) : nullptr;
        if (!entry && !changed)
            return nullptr;
        if (!changed || (entry && keyOf(entry) < keyOf(changed))) {
            m_row->Next();
            if (!m_view.overlay || !m_view.overlay->changes.Find(keyOf(entry)))
                return m_view.table->rows.byKey.Find(keyOf(entry));
        } else {
            m_changedIndex->Next();
            return m_view.overlay->changes.Find(keyOf(changed))->now.get();
        }
    }
}

uint32_t Projection::Set(const Layout &layout, const CMF_DB_FIELDS *fields)
{
    m_layout = &layout;
    if (!fields || fields->ucNum == PLT_DB_ALL_FIELDS) {
        m_length = layout.length;
        return 0;
    }
    if (!fields->ucNum)
        return PLT_ERR_ARGUMENT;
    m_fields = fields;
    for (uint8_t field : std::span(fields->aucField).first(fields->ucNum)) {
        if (field >= layout.fields.size())
            return PLT_DB_NO_FIELD;
        m_length += layout.fields[field].usStoredLen;
    }
    return 0;
}

void Projection::Pack(const uint8_t *record, uint8_t *out) const
{
    if (!m_fields) {
        memcpy(out, record, m_length);
        return;
    }
    for (uint8_t number : std::span(m_fields->aucField).first(m_fields->ucNum)) {
        const Field &field = m_layout->fields[number];
        memcpy(out, record + field.offset, field.usStoredLen);
        out += field.usStoredLen;
    }
}

void Projection::Unpack(const uint8_t *packed, uint8_t *record) const
{
    if (!m_fields) {
        memcpy(record, packed, m_length);
        return;
    }
    for (uint8_t number : std::span(m_fields->aucField).first(m_fields->ucNum)) {
        const Field &field = m_layout->fields[number];
        memcpy(record + field.offset, packed, field.usStoredLen);
        packed += field.usStoredLen;
    }
}

} // namespace database
