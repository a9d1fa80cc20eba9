/*
 * Rebuilds a snapshot of a running database with the tables of another data model, then writes it
 * to a file. PLT_DmTranslate opens four scratch databases: the snapshot, the other master, and the
 * default records of both versions. Translation first moves the rows of the saved classes into
 * memory and drops their tables, then works out which default records to add, and at last makes
 * the new tables and fills them. These steps share m_classes, which holds the translated rows and
 * the index maps by class identifier, so their order matters. A refusal leaves its reason in
 * g_left for PLT_DmLeftByTranslation.
 */
#include "platform/model/translation.h"

#include <map>
#include <optional>
#include <set>
#include <string>

#include "platform/model/class_block.h"
#include "platform/model/limits.h"
#include "platform/model/record.h"
#include "platform/model/table.h"

using namespace model;

namespace
{

// A database that exists only during the translation.
class Scratch
{
public:
    Scratch(const char *name, const std::string &file) : m_name(name), code(PLT_StoreLoad(file.c_str(), name, &id)) {}
    Scratch(const char *name, uint32_t db) : m_name(name), code(PLT_StoreSnapshot(db, name, &id)) {}
    // Runs on every way out of PLT_DmTranslate, so an early return leaves no scratch database
    // behind.
    ~Scratch() { CMF_TPC_DropDB(m_name, PLT_DROP_WITH_FILES); }
    Scratch(const Scratch &) = delete;
    const char *Name() const { return m_name; }

private:
    const char *m_name;

public:
    // Must stand before code: members are initialized in the order of their declaration, and the
    // call that sets code also fills in id. The other way round, NONE would overwrite the
    // identifier.
    uint32_t id = NONE;
    const uint32_t code;
};

// Takes null, so that the result of a Find can be passed on unchecked.
bool IsSaved(const MIM_CLASS_INFO *info)
{
    return info && KindOf(info->uiCid) == PLT_KIND_ORDINARY && info->uiFlags & PLT_CLASS_SAVED;
}

std::span<const MIM_FIELD_INFO> FieldsOf(const MIM_CLASS_INFO &info)
{
    return {info.pstField, info.usFieldNum};
}

// Appends a copy of each record to rows. A missing table counts as an empty one, but a record
// whose length does not suit the class ends the reading with an error.
uint32_t ReadRows(uint32_t db, const MIM_CLASS_INFO &info, std::vector<NewRow> &rows)
{
    const uint32_t code = ForEach({NONE, db, info.usTblId}, nullptr, [&](std::span<const uint8_t> row) -> uint32_t {
        if (!RowFits(info, row.size()))
            return PLT_ERR_DOES_NOT_FIT;
        rows.emplace_back(Row(info, row.data()));
        return PLT_OK;
    });
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}

// PLT_DmLeftByTranslation hands out a pointer into this string, so that pointer holds only until
// the next translation changes it.
std::string g_left;

uint32_t Refuse(const std::string &why)
{
    g_left = why;
    return Report(PLT_ERR_DOES_NOT_FIT, why.c_str());
}

uint32_t Refuse(const MIM_CLASS_INFO &info, const std::string &why)
{
    return Refuse(std::string(info.acName) + ": " + why);
}

// ---- One row

bool Carry(std::span<const uint8_t> value, const MIM_FIELD_INFO &from, const MIM_FIELD_INFO &to, NewRow &row)
{
    // A reference is an index into one class; in a field that refers to another class the same
    // number would mean a different object.
    if (from.uiRefCid != to.uiRefCid)
        return false;
    // Numbers may change their width as long as the value fits. All go through 64 bits: 4294967295
    // from a 64-bit field can still go on to SetNumber, 4294967296 is refused for any target but a
    // 64-bit one.
    if (IsNumber(from) && IsNumber(to)) {
        const uint64_t number =
            from.ucType == PLT_TYPE_U64 ? Load<uint64_t>(value.data()) : LoadNumber(value.data(), from.usLen);
        if (to.ucType == PLT_TYPE_U64)
            return row.Set(to.usFid, {reinterpret_cast<const uint8_t *>(&number), sizeof number});
        return number <= UINT32_MAX && row.SetNumber(to.usFid, static_cast<uint32_t>(number));
    }
    if (from.ucType != to.ucType)
        return false;
    const auto *text = reinterpret_cast<const char *>(value.data());
    // A text is cut at its zero, so its real length counts and not the size of the old field.
    // Other types are handed over with all their bytes.
    return to.ucType == PLT_TYPE_TEXT ? row.SetText(to.usFid, {text, strnlen(text, value.size())})
                                      : row.Set(to.usFid, value);
}

// Null, or the first field whose value has no place.
const MIM_FIELD_INFO *Translate(Row old, NewRow &row, const ClassBlock &model)
{
    const auto fields = FieldsOf(row.View().Class());
    const MIM_FIELD_INFO *lost = nullptr;
    row.SetIndex(old.Index());
    for (const MIM_FIELD_INFO &from : FieldsOf(old.Class())) {
        // A field that is not set is left to the new row's own default. Key fields and those
        // flagged PLT_FIELD_VS are carried even then.
        if (!old.IsSet(from.usFid) && !(from.ucFlags & (PLT_FIELD_KEY | PLT_FIELD_VS)))
            continue;
        const auto to = std::ranges::find_if(fields, [&](auto &field) { return !strcmp(field.acName, from.acName); });
        // The loop goes on after a loss and only remembers the first one, so the row gets all that
        // can be carried. TakeOut relies on this for default records, where it ignores the answer
        // and uses the key.
        if ((to == fields.end() || !Carry(old.Value(from), from, *to, row)) && !lost)
            lost = &from;
    }
    // A second pass, because the limits of one field can depend on another that is carried later.
    for (const MIM_FIELD_INFO &to : fields) // an address may come behind its mask
        if (!lost && row.View().IsSet(to.usFid) &&
            !IsWithin(model.LimitsOf(row.View().Class().uiCid, to.usFid), row.View(), to))
            lost = &to;
    return lost;
}

// Without a key, rows are told apart by their place.
std::string KeyOf(Row row)
{
    // The key is the bytes of the key fields one after the other. For a class without key fields
    // it is the index as text, so index 7 gives "7". Keys are compared only between rows of the
    // same class description.
    const MIM_CLASS_INFO &info = row.Class();
    std::string key = info.usKeyNum ? "" : std::to_string(row.Index());
    for (uint16_t fid : std::span(info.pusKeyFid, info.usKeyNum)) {
        const std::span<const uint8_t> value = row.Value(*FieldOf(info, fid));
        key.append(value.begin(), value.end());
    }
    return key;
}

// ---- All of them

class Translation
{
public:
    Translation(uint32_t db, uint32_t ownBase, uint32_t otherBase, const ClassBlock &other)
        : m_db(db), m_ownBase(ownBase), m_otherBase(otherBase), m_other(other)
    {
    }

