#include <algorithm>
#include <cstdlib>
#include <map>
#include <new>
#include <utility>
#include <vector>

#include "platform/system/internal.h"

static_assert(sizeof(DLL_LIST) == 32);

// ---- Ordered trees ----------------------------------------------------------------------

namespace
{

struct KeyLess {
    int32_t (*pfnCompare)(const void *, const void *);
    bool operator()(const void *pvA, const void *pvB) const { return pfnCompare(pvA, pvB) < 0; }
};
using Tree = std::map<const void *, void *, KeyLess>; // address of the key in the node, node

Tree *TreeOf(const KEL_AVL3_TREE *pstTree)
{
    return pstTree ? static_cast<Tree *>(pstTree->pvMap) : nullptr;
}

const void *KeyOf(const void *pvNode, const KEL_AVL3_INFO &info)
{
    return static_cast<const char *>(pvNode) + info.uiKeyOffset;
}

void *NodeAt(const Tree &tree, Tree::const_iterator at)
{
    return at == tree.end() ? nullptr : at->second;
}

} // namespace

void *KEL_AVL3_Insert_Or_Find(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo)
{
    if (!pstTree || !pvNode || !pstInfo || !pstInfo->pfnCompare || PLT_MustFail(PLT_FAIL_ALLOC))
        return pvNode;
    try {
        if (!pstTree->pvMap)
            pstTree->pvMap = new Tree(KeyLess{pstInfo->pfnCompare});
        auto [at, bNew] = TreeOf(pstTree)->emplace(KeyOf(pvNode, *pstInfo), pvNode);
        return bNew ? nullptr : at->second;
    } catch (const std::bad_alloc &) {
        return pvNode;
    }
}

void *KEL_AVL3_Find(const KEL_AVL3_TREE *pstTree, const void *pvKey, const KEL_AVL3_INFO *)
{
    const Tree *pTree = TreeOf(pstTree);
    return pTree && pvKey ? NodeAt(*pTree, pTree->find(pvKey)) : nullptr;
}

void *KEL_AVL3_First(const KEL_AVL3_TREE *pstTree, const KEL_AVL3_INFO *)
{
    const Tree *pTree = TreeOf(pstTree);
    return pTree ? NodeAt(*pTree, pTree->begin()) : nullptr;
}

void *KEL_AVL3_Next(const KEL_AVL3_TREE *pstTree, const void *pvNode, const KEL_AVL3_INFO *pstInfo)
{
    const Tree *pTree = TreeOf(pstTree);
    return pTree && pvNode && pstInfo ? NodeAt(*pTree, pTree->upper_bound(KeyOf(pvNode, *pstInfo))) : nullptr;
}

void KEL_AVL3_Delete(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo)
{
    Tree *pTree = TreeOf(pstTree);
    if (!pTree || !pvNode || !pstInfo)
        return;
    auto at = pTree->find(KeyOf(pvNode, *pstInfo));
    if (at == pTree->end() || at->second != pvNode)
        return;
    pTree->erase(at);
    if (pTree->empty()) { // nobody destroys a tree, so the last node does
        delete pTree;
        pstTree->pvMap = nullptr;
    }
}

// ---- Hash tables ------------------------------------------------------------------------

struct HASH_TABLE {
    using Bucket = std::vector<void *>;

    uint32_t uiDataSize;
    uint32_t (*pfnHash)(const void *);
    bool (*pfnMatch)(const void *, const void *);
    std::vector<Bucket> buckets;

    Bucket &BucketOf(const void *pvData) { return buckets[pfnHash(pvData) % buckets.size()]; }
    Bucket::iterator Find(Bucket &bucket, const void *pvKey)
    {
        return std::find_if(bucket.begin(), bucket.end(), [&](void *pvData) { return pfnMatch(pvData, pvKey); });
    }
    void *FirstFrom(size_t ulBucket)
    {
        for (; ulBucket < buckets.size(); ulBucket++)
            if (!buckets[ulBucket].empty())
                return buckets[ulBucket].front();
        return nullptr;
    }
};

