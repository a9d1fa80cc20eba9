// Whose session it is: a user's, or one that the system keeps or opens for itself.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// These take the record that DEP_GetSessionCB gave; null is answered with no.
bool CFG_IsSysResvSession(const CFG_SESSION_CB *pstSession); // the system's own, there all the time
bool CFG_IsSysTempSession(const CFG_SESSION_CB *pstSession); // opened by the system for one task
bool CFG_IsSysSession(const CFG_SESSION_CB *pstSession);     // one of the two
bool CFG_IsUserSession(const CFG_SESSION_CB *pstSession);    // neither

// These look the session up; none is answered with no.
bool CFG_IsSysSessionByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// It configures what no user asked for: inner configuration, or what a protocol has learned.
bool CFG_IsInnerConfigSessionTypeByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Notes in the session that its changes are a user's configuration. PLT_ERR_NO_SESSION: no such session.
uint32_t CFG_SetUsrCfgChgFlag(uint16_t usSessionId, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);

// A name that stands for the system itself: it is shown as "_SYSTEM_".
bool CFG_IsSysUserName(const char *szUser);

} // extern "C"
