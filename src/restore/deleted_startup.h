// What a deletion of the configuration data does to this board's disk. The board goes on with what is running.
#pragma once
#include "cfg.h"

// The next start finds only that file, under its name; with "" it finds none.
uint32_t ReplaceStartupData(const char *szFile, CFG_LOCAL_DATA *pstLocal);
