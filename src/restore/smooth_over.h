// The end of a start's restore: the ADM components hand over their data, and the virtual
// systems that text has to be replayed for are put in a row.
#pragma once
#include "cfg.h"

// After every message: takes up a step that had to wait.
void ResumeSmoothOver(CFG_LOCAL_DATA *pstLocal);

// Keeps agents out until the partners hold the restored data; the answer of the last ADM ends it.
// Without the lock the board cannot start, and is reported with the two texts: for the log, and for
// the console and the framework.
uint32_t LockUntilPartnersAreReady(uint32_t uiLrID, const char *szRecord, const char *szText, CFG_LOCAL_DATA *pstLocal);
uint32_t AskAdms(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// While requests of the component still wait, the step is remembered and follows the last of them.
uint32_t CFG_SmoothOver(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeNeedBuildRunRestorVsList(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
