// The writer reads both configurations class by class, writes each object's fields as words and
// compares the words: an object that only has another index is the same.
#include "board/language/command_text.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "board/language/configuration_file.h"
#include "board/language/objection.h"
#include "board/language/word.h"
#include "cfg.h"
#include "platform/model/command_block.h"
#include "platform/model/difference.h"
#include "platform/model/difference_reader.h"
#include "platform/model/secret.h"
#include "platform/model/system_class.h"
#include "vs/config_restore.h"

namespace board
{
namespace
{

using model::Row;
// The word that WriteDeleted and WriteObject put first and that Read looks for: alone with an
// object it deletes it, with field names it clears those fields.
constexpr std::string_view UNDO = "undo";

// ---- Values ---------------------------------------------------------------------------------

void ForEachOf(const model::RowsByClass &rows, const MIM_CLASS_INFO &info, const std::function<void(Row)> &visit)
{
    if (auto found = rows.find(info.uiCid); found != rows.end())
        for (const std::vector<uint8_t> &row : found->second)
            visit(Row(info, row.data()));
}

// The first row that has the number in that field; the field behind the last one is the index.
std::vector<uint8_t> FindRow(const Configuration &where, const MIM_CLASS_INFO &info, uint32_t fid, uint32_t number)
{
    // Asks for one row with one condition. A failure and no match both give an empty vector, which
    // callers take for "there is none".
    CMF_DB_CONDS conds{.usNum = 1};
    conds.astCond[0].ucFieldId = static_cast<uint8_t>(fid);
    model::Store(conds.astCond[0].aucValue, number);
    std::vector<uint8_t> row(model::RowLength(info));
    CMF_DB_RECBUF buffer{.usRecNum = 1, .uiBufLen = static_cast<uint32_t>(row.size()), .pucBuf = row.data()};
    if (CMF_TPC_SelectFirstRec(where.cdb, where.db, info.usTblId, &conds, nullptr, &buffer))
        row.clear();
    return row;
}

// The names of objects by their index, each looked up once.
class Names
{
public:
    // Rows that are given come before those of the configuration.
    Names(const Configuration &where, const model::RowsByClass *given) : where(where)
    {
        if (!given)
            return;
        // Only classes whose name field is a text get an entry. For the others LookUp falls back
        // to "#" and the index.
        for (const auto &[cid, rows] : *given) {
            const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(cid);
            if (const MIM_FIELD_INFO *field = model::FieldOf(info, info.usNameFid);
                field && field->ucType == PLT_TYPE_TEXT)
                ForEachOf(*given, info, [&](Row row) {
                    // The class fills the upper 32 bits and the index the lower ones: class 2 with
                    // index 5 has the key 0x200000005, apart from index 5 of any other class.
                    names[uint64_t{info.uiCid} << 32 | row.Index()] = WordOf(row.Value(*field), *field);
                });
        }
    }
    // The name, or "#" and the index.
    std::string Of(uint32_t cid, uint32_t index)
    {
        // A look-up that finds nothing is remembered as well, so a missing object costs one search
        // however many rows refer to it.
        auto [name, isNew] = names.try_emplace(uint64_t{cid} << 32 | index);
        if (isNew)
            name->second = LookUp(cid, index);
        return name->second;
    }

private:
    std::string LookUp(uint32_t cid, uint32_t index) const
    {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        const MIM_FIELD_INFO *field = info ? model::FieldOf(*info, info->usNameFid) : nullptr;
        std::vector<uint8_t> row;
        for (const Configuration &source : {where, where.Committed()}) // the second for what is deleted in a candidate
            if (row.empty() && field && field->ucType == PLT_TYPE_TEXT)
                row = FindRow(source, *info, info->usFieldNum + 1, index);
        // An object that neither source has is written as "#7" for index 7, which ReadReference
        // takes back as a number.
        return row.empty() ? "#" + std::to_string(index) : WordOf(Row(*info, row.data()).Value(*field), *field);
    }

    Configuration where;
    std::unordered_map<uint64_t, std::string> names;
};

// The reverse of Names::Of. An unquoted "#12" is the index 12 and is not checked against the
// database; a quoted one is a name that begins with that sign. All characters must be digits:
// "#12x" is refused.
bool ReadReference(std::string_view word, bool quoted, uint32_t cid, const Configuration &where, uint32_t &index)
{
    if (!quoted && word.starts_with('#')) {
        auto [end, mistake] = std::from_chars(word.data() + 1, word.data() + word.size(), index);
        return mistake == std::errc() && end == word.data() + word.size();
    }
    // The search key is the class number, the name and a zero behind it: for "abc" that makes 4 +
    // 3 + 1 = 8 bytes. The length is passed in 16 bits, hence the check before the call.
    std::vector<uint8_t> name(sizeof cid + word.size() + 1);
    model::Store(name.data(), cid);
    std::copy(word.begin(), word.end(), name.begin() + sizeof cid);
    uint16_t found = 0, length = sizeof index;
    const uint32_t vs = where.vs == EVERY_VS ? 0 : where.vs;
    return name.size() <= UINT16_MAX &&
           !CMF_QueryIndexByName(where.cdb, where.db, vs, name.data(), static_cast<uint16_t>(name.size()), &index,
                                 &found, &length, nullptr);
}

// ---- Reading ----------------------------------------------------------------------------------

class Reader
{
public:
    // Configuration, error text and flag are held by reference and must outlive the reader.
    // ReadCommand uses it as a temporary for one line.
    Reader(std::string_view line, const Configuration &where, std::string &error, Misfits misfits, bool &isOfForm)
        : words(line), where(where), error(error), misfits(misfits), isOfForm(isOfForm)
    {
    }

