// Keeps the saves of a domain out: as if one ran, until it is taken back, whatever saves end meanwhile.
#pragma once
#include <cstdint>

extern "C" uint32_t PLT_HoldSaves(uint32_t uiLsId, uint32_t uiVsId, bool bHold);
