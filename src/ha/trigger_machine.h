// Rows of the state machines of smoothing and of verification: the first row that matches runs its
// action, the state changes, and the trigger may raise the next event.
#pragma once
#include "cfg.h"

template <class Fn> struct CFG_FSM_TRIGGER_ROW {
    uint32_t uiState;
    uint32_t uiEvent;
    Fn *pfn; // null: none
    uint32_t uiNewState;
    Fn *pfnTrigger; // null: none
};
