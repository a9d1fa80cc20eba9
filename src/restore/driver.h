// The restore at construction: databases, queues, domains and the configuration of the logical
// system come up in a fixed order, and what came up goes down again when a step fails.
#pragma once
#include "cfg.h"

extern "C" {

// Once, in the first construction stage. After a failure nothing is left open or allocated.
uint32_t CFG_CompRestore(CFG_LOCAL_DATA *pstLocal);

// The running database of every domain: closed and dropped. Always 0.
uint32_t CFG_DropAllRDB(CFG_LOCAL_DATA *pstLocal);

// The component's memory partitions, and those that its libraries find under these names; both
// functions may be called twice.
extern void *g_hMimLibMemHandle;
extern void *g_hDepMemHandle;
extern void *g_hCfgLibMemHandle;
extern void *g_hMimLibSimpleMemHandle;
uint32_t CFG_InitMemHandle(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestroyMemHandle(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
