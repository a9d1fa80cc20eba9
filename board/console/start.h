// What the operator is told after a start, and what is done for him before his first commit.
#pragma once
#include <span>
#include <string>

#include "board/partner/agent/session.h"
#include "cfg.h"

namespace board
{

// Where they send people to "the log", they say where that lies.
std::string WithPlaceOfLog(std::string words);
// What a table has for the value.
std::string WordsFor(std::span<const CFG_VALUE_TEXT> rows, uint32_t value, const char *otherwise = "");

struct StartReport {
    std::string text; // what the board has started from, with which result, and the alarms that stand
    bool isClean;     // nothing was damaged or lost
};
StartReport ReportOfStart(bool hasTakenOver = false);

bool IsActive(); // this board

// Of a virtual system that has its own, or of the board. Empty when there is none.
std::string NextStartupFile(uint32_t vs = 0);
std::vector<std::string> SavedFiles(uint32_t vs); // that a start can take

// Whether the next start replays the startup file of this virtual system, whatever the board itself goes on with.
bool ReplaysItsFile(uint32_t vs);
// Whether the next start gives this system what runs now. A commit behind the choice of a file counts, though the file
// keeps its place.
bool GoesOnAtNextStart(uint32_t vs);

// The file that gives the next start another configuration than the running one; empty when none does.
std::string OtherStartupFile();
// For who has just chosen a startup file. Empty: nothing changes.
std::string NoteOnChoice();
// For who has just saved, where the next start does not take that file. Empty: it gives what runs.
std::string NoteOnSave(const std::string &name, uint32_t vs);

// Commits are kept on top of the database of the next start. A new board has none, nor has one that
// replayed a text; and one that has given up its configuration needs another. A startup file is replaced
// only in that case, and only where it is nothing but a database.
bool LacksStartupDatabase();
Task<uint32_t> MakeStartupDatabase(Session &session);

} // namespace board
