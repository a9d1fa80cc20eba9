// Making session records, counting sessions against their limits, and opening and closing a
// session's transaction.
#pragma once
#include "session/create_session.h"
#include "session/session.h"

extern "C" {

// Allocate an identifier and store a record made from the create block. uiType is the whole
// type word. A record that can't be completed is not stored.
uint32_t CFG_CreateSessionIns(uint32_t uiAgentPid, uint32_t uiType, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                              CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId);
uint32_t CFG_SetSessionInfo(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate, uint16_t usSessionId,
                            uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitSessionPrivateEnv(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

// A session for an agent: a user session within the limits, or a temporary one for the
// scripting agent (*puiIsTemp 1).
uint32_t CFG_CreateUserSession(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate, CFG_LOCAL_DATA *pstLocal,
                               uint16_t *pusSessionId);
uint32_t CFG_CreateSessionByCompPID(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                                    CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId, uint32_t *puiIsTemp);

// Limits. One place is always kept free for the console. Refused with CFG_INFO_TOO_MANY_SESSIONS.
inline constexpr uint32_t CFG_INFO_TOO_MANY_SESSIONS = 0x00801F0C;
uint32_t CFG_UserSessionCheck(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelKind, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeUserSessionWhenSsnOver(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelKind,
                                         CFG_LOCAL_DATA *pstLocal);

// Counters. A session counts up and down by the same rule, also when the standby rebuilds it.
uint32_t CFG_ClearAllUserSsnCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReCountAllSsn(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsSessionCountAdd(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsSessionCountAddBySessionTbl(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SessionCountDecrease(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCountedConsoleSession(const CFG_SESSION_CB *pstSession); // counts in ConNum

// What the parameter blocks of a create request say about the user. Stops at the first block
// that does not fit into the message.
uint32_t CFG_UpdateUserInfoOfSession(uint16_t usSessionId, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void CFG_UpdateUserInfoSubItem(uint16_t usBlockType, CFG_SESSION_CB *pstSession, const CFG_CFGI_BLOCK *pstBlock);
// How the session waits for locks. Times that make no sense are reported and kept.
uint32_t CFG_SetSessionWaitPara(CFG_SESSION_CB *pstSession, const CFG_CFGI_BLOCK *pstBlock);
uint32_t CFG_GetSpecPafVal(CFG_LOCAL_DATA *pstLocal, uint32_t uiItem, uint32_t *puiValue);
inline constexpr uint32_t CFG_SPEC_MAX_VS_NUM = 0x08148002;

// The agent's request identifier, by which a create request that is sent twice is recognised.
inline constexpr uint32_t CFG_AGENT_TRANS_NONE = 65535;
uint32_t CFG_GetTransIdFromMsg(const DMS_MSG *pstMsg);
uint32_t CFG_IsSessionExistedWithTransId(const CFG_SESSION_CREATE_BLOCK *pstCreate, uint16_t usAgentType,
                                         uint8_t *pucExists, uint16_t *pusSessionId, uint16_t *pusState,
                                         CFG_LOCAL_DATA *pstLocal, uint32_t uiAgentTransNo);

// The session in which the command line runs the script of a running initialisation.
bool CFG_IsConfigInitAllSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// The session's transaction. Creating one gives the session a candidate where its kind needs it.
uint32_t CFG_CreateTransaction(uint16_t usSessionId, uint16_t usEffectMode, uint8_t ucTransMark,
                               CFG_LOCAL_DATA *pstLocal, uint16_t *pusTransId);
uint32_t CFG_UpdateTransInfo2Depository(uint16_t usSessionId, uint16_t usTransId, uint16_t usEffectMode,
                                        uint8_t ucTransMark, uint8_t ucTransType, uint32_t uiConfigID,
                                        uint32_t uiTransWord, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteTransaction(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// One session less in a count; it never goes below 0.
inline void LowerSessionCount(uint16_t &usCount)
{
    if (usCount)
        --usCount;
}
