// Configuration as text, one command a line:
//
//   port port1 mtu 9000 descr "to the lab"   sets fields; the object is made when it is missing
//   undo port port1 descr                    clears fields
//   undo port port1                          deletes the object
//
// A command begins with the class and the values of its key fields; then come names and values
// of other fields. All names are those of the data model. Where an object refers to another one,
// the text has that one's name, or "#" and its index when it has none. Lines that begin with "!"
// or "#", empty ones, and the "switch vsys NAME" and "return" around the section of a virtual system
// are comments: each of its commands names it.
//
// There is one writer and one reader: what the writer gives for a configuration, the reader
// turns into the same configuration.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/database/database.h"
#include "platform/model/model.h"
#include "platform/model/owner.h"
#include "platform/model/record.h"
#include "platform/model/system_class.h"

namespace board
{

inline constexpr uint32_t EVERY_VS = 0xFFFFFFFF;

// A configuration: a database, or what a session's candidate makes of it. With a virtual system it
// is that one's share of the records (platform/model/owner.h).
struct Configuration {
    uint32_t db = PLT_DB_NONE, cdb = PLT_DB_NONE, vs = EVERY_VS;

    Configuration Of(uint32_t owner) const { return {db, cdb, owner}; }
    Configuration Committed() const { return {db, PLT_DB_NONE, vs}; }
};

using model::DetachedOrFirst;
using model::IsOfProduct;
// Whose configuration a session works on, and what it sees and may change of it.
uint32_t VsOf(uint16_t session);
Configuration ViewOf(uint16_t session);

// All classes whose objects are saved, each behind those that its fields refer to.
std::vector<const MIM_CLASS_INFO *> Classes();
// Whether a system, or EVERY_VS, has objects of a class: a virtual one has only those that name their system.
bool HasClass(uint32_t vs, const MIM_CLASS_INFO &info);
// The class that a command may begin with; null for any other word.
const MIM_CLASS_INFO *ClassNamed(const std::string &name);
// The row of the object that has the wanted row's key; empty when there is none.
std::vector<uint8_t> FindObject(const Configuration &where, model::Row wanted);
// Not 0: memory was short, and rows are missing.
uint32_t ForEachRow(const Configuration &where, const MIM_CLASS_INFO &info,
                    const std::function<void(model::Row)> &visit);

struct Command {
    bool undo = false;
    model::NewRow row;           // the fields that the text sets are marked as set, keys too
    std::vector<uint16_t> clear; // fields to clear

    const MIM_CLASS_INFO &Class() const { return row.View().Class(); }
    bool IsDelete() const { return undo && clear.empty(); }
};

// The command of a line. References are looked up in the configuration. On a mistake there is
// none, and the error says what is wrong; for a comment there is none without an error.
// For somebody to read, fields that have no place can be left out: then there is a command beside the error.
// *isOfForm: a field is unknown, or has no value, so that the usage of the class helps.
enum class Misfits { Refused, LeftOut };
std::optional<Command> ReadCommand(std::string_view line, const Configuration &configuration, std::string &error,
                                   Misfits misfits = Misfits::Refused, bool *isOfForm = nullptr);

// Whether a text comes from a board with another version of the product. Where such a line takes back a default record
// or a value that is not there, nothing is left to do.
bool IsOfOtherVersion(std::string_view text);
bool HasNothingToUndo(std::string_view line, const Configuration &configuration);

// The command as the block of an edit request. The configuration decides whether the object is
// made or set.
std::vector<uint8_t> BlockOf(const Command &command, const Configuration &configuration);

// Applies whole texts to a database of the caller's own, which nobody else numbers objects in.
class TextLoader
{
public:
    explicit TextLoader(uint32_t db, uint32_t firstIndex = 0x40000000) : configuration{db}, nextIndex(firstIndex) {}
    // The first line that cannot be applied ends it; Error() names it. With a place to note it, what has no place in the
    // data model is left out.
    uint32_t Load(std::string_view text, bool *hasUnknown = nullptr);
    // The same where a start would leave out a line: also for a value beyond its limits.
    uint32_t LoadAsStart(std::string_view text);
    // For a copy of the database that an earlier text was loaded into, or written from, with an index that is free
    // there: only the lines that differ are applied. Both texts are this board's own. False: the whole text must be
    // loaded, and this copy is of no use.
    bool LoadChanges(std::string_view earlier, std::string_view text);
    // The text is of another version's board, whose lines tell objects of the product whole: they take nothing from
    // this version's default records.
    void TakeObjectsWhole() { takesWhole = true; }
    const std::string &Error() const { return error; }
    uint32_t NextIndex() const { return nextIndex; }

private:
    uint32_t Apply(const Command &command);
    Configuration configuration;
    bool hasLimits = false;
    uint32_t nextIndex; // far from those that objects have already
    bool takesWhole = false;
    std::string error;
};

enum class Secrets { Kept, Hidden };
using LineSink = std::function<void(const std::string &line)>;

// The commands that lead from one configuration to the other. Deletions come first, and objects
// before those that refer to them. A virtual system that one of the two names holds for both.
// Not 0: memory was short, and the text is not complete.
uint32_t WriteDifference(const Configuration &from, const Configuration &to, const LineSink &sink,
                         Secrets secrets = Secrets::Kept);
// The same for what a difference database lists (platform/model/difference.h). Unchanged objects
// that the changed ones refer to are looked up in the configuration around them.
uint32_t WriteListedChanges(uint32_t tdb, const Configuration &around, const LineSink &sink, Secrets secrets);
// The commands that lead from the base configuration to this one. Objects of the product's own
// classes are written whole, also when they are as at the first start.
uint32_t WriteConfiguration(const Configuration &base, const Configuration &configuration, const LineSink &sink,
                            Secrets secrets = Secrets::Kept);

// The line of one object, as the whole configuration has it; none when it is not there.
uint32_t WriteObject(const Configuration &configuration, model::Row wanted, const LineSink &sink);

// The same text object by object: its lines, each with its line end, and a place by which they are to
// be sorted. No place is empty.
using ObjectSink = std::function<void(std::string place, std::string lines)>;
uint32_t WriteObjects(const Configuration &base, const Configuration &configuration, const ObjectSink &sink);
// Only the objects whose lines are others than in an earlier snapshot of the database; one that is
// gone has none. False: it takes the whole text to tell.
bool WriteChangedObjects(const Configuration &base, uint32_t snapshot, const Configuration &configuration,
                         const ObjectSink &sink);

// A text that is written once and told page by page. A page has whole lines, unless one is longer.
class PagedText
{
public:
    void AddLine(const std::string &line) { text += line + "\r\n"; }
    void Clear() { *this = {}; }
    std::string_view NextPage(size_t most); // good until the text changes
    bool IsTold() const { return told == text.size(); }

private:
    std::string text;
    size_t told = 0;
};

// The commands that delete all records which name a virtual system other than 0.
std::vector<std::string> LinesToEmpty(const Configuration &where, uint32_t vs);

// The base configuration, which every board starts from; open as long as the object lives.
class BaseConfiguration
{
public:
    // A name of the caller's own, of at most 15 characters.
    explicit BaseConfiguration(const char *name);
    ~BaseConfiguration();
    BaseConfiguration(const BaseConfiguration &) = delete;
    BaseConfiguration &operator=(const BaseConfiguration &) = delete;
    uint32_t Result() const { return result; } // 0: it could be opened
    Configuration Get() const { return {db}; }

private:
    std::string name;
    uint32_t db = PLT_DB_NONE, result;
};

} // namespace board