    // All old tables go before the first new one is made, so a table number that the other version
    // uses for a different class is free by then. AddDefaults runs for all classes before PutIn
    // starts, since a record may refer to a class that comes later in the list.
    uint32_t Run()
    {
        if (uint32_t code = CheckSystems())
            return code;
        for (const MIM_CLASS_INFO &info : Model()->Classes())
            if (IsSaved(&info))
                if (uint32_t code = TakeOut(info))
                    return code;
        for (const MIM_CLASS_INFO &info : Model()->Classes()) // no file has kept these; the other version's may
            if (!IsSaved(&info) && IsSaved(m_other.Find(info.uiCid)))
                CMF_TPC_DropTbl(m_db, info.usTblId);
        for (auto step : {&Translation::AddDefaults, &Translation::PutIn})
            for (const MIM_CLASS_INFO &info : m_other.Classes())
                if (IsSaved(&info))
                    if (uint32_t code = (this->*step)(info))
                        return code;
        return PLT_OK;
    }

private:
    // With more virtual systems than its greatest number the other version would let nobody in.
    uint32_t CheckSystems() const
    {
        constexpr uint32_t VALUES = 0x08140503, ITEM = 1, VALUE = 2, GREATEST_NUMBER = 0x08148002;
        std::vector<NewRow> values;
        const MIM_CLASS_INFO *info = m_other.Find(VALUES);
        if (uint32_t code = info ? ReadRows(m_otherBase, *info, values) : PLT_OK)
            return code;
        // Only the number is needed, so the list is freed at once.
        CMF_VS_REC *systems = nullptr;
        uint32_t number = 0;
        if (uint32_t code = CMF_GetVrListFromDB(NONE, m_db, &number, &systems))
            return code;
        QEB_Free_F(systems, __FILE__, __LINE__);
        // A limit of 16 refuses 17 systems and lets 16 pass. When the other version lacks the
        // class, values is empty and this is not called, so info is not followed while null.
        const auto isExceeded = [&](const NewRow &row) {
            const Row view = row.View();
            return view.Number(*FieldOf(*info, ITEM)) == GREATEST_NUMBER &&
                   view.Number(*FieldOf(*info, VALUE)) < number;
        };
        return std::ranges::any_of(values, isExceeded)
                   ? Refuse("there are more virtual systems than the model has place for")
                   : PLT_OK;
    }

