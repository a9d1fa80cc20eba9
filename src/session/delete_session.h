// An agent asks to delete a session: its own, another one, or all of a channel. A busy session
// is deleted when its work has ended; another agent's session after that agent has agreed.
#pragma once
#include "session/create_session.h"

inline constexpr uint16_t CFG_DELETE_BY_CHANNEL = 65535; // in the place of the session

// Why a session is deleted; in the place of the session type.
inline constexpr uint32_t CFG_DELETE_REASON_PLAIN = 0;
inline constexpr uint32_t CFG_DELETE_REASON_VS_RELOAD = 2; // counts only from the component itself
inline constexpr uint32_t CFG_DELETE_REASON_SWITCHOVER = 3;
inline constexpr uint32_t CFG_DELETE_REASON_AGENT_GONE = 4;

extern "C" {

// The session state machine's handlers.
CFG_MSG_FN CFG_DeleteSessionOrgReqOnNormal;
CFG_MSG_FN CFG_DeleteSessionOrgReqOnFailOver;
CFG_MSG_FN CFG_DeleteSessionTerRspOnNormal;
CFG_MSG_FN CFG_DeleteSessionTerRspOnFailOver;
CFG_MSG_FN CFG_DeleteSessionTerRspOnDeleting;

// Ends a deletion: all have answered, or waited long enough. Answers the request and removes
// its context; sets *puiHandled (which may be null) when it has.
CFG_WAIT_TIMEOUT_FN CFG_DelSessionMsgTimeoutProc;
// A deletion has waited for too long for the end of the session's work.
CFG_WAIT_TIMEOUT_FN CFG_ParkedDelSsnTimeoutProc;

// The answer; none when the component asked itself.
uint32_t CFG_CreateDeleteSessionRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);
bool CFG_IsDelSsnMsgInQueue(uint16_t usSessionId, uint16_t usQueueID, CFG_LOCAL_DATA *pstLocal);

// The ways of a deletion, by whose session it is and what it is doing.
uint32_t CFG_DelSelfSession(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                            DMS_MSG **ppstRsp);
uint32_t CFG_DelOtherSession(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp);
uint32_t CFG_DelSsnOnReloadVs(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp);
uint32_t CFG_DelSsnOnReady(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
CFG_MSG_FN CFG_DelSsnOnBusy;
uint32_t CFG_DelSsnOnTestrun(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DelOtherSsnOnTestrun(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DeleteThisSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DeleteOtherSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Ends what the session still has in work, tells the peers, and holds the request meanwhile.
uint32_t CFG_DealwithCurrentTask(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// Cleans up after a query that nobody waits for any more.
uint32_t CFG_DealwithCurrentTaskOnQuery(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendDelSsnReq2Agent(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the session's trial runs or is being taken back: that may fail, and then the trial goes on, and needs its owner.
bool OwnsTrial(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Whether this parked request ends a session or a transaction whose work is over. It needs no lock.
bool MayEndNow(const CFG_WAIT_MSG_BUF &stParked, CFG_LOCAL_DATA *pstLocal);
