#include "rdm/registry.h"

#include <vector>

#include "debug/registration.h"
#include "debug/system_box.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "rdm/environment.h"

namespace
{

template <class Node> void Init(RDM_REGISTRY &stRegistry, int32_t (*pfnCompare)(const void *, const void *))
{
    stRegistry.stTree = {};
    stRegistry.stInfo = {pfnCompare, offsetof(Node, CompId)};
}

template <class Node> Node *First(const RDM_REGISTRY &stRegistry)
{
    return static_cast<Node *>(KEL_AVL3_First(&stRegistry.stTree, &stRegistry.stInfo));
}
template <class Node> Node *Next(const RDM_REGISTRY &stRegistry, const Node *pstNode)
{
    return static_cast<Node *>(KEL_AVL3_Next(&stRegistry.stTree, pstNode, &stRegistry.stInfo));
}

template <class Node> void Delete(RDM_REGISTRY &stRegistry, Node *pstNode)
{
    if (!pstNode)
        return;
    KEL_AVL3_Delete(&stRegistry.stTree, pstNode, &stRegistry.stInfo);
    FreeBlock(pstNode);
}

template <class Node> void Clear(RDM_REGISTRY &stRegistry)
{
    while (Node *pstNode = First<Node>(stRegistry))
        Delete(stRegistry, pstNode);
}

// The key is the component, and its class behind it where the registry has both.
template <class Node> Node *Find(const RDM_REGISTRY &stRegistry, const void *pvKey)
{
    return static_cast<Node *>(KEL_AVL3_Find(&stRegistry.stTree, pvKey, &stRegistry.stInfo));
}

template <class Node> uint32_t Insert(RDM_REGISTRY &stRegistry, const Node &stTemplate, CFG_LOCAL_DATA *pstLocal)
{
    Block<Node> pstNode(NewBlock<Node>(pstLocal));
    if (!pstNode)
        return Fail(RDM_ERR_MALLOC_FAILED, "RdmNode");
    *pstNode = stTemplate;
    pstNode->stNode.uiResv = UINT32_MAX;
    if (KEL_AVL3_Insert_Or_Find(&stRegistry.stTree, pstNode.get(), &stRegistry.stInfo))
        return Fail(RDM_ERR_PARA_INVALID, "RdmInsert");
    pstNode.release();
    return CFG_OK;
}

template <class Node> void DeleteByComp(RDM_REGISTRY &stRegistry, uint32_t uiCompId)
{
    for (Node *pstNode = First<Node>(stRegistry); pstNode;) {
        Node *pstNext = Next(stRegistry, pstNode);
        if (pstNode->CompId == uiCompId)
            Delete(stRegistry, pstNode);
        pstNode = pstNext;
    }
}

uint32_t HandOver(const std::vector<uint32_t> &ids, uint16_t *pusNum, uint32_t **ppuiList, CFG_LOCAL_DATA *pstLocal)
{
    *pusNum = 0;
    *ppuiList = nullptr;
    if (ids.empty())
        return CFG_OK;
    auto *puiList = NewBlock<uint32_t>(pstLocal, static_cast<uint32_t>(ids.size()));
    if (!puiList)
        return Fail(RDM_ERR_MALLOC_FAILED, "RdmList");
    memcpy(puiList, ids.data(), ids.size() * sizeof(uint32_t));
    *pusNum = static_cast<uint16_t>(ids.size());
    *ppuiList = puiList;
    return CFG_OK;
}

// One field of every node whose other field is the one given.
template <class Node>
std::vector<uint32_t> Collect(const RDM_REGISTRY &stRegistry, uint32_t Node::*pMatch, uint32_t uiMatch,
                              uint32_t Node::*pWanted)
{
    std::vector<uint32_t> ids;
    for (const Node *pstNode = First<Node>(stRegistry); pstNode; pstNode = Next(stRegistry, pstNode))
        if (pstNode->*pMatch == uiMatch)
            ids.push_back(pstNode->*pWanted);
    return ids;
}

template <class Handler>
Handler FindHandler(const RDM_STATUS_ROW<Handler> *pstRows, uint32_t uiNum, uint32_t uiHaStatus, uint32_t uiStatus)
{
    for (uint32_t n = 0; n < uiNum; ++n)
        if (pstRows[n].uiHaStatus == uiHaStatus && pstRows[n].uiStatus == uiStatus)
            return pstRows[n].pfn;
    return nullptr;
}

bool IsReady(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstNode = Find<RDM_CUM_STATUS>(pstLocal->stRdm.stCumStatus, &uiCompId);
    if (!pstNode) {
        RDM_Printf("The consumer 0x%x status is not exist.", uiCompId);
        return false;
    }
    if (pstNode->CompStatus == RDM_COMP_OK && pstNode->FirGetStatus == RDM_GET_OK)
        return true;
    RDM_Printf("The consumer 0x%x status is not ok, compstatus is %u, firstgetstatus is %u.", uiCompId,
               pstNode->CompStatus, pstNode->FirGetStatus);
    return false;
}

} // namespace

