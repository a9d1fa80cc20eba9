// Generic debug queries: read the elements of a registered source by number.
#pragma once
#include "platform/forward.h"

extern "C" {

struct GENDBG_SOURCE {
    uint32_t uiSource;
    void *pfnFirst, *pfnNext, *apReserved1[2], *pfnKey, *pReserved2;
};
struct GENDBG_INIT {
    const GENDBG_SOURCE *pstTable;
    uint32_t uiTableSize /* bytes */;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
};
inline constexpr uint32_t PLT_GENDBG_CLASS = 0x0815F001;

uint32_t GENDBG_Initialize(const GENDBG_INIT *pstInit, void **phGendbg);
bool GENDBG_IsGendbgQueryMsg(const DMS_MSG *pstMsg);
uint32_t GENDBG_ProcessQueryMsg(uint32_t uiSenderCid, const DMS_MSG *pstMsg, void *hGendbg);

} // extern "C"