HASH_TABLE *HASH_CreateNew(uint32_t uiBuckets, uint32_t uiDataSize, uint32_t (*pfnHash)(const void *),
                           bool (*pfnMatch)(const void *, const void *))
{
    if (!uiBuckets || !uiDataSize || !pfnHash || !pfnMatch || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    try {
        return new HASH_TABLE{uiDataSize, pfnHash, pfnMatch, std::vector<HASH_TABLE::Bucket>(uiBuckets)};
    } catch (const std::bad_alloc &) {
        return nullptr;
    }
}

void HASH_DeleteHash(HASH_TABLE *pstTbl)
{
    if (!pstTbl)
        return;
    for (HASH_TABLE::Bucket &bucket : pstTbl->buckets)
        std::for_each(bucket.begin(), bucket.end(), free);
    delete pstTbl;
}

void *HASH_NewData(HASH_TABLE *pstTbl)
{
    return pstTbl && !PLT_MustFail(PLT_FAIL_ALLOC) ? calloc(1, pstTbl->uiDataSize) : nullptr;
}

void HASH_FreeData(HASH_TABLE *, void *pvData)
{
    free(pvData);
}

uint32_t HASH_AddNode(HASH_TABLE *pstTbl, void *pvData)
{
    if (!pstTbl || !pvData)
        return PLT_ERR_NULL;
    try {
        pstTbl->BucketOf(pvData).push_back(pvData);
        return PLT_OK;
    } catch (const std::bad_alloc &) {
        return PLT_ERR_MEMORY;
    }
}

void *HASH_FindElmtFromFirst(HASH_TABLE *pstTbl, const void *pvKey)
{
    if (!pstTbl || !pvKey)
        return nullptr;
    HASH_TABLE::Bucket &bucket = pstTbl->BucketOf(pvKey);
    auto at = pstTbl->Find(bucket, pvKey);
    return at == bucket.end() ? nullptr : *at;
}

uint32_t HASH_RemoveElmtByKey(HASH_TABLE *pstTbl, const void *pvKey)
{
    if (!pstTbl || !pvKey)
        return PLT_ERR_NULL;
    HASH_TABLE::Bucket &bucket = pstTbl->BucketOf(pvKey);
    auto at = pstTbl->Find(bucket, pvKey);
    if (at == bucket.end())
        return PLT_ERR_NOT_FOUND;
    void *pvData = *at; // the key may be the element itself
    bucket.erase(at);
    free(pvData);
    return PLT_OK;
}

void *HASH_GetFirstElmt(HASH_TABLE *pstTbl)
{
    return pstTbl ? pstTbl->FirstFrom(0) : nullptr;
}

void *HASH_GetNextElmt(HASH_TABLE *pstTbl, const void *pvData)
{
    if (!pstTbl || !pvData)
        return nullptr;
    HASH_TABLE::Bucket &bucket = pstTbl->BucketOf(pvData);
    auto at = std::find(bucket.begin(), bucket.end(), pvData);
    if (at != bucket.end() && ++at != bucket.end())
        return *at;
    return pstTbl->FirstFrom(static_cast<size_t>(&bucket - pstTbl->buckets.data()) + 1);
}

void HASH_Walk(HASH_TABLE *pstTbl, uint32_t (*pfn)(void *pvData, void *pvArg), void *pvArg)
{
    if (!pstTbl || !pfn)
        return;
    for (void *pvData = pstTbl->FirstFrom(0); pvData;) {
        void *pvNext = HASH_GetNextElmt(pstTbl, pvData); // the callee may remove what it gets
        if (pfn(pvData, pvArg))
            return;
        pvData = pvNext;
    }
}

// ---- Growing arrays of pointers ---------------------------------------------------------

VEC_VECTOR *VEC_VectorInit_F(uint32_t uiSize, const char *szFile, uint32_t uiLine)
{
    uiSize = std::max(uiSize, 1u);
    auto *pstVec = static_cast<VEC_VECTOR *>(QEB_Malloc_F(g_uiQebMemPt, sizeof(VEC_VECTOR), szFile, uiLine));
    if (!pstVec)
        return nullptr;
    pstVec->ppvIndex = PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : static_cast<void **>(calloc(uiSize, sizeof(void *)));
    if (!pstVec->ppvIndex) {
        free(pstVec);
        return nullptr;
    }
    pstVec->uiAlloc = uiSize;
    return pstVec;
}

void VEC_VectorFree_F(VEC_VECTOR *pstVec, const char *, uint32_t)
{
    if (pstVec)
        free(pstVec->ppvIndex);
    free(pstVec);
}

uint32_t VEC_VectorSet(VEC_VECTOR *pstVec, void *pvElem)
{
    if (!pstVec || !pvElem)
        return UINT32_MAX;
    for (uint32_t i = 0; i < pstVec->uiActive; i++)
        if (!pstVec->ppvIndex[i]) {
            pstVec->ppvIndex[i] = pvElem;
            return i;
        }
    return VEC_VectorSetNoDel(pstVec, pvElem);
}

uint32_t VEC_VectorSetNoDel(VEC_VECTOR *pstVec, void *pvElem)
{
    if (!pstVec || !pvElem)
        return UINT32_MAX;
    if (pstVec->uiActive == pstVec->uiAlloc) {
        uint32_t uiNew = pstVec->uiAlloc * 2;
        void *pvNew = uiNew <= pstVec->uiAlloc || PLT_MustFail(PLT_FAIL_ALLOC)
                          ? nullptr
                          : realloc(pstVec->ppvIndex, uiNew * sizeof(void *));
        if (!pvNew)
            return UINT32_MAX;
        pstVec->ppvIndex = static_cast<void **>(pvNew);
        std::fill(pstVec->ppvIndex + pstVec->uiAlloc, pstVec->ppvIndex + uiNew, nullptr);
        pstVec->uiAlloc = uiNew;
    }
    pstVec->ppvIndex[pstVec->uiActive] = pvElem;
    return pstVec->uiActive++;
}

void VEC_VectorUnset(VEC_VECTOR *pstVec, uint32_t uiIndex)
{
    VEC_VectorGetUnset(pstVec, uiIndex);
}

void *VEC_VectorGetUnset(VEC_VECTOR *pstVec, uint32_t uiIndex)
{
    if (!pstVec || uiIndex >= pstVec->uiActive)
        return nullptr;
    void *pvElem = std::exchange(pstVec->ppvIndex[uiIndex], nullptr);
    while (pstVec->uiActive && !pstVec->ppvIndex[pstVec->uiActive - 1])
        pstVec->uiActive--;
    return pvElem;
}

// ---- Linked lists -----------------------------------------------------------------------

namespace
{

void Link(DLL_LIST &list, DLL_NODE *pstBefore, DLL_NODE *pstNode)
{
    pstNode->pstPrev = pstBefore;
    pstNode->pstNext = pstBefore->pstNext;
    pstBefore->pstNext->pstPrev = pstNode;
    pstBefore->pstNext = pstNode;
    list.uiCount++;
}

// A head in zeroed memory is an empty list too.
void Ready(DLL_LIST &list)
{
    if (!list.stHead.pstNext)
        PLT_ListInit(&list);
}

} // namespace

void PLT_ListInit(DLL_LIST *pstList)
{
    if (pstList)
        *pstList = {.stHead = {&pstList->stHead, &pstList->stHead}, .uiCount = 0, .uiResv = 0, .pvResv = nullptr};
}

void PLT_ListAddTail(DLL_LIST *pstList, DLL_NODE *pstNode)
{
    if (!pstList || !pstNode)
        return;
    Ready(*pstList);
    Link(*pstList, pstList->stHead.pstPrev, pstNode);
}

void PLT_ListAddHead(DLL_LIST *pstList, DLL_NODE *pstNode)
{
    if (!pstList || !pstNode)
        return;
    Ready(*pstList);
    Link(*pstList, &pstList->stHead, pstNode);
}

void PLT_ListInsertAfter(DLL_LIST *pstList, DLL_NODE *pstPlace, DLL_NODE *pstNode)
{
    if (!pstPlace)
        PLT_ListAddHead(pstList, pstNode);
    else if (pstList && pstNode && pstPlace->pstNext)
        Link(*pstList, pstPlace, pstNode);
}

void PLT_ListRemove(DLL_LIST *pstList, DLL_NODE *pstNode)
{
    if (!pstList || !pstNode || !pstNode->pstNext || !pstNode->pstPrev || pstNode == &pstList->stHead)
        return;
    pstNode->pstPrev->pstNext = pstNode->pstNext;
    pstNode->pstNext->pstPrev = pstNode->pstPrev;
    *pstNode = {};
    if (pstList->uiCount)
        pstList->uiCount--;
}

DLL_NODE *PLT_ListFirst(const DLL_LIST *pstList)
{
    return pstList ? PLT_ListNext(pstList, &pstList->stHead) : nullptr;
}
DLL_NODE *PLT_ListLast(const DLL_LIST *pstList)
{
    return pstList ? PLT_ListPrev(pstList, &pstList->stHead) : nullptr;
}

DLL_NODE *PLT_ListNext(const DLL_LIST *pstList, const DLL_NODE *pstNode)
{
    return pstList && pstNode && pstNode->pstNext != &pstList->stHead ? pstNode->pstNext : nullptr;
}

DLL_NODE *PLT_ListPrev(const DLL_LIST *pstList, const DLL_NODE *pstNode)
{
    return pstList && pstNode && pstNode->pstPrev != &pstList->stHead ? pstNode->pstPrev : nullptr;
}

void DLL_FreeAll(DLL_LIST *pstList, void (*pfnFree)(DLL_NODE *))
{
    if (!pstList)
        return;
    while (DLL_NODE *pstNode = PLT_ListFirst(pstList)) {
        PLT_ListRemove(pstList, pstNode);
        if (pfnFree)
            pfnFree(pstNode);
        else
            free(pstNode);
    }
    PLT_ListInit(pstList);
}

void SLL_Insert_In_Middle(SLL_LIST *pstList, SLL_NODE *pstAfter, SLL_NODE *pstNode)
{
    if (!pstList || !pstNode)
        return;
    SLL_NODE *&pstLink = pstAfter ? pstAfter->pstNext : pstList->pstHead;
    pstNode->pstNext = pstLink;
    pstLink = pstNode;
    if (!pstNode->pstNext)
        pstList->pstTail = pstNode;
    pstList->uiCount++;
}

void SLL_Delete(SLL_LIST *pstList, SLL_NODE *pstPrev, SLL_NODE *pstNode)
{
    if (!pstList || !pstNode)
        return;
    SLL_NODE *&pstLink = pstPrev ? pstPrev->pstNext : pstList->pstHead;
    if (pstLink != pstNode)
        return;
    pstLink = pstNode->pstNext;
    if (pstList->pstTail == pstNode)
        pstList->pstTail = pstPrev;
    pstNode->pstNext = nullptr;
    pstList->uiCount--;
}

// ---- Trees of parents and sons ----------------------------------------------------------

namespace
{

PUB_TREE_SNODE *Deepest(PUB_TREE_SNODE *pstNode)
{
    while (pstNode && pstNode->pstFirstSon)
        pstNode = pstNode->pstFirstSon;
    return pstNode;
}

} // namespace

void PubTreeIterateDepthInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot)
{
    if (pstIter)
        *pstIter = {pstRoot, Deepest(pstRoot)};
}

