// Trace records, in one bounded list for each type: what the component's displays show. They belong
// to the component's message thread.
#pragma once
#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

typedef uint32_t (*CMF_DBG_DATA)(uint32_t uiType, void *pData, uintptr_t uPara1,
                                 uintptr_t uPara2); // insert, update, delete-one, health insert
typedef uint32_t (*CMF_DBG_FORMAT)(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                   const uint32_t *puiWords);
typedef uint32_t (*CMF_DBG_FREE)(uint32_t uiType, void *pRec);
typedef uint32_t (*CMF_DBG_COMPARE)(const void *pRecA, const void *pRecB);

// A stored trace record; it never moves, because handlers complete it in place.
struct CMF_DBG_NODE {
    CMF_DBG_NODE *pstPrev, *pstNext;
    uint32_t uiSize, uiReserved; /* the record follows */
};
struct CMF_DBG_LIST {
    CMF_DBG_NODE *pstFirst, *pstLast;
    uint32_t uiNum;
};
struct CMF_DEBUG_INFO {
    uint32_t uiRecNum, uiMaxNum, uiRegistered /* non-zero */, uiRecSize;
    CMF_DBG_DATA pfnInsert, pfnUpdate;
    CMF_DBG_FORMAT pfnFormat;
    CMF_DBG_FREE pfnFreeOne;
    CMF_DBG_DATA pfnDeleteOne;
    CMF_DBG_COMPARE pfnCompare;
    CMF_DBG_LIST stList;
    KEL_MUTEX stMutex /* recursive */;
};
extern CMF_DEBUG_INFO g_astCmfDebugInfoList[159];

// How the component registers a kind of trace record. Rows are packed to four bytes: copy
// their members, take no addresses.
#pragma pack(push, 4)
struct CFG_DEBUG_TYPE_REG_ROW {
    uint32_t uiType;
    uint32_t uiMaxNum; // 1 for a display or an action without records
    uint32_t uiReserved;
    CMF_DBG_DATA pfnInsert;
    CMF_DBG_DATA pfnUpdate;
    CMF_DBG_FORMAT pfnFormat;
    CMF_DBG_FREE pfnFreeOne;
    CMF_DBG_DATA pfnDeleteOne;
    CMF_DBG_COMPARE pfnCompare;
};
#pragma pack(pop)
static_assert(sizeof(CFG_DEBUG_TYPE_REG_ROW) == 60);

// A plain record, for types without an insert handler of their own.
struct PLT_PLAIN_REC {
    QEB_SYSTIME stTime;
    uint32_t uiUpdate;
    uint64_t ullPara1, ullPara2;
};

// The life of a database or candidate.
struct CMF_DB_OPER_REC {
    uint32_t uiCdbId, uiDbId;
    QEB_SYSTIME stStart, stClose, stDrop, stCommit;
    uint32_t uiOpenRet, uiCloseRet, uiDropRet, uiCommitRet;
    char szName[64];
};

// Insert and update call the type's handler; CMF_InsertOneDebugInfoNode, called by the handler,
// copies the record to the end of the list and gives 1 when it did. When the list drops a record,
// the type's free handler releases what the record owns. Cursors are opaque; null at the end of a walk.
uint32_t CMF_RegisteDebugInfo(const CFG_DEBUG_TYPE_REG_ROW *pstRow);
uint32_t CMF_UnRegisteDebugInfo(uint32_t uiType);
uint32_t CMF_InsertDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t CMF_UpdateDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t CMF_InsertOneDebugInfoNode(uint32_t uiType, const void *pstRec, uint32_t uiSize);
void *CMF_DebugInfoFirst(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoNext(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoLast(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoPre(uint32_t uiType, void **ppCursor);
uint32_t CMF_DeleteOneDebugInfoNode(uint32_t uiType, void **ppCursor);
uint32_t CMF_ResetDebugInfo(uint32_t uiType);
CMF_DEBUG_INFO *CMF_GetDebugInfo(uint32_t uiType);
uint32_t CMF_GetDebugInfoSize(uint32_t uiType);
void *CMF_DebugInfoListFirst(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListNext(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListLast(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListPre(CMF_DBG_LIST *pstList, void **ppCursor);
void CMF_PrintDebugInfo(uint32_t uiType);

// A display as a text.
uint32_t PLT_DebugShow(uint32_t uiType, const uint32_t *puiWords, char *szOut, uint32_t uiSize);

} // extern "C"