RDM_HELLO_FN *RDM_GetGenHelloFunc(const RDM_HELLO_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus, uint32_t uiStatus,
                                  CFG_LOCAL_DATA *)
{
    return FindHandler(pstRows, uiNum, uiHaStatus, uiStatus);
}
RDM_GENERATE_FN *RDM_GetGenGenerateFunc(const RDM_GENERATE_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                        uint32_t uiStatus, CFG_LOCAL_DATA *)
{
    return FindHandler(pstRows, uiNum, uiHaStatus, uiStatus);
}
RDM_CONSUMER_FN *RDM_GetCumSubscribeFunc(const RDM_CONSUMER_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                         uint32_t uiStatus, CFG_LOCAL_DATA *)
{
    return FindHandler(pstRows, uiNum, uiHaStatus, uiStatus);
}
RDM_CONSUMER_FN *RDM_GetCumRequestFunc(const RDM_CONSUMER_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                       uint32_t uiStatus, CFG_LOCAL_DATA *)
{
    return FindHandler(pstRows, uiNum, uiHaStatus, uiStatus);
}

int32_t RDM_CompareUint32(const void *pvKeyA, const void *pvKeyB)
{
    return CFG_CompareUint32(pvKeyA, pvKeyB);
}

int32_t RDM_CompareTwoUint32(const void *pvKeyA, const void *pvKeyB)
{
    const auto *puiA = static_cast<const uint32_t *>(pvKeyA), *puiB = static_cast<const uint32_t *>(pvKeyB);
    const int32_t iFirst = CFG_CompareUint32(puiA, puiB);
    return iFirst ? iFirst : CFG_CompareUint32(puiA + 1, puiB + 1);
}

void RDM_InitGenStatusTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_InitGenStatusTree.\r\n");
    Init<RDM_GEN_STATUS>(pstLocal->stRdm.stGenStatus, RDM_CompareUint32);
}
void RDM_InitCumStatusTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_InitCumStatusTree.\r\n");
    Init<RDM_CUM_STATUS>(pstLocal->stRdm.stCumStatus, RDM_CompareUint32);
}
void RDM_InitGenDataTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_InitGenDataTree.\r\n");
    Init<RDM_GEN_DATA>(pstLocal->stRdm.stGenData, RDM_CompareTwoUint32);
}
void RDM_InitCumDataTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_InitCumDataTree.\r\n");
    Init<RDM_CUM_DATA>(pstLocal->stRdm.stCumData, RDM_CompareTwoUint32);
}

void RDM_UnInitGenStatusTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_UnInitGenStatusTree.\r\n");
    Clear<RDM_GEN_STATUS>(pstLocal->stRdm.stGenStatus);
}
void RDM_UnInitCumStatusTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_UnInitCumStatusTree.\r\n");
    Clear<RDM_CUM_STATUS>(pstLocal->stRdm.stCumStatus);
}
void RDM_UnInitGenDataTree(CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==RDM_UnInitGenDataTree.\r\n");
    Clear<RDM_GEN_DATA>(pstLocal->stRdm.stGenData);
}
void RDM_UnInitCumDataTree(CFG_LOCAL_DATA *pstLocal)
{
    Clear<RDM_CUM_DATA>(pstLocal->stRdm.stCumData);
}