    // What is gathered for one class between the steps; all rows and keys in it are already in the
    // form of the other version.
    struct Class {
        std::vector<NewRow> rows, added;
        std::set<std::string> oldDefaults;    // their keys
        std::map<uint32_t, uint32_t> indexOf; // of the other version's default records, by their index there
    };

    uint32_t TakeOut(const MIM_CLASS_INFO &info)
    {
        std::vector<NewRow> rows, defaults;
        if (uint32_t code = ReadRows(m_db, info, rows))
            return code;
        if (uint32_t code = ReadRows(m_ownBase, info, defaults))
            return code;
        CMF_TPC_DropTbl(m_db, info.usTblId);
        const MIM_CLASS_INFO *to = m_other.Find(info.uiCid);
        // The class has no place in the other version. That is accepted only if each row equals
        // one of its own version's default records byte for byte, since then nothing configured is
        // lost.
        if (!IsSaved(to)) {
            const auto isDefault = [&](const NewRow &row) {
                return std::ranges::any_of(defaults,
                                           [&](auto &one) { return std::ranges::equal(one.Bytes(), row.Bytes()); });
            };
            return std::ranges::all_of(rows, isDefault)
                       ? PLT_OK
                       : Refuse(info, to ? "no file keeps the class any more" : "the class is gone");
        }
        Class &made = m_classes[info.uiCid];
        for (const NewRow &row : rows)
            if (const MIM_FIELD_INFO *lost = Translate(row.View(), made.rows.emplace_back(*to), m_other))
                return Refuse(info, std::string("no place for a value of ") + lost->acName);
        // Only the keys are kept. They are taken from the translated record, because AddDefaults
        // compares them with keys of the other version's records.
        for (const NewRow &old : defaults) {
            NewRow row(*to);
            Translate(old.View(), row, m_other);
            made.oldDefaults.insert(KeyOf(row.View()));
        }
        return PLT_OK;
    }

    // Sorts the other version's default records into three cases. One whose key is among the rows
    // is not added, but its index is mapped to that row's. One that is neither there nor among the
    // old defaults is new and is added. One that was an old default and is no longer there was
    // deleted: it gets no entry in indexOf, by which FollowReferences knows it.
    uint32_t AddDefaults(const MIM_CLASS_INFO &info)
    {
        std::vector<NewRow> defaults;
        if (uint32_t code = ReadRows(m_otherBase, info, defaults))
            return code;
        Class &made = m_classes[info.uiCid];
        std::map<std::string, uint32_t> there;
        uint32_t highest = 0;
        for (const NewRow &row : made.rows) {
            there[KeyOf(row.View())] = row.View().Index();
            highest = std::max(highest, row.View().Index());
        }
        for (NewRow &row : defaults) {
            const std::string key = KeyOf(row.View());
            const uint32_t index = row.View().Index();
            if (there.contains(key)) {
                made.indexOf[index] = there[key];
            } else if (!made.oldDefaults.contains(key)) {
                // New records go behind the present ones: with 12 as the highest index, default
                // record 3 gets 15, and indexOf[3] becomes 15 for those that refer to it.
                row.SetIndex(made.indexOf[index] = highest + index);
                made.added.push_back(std::move(row));
            }
        }
        return PLT_OK;
    }

