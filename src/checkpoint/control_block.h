// The checkpoints of a virtual system in memory: lists from the oldest to the newest, the base
// checkpoint that stands for all older history, and the numbers of the next ones.
//
// Virtual systems that share the logical system's configuration share one block. A node belongs
// to one list or is the base; the block owns them all.
#pragma once
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/record.h"
#include "frame/state/domain.h"

struct CFG_VS_CKP_CB {
    DLL_NODE stNode;
    uint32_t uiVsId;
    CFG_TIMER stRestoreTimer; // its owner is the session that has the restore checkpoint saved; 0xFFFF none
    uint32_t NextCommitId;
    uint32_t PreCommitId; // of the checkpoint that is being saved
    CFG_CKP_INFO *pstBase;
    DLL_LIST stNormalList; // of commits
    DLL_LIST stLabelList;  // labelled ones that outlived the normal list
    CFG_CYCLE_CKP_CB stCycle;
    uint8_t ucNotRead; // the lists could not be read from their files, which are all that knows them
};

enum CFG_CKP_LOCK : uint32_t { CFG_CKP_LOCK_SHARE = 0, CFG_CKP_LOCK_EXCLUSIVE = 1, CFG_CKP_LOCK_ALL = 2 };

extern "C" {

// Whether a virtual system has a block and files of its own, or is the logical system itself.
bool HasOwnCheckpoints(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// The product wants none, or the board only runs what a protected start has left: the next start brings the
// rest back, and a way back to less would take it away.
bool AreCheckpointsOff(const CFG_LOCAL_DATA *pstLocal);

// The block of a virtual system, or null. GetCur remembers what it found.
CFG_VS_CKP_CB *CFG_GetVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_VS_CKP_CB *CFG_GetCurVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_VS_CKP_CB *CFG_GetVsCkpCbBySsnId(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateVsCkpCb(uint32_t uiVsId, CFG_VS_CKP_CB **ppstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // an empty block, new or not
uint32_t CFG_DeleteVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteAllVsCkpCb(CFG_LOCAL_DATA *pstLocal); // also empties the shared block
uint32_t CFG_ClearCkpListExt(DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);

// Walking a list; null at its end.
CFG_CKP_INFO *CFG_GetFirstCkp(const DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_GetLastCkp(const DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_GetNextCkp(const CFG_CKP_INFO *pstCkp, const DLL_LIST *pstList,
                             CFG_LOCAL_DATA *pstLocal); // for other components
CFG_CKP_INFO *CFG_GetPreCkp(const CFG_CKP_INFO *pstCkp, const DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);

// New ones go to the end. Remove hands the node over, delete frees it.
uint32_t CFG_InsertCkp(CFG_CKP_INFO *pstCkp, DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertCkp2Normal(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_RemoveCkp(uint32_t uiCommitId, DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteCkp(uint32_t uiCommitId, DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);

// Searching: in one list, or in the normal and then the labelled one. Or null. Labels are
// compared over uiLen characters.
CFG_CKP_INFO *CFG_GetCurCkpExt(uint32_t uiCommitId, const DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_GetCurCkp(uint32_t uiVsId, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_GetCurCkpByLabelExt(const char *szLabel, uint32_t uiLen, const DLL_LIST *pstList,
                                      CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_GetCurCkpByLabel(uint32_t uiVsId, const char *szLabel, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsInCkpList(uint32_t uiVsId, uint32_t uiCommitId,
                     CFG_LOCAL_DATA *pstLocal); // or it is the base; for other components

// Counting; the base never counts.
uint32_t CFG_GetCkpNumExt(uint32_t *puiNum, const DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCkpNum(uint32_t uiVsId, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLabeledCkpNum(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);    // wherever they are
uint32_t CFG_GetTotalCkpFileSize(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // bytes; for other components

// The base. Setting one does not free the one before.
CFG_CKP_INFO *CFG_GetBaseCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetBaseCkp(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *pstLocal); // for other components
uint32_t CFG_DelBaseCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsBaseCkpExist(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// The last state that has a checkpoint: of a commit, or the base when it stands alone. Or null.
const CFG_CKP_INFO *GetNewestCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// The number for the next checkpoint: held by no labelled one and not by the base. It is used up
// only when a checkpoint with it is inserted.
uint32_t CFG_AllocNewCommitId(uint32_t uiVsId, uint32_t *puiCommitId, CFG_LOCAL_DATA *pstLocal);
// The number for a base that is saved beside a new checkpoint: the nearest one below that no
// labelled checkpoint has.
uint32_t CommitIdForBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiNewCommitId);
// The number of a second checkpoint that is saved together with the one of this number.
uint32_t CommitIdBehind(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiCommitId);

// A checkpoint that is read is not deleted, and the other way round. CFG_CKP_LOCK.
uint32_t CFG_LockCkp(uint32_t uiVsId, uint32_t uiCommitId, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnlockCkp(CFG_CKP_INFO *pstCkp, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsRollbacking(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsRollbackType(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // CFG_ROLLBACK_TYPE

// A commit in one stage leaves its checkpoint for later: who made it and when. uiFlag 0 forgets.
CFG_ONE_PHASE_INFO *CFG_GetOnePhaseConfigInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_SetOnePhaseConfigInfo(uint32_t uiFlag, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsExistOnePhaseCommit(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // nonzero: yes

// Whether commits of a new virtual system take checkpoints, as the product wants it.
uint32_t CFG_SetCkpAutoSaveByPafVal(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