uint32_t RDM_InsertGenStatusNode(const RDM_GEN_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Insert generate status, CompId= 0x%x, CompStatus= %u, HelloStatus= %u, DelStatus= %u.\r\n",
               pstNode->CompId, pstNode->CompStatus, pstNode->HelloStatus, pstNode->DelStatus);
    return Insert(pstLocal->stRdm.stGenStatus, *pstNode, pstLocal);
}
uint32_t RDM_InsertCumStatusNode(const RDM_CUM_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Insert consumer status, CompId= 0x%x, CompStatus = %u, FirGetStatus = %u.\r\n", pstNode->CompId,
               pstNode->CompStatus, pstNode->FirGetStatus);
    return Insert(pstLocal->stRdm.stCumStatus, *pstNode, pstLocal);
}
uint32_t RDM_InsertGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Insert generate data, CompId = 0x%x, uiClassId = 0x%x.\r\n", pstNode->CompId, pstNode->ClassId);
    return Insert(pstLocal->stRdm.stGenData, *pstNode, pstLocal);
}
uint32_t RDM_InsertCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Insert consumer data, CompId = 0x%x, uiClassId = 0x%x.\r\n", pstNode->CompId, pstNode->ClassId);
    return Insert(pstLocal->stRdm.stCumData, *pstNode, pstLocal);
}

uint32_t RDM_DeleteGenStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete generate status, CompId= 0x%x.\r\n", uiCompId);
    Delete(pstLocal->stRdm.stGenStatus, Find<RDM_GEN_STATUS>(pstLocal->stRdm.stGenStatus, &uiCompId));
    return CFG_OK;
}
uint32_t RDM_DeleteCumStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete consumer status, CompId= 0x%x.\r\n", uiCompId);
    Delete(pstLocal->stRdm.stCumStatus, Find<RDM_CUM_STATUS>(pstLocal->stRdm.stCumStatus, &uiCompId));
    return CFG_OK;
}
uint32_t RDM_DeleteGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete generate data, CompId = 0x%x, uiClassId = 0x%x.\r\n", pstNode->CompId, pstNode->ClassId);
    Delete(pstLocal->stRdm.stGenData, Find<RDM_GEN_DATA>(pstLocal->stRdm.stGenData, &pstNode->CompId));
    return CFG_OK;
}
uint32_t RDM_DeleteCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete consumer data, CompId = 0x%x, uiClassId = 0x%x.\r\n", pstNode->CompId, pstNode->ClassId);
    Delete(pstLocal->stRdm.stCumData, Find<RDM_CUM_DATA>(pstLocal->stRdm.stCumData, &pstNode->CompId));
    return CFG_OK;
}
uint32_t RDM_DeleteGenDataNodeByComp(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete generator data by comp, CompId = 0x%x.\r\n", uiCompId);
    DeleteByComp<RDM_GEN_DATA>(pstLocal->stRdm.stGenData, uiCompId);
    return CFG_OK;
}
uint32_t RDM_DeleteCumDataNodeByComp(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Delete consumer data by comp, CompId = 0x%x.\r\n", uiCompId);
    DeleteByComp<RDM_CUM_DATA>(pstLocal->stRdm.stCumData, uiCompId);
    return CFG_OK;
}

RDM_GEN_STATUS *RDM_FindGenStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find generate status, CompId= 0x%x.\r\n", uiCompId);
    return Find<RDM_GEN_STATUS>(pstLocal->stRdm.stGenStatus, &uiCompId);
}
RDM_CUM_STATUS *RDM_FindCumStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find consumer status, CompId= 0x%x.\r\n", uiCompId);
    return Find<RDM_CUM_STATUS>(pstLocal->stRdm.stCumStatus, &uiCompId);
}
RDM_GEN_DATA *RDM_FindGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find generate data, CompId= 0x%x.\r\n", pstNode->CompId);
    return Find<RDM_GEN_DATA>(pstLocal->stRdm.stGenData, &pstNode->CompId);
}
RDM_CUM_DATA *RDM_FindCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find consumer data, CompId = 0x%x, uiClassId = 0x%x.\r\n", pstNode->CompId, pstNode->ClassId);
    return Find<RDM_CUM_DATA>(pstLocal->stRdm.stCumData, &pstNode->CompId);
}