    // A line is an optional "undo", the class, the key values without names in the order of the
    // model, and then the other fields. Each of those is a name with a value, or in an undo the
    // name alone.
    std::optional<Command> Read()
    {
        std::string word;
        if (!words.Next(word))
            return Mistake(words.IsBroken() ? OPEN_QUOTATION : "");
        bool undo = word == UNDO;
        if (undo && !words.Next(word))
            return Mistake("undo what?");
        const MIM_CLASS_INFO *info = ClassNamed(word);
        if (!info)
            return Mistake("no such class: " + word);
        object = word;
        Command command{undo, model::NewRow(*info), {}};
        // The keys say which object is meant, so a bad one ends the reading even where misfits may
        // be left out.
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            if ((field.ucFlags & PLT_FIELD_KEY) && !ReadValue(command, field))
                return std::nullopt;
        // With Misfits::LeftOut a bad field is passed over and the rest still counts, but error
        // keeps its text for the caller. An undo is refused instead: without its unknown field it
        // could read as the deletion of the whole object.
        while (words.Next(word))
            if (!ReadField(command, word) && (misfits == Misfits::Refused || undo))
                return std::nullopt;
        return words.IsBroken() ? Mistake(OPEN_QUOTATION) : std::optional(std::move(command));
    }

private:
    std::nullopt_t Mistake(const std::string &text)
    {
        error = text;
        return std::nullopt;
    }

    bool ReadField(Command &command, const std::string &name)
    {
        const MIM_CLASS_INFO &info = command.Class();
        auto fields = std::span(info.pstField, info.usFieldNum);
        auto field =
            std::find_if(fields.begin(), fields.end(), [&](const MIM_FIELD_INFO &one) { return name == one.acName; });
        // Keys cannot be given by name; they have been read by their position already.
        if (field == fields.end() || (field->ucFlags & PLT_FIELD_KEY)) {
            error = "no such field: " + name;
            isOfForm = true;
            // The value of an unknown field is skipped with it. In "a 1 x 2 b 3" with x unknown,
            // the next word taken for a field name is then b and not 2.
            if (std::string value; !command.undo)
                words.Next(value);
            return false;
        }
        if (!command.undo)
            return ReadValue(command, *field);
        command.clear.push_back(field->usFid);
        return true;
    }

    bool ReadValue(Command &command, const MIM_FIELD_INFO &field)
    {
        std::string word;
        if (!words.Next(word)) {
            // The flag is set when the line just ends before the value, and not when a quotation
            // mark was left open.
            isOfForm = !words.IsBroken();
            return error = isOfForm ? std::string("no value for ") + field.acName : OPEN_QUOTATION, false;
        }
        uint32_t index = 0;
        std::vector<uint8_t> value;
        // A reference is resolved to an index first and stored as a number; other values are
        // converted by their field. Both steps have to succeed, and the second is not tried after
        // a failure of the first.
        bool good = field.uiRefCid ? ReadReference(word, words.WasQuoted(), field.uiRefCid, where, index) &&
                                         command.row.SetNumber(field.usFid, index)
                                   : ValueOf(word, field, value) && command.row.Set(field.usFid, value);
        if (!good)
            error = object + ": " +
                    (field.uiRefCid ? "there is no " + ClassOf(field.uiRefCid) + " " + word
                                    : WrongValue(command.Class(), field, word));
        else if (field.ucFlags & PLT_FIELD_KEY)
            object += " " + word;
        // A key that was read is added to object, so a later message names the object and not only
        // its class.
        return good;
    }

    static constexpr char OPEN_QUOTATION[] = "a quotation mark without an end";

    static std::string ClassOf(uint32_t cid)
    {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        return info ? info->acName : "object";
    }

    Words words;
    const Configuration &where;
    std::string &error;
    const Misfits misfits;
    bool &isOfForm;
    std::string object; // its class and the keys that have been read
};

// ---- Writing ------------------------------------------------------------------------------------

struct Object {
    std::string key; // class and key values
    std::vector<uint8_t> row;
};

// One of the two configurations that are compared, turned into words. It remembers names for as
// long as it lives, so it is to be used while the configuration stays as it is.
class Side
{
public:
    // With rows it consists of these alone; the configuration only names what they refer to.
    explicit Side(const Configuration &where, const model::RowsByClass *only = nullptr)
        : where(where), only(only), names(where, only)
    {
    }

    // A reference becomes the name of what it refers to. Two databases that gave the same object
    // different indexes therefore yield the same word.
    std::string Word(Row row, const MIM_FIELD_INFO &field)
    {
        return field.uiRefCid ? names.Of(field.uiRefCid, row.Number(field)) : WordOf(row.Value(field), field);
    }
    // The key is the class name and the key words with spaces between. It identifies the object in
    // both configurations and is also the beginning of its line.
    Object ObjectOf(Row row)
    {
        Object object{row.Class().acName, {row.Bytes().begin(), row.Bytes().end()}};
        for (const MIM_FIELD_INFO &field : std::span(row.Class().pstField, row.Class().usFieldNum))
            if (field.ucFlags & PLT_FIELD_KEY)
                object.key += " " + Word(row, field);
        return object;
    }
    // Sorts the objects of a class by their keys, a shorter number before a longer one.
    std::string PlaceOf(Row row)
    {
        std::string place;
        for (const MIM_FIELD_INFO &field : std::span(row.Class().pstField, row.Class().usFieldNum))
            if (field.ucFlags & PLT_FIELD_KEY) {
                const std::string word = Word(row, field);
                const bool isText = field.uiRefCid || field.ucType == PLT_TYPE_TEXT;
                // A number gets its length in front: 9 becomes 1 and "9", 10 becomes 2 and "10",
                // so 9 sorts before 10, which the digits alone would not do. A text ends with a
                // zero, so "ab" comes before "abc".
                place += isText ? word + '\0' : static_cast<char>(word.size()) + word;
            }
        return place;
    }
    std::vector<Object> Read(const MIM_CLASS_INFO &info)
    {
        std::vector<Object> objects;
        std::span fields(info.pstField, info.usFieldNum);
        auto take = [&](Row row) { objects.push_back(ObjectOf(row)); };
        // Given rows replace the database altogether. Otherwise the first failure stays in result,
        // and later classes are still read, so the caller has to ask Result() at the end.
        if (only)
            ForEachOf(*only, info, take);
        else if (uint32_t read = ForEachRow(where, info, take); !result)
            result = read;
        // Tables are in the order of their keys. That of an index would make two texts of one
        // configuration differ.
        if (std::any_of(fields.begin(), fields.end(),
                        [](const MIM_FIELD_INFO &one) { return one.uiRefCid && (one.ucFlags & PLT_FIELD_KEY); }))
            std::sort(objects.begin(), objects.end(), [](const Object &a, const Object &b) { return a.key < b.key; });
        return objects;
    }
    uint32_t Result() const { return result; } // of all that was read

private:
    Configuration where;
    const model::RowsByClass *only;
    Names names;
    uint32_t result = CFG_OK;
};

// Tells the rows of one virtual system from those of the others.
class Share
{
public:
    explicit Share(const Configuration &where) : vs(where.vs), owners(where.cdb, where.db) {}
    // The qualifier is needed: without it the name would mean this member and not the function of
    // the namespace.
    bool HasClass(const MIM_CLASS_INFO &info) const { return board::HasClass(vs, info); }
    // The file of a detached one does not hold its container.
    bool Has(Row row) { return vs == EVERY_VS || owners.Has(vs, row); }

private:
    uint32_t vs;
    model::Owners owners;
};

// What differs between two databases, row by row.
class ChangedRows
{
public:
    // A new row has an empty old, a deleted one an empty now, and a changed one has both.
    struct Change {
        const MIM_CLASS_INFO *info;
        std::vector<uint8_t> old, now;
    };

