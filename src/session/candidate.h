// A session's candidate configuration: the database that holds it, what happens to it when
// somebody else commits first, and the marks that decide what its commit does.
#pragma once
#include "cfg.h"

struct CFG_ROLLBACK_HANDLE;

inline constexpr uint32_t CFG_ERR_MEMORY_HIGH = 0x00801F2E; // no more is written into a candidate

extern "C" {

// Gives the session a fresh candidate database on today's running configuration, or takes one
// back that is still unused. Edits are given up with DropCandidate.
uint32_t CFG_CreateCDB2Session(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteCDBFromSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// The depository's own database, made at construction and dropped with all sessions.
uint32_t CFG_CreateDepositoryDB(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateTmpTblForDepDB(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteDepositoryDB(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteConfigPoint(CFG_LOCAL_DATA *pstLocal);

// *pucConflict 1: the running configuration has moved on since this candidate was begun.
uint32_t CFG_CheckConfigConflict(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict);
uint32_t CFG_CheckConfigConflictCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint8_t *pucConflict);
uint32_t CFG_UpdateOtherSessionConfilictFlag(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Replays the session's edits on a fresh candidate. After a failure the session must discard
// before it may edit or commit again.
uint32_t CFG_ReleaseConfigConflict(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReleaseObjId(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

// Decides whether the session's commit takes a checkpoint. Changes of develop classes alone
// never do.
uint32_t CFG_SetSessionSaveCheckPoint(uint16_t usSessionId, uint32_t uiForce, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsAllDevelopClassChanged(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsAllDevelopClassAtomRec(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_PrepareSessionRollback(CFG_ROLLBACK_HANDLE *pstHandle, uint32_t uiMark, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCLiRollBackSession(uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Notes in a temporary session for whom it works.
uint32_t CFG_RecordOrgSessionInfo(uint16_t usTempSessionId, uint16_t usOrgSessionId, CFG_LOCAL_DATA *pstLocal);

// What a session's work on virtual systems leaves behind, by the way its commit went.
uint32_t CFG_ClearOperVRListAndIndexOnSuccess(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearOperVRListAndIndexForCreate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearOperVRListAndIndexOnFail(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Gives up all that the session has edited and not committed: the candidate database with the
// numbers that it took, objects and atoms, the result table, the virtual systems that it made, and
// the wish to commit at once. An answer that tells of any of these is built before. Every step is
// taken whatever fails; the first failure is reported and given back.
uint32_t DropCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The same, and then a fresh candidate: for sessions that hold one between their edits.
uint32_t RenewCandidate(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// After a commit the candidate database is gone; this forgets the edits that had made it.
uint32_t ForgetCommittedEdits(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// For whom a temporary session works, as noted above; any other works for itself.
uint16_t ActingSession(uint16_t usSessionId);
// By its mode, or because its last edit wants it so. Such edits do not outlive their request.
bool CommitsAtOnce(const CFG_SESSION_CB &stSession);
