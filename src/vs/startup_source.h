// Which startup file a virtual system starts from, and whether the running database already
// holds it, so that nothing has to be replayed.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

extern "C" {

// Chooses, and starts the restore where one is needed. The virtual system's state tells how it went.
uint32_t CFG_VsStartOnMainBorad(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);

// *puiSame 1: the database holds the file. szFile: 128 bytes.
uint32_t CFG_VsStartupMakeReady(CFG_VR_CTRL_CB *pstVrCb, const CFG_VS_COMM_CB *pstCommCb, uint32_t uiEvt,
                                uint32_t *puiSame, char *szFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsStartupMakeReadyFromPdt(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiEvt, uint32_t *puiSame, char *szPath,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsStartupPdt(uint32_t uiVrID, char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
bool CFG_VsStartupIsSame2RDB(const CFG_VR_CTRL_CB *pstVrCb, const char *szPath, uint32_t uiEvt,
                             CFG_LOCAL_DATA *pstLocal);

// Profile entries of systems that are gone, if their files do not wait (waiting_files.h).
uint32_t CFG_VsStartupSectionClean(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// What a start and a reset begin with: forgets what the virtual system was started from, and
// chooses anew. szFile is empty when there is nothing to choose, also after a failure.
uint32_t ChooseStartup(CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stVs, uint32_t uiEvt, uint32_t &uiSame,
                       char (&szFile)[128], CFG_LOCAL_DATA *pstLocal);
