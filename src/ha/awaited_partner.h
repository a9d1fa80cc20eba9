// Who keeps a start or a take-over waiting. The component asks its partners one after another, and goes on with each
// answer: one who hangs, or has lost the question, is named to people, and asked again.
#pragma once
#include "cfg.h"

// As people know him; null while nobody is late.
const char *LatePartner(const CFG_LOCAL_DATA *pstLocal);

// On each long tick.
void WatchAwaitedPartner(CFG_LOCAL_DATA *pstLocal);
// He has begun anew, and knows of no question.
void AskNewPartner(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
