// What a user may order, query and configure. Those of a detached virtual system may do what is listed in right.cpp,
// and for that system only: whatever the component learns is refused to them until it stands there. The product's own
// classes are its applications' affair. The component's own sessions are no users.
#pragma once
#include "cfg.h"

// Actions come in two ways: agents' by the ECM, which carries out some of them itself, and others over the application
// interface. Queries do, too. uiVrID: the virtual system that the request names.
bool MayOrder(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool MayQuery(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Whether objects of the class are a user's to edit at all. Each belongs to a system besides, which the edit looks at.
bool MayConfigure(uint16_t usSessionId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