    ChangedRows(const std::vector<const MIM_CLASS_INFO *> &classes, const Configuration &from, const Configuration &to)
        : classes(classes), from(from), to(to)
    {
    }

    // False when the list would be long, or does not tell all that reads otherwise in the text.
    bool Find()
    {
        // After false the list may hold just a part of the changes and must not be used. Callers
        // then compare everything or report the failure.
        return !classes.empty() && !PLT_StoreDiff(from.db, to.db, Collect, this) &&
               std::ranges::none_of(changes, [&](const Change &change) { return RenamesForOthers(change); });
    }
    const std::vector<Change> &List() const { return changes; }

private:
    // PLT_StoreDiff takes a plain function, so this one is static and finds its object through the
    // context.
    static uint32_t Collect(const PLT_CHANGE *change, void *context)
    {
        constexpr size_t MOST = 65536; // for more, the whole text is no slower
        auto &self = *static_cast<ChangedRows *>(context);
        auto found = std::ranges::find(self.classes, change->usTblId, &MIM_CLASS_INFO::usTblId);
        // Tables outside the list have no lines in the text, so a change in them does not matter
        // here.
        if (found == self.classes.end())
            return CFG_OK;
        // A container decides whose any row is.
        if ((*found)->uiCid == CFG_CLASS_VS_CONTAINER_TABLE || self.changes.size() == MOST ||
            !model::RowFits(**found, change->pucNew ? change->uiNewLen : change->uiOldLen))
            return CFG_ERR_PARA_INVALID;
        // The bytes are copied into the list, as it is used after the comparison has ended. A side
        // that is missing, with length 0, becomes an empty vector.
        self.changes.push_back({*found,
                                {change->pucOld, change->pucOld + change->uiOldLen},
                                {change->pucNew, change->pucNew + change->uiNewLen}});
        return CFG_OK;
    }

    // Whether rows that may not have changed themselves refer to an index whose name is another now.
    bool RenamesForOthers(const Change &change) const
    {
        const MIM_CLASS_INFO &info = *change.info;
        const MIM_FIELD_INFO *name = model::FieldOf(info, info.usNameFid);
        // One of the two may lie on an empty vector; existed and exists have to be asked before
        // anything is read from it.
        const Row was(info, change.old.data()), is(info, change.now.data());
        const bool existed = !change.old.empty(), exists = !change.now.empty();
        // Without a name field others refer to the row as "#" and its index, which no change of
        // the row alters. With the same index and the same name nothing reads otherwise either.
        if (!name ||
            (existed && exists && was.Index() == is.Index() && std::ranges::equal(was.Value(*name), is.Value(*name))))
            return false;
        for (const MIM_CLASS_INFO *other : classes)
            for (const MIM_FIELD_INFO &field : std::span(other->pstField, other->usFieldNum)) {
                // Example: index 4 is renamed from a to b. A row that refers to 4 has the same
                // bytes as before, but its line now says b. The test asks only whether both
                // databases have some row that refers to the index, which may say yes too often;
                // that costs a full comparison and nothing else.
                auto staysReferred = [&](Row row) {
                    return !FindRow(from, *other, field.usFid, row.Index()).empty() &&
                           !FindRow(to, *other, field.usFid, row.Index()).empty();
                };
                if (field.uiRefCid == info.uiCid && ((existed && staysReferred(was)) || (exists && staysReferred(is))))
                    return true;
            }
        return false;
    }

    // A reference: the caller's list has to live as long as this object.
    const std::vector<const MIM_CLASS_INFO *> &classes;
    const Configuration from, to;
    std::vector<Change> changes;
};

// Compares two sides and gives the lines that lead from the first to the second. With whole set,
// an object that differs is written with all its fields, otherwise with the changed ones alone.
class DifferenceWriter
{
public:
    // Both sides are cut to the same virtual system, the smaller number of the two. Rows that only
    // one side covers would otherwise look like differences.
    DifferenceWriter(const Configuration &from, const Configuration &to, bool whole, Secrets secrets, LineSink sink)
        : old(from.Of(std::min(from.vs, to.vs))), now(to.Of(std::min(from.vs, to.vs))), whole(whole), secrets(secrets),
          sink(std::move(sink))
    {
    }

    // For sides that consist of given rows. Only what changed is written then.
    DifferenceWriter(Side old, Side now, Secrets secrets, const LineSink &sink)
        : old(std::move(old)), now(std::move(now)), whole(false), secrets(secrets), sink(sink)
    {
    }

