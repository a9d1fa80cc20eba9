// Candidate databases: changes that a session collects before they become the running
// configuration.
//
// A candidate shows the running database of this moment under its own changes. Two that
// change the same record end with the later commit; who wants to refuse that compares first
// (PLT_StoreChanges gives the records as they were). When a candidate ends, by commit or by
// rollback, its selects end and no session names it any more.
#pragma once
#include "platform/database/types.h"

extern "C" {

// A new, empty one; PLT_DB_TOO_MANY beyond 64 on one database.
uint32_t CMF_TPC_BeginCDB(uint32_t uiRdbId, uint32_t *puiCdbId);
uint32_t CMF_TPC_GetActiveCDBNum(uint32_t uiRdbId, uint32_t *puiNum);

// Applies all changes, then ends the candidate. After a failure nothing is applied and the
// candidate is still there. A session without a candidate has nothing to commit: success.
uint32_t CMF_TPC_CommitCDB(uint16_t usSessionId, uint32_t uiDirect, uint32_t uiVsMode);
uint32_t CMF_TPC_CommitCDBEx(uint32_t uiRdbId, uint32_t uiCdbId);

// End it without applying anything. One that is gone already is success.
uint32_t CMF_TPC_RollbackCDB(uint16_t usSessionId);
uint32_t CMF_RollbackCDB(uint16_t usSessionId);
uint32_t CMF_TPC_RollbackCDBEx(uint32_t uiRdbId, uint32_t uiCdbId);
uint32_t CMF_TPC_RollbackByCDBId(uint32_t uiCdbId);
// The same, and the numbers that its objects took come back.
uint32_t CMF_RollbackSession(uint16_t usSessionId);

// Moves the candidate to another session, whose own one ends.
uint32_t CMF_TransferCDB(uint16_t usSrcSessionId, uint16_t usDstSessionId, uint32_t *puiCdbId);

// Undoes one atom: the record before the change comes back, or the created one goes.
uint32_t CMF_WriteCDBByAtom(uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiMasterDbId, const DEP_ATOM_CB *pstAtom,
                            CFG_LOCAL_DATA *pstLocal);
// The standby's way: applies the data of a received atom and gives a new block with the same
// data for the session's list of atoms. A create whose key is taken is PLT_ERR_EXISTS, a change
// of a record that is not there PLT_ERR_NOT_FOUND.
uint32_t CMF_WriteSlaveCDBByAtom(uint16_t usSessionId, uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiMasterDbId,
                                 const uint8_t *pucAtom, uint8_t **ppucWritten, CFG_LOCAL_DATA *pstLocal);
// Whether the candidate changes the atom's record at all. What was changed back is no change, and an object is another
// one when it is made anew, or by somebody else.
bool CMF_IsChangedInCDB(uint32_t uiCdbId, uint32_t uiDbId, const uint8_t *pucAtom);

} // extern "C"
