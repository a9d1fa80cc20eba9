// What a board could not live with in a data model. Whoever adds a rule adds a line to one of the lists.
#include <algorithm>
#include <set>

#include "platform/database/types.h"
#include "platform/model/command_words.h"
#include "platform/model/record.h"
#include "platform/model/source.h"
#include "platform/model/system_class.h"

namespace model
{
namespace
{

constexpr size_t MAX_KEYS = 20;       // conditions that one question to the database takes
constexpr size_t MAX_OBJECT = 0xFFEF; // bytes of the fields in an edit, each behind 8 of its own
constexpr size_t FIELD_HEAD = 8;

// An empty name is bad too: name[0] is then the closing zero, which is no letter. The casts keep
// letters above 127 from reaching isalpha and isalnum as negative numbers, for which these are
// undefined.
bool IsBadName(const std::string &name)
{
    return !isalpha(static_cast<unsigned char>(name[0])) || !std::ranges::all_of(name, [](unsigned char letter) {
        return isalnum(letter) || letter == '-' || letter == '_';
    });
}

size_t CountKeys(const SourceClass &cls)
{
    return std::ranges::count_if(cls.fields, [](const SourceField &field) { return field.flags & PLT_FIELD_KEY; });
}

// The name of an object is its first field with that word. Only as the whole key it is that of one object.
bool HasNameOfItsOwn(const SourceClass &cls)
{
    const auto name =
        std::ranges::find_if(cls.fields, [](const SourceField &field) { return field.flags & PLT_FIELD_NAME; });
    return name != cls.fields.end() && name->type == PLT_TYPE_TEXT && name->flags & PLT_FIELD_KEY &&
           CountKeys(cls) == 1;
}

// Whether objects of one class can refer to one of the other, also by way of further classes.
bool LeadsTo(const Source &source, const SourceClass *from, const SourceClass &to, std::set<const SourceClass *> &seen)
{
    // A null class is the end of a path: the field refers to nothing or to an unknown class. The
    // set ends the walk where classes refer to each other in a ring that does not contain the one
    // sought; without it the recursion would not stop.
    if (!from || !seen.insert(from).second)
        return false;
    return from == &to || std::ranges::any_of(from->fields, [&](const SourceField &field) {
               return LeadsTo(source, source.Find(field.refers), to, seen);
           });
}

// A greatest of 0 means that there is no upper limit. For max=bits the address itself is not
// looked at, so the bound is 128, the width of an IPv6 address. With max=16000 the number 16000
// passes and 16001 does not.
bool IsBeyond(const Limits &limits, uint64_t number)
{
    const bool isBits = limits.greatest == Limits::BITS_OF_ADDRESS;
    return number < limits.least || (limits.greatest && number > (isBits ? 128 : limits.greatest));
}

// Counts what an edit with all fields takes. A class with str:31 and u32 has (8 + 32) + (8 + 4) =
// 52 bytes, as Stored() adds the zero of the text.
size_t LengthOf(const SourceClass &cls)
{
    size_t length = 0;
    for (const SourceField &field : cls.fields)
        length += FIELD_HEAD + field.Stored();
    return length;
}

struct ClassRule {
    bool (*isBroken)(const Source &, const SourceClass &);
    const char *mistake;
};
// Each function returns true for a broken rule. Check() asks all of them, also after one was
// broken, so none may rely on what another one refuses.
constexpr ClassRule OF_CLASSES[] = {
    {[](const Source &, const SourceClass &cls) { return !cls.isInternal && !IsOfProduct(cls.cid); },
     "the identifier of a product's class begins with 0x07F0"},
    {[](const Source &, const SourceClass &cls) { return IsBadName(cls.name); },
     "a name has letters, digits, - and _, and begins with a letter"},
    {[](const Source &, const SourceClass &cls) {
         // Only classes of these two kinds are held against the console's commands; a class of
         // another kind may share its name with one.
         const bool beginsLines = KindOf(cls.cid) == PLT_KIND_ORDINARY || KindOf(cls.cid) == PLT_KIND_COMPLEX;
         return beginsLines && IsCommandWord(cls.name);
     },
     "the console has a command with this name"},
    {[](const Source &, const SourceClass &cls) { return KindOf(cls.cid) == PLT_KIND_ORDINARY && !CountKeys(cls); },
     "an ordinary class needs a key"},
    {[](const Source &, const SourceClass &cls) { return CountKeys(cls) > MAX_KEYS; }, "a key has at most 20 fields"},
    {[](const Source &, const SourceClass &cls) { return LengthOf(cls) > MAX_OBJECT; },
     "its objects would be longer than 64 KB"},
    {[](const Source &source, const SourceClass &cls) {
         // A class that is no view has an empty list here and passes.
         return !std::ranges::all_of(cls.behind, [&](const std::string &name) { return source.Find(name); });
     },
     "is a view of an unknown class"},
};

struct FieldRule {
    bool (*isBroken)(const Source &, const SourceClass &, const SourceField &);
    const char *mistake;
};
// Asked for each field by itself, so a mistake that two fields make together is reported at both
// places.
constexpr FieldRule OF_FIELDS[] = {
    {[](const Source &, const SourceClass &, const SourceField &field) { return IsBadName(field.name); },
     "a name has letters, digits, - and _, and begins with a letter"},
    {[](const Source &, const SourceClass &cls, const SourceField &field) {
         // The field counts itself, hence more than 1.
         return std::ranges::count(cls.fields, field.name, &SourceField::name) > 1;
     },
     "the class has two fields of this name"},
    {[](const Source &, const SourceClass &, const SourceField &field) {
         // Compares Stored() and not size, because a condition has to hold the text together with
         // its zero.
         return field.flags & (PLT_FIELD_KEY | PLT_FIELD_NAME) && field.Stored() > sizeof CMF_DB_COND::aucValue;
     },
     "a key or name has at most 255 characters"},
    {[](const Source &, const SourceClass &, const SourceField &field) {
         return field.flags & PLT_FIELD_KEY && field.flags & PLT_FIELD_SECRET; // it names the object everywhere
     },
     "a key cannot be secret"},
    {[](const Source &, const SourceClass &, const SourceField &field) {
         return field.limits.greatest && field.limits.least > field.limits.greatest;
     },
     "min is above max"},
    {[](const Source &, const SourceClass &, const SourceField &field) {
         // An initial value of 0 is the same as no default and is not checked. So a field with
         // min=1 and no default passes, while default=5 with min=10 is a mistake.
         return field.initial && IsBeyond(field.limits, field.initial);
     },
     "the default is not between min and max"},
    {[](const Source &source, const SourceClass &, const SourceField &field) {
         return !field.refers.empty() && !source.Find(field.refers);
     },
     "refers to an unknown class"},
    {[](const Source &source, const SourceClass &, const SourceField &field) {
         // An unknown class gives null and passes here, since the rule before this one reports it
         // already.
         const SourceClass *meant = source.Find(field.refers);
         return meant && !HasNameOfItsOwn(*meant); // no text could say which object is meant
     },
     "refers to a class whose key is not one text, its name"},
    {[](const Source &source, const SourceClass &cls, const SourceField &field) {
         const SourceClass *meant = source.Find(field.refers); // the next start has others under its objects' numbers
         // A class that is not saved itself may refer to either kind.
         return meant && cls.flags & PLT_CLASS_SAVED && !(meant->flags & PLT_CLASS_SAVED);
     },
     "refers to a class that no file keeps"},
    {[](const Source &source, const SourceClass &cls, const SourceField &field) {
         // Each field needs a set of its own, or classes seen on the way from another field would
         // cut the search short. If a refers to b and b to a, the check of a's field starts at b,
         // goes on to a and finds it; b's field is reported likewise. A class that refers to
         // itself is found at the first step.
         std::set<const SourceClass *> seen;
         return LeadsTo(source, source.Find(field.refers), cls, seen); // a text has each object behind those it needs
     },
     "refers to its own class, or to one that refers back to it"},
};

// Field numbers start at 1, the vector at 0; a row may therefore name only fields that the class
// has. Numbers of more than four bytes are not compared, nor are texts and bytes, however short.
// Unlike a default, a 0 written in a row is held against min.
bool HasNumberBeyond(const Source &, const SourceClass &cls, const SourceRow &row)
{
    return std::ranges::any_of(row.values, [&](const auto &one) {
        const SourceField &field = cls.fields[one.first - 1];
        const bool isNumber = field.size <= 4 && field.type != PLT_TYPE_TEXT && field.type != PLT_TYPE_BYTES;
        return isNumber && IsBeyond(field.limits, LoadNumber(one.second.data(), field.size));
    });
}

// A default record is meant by its place among the class's rows.
bool RefersToNobody(const Source &source, const SourceClass &cls, const SourceRow &row)
{
    return std::ranges::any_of(row.values, [&](const auto &one) {
        const SourceField &field = cls.fields[one.first - 1];
        const SourceClass *meant = source.Find(field.refers);
        return meant && LoadNumber(one.second.data(), field.size) > meant->rows.size();
    });
}

// The component's own classes have rows with number 0.
bool LacksKey(const Source &, const SourceClass &cls, const SourceRow &row)
{
    // Only the presence of a value counts, so a key that is given as 0 passes. For a class whose
    // key is field 1, a row with nothing but 2=1500 is a mistake.
    for (uint32_t fid = 1; fid <= cls.fields.size() && !cls.isInternal; ++fid)
        if (cls.fields[fid - 1].flags & PLT_FIELD_KEY && !row.values.contains(fid))
            return true;
    return false;
}

// The rows of these two classes name other classes by identifier, in field 1, which must hold at
// least four bytes for Load. The search covers the component's own classes as well. A row without
// field 1 is not judged here.
bool ListsNoClass(const Source &source, const SourceClass &cls, const SourceRow &row)
{
    const auto listed = row.values.find(1);
    if ((cls.name != "notdcnclass" && cls.name != "openclass") || listed == row.values.end())
        return false;
    return std::ranges::find(source.classes, Load<uint32_t>(listed->second.data()), &SourceClass::cid) ==
           source.classes.end();
}

struct RowRule {
    bool (*isBroken)(const Source &, const SourceClass &, const SourceRow &);
    const char *mistake;
};
constexpr RowRule OF_ROWS[] = {
    {HasNumberBeyond, "a number is not between its field's min and max"},
    {RefersToNobody, "refers to an object that no row makes"},
    {LacksKey, "a row gives each field of the key a value"},
    {ListsNoClass, "no class has this identifier"},
};

// For "rel port portaddr.1" both classes must exist, and field 1 of portaddr must have ref=port.
// The order of the tests matters: child and the range of fid come before the access to fields,
// where a fid of 0 would reach before the first one.
bool IsReference(const Source &source, const SourceRelation &relation)
{
    const SourceClass *child = source.Find(relation.child);
    return source.Find(relation.cls) && child && relation.fid && relation.fid <= child->fields.size() &&
           child->fields[relation.fid - 1].refers == relation.cls;
}

} // namespace

// Goes on after a mistake, so that one run shows them all; good can only change from true to
// false. It needs the complete model, because references, views and relations are looked up by
// name and may lead to a class from a later file.
bool Source::Check() const
{
    bool good = true;
    if (versionText.empty())
        good = Complain("the model", "no file has a line version NUMBER \"TEXT\"");
    // Complain returns false, which is how a broken rule gets into the result.
    auto check = [&](bool isBroken, const std::string &where, const std::string &name, const char *mistake) {
        if (isBroken)
            good = Complain(where, (name + ": " + mistake).c_str());
    };
    for (const SourceClass &cls : classes) {
        for (const ClassRule &rule : OF_CLASSES)
            check(rule.isBroken(*this, cls), cls.where, cls.name, rule.mistake);
        for (const SourceField &field : cls.fields)
            for (const FieldRule &rule : OF_FIELDS)
                check(rule.isBroken(*this, cls, field), field.where, field.name, rule.mistake);
        for (const SourceRow &row : cls.rows)
            for (const RowRule &rule : OF_ROWS)
                check(rule.isBroken(*this, cls, row), row.where, cls.name, rule.mistake);
    }
    for (const SourceRelation &relation : relations)
        check(!IsReference(*this, relation), relation.where, relation.cls, "no such field refers to this class");
    return good;
}

} // namespace model