    uint32_t Write(const std::vector<const MIM_CLASS_INFO *> &classes = Classes())
    {
        if (classes.empty()) // every model has some
            return PLT_ERR_MEMORY;
        std::vector<Class> all(classes.size());
        for (size_t i = 0; i < classes.size(); ++i) {
            all[i] = ReadBefore(*classes[i]);
            all[i].after = now.Read(*classes[i]);
        }
        // Classes() puts a class behind those it refers to. Going backwards deletes what refers
        // before what it refers to, and the forward loop below creates what is referred to first.
        for (size_t i = classes.size(); i-- > 0;)
            WriteDeleted(all[i]);
        for (Class &one : all)
            for (const Object &object : one.after)
                WriteObject(one, object);
        return Result();
    }
    uint32_t Result() const { return old.Result() ? old.Result() : now.Result(); }

protected:
    // The old objects are looked up by key, the new ones are kept in the order in which they are
    // to be written.
    struct Class {
        const MIM_CLASS_INFO *info = nullptr;
        std::map<std::string, std::vector<uint8_t>> before;
        std::vector<Object> after;
    };

    Class ReadBefore(const MIM_CLASS_INFO &info)
    {
        Class one{&info, {}, {}};
        for (Object &object : old.Read(info))
            one.before.emplace(std::move(object.key), std::move(object.row));
        return one;
    }

    void WriteDeleted(const Class &one)
    {
        // The views point into the keys of one.before, which must not change until the last line
        // is out. As the map is sorted, inserting at the end needs no search.
        std::set<std::string_view> gone;
        for (const auto &[key, row] : one.before)
            gone.insert(gone.end(), key);
        for (const Object &object : one.after)
            gone.erase(object.key);
        for (const std::string_view key : gone)
            sink(std::string(UNDO) + " " + std::string(key));
    }

    void WriteObject(const Class &one, const Object &object)
    {
        const MIM_CLASS_INFO &info = *one.info;
        auto found = one.before.find(object.key);
        bool isNew = found == one.before.end(), isOfProduct = IsOfProduct(info.uiCid);
        // Equal bytes mean an equal object, and nothing is written. Objects of the product are the
        // exception in a whole text: they appear even if they are as in the base configuration.
        if (!isNew && found->second == object.row && !(whole && isOfProduct))
            return;
        // A new object has no earlier row. Its own bytes take that place only to have something
        // valid there; wasSet is false for it throughout.
        Row row(info, object.row.data()), before(info, isNew ? object.row.data() : found->second.data());
        std::string set, changed, clear;
        for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
            if (field.ucFlags & PLT_FIELD_KEY)
                continue;
            bool wasSet = !isNew && before.IsSet(field.usFid);
            if (row.IsSet(field.usFid)) {
                std::string word = now.Word(row, field);
                // Words are compared, not bytes: a reference that went from index 3 to 8 is the
                // same while both have one name.
                bool same = wasSet && old.Word(before, field) == word;
                // The comparison above used the real word, so a changed secret still yields a
                // line, although with Secrets::Hidden its value does not show.
                std::string text =
                    std::string(" ") + field.acName + " " +
                    (secrets == Secrets::Hidden && (field.ucFlags & PLT_FIELD_SECRET) ? model::HIDDEN_VALUE : word);
                set += text;
                changed += same ? "" : text;
            } else if (wasSet) {
                clear += std::string(" ") + field.acName;
            }
        }
        // Cleared fields get a line of their own before the one that sets others. If a is cleared
        // and b becomes 2, the lines are "undo KEY a" and "KEY b 2".
        if (!clear.empty())
            sink(std::string(UNDO) + " " + object.key + clear);
        // A new object without any field set still needs its line, or it would not be created. One
        // that only lost fields gets no second line, unless it is the product's in a whole text.
        if (isNew || !changed.empty() || (whole && isOfProduct))
            sink(object.key + (whole ? set : changed));
    }

    Side old, now;
    bool whole;
    Secrets secrets;
    LineSink sink;
};

// A whole configuration, with the lines of each object apart.
class ObjectWriter : DifferenceWriter
{
public:
    // The lines are collected in a member instead of going out at once; whoever hands them on
    // empties it for the next object. The caller's sink is held by reference and has to outlive
    // the writer.
    ObjectWriter(const Configuration &base, const Configuration &configuration, const ObjectSink &take)
        : DifferenceWriter(base, configuration, true, Secrets::Kept,
                           [this](const std::string &line) { lines.append(line) += '\n'; }),
          configuration(configuration), take(take)
    {
    }

    uint32_t WriteAll()
    {
        // Places sort into the order of Write(). With three classes the deletions get the sections
        // 3, 2 and 1 and the objects 4, 5 and 6, so sorted by place all deletions come first, from
        // the last class to the first.
        for (size_t i = 0; i < classes.size(); ++i) {
            Class one = ReadBefore(*classes[i]);
            one.after = now.Read(*classes[i]);
            WriteDeleted(one);
            // Goes out even when there is no deletion, so each class has a place for them.
            take(Section(classes.size() - i), std::exchange(lines, {}));
            for (const Object &object : one.after)
                Put(one, object);
        }
        return classes.empty() ? PLT_ERR_MEMORY : Result();
    }