PUB_TREE_SNODE *PubTreeSNodeIterateDepthStep(PUB_TREE_ITER *pstIter)
{
    PUB_TREE_SNODE *pstNode = pstIter ? pstIter->pstNext : nullptr;
    if (!pstNode)
        return nullptr;
    if (pstNode == pstIter->pstRoot)
        pstIter->pstNext = nullptr;
    else
        pstIter->pstNext = pstNode->pstNext ? Deepest(pstNode->pstNext) : pstNode->pstParent;
    return pstNode;
}

void PubTreeIteratePreOrderInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot)
{
    if (pstIter)
        *pstIter = {pstRoot, pstRoot};
}

PUB_TREE_SNODE *PubTreeSNodeIteratePreOrderStep(PUB_TREE_ITER *pstIter)
{
    PUB_TREE_SNODE *pstNode = pstIter ? pstIter->pstNext : nullptr;
    if (!pstNode)
        return nullptr;
    PUB_TREE_SNODE *pstNext = pstNode->pstFirstSon;
    for (PUB_TREE_SNODE *pstUp = pstNode; !pstNext && pstUp && pstUp != pstIter->pstRoot; pstUp = pstUp->pstParent)
        pstNext = pstUp->pstNext;
    pstIter->pstNext = pstNext;
    return pstNode;
}

