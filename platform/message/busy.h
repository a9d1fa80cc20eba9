// Why the system is busy: an event, its information code, and a text for the person who waits.
#pragma once
#include <cstdint>

inline constexpr uint32_t PLT_BUSY_OTHER = 24, PLT_BUSY_NOT = 51;

extern "C" {

uint32_t CMF_GetInfoCodeByBusyEvent(uint32_t uiEvent, uint32_t *puiInfoCode); // no code: PLT_ERR_NOT_FOUND
const char *CMF_GetSysBusyDescByEvent(uint32_t uiEvent);                      // null: not busy, or unknown
// The busy event of who holds a lock: a lock event is a result code; 0 gives "not busy".
uint32_t CMF_GetSysLockRetByLockEvent(uint32_t uiLockEvent);

} // extern "C"
