// Which files a save writes. Its type, the product's kind of .dat file and the target's name set the
// flags of its context (save_name.h); this is the one place that says what they amount to.
//
//   save                        device.sys  main file  detached systems  config.dat
//   a section (uiVsysId)        -           section    -                 -
//   by the translator           copied      copied     copied            yes
//   the device's data           -           -          -                 as device.dat
//   the database only           -           -          -                 yes
//   inner data only             yes         -          -                 -
//   .cfg, .zip                  yes         text       "save all"        if asked for
//   .dat archive                yes         text       yes               yes
//   .db, .dat that is no more   -           database   -                 -
//
// A product whose every save is a database (CFG_DAT_ALWAYS_DATABASE) never has a device.sys.
#pragma once
#include <vector>

#include "file/save/save.h"

struct SavedFile {
    enum Role {
        MAIN,          // what the save is named after: text, or a bare database if its name says so
        SECTION,       // one virtual system's part of the text
        INNER,         // device.sys
        INNER_EX,      // the same for CFG_SAVE_INNER_ONLY_EX
        SYSTEM_TEXT,   // the text of a detached virtual system
        DATABASE,      // config.dat beside the main file
        DATABASE_ONLY, // config.dat or device.dat, and nothing else
    } eRole;
    uint32_t uiVrID;    // CFG_SAVE_NO_VS: it is the board's
    const char *szPath; // in the context: where the DBMS component writes it
};
inline constexpr uint32_t CFG_SAVE_NO_VS = 0xFFFFFFFF;

// What the DBMS component is asked to write, in the order of the request.
std::vector<SavedFile> FilesToWrite(const CFG_SAVE_CONTEXT &stSave);

// The save's config.dat replaces the one that the next start loads.
bool ReplacesDatabaseFile(const CFG_SAVE_CONTEXT &stSave);
// The next start finds a database of this save: that config.dat, or a startup file that is one.
bool LeavesStartupDatabase(const CFG_SAVE_CONTEXT &stSave);
