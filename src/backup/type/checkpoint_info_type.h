// The checkpoints' table of changed objects: rows with a new and an old image, cut to chunks. A
// row that does not fit goes on in the next chunk.
#pragma once
#include "backup/registry.h"
#include "platform/model/checkpoint.h"

#pragma pack(push, 1)
struct CFG_BAK_CKP_CHUNK {
    uint32_t CkpNum;
    uint32_t Size; // of the whole chunk
    uint8_t IsEnd;
    uint8_t aucRes9[3];
};
struct CFG_BAK_CKP_ROW {
    uint32_t cid;
    uint32_t Iid;
    uint32_t ckpno;
    uint16_t usOp;
    uint16_t usRes14;
    uint32_t sno;
    uint32_t VrId;
    uint16_t usAtomLen; // of one image; 0 none
    uint16_t usRes26;
    uint32_t uiNoOld;
    uint32_t uiPart; // CFG_CKPROW_PART
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_CKP_CHUNK) == 12 && sizeof(CFG_BAK_CKP_ROW) == 36);

enum CFG_CKPROW_PART : uint32_t {
    CFG_CKPROW_WHOLE = 0,
    CFG_CKPROW_EMPTY = 1,
    CFG_CKPROW_FIRST = 2,   // the new image; the old one comes in the next chunk
    CFG_CKPROW_CARRIED = 3, // not counted: the whole row comes in the next chunk
    CFG_CKPROW_SECOND = 4,  // the old image
    CFG_CKPROW_UNSENT = 5,
};
inline constexpr uint32_t CFG_BAK_CKP_CHUNK_MAX = 24576;

// Handle of the object: where the walk over the table is.
struct CFG_BAK_CKP_CURSOR {
    uint32_t selectId; // 0xFFFFFFFF none
    uint32_t DepDBId;
    uint32_t tableId;
    uint32_t totalNum;
    CFG_BAK_CKP_ROW stCarried; // of a row that goes on in the next chunk
    void *addr;
    void *oldaddr;
};

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_VrCheckPointInfoNext;
CFG_BAK_RESTORE_FN CFG_Baktype_VrCheckPointInfoRestore;
CFG_BAK_FREE_FN CFG_Baktype_VrCheckPointInfoBakFree;
CFG_BAK_REVERSE_FN CFG_BO_HA_VrCheckPointInfoReverse;
uint32_t CFG_BO_HA_ReverseVrCheckPointRecData(uint32_t uiClassId, const MIM_CLASS_INFO *pstClass, void *pvImage,
                                              CFG_LOCAL_DATA *pstLocal);

// Master: what was carried over goes first.
uint32_t CFG_Bak_CkpInfoParts(CFG_BAK_CKP_CURSOR *pstCursor, CFG_BAK_CKP_CHUNK *pstChunk, CFG_BAK_CKP_ROW *pstRow,
                              CFG_LOCAL_DATA *pstLocal);
void CFG_Baktype_BakCkpInfoInit(CFG_BAK_CKP_ROW *pstHead, const MIM_CKP_INFO *pstInfo);

// Standby. A failure drops the checkpoint concerned and is remembered by its number.
void CFG_Baktype_BakCkpInfoInit_OnBak(MIM_CKP_INFO *pstInfo, const CFG_BAK_CKP_ROW *pstHead);
uint32_t CFG_Bak_CkpInfoParts_OnBak(CFG_BAK_CKP_ROW *pstHead, MIM_CKP_INFO *pstInfo, uint32_t uiMasterDbId,
                                    uint16_t usTableId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Baktype_CheckAtomLen(uint32_t uiMasterDbId, const CFG_BAK_CKP_ROW *pstHead, CFG_LOCAL_DATA *pstLocal);
void CFG_Baktype_RestoreVrCheckPointFailProc(uint32_t uiMasterDbId, uint16_t usTableId, uint32_t uiResult,
                                             const CFG_BAK_CKP_ROW *pstHead, const CFG_BAK_CKP_CHUNK *pstChunk,
                                             CFG_LOCAL_DATA *pstLocal);
void CFG_Bak_CkpInfoClear_OnBak(uint32_t uiMasterDbId, uint16_t usTableId, CFG_LOCAL_DATA *pstLocal);
void CFG_CkpBakFailedPoint_Init(CFG_LOCAL_DATA *pstLocal);
void CFG_CkpBakFailedPoint_Add(uint32_t uiCkpNo, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
