// What a committing session's depository holds, as it travels to the standby: results, atoms,
// indexes, master atoms, virtual systems; and the objects of a synchronisation.
#pragma once
#include "backup/registry.h"
#include "backup/standby/rebuild.h"
#include "platform/depository/candidate.h"

#pragma pack(push, 1)
// In front of results, atoms and index records.
struct CFG_BAK_DEP_HEAD {
    uint16_t usSessionId;
    uint16_t usNum;
};
// In front of an atom's data, which tell their own length.
struct CFG_BAK_ATOM_HEAD {
    uint32_t auiId[5]; // root, father, command, atom, merge identifier
    uint8_t aucRes20[8];
    uint32_t uiVrId;
};
struct CFG_BAK_OPER_VR {
    uint32_t uiVsId;
    uint8_t aucData[32];
    uint16_t usFlag;
};
struct CFG_BAK_SYC_OBJ {
    uint32_t uiObjId;
    uint16_t usLen; // the data follow
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_DEP_HEAD) == 4 && sizeof(CFG_BAK_ATOM_HEAD) == 32 && sizeof(CFG_BAK_OPER_VR) == 38);
inline constexpr uint32_t CFG_BAK_OPER_VR_NUM = 646; // in one chunk

// Objects of the synchronisation that this logical system runs; null in the local data when it
// runs none. Used objects are marked, and deleted from the head.
struct CFG_SYC_OBJ_NODE {
    DLL_NODE stNode;
    uint16_t usLen;
    uint8_t ucSpare;
    uint8_t ucUsed;
    uint32_t uiObjId;
    uint8_t *pucData; // owned
};
struct CFG_SYC_OBJ_CB {
    DLL_LIST stObjList;
    uint32_t uiObjCount;
};

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_CreateDepDBExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateDepDBRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateRsltExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateRsltRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateAtomExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateAtomRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateIndexBookExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateIndexBookRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateIndexMngExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateIndexMngRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateMasterAtomExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateMasterAtomRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DestroyDepExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DestroyDepRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_RestoreOpVRListExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_RestoreOpVRListRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_GlobalMasterAtomExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_GlobalMasterAtomRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteSycObjExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteSycObjRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateSycIdExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateSycIdRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateSycObjExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateSycObjRestore;

// A failed atom that the standby can do without.
bool CFG_IsWriteSlaveErrCanIgnore(const void *pvAtom, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// The session's virtual systems, as many as go into one chunk: *ppucOut becomes a new block, which
// the caller frees, *pusLen its length. *ppstNext is where to go on, null at the end.
uint32_t CFG_BakExtractOperateVRList(uint16_t usSessionId, uint8_t **ppucOut, uint16_t *pusLen, DEP_OPER_VR **ppstNext,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakExtractOperateVRListContinue(uint16_t usSessionId, uint8_t **ppucOut, uint16_t *pusLen,
                                             DEP_OPER_VR **ppstNext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakRestoreOperateVRList(uint16_t usSessionId, const CFG_BAK_OPER_VR *pstRec, uint32_t uiLen,
                                     CFG_LOCAL_DATA *pstLocal);

} // extern "C"
