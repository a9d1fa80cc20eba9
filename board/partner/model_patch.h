// Patches of the data model. A patch is a whole master database, which `cfgdb model` has made, beside
// the one that the board starts from: "master.NAME". The object "modelpatch NAME" puts it in force with
// its commit. Each holds all earlier ones, so the last name counts; without any the board's own model does.
// It converts no stored records, and is void after an upgrade.
#pragma once
#include <string>

#include "board/language/command_text.h"

namespace board
{

inline constexpr char PATCH_CLASS[] = "modelpatch";

// Empty when there is none, as in every product without that class.
std::string PatchOf(const Configuration &configuration);
// Gives the session the master atoms that lead to the model which its candidate asks for.
uint32_t NotePatch(uint16_t session);
// The same before its commit, if it has to do with patches: since the script ran, edits may have been
// taken back, and others may have patched the model.
uint32_t RenewPatch(uint16_t session);

} // namespace board
