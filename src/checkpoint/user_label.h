// Checkpoints with a label of the user's: an action takes one now or deletes one, another action
// puts a label on a checkpoint that is there or takes it away.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "checkpoint/control_block.h"

struct CFG_CKP_SAVE_RESULT;

inline constexpr uint32_t CFG_ACTION_TAG_CKP = 0x081560A5;
inline constexpr uint32_t CFG_USER_LABEL_DEFAULT_NUM = 20;

// Results that agents know beside the component's own codes.
inline constexpr uint32_t CFG_INFO_LABEL_EXISTS = 2860;
inline constexpr uint32_t CFG_INFO_LABEL_INVALID = 2861; // begins with a digit, or is "-"
inline constexpr uint32_t CFG_INFO_LABEL_TOO_MANY = 4262;
inline constexpr uint32_t CFG_INFO_LABEL_HAS_ONE = 4268;
inline constexpr uint32_t CFG_INFO_LABEL_HAS_NONE = 4269;

#pragma pack(push, 1)
struct CFG_USER_LABEL_CKP_REC {
    char szLabel[CFG_CKP_LABEL_LEN];
    char szDescription[CFG_CKP_DESC_LEN];
    uint32_t uiOper; // 0 create, other: delete
};
struct CFG_TAG_CKP_REC {
    char szCommitId[21];
    char szLabel[CFG_CKP_LABEL_LEN]; // empty: take the label away
};
#pragma pack(pop)
static_assert(sizeof(CFG_USER_LABEL_CKP_REC) == 322 && offsetof(CFG_USER_LABEL_CKP_REC, uiOper) == 318);
static_assert(offsetof(CFG_TAG_CKP_REC, szLabel) == 21);

// What could be taken for a checkpoint's number or for "none".
bool IsNoUserLabel(const char *szLabel);
// Why no checkpoint can be taken under this label now, or 0: a commit asks as the action does.
uint32_t RefuseLabelledCheckpoint(uint32_t uiVrID, const char *szLabel, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Create and delete.
CFG_ACTION_FN CFG_ActionUserLabelCkpAct;
uint32_t CFG_ActionUserLabelCkpCreate(CFG_WAIT_MSG_BUF *pstContext, const CFG_USER_LABEL_CKP_REC *pstRec,
                                      const char *szLabel, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionUserLabelCkpDelete(CFG_WAIT_MSG_BUF *pstContext, const CFG_USER_LABEL_CKP_REC *pstRec,
                                      const char *szLabel, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveUserLabelCkpRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// The virtual system's first base, from the file that was just saved.
uint32_t CFG_SaveBaseCkpRspProc(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, const CFG_CKP_SAVE_RESULT *pstResult,
                                uint32_t *puiBaseId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCkpDescriptionFromActionReq(DMS_MSG *pstReq, char *szDescription, char *szLabel, uint32_t uiDescSize,
                                            uint32_t uiLabelSize, CFG_LOCAL_DATA *pstLocal);
// Answers the action; its request leaves the queue.
uint32_t CFG_UserLabelCkpActEndProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);
uint32_t CFG_GetUserLabelCkpMaxNum(CFG_LOCAL_DATA *pstLocal); // reads the product's limit into the local data

// Set and take away. pstUpdate tells what the standby has to repeat.
CFG_ACTION_FN CFG_ActionTagUserLabel;
uint32_t CFG_ActionTagUserLabelProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_CKP_UPDATE_REC *pstUpdate,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionTagSetUserLabelProc(uint16_t usSessionId, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                       CFG_CKP_UPDATE_REC *pstUpdate, CFG_VS_CKP_CB *pstCkpCb,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionTagClearUserLabelProc(DMS_MSG *pstReq, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                         CFG_CKP_UPDATE_REC *pstUpdate, CFG_VS_CKP_CB *pstCkpCb,
                                         CFG_LOCAL_DATA *pstLocal);
// Checkpoints that exist only for their label are deleted with it.
uint32_t CFG_ActionTagCleaLabelInLableList(DMS_MSG *pstReq, const CFG_TAG_CKP_REC *pstRec, uint32_t uiCommitId,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_ClearLabelProc(DMS_MSG *pstReq, uint32_t uiId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
