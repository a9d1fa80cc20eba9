#include "debug/query/generic_source.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

const GENDBG_SOURCE g_astCfgGenDsTable[2] = {
    {.uiSource = 1, .pfnFirst = reinterpret_cast<void *>(CFG_GetLocalDataAllFirst)},
    {.uiSource = 2,
     .pfnFirst = reinterpret_cast<void *>(CFG_GetAllVrCtrlCBAllFirst),
     .pfnNext = reinterpret_cast<void *>(CFG_GetAllVrCtrlCBAllNext),
     .pfnKey = reinterpret_cast<void *>(CFG_GetAllVrCtrlCBKey)},
};

uint32_t CFG_RegisterGendbgLib(CFG_LOCAL_DATA *pstLocal)
{
    const GENDBG_INIT stInit{g_astCfgGenDsTable, sizeof(g_astCfgGenDsTable), pstLocal->stHead.pvMem, pstLocal};
    const uint32_t uiRet = GENDBG_Initialize(&stInit, &pstLocal->stDebug.hGendbg);
    if (uiRet) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, uiRet);
        Fail(uiRet, "GendbgInit");
    }
    return uiRet;
}

uint32_t CFG_GetLocalDataAllFirst(void **ppvBlock, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppvBlock || !puiLen || !pstLocal)
        return CFG_OK;
    *ppvBlock = pstLocal;
    *puiLen = sizeof(*pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetAllVrCtrlCBAllFirst(void **ppvBlock, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppvBlock || !puiLen || !pstLocal)
        return CFG_OK;
    *ppvBlock = ListHead<CFG_VR_CTRL_CB>(pstLocal->stVrList);
    *puiLen = *ppvBlock ? sizeof(CFG_VR_CTRL_CB) : 0;
    return CFG_OK;
}

uint32_t CFG_GetAllVrCtrlCBAllNext(void **ppvBlock, uint32_t *puiLen, void *pvPrevious, uint32_t uiFromPrevious,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!ppvBlock || !puiLen || !pstLocal)
        return CFG_OK;
    const auto *pstFrom = static_cast<const DLL_NODE *>(uiFromPrevious == 1 ? pvPrevious : *ppvBlock);
    *ppvBlock = pstFrom ? PLT_ListNext(&pstLocal->stVrList, pstFrom) : nullptr;
    *puiLen = *ppvBlock ? sizeof(CFG_VR_CTRL_CB) : 0;
    return CFG_OK;
}

uint32_t CFG_GetAllVrCtrlCBKey(void *pvBlock, void *pvKey, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvKey || !puiLen || !pstLocal)
        return CFG_OK;
    memcpy(pvKey, &pvBlock, sizeof(pvBlock));
    *puiLen = sizeof(pvBlock);
    return CFG_OK;
}
