// An application deletes checkpoints, oldest first. The DBMS component deletes the files; its
// answer takes the records out of the lists.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "checkpoint/control_block.h"

inline constexpr uint32_t CFG_ACTION_DEL_CKP = 0x081560A1;
inline constexpr uint32_t CFG_DEL_CKP_ALL = 0xFFFFFFFF;

enum CFG_DEL_CKP_KIND : uint32_t { CFG_DEL_CKP_NORMAL = 1, CFG_DEL_CKP_LABEL = 2, CFG_DEL_CKP_AUTO = 5 };
inline constexpr uint32_t CFG_DEL_CKP_NO_BASE = 4;      // beside the kind: there was no base when a label was asked for
inline constexpr uint32_t CFG_DEL_CKP_LABELLED_TOO = 1; // uiFlag: labelled ones among the normal ones go, too

// Hangs on the queued request and is freed with it.
struct CFG_COMMIT_ID_LIST {
    uint32_t uiKind;
    uint32_t uiNum;
    uint32_t *puiCommitId; // owned
    uint32_t uiFlag;       // 0 or CFG_DEL_CKP_LABELLED_TOO
    uint32_t uiVsId;       // of the checkpoints, which are locked as long as the list lives
};

// What actions on checkpoints have in common.
//
// CFG_ERR_SYSTEM_BUSY with its reason while a rollback of the virtual system or a batch backup runs.
uint32_t RefuseCkpActionWhileBusy(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Queues the request under a number of its own, by which the answers of others find it.
uint32_t QueueCkpAction(DMS_MSG *pstReq, uint32_t uiMs, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t AttachCommitIds(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiKind, uint32_t uiFlag, const uint32_t *puiCommitId,
                         uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
inline constexpr uint32_t CFG_DEL_CKP_WAIT_MS = 50000;

extern "C" {

CFG_ACTION_FN CFG_ActionDelCkp;
uint32_t CFG_ActionDelCkpProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);

// The uiNum oldest, the base among them: all of them, and those whose files go. Both arrays are
// the caller's to free; null when empty.
uint32_t CFG_GetClearCommitId(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, uint32_t uiNum, uint32_t *puiTotal,
                              uint32_t **ppuiCommitId, uint32_t *puiDelNum, uint32_t **ppuiDelCommitId,
                              CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCommitIdList(void *pvList, CFG_LOCAL_DATA *pstLocal); // a CFG_USER_DATA_FREE
// What the queued request is about; null when it is no request about checkpoints, or there is none.
const CFG_COMMIT_ID_LIST *CommitIdsOf(const CFG_WAIT_MSG_BUF *pstContext);

// The answer, and the lists after it. pstUpdate tells what the standby has to repeat.
CFG_MSG_FN CFG_MsgDelCkpProc;
uint32_t CFG_DelCkpInfoProc(const CFG_COMMIT_ID_LIST *pstList, CFG_CKP_UPDATE_REC *pstUpdate, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelNomalCkpInfoProc(uint32_t uiNum, const uint32_t *puiCommitId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelLabelCkpInfoProc(uint32_t uiNum, const uint32_t *puiCommitId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_DelCkpProc(uint32_t uiNum, const uint32_t *puiId, CFG_CKP_UPDATE_REC *pstUpdate,
                                 CFG_LOCAL_DATA *pstLocal);

// All bookkeeping of a virtual system; the first one also on the standby.
uint32_t CFG_ClearAllCheckPointMngInfo(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestroyCheckPointMngInfo(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// Trial checkpoints stay. The pattern's buffer is used for the paths.
uint32_t CFG_DeleteCheckPointFile(char *szPattern, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The DBMS has not answered a deletion in time. Its files are gone all the same, or are rubbish from now on: the lists
// must not keep what has no file. False: the request asks for no deletion.
bool DeleteWithoutDbms(CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal);

// When the lists are gone. No timer looks for rubbish on a standby, so the files go at once, on both boards.
void DeleteCheckpointFiles(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