    // Gives only the pieces that differ from what WriteAll gave for the earlier state. False may
    // come after some pieces have gone to the sink, which then has an incomplete set.
    bool WriteChanged(const Configuration &earlier)
    {
        ChangedRows changes(classes, earlier, configuration);
        if (!changes.Find())
            return false;
        // The old places have to be built with the names of that time, or they would not be the
        // ones under which the pieces were given.
        Side before(earlier);
        Share share(configuration);
        std::map<const MIM_CLASS_INFO *, Class> touched;
        // First all that goes: another row may take its place.
        for (const ChangedRows::Change &change : changes.List()) {
            const MIM_CLASS_INFO &info = *change.info;
            auto [one, isNew] = touched.try_emplace(&info);
            // The base configuration's objects of a class are read once, at the first change in
            // it.
            if (isNew)
                one->second = ReadBefore(info);
            const Row was(info, change.old.data()), is(info, change.now.data());
            // An empty key stands for a row that does not exist on that side or belongs to another
            // virtual system.
            const std::string oldKey = !change.old.empty() && share.Has(was) ? before.ObjectOf(was).key : "";
            const std::string newKey = !change.now.empty() && share.Has(is) ? now.ObjectOf(is).key : "";
            // Example: the base configuration has KEY and the object is now deleted. The text then
            // needs "undo KEY" in the section of deletions, which this way does not write again.
            // The same holds when such an object comes back. An empty key is never in the map, as
            // keys begin with a class name.
            if (oldKey != newKey && (one->second.before.contains(oldKey) || one->second.before.contains(newKey)))
                return false; // the deletions from the base are others
            // An empty text takes the piece at that place away.
            if (!oldKey.empty())
                take(ObjectsOf(info) + before.PlaceOf(was), "");
        }
        for (const ChangedRows::Change &change : changes.List())
            if (const Row row(*change.info, change.now.data()); !change.now.empty() && share.Has(row))
                Put(touched[change.info], now.ObjectOf(row));
        return !Result();
    }

private:
    // Two bytes, the higher first, so that strings sort like the numbers: 300 becomes 01 2C and
    // comes behind 255, which is 00 FF.
    static std::string Section(size_t number) { return {static_cast<char>(number >> 8), static_cast<char>(number)}; }
    std::string ObjectsOf(const MIM_CLASS_INFO &info) const
    {
        return Section(classes.size() + 1 + static_cast<size_t>(std::ranges::find(classes, &info) - classes.begin()));
    }

    void Put(const Class &one, const Object &object)
    {
        WriteObject(one, object);
        // The exchange gives the collected lines away and leaves none for the next object. An
        // object that is as in the base configuration gives an empty text here.
        take(ObjectsOf(*one.info) + now.PlaceOf(Row(*one.info, object.row.data())), std::exchange(lines, {}));
    }

    const std::vector<const MIM_CLASS_INFO *> classes = Classes();
    const Configuration configuration;
    const ObjectSink &take;
    std::string lines;
};

} // namespace

uint32_t VsOf(uint16_t session)
{
    // Without a record of the session the answer is 0.
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    return record ? DetachedOrFirst(record->uiVrId) : 0;
}

Configuration ViewOf(uint16_t session)
{
    Configuration view{.vs = VsOf(session)};
    DEP_SessionGetDBID(session, &view.cdb, &view.db);
    return view;
}

bool HasClass(uint32_t vs, const MIM_CLASS_INFO &info)
{
    // 0 and EVERY_VS have all classes; another virtual system has those with a field that says
    // whose a row is.
    return !vs || vs == EVERY_VS || info.usVsFid;
}

std::vector<const MIM_CLASS_INFO *> Classes()
{
    std::vector<const MIM_CLASS_INFO *> sorted;
    // Adds what a class refers to before the class itself. The lambda gets itself as an argument
    // because it cannot name itself inside its body.
    auto add = [&](auto &self, uint32_t cid, int depth) -> void {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        constexpr int DEEPEST = 16; // classes may refer to each other in a ring
        if (!info || depth > DEEPEST || std::find(sorted.begin(), sorted.end(), info) != sorted.end())
            return;
        // A reference to its own class is left out, since it says nothing about the order among
        // classes.
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            if (field.uiRefCid && field.uiRefCid != cid)
                self(self, field.uiRefCid, depth + 1);
        // The list is searched once more because a ring of references may have added this very
        // class during the loop above. Classes that are not saved are left out, but those they
        // refer to have been added.
        if ((info->uiFlags & PLT_CLASS_SAVED) && cid != CFG_CLASS_LOC_VERI_CODE && cid != CFG_CLASS_VS_MIRROR &&
            std::find(sorted.begin(), sorted.end(), info) == sorted.end())
            sorted.push_back(info);
    };
    // If the calls give nothing, number stays 0 and the list is empty; the writers report that as
    // PLT_ERR_MEMORY.
    uint32_t master = PLT_DB_NONE, number = 0, *cids = nullptr;
    CFG_GetMasterDBID(&master, nullptr);
    MIM_GetSysAllDimClass(master, &cids, &number, nullptr);
    for (uint32_t i = 0; i < number; ++i)
        add(add, cids[i], 0);
    QEB_Free_F(cids, __FILE__, __LINE__);
    return sorted;
}

const MIM_CLASS_INFO *ClassNamed(const std::string &name)
{
    uint32_t cid = 0;
    if (MIM_LIB_GetClassIdbyClassName(name.c_str(), &cid, nullptr))
        return nullptr;
    // The kind is in bits 13 to 15 of the class number: 0x4001 >> 13 & 7 is 2. Classes of other
    // kinds are treated as unknown names.
    const uint32_t kind = cid >> 13 & 7;
    return kind == PLT_KIND_ORDINARY || kind == PLT_KIND_COMPLEX ? MIM_LIB_SearchClassInfoByCid(cid) : nullptr;
}

std::vector<uint8_t> FindObject(const Configuration &where, Row wanted)
{
    const MIM_CLASS_INFO &info = wanted.Class();
    // One condition for each key field, joined in one search. The other fields of the wanted row
    // do not matter, so a row with nothing but its keys set is enough.
    CMF_DB_CONDS conds{};
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
        std::span<const uint8_t> value = wanted.Value(field);
        if (!(field.ucFlags & PLT_FIELD_KEY) || value.size() > sizeof CMF_DB_COND::aucValue)
            continue;
        CMF_DB_COND &cond = conds.astCond[conds.usNum++];
        cond.ucFieldId = static_cast<uint8_t>(field.usFid);
        std::copy(value.begin(), value.end(), cond.aucValue);
    }
    std::vector<uint8_t> row(model::RowLength(info));
    CMF_DB_RECBUF buffer{.usRecNum = 1, .uiBufLen = static_cast<uint32_t>(row.size()), .pucBuf = row.data()};
    if (CMF_TPC_SelectFirstRec(where.cdb, where.db, info.usTblId, &conds, nullptr, &buffer))
        row.clear();
    return row;
}

