// Trouble that keeps the component from its work is told to whoever watches the board: in the
// diagnosis log, on the console, and to the high-availability framework, which decides what
// becomes of the board.
#pragma once
#include "cfg.h"

enum CFG_SELF_FAILURE : uint32_t {
    CFG_SELF_FAILURE_BACKUP = 2,  // this board does not hold what the active one holds
    CFG_SELF_FAILURE_PARTNER = 3, // a partner cannot be watched or does not answer
    CFG_SELF_FAILURE_START = 4,   // the start cannot go on
};

// A number and a text in the diagnosis log.
void LogTrouble(uint32_t uiRet, const char *szText, const CFG_LOCAL_DATA *pstLocal);
// One line on the console, behind the location and the component.
void WarnOnConsole(const CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...) __attribute__((format(printf, 2, 3)));
// The framework's result, reported when it fails.
uint32_t ReportSelfFailure(CFG_SELF_FAILURE enMode, uint32_t uiRet, const char *szText, const CFG_LOCAL_DATA *pstLocal);
// All three, when the start cannot go on: the record's text, and the one for console and framework.
void ReportStartStopped(uint32_t uiRet, const char *szRecord, const char *szText, const CFG_LOCAL_DATA *pstLocal);
