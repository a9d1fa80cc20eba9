// Edits in a virtual system with configuration templates: after the edit the DBMS generates
// what the templates make of it, the command line replays that as edits of its own, and the
// DBMS generates once more.
#pragma once
#include "commit/edit/edit_config.h"

inline constexpr uint16_t CFG_BLOCK_GEN_CDB = 184;

#pragma pack(push, 1)
struct CFG_GEN_CDB_BLOCK {
    CFG_CFGI_BLOCK stHead; // type 184, length 4
    uint32_t uiKind;       // CFG_GEN_CDB_KIND
};
// What the command line needs to know of the session whose templates it replays.
struct CFG_EDIT_NOTIFY_BODY {
    CFG_CFGI_BLOCK stLevelHead; // 131
    uint32_t uiUserLevel;
    CFG_CFGI_BLOCK stGroupHead; // 135
    uint32_t uiUserGroupId;
    CFG_CFGI_BLOCK stDomainHead; // 125
    uint32_t uiLrId;
    uint32_t uiVrId;
};
#pragma pack(pop)
static_assert(sizeof(CFG_GEN_CDB_BLOCK) == 8 && sizeof(CFG_EDIT_NOTIFY_BODY) == 28);

enum CFG_GEN_CDB_KIND : uint32_t { CFG_GEN_CDB_EDIT = 0, CFG_GEN_CDB_TEMPLATE = 1, CFG_GEN_CDB_UNDO = 2 };

extern "C" {

// *puiStarted 1: the edit goes on when the DBMS has answered.
uint32_t CFG_StartTmpltProcess(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiStarted, CFG_LOCAL_DATA *pstLocal);
// Whether templates may add to an edit. Commits of others don't matter: what the templates have added is played again
// together with the edit.
bool CFG_IsNeedGenCdbBdr(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAndSendGenCDBBuildrunMsg(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAndSendEditConfigNotifyMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Answers of the DBMS and of the command line.
CFG_MSG_FN CFG_GenCDBBdrRspProc;
uint32_t CFG_EditConfigProcCdbBdrRollbackRsp(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueID,
                                             DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_EditConfigNotify;

CFG_MSG_FN CFG_EditConfigOrgReqOnNotify;
CFG_MSG_FN CFG_EditConfigReqMsgOnNotifyRollBack;
CFG_MSG_FN CFG_EditConfigTerRspOnNotifyDecompose;
CFG_MSG_FN CFG_EditConfigMidRspOnNotifyDecompose;
CFG_MSG_FN CFG_EditConfigNotifyTerRspOnNotify;
CFG_MSG_FN CFG_EditConfigNotifyMidRspOnNotify;

} // extern "C"

// Whether this request is the edit whose templates are under way.
bool WaitsForTemplates(const CFG_SESSION_CB &stSession, const CFG_WAIT_MSG_BUF *pstContext);
// The DBMS or the command line has kept it waiting too long. 0: it is undone whole and answered then.
uint32_t TemplatesTimedOut(const CFG_SESSION_CB &stSession, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// An edit that a template has made of one that was undone meanwhile.
bool IsLateReplay(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
