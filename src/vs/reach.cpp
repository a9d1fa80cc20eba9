/*
 * Maps a virtual system to the one whose data serves it, and checks sessions against that. Both
 * checks ask IsConfined first: a session without a known domain, or one served by 0, passes, while
 * others must match their own number.
 */
#include "vs/reach.h"

#include <string>

#include "session/session.h"
#include "vs/description.h"

uint32_t ServingVs(uint32_t uiLrID, uint32_t uiVrID)
{
    return DEP_VsModeGet(uiLrID, uiVrID) == CFG_VS_MODE_ATTACHED ? 0 : uiVrID;
}

bool IsOfUser(const CFG_SESSION_CB &stSession)
{
    return CFG_IsUserSession(&stSession) || stSession.uiAgentCompType == CFG_COMP_TYPE_OPS;
}

namespace
{

// The virtual system to which the session is confined.
bool IsConfined(uint16_t usSessionId, uint32_t &uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0;
    return DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK &&
           ServingVs(uiLrID, uiVrID) != 0;
}

} // namespace

bool MayReachVs(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiOwnVrID = 0;
    return !IsConfined(usSessionId, uiOwnVrID, pstLocal) || uiVrID == uiOwnVrID;
}

bool MayReachSection(uint16_t usSessionId, const char *szSection, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiOwnVrID = 0;
    // The whole name is compared: a session confined to 3 matches "VS_3", but not "VS_30".
    return !IsConfined(usSessionId, uiOwnVrID, pstLocal) || "VS_" + std::to_string(uiOwnVrID) == szSection;
}