uint32_t ForEachRow(const Configuration &where, const MIM_CLASS_INFO &info, const std::function<void(Row)> &visit)
{
    Share share(where);
    if (!share.HasClass(info))
        return CFG_OK;
    uint32_t *select = nullptr, length = model::RowLength(info), result;
    // At least 32 KiB, and always enough for one row. With rows of 100 bytes there is space for
    // 327 of them in a call.
    const uint32_t room = std::max<uint32_t>(length, 0x8000);
    const auto rows = std::make_unique_for_overwrite<uint8_t[]>(room); // zeros would cost more than most classes' rows
    // The cursor in select is filled by the first call and carried to the next; the loop ends when
    // it is null. It is freed behind the loop because a break may leave it open.
    do {
        CMF_DB_RECBUF buffer{.uiBufLen = room, .pucBuf = rows.get()};
        result = CMF_DbDataExtractNext(where.cdb, where.db, info.usTblId, nullptr, &buffer, &select);
        if (result || buffer.uiRecLen != length)
            break;
        for (uint32_t i = 0; i < buffer.usRecNum; ++i)
            if (const Row row(info, &rows[size_t{i} * length]); share.Has(row))
                visit(row);
    } while (select);
    QEB_Free_F(select, __FILE__, __LINE__);
    // Only a lack of memory is a failure. Other results, such as that of a table without rows,
    // count as the end of the rows.
    return result == PLT_ERR_MEMORY ? result : CFG_OK;
}

std::optional<Command> ReadCommand(std::string_view line, const Configuration &configuration, std::string &error,
                                   Misfits misfits, bool *isOfForm)
{
    error.clear();
    // Takes the flag when the caller has not asked for it, so the reader has something to refer to
    // in either case.
    bool unasked;
    bool &isMisformed = isOfForm ? *isOfForm : unasked;
    isMisformed = false;
    constexpr std::string_view SPACE = " \t\r\n", BYTE_ORDER_MARK = "\xEF\xBB\xBF"; // some editors begin a file with it
    if (line.starts_with(BYTE_ORDER_MARK))
        line.remove_prefix(BYTE_ORDER_MARK.size());
    // In a line of nothing but spaces both searches give npos: min turns the first into the length
    // of the line, and in the second npos + 1 is 0. Either way the line ends up empty.
    line.remove_prefix(std::min(line.find_first_not_of(SPACE), line.size()));
    line = line.substr(0, line.find_last_not_of(SPACE) + 1);
    // No command and an empty error: that is how a caller tells a line to pass over from a
    // mistake.
    if (line.empty() || line.starts_with('!') || line.starts_with('#') || line == "return" ||
        line.starts_with("switch vsys "))
        return std::nullopt;
    return Reader(line, configuration, error, misfits, isMisformed).Read();
}

bool IsOfOtherVersion(std::string_view text)
{
    // A text that names no model at all does not count as another version's.
    return text.find("!Model = ") != text.npos && text.find(VersionLines()) == text.npos;
}

bool HasNothingToUndo(std::string_view line, const Configuration &configuration)
{
    std::string mistake, word;
    if (!Words(line).Next(word) || word != UNDO)
        return false;
    const std::optional<Command> command = ReadCommand(line, configuration, mistake);
    // An undo that cannot be read counts as well: its class, field or referred object may not
    // exist here, and then there is nothing to take away.
    return command ? FindObject(configuration, command->row.View()).empty() : !mistake.empty();
}

std::string NameOf(Row object, const Configuration &where)
{
    return Side(where).ObjectOf(object).key;
}

std::vector<uint8_t> BlockOf(const Command &command, const Configuration &configuration)
{
    constexpr uint8_t HAS_CLEAR_FIELDS = 16, CLEAR_THIS_FIELD = 32;
    enum : uint16_t { CREATE = 0, SET = 1, DELETE = 2 };
    Row row = command.row.View();
    // An undo that names fields is a SET even if the object is missing; CREATE is for a line
    // without undo whose object is not there yet.
    uint16_t operation = command.IsDelete()                                        ? DELETE
                         : FindObject(configuration, row).empty() && !command.undo ? CREATE
                                                                                   : SET;
    std::vector<uint8_t> block;
    model::AppendCommand(block, operation, command.Class().uiCid, 0, command.Class(), row.Values().data(),
                         [&](const MIM_FIELD_INFO &field) { return row.IsSet(field.usFid); });
    // Fields to clear follow the ones with values and have only a head with the flag. Field
    // numbers begin with 1, hence the - 1 for the array.
    for (uint16_t fid : command.clear) {
        model::CommandField field{fid, 0, CLEAR_THIS_FIELD, model::MessageType(command.Class().pstField[fid - 1]), 0};
        block.insert(block.end(), reinterpret_cast<uint8_t *>(&field), reinterpret_cast<uint8_t *>(&field + 1));
    }
    // The head was made before the cleared fields were added, so length and number are corrected
    // now. The length does not count the first 4 bytes: a block of 40 bytes says 36.
    auto head = model::Load<DEP_OBJ_BLOCK>(block.data());
    head.usLength = static_cast<uint16_t>(block.size() - 4);
    head.usFieldNum = static_cast<uint16_t>(head.usFieldNum + command.clear.size());
    head.ucFlags = command.clear.empty() ? 0 : HAS_CLEAR_FIELDS;
    model::Store(block.data(), head);
    return block;
}