uint32_t RDM_FindAllCumsByClass(uint32_t uiClassId, uint16_t *pusNum, uint32_t **ppuiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find all consumers by class, uiClassId = 0x%x.\r\n", uiClassId);
    const auto ids = Collect(pstLocal->stRdm.stCumData, &RDM_CUM_DATA::ClassId, uiClassId, &RDM_CUM_DATA::CompId);
    if (ids.empty())
        RDM_Printf("==Find no consumers by class.\r\n");
    RDM_Printf("==Find all consumers by class, usCompNum = %zu.\r\n", ids.size());
    return HandOver(ids, pusNum, ppuiCompId, pstLocal);
}

uint32_t RDM_FindAllOkCumsByClass(uint32_t uiClassId, uint16_t *pusNum, uint32_t **ppuiCompId, CFG_LOCAL_DATA *pstLocal)
{
    auto ids = Collect(pstLocal->stRdm.stCumData, &RDM_CUM_DATA::ClassId, uiClassId, &RDM_CUM_DATA::CompId);
    std::erase_if(ids, [=](uint32_t uiCompId) { return !IsReady(uiCompId, pstLocal); });
    if (ids.empty())
        RDM_Printf("==Find no ok consumers by class.\r\n");
    return HandOver(ids, pusNum, ppuiCompId, pstLocal);
}

uint32_t RDM_FindAllClassByCum(uint32_t uiCompId, uint16_t *pusNum, uint32_t **ppuiClassId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find all classes by consumer, hCompId = 0x%x.\r\n", uiCompId);
    const auto ids = Collect(pstLocal->stRdm.stCumData, &RDM_CUM_DATA::CompId, uiCompId, &RDM_CUM_DATA::ClassId);
    if (ids.empty())
        RDM_Printf("==Find no class by consumer.\r\n");
    RDM_Printf("==Find all classes by consumer, usClassNum = %zu.\r\n", ids.size());
    return HandOver(ids, pusNum, ppuiClassId, pstLocal);
}

uint32_t RDM_FindAllClassByGen(uint32_t uiCompId, uint16_t *pusNum, uint32_t **ppuiClassId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==Find all classes by generatoe, hCompId = 0x%x.\r\n", uiCompId);
    const auto ids = Collect(pstLocal->stRdm.stGenData, &RDM_GEN_DATA::CompId, uiCompId, &RDM_GEN_DATA::ClassId);
    return HandOver(ids, pusNum, ppuiClassId, pstLocal);
}

uint32_t RDM_SubscribeCompStatus(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==SubscribeCompStatus, CompId= 0x%x.\r\n", uiCompId);
    const uint32_t uiRet = HAF_Subscribe(pstLocal->ThisCid, PLT_SUBSCRIBE_STATUS, 1, &uiCompId);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, nullptr, pstLocal->ThisCid, uiCompId);
    if (uiRet) {
        RDM_Printf("Evt=[%d] Type=[%d] Num=[%d]\r\n", RDM_ERR_SUBSCRIBE_FAILED, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
        RDM_Printf("RDM_SUBSCRIBE_FAILED\r\n   (APP:, COMPID: %x, return: %x)", uiCompId, uiRet);
    }
    return uiRet;
}

uint32_t RDM_UnSubscribeCompStatus(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    RDM_Printf("==UnSubscribeCompStatus, CompId= 0x%x.\r\n", uiCompId);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, nullptr, pstLocal->ThisCid, uiCompId);
    Report(HAF_UnSubscribe(pstLocal->ThisCid, PLT_SUBSCRIBE_STATUS, 1, &uiCompId), "UnSubscribe");
    return CFG_OK;
}

bool IsKnownPartner(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiIndex = 0;
    return CFG_SearchPartnerNode(uiCompId, &uiIndex, pstLocal) != nullptr;
}

uint32_t WatchPartner(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal)
{
    return Report(RDM_SubscribeCompStatus(uiCompId, pstLocal), "SubscribeComp");
}
