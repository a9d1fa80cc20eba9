// Actions that run for long: they are checked and started here and answered when the work,
// which others do, has ended.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ACTION_INIT_SCRIPT = 0x08156190;
inline constexpr uint32_t CFG_ACTION_INIT_ALL = 0x08156098;

extern "C" {

CFG_ACTION_FN CFG_ActionClearPartConfig; // clears the configuration of interfaces
CFG_ACTION_FN CFG_ActionQebConfigInit;   // initialises the configuration of a session's domain
CFG_ACTION_FN CFG_ActionConfigInitAll;   // initialises all configuration

} // extern "C"
