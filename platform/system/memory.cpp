#include <atomic>
#include <cstdlib>
#include <cstring>

#include "platform/system/internal.h"

uint32_t g_uiCmfMemPt = 1;
uint32_t g_uiQebMemPt = 2;

namespace
{

constexpr uint32_t OWN_MODULE = 6; // the component's own handle, also entry 0

std::atomic<uint32_t> g_auiFailIn[PLT_FAIL_TIMER + 1]; // calls until the one that fails; 0: none

// Every block is plain and zeroed, so any free function of the platform may release it.
void *Allocate(uint32_t uiSize)
{
    return PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : calloc(1, uiSize ? uiSize : 1);
}

} // namespace

void PLT_FailNext(PLT_FAIL enWhat, uint32_t uiNth)
{
    if (enWhat <= PLT_FAIL_TIMER)
        g_auiFailIn[enWhat] = uiNth;
}

bool PLT_MustFail(PLT_FAIL enWhat)
{
    if (enWhat > PLT_FAIL_TIMER)
        return false;
    uint32_t uiLeft = g_auiFailIn[enWhat];
    while (uiLeft && !g_auiFailIn[enWhat].compare_exchange_weak(uiLeft, uiLeft - 1))
        ;
    return uiLeft == 1;
}

void *QEB_Malloc_F(uint32_t, uint32_t uiSize, const char *, uint32_t)
{
    return Allocate(uiSize);
}
void *CMF_MallocInit(void *, uint32_t uiSize, const char *, uint32_t)
{
    return Allocate(uiSize);
}
void *CMF_NewMallocInit(uint32_t, void *, uint32_t uiSize, const char *, uint32_t)
{
    return Allocate(uiSize);
}
void *PubMalloc(uint32_t, uint32_t uiSize, const char *, uint32_t)
{
    return Allocate(uiSize);
}
void QEB_Free_F(void *pvBlock, const char *, uint32_t)
{
    free(pvBlock);
}
void PubFree(void *pvBlock, const char *, uint32_t)
{
    free(pvBlock);
}

uint32_t CMF_MemHandleTableInit(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiNum, uint32_t)
{
    if (!pstTbl)
        return PLT_ERR_NULL;
    if (uiNum >= std::size(pstTbl->ahMem))
        return PLT_ERR_ARGUMENT;
    // A handle only has to be distinct and not null: nothing is kept behind it.
    static char acHandle[sizeof(pstTbl->ahMem) / sizeof(void *)];
    *pstTbl = {.uiNum = uiNum, .ahMem = {}};
    for (uint32_t i = 0; i <= uiNum; i++)
        pstTbl->ahMem[i] = &acHandle[i];
    if (uiNum >= OWN_MODULE)
        pstTbl->ahMem[OWN_MODULE] = pstTbl->ahMem[0];
    return PLT_OK;
}

void *CMF_MemHandleTableGet(const CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiModule)
{
    return pstTbl && uiModule < std::size(pstTbl->ahMem) ? pstTbl->ahMem[uiModule] : nullptr;
}

uint32_t CMF_MemHandleTableDestroy(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t)
{
    if (!pstTbl)
        return PLT_ERR_NULL;
    *pstTbl = {};
    return PLT_OK;
}
