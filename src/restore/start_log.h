// What the start tells the diagnosis log: steps with their results, and facts about what was
// restored.
#pragma once
#include "cfg.h"

void LogStep(uint32_t uiRet, const char *szFormat, ...) PLT_PRINTF(2, 3);
void LogFact(const char *szSubject, uint32_t uiRet, const char *szFormat, ...) PLT_PRINTF(3, 4);

// A path without its folders: the logs keep it short.
const char *FileNameOf(const char *szPath);