namespace
{

// The lines that only one of two texts has, in their order.
std::pair<std::vector<std::string_view>, std::vector<std::string_view>> DifferentLines(std::string_view a,
                                                                                       std::string_view b)
{
    // Cuts the common beginning back to the start of a line, so that a line which differs only at
    // its end stays whole.
    const auto same = static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
    const size_t head = a.substr(0, same).rfind('\n') + 1; // 0 without a whole line
    a.remove_prefix(head);
    b.remove_prefix(head);
    // Example: "x1\nz\n" and "x2\nz\n" share the last 3 characters, beginning with the line break
    // behind x1. What follows that break, 2 characters, is cut from both, and "x1\n" and "x2\n"
    // remain.
    const auto end = static_cast<size_t>(std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend()).first - a.rbegin());
    if (const size_t first = a.find('\n', a.size() - end); first != a.npos) { // behind it both have the same lines
        const size_t tail = a.size() - first - 1;
        a.remove_suffix(tail);
        b.remove_suffix(tail);
    }
    // The lines are views into the two texts, which must live as long as the result.
    const auto linesOf = [](std::string_view text) {
        std::vector<std::string_view> lines;
        for (; !text.empty(); text.remove_prefix(std::min(lines.back().size() + 1, text.size())))
            lines.push_back(text.substr(0, text.find('\n')));
        return lines;
    };
    std::vector<std::string_view> ofA = linesOf(a), ofB = linesOf(b);
    // A line that both have is dropped wherever it stands, so one that only moved is no
    // difference.
    const std::unordered_set<std::string_view> inA(ofA.begin(), ofA.end()), inB(ofB.begin(), ofB.end());
    std::erase_if(ofA, [&](std::string_view line) { return inB.contains(line); });
    std::erase_if(ofB, [&](std::string_view line) { return inA.contains(line); });
    return {std::move(ofA), std::move(ofB)};
}

std::vector<uint8_t> KeyOf(Row row)
{
    // The class number and the raw key values. Rows of the same object give the same key whatever
    // their other fields hold.
    std::vector<uint8_t> key(sizeof(uint32_t));
    model::Store(key.data(), row.Class().uiCid);
    for (const MIM_FIELD_INFO &field : std::span(row.Class().pstField, row.Class().usFieldNum))
        if (field.ucFlags & PLT_FIELD_KEY)
            key.insert(key.end(), row.Value(field).begin(), row.Value(field).end());
    return key;
}

} // namespace

uint32_t TextLoader::LoadAsStart(std::string_view text)
{
    // Makes Load ask ObjectionTo about each command before it is applied.
    hasLimits = true;
    return Load(text);
}

uint32_t TextLoader::Load(std::string_view text, bool *hasUnknown)
{
    const bool isOfOther = IsOfOtherVersion(text);
    // Counts all lines from 1, also those without a command, so that the number in a message fits
    // the text.
    for (size_t number = 1; !text.empty(); ++number) {
        std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        std::string mistake;
        std::optional<Command> command =
            ReadCommand(line, configuration, mistake, hasUnknown ? Misfits::LeftOut : Misfits::Refused);
        if (command && hasLimits)
            mistake = ObjectionTo(command->row.View(), configuration);
        // Another version's base configuration may have had objects that are not here; the lines
        // that delete them have nothing to do and are no mistake.
        if (isOfOther && !mistake.empty() && HasNothingToUndo(line, configuration))
            continue;
        // With hasUnknown a mistake is only noted. What could be read of the line is still
        // applied, and a line without a command is passed over.
        if (hasUnknown && !mistake.empty()) {
            *hasUnknown = true;
            mistake.clear();
        }
        uint32_t result = !mistake.empty() ? CFG_ERR_FILE_INVALIDATA : command ? Apply(*command) : CFG_OK;
        if (result) {
            // If the store refused the command there is no message, and the line itself is shown
            // with its secrets taken out.
            error = "line " + std::to_string(number) + ": " + (mistake.empty() ? model::WithoutSecrets(line) : mistake);
            return result;
        }
    }
    return CFG_OK;
}

// Turns a configuration that holds the earlier text into that of the new one by the lines that
// differ. False may come after some of them have been applied, so the configuration is then
// neither of the two.
bool TextLoader::LoadChanges(std::string_view earlier, std::string_view text)
{
    const std::string version = VersionLines(); // other software starts from another base configuration
    if (earlier.find(version) == earlier.npos || text.find(version) == text.npos)
        return false;
    const auto [gone, come] = DifferentLines(earlier, text);
    // Stops at the first line that cannot be taken. Lines without a command, such as comments,
    // pass.
    const auto read = [&](const std::vector<std::string_view> &lines, auto take) {
        return std::ranges::all_of(lines, [&](std::string_view line) {
            std::string mistake;
            std::optional<Command> command = ReadCommand(line, configuration, mistake);
            if (!command)
                return mistake.empty();
            // The other lines tell what differs from the base configuration, which is no longer here.
            return !command->undo && IsOfProduct(command->Class().uiCid) && take(*command);
        });
    };
    // The objects of the lines that went, by key. What is still in it at the end has no line in
    // the new text.
    std::map<std::vector<uint8_t>, Command> before;
    const auto remember = [&](Command &command) {
        before.emplace(KeyOf(command.row.View()), std::move(command));
        return true;
    };
    const auto apply = [&](Command &command) {
        // The object has a line in both texts: fields that only the old one sets are cleared. From
        // "KEY a 1 b 2" to "KEY a 3", a becomes 3 and b is cleared. Then it leaves the map, so it
        // is not deleted below.
        if (const auto old = before.find(KeyOf(command.row.View())); old != before.end()) {
            for (const MIM_FIELD_INFO &field : std::span(command.Class().pstField, command.Class().usFieldNum))
                if (old->second.row.View().IsSet(field.usFid) && !command.row.View().IsSet(field.usFid))
                    command.clear.push_back(field.usFid);
            before.erase(old);
        }
        return !Apply(command);
    };
    // The order matters: the lines that went are read while the configuration still has what they
    // refer to, then the new ones are applied, and only then the rest is deleted.
    return read(gone, remember) && read(come, apply) && std::ranges::all_of(before, [&](auto &one) {
               one.second.undo = true;
               return !Apply(one.second);
           });
}

