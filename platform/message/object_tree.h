// Object trees: objects with their fields, as reference actions and dynamic data carry them.
//
// A node has a number and holds an integer, bytes, or further nodes. As written: nodes one
// behind the other, each {u16 number; u8 kind; u8 0; u32 length; value}.
//
//   root      1 integer: kind of tree    2 integer: sequence, copied into the answer
//             4 container: records, each a container 3
//             5 containers, in answers: one for each result
//   record    5 integer: class    12 integer: operation    6 container: field n is node n
//   result    1 integer: result code; if not 0, 2 container: 1 information code, 3 the record
#pragma once
#include <cstdint>

#include "platform/forward.h"

enum PLT_MO_NODE : uint16_t { PLT_MO_KIND = 1, PLT_MO_SEQUENCE = 2, PLT_MO_RECORDS = 4, PLT_MO_RESULT = 5 };
enum PLT_MO_VALUE : uint8_t { PLT_MO_INT = 1, PLT_MO_BYTES = 2, PLT_MO_CONTAINER = 3 };

extern "C" {

struct CMF_MOTREE;
struct CMF_MONODE;

// The tree in a message. While bLastFrag is 0 the rest comes with later messages.
struct CMF_MO_MSG_INFO {
    const void *pvData;
    uint32_t uiLen;
    uint8_t bLastFrag, ucBlockSeq;
};
uint32_t CMF_MOMsgInfo_ParseCfgBlock(const DMS_MSG *pstMsg, CMF_MO_MSG_INFO *pstInfo);

CMF_MOTREE *CMF_MOTree_Read(void *pvMem, const void *pvData, uint32_t uiLen); // a copy; null for damaged data
void CMF_MOTree_Delete(CMF_MOTREE *pstTree);

// The first record in a container of the root, or the one behind pstAfter; null at the end.
CMF_MONODE *CMF_MOTree_GetFirstClass(CMF_MOTREE *pstTree, const CMF_MONODE *pstAfter, uint16_t usContainer);
uint32_t CMF_MOTree_GetClassId(const CMF_MONODE *pstRecord);

// Writing. The result is the number of bytes written. With an iterator the next call goes on
// where this one stopped; without one it is all or nothing.
uint32_t CMF_MOTree_GetWriteLen(const CMF_MOTREE *pstTree);
void *CMF_MOTree_CreateWriteIterEx(const CMF_MOTREE *pstTree);
uint32_t CMF_MOTree_WriteEx(const CMF_MOTREE *pstTree, void *pvIter, void *pvDst, uint32_t uiLen);
void CMF_MOTree_DestroyWriteIterEx(void *pvIter);

// Building and walking. A null parent is the root. Values are copied.
CMF_MOTREE *PLT_MOTreeCreate(void *pvMem);
CMF_MONODE *PLT_MOTreeAddContainer(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId);
uint32_t PLT_MOTreeAddInt(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, uint32_t uiValue);
uint32_t PLT_MOTreeAddBytes(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, const void *pvData,
                            uint32_t uiLen);
CMF_MONODE *PLT_MOTreeNext(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent,
                           const CMF_MONODE *pstPrev); // null: the first
CMF_MONODE *PLT_MOTreeFind(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent, uint16_t usId);
// An integer's value, or the length of the bytes; a container has length 0.
uint32_t PLT_MOTreeNodeGet(const CMF_MONODE *pstNode, uint16_t *pusId, uint8_t *pucKind, uint32_t *puiValueOrLen,
                           const void **ppvData);

uint32_t RDMI_ObjTree_SetOpCode(CMF_MOTREE *pstTree, uint32_t uiOpCode); // the kind of tree
void CMF_DBG_DumpObjTree(const void *pstTree);                           // into the log, at its highest level

} // extern "C"
