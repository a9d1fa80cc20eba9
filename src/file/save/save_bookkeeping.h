// What a save leaves behind for others: check sums, identifiers, verification codes, and the
// memory of a save that a commit has interrupted.
#pragma once
#include "cfg.h"
#include "file/save/save.h"

struct CFG_CFGFILE_REC;

// Mirrored to the standby as it stands.
struct CFG_SAVE_RESTORE_STATE {
    uint32_t uiPending; // an interrupted save must still be made
    uint32_t uiTicks;   // set to 1 by the interruption; long-time ticks until the next try; 0 idle
};
static_assert(sizeof(CFG_SAVE_RESTORE_STATE) == 8);

enum CFG_SAVE_RESTORE_REASON : uint32_t {
    CFG_SAVE_RESTORE_INTERRUPTED = 0,
    CFG_SAVE_RESTORE_STARTED = 1,
    CFG_SAVE_RESTORE_DONE = 2,
    CFG_SAVE_RESTORE_STOP_SET_STARTUP = 3,
    CFG_SAVE_RESTORE_STOP_RESET_STARTUP = 4,
    CFG_SAVE_RESTORE_NOT_STARTED = 5,
    CFG_SAVE_RESTORE_FAILED = 6,
    CFG_SAVE_RESTORE_POSTPONED = 7,
};

// Where an application runs: a record of table 43, class 0x0D30002B.
struct CFG_LOC_INSTANCE_REC {
    uint32_t uiLocId;
    uint32_t uiLocType;
    uint32_t uiOsInstance;
    uint32_t auiSpare[3];
    uint32_t uiLrId;
};

// The trace of an interrupted save.
struct CFG_SAVE_RESTORE_TRACE {
    uint32_t uiVrId;
    uint32_t uiVsysId;
    char szVsysName[32];
    uint32_t uiSaveType;
    uint32_t uiReason; // CFG_SAVE_RESTORE_REASON
    uint32_t uiRet;
};

inline constexpr char NEW_SAVE_LINE[] = "isNewConfigSave:true\r\n"; // of the configuration information file

extern "C" {

// Notes in the configuration information file that a save was made. pstSave may be null.
void CFG_UpdateIniFileState(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiSaveType, CFG_LOCAL_DATA *pstLocal);
void CFG_WriteConfigInfoFileForSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// The check sums of the startup file: in the profile, and in the log.
void CFG_UpdateStartupFileCrcForSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
bool CFG_NeedUpdateStartFileCrc(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
void CFG_LogStartupCrc(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

void CFG_SetVsLoginRiskTipsFlgBySavContext(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiVrID, uint16_t usSessionId,
                                           CFG_LOCAL_DATA *pstLocal);

// Settles an interrupted save: with the result of the next one, or because the startup file was chosen anew.
void CFG_SaveFinalSaveInterruptedProc(uint32_t uiSaveStartup, uint32_t uiRet, CFG_SAVE_RESTORE_TRACE *pstTrace,
                                      CFG_LOCAL_DATA *pstLocal);
void CFG_SetDefaultStartupSaveRestoreProc(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_BackupSaveRestoreAdd(CFG_LOCAL_DATA *pstLocal); // tells the standby

// What follows from a save that was forced to recover the database's backup.
uint32_t CFG_DBRecoveryAutoSaveResultProc(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiDbmsReason,
                                          CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_UpdateRdbVeriCode(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_SetCfgStartupTblConfigId(CFG_CFGFILE_REC *pstRec, uint32_t uiConfigId, uint32_t uiUserConfigId,
                                  uint32_t uiLrID, uint32_t uiVrID);

// uiLrID 0: of any logical system.
uint32_t CFG_GetLocInstanceRecByLocId(uint32_t uiRdbId, uint32_t uiDepDbId, uint32_t uiLocId, uint32_t uiLrID,
                                      void *pvRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The DBMS component cannot save this board's database (CFG_IsNeedReportDbmsError says why).
uint32_t ReportDbmsErrorOfSave(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
