// Whether the configuration may be saved now. Each check answers 1 (yes), or 0 with the
// refusal in *puiRet and its text in the log.
#pragma once
#include "cfg.h"
#include "file/domain.h"
#include "file/save/save.h"

inline constexpr uint32_t CFG_INFO_DCN_PROTECTED = 0x00801F01;
inline constexpr uint32_t CFG_INFO_2ND_RESTORE = 0x00801FD0;
inline constexpr uint32_t CFG_INFO_MINI_SYSTEM = 0x00801FEE;

extern "C" {

// All of them. With 1 the request's session is marked as working on the startup file; every
// later end of the save takes the mark back.
bool CFG_CheckCanDoSaveProc(DMS_MSG *pstReq, const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal);

// The lock of the domain's startup file, or of those of all virtual systems.
bool CFG_CheckStartupLockForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t *puiRet,
                                 const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckStartupLockForSaveAllVs(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiRet, const CFG_SAVE_REC *pstRec,
                                      CFG_LOCAL_DATA *pstLocal);

// The state of the system. With pstAutoSave (or null) the refusal is traced for it.
bool CFG_CheckCanDoSave(const CFG_SAVE_REC *pstRec, const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiRet,
                        CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckOtherCanDoSave(const CFG_SAVE_REC *pstRec, const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiRet,
                             CFG_LOCAL_DATA *pstLocal);

// A configuration that is still being replayed is not saved.
bool CFG_CheckBuildrunCanDoSave(const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckBuildrunForSave(uint32_t *puiRet, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

// Clears the profile's check sum of a zipped startup file, which the save makes anew.
bool CFG_CheckFileCrc(uint32_t uiVrID, const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The text of a refusal for the log: an automatic save's with its virtual system.
void LogSaveRefusal(uint32_t uiRet, const char *szText, uint8_t ucSaveType, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool IsVsReadyForSave(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Takes the mark back, unless another session works on the startup file by now.
void EndStartupOperation(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
