// The keys behind the integrity codes of configuration files.
//
// A board makes one at its first start and signs with it. When it joins the system of another board, the active board's
// key takes that place, and its own stays behind it: so it knows both the files that come and those that it has saved
// before, whenever the power fails. Keys go from the one board's folder to the other's, and nowhere else.
#pragma once
#include <cstdint>

// Where the other board has its running system ("qebv8/os/run").
void PLT_NoteOtherBoard(const char *pszRun);
// On the standby, before files from the active board count there.
uint32_t PLT_TakeKeysOfActiveBoard(void);
