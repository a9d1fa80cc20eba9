// Whether a session may give an order. Actions come in two ways: agents' by the ECM, which carries out some of them
// itself, and others over the application interface. Both ask here.
#pragma once
#include "cfg.h"

// uiVrID: the virtual system that the action is to work on.
bool MayOrder(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
