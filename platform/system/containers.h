// Containers. None of them guards itself: who shares one between threads holds a mutex.
#pragma once
#include <cstdint>

#include "platform/forward.h"

// ---- Ordered trees. A zeroed tree is an empty one and needs no end.

struct KEL_AVL3_TREE {
    void *pvMap;
};
struct KEL_AVL3_NODE { // room in the caller's record; nothing is kept there
    uint32_t uiResv;
};
struct KEL_AVL3_INFO {
    int32_t (*pfnCompare)(const void *pvKeyA, const void *pvKeyB);
    uint32_t uiKeyOffset; // of the key in a node
};

// ---- Linked lists in both directions. A list keeps its count; a zeroed head is an empty list.

struct DLL_NODE {
    DLL_NODE *pstNext, *pstPrev;
};
struct DLL_LIST {
    DLL_NODE stHead; // points at itself when the list is empty
    uint32_t uiCount, uiResv;
    void *pvResv;
};
static_assert(sizeof(DLL_LIST) == 32);

struct SLL_NODE {
    SLL_NODE *pstNext;
};
struct SLL_LIST {
    SLL_NODE *pstHead, *pstTail;
    uint32_t uiCount;
};

// ---- A growing array of pointers. Callers walk ppvIndex[0 .. uiActive - 1] and skip null.

struct VEC_VECTOR {
    uint32_t uiActive, uiAlloc;
    void **ppvIndex;
};

// ---- Trees of parents and sons, linked by the caller.

struct PUB_TREE_SNODE {
    PUB_TREE_SNODE *pstParent, *pstNext, *pstFirstSon, *pstLastSon;
};
struct PUB_TREE_ITER {
    PUB_TREE_SNODE *pstRoot, *pstNext;
};

// ---- Maps from numbers to pointers. The caller sets the first two fields and clears the third.

struct UINT32_KEY_MAP {
    int32_t (*pfnCompare)(const void *, const void *);
    uint32_t uiPara;
    void *pvMap;
};

struct HASH_TABLE;

extern "C" {

// Null: the node is in the tree now. Otherwise the node that has this key already, and nothing
// changed; the given node itself when memory is short.
void *KEL_AVL3_Insert_Or_Find(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_Find(const KEL_AVL3_TREE *pstTree, const void *pvKey, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_First(const KEL_AVL3_TREE *pstTree, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_Next(const KEL_AVL3_TREE *pstTree, const void *pvNode, const KEL_AVL3_INFO *pstInfo);
// Takes the node out and leaves its memory to the caller.
void KEL_AVL3_Delete(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo);

// Hash tables of elements of one size. Both functions take elements; a key is an element of which
// only the key fields are set. The table owns what was added and frees it.
HASH_TABLE *HASH_CreateNew(uint32_t uiBuckets, uint32_t uiDataSize, uint32_t (*pfnHash)(const void *),
                           bool (*pfnMatch)(const void *, const void *));
void HASH_DeleteHash(HASH_TABLE *pstTbl);
void *HASH_NewData(HASH_TABLE *pstTbl); // a zeroed element, not yet in the table
void HASH_FreeData(HASH_TABLE *pstTbl, void *pvData);
uint32_t HASH_AddNode(HASH_TABLE *pstTbl, void *pvData);
void *HASH_FindElmtFromFirst(HASH_TABLE *pstTbl, const void *pvKey);
uint32_t HASH_RemoveElmtByKey(HASH_TABLE *pstTbl, const void *pvKey);
void *HASH_GetFirstElmt(HASH_TABLE *pstTbl);
void *HASH_GetNextElmt(HASH_TABLE *pstTbl, const void *pvData);
// Every element, until the function answers something else than 0. It may remove the one it gets.
void HASH_Walk(HASH_TABLE *pstTbl, uint32_t (*pfn)(void *pvData, void *pvArg), void *pvArg);

// Freeing the array leaves the elements alone.
VEC_VECTOR *VEC_VectorInit_F(uint32_t uiSize, const char *szFile, uint32_t uiLine);
void VEC_VectorFree_F(VEC_VECTOR *pstVec, const char *szFile, uint32_t uiLine);
// The index of the new element, 0xFFFFFFFF on failure: the first empty slot, or always the end.
uint32_t VEC_VectorSet(VEC_VECTOR *pstVec, void *pvElem);
uint32_t VEC_VectorSetNoDel(VEC_VECTOR *pstVec, void *pvElem);
// Empties a slot; the others keep their index. The second gives the element.
void VEC_VectorUnset(VEC_VECTOR *pstVec, uint32_t uiIndex);
void *VEC_VectorGetUnset(VEC_VECTOR *pstVec, uint32_t uiIndex);

void PLT_ListInit(DLL_LIST *pstList);
void PLT_ListAddTail(DLL_LIST *pstList, DLL_NODE *pstNode);
void PLT_ListAddHead(DLL_LIST *pstList, DLL_NODE *pstNode);
void PLT_ListInsertAfter(DLL_LIST *pstList, DLL_NODE *pstPlace, DLL_NODE *pstNode); // no place: at the head
void PLT_ListRemove(DLL_LIST *pstList, DLL_NODE *pstNode);                          // harmless when it is in no list
DLL_NODE *PLT_ListFirst(const DLL_LIST *pstList);                                   // null at the ends
DLL_NODE *PLT_ListLast(const DLL_LIST *pstList);
DLL_NODE *PLT_ListNext(const DLL_LIST *pstList, const DLL_NODE *pstNode);
DLL_NODE *PLT_ListPrev(const DLL_LIST *pstList, const DLL_NODE *pstNode);
// Hands every node to the function (null: free) and leaves an empty list.
void DLL_FreeAll(DLL_LIST *pstList, void (*pfnFree)(DLL_NODE *));

// Behind the given node, or at the head for null.
void SLL_Insert_In_Middle(SLL_LIST *pstList, SLL_NODE *pstAfter, SLL_NODE *pstNode);
// Takes out the node behind pstPrev, or the head for null.
void SLL_Delete(SLL_LIST *pstList, SLL_NODE *pstPrev, SLL_NODE *pstNode);

// Sons before their parent, the root last, then null. The caller may unlink and free what it gets.
void PubTreeIterateDepthInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot);
PUB_TREE_SNODE *PubTreeSNodeIterateDepthStep(PUB_TREE_ITER *pstIter);
// The parent first, then its sons in their order.
void PubTreeIteratePreOrderInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot);
PUB_TREE_SNODE *PubTreeSNodeIteratePreOrderStep(PUB_TREE_ITER *pstIter);

uint32_t PLT_KeyMapSet(UINT32_KEY_MAP *pstMap, uint32_t uiKey, void *pvValue);
void *PLT_KeyMapGet(const UINT32_KEY_MAP *pstMap, uint32_t uiKey);
void Uint32KeyPtrValue_UnInit(UINT32_KEY_MAP *pstMap); // leaves the values alone

int32_t SMP_CompareUint32(const void *pvA, const void *pvB); // negative, 0, positive

} // extern "C"
