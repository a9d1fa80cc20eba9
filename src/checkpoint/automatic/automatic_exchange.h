// The DBMS component writes and deletes the files of automatic checkpoints; the standby gets
// copies.
#pragma once
#include "checkpoint/automatic/automatic.h"

#pragma pack(push, 1)
// The block that names the file; a domain block stands before it.
struct CFG_DEL_AUTO_CKP_BLOCK {
    uint16_t usType; // 52
    uint16_t usLen;
    char szPath[256];
};
#pragma pack(pop)
static_assert(sizeof(CFG_DEL_AUTO_CKP_BLOCK) == 260);

extern "C" {

// Saving: room on the disk, the request, its answer, and the file's real name.
uint32_t CFG_CycleCkp_SaveCkp_PreCheck(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_NotifyDbmsSaveCkp(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_ProcCkpRsp(DMS_MSG *pstRsp, CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_RenameCkpFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

// Deleting. With a session the answer belongs to its request; 0xFFFF: nobody waits for it.
// The check: CFG_ERR_ROLLBACKING, or CFG_BUSY_BATCH_BACKUP as it stands.
uint32_t CFG_CycleCkp_DeleteCkp_Precheck(const char *szName, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_DeleteCkp(CFG_CYCLE_CKP_CB *pstCb, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp(uint16_t usSessionId, uint32_t uiTransNo, const char *szName, uint32_t uiVsId,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp_ByCommitid(CFG_CYCLE_CKP_CB *pstCb, uint32_t uiId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_NotifyDbmsDeleteCkp_ByLabel(CFG_WAIT_MSG_BUF *pstContext, CFG_VS_CKP_CB *pstCkpCb,
                                                  const char *szLabel, CFG_LOCAL_DATA *pstLocal);
CFG_CYCLE_CKP_REMOVE_FN CFG_CycleCkp_NotifyDbmsDelFileFreeNode;
DMS_MSG *CFG_CycleCkp_CreateDelAutoCkpMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szName, uint32_t uiVsId,
                                          CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CycleCkp_BackCkpCb(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_BackMngFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_BackCkpFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
