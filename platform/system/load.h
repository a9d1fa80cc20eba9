// How much memory this process has, in KB: measured at most every 100 ms, and never fixed as the figures of
// the board's load are (platform/system/task.h).
#pragma once
#include <cstdint>

extern "C" uint32_t PLT_GetOwnMemUse(void);
