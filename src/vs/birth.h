// When a virtual system with files of its own was made. The time tells the virtual system from earlier ones that had
// its number and its name, and whose files may still be there.
#pragma once
#include "cfg.h"

uint64_t BirthOfVs(uint32_t uiVrID); // as PLT_WallMs; 0: not known
uint32_t SetBirthOfVs(uint32_t uiVrID, uint64_t ullBirth);
// Whether both times are known and differ: then what is kept under this number was another virtual system's.
bool IsOtherBirth(uint32_t uiVrID, uint64_t ullBirth);
