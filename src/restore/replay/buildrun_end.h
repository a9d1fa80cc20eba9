// A build-run has ended: results are recorded, alarms raised or cleared, temporary files go,
// and the component moves on.
//
// ucSecond 1: the end of the second restore. uiNeed2nd: what the command line asked for; with 1
// alarm and clean-up are left to the second one.
#pragma once
#include "frame/state/domain.h"
#include "restore/replay/buildrun.h"

// The folder of the file that the logical system was started from goes with it, but only when it was
// made below the board's temporary one.
void DeleteStartupFolder(const CFG_VR_CTRL_CB &stVrCb);
bool IsFromTemporaryFile(const CFG_VR_CTRL_CB &stVrCb);

extern "C" {

uint32_t CFG_BuildrunRestoreEndForLs(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp);
uint32_t CFG_ProcBuildrunRestoreEndForLs(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult,
                                         const CFG_BUILDRUN_REPORT *pstReport, CFG_VR_CTRL_CB *pstVrCb,
                                         CFG_LOCAL_DATA *pstLocal);
void CFG_BuildrunRestoreEndAlarmProc(uint8_t ucSecond, uint32_t uiNeed2nd, uint32_t uiLrID, uint32_t uiVrID,
                                     CFG_LOCAL_DATA *pstLocal);
void CFG_BuildrunRestoreEndDelTempMiniSystemDir(uint8_t ucSecond, uint32_t uiNeed2nd, CFG_VR_CTRL_CB *pstVrCb,
                                                CFG_LOCAL_DATA *pstLocal);

// Once the logical system and the last of its virtual systems are restored.
uint32_t CFG_AllVsAndLsBuildrunRestoreOver(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_BuildrunRestoreEndSwitchState(CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteTmpDefautCfgDir(void);

} // extern "C"
