// The text form of a model. One statement a line; '#' starts a comment, a text with blanks
// stands in double quotes.
//
//   version 1 "SAMPLE V1R1"                   an upgrade needs another name
//   class 0x07F01F01 port script=1,2,3        identifier from 0x07F00000 to 0x07F0FFFF, name, class words
//     1 name   str:31 key name                number from 1, name, type, field words
//     2 mtu    u32 default=1500 max=16000
//   row port 1=port0 2=1500                   a default record, by field numbers
//   rel port portaddr.1 refuse                portaddr's field 1 holds the index of a port
//
// Types: u8, u16, u32, u64, str:<characters>, bytes:<number>, addr (IPv4 or IPv6), time (2025-03-07T02:30:00).
// Field words: key, name, ref=<class>, default=<number>, secret, vs, composite, min=<number>, max=<number>,
// max=bits (of the address in the field before it, which is a key).
// Class words: develop, temp, complex, allvs, immediate, staged, lenient, dummy, asks (class.h says what
// they mean), script=<phases> (what it does is a function in board/partner/ecm/ecm_script.cpp, found by the name of the
// class; without one phase 2 refuses each edit), white=lock|restore, ext=<n>,
// view=<class> (may be repeated): applications see that class through this one. A view without
// fields of its own has those of its first class, which must stand before it.
//
// No two ordinary classes (class.h) have identifiers with the same last 13 bits, also not one of component.model.
//
// A default record gets its place among the class's rows as its index, from 1. A class that
// is a view of applications has its rows in the applications' base information instead. A row
// with the key of one in an earlier file changes the fields that it names: so a product sets the policies, and
// the values of the adaptation file, whose usual ones stand in component.model. Of several files with a version
// the last one's counts.
//
// Behind a line "internal" classes may have any identifier: those that the component looks up by it. No
// application hears of them. What else a model must observe: source_check.cpp.
//
// A new board gets a product of one's own in two ways:
//   - from models/sample.model beside an installed program, in whose place it lies. In a build's folder that is a link:
//     who writes there writes into the sample;
//   - build/plain/cfgdb board platform/model/component.model mine.model FOLDER, and then ./run --root FOLDER.
// With the row "cfgpolicy 1=15 2=20" its first start does not wait half a minute for partners that are there already.
// The sample's application serves any model. It refuses a field "speed" above 400000, and takes as many seconds
// for an object as its field "delay" says.
//
// An agent is let in when the class "component" has a row for it, as for one of type 520, instance 1:
//   row component 1=0x82080001 2=520 4=0x82080001
// Others are told that there is no such instance (PLT_ERR_NOT_FOUND). `board::Session` reads its lines with the data
// model of its process, so it works only in that of the board.
//
// Only this folder's files include this header.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/model/class_block.h"

namespace model
{

struct SourceField {
    std::string where, name, refers; // file and line, for complaints, as in the structures below
    uint8_t type = 0, flags = 0;
    uint16_t size = 0; // without the zero of a text
    uint32_t initial = 0;
    Limits limits;
    uint16_t Stored() const { return static_cast<uint16_t>(size + (type == PLT_TYPE_TEXT)); }
};

struct SourceRow {
    std::string where;
    std::map<uint32_t, std::vector<uint8_t>> values; // by field number
};

struct SourceClass {
    std::string where;
    uint32_t cid = 0;
    std::string name;
    std::vector<std::string> behind; // of a view
    uint32_t flags = PLT_CLASS_SAVED, extend = 0;
    uint16_t script = 0;
    uint8_t white = 0;
    std::vector<SourceField> fields;
    bool borrowed = false;   // the fields are those of the class behind the view
    bool isInternal = false; // the component's own
    std::vector<SourceRow> rows;
    size_t earlierRows = 0; // those of the files before the one that is read
};

struct SourceRelation {
    std::string where, cls, child;
    uint16_t fid = 0;
    bool cascade = false;
};

struct Source {
    uint32_t version = 0;
    std::string versionText;
    std::vector<SourceClass> classes;
    std::vector<SourceRelation> relations;
    bool isInternal = false; // the file that is read has the component's own classes
    bool hasVersion = false; // that file has told it

    // Adds what a file says. False after a mistake, which is reported on stderr and in the log.
    bool Read(const char *path);
    // Whether a board can live with the model, once all files are read. All mistakes are reported.
    bool Check() const; // source_check.cpp
    const SourceClass *Find(const std::string &name) const;
};
// What a row has stored in a field, also when that is the default.
std::vector<uint8_t> StoredValue(const SourceClass &cls, const SourceRow &row, uint32_t fid);

// Reports a mistake, to whoever has started this and to those who look for it later. False.
bool Complain(const std::string &where, const char *what);

} // namespace model
