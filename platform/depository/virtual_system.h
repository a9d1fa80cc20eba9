// The common block of each virtual system: mode, state, candidate databases opened ahead,
// configuration identifiers, and who changed the configuration last.
//
// A domain is a pair of logical and virtual system. A block stays at its address until it
// is deleted; callers on the framework's thread read and write it in place. Functions on a
// domain without a block return PLT_ERR_NO_VS, those that answer with a value return 0.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/system.h"

// What is wrong with the change records of a database file.
inline constexpr uint32_t DEP_NO_CHANGE_RECORDS = 0x00801FF0, DEP_CHANGE_RECORDS_DAMAGED = 0x00801FF1;

extern "C" {

#pragma pack(push, 4)
// A candidate database that waits for the next session of the virtual system.
struct DEP_VS_CDB {
    uint32_t uiInUse; // the virtual system runs: the slot is filled again after each use
    uint8_t ucValid;
    uint8_t ucBusy;   // lent to usSsnId
    uint16_t usSsnId; // 0xFFFF none
    uint32_t uiCdbId; // 0xFFFFFFFF none
};
#pragma pack(pop)

struct CFG_VS_COMM_CB {
    uint32_t uiVsMode;    // 0 shares the logical system's configuration, 1 has its own
    uint32_t uiVsState;   // 0 new or deleted, 1 running, 2 stopped, 3 restoring, 4 going down for a reset
    char acVsName[32];    // callers read from here on as "the data after mode and state"
    DEP_VS_CDB astCdb[2]; // the second only for virtual system 0
    CMF_TIME_STAMP stCreate, stStart, stStop;
    CMF_TIME_STAMP stBackup; // when ullRunningMs came from the master
    uint64_t ullRunningMs;
    uint32_t uiLsId, uiVsId;
    uint32_t uiResetState; // 1 none, 4 a reset runs
    uint32_t uiResetMode;  // 0 none, 1 replace, 2 rollback
    uint32_t uiRestoreCounter, uiRollbackCounter;
    uint32_t uiConfigID;       // all changes
    uint32_t uiUserConfigID;   // the last change made by a user
    uint32_t uiLastLsConfigID; // the logical system's identifier at the last change
    uint32_t uiLastLsUserConfigID;
    uint32_t uiLastSaveConfigID;
    uint32_t uiSyncDiffStartConfigID, uiSyncDiffEndConfigID; // 0: not recording
    uint32_t uiUserCfgChanged;                               // a user changed something
    uint32_t isUnsaved, unsavedDayCount;
    uint32_t uiNeedAging, uiAgingPoint;
    uint32_t uiDoingSave, uiSupportTmplt;
    uint8_t ucLoginRiskSavTips;
    CMF_DATETIME stUserChgTime;
    uint32_t uiUserChgTerminal;
};
static_assert(offsetof(CFG_VS_COMM_CB, uiVsState) == 4 && offsetof(CFG_VS_COMM_CB, acVsName) == 8);

struct DEP_VS_LIST {
    uint32_t uiCount;
    uint32_t *puiVsId;
};
struct DEP_RDB_INFO {
    uint32_t uiDbId;
    char acName[64];
};
struct DEP_VSYS_SAVE_INFO {
    uint32_t uiVsysId;
    char acName[32];
};

// --- The block --------------------------------------------------------------------------

// The domain's block; a new one is zeroed, without candidate databases and in no reset.
// An existing one comes back unchanged. Null when memory is short.
CFG_VS_COMM_CB *DEP_VsCommCBInsert(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_VS_COMM_CB *DEP_VsCommCBGet(uint32_t uiLsId, uint32_t uiVsId); // null when there is none
uint32_t DEP_VsCommCBDelete(uint32_t uiLsId, uint32_t uiVsId);     // also succeeds without one

// --- Mode, state, counters ----------------------------------------------------------------

uint32_t DEP_VsModeGet(uint32_t uiLsId, uint32_t uiVsId);    // 0xFFFFFFFF without a block
const char *DEP_VsNameGet(uint32_t uiLsId, uint32_t uiVsId); // null when there is none
uint32_t DEP_VsStateGet(uint32_t uiLsId, uint32_t uiVsId);
// State 4 also marks that a reset runs (reset state 4).
uint32_t DEP_VsStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState);
uint32_t DEP_VsResetStateGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsResetStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState);
uint32_t DEP_VsResetModeGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsResetModeSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiMode);
// Milliseconds that the virtual system has run: from its start to its stop or to now. On a
// standby, what the master reported plus the time since.
uint64_t DEP_VsRunningTimeGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsRestoreCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter);
uint32_t DEP_VsRollbackCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter);
uint32_t DEP_VsRollbackCounterAdd(uint32_t uiLsId, uint32_t uiVsId);
// The virtual systems of a mode, ascending, over all logical systems. The caller frees the
// array; none is count 0 and null.
uint32_t DEP_VslistGetByVsMode(uint32_t uiVsMode, DEP_VS_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
// Configuration templates are replayed after an edit. No, unless the setting `template` says so.
bool DEP_IsVsSupportTmplt(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLoginRiskSavTipsFlgGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLoginRiskSavTipsFlgSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);

// Whether a save of the domain runs. Who saves sets 1 before and 0 after, also when the
// save fails: commits wait for it. A failed read leaves the caller's value as it was.
uint32_t DEP_GetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlag);
uint32_t DEP_SetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);

