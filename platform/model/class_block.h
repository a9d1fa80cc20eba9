// The model in memory, and the tables of the master database that it is read from. Besides
// this folder only the database includes it, for the default records.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/model/class.h"
#include "platform/model/limits.h"

namespace model
{

// The master database's tables: plain records, each beginning with the u32 class.
enum MasterTable : uint16_t {
    TABLE_CLASS = 1,
    TABLE_FIELD = 2,
    TABLE_RELATION = 3,
    TABLE_DEFAULT = 8,
    TABLE_VIEW = 19,
    TABLE_LIMIT = 43, // older models have none
};

enum WhiteBit : uint8_t { WHITE_WHILE_LOCKED = 1, WHITE_WHILE_RESTORE_WAITS = 2 };

#pragma pack(push, 1)
struct ClassRecord {
    uint32_t cid;
    char name[16];
    uint32_t flags, extend;
    uint16_t script;
    uint8_t white;
};
struct FieldRecord {
    uint32_t cid;
    uint16_t fid;
    char name[16];
    uint8_t type;
    uint16_t length;
    uint8_t flags;
    uint32_t initial, refers;
};
struct RelationRecord {
    uint32_t cid, child;
    uint16_t fid;
    uint8_t cascade;
};
struct ViewRecord {
    uint32_t cid, ordinary;
};
// Of those numbers that have limits.
struct LimitRecord {
    uint32_t cid;
    uint16_t fid;
    uint32_t least, greatest;
};
// A default record is a row, cut into slices of 40 bytes; the last one is filled with zeros.
struct DefaultRecord {
    uint32_t cid, number;
    uint16_t slice, slices, spare;
    uint8_t bytes[40];
};
#pragma pack(pop)
static_assert(sizeof(ClassRecord) == 31 && sizeof(FieldRecord) == 34 && sizeof(RelationRecord) == 11);
static_assert(sizeof(DefaultRecord) == 54, "the standby's conversion counts on it");

inline constexpr uint32_t KindOf(uint32_t cid)
{
    return cid >> 13 & 7;
}
inline constexpr uint16_t TableOf(uint32_t cid)
{
    return static_cast<uint16_t>((cid >> 15 & 0xE000) | (cid & 0x1FFF));
}
inline constexpr uint16_t ModelOf(uint32_t cid)
{
    return static_cast<uint16_t>(cid >> 16 & 0x8FFF);
}

// `child` holds in its field `fid` the index of an object of the class `cid`.
struct Relation {
    uint32_t cid, child;
    uint16_t fid;
    bool cascade;
};

class ClassBlock
{
public:
    // The model of a master database, or as a candidate on it shows it. Null after a failure,
    // whose code is given.
    static std::unique_ptr<ClassBlock> Read(uint32_t masterDb, uint32_t &code, uint32_t cdb = 0xFFFFFFFF);

    std::span<const MIM_CLASS_INFO> Classes() const { return m_classes; } // ascending
    const MIM_CLASS_INFO *Find(uint32_t cid) const;
    const MIM_CLASS_INFO *FindName(std::string_view name) const;
    // The ordinary class with that table.
    const MIM_CLASS_INFO *FindTable(uint16_t table) const;
    std::span<const Relation> RelationsOf(uint32_t cid) const;
    // The ordinary class behind a view, or the view itself.
    uint32_t BehindView(uint32_t cid) const;
    uint32_t ViewOf(uint32_t cid) const; // 0: none
    bool HasViews() const { return !m_views.empty(); }
    // WhiteBit of the class.
    uint8_t White(uint32_t cid) const;
    Limits LimitsOf(uint32_t cid, uint16_t fid) const;
    size_t FieldCount() const { return m_fields.size(); }
    size_t Bytes() const;

private:
    uint32_t ReadClasses();
    uint32_t ReadFields();
    uint32_t ReadRelations();
    uint32_t ReadLimits();
    void JoinFields();

    uint32_t m_db = 0, m_cdb = 0;
    std::vector<MIM_CLASS_INFO> m_classes;
    std::vector<MIM_FIELD_INFO> m_fields;
    std::vector<uint32_t> m_fieldClass; // beside m_fields while reading
    std::vector<uint16_t> m_keys;
    std::vector<Relation> m_relations; // by class
    std::unordered_map<uint32_t, uint32_t> m_byCid, m_views, m_viewOf;
    std::unordered_map<uint16_t, uint32_t> m_byTable;
    std::unordered_map<std::string_view, uint32_t> m_byName; // into m_classes
    std::unordered_map<uint32_t, uint8_t> m_white;
    std::map<std::pair<uint32_t, uint16_t>, Limits> m_limits;
};

// The block in use; null when no model is loaded. It stays until PLT_ModelUnload.
const ClassBlock *Model();

} // namespace model
