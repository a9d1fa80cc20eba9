/*
 * Tells sessions that the system keeps or opens for itself from those of users. The checks on a
 * session record test bits of its type word, and the checks by number first fetch that word from
 * the depository. A failed lookup counts as no in the checks, while the setter passes the error
 * on.
 */
#include "platform/helpers/session_kind.h"

#include <algorithm>
#include <string_view>

#include "platform/depository/depository.h"
#include "platform/result.h"

namespace
{

// In a session's type word; the low byte says what the session does.
constexpr uint32_t RESERVED = 0x80000000, TEMPORARY = 0x40000000;
constexpr uint8_t INNER_CONFIGURATION = 2;

// In its transaction type.
constexpr uint8_t BY_INNER_CONFIGURATION = 0x01, BY_PROTOCOL = 0x04;

// What the component calls the users of its reserved and temporary sessions.
constexpr std::string_view SYSTEM_USERS[] = {"_SYSTEM_", "itz-fiuo-#!*#!*@@", "sys-temp-#!*#!*@@"};

bool HasType(const CFG_SESSION_CB *session, uint32_t bits)
{
    return session && session->uiType & bits;
}

} // namespace

bool CFG_IsSysResvSession(const CFG_SESSION_CB *pstSession)
{
    return HasType(pstSession, RESERVED);
}

bool CFG_IsSysTempSession(const CFG_SESSION_CB *pstSession)
{
    return HasType(pstSession, TEMPORARY);
}

bool CFG_IsSysSession(const CFG_SESSION_CB *pstSession)
{
    return HasType(pstSession, RESERVED | TEMPORARY);
}

bool CFG_IsUserSession(const CFG_SESSION_CB *pstSession)
{
    // Null has to be tested here: CFG_IsSysSession answers no for it, and the negation alone would
    // make it a user's session.
    return pstSession && !CFG_IsSysSession(pstSession);
}

bool CFG_IsSysSessionByID(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    uint32_t type = 0;
    return DEP_SessionGetSsnTypeBySessId(usSessionId, &type) == PLT_OK && type & (RESERVED | TEMPORARY);
}

bool CFG_IsInnerConfigSessionTypeByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t type = 0, byProtocol = 0;
    if (DEP_SessionGetSsnTypeBySessId(usSessionId, &type) != PLT_OK)
        return false;
    DEP_SessionTestTransFlagBySessId(usSessionId, BY_INNER_CONFIGURATION | BY_PROTOCOL, &byProtocol, pstLocal);
    // Only the low byte is compared, so 0x40000002 counts as inner configuration too; the protocol
    // flag counts even when the type says something else.
    return static_cast<uint8_t>(type) == INNER_CONFIGURATION || byProtocol;
}

uint32_t CFG_SetUsrCfgChgFlag(uint16_t usSessionId, uint32_t uiFlag, CFG_LOCAL_DATA *)
{
    CFG_SESSION_CB *session = nullptr;
    if (uint32_t ret = DEP_GetSession(usSessionId, &session))
        return ret;
    session->uiUsrCfgChg = uiFlag;
    return PLT_OK;
}

bool CFG_IsSysUserName(const char *szUser)
{
    return szUser && std::ranges::find(SYSTEM_USERS, szUser) != std::end(SYSTEM_USERS);
}
