/*
 * Turns the tables of the master database into sorted vectors and maps that answer look-ups. Read
 * goes through classes, fields, relations and limits in that order, because fields are matched to
 * classes already indexed and relations to fields already joined. The maps hold positions in
 * m_classes, and the classes hold pointers into the field and key vectors, so none of these may be
 * reordered or grown once they are linked. Look-ups change nothing and answer a missing entry with
 * null or a default.
 */
#include "platform/model/class_block.h"

#include <algorithm>
#include <cstring>

#include "platform/model/record.h"
#include "platform/model/table.h"

namespace model
{
namespace
{

// Visits the records of a table of the master database, which must have that form.
template <class Record, class Visit> uint32_t ReadTable(uint32_t cdb, uint32_t db, MasterTable table, Visit visit)
{
    return ForEach({cdb, db, table}, nullptr, [&](std::span<const uint8_t> bytes) -> uint32_t {
        // Load takes a whole Record from the bytes, so a row of another length is refused before
        // it gets there.
        if (bytes.size() != sizeof(Record))
            return PLT_ERR_DOES_NOT_FIT;
        return visit(Load<Record>(bytes.data()));
    });
}

// A name that fills the whole array has no terminator, so the last byte is given up for one: of 16
// characters 15 remain.
template <size_t N> void CopyName(char (&to)[N], const char (&from)[N])
{
    memcpy(to, from, N);
    to[N - 1] = '\0';
}

} // namespace

std::unique_ptr<ClassBlock> ClassBlock::Read(uint32_t masterDb, uint32_t &code, uint32_t cdb)
{
    auto block = std::make_unique<ClassBlock>();
    block->m_db = masterDb;
    block->m_cdb = cdb;
    code = block->ReadClasses();
    if (!code)
        code = block->ReadFields();
    if (!code)
        code = block->ReadRelations();
    if (!code)
        code = block->ReadLimits();
    // The half-filled block is destroyed here; the caller gets null and the reason in code.
    if (code)
        return nullptr;
    return block;
}

uint32_t ClassBlock::ReadClasses()
{
    uint32_t code = ReadTable<ClassRecord>(m_cdb, m_db, TABLE_CLASS, [&](const ClassRecord &record) {
        // The new entry starts zeroed. JoinFields relies on it: it adds to uiRecLen and takes a 0
        // in usNameFid or usVsFid for not found yet. A class without fields stays that way.
        MIM_CLASS_INFO &info = m_classes.emplace_back();
        info.uiCid = record.cid;
        CopyName(info.acName, record.name);
        info.uiFlags = record.flags;
        info.uiExtend = record.extend;
        info.usScript = record.script;
        info.usTblId = TableOf(record.cid);
        info.usModelId = ModelOf(record.cid);
        if (record.white)
            m_white[record.cid] = record.white;
        return 0u;
    });
    // Has to come before the loop below, which stores positions in the sorted vector.
    std::sort(m_classes.begin(), m_classes.end(), [](auto &a, auto &b) { return a.uiCid < b.uiCid; });
    m_byCid.reserve(m_classes.size());
    for (uint32_t i = 0; i < m_classes.size(); ++i) {
        const MIM_CLASS_INFO &info = m_classes[i];
        m_byCid.emplace(info.uiCid, i);
        m_byName.emplace(info.acName, i);
        // The table number leaves out the kind bits, so classes of different kinds can share one:
        // 0x6005 is an action and 0x0005 an ordinary class, both with number 5. FindTable must
        // find the ordinary one.
        if (KindOf(info.uiCid) == PLT_KIND_ORDINARY)
            m_byTable.emplace(info.usTblId, i);
    }
    return code;
}

uint32_t ClassBlock::ReadFields()
{
    // Ordered by class and then field number, so that each class's fields form one ascending run
    // whatever the order of the rows. Of two rows with the same pair the first stays.
    std::map<std::pair<uint32_t, uint16_t>, FieldRecord> fields;
    uint32_t code = ReadTable<FieldRecord>(m_cdb, m_db, TABLE_FIELD, [&](const FieldRecord &record) {
        fields.emplace(std::pair(record.cid, record.fid), record);
        return 0u;
    });
    if (code)
        return code;
    m_fields.reserve(fields.size());
    m_fieldClass.reserve(fields.size());
    for (const auto &[key, record] : fields) {
        if (!m_byCid.contains(record.cid))
            continue; // a patch may have taken the class away and left its fields
        MIM_FIELD_INFO &field = m_fields.emplace_back();
        m_fieldClass.push_back(record.cid);
        CopyName(field.acName, record.name);
        field.uiDefault = record.initial;
        field.usFid = record.fid;
        field.usLen = record.length;
        field.ucType = record.type;
        field.ucFlags = record.flags;
        field.uiRefCid = record.refers;
    }
    // Only now, with m_fields complete, may pointers into it be taken. Afterwards a class with
    // fields 1, 2 and 4 fails the check, as its third entry has number 4.
    JoinFields();
    // A look-up by number counts on fields 1, 2, 3 and so on.
    for (const MIM_CLASS_INFO &info : m_classes)
        for (uint32_t i = 0; i < info.usFieldNum; ++i)
            if (info.pstField[i].usFid != i + 1)
                return PLT_ERR_DOES_NOT_FIT;
    return PLT_OK;
}

// Gives each class its run of fields, its key and the numbers of its special fields.
void ClassBlock::JoinFields()
{
    // A field adds one key number at most, so this room is enough and push_back never moves the
    // vector.
    m_keys.reserve(m_fields.size()); // pointers into it are handed out
    for (size_t from = 0, to; from < m_fields.size(); from = to) {
        // The class is there, because ReadFields dropped the fields of unknown ones; otherwise the
        // brackets would add an entry for position 0.
        MIM_CLASS_INFO &info = m_classes[m_byCid[m_fieldClass[from]]];
        size_t firstKey = m_keys.size();
        for (to = from; to < m_fields.size() && m_fieldClass[to] == info.uiCid; ++to) {
            MIM_FIELD_INFO &field = m_fields[to];
            // The length so far is the next field's offset: lengths 4, 2 and 16 give offsets 0, 4
            // and 6 and a uiRecLen of 22. The flag words in front of the values are not counted.
            field.uiOffset = info.uiRecLen;
            info.uiRecLen += field.usLen;
            if (field.ucFlags & PLT_FIELD_KEY)
                m_keys.push_back(field.usFid);
            // The first field with the flag wins. Field numbers start at 1, so 0 can mean none.
            if (field.ucFlags & PLT_FIELD_NAME && !info.usNameFid)
                info.usNameFid = field.usFid;
            if (field.ucFlags & PLT_FIELD_VS && !info.usVsFid)
                info.usVsFid = field.usFid;
        }
        info.pstField = &m_fields[from];
        info.usFieldNum = static_cast<uint16_t>(to - from);
        // Rounds up to whole words: 32 fields need 1, 33 need 2.
        info.usWords = static_cast<uint16_t>((info.usFieldNum + 31) / 32);
        info.pusKeyFid = m_keys.data() + firstKey;
        info.usKeyNum = static_cast<uint16_t>(m_keys.size() - firstKey);
    }
    m_fieldClass.clear();
    m_fieldClass.shrink_to_fit();
}

uint32_t ClassBlock::ReadRelations()
{
    uint32_t code = ReadTable<RelationRecord>(m_cdb, m_db, TABLE_RELATION, [&](const RelationRecord &record) {
        const MIM_CLASS_INFO *child = Find(record.child);
        // A relation whose child class or field is not in the model is left out, so those that
        // remain name an existing field.
        if (child && FieldOf(*child, record.fid))
            m_relations.push_back({record.cid, record.child, record.fid, record.cascade != 0});
        return 0u;
    });
    // RelationsOf searches by halves and needs this order. Being stable, the sort keeps relations
    // of the same class in the order they were read.
    std::stable_sort(m_relations.begin(), m_relations.end(), [](auto &a, auto &b) { return a.cid < b.cid; });
    if (code)
        return code;
    return ReadTable<ViewRecord>(m_cdb, m_db, TABLE_VIEW, [&](const ViewRecord &record) {
        // Kept in both directions, for BehindView and for ViewOf.
        m_views.emplace(record.cid, record.ordinary);
        m_viewOf.emplace(record.ordinary, record.cid);
        return 0u;
    });
}

uint32_t ClassBlock::ReadLimits()
{
    uint32_t code = ReadTable<LimitRecord>(m_cdb, m_db, TABLE_LIMIT, [&](const LimitRecord &record) {
        m_limits.emplace(std::pair(record.cid, record.fid), Limits{record.least, record.greatest});
        return 0u;
    });
    // A master database may lack this table, unlike the others; LimitsOf then gives the default
    // for each field.
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}

const MIM_CLASS_INFO *ClassBlock::Find(uint32_t cid) const
{
    auto found = m_byCid.find(cid);
    return found == m_byCid.end() ? nullptr : &m_classes[found->second];
}

const MIM_CLASS_INFO *ClassBlock::FindName(std::string_view name) const
{
    auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : &m_classes[found->second];
}

const MIM_CLASS_INFO *ClassBlock::FindTable(uint16_t table) const
{
    auto found = m_byTable.find(table);
    return found == m_byTable.end() ? nullptr : &m_classes[found->second];
}

std::span<const Relation> ClassBlock::RelationsOf(uint32_t cid) const
{
    // Finds the first relation of the class and walks to the end of its run: among classes 3, 5,
    // 5, 9 a search for 5 gives positions 1 and 2, one for 4 an empty span. The span points into
    // the block.
    auto from = std::lower_bound(m_relations.begin(), m_relations.end(), cid,
                                 [](const Relation &relation, uint32_t wanted) { return relation.cid < wanted; });
    auto to = from;
    while (to != m_relations.end() && to->cid == cid)
        ++to;
    return {from, to};
}

// A class that is no view comes back unchanged, so callers need not test first; ViewOf answers 0
// instead.
uint32_t ClassBlock::BehindView(uint32_t cid) const
{
    auto found = m_views.find(cid);
    return found == m_views.end() ? cid : found->second;
}

uint32_t ClassBlock::ViewOf(uint32_t cid) const
{
    auto found = m_viewOf.find(cid);
    return found == m_viewOf.end() ? 0 : found->second;
}

uint8_t ClassBlock::White(uint32_t cid) const
{
    auto found = m_white.find(cid);
    return found == m_white.end() ? 0 : found->second;
}

Limits ClassBlock::LimitsOf(uint32_t cid, uint16_t fid) const
{
    auto found = m_limits.find({cid, fid});
    return found == m_limits.end() ? Limits() : found->second;
}

// Counts the entries of four vectors; the maps and spare capacity are left out, so the block
// really takes more.
size_t ClassBlock::Bytes() const
{
    return m_classes.size() * sizeof(MIM_CLASS_INFO) + m_fields.size() * sizeof(MIM_FIELD_INFO) +
           m_keys.size() * sizeof(uint16_t) + m_relations.size() * sizeof(Relation);
}

} // namespace model
