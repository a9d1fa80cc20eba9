// Saves that the component starts by itself: automatic ones, those whose file is sent to
// servers or kept as a local backup, and those of startup files at risk.
#pragma once
#include "cfg.h"
#include "debug/name_table.h"
#include "file/domain.h"
#include "file/save/save.h"

// Why an automatic save did not run, or how it ended; names in g_astCfgAutoSaveEndDescrMap.
enum CFG_AUTOSAVE_END : uint32_t {
    CFG_AUTOSAVE_END_OK = 0,
    CFG_AUTOSAVE_END_LOCAL_FAILED = 1,
    CFG_AUTOSAVE_END_FORBID = 2,
    CFG_AUTOSAVE_END_CPU = 3,
    CFG_AUTOSAVE_END_SERVER_FAILED = 4,
    CFG_AUTOSAVE_END_TESTRUN = 5,
    CFG_AUTOSAVE_END_PREVIOUS = 6,
    CFG_AUTOSAVE_END_UNCHANGED = 7,
    CFG_AUTOSAVE_END_SMALL_INCREMENT = 8,
    CFG_AUTOSAVE_END_ISSU = 9,
    CFG_AUTOSAVE_END_NO_BACKUP = 10,
    CFG_AUTOSAVE_END_DCN = 11,
    CFG_AUTOSAVE_END_UNDEFINE = 12,
};

inline constexpr uint32_t CFG_AUTOSAVE_TRANS_NONE = 0xFFFF; // TransId of a block without a running save

struct CFG_RISK_SAVE_PARA {
    uint32_t uiVrID;  // 0xFFFFFFFF: every virtual system that is flagged
    uint32_t uiCount; // saves started so far
};

extern "C" {

extern const CFG_VALUE_TEXT g_astCfgAutoSaveEndDescrMap[13];

// 0 also when a save may not run now; the trace tells why. What the block says of the reason
// (uiSaveType) is the caller's to set.
uint32_t CFG_StartAutoSaveMtnTrans(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_AutoSaveSubTransFree;

// Whether an automatic save is worth while, and what it asks.
bool CFG_IsCanDoAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsIncrConfigFileOverUpper(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCpuUnderLimit(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsConfigChanged(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNeedChangeNextStartFile2Dat(CFG_LOCAL_DATA *pstLocal);

// For the periodic backup to servers, and for the local one.
uint32_t CFG_StartSaveBackupFileTrans(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_SAVE_REC *pstRec,
                                      CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_EndSaveBackupFileTrans;
uint32_t CFG_StartSaveBackupCfgLocalTrans(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_SAVE_REC *pstRec,
                                          CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_EndSaveBackupCfgLocalTrans;

// Saves the current startup file of one virtual system after another; each save's end starts
// the next. pvPrivate: a CFG_RISK_SAVE_PARA, which is freed here after the last.
CFG_SUB_TRANS_END_FN CFG_CycleStartRiskAutoSaveForVsCurStartupFile;

} // extern "C"

// An operation holds automatic saves back, or has announced that it will.
inline bool IsAutoSaveForbidden(const CFG_AUTOSAVE_CB *pstAutoSave)
{
    return pstAutoSave->bForbid || pstAutoSave->bWaitForbid;
}
// Records a save that runs (CFG_AUTOSAVE_END_OK and its transaction), or why there is none.
void TraceAutoSave(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, uint32_t uiRet = CFG_OK,
                   uint32_t uiTransNo = CFG_AUTOSAVE_TRANS_NONE);
// The running save has ended: its record gets the outcome, and the block is free for the next one.
void EndAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, uint32_t uiRet);
