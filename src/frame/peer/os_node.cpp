#include "frame/peer/os_node.h"

#include "file/startup/node_sync.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"

const CFG_LOCATION_UP_PROC g_apfCfgLocationUpEvtProcTbl[3] = {CFG_SynConfigurationFile2SlaveTimerStart};

namespace
{

// The node of a location, as the running database of our own domain knows it.
uint32_t NodeOfLocation(uint32_t uiLocId, uint32_t *puiDbId, uint32_t *puiOsNodeId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, puiDbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    if (uint32_t uiRet = CFG_GetOsNodeByLoc(CFG_DB_NONE, *puiDbId, uiLocId, puiOsNodeId, pstLocal))
        return Fail(uiRet, "GetOsNodeByLoc");
    return CFG_OK;
}

} // namespace

CFG_OS_NODE *CFG_OsNodeAdd(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstNode = NewBlock<CFG_OS_NODE>(pstLocal);
    if (!pstNode)
        return nullptr;
    pstNode->uiOsNodeId = uiOsNodeId;
    PLT_ListAddTail(&pstLocal->stOsNodeList, &pstNode->stNode);
    return pstNode;
}

CFG_OS_NODE *CFG_OsNodeGet(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_OS_NODE &stNode : ListOf<CFG_OS_NODE>(pstLocal->stOsNodeList))
        if (stNode.uiOsNodeId == uiOsNodeId)
            return &stNode;
    return nullptr;
}

void CFG_OsNodeListFree(CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstNode = ListHead<CFG_OS_NODE>(pstLocal->stOsNodeList)) {
        PLT_ListRemove(&pstLocal->stOsNodeList, &pstNode->stNode);
        if (pstNode->pstTimer) {
            CFG_DEBUG("CFG_OsNodeListFree will stop a timer\r\n");
            CFG_StopTimer(pstNode->pstTimer, pstLocal);
            FreeBlock(pstNode->pstTimer);
        }
        FreeBlock(pstNode);
    }
}

void CFG_LocationUpEvtProc(uint32_t uiLocId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = 0, uiOsNodeId = 0;
    if (NodeOfLocation(uiLocId, &uiDbId, &uiOsNodeId, pstLocal))
        return;
    if (!CFG_OsNodeGet(uiOsNodeId, pstLocal) && !CFG_OsNodeAdd(uiOsNodeId, pstLocal))
        return;
    for (CFG_LOCATION_UP_PROC pfn : g_apfCfgLocationUpEvtProcTbl)
        if (pfn)
            pfn(uiOsNodeId, uiLocId, pstLocal);
}

uint32_t CFG_GetOsnodeShowNameByLocId(uint32_t uiLocId, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName)
        return Fail(CFG_ERR_PARA_INVALID, "szName");
    uint32_t uiDbId = 0, uiOsNodeId = 0;
    if (uint32_t uiRet = NodeOfLocation(uiLocId, &uiDbId, &uiOsNodeId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CMF_GetOsNodeShowNameByID(uiDbId, uiOsNodeId, szName, uiSize))
        return Fail(uiRet, "GetOsNodeShowName");
    return CFG_OK;
}
