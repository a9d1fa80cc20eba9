// Lines in the platform's start log that explain a delay: who holds the lock, which sessions there are.
#pragma once
#include "cfg.h"

extern "C" {

// Only during an upgrade; with the lock or the sessions when they are the reason.
void CFG_LogIssuAppdbToStartlog(const char *szText, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
void CFG_LogLockinfoToStartlog(void);
void CFG_LogSsninfoToStartlog(void);

} // extern "C"
