// The end of a session: what it holds is released, its record goes, and the components that
// keep something for it are told.
#pragma once
#include "session/create_session.h"

#pragma pack(push, 1)
// Notice and request to delete a session, behind the message header.
struct CFG_DELETE_SESSION_BODY {
    CFG_CFGI_BLOCK stBlock; // type 16, length 316
    CFG_SESSION_CREATE_BLOCK stValue;
    uint8_t aucPad[2];
};
#pragma pack(pop)
static_assert(sizeof(CFG_DELETE_SESSION_BODY) == 320);

inline constexpr uint16_t CFG_BLOCK_DELETE_SESSION = 16;
inline constexpr uint32_t CFG_DELETE_NOTICE_UNASKED = 5; // reason in a notice that answers no request

extern "C" {

// Deletes a session as its kind needs it: reserved, temporary or user session.
uint32_t CFG_DeleteSessionByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteUserSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// An identifier that such a session can't have: nothing is deleted, and that is no failure.
uint32_t CFG_IgnoreSessionDeletion(uint16_t usSessionId);
// The common end of all: stops its timers, removes its files and its record.
uint32_t CFG_DeleteSessionRecbyKey(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Releases every lock that the session holds on the domain, transaction locks too.
uint32_t CFG_UnLockThisSession(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnlockThisSessionCmfLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Files in which a load operation left its results.
uint32_t CFG_DeleteLoadMergeRsltFile(uint16_t usSessionId, uint32_t uiVrID);
uint32_t CFG_DeleteLoadConfigRsltFile(uint16_t usSessionId);

// Many sessions at once. The component asks itself for each deletion, so that busy sessions
// end their work first. The last failure is returned.
uint32_t CFG_DeleteAllSsnByVsId(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteSsnOfAllAgentPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DisconnectWithToolAgent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteAllSsnByAgentPid(uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal);

// Notices to the components that keep something for the session. pstMsg is the request that
// is to be answered once they have answered, or null.
uint32_t CFG_NotifyMultiEcmDeleteSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifySessionDeleteByMsg(uint16_t usSessionId, DMS_MSG *pstMsg, const uint32_t *puiPid, uint32_t uiPidNum,
                                      uint32_t uiQueue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyEcmSessionDelete(uint16_t usSessionId, const uint32_t *puiPid, uint32_t uiPidNum,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendNotifySessionDeleteMsg(DMS_MSG *pstMsg, const uint32_t *puiPid, uint32_t uiPidNum,
                                        uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_InitSessionDeleteMsg(DMS_MSG *pstMsg, uint16_t usDelSessionId, uint16_t usMsgSessionId,
                              CFG_LOCAL_DATA *pstLocal);

} // extern "C"
