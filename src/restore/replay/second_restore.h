// The command line may ask for a second replay of the same text once everything runs, because
// some commands could not work the first time. It begins when no lock is held any more.
#pragma once
#include "frame/state/domain.h"

inline constexpr uint16_t CFG_BLOCK_BUILDRUN_2ND = 200; // CFG_BUILDRUN_DOMAIN_DATA
inline constexpr uint8_t CFG_2ND_RESTORE = 0x01;        // ucRestoreFlags of the local data
inline constexpr uint8_t CFG_2ND_RESTORE_FINISH = 0x02;
inline constexpr uint32_t CFG_2ND_RESTORE_STEP_MS = 10000;
inline constexpr uint32_t CFG_2ND_RESTORE_LONG_MS = 54000000; // after this the locks do not matter
inline constexpr uint32_t CFG_2ND_RESTORE_TEST_MS = 600000;

extern "C" {

// pvArg: null, or a uint32_t whose value 0 starts it in spite of locks.
CFG_COMP_FSM_FN CFG_Comp_2ndBuildrunStartOnDataReady;
CFG_COMP_FSM_FN CFG_Comp_2ndBuildrunOverOn2ndBuildrunRestoreWait;
CFG_COMP_FSM_FN CFG_Comp_2ndAutoExecOverOn2ndAutoExecWait; // pvArg: the answer

uint32_t CFG_Make2ndBuildRestoreReqMsg(uint32_t uiCliPid, CFG_VR_CTRL_CB *pstVrCb, DMS_MSG **ppstMsg,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Snd2ndBuildRestoreReqMsg(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_2ndBuildrunRestoreEndForLs(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp);
uint32_t CFG_End2ndRestoreStateProc(CFG_LOCAL_DATA *pstLocal);

// Stopping a timer that does not run is harmless.
uint32_t CFG_Timer2ndRestoreStep_Start(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Timer2ndRestoreStep_Stop(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_Timer2ndRestoreStep_Proc;
uint32_t CFG_Timer2ndRestoreLongGetLen(CFG_LOCAL_DATA *pstLocal); // milliseconds
uint32_t CFG_Timer2ndRestoreLong_Start(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Timer2ndRestoreLong_Stop(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_Timer2ndRestoreLong_Proc;

} // extern "C"

// The first restore has asked for a second one, which has not ended yet.
bool SecondRestoreRuns(const CFG_LOCAL_DATA *pstLocal);