    // False: what the default record refers to was deleted, and it goes with that.
    bool FollowReferences(NewRow &row)
    {
        // The references still hold the other version's indexes and are replaced in place, so this
        // must run just once for each record.
        for (const MIM_FIELD_INFO &field : FieldsOf(row.View().Class())) {
            if (!field.uiRefCid || !row.View().IsSet(field.usFid))
                continue;
            // The lookup may add an empty class to the map. The reference to the current class
            // that PutIn holds stays valid, as std::map does not move its elements.
            const std::map<uint32_t, uint32_t> &indexOf = m_classes[field.uiRefCid].indexOf;
            const auto found = indexOf.find(row.View().Number(field));
            if (found == indexOf.end())
                return false;
            row.SetNumber(field.usFid, found->second);
        }
        return true;
    }

    uint32_t PutIn(const MIM_CLASS_INFO &info)
    {
        const Table table{NONE, m_db, info.usTblId};
        Class &made = m_classes[info.uiCid];
        if (uint32_t code = PLT_ModelMakeTable(m_db, &info))
            return code;
        // Two rows can meet here when the other version's key has fewer fields: (1, 1) and (1, 2)
        // become the same if only the first field is left.
        for (const NewRow &row : made.rows)
            if (uint32_t code = InsertRecord(table, row.Bytes()))
                return code == PLT_ERR_EXISTS ? Refuse(info, "two objects get one key") : code;
        // The configured rows are in already, so they win: an added default record that meets an
        // existing key is passed over without an error.
        for (NewRow &row : made.added)
            if (FollowReferences(row))
                if (uint32_t code = InsertRecord(table, row.Bytes()); code && code != PLT_ERR_EXISTS)
                    return code;
        return PLT_OK;
    }

    const uint32_t m_db, m_ownBase, m_otherBase;
    const ClassBlock &m_other;
    std::map<uint32_t, Class> m_classes;
};

// The description stays, but for the two version numbers and the version's text.
uint32_t TakeVersion(const Scratch &base, const Scratch &work)
{
    // Bytes 4 to 11 and 16 to 255 come from the other version; bytes 0 to 3, 12 to 15 and all from
    // 256 on stay as they are in the work database. Both buffers have the full size, so the copies
    // stay within them even after a failed read, and then nothing is written back.
    constexpr size_t NUMBERS = 4, FLOW_ID = 12, TEXT = 16, END = 256;
    std::vector<uint8_t> wanted(RUNNING_DESCRIPTION), description(RUNNING_DESCRIPTION);
    uint32_t length = RUNNING_DESCRIPTION;
    uint32_t code = CMF_TPC_GetDBDesc(base.Name(), &length, wanted.data());
    if (!code)
        code = CMF_TPC_GetDBDesc(work.Name(), &length, description.data());
    memcpy(&description[NUMBERS], &wanted[NUMBERS], FLOW_ID - NUMBERS);
    memcpy(&description[TEXT], &wanted[TEXT], END - TEXT);
    return code ? code : CMF_TPC_SetDBDesc(work.Name(), description.data(), length);
}

} // namespace

uint32_t PLT_DmTranslate(uint32_t uiRdbId, const char *szOwnFolder, const char *szOtherFolder, const char *szPath)
{
    if (!szOwnFolder || !szOtherFolder || !szPath || !Model())
        return Report(PLT_ERR_NULL, "translation");
    // Cleared at the start, so that a success does not show the reason of an earlier refusal.
    g_left.clear();
    const std::string own = szOwnFolder, other = szOtherFolder;
    const Scratch work("trwork", uiRdbId), master("trmaster", other + "/master");
    const Scratch ownBase("trownbase", own + "/base_config.dat"), otherBase("trbase", other + "/base_config.dat");
    for (const Scratch *one : {&work, &master, &ownBase, &otherBase})
        if (one->code)
            return Report(one->code, one->Name());
    uint32_t code = PLT_OK;
    const std::unique_ptr<ClassBlock> block = ClassBlock::Read(master.id, code);
    if (block)
        code = Translation(work.id, ownBase.id, otherBase.id, *block).Run();
    if (!code)
        code = TakeVersion(otherBase, work);
    // The file is written only when all steps have succeeded, and before the destructors drop the
    // scratch databases.
    return code ? code : PLT_StoreSave(work.id, szPath);
}

const char *PLT_DmLeftByTranslation()
{
    return g_left.c_str();
}
