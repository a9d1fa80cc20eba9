// Timers, whose expiry arrives as a message like any other.
//
// Body of the message (interface 3, sub-interface 0, 48 bytes, host order): u8 kind 0 at 0,
// u32 count 1 at 4, and from 16 on u32 name, u64 message parameter, u64 parameter pointer.
// Time is PLT_NowMs; with the manual clock of tests only PLT_Advance moves it.
#pragma once
#include <cstdint>

extern "C" {

// Starts a timer for the component that the handle belongs to. Mode 0 fires once, 1 again and
// again. 0 ms count as 1. A timer that is slower to be handled than to fire has at most one
// expiry waiting. The new handle is never used again; after a failure *pullTimer is unchanged.
uint32_t QEB_ReltmrMsgStart(uint64_t *pullTimer, uint32_t uiCompHandle, uint32_t uiMs, uint32_t uiName,
                            uint64_t ullMsgPara, void *pvPara, uint32_t uiMode);

// Stops it; one that has fired or never was is no failure. An expiry that waits already
// still arrives: the name tells its receiver that it is of no use any more.
uint32_t QEB_ReltmrStop(uint64_t ullTimer);

} // extern "C"
