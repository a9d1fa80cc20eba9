// From the DBMS component's answers to the end of a save. The head of save.h draws the whole road.
#pragma once
#include <vector>

#include "cfg.h"
#include "file/save/save.h"

inline constexpr uint32_t CFG_SAVE_MID_RSP_MS = 5000;

extern "C" {

// Answers of the DBMS component to saves of every kind.
CFG_MSG_FN CFG_SaveStartupMinRspOnNormal;
CFG_MSG_FN CFG_SaveStartupTerRspOnNormal;
CFG_MSG_FN CFG_SaveStartupTerRspProc;

// 1: the save is over, with its result in *puiRet. 0: a thread or a later message goes on with it.
bool CFG_CheckSaveIsOver(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLrID, uint32_t uiVrID,
                         uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameSaveFile(DMS_MSG *pstRsp, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendJobMsg(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal); // comes back as the answer did
void CFG_SaveOverProcIfFailed(uint32_t uiDbmsRet, CFG_SAVE_CONTEXT *pstSave, uint32_t *puiRet,
                              CFG_LOCAL_DATA *pstLocal);

// Records, answers and ends the save; the message context and the save's context are gone then.
uint32_t CFG_SaveFinalProcTerForTerRsp(uint32_t uiRet, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveTerProc(CFG_WAIT_MSG_BUF *pstContext, CFG_SAVE_CONTEXT *pstSave, uint32_t uiLrID, uint32_t uiVrID,
                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSaveTerMsg(DMS_MSG *pstReq, uint32_t uiRet, const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// The save has waited too long.
CFG_WAIT_TIMEOUT_FN CFG_SaveMsgTimeoutProc;

// The very end of a save, when its request goes: the next start builds on the saved database, the standby gets the files,
// alarms end. Then the context and all that it holds are freed.
void CFG_DeleteSaveContext(void *pvSave, CFG_LOCAL_DATA *pstLocal);

// Tells the requester to wait, and the DBMS component that its middle answer arrived.
uint32_t CFG_CreateSaveMidRspTimer(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_StopSaveMidRspTimer(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_SaveTimeoutMidRsp; // timer event 23
uint32_t CFG_SendSaveMidReqMsg2Dbms(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A session goes, and the answers of the DBMS component would no longer find its saves: they fail now, but
// for one that has begun to replace files.
void EndSavesOfSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// A virtual system is deleted: the saves of all systems that run go on without it.
void LeaveOutOfSaves(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The save that a queued action stands for; null for any other context, and for none.
CFG_SAVE_CONTEXT *SaveOf(const CFG_WAIT_MSG_BUF *pstContext);

// The saves that are on their way, from the request to the answer; they may overlap.
std::vector<CFG_SAVE_CONTEXT *> RunningSaves(const CFG_LOCAL_DATA *pstLocal);
// The same question without those of the device's own file, which are in nobody's way.
bool IsSaveRunning(const CFG_LOCAL_DATA *pstLocal);