uint32_t TextLoader::Apply(const Command &command)
{
    const MIM_CLASS_INFO &info = command.Class();
    std::vector<uint8_t> before = FindObject(configuration, command.row.View());
    if (command.undo && before.empty())
        return CFG_OK; // gone already
    PLT_CHANGE change{info.usTblId, 0, 0, nullptr, nullptr};
    // A deletion gives the store the old row alone; the path below gives it the new row alone.
    if (command.IsDelete()) {
        change.uiOldLen = static_cast<uint32_t>(before.size());
        change.pucOld = before.data();
        return PLT_StoreApply(PLT_DB_NONE, configuration.db, &change);
    }
    // Begins with the stored row, so fields that the command does not mention keep their values,
    // and so does the index by which others refer to the object. Only a new object uses up a
    // number of nextIndex.
    model::NewRow row = before.empty() ? model::NewRow(info) : model::NewRow(Row(info, before.data()));
    if (before.empty())
        row.SetIndex(nextIndex++);
    // With takesWhole a line of the product's is the full object: a field that it does not mention
    // is cleared. An undo names only what goes, so it is left out of this.
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        if (command.row.View().IsSet(field.usFid))
            row.Set(field.usFid, command.row.View().Value(field));
        else if (takesWhole && !command.undo && IsOfProduct(info.uiCid))
            row.Clear(field.usFid);
    for (uint16_t fid : command.clear)
        row.Clear(fid);
    change.uiNewLen = static_cast<uint32_t>(row.Bytes().size());
    change.pucNew = row.Bytes().data();
    return PLT_StoreApply(PLT_DB_NONE, configuration.db, &change);
}

uint32_t WriteDifference(const Configuration &from, const Configuration &to, const LineSink &sink, Secrets secrets)
{
    // Two that come from one another differ in little, however many objects they have.
    const Configuration old = from.Of(std::min(from.vs, to.vs)), now = to.Of(old.vs);
    const std::vector<const MIM_CLASS_INFO *> classes = Classes();
    ChangedRows changes(classes, old, now);
    // The short way is only for two plain databases. If either has a candidate, or the changes
    // cannot be listed, all classes are read and compared.
    if (from.cdb != PLT_DB_NONE || to.cdb != PLT_DB_NONE || !changes.Find())
        return DifferenceWriter(from, to, false, secrets, sink).Write();
    // Only the rows that changed go into the comparison. The configurations still supply the names
    // of what these refer to.
    model::RowsByClass before, after;
    Share shareOfOld(old), shareOfNow(now);
    auto keep = [](model::RowsByClass &rows, Share &share, const MIM_CLASS_INFO &info,
                   const std::vector<uint8_t> &row) {
        // A row that belongs to another virtual system is dropped here, since a side made of given
        // rows does not check that itself.
        if (!row.empty() && share.HasClass(info) && share.Has(Row(info, row.data())))
            rows[info.uiCid].push_back(row);
    };
    for (const ChangedRows::Change &change : changes.List()) {
        keep(before, shareOfOld, *change.info, change.old);
        keep(after, shareOfNow, *change.info, change.now);
    }
    return DifferenceWriter(Side(old, &before), Side(now, &after), secrets, sink).Write();
}

uint32_t WriteListedChanges(uint32_t tdb, const Configuration &around, const LineSink &sink, Secrets secrets)
{
    model::RowsByClass before, after;
    if (uint32_t result = model::ReadDifferences(tdb, before, after))
        return result;
    // Both sides take names from the same configuration, but names among the listed rows come
    // first, so an object that was renamed has its old name on the one side and its new one on the
    // other.
    return DifferenceWriter(Side(around, &before), Side(around, &after), secrets, sink).Write();
}

uint32_t WriteObject(const Configuration &configuration, Row wanted, const LineSink &sink)
{
    const MIM_CLASS_INFO &info = wanted.Class();
    Share share(configuration);
    // before stays empty, so the object is written as a new one, with all the fields it has set.
    // An object that is not there leaves both empty, and no line comes out.
    model::RowsByClass before, after;
    if (std::vector<uint8_t> row = FindObject(configuration, wanted);
        !row.empty() && share.HasClass(info) && share.Has(Row(info, row.data())))
        after[info.uiCid].push_back(std::move(row));
    return DifferenceWriter(Side(configuration, &before), Side(configuration, &after), Secrets::Hidden, sink)
        .Write({&info});
}

uint32_t WriteConfiguration(const Configuration &base, const Configuration &configuration, const LineSink &sink,
                            Secrets secrets)
{
    return DifferenceWriter(base, configuration, true, secrets, sink).Write();
}

uint32_t WriteObjects(const Configuration &base, const Configuration &configuration, const ObjectSink &sink)
{
    return ObjectWriter(base, configuration, sink).WriteAll();
}

bool WriteChangedObjects(const Configuration &base, uint32_t snapshot, const Configuration &configuration,
                         const ObjectSink &sink)
{
    // The snapshot is seen as the same virtual system as the configuration, so that the places of
    // both fit together.
    return ObjectWriter(base, configuration, sink).WriteChanged({snapshot, PLT_DB_NONE, configuration.vs});
}

std::string_view PagedText::NextPage(size_t most)
{
    std::string_view page = std::string_view(text).substr(told);
    if (page.size() > most) {
        // Ends the page behind the last line break that fits. Of "abc\ndefgh\n" with most 6 the
        // first page is "abc\n" and the second "defgh\n". A line longer than most is cut in the
        // middle. most has to be at least 1.
        const size_t end = page.rfind('\n', most - 1);
        page = page.substr(0, end == page.npos ? most : end + 1);
    }
    // The next call goes on from here; when all has been told, the page is empty.
    told += page.size();
    return page;
}

std::vector<std::string> LinesToEmpty(const Configuration &where, uint32_t vs)
{
    std::vector<std::string> lines;
    Side side(where.Of(vs));
    for (const MIM_CLASS_INFO *info : Classes())
        for (const Object &object : side.Read(*info))
            lines.push_back(std::string(UNDO) + " " + object.key);
    // The classes were read with what is referred to first. Turned round, the lines delete the
    // objects that refer to others before those others.
    std::ranges::reverse(lines);
    return lines;
}

BaseConfiguration::BaseConfiguration(const char *name) : name(name)
{
    char root[256] = "";
    QEB_GetCommonRootPath(root, sizeof root);
    result = PLT_StoreLoad((std::string(root) + "/data/base_config.dat").c_str(), name, &db);
}

BaseConfiguration::~BaseConfiguration()
{
    // Only a database that was loaded is dropped. That goes by its name, which is why the name is
    // kept.
    if (!result)
        CMF_TPC_DropDB(name.c_str(), 1);
}

} // namespace board
