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

// Null when the state does not know the event.
template <class Fn, size_t N>
const CFG_FSM_TRIGGER_ROW<Fn> *FindTransition(const CFG_FSM_TRIGGER_ROW<Fn> (&astFsm)[N], uint32_t uiState,
                                              uint32_t uiEvent)
{
    for (const auto &stRow : astFsm)
        if (stRow.uiState == uiState && stRow.uiEvent == uiEvent)
            return &stRow;
    return nullptr;
}
