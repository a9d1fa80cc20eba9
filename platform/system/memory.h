// Memory, and the failures that a test orders.
//
// Every allocator gives a zeroed block or null; a size of 0 gives a block of one byte. All blocks
// are plain ones from calloc, so any of the free functions, and free itself, releases any of
// them. Partition, handle, file and line are taken and not kept.
#pragma once
#include <cstdint>

#include "platform/forward.h"

// Kinds of operations that a test lets fail.
enum PLT_FAIL : uint32_t {
    PLT_FAIL_ALLOC,
    PLT_FAIL_OPEN,
    PLT_FAIL_READ,
    PLT_FAIL_WRITE,
    PLT_FAIL_RENAME,
    PLT_FAIL_ZIP,
    PLT_FAIL_SEND,
    PLT_FAIL_CONNECT,
    PLT_FAIL_SUBSCRIBE,
    PLT_FAIL_TIMER,
};

// The handles of a component's modules, 0 to uiNum. Module 6 is the component's own: the same as 0.
struct CMF_MEM_HANDLE_TABLE {
    uint32_t uiNum;
    void *ahMem[8];
};

// What the layer knows of the component's local data: its first 32 bytes.
struct PLT_LOCAL_HEAD {
    void *pvMem;                       // memory handle of module 6; null until the component has made it
    CMF_INFOCODE_MANAGER *pstInfoCode; // written by the layer, emptied by the component after every message
    void *pvMem2;                      // the same handle again
    uint32_t uiPdtRestorePolicy;       // the product's restore policy; 2: replay the text
    uint8_t ucStartupSaveMode;         // bit 0: saves are incremental
    uint8_t aucRes[3];
};
static_assert(sizeof(PLT_LOCAL_HEAD) == 32);

extern "C" {

// Memory partitions. The component calls them by the names below.
extern uint32_t g_uiCmfMemPt, g_uiQebMemPt;
#define g_aucCmfMemoryPt g_uiCmfMemPt
#define g_aucQebMemPt    g_uiQebMemPt

void *QEB_Malloc_F(uint32_t uiMemPt, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void *CMF_MallocInit(void *hMem, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void *CMF_NewMallocInit(uint32_t uiMemPt, void *hMem, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void *PubMalloc(uint32_t uiMemId, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void QEB_Free_F(void *pvBlock, const char *szFile, uint32_t uiLine); // null is allowed
void PubFree(void *pvBlock, const char *szFile, uint32_t uiLine);

uint32_t CMF_MemHandleTableInit(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiNum, uint32_t uiCid);
void *CMF_MemHandleTableGet(const CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiModule); // null: no such module
// Blocks that still exist stay valid.
uint32_t CMF_MemHandleTableDestroy(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiNum);

// The uiNth next operation of that kind fails, wherever it is made, and no other; 0 takes the
// order back. One order for each kind.
void PLT_FailNext(PLT_FAIL enWhat, uint32_t uiNth);
// Whoever carries out such an operation asks this once for each, and fails it on "true".
bool PLT_MustFail(PLT_FAIL enWhat);

} // extern "C"
