// A failed edit is undone: its atoms are written back in slices, each started by a message to
// ourselves, its objects removed, and the edit goes on with the next command or ends.
#pragma once
#include "commit/edit/edit_config.h"

inline constexpr uint32_t CFG_EDIT_ROLLBACK_SLICE = 500; // atoms for each message

// What is undone; also the condition by which the depository finds the atoms.
enum CFG_ROLLBACK_COND : uint32_t {
    CFG_ROLLBACK_COND_ROOT = 0,      // the whole request
    CFG_ROLLBACK_COND_CMD = 1,       // one command
    CFG_ROLLBACK_COND_GROUP = 8,     // commands that belong together
    CFG_ROLLBACK_COND_WELLKNOWN = 9, // a batch object
};

extern "C" {

uint32_t CFG_StartEditConfigRollBack(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiFailCode,
                                     CFG_LOCAL_DATA *pstLocal);
// The next slice; or an agent's new request, which is parked.
CFG_MSG_FN CFG_EditConfigReqMsgOnRollBack;

// *puiOver 1: all is undone.
uint32_t CFG_ExecEditRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiMasterDbId,
                              uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiOver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetEditRollbackCond(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint8_t ucMode,
                                 uint32_t *puiCondObjId, uint32_t *puiKind, DEP_AGGRE_GROUP **ppstGroup,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueEditOnRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint16_t usQueueID,
                                    DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsContinueEditOnRollbackOk(const CFG_WAIT_MSG_BUF *pstContext, const CFG_EDIT_CONTEXT *pstEdit);
// The next object that does not depend on a failed command; *puiFound 0 when there is none.
uint32_t CFG_SkipSubAsFartherFailed(DEP_OBJ_ITER *pstIter, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                                    uint32_t *puiFound, uint32_t *puiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteWellKnownObj(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteAtomTblCmdObj(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiObjId,
                                 uint32_t *puiOver, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
