// What all who load a database from a file have in common.
#pragma once
#include "cfg.h"

// One of the two files of a board: that of the running data, or the one that came with the software.
// szItem is noted when it is the first.
uint32_t ChooseFile(const char *szRunning, const char *szShipped, char *szPath, uint32_t uiSize, const char *szItem);

// A database of the platform's direct interface. After a failure there is none of that name.
uint32_t RestoreAndOpen(const char *szFile, const char *szName, const char *szDir, uint32_t *puiDbId);

// For a database of the transactional interface. It is dropped even if it could not be closed.
uint32_t CloseAndDrop(uint32_t uiDbId, const char *szName);