// ---- Maps from numbers to pointers ------------------------------------------------------

namespace
{
using KeyMap = std::map<uint32_t, void *>;
}

void Uint32KeyPtrValue_UnInit(UINT32_KEY_MAP *pstMap)
{
    if (pstMap)
        delete static_cast<KeyMap *>(std::exchange(pstMap->pvMap, nullptr));
}

uint32_t PLT_KeyMapSet(UINT32_KEY_MAP *pstMap, uint32_t uiKey, void *pvValue)
{
    if (!pstMap)
        return PLT_ERR_NULL;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;
    try {
        if (!pstMap->pvMap)
            pstMap->pvMap = new KeyMap;
        (*static_cast<KeyMap *>(pstMap->pvMap))[uiKey] = pvValue;
        return PLT_OK;
    } catch (const std::bad_alloc &) {
        return PLT_ERR_MEMORY;
    }
}

void *PLT_KeyMapGet(const UINT32_KEY_MAP *pstMap, uint32_t uiKey)
{
    const auto *pMap = pstMap ? static_cast<const KeyMap *>(pstMap->pvMap) : nullptr;
    if (!pMap)
        return nullptr;
    auto at = pMap->find(uiKey);
    return at == pMap->end() ? nullptr : at->second;
}

int32_t SMP_CompareUint32(const void *pvA, const void *pvB)
{
    uint32_t uiA = *static_cast<const uint32_t *>(pvA), uiB = *static_cast<const uint32_t *>(pvB);
    return uiA < uiB ? -1 : uiA > uiB;
}