uint32_t DEP_VSYS_GetMaxID(void);
void DEP_VSYS_SetMaxID(uint32_t uiMaxId);
// The vsys whose configuration is being saved; identifier 0 and an empty name when none.
const DEP_VSYS_SAVE_INFO *DEP_VSYS_GetSaveInfo(void);

// --- Databases ----------------------------------------------------------------------------

// Lends a candidate database that was opened ahead, so that the session need not open one.
// 0xFFFFFFFF when none is free; the caller then begins its own.
uint32_t DEP_VsCDBBorrow(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId);
bool DEP_VsCDBIsValid(uint32_t uiLsId, uint32_t uiVsId);
// The database layer tells here that a candidate ended, by commit or by rollback. If it was
// a lent one, its slot gets a fresh candidate while the virtual system runs.
void PLT_CdbEnded(uint32_t uiCdbId);
// Identifier and name of the domain's running database.
uint32_t DEP_GetRDBInfo(uint32_t uiLsId, uint32_t uiVsId, DEP_RDB_INFO *pstInfo);

// --- Configuration identifiers ------------------------------------------------------------
//
// Counters that only grow, so that two equal ones mean "nothing changed in between". The
// functions ending in 2AllVs write every block of the logical system.

uint32_t DEP_VsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
// A change was committed; uiLsConfigID is the logical system's new identifier. With uiInner
// 0 a user made it: the user's identifiers follow, which makes the two counters equal.
uint32_t DEP_VsConfigIDInc(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLsConfigID, uint32_t uiInner);
uint32_t DEP_VsConfigIDInc2AllVs(uint32_t uiLsId, uint32_t uiLsConfigID, uint32_t uiInner);
uint32_t DEP_VsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsUserConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
// The identifier that counts for the virtual system: its own in mode 1, else that of 0.
uint32_t DEP_VsUserConfigIDGetByVsMode(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsLastLsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
uint32_t DEP_VsLastLsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_LsUserConfigIDGetLast(uint32_t uiLsId); // that of virtual system 0
uint32_t DEP_GetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_SetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
// The span of changes since a synchronisation began: from Init on, each change moves the
// end; Reset stops it.
uint32_t DEP_GetVsSyncDiffConfigID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiStart, uint32_t *puiEnd);
uint32_t DEP_VsSyncDiffConfigIDInit2AllVs(uint32_t uiLsId);
void DEP_ResetVsSyncDiffConfigID(uint32_t uiLsId);
// Verification code of the startup file that belongs to the running database; 0 none.
uint32_t DEP_VsConfigCRCCodeGet(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiCrc);

// --- Who changed the configuration last -----------------------------------------------------
//
// Local time and terminal (the acting agent's type) of the last user's change. They stand in
// the block and in the running database's description, so they travel with each saved
// database file.

uint32_t DEP_SetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, const CFG_SESSION_CB *pstSession);
uint32_t DEP_GetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, CMF_DATETIME *pstTime,
                                             uint32_t *puiTerminal);
// The 7 bytes of the time that counts for the session's virtual system.
uint32_t DEP_GetConfigChgTimeBySession(uint16_t usSessionId, uint8_t *pucTime);
// Takes the master's values on the standby.
uint32_t DEP_RestoreUserConfigRecordFromBak(uint32_t uiLsId, uint32_t uiVsId, const CMF_DATETIME *pstTime,
                                            uint32_t uiTerminal);
// Takes the records of a database file. Those of virtual systems that have no block yet are
// kept until it is inserted.
uint32_t DEP_RestoreFlowIDRecordWithDat(const char *pszDatFile, uint32_t uiLsId);
// Takes the record of the running database; without one: now, by an unknown terminal (10).
uint32_t DEP_RestoreFlowIDRecordWithoutDat(uint32_t uiLsId, uint32_t uiVsId);
// Whether a database file holds such records: 0 yes, DEP_NO_CHANGE_RECORDS, DEP_CHANGE_RECORDS_DAMAGED,
// or why the file cannot be read.
uint32_t DEP_ChkConfigDatFileFlowIDRecord(const char *pszDatFile);

} // extern "C"
