// Who changes the boards' places while somebody leads both through work that needs them where they are,
// as an upgrade does.
#pragma once
#include <cstdint>

extern "C" {

// While held, PLT_HaSwitch does nothing. A board that dies is replaced all the same.
void PLT_HaHold(bool bHold);
// Whether the other board has answered nothing for 8 minutes, while it was the standby or this one held.
bool PLT_HaHangs(void);
// The other board becomes the active one, held or not. False: this one is not the active one, or that one
// has not started.
bool PLT_HaHandOver(void);
// This board's component is made anew, as the active one. Nobody else may be it.
void PLT_HaComeBack(void);
// Which other process has this identifier, by a number that no later one gets; 0: none.
uint32_t PLT_ProcessOf(uint32_t uiId);
int32_t PLT_PidOf(uint32_t uiId); // the same by its number on this machine

} // extern "C"
